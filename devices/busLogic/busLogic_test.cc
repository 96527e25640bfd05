// The BusLogic adapter as a driver meets it.
#include <array>

#include "devices/scsi/testing/storageGuest.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;
using testing::IsEmpty;

// These follow from the base that SetUp writes to BAR0, so all four move together.
constexpr uint16_t kStatus = 0x2000, kDataPort = 0x2001, kInterrupt = 0x2002, kGeometry = 0x2003;
constexpr uint32_t kInvalid = 0x01, kReplyReady = 0x04, kReady = 0x10;        // status
constexpr uint32_t kAcknowledge = 0x20, kHardReset = 0x80;                    // control
constexpr uint32_t kMailboxLoaded = 0x81, kMailboxFree = 0x82, kDone = 0x84;  // interrupts
// Two arrays of four 8-byte mailboxes lie back to back: outgoing from 0x10000, incoming from
// 0x10020.
constexpr uint32_t kCount = 4, kOutgoing = 0x10000, kIncoming = kOutgoing + 8 * kCount;
constexpr uint32_t kCCB = 0x11000, kSense = 0x12000, kList = 0x13000, kData = 0x20000;
// An address the tests count on having no memory behind it, so that transfers to or from it fail.
constexpr uint32_t kNoMemory = 0xFFFFFFFC;
constexpr uint8_t kStart = 1, kAbort = 2;

using Cdb = std::array<uint8_t, 18>;
// Two blocks from block 6, which is 1024 bytes, the default length of a CCB.
constexpr Cdb kReadTwo = {SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 2, 0};

// Copied byte for byte into guest memory, so the order and sizes of the fields are the adapter's
// layout. The defaults describe a read that succeeds, and each test changes just what it is about.
struct CCB {
    uint8_t opcode = 0;
    uint8_t control = 0;
    uint8_t cdbLength = 10;
    uint8_t senseLength = 0;
    uint32_t length = 1024;
    uint32_t address = kData;
    uint16_t reserved = 0;
    // Neither status starts as a value the tests expect, so one that the adapter hasn't written
    // shows up.
    uint8_t hostStatus = 0xEE;
    uint8_t deviceStatus = 0xEE;
    uint8_t target = 0;
    uint8_t lun = 0;
    Cdb cdb = kReadTwo;
    uint32_t sense = kSense;
};

// Serves both directions: `code` is the action in an outgoing mailbox and the outcome in an
// incoming one, and zero marks a free one.
struct Mailbox {
    uint32_t ccb;
    uint8_t hostStatus, deviceStatus, reserved, code;
    bool operator==(const Mailbox&) const = default;
};
Mailbox Result(uint8_t code, uint8_t host = 0, uint8_t device = 0, uint32_t ccb = kCCB) {
    return {ccb, host, device, 0, code};
}

class BusLogic : public Guest {
  protected:
    void SetUp() override {
        machine_ = "scsi0.present = TRUE\nscsi0.allow64bitBuslogic = TRUE\n" + Disk("scsi0:0") +
                   Disk("scsi0:9");
        Start(machine_);
        // The base is written before I/O is enabled, so the ports first appear where the tests
        // look for them.
        WriteConfig(BdfOf("scsi0"), PCI_REG_BAR0, kStatus);
        WriteConfig(BdfOf("scsi0"), PCI_REG_INTERRUPT, 11);
        WriteConfig(BdfOf("scsi0"), PCI_REG_COMMAND, kPCICommandIO | kPCICommandBusMaster);
        Poke(kOutgoing, Bytes(16 * kCount));
        // Sets up four mailboxes at 0x10000, with the address sent low byte first: 0, 0, 1, 0.
        // They have been cleared before, so the adapter finds them free.
        Command({0x81, kCount, 0, 0, kOutgoing >> 16, 0});
    }

    uint32_t Get(uint16_t port) { return In(port, 1) & 0xFF; }
    // Checks that the line agrees with the register, then acknowledges. An interrupt that was
    // waiting behind this one can then be seen by the next call.
    uint32_t TakeInterrupt() {
        const uint32_t bits = Get(kInterrupt);
        EXPECT_EQ(IsAnyLineAsserted(), bits != 0);
        Out(kStatus, 1, kAcknowledge);
        return bits;
    }
    void Send(const Bytes& bytes) {
        for (const uint8_t byte : bytes) {
            Out(kDataPort, 1, byte);
        }
    }
    Bytes Command(const Bytes& bytes) {
        Send(bytes);
        Bytes reply;
        // The limit ends the loop if the adapter never stops offering data. The longest reply
        // expected here is 255 bytes.
        while ((Get(kStatus) & kReplyReady) != 0 && reply.size() < 300) {
            reply.push_back(static_cast<uint8_t>(Get(kDataPort)));
        }
        EXPECT_EQ(TakeInterrupt(), kDone);
        return reply;
    }

    void Post(uint8_t action, uint32_t ccb = kCCB) {
        // The slot is posted_ modulo four, times eight bytes, so the fifth post goes to the first
        // slot again. The adapter goes round in the same order and needs the 0x02 to start
        // looking.
        Poke(kOutgoing + posted_++ % kCount * 8, Mailbox{ccb, 0, 0, 0, action});
        Send({0x02});
    }
    Mailbox Take() {
        const uint32_t address = kIncoming + taken_++ % kCount * 8;
        const auto mailbox = Peek<Mailbox>(address);
        // Clearing the mailbox gives it back to the adapter, which would otherwise find it
        // occupied on the next round.
        Poke(address, Mailbox{});
        return mailbox;
    }
    // The CCB is stored at kCCB in any case. `address` is only what the mailbox says, so a test
    // can point the adapter elsewhere.
    Mailbox Run(const CCB& ccb, uint8_t action = kStart, uint32_t address = kCCB) {
        Poke(kCCB, ccb);
        Post(action, address);
        RunDelayed();
        EXPECT_EQ(TakeInterrupt(), kMailboxLoaded);
        return Take();
    }

    std::string machine_;
    uint32_t posted_ = 0, taken_ = 0;
};

TEST_F(BusLogic, AnswersHostAdapterCommands) {
    // The rows run in order on one adapter and build on each other. For example, 1, 2, 3, 4 are
    // written from offset 126, but reading five bytes from 125 gives 0, 1, 2, 0, 0: what went to
    // 128 and beyond isn't kept.
    const struct {
        Bytes command, reply;
        bool invalid = false;
    } cases[] = {
        {{0x04}, {'A', 'A', '5', '0'}},
        {{0x0B}, {0, 0x04, 7}},
        {{0x0D, 0}, {}},
        {{0x0D, 8}, {3, 0, 0, 0, kCount, 0, 0, 1}},
        {{0x23}, {0, 1, 0, 0, 0, 0, 0, 0}},
        {{0x24}, {0x01, 0x02}},
        {{0x8B, 7}, {'9', '5', '8', ' ', ' ', 0, 0}},
        {{0x8D, 14}, {'E', 0, 0, 0x20, 0xC0, 0, 0, 1, 0, 0x40, '0', '7', 'B', 0x1D}},
        {{0x90, 126, 4, 1, 2, 3, 4}, {}},
        {{0x90, 130, 1, 9}, {}},
        {{0x90, 0, 0}, {}},
        {{0x91, 125, 5}, {0, 1, 2, 0, 0}},
        {{0x91, 255, 255}, Bytes(255)},
        {{0x05, 2}, {}, true},
        {{0x81, 0, 0, 0, 1, 0}, {}, true},
        {{0x81, 1, 0, 0, 0, 0}, {}, true},
        {{0x01}, {}, true},
        {{0x77}, {}, true},
        {{0x83, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x18, 0}, {}, true},
        {{0x83, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x18, 6, 0, 0, 0, 0, 0, 0}, {0, 0, 0, 0}},
        {{0x83, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0x18, 6, 0, 0, 0, 0, 0, 0}, {0, 0, 0x11, 0}},
        {{0x83, 0, 2, 0, 0, 0, 0, 2, 0, 9, 0, 0x08, 6, 8, 0, 0, 5, 1, 0}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(Command(c.command), c.reply);
        EXPECT_EQ(Get(kStatus), kReady | (c.invalid ? kInvalid : 0));
    }
    // The last row is a one-block read of block 5 from target 9 to 0x20000, and this is its data.
    EXPECT_EQ(Peek(kData, 512), Pattern(5 * 512, 512));
}

TEST_F(BusLogic, MovesDataThroughListsAndTellsTheResidual) {
    Poke(kData, Pattern(99, 1024));
    // Pairs of length and address: 300 and 724 bytes make up the 1024 of a two-block write. The
    // CCB's own length is that of the list, 16 bytes.
    Poke(kList, std::array<uint32_t, 4>{300, kData, 724, kData + 300});
    EXPECT_EQ(Run({.opcode = 2,
                   .length = 16,
                   .address = kList,
                   .target = 9,
                   .cdb = {0x2A, 0, 0, 0, 0, 50, 0, 0, 2, 0}}),
              Result(1));
    EXPECT_EQ(OnDisk("scsi0:9", 50, 2), Pattern(99, 1024));

    // The list has room for 512 + 600 = 1112 bytes, but the read brings 1024. The second entry
    // takes only block 7.
    Poke(kList, std::array<uint32_t, 4>{512, kData + 0x3000, 600, kData});
    EXPECT_EQ(Run({.opcode = 4, .length = 16, .address = kList}), Result(1));
    EXPECT_EQ(Peek(kData + 0x3000, 512), Pattern(6 * 512, 512));
    EXPECT_EQ(Peek(kData, 512), Pattern(7 * 512, 512));
    // Opcode 4 replaces the length of the list with what was left over: 1112 - 1024 = 88.
    EXPECT_EQ(Peek<CCB>(kCCB).length, 88u);
    EXPECT_EQ(Peek<CCB>(kCCB).hostStatus, 0);
}

TEST_F(BusLogic, FailsBadRequestsInTheirMailboxes) {
    // The sum of these lengths doesn't fit in 32 bits. It has to be refused, not wrapped to a
    // small number.
    Poke(kList, std::array<uint32_t, 4>{UINT32_MAX, kData, UINT32_MAX, kData});
    const std::pair<CCB, Mailbox> cases[] = {
        {{.target = 1}, Result(4, 0x11)},
        {{.target = 200}, Result(4, 0x1A)},
        {{.opcode = 1}, Result(4, 0x16)},
        {{.opcode = 0x81, .target = 1}, Result(4, 0x11)},
        {{.opcode = 0x81}, Result(1)},
        {{.length = 512}, Result(4, 0x1A)},
        {{.opcode = 2, .length = 7, .address = kList}, Result(4, 0x1A)},
        {{.opcode = 2, .length = 16, .address = kList}, Result(4, 0x1A)},
        {{.opcode = 2, .length = UINT32_MAX, .address = kList}, Result(4, 0x1A)},
        {{.opcode = 2, .length = 8, .address = kNoMemory}, Result(4, 0x1A)},
        {{.cdbLength = 0, .sense = kNoMemory}, Result(4, 0, 2)},
        {{.lun = 1}, Result(4, 0, 2)},
        {{.lun = 0xE8}, Result(1)},
    };
    // Host status 0x11 is for a target that isn't there and 0x1A for a CCB or list that can't be
    // used, such as a list of 7 bytes or 512 bytes for a 1024-byte read. Lun 0xE8 works as lun 0,
    // since its low three bits are clear.
    for (const auto& c : cases) {
        EXPECT_EQ(Run(c.first), c.second) << &c - cases;
    }
    EXPECT_EQ(Run({}, kAbort), Result(3));
    EXPECT_EQ(Run({}, 9), Result(4, 0x15));
    // The mailbox still names the CCB it was about, even though that could not be read.
    EXPECT_EQ(Run({}, kStart, kNoMemory), Result(4, 0x1A, 0, kNoMemory));
}

TEST_F(BusLogic, DeliversSenseOrLeavesItWithTheTarget) {
    const struct {
        // A sense length of 0 means 14 bytes, 255 is cut to 64, and 1 asks for none. A length of 5
        // also delivers none, and is reported as host status 0x1B.
        uint8_t senseLength, written, hostStatus;
    } cases[] = {{0, 14, 0}, {18, 18, 0}, {255, 64, 0}, {1, 0, 0}, {5, 0, 0x1B}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Poke(kSense, Bytes(256, 0xEE));
        EXPECT_EQ(Run({.senseLength = c.senseLength, .cdb = {0x02}}), Result(4, 0, 2));
        EXPECT_EQ(Peek<CCB>(kCCB).hostStatus, c.hostStatus);
        // The buffer was filled with 0xEE, so the bytes that no longer hold it are those the
        // adapter wrote.
        EXPECT_EQ(std::ranges::count(Peek(kSense, 256), 0xEE), 256 - c.written);
        if (c.written == 0) {
            // Sense that wasn't delivered must still be with the target. REQUEST SENSE fetches it
            // to the same address, so the check below fits both ways.
            Run({.cdbLength = 6, .address = kSense, .cdb = {SCSI_REQUEST_SENSE, 0, 0, 0, 18}});
        }
        EXPECT_EQ(Peek<uint8_t>(kSense + 12), kSenseInvalidOpcode.asc);
    }
}

TEST_F(BusLogic, GoesRoundMailboxesThatAreNotItsTurn) {
    // The post goes to the third slot while the adapter is still at the first.
    posted_ = 2;
    Post(kAbort);
    EXPECT_EQ(TakeInterrupt(), 0u);  // the scan has ended at the first, which is free
    // From here on the scan passes over free mailboxes. The first incoming one is marked as
    // occupied, so the result has to land in the second, 8 bytes further on.
    Command({0x8F, 1});
    Poke(kIncoming, Result(1));
    Send({0x02});
    EXPECT_EQ(Peek<Mailbox>(kIncoming + 8), Result(3));

    // With all incoming mailboxes occupied, a result must not overwrite one.
    const Bytes full(8 * kCount, 1);
    Poke(kIncoming, full);
    Post(kAbort);
    EXPECT_EQ(Peek(kIncoming, full.size()), full);
}

TEST_F(BusLogic, PresentsInterruptsOneAtATimeAndMailboxesFirst) {
    // Asks for an interrupt when an outgoing mailbox becomes free. Along with the end of command
    // 0x00 and the loaded mailbox, three causes are then pending, and each acknowledgement brings
    // up the next.
    Command({0x05, 1});
    Poke(kCCB, CCB{});
    Post(kStart);
    Send({0x00});
    RunDelayed();
    for (const uint32_t bits : {kMailboxFree, kMailboxLoaded, kDone, 0u}) {
        EXPECT_EQ(TakeInterrupt(), bits);
    }
    // This turns off the line but not the register, which still shows that the command is done.
    Send({0x25, 0});
    EXPECT_EQ(Get(kInterrupt), kDone);
    EXPECT_FALSE(IsAnyLineAsserted());
}

TEST_F(BusLogic, ShowsTheEndOfACommandToOneProcessorAtATime) {
    // Only the read happens on the given processor. Acknowledgements come from processor 0.
    const auto getOn = [&](int vcpu) {
        halvesGuest::runningVCPU = vcpu;
        const uint32_t bits = Get(kInterrupt);
        halvesGuest::runningVCPU = 0;
        return bits;
    };
    // Both orders are tried, so that neither processor has a fixed role. Processor 0 matters most
    // here, as its number could be mistaken for "nobody".
    for (const int first : {0, 1}) {
        const int second = 1 - first;
        Send({0x00});
        EXPECT_EQ(getOn(first), kDone);
        EXPECT_TRUE(IsAnyLineAsserted());
        EXPECT_EQ(getOn(second), 0u);
        EXPECT_FALSE(IsAnyLineAsserted());  // or its handler would be called again and again
        EXPECT_EQ(getOn(first), kDone);
        Out(kStatus, 1, kAcknowledge);
        EXPECT_EQ(getOn(second), 0u);

        // The first one doesn't acknowledge it.
        Send({0x00});
        EXPECT_EQ(getOn(first), kDone);
        EXPECT_EQ(getOn(second), 0u);
        // After one second of apparent time the interrupt is no longer hidden: the line rises
        // again and the second processor gets its turn.
        PassTime(halvesGuest::kApparentHz);
        EXPECT_TRUE(IsAnyLineAsserted());
        EXPECT_EQ(getOn(second), kDone);
        Out(kStatus, 1, kAcknowledge);
        EXPECT_FALSE(IsAnyLineAsserted());

        // Only the end of a command is hidden. Both processors see a loaded mailbox.
        Post(kAbort);
        EXPECT_EQ(getOn(first), kMailboxLoaded);
        EXPECT_EQ(getOn(second), kMailboxLoaded);
        Out(kStatus, 1, kAcknowledge);
    }
}

TEST_F(BusLogic, ForgetsItsMailboxesInAReset) {
    Send({0x00, 0x90, 82, 1, 0});
    EXPECT_EQ(Get(kGeometry), 0x01u);
    Out(kStatus, 1, kHardReset);
    // Reading the status moves the reset along: the first read shows it in progress, the second
    // shows it finished.
    EXPECT_EQ(Get(kStatus), 0x80u);
    EXPECT_EQ(Get(kStatus), 0x30u);
    EXPECT_EQ(Get(kGeometry) & 0x80, 0x80u);
    // The end of command 0x00 was never acknowledged, and the reset has dropped it.
    EXPECT_EQ(TakeInterrupt(), 0u);
    // A scan is refused as invalid while no mailboxes are set up.
    EXPECT_THAT(Command({0x02}), IsEmpty());
    EXPECT_EQ(Get(kStatus), 0x30 | kInvalid);
}

TEST_F(BusLogic, MovesItsISAPortsAnyNumberOfTimes) {
    for (int i = 0; i < 200; i++) {
        // Each round moves the ports to 0x330 and then to 0x234. Many rounds would show
        // registrations that pile up, and at the end the old place must read as empty.
        Send({0x95, 0, 0x95, 3});
    }
    EXPECT_EQ(TakeInterrupt(), 0u);
    EXPECT_EQ(Get(0x234), kReady);
    EXPECT_EQ(Get(0x330), 0xFFu);
}

TEST_F(BusLogic, ResumesInTheMiddleOfItsWork) {
    Poke(kCCB, CCB{});
    Post(kStart);
    // The command still lacks its last parameter, the count. It is sent after the resume, and the
    // reply shows that the adapter remembered the first two bytes.
    Send({0x91, 67});
    ASSERT_EQ(Resume("SCSI0", machine_), CHECKPOINT_DONE);
    EXPECT_EQ(TakeInterrupt(), kMailboxLoaded);
    EXPECT_EQ(Take(), Result(1));
    EXPECT_THAT(Command({3}), ElementsAre('9', '5', '8'));
    // Both sides must still agree on the next mailbox, which is now the second one in each array.
    EXPECT_EQ(Run({}), Result(1));
}

TEST_F(BusLogic, ScansAfterAResumeWhenTheCheckpointSaysSo) {
    Poke(kCCB, CCB{});
    // The mailbox is filled without sending 0x02, so only the flag set in the checkpoint can make
    // the adapter look at it.
    Poke(kOutgoing, Mailbox{kCCB, 0, 0, 0, kStart});
    ASSERT_EQ(Resume("SCSI0", machine_, [](TestCheckpoint* c) { c->Set("waitingForCCBs", true); }),
              CHECKPOINT_DONE);
    RunDelayed();
    EXPECT_EQ(TakeInterrupt(), kMailboxLoaded);
    EXPECT_EQ(Take(), Result(1));
}

TEST_F(BusLogic, RefusesACheckpointThatPointsBeyondItsBuffer) {
    // The reply is left unread, so the checkpoint is taken in the middle of a transfer.
    Send({0x04});
    EXPECT_EQ(Resume("SCSI0", machine_,
                     [](TestCheckpoint* c) { c->Set("dataRemaining", uint32_t{513}); }),
              CHECKPOINT_FAILED);
}

TEST_F(BusLogic, LetsATargetGoAtOnce) {
    HotRemove(StorageKind::SCSI, 9);
    // The reply has one bit per target, eight to a byte. It was 1, 2 with targets 0 and 9, and the
    // second byte is now zero.
    EXPECT_THAT(Command({0x24}), ElementsAre(1, 0));
    EXPECT_EQ(Run({.target = 9}), Result(4, 0x11));
}

TEST_F(BusLogic, IsNotFor64BitGuestsUnlessAllowed) {
    // SetUp starts its machine with scsi0.allow64bitBuslogic. Without that setting the start has
    // to fail.
    EXPECT_FALSE(TryStart("scsi0.present = TRUE\n"));
}

}  // namespace
