// A request's way: waiting -> in flight, in the kernel -> completed, its answer collected -> its
// completion runs. One that the kernel has moved in part only goes around again with the rest.
//
// The kernel signals the poll loop's event itself, which spares a request the way through another
// thread. The watcher thread collects only while threads wait for requests, or requests for room in
// the kernel; otherwise it sleeps, since each answer would wake it too.
#include "lib/aioManagers/aioLinux.h"

#include <dlfcn.h>
#include <linux/aio_abi.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "lib/aioManagers/keptRequest.h"
#include "lib/aiomgr/aioFile.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/containers/blockPool.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/thread/vthread.h"

namespace {

constexpr size_t kMaxInFlight = 200;
constexpr long kMaxCollected = 32;        // by one call
constexpr size_t kMaxSubmitted = 32;      // by one call
constexpr long kCollectNs = 100'000'000;  // how soon the watcher sees that it is to stop
constexpr long kRetryNs = 1'000'000;      // while requests wait for the kernel to take them
constexpr uint64_t kWakeUp = 0;           // in place of a request
constexpr int kMaxPerPass = 64;           // completions that run before the poll loop looks around
constexpr uint64_t kMaxHeldNs = 50'000;   // how long requests wait for others to join them
constexpr uint32_t kPollFlags = PollFlagPeriodic | PollFlagRead;
constexpr PollClassMask kPollClasses = PollMaskMain | PollMaskGuest;

// The calls of the library return 0 or more, or a negative errno.
struct AIOLibrary {
    void* handle;
    int (*setup)(int maxEvents, aio_context_t*);
    int (*destroy)(aio_context_t);
    int (*submit)(aio_context_t, long count, iocb**);
    int (*getEvents)(aio_context_t, long min, long max, io_event*, timespec* timeout);
};
AIOLibrary library;  // handle is null while it isn't loaded

struct LinuxFile : AIOFile {
    std::atomic<int32_t> forceSync = 0;
};

struct Request {
    LinuxFile& file;
    const KeptRequest io;
    const DirectBuffer bounce;  // null when the data lies in one aligned piece
    uint8_t* const data;
    uint64_t moved = 0;
    AIOMgrError result = AIOMGR_SUCCESS;
    iocb control = {};
};

// A completion that is running, after which the request is gone.
struct Running {
    const LinuxFile* file;
    uint32_t id;
    VThreadID thread;
};

struct Manager {
    aio_context_t context = 0;
    VThreadID watcher = 0;
    bool polling = false;
    std::atomic<int32_t> asyncOperations = 0;
    std::atomic<int32_t> syncOperations = 0;
    const std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("aioLinuxLock", 0xff000000)};
    // For the poll loop, and for threads that wait.
    const std::unique_ptr<MXUserEvent> completionsAvailable{
        MXUser_CreateEvent("aioLinuxCompletedOps", 0xff000000)};
    const std::unique_ptr<MXUserCondVar> progress{MXUser_CreateCondVarExclLock(lock.get())};
    const std::unique_ptr<MXUserCondVar> watcherNeeded{MXUser_CreateCondVarExclLock(lock.get())};

    // Guarded by the lock:
    bool stop = false;
    int waitingThreads = 0;
    int collectors = 0;              // threads that are asking the kernel for answers
    VThreadID pollThread = 0;        // while the poll loop runs completions
    std::deque<Request*> waiting;    // oldest first
    std::vector<Request*> inFlight;  // in any order
    std::deque<Request*> completed;  // as they were collected
    std::list<Running> running;
};
// Null while it isn't started. A process that ends in the middle of a power-on doesn't stop the
// watcher, so the end of the process must not destroy this.
std::unique_ptr<Manager>& manager = *new std::unique_ptr<Manager>;

bool registered;
// Also serves files that are still open after the manager's end.
BlockPool requests{.blockSize = sizeof(Request)};
std::vector<LinuxFile*> files;  // open ones, guarded by the manager's lock

// ---- Requests -----------------------------------------------------------------------------------

Request* MakeRequest(LinuxFile& file, const AIORequest& io) {
    const bool direct = io.entries.size() == 1 &&
                        IsDirectAligned(reinterpret_cast<uintptr_t>(io.entries[0].iov_base));
    DirectBuffer bounce = direct ? nullptr : AllocateDirectBuffer(io.size);
    if (bounce != nullptr && io.write) {
        IOV_GatherToBuffer(io.entries, bounce.get(), io.size);
    }
    uint8_t* const data = direct ? static_cast<uint8_t*>(io.entries[0].iov_base) : bounce.get();
    return new (BlockPool_Alloc(&requests))
        Request{.file = file, .io = KeptRequest(io), .bounce = std::move(bounce), .data = data};
}

void Complete(Request* request) {
    const KeptRequest& io = request->io;
    const bool success = request->result == AIOMGR_SUCCESS;
    if (success && !io.write && request->bounce != nullptr) {
        IOV_ScatterFromBuffer(request->data, io.size, io.entries);
    }
    if (io.done != nullptr) {
        io.done(io.clientData, io.id, success ? io.size : 0, request->result);
    }
    request->~Request();
    BlockPool_Free(request);
}

AIOMgrError ResultOfErrno(int error) {
    errno = error;
    return AIOMgr_ErrorFromFileIO(FileIO_ResultFromErrno(error));
}

// Takes in what the kernel answered. False when data is still to be moved.
bool IsFinished(Request* request, int64_t answer) {
    const KeptRequest& io = request->io;
    if (answer > 0) {
        request->moved += static_cast<uint64_t>(answer);
    }
    const uint64_t moved = request->moved;
    // EINTR: the kernel can't begin the request again by itself.
    if (answer == -EINTR || (answer > 0 && moved < io.size && IsDirectAligned(moved))) {
        return false;
    }
    if (answer >= 0 && moved == io.size) {
        request->result = AIOMGR_SUCCESS;
    } else if (answer >= 0 || (answer == -EINVAL && moved > 0 && !io.write)) {
        // EINVAL: the file ended within a block.
        request->result =
            io.write ? AIOMgr_Error(AIOMGR_KIND_FILE, FIO_DEVICE_FULL) : AIOMGR_END_OF_FILE;
    } else {
        request->result = ResultOfErrno(static_cast<int>(-answer));
    }
    return true;
}

// ---- The lists; the lock is held ----------------------------------------------------------------

// After requests were added to the completed ones; better without the lock, which the threads that
// wake up need.
void TellCompleted() {
    MXUser_SignalEvent(manager->completionsAvailable.get());
    MXUser_BroadcastCondVar(manager->progress.get());
}

void RemoveInFlight(Request* request) {
    auto& inFlight = manager->inFlight;
    const auto found = std::find(inFlight.begin(), inFlight.end(), request);
    VERIFY(found != inFlight.end());
    *found = inFlight.back();
    inFlight.pop_back();
}

iocb MakeControl(const Request& request) {
    const KeptRequest& io = request.io;
    return {
        .aio_data = reinterpret_cast<uintptr_t>(&request),
        .aio_lio_opcode = io.write ? uint16_t{IOCB_CMD_PWRITE} : uint16_t{IOCB_CMD_PREAD},
        .aio_fildes = static_cast<uint32_t>(request.file.file.fd.Get()),
        .aio_buf = reinterpret_cast<uintptr_t>(request.data + request.moved),
        .aio_nbytes = io.size - request.moved,
        .aio_offset = static_cast<int64_t>(io.offset + request.moved),
        .aio_flags = IOCB_FLAG_RESFD,
        .aio_resfd =
            static_cast<uint32_t>(MXUser_GetEventWaitHandle(manager->completionsAvailable.get())),
    };
}

// Hands waiting requests to the kernel, without the lock. What it can't take now stays, and the
// watcher tries again.
void SubmitWaiting() {
    auto& waiting = manager->waiting;
    auto& inFlight = manager->inFlight;
    while (!waiting.empty() && inFlight.size() < kMaxInFlight) {
        const size_t count =
            std::min({waiting.size(), kMaxInFlight - inFlight.size(), kMaxSubmitted});
        Request* submitted[kMaxSubmitted];
        iocb* controls[kMaxSubmitted];
        for (size_t i = 0; i < count; i++) {
            Request* const request = submitted[i] = waiting.front();
            waiting.pop_front();
            inFlight.push_back(request);
            request->control = MakeControl(*request);
            controls[i] = &request->control;
        }
        MXUser_ReleaseExclLock(manager->lock.get());
        const int answer = library.submit(manager->context, static_cast<long>(count), controls);
        MXUser_AcquireExclLock(manager->lock.get());
        // Those that were taken may be gone already. The answer tells of a failure only when it is
        // the first one's.
        const size_t taken = static_cast<size_t>(std::max(answer, 0));
        const bool failed = answer < 0 && answer != -EAGAIN && answer != -EINTR;
        for (size_t i = count; i > taken; i--) {
            RemoveInFlight(submitted[i - 1]);
            if (i > 1 || !failed) {
                waiting.push_front(submitted[i - 1]);
            }
        }
        if (failed) {
            submitted[0]->result = ResultOfErrno(-answer);
            manager->completed.push_back(submitted[0]);
            TellCompleted();
        } else if (taken == 0) {
            break;
        }
    }
    if (!waiting.empty()) {
        MXUser_SignalCondVar(manager->watcherNeeded.get());
    }
}

// Runs the oldest completion that matches, without the lock.
template <typename Condition>
bool RunCompletion(Condition matches) {
    auto& completed = manager->completed;
    const auto found = std::find_if(completed.begin(), completed.end(), matches);
    if (found == completed.end()) {
        return false;
    }
    Request* const request = *found;
    completed.erase(found);
    auto& running = manager->running;
    const auto own =
        running.insert(running.end(), {&request->file, request->io.id, VThread_CurID()});
    MXUser_ReleaseExclLock(manager->lock.get());
    Complete(request);
    MXUser_AcquireExclLock(manager->lock.get());
    running.erase(own);
    MXUser_BroadcastCondVar(manager->progress.get());
    return true;
}

// ---- The watcher thread and the poll loop -------------------------------------------------------

// The kernel's answers lie in memory that it shares with the process, where the context's address
// points. It appends at `tail`; whoever takes answers moves `head` on.
struct AnswerRing {
    uint32_t id;
    uint32_t size;  // in answers
    std::atomic<uint32_t> head;
    std::atomic<uint32_t> tail;
    uint32_t magic;
    uint32_t compatibleFeatures;
    uint32_t incompatibleFeatures;
    uint32_t headerBytes;
    io_event answers[];
};
static_assert(sizeof(AnswerRing) == 32);
constexpr uint32_t kRingMagic = 0xA10A10A1;

// Without a system call. The lock is held, and no thread is in such a call, which would take the
// same answers. -1 when the kernel's ring is of another kind.
int TakeFromRing(io_event* events) {
    auto* const ring = reinterpret_cast<AnswerRing*>(manager->context);
    if (ring->magic != kRingMagic || ring->incompatibleFeatures != 0 ||
        ring->headerBytes != sizeof(AnswerRing)) {
        return -1;
    }
    uint32_t head = ring->head;
    const uint32_t tail = ring->tail;
    int count = 0;
    for (; head != tail && count < kMaxCollected; count++) {
        events[count] = ring->answers[head];
        head = (head + 1) % ring->size;
    }
    if (count != 0) {
        ring->head = head;
    }
    return count;
}

// Takes up to kMaxCollected answers from the kernel. True when there were any.
bool Collect(long min, long timeoutNs) {
    io_event events[kMaxCollected];
    const ExclLockScope scope(manager->lock.get());
    int count = min == 0 && manager->collectors == 0 ? TakeFromRing(events) : -1;
    if (count < 0) {
        timespec timeout = {0, timeoutNs};
        manager->collectors++;
        MXUser_ReleaseExclLock(manager->lock.get());
        count = library.getEvents(manager->context, min, kMaxCollected, events, &timeout);
        MXUser_AcquireExclLock(manager->lock.get());
        manager->collectors--;
        VERIFY(count >= 0 || count == -EINTR);
    }
    for (int i = 0; i < count; i++) {
        if (events[i].data == kWakeUp) {
            continue;
        }
        auto* const request = reinterpret_cast<Request*>(events[i].data);
        RemoveInFlight(request);
        if (IsFinished(request, events[i].res)) {
            manager->completed.push_back(request);
        } else {
            manager->waiting.push_front(request);
        }
    }
    return count > 0;
}

void Watch(void*) {
    VThread_SetSchedPriority(ConfigDB_GetInt32(-10, "aioMgr.threadPriority"));
    while (true) {
        bool retry;
        {
            const ExclLockScope scope(manager->lock.get());
            SubmitWaiting();
            while (!manager->stop && manager->waitingThreads == 0 && manager->waiting.empty()) {
                MXUser_WaitCondVarExclLock(manager->lock.get(), manager->watcherNeeded.get());
            }
            if (manager->stop) {
                return;
            }
            retry = !manager->waiting.empty();
        }
        if (Collect(1, retry ? kRetryNs : kCollectNs)) {
            TellCompleted();
        }
    }
}

void CollectAll() {
    while (Collect(0, 0)) {
        MXUser_BroadcastCondVar(manager->progress.get());
    }
}

// Completions that lead to more requests don't hold up the loop. The kernel gets their requests in
// one call, and first of all, so that the rest is done while the disk works. But a completion may
// take long: it decrypts data, waits for a lock, or has the user asked about a failure.
void RunCompletions(void*) {
    CollectAll();
    {
        const ExclLockScope scope(manager->lock.get());
        const VThreadID outer = std::exchange(manager->pollThread, VThread_CurID());
        uint64_t startNs = Hostinfo_MonotonicTimeNS();
        for (int i = 0; i < kMaxPerPass && !manager->completed.empty(); i++) {
            if (!manager->waiting.empty() &&
                (manager->completed.front()->result != AIOMGR_SUCCESS ||
                 Hostinfo_MonotonicTimeNS() - startNs > kMaxHeldNs)) {
                SubmitWaiting();
                startNs = Hostinfo_MonotonicTimeNS();
            }
            RunCompletion([](const Request*) { return true; });
        }
        manager->pollThread = outer;
        SubmitWaiting();
    }
    // An answer that comes from here on signals again. Those that came before are collected now.
    (void)MXUser_TryWaitEvent(manager->completionsAvailable.get());
    CollectAll();
    const ExclLockScope scope(manager->lock.get());
    SubmitWaiting();  // the rests of those that the kernel has moved in part
    if (!manager->completed.empty()) {
        MXUser_SignalEvent(manager->completionsAvailable.get());
    }
}

// ---- The manager's calls ------------------------------------------------------------------------

AIOMgrError Open(const std::string& path, uint32_t accessFlags, FileIOAction action,
                 AIOHandle** handle) {
    if (manager == nullptr) {
        return AIOMgr_ErrorFromErrno(EINVAL);
    }
    const uint32_t flags = accessFlags | FIO_DIRECT;
    auto file = std::make_unique<LinuxFile>();
    const FileIOResult status = FileIO_Open(&file->file, path, flags, action);
    if (status != FIO_SUCCESS) {
        const AIOMgrError result = AIOMgr_ErrorFromFileIO(status);
        Log("AIOLNX: Failed to open '%s' : %s (%lx) (%#x)\n", path.c_str(),
            AIOMgr_Err2String(result), uint64_t{result}, flags);
        return result;
    }
    const ExclLockScope scope(manager->lock.get());
    files.push_back(file.get());
    *handle = file.release();
    return AIOMGR_SUCCESS;
}

bool Wait(AIOHandle* handle, std::span<const uint32_t> ids) {
    if (manager == nullptr) {
        return false;
    }
    const auto isWanted = [&](const LinuxFile* file, uint32_t id) {
        return file == handle &&
               (ids.empty() || std::find(ids.begin(), ids.end(), id) != ids.end());
    };
    const auto matches = [&](const Request* r) { return isWanted(&r->file, r->io.id); };
    const VThreadID self = VThread_CurID();
    const ExclLockScope scope(manager->lock.get());
    const auto& running = manager->running;
    // Completions that wait don't wait for each other.
    const bool inCompletion = std::any_of(running.begin(), running.end(),
                                          [=](const Running& r) { return r.thread == self; });
    const auto isUnderWay = [&] {
        return std::any_of(manager->inFlight.begin(), manager->inFlight.end(), matches) ||
               std::any_of(manager->waiting.begin(), manager->waiting.end(), matches) ||
               (!inCompletion && std::any_of(running.begin(), running.end(), [&](const Running& r) {
                   return isWanted(r.file, r.id);
               }));
    };
    bool waited = false;
    while (true) {
        SubmitWaiting();  // the poll loop may be holding requests back
        if (!RunCompletion(matches)) {
            if (!isUnderWay()) {
                return waited;
            }
            manager->waitingThreads++;
            MXUser_SignalCondVar(manager->watcherNeeded.get());
            MXUser_WaitCondVarExclLock(manager->lock.get(), manager->progress.get());
            manager->waitingThreads--;
        }
        waited = true;
    }
}

AIOMgrError Close(AIOHandle* handle) {
    Wait(handle, {});
    const std::unique_ptr<LinuxFile> file(static_cast<LinuxFile*>(handle));
    {
        const ExclLockScope scope(manager == nullptr ? nullptr : manager->lock.get());
        std::erase(files, file.get());
    }
    return AIOMgr_ErrorFromFileIO(FileIO_Close(&file->file));
}

// On the calling thread.
AIOMgrError Transfer(Request* request) {
    const KeptRequest& io = request->io;
    const FileIODescriptor& file = request->file.file;
    request->result =
        AIOMgr_ErrorFromFileIO(io.write ? FileIO_Pwrite(file, request->data, io.size, io.offset)
                                        : FileIO_Pread(file, request->data, io.size, io.offset));
    const AIOMgrError result = request->result;
    Complete(request);
    return io.done != nullptr ? AIOMGR_PENDING : result;
}

AIOMgrError Queue(AIOHandle* handle, const AIORequest& io) {
    auto& file = *static_cast<LinuxFile*>(handle);
    if (!IsDirectAligned(io.offset | io.size) || !Hold(io.entries, io.size)) {
        return AIOMgr_ErrorFromErrno(EINVAL);
    }
    Request* const request = MakeRequest(file, io);
    if (manager == nullptr) {
        return Transfer(request);
    }
    if (io.done == nullptr || file.forceSync > 0) {
        manager->syncOperations++;
        return Transfer(request);
    }
    manager->asyncOperations++;
    const ExclLockScope scope(manager->lock.get());
    manager->waiting.push_back(request);
    // While the poll loop has more completions to run, it submits what they queue afterwards.
    if (manager->completed.empty() || manager->pollThread != VThread_CurID()) {
        SubmitWaiting();
    }
    return AIOMGR_PENDING;
}

AIOMgrError Ioctl(AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
                  AIOMgrCompletionFn done, void* clientData) {
    const AIOMgrError result =
        AIOFile_Ioctl(static_cast<LinuxFile*>(handle)->file, request, argument);
    if (done == nullptr) {
        return result;
    }
    done(clientData, id, 0, result);
    return AIOMGR_PENDING;
}

void ForceSyncMode(AIOHandle* handle, bool on) {
    static_cast<LinuxFile*>(handle)->forceSync += on ? 1 : -1;
    if (on) {
        Wait(handle, {});
    }
}

// Direct I/O bypasses the host's cache, but neither the disk's own nor the file's metadata.
AIOMgrError Sync(AIOHandle* handle) {
    return fdatasync(static_cast<LinuxFile*>(handle)->file.fd.Get()) == 0
               ? AIOMGR_SUCCESS
               : AIOMgr_ErrorFromErrno(errno);
}

// ---- Start and end ------------------------------------------------------------------------------

// It may be waiting for the kernel, which a request ends that is answered at once. A kernel that
// knows none of this kind (before 4.18) leaves the watcher to its timeout.
void StopWatcher() {
    {
        const ExclLockScope scope(manager->lock.get());
        manager->stop = true;
        MXUser_SignalCondVar(manager->watcherNeeded.get());
    }
    MXUser_SignalEvent(manager->completionsAvailable.get());
    iocb control = {.aio_data = kWakeUp,
                    .aio_lio_opcode = IOCB_CMD_POLL,
                    .aio_fildes = static_cast<uint32_t>(
                        MXUser_GetEventWaitHandle(manager->completionsAvailable.get())),
                    .aio_buf = POLLIN};
    iocb* request = &control;
    library.submit(manager->context, 1, &request);
    VThread_DestroyThread(manager->watcher);
}

// Also of a start that failed on its way.
void TearDown() {
    if (manager->watcher != 0) {
        StopWatcher();
    }
    if (manager->polling) {
        Poll_CallbackRemove(kPollClasses, kPollFlags, RunCompletions, nullptr, PollDevice);
    }
    library.destroy(manager->context);
    manager.reset();
}

bool Start() {
    FileIO_OptionsInit();
    auto started = std::make_unique<Manager>();
    const int answer = library.setup(kMaxInFlight, &started->context);
    if (answer < 0) {
        Log("AIOLNX: Failed to set up io context: %d\n", -answer);
        return false;
    }
    manager = std::move(started);
    manager->polling = Poll_Callback(kPollClasses, kPollFlags, RunCompletions, nullptr, PollDevice,
                                     MXUser_GetEventWaitHandle(manager->completionsAvailable.get()),
                                     nullptr) == PollSuccess;
    if (!manager->polling) {
        Log("AIOLNX: Failed to register poll callback.\n");
    } else if (VThread_CreateThread(Watch, nullptr, "WT", &manager->watcher)) {
        return true;
    } else {
        Log("AIOLNX: Failed to create watcher thread. %s\n", Err_LastErrnoString());
    }
    TearDown();
    return false;
}

void Stop() {
    if (manager == nullptr) {
        return;
    }
    // Again while there was anything: a completion may queue requests on any file.
    bool waited;
    do {
        waited = false;
        for (LinuxFile* file : std::vector(files)) {
            waited |= Wait(file, {});
        }
    } while (waited);
    Log("AIOLNX: asyncOps=%d syncOps=%d bufferedOps=%d RMWs=%d\n", manager->asyncOperations.load(),
        manager->syncOperations.load(), 0, 0);
    TearDown();
    BlockPool_Destroy(&requests);
}

void Exit() {
    Stop();
    registered = false;
}

bool LoadLibrary() {
    if (library.handle != nullptr) {
        return true;
    }
    void* handle = dlopen("libaio.so.1", RTLD_LAZY);
    if (handle == nullptr) {
        handle = dlopen("libaio.so.1t64", RTLD_LAZY);  // the name since Debian 13
    }
    if (handle == nullptr) {
        Log("Couldn't init aioLinux: failed to dlopen libaio: %s\n", dlerror());
        return false;
    }
    const auto find = [&](const char* name, auto* function) {
        *function =
            reinterpret_cast<std::remove_pointer_t<decltype(function)>>(dlsym(handle, name));
        if (*function == nullptr) {
            Log("Couldn't init aioLinux: Failed to find symbol %s : %s\n", name, dlerror());
        }
        return *function != nullptr;
    };
    if (!find("io_setup", &library.setup) || !find("io_destroy", &library.destroy) ||
        !find("io_submit", &library.submit) || !find("io_getevents", &library.getEvents)) {
        dlclose(handle);
        return false;
    }
    library.handle = handle;
    return true;
}

void PowerOff(Device*) { AIOLinux_Exit(); }

}  // namespace

bool AIOLinux_Init() {
    if (!LoadLibrary()) {
        return true;
    }
    if (!registered) {
        registered = AIOMgr_AddMgr(&gLinuxAIOMgrInterface);
    } else if (manager == nullptr) {
        Start();
    }
    if (manager != nullptr) {
        AIOMgr_EnableMgr(true, &gLinuxAIOMgrInterface);
    }
    return true;
}

void AIOLinux_Exit() {
    if (registered) {
        AIOMgr_EnableMgr(false, &gLinuxAIOMgrInterface);
    }
    Stop();
    if (library.handle != nullptr) {
        dlclose(library.handle);
        library = {};
    }
}

const AIOMgrInterface gLinuxAIOMgrInterface = {
    .name = "Linux",
    .init = Start,
    .exit = Exit,
    .open = Open,
    .close = Close,
    .queue = Queue,
    .ioctl = Ioctl,
    .wait = Wait,
    .getSize = AIOFile_GetSize,
    .truncate = AIOFile_Truncate,
    .sync = Sync,
    .isAsync = [](AIOHandle*) { return true; },
    .forceSyncMode = ForceSyncMode,
    .supportsFileSize = AIOFile_SupportsFileSize,
    .getAllocSize = AIOFile_GetAllocSize,
    .getAccessFlags = AIOFile_GetAccessFlags,
};

POWERON_ROW(66, "AIOLinux", AIOLinux_Init, PowerOff);
