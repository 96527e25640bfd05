// What the user interface's control connection has sent and nobody has read yet.
//
// It has no lock of its own: its owner keeps its users apart.
#pragma once

#include "lib/misc/containers/dynBuf.h"

#include <cstdint>

struct MKSControlBuf {
    DynBuf storage;         // received bytes, from the start of its data
    uint32_t length = 0;    // bytes held
    uint32_t consumed = 0;  // of these, handed to read requests in the current pass
    bool failed = false;    // processing has stopped for good
};

// Drops the bytes, so that framing starts afresh. Storage stays allocated, a failure stays one.
void MKSControlBuf_Reset(MKSControlBuf* buffer);
