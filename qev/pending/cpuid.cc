// The processors: the host's first one as it is, which is also the guest's, but for virtualization.
#include "vmcore/qev/main/cpu/cpuid.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/vm.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/cpu/featureCompat.h"
#include "vmcore/qev/main/cpu/msr.h"
#include "vmcore/qev/main/memory/physMem.h"

namespace {

constexpr struct {
    uint32_t leaf;
    uint32_t subleaves;  // 0: the subleaf doesn't count
} kLeaves[] = {{0x0, 0},        {0x1, 0},        {0x4, 7},        {0x5, 0},        {0x6, 0},
               {0x7, 1},        {0xa, 0},        {0xb, 2},        {0xd, 10},       {0x12, 4},
               {0x14, 2},       {0x15, 0},       {0x16, 0},       {0x80000000, 0}, {0x80000001, 0},
               {0x80000002, 0}, {0x80000003, 0}, {0x80000004, 0}, {0x80000005, 0}, {0x80000006, 0},
               {0x80000007, 0}, {0x80000008, 0}, {0x8000000a, 0}, {0x8000001d, 5}, {0x8000001e, 0}};

bool Ask(uint32_t leaf, uint32_t subleaf, CPUIDRegs* regs) {
    alignas(8) std::byte bytes[sizeof(CPUIDGetRequest) + sizeof(CPUIDGetRequest::CPU)] = {};
    auto* request = reinterpret_cast<CPUIDGetRequest*>(bytes);
    request->leaf = leaf;
    request->subleaf = subleaf;
    request->numCPUs = 1;
    if (!VMMon_GetAllCPUID(request) || request->numCPUs == 0) {
        return false;
    }
    const CPUIDGetRequest::CPU& cpu = request->cpus[0];
    *regs = {cpu.eax, cpu.ebx, cpu.ecx, cpu.edx};
    return true;
}

CPUIDVendor VendorOf(const CPUIDRegs& regs) {
    char name[12];
    memcpy(name, &regs.ebx, 4);
    memcpy(name + 4, &regs.edx, 4);
    memcpy(name + 8, &regs.ecx, 4);
    const std::string_view vendor(name, sizeof name);
    return vendor == "GenuineIntel"   ? CPUID_VENDOR_INTEL
           : vendor == "AuthenticAMD" ? CPUID_VENDOR_AMD
           : vendor == "HygonGenuine" ? CPUID_VENDOR_HYGON
                                      : CPUID_VENDOR_UNKNOWN;
}

CPUIDSet ReadHost() {
    CPUIDSet set = {};
    uint32_t last = 0;  // of the range of leaves
    for (const auto& [leaf, subleaves] : kLeaves) {
        for (uint32_t subleaf = 0; subleaf < std::max(subleaves, 1u); subleaf++) {
            CPUIDRegs regs;
            if (((leaf & 0x7fffffff) != 0 && leaf > last) || !Ask(leaf, subleaf, &regs)) {
                break;
            }
            if ((leaf & 0x7fffffff) == 0) {
                last = regs.eax;
            }
            if (leaf == 0) {
                set.vendor = VendorOf(regs);
            }
            set.leaves.push_back({leaf, subleaf, regs});
        }
    }
    return set;
}

}  // namespace

PENDING const CPUIDSet* CPUID_GetHost() {
    static const CPUIDSet set = ReadHost();
    return &set;
}

PENDING const CPUIDSet* CPUID_GetGuest() {
    static const CPUIDSet set = [] {
        CPUIDSet guest = *CPUID_GetHost();
        for (CPUIDLeaf& record : guest.leaves) {  // no virtual machines within the guest
            if (record.leaf == 1) {
                record.regs.ecx &= ~(1u << 5);
            } else if (record.leaf == 0x80000001) {
                record.regs.ecx &= ~(1u << 2);
            }
        }
        return guest;
    }();
    return &set;
}

PENDING int CPUID_GetHostMaxPhysAddrBits() {
    const CPUIDLeaf* leaf = CPUID_FindLeaf(CPUID_GetHost(), 0x80000008, 0);
    return leaf == nullptr ? 36 : static_cast<int>(leaf->regs.eax & 0xff);
}

PENDING uint64_t CPUID_GetMinMicrocode() {
    constexpr uint32_t kMicrocode = 0x8b;
    std::vector<uint64_t> values(Hostinfo_NumProcessors());
    return MSR_ReadAllCPUs(kMicrocode, values) ? *std::ranges::min_element(values) : 0;
}

PENDING bool MSR_ReadAllCPUs(uint32_t msr, std::span<uint64_t> values) {
    std::vector<std::byte> bytes(sizeof(MSRQuery) + values.size() * sizeof(MSRQuery::CPU));
    auto* query = reinterpret_cast<MSRQuery*>(bytes.data());
    query->msr = msr;
    query->numCPUs = static_cast<uint32_t>(values.size());
    if (!VMMon_GetAllMSRs(query) || query->numCPUs != values.size()) {
        return false;
    }
    for (size_t cpu = 0; cpu < values.size(); cpu++) {
        values[cpu] = query->cpus[cpu].value;
    }
    return true;
}

PENDING const MSRCache* MSR_GetHostCache() {
    static const MSRCache cache = [] {
        const auto vt = MSRCache_GetVTList();
        std::vector<uint32_t> msrs(vt.begin(), vt.end());
        msrs.insert(msrs.end(), {kMSRVMCR, kMSRPlatformInfo});
        MSRCache host = MSRCache_Create(Hostinfo_NumProcessors(), msrs);
        MSRCache_Populate(&host, MSR_ReadAllCPUs);
        return host;
    }();
    return &cache;
}
PENDING uint64_t MSR_GetHost(uint32_t msr) { return MSRCache_Get(MSR_GetHostCache(), msr, 0); }

// The guest sees none of the host's.
PENDING const MSRCache* MSR_GetGuestMSRs() {
    static const MSRCache cache = MSRCache_Create(1, MSRCache_GetVTList());
    return &cache;
}
PENDING uint64_t MSR_GetGuest(uint32_t msr) { return MSRCache_Get(MSR_GetGuestMSRs(), msr, 0); }
PENDING void MSR_RestoreVVTMSRs() {}

PENDING const CPUIDLeaf* CPUID_FindLeaf(const CPUIDSet* set, uint32_t leaf, uint32_t subleaf) {
    const auto* listed = std::ranges::find(kLeaves, leaf, [](const auto& row) { return row.leaf; });
    const bool anySubleaf = listed == std::end(kLeaves) || listed->subleaves == 0;
    for (const CPUIDLeaf& record : set->leaves) {
        if (record.leaf == leaf && (anySubleaf || record.subleaf == subleaf)) {
            return &record;
        }
    }
    return nullptr;
}

PENDING int CPUID_GetCoresPerSocket(bool) {
    const int cores =
        HWVersionQEV_ConfigGetBool("cpuid.supportsMulticore")
            ? std::min(ConfigDB_GetInt32(1, "cpuid.coresPerSocket"), theCurrentVM->numVCPUs)
            : 1;
    return cores >= 1 && cores <= 64 && theCurrentVM->numVCPUs % cores == 0 ? cores : 1;
}

PENDING uint32_t CPUID_VCPUToAPICID(int vcpu) {
    const int cores = CPUID_GetCoresPerSocket(true);
    if (cores == 1) {
        return static_cast<uint32_t>(vcpu) * 2;
    }
    const int coreBits = std::bit_width(static_cast<unsigned>(cores - 1));
    return static_cast<uint32_t>(vcpu % cores | (vcpu / cores) << coreBits);
}

PENDING uint64_t FeatureCompat_MaskCounters(uint64_t counters, FeatureCompatSet) {
    return counters;  // no masks
}

namespace {

// A resumed machine keeps the address width that it has started with, which the host may have
// lowered. The power-on writes the configuration when it is complete.
bool RecordAddressWidth() {
    ConfigDB_SetInt32(static_cast<int32_t>(PhysMem_GetPhysBits()), "monitor.phys_bits_used");
    return true;
}
void DoNothing(Device*) {}

}  // namespace

POWERON_ROW(153, "CPUID", RecordAddressWidth, DoNothing);
