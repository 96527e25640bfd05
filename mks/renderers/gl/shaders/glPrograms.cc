/*
 * Builds a fixed set of small GLSL programs for copying, filtering, filling and blending, and
 * draws rectangles with them. GLPrograms_Init compiles a text for each GLProgram value into one
 * table of GL names, in which 0 marks a program that the host can't run. A caller picks one with
 * GLPrograms_Use, sets its uniforms by name and then calls GLManagerUtil_DrawQuad, in that order,
 * because the later steps act on whatever program is current. The vertices of a rectangle pass
 * through a streaming buffer that a single vertex array describes.
 */
#include "mks/renderers/gl/shaders/glPrograms.h"

#include <cstring>
#include <string>

#include "lib/log/log.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"

namespace {

constexpr auto kNumPrograms = static_cast<size_t>(GLProgram::Count);
// Indexed by GLProgram. An entry stays 0 when its program needs GLSL 4.00 and the host lacks it.
std::array<GLuint, kNumPrograms> programs;
GLStreamBuffer quads;
GLuint quadArray = 0;
// In bytes. A quad is 4 vertices of 16 bytes, so the ring has room for 512 of them.
constexpr uint32_t kQuadRingSize = 32768;

// ---- Texts ------------------------------------------------------------------------------------

constexpr char kVertex[] = R"(
in vec4 Attr0;
in vec4 Attr1;
smooth out vec4 texCoord;
void main() {
    gl_Position = Attr0;
    texCoord = Attr1;
}
)";

constexpr char kInputs[] = "smooth in vec4 texCoord;\n";

// The direction to a point of a face.
constexpr char kCubeDirection[] = R"(
vec3 direction(int face, vec2 point) {
    vec2 p = point * 2.0 - 1.0;
    if (face == 0) return vec3(1.0, -p.y, -p.x);
    if (face == 1) return vec3(-1.0, -p.y, p.x);
    if (face == 2) return vec3(p.x, 1.0, p.y);
    if (face == 3) return vec3(p.x, -1.0, -p.y);
    if (face == 4) return vec3(p.x, -p.y, 1.0);
    return vec3(-p.x, -p.y, -1.0);
}
)";

// A GLSL sampler type, and the expression that turns texCoord and layer into coordinates for it.
struct Source {
    const char* sampler;
    const char* coordinates;
};
// In the order of GLProgram from Copy1D on, and again from CopyDepth1D on, since GetText finds an
// entry by its index. For a cube array, layer 14 is face 14 % 6 = 2 of element 14 / 6 = 2.
constexpr std::array<Source, 7> kSources = {{
    {"sampler1D", "texCoord.x"},
    {"sampler1DArray", "vec2(texCoord.x, layer)"},
    {"sampler2D", "texCoord.xy"},
    {"sampler2DArray", "vec3(texCoord.xy, layer)"},
    {"sampler3D", "vec3(texCoord.xy, layer)"},
    {"samplerCube", "direction(int(layer), texCoord.xy)"},
    {"samplerCubeArray", "vec4(direction(int(layer) % 6, texCoord.xy), float(int(layer) / 6))"},
}};

// Reads level 0 of what is bound to S0. The depth variant declares no colour output and writes the
// red channel to gl_FragDepth instead. The coordinates are normalized, so layer is a depth from 0
// to 1 for a 3D texture but a whole number for arrays and cubes.
std::string CopyText(const Source& source, bool isDepth) {
    const std::string read = std::string("textureLod(S0, ") + source.coordinates + ", 0.0)";
    return std::string(kInputs) + "uniform " + source.sampler + " S0;\nuniform float layer;\n" +
           (isDepth ? "" : "out vec4 outColor;\n") + kCubeDirection + "void main() {\n    " +
           (isDepth ? "gl_FragDepth = " + read + ".x;" : "outColor = " + read + ";") + "\n}\n";
}

// Copies one sample per draw, so a caller draws once for each sample and sets "sampleIndex" before
// it. Texels are fetched at the pixel's own position: the source rectangle of the quad has no
// effect. The mask confines the write to the same sample, for example 1 << 3 = 8 for sample 3, and
// needs GL_QUAD_SAMPLES to work.
std::string SampleCopyText(bool isArray, bool isDepth) {
    const std::string read = isArray
                                 ? "texelFetch(S0, ivec3(gl_FragCoord.xy, int(layer)), sampleIndex)"
                                 : "texelFetch(S0, ivec2(gl_FragCoord.xy), sampleIndex)";
    return std::string("uniform sampler2DMS") + (isArray ? "Array" : "") +
           " S0;\nuniform float layer;\nuniform int sampleIndex;\n" +
           (isDepth ? "" : "out vec4 outColor;\n") + "void main() {\n    " +
           (isDepth ? "gl_FragDepth = " + read + ".x;" : "outColor = " + read + ";") +
           "\n    gl_SampleMask[0] = 1 << sampleIndex;\n}\n";
}

constexpr char kOpaque[] = R"(
uniform sampler2D S0;
out vec4 outColor;
void main() { outColor = vec4(texture(S0, texCoord.xy).rgb, 1.0); }
)";

// A stored 384 becomes 0 and 894 becomes (894 - 384) / 510 = 1. Codes outside these give values
// below 0 or above 1, which are left to the target to clamp or keep. Alpha isn't changed.
constexpr char kXRBias[] = R"(
uniform sampler2D S0;
out vec4 outColor;
void main() {
    outColor = texture(S0, texCoord.xy);
    outColor.rgb = (outColor.rgb * 1023.0 - 384.0) / 510.0;
}
)";

// Eight points spread over the pixel's footprint.
constexpr char kBoxFilter[] = R"(
uniform sampler2D S0;
uniform vec2 filterSize;
out vec4 outColor;
void main() {
    const vec2 points[8] = vec2[](vec2(6, 0), vec2(1, 1), vec2(4, 2), vec2(7, 3), vec2(2, 4),
                                  vec2(5, 5), vec2(0, 6), vec2(3, 7));
    outColor = vec4(0.0);
    for (int i = 0; i < 8; i++)
        outColor += texture(S0, texCoord.xy + filterSize * (points[i] / 8.0 - 0.5)) / 8.0;
}
)";

constexpr char kFill[] = R"(
uniform vec4 color;
out vec4 outColor;
void main() { outColor = color; }
)";

constexpr char kScaled[] = R"(
uniform sampler2D S0;
uniform float scale;
out vec4 outColor;
void main() { outColor = texture(S0, texCoord.xy) * scale; }
)";

// Drops texels within half a step of 1/255 of the key in all channels. With honorAlpha at 0 the
// alpha difference becomes 0, so alpha always counts as equal.
constexpr char kColorKey[] = R"(
uniform sampler2D S0;
uniform vec4 transColor;
uniform float honorAlpha;
out vec4 outColor;
void main() {
    outColor = texture(S0, texCoord.xy);
    vec4 difference = abs(outColor - transColor) * vec4(1.0, 1.0, 1.0, honorAlpha);
    if (all(lessThan(difference, vec4(0.5 / 255.0)))) discard;
}
)";

// Here the key decides where to draw, not where to skip: pixels whose background differs from it
// are discarded. The overlay has its own coordinates. With an offset of 0.5 and a scale of 2 it
// fills the right half, and texCoord 0.75 reads its middle, 0.5.
constexpr char kOverlay[] = R"(
uniform sampler2D S0;
uniform sampler2D S1;
uniform vec4 colorKey;
uniform vec2 ovlyOffset;
uniform vec2 ovlyScale;
out vec4 outColor;
void main() {
    vec3 difference = abs(colorKey.rgb - texture(S0, texCoord.xy).rgb);
    if (dot(vec3(1.0), difference) >= 0.5 / 255.0) discard;
    outColor = texture(S1, (texCoord.xy - ovlyOffset) * ovlyScale);
}
)";

// Adding 0.5 before the cast rounds to the nearest index. The lookup hits the centre of a texel in
// the first row, so linear filtering can't mix neighbouring palette entries.
constexpr char kPalette[] = R"(
uniform sampler2D S0;
uniform sampler2D S1;
out vec4 outColor;
void main() {
    int index = int(texture(S0, texCoord.xy).r * 255.0 + 0.5);
    // Not texelFetch, which decodes sRGB colours in any case.
    outColor = texture(S1, vec2(float(index) + 0.5, 0.5) / vec2(textureSize(S1, 0)));
}
)";

// Declarations that both text programs put before their own main(). The glyphs lie elsewhere in
// their texture than the background does in its own, hence the separate scale and offset for S1.
constexpr char kTextInputs[] = R"(
uniform sampler2D S0;  // the background
uniform sampler2D S1;  // how much of each channel a glyph covers
uniform vec4 color;
uniform vec2 alphaTexCoordScale;
uniform vec2 alphaTexCoordOffset;
out vec4 outColor;
vec3 coverage() {
    return texture(S1, texCoord.xy * alphaTexCoordScale + alphaTexCoordOffset).rgb;
}
)";

// Red and green of the coverage are two alternatives here, not two colour channels. A channel in
// which the text is at least as bright as the background takes red, another takes green. With text
// 1.0 on 0.2 and a red coverage of 0.5, the result is 0.2 + 0.8 * 0.5 = 0.6.
constexpr char kTextBlend[] = R"(
void main() {
    vec4 back = texture(S0, texCoord.xy);
    vec3 cover = coverage();
    vec3 factor = mix(vec3(cover.g), vec3(cover.r), greaterThanEqual(color.rgb, back.rgb));
    outColor = vec4(back.rgb + (color.rgb - back.rgb) * factor, back.a);
}
)";

// S2 has 16 rows, each with 256 values for the way to linear light and 256 for the way back.
constexpr char kTextGammaBlend[] = R"(
uniform sampler2D S2;
uniform float gammaTexCoordY;
uniform vec4 color2;
float look(float value, float first) {
    vec4 texel = texture(S2, vec2((value * 255.0 + first + 0.5) / 512.0, gammaTexCoordY));
    return max(texel.r, texel.a * GAMMA_IN_ALPHA);
}
void main() {
    vec4 back = texture(S0, texCoord.xy);
    vec3 cover = coverage();
    vec3 mixed = vec3(look(back.r, 0.0), look(back.g, 0.0), look(back.b, 0.0));
    mixed += (color.rgb - mixed) * cover;
    mixed = vec3(look(mixed.r, 256.0), look(mixed.g, 256.0), look(mixed.b, 256.0));
    mixed = mix(mixed, color2.rgb, equal(cover, vec3(1.0)));
    outColor = vec4(mix(mixed, back.rgb, equal(cover, vec3(0.0))), back.a);
}
)";

// A texel is 1 where any of four pixels differ.
constexpr char kChangeCompare[] = R"(
uniform sampler2D S0;
uniform sampler2D S1;
out vec4 outColor;
void main() {
    ivec2 last = textureSize(S0, 0) - 1;
    ivec2 first = ivec2(gl_FragCoord.xy) * 2;
    bool differs = false;
    for (int i = 0; i < 4; i++) {
        ivec2 pixel = min(first + ivec2(i & 1, i >> 1), last);
        differs = differs || texelFetch(S0, pixel, 0).rgb != texelFetch(S1, pixel, 0).rgb;
    }
    outColor = vec4(differs);
}
)";

// A byte has a bit for each of eight tiles of 4 by 4 texels side by side, the left one's lowest.
constexpr char kChangeReduce[] = R"(
uniform sampler2D S0;
out vec4 outColor;
void main() {
    ivec2 size = textureSize(S0, 0);
    ivec2 first = ivec2(gl_FragCoord.xy) * ivec2(32, 4);
    int bits = 0;
    for (int y = first.y; y < min(first.y + 4, size.y); y++)
        for (int x = first.x; x < min(first.x + 32, size.x); x++)
            if (texelFetch(S0, ivec2(x, y), 0).r > 0.5) bits |= 1 << ((x - first.x) / 4);
    outColor = vec4(float(bits) / 255.0);
}
)";

// What Build needs for one program. Texts that don't set a vertex stage get the common one, which
// passes both attributes through.
struct Text {
    std::string vertex = kVertex;
    std::string fragment;
    bool needs400 = false;
};

// The first 14 values are the copies, which are generated from kSources, and those from FirstVideo
// on come from the video shader builder. The switch handles the rest. A value that it doesn't know
// gets an empty fragment text.
Text GetText(GLProgram program) {
    const auto plain = [](const char* text) {
        return Text{.fragment = std::string(kInputs) + text};
    };
    const auto index = static_cast<size_t>(program);
    constexpr auto kFirstDepth = static_cast<size_t>(GLProgram::CopyDepth1D);
    if (index < kFirstDepth + kSources.size()) {
        // The depth copies repeat the order of the colour copies, 7 places on. CopyDepthCube is
        // 12, so it takes source 12 % 7 = 5, the cube. Only the last source, the cube array, needs
        // GLSL 4.00.
        const size_t source = index % kFirstDepth;
        return {.fragment = CopyText(kSources[source], index >= kFirstDepth),
                .needs400 = source == kSources.size() - 1};
    }
    if (program >= GLProgram::FirstVideo) {
        GLSLProgramText text = GLShaderVMGI_BuildVideoText(
            static_cast<GLVideoProgram>(index - static_cast<size_t>(GLProgram::FirstVideo)));
        return {.vertex = std::move(text.vertex), .fragment = std::move(text.fragment)};
    }
    // At 0.0 the alpha drops out of the maximum in look(). That matters because GL returns 1 for
    // the alpha of a texture that has none, and every lookup would then give 1. The newline in
    // front keeps the directive on a line of its own, as GLSL demands.
    const std::string gamma = std::string("\n#define GAMMA_IN_ALPHA ") +
                              (glManager.textureSwizzle ? "1.0" : "0.0") + "\n";
    switch (program) {
        case GLProgram::CopySamples:
            return {.fragment = SampleCopyText(false, false), .needs400 = true};
        case GLProgram::CopySamplesArray:
            return {.fragment = SampleCopyText(true, false), .needs400 = true};
        case GLProgram::CopyDepthSamples:
            return {.fragment = SampleCopyText(false, true), .needs400 = true};
        case GLProgram::CopyDepthSamplesArray:
            return {.fragment = SampleCopyText(true, true), .needs400 = true};
        case GLProgram::CopyOpaque:
            return plain(kOpaque);
        case GLProgram::CopyXRBias:
            return plain(kXRBias);
        case GLProgram::BoxFilter:
            return plain(kBoxFilter);
        case GLProgram::Fill:
            return plain(kFill);
        case GLProgram::Scaled:
            return plain(kScaled);
        case GLProgram::ColorKey:
            return plain(kColorKey);
        case GLProgram::Overlay:
            return plain(kOverlay);
        case GLProgram::Palette:
            return plain(kPalette);
        case GLProgram::TextBlend:
            // The joined string is a temporary. It lives until the end of this statement, by which
            // time plain() has copied it.
            return plain((std::string(kTextInputs) + kTextBlend).c_str());
        case GLProgram::TextGammaBlend:
            return plain((std::string(kTextInputs) + gamma + kTextGammaBlend).c_str());
        case GLProgram::ChangeCompare:
            return plain(kChangeCompare);
        case GLProgram::ChangeReduce:
            return plain(kChangeReduce);
        default:
            return {};
    }
}

// Returns whether the shader compiled. The version comes as a string of its own because #version
// has to stand before everything else in a GLSL text.
bool Compile(GLuint program, GLenum type, const char* version, const std::string& text) {
    const GLuint shader = _vmglCreateShader(type);
    const std::array<const char*, 2> texts = {version, text.c_str()};
    _vmglShaderSource(shader, texts.size(), texts.data(), nullptr);
    _vmglCompileShader(shader);
    GLint isCompiled = GL_FALSE;
    _vmglGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (!isCompiled) {
        GLManagerUtil_LogInfoLog(shader, GLLogKind::Shader, "GLPrograms", "Shader compile error");
    }
    // The shader is attached even if it didn't compile. GL keeps a deleted shader for as long as
    // it is attached, so deleting the program later frees it in either case.
    _vmglAttachShader(program, shader);
    _vmglDeleteShader(shader);
    return isCompiled != GL_FALSE;
}

// 0 when the driver refuses.
GLuint Build(const Text& text) {
    const char* const version = text.needs400 ? "#version 400\n" : "#version 150\n";
    // A fragment text that brings its own version also speaks for its vertex text: neither then
    // gets the line from here, because a second #version would be an error.
    const bool hasVersion = text.fragment.starts_with("#version");
    const GLuint program = _vmglCreateProgram();
    bool isGood = program != 0 &&
                  Compile(program, GL_VERTEX_SHADER, hasVersion ? "" : version, text.vertex) &&
                  Compile(program, GL_FRAGMENT_SHADER, hasVersion ? "" : version, text.fragment);
    if (isGood) {
        // Attribute locations only take effect at the next link, so they come before it. They must
        // match the indices that GLPrograms_Init gives to the vertex array.
        _vmglBindAttribLocation(program, 0, "Attr0");
        _vmglBindAttribLocation(program, 1, "Attr1");
        _vmglLinkProgram(program);
        GLint isLinked = GL_FALSE;
        _vmglGetProgramiv(program, GL_LINK_STATUS, &isLinked);
        isGood = isLinked != GL_FALSE;
        if (!isGood) {
            GLManagerUtil_LogInfoLog(program, GLLogKind::Program, "GLPrograms",
                                     "Shader link error");
        }
    }
    if (!isGood) {
        // Also reached with program 0 when GL couldn't create one. Deleting 0 does nothing.
        _vmglDeleteProgram(program);
        return 0;
    }
    GLState_UseProgram(program);
    // S0 to S2 read from texture units 0 to 2 from here on, so callers only bind textures. A
    // program without one of these samplers has location -1 for it, which GL ignores. The program
    // has to be current first, as GLPrograms_SetInt writes to the current one.
    for (int32_t i = 0; i < 3; i++) {
        const char name[] = {'S', static_cast<char>('0' + i), '\0'};
        GLPrograms_SetInt(name, i);
    }
    return program;
}

// Asks GL on each call, for the program that GLState holds as current. An unknown or unused name
// gives -1, and setting that has no effect and raises no error.
GLint Locate(const char* name) { return _vmglGetUniformLocation(glState.program, name); }

}  // namespace

// On failure, what has been built so far stays in the table for GLPrograms_Exit to delete.
bool GLPrograms_Init() {
    programs = {};
    for (size_t i = 0; i < kNumPrograms; i++) {
        const Text text = GetText(static_cast<GLProgram>(i));
        // Not an error: the entry stays 0 and GLPrograms_Use reports it to whoever wants the
        // program.
        if (text.needs400 && !glManager.glsl.version400) {
            continue;
        }
        programs[i] = Build(text);
        if (programs[i] == 0) {
            Log("GLPrograms: The driver refuses program %zu\n", i);
            return false;
        }
    }
    _vmglGenVertexArrays(1, &quadArray);
    if (quadArray == 0 || !GLStreamBuffer_Init(&quads, kQuadRingSize)) {
        return false;
    }
    constexpr GLsizei kStride = 4 * sizeof(float);
    // The order counts: an attribute pointer is stored in the bound vertex array and refers to the
    // buffer that is bound at that moment. Each vertex is x, y, s, t. GL fills the missing
    // components of a vec4 with 0 and 1, so gl_Position gets z = 0 and w = 1.
    GLState_BindVertexArray(quadArray);
    GLState_BindArrayBuffer(quads.buffer);
    _vmglVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, kStride, nullptr);
    _vmglVertexAttribPointer(1, 2, GL_FLOAT, GL_FALSE, kStride,
                             reinterpret_cast<const void*>(2 * sizeof(float)));
    _vmglEnableVertexAttribArray(0);
    _vmglEnableVertexAttribArray(1);
    return true;
}

void GLPrograms_Exit() {
    for (GLuint& program : programs) {
        if (program != 0) {
            // Before the deletion, since GL may give the same name to a later program.
            GLState_ForgetProgram(program);
            _vmglDeleteProgram(program);
            program = 0;
        }
    }
    if (quads.buffer != 0) {
        GLStreamBuffer_Destroy(&quads);
    }
    if (quadArray != 0) {
        GLState_BindVertexArray(0);
        _vmglDeleteVertexArrays(1, &quadArray);
        quadArray = 0;
    }
}

// On false the previous program stays current, so a caller must not go on to set uniforms or draw.
bool GLPrograms_Use(GLProgram program) {
    const GLuint name = programs[static_cast<size_t>(program)];
    if (name != 0) {
        GLState_UseProgram(name);
    }
    return name != 0;
}

void GLPrograms_Set(const char* name, float x) { _vmglUniform1f(Locate(name), x); }
void GLPrograms_Set(const char* name, float x, float y) { _vmglUniform2f(Locate(name), x, y); }
void GLPrograms_Set(const char* name, const std::array<float, 4>& value) {
    _vmglUniform4fv(Locate(name), 1, value.data());
}
void GLPrograms_SetInt(const char* name, int32_t value) { _vmglUniform1i(Locate(name), value); }

// Sets all the state that a draw of its own needs, then draws a strip of two triangles. The four
// sizes are divisors and must not be 0. The framebuffer, the textures and the program have to be
// set by the caller.
void GLManagerUtil_DrawQuad(const GLRect& src, uint32_t srcWidth, uint32_t srcHeight,
                            const GLRect& dst, uint32_t dstWidth, uint32_t dstHeight,
                            uint32_t flags) {
    const auto width = static_cast<float>(dstWidth), height = static_cast<float>(dstHeight);
    const float s = src.x / static_cast<float>(srcWidth);
    const float t = src.y / static_cast<float>(srcHeight);
    const float s1 = (src.x + src.width) / static_cast<float>(srcWidth);
    const float t1 = (src.y + src.height) / static_cast<float>(srcHeight);
    // From pixels to clip space, -1 to 1. In a target 200 wide, a rectangle at 50 with a width of
    // 100 runs from 2 * 50 / 200 - 1 = -0.5 to 0.5. A negative width puts x1 left of x, which
    // mirrors the picture.
    const float x = 2 * dst.x / width - 1, y = 2 * dst.y / height - 1;
    const float x1 = 2 * (dst.x + dst.width) / width - 1;
    const float y1 = 2 * (dst.y + dst.height) / height - 1;
    const std::array<float, 16> vertices = {x, y, s, t, x1, y, s1, t, x, y1, s, t1, x1, y1, s1, t1};
    GLContextMux_Deactivate();
    uint32_t offset = 0;
    if (!GLStreamBuffer_Append(&quads,
                               {reinterpret_cast<const uint8_t*>(vertices.data()), sizeof vertices},
                               &offset)) {
        // Nothing is drawn, and the states below keep their values.
        return;
    }
    const bool isDepth = (flags & GL_QUAD_DEPTH) != 0;
    // Culling would drop rectangles with one negative size, as their triangles wind the other way.
    GLState_Set(GLSwitch::CullFace, false);
    GLState_Set(GLSwitch::PolygonOffset, false);
    GLState_Set(GLSwitch::RasterizerDiscard, false);
    GLState_Set(GLSwitch::StencilTest, false);
    GLState_Set(GLSwitch::ScissorTest, false);
    // GL writes no depth while the depth test is off. So depth copies turn it on, with a function
    // that lets every fragment pass.
    GLState_Set(GLSwitch::DepthTest, isDepth);
    GLState_Set(GLSwitch::Dither, false);
    GLState_Set(GLSwitch::AlphaToCoverage, false);
    GLState_Set(GLSwitch::Multisample, (flags & GL_QUAD_SAMPLES) != 0);
    GLState_Set(GLSwitch::FramebufferSRGB, (flags & GL_QUAD_ENCODE_SRGB) != 0);
    if (!(flags & GL_QUAD_LOGIC_OP)) {
        GLState_Set(GLSwitch::LogicOp, false);
    }
    if (isDepth) {
        GLState_SetDepthWrite(true);
        GLState_Set(GLSwitch::DepthClamp, true);
        _vmglDepthFunc(GL_ALWAYS);
        _vmglDepthRange(0, 1);
    }
    // Sample masks, clip distances, colour masks or a polygon mode left by an earlier draw would
    // cut holes into the rectangle.
    GLState_SetSampleMask(UINT32_MAX);
    GLState_SetClipDistances(0);
    GLState_SetColorMask(kGLWriteAll);
    GLState_SetBlendEnable(flags & GL_QUAD_BLEND ? kGLAllDrawBuffers : 0);
    GLState_SetPolygonMode(GL_FILL);
    GLState_SetClipControl(GL_LOWER_LEFT, GL_NEGATIVE_ONE_TO_ONE);
    _vmglViewport(0, 0, static_cast<GLsizei>(dstWidth), static_cast<GLsizei>(dstHeight));
    GLState_BindVertexArray(quadArray);
    // From bytes to the number of the first vertex: an offset of 64 is vertex 4.
    _vmglDrawArrays(GL_TRIANGLE_STRIP, static_cast<GLint>(offset / (4 * sizeof(float))), 4);
    // The depth function, depth range and viewport were set directly in GL and the other states
    // through GLState, so the next draw can't rely on what it had sent before.
    GLManager_MarkDisturbed();
    GLFBO_MarkDrawWritten();
}
