// The state file of a machine.
#include "lib/snapshot/snapshotState.h"

#include <cerrno>

#include "lib/checkpointdumper/dumperStorage.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/objlib/objLib.h"

namespace {

void SetKeys(const std::string& name, bool readOnly) {
    ConfigDB_SetString(name.c_str(), kSnapshotStateFileKey);
    if (readOnly) {
        ConfigDB_SetBool(true, kSnapshotStateReadOnlyKey);
    } else {
        ConfigDB_Unset(kSnapshotStateReadOnlyKey);
    }
}

using HintFn = ObjLibError (*)(std::span<const std::string> paths, uint32_t argument);

SnapshotError Hint(HintFn hint, const std::string& configPath, SnapshotHintKind kind) {
    if (ObjLib_IsFilePath(configPath)) {
        return {};
    }
    const ObjLibError error = hint({&configPath, 1}, static_cast<uint32_t>(kind));
    return Snapshot_ErrFromObjLib(error);
}

}  // namespace

void* Snapshot_QEVDumperOpen(const KeySafeUserRing* keyRing, const std::string& path,
                             DumperAccess access, Dumper* dumper) {
    return Dumper_OpenDefault(dumper, path, access, const_cast<KeySafeUserRing*>(keyRing));
}

SnapshotError Snapshot_SetVMStateFile(const std::optional<std::string>& path, bool readOnly,
                                      bool (*writeConfig)()) {
    const std::string oldName = ConfigDB_GetString("", kSnapshotStateFileKey).value_or("");
    const bool wasReadOnly = ConfigDB_GetBool(false, kSnapshotStateReadOnlyKey);
    std::string name;
    if (path) {
        File_GetPathName(*path, nullptr, &name);
    }
    SetKeys(name, readOnly);
    if (!writeConfig()) {
        SetKeys(oldName, wasReadOnly);
        return {SNAPSHOT_E_CONFIG};
    }
    return {};
}

bool Snapshot_UnlinkMainMemFile(const std::string& path) {
    if (File_UnlinkIfExists(path) == 0) {
        return true;
    }
    const int error = errno;
    Log("SNAPSHOT: Failed to delete memory file '%s': %s (%d).\n", path.c_str(),
        Err_ErrnoToString(error), error);
    return false;
}

SnapshotError Snapshot_PlatformHintBegin(const std::string& configPath, SnapshotHintKind kind) {
    return Hint(ObjLib_PlatformHintBegin, configPath, kind);
}

SnapshotError Snapshot_PlatformHintEnd(const std::string& configPath, SnapshotHintKind kind) {
    return Hint(ObjLib_PlatformHintEnd, configPath, kind);
}
