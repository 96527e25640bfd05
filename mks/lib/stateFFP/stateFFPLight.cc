// A light of the fixed pipeline, at the vertex.
#include "lib/svga/svga3dNames.h"
#include "mks/lib/stateFFP/stateFFPVertexInt.h"

namespace {

// Emits the instructions that add one light's share to the context's ambient, diffuse and specular
// sums. The vector, attenuation and spot factor are emitted at their first use and kept in
// temporaries for the later ones; Emit releases them at the end, so an object is good for one
// Emit.
class Light {
  public:
    Light(StateFFPVertexContext* context, uint32_t type, uint32_t ordinal)
        : context_(context), type_(type), ordinal_(ordinal) {}
    void Emit();

  private:
    VMGIEmitOperand Value(StateRefLight id) {
        return VMGIEmit_StateRefKind3(context_->program, id, ordinal_);
    }
    void Op(VMGIOpcode opcode, const VMGIEmitOperand& dst,
            std::initializer_list<VMGIEmitOperand> src) {
        StateFFPVertexEmit(context_, opcode, dst, src);
    }
    VMGIEmitOperand Vector();
    void ComputeAttenuation();
    void ComputeSpot();
    void Attenuate(const VMGIEmitOperand& dst);

    StateFFPVertexContext* context_;
    uint32_t type_;
    uint32_t ordinal_;
    // For this light only.
    VMGIEmitOperand vector_;       // towards the light; in w the reciprocal distance
    VMGIEmitOperand attenuation_;  // in x; 0 beyond the range
    VMGIEmitOperand spot_;         // in x
};

constexpr uint8_t kX = VMGI_MASK_X;
constexpr uint8_t kY = VMGI_MASK_Y;
constexpr uint8_t kZ = VMGI_MASK_Z;
constexpr uint8_t kW = VMGI_MASK_W;

VMGIEmitOperand Light::Vector() {
    // The direction comes straight from the state, without a distance in w. That is enough, as
    // Attenuate leaves directional lights alone.
    if (type_ == SVGA3D_LIGHTTYPE_DIRECTIONAL) {
        return Value(LIGHT_EYEDIR);
    }
    if (!StateFFPVertexIsSet(vector_)) {
        vector_ = VMGIEmit_AllocTemp(context_->program);
        const VMGIEmitOperand position = StateFFPVertexPosition(context_, StateFFPSpace::Eye);
        const VMGIEmitOperand length = StateFFPVertexReplicate(vector_, 3);
        Op(VMGI_OP_ADD, VMGI_Masked(vector_, VMGI_MASK_XYZ),
           {Value(LIGHT_EYEPOS), VMGI_Negated(position)});
        // The vector's own w serves as scratch space. A difference of (0, 3, 4) puts 25 in w, then
        // 1 / 5 = 0.2, and the last step scales xyz to (0, 0.6, 0.8). Its mask keeps the 0.2 in w,
        // from which ComputeAttenuation gets the distance.
        Op(VMGI_OP_DP3, VMGI_Masked(vector_, kW), {vector_, vector_});
        Op(VMGI_OP_RSQ, VMGI_Masked(vector_, kW), {length});
        Op(VMGI_OP_MUL, VMGI_Masked(vector_, VMGI_MASK_XYZ), {length, vector_});
    }
    return vector_;
}

// 1 / (constant + linear * d + quadratic * d * d)
void Light::ComputeAttenuation() {
    attenuation_ = VMGIEmit_AllocTemp(context_->program);
    const VMGIEmitOperand& a = attenuation_;
    const VMGIEmitOperand terms = Value(LIGHT_ATTENUATION);
    const VMGIEmitOperand x = StateFFPVertexReplicate(a, 0);
    const VMGIEmitOperand distance = StateFFPVertexReplicate(a, 1);
    // The reciprocal of w in the vector is the distance d again. The two MADs then build the sum
    // as (quadratic * d + linear) * d + constant. With terms of 1, 0.5 and 0.25 and d = 2, x
    // becomes 1, then 3, then 1 / 3.
    Op(VMGI_OP_RCP, VMGI_Masked(a, kY), {StateFFPVertexReplicate(Vector(), 3)});
    Op(VMGI_OP_MAD, VMGI_Masked(a, kX),
       {StateFFPVertexReplicate(terms, 2), distance, StateFFPVertexReplicate(terms, 1)});
    Op(VMGI_OP_MAD, VMGI_Masked(a, kX), {x, distance, StateFFPVertexReplicate(terms, 0)});
    Op(VMGI_OP_RCP, VMGI_Masked(a, kX), {x});
    // The range is in w of the terms. z becomes 1 below it and 0 from it on, so the product cuts
    // the light off at the range itself.
    Op(VMGI_OP_SLT, VMGI_Masked(a, kZ), {distance, StateFFPVertexReplicate(terms, 3)});
    Op(VMGI_OP_MUL, VMGI_Masked(a, kX), {x, StateFFPVertexReplicate(a, 2)});
}

// Falls from 1 at the inner cone to 0 at the outer one.
void Light::ComputeSpot() {
    spot_ = VMGIEmit_AllocTemp(context_->program);
    const VMGIEmitOperand x = VMGI_Masked(spot_, kX);
    const VMGIEmitOperand cone = Value(LIGHT_SPOT_PARAMS);
    const VMGIEmitOperand axis = Value(LIGHT_EYEDIR);
    // The cosine of the angle to the axis is shifted, scaled and raised to a power. With cone
    // values of -0.5, 2.5 and 2, a cosine of 0.5 gives 0 and one of 0.9 gives 1; 0.7 gives 0.5
    // and, after the power, 0.25. Saturating before POW keeps its base from being negative outside
    // the cone.
    Op(VMGI_OP_DP3, x, {Vector(), axis});
    Op(VMGI_OP_ADD, x, {spot_, StateFFPVertexReplicate(cone, 0)});
    Op(VMGI_OP_MUL, VMGI_Saturated(x), {spot_, StateFFPVertexReplicate(cone, 1)});
    Op(VMGI_OP_POW, x, {spot_, StateFFPVertexReplicate(cone, 2)});
}

// Scales dst in place, so it must already hold a value; its mask decides which components change.
void Light::Attenuate(const VMGIEmitOperand& dst) {
    if (type_ == SVGA3D_LIGHTTYPE_DIRECTIONAL) {
        return;
    }
    if (!StateFFPVertexIsSet(attenuation_)) {
        ComputeAttenuation();
    }
    Op(VMGI_OP_MUL, dst, {dst, StateFFPVertexReplicate(attenuation_, 0)});
    if (type_ == SVGA3D_LIGHTTYPE_SPOT2) {
        if (!StateFFPVertexIsSet(spot_)) {
            ComputeSpot();
        }
        Op(VMGI_OP_MUL, dst, {dst, StateFFPVertexReplicate(spot_, 0)});
    }
}

void Light::Emit() {
    VMGIProgram* program = context_->program;
    const VMGIEmitOperand zero = StateFFPVertexLiteral(context_, 0);

    VMGIEmitOperand diffuse = VMGIEmit_AllocTemp(program);  // x: N * L; y: the same from 0 on
    Op(VMGI_OP_DP3, VMGI_Masked(diffuse, kX), {Vector(), StateFFPVertexEyeNormal(context_)});
    // Only y is clamped and attenuated. x keeps its sign for the CMP further down: an N * L of 0.3
    // keeps the highlight, one of 0 or -0.3 replaces it with 0.
    Op(VMGI_OP_MAX, VMGI_Masked(diffuse, kY), {StateFFPVertexReplicate(diffuse, 0), zero});
    Attenuate(VMGI_Masked(diffuse, kY));
    VMGIEmitOperand ambient = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand ambientXyz = VMGI_Masked(ambient, VMGI_MASK_XYZ);
    // The state's colour is copied first because Attenuate writes to its operand.
    Op(VMGI_OP_MOV, ambientXyz, {Value(LIGHT_AMBIENT)});
    Attenuate(ambientXyz);
    Op(VMGI_OP_ADD, VMGI_Masked(context_->ambientSum, VMGI_MASK_XYZ),
       {context_->ambientSum, ambient});
    Op(VMGI_OP_MAD, VMGI_Masked(context_->diffuseSum, VMGI_MASK_XYZ),
       {StateFFPVertexReplicate(diffuse, 1), Value(LIGHT_DIFFUSE), context_->diffuseSum});
    StateFFPVertexReleaseSlot(context_, &ambient);

    VMGIEmitOperand half = VMGIEmit_AllocTemp(program);
    const VMGIEmitOperand halfXyz = VMGI_Masked(half, VMGI_MASK_XYZ);
    const VMGIEmitOperand halfX = VMGI_Masked(half, kX);
    const VMGIEmitOperand length = StateFFPVertexReplicate(half, 3);
    const VMGIEmitOperand specular = StateFFPVertexReplicate(half, 0);
    // The highlight uses the half vector, the sum of the directions to the viewer and to the
    // light, brought to length 1 by way of its w as in Vector. Its product with the normal is
    // clamped at 0, since POW needs a base that isn't negative.
    Op(VMGI_OP_ADD, halfXyz, {StateFFPVertexViewVector(context_), Vector()});
    Op(VMGI_OP_DP3, VMGI_Masked(half, kW), {half, half});
    Op(VMGI_OP_RSQ, VMGI_Masked(half, kW), {length});
    Op(VMGI_OP_MUL, halfXyz, {half, length});
    Op(VMGI_OP_DP3, halfX, {half, StateFFPVertexEyeNormal(context_)});
    Op(VMGI_OP_MAX, halfX, {half, zero});
    Op(VMGI_OP_POW, halfX,
       {specular, StateFFPVertexReplicate(VMGIEmit_StateRef(program, DERIVED_MATERIAL_POWER), 0)});
    // Nothing on the side that the light doesn't reach.
    Op(VMGI_OP_CMP, halfX, {VMGI_Negated(diffuse), specular, zero});
    Attenuate(halfX);
    Op(VMGI_OP_MAD, VMGI_Masked(context_->specularSum, VMGI_MASK_XYZ),
       {specular, Value(LIGHT_SPECULAR), context_->specularSum});

    for (VMGIEmitOperand* slot : {&half, &diffuse, &spot_, &attenuation_, &vector_}) {
        StateFFPVertexReleaseSlot(context_, slot);
    }
}

}  // namespace

// The context's three sums must hold values beforehand, as each light reads them and adds its
// share.
void StateFFPVertexLight(StateFFPVertexContext* context, uint32_t type, uint32_t ordinal) {
    Light(context, type, ordinal).Emit();
}
