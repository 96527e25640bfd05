// An NVMe controller as a driver meets it, with disks on units 1 and 5.
#include "devices/nvme/nvmeShared.h"
#include "devices/scsi/testing/storageGuest.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;
using testing::IsEmpty;

// Both lie above the queues, which Enable clears from 0x10000 to 0x13FFF.
constexpr uint64_t kData = 0x100000, kPageList = 0x30000;
constexpr uint64_t CC = kRegisters + 0x14, CSTS = kRegisters + 0x1C;
// So small that tests soon wrap the queues, and three entries fill one.
constexpr uint16_t kEntries = 4;
constexpr uint16_t kNone = 0xFFFF;  // in place of a status

// Counted by the DiskLib_Sync at the end, for all disks together. A test sets it before the step
// that it measures.
int numSyncs = 0;

// Admin and I/O commands share values, such as 0 for both DELETE_SQ and FLUSH. The queue that an
// entry goes to decides which is meant.
enum Opcode : uint8_t {
    FLUSH = 0,
    WRITE = 1,
    READ = 2,
    DELETE_SQ = 0,
    CREATE_SQ = 1,
    GET_LOG = 2,
    DELETE_CQ = 4,
    CREATE_CQ = 5,
    IDENTIFY = 6,
    ABORT = 8,
    SET_FEATURES = 9,
    GET_FEATURES = 10,
    REQUEST_EVENT = 12,
};

// The command id is the same for all entries, and Reap checks for it. By default the PRPs name two
// adjacent pages, enough for 8192 bytes.
NVMESubmission Entry(uint8_t opcode, uint32_t space, uint32_t cdw10, uint32_t cdw11 = 0,
                     uint32_t cdw12 = 0, uint64_t prp1 = kData, uint64_t prp2 = kData + 4096) {
    return {opcode, 0, 0x1234, space, {}, prp1, prp2, cdw10, cdw11, cdw12};
}

class NVMe : public Guest {
  protected:
    // The counters are running totals that do not wrap. Modulo kEntries they give the slot, and
    // divided by it the lap, from which Reap derives the phase.
    struct Queue {
        uint16_t id;
        uint32_t submitted = 0, completed = 0;

        // Each queue pair has two pages: pair 0 starts at 0x10000 and pair 1 at 0x12000, with the
        // completions in the second page.
        uint64_t Submissions() const { return 0x10000 + id * 0x2000; }
        uint64_t Completions() const { return Submissions() + 0x1000; }
        // The submission tail's doorbell; the completion head's follows 4 bytes later.
        uint64_t Doorbell() const { return kRegisters + kNVMEDoorbells + 8 * id; }
    };

    std::string Settings() {
        return "nvme0.present = TRUE\npciBridge4.present = TRUE\n"
               "pciBridge4.virtualDev = pcieRootPort\n" +
               Disk("nvme0:1") + Disk("nvme0:5");
    }
    // The bridge needs its bus numbers before configuration accesses can reach the controller
    // behind it, and the BAR must be set before the registers are written.
    void SetUp() override {
        Start(Settings());
        NumberBus();
        WriteConfig(BdfOf("nvme0"), PCI_REG_BAR0, kRegisters);
        WriteConfig(BdfOf("nvme0"), PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
        // Sizes are zero-based, one in each half: 3 * 0x10001 = 0x30003 gives both admin queues
        // four entries.
        Write(kRegisters + 0x24, 4, (kEntries - 1) * 0x10001);
        Write(kRegisters + 0x28, 8, admin_.Submissions());
        Write(kRegisters + 0x30, 8, admin_.Completions());
        Enable();
    }
    // Primary bus 0, secondary and subordinate bus 3.
    void NumberBus() { WriteConfig(BdfOf("pciBridge4"), PCI_REG_BUS_NUMBERS, 0x030300); }
    // Also used after a controller reset, so it starts the counters afresh and clears all four
    // queue pages. Old completions left there could have the phase that Reap expects and pass for
    // new ones.
    void Enable() {
        admin_ = {0};
        io_ = {1};
        Poke(admin_.Submissions(), Bytes(0x4000));
        // Bit 0 enables the controller. The 6 and the 4 are the entry sizes as powers of two: 64
        // bytes for submissions, 16 for completions.
        Write(CC, 4, 0x460001);
        ASSERT_EQ(Read(CSTS, 4), 1u);
        // Size 3, zero-based, above queue id 1: 0x30001.
        const uint32_t idAndSize = (kEntries - 1) << 16 | 1;
        // The completion queue comes first, because the submission queue names it. 0x30003 stands
        // for vector 3, interrupts on and contiguous memory; in the next command 0x10001 stands
        // for completion queue 1 and contiguous memory.
        ASSERT_EQ(Run(&admin_, Entry(CREATE_CQ, 0, idAndSize, 0x30003, 0, io_.Completions())), 0);
        ASSERT_EQ(Run(&admin_, Entry(CREATE_SQ, 0, idAndSize, 0x10001, 0, io_.Submissions())), 0);
    }

    // The entry has to be in memory before the doorbell is written, since that write may execute
    // it at once.
    void Submit(Queue* queue, const NVMESubmission& entry) {
        Poke(queue->Submissions() + queue->submitted++ % kEntries * sizeof entry, entry);
        Write(queue->Doorbell(), 4, queue->submitted % kEntries);
    }
    uint16_t Reap(Queue* queue) {
        last_ = Peek<NVMECompletion>(queue->Completions() + queue->completed % kEntries * 16);
        // In the first lap new entries have phase 1, in the second 0, and so on. With completed =
        // 5 the lap is 1, so an odd status means that nothing has arrived.
        if (last_.status % 2 == queue->completed / kEntries % 2) {
            return kNone;
        }
        EXPECT_EQ(last_.commandId, 0x1234);
        EXPECT_EQ(last_.sqId, queue->id);
        // Moves the head on, which frees the slot for another completion.
        Write(queue->Doorbell() + 4, 4, ++queue->completed % kEntries);
        return last_.status >> 1;
    }
    // Does not wait: the completion must be there when the doorbell write returns. A command that
    // is held back gives kNone.
    uint16_t Run(Queue* queue, const NVMESubmission& entry) {
        Submit(queue, entry);
        return Reap(queue);
    }

    Queue admin_ = {0}, io_ = {1};
    NVMECompletion last_ = {};
};

TEST_F(NVMe, AnswersAdminCommands) {
    const struct {
        NVMESubmission entry;
        uint16_t status;
        uint32_t result = 0;
    } cases[] = {
        {Entry(CREATE_CQ, 0, 0x00FF0002, 1), NVME_SUCCESS},
        {Entry(CREATE_CQ, 0, 0x00FF0002, 1), NVME_INVALID_QUEUE_ID},
        {Entry(CREATE_CQ, 0, 0x00FF0010, 1), NVME_INVALID_QUEUE_ID},
        {Entry(CREATE_CQ, 0, 0x01000003, 1), NVME_INVALID_QUEUE_SIZE},
        {Entry(CREATE_CQ, 0, 0x00010003, 0x100001), NVME_INVALID_VECTOR},
        {Entry(CREATE_SQ, 0, 0x00010002, 0x30001), NVME_INVALID_COMPLETION_QUEUE},
        {Entry(DELETE_CQ, 0, 1), NVME_QUEUE_IN_USE},
        {Entry(ABORT, 0, 0x12340001), NVME_SUCCESS, 1},
        {Entry(ABORT, 0, 16), NVME_INVALID_QUEUE_ID},
        {Entry(DELETE_SQ, 0, 0), NVME_INVALID_QUEUE_ID},
        {Entry(DELETE_SQ, 0, 1), NVME_SUCCESS},
        {Entry(DELETE_CQ, 0, 1), NVME_SUCCESS},
        {Entry(SET_FEATURES, 0, 7, 0x003F003F), NVME_SUCCESS, 0x000E000E},
        {Entry(SET_FEATURES, 0, 4, 0x12345), NVME_SUCCESS},
        {Entry(GET_FEATURES, 0, 4), NVME_SUCCESS, 0x2345},
        {Entry(GET_FEATURES, 0, 6), NVME_SUCCESS, 1},
        {Entry(GET_FEATURES, 0, 3), NVME_INVALID_FIELD},
        {Entry(GET_FEATURES, 0, 9, 9), NVME_INVALID_VECTOR},
        {Entry(GET_LOG, 0, 0x00C80002), NVME_SUCCESS},
        {Entry(GET_LOG, 0, 0x03FF0004), NVME_SUCCESS},
        {Entry(GET_LOG, 0, 5), NVME_INVALID_LOG_PAGE},
        {Entry(IDENTIFY, 3, 0), NVME_INVALID_NAMESPACE},
        {Entry(IDENTIFY, 0, 1, 0, 0, kData + 2048, kData + 8000), NVME_TRANSFER_ERROR},
        {Entry(0x80, 0, 0), NVME_INVALID_OPCODE},
    };
    // The order of the cases matters, as they share one controller. Creating queue 2 succeeds once
    // and then fails as a duplicate; completion queue 1 cannot be deleted until submission queue 1
    // is gone. The result 0x000E000E is zero-based as well: 15 queues of each kind beside the
    // admin queue. A failure prints the index of its case.
    for (const auto& c : cases) {
        EXPECT_EQ(Run(&admin_, c.entry), c.status) << &c - cases;
        EXPECT_EQ(last_.result, c.result) << &c - cases;
    }
}

TEST_F(NVMe, DescribesItsNamespaces) {
    Run(&admin_, Entry(IDENTIFY, 0, 1));
    // The number of namespaces in the controller's data. Ids are given without gaps in the order
    // of the units, so unit 5 gets id 2.
    EXPECT_EQ(Peek<uint32_t>(kData + 516), 2u);
    EXPECT_EQ(NVMe_GetNamespaceId(0, 5), 2u);
    EXPECT_EQ(NVMe_GetNamespaceId(0, 0), std::nullopt);
    Run(&admin_, Entry(IDENTIFY, 2, 0));
    EXPECT_EQ(Peek<uint64_t>(kData), kDiskSectors);
    // The sector size as a power of two: 9 for 512 bytes.
    EXPECT_EQ(Peek<uint8_t>(kData + 130), 9);
}

// The missing file alone prevents the start; with the two further settings the guest starts
// without that disk.
TEST_F(NVMe, StartsWithoutADiskThatTheUserDoesWithout) {
    const std::string missing = "nvme0:3.present = TRUE\nnvme0:3.fileName = missing.vuvu\n";
    EXPECT_FALSE(TryStart(Settings() + missing));
    EXPECT_TRUE(TryStart(Settings() + missing +
                         "disk.powerOnWithDisabledDisk = TRUE\nmsg.autoAnswer = TRUE\n"));
}

TEST_F(NVMe, ChecksIOCommands) {
    // The list's last slot in its page points to itself. Each pass of WalkList fetches one link
    // and no data, until the limit on entries ends it.
    Poke(kPageList + 0xFF8, kPageList + 0xFF8);
    const std::pair<NVMESubmission, uint16_t> cases[] = {
        {Entry(READ, 1, kDiskSectors - 2, 0, 1), NVME_SUCCESS},
        {Entry(READ, 1, kDiskSectors - 1, 0, 1), NVME_LBA_OUT_OF_RANGE},
        {Entry(WRITE, 1, UINT32_MAX, UINT32_MAX, 1), NVME_LBA_OUT_OF_RANGE},
        {Entry(READ, 1, 0, 0, 2048), NVME_INVALID_FIELD},
        {Entry(READ, 0, 0), NVME_INVALID_NAMESPACE},
        {Entry(READ, 16, 0), NVME_INVALID_NAMESPACE},
        {Entry(9, 1, 0), NVME_INVALID_OPCODE},
        {Entry(FLUSH, 2, 0), NVME_SUCCESS},
        {Entry(READ, 1, 0, 0, 99, kData, kPageList + 0xFF8), NVME_TRANSFER_ERROR},  // a circle
    };
    // The first two cases are on either side of the disk's end: two blocks fit at kDiskSectors - 2
    // but not one block later. The write at the largest block number would wrap if the check
    // added. A count of 2048 means 2049 blocks, one too many.
    for (const auto& c : cases) {
        EXPECT_EQ(Run(&io_, c.first), c.second) << &c - cases;
    }
}

TEST_F(NVMe, FollowsPageLists) {
    // Two entries fit into the list's first page, with the address of its second behind them.
    constexpr uint64_t kFirst = kPageList + 0xFE8, kSecond = kPageList + 0x2000;
    // PRP1 starts 512 bytes into its page and takes 3584 of the 1048576 bytes. The remaining
    // 1044992 are 255 pages and 512 bytes, hence 256 entries. Page 3 is the first in the list's
    // second page.
    for (uint64_t page = 1; page <= 256; page++) {
        Poke(page <= 2 ? kFirst + 8 * (page - 1) : kSecond + 8 * (page - 3), kData + page * 4096);
    }
    Poke(kFirst + 16, kSecond);
    // Reads 2048 sectors from sector 3 of one disk and writes them to the other through the same
    // list, so a wrong page in either direction shows up in the comparison.
    EXPECT_EQ(Run(&io_, Entry(READ, 1, 3, 0, 2047, kData + 512, kFirst)), 0);
    EXPECT_EQ(Run(&io_, Entry(WRITE, 2, 2000, 0, 2047, kData + 512, kFirst)), 0);
    EXPECT_TRUE(OnDisk("nvme0:5", 2000, 2048) == Pattern(3 * 512, 2048 * 512));
}

TEST_F(NVMe, HoldsCommandsBackWhileTheirCompletionQueueIsFull) {
    // Four slots have room for three completions, so commands 0 to 2 run and the buffer shows
    // sector 2. Each Reap then frees a slot, and the last two follow.
    for (int i = 0; i < 5; i++) {
        Submit(&io_, Entry(READ, 1, i));
    }
    EXPECT_EQ(Peek(kData, 512), Pattern(2 * 512, 512));
    for (int i = 0; i < 5; i++) {
        // The line has to stay up until the last completion is consumed.
        EXPECT_TRUE(IsAnyLineAsserted());
        EXPECT_EQ(Reap(&io_), 0);
    }
    EXPECT_FALSE(IsAnyLineAsserted());
    EXPECT_EQ(Peek(kData, 512), Pattern(4 * 512, 512));
}

TEST_F(NVMe, SendsTheVectorOfEachQueue) {
    // Entry 3 of the table, 16 bytes each, is the vector that Enable gave to the I/O queue. The
    // second write sets the data to 0x53 and, with its upper half, clears the mask bit.
    Write(kRegisters + kNVMEMSIXTable + 3 * 16, 8, 0xFEE00000);
    Write(kRegisters + kNVMEMSIXTable + 3 * 16 + 8, 8, 0x53);
    // Sets the enable bit in the MSI-X control word.
    WriteConfig(BdfOf("nvme0"), 0x72, 0x8000, 2);
    Run(&io_, Entry(FLUSH, 1, 0));
    // An invalid opcode fails without reaching a disk, yet has to send its message too.
    Run(&io_, Entry(9, 1, 0));
    EXPECT_THAT(TakeMSIs(), ElementsAre(0x53, 0x53));
    Run(&admin_, Entry(GET_FEATURES, 0, 4));  // whose vector is masked
    EXPECT_THAT(TakeMSIs(), IsEmpty());
    EXPECT_FALSE(IsAnyLineAsserted());
}

TEST_F(NVMe, FlushesItsDisksWhenAskedAndBeforeAShutdown) {
    numSyncs = 0;
    EXPECT_EQ(Run(&io_, Entry(FLUSH, 2, 0)), 0);
    EXPECT_EQ(numSyncs, 1);
    // Feature 6 is the write cache. With it off, a plain write must reach the disk, so one sync is
    // expected; with it on, none.
    for (const uint32_t cached : {0, 1}) {
        Run(&admin_, Entry(SET_FEATURES, 0, 6, cached));
        Run(&admin_, Entry(GET_FEATURES, 0, 6));
        EXPECT_EQ(last_.result, cached);
        numSyncs = 0;
        EXPECT_EQ(Run(&io_, Entry(WRITE, 1, 0)), 0);
        EXPECT_EQ(numSyncs, cached == 0);
    }
    numSyncs = 1;
    // Adds the request for a normal shutdown to the configuration. Status 0x9 means ready, with
    // the shutdown complete.
    Write(CC, 4, 0x464001);
    EXPECT_EQ(Read(CSTS, 4), 0x9u);
    // The count started at 1, and each of the two disks adds one.
    EXPECT_EQ(numSyncs, 3);
    EXPECT_EQ(Reap(&io_), kNone);
}

TEST_F(NVMe, KeepsItsAdminQueuesAcrossAReset) {
    Run(&admin_, Entry(SET_FEATURES, 0, 6, 0));
    Write(CC, 4, 0x464001);
    // Clearing the enable bit resets the controller. Enable does not write the admin queues'
    // addresses and sizes again, so the controller must have kept them.
    Write(CC, 4, 0);
    EXPECT_EQ(Read(CSTS, 4), 0u);
    Enable();
    EXPECT_EQ(Run(&io_, Entry(READ, 1, 0)), 0);
    Run(&admin_, Entry(GET_FEATURES, 0, 6));
    EXPECT_EQ(last_.result, 1u);  // its cache is on again
}

// The guest's access had begun.
TEST_F(NVMe, IsRemovedBeforeAnAccessIsServed) {
    // The request below is made by hand after the removal, so it names a controller that is no
    // longer there.
    Locked([] { Device_Remove(Device_Lookup("nvme0")); });
    *halvesGuest::callBlock.As<NVMERequest>() = {.action = NVME_ACTION_EXECUTE};
    Monitor_Call(nullptr, USERCALL_NVME);
    EXPECT_EQ(halvesGuest::callBlock.As<NVMERequest>()->result, NVME_UNREADABLE);
}

TEST_F(NVMe, RefusesADiskWhenNoNamespaceIdIsLeft) {
    const std::string path = Path("nvme0:2.vuvu");
    // Ids of removed disks are not given out again, so each pass uses one up. Two are taken at the
    // start; with 15 taken, the next disk is refused.
    for (uint32_t namespaces = 2;; namespaces++) {
        Disk("nvme0:2");
        // Differs from success, so a callback that does not run counts as a failure.
        int status = -1;
        Locked([&] {
            Disk_HotAddFile(
                StorageKind::NVMe, 0, 2, path, "", "",
                [](void* data, int result, const MsgList&) { *static_cast<int*>(data) = result; },
                &status);
        });
        DeliverMessages();
        if (status != 0) {
            EXPECT_EQ(namespaces, kNVMEMaxNamespaces) << TakeLog();
            break;
        }
        HotRemove(StorageKind::NVMe, 2);
    }
    // The refused disk must not leave a device behind.
    EXPECT_EQ(Disk_HandleLookupFromName("nvme0:2"), nullptr);
}

TEST_F(NVMe, TellsOfARemovedDiskAndKeepsTheOtherIdsAcrossAResume) {
    // The controller holds up to kNVMEMaxEvents requests without completing them. The fifth is
    // refused at once, and the removal completes one of the four.
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(Run(&admin_, Entry(REQUEST_EVENT, 0, 0)), kNone);
    }
    EXPECT_EQ(Run(&admin_, Entry(REQUEST_EVENT, 0, 0)), NVME_TOO_MANY_EVENT_REQUESTS);
    HotRemove(StorageKind::NVMe, 1);
    EXPECT_EQ(Reap(&admin_), 0);
    // A notice, type 2, that points to log page 4, the list of changed namespaces.
    EXPECT_EQ(last_.result, 0x00040002u);

    std::string settings = Settings();
    settings.replace(settings.find("1.present = TRUE"), 16, "1.present = FALSE");
    ASSERT_EQ(Resume("nvme0", settings), CHECKPOINT_DONE);
    // Id 1 stays empty and the disk on unit 5 keeps id 2, although it is now the only one.
    EXPECT_EQ(Run(&io_, Entry(READ, 1, 0)), NVME_INVALID_NAMESPACE);
    EXPECT_EQ(Run(&io_, Entry(READ, 2, 0)), NVME_SUCCESS);
    // One more than kNVMEMaxNamespaces, so the restore must refuse it.
    EXPECT_EQ(Resume("nvme0", settings, [](TestCheckpoint* c) { c->Set("nn", uint32_t{16}); }),
              CHECKPOINT_FAILED);
}

// The guest would write to the wrong disk.
TEST_F(NVMe, KeepsIdsAcrossAResumeWithOtherDisks) {
    std::string settings = Settings() + Disk("nvme0:0") + Disk("nvme0:3");
    settings.replace(settings.find("1.present = TRUE"), 16, "1.present = FALSE");
    // Removes the saved ids, so that the resume has to work them out without those items.
    const auto makeOlder = [](TestCheckpoint* c) {
        c->Set("hotAddRemoveDone", uint8_t{0});
        c->Erase("nn");
        for (uint32_t i = 0; i < kNVMEMaxNamespaces; i++) {
            c->Erase({"devIdx", i});
        }
    };
    // The empty function leaves the checkpoint as it was saved; the second round uses makeOlder.
    // Both must give the same ids.
    for (const auto& damage : {std::function<void(TestCheckpoint*)>(), {makeOlder}}) {
        SetUp();
        ASSERT_EQ(Resume("nvme0", settings, damage), CHECKPOINT_DONE);
        // The disks added on units 0 and 3 get the ids after those in use, although unit 0 comes
        // before unit 5.
        const std::optional<uint32_t> ids[] = {3, {}, {}, 4, {}, 2};  // by unit; 1 was unit 1's
        for (uint32_t unit = 0; unit < std::size(ids); unit++) {
            EXPECT_EQ(NVMe_GetNamespaceId(0, unit), ids[unit]) << unit;
        }
    }
}

}  // namespace

// Stands in for the disk library's function, so the tests can count syncs.
DiskLibError DiskLib_Sync(DiskLibHandle*) {
    numSyncs++;
    return DISKLIB_SUCCESS;
}
