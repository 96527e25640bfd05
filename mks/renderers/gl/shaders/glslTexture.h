// The part of a stage's main text that samples textures. See glslMain.h.
//
// The body calls macros named by operation and dimension, such as SAMPLE_2D, and wraps them in
// ConvertTextureFormatN, where N is the number of the combined sampler. Here those are defined: for
// each sampler its uniform, its conversion to what the guest expects of the texture's format, and
// its size.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "mks/renderers/gl/shaders/glslMain.h"

// Conversions, in the low bits of a resource code.
enum GLSLConversion : uint8_t {
    GLSL_CONVERT_NONE = 0,
    GLSL_CONVERT_A2W10V10U10 = 1,
    GLSL_CONVERT_X8L8V8U8 = 2,
    GLSL_CONVERT_RGB1 = 3,  // 3 to 8 and 10 where the host can't swizzle
    GLSL_CONVERT_R111 = 4,
    GLSL_CONVERT_RG11 = 5,
    GLSL_CONVERT_RRR1 = 6,
    GLSL_CONVERT_000R = 7,
    GLSL_CONVERT_RRRG = 8,
    GLSL_CONVERT_YUV = 9,
    GLSL_CONVERT_GR11 = 10,
    GLSL_CONVERT_RRRR = 11,
    GLSL_CONVERT_STENCIL = 12,
    // Of buffers, whose formats GL reads as unsigned normalized numbers.
    GLSL_CONVERT_BGRA = 13,
    GLSL_CONVERT_BGR1 = 14,
    GLSL_CONVERT_SNORM8 = 15,
    GLSL_CONVERT_SNORM8_RG01 = 16,
    GLSL_CONVERT_SNORM16 = 17,
    GLSL_CONVERT_SNORM16_RG01 = 18,
    GLSL_CONVERT_SNORM16_RG11 = 19,
    // Or as one integer.
    GLSL_CONVERT_R10G10B10A2 = 20,
    GLSL_CONVERT_A2R10G10B10 = 21,
    GLSL_CONVERT_R10G10B10A2_UINT = 22,
    GLSL_CONVERT_R11G11B10 = 23,
};

const char* GLSLDimensionName(GLSLDimension dimension);  // "2DArray"

std::string GLShaderVMGI_BuildTextureText(const GLSLTarget& target, const GLShaderVMGIStage& stage,
                                          std::span<const uint8_t> resourceCodes,
                                          bool decodesGamma);
