// What a panic needs: its settings, the debugger hooks, the core dump.
//
// The process's own Panic (qev/main/panic.cc) is made of these. The settings are plain variables,
// written at start-up and by the single Set calls.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// Reads "coreDumpOnPanic" (TRUE), "panic.loopOnPanic" (FALSE), "panic.breakOnPanic" (0) and
// "coreDumpFlags" (0).
void Panic_LoadSettings();

// Whether a panic is shown to the user. Cleared by code that knows that nobody should see it.
void Panic_SetMsgPostOnPanic(bool post);
bool Panic_GetMsgPostOnPanic();

void Panic_SetCoreDumpOnPanic(bool dump);
bool Panic_GetCoreDumpOnPanic();

// For good, once the process knows a key: a core file would hold it, and people send such files to
// others. Neither this process nor the kernel writes one then, whatever the settings and limits
// are.
void Panic_ForbidCoreDumps();
bool Panic_MayDumpCore();

void Panic_SetCoreDumpFlags(int32_t flags);
int32_t Panic_GetCoreDumpFlags();

// 0: nothing; 1: stop in a debugger if one is attached; others: break in any case.
void Panic_SetBreakOnPanic(int32_t value);
int32_t Panic_GetBreakOnPanic();
bool Panic_IsBreakIntoDebugger();  // the last kind

// The hooks, in the order in which a panic calls them: stop in a debugger as set above; and while
// "panic.loopOnPanic" is set, sleep, so that a debugger can attach and clear it (loopOnPanic).
void Panic_BreakOnPanic();
void Panic_LoopOnPanic();

// Called just before a core dump; does nothing.
void Panic_PreCoreDumpHook();

// Sets aside "panic.addrSpaceReservedKB" (0, at most 20,480) of address space, so that a process
// that has run out of it can still dump core. Once, at start-up.
void Panic_ReserveCoreDumpSpace();

// Gives the reserve back and writes a core dump, if there may be one; the process goes on.
void Panic_CoreDump();

// Runs a step that the panic can do without, for some seconds at most. A panic can begin with any
// lock held, and whoever then waits for it on the same thread waits for good. False when the time
// is up, or when the step has crashed: it is left where it was. Not inside another one's step.
bool Panic_TryStep(unsigned seconds, void (*step)(const void* data), const void* data);

// Whether the calling thread can still allocate memory. One that the heap's own functions have
// ended, since they found the heap damaged, has its lock. Asks once; may take some seconds.
bool Panic_CanAllocate();

// The beginning of a panic on the calling thread: formats the message, cut to `size` bytes and
// ended by a newline, prints it on the standard error stream, breaks into a debugger as set, and
// readies the log. Returns how many panics of this thread have begun before. Where another thread
// is in its panic already, the message joins its report and the call doesn't return.
int Panic_Begin(char* message, size_t size, const char* format, va_list args)
    __attribute__((format(printf, 3, 0)));
// Posts the report of the panic to the user, who has some minutes to read it. A thread that can't
// do so leaves it.
void Panic_TellUser(const char* message);
// The end of a panic that was raised during a panic: the less, the more have begun before it.
[[noreturn]] void Panic_EndNested(int earlierPanics, const char* message);

// A whole panic for programs that have none of their own. It reports the message on standard error
// and in the log, dumps core, tells the user, and ends the process with status 255. A panic during
// a panic ends it with status 1.
[[noreturn]] void Panic_Default(const char* format, va_list args)
    __attribute__((format(printf, 1, 0)));
