/*
 * Builds a geometry program that either hands the vertices of a primitive on as one strip or draws
 * a square around each of them. Declarations come first, because they find the registers of the
 * position and point size that later steps read. Values that depend on the whole primitive, such
 * as the maxima for wrapping and the facing of squares, are computed once before the first vertex.
 * After that each vertex, or each corner of its square, has all its outputs written and is then
 * emitted. An input and the output it feeds share one register number, their place in the list of
 * vertex outputs.
 */
#include "mks/lib/stateFFP/stateFFPTransGS.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

namespace {

constexpr uint32_t kWrappedCoords = 16;  // sets that have a wrap mask
constexpr uint32_t kCorners = 4;         // of a point that is drawn as a square

struct Shape {
    uint32_t vertices;
    VMGIPrimitive input;
    VMGIPrimitive output;
};
// Indexed by the key's primClass, so the order must follow the values of that field. It also makes
// `vertices` equal to the index.
constexpr Shape shapes[] = {
    {0, VMGI_PRIMITIVE_UNDEFINED, VMGI_PRIMITIVE_POINTS},
    {1, VMGI_PRIMITIVE_POINTS, VMGI_PRIMITIVE_POINTS},
    {2, VMGI_PRIMITIVE_LINES, VMGI_PRIMITIVE_LINE_STRIP},
    {3, VMGI_PRIMITIVE_TRIANGLES, VMGI_PRIMITIVE_TRIANGLE_STRIP},
};

VMGIEmitOperand Replicate(const VMGIEmitOperand& operand, unsigned c) {
    return VMGI_Swizzled(operand, VMGI_Swizzle(c, c, c, c));
}

class GeometryProgram {
  public:
    // The key and the storage behind `outputs` are referenced, not copied, and must outlive the
    // object.
    GeometryProgram(VMGIProgram* program, const StateFFPGeometryExtension& key,
                    std::span<const VMGIOutputSemantic> outputs)
        : program_(program),
          key_(key),
          outputs_(outputs),
          shape_(shapes[key.primClass]),
          drawsSquares_(key.pointSprite != 0 || key.pointExpand != 0) {}
    void Emit();

  private:
    void Declare();
    void ComputeMaxima();
    void ComputeUpwards();
    void ProjectVertex(uint32_t vertex);
    void EmitVertex(uint32_t vertex);
    void EmitOutput(uint32_t output, uint32_t vertex);
    void EmitSpriteCoord(const VMGIEmitOperand& dst);

    void Op(VMGIOpcode opcode, const VMGIEmitOperand& dst,
            std::initializer_list<VMGIEmitOperand> src) {
        VMGIEmit_Instruction(program_, opcode, {dst}, src);
    }
    VMGIEmitOperand Literal(float value) { return VMGIEmit_ImmFloat(program_, {value}); }
    // Geometry inputs are arrays with two indices: the register first, then the vertex within the
    // primitive.
    VMGIEmitOperand Input(uint32_t output, uint32_t vertex) const {
        VMGIEmitOperand operand = VMGI_Register(VMGI_FILE_INPUT, output);
        operand.indexDim = 2;
        operand.index1 = vertex;
        return operand;
    }
    bool Is(uint32_t output, VMGISemantic semantic, uint32_t index) const {
        return outputs_[output].semantic == semantic && outputs_[output].semanticIndex == index;
    }
    // Each set has four bits, one per component: with wrapMasks 0x300, set 2 gives 0x300 >> 8 &
    // 0xF = 3, so x and y wrap. Points give 0, since a single vertex has no neighbour to wrap
    // towards.
    uint32_t WrapMask(uint32_t output) const {
        const VMGIOutputSemantic& semantic = outputs_[output];
        return shape_.vertices > 1 && semantic.semantic == VMGI_SEMANTIC_GENERIC &&
                       semantic.semanticIndex < kWrappedCoords
                   ? key_.wrapMasks >> 4 * semantic.semanticIndex & 0xF
                   : 0;
    }

    VMGIProgram* program_;
    const StateFFPGeometryExtension& key_;
    const std::span<const VMGIOutputSemantic> outputs_;
    const Shape& shape_;
    const bool drawsSquares_;

    std::array<VMGIEmitOperand, VMGI_MAX_REGISTERS> maxima_{};  // of outputs that wrap
    // Set by Declare. ComputeUpwards and ProjectVertex dereference it without a check, relying on
    // StateFFPGS_EmitProgram to refuse a list without a position.
    std::optional<uint32_t> position_;
    std::optional<uint32_t> pointSize_;
    std::optional<VMGIEmitOperand> addedSpriteCoord_;  // if the vertices have no coordinates

    // Of squares.
    VMGIEmitOperand upwards_;    // in y the direction that leaves them in front: 1 or -1; in x 1
    VMGIEmitOperand projected_;  // the vertex's position, divided by w
    VMGIEmitOperand size_;       // in clip space
    VMGIEmitOperand corner_;     // from the middle, in sizes
};

void GeometryProgram::Declare() {
    const uint32_t corners = drawsSquares_ ? kCorners : 1;
    VMGIEmit_SetGSInputPrimitive(program_, shape_.input);
    VMGIEmit_SetGSOutputTopology(program_,
                                 drawsSquares_ ? VMGI_PRIMITIVE_TRIANGLE_STRIP : shape_.output);
    // A triangle whose corners become squares needs 3 * 4 = 12 vertices.
    VMGIEmit_SetGSMaxOutputVertices(program_, shape_.vertices * corners);

    bool hasCoord0 = false;
    for (uint32_t i = 0; i < outputs_.size(); i++) {
        const VMGIOutputSemantic& output = outputs_[i];
        const uint8_t mask =
            output.semantic == VMGI_SEMANTIC_CLIP_DISTANCE ? VMGI_MASK_X : VMGI_MASK_XYZW;
        // Input and output are both declared at place i, which lets EmitOutput use one number for
        // the two.
        VMGIEmit_DeclareInputArray(program_, shape_.vertices, i, output.semantic,
                                   output.semanticIndex, mask);
        VMGIEmit_DeclareOutputAt(program_, output.semantic, output.semanticIndex, i, mask);
        hasCoord0 |= Is(i, VMGI_SEMANTIC_GENERIC, 0);
        if (Is(i, VMGI_SEMANTIC_POSITION, 0)) {
            position_ = i;
        } else if (output.semantic == VMGI_SEMANTIC_POINT_SIZE) {
            pointSize_ = i;
        }
    }
    // A sprite's coordinates travel in set 0. If the vertices already have that set, EmitOutput
    // replaces its contents; otherwise an extra output is needed.
    if (key_.pointSprite != 0 && !hasCoord0) {
        addedSpriteCoord_ = VMGIEmit_DeclareOutput(program_, VMGI_SEMANTIC_GENERIC, 0);
    }
}

// ---- Wrapping ----

// The shorter way between two coordinates on a cylinder may lead over the seam. Then the lower one
// grows by 1: it is more than a half below the primitive's highest.
void GeometryProgram::ComputeMaxima() {
    for (uint32_t i = 0; i < outputs_.size(); i++) {
        if (WrapMask(i) == 0) {
            continue;
        }
        // These registers stay allocated, because every vertex emitted later compares itself with
        // them.
        maxima_[i] = VMGIEmit_AllocTemp(program_);
        Op(VMGI_OP_MAX, maxima_[i], {Input(i, 0), Input(i, 1)});
        // Only triangles have a third vertex to read. WrapMask has already ruled out points, so
        // vertices 0 and 1 exist.
        if (shape_.vertices == 3) {
            Op(VMGI_OP_MAX, maxima_[i], {maxima_[i], Input(i, 2)});
        }
    }
}

// ---- Squares ----

// Squares must face the viewer the way that isn't culled: for a triangle's corners that of the
// triangle.
void GeometryProgram::ComputeUpwards() {
    const VMGIEmitOperand rendering = VMGIEmit_StateRef(program_, DERIVED_POINT_RENDERING);
    const VMGIEmitOperand y = VMGI_Masked(upwards_, VMGI_MASK_Y);
    // All components are copied, so x comes straight from the state, while y is only a starting
    // sign that is multiplied below.
    Op(VMGI_OP_MOV, upwards_, {rendering});
    // Points and lines have no winding, so the second sign comes from the state's z instead of
    // from an area.
    if (shape_.vertices < 3) {
        Op(VMGI_OP_MUL, y, {upwards_, Replicate(rendering, 2)});
        return;
    }
    std::array<VMGIEmitOperand, 3> corners;
    for (uint32_t i = 0; i < 3; i++) {
        corners[i] = VMGIEmit_AllocTemp(program_);
        const VMGIEmitOperand position = Input(*position_, i);
        // The winding is judged on the projected triangle, hence the division by w before any
        // subtraction.
        Op(VMGI_OP_DIV, VMGI_Masked(corners[i], VMGI_MASK_XY), {position, Replicate(position, 3)});
    }
    // Corners 1 and 2 become edges that start at corner 0. Corner 0 must stay intact until both
    // are done; then its register is reused for the area.
    for (const VMGIEmitOperand& corner : {corners[1], corners[2]}) {
        Op(VMGI_OP_ADD, VMGI_Masked(corner, VMGI_MASK_XY), {corner, VMGI_Negated(corners[0])});
    }
    // Twice the triangle's area, with a sign.
    const VMGIEmitOperand area = corners[0];
    const VMGIEmitOperand x = VMGI_Masked(area, VMGI_MASK_X);
    // Computes edge2.x * edge1.y - edge2.y * edge1.x. Edges (1, 0) and (0, 1) give 0 * 0 - 1 * 1 =
    // -1, so a triangle that runs counterclockwise with y upwards is negative.
    Op(VMGI_OP_MUL, x, {Replicate(corners[2], 1), Replicate(corners[1], 0)});
    Op(VMGI_OP_MAD, x,
       {Replicate(corners[2], 0), Replicate(corners[1], 1), VMGI_Negated(Replicate(area, 0))});
    // The comparison serves as the condition of the MOVC: a negative area becomes 1, any other,
    // including zero, becomes -1.
    Op(VMGI_OP_LT, x, {Replicate(area, 0), Literal(0)});
    Op(VMGI_OP_MOVC, x, {Replicate(area, 0), Literal(1), Literal(-1)});
    Op(VMGI_OP_MUL, y, {upwards_, Replicate(area, 0)});
    for (const VMGIEmitOperand& corner : corners) {
        VMGIEmit_FreeTemp(program_, corner);
    }
}

void GeometryProgram::ProjectVertex(uint32_t vertex) {
    const VMGIEmitOperand position = Input(*position_, vertex);
    const VMGIEmitOperand range = VMGIEmit_StateRef(program_, DERIVED_POINT_SIZE_MINMAX);
    const VMGIEmitOperand screen = VMGIEmit_StateRef(program_, DERIVED_SCREEN_INV);
    const VMGIEmitOperand size =
        pointSize_ ? Input(*pointSize_, vertex) : VMGIEmit_StateRef(program_, DERIVED_POINT_SIZE);
    const VMGIEmitOperand xy = VMGI_Masked(size_, VMGI_MASK_XY);
    // The division leaves 1 in w, so the corner offsets can be added to x and y without being
    // scaled by w.
    Op(VMGI_OP_DIV, projected_, {position, Replicate(position, 3)});
    // The limits apply to the size before it is scaled to clip space, so the clamp has to precede
    // the multiplications. The upper limit is applied last and wins if the two ever cross.
    Op(VMGI_OP_MAX, xy, {Replicate(size, 0), Replicate(range, 0)});
    Op(VMGI_OP_MIN, xy, {size_, Replicate(range, 1)});
    Op(VMGI_OP_MUL, VMGI_Masked(size_, VMGI_MASK_X), {size_, screen});
    Op(VMGI_OP_MUL, VMGI_Masked(size_, VMGI_MASK_Y), {size_, VMGI_Negated(screen)});
}

// From 0 to 1 over the square, from its upper left corner.
void GeometryProgram::EmitSpriteCoord(const VMGIEmitOperand& dst) {
    // Corner (-0.5, 0.5) gives (0, 0, 0, 1) and corner (0.5, -0.5) gives (1, 1, 0, 1). The y
    // factor of -1 makes the coordinate grow downwards.
    Op(VMGI_OP_MAD, dst,
       {corner_, VMGIEmit_ImmFloat(program_, {1.0f, -1.0f, 0.0f, 0.0f}),
        VMGIEmit_ImmFloat(program_, {0.5f, 0.5f, 0.0f, 1.0f})});
}

// ---- Vertices ----

void GeometryProgram::EmitOutput(uint32_t output, uint32_t vertex) {
    const VMGIEmitOperand dst = VMGI_Register(VMGI_FILE_OUTPUT, output);
    const VMGIEmitOperand src = Input(output, vertex);
    const VMGISemantic semantic = outputs_[output].semantic;
    if (const uint32_t mask = WrapMask(output); mask != 0) {
        const auto wraps = [mask](unsigned c) { return static_cast<float>(mask >> c & 1); };
        const VMGIEmitOperand step = VMGIEmit_AllocTemp(program_);
        // With a maximum of 0.9, a coordinate of 0.1 is 0.8 below it; 0.5 < 0.8 yields 1 and the
        // result is 1.1. A coordinate of 0.6 is only 0.3 below and stays. The factors from the
        // mask, 1 or 0, keep components that don't wrap unchanged.
        Op(VMGI_OP_ADD, step, {maxima_[output], VMGI_Negated(src)});
        Op(VMGI_OP_SLT, step, {Literal(0.5f), step});
        Op(VMGI_OP_MAD, dst,
           {step, VMGIEmit_ImmFloat(program_, {wraps(0), wraps(1), wraps(2), wraps(3)}), src});
        VMGIEmit_FreeTemp(program_, step);
    } else if (drawsSquares_ && output == position_) {
        // The full move supplies z and the w of 1; the MAD then replaces x and y with the corner's
        // place around the projected middle.
        Op(VMGI_OP_MOV, dst, {projected_});
        Op(VMGI_OP_MAD, VMGI_Masked(dst, VMGI_MASK_XY), {corner_, size_, projected_});
    } else if (key_.pointSprite != 0 && Is(output, VMGI_SEMANTIC_GENERIC, 0)) {
        EmitSpriteCoord(dst);
    } else if (semantic == VMGI_SEMANTIC_COLOR && key_.primClass == STATEFFP_PRIM_TRIANGLES) {
        // Under flat shading a triangle has its first vertex's colour.
        const VMGIEmitOperand rendering = VMGIEmit_StateRef(program_, DERIVED_POINT_RENDERING);
        // The state's w chooses: if it is nonzero, vertex 0's colour is used for all three
        // vertices.
        Op(VMGI_OP_MOVC, dst, {Replicate(rendering, 3), Input(output, 0), src});
    } else {
        Op(VMGI_OP_MOV,
           VMGI_Masked(dst, semantic == VMGI_SEMANTIC_CLIP_DISTANCE ? uint8_t{VMGI_MASK_X}
                                                                    : uint8_t{VMGI_MASK_XYZW}),
           {src});
    }
}

void GeometryProgram::EmitVertex(uint32_t vertex) {
    // Outputs are undefined after an EMIT, so every one is written again for each vertex, even
    // where the corners of a square share the value.
    for (uint32_t i = 0; i < outputs_.size(); i++) {
        EmitOutput(i, vertex);
    }
    if (addedSpriteCoord_) {
        EmitSpriteCoord(*addedSpriteCoord_);
    }
    VMGIEmit_Instruction(program_, VMGI_OP_EMIT, {}, {});
}

void GeometryProgram::Emit() {
    Declare();
    ComputeMaxima();
    const auto endStrip = [this] { VMGIEmit_Instruction(program_, VMGI_OP_ENDPRIM, {}, {}); };
    if (drawsSquares_) {
        // Allocated once for the whole program. ComputeUpwards fills the first of them, and the
        // loop below reuses the others for each vertex.
        for (VMGIEmitOperand* temp : {&upwards_, &projected_, &size_, &corner_}) {
            *temp = VMGIEmit_AllocTemp(program_);
        }
        ComputeUpwards();
    }
    for (uint32_t vertex = 0; vertex < shape_.vertices; vertex++) {
        if (!drawsSquares_) {
            EmitVertex(vertex);
            continue;
        }
        ProjectVertex(vertex);
        for (const auto& [x, y] :
             {std::pair{-0.5f, -0.5f}, {-0.5f, 0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}}) {
            // The four corners zigzag, so a strip of two triangles covers the square. A y of -1 in
            // upwards_ swaps the corners within each pair, which reverses the winding but covers
            // the same area.
            Op(VMGI_OP_MUL, corner_, {upwards_, VMGIEmit_ImmFloat(program_, {x, y, 0.0f, 0.0f})});
            EmitVertex(vertex);
        }
        // Ending the strip after each square keeps the next one from being joined to it by stray
        // triangles.
        endStrip();
    }
    if (!drawsSquares_) {
        endStrip();
    }
    VMGIEmit_Instruction(program_, VMGI_OP_END, {}, {});
}

}  // namespace

bool StateFFPGS_EmitProgram(VMGIProgram* program, const StateFFPGeometryExtension& key,
                            std::span<const VMGIOutputSemantic> vertexOutputs) {
    const bool hasPosition =
        std::any_of(vertexOutputs.begin(), vertexOutputs.end(), [](const VMGIOutputSemantic& out) {
            return out.semantic == VMGI_SEMANTIC_POSITION && out.semanticIndex == 0;
        });
    // Checked before anything is emitted, so a refusal leaves the program untouched.
    if (key.primClass == STATEFFP_PRIM_NONE || !hasPosition) {
        return false;
    }
    GeometryProgram(program, key, vertexOutputs).Emit();
    return true;
}
