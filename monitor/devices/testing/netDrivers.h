// Small drivers of the paravirtual network adapters, for a directed guest (directedGuest.h) and
// written from the adapters' registers alone. They work by interrupts, and notice when one is lost.
#pragma once

#include <algorithm>
#include <atomic>
#include <deque>
#include <random>
#include <utility>
#include <vector>

#include "devices/net/testing/testFrames.h"
#include "devices/pci/pciShared.h"
#include "devices/qevnet/qevnetRegs.h"
#include "devices/qevnet3/qevnet3Regs.h"
#include "devices/vlance/vlanceRegs.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "monitor/testing/directedGuest.h"
#include "vmcore/memory/physMemHandle.h"

namespace netDrivers {

using Step = DirectedStep;

inline constexpr uint16_t kMSS = 1460;

inline constexpr uint32_t kRegisters = 0xE0000000;
inline constexpr uint16_t kPorts = 0x2000;
inline constexpr uint32_t kLocalAPIC = 0xFEE00000;
inline constexpr uint32_t kIOAPIC = 0xFEC00000;
inline constexpr uint8_t kFirstVector = 0x40;
inline constexpr uint32_t kLine = 31;  // the vector of the PCI lines, counted from the first

// Guest memory.
inline constexpr uint32_t kState = 0x200000;
inline constexpr uint32_t kShared = 0x300000;
inline constexpr uint32_t kRingsSize = 0x24000;  // and more of them isn't used
inline constexpr uint32_t kBuffers = 0x400000;

inline void PokeBytes(uint32_t address, std::span<const uint8_t> bytes) {
    PhysMem_Write(address, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
}
inline Frame PeekFrame(uint32_t address, uint32_t length) {
    Frame frame(length);
    PhysMem_Read(address, frame.data(), length, 0, PHYSMEM_REQUESTER_CPU);
    return frame;
}

// What a driver knows of its adapter; the machine's memory keeps it across a suspension.
struct State {
    uint32_t bdf;
    uint32_t connection;
    uint32_t descriptors[kQevnet3TxQueues];  // all counts begin with a reset
    uint32_t sent[kQevnet3TxQueues];
    uint32_t completed[kQevnet3TxQueues];
    uint32_t received;
};

// Steps are added to the guest's, in order.
class NIC {
  public:
    virtual ~NIC() = default;
    virtual void SetUp() = 0;  // also resets it
    virtual bool HasRoom() = 0;
    // The headers' checksum or segmentation is left to the adapter.
    virtual void Send(const Frame& frame, size_t headerLength, bool segments) = 0;
    virtual void Serve(uint32_t vectors) = 0;  // a bit for each that has interrupted the guest
    // Makes some nonsense, often with a true core, while another processor changes all of it.
    virtual void Attack() = 0;

    // A small number, an address near the rings, or anything.
    uint32_t RandomValue() {
        const auto value = static_cast<uint32_t>(random());
        const uint32_t masks[] = {0x1, 0xF, 0xFF, 0xFFF, 0xFFFF, UINT32_MAX};
        return random() % 3 == 0 ? kShared + value % kRingsSize
                                 : value & masks[random() % std::size(masks)];
    }

    std::mt19937 random{1};
    std::atomic<bool> underAttack = false;
    std::deque<Step> steps;
    State state = {};
    std::vector<Frame> received;

  protected:
    void Add(Step step) { steps.push_back(std::move(step)); }
    void WriteConfig(uint32_t offset, uint32_t value) {
        Add({DIRECTED_OUT + 2, kPCIAddressPort, kPCIAddressEnable | state.bdf << 8 | offset});
        Add({DIRECTED_OUT + 2, kPCIDataPort, value});
    }
    void ClearCounts() { state = {.bdf = state.bdf, .connection = state.connection}; }
    // The host still holds damaged frames when the flood of them has ended.
    static bool IsOfFlood(const Frame& frame) {
        return Eth_LoadAddress(&frame[kEthSourceOffset]) == kTestPeerMAC;
    }
    void Receive(const Frame& frame) {
        if (!IsOfFlood(frame)) {
            received.push_back(frame);
        }
    }
};

class Qevnet3NIC : public NIC {
  public:
    explicit Qevnet3NIC(bool sendsMessages) : sendsMessages_(sendsMessages) {}

    void SetUp() override {
        ClearCounts();
        for (uint32_t bar = 0; bar < 3; bar++) {
            WriteConfig(PCI_REG_BAR0 + 4 * bar, kRegisters + bar * QEVNET3_REVISIONS);
        }
        WriteConfig(PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
        // With the first reset the driver's commands do it, and then the choice of a revision.
        Set(QEVNET3_COMMAND, QEVNET3_CMD_QUIESCE);
        Set(QEVNET3_COMMAND, QEVNET3_CMD_RESET);
        Set(QEVNET3_REVISIONS, 2);
        Add({.operation = DIRECTED_NOTHING, .then = [this](uint32_t) { FillMemory(); }});
        for (uint32_t vector = 0; sendsMessages_ && vector < kVectors; vector++) {
            const uint32_t entry = QEVNET3_MSIX_TABLE + vector * 16;
            Set(entry, kLocalAPIC);
            Set(entry + 4, 0);
            Set(entry + 8, kFirstVector + vector);
            Set(entry + 12, 0);
        }
        WriteConfig(kMSIXControl, sendsMessages_ ? 0x80000000 : 0);
        Set(QEVNET3_SHARED_LOW, kShared);
        Set(QEVNET3_COMMAND, QEVNET3_CMD_ACTIVATE);
        Add({.operation = DIRECTED_READ + 2,
             .place = kRegisters + QEVNET3_COMMAND,
             .then = [this](uint32_t result) {
                 if (result != 0 && !underAttack) {
                     Log("Driver: the adapter can't be activated\n");
                 }
             }});
        Unmask(UINT32_MAX);
    }

    bool HasRoom() override { return state.sent[queue_] == state.completed[queue_]; }

    void Send(const Frame& frame, size_t headerLength, bool segments) override {
        constexpr size_t kMaxPiece = 5000;
        const uint32_t buffer = kBuffers + 0xC00 + queue_ * 0x20000;
        PokeBytes(buffer, frame);
        const size_t l4HeaderSize = headerLength == kEthHeaderSize ? 0 : kTCPHeaderSize;
        Qevnet3TxDescriptor descriptor = {};
        if (segments) {
            descriptor.mssOrChecksumOffset = kMSS;
            descriptor.headerLengthOrChecksumStart = headerLength;
            descriptor.offload = QEVNET3_OFFLOAD_SEGMENTS;
        } else if (l4HeaderSize != 0) {
            descriptor.headerLengthOrChecksumStart = headerLength - l4HeaderSize;
            descriptor.mssOrChecksumOffset = headerLength - l4HeaderSize + kTCPChecksumOffset;
            descriptor.offload = QEVNET3_OFFLOAD_CHECKSUM;
        }
        uint32_t& count = state.descriptors[queue_];
        for (size_t done = 0, length; done < frame.size(); done += length) {
            length = std::min(frame.size() - done, done == 0 ? headerLength : kMaxPiece);
            descriptor.address = buffer + done;
            descriptor.length = length;
            descriptor.endOfPacket = done + length == frame.size();
            descriptor.generation = Generation(count, kSlots);
            Poke(Slot(kTxRings + queue_ * kPageSize, count++, kSlots),
                 std::exchange(descriptor, {}));
        }
        state.sent[queue_]++;
        Set(QEVNET3_TX_PRODUCERS + 4 * queue_, count % kSlots);
        queue_ = (queue_ + 1) % kQevnet3TxQueues;
    }

    void Serve(uint32_t vectors) override {
        if (sendsMessages_) {
            ServeQueues(vectors);
            return;
        }
        Add({.operation = DIRECTED_READ + 2,
             .place = kRegisters + QEVNET3_ICR,
             .then = [this](uint32_t cause) {
                 if (cause != 0) {
                     ServeQueues(UINT32_MAX);
                 }
             }});
    }

    void Attack() override {
        const uint32_t queue = random() % kQevnet3TxQueues;
        for (uint32_t i = 0; i < kSlots; i++) {
            const size_t length = random() % 4 == 0 ? random() : random() % 2000;
            const Qevnet3TxDescriptor descriptor = {
                .address = random() % 8 == 0 ? RandomValue() : kBuffers + random() % kPageSize,
                .length = static_cast<uint32_t>(length),
                .generation = static_cast<uint32_t>(random()),
                .mssOrChecksumOffset = RandomValue(),
                .headerLengthOrChecksumStart = random() % 2 == 0 ? 54 : RandomValue(),
                .offload = static_cast<uint32_t>(random()),
                .endOfPacket = random() % 4 != 0,
                .insertTag = random() % 8 == 0,
                .tag = RandomValue()};
            Poke(Slot(kTxRings + queue * kPageSize, i, kSlots), descriptor);
            Give(i + (random() % 2 == 0 ? kSlots : 0));
        }
        Set(QEVNET3_TX_PRODUCERS + 4 * queue, RandomValue());
        Set(QEVNET3_RX_PRODUCERS, RandomValue());
        Set(RandomValue() % QEVNET3_REGION_SIZE & ~3u, RandomValue());
        Set(QEVNET3_COMMAND,
            (random() % 2 == 0 ? QEVNET3_CMD_ACTIVATE : 0xF00D0000) + random() % 12);
        Add({DIRECTED_READ + 2, kRegisters + RandomValue() % QEVNET3_REGION_SIZE});
    }

  private:
    static constexpr uint32_t kMSIXControl = 0x9C;
    static constexpr uint32_t kSlots = 32;
    static constexpr uint32_t kRxCompletionSlots = 64;
    static constexpr uint32_t kRxVector = kQevnet3TxQueues, kEventVector = kRxVector + 1;
    static constexpr uint32_t kVectors = kEventVector + 1;
    static constexpr uint32_t kBufferSize = 2048;

    static constexpr uint32_t kQueues = kShared + 0x1000;
    static constexpr uint32_t kRxRing = kShared + 0x3000;
    static constexpr uint32_t kRxCompletions = kShared + 0x4000;
    static constexpr uint32_t kTxRings = kShared + 0x10000;  // a page for each
    static constexpr uint32_t kTxCompletions = kShared + 0x20000;
    static constexpr uint32_t kRxBuffers = kBuffers + 0x200600;

    static uint32_t Generation(uint32_t count, uint32_t slots) { return count / slots % 2 ^ 1; }
    static uint32_t Slot(uint32_t ring, uint32_t count, uint32_t slots) {
        return ring + count % slots * kQevnet3DescriptorSize;
    }
    void Set(uint32_t offset, uint32_t value) {
        Add({DIRECTED_WRITE + 2, kRegisters + offset, value});
    }

    void FillMemory() {
        const Frame zeros(kBuffers - kShared);
        PokeBytes(kShared, zeros);
        Qevnet3QueueEntry queues[kQevnet3TxQueues + 2] = {};
        for (uint32_t i = 0; i < kQevnet3TxQueues; i++) {
            queues[i].config = {.ring = kTxRings + i * kPageSize,
                                .completionRing = kTxCompletions + i * kPageSize,
                                .ringSize = kSlots,
                                .completionRingSize = kSlots,
                                .vector = static_cast<uint8_t>(i)};
        }
        for (Qevnet3QueueEntry& queue : std::span(queues).subspan(kQevnet3TxQueues)) {
            queue.config = {.ring = kRxRing,
                            .completionRing = kRxCompletions,
                            .ringSize = kSlots,
                            .completionRingSize = kRxCompletionSlots,
                            .vector = kRxVector};
        }
        Poke(kQueues, queues);
        Poke(kShared,
             Qevnet3DriverShared{
                 .magic = kQevnet3Magic,
                 .misc = {.queueTable = kQueues,
                          .queueTableLength = sizeof queues,
                          .numTxQueues = kQevnet3TxQueues,
                          .numRxQueues = 2},
                 .intr = {.autoMask = 1, .numVectors = kVectors, .eventVector = kEventVector},
                 .rxMode = QEVNET3_RX_UNICAST | QEVNET3_RX_BROADCAST});
        for (uint32_t i = 0; i < kSlots; i++) {
            Give(i);
        }
    }

    void Give(uint32_t count) {
        Poke(Slot(kRxRing, count, kSlots),
             Qevnet3RxDescriptor{.address = kRxBuffers + count % kSlots * kBufferSize,
                                 .length = kBufferSize,
                                 .generation = Generation(count, kSlots)});
    }

    void ServeQueues(uint32_t vectors) {
        for (uint32_t i = 0; i < kQevnet3TxQueues; i++) {
            if ((vectors >> i & 1) != 0) {
                ReapSent(i);
            }
        }
        if ((vectors >> kRxVector & 1) != 0) {
            TakeReceived();
        }
        if ((vectors >> kEventVector & 1) != 0) {
            Set(QEVNET3_ECR, UINT32_MAX);
        }
        Unmask(vectors);
    }

    void ReapSent(uint32_t queue) {
        for (uint32_t& count = state.completed[queue]; count != state.sent[queue]; count++) {
            const auto completion =
                Peek<Qevnet3TxCompletion>(Slot(kTxCompletions + queue * kPageSize, count, kSlots));
            if (completion.generation != Generation(count, kSlots)) {
                return;
            }
            if (completion.index != (state.descriptors[queue] - 1) % kSlots) {
                Log("Driver: a wrong descriptor has been sent\n");
            }
        }
    }

    void TakeReceived() {
        for (uint32_t& count = state.received;; count++) {
            const auto completion =
                Peek<Qevnet3RxCompletion>(Slot(kRxCompletions, count, kRxCompletionSlots));
            if (completion.generation != Generation(count, kRxCompletionSlots)) {
                break;
            }
            const Frame frame =
                PeekFrame(kRxBuffers + completion.index * kBufferSize, completion.length);
            if (completion.index != count % kSlots ||
                (completion.tcp && !IsOfFlood(frame) &&
                 !(completion.ipChecksumOk && completion.l4ChecksumOk))) {
                Log("Driver: a wrong descriptor, or a wrong checksum, was received\n");
            }
            Receive(frame);
            Give(count + kSlots);
        }
        Set(QEVNET3_RX_PRODUCERS, state.received % kSlots);
    }

    void Unmask(uint32_t vectors) {
        for (uint32_t vector = 0; vector < kVectors; vector++) {
            if ((vectors >> vector & 1) != 0) {
                Set(QEVNET3_MASKS + 4 * vector, 0);
            }
        }
    }

    const bool sendsMessages_;
    uint32_t queue_ = 0;  // the next one to send
};

// Also of a vlance adapter, which this driver turns into a qevnet.
class QevnetNIC : public NIC {
  public:
    explicit QevnetNIC(bool isVlance)
        : isVlance_(isVlance), ports_(kPorts + (isVlance ? kLanceQevnetPorts : 0)) {}

    void SetUp() override {
        ClearCounts();
        WriteConfig(PCI_REG_BAR0, kPorts);
        WriteConfig(PCI_REG_COMMAND, kPCICommandIO | kPCICommandBusMaster);
        if (isVlance_) {
            Add({DIRECTED_OUT + 1, kPorts + kLanceMorphPort, VLANCE_CHIP_QEVNET});
        }
        Set(QEVNET_INIT_ADDRESS, kShared);  // disables it
        Add({.operation = DIRECTED_NOTHING, .then = [this](uint32_t) { FillMemory(); }});
        Set(QEVNET_INIT_LENGTH, kLength);
        Add({.operation = DIRECTED_IN + 2,
             .place = ports_ + QEVNET_STATUS,
             .then = [this](uint32_t status) {
                 if ((status & QEVNET_STATUS_ENABLED) == 0 && !underAttack) {
                     Log("Driver: the adapter can't be enabled\n");
                 }
             }});
    }

    bool HasRoom() override { return state.sent[0] == state.completed[0]; }

    void Send(const Frame& frame, size_t headerLength, bool segments) override {
        constexpr size_t kMaxPiece = 3000;
        PokeBytes(kBuffers + 0xC00, frame);
        QevnetTxDescriptor first = {.mss = segments ? kMSS : 0u};
        if (headerLength != kEthHeaderSize) {
            first.flags = QEVNET_TX_CHECKSUM | (segments ? QEVNET_TX_SEGMENT : 0);
        }
        for (size_t done = 0; done < frame.size();) {
            QevnetTxDescriptor descriptor = std::exchange(first, {});
            descriptor.owner = QEVNET_OWNER_DEVICE;
            while (done < frame.size() && descriptor.numPieces < std::size(descriptor.pieces)) {
                const size_t length =
                    std::min(frame.size() - done, done == 0 ? headerLength : kMaxPiece);
                descriptor.pieces[descriptor.numPieces++] = {
                    static_cast<uint32_t>(kBuffers + 0xC00 + done), 0,
                    static_cast<uint16_t>(length)};
                done += length;
            }
            descriptor.flags |= done < frame.size() ? QEVNET_TX_MORE : 0;
            // The adapter looks by itself, too, and may take a descriptor as soon as it is its own.
            const uint32_t place = kTxRing + state.sent[0]++ % kTxSlots * sizeof descriptor;
            const uint16_t owner = std::exchange(descriptor.owner, QEVNET_OWNER_DRIVER);
            Poke(place, descriptor);
            Poke(place + offsetof(QevnetTxDescriptor, owner), owner);
        }
        Add({DIRECTED_IN + 2, ports_ + QEVNET_TRANSMIT});
    }

    void Serve(uint32_t) override {
        Add({.operation = DIRECTED_OUT + 2,
             .place = ports_ + QEVNET_COMMAND,
             .value = QEVNET_CMD_ACKNOWLEDGE,
             .then = [this](uint32_t) {
                 for (; !HasRoom(); state.completed[0]++) {
                     if (Peek<QevnetTxDescriptor>(kTxRing + state.completed[0] % kTxSlots *
                                                                sizeof(QevnetTxDescriptor))
                             .owner != QEVNET_OWNER_DRIVER) {
                         break;
                     }
                 }
                 TakeReceived();
             }});
    }

    void Attack() override {
        for (uint32_t i = 0; i < kTxSlots; i++) {
            QevnetTxDescriptor descriptor = {.flags = static_cast<uint16_t>(random()),
                                             .owner = QEVNET_OWNER_DEVICE,
                                             .mss = RandomValue(),
                                             .numPieces = static_cast<uint16_t>(random() % 8)};
            for (auto& piece : descriptor.pieces) {
                piece = {random() % 8 == 0 ? RandomValue() : kBuffers, 0,
                         static_cast<uint16_t>(RandomValue())};
            }
            Poke(kTxRing + i * sizeof descriptor, descriptor);
        }
        Add({DIRECTED_IN + 2, ports_ + QEVNET_TRANSMIT});
        Set(QEVNET_COMMAND, random() % 9);
        if (random() % 8 == 0) {
            Set(QEVNET_INIT_ADDRESS, random() % 2 == 0 ? kShared : RandomValue());
            Set(QEVNET_INIT_LENGTH, random() % 2 == 0 ? kLength : RandomValue());
        }
    }

  private:
    static constexpr uint32_t kRxSlots = 30, kTxSlots = 7;
    static constexpr uint32_t kBufferSize = 2048;
    static constexpr uint32_t kRxRing = kShared + sizeof(QevnetDriverData);
    static constexpr uint32_t kTxRing = kRxRing + kRxSlots * sizeof(QevnetRxDescriptor);
    static constexpr uint32_t kLength = kTxRing + kTxSlots * sizeof(QevnetTxDescriptor) - kShared;
    static constexpr uint32_t kRxBuffers = kBuffers + 0x200600;

    void Set(uint32_t port, uint32_t value) { Add({DIRECTED_OUT + 2, ports_ + port, value}); }

    void FillMemory() {
        PokeBytes(kShared, Frame(kLength));
        Poke(kShared, QevnetDriverData{.rxRingLength = kRxSlots,
                                       .txRingLength = kTxSlots,
                                       .length = kLength,
                                       .ringOffsets = {kRxRing - kShared, kRxRing - kShared,
                                                       kTxRing - kShared}});
        for (uint32_t i = 0; i < kRxSlots; i++) {
            Give(i);
        }
    }
    static uint32_t Slot(uint32_t count) {
        return kRxRing + count % kRxSlots * sizeof(QevnetRxDescriptor);
    }
    static void Give(uint32_t count) {
        Poke(Slot(count), QevnetRxDescriptor{.address = kRxBuffers + count % kRxSlots * kBufferSize,
                                             .bufferLength = kBufferSize,
                                             .owner = QEVNET_OWNER_DEVICE});
    }

    void TakeReceived() {
        for (uint32_t& count = state.received;; count++) {
            const auto descriptor = Peek<QevnetRxDescriptor>(Slot(count));
            if (descriptor.owner != QEVNET_OWNER_DRIVER) {
                return;
            }
            Receive(PeekFrame(static_cast<uint32_t>(descriptor.address), descriptor.frameLength));
            Give(count);
        }
    }

    const bool isVlance_;
    const uint32_t ports_;
};

}  // namespace netDrivers
