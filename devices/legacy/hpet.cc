/*
 * Builds the process's side of the HPET: a block of shared state, a page of registers, and a
 * window in the extended configuration space. HPET_Create makes these, resets the state, marks it
 * ready and maps the page, which HPET_Map can move later; PowerOff takes them down. Checkpoint
 * also serves a second group under an older name, and the first group that loads wins. A timer's
 * line follows from its own configuration and the general one, so Reset and Checkpoint depend on
 * the order in which they touch these.
 */
#include "devices/legacy/hpet.h"

#include <cstring>

#include "devices/chipset/extCfg.h"
#include "devices/legacy/hpetShared.h"
#include "devices/legacy/timerClient.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/lock/userLock.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/sharedCallbacks.h"

namespace {

// A period of 69.84 ns, vendor 0x8086, legacy mode, 64 bits, 16 timers, revision 1.
constexpr uint64_t kCapabilities = 0x0429B17F8086AF01;
// Lines 20 to 23, 64 bits, periodic mode.
constexpr uint64_t kTimerCapabilities = 0x00F0000000000030;

constexpr uint32_t kLockRank = 600;
constexpr uint32_t kWindowOffset = 0x320;
constexpr uint32_t kWindowSize = 64;
constexpr char kOldGroup[] = "ich7m.hpet";  // older versions had it as a part of the ICH7-M

struct HPET : Device {
    using Device::Device;

    HPETShared* const shared = kSharedHPET.Get();
    ExtCfgRegion* window = nullptr;
    uint32_t region = kPhysMemNoRegion;
    uint32_t mapping = 0;  // 0: none
    uint64_t address = 0;
    bool restored = false;  // from its own group
};

// What the firmware needs for its table.
uint32_t ReadWindow(void* data, uint32_t offset, uint32_t length, void* buffer) {
    // The record is 16 bytes: the capabilities at 0x320 and the address at 0x328. The address is
    // the last one given to HPET_Map, so the firmware sees a move.
    const auto* const hpet = static_cast<const HPET*>(data);
    const uint64_t record[] = {hpet->shared->capabilities, hpet->address};
    return ExtCfgDevice_ReadRecord(record, offset, length, buffer);
}

void ComputeRates(HPETShared* shared) {
    VERIFY(RateConv_ComputeRatio(kHPETHz, *ttApparentHz, &shared->toApparent) &&
           RateConv_ComputeRatio(*ttApparentHz, kHPETHz, &shared->fromApparent));
    shared->ticksPerMinute = 60 * kHPETHz;
}

// A timer that went on in legacy mode would keep the PIT and the RTC from the next firmware.
void Reset(Device* device) {
    HPETShared* const shared = static_cast<HPET*>(device)->shared;
    for (int i = 0; i < kHPETTimers; i++) {
        HPETTimer& timer = shared->timers[i];
        if (timer.level != 0) {
            Intr_Lower(HPET_GetLine(*shared, i), &timer.level);
        }
        timer.nextMatch = kHPETLongestWait;
        timer.setsValue = 0;
        timer.config = kTimerCapabilities;
        timer.comparator = timer.lastWrite = UINT64_MAX;
        timer.fsbRoute = 0;
    }
    shared->config = shared->counter = shared->status = 0;
}

void MoveTimer(CheckpointState* state, HPETShared* shared, int i) {
    HPETTimer& timer = shared->timers[i];
    Checkpoint_Uint64(state, {"tnConfCap", i}, &timer.config);
    Checkpoint_Uint64(state, {"tnCompVal", i}, &timer.comparator);
    Checkpoint_Uint64(state, {"tnCompValLastWrite", i}, &timer.lastWrite);
    Checkpoint_Uint64(state, {"tnFsbIntRt", i}, &timer.fsbRoute);
    // The shared field is a byte and the checkpoint moves a bool, so the value takes a way round
    // that works for saving and restoring.
    bool setsValue = timer.setsValue != 0;
    Checkpoint_Bool(state, {"tnPendingValSet", i}, &setsValue);
    timer.setsValue = setsValue;
    // Needs the route in the configuration moved above: a restored level belongs to the restored
    // line.
    Intr_CheckpointLine(state, HPET_GetLine(*shared, i),
                        Str_AsprintfOrPanic("timer%dLevelState", i).c_str(), &timer.level);
    Checkpoint_Uint64(state, {"tnNextIntr", i}, &timer.nextMatch);
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    // HPET_Create registers the old group with a Device*, so the void* has to become that again
    // before the downcast.
    auto* const hpet = static_cast<HPET*>(static_cast<Device*>(data));
    HPETShared* const shared = hpet->shared;
    if (!Checkpoint_IsSaving()) {
        // Only the first group that exists is loaded. A missing one leaves the flag clear, so a
        // checkpoint that has just ich7m.hpet still restores; with both, the second can't
        // overwrite the first.
        if (hpet->restored || Checkpoint_IsGroupMissing(state)) {
            return CHECKPOINT_DONE;
        }
        hpet->restored = true;
        // The ratios aren't in the checkpoint, as they depend on the apparent frequency of this
        // run.
        ComputeRates(shared);
    }
    Checkpoint_Uint64(state, "genCapId", &shared->capabilities);
    // Must come before the timers, as the legacy bit picks the lines of timers 0 and 1.
    Checkpoint_Uint64(state, "genConf", &shared->config);
    Checkpoint_Uint64(state, "genIntSts", &shared->status);
    Checkpoint_Uint64(state, "mainCntVal", &shared->counter);
    for (int i = 0; i < kHPETTimers; i++) {
        MoveTimer(state, shared, i);
    }
    Checkpoint_Uint64(state, "hpetMark", &shared->counterMark);
    Checkpoint_Uint64(state, "apparentMark", &shared->apparentMark);
    Checkpoint_Uint64(state, "counterLastRead", &shared->counterLastRead);
    Checkpoint_Uint64(state, "counterOffset", &shared->counterOffset);
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    auto* const hpet = static_cast<HPET*>(device);
    Checkpoint_UnregisterGroup(kOldGroup);
    ExtCfgDevice_UnregisterRegion(hpet->window);
    PhysMem_UnmapRegion(hpet->mapping);
    MX_DestroyLock(&hpet->shared->lock);
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool CreateAdapter(const std::string& name, int, Device** device) {
    return HPET_Create(name, device);
}

}  // namespace

bool HPET_Create(const std::string& name, Device** device) {
    *device = Device_Lookup(name);
    // The adapters hpet0 and ich7m both lead here, and the later one gets the device that the
    // earlier one made.
    if (*device != nullptr) {
        return true;
    }
    auto hpet = std::make_unique<HPET>(name, &kDeviceOps);
    HPETShared* const shared = hpet->shared;
    hpet->region = PhysMem_CreateMMIORegion(1, 0, "HPET", SCB_GetHandle("HPETMemHandler"),
                                            SharedArea_GetRef(shared), nullptr);
    if (hpet->region == kPhysMemNoRegion) {
        return false;
    }
    hpet->window = ExtCfgDevice_RegisterRegion("HPET", kWindowOffset, kWindowSize, ReadWindow,
                                               nullptr, hpet.get());
    if (hpet->window == nullptr) {
        return false;
    }
    name.copy(shared->name, sizeof shared->name);
    MX_InitLock(&shared->lock, kLockRank);
    shared->counterInGuestTime = GuestOS_ConfigGetBool("hpet.counterRunningGTC");
    shared->timersInGuestTime = ConfigDB_GetBool(true, "hpet.stateMachineGTC");
    shared->capabilities = kCapabilities;
    Reset(hpet.get());
    for (int i = 0; i < kHPETTimers; i++) {
        TimerClient_Init(&shared->timers[i].client, Str_AsprintfOrPanic("HPET%d", i).c_str(),
                         "hpet.minProgressUsec", 0);
    }
    ComputeRates(shared);
    shared->ready = 1;

    // HPET_Map takes this lock at the end, so it has to be set by then.
    hpet->lock = Device_GetDefaultLock();
    hpet->checkpointOps = &kCheckpointOps;
    *device = hpet.release();
    Device_Register(*device);
    Checkpoint_RegisterGroup(kOldGroup, kCheckpointOps, *device, *device);
    HPET_Map(*device, kHPETAddress);
    return true;
}

void HPET_Map(Device* device, uint64_t address) {
    auto* const hpet = static_cast<HPET*>(device);
    const RecLockScope lock(hpet->lock);
    if (hpet->mapping != 0) {
        PhysMem_UnmapRegion(hpet->mapping);
    }
    hpet->address = address;
    // The region goes by page number: with pages of 4 KB, 0xFED00000 becomes 0xFED00.
    hpet->mapping = PhysMem_MapRegion(hpet->region, address >> kPageShift, PHYSMEM_PRIORITY_DEVICE);
}

ADAPTER_CLASS_FUNCTIONS(hpet0, nullptr, CreateAdapter, nullptr);
