// What a back-end of the object library provides: one kind of storage, named by its URI prefix.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "lib/objlib/objLib.h"

// An open object. A back-end derives its own record from it.
struct ObjLibObject {
    virtual ~ObjLibObject() = default;
};

// Each slot serves the call of the same name, on the caller's thread and with no lock of the
// library held. Any may be null: the call then answers OBJLIB_UNSUPPORTED, or what its own comment
// says. Paths are as the caller gave them, prefix included.
//
// A slot that gets a completion either answers OBJLIB_PENDING (OBJLIB_ASYNC for snapshots and
// parameters) and sees to it that the completion runs, or answers anything else and leaves the
// completion to the library.
struct ObjLibBEOps {
    bool (*init)();
    void (*exit)();
    bool (*initAsync)();
    void (*exitAsync)();
    // The message string of a sub-code of the back-end's own error class.
    const char* (*err2MsgString)(uint64_t code);

    ObjLibError (*create)(ObjLibCreateParams* params);
    ObjLibError (*open)(const ObjLibOpenParams& params, std::unique_ptr<ObjLibObject>* object);
    // Tells how the close went. The library destroys the record afterwards.
    ObjLibError (*close)(ObjLibObject* object);

    // On open objects.
    ObjLibError (*queue)(ObjLibObject* object, const ObjLibIORequest& request);
    ObjLibError (*ioctl)(ObjLibObject* object, const ObjLibIoctlRequest& request);
    bool (*wait)(ObjLibObject* object, std::span<const uint32_t> ids);
    ObjLibError (*truncate)(ObjLibObject* object, uint64_t size);
    ObjLibError (*getAllocSize)(ObjLibObject* object, uint32_t flags, ObjLibSizeInfo* sizes);
    ObjLibError (*setAllocSize)(ObjLibObject* object, uint64_t size, ObjLibDoneFn done,
                                void* clientData);
    ObjLibError (*isHandleAsync)(ObjLibObject* object, bool* isAsync);
    ObjLibError (*sync)(ObjLibObject* object);
    ObjLibError (*startSync)(ObjLibObject* object, ObjLibDoneFn done, void* clientData);
    ObjLibError (*countFailedSyncs)(ObjLibObject* object, uint64_t* count);
    ObjLibError (*forceSyncMode)(ObjLibObject* object, bool on);
    ObjLibError (*getBlockSizes)(ObjLibObject* object, ObjLibBlockSizes* sizes);
    ObjLibError (*setOpenFlags)(ObjLibObject* object, uint32_t flags, bool set);
    ObjLibError (*getPosixFD)(ObjLibObject* object, int* fd);
    ObjLibError (*setWrappedHandle)(ObjLibObject* object, ObjLibHandle inner);
    ObjLibError (*getWrappedHandle)(ObjLibObject* object, ObjLibHandle* inner);
    ObjLibError (*getEncryptionKey)(ObjLibObject* object, std::span<const uint8_t>* key,
                                    std::string_view* cipherName);
    ObjLibError (*getDataOffset)(ObjLibObject* object, uint64_t* offset);
    ObjLibError (*clone)(ObjLibObject* object, ObjLibCloneRequest* request);
    ObjLibError (*prepareSnapshot)(ObjLibObject* object, ObjLibSnapshotRequest* request);
    ObjLibError (*snapshot)(ObjLibObject* object, ObjLibSnapshotRequest* request);
    ObjLibError (*revertSnapshot)(ObjLibObject* object, ObjLibObject* snapshot, uint64_t argument);
    ObjLibError (*getAllocatedBitmap)(ObjLibObject* object, uint64_t offset, uint64_t length,
                                      uint64_t chunkSize, BitVector* bitmap);

    // On objects by name.
    ObjLibError (*getUniqueId)(const std::string& path, std::string* id);
    ObjLibError (*unlink)(const std::string& path, uint32_t flags, const std::string& directory);
    bool (*exists)(const std::string& path);
    ObjLibError (*truncateByObjID)(const std::string& path, uint64_t size, ObjLibClass objClass);
    ObjLibError (*getAllocSizeByPath)(const std::string& path, uint32_t flags,
                                      ObjLibSizeInfo* sizes);
    ObjLibError (*supportsSize)(const std::string& path, uint64_t size);
    ObjLibError (*getMaxSizeInfo)(const std::string& path, uint64_t* objectSize,
                                  uint64_t* diskCapacity);
    ObjLibError (*supportsNativeSparse)(const ObjLibExtParams& parent);
    ObjLibError (*createIODevice)(const std::string& path, ObjLibClass objClass,
                                  std::string* devicePath);
    ObjLibError (*destroyIODevice)(const std::string& path);
    ObjLibError (*getPolicy)(const std::string& path, std::optional<std::string>* policy);
    ObjLibError (*getDefaultPolicy)(const std::string& path, ObjLibClass objClass,
                                    std::optional<std::string>* policy);
    ObjLibError (*setReadMirror)(const std::string& path, uint32_t mirror);
    ObjLibError (*generateURI)(const std::string& path, const std::string& uuid, std::string* uri);
    ObjLibError (*finalizeCreate)(const std::string& path, const ObjLibExtParams& params);
    ObjLibError (*setObjectId)(const ObjSetIdentityParams& params);
    ObjLibError (*isCapabilitySupportedByObjID)(const std::string* path,
                                                const ObjLibExtParams* params,
                                                const std::string& capability, bool* supported);

    // These add the back-end's part to a record that the library has begun. Null adds nothing.
    ObjLibError (*createExtParams)(const std::string& containerPath,
                                   const ObjLibExtensions* backendParams, ObjLibExtParams* params);
    ObjLibError (*getExtParams)(const std::string& path, const std::string& directory,
                                ObjLibExtParams* params);
    ObjLibError (*copyExtParams)(const ObjLibExtParams& source, ObjLibExtParams* copy);
    ObjLibError (*cloneExtParams)(const ObjLibExtParams& source, const std::string& destinationPath,
                                  const ObjLibExtensions* backendParams, uint32_t flags,
                                  ObjLibExtParams* clone);

    ObjLibError (*setExtParams)(const std::string& path, uint32_t fields,
                                const ObjLibExtParams& params,
                                const ObjLibExtensions* backendParams,
                                const ObjLibSetCompletion* completion, MsgList* messages);
    ObjLibError (*listSetExtParams)(std::span<ObjLibSetEntry> entries, ObjLibAtomicity atomicity);

    ObjLibError (*skelpHintBegin)(std::span<const std::string> paths,
                                  const std::string& destinationHostId, uint64_t argument,
                                  ObjLibBatchResults* results);
    ObjLibError (*skelpHintCancel)(std::span<const std::string> paths, ObjLibBatchResults* results);
    ObjLibError (*skelpHintComplete)(std::span<const std::string> paths,
                                     ObjLibBatchResults* results);
    ObjLibError (*platformHintBegin)(std::span<const std::string> paths, uint32_t argument);
    ObjLibError (*platformHintEnd)(std::span<const std::string> paths, uint32_t argument);
    ObjLibError (*snapshotHint)(uint32_t objectId, bool begin, uint64_t argument, void* data);
};

// Lives as long as the library is initialised.
struct ObjLibBackend {
    const char* name;
    const ObjLibBEOps* ops;
    std::span<const char* const> capabilities;
    std::span<const char* const> classNames;  // those that it accepts; empty for all
};

// After ObjLib_Init, and before any other thread uses the library. The back-end stays until the
// last ObjLib_Exit. False when the type is taken.
[[nodiscard]] bool ObjLib_RegisterBE(const ObjLibBackend* backend, ObjLibType type);
// The same with the type that belongs to the back-end's name, or else a free one.
[[nodiscard]] bool ObjLib_RegisterDynamicBE(const ObjLibBackend* backend);

// The operations of a type; all null for one without a back-end. For the library, and for back-ends
// that wrap others.
const ObjLibBEOps& ObjLib_GetOps(ObjLibType type);
// The path without "NAME://"; as it is when it has no such prefix.
std::string ObjLib_StripPrefix(const ObjLibBackend& backend, std::string_view path);
