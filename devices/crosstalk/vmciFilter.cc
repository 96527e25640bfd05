/*
 * Turns parsed filter records into lists of port and resource ranges, one list for each protocol
 * and direction, and holds messages and doorbells against them. Installing builds a whole new set
 * on the side and moves it into the shared filters once the text has parsed. The checks only read
 * that set: messages to the host context go by the hypervisor, queue pair and doorbell lists,
 * those between contexts by the datagram and stream lists. With nothing installed the lists are
 * empty and everything passes.
 */
#include "devices/crosstalk/vmciFilter.h"

#include <algorithm>
#include <array>
#include <vector>

#include "devices/crosstalk/vmciFilterParse.h"
#include "devices/crosstalk/vmciInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

using Record = VMCIFilterRecord;
constexpr uint32_t kFirstFreeResource = 12;  // those below are the device's, and always open

// Both ends belong to the range, so a single port has first equal to last.
struct Rule {
    bool denies;
    uint32_t first;
    uint32_t last;

    bool operator==(const Rule&) const = default;
};
using Rules = std::vector<Rule>;
constexpr Rule kDenyAll = {true, 0, Record::kHighestPort};

// ANY_PROTOCOL is the size and not a valid index; a record for any protocol is stored once under
// each real one.
struct Filters {
    std::array<Rules, Record::ANY_PROTOCOL> toGuest;
    std::array<Rules, Record::ANY_PROTOCOL> toHost;
} filters;

bool Allows(const Rules& rules, uint32_t value) {
    const auto rule = std::ranges::find_if(
        rules, [=](const Rule& item) { return value >= item.first && value <= item.last; });
    return rule == rules.end() || !rule->denies;
}

// The parser cuts the reserved resources only out of records that name the hypervisor, so those
// for any protocol are cut here. A range of 5 to 20 becomes 12 to 20 for the hypervisor and stays
// whole for the rest; 5 to 9 adds nothing there.
void Add(Filters* set, const Record& record, uint8_t protocol) {
    Rule rule = {record.action == Record::DENY, record.firstPort, record.lastPort};
    if (record.protocol == Record::ANY_PROTOCOL && protocol == Record::HYPERVISOR) {
        if (rule.last < kFirstFreeResource) {
            return;
        }
        rule.first = std::max(rule.first, kFirstFreeResource);
    }
    const bool isBoth = record.direction == Record::BOTH;
    if (record.direction == Record::HOST || isBoth) {
        set->toHost[protocol].push_back(rule);
    }
    // Protocols before DOORBELL are checked only on the way to the host, so a record for both
    // directions adds no rule to their guest lists.
    if (record.direction == Record::GUEST || (isBoth && protocol >= Record::DOORBELL)) {
        set->toGuest[protocol].push_back(rule);
    }
}

// Sockets that are filtered by their ports need the resource that carries their control packets.
void KeepSocketsOpen(Filters* set) {
    const Rules all = {kDenyAll};
    // The comparison is exact: streams count as shut only if the list in each direction is that
    // single rule.
    if (set->toGuest[Record::STREAM] == all && set->toHost[Record::STREAM] == all) {
        return;
    }
    for (auto* group : {&set->toGuest, &set->toHost}) {
        Rules& datagrams = (*group)[Record::DATAGRAM];
        if (!Allows(datagrams, kVSockGuestResource)) {
            // Put in front, because the first matching rule decides; at the end, the rule that
            // denies the resource would still win.
            datagrams.insert(datagrams.begin(), {false, kVSockGuestResource, kVSockGuestResource});
        }
    }
}

// A datagram between machines, which may ask for a connection.
bool AllowsBetweenContexts(const std::array<Rules, Record::ANY_PROTOCOL>& group,
                           const VMCIMessage& message) {
    constexpr size_t kPacketSize = 32, kType = 1, kDestinationPort = 8;
    constexpr uint8_t kRequest = 1, kRequest2 = 11;
    const std::span<const uint8_t> payload = message.payload;
    if (!Allows(group[Record::DATAGRAM], message.destination.resource)) {
        return false;
    }
    // Only packets that ask for a connection carry a port to check, at bytes 8 to 11; other
    // packets pass on the datagram rules alone. The size is tested before the type is read.
    const bool isRequest = message.destination.resource == kVSockGuestResource &&
                           payload.size() == kPacketSize &&
                           (payload[kType] == kRequest || payload[kType] == kRequest2);
    return !isRequest || Allows(group[Record::STREAM],
                                LoadLittleEndian<uint32_t>(payload.data() + kDestinationPort));
}

}  // namespace

bool VMCIFilter_Install(const std::string& text) {
    std::string error;
    const auto records = FilterRules_Parse(text, &error);
    if (!records) {
        Log("VMCI:  %s\n", error.c_str());
        return false;
    }
    Filters set;
    for (const Record& record : *records) {
        for (uint8_t protocol = 0; protocol < Record::ANY_PROTOCOL; protocol++) {
            if (record.protocol == protocol || record.protocol == Record::ANY_PROTOCOL) {
                Add(&set, record, protocol);
            }
        }
    }
    // Has to wait until all records are in, since it judges the finished lists.
    KeepSocketsOpen(&set);
    filters = std::move(set);
    return true;
}

void VMCIFilter_Uninstall() { filters = {}; }

bool VMCIFilter_CheckToHost(const VMCIMessage& message) {
    constexpr size_t kHandleResource = 4, kHandleSize = 8;
    if (message.destination.context != kVMCIHostContext) {
        return AllowsBetweenContexts(filters.toHost, message);
    }
    const uint32_t resource = message.destination.resource;
    if (!Allows(filters.toHost[Record::HYPERVISOR], resource)) {
        return false;
    }
    const size_t size = message.payload.size();
    // These two requests name a second resource, in the handle that starts the payload, and it
    // must pass a list of its own. A notification of another size passes here, but NotifyDoorbell
    // refuses it.
    const bool allocates = resource == VMCI_RESOURCE_QUEUE_PAIR_ALLOC && size >= kVMCIAllocSize;
    const bool notifies = resource == VMCI_RESOURCE_DOORBELL_NOTIFY && size == kHandleSize;
    if (!allocates && !notifies) {
        return true;
    }
    return Allows(filters.toHost[allocates ? Record::QUEUE_PAIR : Record::DOORBELL],
                  LoadLittleEndian<uint32_t>(message.payload.data() + kHandleResource));
}

bool VMCIFilter_CheckToGuest(const VMCIMessage& message) {
    return AllowsBetweenContexts(filters.toGuest, message);
}

bool VMCIFilter_CheckDoorbell(VMCIHandle handle) {
    return Allows(filters.toGuest[Record::DOORBELL], handle.resource);
}
