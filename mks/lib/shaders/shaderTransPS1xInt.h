// The state of one translation of a pixel shader 1.0 to 1.4.
#pragma once

#include <optional>

#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/shaders/shaderTransInst.h"
#include "mks/lib/shaders/shaderTransPS1x.h"

class ShaderTransPS1x {
  public:
    ShaderTransPS1x(VMGIProgram* program, std::span<const uint32_t> tokens,
                    const StateFFPPixelKey& key, const ShaderTransOptions& options);
    bool Translate();

  private:
    static constexpr uint32_t kRegisters = 6;  // r and t
    using Instruction = LegacyShaderInstruction;

    bool TranslateOne(const Instruction& instruction);
    bool Arithmetic(const Instruction& instruction);
    bool Define(const Instruction& instruction);
    bool IsReadByPair(const Instruction& instruction) const;
    void EmitColor();

    // Registers. One that doesn't exist is a temporary of its own.
    VMGIEmitOperand Register(uint32_t type, uint32_t number);
    VMGIEmitOperand Constant(uint32_t number);
    VMGIEmitOperand Source(uint32_t token);
    VMGIEmitOperand ApplyModifier(uint32_t token, const VMGIEmitOperand& operand);
    VMGIEmitOperand Destination(uint32_t token);
    VMGIEmitOperand TexCoord(uint32_t stage);
    VMGIEmitOperand Once(VMGIEmitOperand* slot);

    // Textures.
    bool TextureInstruction(const Instruction& instruction);
    bool TextureInstruction14(const Instruction& instruction);
    void Sample(uint32_t stage, const VMGIEmitOperand& dst, const VMGIEmitOperand& coordinates,
                bool projected);
    void SampleStage(uint32_t stage, const VMGIEmitOperand& dst,
                     const VMGIEmitOperand& coordinates);
    void ColorKey(uint32_t stage, const VMGIEmitOperand& texel);
    void Bump(uint32_t stage, const VMGIEmitOperand& dst, const VMGIEmitOperand& coordinates,
              const VMGIEmitOperand& perturbation);
    void BumpedSample(const Instruction& instruction, uint32_t stage, const VMGIEmitOperand& source,
                      const VMGIEmitOperand& dst);
    VMGIEmitOperand Reflected(const VMGIEmitOperand& normal, const VMGIEmitOperand& eye);
    bool MatrixRow(const Instruction& instruction, uint32_t stage, const VMGIEmitOperand& source);
    bool MatrixEnd(const Instruction& instruction, uint32_t stage, const VMGIEmitOperand& source);
    void EmitDepthRatio(const VMGIEmitOperand& ratio, uint8_t numerator, uint8_t denominator);
    void Coordinates14(const Instruction& instruction, const VMGIEmitOperand& source,
                       const VMGIEmitOperand& dst);

    void Emit(VMGIOpcode opcode, const VMGIEmitOperand& dst,
              std::initializer_list<VMGIEmitOperand> src) {
        VMGIEmit_Instruction(program_, opcode, {dst}, src);
    }
    VMGIEmitOperand Literal(float value) { return VMGIEmit_ImmFloat(program_, {value}); }
    VMGIEmitOperand Scratch() { return ShaderTrans_GetScratch(&base_); }
    static bool IsSet(const VMGIEmitOperand& operand) { return operand.file != VMGI_FILE_NULL; }

    ShaderTransBase base_;
    VMGIProgram* program_;
    const StateFFPPixelKey& key_;
    std::span<const uint32_t> tokens_;
    LegacyShaderReader reader_;

    std::array<VMGIEmitOperand, kRegisters> temps_{};
    std::array<VMGIEmitOperand, kRegisters> textures_{};  // t0 to t5 once they are written
    std::array<VMGIEmitOperand, 8> constants_{};          // defined, or clamped from the guest's

    // Of a pair of instructions that run at once, what the first one gives and the second one
    // mustn't see yet.
    struct Held {
        VMGIEmitOperand dst;
        VMGIEmitOperand value;
    };
    std::optional<Held> held_;

    // The rows of a texture matrix, as far as the instructions have come.
    VMGIEmitOperand matrix_;
    uint32_t matrixRows_ = 0;
};
