// The machine-check registers as the process and the monitor share them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/cpu/vmce.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

inline constexpr int kVMCEBanks = 8;
inline constexpr int kVMCEQueue = 4;

// A virtual CPU's variable "vmce". "VMCELock" guards the queue.
struct VMCEShared {
    uint64_t mcgCap;
    uint64_t mcgStatus;
    uint64_t mcgCtl;
    uint64_t ctl2[kVMCEBanks];
    struct Bank {
        uint64_t ctl;
        uint64_t status;
        uint64_t addr;
        uint64_t misc;
    } banks[kVMCEBanks];
    VMCEEvent queue[kVMCEQueue];  // to be injected
    uint32_t queueCount;
    uint8_t hasCMCIVector;  // the local APIC has an entry for corrected errors
    uint8_t reserved[3];
};
static_assert(offsetof(VMCEShared, banks) == 88 && offsetof(VMCEShared, queue) == 344 &&
              offsetof(VMCEShared, queueCount) == 472 && sizeof(VMCEShared) == 480);

enum VMCEPolicy : uint8_t {  // for accesses that nobody implements
    VMCE_POLICY_PANIC = 0,
    VMCE_POLICY_IGNORE = 1,
    VMCE_POLICY_MCE = 2,  // a machine check
    VMCE_POLICY_SUSPEND = 3,
    VMCE_POLICY_CMCI = 4,  // a corrected error
};

// The machine's variable "vmceShared".
struct VMCEMachineShared {
    MXLock lock;  // "VMCELock", rank 2000
    VMCEPolicy ports;
    VMCEPolicy mmio;
    uint8_t reserved[6];
};
static_assert(offsetof(VMCEMachineShared, ports) == 12 && sizeof(VMCEMachineShared) == 20);

inline constexpr SharedPerVCPU<VMCEShared> kSharedVMCE{"vmce"};
inline constexpr SharedPerVM<VMCEMachineShared> kSharedVMCEMachine{"vmceShared"};
