// Undo points: how machines with configurations of version 6 and below threw away what their disks
// had written since the start. Newer ones have snapshots.
//
// So far what the upgrade of a machine asks of them. The dictionary holds the machine's
// configuration, and the path is that of its file.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "lib/keyLocator/keySafe.h"

struct Dictionary;

struct UndopointInfo {};
// Null when the configuration can't be understood.
std::unique_ptr<UndopointInfo> Undopoint_Init(const std::string& configPath, Dictionary* dict);

// Where the files of an undo point are, if there is one.
struct UndopointFileNames {
    std::string checkpoint;    // the state of a running or suspended machine
    std::string configBackup;  // the configuration as it was
};
UndopointFileNames Undopoint_GetFileNames(const UndopointInfo& info);

struct UndopointDisk {
    std::string path;
    std::string redoPath;  // empty when there is no redo log
    KeySafeUserRing ring;  // opens both
};
// The files of a disk ("scsi0:1"); nothing when they aren't known.
std::optional<UndopointDisk> UndopointGetDataFileKey(const UndopointInfo& info,
                                                     const std::string& disk);

// Brings the disks of a configuration of version 6 or below to the modes of version 7, where an
// undo point is an undoable disk that names its redo log. False when it can't be done.
[[nodiscard]] bool Undopoint_MigrateLegacy(const std::string& configPath, Dictionary* dict);
