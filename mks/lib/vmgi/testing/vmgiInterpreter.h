// Runs finished intermediate programs (mks/lib/vmgi/vmgiTokens.h) on the spot, one instruction
// after the other, so that what a translation writes can be held against known results without a
// renderer.
//
//     VMGIInterpreter program(tokens);
//     std::array<VMGILane, 4> quad;
//     ... set the inputs ...
//     ASSERT_TRUE(program.Run(state, quad)) << program.Error();
//     quad[0].outputs[0] is what the first pixel wrote
//
// Up to four lanes run at once, as the pixels of a quad do: the upper left, upper right, lower left
// and lower right one. Derivatives and the levels of textures follow from their differences. One
// lane alone has differences of 0, which is right for vertices.
//
// It runs programs of vertex, pixel and geometry shaders up to model 4.1, legacy ones and those of
// the fixed pipeline. It is strict where a renderer would be lenient: a register that isn't
// declared, a missing texture or a loop without an end is an error.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "mks/lib/vmgi/vmgiReader.h"

// A register: four components of 32 bits.
using VMGIWords = std::array<uint32_t, 4>;
using VMGIFloats = std::array<float, 4>;
constexpr VMGIWords VMGI_Words(const VMGIFloats& values) {
    return std::bit_cast<VMGIWords>(values);
}
constexpr VMGIFloats VMGI_Floats(const VMGIWords& words) {
    return std::bit_cast<VMGIFloats>(words);
}

// A texture's image. A cube has its six faces as layers: +x -x +y -y +z -z.
struct VMGITestLevel {
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t layers = 1;            // or slices
    std::vector<VMGIWords> texels;  // rows from the top, layer after layer

    const VMGIWords& At(uint32_t x, uint32_t y, uint32_t layer) const {
        return texels[(size_t{layer} * height + y) * width + x];
    }
};

struct VMGITestTexture {
    VMGIResourceDimension dimension = VMGI_RESOURCE_2D;
    bool integers = false;
    std::vector<VMGITestLevel> levels;
};

enum class VMGIAddressMode { Wrap, Mirror, Clamp, Border };

struct VMGITestSampler {
    bool linear = false;
    bool useLevels = true;  // otherwise only the largest
    VMGIAddressMode address = VMGIAddressMode::Wrap;
    VMGIFloats border{};
};

// What is bound to a stage. Reading beyond a vector gives 0.
struct VMGITestState {
    std::vector<VMGIWords> floatConsts;  // of a legacy shader
    std::vector<VMGIWords> intConsts;
    std::vector<VMGIWords> boolConsts;  // 0 or 1
    std::vector<VMGIWords> stateConsts;
    std::array<std::vector<VMGIWords>, 16> constantBuffers;
    // Legacy texture instructions find their texture by the sampler's number.
    std::map<uint32_t, VMGITestTexture> textures;
    std::map<uint32_t, VMGITestSampler> samplers;
};

using VMGIRegisters = std::array<VMGIWords, 32>;

struct VMGIEmittedVertex {
    VMGIRegisters outputs;
    bool endsStrip;
};

struct VMGILane {
    VMGIRegisters inputs{};
    std::vector<VMGIRegisters> vertices;  // a geometry program's inputs
    uint32_t primitiveId = 0;

    VMGIRegisters outputs{};
    float depth = 0;
    uint32_t coverage = ~0u;
    bool discarded = false;  // it goes on, so that its neighbours have differences
    std::vector<VMGIEmittedVertex> emitted;
};

class VMGIInterpreter {
  public:
    explicit VMGIInterpreter(std::span<const uint32_t> tokens);

    // One to four lanes. False on an error, also one that the program itself had.
    bool Run(const VMGITestState& state, std::span<VMGILane> lanes);
    const std::string& Error() const { return error_; }

    VMGIProgramKind Kind() const { return kind_; }
    // Declarations by what they say: of inputs and outputs, for those who connect programs.
    std::span<const VMGIDeclaration> Declarations() const { return declarations_; }
    uint32_t PropertyValue(VMGIPropertyId id) const;  // UINT32_MAX if it isn't set

  private:
    friend class VMGIRun;

    void Fail(const std::string& error);
    void Decode(std::span<const uint32_t> tokens);
    void MatchBlocks();

    std::string error_;
    VMGIProgramKind kind_ = VMGI_PROGRAM_VERTEX;
    std::vector<VMGIDeclaration> declarations_;
    std::map<uint32_t, uint32_t> properties_;
    std::vector<VMGIWords> literals_;
    std::set<uint32_t> booleans_;  // literals that are truth values
    std::vector<VMGIWords> constants_;
    std::vector<VMGIInstruction> instructions_;
    // For an instruction that opens a block: where its parts end. Of a switch these are its labels
    // too.
    std::vector<std::vector<size_t>> parts_;
    uint32_t tempCount_ = 0;
    std::map<uint32_t, uint32_t> arraySizes_;
};
