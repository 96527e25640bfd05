// Writing to the log.
//
// Every diagnostic line of the process passes through these calls. They may be used from the
// first instruction of main to the last, on any thread, with any lock held, in signal handlers and
// during a panic; they never fail and leave errno as they found it. A message is a whole line and
// ends with "\n"; one that doesn't is continued by the next message. A message of several lines
// stays together. Lines name their module in a fixed prefix ("FILE: ") or begin with the function's
// own name and a colon.
//
// A call returns when the outputs have the line. Until there is an output, and where it can't
// wait for them (inside an output, in a signal handler), the line is kept in memory and reaches
// the outputs in its turn. A message longer than 32 KiB is cut.
//
// Outputs, levels and line prefixes are set up through lib/log/logOutput.h.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// Lower is more important. An output of level L takes the lines of level L and below; audit lines
// reach every output.
enum LogLevelNumber : int {
    LOG_LEVEL_NONE = -1,
    LOG_LEVEL_AUDIT = 100,
    LOG_LEVEL_PANIC = 105,
    LOG_LEVEL_ERROR = 110,
    LOG_LEVEL_WARNING = 115,
    LOG_LEVEL_NOTICE = 120,
    LOG_LEVEL_INFO = 125,
    LOG_LEVEL_VERBOSE = 130,
    LOG_LEVEL_TRIVIA = 135,
    LOG_LEVEL_DEBUG = 140,  // 141 to 150 are debug1 to debug10
};

void Log(const char* format, ...) __attribute__((format(printf, 1, 2)));      // info
void Warning(const char* format, ...) __attribute__((format(printf, 1, 2)));  // warning
void Log_Level(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
void LogV(int level, const char* format, va_list args) __attribute__((format(printf, 2, 0)));

// The longest line that reaches every output whole, prefix and all.
int Log_MaxLineLength();

// For call sites that can repeat without end. `counter` belongs to the call site and starts at 0;
// the first 99 messages are logged, then every 100th, 10,000th and 1,000,000th.
void LogThrottled(uint32_t* counter, const char* format, ...) __attribute__((format(printf, 2, 3)));
void WarningThrottled(uint32_t* counter, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// Bytes as hex and characters, 16 to a line, each line behind `prefix`.
void Log_HexDump(const char* prefix, const void* bytes, size_t length);
void Log_HexDumpLevel(int level, const char* prefix, const void* bytes, size_t length);

// True when a message of this level would reach an output: asked before costly arguments are made.
bool Log_LevelIsOn(int level);

// Measures repeated work. Stores the time in `*stampUs` and logs how long ago the previous stamp
// was: `count` 0 starts the measurement, 1 logs the elapsed time, more also the average of that
// many steps.
void Log_Timing(uint64_t* stampUs, int count, const char* name);

// Counts `value` into one of `numBins` bins, each twice as wide as the one before it. Every
// `samplesPerReport` values the bins are logged and start again. Bins and `samples` belong to the
// call site, which calls from one thread at a time; `samples` starts at 0.
void Log_Histogram(uint32_t value, int32_t* bins, int numBins, const char* name, uint32_t* samples,
                   uint32_t samplesPerReport);
