#include "lib/sig/sig.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <ctime>
#include <forward_list>
#include <list>
#include <memory>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/host/id.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/sig/coreDump.h"
#include "lib/thread/vthread.h"

namespace {

constexpr int kSignals = 65;
// Signals that wait for Sig_Continue, of one number. As many as the pipe holds.
constexpr size_t kMaxHeld = 512;

// What is done about a signal. Handlers on other threads may be reading an action while another
// takes its place: actions never change and stay as long as the process.
struct Action {
    SigKind kind = SigUntouched;
    bool chain = false;
    SigCallbackFn fn = nullptr;
    void* clientData = nullptr;
};
constexpr Action kUntouched;

struct Signal {
    std::atomic<const Action*> action = &kUntouched;
    SigKind ownKind = SigUntouched;  // after Sig_Init, and again when a callback is taken back
    struct sigaction previous = {};  // as found by Sig_Init
    // Guarded by `lock`, for deferred signals:
    bool busy = false;  // its callback has begun and hasn't called Sig_Continue
    std::list<siginfo_t> held;
};

Signal signals[kSignals];
bool initialised;
MXUserExclLock* lock;
int readEnd = -1;
std::atomic<int> writeEnd = -1;
std::atomic<int> writers = 0;           // handlers that may be using the write end
std::atomic<bool> pipeWasFull = false;  // and a signal was lost
thread_local jmp_buf* faultJump;
std::atomic<void (*)()> endHook = nullptr;

// The machine state of the last fatal signal, for debuggers.
[[gnu::used]] mcontext_t lastFatalContext;

bool IsFault(int signal) {
    return signal == SIGILL || signal == SIGABRT || signal == SIGBUS || signal == SIGSEGV;
}

bool EndsQuietly(int signal) {
    return signal == SIGHUP || signal == SIGINT || signal == SIGTERM || signal == SIGTSTP;
}

// A program that "nohup" has started, or a script in the background, is to be left alone by these.
bool ComesFromTerminal(int signal) {
    return signal == SIGHUP || signal == SIGINT || signal == SIGQUIT || signal == SIGTSTP;
}

bool IsFunction(const struct sigaction& action) {
    return action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN;
}

sigset_t SetOf(std::initializer_list<int> members) {
    sigset_t set;
    sigemptyset(&set);
    for (int signal : members) {
        sigaddset(&set, signal);
    }
    return set;
}

sigset_t ChangeMask(int how, const sigset_t& set) {
    sigset_t previous;
    if (const int error = pthread_sigmask(how, &set, &previous); error != 0) {
        Log("SIG pthread_sigmask failed: %s\n", Err_ErrnoToString(error));
        NOT_IMPLEMENTED();
    }
    return previous;
}

// Blocks every signal on the calling thread.
class BlockAllScope {
  public:
    BlockAllScope() {
        sigset_t all;
        sigfillset(&all);
        previous_ = ChangeMask(SIG_BLOCK, all);
    }
    ~BlockAllScope() { ChangeMask(SIG_SETMASK, previous_); }
    BlockAllScope(const BlockAllScope&) = delete;
    BlockAllScope& operator=(const BlockAllScope&) = delete;

  private:
    sigset_t previous_;
};

void SetAction(int signal, const struct sigaction& action, struct sigaction* previous) {
    if (sigaction(signal, &action, previous) != 0) {
        Log("SIG sigaction failed on signal %d: %s\n", signal, Err_LastErrnoString());
        NOT_IMPLEMENTED();
    }
}

// ---- Inside the handler ----------------------------------------------------------------------

void CallPrevious(int signal, siginfo_t* info, void* context) {
    const struct sigaction& previous = signals[signal].previous;
    if (!IsFunction(previous)) {
        return;
    }
    if (previous.sa_flags & SA_SIGINFO) {
        previous.sa_sigaction(signal, info, context);
    } else {
        previous.sa_handler(signal);
    }
}

void Queue(const siginfo_t& info) {
    writers++;
    const int end = writeEnd;
    if (end >= 0 && write(end, &info, sizeof info) != sizeof info) {
        if (errno == EAGAIN) {
            pipeWasFull = true;
        } else {
            Log("Could not queue signal %d (error %d)\n", info.si_signo, errno);
        }
    }
    writers--;
}

// A stack for the faults of the calling thread. One that has used up its own would otherwise end
// the process without a word.
class FaultStack {
  public:
    FaultStack() {
        if (stack_.ss_sp != MAP_FAILED) {
            sigaltstack(&stack_, nullptr);
        }
    }
    ~FaultStack() {
        const stack_t none = {.ss_flags = SS_DISABLE};
        if (stack_.ss_sp != MAP_FAILED && sigaltstack(&none, nullptr) == 0) {
            munmap(stack_.ss_sp, stack_.ss_size);
        }
    }
    FaultStack(const FaultStack&) = delete;
    FaultStack& operator=(const FaultStack&) = delete;

  private:
    static constexpr size_t kSize = 256 * 1024;  // a whole panic runs on it
    const stack_t stack_ = {.ss_sp = mmap(nullptr, kSize, PROT_READ | PROT_WRITE,
                                          MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0),
                            .ss_size = kSize};
};

void GiveFaultStack() { static thread_local FaultStack stack; }

// Reads the stack as it is, whatever the compiler's checks think of it.
__attribute__((no_sanitize("address"))) void LogRegisters(const mcontext_t& context) {
    const auto r = [&](int index) { return static_cast<unsigned long>(context.gregs[index]); };
    Log("SIGNAL: rip 0x%lx rsp 0x%lx rbp 0x%lx\n", r(REG_RIP), r(REG_RSP), r(REG_RBP));
    Log("SIGNAL: rax 0x%lx rbx 0x%lx rcx 0x%lx rdx 0x%lx rsi 0x%lx rdi 0x%lx\n", r(REG_RAX),
        r(REG_RBX), r(REG_RCX), r(REG_RDX), r(REG_RSI), r(REG_RDI));
    Log("        r8 0x%lx r9 0x%lx r10 0x%lx r11 0x%lx r12 0x%lx r13 0x%lx r14 0x%lx r15 0x%lx\n",
        r(REG_R8), r(REG_R9), r(REG_R10), r(REG_R11), r(REG_R12), r(REG_R13), r(REG_R14),
        r(REG_R15));
    for (int i = 0; i < 8; i++) {
        const auto* const stack = reinterpret_cast<const unsigned long*>(r(REG_RSP)) + 2 * i;
        unsigned long words[2];
        if (CoreDump_ReadMemory(words, stack, sizeof words)) {
            Log("SIGNAL: stack %p : 0x%016lx 0x%016lx\n", static_cast<const void*>(stack), words[0],
                words[1]);
        }
    }
}

// Ends the process, or stops it until it is continued.
void DoSystemsAction(int signal) {
    struct sigaction systems = {}, ours;
    systems.sa_handler = SIG_DFL;
    SetAction(signal, systems, &ours);
    pthread_kill(pthread_self(), signal);
    const sigset_t previous = ChangeMask(SIG_UNBLOCK, SetOf({signal}));
    ChangeMask(SIG_SETMASK, previous);
    SetAction(signal, ours, nullptr);
}

void DoDefault(int signal, siginfo_t* info, const ucontext_t& context) {
    const bool wasRoot = geteuid() == 0 && getuid() != 0;
    if (wasRoot) {
        Id_SetRESUid(kIdNone, getuid(), kIdNone);
    }
    static std::atomic<int> entries = 0;
    const int entry = ++entries;
    const unsigned long thread = static_cast<unsigned long>(gettid());

    // Also amid a panic, which may be writing a core dump, or waiting for its reader for minutes.
    if (EndsQuietly(signal)) {
        if (entry == 1) {  // else the thread that panics may hold the log's lock
            Log("Caught signal %d -- tid %lu (eip 0x%08lx)\n", signal, thread,
                static_cast<unsigned long>(context.uc_mcontext.gregs[REG_RIP]));
        }
        if (void (*const hook)() = endHook; hook != nullptr && signal != SIGTSTP) {
            hook();
        }
        DoSystemsAction(signal);
        if (wasRoot) {
            Id_SetRESUid(kIdNone, 0, kIdNone);
        }
        --entries;
        return;
    }
    if (entry == 2) {
        Panic("Loop on signal %d.\n", signal);
    } else if (entry > 2) {
        _exit(1);
    }
    lastFatalContext = context.uc_mcontext;

    Log_DisableThrottling();
    if (IsFault(signal)) {
        Log("Caught signal %d -- tid %lu (addr %p)\n", signal, thread, info->si_addr);
    } else {
        Log("Caught signal %d -- tid %lu\n", signal, thread);
    }
    LogRegisters(context.uc_mcontext);
    Util_Backtrace(0);
    ChangeMask(SIG_SETMASK, SetOf({SIGPROF, SIGVTALRM}));
    Panic("Unexpected signal: %d.\n", signal);
}

void Handle(int signal, siginfo_t* info, void* context) {
    auto* const interrupted = static_cast<ucontext_t*>(context);
    if (IsFault(signal) && faultJump != nullptr) {
        jmp_buf* const buffer = faultJump;
        faultJump = nullptr;
        ChangeMask(SIG_SETMASK, interrupted->uc_sigmask);
        longjmp(*buffer, signal);
    }
    ErrnoGuard keep;
    VThread_SetIsInSignalHandler(true);
    const Action& action = *signals[signal].action.load();
    if (action.chain && (action.kind == SigDefault || action.kind == SigImmediate)) {
        CallPrevious(signal, info, context);
    }
    switch (action.kind) {
        case SigDefault:
            if (!action.chain) {
                DoDefault(signal, info, *interrupted);
            }
            break;
        case SigDeferred:
            Queue(*info);
            break;
        case SigImmediate:
            action.fn(signal, info, context, action.clientData);
            break;
        case SigNone:
            break;
        default:
            NOT_REACHED();
    }
    VThread_SetIsInSignalHandler(false);
}

// ---- In the poll loop ------------------------------------------------------------------------

void Deliver(siginfo_t info) {
    const int number = info.si_signo;
    VERIFY(number > 0 && number < kSignals);
    Signal& signal = signals[number];
    const Action& action = *signal.action.load();
    if (action.kind != SigDeferred) {
        Log("Dropping unhandled signal %d.\n", number);
        return;
    }
    {
        ExclLockScope hold(lock);
        if (signal.busy) {
            if (signal.held.size() < kMaxHeld) {
                signal.held.push_back(info);
            } else {
                pipeWasFull = true;
            }
            return;
        }
        signal.busy = true;
    }
    action.fn(number, &info, nullptr, action.clientData);
}

void DeliverHeld(void* clientData) {
    Signal& signal = *static_cast<Signal*>(clientData);
    siginfo_t info;
    {
        ExclLockScope hold(lock);
        if (signal.busy || signal.held.empty()) {
            return;
        }
        info = signal.held.front();
        signal.held.pop_front();
    }
    Deliver(info);
}

void ReadPipe(void*) {
    if (pipeWasFull.exchange(false)) {
        Log("Too many signals queued, this shouldn't happen\n");
    }
    siginfo_t info;
    const ssize_t length = read(readEnd, &info, sizeof info);
    if (length == -1 && errno == EAGAIN) {
        return;
    }
    if (length != sizeof info) {
        Log("Could not read siginfo: %d\n", static_cast<int>(length));
        NOT_IMPLEMENTED();
    }
    Deliver(info);
}

// ---- When the main thread doesn't answer -------------------------------------------------------

std::atomic<bool> endsWhenOverdue = false;

// Nothing is logged here: the log may be on the same file server.
void WatchOverdue(void*) {
    constexpr int kPatience = 10;  // seconds
    constexpr timespec kNow = {};
    const sigset_t ending = SetOf({SIGHUP, SIGINT, SIGTERM});
    int waited = 0;
    int known = 0;  // bytes in the pipe when the patience was at its end
    for (;; sleep(1)) {
        if (!endsWhenOverdue) {
            waited = 0;
            continue;
        }
        // A thread that waits in the kernel for a disk takes no signals, so they are taken here.
        for (siginfo_t info; sigtimedwait(&ending, &info, &kNow) > 0;) {
            const SigKind kind = signals[info.si_signo].action.load()->kind;
            if (kind == SigDefault) {
                DoSystemsAction(info.si_signo);
            }
            if (kind != SigNone) {
                Queue(info);
            }
        }
        int unread = 0;
        ioctl(readEnd, FIONREAD, &unread);
        if (unread == 0) {
            waited = 0;
        } else if (waited < kPatience) {
            waited++;
            known = unread;
        } else if (unread > known) {
            DoSystemsAction(SIGTERM);
        }
    }
}

}  // namespace

INIT_ROW(0, "Sig", Sig_Init, nullptr);

bool Sig_Init() {
    if (initialised) {
        Log("Sig_Init already initialized \n");
        return true;
    }
    initialised = true;
    GiveFaultStack();
    lock = MXUser_CreateExclLock("sigLock", 0xf0007000);
    int ends[2];
    if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) {
        NOT_IMPLEMENTED();
    }
    readEnd = ends[0];
    writeEnd = ends[1];
    {
        BlockAllScope block;
        static constexpr int kDefault[] = {
            SIGHUP,  SIGINT,  SIGQUIT, SIGILL,    SIGABRT, SIGBUS, SIGFPE,  SIGUSR1,   SIGSEGV,
            SIGUSR2, SIGALRM, SIGTERM, SIGSTKFLT, SIGTSTP, SIGURG, SIGXCPU, SIGVTALRM, SIGIO,
        };
        static constexpr Action kDefaultAction = {.kind = SigDefault};
        static constexpr Action kNoAction = {.kind = SigNone};
        const auto take = [](int signal, const Action& wanted) {
            struct sigaction ours = {};
            ours.sa_sigaction = Handle;
            ours.sa_flags = SA_SIGINFO | SA_RESTART;
            sigfillset(&ours.sa_mask);
            for (int fault : {SIGBUS, SIGSEGV, SIGILL}) {
                sigdelset(&ours.sa_mask, fault);
                if (signal == fault) {
                    ours.sa_flags |= SA_NODEFER | SA_ONSTACK;
                }
            }
            sigaction(signal, nullptr, &signals[signal].previous);
            const Action& action =
                ComesFromTerminal(signal) && Sig_WasIgnored(signal) ? kNoAction : wanted;
            signals[signal].ownKind = action.kind;
            signals[signal].action = &action;
            SetAction(signal, ours, nullptr);
        };
        for (int signal : kDefault) {
            take(signal, kDefaultAction);
        }
        take(SIGCHLD, kNoAction);
        // Who writes to a gone peer, or past the limit for files, hears of it from the call.
        for (int signal : {SIGPIPE, SIGXFSZ, SIGTTIN, SIGTTOU}) {
            struct sigaction ignore = {};
            ignore.sa_handler = SIG_IGN;
            SetAction(signal, ignore, nullptr);
        }
    }
    VERIFY(Poll_Callback(PollMaskMainThread, PollFlagPeriodic | PollFlagRead, ReadPipe, nullptr,
                         PollDevice, readEnd, nullptr) == PollSuccess);
    if (!ConfigDB_GetBool(false, "signal.dontUnmap")) {
        CoreDump_InitRegions();
    }
    return true;
}

void Sig_Exit() {
    if (!initialised) {
        return;
    }
    for (int number = 1; number < kSignals; number++) {
        Signal& signal = signals[number];
        if (signal.ownKind != SigUntouched) {
            SetAction(number, signal.previous, nullptr);
        }
        // One for each Sig_Continue while signals were held.
        while (Poll_CallbackRemove(PollMaskMainThread, 0, DeliverHeld, &signal, PollRTime)) {
        }
        signal.busy = false;
        signal.held.clear();
    }
    Poll_CallbackRemove(PollMaskMainThread, PollFlagPeriodic | PollFlagRead, ReadPipe, nullptr,
                        PollDevice);
    // Handlers that have begun on other threads may still write.
    const int end = writeEnd.exchange(-1);
    while (writers != 0) {
        sched_yield();
    }
    close(end);
    close(readEnd);
    CoreDump_ExitRegions();
    MXUser_DestroyExclLock(lock);
    initialised = false;
}

bool Sig_WasIgnored(int signal) { return signals[signal].previous.sa_handler == SIG_IGN; }

void Sig_RegisterCallback(int number, int flags, SigCallbackFn fn, void* clientData) {
    VERIFY(number > 0 && number < kSignals);
    Signal& signal = signals[number];
    const int kind = flags & 0xF;
    const bool chain = (flags & SigFlagChain) != 0;
    VERIFY(!chain || !IsFunction(signal.previous) || (signal.previous.sa_flags & SA_SIGINFO));

    const SigKind current = signal.action.load()->kind;
    Action action = {.kind = signal.ownKind, .chain = chain};
    if (kind == SigDefault) {
        VERIFY(current == SigDeferred || current == SigImmediate);
    } else {
        VERIFY(current == SigDefault || current == SigNone);
        VERIFY(kind == SigDeferred || kind == SigImmediate || kind == SigNone);
        action = {static_cast<SigKind>(kind), chain, fn, clientData};
    }
    BlockAllScope block;
    ExclLockScope hold(lock);
    static auto& actions = *new std::forward_list<Action>;  // never destroyed
    signal.action = &actions.emplace_front(action);
    signal.busy = false;
    signal.held.clear();
}

void Sig_Continue(int number) {
    VERIFY(number > 0 && number < kSignals);
    Signal& signal = signals[number];
    ExclLockScope hold(lock);
    signal.busy = false;
    if (!signal.held.empty()) {
        VERIFY(Poll_Callback(PollMaskMainThread, 0, DeliverHeld, &signal, PollRTime, 0, nullptr) ==
               PollSuccess);
    }
}

void Sig_Ignore(int signal, siginfo_t*, void*, void* clientData) {
    const unsigned long thread = static_cast<unsigned long>(gettid());
    if (clientData != nullptr) {
        Log("Ignored signal %d -- tid %lu (%s).\n", signal, thread,
            static_cast<const char*>(clientData));
    } else {
        Log("Ignored signal %d -- tid %lu.\n", signal, thread);
    }
    Sig_Continue(signal);
}

void Sig_SetEndHook(void (*hook)()) { endHook = hook; }

void Sig_SetEndWhenOverdue(bool on) {
    static VThreadID thread = 0;
    endsWhenOverdue = on;
    if (on && thread == 0 &&
        !VThread_CreateThread(WatchOverdue, nullptr, "overdueSignals", &thread)) {
        Log("SIG: Nobody looks whether signals are served.\n");
    }
}

void Sig_BlockThreadSignals() {
    if (initialised) {
        GiveFaultStack();
        ChangeMask(SIG_BLOCK, SetOf({SIGHUP, SIGINT, SIGQUIT, SIGUSR1, SIGUSR2, SIGALRM, SIGTSTP,
                                     SIGURG, SIGIO, SIGTERM}));
    }
}

void Sig_SetFaultJmpBuf(jmp_buf* buffer) { faultJump = buffer; }
