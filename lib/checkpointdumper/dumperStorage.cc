// The storage of checkpoint files in the object library.
#include "lib/checkpointdumper/dumperStorage.h"

#include <sys/stat.h>

#include <memory>

#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/objlib/objLib.h"

namespace {

// Connects the dumper to the object library. Dumper_OpenDefault opens or creates an object,
// installs the table of operations and returns the object as a raw handle; the callbacks fetch
// that handle from the dumper and read or write at the dumper's position. The handle owns the
// object until the close callback deletes it, so no other operation may follow a close. Failed
// reads, writes, syncs and closes are logged and leave their code in the dumper.
OwnedObject* ObjectOf(const Dumper* dumper) {
    return static_cast<OwnedObject*>(Dumper_GetStorageHandle(dumper));
}

bool Logged(const char* function, const char* action, ObjLibError error) {
    if (ObjLib_Failed(error)) {
        Log("%s: Storage object %s failed, '%s' (%lx).\n", function, action,
            ObjLib_Err2String(error), static_cast<uint64_t>(error));
    }
    return !ObjLib_Failed(error);
}

// Truncation goes through Logged alone, so its failure reaches the caller but doesn't become the
// dumper's error.
bool Recorded(Dumper* dumper, const char* function, const char* action, ObjLibError error) {
    if (!Logged(function, action, error)) {
        Dumper_SetError(dumper, error);
    }
    return !ObjLib_Failed(error);
}

bool DumperObjClose(Dumper* dumper) {
    // Takes ownership back from the handle, so the object is deleted on return even if Close
    // fails.
    const std::unique_ptr<OwnedObject> object(ObjectOf(dumper));
    return Recorded(dumper, __func__, "close", object->Close());
}

bool DumperObjRead(Dumper* dumper, void* buffer, size_t count) {
    return Recorded(
        dumper, __func__, "read",
        ObjLib_Read(ObjectOf(dumper)->Get(), buffer, count, Dumper_GetPosition(dumper)));
}

bool DumperObjWrite(Dumper* dumper, const void* buffer, size_t count) {
    return Recorded(
        dumper, __func__, "write",
        ObjLib_Write(ObjectOf(dumper)->Get(), buffer, count, Dumper_GetPosition(dumper)));
}

bool DumperObjTruncate(Dumper* dumper, uint64_t length) {
    return Logged(__func__, "truncate", ObjLib_Truncate(ObjectOf(dumper)->Get(), length));
}

bool DumperObjSync(Dumper* dumper) {
    return Recorded(dumper, __func__, "sync", ObjLib_Sync(ObjectOf(dumper)->Get()));
}

std::optional<uint64_t> GetSize(Dumper* dumper) {
    uint64_t size;
    // The size is read only after success, as it has no value otherwise. A failure is neither
    // logged nor recorded.
    return ObjLib_Failed(ObjLib_GetSize(ObjectOf(dumper)->Get(), &size)) ? std::nullopt
                                                                         : std::optional(size);
}

std::string ErrorText(uint64_t code) {
    return ObjLib_Err2MsgString(static_cast<ObjLibError>(code));
}

constexpr DumperStorageOps kObjectOps = {
    .close = DumperObjClose,
    .read = DumperObjRead,
    .write = DumperObjWrite,
    .truncate = DumperObjTruncate,
    .sync = DumperObjSync,
    .size = GetSize,
    .errorText = ErrorText,
};

}  // namespace

void* Dumper_OpenDefault(Dumper* dumper, const std::string& path, DumperAccess access,
                         void* keyRing) {
    const auto* const ring = static_cast<const KeySafeUserRing*>(keyRing);
    const uint32_t flags = access == DumperAccess::Read ? FIO_READ : FIO_READ | FIO_WRITE;
    auto object = std::make_unique<OwnedObject>();
    ObjLibError error = OBJLIB_SUCCESS;
    // This has to precede the test for existence, or Create could open what the link points to
    // instead of making a new file.
    if (access == DumperAccess::Create && ObjLib_IsFilePath(path)) {
        File_UnlinkIfSymbolicLink(path);
    }
    if (access == DumperAccess::Create && !ObjLib_Exists(path)) {
        Log("DUMPER: Creating checkpoint file '%s'.\n", path.c_str());
        error = ObjLib_CreateAndOpen(path, FIO_ACT_CREATE_NEW, flags, S_IRUSR | S_IWUSR,
                                     OBJCLASS_SNAPSHOT, 0, ring, object->Out());
    } else {
        if (access == DumperAccess::Create) {
            Log("DUMPER: Modifying checkpoint file '%s'.\n", path.c_str());
        }
        error = ObjLib_Open({.path = path, .flags = flags, .keyRing = ring}, object->Out());
    }
    // Installed even when the open failed, so that errorText is there to explain the code recorded
    // below.
    Dumper_SetStorageOps(dumper, &kObjectOps);
    if (ObjLib_Failed(error)) {
        Log("DUMPER: Could not open object: %s (%lx)\n", ObjLib_Err2String(error),
            static_cast<uint64_t>(error));
        Dumper_SetError(dumper, error);
        return nullptr;
    }
    // The dumper's handle is now the sole owner; DumperObjClose wraps it in a unique_ptr again.
    return object.release();
}
