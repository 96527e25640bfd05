/*
 * Builds the GLSL that a stage's body needs to read textures. For each operation and dimension
 * marked in the stage's textureOps it writes a macro over GLSL's own functions, then the helpers
 * that the stage asks for, and for each combined sampler a uniform, a conversion function and
 * queries. The macros take the sampler as an argument, so samplers of one dimension share them;
 * what belongs to one sampler carries its number in the name. The texts use unpackUints,
 * unpackFloats and enableGammaDecodes without declaring them, so the text in front has to. Nothing
 * is kept between calls.
 */
#include "mks/renderers/gl/shaders/glslTexture.h"

namespace {

std::string Number(uint32_t value) { return std::to_string(value); }

// ---- Operations -------------------------------------------------------------------------------

struct Shape {
    // Suffixes that are pasted behind a vector in parentheses. An empty one takes all four
    // components, as a cube array does with a direction and an element.
    const char* coordinates;  // with the array's element
    // Without the array's element, which has no derivative: a 2D array has coordinates .xyz but
    // derivatives .xy.
    const char* derivatives;
    const char* offset;  // null for those that GLSL can't offset
};
// The default serves plain 2D and also the dimensions whose texts don't use the shape, such as
// shadows with a separate reference value.
Shape GetShape(GLSLDimension dimension) {
    switch (dimension) {
        case GLSL_DIM_1D:
            return {".x", ".x", ".x"};
        case GLSL_DIM_3D:
            return {".xyz", ".xyz", ".xyz"};
        case GLSL_DIM_CUBE:
            return {".xyz", ".xyz", nullptr};
        case GLSL_DIM_1D_ARRAY:
            return {".xy", ".x", ".x"};
        case GLSL_DIM_2D_ARRAY:
            return {".xyz", ".xy", ".xy"};
        case GLSL_DIM_CUBE_ARRAY:
            return {"", ".xyz", nullptr};
        default:
            return {".xy", ".xy", ".xy"};
    }
}

// The parentheses matter, since the macro's argument can be an expression: a + b has to become (a
// + b).xy and not a + b.xy.
std::string Coordinates(const Shape& shape) { return std::string("(v)") + shape.coordinates; }

// A function that takes an offset, or its plain form.
std::string Call(const Shape& shape, const char* name, const std::string& arguments) {
    // With "texture" a 2D shape gives textureOffset(s, (v).xy, (o).xy), a cube texture(s,
    // (v).xyz), where the macro's o goes unused. The offset comes last, which fits the forms with
    // a level or gradients but not the one with a bias.
    return shape.offset
               ? std::string(name) + "Offset(s, " + arguments + ", (o)" + shape.offset + ")"
               : std::string(name) + "(s, " + arguments + ")";
}

// The reference value r travels as the last component of the coordinates. The comparison gives a
// single float, which vec4() repeats in all components. Core GLSL has no textureLod for cube
// shadows and 2D array shadows, so isFirstLevel changes nothing there.
std::string ShadowCall(GLSLDimension dimension, bool isFirstLevel, const GLSLTarget& target) {
    switch (dimension) {
        case GLSL_DIM_1D_SHADOW:
            // sampler1DShadow wants a vec3 whose second component it ignores, so v.y is there just
            // to put the reference in the third place.
            return isFirstLevel ? "vec4(textureLodOffset(s, vec3((v).xy, (r).x), 0.0, (o).x))"
                                : "vec4(textureOffset(s, vec3((v).xy, (r).x), (o).x))";
        case GLSL_DIM_1D_ARRAY_SHADOW:
            return "vec4(textureOffset(s, vec3((v).xy, (r).x), (o).x))";
        case GLSL_DIM_CUBE_SHADOW:
            return "vec4(texture(s, vec4((v).xyz, (r).x)))";
        case GLSL_DIM_CUBE_ARRAY_SHADOW:
            // Direction and element already fill the vec4, so here the reference is an argument of
            // its own.
            return "vec4(texture(s, (v), (r).x))";
        case GLSL_DIM_2D_ARRAY_SHADOW:
            // Drivers differ in what offset they take.
            switch (target.shadowArrayOffsetType) {
                case 2:
                    return "vec4(textureOffset(s, vec4((v).xyz, (r).x), (o).xy))";
                case 1:
                    return "vec4(textureOffset(s, vec4((v).xyz, (r).x), vec2((o).xy)))";
                // The offset is dropped and the texel read is the unshifted one.
                default:
                    return "vec4(texture(s, vec4((v).xyz, (r).x)))";
            }
        default:
            return isFirstLevel ? "vec4(textureLodOffset(s, vec3((v).xy, (r).x), 0.0, (o).xy))"
                                : "vec4(textureOffset(s, vec3((v).xy, (r).x), (o).xy))";
    }
}

// Registers are vec4 of raw bits, so whole coordinates, levels and sample numbers are taken out
// with floatBitsToInt; a plain int() would convert the value instead. The offset o is used as an
// integer vector as it stands.
std::string LoadCall(GLSLDimension dimension) {
    switch (dimension) {
        case GLSL_DIM_BUFFER:
            // Buffers have neither mip levels nor offsets in GLSL. The macro still takes o, so
            // that it's called like the other loads.
            return "(v, s, o) texelFetch(s, floatBitsToInt((v).x))";
        case GLSL_DIM_2D_MS:
            // GLSL has no texelFetchOffset for multisampled textures, so the offset is added to
            // the coordinates. There are no mip levels either: the last argument is the sample's
            // number, from i.
            return "(v, i, s, o) texelFetch(s, floatBitsToInt((v).xy) + (o).xy, "
                   "floatBitsToInt((i).x))";
        case GLSL_DIM_2D_MS_ARRAY:
            // The zero keeps the offset away from the array's element.
            return "(v, i, s, o) texelFetch(s, floatBitsToInt((v).xyz) + ivec3((o).xy, 0), "
                   "floatBitsToInt((i).x))";
        default: {
            // The mip level comes in v.w. A 2D array gives texelFetchOffset(s,
            // floatBitsToInt((v).xyz), floatBitsToInt((v).w), (o).xy).
            const Shape shape = GetShape(dimension);
            return std::string("(v, s, o) texelFetchOffset(s, floatBitsToInt((v)") +
                   shape.coordinates + "), floatBitsToInt((v).w), (o)" + shape.offset + ")";
        }
    }
}

// A macro's parameters and text. Empty for what GLSL hasn't.
std::string GetMacro(GLSLTextureOp op, GLSLDimension dimension, const GLSLTarget& target) {
    // The result starts with the parameter list because the caller puts it right behind the name:
    // "#define SAMPLE_2D" and "(v, s, o) textureOffset(...)". A space between them would make a
    // macro without parameters.
    const Shape shape = GetShape(dimension);
    const bool isShadow = dimension == GLSL_DIM_2D_SHADOW;  // of the old operations
    // A shadow lookup of the old operations has its reference value in v.z, so GLSL gets three
    // components and not two.
    const std::string v = isShadow ? "(v).xyz" : Coordinates(shape);
    // Shadow samplers return one float where the body expects a vec4.
    const auto old = [&](const std::string& call) {
        return "(v, s) " + (isShadow ? "vec4(" + call + ")" : call);
    };
    switch (op) {
        case GLSL_TEX:
            return old("texture(s, " + v + ")");
        case GLSL_TXB:
            return old("texture(s, " + v + ", (v).w)");
        case GLSL_TXL:
            return old("textureLod(s, " + v + ", (v).w)");
        case GLSL_TXP:
            // GLSL has no textureProj for cubes, so the division by w is written out. For the
            // others textureProj divides by the last component itself, and v goes in whole.
            return dimension == GLSL_DIM_CUBE ? "(v, s) texture(s, (v).xyz / (v).w)"
                                              : old("textureProj(s, v)");
        case GLSL_TXD:
            return "(v, dx, dy, s) textureGrad(s, " + v + ", (dx)" + shape.derivatives + ", (dy)" +
                   shape.derivatives + ")";
        case GLSL_LOAD:
            return LoadCall(dimension);
        case GLSL_SAMPLE:
            return "(v, s, o) " + Call(shape, "texture", v);
        case GLSL_SAMPLE_B:
            // Doesn't go through Call, because textureOffset takes the bias behind the offset,
            // while levels and gradients stand before it.
            return shape.offset
                       ? "(v, b, s, o) textureOffset(s, " + v + ", (o)" + shape.offset + ", (b).x)"
                       : "(v, b, s, o) texture(s, " + v + ", (b).x)";
        case GLSL_SAMPLE_L:
            return "(v, l, s, o) " + Call(shape, "textureLod", v + ", (l).x");
        case GLSL_SAMPLE_D:
            return "(v, dx, dy, s, o) " +
                   Call(shape, "textureGrad",
                        v + ", (dx)" + shape.derivatives + ", (dy)" + shape.derivatives);
        case GLSL_SAMPLE_C:
            return "(v, r, s, o) " + ShadowCall(dimension, false, target);
        case GLSL_SAMPLE_C_LZ:
            return "(v, r, s, o) " + ShadowCall(dimension, true, target);
        case GLSL_GATHER4:
            if (!target.textureGather) {
                return "";
            }
            return "(v, s, o) " + Call(shape, "textureGather", v);
        case GLSL_LOD:
            // The query takes coordinates without the array's element, which is just what the
            // derivatives' suffix selects. It returns two components, and the zeros fill the vec4.
            return target.textureQueryLod ? std::string("(v, s) vec4(textureQueryLOD(s, (v)") +
                                                shape.derivatives + "), 0.0, 0.0)"
                                          : "";
    }
    return "";
}

// An operation gets its macro only by an entry here. The name is joined with the dimension's, as
// in SAMPLE_C_2DShadow.
constexpr struct {
    GLSLTextureOp op;
    const char* name;
} kOps[] = {
    {GLSL_TEX, "TEX"},
    {GLSL_TXD, "TXD"},
    {GLSL_TXP, "TXP"},
    {GLSL_TXB, "TXB"},
    {GLSL_TXL, "TXL"},
    {GLSL_LOAD, "LOAD"},
    {GLSL_GATHER4, "GATHER4"},
    {GLSL_SAMPLE, "SAMPLE"},
    {GLSL_SAMPLE_B, "SAMPLE_B"},
    {GLSL_SAMPLE_C, "SAMPLE_C"},
    {GLSL_SAMPLE_C_LZ, "SAMPLE_C_LZ"},
    {GLSL_SAMPLE_D, "SAMPLE_D"},
    {GLSL_SAMPLE_L, "SAMPLE_L"},
    {GLSL_LOD, "LOD"},
};

// ---- Sample positions -------------------------------------------------------------------------

// Of n samples from entry n on, in sixteenths of a pixel.
constexpr char kSamplePositions[] = R"(
const ivec2 samplePositions[32] = ivec2[](
    ivec2(0, 0), ivec2(0, 0), ivec2(4, 4), ivec2(-4, -4),
    ivec2(-2, -6), ivec2(6, -2), ivec2(-6, 2), ivec2(2, 6),
    ivec2(1, -3), ivec2(-1, 3), ivec2(5, 1), ivec2(-3, -5),
    ivec2(-5, 5), ivec2(-7, -1), ivec2(3, 7), ivec2(7, -7),
    ivec2(1, 1), ivec2(-1, -3), ivec2(-3, 2), ivec2(4, -1),
    ivec2(-5, -2), ivec2(2, 5), ivec2(5, 3), ivec2(3, -5),
    ivec2(-2, 6), ivec2(0, -7), ivec2(-4, -6), ivec2(-6, 4),
    ivec2(-8, 0), ivec2(7, -4), ivec2(6, 7), ivec2(-7, -8));
vec4 SAMPLE_POS(uint count, bool isStandard, int number) {
    if (!isStandard || number < 0 || number >= int(count) || count > 16u) return vec4(0.0);
    return vec4(vec2(samplePositions[int(count) + number]) / 16.0, 0.0, 0.0);
}
)";

// ---- Values that compilers mustn't know --------------------------------------------------------

// Nothing sets the uniform.
constexpr char kHide[] = R"(
uniform uint zero;
vec4 hide(vec4 v) { return uintBitsToFloat(floatBitsToUint(v) ^ zero); }
)";

// ---- Conversions ------------------------------------------------------------------------------

#define SNORM(most, step, mostSigned)       \
    "v = v * " most " - " step              \
    " * vec4(greaterThan(v, vec4(0.5)));\n" \
    "v = max(v / " mostSigned ", -1.0);\n"

// Returns statements that change v in place, for the middle of ConvertTextureFormat. Those that
// merely move or fix components are left out where hasSwizzle says that GL's texture swizzle does
// it; those that change values always stay.
const char* GetConversion(uint32_t code, bool hasSwizzle) {
    const auto unlessSwizzled = [&](const char* text) { return hasSwizzle ? "" : text; };
    switch (code) {
        case GLSL_CONVERT_A2W10V10U10:
            // Signed values stored with a bias of 512: 512 becomes 0 and 1023 becomes 1. Red and
            // blue change places, alpha stays.
            return "v.rgb = (v.bgr * 1023.0 - 512.0) / 511.0;\n";
        case GLSL_CONVERT_X8L8V8U8:
            return "v = vec4((v.bg * 255.0 - 128.0) / 127.0, v.r, 1.0);\n";
        case GLSL_CONVERT_RGB1:
            return unlessSwizzled("v = vec4(v.rgb, 1.0);\n");
        case GLSL_CONVERT_R111:
            return unlessSwizzled("v = vec4(v.r, 1.0, 1.0, 1.0);\n");
        case GLSL_CONVERT_RG11:
            return unlessSwizzled("v = vec4(v.rg, 1.0, 1.0);\n");
        case GLSL_CONVERT_RRR1:
            return unlessSwizzled("v = vec4(v.rrr, 1.0);\n");
        case GLSL_CONVERT_000R:
            return unlessSwizzled("v = vec4(0.0, 0.0, 0.0, v.r);\n");
        case GLSL_CONVERT_RRRG:
            return unlessSwizzled("v = v.rrrg;\n");
        case GLSL_CONVERT_GR11:
            return unlessSwizzled("v = vec4(v.gr, 1.0, 1.0);\n");
        case GLSL_CONVERT_YUV:
            // mat3 takes columns, so red is y + 1.13983 v, green y - 0.39465 u - 0.58060 v and
            // blue y + 2.03211 u, with y, u and v in v.rgb. No bias is subtracted, so u and v have
            // to arrive signed.
            return "v.rgb = mat3(1.0, 1.0, 1.0, 0.0, -0.39465, 2.03211, 1.13983, -0.58060, 0.0) * "
                   "v.rgb;\n";
        case GLSL_CONVERT_RRRR:
            return "v = v.rrrr;\n";
        case GLSL_CONVERT_BGRA:
            return "v = v.bgra;\n";
        case GLSL_CONVERT_BGR1:
            return "v = vec4(v.bgr, 1.0);\n";
        case GLSL_CONVERT_SNORM8:
            // Two's complement read as unsigned: 127 / 255 is below 0.5 and gives 1.0; 255 / 255
            // gives 255 - 256 = -1, so -1 / 127; 128 / 255 gives -128 / 127, which max() raises to
            // -1.0.
            return SNORM("255.0", "256.0", "127.0");
        case GLSL_CONVERT_SNORM8_RG01:
            return SNORM("255.0", "256.0", "127.0") "v.a = 1.0;\n";
        case GLSL_CONVERT_SNORM16:
            return SNORM("65535.0", "65536.0", "32767.0");
        case GLSL_CONVERT_SNORM16_RG01:
            return SNORM("65535.0", "65536.0", "32767.0") "v.a = 1.0;\n";
        case GLSL_CONVERT_SNORM16_RG11:
            return SNORM("65535.0", "65536.0", "32767.0") "v.ba = vec2(1.0);\n";
        case GLSL_CONVERT_R10G10B10A2:
            // The packed texel is one integer in red, whose bits come through v as a float. The
            // divisors are the largest values of 10 and 2 bits.
            return "v = vec4(unpackUints(floatBitsToUint(v.r))) / vec4(1023.0, 1023.0, 1023.0, "
                   "3.0);\n";
        case GLSL_CONVERT_A2R10G10B10:
            // The reordering leaves alpha last, so it still meets the divisor 3.0.
            return "v = vec4(unpackUints(floatBitsToUint(v.r))).bgra / vec4(1023.0, 1023.0, "
                   "1023.0, 3.0);\n";
        case GLSL_CONVERT_R11G11B10:
            return "v = unpackFloats(floatBitsToUint(v.r));\n";
        case GLSL_CONVERT_STENCIL:
            return unlessSwizzled("v.g = v.r;\n");
        default:
            return "";
    }
}

// The type in which the texture's own texels come.
bool HasIntegerTexels(uint32_t code) { return code >= GLSL_CONVERT_R10G10B10A2; }

// The size as whole numbers, and the number of mip levels behind it.
std::string GetSizeText(GLSLDimension dimension, const std::string& name,
                        const std::string& levels) {
    // Gives the arguments of an ivec4, and each case has to add up to four: a 2D size has two,
    // then 0 and the levels; a 3D size has three, then the levels. Buffers and multisampled
    // textures have no levels, so textureSize takes no LEVEL and the last component is 0. LEVEL is
    // the parameter of the macro around it.
    const std::string size = "textureSize(" + name;
    switch (dimension) {
        case GLSL_DIM_1D:
        case GLSL_DIM_1D_SHADOW:
            return size + ", LEVEL), 0, 0, " + levels;
        case GLSL_DIM_3D:
        case GLSL_DIM_2D_ARRAY:
        case GLSL_DIM_2D_ARRAY_SHADOW:
        case GLSL_DIM_CUBE_ARRAY:
        case GLSL_DIM_CUBE_ARRAY_SHADOW:
            return size + ", LEVEL), " + levels;
        case GLSL_DIM_BUFFER:
            return size + "), 0, 0, 0";
        case GLSL_DIM_2D_MS:
            return size + "), 0, 0";
        case GLSL_DIM_2D_MS_ARRAY:
            return size + "), 0";
        default:
            return size + ", LEVEL), 0, " + levels;
    }
}

std::string GetSamplerText(const GLSLTarget& target, const GLShaderVMGIStage& stage,
                           uint32_t number, uint8_t resourceCode, bool decodesGamma) {
    const GLSLSampler& sampler = stage.samplerMap.samplers[number];
    const VMGIReturnType type = stage.samplerMap.returnTypes[sampler.resource];
    // The code shares its byte with the bound flag: 0x83 is conversion 3 of a bound texture, and 0
    // is an unbound one.
    const uint32_t code = resourceCode & ~GLSL_RESOURCE_BOUND;
    const bool isBound = (resourceCode & GLSL_RESOURCE_BOUND) != 0;
    // A comparison yields a float whatever type the resource was declared with.
    const bool isInteger =
        !sampler.comparison && (type == VMGI_RETURN_SINT || type == VMGI_RETURN_UINT);
    // Where the guest expects floats but the texels are packed integers, the sampler is a usampler
    // while the conversion still returns vec4. So prefix and vector can differ.
    const std::string prefix = !isInteger                 ? (HasIntegerTexels(code) ? "u" : "")
                               : type == VMGI_RETURN_SINT ? "i"
                                                          : "u";
    const std::string vector = (isInteger ? prefix : "") + "vec4";
    const std::string id = Number(number);
    const std::string name = GLSLSamplerName(stage.kind, number);
    // Uniforms of all stages share one namespace in a linked program, so their names need the
    // stage's prefix: sampler 0 has numSamples0 in the vertex stage and numSamplesF0 in the pixel
    // stage. Functions and macros belong to one stage, and the number is enough.
    const std::string suffix = std::string(GLSLStagePrefix(stage.kind)) + id;

    std::string text =
        "uniform " + prefix + "sampler" + GLSLDimensionName(sampler.dimension) + " " + name + ";\n";
    text += vector + " ConvertTextureFormat" + id + "(" + vector + " v) {\n";
    // The uniform stays declared, but whatever was read is replaced by zeros.
    if (!isBound) {
        text += "return " + vector + "(0);\n}\n";
    } else {
        // GL has no swizzle state for buffer textures, so their components are always rearranged
        // here.
        const bool hasSwizzle = target.textureSwizzle && sampler.dimension != GLSL_DIM_BUFFER;
        // Integer results are passed on as they are, apart from the packed format, whose fields
        // are taken out of red.
        text += !isInteger ? std::string(GetConversion(code, hasSwizzle))
                : code == GLSL_CONVERT_R10G10B10A2_UINT
                    ? "v = " + vector + "(unpackUints(uint(v.r)));\n"
                    : "";
        // One bit of a 32-bit mask per sampler, so number 3 tests 8u and those from 32 on have
        // none. It follows the conversion, when the colours are in their final places, and leaves
        // alpha alone. This is the sRGB curve: 0.5 becomes about 0.214, and values up to 0.04045
        // take the straight part.
        if (!isInteger && decodesGamma && stage.kind == VMGI_PROGRAM_PIXEL && number < 32) {
            text += "if ((enableGammaDecodes & " + Number(1U << number) +
                    "u) != 0u) {\n"
                    "vec3 low = vec3(lessThanEqual(v.rgb, vec3(0.04045)));\n"
                    "v.rgb = mix(pow((v.rgb + 0.055) / 1.055, vec3(2.4)), v.rgb / 12.92, low);\n"
                    "}\n";
        }
        text += "return v;\n}\n";
    }
    // An overload for the uvec4 that a usampler returns, so the same call works for either type.
    // It hands over the bits unchanged and has to follow the vec4 version, which it calls.
    if (!isInteger && HasIntegerTexels(code)) {
        text += "vec4 ConvertTextureFormat" + id + "(uvec4 v) {\nreturn ConvertTextureFormat" + id +
                "(uintBitsToFloat(v));\n}\n";
    }
    if (stage.queriesSampleCount) {
        text +=
            "uniform uint numSamples" + suffix + ";\nuniform bool samplePattern" + suffix + ";\n";
    }
    if (stage.queriesTextureSize) {
        if (!isBound) {
            text += "#define QuerySamplerInfo" + id + "(LEVEL) ivec4(0)\n";
        } else {
            std::string levels = "textureQueryLevels(" + name + ")";
            // Without the query the shader can't learn the number of levels, so it has to be
            // supplied in a uniform.
            if (!target.textureQueryLevels) {
                levels = "numLevels" + suffix;
                text += "uniform int " + levels + ";\n";
            }
            text += "#define QuerySamplerInfo" + id + "(LEVEL) ivec4(" +
                    GetSizeText(sampler.dimension, name, levels) + ")\n";
        }
    }
    return text;
}

}  // namespace

const char* GLSLDimensionName(GLSLDimension dimension) {
    // Indexed by GLSLDimension, so the order has to match the enum. The names serve both as the
    // end of a sampler type and as the end of a macro's name.
    constexpr std::array<const char*, GLSL_NUM_DIMS> kNames = {"2D",
                                                               "1D",
                                                               "2D",
                                                               "3D",
                                                               "Cube",
                                                               "1DShadow",
                                                               "2DShadow",
                                                               "1DArrayShadow",
                                                               "2DArrayShadow",
                                                               "1DArray",
                                                               "2DArray",
                                                               "Buffer",
                                                               "CubeShadow",
                                                               "2DMS",
                                                               "2DMSArray",
                                                               "CubeArray",
                                                               "CubeArrayShadow"};
    return kNames[dimension < GLSL_NUM_DIMS ? dimension : 0];
}

std::string GLShaderVMGI_BuildTextureText(const GLSLTarget& target, const GLShaderVMGIStage& stage,
                                          std::span<const uint8_t> resourceCodes,
                                          bool decodesGamma) {
    std::string text;
    for (const auto& [op, name] : kOps) {
        for (uint8_t i = 0; i < GLSL_NUM_DIMS; i++) {
            if (!(stage.textureOps[i] & op)) {
                continue;
            }
            const auto dimension = static_cast<GLSLDimension>(i);
            // GLSL_DIM_NONE and GLSL_DIM_2D share the name "2D". If both are marked, the macro is
            // defined twice with identical text, which the preprocessor accepts.
            const std::string macro = GetMacro(op, dimension, target);
            if (!macro.empty()) {
                text += std::string("#define ") + name + "_" + GLSLDimensionName(dimension) +
                        macro + "\n";
            }
        }
    }
    // The entries for n samples start at n: sample 1 of 4 is entry 5, (6, -2), and so (0.375,
    // -0.125).
    text += stage.usesSamplePositions ? kSamplePositions : "";
    // GL sets uniforms to zero when it links, so the exclusive or returns v bit for bit, though
    // the compiler can't assume that.
    text += stage.hidesValues ? kHide : "";
    for (uint32_t i = 0; i < stage.samplerMap.samplers.size(); i++) {
        // A sampler beyond the end of resourceCodes gets code 0 and so counts as unbound.
        text += GetSamplerText(target, stage, i, i < resourceCodes.size() ? resourceCodes[i] : 0,
                               decodesGamma);
    }
    return text;
}
