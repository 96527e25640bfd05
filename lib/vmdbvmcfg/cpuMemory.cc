/*
 * Describes a machine's processors, VMI ROM and memory as devices and hands each description to
 * the shared device mapping, which does the transfer. The tables pair a field's name with a
 * configuration name, its type and, for some, a default.
 */
#include "lib/vmdbvmcfg/cpuMemory.h"

#include "lib/vmdbvmcfg/deviceKind.h"

namespace {

using enum VmdbVmCfgType;

// A row without a fourth value names no default, so hotAdd and hotRemove differ here from the two
// counts, which start at 1.
constexpr VmdbVmCfgRow kVcpu[] = {
    {"num", "numvcpus", Int, "1"},
    {"coresPerSocket", "cpuid.coresPerSocket", Int, "1"},
    {"hotAdd", "vcpu.hotadd", Bool},
    {"hotRemove", "vcpu.hotremove", Bool},
};
constexpr VmdbVmCfgRow kMemory[] = {
    {"sizeMb", "memsize", Int, "32"},
    {"hotAdd", "mem.hotadd", Bool},
    {"maxSizeMb", "memory.maxsize", Int},
    {"maxGrow", "memory.maxgrow", Int, "16"},
};

}  // namespace

VmdbError VmdbVmCfgMapVcpu(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "vcpu",
                                          .key = "vcpu",
                                          .name = "Processors",
                                          .order = 140001,
                                          .rows = kVcpu,
                                          .isAlwaysThere = true});
}

// Unlike the other two, this device has no fields and isn't marked as always there.
VmdbError VmdbVmCfgMapVmi(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(
        transfer, {.className = "vmi", .key = "vmi", .name = "VMI ROM", .order = 170001});
}

VmdbError VmdbVmCfgMapMemory(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "memory",
                                          .key = "memory",
                                          .name = "Memory",
                                          .order = 10001,
                                          .rows = kMemory,
                                          .isAlwaysThere = true});
}
