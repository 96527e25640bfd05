// The adapter's power cycle, its reset, and what its registers have the process do.
#include <array>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/screen/svgaCursor.h"
#include "devices/svga/screen/svgaGFB.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/screen/svgaUpdate.h"
#include "devices/svga/screen/svgaVideo.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaCapabilities.h"
#include "devices/svga/svgaCheckpoint.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaInt.h"
#include "devices/svga/svgaPci.h"
#include "devices/svga/svgaThread.h"
#include "devices/vga/vga.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/channel.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "devices/svga/svga_qev"

SVGAUser svgaUser;

namespace {

constexpr uint32_t kLockRank = 300;
constexpr uint32_t kThreadCallRank = 1258;
// Ranks rise in the order in which locks are taken: the device's lock (300), then the shadow lock
// (1279), the user lock (1280) and the leaf locks (1290), of which regBusyLock is taken with the
// user lock held.
constexpr uint32_t kUserShadowLockRank = 1279;
constexpr uint32_t kUserLockRank = 1280;
constexpr uint32_t kLeafLockRank = 1290;
constexpr uint32_t kSemaphoreRank = 1310;

constexpr uint16_t kNoVBEWindow = 0xFFFF;
constexpr SVGAGMRFB kDefaultGMRFB = {
    .ptr = {}, .bytesPerLine = 0, .bitsPerPixel = 32, .colorDepth = 24, .reserved = 0};

// ---- Writes to registers -----------------------------------------------------------------------

// The pitch that the guest has asked for; 0: any.
uint32_t GetWantedPitch(const SVGAShared& svga) {
    // The register wins over the word in the FIFO, but only if the capability is there and the
    // value isn't 0.
    if (const uint32_t pitch = svga.Get(SVGA_REG_PITCHLOCK);
        svga.Has(SVGA_CAP_PITCHLOCK) && pitch != 0) {
        return pitch;
    }
    // The word exists only if the command area starts behind it. SVGA_FIFO_MIN is in bytes, hence
    // the factor; with a smaller minimum, that place holds commands.
    const bool hasWord = svgaUser.fifoExtended &&
                         svgaUser.fifo[SVGA_FIFO_MIN] > SVGA_FIFO_PITCHLOCK * sizeof(uint32_t);
    return hasWord ? svgaUser.fifo[SVGA_FIFO_PITCHLOCK].load() : 0;
}

void WriteMode(uint32_t number, uint32_t value) {
    // Numbers out of range are ignored before they are used as a register.
    if (number >= SVGA_REG_COUNT) {
        return;
    }
    SVGAShared* const svga = svgaUser.shared;
    const auto changed = static_cast<SVGARegister>(number);
    const uint32_t old = svga->Get(changed);
    // Stored before it is applied, so that SVGAMode_Apply and GetWantedPitch see the new value,
    // even if the register written is the pitch lock itself. If the mode is refused, the old value
    // goes back.
    svga->Set(changed, value);
    if (!SVGAMode_Apply(GetWantedPitch(*svga))) {
        svga->Set(changed, old);
    }
}

void ChangeTopology(bool isLate) {
    SVGAShared* const svga = svgaUser.shared;
    const std::vector<SVGAScreen*> screens = SVGAScreen_GetAll();
    // A late change is ignored once the guest has a table of screen targets or its first screen is
    // not a legacy one. With no screens and no table it still goes through.
    if (isLate &&
        (SVGA3d_HasScreenTargetTable() || (!screens.empty() && !screens.front()->IsLegacy()))) {
        return;
    }
    GUEST_LOG("Guest display topology changed: numDisplays %d\n", svga->numGuestDisplays);
    // Noted even while the adapter is disabled; only the rebuilding depends on its being enabled.
    svga->topologyPresent = 1;
    if (svga->IsEnabled()) {
        SVGAScreen_RebuildLegacy();
    }
}

void WriteEnable(uint32_t value) {
    svgaUser.shared->Set(SVGA_REG_ENABLE, value);
    SVGAUpdate_FlushAll();
    // Without a hand-over that was still to come, or if the VGA is to be seen after all.
    if (!VGA_ArmHandOver(value == 0) || (value & SVGA_ENABLE_HIDE) != 0) {
        SVGA_SetDisplayMode(value);
    } else if (value != 0) {
        // With the hand-over armed, the switch between VGA and SVGA is left to it. Enabling builds
        // the legacy screens now; disabling does nothing more here.
        SVGAScreen_RebuildLegacy();
    }
}

// ---- Messages of the monitor -------------------------------------------------------------------

void LogBios(SVGABiosEvent event, uint16_t value) {
    // The registers of a VBE call come one per message and are gathered here until the sixth,
    // which writes the line and starts over. The user lock, held by SVGAChannelDispatch, guards
    // both variables.
    static std::array<uint16_t, 6> registers;
    static size_t numRegisters = 0;
    switch (event) {
        case SVGA_BIOS_REGISTER:
            registers[numRegisters++] = value;
            if (numRegisters == registers.size()) {
                numRegisters = 0;
                GUEST_LOG("VBE call 0x%04x bx 0x%04x cx 0x%04x dx 0x%04x es 0x%04x di 0x%04x\n",
                          registers[0], registers[1], registers[2], registers[3], registers[4],
                          registers[5]);
            }
            return;
        case SVGA_BIOS_RESULT:
            GUEST_LOG("VBE call result 0x%04x\n", value);
            return;
        case SVGA_BIOS_UNKNOWN_FUNCTION:
            GUEST_LOG("Unknown int 10h func 0x%04x\n", value);
            return;
        case SVGA_BIOS_CLEAR:
            if (svgaUser.shared->vgaOnly == 0) {
                // Bounded by the size of the mapping as well as by the register, so the clearing
                // stays within the frame buffer.
                memset(svgaUser.frameBuffer, 0,
                       std::min(svgaUser.shared->Get(SVGA_REG_FB_SIZE), svgaUser.frameBufferBytes));
            }
            return;
        case SVGA_BIOS_DAC_WIDTH:
            // Has no handling of its own and is logged as unknown below.
            break;
    }
    GUEST_LOG("VBE unknown request 0x%04x 0x%04x\n", event, value);
}

void SVGAChannelDispatch(UserCallBlock* block) {
    // A copy, so that the type checked is the type acted upon, whatever happens to the block.
    const SVGAMessage message = *block->As<SVGAMessage>();
    SVGAShared* const svga = svgaUser.shared;
    // Handled apart because it takes the device's lock, whose rank is below that of the user lock
    // and which therefore can't be taken after it.
    if (message.type == SVGA_MESSAGE_RESET_PCI) {
        const RecLockScope lock(svgaUser.lock);
        return SVGAPci_Reset();
    }
    const SVGAUserLockScope lock;
    switch (message.type) {
        case SVGA_MESSAGE_BIOS:
            return LogBios(message.bios.event, message.bios.value);
        case SVGA_MESSAGE_DEFINE_GMR:
            return SVGAGMR_DefineFromDescriptor(svga->Get(SVGA_REG_GMR_ID),
                                                svga->Get(SVGA_REG_GMR_DESCRIPTOR));
        case SVGA_MESSAGE_GET_DEVCAP:
            // The guest reads the answer from the same register that takes the index.
            return svga->Set(SVGA_REG_DEV_CAP, SVGA3d_GetDevCap(message.index));
        case SVGA_MESSAGE_RELEASE_GMRS:
            return SVGAGMR_ReleaseAll();
        case SVGA_MESSAGE_RESET_PCI:
            // Has returned above already, so coming here is an error like an unlisted type.
            break;
    }
    NOT_REACHED();
}
USER_CALL(USERCALL_SVGA, UserCallVMLock::Free, SVGAChannelDispatch);

// ---- Reset -------------------------------------------------------------------------------------

// The monitor has the thread switch the adapter off, and then asks for the rest.
void SVGAReset(Device*) {
    MonitorAction_PostMsg(svgaUser.shared->channel, SVGA_MESSAGE_RESET, nullptr, 0, false);
}

// ---- Power-off ---------------------------------------------------------------------------------

void SVGAPowerOff(Device* device) {
    SVGAShared* const svga = svgaUser.shared;
    // First of all: the thread uses everything that is freed below and holds the GL lock, which
    // this function needs next.
    SVGAThread_Destroy();
    SVGAPci_Free();  // the memories are shown no more
    {
        // The GL lock comes before the user lock, as everywhere in this file.
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        SVGACursor_Undefine();
        SVGAVideo_FreeAll();
        SVGAScreen_PowerOff();
        SVGA3d_Exit();
        SVGAUpdate_Exit();
        SVGAFifo_Free();
        SVGAGMR_PowerOff();
        SVGAGFB_Free();
    }
    SVGACheckpoint_Exit();
    SVGAConfig_Unfreeze();
    // The events and locks go only after the scopes above have released them and the thread, which
    // sleeps on one of them, is gone.
    MX_DestroyEvent(&svga->semaphore);
    MX_DestroyEvent(&svga->threadCallSem);
    for (MXLock* lock :
         {&svga->commandBufferLock, &svga->regBusyLock, &svga->userShadowLock, &svga->userLock}) {
        MX_DestroyLock(lock);
    }
    // From here on SVGA_IsPresent is false, and the calls that test this pointer do nothing.
    svgaUser.shared = nullptr;
    Device_DefaultPowerOffWithLock(device);
}

// ---- Power-on ----------------------------------------------------------------------------------

constexpr DeviceOps kDeviceOps = {.powerOff = SVGAPowerOff, .reset = SVGAReset};

void InitShared(SVGAShared* svga) {
    const int channel = Channel_Register("SVGA", 12);
    VERIFY(channel >= 0);
    svga->channel = static_cast<uint16_t>(channel);
    // No regions yet: CreateRegions makes them later, and with vgaOnly they stay as they are here.
    svga->fbRegion = svga->memRegion = kPhysMemNoRegion;
    svga->vbeWindowOffset = svga->vbeWindowOffset2 = kNoVBEWindow;
    for (uint16_t i = 0; i < kSVGAMaxDisplays; i++) {
        svga->displays[i].id = i;
    }
    // While a checkpoint is being restored the adapter starts paused, and the thread runs no
    // commands.
    svga->paused = Checkpoint_IsRestoring();
    // Makes the first SVGA_RendererChanged count as a change.
    svga->rendererChanged = 1;

    MX_InitLock(&svga->userLock, kUserLockRank);
    MX_InitLock(&svga->userShadowLock, kUserShadowLockRank);
    MX_InitLock(&svga->commandBufferLock, kLeafLockRank);
    MX_InitLock(&svga->regBusyLock, kLeafLockRank);
    MX_InitEvent(&svga->semaphore, kSemaphoreRank);
    MX_InitEvent(&svga->threadCallSem, kThreadCallRank);
}

// In this order: each step uses what those before it have found out.
void InitParts() {
    {
        // This scope ends before the next one starts because the GL lock, which SVGA3d_Init needs,
        // has to be taken before the user lock.
        const SVGAUserLockScope lock;
        SVGAConfig_Read();
        SVGAScreen_Reset();
        SVGAGFB_Init();
        SVGACaps();
        SVGACaps_SetDevel();
        SVGAConfig_SizeMemory();
        // The size is known only after SVGAConfig_SizeMemory; CreateRegions later derives the
        // number of FIFO pages from this register.
        svgaUser.shared->Set(SVGA_REG_MEM_SIZE, SVGAFifo_GetMemSize());
        SVGAGMR_Init();
        SVGAFence_Init();
        SVGAUpdate_Init();
        SVGAFifo_Init();
        SVGACursor_Init();
        SVGAVideo_Init();
    }
    const MKSGLLockScope glLock;
    const SVGAUserLockScope lock;
    const MKSLockScope mksLock;
    // From here to SVGAConfig_Unfreeze in SVGAPowerOff the configuration stays as the steps above
    // have left it.
    SVGAConfig_Freeze();
    SVGA3d_Init();
}

bool SVGA_PowerOn(const std::string&, int, Device** result) {
    svgaUser.gmrFB = kDefaultGMRFB;
    // Comes before anything of the adapter is set up, so a failure leaves nothing to undo here.
    if (!VGA_PowerOn()) {
        return false;
    }
    *kSharedSVGAPresent.Get() = 1;
    SVGAShared* const svga = kSharedSVGA.Get();
    // Set before the parts are initialised, since they and the user lock reach the shared state
    // through this pointer.
    svgaUser.shared = svga;
    InitShared(svga);
    // Gives PhysMem the means to take and release the user lock itself, with its rank for the
    // order of locks.
    PhysMemRegisterLockOps([](void*) { SVGA_SVGAUserLock(); }, [](void*) { SVGA_SVGAUserUnlock(); },
                           nullptr, kUserLockRank);

    auto device = std::make_unique<Device>("SVGA", &kDeviceOps);
    // One lock, reached both through the device and through svgaUser.
    device->lock = svgaUser.lock = MX_CreateBoundRecLock(&svga->lock, kLockRank);
    VERIFY(device->lock != nullptr);
    device->checkpointOps = &svgaCheckpointOps;
    // Only a plain pointer: ownership passes to the caller through `result` below.
    svgaUser.device = device.get();

    // Has to come before the parts and the thread's start, which stores its id in the object made
    // here.
    SVGAThread_Create();
    SVGACheckpoint_Init();
    InitParts();
    {
        const RecLockScope lock(svgaUser.lock);
        SVGAPci_Create();
    }
    SVGACaps_RegisterBackdoor();
    Device_Register(device.get());
    *result = device.release();
    svga->activity = 1;
    // Last, when everything that the thread uses exists. It then waits in its main function until
    // the machine has started.
    SVGAThread_Start();
    return true;
}

// Creates the regions that the guest sees. Main memory has its region by now.
bool CreateRegions(SVGAShared* svga) {
    const uint32_t fifoPages = svga->Get(SVGA_REG_MEM_SIZE) / kPageSize;
    // The reservation is made even when there is only the VGA and no regions follow.
    OvhdMem_SetPagesReserved(OvhdUser_SVGAMEM, fifoPages);
    if (svga->vgaOnly != 0) {
        return true;
    }
    svga->fbRegion = PhysMem_CreateMemRegion(svga->Get(SVGA_REG_VRAM_SIZE) / kPageSize, 0, "SVGAFB",
                                             svgaUser.frameBuffer, OvhdUser_SVGAFB);
    svga->memRegion =
        PhysMem_CreateMemRegion(fifoPages, 0, "SVGAMEM", svgaUser.fifo, OvhdUser_SVGAMEM);
    // Both regions are needed; if either is missing, the power-on fails.
    return svga->fbRegion != kPhysMemNoRegion && svga->memRegion != kPhysMemNoRegion;
}

bool SVGALate() {
    SVGAShared* const svga = svgaUser.shared;
    // Without the adapter there is nothing to do, which counts as success.
    if (svga == nullptr) {
        return true;
    }
    {
        const RecLockScope vmLock(theCurrentVM->vmLock);
        const SVGAUserLockScope lock;
        // The thread can't act on this before the scope ends, as serving it takes the user lock.
        SVGAThread_PostRequest(svga, SVGA_REQUEST_DISPATCH);
        if (!CreateRegions(svga)) {
            return false;
        }
        // DX builds on guest-backed objects, so this combination of capabilities can't be run and
        // stops the machine at once.
        if (svga->Has(SVGA_CAP_DX) && !svga->Has(SVGA_CAP_GBOBJECTS)) {
            Panic("SVGA: Invalid Capabilities Configuration: DX cap set without GBObjects\n");
        }
        // Picks one of two sets of limits: those of screen targets when guest-backed objects are
        // in use and the configuration allows it, else those of the legacy display, with the
        // VRAM's size as the bound for memory.
        const bool targets = svgaUser.gbObjects && svgaConfig.guestBackedPrimaryAware;
        const MKSLockScope mksLock;
        MKS_NotifySVGALimits(
            {.maxWidth = svga->Get(targets ? SVGA_REG_SCREENTARGET_MAX_WIDTH : SVGA_REG_MAX_WIDTH),
             .maxHeight =
                 svga->Get(targets ? SVGA_REG_SCREENTARGET_MAX_HEIGHT : SVGA_REG_MAX_HEIGHT),
             .numDisplays = svga->Get(SVGA_REG_NUM_DISPLAYS),
             .maxBoundingBoxMem =
                 svga->Get(targets ? SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM : SVGA_REG_VRAM_SIZE)});
    }
    {
        // In a scope of its own, after the user lock has been released, because this lock has the
        // lower rank.
        const RecLockScope lock(svgaUser.lock);
        SVGAPci_LatePowerOn();
    }
    Log("SVGA: SVGA_REG_MEMORY_SIZE=%d\n", svga->Get(SVGA_REG_MEMORY_SIZE));
    Log("SVGA: SVGA_REG_VRAM_SIZE=%d\n", svga->Get(SVGA_REG_VRAM_SIZE));
    return true;
}

}  // namespace

ADAPTER_CLASS_FUNCTIONS(svga, nullptr, SVGA_PowerOn, nullptr);
POWERON_ROW(161, "SVGALate", SVGALate, nullptr);

bool SVGA_IsPresent() { return svgaUser.shared != nullptr; }

// ---- Locks -------------------------------------------------------------------------------------

void SVGA_SVGAUserLock() {
    SVGAShared* const svga = svgaUser.shared;
    // The shadow lock is a waiting room: only its holder competes for the user lock, and it stays
    // inside until it has got it. A thread that releases the user lock and wants it back at once
    // must queue here behind whoever is waiting, so the adapter's thread, which takes it again on
    // every pass, can't starve the others.
    MX_Lock(&svga->userShadowLock);
    MX_Lock(&svga->userLock);
    MX_Unlock(&svga->userShadowLock);
}

void SVGA_SVGAUserUnlock() { MX_Unlock(&svgaUser.shared->userLock); }

// ---- For the thread ----------------------------------------------------------------------------

void SVGAServeCall() {
    SVGAShared* const svga = svgaUser.shared;
    switch (svga->call.kind.load()) {
        case SVGA_CALL_TOPOLOGY:
            ChangeTopology(svga->call.argument == SVGA_TOPOLOGY_LATE);
            break;
        case SVGA_CALL_ENABLE:
            WriteEnable(svga->call.argument);
            break;
        case SVGA_CALL_CONFIG_DONE:
            // Only the low 8 bits count: 0x100 arrives as 0.
            SVGAFifo_ConfigDone(static_cast<uint8_t>(svga->Get(SVGA_REG_CONFIG_DONE)));
            break;
        case SVGA_CALL_REGISTER:
            WriteMode(svga->call.argument, svga->call.value);
            break;
    }
    // Cleared after the work and before the signal, so a caller who wakes finds the call finished.
    // A kind that matches no case is cleared and signalled as well, so nobody is left waiting for
    // it.
    svga->call.kind = 0;
    MX_SignalEvent(&svga->threadCallSem);
}

void SVGA_SetDisplayMode(uint32_t enable) {
    // The VGA is seen both when the adapter is off and when it is on but hidden.
    const bool showsVGA = enable == 0 || (enable & SVGA_ENABLE_HIDE) != 0;
    if (enable == 0) {
        GUEST_LOG("SVGA disabling SVGA\n");
        SVGACursor_Undefine();  // the VGA has no pointer
    } else {
        GUEST_LOG("SVGA %s SVGA\n", showsVGA ? "hiding" : "enabling");
    }
    // The picture that goes does so first: both may be on the same screen.
    if (showsVGA) {
        SVGAScreen_RebuildLegacy();
    }
    VGA_SetSVGAActive(!showsVGA);
    if (!showsVGA) {
        SVGAScreen_RebuildLegacy();
    }
}

void SVGA_RaiseIrq(uint32_t flags) {
    SVGAShared* const svga = svgaUser.shared;
    // fetch_or returns the flags from before, so the test is true only if at least one is new.
    // With flags 0b11 and old status 0b01, 0b10 is new and a message goes out; with old status
    // 0b11 nothing is posted, as those are pending already.
    if ((flags & ~svga->irqStatus.fetch_or(flags)) != 0) {
        MonitorAction_PostMsg(svga->channel, SVGA_MESSAGE_IRQ, nullptr, 0, false);
    }
}

// ---- Calls from below --------------------------------------------------------------------------

void SVGA_PrepareFrame() {
    SVGAShared* const svga = svgaUser.shared;
    if (svga == nullptr) {
        return;
    }
    {
        // Released before the message below is posted.
        const SVGAUserLockScope lock;
        SVGAUpdate_FlushUpdates();
    }
    // Only the change from 0 to 1 posts the message, so a run of frames asks for traces once,
    // until SVGA_SkipFrame sets it back.
    if (svga->watched.exchange(1) == 0) {
        MonitorAction_PostMsg(svga->channel, SVGA_MESSAGE_TRACES, nullptr, 0, false);
    }
}

void SVGA_SkipFrame() {
    if (svgaUser.shared != nullptr) {
        svgaUser.shared->watched = 0;
    }
}

void SVGA_NoteInput() {
    if (SVGAShared* const svga = svgaUser.shared; svga != nullptr) {
        svga->hasNewInput = 1;
    }
}

void SVGA_BeforeRendererChange() {
    if (svgaUser.shared != nullptr) {
        const SVGAUserLockScope lock;
        // Reads and resets the mark that SVGA_LostRenderer has set. The pictures that went with
        // the lost renderer are forgotten first, so that the saving below doesn't try to fetch
        // them.
        if (std::exchange(svgaUser.isRendererLost, false)) {
            SVGAScreen_ForgetPictures();
        }
        SVGA3d_BeforeRendererChange();
        SVGAVideo_FreeAll();
        SVGAScreen_SaveForRendererChange();
    }
}

void SVGA_RendererChanged() {
    SVGAShared* const svga = svgaUser.shared;
    if (svga == nullptr) {
        return;
    }
    // The exchange comes first, so the flag is used up by this call even if no message follows
    // because the adapter is paused or its thread isn't running.
    if (svga->rendererChanged.exchange(0) != 0 && svga->paused == 0 && SVGA_IsThreadRunning()) {
        MonitorAction_PostMsg(svga->channel, SVGA_MESSAGE_RENDERER, nullptr, 0, false);
    }
    const SVGAUserLockScope lock;
    SVGAScreen_BackendSwitch();
    SVGAVideo_FlushAll();
    // The commands' dispatch is built anew for the renderer that is now in place; the thread does
    // so once this lock is released.
    SVGAThread_PostRequest(svga, SVGA_REQUEST_DISPATCH);
}

void SVGA_LostRenderer() {
    if (svgaUser.shared != nullptr) {
        // Has the next SVGA_RendererChanged treat the renderer as a new one.
        svgaUser.shared->rendererChanged = 1;
        const SVGAUserLockScope lock;
        svgaUser.isRendererLost = true;
        SVGA3d_RendererLost();
    }
}

// False while SVGA_ConsumeCommands is running commands, so that the renderer isn't changed
// underneath them.
bool SVGA_RendererActionsMayRun() { return !svgaUser.inConsumer; }
