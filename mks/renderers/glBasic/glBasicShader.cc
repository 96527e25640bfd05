/*
 * Builds one GL program for each fragment text, all with the same vertex text, and draws
 * rectangles as strips of four corners. GLBasicInitShaders has to run first; after that a draw is
 * GLBasicUseProgram, then GLBasicSetUniform for what the program reads, then GLBasicDrawQuad.
 * These share one record, which remembers the program in use to save needless switches. The vertex
 * buffer and the vertex array are bound once and stay so: code elsewhere that changes them, or the
 * program, must put them back, because no draw here binds them again.
 */
#include "mks/renderers/glBasic/glBasicShader.h"

#include <array>
#include <string>

#include "lib/log/log.h"

namespace {

// These size the tables below, which are read by the value of the enum. A new member needs its
// entry at the same place; if the last entry is left out, the table still compiles, with null
// pointers in it.
constexpr size_t kPrograms = static_cast<size_t>(GLBasicProgram::Count);
constexpr size_t kUniforms = static_cast<size_t>(GLBasicUniform::Count);

// Fixed places, given to each program before it is linked, so that one setup of the vertex arrays
// serves them all.
enum Attribute : GLuint { ATTRIBUTE_POSITION, ATTRIBUTE_COORDS };

// ---- Texts ------------------------------------------------------------------------------------
//
// They are in the language of 2006, which newer contexts needn't know: the prefixes translate them.

constexpr const char* kOldVertex = "#version 120\n";
// The version has to be the first thing in a shader, hence the text starts directly after the
// parenthesis. Fragment texts write to `result`, which here is the built-in output.
constexpr const char* kOldFragment = R"(#version 120
#define result gl_FragColor
)";
// `varying` becomes `out` here and `in` in the fragment prefix: it is one variable, seen from its
// two ends.
constexpr const char* kNewVertex = R"(#version 150
#define attribute in
#define varying out
)";
constexpr const char* kNewFragment = R"(#version 150
#define varying in
#define texture2D texture
out vec4 result;
)";

// Positions arrive ready for the framebuffer, from -1 to 1, as GLBasicDrawQuad computes them, so
// there is no matrix.
constexpr const char* kVertex = R"(
attribute vec2 position;
attribute vec2 coords;
varying vec2 at;
void main() {
    gl_Position = vec4(position, 0.0, 1.0);
    at = coords;
}
)";

// Before every fragment text.
constexpr const char* kCommon = R"(
uniform sampler2D S0;
uniform sampler2D S1;
uniform vec4 color;
uniform vec4 tolerance;
uniform vec4 overlayStart;
uniform vec4 sourceSize;
uniform vec4 secondSize;
uniform vec4 filterSize;
uniform vec4 levels;
uniform vec4 imageHeight;
uniform vec4 isUYVY;
varying vec2 at;
)";

// BT.601 in limited range, in the processor's own fixed-point numbers. `yuv` is of 0 to 1.
constexpr const char* kVideoColor = R"(
vec4 videoColor(vec3 yuv) {
    vec3 b = floor(yuv * 255.0 + 0.5);
    vec3 rgb = vec3(298.0 * b.x + 409.0 * b.z - 57120.0,
                    298.0 * b.x - 100.0 * b.y - 208.0 * b.z + 34656.0,
                    298.0 * b.x + 516.0 * b.y - 70816.0);
    return vec4(clamp(floor(rgb / 256.0), 0.0, 255.0) / 255.0, 1.0);
}
)";

// Only the part of a fragment shader that differs between programs; Link puts the rest before it.
struct Text {
    // For the log only; GL never sees it.
    const char* name;
    const char* fragment;
    // Has videoColor put before the text, which calls it.
    bool isVideo;
};

// By GLBasicProgram.
constexpr std::array<Text, kPrograms> kTexts = {{
    {"Blit", "void main() { result = texture2D(S0, at); }", false},
    {"BlitXRGB", "void main() { result = vec4(texture2D(S0, at).rgb, 1.0); }", false},
    // A channel of five or six bits is followed by its own first bits.
    {"Widen", R"(
void main() {
    vec4 texel = texture2D(S0, at);
    vec3 value = floor(texel.rgb * levels.rgb + 0.5);
    vec3 steps = levels.rgb + 1.0;
    vec3 wide = value * 256.0 / steps + floor(value * 256.0 / (steps * steps));
    result = vec4(wide / 255.0, texel.a);
})",
     false},
    {"PaletteBlit", R"(
void main() {
    float index = floor(texture2D(S0, at).r * 255.0 + 0.5);
    result = texture2D(S1, vec2(index + 0.5, 0.5) / secondSize.xy);
})",
     false},
    // No two samples share a row or a column of the 8 x 8 places.
    {"WindowScale", R"(
vec4 place(float x, float y) {
    return texture2D(S0, at + filterSize.xy * (vec2(x, y) / 8.0 - 0.5));
}
void main() {
    vec4 sum = place(6.0, 0.0) + place(1.0, 1.0) + place(4.0, 2.0) + place(7.0, 3.0) +
               place(2.0, 4.0) + place(5.0, 5.0) + place(0.0, 6.0) + place(3.0, 7.0);
    result = vec4(sum.rgb / 8.0, 1.0);
})",
     false},
    {"ColorKey", R"(
void main() {
    vec3 difference = abs(color.rgb - texture2D(S0, at).rgb);
    if (dot(vec3(1.0), difference) >= tolerance.x) {
        discard;
    }
    result = texture2D(S1, (at * sourceSize.xy - overlayStart.xy) / secondSize.xy);
})",
     false},
    // Two pixels have a texel each: YUY2 has Y and U in the first, and Y and V in the second; UYVY
    // has them the other way round.
    {"YUVBlit", R"(
void main() {
    vec2 pixel = floor(at * sourceSize.xy);
    float odd = mod(pixel.x, 2.0);
    vec2 pair = vec2(pixel.x - odd, pixel.y) + 0.5;
    vec2 first = texture2D(S0, pair / sourceSize.xy).rg;
    vec2 second = texture2D(S0, (pair + vec2(1.0, 0.0)) / sourceSize.xy).rg;
    if (isUYVY.x != 0.0) {
        first = first.gr;
        second = second.gr;
    }
    result = videoColor(vec3(odd != 0.0 ? second.r : first.r, first.g, second.g));
})",
     true},
    // A row of the texture has two rows of V, or later of U.
    {"YV12Blit", R"(
float chroma(float x, float row) {
    vec2 texel = vec2(mod(row, 2.0) * sourceSize.x / 2.0 + x, imageHeight.x + floor(row / 2.0));
    return texture2D(S0, (texel + 0.5) / sourceSize.xy).r;
}
void main() {
    vec2 pixel = floor(at * sourceSize.xy);
    vec2 pair = floor(pixel / 2.0);
    float v = chroma(pair.x, pair.y);
    float u = chroma(pair.x, pair.y + floor(imageHeight.x / 2.0));
    result = videoColor(vec3(texture2D(S0, at).r, u, v));
})",
     true},
    {"Clear", "void main() { result = color; }", false},
}};

// By GLBasicUniform.
constexpr std::array<const char*, kUniforms> kUniformNames = {
    "color",      "tolerance", "overlayStart", "sourceSize", "secondSize",
    "filterSize", "levels",    "imageHeight",  "isUYVY"};

// ---- Building ---------------------------------------------------------------------------------

struct Program {
    GLuint name = 0;  // 0 when the driver has refused it
    // The places of the uniforms by GLBasicUniform, -1 for those that the program hasn't got. They
    // mean something only when the name isn't 0.
    std::array<GLint, kUniforms> uniforms = {};
};

struct Shaders {
    std::array<Program, kPrograms> programs;
    // Points into `programs` of this same object, so a copy of the record would point into the old
    // one. Null until the first use after a start.
    const Program* inUse = nullptr;
    GLuint corners = 0;  // the buffer with the four corners of the rectangle that is drawn
    GLuint arrays = 0;   // old contexts have no such object
};
Shaders shaders;

// True when the shader has compiled and is attached. The caller has no shader to delete in either
// case.
bool AttachShader(GLuint program, GLenum type, const std::string& text) {
    const bool isVertex = type == GL_VERTEX_SHADER;
    const GLuint shader = _vmglCreateShader(type);
    if (shader == 0) {
        Log("%s", isVertex ? "GLBasicShader: Failed to create GL vertex shader.\n"
                           : "GLBasicShader: Failed to create GL pixel shader.\n");
        return false;
    }
    const char* const string = text.c_str();
    _vmglShaderSource(shader, 1, &string, nullptr);
    _vmglCompileShader(shader);
    GLint isCompiled = 0;
    _vmglGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled) {
        _vmglAttachShader(program, shader);
    } else {
        Log("%s", isVertex ? "GLBasicShader: Failed to compile GL vertex shader.\n"
                           : "GLBasicShader: Failed to compile GL pixel shader.\n");
    }
    // Deleting an attached shader only marks it, and it goes with the program; one that failed to
    // compile goes at once.
    _vmglDeleteShader(shader);  // the program keeps it
    return isCompiled != 0;
}

// Returns 0 on any failure, with nothing left behind in GL, and logs both complete texts if
// compiling or linking failed.
GLuint Link(const Text& text) {
    // GL 3.2 is where contexts may refuse the old language. Both versions must be there, since the
    // new prefixes ask for 1.50.
    const bool isNew = VMGL_VersionAtLeast(3, 2) && VMGL_GLSLVersionAtLeast(150);
    const std::string vertex = std::string(isNew ? kNewVertex : kOldVertex) + kVertex;
    // The order matters: the version first, then the macros and declarations that the later parts
    // use, and videoColor before the text that calls it.
    const std::string fragment = std::string(isNew ? kNewFragment : kOldFragment) + kCommon +
                                 (text.isVideo ? kVideoColor : "") + text.fragment;
    const GLuint program = _vmglCreateProgram();
    if (program == 0) {
        Log("GLBasicShader: Failed to create GL program (%s).\n", text.name);
        return 0;
    }
    if (AttachShader(program, GL_VERTEX_SHADER, vertex) &&
        AttachShader(program, GL_FRAGMENT_SHADER, fragment)) {
        // Only a link that comes afterwards takes these places into account. Without them the
        // driver would choose its own, and the shared arrays might feed positions to the
        // coordinates.
        _vmglBindAttribLocation(program, ATTRIBUTE_POSITION, "position");
        _vmglBindAttribLocation(program, ATTRIBUTE_COORDS, "coords");
        _vmglLinkProgram(program);
        GLint isLinked = 0;
        _vmglGetProgramiv(program, GL_LINK_STATUS, &isLinked);
        if (isLinked) {
            return program;
        }
        Log("GLBasicShader: Failed to link GL shaders.\n");
    }
    _vmglDeleteProgram(program);
    Log("GLBasicShader: name=%s: vertex=%s, fragment=%s\n", text.name, vertex.c_str(),
        fragment.c_str());
    return 0;
}

Program Build(const Text& text) {
    Program program = {.name = Link(text)};
    if (program.name != 0) {
        // Looked up once here, so that setting a uniform needs no search by name.
        for (size_t i = 0; i < kUniforms; i++) {
            program.uniforms[i] = _vmglGetUniformLocation(program.name, kUniformNames[i]);
        }
        // Sampler uniforms are written to the program in use, hence the switch. It isn't noted in
        // `inUse`, which is still null, so the first GLBasicUseProgram switches in any case.
        _vmglUseProgram(program.name);
        // The values are texture units: the source is bound to unit 0 and the second texture to
        // unit 1. Where a program lacks a sampler its place is -1, which GL ignores.
        _vmglUniform1i(_vmglGetUniformLocation(program.name, "S0"), 0);
        _vmglUniform1i(_vmglGetUniformLocation(program.name, "S1"), 1);
    }
    return program;
}

// ---- Drawing ----------------------------------------------------------------------------------

struct Corner {
    // The buffer holds this struct as it is: 16 bytes for a corner, with the position at offset 0
    // and the texture's place at 8.
    float x, y;  // of the framebuffer, from -1 to 1
    float s, t;  // of the texture, from 0 to 1
};
constexpr size_t kCorners = 4;

// The pointer is an offset into the buffer bound to GL_ARRAY_BUFFER at this moment, and GL
// remembers that buffer with it. The buffer must therefore be bound before this is called.
void SetAttribute(GLuint attribute, size_t offset) {
    _vmglEnableVertexAttribArray(attribute);
    _vmglVertexAttribPointer(attribute, 2, GL_FLOAT, GL_FALSE, sizeof(Corner),
                             reinterpret_cast<const void*>(offset));
}

}  // namespace

void GLBasicInitShaders() {
    // Forgets the names of an earlier start without deleting them; that is the work of
    // GLBasicDestroyShaders.
    shaders = {};
    for (size_t i = 0; i < kPrograms; i++) {
        shaders.programs[i] = Build(kTexts[i]);
    }
    // Core contexts draw nothing without a vertex array object. It is bound before the attributes
    // are set, because it is what records them.
    if (VMGL_VersionAtLeast(3, 0)) {
        _vmglGenVertexArrays(1, &shaders.arrays);
        _vmglBindVertexArray(shaders.arrays);
    }
    _vmglGenBuffers(1, &shaders.corners);
    // Stays bound, as GLBasicDrawQuad fills whatever buffer is bound here.
    _vmglBindBuffer(GL_ARRAY_BUFFER, shaders.corners);
    SetAttribute(ATTRIBUTE_POSITION, offsetof(Corner, x));
    SetAttribute(ATTRIBUTE_COORDS, offsetof(Corner, s));
    // Dithering could alter colours on their way into a 16-bit surface.
    _vmglDisable(GL_DITHER);
    // Rows in memory then follow each other without padding. With GL's default of 4, a row of
    // three 16-bit pixels would take 8 bytes instead of 6.
    _vmglPixelStorei(GL_PACK_ALIGNMENT, 1);
    _vmglPixelStorei(GL_UNPACK_ALIGNMENT, 1);
}

// Needs the context in which the objects were made. Afterwards each program counts as missing
// until the next start.
void GLBasicDestroyShaders() {
    for (const Program& program : shaders.programs) {
        if (program.name != 0) {
            _vmglDeleteProgram(program.name);
        }
    }
    _vmglDeleteBuffers(1, &shaders.corners);
    // Skipped where none was made, as an old context may not have the call either.
    if (shaders.arrays != 0) {
        _vmglDeleteVertexArrays(1, &shaders.arrays);
    }
    shaders = {};
}

bool GLBasicUseProgram(GLBasicProgram program) {
    // Any member but Count, which has no entry.
    const Program& wanted = shaders.programs[static_cast<size_t>(program)];
    if (wanted.name == 0) {
        static uint32_t counter = 0;
        WarningThrottled(&counter, "GLBasicShader_UseProgram: Program object is NULL.\n");
        return false;
    }
    // Comparing addresses is enough, since the programs stay in their array.
    if (shaders.inUse != &wanted) {
        _vmglUseProgram(wanted.name);
        shaders.inUse = &wanted;
    }
    return true;
}

// Only after GLBasicUseProgram has returned true, as `inUse` may be null before. The values stay
// with the program until they are set again, so a caller sets whatever may have changed since its
// last draw.
void GLBasicSetUniform(GLBasicUniform uniform, float x, float y, float z, float w) {
    if (const GLint location = shaders.inUse->uniforms[static_cast<size_t>(uniform)];
        location >= 0) {
        // The uniforms in the texts are declared as vec4, even those with one value, so that this
        // one call fits them all.
        _vmglUniform4f(location, x, y, z, w);
    }
}

void GLBasicDrawQuad(const GLBasicRect& source, const GLBasicRect& target) {
    std::array<Corner, kCorners> corners;
    for (size_t i = 0; i < kCorners; i++) {
        // The corners come as top left, top right, bottom left and bottom right, the order in
        // which a strip makes two triangles that fill the rectangle.
        const auto right = static_cast<float>(i % 2);
        const auto bottom = static_cast<float>(i / 2);
        // Texels become -1 to 1 in the target and 0 to 1 in the source. A target at x 100, 200
        // wide, of a whole of 800 goes from -0.75 to -0.25. Nothing is turned over: row 0 is at
        // -1, where GL has the first row of a framebuffer.
        corners[i] = {
            .x = (target.x + target.width * right) * 2 / target.wholeWidth - 1,
            .y = (target.y + target.height * bottom) * 2 / target.wholeHeight - 1,
            .s = (source.x + source.width * right) / source.wholeWidth,
            .t = (source.y + source.height * bottom) / source.wholeHeight,
        };
    }
    // Set for each draw because targets differ in size, and the positions above are relative to
    // the whole target.
    _vmglViewport(0, 0, static_cast<GLsizei>(target.wholeWidth),
                  static_cast<GLsizei>(target.wholeHeight));
    // Gives the buffer new contents of its own, so an earlier draw that is still waiting keeps its
    // corners. The attributes refer to the buffer by name and remain valid.
    _vmglBufferData(GL_ARRAY_BUFFER, sizeof corners, corners.data(), GL_STREAM_DRAW);
    _vmglDrawArrays(GL_TRIANGLE_STRIP, 0, kCorners);
}
