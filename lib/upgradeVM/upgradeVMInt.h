// What the sources of the upgrade share.
#pragma once

#include <memory>
#include <string>
#include <vector>

struct Dictionary;
struct MsgList;
struct UndopointInfo;

inline constexpr int kOldestConfigVersion = 1;  // of a configuration that doesn't say

// Where disks and drives can be, whether or not the configuration has any there: "ide0:1". All of
// IDE, those of "scsi%d", and all of both.
std::vector<std::string> UpgradeVM_IDEUnits();
std::vector<std::string> UpgradeVM_SCSIUnits(Dictionary* dict, int bus);
std::vector<std::string> UpgradeVM_AllUnits(Dictionary* dict);

// Null, with a message, when the configuration can't be understood.
std::unique_ptr<UndopointInfo> UpgradeVM_InitUndopoint(const std::string& configPath,
                                                       Dictionary* dict, MsgList* messages);

// The path, from the directory of the configuration file on if it is relative.
std::string UpgradeVM_BesideConfig(const std::string& configPath, const std::string& path);
// The path of a disk or a state, from the machine's working directory on if it is relative. Empty
// when that is.
std::string UpgradeVM_InWorkingDirectory(const std::string& configPath, Dictionary* dict,
                                         const std::string& path);
// The file behind a disk ("scsi0:1"); empty when the configuration names none.
std::string UpgradeVM_DiskPath(const std::string& configPath, Dictionary* dict,
                               const std::string& disk);

// Whether the configuration's text under "DISK.key" is `value`, in any spelling.
bool UpgradeVM_HasValue(Dictionary* dict, const std::string& key, const char* value);
