// Disk I/O that doesn't wait: files that are read and written through a manager, chosen by name.
//
//     AIOHandle* disk;
//     AIOMgrError error = AIOMgr_Open(&disk, path, FIO_READ | FIO_WRITE, FIO_ACT_OPEN, "Generic");
//     if (error != AIOMGR_SUCCESS) { ... AIOMgr_Err2String(error) ... }
//     error = AIOMgr_Queue(disk, {.entries = entries, .write = false, .offset = 4096, .size = 512,
//                                 .id = 7, .done = ReadDone, .clientData = device});
//     // Pending: ReadDone(device, 7, bytes, result) has run or will run. Else `error` tells how
//     // it went, and ReadDone doesn't run.
//
// | manager   | requests run                       | completions run                           |
// |-----------|------------------------------------|-------------------------------------------|
// | "Simple"  | in the call                        | in the call                               |
// | "Generic" | on worker threads                  | in the poll loop, or on a waiting thread  |
// | "Linux"   | in the kernel, past the host cache | in the poll loop, or on a waiting thread  |
//
// "Generic" does short reads in the call for who asks for it (AIOGenericCachedReads).
//
// Others are added by their modules (aioMgrInterface.h). A completion runs exactly once for each
// request that was answered with "pending", without any lock of the manager held; it may queue
// requests and wait. Requests of one handle may run in any order and at the same time: a caller to
// whom the order matters waits for one before it queues the next.
//
// All calls may be made on any thread. A handle is closed once, while no other call uses it but the
// AIOMgr_Wait that runs the completion that closes it.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "lib/file/fileIO.h"

// ---- Results ---------------------------------------------------------------------------------

// What happened, in the low byte. Stored and passed on as numbers.
enum AIOMgrErrorKind : uint8_t {
    AIOMGR_KIND_SUCCESS = 0,  // sub-error: what an ioctl returned
    AIOMGR_KIND_PENDING = 1,
    AIOMGR_KIND_SYSTEM = 2,  // sub-error: errno
    AIOMGR_KIND_FILE = 3,    // sub-error: FileIOResult
    AIOMGR_KIND_NO_MANAGER = 5,
    AIOMGR_KIND_SECTOR_SIZE = 6,
    AIOMGR_KIND_END_OF_FILE = 9,
    AIOMGR_KIND_CORRUPT = 10,
    AIOMGR_KIND_READ_ONLY = 11,
    AIOMGR_KIND_AUTHD = 12,
    AIOMGR_KIND_HTTP = 13,  // sub-error: HttpError
    AIOMGR_KIND_UNSUPPORTED = 14,
};

// A kind with its sub-error from bit 16 on. These are the ones without a sub-error.
enum [[nodiscard]] AIOMgrError : uint64_t{
    AIOMGR_SUCCESS = AIOMGR_KIND_SUCCESS,
    AIOMGR_PENDING = AIOMGR_KIND_PENDING,  // the completion has run or will run
    AIOMGR_NO_MANAGER = AIOMGR_KIND_NO_MANAGER,
    AIOMGR_SECTOR_SIZE = AIOMGR_KIND_SECTOR_SIZE,
    AIOMGR_END_OF_FILE = AIOMGR_KIND_END_OF_FILE,
    AIOMGR_CORRUPT = AIOMGR_KIND_CORRUPT,
    AIOMGR_READ_ONLY = AIOMGR_KIND_READ_ONLY,
    AIOMGR_AUTHD = AIOMGR_KIND_AUTHD,
    AIOMGR_UNSUPPORTED = AIOMGR_KIND_UNSUPPORTED,
    AIOMGR_FILE_LOCKED = AIOMGR_KIND_FILE | FIO_LOCK_FAILED << 16,
};

constexpr AIOMgrError AIOMgr_Error(AIOMgrErrorKind kind, uint64_t subError) {
    return static_cast<AIOMgrError>(subError << 16 | kind);
}
constexpr AIOMgrErrorKind AIOMgr_ErrorKind(AIOMgrError error) {
    return static_cast<AIOMgrErrorKind>(error & 0xFF);
}
constexpr uint64_t AIOMgr_SubError(AIOMgrError error) { return error >> 16; }
// True also for an ioctl that returned more than 0.
constexpr bool AIOMgr_IsSuccess(AIOMgrError error) {
    return AIOMgr_ErrorKind(error) == AIOMGR_KIND_SUCCESS;
}

// Of a call that failed: never a success, EIO when errno says nothing.
AIOMgrError AIOMgr_ErrorFromErrno(int error);
// Call it right after the file call: FIO_ERROR stands for errno.
AIOMgrError AIOMgr_ErrorFromFileIO(FileIOResult result);

// Texts that live as long as the process: a message string (lib/user/msg.h), and its English text.
const char* AIOMgr_Err2MsgString(AIOMgrError error);
const char* AIOMgr_Err2String(AIOMgrError error);

// ---- Open files ------------------------------------------------------------------------------

struct AIOHandle;

// An access flag beside those of FileIOFlags: the file's ioctls run as root.
inline constexpr uint32_t AIO_ROOT_IOCTL = 0x1000;

// `bytes` is what was transferred. Of a failed request it may be less than was really moved.
using AIOMgrCompletionFn = void (*)(void* clientData, uint32_t id, uint64_t bytes,
                                    AIOMgrError result);

inline constexpr uint64_t AIO_MAX_SIZE = 0x7FFFF000;  // bytes of a request

struct AIORequest {
    // The list is copied; the memory it names stays the caller's and must live until the request is
    // completed.
    std::span<const iovec> entries;
    bool write;
    uint64_t offset;  // bytes, in the file
    uint64_t size;    // bytes; the entries may hold more
    uint32_t id = 0;  // the caller's, for AIOMgr_Wait and the completion
    AIOMgrCompletionFn done = nullptr;
    void* clientData = nullptr;
};

// Opens `path` through a manager, "Simple" when `managerName` is null, with FileIOFlags. On failure
// `handle` is null. The caller closes the handle; a unique_ptr does it by itself, without a word
// about failures.
AIOMgrError AIOMgr_Open(AIOHandle** handle, const std::string& path, uint32_t accessFlags,
                        FileIOAction action, const char* managerName);
// The same, with up to `retries` further attempts, 0.3 seconds apart, while the file is locked.
AIOMgrError AIOMgr_OpenWithRetry(AIOHandle** handle, const std::string& path, uint32_t accessFlags,
                                 FileIOAction action, const char* managerName, uint32_t retries);
// Waits for the handle's requests first. The handle is gone afterwards, also on failure, which says
// that the host couldn't keep what was written.
AIOMgrError AIOMgr_Close(AIOHandle* handle);

template <>
struct std::default_delete<AIOHandle> {
    void operator()(AIOHandle* handle) const { static_cast<void>(AIOMgr_Close(handle)); }
};

// The calls below answer AIOMGR_UNSUPPORTED, or false, for a null handle.

// Without a completion the call blocks and returns the result; with one it returns AIOMGR_PENDING,
// or at once the error of a request that is refused, whose completion doesn't run. EINVAL above
// AIO_MAX_SIZE.
AIOMgrError AIOMgr_Queue(AIOHandle* handle, const AIORequest& request);

// ioctl(2) on the file, as root where it was opened so. The sub-error of a success is what the call
// returned. `argument` must live until the request is completed.
AIOMgrError AIOMgr_Ioctl(AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
                         AIOMgrCompletionFn done, void* clientData);
AIOMgrError AIOMgr_IoctlSync(AIOHandle* handle, uint64_t request, void* argument);

// Blocks until the handle's requests with these ids, or all when there are none, are completed. The
// completions run on the calling thread or end on another one, so that it must not hold a lock that
// they take there; so it is for AIOMgr_Close and AIOMgr_ForceSyncMode. False when there was nothing
// to wait for. "Generic" always waits for all.
bool AIOMgr_Wait(AIOHandle* handle, std::span<const uint32_t> ids = {});

AIOMgrError AIOMgr_GetSize(AIOHandle* handle, uint64_t* size);
AIOMgrError AIOMgr_Truncate(AIOHandle* handle, uint64_t length);
// Returns when all that has been written is on the disk. Requests that are still pending don't
// count.
AIOMgrError AIOMgr_Sync(AIOHandle* handle);
// The same for what has been written when it is called. Always pending; the completion gets the id
// 0 and may run in the call.
AIOMgrError AIOMgr_StartSync(AIOHandle* handle, AIOMgrCompletionFn done, void* clientData);
// The syncs of this handle that have failed so far. The host tells only one sync of what it
// couldn't keep. So a sync that succeeds has saved a write only if this number is the same after
// the sync as it was before the write.
uint64_t AIOMgr_CountFailedSyncs(AIOHandle* handle);

bool AIOMgr_IsAsync(AIOHandle* handle);
// While it is on, requests are done when AIOMgr_Queue returns. Counted: each "on" has its "off". On
// waits for what is pending.
void AIOMgr_ForceSyncMode(AIOHandle* handle, bool on);

// Whether the file could grow to that size.
bool AIOMgr_SupportsFileSize(AIOHandle* handle, uint64_t size);
// The file's length and the bytes it takes on the disk; either may be null.
AIOMgrError AIOMgr_GetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize);
// Reserves disk space for the first `size` bytes; the file's length stays. The completion gets the
// id 0.
AIOMgrError AIOMgr_SetAllocSize(AIOHandle* handle, uint64_t size, AIOMgrCompletionFn done,
                                void* clientData);
AIOMgrError AIOMgr_GetAccessFlags(AIOHandle* handle, uint32_t* flags);  // FileIOFlags
// The manager's own descriptor, or -1 when it has none to show.
int AIOMgr_GetFD(AIOHandle* handle);

// ---- Managers --------------------------------------------------------------------------------

struct AIOMgrInterface;

// On the main thread. Counted: each start has its end. The first one registers the manager
// "Simple"; the last end takes every manager off, when no handle may be open any more. True.
bool AIOMgr_Init();
void AIOMgr_Exit();

// Registers a manager, enabled, whose table must outlive it. False when the manager can't start. A
// second manager of a name ends the process.
[[nodiscard]] bool AIOMgr_AddMgr(const AIOMgrInterface* interface);
// No more files are opened with it; it ends with its last handle. A manager that isn't registered
// ends the process, here and below.
void AIOMgr_DelMgr(const AIOMgrInterface* interface);
// A disabled manager stays registered and opens no files.
void AIOMgr_EnableMgr(bool enable, const AIOMgrInterface* interface);
