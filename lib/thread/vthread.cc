// Threads: their start and end, their names, and the table of all of them.
#include "lib/thread/vthread.h"

#include <pthread.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panic.h"
#include "lib/sig/sig.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"

namespace {

constexpr size_t kNameSize = 32;  // with the final NUL

// ---- The calling thread ----------------------------------------------------------------------

struct StackBounds {
    uintptr_t low = 0;  // the lowest usable byte, above the guard pages
    uintptr_t top = 0;  // behind the highest; both 0 when they can't be read
};

// Needs no construction or destruction, so that signal handlers and the last breaths of a thread
// can use it.
struct ThreadState {
    // Empty until a name is set or VThread_CurName makes one.
    char name[kNameSize];
    // A depth and not a flag, because one handler can interrupt another.
    int signalHandlerDepth;
    // Set even if the reading failed, so that it isn't tried again.
    bool stackWasRead;
    StackBounds stack;
    StackBounds secondStack;
};
// With constinit, an initialiser that would have to run at run time doesn't compile.
constinit thread_local ThreadState self = {};

unsigned long KernelThreadId() { return static_cast<unsigned long>(gettid()); }

// Reads the bounds once and keeps them. The exit of a thread thus takes off the same size that its
// start added, and later calls need no system query. After a failure both bounds stay 0: the size
// counts as 0 and no address is on the stack.
const StackBounds& ReadStack() {
    if (!self.stackWasRead) {
        self.stackWasRead = true;
        pthread_attr_t attributes;
        if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
            void* base;
            size_t size;
            if (pthread_attr_getstack(&attributes, &base, &size) == 0) {
                self.stack.low = reinterpret_cast<uintptr_t>(base);
                self.stack.top = self.stack.low + size;
            }
            pthread_attr_destroy(&attributes);
        }
    }
    return self.stack;
}

// Cuts the name to 31 bytes, which leaves room for the NUL.
void StoreName(std::string_view name) {
    const size_t length = std::min(name.size(), kNameSize - 1);
    memcpy(self.name, name.data(), length);
    self.name[length] = '\0';
}

// ---- The table of threads --------------------------------------------------------------------

constexpr uint32_t kTableRank = kLeafRank + 1;  // threads are started under locks of other modules

// An entry lasts from the thread's creation until VThread_DestroyThread, so a thread that has
// ended but wasn't destroyed is still in the table.
struct Threads {
    MXUserRecLock* lock = MXUser_CreateRecLock("vThreadHash", kTableRank);
    std::unordered_map<VThreadID, std::string> names;  // of the registered threads; by `lock`
};

// Never destroyed: threads may outlive the end of main.
Threads& AllThreads() {
    static Threads* threads = new Threads;
    return *threads;
}

std::string baseName;  // set once, before there are other threads
int baseNiceness = 0;  // what the process was started with; likewise
// Atomic, because threads add and subtract their stacks without the table's lock.
std::atomic<int64_t> totalStackSize = 0;

// Has to run on the thread in question, after its name is stored: it reads the caller's own stack
// and name.
void CountStackAndLogStart() {
    const StackBounds& stack = ReadStack();
    totalStackSize += static_cast<int64_t>(stack.top - stack.low);
    Log("VTHREAD %ld \"%s\" tid %d\n", static_cast<long>(VThread_CurID()), self.name, gettid());
}

// ---- Starting threads ------------------------------------------------------------------------

struct PriorityRange {
    // Both limits are kept in one atomic value, so that a reader never gets the minimum of one
    // setting with the maximum of another.
    int minimum;
    int maximum;
};

// 0 leaves the size to the system.
std::atomic<size_t> defaultStackSize = 0;
std::atomic<PriorityRange> priorityRange = PriorityRange{INT32_MIN, INT32_MAX};
std::atomic<void (*)()> vthreadChildHook = nullptr;

// Blocks signals for a scope and then restores the mask. A thread created meanwhile inherits the
// full mask; Previous() is what it should take later.
class AllSignalsBlocked {
  public:
    AllSignalsBlocked() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &previous_);
    }
    ~AllSignalsBlocked() { pthread_sigmask(SIG_SETMASK, &previous_, nullptr); }
    const sigset_t& Previous() const { return previous_; }

  private:
    sigset_t previous_;
};

struct CreateRequest {
    VThreadFn fn;
    void* clientData;
    // A copy, since the caller's string may be gone when the thread reads it. Without a value, the
    // thread names itself with its kernel id.
    std::optional<std::string> name;
    sigset_t signalMask;
};

// Profiling timers need no care: they belong to the process, so the new thread has its creator's.
void* RunThread(void* argument) {
    // Takes the request over from the creator and frees the heap block at once; the contents live
    // on in this local.
    const CreateRequest request =
        std::move(*std::unique_ptr<CreateRequest>(static_cast<CreateRequest*>(argument)));

    // Both wait for the table's lock, which the creator holds until this thread is registered.
    if (request.name) {
        VThread_SetCurName(*request.name);
    } else {
        VThread_SetCurNameWithTid("vthread");
    }
    CountStackAndLogStart();

    // On Linux a new thread inherits its creator's niceness; this puts it back to the process's
    // own, within the set range.
    VThread_SetSchedPriority(0);
    // Only now can signals arrive, when the name and the stack bounds are in place.
    pthread_sigmask(SIG_SETMASK, &request.signalMask, nullptr);
    // Must follow the line above, which replaces the whole mask.
    Sig_BlockThreadSignals();
    // Linux keeps 15 characters: "machine" and "render-worker" give "machine-render-".
    prctl(PR_SET_NAME, Str_AsprintfOrPanic("%s-%s", baseName.c_str(), self.name).c_str());
    if (auto* hook = vthreadChildHook.load()) {
        hook();
    }

    request.fn(request.clientData);
    // Doesn't return, so no result is needed here.
    VThread_ExitThread(true);
}

}  // namespace

// Only the first call counts. It belongs before any other thread starts, as the flag, the base
// name and the niceness have no lock. The caller is registered under the given name.
void VThread_Init(std::string_view name) {
    static bool initialised = false;
    if (std::exchange(initialised, true)) {
        return;
    }
    baseName = name;
    // Read before any VThread_SetSchedPriority, which adds to it.
    baseNiceness = getpriority(PRIO_PROCESS, 0);
    StoreName(name);
    CountStackAndLogStart();

    Threads& threads = AllThreads();
    RecLockScope scope(threads.lock);
    threads.names[VThread_CurID()] = self.name;
}

const std::string& VThread_BaseName() { return baseName; }

bool VThread_CreateThread(VThreadFn fn, void* clientData, const char* name, VThreadID* id) {
    return VThread_CreateThreadWithStackSize(fn, clientData, name, 0, id);
}

bool VThread_CreateThreadDefault(VThreadFn fn, void* clientData, VThreadID* id) {
    return VThread_CreateThread(fn, clientData, nullptr, id);
}

// Starts a thread and registers it before its function can run. `name` and `id` may be null. On
// failure a message is appended, `*id` becomes 0 and the result is false.
bool VThread_CreateThreadWithStackSize(VThreadFn fn, void* clientData, const char* name,
                                       size_t stackSize, VThreadID* id) {
    auto request =
        std::make_unique<CreateRequest>(CreateRequest{.fn = fn, .clientData = clientData});
    if (name != nullptr) {
        request->name = name;
    }

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (stackSize == 0) {
        stackSize = defaultStackSize;
    }
    if (stackSize != 0) {
        // A size that the system refuses is only warned of; the thread then starts with the
        // system's default.
        if (const int error = pthread_attr_setstacksize(&attributes, stackSize)) {
            Warning("Could not set child thread stack size to %zu: %s\n", stackSize,
                    Err_ErrnoToString(error));
        }
    }

    int error;
    {
        // No signal reaches the new thread before it has taken its mask.
        AllSignalsBlocked blocked;
        // Filled in before the creation, because the new thread may read the request at once.
        request->signalMask = blocked.Previous();
        // The new thread goes on when it finds itself in the table. Nobody waits for it here.
        Threads& threads = AllThreads();
        // Held from the creation to the registration. Otherwise the new thread could look for its
        // entry too early, and its own name would be lost to the one written below.
        RecLockScope scope(threads.lock);
        pthread_t thread;
        error = pthread_create(&thread, &attributes, RunThread, request.get());
        if (error == 0) {
            request.release();  // it's the new thread's
            // Uses `name` and not the request, which the new thread may already have freed.
            threads.names[thread] =
                std::string_view(name == nullptr ? "vthread" : name).substr(0, kNameSize - 1);
            // Stored under the lock, so the thread's function already finds it set.
            if (id != nullptr) {
                *id = thread;
            }
        }
    }
    pthread_attr_destroy(&attributes);

    if (error != 0) {
        Msg_AppendFormatted("@&!*@*@(msg.vthreadPosix.createThreadFailed)Cannot start thread: %s\n",
                            Err_ErrnoToString(error));
        if (id != nullptr) {
            *id = 0;
        }
        return false;
    }
    return true;
}

// Ends the registration and waits for the thread, unless it is the caller itself. An id that isn't
// in the table, such as one destroyed before, ends the process.
void VThread_DestroyThread(VThreadID id) {
    {
        Threads& threads = AllThreads();
        RecLockScope scope(threads.lock);
        // Comes before the join, after which the system may give the same id to a new thread.
        VERIFY(threads.names.erase(id) == 1);
    }
    // A thread can't join itself; detached, it is cleaned up by the system when it ends.
    if (id == VThread_CurID()) {
        pthread_detach(id);
    } else {
        // Waits without the table's lock, which the other thread still needs in
        // VThread_ExitThread.
        pthread_join(id, nullptr);
    }
}

void VThread_ExitThread(bool clean) {
    // A handler may have interrupted code that holds a lock, so the process ends at once, without
    // locks or exit handlers.
    if (VThread_IsInSignalHandler()) {
        _exit(1);
    }
    Msg_ExitThread();

    bool lastThread;
    {
        Threads& threads = AllThreads();
        RecLockScope scope(threads.lock);
        // True if the table has only this thread (1 == 1), or is empty because the thread was
        // already destroyed (0 == 0).
        lastThread = threads.names.size() == threads.names.count(VThread_CurID());
    }
    const StackBounds& stack = ReadStack();
    totalStackSize -= static_cast<int64_t>(stack.top - stack.low);

    // No handler should run on this thread while it is being taken down.
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, nullptr);
    if (!lastThread) {
        pthread_exit(reinterpret_cast<void*>(uintptr_t{!clean}));
    }
    // The last thread ends the process. An unclean end skips the exit handlers and static
    // destructors that exit() would run.
    if (!clean) {
        _exit(1);
    }
    exit(0);
}

// ---- The calling thread ----------------------------------------------------------------------

const char* VThread_CurName() {
    // A thread without a name gets one such as "host-4711" and keeps it; the table isn't told.
    if (self.name[0] == '\0') {
        Str_Sprintf(self.name, sizeof self.name, "host-%lu", KernelThreadId());
    }
    return self.name;
}

void VThread_SetCurName(std::string_view name) {
    StoreName(name);
    Threads& threads = AllThreads();
    RecLockScope scope(threads.lock);
    // Threads that aren't registered only change their own copy.
    if (auto entry = threads.names.find(VThread_CurID()); entry != threads.names.end()) {
        entry->second = self.name;
    }
}

// The id comes last, so a long name can push it past the 31 bytes that are kept.
void VThread_SetCurNameWithTid(std::string_view name) {
    VThread_SetCurName(Str_AsprintfOrPanic("%.*s-%lu", static_cast<int>(name.size()), name.data(),
                                           KernelThreadId()));
}

void VThread_ClearCurName() { VThread_SetCurName(""); }

// Calls must come in pairs: after two entries and one exit the depth is 1, still inside a handler.
void VThread_SetIsInSignalHandler(bool entering) { self.signalHandlerDepth += entering ? 1 : -1; }

bool VThread_IsInSignalHandler() { return self.signalHandlerDepth > 0; }

bool VThread_IsAddrOnStack(const void* address) {
    const auto place = reinterpret_cast<uintptr_t>(address);
    const auto isOn = [&](const StackBounds& stack) {
        // `top` itself is outside, so bounds of 0 and 0 match nothing.
        return place >= stack.low && place < stack.top;
    };
    return isOn(ReadStack()) || isOn(self.secondStack);
}

// Applies to the calling thread and replaces its earlier second stack; null and 0 bytes take it
// away.
void VThread_SetSecondStack(const void* low, size_t bytes) {
    const auto start = reinterpret_cast<uintptr_t>(low);
    self.secondStack = {.low = start, .top = start + bytes};
}

// Linux gives ordinary threads no scheduling priority, but a niceness of their own.
bool VThread_SetSchedPriority(int priority) {
    const PriorityRange range = priorityRange;
    // With a range of -5 to 10 and a base of 2, priority 20 gives niceness 12. Higher numbers mean
    // less processor time.
    const int niceness = baseNiceness + std::min(std::max(priority, range.minimum), range.maximum);
    if (setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), niceness) == 0) {
        return true;
    }
    // Logging may change errno, so it is saved for the caller.
    const int error = errno;
    Log("VTHREAD setpriority failed: %s\n", Err_ErrnoToString(error));
    errno = error;
    return false;
}

// Running threads keep their niceness until they next call VThread_SetSchedPriority.
void VThread_SetSchedPriorityRange(int minimum, int maximum) {
    priorityRange = PriorityRange{minimum, maximum};
}

// ---- All threads -----------------------------------------------------------------------------

void VThread_SetDefaultStackSize(size_t bytes) { defaultStackSize = bytes; }

int64_t VThread_TotalStackSize() { return totalStackSize; }

// Copies the table first, so that logging happens without its lock.
void VThread_DumpThreads() {
    std::vector<std::pair<VThreadID, std::string>> snapshot;
    {
        Threads& threads = AllThreads();
        RecLockScope scope(threads.lock);
        snapshot.assign(threads.names.begin(), threads.names.end());
    }
    Log("VTHREAD begin active threads\n");
    for (const auto& [id, name] : snapshot) {
        Log("VTHREAD   name=%s VThreadID=%lu\n", name.c_str(), id);
    }
    Log("VTHREAD end active threads\n");
}

// Reaches threads that haven't yet come to the hook in RunThread; null turns it off.
void VThread_SetChildHook(void (*hook)()) { vthreadChildHook = hook; }
