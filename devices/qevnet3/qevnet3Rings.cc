// The rings of a qevnet3 adapter. Every transmit queue sends; frames are received through the first
// ring of the first receive queue, each into one buffer.
//
// The guest may change a ring at any time. A descriptor is used from one copy, and a pass ends
// after one round, whatever the generations say.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <optional>

#include "devices/net/netPkt.h"
#include "devices/qevnet3/qevnet3Int.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr uint32_t kVLANIdMask = 0xFFF;

// A ring that is mapped for a pass. One that isn't in one piece of the host's memory is only
// slower.
class Ring {
  public:
    Ring(const Qevnet3Adapter& adapter, uint64_t address, uint32_t size, PhysMemAccess access)
        : isThere_(PhysMem_GetChecked(address, uint64_t{size} * kQevnet3DescriptorSize, access,
                                      adapter.Requester(), &handle_)),
          bytes_(isThere_ && handle_.IsMemory() ? handle_.data : nullptr) {}
    ~Ring() {
        if (isThere_) {
            PhysMem_Release(&handle_);
        }
    }
    Ring(const Ring&) = delete;
    Ring& operator=(const Ring&) = delete;

    bool IsThere() const { return isThere_; }
    template <typename Descriptor>
    Descriptor Read(uint32_t index) const {
        Descriptor descriptor;
        const size_t offset = size_t{index} * kQevnet3DescriptorSize;
        if (bytes_ != nullptr) {
            memcpy(&descriptor, bytes_ + offset, sizeof descriptor);
        } else {
            PhysMemHandle_CopyOut(&handle_, offset, sizeof descriptor, &descriptor);
        }
        // What comes later mustn't be read earlier, nor this once more.
        std::atomic_thread_fence(std::memory_order_acquire);
        return descriptor;
    }
    template <typename Part>
    void Write(uint32_t index, size_t offsetInDescriptor, const Part& part) const {
        const size_t offset = size_t{index} * kQevnet3DescriptorSize + offsetInDescriptor;
        if (bytes_ != nullptr) {
            memcpy(bytes_ + offset, &part, sizeof part);
        } else {
            PhysMemHandle_CopyIn(&handle_, offset, sizeof part, &part);
        }
    }

  private:
    PhysMemHandle handle_;
    const bool isThere_;
    uint8_t* const bytes_;  // null when the ring isn't in one piece
};

// Both rings of a queue, and its record.
class MappedQueue {
  public:
    MappedQueue(const Qevnet3Adapter& adapter, Qevnet3Queue* queue, const char* direction)
        : queue_(queue),
          ring_(adapter, queue->config.ring, queue->config.ringSize, PHYSMEM_READ),
          completions_(adapter, queue->config.completionRing, queue->config.completionRingSize,
                       PHYSMEM_WRITE) {
        if (!IsThere()) {
            ADAPTER_ONCE(Log("QEVNET3 hosted: Received invalid address for %s %sbuffer.\n",
                             direction, ring_.IsThere() ? "completion " : ""));
        }
    }

    bool IsThere() const { return ring_.IsThere() && completions_.IsThere(); }
    Qevnet3Queue* operator->() const { return queue_; }

    // Empty while the queue's next descriptor is the driver's. The driver writes the generation
    // last, so the first copy may be torn.
    template <typename Descriptor>
    std::optional<Descriptor> Peek() const {
        const uint32_t index = queue_->next.index;
        if (ring_.Read<Descriptor>(index).generation != queue_->next.generation) {
            return std::nullopt;
        }
        return ring_.Read<Descriptor>(index);
    }

    // The last word, which has the generation, is written when the others are there.
    template <typename Completion>
    void Complete(Completion completion) const {
        struct Words {
            uint32_t first[3];
            uint32_t last;
        };
        Qevnet3Position& next = queue_->nextCompletion;
        completion.generation = next.generation;
        const auto words = std::bit_cast<Words>(completion);
        completions_.Write(next.index, 0, words.first);
        std::atomic_thread_fence(std::memory_order_release);
        completions_.Write(next.index, offsetof(Words, last), words.last);
        next.Advance(queue_->config.completionRingSize);
    }

  private:
    Qevnet3Queue* const queue_;
    const Ring ring_;
    const Ring completions_;
};

void Count(Qevnet3Statistics::Traffic* traffic, uint32_t bytes) {
    traffic->packets++;
    traffic->bytes += bytes;
}
[[gnu::hot]] void CountByDestination(Qevnet3Statistics* statistics, const MACAddress& to,
                                     uint32_t bytes) {
    Count(!Eth_IsGroupAddress(to) ? &statistics->unicast
          : to == kEthBroadcast   ? &statistics->broadcast
                                  : &statistics->multicast,
          bytes);
}

// ---- Sending -----------------------------------------------------------------------------------

struct TxPacket {
    MACSGList pieces{MACSGList::GuestPhysical};
    uint32_t numDescriptors = 0;  // may be more than the list holds
    uint32_t lastIndex = 0;
};

// Consumes descriptors from `descriptor`, the queue's next, on. False when they have no end.
[[gnu::hot]] bool Gather(const MappedQueue& queue, std::optional<Qevnet3TxDescriptor> descriptor,
                         TxPacket* packet) {
    const uint32_t ringSize = queue->config.ringSize;
    while (descriptor && packet->numDescriptors < ringSize) {
        packet->pieces.Append(descriptor->address,
                              descriptor->length != 0 ? descriptor->length : kQevnet3MaxTxLength);
        packet->numDescriptors++;
        packet->lastIndex = queue->next.index;
        queue->next.Advance(ringSize);
        if (descriptor->endOfPacket) {
            return true;
        }
        descriptor = queue.Peek<Qevnet3TxDescriptor>();
    }
    ADAPTER_ONCE(
        Log("QEVNET3 hosted: Packet has no eop, scanned %d, tx ring size %d, txd valid %d.\n",
            packet->numDescriptors, ringSize, packet->numDescriptors == ringSize));
    return false;
}

enum TxTag : uint32_t { TX_PACKET, TX_SEGMENT };

struct TxCounter {
    const MACAdapter* mac;
    Qevnet3Statistics* statistics;
};

[[gnu::hot]] void CountSent(void* data, const MACSGList& frame, MACStatus sent, uint32_t tag) {
    const auto [mac, statistics] = *static_cast<TxCounter*>(data);
    if (sent < 0) {
        statistics->txErrors++;
        return;
    }
    MACAddress destination = {};
    if (frame.Length() >= destination.size()) {
        MAC_Gather(mac, frame, destination);
    }
    if (tag == TX_SEGMENT) {
        Count(&statistics->segmented, sent);
    }
    CountByDestination(statistics, destination, sent);
}

NetPktSegments Offload(const MACAdapter* mac, const Qevnet3TxDescriptor& first,
                       const MACSGList& pieces) {
    NetPktOffload request = {.vlanTag =
                                 first.insertTag ? uint32_t{ETH_TYPE_VLAN} << 16 | first.tag : 0};
    if (first.offload == QEVNET3_OFFLOAD_CHECKSUM) {
        request.tucEnable = true;
        request.tucStart = first.headerLengthOrChecksumStart;
        request.tucOffset = first.mssOrChecksumOffset;
    } else if (first.offload == QEVNET3_OFFLOAD_SEGMENTS) {
        request.mss = first.mssOrChecksumOffset;
        request.hdrLen = first.headerLengthOrChecksumStart;
        if (!NetPkt_ParseTxHeaders(mac, pieces, &request)) {
            return nullptr;
        }
    }
    return NetPkt_TxOffload(mac, pieces, request);
}

[[gnu::hot]] void SendPacket(const MACAdapter* mac, const Qevnet3TxDescriptor& first,
                             const TxPacket& packet, MACTxBatch* batch,
                             Qevnet3Statistics* statistics) {
    if (packet.numDescriptors > MACSGList::kMaxEntries) {
        statistics->txDiscards++;
        ADAPTER_ONCE(Log("QEVNET3 hosted: Scatter gather list size (%d) too large.\n",
                         packet.numDescriptors));
    } else if (first.offload != QEVNET3_OFFLOAD_NONE || first.insertTag) {
        const NetPktSegments segments = Offload(mac, first, packet.pieces);
        statistics->txErrors += segments == nullptr;
        for (const NetPktSegment* segment = segments.get(); segment; segment = segment->next) {
            batch->Add(MACSGList(segment->Frame()),
                       first.offload == QEVNET3_OFFLOAD_SEGMENTS ? TX_SEGMENT : TX_PACKET);
        }
    } else if (packet.pieces.Length() > kMACMaxFrameSize) {
        statistics->txDiscards++;
    } else {
        batch->Add(packet.pieces, TX_PACKET);
    }
}

// False when the rings aren't in guest memory.
[[gnu::hot]] bool SendQueue(Qevnet3Adapter* adapter, uint32_t queueIndex) {
    const MappedQueue queue(*adapter, &adapter->setup.tx[queueIndex], "tx");
    if (!queue.IsThere()) {
        return false;
    }
    AdapterTxPass pass;
    TxCounter counter = {adapter->mac.get(), &queue->statistics};
    MACTxBatch batch(adapter->mac.get(), CountSent, &counter);
    uint32_t completed = 0;
    while (completed < queue->config.ringSize) {
        const auto first = queue.Peek<Qevnet3TxDescriptor>();
        if (!first) {
            break;
        }
        TxPacket packet;
        if (!Gather(queue, first, &packet)) {
            adapter->txStatus[queueIndex] = {.stopped = true, .error = kQevnet3ErrorNoEndOfPacket};
            Qevnet3_PostEvent(adapter, QEVNET3_EVENT_TX_ERROR);
            return true;
        }
        if (first->offload == QEVNET3_OFFLOAD_SEGMENTS ? pass.HasTime() : pass.HasTimeForOne()) {
            SendPacket(adapter->mac.get(), *first, packet, &batch, &queue->statistics);
        } else {
            queue->statistics.txDiscards++;
        }
        queue.Complete(Qevnet3TxCompletion{.index = packet.lastIndex});
        completed += packet.numDescriptors;
    }
    batch.Send();
    if (completed != 0) {
        Qevnet3_PostIntr(adapter, queue->config.vector);
    }
    return true;
}

// ---- Receiving ---------------------------------------------------------------------------------

// Passes over buffers for the bodies of frames.
[[gnu::hot]] std::optional<Qevnet3RxDescriptor> FindHeadBuffer(const MappedQueue& queue,
                                                               uint32_t* budget) {
    for (; *budget != 0; --*budget) {
        const auto descriptor = queue.Peek<Qevnet3RxDescriptor>();
        if (!descriptor || !descriptor->isBody) {
            return descriptor;
        }
        queue->next.Advance(queue->config.ringSize);
    }
    return std::nullopt;
}

// Moves the frame's tag to its completion. False when the filter refuses the frame.
bool StripTag(const Qevnet3Setup& setup, std::span<uint8_t>* frame,
              Qevnet3RxCompletion* completion) {
    uint8_t* const type = frame->data() + kEthTypeOffset;
    if (frame->size() >= kEthHeaderSize + kEthVLANTagSize &&
        LoadBigEndian<uint16_t>(type) == ETH_TYPE_VLAN) {
        completion->tagStripped = true;
        completion->tag = LoadBigEndian<uint16_t>(type + sizeof(EthType));
        memmove(frame->data() + kEthVLANTagSize, frame->data(), kEthTypeOffset);
        *frame = frame->subspan(kEthVLANTagSize);
    }
    const uint32_t id = completion->tag & kVLANIdMask;
    return !setup.filtersVLANs || (setup.vlanFilter.words[id / 32] >> id % 32 & 1) != 0;
}

// `frame` has no check sequence. False when it is filtered out.
[[gnu::hot]] bool Deliver(Qevnet3Adapter* adapter, const MappedQueue& queue, uint64_t buffer,
                          std::span<uint8_t> frame) {
    Qevnet3RxCompletion completion = {.index = queue->next.index,
                                      .endOfPacket = true,
                                      .startOfPacket = true,
                                      .fcsOk = true,
                                      .type = kQevnet3RxCompletionType};
    if ((adapter->setup.misc.features & kQevnet3FeatureStripVLAN) != 0 &&
        !StripTag(adapter->setup, &frame, &completion)) {
        return false;
    }
    const NetPktRxInfo info = NetPkt_ProcessRxOffload(frame);
    completion.length = frame.size();
    completion.notChecked = !info.ipChecked;
    completion.l4ChecksumOk = info.l4ChecksumOk;
    completion.udp = info.udp;
    completion.tcp = info.tcp;
    completion.ipChecksumOk = info.ipChecksumOk;
    completion.ipv6 = info.ipv6;
    completion.ipv4 = info.ipv4;
    completion.fragment = info.fragment;
    CountByDestination(&queue->statistics, Eth_LoadAddress(frame.data()),
                       frame.size() + kEthFCSSize);
    PhysMem_Write(buffer, frame.data(), frame.size(), 0, adapter->Requester());
    queue->next.Advance(queue->config.ringSize);
    queue.Complete(completion);
    return true;
}

}  // namespace

void Qevnet3_Tx(Qevnet3Adapter* adapter, uint32_t queueIndex) {
    if (MAC_IsConnected(adapter->mac.get()) && adapter->IsRunning() &&
        queueIndex < adapter->setup.misc.numTxQueues && SendQueue(adapter, queueIndex)) {
        MAC_ReceiveAfterSend(adapter->mac.get());
    }
}

[[gnu::hot]] void Qevnet3_Rx(void* data) {
    auto* const adapter = static_cast<Qevnet3Adapter*>(data);
    MACAdapter* const mac = adapter->mac.get();
    if (!adapter->IsRunning() || adapter->setup.misc.numRxQueues == 0) {
        MAC_DrainReceive(mac);
        return;
    }
    if (!MAC_HasFramesToReceive(mac)) {
        return;
    }
    const MappedQueue queue(*adapter, &adapter->setup.rx[0], "rx");
    if (!queue.IsThere()) {
        return;
    }
    adapter->changed = true;
    bool delivered = false;
    for (uint32_t budget = queue->config.ringSize; budget != 0 && MAC_HasFramesToReceive(mac);
         budget--) {
        const auto buffer = FindHeadBuffer(queue, &budget);
        if (!buffer) {
            queue->statistics.rxOutOfBuffers++;
            break;
        }
        if (!PhysMem_IsValidRange(buffer->address, buffer->length)) {
            break;
        }
        uint8_t bytes[kMACBufferSize];
        const MACStatus length = MAC_Receive(
            mac, MACSGList(std::span(bytes, std::min<size_t>(buffer->length, sizeof bytes))));
        if (length == kMACBufferTooSmall) {
            MAC_DrainReceive(mac);
            queue->statistics.rxErrors++;
        }
        if (length <= 0) {
            break;
        }
        delivered |= Deliver(adapter, queue, buffer->address, {bytes, length - kEthFCSSize});
    }
    if (delivered) {
        Qevnet3_PostIntr(adapter, queue->config.vector);
    }
}

void Qevnet3_WriteQueueInfo(Qevnet3Adapter* adapter, Qevnet3Command which) {
    const Qevnet3Setup& setup = adapter->setup;
    const Qevnet3Misc& misc = setup.misc;
    if (!setup.sharedValid || !PhysMem_IsValidRange(misc.queueTable, misc.queueTableLength)) {
        return;
    }
    for (int i = 0; i < misc.numTxQueues + misc.numRxQueues; i++) {
        const bool isTx = i < misc.numTxQueues;
        const uint64_t entry = misc.queueTable + i * sizeof(Qevnet3QueueEntry);
        if (which == QEVNET3_CMD_GET_STATISTICS) {
            adapter->WriteGuest(entry + offsetof(Qevnet3QueueEntry, statistics),
                                (isTx ? setup.tx[i] : setup.rx[i - misc.numTxQueues]).statistics);
        } else {
            adapter->WriteGuest(entry + offsetof(Qevnet3QueueEntry, status),
                                isTx ? adapter->txStatus[i] : Qevnet3QueueStatus{});
        }
    }
}
