// What a manager of asynchronous I/O provides (see aioMgr.h).
//
//     struct Handle : AIOHandle { ... };
//     const AIOMgrInterface gMyAIOMgr = {.name = "My", .init = Init, ...};
//
// Each slot does what the call of the same name promises, and is only called by it, with a handle
// that the manager's own `open` made, on any thread and without a lock. Slots that aren't marked
// must be filled. State that all handles share belongs to the manager's source: a table is
// registered once at a time.
#pragma once

#include <atomic>
#include <mutex>

#include "lib/aiomgr/aioMgr.h"

struct AIOMgr;

// The part of an open file that the registry keeps. Managers derive their own from it.
struct AIOHandle {
    const AIOMgrInterface* interface = nullptr;
    AIOMgr* manager = nullptr;
    std::mutex syncLock;  // held during each sync
    std::atomic<uint64_t> numFailedSyncs = 0;
};

struct AIOMgrInterface {
    const char* name;  // compared without regard to case

    // Before the manager is registered, and when it and its last handle are gone.
    bool (*init)();
    void (*exit)();

    // The handle is the manager's allocation. Anything but AIOMGR_SUCCESS is a failure.
    AIOMgrError (*open)(const std::string& path, uint32_t accessFlags, FileIOAction action,
                        AIOHandle** handle);
    // Frees the handle, whatever the result.
    AIOMgrError (*close)(AIOHandle* handle);

    AIOMgrError (*queue)(AIOHandle* handle, const AIORequest& request);
    AIOMgrError (*ioctl)(AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
                         AIOMgrCompletionFn done, void* clientData);
    bool (*wait)(AIOHandle* handle, std::span<const uint32_t> ids);

    AIOMgrError (*getSize)(AIOHandle* handle, uint64_t* size);
    AIOMgrError (*truncate)(AIOHandle* handle, uint64_t length);
    AIOMgrError (*sync)(AIOHandle* handle);
    // May be null: `sync` serves. Another thread that syncs does so through AIOMgr_Sync.
    AIOMgrError (*startSync)(AIOHandle* handle, AIOMgrCompletionFn done, void* clientData);
    // For a manager on top of another one. Null where AIOMgr_Sync sees all syncs.
    uint64_t (*countFailedSyncs)(AIOHandle* handle);
    bool (*isAsync)(AIOHandle* handle);
    void (*forceSyncMode)(AIOHandle* handle, bool on);
    bool (*supportsFileSize)(AIOHandle* handle, uint64_t size);
    AIOMgrError (*getAllocSize)(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize);
    AIOMgrError (*setAllocSize)(AIOHandle* handle, uint64_t size, AIOMgrCompletionFn done,
                                void* clientData);  // may be null: not supported
    AIOMgrError (*getAccessFlags)(AIOHandle* handle, uint32_t* flags);
    AIOMgrError (*getFD)(AIOHandle* handle, int* fd);  // may be null: none to show
};
