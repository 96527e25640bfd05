// The graphics adapter: its registers, and the two records that its parts work on.
//
// A driver reaches the adapter through 16 ports (BAR 0), the frame buffer (BAR 1) and the FIFO
// memory (BAR 2). It writes a register's number to the index port and the value to the value port.
// Commands go through the FIFO, a ring whose first words are registers of their own, or as buffers
// in guest memory.
//
// `svgaStruct` is shared with the half in the monitor (monitor/devices/svgaRegs.cc), which serves
// the registers. All drawing, and whatever a register has the process do, happens on the thread
// "svga" (svgaThread.h): whoever wants something of it posts a request. `svgaUser` is what several
// files of the process's half use.
//
// | files | hold |
// |---|---|
// | svga.h, svga_qev.cc | power-on and -off, reset, what the registers have the process do |
// | svgaThread | the thread, its requests and its wait |
// | svgaConfig | settings, memory sizes, display modes |
// | svgaCapabilities | what the guest is offered |
// | svgaGFB | the frame buffer's memory |
// | svgaPci | the PCI function |
// | svgaFifo, svgaCmdBuffer | the two ways in which commands come |
// | svgaCommand.h, svgaCmdReader, cmd/ | the table of commands, their lengths, what they do |
// | svgaLongCommand | commands that are done in parts |
// | svgaFence | what the guest is told when they are done |
// | svgaVideo | overlays |
// | svga3d.h | 3D, with a map of its own |
//
// Locks, in the order in which they are taken: `lock` around accesses to the ports; MKS's GL lock;
// the user lock (SVGA_SVGAUserLock), under which the thread works; the MKS lock. The user lock is
// never taken around an access to a port, so a processor that waits there holds nothing that the
// thread needs.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

struct Device;
struct MXUserRecLock;

// ---- Registers ---------------------------------------------------------------------------------

enum SVGARegister : uint32_t {
    SVGA_REG_ID = 0,      // the version of the interface: the driver writes one and reads it back
    SVGA_REG_ENABLE = 1,  // SVGAEnable
    SVGA_REG_WIDTH = 2,
    SVGA_REG_HEIGHT = 3,
    SVGA_REG_MAX_WIDTH = 4,
    SVGA_REG_MAX_HEIGHT = 5,
    SVGA_REG_DEPTH = 6,
    SVGA_REG_BITS_PER_PIXEL = 7,
    SVGA_REG_PSEUDOCOLOR = 8,  // 1: pixels index the palette
    SVGA_REG_RED_MASK = 9,
    SVGA_REG_GREEN_MASK = 10,
    SVGA_REG_BLUE_MASK = 11,
    SVGA_REG_BYTES_PER_LINE = 12,
    SVGA_REG_FB_START = 13,  // guest-physical, like MEM_START
    SVGA_REG_FB_OFFSET = 14,
    SVGA_REG_VRAM_SIZE = 15,
    SVGA_REG_FB_SIZE = 16,       // bytes of the mode
    SVGA_REG_CAPABILITIES = 17,  // SVGACapability
    SVGA_REG_MEM_START = 18,
    SVGA_REG_MEM_SIZE = 19,     // of the FIFO memory
    SVGA_REG_CONFIG_DONE = 20,  // switches the FIFO on
    SVGA_REG_SYNC = 21,         // written: BUSY becomes 1 until all commands are done
    SVGA_REG_BUSY = 22,
    SVGA_REG_GUEST_ID = 23,
    SVGA_REG_CURSOR_ID = 24,
    SVGA_REG_CURSOR_X = 25,
    SVGA_REG_CURSOR_Y = 26,
    SVGA_REG_CURSOR_ON = 27,
    SVGA_REG_HOST_BITS_PER_PIXEL = 28,
    SVGA_REG_SCRATCH_SIZE = 29,
    SVGA_REG_MEM_REGS = 30,      // words of the FIFO that may be registers
    SVGA_REG_NUM_DISPLAYS = 31,  // that the host offers
    SVGA_REG_PITCHLOCK = 32,
    SVGA_REG_IRQ_MASK = 33,
    // The displays as the guest arranges them: their number, before or after them, and one after
    // the other by its id. The arrangement ends when a driver writes ID, or switches the adapter
    // off.
    SVGA_REG_NUM_GUEST_DISPLAYS = 34,
    SVGA_REG_DISPLAY_ID = 35,
    SVGA_REG_DISPLAY_IS_PRIMARY = 36,
    SVGA_REG_DISPLAY_X = 37,
    SVGA_REG_DISPLAY_Y = 38,
    SVGA_REG_DISPLAY_WIDTH = 39,
    SVGA_REG_DISPLAY_HEIGHT = 40,
    SVGA_REG_GMR_ID = 41,
    SVGA_REG_GMR_DESCRIPTOR = 42,  // written: defines the region GMR_ID
    SVGA_REG_GMR_MAX_IDS = 43,
    SVGA_REG_GMR_MAX_DESCRIPTOR_LENGTH = 44,
    SVGA_REG_TRACES = 45,  // the frame buffer is watched though the FIFO is on
    SVGA_REG_GMRS_MAX_PAGES = 46,
    SVGA_REG_MEMORY_SIZE = 47,
    SVGA_REG_COMMAND_LOW = 48,  // written: queues a command buffer
    SVGA_REG_COMMAND_HIGH = 49,
    SVGA_REG_MAX_PRIMARY_BOUNDING_BOX_MEM = 50,
    SVGA_REG_SUGGESTED_GBOBJECT_MEM_SIZE_KB = 51,
    SVGA_REG_DEV_CAP = 52,  // written: an index; read: the 3D capability of that index
    SVGA_REG_SCREENTARGET_MAX_WIDTH = 55,
    SVGA_REG_SCREENTARGET_MAX_HEIGHT = 56,
    SVGA_REG_MOB_MAX_SIZE = 57,
    SVGA_REG_BLANK_SCREEN_TARGETS = 58,  // 1: black, whatever they show
    SVGA_REG_CAP2 = 59,                  // SVGACapability2
    SVGA_REG_DEVEL_CAP = 60,
    SVGA_REG_GUEST_DRIVER_ID = 61,
    SVGA_REG_GUEST_DRIVER_VERSION1 = 62,
    SVGA_REG_GUEST_DRIVER_VERSION2 = 63,
    SVGA_REG_GUEST_DRIVER_VERSION3 = 64,
    SVGA_REG_COUNT = 65,

    // A byte each: red, green and blue of the first entry, and so on.
    SVGA_REG_PALETTE = 1024,
    SVGA_REG_SCRATCH = 1024 + 3 * 256,
    SVGA_REG_VBE = SVGA_REG_SCRATCH + 63,  // for the VGA BIOS: SVGAVBESetting
};

inline constexpr uint32_t kSVGAFirstID = 0x90000000;
inline constexpr uint32_t kSVGALastID = 0x90000002;
inline constexpr uint32_t kSVGAScratchRegisters = 64;
inline constexpr uint32_t kSVGAMaxDisplays = 10;

enum SVGAVBESetting : uint32_t {
    SVGA_VBE_LOG_LEVEL = 0xFF,
    SVGA_VBE_WIDE_MODES = 0x100,
    SVGA_VBE_ENABLED = 0x200,
};

// BAR 0.
enum SVGAPort : uint16_t {
    SVGA_PORT_INDEX = 0,
    SVGA_PORT_VALUE = 1,       // 32 bits, unaligned
    SVGA_PORT_IRQ_STATUS = 8,  // written ones clear bits
    SVGA_PORTS = 16,
};
// INDEX and VALUE are at fixed ports, too, for the VGA BIOS (firmware/vga/vbe.cc): X servers that
// run it have no others than those below 0x400. The VGA has no registers there.
inline constexpr uint16_t kSVGABIOSPorts = 0x3D0;
static_assert(kSVGABIOSPorts % SVGA_PORTS == SVGA_PORT_INDEX);

enum SVGAEnable : uint32_t {
    SVGA_ENABLE_ON = 0x1,    // else the adapter is a VGA
    SVGA_ENABLE_HIDE = 0x2,  // on, but the VGA's picture is shown
};

enum SVGACapability : uint32_t {
    SVGA_CAP_RECT_COPY = 0x2,
    SVGA_CAP_CURSOR = 0x20,
    SVGA_CAP_CURSOR_BYPASS = 0x40,
    SVGA_CAP_CURSOR_BYPASS_2 = 0x80,
    SVGA_CAP_8BIT_EMULATION = 0x100,
    SVGA_CAP_ALPHA_CURSOR = 0x200,
    SVGA_CAP_3D = 0x4000,
    SVGA_CAP_EXTENDED_FIFO = 0x8000,
    SVGA_CAP_MULTIMON = 0x10000,
    SVGA_CAP_PITCHLOCK = 0x20000,
    SVGA_CAP_IRQ = 0x40000,
    SVGA_CAP_DISPLAY_TOPOLOGY = 0x80000,
    SVGA_CAP_GMR = 0x100000,
    SVGA_CAP_TRACES = 0x200000,
    SVGA_CAP_GMR2 = 0x400000,
    SVGA_CAP_SCREEN_OBJECT_2 = 0x800000,
    SVGA_CAP_COMMAND_BUFFERS = 0x1000000,
    SVGA_CAP_COMMAND_BUFFERS_2 = 0x4000000,
    SVGA_CAP_GBOBJECTS = 0x8000000,
    SVGA_CAP_DX = 0x10000000,
    SVGA_CAP_HP_CMD_QUEUE = 0x20000000,
    SVGA_CAP_NO_BB_RESTRICTION = 0x40000000,
    SVGA_CAP_CAP2_REGISTER = 0x80000000,
};

enum SVGACapability2 : uint32_t {
    SVGA_CAP2_GROW_OTABLE = 0x1,
    SVGA_CAP2_INTRA_SURFACE_COPY = 0x2,
    SVGA_CAP2_DX2 = 0x4,
};

enum SVGAIrqFlag : uint32_t {
    SVGA_IRQ_ANY_FENCE = 0x1,
    SVGA_IRQ_FIFO_PROGRESS = 0x2,
    SVGA_IRQ_FENCE_GOAL = 0x4,
    SVGA_IRQ_COMMAND_BUFFER = 0x8,
    SVGA_IRQ_ERROR = 0x10,
};

// ---- The FIFO's registers ----------------------------------------------------------------------

// Words at the start of the FIFO memory. The guest's commands begin at MIN; the words from 4 on are
// registers as far as MIN leaves them room.
enum SVGAFifoRegister : uint32_t {
    SVGA_FIFO_MIN = 0,  // offsets in bytes, like the next three
    SVGA_FIFO_MAX = 1,
    SVGA_FIFO_NEXT_CMD = 2,      // where the guest writes
    SVGA_FIFO_STOP = 3,          // where the adapter reads
    SVGA_FIFO_CAPABILITIES = 4,  // SVGAFifoCapability
    SVGA_FIFO_FLAGS = 5,
    SVGA_FIFO_FENCE = 6,
    SVGA_FIFO_3D_HWVERSION = 7,
    SVGA_FIFO_PITCHLOCK = 8,
    SVGA_FIFO_CURSOR_ON = 9,
    SVGA_FIFO_CURSOR_X = 10,
    SVGA_FIFO_CURSOR_Y = 11,
    SVGA_FIFO_CURSOR_COUNT = 12,
    SVGA_FIFO_CURSOR_LAST_UPDATED = 13,
    SVGA_FIFO_RESERVED = 14,
    SVGA_FIFO_CURSOR_SCREEN_ID = 15,
    SVGA_FIFO_DEAD = 16,
    SVGA_FIFO_3D_HWVERSION_REVISED = 17,
    SVGA_FIFO_3D_CAPS = 32,
    SVGA_FIFO_3D_CAPS_END = 288,
    SVGA_FIFO_FENCE_GOAL = 289,
    SVGA_FIFO_BUSY = 290,
    SVGA_FIFO_REGISTERS = 291,
};

enum SVGAFifoCapability : uint32_t {
    SVGA_FIFO_CAP_FENCE = 0x1,
    SVGA_FIFO_CAP_ACCEL_FRONT = 0x2,
    SVGA_FIFO_CAP_PITCHLOCK = 0x4,
    SVGA_FIFO_CAP_OVERLAY = 0x8,
    SVGA_FIFO_CAP_CURSOR_BYPASS_3 = 0x10,
    SVGA_FIFO_CAP_ESCAPE = 0x20,
    SVGA_FIFO_CAP_RESERVE = 0x40,
    SVGA_FIFO_CAP_SCREEN_OBJECT = 0x80,
    SVGA_FIFO_CAP_GMR2 = 0x100,
    SVGA_FIFO_CAP_SCREEN_OBJECT_2 = 0x200,
    SVGA_FIFO_CAP_DEAD = 0x400,
};

// ---- Work for the thread -----------------------------------------------------------------------

// Bits of SVGAShared::requests. The thread serves them from the lowest to the highest.
enum SVGARequest : uint32_t {
    SVGA_REQUEST_GL_LOCK = 0,          // MKS wants the GL lock
    SVGA_REQUEST_MKS_ACTIONS = 1,      // MKS has actions to run
    SVGA_REQUEST_VGA_MODE = 2,         // the VGA's mode or picture has changed
    SVGA_REQUEST_CHECKPOINT_SYNC = 3,  // a stun begins or ends
    SVGA_REQUEST_WAKE = 4,             // look at the commands again
    SVGA_REQUEST_3D_ACTIVE = 5,        // a command needs the 3D renderer
    SVGA_REQUEST_CALL = 6,             // SVGACall is filled in
    SVGA_REQUEST_VGA_HAND_OVER = 7,    // the VGA's picture returns
    SVGA_REQUEST_DISPATCH = 8,         // capabilities have changed: make the command table anew
    SVGA_REQUEST_3D_IDLE = 9,
    SVGA_REQUEST_RENDERER = 10,  // another renderer, or blanked: show all screen targets anew
    SVGA_REQUEST_PALETTE = 11,
    SVGA_REQUEST_TRACES = 12,  // the guest has written to the frame buffer: `traced`
    SVGA_REQUEST_RECLAIM = 13,
    SVGA_REQUEST_FLUSH_SURFACES = 14,
    SVGA_REQUEST_COMPLETION = 15,  // fences and command buffers may be done
    SVGA_REQUEST_GART = 16,        // BAR 1 is somewhere else
};

// What a processor waits for, having written a register.
enum SVGACallKind : uint32_t {
    SVGA_CALL_TOPOLOGY = 0,  // also: no call
    SVGA_CALL_ENABLE = 1,
    SVGA_CALL_CONFIG_DONE = 2,
    SVGA_CALL_REGISTER = 3,
};
// A moment after the guest has written to the registers of displays. It may have gone on to define
// its screens by commands, which stay.
inline constexpr uint32_t SVGA_TOPOLOGY_LATE = 1;
struct SVGACall {
    std::atomic<uint32_t> kind;
    uint32_t argument;  // ENABLE: its value; REGISTER: the number; TOPOLOGY: 0, or the above
    uint32_t value;
};

// Messages on the channel "SVGA", by their argument. Those to the process are the arguments of
// USERCALL_SVGA.
enum SVGAMessageToMonitor : uint16_t {
    SVGA_MESSAGE_IDLE = 2,         // the thread has found no commands for a while
    SVGA_MESSAGE_IRQ = 3,          // `irqStatus` has new bits
    SVGA_MESSAGE_ACKNOWLEDGE = 4,  // u64: copy it to `acknowledged`
    SVGA_MESSAGE_RESET = 5,
    SVGA_MESSAGE_RENDERER = 6,  // post SVGA_REQUEST_RENDERER
    SVGA_MESSAGE_TRACES = 7,    // someone watches again
};
enum SVGAMessageToProcess : uint32_t {
    SVGA_MESSAGE_BIOS = 1,  // SVGABiosEvent in `event`, with `value`
    SVGA_MESSAGE_DEFINE_GMR = 2,
    SVGA_MESSAGE_GET_DEVCAP = 3,  // `index`
    SVGA_MESSAGE_RESET_PCI = 4,
    SVGA_MESSAGE_RELEASE_GMRS = 5,
};
enum SVGABiosEvent : uint16_t {
    SVGA_BIOS_REGISTER = 2,  // the next of ax, bx, cx, dx, es, di
    SVGA_BIOS_RESULT = 3,
    SVGA_BIOS_UNKNOWN_FUNCTION = 4,
    SVGA_BIOS_CLEAR = 7,      // the frame buffer
    SVGA_BIOS_DAC_WIDTH = 8,  // 6 or 8 bits: served by the monitor
};
struct SVGAMessage {
    SVGAMessageToProcess type;
    union {
        uint32_t index;
        struct {
            uint16_t value;
            SVGABiosEvent event;
        } bios;
    };
};
static_assert(sizeof(SVGAMessage) == 8);

// ---- The shared record -------------------------------------------------------------------------

// A display as the guest has arranged it.
struct SVGADisplay {
    uint16_t id;
    uint16_t isPrimary;
    uint32_t width;
    uint32_t height;
    int32_t x;
    int32_t y;
};
static_assert(sizeof(SVGADisplay) == 20);

// Command buffers that wait. The monitor fills the ring, the thread empties it.
inline constexpr uint32_t kSVGAContextRing = 32;
struct SVGACommandContext {
    uint64_t ring[kSVGAContextRing];  // guest-physical addresses of headers, aligned to 64
    uint32_t readIndex;
    uint32_t writeIndex;
    uint32_t queued;
    uint32_t taken;  // and not yet completed
    uint8_t enabled;
    uint8_t preempt;
    uint8_t reserved[6];
};
static_assert(sizeof(SVGACommandContext) == 280);
inline constexpr uint32_t kSVGAContexts = 2;        // the second has priority
inline constexpr uint32_t kSVGADeviceContext = 63;  // for commands to the queues themselves

// What the guest finds in a buffer's header when the adapter is done with it.
enum SVGACBStatus : uint32_t {
    SVGA_CB_COMPLETED = 1,
    SVGA_CB_COMMAND_ERROR = 3,  // and its context is stopped, as after the next one
    SVGA_CB_HEADER_ERROR = 4,
    SVGA_CB_QUEUE_FULL = 5,
    SVGA_CB_PREEMPTED = 7,
};
enum SVGACBFlags : uint32_t {
    SVGA_CB_NO_IRQ = 0x1,
    SVGA_CB_DX_CONTEXT = 0x2,
    SVGA_CB_MOB = 0x4,  // the commands are in an object in guest memory
};
// In guest memory, aligned to its size.
struct SVGACBHeader {
    uint32_t status;       // SVGACBStatus
    uint32_t errorOffset;  // of the commands; with COMMAND_ERROR and PREEMPTED
    uint64_t id;           // the guest's own
    uint32_t flags;
    uint32_t length;    // bytes of the commands
    uint64_t commands;  // guest-physical; of an object its id, and the offset in the upper half
    uint32_t offset;    // where to go on: 0, or what the adapter has written
    uint32_t dxContext;
    uint32_t reserved[6];
};
static_assert(sizeof(SVGACBHeader) == 64 && offsetof(SVGACBHeader, offset) == 32);

// "svgaStruct". The registers and what belongs to them are the monitor's to write, under `lock`;
// the thread writes the ones that it computes. Whatever both sides touch at once is atomic.
struct SVGAShared {
    std::atomic<uint32_t> requests;  // 1 << SVGARequest
    uint32_t reserved4;
    MXLock userLock;               // see SVGA_SVGAUserLock
    MXLock userShadowLock;         // who waits for the user lock does so behind this one
    MXRecLock lock;                // the device's
    MXEvent semaphore;             // wakes the thread
    MXEvent threadCallSem;         // `call` is done
    std::atomic<uint8_t> started;  // the processors run: the thread may begin
    uint8_t reserved105;
    std::atomic<uint8_t> threadBusy;       // it looks at `requests` again before it sleeps
    std::atomic<uint8_t> guestKick;        // a guest with commands wakes the thread
    std::atomic<uint8_t> threadPolling;    // it wakes up by itself soon
    uint8_t vgaOnly;                       // no registers but the VGA's
    std::atomic<uint8_t> memoryEnabled;    // the guest sees BARs 1 and 2
    std::atomic<uint8_t> paused;           // for a checkpoint
    std::atomic<uint8_t> activity;         // since the last checkpoint
    std::atomic<uint8_t> consumerStalled;  // a command of the FIFO is only partly taken
    std::atomic<uint8_t> completionPending;
    std::atomic<uint8_t> rendererChanged;
    uint8_t screenTargetTable;  // the guest has one
    uint8_t reserved117[11];
    uint32_t ioOwner;    // of the ports
    uint32_t fbRegion;   // "SVGAFB"; kPhysMemNoRegion before it is made
    uint32_t memRegion;  // "SVGAMEM"
    uint8_t reserved140[8];
    uint32_t index;                                   // the register that the value port reaches
    uint32_t paletteBase;                             // of the interface's first version
    std::atomic<uint32_t> registers[SVGA_REG_COUNT];  // see Get and Set
    std::atomic<uint32_t> lastFifoPosition;           // where a pass found nothing it could run
    std::atomic<uint32_t> palette[256];               // 0x00RRGGBB
    std::atomic<uint32_t> scratch[kSVGAScratchRegisters];
    uint16_t numGuestDisplays;
    uint16_t currentDisplay;
    uint32_t topologyPresent;  // the guest has arranged displays
    SVGADisplay displays[kSVGAMaxDisplays];
    uint16_t channel;
    uint8_t reserved1910[2];
    uint32_t traceIntervalUs;          // between two looks at what the guest has written
    std::atomic<uint8_t> watched;      // someone wants to see it
    std::atomic<uint8_t> hasNewInput;  // the guest will soon draw what the user is waiting for
    uint8_t reserved1918[2];
    std::atomic<uint32_t> tracedBytes;  // of the frame buffer, from its start
    uint8_t forceTraces;                // even though the FIFO is on
    uint8_t ignoreVGAPalette;
    uint8_t reserved1926[2];
    uint32_t vbeSettings;  // what SVGA_REG_VBE begins with
    uint8_t reserved1932[25];
    uint8_t vbeStretchDAC;     // colours that come through the VGA's DAC have 6 bits, not 8
    uint16_t vbeWindowOffset;  // 0xFFFF: none
    uint16_t vbeWindowOffset2;
    std::atomic<uint8_t> cursorMoved;  // registers 24 to 27 have been written
    uint8_t reserved1963;
    std::atomic<uint8_t> fifoOn;  // as last written to CONFIG_DONE
    uint8_t reserved1965[7];
    uint32_t vbeLatchedValue;
    uint8_t ioLatchValid;
    uint8_t ioLatchIsInput;
    uint16_t ioLatchRegister;
    uint32_t ioLatchValue;
    std::atomic<uint32_t> irqStatus;  // SVGAIrqFlag
    uint32_t irqLine;                 // kIntrNoLine: none
    uint32_t irqLevel;                // vmcore/intr/intr.h
    std::atomic<uint32_t> commandBuffersPending;
    uint8_t reserved2000[4];
    MXLock commandBufferLock;  // guards `contexts`
    SVGACommandContext contexts[kSVGAContexts];
    MXLock regBusyLock;  // guards the register BUSY
    uint8_t reserved2588[4];
    std::atomic<uint64_t> waitingVCPUs[32];  // that wait for BUSY to become 0: a bit each
    std::atomic<uint64_t> acknowledged;      // see SVGA_MESSAGE_ACKNOWLEDGE
    // Pages of the frame buffer that the guest has written: the first in the upper half, the one
    // behind the last in the lower. 0: none.
    std::atomic<uint64_t> traced;
    SVGACall call;
    uint8_t reserved2876[4];

    uint32_t Get(SVGARegister number) const {
        return registers[number].load(std::memory_order_relaxed);
    }
    void Set(SVGARegister number, uint32_t value) {
        registers[number].store(value, std::memory_order_relaxed);
    }
    bool IsEnabled() const { return Get(SVGA_REG_ENABLE) != 0; }
    bool Has(SVGACapability capability) const {
        return (Get(SVGA_REG_CAPABILITIES) & capability) != 0;
    }
};
static_assert(offsetof(SVGAShared, userLock) == 8 && offsetof(SVGAShared, userShadowLock) == 20);
static_assert(offsetof(SVGAShared, lock) == 32 && offsetof(SVGAShared, semaphore) == 56);
static_assert(offsetof(SVGAShared, threadCallSem) == 80 && offsetof(SVGAShared, started) == 104);
static_assert(offsetof(SVGAShared, threadBusy) == 106 && offsetof(SVGAShared, vgaOnly) == 109);
static_assert(offsetof(SVGAShared, paused) == 111 && offsetof(SVGAShared, rendererChanged) == 115);
static_assert(offsetof(SVGAShared, screenTargetTable) == 116);
static_assert(offsetof(SVGAShared, ioOwner) == 128 && offsetof(SVGAShared, memRegion) == 136);
static_assert(offsetof(SVGAShared, index) == 148 && offsetof(SVGAShared, registers) == 156);
static_assert(offsetof(SVGAShared, lastFifoPosition) == 416 &&
              offsetof(SVGAShared, palette) == 420);
static_assert(offsetof(SVGAShared, scratch) == 1444);
static_assert(offsetof(SVGAShared, numGuestDisplays) == 1700);
static_assert(offsetof(SVGAShared, displays) == 1708 && offsetof(SVGAShared, channel) == 1908);
static_assert(offsetof(SVGAShared, vbeStretchDAC) == 1957);
static_assert(offsetof(SVGAShared, cursorMoved) == 1962 && offsetof(SVGAShared, fifoOn) == 1964);
static_assert(offsetof(SVGAShared, vbeLatchedValue) == 1972);
static_assert(offsetof(SVGAShared, irqStatus) == 1984 && offsetof(SVGAShared, irqLevel) == 1992);
static_assert(offsetof(SVGAShared, commandBuffersPending) == 1996);
static_assert(offsetof(SVGAShared, commandBufferLock) == 2004);
static_assert(offsetof(SVGAShared, contexts) == 2016);
static_assert(offsetof(SVGAShared, regBusyLock) == 2576);
static_assert(offsetof(SVGAShared, waitingVCPUs) == 2592);
static_assert(offsetof(SVGAShared, acknowledged) == 2848 && offsetof(SVGAShared, traced) == 2856);
static_assert(offsetof(SVGAShared, call) == 2864 && sizeof(SVGAShared) == 2880);

inline constexpr SharedPerVM<SVGAShared> kSharedSVGA{"svgaStruct"};
inline constexpr SharedPerVM<uint8_t> kSharedSVGAPresent{"svgaPresent"};

// Gives the thread work. Both halves do it through these, on any thread and with any lock held.
// A busy thread looks again before it sleeps and isn't woken.
inline void SVGAThread_PostRequest(SVGAShared* svga, SVGARequest request) {
    svga->requests.fetch_or(1u << request);
    if (svga->threadBusy == 0) {
        MX_SignalEvent(&svga->semaphore);
    }
}
// For work that can wait some milliseconds: leaves a polling thread alone, too.
inline void SVGAThread_PostRequestLazy(SVGAShared* svga, SVGARequest request) {
    svga->requests.fetch_or(1u << request);
    if (svga->threadBusy == 0 && svga->threadPolling == 0) {
        MX_SignalEvent(&svga->semaphore);
    }
}

// A component of a palette entry: 0 red, 1 green, 2 blue.
void SVGA_SetPaletteByte(SVGAShared* svga, uint32_t entry, uint32_t component, uint8_t value);
inline uint8_t SVGA_GetPaletteByte(const SVGAShared* svga, uint32_t entry, uint32_t component) {
    return static_cast<uint8_t>(svga->palette[entry % 256] >> (16 - 8 * component));
}
inline void SVGA_SetPaletteByte(SVGAShared* svga, uint32_t entry, uint32_t component,
                                uint8_t value) {
    const uint32_t shift = 16 - 8 * component;
    std::atomic<uint32_t>& color = svga->palette[entry % 256];
    const uint32_t old = color;
    const uint32_t changed = (old & ~(0xFFu << shift)) | uint32_t{value} << shift;
    if (changed != old) {
        color = changed;
        if (svga->Get(SVGA_REG_ENABLE) == SVGA_ENABLE_ON) {
            SVGAThread_PostRequestLazy(svga, SVGA_REQUEST_PALETTE);
        }
    }
}

// Whether the thread has command buffers to run. With `commandBufferLock` held, after each change.
inline void SVGA_UpdateCmdBufPending(SVGAShared* svga) {
    const SVGACommandContext& normal = svga->contexts[0];
    const SVGACommandContext& priority = svga->contexts[1];
    svga->commandBuffersPending =
        priority.enabled != 0 &&
        ((normal.enabled != 0 && normal.queued != 0) || priority.queued != 0);
}

// ---- The process's own record ------------------------------------------------------------------

// A rectangle of pixels in guest memory, as FIFO commands and the checkpoint hold it.
struct SVGAGuestPtr {
    uint32_t gmrId;
    uint32_t offset;
};
inline constexpr uint32_t kSVGAGMRFrameBuffer = 0xFFFFFFFE;
inline constexpr uint32_t kSVGANoGMR = 0xFFFFFFFF;

struct SVGAGMRFB {
    SVGAGuestPtr ptr;
    uint32_t bytesPerLine;
    uint8_t bitsPerPixel;
    uint8_t colorDepth;
    uint16_t reserved;
};
static_assert(sizeof(SVGAGMRFB) == 16);

// Zeroed at power-on. Guarded by the user lock, but for what never changes while the machine runs.
struct SVGAUser {
    SVGAShared* shared;  // null while the machine has no adapter
    Device* device;
    MXUserRecLock* lock;  // stands for shared->lock

    // The memory behind BAR 2, by SVGAFifoRegister at first; null for a VGA-only adapter.
    std::atomic<uint32_t>* fifo;
    bool fifoExtended;       // the guest has left room for all registers
    uint32_t fifoCaps;       // SVGAFifoCapability
    bool legacy3dHWVersion;  // the oldest 3D drivers find the adapter's 3D version, too

    uint8_t* frameBuffer;  // the memory behind BAR 1
    uint32_t frameBufferBytes;
    uint32_t maxPrimaryBytes;     // all screens together
    uint32_t configuredVRAMSize;  // as the machine was powered on

    std::atomic<bool> inConsumer;  // the thread runs the guest's commands
    uint32_t requester;            // of its accesses to guest memory
    bool gbObjects;                // guest-backed objects are offered
    bool isRendererLost;           // and hasn't been replaced yet
    SVGAGMRFB gmrFB;
};
extern SVGAUser svgaUser;
