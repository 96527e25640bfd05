// The text of an object descriptor, its lock file, and the calls that go through it.
#include "lib/objlib/objDesc.h"

#include <algorithm>
#include <cerrno>
#include <functional>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/unicode/unicode.h"

namespace {

constexpr size_t kMaxLine = 8192;  // bytes, with the line's end
constexpr int64_t kMaxBytes = 1 << 20;
constexpr char kVersionKey[] = "version";
constexpr char kIdKey[] = "objectID";
constexpr char kClassKey[] = "object.class";
constexpr char kLockKey[] = "swapObj.lock";
constexpr char kLockSuffix[] = ".lck";
constexpr std::string_view kEquals = " = ";

struct ObjectDescriptor {
    std::string id;
    std::string className;
    std::unique_ptr<DDB> keys = DDB_Create();
};

std::string DirectoryOf(const std::string& path) {
    std::string directory;
    std::string name;
    File_GetPathName(path, &directory, &name);
    return directory;
}

bool HasLockFile(ObjLibClass objClass) {
    return objClass == OBJCLASS_VMSWAP || objClass == OBJCLASS_QTWPERSIST;
}

// Logs a failure, and passes the result on.
ObjLibError Logged(ObjLibError error, const char* what, const std::string& name) {
    if (ObjLib_Failed(error)) {
        Log("OBJDESC-LIB :  %s: %s (%s).\n", what, name.c_str(), ObjLib_Err2String(error));
    }
    return error;
}

// ---- The text -----------------------------------------------------------------------------------

std::optional<std::string_view> Unquoted(std::string_view text) {
    if (text.size() < 2 || text.front() != '"' || text.find('"', 1) != text.size() - 1) {
        return std::nullopt;
    }
    return text.substr(1, text.size() - 2);
}

bool ParseLine(std::string_view line, ObjectDescriptor* descriptor) {
    line = line.substr(0, line.find_last_not_of(" \t\r") + 1);
    if (line.empty() || line.front() == '#') {
        return true;
    }
    const bool quotedKey = line.front() == '"';
    const size_t keyEnd = quotedKey ? line.find('"', 1) + 1 : line.find_first_of(" \t");
    if (keyEnd == 0 || keyEnd >= line.size() || !line.substr(keyEnd).starts_with(kEquals)) {
        return false;
    }
    const std::string_view key = line.substr(0, keyEnd);
    const std::string_view rest = line.substr(keyEnd + kEquals.size());
    const std::optional<std::string_view> value = Unquoted(rest);
    if (key == kVersionKey) {
        return value.value_or(rest) == "1";
    }
    if (!value || line.find('\0') != line.npos) {
        return false;
    }
    if (key == kIdKey || key == kClassKey) {
        std::string& field = key == kIdKey ? descriptor->id : descriptor->className;
        if (field.empty()) {
            field =
                Unicode_AllocWithLength(value->data(), std::ssize(*value), UnicodeEncoding::Local);
        }
    } else {
        DDB_Set(descriptor->keys.get(), Unquoted(key).value_or(key), "%s",
                std::string(*value).c_str());
    }
    return true;
}

ObjLibError Read(const std::string& path, ObjectDescriptor* descriptor) {
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        return ObjLib_MakeErrnoError(errno);
    }
    // What has a descriptor's name may well be the data itself.
    const int64_t size = FileIO_GetSize(file);
    if (size < 0 || size > kMaxBytes) {
        return size < 0 ? ObjLib_MakeErrnoError(errno) : OBJLIB_INVALID;
    }
    std::string text(static_cast<size_t>(size), '\0');
    if (const FileIOResult result = FileIO_Read(file, text.data(), text.size());
        result != FIO_SUCCESS) {
        return ObjLib_MakeFileIOError(result);
    }
    for (size_t start = 0, end; start < text.size(); start = end + 1) {
        end = std::min(text.find('\n', start), text.size());
        const std::string_view line = std::string_view(text).substr(start, end - start);
        if (line.size() >= kMaxLine || !ParseLine(line, descriptor)) {
            // Not the line itself, which could be a guest's memory.
            Log("OBJDESC-LIB :  Invalid content in descriptor %s.\n", path.c_str());
            return OBJLIB_INVALID;
        }
    }
    if (descriptor->id.empty()) {
        Log("OBJDESC-LIB :  Invalid descriptor, no Object ID \n");
        return OBJLIB_INVALID;
    }
    if (descriptor->className.empty()) {
        descriptor->className = ObjLib_GetObjClassName(ObjDescLib_GetObjClassFromPath(path));
    }
    return OBJLIB_SUCCESS;
}

// Nothing is escaped, so what couldn't be read back is refused.
ObjLibError AddLine(const std::string& key, const std::string& value, std::string* text) {
    if ((key + value).find_first_of("\"\n") != std::string::npos) {
        return OBJLIB_INVALID;
    }
    const bool bare = key.find_first_of(" \t#") == key.npos && key != "";
    const std::string line =
        (bare ? key : '"' + key + '"') + std::string(kEquals) + '"' + value + "\"\n";
    if (line.size() > kMaxLine) {
        Log("OBJDESC-LIB :  Descriptor maximum line limit exceeded %s:%zd (%zu).\n", key.c_str(),
            line.size(), kMaxLine);
        return ObjLib_MakeErrnoError(E2BIG);
    }
    *text += line;
    return OBJLIB_SUCCESS;
}

ObjLibError Write(const FileIODescriptor& file, const ObjectDescriptor& descriptor) {
    const std::optional<std::string> id =
        Unicode_GetAllocBytes(descriptor.id, UnicodeEncoding::Local);
    std::string text = "# Object DescriptorFile\nversion = \"1\"\n\n";
    ObjLibError error = id && !id->empty() ? AddLine(kIdKey, *id, &text) : OBJLIB_INVALID;
    if (!ObjLib_Failed(error)) {
        error = AddLine(kClassKey, descriptor.className, &text);
        text += "\n";
    }
    for (const std::string& key : DDB_ListNames(descriptor.keys.get())) {
        if (!ObjLib_Failed(error)) {
            error = AddLine(key, *DDB_Get(descriptor.keys.get(), key), &text);
        }
    }
    if (!ObjLib_Failed(error)) {
        error = ObjLib_MakeFileIOError(FileIO_Write(file, text.data(), text.size()));
    }
    if (!ObjLib_Failed(error)) {
        error = ObjLib_MakeFileIOError(FileIO_Sync(file));
    }
    return Logged(error, "Error writing to file", FileIO_GetName(file));
}

ObjLibError ObjDescLibUpdateDescriptor(const std::string& path,
                                       const ObjectDescriptor& descriptor) {
    FileIODescriptor file;
    FileIODescriptor temporary;
    FileIOResult result =
        FileIO_Open(&file, path, FIO_READ | FIO_WRITE | FIO_LOCKFILE, FIO_ACT_OPEN);
    if (result == FIO_SUCCESS) {
        result = FileIO_AtomicTempFile(file, &temporary);
    }
    if (result != FIO_SUCCESS) {
        return Logged(ObjLib_MakeFileIOError(result), "Failed to open descriptor", path);
    }
    ObjLibError error = Write(temporary, descriptor);
    if (!ObjLib_Failed(error) && !FileIO_AtomicUpdate(&temporary, &file)) {
        error = Logged(ObjLib_MakeErrnoError(errno), "Error while updating descriptor file", path);
    }
    if (FileIO_IsValid(temporary)) {
        static_cast<void>(FileIO_CloseAndUnlink(&temporary));
    }
    return error;
}

// ---- The lock file ------------------------------------------------------------------------------

// Makes it unless it is there, and names it in the keys.
ObjLibError ObjDescLibCreateLockFile(const std::string& path, DDB* keys, bool* made) {
    const std::string lockPath = DDB_Get(keys, kLockKey).value_or(path + kLockSuffix);
    FileIODescriptor file;
    const FileIOResult result = FileIO_Open(&file, lockPath, 0, FIO_ACT_CREATE_NEW);
    *made = result == FIO_SUCCESS;
    if (!*made && result != FIO_EXISTS) {
        return Logged(ObjLib_MakeFileIOError(result), "Error creating lock file", lockPath);
    }
    DDB_Set(keys, kLockKey, "%s", lockPath.c_str());
    return OBJLIB_SUCCESS;
}

ObjLibError HoldLockFile(const DDB* keys, FileIODescriptor* lock) {
    return FileIO_Open(lock, *DDB_Get(keys, kLockKey), FIO_KERNEL_LOCK | FIO_NOFOLLOW,
                       FIO_ACT_OPEN) == FIO_SUCCESS
               ? OBJLIB_SUCCESS
               : ObjLib_MakeErrnoError(EBUSY);
}

// A descriptor could name any file as its lock, so only an empty one is deleted.
void DeleteLockFile(FileIODescriptor* lock) {
    if (FileIO_IsValid(*lock) && FileIO_GetSize(*lock) == 0) {
        const std::string path = FileIO_GetName(*lock);
        *lock = {};
        if (File_Unlink(path) != 0) {
            static_cast<void>(
                Logged(ObjLib_MakeErrnoError(errno), "Failed to delete lock file", path));
        }
    }
}

// ---- Making one ---------------------------------------------------------------------------------

// The descriptor's file is made first, so that its name is ours, and filled once `makeObject` has
// made the object and told its id and parameters.
using ObjectMaker = std::function<ObjLibError(std::string* id, ObjLibExtParams* params)>;
ObjLibError CreateWith(const std::string& path, ObjLibClass objClass,
                       const ObjectMaker& makeObject) {
    ObjectDescriptor descriptor = {.className = ObjLib_GetObjClassName(objClass)};
    FileIODescriptor lock;
    FileIODescriptor file;
    bool madeLock = false;
    ObjLibExtParams params;
    ObjLibError error = OBJLIB_SUCCESS;
    if (HasLockFile(objClass) &&
        !ObjLib_Failed(error = ObjDescLibCreateLockFile(path, descriptor.keys.get(), &madeLock))) {
        error = HoldLockFile(descriptor.keys.get(), &lock);
    }
    if (!ObjLib_Failed(error)) {
        error =
            Logged(ObjLib_MakeFileIOError(FileIO_Open(&file, path, FIO_WRITE, FIO_ACT_CREATE_NEW)),
                   "Error creating file", path);
    }
    if (!ObjLib_Failed(error) && !ObjLib_Failed(error = makeObject(&descriptor.id, &params))) {
        error = Write(file, descriptor);
        if (!ObjLib_Failed(error)) {
            File_SyncDirectoryOf(path);
            error = ObjLib_FinalizeCreate(descriptor.id, params);
            error = error == OBJLIB_UNSUPPORTED
                        ? OBJLIB_SUCCESS
                        : Logged(error, "Error finalizing creation", descriptor.id);
        }
        if (ObjLib_Failed(error)) {
            const uint32_t flags = HasLockFile(objClass) ? uint32_t{OBJLIB_UNLINK_SWAP} : 0;
            static_cast<void>(Logged(ObjLib_Unlink(descriptor.id, flags, DirectoryOf(path)),
                                     "Failed to unlink object", descriptor.id));
        }
    }
    if (ObjLib_Failed(error) && FileIO_IsValid(file)) {
        static_cast<void>(FileIO_CloseAndUnlink(&file));
    }
    // One that was there belongs to the descriptor that was there.
    if (ObjLib_Failed(error) && madeLock) {
        DeleteLockFile(&lock);
    }
    return error;
}

// Reads the descriptor, and makes the call on it. `what` tells of the call's failure.
ObjLibError Through(const std::string& path, const char* what,
                    const std::function<ObjLibError(ObjectDescriptor&)>& call) {
    ObjectDescriptor descriptor;
    const ObjLibError error = Logged(Read(path, &descriptor), "Unable to read descriptor ", path);
    return ObjLib_Failed(error) ? error : Logged(call(descriptor), what, path);
}

void HandOutKeys(ObjectDescriptor* descriptor, std::unique_ptr<DDB>* keys) {
    if (keys != nullptr) {
        *keys =
            DDB_ListNames(descriptor->keys.get()).empty() ? nullptr : std::move(descriptor->keys);
    }
}

ObjLibError OnlyResult(ObjLibError overall, const ObjLibBatchResults& results) {
    return ObjLib_Failed(overall) || results.empty() ? overall : results.front();
}

ObjLibError ObjDescLib_UnlinkEx(const std::string& path, ObjDescForce force, uint32_t flags,
                                std::unique_ptr<DDB>* keys) {
    ObjectDescriptor descriptor;
    FileIODescriptor lock;
    ObjLibError error = Read(path, &descriptor);
    if (!ObjLib_Failed(error)) {
        const ObjLibClass objClass = ObjLib_GetObjClassFromName(descriptor.className);
        bool made;
        if (HasLockFile(objClass) &&
            !ObjLib_Failed(ObjDescLibCreateLockFile(path, descriptor.keys.get(), &made)) &&
            ObjLib_Failed(error = HoldLockFile(descriptor.keys.get(), &lock))) {
            return error;
        }
        flags |= objClass == OBJCLASS_VMSWAP ? uint32_t{OBJLIB_UNLINK_SWAP} : 0;
        flags |= force == ObjDescForce::Yes ? uint32_t{OBJLIB_UNLINK_FORCE} : 0;
        error = Logged(ObjLib_Unlink(descriptor.id, flags, DirectoryOf(path)),
                       "Failed to unlink object", descriptor.id);
        HandOutKeys(&descriptor, keys);
    }
    if (!ObjLib_Failed(error) || force == ObjDescForce::Yes || error == OBJLIB_INVALID ||
        error == OBJLIB_INVALID_ID) {
        error = ObjLib_MakeErrnoError(File_UnlinkIfExists(path) == 0 ? 0 : errno);
    }
    DeleteLockFile(&lock);
    return error;
}

}  // namespace

ObjLibClass ObjDescLib_GetObjClassFromPath(std::string_view path) {
    constexpr std::pair<std::string_view, ObjLibClass> kEndings[] = {{".vswp", OBJCLASS_VMSWAP},
                                                                     {".vmem", OBJCLASS_VMEM},
                                                                     {".vmfd", OBJCLASS_SIDECAR},
                                                                     {".psf", OBJCLASS_QTWPERSIST}};
    for (const auto& [ending, objClass] : kEndings) {
        if (path.ends_with(ending)) {
            return objClass;
        }
    }
    return path.substr(0, path.find_last_not_of("0123456789") + 1).ends_with(".vswp.")
               ? OBJCLASS_VMSWAP
               : OBJCLASS_GENERIC;
}

bool ObjDescLib_IsObjectBacked(const std::string& path, ObjDescJudge judge) {
    const ObjLibClass objClass = ObjDescLib_GetObjClassFromPath(path);
    if (objClass == OBJCLASS_GENERIC || judge == ObjDescJudge::ByName) {
        return objClass != OBJCLASS_GENERIC;
    }
    ObjLibType type;
    return !ObjLib_Failed(Logged(ObjLib_GetBackingObjType(DirectoryOf(path), &type),
                                 "Failed to determine object type", path)) &&
           (type == OBJTYPE_KEMB || (type == OBJTYPE_ZELK && objClass != OBJCLASS_SIDECAR));
}

ObjLibError ObjDescLib_Create(const std::string& path, const std::optional<std::string>& policy,
                              ObjLibClass objClass, uint32_t creationArgument, uint64_t size,
                              const KeySafeUserRing* ring) {
    return CreateWith(path, objClass, [&](std::string* id, ObjLibExtParams* params) {
        ObjLibType type;
        ObjLibError error =
            Logged(ObjLib_GetBackingObjType(path, &type), "Failed to determine object type", path);
        if (!ObjLib_Failed(error) && type == OBJTYPE_FILE) {
            Log("OBJDESC-LIB :  File backend is not supported, '%s'.\n", path.c_str());
            return OBJLIB_UNSUPPORTED;
        }
        if (ObjLib_Failed(error) ||
            ObjLib_Failed(error = ObjLib_CreateExtParams(path, type, objClass, creationArgument,
                                                         policy, nullptr, params))) {
            return error;
        }
        params->keyRing = ring;
        ObjLibCreateParams create = {.size = size, .extParams = *params};
        error = Logged(ObjLib_Create(&create), "Cannot create the requested object ", path);
        *id = create.path;
        return error;
    });
}

ObjLibError ObjDescLib_Clone(const std::string& path, const std::string& newPath,
                             const std::optional<std::string>& policy, uint32_t argument,
                             const std::array<uint64_t, 5>& options) {
    ObjectDescriptor source;
    if (const ObjLibError error = Read(path, &source); ObjLib_Failed(error)) {
        return Logged(error, "Unable to read descriptor ", path);
    }
    const ObjLibClass objClass = ObjDescLib_GetObjClassFromPath(newPath);
    return CreateWith(newPath, objClass, [&](std::string* id, ObjLibExtParams* params) {
        const std::string directory = DirectoryOf(path);
        ObjLibExtParams sourceParams;
        ObjLibType type;
        OwnedObject object;
        ObjLibError error;
        if (ObjLib_Failed(error = ObjLib_GetExtParams(source.id, directory, &sourceParams)) ||
            ObjLib_Failed(error = ObjLib_GetBackingObjType(newPath, &type)) ||
            ObjLib_Failed(error = ObjLib_CloneExtParams(sourceParams, path, newPath, type, objClass,
                                                        policy, nullptr, 0, params))) {
            return Logged(error, "Failed to clone ext params for source object", source.id);
        }
        if (ObjLib_Failed(error = ObjLib_Open({.path = source.id,
                                               .flags = ObjLibOpenNoIO,
                                               .directory = directory,
                                               .objClass = ObjDescLib_GetObjClassFromPath(path)},
                                              object.Out()))) {
            return Logged(error, "Failed to open object", source.id);
        }
        ObjLibCloneRequest request = {
            .objClass = argument, .extParams = *params, .options = options};
        error = ObjLib_Clone(object.Get(), &request);
        *id = request.newId;
        return error == OBJLIB_UNSUPPORTED ? error
                                           : Logged(error, "Object clone failed", source.id);
    });
}

ObjLibError ObjDescLib_Unlink(const std::string& path, ObjDescForce force,
                              std::unique_ptr<DDB>* keys, uint32_t flags) {
    if (keys != nullptr) {
        keys->reset();
    }
    return Logged(ObjDescLib_UnlinkEx(path, force, flags, keys), "Failed to unlink", path);
}

ObjLibError ObjDescLib_UnlinkIgnoreMissing(const std::string& path, ObjDescForce force,
                                           std::unique_ptr<DDB>* keys) {
    const ObjLibError error = ObjDescLib_Unlink(path, force, keys);
    return error == ObjLib_MakeErrnoError(ENOENT) ? OBJLIB_SUCCESS : error;
}

ObjLibError ObjDescLib_GetObjectID(const std::string& path, std::string* id) {
    id->clear();
    return Through(path, "", [&](ObjectDescriptor& descriptor) {
        *id = descriptor.id;
        return OBJLIB_SUCCESS;
    });
}

ObjLibError ObjDescLib_SetObjectURI(const std::string& path, const std::string& id,
                                    ObjDescIdentity identity) {
    const std::optional<std::string> fullPath = path.empty() ? std::nullopt : File_FullPath(path);
    if (!fullPath) {
        return OBJLIB_INVALID;
    }
    return Through(path, "Failed to update descriptor", [&](ObjectDescriptor& descriptor) {
        const std::string oldId = std::exchange(descriptor.id, id);
        ObjLibError error = ObjDescLibUpdateDescriptor(path, descriptor);
        if (ObjLib_Failed(error) || identity == ObjDescIdentity::Leave) {
            return error;
        }
        error = ObjLib_SetObjectId({oldId, id, DirectoryOf(*fullPath)});
        if (!ObjLib_Failed(error) || error == OBJLIB_UNSUPPORTED) {
            return OBJLIB_SUCCESS;
        }
        descriptor.id = oldId;
        static_cast<void>(Logged(ObjDescLibUpdateDescriptor(path, descriptor),
                                 "Failed to revert descriptor object ID change after failure",
                                 path));
        return error;
    });
}

ObjLibError ObjDescLib_Open(const std::string& path, uint32_t flags, ObjLibHandle* handle,
                            const KeySafeUserRing* ring) {
    *handle = 0;
    return Through(path, "Unable to open object", [&](ObjectDescriptor& descriptor) {
        return ObjLib_Open({.path = descriptor.id,
                            .flags = flags,
                            .directory = DirectoryOf(path),
                            .keyRing = ring,
                            .objClass = ObjLib_GetObjClassFromName(descriptor.className)},
                           handle);
    });
}

ObjLibError ObjDescLib_GetSize(const std::string& path, uint64_t* size) {
    ObjLibSizeInfo sizes;
    const ObjLibError error =
        Through(path, "Unable to get object size", [&](ObjectDescriptor& descriptor) {
            return ObjLib_GetAllocSizeByPath(descriptor.id, 0, &sizes);
        });
    *size = sizes.logicalBytes;
    return error;
}

ObjLibError ObjDescLib_ProbeObject(const std::string& path) {
    uint64_t size;
    return ObjDescLib_GetSize(path, &size);
}

ObjLibError ObjDescLib_Truncate(const std::string& path, uint64_t size) {
    return Through(path, "Unable to truncate object ", [&](ObjectDescriptor& descriptor) {
        return ObjLib_IsFilePath(descriptor.id)
                   ? OBJLIB_UNSUPPORTED
                   : ObjLib_TruncateByObjID(descriptor.id, size,
                                            ObjDescLib_GetObjClassFromPath(path));
    });
}

ObjLibError ObjDescLib_GetUniqueId(const std::string& path, std::string* id) {
    return Through(
        path, "Unable to get the unique ID for object",
        [&](ObjectDescriptor& descriptor) { return ObjLib_GetUniqueId(descriptor.id, id); });
}

ObjLibError ObjDescLib_GetPolicy(const std::string& path, std::optional<std::string>* policy) {
    return Through(path, "Unable to get policy", [&](ObjectDescriptor& descriptor) {
        return ObjLib_GetPolicy(descriptor.id, policy);
    });
}

ObjLibError ObjDescLib_SetPolicy(const std::string& path,
                                 const std::optional<std::string>& policy) {
    return Through(path, "Unable to set policy", [&](ObjectDescriptor& descriptor) {
        return ObjLib_SetPolicy(descriptor.id, policy);
    });
}

ObjLibError ObjDescLib_CreateIODevice(const std::string& path, ObjLibClass objClass,
                                      std::string* devicePath, std::unique_ptr<DDB>* keys) {
    return Through(path, "Unable to retrieve local identity", [&](ObjectDescriptor& descriptor) {
        bool made;
        if (keys != nullptr && HasLockFile(objClass)) {
            if (const ObjLibError error =
                    ObjDescLibCreateLockFile(path, descriptor.keys.get(), &made);
                ObjLib_Failed(error)) {
                return error;
            }
        }
        HandOutKeys(&descriptor, keys);
        return ObjLib_CreateIODevice(descriptor.id, objClass, devicePath);
    });
}

ObjLibError ObjDescLib_DestroyIODevice(const std::string& path) {
    return Through(path, "Unable to cleanup local identity", [](ObjectDescriptor& descriptor) {
        return ObjLib_DestroyIODevice(descriptor.id);
    });
}

ObjLibError ObjDescLib_SkelpHintBegin(const std::string& path,
                                      const std::string& destinationHostId) {
    return Through(path, "ObjLib_SkelpHintBegin failed", [&](ObjectDescriptor& descriptor) {
        ObjLibBatchResults results;
        return OnlyResult(
            ObjLib_SkelpHintBegin({&descriptor.id, 1}, destinationHostId, 0, &results), results);
    });
}

ObjLibError ObjDescLib_SkelpHintCancel(const std::string& path) {
    return Through(path, "ObjLib_SkelpHintCancel failed", [](ObjectDescriptor& descriptor) {
        ObjLibBatchResults results;
        return OnlyResult(ObjLib_SkelpHintCancel({&descriptor.id, 1}, &results), results);
    });
}

ObjLibError ObjDescLib_SkelpHintComplete(const std::string& path) {
    return Through(path, "ObjLib_SkelpHintComplete failed", [](ObjectDescriptor& descriptor) {
        ObjLibBatchResults results;
        return OnlyResult(ObjLib_SkelpHintComplete({&descriptor.id, 1}, &results), results);
    });
}
