// The device "Backdoor": its two ports, the registry of commands, and the commands with which
// firmware announces its start and moves the PCI hole.
#include "devices/firmware/backdoor.h"

#include <atomic>
#include <cstring>

#include "devices/chipset/chipset.h"
#include "devices/chipset/memoryHotplug.h"
#include "devices/firmware/backdoorInfo.h"
#include "devices/firmware/backdoorShared.h"
#include "devices/firmware/biosConfig.h"
#include "devices/keyboard/keyboard.h"
#include "devices/mainmem/mainMem.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/calls/disk.h"
#include "qev/calls/pci.h"
#include "qev/calls/tools.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/config/upgrade.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/st.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "devices/misc/backdoor"

namespace {

// ---- State -------------------------------------------------------------------------------------

template <typename Handler>
struct BackdoorCommand {
    Handler handler;  // null: unknown or forbidden
    void* data;
    MXUserRecLock* lock;
    uint32_t flags;  // BackdoorCmdFlags
};

// Modules that power on before this one register commands, too: the registry isn't part of the
// device's record. It changes only while no virtual CPU runs.
struct BackdoorState {
    BackdoorCommand<BackdoorHandler> commands[kBackdoorCommands];
    BackdoorCommand<BackdoorHBHandler> hbCommands[kBackdoorHBCommands];
    BackdoorShared* shared;
    uint8_t pciHoleCallback;  // for ST_Post

    // Guarded by the default device lock.
    bool firmwareInitIssued;  // since power-on: a reset doesn't clear it
    bool pciHoleLocked;
};
BackdoorState backdoor;
std::atomic<uint64_t> zulkEntryPoint;

// ---- The ports ---------------------------------------------------------------------------------

bool HasMagic() { return VC_GetReg32(VCPU_RAX) == kBackdoorMagic; }

bool MayCall(uint32_t flags) {
    static uint32_t unprivilegedCalls;
    static uint32_t nestedCalls;
    if ((flags & BACKDOOR_ANY_PRIVILEGE) != 0) {
        return true;
    }
    if (!VC_IsCPL0()) {
        LogThrottled(&unprivilegedCalls,
                     "Backdoor: Virtual CPU not in a privileged mode. Under attack?\n");
        return false;
    }
    if ((flags & BACKDOOR_NESTED) == 0 && VC_InNestedGuest()) {
        LogThrottled(&nestedCalls, "Backdoor: Virtual CPU in guest operation.\n");
        return false;
    }
    return true;
}

uint32_t Backdoor_RunCommand(uint16_t number) {
    if (number >= kBackdoorCommands) {
        return kBackdoorUnavailable;
    }
    const auto& command = backdoor.commands[number];
    if (command.handler == nullptr || !MayCall(command.flags)) {
        return kBackdoorUnavailable;
    }
    const bool withVMLock = (command.flags & BACKDOOR_VM_LOCK) != 0;
    if (withVMLock) {
        MXUser_AcquireRecLock(theCurrentVM->vmLock);
    }
    if (command.lock != nullptr) {
        (withVMLock ? Device_LockWithVMLockHeld : MXUser_AcquireRecLock)(command.lock);
    }
    const uint32_t result = command.handler(command.data);
    if (command.lock != nullptr) {
        MXUser_ReleaseRecLock(command.lock);
    }
    if (withVMLock) {
        MXUser_ReleaseRecLock(theCurrentVM->vmLock);
    }
    return result;
}

void Backdoor_Dispatch(UserCallBlock* block) {
    // A handler may wait for the user, and other calls use the block meanwhile.
    BackdoorRequest request = *block->As<BackdoorRequest>();
    if (request.size != 1 && request.size != 2 && request.size != 4) {
        NOT_REACHED();
    }
    const uint32_t result = HasMagic()
                                ? Backdoor_RunCommand(static_cast<uint16_t>(VC_GetReg32(VCPU_RCX)))
                                : kBackdoorUnavailable;
    request.data = result & UINT32_MAX >> 8 * (sizeof result - request.size);
    *block->As<BackdoorRequest>() = request;
}

// Called with the VM lock and the default device lock. A command with another lock runs without the
// latter.
uint32_t BackdoorHB_PortHandler(void*, uint16_t, uint32_t count, uint32_t size, uint32_t direction,
                                void* buffer) {
    const auto number = static_cast<uint16_t>(VC_GetReg32(VCPU_RBX));
    if (!HasMagic() || number >= kBackdoorHBCommands ||
        backdoor.hbCommands[number].handler == nullptr) {
        return count;  // the buffer of a read holds all ones
    }
    const auto& command = backdoor.hbCommands[number];
    MXUserRecLock* const portLock = Device_GetDefaultLock();
    if (command.lock == portLock) {
        command.handler(command.data, count, size, direction, buffer);
        return count;
    }
    MXUser_ReleaseRecLock(portLock);
    if (command.lock != nullptr) {
        MXUser_AcquireRecLock(command.lock);
    }
    command.handler(command.data, count, size, direction, buffer);
    if (command.lock != nullptr) {
        MXUser_ReleaseRecLock(command.lock);
    }
    MXUser_AcquireRecLock(portLock);
    return count;
}

// ---- The firmware's start ----------------------------------------------------------------------

void Backdoor_FirmwareInit() {
    CDROMDevice_ReleaseGuestLocks();
    AbsPointer_RefreshSecureBoot();
    Upgrade_GuestReboot();
}

uint32_t AnnounceFirmware(void*) {
    backdoor.firmwareInitIssued = true;
    Backdoor_FirmwareInit();
    return kBackdoorUnavailable;
}

uint32_t TakeZulkInfo(void*) {
    constexpr uint32_t kSetEntryPoint = 1;
    if (Backdoor_GetSubcommand() != kSetEntryPoint) {
        return kBackdoorUnavailable;
    }
    zulkEntryPoint = VC_GetReg64(VCPU_RBX);
    return 0;
}

// ---- The PCI hole ------------------------------------------------------------------------------

constexpr uint64_t kPagesPerMB = (1 << 20) / kPageSize;
constexpr uint64_t kLowestHoleMB = 256;
constexpr uint64_t kHighestHoleMB = 3840;
constexpr uint16_t kPCIHolePostKind = 7;

bool IsPCIHoleDynamic() {
    return HWVersionQEV_ConfigGetBool("pciHole.dyn") && GuestOS_ConfigGetBool("pciHole.dyn");
}

uint32_t GetPCIHole(void*) {
    return IsPCIHoleDynamic() ? static_cast<uint32_t>(Chipset_GetPCIHoleStart() << kPageShift)
                              : kBackdoorUnavailable;
}

void BackdoorPCIHoleAction(const void* payload) {
    uint32_t startPage;
    memcpy(&startPage, payload, sizeof startPage);
    const bool passthrough = PCIPassthru_IsActive();
    if (passthrough) {
        PCIPassthru_SuspendDMAMaps(PCIPassthruDMAMaps::Drop);
    }
    Chipset_SetPCIHoleDynStart(startPage);
    MainMem_Relayout();
    MemoryHotplug_Rebuild();
    if (passthrough) {
        PCIPassthru_SuspendDMAMaps(PCIPassthruDMAMaps::Restore);
    }
}

uint32_t BackdoorSetPCIHole(void*) {
    static uint32_t refusals;
    static uint32_t badAddresses;
    const auto refuse = [] {
        WarningThrottled(&refusals, "%s: not re-sizing the PCI hole\n", "BackdoorSetPCIHole");
        return kBackdoorUnavailable;
    };
    if (backdoor.pciHoleLocked || !IsPCIHoleDynamic()) {
        return refuse();
    }
    const uint32_t address = VC_GetReg32(VCPU_RBX);
    const uint32_t wanted = address >> kPageShift;
    const uint64_t current = Chipset_GetPCIHoleStart();
    if (wanted == current) {
        return 0;
    }
    if (wanted / kPagesPerMB < kLowestHoleMB || wanted / kPagesPerMB > kHighestHoleMB) {
        WarningThrottled(&badAddresses, "%s: pa %#x out of range\n", __func__, address);
        return kBackdoorUnavailable;
    }
    // What a larger hole covers moves above 4 GB.
    if (wanted < current && !PhysMem_CheckTopOfMemory(current - wanted)) {
        return refuse();
    }
    ST_Post(backdoor.pciHoleCallback, &wanted, sizeof wanted, kPCIHolePostKind);
    return 0;
}

// ---- Reset, checkpoints, power -----------------------------------------------------------------

void Reset(Device*) {
    memset(backdoor.shared->rpcChannelHasNews, 1, kBackdoorChannels);
    memset(backdoor.shared->msgChannelHasNews, 1, kBackdoorChannels);
    backdoor.pciHoleLocked = false;
}

int32_t Checkpoint(CheckpointState* state, void*) {
    uint64_t entryPoint = zulkEntryPoint;
    Checkpoint_Uint64(state, "zulkEntryPoint", &entryPoint);
    zulkEntryPoint = entryPoint;
    Checkpoint_Bool(state, "firmwareInitIssued", &backdoor.firmwareInitIssued);
    Checkpoint_Bool(state, "pciHoleLocked", &backdoor.pciHoleLocked);
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    Device_DefaultPowerOff(device);
    backdoor = {};
    zulkEntryPoint = 0;
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool PowerOn() {
    auto* const device = new Device("Backdoor", &kDeviceOps);
    MXUserRecLock* const lock = Device_GetDefaultLock();
    device->lock = lock;
    device->checkpointOps = &kCheckpointOps;
    PhysMem_RegisterDeviceLock(lock, false);
    backdoor.shared = kSharedBackdoor.Get();
    Reset(device);
    IOSpace_RegisterPortSCB({.port = kBackdoorPort, .name = "Backdoor", .owner = kIOSpacePlatform},
                            SCB_GetHandle("BackdoorPortHandler"), nullptr);
    IOSpace_RegisterPort({.port = kBackdoorHBPort,
                          .name = "HB Backdoor",
                          .owner = kIOSpacePlatform,
                          .flags = IOSPACE_VM_LOCK,
                          .lock = lock},
                         BackdoorHB_PortHandler, nullptr);

    const auto add = [&](int command, const char* isolation, BackdoorHandler handler) {
        Backdoor_RegisterCommand(command, isolation, handler, nullptr, lock, BACKDOOR_VM_LOCK);
    };
    add(BACKDOOR_CMD_FIRMWARE_INIT, "firmwareInitDisable", AnnounceFirmware);
    add(BACKDOOR_CMD_ZULK_INFO, "zulkInfoDisable", TakeZulkInfo);
    add(BACKDOOR_CMD_SET_PCI_HOLE, "setPCIHoleDisable", BackdoorSetPCIHole);
    add(BACKDOOR_CMD_GET_PCI_HOLE, "getPCIHoleDisable", GetPCIHole);
    BackdoorInfo_RegisterCommands();
    Bios_RegisterCommands();

    backdoor.shared->nestingControlDisabled = GuestIsolation_IsDisabled("nestingControlDisable");
    backdoor.shared->guestIntegrityDisabled = GuestIsolation_IsDisabled("guestIntegrityDisable");
    backdoor.pciHoleCallback = ST_RegisterCallback(BackdoorPCIHoleAction);
    Device_Register(device);
    return true;
}

}  // namespace

void Backdoor_RegisterCommand(int command, const char* isolation, BackdoorHandler handler,
                              void* data, MXUserRecLock* lock, uint32_t flags) {
    VERIFY(command >= 0 && command < kBackdoorCommands);
    backdoor.commands[command] = {GuestIsolation_IsDisabled(isolation) ? nullptr : handler, data,
                                  lock, flags};
}

void Backdoor_RegisterHBCommand(int command, const char* isolation, BackdoorHBHandler handler,
                                void* data, MXUserRecLock* lock) {
    VERIFY(command >= 0 && command < kBackdoorHBCommands);
    backdoor.hbCommands[command] = {GuestIsolation_IsDisabled(isolation) ? nullptr : handler, data,
                                    lock, 0};
}

uint32_t Backdoor_GetSubcommand() { return VC_GetReg32(VCPU_RCX) >> 16; }

bool Backdoor_IsCallerPrivileged() { return MayCall(0); }

void Backdoor_SetRpcChannelFlag(bool hasNews, unsigned channel) {
    VERIFY(channel < kBackdoorChannels);
    backdoor.shared->rpcChannelHasNews[channel] = hasNews;
}

void Backdoor_SetMsgChannelFlag(bool hasNews, unsigned channel) {
    VERIFY(channel < kBackdoorChannels);
    backdoor.shared->msgChannelHasNews[channel] = hasNews;
}

void Backdoor_LockPCIHole() { backdoor.pciHoleLocked = true; }

uint64_t Backdoor_GetZulkEntryPoint() { return zulkEntryPoint; }

void Backdoor_CheckLegacyFirmwareInit() {
    constexpr uint32_t kBIOSSegment = 0xF000;
    if (!backdoor.firmwareInitIssued && VC_IsRealMode() &&
        VC_GetSegSelector(VCPU_CS) == kBIOSSegment) {
        Backdoor_FirmwareInit();
    }
}

USER_CALL(USERCALL_BACKDOOR, UserCallVMLock::Free, Backdoor_Dispatch);
POWERON_ROW(79, "Backdoor", PowerOn, nullptr);
