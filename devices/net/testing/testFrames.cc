// Frames for tests. Checksums are summed byte by byte, as RFC 1071 defines them.
#include "devices/net/testing/testFrames.h"

#include <netinet/in.h>

#include <algorithm>

#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr uint16_t kExperimentalType = 0x88B5;

void Append(Frame* frame, uint64_t value, size_t width) {
    frame->resize(frame->size() + width);
    StoreBigEndian(&frame->back() + 1 - width, value, width);
}

uint16_t Sum(std::span<const uint8_t> bytes, uint32_t sum) {
    for (size_t i = 0; i < bytes.size(); i++) {
        sum += i % 2 == 0 ? bytes[i] << 8 : bytes[i];
        sum = (sum & 0xFFFF) + (sum >> 16);
    }
    return static_cast<uint16_t>(sum);
}

Frame StartFrame(const MACAddress& destination, const MACAddress& source) {
    Frame frame(destination.begin(), destination.end());
    std::ranges::copy(source, std::back_inserter(frame));
    return frame;
}

}  // namespace

Frame TestDatagram::Build() const {
    const uint8_t protocol = tcp ? IPPROTO_TCP : IPPROTO_UDP;
    const size_t l4Length = HeaderLength() - L4Offset() + payload.size();
    const bool hasLengths = checksums != TestChecksums::ForSegmentation;
    Frame frame = StartFrame(destination, source);
    if (vlan >= 0) {
        Append(&frame, ETH_TYPE_VLAN << 16 | vlan, 4);
    }
    Append(&frame, ipv6 ? ETH_TYPE_IPV6 : ETH_TYPE_IPV4, 2);
    if (ipv6) {
        Append(&frame, 0x60000000, 4);
        Append(&frame, hasLengths * l4Length, 2);
        Append(&frame, protocol << 8 | 64, 2);
    } else {
        Append(&frame, 0x4500, 2);
        Append(&frame, hasLengths * (kIPv4HeaderSize + l4Length), 2);
        Append(&frame, uint32_t{ipId} << 16 | fragmentWord, 4);
        Append(&frame, 64 << 24 | protocol << 16, 4);
    }
    const size_t addresses = frame.size();
    for (const uint32_t address : {sourceAddress, destinationAddress}) {
        if (ipv6) {
            Append(&frame, 0x20010DB800000000, 8);
        }
        Append(&frame, address, ipv6 ? 8 : 4);
    }
    const uint16_t pseudoSum =
        Sum(std::span(frame).subspan(addresses), protocol + (hasLengths ? l4Length : 0));
    Append(&frame, uint32_t{sourcePort} << 16 | destinationPort, 4);
    if (tcp) {
        Append(&frame, uint64_t{sequence} << 32 | acknowledged, 8);
        Append(&frame, 0x5000FFFF | tcpFlags << 16, 4);
        Append(&frame, 0, 4);
    } else {
        Append(&frame, l4Length << 16, 4);
    }
    frame.insert(frame.end(), payload.begin(), payload.end());

    uint16_t field = pseudoSum;
    if (checksums == TestChecksums::Complete) {
        field = ~Sum(std::span(frame).subspan(L4Offset()), pseudoSum);
        field = field == 0 && !tcp ? 0xFFFF : field;
        if (!ipv6) {
            StoreBigEndian<uint16_t>(
                &frame[IPOffset() + kIPv4ChecksumOffset],
                ~Sum(std::span(frame).subspan(IPOffset(), kIPv4HeaderSize), 0));
        }
    }
    StoreBigEndian(&frame[ChecksumOffset()], field);
    return frame;
}

Frame TestDatagram::BuildWith(TestChecksums kind) const {
    TestDatagram copy = *this;
    copy.checksums = kind;
    return copy.Build();
}

std::vector<Frame> TestDatagram::BuildSegments(size_t mss) const {
    std::vector<Frame> frames;
    TestDatagram segment = *this;
    for (size_t start = 0; start < payload.size(); start += mss) {
        const size_t end = std::min(start + mss, payload.size());
        segment.payload.assign(payload.begin() + start, payload.begin() + end);
        segment.tcpFlags =
            end == payload.size() ? tcpFlags : tcpFlags & ~(kTCPFlagFIN | kTCPFlagPSH);
        frames.push_back(segment.BuildWith(TestChecksums::Complete));
        segment.ipId++;
        segment.sequence += mss;
    }
    return frames;
}

Frame TestFrame_Pattern(size_t length) {
    Frame bytes(length);
    for (size_t i = 0; i < length; i++) {
        bytes[i] = static_cast<uint8_t>(i * 37 + i / 251 + 1);
    }
    return bytes;
}

Frame TestFrame_Plain(const MACAddress& destination, size_t length, const MACAddress& source) {
    Frame frame = StartFrame(destination, source);
    Append(&frame, kExperimentalType, 2);
    std::ranges::copy(TestFrame_Pattern(length - kEthHeaderSize), std::back_inserter(frame));
    return frame;
}

Frame TestFrame_AsReceived(Frame frame) {
    frame.resize(std::max(frame.size(), kEthMinFrameSize) + kEthFCSSize);
    return frame;
}
