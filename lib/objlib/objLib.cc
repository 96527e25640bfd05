// The handle map, and the calls on open objects.
#include "lib/objlib/objLib.h"

#include <map>
#include <tuple>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/objlib/objLibInt.h"

namespace {

constexpr uint32_t kMapLockRank = 0xfeffffff;

// All but `references` stay as they are from the open to the close.
struct HandleRecord {
    std::unique_ptr<ObjLibObject> object;
    const ObjLibBEOps* ops;
    ObjLibType type;
    int32_t references;
};

// Guards the map, the last id and the reference counts. Never held across a call of a back-end.
MXUserExclLock* mapLock;
// Never destroyed: what a process leaves open at its end is not closed behind its threads' backs.
auto& handles = *new std::map<ObjLibHandle, HandleRecord>;
ObjLibHandle lastHandle;

MXUserExclLock* MapLock() {
    return MXUser_GetOrCreateExclLock(&mapLock, "objLibLock", kMapLockRank);
}

// The record stays valid without the lock, since nobody closes a handle that is in use.
HandleRecord* Find(ObjLibHandle handle) {
    const ExclLockScope scope(MapLock());
    const auto found = handles.find(handle);
    return found != handles.end() ? &found->second : nullptr;
}

ObjLibError NoSuchHandle() { return ObjLibIsInitialized() ? OBJLIB_INVALID : OBJLIB_UNINITIALIZED; }

template <typename Slot, typename... Arguments>
ObjLibError Call(ObjLibHandle handle, Slot ObjLibBEOps::*slot, Arguments&&... arguments) {
    const HandleRecord* const record = Find(handle);
    if (record == nullptr) {
        return NoSuchHandle();
    }
    const Slot function = record->ops->*slot;
    return function != nullptr
               ? function(record->object.get(), std::forward<Arguments>(arguments)...)
               : OBJLIB_UNSUPPORTED;
}

// Runs the completion of a request that the back-end has answered at once.
ObjLibError Complete(ObjLibError result, ObjLibDoneFn done, void* clientData, uint32_t id,
                     uint64_t bytes) {
    if (done == nullptr) {
        return result;
    }
    if (result != OBJLIB_PENDING && result != OBJLIB_ASYNC) {
        done(clientData, id, ObjLib_Failed(result) ? 0 : bytes, result);
    }
    return OBJLIB_PENDING;
}

ObjLibError Transfer(ObjLibHandle handle, void* buffer, size_t length, uint64_t offset,
                     bool write) {
    const iovec entry = {buffer, length};
    const ObjLibIORequest request = {
        .entries = {&entry, 1}, .write = write, .offset = offset, .size = length};
    return Call(handle, &ObjLibBEOps::queue, request);
}

ObjLibError CloseRecord(const HandleRecord& record) {
    const ObjLibError error =
        record.ops->close != nullptr ? record.ops->close(record.object.get()) : OBJLIB_UNSUPPORTED;
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: Failed to close object %p : %s (%lu).\n", record.object.get(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

bool LockModeIsSupported(uint32_t flags, ObjLibType type) {
    if ((flags & OBJ_OPEN_NO_LOCK) != 0 && type != OBJTYPE_KEMB) {
        Log("OBJLIB-LIB: OBJ_OPEN_NO_LOCK is not supported for type '%s'\n",
            ObjLib_GetObjTypeName(type));
        return false;
    }
    if ((flags & OBJ_OPEN_SESSION_LOCK) != 0 && type != OBJTYPE_ZELK) {
        Log("OBJLIB-LIB: OBJ_OPEN_SESSION_LOCK is not supported for type '%s'\n",
            ObjLib_GetObjTypeName(type));
        return false;
    }
    return true;
}

// For the requests of object stores, which name the type that they were made for.
template <typename Slot, typename Request>
ObjLibError CallForType(ObjLibHandle handle, Slot ObjLibBEOps::*slot, Request* request) {
    const HandleRecord* const record = Find(handle);
    if (record != nullptr && record->type != request->extParams.type) {
        return OBJLIB_INVALID;
    }
    return Call(handle, slot, request);
}

}  // namespace

// ---- Opening and closing ------------------------------------------------------------------------

ObjLibError ObjLib_Open(const ObjLibOpenParams& params, ObjLibHandle* handle) {
    *handle = 0;
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    ObjLibType type = ObjLibTypeOfPath(params.path);
    if (type == OBJTYPE_FILE && params.keyRing != nullptr) {
        type = OBJTYPE_ENCFILE;
    }
    const ObjLibBEOps& ops = ObjLib_GetOps(type);
    if (!LockModeIsSupported(params.flags, type) || ops.open == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    std::unique_ptr<ObjLibObject> object;
    if (const ObjLibError error = ops.open(params, &object); ObjLib_Failed(error)) {
        return error;
    }
    const ExclLockScope scope(MapLock());
    do {
        lastHandle++;
    } while (lastHandle == 0 || handles.contains(lastHandle));
    handles.emplace(lastHandle, HandleRecord{std::move(object), &ops, type, 1});
    *handle = lastHandle;
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_AddRef(ObjLibHandle handle) {
    const ExclLockScope scope(MapLock());
    HandleRecord* const record = Find(handle);
    if (record == nullptr) {
        return NoSuchHandle();
    }
    record->references++;
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_Close(ObjLibHandle* handle) {
    ExclLockScope scope(MapLock());
    HandleRecord* const record = Find(*handle);
    if (record == nullptr) {
        return NoSuchHandle();
    }
    if (--record->references > 0) {
        return OBJLIB_SUCCESS;
    }
    const auto node = handles.extract(std::exchange(*handle, 0));
    scope.Release();
    return CloseRecord(node.mapped());
}

void ObjLibCloseAllHandles() {
    // The newest goes first: an object that wraps another was opened after it, and closes it.
    while (true) {
        ExclLockScope scope(MapLock());
        if (handles.empty()) {
            return;
        }
        const auto node = handles.extract(std::prev(handles.end()));
        scope.Release();
        static_cast<void>(CloseRecord(node.mapped()));
    }
}

// ---- Transfers ----------------------------------------------------------------------------------

ObjLibError ObjLib_Queue(ObjLibHandle handle, const ObjLibIORequest& request) {
    // The completion may free the request before the back-end returns.
    const auto [done, clientData, id, size] =
        std::tuple(request.done, request.clientData, request.id, request.size);
    return Complete(Call(handle, &ObjLibBEOps::queue, request), done, clientData, id, size);
}

ObjLibError ObjLib_Read(ObjLibHandle handle, void* buffer, size_t length, uint64_t offset) {
    return Transfer(handle, buffer, length, offset, false);
}

ObjLibError ObjLib_Write(ObjLibHandle handle, const void* buffer, size_t length, uint64_t offset) {
    return Transfer(handle, const_cast<void*>(buffer), length, offset, true);
}

ObjLibError ObjLib_Ioctl(ObjLibHandle handle, const ObjLibIoctlRequest& request) {
    const ObjLibIoctlRequest kept = request;
    return Complete(Call(handle, &ObjLibBEOps::ioctl, kept), kept.done, kept.clientData, kept.id,
                    0);
}

const char* ObjLib_IoctlOpName(uint32_t) { return "unknown"; }

bool ObjLib_Wait(ObjLibHandle handle, std::span<const uint32_t> ids) {
    if (!ObjLibIsInitialized()) {
        Log("OBJLIB-LIB: %s : Objlib not initialized.\n", __func__);
        return false;
    }
    const HandleRecord* const record = Find(handle);
    if (record == nullptr) {
        Log("OBJLIB-LIB: %s: Not a valid handleID : %d\n", __func__, handle);
        return false;
    }
    return record->ops->wait != nullptr && record->ops->wait(record->object.get(), ids);
}

ObjLibError ObjLib_Sync(ObjLibHandle handle) {
    const ObjLibError error = Call(handle, &ObjLibBEOps::sync);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to sync object disk state with memory state: %s(%lu).\n",
            __func__, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_StartSync(ObjLibHandle handle, ObjLibDoneFn done, void* clientData) {
    ObjLibError error = Call(handle, &ObjLibBEOps::startSync, done, clientData);
    if (error == OBJLIB_UNSUPPORTED) {
        error = ObjLib_Sync(handle);
    }
    return Complete(error, done, clientData, 0, 0);
}

ObjLibError ObjLib_CountFailedSyncs(ObjLibHandle handle, uint64_t* count) {
    *count = 0;
    return Call(handle, &ObjLibBEOps::countFailedSyncs, count);
}

// ---- Modes --------------------------------------------------------------------------------------

ObjLibError ObjLib_IsHandleAsync(ObjLibHandle handle, bool* isAsync) {
    *isAsync = false;
    const ObjLibError error = Call(handle, &ObjLibBEOps::isHandleAsync, isAsync);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to determine if handle '%d' is asynchronous: %s(%lu).\n",
            __func__, handle, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_ForceSyncMode(ObjLibHandle handle, bool on) {
    const ObjLibError error = Call(handle, &ObjLibBEOps::forceSyncMode, on);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to set sync mode on handle %d: %s (%lu).\n", __func__, handle,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_SetOpenFlags(ObjLibHandle handle, uint32_t flags, bool set) {
    const ObjLibError error = Call(handle, &ObjLibBEOps::setOpenFlags, flags, set);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to set open flags handle %d: %s (%lu).\n", __func__, handle,
            ObjLib_Err2String(error), error);
    }
    return error;
}

// ---- Sizes --------------------------------------------------------------------------------------

ObjLibError ObjLib_Truncate(ObjLibHandle handle, uint64_t size) {
    const ObjLibError error = Call(handle, &ObjLibBEOps::truncate, size);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to truncate handle %d: %s (0x%lx).\n", __func__, handle,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_GetSize(ObjLibHandle handle, uint64_t* size) {
    ObjLibSizeInfo sizes;
    const ObjLibError error =
        Call(handle, &ObjLibBEOps::getAllocSize, OBJLIB_SIZE_LOGICAL_ONLY, &sizes);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s :Failed to get logical size of backend object %d : %s(%lu).\n",
            __func__, handle, ObjLib_Err2String(error), error);
    }
    *size = ObjLib_Failed(error) ? 0 : sizes.logicalBytes;
    return error;
}

ObjLibError ObjLib_GetAllocSize(ObjLibHandle handle, uint32_t flags, ObjLibSizeInfo* sizes) {
    *sizes = {};
    const ObjLibError error = Call(handle, &ObjLibBEOps::getAllocSize, flags, sizes);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to get size of backend object %d : %s(%lu).\n", __func__,
            handle, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_SetAllocSize(ObjLibHandle handle, uint64_t size, ObjLibDoneFn done,
                                void* clientData) {
    const ObjLibError error = Call(handle, &ObjLibBEOps::setAllocSize, size, done, clientData);
    if (ObjLib_Failed(error) && error != OBJLIB_PENDING && error != OBJLIB_ASYNC) {
        Log("OBJLIB-LIB: %s: Failed to allocate more blocks for backend object %d : %s(%lu).\n",
            __func__, handle, ObjLib_Err2String(error), error);
    }
    return Complete(error, done, clientData, 0, 0);
}

ObjLibError ObjLib_GetBlockSizes(ObjLibHandle handle, ObjLibBlockSizes* sizes) {
    *sizes = {};
    const ObjLibError error = Call(handle, &ObjLibBEOps::getBlockSizes, sizes);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to get block sizes for handle %d: %s (%lu).\n", __func__,
            handle, ObjLib_Err2String(error), error);
    }
    return error;
}

// ---- What lies under a handle -------------------------------------------------------------------

ObjLibError ObjLib_GetObjTypeFromHandle(ObjLibHandle handle, ObjLibType* type) {
    *type = OBJTYPE_INVALID;
    if (!ObjLibIsInitialized()) {
        Log("OBJLIB-LIB: %s : Objlib not initialized.\n", __func__);
        return OBJLIB_UNINITIALIZED;
    }
    const HandleRecord* const record = Find(handle);
    if (record == nullptr) {
        Log("OBJLIB-LIB: %s Not a valid handleID : %d\n", __func__, handle);
        return OBJLIB_INVALID;
    }
    *type = record->type;
    return OBJLIB_SUCCESS;
}

int ObjLib_GetPosixFD(ObjLibHandle handle) {
    const HandleRecord* const record = Find(handle);
    if (record == nullptr || record->ops->getPosixFD == nullptr) {
        return -1;
    }
    Log("OBJLIB-LIB:  GetPosixFD: handle=%p hdr=%p\n", record, record->object.get());
    int fd = -1;
    const ObjLibError error = record->ops->getPosixFD(record->object.get(), &fd);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  GetPosixFD failed: %s (0x%lx).\n", ObjLib_Err2String(error), error);
        return -1;
    }
    return fd;
}

ObjLibError ObjLib_SetWrappedHandle(ObjLibHandle handle, ObjLibHandle* inner) {
    ObjLibType type;
    ObjLibError error = ObjLib_GetObjTypeFromHandle(handle, &type);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to get obj type %s (%lu).\n", __func__,
            ObjLib_Err2String(error), error);
        return error;
    }
    if (ObjLib_GetOps(type).setWrappedHandle == nullptr) {
        return OBJLIB_SUCCESS;
    }
    error = Call(handle, &ObjLibBEOps::setWrappedHandle, *inner);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to set mirror handle in EncObjBE %s (%lu).\n", __func__,
            ObjLib_Err2String(error), error);
        return error;
    }
    *inner = handle;
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_GetWrappedHandle(ObjLibHandle handle, ObjLibHandle* inner) {
    *inner = 0;
    const ObjLibError error = Call(handle, &ObjLibBEOps::getWrappedHandle, inner);
    if (error == OBJLIB_UNSUPPORTED) {
        *inner = handle;
        return OBJLIB_SUCCESS;
    }
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to get object backend handleID %s (%lu).\n", __func__,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_GetEncryptionKey(ObjLibHandle handle, std::span<const uint8_t>* key,
                                    std::string_view* cipherName) {
    *key = {};
    *cipherName = {};
    return Call(handle, &ObjLibBEOps::getEncryptionKey, key, cipherName);
}

ObjLibError ObjLib_GetDataOffset(ObjLibHandle handle, uint64_t* offset) {
    *offset = 0;
    return Call(handle, &ObjLibBEOps::getDataOffset, offset);
}

// ---- What only object stores do -----------------------------------------------------------------

ObjLibError ObjLib_Clone(ObjLibHandle handle, ObjLibCloneRequest* request) {
    if (ObjLibIsInitialized() && ObjLib_GetOps(request->extParams.type).clone == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    return CallForType(handle, &ObjLibBEOps::clone, request);
}

ObjLibError ObjLib_PrepareSnapshot(ObjLibHandle handle, ObjLibSnapshotRequest* request) {
    const ObjLibError error = CallForType(handle, &ObjLibBEOps::prepareSnapshot, request);
    if (error == OBJLIB_ASYNC || error == OBJLIB_PENDING) {
        return error;
    }
    request->result = error;
    if (request->done == nullptr) {
        return error;
    }
    request->done(request);
    return OBJLIB_ASYNC;
}

ObjLibError ObjLib_Snapshot(ObjLibHandle handle, ObjLibSnapshotRequest* request) {
    return CallForType(handle, &ObjLibBEOps::snapshot, request);
}

ObjLibError ObjLib_RevertSnapshot(ObjLibHandle handle, ObjLibHandle snapshot, uint64_t argument) {
    const HandleRecord* const first = Find(handle);
    const HandleRecord* const second = Find(snapshot);
    if (first == nullptr || second == nullptr || first->ops != second->ops) {
        return NoSuchHandle();
    }
    return Call(handle, &ObjLibBEOps::revertSnapshot, second->object.get(), argument);
}

ObjLibError ObjLib_GetAllocatedBitmap(ObjLibHandle handle, uint64_t offset, uint64_t length,
                                      uint64_t chunkSize, BitVector* bitmap) {
    return Call(handle, &ObjLibBEOps::getAllocatedBitmap, offset, length, chunkSize, bitmap);
}
