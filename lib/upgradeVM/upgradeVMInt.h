// What the sources of the upgrade share.
#pragma once

#include <string>

struct Dictionary;

inline constexpr int kOldestConfigVersion = 1;  // of a configuration that doesn't say

// How many units "scsi%d" has.
int UpgradeVM_SCSIUnits(Dictionary* dict, int bus);

// The path, from the directory of the configuration file on if it is relative.
std::string UpgradeVM_BesideConfig(const std::string& configPath, const std::string& path);
// The directory from which relative names of disks and states start.
std::string UpgradeVM_WorkingDirectory(const std::string& configPath, Dictionary* dict);
// The file behind a disk ("scsi0:1"); empty when the configuration names none.
std::string UpgradeVM_DiskPath(const std::string& configPath, Dictionary* dict,
                               const std::string& disk);

// Whether the configuration's text under "DISK.key" is `value`, in any spelling.
bool UpgradeVM_HasValue(Dictionary* dict, const std::string& key, const char* value);
