/*
 * Builds the vertex program that does the fixed pipeline's transform, lighting, fog and point size
 * for one key. StateFFP_EmitVertexProgram declares the vertex elements first, which fills the
 * input slots of the context; the later steps test those slots with IsSet to choose their source,
 * so the declaring can't move down. Position, colours, fog and point size follow, then the texture
 * coordinates and the END. Eye and clip position, eye normal, view vector and reflection are
 * emitted on first request and stay in temporaries held by the context, so a later step reads the
 * register instead of emitting the work again.
 */
#include "mks/lib/stateFFP/stateFFPTransVS.h"

#include <array>

#include "lib/svga/svga3dNames.h"
#include "mks/lib/stateFFP/stateFFPPixelOps.h"
#include "mks/lib/stateFFP/stateFFPVertexInt.h"
#include "mks/lib/vmgi/vmgiReader.h"

namespace {

using Context = StateFFPVertexContext;
using MatrixIds = std::array<uint32_t, 4>;

// Blend indexes these with 0 to vertexBlend, so four entries allow a vertexBlend of at most 3.
constexpr MatrixIds worldMatrices = {MATRIX_WORLD, MATRIX_WORLD1, MATRIX_WORLD2, MATRIX_WORLD3};
constexpr MatrixIds normalMatrices = {MATRIX_NORMAL, MATRIX_NORMAL1, MATRIX_NORMAL2,
                                      MATRIX_NORMAL3};

// How many components packed texture coordinates count as: the key knows only those of floats.
constexpr uint32_t kPackedComponents = 2;

constexpr auto Emit = StateFFPVertexEmit;
constexpr auto Replicate = StateFFPVertexReplicate;
constexpr auto IsSet = StateFFPVertexIsSet;

// ---- Transforms ----

enum class Rows { Three, Four };  // three leave w as it is

// Sums the matrix's vectors, each scaled by one component of `src`: x * m0 + y * m1 + z * m2, and
// + w * m3 for four rows. The partial sums stay in a temporary and `dst` is written only by the
// last MAD, when `src` has been read, so both may be the same register. Either form takes four
// instructions, as three rows need a MOV for w.
void Transform(Context* context, uint32_t matrix, Rows rows, const VMGIEmitOperand& dst,
               const VMGIEmitOperand& src) {
    VMGIProgram* program = context->program;
    const uint32_t last = rows == Rows::Four ? 3 : 2;
    const uint8_t mask = rows == Rows::Four ? VMGI_MASK_XYZW : VMGI_MASK_XYZ;
    const VMGIEmitOperand sum = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand maskedSum = VMGI_Masked(sum, mask);
    Emit(context, VMGI_OP_MUL, maskedSum,
         {Replicate(src, 0), VMGIEmit_StateRefKind2(program, matrix, 0)});
    // With Rows::Four, i = 1 and 2 add to the temporary and i = 3 writes `dst`; with Rows::Three,
    // i = 2 is already the last.
    for (uint32_t i = 1; i <= last; i++) {
        Emit(context, VMGI_OP_MAD, i == last ? VMGI_Masked(dst, mask) : maskedSum,
             {Replicate(src, i), VMGIEmit_StateRefKind2(program, matrix, i), sum});
    }
    if (rows == Rows::Three) {
        Emit(context, VMGI_OP_MOV, VMGI_Masked(dst, VMGI_MASK_W), {src});
    }
    VMGIEmit_FreeTemp(program, sum);
}

// A vertex with n weights has n + 1 matrices. The last one gets what the weights leave of 1.
void Blend(Context* context, const MatrixIds& matrices, Rows rows, const VMGIEmitOperand& dst,
           const VMGIEmitOperand& src) {
    // `dst` must not be the register of `src`: the first Transform fills `dst`, and `src` is read
    // again for each further matrix.
    const uint32_t weights = context->key->vertexBlend;
    Transform(context, matrices[0], rows, dst, src);
    if (weights == 0) {
        return;
    }
    VMGIProgram* program = context->program;
    const VMGIEmitOperand& in = context->blendWeightIn;
    const VMGIEmitOperand next = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand rest = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand restX = VMGI_Masked(rest, VMGI_MASK_X);
    Emit(context, VMGI_OP_MUL, dst, {dst, Replicate(in, 0)});
    // `rest` starts as 1 - weight 0 and loses each further weight that is read. With two weights
    // of 0.5 and 0.3, it goes from 0.5 to 0.2, and matrix 2 gets 0.2.
    Emit(context, VMGI_OP_ADD, restX,
         {StateFFPVertexLiteral(context, 1), VMGI_Negated(Replicate(in, 0))});
    for (uint32_t i = 1; i <= weights; i++) {
        Transform(context, matrices[i], rows, next, src);
        if (i < weights) {
            Emit(context, VMGI_OP_ADD, restX, {rest, VMGI_Negated(Replicate(in, i))});
        }
        // The last matrix takes `rest`, since the vertex has no weight for it. The factors thus
        // add up to 1, which also keeps a w that Rows::Three copied from the source as it was.
        Emit(context, VMGI_OP_MAD, dst,
             {next, i < weights ? Replicate(in, i) : Replicate(rest, 0), dst});
    }
    VMGIEmit_FreeTemp(program, rest);
    VMGIEmit_FreeTemp(program, next);
}

// ---- Elements ----

VMGIEmitOperand* InputSlot(Context* context, const StateFFPElement& element) {
    // Null means that the pipeline doesn't use the element. Texture coordinates and colours have a
    // slot per index; the other usages have one slot and accept index 0 only, so a second position
    // or normal gives null too.
    const uint32_t index = element.usageIndex;
    if (element.usage == STATEFFP_USAGE_TEXCOORD) {
        return index < STATEFFP_TEXTURE_STAGES ? &context->texCoordIn[index] : nullptr;
    }
    if (element.usage == STATEFFP_USAGE_COLOR) {
        return index < context->colorIn.size() ? &context->colorIn[index] : nullptr;
    }
    if (index != 0) {
        return nullptr;
    }
    switch (element.usage) {
        case STATEFFP_USAGE_POSITION_T:
            return &context->positionTIn;
        case STATEFFP_USAGE_POSITION:
            return &context->positionIn;
        case STATEFFP_USAGE_NORMAL:
            return &context->normalIn;
        case STATEFFP_USAGE_BLEND_WEIGHT:
            return &context->blendWeightIn;
        case STATEFFP_USAGE_FOG:
            return &context->fogIn;
        case STATEFFP_USAGE_POINT_SIZE:
            return &context->pointSizeIn;
        default:
            return nullptr;
    }
}

// Each element has the input register of its number. What the pipeline has no use for is handed on.
void DeclareElements(Context* context) {
    // The default also stands for coordinates that the vertex doesn't have, and for elements whose
    // component count is 0.
    context->texCoordComponents.fill(kPackedComponents);
    for (uint32_t i = 0; i < context->key->declCount; i++) {
        // The register number is the element's place in the key, not its usage. If two elements
        // map to the same slot, the later one replaces the earlier.
        const StateFFPElement& element = context->key->elements[i];
        const VMGISemanticName name = VMGI_SemanticFromDeclUsage(element.usage, element.usageIndex);
        const VMGIEmitOperand input =
            VMGIEmit_DeclareInputRegister(context->program, i, name.semantic, name.index);
        VMGIEmitOperand* slot = InputSlot(context, element);
        if (slot == nullptr) {
            Emit(context, VMGI_OP_MOV,
                 VMGIEmit_DeclareOutput(context->program, name.semantic, name.index), {input});
            continue;
        }
        *slot = input;
        // A coordinate of three floats stores 3 here; a count of 0 leaves the 2 from above.
        // InputSlot has already checked that usageIndex is within the array.
        if (element.usage == STATEFFP_USAGE_TEXCOORD && element.components != 0) {
            context->texCoordComponents[element.usageIndex] = element.components;
        }
    }
}

// ---- The steps ----

// From a place in the window back to clip space.
void EmitTransformedPosition(Context* context, const VMGIEmitOperand& dst) {
    VMGIProgram* program = context->program;
    const VMGIEmitOperand& in = context->positionTIn;
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand w = Replicate(temp, 3);
    const VMGIEmitOperand screen = VMGIEmit_StateRef(program, DERIVED_SCREEN_INV);
    // The w of a transformed position is 1/w, so its reciprocal is the clip space w by which the
    // other components get multiplied.
    Emit(context, VMGI_OP_RCP, VMGI_Masked(temp, VMGI_MASK_W), {Replicate(in, 3)});
    // Scale in xy and offset in zw of the same constant take the window's x and y to the range
    // they have after the division by w.
    Emit(context, VMGI_OP_MAD, VMGI_Masked(temp, VMGI_MASK_XY),
         {in, screen, VMGI_Swizzled(screen, VMGI_Swizzle(2, 3, 2, 3))});
    // Multiplying by w cancels the later perspective division. An input w of 0.5 gives w = 2; an x
    // of 0.25 is written as 0.5 and a z of 0.5 as 1, and dividing by 2 brings back 0.25 and 0.5.
    Emit(context, VMGI_OP_MUL, VMGI_Masked(dst, VMGI_MASK_XY), {temp, w});
    Emit(context, VMGI_OP_MUL, VMGI_Masked(dst, VMGI_MASK_Z), {in, w});
    Emit(context, VMGI_OP_MOV, VMGI_Masked(dst, VMGI_MASK_W), {temp});
    VMGIEmit_FreeTemp(program, temp);
}

// A transformed position wins if the vertex has both kinds. Without clip planes the output is
// written directly, which works because neither branch reads `target` back.
void EmitPosition(Context* context, const VMGIEmitOperand& output) {
    const uint32_t planes = context->key->clipPlaneMask;
    // An output can't be read for the distances.
    const VMGIEmitOperand target = planes != 0 ? VMGIEmit_AllocTemp(context->program) : output;
    if (IsSet(context->positionTIn)) {
        EmitTransformedPosition(context, target);
    } else {
        Emit(context, VMGI_OP_MOV, target, {StateFFPVertexPosition(context, StateFFPSpace::Clip)});
    }
    if (planes != 0) {
        Emit(context, VMGI_OP_MOV, output, {target});
        VMGIEmit_ClipDistances(context->program, planes, target);
        VMGIEmit_FreeTemp(context->program, target);
    }
}

// A material's colour can come from the vertex: 1 is the diffuse one, 2 the specular one.
VMGIEmitOperand MaterialColor(Context* context, uint32_t source, StateRefDerived material) {
    // Falls back to the material if the key names a vertex colour that the vertex lacks. Source 1
    // reads colorIn[0] and source 2 reads colorIn[1]; other values mean the material.
    if ((source == 1 || source == 2) && IsSet(context->colorIn[source - 1])) {
        return context->colorIn[source - 1];
    }
    return VMGIEmit_StateRef(context->program, material);
}

// The counts are running ends, not sizes, and lights must be sorted by type to match. With 2, 3
// and 5, lights 0 and 1 are point lights, 2 is a spot light, and 3 and 4 are directional.
void EmitLights(Context* context) {
    const StateFFPVertexKey& key = *context->key;
    uint32_t ordinal = 0;
    for (; ordinal < key.pointLightCount; ordinal++) {
        StateFFPVertexLight(context, SVGA3D_LIGHTTYPE_POINT, ordinal);
    }
    for (; ordinal < key.pointSpotLightCount; ordinal++) {
        StateFFPVertexLight(context, SVGA3D_LIGHTTYPE_SPOT2, ordinal);
    }
    for (; ordinal < key.lightCount; ordinal++) {
        StateFFPVertexLight(context, SVGA3D_LIGHTTYPE_DIRECTIONAL, ordinal);
    }
}

void EmitLitColors(Context* context, const std::array<VMGIEmitOperand, 2>& outputs) {
    VMGIProgram* program = context->program;
    const StateFFPVertexKey& key = *context->key;
    const auto xyz = [](const VMGIEmitOperand& operand) {
        return VMGI_Masked(operand, VMGI_MASK_XYZ);
    };
    const auto alpha = [](const VMGIEmitOperand& operand) {
        return VMGI_Saturated(VMGI_Masked(operand, VMGI_MASK_W));
    };
    // The sums sit in the context because StateFFPVertexLight is handed nothing else to reach them
    // through. They must be set before the first light: ambient starts from the global ambient
    // colour, the other two from 0.
    VMGIEmitOperand* sums[] = {&context->ambientSum, &context->diffuseSum, &context->specularSum};
    for (VMGIEmitOperand* sum : sums) {
        *sum = VMGIEmit_AllocTemp(program);
        Emit(context, VMGI_OP_MOV, xyz(*sum),
             {sum == sums[0] ? VMGIEmit_StateRef(program, DERIVED_AMBIENT)
                             : StateFFPVertexLiteral(context, 0)});
    }
    // Without a normal no light is emitted. The diffuse and specular sums stay 0, so the first
    // colour is ambient plus emissive and the second is black.
    if (IsSet(context->normalIn)) {
        EmitLights(context);
    }

    const VMGIEmitOperand diffuse =
        MaterialColor(context, key.diffuseSource, DERIVED_MATERIAL_DIFFUSE);
    const VMGIEmitOperand specular =
        MaterialColor(context, key.specularSource, DERIVED_MATERIAL_SPECULAR);
    Emit(
        context, VMGI_OP_MUL, xyz(context->ambientSum),
        {MaterialColor(context, key.ambientSource, DERIVED_MATERIAL_AMBIENT), context->ambientSum});
    Emit(context, VMGI_OP_MAD, xyz(context->diffuseSum),
         {diffuse, context->diffuseSum,
          MaterialColor(context, key.emissiveSource, DERIVED_MATERIAL_EMISSIVE)});
    // Clamping waits until the terms are added: 0.7 of ambient and 0.6 of diffuse make 1.3,
    // written as 1.
    Emit(context, VMGI_OP_ADD, VMGI_Saturated(xyz(outputs[0])),
         {context->ambientSum, context->diffuseSum});
    // Lights don't touch alpha. It comes straight from the diffuse colour here and from the
    // specular colour for the second output, whichever source the key chose for them.
    Emit(context, VMGI_OP_MOV, alpha(outputs[0]), {diffuse});
    Emit(context, VMGI_OP_MUL, VMGI_Saturated(xyz(outputs[1])), {specular, context->specularSum});
    Emit(context, VMGI_OP_MOV, alpha(outputs[1]), {specular});

    for (VMGIEmitOperand* slot :
         {&context->ambientSum, &context->diffuseSum, &context->specularSum}) {
        StateFFPVertexReleaseSlot(context, slot);
    }
}

// Transformed vertices are never lit, even if the key asks for lighting; their colours are passed
// through. A missing diffuse colour becomes white and a missing specular one black.
void EmitColors(Context* context, const std::array<VMGIEmitOperand, 2>& outputs) {
    if (context->key->lighting != 0 && !IsSet(context->positionTIn)) {
        EmitLitColors(context, outputs);
        return;
    }
    for (size_t i = 0; i < outputs.size(); i++) {  // white and black
        const VMGIEmitOperand& in = context->colorIn[i];
        Emit(context, VMGI_OP_MOV, outputs[i],
             {IsSet(in) ? in : StateFFPVertexLiteral(context, i == 0 ? 1.0f : 0.0f)});
    }
}

// A depth if the pixel program computes the fog, else the finished factor.
void EmitFog(Context* context) {
    const StateFFPVertexKey& key = *context->key;
    const VMGIEmitOperand fog =
        VMGI_Masked(VMGIEmit_DeclareOutput(context->program, VMGI_SEMANTIC_FOG, 0), VMGI_MASK_X);
    const VMGIEmitOperand& specular = context->colorIn[1];
    const bool transformed = IsSet(context->positionTIn);
    // The component that holds the depth: 3 is w, 2 is z.
    const unsigned depth = key.shared.fogFromW != 0 ? 3 : 2;
    if (key.shared.pixelFogFunc != STATEFFP_FOG_NONE) {
        if (transformed) {
            Emit(context, VMGI_OP_MOV, VMGI_Saturated(fog),
                 {Replicate(context->positionTIn, depth)});
        } else {
            // The depth from w is handed on as 1/w, to agree with transformed positions, whose w
            // is a reciprocal already. A clip space w of 4 gives 0.25 on both paths.
            Emit(context, key.shared.fogFromW != 0 ? VMGI_OP_RCP : VMGI_OP_MOV, fog,
                 {Replicate(StateFFPVertexPosition(context, StateFFPSpace::Clip), depth)});
        }
    } else if (key.vertexFogFunc != STATEFFP_FOG_NONE && !transformed) {
        // Uses the eye space position, which costs a second transform the first time it is asked
        // for, apart from the one to clip space.
        StateFFP_EmitFogFactor(context->program, static_cast<StateFFPFogFunc>(key.vertexFogFunc),
                               FogDistance::Z, fog,
                               StateFFPVertexPosition(context, StateFFPSpace::Eye));
    } else if (key.vertexFogFunc == STATEFFP_FOG_NONE && IsSet(context->fogIn)) {
        Emit(context, VMGI_OP_MOV, VMGI_Saturated(fog), {Replicate(context->fogIn, 0)});
    } else {
        // The factor is the specular alpha if the vertex has that colour, else 0. Transformed
        // vertices with a vertex fog function end here as well, since there is no eye position to
        // compute from.
        Emit(context, VMGI_OP_MOV, fog,
             {IsSet(specular) ? Replicate(specular, 3) : StateFFPVertexLiteral(context, 0)});
    }
}

// Writes the size, clamped to the range of the state. The scaling by distance needs an
// untransformed position; without one the plain size is clamped.
void EmitPointSize(Context* context) {
    VMGIProgram* program = context->program;
    const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand x = VMGI_Masked(temp, VMGI_MASK_X);
    const VMGIEmitOperand value = Replicate(temp, 0);
    VMGIEmitOperand size = IsSet(context->pointSizeIn)
                               ? context->pointSizeIn
                               : VMGIEmit_StateRef(program, DERIVED_POINT_SIZE);
    if (context->key->pointScale != 0 && IsSet(context->positionIn)) {
        // size * height / sqrt(a + b * d + c * d * d)
        const VMGIEmitOperand eye = StateFFPVertexPosition(context, StateFFPSpace::Eye);
        const VMGIEmitOperand scale = VMGIEmit_StateRef(program, DERIVED_POINT_SCALE);
        // x becomes d * d and then y becomes 1 / d, the two inputs that DST expects.
        Emit(context, VMGI_OP_DP3, x, {eye, eye});
        Emit(context, VMGI_OP_RSQ, VMGI_Masked(temp, VMGI_MASK_Y), {value});
        // DST gives (1, d, d * d, 1 / d), so one DP3 with the scale's xyz yields a + b * d + c * d
        // * d. For d = 4, the inputs 16 and 0.25 become (1, 4, 16, 0.25).
        Emit(context, VMGI_OP_DST, temp, {value, Replicate(temp, 1)});
        Emit(context, VMGI_OP_DP3, x, {temp, scale});
        // The reciprocal root replaces the division in the formula: a sum of 16 gives 0.25, and a
        // size of 8 becomes 2 before the factor in the scale's w is applied.
        Emit(context, VMGI_OP_RSQ, x, {value});
        Emit(context, VMGI_OP_MUL, x, {temp, size});
        Emit(context, VMGI_OP_MUL, x, {temp, Replicate(scale, 3)});
        size = temp;
    }
    const VMGIEmitOperand range = VMGIEmit_StateRef(program, DERIVED_POINT_SIZE_MINMAX);
    Emit(context, VMGI_OP_MAX, x, {Replicate(size, 0), Replicate(range, 0)});
    // The upper limit is applied last, so it wins if the two limits cross.
    Emit(context, VMGI_OP_MIN, VMGIEmit_DeclareOutput(program, VMGI_SEMANTIC_POINT_SIZE, 0),
         {value, Replicate(range, 1)});
    VMGIEmit_FreeTemp(program, temp);
}

}  // namespace

// Clearing the slot matters as much as freeing the temporary: a slot that still looked set would
// hand out a register that may have been given to something else. An empty slot is left alone.
void StateFFPVertexReleaseSlot(StateFFPVertexContext* context, VMGIEmitOperand* slot) {
    if (IsSet(*slot)) {
        VMGIEmit_FreeTemp(context->program, *slot);
        *slot = {};
    }
}

// Returns the cached register, so callers must not write to it. The vertex needs an untransformed
// position, which isn't checked here; callers test for it first.
VMGIEmitOperand StateFFPVertexPosition(StateFFPVertexContext* context, StateFFPSpace space) {
    const bool eye = space == StateFFPSpace::Eye;
    VMGIEmitOperand* slot = eye ? &context->eyePosition : &context->clipPosition;
    if (IsSet(*slot)) {
        return *slot;
    }
    *slot = VMGIEmit_AllocTemp(context->program);
    if (context->key->vertexBlend == 0) {
        Transform(context, eye ? MATRIX_WV : MATRIX_WVP, Rows::Four, *slot, context->positionIn);
        return *slot;
    }
    // Blending needs the world matrices apart, so the blended world position is taken on by the
    // view or view-projection matrix. It isn't cached: asking for both spaces emits the blend
    // twice.
    const VMGIEmitOperand world = VMGIEmit_AllocTemp(context->program);
    Blend(context, worldMatrices, Rows::Four, world, context->positionIn);
    Transform(context, eye ? MATRIX_VIEW : MATRIX_VP, Rows::Four, *slot, world);
    VMGIEmit_FreeTemp(context->program, world);
    return *slot;
}

// Without a normal, gives the constant (0, 0, 1) and leaves the slot empty. Only xyz is meaningful
// to the caller.
VMGIEmitOperand StateFFPVertexEyeNormal(StateFFPVertexContext* context) {
    if (!IsSet(context->normalIn)) {
        return VMGIEmit_ImmFloat(context->program, {0.0f, 0.0f, 1.0f, 0.0f});
    }
    VMGIEmitOperand* normal = &context->eyeNormal;
    if (!IsSet(*normal)) {
        *normal = VMGIEmit_AllocTemp(context->program);
        Blend(context, normalMatrices, Rows::Three, *normal, context->normalIn);
        if (context->key->normalizeNormals != 0) {
            // w serves as scratch space, which saves a temporary, and ends up as 1 / length. For
            // (3, 0, 4) it holds 25, then 0.2, and xyz becomes (0.6, 0, 0.8).
            const VMGIEmitOperand w = VMGI_Masked(*normal, VMGI_MASK_W);
            Emit(context, VMGI_OP_DP3, w, {*normal, *normal});
            Emit(context, VMGI_OP_RSQ, w, {Replicate(*normal, 3)});
            Emit(context, VMGI_OP_MUL, VMGI_Masked(*normal, VMGI_MASK_XYZ),
                 {*normal, Replicate(*normal, 3)});
        }
    }
    return *normal;
}

// The unit vector from the vertex to the viewer, who is at the origin of eye space. Without a
// local viewer it is the same constant for all vertices.
VMGIEmitOperand StateFFPVertexViewVector(StateFFPVertexContext* context) {
    if (context->key->localViewer == 0) {
        return VMGIEmit_ImmFloat(context->program, {0.0f, 0.0f, -1.0f, 0.0f});
    }
    VMGIEmitOperand* view = &context->viewVector;
    if (!IsSet(*view)) {
        *view = VMGIEmit_AllocTemp(context->program);
        const VMGIEmitOperand w = VMGI_Masked(*view, VMGI_MASK_W);
        const VMGIEmitOperand position = StateFFPVertexPosition(context, StateFFPSpace::Eye);
        Emit(context, VMGI_OP_DP3, w, {position, position});
        Emit(context, VMGI_OP_RSQ, w, {Replicate(*view, 3)});
        // The negation turns the direction back to the viewer. A position of (0, 0, 5) has 1 /
        // length = 0.2 and gives (0, 0, -1), the same as the constant above.
        Emit(context, VMGI_OP_MUL, VMGI_Masked(*view, VMGI_MASK_XYZ),
             {position, VMGI_Negated(Replicate(*view, 3))});
    }
    return *view;
}

VMGIEmitOperand StateFFPVertexReflection(StateFFPVertexContext* context) {
    VMGIEmitOperand* reflection = &context->reflectionVector;
    if (!IsSet(*reflection)) {
        // 2 (N * V) N - V
        const VMGIEmitOperand normal = StateFFPVertexEyeNormal(context);
        const VMGIEmitOperand view = StateFFPVertexViewVector(context);
        *reflection = VMGIEmit_AllocTemp(context->program);
        const VMGIEmitOperand x = VMGI_Masked(*reflection, VMGI_MASK_X);
        // Builds 2 (N * V) in x, then uses it as the factor of the MAD, which overwrites x itself.
        // For N = (0, 1, 0) and V = (0, 0.6, -0.8), x is 0.6, then 1.2, and the result is (0, 0.6,
        // 0.8).
        Emit(context, VMGI_OP_DP3, x, {view, normal});
        Emit(context, VMGI_OP_ADD, x, {*reflection, *reflection});
        Emit(context, VMGI_OP_MAD, VMGI_Masked(*reflection, VMGI_MASK_XYZ),
             {Replicate(*reflection, 0), normal, VMGI_Negated(view)});
        Emit(context, VMGI_OP_MOV, VMGI_Masked(*reflection, VMGI_MASK_W),
             {StateFFPVertexLiteral(context, 1)});
    }
    return *reflection;
}

// On false, the program already holds declarations and perhaps moves but no END, so the caller
// can't use it.
bool StateFFP_EmitVertexProgram(VMGIProgram* program, const StateFFPVertexKey& key) {
    StateFFPVertexContext context{};
    context.program = program;
    context.key = &key;
    const VMGIEmitOperand position = VMGIEmit_DeclareOutput(program, VMGI_SEMANTIC_POSITION, 0);
    const std::array<VMGIEmitOperand, 2> colors = {
        VMGIEmit_DeclareOutput(program, VMGI_SEMANTIC_COLOR, 0),
        VMGIEmit_DeclareOutput(program, VMGI_SEMANTIC_COLOR, 1)};
    DeclareElements(&context);
    // A transformed position is enough by itself. Otherwise the untransformed one is required, and
    // with blending the weights too, because Blend reads them without a test.
    if (!IsSet(context.positionTIn) &&
        (!IsSet(context.positionIn) || (key.vertexBlend != 0 && !IsSet(context.blendWeightIn)))) {
        return false;
    }

    EmitPosition(&context, position);
    EmitColors(&context, colors);
    // Fog and point size outputs are declared inside these steps, so a program that needs neither
    // doesn't have them.
    if (key.shared.fog != 0) {
        EmitFog(&context);
    }
    if (key.pointScale != 0 || IsSet(context.pointSizeIn)) {
        EmitPointSize(&context);
    }
    StateFFPVertexTexCoords(&context);
    VMGIEmit_Instruction(program, VMGI_OP_END, {}, {});
    return true;
}
