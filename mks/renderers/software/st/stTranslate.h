// Intermediate programs (mks/lib/vmgi) in the rasterizer's form.
//
// Most instructions have a counterpart; the others become a few. What the rasterizer can't do, such
// as programs of model 5, makes the translation fail.
#pragma once

#include <cstdint>
#include <span>

#include "mks/renderers/software/plugin/swPluginTables.h"

// A legacy program's constants in one buffer, 16 bytes each: floats, booleans, integers, and the
// values of the fixed-function state.
struct st_vmgi_layout {
    uint32_t numFloats = 0;
    uint32_t numBools = 0;
    uint32_t numInts = 0;
    uint32_t numStates = 0;

    uint32_t BoolBase() const { return numFloats; }
    uint32_t IntBase() const { return numFloats + numBools; }
    uint32_t StateBase() const { return numFloats + numBools + numInts; }
    uint32_t End() const { return StateBase() + numStates; }
    bool HasConstants() const { return End() != 0; }
};

struct st_vmgi_result {
    st_vmgi_layout layout;
    uint32_t knownShader = 0;  // the guest's shader, if it was recognised
    bool writesPointSize = false;
};

[[nodiscard]] bool st_vmgi_translate(SWPBuilder* builder, SWPStage stage,
                                     std::span<const uint32_t> tokens, st_vmgi_result* result);
