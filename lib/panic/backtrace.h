// Stacks of the calling thread, and the objects that their addresses belong to.
//
// Everything here may be called in a signal handler and during a panic.
#pragma once

#include <cstddef>
#include <cstdint>

struct CoreDumpSymbolStyle;

// Store the return addresses of the calling functions, innermost first, without the first
// `skipFrames`. At most 100 frames are seen. Returns the number stored and, where there is room,
// puts a null behind them. The first uses the host library's walker, the second the unwinder.
size_t Backtrace_Capture(size_t skipFrames, size_t maxFrames, void** frames);
size_t Backtrace_CaptureUnwind(size_t skipFrames, size_t maxFrames, void** frames);

struct BacktraceOptions {
    uint32_t maxFrames = 0;           // 0: all
    uint32_t skipFrames = 0;          // innermost frames to leave out
    uint64_t lowestStackAddress = 0;  // leave out what lies below; 0: from the caller's frame on
    uint32_t bugNumber = 0;           // for the headline; 0: none
    const char* prefix = "";          // of each line
    const char* suffix = "\n";
    CoreDumpSymbolStyle* symbolStyle = nullptr;  // null: CoreDumpSymbolStyleLegacyUtil
};

using BacktracePrintFn = void (*)(void* data, const char* format, ...);

// Prints the stack twice, first with registers, then with symbols, a line at a time. Null options
// are the defaults.
void Backtrace_Print(const BacktraceOptions* options, BacktracePrintFn print, void* data);

// Logs where the program's objects lie in memory: those without a path, or all of them between two
// lines of their own.
void Backtrace_LogLoadedObjects(bool all);
