// The registers of the xHCI controller, its ports, and the ring on which it tells of events.
#include <algorithm>
#include <cstring>

#include "devices/usb/usbTablet.h"
#include "devices/usb/xhciInt.h"
#include "lib/log/guestLog.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/time/timeTracker.h"

namespace {

// In one register access. More than drivers queue; rings can be circles without end.
constexpr uint32_t kMaxFetches = 4096;

constexpr uint32_t kHas64BitAddresses = 0x1;
constexpr uint32_t kTwoEventSegments = 0x10;  // as a power of two, from bit 4 on
// Reset, save and restore are acted upon by WriteCommand but not kept, so the guest reads them
// back as 0.
constexpr uint32_t kWritableCommand = XHCI_CMD_RUN | XHCI_CMD_INTERRUPTS | XHCI_CMD_SYSTEM_ERRORS;
// Writing a 1 clears these. The other bits, such as halted and error, can't be changed by writing
// the status register.
constexpr uint32_t kClearableStatus =
    XHCI_STS_EVENT | XHCI_STS_PORT_CHANGE | XHCI_STS_RESTORE_ERROR;
constexpr uint64_t kTRBAddress = ~uint64_t{0xF};
constexpr uint32_t kMicroframesPerSecond = 8000;

// Replaces one half and keeps the other. From 0x100000002, a high half of 5 gives 0x500000002, and
// a low half of 7 gives 0x100000007.
void SetHalf(uint64_t* value, bool isHigh, uint32_t half) {
    *value =
        isHigh ? uint64_t{half} << 32 | static_cast<uint32_t>(*value) : (*value >> 32 << 32) | half;
}

// ---- The event ring ----------------------------------------------------------------------------

uint32_t NumEventTRBs(const XHCIController& c) {
    uint32_t count = 0;
    for (const XHCIEventSegment& segment : c.segments) {
        count += segment.size;
    }
    return count;
}

// How many TRBs the guest has still to read.
std::optional<uint32_t> NumWaitingEvents(const XHCIController& c) {
    // Both places are counted in TRBs from the start of the first segment. With two segments of 4,
    // the controller at index 1 of the second (5) and the guest at index 2 of the first, (5 + 8 -
    // 0 - 2) % 8 = 3 events wait. Equal places mean 0. There is no answer when the guest's pointer
    // lies in no segment, which includes a ring without segments.
    const uint64_t read = c.eventsRead & kTRBAddress;
    const uint32_t next = c.nextEvent.index + (c.nextEvent.segment == 1 ? c.segments[0].size : 0);
    for (uint32_t first = 0; const XHCIEventSegment& segment : c.segments) {
        // The subtraction wraps for a pointer below the segment, hence the separate comparison
        // with the base.
        if (const uint64_t index = (read - segment.base) / sizeof(XHCITRB);
            read >= segment.base && index < segment.size) {
            const uint32_t total = NumEventTRBs(c);
            return (next + total - first - static_cast<uint32_t>(index)) % total;
        }
        first += segment.size;
    }
    return {};
}

// Runs at each write to either half of the table's address, but not when the number of segments is
// written. So the guest has to set the number first. Entries beyond that number stay zero.
void ReadSegments(XHCIController* c) {
    struct {
        uint64_t base;
        uint32_t size;
        uint32_t reserved;
    } entries[kXHCIEventSegments] = {};
    const uint32_t count = std::min(c->numSegments, kXHCIEventSegments);
    PhysMem_Read(c->segmentTable, entries, count * sizeof entries[0], 0, c->requester);
    for (uint32_t i = 0; i < kXHCIEventSegments; i++) {
        c->segments[i] = {entries[i].base & kTRBAddress, entries[i].size & 0xFFFF};
    }
    // Without a first segment there is no ring at all: XHCIHasRoom then refuses, and events and
    // commands wait.
    if (c->segments[0].size == 0) {
        c->segments = {};
    }
    // This also undoes a restored place, so a restore has to come after the table's address is
    // written.
    c->nextEvent = {};
}

void NoteEventsRead(XHCIController* c, bool isHigh, uint32_t value) {
    const uint64_t busy = c->eventsRead & XHCI_ERDP_BUSY;
    SetHalf(&c->eventsRead, isHigh, value);
    c->eventsRead &= ~uint64_t{XHCI_ERDP_BUSY};
    // The guest clears the busy bit by writing a 1 to it in the low half. SetHalf has just stored
    // the written bit as it was, so the old one is put back in the other cases.
    if (isHigh || (value & XHCI_ERDP_BUSY) == 0) {
        c->eventsRead |= busy;
    }
    // If the guest has left events unread, XHCIUpdateInterrupt raises another interrupt once the
    // busy bit is clear. If it has read them all, a pending notice is dropped.
    c->hasNewEvents = NumWaitingEvents(*c).value_or(0) != 0;
}

// The guest reads its ring anew after a sleep, but goes on where it was.
void Restore(XHCIController* c) {
    // The ring may be smaller than it was when the place was saved: index 10 in a segment of 8 is
    // refused, and the guest learns of it from the error bit.
    if (c->savedEvent && c->savedEvent->index < c->segments[c->savedEvent->segment].size) {
        c->nextEvent = *c->savedEvent;
    } else {
        c->status |= XHCI_STS_RESTORE_ERROR;
    }
}

// ---- Ports -------------------------------------------------------------------------------------

void NoteChange(XHCIController* c, uint32_t port, uint32_t change) {
    // A change that the guest hasn't yet cleared in the port's register is not told of again. The
    // bit in changedPorts remains until TellOfPorts has posted the event.
    if ((c->ports[port] & change) == 0) {
        c->ports[port] |= change;
        c->changedPorts |= 1u << port;
        c->status |= XHCI_STS_PORT_CHANGE;
    }
}

XHCILinkState GetLink(uint32_t port) {
    return static_cast<XHCILinkState>((port & XHCI_PORT_LINK_STATE) >> kXHCIPortLinkShift);
}
void SetLink(uint32_t* port, XHCILinkState state) {
    *port = (*port & ~XHCI_PORT_LINK_STATE) | state << kXHCIPortLinkShift;
}

// Only the steps from U0 to suspended, from suspended to resume, and from either of these back to
// U0 are made; other requests are ignored. Only the return to U0 sets a change bit, since the
// guest waits for that one.
void ChangeLink(XHCIController* c, uint32_t port, uint32_t wanted) {
    uint32_t* const status = &c->ports[port];
    const XHCILinkState now = GetLink(*status);
    if ((wanted == XHCI_LINK_SUSPENDED && now == XHCI_LINK_U0) ||
        (wanted == XHCI_LINK_RESUME && now == XHCI_LINK_SUSPENDED)) {
        SetLink(status, static_cast<XHCILinkState>(wanted));
    } else if (wanted == XHCI_LINK_U0 && (now == XHCI_LINK_SUSPENDED || now == XHCI_LINK_RESUME)) {
        SetLink(status, XHCI_LINK_U0);
        NoteChange(c, port, XHCI_PORT_LINK_CHANGE);
    }
}

void WritePort(XHCIController* c, uint32_t port, uint32_t value) {
    uint32_t* const status = &c->ports[port];
    *status &= ~(value & XHCI_PORT_CHANGES);
    *status = (*status & ~XHCI_PORT_WAKE) | (value & XHCI_PORT_WAKE);
    // An empty port still lets its change bits be cleared and its wake bits be set, but can't be
    // reset or enabled.
    if ((*status & XHCI_PORT_CONNECTED) == 0) {
        return;
    }
    if ((value & XHCI_PORT_RESET) != 0) {
        *status |= XHCI_PORT_ENABLED;
        // The reset is over within this register write. The device forgets its slot and state, so
        // the guest has to address it again before it gets reports.
        SetLink(status, XHCI_LINK_U0);
        NoteChange(c, port, XHCI_PORT_RESET_CHANGE);
        c->pointerSlot = 0;
        c->pointer = {};
    } else if ((value & XHCI_PORT_ENABLED) != 0) {
        *status &= ~XHCI_PORT_ENABLED;
        // A 1 written to the enabled bit disables the port. Hence a driver that writes back what
        // it has read must mask that bit.
        SetLink(status, XHCI_LINK_POLLING);
    } else if ((value & XHCI_PORT_WRITE_LINK_STATE) != 0 && (*status & XHCI_PORT_ENABLED) != 0) {
        ChangeLink(c, port, (value & XHCI_PORT_LINK_STATE) >> kXHCIPortLinkShift);
    }
}

// ---- Work --------------------------------------------------------------------------------------

void TellOfPorts(XHCIController* c) {
    for (uint32_t port = 0; port < c->numPorts; port++) {
        // With a full ring the bit stays set and a later run posts the event. The guest counts
        // ports from 1, so port 0 is told of as 0x01000000.
        if ((c->changedPorts & 1u << port) != 0 && XHCIHasRoom(*c, 1)) {
            c->changedPorts &= ~(1u << port);
            XHCIPostEvent(c, {uint64_t{port + 1} << 24, XHCI_SUCCESS << 24,
                              XHCITRB_OfType(XHCI_TRB_PORT_CHANGED)});
        }
    }
}

// Bell 0 belongs to the command ring, and bell n to slot n, which is slots[n - 1]. WriteRegister
// lets no number above kXHCISlots through.
void RingDoorbell(XHCIController* c, uint32_t number, uint32_t target) {
    if (!c->IsRunning()) {
        return;
    }
    if (number == 0) {
        c->commandsRun = true;
        return;
    }
    XHCISlot& slot = c->slots[number - 1];
    XHCIEndpoint* const endpoint = slot.Find(target);
    // A halted endpoint, or one in error, ignores the bell until a command has brought it to
    // Stopped.
    if (endpoint == nullptr || (endpoint->state != XHCIEndpointState::Running &&
                                endpoint->state != XHCIEndpointState::Stopped)) {
        return;
    }
    if (endpoint->state == XHCIEndpointState::Stopped) {
        endpoint->state = XHCIEndpointState::Running;
        XHCIWriteEndpoint(c, slot, target);
    }
    // Linux rings after a sleep, whether anybody reads reports or not.
    XHCIRing ring = endpoint->ring;
    // The fetch works on a copy of the ring, so it only looks whether a TRB is there and leaves
    // the endpoint's place alone. Once isRung is set, no memory is read.
    endpoint->isRung = endpoint->isRung || XHCIFetch(c, &ring);
}

void WriteCommand(XHCIController* c, uint32_t value) {
    if ((value & XHCI_CMD_RESET) != 0) {
        return XHCIReset(c);
    }
    c->command = value & kWritableCommand;
    // After an error the run bit has no effect on the halted state; only a reset gets the
    // controller going again.
    if ((value & XHCI_CMD_RUN) != 0 && (c->status & XHCI_STS_ERROR) == 0) {
        c->status &= ~XHCI_STS_HALTED;
        return;
    }
    c->status |= XHCI_STS_HALTED;
    // The guest has to ring bell 0 again after a restart. Save and restore are reached only in a
    // write that leaves the controller halted.
    c->commandsRun = false;
    if ((value & XHCI_CMD_SAVE) != 0) {
        c->savedEvent = c->nextEvent;
    }
    if ((value & XHCI_CMD_RESTORE) != 0) {
        Restore(c);
    }
}

// The place of the ring can be set only while it is stopped.
void WriteCommandRing(XHCIController* c, bool isHigh, uint32_t value) {
    if (c->commandsRun) {
        if (!isHigh && (value & (XHCI_CRCR_STOP | XHCI_CRCR_ABORT)) != 0) {
            // Stop and abort are the same here, because each command is finished within
            // XHCIRunCommands and none can be caught halfway. That function also posts the event
            // that tells of the stop.
            c->commandsRun = false;
            c->commandsStopped = true;
        }
        return;
    }
    // The low six bits are flags and not part of the address. The cycle bit comes with the low
    // half, so writing the high half leaves it alone.
    SetHalf(&c->commands.address, isHigh, isHigh ? value : value & ~0x3Fu);
    if (!isHigh) {
        c->commands.cycle = (value & XHCI_CRCR_CYCLE) != 0;
    }
}

// ---- Registers ---------------------------------------------------------------------------------

// A capability for each half of the ports: USB 2, then USB 3. Drivers make a hub of each.
uint32_t ReadProtocol(const XHCIController& c, uint32_t offset) {
    constexpr uint32_t kSupportedProtocol = 2, kName = 0x20425355;  // "USB "
    const bool isSecond = offset >= 0x10;
    const uint32_t half = c.numPorts / 2;
    switch (offset % 0x10) {
        case 0x0:
            // The second byte is the distance to the next capability in dwords: 0x10 / 4 = 4. The
            // second capability has 0 there, which ends the list.
            return isSecond ? 0x03000000 | kSupportedProtocol
                            : 0x02000000 | 0x10 / 4 << 8 | kSupportedProtocol;
        case 0x4:
            return kName;
        case 0x8:
            // The number of ports, then the first of them, counted from 1. Of 9 ports the first
            // half gets 4 from port 1 on (0x401), and the second 5 from port 5 on (0x505).
            return isSecond ? (c.numPorts - half) << 8 | (half + 1) : half << 8 | 1;
        default:
            return 0;
    }
}

uint32_t ReadRegister(const XHCIController& c, uint32_t offset) {
    // Relies on the 64-bit registers lying at multiples of 8, so that their upper halves are at
    // offsets with a remainder of 4.
    const auto half = [offset](uint64_t value) {
        return static_cast<uint32_t>(offset % 8 == 0 ? value : value >> 32);
    };
    if (offset >= kXHCIPorts && offset < kXHCIPorts + c.numPorts * kXHCIPortStride) {
        const uint32_t port = (offset - kXHCIPorts) / kXHCIPortStride;
        return offset % kXHCIPortStride == 0 ? c.ports[port] : 0;
    }
    if (offset >= kXHCIProtocols && offset < kXHCIProtocols + 0x20) {
        return ReadProtocol(c, offset - kXHCIProtocols);
    }
    switch (offset) {
        case XHCI_CAPLENGTH:
            return c.version << 16 | kXHCIOperational;
        case XHCI_HCSPARAMS1:
            return c.numPorts << 24 | 1 << 8 | kXHCISlots;
        case XHCI_HCSPARAMS2:
            return kTwoEventSegments;
        case XHCI_HCCPARAMS1:
            return kXHCIProtocols / 4 << 16 | kHas64BitAddresses;
        case XHCI_DBOFF:
            return kXHCIDoorbells;
        case XHCI_RTSOFF:
            return kXHCIRuntime;

        case XHCI_USBCMD:
            return c.command;
        case XHCI_USBSTS:
            return c.status;
        case XHCI_PAGESIZE:
            return 1;  // 4,096 bytes
        case XHCI_DNCTRL:
            return c.notifications;
        case XHCI_CRCR:
            // The address of the ring can't be read back; the guest only sees whether the ring
            // runs.
            return c.commandsRun ? uint32_t{XHCI_CRCR_RUNNING} : 0;
        case XHCI_DCBAAP:
        case XHCI_DCBAAP + 4:
            return half(c.contextTable);
        case XHCI_CONFIG:
            return c.maxSlots;

        case XHCI_MFINDEX: {
            // In 64 bits the product would overflow after about nine days at 3 GHz. The result
            // wraps after 0x4000 microframes of 125 microseconds, or about two seconds.
            const auto cycles = static_cast<unsigned __int128>(TimeTracker_GetApparentTime());
            return static_cast<uint32_t>(cycles * kMicroframesPerSecond / *ttApparentHz) & 0x3FFF;
        }
        case XHCI_IMAN:
            return c.interrupterFlags;
        case XHCI_IMOD:
            return c.moderation;
        case XHCI_ERSTSZ:
            return c.numSegments;
        case XHCI_ERSTBA:
        case XHCI_ERSTBA + 4:
            return half(c.segmentTable);
        case XHCI_ERDP:
        case XHCI_ERDP + 4:
            return half(c.eventsRead);
        default:
            return 0;
    }
}

void WriteRegister(XHCIController* c, uint32_t offset, uint32_t value) {
    if (offset >= kXHCIPorts && offset < kXHCIPorts + c->numPorts * kXHCIPortStride) {
        if (offset % kXHCIPortStride == 0) {
            WritePort(c, (offset - kXHCIPorts) / kXHCIPortStride, value);
        }
        return;
    }
    // The upper bound is inclusive because there is one bell more than slots, the first being that
    // of the commands.
    if (offset >= kXHCIDoorbells && offset <= kXHCIDoorbells + kXHCISlots * 4) {
        return RingDoorbell(c, (offset - kXHCIDoorbells) / 4, value & 0xFF);
    }
    const bool isHigh = offset % 8 != 0;  // of those with 64 bits
    switch (offset) {
        case XHCI_USBCMD:
            return WriteCommand(c, value);
        case XHCI_USBSTS:
            c->status &= ~(value & kClearableStatus);
            return;
        case XHCI_DNCTRL:
            c->notifications = value & 0xFFFF;
            return;
        case XHCI_CRCR:
        case XHCI_CRCR + 4:
            return WriteCommandRing(c, isHigh, value);
        case XHCI_DCBAAP:
        case XHCI_DCBAAP + 4:
            return SetHalf(&c->contextTable, isHigh, isHigh ? value : value & ~0x3Fu);
        case XHCI_CONFIG:
            // Kept as written, even above kXHCISlots; EnableSlot applies the smaller of the two.
            c->maxSlots = value & 0xFF;
            return;
        case XHCI_IMAN:
            // A 1 clears the pending bit and a 0 keeps it, whereas the enable bit is simply
            // copied. Writing only the enable bit thus leaves a pending interrupt pending.
            c->interrupterFlags =
                (c->interrupterFlags & XHCI_IMAN_PENDING & ~value) | (value & XHCI_IMAN_ENABLE);
            return;
        case XHCI_IMOD:
            c->moderation = value;
            return;
        case XHCI_ERSTSZ:
            c->numSegments = value & 0xFFFF;
            return;
        case XHCI_ERSTBA:
        case XHCI_ERSTBA + 4:
            SetHalf(&c->segmentTable, isHigh, isHigh ? value : value & ~0x3Fu);
            return ReadSegments(c);
        case XHCI_ERDP:
        case XHCI_ERDP + 4:
            return NoteEventsRead(c, isHigh, value);
        default:
            return;
    }
}

}  // namespace

bool XHCIHasRoom(const XHCIController& c, uint32_t events) {
    const std::optional<uint32_t> waiting = NumWaitingEvents(c);
    // One TRB is always left free, since a full ring would look like an empty one. With 8 TRBs and
    // 3 events waiting there is room for 4. At most total - 1 can wait, so the subtraction doesn't
    // wrap.
    return waiting && NumEventTRBs(c) - 1 - *waiting >= events;
}

// The caller must have asked XHCIHasRoom first, or events that the guest hasn't read are
// overwritten. The cycle bit is added here, so it must be 0 in what is passed.
void XHCIPostEvent(XHCIController* c, XHCITRB event) {
    XHCIEventPlace& next = c->nextEvent;
    const uint64_t address = c->segments[next.segment].base + next.index * sizeof event;
    event.control |= next.cycle ? uint32_t{XHCI_TRB_CYCLE} : 0;
    // The guest may be looking at the last dword, which tells that the event is there.
    constexpr size_t kBody = offsetof(XHCITRB, control);
    PhysMem_Write(address, &event, kBody, 0, c->requester);
    PhysMem_Write(address + kBody, &event.control, sizeof event.control, 0, c->requester);
    if (++next.index == c->segments[next.segment].size) {
        next.index = 0;
        // The second segment follows the first if it has entries. The cycle bit flips only on
        // coming back to the first segment, by which the guest tells new events from those of the
        // last round. With a single segment that is at each wrap.
        next.segment = next.segment == 0 && c->segments[1].size != 0;
        next.cycle ^= next.segment == 0;
    }
    c->hasNewEvents = true;
}

// Takes the next TRB and moves the ring past it. Nothing comes back if the guest hasn't filled
// that place yet, in which case the ring stays there. The address, if wanted, is that of the TRB
// returned and not of a link that led to it.
std::optional<XHCITRB> XHCIFetch(XHCIController* c, XHCIRing* ring, uint64_t* address) {
    // The count is shared by all rings, and only XHCIRun sets it back. Links count as well, so a
    // link that points to itself ends here.
    while (c->fetches++ < kMaxFetches) {
        XHCITRB trb;
        PhysMem_Read(ring->address, &trb, sizeof trb, 0, c->requester);
        if (trb.Has(XHCI_TRB_CYCLE) != ring->cycle) {
            return {};
        }
        if (trb.Type() != XHCI_TRB_LINK) {
            if (address != nullptr) {
                *address = ring->address;
            }
            ring->address += sizeof trb;
            return trb;
        }
        ring->address = trb.parameter & kTRBAddress;
        // A link with this flag closes the circle: TRBs of the next round carry the opposite cycle
        // bit.
        ring->cycle ^= trb.Has(XHCI_TRB_TOGGLE);
    }
    GUEST_LOG("XHCI: The guest's rings have no end. The controller stops.\n");
    c->status |= XHCI_STS_ERROR | XHCI_STS_HALTED;
    return {};
}

// Does the work that is due after a register write, a reset or a new pointer report. Commands go
// before the endpoints, so one that has just been configured is served in the same run. The
// interrupt comes after both, so that one covers all events posted. While paused, only the work is
// left out.
void XHCIRun(XHCIController* c) {
    if (c->IsRunning() && !c->isPaused) {
        TellOfPorts(c);
        XHCIRunCommands(c);
        for (uint32_t slot = 1; slot <= kXHCISlots; slot++) {
            XHCIRunControl(c, slot);
            XHCIRunReports(c, slot);
        }
    }
    // Reset at the end and not at the start, so that what a doorbell fetches counts towards the
    // run that follows it.
    c->fetches = 0;
    XHCIUpdateInterrupt(c);
    // The slot must be known to be nonzero before it serves as an index.
    USBTablet_SetListening(c->IsRunning() && c->pointerSlot != 0 && c->IsPortActive() &&
                           c->slots[c->pointerSlot - 1].reports.isRung);
}

void XHCIUpdateInterrupt(XHCIController* c) {
    constexpr uint32_t kWanted = XHCI_IMAN_PENDING | XHCI_IMAN_ENABLE;
    // While the busy bit is set the guest is still handling events, so hasNewEvents is kept for
    // later. NoteEventsRead clears the bit, and the run after that write gets here again.
    if (c->hasNewEvents && (c->eventsRead & XHCI_ERDP_BUSY) == 0) {
        c->hasNewEvents = false;
        c->eventsRead |= XHCI_ERDP_BUSY;
        c->interrupterFlags |= XHCI_IMAN_PENDING;
        c->status |= XHCI_STS_EVENT;
    }
    IntrSource* const source = &c->interrupt[0];
    const bool isWanted =
        (c->interrupterFlags & kWanted) == kWanted && (c->command & XHCI_CMD_INTERRUPTS) != 0;
    if (c->pci.intrType == PCIIntrType::INTx) {
        // The line follows the pending bit, and so stays up until the guest clears that bit or
        // disables the interrupt.
        IntrSource_Set(source, isWanted);
    } else if (isWanted) {
        // A message is sent for each change to a level other than 0, and acknowledges itself.
        constexpr uint32_t kToggle = 0x2;
        c->interrupterFlags &= ~XHCI_IMAN_PENDING;
        // The level goes from 0 to 3, then to 1, then to 3 again: it differs each time and is
        // never 0, so each call sends one message.
        IntrSource_Set(source, (source->level ^ kToggle) | 1);
    }
}

void XHCIReset(XHCIController* c) {
    // Only the base part goes back to its defaults; what XHCIController adds to it is kept.
    static_cast<XHCIState&>(*c) = {};
    for (uint32_t port = 0; port < c->numPorts; port++) {
        c->ports[port] = XHCI_PORT_POWER;
        SetLink(&c->ports[port], XHCI_LINK_NONE);
    }
    if (c->hasPointer) {
        c->ports[0] |= XHCI_PORT_CONNECTED | XHCI_PORT_FULL_SPEED;
        SetLink(&c->ports[0], XHCI_LINK_POLLING);
        // The device looks as if it had just been plugged in. The event for it waits until the
        // guest has set up a ring and started the controller.
        NoteChange(c, 0, XHCI_PORT_CONNECT_CHANGE);
    }
    // Brings the interrupt and the tablet's listening into line with the cleared registers.
    XHCIRun(c);
}

void XHCIAccessRegister(XHCIController* c, uint64_t offset, bool isWrite, uint32_t size,
                        void* buffer) {
    auto* const bytes = static_cast<uint8_t*>(buffer);
    const auto first = static_cast<uint32_t>(offset & ~uint64_t{3});
    if (!isWrite) {
        // Three dwords are enough for 8 bytes at any offset: from offset 3 they reach into the
        // third. A read of 2 bytes at offset 6 fetches the dword at 4 and copies from its byte 2
        // on.
        uint32_t dwords[3] = {};
        for (uint32_t i = 0; first + i * 4 < offset + size; i++) {
            dwords[i] = ReadRegister(*c, first + i * 4);
        }
        memcpy(bytes, reinterpret_cast<uint8_t*>(dwords) + offset % 4, size);
    } else if (offset % 4 == 0 && size % 4 == 0) {
        // Only whole, aligned dwords have an effect; other writes are dropped. A write of 8 bytes
        // becomes two, low half first, and the work is done once after both.
        for (uint32_t i = 0; i < size; i += 4) {
            uint32_t value;
            memcpy(&value, bytes + i, sizeof value);
            WriteRegister(c, first + i, value);
        }
        XHCIRun(c);
    }
}
