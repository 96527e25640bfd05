/*
 * Translates the tokens of one shader into GLSL: declarations, and a function `shader_fn` that
 * works on registers. A first pass collects the pairs of texture and sampler; a second writes both
 * texts as it reads, and notes in the stage what the text around them has to provide. Values
 * travel between instructions as vec4, so whole numbers are carried as the bits of floats and
 * converted around each operation. What an instruction needs as a macro or function is added to
 * the declarations at its first use. The texts reach the stage at the very end, if the shader
 * keeps the limits on size, depth and nested loops; else they stay empty.
 */
#include "mks/renderers/gl/shaders/glslBody.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

#include "lib/log/log.h"
#include "lib/string/str.h"
#include "mks/renderers/gl/shaders/glslTexture.h"

namespace {

// Reading stops at this number, and what was translated until then is still used. The limits below
// instead leave the shader without text.
constexpr uint32_t kMaxInstructions = 8192;
// With each function wherever it is called. Compilers for processors take seconds for half of it.
constexpr uint32_t kMaxInlined = 2 * kMaxInstructions;
// Compared with the deepest nesting of conditions, loops, switches and functions that Open has
// seen.
constexpr size_t kMaxDepth = 24;  // of blocks, for the drivers' compilers
// Mesa takes twice the time for a loop or a switch with each further one around it. The outermost
// costs 1, and this many take about two seconds: 15 in each other, or 60 in 9 others.
constexpr uint64_t kMaxNestedLoops = 1 << 15;
// For inputs and outputs separately. Further declarations are dropped with a warning.
constexpr size_t kMaxSignature = 32;

// Writes a plain decimal, good as an index or an int. Where GLSL needs an unsigned literal, the
// caller adds the `u`.
std::string Number(uint32_t value) { return std::to_string(value); }

// ---- Instructions that are calls --------------------------------------------------------------

struct Row {
    // Null says that the opcode has no row, and Translate then warns and writes nothing.
    const char* name = nullptr;    // of a function or macro
    // Null for functions that GLSL has itself.
    const char* helper = nullptr;  // that defines it
    // The call then gives a float, which has no components to select: Store repeats it for a
    // destination of several.
    bool isScalar = false;         // one result for all components
};

// Makes the guest's truth values: a comparison gives 0 or 1 for each component, and the minus
// turns 1 into -1, whose bits are all ones. With `bits` empty the registers are compared as
// floats, else as what they are converted to.
#define INT_COMPARISON(type, bits, comparison) \
    "(v0, v1) intBitsToFloat(-ivec4(" comparison "(" bits "(v0), " bits "(v1))))"

// Compilers take comparisons with what is no number for true where they like.
#define FLOAT_TO_INT(value)                                                                \
    "vec4 F2I(vec4 v0) {\nvec4 v = " value                                                 \
    ";\nvec4 i = intBitsToFloat(ivec4(clamp(v, -2147483648.0, 2147483520.0)));\n"          \
    "i = mix(i, intBitsToFloat(ivec4(0x7FFFFFFF)), greaterThan(v, vec4(2147483520.0)));\n" \
    "uvec4 size = floatBitsToUint(v) & 0x7FFFFFFFu;\n"                                     \
    "return mix(i, vec4(0.0), greaterThan(size, uvec4(0x7F800000u)));\n}"
// 4294967040 is the greatest float below 2^32, so the clamped value can be converted without
// overflow. 5e9 is clamped, and the first mix then replaces it by 0xFFFFFFFF. The last mix keeps a
// result only where v is greater than 0: -3.7 gives 0, and so does what is no number, for which
// the comparison is false.
#define FLOAT_TO_UINT(value)                                                                 \
    "vec4 F2U(vec4 v0) {\nvec4 v = " value                                                   \
    ";\nvec4 u = uintBitsToFloat(uvec4(clamp(v, 0.0, 4294967040.0)));\n"                     \
    "u = mix(u, uintBitsToFloat(uvec4(0xFFFFFFFFu)), greaterThan(v, vec4(4294967040.0)));\n" \
    "return mix(vec4(0.0), u, greaterThan(v, vec4(0.0)));\n}"

// Chooses how an opcode with one result is written: the name to call with all sources in their
// order, and the text that defines it. All pointers are to literals, so a row can be kept. Help
// looks for `hide(`, `divide(` and `multiplyHigh` in the text, so these names must be written
// exactly so.
Row GetRow(VMGIOpcode opcode, const GLSLTarget& target) {
    switch (opcode) {
        // Of GLSL itself.
        case VMGI_OP_RSQ:
            return {"inversesqrt"};
        case VMGI_OP_MIN:
            return {"min"};
        case VMGI_OP_MAX:
            return {"max"};
        case VMGI_OP_FRC:
            return {"fract"};
        case VMGI_OP_FLR:
            return {"floor"};
        case VMGI_OP_ROUND:
            return {"roundEven"};
        case VMGI_OP_EX2:
            return {"exp2"};
        case VMGI_OP_LG2:
            return {"log2"};
        case VMGI_OP_DDX:
            return {"dFdx"};
        case VMGI_OP_DDY:
            return {"dFdy"};
        case VMGI_OP_SSG:
            return {"sign"};
        case VMGI_OP_CEIL:
            return {"ceil"};
        case VMGI_OP_TRUNC:
            return {"trunc"};
        case VMGI_OP_SQRT:
            return {"sqrt"};
        case VMGI_OP_DP4:
            // A dot product is a single float, hence the last value; DP3 and DP2 below are the
            // same with fewer components.
            return {"dot", nullptr, true};

        case VMGI_OP_RCP:
            return {"RCP", "#define RCP(v) (vec4(1.0) / (v))"};
        case VMGI_OP_EXP:
            // The components differ: for (2.5, 2.5, 2.5, 0) the result is (4, 0.5, 5.66, 1).
            return {"EXP",
                    "#define EXP(v) vec4(exp2(floor((v).x)), fract((v).y), exp2((v).z), 1.0)"};
        case VMGI_OP_LOG:
            // Splits x into exponent and mantissa: for 12, log2 is 3.58, so the result is (3, 12 /
            // 8 = 1.5, 3.58, 1). GLSL leaves log2(0) undefined, so 0 is caught first and gives the
            // lowest finite float.
            return {"LOG",
                    "vec4 LOG(vec4 v) {\n"
                    "if (v.x == 0.0) return vec4(-3.40282347e+38, 1.0, -3.40282347e+38, 1.0);\n"
                    "float l = log2(v.x);\n"
                    "return vec4(floor(l), v.x * exp2(-floor(l)), l, 1.0);\n}"};
        case VMGI_OP_MUL:
            return {"MUL", "#define MUL(v0, v1) ((v0) * (v1))"};
        case VMGI_OP_ADD:
            return {"ADD", "#define ADD(v0, v1) ((v0) + (v1))"};
        case VMGI_OP_DIV:
            return {"DIV", "#define DIV(v0, v1) ((v0) / (v1))"};
        case VMGI_OP_DP3:
            return {"DP3", "#define DP3(v0, v1) dot((v0).xyz, (v1).xyz)", true};
        case VMGI_OP_DP2:
            return {"DP2", "#define DP2(v0, v1) dot((v0).xy, (v1).xy)", true};
        case VMGI_OP_DST:
            return {"DST", "#define DST(v0, v1) vec4(1.0, (v0).y * (v1).y, (v0).z, (v1).w)"};
        case VMGI_OP_SLT:
            // Gives 1.0 or 0.0 as floats, unlike LT further down, which gives a register of ones
            // or zeros. The two must not be exchanged.
            return {"SLT", "#define SLT(v0, v1) vec4(lessThan(v0, v1))"};
        case VMGI_OP_SGE:
            return {"SGE", "#define SGE(v0, v1) vec4(greaterThanEqual(v0, v1))"};
        case VMGI_OP_MAD:
            return {"MAD", "#define MAD(v0, v1, v2) ((v0) * (v1) + (v2))"};
        case VMGI_OP_LRP:
            // The order of the arguments is turned round, since mix has the weight last: with v0 =
            // 0.25, v1 = 8 and v2 = 4 the result is 4 * 0.75 + 8 * 0.25 = 5.
            return {"LRP", "#define LRP(v0, v1, v2) mix(v2, v1, v0)"};
        case VMGI_OP_POW:
            // GLSL leaves pow undefined for a negative base, and for a base of 0 with an exponent
            // that isn't positive. So the sign is dropped, and 0 becomes the smallest normal
            // float: 0 to the power of 0 gives 1.
            return {"POW", "#define POW(v0, v1) pow(max(abs(v0), vec4(1.17549435e-38)), v1)"};
        // The one that isn't chosen may be no number.
        case VMGI_OP_CMP:
            // A negative v0 takes v1, and 0 or more takes v2. With booleans mix selects and
            // doesn't blend; a blend would multiply the unwanted value by 0, which for infinity is
            // no number. The other form says the same with a condition for each component.
            return {"CMP", target.buggyMix
                               ? "vec4 CMP(vec4 v0, vec4 v1, vec4 v2) {\n"
                                 "return vec4(v0.x >= 0.0 ? v2.x : v1.x, v0.y >= 0.0 ? v2.y : v1.y,"
                                 " v0.z >= 0.0 ? v2.z : v1.z, v0.w >= 0.0 ? v2.w : v1.w);\n}"
                               : "#define CMP(v0, v1, v2) "
                                 "mix(v1, v2, greaterThanEqual(v0, vec4(0.0)))"};
        case VMGI_OP_MOVC:
            // Tests bits, not the value as a float: -0.0 has a bit set, so it takes v1. Only a
            // register of zeros takes v2.
            return {"MOVC", target.buggyMix ? "vec4 MOVC(vec4 v0, vec4 v1, vec4 v2) {\n"
                                              "bvec4 b = bvec4(floatBitsToUint(v0));\n"
                                              "return vec4(b.x ? v1.x : v2.x, b.y ? v1.y : v2.y,"
                                              " b.z ? v1.z : v2.z, b.w ? v1.w : v2.w);\n}"
                                            : "vec4 MOVC(vec4 v0, vec4 v1, vec4 v2) {\n"
                                              "return mix(v2, v1, bvec4(floatBitsToUint(v0)));\n}"};
        case VMGI_OP_I2F:
            return {"I2F", "#define I2F(v) vec4(floatBitsToInt(v))"};
        // The nearest whole number that there is, and 0 for what is no number.
        case VMGI_OP_F2I:
            // 2147483520 is the greatest float below 2^31: 3e9 is clamped to it and then replaced
            // by 0x7FFFFFFF, while -3e9 ends at -2147483648. `size` is v without its sign; bits
            // above 0x7F800000, which is infinity, are no number and give 0. Fractions are cut
            // off, so -2.7 gives -2.
            return {"F2I", target.buggyUndefined ? FLOAT_TO_INT("hide(v0)") : FLOAT_TO_INT("v0")};
        case VMGI_OP_F2U:
            return {"F2U", target.buggyUndefined ? FLOAT_TO_UINT("hide(v0)") : FLOAT_TO_UINT("v0")};
        case VMGI_OP_U2F:
            return {"U2F", "#define U2F(v) vec4(floatBitsToUint(v))"};
        case VMGI_OP_NOT:
            return {"NOT", "#define NOT(v) uintBitsToFloat(~floatBitsToUint(v))"};
        case VMGI_OP_AND:
            // The maximum with 0 changes no unsigned value. It is there to give the driver's
            // compiler another expression than the bare operation, and OR and XOR do likewise.
            return {"AND", target.buggyUintBitwise
                               ? "#define AND(v0, v1) uintBitsToFloat(max(uvec4(0), "
                                 "floatBitsToUint(v0) & floatBitsToUint(v1)))"
                               : "#define AND(v0, v1) uintBitsToFloat(floatBitsToUint(v0) & "
                                 "floatBitsToUint(v1))"};
        case VMGI_OP_OR:
            return {"OR", target.buggyUintBitwise
                              ? "#define OR(v0, v1) uintBitsToFloat(max(uvec4(0), "
                                "floatBitsToUint(v0) | floatBitsToUint(v1)))"
                              : "#define OR(v0, v1) uintBitsToFloat(floatBitsToUint(v0) | "
                                "floatBitsToUint(v1))"};
        case VMGI_OP_XOR:
            return {"XOR", target.buggyUintBitwise
                               ? "#define XOR(v0, v1) uintBitsToFloat(max(uvec4(0), "
                                 "floatBitsToUint(v0) ^ floatBitsToUint(v1)))"
                               : "#define XOR(v0, v1) uintBitsToFloat(floatBitsToUint(v0) ^ "
                                 "floatBitsToUint(v1))"};
        // Only the low bits of the distance count.
        case VMGI_OP_SHL:
            // GLSL leaves a shift by 32 or more undefined. With the mask, a distance of 33 shifts
            // by 1.
            return {"SHL",
                    "#define SHL(v0, v1) intBitsToFloat(floatBitsToInt(v0) << "
                    "(floatBitsToInt(v1) & 31))"};
        case VMGI_OP_ISHR:
            // The operand is signed here, so copies of the sign move in from the left; USHR works
            // on unsigned values and moves in zeros.
            return {"ISHR",
                    "#define ISHR(v0, v1) intBitsToFloat(floatBitsToInt(v0) >> "
                    "(floatBitsToInt(v1) & 31))"};
        case VMGI_OP_USHR:
            return {"USHR",
                    "#define USHR(v0, v1) uintBitsToFloat(floatBitsToUint(v0) >> "
                    "(floatBitsToUint(v1) & 31u))"};
        // Of sizes without a sign, since processors have no number for the least one by -1.
        case VMGI_OP_IDIV:
            // For -7 by 2, `sign` is -1 and q is 7 / 2 = 3, and (3 ^ -1) + 1 gives -3. Where b is
            // 0, `zero` is 1: the division is by 1, and the final `| -1` makes the result all
            // ones. The minus binds more tightly than the `|`, so the ones come last.
            return {"IDIV",
                    "vec4 IDIV(vec4 v0, vec4 v1) {\n"
                    "ivec4 a = floatBitsToInt(v0), b = floatBitsToInt(v1);\n"
                    "ivec4 zero = ivec4(equal(b, ivec4(0))), sign = (a ^ b) >> 31;\n"
                    "ivec4 q = ivec4(divide(uvec4(abs(a)), uvec4(abs(b) + zero)));\n"
                    "return intBitsToFloat((q ^ sign) - sign | -zero);\n}"};
        case VMGI_OP_INEG:
            return {"INEG", "#define INEG(v) intBitsToFloat(-floatBitsToInt(v))"};
        case VMGI_OP_IMAX:
            return {"IMAX",
                    "#define IMAX(v0, v1) intBitsToFloat(max(floatBitsToInt(v0), "
                    "floatBitsToInt(v1)))"};
        case VMGI_OP_IMIN:
            return {"IMIN",
                    "#define IMIN(v0, v1) intBitsToFloat(min(floatBitsToInt(v0), "
                    "floatBitsToInt(v1)))"};
        case VMGI_OP_UMAX:
            return {"UMAX",
                    "#define UMAX(v0, v1) uintBitsToFloat(max(floatBitsToUint(v0), "
                    "floatBitsToUint(v1)))"};
        case VMGI_OP_UMIN:
            return {"UMIN",
                    "#define UMIN(v0, v1) uintBitsToFloat(min(floatBitsToUint(v0), "
                    "floatBitsToUint(v1)))"};
        case VMGI_OP_UADD:
            return {"UADD",
                    "#define UADD(v0, v1) uintBitsToFloat(floatBitsToUint(v0) + "
                    "floatBitsToUint(v1))"};
        case VMGI_OP_UMAD:
            return {"UMAD",
                    "#define UMAD(v0, v1, v2) uintBitsToFloat(floatBitsToUint(v0) * "
                    "floatBitsToUint(v1) + floatBitsToUint(v2))"};
        // True is a register of ones.
        case VMGI_OP_ISGE:
            return {"ISGE",
                    "#define ISGE" INT_COMPARISON(ivec4, "floatBitsToInt", "greaterThanEqual")};
        case VMGI_OP_ISLT:
            return {"ISLT", "#define ISLT" INT_COMPARISON(ivec4, "floatBitsToInt", "lessThan")};
        case VMGI_OP_USEQ:
            return {"USEQ", "#define USEQ" INT_COMPARISON(uvec4, "floatBitsToUint", "equal")};
        case VMGI_OP_USGE:
            return {"USGE",
                    "#define USGE" INT_COMPARISON(uvec4, "floatBitsToUint", "greaterThanEqual")};
        case VMGI_OP_USLT:
            return {"USLT", "#define USLT" INT_COMPARISON(uvec4, "floatBitsToUint", "lessThan")};
        case VMGI_OP_USNE:
            return {"USNE", "#define USNE" INT_COMPARISON(uvec4, "floatBitsToUint", "notEqual")};
        case VMGI_OP_EQ:
            return {"EQ", "#define EQ" INT_COMPARISON(vec4, "", "equal")};
        case VMGI_OP_GE:
            return {"GE", "#define GE" INT_COMPARISON(vec4, "", "greaterThanEqual")};
        case VMGI_OP_LT:
            return {"LT", "#define LT" INT_COMPARISON(vec4, "", "lessThan")};
        case VMGI_OP_NE:
            return {"NE", "#define NE" INT_COMPARISON(vec4, "", "notEqual")};
        default:
            return {};
    }
}

// Functions that helpers use, behind those that they use themselves.
struct Basic {
    const char* name;
    const char* text;
};
// Help searches the helpers for these names and adds the text of those it finds, in the order of
// the array. `hasBasics_` has a bit for each index, so its size must follow that of the array.
std::array<Basic, 2> GetBasics(const GLSLTarget& target) {
    // Without umulExtended the high word is built from halves of 16 bits, and no sum overflows:
    // for 0xFFFFFFFF squared, t is 0xFFFEFFFF, u is 0xFFFF0000, and 0xFFFE0001 + 0xFFFE + 0xFFFF
    // gives 0xFFFFFFFE. In `divide`, r is what the quotient has left over; each of the two
    // comparisons adds 1 while r still holds b, which covers a quotient that is 2 too small.
    return {
        // Mesa's compilers get the product of two constants wrong, but not that of an element.
        {{"multiplyHigh", target.version400
                              ? "uvec4 factor[1];\n"
                                "uvec4 multiplyHigh(uvec4 a, uvec4 b) {\n"
                                "uvec4 high, low;\nfactor[0] = a;\n"
                                "umulExtended(factor[0], b, high, low);\n"
                                "return high;\n}\n"
                              : "uvec4 multiplyHigh(uvec4 a, uvec4 b) {\n"
                                "uvec4 al = a & 0xFFFFu, ah = a >> 16, bl = b & 0xFFFFu, "
                                "bh = b >> 16;\n"
                                "uvec4 t = ah * bl + (al * bl >> 16);\n"
                                "uvec4 u = al * bh + (t & 0xFFFFu);\n"
                                "return ah * bh + (t >> 16) + (u >> 16);\n}\n"},
         // The reciprocal is too small by little, and one step makes it exact enough for a
         // quotient that is too small by two at most.
         {"divide", target.slowDivision ? "uvec4 divide(uvec4 a, uvec4 b) {\n"
                                          "uvec4 z = uvec4(4294966784.0 / vec4(b));\n"
                                          "z += multiplyHigh(z, z * (0u - b));\n"
                                          "uvec4 q = multiplyHigh(a, z), r = a - q * b;\n"
                                          "uvec4 more = uvec4(greaterThanEqual(r, b));\n"
                                          "r -= b & 0u - more;\n"
                                          "return q + more + uvec4(greaterThanEqual(r, b));\n}\n"
                                        : "#define divide(a, b) ((a) / (b))\n"}}};
}

// Those with two results have a function for each.
struct PairRow {
    // In the order of the instruction's destinations. A null first name says that the opcode isn't
    // of this kind.
    std::array<const char*, 2> names = {};
    const char* helper = nullptr;
};

// Translate asks here before GetRow. Each result is a separate call with the same sources, so one
// that the guest throws away costs nothing.
PairRow GetPairRow(VMGIOpcode opcode) {
    switch (opcode) {
        case VMGI_OP_SINCOS:
            return {{"sin", "cos"}, nullptr};
        case VMGI_OP_UDIV:
            // A divisor of 0 is replaced by 1 for the division, and `| 0u - zero` then turns both
            // results into ones. For 7 by 2 the quotient is 3 and the remainder 7 - 3 * 2 = 1.
            return {
                {"UDIV_QUOT", "UDIV_REM"},
                "vec4 UDIV_QUOT(vec4 v0, vec4 v1) {\n"
                "uvec4 b = floatBitsToUint(v1), zero = uvec4(equal(b, uvec4(0)));\n"
                "return uintBitsToFloat(divide(floatBitsToUint(v0), b + zero) | 0u - zero);\n}\n"
                "vec4 UDIV_REM(vec4 v0, vec4 v1) {\n"
                "uvec4 a = floatBitsToUint(v0), b = floatBitsToUint(v1);\n"
                "uvec4 zero = uvec4(equal(b, uvec4(0)));\n"
                "return uintBitsToFloat(a - divide(a, b + zero) * b | 0u - zero);\n}"};
        case VMGI_OP_UMUL:
            return {{"UMUL_HI", "UMUL_LO"},
                    "#define UMUL_HI(v0, v1) "
                    "uintBitsToFloat(multiplyHigh(floatBitsToUint(v0), floatBitsToUint(v1)))\n"
                    "#define UMUL_LO(v0, v1) "
                    "uintBitsToFloat(floatBitsToUint(v0) * floatBitsToUint(v1))"};
        case VMGI_OP_IMUL:
            // The high word comes from the unsigned product: a negative factor counts as 2^32 too
            // much there, which adds the other factor to the high word, and so that is subtracted.
            // For -1 by 2 the unsigned high word is 1, and 1 - 2 gives -1, as it should be for -2.
            // The low word is the same with and without signs.
            return {{"IMUL_HI", "IMUL_LO"},
                    "vec4 IMUL_HI(vec4 v0, vec4 v1) {\n"
                    "uvec4 a = floatBitsToUint(v0), b = floatBitsToUint(v1);\n"
                    "return uintBitsToFloat(multiplyHigh(a, b) - (a >> 31) * b - (b >> 31) * a);\n"
                    "}\n"
                    "#define IMUL_LO(v0, v1) "
                    "uintBitsToFloat(floatBitsToUint(v0) * floatBitsToUint(v1))"};
        default:
            return {};
    }
}

// ---- Textures ---------------------------------------------------------------------------------

GLSLDimension ToDimension(uint32_t resource) {
    // Indexed by the guest's number, either from a resource's declaration or from the instruction
    // itself, so the order must not change. Numbers beyond the table are taken for 2D.
    constexpr std::array<GLSLDimension, 12> kDimensions = {
        GLSL_DIM_2D,     GLSL_DIM_1D,        GLSL_DIM_2D,          GLSL_DIM_3D,
        GLSL_DIM_CUBE,   GLSL_DIM_2D_SHADOW, GLSL_DIM_1D_ARRAY,    GLSL_DIM_2D_ARRAY,
        GLSL_DIM_BUFFER, GLSL_DIM_2D_MS,     GLSL_DIM_2D_MS_ARRAY, GLSL_DIM_CUBE_ARRAY};
    return resource < kDimensions.size() ? kDimensions[resource] : GLSL_DIM_2D;
}

// The default covers 2D and what is a shadow already. Dimensions that have no shadow type in GLSL,
// such as 3D, also end there.
GLSLDimension ToShadow(GLSLDimension dimension) {
    switch (dimension) {
        case GLSL_DIM_1D:
            return GLSL_DIM_1D_SHADOW;
        case GLSL_DIM_CUBE:
            return GLSL_DIM_CUBE_SHADOW;
        case GLSL_DIM_1D_ARRAY:
            return GLSL_DIM_1D_ARRAY_SHADOW;
        case GLSL_DIM_2D_ARRAY:
            return GLSL_DIM_2D_ARRAY_SHADOW;
        case GLSL_DIM_CUBE_ARRAY:
            return GLSL_DIM_CUBE_ARRAY_SHADOW;
        default:
            return GLSL_DIM_2D_SHADOW;
    }
}

// `op` is a bit that is collected for each dimension in the stage's `textureOps`; `name` begins
// the name of the function that is called. The two have to go together.
struct TextureOp {
    GLSLTextureOp op;
    const char* name;
    bool compares = false;
};
// Both loads share one function name, because the dimension that follows it in the name tells
// textures with samples from others.
std::optional<TextureOp> GetTextureOp(VMGIOpcode opcode) {
    switch (opcode) {
        case VMGI_OP_TEX:
            return TextureOp{GLSL_TEX, "TEX"};
        case VMGI_OP_TXD:
            return TextureOp{GLSL_TXD, "TXD"};
        case VMGI_OP_TXP:
            return TextureOp{GLSL_TXP, "TXP"};
        case VMGI_OP_TXB:
            return TextureOp{GLSL_TXB, "TXB"};
        case VMGI_OP_TXL:
            return TextureOp{GLSL_TXL, "TXL"};
        case VMGI_OP_LOAD:
        case VMGI_OP_LOAD_MS:
            return TextureOp{GLSL_LOAD, "LOAD"};
        case VMGI_OP_SAMPLE:
            return TextureOp{GLSL_SAMPLE, "SAMPLE"};
        case VMGI_OP_SAMPLE_B:
            return TextureOp{GLSL_SAMPLE_B, "SAMPLE_B"};
        case VMGI_OP_SAMPLE_C:
            return TextureOp{GLSL_SAMPLE_C, "SAMPLE_C", true};
        case VMGI_OP_SAMPLE_C_LZ:
            return TextureOp{GLSL_SAMPLE_C_LZ, "SAMPLE_C_LZ", true};
        case VMGI_OP_SAMPLE_D:
            return TextureOp{GLSL_SAMPLE_D, "SAMPLE_D"};
        case VMGI_OP_SAMPLE_L:
            return TextureOp{GLSL_SAMPLE_L, "SAMPLE_L"};
        case VMGI_OP_GATHER4:
            return TextureOp{GLSL_GATHER4, "GATHER4"};
        case VMGI_OP_LOD:
            return TextureOp{GLSL_LOD, "LOD"};
        default:
            return std::nullopt;
    }
}

// Looks at the first `srcCount` entries, since the rest of the array isn't part of the
// instruction. The pointer is into the instruction and lasts no longer than it.
const VMGIEmitOperand* FindSource(const VMGIInstruction& instruction, VMGIRegFile file) {
    const auto* const end = instruction.src.begin() + instruction.srcCount;
    const auto* const found =
        std::find_if(instruction.src.begin(), end,
                     [file](const VMGIEmitOperand& operand) { return operand.file == file; });
    return found == end ? nullptr : found;
}

// What an instruction samples. None for those that don't.
std::optional<GLSLSampler> GetSampler(const VMGIInstruction& instruction) {
    // A load has a resource and no sampler. Older shaders name only a sampler, whose number then
    // stands for the texture too. Both passes use this function, so the entry that the second
    // looks for is the one that the first has made.
    const VMGIEmitOperand* const resource = FindSource(instruction, VMGI_FILE_RESOURCE);
    const VMGIEmitOperand* const sampler = FindSource(instruction, VMGI_FILE_SAMPLER);
    if (!resource && !sampler) {
        return std::nullopt;
    }
    GLSLSampler entry;
    entry.resource = static_cast<uint8_t>((resource ? resource : sampler)->index0);
    entry.sampler = sampler ? static_cast<uint8_t>(sampler->index0) : GLSL_NO_SAMPLER;
    const std::optional<TextureOp> op = GetTextureOp(instruction.opcode);
    // Part of the entry because GLSL has separate sampler types for comparisons: one texture that
    // is read both ways takes two entries.
    entry.comparison = op && op->compares;
    return entry;
}

// Two bits choose the source of each component, the lowest two that of x: 0x1B is 3, 2, 1, 0 from
// the low end and gives `.wzyx`. The identity gives no text, which keeps the shader short.
std::string Swizzle(uint8_t swizzle) {
    if (swizzle == VMGI_SWIZZLE_XYZW) {
        return "";
    }
    std::string text = ".";
    for (int i = 0; i < 4; i++) {
        text += "xyzw"[swizzle >> 2 * i & 3];
    }
    return text;
}

// ---- Costs ------------------------------------------------------------------------------------

// How much longer a processor's compiler takes for an instruction than for a plain one such as a
// sum, which counts as one. Measured with long chains of each.
uint32_t GetExtraCost(const VMGIInstruction& instruction) {
    constexpr uint32_t kLong = 5, kMiddle = 2, kShort = 1;  // for each component that is written
    uint32_t written = 0;
    for (uint32_t i = 0; i < instruction.dstCount; i++) {
        const VMGIEmitOperand& operand = instruction.dst[i];
        // A mask of 0 means all four components, here as in Store. A destination that is thrown
        // away counts nothing.
        written += operand.file == VMGI_FILE_NULL ? 0
                   : operand.writeMask == 0       ? 4
                                                  : std::popcount(operand.writeMask);
    }
    // Counted for each call, not for each component, since a texture function does its work once
    // however much of the result is kept.
    if (const std::optional<TextureOp> op = GetTextureOp(instruction.opcode)) {
        constexpr uint32_t kFiltered = 6;
        return op->op == GLSL_LOAD ? kShort : kFiltered;
    }
    switch (instruction.opcode) {
        case VMGI_OP_SINCOS:
        case VMGI_OP_EX2:
        case VMGI_OP_LG2:
        case VMGI_OP_POW:
        case VMGI_OP_UDIV:
        case VMGI_OP_IDIV:
            return written * kLong;
        // A dot product with one component written is as cheap as a sum. Each further one makes it
        // expensive, and then all that are written count.
        case VMGI_OP_DP2:
        case VMGI_OP_DP3:
        case VMGI_OP_DP4:
            return written > 1 ? written * kLong : 0;
        case VMGI_OP_F2I:
        case VMGI_OP_F2U:
            return written * kMiddle;
        case VMGI_OP_MOVC:
        case VMGI_OP_CMP:
        case VMGI_OP_IMUL:
        case VMGI_OP_UMUL:
            return written * kShort;
        case VMGI_OP_UMAD:
        case VMGI_OP_SHL:
        // These return a flat 1 however many components are written. Run adds 1 for every
        // instruction besides: POW into three components comes to 3 * 5 + 1 = 16, a shift to 2.
        case VMGI_OP_ISHR:
        case VMGI_OP_USHR:
            return kShort;
        default:
            return 0;
    }
}

constexpr uint32_t kLoopCost = 40;
// Where each loop after others takes longer than all of them. Twelve take seconds.
constexpr uint32_t kSlowLoopCost = kMaxInlined / 2 / 12;

// ---- The translation --------------------------------------------------------------------------

class Translation {
  public:
    // Keeps references to both, which must outlive it. The stage has to come with its kind and its
    // sampler map filled in: the prefix is taken from the kind here, and Sample and Query look
    // samplers up in the map.
    Translation(const GLSLTarget& target, GLShaderVMGIStage* stage)
        : target_(target), stage_(*stage), prefix_(GLSLStagePrefix(stage->kind)) {}

    // For one call on each object: it moves the collected texts out and doesn't reset the counts.
    void Run(VMGIReader* reader);

  private:
    struct Literal {
        VMGILiteralKind kind;
        // As bits, whatever the kind. LiteralText decides how they are written.
        std::array<uint32_t, 4> words;
    };
    // What is known of the costs of one function, gathered while it is translated and summed up by
    // CountInlined after that.
    struct Function {
        uint32_t instructions = 0;
        // Each loop adds 2 to the power of the number of loops around it, as the time of the
        // compilers does: three in each other add 1 + 2 + 4 = 7, three in a row add 3.
        uint64_t nestedLoops = 0;  // and switches, which are loops to some compilers
        struct Call {
            uint32_t function;
            // At the call, as the loops of the called function then lie inside these.
            uint32_t loopDepth;  // around it
        };
        std::vector<Call> calls;
        // With the functions that it calls. 0: unknown.
        uint32_t inlined = 0;  // instructions
        uint64_t inlinedNestedLoops = 0;
    };
    // Stands for the code before the first function of the guest, which has no number of its own.
    static constexpr uint32_t kMainFunction = UINT32_MAX;
    struct Block {
        // The opcode that has to close the block. It also tells the kind of block, as there is no
        // other field for that.
        VMGIOpcode end;
        bool hasElse = false;
        // A switch that is written as conditions: see BeginInnerSwitch.
        std::string number;  // empty for others
        // The text of each label seen so far, for the condition of the default.
        std::vector<std::string> labels = {};
        // Where the condition of the default is to be inserted, once the switch has ended.
        size_t defaultAt = std::string::npos;  // in the body
        bool isCaseOpen = false;
        // Set when a `continue` leaves through this switch, so that EndInnerSwitch knows to pass
        // it on.
        bool continues = false;
    };

    void Declare(const VMGIDeclaration& declaration);
    void DeclareVariable(const VMGIDeclaration& declaration, std::vector<GLSLSignatureEntry>* list,
                         const char* what);
    void AddImmediate(const VMGIImmediateBlock& immediate);
    void SetProperty(const VMGIProperty& property);
    void DeclareVertices(uint32_t count);

    void Translate(const VMGIInstruction& instruction);
    bool TranslateFlow(const VMGIInstruction& instruction);
    void Store(const VMGIInstruction& instruction, const VMGIEmitOperand& destination,
               std::string value, bool isScalar);
    std::string Sample(const VMGIInstruction& instruction, const TextureOp& op);
    std::string Query(const VMGIInstruction& instruction);
    void Help(VMGIOpcode opcode, const char* text);

    // Gives the text of an index, which may be a sum. Register puts it between brackets and adds
    // no parentheses of its own, except for the vertex of a geometry shader's input.
    std::string Index(uint32_t base, const VMGIAddress& address);
    std::string Register(VMGIRegFile file, const std::string& index, const std::string& index1);
    std::string LiteralText(uint32_t index, uint8_t swizzle, uint32_t components, bool asBits);
    std::string Source(const VMGIInstruction& instruction, uint32_t number);
    std::string Condition(const VMGIInstruction& instruction);
    // A whole number, for loops and switches.
    std::string Integer(const VMGIEmitOperand& operand, uint32_t component, const char* convert);

    // The callers write the opening text themselves and Close writes the brace, so the two must
    // stay in pairs. The new block is on the stack when loops are counted, hence the 1 that is
    // subtracted: the outermost loop adds 1, one inside it 2. The limit of 32 keeps the shift
    // within 64 bits.
    void Open(VMGIOpcode end, bool hasElse = false) {
        flow_.push_back({.end = end, .hasElse = hasElse});
        deepest_ = std::max(deepest_, flow_.size());
        if (IsLoop(flow_.back())) {
            functions_[function_].nestedLoops += uint64_t{1} << std::min(CountLoops() - 1, 32U);
        }
    }
    // What is neither a condition nor a function is a loop or a switch, and both count.
    static bool IsLoop(const Block& block) {
        return block.end != VMGI_OP_ENDIF && block.end != VMGI_OP_ENDSUB;
    }
    // Around the current instruction.
    uint32_t CountLoops() const {
        return static_cast<uint32_t>(std::ranges::count_if(flow_, IsLoop));
    }
    void Close(VMGIOpcode end);
    void BeginLoop();
    bool IsDirectlyInSwitch() const;
    void BeginInnerSwitch(const std::string& value);
    void BeginInnerCase(const std::string* label);  // null for the default
    void EndInnerSwitch();
    std::string Continue();
    const Function& CountInlined(uint32_t number);

    const GLSLTarget& target_;
    GLShaderVMGIStage& stage_;
    const std::string prefix_;
    // Entries appear when they are first asked for. References to them stay valid while others are
    // added, which CountInlined relies on.
    std::map<uint32_t, Function> functions_;  // by number
    // Changed by BGNSUB and kept until the next one, so instructions are counted for the function
    // that began last.
    uint32_t function_ = kMainFunction;       // that is being translated
    // Grows in the order in which things are met. GLSL wants a name declared before its use, so
    // helpers have to be added behind the functions that they call.
    std::string declarations_;
    std::string body_;
    // Kept apart from the body, and used just for drivers that mishandle undefined values.
    std::string clearsArrays_;
    // Whether `shader_fn` still lacks its closing brace. RET, END or Run adds it, whichever comes
    // first, and this keeps it from being added twice.
    bool isMainOpen_ = true;
    // In the order of their declaration, which is the index that operands use.
    std::vector<Literal> literals_;
    std::vector<Block> flow_;
    // Counts up and never down, so the variables of two switches can't have the same name, even
    // where one follows the other in the same scope.
    uint32_t numInnerSwitches_ = 0;
    size_t deepest_ = 0;
    uint32_t temps_ = 0;
    bool usesSpareTemp_ = false;
    uint32_t clipDistances_ = 0;
    std::bitset<VMGI_OPCODE_COUNT> helped_;
    std::bitset<2> hasBasics_;
    // Lets BRK and ENDSWITCH see what came directly before them.
    VMGIOpcode previous_ = VMGI_OP_MOV;
};

void Translation::DeclareVariable(const VMGIDeclaration& declaration,
                                  std::vector<GLSLSignatureEntry>* list, const char* what) {
    // The declaration is dropped, but Declare still counts its register, so the sizes of the
    // arrays stay right.
    if (list->size() == kMaxSignature) {
        Warning("%s: Ran out of %s declaration slots.\n", "AddPublicRegisterDeclaration", what);
        return;
    }
    GLSLSignatureEntry entry;
    entry.reg = static_cast<uint8_t>(declaration.first);
    // Without a semantic the entry keeps its defaults.
    if (declaration.hasSemantic) {
        entry.semantic = static_cast<uint8_t>(declaration.semantic);
        entry.semanticIndex = static_cast<uint8_t>(declaration.semanticIndex);
    }
    entry.mask = declaration.mask == 0 ? uint8_t{VMGI_MASK_XYZW} : declaration.mask;
    entry.interpolation = declaration.interpolation;
    list->push_back(entry);
}

void Translation::Declare(const VMGIDeclaration& declaration) {
    const uint32_t count = declaration.last + 1U;  // the range's last register, or a size
    // Registers may be declared one at a time and in any order, so the highest counts: ranges that
    // end at 3, 7 and 5 give 8 registers.
    const auto raise = [&](uint32_t* value) { *value = std::max(*value, count); };
    switch (declaration.file) {
        case VMGI_FILE_CONST:
            raise(&stage_.floatConstants);
            break;
        case VMGI_FILE_INT_CONST:
            raise(&stage_.intConstants);
            break;
        case VMGI_FILE_BOOL_CONST:
            raise(&stage_.boolConstants);
            break;
        case VMGI_FILE_STATE_CONST:
            raise(&stage_.stateConstants);
            break;
        case VMGI_FILE_TEMP:
            raise(&temps_);
            break;
        case VMGI_FILE_INPUT:
            DeclareVariable(declaration, &stage_.signature.inputs, "input");
            // Also the distance between two vertices in the array V of a geometry shader. Register
            // writes it into the text as a number, so all inputs must be declared before the first
            // instruction.
            raise(&stage_.registersPerVertex);
            break;
        case VMGI_FILE_OUTPUT:
            DeclareVariable(declaration, &stage_.signature.outputs, "output");
            if (declaration.hasSemantic && declaration.semantic == VMGI_SEMANTIC_CLIP_DISTANCE) {
                // Distances are counted by component over all declarations: masks of xyzw and xy
                // make 6, from which Run makes the mask 0x3F.
                clipDistances_ += static_cast<uint32_t>(std::popcount(declaration.mask));
            }
            break;
        case VMGI_FILE_INDEXABLE_TEMP:
            // Each array has its own name with the number in it, such as `RA2`, and not a further
            // dimension.
            declarations_ +=
                "vec4 RA" + Number(declaration.dimension) + "[" + Number(count) + "];\n";
            clearsArrays_ += "for (int i = 0; i < " + Number(count) + "; i++) RA" +
                             Number(declaration.dimension) + "[i] = vec4(0.0);\n";
            break;
        case VMGI_FILE_CONSTANT_BUFFER:
            // The number indexes a fixed array of the stage, so one that is too large must not get
            // past here.
            if (declaration.dimension >= GLSL_CONSTANT_BUFFERS) {
                Warning("Constant buffer %d out of range\n", declaration.dimension);
            } else {
                stage_.constantBufferSizes[declaration.dimension] = count;
            }
            break;
        case VMGI_FILE_PRIMITIVE_ID:
            stage_.usesPrimitiveId = true;
            break;
        case VMGI_FILE_DEPTH_OUTPUT:
            stage_.writesDepth = true;
            break;
        case VMGI_FILE_COVERAGE_OUTPUT:
            stage_.writesCoverage = true;
            break;
        default:
            break;  // samplers and resources are in the sampler map
    }
}

void Translation::AddImmediate(const VMGIImmediateBlock& immediate) {
    if (immediate.kind != VMGI_LITERAL_CONSTANT_BUFFER) {
        // Each four words are one literal. A rest of fewer than four is dropped.
        for (size_t i = 0; i + 4 <= immediate.words.size(); i += 4) {
            Literal& literal = literals_.emplace_back();
            literal.kind = immediate.kind;
            std::copy_n(immediate.words.begin() + static_cast<ptrdiff_t>(i), 4,
                        literal.words.begin());
        }
        return;
    }
    const size_t vectors = immediate.words.size() / 4;
    // These can be read with an index that is computed, so they must be a real array, while the
    // others are written out where they are used. The values are given as bits, which keeps whole
    // numbers and patterns that are no number exactly as they were.
    declarations_ += "vec4 IA[" + std::to_string(vectors) + "] = vec4[](\n";
    for (size_t i = 0; i < vectors; i++) {
        declarations_ += "uintBitsToFloat(uvec4(";
        for (size_t k = 0; k < 4; k++) {
            declarations_ += Number(immediate.words[i * 4 + k]) + (k < 3 ? "u, " : "u))");
        }
        declarations_ += i + 1 < vectors ? ",\n" : ");\n";
    }
}

void Translation::SetProperty(const VMGIProperty& property) {
    const auto name = [](uint32_t primitive) {
        switch (primitive) {
            case VMGI_PRIMITIVE_POINTS:
                return "points";
            case VMGI_PRIMITIVE_LINES:
                return "lines";
            case VMGI_PRIMITIVE_LINE_STRIP:
                return "line_strip";
            case VMGI_PRIMITIVE_TRIANGLES:
                return "triangles";
            case VMGI_PRIMITIVE_TRIANGLE_STRIP:
                return "triangle_strip";
            case VMGI_PRIMITIVE_LINES_ADJACENCY:
                return "lines_adjacency";
            case VMGI_PRIMITIVE_TRIANGLES_ADJACENCY:
                return "triangles_adjacency";
            default:
                return "";
        }
    };
    const uint32_t value = property.values[0];
    switch (property.id) {
        case VMGI_PROPERTY_GS_INPUT_PRIMITIVE:
            // The primitives are kept in the stage as well as in the text, for those who need them
            // without parsing the GLSL.
            stage_.inputPrimitive = static_cast<VMGIPrimitive>(value);
            declarations_ += std::string("layout(") + name(value) + ") in;\n";
            break;
        case VMGI_PROPERTY_GS_OUTPUT_TOPOLOGY:
            stage_.outputPrimitive = static_cast<VMGIPrimitive>(value);
            declarations_ += std::string("layout(") + name(value) + ") out;\n";
            break;
        case VMGI_PROPERTY_GS_MAX_OUTPUT_VERTICES:
            DeclareVertices(value);
            break;
        default:
            break;
    }
}

void Translation::DeclareVertices(uint32_t count) {
    constexpr uint32_t kMost = 1024;  // of GL, which refuses more
    constexpr uint32_t kWithoutTriangle = 2;
    // Both hold the guest's own number unless the branch below lowers or keeps the strips.
    // `maxVertices` stays as the guest gave it, even where more are declared to GL.
    stage_.maxVertices = stage_.maxStrips = count;
    if (target_.buggyStrips && count <= kMost) {
        // As many strips as vertices, or where GL has no room for that, as many as there can be
        // before too few vertices are left for another triangle.
        count = std::min(count + kWithoutTriangle, kMost);
        stage_.maxStrips = count - kWithoutTriangle;
    }
    declarations_ += "layout(max_vertices=" + Number(count) + ") out;\n";
}

// ---- Operands ---------------------------------------------------------------------------------

std::string Translation::Index(uint32_t base, const VMGIAddress& address) {
    // Most operands end here with a plain number, which is also what the address register below is
    // read with, so an address has no address itself.
    if (!address.used) {
        return Number(base);
    }
    const char component = "xyzw"[address.component & 3];
    // The counter is an int in GLSL already. Converting it from bits, as below, would not compile.
    if (address.file == VMGI_FILE_LOOP_COUNTER) {
        return Number(base) + "+aL.x";
    }
    // The address register holds a whole number as the bits of a float: base 4 with component x of
    // temporary 1 gives `4+floatBitsToInt(R[1].x)`.
    return Number(base) + "+floatBitsToInt(" +
           Register(address.file, Number(address.index0), Number(address.index1)) + "." +
           component + ")";
}

std::string Translation::Register(VMGIRegFile file, const std::string& index,
                                  const std::string& index1) {
    // The result is used both for reading and as the left side of an assignment, so it has neither
    // swizzle nor conversion. For integer and boolean constants the caller has to convert, as
    // their arrays aren't vec4.
    const std::string element = "[" + index + "]";
    switch (file) {
        case VMGI_FILE_CONST:
            return prefix_ + "C" + element;
        case VMGI_FILE_INT_CONST:
            return prefix_ + "CI" + element;
        case VMGI_FILE_BOOL_CONST:
            return prefix_ + "CB" + element;
        case VMGI_FILE_STATE_CONST:
            return prefix_ + "CS" + element;
        case VMGI_FILE_INPUT:
            // The inputs of all vertices lie in one array, vertex after vertex. With 3 registers
            // each, register 1 of vertex 2 is `V[(2)*3+1]`, the element 7. The parentheses are
            // needed because the vertex may be a sum.
            return stage_.kind == VMGI_PROGRAM_GEOMETRY
                       ? "V[(" + index1 + ")*" + Number(stage_.registersPerVertex) + "+" + index +
                             "]"
                       : "V" + element;
        case VMGI_FILE_OUTPUT:
            return "O" + element;
        case VMGI_FILE_TEMP:
            return "R" + element;
        case VMGI_FILE_IMMEDIATE_CB:
            return "IA" + element;
        case VMGI_FILE_INDEXABLE_TEMP:
            return "RA" + index1 + element;
        case VMGI_FILE_CONSTANT_BUFFER:
            // The buffers are separate arrays, so the number of the buffer has to be known now to
            // choose the name. It is read back from the text that Index made.
            return GLSLConstantArrayName(
                       stage_.kind, static_cast<uint32_t>(strtoul(index1.c_str(), nullptr, 10))) +
                   element;
        case VMGI_FILE_PRIMITIVE_ID:
            return "primID";
        case VMGI_FILE_DEPTH_OUTPUT:
            return "oDepth";
        case VMGI_FILE_COVERAGE_OUTPUT:
            return "oMask";
        case VMGI_FILE_LOOP_COUNTER:
            // As a vec4 of bits, to fit in wherever a register is read.
            return "intBitsToFloat(ivec4(aL.x))";
        default:
            return "vec4(0.0)";
    }
}

std::string Translation::LiteralText(uint32_t index, uint8_t swizzle, uint32_t components,
                                     bool asBits) {
    if (index >= literals_.size()) {
        return "vec4(0.0)";
    }
    const Literal& literal = literals_[index];
    const auto toFloat = [](uint32_t word) { return std::bit_cast<float>(word); };
    // Infinity and what is no number can't be written as literals in GLSL, so one such word makes
    // all four be written as bits. All words are tested, not just those that the swizzle picks.
    const bool isFloat = literal.kind == VMGI_LITERAL_FLOAT && !asBits &&
                         std::ranges::all_of(literal.words, [&](uint32_t word) {
                             return std::isfinite(toFloat(word));
                         });
    const bool isBool = literal.kind == VMGI_LITERAL_BOOL && !asBits;
    std::string text;
    for (uint32_t i = 0; i < components; i++) {
        const uint32_t word = literal.words[swizzle >> 2 * i & 3];
        text += i == 0 ? "" : ", ";
        if (isFloat) {
            // Nine digits are enough to get the same float back: 0.1 becomes 0.100000001. A number
            // such as 2 would be printed without a point and be an int in GLSL, so it gets `.0`;
            // one with an exponent is a float as it is.
            std::string number = Str_AsprintfOrPanic("%.9g", static_cast<double>(toFloat(word)));
            text += number.find_first_of(".e") == std::string::npos ? number + ".0" : number;
        } else if (isBool) {
            text += word != 0 ? "true" : "false";
        } else {
            text += Number(word) + "u";
        }
    }
    if (components > 1) {
        text = std::string(isFloat  ? "vec"
                           : isBool ? "bvec"
                                    : "uvec") +
               Number(components) + "(" + text + ")";
    }
    // Bits are turned into a vec4 or float for use as a register. With `asBits` the caller wants
    // the unsigned number itself.
    return isFloat || isBool || asBits ? text : "uintBitsToFloat(" + text + ")";
}

bool IsBoolean(const VMGIEmitOperand& operand) { return operand.file == VMGI_FILE_BOOL_CONST; }

std::string Translation::Source(const VMGIInstruction& instruction, uint32_t number) {
    const VMGIEmitOperand& operand = instruction.src[number];
    const VMGISourceType type = VMGIOpcode_GetInfo(instruction.opcode)->sourceType;
    // Decides how signs are changed. The whole number 1 negated has to be 0xFFFFFFFF; a float's
    // minus would merely flip the top bit and give 0x80000001.
    const bool isInteger = type == VMGISourceType::Signed || type == VMGISourceType::Unsigned;
    std::string text;
    if (operand.file == VMGI_FILE_IMMEDIATE) {
        // LiteralText applies the swizzle itself, so none is added in this branch.
        text = LiteralText(operand.index0, operand.swizzle, 4, false);
    } else {
        const std::string index = Index(operand.index0, operand.rel0);
        text = Register(operand.file, index, Index(operand.index1, operand.rel1));
        if (operand.file == VMGI_FILE_CONST) {
            stage_.usesRelativeConstants |= operand.rel0.used;
            // A vertex shader reads zeros beyond its constants.
            const std::string count = Number(stage_.floatConstants);
            if (operand.rel0.used && stage_.kind == VMGI_PROGRAM_VERTEX) {
                // As an unsigned number a negative index is huge, so one comparison covers both
                // ends: -1 becomes 4294967295, which is beyond the count, and gives zeros.
                text = "(uint(" + index + ") < " + count + "u ? " + text + " : vec4(0.0))";
            }
        } else if (operand.file == VMGI_FILE_INT_CONST) {
            // The constant is an ivec4, and here its bits are wanted. A boolean one becomes 1.0 or
            // 0.0 instead.
            text = "intBitsToFloat(" + text + ")";
        } else if (operand.file == VMGI_FILE_BOOL_CONST) {
            text = "vec4(" + text + ")";
        }
        text += Swizzle(operand.swizzle);
    }
    if (operand.absolute) {
        // Comes after the swizzle and before the sign, so an operand with both gives -|x|.
        text =
            isInteger ? "intBitsToFloat(abs(floatBitsToInt(" + text + ")))" : "abs(" + text + ")";
    }
    if (operand.negate) {
        // The parentheses keep two signs from meeting as `--`, which GLSL would read as a
        // decrement.
        text = isInteger ? "intBitsToFloat(-floatBitsToInt(" + text + "))" : "(-" + text + ")";
    }
    return text;
}

std::string Translation::Integer(const VMGIEmitOperand& operand, uint32_t component,
                                 const char* convert) {
    // `component` is what the instruction asks for, `swizzled` the one in the register that it
    // comes from.
    const auto swizzled = static_cast<uint8_t>(operand.swizzle >> 2 * component & 3);
    if (operand.file == VMGI_FILE_IMMEDIATE) {
        const std::string text = LiteralText(operand.index0, swizzled, 1, true);
        // A label of a switch must be a constant expression, which `int(5u)` is.
        return strcmp(convert, "floatBitsToInt") == 0 ? "int(" + text + ")" : text;
    }
    const std::string text = Register(operand.file, Index(operand.index0, operand.rel0),
                                      Index(operand.index1, operand.rel1)) +
                             "." + "xyzw"[swizzled];
    // Integer constants are ints already, so the conversion from bits is left out for them.
    return operand.file == VMGI_FILE_INT_CONST ? text : std::string(convert) + "(" + text + ")";
}

std::string Translation::Condition(const VMGIInstruction& instruction) {
    const VMGIEmitOperand& operand = instruction.src[0];
    const uint32_t first = operand.swizzle & 3;
    std::string text;
    // The array is of bvec4, so a component is a condition by itself, and a negated operand means
    // `not` instead of a sign.
    if (IsBoolean(operand)) {
        text = Register(operand.file, Number(operand.index0), "") + "." + "xyzw"[first];
        return operand.negate ? "!" + text : text;
    }
    if (operand.file == VMGI_FILE_IMMEDIATE && operand.index0 < literals_.size() &&
        literals_[operand.index0].kind == VMGI_LITERAL_BOOL) {
        const bool isTrue = literals_[operand.index0].words[first] != 0;
        // A negated literal is turned round: true with a sign gives `false`.
        return isTrue != operand.negate ? "true" : "false";
    }
    // Source has applied the swizzle, so x is the component that was selected. The parentheses are
    // for sources that are expressions.
    text = "(" + Source(instruction, 0) + ").x";
    // IF compares floats, for which -0.0 equals 0. The other conditions test the bits, where -0.0
    // isn't zero.
    if (instruction.opcode == VMGI_OP_IF) {
        return text + " != 0.0";
    }
    return "floatBitsToUint(" + text + (instruction.testNonZero ? ") != 0u" : ") == 0u");
}

// ---- Textures ---------------------------------------------------------------------------------

std::string Translation::Sample(const VMGIInstruction& instruction, const TextureOp& op) {
    // Counts each instruction that samples, even one that comes to nothing further down.
    stage_.numSamples++;
    const std::optional<GLSLSampler> wanted = GetSampler(instruction);
    if (!wanted) {
        return "vec4(0.0)";
    }
    // Gives 0 when no entry fits, so the check that follows is for an empty map.
    const uint32_t number = GLShaderVMGI_FindSampler(stage_.samplerMap, wanted->sampler,
                                                     wanted->resource, wanted->comparison);
    if (number >= stage_.samplerMap.samplers.size()) {
        return "vec4(0.0)";
    }
    const VMGIEmitOperand* const resource = FindSource(instruction, VMGI_FILE_RESOURCE);
    // With a resource the declaration knows the dimension. Older shaders declare none, and the
    // instruction carries it.
    GLSLDimension dimension =
        ToDimension(resource ? uint32_t{stage_.samplerMap.dimensions[wanted->resource]}
                             : uint32_t{instruction.textureTarget});
    if (op.compares) {
        dimension = ToShadow(dimension);
    }
    // The first pass leaves the dimension open. It must be set here, since the type of the sampler
    // in GLSL follows from it.
    stage_.samplerMap.samplers[number].dimension = dimension;
    // Collects which functions are called for which dimension, so that just these have to be
    // defined.
    stage_.textureOps[dimension] |= op.op;

    // Places of texels are whole numbers.
    const bool hides = target_.buggyUndefined && op.op != GLSL_LOAD;
    stage_.hidesValues |= hides;
    std::string call = std::string(op.name) + "_" + GLSLDimensionName(dimension) + "(";
    // What remains without the texture and the sampler are the coordinates and such values as a
    // level or a reference, in the order of the instruction.
    for (uint32_t i = 0; i < instruction.srcCount; i++) {
        const VMGIRegFile file = instruction.src[i].file;
        if (file != VMGI_FILE_RESOURCE && file != VMGI_FILE_SAMPLER) {
            const std::string source = Source(instruction, i);
            call += (hides ? "hide(" + source + ")" : source) + ", ";
        }
    }
    call += GLSLSamplerName(stage_.kind, number);
    // The offset is passed even if it is 0, so that one function serves both. Forms without a
    // resource have none, nor does the query of a level.
    if (resource && op.op != GLSL_LOD) {
        const auto& offset = instruction.texelOffset;
        call += ", ivec3(" + std::to_string(offset[0]) + ", " + std::to_string(offset[1]) + ", " +
                std::to_string(offset[2]) + ")";
    }
    call += ")";
    if (op.op != GLSL_LOD) {
        // Each sampler has its own conversion, since its format is part of the program's key and
        // not known now. The result of LOD isn't a texel and stays as it is.
        call = "ConvertTextureFormat" + Number(number) + "(" + call + ")";
        const VMGIReturnType type = stage_.samplerMap.returnTypes[wanted->resource];
        // Textures of whole numbers give ints, which go into the register as bits. A comparison
        // gives a float whatever the type of the texture.
        if (resource && !op.compares && type == VMGI_RETURN_SINT) {
            call = "intBitsToFloat(" + call + ")";
        } else if (resource && !op.compares && type == VMGI_RETURN_UINT) {
            call = "uintBitsToFloat(" + call + ")";
        }
    }
    // The operand that names the texture also says how the components of the result are arranged.
    // One of the two is there, or `wanted` would have been empty.
    const VMGIEmitOperand* const selected =
        resource ? resource : FindSource(instruction, VMGI_FILE_SAMPLER);
    return call + Swizzle(selected->swizzle);
}

// Sizes and sample positions.
std::string Translation::Query(const VMGIInstruction& instruction) {
    const VMGIEmitOperand* const resource = FindSource(instruction, VMGI_FILE_RESOURCE);
    // Without a resource the question is about the render target, and these names stay.
    std::string samples = "numRTSamples";
    std::string pattern = "samplePatternRT";
    uint32_t number = 0;
    std::string swizzle = Swizzle(instruction.src[0].swizzle);
    if (resource) {
        const auto reg = static_cast<uint8_t>(resource->index0);
        // GLSL_NO_SAMPLER fits any entry with this resource, so a query shares the entry of a
        // sampling instruction if there is one.
        number = GLShaderVMGI_FindSampler(stage_.samplerMap, GLSL_NO_SAMPLER, reg, false);
        if (number >= stage_.samplerMap.samplers.size()) {
            return "vec4(0.0)";
        }
        GLSLSampler& sampler = stage_.samplerMap.samplers[number];
        // A texture that is only queried has no dimension yet. One that Sample has set is kept.
        if (sampler.dimension == GLSL_DIM_NONE) {
            sampler.dimension = ToDimension(stage_.samplerMap.dimensions[reg]);
        }
        const std::string suffix = std::string(GLSLStagePrefix(stage_.kind)) + Number(number);
        samples = "numSamples" + suffix;
        pattern = "samplePattern" + suffix;
        swizzle = Swizzle(resource->swizzle);
    }
    if (instruction.opcode == VMGI_OP_RESINFO) {
        stage_.queriesTextureSize = true;
        // The first source is the level, a whole number in the bits of its first component.
        return "intBitsToFloat(QuerySamplerInfo" + Number(number) + "(floatBitsToInt((" +
               Source(instruction, 0) + ").x)))" + swizzle;
    }
    (resource ? stage_.queriesSampleCount : stage_.queriesTargetSamples) = true;
    if (instruction.opcode == VMGI_OP_SAMPLE_INFO) {
        return "uintBitsToFloat(uvec4(" + samples + ", 0u, 0u, 0u))" + swizzle;
    }
    stage_.usesSamplePositions = true;
    // The number of the sample is in the second source; the first names what is asked about.
    return "SAMPLE_POS(" + samples + ", " + pattern + ", floatBitsToInt((" +
           Source(instruction, 1) + ").x))" + swizzle;
}

// ---- Flow -------------------------------------------------------------------------------------

void Translation::BeginLoop() {
    // The callers have written the opening brace before this, as the test that stops a loop must
    // be the first statement inside it.
    stage_.hasLoops = true;
    if (target_.slowCompiler) {
        // A slow loop counts 16384 / 2 / 12 = 682. Run allows 8192 for slow compilers, so twelve
        // loops just fit with 8184, and a thirteenth doesn't.
        functions_[function_].instructions += target_.slowLoops ? kSlowLoopCost : kLoopCost;
    }
    if (target_.stopsLoops && stage_.kind == VMGI_PROGRAM_PIXEL) {
        body_ += "if (isStopped()) break;\n";
    }
}

void Translation::Close(VMGIOpcode end) {
    // An end without a block is left out, because taking one from an empty stack is undefined.
    if (flow_.empty()) {
        Warning("Insufficient flow operations on the stack.\n");
        return;
    }
    const VMGIOpcode expected = flow_.back().end;
    flow_.pop_back();
    if (expected != end) {
        Warning("Unexpected end operation. Expected: %d, received: %d.\n", expected, end);
        return;
    }
    body_ += "}\n";
}

// Compilers of Mesa take a switch for a loop. In one directly inside another, `continue` then goes
// on with the outer switch. So the inner one is written as conditions that a loop of one turn has
// around it, and what continues is done behind it.

bool Translation::IsDirectlyInSwitch() const {
    // Conditions are passed over, so a switch in an `if` in a switch counts as directly inside. A
    // loop or a function between them ends the search.
    const auto found = std::find_if(flow_.rbegin(), flow_.rend(),
                                    [](const Block& block) { return block.end != VMGI_OP_ENDIF; });
    return found != flow_.rend() && found->end == VMGI_OP_ENDSWITCH;
}

void Translation::BeginInnerSwitch(const std::string& value) {
    const std::string number = Number(numInnerSwitches_++);
    // The value is put in a variable since the cases may overwrite the register that it came from,
    // and later labels still compare with it. In `do { } while (false)` a `break` of the guest
    // leaves the switch, as it should.
    body_ += "int value" + number + " = " + value + ";\nbool isIn" + number +
             " = false, continues" + number + " = false;\ndo {\n";
    Open(VMGI_OP_ENDSWITCH);
    // The number marks the block as written in this way. CASE, DEFAULT, ENDSWITCH and Continue all
    // look at whether it is empty.
    flow_.back().number = number;
}

void Translation::BeginInnerCase(const std::string* label) {
    Block& block = flow_.back();
    const std::string isIn = "isIn" + block.number;
    // Closes the condition of the case before. Falling through still works, since `isIn` stays
    // true once it is: with cases 1 and 2 and a value of 1, both are run until a `break`.
    body_ += block.isCaseOpen ? "}\n" : "";
    if (label) {
        body_ += isIn + " = " + isIn + " || value" + block.number + " == " + *label + ";\n";
        block.labels.push_back(*label);
    } else {
        // The default is entered when no label fits, and labels may still follow it. So the place
        // is noted, and the condition inserted later.
        block.defaultAt = body_.size();
    }
    body_ += "if (" + isIn + ") {\n";
    block.isCaseOpen = true;
}

void Translation::EndInnerSwitch() {
    // The block leaves the stack first, so that Continue below finds what is around this switch
    // and not the switch itself.
    const Block block = std::move(flow_.back());
    flow_.pop_back();
    body_ += block.isCaseOpen ? "}\n" : "";
    if (block.defaultAt != std::string::npos) {  // only now all labels are known
        std::string others = "false";
        for (const std::string& label : block.labels) {
            others += " || value" + block.number + " == " + label;
        }
        // With labels 1 and 2 this is `isIn0 = isIn0 || !(false || value0 == 1 || value0 == 2)`.
        // The leading `false` serves a switch without labels. Inserting moves the text behind it,
        // but a switch around this one has noted a place before it, or will note one later, so no
        // place that is still needed becomes wrong.
        body_.insert(block.defaultAt,
                     "isIn" + block.number + " = isIn" + block.number + " || !(" + others + ");\n");
    }
    body_ += "} while (false);\n";
    // Stands behind the loop of one turn, where `continue` means the outer loop again. If a
    // further inner switch is around it, Continue sets that one's variable, and so on outwards.
    body_ += block.continues ? "if (continues" + block.number + ") " + Continue() : "";
}

std::string Translation::Continue() {
    // The nearest loop or switch decides, and conditions between are passed over.
    const auto found = std::find_if(flow_.rbegin(), flow_.rend(),
                                    [](const Block& block) { return block.end != VMGI_OP_ENDIF; });
    if (found == flow_.rend() || found->number.empty()) {
        return "continue;\n";
    }
    found->continues = true;
    // In braces, because it may follow an `if` as its one statement, as for CONTC.
    return "{ continues" + found->number + " = true; break; }\n";
}

// True says that the opcode belongs to the flow, even if it was wrong and nothing but a warning
// came of it. Translate then must not look for it among the other instructions.
bool Translation::TranslateFlow(const VMGIInstruction& instruction) {
    // With an empty statement the `if` is left open, and the next text that is added becomes its
    // statement. CALLC and CONTC use that, so nothing may be written in between.
    const auto onCondition = [&](const char* statement) {
        body_ += "if (" + Condition(instruction) + ") " + statement + "\n";
    };
    switch (instruction.opcode) {
        case VMGI_OP_IF:
        case VMGI_OP_UIF:
            onCondition("{");
            Open(VMGI_OP_ENDIF, true);
            return true;
        case VMGI_OP_ELSE:
            // Checked before writing, since `} else {` behind anything but a condition would not
            // compile.
            if (flow_.empty() || !flow_.back().hasElse) {
                Warning("Unexpected else operation. Expected: %d, received: %d.\n",
                        flow_.empty() ? -1 : int{flow_.back().end}, VMGI_OP_ELSE);
            } else {
                body_ += "} else {\n";
            }
            return true;
        case VMGI_OP_BGNLOOP:
            body_ += "while (true) {\n";
            BeginLoop();
            Open(VMGI_OP_ENDLOOP);
            return true;
        case VMGI_OP_REP:
        case VMGI_OP_LOOP2: {
            // In a counting loop the second source has the number of turns, the start and the
            // step: (3, 10, 2) makes three turns with 10, 12 and 14. The new `aL` hides that of
            // the function or loop around it, and those come back at the end.
            const bool hasCounter = instruction.opcode == VMGI_OP_LOOP2;
            const auto value = [&](uint32_t source, uint32_t component) {
                return Integer(instruction.src[source], component, "floatBitsToInt");
            };
            // A counting loop has its counter first.
            body_ += "for (int i = 0; i < " + value(hasCounter ? 1 : 0, 0) + "; i++) {\n";
            BeginLoop();
            if (hasCounter) {
                // Computed from `i` at each turn instead of added up, so a `continue` can't skip
                // the step.
                body_ += "ivec2 aL = ivec2(" + value(1, 1) + " + i * " + value(1, 2) + ");\n";
            }
            Open(hasCounter ? VMGI_OP_ENDLOOP2 : VMGI_OP_ENDREP);
            return true;
        }
        case VMGI_OP_SWITCH: {
            const std::string value = Integer(instruction.src[0], 0, "floatBitsToInt");
            // Asked before the new block is opened, or it would find itself.
            if (IsDirectlyInSwitch()) {
                BeginInnerSwitch(value);
            } else {
                body_ += "switch (" + value + ") {\n";
                Open(VMGI_OP_ENDSWITCH);
            }
            return true;
        }
        case VMGI_OP_CASE: {
            const std::string label = Integer(instruction.src[0], 0, "floatBitsToInt");
            // The innermost block must be the switch itself, as the label belongs to it.
            if (!flow_.empty() && !flow_.back().number.empty()) {
                BeginInnerCase(&label);
            } else {
                body_ += "case " + label + ":\n";
            }
            return true;
        }
        case VMGI_OP_DEFAULT:
            if (!flow_.empty() && !flow_.back().number.empty()) {
                BeginInnerCase(nullptr);
            } else {
                body_ += "default:\n";
            }
            return true;
        case VMGI_OP_ENDSWITCH:
            if (!flow_.empty() && !flow_.back().number.empty()) {
                EndInnerSwitch();
                return true;
            }
            // GLSL wants a statement behind the last label, so a switch that ends on an empty case
            // gets a `break`.
            if (previous_ == VMGI_OP_CASE || previous_ == VMGI_OP_DEFAULT) {
                body_ += "break;\n";
            }
            Close(VMGI_OP_ENDSWITCH);
            return true;
        case VMGI_OP_ENDIF:
        case VMGI_OP_ENDLOOP:
        case VMGI_OP_ENDLOOP2:
        case VMGI_OP_ENDREP:
        case VMGI_OP_ENDSUB:
            Close(instruction.opcode);
            return true;
        case VMGI_OP_BGNSUB: {
            const std::string head = "void shader_fn_" + Number(instruction.number) + "(ivec2 aL)";
            // Declared in advance, because the guest may call a function that it defines later,
            // and the text of the main part comes first. The counter is passed on, since a
            // function may read that of the loop it is called from.
            declarations_ += head + ";\n";
            body_ += head + " {\n";
            Open(VMGI_OP_ENDSUB);
            function_ = instruction.number;
            return true;
        }
        case VMGI_OP_CAL:
        case VMGI_OP_CALLC:
            if (!instruction.hasLabel) {
                Warning("Call without a label.\n");
                return true;
            }
            if (instruction.opcode == VMGI_OP_CALLC) {
                onCondition("");
            }
            // CountInlined needs to know how many loops are around the call, and that can't be
            // told once the blocks are closed.
            functions_[function_].calls.push_back({instruction.label, CountLoops()});
            body_ += "shader_fn_" + Number(instruction.label) + "(aL);\n";
            return true;
        case VMGI_OP_BRK:
            // A second one directly behind the first could not be reached, and is left out.
            if (previous_ != VMGI_OP_BRK) {
                body_ += "break;\n";
            }
            return true;
        case VMGI_OP_CONT:
            body_ += Continue();
            return true;
        case VMGI_OP_BREAKC:
            onCondition("break;");
            return true;
        case VMGI_OP_CONTC:
            onCondition("");
            body_ += Continue();
            return true;
        case VMGI_OP_RETC:
            onCondition("return;");
            return true;
        case VMGI_OP_DISCARDC:
            onCondition("discard;");
            return true;
        case VMGI_OP_RET:
            body_ += "return;\n";
            // At the outermost level this ends the main part, and the functions of the guest
            // follow. Inside a block it is a `return` like any other, and the brace stays open.
            if (isMainOpen_ && flow_.empty()) {
                body_ += "}\n";
                isMainOpen_ = false;
            }
            return true;
        case VMGI_OP_END:
            // Does nothing when a RET has closed the function before.
            if (isMainOpen_) {
                body_ += "}\n";
                isMainOpen_ = false;
            }
            return true;
        case VMGI_OP_EMIT:
            body_ += "EMITVERTEX();\n";
            return true;
        case VMGI_OP_ENDPRIM:
            body_ += "ENDPRIMITIVE();\n";
            return true;
        default:
            return false;
    }
}

// ---- Instructions -----------------------------------------------------------------------------

void Translation::Help(VMGIOpcode opcode, const char* text) {
    // Null stands for functions of GLSL. A helper that is there already must not be defined again,
    // which GLSL would refuse for a function.
    if (!text || helped_[opcode]) {
        return;
    }
    helped_.set(opcode);
    // Tells those who put the program together that `hide` must be defined.
    stage_.hidesValues |= strstr(text, "hide(") != nullptr;
    const std::array<Basic, 2> basics = GetBasics(target_);
    const bool divides = strstr(text, "divide(") != nullptr;
    for (size_t i = 0; i < basics.size(); i++) {
        // `divide` may need `multiplyHigh`, whose name isn't in the text of the instruction. So
        // with a division both are added, the first of the array first.
        if ((divides || strstr(text, basics[i].name)) && !hasBasics_[i]) {
            hasBasics_.set(i);
            declarations_ += basics[i].text;
        }
    }
    declarations_ += std::string(text) + "\n";
}

void Translation::Store(const VMGIInstruction& instruction, const VMGIEmitOperand& destination,
                        std::string value, bool isScalar) {
    const uint8_t mask =
        destination.writeMask == 0 ? uint8_t{VMGI_MASK_XYZW} : destination.writeMask;
    const auto components = static_cast<uint32_t>(std::popcount(mask));
    // Limits the whole value before components are selected, so it works for a float and a vec4
    // alike.
    if (instruction.saturate) {
        value = "min(max(" + value + ", 0.0), 1.0)";
    }
    // A dot product into xyz becomes `vec3(...)`, as a float can't be assigned to three components
    // and has none to select.
    if (isScalar) {
        value = components > 1 ? "vec" + Number(components) + "(" + value + ")" : value;
    } else {
        // The same suffix is put on both sides: a write to x and z reads x and z of the value,
        // each component from its own place.
        value += GLSLMaskSuffix(mask);
    }
    body_ += Register(destination.file, Index(destination.index0, destination.rel0),
                      Index(destination.index1, destination.rel1)) +
             GLSLMaskSuffix(mask) + " = " + value + ";\n";
}

void Translation::Translate(const VMGIInstruction& instruction) {
    const VMGIOpcode opcode = instruction.opcode;
    // The opcode indexes the bits of `helped_`, so one beyond them must stop here. Flow leaves
    // here too, without any extra cost.
    if (opcode >= VMGI_OPCODE_COUNT || TranslateFlow(instruction)) {
        return;
    }
    // Compilers that aren't slow count each instruction as 1, which Run adds.
    functions_[function_].instructions += target_.slowCompiler ? GetExtraCost(instruction) : 0;
    const auto call = [&](const char* name) {
        std::string text = std::string(name) + "(";
        for (uint32_t i = 0; i < instruction.srcCount; i++) {
            text += (i == 0 ? "" : ",") + Source(instruction, i);
        }
        return text + ")";
    };
    if (const PairRow pair = GetPairRow(opcode); pair.names[0]) {
        Help(opcode, pair.helper);
        // Either result may be missing or thrown away, and then no text is written for it.
        const auto isReal = [&](size_t i) {
            return i < instruction.dstCount && instruction.dst[i].file != VMGI_FILE_NULL;
        };
        // The second result still needs the sources, which the first may overwrite.
        const bool hasBoth = isReal(0) && isReal(1);
        if (hasBoth) {
            usesSpareTemp_ = true;
            // For SINCOS from R0 with the sine into R0, the sine waits in `spare`, the cosine is
            // computed from the old R0, and only then is R0 written. With a single result the
            // variable isn't needed.
            body_ += "spare = " + call(pair.names[0]) + ";\n";
        }
        if (isReal(1)) {
            Store(instruction, instruction.dst[1], call(pair.names[1]), false);
        }
        if (isReal(0)) {
            Store(instruction, instruction.dst[0], hasBoth ? "spare" : call(pair.names[0]), false);
        }
        return;
    }
    std::string value;
    bool isScalar = false;
    // A copy keeps all bits, so it needs no conversion, whatever the register holds.
    if (opcode == VMGI_OP_MOV) {
        value = Source(instruction, 0);
    } else if (const std::optional<TextureOp> op = GetTextureOp(opcode)) {
        value = Sample(instruction, *op);
    } else if (opcode == VMGI_OP_RESINFO || opcode == VMGI_OP_SAMPLE_INFO ||
               opcode == VMGI_OP_SAMPLE_POS) {
        value = Query(instruction);
    } else if (const Row row = GetRow(opcode, target_); row.name) {
        Help(opcode, row.helper);
        value = call(row.name);
        isScalar = row.isScalar;
    } else {
        // Shared by all shaders, so that a guest which defines many with the same opcode doesn't
        // fill the log.
        static uint32_t counter = 0;
        WarningThrottled(&counter, "Unsupported VMGI opcode: %u\n", opcode);
        return;
    }
    if (instruction.dstCount != 0 && instruction.dst[0].file != VMGI_FILE_NULL) {
        Store(instruction, instruction.dst[0], std::move(value), isScalar);
    }
}

void Translation::Run(VMGIReader* reader) {
    uint32_t instructions = 0;
    while (!VMGIReader_AtEnd(reader)) {
        // The second pass over the same tokens. Broken ones don't come here, since the first pass
        // has refused them.
        VMGIReader_Next(reader);
        const VMGIItem& item = reader->item;
        switch (item.kind) {
            case VMGI_ITEM_DECLARATION:
                Declare(item.declaration);
                break;
            case VMGI_ITEM_IMMEDIATE:
                AddImmediate(item.immediate);
                break;
            case VMGI_ITEM_PROPERTY:
                SetProperty(item.property);
                break;
            case VMGI_ITEM_INSTRUCTION:
                Translate(item.instruction);
                // Set after the translation, which has to see the opcode before it.
                previous_ = item.instruction.opcode;
                instructions++;
                // Read after Translate, so BGNSUB counts for the function that it begins.
                functions_[function_].instructions++;
                break;
            default:
                break;
        }
        if (instructions == kMaxInstructions) {
            Warning("%s: Too many instructions, aborting translation.\n", "TranslateBody");
            break;
        }
    }
    if (!flow_.empty()) {
        Warning("Extra entries on the flow stack after translation completed.\n");
    }
    if (isMainOpen_) {
        body_ += "}\n";
    }
    if (temps_ != 0) {
        // Declared at the end, when the highest register is known. This still comes before its
        // use, as all declarations are put before the body.
        declarations_ += "vec4 R[" + Number(temps_) + "];\n";
    }
    if (usesSpareTemp_) {
        declarations_ += "vec4 spare;\n";
    }
    // GL has at least 8 distances, and more aren't asked for: 6 components give 0x3F, 8 or more
    // 0xFF, none 0.
    stage_.clipDistanceMask = (1U << std::min(clipDistances_, 8U)) - 1;
    if (deepest_ > kMaxDepth) {
        Warning("%s: Control flow stack too deep, blanking the shader.\n", "TranslateBody");
        // The stage keeps its empty texts, but also what was noted in it before, such as the
        // signature.
        return;
    }
    const Function& whole = CountInlined(kMainFunction);
    // Noted before the limits are tested, so the stage has it for a refused shader too. It stops
    // at 16385, as CountInlined counts no further in its calls.
    stage_.compileCost = whole.inlined;
    if (whole.inlined > (target_.slowCompiler ? kMaxInlined / 2 : kMaxInlined)) {
        Warning("%s: Too many calls or long instructions, blanking the shader.\n", "TranslateBody");
        return;
    }
    if (whole.inlinedNestedLoops > kMaxNestedLoops) {
        Warning("%s: Too many loops in each other, blanking the shader.\n", "TranslateBody");
        return;
    }
    stage_.declarations = std::move(declarations_);
    stage_.body = "void shader_fn(ivec2 aL) {\n";
    if (target_.buggyUndefined) {
        // Such drivers make something of values that were never written, so arrays and temporaries
        // start at 0. The text goes first, before any instruction can read one.
        stage_.body += clearsArrays_;
        for (uint32_t i = 0; i < temps_; i++) {
            stage_.body += "R[" + Number(i) + "] = vec4(0.0);\n";
        }
        // A program may write some components only, and the pixel shader sample with all.
        if (stage_.kind != VMGI_PROGRAM_PIXEL && !stage_.signature.outputs.empty()) {
            stage_.body += "for (int i = 0; i < O.length(); i++) O[i] = vec4(0.0);\n";
        }
    }
    stage_.body += body_;
}

// Compilers put a function wherever it is called: a few that call each other twice would fill the
// host's memory. One that calls itself has no end.
const Translation::Function& Translation::CountInlined(uint32_t number) {
    Function& function = functions_[number];
    // A function is summed up once and then remembered, so one that many others call isn't walked
    // again for each of them.
    if (function.inlined == 0) {
        // One that calls itself, directly or through others, finds this number, which is beyond
        // the limit. So the recursion ends, and the shader is refused.
        function.inlined = kMaxInlined + 1;  // for whoever comes here again from here
        uint32_t count = function.instructions;
        uint64_t nestedLoops = function.nestedLoops;
        for (const Function::Call& call : function.calls) {
            const Function& called = CountInlined(call.function);
            // Cut off just beyond the limit, which is enough to refuse the shader and keeps the
            // sum from overflowing when functions double it at each level.
            count = std::min(count + called.inlined, kMaxInlined + 1);
            // The loops of the called function lie inside those around the call, and each of these
            // doubles their time: a function with one loop, called from within two, adds 1 << 2 =
            // 4.
            nestedLoops += called.inlinedNestedLoops << std::min(call.loopDepth, 32U);
            nestedLoops = std::min(nestedLoops, kMaxNestedLoops + 1);
        }
        // At least 1, because 0 would mean unknown, and an empty function would be counted again
        // at each call.
        function.inlined = std::max(count, 1U);
        function.inlinedNestedLoops = std::min(nestedLoops, kMaxNestedLoops + 1);
    }
    return function;
}

}  // namespace

// ---- Samplers ---------------------------------------------------------------------------------

bool GLShaderVMGI_BuildSamplerMap(std::span<const uint32_t> tokens, GLSLSamplerMap* map) {
    *map = {};
    VMGIReader reader;
    // This function has a reader of its own, so the caller's is still at the start for the
    // translation.
    if (!VMGIReader_Init(&reader, tokens)) {
        return false;
    }
    while (!VMGIReader_AtEnd(&reader)) {
        VMGIReader_Next(&reader);
        const VMGIItem& item = reader.item;
        if (item.kind == VMGI_ITEM_DECLARATION && item.declaration.file == VMGI_FILE_RESOURCE &&
            item.declaration.first < GLSL_MAX_SAMPLERS) {
            const VMGIDeclaration& declaration = item.declaration;
            // The type of the first component stands for all four.
            map->returnTypes[declaration.first] = declaration.resource.returnType[0];
            map->dimensions[declaration.first] = declaration.resource.dimension;
        } else if (item.kind == VMGI_ITEM_INSTRUCTION) {
            const std::optional<GLSLSampler> sampler = GetSampler(item.instruction);
            // Entries are in the order of first use, and their position is the number in the names
            // of the text. Equal ones are added once. When there is no room, further ones are left
            // out.
            if (sampler && sampler->resource < GLSL_MAX_SAMPLERS &&
                map->samplers.size() < GLSL_MAX_SAMPLERS &&
                std::ranges::find(map->samplers, *sampler) == map->samplers.end()) {
                map->samplers.push_back(*sampler);
            }
        } else if (item.kind == VMGI_ITEM_BROKEN) {
            return false;
        }
    }
    return true;
}

// The first entry that fits wins. GLSL_NO_SAMPLER asks for any entry with the resource. Without a
// match the result is 0, so callers can't tell that from the first entry.
uint32_t GLShaderVMGI_FindSampler(const GLSLSamplerMap& map, uint8_t sampler, uint8_t resource,
                                  bool comparison) {
    const auto found = std::ranges::find_if(map.samplers, [&](const GLSLSampler& entry) {
        return entry.resource == resource && entry.comparison == comparison &&
               (sampler == GLSL_NO_SAMPLER || entry.sampler == sampler);
    });
    return found == map.samplers.end() ? 0 : static_cast<uint32_t>(found - map.samplers.begin());
}

bool GLShaderVMGI_TranslateBody(const GLSLTarget& target, VMGIProgramKind kind,
                                std::span<const uint32_t> tokens, GLShaderVMGIStage* stage) {
    *stage = {};
    // Set before the translation begins, as its constructor and the names of registers depend on
    // it.
    stage->kind = kind;
    VMGIReader reader;
    // The kind is tested first, since those beyond the stages of GL have no prefix or constants
    // here. The sampler map must be complete before any text is written, because numbers from it
    // go into the names.
    if (kind >= GLSL_STAGES || !VMGIReader_Init(&reader, tokens) ||
        !GLShaderVMGI_BuildSamplerMap(tokens, &stage->samplerMap)) {
        return false;
    }
    Translation(target, stage).Run(&reader);
    // Also true for a shader that was refused for its size, whose body is empty. False means that
    // the tokens can't be read, or that the kind isn't one of GL's.
    return true;
}
