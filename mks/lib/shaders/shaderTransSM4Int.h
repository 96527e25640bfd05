// The state of one translation of a guest's shader of model 4 or 5, or of a hull shader's phase:
// shaderTransSM4.cc has the declarations, the outputs and the order of things,
// shaderTransSM4Inst.cc the instructions.
#pragma once

#include <array>
#include <map>
#include <vector>

#include "mks/lib/shaders/shaderTransSM4.h"
#include "mks/lib/vmgi/vmgiEmit.h"

struct SM4OutputDecl {
    VMGISemantic semantic;
    uint32_t semanticIndex;
    uint32_t reg;  // the guest's
    uint8_t mask;
};

// A copy at the program's end. An operand of VMGI_FILE_NULL is an empty place.
struct SM4OutputCopy {
    VMGIEmitOperand dst;
    VMGIEmitOperand src;
};

struct SM4Call {
    uint32_t label;
    uint32_t labelPosition;
};

constexpr uint32_t SM4_MAX_CLIP_OUTPUTS = 8;  // scalar ones; what every renderer has

struct SM4TransContext {
    VMGIProgram* program;
    VMGIProgramKind kind;
    ShaderTransSM4Options options;

    // What the guest's input registers are read through. Of VMGI_FILE_NULL until they are declared.
    std::array<VMGIEmitOperand, VMGI_MAX_REGISTERS> inputs;
    VMGIEmitOperand primitiveId;
    VMGIEmitOperand outputControlPointId;
    VMGIEmitOperand forkInstanceId;
    VMGIEmitOperand domainPoint;
    uint32_t frontFaceReg;  // a face input to convert, if its mask isn't 0
    uint8_t frontFaceMask;

    VMGIEmitOperand depthOutput;
    VMGIEmitOperand coverageOutput;
    std::vector<SM4OutputDecl> outputDecls;
    uint32_t shadowBase;  // the temporaries that stand in for the guest's outputs, in their order
    uint32_t shadowCount;
    std::array<SM4OutputCopy, VMGI_MAX_REGISTERS> outputs;  // by output register
    std::vector<SM4OutputCopy> clipOutputs;                 // one for each component

    std::array<uint8_t, VMGI_MAX_RESOURCES> resourceDims;  // the guest's numbers
    uint32_t tempBase;                                     // the guest's r0

    bool inSubroutine;  // subroutines follow the main program
    bool epilogueDone;  // the main program's last instruction was a return
    std::vector<SM4Call> calls;
    std::map<uint32_t, uint32_t> labels;  // the instruction of each

    std::vector<VMGIEmitOperand> addressTemps;  // of the current instruction
};

// The register file of an operand type. VMGI_FILE_UNSUPPORTED if it has none.
VMGIRegFile ShaderTransSM4_OperandFile(SM4OperandType type);

// Writes one instruction that isn't a declaration.
void ShaderTransSM4_EmitInstruction(SM4TransContext* context, const SM4Instruction& instruction);

// Gives all calls their subroutines. One that isn't there fails the program.
void ShaderTransSM4_ResolveCalls(SM4TransContext* context);
