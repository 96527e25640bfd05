// Nobody knows a machine's files and undo points.
#include "lib/snapshot/snapshot.h"
#include "lib/undopoint/undopoint.h"
#include "qev/pending/pending.h"

namespace {

SnapshotError NoFiles(std::vector<std::string>* paths) {
    paths->clear();
    return {SnapshotErrorCode::NotSupported};
}

}  // namespace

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

PENDING std::unique_ptr<UndopointInfo> Undopoint_Init(const std::string&, Dictionary*) {
    LOG_PENDING_ONCE();
    return std::make_unique<UndopointInfo>();
}
PENDING UndopointFileNames Undopoint_GetFileNames(const UndopointInfo&) { return {}; }
PENDING std::optional<UndopointDisk> UndopointGetDataFileKey(const UndopointInfo&,
                                                             const std::string&) {
    return {};
}
PENDING bool Undopoint_MigrateLegacy(const std::string&, Dictionary*) {
    LOG_PENDING_ONCE();
    return false;
}
