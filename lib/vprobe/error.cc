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

void VpCompileError(const char* format, ...) {
    va_list args;
    va_start(args, format);
    VpCompileFailure failure = {Str_VasprintfOrPanic(format, args)};
    va_end(args);
    throw failure;
}
