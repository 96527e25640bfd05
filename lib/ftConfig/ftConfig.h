// The configurations of a fault-tolerant pair of machines.
#pragma once

#include <cstdint>
#include <string>

#include "lib/dict/dictionary.h"

enum class FTDiskNames { Keep, Sync };
enum class FTUniqueNames { No, Yes };

// Brings the backup's configuration in line with the primary's but for what must stay its own. The
// base names tell the files of the two apart. False on failure, which is logged.
[[nodiscard]] bool FT_SyncConfigDicts(FTDiskNames, FTUniqueNames, Dictionary* primary,
                                      const std::string& primaryBaseName,
                                      const std::string& primaryPath, Dictionary* backup,
                                      const std::string& backupBaseName,
                                      const std::string& backupPath);

// A disk's place in the machine: "scsi0:1".
struct FTConfigDevice {
    std::string name;
    const char* prefix = nullptr;  // "ide", "scsi", "sata" or "nvme"
    unsigned bus = 0;
    unsigned unit = 0;
    uint32_t flags = 0;
};
// False when the name has another form.
[[nodiscard]] bool FTConfig_ParseDeviceName(const std::string& name, FTConfigDevice* device);
