#include "vmcore/cpu/vmce.h"

#include <strings.h>

#include <cstring>
#include <string>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/calls/monitorDump.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vmceShared.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedArea.h"

namespace {

// Of MCG_CAP. The lowest eight bits count the banks.
constexpr uint64_t kCapBanks = 0xFF;
constexpr uint64_t kCapCtl = 0x100;
constexpr uint64_t kCapCMCI = 0x400;
constexpr uint64_t kCapKnown = 0x5FF;

// Of a bank's status.
constexpr uint64_t kStatusValid = uint64_t{1} << 63;
constexpr uint64_t kStatusUncorrected = uint64_t{1} << 61;
constexpr uint64_t kStatusEnabled = uint64_t{1} << 60;  // set by the monitor, from the control bit
constexpr uint64_t kStatusMisc = uint64_t{1} << 59;
constexpr uint64_t kStatusAddress = uint64_t{1} << 58;
constexpr uint64_t kStatusCorrupt = uint64_t{1} << 57;

// Of the status of a global machine check.
constexpr uint8_t kMCGInProgress = 0x4;
constexpr uint8_t kMCGAll = 0x7;

bool present = false;          // the machine has a machine-check architecture
bool enabledForGuest = false;  // and its guest system gets reports

// ---- The device --------------------------------------------------------------------------------

struct VMCEDevice : Device {
    explicit VMCEDevice(const DeviceOps* ops) : Device("VMCEUser", ops) {}

    VMCEMachineShared* const shared = kSharedVMCEMachine.Get();
    uint8_t* const enabled = SharedArea_GetPerVM<uint8_t>("vmceEnabled");
    std::vector<VMCEShared*> vcpus;
};
VMCEDevice* vmce = nullptr;

void PowerOff(Device* device) {
    vmce = nullptr;
    Device_DefaultPowerOff(device);
}

// A guest whose processor has no machine checks gets none.
void Reset(Device*) {
    constexpr uint32_t kMCA = 1u << 14;  // of leaf 1, EDX
    if ((CPUID_GetRegs(CPUID_GetGuest(), 1).edx & kMCA) != 0) {
        return;
    }
    for (VMCEShared* vcpu : vmce->vcpus) {
        vcpu->mcgCap = 0;
        vcpu->hasCMCIVector = 0;
    }
    if (*vmce->enabled != 0) {
        *vmce->enabled = 0;
        Log("VMCE: Disabling VMCE because MCA is disabled in the guest\n");
    }
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
};

// Restored events are waiting: their monitors don't know yet.
int32_t Sync(CheckpointState*, void*) {
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORE_SYNC) {
        for (size_t vcpu = 0; vcpu < vmce->vcpus.size(); vcpu++) {
            if (vmce->vcpus[vcpu]->queueCount != 0) {
                MonitorAction_Raise(MONITOR_ACTION_MACHINE_CHECK, static_cast<int>(vcpu));
            }
        }
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .sync = Sync,
};

// ---- Power-on ----------------------------------------------------------------------------------

VMCEPolicy GetPolicy(const char* key) {
    constexpr struct {
        const char* name;
        VMCEPolicy policy;
    } kPolicies[] = {
        {"panic", VMCE_POLICY_PANIC},     {"ignore", VMCE_POLICY_IGNORE}, {"mce", VMCE_POLICY_MCE},
        {"suspend", VMCE_POLICY_SUSPEND}, {"cmci", VMCE_POLICY_CMCI},
    };
    const std::string value = ConfigDB_GetString("mce", "%s", key).value_or("mce");
    for (const auto& [name, policy] : kPolicies) {
        if (strcasecmp(value.c_str(), name) == 0) {
            return policy;
        }
    }
    Log("VMCE: Unknown value \"%s\" for option \"%s\", using \"mce\".\n", value.c_str(), key);
    return VMCE_POLICY_MCE;
}

bool PowerOnEarly() {
    present = HWVersionQEV_ConfigGetBool("mce.enable");
    enabledForGuest = present && GuestOS_ConfigGetBool("mce.enable");
    return true;
}
POWERON_ROW(20, "VMCEUserEarly", PowerOnEarly, nullptr);

bool PowerOn() {
    constexpr uint32_t kLastLVTEntryBeforeCMCI = 5;
    const bool exposeCMCI = HWVersionQEV_ConfigGetBool("vmce.exposeCMCI");
    if (!present) {
        *SharedArea_GetPerVM<uint8_t>("vmceExposeCMCI") = exposeCMCI;
        return true;
    }
    vmce = new VMCEDevice(&kDeviceOps);
    vmce->lock = Device_GetDefaultLock();
    vmce->checkpointOps = &kCheckpointOps;
    *vmce->enabled = enabledForGuest;
    MX_InitLock(&vmce->shared->lock, kMonitorLeafRank);
    vmce->shared->ports = GetPolicy("iospace.unimplemented");
    vmce->shared->mmio = GetPolicy("mmio.unimplemented");
    const uint32_t apicVersion = kSharedApicVersion.Get()->version;
    const bool hasVector = CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL &&
                           (apicVersion >> 16 & 0xFF) > kLastLVTEntryBeforeCMCI;
    for (int i = 0; i < theCurrentVM->numVCPUs; i++) {
        auto* vcpu = kSharedVMCE.Get(i);
        vcpu->mcgCap = kVMCEBanks | kCapCtl | (exposeCMCI || hasVector ? kCapCMCI : 0);
        vcpu->hasCMCIVector = hasVector;
        vmce->vcpus.push_back(vcpu);
    }
    Device_Register(vmce);
    return true;
}
POWERON_ROW(117, "VMCEUser", PowerOn, nullptr);

// ---- Checkpoints -------------------------------------------------------------------------------

bool IsValid(const VMCEEvent& event) {
    const auto has = [&event](uint64_t bit) { return (event.status & bit) != 0; };
    const bool globalFits = has(kStatusUncorrected)
                                ? event.mcgStatus >= kMCGInProgress && event.mcgStatus <= kMCGAll
                                : event.mcgStatus == 0 && !has(kStatusCorrupt);
    return has(kStatusValid) && !has(kStatusEnabled) && (event.misc == 0 || has(kStatusMisc)) &&
           (event.address == 0 || has(kStatusAddress)) && event.bank < kVMCEBanks && globalFits &&
           event.controlBit < 64;
}

bool IsSupported(uint64_t mcgCap) {
    const uint64_t banks = mcgCap & kCapBanks;
    return (mcgCap & ~kCapKnown) == 0 && banks <= kVMCEBanks &&
           (banks == 0 || (mcgCap & kCapCtl) != 0);
}

void CheckpointRegisters(CheckpointState* state, int vcpu, VMCEShared* vmceState) {
    constexpr int kMCGStatus = 0x17A;
    constexpr int kMCGCtl = 0x17B;
    constexpr int kMC0Ctl2 = 0x280;
    constexpr int kMC0Ctl = 0x400;
    Checkpoint_Uint64(state, {"MSR", vcpu, kMCGStatus}, &vmceState->mcgStatus);
    Checkpoint_Uint64(state, {"MSR", vcpu, kMCGCtl}, &vmceState->mcgCtl);
    for (int i = 0; i < static_cast<int>(vmceState->mcgCap & kCapBanks); i++) {
        VMCEShared::Bank& bank = vmceState->banks[i];
        int msr = kMC0Ctl + 4 * i;
        for (uint64_t* value : {&bank.ctl, &bank.status, &bank.addr, &bank.misc}) {
            Checkpoint_Uint64(state, {"MSR", vcpu, msr++}, value);
        }
        Checkpoint_Uint64(state, {"MSR", vcpu, kMC0Ctl2 + i}, &vmceState->ctl2[i]);
    }
}

bool CheckpointQueue(CheckpointState* state, int vcpu, VMCEShared* vmceState) {
    Checkpoint_Uint32(state, {"VMCE.queueEntries", vcpu}, &vmceState->queueCount);
    if (vmceState->queueCount > kVMCEQueue) {
        return false;
    }
    for (int i = 0; i < static_cast<int>(vmceState->queueCount); i++) {
        VMCEEvent& event = vmceState->queue[i];
        Checkpoint_Uint64(state, {"VMCE.queue.status", vcpu, i}, &event.status);
        Checkpoint_Uint64(state, {"VMCE.queue.addr", vcpu, i}, &event.address);
        Checkpoint_Uint64(state, {"VMCE.queue.misc", vcpu, i}, &event.misc);
        Checkpoint_Uint8(state, {"VMCE.queue.bank", vcpu, i}, &event.bank);
        Checkpoint_Uint8(state, {"VMCE.queue.mcgStatus", vcpu, i}, &event.mcgStatus);
        Checkpoint_Uint8(state, {"VMCE.queue.controlBit", vcpu, i}, &event.controlBit);
        if (!IsValid(event)) {
            return false;
        }
    }
    return true;
}

// Saves or restores the state through a copy, so that a refused one leaves nothing behind.
bool MoveState(CheckpointState* state, int vcpu) {
    constexpr int kMCGCap = 0x179;
    const bool saving = Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;
    if (vmce == nullptr) {
        uint64_t mcgCap = 0;
        return saving || !Checkpoint_Uint64(state, {"MSR", vcpu, kMCGCap}, &mcgCap) || mcgCap == 0;
    }
    VMCEShared copy = *vmce->vcpus[static_cast<size_t>(vcpu)];
    if (!saving) {
        copy.queueCount = 0;
    }
    Checkpoint_Uint64(state, {"MSR", vcpu, kMCGCap}, &copy.mcgCap);
    if (!IsSupported(copy.mcgCap)) {
        return false;
    }
    if ((copy.mcgCap & kCapBanks) != 0) {
        CheckpointRegisters(state, vcpu, &copy);
    }
    if (!CheckpointQueue(state, vcpu, &copy)) {
        return false;
    }
    if (!saving) {
        *vmce->vcpus[static_cast<size_t>(vcpu)] = copy;
    }
    return true;
}

// ---- Unserved ports ----------------------------------------------------------------------------

void ReportPort(uint16_t port, bool read, bool corrected) {
    // "Bus or interconnect error", of an access to I/O, with the kind of request in bits 4 to 7.
    constexpr uint64_t kIOError = 0x80B;
    constexpr uint64_t kOneCorrected = uint64_t{1} << 38;
    constexpr uint64_t kRead = 0x30;
    constexpr uint64_t kWrite = 0x40;
    constexpr uint8_t kRestartable = 0x1;
    VMCE_QueueEvent({
        .status = kStatusValid | kStatusAddress | kIOError | (read ? kRead : kWrite) |
                  (corrected ? kOneCorrected : kStatusUncorrected),
        .address = port,
        .misc = 0,
        .bank = 3,
        .mcgStatus = corrected ? uint8_t{0} : uint8_t{kMCGInProgress | kRestartable},
        .controlBit = read ? uint8_t{0} : uint8_t{1},
        .reserved = {},
    });
}

void SuspendForDebugging() {
    MonitorLoop_SetCoreDumpOnPanic(true);
    MonitorLoop_DumpCore(false);
    QEVRequestSuspend(nullptr, nullptr);
}

}  // namespace

// The image may be wanted before VMCEUserEarly has run.
const char* VMCE_SelectModule() {
    return HWVersionQEV_ConfigGetBool("mce.enable") ? "vmce-vmce" : "vmce-none";
}

void VMCE_QueueEvent(const VMCEEvent& event) {
    if (vmce == nullptr) {
        return;
    }
    const int target = MonitorAction_TargetVCPU();
    VMCEShared* vcpu = vmce->vcpus[static_cast<size_t>(target)];
    {
        const MXLockScope scope(&vmce->shared->lock);
        if (vcpu->queueCount < kVMCEQueue) {
            vcpu->queue[vcpu->queueCount++] = event;
        }
    }
    MonitorAction_Raise(MONITOR_ACTION_MACHINE_CHECK, target);
}

void VMCE_UnimplementedPort(const char* source, int line, uint16_t port, uint32_t size,
                            uint32_t count, uint32_t direction, void* data) {
    const bool read = (direction & IOSPACE_IN) != 0;
    if (read) {
        memset(data, 0xFF, size_t{size} * count);
    }
    switch (vmce == nullptr ? VMCE_POLICY_IGNORE : vmce->shared->ports) {
        case VMCE_POLICY_IGNORE:
            break;
        case VMCE_POLICY_SUSPEND:
            SuspendForDebugging();
            break;
        case VMCE_POLICY_MCE:
            ReportPort(port, read, false);
            break;
        case VMCE_POLICY_CMCI:
            ReportPort(port, read, true);
            break;
        case VMCE_POLICY_PANIC:
            Panic("NOT_IMPLEMENTED %s:%d\n", source, line);
    }
}

bool VMCE_CheckpointVCPU(CheckpointState* state, int vcpu) {
    if (MoveState(state, vcpu)) {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.checkpoint.mce.unknown)The suspended virtual machine uses an unsupported "
        "version of Machine Check Architecture and cannot be restored.\n");
    return false;
}
