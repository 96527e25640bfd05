// Ascending order of unsigned 64-bit numbers for qsort and bsearch.
#pragma once

#include <cstdint>

inline int CompareUint64(const void* a, const void* b) {
    const uint64_t first = *static_cast<const uint64_t*>(a);
    const uint64_t second = *static_cast<const uint64_t*>(b);
    return (first > second) - (first < second);
}
