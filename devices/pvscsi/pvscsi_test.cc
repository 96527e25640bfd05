// A PVSCSI adapter as a driver meets it, with disks on targets 0 and 3.
#include "devices/pvscsi/pvscsiShared.h"

#include <random>

#include "devices/scsi/testing/storageGuest.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint64_t kState = 0x10000, kRequests = 0x11000, kCompletions = 0x12000;
constexpr uint64_t kMessages = 0x13000, kSense = 0x14000, kAnswer = 0x15000, kLists = 0x16000;
constexpr uint64_t kData = 0x100000;
// Far beyond the guest's memory, for accesses that must fail. Its lower half is zero, so code that
// cuts it to 32 bits would reach real memory and be found out.
constexpr uint64_t kNowhere = 0xFFFFFFFF00000000;
// What one page holds: requests of 128 bytes and completions of 32.
constexpr uint32_t kRequestEntries = 32, kCompletionEntries = 128;
constexpr uint64_t kContext = 0x1122334455667788;
constexpr uint64_t kProducer = 0, kConsumer = 4;  // of a PVSCSIRingState
constexpr uint64_t kCompletionState = kState + 0x0C, kMessageState = kState + 0x80;

// SetUp starts the machine and hands over the rings. A test then puts requests into guest memory,
// kicks, and takes completions out, or lets Run do all three. The counts are read back from guest
// memory and not kept here, so a test can set them to odd values.
class PVSCSI : public Guest {
  protected:
    std::string Settings(const std::string& more = "") {
        return "scsi0.present = TRUE\nscsi0.virtualDev = pvscsi\nvirtualHW.version = 14\n"
               "scsi0.sasWWID = \"50 a7 ce 50 12 34 56 70\"\nscsi0.sasWWIDSticky = TRUE\n"
               "pciBridge4.present = TRUE\npciBridge4.virtualDev = pcieRootPort\n" +
               Disk("scsi0:0") + Disk("scsi0:3") + more;
    }
    void Begin(const std::string& settings) {
        Start(settings);
        NumberBus();
        EnableAndSetUp();
    }
    // Apart from Begin, because a resumed machine whose adapter is new needs this without another
    // start.
    void EnableAndSetUp() {
        WriteConfig(BdfOf("scsi0"), PCI_REG_BAR1, kRegisters);
        WriteConfig(BdfOf("scsi0"), PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
        Write(kRegisters + PVSCSI_REG_INTERRUPT_MASK, 4, kPVSCSIInterrupts);
        // The rings come first: their state page holds the counts of the message ring as well, and
        // without them the adapter refuses that ring.
        ASSERT_EQ(Run(PVSCSI_SETUP_RINGS, Rings()), 0u);
        ASSERT_EQ(Run(PVSCSI_SETUP_MESSAGE_RING,
                      PVSCSIMessageRingArguments{1, 0, {kMessages / kPageSize}}),
                  0u);
    }
    void NumberBus() { WriteConfig(BdfOf("pciBridge4"), PCI_REG_BUS_NUMBERS, 0x030300); }
    void SetUp() override { Begin(Settings()); }

    static PVSCSIRingsArguments Rings() {
        return {1, 1, kState / kPageSize, {kRequests / kPageSize}, {kCompletions / kPageSize}};
    }

    // Returns the status.
    template <typename Arguments>
    uint32_t Run(PVSCSIAction command, const Arguments& arguments) {
        // The command code goes first, then the arguments word by word through one register. The
        // adapter has them complete with the last word, so the status is read after that.
        uint32_t words[sizeof arguments / 4];
        memcpy(words, &arguments, sizeof words);
        Write(kRegisters + PVSCSI_REG_COMMAND, 4, command);
        for (const uint32_t word : words) {
            Write(kRegisters + PVSCSI_REG_COMMAND_DATA, 4, word);
        }
        return static_cast<uint32_t>(Read(kRegisters + PVSCSI_REG_COMMAND_STATUS, 4));
    }
    uint32_t Run(PVSCSIAction command) {
        Write(kRegisters + PVSCSI_REG_COMMAND, 4, command);
        return static_cast<uint32_t>(Read(kRegisters + PVSCSI_REG_COMMAND_STATUS, 4));
    }

    static PVSCSIRequestDescriptor Request(const Bytes& cdb, uint64_t length, uint8_t target = 0) {
        PVSCSIRequestDescriptor request = {.context = kContext,
                                           .dataAddress = kData,
                                           .dataLength = length,
                                           .senseAddress = kSense,
                                           .senseLength = 18,
                                           .cdbLength = static_cast<uint8_t>(cdb.size()),
                                           .tag = SCSI_TAG_SIMPLE,
                                           .target = target};
        std::ranges::copy(cdb, request.cdb);
        return request;
    }
    static PVSCSIRequestDescriptor ReadRequest(uint8_t sector, uint8_t count) {
        // The CDB counts sectors and the descriptor bytes: ReadRequest(6, 2) asks for 1024 bytes
        // from byte 3072 of the disk.
        return Request({SCSI_READ_10, 0, 0, 0, 0, sector, 0, 0, count, 0}, count * 512);
    }
    void Put(const PVSCSIRequestDescriptor& request) {
        const auto producer = Peek<uint32_t>(kState);
        // The count runs on past the end of the ring and is reduced just for the place, so the
        // 33rd request goes to entry 0. It is raised once the descriptor is there, and the adapter
        // isn't told until Kick.
        Poke(kRequests + producer % kRequestEntries * sizeof request, request);
        Poke(kState, producer + 1);
    }
    void Kick() { Write(kRegisters + PVSCSI_REG_KICK, 4, 0); }
    static uint32_t NumCompleted() {
        // Unsigned, so it holds across an overflow: 1 - 0xFFFFFFFF is 2.
        return Peek<uint32_t>(kCompletionState + kProducer) -
               Peek<uint32_t>(kCompletionState + kConsumer);
    }
    PVSCSICompletionDescriptor Reap() {
        EXPECT_NE(NumCompleted(), 0u);
        const auto consumer = Peek<uint32_t>(kCompletionState + kConsumer);
        const auto completion = Peek<PVSCSICompletionDescriptor>(
            kCompletions + consumer % kCompletionEntries * sizeof(PVSCSICompletionDescriptor));
        Poke(kCompletionState + kConsumer, consumer + 1);
        return completion;
    }
    // Relies on I/O that ends within the kick, and returns this request's own completion if no
    // older one is waiting.
    PVSCSICompletionDescriptor Run(const PVSCSIRequestDescriptor& request) {
        Put(request);
        Kick();
        return Reap();
    }
    uint32_t InterruptStatus() {
        return static_cast<uint32_t>(Read(kRegisters + PVSCSI_REG_INTERRUPT_STATUS, 4));
    }
    void Acknowledge(uint32_t bits) { Write(kRegisters + PVSCSI_REG_INTERRUPT_STATUS, 4, bits); }
};

TEST_F(PVSCSI, AnswersAsADisk) {
    // A case with an asc is one that must fail. The capacity gives 0x0FFF as the last sector and
    // 512 bytes for each, so the disk has 4096 sectors, and two from 0x0FFF on reach one too far.
    const struct {
        Bytes cdb;
        uint32_t bytes;
        Bytes start;  // of the data
        uint8_t asc = 0;
    } cases[] = {
        {{SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}, 0, {}},
        {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36, {SCSI_TYPE_DISK}},
        {{SCSI_READ_CAPACITY, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8, {0, 0, 0x0F, 0xFF, 0, 0, 2, 0}},
        {{SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 2, 0}, 1024, Pattern(6 * 512, 1024)},
        {{SCSI_SYNCHRONIZE_CACHE, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 0, {}},
        {{SCSI_READ_10, 0, 0, 0, 0x0F, 0xFF, 0, 0, 2, 0}, 1024, {}, kSenseBlockOutOfRange.asc},
        {{0x02, 0, 0, 0, 0, 0}, 0, {}, kSenseInvalidOpcode.asc},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const PVSCSICompletionDescriptor completion = Run(Request(c.cdb, c.bytes));
        EXPECT_EQ(completion.context, kContext);
        EXPECT_EQ(completion.hostStatus, SCSI_HOST_OK);
        EXPECT_EQ(completion.scsiStatus, c.asc != 0 ? SCSI_STATUS_CHECK_CONDITION : 0);
        EXPECT_EQ(completion.dataLength, c.asc != 0 ? 0 : c.bytes);
        EXPECT_EQ(completion.senseLength, c.asc != 0 ? 18 : 0);
        if (c.asc != 0) {
            EXPECT_EQ(Peek<uint8_t>(kSense + SCSI_SENSE_ASC), c.asc);
        }
        EXPECT_EQ(Peek(kData, c.start.size()), c.start);
    }
    // Looking into the file of target 3 shows that the write went to the right one of the two
    // disks.
    Poke(kData, Pattern(99, 1024));
    Run(Request({SCSI_WRITE_10, 0, 0, 0, 0, 50, 0, 0, 2, 0}, 1024, 3));
    EXPECT_EQ(OnDisk("scsi0:3", 50, 2), Pattern(99, 1024));
}

TEST_F(PVSCSI, FailsWhatItCantDo) {
    // A good read of 4096 bytes, spoiled in one way for each case but the last, which shows that
    // the adapter still works after seven failures.
    const PVSCSIRequestDescriptor read = ReadRequest(0, 8);
    PVSCSIRequestDescriptor cases[8];
    std::ranges::fill(cases, read);
    const SCSIHostStatus expected[] = {SCSI_HOST_INVALID_PARAMETER, SCSI_HOST_SELECTION_TIMEOUT,
                                       SCSI_HOST_SELECTION_TIMEOUT, SCSI_HOST_INVALID_PARAMETER,
                                       SCSI_HOST_INVALID_PARAMETER, SCSI_HOST_INVALID_PARAMETER,
                                       SCSI_HOST_INVALID_PARAMETER, SCSI_HOST_OK};
    cases[0].flags = 0x02;
    cases[1].bus = 1;
    // The adapter has a target 1 but no disk there, which is a timeout. Target 200 is beyond what
    // it has, so the request itself is wrong.
    cases[2].target = 1;
    cases[3].target = 200;
    cases[4].dataLength = 512;
    cases[5].dataLength = UINT64_MAX;
    cases[6].dataAddress = kNowhere;
    for (size_t i = 0; i < std::size(cases); i++) {
        const PVSCSICompletionDescriptor completion = Run(cases[i]);
        EXPECT_EQ(completion.hostStatus, expected[i]) << i;
        EXPECT_EQ(completion.scsiStatus, SCSI_STATUS_GOOD) << i;
        EXPECT_EQ(completion.dataLength, expected[i] == SCSI_HOST_OK ? 4096u : 0u) << i;
    }
}

TEST_F(PVSCSI, KeepsSenseDataThatTheGuestHasNoRoomFor) {
    PVSCSIRequestDescriptor bad = Request({0x02, 0, 0, 0, 0, 0}, 0);
    bad.senseLength = 0;
    EXPECT_EQ(Run(bad).senseLength, 0u);
    Run(Request({SCSI_REQUEST_SENSE, 0, 0, 0, 18, 0}, 18));
    EXPECT_EQ(Peek<uint8_t>(kData + SCSI_SENSE_ASC), kSenseInvalidOpcode.asc);
}

TEST_F(PVSCSI, FollowsListsOfBuffers) {
    PVSCSIRequestDescriptor read = ReadRequest(6, 2);
    read.flags = PVSCSI_REQUEST_SG_LIST | PVSCSI_REQUEST_TO_HOST;
    // Two entries of 16 bytes are left in this page, so the list can go on only by a chain in the
    // second one, at 0x16FF0.
    read.dataAddress = kLists + kPageSize - 2 * sizeof(PVSCSISGEntry);
    Poke(read.dataAddress, PVSCSISGEntry{kData + 512, 300, 0});
    const uint64_t last = read.dataAddress + sizeof(PVSCSISGEntry);
    const uint64_t chains = kLists + kPageSize;
    // A list may follow 128 chains and not 129; a limit like this ends lists that lead in a
    // circle. The links fill the next page one after another, and the last leads to the data
    // entry.
    for (const auto& [numChains, status] :
         {std::pair(1, SCSI_HOST_OK), {128, SCSI_HOST_OK}, {129, SCSI_HOST_INVALID_PARAMETER}}) {
        uint64_t place = last;
        for (int i = 0; i < numChains; i++) {
            const uint64_t next = chains + static_cast<uint64_t>(i) * sizeof(PVSCSISGEntry);
            Poke(place, PVSCSISGEntry{next, 0, PVSCSISGEntry::kChain});
            place = next;
        }
        // Longer than the 724 bytes that are left of 1024 after the first 300; the request's
        // length ends the transfer.
        Poke(place, PVSCSISGEntry{kData + 8192, 4096, 0});
        EXPECT_EQ(Run(read).hostStatus, status) << numChains;
    }
    EXPECT_EQ(Peek(kData + 512, 300), Pattern(6 * 512, 300));
    EXPECT_EQ(Peek(kData + 8192, 724), Pattern(6 * 512 + 300, 724));

    // Its second entry would lie behind the page; a list can't be at the end of one, or nowhere.
    Poke(last, PVSCSISGEntry{kData, 512, 0});
    for (const uint64_t address : {last, last + 8, kNowhere}) {
        read.dataAddress = address;
        EXPECT_EQ(Run(read).hostStatus, SCSI_HOST_INVALID_PARAMETER) << address;
    }
}

TEST_F(PVSCSI, TakesARingOfRequestsInOneKick) {
    for (uint32_t i = 0; i < kRequestEntries; i++) {
        Put(ReadRequest(static_cast<uint8_t>(i), 1));
    }
    // Claims 37 requests, five more than the ring has. The adapter must take 32 and not run
    // entries a second time.
    Poke(kState + kProducer, kRequestEntries + 5);
    Kick();
    EXPECT_EQ(NumCompleted(), kRequestEntries);
    EXPECT_EQ(Peek<uint32_t>(kState + kConsumer), kRequestEntries);
}

TEST_F(PVSCSI, DropsCompletionsThatFindNoRoom) {
    // Producer 0 less consumer 0xFFFFFF80 is 128, so the ring looks full.
    Poke(kCompletionState + kConsumer, 0u - kCompletionEntries);
    Put(ReadRequest(0, 1));
    Kick();
    // The producer stays, so no unread entry is overwritten; the interrupt comes all the same.
    EXPECT_EQ(Peek<uint32_t>(kCompletionState + kProducer), 0u);
    EXPECT_EQ(InterruptStatus(), 1u);
}

// Completions use two status bits in turn: the first sets bit 0 and the second bit 1.
// Acknowledging the older one therefore can't lose the newer, and the line stays up until both are
// gone.
TEST_F(PVSCSI, SignalsEachCompletion) {
    Run(ReadRequest(0, 1));
    EXPECT_EQ(InterruptStatus(), 1u);
    EXPECT_TRUE(IsAnyLineAsserted());
    Run(ReadRequest(0, 1));
    Acknowledge(1);  // an older one
    EXPECT_EQ(InterruptStatus(), 2u);
    EXPECT_TRUE(IsAnyLineAsserted());
    Acknowledge(2);
    EXPECT_FALSE(IsAnyLineAsserted());

    // The first entry of the MSI-X table: its address, then the data 0x53 with a vector control of
    // zero, which leaves it unmasked. The write to configuration space then sets the enable bit.
    Write(kRegisters + PVSCSI_REG_MSIX_TABLE, 8, 0xFEE00000);
    Write(kRegisters + PVSCSI_REG_MSIX_TABLE + 8, 8, 0x53);
    WriteConfig(BdfOf("scsi0"), 0x9E, 0x8000, 2);
    Run(ReadRequest(0, 1));
    Run(ReadRequest(0, 1));
    EXPECT_THAT(TakeMSIs(), ElementsAre(0x53, 0x53));
    EXPECT_FALSE(IsAnyLineAsserted());
    Write(kRegisters + PVSCSI_REG_INTERRUPT_MASK, 4, kPVSCSIMessageInterrupts);
    Run(ReadRequest(0, 1));
    EXPECT_THAT(TakeMSIs(), IsEmpty());
}

TEST_F(PVSCSI, RefusesImpossibleRings) {
    // In order: no pages, not a power of two, too many, a state page and a ring page outside
    // memory, and a count that overflows when it is multiplied.
    PVSCSIRingsArguments cases[6];
    std::ranges::fill(cases, Rings());
    cases[0].requestPages = 0;
    cases[1].completionPages = 3;
    cases[2].requestPages = 64;
    cases[3].statePage = kNowhere;
    cases[4].requestRing[0] = 0xFFFFFFF0;
    cases[5].completionPages = UINT32_MAX;
    for (const PVSCSIRingsArguments& rings : cases) {
        EXPECT_EQ(Run(PVSCSI_SETUP_RINGS, rings), kPVSCSIFailed) << &rings - cases;
        // A refused setup also takes away the rings from SetUp: a request announced in the old
        // state page must not be consumed.
        Poke(kState, 1);
        Kick();
        EXPECT_EQ(Peek<uint32_t>(kState + kConsumer), 0u) << &rings - cases;
    }
    // The page would do, but there are no rings at this point.
    EXPECT_EQ(Run(PVSCSI_SETUP_MESSAGE_RING, PVSCSIMessageRingArguments{1, 0, {3}}), kPVSCSIFailed);
    EXPECT_EQ(Run(PVSCSI_SETUP_RINGS, Rings()), 0u);
    EXPECT_EQ(Run(PVSCSI_SETUP_MESSAGE_RING, PVSCSIMessageRingArguments{32, 0, {}}), kPVSCSIFailed);
    EXPECT_EQ(Run(static_cast<PVSCSIAction>(99)), kPVSCSIFailed);
    EXPECT_EQ(Run(ReadRequest(0, 1)).hostStatus, SCSI_HOST_OK);
}

TEST_F(PVSCSI, ForgetsItsRingsWhenItIsReset) {
    Run(PVSCSI_RESET);
    Put(ReadRequest(0, 1));
    Kick();
    EXPECT_EQ(NumCompleted(), 0u);
    EXPECT_EQ(Read(kRegisters + PVSCSI_REG_INTERRUPT_MASK, 4), 0u);
    Run(PVSCSI_SETUP_RINGS, Rings());
    EXPECT_EQ(Run(ReadRequest(0, 1)).hostStatus, SCSI_HOST_OK);
    for (const PVSCSIAction command : {PVSCSI_RESET_BUS, PVSCSI_RESET_TARGET}) {
        // Unlike a reset of the adapter, these leave the rings in place, so requests run without
        // another setup.
        Run(command, 0u);
        EXPECT_EQ(Run(ReadRequest(0, 1)).hostStatus, SCSI_HOST_OK);
    }
    Run(PVSCSI_ABORT, PVSCSIAbortArguments{kContext, 0, 0});
}

TEST_F(PVSCSI, RunsRequestsWithoutRings) {
    // The request and its answer have addresses of their own here, so the adapter can run one
    // before it is given rings.
    Run(PVSCSI_RESET);
    Poke(kRequests, ReadRequest(6, 1));
    Run(PVSCSI_ISSUE, PVSCSIIssueArguments{kRequests, kAnswer});
    EXPECT_EQ(Peek<PVSCSICompletionDescriptor>(kAnswer).dataLength, 512u);
    EXPECT_EQ(Peek(kData, 512), Pattern(6 * 512, 512));
    // A descriptor that can't be read is still answered. With the answer out of reach too, there
    // is nothing to check but that the process goes on.
    Run(PVSCSI_ISSUE, PVSCSIIssueArguments{kNowhere, kAnswer});
    EXPECT_EQ(Peek<PVSCSICompletionDescriptor>(kAnswer).hostStatus, SCSI_HOST_INVALID_PARAMETER);
    Run(PVSCSI_ISSUE, PVSCSIIssueArguments{kRequests, kNowhere});
}

TEST_F(PVSCSI, HasPagesAboutItselfAndItsTargets) {
    // Addresses have their type in the upper half and a number in the lower: target 3 is kTarget |
    // 3.
    constexpr uint64_t kController = uint64_t{PVSCSI_ADDRESS_CONTROLLER} << 32;
    constexpr uint64_t kTarget = uint64_t{PVSCSI_ADDRESS_TARGET} << 32;
    constexpr uint64_t kPhy = uint64_t{PVSCSI_ADDRESS_PHY} << 32;
    // A refused page is four dwords long. Phy 5 answers though it has no disk, while device 5
    // doesn't; 0x10003 would be taken for target 3 if it were cut to 16 bits.
    const struct {
        uint32_t page;
        uint64_t address;
        uint32_t dwords;
        SCSIHostStatus status;
    } cases[] = {
        {PVSCSI_PAGE_CONTROLLER, kController, 120, SCSI_HOST_OK},
        {PVSCSI_PAGE_CONTROLLER, kTarget, 4, SCSI_HOST_INVALID_PARAMETER},
        {PVSCSI_PAGE_PHY, kPhy | 3, 10, SCSI_HOST_OK},
        {PVSCSI_PAGE_PHY, kPhy | 5, 10, SCSI_HOST_OK},
        {PVSCSI_PAGE_PHY, kPhy | 99, 4, SCSI_HOST_INVALID_PARAMETER},
        {PVSCSI_PAGE_DEVICE, kTarget | 3, 10, SCSI_HOST_OK},
        {PVSCSI_PAGE_DEVICE, kTarget | 5, 4, SCSI_HOST_SELECTION_TIMEOUT},
        {PVSCSI_PAGE_DEVICE, kTarget | 0x10003, 4, SCSI_HOST_SELECTION_TIMEOUT},
        {PVSCSI_PAGE_DEVICE, kController, 4, SCSI_HOST_INVALID_PARAMETER},
        {0x1960, kController, 4, SCSI_HOST_INVALID_PARAMETER},
    };
    for (const auto& c : cases) {
        Run(PVSCSI_GET_PAGE, PVSCSIPageArguments{kAnswer, c.address, c.page, 0});
        const auto header = Peek<PVSCSIPageHeader>(kAnswer);
        EXPECT_EQ(header.page, c.page) << &c - cases;
        EXPECT_EQ(header.dwords, c.dwords) << &c - cases;
        EXPECT_EQ(header.hostStatus, c.status) << &c - cases;
    }
    Run(PVSCSI_GET_PAGE, PVSCSIPageArguments{kAnswer, kController, PVSCSI_PAGE_CONTROLLER, 0});
    const auto controller = Peek<PVSCSIControllerPage>(kAnswer);
    EXPECT_EQ(controller.wwn, 0x50A7CE5012345670u);
    EXPECT_EQ(std::u16string(controller.hardwareVersion), u"PVSCSIHW-2");
    EXPECT_EQ(std::u16string(controller.manufacturer), u"Zorvan, Inc.");
    Run(PVSCSI_GET_PAGE, PVSCSIPageArguments{kAnswer, kPhy | 3, PVSCSI_PAGE_PHY, 0});
    EXPECT_EQ(Peek<PVSCSIPhyPage>(kAnswer).address, controller.wwn + 4);
    EXPECT_EQ(Peek<PVSCSIPhyPage>(kAnswer).isAttached, 1);
    EXPECT_EQ(Run(PVSCSI_GET_MAX_TARGETS), controller.numPhys);
}

TEST_F(PVSCSI, HasAPCIExpressFunction) {
    const uint16_t bdf = BdfOf("scsi0");
    EXPECT_EQ(ReadConfig(bdf, PCI_REG_IDS), 0x07C0C9B1u);
    WriteConfig(bdf, PCI_REG_COMMAND, 0);
    WriteConfig(bdf, PCI_REG_BAR1, UINT32_MAX);
    // The low 15 bits don't take ones, which means a size of 32 KB; the 4 marks a 64-bit memory
    // address.
    EXPECT_EQ(ReadConfig(bdf, PCI_REG_BAR1), 0xFFFF8004u);
    WriteConfig(bdf, PCI_REG_BAR0, 0x2000);
    WriteConfig(bdf, PCI_REG_COMMAND, kPCICommandIO);
    // The I/O window takes a register's offset at 0 and has its value at 4, so registers can be
    // reached with memory decoding off.
    Out(0x2000, 4, PVSCSI_REG_INTERRUPT_MASK);
    EXPECT_EQ(In(0x2004, 4), kPVSCSIInterrupts);
}

TEST_F(PVSCSI, TellsOfTargetsThatGo) {
    Run(PVSCSI_UNPLUG, PVSCSIUnplugArguments{kAnswer, 0, 3, {0, 0, 0, 1}});
    EXPECT_EQ(Peek<uint32_t>(kAnswer), SCSI_HOST_SELECTION_TIMEOUT);
    HotRemove(StorageKind::SCSI, 3);
    // A count of one shows that the refused unplug sent no message.
    EXPECT_EQ(Peek<uint32_t>(kMessageState + kProducer), 1u);
    const auto message = Peek<PVSCSIMessageDescriptor>(kMessages);
    EXPECT_EQ(message.type, PVSCSI_TARGET_REMOVED);
    EXPECT_EQ(message.target, 3u);
    // Messages have bit 2, apart from the two bits of completions.
    EXPECT_EQ(InterruptStatus(), 4u);
    EXPECT_EQ(Run(Request({SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}, 0, 3)).hostStatus,
              SCSI_HOST_SELECTION_TIMEOUT);
}

TEST_F(PVSCSI, TellsOfTargetsThatCome) {
    // Called to make the file; the setting it returns isn't used, as the machine already runs.
    Disk("scsi0:4");
    Locked([&] {
        Disk_HotAddFile(StorageKind::SCSI, 0, 4, Path("scsi0:4.vuvu"), "", "", nullptr, nullptr);
    });
    // The guest is told of the new target when queued messages are run, not within the call above.
    DeliverMessages();
    ASSERT_EQ(Peek<uint32_t>(kMessageState + kProducer), 1u) << TakeLog();
    const auto message = Peek<PVSCSIMessageDescriptor>(kMessages);
    EXPECT_EQ(message.type, PVSCSI_TARGET_ADDED);
    EXPECT_EQ(message.target, 4u);
    EXPECT_EQ(InterruptStatus(), 4u);
    const Bytes read = {SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 1, 0};
    EXPECT_EQ(Run(Request(read, 512, 4)).dataLength, 512u);
    EXPECT_EQ(Peek(kData, 512), Pattern(6 * 512, 512));
}

// Every request ends, and the process goes on. Nothing is written below kLists.
TEST_F(PVSCSI, EndsWhateverTheGuestAsksFor) {
    // A fixed seed, so that a failure comes again at the same i.
    std::mt19937_64 random(1);
    // A value listed more than once comes up more often: oneOf(0, 0, 0, random()) gives 0 in at
    // least three of four cases.
    const auto oneOf = [&](auto... values) {
        const uint64_t list[] = {static_cast<uint64_t>(values)...};
        return list[random() % std::size(list)];
    };
    const auto address = [&] {
        // Lists, data, the last bytes below 4 MB, no memory at all, and the end of the address
        // space, where an address plus a length overflows.
        return oneOf(kLists + random() % 0x2000, kData + random() % 0x1000,
                     (4 << 20) - random() % 600, kNowhere + random() % 0x1000, -(random() % 600));
    };
    for (int i = 0; i < 4000; i++) {
        // Transfers may overwrite the lists, so they are made anew every 50 requests: 512 entries,
        // about one in eight a chain.
        if (i % 50 == 0) {
            for (uint64_t place = kLists; place < kLists + 0x2000; place += 16) {
                Poke(place, PVSCSISGEntry{address(), static_cast<uint32_t>(oneOf(0, 512, random())),
                                          random() % 8 == 0 ? PVSCSISGEntry::kChain : 0});
            }
        }
        PVSCSIRequestDescriptor request;
        for (uint64_t offset = 0; offset < sizeof request; offset += 8) {
            const uint64_t value = random();
            memcpy(reinterpret_cast<uint8_t*>(&request) + offset, &value, sizeof value);
        }
        request.dataAddress = address();
        request.dataLength = oneOf(0, 512, 4096, random() % 0x100000, random());
        request.senseAddress = address();
        request.flags = static_cast<uint32_t>(oneOf(0, 1, 8, 9, 16, 17, random()));
        const uint8_t start[] = {static_cast<uint8_t>(oneOf(
                                     SCSI_READ_10, SCSI_WRITE_10, SCSI_INQUIRY, SCSI_MODE_SENSE_10,
                                     SCSI_READ_16, SCSI_FORMAT_UNIT, random())),
                                 0, 0, 0, 0};
        std::ranges::copy(start, request.cdb);
        // Bytes 1 to 4 are zero as well, so a 10-byte read starts at sector 255 at most and takes
        // 255 at most. With wholly random numbers, nearly all would end at the check of the range.
        request.cdb[7] = 0;
        request.cdbLength = static_cast<uint8_t>(oneOf(6, 10, 16, random()));
        request.lun[1] = static_cast<uint8_t>(oneOf(0, 0, 0, random()));
        request.bus = static_cast<uint8_t>(oneOf(0, 0, 0, 1));
        request.target = static_cast<uint8_t>(oneOf(0, 3, 3, random()));
        ASSERT_EQ(Run(request).context, request.context) << i;
    }
}

TEST_F(PVSCSI, GoesOnAfterAResume) {
    Run(ReadRequest(0, 1));
    // Leaves a command half given, with one word of its arguments, to see that it is still there
    // after the resume.
    Write(kRegisters + PVSCSI_REG_COMMAND, 4, PVSCSI_GET_PAGE);
    Write(kRegisters + PVSCSI_REG_COMMAND_DATA, 4, 5);
    Poke(kState + offsetof(PVSCSIRingsState, callThreshold), 7);
    ASSERT_EQ(Resume("SCSI0", Settings()), CHECKPOINT_DONE);
    EXPECT_EQ(InterruptStatus(), 1u);
    EXPECT_TRUE(IsAnyLineAsserted());
    EXPECT_EQ(Read(kRegisters + PVSCSI_REG_COMMAND, 4), PVSCSI_GET_PAGE);
    // There is no setup in between: the rings come back with the adapter.
    EXPECT_EQ(Run(ReadRequest(6, 1)).hostStatus, SCSI_HOST_OK);
    EXPECT_EQ(Peek(kData, 512), Pattern(6 * 512, 512));
    // An adapter that is new to the machine.
    ASSERT_EQ(Resume("SCSI0", Settings(), [](TestCheckpoint* checkpoint) { checkpoint->Clear(); }),
              CHECKPOINT_DONE);
    // With an empty checkpoint nothing has come back, so the guest starts over from the bus number
    // on.
    NumberBus();
    EnableAndSetUp();
    EXPECT_EQ(Run(ReadRequest(6, 1)).hostStatus, SCSI_HOST_OK);
    // Setup refuses ring sizes like these, and a checkpoint must not bring them in either.
    const std::pair<const char*, uint32_t> damages[] = {
        {"sasMaxPhys", 8},   {"reqRingNumPages", 3},  {"msgRingNumPages", 32},
        {"cmdArgsIdx", 160}, {"cmpRingNumPages", 64},
    };
    for (const auto& [item, value] : damages) {
        // Each damage gets a machine of its own, with a command begun so that there is an index
        // into its arguments to damage.
        Begin(Settings());
        Write(kRegisters + PVSCSI_REG_COMMAND, 4, PVSCSI_GET_PAGE);
        EXPECT_EQ(Resume("SCSI0", Settings(),
                         [&](TestCheckpoint* checkpoint) { checkpoint->Set(item, value); }),
                  CHECKPOINT_FAILED)
            << item;
    }
}

}  // namespace
