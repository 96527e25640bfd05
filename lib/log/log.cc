// The log router.
#include "lib/log/log.h"

#include <cstdio>

#include "lib/misc/errnoGuard.h"

void LogV(int level, const char* format, va_list args) {
    ErrnoGuard keep;
    if (level <= LOG_LEVEL_WARNING) {
        vfprintf(stderr, format, args);
    }
}

#define LOG_AT(level)          \
    va_list args;              \
    va_start(args, format);    \
    LogV(level, format, args); \
    va_end(args)

void Log(const char* format, ...) { LOG_AT(LOG_LEVEL_INFO); }
void Warning(const char* format, ...) { LOG_AT(LOG_LEVEL_WARNING); }
void Log_Level(int level, const char* format, ...) { LOG_AT(level); }
