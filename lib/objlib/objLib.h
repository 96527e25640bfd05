// Objects: the storage under disks, checkpoints and every other file that a machine keeps data in.
//
//     OwnedObject object;
//     ObjLibError error = ObjLib_Open({.path = path, .flags = FIO_READ | FIO_WRITE}, object.Out());
//     if (ObjLib_Failed(error)) { ... ObjLib_Err2String(error) ... }
//     error = ObjLib_Write(object.Get(), data, length, offset);
//
// An object is named by a path, which is a host file, or by a URI "TYPE://..." whose type names a
// back-end (objLibBackend.h). This header has the calls on open objects; it brings along those on
// objects by name (objLibObject.h), the records (objLibParams.h) and the results (objLibError.h).
//
// Any thread may make any call, also on one handle at the same time where its back-end allows it:
// plain files do, encrypted ones don't. Calls answer OBJLIB_UNINITIALIZED before ObjLib_Init,
// OBJLIB_INVALID for an unknown handle, and OBJLIB_UNSUPPORTED for what the back-end can't do.
//
// Completions: a request with a completion is always answered with OBJLIB_PENDING, and its
// completion runs exactly once, also when the request is refused. It may run inside the call, or
// later where the file's I/O manager completes (lib/aiomgr/aioMgr.h). A request without one blocks.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/objlib/objLibError.h"
#include "lib/objlib/objLibObject.h"
#include "lib/objlib/objLibParams.h"

struct BitVector;

// Counted: each start has its end. The last end closes what is still open.
[[nodiscard]] bool ObjLib_Init();
ObjLibError ObjLib_Exit();
// Starts and ends what back-ends need the poll loop for.
[[nodiscard]] bool ObjLib_InitAsync();
ObjLibError ObjLib_ExitAsync();

// ---- Types and classes --------------------------------------------------------------------------

const char* ObjLib_GetObjTypeName(ObjLibType type);  // or null
// Of a registered back-end, in any letter case; else OBJTYPE_INVALID.
ObjLibType ObjLib_GetObjTypeFromName(std::string_view name);
bool ObjLib_IsValidObjType(ObjLibType type);
bool ObjLib_IsObjTypeName(ObjLibType type, std::string_view name);
ObjLibError ObjLib_GetObjTypeNames(std::vector<std::string>* names);
std::string ObjLib_GetURIPrefix(ObjLibType type);  // the name and "://"

// By the URI's prefix; OBJTYPE_FILE when it has none that is known.
ObjLibError ObjLib_GetObjTypeFromPath(std::string_view path, ObjLibType* type);
bool ObjLib_IsFilePath(std::string_view path);
bool ObjLib_IsKembPath(std::string_view path);
// The type of the storage under a directory: OBJTYPE_FILE on this host.
ObjLibError ObjLib_GetBackingObjType(std::string_view path, ObjLibType* type);

bool ObjLib_IsValidObjClass(ObjLibClass objClass);
const char* ObjLib_GetObjClassName(ObjLibClass objClass);  // or "Invalid"
ObjLibClass ObjLib_GetObjClassFromName(std::string_view name);
bool ObjLib_IsObjClassSupported(ObjLibClass objClass, ObjLibType type);
// Such as "namespaceFileNeeded" or "snapshotPrepare".
bool ObjLib_IsCapabilitySupported(ObjLibType type, const std::string& capability);

// ---- Open objects -------------------------------------------------------------------------------

// The handle is 0 on failure. It has one reference.
ObjLibError ObjLib_Open(const ObjLibOpenParams& params, ObjLibHandle* handle);
ObjLibError ObjLib_AddRef(ObjLibHandle handle);
// Drops a reference. The last one closes the object, also on failure, and sets the handle to 0; no
// other call on the handle may be running then. It waits for queued requests as ObjLib_Wait does.
ObjLibError ObjLib_Close(ObjLibHandle* handle);

// The owner of one reference. Only Close tells whether everything that was written was kept.
class OwnedObject {
  public:
    OwnedObject() = default;
    explicit OwnedObject(ObjLibHandle handle) : handle_(handle) {}
    OwnedObject(OwnedObject&& other) noexcept : handle_(other.Take()) {}
    OwnedObject& operator=(OwnedObject&& other) noexcept {
        const ObjLibHandle taken = other.Take();
        *Out() = taken;
        return *this;
    }
    ~OwnedObject() { static_cast<void>(Close()); }

    explicit operator bool() const { return handle_ != 0; }
    ObjLibHandle Get() const { return handle_; }
    ObjLibHandle Take() { return std::exchange(handle_, 0); }
    // Where an open call puts its handle. What was held is closed.
    ObjLibHandle* Out() {
        static_cast<void>(Close());
        return &handle_;
    }
    ObjLibError Close() {
        ObjLibHandle handle = Take();
        return handle == 0 ? OBJLIB_SUCCESS : ObjLib_Close(&handle);
    }

  private:
    ObjLibHandle handle_ = 0;
};

// Transfers move all their bytes or fail; a read past the end is OBJLIB_READ_EOF.
ObjLibError ObjLib_Queue(ObjLibHandle handle, const ObjLibIORequest& request);
ObjLibError ObjLib_Read(ObjLibHandle handle, void* buffer, size_t length, uint64_t offset);
ObjLibError ObjLib_Write(ObjLibHandle handle, const void* buffer, size_t length, uint64_t offset);
ObjLibError ObjLib_Ioctl(ObjLibHandle handle, const ObjLibIoctlRequest& request);
const char* ObjLib_IoctlOpName(uint32_t operation);  // for logs
// Until the requests with these ids, or all, are completed. The caller must not hold a lock that
// their completions take. False when there was nothing to wait for.
bool ObjLib_Wait(ObjLibHandle handle, std::span<const uint32_t> ids = {});
// Returns when every completed write is on stable storage.
ObjLibError ObjLib_Sync(ObjLibHandle handle);
// The same for the writes that are completed when it is called. Always pending; the completion may
// run in the call.
ObjLibError ObjLib_StartSync(ObjLibHandle handle, ObjLibDoneFn done, void* clientData);
// As AIOMgr_CountFailedSyncs. 0 where the back-end doesn't count them.
ObjLibError ObjLib_CountFailedSyncs(ObjLibHandle handle, uint64_t* count);

ObjLibError ObjLib_IsHandleAsync(ObjLibHandle handle, bool* isAsync);
// While it is on, completions run inside their calls. Counted: each "on" has its "off". On waits as
// ObjLib_Wait does.
ObjLibError ObjLib_ForceSyncMode(ObjLibHandle handle, bool on);
ObjLibError ObjLib_SetOpenFlags(ObjLibHandle handle, uint32_t flags, bool set);

// Sizes are in bytes.
ObjLibError ObjLib_Truncate(ObjLibHandle handle, uint64_t size);
ObjLibError ObjLib_GetSize(ObjLibHandle handle, uint64_t* size);
ObjLibError ObjLib_GetAllocSize(ObjLibHandle handle, uint32_t flags, ObjLibSizeInfo* sizes);
// Reserves storage for the first `size` bytes; the object's length stays. `done` may be null.
ObjLibError ObjLib_SetAllocSize(ObjLibHandle handle, uint64_t size, ObjLibDoneFn done,
                                void* clientData);
ObjLibError ObjLib_GetBlockSizes(ObjLibHandle handle, ObjLibBlockSizes* sizes);

ObjLibError ObjLib_GetObjTypeFromHandle(ObjLibHandle handle, ObjLibType* type);
int ObjLib_GetPosixFD(ObjLibHandle handle);  // borrowed; -1 when there is none

// ---- Objects inside objects ---------------------------------------------------------------------

// Puts `*inner` under an object that wraps another, and replaces it with `handle`. The handle that
// was wrapped before is the caller's again. An object that wraps nothing leaves all as it is.
ObjLibError ObjLib_SetWrappedHandle(ObjLibHandle handle, ObjLibHandle* inner);
// Borrowed; the handle itself when it wraps nothing.
ObjLibError ObjLib_GetWrappedHandle(ObjLibHandle handle, ObjLibHandle* inner);
// Both are valid while the object is open.
ObjLibError ObjLib_GetEncryptionKey(ObjLibHandle handle, std::span<const uint8_t>* key,
                                    std::string_view* cipherName);
// Where the data begins in the wrapped object, in bytes.
ObjLibError ObjLib_GetDataOffset(ObjLibHandle handle, uint64_t* offset);

// ---- What only object stores do -----------------------------------------------------------------

ObjLibError ObjLib_Clone(ObjLibHandle handle, ObjLibCloneRequest* request);
// With a completion the request must live until that has run, which it does exactly once, and the
// answer is OBJLIB_ASYNC or OBJLIB_PENDING.
ObjLibError ObjLib_PrepareSnapshot(ObjLibHandle handle, ObjLibSnapshotRequest* request);
ObjLibError ObjLib_Snapshot(ObjLibHandle handle, ObjLibSnapshotRequest* request);
ObjLibError ObjLib_RevertSnapshot(ObjLibHandle handle, ObjLibHandle snapshot, uint64_t argument);
// Sets a bit for each chunk of the range that has storage. All in bytes.
ObjLibError ObjLib_GetAllocatedBitmap(ObjLibHandle handle, uint64_t offset, uint64_t length,
                                      uint64_t chunkSize, BitVector* bitmap);
