// The VGA's power cycle, its reset and its checkpoint. The monitor serves all of its registers.
#include "devices/vga/vga.h"

#include <cstdlib>
#include <cstring>
#include <memory>

#include "devices/vga/vgaInt.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/misc/pageIn.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "vmcore/channel.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

// Sets up the VGA's state in memory shared with the monitor, puts it back on a reset and carries
// it through checkpoints. VGA_PowerOn fills vgaUser, through which the other functions reach the
// shared registers and the video memory; VGA_PowerOff empties it again. Where the picture may have
// changed as a whole, VGARefresh posts a message to the monitor, or notes it for later while the
// machine is stunned. Reset and Synchronize hold userLock while they do this.
VGAUser vgaUser;

namespace {

constexpr uint32_t kLockRank = 600;
constexpr uint32_t kUserLockRank = 1290;
constexpr uint64_t kWindowAddress = 0xA0000;
// 32 pages of 4 KiB are 128 KiB, the classic VGA window from 0xA0000 to 0xBFFFF.
constexpr uint64_t kWindowPages = 32;
constexpr uint64_t kBlinkPhaseMs = 300;

// The registers of a screen for one colour, up to 0x3BB, and the others. Between them is a place
// for a parallel port.
constexpr uint16_t kMonoPort = 0x3B0;
constexpr uint32_t kMonoPorts = 12;
constexpr uint16_t kFirstPort = 0x3C0;
// Ends at 0x3DF, so the colour screen's registers from 0x3D0 on are included.
constexpr uint32_t kPorts = 32;

// ---- Reset -------------------------------------------------------------------------------------

// 640 x 480 in 16 colours, all of them black, until the BIOS chooses a mode.
constexpr VGARegisters MakePowerOnRegisters() {
    // Zeroes the palette with the rest, which is what makes all colours black.
    VGARegisters r = {};
    r.atPELAccessDisable = 1;
    r.at[VGA_AT_MODE] = VGA_AT_MODE_GRAPHICS;
    // All four planes, one bit for each.
    r.at[VGA_AT_PLANE_ENABLE] = 15;
    r.seq[VGA_SEQ_RESET] = 3;
    r.seq[VGA_SEQ_CLOCKING] = VGA_SEQ_CLOCKING_8_DOTS | VGA_SEQ_CLOCKING_SCREEN_OFF;
    r.seq[VGA_SEQ_MEMORY_MODE] = 6;
    r.gr[VGA_GR_MISC] = VGA_GR_MISC_GRAPHICS;
    r.gr[VGA_GR_BIT_MASK] = 0xFF;
    constexpr uint8_t kCRTC[kVGACRTCRegisters] = {
        0x63, 0x4F, 0x52, 0x98, 0x53, 0x18, 0x06, 0x3E, 0,    0x40, 0,    0,   0,
        0,    0,    0,    0xE9, 0x2C, 0xDF, 0x28, 0,    0xE9, 0xED, 0xC3, 0xFF};
    std::copy(std::begin(kCRTC), std::end(kCRTC), r.crtc);
    r.miscOutput = 0xC7;
    r.pixelMask = 0xFF;
    r.ema = r.eac = 9;
    return r;
}
constexpr VGARegisters kPowerOnRegisters = MakePowerOnRegisters();

// Runs under userLock from start to end, so that another holder does not see new registers with
// old memory. The refresh is inside too, since it uses isStunned and refreshMissed, which
// Synchronize changes under the same lock.
void VGA_Reset(Device*) {
    VGAShared* const shared = vgaUser.shared;
    const MXLockScope lock(&shared->userLock);
    shared->registers = shared->shown = kPowerOnRegisters;
    memset(vgaUser.memory, 0, kVGAMemoryBytes);
    // NeedsSaving answers with this until the next checkpoint clears it.
    shared->resetPending = 1;
    VGARefresh();
}

// ---- Checkpoint --------------------------------------------------------------------------------

void MoveRegisterBlocks(CheckpointState* state, VGARegisters* r) {
    // The same arrays as in MoveSingleRegisters, in another form. One that is added here has to be
    // added there too, or its contents would depend on the form of the checkpoint.
    Checkpoint_Block(state, "atBlock", r->at, sizeof r->at);
    Checkpoint_Block(state, "seqBlock", r->seq, sizeof r->seq);
    Checkpoint_Block(state, "grBlock", r->gr, sizeof r->gr);
    Checkpoint_Block(state, "crtcBlock", r->crtc, sizeof r->crtc);
    Checkpoint_Block(state, "pelBlock", r->pel, sizeof r->pel);
}

// The size comes from the array's type, so the loop cannot run past its end. A register is stored
// under the array's name and its index.
template <size_t count>
void MoveRegisters(CheckpointState* state, const char* name, uint8_t (&registers)[count]) {
    for (size_t i = 0; i < count; i++) {
        Checkpoint_Uint8(state, {name, i}, &registers[i]);
    }
}

void MoveSingleRegisters(CheckpointState* state, VGARegisters* r) {
    MoveRegisters(state, "at", r->at);
    MoveRegisters(state, "seq", r->seq);
    MoveRegisters(state, "gr", r->gr);
    MoveRegisters(state, "crtc", r->crtc);
    for (uint32_t color = 0; color < kVGAColors; color++) {
        for (int32_t component = 0; component < 3; component++) {
            Checkpoint_Uint8(state, {"pel", color, component}, &r->pel[color][component]);
        }
    }
}

// A checkpoint's values are looked at like a guest's: indexes beyond their registers reach nothing,
// but for the one that the chip itself keeps in range.
int32_t Checkpoint(CheckpointState* state, void*) {
    constexpr uint8_t kComponents = 3;
    VGAShared* const shared = vgaUser.shared;
    VGARegisters& r = shared->registers;
    // Cleared for saving and restoring alike, as this one function does both: the calls below
    // either write the values or fill them in.
    shared->resetPending = 0;
    Checkpoint_Uint8(state, "atAddress", &r.atAddress);
    Checkpoint_Uint8(state, "atAddressMode", &r.atAddressMode);
    Checkpoint_Uint8(state, "atPELAccessDisable", &r.atPELAccessDisable);
    Checkpoint_Uint8(state, "seqAddress", &r.seqAddress);
    Checkpoint_Uint8(state, "grAddress", &r.grAddress);
    Checkpoint_Uint8(state, "crtcAddress", &r.crtcAddress);
    Checkpoint_Uint8(state, "pelAddress", &r.pelAddress);
    Checkpoint_Uint8(state, "pelSubaddress", &r.pelSubaddress);
    // Keeps the component within red, green and blue: a restored 7 becomes 1, while 0 to 2 stay as
    // they are.
    r.pelSubaddress %= kComponents;
    Checkpoint_Uint8(state, "pelReadMode", &r.pelReadMode);
    // Chooses the form when saving. When restoring it starts at 0, and the value from the
    // checkpoint decides, so it must be moved before the registers that depend on it.
    uint8_t blocks = Checkpoint_IsSaving() &&
                     (HWVersionQEV_ConfigGetBool("vga.checkpointRegBlock") ||
                      Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS);
    Checkpoint_Uint8(state, "useCptBlock", &blocks);
    if (blocks != 0) {
        MoveRegisterBlocks(state, &r);
    } else {
        MoveSingleRegisters(state, &r);
    }
    Checkpoint_Uint8(state, "mo", &r.miscOutput);
    Checkpoint_Uint8(state, "pm", &r.pixelMask);
    Checkpoint_Uint8(state, "fc", &r.featureControl);
    Checkpoint_Uint8(state, "ema", &r.ema);
    Checkpoint_Uint8(state, "eac", &r.eac);
    Checkpoint_Uint8(state, "status0", &r.status0);
    Checkpoint_Uint8(state, "status1", &r.status1);
    Checkpoint_Uint32(state, "latch", &r.latch);
    Checkpoint_Block(state, "fb", vgaUser.memory, kVGAMemoryBytes);
    return CHECKPOINT_DONE;
}

// The monitor looks at restored registers when it starts.
int32_t Synchronize(CheckpointState*, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    const MXLockScope lock(&vgaUser.shared->userLock);
    if (mode == CHECKPOINT_MODE_STUNNING) {
        vgaUser.isStunned = true;
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC || mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        // Must be cleared before the refresh, which would otherwise just be noted as missed once
        // more.
        vgaUser.isStunned = false;
        if (vgaUser.refreshMissed) {
            VGARefresh();
        }
    }
    return CHECKPOINT_DONE;
}

bool NeedsSaving(void*) { return vgaUser.shared->resetPending != 0; }

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .sync = Synchronize,
    .saveNeeded = NeedsSaving,
};

// ---- Power cycle -------------------------------------------------------------------------------

struct FreeMemory {
    // Memory from aligned_alloc has to go back through free; the default deleter would use delete.
    void operator()(uint8_t* memory) const { free(memory); }
};

// Owns the video memory, which so lives as long as the device. vgaUser.memory is a plain pointer
// to it.
struct VGA : Device {
    using Device::Device;

    // Aligned to a page because the monitor is given the memory by page numbers. It may be null,
    // which VGA_PowerOn checks.
    std::unique_ptr<uint8_t, FreeMemory> memory{
        static_cast<uint8_t*>(aligned_alloc(kPageSize, kVGAMemoryBytes))};
};

// The order matters: the lock is reached through vgaUser.shared and must be destroyed before
// vgaUser is emptied. That in turn comes before the device is given up, as vgaUser.memory points
// to the device's memory.
void VGA_PowerOff(Device* device) {
    VGAScreenPowerOff();
    OvhdMem_FreePages(OvhdUser_VGA, kVGAMemoryPages);
    MX_DestroyLock(&vgaUser.shared->userLock);
    vgaUser = {};
    Device_DefaultPowerOffWithLock(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = VGA_PowerOff, .reset = VGA_Reset};

// Like the frames themselves, blinking is left out only for a host that is told to.
bool IsBlinkEnabled() {
    // A value for vga.enableBlink wins. Without one the more general setting decides, and without
    // that blinking is on.
    return ConfigDB_NotSet("vga.enableBlink")
               ? ConfigDB_GetBool(true, "mks.allowFrameWatchingChecks")
               : ConfigDB_GetBool(false, "vga.enableBlink");
}

void RegisterPorts(VGAShared* shared, MXUserRecLock* lock) {
    // One owner for both ranges, kept in the shared state.
    shared->ioOwner = IOSpace_NewOwnerId();
    const uint32_t callback = SCB_GetHandle("VGAPorts");
    const auto add = [&](uint16_t first, uint32_t count) {
        IOSpace_RegisterPortRangeSCB({.port = first,
                                      .name = "VGA",
                                      .owner = shared->ioOwner,
                                      .flags = IOSPACE_NO_VM_LOCK,
                                      .lock = lock},
                                     count, callback, nullptr);
    };
    add(kMonoPort, kMonoPorts);
    add(kFirstPort, kPorts);
}

}  // namespace

void VGARefresh() {
    // While stunned this notes the refresh and posts nothing; otherwise it clears an earlier note,
    // since the message covers that too.
    vgaUser.refreshMissed = vgaUser.isStunned;
    if (!vgaUser.isStunned) {
        MonitorAction_PostMsg(vgaUser.shared->channel, VGA_MESSAGE_REFRESH, nullptr, 0, false);
    }
}

bool VGA_PowerOn() {
    VGAShared* const shared = kSharedVGA.Get();
    const uint32_t region = PhysMem_CreateMMIORegion(
        kWindowPages, 0, "VGA", SCB_GetHandle("VGAMemRef"), SharedArea_GetRef(shared), nullptr);
    const int channel = Channel_Register("vgaChannel", sizeof(uint32_t));
    auto device = std::make_unique<VGA>("VGA", &kDeviceOps);
    // One check for the three things that can fail, made before vgaUser or the shared state is
    // touched. On failure the unique_ptr frees the device and its memory.
    if (region == kPhysMemNoRegion || channel < 0 || device->memory == nullptr) {
        Msg_AppendFormatted("@&!*@*@(msg.vga.powerOnFailed)Failed to initialize VGA device.\n");
        Msg_Post(MsgSeverity::Error);
        return false;
    }
    vgaUser.shared = shared;
    vgaUser.memory = device->memory.get();
    PageIn_ForWriting(vgaUser.memory, kVGAMemoryBytes);
    memset(vgaUser.memory, 0, kVGAMemoryBytes);
    OvhdMem_AllocPages(OvhdUser_VGA, kVGAMemoryPages);
    for (uint64_t page = 0; page < kVGAMemoryPages; page++) {
        // A page's number is its address without the low kPageShift bits, and the pages follow one
        // another: if the first is 0x500, page 3 is 0x503.
        shared->memoryMPNs[page] =
            (reinterpret_cast<uintptr_t>(vgaUser.memory) >> kPageShift) + page;
    }
    shared->registers = shared->shown = kPowerOnRegisters;
    shared->region = region;
    shared->channel = channel;
    shared->blinkEnabled = IsBlinkEnabled();
    // Converted once to ticks of the pseudo-TSC, the unit in which the period is kept.
    shared->blinkPeriod = RateConv_Convert(ptscInfo.msToTicks, kBlinkPhaseMs);
    MX_InitLock(&shared->userLock, kUserLockRank);
    // Set after the registers, region, channel and userLock, so whoever finds it set finds those
    // filled in.
    shared->ready = 1;

    // Needed before RegisterPorts, which passes this lock on for both port ranges.
    device->lock = MX_CreateBoundRecLock(&shared->lock, kLockRank);
    device->checkpointOps = &kCheckpointOps;
    RegisterPorts(shared, device->lock);
    PhysMem_MapRegion(region, kWindowAddress >> kPageShift, PHYSMEM_PRIORITY_DEVICE);
    VGAScreenPowerOn();
    // Gives up ownership to the device list. From here on the memory is reached through vgaUser.
    Device_Register(device.release());
    return true;
}
