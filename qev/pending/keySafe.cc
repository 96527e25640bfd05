// The key server of an encrypted configuration.
#include "qev/main/configFile.h"
#include "qev/pending/pending.h"

PENDING std::optional<ConfigKeyServerKey> ConfigDB_GetKeyServerKey() { return {}; }
