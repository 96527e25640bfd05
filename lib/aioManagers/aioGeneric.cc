/*
 * Turns queued transfers, ioctls, reservations and syncs into blocking calls on a worker group and
 * hands the results to completion functions. Submit packs a request into a pool block, Run
 * executes it and Complete reports and frees it; without a group, a completion function or the
 * permission to be asynchronous, the same three steps run in the caller. For direct files Transfer
 * widens odd requests to whole blocks, while WriteRanges keeps writers of the same blocks apart.
 * InitEx creates the group and the lock, and Stop drains and drops them, but files may outlive
 * both.
 */
#include "lib/aioManagers/aioGeneric.h"

#include <strings.h>
#include <sys/uio.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "lib/aioManagers/keptRequest.h"
#include "lib/aioManagers/writeRanges.h"
#include "lib/aiomgr/aioFile.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/containers/blockPool.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/workerLib/workerLib.h"

namespace {

// What an AIOHandle of this manager points to. Open gives it away and Close deletes it, after
// waiting for the tag, because requests hold a plain reference to the file.
struct GenericFile : AIOFile {
    const uint64_t tag = Worker_NewTag();  // of all its requests
    // A count, so that several parties can demand synchronous running at once; workers get
    // requests while it is 0.
    std::atomic<int32_t> forceSync = 0;
    std::unique_ptr<WriteRanges> writes;  // null unless only whole blocks can be written
};

struct Request;
using RunFn = AIOMgrError (*)(Request& request);

// Built by placement new in a block of `requests` and destroyed by hand in Complete. Whoever runs
// it writes `bytes` and `result`, which Complete then reports.
struct Request {
    GenericFile& file;
    const RunFn run;
    const KeptRequest io;
    // Of an ioctl: its number and argument. Of a reservation: the size.
    const uint64_t value;
    void* const argument;
    // Stays 0 for ioctls, reservations and syncs; only Transfer sets it.
    uint64_t bytes = 0;  // transferred
    AIOMgrError result = AIOMGR_SUCCESS;
};

bool registered;
WorkerGroup* group;  // null while the manager isn't started
// Also serves files that are still open after the manager's end.
BlockPool requests{.blockSize = sizeof(Request)};
std::unique_ptr<MXUserExclLock> lock;  // guards `files`; null while the manager isn't started
std::vector<GenericFile*> files;       // open ones
// Set by the AIOGenericCachedReads scopes of this thread and read by Queue.
thread_local AIOGenericCachedReads::Way cachedReads = AIOGenericCachedReads::Way::Unset;

// ---- Running requests ---------------------------------------------------------------------------

AIOMgrError ReadBlocks(Request& request, uint64_t start, uint64_t end) {
    const KeptRequest& io = request.io;
    // With an alignment of 512, for example, 10 bytes at 3000 lead to a read from 2560 to 3072,
    // and the wanted bytes lie at 440 in the buffer.
    const DirectBuffer buffer = AllocateDirectBuffer(end - start);
    const iovec whole = {buffer.get(), end - start};
    size_t moved;
    const FileIOResult result =
        FileIO_Preadv(request.file.file, {&whole, 1}, start, end - start, &moved);
    // The file may end within the last block, behind what was asked for.
    const uint64_t needed = io.offset - start + io.size;
    // In a file of 9000 bytes, again with blocks of 512, 10 bytes at 8990 need 296 bytes from 8704
    // on, which is just what the file has left. The read ends early and still succeeds, whereas 11
    // bytes would need 297 and fail.
    if (result != FIO_SUCCESS && !(result == FIO_EOF && moved >= needed)) {
        return AIOMgr_ErrorFromFileIO(result);
    }
    IOV_ScatterFromBuffer(buffer.get() + (io.offset - start), io.size, io.entries);
    return AIOMGR_SUCCESS;
}

// The blocks are taken (WriteRanges). Sets `atEnd` instead when the file ends before `end` and the
// caller hasn't taken all that follows.
AIOMgrError ChangeBlocks(Request& request, uint64_t start, uint64_t end, bool* atEnd) {
    const KeptRequest& io = request.io;
    const FileIODescriptor& file = request.file.file;
    const uint64_t size = end - start;
    const uint64_t requestEnd = io.offset + io.size;
    const DirectBuffer buffer = AllocateDirectBuffer(size);
    const iovec whole = {buffer.get(), size};

    // Equal to `end` means that the length needs no correction after the write.
    uint64_t fileEnd = end;
    // When the sizes agree, the request covers its blocks completely and only its memory is
    // unaligned, so no old bytes have to be read.
    if (size != io.size) {
        size_t moved;
        const FileIOResult result = FileIO_Preadv(file, {&whole, 1}, start, size, &moved);
        if (result == FIO_EOF) {
            // Nothing is written yet. Transfer gives the range back and comes again with all that
            // follows taken; the blocks are then read anew, since others may have changed the file
            // in between.
            if (!*atEnd) {
                *atEnd = true;
                return AIOMGR_SUCCESS;
            }
            // Between the old end and the request's start the file must read as zeros.
            memset(buffer.get() + moved, 0, size - moved);
            // A file of 1000 bytes that gets 1000 more at 100 ends at 1100, not at the block's
            // border. A write that ends before the old end keeps the old length.
            fileEnd = std::max(start + moved, requestEnd);
        } else if (result != FIO_SUCCESS) {
            return AIOMgr_ErrorFromFileIO(result);
        }
    }
    *atEnd = false;
    // Must come after the read, which fills the same buffer and would overwrite the new bytes.
    IOV_GatherToBuffer(io.entries, buffer.get() + (io.offset - start), io.size);
    const FileIOResult result = FileIO_Pwritev(file, {&whole, 1}, start, size);
    if (result != FIO_SUCCESS) {
        return AIOMgr_ErrorFromFileIO(result);
    }
    // The file's length is exact though its last block was written whole.
    return fileEnd == end || FileIO_Truncate(file, static_cast<int64_t>(fileEnd))
               ? AIOMGR_SUCCESS
               : AIOMgr_ErrorFromErrno(errno);
}

// Runs on a worker or in the submitting thread. Requests of ordinary files, and empty ones, pass
// straight through; those of direct files do so if both their range and their memory are aligned,
// and go through a buffer of whole blocks otherwise.
AIOMgrError Transfer(Request& request) {
    const KeptRequest& io = request.io;
    GenericFile& file = request.file;
    AIOMgrError result;
    if (file.writes == nullptr || io.size == 0) {
        result = AIOMgr_ErrorFromFileIO((io.write ? FileIO_Pwritev : FileIO_Preadv)(
            file.file, io.entries, io.offset, io.size, nullptr));
    } else if (!Hold(io.entries, io.size) || io.offset + io.size < io.offset) {
        // Checked before rounding: an offset and size whose sum wraps around would give an end
        // below the start.
        result = AIOMgr_ErrorFromErrno(EINVAL);
    } else {
        // Rounds down here and up for the end. With an alignment of 512, 2 bytes at 511 become the
        // range from 0 to 1024.
        const uint64_t start = io.offset / kDirectAlignment * kDirectAlignment;
        const uint64_t end =
            (io.offset + io.size + kDirectAlignment - 1) / kDirectAlignment * kDirectAlignment;
        const bool aligned = end - start == io.size && AreDirectAligned(io.entries);
        if (!io.write) {
            result = aligned ? AIOMgr_ErrorFromFileIO(
                                   FileIO_Preadv(file.file, io.entries, io.offset, io.size))
                             : ReadBlocks(request, start, end);
        } else if (aligned) {
            // Needs no old bytes, yet takes its range: another thread that has read these blocks
            // to change a part would otherwise write the old contents back over this data.
            const WriteRanges::Scope taken(*file.writes, start, end);
            result =
                AIOMgr_ErrorFromFileIO(FileIO_Pwritev(file.file, io.entries, io.offset, io.size));
        } else {
            // At the file's end the length is set after the write, which would cut off what others
            // have written behind it.
            bool atEnd = false;
            // Runs at most twice. The second pass holds everything from the start on, so it can
            // set the length itself, and ChangeBlocks then leaves `atEnd` false or returns an
            // error.
            do {
                const WriteRanges::Scope taken(*file.writes, start, atEnd ? UINT64_MAX : end);
                result = ChangeBlocks(request, start, end, &atEnd);
            } while (atEnd && result == AIOMGR_SUCCESS);
        }
    }
    // A request counts as a whole: a read that meets the file's end reports 0 bytes, even if some
    // were read.
    request.bytes = result == AIOMGR_SUCCESS ? io.size : 0;
    return result;
}

AIOMgrError RunIoctl(Request& request) {
    return AIOFile_Ioctl(request.file.file, request.value, request.argument);
}

AIOMgrError Reserve(Request& request) {
    return FileIO_SetAllocSize(request.file.file, static_cast<int64_t>(request.value))
               ? AIOMGR_SUCCESS
               : AIOMgr_ErrorFromErrno(errno);
}

AIOMgrError RunSync(Request& request) { return AIOMgr_Sync(&request.file); }

// Leaves the result in the request, because the completion function is called from Complete and
// not from the worker's part.
void Run(void* data) {
    auto* const request = static_cast<Request*>(data);
    request->result = request->run(*request);
}

void Complete(void* data) {
    auto* const request = static_cast<Request*>(data);
    if (request->io.done != nullptr) {
        request->io.done(request->io.clientData, request->io.id, request->bytes, request->result);
    }
    // The pool hands out raw memory, so the members must be destroyed before the block goes back.
    // The completion function has been called by now, as it takes its arguments from the request.
    request->~Request();
    BlockPool_Free(request);
}

// Reads what the host has in its cache, without waiting for the disk. False when some of it isn't
// there, or the file system can't tell: the entries may be half filled then.
bool ReadCached(const GenericFile& file, const AIORequest& io) {
    const size_t room =
        std::accumulate(io.entries.begin(), io.entries.end(), size_t{0},
                        [](size_t sum, const iovec& entry) { return sum + entry.iov_len; });
    // The kernel sees the entries and not `size`, so the two must agree. A short read, as at the
    // file's end, counts as a miss, and the ordinary way then reads everything again and finds the
    // proper error.
    return room == io.size &&
           preadv2(file.file.fd.Get(), io.entries.data(), static_cast<int>(io.entries.size()),
                   static_cast<off_t>(io.offset), RWF_NOWAIT) == static_cast<ssize_t>(io.size);
}

// With a completion function the return value is AIOMGR_PENDING even if the request has already
// run and been reported here; without one it is the request's own result.
AIOMgrError Submit(AIOHandle* handle, RunFn run, const AIORequest& io, uint64_t value,
                   void* argument) {
    auto& file = *static_cast<GenericFile*>(handle);
    auto* const request = new (BlockPool_Alloc(&requests)) Request{
        .file = file, .run = run, .io = KeptRequest(io), .value = value, .argument = argument};
    // From the dispatch on the request belongs to the worker library and Complete, which may free
    // it at any moment.
    if (io.done != nullptr && file.forceSync == 0 && group != nullptr) {
        Worker_Dispatch(group, file.tag, Run, request, Complete, request);
        return AIOMGR_PENDING;
    }
    Run(request);
    // Copied first, because Complete frees the request.
    const AIOMgrError result = request->result;
    Complete(request);
    return io.done != nullptr ? AIOMGR_PENDING : result;
}

// ---- The manager's calls ------------------------------------------------------------------------

AIOMgrError Open(const std::string& path, uint32_t accessFlags, FileIOAction action,
                 AIOHandle** handle) {
    auto file = std::make_unique<GenericFile>();
    const FileIOResult status = FileIO_Open(&file->file, path, accessFlags, action);
    if (status != FIO_SUCCESS) {
        const AIOMgrError result = AIOMgr_ErrorFromFileIO(status);
        Log("AIOGNRC: Failed to open '%s' : %s (%lx) (%#x).\n", path.c_str(),
            AIOMgr_Err2String(result), uint64_t{result}, accessFlags);
        return result;
    }
    if (accessFlags & FIO_DIRECT) {
        file->writes = std::make_unique<WriteRanges>();
    }
    // Needs a started manager: `lock` exists between AIOGeneric_InitEx and Stop.
    const ExclLockScope scope(lock.get());
    files.push_back(file.get());
    *handle = file.release();
    return AIOMGR_SUCCESS;
}

// Waits by the file's tag, thus for all its requests whatever ids are given. Without a group
// requests run in the call, so none can be pending.
bool Wait(AIOHandle* handle, std::span<const uint32_t>) {
    return group != nullptr && Worker_WaitTag(static_cast<GenericFile*>(handle)->tag);
}

AIOMgrError Close(AIOHandle* handle) {
    Wait(handle, {});
    const std::unique_ptr<GenericFile> file(static_cast<GenericFile*>(handle));
    {
        // `lock` is null when a file is closed after Stop, but the file is still in the list and
        // has to leave it.
        const ExclLockScope scope(lock.get());
        std::erase(files, file.get());
    }
    return AIOMgr_ErrorFromFileIO(FileIO_Close(&file->file));
}

AIOMgrError Queue(AIOHandle* handle, const AIORequest& request) {
    const auto& file = *static_cast<GenericFile*>(handle);
    // Direct files are left out, as are requests without a completion function. A miss does no
    // harm, for Submit's read fills the entries again.
    if (cachedReads == AIOGenericCachedReads::Way::InCall && !request.write &&
        request.done != nullptr && file.writes == nullptr && ReadCached(file, request)) {
        request.done(request.clientData, request.id, request.size, AIOMGR_SUCCESS);
        return AIOMGR_PENDING;
    }
    return Submit(handle, Transfer, request, 0, nullptr);
}

AIOMgrError Ioctl(AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
                  AIOMgrCompletionFn done, void* clientData) {
    return Submit(handle, RunIoctl, {.id = id, .done = done, .clientData = clientData}, request,
                  argument);
}

AIOMgrError SetAllocSize(AIOHandle* handle, uint64_t size, AIOMgrCompletionFn done,
                         void* clientData) {
    return Submit(handle, Reserve, {.done = done, .clientData = clientData}, size, nullptr);
}

AIOMgrError StartSync(AIOHandle* handle, AIOMgrCompletionFn done, void* clientData) {
    return Submit(handle, RunSync, {.done = done, .clientData = clientData}, 0, nullptr);
}

// Calls with true and false must be paired, since any count other than 0 keeps requests in the
// call. The count rises before the wait: in the other order a request queued in between could
// still reach a worker.
void ForceSyncMode(AIOHandle* handle, bool on) {
    static_cast<GenericFile*>(handle)->forceSync += on ? 1 : -1;
    if (on) {
        Wait(handle, {});
    }
}

// ---- Start and end ------------------------------------------------------------------------------

bool Start() {
    FileIO_OptionsInit();
    return true;
}

void Stop() {
    // Exit and AIOGeneric_Exit both lead here, so a second call must do nothing.
    if (group == nullptr) {
        return;
    }
    // They are reported and not closed: their owners still hold the handles, and the list keeps
    // them until Close.
    for (const GenericFile* file : files) {
        Log("AIOGNRC: handle %p not closed '%s'\n", static_cast<const void*>(file),
            file->file.fileName.c_str());
    }
    // Pending requests use the group and blocks of the pool, so they must finish before either
    // goes. Once `group` is null, Submit runs what still comes in the call.
    Worker_WaitGroup(group);
    Worker_FreeGroup(group);
    group = nullptr;
    BlockPool_Destroy(&requests);
    lock.reset();
}

void Exit() {
    Stop();
    // Lets the next AIOGeneric_InitEx add the manager again.
    registered = false;
}

struct DiskCount {
    int ide = 0, scsi = 0, passthru = 0;

    // Hard disks count for the bus they are on, CD-ROMs and pass-through devices in `passthru` on
    // whichever bus, and other types not at all.
    void Add(int DiskCount::*bus, const std::string& type) {
        const auto isOneOf = [&](std::initializer_list<const char*> names) {
            return std::any_of(names.begin(), names.end(), [&](const char* name) {
                return strcasecmp(type.c_str(), name) == 0;
            });
        };
        if (isOneOf({"disk", "scsi-hardDisk", "ata-hardDisk", "rawDisk", "plainDisk"})) {
            this->*bus += 1;
        } else if (isOneOf({"cdrom-raw", "cdrom-image", "atapi-cdrom", "scsi-passthru"})) {
            passthru++;
        }
    }
};

DiskCount CountDisks() {
    DiskCount count;
    for (int bus = 0; bus < 2; bus++) {
        for (int device = 0; device < 2; device++) {
            // IDE has no key for the adapter itself, unlike the buses below, where targets of an
            // absent adapter are skipped. A device without a type counts as a disk.
            if (ConfigDB_GetBool(false, "ide%d:%d.present", bus, device)) {
                count.Add(&DiskCount::ide,
                          *ConfigDB_GetString("disk", "ide%d:%d.deviceType", bus, device));
            }
        }
    }
    // All of these take many requests at once, and count alike.
    struct Kind {
        const char* name;
        int adapters, targets;
    };
    for (const Kind& kind : {Kind{"scsi", 4, 16}, Kind{"sata", 4, 30}, Kind{"nvme", 4, 15}}) {
        for (int adapter = 0; adapter < kind.adapters; adapter++) {
            if (!ConfigDB_GetBool(false, "%s%d.present", kind.name, adapter)) {
                continue;
            }
            for (int target = 0; target < kind.targets; target++) {
                if (ConfigDB_GetBool(false, "%s%d:%d.present", kind.name, adapter, target)) {
                    count.Add(&DiskCount::scsi, *ConfigDB_GetString("disk", "%s%d:%d.deviceType",
                                                                    kind.name, adapter, target));
                }
            }
        }
    }
    return count;
}

// The first disk that isn't on IDE gets 16 threads, each further one half as many.
int ThreadsFor(const DiskCount& disks) {
    // One IDE disk, one CD-ROM and two SCSI disks give 1 + 2 + 1 + 16 + 8 = 28.
    int threads = 1 + 2 * disks.ide + disks.passthru;
    // From the sixth disk on the share would be 16 >> 5 = 0; the limit also keeps the shift below
    // the width of an int when there are dozens of disks.
    for (int i = 0; i < std::min(disks.scsi, 5); i++) {
        threads += 16 >> i;
    }
    return threads;
}

void PowerOff(Device*) { AIOGeneric_Exit(); }

}  // namespace

bool AIOGeneric_Init() {
    int threads = ConfigDB_GetInt32(0, "aiomgr.numThreads");
    if (threads != 0) {
        Log("AIOGNRC: numThreads=%d\n", threads);
    } else {
        const DiskCount disks = CountDisks();
        threads = ThreadsFor(disks);
        Log("AIOGNRC: numThreads=%d ide=%d, scsi=%d, passthru=%d\n", threads, disks.ide, disks.scsi,
            disks.passthru);
    }
    // A negative setting gives one thread; converted to unsigned as it is, it would ask for
    // billions.
    return AIOGeneric_InitEx(static_cast<uint32_t>(std::max(threads, 1)));
}

// A repeated call leaves a running group as it is, whatever number it asks for. Registration is
// tested separately, because AIOGeneric_Exit can end the group while the manager stays registered.
bool AIOGeneric_InitEx(uint32_t threads) {
    if (!registered) {
        registered = AIOMgr_AddMgr(&gGenericAIOMgrInterface);
    }
    if (group == nullptr) {
        group = Worker_CreateGroup(threads, 0, __func__);
        lock.reset(MXUser_CreateExclLock("aioGenericLock", 0xff000000));
        // Comes last, since Open uses the lock and requests need the group.
        AIOMgr_EnableMgr(true, &gGenericAIOMgrInterface);
    }
    return true;
}

// Only the outermost scope of a thread can choose InCall. Any scope within it, even within one
// that didn't want cached reads, gets Ordinary.
AIOGenericCachedReads::AIOGenericCachedReads(bool wanted)
    : outer_(std::exchange(cachedReads,
                           wanted && cachedReads == Way::Unset ? Way::InCall : Way::Ordinary)) {}

// Scopes must end on their own thread and in reverse order, as local variables do, or a stale way
// would remain.
AIOGenericCachedReads::~AIOGenericCachedReads() { cachedReads = outer_; }

void AIOGeneric_Exit() {
    if (registered) {
        // Disabled before Stop, so that no new file is opened while the lock and the group go
        // away.
        AIOMgr_EnableMgr(false, &gGenericAIOMgrInterface);
    }
    Stop();
}

// The AIOFile functions stand here directly, so these calls don't pass through Submit and are no
// part of what Wait waits for.
const AIOMgrInterface gGenericAIOMgrInterface = {
    .name = "Generic",
    .init = Start,
    .exit = Exit,
    .open = Open,
    .close = Close,
    .queue = Queue,
    .ioctl = Ioctl,
    .wait = Wait,
    .getSize = AIOFile_GetSize,
    .truncate = AIOFile_Truncate,
    .sync = AIOFile_Sync,
    .startSync = StartSync,
    .isAsync = [](AIOHandle*) { return true; },
    .forceSyncMode = ForceSyncMode,
    .supportsFileSize = AIOFile_SupportsFileSize,
    .getAllocSize = AIOFile_GetAllocSize,
    .setAllocSize = SetAllocSize,
    .getAccessFlags = AIOFile_GetAccessFlags,
};

POWERON_ROW(65, "AIOGeneric", AIOGeneric_Init, PowerOff);
