// For tests: TCP and UDP frames, built and checked without the code under test.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "devices/net/ethernet.h"

using Frame = std::vector<uint8_t>;

inline constexpr MACAddress kTestGuestMAC = {0x02, 0, 0, 1, 2, 3};
inline constexpr MACAddress kTestPeerMAC = {0x02, 0, 0, 9, 9, 9};

enum class TestChecksums {
    Complete,
    ForOffload,       // as a driver leaves them: the pseudo-header's sum, and none for IPv4
    ForSegmentation,  // the same without the length, which is 0 in the IP header too
};

struct TestDatagram {
    MACAddress destination = kTestPeerMAC;
    MACAddress source = kTestGuestMAC;
    int vlan = -1;  // the tag's control word; -1: no tag
    bool ipv6 = false;
    bool tcp = true;
    uint32_t sourceAddress = 0x0A00020F;  // of IPv6, the last four bytes
    uint32_t destinationAddress = 0xC0000201;
    uint16_t ipId = 0x1234;
    uint16_t fragmentWord = 0;
    uint16_t sourcePort = 1024;
    uint16_t destinationPort = 80;
    uint32_t sequence = 1000;
    uint32_t acknowledged = 77;
    uint8_t tcpFlags = 0x19;  // ACK, PSH and FIN
    Frame payload;
    TestChecksums checksums = TestChecksums::Complete;

    size_t IPOffset() const { return kEthHeaderSize + (vlan >= 0 ? kEthVLANTagSize : 0); }
    size_t L4Offset() const { return IPOffset() + (ipv6 ? kIPv6HeaderSize : kIPv4HeaderSize); }
    size_t ChecksumOffset() const {
        return L4Offset() + (tcp ? kTCPChecksumOffset : kUDPChecksumOffset);
    }
    size_t HeaderLength() const { return L4Offset() + (tcp ? kTCPHeaderSize : kUDPHeaderSize); }

    Frame Build() const;
    Frame BuildWith(TestChecksums kind) const;
    // The frames that a sender without segmentation offload would make of it.
    std::vector<Frame> BuildSegments(size_t mss) const;
};

Frame TestFrame_Pattern(size_t length);  // no two neighbouring bytes are equal
// Of a type that no protocol has.
Frame TestFrame_Plain(const MACAddress& destination, size_t length,
                      const MACAddress& source = kTestPeerMAC);
// As an adapter receives it: padded, and with a check sequence of zeros.
Frame TestFrame_AsReceived(Frame frame);
