// The vlance and qevnet adapters as their drivers see them.
#include "devices/net/testing/adapterGuest.h"
#include "devices/qevnet/qevnetRegs.h"
#include "devices/vlance/vlanceRegs.h"

using adapterGuest::kGroup;
using adapterGuest::wire;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Drives two adapter models as a driver would, through ports, PCI configuration and rings in guest
// memory, and checks what reaches a simulated wire and what comes back. PortAdapter plugs a device
// in and opens its ports; VLance and Qevnet add helpers to start it and to hand it descriptors. A
// test typically fills descriptors, has the adapter look at them with Demand, Kick or Deliver, and
// then reads statuses and the interrupt line. Both fixtures use the addresses below, so their
// rings lie in the same memory.
constexpr uint16_t kPorts = 0x2000;
constexpr uint32_t kInitBlock = 0x100000;
constexpr uint32_t kRxRing = 0x101000;
constexpr uint32_t kTxRing = 0x102000;
constexpr uint32_t kRxBuffers = 0x110000;
constexpr uint32_t kTxBuffers = 0x200000;
constexpr uint32_t kSlots = 4;

class PortAdapter : public adapterGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        ConfigDB_SetBool(true, "vlance.noOprom");
        ConfigDB_SetBool(true, "qevnet.noOprom");
        ASSERT_TRUE(PowerOnModule("Qevnet"));
    }
    void Create(const std::string& type) {
        Plug(type);
        WriteConfig(PCI_REG_BAR0, kPorts);
        WriteConfig(PCI_REG_COMMAND, kPCICommandIO | kPCICommandBusMaster);
    }
};

// ---- vlance ------------------------------------------------------------------------------------

class VLance : public PortAdapter {
  protected:
    // A register is reached in two steps, its number through LANCE_RAP and then its value through
    // the data port. Ports lie width_ bytes apart, so width_ must match the mode that the adapter
    // is in.
    uint32_t Get(uint32_t number, LancePort port = LANCE_RDP) {
        Out(Port(LANCE_RAP), width_, number);
        return In(Port(port), width_);
    }
    void Set(uint32_t number, uint32_t value, LancePort port = LANCE_RDP) {
        Out(Port(LANCE_RAP), width_, number);
        Out(Port(port), width_, value);
    }
    uint16_t Port(LancePort port) const { return kPorts + kLanceRDPPort + port * width_; }

    void Start(uint32_t style) {
        width_ = 2;
        Create("vlance");
        Initialize(style);
    }
    void Initialize(uint32_t style) {
        style_ = style;
        // 0x2000 zero bytes from 0x101000 reach up to 0x103000 and so clear both rings. A
        // descriptor from an earlier start could otherwise still belong to the device.
        PokeBytes(kRxRing, Frame(0x2000));
        if (style == 0) {
            // Ring lengths are exponents: the 2 in the top three bits here, like the 0x20 below,
            // stands for 1 << 2 = kSlots descriptors. The words 2, 0x100 and 0x302 hold the
            // station address bytes 2, 0, 0, 1, 2, 3, low byte first.
            Poke(kInitBlock,
                 LanceInitBlock16{0, {2, 0x100, 0x302}, {1}, kRxRing | 2 << 29, kTxRing | 2 << 29});
        } else {
            Poke(kInitBlock,
                 LanceInitBlock32{0, 0x20, 0x20, {2, 0x100, 0x302}, 0, {1}, kRxRing, kTxRing});
        }
        // The style and the place of the init block must be set before CSR0_INIT has the adapter
        // read it.
        Set(CSR_STATUS, CSR0_STOP);
        Set(BCR_SWSTYLE, style, LANCE_BDP);
        Set(CSR_IADR, kInitBlock & 0xFFFF);
        Set(CSR_IADR + 1, kInitBlock >> 16);
        Set(CSR_STATUS, CSR0_INIT);
        EXPECT_EQ(Get(CSR_STATUS), CSR0_INIT | CSR0_IDON | CSR0_INTR);
        // Writing CSR0_IDON back acknowledges it, so the interrupt line is down when a test
        // begins.
        Set(CSR_STATUS, CSR0_IDON | CSR0_STRT | CSR0_IENA);
    }

    uint32_t Slot(uint32_t ring, uint32_t slot) const {
        return ring + slot * (style_ == 0 ? 8 : 16);
    }
    // The status goes last because it hands the descriptor over, and in style 0 also because the
    // address write covers the status byte. The length is negated: 500 is stored as 0xFE0C.
    void Give(uint32_t ring, uint32_t slot, uint32_t address, uint32_t length, uint8_t status) {
        Poke(Slot(ring, slot) + (style_ == 3 ? 8 : 0), address);
        Poke(Slot(ring, slot) + 4, static_cast<uint16_t>(-length));
        Poke<uint8_t>(Slot(ring, slot) + (style_ == 0 ? 3 : 7), status | LANCE_OWN);
    }
    uint8_t Status(uint32_t ring, uint32_t slot) const {
        return Peek<uint8_t>(Slot(ring, slot) + (style_ == 0 ? 3 : 7));
    }
    uint16_t FrameLength(uint32_t slot) const {
        return Peek<uint16_t>(Slot(kRxRing, slot) + (style_ == 0 ? 6 : style_ == 2 ? 8 : 0));
    }
    std::vector<Frame> Demand() {
        Set(CSR_STATUS, CSR0_TDMD | CSR0_IENA);
        return TakeSent();
    }

    uint32_t width_ = 2;
    uint32_t style_ = 0;
};

TEST_F(VLance, RegistersInBothWidths) {
    Create("vlance");
    EXPECT_EQ(ReadConfig(PCI_REG_IDS), 0x20001022u);
    EXPECT_EQ(In(kPorts + 2, 4), 0x03020100u);
    EXPECT_EQ(In(kPorts + 12, 4), 0x575700C7u);
    EXPECT_EQ(In(kPorts + 14, 4), UINT32_MAX);
    EXPECT_EQ(In(Port(LANCE_RDP), 4), UINT32_MAX);
    // Rows run in order and one depends on it: CSR_RCVRL refuses 0 and still reads the 0xFFF0 of
    // the row before. Others show bits that are dropped, such as 0x1237 reading as 0x1234, or
    // numbers that no register has.
    const struct {
        LancePort port;
        uint32_t number, written, read;
    } cases[] = {
        {LANCE_RDP, CSR_IADR, 0x1237, 0x1234},
        {LANCE_RDP, CSR_MASKS, 0xFFFF, 0x5F7C},
        {LANCE_RDP, CSR_BADR + 1, 0x0112, 0x12},
        {LANCE_RDP, CSR_RCVRL, 0xFFF0, 0xFFF0},
        {LANCE_RDP, CSR_RCVRL, 0, 0xFFF0},
        {LANCE_RDP, CSR_FEATURES, 0xFFFF, 0x1D15},
        {LANCE_RDP, CSR_CHIPID + 1, 0, 0x0262},
        {LANCE_RDP, 200, 0, 0xFFFF},
        {LANCE_BDP, BCR_SWSTYLE, 3, 0x0303},
        {LANCE_BDP, BCR_SWSTYLE, 9, 0x0200},
        {LANCE_BDP, BCR_LNKST, 0x0100, 0x8100},
        {LANCE_BDP, BCR_PCILAT, 0x1234, 0x1234},
        {LANCE_BDP, 200, 1, 0},
    };
    for (const auto& [port, number, written, read] : cases) {
        Set(number, written, port);
        EXPECT_EQ(Get(number, port), read) << port << " " << number;
    }
    SetLink(false);
    EXPECT_EQ(Get(BCR_LNKST, LANCE_BDP), 0x0100u);

    // A 4-byte write to LANCE_RDP switches the adapter to 32-bit ports, so width_ has to follow.
    // Reading LANCE_RESET doesn't take that back; the device reset further down does.
    Out(Port(LANCE_RDP), 4, 0);
    width_ = 4;
    EXPECT_EQ(Get(CSR_CHIPID), 0x02621003u);
    In(Port(LANCE_RESET), 4);
    EXPECT_EQ(Get(CSR_MASKS), 0u);
    EXPECT_EQ(Get(BCR_BSBC, LANCE_BDP), 0x9081u);
    Initialize(2);
    // A running adapter ignores this write and keeps the 2 that came from the init block.
    Set(CSR_PADR, 0xFFFF);
    EXPECT_EQ(Get(CSR_PADR), 2u);

    device_->ops->reset(device_);
    width_ = 2;
    EXPECT_EQ(Get(CSR_STATUS), CSR0_STOP);
    EXPECT_EQ(wire.flags, 0u);
}

TEST_F(VLance, SendsAndReceivesInEveryStyle) {
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 996);
    for (const uint32_t style : {0, 2, 3}) {
        SCOPED_TRACE(style);
        Start(style);
        EXPECT_EQ(wire.address, kTestGuestMAC);
        EXPECT_EQ(wire.multicastHash, 1u);
        EXPECT_TRUE(wire.polls);
        EXPECT_FALSE(LineIsUp());

        PokeBytes(kTxBuffers, frame);
        Give(kTxRing, 0, kTxBuffers, 60, 0);  // no frame begins here
        Give(kTxRing, 1, kTxBuffers, 500, LANCE_STP);
        EXPECT_THAT(Demand(), IsEmpty());
        // Slot 0 has come back with a status of 0 and adds nothing to the sum. Slot 1 waits with
        // the device for the rest of its frame.
        EXPECT_EQ(Status(kTxRing, 0) + Status(kTxRing, 1), LANCE_OWN | LANCE_STP);
        Give(kTxRing, 2, kTxBuffers + 500, 496, LANCE_ENP);
        EXPECT_THAT(Demand(), ElementsAre(frame));
        EXPECT_EQ(Status(kTxRing, 2), LANCE_ENP);
        EXPECT_TRUE(LineIsUp());
        // With the transmit cause masked, the line can't be up because of sending when it is
        // checked after the delivery below.
        Set(CSR_MASKS, CSR0_TINT);
        EXPECT_FALSE(LineIsUp());

        // The 996 bytes become 1000 with the 4 bytes of checksum. The first frame fills slot 0 and
        // 488 bytes of slot 1; the second finds only the 512 bytes of slot 2 and waits. The flags
        // given here are stale on purpose: completion must replace both.
        for (uint32_t slot = 0; slot < 3; slot++) {
            Give(kRxRing, slot, kRxBuffers + slot * 512, 512, LANCE_STP | LANCE_ENP);
        }
        Deliver({frame, frame});
        EXPECT_THAT((Frame{Status(kRxRing, 0), Status(kRxRing, 1), Status(kRxRing, 2)}),
                    ElementsAre(LANCE_STP, LANCE_ENP, LANCE_OWN | LANCE_STP | LANCE_ENP));
        EXPECT_EQ(Peek(kRxBuffers, FrameLength(1)), TestFrame_AsReceived(frame));
        EXPECT_TRUE(LineIsUp());
        Set(CSR_STATUS, Get(CSR_STATUS));  // doesn't initialize again
        EXPECT_FALSE(LineIsUp());
        Give(kRxRing, 3, kRxBuffers + 3 * 512, 512, 0);
        // Brings nothing new: the frame that waited now fits into slots 2 and 3, and the last of
        // them gets its length.
        Deliver({});
        EXPECT_EQ(FrameLength(3), 1000);
    }
}

TEST_F(VLance, MissesFramesThatFindNoRoomForLong) {
    Start(2);
    // No receive descriptor is given, so all 31 attempts fail. The first 30 leave the counter at
    // 0; the last exceeds kMaxSkips, counts a single miss and drains the frames that have piled
    // up.
    for (int attempt = 0; attempt <= 30; attempt++) {
        EXPECT_EQ(Get(CSR_MISSED), 0u);
        Deliver({TestFrame_Plain(kTestGuestMAC, 60)});
    }
    EXPECT_THAT(wire.waiting, IsEmpty());
    EXPECT_EQ(Get(CSR_STATUS) & 0xFF00, CSR0_ERR | CSR0_MISS | CSR0_RINT);
    EXPECT_EQ(Get(CSR_MISSED), 1u);
}

TEST_F(VLance, ChangesItsFilterWhileSuspended) {
    Start(2);
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 100);
    const auto send = [&](uint32_t slot) {
        PokeBytes(kTxBuffers, frame);
        Give(kTxRing, slot, kTxBuffers, frame.size(), LANCE_STP | LANCE_ENP);
        return Demand().size();
    };
    EXPECT_EQ(send(0), 1u);
    Set(CSR_EXTINT, CSR5_SPND);
    EXPECT_EQ(Get(CSR_EXTINT), CSR5_SPND);
    Set(CSR_MODE, MODE_PROM);
    // The frame stays in the ring while the adapter is suspended and goes out after CSR5_SPND is
    // cleared, without being given again.
    EXPECT_EQ(send(1), 0u);
    Give(kRxRing, 0, kRxBuffers, 2000, 0);
    Deliver({frame});
    EXPECT_EQ(Status(kRxRing, 0), LANCE_OWN);

    Set(CSR_EXTINT, 0);
    EXPECT_EQ(Demand().size(), 1u);  // the ring goes on where it was
    EXPECT_EQ(Status(kTxRing, 1), LANCE_STP | LANCE_ENP);
    Deliver({});
    EXPECT_EQ(Status(kRxRing, 0), LANCE_STP | LANCE_ENP);
    Set(CSR_EXTINT, CSR5_SPND);
    Set(CSR_STATUS, CSR0_STOP);
    EXPECT_EQ(Get(CSR_EXTINT), 0u);
}

TEST_F(VLance, ShorterRingStartsOver) {
    Start(2);
    for (uint32_t slot = 0; slot < 3; slot++) {
        Give(kTxRing, slot, kTxBuffers, 60, LANCE_STP | LANCE_ENP);
    }
    EXPECT_EQ(Demand().size(), 3u);
    Set(CSR_STATUS, CSR0_STOP);
    Set(CSR_XMTRL, 2);
    Set(CSR_STATUS, CSR0_STRT);
    // Three frames had moved the ring on to slot 3. Starting with the new length of 2 takes it
    // back to slot 0, and slot 3 now lies outside, so the frame of 62 bytes must not go out.
    Give(kTxRing, 0, kTxBuffers, 61, LANCE_STP | LANCE_ENP);
    Give(kTxRing, 3, kTxBuffers, 62, LANCE_STP | LANCE_ENP);
    EXPECT_THAT(Demand(), ElementsAre(testing::SizeIs(61)));

    // Where no memory is, every descriptor reads as the device's.
    Set(CSR_STATUS, CSR0_STOP);
    Set(CSR_BADX + 1, 0x8000);
    Set(CSR_STATUS, CSR0_STRT);
    // Giving a descriptor back has no effect there, so what ends the pass is RingWalk's limit of
    // one ring's worth, here 2.
    EXPECT_LE(Demand().size(), 2u);
}

TEST_F(VLance, GoesOnAfterACheckpoint) {
    Start(2);
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 60);
    Give(kRxRing, 0, kRxBuffers, 2000, 0);
    Give(kRxRing, 1, kRxBuffers, 2000, 0);
    Deliver({frame});
    TestCheckpoint saved, again;
    ASSERT_EQ(saved.Save(kGroup), CHECKPOINT_DONE);
    Resume("vlance", &saved);
    ASSERT_EQ(again.Save(kGroup), CHECKPOINT_DONE);
    EXPECT_EQ(again, saved);
    EXPECT_TRUE(LineIsUp() && wire.polls);
    Deliver({frame});
    EXPECT_EQ(FrameLength(1), 64);

    // Values that a restore must refuse. CRDA is one past the last descriptor, 0x101000 + 4 * 16 =
    // 0x101040; CXDA points into the middle of a 16-byte descriptor; a ring can't have length 0.
    for (const auto& [name, value] : {std::pair{"CRDA", kRxRing + kSlots * 16},
                                      {"CXDA", kTxRing + 8},
                                      {"RCVRL", 0u},
                                      {"ioSize", 0u},
                                      {"CHIP", 1u}}) {
        TestCheckpoint damaged = saved;
        damaged.Set(name, value);
        Plug("vlance");
        EXPECT_EQ(damaged.Restore(kGroup), CHECKPOINT_FAILED) << name;
        Msg_Reset(false);
    }
    // A checkpoint without this item must still restore; the morph port then reads as all ones.
    saved.Erase("CHIP");
    Resume("vlance", &saved);
    EXPECT_EQ(In(kPorts + kLanceMorphPort, 2), 0xFFFFu);
}

// ---- qevnet, by itself and as a vlance adapter's other personality -----------------------------

class Qevnet : public PortAdapter, public testing::WithParamInterface<std::string> {
  protected:
    static constexpr uint32_t kRing2 = kRxRing + 0x800;
    // Counted from kInitBlock, this ends at 0x103000, so the header and all three rings lie
    // inside.
    static constexpr uint32_t kLength = 0x3000;

    void SetUp() override {
        PortAdapter::SetUp();
        ConfigDB_SetInt32(77, "ethernet0.features");
        Create(GetParam());
        // Once it has morphed, the vlance adapter offers the same registers at an offset, so the
        // tests run unchanged through base_.
        if (GetParam() == "vlance") {
            Out(kPorts + kLanceMorphPort, 2, VLANCE_CHIP_QEVNET);
            base_ += kLanceQevnetPorts;
        }
    }

    static QevnetDriverData Header() {
        return {.rxRingLength = kSlots,
                .rxRing2Length = 1,
                .txRingLength = kSlots,
                .length = kLength,
                .ringOffsets = {kRxRing - kInitBlock, kRing2 - kInitBlock, kTxRing - kInitBlock}};
    }
    // The header must be in memory before the length is written, for that write has the adapter
    // check it. Reading the same port tells whether it was accepted.
    bool Enable(const QevnetDriverData& header) {
        Out(base_ + QEVNET_INIT_ADDRESS, 4, kInitBlock);
        Poke(kInitBlock, header);
        Out(base_ + QEVNET_INIT_LENGTH, 4, kLength);
        return In(base_ + QEVNET_INIT_LENGTH, 4) == QEVNET_STATUS_ENABLED;
    }
    void Command(QevnetCommand command) { Out(base_ + QEVNET_COMMAND, 4, command); }

    static void GiveBuffer(uint32_t descriptor) {
        Poke(descriptor, QevnetRxDescriptor{kRxBuffers, 1600, 0, QEVNET_OWNER_DEVICE});
    }
    static void Queue(uint32_t slot, uint16_t flags, uint32_t start, uint16_t length) {
        Poke(kTxRing + slot * 64, QevnetTxDescriptor{.flags = flags,
                                                     .owner = QEVNET_OWNER_DEVICE,
                                                     .mss = 1448,
                                                     .numPieces = 1,
                                                     .pieces = {{kTxBuffers + start, 0, length}}});
    }
    std::vector<Frame> Kick() {
        In(base_ + QEVNET_TRANSMIT, 4);
        return TakeSent();
    }

    uint16_t base_ = kPorts;
};
INSTANTIATE_TEST_SUITE_P(As, Qevnet, testing::Values("qevnet", "vlance"),
                         [](const auto& info) { return info.param; });

TEST_P(Qevnet, EnablesOnlyWithRingsInsideItsData) {
    EXPECT_EQ(In(base_ + QEVNET_LOW_VERSION, 4), kQevnetVersion);
    EXPECT_EQ(In(base_ + QEVNET_APROM + 5, 1), 3u);
    Command(QEVNET_CMD_GET_FEATURES);
    EXPECT_EQ(In(base_ + QEVNET_COMMAND, 4), 77u);
    // The transmit ring begins at 0x2000 of 0x3000 bytes, so 64 descriptors of 64 bytes fit and 65
    // don't. 1 << 26 of them take 2^32 bytes, which 32-bit arithmetic would see as 0.
    const std::pair<const char*, void (*)(QevnetDriverData*)> cases[] = {
        {"other length", [](QevnetDriverData* h) { h->length++; }},
        {"ring in the header", [](QevnetDriverData* h) { h->ringOffsets[0] = 175; }},
        {"ring too long", [](QevnetDriverData* h) { h->txRingLength = 0x1000 / 64 + 1; }},
        {"ring wraps", [](QevnetDriverData* h) { h->txRingLength = 1 << 26; }},
        {"index at the length", [](QevnetDriverData* h) { h->nextIndexes[1] = 1; }},
    };
    for (const auto& [name, spoil] : cases) {
        QevnetDriverData header = Header();
        spoil(&header);
        EXPECT_FALSE(Enable(header)) << name;
    }
    QevnetDriverData header = Header();
    // Rings of length 0 are accepted; the adapter is enabled but has nowhere to put a frame and
    // none to send.
    header.rxRingLength = header.rxRing2Length = header.txRingLength = 0;
    header.filterFlags = QEVNET_PROMISCUOUS;
    header.multicastHash[1] = 5;
    ASSERT_TRUE(Enable(header));
    Deliver({TestFrame_Plain(kTestGuestMAC, 60)});
    EXPECT_THAT(Kick(), IsEmpty());
    Command(QEVNET_CMD_UPDATE_FLAGS);
    Command(QEVNET_CMD_UPDATE_FILTER);
    EXPECT_EQ(wire.flags, MAC_IF_UP | MAC_IF_PROMISCUOUS);
    EXPECT_EQ(wire.multicastHash, 5ull << 32);
    // Taking bus mastering away disables the adapter: the status keeps just the link bit, and no
    // timer is left.
    WriteConfig(PCI_REG_COMMAND, kPCICommandIO);
    EXPECT_EQ(In(base_ + QEVNET_STATUS, 4), QEVNET_STATUS_LINK);
    EXPECT_THAT(machineTest::timers, IsEmpty());
}

TEST_P(Qevnet, MovesFramesThroughACheckpoint) {
    ASSERT_TRUE(Enable(Header()));
    const TestDatagram datagram = {.payload = TestFrame_Pattern(4000)};
    const Frame large = datagram.Build();
    PokeBytes(kTxBuffers, large);
    // QEVNET_TX_MORE holds the frame back until the next descriptor is there. The payload of 4000
    // bytes then leaves in segments of 1448, 1448 and 1104.
    Queue(0, QEVNET_TX_SEGMENT | QEVNET_TX_MORE, 0, 100);
    EXPECT_THAT(Kick(), IsEmpty());
    Queue(1, 0, 100, large.size() - 100);
    EXPECT_EQ(Kick(), datagram.BuildSegments(1448));
    EXPECT_TRUE(LineIsUp());
    Command(QEVNET_CMD_ACKNOWLEDGE);

    Command(QEVNET_CMD_DISABLE_INTERRUPTS);
    Out(base_ + QEVNET_MAC_ADDRESS + 5, 1, 0x44);
    GiveBuffer(kRxRing);
    GiveBuffer(kRing2);
    Deliver({});
    EXPECT_EQ(Peek<QevnetRxDescriptor>(kRxRing).owner, QEVNET_OWNER_DEVICE);
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 61);
    // Three frames meet two buffers, one in each receive ring, so one frame goes on waiting.
    Deliver({frame, frame, frame});
    EXPECT_EQ(wire.waiting.size(), 1u);
    EXPECT_EQ(Peek(kRxBuffers, Peek<QevnetRxDescriptor>(kRing2).frameLength), frame);
    // Interrupts are disabled, so the line stays down. The cause is kept through the checkpoint,
    // and enabling them afterwards raises the line.
    EXPECT_FALSE(LineIsUp());

    TestCheckpoint saved;
    ASSERT_EQ(saved.Save(kGroup), CHECKPOINT_DONE);
    Resume(GetParam(), &saved);
    EXPECT_EQ(wire.address, (MACAddress{2, 0, 0, 1, 2, 0x44}));
    Command(QEVNET_CMD_ENABLE_INTERRUPTS);
    EXPECT_TRUE(LineIsUp());
    Queue(2, 0, 0, 60);
    EXPECT_EQ(Kick().size(), 1u);

    saved.Set("xmitNICNext", kSlots);
    Plug(GetParam());
    EXPECT_EQ(saved.Restore(kGroup), CHECKPOINT_FAILED);
    Msg_Reset(false);
}

TEST_P(Qevnet, BusyDriverIsToldToCluster) {
    ASSERT_TRUE(Enable(Header()));
    const auto clusterLength = [] { return Peek<QevnetDriverData>(kInitBlock).txClusterLength; };
    const machineTest::Timer timer = machineTest::timers.at(0);
    for (uint32_t i = 0; i < 100; i++) {
        Queue(i % kSlots, 0, 0, 60);
        Kick();
    }
    // The advice changes when the timer runs, not with each frame. The busy interval raises it to
    // 2, and one with a single frame brings it back to 1. The timer also sends that frame, which
    // was queued without a kick.
    EXPECT_EQ(clusterLength(), 1u);
    timer.callback(timer.data);
    EXPECT_EQ(clusterLength(), 2u);
    Queue(0, 0, 0, 60);
    timer.callback(timer.data);
    EXPECT_EQ(TakeSent().size(), 1u);
    EXPECT_EQ(clusterLength(), 1u);
}

TEST_F(VLance, MorphsThereAndBack) {
    Start(2);
    ConfigDB_SetBool(true, "ethernet0.disableMorphToQevnet");
    Out(kPorts + kLanceMorphPort, 2, VLANCE_CHIP_QEVNET);
    EXPECT_EQ(In(kPorts + kLanceMorphPort, 2), VLANCE_CHIP_VLANCE);
    ConfigDB_SetBool(false, "ethernet0.disableMorphToQevnet");
    Out(kPorts + kLanceMorphPort, 2, VLANCE_CHIP_QEVNET);
    EXPECT_EQ(Get(CSR_STATUS), 0xFFFFu);
    EXPECT_FALSE(wire.polls);
    Out(kPorts + kLanceQevnetPorts + QEVNET_MAC_ADDRESS + 1, 1, 0x77);
    // Clearing the command register and opening the ports again brings the vlance side back,
    // stopped. The address byte written on the other side is kept: bytes 2 and 0x77 read as
    // 0x7702.
    WriteConfig(PCI_REG_COMMAND, 0xFFFF0000);
    WriteConfig(PCI_REG_COMMAND, kPCICommandIO);
    EXPECT_EQ(Get(CSR_STATUS), CSR0_STOP);
    EXPECT_EQ(Get(CSR_PADR), 0x7702u);
}

TEST_F(VLance, SurvivesARandomGuest) {
    Start(2);
    constexpr uint32_t kBusy[] = {CSR_STATUS, CSR_STATUS, CSR_RCVRL, CSR_XMTRL, CSR_SWSTYLE,
                                  CSR_BADR,   CSR_BADX,   CSR_MODE,  CSR_IADR};
    for (int step = 0; step < 30'000; step++) {
        const uint32_t value = RandomValue();
        // The personality alternates every 500 steps, and the styles at steps 0, 500 and 1000 are
        // 0, 3 and 2. Within 3000 steps each style therefore meets each personality once.
        const bool morphed = step / 500 % 2 != 0;
        if (step % 500 == 0) {
            device_->ops->reset(device_);
            Initialize(std::array{0, 2, 3}[step % 3]);
            const uint32_t block[] = {0, 4, 0, 4, 0, 0, 0, 0, 0, 0, 4};
            Poke(kInitBlock + morphed * 0x200, block);
            // The offsets count from kInitBlock + 0x200, so 0xE00 leads to kRxRing and 0x1E00 to
            // kTxRing, the memory that the random writes below hit.
            Poke(kInitBlock + 0x200 + 92, std::array{0, 0, 0, 0x3000, 0xE00, 0xE00, 0x1E00});
            Out(kPorts + kLanceMorphPort, 2, morphed * VLANCE_CHIP_QEVNET);
            Out(kPorts + kLanceQevnetPorts + QEVNET_INIT_ADDRESS, 4, kInitBlock + 0x200);
            Out(kPorts + kLanceQevnetPorts + QEVNET_INIT_LENGTH, 4, 0x3000);
        }
        switch (random_() % 8) {
            case 0 ... 3:
                // One value in three is wholly random. The others keep 12 random bits under a
                // fixed upper part; on the vlance side its top byte 0x83 has the ownership, start
                // and end bits set.
                Poke((step % 2 ? kRxRing : kTxRing) + random_() % 64 * 4,
                     step % 3 == 0 ? value
                                   : (value & 0x00000FFF) | (morphed ? 0x00020000 : 0x8300F000));
                break;
            case 4:
                Deliver({TestFrame_Plain(kEthBroadcast, 14 + value % 1580)});
                break;
            case 5:
                // Writes are 1 or 2 bytes wide. One of 4 bytes could hit LANCE_RDP and switch the
                // port width while width_ stays 2.
                Out(kPorts + random_() % 128, 1 << random_() % 2, value);
                In(kPorts + random_() % 128, 1 << random_() % 3);
                break;
            default:
                Set(kBusy[random_() % std::size(kBusy)], value);
                Set(CSR_STATUS, CSR0_STRT | CSR0_TDMD);
                In(kPorts + kLanceQevnetPorts + QEVNET_TRANSMIT, 4);
        }
        wire.sent.clear();
    }
    // Whatever the random steps have done, a reset and a new start must give an adapter that
    // sends.
    device_->ops->reset(device_);
    Initialize(2);
    Give(kTxRing, 0, kTxBuffers, 60, LANCE_STP | LANCE_ENP);
    EXPECT_EQ(Demand().size(), 1u);
}

}  // namespace
