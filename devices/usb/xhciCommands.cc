// The commands of the xHCI controller: the guest makes slots for devices, gives these addresses and
// configures their endpoints.
//
// There is one device, without other endpoints than for control requests and for reports. So most
// of what the guest asks for in its contexts is kept only to be shown to it again.
#include <algorithm>
#include <cstring>

#include "devices/usb/xhciInt.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

using Context = std::array<uint32_t, kXHCIContextSize / sizeof(uint32_t)>;

// What the guest asks for: flags, then the slot's context and those of endpoints 1 to 3.
struct InputContext {
    uint32_t dropFlags;
    uint32_t addFlags;
    uint32_t reserved[6];
    Context slot;
    Context endpoints[3];

    // Bit n stands for the nth context, the slot's being 0.
    bool Adds(uint32_t context) const { return (addFlags >> context & 1) != 0; }
    bool Drops(uint32_t context) const { return (dropFlags >> context & 1) != 0; }
};
// The structure is filled straight from the guest's memory, so its layout must match exactly: the
// flags take up as much as one context, followed by four contexts.
static_assert(sizeof(InputContext) == 5 * kXHCIContextSize);

// Of the slot's context.
constexpr uint32_t kRoute = 0xFFFFF;     // dword 0: through hubs
constexpr uint32_t kLastContext = 0x1F;  // from bit 27 on
constexpr int kLastContextShift = 27;
constexpr int kRootPortShift = 16;             // dword 1
constexpr uint32_t kExitLatency = 0xFFFF;      // dword 1
constexpr uint32_t kInterrupter = 0xFFC00000;  // dword 2
constexpr int kStateShift = 27;                // dword 3, above the address

// Of an endpoint's.
constexpr uint32_t kEndpointState = 0x7;      // dword 0
constexpr uint32_t kPacketSize = 0xFFFF0000;  // dword 1

constexpr uint64_t kRingAddress = ~uint64_t{0xF};
constexpr uint32_t kRingCycle = 0x1;

// The type is in bits 3 to 5: a dword of 0x00080038 gives 7.
uint32_t TypeOf(const Context& endpoint) { return endpoint[1] >> 3 & 7; }

// Copies the whole input at once, so the checks and the later use see the same values even if the
// guest changes its memory meanwhile.
InputContext ReadInput(const XHCIController& c, const XHCITRB& command) {
    InputContext input;
    PhysMem_Read(command.parameter & kRingAddress, &input, sizeof input, 0, c.requester);
    return input;
}

void WriteSlot(XHCIController* c, uint32_t number) {
    const XHCISlot& slot = c->slots[number - 1];
    // The slot's number serves as the device's address, which is unique without further
    // bookkeeping. The comparison relies on the order of the states: below Addressed the guest
    // sees 0.
    const uint32_t address = slot.state >= XHCISlotState::Addressed ? number : 0;
    const Context context = {slot.settings[0], slot.settings[1], slot.settings[2],
                             static_cast<uint32_t>(slot.state) << kStateShift | address};
    PhysMem_Write(slot.output, &context, sizeof context, 0, c->requester);
}

// The endpoint begins at the place that the guest names.
XHCIEndpoint Configure(const Context& wanted) {
    // Bit 0 of the place is the cycle bit to begin with: 0x1001 means a ring at 0x1000 whose first
    // TRBs have the bit set.
    const uint64_t place = uint64_t{wanted[3]} << 32 | wanted[2];
    return {.state = XHCIEndpointState::Running,
            .settings = {wanted[0] & ~kEndpointState, wanted[1]},
            .lengths = wanted[4],
            .ring = {place & kRingAddress, (place & kRingCycle) != 0}};
}

void DisableReports(XHCIController* c, XHCISlot* slot) {
    slot->reports = {};
    // The guest's copy must show the endpoint as disabled as well.
    XHCIWriteEndpoint(c, *slot, kXHCIReportEndpoint);
}

// ---- Commands for slots ------------------------------------------------------------------------

XHCICode EnableSlot(XHCIController* c, uint32_t* number) {
    // The guest may have allowed up to 255 slots, more than there are. If it has allowed none,
    // none is given out.
    const size_t allowed = std::min(c->maxSlots, kXHCISlots);
    for (uint32_t i = 0; i < allowed; i++) {
        if (!c->slots[i].isEnabled) {
            c->slots[i].isEnabled = true;
            *number = i + 1;
            return XHCI_SUCCESS;
        }
    }
    return XHCI_NO_SLOTS;
}

XHCICode DisableSlot(XHCIController* c, uint32_t number) {
    c->slots[number - 1] = {};
    // Frees the device as well, so that another slot can be addressed to it. Otherwise
    // AddressDevice would refuse each other slot until the port is reset.
    if (c->pointerSlot == number) {
        c->pointerSlot = 0;
    }
    return XHCI_SUCCESS;
}

XHCICode AddressDevice(XHCIController* c, uint32_t number, const XHCITRB& command) {
    constexpr uint32_t kSlotAndControl = 0x3;
    const bool blocksRequest = command.Has(XHCI_TRB_BLOCK_SET_ADDRESS);
    const InputContext input = ReadInput(*c, command);
    const Context& control = input.endpoints[kXHCIControlEndpoint - 1];
    XHCISlot* const slot = &c->slots[number - 1];
    // With the blocking flag the slot only gets to Default, from where a second command without
    // the flag gives the address. So Enabled allows both forms, and Default only the one without
    // the flag.
    if (slot->state != XHCISlotState::Enabled &&
        (blocksRequest || slot->state != XHCISlotState::Default)) {
        return XHCI_CONTEXT_STATE_ERROR;
    }
    if ((input.addFlags & kSlotAndControl) != kSlotAndControl || TypeOf(control) != XHCI_CONTROL) {
        return XHCI_PARAMETER_ERROR;
    }
    // Only a device that has just been reset listens to its first address.
    const bool isPointer =
        (input.slot[0] & kRoute) == 0 && (input.slot[1] >> kRootPortShift & 0xFF) == 1;
    // The pointer sits directly on root port 1. A slot for another place, a second slot for the
    // pointer, or a port that isn't active gets the error of a device that doesn't answer, and the
    // slot stays as it was.
    if (!isPointer || (c->pointerSlot != 0 && c->pointerSlot != number) || !c->IsPortActive()) {
        return XHCI_TRANSACTION_ERROR;
    }
    c->pointerSlot = number;
    // The table holds one 64-bit pointer for each slot, so that of slot 2 is 16 bytes in. It must
    // be read before WriteSlot and XHCIWriteEndpoint, which write to the place it names.
    PhysMem_Read(c->contextTable + number * sizeof slot->output, &slot->output, sizeof slot->output,
                 0, c->requester);
    slot->output &= ~uint64_t{0x3F};
    slot->state = blocksRequest ? XHCISlotState::Default : XHCISlotState::Addressed;
    std::copy_n(input.slot.begin(), std::size(slot->settings), slot->settings);
    slot->control = Configure(control);
    WriteSlot(c, number);
    XHCIWriteEndpoint(c, *slot, kXHCIControlEndpoint);
    return XHCI_SUCCESS;
}

XHCICode ConfigureEndpoint(XHCIController* c, uint32_t number, const XHCITRB& command) {
    // Besides the slot's own context only the report endpoint may be added. The control endpoint
    // is set up by AddressDevice, and asking for it here is an error.
    constexpr uint32_t kPossible = 1u | 1u << kXHCIReportEndpoint;
    XHCISlot* const slot = &c->slots[number - 1];
    if (slot->state < XHCISlotState::Addressed) {
        return XHCI_CONTEXT_STATE_ERROR;
    }
    // Needs no input context, so none is read.
    if (command.Has(XHCI_TRB_DECONFIGURE)) {
        DisableReports(c, slot);
        slot->state = XHCISlotState::Addressed;
        WriteSlot(c, number);
        return XHCI_SUCCESS;
    }
    const InputContext input = ReadInput(*c, command);
    const Context& reports = input.endpoints[kXHCIReportEndpoint - 1];
    const bool addsReports = input.Adds(kXHCIReportEndpoint);
    if ((input.addFlags & ~kPossible) != 0 ||
        (addsReports && TypeOf(reports) != XHCI_INTERRUPT_IN)) {
        return XHCI_PARAMETER_ERROR;
    }
    // Dropping comes before adding: a guest that sets both flags gets the endpoint anew, with the
    // ring it names now.
    if (input.Drops(kXHCIReportEndpoint)) {
        DisableReports(c, slot);
    }
    if (addsReports) {
        slot->reports = Configure(reports);
        XHCIWriteEndpoint(c, *slot, kXHCIReportEndpoint);
    }
    // Whether the slot counts as configured depends on the endpoint alone, so a command that adds
    // and drops nothing keeps the state right.
    slot->state = slot->reports.state == XHCIEndpointState::Disabled ? XHCISlotState::Addressed
                                                                     : XHCISlotState::Configured;
    // Only the number of the last context is taken over; the rest of the dword stays as it was
    // when the device was addressed. A last context of 3 is 0x18000000 here.
    slot->settings[0] = (slot->settings[0] & ~(kLastContext << kLastContextShift)) |
                        (input.slot[0] & kLastContext << kLastContextShift);
    WriteSlot(c, number);
    return XHCI_SUCCESS;
}

XHCICode EvaluateContext(XHCIController* c, uint32_t number, const XHCITRB& command) {
    XHCISlot* const slot = &c->slots[number - 1];
    if (slot->state == XHCISlotState::Enabled) {
        return XHCI_CONTEXT_STATE_ERROR;
    }
    // Takes over only the named bits. With kPacketSize, an old 0x00080020 and a wanted 0x00400000
    // give 0x00400020.
    const auto take = [](uint32_t* value, uint32_t wanted, uint32_t bits) {
        *value = (*value & ~bits) | (wanted & bits);
    };
    const InputContext input = ReadInput(*c, command);
    if (input.Adds(0)) {
        take(&slot->settings[1], input.slot[1], kExitLatency);
        take(&slot->settings[2], input.slot[2], kInterrupter);
        WriteSlot(c, number);
    }
    if (input.Adds(kXHCIControlEndpoint)) {
        // Drivers need this when the device's descriptor names another packet size than they
        // assumed at first.
        take(&slot->control.settings[1], input.endpoints[0][1], kPacketSize);
        XHCIWriteEndpoint(c, *slot, kXHCIControlEndpoint);
    }
    return XHCI_SUCCESS;
}

XHCICode ResetDevice(XHCIController* c, uint32_t number) {
    XHCISlot* const slot = &c->slots[number - 1];
    if (slot->state < XHCISlotState::Addressed) {
        return XHCI_CONTEXT_STATE_ERROR;
    }
    DisableReports(c, slot);
    slot->state = XHCISlotState::Default;
    // Resetting the port has cleared pointerSlot. This ties the device to its slot again, unless
    // another slot has taken it, and the guest can then address it from Default.
    if (c->pointerSlot == 0) {
        c->pointerSlot = number;
    }
    WriteSlot(c, number);
    return XHCI_SUCCESS;
}

// ---- Commands for endpoints --------------------------------------------------------------------

XHCICode ChangeEndpoint(XHCIController* c, XHCISlot* slot, const XHCITRB& command) {
    using enum XHCIEndpointState;
    const uint32_t id = command.control >> 16 & 0x1F;
    XHCIEndpoint* const endpoint = slot->Find(id);
    if (endpoint == nullptr || endpoint->state == Disabled) {
        return XHCI_ENDPOINT_NOT_ENABLED;
    }
    const XHCIEndpointState state = endpoint->state;
    const uint32_t type = command.Type();
    // Stopping needs a running endpoint, resetting a halted one, and setting the place one that is
    // stopped or in error. So a guest that recovers from a halt must reset first and then set the
    // place. Each of them ends in Stopped.
    if (type == XHCI_TRB_STOP_ENDPOINT    ? state != Running
        : type == XHCI_TRB_RESET_ENDPOINT ? state != Halted
                                          : state != Stopped && state != Error) {
        return XHCI_CONTEXT_STATE_ERROR;
    }
    if (type == XHCI_TRB_SET_DEQUEUE) {
        endpoint->ring = {command.parameter & kRingAddress, (command.parameter & kRingCycle) != 0};
    }
    endpoint->state = Stopped;
    // Work goes on only after the next doorbell. For the pointer's report endpoint this also means
    // that XHCIRun ends the listening, which empties the tablet's queue.
    endpoint->isRung = false;
    XHCIWriteEndpoint(c, *slot, id);
    return XHCI_SUCCESS;
}

// `*number` is the slot that the completion names.
XHCICode Execute(XHCIController* c, const XHCITRB& command, uint32_t* number) {
    *number = command.control >> 24;
    switch (command.Type()) {
        case XHCI_TRB_NO_OP_COMMAND:
            *number = 0;
            return XHCI_SUCCESS;
        case XHCI_TRB_ENABLE_SLOT:
            *number = 0;
            // The completion names the new slot, or 0 if there was none left.
            return EnableSlot(c, number);
        default:
            break;
    }
    // The range is checked before the number is used as an index. The commands after this point
    // can thus rely on an enabled slot.
    if (*number == 0 || *number > kXHCISlots || !c->slots[*number - 1].isEnabled) {
        // A type above the known commands is an error of the TRB itself, whatever slot it names.
        return command.Type() <= XHCI_TRB_RESET_DEVICE ? XHCI_SLOT_NOT_ENABLED : XHCI_TRB_ERROR;
    }
    switch (command.Type()) {
        case XHCI_TRB_DISABLE_SLOT:
            return DisableSlot(c, *number);
        case XHCI_TRB_ADDRESS_DEVICE:
            return AddressDevice(c, *number, command);
        case XHCI_TRB_CONFIGURE_ENDPOINT:
            return ConfigureEndpoint(c, *number, command);
        case XHCI_TRB_EVALUATE_CONTEXT:
            return EvaluateContext(c, *number, command);
        case XHCI_TRB_RESET_DEVICE:
            return ResetDevice(c, *number);
        case XHCI_TRB_RESET_ENDPOINT:
        case XHCI_TRB_STOP_ENDPOINT:
        case XHCI_TRB_SET_DEQUEUE:
            return ChangeEndpoint(c, &c->slots[*number - 1], command);
        default:
            return XHCI_TRB_ERROR;
    }
}

void PostCompletion(XHCIController* c, uint64_t command, XHCICode code, uint32_t slot) {
    XHCIPostEvent(
        c, {command, uint32_t{code} << 24, XHCITRB_OfType(XHCI_TRB_COMMAND_DONE) | slot << 24});
}

}  // namespace

// The id must be one that Find knows, as the result isn't checked. The slot must have been
// addressed before, since that is what sets its output.
void XHCIWriteEndpoint(XHCIController* c, const XHCISlot& slot, uint32_t id) {
    const XHCIEndpoint& endpoint = *slot.Find(id);
    // Shows the guest where the controller goes on in the ring, with the cycle bit in bit 0. A
    // driver that has stopped an endpoint can look there.
    const uint64_t place = endpoint.ring.address | endpoint.ring.cycle;
    const Context context = {endpoint.settings[0] | static_cast<uint32_t>(endpoint.state),
                             endpoint.settings[1], static_cast<uint32_t>(place),
                             static_cast<uint32_t>(place >> 32), endpoint.lengths};
    // The slot's own context comes first, so that of endpoint 3 begins three contexts in.
    PhysMem_Write(slot.output + id * kXHCIContextSize, &context, sizeof context, 0, c->requester);
}

void XHCIRunCommands(XHCIController* c) {
    // Told before further commands run, so the guest sees the stop ahead of the completions that
    // follow a new start. The address is that of the next command, not of one that was done.
    if (c->commandsStopped && XHCIHasRoom(*c, 1)) {
        c->commandsStopped = false;
        PostCompletion(c, c->commands.address, XHCI_COMMAND_RING_STOPPED, 0);
    }
    // Room is checked before the fetch because a command once taken can't be put back, and each
    // one needs a completion. With a full ring the commands wait until the guest has read events.
    while (c->commandsRun && XHCIHasRoom(*c, 1)) {
        uint64_t address = 0;
        const std::optional<XHCITRB> command = XHCIFetch(c, &c->commands, &address);
        if (!command) {
            // commandsRun stays set, so the next run looks at the ring again even without a
            // doorbell.
            return;
        }
        uint32_t slot = 0;
        const XHCICode code = Execute(c, *command, &slot);
        PostCompletion(c, address, code, slot);
    }
}
