/*
 * Recognises a pixel shader by comparing its whole stream, version and end token included, with a
 * stored one.
 */
#include "mks/lib/shaders/shaderTransServices.h"

#include <algorithm>

namespace {

// dcl t1.xy; dcl_2d s0; texld r0, t1, s0; mov oC0, r0
constexpr uint32_t copyShader[] = {0xFFFF0200, 0x0200001F, 0x80000000, 0xB0030001, 0x0200001F,
                                   0x90000000, 0xA00F0800, 0x03000042, 0x800F0000, 0xB0E40001,
                                   0xA0E40800, 0x02000001, 0x800F0800, 0x80E40000, 0x0000FFFF};

}  // namespace

ShaderTransKnownShader ShaderTrans_KnownShaderId(std::span<const uint32_t> tokens) {
    // With both ends given, std::equal compares the lengths too, so an empty or longer stream
    // doesn't match.
    return std::equal(tokens.begin(), tokens.end(), std::begin(copyShader), std::end(copyShader))
               ? SHADERTRANS_KNOWN_COPY
               : SHADERTRANS_KNOWN_NONE;
}
