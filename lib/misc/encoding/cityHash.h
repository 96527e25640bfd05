// The 64-bit CityHash in its version 1.0, for fingerprints of shaders, surfaces and pages.
//
// Later versions of the published function give other values.
#pragma once

#include <cstddef>
#include <cstdint>

uint64_t CityHash64(const void* bytes, size_t length);
// The same for one page of 4,096 bytes, and for 64-bit words.
inline uint64_t CityHash64Page(const void* page) { return CityHash64(page, 4096); }
inline uint64_t CityHash64Words(const uint64_t* words, uint32_t count) {
    return CityHash64(words, size_t{count} * 8);
}
