// For tests of what a module logs: where this is included, the messages of the test's process go to
// `capturedLog` instead of the log, whatever their level. Include it in the test's own source only.
#pragma once

#include <cstdarg>
#include <mutex>
#include <string>

#include "lib/log/log.h"
#include "lib/string/str.h"

// Read and cleared by the test while no other thread logs.
inline std::string capturedLog;

// Replaces the log's own, through which all its calls go.
void LogV(int, const char* format, va_list args) {
    static std::mutex lock;
    const std::string message = Str_VasprintfOrPanic(format, args);
    std::lock_guard scope(lock);
    capturedLog += message;
}
