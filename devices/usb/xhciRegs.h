// The registers of an xHCI 1.0 controller and its structures in guest memory, as far as this one
// has them.
#pragma once

#include <cstdint>

// ---- Registers ---------------------------------------------------------------------------------

inline constexpr uint32_t kXHCIWindowSize = 0x4000;
inline constexpr uint32_t kXHCIOperational = 0x40;
inline constexpr uint32_t kXHCIPorts = kXHCIOperational + 0x400;
inline constexpr uint32_t kXHCIProtocols = 0x800;
inline constexpr uint32_t kXHCIRuntime = 0x1000;
inline constexpr uint32_t kXHCIDoorbells = 0x2000;

enum XHCIRegister : uint32_t {
    XHCI_CAPLENGTH = 0x00,  // and HCIVERSION in the upper half
    XHCI_HCSPARAMS1 = 0x04,
    XHCI_HCSPARAMS2 = 0x08,
    XHCI_HCCPARAMS1 = 0x10,
    XHCI_DBOFF = 0x14,
    XHCI_RTSOFF = 0x18,

    XHCI_USBCMD = kXHCIOperational + 0x00,
    XHCI_USBSTS = kXHCIOperational + 0x04,
    XHCI_PAGESIZE = kXHCIOperational + 0x08,
    XHCI_DNCTRL = kXHCIOperational + 0x14,
    XHCI_CRCR = kXHCIOperational + 0x18,  // 64 bits, as DCBAAP, ERSTBA and ERDP
    XHCI_DCBAAP = kXHCIOperational + 0x30,
    XHCI_CONFIG = kXHCIOperational + 0x38,

    XHCI_MFINDEX = kXHCIRuntime + 0x00,
    XHCI_IMAN = kXHCIRuntime + 0x20,  // of the only interrupter
    XHCI_IMOD = kXHCIRuntime + 0x24,
    XHCI_ERSTSZ = kXHCIRuntime + 0x28,
    XHCI_ERSTBA = kXHCIRuntime + 0x30,
    XHCI_ERDP = kXHCIRuntime + 0x38,
};
inline constexpr uint32_t kXHCIPortStride = 0x10;  // PORTSC is the first of a port's registers

enum XHCICommandBits : uint32_t {
    XHCI_CMD_RUN = 0x001,
    XHCI_CMD_RESET = 0x002,
    XHCI_CMD_INTERRUPTS = 0x004,
    XHCI_CMD_SYSTEM_ERRORS = 0x008,
    XHCI_CMD_SAVE = 0x100,
    XHCI_CMD_RESTORE = 0x200,
};

enum XHCIStatusBits : uint32_t {
    XHCI_STS_HALTED = 0x0001,
    XHCI_STS_EVENT = 0x0008,          // written 1 to clear
    XHCI_STS_PORT_CHANGE = 0x0010,    // likewise
    XHCI_STS_RESTORE_ERROR = 0x0400,  // likewise
    XHCI_STS_ERROR = 0x1000,          // only a reset helps
};

enum XHCICRCRBits : uint32_t {
    XHCI_CRCR_CYCLE = 0x1,
    XHCI_CRCR_STOP = 0x2,
    XHCI_CRCR_ABORT = 0x4,
    XHCI_CRCR_RUNNING = 0x8,
};

enum XHCIInterrupterBits : uint32_t {
    XHCI_IMAN_PENDING = 0x1,  // written 1 to clear
    XHCI_IMAN_ENABLE = 0x2,
    XHCI_ERDP_BUSY = 0x8,  // likewise
};

enum XHCIPortBits : uint32_t {
    XHCI_PORT_CONNECTED = 0x00000001,
    XHCI_PORT_ENABLED = 0x00000002,  // written 1 to clear
    XHCI_PORT_RESET = 0x00000010,
    XHCI_PORT_LINK_STATE = 0x000001E0,
    XHCI_PORT_POWER = 0x00000200,
    XHCI_PORT_FULL_SPEED = 0x00000400,
    XHCI_PORT_WRITE_LINK_STATE = 0x00010000,
    XHCI_PORT_CONNECT_CHANGE = 0x00020000,  // this and the next are written 1 to clear
    XHCI_PORT_RESET_CHANGE = 0x00200000,
    XHCI_PORT_LINK_CHANGE = 0x00400000,
    XHCI_PORT_CHANGES = 0x00FE0000,
    XHCI_PORT_WAKE = 0x0E000000,
};
inline constexpr int kXHCIPortLinkShift = 5;
enum XHCILinkState : uint32_t {
    XHCI_LINK_U0 = 0,
    XHCI_LINK_SUSPENDED = 3,
    XHCI_LINK_NONE = 5,
    XHCI_LINK_POLLING = 7,  // connected, but not enabled
    XHCI_LINK_RESUME = 15,
};

// ---- Rings -------------------------------------------------------------------------------------

// A transfer request block.
struct XHCITRB {
    uint64_t parameter;
    uint32_t status;
    uint32_t control;

    uint32_t Type() const { return control >> 10 & 0x3F; }
    bool Has(uint32_t flag) const { return (control & flag) != 0; }
};
static_assert(sizeof(XHCITRB) == 16);

enum XHCITRBFlags : uint32_t {
    XHCI_TRB_CYCLE = 0x001,
    XHCI_TRB_TOGGLE = 0x002,       // of a link
    XHCI_TRB_SHORT_EVENT = 0x004,  // an event when less was transferred
    XHCI_TRB_EVENT_DATA = 0x004,   // of a transfer event: its parameter is the guest's own
    XHCI_TRB_CHAIN = 0x010,
    XHCI_TRB_EVENT = 0x020,
    XHCI_TRB_BLOCK_SET_ADDRESS = 0x200,  // of Address Device
    XHCI_TRB_DECONFIGURE = 0x200,        // of Configure Endpoint
};
constexpr uint32_t XHCITRB_OfType(uint32_t type) { return type << 10; }

enum XHCITRBType : uint32_t {
    XHCI_TRB_NORMAL = 1,
    XHCI_TRB_SETUP = 2,
    XHCI_TRB_DATA = 3,
    XHCI_TRB_STATUS = 4,
    XHCI_TRB_LINK = 6,
    XHCI_TRB_DATA_EVENT = 7,
    XHCI_TRB_NO_OP = 8,

    XHCI_TRB_ENABLE_SLOT = 9,
    XHCI_TRB_DISABLE_SLOT = 10,
    XHCI_TRB_ADDRESS_DEVICE = 11,
    XHCI_TRB_CONFIGURE_ENDPOINT = 12,
    XHCI_TRB_EVALUATE_CONTEXT = 13,
    XHCI_TRB_RESET_ENDPOINT = 14,
    XHCI_TRB_STOP_ENDPOINT = 15,
    XHCI_TRB_SET_DEQUEUE = 16,
    XHCI_TRB_RESET_DEVICE = 17,
    XHCI_TRB_NO_OP_COMMAND = 23,

    XHCI_TRB_TRANSFER_DONE = 32,
    XHCI_TRB_COMMAND_DONE = 33,
    XHCI_TRB_PORT_CHANGED = 34,
};

enum XHCICode : uint32_t {
    XHCI_SUCCESS = 1,
    XHCI_BABBLE = 3,
    XHCI_TRANSACTION_ERROR = 4,
    XHCI_TRB_ERROR = 5,
    XHCI_STALL = 6,
    XHCI_NO_SLOTS = 9,
    XHCI_SLOT_NOT_ENABLED = 11,
    XHCI_ENDPOINT_NOT_ENABLED = 12,
    XHCI_SHORT_PACKET = 13,
    XHCI_PARAMETER_ERROR = 17,
    XHCI_CONTEXT_STATE_ERROR = 19,
    XHCI_COMMAND_RING_STOPPED = 24,
};

// ---- Contexts ----------------------------------------------------------------------------------

inline constexpr uint32_t kXHCIContextSize = 32;
inline constexpr uint32_t kXHCIControlEndpoint = 1;  // as doorbells and contexts number them
inline constexpr uint32_t kXHCIReportEndpoint = 3;   // IN 1

enum class XHCISlotState : uint32_t { Enabled = 0, Default = 1, Addressed = 2, Configured = 3 };
enum class XHCIEndpointState : uint32_t {
    Disabled = 0,
    Running = 1,
    Halted = 2,
    Stopped = 3,
    Error = 4,
};
enum XHCIEndpointType : uint32_t { XHCI_CONTROL = 4, XHCI_INTERRUPT_IN = 7 };
