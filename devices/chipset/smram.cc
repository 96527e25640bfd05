/*
 * Settles at power-on where system-management RAM lies, then shows or hides it as the host
 * bridge's control register changes. PowerOn fills in the shared configuration, creates the device
 * and covers the legacy window with bus errors; SMRAM_Apply later maps up to two views of the
 * memory over that. If the memory isn't emulated, no device exists and SMRAM_Apply does nothing.
 * PowerOff takes the views down before it gives up the memory behind them.
 */
#include "devices/chipset/smram.h"

#include <utility>

#include "devices/hotplug/vcpuHotPlug.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"

namespace {

constexpr uint64_t kFirstGPPN = 0xA0;
constexpr uint64_t kLegacyPages = 0x20;
constexpr uint64_t kHotAddPages = 0x30;
constexpr uint64_t kNoGPPN = UINT32_MAX;
constexpr int kMaxLegacyVCPUs = 64;
constexpr int kMaxDeviceBackedVCPUs = 128;

constexpr uint32_t kVideoHolePriority = 3;  // just above main memory
constexpr uint32_t kOpenViewPriority = 13;

struct SMRAMDevice : Device {
    explicit SMRAMDevice(const DeviceOps* deviceOps) : Device("smram", deviceOps) {}

    SMRAMConfig* const config = kSharedSMRAMConfig.Get();
    void* memory = nullptr;  // when it is device-backed
    uint32_t smmView = 0;    // mappings; 0: none
    uint32_t openView = 0;
};
SMRAMDevice* smram = nullptr;

// Maps or unmaps only on a change, with the handle in *view as the record of what is shown.
// Repeated calls with the same state therefore neither stack mappings nor unmap twice.
void Show(uint32_t* view, bool on, uint32_t priority) {
    const SMRAMConfig& config = *smram->config;
    if (on && *view == 0) {
        *view = PhysMem_MapRegionRange(config.region, config.firstGPPN, kPhysMemAllVCPUs,
                                       config.firstPage, config.numPages, priority);
    } else if (!on && *view != 0) {
        PhysMem_UnmapRegion(std::exchange(*view, 0));
    }
}

int32_t Checkpoint(CheckpointState* state, void*) {
    // Without memory of its own the device has nothing to save here, as the pages are part of main
    // memory.
    if (smram->memory != nullptr) {
        Checkpoint_Block(state, "smram", smram->memory, smram->config->numPages * kPageSize);
    }
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    // Has to come first: it needs the device and its configuration to find the views, which must
    // be gone before their memory is unmapped.
    SMRAM_Apply(0);
    if (smram->memory != nullptr) {
        Mem_Unmap(smram->memory);
    }
    smram->config->region = kPhysMemNoRegion;
    smram = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = [](void*) { return true; },  // nobody sees the guest write it
};

// The firmware gives each virtual CPU a save area in it.
uint64_t DeviceBackedPages(int numVCPUs) {
    // Virtual CPUs may be added later, so the size can't depend on how many there are now.
    if (VCPUHotPlug_AddEnabled()) {
        return kHotAddPages;
    }
    if (numVCPUs < 70) {
        return numVCPUs <= 2 ? 16 : numVCPUs == 3 ? 24 : 32;
    }
    // Rounds the end address up to a page and counts from 0xA0. For 128 virtual CPUs the end is
    // 1530 * 512 + 0x10000 = 848896, which is 207.25 pages, so 208, less 160 gives 48.
    const uint64_t end = static_cast<uint64_t>(numVCPUs + 1402) * 512 + 0x10000;
    return (end + kPageSize - 1) / kPageSize - kFirstGPPN;
}

bool HasRoomFor(int numVCPUs, bool deviceBacked) {
    if (!deviceBacked && numVCPUs > kMaxLegacyVCPUs) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.smram.notEnoughSMRAM)The VM has too many VCPUs for this HW version.  "
            "Decrease the number of VCPUs to 64 or upgrade the VM to HW Version 11.  The virtual "
            "machine will now power off.");
        return false;
    }
    if (numVCPUs > kMaxDeviceBackedVCPUs && SMRAM_IsEmulated()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.smram.notEnoughSMRAM128)The VM has too many VCPUs for this firmware "
            "configuration. Decrease the number of VCPUs to 128 or enable EFI firmware in "
            "non-legacy mode. The virtual machine will now power off.");
        return false;
    }
    return true;
}

bool BackWithOwnMemory(SMRAMConfig* config, uint64_t numPages) {
    smram->memory = Mem_Map(OvhdUser_SMM, numPages * kPageSize, nullptr, MEM_SHARED | MEM_KEEP);
    if (smram->memory == nullptr) {
        return false;
    }
    // Replaces the legacy values that PowerOn has set. The region holds nothing but this memory,
    // so its first page is 0 and no longer the guest page number.
    config->endGPPN = kFirstGPPN + numPages;
    config->firstPage = 0;
    config->numPages = numPages;
    config->region = PhysMem_CreateMemRegion(numPages, 0, "smram", smram->memory, OvhdUser_SMM);
    config->isDeviceBacked = true;
    return config->region != kPhysMemNoRegion;
}

bool PowerOn() {
    const int numVCPUs = theCurrentVM->numVCPUs;
    bool deviceBacked = HWVersionQEV_ConfigGetBool("chipset.devBackedSmram") &&
                        (numVCPUs > kMaxLegacyVCPUs || VCPUHotPlug_AddEnabled());
    if (ConfigDB_GetBool(false, "chipset.forceLegacySmram")) {
        Log("Forcing legacy SMRAM.\n");
        deviceBacked = false;
    }
    // Checked before the configuration and the device are touched, so a refusal leaves nothing to
    // undo.
    if (!HasRoomFor(numVCPUs, deviceBacked)) {
        return false;
    }
    SMRAMConfig* const config = kSharedSMRAMConfig.Get();
    if (!SMRAM_IsEmulated()) {
        *config = {.firstGPPN = kNoGPPN, .endGPPN = kNoGPPN, .region = kPhysMemNoRegion};
        return true;
    }
    *config = {.firstGPPN = kFirstGPPN,
               .endGPPN = kFirstGPPN + kLegacyPages,
               .firstPage = kFirstGPPN,
               .numPages = kLegacyPages,
               .region = kPhysMemMainMemory,
               .isEmulated = true,
               .managesMappings = true};
    smram = new SMRAMDevice(&kDeviceOps);
    smram->checkpointOps = &kCheckpointOps;
    Device_Register(smram);
    // With no view shown, accesses to the window hit this and not the main memory beneath it.
    PhysMem_MapRegionRange(kPhysMemBusError, kFirstGPPN, kPhysMemAllVCPUs, 0, kLegacyPages,
                           kVideoHolePriority);
    return !deviceBacked || BackWithOwnMemory(config, DeviceBackedPages(numVCPUs));
}

}  // namespace

POWERON_ROW(134, "Smram", PowerOn, nullptr);

// One reason is enough. The memory is left out only if the hardware version has both features, the
// firmware isn't a BIOS, and legacy boot is off.
bool SMRAM_IsEmulated() {
    return !HWVersionQEV_ConfigGetBool("cpu.canDisableSMM") ||
           !HWVersionQEV_ConfigGetBool("chipset.smramLock") || Firmware_IsBIOS() ||
           ConfigDB_GetBool(false, "efi.legacyBoot.enabled");
}

// The open view needs both bits: 0x48 shows both views, 0x08 only the first, and 0x40 neither. The
// lock bit plays no part here.
void SMRAM_Apply(uint8_t control) {
    if (smram != nullptr) {
        const bool enabled = (control & kSMRAMEnabled) != 0;
        Show(&smram->smmView, enabled, PHYSMEM_PRIORITY_VCPU_ONLY);
        Show(&smram->openView, enabled && (control & kSMRAMOpen) != 0, kOpenViewPriority);
    }
}
