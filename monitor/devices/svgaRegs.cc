// The registers of the graphics adapter (devices/svga/svgaShared.h).
//
// Most are plain memory. What changes the picture is handed over to the adapter's thread, and the
// processor waits until it is done: the guest finds the new mode's pitch in the next register that
// it reads. The ports have the adapter's lock but not the VM lock, so nobody else waits with it.
//
// While the guest draws into the frame buffer without telling, a timer asks the engine which pages
// were written. It stops while nobody watches.
#include <algorithm>
#include <atomic>
#include <cstring>

#include "devices/svga/svgaShared.h"
#include "lib/misc/memUtil.h"
#include "lib/misc/page.h"
#include "monitor/devices/halves.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/time/timeTracker.h"

namespace {

SVGAShared* svga;  // null while the machine has no adapter

// ---- Interrupts --------------------------------------------------------------------------------

void UpdateInterrupt() {
    Intr_SetLevel(svga->irqLine, &svga->irqLevel,
                  (svga->irqStatus & svga->Get(SVGA_REG_IRQ_MASK)) != 0);
}

// ---- Traces ------------------------------------------------------------------------------------

// Each look wakes the virtual CPU. So only some follow one another at the usual interval, and the
// others come seldom, until something changes.
constexpr uint32_t kLooksAfterChange = 10;
constexpr uint32_t kLooksAfterInput = 100;  // a browser takes its time to scroll
constexpr uint32_t kSeldom = 5;             // times the usual interval
std::atomic<uint32_t> frequentLooks = 0;    // still to come

bool IsTracing() {
    return svga->IsEnabled() && svga->watched != 0 && svga->fbRegion != kPhysMemNoRegion &&
           (svga->fifoOn == 0 || svga->forceTraces != 0 || svga->Get(SVGA_REG_TRACES) != 0);
}

// Widens the range that the thread hasn't taken yet.
void AddTraced(uint64_t first, uint64_t end) {
    uint64_t old = svga->traced;
    uint64_t wider;
    do {
        wider = old == 0 ? first << 32 | end
                         : std::min(old >> 32, first) << 32 | std::max(old & UINT32_MAX, end);
    } while (!svga->traced.compare_exchange_weak(old, wider));
    SVGAThread_PostRequest(svga, SVGA_REQUEST_TRACES);
}

void Look(MonitorVCPU* vcpu);
MonitorTimer traceTimer(Look);

void SetTraceTimer() {
    constexpr uint64_t kUsPerSecond = 1'000'000;
    const uint64_t us = uint64_t{svga->traceIntervalUs} * (frequentLooks != 0 ? 1 : kSeldom);
    traceTimer.Set(TimeTracker_GetApparentTime() + us * *ttApparentHz / kUsPerSecond);
}

void StartTracing() {
    if (IsTracing()) {
        frequentLooks = kLooksAfterChange;
        SetTraceTimer();
    }
}

void Look(MonitorVCPU* vcpu) {
    if (!IsTracing()) {
        return;
    }
    const MonitorPageRange written = MonitorMemory_TakeWritten(vcpu, svga->fbRegion);
    const uint64_t shown = (svga->tracedBytes + kPageSize - 1) / kPageSize;
    if (written.first < std::min(written.end, shown)) {
        frequentLooks = std::max(frequentLooks.load(), kLooksAfterChange);
        AddTraced(written.first, std::min(written.end, shown));
    } else if (frequentLooks != 0) {
        frequentLooks--;
    }
    if (svga->hasNewInput.exchange(0) != 0) {
        frequentLooks = kLooksAfterInput;
    }
    SetTraceTimer();
}

// ---- Work for the process ----------------------------------------------------------------------

// Returns when the thread has done it. With the adapter's lock held, which guards the call.
void HandOver(SVGACallKind kind, uint32_t argument = 0, uint32_t value = 0) {
    svga->call.argument = argument;
    svga->call.value = value;
    svga->call.kind = kind;
    SVGAThread_PostRequest(svga, SVGA_REQUEST_CALL);
    MX_WaitEvent(&svga->threadCallSem);
}

void Ask(MonitorVCPU* vcpu, SVGAMessage message) {
    *Monitor_NewArguments<SVGAMessage>(vcpu) = message;
    Monitor_Call(vcpu, USERCALL_SVGA);
}

void SwitchFifo(uint32_t value) {
    svga->Set(SVGA_REG_CONFIG_DONE, value);
    svga->guestKick = 0;
    HandOver(SVGA_CALL_CONFIG_DONE);
    StartTracing();
}

void SwitchAdapter(uint32_t value) {
    HandOver(SVGA_CALL_ENABLE, value);
    StartTracing();
}

// ---- Command buffers ---------------------------------------------------------------------------

constexpr uint32_t kContextMask = 0x3F;  // of the low half of a header's address

void SetStatus(uint64_t header, SVGACBStatus status) {
    const uint32_t word = status;
    if (PhysMem_IsValidRange(header, sizeof(SVGACBHeader))) {
        PhysMem_Write(header, &word, sizeof word, 0, PHYSMEM_REQUESTER_CPU);
    }
}

void Queue(uint32_t number, uint64_t header) {
    if (number >= (svga->Has(SVGA_CAP_HP_CMD_QUEUE) ? kSVGAContexts : 1)) {
        return SetStatus(header, SVGA_CB_QUEUE_FULL);
    }
    {
        // A context that an error has stopped takes buffers, too, and runs them when the driver
        // starts it again.
        const MXLockScope lock(&svga->commandBufferLock);
        SVGACommandContext* const context = &svga->contexts[number];
        if (context->queued + context->taken >= kSVGAContextRing ||
            !PhysMem_IsValidRange(header, sizeof(SVGACBHeader))) {
            return SetStatus(header, SVGA_CB_QUEUE_FULL);
        }
        context->ring[context->writeIndex] = header;
        context->writeIndex = (context->writeIndex + 1) % kSVGAContextRing;
        context->queued++;
        SVGA_UpdateCmdBufPending(svga);
    }
    SVGAThread_PostRequest(svga, SVGA_REQUEST_WAKE);
}

void SwitchContext(uint32_t number, bool enable) {
    if (number >= kSVGAContexts) {
        return;
    }
    const MXLockScope lock(&svga->commandBufferLock);
    svga->contexts[number].enabled = enable;
    // The thread runs nothing while the second context is off, of which older drivers don't know.
    if (!svga->Has(SVGA_CAP_HP_CMD_QUEUE)) {
        svga->contexts[1].enabled = svga->contexts[0].enabled;
    } else if (enable) {
        svga->contexts[1].enabled = 1;
    }
    SVGA_UpdateCmdBufPending(svga);
}

// The thread ends it between two commands, at the latest when it has nothing more to run. Of a
// stopped context nothing runs but what the thread has taken; what waits isn't to be ended later,
// when the driver starts it again.
void PreemptContext(uint32_t number) {
    if (number >= kSVGAContexts) {
        return;
    }
    const MXLockScope lock(&svga->commandBufferLock);
    SVGACommandContext& context = svga->contexts[number];
    if (context.taken == 0 && (context.queued == 0 || context.enabled == 0)) {
        context.enabled = 0;
    } else {
        context.preempt = 1;
    }
    SVGA_UpdateCmdBufPending(svga);
}

// Commands to the queues themselves, {1, enable, context} and {2, context}.
void RunDeviceCommands(uint64_t address) {
    enum Command : uint32_t { START_STOP = 1, PREEMPT = 2 };
    constexpr uint32_t kMaxWords = 64;
    SVGACBHeader header;
    if (!PhysMem_IsValidRange(address, sizeof header)) {
        return;
    }
    PhysMem_Read(address, &header, sizeof header, 0, PHYSMEM_REQUESTER_CPU);
    uint32_t words[kMaxWords];
    if (header.length > sizeof words || header.length % sizeof words[0] != 0 ||
        !PhysMem_IsValidRange(header.commands, header.length)) {
        return SetStatus(address, SVGA_CB_HEADER_ERROR);
    }
    PhysMem_Read(header.commands, words, header.length, 0, PHYSMEM_REQUESTER_CPU);
    const uint32_t count = header.length / sizeof words[0];
    for (uint32_t i = 0; i < count;) {
        if (words[i] == START_STOP && count - i >= 3) {
            SwitchContext(words[i + 2], words[i + 1] != 0);
            i += 3;
        } else if (words[i] == PREEMPT && count - i >= 2) {
            PreemptContext(words[i + 1]);
            i += 2;
        } else {
            return SetStatus(address, SVGA_CB_HEADER_ERROR);
        }
    }
    SetStatus(address, SVGA_CB_COMPLETED);
}

void SubmitCommands(uint32_t low) {
    if (!svga->Has(SVGA_CAP_COMMAND_BUFFERS)) {
        return;
    }
    const uint64_t header =
        uint64_t{svga->Get(SVGA_REG_COMMAND_HIGH)} << 32 | (low & ~kContextMask);
    const uint32_t context = low & kContextMask;
    context == kSVGADeviceContext ? RunDeviceCommands(header) : Queue(context, header);
}

// ---- Displays ----------------------------------------------------------------------------------

// A driver gives their number first or last, and what it says of each in any order. Behind the
// number, the screens follow once it has written nothing more for a moment: they never show half an
// arrangement.
constexpr uint64_t kDisplaysPerSecond = 50;

void ArrangeDisplays(MonitorVCPU*) {
    const MXRecLockScope lock(&svga->lock);
    if (svga->topologyPresent != 0) {
        HandOver(SVGA_CALL_TOPOLOGY, SVGA_TOPOLOGY_LATE);
    }
}
MonitorTimer displaysTimer(ArrangeDisplays);

// Whoever sets the next mode may not know that a driver has arranged displays.
void ForgetDisplays() {
    displaysTimer.Cancel();
    svga->topologyPresent = 0;
    svga->numGuestDisplays = svga->currentDisplay = 0;
    for (uint16_t id = 0; id < kSVGAMaxDisplays; id++) {
        svga->displays[id] = {.id = id};
    }
}

SVGADisplay* CurrentDisplay() {
    return &svga->displays[std::min<uint32_t>(svga->currentDisplay, kSVGAMaxDisplays - 1)];
}

void WriteDisplay(uint32_t number, uint32_t value) {
    SVGADisplay* const display = CurrentDisplay();
    if (svga->topologyPresent != 0 && number > SVGA_REG_DISPLAY_ID) {
        displaysTimer.Set(TimeTracker_GetApparentTime() + *ttApparentHz / kDisplaysPerSecond);
    }
    switch (number) {
        case SVGA_REG_NUM_GUEST_DISPLAYS:
            svga->numGuestDisplays =
                static_cast<uint16_t>(std::min<uint32_t>(value, kSVGAMaxDisplays));
            displaysTimer.Cancel();
            return HandOver(SVGA_CALL_TOPOLOGY);
        case SVGA_REG_DISPLAY_ID:
            if (value < kSVGAMaxDisplays) {
                svga->currentDisplay = static_cast<uint16_t>(value);
            }
            return;
        case SVGA_REG_DISPLAY_IS_PRIMARY:
            display->isPrimary = value != 0;
            return;
        case SVGA_REG_DISPLAY_X:
            display->x = static_cast<int32_t>(value);
            return;
        case SVGA_REG_DISPLAY_Y:
            display->y = static_cast<int32_t>(value);
            return;
        case SVGA_REG_DISPLAY_WIDTH:
            display->width = value;
            return;
        case SVGA_REG_DISPLAY_HEIGHT:
            display->height = value;
            return;
    }
}

uint32_t ReadDisplay(uint32_t number) {
    const SVGADisplay& display = *CurrentDisplay();
    switch (number) {
        case SVGA_REG_NUM_GUEST_DISPLAYS:
            return svga->numGuestDisplays;
        case SVGA_REG_DISPLAY_ID:
            return svga->currentDisplay;
        case SVGA_REG_DISPLAY_IS_PRIMARY:
            return display.isPrimary;
        case SVGA_REG_DISPLAY_X:
            return static_cast<uint32_t>(display.x);
        case SVGA_REG_DISPLAY_Y:
            return static_cast<uint32_t>(display.y);
        case SVGA_REG_DISPLAY_WIDTH:
            return display.width;
        default:
            return display.height;
    }
}

// ---- Registers ---------------------------------------------------------------------------------

// The guest polls it until its commands are done. The thread needs the host's processor meanwhile.
uint32_t ReadBusy(MonitorPortAccess* access) {
    constexpr uint64_t kStepUs = 50;
    constexpr uint32_t kSteps = 20;
    if (svga->Get(SVGA_REG_BUSY) != 0) {
        SVGAThread_PostRequest(svga, SVGA_REQUEST_WAKE);
        access->locks->ReleaseLocks();
        for (uint32_t i = 0; i < kSteps && svga->Get(SVGA_REG_BUSY) != 0; i++) {
            Util_SleepUsec(kStepUs);
        }
    }
    return svga->Get(SVGA_REG_BUSY);
}

uint32_t Read(MonitorPortAccess* access, uint32_t number) {
    if (number >= SVGA_REG_NUM_GUEST_DISPLAYS && number <= SVGA_REG_DISPLAY_HEIGHT) {
        return ReadDisplay(number);
    }
    if (number == SVGA_REG_BUSY) {
        return ReadBusy(access);
    }
    if (number < SVGA_REG_COUNT) {
        return svga->Get(static_cast<SVGARegister>(number));
    }
    if (number >= SVGA_REG_PALETTE && number < SVGA_REG_SCRATCH) {
        const uint32_t byte = number - SVGA_REG_PALETTE;
        return SVGA_GetPaletteByte(svga, byte / 3, byte % 3);
    }
    return number >= SVGA_REG_SCRATCH && number < SVGA_REG_SCRATCH + kSVGAScratchRegisters
               ? svga->scratch[number - SVGA_REG_SCRATCH].load()
               : 0;
}

void WriteTable(uint32_t number, uint32_t value) {
    if (number >= SVGA_REG_PALETTE && number < SVGA_REG_SCRATCH) {
        const uint32_t byte = number - SVGA_REG_PALETTE;
        SVGA_SetPaletteByte(svga, byte / 3, byte % 3, static_cast<uint8_t>(value));
    } else if (number >= SVGA_REG_SCRATCH && number < SVGA_REG_SCRATCH + kSVGAScratchRegisters) {
        svga->scratch[number - SVGA_REG_SCRATCH] = value;
    }
}

// The BIOS reads its settings from the register that it reports to.
void TakeBiosEvent(MonitorVCPU* vcpu, uint32_t report) {
    constexpr int kEventShift = 16;
    constexpr uint16_t kFullWidth = 8;
    const auto event = static_cast<SVGABiosEvent>(report >> kEventShift);
    const auto value = static_cast<uint16_t>(report);
    if (event == SVGA_BIOS_DAC_WIDTH) {
        svga->vbeStretchDAC = value < kFullWidth;
    } else {
        Ask(vcpu, {.type = SVGA_MESSAGE_BIOS, .bios = {.value = value, .event = event}});
    }
}

void Write(MonitorVCPU* vcpu, uint32_t number, uint32_t value) {
    const auto named = static_cast<SVGARegister>(number);
    switch (number) {
        case SVGA_REG_ID:
            if (value >= kSVGAFirstID && value <= kSVGALastID) {
                svga->Set(named, value);
            }
            return ForgetDisplays();  // a driver begins
        case SVGA_REG_ENABLE:
            if (value == 0) {
                ForgetDisplays();
            }
            return SwitchAdapter(value);
        case SVGA_REG_WIDTH:
        case SVGA_REG_HEIGHT:
        case SVGA_REG_BITS_PER_PIXEL:
        case SVGA_REG_PITCHLOCK:
            return HandOver(SVGA_CALL_REGISTER, number, value);
        case SVGA_REG_CONFIG_DONE:
            return SwitchFifo(value);
        case SVGA_REG_SYNC:
            if (svga->fifoOn != 0) {
                const MXLockScope lock(&svga->regBusyLock);
                svga->Set(SVGA_REG_BUSY, 1);
            }
            return SVGAThread_PostRequest(svga, SVGA_REQUEST_WAKE);
        case SVGA_REG_CURSOR_ID:
        case SVGA_REG_CURSOR_X:
        case SVGA_REG_CURSOR_Y:
        case SVGA_REG_CURSOR_ON:
            svga->Set(named, value);
            svga->cursorMoved = 1;
            return SVGAThread_PostRequest(svga, SVGA_REQUEST_WAKE);
        case SVGA_REG_IRQ_MASK:
            svga->Set(named, value);
            return UpdateInterrupt();
        case SVGA_REG_TRACES:
            svga->Set(named, value);
            return StartTracing();
        case SVGA_REG_GUEST_ID:
        case SVGA_REG_GMR_ID:
        case SVGA_REG_COMMAND_HIGH:
        case SVGA_REG_GUEST_DRIVER_ID:
        case SVGA_REG_GUEST_DRIVER_VERSION1:
        case SVGA_REG_GUEST_DRIVER_VERSION2:
        case SVGA_REG_GUEST_DRIVER_VERSION3:
            return svga->Set(named, value);
        case SVGA_REG_BLANK_SCREEN_TARGETS:
            svga->Set(named, value != 0);  // saved states hold nothing but 0 and 1
            return SVGAThread_PostRequest(svga, SVGA_REQUEST_RENDERER);
        case SVGA_REG_GMR_DESCRIPTOR:
            svga->Set(named, value);
            return Ask(vcpu, {.type = SVGA_MESSAGE_DEFINE_GMR});
        case SVGA_REG_COMMAND_LOW:
            svga->Set(named, value);
            return SubmitCommands(value);
        case SVGA_REG_DEV_CAP:
            return Ask(vcpu, {.type = SVGA_MESSAGE_GET_DEVCAP, .index = value});
    }
    if (number >= SVGA_REG_NUM_GUEST_DISPLAYS && number <= SVGA_REG_DISPLAY_HEIGHT) {
        return WriteDisplay(number, value);
    }
    if (number == SVGA_REG_VBE) {
        return TakeBiosEvent(vcpu, value);
    }
    if (number >= SVGA_REG_PALETTE) {
        WriteTable(number, value);
    }
}

// ---- The monitor's entries ---------------------------------------------------------------------

void AccessPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    const uint32_t offset = access->port % SVGA_PORTS;
    if (svga->vgaOnly != 0) {
        return;
    }
    if (offset == SVGA_PORT_INDEX) {
        if (access->isWrite) {
            svga->index = access->value;
        } else {
            access->value = svga->index;
        }
    } else if (offset == SVGA_PORT_VALUE) {
        if (access->isWrite) {
            Write(vcpu, svga->index, access->value);
        } else {
            access->value = Read(access, svga->index);
        }
    } else if (offset == SVGA_PORT_IRQ_STATUS) {
        if (access->isWrite) {
            svga->irqStatus &= ~access->value;
            UpdateInterrupt();
        } else {
            access->value = svga->irqStatus;
        }
    }
}

// The machine is reset: the VGA's picture returns, and with it all that the BIOS counts on.
void Reset(MonitorVCPU* vcpu) {
    if (svga->vgaOnly == 0) {
        ForgetDisplays();
        SwitchAdapter(0);
        SwitchFifo(0);
        // Nor may he know that the pitch is fixed, or that the screens are blank.
        svga->Set(SVGA_REG_BLANK_SCREEN_TARGETS, 0);
        svga->Set(SVGA_REG_PITCHLOCK, 0);
        svga->Set(SVGA_REG_IRQ_MASK, 0);
        svga->irqStatus = 0;
        svga->scratch[SVGA_REG_VBE - SVGA_REG_SCRATCH] = svga->vbeSettings;
        UpdateInterrupt();
    }
    Ask(vcpu, {.type = SVGA_MESSAGE_RESET_PCI});
    Ask(vcpu, {.type = SVGA_MESSAGE_RELEASE_GMRS});
}

void ReceiveMessage(MonitorVCPU* vcpu, std::string_view, const ChannelMsg& msg) {
    const MXRecLockScope lock(&svga->lock);
    switch (msg.argument) {
        case SVGA_MESSAGE_IDLE:
            // Without a FIFO, whatever the guest wants of the thread comes through a register.
            svga->guestKick = svga->fifoOn == 0;
            return;
        case SVGA_MESSAGE_IRQ:
            return UpdateInterrupt();
        case SVGA_MESSAGE_ACKNOWLEDGE: {
            uint64_t sequence;
            memcpy(&sequence, msg.payload, sizeof sequence);
            svga->acknowledged = sequence;
            return SVGAThread_PostRequest(svga, SVGA_REQUEST_COMPLETION);
        }
        case SVGA_MESSAGE_RESET:
            return Reset(vcpu);
        case SVGA_MESSAGE_RENDERER:
            return SVGAThread_PostRequest(svga, SVGA_REQUEST_RENDERER);
        case SVGA_MESSAGE_TRACES:
            return StartTracing();
    }
}

// The thread has waited for the processors.
void Start(MonitorVCPU*) {
    svga = *kSharedSVGAPresent.Get() != 0 ? kSharedSVGA.Get() : nullptr;
    if (svga != nullptr) {
        svga->started = 1;
        MX_SignalEvent(&svga->semaphore);
        StartTracing();
    }
}

}  // namespace

MONITOR_PORT_HANDLER("SVGAIoSpaceHandler", AccessPort);
MONITOR_CHANNEL_HANDLER("SVGA", ReceiveMessage);
MONITOR_START_HANDLER(Start);
