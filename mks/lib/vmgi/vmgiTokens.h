// The intermediate program (VMGI): the form in which every shader travels to a renderer.
//
// Guest shaders, shaders generated for the fixed pipeline and built-in ones are all written with
// the emitter (mks/lib/vmgi/vmgiEmit.h) into one stream of 32-bit tokens, which the renderers
// read with vmgiReader.h. The instructions are in vmgiOpcodes.h. This header has the numbers and
// the operand that both sides share, and the layout of the stream.
//
// Registers have four components of 32 bits without a type; an instruction gives them one.
//
// The stream. It begins with a header of two tokens:
//
//     0  bits 0-7    length of the header: 2
//        bits 8-31   number of tokens after it
//     1  bits 0-3    VMGIProgramKind
//
// Items follow. Bits 0-2 of an item's first token are its VMGIItemKind.
//
// Declaration:
//
//     0  bits 3-10   length in tokens, this one included
//        bits 11-15  VMGIRegFile that it declares registers of
//        bits 16-19  components, x in the lowest bit
//        bits 20-23  interpolation (inputs of pixel programs)
//        bit 24      the sampler compares
//        bit 25      a dimension token follows
//        bit 26      a semantic token follows, behind the dimension token
//     1  bits 0-15   first register
//        bits 16-31  last register
//     dimension      bits 0-15: the array size of an input that has two indices, the number of
//                    control points, the slot of a constant buffer or the number of an indexable
//                    array
//     semantic       bits 0-7: VMGISemantic; bits 8-23: semantic index
//     resource       resources only, always: bits 0-7 VMGIResourceDimension; bits 8-11, 12-15,
//                    16-19 and 20-24 return type of x, y, z and w; bits 25-31 sample count
//
// Immediate block: bits 3-17 length in tokens, this one included; bits 18-21 VMGILiteralKind; then
// the words. Blocks are numbered from 0 across the whole program; a literal is one of four words.
//
// Instruction:
//
//     0  bits 3-10   length in tokens, this one and all operands included
//        bits 11-18  VMGIOpcode
//        bit 19      the result is clamped to 0..1
//        bits 20-21  number of destinations
//        bits 22-25  number of sources
//        bit 26      a label token follows: bits 0-23 the number of an instruction, from 0
//        bit 27      an extended token follows: bits 0-7 texture target; bits 8-11, 12-15 and 16-19
//                    texel offsets u, v and w, signed
//        bit 28      a condition holds when it isn't zero; otherwise when it is zero
//     then the destinations, then the sources
//
// Operand:
//
//     destination    bits 0-4 VMGIRegFile; 5-8 components written; bit 9 index 0 is relative;
//                    bit 10 there is a second index; 11-26 index 0
//     source         bits 0-4 VMGIRegFile; bit 5 index 0 is relative; bit 6 there is a second
//                    index; 7-21 index 0; 22-29 swizzle; bit 30 absolute value; bit 31 negated
//     address        if index 0 is relative: laid out like a source, the component in all four
//                    places of the swizzle. If the address register has a second index, one more
//                    token follows with it in bits 16-31
//     index 1        if there is one: bits 16-31 index 1; bit 0 it is relative, and an address
//                    follows
//
// Property: bits 3-10 length in tokens, this one included; bits 11-18 VMGIPropertyId; then the
// values.
//
// Phase of a hull program: bits 3-31 its VMGIPhase. The declarations and instructions behind it are
// the phase's own; literals are shared by all phases.
#pragma once

#include <array>
#include <cstdint>

enum VMGIProgramKind : uint32_t {
    VMGI_PROGRAM_VERTEX = 0,
    VMGI_PROGRAM_PIXEL = 1,
    VMGI_PROGRAM_GEOMETRY = 2,
    VMGI_PROGRAM_HULL = 3,
    VMGI_PROGRAM_DOMAIN = 4,
};

enum VMGIItemKind : uint8_t {
    VMGI_ITEM_DECLARATION = 0,
    VMGI_ITEM_IMMEDIATE = 1,
    VMGI_ITEM_INSTRUCTION = 2,
    VMGI_ITEM_PROPERTY = 3,
    VMGI_ITEM_PHASE = 4,
};

enum VMGIRegFile : uint8_t {
    VMGI_FILE_NULL = 0,
    VMGI_FILE_CONST = 1,  // float constants of a legacy shader
    VMGI_FILE_INPUT = 2,
    VMGI_FILE_OUTPUT = 3,
    VMGI_FILE_TEMP = 4,
    VMGI_FILE_SAMPLER = 5,
    VMGI_FILE_IMMEDIATE = 6,
    VMGI_FILE_IMMEDIATE_CB = 7,
    VMGI_FILE_INDEXABLE_TEMP = 8,  // index 0 the element, index 1 the array
    VMGI_FILE_RESOURCE = 9,
    VMGI_FILE_LOOP_COUNTER = 10,     // of a legacy shader
    VMGI_FILE_INT_CONST = 11,        // of a legacy shader
    VMGI_FILE_BOOL_CONST = 12,       // of a legacy shader
    VMGI_FILE_CONSTANT_BUFFER = 13,  // index 0 the element, index 1 the slot
    VMGI_FILE_PRIMITIVE_ID = 14,
    VMGI_FILE_STATE_CONST = 15,  // slots of the state references (stateRef.h)
    VMGI_FILE_DEPTH_OUTPUT = 16,
    VMGI_FILE_RASTERIZER = 17,
    VMGI_FILE_COVERAGE_OUTPUT = 18,
    VMGI_FILE_OUTPUT_CONTROL_POINT_ID = 19,
    VMGI_FILE_FORK_INSTANCE_ID = 20,
    VMGI_FILE_DOMAIN_POINT = 21,
    VMGI_FILE_INPUT_CONTROL_POINT = 22,
    VMGI_FILE_STREAM = 23,
    VMGI_FILE_GS_INSTANCE_ID = 24,
    VMGI_FILE_PATCH_CONSTANT = 25,
    VMGI_FILE_UAV = 26,
    VMGI_FILE_UNSUPPORTED = 27,  // a guest's operand that the intermediate program doesn't carry
    VMGI_FILE_COUNT = 28,
};

enum VMGISemantic : uint32_t {
    VMGI_SEMANTIC_POSITION = 0,
    VMGI_SEMANTIC_COLOR = 1,
    VMGI_SEMANTIC_FOG = 2,
    VMGI_SEMANTIC_POINT_SIZE = 3,
    VMGI_SEMANTIC_GENERIC = 4,
    VMGI_SEMANTIC_NORMAL = 5,
    VMGI_SEMANTIC_FACE = 6,  // of legacy pixel shaders: positive in front
    VMGI_SEMANTIC_PRIMITIVE_ID = 8,
    VMGI_SEMANTIC_INSTANCE_ID = 9,
    VMGI_SEMANTIC_BLEND_WEIGHT = 11,
    VMGI_SEMANTIC_BLEND_INDICES = 12,
    VMGI_SEMANTIC_TANGENT = 13,
    VMGI_SEMANTIC_BINORMAL = 14,
    VMGI_SEMANTIC_TESS_FACTOR = 15,
    VMGI_SEMANTIC_DEPTH = 16,
    VMGI_SEMANTIC_SAMPLE_INDEX = 17,
    VMGI_SEMANTIC_VIEWPORT_INDEX = 18,
    VMGI_SEMANTIC_VERTEX_ID = 19,
    VMGI_SEMANTIC_TARGET_INDEX = 20,  // the element of an array of render targets
    VMGI_SEMANTIC_CLIP_DISTANCE = 21,
    VMGI_SEMANTIC_CULL_DISTANCE = 22,
    VMGI_SEMANTIC_IS_FRONT_FACE = 23,
    VMGI_SEMANTIC_COUNT = 24,
};

// How a pixel program's input follows from those of the vertices. Other programs' inputs have 0.
enum VMGIInterpolation : uint8_t {
    VMGI_INTERPOLATION_CONSTANT = 0,
    VMGI_INTERPOLATION_NO_PERSPECTIVE = 1,
    VMGI_INTERPOLATION_LINEAR = 2,
    VMGI_INTERPOLATION_COLOR = 3,  // constant under flat shading, else linear
    VMGI_INTERPOLATION_NO_PERSPECTIVE_CENTROID = 4,
    VMGI_INTERPOLATION_NO_PERSPECTIVE_SAMPLE = 5,
    VMGI_INTERPOLATION_LINEAR_CENTROID = 6,
    VMGI_INTERPOLATION_LINEAR_SAMPLE = 7,
    VMGI_INTERPOLATION_UNDEFINED = 8,
};

enum VMGILiteralKind : uint8_t {
    VMGI_LITERAL_FLOAT = 0,
    VMGI_LITERAL_INT = 2,
    VMGI_LITERAL_BOOL = 3,
    VMGI_LITERAL_CONSTANT_BUFFER = 4,  // the immediate constant buffer
    VMGI_LITERAL_DOUBLE = 5,
};

enum VMGIResourceDimension : uint8_t {
    VMGI_RESOURCE_NONE = 0,
    VMGI_RESOURCE_1D = 1,
    VMGI_RESOURCE_2D = 2,
    VMGI_RESOURCE_3D = 3,
    VMGI_RESOURCE_CUBE = 4,
    VMGI_RESOURCE_1D_ARRAY = 6,
    VMGI_RESOURCE_2D_ARRAY = 7,
    VMGI_RESOURCE_BUFFER = 8,
    VMGI_RESOURCE_2DMS = 9,
    VMGI_RESOURCE_2DMS_ARRAY = 10,
    VMGI_RESOURCE_CUBE_ARRAY = 11,
    VMGI_RESOURCE_RAW_BUFFER = 12,
    VMGI_RESOURCE_STRUCTURED_BUFFER = 13,
};

enum VMGIPropertyId : uint8_t {
    VMGI_PROPERTY_GS_INPUT_PRIMITIVE = 0,  // VMGIPrimitive
    VMGI_PROPERTY_GS_OUTPUT_TOPOLOGY = 1,  // VMGIPrimitive
    VMGI_PROPERTY_GS_MAX_OUTPUT_VERTICES = 2,
    VMGI_PROPERTY_PIXEL_USES_POSITION = 3,  // a legacy pixel shader reads its position
    VMGI_PROPERTY_INDEX_RANGE = 4,          // the four words of a VMGIIndexRange
    VMGI_PROPERTY_KNOWN_SHADER = 5,         // the number of a recognised guest shader
    VMGI_PROPERTY_INPUT_CONTROL_POINTS = 6,
    VMGI_PROPERTY_OUTPUT_CONTROL_POINTS = 7,
    VMGI_PROPERTY_TESS_DOMAIN = 8,        // 0 isoline, 1 triangle, 2 quad
    VMGI_PROPERTY_TESS_PARTITIONING = 9,  // 0 integer, 1 power of 2, 2 fractional odd, 3 even
    VMGI_PROPERTY_TESS_OUTPUT_PRIMITIVE =
        10,                              // 0 point, 1 line, 2 triangle clockwise, 3 the other way
    VMGI_PROPERTY_MAX_TESS_FACTOR = 11,  // a float
    VMGI_PROPERTY_FORK_INSTANCE_COUNT = 12,
};

// The numbers are those of OpenGL's primitive modes.
enum VMGIPrimitive : uint32_t {
    VMGI_PRIMITIVE_POINTS = 0,
    VMGI_PRIMITIVE_LINES = 1,
    VMGI_PRIMITIVE_LINE_STRIP = 3,
    VMGI_PRIMITIVE_TRIANGLES = 4,
    VMGI_PRIMITIVE_TRIANGLE_STRIP = 5,
    VMGI_PRIMITIVE_LINES_ADJACENCY = 10,
    VMGI_PRIMITIVE_LINE_STRIP_ADJACENCY = 11,
    VMGI_PRIMITIVE_TRIANGLES_ADJACENCY = 12,
    VMGI_PRIMITIVE_TRIANGLE_STRIP_ADJACENCY = 13,
    VMGI_PRIMITIVE_UNDEFINED = 14,
};

enum VMGIPhase : uint32_t {
    VMGI_PHASE_DECLARATIONS = 1,
    VMGI_PHASE_CONTROL_POINT = 2,
    VMGI_PHASE_FORK = 3,
    VMGI_PHASE_JOIN = 4,
};

// Components of a write mask.
enum VMGIMask : uint8_t {
    VMGI_MASK_NONE = 0,
    VMGI_MASK_X = 1,
    VMGI_MASK_Y = 2,
    VMGI_MASK_Z = 4,
    VMGI_MASK_W = 8,
    VMGI_MASK_XY = 3,
    VMGI_MASK_XYZ = 7,
    VMGI_MASK_XYZW = 15,
};

// A swizzle has two bits a component: which component of the register is read there (0 is x).
constexpr uint8_t VMGI_Swizzle(unsigned x, unsigned y, unsigned z, unsigned w) {
    return static_cast<uint8_t>(x | y << 2 | z << 4 | w << 6);
}
constexpr uint8_t VMGI_SWIZZLE_XYZW = VMGI_Swizzle(0, 1, 2, 3);
constexpr uint8_t VMGI_SWIZZLE_XXXX = VMGI_Swizzle(0, 0, 0, 0);
constexpr uint8_t VMGI_SWIZZLE_YYYY = VMGI_Swizzle(1, 1, 1, 1);
constexpr uint8_t VMGI_SWIZZLE_ZZZZ = VMGI_Swizzle(2, 2, 2, 2);
constexpr uint8_t VMGI_SWIZZLE_WWWW = VMGI_Swizzle(3, 3, 3, 3);

// The register whose component is added to a relative index.
struct VMGIAddress {
    bool used = false;
    VMGIRegFile file = VMGI_FILE_NULL;
    uint8_t component = 0;
    uint8_t indexDim = 0;  // how many indices the address register itself has
    uint32_t index0 = 0;
    uint32_t index1 = 0;

    bool operator==(const VMGIAddress&) const = default;
};

// An operand, as producers hold it and as the reader returns it. A destination uses `writeMask` and
// `saturate`, a source `swizzle`, `absolute`, `negate` and `testNonZero`; so one operand serves
// both ways. What the other side of the stream doesn't need isn't carried: see the layout above.
struct VMGIEmitOperand {
    VMGIRegFile file = VMGI_FILE_NULL;
    uint8_t indexDim = 0;  // 0 to 2

    uint8_t writeMask = VMGI_MASK_XYZW;
    bool saturate = false;

    uint8_t swizzle = VMGI_SWIZZLE_XYZW;
    bool absolute = false;  // applied before `negate`
    bool negate = false;
    bool testNonZero = false;  // of a condition

    uint32_t index0 = 0;  // the register
    uint32_t index1 = 0;
    VMGIAddress rel0;
    VMGIAddress rel1;

    bool operator==(const VMGIEmitOperand&) const = default;
};

// The same operand, changed. Swizzles add up: VMGI_Swizzled(literal, XXXX) is the literal's x,
// wherever the literal pool has put it.
constexpr VMGIEmitOperand VMGI_Masked(VMGIEmitOperand operand, uint8_t writeMask) {
    operand.writeMask = writeMask;
    return operand;
}
constexpr VMGIEmitOperand VMGI_Saturated(VMGIEmitOperand operand) {
    operand.saturate = true;
    return operand;
}
constexpr VMGIEmitOperand VMGI_Swizzled(VMGIEmitOperand operand, uint8_t swizzle) {
    uint8_t result = 0;
    for (unsigned i = 0; i < 8; i += 2) {
        const unsigned from = swizzle >> i & 3;
        result = static_cast<uint8_t>(result | (operand.swizzle >> 2 * from & 3) << i);
    }
    operand.swizzle = result;
    return operand;
}
constexpr VMGIEmitOperand VMGI_Negated(VMGIEmitOperand operand) {
    operand.negate = !operand.negate;
    return operand;
}
constexpr VMGIEmitOperand VMGI_Absolute(VMGIEmitOperand operand) {
    operand.absolute = true;
    operand.negate = false;
    return operand;
}
// The register of a file with one index, all components.
constexpr VMGIEmitOperand VMGI_Register(VMGIRegFile file, uint32_t index) {
    VMGIEmitOperand operand;
    operand.file = file;
    operand.indexDim = 1;
    operand.index0 = index;
    return operand;
}

// What a resource's components are to the program that reads them.
enum VMGIReturnType : uint8_t {
    VMGI_RETURN_UNORM = 0,
    VMGI_RETURN_SNORM = 1,
    VMGI_RETURN_SINT = 2,
    VMGI_RETURN_UINT = 3,
    VMGI_RETURN_FLOAT = 4,
    VMGI_RETURN_UNDEFINED = 5,
};

struct VMGIResourceInfo {
    VMGIResourceDimension dimension = VMGI_RESOURCE_NONE;
    std::array<VMGIReturnType, 4> returnType{};
    uint8_t sampleCount = 0;

    bool operator==(const VMGIResourceInfo&) const = default;
};

// Registers that a program indexes with one relative index. `first` is index 0 if there are two.
struct VMGIIndexRange {
    VMGIRegFile file = VMGI_FILE_NULL;
    uint8_t mask = 0;
    bool twoDimensional = false;
    uint32_t first = 0;
    uint32_t index1 = 0;
    uint32_t count = 0;

    bool operator==(const VMGIIndexRange&) const = default;
};
