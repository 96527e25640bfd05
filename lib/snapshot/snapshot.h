// The snapshot library: which files a machine and its snapshots consist of.
//
// So far what encryption asks of it. A machine is named by the path of its configuration; the
// locator state and the ring, which may be null, open an encrypted one. Outputs are empty unless a
// call succeeds.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct KeyLocatorState;
struct KeySafeUserRing;

// `libraryError` is the result of the library underneath, where the code blames one.
enum class SnapshotErrorCode : int { Success = 0, NotSupported = 37 };
struct [[nodiscard]] SnapshotError {
    SnapshotErrorCode code = SnapshotErrorCode::Success;
    int libraryError = 0;
};
const char* Snapshot_Err2String(SnapshotError error);

SnapshotError Snapshot_GetSuspendFiles(const std::string& configPath, KeyLocatorState* keyLocator,
                                       const KeySafeUserRing* ring,
                                       std::vector<std::string>* paths);
SnapshotError Snapshot_GetConfigFiles(const std::string& configPath, KeyLocatorState* keyLocator,
                                      const KeySafeUserRing* ring, std::vector<std::string>* paths);
SnapshotError Snapshot_GetBaseDisks(const std::string& configPath, KeyLocatorState* keyLocator,
                                    const KeySafeUserRing* ring, std::vector<std::string>* paths);

struct SnapshotTree {
    struct Node {
        int32_t uid;
    };
    std::vector<Node> nodes;
};
SnapshotError Snapshot_GetTree(const std::string& configPath, KeyLocatorState* keyLocator,
                               const KeySafeUserRing* ring, SnapshotTree* tree);
SnapshotError Snapshot_GetFilesForSnapshot(const std::string& configPath,
                                           KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                                           int32_t uid, std::vector<std::string>* paths);

// The path for a new child of the disk; empty when there is none.
std::optional<std::string> Snapshot_MakeChildDiskName(const std::string& diskPath,
                                                      const std::string& searchPath,
                                                      const std::string& workingDir,
                                                      bool notWithParent);
