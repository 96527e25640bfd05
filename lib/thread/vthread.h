// Threads: the only place of the process that starts any.
//
// Every thread has a name of at most 31 bytes (longer ones are cut) and, once it is registered, an
// entry in the process-wide table, which stays until VThread_DestroyThread. Calls about "the
// calling thread" also work on threads that this library didn't start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

using VThreadID = uint64_t;  // the native handle; logged as "VThreadID=%lu"
using VThreadFn = void (*)(void* clientData);

// Registers the calling thread, the main one, as `name`, and keeps `name` as the first half of the
// names under which the host shows the threads. Later calls do nothing.
void VThread_Init(std::string_view name);
const std::string& VThread_BaseName();  // empty before VThread_Init

// Starts a thread that runs `fn` and then ends as with VThread_ExitThread(true). When the call
// returns true the thread is registered and its id is in `id`, if given, but it needn't run yet. On
// failure the result is false, `id` is 0 and a message has been appended to the calling thread's
// pending ones. A null name stands for "vthread-" and the kernel's thread id. The thread inherits
// the caller's signal mask, without the signals that are the main thread's. Stack size 0 is the
// default; one that the host refuses is replaced by it, with a warning.
[[nodiscard]] bool VThread_CreateThread(VThreadFn fn, void* clientData, const char* name,
                                        VThreadID* id);
[[nodiscard]] bool VThread_CreateThreadWithStackSize(VThreadFn fn, void* clientData,
                                                     const char* name, size_t stackSize,
                                                     VThreadID* id);
[[nodiscard]] bool VThread_CreateThreadDefault(VThreadFn fn, void* clientData, VThreadID* id);

// Forgets a thread that a create call started: waits for its end, or, called by the thread itself,
// lets it go and returns at once. To be called once for each thread.
void VThread_DestroyThread(VThreadID id);

// Ends the calling thread, running the destructors of its stack. The last registered thread ends
// the process, with status 0 when `clean`, else at once with status 1; inside a signal handler any
// thread does the latter. A thread that has ended and isn't destroyed yet counts as registered.
[[noreturn]] void VThread_ExitThread(bool clean);

// ---- The calling thread ----------------------------------------------------------------------

// The value of pthread_self without the cost of a call.
inline VThreadID VThread_CurID() { return reinterpret_cast<VThreadID>(__builtin_thread_pointer()); }

// Valid until the calling thread changes its name or ends. A thread without a name takes "host-"
// and the kernel's thread id. Allowed in signal handlers.
const char* VThread_CurName();
void VThread_SetCurName(std::string_view name);
void VThread_SetCurNameWithTid(std::string_view name);  // "NAME-TID"
void VThread_ClearCurName();

// Signal handlers mark their begin (true) and end (false); they nest.
void VThread_SetIsInSignalHandler(bool entering);
bool VThread_IsInSignalHandler();

// On the thread's own stack or on its second one. False when the bounds of its own can't be read.
bool VThread_IsAddrOnStack(const void* address);
// The thread also runs on a stack that isn't the host's doing, from now on until it ends.
void VThread_SetSecondStack(const void* low, size_t bytes);

// Negative priorities come before others; 0 is what the process was started with, and what new
// threads get. Priorities are clamped to the range, once one is set. False, with a line in the log
// and errno, when the host refuses, as it does to ordinary users who ask for more than they have;
// the priority is then unchanged.
bool VThread_SetSchedPriority(int priority);
void VThread_SetSchedPriorityRange(int minimum, int maximum);

// ---- All threads -----------------------------------------------------------------------------

void VThread_SetDefaultStackSize(size_t bytes);  // 0: the host's default
int64_t VThread_TotalStackSize();                // bytes in the stacks of the running threads
void VThread_DumpThreads();                      // to the log

// Runs on every new thread before its function; null for none. Set before threads are started.
void VThread_SetChildHook(void (*hook)());
