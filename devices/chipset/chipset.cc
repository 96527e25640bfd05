#include "devices/chipset/chipset.h"

#include <strings.h>

#include <algorithm>

#include "devices/chipset/chipsetManagement.h"
#include "devices/chipset/cs440bx.h"
#include "devices/mainmem/mainMem.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "vmcore/monitorAction.h"

uint32_t pciHoleDynStartMB = 0;

namespace {

constexpr uint16_t kPlatformSubsystemId = 0x1976;

constexpr uint32_t kHoleAlignmentMB = 4;
constexpr uint32_t kLowestHoleMB = 4;
constexpr uint32_t kHighestHoleMB = 4064;
constexpr uint32_t kComfortableHoleMB = 256;  // guests need that much memory below the hole

constexpr int64_t kPowerOffRetryUs = 30'000'000;

const ChipsetOps* const ops = &cs440bx;

uint32_t DefaultHoleMB() {
    constexpr uint32_t k4GB = 4096;
    return k4GB - (HWVersionQEV_ConfigGetBool("pciHole.use1GB")     ? 1024
                   : HWVersionQEV_ConfigGetBool("pciHole.use512MB") ? 512
                                                                    : 256);
}

// The process refuses a power-off at times, for instance while it cleans up disks.
void ReissuePowerOff(void*) {
    Log("Chipset: Reissuing power-off request...\n");
    QEVRequestPowerOff();
}

void HardResetDone(bool ok) {
    if (!ok) {
        MonitorAction_RequestReset(true);
        Msg_Reset(true);
        Warning("Chipset: Guest-initiated hard reset failed. CPUs reset.\n");
    }
}

bool Chipset_PowerOn() {
    Chipset_GetType();
    Log("Chipset version: %#x\n", Chipset_GetVersion());
    if (!ops->powerOn()) {
        return false;
    }
    ChipsetManagement_PowerOn();
    return true;
}

}  // namespace

POWERON_ROW(92, "Chipset", Chipset_PowerOn, nullptr);

ChipsetType Chipset_GetType() {
    const std::optional<std::string> type = ConfigDB_GetString(nullptr, "chipset.type");
    if (type && strcasecmp(type->c_str(), "440bx") != 0) {
        Warning("Chipset: Unsupported chipset type. Using 440bx anyway.\n");
    }
    return CHIPSET_440BX;
}

uint32_t Chipset_GetVersion() {
    if (const int32_t configured = ConfigDB_GetInt32(0, "chipset.version"); configured != 0) {
        return static_cast<uint32_t>(configured);
    }
    if (!HWVersionQEV_ConfigGetBool("chipset.supportsHotplug")) {
        return 0;
    }
    bool add = ConfigDB_GetBool(false, "vcpu.hotadd");
    bool remove = add && ConfigDB_GetBool(false, "vcpu.hotremove");
    const int32_t cores = ConfigDB_GetInt32(1, "cpuid.coresPerSocket");
    if (cores > 1 && HWVersionQEV_ConfigGetBool("cpuid.supportsMulticore")) {
        // Whole sockets can be added, but none removed.
        add = add && (theCurrentVM == nullptr || theCurrentVM->numVCPUs >= cores) &&
              HWVersionQEV_ConfigGetBool("vcpu.supportsMulticoreHotAdd");
        remove = false;
    }
    const auto when = [](bool on, uint32_t flag) { return on ? flag : 0; };
    return CHIPSET_HOTPLUG | CHIPSET_MEMORY_HOTPLUG |
           when(ConfigDB_GetBool(true, "devices.hotplug"), CHIPSET_DEVICE_HOTPLUG) |
           when(add, CHIPSET_VCPU_HOTADD) | when(remove, CHIPSET_VCPU_HOTREMOVE);
}

void Chipset_SetSubsystemIds(PCIConfigHeader* header) {
    const bool none = !HWVersionQEV_ConfigGetBool("qev.alwaysUseSubsysID") &&
                      ConfigDB_GetBool(false, "qev.useLegacySubsysID");
    header->subsystemVendorId = none ? 0 : kPCIVendorSystem;
    header->subsystemId = none ? 0 : kPlatformSubsystemId;
}

// ---- The model's operations --------------------------------------------------------------------

void Chipset_SetGlobalSMISource(bool raise) { ops->setGlobalSMISource(raise); }

PCIFunction* Chipset_RegisterPCIFunction(const ChipsetPCIFunction& function, uint32_t number,
                                         PCIHandle handle) {
    return ops->registerPCIFunction(function, number, handle);
}

bool Chipset_IsOnlineStandby() { return ops->isOnlineStandby(); }

ChipsetBiosRom* Chipset_GetBiosRomRegion() { return ops->getBiosRomRegion(); }

bool Chipset_PressButton(uint32_t button) { return ops->pressButton(button); }

void Chipset_SetGPESource(uint32_t source, bool asserted) { ops->setGPESource(source, asserted); }

bool Chipset_SleepRequest(ChipsetSleepKind kind) { return ops->sleepRequest(kind); }

bool Chipset_PCIHotPlugReady() { return ops->pciHotPlugReady(); }

void Chipset_PCIHotPlugNotify(int32_t bridgeId, uint32_t device, bool add) {
    ops->pciHotPlugNotify(bridgeId, device, add);
}

// ---- The PCI hole ------------------------------------------------------------------------------

uint64_t Chipset_GetPCIHoleStart() {
    const auto fixed = static_cast<uint32_t>(ConfigDB_GetInt32(0, "pciHole.start"));
    const auto moved = static_cast<uint32_t>(ConfigDB_GetInt32(0, "pciHole.dynStart"));
    pciHoleDynStartMB = moved;
    uint32_t startMB = fixed == 0 ? moved : moved == 0 ? fixed : std::min(fixed, moved);
    startMB = startMB == 0 ? DefaultHoleMB() : startMB / kHoleAlignmentMB * kHoleAlignmentMB;
    if (startMB < kComfortableHoleMB) {
        Warning(
            "Large PCI hole leaves < 256 MB low memory, may not be enough for guest OS boot.\n");
    }
    const uint32_t possibleMB = std::clamp(startMB, kLowestHoleMB, kHighestHoleMB);
    if (possibleMB != startMB) {
        Warning("The PCI hole can't begin at %u MB. Using %u MB.\n", startMB, possibleMB);
    }
    return uint64_t{possibleMB} * kMainMemPagesPerMB;
}

void Chipset_SetPCIHoleDynStart(uint64_t page) {
    pciHoleDynStartMB = static_cast<uint32_t>(page / kMainMemPagesPerMB);
    ConfigDB_SetInt32(static_cast<int32_t>(pciHoleDynStartMB), "pciHole.dynStart");
}

bool Chipset_CheckpointPCIHole(CheckpointState* state) {
    return !HWVersionQEV_ConfigGetBool("pciHole.dyn") ||
           Checkpoint_Uint32(state, "pciHoleDynStartMB", &pciHoleDynStartMB);
}

bool Chipset_PCIHoleRemap() { return HWVersionQEV_ConfigGetBool("pciHole.remap"); }

// ---- Requests of the guest ---------------------------------------------------------------------

void Chipset_GuestInitiatedPowerOff() {
    Log("Chipset: The guest has requested that the virtual machine be powered off.\n");
    ConfigDB_SetBool(true, "softPowerOff");
    if (ConfigDB_IsModified()) {
        ConfigDB_WriteConfig();
    }
    QEV_StopVCPUs(true, "Chipset_GuestInitiatedPowerOff");
    Log("Chipset: Issuing power-off request...\n");
    QEVRequestPowerOff();
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagPeriodic | PollFlagRemoveAtPowerOff,
                         ReissuePowerOff, nullptr, PollRTime, kPowerOffRetryUs,
                         nullptr) == PollSuccess);
}

void Chipset_GuestInitiatedHardReset() {
    Log("Chipset: The guest has requested that the virtual machine be hard reset.\n");
    VUI_EndQuestions(VUIEnd::Suspend);  // one that leaves the guest running holds the reset up
    Devices_ResetAll(HardResetDone);
}
