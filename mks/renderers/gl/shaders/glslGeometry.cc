/*
 * Writes GLSL source as strings: geometry stages that sit between a translated vertex stage and
 * the pixel stage, and complete vertex and pixel texts for video conversion. The geometry builders
 * share one pattern: Varyings pairs the vertex outputs with their names, declares them and copies
 * them before each EmitVertex, while the builder adds positions, clip distances and helper values.
 * The polyline builder is the exception, since it embeds the vertex code and takes no varyings.
 * Flags and signatures are evaluated while the text is built, so a uniform is declared under the
 * same condition as the code that reads it. The video texts are joined from a common head and
 * interchangeable decode, convert and main pieces.
 */
#include "mks/renderers/gl/shaders/glslGeometry.h"

#include <algorithm>
#include <utility>

namespace {

std::string Number(uint32_t value) { return std::to_string(value); }

// Geometry shaders are part of the core language from GLSL 1.50 on, so 150 is the lower choice.
const char* GetVersion(const GLSLTarget& target) {
    return target.version400 ? "#version 400\n" : "#version 150\n";
}

// The variables that a generated stage hands on.
class Varyings {
  public:
    // Keeps the order of the signature. Copy numbers clip distances and GetInput picks its match
    // in that order, so reordering the entries changes the generated code.
    Varyings(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
             const GLShaderVMGISignature* pixel, bool flatShading) {
        for (const GLSLSignatureEntry& output : vertex.signature.outputs) {
            entries_.push_back({output, GLSLDescribeVarying(target, output, pixel, flatShading)});
        }
    }

    std::string Declare() const {
        std::string text;
        for (const Entry& entry : entries_) {
            text += entry.names.inDeclaration;
        }
        for (const Entry& entry : entries_) {
            text += entry.names.outDeclaration;
        }
        return text;
    }

    // From one vertex; flat ones, and with `colorsFrom` the colours, from another.
    std::string Copy(uint32_t vertex, uint32_t flatFrom, uint32_t colorsFrom) const {
        std::string text;
        // Counts on across entries, so a second clip distance register continues where the first
        // stopped: masks 0xF and 0x3 fill gl_ClipDistance[0] to [5].
        uint32_t clipDistance = 0;
        for (const Entry& entry : entries_) {
            const bool isColor = entry.output.semantic == VMGI_SEMANTIC_COLOR;
            // Flatness is tested before colour, so a flat colour comes from flatFrom and not from
            // colorsFrom. Giving the vertices of a primitive the same flat value makes the result
            // independent of which one GL takes as provoking.
            const uint32_t from = entry.names.isFlat ? flatFrom : isColor ? colorsFrom : vertex;
            const std::string in = entry.names.in + "[" + Number(from) + "]";
            // An entry without an out name has no variable to assign. Clip distances still reach
            // GL through the built-in array; other such entries are skipped here.
            if (!entry.names.out.empty()) {
                text += entry.names.out + " = " + in + ";\n";
            } else if (entry.output.semantic == VMGI_SEMANTIC_CLIP_DISTANCE) {
                for (uint32_t i = 0; i < 4 && clipDistance < 8; i++) {
                    // Distances are packed but keep their own component: mask 0x5 writes .x to the
                    // next index and .z to the one after it. The limit of 8 is the number of clip
                    // distances that GL guarantees.
                    if (entry.output.mask >> i & 1) {
                        text += "gl_ClipDistance[" + Number(clipDistance++) + "] = " + in + "." +
                                "xyzw"[i] + ";\n";
                    }
                }
            }
        }
        // With a geometry stage present, GL no longer supplies the primitive number to the pixel
        // stage by itself, so it is passed on with each vertex.
        return text + "gl_PrimitiveID = gl_PrimitiveIDIn;\n";
    }
    std::string Copy(uint32_t vertex) const { return Copy(vertex, 0, vertex); }

    // The variable of a semantic; empty without one.
    std::string GetInput(VMGISemantic semantic) const {
        // The first match wins. The result is the name of an input array, so callers have to
        // append a vertex index, and they test for an empty name before they use a position.
        for (const Entry& entry : entries_) {
            if (entry.output.semantic == semantic) {
                return entry.names.in;
            }
        }
        return "";
    }

  private:
    struct Entry {
        GLSLSignatureEntry output;
        GLSLVaryingNames names;
    };
    std::vector<Entry> entries_;
};

std::string ClipPlanes(uint16_t flags, const char* position) {
    std::string text;
    // The flag is part of the loop condition, so without it the text is empty. Callers append this
    // after Copy, so the plane distances replace whatever Copy wrote to indices 0 to 5.
    for (uint32_t i = 0; (flags & GLSL_KEY_CLIP_PLANES) && i < 6; i++) {
        text += "gl_ClipDistance[" + Number(i) + "] = dot(planeEquations[" + Number(i) + "], " +
                position + ");\n";
    }
    return text;
}

// Inverse mappings between clip space and pixels relative to the viewport's corner. With a width
// of 640, x = 1 and w = 2 give (0.5 + 1) * 0.5 * 640 = 480; toClip turns 480 back into 0.5 and
// multiplies by w to get 1. Depth and w are taken from `near`, so a moved corner keeps the
// perspective of its line end.
constexpr char kToWindow[] = R"(
vec2 toWindow(vec4 p) { return (p.xy / p.w + 1.0) * 0.5 * ViewportDimension.zw; }
vec4 toClip(vec2 p, vec4 near) {
    return vec4((p / ViewportDimension.zw * 2.0 - 1.0) * near.w, near.zw);
}
)";

// A whole line strip from one point: its positions are a uniform, and the vertex stage's own code
// runs here. So the stipple pattern goes on from one segment to the next.
std::string BuildPolylineGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                            uint16_t flags) {
    // Sizes both the pos array and max_vertices, so the vertex count that main reads from
    // gs_position0[0].x must not exceed it.
    const std::string count = Number(target.lineStippleVertices);
    // Starts at 1 because main reads O[0] even if the signature is empty. Otherwise the highest
    // register decides: outputs in registers 0 and 3 need O[4].
    uint32_t outputs = 1;
    for (const GLSLSignatureEntry& output : vertex.signature.outputs) {
        outputs = std::max(outputs, output.reg + 1U);
    }
    std::string text =
        std::string(GetVersion(target)) +
        (target.shaderBitEncoding ? "#extension GL_ARB_shader_bit_encoding : enable\n" : "") +
        "layout(points) in;\nlayout(line_strip, max_vertices=" + count +
        ") out;\nuniform vec4 ViewportDimension;\nuniform vec3 pos[" + count +
        "];\nin vec2 gs_position0[];\nnoperspective out float stippleCoord;\n" + kToWindow;
    // GLSL needs names declared before their use, so the O and V arrays and the constants precede
    // the vertex code, and main comes last.
    text += "vec4 O[" + Number(outputs) + "];\nvec4 V[1];\n" + GLSLLegacyConstants(vertex);
    text += GLSLCoordinateFunction(target, !(flags & GLSL_KEY_PIXEL_CENTERS), 0);
    text += vertex.declarations + vertex.body;
    // The length adds up over the strip in window space, in units of 16 pixels: segments of 8 and
    // 24 pixels give coordinates 0, 0.5 and 2. It is declared noperspective because it is measured
    // after the division by w.
    return text + R"(
void main() {
    int count = int(gs_position0[0].x);
    float length = 0.0;
    vec2 last = vec2(0.0);
    for (int i = 0; i < count; i++) {
        V[0] = vec4(pos[i], 1.0);
        shader_fn(ivec2(0));
        vec4 position = xform_adjust_coordinate_system(O[0]);
        vec2 point = toWindow(position);
        length += i == 0 ? 0.0 : distance(point, last) / 16.0;
        last = point;
        stippleCoord = length;
        gl_Position = position;
        EmitVertex();
    }
}
)";
}

}  // namespace

std::string GLShaderVMGI_BuildLineGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                                     const GLShaderVMGISignature* pixel, uint16_t flags,
                                     bool* isWide) {
    *isWide = false;
    // A polyline ignores the other line flags and the pixel signature, and leaves *isWide false.
    if (flags & GLSL_KEY_POLYLINE) {
        return BuildPolylineGS(target, vertex, flags);
    }
    const bool isStippled = (flags & GLSL_KEY_STIPPLED_LINES) != 0;
    const bool isSmooth = (flags & GLSL_KEY_SMOOTH_LINES) != 0;
    // Smooth lines are drawn as quads even without the wide flag, because their fading edge needs
    // area. Both kinds then read the lineWidth uniform.
    const bool isArea = isSmooth || (flags & GLSL_KEY_WIDE_LINES);
    *isWide = isArea;
    const Varyings varyings(target, vertex, pixel, (flags & GLSL_KEY_FLAT_SHADING) != 0);
    const std::string position = varyings.GetInput(VMGI_SEMANTIC_POSITION);
    std::string text = std::string(GetVersion(target)) + "layout(lines) in;\n" +
                       (isArea ? "layout(triangle_strip, max_vertices=4) out;\n"
                               : "layout(line_strip, max_vertices=2) out;\n") +
                       "uniform vec4 ViewportDimension;\n";
    text += isArea ? "uniform float lineWidth;\n" : "";
    text += isStippled ? "noperspective out float stippleCoord;\n" : "";
    text += isSmooth ? "out vec2 Vert0, Vert1, Vert2, Vert3;\n" : "";
    text += (flags & GLSL_KEY_CLIP_PLANES) ? "uniform vec4 planeEquations[6];\n" : "";
    text += kToWindow + varyings.Declare();
    text += GLSLCoordinateFunction(target, !(flags & GLSL_KEY_PIXEL_CENTERS), 0);
    // Without a position there is nothing to place. The stage still compiles, but emits no
    // vertices, so nothing is drawn.
    if (position.empty()) {
        return text + "void main() {}\n";
    }
    // Coordinates are adjusted before they are mapped to the window, so widths and lengths are
    // measured in final pixels and toClip results need no second adjustment.
    text += "void main() {\nvec4 pos0 = xform_adjust_coordinate_system(" + position +
            "[0]);\nvec4 pos1 = xform_adjust_coordinate_system(" + position +
            "[1]);\nvec2 win0 = toWindow(pos0), win1 = toWindow(pos1);\n"
            "vec2 along = win1 - win0;\n";
    // For a line from (10, 20) to (30, 20) with lineWidth 2, extend is (0.5, 0) and side is (0,
    // 1.5), so the corners are (9.5, 21.5), (9.5, 18.5), (30.5, 18.5) and (30.5, 21.5). The 1e-6
    // prevents a division by zero for a line without length, whose four corners then coincide.
    if (isSmooth) {
        // Half a pixel more on all sides, over which the edge fades.
        text +=
            "vec2 unit = along / max(length(along), 1e-6);\n"
            "vec2 extend = unit * 0.5;\n"
            "vec2 side = vec2(-unit.y, unit.x) * 0.5 * (lineWidth + 1.0);\n"
            "vec2 c0 = win0 + side - extend, c1 = win0 - side - extend;\n"
            "vec2 c2 = win1 - side + extend, c3 = win1 + side + extend;\n";
    } else if (isArea) {
        // Lines are widened in the direction in which they are steeper.
        text +=
            "vec2 side = abs(along.x) > abs(along.y) ? vec2(0.0, 0.5) : vec2(0.5, 0.0);\n"
            "side *= lineWidth;\n"
            "vec2 c0 = win0 + side, c1 = win0 - side, c2 = win1 - side, c3 = win1 + side;\n";
    }
    // Appends one output vertex. `end` selects the line end that supplies varyings, clip
    // distances, depth and w; `corner` names a window position, or is null to use the end itself.
    const auto emit = [&](uint32_t end, const char* corner) {
        const std::string pos = "pos" + Number(end);
        // Outputs are undefined after EmitVertex, so the full set is written again for each
        // vertex. Clip planes take the position before its adjustment.
        text +=
            varyings.Copy(end) + ClipPlanes(flags, (position + "[" + Number(end) + "]").c_str());
        // The pattern starts again with each line, unlike in a polyline. A line of 40 pixels runs
        // from 0 to 2.5.
        text += isStippled ? (end == 0 ? "stippleCoord = 0.0;\n"
                                       : "stippleCoord = length(along) / 16.0;\n")
                           : "";
        // The four corners are the same at each emitted vertex, so interpolation leaves them
        // unchanged and the pixel stage sees the whole outline.
        text += isSmooth ? "Vert0 = c0; Vert1 = c1; Vert2 = c2; Vert3 = c3;\n" : "";
        text +=
            "gl_Position = " + (corner ? std::string("toClip(") + corner + ", " + pos + ")" : pos) +
            ";\nEmitVertex();\n";
    };
    // c0 to c3 go around the quad, but a triangle strip needs them crosswise. The order c0, c1,
    // c3, c2 gives the triangles c0 c1 c3 and c1 c3 c2, which together cover it.
    if (isArea) {
        emit(0, "c0");
        emit(0, "c1");
        emit(1, "c3");
        emit(1, "c2");
    } else {
        emit(0, nullptr);
        emit(1, nullptr);
    }
    return text + "}\n";
}

std::string GLShaderVMGI_BuildLinePassGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                                         const GLShaderVMGISignature* pixel, uint16_t flags) {
    // Flat shading is requested regardless of the flags, of which just the pixel centre bit is
    // read here.
    const Varyings varyings(target, vertex, pixel, true);
    const std::string position = varyings.GetInput(VMGI_SEMANTIC_POSITION);
    std::string text =
        std::string(GetVersion(target)) +
        "layout(lines) in;\nlayout(line_strip, max_vertices=2) out;\n" + varyings.Declare() +
        GLSLCoordinateFunction(target, !(flags & GLSL_KEY_PIXEL_CENTERS), 0) + "void main() {\n";
    for (uint32_t vertexNumber = 0; !position.empty() && vertexNumber < 2; vertexNumber++) {
        // Both vertices carry the flat values and colours of vertex 0, so the line has one colour;
        // the other varyings are still interpolated.
        text += varyings.Copy(vertexNumber, 0, 0) +
                "gl_Position = xform_adjust_coordinate_system(" + position + "[" +
                Number(vertexNumber) + "]);\nEmitVertex();\n";
    }
    return text + "}\n";
}

std::string GLShaderVMGI_BuildPointGS(const GLSLTarget& target, const GLShaderVMGIStage& vertex,
                                      const GLShaderVMGISignature* pixel, GLSLSpriteSource source,
                                      uint16_t flags) {
    const bool isTriangle = source == GLSLSpriteSource::TriangleVertices;
    const Varyings varyings(target, vertex, pixel, (flags & GLSL_KEY_FLAT_SHADING) != 0);
    const std::string position = varyings.GetInput(VMGI_SEMANTIC_POSITION);
    const std::string size = varyings.GetInput(VMGI_SEMANTIC_POINT_SIZE);
    std::string text = std::string(GetVersion(target)) +
                       (isTriangle ? "layout(triangles) in;\n"
                                     "layout(triangle_strip, max_vertices=12) out;\n"
                                     "uniform int winding;\nuniform int cullFace;\n"
                                   : "layout(points) in;\n"
                                     "layout(triangle_strip, max_vertices=4) out;\n") +
                       varyings.Declare() +
                       "smooth out vec2 fs_PointCoord0;\nuniform vec4 ViewportDimension;\n";
    // A point size from the vertex stage takes precedence; the uniform exists just when there is
    // none.
    text += size.empty() ? "uniform float pointSize;\n" : "";
    text += (flags & GLSL_KEY_CLIP_PLANES) ? "uniform vec4 planeEquations[6];\n" : "";
    text += GLSLCoordinateFunction(target, !(flags & GLSL_KEY_PIXEL_CENTERS), 0);
    text += "void main() {\nvec4 pos;\nvec2 rad;\n";
    if (position.empty()) {
        return text + "}\n";
    }
    // The sign of the area gives the facing after the division by w. Vertices (0, 0), (1, 0), (0,
    // 1) give area 1; with winding 2 it becomes -1, so cullFace 2 drops the triangle and 3 keeps
    // it. cullFace 4 drops it either way, and an area of zero passes both 2 and 3.
    if (isTriangle) {  // GL culls the sprites, not the triangle
        const auto at = [&](const char* vertexNumber) {
            const std::string in = position + "[" + vertexNumber + "]";
            return "(" + in + ".xy / " + in + ".w)";
        };
        text += "vec2 ab = " + at("1") + " - " + at("0") + ", ac = " + at("2") + " - " + at("0") +
                ";\nfloat area = ab.x * ac.y - ab.y * ac.x;\nif (winding == 2) area = -area;\n"
                "if (cullFace == 4 || (cullFace == 2 && area < 0.0) || "
                "(cullFace == 3 && area > 0.0)) return;\n";
    }
    // In strip order, right edge first. Texture coordinates run downwards, with 0 at the +y edge.
    // The zero z and w leave the vertex's depth and perspective as they are.
    constexpr std::array<std::pair<const char*, const char*>, 4> kCorners = {{
        {"vec4(rad.x, rad.y, 0.0, 0.0)", "vec2(1.0, 0.0)"},
        {"vec4(rad.x, -rad.y, 0.0, 0.0)", "vec2(1.0, 1.0)"},
        {"vec4(-rad.x, rad.y, 0.0, 0.0)", "vec2(0.0, 0.0)"},
        {"vec4(-rad.x, -rad.y, 0.0, 0.0)", "vec2(0.0, 1.0)"},
    }};
    // Three sprites of four vertices are the 12 that the triangle layout allows.
    for (uint32_t i = 0; i < (isTriangle ? 3U : 1U); i++) {
        const std::string index = "[" + Number(i) + "]";
        // Clip space is 2 units across, so size / viewport is half the sprite. Size 8 in a width
        // of 640 gives 0.0125, which is 4 pixels to each side; the factor pos.w cancels the later
        // division.
        text += "pos = " + position + index + ";\nrad = vec2(" +
                (size.empty() ? "pointSize" : size + index + ".x") +
                ") / ViewportDimension.zw * pos.w;\n";
        for (const auto& [offset, coordinate] : kCorners) {
            // The order matters: the clip distances read gl_Position while it holds the unadjusted
            // corner, so planes cut through a sprite instead of dropping it by its centre. Then it
            // is adjusted in place.
            text += varyings.Copy(i) + "gl_Position = pos + " + offset +
                    ";\nfs_PointCoord0 = " + coordinate + ";\n" + ClipPlanes(flags, "gl_Position") +
                    "gl_Position = xform_adjust_coordinate_system(gl_Position);\nEmitVertex();\n";
        }
        // Ends the strip, so that the sprites of one triangle aren't joined.
        text += "EndPrimitive();\n";
    }
    return text + "}\n";
}

// ---- Video ------------------------------------------------------------------------------------

namespace {

constexpr char kVideoVertex[] = R"(#version 150
in vec4 Attr0;
in vec4 Attr1;
smooth out vec4 texCoord;
void main() {
    gl_Position = Attr0;
    texCoord = Attr1;
}
)";

constexpr char kVideoHead[] = R"(#version 150
smooth in vec4 texCoord;
out vec4 outColor;
uniform vec2 size;  // of the picture, in pixels
)";

// Two pixels share a pair of texels: their colour differences are in one channel each.
constexpr char kPacked[] = R"(
uniform sampler2D S0;
uniform int isUYVY;
vec3 decode(ivec2 at) {
    vec2 even = texelFetch(S0, ivec2(at.x & ~1, at.y), 0).rg;
    vec2 odd = texelFetch(S0, ivec2(min(at.x | 1, int(size.x) - 1), at.y), 0).rg;
    vec2 own = (at.x & 1) == 0 ? even : odd;
    return isUYVY != 0 ? vec3(own.g, even.r, odd.r) : vec3(own.r, even.g, odd.g);
}
)";

// Below the rows of brightness are rows of pairs of colour differences, one for 2 by 2 pixels.
constexpr char kTwoPlanes[] = R"(
uniform SAMPLER S0;
uniform float layer;
float fetch(ivec2 at) { return texelFetch(S0, PLACE, 0).r; }
vec3 decode(ivec2 at) {
    int row = int(size.y) + at.y / 2, column = at.x & ~1;
    return vec3(fetch(at), fetch(ivec2(column, row)), fetch(ivec2(column + 1, row)));
}
)";

// Below them are a quarter as many values for V and then for U, as they follow each other in
// memory.
constexpr char kThreePlanes[] = R"(
uniform sampler2D S0;
float fetchByte(int at) {
    int width = int(size.x);
    return texelFetch(S0, ivec2(at % width, at / width), 0).r;
}
vec3 decode(ivec2 at) {
    int width = int(size.x), height = int(size.y);
    int place = width * height + at.y / 2 * (width / 2) + at.x / 2;
    int plane = (width / 2) * (height / 2);
    return vec3(fetchByte(at.y * width + at.x), fetchByte(place + plane), fetchByte(place));
}
)";

// ITU-R BT.601, from 16 to 235.
constexpr char kToRGB[] = R"(
vec4 convert(vec3 yuv) {
    vec3 v = yuv * 255.0 - vec3(16.0, 128.0, 128.0);
    return vec4(0.00456621 * v.x + 0.00625893 * v.z,
                0.00456621 * v.x - 0.00153632 * v.y - 0.00318811 * v.z,
                0.00456621 * v.x + 0.00791071 * v.y, 1.0);
}
)";
// Same signature as the converting version, so either fits in front of kFiltered. Y, U and V land
// in red, green and blue.
constexpr char kToYUV[] = "vec4 convert(vec3 yuv) { return vec4(yuv, 1.0); }\n";

// GL can't filter what it doesn't understand.
constexpr char kFiltered[] = R"(
vec4 pixel(ivec2 at) { return convert(decode(clamp(at, ivec2(0), ivec2(size) - 1))); }
void main() {
    vec2 place = texCoord.xy * size - 0.5;
    ivec2 at = ivec2(floor(place));
    vec2 part = fract(place);
    outColor = mix(mix(pixel(at), pixel(at + ivec2(1, 0)), part.x),
                   mix(pixel(at + ivec2(0, 1)), pixel(at + ivec2(1, 1)), part.x), part.y);
}
)";

// Rectangle textures are addressed in pixels, so texCoord isn't scaled by size here. The source
// holds V, Y, U in red, green, blue; gbr puts them in the order that convert expects.
constexpr char kRectToRGB[] = R"(
uniform sampler2DRect S0;
void main() { outColor = convert(texture(S0, texCoord.xy).gbr); }
)";

// Brightness, and below it the colour differences of every other row.
constexpr char kRectToNV12[] = R"(
uniform sampler2DRect S0;
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy);
    int height = int(size.y);
    if (at.y < height) {
        outColor = vec4(texelFetch(S0, at).g);
    } else {
        vec4 yuv = texelFetch(S0, ivec2(at.x & ~1, (at.y - height) * 2));
        outColor = vec4((at.x & 1) == 0 ? yuv.b : yuv.r);
    }
}
)";
// Treats the target below the brightness rows as one run of values, V first. With a size of 8 by 4
// a plane has 8 values: target (6, 4) is place 6 and takes V from source (4, 2), while (6, 5) is
// place 14 and takes U from the same pixel.
constexpr char kRectToYV12[] = R"(
uniform sampler2DRect S0;
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy);
    int width = int(size.x), height = int(size.y);
    int place = (at.y - height) * width + at.x;
    int plane = (width / 2) * (height / 2);
    if (place < 0) {
        outColor = vec4(texelFetch(S0, at).g);
    } else {
        int quarter = place % plane;
        vec4 yuv = texelFetch(S0, ivec2(quarter % (width / 2), quarter / (width / 2)) * 2);
        outColor = vec4(place < plane ? yuv.r : yuv.b);
    }
}
)";

// Two fields, of which each has every other row.
constexpr char kWeave[] = R"(
uniform sampler2D S0;
uniform sampler2D S1;
void main() {
    vec4 first = texture(S0, texCoord.xy), second = texture(S1, texCoord.xy);
    outColor = (int(gl_FragCoord.y) & 1) == 0 ? first : second;
    CHROMA
}
)";

// The search resumes behind the inserted text, so `by` may contain `word` without an endless loop.
// `word` must not be empty, as that would match at every position.
std::string Replace(std::string text, const std::string& word, const std::string& by) {
    for (size_t at = text.find(word); at != std::string::npos;
         at = text.find(word, at + by.size())) {
        text.replace(at, word.size(), by);
    }
    return text;
}

}  // namespace

GLSLProgramText GLShaderVMGI_BuildVideoText(GLVideoProgram program) {
    // PLACE stands inside fetch, so its replacement can use the parameter `at`; an array texture
    // also needs the layer as third coordinate.
    const std::string plain = Replace(Replace(kTwoPlanes, "SAMPLER", "sampler2D"), "PLACE", "at");
    const std::string layered =
        Replace(Replace(kTwoPlanes, "SAMPLER", "sampler2DArray"), "PLACE", "ivec3(at, int(layer))");
    std::string text;
    switch (program) {
        case GL_VIDEO_PACKED_TO_RGB:
            // The order is fixed, as kFiltered calls convert and decode. For x = 5, decode reads
            // texels 4 and 5: brightness from 5, one colour difference from each. The min keeps
            // the partner of the last column inside a picture of odd width.
            text = std::string(kPacked) + kToRGB + kFiltered;
            break;
        case GL_VIDEO_PACKED_TO_YUV:
            text = std::string(kPacked) + kToYUV + kFiltered;
            break;
        case GL_VIDEO_RECT_TO_RGB:
            // Brightness 235 gives 219 * 0.00456621, about 1.0, and 16 gives 0.
            text = std::string(kToRGB) + kRectToRGB;
            break;
        case GL_VIDEO_RECT_TO_NV12:
            // At a height of 480, target pixel (5, 481) lies in colour row 1, so it reads source
            // row 2 at column 4 and, being odd, takes V; its left neighbour takes U.
            text = kRectToNV12;
            break;
        case GL_VIDEO_RECT_TO_YV12:
            text = kRectToYV12;
            break;
        case GL_VIDEO_NV12_TO_RGB:
            // At a height of 480, pixel (5, 3) finds U at (4, 481) and V at (5, 481).
            text = plain + kToRGB + kFiltered;
            break;
        case GL_VIDEO_NV12_ARRAY_TO_RGB:
            text = layered + kToRGB + kFiltered;
            break;
        case GL_VIDEO_YV12_TO_RGB:
            // With a size of 8 by 4, pixel (5, 3) has V at byte 32 + 4 + 2 = 38 and U one plane of
            // 8 further, at 46, which is texel (6, 5).
            text = std::string(kThreePlanes) + kToRGB + kFiltered;
            break;
        case GL_VIDEO_NV12_TO_YUV:
            text = plain + kToYUV + kFiltered;
            break;
        case GL_VIDEO_NV12_ARRAY_TO_YUV:
            text = layered + kToYUV + kFiltered;
            break;
        case GL_VIDEO_WEAVE:
            // CHROMA has to be replaced even when nothing takes its place, since the bare word
            // isn't valid GLSL.
            text = Replace(kWeave, "CHROMA", "");
            break;
        case GL_VIDEO_WEAVE_CHROMA:
            // Even columns keep red and odd ones take green, which lays the two channels side by
            // side in red.
            text = Replace(kWeave, "CHROMA",
                           "if ((int(gl_FragCoord.x) & 1) != 0) outColor.r = outColor.g;");
            break;
        case GL_NUM_VIDEO_PROGRAMS:
            break;
    }
    // GLSL wants #version first, so the head precedes the chosen pieces, which rely on its
    // texCoord, outColor and size.
    return {kVideoVertex, kVideoHead + text};
}
