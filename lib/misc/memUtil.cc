// Small services over memory, and a sleep that signals don't shorten.
#include "lib/misc/memUtil.h"

#include <time.h>

#include <cerrno>
#include <cstring>

HeapPtr<void> Util_MemDup(const void* source, size_t size) {
    HeapPtr<void> copy(size > 0 ? malloc(size) : nullptr);
    if (copy) {
        memcpy(copy.get(), source, size);
    }
    return copy;
}

bool Util_ConstTimeMemcmp(const void* a, const void* b, size_t length) {
    size_t count;
    return Util_ConstTimeMemDiff(a, b, length, &count);
}

bool Util_ConstTimeMemDiff(const void* a, const void* b, size_t length, size_t* count) {
    // Volatile, so that no clever loop stops early.
    const auto* p = static_cast<const volatile uint8_t*>(a);
    const auto* q = static_cast<const volatile uint8_t*>(b);
    size_t differences = 0;
    for (size_t i = 0; i < length; i++) {
        unsigned bits = p[i] ^ q[i];
        differences += (bits + 0xFF) >> 8;  // 1 unless the bits are 0
    }
    *count = differences;
    return differences != 0;
}

void Util_SleepUsec(uint64_t timeUs) {
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    uint64_t nanoseconds = end.tv_nsec + timeUs % 1000000 * 1000;
    end.tv_sec += static_cast<time_t>(timeUs / 1000000 + nanoseconds / 1000000000);
    end.tv_nsec = static_cast<long>(nanoseconds % 1000000000);
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}
