#include "lib/vmdbvmcfg/pciDevices.h"

#include "lib/vmdbvmcfg/deviceKind.h"

namespace {

using enum VmdbVmCfgType;

constexpr VmdbVmCfgRow kBridge[] = {
    {"virtualDev", "%s.virtualDev", Name, "pciBridge"},
    {"functions", "%s.functions", Int, "1"},
};
constexpr VmdbVmCfgRow kPassthru[] = {
    {"deviceId", "%s.deviceId", Str},
    {"vendorId", "%s.vendorId", Str},
    {"systemId", "%s.systemId", Str},
    {"id", "%s.id", Str},
    {"pciSlotNumber", "%s.pciSlotNumber", Int, "-1"},
};
constexpr VmdbVmCfgRow kVMCI[] = {
    {"unrestricted", "%s.unrestricted", Bool},
    {"cid", "%s.id", Int, "-1"},
    {"pciSlotNumber", "%s.pciSlotNumber", Int, "-1"},
};

}  // namespace

VmdbError VmdbVmCfgMapPciBridge(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "pciBridge",
                                          .key = "pciBridge",
                                          .name = "PCI Bridge",
                                          .order = 160001,
                                          .count = 15,
                                          .rows = kBridge});
}

VmdbError VmdbVmCfgMapPciPassthru(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "pciPassthru",
                                          .key = "pciPassthru",
                                          .name = "PCI Passthrough Device",
                                          .order = 190001,
                                          .count = 16,
                                          .rows = kPassthru});
}

VmdbError VmdbVmCfgMapVMCI(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "vmci",
                                          .key = "vmci",
                                          .name = "VMCI",
                                          .order = 180001,
                                          .count = 1,
                                          .rows = kVMCI});
}
