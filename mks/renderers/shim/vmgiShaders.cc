/*
 * Builds the tokens of small fixed shaders with the VMGI emitter. VMGIShaders_PixelShader creates
 * a program and lets one function emit its body, chosen by number; Finish then ends the program
 * and returns its tokens. One group samples textures at coordinates interpolated over a quad, the
 * other loads texels at the pixel's own position to read or write single samples. Draws have to
 * bind what the bodies declare: samplers, constants and parameters from 0 on. The vertex shader
 * and its layout at the end feed the quads and must be changed together.
 */
#include "mks/renderers/shim/vmgiShaders.h"

#include "lib/panic/panic.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"
#include "mks/lib/vmgi/vmgiEmit.h"

namespace {

// Clear declares and writes this many outputs.
constexpr uint32_t kColorTargets = 8;

// Takes over the program and frees it on return. It adds the END instruction, so the bodies must
// not.
VMGITokens Finish(VMGIProgramPtr program) {
    VMGIEmit_Instruction(program.get(), VMGI_OP_END, {}, {});
    VMGIProgramResult result;
    // The programs are fixed, so a refusal here means that a body is wrong, not its input.
    VERIFY(VMGIProgram_Finalize(program.get(), &result));
    // The tokens are a member of a local, which a plain return would copy.
    return std::move(result.tokens);
}

// The set is the index of a generic output of the vertex shader; VMGIShaders_PassThroughVS has 0
// and 1.
VMGIEmitOperand TexCoord(VMGIProgram* program, uint32_t set) {
    return VMGIEmit_DeclareInput(program, VMGI_SEMANTIC_GENERIC, set, VMGI_INTERPOLATION_LINEAR);
}

VMGIEmitOperand ColorOutput(VMGIProgram* program, uint32_t target) {
    return VMGIEmit_DeclareOutput(program, VMGI_SEMANTIC_COLOR, target);
}

void EmitTex(VMGIProgram* program, const VMGIEmitOperand& dst, const VMGIEmitOperand& coordinate,
             const VMGIEmitOperand& sampler, VMGIResourceDimension target = VMGI_RESOURCE_2D) {
    // Put together by hand because the dimension goes into an extra token ahead of the operands.
    // The 1 and 2 announce one destination and two sources, and as many must follow before the
    // instruction is ended.
    const uint32_t position = VMGIEmit_BeginInstruction(program, VMGI_OP_TEX, false, false, 1, 2);
    VMGIEmit_ExtraToken(program, position, target);
    VMGIEmit_DstOperand(program, dst);
    VMGIEmit_SrcOperand(program, coordinate);
    VMGIEmit_SrcOperand(program, sampler);
    VMGIEmit_EndInstruction(program, position);
}

// ---- Quads ----

void Clear(VMGIProgram* program) {
    // One constant goes to all the targets, so a single draw can't clear them to different colors.
    const VMGIEmitOperand color = VMGIEmit_FloatConstant(program, 0);
    for (uint32_t target = 0; target < kColorTargets; target++) {
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {ColorOutput(program, target)}, {color});
    }
}

void Copy(VMGIProgram* program, VMGIResourceDimension target) {
    // For a cube the coordinate is a direction and needs x, y and z; the pass-through layout has
    // four floats for it.
    const VMGIEmitOperand coordinate = TexCoord(program, 0);
    const VMGIEmitOperand output = ColorOutput(program, 0);
    EmitTex(program, output, coordinate, VMGIEmit_Sampler(program, 0), target);
}

void Palette(VMGIProgram* program) {
    const VMGIEmitOperand coordinate = TexCoord(program, 0);
    const VMGIEmitOperand output = ColorOutput(program, 0);
    const VMGIEmitOperand indices = VMGIEmit_Sampler(program, 0);
    const VMGIEmitOperand palette = VMGIEmit_Sampler(program, 1);
    const VMGIEmitOperand index = VMGIEmit_AllocTemp(program);
    EmitTex(program, index, coordinate, indices);
    // Keeps x, the index just sampled, and replaces the rest. The mask skips the first number, so
    // y becomes 0.5, the middle of a palette one row high, and z and w become 0. If indices are
    // 8-bit normalized and the palette has 256 texels, index 128 reads as 128/255 and lands at
    // about 128.5, within texel 128.
    VMGIEmit_Instruction(program, VMGI_OP_MOV,
                         {VMGI_Masked(index, VMGI_MASK_Y | VMGI_MASK_Z | VMGI_MASK_W)},
                         {VMGIEmit_ImmFloat(program, {0.5f, 0.5f, 0.0f, 0.0f})});
    EmitTex(program, output, index, palette);
}

void Filter8(VMGIProgram* program) {
    // In eighths every number from -4 to 3 occurs once in x and once in y.
    static constexpr float taps[][2] = {{0.25f, -0.5f},    {-0.375f, -0.375f}, {0.0f, -0.25f},
                                        {0.375f, -0.125f}, {-0.25f, 0.0f},     {0.125f, 0.125f},
                                        {-0.5f, 0.25f},    {-0.125f, 0.375f}};
    // Scales the taps, which stay within half a unit of the center. With a distance of (0.01,
    // 0.02) the first tap is 0.0025 to the right of the coordinate and 0.01 before it in y.
    const VMGIEmitOperand distance = VMGIEmit_FloatConstant(program, 0);
    const VMGIEmitOperand coordinate = TexCoord(program, 0);
    const VMGIEmitOperand output = ColorOutput(program, 0);
    const VMGIEmitOperand sampler = VMGIEmit_Sampler(program, 0);
    const VMGIEmitOperand at = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand texel = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand sum = VMGIEmit_AllocTemp(program);
    // The loop adds to sum, so it has to start from zero.
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {sum},
                         {VMGIEmit_ImmFloat(program, {0.0f, 0.0f, 0.0f, 0.0f})});
    for (const auto& [x, y] : taps) {
        // The taps have 0 in z and w, so these components of the coordinate pass unchanged.
        VMGIEmit_Instruction(
            program, VMGI_OP_MAD, {at},
            {distance, VMGIEmit_ImmFloat(program, {x, y, 0.0f, 0.0f}), coordinate});
        EmitTex(program, texel, at, sampler);
        VMGIEmit_Instruction(program, VMGI_OP_ADD, {sum}, {sum, texel});
    }
    // One eighth, for eight taps. It must change with their number, or the picture gets brighter
    // or darker.
    VMGIEmit_Instruction(program, VMGI_OP_MUL, {sum},
                         {sum, VMGIEmit_ImmFloat(program, {0.125f, 0.125f, 0.125f, 0.125f})});
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {output}, {sum});
}

// Two textures with coordinates of their own: the key is looked for in the texture at sampler 1,
// with set 1, while the color comes from sampler 0, with set 0.
void ColorKeyMask(VMGIProgram* program) {
    const VMGIEmitOperand key = VMGIEmit_FloatConstant(program, 0);
    const VMGIEmitOperand epsilon = VMGIEmit_FloatConstant(program, 1);
    const VMGIEmitOperand coordinate = TexCoord(program, 0);
    const VMGIEmitOperand keyCoordinate = TexCoord(program, 1);
    const VMGIEmitOperand output = ColorOutput(program, 0);
    const VMGIEmitOperand source = VMGIEmit_Sampler(program, 0);
    const VMGIEmitOperand keyTexture = VMGIEmit_Sampler(program, 1);
    const VMGIEmitOperand texel = VMGIEmit_AllocTemp(program);
    EmitTex(program, texel, keyCoordinate, keyTexture);
    // Tests the texel of the key texture; the color fetched afterwards has no influence on it.
    StateFFP_EmitColorKeyTest(program, ColorKeyDiscard::Others, texel, key, epsilon);
    EmitTex(program, output, coordinate, source);
}

// ---- Samples ----

enum class Direction { Read, Write };

// The resource is always in slot 0. All four components are declared with the one type, which must
// fit the format of the view that is bound.
VMGIEmitOperand Source(VMGIProgram* program, VMGIResourceDimension dimension, VMGIReturnType type) {
    return VMGIEmit_DeclareResource(program, 0, {dimension, {type, type, type, type}, 0});
}

// Component of the one vector of parameters.
VMGIEmitOperand Parameter(uint8_t swizzle) {
    // An element of a constant buffer has two indices, the buffer and the vector in it, hence the
    // dimension of 2. In the vector, x is the sample to read or the mask of samples to write, and
    // y holds the stencil bits.
    VMGIEmitOperand operand = VMGI_Register(VMGI_FILE_CONSTANT_BUFFER, 0);
    operand.indexDim = 2;
    operand.swizzle = swizzle;
    return operand;
}

// The texel at the pixel's own place, of the first slice or level.
void EmitTexelPosition(VMGIProgram* program, const VMGIEmitOperand& texel,
                       const VMGIEmitOperand& position) {
    // Pixel centers lie at halves, so the conversion to integers gives the texel: 10.5 becomes 10.
    VMGIEmit_Instruction(program, VMGI_OP_F2I, {texel}, {position});
    // The position has depth in z, and w is no texel coordinate either. The load would take them
    // for a slice or level, so both are set to 0.
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGI_Masked(texel, VMGI_MASK_Z | VMGI_MASK_W)},
                         {VMGIEmit_ImmInt(program, {0})});
}

void EmitLoad(VMGIProgram* program, Direction direction, const VMGIEmitOperand& dst,
              const VMGIEmitOperand& texel, const VMGIEmitOperand& source) {
    // A multisampled source needs the number of the sample, from the parameter's x. When writing,
    // the source has one sample per texel and the load takes no number.
    if (direction == Direction::Read) {
        VMGIEmit_Instruction(program, VMGI_OP_LOAD_MS, {dst},
                             {texel, source, Parameter(VMGI_SWIZZLE_XXXX)});
    } else {
        VMGIEmit_Instruction(program, VMGI_OP_LOAD, {dst}, {texel, source});
    }
}

VMGIEmitOperand PixelPosition(VMGIProgram* program) {
    return VMGIEmit_DeclareInput(program, VMGI_SEMANTIC_POSITION, 0, VMGI_INTERPOLATION_LINEAR);
}

void SampleColor(VMGIProgram* program, Direction direction, VMGIResourceDimension dimension,
                 VMGIReturnType type) {
    const VMGIEmitOperand position = PixelPosition(program);
    const VMGIEmitOperand texel = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand source = Source(program, dimension, type);
    const VMGIEmitOperand output = ColorOutput(program, 0);
    VMGIEmit_DeclareConstantBuffer(program, 0, 1);
    EmitTexelPosition(program, texel, position);
    EmitLoad(program, direction, output, texel, source);
    // Limits the draw to the samples in the mask, where bit i stands for sample i. A mask of 4
    // writes sample 2 and leaves the others as they were.
    if (direction == Direction::Write) {
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGIEmit_CoverageMaskOutput(program)},
                             {Parameter(VMGI_SWIZZLE_XXXX)});
    }
}

void SampleDepth(VMGIProgram* program, Direction direction, VMGIResourceDimension dimension) {
    const VMGIEmitOperand position = PixelPosition(program);
    const VMGIEmitOperand depth = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand texel = VMGIEmit_AllocTemp(program);
    // Depth is in the first component of the view; the swizzle spreads it over all four.
    const VMGIEmitOperand source =
        VMGI_Swizzled(Source(program, dimension, VMGI_RETURN_FLOAT), VMGI_SWIZZLE_XXXX);
    // The shader's own depth replaces that of the quad, so where the quad lies in z doesn't affect
    // what is stored.
    const VMGIEmitOperand output = VMGIEmit_DepthOutput(program);
    VMGIEmit_DeclareConstantBuffer(program, 0, 1);
    EmitTexelPosition(program, texel, position);
    EmitLoad(program, direction, depth, texel, source);
    VMGIEmit_Instruction(program, VMGI_OP_MOV, {output}, {VMGI_Swizzled(depth, VMGI_SWIZZLE_XXXX)});
    if (direction == Direction::Write) {
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGIEmit_CoverageMaskOutput(program)},
                             {Parameter(VMGI_SWIZZLE_XYZW)});
    }
}

// No shader writes stencil: it discards pixels without the bits of a mask, and the stencil state of
// the draw sets these bits in the others.
void SampleStencil(VMGIProgram* program, Direction direction, VMGIResourceDimension dimension) {
    const VMGIEmitOperand position = PixelPosition(program);
    const VMGIEmitOperand texel = VMGIEmit_AllocTemp(program);
    VMGIEmitOperand source = Source(program, dimension, VMGI_RETURN_UINT);
    const VMGIEmitOperand stencil = VMGIEmit_AllocTemp(program);
    VMGIEmit_DeclareConstantBuffer(program, 0, direction == Direction::Read ? 1 : 2);
    EmitTexelPosition(program, texel, position);
    if (direction == Direction::Read) {
        // Stencil is in the second component of the view. The AND below reads y, so y has to be
        // filled in either direction.
        source.swizzle = VMGI_SWIZZLE_YYYY;
        EmitLoad(program, direction, stencil, texel, source);
    } else {
        EmitLoad(program, direction, VMGI_Masked(stencil, VMGI_MASK_XY), texel, source);
    }
    // Keeps the bits chosen by the parameter's y, and the result decides about the pixel. With 4
    // there, a stencil of 0x15 leaves 4 and one of 0x11 leaves 0.
    VMGIEmit_Instruction(program, VMGI_OP_AND, {stencil},
                         {Parameter(VMGI_SWIZZLE_YYYY), VMGI_Swizzled(stencil, VMGI_SWIZZLE_YYYY)});
    VMGIEmit_Instruction(program, VMGI_OP_DISCARDC, {},
                         {VMGI_Swizzled(stencil, VMGI_SWIZZLE_XXXX)});
    if (direction == Direction::Write) {
        VMGIEmit_Instruction(program, VMGI_OP_MOV, {VMGIEmit_CoverageMaskOutput(program)},
                             {Parameter(VMGI_SWIZZLE_XXXX)});
    }
}

// The programs from VMGI_SHADER_READ_COLOR on. What is written comes from a plain surface, so its
// form for arrays is the same.
void Samples(VMGIProgram* program, uint32_t shader) {
    // In the order of the color shaders' numbers, which go through these types once for plain
    // surfaces and once more for arrays.
    static constexpr VMGIReturnType types[] = {VMGI_RETURN_SINT, VMGI_RETURN_UINT,
                                               VMGI_RETURN_FLOAT};
    // The shaders that write must be numbered in the same order as those that read, all of them
    // behind. Subtracting this step then gives the matching reader's number, and one chain of
    // comparisons serves both.
    constexpr uint32_t kDirectionStep = VMGI_SHADER_WRITE_COLOR - VMGI_SHADER_READ_COLOR;
    const Direction direction =
        shader >= VMGI_SHADER_WRITE_COLOR ? Direction::Write : Direction::Read;
    if (direction == Direction::Write) {
        shader -= kDirectionStep;
    }
    const auto dimension = [direction](bool array) {
        return direction == Direction::Write ? VMGI_RESOURCE_2D
               : array                       ? VMGI_RESOURCE_2DMS_ARRAY
                                             : VMGI_RESOURCE_2DMS;
    };
    // Goes from the highest numbers down, so color, depth and stencil must be numbered in this
    // order. Depth and stencil have two forms each, the plain one first and the one for arrays
    // after it.
    if (shader >= VMGI_SHADER_READ_STENCIL) {
        SampleStencil(program, direction, dimension(shader != VMGI_SHADER_READ_STENCIL));
    } else if (shader >= VMGI_SHADER_READ_DEPTH) {
        SampleDepth(program, direction, dimension(shader != VMGI_SHADER_READ_DEPTH));
    } else {
        // Form 4, for example, is past the three types and so is an array, and 4 % 3 = 1 picks
        // UINT.
        const uint32_t form = shader - VMGI_SHADER_READ_COLOR;
        SampleColor(program, direction, dimension(form >= std::size(types)),
                    types[form % std::size(types)]);
    }
}

}  // namespace

VMGITokens VMGIShaders_PixelShader(uint32_t shader) {
    // Samples has no upper limit of its own and would take a number past the end for a stencil
    // shader.
    VERIFY(shader < VMGI_SHADER_COUNT);
    VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
    switch (shader) {
        case VMGI_SHADER_CLEAR:
            Clear(program.get());
            break;
        case VMGI_SHADER_COPY_2D:
            Copy(program.get(), VMGI_RESOURCE_2D);
            break;
        case VMGI_SHADER_COPY_CUBE:
            Copy(program.get(), VMGI_RESOURCE_CUBE);
            break;
        case VMGI_SHADER_PALETTE:
            Palette(program.get());
            break;
        case VMGI_SHADER_FILTER8:
            Filter8(program.get());
            break;
        case VMGI_SHADER_COLOR_KEY_MASK:
            ColorKeyMask(program.get());
            break;
        // Takes every number without a case. A new shader numbered before VMGI_SHADER_READ_COLOR
        // needs its own case, or the unsigned subtraction in Samples wraps around.
        default:
            Samples(program.get(), shader);
            break;
    }
    return Finish(std::move(program));
}

// Copies three attributes without a transform, so positions must already be in clip space. The
// generic outputs 0 and 1 are the sets that TexCoord reads.
VMGITokens VMGIShaders_PassThroughVS() {
    static constexpr struct {
        VMGISemantic semantic;
        uint32_t index;
    } attributes[] = {
        {VMGI_SEMANTIC_POSITION, 0}, {VMGI_SEMANTIC_GENERIC, 0}, {VMGI_SEMANTIC_GENERIC, 1}};
    VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_VERTEX);
    for (uint32_t reg = 0; reg < std::size(attributes); reg++) {
        // The place in the table is also the input register, so reordering the attributes means
        // changing VMGIShaders_PassThroughLayout too.
        const auto& [semantic, index] = attributes[reg];
        VMGIEmit_Instruction(program.get(), VMGI_OP_MOV,
                             {VMGIEmit_DeclareOutput(program.get(), semantic, index)},
                             {VMGIEmit_DeclareInputRegister(program.get(), reg, semantic, index)});
    }
    return Finish(std::move(program));
}

// Each element is four floats of 4 bytes, so the offsets go up by 16 and a vertex takes 48 bytes.
// The last numbers match the input registers of VMGIShaders_PassThroughVS: position, then the two
// sets of coordinates.
std::array<VMGIShaderElement, 3> VMGIShaders_PassThroughLayout() {
    return {{{0, SVGA3D_R32G32B32A32_FLOAT, 0},
             {16, SVGA3D_R32G32B32A32_FLOAT, 1},
             {32, SVGA3D_R32G32B32A32_FLOAT, 2}}};
}
