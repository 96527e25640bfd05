// Disks can't be opened, and nobody knows a machine's files.
#include "lib/disklib/diskLib.h"
#include "lib/snapshot/snapshot.h"
#include "qev/pending/pending.h"

namespace {

SnapshotError NoFiles(std::vector<std::string>* paths) {
    paths->clear();
    return {SnapshotErrorCode::NotSupported};
}

}  // namespace

PENDING const char* DiskLib_Err2String(DiskLibError) { return "Unknown error"; }
PENDING DiskLibError DiskLib_OpenWithInfo(const std::string&, uint32_t, const KeySafeUserRing*,
                                          DiskLibHandle** handle, DiskLibInfo*) {
    LOG_PENDING_ONCE();
    constexpr DiskLibError kUnsupportedFeature = 57;
    *handle = nullptr;
    return kUnsupportedFeature;
}
PENDING DiskLibError DiskLib_Close(DiskLibHandle*) { return 0; }

PENDING const char* Snapshot_Err2String(SnapshotError) { return "Not supported"; }
PENDING SnapshotError Snapshot_GetSuspendFiles(const std::string&, KeyLocatorState*,
                                               const KeySafeUserRing*,
                                               std::vector<std::string>* paths) {
    LOG_PENDING_ONCE();
    return NoFiles(paths);
}
PENDING SnapshotError Snapshot_GetConfigFiles(const std::string&, KeyLocatorState*,
                                              const KeySafeUserRing*,
                                              std::vector<std::string>* paths) {
    return NoFiles(paths);
}
PENDING SnapshotError Snapshot_GetBaseDisks(const std::string&, KeyLocatorState*,
                                            const KeySafeUserRing*,
                                            std::vector<std::string>* paths) {
    return NoFiles(paths);
}
PENDING SnapshotError Snapshot_GetTree(const std::string&, KeyLocatorState*, const KeySafeUserRing*,
                                       SnapshotTree* tree) {
    tree->nodes.clear();
    return {SnapshotErrorCode::NotSupported};
}
PENDING SnapshotError Snapshot_GetFilesForSnapshot(const std::string&, KeyLocatorState*,
                                                   const KeySafeUserRing*, int32_t,
                                                   std::vector<std::string>* paths) {
    return NoFiles(paths);
}
