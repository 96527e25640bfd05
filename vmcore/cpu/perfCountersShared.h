// What the monitor shares about performance counters.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

inline constexpr uint32_t kMonPmcMaxGeneral = 8;
inline constexpr uint32_t kMonPmcMaxFixed = 3;

// The variable "monPmcConfig".
struct MonPmcConfig {
    uint32_t generalUnavailable;  // masks of counters that the host keeps for itself
    uint32_t fixedUnavailable;
    uint8_t numGeneral;
    uint8_t numFixed;
    uint8_t globalControlInVMCS;  // entries and exits load IA32_PERF_GLOBAL_CTRL
    uint8_t freezeInSMM;
    uint8_t version;
    uint8_t reserved13[3];
};
static_assert(sizeof(MonPmcConfig) == 16);

// The variable "monPmcMsrConf": where the host's counters are.
struct MonPmcMSRConf {
    uint32_t counterBase;
    uint32_t selectBase;
    uint8_t stride;
    uint8_t generalWidth;  // bits
    uint8_t writeWidth;    // of what WRMSR takes
    uint8_t fixedWidth;
    uint8_t hasGlobalControl;
    uint8_t drainNeeded;
    uint8_t isAMD;
    uint8_t reserved15;
};
static_assert(sizeof(MonPmcMSRConf) == 16);

// The variables "monPmcMonRegs" and "monPmcHstRegs" of each virtual CPU. The registers behind the
// masks are the monitor's own.
struct MonPmcRegs {
    struct Held {
        uint32_t general;
        uint32_t fixed;
    };
    Held held[2];  // the counters that the monitor has; both say the same
    uint8_t registers[280];
};
static_assert(sizeof(MonPmcRegs) == 296);

enum VPMCFreezeMode : uint32_t {
    VPMC_FREEZE_HYBRID = 0,
    VPMC_FREEZE_OUTSIDE_GUEST = 1,
    VPMC_FREEZE_VCPU_SWITCHED_OUT = 2,
};

// The variable "vpmcShared": the guest's counters.
struct VPMCShared {
    uint64_t available;         // the guest may use them
    uint64_t selectWritable;    // bits of the event-select registers
    uint64_t present;           // the guest's processor has them
    uint64_t fixedControlBits;  // writable
    uint64_t generalMask;       // of a counter's value
    uint64_t fixedMask;
    uint64_t capabilities;   // IA32_PERF_CAPABILITIES
    uint32_t fullWidthBase;  // 0: no such registers
    uint32_t counterBase;
    uint32_t selectBase;
    VPMCFreezeMode freezeMode;
    uint8_t coreExtension;  // AMD's further counters
    uint8_t watchdogPMI;
    uint8_t numGeneral;
    uint8_t numFixed;
    uint8_t version;
    uint8_t reserved77[3];
};
static_assert(offsetof(VPMCShared, fullWidthBase) == 56 && sizeof(VPMCShared) == 80);

inline constexpr SharedPerVM<MonPmcConfig> kSharedMonPmcConfig{"monPmcConfig"};
