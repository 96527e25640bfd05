// The receive ring of the e1000 adapters. Every frame takes one descriptor of queue 0.
//
// A frame is filtered and checked in a buffer of ours before the guest sees any of it.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <numeric>
#include <optional>

#include "devices/e1000/e1000Int.h"
#include "devices/net/netPkt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/poll/poll.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

using Format = E1000RxFilter::Format;

constexpr uint32_t kMinFrameSize = kEthHeaderSize + kEthFCSSize;
// A flood of frames that are dropped mustn't keep the thread here.
constexpr int kMaxDropsPerPass = 256;

constexpr uint16_t kTagCFI = 0x1000;
constexpr uint16_t kTagId = 0x0FFF;
constexpr uint32_t kTableBitIndex = 0x0FFF;
constexpr uint32_t kErrorsShift = 24;
constexpr uint32_t kExtendedStatusBits = 0x000FFFFF;

constexpr int64_t kWatchPeriodUs = 500'000;
constexpr uint32_t kChecksBeforeBlocking = 3;
constexpr uint32_t kChecksBeforeDraining = 10;

uint32_t complaints = 0;  // a guest or the network can repeat each of them without end

// A frame on its way to the guest, with what its descriptor will say.
struct Frame {
    std::span<uint8_t> bytes;
    uint32_t status = E1000_RXD_STAT_DD;
    uint8_t errors = 0;
    uint16_t vlanTag = 0;
    NetPktRxInfo info = {};
    uint16_t checksum = 0;
    uint16_t ipId = 0;
    std::array<uint16_t, 4> lengths = {};  // in each buffer
};

// ---- Filters -----------------------------------------------------------------------------------

bool TableHas(const E1000Adapter& adapter, E1000Register table, uint32_t bit) {
    return (adapter.Reg(table + bit / 32 * sizeof(uint32_t)) >> bit % 32 & 1) != 0;
}

bool PassesMulticastCheck(const E1000Adapter& adapter, Frame* frame) {
    const MACAddress destination = Eth_LoadAddress(frame->bytes.data());
    if (!adapter.filter.checkMulticast || !Eth_IsGroupAddress(destination) ||
        destination == kEthBroadcast ||
        std::ranges::binary_search(adapter.filter.multicastAddresses, destination)) {
        return true;
    }
    constexpr uint32_t kShifts[] = {4, 3, 2, 0};  // by RCTL.MO, of the address's last two bytes
    const uint32_t shift = kShifts[E1000_Field(adapter.Reg(E1000_RCTL), E1000_RCTL_MO)];
    frame->status |= E1000_RXD_STAT_PIF;
    return TableHas(adapter, E1000_MTA,
                    LoadLittleEndian<uint16_t>(&destination[4]) >> shift & kTableBitIndex);
}

// Takes the tag out where the guest wants that.
bool PassesVLANCheck(const E1000Adapter& adapter, Frame* frame) {
    uint8_t* const bytes = frame->bytes.data();
    if (frame->bytes.size() < kMinFrameSize + kEthVLANTagSize ||
        LoadBigEndian<uint16_t>(bytes + kEthTypeOffset) != adapter.Reg(E1000_VET)) {
        return true;
    }
    const auto control = [&adapter](uint32_t bits) { return adapter.Has(E1000_RCTL, bits); };
    const auto tag = LoadBigEndian<uint16_t>(bytes + kEthHeaderSize);
    if (control(E1000_RCTL_VFE) &&
        ((control(E1000_RCTL_CFIEN) && ((tag & kTagCFI) != 0) != control(E1000_RCTL_CFI)) ||
         !TableHas(adapter, E1000_VFTA, tag & kTagId))) {
        return false;
    }
    if (adapter.Has(E1000_CTRL, E1000_CTRL_VME)) {
        memmove(bytes + kEthVLANTagSize, bytes, kEthTypeOffset);
        frame->bytes = frame->bytes.subspan(kEthVLANTagSize);
        frame->status |= E1000_RXD_STAT_VP;
        frame->vlanTag = tag;
    }
    return true;
}

// ---- Checksums ---------------------------------------------------------------------------------

void CheckSums(const E1000Adapter& adapter, std::span<const uint8_t> bytes, Frame* frame) {
    if (!adapter.Has(E1000_RXCSUM, E1000_RXCSUM_IPOFL | E1000_RXCSUM_TUOFL)) {
        return;
    }
    const NetPktRxInfo& info = frame->info = NetPkt_ProcessRxOffload(bytes);
    if (info.ipv4) {
        frame->status |= E1000_RXD_STAT_IPCS;
        frame->errors |= info.ipChecksumOk ? 0u : E1000_RXD_ERR_IPE;
    }
    if ((info.tcp || info.udp) && !info.fragment) {
        frame->status |=
            E1000_RXD_STAT_TCPCS | (info.udp && adapter.IsExpress()) * E1000_RXD_STAT_UDPCS;
        frame->errors |= info.l4ChecksumOk ? 0u : E1000_RXD_ERR_TCPE;
    }
}

void AddExtendedStatus(const E1000Adapter& adapter, std::span<const uint8_t> bytes, Frame* frame) {
    const NetPktRxInfo& info = frame->info;
    const bool l4 = info.tcp || info.udp;
    frame->status &= ~E1000_RXD_STAT_PIF;
    if (info.ipv4) {
        frame->status |= l4 ? E1000_RXD_TYPE_IPV4_L4 : E1000_RXD_TYPE_IPV4;
    } else if (info.ipv6) {
        frame->status |= l4 ? E1000_RXD_TYPE_IPV6_L4 : E1000_RXD_TYPE_IPV6;
    }
    if (adapter.Has(E1000_RXCSUM, E1000_RXCSUM_PCSD)) {
        return;
    }
    if (info.ipv4 && info.fragment) {
        frame->ipId = info.ipId;
        frame->status |= E1000_RXD_STAT_IPIDV;
    }
    if (info.firstFragment && info.udp && adapter.Has(E1000_RXCSUM, E1000_RXCSUM_IPPCSE) &&
        info.l4Offset + kUDPHeaderSize <= bytes.size()) {
        bytes = bytes.subspan(info.l4Offset);
        frame->status |=
            (LoadBigEndian<uint16_t>(&bytes[kUDPChecksumOffset]) != 0) * E1000_RXD_STAT_UDPV;
    }
    frame->checksum = InetCsum_Partial(bytes.data(), bytes.size());
}

// Counts, filters and checks a frame of the MAC layer. False when it is dropped.
bool Accept(E1000Adapter* adapter, Frame* frame) {
    const auto received = static_cast<uint32_t>(frame->bytes.size());
    adapter->Reg(E1000_TPR)++;
    adapter->Reg(E1000_PRC64 + E1000SizeClass(received) * sizeof(uint32_t))++;
    E1000CountOctets(adapter, E1000_TORL, received);
    if (received < kMinFrameSize || received > kE1000MaxFrameSize ||
        !PassesMulticastCheck(*adapter, frame) || !PassesVLANCheck(*adapter, frame)) {
        return false;
    }
    const auto length = static_cast<uint32_t>(frame->bytes.size());
    const std::span<uint8_t> withoutFCS = frame->bytes.first(length - kEthFCSSize);
    if (adapter->Has(E1000_RCTL, E1000_RCTL_SECRC)) {
        frame->bytes = withoutFCS;
    }
    const auto& sizes = adapter->filter.bufferSizes;
    if (frame->bytes.size() > std::accumulate(sizes.begin(), sizes.end(), 0u)) {
        WarningThrottled(&complaints, "E1000: Rx: Receive returned %d\n", kMACBufferTooSmall);
        return false;
    }
    adapter->Reg(E1000_GPRC)++;
    E1000CountOctets(adapter, E1000_GORCL, length);
    if (length < adapter->Reg(E1000_RSRPD)) {
        adapter->Reg(E1000_ICR) |= E1000_ICR_SRPD;
    }
    frame->status |= E1000_RXD_STAT_EOP;
    CheckSums(*adapter, withoutFCS, frame);
    if (adapter->filter.format != Format::Legacy) {
        AddExtendedStatus(*adapter, withoutFCS, frame);
    }
    return true;
}

// ---- Descriptors -------------------------------------------------------------------------------

// As the guest hands a descriptor over. Without packet split the second word is what a write-back
// has left there, and the other two are not read.
using BufferAddresses = std::array<uint64_t, 4>;

uint32_t SlotsPerDescriptor(const E1000Adapter& adapter) {
    return adapter.filter.format == Format::PacketSplit ? 2 : 1;
}

bool AreBuffersValid(const E1000RxFilter& filter, const BufferAddresses& buffers) {
    for (size_t i = 0; i < buffers.size(); i++) {
        const uint32_t size = filter.bufferSizes[i];
        if (size == 0 || PhysMem_IsValidRange(buffers[i], size)) {
            continue;
        }
        if (filter.format == Format::PacketSplit) {
            LogThrottled(&complaints,
                         "E1000: Invalid packet-split buffer address: 0x%lx, index %d, size: %u\n",
                         buffers[i], static_cast<int>(i), size);
        } else {
            LogThrottled(&complaints, "E1000: invalid buffer address: 0x%lx\n", buffers[i]);
        }
        return false;
    }
    return true;
}

void Store(const E1000Adapter& adapter, const BufferAddresses& buffers, Frame* frame) {
    std::span<const uint8_t> rest = frame->bytes;
    for (size_t i = 0; !rest.empty(); i++) {
        const size_t length = std::min<size_t>(adapter.filter.bufferSizes[i], rest.size());
        PhysMem_Write(buffers[i], rest.data(), length, 0, adapter.Requester());
        frame->lengths[i] = static_cast<uint16_t>(length);
        rest = rest.subspan(length);
    }
}

// The guest polls for DD, so the status goes last, by itself.
template <typename Descriptor, typename Status>
void WriteThenComplete(const E1000Adapter& adapter, uint64_t address, const Descriptor& descriptor,
                       size_t statusOffset, Status status) {
    PhysMem_Write(address, &descriptor, SlotsPerDescriptor(adapter) * kE1000DescriptorSize, 0,
                  adapter.Requester());
    std::atomic_thread_fence(std::memory_order_release);
    PhysMem_Write(address + statusOffset, &status, sizeof status, 0, adapter.Requester());
}

void WriteBack(const E1000Adapter& adapter, uint64_t address, const BufferAddresses& buffers,
               const Frame& frame) {
    if (adapter.filter.format == Format::Legacy) {
        const E1000RxLegacyDescriptor descriptor = {.address = buffers[0],
                                                    .length = frame.lengths[0],
                                                    .errors = frame.errors,
                                                    .vlanTag = frame.vlanTag};
        WriteThenComplete(adapter, address, descriptor, offsetof(E1000RxLegacyDescriptor, status),
                          static_cast<uint8_t>(frame.status));
        return;
    }
    constexpr uint16_t kHeaderLengthBits = 0x3FF;
    const E1000RxExtendedDescriptor descriptor = {
        .ipId = frame.ipId,
        .checksum = frame.checksum,
        .length = frame.lengths[0],
        .vlanTag = frame.vlanTag,
        .headerLength = static_cast<uint16_t>(frame.lengths[0] & kHeaderLengthBits),
        .lengths = {frame.lengths[1], frame.lengths[2], frame.lengths[3]}};
    WriteThenComplete(
        adapter, address, descriptor, offsetof(E1000RxExtendedDescriptor, statusAndErrors),
        (frame.status & kExtendedStatusBits) | uint32_t{frame.errors} << kErrorsShift);
}

// ---- The ring ----------------------------------------------------------------------------------

bool HasDescriptor(const E1000Adapter& adapter, const E1000Ring& ring) {
    return ring.head != ring.tail && ring.head + SlotsPerDescriptor(adapter) <= ring.size &&
           (SlotsPerDescriptor(adapter) == 1 || ring.head + 1 != ring.tail);
}

// True when a descriptor was written back.
bool FillDescriptors(E1000Adapter* adapter, const E1000Ring& ring) {
    MACAdapter* const mac = adapter->mac.get();
    bool stored = false;
    uint8_t bounce[kMACBufferSize];
    const MACSGList buffer(bounce);
    for (int drops = 0; drops < kMaxDropsPerPass && HasDescriptor(*adapter, ring) &&
                        MAC_HasFramesToReceive(mac);) {
        const MACStatus status = MAC_Receive(mac, buffer);
        if (status < 0) {
            WarningThrottled(&complaints, "E1000: Rx: Receive returned %d\n", status);
        }
        if (status <= 0) {
            break;
        }
        Frame frame = {.bytes = std::span(bounce).first(status)};
        if (!Accept(adapter, &frame)) {
            drops++;
            continue;
        }
        const uint32_t slots = SlotsPerDescriptor(*adapter);
        const uint64_t address = ring.AddressOf(ring.head);
        BufferAddresses buffers = {};
        PhysMem_Read(address, buffers.data(), slots * kE1000DescriptorSize, 0,
                     adapter->Requester());
        if (AreBuffersValid(adapter->filter, buffers)) {
            Store(*adapter, buffers, &frame);
        } else {
            MAC_DrainReceive(mac);
            frame = {};
        }
        WriteBack(*adapter, address, buffers, frame);
        ring.head = ring.Next(ring.head + slots - 1);
        stored = true;
    }
    return stored;
}

// A guest that has stopped giving descriptors back would get very old frames when it goes on.
void CheckFullRing(void* data) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    auto& watch = adapter->ringFullWatch;
    const uint32_t tail = adapter->Reg(E1000_RDT);
    if (tail != adapter->Reg(E1000_RDH) || tail != watch.tail) {
        E1000StopRingFullWatch(adapter);
    } else if (watch.checks < kChecksBeforeDraining) {
        MAC_SetReceiveBlocked(adapter->mac.get(), ++watch.checks > kChecksBeforeBlocking);
        Poll_CallbackRTime(CheckFullRing, adapter, kWatchPeriodUs, false, adapter->lock);
    } else {
        MAC_DrainReceive(adapter->mac.get());
        E1000StopRingFullWatch(adapter);
        LogThrottled(&complaints, "E1000: E1000 rx ring full, drain packets.\n");
    }
}

void E1000RxRing(E1000Adapter* adapter) {
    const E1000Ring ring(adapter, E1000_RDBAL, 0);
    auto& watch = adapter->ringFullWatch;
    uint32_t causes = 0;
    if (ring.head != ring.tail) {
        MAC_SetReceiveBlocked(adapter->mac.get(), false);
        ring.tail = std::min(ring.tail, ring.size - 1);
        causes = FillDescriptors(adapter, ring) * E1000_ICR_RXT0;
    } else if (!watch.armed) {
        watch = {.armed = true, .tail = ring.tail};
        Poll_CallbackRTime(CheckFullRing, adapter, kWatchPeriodUs, false, adapter->lock);
    }
    if (ring.head == ring.tail) {
        causes |= E1000_ICR_RXDMT0;
    }
    if (causes != 0) {
        E1000RaiseIntr(adapter, causes | adapter->IsExpress() * E1000_ICR_RXQ0);
    }
}

}  // namespace

void E1000_Rx(void* data) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    if (adapter->rxEnabled) {
        adapter->changed = true;
        E1000RxRing(adapter);
    }
}

void E1000StopRingFullWatch(E1000Adapter* adapter) {
    if (adapter->ringFullWatch.armed) {
        Poll_CallbackRemoveRTime(CheckFullRing, adapter, false);
        adapter->ringFullWatch = {};
        MAC_SetReceiveBlocked(adapter->mac.get(), false);
    }
}
