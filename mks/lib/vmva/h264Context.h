// Decodes a guest's stream where the host's decoder needs more than the guest gives: parses it and
// hands each picture, with all that was found, to the active renderer's VideoDecoderQuery.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mks/lib/vmva/h264Params.h"
#include "mks/lib/vmva/h264Parser.h"
#include "mks/lib/vmva/h264Refs.h"

struct VMVAH264DecodeContext;

VMVAH264DecodeContext* VMVAH264Decode_CreateContext(uint32_t decoder);
void VMVAH264Decode_DestroyContext(VMVAH264DecodeContext* context);  // null is allowed

// Where the picture goes.
struct VMVAH264Target {
    uint32_t sid = UINT32_MAX;  // none: the stream is only parsed
    // The image of the surface, which is also the index by which later pictures refer to this one.
    uint32_t slice = H264_ANY_SLICE;
    static constexpr uint32_t H264_ANY_SLICE = 0xFFFF;  // one of 16, chosen here
};

// Decodes a buffer that holds one picture. False when it breaks the standard, or wasn't decoded.
[[nodiscard]] bool VMVAH264Decode_DecodeBuffer(VMVAH264DecodeContext* context,
                                               const VMVAH264Target& target,
                                               std::span<const uint8_t> data);
