#include "lib/vprobe/error.h"

#include <cstdarg>

#include "lib/string/str.h"

void VpThrow(const char* name, const char* format, ...) {
    va_list args;
    va_start(args, format);
    VpError error = {name, Str_VasprintfOrPanic(format, args)};
    va_end(args);
    throw error;
}

namespace {

thread_local int currentLine = 1;

}  // namespace

void VpCompileAt(int line) { currentLine = line; }

void VpCompileError(const char* format, ...) {
    va_list args;
    va_start(args, format);
    VpCompileFailure failure = {Str_VasprintfOrPanic(format, args), currentLine};
    va_end(args);
    throw failure;
}
