// Fault-tolerant pairs: their configurations can't be brought in line.
#include "lib/ftConfig/ftConfig.h"

#include "qev/pending/pending.h"

PENDING bool FT_SyncConfigDicts(FTDiskNames, FTUniqueNames, Dictionary*, const std::string&,
                                const std::string&, Dictionary*, const std::string&,
                                const std::string&) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING bool FTConfig_ParseDeviceName(const std::string&, FTConfigDevice*) { return false; }
