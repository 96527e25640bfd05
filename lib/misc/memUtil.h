// Small services over memory, and a sleep that signals don't shorten.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/allocate.h"

// A copy in a block of its own. Null for a size of 0 and when memory runs out.
HeapPtr<void> Util_MemDup(const void* source, size_t size);

// Comparisons of secrets: the time they take doesn't tell where the inputs differ. True when they
// differ; `count` receives the number of bytes that do.
[[nodiscard]] bool Util_ConstTimeMemcmp(const void* a, const void* b, size_t length);
bool Util_ConstTimeMemDiff(const void* a, const void* b, size_t length, size_t* count);

// Sleeps at least this long by the monotonic clock, however many signals arrive.
void Util_SleepUsec(uint64_t timeUs);
