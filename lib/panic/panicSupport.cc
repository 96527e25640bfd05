/*
 * Keeps a panic's settings in globals and supplies the steps a panic is built from. Panic_Begin
 * formats and prints the message and lets a single thread go on; Panic_Default then logs, dumps
 * core, loops for a debugger, tells the user and exits. Steps that could block or crash run
 * through Panic_TryStep, which abandons them by longjmp. Its jump buffer and thread id are shared
 * by the whole process, so one such step may run at a time. A panic raised during a panic is
 * counted per thread and ends in Panic_EndNested.
 */
#include "lib/panic/panicSupport.h"

#include <malloc.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csetjmp>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/err.h"
#include "lib/misc/util.h"
#include "lib/sig/sig.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"
#include "lib/unicode/unicodeConvert.h"
#include "lib/user/msg.h"

namespace {

constexpr int kMaxReserveKb = 20'480;

bool msgPostOnPanic = true;
bool coreDumpOnPanic = true;
// Goes from true to false and not back: nothing here sets it again.
std::atomic<bool> mayDumpCore = true;
volatile bool loopOnPanic = false;  // cleared by a debugger
int32_t breakOnPanic = 0;
int32_t coreDumpFlags = 0;

void* reserve = nullptr;
size_t reserveSize = 0;

// Of Panic_TryStep.
std::atomic<pid_t> tryingThread = 0;
jmp_buf stepLeft;

// The alarm reaches any thread.
void LeaveStep(int) {
    const pid_t thread = tryingThread;
    // longjmp works only on the stack that called setjmp, so an alarm that lands on another thread
    // is passed on. With 0 the step is over and a late alarm is dropped.
    if (thread == gettid()) {
        longjmp(stepLeft, 1);
    } else if (thread != 0) {
        tgkill(getpid(), thread, SIGALRM);
    }
}

}  // namespace

void Panic_LoadSettings() {
    coreDumpOnPanic = ConfigDB_GetBool(true, "coreDumpOnPanic");
    loopOnPanic = ConfigDB_GetBool(false, "panic.loopOnPanic");
    breakOnPanic = ConfigDB_GetInt32(0, "panic.breakOnPanic");
    coreDumpFlags = ConfigDB_GetInt32(0, "coreDumpFlags");
}

void Panic_SetMsgPostOnPanic(bool post) { msgPostOnPanic = post; }
bool Panic_GetMsgPostOnPanic() { return msgPostOnPanic; }
void Panic_SetCoreDumpOnPanic(bool dump) { coreDumpOnPanic = dump; }
bool Panic_GetCoreDumpOnPanic() { return coreDumpOnPanic; }
bool Panic_MayDumpCore() { return mayDumpCore; }
void Panic_SetCoreDumpFlags(int32_t flags) { coreDumpFlags = flags; }
int32_t Panic_GetCoreDumpFlags() { return coreDumpFlags; }
void Panic_SetBreakOnPanic(int32_t value) { breakOnPanic = value; }
int32_t Panic_GetBreakOnPanic() { return breakOnPanic; }
bool Panic_IsBreakIntoDebugger() { return breakOnPanic > 1; }

void Panic_BreakOnPanic() {
    if (breakOnPanic == 0) {
        return;
    }
    if (breakOnPanic == 1) {
        // A debugger sees even an ignored signal.
        struct sigaction ignore = {};
        struct sigaction previous;
        ignore.sa_handler = SIG_IGN;
        // The default action of SIGTRAP ends the process, so it is ignored for the length of the
        // kill.
        sigaction(SIGTRAP, &ignore, &previous);
        kill(getpid(), SIGTRAP);
        sigaction(SIGTRAP, &previous, nullptr);
        return;
    }
    Warning("Panic: breaking into debugger\n");
    __asm__ volatile("int3");
}

void Panic_LoopOnPanic() {
    if (loopOnPanic) {
        char text[64];
        const int length = Str_Sprintf(text, sizeof text, "Looping pid=%d\n", getpid());
        (void)!write(STDERR_FILENO, text, length);
        while (loopOnPanic) {
            sleep(1);
        }
    }
}

void Panic_ForbidCoreDumps() {
    // With a limit of 0, the kernel would still hand the core to a program, if the host has one for
    // that. With 1 it doesn't, and no file is that small.
    constexpr rlimit kNone = {1, 1};
    // Holds even if setrlimit fails, since Panic_CoreDump tests this flag itself.
    mayDumpCore = false;
    if (setrlimit(RLIMIT_CORE, &kNone) != 0) {
        Warning("Panic: Can't forbid core files: %s\n", Err_LastErrnoString());
    }
}

void Panic_PreCoreDumpHook() {}

void Panic_ReserveCoreDumpSpace() {
    static std::atomic<bool> done = false;
    if (done.exchange(true)) {
        return;
    }
    int kilobytes = ConfigDB_GetInt32(0, "panic.addrSpaceReservedKB");
    if (kilobytes == 0) {
        return;
    }
    // Negative values get the maximum too: -1 and 50,000 both become 20,480 KB.
    if (kilobytes < 0 || kilobytes > kMaxReserveKb) {
        kilobytes = kMaxReserveKb;
    }
    const size_t size = size_t{1024} * kilobytes;
    // PROT_NONE takes addresses but no memory.
    void* address = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (address == MAP_FAILED) {
        return;
    }
    reserve = address;
    reserveSize = size;
    Log("Reserved virtual address space for CoreDump(addr:%p, size:%zuKB)\n", address, size / 1024);
}

void Panic_CoreDump() {
    if (reserve != nullptr) {
        munmap(reserve, reserveSize);
        // Cleared so that a second dump doesn't unmap addresses that may have a new owner by then.
        reserve = nullptr;
        reserveSize = 0;
    }
    if (mayDumpCore) {
        Sig_CoreDump();
    } else {
        Log("There is no core file, since it would hold the virtual machine's key.\n");
    }
}

bool Panic_TryStep(unsigned seconds, void (*step)(const void*), const void* data) {
    struct sigaction action = {};
    struct sigaction previousAction;
    action.sa_handler = LeaveStep;
    sigset_t alarmOnly;
    sigset_t previousMask;
    sigemptyset(&alarmOnly);
    sigaddset(&alarmOnly, SIGALRM);
    sigaction(SIGALRM, &action, &previousAction);
    // The panicking thread may have SIGALRM blocked; the alarm would then stay pending and a stuck
    // step would never be left.
    pthread_sigmask(SIG_UNBLOCK, &alarmOnly, &previousMask);
    // The first return is 0 and runs the step. A longjmp comes back here with another value, so
    // isDone is false and the step is skipped. Locks that the step took stay taken.
    const bool isDone = setjmp(stepLeft) == 0;
    if (isDone) {
        tryingThread = gettid();
        Sig_SetFaultJmpBuf(&stepLeft);
        alarm(seconds);
        step(data);
    }
    // Comes first, so that an alarm from here on finds no step to leave.
    tryingThread = 0;
    alarm(0);
    Sig_SetFaultJmpBuf(nullptr);
    pthread_sigmask(SIG_SETMASK, &previousMask, nullptr);
    sigaction(SIGALRM, &previousAction, nullptr);
    return isDone;
}

// Outside a signal handler the answer is yes without a test. Inside one, the first answer is kept
// for all later calls.
bool Panic_CanAllocate() {
    constexpr unsigned kPatienceSeconds = 5;
    if (!VThread_IsInSignalHandler()) {
        return true;
    }
    // Takes the locks of all parts of the heap, one after the other.
    static const bool canAllocate = Panic_TryStep(
        kPatienceSeconds, [](const void*) { static_cast<void>(mallinfo2()); }, nullptr);
    return canAllocate;
}

int Panic_Begin(char* message, size_t size, const char* format, va_list args) {
    static std::atomic<bool> begun = false;
    // The initial-exec model reaches the counter without a call that might allocate it on first
    // use.
    static constinit thread_local int panics __attribute__((tls_model("initial-exec"))) = 0;

    MXUser_MarkInPanic();
    int length = Str_Vsnprintf(message, size, format, args);
    if (length < 0) {
        length = static_cast<int>(strlen(message));
    }
    if (length == 0 || message[length - 1] != '\n') {
        // Two bytes stay free for the newline and the terminator: of 1024, the text gets at most
        // 1022.
        length = static_cast<int>(Str_WholeLength({message, std::min<size_t>(length, size - 2)}));
        message[length++] = '\n';
        message[length] = '\0';
    }
    Unicode_HideControls({message, static_cast<size_t>(length)});
    (void)!write(STDERR_FILENO, message, length);

    Panic_BreakOnPanic();
    Log_EnterPanic();
    Log_DisableThrottling();
    // A nested panic skips this test, as its own thread has set `begun`; waiting here would then
    // never end.
    if (panics == 0 && begun.exchange(true)) {
        // Another thread's panic is being reported and ends the process when it is done.
        Log_Level(LOG_LEVEL_PANIC, "PANIC: %s", message);
        for (;;) {
            pause();
        }
    }
    return panics++;
}

void Panic_TellUser(const char* message) {
    constexpr unsigned kReadingSeconds = 300;  // more than a message waits for its reader
    if (!Panic_CanAllocate() ||
        !Panic_TryStep(
            kReadingSeconds,
            [](const void* text) { Msg_PanicReport("%s", static_cast<const char*>(text)); },
            message)) {
        Log("Panic: the user can't be told.\n");
    }
}

// Each further level uses less: the first nested panic logs as usual, the next logs without locks,
// and later ones only write to standard error. _exit runs no exit handlers, which could panic
// again.
void Panic_EndNested(int earlierPanics, const char* message) {
    if (earlierPanics == 2) {
        Log_SetLockFree(true);
    }
    if (earlierPanics <= 2) {
        Log_Level(LOG_LEVEL_PANIC, "PANIC: %s", message);
        Log_Level(LOG_LEVEL_PANIC, "%s", "Panic loop\n");
        Util_Backtrace(0);
    }
    (void)!write(STDERR_FILENO, "Panic loop\n", 11);
    _exit(1);
}

void Panic_Default(const char* format, va_list args) {
    char message[1024];
    const int earlierPanics = Panic_Begin(message, sizeof message, format, args);
    // Doesn't return for a nested panic, so the steps below run for the first one only.
    if (earlierPanics > 0) {
        Panic_EndNested(earlierPanics, message);
    }
    Log_Level(LOG_LEVEL_PANIC, "PANIC: %s", message);
    Util_Backtrace(0);
    Panic_PreCoreDumpHook();
    if (coreDumpOnPanic) {
        Panic_CoreDump();
    }
    Panic_LoopOnPanic();
    Panic_TellUser(message);
    Log("Exiting\n");
    _exit(255);
}
