#include "lib/objlib/objLibObject.h"

#include <algorithm>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/objlib/objLibInt.h"

namespace {

constexpr size_t kCopyChunkBytes = 1 << 20;
// Assumed of a back-end that doesn't tell its limits.
constexpr uint64_t kDefaultMaxObjectBytes = uint64_t{2} << 40;
constexpr uint64_t kDefaultMaxDiskBytes = 0x1fc07b00000;
constexpr uint64_t kMaxDiskBytes = uint64_t{62} << 40;

template <typename Slot, typename... Arguments>
ObjLibError CallType(ObjLibType type, Slot ObjLibBEOps::*slot, Arguments&&... arguments) {
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    const Slot function = ObjLib_GetOps(type).*slot;
    return function != nullptr ? function(std::forward<Arguments>(arguments)...)
                               : OBJLIB_UNSUPPORTED;
}

template <typename Slot, typename... Arguments>
ObjLibError CallPath(const std::string& path, Slot ObjLibBEOps::*slot, Arguments&&... arguments) {
    return CallType(ObjLibTypeOfPath(path), slot, path, std::forward<Arguments>(arguments)...);
}

template <typename Slot, typename... Arguments>
ObjLibError Hint(const char* caller, std::span<const std::string> paths, Slot ObjLibBEOps::*slot,
                 Arguments&&... arguments) {
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (paths.empty()) {
        return OBJLIB_INVALID;
    }
    const ObjLibType type = ObjLibTypeOfPath(paths.front());
    for (const std::string& path : paths) {
        if (const ObjLibType other = ObjLibTypeOfPath(path); other != type) {
            Warning(
                "OBJLIB-LIB: %s : failed as objects belong to different ObjLib backends (%s : "
                "%s)\n",
                caller, ObjLib_GetObjTypeName(type), ObjLib_GetObjTypeName(other));
            return OBJLIB_INVALID;
        }
    }
    const ObjLibError error = CallType(type, slot, paths, std::forward<Arguments>(arguments)...);
    if (ObjLib_Failed(error) && ObjLib_GetOps(type).*slot != nullptr) {
        Log("OBJLIB-LIB: %s : failed for %zu objects with %s : (%lu).\n", caller, paths.size(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

// Fills the destination of ObjLib_Copy, which exists.
ObjLibError FillCopy(ObjLibHandle source, const ObjLibCreateParams& destination) {
    constexpr const char* caller = "ObjLib_Copy";
    // The name of an encrypted object has no prefix, without which the ring would pick "encfile".
    const bool needsPrefix =
        destination.extParams.type == OBJTYPE_ENCOBJ && ObjLib_IsFilePath(destination.path);
    OwnedObject copy;
    ObjLibError error = ObjLib_Open(
        {.path = (needsPrefix ? ObjLib_GetURIPrefix(OBJTYPE_ENCOBJ) : "") + destination.path,
         .flags = destination.accessFlags,
         .keyRing = destination.extParams.keyRing,
         .objClass = destination.extParams.objClass},
        copy.Out());
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  %s: failed to open destination file %s: %s.\n", caller,
            destination.path.c_str(), ObjLib_Err2String(error));
        return error;
    }
    uint64_t size;
    if (error = ObjLib_GetSize(source, &size); ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  %s: failed to get size for srcHandle: %s.\n", caller,
            ObjLib_Err2String(error));
        return error;
    }
    std::vector<uint8_t> buffer(std::min<uint64_t>(size, kCopyChunkBytes));
    for (uint64_t offset = 0; offset < size; offset += buffer.size()) {
        const size_t length = std::min<uint64_t>(size - offset, buffer.size());
        if (error = ObjLib_Read(source, buffer.data(), length, offset); ObjLib_Failed(error)) {
            Log("OBJLIB-LIB:  %s: failed to read from srcHandle: %s.\n", caller,
                ObjLib_Err2String(error));
            return error;
        }
        if (error = ObjLib_Write(copy.Get(), buffer.data(), length, offset); ObjLib_Failed(error)) {
            Log("OBJLIB-LIB:  %s: failed to write into dstHandle: %s.\n", caller,
                ObjLib_Err2String(error));
            return error;
        }
    }
    error = ObjLib_Sync(copy.Get());
    return ObjLib_Failed(error) ? error : copy.Close();
}

}  // namespace

// ---- Making and deleting ------------------------------------------------------------------------

ObjLibError ObjLib_Create(ObjLibCreateParams* params) {
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    const ObjLibExtParams& ext = params->extParams;
    if (!ObjLib_IsValidObjType(ext.type)) {
        Log("OBJLIB-LIB: Invalid object type.\n");
        return OBJLIB_INVALID;
    }
    if (!ObjLibCheckClass(__func__, ext.objClass, ext.type)) {
        return OBJLIB_INVALID;
    }
    const bool encrypted = ext.type == OBJTYPE_FILE && ext.keyRing != nullptr;
    return CallType(encrypted ? OBJTYPE_ENCFILE : ext.type, &ObjLibBEOps::create, params);
}

ObjLibError ObjLib_FinalizeCreate(const std::string& path, const ObjLibExtParams& params) {
    return CallPath(path, &ObjLibBEOps::finalizeCreate, params);
}

ObjLibError ObjLib_Copy(ObjLibHandle source, ObjLibCreateParams* destination) {
    if (destination->path.empty()) {
        Log("OBJLIB-LIB:  %s: Input dstCreateParams is invalid.\n", __func__);
        return OBJLIB_INVALID;
    }
    const ObjLibType type = destination->extParams.type;
    if (type != OBJTYPE_FILE && type != OBJTYPE_ENCFILE && type != OBJTYPE_ENCOBJ) {
        return OBJLIB_UNSUPPORTED;
    }
    ObjLibError error = ObjLib_Create(destination);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  %s: failed to create destination file %s: %s.\n", __func__,
            destination->path.c_str(), ObjLib_Err2String(error));
        return error;
    }
    if (error = FillCopy(source, *destination); ObjLib_Failed(error)) {
        static_cast<void>(ObjLib_Unlink(destination->path, 0, destination->path));
    }
    return error;
}

ObjLibError ObjLib_CreateAndOpen(const std::string& path, FileIOAction action, uint32_t accessFlags,
                                 mode_t mode, ObjLibClass objClass, uint32_t creationArgument,
                                 const KeySafeUserRing* keyRing, ObjLibHandle* handle) {
    return ObjLib_CreateAndOpenEx(path, action, accessFlags, mode, objClass, creationArgument,
                                  std::nullopt, keyRing, nullptr, nullptr, handle);
}

ObjLibError ObjLib_CreateAndOpenEx(const std::string& path, FileIOAction action,
                                   uint32_t accessFlags, mode_t mode, ObjLibClass objClass,
                                   uint32_t creationArgument,
                                   const std::optional<std::string>& policy,
                                   const KeySafeUserRing* keyRing,
                                   const ObjLibExtensions* backendParams, std::string* createdPath,
                                   ObjLibHandle* handle) {
    *handle = 0;
    std::string directory;
    File_GetPathName(path, &directory, nullptr);
    ObjLibCreateParams params = {
        .path = path, .action = action, .accessFlags = accessFlags, .mode = mode};
    ObjLibError error = ObjLib_CreateExtParams(
        directory, keyRing != nullptr ? OBJTYPE_ENCFILE : OBJTYPE_FILE, objClass, creationArgument,
        policy, backendParams, &params.extParams);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: Could not create ext params for '%s': %s (%lx)\n", path.c_str(),
            ObjLib_Err2String(error), error);
        return error;
    }
    params.extParams.keyRing = keyRing;
    if (error = ObjLib_Create(&params); ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: Could not create object '%s': %s (%lx)\n", path.c_str(),
            ObjLib_Err2String(error), error);
        return error;
    }
    error = ObjLib_Open({.path = params.path,
                         .flags = accessFlags,
                         .directory = directory,
                         .keyRing = keyRing,
                         .objClass = objClass,
                         .allowUnauthenticated =
                             backendParams != nullptr && backendParams->contains("encfile.nosha")},
                        handle);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  Failed to open object '%s' (%s): %s (%lx)\n", path.c_str(),
            params.path.c_str(), ObjLib_Err2String(error), error);
    } else if (createdPath != nullptr) {
        *createdPath = params.path;
    }
    return error;
}

ObjLibError ObjLib_Unlink(const std::string& path, uint32_t flags, const std::string& directory) {
    return CallPath(path, &ObjLibBEOps::unlink, flags, directory);
}

bool ObjLib_Exists(const std::string& path) {
    if (!ObjLibIsInitialized()) {
        Log("OBJLIB-LIB: %s : Objlib not initialized.\n", __func__);
        return false;
    }
    const auto exists = ObjLib_GetOps(ObjLibTypeOfPath(path)).exists;
    return exists != nullptr && exists(path);
}

// ---- Sizes --------------------------------------------------------------------------------------

ObjLibError ObjLib_TruncateByObjID(const std::string& path, uint64_t size, ObjLibClass objClass) {
    if (ObjLibIsInitialized() && objClass != OBJCLASS_INVALID &&
        !ObjLibCheckClass(__func__, objClass, ObjLibTypeOfPath(path))) {
        return OBJLIB_INVALID;
    }
    const ObjLibError error = CallPath(path, &ObjLibBEOps::truncateByObjID, size, objClass);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to truncate object %s: %s (%lu).\n", __func__, path.c_str(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_GetAllocSizeByPath(const std::string& path, uint32_t flags,
                                      ObjLibSizeInfo* sizes) {
    *sizes = {};
    return CallPath(path, &ObjLibBEOps::getAllocSizeByPath, flags, sizes);
}

ObjLibError ObjLib_SupportsSize(const std::string& path, uint64_t size) {
    const ObjLibType type = ObjLibTypeOfPath(path);
    if (ObjLibIsInitialized() && ObjLib_GetOps(type).supportsSize == nullptr) {
        Log("OBJLIB-LIB: %s: Backend (%s) doesn't support SupportsSize API. Assuming 2TB as max "
            "supported.\n",
            __func__, ObjLib_GetObjTypeName(type));
        return size <= kDefaultMaxObjectBytes ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
    }
    return CallPath(path, &ObjLibBEOps::supportsSize, size);
}

ObjLibError ObjLib_GetMaxSizeInfo(const std::string& path, uint64_t* objectSize,
                                  uint64_t* diskCapacity) {
    ObjLibType type;
    ObjLibError error = ObjLib_GetBackingObjType(path, &type);
    if (ObjLib_Failed(error)) {
        return error;
    }
    if (objectSize == nullptr && diskCapacity == nullptr) {
        Log("OBJLIB-LIB: %s: Invalid args passed.\n", __func__);
        return OBJLIB_INVALID;
    }
    uint64_t size = kDefaultMaxObjectBytes;
    uint64_t capacity = kDefaultMaxDiskBytes;
    if (const auto ask = ObjLib_GetOps(type).getMaxSizeInfo; ask == nullptr) {
        Log("OBJLIB-LIB: %s: Backend (%s) doesn't support GetMaxSize API. Assuming 2TB as max file "
            "size.\n",
            __func__, ObjLib_GetObjTypeName(type));
    } else if (error = ask(path, &size, &capacity); ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: failed. Obj backend type: %s, Path: %s, Error: %s\n", __func__,
            ObjLib_GetObjTypeName(type), path.c_str(), ObjLib_Err2String(error));
        return error;
    }
    if (objectSize != nullptr) {
        *objectSize = size;
    }
    if (diskCapacity != nullptr) {
        *diskCapacity = type == OBJTYPE_ZELK ? capacity : std::min(capacity, kMaxDiskBytes);
    }
    return OBJLIB_SUCCESS;
}

int64_t ObjLib_GetFreeSpace(const std::string& path) {
    return ObjLibIsInitialized() ? File_GetFreeSpace(path, FileMissing::UseParent) : -1;
}

ObjLibError ObjLib_SupportsNativeSparse(const std::string& childPath, const ObjLibExtParams& parent,
                                        ObjLibType* type) {
    *type = OBJTYPE_INVALID;
    ObjLibType container;
    if (const ObjLibError error = ObjLib_GetBackingObjType(childPath, &container);
        ObjLib_Failed(error)) {
        return error;
    }
    if (ObjLib_Failed(CallType(parent.type, &ObjLibBEOps::supportsNativeSparse, parent))) {
        return OBJLIB_UNSUPPORTED;
    }
    Log("OBJLIB-LIB:  %s: Parent disk supports native sparse. Parent object BE is '%s'. Child path "
        "is '%s'\n",
        __func__, ObjLib_GetObjTypeName(parent.type), childPath.c_str());
    if (container != parent.type) {
        Log("OBJLIB-LIB: %s: Native sparse is not supported for '%s' because parent BE (%s) "
            "doesn't match container BE (%s).\n",
            __func__, childPath.c_str(), ObjLib_GetObjTypeName(parent.type),
            ObjLib_GetObjTypeName(container));
        return OBJLIB_UNSUPPORTED;
    }
    *type = container;
    return OBJLIB_SUCCESS;
}

// ---- Policies, identities, devices --------------------------------------------------------------

ObjLibError ObjLib_GetPolicy(const std::string& path, std::optional<std::string>* policy) {
    policy->reset();
    if (path.empty()) {
        Log("OBJLIB-LIB: %s: Invalid objectID\n", __func__);
        return OBJLIB_INVALID;
    }
    return CallPath(path, &ObjLibBEOps::getPolicy, policy);
}

ObjLibError ObjLib_GetDefaultPolicy(const std::string& path, ObjLibType type, ObjLibClass objClass,
                                    std::optional<std::string>* policy) {
    policy->reset();
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (!ObjLibCheckType(__func__, type) || !ObjLibCheckClass(__func__, objClass, type)) {
        return OBJLIB_INVALID;
    }
    const auto ask = ObjLib_GetOps(type).getDefaultPolicy;
    const ObjLibError error = ask != nullptr ? ask(path, objClass, policy) : OBJLIB_SUCCESS;
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to get default policy for path - %s, type - %s  and class - %s "
            ": %s %lu\n",
            "ObjLibGetDefaultPolicy", path.c_str(), ObjLib_GetObjTypeName(type),
            ObjLib_GetObjClassName(objClass), ObjLib_Err2String(error), error);
        policy->reset();
    }
    return error;
}

ObjLibError ObjLib_IsCapabilitySupportedByObjID(const std::string* path,
                                                const ObjLibExtParams* params,
                                                const std::string& capability, bool* supported) {
    *supported = false;
    if (!ObjLibIsInitialized()) {
        Log("OBJLIB-LIB: %s: Querying object capability '%s' without initializing objLib.\n",
            __func__, capability.c_str());
        return OBJLIB_UNINITIALIZED;
    }
    if ((path == nullptr) == (params == nullptr)) {
        return OBJLIB_INVALID;
    }
    const ObjLibType type = params != nullptr ? params->type : ObjLibTypeOfPath(*path);
    if (const auto ask = ObjLib_GetOps(type).isCapabilitySupportedByObjID) {
        return ask(path, params, capability, supported);
    }
    *supported = ObjLib_IsCapabilitySupported(type, capability);
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_GetUniqueId(const std::string& path, std::string* id) {
    id->clear();
    return CallPath(path, &ObjLibBEOps::getUniqueId, id);
}

ObjLibError ObjLib_GetNameSpaceObjectUniqueIdFromPath(const std::string& path, std::string* id) {
    id->clear();
    if (path.empty()) {
        Log("OBJLIB-LIB: %s : failed path is null or empty\n", __func__);
        return OBJLIB_INVALID;
    }
    // Only the storage of a cluster has name spaces, and this host has none.
    return ObjLibIsInitialized() ? OBJLIB_UNSUPPORTED : OBJLIB_UNINITIALIZED;
}

ObjLibError ObjLib_GenerateURI(const std::string& path, ObjLibType type, const std::string& uuid,
                               std::string* uri) {
    uri->clear();
    ObjLibError error =
        type == OBJTYPE_INVALID ? ObjLib_GetBackingObjType(path, &type) : OBJLIB_SUCCESS;
    if (!ObjLib_Failed(error)) {
        error = CallType(type, &ObjLibBEOps::generateURI, path, uuid, uri);
    }
    if (ObjLib_Failed(error) && ObjLib_GetOps(type).generateURI != nullptr) {
        Log("OBJLIB-LIB: %s: Failed to generate URI for path '%s', uuid '%s': %s (%lu).\n",
            __func__, path.c_str(), uuid.c_str(), ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_SetObjectId(const ObjSetIdentityParams& params) {
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (params.sourceId.empty()) {
        Log("OBJLIB-LIB: %s: Invalid ObjSetIdentityParams\n", __func__);
        return OBJLIB_INVALID;
    }
    const ObjLibType type = ObjLibTypeOfPath(params.sourceId);
    if (params.targetId && ObjLibTypeOfPath(*params.targetId) != type) {
        Log("OBJLIB-LIB: %s: Source object type (%s) does not match target object type (%s)\n",
            __func__, ObjLib_GetObjTypeName(type),
            ObjLib_GetObjTypeName(ObjLibTypeOfPath(*params.targetId)));
        return OBJLIB_INVALID;
    }
    const ObjLibError error = CallType(type, &ObjLibBEOps::setObjectId, params);
    if (ObjLib_Failed(error) && ObjLib_GetOps(type).setObjectId != nullptr) {
        Log("OBJLIB-LIB: %s: Failed to change identity for object '%s' to '%s': %s (%lu).\n",
            __func__, params.sourceId.c_str(), params.targetId.value_or("").c_str(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_SetReadMirror(const std::string& path, uint32_t mirror) {
    const ObjLibError error =
        path.empty() ? OBJLIB_INVALID_ID : CallPath(path, &ObjLibBEOps::setReadMirror, mirror);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to set read mirror index %s (%lu).\n", __func__,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_CreateIODevice(const std::string& path, ObjLibClass objClass,
                                  std::string* devicePath) {
    devicePath->clear();
    if (ObjLibIsInitialized() && !ObjLibCheckClass(__func__, objClass, ObjLibTypeOfPath(path))) {
        return OBJLIB_INVALID;
    }
    return CallPath(path, &ObjLibBEOps::createIODevice, objClass, devicePath);
}

ObjLibError ObjLib_DestroyIODevice(const std::string& path) {
    return CallPath(path, &ObjLibBEOps::destroyIODevice);
}

// ---- Hints --------------------------------------------------------------------------------------

ObjLibError ObjLib_SkelpHintBegin(std::span<const std::string> paths,
                                  const std::string& destinationHostId, uint64_t argument,
                                  ObjLibBatchResults* results) {
    results->clear();
    return destinationHostId.empty() ? OBJLIB_INVALID
                                     : Hint(__func__, paths, &ObjLibBEOps::skelpHintBegin,
                                            destinationHostId, argument, results);
}

ObjLibError ObjLib_SkelpHintCancel(std::span<const std::string> paths,
                                   ObjLibBatchResults* results) {
    results->clear();
    return Hint(__func__, paths, &ObjLibBEOps::skelpHintCancel, results);
}

ObjLibError ObjLib_SkelpHintComplete(std::span<const std::string> paths,
                                     ObjLibBatchResults* results) {
    results->clear();
    return Hint(__func__, paths, &ObjLibBEOps::skelpHintComplete, results);
}

ObjLibError ObjLib_PlatformHintBegin(std::span<const std::string> paths, uint32_t argument) {
    return Hint(__func__, paths, &ObjLibBEOps::platformHintBegin, argument);
}

ObjLibError ObjLib_PlatformHintEnd(std::span<const std::string> paths, uint32_t argument) {
    return Hint(__func__, paths, &ObjLibBEOps::platformHintEnd, argument);
}

ObjLibError ObjLib_SnapshotHint(ObjLibType type, uint32_t objectId, bool begin, uint64_t argument,
                                void* data) {
    const auto hint = ObjLib_GetOps(type).snapshotHint;
    const ObjLibError error =
        hint != nullptr ? hint(objectId, begin, argument, data) : OBJLIB_SUCCESS;
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB: %s :SnapshotHint failed for oid 0x%x: %s(%lu).\n", __func__, objectId,
            ObjLib_Err2String(error), error);
    }
    return error;
}

bool ObjLib_IsBatchResultSuccess(ObjLibError overall, std::span<const ObjLibError> accepted,
                                 std::span<const std::string> names,
                                 const ObjLibBatchResults& results, const char* operation) {
    const auto isAccepted = [&](ObjLibError error) {
        return std::ranges::find(accepted, error) != accepted.end();
    };
    if (isAccepted(overall) || ObjLib_Failed(overall)) {
        return isAccepted(overall);
    }
    for (size_t i = 0; i < std::min(names.size(), results.size()); i++) {
        if (ObjLib_Failed(results[i]) && !isAccepted(results[i])) {
            Warning("%s: %s returned error for object '%s': %s.\n", __func__, operation,
                    names[i].c_str(), ObjLib_Err2String(results[i]));
            return false;
        }
    }
    return true;
}
