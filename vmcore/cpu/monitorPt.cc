/*
 * Fills a shared variable at power-on that tells the monitor what processor trace the host offers
 * and what it is to do for the guest. The host's part and the guest's part depend on two separate
 * CPUID checks, so either can be filled without the other. Afterwards a user call switches the
 * trace state of the calling virtual CPU, and checkpoints move the guest's registers straight from
 * and to shared memory.
 */
#include "vmcore/cpu/monitorPt.h"

#include <cstddef>
#include <cstdint>

#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/monPt_user"

namespace {

constexpr uint32_t kTraceLeaf = 0x14;
constexpr uint32_t kTraceFeature = 1u << 25;  // of leaf 7's EBX

// "monPTConfig": what the host can trace, and what the monitor is to do.
struct PTConfig {
    uint8_t supported;
    uint8_t cr3Filtering;
    uint8_t configurablePSB;  // and the cycle-accurate mode
    uint8_t mtcPackets;
    uint8_t ipFiltering;
    uint8_t topaOutput;
    uint8_t topaMultipleEntries;
    uint8_t singleRangeOutput;
    uint16_t mtcPeriods;
    uint16_t cycleThresholds;
    uint16_t psbFrequencies;
    uint8_t linearIPs;
    uint8_t numAddressRanges;
    uint8_t offeredToGuest;
    uint8_t reserved17[7];
    uint64_t guestTimeout;
    uint8_t simulateBranches;
    uint8_t simulateMemset;
    uint8_t reserved34[6];
};
// The monitor reads the same bytes, so the gaps are spelled out as reserved fields and the offsets
// are pinned here. A field that grows or moves has to change on both sides.
static_assert(offsetof(PTConfig, mtcPeriods) == 8 && offsetof(PTConfig, linearIPs) == 14 &&
              offsetof(PTConfig, guestTimeout) == 24 && sizeof(PTConfig) == 40);

// "guestPT", in this order.
constexpr const char* kRegisters[] = {
    "ptCtl",    "ptStatus", "ptBase",   "ptMaskAndPtr", "ptCR3Filter", "ptAddr0A", "ptAddr0B",
    "ptAddr1A", "ptAddr1B", "ptAddr2A", "ptAddr2B",     "ptAddr3A",    "ptAddr3B"};
struct GuestPT {
    // Entry n belongs to name n of kRegisters. The checkpoint walks both in step, so a new
    // register needs a name at the same place and a larger array.
    uint64_t registers[13];
};

bool HasTrace(const CPUIDSet* set) { return (CPUID_GetRegs(set, 7).ebx & kTraceFeature) != 0; }

constexpr uint8_t Bit(uint32_t value, int bit) { return value >> bit & 1; }

void ReadHost(PTConfig* config) {
    const CPUIDRegs features = CPUID_GetRegs(CPUID_GetHost(), kTraceLeaf);
    const CPUIDRegs sizes = CPUID_GetRegs(CPUID_GetHost(), kTraceLeaf, 1);
    config->supported = 1;
    config->cr3Filtering = Bit(features.ebx, 0);
    config->configurablePSB = Bit(features.ebx, 1);
    config->mtcPackets = Bit(features.ebx, 3);
    config->ipFiltering = Bit(features.ebx, 2);
    config->topaOutput = Bit(features.ecx, 0);
    config->topaMultipleEntries = Bit(features.ecx, 1);
    config->singleRangeOutput = Bit(features.ecx, 2);
    // With EAX 0x02490002 the periods become 0x0249, and the low two bits give 2 address ranges.
    config->mtcPeriods = static_cast<uint16_t>(sizes.eax >> 16);
    config->cycleThresholds = static_cast<uint16_t>(sizes.ebx);
    config->psbFrequencies = static_cast<uint16_t>(sizes.ebx >> 16);
    config->linearIPs = Bit(features.ecx, 31);
    config->numAddressRanges = sizes.eax & 3;
}

bool PowerOn() {
    auto* const config = SharedArea_GetPerVM<PTConfig>("monPTConfig");
    // Without trace on the host its fields are left untouched, `supported` included.
    if (HasTrace(CPUID_GetHost())) {
        ReadHost(config);
    }
    // The setting is signed and is widened before the cast, so -1 arrives as 64 set bits.
    config->guestTimeout =
        static_cast<uint64_t>(int64_t{ConfigDB_GetInt32(5'000'000, "monpt.guestPTTimeout")});
    if (HasTrace(CPUID_GetGuest())) {
        config->offeredToGuest = 1;
        // The options disable while the fields enable, hence the negation: with neither option
        // set, both fields are 1.
        config->simulateBranches =
            !ConfigDB_GetBool(false, "monitor_control.disable_hvsim_branches");
        config->simulateMemset = !ConfigDB_GetBool(false, "monitor_control.disable_hvsim_memset");
    }
    return true;
}
POWERON_ROW(160, "MonPT", PowerOn, nullptr);

void ServeState(UserCallBlock* block) {
    // The argument is inverted on its way to the monitor: 0 stores 1, and 1 stores 0. Larger
    // values stop at NOT_REACHED before anything is stored.
    const uint32_t suspended = *block->As<uint32_t>();
    if (suspended > 1) {
        NOT_REACHED();
    }
    *SharedArea_GetPerVCPU<uint8_t>(QEV_GetCurrentVCPU(), "monPTState") = suspended == 0;
}
USER_CALL(USERCALL_PROCESSOR_TRACE, UserCallVMLock::Free, ServeState);

}  // namespace

void MonPT_CheckpointGuestPT(CheckpointState* state, int vcpu) {
    // A guest without trace adds no items to the checkpoint, so its CPUID has to be settled before
    // this call.
    if (!HasTrace(CPUID_GetGuest())) {
        return;
    }
    auto* value = SharedArea_GetPerVCPU<GuestPT>(vcpu, "guestPT")->registers;
    for (const char* name : kRegisters) {
        Checkpoint_Uint64(state, {name, vcpu}, value++);
    }
}
