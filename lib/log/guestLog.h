// Log lines that a guest can cause as often as it likes. Each place in the code counts its own and
// thins them out (Util_Throttle).
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/log/log.h"
#include "lib/misc/util.h"

#define GUEST_CAUSED(logFunction, ...)                                            \
    do {                                                                          \
        static std::atomic<uint32_t> occurrences;                                 \
        if (Util_Throttle(occurrences.fetch_add(1, std::memory_order_relaxed))) { \
            logFunction(__VA_ARGS__);                                             \
        }                                                                         \
    } while (0)

#define GUEST_LOG(...) GUEST_CAUSED(Log, __VA_ARGS__)
#define GUEST_WARNING(...) GUEST_CAUSED(Warning, __VA_ARGS__)
