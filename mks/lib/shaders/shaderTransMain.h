// What the translations of vertex shaders, and of pixel shaders from 2.0 on, share: the walk over
// the instructions, most of the registers, and the instructions that both have.
#pragma once

#include <optional>
#include <span>

#include "mks/lib/shaders/legacyShaderReader.h"
#include "mks/lib/shaders/shaderTransBase.h"
#include "mks/lib/shaders/shaderTransInst.h"
#include "mks/lib/shaders/shaderTransLoop.h"

struct ShaderTransSampler {
    VMGIEmitOperand operand;
    ShaderTransTarget target = SHADERTRANS_TARGET_NONE;  // until it is declared
    bool comparison = false;
};

// An instruction with its operands as ours.
struct ShaderTransInstruction {
    const LegacyShaderInstruction& guest;
    VMGIEmitOperand dst;
    std::array<VMGIEmitOperand, 4> src;
};

class ShaderTransMain {
  public:
    virtual ~ShaderTransMain() = default;
    // False if the shader breaks a rule.
    [[nodiscard]] bool Translate();

  protected:
    using Operand = std::optional<VMGIEmitOperand>;  // empty for what a shader mustn't name
    enum class Result { Done, Refused, Shared };     // Shared: see TranslateShared

    // `hasNativeLoops`: the renderer has loops with a counter.
    ShaderTransMain(VMGIProgram* program, const ShaderTransOptions& options, LegacyShaderKind kind,
                    std::span<const uint32_t> tokens, bool hasNativeLoops);

    virtual bool Begin() = 0;
    virtual Operand Destination(uint32_t token, uint32_t address) = 0;
    // A register as a source, without the token's swizzle and modifier.
    virtual Operand Register(uint32_t type, uint32_t number) = 0;
    virtual bool MayIndex(uint32_t type, uint32_t addressType) const = 0;
    virtual bool Declare(uint32_t usage, uint32_t reg) = 0;
    virtual Result TranslateOwn(const ShaderTransInstruction& instruction) = 0;
    // Comes before the main program's end, or before its return.
    virtual void FinishOutputs() = 0;

    VMGIProgram* Program() { return base_.program; }
    uint32_t Version() const { return reader_.version; }
    uint32_t Model() const { return reader_.version >> 8 & 0xFF; }

    // Registers that both have. Those of destinations are whole.
    Operand SharedDestination(uint32_t type, uint32_t number);
    Operand SharedRegister(uint32_t type, uint32_t number);
    Operand Source(const LegacyShaderSource& source);
    void Emit(VMGIOpcode opcode, const VMGIEmitOperand& dst,
              std::initializer_list<VMGIEmitOperand> src) {
        VMGIEmit_Instruction(base_.program, opcode, {dst}, src);
    }
    bool Sample(const ShaderTransInstruction& instruction);

    static constexpr VMGIEmitOperand kNone{};
    static bool IsSet(const VMGIEmitOperand& operand) { return operand.file != VMGI_FILE_NULL; }
    VMGIEmitOperand Once(VMGIEmitOperand* slot);  // a temporary of its own

    ShaderTransBase base_;
    LegacyShaderReader reader_;
    std::span<const uint32_t> tokens_;
    std::array<ShaderTransSampler, VMGI_MAX_SAMPLERS> samplers_{};
    // All float constants are in one array, which the shader reads with an index. Then those that
    // it defines itself are put there too, not into literals.
    bool indexesConstants_ = false;

  private:
    bool Instruction(const LegacyShaderInstruction& guest);
    bool TranslateShared(const ShaderTransInstruction& instruction);
    bool Matrix(const ShaderTransInstruction& instruction);
    bool Define(const LegacyShaderInstruction& guest);
    bool OpenBlock(const ShaderTransInstruction& instruction);
    bool CloseBlock(LegacyOpcode opcode);
    void Return();
    void MergePredicated(const LegacyShaderInstruction& guest, const VMGIEmitOperand& dst,
                         const VMGIEmitOperand& result);
    VMGIEmitOperand ApplyModifier(uint32_t token, VMGIEmitOperand operand);

    const LegacyShaderKind kind_;
    const bool hasNativeLoops_;
    ShaderTransCond blocks_;
    ShaderTransLoopState loops_;
    bool mainEnded_ = false;

    std::array<VMGIEmitOperand, 32> temps_{};
    VMGIEmitOperand predicate_;
    std::array<VMGIEmitOperand, 256> floatDefs_{};
    std::array<VMGIEmitOperand, 16> intDefs_{};
    std::array<VMGIEmitOperand, 16> boolDefs_{};
};
