/*
 * Saves and restores the adapter with one set of functions for both directions: a Checkpoint_ call
 * writes the value out or replaces it, and Checkpoint_IsSaving tells the cases apart. Move starts
 * with the registers, since on a restore they give the sizes of the memory, the display mode and
 * which later items exist, and are checked before anything is allocated. It runs under the GL lock
 * and the user lock. Around that, the adapter's work is halted and resumed by a handshake:
 * SVGACheckpoint_BeginSync marks a sync as due, SVGACheckpoint_Sync is tried until the conditions
 * hold, and a semaphore then releases SVGA_CheckpointSyncWait.
 */
#include "devices/svga/svgaCheckpoint.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <vector>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dCheckpoint.h"
#include "devices/svga/screen/svgaCursor.h"
#include "devices/svga/screen/svgaGFB.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/screen/svgaScreenCheck.h"
#include "devices/svga/screen/svgaVideo.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaCapabilities.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaPci.h"
#include "devices/svga/svgaThread.h"
#include "devices/vga/vga.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/page.h"
#include "lib/raster/rasterConv.h"
#include "lib/user/msg.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/main/mksLocks.h"
#include "mks/swb/renderMain.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"

namespace {

constexpr uint32_t kLockRank = 1258;
// The larger of the two sizes that SVGAFifo_GetMemSize gives, so no FIFO made by this build is
// refused.
constexpr uint32_t kMaxFifoBytes = 0x200000;
constexpr uint32_t kMaxVRAMBytes = 0x8000000;
constexpr uint32_t kMinVRAMBytes = 640 * 480 * 4;
// Mind the units: the graphics memory is in KB, so that 0x8000 is 32 MB and 0x200000 is 2 GB,
// while the limit for a MOB is in bytes, 4 MB.
constexpr uint32_t kMinGraphicsMemoryKB = 0x8000;
constexpr uint32_t kMinMobBytes = 0x400000;
constexpr uint32_t kMaxGraphicsMemoryKB = 0x200000;
constexpr uint32_t kMaxGraphicsMemoryKB3GB = 0x300000;

// Raised once for each sync that has been carried out, and taken once by each wait, so requests
// and waits have to come in pairs.
std::unique_ptr<MXUserSemaphore> syncDone;
std::atomic<bool> isSyncDue = false;
uint64_t syncBeginNs;

SVGAShared* Shared() { return svgaUser.shared; }

// ---- Registers ---------------------------------------------------------------------------------

bool MoveUint32(CheckpointState* state, CheckpointItem item, std::atomic<uint32_t>* value) {
    uint32_t copy = *value;
    const bool moved = Checkpoint_Uint32(state, item, &copy);
    *value = copy;
    return moved;
}

template <typename Value>
bool MoveFlag(CheckpointState* state, const char* name, Value* value) {
    // The fields are integers that serve as flags. They travel as a bool, so any value other than
    // 0 comes out as 1.
    bool copy = *value != 0;
    const bool moved = Checkpoint_Bool(state, name, &copy);
    *value = copy;
    return moved;
}

void MoveRegisters(CheckpointState* state) {
    SVGAShared* const svga = Shared();
    Checkpoint_Uint32(state, "regIndex", &svga->index);
    for (uint32_t i = 0; i < SVGA_REG_COUNT; i++) {
        const auto number = static_cast<SVGARegister>(i);
        uint32_t value = svga->Get(number);
        // A machine with only the VGA saves made-up registers, a depth of 24 and 32 bits per pixel
        // with 0 elsewhere. When it is restored, the stored values are read to keep the sequence
        // of items but never reach the registers.
        if (svga->vgaOnly != 0) {
            value = number == SVGA_REG_DEPTH ? 24 : number == SVGA_REG_BITS_PER_PIXEL ? 32 : 0;
        }
        Checkpoint_Uint32(state, {"reg", i}, &value);
        if (svga->vgaOnly == 0) {
            svga->Set(number, value);
        }
    }
}

void MovePalette(CheckpointState* state) {
    SVGAShared* const svga = Shared();
    std::array<uint32_t, 256> colors;
    std::ranges::copy(svga->palette, colors.begin());
    // There are two formats: one block of 256 words, 1024 bytes, or 768 single items, one for each
    // component of each colour. The hardware version's setting chooses, except that an operation
    // on changed groups takes the block regardless.
    const bool asBlock = HWVersionQEV_ConfigGetBool("svga.checkpointPaletteBlock") ||
                         Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS;
    if (asBlock) {
        Checkpoint_Block(state, "paletteBlock", colors.data(), sizeof colors);
    }
    for (uint32_t i = 0; i < colors.size(); i++) {
        if (asBlock) {
            svga->palette[i] = colors[i];
            continue;
        }
        for (uint32_t component = 0; component < 3; component++) {
            // A component is a byte but is stored as 16 bits; the cast drops the upper half on the
            // way back.
            uint16_t value = SVGA_GetPaletteByte(svga, i, component);
            Checkpoint_Uint16(state, {"colormap", i, component}, &value);
            SVGA_SetPaletteByte(svga, i, component, static_cast<uint8_t>(value));
        }
    }
    // The colours were written straight into the shared palette, so the thread has to be told to
    // take them up.
    if (!Checkpoint_IsSaving()) {
        SVGAThread_PostRequest(svga, SVGA_REQUEST_PALETTE);
    }
}

void MoveVBE(CheckpointState* state) {
    SVGAShared* const svga = Shared();
    // Holds the place of an item in the format: saved as false, and ignored when read.
    bool unused = false;
    for (uint32_t i = 0; i < kSVGAScratchRegisters; i++) {
        MoveUint32(state, {"scratch", i}, &svga->scratch[i]);
    }
    Checkpoint_Uint32(state, "paletteBase", &svga->paletteBase);
    Checkpoint_Bool(state, "guestHasAPaletteClue", &unused);
    MoveFlag(state, "vbeStretchDAC", &svga->vbeStretchDAC);
    Checkpoint_Uint16(state, "vbeWindowOffset", &svga->vbeWindowOffset);
}

// ---- Checks of restored registers --------------------------------------------------------------

bool CheckGuestBacked(const SVGAShared& svga) {
    const uint32_t memoryKB = svga.Get(SVGA_REG_SUGGESTED_GBOBJECT_MEM_SIZE_KB);
    const uint32_t mobBytes = svga.Get(SVGA_REG_MOB_MAX_SIZE);
    // Compares the restored capability register with what SVGACaps settled at power-on. The two
    // kinds of adapter can't be exchanged afterwards, so the user is told which setting matches
    // the checkpoint.
    if (const bool had = svga.Has(SVGA_CAP_GBOBJECTS); had != svgaUser.gbObjects) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.svga.otherObjects)The virtual machine was saved with another kind of "
            "graphics adapter. It resumes with the line svga.enableGBObjects = \"%s\" in its "
            "configuration file.\n",
            had ? "TRUE" : "FALSE");
        return false;
    }
    if (!svgaUser.gbObjects) {
        return memoryKB == 0 && mobBytes == 0;
    }
    const uint32_t maxKB = HWVersionQEV_ConfigGetBool("svga.maxGraphicsMemory3GB")
                               ? kMaxGraphicsMemoryKB3GB
                               : kMaxGraphicsMemoryKB;
    const bool isFlexible = HWVersionQEV_ConfigGetBool("svga.flexibleGraphicsMemory");
    // Without flexible memory INT32_MAX drops out of the minimum below and only maxKB counts. With
    // it the configured size is the limit too: 262144 KB under a maximum of 2 GB allows 262144. An
    // absent line gives 0, which then admits only a stored size of 0.
    const auto sizedKB = static_cast<uint32_t>(
        isFlexible ? ConfigDB_GetInt32(0, "skelp.svga.graphicsMemoryKB") : INT32_MAX);
    return memoryKB <= std::min(maxKB, sizedKB) &&
           (!svga.Has(SVGA_CAP_3D) || memoryKB >= kMinGraphicsMemoryKB) &&
           mobBytes >= kMinMobBytes && mobBytes <= svgaConfig.mobMaxBytesSupported;
}

bool CheckMemory(const SVGAShared& svga) {
    const uint32_t fifoBytes = svga.Get(SVGA_REG_MEM_SIZE);
    const uint32_t vramBytes = svga.Get(SVGA_REG_VRAM_SIZE);
    const uint32_t width = svga.Get(SVGA_REG_MAX_WIDTH);
    const uint32_t height = svga.Get(SVGA_REG_MAX_HEIGHT);
    // These sizes come from the checkpoint and Restore allocates by them next, so a wrong one has
    // to be caught here.
    if (fifoBytes == 0 || fifoBytes > kMaxFifoBytes || fifoBytes % kPageSize != 0) {
        Log("SVGA invalid fifo size at restore time (fifoSize=%u)\n", fifoBytes);
        return false;
    }
    if (vramBytes > kMaxVRAMBytes || vramBytes % kPageSize != 0) {
        Log("SVGA invalid vram size at restore time (vramSize=%u)\n", vramBytes);
        return false;
    }
    if (svga.vgaOnly == 0 && vramBytes < kMinVRAMBytes) {
        return false;
    }
    // The largest mode has to fit the video memory at 4 bytes per pixel; 1920 by 1200 needs
    // 9,216,000 bytes. The product is made in 64 bits so that it can't wrap round and pass.
    if (width > kSVGAMaxScreenSize || height > kSVGAMaxScreenSize ||
        uint64_t{width} * height * 4 > vramBytes) {
        Log("SVGA invalid max width / max height at restore time (maxWidth=%u, maxHeight=%u, "
            "vramSize=%u)\n",
            width, height, vramBytes);
        return false;
    }
    // At this point maxPrimaryBytes is still the limit from power-on. Restore replaces it by the
    // stored value once that has passed, so the two must stay in this order.
    const uint32_t primaryBytes =
        svgaUser.gbObjects ? svga.Get(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM) : vramBytes;
    return primaryBytes <= svgaUser.maxPrimaryBytes;
}

bool CheckRegisters() {
    const SVGAShared& svga = *Shared();
    // Nothing to check: MoveRegisters has left this machine's registers as they were.
    if (svga.vgaOnly != 0) {
        return true;
    }
    if (const uint32_t blank = svga.Get(SVGA_REG_BLANK_SCREEN_TARGETS); blank > 1) {
        Log("Invalid value for SVGA_REG_BLANK_SCREEN_TARGETS (value=%u)\n", blank);
        return false;
    }
    // CheckGuestBacked goes first because it makes sure that gbObjects agrees with the restored
    // registers, and CheckMemory chooses the register for the primary's size by that flag.
    return CheckGuestBacked(svga) &&
           svga.Get(SVGA_REG_SCREENTARGET_MAX_WIDTH) <= kSVGAMaxScreenSize &&
           svga.Get(SVGA_REG_SCREENTARGET_MAX_HEIGHT) <= kSVGAMaxScreenSize && CheckMemory(svga);
}

void LogDriver(const SVGAShared& svga) {
    constexpr uint32_t kWDDM = 1;
    const uint32_t id = svga.Get(SVGA_REG_GUEST_DRIVER_ID);
    const uint32_t version1 = svga.Get(SVGA_REG_GUEST_DRIVER_VERSION1);
    const uint32_t version2 = svga.Get(SVGA_REG_GUEST_DRIVER_VERSION2);
    const uint32_t version3 = svga.Get(SVGA_REG_GUEST_DRIVER_VERSION3);
    // For this driver two of the words hold two numbers each, the upper half first: a version2 of
    // 0x00080011 is logged as 8.17. Other drivers' words are logged whole.
    if (id == kWDDM) {
        Log("SVGA: Guest reported SVGA WDDM driver version: %d.%02d.%02d.%04d Build Number: "
            "%05d\n",
            version2 >> 16, version2 & 0xFFFF, version3 >> 16, version3 & 0xFFFF, version1);
    } else {
        Log("SVGA: Guest reported SVGA driver: (%d, %d, %d, %d)\n", id, version1, version2,
            version3);
    }
    SVGACaps_LogDevel();
}

// ---- The picture -------------------------------------------------------------------------------

bool RestoreMode() {
    SVGAShared& svga = *Shared();
    const uint32_t enable = svga.Get(SVGA_REG_ENABLE);
    // With ENABLE at 0, or with SVGA_ENABLE_HIDE set, the picture is the VGA's.
    VGA_SetSVGAActive(enable != 0 && (enable & SVGA_ENABLE_HIDE) == 0);
    if (SVGAMode_Apply(svga.Get(SVGA_REG_BYTES_PER_LINE))) {
        return true;
    }
    if (enable == 0) {
        // The guest could switch on what nobody has checked.
        svga.Set(SVGA_REG_WIDTH, 0);
        svga.Set(SVGA_REG_HEIGHT, 0);
        return true;
    }
    // A refused SVGAMode_Apply changes nothing, so the registers still hold the stored mode for
    // this message. With the adapter switched on there is no picture to fall back on, and the
    // restore fails.
    Log("Invalid SVGA display mode registers in checkpoint. The stored mode is: %dx%dx%d (%d bits "
        "per pixel), %d bytes per line\n",
        svga.Get(SVGA_REG_WIDTH), svga.Get(SVGA_REG_HEIGHT), svga.Get(SVGA_REG_DEPTH),
        svga.Get(SVGA_REG_BITS_PER_PIXEL), svga.Get(SVGA_REG_BYTES_PER_LINE));
    return false;
}

int32_t MoveFrameBuffer(CheckpointState* state) {
    const bool isNeeded = Shared()->IsEnabled() && !SVGA3d_HasGart();
    if (!isNeeded) {
        return CHECKPOINT_DONE;  // a new frame buffer is black
    }
    // An operation on changed groups never carries the picture. Saving passes over it, but a
    // restore that needs it has to fail, as there is nothing to fill the frame buffer with.
    if (Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        return Checkpoint_BlockWithProgress(state, "fb", svgaUser.frameBuffer,
                                            svgaUser.frameBufferBytes, CheckpointAlignment::Page);
    }
    if (Checkpoint_IsSaving()) {
        return CHECKPOINT_DONE;
    }
    Warning("SVGA: Error restoring SVGA GFB\n");
    return CHECKPOINT_FAILED;
}

// ---- The rest ----------------------------------------------------------------------------------

void MoveInterrupt(CheckpointState* state) {
    SVGAShared* const svga = Shared();
    Checkpoint_Uint32(state, "vbeLatchedValue", &svga->vbeLatchedValue);
    // Cleared first, so that a latch from before the restore can't pass for a restored one.
    if (!Checkpoint_IsSaving()) {
        svga->ioLatchValid = 0;
    }
    Checkpoint_Uint8(state, "ioLatchValid", &svga->ioLatchValid);
    // The details exist in the checkpoint only if the latch is valid. The flag is moved before
    // them, so saving and restoring take the same branch.
    if (svga->ioLatchValid != 0) {
        MoveFlag(state, "ioLatchIsInput", &svga->ioLatchIsInput);
        Checkpoint_Uint16(state, "ioLatchReg", &svga->ioLatchRegister);
        Checkpoint_Uint32(state, "ioLatchValue", &svga->ioLatchValue);
    }
    MoveUint32(state, "irqState", &svga->irqStatus);
    if (svga->irqLine != kIntrNoLine) {
        Intr_CheckpointLine(state, svga->irqLine, "irqLevelState", &svga->irqLevel);
    }
}

bool MoveContext(CheckpointState* state, uint32_t number) {
    SVGACommandContext& context = Shared()->contexts[number];
    uint32_t enabled = context.enabled;
    Checkpoint_Uint32(state, {"cbContextEnable", number}, &enabled);
    Checkpoint_Uint32(state, {"cbQueuedCount", number}, &context.queued);
    context.enabled = static_cast<uint8_t>(enabled);
    // Has to come before the loop, which the restored count drives: more entries than the ring has
    // slots would overwrite each other.
    if (context.enabled > 1 || context.queued > kSVGAContextRing) {
        return false;
    }
    for (uint32_t i = 0; i < context.queued; i++) {
        // Entries are saved from the oldest on, not by slot. In a ring of 8 with readIndex 6 and 3
        // queued, slots 6, 7 and 0 are saved. A restore starts with a cleared context, so they
        // land in slots 0, 1 and 2 and writeIndex becomes 3.
        uint64_t& header = context.ring[(context.readIndex + i) % kSVGAContextRing];
        Checkpoint_Uint64(state, {"cbPA", number, i}, &header);
        // An entry is the guest-physical address of a header, which must be aligned to 64 bytes
        // and lie wholly in the machine's memory. One bad entry fails the whole checkpoint.
        if (header % 64 != 0 || !PhysMem_IsValidRange(header, 64)) {
            return false;
        }
    }
    context.writeIndex = (context.readIndex + context.queued) % kSVGAContextRing;
    return true;
}

bool MoveCommandBuffers(CheckpointState* state) {
    SVGAShared* const svga = Shared();
    if (!svga->Has(SVGA_CAP_COMMAND_BUFFERS)) {
        return true;
    }
    // The second queue is there only with its capability. A checkpoint may hold fewer contexts
    // than this machine has, but not more, and the ring's size must be the same.
    const uint32_t maxContexts = svga->Has(SVGA_CAP_HP_CMD_QUEUE) ? kSVGAContexts : 1;
    uint32_t count = maxContexts;
    uint32_t ringSize = kSVGAContextRing;
    Checkpoint_Uint32(state, "cbNumContext", &count);
    Checkpoint_Uint32(state, "cbQueueMax", &ringSize);
    if (count > maxContexts || ringSize != kSVGAContextRing) {
        return false;
    }
    const MXLockScope lock(&svga->commandBufferLock);
    // Sets the read indexes to 0, on which MoveContext relies, and leaves the contexts that the
    // checkpoint doesn't mention empty and disabled.
    if (!Checkpoint_IsSaving()) {
        memset(svga->contexts, 0, sizeof svga->contexts);
    }
    for (uint32_t i = 0; i < count; i++) {
        if (!MoveContext(state, i)) {
            return false;
        }
    }
    // A machine with a single context still keeps the enabled flag of the second equal to the
    // first's.
    if (!Checkpoint_IsSaving() && maxContexts == 1) {
        svga->contexts[1].enabled = svga->contexts[0].enabled;
    }
    // Called after the last change to the contexts and with their lock still held, so that it sees
    // them complete.
    SVGA_UpdateCmdBufPending(svga);
    return true;
}

void MoveGMRFB(CheckpointState* state) {
    SVGAGMRFB& gmrFB = svgaUser.gmrFB;
    Checkpoint_Block(state, "gmrFB", &gmrFB, sizeof gmrFB);
    // A format that can't be used doesn't fail the restore; it is replaced by 32 bits per pixel
    // with a depth of 24. The other fields keep their values.
    if (gmrFB.reserved != 0 ||
        !Raster_IsModeSupported(gmrFB.colorDepth, gmrFB.bitsPerPixel, false)) {
        gmrFB.bitsPerPixel = 32;
        gmrFB.colorDepth = 24;
        gmrFB.reserved = 0;
    }
}

// ---- Capabilities that another build has offered -----------------------------------------------

bool ReduceWord(const char* name, uint32_t supported, uint32_t* word) {
    // Returns true only if bits had to go. A word of 0x9 with 0x7 supported is logged, becomes 0x1
    // and gives true; a word of 0x5 is left alone and gives false.
    if ((*word & ~supported) == 0) {
        return false;
    }
    Warning("SVGA: Resuming checkpoint with unsupported %s (checkpoint=0x%08x, supported=0x%08x)\n",
            name, *word, supported);
    *word &= supported;
    return true;
}

bool ReduceRegister(const char* name, uint32_t supported, SVGARegister number) {
    uint32_t word = Shared()->Get(number);
    const bool isReduced = ReduceWord(name, supported, &word);
    Shared()->Set(number, word);
    return isReduced;
}

bool AskWhetherToContinue() {
    return MsgQuestion(
               kSVGACheckpointButtons, 0,
               "@&!*@*@(msg.svga.compatCheckFailed)This virtual machine's snapshot appears to be "
               "from a version of %s software with an incompatible virtual graphics device.\n\n"
               "This version is not supported, but restoring the VM might be possible. Select one "
               "of the following options:\n\n%s - Do not restore the virtual machine.\n\n%s - "
               "Attempt to restore the virtual machine despite the graphics device "
               "incompatibility. This might lead to serious problems such as a VM failure.\n",
               "Zorvan", "Cancel", "Continue") == kSVGACheckpointContinue;
}

bool ReconcileCapabilities() {
    // The results are joined with |= and not ||, so each word is reduced even after an earlier one
    // was, and the user gets one question for all of them.
    bool isReduced = ReduceRegister("caps register", kSVGACapabilities, SVGA_REG_CAPABILITIES);
    isReduced |= ReduceRegister("caps2 register", kSVGACapabilities2, SVGA_REG_CAP2);
    isReduced |= ReduceRegister("develCaps register", kSVGADevelCapabilities, SVGA_REG_DEVEL_CAP);
    if (svgaUser.fifoExtended) {
        isReduced |= ReduceWord("FIFO caps", kSVGAFifoCapabilities, &svgaUser.fifoCaps);
    }
    // The 3D part is reconciled only if nothing was taken away or the user chose to continue.
    return (!isReduced || AskWhetherToContinue()) && SVGA3dCheckpoint_Reconcile();
}

// ---- The group ---------------------------------------------------------------------------------

bool Restore() {
    const SVGAShared& svga = *Shared();
    if (!CheckRegisters()) {
        return false;
    }
    // Without guest-backed objects the register is 0, as CheckGuestBacked demands, so the
    // configured limit is kept.
    svgaConfig.mobMaxBytes =
        svgaUser.gbObjects ? svga.Get(SVGA_REG_MOB_MAX_SIZE) : svgaConfig.mobMaxBytes;
    svgaUser.maxPrimaryBytes = svgaUser.gbObjects ? svga.Get(SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM)
                                                  : svga.Get(SVGA_REG_VRAM_SIZE);
    SVGAGFB_Alloc();
    SVGAFifo_AllocMem();
    return true;
}

// The sequence is part of the format and of the logic: the later parts read registers that the
// first calls have restored, such as the capabilities that decide whether command buffers follow.
// New items need the same place in both directions.
int32_t Move(CheckpointState* state) {
    SVGAShared* const svga = Shared();
    const bool saving = Checkpoint_IsSaving();
    MoveRegisters(state);
    MovePalette(state);
    MoveVBE(state);
    if (!saving && !Restore()) {
        return CHECKPOINT_IO_ERROR;
    }
    LogDriver(*svga);
    const uint32_t width = svga->Get(SVGA_REG_WIDTH);
    const uint32_t height = svga->Get(SVGA_REG_HEIGHT);
    const uint32_t maxWidth = svga->Get(SVGA_REG_MAX_WIDTH);
    const uint32_t maxHeight = svga->Get(SVGA_REG_MAX_HEIGHT);
    // Tested on saving, too, so that no checkpoint is written that couldn't be resumed. A
    // switched-off adapter may hold any size here; RestoreMode deals with that.
    if (svga->IsEnabled() && (width > maxWidth || height > maxHeight)) {
        Log("SVGA invalid SVGA width and height.  width: (%d) height: (%d) max width: (%d) max "
            "height (%d)\n",
            width, height, maxWidth, maxHeight);
        return CHECKPOINT_IO_ERROR;
    }
    if (!saving && !RestoreMode()) {
        return CHECKPOINT_IO_ERROR;
    }
    if (!SVGA3dCheckpoint_Gart(state)) {
        return CHECKPOINT_IO_ERROR;
    }
    // Only results below CHECKPOINT_DONE end the work here, while the parts in the loop further
    // down must return exactly CHECKPOINT_DONE.
    if (const int32_t result = MoveFrameBuffer(state); result < CHECKPOINT_DONE) {
        return result;
    }
    if (!SVGAFifo_Checkpoint(state)) {
        return CHECKPOINT_IO_ERROR;
    }
    MoveInterrupt(state);
    for (const auto part : {SVGAGMR_Checkpoint, SVGA3d_Checkpoint, SVGAScreen_Checkpoint}) {
        if (const CheckpointResult result = part(state); result != CHECKPOINT_DONE) {
            return result;
        }
    }
    if (!MoveCommandBuffers(state) || !SVGAPci_Checkpoint(state)) {
        return CHECKPOINT_IO_ERROR;
    }
    SVGACursor_Checkpoint(state);
    MoveGMRFB(state);
    SVGAVideo_Checkpoint(state);
    if (Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        // The MKS lock ranks after the user lock, which is held already, so it may be taken here.
        // The state is set only if the item was really moved; otherwise the mouse keeps what it
        // has.
        const MKSLockScope lock;
        uint32_t mouse = MKSGamingMouse_GetGuestState();
        if (Checkpoint_Uint32(state, "gamingMouseState", &mouse) && !saving) {
            MKSGamingMouse_SetGuestState(mouse);
        }
    }
    // Comes last, because the FIFO's capabilities and the 3D state have to be there before they
    // can be compared, and the user should be asked only if everything else went well.
    return saving || ReconcileCapabilities() ? CHECKPOINT_DONE : CHECKPOINT_IO_ERROR;
}

int32_t SVGACheckpoint(CheckpointState* state, void*) {
    int32_t result;
    {
        // The GL lock is taken first, since the user lock ranks behind it. The inner block ends
        // before SVGAPci_Restored, which therefore runs without either.
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        result = Move(state);
    }
    if (result == CHECKPOINT_DONE) {
        // Cleared only on success: after a failed save the group still counts as changed and is
        // saved the next time.
        Shared()->activity = 0;
        if (!Checkpoint_IsSaving()) {
            SVGAPci_Restored();
        }
    }
    return result;
}

bool SVGACheckpointNeedsSaving(void*) {
    return Shared()->activity != 0 || Shared()->guestKick == 0;
}

// The destination of a migration reserves memory by what the source has stored.
int32_t SVGAMigratePreCheck(CheckpointState*, void*, MsgList*) {
    const auto bytes = static_cast<int64_t>(SVGA_GetCheckpointSize());
    // The setting is written if the size exceeds the frame buffer's plus 2 MB for the FIFO. One
    // that is there already is always brought up to date, even downwards, so that an earlier
    // migration's number doesn't stay.
    if (ConfigDB_GetInt64(0, "skelp.checkpointSVGASize") != 0 ||
        int64_t{SVGAGFB_GetCheckpointedSize()} + kMaxFifoBytes < bytes) {
        ConfigDB_SetInt64(bytes, "skelp.checkpointSVGASize");
    }
    return 1;
}

}  // namespace

const CheckpointGroupOps svgaCheckpointOps = {
    .checkpoint = SVGACheckpoint,
    .saveNeeded = SVGACheckpointNeedsSaving,
    .preCheck = SVGAMigratePreCheck,
};

uint64_t SVGA_GetCheckpointSize() {
    if (svgaUser.shared == nullptr || !Shared()->IsEnabled()) {
        return 0;
    }
    constexpr uint64_t kUnit = 0x10000;
    const SVGAUserLockScope lock;
    // Starting with one less than the unit and masking at the end rounds up to 64 KB: 0x8000000
    // bytes stay 0x8000000, and one byte more gives 0x8010000.
    uint64_t bytes = kUnit - 1;
    bytes += SVGA3d_HasGart() ? 0 : Shared()->Get(SVGA_REG_VRAM_SIZE);
    bytes += svgaUser.gbObjects ? 0 : SVGA3d_GetCheckpointSize() + SVGAScreen_PrimaryBytes();
    return bytes & -kUnit;
}

bool SVGA_NeedsCheckpointV12() {
    // Either feature is enough. The FIFO's word is worked out from the settings here, so the
    // answer doesn't depend on svgaUser.fifoCaps having been filled in.
    return svgaUser.shared != nullptr &&
           (Shared()->Has(SVGA_CAP_TRACES) || (SVGACaps_FIFO() & SVGA_FIFO_CAP_SCREEN_OBJECT) != 0);
}

// ---- Synchronisation ---------------------------------------------------------------------------

void SVGACheckpoint_Init() {
    syncDone.reset(MXUser_CreateSemaphore("SVGACheckpointSyncSignal", kLockRank));
    isSyncDue = false;
}

void SVGACheckpoint_Exit() { syncDone.reset(); }

void SVGA_CheckpointSyncRequest() {
    if (svgaUser.shared != nullptr) {
        SVGAThread_PostRequest(Shared(), SVGA_REQUEST_CHECKPOINT_SYNC);
    }
}

void SVGA_CheckpointSyncWait() {
    // The same test as in the request: without an adapter nothing was posted, and the wait would
    // never end.
    if (svgaUser.shared != nullptr) {
        MXUser_DownSemaphore(syncDone.get());
    }
}

void SVGACheckpoint_BeginSync() {
    isSyncDue = true;
    // From here CanStun counts its longest wait.
    syncBeginNs = Hostinfo_MonotonicTimeNS();
}
bool SVGACheckpoint_IsSyncDue() { return isSyncDue; }

namespace {

// Older adapters can't go on with a command buffer that was partly done. So that they can take the
// machine over, its end is awaited, if it comes soon.
bool CanStun() {
    constexpr uint64_t kLongestWaitNs = 3'000'000'000;
    // One reason is enough. After 3 seconds the stun goes ahead even in the middle of a command
    // buffer, so a long one can't hold up the machine for ever.
    return SVGAFifo_CanPause() || renderMainIn.is3DAway ||
           Hostinfo_MonotonicTimeNS() - syncBeginNs > kLongestWaitNs;
}

}  // namespace

void SVGACheckpoint_Sync() {
    const CheckpointMode mode = Checkpoint_GetMode();
    SVGAShared* const svga = Shared();
    // Leaving here keeps isSyncDue set, so a later call tries again. Requests already posted have
    // to be dealt with first, and the screens are asked only when all else is ready.
    if (!isSyncDue || svga->requests != 0 || (mode == CHECKPOINT_MODE_STUNNING && !CanStun()) ||
        !SVGAScreen_CheckpointWait(mode)) {
        return;
    }
    if (mode == CHECKPOINT_MODE_STUNNING) {
        SVGAFence_FlushForStun();
    } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        // Undoes the two steps at the end of a stun. It comes before the phases of the screens and
        // the 3D, so that they find the guest's memory regions unblocked.
        SVGAGMR_Unblock();
        svga->paused = 0;
        if (svga->rendererChanged == 0) {  // maybe meanwhile
            MonitorAction_PostMsg(svga->channel, SVGA_MESSAGE_RENDERER, nullptr, 0, false);
        }
    }
    SVGAScreen_CheckpointPhase(mode);
    SVGA3d_CheckpointPhase(mode);
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        SVGAVideo_FlushAll();
    }
    if (mode == CHECKPOINT_MODE_STUNNING) {
        // After the phases above, which may still need the regions. The adapter then stays paused
        // until a sync for restoring or continuing clears the flag.
        SVGAGMR_BlockForStun();
        svga->paused = 1;
    }
    // Cleared before the waiter is released; the other way round, a sync that it starts at once
    // could lose its mark here.
    isSyncDue = false;
    MXUser_UpSemaphore(syncDone.get());
}
