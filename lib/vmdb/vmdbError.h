// The result of every call of the tree database.
#pragma once

// Failures are negative: test with "< 0". VMDB_FALSE is a success with the answer "no", "not set"
// or "there is none".
enum [[nodiscard]] VmdbError : int{
#define VMDB_RESULT(name, number, text) name = number,
#include "lib/vmdb/vmdbError.def"
#undef VMDB_RESULT
    // These two have no text of their own.
    VMDB_NOT_LOCKED = -63,
    VMDB_ALREADY_LOCKED = -64,
};

// A constant English text for any number. Any thread.
const char* Vmdb_GetErrorText(VmdbError error);

// Returns from the calling function when `call` fails, with that failure.
#define VMDB_TRY(call)                                       \
    do {                                                     \
        if (const VmdbError failure = (call); failure < 0) { \
            return failure;                                  \
        }                                                    \
    } while (0)
