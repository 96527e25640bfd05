// The guest's processor: only its place in a socket.
#include "vmcore/qev/main/cpuid.h"

#include <algorithm>

#include "lib/config/configDB.h"
#include "qev/main/hwversionQEV.h"
#include "qev/main/vm.h"
#include "qev/pending/pending.h"

PENDING int CPUID_GetCoresPerSocket(bool) {
    const int cores =
        HWVersionQEV_ConfigGetBool("cpuid.supportsMulticore")
            ? std::min(ConfigDB_GetInt32(1, "cpuid.coresPerSocket"), theCurrentVM->numVCPUs)
            : 1;
    return cores >= 1 && cores <= 64 && theCurrentVM->numVCPUs % cores == 0 ? cores : 1;
}
