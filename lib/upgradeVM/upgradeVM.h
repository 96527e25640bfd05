// Moves a machine to another virtual hardware version, up or down.
//
// The calls work on a dictionary with the machine's configuration (which belongs to the caller's
// thread) and on the path of its file, from which relative names start. They read and write files
// and disks and block. Refusals and warnings go to the message list, which may be null; other
// failures are logged.
//
// An upgrade can be interrupted at any moment, by a failure or a crash, and leaves a machine that
// starts: its file holds the old configuration or the new one, and files that only the old one
// names are deleted after that.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

struct Dictionary;
struct KeySafeUserRing;
struct MsgList;

enum class UpgradeVMCheck {
    Refusals,             // only whether the move is possible
    RefusalsAndWarnings,  // also what it will cost
};
// False when the machine can't move to that version. Messages beside a true answer are warnings;
// "msg.upgradeVM.askToolsUpgrade" among them asks for the user's consent.
[[nodiscard]] bool UpgradeVM_CheckUpgrade(const std::string& configPath, Dictionary* dict,
                                          uint32_t targetVersion, const KeySafeUserRing* ring,
                                          UpgradeVMCheck extent, MsgList* messages);

// Rewrites the configuration for the hardware version and for the version of the configuration file
// (7 or 8), for one product (AdapterProducts of lib/adapterTable/adapterTable.h). The caller writes
// the dictionary; where other files of the machine change too, this call does so first. False, with
// the dictionary of no use and the file as it was, when that failed or an argument is invalid.
[[nodiscard]] bool UpgradeVM_UpgradeConfig(const std::string& configPath, Dictionary* dict,
                                           uint32_t targetVersion, int32_t configVersion,
                                           int32_t product);
// The part of it for the version of the configuration file: the hardware stays as it is, and
// nothing is written or deleted but copies of the machine's old files.
[[nodiscard]] bool UpgradeVM_ConvertConfig(const std::string& configPath, Dictionary* dict,
                                           int32_t configVersion);
// The part of it that removes and adds devices.
void UpgradeVM_AddRemoveDevice(Dictionary* dict, uint32_t currentVersion, uint32_t targetVersion,
                               int32_t product);

// Rewrites disks of old formats, and their redo logs, in the current one. Tries them all; false
// when one failed.
[[nodiscard]] bool UpgradeVM_MigrateDisks(const std::string& configPath, Dictionary* dict,
                                          MsgList* messages);
// Notes the version in every disk. Returns the first DiskLibError, or 0.
[[nodiscard]] uint32_t UpgradeVM_SetDisksHWVersion(const std::string& configPath, Dictionary* dict,
                                                   const KeySafeUserRing* ring, uint32_t version);

// Calls the function for every disk ("scsi0:1") of the configuration: IDE first, then SCSI. False
// when a call returned false, which ends the iteration at once or not.
enum class UpgradeVMFailure { Stop, Continue };
bool UpgradeVMForEachDisk(Dictionary* dict, UpgradeVMFailure onFailure,
                          const std::function<bool(const std::string& disk)>& function);

// Whether a host device is a CD-ROM drive. "auto detect" stands for /dev/cdrom.
bool CDROM_RawVerify(const std::string& path);
