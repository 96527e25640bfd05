#include "vmcore/deviceCensus.h"

#include <strings.h>

#include <atomic>
#include <string>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "qev/calls/disk.h"

namespace {

// Devices below `limit` that are present, by the format of the key that says so.
template <typename Test>
uint32_t Count(const char* presentKey, unsigned limit, const Test& test) {
    uint32_t count = 0;
    for (unsigned number = 0; number < limit; number++) {
        count += ConfigDB_GetBool(false, presentKey, number) && test(number);
    }
    return count;
}

uint32_t Count(const char* presentKey, unsigned limit) {
    return Count(presentKey, limit, [](unsigned) { return true; });
}

void CountNetworkAdapters(DeviceCensus* census) {
    const struct {
        const char* kind;
        uint32_t* count;
    } kKinds[] = {
        {"vorivi3", &census->vorivi3}, {"zorud", &census->zorud}, {"vlance", &census->vlance},
        {"qevnet", &census->vlance},   {"e1000", &census->e1000}, {"e1000e", &census->e1000},
    };
    for (int number = 0; number < 10; number++) {
        if (!ConfigDB_GetBool(false, "ethernet%d.present", number)) {
            continue;
        }
        const std::string kind = *ConfigDB_GetString("vlance", "ethernet%d.virtualDev", number);
        bool known = false;
        for (const auto& row : kKinds) {
            if (strcasecmp(kind.c_str(), row.kind) == 0) {
                ++*row.count;
                known = true;
            }
        }
        static std::atomic<bool> logged = false;
        if (!known && !logged.exchange(true)) {
            Log("%s: unknown adapter: %s\n", "Net_GetNumAdapters", kind.c_str());
        }
    }
    census->vorivi3 += census->zorud;
}

}  // namespace

DeviceCensus Net_GetNumAdapters() {
    const auto countSCSI = [](int kind) {
        return Count("scsi%u.present", 4,
                     [=](unsigned i) { return Disk_GetAdapterTypeOfIndex(i) == kind; });
    };
    DeviceCensus census = {
        .pvscsi = countSCSI(DISK_ADAPTER_PVSCSI),
        .lsiLogic = countSCSI(DISK_ADAPTER_LSILOGIC),
        .pciPassthru = Count("pciPassthru%u.present", 16),
        .ahci = Count("sata%u.present", 4,
                      [](unsigned i) { return Disk_GetSATAAdapterType(i) == DISK_ADAPTER_SATA; }),
        .nvme = Count("nvme%u.present", 4),
        .qat = Count("qat%u.present", 4),
    };
    CountNetworkAdapters(&census);
    return census;
}
