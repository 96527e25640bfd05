/*
 * Turns the guest's command FIFO on and off and says whether it holds work. The FIFO is mapped
 * memory that starts with registers; the guest's commands follow between the byte offsets MIN and
 * MAX. SVGAFifo_ConfigDone sets up or clears the registers from 4 on and then wakes the adapter's
 * thread. Whether they were set up is kept in svgaUser.fifoExtended, because in a FIFO with a low
 * MIN those words belong to the commands.
 */
#include "devices/svga/svgaFifo.h"

#include <algorithm>
#include <utility>

#include "devices/svga/svga3d.h"
#include "devices/svga/svgaCapabilities.h"
#include "devices/svga/svgaScreen.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "mks/input/mksGamingMouse.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/memory/mem.h"
#include "qev/main/memory/ovhdMem.h"

namespace {

constexpr uint32_t kWord = sizeof(uint32_t);
// A FIFO with at least this much room before its commands has the registers from 4 on.
constexpr uint32_t kExtendedMin = SVGA_FIFO_3D_CAPS_END * kWord;
constexpr uint32_t kUnused = 0xFFFFFFFF;
constexpr uint32_t kDead = 2;

// Takes a word's number, while MIN, MAX, NEXT_CMD and STOP hold byte offsets: divide those by
// kWord first. The memory must be mapped, which SVGAFifo_AllocMem doesn't do for a VGA-only
// adapter.
std::atomic<uint32_t>& Word(uint32_t number) { return svgaUser.fifo[number]; }
uint32_t Read(uint32_t number) { return Word(number).load(std::memory_order_relaxed); }

uint32_t MemWords() { return svgaUser.shared->Get(SVGA_REG_MEM_SIZE) / kWord; }

// ---- Registers ---------------------------------------------------------------------------------

void InitExtendedRegisters(uint32_t minBytes) {
    const uint32_t caps = svgaUser.fifoCaps;
    // Stops at MIN, where the commands begin, and at the last known register if MIN lies further
    // on.
    const uint32_t end =
        minBytes / kWord < SVGA_FIFO_REGISTERS ? minBytes / kWord : uint32_t{SVGA_FIFO_REGISTERS};
    for (uint32_t i = SVGA_FIFO_CAPABILITIES; i < end; i++) {
        Word(i) = 0;
    }
    // Has to follow the loop, which starts at this very register and would wipe it.
    Word(SVGA_FIFO_CAPABILITIES) = caps;
    if (!svgaUser.gbObjects) {
        const uint32_t version = SVGA3d_GetHWVersion();
        Word(SVGA_FIFO_3D_HWVERSION) = svgaUser.legacy3dHWVersion ? version : 0;
        Word(SVGA_FIFO_3D_HWVERSION_REVISED) = version;
    }
    Word(SVGA_FIFO_RESERVED) = kUnused;
    if ((caps & SVGA_FIFO_CAP_DEAD) != 0) {
        Word(SVGA_FIFO_DEAD) = kDead;
    }
    if ((caps & (SVGA_FIFO_CAP_SCREEN_OBJECT | SVGA_FIFO_CAP_SCREEN_OBJECT_2)) != 0) {
        Word(SVGA_FIFO_CURSOR_SCREEN_ID) = kUnused;
    }
}

void ClearExtendedRegisters() {
    for (const SVGAFifoRegister number :
         {SVGA_FIFO_CAPABILITIES, SVGA_FIFO_FLAGS, SVGA_FIFO_FENCE, SVGA_FIFO_PITCHLOCK,
          SVGA_FIFO_CURSOR_ON, SVGA_FIFO_CURSOR_X, SVGA_FIFO_CURSOR_Y, SVGA_FIFO_CURSOR_COUNT,
          SVGA_FIFO_CURSOR_LAST_UPDATED, SVGA_FIFO_3D_CAPS}) {
        Word(number) = 0;
    }
    Word(SVGA_FIFO_RESERVED) = kUnused;
}

void SwitchOn() {
    const uint32_t minBytes = Read(SVGA_FIFO_MIN);
    // With a MIN of 16 bytes, for instance, commands begin at word 4, so nothing may be written
    // there.
    svgaUser.fifoExtended = minBytes >= kExtendedMin;
    if (svgaUser.fifoExtended) {
        InitExtendedRegisters(minBytes);
        return;
    }
    static bool logged = false;
    if (!std::exchange(logged, true)) {
        Log("SVGA: Can't enable extended FIFO.\n");
    }
}

void SwitchOff() {
    SVGAShared* const svga = svgaUser.shared;
    MKSGamingMouse_Reset();
    SVGA3d_FifoOff();
    {
        // The queues are emptied and the pending state is worked out again under one hold of the
        // lock, so that the two agree for whoever takes it next.
        const MXLockScope lock(&svga->commandBufferLock);
        for (SVGACommandContext& context : svga->contexts) {
            context.readIndex = context.writeIndex = context.queued = 0;
            context.enabled = context.preempt = 0;
        }
        SVGA_UpdateCmdBufPending(svga);
    }
    if (std::exchange(svgaUser.fifoExtended, false)) {
        ClearExtendedRegisters();
    }
    SVGAScreen_RebuildLegacy();
}

}  // namespace

// ---- Power -------------------------------------------------------------------------------------

void SVGAFifo_Init() {
    svgaUser.legacy3dHWVersion = ConfigDB_GetBool(true, "svga.enableLegacy3dHwVersion");
    svgaUser.fifoCaps = SVGACaps_FIFO();
    // During a restore the mapping is left to a separate call of SVGAFifo_AllocMem.
    if (!Checkpoint_IsRestoring()) {
        SVGAFifo_AllocMem();
    }
}

void SVGAFifo_AllocMem() {
    if (svgaUser.shared->vgaOnly == 0) {
        svgaUser.fifo = static_cast<std::atomic<uint32_t>*>(Mem_Map(
            OvhdUser_SVGAMEM, svgaUser.shared->Get(SVGA_REG_MEM_SIZE), nullptr, MEM_SHARED));
        VERIFY_ALLOCATED(svgaUser.fifo);
    }
}

void SVGAFifo_Free() {
    if (svgaUser.fifo != nullptr) {
        Mem_Unmap(svgaUser.fifo);
    }
    svgaUser.fifo = nullptr;
    svgaUser.fifoExtended = false;
    svgaUser.fifoCaps = 0;
}

// ---- The FIFO ----------------------------------------------------------------------------------

void SVGAFifo_ConfigDone(uint8_t value) {
    SVGAShared* const svga = svgaUser.shared;
    if (svga->vgaOnly != 0) {
        return;
    }
    svga->fifoOn = value;
    value != 0 ? SwitchOn() : SwitchOff();
    SVGAThread_PostRequest(svga, SVGA_REQUEST_DISPATCH);
}

bool SVGAFifo_RegistersValid(uint32_t next, uint32_t stop, uint32_t min, uint32_t max,
                             uint32_t memWords) {
    // All in words. NEXT_CMD and STOP may equal min but not max: with min 100 and max 200, 199 is
    // valid, and 200 must have been wrapped to 100.
    return min < max && max <= memWords && min <= stop && stop < max && min <= next && next < max;
}

bool SVGAFifo_IsIdle() {
    // Both are read once, since the guest can change them at any time and the tests below must
    // judge the same values.
    const uint32_t next = Read(SVGA_FIFO_NEXT_CMD);
    const uint32_t stop = Read(SVGA_FIFO_STOP);
    const uint32_t lastPosition = svgaUser.shared->lastFifoPosition;
    // A NEXT_CMD that still equals a nonzero lastFifoPosition brings nothing new. Senseless
    // registers count as idle too.
    return next == stop || (lastPosition != 0 && next == lastPosition) ||
           !SVGAFifo_RegistersValid(next / kWord, stop / kWord, Read(SVGA_FIFO_MIN) / kWord,
                                    Read(SVGA_FIFO_MAX) / kWord, MemWords());
}
