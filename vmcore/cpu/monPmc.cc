// The monitor's own use of performance counters, for profiles and samples: where the host's
// counters are, and who has which.
#include <algorithm>
#include <bit>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/perfCounters.h"
#include "vmcore/cpu/perfCountersShared.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/monPmc_user"

namespace {

// By virtual CPU, whose thread alone changes them while the machine runs.
std::vector<MonPmcRegs*> monitorRegs;
std::vector<MonPmcRegs*> hostRegs;

bool Bit(uint64_t word, int bit) { return (word >> bit & 1) != 0; }

// Processors whose counters may count on for a while after they are stopped.
bool NeedsDrain(const CPUIDSet* host) {
    constexpr uint32_t kModels[] = {26, 30, 31, 37, 44, 46, 47, 42, 45, 58, 62};
    const CPUIDModel cpu = CPUID_GetModel(host);
    return cpu.family == 6 && std::ranges::find(kModels, cpu.model) != std::end(kModels);
}

MonPmcMSRConf AMDRegisters(const CPUIDSet* host) {
    MonPmcMSRConf conf = {.counterBase = 0xc0010004,
                          .selectBase = 0xc0010000,
                          .stride = 1,
                          .generalWidth = 48,
                          .writeWidth = 48,
                          .fixedWidth = 48,
                          .isAMD = 1};
    if (Bit(CPUID_GetRegs(host, 0x80000001).ecx, 23)) {
        conf.counterBase = 0xc0010201;
        conf.selectBase = 0xc0010200;
        conf.stride = 2;
    }
    return conf;
}

MonPmcMSRConf IntelRegisters(const CPUIDSet* host, uint64_t capabilities) {
    MonPmcMSRConf conf = {.counterBase = 0xc1,
                          .selectBase = 0x186,
                          .stride = 1,
                          .generalWidth = 40,
                          .writeWidth = 32,
                          .drainNeeded = NeedsDrain(host)};
    const CPUIDRegs leaf = CPUID_GetRegs(host, 0xa);
    const uint32_t version = leaf.eax & 0xff;
    if (version != 0) {
        conf.generalWidth = static_cast<uint8_t>(leaf.eax >> 16);
    }
    if (version > 1) {
        conf.hasGlobalControl = 1;
        conf.fixedWidth = static_cast<uint8_t>(leaf.edx >> 5);
    }
    if (Bit(capabilities, 13)) {  // registers that take whole values
        conf.counterBase = 0x4c1;
        conf.writeWidth = conf.generalWidth;
    }
    return conf;
}

// Settings overrule what the host says about counters of its own.
uint32_t Unavailable(uint32_t mask, uint32_t count, bool fixed) {
    for (uint32_t i = 0; i < count; i++) {
        const int used =
            fixed ? ConfigDB_GetTriState(-1, "monPmc.fix%d.biosUsed", static_cast<int>(i))
                  : ConfigDB_GetTriState(-1, "monPmc.gen%d.biosUsed", static_cast<int>(i));
        if (used == 1) {
            mask |= 1u << i;
        } else if (used == 0) {
            mask &= ~(1u << i);
        }
    }
    return mask;
}

void MonPmc_PowerOff(Device*) {
    monitorRegs.clear();
    hostRegs.clear();
}

bool PowerOn() {
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        monitorRegs.push_back(SharedArea_GetPerVCPU<MonPmcRegs>(vcpu, "monPmcMonRegs"));
        hostRegs.push_back(SharedArea_GetPerVCPU<MonPmcRegs>(vcpu, "monPmcHstRegs"));
    }
    const CPUIDSet* host = CPUID_GetHost();
    const bool intel = host->vendor == CPUID_VENDOR_INTEL;
    const PMCCounterCounts counts = PMC_GetCounterCounts(host);
    const uint64_t capabilities =
        Bit(CPUID_GetRegs(host, 1).ecx, 15) ? MSR_GetCommonBits(kMSRPerfCapabilities) : 0;

    MonPmcConfig& config = *kSharedMonPmcConfig.Get();
    config.numGeneral = static_cast<uint8_t>(std::min(counts.general, kMonPmcMaxGeneral));
    config.numFixed = static_cast<uint8_t>(std::min(counts.fixed, kMonPmcMaxFixed));
    config.version = static_cast<uint8_t>(counts.version);
    config.freezeInSMM = Bit(capabilities, 12);
    config.globalControlInVMCS = intel && counts.version > 1 &&
                                 MSR_Allows(MSR_GetHost(kMSRVMXTrueExit), 12) &&
                                 MSR_Allows(MSR_GetHost(kMSRVMXTrueEntry), 13);

    MonPmcMSRConf& conf = *SharedArea_GetPerVM<MonPmcMSRConf>("monPmcMsrConf");
    conf = intel ? IntelRegisters(host, capabilities) : AMDRegisters(host);

    VMMonPerfCtrs hostUses = {};
    if (!VMMon_GetUnavailablePerfCtrs(&hostUses)) {
        Log("VMMon_GetUnavailablePerfCtrs failed.\n");
        MonPmc_PowerOff(nullptr);
        return false;
    }
    config.generalUnavailable = Unavailable(hostUses.generalUnavailable, config.numGeneral, false);
    config.fixedUnavailable = Unavailable(hostUses.fixedUnavailable, config.numFixed, true);

    Log("MonPmc: ctrBase %#x selBase %#x/%d PGC %d/%d SMM %d drain %d AMD %d\n"
        "MonPmc:   gen counters num: %d width %d write width %d\n"
        "MonPmc:   fix counters num: %d width %d\n"
        "MonPmc:   unavailable counters: %#lx\n",
        conf.counterBase, conf.selectBase, conf.stride, conf.hasGlobalControl,
        config.globalControlInVMCS, config.freezeInSMM, conf.drainNeeded, conf.isAMD,
        config.numGeneral, conf.generalWidth, conf.writeWidth, config.numFixed, conf.fixedWidth,
        uint64_t{config.fixedUnavailable} << 32 | config.generalUnavailable);
    return true;
}
POWERON_ROW(145, "MonPmc", PowerOn, MonPmc_PowerOff);

// ---- The monitor's requests --------------------------------------------------------------------

struct CounterRequest {
    enum Operation : int32_t { ALLOCATE = 0, RELEASE = 1 };
    Operation operation;
    int32_t counter;  // -1: any general one, or none on return
    uint8_t fixed;
    uint8_t success;  // out
};

void MonPmc_CounterRequest(UserCallBlock* block) {
    auto* request = block->As<CounterRequest>();
    const auto vcpu = static_cast<size_t>(QEV_GetCurrentVCPU());
    VERIFY(vcpu < monitorRegs.size());
    MonPmcRegs* const images[] = {monitorRegs[vcpu], hostRegs[vcpu]};
    const MonPmcConfig& config = *kSharedMonPmcConfig.Get();

    const bool any = request->counter == -1 && request->operation == CounterRequest::ALLOCATE;
    const bool fixed = !any && request->fixed != 0;
    const auto mask = fixed ? &MonPmcRegs::Held::fixed : &MonPmcRegs::Held::general;
    const uint32_t present = (1u << (fixed ? config.numFixed : config.numGeneral)) - 1;
    const uint32_t available =
        present & ~(fixed ? config.fixedUnavailable : config.generalUnavailable);

    uint32_t chosen = 0;  // one bit, or none
    if (!any && request->counter >= 0 && request->counter < 32) {
        chosen = 1u << request->counter;
    }
    switch (request->operation) {
        case CounterRequest::ALLOCATE:
            if (any) {
                const uint32_t held = images[0]->held[0].general;
                uint32_t free = available & ~held;
                if (free == 0) {
                    Log("MonPmc: Out of counters; allocating a BIOS used counter.\n");
                    free = present & ~held;
                }
                chosen = free & -free;  // the lowest
            } else {
                chosen &= available;
            }
            for (MonPmcRegs* image : images) {
                for (MonPmcRegs::Held& held : image->held) {
                    held.*mask |= chosen;
                }
            }
            request->counter = chosen == 0 ? -1 : std::countr_zero(chosen);
            request->success = chosen != 0;
            return;
        case CounterRequest::RELEASE:
            for (MonPmcRegs* image : images) {
                for (MonPmcRegs::Held& held : image->held) {
                    held.*mask &= ~chosen;
                }
            }
            return;
    }
    NOT_REACHED();
}
USER_CALL(USERCALL_PERF_COUNTER, UserCallVMLock::Free, MonPmc_CounterRequest);

}  // namespace
