// The qevnet3 adapter as its driver sees it.
#include <functional>

#include "devices/net/testing/adapterGuest.h"
#include "devices/qevnet3/qevnet3Regs.h"

using adapterGuest::kGroup;
using adapterGuest::wire;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Drives the adapter the way a driver does, through registers, configuration space and rings in
// guest memory, and checks what reaches the wire, the completion rings and the interrupts. The
// fixture keeps the driver's side in shared_ and queues_: Prepare resets them, a test then changes
// what it needs, and Activate copies them to the guest and starts the adapter. Send and Give add
// descriptors and write the producer registers, while txCount_ and rxCount_ run on without
// wrapping, so that both slot and generation follow from them.
constexpr uint32_t kRegisters = 0xF0000000;  // the three windows in the order of the region
constexpr uint16_t kPorts = 0x2000;
constexpr uint32_t kMSIXControl = 0x9C;

constexpr uint64_t kShared = 0x100000;
constexpr uint64_t kQueueTable = 0x101000;
constexpr uint64_t kMulticast = 0x102000;
constexpr uint64_t kTxRing = 0x103000;
constexpr uint64_t kTxCompletions = 0x104000;
constexpr uint64_t kRxRing = 0x105000;
constexpr uint64_t kRxCompletions = 0x106000;
// Buffer 0 covers 0x110C00 to 0x1113FF and so crosses the boundary at 0x111000, as the other even
// ones cross theirs, while buffer 1 stays within its page.
constexpr uint64_t kRxBuffers = 0x110C00;  // some cross a page
constexpr uint64_t kTxBuffers = 0x200000;
constexpr uint32_t kBufferSize = 2048;
constexpr uint32_t kSlots = 128;
constexpr uint8_t kTxVector = 1, kRxVector = 2, kEventVector = 24;

class Qevnet3 : public adapterGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        ConfigDB_SetBool(true, "vorivi3.noOprom");
        Create();
    }
    void Create() {
        Plug("vorivi3");
        WriteConfig(PCI_REG_BAR0, kRegisters);
        WriteConfig(PCI_REG_BAR1, kRegisters + QEVNET3_REVISIONS);
        WriteConfig(PCI_REG_BAR2, kRegisters + QEVNET3_MSIX_TABLE);
        WriteConfig(PCI_REG_BAR3, kPorts);
        WriteConfig(PCI_REG_COMMAND, kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster);
        Prepare();
    }
    void Prepare() {
        shared_ = {.magic = kQevnet3Magic,
                   .misc = {.queueTable = kQueueTable,
                            .queueTableLength = sizeof queues_,
                            .numTxQueues = 1,
                            .numRxQueues = 1},
                   .intr = {.numVectors = kQevnet3Vectors, .eventVector = kEventVector},
                   .rxMode = QEVNET3_RX_UNICAST | QEVNET3_RX_BROADCAST};
        queues_[0].config = {kTxRing, 0, kTxCompletions, 0, 0, kSlots, 0, kSlots, 0, kTxVector};
        queues_[1].config = {kRxRing, 0, kRxCompletions, 0, 0, kSlots, 0, kSlots, 0, kRxVector};
        // 0x4000 bytes from kTxRing cover both rings and both completion rings. The first lap uses
        // generation 1, so zeroed entries count as not yet written, and completions left by an
        // earlier activation can't pass for new ones.
        PokeBytes(kTxRing, Frame(0x4000));
        txCount_ = rxCount_ = 0;
    }
    uint32_t Get(uint32_t offset) { return Read(kRegisters + offset, 4); }
    void Set(uint32_t offset, uint32_t value) { Write(kRegisters + offset, 4, value); }
    uint32_t Command(uint32_t command) {
        // Changes made to shared_ reach the adapter only through this copy. It also overwrites
        // what the adapter has written there, such as the events word.
        Poke(kShared, shared_);
        Set(QEVNET3_COMMAND, command);
        return Get(QEVNET3_COMMAND);
    }
    bool Activate() {
        Poke(kQueueTable, queues_);
        Set(QEVNET3_REVISIONS, 1);
        Set(QEVNET3_SHARED_LOW, kShared);
        // An answer of 0 means success. It is kept here because the mask writes follow, which open
        // only the three vectors in use.
        const bool active = Command(QEVNET3_CMD_ACTIVATE) == 0;
        for (const uint32_t vector : {kTxVector, kRxVector, kEventVector}) {
            Set(QEVNET3_MASKS + 4 * vector, 0);
        }
        return active;
    }
    void EnableMSIX() {
        for (uint32_t vector = 0; vector < kQevnet3Vectors; vector++) {
            Set(QEVNET3_MSIX_TABLE + vector * 16, 0xFEE00000);
            // The message data is 0x40 plus the vector, so TakeVectors shows 0x41 for transmit,
            // 0x42 for receive and 0x58 for events.
            Set(QEVNET3_MSIX_TABLE + vector * 16 + 8, 0x40 + vector);
            Set(QEVNET3_MSIX_TABLE + vector * 16 + 12, 0);
        }
        WriteConfig(kMSIXControl, 0x80000000);
    }
    Qevnet3QueueEntry QueueInfo(int queue) {
        // The adapter writes status and statistics into the queue table in guest memory, each on
        // its own command, so both run before the entry is read. Entry 0 is the transmit queue,
        // entry 1 the receive queue.
        Command(QEVNET3_CMD_GET_QUEUE_STATUS);
        Command(QEVNET3_CMD_GET_STATISTICS);
        return Peek<Qevnet3QueueEntry>(kQueueTable + queue * sizeof(Qevnet3QueueEntry));
    }

    // Gives 1 for counts 0 to 127, 0 for 128 to 255, then 1 again, so an entry left from the
    // previous lap has the wrong bit.
    static uint32_t Generation(uint32_t count) { return count / kSlots % 2 ^ 1; }
    static uint64_t Slot(uint64_t ring, uint32_t count) { return ring + count % kSlots * 16; }
    void QueueDescriptor(Qevnet3TxDescriptor descriptor) {
        descriptor.generation = Generation(txCount_);
        Poke(Slot(kTxRing, txCount_++), descriptor);
    }
    std::vector<Frame> Kick() {
        Set(QEVNET3_TX_PRODUCERS, txCount_ % kSlots);
        return TakeSent();
    }
    // In pieces of `pieceSize` bytes.
    std::vector<Frame> Send(const Frame& frame, Qevnet3TxDescriptor descriptor = {},
                            size_t pieceSize = kQevnet3MaxTxLength) {
        PokeBytes(kTxBuffers, frame);
        for (size_t done = 0; done < frame.size(); done += pieceSize) {
            descriptor.address = kTxBuffers + done;
            descriptor.length = std::min(pieceSize, frame.size() - done);
            descriptor.endOfPacket = done + pieceSize >= frame.size();
            // The exchange leaves the offload and tag fields on the first descriptor only. A
            // 100-byte frame in pieces of 40 becomes 40, 40 and 20 bytes, and just the last has
            // endOfPacket.
            QueueDescriptor(std::exchange(descriptor, {}));
        }
        return Kick();
    }
    void Give(uint32_t length = kBufferSize, bool isBody = false) {
        Poke(Slot(kRxRing, rxCount_),
             Qevnet3RxDescriptor{.address = kRxBuffers + rxCount_ % kSlots * kBufferSize,
                                 .length = length,
                                 .isBody = isBody,
                                 .generation = Generation(rxCount_)});
        Set(QEVNET3_RX_PRODUCERS, ++rxCount_ % kSlots);
    }
    // Empty when that many frames haven't arrived.
    Frame Received(uint32_t count) {
        const auto completion = Peek<Qevnet3RxCompletion>(Slot(kRxCompletions, count));
        // The buffer comes from the completion's index, as buffers and completions can drift
        // apart: when slot 0 holds a body buffer that is passed over, completion 0 names buffer 1.
        return Peek(kRxBuffers + completion.index * kBufferSize,
                    completion.generation == Generation(count) ? completion.length : 0);
    }

    Qevnet3DriverShared shared_ = {};
    Qevnet3QueueEntry queues_[2] = {};
    uint32_t txCount_ = 0;
    uint32_t rxCount_ = 0;
    const Frame frame_ = TestFrame_Plain(kTestGuestMAC, 100);
};

TEST_F(Qevnet3, ConfigurationSpaceRegistersAndAnswers) {
    const std::pair<uint32_t, uint32_t> answers[] = {
        {0xF00D0002, 0x27100001}, {0xF00D0003, 0x01000002}, {0xF00D0004, 0x0302},
        {0xF00D0005, 0x07B0},     {0xF00D0006, 1},          {0xF00D0007, 0},
        {0xF00D0009, 1},          {0xF00D000A, UINT32_MAX}, {0xF00D000C, UINT32_MAX}};
    Set(QEVNET3_MAC_LOW, 0x44332202);
    Set(QEVNET3_MAC_HIGH, 0x6655);
    EXPECT_EQ(wire.address, (MACAddress{2, 0x22, 0x33, 0x44, 0x55, 0x66}));
    for (const auto& [command, answer] : answers) {
        EXPECT_EQ(Command(command), answer) << std::hex << command;
        EXPECT_EQ(Get(QEVNET3_COMMAND), 0u);
    }
    // A refused revision leaves the address as it was set, while the accepted revision 2 below
    // brings back the one whose upper half is 0x0302.
    for (const uint32_t refused : {0, 3, 4}) {
        Set(QEVNET3_REVISIONS, refused);
        EXPECT_EQ(Get(QEVNET3_MAC_HIGH), 0x6655u);
    }
    Set(QEVNET3_REVISIONS, 2);
    EXPECT_EQ(Get(QEVNET3_MAC_HIGH), 0x0302u);
    Set(QEVNET3_SHARED_HIGH, 1);
    Set(QEVNET3_SHARED_LOW, 2);
    EXPECT_EQ(Get(QEVNET3_SHARED_HIGH), 0u);
    EXPECT_EQ(Read(kRegisters + QEVNET3_REVISIONS, 2), 0u);
    // The first port selects a register and the one at offset 4 accesses it. The 3 read back is 1
    // | 2, the two revisions that can be chosen.
    Out(kPorts, 4, QEVNET3_REVISIONS);
    EXPECT_EQ(In(kPorts + 4, 4), 3u);

    // Writing all ones shows which bits can change, and in the base addresses it gives the size:
    // 0xFFFFF000 is a 4 KB window, 0xFFFFE000 is 8 KB and 0xFFFFFFF1 is 16 ports. It also moves
    // the windows away, so register accesses have to come before it.
    const std::pair<uint32_t, uint32_t> afterAllOnes[] = {
        {0x00, 0x07B0C9B1}, {0x04, 0x00100407},  {0x08, 0x02000001}, {0x10, 0xFFFFF000},
        {0x18, 0xFFFFE000}, {0x1C, 0xFFFFFFF1},  {0x20, 0},          {0x30, 0},
        {0x40, 0xFE034801}, {0x9C, 0xC0180011},  {0xA4, 0x1002},     {0xC8, 0},
        {0x100, 0x10003},   {0x104, 0xFF010203}, {0x108, 0x020000FF}};
    for (const auto& [offset, value] : afterAllOnes) {
        WriteConfig(offset, UINT32_MAX);
        EXPECT_EQ(ReadConfig(offset), value) << std::hex << offset;
    }
}

TEST_F(Qevnet3, ActivationChecksWhatTheDriverAsksFor) {
    Qevnet3QueueConfig &tx = queues_[0].config, &rx = queues_[1].config;
    // Each case changes one setting after Prepare. 33 isn't a multiple of 32, while 4128 is the
    // first one past 4096; a completion ring of 8192 is refused for transmit but not for receive.
    // The bus mastering case must stay last, because Prepare doesn't restore the command register.
    const std::pair<std::function<void()>, bool> cases[] = {
        {[&] { shared_.magic++; }, false},
        {[&] { shared_.misc.numTxQueues = 9; }, false},
        {[&] { shared_.misc.queueTable += 0x40; }, false},
        {[&] { shared_.misc.queueTable = -256; }, false},
        {[&] { shared_.misc.queueTableLength *= 2; }, false},
        {[&] { shared_.intr.numVectors++; }, false},
        {[&] { shared_.intr.eventVector++; }, false},
        {[&] { tx.ringSize = 0; }, false},
        {[&] { tx.secondRingSize = 33; }, false},
        {[&] { tx.completionRingSize = 8192; }, false},
        {[&] { rx.completionRingSize = 8192; }, true},
        {[&] { rx.ringSize = 4128; }, false},
        {[&] { rx.vector = 25; }, false},
        {[&] { WriteConfig(PCI_REG_COMMAND, kPCICommandMemory); }, false},
    };
    for (int i = 0; const auto& [change, accepted] : cases) {
        SCOPED_TRACE(i++);
        Prepare();
        change();
        EXPECT_EQ(Activate(), accepted);
        EXPECT_EQ(Send(frame_).size(), accepted);
    }
}

TEST_F(Qevnet3, SendsWithOffloadsAroundTheRing) {
    ASSERT_TRUE(Activate());
    for (uint32_t i = 0; i < 2 * kSlots; i++) {
        // Three descriptors per frame take the transmit ring around six times while the completion
        // ring goes around twice, so the two wrap at different frames. A completion names the
        // frame's last descriptor, which is slot 2 for the first frame.
        ASSERT_THAT(Send(frame_, {}, 40), ElementsAre(frame_));
        const auto completion = Peek<Qevnet3TxCompletion>(Slot(kTxCompletions, i));
        ASSERT_EQ(completion.index, (txCount_ - 1) % kSlots);
        ASSERT_EQ(completion.generation, Generation(i));
    }
    for (const bool ipv6 : {false, true}) {
        TestDatagram datagram = {.ipv6 = ipv6, .payload = TestFrame_Pattern(40000)};
        const Qevnet3TxDescriptor segments = {
            .mssOrChecksumOffset = 1400,
            .headerLengthOrChecksumStart = static_cast<uint32_t>(datagram.HeaderLength()),
            .offload = QEVNET3_OFFLOAD_SEGMENTS};
        EXPECT_EQ(Send(datagram.BuildWith(TestChecksums::ForSegmentation), segments),
                  datagram.BuildSegments(1400));
    }
    TestDatagram datagram = {.ipv6 = true, .payload = TestFrame_Pattern(99)};
    // Offsets count from the start of the frame: TCP begins at 14 + 40 = 54 and its checksum lies
    // 16 further, at 70. The datagram gets its VLAN only after this call, so the tag on the wire
    // has to come from the descriptor.
    const auto sent =
        Send(datagram.BuildWith(TestChecksums::ForOffload), {.mssOrChecksumOffset = 70,
                                                             .headerLengthOrChecksumStart = 54,
                                                             .offload = QEVNET3_OFFLOAD_CHECKSUM,
                                                             .insertTag = true,
                                                             .tag = 0x2005});
    datagram.vlan = 0x2005;
    EXPECT_THAT(sent, ElementsAre(datagram.Build()));

    // The next three sends put nothing on the wire: 97 one-byte descriptors, 1601 bytes without
    // segmentation, and a segment size of 9. Together they make the two discards and one error
    // below.
    EXPECT_THAT(Send(TestFrame_Plain(kEthBroadcast, 97), {}, 1), IsEmpty());
    EXPECT_THAT(Send(TestFrame_Plain(kEthBroadcast, 1601)), IsEmpty());
    EXPECT_THAT(Send(frame_, {.mssOrChecksumOffset = 9, .offload = QEVNET3_OFFLOAD_SEGMENTS}),
                IsEmpty());
    Send(TestFrame_Plain(kEthBroadcast, 1600));
    const Qevnet3Statistics statistics = QueueInfo(0).statistics;
    // 40000 bytes at 1400 make 29 segments, and so 58 for both address families. With the 256
    // frames of the first loop and the checksum frame that is 315 unicast packets.
    EXPECT_EQ(statistics.segmented.packets, 58u);
    EXPECT_EQ(statistics.unicast.packets, 2 * kSlots + 59);
    EXPECT_EQ(statistics.broadcast.bytes, 1600u);
    EXPECT_EQ(statistics.txDiscards, 2u);
    EXPECT_EQ(statistics.txErrors, 1u);
}

TEST_F(Qevnet3, FramesWaitForTheCable) {
    ASSERT_TRUE(Activate());
    Connect(false);
    EXPECT_THAT(Send(frame_), IsEmpty());
    Connect(true);
    // The producer register isn't written again: the frame stayed queued and leaves when the cable
    // returns.
    EXPECT_THAT(TakeSent(), ElementsAre(frame_));
}

TEST_F(Qevnet3, ReceivesIntoHeadBuffersAndFiltersVLANs) {
    shared_.misc.features = kQevnet3FeatureStripVLAN;
    ASSERT_TRUE(Activate());
    Deliver({frame_});
    Give(kBufferSize, true);
    EXPECT_THAT(Received(0), IsEmpty());
    for (uint32_t i = 0; i < 2 * kSlots; i++) {
        Give();
        ASSERT_EQ(Received(i), frame_);
        // No buffer is free at this point, so the frame waits for the Give of the next round, and
        // the last one for the Give after the loop.
        Deliver({frame_});
    }
    Give(frame_.size());
    EXPECT_THAT(wire.waiting, IsEmpty());
    EXPECT_EQ(QueueInfo(1).statistics.rxErrors, 1u);

    Prepare();
    shared_.misc.features = kQevnet3FeatureStripVLAN;
    // Bit 1 of word 1 stands for VLAN 32 + 1 = 33, which is the low twelve bits of 0x2021.
    shared_.vlanFilter.words[1] = 2;
    ASSERT_TRUE(Activate());
    Give();
    const auto udp = [](int vlan) {
        return TestDatagram{.vlan = vlan, .tcp = false, .payload = TestFrame_Pattern(50)}.Build();
    };
    Deliver({udp(-1), udp(34), udp(0x2021)});
    // Only the frame tagged 0x2021 gets through; VLAN 34 and the untagged frame are filtered out.
    // Stripped of its tag it equals the untagged one, so it is the tag in the completion that
    // tells them apart. The length is 14 + 20 + 8 + 50 = 92.
    EXPECT_EQ(Received(0), udp(-1));
    EXPECT_THAT((Peek<std::array<uint32_t, 4>>(kRxCompletions)),
                ElementsAre(0xC000, 0, 0x20218000 + 92, 0x83AB0000));
}

TEST_F(Qevnet3, PassesItsReceiveFiltersOn) {
    const MACAddress group = {1, 0, 0x5E, 0, 0, 1};
    std::vector<MACAddress> table = {group, kEthBroadcast, kTestPeerMAC, group};
    const auto update = [&](size_t length) {
        PokeBytes(kMulticast, {table[0].data(), table.size() * sizeof(MACAddress)});
        shared_.multicastTable = kMulticast;
        shared_.multicastLength = length;
        Command(QEVNET3_CMD_UPDATE_MULTICAST);
    };
    shared_.rxMode |= QEVNET3_RX_MULTICAST;
    ASSERT_TRUE(Activate());
    // 19 isn't a multiple of the six-byte address, so the table is not used. With 24 all four
    // entries count, and broadcast, unicast and the duplicate are dropped, which leaves one group.
    update(19);
    EXPECT_EQ(wire.flags, MAC_IF_UP | MAC_IF_BROADCAST);
    update(24);
    EXPECT_EQ(wire.flags, MAC_IF_UP | MAC_IF_BROADCAST | MAC_IF_MULTICAST);
    EXPECT_THAT(wire.multicastAddresses, ElementsAre(group));
    for (uint8_t i = 0; i < 32; i++) {
        table.push_back({3, 0, 0, 0, 0, i});
    }
    // 35 entries hold 32 distinct groups, the first one and 31 of the new ones, which still fit
    // the list. The 36th makes 33, and the adapter passes a hash instead.
    update(35 * 6);
    EXPECT_EQ(wire.multicastAddresses.size(), 32u);
    update(36 * 6);
    EXPECT_THAT(wire.multicastAddresses, IsEmpty());
    EXPECT_TRUE(wire.multicastHash >> MAC_MulticastHashBit(group) & 1);

    shared_.rxMode = QEVNET3_RX_PROMISCUOUS;
    Command(QEVNET3_CMD_UPDATE_RX_MODE);
    Connect(false);
    Connect(true);
    EXPECT_EQ(wire.flags, MAC_IF_UP | MAC_IF_PROMISCUOUS);
    Command(QEVNET3_CMD_QUIESCE);
    EXPECT_EQ(wire.flags, 0u);
}

TEST_F(Qevnet3, InterruptsAndEvents) {
    shared_.intr.autoMask = true;
    ASSERT_TRUE(Activate());
    Send(frame_);
    EXPECT_TRUE(LineIsUp());
    // With autoMask this read both acknowledges the interrupt and masks it, so the next frame
    // leaves the line down until the mask register is cleared.
    EXPECT_EQ(Get(QEVNET3_ICR), 1u);
    Send(frame_);
    EXPECT_FALSE(LineIsUp());
    EXPECT_EQ(Get(QEVNET3_ICR), 0u);
    Set(QEVNET3_MASKS + 4 * kTxVector, 0);
    EXPECT_TRUE(LineIsUp());

    EnableMSIX();
    EXPECT_FALSE(LineIsUp());
    // The interrupt still pending from the line goes out as a message once MSI-X is on, and that
    // masks the vector again. The next transmit therefore only sets its pending bit.
    EXPECT_THAT(TakeVectors(), ElementsAre(0x41));
    Send(frame_);
    Give();
    Deliver({frame_});
    EXPECT_THAT(TakeVectors(), ElementsAre(0x42));
    EXPECT_EQ(Get(QEVNET3_MSIX_PENDING), 1u << kTxVector);

    SetLink(false);
    // The descriptor has no endOfPacket, so the ring stops inside a frame and the queue reports an
    // error. The event register then holds 4 for the link and 2 for the queue.
    QueueDescriptor({.address = kTxBuffers, .length = 60});
    EXPECT_THAT(Kick(), IsEmpty());
    EXPECT_THAT(TakeVectors(), ElementsAre(0x58));
    EXPECT_EQ(Get(QEVNET3_ECR), 6u);
    Set(QEVNET3_MASKS + 4 * kEventVector, 0);
    Set(QEVNET3_MASKS + 4 * kEventVector, 0);
    Set(QEVNET3_ECR, QEVNET3_EVENT_LINK);
    EXPECT_THAT(TakeVectors(), ElementsAre(0x58, 0x58));
    // Read before the next command, since Command would write shared_ over the events.
    EXPECT_EQ(Peek<Qevnet3DriverShared>(kShared).events, 2u);
    EXPECT_EQ(Command(QEVNET3_CMD_GET_LINK), 0u);
    EXPECT_EQ(QueueInfo(0).status.error, 0x80000000);
}

TEST_F(Qevnet3, GoesOnAfterACheckpointOfEitherForm) {
    for (const int version : {7, 17}) {
        ConfigDB_SetInt32(version, "virtualHW.version");
        Create();
        ASSERT_TRUE(Activate());
        EnableMSIX();
        Send(frame_);
        Give();
        // This second buffer is still unused at the checkpoint, so completion 1 after the restore
        // shows that ring positions and generations came through.
        Give();
        Deliver({frame_});
        TestCheckpoint checkpoint;
        checkpoint.Sync(kGroup, CHECKPOINT_MODE_STUNNING);
        ASSERT_EQ(checkpoint.Save(kGroup), CHECKPOINT_DONE);
        EXPECT_TRUE(version == 7 ? checkpoint.Has({"txCons", 0}) && checkpoint.Has({"hashKey", 39})
                                 : checkpoint.Has({"TQ.txCons", 0}) && checkpoint.Has("hashkey"));
        Resume("vorivi3", &checkpoint);
        checkpoint.Sync(kGroup, CHECKPOINT_MODE_RESTORE_SYNC);
        TakeVectors();
        EXPECT_THAT(Send(frame_), ElementsAre(frame_));
        Deliver({frame_});
        EXPECT_EQ(Received(1), frame_);
        EXPECT_THAT(TakeVectors(), ElementsAre(0x41, 0x42));
    }
    // Each value lies just outside what is allowed: ring indices end at 127, vectors at 24, and 7
    // isn't a multiple of six. The adapter of the last round is the one saved, so the item names
    // are those of version 17.
    const std::pair<CheckpointItem, uint8_t> damages[] = {
        {"misc.numRxQueues", 17}, {{"TQ.txCons", 0}, kSlots}, {{"RQ.rcProd", 0}, kSlots},
        {{"RQ.intrIdx", 0}, 25},  {{"TQ.txRingSize", 0}, 0},  {"eventIntrIdx", 25},
        {"numIntrs", 26},         {"mcastTableSize", 7}};
    TestCheckpoint good;
    ASSERT_EQ(good.Save(kGroup), CHECKPOINT_DONE);
    for (const auto& [item, value] : damages) {
        TestCheckpoint damaged = good;
        // Only the first byte changes, which is enough to turn the ring size 128 into 0.
        damaged.Bytes(item)[0] = value;
        EXPECT_NE(damaged.Restore(kGroup), CHECKPOINT_DONE);
    }
}

TEST_F(Qevnet3, SurvivesAHostileGuest) {
    for (int round = 0; round < 100; round++) {
        Prepare();
        // Completions of one queue land on descriptors, its own or the other queue's. No output is
        // compared in this test; the adapter has to keep running and accept the next round's
        // activation.
        queues_[round % 2].config.completionRing = round % 3 == 0 ? kTxRing : kRxRing;
        ASSERT_TRUE(Activate());
        for (int step = 0; step < 100; step++) {
            for (const uint64_t ring : {kTxRing, kRxRing}) {
                Poke(Slot(ring, step),
                     std::array<uint32_t, 4>{RandomValue(), 0, uint32_t(random_()),
                                             uint32_t(random_())});
            }
            Poke(kShared + random_() % sizeof shared_, RandomValue());
            Set(random_() % 2 * 0x1000 + random_() % 0x100 * 4, RandomValue());
            // Set is used because Command would first replace the randomly changed shared area
            // with shared_.
            Set(QEVNET3_COMMAND, QEVNET3_CMD_UPDATE_RX_MODE + random_() % 7);
            Kick();
            Deliver({frame_});
        }
    }
}

}  // namespace
