// Small services over memory, and a sleep that signals don't shorten.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/allocate.h"

// memcpy in whole words where addresses and length allow it: for memory whose other side (a device,
// a guest) must not see half a word.
void* Util_MemcpyAligned(void* destination, const void* source, size_t length);

// A copy in a block of its own. Null for a size of 0 and when memory runs out.
HeapPtr<void> Util_MemDup(const void* source, size_t size);

// Comparisons of secrets: the time they take doesn't tell where the inputs differ. True when they
// differ; `count` receives the number of bytes that do, and may be null.
[[nodiscard]] bool Util_ConstTimeMemDiff(const void* a, const void* b, size_t length,
                                         size_t* count = nullptr);

// Sleeps at least this long by the monotonic clock, however many signals arrive.
void Util_SleepUsec(uint64_t timeUs);
