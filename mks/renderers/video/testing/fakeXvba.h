// Answers for XvBA's library, which isn't to be had any more.
//
// Pictures aren't decoded: every byte of one is the first byte of its slices' data.
#pragma once

#include <cstdint>
#include <string>

#include "mks/renderers/video/xvbaLib.h"

struct FakeXvba {
    FakeXvba();  // takes the library's place
    ~FakeXvba();
    FakeXvba(const FakeXvba&) = delete;
    FakeXvba& operator=(const FakeXvba&) = delete;

    int version = 74;
    std::string failing;      // the name of a function that fails, without "XVBA"
    uint32_t numPending = 0;  // questions that are answered with "not yet"
    // Of the last picture.
    uint32_t dataSize = 0;
    uint32_t numCopied = 0;
    // What exists now.
    int numContexts = 0;
    int numSessions = 0;
    int numSurfaces = 0;
    int numBuffers = 0;
};
