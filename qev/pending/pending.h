// Services whose modules aren't built yet.
//
// Their headers are in their final places. The files of this directory define each call weakly:
// it returns its documented failure or empty answer. Where that withholds something that was asked
// for, it also logs once that it is missing; notices that nobody listens to are silent. The real
// module's definition takes its place at link time; the weak one is then deleted.
#pragma once

#include "lib/log/log.h"

#define PENDING __attribute__((weak))

// First statement of a pending call.
#define LOG_PENDING_ONCE()                                           \
    do {                                                             \
        static bool logged = false;                                  \
        if (!__atomic_exchange_n(&logged, true, __ATOMIC_RELAXED)) { \
            Log("%s: not built yet.\n", __func__);                   \
        }                                                            \
    } while (0)
