// The configurations of a fault-tolerant pair of machines.
#pragma once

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
