// Backtraces for the log, and through callers' own output functions.
#include <unwind.h>

#include <cstdarg>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/panic/backtrace.h"
#include "lib/string/str.h"

namespace {

void LogLine(void*, const char* format, ...) {
    char line[509 + 1];
    va_list args;
    va_start(args, format);
    Str_Vsnprintf(line, sizeof line - 1, format, args);
    va_end(args);
    const size_t length = strlen(line);
    if (length == 0 || line[length - 1] != '\n') {
        strcpy(line + length, "\n");
    }
    Log("%s", line);
}

void Print(int bugNumber, uintptr_t lowestStackAddress, UtilPrintFn print, void* data) {
    BacktraceOptions options;
    options.bugNumber = static_cast<uint32_t>(bugNumber);
    options.lowestStackAddress = lowestStackAddress;
    Backtrace_Print(&options, print, data);
}

}  // namespace

// The lowest stack address of the frames above the function that asks: its own frame ends with the
// saved frame pointer and the return address.
#define CALLERS_FRAMES() (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) + 17)

__attribute__((noinline)) void Util_Backtrace(int bugNumber) {
    Print(bugNumber, CALLERS_FRAMES(), LogLine, nullptr);
}

__attribute__((noinline)) void Util_BacktraceWithFunc(int bugNumber, UtilPrintFn print,
                                                      void* data) {
    Print(bugNumber, CALLERS_FRAMES(), print, data);
}

void Util_BacktraceFromPointer(uintptr_t stackAddress) { Print(0, stackAddress, LogLine, nullptr); }

void Util_BacktraceFromPointerWithFunc(uintptr_t stackAddress, UtilPrintFn print, void* data) {
    Print(0, stackAddress, print, data);
}

size_t Util_BacktraceToBuffer(uintptr_t stackAddress, std::span<uintptr_t> instructionPointers) {
    struct Walk {
        uintptr_t stackAddress;
        std::span<uintptr_t> instructionPointers;
        size_t count = 0;
    } walk = {stackAddress, instructionPointers};
    _Unwind_Backtrace(
        [](_Unwind_Context* frame, void* data) {
            auto& walk = *static_cast<Walk*>(data);
            if (walk.count == walk.instructionPointers.size()) {
                return _URC_END_OF_STACK;
            }
            // Behind the first frame the stack may be another one: a signal handler has its own.
            if (walk.count > 0 || _Unwind_GetCFA(frame) >= walk.stackAddress) {
                walk.instructionPointers[walk.count++] = _Unwind_GetIP(frame);
            }
            return _URC_NO_REASON;
        },
        &walk);
    return walk.count;
}
