// The work that adapters offer to take off the guest: checksums, VLAN tags and segmentation.
//
// Requests come from the guest and received frames from anywhere; neither is trusted. Any thread
// that may use guest memory.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "devices/net/mac.h"

// What is to be done to a frame. Offsets count from its start, before a tag is inserted. "ipc" is
// the IPv4 header's checksum, "tuc" that of TCP or UDP, whose field holds the sum of the
// pseudo-header beforehand: for segmentation, without the length.
struct NetPktOffload {
    bool ipcEnable;  // both are implied by segmentation
    bool tucEnable;
    uint16_t ipcStart;
    uint16_t ipcLen;
    uint16_t ipcOffset;  // of the checksum's field
    uint16_t tucStart;
    uint16_t tucLen;  // only checked: the sum runs to the end of the frame
    uint16_t tucOffset;

    uint16_t mss;     // bytes of payload in a segment; 0: no segmentation
    uint16_t hdrLen;  // of all headers, which every segment repeats
    uint32_t payLen;
    bool tsoIPv4;  // else IPv6
    bool tsoTCP;   // else UDP

    bool pseudoValid;  // pseudoCsum takes the place of what the field holds
    uint16_t pseudoCsum;
    uint32_t vlanTag;  // type in the upper half, control word in the lower; 0: none
};

// A frame that is ready to be sent. Its bytes follow the record.
struct NetPktSegment {
    NetPktSegment* next;
    uint16_t length;

    uint8_t* Bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
    std::span<const uint8_t> Frame() const {
        return {reinterpret_cast<const uint8_t*>(this + 1), length};
    }
};

void NetPkt_FreeSegments(NetPktSegment* first);  // all of them
struct NetPktSegmentsDeleter {
    void operator()(NetPktSegment* first) const { NetPkt_FreeSegments(first); }
};
using NetPktSegments = std::unique_ptr<NetPktSegment, NetPktSegmentsDeleter>;

// Null, with lines in the log, when the request doesn't fit the frame or a segment would be longer
// than kMACMaxFrameSize.
NetPktSegments NetPkt_TxOffload(const MACAdapter* adapter, const MACSGList& frame,
                                const NetPktOffload& offload);

// For guests that only say what they want: completes a request whose enables, mss, pseudoValid and
// vlanTag are set from the frame's own headers, which must be in its first piece. False for a
// frame that the request can't apply to.
[[nodiscard]] bool NetPkt_ParseTxHeaders(const MACAdapter* adapter, const MACSGList& frame,
                                         NetPktOffload* offload);

struct NetPktRxInfo {
    bool ipv4;
    bool ipv6;
    bool fragment;
    bool firstFragment;  // of IPv4
    bool tcp;
    bool udp;
    bool ipChecked;
    bool ipChecksumOk;  // of IPv4
    bool l4ChecksumOk;  // never for a fragment
    uint16_t ipId;
    uint16_t l4Offset;  // where TCP's or UDP's header would begin

    bool operator==(const NetPktRxInfo&) const = default;
};

// `frame` has no check sequence. All is clear for one that is not IP, or malformed.
NetPktRxInfo NetPkt_ProcessRxOffload(std::span<const uint8_t> frame);

// What an Ethernet frame carries, behind up to two VLAN tags or a SNAP header.
struct NetPktPayload {
    uint16_t type;
    size_t offset;
};
// Empty for a frame that is too short to tell, and for LLC without SNAP.
std::optional<NetPktPayload> NetPkt_FindPayload(std::span<const uint8_t> frame);
