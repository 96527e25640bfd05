// What the endpoints' rings ask for: control requests to the pointer, and its reports.
//
// A transfer is looked at as a whole and done in one go, when all of its TRBs are there and their
// events have room. Until then none of it has been taken, and there is nothing to remember.
#include <algorithm>
#include <bit>
#include <span>
#include <utility>
#include <vector>

#include "devices/usb/usbTablet.h"
#include "devices/usb/xhciInt.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint32_t kMaxTRBs = 64;  // of a transfer
constexpr uint32_t kLength = 0x1FFFF;

struct Part {
    uint64_t address;
    XHCITRB trb;

    uint32_t Length() const { return trb.status & kLength; }
};

// The transfer at the front of an endpoint's ring.
struct Transfer {
    XHCIController* const controller;
    const uint32_t slot;
    const uint32_t endpointId;
    XHCIRing ring;  // behind what has been read
    std::vector<Part> parts = {};
    uint32_t transferred = 0;  // bytes, since the last Event Data TRB

    XHCIEndpoint* Endpoint() const { return controller->slots[slot - 1].Find(endpointId); }

    // Reads from a TRB of the first type to one of the last, with all that is chained to that.
    enum class Fetched { All, NotYet, Malformed };
    Fetched Fetch(XHCITRBType first, XHCITRBType last) {
        bool isAtLast = false;
        do {
            uint64_t address = 0;
            const std::optional<XHCITRB> trb = XHCIFetch(controller, &ring, &address);
            if (!trb) {
                return Fetched::NotYet;
            }
            parts.push_back({address, *trb});
            if (parts.size() == 1 && trb->Type() == XHCI_TRB_NO_OP) {
                return Fetched::All;
            }
            if (parts.front().trb.Type() != first || parts.size() == kMaxTRBs) {
                return Fetched::Malformed;
            }
            isAtLast = isAtLast || trb->Type() == last;
        } while (!isAtLast || parts.back().trb.Has(XHCI_TRB_CHAIN));
        return Fetched::All;
    }

    uint32_t Length() const {
        uint32_t length = 0;
        for (const Part& part : parts) {
            length += part.trb.Type() == XHCI_TRB_DATA_EVENT ? 0 : part.Length();
        }
        return length;
    }

    void PostEvent(const Part& part, XHCICode code, uint32_t length) const {
        const bool isData = part.trb.Type() == XHCI_TRB_DATA_EVENT;
        XHCIPostEvent(controller,
                      {isData ? part.trb.parameter : part.address, uint32_t{code} << 24 | length,
                       XHCITRB_OfType(XHCI_TRB_TRANSFER_DONE) | slot << 24 | endpointId << 16 |
                           (isData ? uint32_t{XHCI_TRB_EVENT_DATA} : 0)});
    }

    // The endpoint waits at that part until the guest has dealt with the error.
    void Fail(const Part& part, XHCICode code) const {
        XHCIEndpoint* const endpoint = Endpoint();
        PostEvent(part, code, part.trb.Type() == XHCI_TRB_DATA ? part.Length() : 0);
        endpoint->state =
            code == XHCI_TRB_ERROR ? XHCIEndpointState::Error : XHCIEndpointState::Halted;
        endpoint->ring = {part.address, part.trb.Has(XHCI_TRB_CYCLE)};
        endpoint->isRung = false;
        XHCIWriteEndpoint(controller, controller->slots[slot - 1], endpointId);
    }

    // Hands the guest the bytes, of which there may be fewer than it has room for.
    void Fill(std::span<const Part> places, std::span<const uint8_t> bytes) {
        XHCICode code = XHCI_SUCCESS;
        for (const Part& part : places) {
            if (part.trb.Type() == XHCI_TRB_DATA_EVENT) {
                const uint32_t length = std::exchange(transferred, 0);
                if (part.trb.Has(XHCI_TRB_EVENT)) {
                    PostEvent(part, code, length);
                }
                continue;
            }
            const auto length = std::min<uint32_t>(part.Length(), bytes.size());
            PhysMem_Write(part.trb.parameter, bytes.data(), length, 0, controller->requester);
            bytes = bytes.subspan(length);
            transferred += length;
            const uint32_t missing = part.Length() - length;
            const bool isFirstShort =
                missing != 0 && std::exchange(code, XHCI_SHORT_PACKET) != XHCI_SHORT_PACKET;
            if (part.trb.Has(XHCI_TRB_EVENT) ||
                (isFirstShort && part.trb.Has(XHCI_TRB_SHORT_EVENT))) {
                PostEvent(part, code, missing);
            }
        }
    }

    void Finish() const { Endpoint()->ring = ring; }
};

// Takes a No Op, which Linux leaves in the place of a transfer that it has given up.
bool SkipNoOp(const Transfer& transfer) {
    const Part& part = transfer.parts.front();
    if (part.trb.Type() != XHCI_TRB_NO_OP) {
        return false;
    }
    if (part.trb.Has(XHCI_TRB_EVENT)) {
        transfer.PostEvent(part, XHCI_SUCCESS, 0);
    }
    transfer.Finish();
    return true;
}

void DoRequest(Transfer* transfer) {
    XHCIController* const c = transfer->controller;
    const std::span<const Part> parts = transfer->parts;
    const auto status = std::ranges::find_if(
        parts, [](const Part& part) { return part.trb.Type() == XHCI_TRB_STATUS; });
    const std::span<const Part> data(parts.begin() + 1, status);
    const auto setup = std::bit_cast<USBSetup>(parts.front().trb.parameter);
    if (c->pointerSlot != transfer->slot || !c->IsPortActive()) {
        return transfer->Fail(parts.front(), XHCI_TRANSACTION_ERROR);
    }
    // No request that the pointer knows brings data.
    std::optional<std::vector<uint8_t>> answer;
    if (setup.IsIn() || setup.length == 0) {
        answer = c->pointer.Control(setup);
    }
    if (!answer) {
        return transfer->Fail(data.empty() ? *status : data.front(), XHCI_STALL);
    }
    answer->resize(std::min<size_t>(answer->size(), setup.length));
    transfer->Fill(data, *answer);
    transfer->Fill({status, parts.end()}, {});
    transfer->Finish();
}

}  // namespace

void XHCIRunControl(XHCIController* c, uint32_t slot) {
    XHCIEndpoint& endpoint = c->slots[slot - 1].control;
    while (endpoint.isRung) {
        Transfer transfer = {c, slot, kXHCIControlEndpoint, endpoint.ring};
        const Transfer::Fetched fetched = transfer.Fetch(XHCI_TRB_SETUP, XHCI_TRB_STATUS);
        if (fetched == Transfer::Fetched::NotYet) {
            endpoint.isRung = false;
        } else if (!XHCIHasRoom(*c, transfer.parts.size())) {
            return;
        } else if (fetched == Transfer::Fetched::Malformed) {
            transfer.Fail(transfer.parts.front(), XHCI_TRB_ERROR);
        } else if (!SkipNoOp(transfer)) {
            DoRequest(&transfer);
        }
    }
}

void XHCIRunReports(XHCIController* c, uint32_t slot) {
    XHCIEndpoint& endpoint = c->slots[slot - 1].reports;
    while (endpoint.isRung && c->pointerSlot == slot && c->IsPortActive() &&
           USBTablet_HasReport()) {
        // A driver that has just taken a report is about to ask for the next.
        Transfer transfer = {c, slot, kXHCIReportEndpoint, endpoint.ring};
        const Transfer::Fetched fetched = transfer.Fetch(XHCI_TRB_NORMAL, XHCI_TRB_NORMAL);
        if (fetched == Transfer::Fetched::NotYet || !XHCIHasRoom(*c, transfer.parts.size())) {
            return;
        }
        if (fetched == Transfer::Fetched::Malformed) {
            transfer.Fail(transfer.parts.front(), XHCI_TRB_ERROR);
        } else if (SkipNoOp(transfer)) {
            continue;
        } else if (transfer.Length() < USBPointerReport::kSize) {
            transfer.Fail(transfer.parts.front(), XHCI_BABBLE);
        } else {
            c->pointer.last = USBTablet_Take();
            transfer.Fill(transfer.parts, c->pointer.last.Encode());
            transfer.Finish();
        }
    }
}
