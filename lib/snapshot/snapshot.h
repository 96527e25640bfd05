// The snapshot library: which files a machine and its snapshots consist of.
//
// So far what encryption asks of it. A machine is named by the path of its configuration; the
// locator state and the ring, which may be null, open an encrypted one. Outputs are empty unless a
// call succeeds.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct CryptoKey;
struct EncFile;
struct KeyLocatorState;
struct KeySafeUserRing;

enum class SnapshotErrorCode : int {
    Success = 0,
    FileIO = 3,
    EncFile = 22,
    NotSupported = 37,
};
// `libraryError` is the result of the library underneath: of lib/encFile for EncFile.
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

// A new encrypted file of the machine, open for writing.
SnapshotError Snapshot_QEVEncFileCreate(const std::string& configPath, KeyLocatorState* keyLocator,
                                        const std::string& name, std::unique_ptr<EncFile>* file);
