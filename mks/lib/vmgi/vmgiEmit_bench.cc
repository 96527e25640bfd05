// What programs cost: their records, the search for literals, and the check of a guest's shader.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>

#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/lib/vmgi/vmgiEmit.h"

namespace {

// The result is a temporary that owns the program, so each pass times creation and destruction
// together.
void CreateAndDestroyProgram(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(VMGIProgram_Create(VMGI_PROGRAM_PIXEL));
    }
}
BENCHMARK(CreateAndDestroyProgram);

// The baseline for CreateAndDestroyProgram: the same number of bytes, zeroed and freed. What the
// other takes beyond this is the program's own set-up.
void CallocAndFreeOfItsSize(benchmark::State& state) {
    for (auto _ : state) {
        void* block = std::calloc(1, sizeof(VMGIProgram));
        // Without a use of the block, the compiler may drop the calloc and free pair and time an
        // empty loop.
        benchmark::DoNotOptimize(block);
        std::free(block);
    }
}
BENCHMARK(CallocAndFreeOfItsSize);

// Just below the 4096 literals that a program may hold, so the count alone doesn't make it fail.
constexpr int32_t kLiterals = 4000;

// Nothing is shared: each search goes through all literals that are there.
void DifferentLiterals(benchmark::State& state) {
    for (auto _ : state) {
        const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
        const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program.get());
        // Steps of 4 give 0 to 3, then 4 to 7, so no value occurs in two literals.
        for (int32_t i = 0; i < 4 * kLiterals; i += 4) {
            VMGIEmit_Instruction(program.get(), VMGI_OP_MOV, {temp},
                                 {VMGIEmit_ImmInt(program.get(), {i, i + 1, i + 2, i + 3})});
        }
    }
}
BENCHMARK(DifferentLiterals);

// After the first pass through the inner loop, each request finds the one literal that is there,
// so the search stays short.
void EqualLiterals(benchmark::State& state) {
    for (auto _ : state) {
        const VMGIProgramPtr program = VMGIProgram_Create(VMGI_PROGRAM_PIXEL);
        const VMGIEmitOperand temp = VMGIEmit_AllocTemp(program.get());
        for (int32_t i = 0; i < kLiterals; i++) {
            VMGIEmit_Instruction(program.get(), VMGI_OP_MOV, {temp},
                                 {VMGIEmit_ImmInt(program.get(), {1, 2, 3, 4})});
        }
    }
}
BENCHMARK(EqualLiterals);

constexpr size_t kInstructions = 300;

void ValidatePixelShader(benchmark::State& state) {
    const SM4Tokens mad =
        SM4Instr(SM4_OP_MAD, {SM4Dst(SM4_OPERAND_TEMP), 0, SM4Src(SM4_OPERAND_TEMP), 1,
                              SM4Src(SM4_OPERAND_TEMP), 2, SM4Src(SM4_OPERAND_TEMP), 3});
    // One declaration and 299 MADs make up the 300 instructions. They are built before the loop,
    // so only validation is timed.
    const SM4Tokens tokens =
        SM4Stream(SM4_PS_4_0, {SM4Instr(SM4_OP_DCL_TEMPS, {4}), SM4Repeat(kInstructions - 1, mad)});
    for (auto _ : state) {
        benchmark::DoNotOptimize(ShaderParseSM4_Validate(VMGI_PROGRAM_PIXEL, tokens.data(),
                                                         tokens.size() * sizeof(uint32_t)));
    }
}
BENCHMARK(ValidatePixelShader);

// The baseline for ValidatePixelShader: zeroing one record for each of its 300 instructions.
void ClearItsInstructionRecords(benchmark::State& state) {
    std::vector<SM4Instruction> records(kInstructions);
    for (auto _ : state) {
        std::memset(static_cast<void*>(records.data()), 0, kInstructions * sizeof(SM4Instruction));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(ClearItsInstructionRecords);

}  // namespace
