// The e1000 adapters as a driver sees them.
#include "devices/e1000/e1000Regs.h"
#include "devices/net/testing/adapterGuest.h"
#include "lib/misc/encoding/bigEndian.h"
#include "vmcore/time/vtDelay.h"

using adapterGuest::kGroup;
using adapterGuest::wire;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {
// Callbacks the adapters have asked to run later, oldest first. Nothing runs them on its own: a
// test takes one out and calls it by hand, so it decides when a delay ends.
std::vector<std::pair<VTDelayCallback, void*>> delayed;
}
// Stands in for the real timer service. The delay, lock and notify arguments are dropped, so a
// test can see that a callback was queued but not for how long.
void VTDelay_Add(VTDelayCallback callback, void* data, uint32_t, int, MXUserRecLock*,
                 VTDelayNotify) {
    delayed.emplace_back(callback, data);
}
// Empties the whole list whichever callback is named, and returns true if anything was pending.
// That is enough while a test has a single adapter with a single delay.
bool VTDelay_Remove(VTDelayCallback, void*, int) { return !std::exchange(delayed, {}).empty(); }

namespace {

constexpr uint32_t kRegisters = 0xF0000000;
constexpr uint32_t kFlash = 0xF0100000;
constexpr uint32_t kMSIX = 0xF0200000;
constexpr uint16_t kPorts = 0x2000;

// At 16 bytes a descriptor the ring is 128 bytes. The length registers keep multiples of 128 (the
// register test reads back 0x000FFF80), so a smaller ring would be rounded down to nothing.
constexpr uint32_t kSlots = 8;
constexpr uint64_t kRxRing = 0x100000;
constexpr uint64_t kTxRing = 0x101000;
constexpr uint64_t kRxBuffers = 0x110C00;  // some cross a page
constexpr uint64_t kTxBuffers = 0x200000;

// Command for a frame's closing descriptor: it ends the frame, asks for the check sequence to be
// appended, and asks for the done bit that IsDone looks for.
constexpr uint8_t kLast = E1000_TXD_CMD_EOP | E1000_TXD_CMD_IFCS | E1000_TXD_CMD_RS;
constexpr uint8_t kDone = E1000_RXD_STAT_DD | E1000_RXD_STAT_EOP;
constexpr uint32_t kReceive = E1000_RCTL_EN | E1000_RCTL_BAM;

// A guest driver in miniature. Create plugs in an adapter and maps its windows, StartRings gives
// it descriptors, QueueData and Kick send, and RxDescriptor reads back what was received. The
// adapter and these helpers share the rings in guest memory; tail_ is the driver's own copy of the
// transmit tail and must agree with the device's.
class E1000 : public adapterGuest::Guest {
  protected:
    void Create(const std::string& type) {
        express_ = type == "e1000e";
        ASSERT_TRUE(PowerOnModule("E1000"));
        Plug(type);
        // On the e1000 the register and flash windows have 64-bit bases that take two slots each,
        // so flash is at BAR2 and the ports at BAR4. The e1000e has 32-bit bases, one slot each.
        // BAR3 is therefore the upper half of the flash base on one model, and must be 0, and the
        // MSI-X window on the other.
        WriteConfig(PCI_REG_BAR0, kRegisters);
        WriteConfig(express_ ? PCI_REG_BAR1 : PCI_REG_BAR2, kFlash);
        WriteConfig(express_ ? PCI_REG_BAR2 : PCI_REG_BAR4, kPorts);
        WriteConfig(PCI_REG_BAR3, express_ ? kMSIX : 0);
        // Decoding is turned on last, once the windows have their addresses.
        WriteConfig(PCI_REG_COMMAND, kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster);
    }
    void Start(const std::string& type) {
        // Must be set before Create, which powers on the module. With clustering off a kick sends
        // at once, which most tests here need; the test of held kicks calls Create and StartRings
        // itself to leave it on.
        ConfigDB_SetBool(true, "e1000.disableClustering");
        Create(type);
        StartRings();
    }
    // Expects a device whose ring heads are 0, that is, one just plugged in or just reset, because
    // it sets tail_ back to 0 without writing the heads.
    void StartRings() {
        for (uint32_t slot = 0; slot < kSlots; slot++) {
            // The first word is the buffer's address. The second is zeroed, which clears the
            // length and status left by an earlier run.
            Poke(kRxRing + slot * 16, std::array<uint64_t, 2>{RxBuffer(slot)});
        }
        tail_ = 0;
        // The writes go in this order, so a ring has its base, length and tail before its
        // direction is enabled. The receive tail is 7, not 8 or 0, because a head equal to the
        // tail means no descriptors: the device gets slots 0 to 6.
        Set({{E1000_CTRL, E1000_CTRL_SLU},
             {E1000_VET, ETH_TYPE_VLAN},
             {E1000_RDBAL, kRxRing},
             {E1000_RDLEN, kSlots * 16},
             {E1000_RDT, kSlots - 1},
             {E1000_RCTL, kReceive},
             {E1000_TDBAL, kTxRing},
             {E1000_TDLEN, kSlots * 16},
             {E1000_TCTL, E1000_TCTL_EN}});
        // The read clears causes raised by the setup, such as the link coming up, so that tests
        // can compare ICR with an exact value.
        Get(E1000_ICR);
    }

    uint32_t Get(uint32_t offset) { return Read(kRegisters + offset, 4); }
    void Set(uint32_t offset, uint32_t value) { Write(kRegisters + offset, 4, value); }
    void Set(std::initializer_list<std::pair<uint32_t, uint32_t>> writes) {
        for (const auto& [offset, value] : writes) {
            Set(offset, value);
        }
    }

    // The register number goes in at bit 16 and the result comes back in the low 16 bits, which
    // the return type cuts out. There is no polling, so this relies on the device finishing the
    // access during the write.
    uint16_t ReadPhy(uint32_t number) {
        Set(E1000_MDIC, 0x08200000 | number << 16);
        return Get(E1000_MDIC);
    }
    void WritePhy(uint32_t number, uint16_t value) {
        Set(E1000_MDIC, 0x04200000 | number << 16 | value);
    }

    // Selects the serial memory anew, and clocks bits out to it and then in from it.
    uint32_t Serial(uint32_t out, int outBits, int inBits) {
        const uint32_t offset = express_ ? E1000_FLA : E1000_EECD;
        const uint32_t request = express_ ? E1000_FLA_REQ : E1000_EECD_REQ;
        // Chip select is active high on the e1000's Microwire part and active low on the e1000e's
        // SPI part. So the selected level has the bit set on the first and clear on the second,
        // and flipping it deselects either one.
        const uint32_t selected = request | !express_ * E1000_SERIAL_CS;
        // The part must see itself deselected and then selected again, which ends any earlier
        // command and makes the next bit the start of a new one.
        Set({{offset, request}, {offset, selected ^ E1000_SERIAL_CS}, {offset, selected}});
        // One full clock pulse, with the data pin held steady across the rising edge.
        const auto clock = [&](uint32_t pins) {
            Set({{offset, pins}, {offset, pins | E1000_SERIAL_SK}, {offset, pins}});
        };
        // Bits go out highest first. The count drops before the shift, so for 8 bits the shifts
        // run from 7 down to 0.
        while (outBits-- > 0) {
            clock(selected | (out >> outBits & 1) * E1000_SERIAL_DI);
        }
        uint32_t in = 0;
        // Bits come in highest first. Reading 24 bits takes 24 clocks on Microwire but 23 on SPI.
        for (int i = 0; i < inBits; i++) {
            if (!express_ || i != 0) {  // SPI has its first bit ready
                clock(selected);
            }
            in = in << 1 | ((Get(offset) & E1000_SERIAL_DO) != 0);
        }
        return in;
    }

    // Buffers are 0x800 apart from 0x110C00, so those of even slots cross a page: slot 0 runs from
    // 0x110C00 to 0x1113FF, over the boundary at 0x111000.
    static uint64_t RxBuffer(uint32_t slot) { return kRxBuffers + slot * 0x800; }
    // A slot is 16 bytes whatever the format, so a 32-byte split descriptor read at slot 2 also
    // takes up slot 3.
    template <typename Descriptor = E1000RxLegacyDescriptor>
    static Descriptor RxDescriptor(uint32_t slot) {
        return Peek<Descriptor>(kRxRing + slot * 16);
    }

    // Only writes guest memory; the device learns of it from Kick. There is no check for a full
    // ring: at most 7 descriptors may be outstanding, as an eighth would bring the tail round to
    // the head and look like an empty ring.
    template <typename Descriptor>
    void Queue(const Descriptor& descriptor) {
        Poke(kTxRing + tail_ * 16, descriptor);
        tail_ = (tail_ + 1) % kSlots;
    }
    // Overwrites the address, length and type of the descriptor it is given, while the command,
    // options and tag are the caller's. It works on its own copy, so a caller can reuse one
    // descriptor for several pieces. Buffers are 0x10000 apart, enough for the largest length the
    // 16-bit field can hold.
    void QueueData(std::span<const uint8_t> bytes, E1000TxDescriptor descriptor) {
        descriptor.address = kTxBuffers + tail_ * 0x10000;
        descriptor.length = static_cast<uint16_t>(bytes.size());
        descriptor.type = (descriptor.command & E1000_TXD_CMD_DEXT) != 0 ? E1000_TXD_DTYP_DATA : 0;
        PokeBytes(descriptor.address, bytes);
        Queue(descriptor);
    }
    // Returns what was sent.
    std::vector<Frame> Kick() {
        Set(E1000_TDT, tail_);
        return TakeSent();
    }
    // Queue rewrites the status along with the rest, so after the ring wraps a set bit belongs to
    // the newest use of the slot.
    static bool IsDone(uint32_t slot) {
        return (Peek<E1000TxDescriptor>(kTxRing + slot * 16).status & E1000_TXD_STAT_DD) != 0;
    }

    bool express_ = false;
    uint32_t tail_ = 0;
};

class BothModels : public E1000, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(E1000, BothModels, testing::Values("e1000", "e1000e"),
                         [](const auto& info) { return info.param; });

// ---- The chip ----------------------------------------------------------------------------------

TEST_P(BothModels, ConfigurationSpace) {
    Create(GetParam());
    // Memory and port decoding go off first, since the base registers are about to be filled with
    // ones.
    WriteConfig(PCI_REG_COMMAND, kPCICommandBusMaster);
    const struct {
        uint32_t offset;
        uint32_t afterOnes[2];
    } cases[] = {
        {PCI_REG_IDS, {0x100F8086, 0x10D38086}},
        {PCI_REG_SUBSYSTEM, {0x0750C9B1, 0x07D0C9B1}},
        {PCI_REG_CLASS, {0x02000001, 0x02000000}},
        {PCI_REG_BAR0, {0xFFFE0004, 0xFFFE0000}},
        {PCI_REG_BAR1, {0xFFFFFFFF, 0xFFFE0000}},
        {PCI_REG_BAR2, {0xFFFF0004, 0xFFFFFFE1}},
        {PCI_REG_BAR3, {0xFFFFFFFF, 0xFFFFC000}},
        {PCI_REG_BAR4, {0xFFFFFFC1, 0}},
        {PCI_REG_BAR5, {0, 0}},
        {PCI_REG_ROM, {0xFFFF0001, 0xFFFE0001}},
        {0xE8, {0x0443FFF8, ReadConfig(0xE8)}},
        {0x104, {0, 0xFF010203}},
        {0x108, {0, 0x020000FF}},
    };
    // Ones stay only in bits that can be written, which gives a window's size: 0xFFFE0000 is 128
    // KB and 0xFFFFFFE1 is 32 ports. On the e1000e 0xE8 is not written, and its row expects the
    // value read when the table was built.
    for (const auto& [offset, afterOnes] : cases) {
        if (!express_ || offset != 0xE8) {
            WriteConfig(offset, UINT32_MAX);
        }
        EXPECT_EQ(ReadConfig(offset), afterOnes[express_]) << std::hex << offset;
    }
    std::vector<int> capabilities;
    // The low byte of a capability is its ID and the next byte the offset of the following one;
    // the uint8_t cuts off the rest. An offset of 0 ends the list.
    for (uint8_t at = ReadConfig(PCI_REG_CAPABILITIES); at != 0; at = ReadConfig(at) >> 8) {
        capabilities.push_back(ReadConfig(at) & 0xFF);
    }
    EXPECT_EQ(capabilities, (express_ ? std::vector{1, 5, 0x10, 0x11} : std::vector{1, 7}));
}

TEST_P(BothModels, RegistersKeepTheirBitsUntilAReset) {
    Create(GetParam());
    // Columns are indexed by express_, the e1000 first. All rows are written and read before the
    // one reset, so a row may not touch another's register. Some values outlast the reset, such as
    // WUFC, while RAH goes back to the address's last two bytes, 0x0302, with its top bit set.
    const struct {
        uint32_t offset, written;
        uint32_t read[2], afterReset[2];
    } cases[] = {
        {E1000_PBA, 0x7F, {0x00000040, 0x00000028}, {0x00100030, 0x00140014}},
        {E1000_LEDCTL, ~0u, {0xCFCFCFCF, 0x00EFEFEF}, {0x07068302, 0x07008406}},
        {E1000_CTRL_EXT, ~0u, {0x00C28CCF, 0xB9DA8000}, {0x00000CC0, 0x00100000}},
        {E1000_TDLEN + 0x100, ~0u, {0, 0x000FFF80}, {0, 0}},
        {E1000_MTA_ALIAS + 4, 5, {5, 5}, {0, 0}},
        {E1000_RAH, ~0u, {0x8003FFFF, 0x8003FFFF}, {0x80000302, 0x80000302}},
        {E1000_FFMT + 8, ~0u, {0xF, 0xF}, {0xF, 0xF}},
        {E1000_FFMT + 12, 0, {~0u, ~0u}, {~0u, ~0u}},
        {E1000_WUFC, ~0u, {0x000F00E6, 0x000F00E6}, {0x000F00E6, 0x000F00E6}},
        {E1000_GCR, ~0u, {0, 0xFFF0023F}, {0, 0x06800200}},
        {E1000_GPRC, 5, {0, 0}, {0, 0}},
        {0x1FFFC, 7, {7, 7}, {0, 0}},
        {0xFFFC, 7, {0, 0}, {0, 0}},
    };
    for (const auto& row : cases) {
        Set(row.offset, row.written);
        EXPECT_EQ(Get(row.offset), row.read[express_]) << std::hex << row.offset;
    }
    // The first port selects a register and the one 4 above it reads or writes that register. The
    // selection outlasts the reset, so the read that follows still reaches CTRL.
    Out(kPorts, 4, E1000_CTRL);
    Out(kPorts + 4, 4, E1000_CTRL_RST);
    EXPECT_EQ(In(kPorts + 4, 4), express_ ? 0x00100248u : 0x00000209u);
    for (const auto& row : cases) {
        EXPECT_EQ(Get(row.offset), row.afterReset[express_]) << std::hex << row.offset;
    }
    // A 2-byte read gives the low half of STATUS, but all ones for CTRL.
    EXPECT_EQ(Read(kRegisters + E1000_STATUS, 2), express_ ? 0x0383u : 0xCB81u);
    EXPECT_EQ(Read(kRegisters + E1000_CTRL, 2), 0xFFFFu);
}

TEST_P(BothModels, EepromHasTheAddressAndItsChecksum) {
    Create(GetParam());
    std::vector<uint16_t> words;
    uint16_t sum = 0;
    for (uint32_t address = 0; address < 64; address++) {
        Set(E1000_EERD, address << (express_ ? 2 : 8) | 1);
        ASSERT_NE(Get(E1000_EERD) & (express_ ? 0x2 : 0x10), 0u);
        // emplace_back returns the new word, which is added to the sum as it is stored. The 16-bit
        // sum wraps, and the 64 words must come to 0xBABA.
        sum += words.emplace_back(Get(E1000_EERD) >> 16);
    }
    EXPECT_EQ(sum, 0xBABA);
    // Each word holds two bytes of the address, the earlier one low: 0x0100 is the byte 0x00 and
    // then 0x01.
    EXPECT_THAT(std::span(words).first(3), ElementsAre(0x0002, 0x0100, 0x0302));
}

TEST_F(E1000, MicrowireWritesOnlyTheLastWordsAndOnlyWhenEnabled) {
    Create("e1000");
    // The 11 bits are a start bit, a 2-bit opcode and an 8-bit word number: 0x600 is 1, 10 and the
    // number. A write is 1, 01 and the number, followed by 16 bits of data, 27 in all.
    const auto read = [this](uint32_t word) { return Serial(0x600 | word, 11, 16); };
    const auto write = [this](uint32_t word) { Serial((0x500 | word) << 16 | 0xA55A, 27, 0); };
    EXPECT_EQ(read(2), 0x0302u);
    write(0x30);
    EXPECT_EQ(read(0x30), 0xFFFFu);
    // Start bit, opcode 00 and a number beginning with 11: this enables writing. The same write to
    // word 0x30 fails before it and succeeds after it, while word 0x10 stays protected.
    Serial(0x4C0, 11, 0);
    write(0x10);
    write(0x30);
    EXPECT_EQ(Serial(0, 0, 2) & 1, 1u);  // no longer busy
    EXPECT_EQ(read(0x10), 0xFFFFu);
    EXPECT_EQ(read(0x30), 0xA55Au);
}

TEST_F(E1000, FlashesTakeTheirCommands) {
    ConfigDB_SetBool(true, "ethernet0.flashWriteable");
    ConfigDB_SetInt32(0x20000, "ethernet0.opromsize");
    Create("e1000");
    // A command counts only after the two unlocking writes, 0xAA and then 0x55 at their own
    // addresses.
    const auto command = [this](uint32_t address, uint8_t byte) {
        Write(kFlash + 0x5555, 1, 0xAA);
        Write(kFlash + 0x2AAA, 1, 0x55);
        Write(kFlash + address, 1, byte);
    };
    const auto program = [&](uint32_t address, uint8_t byte) {
        command(0x5555, 0xA0);
        Write(kFlash + address, 1, byte);
        return Read(kFlash + address, 1);
    };
    // Programming has no effect until EECD enables flash writes, so the erased 0xFF is still
    // there.
    EXPECT_EQ(program(0x5FFF, 0xF0), 0xFFu);
    Set(E1000_EECD, E1000_EECD_FWE_ENABLED);
    EXPECT_EQ(program(0x5FFF, 0xF0), 0xF0u);
    // Programming can clear bits but not set them, so the byte becomes 0xF0 & 0x1F = 0x10. Setting
    // bits again takes an erase.
    EXPECT_EQ(program(0x5FFF, 0x1F), 0x10u);
    EXPECT_EQ(program(0x6000, 0x11), 0x11u);
    // Erasing the sector at 0x5000 returns 0x5FFF to 0xFF and leaves its neighbour 0x6000 at 0x11.
    // The result is read through the ROM window, which shows the same flash.
    command(0x5555, 0x80);
    command(0x5000, 0x30);
    WriteConfig(PCI_REG_ROM, 0xF0300001);
    EXPECT_EQ(Read(0xF0305FFF, 1) << 8 | Read(0xF0306000, 1), 0xFF11u);
    command(0x5555, 0x90);
    EXPECT_EQ(Read(kFlash, 1) << 8 | Read(kFlash + 1, 1), 0x1F05u);

    Create("e1000e");
    EXPECT_EQ(Serial(0x9F, 8, 24), 0xEF3011u);
    EXPECT_EQ(Serial(0x03000005, 32, 8), 0x03u);  // the address's last byte
    // Bytes 2 to 5 of the same contents, now through the memory window. It is little-endian, so
    // the address's last byte, 0x03, ends up on top.
    EXPECT_EQ(Read(kFlash + 2, 4), 0x03020100u);
}

TEST_P(BothModels, LinkFollowsCableAndBackend) {
    Start(GetParam());
    Set(E1000_IMS, E1000_ICR_LSC);
    const auto hasLink = [this] {
        // The link bit of PHY register 1 holds a past loss until it is read, so this first read is
        // thrown away and the one below gives the present state.
        ReadPhy(1);
        const bool up = (Get(E1000_STATUS) & E1000_STATUS_LU) != 0;
        EXPECT_EQ(ReadPhy(1) & 0x24, up * 0x24);
        return up;
    };
    EXPECT_TRUE(hasLink());
    EXPECT_EQ(ReadPhy(17) & 0xEC00, 0xAC00);  // 1000 Mb/s, full duplex
    // The link can be lost in two ways, at the cable and at the backend, and both must look the
    // same to the driver. The lambdas have different types, so std::function gives the list one.
    for (const auto& change : {std::function<void(bool)>([this](bool up) { SetLink(up); }),
                               std::function<void(bool)>([this](bool up) { Connect(up); })}) {
        // Down comes first because the link starts up; each step is then a real change that raises
        // LSC.
        for (const bool up : {false, true}) {
            change(up);
            EXPECT_EQ(hasLink(), up);
            EXPECT_TRUE(LineIsUp());
            EXPECT_NE(Get(E1000_ICR) & E1000_ICR_LSC, 0u);
            EXPECT_FALSE(LineIsUp());
        }
    }
    EXPECT_EQ(wire.address, kTestGuestMAC);
    // With gigabit no longer advertised, negotiating again settles on the next speed: the top two
    // bits of register 17 go from 10 to 01, and full duplex stays.
    WritePhy(9, 0);
    WritePhy(0, 0x1340);
    EXPECT_EQ(ReadPhy(17) & 0xE000, 0x6000);
    WritePhy(0, 0x1940);  // powered down
    EXPECT_EQ(wire.flags, 0u);
    // Resetting the PHY undoes the power-down, and the backend interface comes up again.
    Set({{E1000_CTRL, E1000_CTRL_PHY_RST}, {E1000_CTRL, 0}});
    EXPECT_EQ(wire.flags, MAC_IF_UP | MAC_IF_BROADCAST);
}

// ---- Interrupts --------------------------------------------------------------------------------

TEST_P(BothModels, CausesReachTheLineThroughTheMask) {
    Start(GetParam());
    // The raised cause is not in the mask, so the line stays low, yet ICR still reports it.
    Set({{E1000_IMS, E1000_ICR_TXDW}, {E1000_ICS, E1000_ICR_RXT0}});
    EXPECT_FALSE(LineIsUp());
    EXPECT_EQ(Get(E1000_ICR), E1000_ICR_RXT0);
    Set(E1000_IMS, E1000_ICR_RXT0);
    // On the e1000e the read left the cause in place, because no interrupt had been asserted, so
    // unmasking it now raises the line.
    EXPECT_EQ(LineIsUp(), express_);  // the 82545EM's read has cleared the cause
    // Masking lowers the line but keeps the cause, so setting the mask again raises the line
    // without a new event.
    Set({{E1000_ICS, E1000_ICR_RXT0}, {E1000_IMC, E1000_ICR_RXT0}});
    EXPECT_FALSE(LineIsUp());
    Set(E1000_IMS, E1000_ICR_RXT0);
    EXPECT_TRUE(LineIsUp());
    EXPECT_EQ(Get(E1000_ICR), E1000_ICR_RXT0 | express_ * E1000_ICR_INT_ASSERTED);
    EXPECT_FALSE(LineIsUp());
    EXPECT_EQ(Get(E1000_IMS), E1000_ICR_TXDW | E1000_ICR_RXT0);
}

TEST_F(E1000, DelayedUnmaskingWaitsThroughAStun) {
    ConfigDB_SetInt32(500, "ethernet0.interruptDelay");
    Start("e1000");
    Set({{E1000_ICS, E1000_ICR_RXT0}, {E1000_IMS, E1000_ICR_RXT0}});
    EXPECT_FALSE(LineIsUp());
    // No callback may be pending while stunned, and resuming must queue exactly one so that the
    // interrupt is not lost.
    TestCheckpoint().Sync(kGroup, CHECKPOINT_MODE_STUNNING);
    EXPECT_THAT(delayed, IsEmpty());
    TestCheckpoint().Sync(kGroup, CHECKPOINT_MODE_CONTINUE_SYNC);
    ASSERT_EQ(delayed.size(), 1u);
    // The pair is copied out, since the list it came from is gone after this statement. Emptying
    // the list first also leaves it ready for anything the callback queues.
    const auto [callback, data] = std::exchange(delayed, {}).front();
    callback(data, 1);
    EXPECT_TRUE(LineIsUp());
}

TEST_F(E1000, MSIXVectorsClearAndMaskThemselves) {
    Start("e1000e");
    // An entry is 16 bytes: address, data at 8 and mask at 12. The data values 0x40 to 0x42 are
    // what TakeVectors reports, and writing 0 to the mask lets the vector fire.
    for (uint32_t vector = 0; vector < 3; vector++) {
        Write(kMSIX + vector * 16, 4, 0xFEE00000);
        Write(kMSIX + vector * 16 + 8, 4, 0x40 + vector);
        Write(kMSIX + vector * 16 + 12, 4, 0);
    }
    WriteConfig(0xA0, 0x80000000);
    constexpr uint32_t kQueues = E1000_ICR_RXQ0 | E1000_ICR_TXQ0;
    // IVAR gives each source a byte, with 8 marking it valid and the low bits naming the vector:
    // receive 8 is vector 0, transmit 9 is vector 1, other causes 0xA are vector 2. EIAC clears
    // the queue causes as their vectors fire, and IAM with EIAME masks them too.
    Set({{E1000_IVAR, 0x000A0908},
         {E1000_EIAC, kQueues},
         {E1000_IAM, kQueues},
         {E1000_CTRL_EXT, E1000_CTRL_EXT_EIAME},
         {E1000_IMS, kQueues | E1000_ICR_OTHER}});
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 60);
    Deliver({frame});
    Deliver({frame});
    // Two deliveries give one vector because the first one masked its own cause. The second is
    // held until IMS is written again.
    EXPECT_THAT(TakeVectors(), ElementsAre(0x40));
    Set(E1000_IMS, E1000_ICR_RXQ0);
    EXPECT_THAT(TakeVectors(), ElementsAre(0x40));

    // With vector 1 masked in its table entry the transmit interrupt is kept pending, and fires as
    // 0x41 once unmasked, ahead of the link's 0x42.
    Write(kMSIX + 16 + 12, 4, 1);
    QueueData(frame, {.command = kLast});
    Kick();
    EXPECT_THAT(TakeVectors(), IsEmpty());
    Write(kMSIX + 16 + 12, 4, 0);
    SetLink(false);
    EXPECT_THAT(TakeVectors(), ElementsAre(0x41, 0x42));
    // The queue causes are gone through EIAC; the link change is not covered by it and waits to be
    // read.
    EXPECT_EQ(Get(E1000_ICR), E1000_ICR_INT_ASSERTED | E1000_ICR_OTHER | E1000_ICR_LSC);

    WriteConfig(0xA0, 0);
    SetLink(true);
    EXPECT_TRUE(LineIsUp());
    EXPECT_THAT(TakeVectors(), IsEmpty());
}

// ---- Transmitting ------------------------------------------------------------------------------

TEST_P(BothModels, FrameWaitsForItsLastDescriptor) {
    Start(GetParam());
    Set(E1000_IMS, E1000_ICR_TXDW);
    const Frame frame = TestFrame_Plain(kTestPeerMAC, 1514);
    // Four rounds of three descriptors start at slots 0, 3, 6 and 1, so the third frame lies
    // across the end of the ring.
    for (uint32_t round = 0; round < 4; round++) {  // around the ring's end
        const uint32_t first = tail_;
        QueueData(std::span(frame).first(15), {.command = E1000_TXD_CMD_RS});
        QueueData(std::span(frame).subspan(15, 1000), {});
        EXPECT_THAT(Kick(), IsEmpty());
        // The head does not move past a part of a frame; the pieces of 15 and 1000 bytes stay with
        // the driver until the last 499 arrive.
        EXPECT_EQ(Get(E1000_TDH), first);
        EXPECT_FALSE(IsDone(first) || LineIsUp());
        QueueData(std::span(frame).subspan(1015), {.command = kLast});
        EXPECT_THAT(Kick(), ElementsAre(frame));
        // Completion is reported just for descriptors that asked for it, and the middle one did
        // not.
        EXPECT_TRUE(IsDone(first) && !IsDone((first + 1) % kSlots) && IsDone((first + 2) % kSlots));
        EXPECT_NE(Get(E1000_ICR) & E1000_ICR_TXDW, 0u);
    }
    EXPECT_EQ(Get(E1000_PTC64 + 20), 4u);
    // The counters include the 4-byte check sequence, hence 1518 for a frame of 1514, and they
    // clear when read.
    EXPECT_EQ(Get(E1000_TOTL), 4 * 1518u);
    EXPECT_EQ(Get(E1000_TOTL + 4) + Get(E1000_TOTL + 4), 0u);
    EXPECT_EQ(Get(E1000_TOTL), 0u);
}

TEST_P(BothModels, FramesWaitForTheCable) {
    Start(GetParam());
    const Frame frame = TestFrame_Plain(kTestPeerMAC, 60);
    Connect(false);
    QueueData(frame, {.command = kLast});
    EXPECT_THAT(Kick(), IsEmpty());
    Connect(true);
    // TakeSent and not Kick: reconnecting alone must send the frame, without another write to the
    // tail.
    EXPECT_THAT(TakeSent(), ElementsAre(frame));
    EXPECT_TRUE(IsDone(0));
}

TEST_F(E1000, BadFramesAreCompletedButNotSent) {
    Start("e1000");
    const Frame frame = TestFrame_Plain(kTestPeerMAC, 100);
    // Each row is the closing descriptor of a frame whose first 100 bytes are fine. In "too long"
    // the total is 1601 bytes. In "beyond memory" the end wraps round to 54, so a bounds test on
    // the sum alone would accept it.
    const std::pair<const char*, E1000TxDescriptor> cases[] = {
        {"no check sequence", {kTxBuffers, 60, 0, E1000_TXD_CMD_EOP | E1000_TXD_CMD_RS}},
        {"legacy checksum", {kTxBuffers, 60, 0, kLast | E1000_TXD_CMD_IC}},
        {"too long", {kTxBuffers, 1501, 0, kLast}},
        {"no buffer", {0, 60, 0, kLast}},
        {"beyond memory", {UINT64_MAX - 5, 60, 0, kLast}},
        {"no context",
         {kTxBuffers, 60, E1000_TXD_DTYP_DATA, kLast | E1000_TXD_CMD_DEXT | E1000_TXD_CMD_TSE}},
    };
    for (const auto& [name, last] : cases) {
        QueueData(frame, {});
        const uint32_t slot = tail_;
        Queue(last);
        // A good frame follows in the same kick, to show that the bad one is dropped whole and
        // does not stall the ring or leak into the next.
        QueueData(frame, {.command = kLast});
        EXPECT_THAT(Kick(), ElementsAre(frame)) << name;
        EXPECT_TRUE(IsDone(slot)) << name;
    }
}

TEST_P(BothModels, OffloadsChecksumsTagsAndSegmentation) {
    Start(GetParam());
    Set(E1000_CTRL, E1000_CTRL_SLU | E1000_CTRL_VME);
    // An mss of 0 means checksums without segmentation. The others leave 52 and 72 bytes of a
    // 1500-byte packet for headers, IPv6 needing 20 more.
    for (const auto& [ipv6, mss] : {std::pair{false, 0}, {true, 0}, {false, 1448}, {true, 1428}}) {
        TestDatagram datagram = {.ipv6 = ipv6, .payload = TestFrame_Pattern(mss ? 60000 : 333)};
        const Frame frame =
            datagram.BuildWith(mss ? TestChecksums::ForSegmentation : TestChecksums::ForOffload);
        const uint8_t command = E1000_TXD_CMD_DEXT | (mss != 0) * E1000_TXD_CMD_TSE;
        const auto l4 = static_cast<uint8_t>(datagram.L4Offset());
        // The offsets count from the start of the frame: the IPv4 header begins at 14 and its
        // checksum is 10 bytes in, at 24. The end is inclusive, hence l4 - 1. IPv6 has no header
        // checksum, so its fields are 0 and the IP flags are left out.
        Queue(E1000TxContextDescriptor{
            .ipStart = 14,
            .ipOffset = 24,
            .ipEnd = static_cast<uint16_t>(ipv6 ? 0 : l4 - 1),
            .tcpStart = l4,
            .tcpOffset = static_cast<uint8_t>(datagram.ChecksumOffset()),
            .payloadLength = static_cast<uint16_t>(mss ? datagram.payload.size() : 0),
            .command = static_cast<uint8_t>(command | E1000_TXD_CMD_TCP | !ipv6 * E1000_TXD_CMD_IP),
            .headerLength = static_cast<uint8_t>(mss ? datagram.HeaderLength() : 0),
            .mss = static_cast<uint16_t>(mss)});
        E1000TxDescriptor data = {
            .command = static_cast<uint8_t>(command | E1000_TXD_CMD_VLE),
            .options = static_cast<uint8_t>(E1000_TXD_POPTS_TXSM | !ipv6 * E1000_TXD_POPTS_IXSM),
            .vlanTag = 100};
        QueueData(std::span(frame).first(81), data);
        data.command |= kLast;
        QueueData(std::span(frame).subspan(81), data);
        // The tag is set after the frame was built, so the guest's bytes have none and the
        // expected ones do: the device must insert it from the descriptor.
        datagram.vlan = 100;
        // The e1000 sends nothing for IPv6 segmentation, which is also why its count of segmented
        // sends ends at 1 and not 2.
        if (ipv6 && mss != 0 && !express_) {
            EXPECT_THAT(Kick(), IsEmpty());
        } else {
            EXPECT_EQ(Kick(), datagram.BuildSegments(mss ? mss : 1000)) << ipv6 << mss;
        }
    }
    EXPECT_EQ(Get(E1000_TSCTC), express_ ? 2u : 1u);
}

TEST_F(E1000, BusyAdapterGathersKicksButLeavesNoneBehind) {
    ConfigDB_SetInt32(-1, "vnet.sendThreshold");
    EXPECT_FALSE(PowerOnModule("E1000"));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("shared->txRegThreshold"));
    ConfigDB_SetInt32(0, "vnet.sendThreshold");
    Create("e1000");
    StartRings();
    const Frame frame = TestFrame_Plain(kTestPeerMAC, 60);
    // Sends until a kick returns nothing, which means the adapter has begun to hold frames. The
    // loop is bounded, so if that does not happen the checks after it fail instead of the test
    // hanging.
    const auto sendUntilHeld = [&] {
        for (int i = 0; i < 10'000'000; i++) {
            QueueData(frame, {.command = kLast});
            if (Kick().empty()) {
                return;
            }
        }
    };
    sendUntilHeld();
    EXPECT_THAT(RunTimers(), ElementsAre(1000));
    EXPECT_THAT(TakeSent(), ElementsAre(frame));
    sendUntilHeld();
    // A stun must flush the held frame without waiting for the timer, and leave no timer behind.
    TestCheckpoint().Sync(kGroup, CHECKPOINT_MODE_STUNNING);
    EXPECT_THAT(TakeSent(), ElementsAre(frame));
    EXPECT_THAT(machineTest::timers, IsEmpty());
}

// ---- Receiving ---------------------------------------------------------------------------------

TEST_F(E1000, ReceivesIntoLegacyDescriptors) {
    // The table index is 12 bits from the last two bytes: 0x01 << 4 | 0x20 >> 4 = 18. For the
    // other group, ending in 0x30 and 0x01, it is 19, whose bit is not set.
    constexpr MACAddress kHashed = {0x01, 0, 0x5E, 0, 0x20, 0x01};  // bit 18 of the table
    TestDatagram datagram = {.destination = kTestGuestMAC, .payload = TestFrame_Pattern(1460)};
    const Frame good = datagram.Build();
    Frame bad = good;
    // Spoils a payload byte after the checksum was computed, so the frame still arrives but is
    // marked with a TCP error.
    bad[100]++;
    datagram.vlan = 33;
    const Frame tagged = datagram.Build();
    datagram.vlan = 34;
    constexpr uint8_t kSummed = kDone | E1000_RXD_STAT_IPCS | E1000_RXD_STAT_TCPCS;
    const struct {
        const char* name;
        uint32_t control;
        Frame frame;
        Frame stored;  // empty: dropped
        uint8_t status, errors;
        uint16_t tag;
    } cases[] = {
        {"good", 0, good, TestFrame_AsReceived(good), kSummed},
        {"bad", E1000_RCTL_SECRC, bad, bad, kSummed, E1000_RXD_ERR_TCPE},
        {"tagged", E1000_RCTL_SECRC | E1000_RCTL_VFE, tagged, good, kSummed | E1000_RXD_STAT_VP, 0,
         33},
        {"other tag", E1000_RCTL_VFE, datagram.Build()},
        {"hashed", E1000_RCTL_SECRC, TestFrame_Plain(kHashed, 60), TestFrame_Plain(kHashed, 60),
         kDone | E1000_RXD_STAT_PIF},
        {"other group", 0, TestFrame_Plain({0x01, 0, 0x5E, 0, 0x30, 0x01}, 60)},
        {"too long", 0, TestFrame_Plain(kTestGuestMAC, 1519)},
        {"buffer of 1024", 1 << 16, good},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        Start("e1000");
        // Filter word 1, bit 1 is tag 32 + 1 = 33, so 33 passes and 34 is dropped. RCTL comes
        // last, after the filters it puts to use.
        Set({{E1000_CTRL, E1000_CTRL_VME},
             {E1000_RXCSUM, E1000_RXCSUM_TUOFL},
             {E1000_MTA, 1 << 18},
             {E1000_VFTA + 4, 1 << 1},
             {E1000_RCTL, kReceive | row.control}});
        Deliver({row.frame});
        const E1000RxLegacyDescriptor descriptor = RxDescriptor(0);
        // A stored frame moves the head to 1. A dropped one leaves the head, the causes and the
        // descriptor at 0, and the empty Peek then equals the empty frame.
        EXPECT_EQ(Get(E1000_RDH), !row.stored.empty());
        EXPECT_EQ(Get(E1000_ICR), !row.stored.empty() * E1000_ICR_RXT0);
        EXPECT_EQ(Peek(descriptor.address, descriptor.length), row.stored);
        EXPECT_EQ(std::tie(descriptor.status, descriptor.errors, descriptor.vlanTag),
                  std::tie(row.status, row.errors, row.tag));
    }
}

TEST_F(E1000, ReceivesIntoExtendedAndSplitDescriptors) {
    Start("e1000e");
    const Frame frame =
        TestDatagram{.destination = kTestGuestMAC, .tcp = false, .payload = TestFrame_Pattern(1400)}
            .Build();
    constexpr uint32_t kStatus = kDone | E1000_RXD_STAT_IPCS | E1000_RXD_STAT_TCPCS |
                                 E1000_RXD_STAT_UDPCS | E1000_RXD_TYPE_IPV4_L4;
    Set({{E1000_RFCTL, E1000_RFCTL_EXSTEN}, {E1000_RCTL, kReceive | E1000_RCTL_SECRC}});
    Deliver({frame, frame});
    auto descriptor = RxDescriptor<E1000RxExtendedDescriptor>(1);
    EXPECT_EQ(descriptor.statusAndErrors, kStatus);
    EXPECT_EQ(Peek(RxBuffer(1), descriptor.length), frame);

    // One split descriptor of four buffer addresses fills slots 2 and 3. Its buffers of 256 and
    // 1024 bytes lie end to end, so the frame can be read back in one piece. It is 1442 bytes
    // long, which leaves 162 for the third.
    Poke(kRxRing + 2 * 16, std::array{RxBuffer(2), RxBuffer(2) + 256, RxBuffer(2) + 1280, 0ul});
    Set({{E1000_PSRCTL, 0x00010102},
         {E1000_RDT, 5},
         {E1000_RCTL, kReceive | E1000_RCTL_SECRC | 1 << 10}});
    Deliver({frame, frame});
    descriptor = RxDescriptor<E1000RxExtendedDescriptor>(2);
    EXPECT_EQ(descriptor.statusAndErrors, kStatus);
    EXPECT_EQ(descriptor.length, 256);
    EXPECT_THAT(descriptor.lengths, ElementsAre(1024, frame.size() - 1280, 0));
    EXPECT_EQ(Peek(RxBuffer(2), frame.size()), frame);
    EXPECT_EQ(Get(E1000_RDH), 4u);  // half a descriptor is left
}

TEST_F(E1000, FullRingKeepsFramesForFiveSeconds) {
    Start("e1000");
    // Of the 11 frames 7 fit and 4 wait on the wire.
    Deliver(std::vector(kSlots + 3, TestFrame_Plain(kTestGuestMAC, 60)));
    EXPECT_EQ(Get(E1000_ICR), E1000_ICR_RXT0 | E1000_ICR_RXDMT0);
    EXPECT_EQ(Get(E1000_PRC64), kSlots - 1);
    // The head is at 7, so a tail of 1 frees slots 7 and 0 for two of the waiting frames.
    Set(E1000_RDT, 1);
    EXPECT_EQ(wire.waiting.size(), 2u);
    // Further deliveries while the ring is full must not start a second timer; the loop below
    // expects one for each run.
    Deliver({});
    Deliver({});
    // The frames outlast ten runs of half a second and are given up on the eleventh.
    for (int check = 0; check <= 10; check++) {
        EXPECT_EQ(wire.waiting.size(), 2u);
        EXPECT_THAT(RunTimers(), ElementsAre(500'000));
    }
    EXPECT_THAT(wire.waiting, IsEmpty());

    Deliver({});
    // Replacing the adapter must cancel its timer, which would otherwise fire for a device that is
    // gone.
    Plug("e1000");
    EXPECT_THAT(machineTest::timers, IsEmpty());
}

// ---- Checkpoints and hostile guests ------------------------------------------------------------

TEST_P(BothModels, GoesOnAfterACheckpoint) {
    for (const bool blocks : {true, false}) {
        ConfigDB_SetBool(blocks, "e1000.useCheckpointBlock");
        Start(GetParam());
        const Frame frame = TestFrame_Plain(kTestGuestMAC, 60);
        Set({{E1000_IMS, E1000_ICR_RXT0}, {E1000_MTA + 8, 9}, {E1000_RSSRK, 0x01020304}});
        Deliver({frame});
        TestCheckpoint saved, again;
        ASSERT_EQ(saved.Save(kGroup), CHECKPOINT_DONE);
        EXPECT_FALSE(TestCheckpoint::SaveNeeded(kGroup));
        // Entry 2 of the table, written above at MTA + 8, has a name of its own only when the
        // state is not saved as blocks.
        EXPECT_EQ(saved.Has({"regMTA", 0, 2}), !blocks);

        Plug(GetParam());
        EXPECT_FALSE(LineIsUp());
        ASSERT_EQ(saved.Restore(kGroup), CHECKPOINT_DONE);
        // Saving again straight after the restore must give the same data, so a field that is
        // saved but not restored shows up here.
        ASSERT_EQ(again.Save(kGroup), CHECKPOINT_DONE);
        EXPECT_EQ(again, saved);
        EXPECT_TRUE(LineIsUp());
        // The line and the backend's flags are not just stored but worked out again on restore;
        // the non-empty multicast table is what asks for all multicast.
        EXPECT_EQ(wire.flags, MAC_IF_UP | MAC_IF_BROADCAST | MAC_IF_ALL_MULTICAST);
        Deliver({frame});
        EXPECT_TRUE(TestCheckpoint::SaveNeeded(kGroup));
        Out(kPorts, 4, E1000_RDH);
        // One frame before the save and one after the restore: the head went on from 1 and did not
        // start over.
        EXPECT_EQ(In(kPorts + 4, 4), 2u);

        // A saved port window of the wrong size must make the restore fail.
        saved.Set({"ioSpaceSize", 0}, uint32_t{3});
        Plug(GetParam());
        EXPECT_EQ(saved.Restore(kGroup), CHECKPOINT_FAILED);
    }
}

TEST_P(BothModels, SurvivesARandomGuest) {
    ConfigDB_SetBool(true, "ethernet0.flashWriteable");
    ConfigDB_SetBool(false, "e1000.msiDisable");
    Start(GetParam());
    // TDT is listed twice to be picked twice as often. With the default case taking three of the
    // eight choices, these registers get far more writes than the random ones.
    constexpr uint32_t kBusy[] = {E1000_TDT,   E1000_TDT,  E1000_TDH,    E1000_RDT,   E1000_RDH,
                                  E1000_RDLEN, E1000_RCTL, E1000_PSRCTL, E1000_RFCTL, E1000_EECD,
                                  E1000_FLA,   E1000_MDIC, E1000_IVAR,   E1000_IMS,   E1000_EEWR};
    for (int step = 0; step < 30'000; step++) {
        const uint32_t value = RandomValue();
        switch (random_() % 8) {
            case 0:
                Poke((random_() % 2 == 0 ? kRxRing : kTxRing) + random_() % (kSlots * 4) * 4,
                     value);
                break;
            case 1:
                Deliver({TestFrame_Plain(kEthBroadcast, 14 + value % 1580)});
                break;
            case 2:
                Out(kPorts + random_() % 2 * 4, 1 << random_() % 3, value);
                break;
            case 3:
                // Offsets begin beyond the standard header, so the base addresses and the command
                // register stay intact and the adapter remains reachable.
                WriteConfig(kPCIHeaderSize + random_() % 0xD0, value & ~0x8000);  // without FLR
                break;
            case 4:
                Write((express_ && step % 2 ? kMSIX : kFlash) + value % 0x1000 * 4, 4, random_());
                break;
            case 5:
                Set(random_() % (E1000_REGISTERS_END / 4) * 4, value);
                Get(random_() % (E1000_WINDOW_SIZE / 4) * 4);
                break;
            default:
                // Even steps write a value below 8, a plausible ring index that gets descriptors
                // processed; odd steps write the raw value.
                Set(kBusy[random_() % std::size(kBusy)], step % 2 ? value : value % kSlots);
        }
        // A regular reset keeps a bad ring setting from idling the adapter for the rest of the
        // run. StartRings needs it too, as it assumes heads of 0.
        if (step % 200 == 0) {
            Set(E1000_CTRL, E1000_CTRL_RST | E1000_CTRL_PHY_RST);
            StartRings();
            wire.waiting.clear();
        }
    }
    // Whatever the run did, a reset and a normal setup must be enough to send a plain frame again.
    Set(E1000_CTRL, E1000_CTRL_RST | E1000_CTRL_PHY_RST);
    wire = {};
    StartRings();
    QueueData(Frame(60), {.command = kLast});
    EXPECT_EQ(Kick().size(), 1u);
}

}  // namespace
