// The text form of the filters that restrict with whom a guest may talk through its VMCI device:
//
//     action=d,protocol=s,direction=g,dstport=1024-;action=a,protocol=*,direction=*,dstport=*
//
// Each filter needs all four keys. "dstport" is "*", a number, or a range of which one end may be
// left out. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct VMCIFilterRecord {
    static constexpr uint32_t kHighestPort = 0xFFFFFFFE;

    // Each is written as the character at its place in "ad", "hqnds*" and "gh*".
    enum Action : uint8_t { ALLOW, DENY } action;
    enum Protocol : uint8_t {
        HYPERVISOR,  // no filter covers its resources 0 to 11
        QUEUE_PAIR,
        DOORBELL,
        DATAGRAM,
        STREAM,
        ANY_PROTOCOL
    } protocol;
    enum Direction : uint8_t { GUEST, HOST, BOTH } direction;  // HOST for the first two protocols
    uint32_t firstPort;                                        // or resource
    uint32_t lastPort;

    bool operator==(const VMCIFilterRecord&) const = default;
};
static_assert(sizeof(VMCIFilterRecord) == 12);

// Empty for a text with a fault, which `*error` then describes; it may be null.
std::optional<std::vector<VMCIFilterRecord>> FilterRules_Parse(std::string_view text,
                                                               std::string* error);
// Empty when a record has values that no text stands for.
std::optional<std::string> FilterRules_Format(std::span<const VMCIFilterRecord> records);
