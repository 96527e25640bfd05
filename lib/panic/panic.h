// The end of the process on a broken invariant, and the checks that lead there.
//
// Panic reports its message on standard error, in the log and in the core dumps, and ends the
// process at once; it may be called on any thread, also inside a signal handler. It is the
// process's own routine (qev/main/panic.cc); the settings and services it uses stand in
// lib/panic/panicSupport.h.
//
// The checks hold in release builds too. They name the place by VERIFY_SOURCE, which is the path
// of the file below the repository's root. A source whose reports carry another, fixed path
// redefines it after its includes:
//
//     #undef VERIFY_SOURCE
//     #define VERIFY_SOURCE "lib/public/dynbuf"
#pragma once

[[noreturn]] void Panic(const char* format, ...) __attribute__((format(printf, 1, 2)));

#define VERIFY_SOURCE __FILE__

// Our own invariant: `condition` is true, whatever the input was.
#define VERIFY(condition)                                     \
    do {                                                      \
        if (!(condition)) [[unlikely]]                        \
            Panic("VERIFY %s:%d\n", VERIFY_SOURCE, __LINE__); \
    } while (0)

// The same, with the number of the defect that the check once caught.
#define VERIFY_BUG(bugNumber, condition)                                               \
    do {                                                                               \
        if (!(condition)) [[unlikely]]                                                 \
            Panic("VERIFY %s:%d bugNr=%d\n", VERIFY_SOURCE, __LINE__, int{bugNumber}); \
    } while (0)

// An allocation that callers rely on succeeded.
#define VERIFY_ALLOCATED(pointer)                                \
    do {                                                         \
        if (!(pointer)) [[unlikely]]                             \
            Panic("MEM_ALLOC %s:%d\n", VERIFY_SOURCE, __LINE__); \
    } while (0)

#define NOT_REACHED() Panic("NOT_REACHED %s:%d\n", VERIFY_SOURCE, __LINE__)
#define NOT_IMPLEMENTED() Panic("NOT_IMPLEMENTED %s:%d\n", VERIFY_SOURCE, __LINE__)
