// An xHCI controller with one device, the pointer, on its first port: the record, and what its
// files ask of each other.
//
//     xhciRegs.h         what the guest sees
//     xhci.cc            registers, ports, events and interrupts
//     xhciCommands.cc    the command ring: slots and endpoints
//     xhciTransfers.cc   the endpoints' rings
//     usbPointer.h       the device behind them
//     xhciDevice.cc      PCI function, life and checkpoint
//     usbTablet.h        where the pointer's reports come from
//
// All work is done in the register access that asks for it, and by the MKS thread when there is a
// report. So an idle controller costs nothing.
//
// The controller's lock (rank 640) guards the record and is held for every call here.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "devices/pci/pciDevice.h"
#include "devices/usb/usbPointer.h"
#include "devices/usb/xhciRegs.h"
#include "qev/main/device/device.h"

inline constexpr uint32_t kXHCISlots = 8;
inline constexpr uint32_t kXHCIMaxPorts = 15;
inline constexpr uint32_t kXHCIEventSegments = 2;

// A place in a ring that the guest fills.
struct XHCIRing {
    uint64_t address = 0;
    bool cycle = false;
};

struct XHCIEndpoint {
    XHCIEndpointState state = XHCIEndpointState::Disabled;
    uint32_t settings[2] = {};  // the context's first dwords without the state
    uint32_t lengths = 0;       // its fifth
    XHCIRing ring;
    bool isRung = false;  // the ring may have something to do
};

struct XHCISlot {
    bool isEnabled = false;
    XHCISlotState state = XHCISlotState::Enabled;
    uint32_t settings[3] = {};  // the context's first dwords
    uint64_t output = 0;        // where the guest sees the contexts; never read back
    XHCIEndpoint control;
    XHCIEndpoint reports;

    XHCIEndpoint* Find(uint32_t id) {
        return id == kXHCIControlEndpoint  ? &control
               : id == kXHCIReportEndpoint ? &reports
                                           : nullptr;
    }
    const XHCIEndpoint* Find(uint32_t id) const { return const_cast<XHCISlot*>(this)->Find(id); }
};

struct XHCIEventSegment {
    uint64_t base = 0;
    uint32_t size = 0;  // in TRBs
};

// Where the next event goes.
struct XHCIEventPlace {
    uint32_t segment = 0;
    uint32_t index = 0;
    bool cycle = true;
};

// All that a reset of the controller brings back to what it is here. Of the ports that holds but
// for the pointer's.
struct XHCIState {
    uint32_t command = 0;
    uint32_t status = XHCI_STS_HALTED;
    uint32_t notifications = 0;  // DNCTRL
    uint32_t maxSlots = 0;       // CONFIG
    uint64_t contextTable = 0;   // DCBAAP
    std::array<uint32_t, kXHCIMaxPorts> ports = {};
    uint32_t changedPorts = 0;  // a bit for each that the guest is still to be told of

    XHCIRing commands;
    bool commandsRun = false;
    bool commandsStopped = false;  // and the guest is still to be told

    uint32_t interrupterFlags = 0;  // IMAN
    uint32_t moderation = 0;        // IMOD
    uint32_t numSegments = 0;       // ERSTSZ
    uint64_t segmentTable = 0;      // ERSTBA
    std::array<XHCIEventSegment, kXHCIEventSegments> segments;
    XHCIEventPlace nextEvent;
    uint64_t eventsRead = 0;  // ERDP with its flag
    bool hasNewEvents = false;
    std::optional<XHCIEventPlace> savedEvent;  // by USBCMD's CSS

    std::array<XHCISlot, kXHCISlots> slots;  // from slot 1 on
    uint32_t pointerSlot = 0;                // the one that the pointer answers to; 0: none
    USBPointer pointer;
};

struct XHCIController : Device, XHCIState {
    explicit XHCIController(const std::string& deviceName);

    bool IsRunning() const {
        return (command & XHCI_CMD_RUN) != 0 && (status & XHCI_STS_ERROR) == 0 && pci.IsBusMaster();
    }
    // The pointer's port is enabled and not suspended.
    bool IsPortActive() const {
        return (ports[0] & (XHCI_PORT_ENABLED | XHCI_PORT_LINK_STATE)) == XHCI_PORT_ENABLED;
    }

    IntrSource interrupt[1] = {};
    PCIDevice pci;
    uint32_t requester = 0;
    uint32_t version = 0;  // HCIVERSION
    uint32_t numPorts = 0;
    bool hasPointer = true;
    bool isPaused = false;  // guest memory is being saved
    uint32_t fetches = 0;   // of TRBs, in the work at hand
};

// ---- xhci.cc -----------------------------------------------------------------------------------

void XHCIAccessRegister(XHCIController* controller, uint64_t offset, bool isWrite, uint32_t size,
                        void* buffer);
void XHCIReset(XHCIController* controller);
// Does what the guest has asked for and what has had to wait, as far as there is room for events.
void XHCIRun(XHCIController* controller);
void XHCIUpdateInterrupt(XHCIController* controller);

bool XHCIHasRoom(const XHCIController& controller, uint32_t events);
void XHCIPostEvent(XHCIController* controller, XHCITRB event);

// The TRB at that place, if the guest has filled it; links are followed. The place moves on behind
// it. `*address` (may be null) gets its own.
std::optional<XHCITRB> XHCIFetch(XHCIController* controller, XHCIRing* ring,
                                 uint64_t* address = nullptr);

// ---- xhciCommands.cc ---------------------------------------------------------------------------

void XHCIRunCommands(XHCIController* controller);
// Shows the guest the state of one of the slot's endpoints.
void XHCIWriteEndpoint(XHCIController* controller, const XHCISlot& slot, uint32_t endpoint);

// ---- xhciTransfers.cc --------------------------------------------------------------------------

// `slot` is its number.
void XHCIRunControl(XHCIController* controller, uint32_t slot);
void XHCIRunReports(XHCIController* controller, uint32_t slot);
