// The process's end: Panic, for what must not go on.
#include "lib/panic/panic.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>

#include "lib/log/log.h"

void Panic(const char* format, ...) {
    char message[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(message, sizeof message, format, args);
    va_end(args);
    fputs(message, stderr);
    Log_Level(LOG_LEVEL_PANIC, "PANIC: %s", message);
    _exit(255);
}
