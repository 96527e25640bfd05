// The guest's shaders of models 4 and 5 as intermediate programs.
//
//     SM4Shader shader;
//     if (!ShaderParseSM4_Parse(tokens, &shader)) ...
//     VMGIProgramPtr program = VMGIProgram_Create(shader.kind);
//     ShaderTransSM4_Translate(shader, {}, program.get());
//     if (!VMGIProgram_Finalize(program.get(), &result)) ...
//
// A shader that asks for more than a program holds, or calls a subroutine that it doesn't have,
// makes the program fail: VMGIProgram_Finalize tells.
#pragma once

#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/vmgi/vmgiProgram.h"

// What a renderer takes as the guest has it. Neither of ours does.
struct ShaderTransSM4Options {
    // Outputs may be read and written anywhere. Otherwise the program works on temporaries and
    // copies them to the outputs at its end, and before each vertex that a geometry program emits.
    bool directOutputs = false;
    // A pixel program's face input is a truth value, not the sign of a number.
    bool booleanFrontFace = false;
};

void ShaderTransSM4_Translate(const SM4Shader& shader, const ShaderTransSM4Options& options,
                              VMGIProgram* program);
