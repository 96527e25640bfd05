// The file with a machine's saved state: opening it, recording it in the configuration as the one
// that the next power-on restores, and deleting the memory that belongs to it.
//
// These work on the configuration of this process's machine. Main thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/checkpointdumper/dumper.h"
#include "lib/snapshot/snapshotError.h"

struct KeySafeUserRing;

inline constexpr char kSnapshotStateFileKey[] = "checkpoint.vmState";
inline constexpr char kSnapshotStateReadOnlyKey[] = "checkpoint.vmState.readOnly";

// Opens the storage of a checkpoint file, which is encrypted when there is a `keyRing`.
void* Snapshot_QEVDumperOpen(const KeySafeUserRing* keyRing, const std::string& path,
                             DumperAccess access, Dumper* dumper);

// Records the file by its name alone, or none, and has `writeConfig` write the configuration. After
// a failure the configuration is as it was.
SnapshotError Snapshot_SetVMStateFile(const std::optional<std::string>& path, bool readOnly,
                                      bool (*writeConfig)());

// A file that isn't there counts as deleted. A failure is logged.
bool Snapshot_UnlinkMainMemFile(const std::string& path);

// Tell an object store that the machine's files are about to be left unchanged, and that they
// change again. Files of the host need no such hint.
enum class SnapshotHintKind : uint32_t { Stun = 0, HotPlug = 2 };
SnapshotError Snapshot_PlatformHintBegin(const std::string& configPath, SnapshotHintKind kind);
SnapshotError Snapshot_PlatformHintEnd(const std::string& configPath, SnapshotHintKind kind);
