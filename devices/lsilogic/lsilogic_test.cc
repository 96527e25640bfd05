// Both LSI Logic adapters as a driver meets them, and through them the SCSI disk.
#include "devices/lsilogic/lsiMpi.h"
#include "devices/lsilogic/lsiShared.h"
#include "devices/scsi/testing/storageGuest.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;

// Plays the guest's driver against an emulated adapter: tests build requests in guest memory, post
// their addresses through I/O ports, and check the replies, the data and the disks. Begin starts
// the machine and brings the adapter into operation by a doorbell handshake; after that Post and
// TakeReply carry the traffic, with Command and AccessPage building the requests. One request
// frame and one reply frame at fixed addresses serve them all, so TakeReply has to give its frame
// back before the adapter can deliver another full reply.
constexpr uint16_t kPorts = 0x2000;
constexpr uint32_t kRequest = 0x10000, kReply = 0x11000, kSense = 0x12000, kChain = 0x13000;
constexpr uint32_t kData = 0x20000;
constexpr uint32_t kContext = 0x77;
constexpr uint32_t kOnlyElement = MPIElement::kEndsAll | MPIElement::kSimple;

class LSILogic : public Guest {
  protected:
    // The model goes into the configuration as it is, so a caller can append a line break and more
    // settings to it. A test that calls this itself starts a second machine, since SetUp has
    // already begun one.
    void Begin(const std::string& model) {
        machine_ = "scsi0.present = TRUE\nscsi0.virtualDev = " + model +
                   "\nlsilogic.eventSpacing = 0\npciBridge4.present = TRUE\n"
                   "pciBridge4.virtualDev = pcieRootPort\n" +
                   Disk("scsi0:0") + Disk("scsi0:3");
        Start(machine_);
        // From the lowest byte up: primary bus 0, secondary bus 3, subordinate bus 3.
        WriteConfig(BdfOf("pciBridge4"), PCI_REG_BUS_NUMBERS, 0x030300);
        WriteConfig(BdfOf("scsi0"), PCI_REG_BAR0, kPorts);
        WriteConfig(BdfOf("scsi0"), PCI_REG_COMMAND, kPCICommandIO | kPCICommandBusMaster);
        Out(kPorts + LSI_DOORBELL, 4, 0x40000000);
        // The reset finishes in delayed work, so the state in the top four bits is read after that
        // has run.
        RunDelayed();
        EXPECT_EQ(In(kPorts + LSI_DOORBELL, 4) >> 28, 1u);
        Handshake({{.byte0 = 4, .function = MPI_IOC_INIT, .word12 = 128}}, 24);
        // State 2 in the top four bits, and below it the 4 that the request carried in byte0.
        EXPECT_EQ(In(kPorts + LSI_DOORBELL, 4), 0x24000000u);
        // The handshake is over, so the doorbell's interrupt is masked. From here on an asserted
        // line means a waiting reply, which TakeReply relies on.
        Out(kPorts + LSI_INTERRUPT_MASK, 4, kLSIDoorbellInterrupt);
        Out(kPorts + LSI_REPLY_QUEUE, 4, kReply);
    }
    void SetUp() override { Begin("lsilogic"); }

    // The guest waits for an interrupt before each word, and acknowledges it after.
    MPIMessage Handshake(const MPIMessage& request, uint32_t bytes) {
        Out(kPorts + LSI_INTERRUPT_STATUS, 4, 0);
        // The size is given in 32-bit words from bit 16 up: 24 bytes are 6 words, which makes
        // 0x42060000.
        Out(kPorts + LSI_DOORBELL, 4, 0x42000000 | bytes / 4 << 16);
        Out(kPorts + LSI_INTERRUPT_STATUS, 4, 0);
        for (uint32_t offset = 0; offset < bytes; offset += 4) {
            Out(kPorts + LSI_DOORBELL, 4, request.Get<uint32_t>(offset));
        }
        MPIMessage reply = {};
        // The reply comes in 16-bit pieces, and its length is within the first two. Until that has
        // arrived the bound is 4 bytes; then it becomes the length in words times 4.
        for (uint32_t offset = 0; offset < std::max(reply.length * 4u, 4u); offset += 2) {
            EXPECT_EQ(In(kPorts + LSI_INTERRUPT_STATUS, 4) & 1, 1u);
            reply.Put(offset, static_cast<uint16_t>(In(kPorts + LSI_DOORBELL, 4)));
            Out(kPorts + LSI_INTERRUPT_STATUS, 4, 0);
        }
        EXPECT_EQ(In(kPorts + LSI_INTERRUPT_STATUS, 4) & 1, 1u);
        EXPECT_EQ(In(kPorts + LSI_DOORBELL, 4) & kLSIDoorbellInUse, 0u);
        return reply;
    }

    template <typename Request>
    void Post(const Request& request) {
        Poke(kRequest, request);
        Out(kPorts + LSI_REQUEST_QUEUE, 4, kRequest);
    }
    // A reply that is only the context has no length.
    MPIMessage TakeReply() {
        EXPECT_TRUE(IsAnyLineAsserted());
        // With bit 31 clear, the entry is the context itself. With it set, the rest is the frame's
        // address shifted right by one: 0x80008800 stands for 0x11000. An empty queue reads as all
        // ones, which fails the comparison with kReply.
        const uint32_t entry = In(kPorts + LSI_REPLY_QUEUE, 4);
        if (entry >> 31 == 0) {
            return {{.context = entry}};
        }
        EXPECT_EQ(entry << 1, kReply);
        const auto reply = Peek<MPIMessage>(kReply);
        Out(kPorts + LSI_REPLY_QUEUE, 4, kReply);
        return reply;
    }

    // A single element at kData describes the buffer. Tests pass a size that differs from what the
    // CDB asks for to provoke a list that is too short, or an underrun.
    static MPIIORequest Command(const Bytes& cdb, uint32_t bytes, uint8_t target = 0) {
        MPIIORequest request = {.target = target,
                                .cdbLength = static_cast<uint8_t>(cdb.size()),
                                .senseLength = 18,
                                .flags = 0x04,
                                .context = kContext,
                                .dataLength = bytes,
                                .senseAddress = kSense,
                                .firstElement = {kOnlyElement | bytes, kData}};
        std::ranges::copy(cdb, request.cdb);
        return request;
    }
    MPIMessage Run(const MPIIORequest& request) {
        Post(request);
        return TakeReply();
    }

    MPIStatus AccessPage(uint8_t action, uint8_t type, uint8_t number, uint32_t address = 0) {
        MPIMessage request = {
            {.byte0 = action, .function = MPI_CONFIG, .byte4 = 255, .byte6 = type}};
        // The type field here stops at 15, which refers to byte6 for the full type: 0x12 gives 15
        // here and 0x12 there.
        request.Put(20, std::array<uint8_t, 4>{0, 255, number, std::min<uint8_t>(type, 15)});
        request.Put(24, address);
        request.Put(28, MPIElement{kOnlyElement | 1024 | (action == 2 ? MPIElement::kToAdapter : 0),
                                   kData});
        Post(request);
        return TakeReply().status;
    }

    std::string machine_;
};

// The capacity answer gives the last block, 0x0FFF, and the block size, 0x200, so two blocks from
// 0x0FFF run one past the end. The failing 16-byte read starts at block 2^64 - 1, where adding its
// 2 blocks would wrap round to 1 and look like a valid end.
TEST_F(LSILogic, AnswersAsADisk) {
    const struct {
        Bytes cdb;
        uint32_t bytes;
        Bytes start;  // of the data
        uint8_t asc = 0;
    } cases[] = {
        {{SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}, 0, {}},
        {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36, {SCSI_TYPE_DISK}},
        {{0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8, {0, 0, 0x0F, 0xFF, 0, 0, 2, 0}},
        {{0x08, 0, 0, 5, 1, 0}, 512, Pattern(5 * 512, 512)},
        {{SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 2, 0}, 1024, Pattern(6 * 512, 1024)},
        {{SCSI_READ_16, 0, 0, 0, 0, 0, 0, 0, 0, 7, 0, 0, 0, 1, 0, 0}, 512, Pattern(7 * 512, 512)},
        {{SCSI_SYNCHRONIZE_CACHE, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 0, {}},
        {{SCSI_READ_10, 0, 0, 0, 0x0F, 0xFF, 0, 0, 2, 0}, 1024, {}, kSenseBlockOutOfRange.asc},
        {{SCSI_READ_16, 0, 255, 255, 255, 255, 255, 255, 255, 255, 0, 0, 0, 2, 0, 0},
         1024,
         {},
         kSenseBlockOutOfRange.asc},
        {{SCSI_INQUIRY, 0, 0x55, 0, 36, 0}, 36, {}, kSenseInvalidFieldInCdb.asc},
        {{0x02, 0, 0, 0, 0, 0}, 0, {}, kSenseInvalidOpcode.asc},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const MPIMessage reply = Run(Command(c.cdb, c.bytes));
        EXPECT_EQ(reply.context, kContext);
        // A bare context leaves word12 zero. A failure gives 0x0102: the SCSI status in the low
        // byte and, above it, the bit that announces sense data.
        EXPECT_EQ(reply.word12, c.asc == 0 ? 0 : 0x0100 | SCSI_STATUS_CHECK_CONDITION);
        if (c.asc != 0) {
            EXPECT_EQ(Peek<uint8_t>(kSense + 12), c.asc);
        } else if (!c.start.empty()) {
            EXPECT_EQ(Peek(kData, c.start.size()), c.start);
        }
        EXPECT_FALSE(IsAnyLineAsserted());
    }
}

TEST_F(LSILogic, TellsWhatWentWrongOnTheWay) {
    const Bytes read = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 7, 0};
    // The seven blocks are 3584 bytes. badFlags is copied before circle gets its chain, so it
    // still has the plain element.
    MPIIORequest circle = Command(read, 3584), badFlags = circle;
    circle.firstElement = {MPIElement::kChain | 8, kChain};
    // The chain holds nothing but a link to itself, so following it has to end in an error and not
    // go on forever.
    Poke(kChain, circle.firstElement);
    badFlags.firstElement.flagsLength = 3584;
    const std::pair<MPIIORequest, MPIStatus> cases[] = {
        {Command(read, 3584, 1), MPI_DEVICE_NOT_THERE},
        {Command(read, 3584, 16), MPI_INVALID_SGL},
        {Command(read, 512), MPI_INVALID_SGL},
        {circle, MPI_INVALID_SGL},
        {badFlags, MPI_INVALID_SGL},
        {Command(read, 4096), MPI_DATA_UNDERRUN},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Run(c.first).status, c.second) << &c - cases;
    }
    // The cases share one reply frame, so this reads what the last of them left: of 4096 bytes
    // offered, 3584 were transferred. The underrun has to stay last.
    EXPECT_EQ(Peek<uint32_t>(kReply + 20), 3584u);
}

TEST_F(LSILogic, FollowsChains) {
    Poke(kData, Pattern(99, 2048));
    MPIIORequest request = Command({0x2A, 0, 0, 0, 0, 50, 0, 0, 3, 0}, 1536, 3);
    request.firstElement = {MPIElement::kSimple | MPIElement::k64Bit | 512, kData};
    // The 64-bit element before it takes 12 bytes, so this one begins at byte 60 of the request.
    // Its 2 << 16 counts words to the next link: 2 * 4 = 8 bytes into the chain, hence kChain + 8
    // below.
    Poke(kRequest + 60, MPIElement{MPIElement::kChain | 2 << 16 | 8, kChain});
    Poke(kChain, MPIElement{MPIElement::kSimple | 512, kData + 512});
    Poke(kChain + 8, MPIElement{MPIElement::kChain | 8, kChain + 256});
    // The pieces add up to 512 + 512 + 1024 = 2048 bytes while the write takes 1536, so half of
    // this one stays unused.
    Poke(kChain + 256, MPIElement{MPIElement::kSimple | 1024, kData + 1024});
    EXPECT_EQ(Run(request).length, 0);
    EXPECT_EQ(OnDisk("scsi0:3", 50, 3), Pattern(99, 1536));
}

TEST_F(LSILogic, WritesNothingFromWhereThereIsNoMemory) {
    for (const char* bounces : {"FALSE", "TRUE"}) {
        Begin("lsilogic\nscsi0:0.useBounceBuffers = " + std::string(bounces));
        MPIIORequest request = Command({0x2A, 0, 0, 0, 0, 60, 0, 0, 1, 0}, 512);
        // The low word comes first, so the address is 0xFFFFFFFF00000000.
        request.firstElement = {kOnlyElement | MPIElement::k64Bit | 512, 0, UINT32_MAX};
        EXPECT_EQ(Run(request).status, MPI_INVALID_SGL) << bounces;
        EXPECT_EQ(OnDisk("scsi0:0", 60, 1), Pattern(60 * 512, 512)) << bounces;
    }
}

TEST_F(LSILogic, ServesPages) {
    const struct {
        uint8_t action, type, number;
        uint32_t address;
        MPIStatus status;
    } cases[] = {
        {0, 1, 0, 0, MPI_SUCCESS},         {6, 1, 2, 0, MPI_INVALID_ACTION},
        {1, 1, 9, 0, MPI_INVALID_PAGE},    {1, 0x12, 0, 0, MPI_INVALID_TYPE},
        {1, 9, 5, 0, MPI_INVALID_PAGE},    {1, 14, 221, 3, MPI_SUCCESS},
        {1, 14, 221, 4, MPI_INVALID_PAGE},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(AccessPage(c.action, c.type, c.number, c.address), c.status) << &c - cases;
    }
    // The adapter has to keep the bit written here and put its own 6 in the low bits when the page
    // is read back.
    Poke(kData + 4, uint32_t{0x00400000});
    EXPECT_EQ(AccessPage(2, 3, 1), MPI_SUCCESS);
    EXPECT_EQ(AccessPage(1, 3, 1), MPI_SUCCESS);
    EXPECT_EQ(Peek<uint32_t>(kData + 4), 0x00400006u);
}

TEST_F(LSILogic, WalksItsSASDevicesAndTellsOfARemovedOne) {
    Begin("lsisas1068");
    std::vector<uint32_t> targets;
    // Asking with 0xFFFF gives the first device, and asking with a device's handle gives the one
    // after it. The walk ends when there is no next page.
    for (uint32_t handle = 0xFFFF; AccessPage(1, 0x12, 0, handle) == MPI_SUCCESS;) {
        handle = Peek<uint16_t>(kData + 24);
        if (Peek<uint32_t>(kData + 28) == 0x1C01) {
            targets.push_back(handle);
        }
    }
    EXPECT_THAT(targets, ElementsAre(0xB000, 0xB003));

    Post(MPIHeader{.byte0 = 1, .function = MPI_EVENT_NOTIFICATION});
    EXPECT_EQ(TakeReply().Get<uint32_t>(20), 0x0Au);
    // The removal makes two events. With a single reply frame, the second can't arrive until
    // TakeReply has given the frame back after the first.
    HotRemove(StorageKind::SCSI, 3);
    EXPECT_EQ(TakeReply().Get<uint32_t>(20), 0x12u);
    EXPECT_EQ(TakeReply().Get<uint32_t>(28), 0x00040003u);
}

TEST_F(LSILogic, KeepsRepliesThatWaitForAFrameAcrossAResume) {
    // The first reply takes the one free frame, so the other two are still waiting inside the
    // adapter when the machine is saved.
    for (const uint32_t context : {1u, 2u, 3u}) {
        Post(MPIHeader{.function = MPI_TASK_MANAGEMENT, .byte5 = 3, .context = context});
    }
    ASSERT_EQ(Resume("SCSI0", machine_), CHECKPOINT_DONE);
    for (const uint32_t context : {1u, 2u, 3u}) {
        EXPECT_EQ(TakeReply().context, context);
    }
    EXPECT_EQ(In(kPorts + LSI_REPLY_QUEUE, 4), UINT32_MAX);
    // The checkpoint differs in this one field, so the failure has to come from checking it.
    EXPECT_EQ(
        Resume("SCSI0", machine_, [](TestCheckpoint* c) { c->Set("postMFAHead", uint32_t{128}); }),
        CHECKPOINT_FAILED);
}

TEST_F(LSILogic, ResetsThroughItsDiagnosticRegisterOnlyAfterTheKeys) {
    Out(kPorts + LSI_DIAGNOSTIC, 4, 4);
    EXPECT_EQ(In(kPorts + LSI_DOORBELL, 4) >> 28, 2u);
    for (const uint32_t key : {0xFF, 0x4, 0xB, 0x2, 0x7, 0xD}) {
        Out(kPorts + LSI_WRITE_SEQUENCE, 4, key);
    }
    // The same write as above, which without the keys left the adapter in state 2, now takes it
    // back to state 1, as after the reset in Begin.
    Out(kPorts + LSI_DIAGNOSTIC, 4, 4);
    EXPECT_EQ(In(kPorts + LSI_DOORBELL, 4) >> 28, 1u);
}

}  // namespace
