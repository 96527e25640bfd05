// The registry of managers, and the calls that forward to a handle's manager.
#include "lib/aiomgr/aioMgr.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <list>
#include <thread>

#include "lib/aiomgr/aioMgrInterface.h"
#include "lib/aiomgr/aioSimple.h"
#include "lib/http/httpError.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panic.h"

// Stays in the list until the last reference is gone, so a manager can be deleted while files are
// open through it.
struct AIOMgr {
    const AIOMgrInterface* interface;
    uint32_t references = 1;  // the registration and each open handle
    // Matters only for new opens; open handles go on working.
    bool enabled = true;
    // Hides the manager from the lookups while open handles keep its entry alive.
    bool deleted = false;
};

namespace {

constexpr std::chrono::milliseconds kRetryDelay{300};

uint32_t users;  // calls of AIOMgr_Init that have no AIOMgr_Exit yet; main thread
// Exists from the first AIOMgr_Init to the last AIOMgr_Exit.
std::unique_ptr<MXUserExclLock> registryLock;  // guards what follows
// A list, because handles hold pointers to its elements, which must stay valid while others come
// and go.
std::list<AIOMgr> managers;                    // in the order of their registration

// The calls below need the lock.

void RefuseDuplicate(const AIOMgrInterface* interface) {
    // Names are compared without regard to case, so "linux" collides with "Linux". A deleted
    // manager still counts as long as a handle keeps it in the list.
    for (const AIOMgr& manager : managers) {
        if (strcasecmp(manager.interface->name, interface->name) == 0) {
            Panic("%s: Attempt to insert AIOMgr %s twice.\n", "AIOMgr_AddMgr", interface->name);
        }
    }
}

AIOMgr* FindManager(const AIOMgrInterface* interface) {
    // Looks for the very same interface, not for its name. Null if it was never added or is
    // already deleted.
    const auto found = std::find_if(managers.begin(), managers.end(), [&](const AIOMgr& manager) {
        return manager.interface == interface && !manager.deleted;
    });
    return found == managers.end() ? nullptr : &*found;
}

// Takes a reference for the handle to be opened.
AIOMgr* FindManagerToOpen(const char* name) {
    for (AIOMgr& manager : managers) {
        if (manager.enabled && !manager.deleted && strcasecmp(manager.interface->name, name) == 0) {
            // Taken under the same lock as the search, so the manager can't disappear between
            // being found and being used.
            manager.references++;
            return &manager;
        }
    }
    return nullptr;
}

// Without the lock again.

void ReleaseManager(AIOMgr* manager) {
    // Drops one reference; whoever drops the last one removes the entry and shuts the manager
    // down. Takes the lock itself, so the caller must not hold it.
    ExclLockScope scope(registryLock.get());
    if (--manager->references > 0) {
        return;
    }
    // Copied out, since the entry is destroyed by the next statement.
    const AIOMgrInterface* const interface = manager->interface;
    managers.remove_if([&](const AIOMgr& other) { return &other == manager; });
    // exit() runs without the lock, as init() does, so a slow one doesn't hold up the registry.
    scope.Release();
    interface->exit();
}

}  // namespace

// ---- Managers -----------------------------------------------------------------------------------

bool AIOMgr_Init() {
    // Calls nest: only the first sets up the registry. The lock has to come before the simple
    // manager, because AIOMgr_AddMgr verifies that it exists.
    if (users++ == 0) {
        registryLock.reset(MXUser_CreateExclLock("aioMgrLock", 0xff000000));
        VERIFY(AIOMgr_AddMgr(&gSimpleAIOMgrInterface));
    }
    return true;
}

void AIOMgr_Exit() {
    VERIFY(users > 0);
    if (--users > 0) {
        return;
    }
    // Removes what is still registered, whatever its reference count. Files must be closed before,
    // as their handles point to these entries. No lock is taken, so no other thread may use the
    // registry by now.
    while (!managers.empty()) {
        const AIOMgrInterface* const interface = managers.front().interface;
        managers.pop_front();
        interface->exit();
    }
    registryLock.reset();
}

bool AIOMgr_AddMgr(const AIOMgrInterface* interface) {
    VERIFY(registryLock != nullptr);
    {
        const ExclLockScope scope(registryLock.get());
        // Checked before init(), so that a duplicate never gets to initialize anything.
        RefuseDuplicate(interface);
    }
    // A manager that can't start is not listed, and its exit() is not called.
    if (!interface->init()) {
        return false;
    }
    const ExclLockScope scope(registryLock.get());
    // The lock was free during init(), so another thread may have added the same name meanwhile.
    RefuseDuplicate(interface);
    managers.push_back({.interface = interface});
    return true;
}

void AIOMgr_DelMgr(const AIOMgrInterface* interface) {
    ExclLockScope scope(registryLock.get());
    AIOMgr* const manager = FindManager(interface);
    if (manager == nullptr) {
        Panic("%s: Attempt to delete non-existent AIOMgr %s.\n", __func__, interface->name);
    }
    // Before the lock is released, so no new open finds the manager. With two files open the count
    // goes from 3 to 2 below, and the second close calls exit().
    manager->deleted = true;
    // ReleaseManager takes the lock itself. The entry can't vanish in between, because the
    // registration's reference is dropped only there.
    scope.Release();
    ReleaseManager(manager);
}

void AIOMgr_EnableMgr(bool enable, const AIOMgrInterface* interface) {
    const ExclLockScope scope(registryLock.get());
    AIOMgr* const manager = FindManager(interface);
    if (manager == nullptr) {
        Panic("%s: Attempt to %s non-existent AIOMgr %s.\n", __func__,
              enable ? "enable" : "disable", interface->name);
    }
    manager->enabled = enable;
}

// ---- Opening and closing ------------------------------------------------------------------------

AIOMgrError AIOMgr_Open(AIOHandle** handle, const std::string& path, uint32_t accessFlags,
                        FileIOAction action, const char* managerName) {
    *handle = nullptr;
    // Without a name the simple manager opens the file, which AIOMgr_Init has registered.
    const char* const name = managerName == nullptr ? gSimpleAIOMgrInterface.name : managerName;
    AIOMgr* manager;
    {
        const ExclLockScope scope(registryLock.get());
        manager = FindManagerToOpen(name);
    }
    if (manager == nullptr) {
        Log("AIOMGR: Failed to open \"%s\": aiomgr \"%s\" not found.\n", path.c_str(), name);
        return AIOMGR_NO_MANAGER;
    }
    AIOHandle* opened = nullptr;
    const AIOMgrError result = manager->interface->open(path, accessFlags, action, &opened);
    if (result != AIOMGR_SUCCESS) {
        // No handle came into being, so the reference taken for it goes back.
        ReleaseManager(manager);
        return result;
    }
    // The manager's open leaves these two to this function. Every forwarded call depends on the
    // first, and AIOMgr_Close on the second.
    opened->interface = manager->interface;
    opened->manager = manager;
    *handle = opened;
    return AIOMGR_SUCCESS;
}

AIOMgrError AIOMgr_OpenWithRetry(AIOHandle** handle, const std::string& path, uint32_t accessFlags,
                                 FileIOAction action, const char* managerName, uint32_t retries) {
    AIOMgrError result = AIOMgr_Open(handle, path, accessFlags, action, managerName);
    // Only a locked file is tried again; any other result ends the loop. With 2 retries there are
    // up to 3 attempts and 600 ms of sleep.
    for (uint32_t i = 0; i < retries && result == AIOMGR_FILE_LOCKED; i++) {
        Log("AIOMGR: %s: Descriptor file '%s' locked (try %u)\n", __func__, path.c_str(), i);
        std::this_thread::sleep_for(kRetryDelay);
        result = AIOMgr_Open(handle, path, accessFlags, action, managerName);
    }
    return result;
}

AIOMgrError AIOMgr_Close(AIOHandle* handle) {
    if (handle == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    // Read first, because the handle is gone after the close.
    AIOMgr* const manager = handle->manager;
    const AIOMgrError result = handle->interface->close(handle);
    // After the close, so exit() can't run while the manager is still closing a file. The
    // reference goes even if the close failed.
    ReleaseManager(manager);
    return result;
}

// ---- Requests and queries -----------------------------------------------------------------------

AIOMgrError AIOMgr_Queue(AIOHandle* handle, const AIORequest& request) {
    if (handle == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    // The file layer ends the process at little more, and guests have a say in the size.
    return request.size > AIO_MAX_SIZE ? AIOMgr_ErrorFromErrno(EINVAL)
                                       : handle->interface->queue(handle, request);
}

AIOMgrError AIOMgr_Ioctl(AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
                         AIOMgrCompletionFn done, void* clientData) {
    return handle == nullptr
               ? AIOMGR_UNSUPPORTED
               : handle->interface->ioctl(handle, request, argument, id, done, clientData);
}

AIOMgrError AIOMgr_IoctlSync(AIOHandle* handle, uint64_t request, void* argument) {
    // Without a completion function the outcome is the return value.
    return AIOMgr_Ioctl(handle, request, argument, 0, nullptr, nullptr);
}

bool AIOMgr_Wait(AIOHandle* handle, std::span<const uint32_t> ids) {
    return handle != nullptr && handle->interface->wait(handle, ids);
}

AIOMgrError AIOMgr_GetSize(AIOHandle* handle, uint64_t* size) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED : handle->interface->getSize(handle, size);
}

AIOMgrError AIOMgr_Truncate(AIOHandle* handle, uint64_t length) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED : handle->interface->truncate(handle, length);
}

AIOMgrError AIOMgr_Sync(AIOHandle* handle) {
    if (handle == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    // A failure is counted before any other sync can succeed.
    const std::lock_guard scope(handle->syncLock);
    const AIOMgrError result = handle->interface->sync(handle);
    // Any result but plain success counts, and the caller still gets the original error.
    handle->numFailedSyncs += result != AIOMGR_SUCCESS ? 1 : 0;
    return result;
}

AIOMgrError AIOMgr_StartSync(AIOHandle* handle, AIOMgrCompletionFn done, void* clientData) {
    if (handle != nullptr && handle->interface->startSync != nullptr) {
        return handle->interface->startSync(handle, done, clientData);
    }
    // Without startSync the sync blocks here and `done` runs before the return. The result reaches
    // only `done`, also for a null handle, which reports AIOMGR_UNSUPPORTED there.
    done(clientData, 0, 0, AIOMgr_Sync(handle));
    return AIOMGR_PENDING;
}

uint64_t AIOMgr_CountFailedSyncs(AIOHandle* handle) {
    if (handle == nullptr) {
        return 0;
    }
    // A manager with its own counter is believed; otherwise the failures counted by AIOMgr_Sync
    // are returned.
    const auto count = handle->interface->countFailedSyncs;
    return count != nullptr ? count(handle) : handle->numFailedSyncs.load();
}

bool AIOMgr_IsAsync(AIOHandle* handle) {
    return handle != nullptr && handle->interface->isAsync(handle);
}

void AIOMgr_ForceSyncMode(AIOHandle* handle, bool on) {
    if (handle == nullptr) {
        Warning("AIOMGR: %s: AIOHandle should not be NULL\n", __func__);
        return;
    }
    handle->interface->forceSyncMode(handle, on);
}

bool AIOMgr_SupportsFileSize(AIOHandle* handle, uint64_t size) {
    return handle != nullptr && handle->interface->supportsFileSize(handle, size);
}

AIOMgrError AIOMgr_GetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED
                             : handle->interface->getAllocSize(handle, logicalSize, allocatedSize);
}

AIOMgrError AIOMgr_SetAllocSize(AIOHandle* handle, uint64_t size, AIOMgrCompletionFn done,
                                void* clientData) {
    if (handle == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    if (handle->interface->setAllocSize != nullptr) {
        return handle->interface->setAllocSize(handle, size, done, clientData);
    }
    // A manager without this operation refuses in the way the caller listens: by the return value
    // if there is no completion function, otherwise through it, with AIOMGR_PENDING returned.
    if (done == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    done(clientData, 0, 0, AIOMGR_UNSUPPORTED);
    return AIOMGR_PENDING;
}

AIOMgrError AIOMgr_GetAccessFlags(AIOHandle* handle, uint32_t* flags) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED
                             : handle->interface->getAccessFlags(handle, flags);
}

// Gives -1 for a null handle, for a manager that has no descriptor to offer, and when asking it
// fails.
int AIOMgr_GetFD(AIOHandle* handle) {
    int fd = -1;
    if (handle == nullptr || handle->interface->getFD == nullptr ||
        handle->interface->getFD(handle, &fd) != AIOMGR_SUCCESS) {
        return -1;
    }
    return fd;
}

// ---- Results ------------------------------------------------------------------------------------

AIOMgrError AIOMgr_ErrorFromErrno(int error) {
    // A failure that left errno at 0 is reported as EIO, so a system error always has a cause.
    return AIOMgr_Error(AIOMGR_KIND_SYSTEM, static_cast<uint64_t>(error == 0 ? EIO : error));
}

// Call it right after the failed file operation, since FIO_ERROR takes its cause from errno.
AIOMgrError AIOMgr_ErrorFromFileIO(FileIOResult result) {
    switch (result) {
        case FIO_SUCCESS:
            return AIOMGR_SUCCESS;
        case FIO_ERROR:
            return AIOMgr_ErrorFromErrno(errno);
        case FIO_EOF:
            return AIOMGR_END_OF_FILE;
        default:
            // The file layer's own code is kept as sub-error, and AIOMgr_Err2MsgString casts it
            // back to find the text.
            return AIOMgr_Error(AIOMGR_KIND_FILE, static_cast<uint64_t>(result));
    }
}

// The fixed texts begin with a message id in parentheses, for callers that look up translations.
// AIOMgr_Err2String removes it.
const char* AIOMgr_Err2MsgString(AIOMgrError error) {
    const uint64_t subError = AIOMgr_SubError(error);
    switch (AIOMgr_ErrorKind(error)) {
        case AIOMGR_KIND_SUCCESS:
            return "@&!*@*@(msg.aiomgr.success)The command completed successfully";
        case AIOMGR_KIND_PENDING:
            return "@&!*@*@(msg.aiomgr.async)Command completes asynchronously";
        case AIOMGR_KIND_SYSTEM:
            return Err_ErrnoToString(static_cast<int>(subError));
        case AIOMGR_KIND_FILE:
            return FileIO_MsgError(static_cast<FileIOResult>(subError));
        case AIOMGR_KIND_NO_MANAGER:
            return "@&!*@*@(msg.aiomgr.invalid)Invalid IO manager type";
        case AIOMGR_KIND_SECTOR_SIZE:
            return "@&!*@*@(msg.aiomgr.sectorcheck)Disk sector size check failed";
        case AIOMGR_KIND_END_OF_FILE:
            return "@&!*@*@(msg.aiomgr.endoffile)Read beyond the end of file";
        case AIOMGR_KIND_CORRUPT:
            return "@&!*@*@(msg.aiomgr.corrupt)Data corruption detected";
        case AIOMGR_KIND_READ_ONLY:
            return "@&!*@*@(msg.aiomgr.rdonly)Cannot write read-only file";
        case AIOMGR_KIND_AUTHD:
            return "@&!*@*@(msg.aiomgr.authd)Failed to open file using authd";
        case AIOMGR_KIND_HTTP:
            return Http_Err2MsgString(static_cast<HttpError>(subError));
        case AIOMGR_KIND_UNSUPPORTED:
            return "@&!*@*@(msg.aiomgr.unsupported)Operation not supported";
    }
    // Reached by a value whose kind is none of those above.
    return "@&!*@*@(msg.aiomgr.unknown)Invalid IO Manager error";
}

const char* AIOMgr_Err2String(AIOMgrError error) {
    const char* const message = AIOMgr_Err2MsgString(error);
    // Compares the 8 characters that introduce an id and skips to behind the first closing
    // parenthesis: "@&!*@*@(msg.aiomgr.async)Command completes asynchronously" becomes "Command
    // completes asynchronously". The result points into the same string; a text without an id is
    // returned as it is.
    return strncmp(message, "@&!*@*@(", 8) == 0 ? strchr(message, ')') + 1 : message;
}
