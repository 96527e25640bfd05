// Undo points: how machines with configurations of version 6 and below threw away what their disks
// had written since the start. Newer ones have snapshots.
//
// The upgrade of a machine turns its undo points into the form of version 7: undoable disks that
// name their redo logs, and copies of the configuration and the NVRAM. All calls work on a
// dictionary that holds the machine's configuration; the path is that of its file. The dictionary
// outlives the information. Failures are logged.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lib/keyLocator/keySafe.h"

struct Dictionary;

enum class UndopointDiskMode {
    Persistent = 1,
    NonPersistent = 2,
    Undoable = 3,
    IndependentPersistent = 4,
    IndependentNonPersistent = 5,
};

struct UndopointDisk {
    std::string path;
    std::string redoPath;  // empty when there is no redo log
    KeySafeUserRing ring;  // opens both
    std::string node;      // "scsi0:1"
    UndopointDiskMode mode = UndopointDiskMode::Persistent;
};

struct UndopointInfo {
    std::string configPath;
    std::string directory;   // of the configuration
    std::string workingDir;  // of redo logs and checkpoints
    Dictionary* dict = nullptr;
    std::vector<UndopointDisk> disks;
    bool autoRevert = false;   // at each power-off
    bool isProtected = false;  // the user can't throw it away
};
// Null when the configuration can't be understood.
std::unique_ptr<UndopointInfo> Undopoint_Init(const std::string& configPath, Dictionary* dict);

bool Undopoint_Exists(const UndopointInfo& info);

// Where the files of an undo point are, if there is one.
struct UndopointFileNames {
    std::string checkpoint;    // the state of a running or suspended machine
    std::string configBackup;  // the configuration as it was
    std::string nvramBackup;   // and the other files
    std::string screenshotBackup;
};
UndopointFileNames Undopoint_GetFileNames(const UndopointInfo& info);

// The files of a disk ("scsi0:1"); nothing when they aren't known.
std::optional<UndopointDisk> UndopointGetDataFileKey(const UndopointInfo& info,
                                                     const std::string& disk);

// What the disks of a configuration of version 6 or below have in common.
enum class UndopointLegacyMode {
    NoDisks = 0,
    NonPersistent = 1,
    Undoable = 2,
    Persistent = 3,
    Mixed = 4,
    NotLegacy = 5,
    Invalid = 6,
};
UndopointLegacyMode Undopoint_GetLegacyMode(const UndopointInfo& info);

// Brings the disks of a configuration of version 6 or below to the modes of version 7, and records
// the undo point that the machine had. False when it can't be done.
[[nodiscard]] bool Undopoint_MigrateLegacy(const std::string& configPath, Dictionary* dict);
