// The back-end "encfile": an object is the contents of an encrypted file (lib/encFile/encFile.h).
//
// The file has a position and no lock, so requests on one object must not overlap. They block, and
// have a single entry.
#include <sys/ioctl.h>

#include <cerrno>

#include "lib/encFile/encFile.h"
#include "lib/file/file.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/objlib/objLibInt.h"
#include "lib/string/strUtil.h"

namespace {

// Extensions that say how a new file is made, with the value "true".
constexpr std::pair<const char*, EncFileFlags> kCreationOptions[] = {
    {"encfile.compressed", ENCFILE_COMPRESSED},
    {"encfile.nosha", ENCFILE_NO_MAC},
};

struct EncFileObject : ObjLibObject {
    std::string path;               // on the host
    std::unique_ptr<EncFile> file;  // null after an open without I/O
};

EncFileObject& AsEncFile(ObjLibObject* object) { return *static_cast<EncFileObject*>(object); }

ObjLibError Convert(EncFileResult result) {
    const int code = static_cast<int>(result);
    return code < FIO_RESULT_LAST ? ObjLib_MakeFileIOError(static_cast<FileIOResult>(code))
                                  : ObjLib_MakeError(OBJLIB_ERR_ENCFILE, code);
}

ObjLibError LastErrno() { return ObjLib_MakeFileIOError(FIO_ERROR); }

// The first key of the ring, or null.
const CryptoKey* KeyOf(const char* caller, const KeySafeUserRing* ring) {
    if (ring != nullptr && !ring->entries.empty() && ring->entries.front().key != nullptr) {
        return ring->entries.front().key.get();
    }
    Log("OBJLIB-ENCFILEBE : %s: Failed to get key: %s (%d).\n", caller,
        KeySafe_Err2String(KeySafeError::NeedKey), static_cast<int>(KeySafeError::NeedKey));
    return nullptr;
}

ObjLibError RefuseAsync(const char* caller) {
    Log("OBJLIB-ENCFILEBE : %s: EncFile backend does not support asynchronous operations\n",
        caller);
    return OBJLIB_INVALID;
}

std::string HostPath(const std::string& uri) {
    return ObjLib_StripPrefix(objLibEncFileBackend, uri);
}

ObjLibError EncFileBECreate(ObjLibCreateParams* params) {
    const ObjLibExtParams& ext = params->extParams;
    if (ext.requestedId) {
        return OBJLIB_UNSUPPORTED;
    }
    uint32_t flags = 0;
    for (const auto& [name, flag] : kCreationOptions) {
        const auto option = ext.extensions.find(name);
        if (option != ext.extensions.end() && StrUtil_EqualsNoCase(option->second, "true")) {
            flags |= flag;
        }
    }
    const CryptoKey* const key = KeyOf(__func__, ext.keyRing);
    if (key == nullptr) {
        return Convert(EncFileResult::CryptoFailed);
    }
    const std::string path = HostPath(params->path);
    std::unique_ptr<EncFile> file;
    ObjLibError error = Convert(
        EncFile_OpenEx(path, params->accessFlags, params->action, params->mode, flags, key, &file));
    if (!ObjLib_Failed(error)) {
        error = Convert(EncFile_Close(std::move(file)));
    }
    if (!ObjLib_Failed(error)) {
        params->path = ObjLib_GetURIPrefix(OBJTYPE_ENCFILE) + path;
    }
    return error;
}

ObjLibError EncFileBEOpen(const ObjLibOpenParams& params, std::unique_ptr<ObjLibObject>* object) {
    auto opened = std::make_unique<EncFileObject>();
    opened->path = HostPath(params.path);
    if ((params.flags & ObjLibOpenNoIO) == 0) {
        const CryptoKey* const key = KeyOf(__func__, params.keyRing);
        if (key == nullptr) {
            return Convert(EncFileResult::CryptoFailed);
        }
        const ObjLibError error = Convert(EncFile_OpenEx(
            opened->path, params.flags, params.action, 0600,
            params.allowUnauthenticated ? uint32_t{ENCFILE_NO_MAC} : 0, key, &opened->file));
        if (ObjLib_Failed(error)) {
            Log("OBJLIB-ENCFILEBE : %s: can't open '%s' : %s (%lu).\n", __func__,
                opened->path.c_str(), ObjLib_Err2String(error), error);
            return error;
        }
    }
    *object = std::move(opened);
    return OBJLIB_SUCCESS;
}

ObjLibError Flush(const char* caller, const EncFileObject& object) {
    const EncFileResult result = EncFile_Flush(object.file.get());
    const ObjLibError error = Convert(result);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-ENCFILEBE : %s: could not commit changes to encrypted file '%s' : (%u)\n",
            caller, object.path.c_str(), static_cast<uint32_t>(result));
    }
    return error;
}

ObjLibError EncFileBEClose(ObjLibObject* object) {
    EncFileObject& encFile = AsEncFile(object);
    if (encFile.file == nullptr) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError flushed = Flush(__func__, encFile);
    const ObjLibError closed = Convert(EncFile_Close(std::move(encFile.file)));
    if (ObjLib_Failed(closed)) {
        Log("OBJLIB-ENCFILEBE : %s: could not close handle: %lu\n", __func__, closed);
    }
    return ObjLib_Failed(flushed) ? flushed : closed;
}

ObjLibError EncFileBEQueue(ObjLibObject* object, const ObjLibIORequest& request) {
    if (request.done != nullptr || request.entries.size() != 1 ||
        request.entries[0].iov_len != request.size) {
        return RefuseAsync(__func__);
    }
    EncFile* const file = AsEncFile(object).file.get();
    const char* const path = AsEncFile(object).path.c_str();
    if (file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const auto offset = static_cast<int64_t>(request.offset);
    errno = EINVAL;  // a position that the file refuses sets none
    if (offset < 0 || EncFile_Seek(file, offset, FIO_SEEK_BEGIN) != offset) {
        const int error = errno;
        Log("OBJLIB-ENCFILEBE : %s: Could not seek to %lu in the file '%s' : %s/%d)\n", __func__,
            request.offset, path, Err_ErrnoToString(error), error);
        return LastErrno();
    }
    void* const buffer = request.entries[0].iov_base;
    const ObjLibError error = Convert(request.write ? EncFile_Write(file, buffer, request.size)
                                                    : EncFile_Read(file, buffer, request.size));
    if (ObjLib_Failed(error) && request.write) {
        Log("OBJLIB-ENCFILEBE : %s: Could not write %lu bytes to file '%s': %s (%lu).\n", __func__,
            request.size, path, ObjLib_Err2String(error), error);
    } else if (ObjLib_Failed(error)) {
        Log("OBJLIB-ENCFILEBE : %s: Could not read %lu bytes from file '%s': %s (%lu).\n", __func__,
            request.size, path, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError EncFileBEIoctl(ObjLibObject* object, const ObjLibIoctlRequest& request) {
    const EncFileObject& encFile = AsEncFile(object);
    if (request.done != nullptr) {
        return RefuseAsync(__func__);
    }
    if (encFile.file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const int fd = EncFile_GetFileIODescriptor(encFile.file.get())->fd.Get();
    if (ioctl(fd, request.operation, request.argument) < 0) {
        const int error = errno;
        Log("OBJLIB-ENCFILEBE : %s: ioctl operation failed on '%s' : %s/%d)\n", __func__,
            encFile.path.c_str(), Err_ErrnoToString(error), error);
        return ObjLib_MakeErrnoError(error);
    }
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBETruncate(ObjLibObject* object, uint64_t size) {
    const EncFileObject& encFile = AsEncFile(object);
    if (encFile.file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    errno = 0;
    if (!EncFile_Truncate(encFile.file.get(), static_cast<int64_t>(size))) {
        Log("OBJLIB-ENCFILEBE : %s: could not truncate the file '%s'.\n", __func__,
            encFile.path.c_str());
        return LastErrno();
    }
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBEGetAllocSize(ObjLibObject* object, uint32_t, ObjLibSizeInfo* sizes) {
    const EncFileObject& encFile = AsEncFile(object);
    if (encFile.file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    int64_t allocated = 0;
    const FileIOResult result =
        FileIO_GetAllocSize(*EncFile_GetFileIODescriptor(encFile.file.get()), nullptr, &allocated);
    const int64_t size = EncFile_GetSize(encFile.file.get());
    if (result != FIO_SUCCESS || size < 0) {
        Log("OBJLIB-ENCFILEBE : %s: could not get size for '%s' : (%u)\n", __func__,
            encFile.path.c_str(), result);
        return ObjLib_MakeFileIOError(result != FIO_SUCCESS ? result : FIO_ERROR);
    }
    *sizes = {static_cast<uint64_t>(size), static_cast<uint64_t>(allocated)};
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBESync(ObjLibObject* object) {
    const EncFileObject& encFile = AsEncFile(object);
    if (encFile.file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const ObjLibError error = Convert(EncFile_Sync(encFile.file.get()));
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-ENCFILEBE :Failed to sync '%s': %s (%lu).\n", encFile.path.c_str(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError EncFileBEGetUniqueId(const std::string& path, std::string* id) {
    *id = HostPath(path);
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBEUnlink(const std::string& uri, uint32_t, const std::string&) {
    const std::string path = HostPath(uri);
    const ObjLibError error = ObjLib_MakeErrnoError(File_Delete(path));
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-ENCFILEBE :%s : Failed to unlink the file '%s' : %lu\n", __func__, path.c_str(),
            error);
    }
    return error;
}

// The size of the contents can't be told without the key, so both sizes are those on the host.
ObjLibError EncFileBEGetAllocSizeByPath(const std::string& uri, uint32_t, ObjLibSizeInfo* sizes) {
    const std::string path = HostPath(uri);
    int64_t logical = 0;
    int64_t allocated = 0;
    const FileIOResult result = File_GetAllocSize(path, &logical, &allocated);
    const ObjLibError error = ObjLib_MakeFileIOError(result);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-ENCFILEBE : %s: could not get size for '%s' : %d\n", __func__, path.c_str(),
            result);
        return error;
    }
    sizes->logicalBytes = sizes->allocatedBytes = allocated;
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBESupportsSize(const std::string& uri, uint64_t size) {
    return File_SupportsFileSize(HostPath(uri), size) ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

ObjLibError EncFileBECreateExtParams(const std::string&, const ObjLibExtensions* backendParams,
                                     ObjLibExtParams* params) {
    for (const auto& option : kCreationOptions) {
        if (backendParams != nullptr && backendParams->contains(option.first)) {
            params->extensions[option.first] = backendParams->at(option.first);
        }
    }
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBESetExtParams(const std::string&, uint32_t fields,
                                  const ObjLibExtParams& params, const ObjLibExtensions*,
                                  const ObjLibSetCompletion*, MsgList*) {
    return fields == OBJLIB_FIELD_POLICY && params.policy.value_or("").empty() ? OBJLIB_SUCCESS
                                                                               : OBJLIB_UNSUPPORTED;
}

constexpr ObjLibBEOps kOps = {
    .err2MsgString =
        [](uint64_t code) { return EncFile_MsgError(static_cast<EncFileResult>(code)); },
    .create = EncFileBECreate,
    .open = EncFileBEOpen,
    .close = EncFileBEClose,
    .queue = EncFileBEQueue,
    .ioctl = EncFileBEIoctl,
    .truncate = EncFileBETruncate,
    .getAllocSize = EncFileBEGetAllocSize,
    .isHandleAsync = [](ObjLibObject*, bool*) { return OBJLIB_SUCCESS; },
    .sync = EncFileBESync,
    .forceSyncMode = [](ObjLibObject*, bool on) { return on ? OBJLIB_SUCCESS : OBJLIB_INVALID; },
    .getUniqueId = EncFileBEGetUniqueId,
    .unlink = EncFileBEUnlink,
    .exists = [](const std::string& uri) { return File_Exists(HostPath(uri)); },
    .getAllocSizeByPath = EncFileBEGetAllocSizeByPath,
    .supportsSize = EncFileBESupportsSize,
    .createExtParams = EncFileBECreateExtParams,
    .setExtParams = EncFileBESetExtParams,
};

constexpr const char* kCapabilities[] = {"namespaceFileNeeded", "SMPFTCapable"};

}  // namespace

const ObjLibBackend objLibEncFileBackend = {
    .name = "encfile",
    .ops = &kOps,
    .capabilities = kCapabilities,
};
