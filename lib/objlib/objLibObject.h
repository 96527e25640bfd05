// The object library's calls on objects by name: creating, copying, deleting, sizes, policies,
// identities, and hints to object stores.
//
// Any thread; the calls block. Each answers OBJLIB_UNINITIALIZED before ObjLib_Init, and
// OBJLIB_UNSUPPORTED when the back-end of the name has no such operation, unless it says otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/objlib/objLibError.h"
#include "lib/objlib/objLibParams.h"

// ---- Making and deleting ------------------------------------------------------------------------

// params->path is the new object's name afterwards.
ObjLibError ObjLib_Create(ObjLibCreateParams* params);
// Tells an object store that the object is now recorded where it belongs.
ObjLibError ObjLib_FinalizeCreate(const std::string& path, const ObjLibExtParams& params);
// Creates a file, plain or encrypted, with the contents of an open object, and syncs it. After a
// failure there is none.
ObjLibError ObjLib_Copy(ObjLibHandle source, ObjLibCreateParams* destination);

// A file, encrypted when there is a ring. One that was created and can't be opened stays.
ObjLibError ObjLib_CreateAndOpen(const std::string& path, FileIOAction action, uint32_t accessFlags,
                                 mode_t mode, ObjLibClass objClass, uint32_t creationArgument,
                                 const KeySafeUserRing* keyRing, ObjLibHandle* handle);
// `backendParams` and `createdPath` may be null.
ObjLibError ObjLib_CreateAndOpenEx(const std::string& path, FileIOAction action,
                                   uint32_t accessFlags, mode_t mode, ObjLibClass objClass,
                                   uint32_t creationArgument,
                                   const std::optional<std::string>& policy,
                                   const KeySafeUserRing* keyRing,
                                   const ObjLibExtensions* backendParams, std::string* createdPath,
                                   ObjLibHandle* handle);

// For object stores; files ignore them.
enum ObjLibUnlinkFlags : uint32_t {
    OBJLIB_UNLINK_DISK = 0x1,
    OBJLIB_UNLINK_SWAP = 0x2,
    OBJLIB_UNLINK_TEMPORARY = 0x4,
    OBJLIB_UNLINK_FORCE = 0x8,
    OBJLIB_UNLINK_UNMANAGED = 0x20,
};
// Of a symbolic link, the file behind it goes too.
ObjLibError ObjLib_Unlink(const std::string& path, uint32_t flags = 0,
                          const std::string& directory = {});
bool ObjLib_Exists(const std::string& path);

// ---- Sizes, in bytes ----------------------------------------------------------------------------

ObjLibError ObjLib_TruncateByObjID(const std::string& path, uint64_t size, ObjLibClass objClass);
ObjLibError ObjLib_GetAllocSizeByPath(const std::string& path, uint32_t flags,
                                      ObjLibSizeInfo* sizes);
// OBJLIB_UNSUPPORTED when no object there can be as large.
ObjLibError ObjLib_SupportsSize(const std::string& path, uint64_t size);
// The largest object there, and the largest disk whose sparse form fits one. One may be null.
ObjLibError ObjLib_GetMaxSizeInfo(const std::string& path, uint64_t* objectSize,
                                  uint64_t* diskCapacity);
int64_t ObjLib_GetFreeSpace(const std::string& path);  // or -1
// Whether the parent's object store can hold a child at that path by itself, and as which type.
ObjLibError ObjLib_SupportsNativeSparse(const std::string& childPath, const ObjLibExtParams& parent,
                                        ObjLibType* type);

// ---- Policies, identities, devices --------------------------------------------------------------

ObjLibError ObjLib_GetPolicy(const std::string& path, std::optional<std::string>* policy);
// None, with success, where the back-end has no policies.
ObjLibError ObjLib_GetDefaultPolicy(const std::string& path, ObjLibType type, ObjLibClass objClass,
                                    std::optional<std::string>* policy);
// By the object's name or by its parameters: exactly one of them is given.
ObjLibError ObjLib_IsCapabilitySupportedByObjID(const std::string* path,
                                                const ObjLibExtParams* params,
                                                const std::string& capability, bool* supported);

ObjLibError ObjLib_GetUniqueId(const std::string& path, std::string* id);
ObjLibError ObjLib_GetNameSpaceObjectUniqueIdFromPath(const std::string& path, std::string* id);
// OBJTYPE_INVALID stands for the type of the storage under `path`.
ObjLibError ObjLib_GenerateURI(const std::string& path, ObjLibType type, const std::string& uuid,
                               std::string* uri);

struct ObjSetIdentityParams {
    std::string sourceId;
    std::optional<std::string> targetId;
    std::string directory;
};
ObjLibError ObjLib_SetObjectId(const ObjSetIdentityParams& params);
ObjLibError ObjLib_SetReadMirror(const std::string& path, uint32_t mirror);

// A host path through which the object can be read and written; of a file, its own.
ObjLibError ObjLib_CreateIODevice(const std::string& path, ObjLibClass objClass,
                                  std::string* devicePath);
ObjLibError ObjLib_DestroyIODevice(const std::string& path);

// ---- Hints --------------------------------------------------------------------------------------
//
// All objects of a set belong to one back-end.

// One for each object, in their order.
using ObjLibBatchResults = std::vector<ObjLibError>;

// Around a live migration.
ObjLibError ObjLib_SkelpHintBegin(std::span<const std::string> paths,
                                  const std::string& destinationHostId, uint64_t argument,
                                  ObjLibBatchResults* results);
ObjLibError ObjLib_SkelpHintCancel(std::span<const std::string> paths, ObjLibBatchResults* results);
ObjLibError ObjLib_SkelpHintComplete(std::span<const std::string> paths,
                                     ObjLibBatchResults* results);
ObjLibError ObjLib_PlatformHintBegin(std::span<const std::string> paths, uint32_t argument);
ObjLibError ObjLib_PlatformHintEnd(std::span<const std::string> paths, uint32_t argument);
// Success where the back-end takes no such hints.
ObjLibError ObjLib_SnapshotHint(ObjLibType type, uint32_t objectId, bool begin, uint64_t argument,
                                void* data);

// Whether the call and each of its objects succeeded, or failed in one of the accepted ways.
bool ObjLib_IsBatchResultSuccess(ObjLibError overall, std::span<const ObjLibError> accepted,
                                 std::span<const std::string> names,
                                 const ObjLibBatchResults& results, const char* operation);
