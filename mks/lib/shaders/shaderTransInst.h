// Sampling textures and texkill, for legacy guest shaders and for the fixed pipeline.
//
// There are two forms of a sample. The legacy one names its sampler, and the texture is that of the
// same number. The other one is that of model 4, with a resource beside the sampler
// (ShaderTransOptions::emulateLegacyTex).
#pragma once

#include "mks/lib/shaders/shaderTransBase.h"
#include "mks/lib/shaders/shaderTransCond.h"
#include "mks/lib/stateFFP/stateFFPKeys.h"

// The numbers are those of the instruction's extra token; the first three are also
// VMGIResourceDimension.
enum ShaderTransTarget : uint8_t {
    SHADERTRANS_TARGET_NONE = 0,
    SHADERTRANS_TARGET_2D = 2,
    SHADERTRANS_TARGET_VOLUME = 3,
    SHADERTRANS_TARGET_CUBE = 4,
    SHADERTRANS_TARGET_DEPTH = 5,  // two-dimensional; the texel is compared with the coordinate's z
};

// How to read a sampler whose texture is of this kind.
ShaderTransTarget ShaderTransInst_SamplerTarget(const ShaderTransOptions& options,
                                                StateFFPSamplerKind kind);

// Bits 16 and 17 of a guest's tex instruction.
enum ShaderTransSampleKind : uint8_t {
    SHADERTRANS_SAMPLE_PLAIN = 0,
    SHADERTRANS_SAMPLE_PROJECTED = 1,  // divided by w
    SHADERTRANS_SAMPLE_BIASED = 2,     // w is added to the level
};

struct ShaderTransSampleSources {
    VMGIEmitOperand coordinates;
    VMGIEmitOperand sampler;
    VMGIEmitOperand gradientX;  // of texldd
    VMGIEmitOperand gradientY;
};

// The opcode is LEGACY_OP_TEX, LEGACY_OP_TEXLDD or LEGACY_OP_TEXLDL; `kind` counts for the first.
void ShaderTransInst_TexSample(ShaderTransBase* context, LegacyOpcode opcode, uint32_t kind,
                               ShaderTransTarget target, bool comparison,
                               const ShaderTransSampleSources& sources, const VMGIEmitOperand& dst);

// Discards the pixel if one of the source's components in the mask is negative.
void ShaderTransInst_Kill(ShaderTransBase* context, uint8_t mask, const VMGIEmitOperand& source);
