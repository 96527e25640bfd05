// Signals of the process, and core dumps that it writes while it goes on.
//
// After Sig_Init one handler takes the process's signals. Each has a kind:
//  - default: SIGHUP, SIGINT, SIGTERM and SIGTSTP are logged and then do what the system does;
//  every
//    other signal logs registers, stack and backtrace and ends the process with a panic;
//  - deferred: the callback runs in the poll loop of the main thread (classes 0 to 3);
//  - immediate: the callback runs inside the handler, on the thread that got the signal;
//  - none: the signal is taken and ignored. So are SIGHUP, SIGINT, SIGQUIT and SIGTSTP by default
//    where the process was started with the signal ignored, as "nohup" does with SIGHUP.
#pragma once

#include <csetjmp>
#include <csignal>
#include <cstddef>

enum SigKind : int {
    SigUntouched = 0,  // the system's disposition stays; never registered
    SigDefault = 1,
    SigDeferred = 2,
    SigInvalid = 3,  // never accepted
    SigImmediate = 4,
    SigNone = 5,
    SigFlagChain = 0x10,  // with a kind: the handler found at Sig_Init runs too, first
};

// `context` is the interrupted ucontext_t inside a handler and null in the poll loop.
using SigCallbackFn = void (*)(int signal, siginfo_t* info, void* context, void* clientData);

// Installs the handlers and the poll callback; needs an installed poll implementation. Always true;
// a host that refuses ends the process. Main thread.
bool Sig_Init();
// Gives the signals back to whoever had them before. Main thread.
void Sig_Exit();

// Whether the process was started with the signal ignored.
bool Sig_WasIgnored(int signal);

// Sets what a signal does; `kind` is a SigKind, also with SigFlagChain. A signal goes from default
// or none to another kind and from there back to default (then with null function and data); any
// other change is a fault of the caller and ends the process.
void Sig_RegisterCallback(int signal, int kind, SigCallbackFn fn, void* clientData);

// A deferred callback calls this when the signal is dealt with. Until then a further signal of the
// same number waits.
void Sig_Continue(int signal);

// A ready-made deferred callback: logs the signal, with its client data as a C string when there
// is one, and is done.
void Sig_Ignore(int signal, siginfo_t* info, void* context, void* clientData);

// Runs in the handler before a SIGHUP, SIGINT or SIGTERM ends the process, on whatever thread has
// got it. One function at most; null for none. After a panic there is no need for it.
void Sig_SetEndHook(void (*hook)());

// While a process is about to end, its main thread may have to wait for a file server that is gone,
// and serves no signals then. Where this is on, a SIGHUP, SIGINT or SIGTERM ends the process at
// once if an earlier one has been waiting for 10 seconds. Main thread; there is no Sig_Exit
// afterwards.
void Sig_SetEndWhenOverdue(bool on);

// Leaves the deferred signals to the main thread. Every thread made by lib/thread calls it; does
// nothing before Sig_Init.
void Sig_BlockThreadSignals();

// While a buffer is set, a SIGILL, SIGABRT, SIGBUS or SIGSEGV of the calling thread jumps there
// with the signal's number and clears the setting. `buffer` is filled with setjmp or
// sigsetjmp(…, 0) and must stay valid until it is cleared with null.
void Sig_SetFaultJmpBuf(jmp_buf* buffer);

// Core dumps of a process that changes its user.
void Sig_SetSetUid();

enum class SigCoreRegion {
    Include,  // dump the range even where it is shared or a device's memory
    Exclude,  // leave it out
    Forget,   // as the system sees fit again; `address` is that of the range as it was set
};
// How core dumps treat a range of memory, in whole pages. Does nothing when "signal.dontUnmap" is
// set.
void Sig_SetCoreDumpRegion(SigCoreRegion, void* address, size_t length);

// Writes a core dump of the process through a child and logs where it is; the process goes on.
// Blocks until the dump is written, for two minutes at most.
void Sig_CoreDump();
