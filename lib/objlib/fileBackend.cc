// The back-end "file": an object is the bytes of a host file, moved by an I/O manager.
#include <algorithm>
#include <cerrno>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/objlib/objLibInt.h"

namespace {

constexpr uint64_t kTwoTiB = uint64_t{2} << 40;
constexpr uint64_t kLargestSmallDisk = kTwoTiB - 512;

struct FileObject : ObjLibObject {
    std::string path;
    std::unique_ptr<AIOHandle> file;  // null after an open without I/O
};

FileObject& AsFile(ObjLibObject* object) { return *static_cast<FileObject*>(object); }

// Carries a completion across the manager, whose results are of another type. It belongs to the
// manager from the moment that the request is pending.
class Relay {
  public:
    Relay(ObjLibDoneFn done, void* clientData)
        : record_(done != nullptr ? new Record{done, clientData} : nullptr) {}

    AIOMgrCompletionFn Function() const { return record_ != nullptr ? Run : nullptr; }
    void* Data() const { return record_.get(); }
    // True when the answer is a failure.
    bool Settle(AIOMgrError answer) {
        if (answer == AIOMGR_PENDING) {
            static_cast<void>(record_.release());
            return false;
        }
        return !AIOMgr_IsSuccess(answer);
    }

  private:
    struct Record {
        ObjLibDoneFn done;
        void* clientData;
    };

    static void Run(void* data, uint32_t id, uint64_t bytes, AIOMgrError result) {
        const ObjLibError error = ObjLib_MakeAIOMgrError(result);
        const Record record = *std::unique_ptr<Record>(static_cast<Record*>(data));
        record.done(record.clientData, id, bytes, error);
    }

    std::unique_ptr<Record> record_;
};

ObjLibError FileBECreate(ObjLibCreateParams* params) {
    if (params->extParams.requestedId) {
        return OBJLIB_UNSUPPORTED;
    }
    const char* const path = params->path.c_str();
    FileIODescriptor file;
    FileIOResult result =
        FileIO_Create(&file, params->path, params->accessFlags, params->action, params->mode);
    ObjLibError error = ObjLib_MakeFileIOError(result);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-FILEBE : Error creating file '%s': %d (%s).\n", path, result,
            FileIO_ErrorEnglish(result));
        return error;
    }
    result = FileIO_Close(&file);
    error = ObjLib_MakeFileIOError(result);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-FILEBE : Failed to close the file '%s' (%d)\n", path, result);
        if (params->action == FIO_ACT_CREATE_NEW) {
            File_Unlink(params->path);  // the caller takes it for not made
        }
        return error;
    }
    if (params->setMode) {
        // Some file systems have no modes, and the file is of use all the same.
        static_cast<void>(File_SetFilePermissions(params->path, params->mode));
    }
    return error;
}

ObjLibError FileBEOpen(const ObjLibOpenParams& params, std::unique_ptr<ObjLibObject>* object) {
    auto opened = std::make_unique<FileObject>();
    opened->path = params.path;
    if ((params.flags & ObjLibOpenNoIO) == 0) {
        // Descriptors name any file they like, and opening a pipe would wait for its writer.
        if (FileData data; File_GetData(params.path, &data) == 0 && data.type == FileType::Other) {
            return ObjLib_MakeErrnoError(ESPIPE);
        }
        AIOHandle* file;
        const ObjLibError error = ObjLib_MakeAIOMgrError(
            AIOMgr_OpenWithRetry(&file, params.path, params.flags, params.action, params.aioMgrName,
                                 params.lockRetries));
        if (ObjLib_Failed(error)) {
            Log("OBJLIB-FILEBE : %s: can't open '%s' : %s (%lu).\n", __func__, params.path.c_str(),
                ObjLib_Err2String(error), error);
            return error;
        }
        opened->file.reset(file);
    }
    *object = std::move(opened);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEClose(ObjLibObject* object) {
    AIOHandle* const file = AsFile(object).file.release();
    const ObjLibError error =
        file != nullptr ? ObjLib_MakeAIOMgrError(AIOMgr_Close(file)) : OBJLIB_SUCCESS;
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-FILEBE : %s: could not close handle: %lu\n", __func__, error);
    }
    return error;
}

ObjLibError FileBEQueue(ObjLibObject* object, const ObjLibIORequest& request) {
    const FileObject& file = AsFile(object);
    Relay relay(request.done, request.clientData);
    const AIOMgrError answer = AIOMgr_Queue(file.file.get(), {.entries = request.entries,
                                                              .write = request.write,
                                                              .offset = request.offset,
                                                              .size = request.size,
                                                              .id = request.id,
                                                              .done = relay.Function(),
                                                              .clientData = relay.Data()});
    if (relay.Settle(answer)) {
        Log("OBJLIB-FILEBE : %s: could not queue the operation on '%s' : %s (%lu).\n", __func__,
            file.path.c_str(), AIOMgr_Err2String(answer), answer);
    }
    return ObjLib_MakeAIOMgrError(answer);
}

ObjLibError FileBEIoctl(ObjLibObject* object, const ObjLibIoctlRequest& request) {
    const FileObject& file = AsFile(object);
    Relay relay(request.done, request.clientData);
    const AIOMgrError answer = AIOMgr_Ioctl(file.file.get(), request.operation, request.argument,
                                            request.id, relay.Function(), relay.Data());
    if (relay.Settle(answer)) {
        Log("OBJLIB-FILEBE : %s: ioctl operation %s(%d) failed on '%s' : %s (%lu)\n", __func__,
            ObjLib_IoctlOpName(request.operation), request.operation, file.path.c_str(),
            AIOMgr_Err2String(answer), answer);
    }
    return ObjLib_MakeAIOMgrError(answer);
}

ObjLibError FileBESetAllocSize(ObjLibObject* object, uint64_t size, ObjLibDoneFn done,
                               void* clientData) {
    Relay relay(done, clientData);
    const AIOMgrError answer =
        AIOMgr_SetAllocSize(AsFile(object).file.get(), size, relay.Function(), relay.Data());
    if (relay.Settle(answer)) {
        Log("OBJLIB-FILEBE : %s: could not set alloc size (%lu)\n", __func__, answer);
    }
    return ObjLib_MakeAIOMgrError(answer);
}

bool FileBEWait(ObjLibObject* object, std::span<const uint32_t> ids) {
    return AIOMgr_Wait(AsFile(object).file.get(), ids);
}

ObjLibError FileBETruncate(ObjLibObject* object, uint64_t size) {
    const FileObject& file = AsFile(object);
    const AIOMgrError answer = AIOMgr_Truncate(file.file.get(), size);
    if (!AIOMgr_IsSuccess(answer)) {
        Log("OBJLIB-FILEBE : %s: could not truncate the file '%s' : (%lu)\n", __func__,
            file.path.c_str(), answer);
    }
    return ObjLib_MakeAIOMgrError(answer);
}

ObjLibError FileBEGetAllocSize(ObjLibObject* object, uint32_t, ObjLibSizeInfo* sizes) {
    const FileObject& file = AsFile(object);
    const AIOMgrError answer =
        AIOMgr_GetAllocSize(file.file.get(), &sizes->logicalBytes, &sizes->allocatedBytes);
    if (!AIOMgr_IsSuccess(answer)) {
        Log("OBJLIB-FILEBE : %s: could not get size for '%s' : (%lu)\n", __func__,
            file.path.c_str(), answer);
    }
    return ObjLib_MakeAIOMgrError(answer);
}

ObjLibError FileBEIsHandleAsync(ObjLibObject* object, bool* isAsync) {
    *isAsync = AIOMgr_IsAsync(AsFile(object).file.get());
    return OBJLIB_SUCCESS;
}

ObjLibError FileBESync(ObjLibObject* object) {
    const FileObject& file = AsFile(object);
    const ObjLibError error = ObjLib_MakeAIOMgrError(AIOMgr_Sync(file.file.get()));
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-FILEBE :Failed to sync '%s': %s (%lu).\n", file.path.c_str(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError FileBEStartSync(ObjLibObject* object, ObjLibDoneFn done, void* clientData) {
    Relay relay(done, clientData);
    const AIOMgrError answer =
        AIOMgr_StartSync(AsFile(object).file.get(), relay.Function(), relay.Data());
    static_cast<void>(relay.Settle(answer));
    return ObjLib_MakeAIOMgrError(answer);
}

ObjLibError FileBECountFailedSyncs(ObjLibObject* object, uint64_t* count) {
    *count = AIOMgr_CountFailedSyncs(AsFile(object).file.get());
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEForceSyncMode(ObjLibObject* object, bool on) {
    AIOMgr_ForceSyncMode(AsFile(object).file.get(), on);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEGetPosixFD(ObjLibObject* object, int* fd) {
    *fd = AIOMgr_GetFD(AsFile(object).file.get());
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEGetUniqueId(const std::string& path, std::string* id) {
    *id = File_FullPath(path).value_or("");
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEUnlink(const std::string& path, uint32_t, const std::string&) {
    const int error = File_Delete(path);
    if (error != 0) {
        Log("OBJLIB-FILEBE :%s : Failed to unlink the file '%s' : %u\n", __func__, path.c_str(),
            error);
    }
    return ObjLib_MakeErrnoError(error);
}

ObjLibError FileBEGetAllocSizeByPath(const std::string& path, uint32_t, ObjLibSizeInfo* sizes) {
    int64_t logical = 0;
    int64_t allocated = 0;
    const FileIOResult result = File_GetAllocSize(path, &logical, &allocated);
    const ObjLibError error = ObjLib_MakeFileIOError(result);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-FILEBE : %s: could not get size for '%s' : %d\n", __func__, path.c_str(),
            result);
        return error;
    }
    *sizes = {static_cast<uint64_t>(logical), static_cast<uint64_t>(allocated)};
    return OBJLIB_SUCCESS;
}

ObjLibError FileBESupportsSize(const std::string& path, uint64_t size) {
    return File_SupportsFileSize(path, size) ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

ObjLibError FileBEGetMaxSizeInfo(const std::string& path, uint64_t* objectSize,
                                 uint64_t* diskCapacity) {
    const std::optional<uint64_t> size = File_GetMaxFileSize(path);
    if (!size) {
        return OBJLIB_UNKNOWN;
    }
    *objectSize = *size;
    // The metadata of a large sparse disk takes up to one percent of its file.
    *diskCapacity = *size <= kTwoTiB ? std::min(*size, kLargestSmallDisk)
                                     : std::max(*size * 100 / 101, kLargestSmallDisk);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBECreateIODevice(const std::string& path, ObjLibClass, std::string* devicePath) {
    *devicePath = path;
    return OBJLIB_SUCCESS;
}

// A file has no policy, and ignores one.
ObjLibError FileBESetExtParams(const std::string&, uint32_t fields, const ObjLibExtParams&,
                               const ObjLibExtensions*, const ObjLibSetCompletion*, MsgList*) {
    return fields == OBJLIB_FIELD_POLICY ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

constexpr ObjLibBEOps kOps = {
    .create = FileBECreate,
    .open = FileBEOpen,
    .close = FileBEClose,
    .queue = FileBEQueue,
    .ioctl = FileBEIoctl,
    .wait = FileBEWait,
    .truncate = FileBETruncate,
    .getAllocSize = FileBEGetAllocSize,
    .setAllocSize = FileBESetAllocSize,
    .isHandleAsync = FileBEIsHandleAsync,
    .sync = FileBESync,
    .startSync = FileBEStartSync,
    .countFailedSyncs = FileBECountFailedSyncs,
    .forceSyncMode = FileBEForceSyncMode,
    .getPosixFD = FileBEGetPosixFD,
    .getUniqueId = FileBEGetUniqueId,
    .unlink = FileBEUnlink,
    .exists = File_Exists,
    .getAllocSizeByPath = FileBEGetAllocSizeByPath,
    .supportsSize = FileBESupportsSize,
    .getMaxSizeInfo = FileBEGetMaxSizeInfo,
    .createIODevice = FileBECreateIODevice,
    .destroyIODevice = [](const std::string&) { return OBJLIB_SUCCESS; },
    .setExtParams = FileBESetExtParams,
};

constexpr const char* kCapabilities[] = {"namespaceFileNeeded", "SMPFTCapable"};

}  // namespace

const ObjLibBackend objLibFileBackend = {
    .name = "file",
    .ops = &kOps,
    .capabilities = kCapabilities,
};
