/*
 * Builds the GLSL text around a translated shader body: version, declarations, helper functions
 * and a main that copies inputs to registers V, calls shader_fn and copies registers O to GL's
 * outputs. Registers are vec4s that carry raw bits, so integers pass through them by bit casts.
 * Build appends to one string in an order that GLSL's rule of declaring before use depends on.
 * Declaring and copying are separate passes over the same signature and key, and their conditions
 * have to agree. The free functions at the end hand the same names and snippets to other text
 * builders.
 */
#include "mks/renderers/gl/shaders/glslMain.h"

#include <algorithm>
#include <bit>

#include "mks/renderers/gl/shaders/glslTexture.h"

namespace {

std::string Number(uint32_t value) { return std::to_string(value); }

uint32_t CountBits(uint8_t mask) { return static_cast<uint32_t>(std::popcount(mask)); }

// Two ends of the same variable. Registers without a semantic meet by their number.
bool Matches(const GLSLSignatureEntry& a, const GLSLSignatureEntry& b) {
    // The semantic index counts for declared semantics and the register number is then ignored, so
    // generic 2 in register 4 of one stage meets generic 2 in register 1 of the next.
    return a.semantic == b.semantic &&
           (a.semantic == VMGI_SEMANTIC_UNDECLARED ? a.reg == b.reg
                                                   : a.semanticIndex == b.semanticIndex);
}

const GLSLSignatureEntry* Find(const std::vector<GLSLSignatureEntry>* list,
                               const GLSLSignatureEntry& entry) {
    // A null list stands for a stage that isn't there and matches nothing. Otherwise the first
    // match is returned as a pointer into the caller's list, valid as long as that list is neither
    // changed nor destroyed.
    if (!list) {
        return nullptr;
    }
    const auto found = std::ranges::find_if(
        *list, [&](const GLSLSignatureEntry& other) { return Matches(entry, other); });
    return found == list->end() ? nullptr : &*found;
}

bool Has(const std::vector<GLSLSignatureEntry>& list, VMGISemantic semantic) {
    return std::ranges::any_of(
        list, [&](const GLSLSignatureEntry& entry) { return entry.semantic == semantic; });
}

uint32_t CountRegisters(const std::vector<GLSLSignatureEntry>& list) {
    // The result is the highest register plus one, not the number of entries: registers 0 and 3
    // give 4, so that O and V can be indexed by register number despite gaps. An empty list gives
    // 0, and Registers then declares no array.
    uint32_t count = 0;
    for (const GLSLSignatureEntry& entry : list) {
        count = std::max(count, entry.reg + 1U);
    }
    return count;
}

// ---- Names ------------------------------------------------------------------------------------

const char* GetWord(uint8_t semantic) {
    // Semantics without a word, such as the face or the sample index, give null, and VaryingName
    // then falls back on the register's number.
    switch (semantic) {
        case VMGI_SEMANTIC_POSITION:
            return "position";
        case VMGI_SEMANTIC_COLOR:
            return "color";
        case VMGI_SEMANTIC_FOG:
            return "fog";
        case VMGI_SEMANTIC_POINT_SIZE:
            return "pointSize";
        case VMGI_SEMANTIC_GENERIC:
            return "generic";
        case VMGI_SEMANTIC_NORMAL:
            return "normal";
        case VMGI_SEMANTIC_BLEND_WEIGHT:
            return "blendweight";
        case VMGI_SEMANTIC_BLEND_INDICES:
            return "blendindices";
        case VMGI_SEMANTIC_TANGENT:
            return "tangent";
        case VMGI_SEMANTIC_BINORMAL:
            return "binormal";
        case VMGI_SEMANTIC_TESS_FACTOR:
            return "tessfactor";
        case VMGI_SEMANTIC_DEPTH:
            return "depth";
        case VMGI_SEMANTIC_CLIP_DISTANCE:
            return "clipdistance";
        case VMGI_SEMANTIC_CULL_DISTANCE:
            return "culldistance";
        default:
            return nullptr;
    }
}

// A variable between two stages.
std::string VaryingName(const char* prefix, const GLSLSignatureEntry& entry) {
    // Writer and reader both build the name here, which is what links them in GL. Generic 3 on its
    // way to the pixel stage is "fs_generic3", and an undeclared register 5 is "fs_reg5". A change
    // of the scheme has to reach both sides at once.
    const char* const word = GetWord(entry.semantic);
    return word ? std::string(prefix) + word + Number(entry.semanticIndex)
                : std::string(prefix) + "reg" + Number(entry.reg);
}
constexpr char kToGeometry[] = "gs_";
constexpr char kToPixel[] = "fs_";

// What GL provides instead of a variable. `text` is a vec4 of the register's bits.
struct BuiltIn {
    std::string text;
    uint8_t mask = 0;  // of the components that it has; 0 for no such thing
};

const char* Qualifiers(VMGIInterpolation interpolation, bool isFlatShaded) {
    // Flat shading of the key changes the colour interpolation alone; an input that asks for
    // another mode keeps it. The trailing space lets callers put "in" or "out" straight behind the
    // result.
    switch (interpolation) {
        case VMGI_INTERPOLATION_CONSTANT:
            return "flat ";
        case VMGI_INTERPOLATION_NO_PERSPECTIVE:
            return "noperspective ";
        case VMGI_INTERPOLATION_COLOR:
            return isFlatShaded ? "flat " : "smooth ";
        case VMGI_INTERPOLATION_NO_PERSPECTIVE_CENTROID:
            return "noperspective centroid ";
        case VMGI_INTERPOLATION_NO_PERSPECTIVE_SAMPLE:
            return "noperspective sample ";
        case VMGI_INTERPOLATION_LINEAR_CENTROID:
            return "smooth centroid ";
        case VMGI_INTERPOLATION_LINEAR_SAMPLE:
            return "smooth sample ";
        default:
            return "smooth ";
    }
}

// Both sides of a variable must say the same: what the pixel stage does.
const char* OutputQualifiers(const GLSLSignatureEntry& output, const GLShaderVMGISignature* pixel,
                             bool isFlatShaded) {
    // An output that the pixel stage doesn't read, or one without a pixel stage at all, becomes
    // smooth.
    const GLSLSignatureEntry* const input = Find(pixel ? &pixel->inputs : nullptr, output);
    return Qualifiers(input ? input->interpolation : VMGI_INTERPOLATION_LINEAR, isFlatShaded);
}

// ---- Vertex attributes that the shader reads itself --------------------------------------------

// The format's x is the number of components, y the bytes of each (0: 10, 10, 10 and 2 bits), z
// what they are, w whether blue comes first.
constexpr char kFetchAttribute[] = R"(
float halfToFloat(uint h) {
    uint e = h >> 10 & 31u, m = h & 1023u;
    float value = e == 0u ? float(m) * exp2(-24.0)
                : e == 31u ? uintBitsToFloat(0x7F800000u | m << 13)
                : (1.0 + float(m) / 1024.0) * exp2(float(e) - 15.0);
    return (h & 0x8000u) != 0u ? -value : value;
}
const int kUnorm = 0, kSnorm = 1, kUint = 2, kInt = 3, kFloat = 4;
vec4 fetchAttribute(usamplerBuffer s, int at, ivec4 format, bool isFloat) {
    vec4 value = vec4(0.0, 0.0, 0.0, 1.0);
    uvec4 bits = uvec4(0u, 0u, 0u, 1u);
    for (int i = 0; i < format.x; i++) {
        uint size = format.y != 0 ? uint(format.y) * 8u : i < 3 ? 10u : 2u;
        uint word = 0u;
        if (format.y != 0) {
            for (int k = 0; k < format.y; k++)
                word |= texelFetch(s, at + i * format.y + k).x << k * 8;
        } else {
            for (int k = 0; k < 4; k++) word |= texelFetch(s, at + k).x << k * 8;
            word = word >> i * 10 & (i < 3 ? 1023u : 3u);
        }
        int number = int(word << (32u - size)) >> (32u - size);
        float most = size == 32u ? 4294967295.0 : float((1u << size) - 1u);
        bits[i] = format.z == kInt || format.z == kSnorm ? uint(number) : word;
        value[i] = format.z == kUnorm ? float(word) / most
                 : format.z == kSnorm ? max(float(number) / floor(most / 2.0), -1.0)
                 : format.z == kUint ? float(word)
                 : format.z == kInt ? float(number)
                 : size == 16u ? halfToFloat(word) : uintBitsToFloat(word);
    }
    if (format.w != 0) value = value.zyxw;
    return isFloat ? value : uintBitsToFloat(bits);
}
)";

// ---- Packed values ----------------------------------------------------------------------------

// Of formats that GL can't read from buffers.
constexpr char kUnpack[] = R"(
uvec4 unpackUints(uint u) { return uvec4(u, u >> 10, u >> 20, u >> 30) & uvec4(1023u, 1023u, 1023u, 3u); }
float unpackFloat(uint u, int bits) {
    uint e = u >> bits & 31u, m = u & (1u << bits) - 1u;
    return uintBitsToFloat(e == 31u ? 0x7F800000u | m << 23 - bits : 0u) +
           (e == 31u ? 0.0 : (float(m) * exp2(-float(bits)) + float(e != 0u)) * exp2(max(float(e), 1.0) - 15.0));
}
vec4 unpackFloats(uint u) {
    return vec4(unpackFloat(u, 6), unpackFloat(u >> 11, 6), unpackFloat(u >> 22, 5), 1.0);
}
)";

// ---- Lines ------------------------------------------------------------------------------------

constexpr char kStippleAttenuation[] = R"(
float stippleAttenuation() {
    float position = stippleCoord / stippleFactor;
    float before = fract(position - 0.5 / 16.0) * 16.0, after = fract(position + 0.5 / 16.0) * 16.0;
    float first = float(stipplePattern >> int(before) & 1);
    float second = float(stipplePattern >> int(after) & 1);
    if (first + second == 0.0) discard;
    float width = 0.5 / stippleFactor;
    return mix(first, second, smoothstep(0.5 - width, 0.5 + width, fract(before)));
}
)";

// How near a pixel is to the nearest side of the line's rectangle.
constexpr char kEdgeAttenuation[] = R"(
in vec2 Vert0, Vert1, Vert2, Vert3;
float edgeDistance(vec2 point, vec2 a, vec2 b) {
    vec2 side = b - a, to = point - a;
    return abs(side.x * to.y - side.y * to.x) / length(side);
}
float edgeAttenuation() {
    vec2 p = FRAG_COORD;
    float nearest = min(min(edgeDistance(p, Vert0, Vert1), edgeDistance(p, Vert1, Vert2)),
                        min(edgeDistance(p, Vert2, Vert3), edgeDistance(p, Vert3, Vert0)));
    return smoothstep(0.0, 1.0, nearest);
}
)";

// ---- Loops ------------------------------------------------------------------------------------

// Each turn reads another word, or compilers would read it once before the loop.
constexpr char kIsStopped[] = R"(
uniform usamplerBuffer drawStop;
int turns = 0;
bool isStopped() { return texelFetch(drawStop, ++turns & 1).x != 0u; }
)";

// ---- The main text ----------------------------------------------------------------------------

class MainText {
  public:
    // References to both arguments are kept, so they have to outlive the object.
    MainText(const GLSLTarget& target, const GLSLMainText& source)
        : target_(target), source_(source), stage_(source.stage), flags_(source.key.flags) {}

    // Build moves the text out at its end, so an object serves for one call.
    std::string Build();

  private:
    bool IsVertex() const { return stage_.kind == VMGI_PROGRAM_VERTEX; }
    bool IsPixel() const { return stage_.kind == VMGI_PROGRAM_PIXEL; }
    bool IsGeometry() const { return stage_.kind == VMGI_PROGRAM_GEOMETRY; }
    // The last stage before the rasterizer.
    bool FeedsRasterizer() const { return IsGeometry() || (IsVertex() && !source_.hasGeometry); }
    // This hides the free function of the same name within the class, which is why tests of a
    // signature for a semantic are written ::Has.
    bool Has(GLSLKeyFlags flag) const { return (flags_ & flag) != 0; }

    void Extensions();
    void Registers();
    void Uniforms();
    void DeclareInputs();
    void DeclareOutputs();
    void CopyInputs();
    std::string CopyOutputs();

    BuiltIn GetInput(const GLSLSignatureEntry& entry) const;
    // Registers from GL's attribute limit upwards have no attribute to bind and are read from a
    // buffer instead. With a limit of 16, register 15 is still an attribute and register 16 is
    // fetched.
    bool IsFetched(const GLSLSignatureEntry& entry) const {
        return IsVertex() && entry.reg >= target_.maxVertexAttribs;
    }
    uint32_t VerticesPerPrimitive() const;
    uint8_t GetCapturedPosition() const;

    const GLSLTarget& target_;
    const GLSLMainText& source_;
    const GLShaderVMGIStage& stage_;
    const uint16_t flags_;
    std::string text_;
};

uint32_t MainText::VerticesPerPrimitive() const {
    // The count sizes V in Registers and drives the loop over vertices in CopyInputs. Points, like
    // whatever isn't listed, have one vertex.
    switch (stage_.inputPrimitive) {
        case VMGI_PRIMITIVE_LINES:
            return 2;
        case VMGI_PRIMITIVE_TRIANGLES:
            return 3;
        case VMGI_PRIMITIVE_LINES_ADJACENCY:
            return 4;
        case VMGI_PRIMITIVE_TRIANGLES_ADJACENCY:
            return 6;
        default:
            return 1;
    }
}

void MainText::Extensions() {
    // GLSL wants #version before everything else and #extension before the first declaration, so
    // this step opens the text.
    text_ += target_.version400 ? "#version 400\n" : "#version 150\n";
    const struct {
        bool isPresent;
        const char* name;
    } kExtensions[] = {
        {target_.fragmentLayerViewport && !IsVertex(), "GL_ARB_fragment_layer_viewport"},
        {target_.cullDistance && FeedsRasterizer(), "GL_ARB_cull_distance"},
        {target_.shaderBitEncoding, "GL_ARB_shader_bit_encoding"},
        {target_.textureQueryLevels, "GL_ARB_texture_query_levels"},
        {target_.textureGather, "GL_ARB_texture_gather"},
        {target_.viewportArray && IsGeometry(), "GL_ARB_viewport_array"},
        {target_.sampleShading && IsPixel(), "GL_ARB_sample_shading"},
        {target_.textureQueryLod && IsPixel(), "GL_ARB_texture_query_lod"},
    };
    // "enable" makes a compiler that lacks an extension warn, where "require" would make it fail.
    // Code that uses an extension's names is therefore chosen by the same fields of the target, as
    // with gl_Layer in GetInput.
    for (const auto& extension : kExtensions) {
        if (extension.isPresent) {
            text_ += std::string("#extension ") + extension.name + " : enable\n";
        }
    }
}

void MainText::Registers() {
    // O and V are globals because main, emitVertex and shader_fn share them. A geometry stage
    // keeps its vertices one after another in a single V: triangles with 8 registers a vertex need
    // 24 elements.
    const uint32_t outputs = CountRegisters(stage_.signature.outputs);
    const uint32_t inputs = IsGeometry() ? VerticesPerPrimitive() * stage_.registersPerVertex
                                         : CountRegisters(stage_.signature.inputs);
    // GLSL has no arrays of length zero, so a stage without outputs or inputs gets no declaration.
    text_ += outputs != 0 ? "vec4 O[" + Number(outputs) + "];\n" : "";
    text_ += inputs != 0 ? "vec4 V[" + Number(inputs) + "];\n" : "";
    text_ += stage_.usesPrimitiveId ? "vec4 primID;\n" : "";
    text_ += stage_.writesDepth ? "vec4 oDepth;\n" : "";
    text_ += stage_.writesCoverage ? "vec4 oMask;\n" : "";
    // The prototype lets main call the body, whose definition Build doesn't write.
    text_ += "void shader_fn(ivec2 aL);\n";
}

// Of a clip coordinate that the guest's program has written.
uint8_t MainText::GetCapturedPosition() const {
    // Several entries may capture parts of the position, and their masks are merged: one with xy
    // and one with z give xyz. GLSLCoordinateFunction then declares and fills one variable for
    // them together.
    uint8_t mask = 0;
    for (const GLSLSignatureEntry& output : stage_.signature.outputs) {
        for (const GLSLStreamOutEntry& entry : source_.key.streamOut) {
            if (output.semantic == VMGI_SEMANTIC_POSITION && entry.reg == output.reg) {
                mask |= entry.mask;
            }
        }
    }
    return mask;
}

void MainText::Uniforms() {
    for (uint32_t slot = 0; slot < GLSL_CONSTANT_BUFFERS; slot++) {
        // A size of 0 marks a slot that the stage doesn't use.
        if (const uint32_t size = stage_.constantBufferSizes[slot]) {
            const std::string array =
                "vec4 " + GLSLConstantArrayName(stage_.kind, slot) + "[" + Number(size) + "];";
            // In std140 an array of vec4 has no padding between its elements, so element i lies at
            // byte 16 * i of the buffer. The array has the same name with and without a block, so
            // the body can index it alike in both cases.
            text_ += source_.usesUniformBlocks
                         ? "layout(std140) uniform " + GLSLConstantBlockName(stage_.kind, slot) +
                               " { " + array + " };\n"
                         : "uniform " + array + "\n";
        }
    }
    text_ += GLSLLegacyConstants(stage_);
    // The position is adjusted once, in the last stage before the rasterizer. A vertex stage ahead
    // of a geometry stage passes it on untouched, or the flip of y would happen twice and cancel
    // out.
    if (FeedsRasterizer()) {
        text_ +=
            GLSLCoordinateFunction(target_, !Has(GLSL_KEY_PIXEL_CENTERS), GetCapturedPosition());
        text_ += Has(GLSL_KEY_CLIP_PLANES) ? "uniform vec4 planeEquations[6];\n" : "";
    }
    // The biases are declared under the conditions in which GetInput writes their names. The
    // vertex bias is subtracted and the instance bias added: gl_VertexID 105 with a bias of 100
    // reads as 5, gl_InstanceID 2 with a bias of 10 as 12.
    if (IsVertex() && ::Has(stage_.signature.inputs, VMGI_SEMANTIC_VERTEX_ID)) {
        text_ += "uniform int vertexBias;\n";
    }
    if (IsVertex() && ::Has(stage_.signature.inputs, VMGI_SEMANTIC_INSTANCE_ID)) {
        text_ += "uniform int instanceBias;\n";
    }
    if (stage_.usesPrimitiveId || ::Has(stage_.signature.inputs, VMGI_SEMANTIC_PRIMITIVE_ID)) {
        text_ += "uniform int primitiveBias;\n";
    }
    // What follows concerns the pixel stage alone.
    if (!IsPixel()) {
        return;
    }
    text_ += source_.decodesGamma ? "uniform uint enableGammaDecodes;\n" : "";
    text_ += target_.stopsLoops && stage_.hasLoops ? kIsStopped : "";
    if (stage_.queriesTargetSamples) {
        text_ += "uniform uint numRTSamples;\nuniform bool samplePatternRT;\n";
    }
    // Without smooth lines main tests the pattern itself. With them stippleAttenuation looks half
    // a bit behind and ahead: at position 1/16, between bits 0 and 1, "before" is 0.5 and "after"
    // 1.5, so the two bits are mixed half and half. Two clear bits discard the pixel.
    if (Has(GLSL_KEY_STIPPLED_LINES)) {
        text_ +=
            "uniform int stipplePattern;\nuniform float stippleFactor;\n"
            "noperspective in float stippleCoord;\n";
        text_ += Has(GLSL_KEY_SMOOTH_LINES) ? kStippleAttenuation : "";
    }
    if (Has(GLSL_KEY_SMOOTH_LINES) && Has(GLSL_KEY_WIDE_LINES)) {
        // With integer pixel centres gl_FragCoord reads 10.0 at the pixel whose centre is 10.5, so
        // the half is added back before distances to the rectangle's sides are measured. The
        // condition has to be that of the redeclaration in DeclareInputs.
        const bool isInteger = !Has(GLSL_KEY_PIXEL_CENTERS) && target_.fragmentCoordConventions;
        text_ += isInteger ? "#define FRAG_COORD (gl_FragCoord.xy + 0.5)\n"
                           : "#define FRAG_COORD gl_FragCoord.xy\n";
        // A pixel half a unit from the nearest side gets smoothstep(0, 1, 0.5) = 0.5, and one that
        // is a unit or more inside gets 1.
        text_ += kEdgeAttenuation;
    }
}

BuiltIn MainText::GetInput(const GLSLSignatureEntry& entry) const {
    // An integer is spread over four components as bits, so it can be read whatever component the
    // input's mask names.
    const auto integer = [](const char* name) {
        return BuiltIn{std::string("intBitsToFloat(ivec4(") + name + "))", VMGI_MASK_XYZW};
    };
    // DeclareInputs and CopyInputs both ask this function: a mask other than 0 means that no
    // variable is declared and that the text is copied in its place. These first cases are numbers
    // that stages other than the pixel stage can have too.
    switch (entry.semantic) {
        case VMGI_SEMANTIC_PRIMITIVE_ID:
            // A geometry stage of the guest gives its own numbers to the pixel stage.
            return integer(IsGeometry() ? "gl_PrimitiveIDIn + primitiveBias"
                           : source_.previous &&
                                   ::Has(source_.previous->outputs, VMGI_SEMANTIC_PRIMITIVE_ID)
                               ? "gl_PrimitiveID"
                               : "gl_PrimitiveID + primitiveBias");
        case VMGI_SEMANTIC_INSTANCE_ID:
            return IsVertex() ? integer("gl_InstanceID + instanceBias") : BuiltIn{};
        case VMGI_SEMANTIC_VERTEX_ID:
            return IsVertex() ? integer("gl_VertexID - vertexBias") : BuiltIn{};
        default:
            break;
    }
    if (!IsPixel()) {
        return {};
    }
    switch (entry.semantic) {
        case VMGI_SEMANTIC_POSITION:
            // GL gives 1/w in gl_FragCoord.w, and dividing again restores w: for w = 4 GL holds
            // 0.25 and the register gets 4.
            return {"vec4(gl_FragCoord.xyz, 1.0 / gl_FragCoord.w)", VMGI_MASK_XYZW};
        case VMGI_SEMANTIC_FACE:
        case VMGI_SEMANTIC_IS_FRONT_FACE:
            return {"vec4(gl_FrontFacing ? 1.0 : -1.0)", VMGI_MASK_XYZW};
        case VMGI_SEMANTIC_SAMPLE_INDEX:
            return integer("gl_SampleID");
        case VMGI_SEMANTIC_TARGET_INDEX:
            // Without the extension a pixel stage of these versions can't read its layer or
            // viewport, and the register gets 0.
            return integer(target_.fragmentLayerViewport ? "gl_Layer" : "0");
        case VMGI_SEMANTIC_VIEWPORT_INDEX:
            return integer(target_.fragmentLayerViewport ? "gl_ViewportIndex" : "0");
        case VMGI_SEMANTIC_GENERIC:
            // With point sprites the generic inputs, whatever their index, become the coordinates
            // within the point. When a geometry stage draws the points as its own primitives
            // gl_PointCoord has no meaning, so the coordinates come in a variable, declared in
            // DeclareInputs under the same condition.
            if (Has(GLSL_KEY_POINT_SPRITES)) {
                return {target_.emulatesPointSprites && source_.hasGeometry
                            ? "vec4(fs_PointCoord0, 0.0, 1.0)"
                            : "vec4(gl_PointCoord, 0.0, 1.0)",
                        VMGI_MASK_XYZW};
            }
            return {};
        default:
            return {};
    }
}

void MainText::DeclareInputs() {
    // GLSL demands that gl_FragCoord be redeclared before its first use. Uniforms may add
    // functions that read it, so Build has to call DeclareInputs earlier.
    if (IsPixel() && !Has(GLSL_KEY_PIXEL_CENTERS) && target_.fragmentCoordConventions) {
        text_ += "layout(pixel_center_integer) in vec4 gl_FragCoord;\n";
    }
    if (IsPixel() && Has(GLSL_KEY_POINT_SPRITES) && target_.emulatesPointSprites &&
        source_.hasGeometry) {
        text_ += "smooth in vec2 fs_PointCoord0;\n";
    }
    bool isAnyFetched = false;
    for (const GLSLSignatureEntry& input : stage_.signature.inputs) {
        if (GetInput(input).mask != 0) {
            continue;
        }
        const std::string reg = Number(input.reg);
        // The attribute becomes a buffer of bytes with two vectors that describe it: the format,
        // explained at fetchAttribute, and the place, explained in CopyInputs.
        if (IsFetched(input)) {
            isAnyFetched = true;
            text_ += "uniform usamplerBuffer attr_S" + reg + ";\nuniform ivec4 attr_format" + reg +
                     ";\nuniform ivec4 attr_place" + reg + ";\n";
        } else if (IsVertex()) {
            // The table is indexed by the value of GLSLAttribType, so its order has to follow that
            // type's. Packed formats arrive as unsigned integers, because a conversion to float on
            // the way would destroy the packed fields.
            constexpr std::array<const char*, 7> kTypes = {"vec4",  "ivec4", "uvec4", "vec4",
                                                           "uvec4", "uvec4", "uvec4"};
            const auto type = static_cast<size_t>(source_.key.AttribType(input.reg));
            text_ += std::string("in ") + kTypes[type] + " A" + reg + ";\n";
        } else if (!source_.previous || !Find(&source_.previous->outputs, input)) {
            // An input that the previous stage doesn't write gets no variable, since reading one
            // would fail to link. CopyInputs fills its register with 0, 0, 0, 1.
            continue;
        } else if (IsGeometry()) {
            text_ += "in vec4 " + VaryingName(kToGeometry, input) + "[];\n";
        } else {
            text_ += std::string(Qualifiers(input.interpolation, Has(GLSL_KEY_FLAT_SHADING))) +
                     "in vec4 " + VaryingName(kToPixel, input) + ";\n";
        }
    }
    // The function and the uniform that fetched attributes share may be declared once, so they
    // wait until the loop is over.
    if (isAnyFetched) {
        text_ += "uniform int baseInstance;\n";
        text_ += kFetchAttribute;
    }
}

// Whether an output goes to GL itself.
bool IsBuiltInOutput(const GLSLSignatureEntry& output) {
    // The pixel stage gets no variable for these. Cull distances are left out on purpose of the
    // list's meaning: they go to GL and also travel on as a variable.
    switch (output.semantic) {
        case VMGI_SEMANTIC_POSITION:
        case VMGI_SEMANTIC_POINT_SIZE:
        case VMGI_SEMANTIC_PRIMITIVE_ID:
        case VMGI_SEMANTIC_VIEWPORT_INDEX:
        case VMGI_SEMANTIC_TARGET_INDEX:
        case VMGI_SEMANTIC_CLIP_DISTANCE:
            return true;
        default:
            return false;
    }
}

void MainText::DeclareOutputs() {
    const bool hasNormalized = target_.rendersSignedNormalized;
    for (const GLSLSignatureEntry& output : stage_.signature.outputs) {
        if (IsPixel()) {
            // A colour beyond the key's classes counts as plain. CopyOutputs repeats this choice,
            // and the declared type has to fit the expression that ConvertColor returns, for
            // example ivec4 for signed normalized targets that GL can't render to as such.
            const GLSLTargetClass target = output.semanticIndex < source_.key.targetClasses.size()
                                               ? source_.key.targetClasses[output.semanticIndex]
                                               : GLSLTargetClass::Plain;
            const bool isSnorm =
                target == GLSLTargetClass::Snorm8 || target == GLSLTargetClass::Snorm16;
            const char* const type = target == GLSLTargetClass::Uint ? "uvec4"
                                     : target == GLSLTargetClass::Int || (isSnorm && !hasNormalized)
                                         ? "ivec4"
                                         : "vec4";
            if (output.semantic == VMGI_SEMANTIC_COLOR) {
                text_ += std::string("out ") + type + " fragColor" + Number(output.semanticIndex) +
                         ";\n";
            }
        } else if (IsVertex() && source_.hasGeometry) {
            // Ahead of a geometry stage the position and point size are ordinary variables too,
            // because the next stage reads them by these names.
            text_ += "out vec4 " + VaryingName(kToGeometry, output) + ";\n";
        } else if (!IsBuiltInOutput(output)) {
            text_ +=
                std::string(OutputQualifiers(output, source_.pixel, Has(GLSL_KEY_FLAT_SHADING))) +
                "out vec4 " + VaryingName(kToPixel, output) + ";\n";
        }
        // A captured output that isn't taken whole gets a variable of its own.
        for (const GLSLStreamOutEntry& entry : source_.key.streamOut) {
            // The position is left out because GLSLCoordinateFunction declares its captured
            // variable. CopyOutputs assigns the others under the same test.
            if (FeedsRasterizer() && entry.reg == output.reg &&
                output.semantic != VMGI_SEMANTIC_POSITION) {
                const GLSLVarying varying =
                    GLShaderVMGI_StreamOutName(target_, output, entry.mask, stage_.kind);
                text_ += "out " +
                         (varying.components == 1 ? "float" : "vec" + Number(varying.components)) +
                         " " + varying.name + ";\n";
            }
        }
    }
}

// `word` has the bits of a packed one.
std::string ConvertAttrib(GLSLAttribType type, const std::string& value, const std::string& word) {
    // A packed word with 512 in its lowest field gives x the bits of the integer 512 for
    // PackedUint and the number 512.0 for PackedScaled. An opaque format has no alpha of its own,
    // so w is forced to 1.
    switch (type) {
        case GLSLAttribType::Opaque:
            return "vec4((" + value + ").xyz, 1.0)";
        case GLSLAttribType::PackedUint:
            return "uintBitsToFloat(unpackUints(" + word + "))";
        case GLSLAttribType::PackedScaled:
            return "vec4(unpackUints(" + word + "))";
        case GLSLAttribType::PackedFloat:
            return "unpackFloats(" + word + ")";
        default:
            return value;
    }
}

void MainText::CopyInputs() {
    uint32_t seen = 0;  // registers, of the first vertex
    const uint32_t vertices = IsGeometry() ? VerticesPerPrimitive() : 1;
    for (const GLSLSignatureEntry& input : stage_.signature.inputs) {
        const BuiltIn builtIn = GetInput(input);
        const std::string reg = Number(input.reg);
        for (uint32_t vertex = 0; vertex < vertices; vertex++) {
            // V is flat: with 8 registers a vertex, register 3 of vertex 2 is V[2 * 8 + 3] =
            // V[19]. Outside geometry stages the factor IsGeometry() is 0 and the register's
            // number is the index.
            const std::string target =
                "V[" + Number(vertex * stage_.registersPerVertex * IsGeometry() + input.reg) + "]";
            std::string value = "vec4(0.0, 0.0, 0.0, 1.0)";
            if (builtIn.mask != 0) {
                value = builtIn.text;
            } else if (IsFetched(input)) {
                // The place has stride, offset and divisor.
                const std::string place = "attr_place" + reg;
                const GLSLAttribType type = source_.key.AttribType(input.reg);
                const bool isFloat =
                    type == GLSLAttribType::Float || type == GLSLAttribType::Opaque;
                // With stride 16 and offset 4, vertex 3 is read from byte 3 * 16 + 4 = 52. A
                // divisor of 0 steps by vertex. With a divisor of 2 and a base instance of 1,
                // instance 5 uses element 5 / 2 + 1 = 3, the same byte. The divisor is tested
                // first, so 0 never divides.
                value = "fetchAttribute(attr_S" + reg + ", (" + place +
                        ".z == 0 ? gl_VertexID : gl_InstanceID / " + place +
                        ".z + baseInstance) * " + place + ".x + " + place + ".y, attr_format" +
                        reg + ", " + (isFloat ? "true" : "false") + ")";
                // For packed types fetchAttribute returned bits dressed as floats, so the word is
                // cast back before it is unpacked.
                value = ConvertAttrib(type, value, "floatBitsToUint(" + value + ".x)");
            } else if (IsVertex()) {
                const GLSLAttribType type = source_.key.AttribType(input.reg);
                value = type == GLSLAttribType::Int    ? "intBitsToFloat(A" + reg + ")"
                        : type == GLSLAttribType::Uint ? "uintBitsToFloat(A" + reg + ")"
                                                       : "A" + reg;
                // A packed attribute was declared as uvec4, so its x is the word already and needs
                // no cast.
                value = ConvertAttrib(type, value, value + ".x");
            } else if (source_.previous && Find(&source_.previous->outputs, input)) {
                value = IsGeometry() ? VaryingName(kToGeometry, input) + "[" + Number(vertex) + "]"
                                     : VaryingName(kToPixel, input);
            }
            // Several inputs may share a register, each with its components.
            const char* const suffix = GLSLMaskSuffix(input.mask);
            // The first input of a register that fills it partly sets the defaults, and later ones
            // must not wipe what is there: xy and then z in one register leave w at 1. An empty
            // suffix means that the whole register is assigned, so no defaults are needed.
            if (*suffix != '\0' && !(seen >> input.reg & 1)) {
                text_ += target + " = vec4(0.0, 0.0, 0.0, 1.0);\n";
            }
            text_ += target + suffix + " = (" + value + ")" + suffix + ";\n";
        }
        // Marked after the loop over vertices, or the vertices after the first would miss their
        // defaults.
        seen |= 1U << (input.reg & 31);
    }
    if (stage_.usesPrimitiveId && IsGeometry()) {
        text_ += "primID = intBitsToFloat(ivec4(gl_PrimitiveIDIn + primitiveBias));\n";
    }
}

// The value of a colour for its target.
std::string ConvertColor(const std::string& color, GLSLTargetClass target, bool hasNormalized) {
    // Without signed normalized rendering the value is scaled to the integer that the format would
    // store: 0.25 in 8 bits is 31.75, rounded to 32, and -3.0 is clamped to -127.
    const auto normalized = [&](const char* most) {
        return hasNormalized ? color
                             : "ivec4(round(clamp(" + color + ", -1.0, 1.0) * " + most + "))";
    };
    switch (target) {
        case GLSLTargetClass::Snorm8:
            return normalized("127.0");
        case GLSLTargetClass::Snorm16:
            return normalized("32767.0");
        case GLSLTargetClass::Int:
            return "floatBitsToInt(" + color + ")";
        case GLSLTargetClass::Uint:
            return "floatBitsToUint(" + color + ")";
        case GLSLTargetClass::Alpha:
            // Alpha moves to red here, and the next case puts luminance in red and alpha in green,
            // so the result's own alpha no longer means opacity. Build leaves such targets out of
            // its alpha steps for that reason.
            return "vec4(" + color + ".a, 0.0, 0.0, 0.0)";
        case GLSLTargetClass::LuminanceAlpha:
            return "vec4(" + color + ".ra, 0.0, 0.0)";
        case GLSLTargetClass::Swapped:
            return color + ".zyxw";
        default:
            return color;
    }
}

// Statements, one a line.
std::string MainText::CopyOutputs() {
    std::string text;
    // The counters run on across outputs, because GL numbers distances in one array: a register
    // with xyzw followed by one with xy fills 0 to 5.
    uint32_t clipDistance = 0;
    uint32_t cullDistance = 0;
    for (const GLSLSignatureEntry& output : stage_.signature.outputs) {
        // A scalar is taken from the lowest component in the mask, so a mask of 4 reads z. The
        // mask must have at least one bit set.
        const std::string reg = "O[" + Number(output.reg) + "]";
        // Scalars may share a register, each with its component.
        const std::string scalar = reg + "." + "xyzw"[std::countr_zero(output.mask)];
        if (IsPixel()) {
            if (output.semantic == VMGI_SEMANTIC_COLOR) {
                const GLSLTargetClass target =
                    output.semanticIndex < source_.key.targetClasses.size()
                        ? source_.key.targetClasses[output.semanticIndex]
                        : GLSLTargetClass::Plain;
                text += "fragColor" + Number(output.semanticIndex) + " = " +
                        ConvertColor(reg, target, target_.rendersSignedNormalized) + ";\n";
            }
            // Depth and coverage have registers of their own and are written after the loop.
            continue;
        }
        if (!FeedsRasterizer()) {
            text += VaryingName(kToGeometry, output) + " = " + reg + ";\n";
            continue;
        }
        switch (output.semantic) {
            case VMGI_SEMANTIC_POSITION:
                text += "gl_Position = " + reg + ";\n";
                break;
            case VMGI_SEMANTIC_POINT_SIZE:
                text += "gl_PointSize = " + scalar + ";\n";
                break;
            case VMGI_SEMANTIC_PRIMITIVE_ID:
                // A vertex stage can't write gl_PrimitiveID, and the value is dropped there, as
                // are the layer and viewport below.
                text += IsGeometry() ? "gl_PrimitiveID = floatBitsToInt(" + scalar + ");\n" : "";
                break;
            case VMGI_SEMANTIC_VIEWPORT_INDEX:
                text += IsGeometry() && target_.viewportArray
                            ? "gl_ViewportIndex = floatBitsToInt(" + scalar + ");\n"
                            : "";
                break;
            case VMGI_SEMANTIC_TARGET_INDEX:
                text += IsGeometry() ? "gl_Layer = floatBitsToInt(" + scalar + ");\n" : "";
                break;
            case VMGI_SEMANTIC_CLIP_DISTANCE:
                for (uint32_t i = 0; i < 4 && clipDistance < 8; i++) {
                    if (output.mask >> i & 1) {
                        text += "gl_ClipDistance[" + Number(clipDistance++) + "] = " + reg + "." +
                                "xyzw"[i] + ";\n";
                    }
                }
                break;
            default:
                text += VaryingName(kToPixel, output) + " = " + reg + ";\n";
                if (output.semantic == VMGI_SEMANTIC_CULL_DISTANCE && target_.cullDistance) {
                    text += "gl_CullDistance[" + Number(cullDistance++) + "] = " + scalar + ";\n";
                }
                break;
        }
        for (const GLSLStreamOutEntry& entry : source_.key.streamOut) {
            // Position is skipped, as xform_adjust_coordinate_system stores the captured one.
            if (entry.reg == output.reg && output.semantic != VMGI_SEMANTIC_POSITION) {
                text += GLShaderVMGI_StreamOutName(target_, output, entry.mask, stage_.kind).name +
                        " = " + reg + GLSLMaskSuffix(entry.mask) + ";\n";
            }
        }
    }
    if (IsPixel()) {
        text += stage_.writesDepth ? "gl_FragDepth = oDepth.x;\n" : "";
        text += stage_.writesCoverage ? "gl_SampleMask[0] = floatBitsToInt(oMask.x);\n" : "";
        return text;
    }
    // This stands after the loop so that gl_Position is set wherever the position comes among the
    // outputs. The planes are applied before the adjustment, which would otherwise turn y and
    // depth away from the space in which the guest's position is given.
    if (FeedsRasterizer() && ::Has(stage_.signature.outputs, VMGI_SEMANTIC_POSITION)) {
        for (uint32_t i = 0; Has(GLSL_KEY_CLIP_PLANES) && i < 6; i++) {
            text += "gl_ClipDistance[" + Number(i) + "] = dot(planeEquations[" + Number(i) +
                    "], gl_Position);\n";
        }
        text += "gl_Position = xform_adjust_coordinate_system(gl_Position);\n";
    }
    return text;
}

std::string MainText::Build() {
    Extensions();
    // The place just behind the #extension lines is kept, as the unpacking functions may have to
    // go there once the rest is known.
    const size_t begin = text_.size();
    DeclareInputs();
    DeclareOutputs();
    Registers();
    Uniforms();
    // The sampler's functions are used by the body, whose macros end here.
    text_ +=
        GLShaderVMGI_BuildTextureText(target_, stage_, source_.resourceCodes, source_.decodesGamma);
    if (IsGeometry()) {  // outputs are lost at each vertex
        // A counted strip has at least one vertex, so a strip limit as high as the vertex limit
        // can't be the first to be passed and needs no check.
        const bool countsStrips = stage_.maxStrips < stage_.maxVertices;
        text_ += "int numVertices = 0, numStrips = 0, isInStrip = 0;\nvoid emitVertex() {\n";
        text_ += target_.buggyStrips
                     ? "if (numVertices++ >= " + Number(stage_.maxVertices) + ") return;\n"
                     : "";
        // A strip is counted at its first vertex: isInStrip is 0 there and adds 1, then is 1 and
        // adds 0. With a limit of 1, the first vertex after ENDPRIMITIVE raises the count to 2 and
        // returns before anything is emitted.
        text_ += countsStrips ? "numStrips += 1 - isInStrip;\nisInStrip = 1;\nif (numStrips > " +
                                    Number(stage_.maxStrips) + ") return;\n"
                              : "";
        text_ += CopyOutputs() + "EmitVertex();\n}\n#define EMITVERTEX() emitVertex()\n";
        // The macro expands to two statements, so the body has to use it inside braces, not as the
        // lone statement of an if.
        text_ += "#define ENDPRIMITIVE() isInStrip = 0; EndPrimitive()\n";
    }
    text_ += "void main() {\n";
    // The pattern's 16 bits span one unit of stippleCoord / stippleFactor: a quotient of 2.5 has
    // the fraction 0.5 and tests bit 8. A clear bit ends the pixel before its inputs are copied.
    if (IsPixel() && Has(GLSL_KEY_STIPPLED_LINES) && !Has(GLSL_KEY_SMOOTH_LINES)) {
        text_ +=
            "if ((stipplePattern >> int(fract(stippleCoord / stippleFactor) * 16.0) & 1) == 0) "
            "discard;\n";
    }
    CopyInputs();
    text_ += "shader_fn(ivec2(0));\n";
    // A geometry stage copies its outputs in emitVertex, at each vertex that the body emits.
    if (!IsGeometry()) {
        text_ += CopyOutputs();
    }
    const GLSLTargetClass target = source_.key.targetClasses[0];
    const bool hasAlpha = target == GLSLTargetClass::Plain || target == GLSLTargetClass::Swapped;
    // The search is for colour 0, the default index, since fragColor0 exists only if the stage
    // writes it.
    if (IsPixel() && hasAlpha &&
        Find(&stage_.signature.outputs, {.semantic = VMGI_SEMANTIC_COLOR})) {
        if (Has(GLSL_KEY_SMOOTH_LINES)) {
            text_ += Has(GLSL_KEY_STIPPLED_LINES) ? "fragColor0.a *= stippleAttenuation();\n" : "";
            text_ += Has(GLSL_KEY_WIDE_LINES) ? "fragColor0.a *= edgeAttenuation();\n" : "";
        }
        // The test comes after the attenuations, so it judges the alpha that results: 0.8 at an
        // edge with a factor of 0.5 is 0.4 and is discarded.
        text_ += Has(GLSL_KEY_ALPHA_TEST) ? "if (fragColor0.a < 0.5) discard;\n" : "";
    }
    text_ += "}\n";
    // Attributes and the texture functions may both use the unpacking functions, so the finished
    // text is searched instead of tracking each use. They are inserted ahead of the declarations
    // because GLSL needs a function before its first call.
    if (text_.find("unpack") != std::string::npos) {
        text_.insert(begin, kUnpack);
    }
    return std::move(text_);
}

}  // namespace

std::string GLShaderVMGI_BuildMainText(const GLSLTarget& target, const GLSLMainText& text) {
    return MainText(target, text).Build();
}

std::optional<std::string> GLShaderVMGI_AttribName(const GLSLSignatureEntry& input) {
    // No name means that GL supplies the number itself and there is no location to bind. The limit
    // of attributes isn't known here, so registers that are fetched from buffers get a name as
    // well.
    switch (input.semantic) {
        case VMGI_SEMANTIC_PRIMITIVE_ID:
        case VMGI_SEMANTIC_INSTANCE_ID:
        case VMGI_SEMANTIC_VERTEX_ID:
            return std::nullopt;
        default:
            return "A" + Number(input.reg);
    }
}

GLSLVarying GLShaderVMGI_StreamOutName(const GLSLTarget&, const GLSLSignatureEntry& output,
                                       uint8_t mask, VMGIProgramKind) {
    constexpr std::array<const char*, 16> kSuffixes = {"",    "_x",   "_y",   "_xy",  "_z",  "_xz",
                                                       "_yz", "_xyz", "_w",   "_xw",  "_yw", "_xyw",
                                                       "_zw", "_xzw", "_yzw", "_xyzw"};
    // Generic 2 with a mask of 5 gives "streamout_generic2_xz" and 2 components. The declaration,
    // the assignment and the list of captured names have to agree, so this is the one place where
    // the name is made. Mask bits above the fourth are ignored.
    const std::string name = output.semantic == VMGI_SEMANTIC_POSITION
                                 ? "streamoutPosition"
                                 : VaryingName("streamout_", output);
    return {name + kSuffixes[mask & VMGI_MASK_XYZW], CountBits(mask & VMGI_MASK_XYZW)};
}

// ---- Shared by the text builders --------------------------------------------------------------

const char* GLSLStagePrefix(VMGIProgramKind kind) {
    return kind == VMGI_PROGRAM_VERTEX ? "" : kind == VMGI_PROGRAM_PIXEL ? "F" : "G";
}

std::string GLSLSamplerName(VMGIProgramKind kind, uint32_t number) {
    // The tables here and in the next two functions are indexed by the program's kind, in the
    // order vertex, pixel, geometry.
    constexpr std::array<const char*, GLSL_STAGES> kNames = {"SV", "S", "SG"};
    return kNames[kind] + Number(number);
}

std::string GLSLConstantBlockName(VMGIProgramKind kind, uint32_t slot) {
    constexpr std::array<const char*, GLSL_STAGES> kNames = {"vs_cb_", "fs_cb_", "gs_cb_"};
    return kNames[kind] + Number(slot);
}

std::string GLSLConstantArrayName(VMGIProgramKind kind, uint32_t slot) {
    constexpr std::array<const char*, GLSL_STAGES> kNames = {"vc_", "fc_", "gc_"};
    return kNames[kind] + Number(slot);
}

const char* GLSLMaskSuffix(uint8_t mask) {
    // Both an empty and a full mask give an empty suffix, which means the whole register. A caller
    // for whom no components is a different case has to test the mask itself.
    constexpr std::array<const char*, 16> kSuffixes = {"",    ".x",   ".y",   ".xy", ".z",  ".xz",
                                                       ".yz", ".xyz", ".w",   ".xw", ".yw", ".xyw",
                                                       ".zw", ".xzw", ".yzw", ""};
    return kSuffixes[mask & VMGI_MASK_XYZW];
}

GLSLVaryingNames GLSLDescribeVarying(const GLSLTarget&, const GLSLSignatureEntry& output,
                                     const GLShaderVMGISignature* pixel, bool flatShading) {
    GLSLVaryingNames names;
    names.in = VaryingName(kToGeometry, output);
    names.inDeclaration = "in vec4 " + names.in + "[];\n";
    // For an output that goes to GL itself the names for the way out stay empty and isFlat keeps
    // its default; the input side is filled regardless.
    if (!IsBuiltInOutput(output)) {
        const std::string qualifiers = OutputQualifiers(output, pixel, flatShading);
        names.out = VaryingName(kToPixel, output);
        names.outDeclaration = qualifiers + "out vec4 " + names.out + ";\n";
        names.isFlat = qualifiers == "flat ";
    }
    return names;
}

std::string GLSLCoordinateFunction(const GLSLTarget& target, bool adjustsPixelCenters,
                                   uint8_t capture) {
    std::string text = "uniform vec2 PixelCenterAdjustment;\n";
    const uint32_t components = CountBits(capture);
    std::string store;
    if (components != 0) {
        // The default entry with the position's semantic is enough, because the name of a captured
        // position depends on the mask alone.
        const GLSLVarying varying = GLShaderVMGI_StreamOutName(
            target, {.semantic = VMGI_SEMANTIC_POSITION}, capture, VMGI_PROGRAM_VERTEX);
        text += "out " + (components == 1 ? "float" : "vec" + Number(components)) + " " +
                varying.name + ";\n";
        store = varying.name + " = position" + GLSLMaskSuffix(capture) + ";\n";
    }
    // The capture comes first in the function, so it records the position as the guest wrote it,
    // before the shift, the flip and the change of depth.
    text += "vec4 xform_adjust_coordinate_system(vec4 position) {\n" + store;
    if (adjustsPixelCenters) {
        // The shift is multiplied by w because GL divides by w later: with w = 2 an adjustment of
        // 0.1 adds 0.2, which is 0.1 again after the division. It precedes the flip, so its y is
        // in the guest's direction.
        text += "position.xy += position.w * PixelCenterAdjustment;\n";
    }
    // Rows from the top: see SendFixedState in glDraw.cc.
    text += adjustsPixelCenters || !target.clipControl ? "position.y = -position.y;\n" : "";
    if (!target.clipControl) {  // depths from 0 to w
        // Without clip control GL's depths run from -w to w: with w = 2, a z of 0 becomes -2 and a
        // z of 2 stays 2.
        text += "position.z = position.z * 2.0 - position.w;\n";
    }
    return text + "return position;\n}\n";
}

std::string GLSLLegacyConstants(const GLShaderVMGIStage& stage) {
    const std::string prefix = GLSLStagePrefix(stage.kind);
    std::string text;
    // The stage's prefix keeps the arrays of linked stages apart, since uniforms of one name are
    // shared across a GL program: 32 float constants are "C[32]" in a vertex stage and "FC[32]" in
    // a pixel stage. A count of 0 declares nothing.
    const auto declare = [&](const char* type, const char* name, uint32_t count) {
        if (count != 0) {
            text +=
                std::string("uniform ") + type + " " + prefix + name + "[" + Number(count) + "];\n";
        }
    };
    declare("vec4", "C", stage.floatConstants);
    declare("vec4", "CS", stage.stateConstants);
    declare("ivec4", "CI", stage.intConstants);
    declare("bvec4", "CB", stage.boolConstants);
    return text;
}
