// The two kinds of errors of probe scripts. Neither leaves lib/vprobe: the callouts catch the
// first, VpCompileScript the second.
#pragma once

#include <string>

// An error while a probe runs. The script can catch it by its name ("TypeError") with `try`; else
// the probe ends, and the error is printed.
struct VpError {
    std::string name;
    std::string description;
};

// Throws a VpError. Only in functions that emitted code has called through the callout table.
[[noreturn]] void VpThrow(const char* name, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// The reason why a script doesn't compile.
struct VpCompileFailure {
    std::string text;
    int line;  // from 1
};
// The passes tell which line they are at.
void VpCompileAt(int line);
[[noreturn]] void VpCompileError(const char* format, ...) __attribute__((format(printf, 1, 2)));
