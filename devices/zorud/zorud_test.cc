// The paravirtual RDMA adapter as its driver sees it, on a host that the test plays.
#include "devices/net/testing/adapterGuest.h"
#include "devices/zorud/zorudInt.h"
#include "lib/ssl/testing/sslTest.h"
#include "qev/checkpoint/migrate.h"

using adapterGuest::kGroup;
using adapterGuest::wire;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr uint64_t kRegion = 0x100000;
// The slots lie in pages of their own behind the region, and the space from 0x103000 up to the
// rings is free for the data of the tests.
constexpr uint64_t kCommandSlot = 0x101000;
constexpr uint64_t kResponseSlot = 0x102000;
constexpr uint64_t kRings = 0x110000;  // kRingSize each: directory, table, pages
constexpr uint64_t kRingSize = 0x10000;
// For a queue pair, page 0 holds the indices, pages 1 to 3 what it sends, and 4 to 7 what it
// receives.
constexpr uint32_t kRingPages = 8;
constexpr uint32_t kSendPages = 3;

// What Migrate_GetMigrationType at the end of this file tells the device. It outlives a test, so
// whoever changes it must set it back.
int migrationType = MIGRATION_NONE;

// Plays the host's side of the adapter. It records what the device asks for and answers from
// fields that a test can change, so each refusal can be had at will. Messages are only collected
// here; a test delivers them itself, when and how it likes.
struct TestHost : ZORUDHost {
    std::optional<std::string> GetUUID() override { return group; }
    bool SetEnabled(bool on) override { return enabled = on, true; }
    void PostEvent(ZORUDEvent event, uint32_t) override { events.push_back(event); }
    bool PostCompletion(VRDMACQ* cq, const ZORUDCompletion& completion, bool isSolicited) override {
        statuses.push_back(completion.status);
        numSolicited += isSolicited;
        // Completions also go into the guest's ring, as with a real host, so that tests can check
        // both the order of statuses and the entries the driver would read.
        return ZORUD_WriteRing(*device, cq->ring,
                               {reinterpret_cast<const uint8_t*>(&completion), sizeof completion});
    }
    bool KeyValid(const VRDMAMR&) override { return true; }
    ZORUDPath Connect(const ZORUDPeerKey& key, bool) override {
        connected.push_back(key.vlan);
        return path;
    }
    std::span<const ZORUDPeer> GetPeers() override { return peers; }
    bool AddGID(const ZORUDGID&, uint32_t index, uint32_t, uint32_t) override {
        return index != refusedGID;
    }
    // Counts the refused ones too, so the number tells how often the device has asked.
    bool CreatePD(VRDMAPD*) override { return numPDs++, acceptsPDs; }
    ZORUDTransmit Transmit(const ZORUDGID&, std::span<const uint8_t> message) override {
        // The span belongs to the caller, and the message is needed after the call.
        sent.emplace_back(message.begin(), message.end());
        return ZORUDTransmit::Sent;
    }

    // Needed by PostCompletion, so it has to be set before a command can complete anything.
    ZORUDDevice* device = nullptr;
    std::optional<std::string> group = "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    bool enabled = false;
    std::vector<uint32_t> events;
    std::vector<uint32_t> statuses;
    int numSolicited = 0;
    std::vector<std::vector<uint8_t>> sent;
    ZORUDPath path = ZORUDPath::Ready;
    std::vector<uint32_t> connected;  // the VLANs
    std::vector<ZORUDPeer> peers;
    // By default one past the last index, so that no GID is refused.
    uint32_t refusedGID = kZORUDGIDs;
    bool acceptsPDs = true;
    int numPDs = 0;
};

// A guest with its driver's memory laid out by hand. Tests reset the device by reading the
// version, activate it with region_, and then run commands through the two slots; response_ holds
// the last answer. A command is carried out during the register write, so no test has to wait for
// one.
class ZORUD : public adapterGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        Create(&host_);
        host_.device = device_;
        LayOutRings();
        // The device's own two rings are 0 and 1; the tests put theirs into the rings from 2 on.
        region_ = {.commandSlot = kCommandSlot,
                   .responseSlot = kResponseSlot,
                   .events = {kRingPages, 0, Ring(0)},
                   .completions = {kRingPages, 0, Ring(1)}};
        // Reading the version resets the device. Tests use this to return to the inactive state
        // from wherever they are.
        Get(ZORUD_REG_VERSION);
    }
    void Create(ZORUDHost* host) {
        const RecLockScope vmLock(theCurrentVM->vmLock);
        // The old device goes before the new one is made, and the pointer is cleared first, so
        // that it doesn't dangle if the creation fails.
        if (device_ != nullptr) {
            Device_Remove(std::exchange(device_, nullptr));
        }
        Device* created = nullptr;
        ASSERT_TRUE(ZORUD_Create(0, host, &created)) << Msg_TakeText();
        // The base class has a member of the same name for its configuration and memory accesses;
        // both must name the new device.
        Guest::device_ = created;
        device_ = static_cast<ZORUDDevice*>(created);
        shared_ = device_->shared;
        // Shared receive queues depend on what the host can do, so the test claims the feature
        // itself.
        shared_->hostFeatures = kZORUDHostHasSRQs;
    }
    // Each ring has a directory page that points to one table page, whose entries point to the
    // data pages. Ring 2 has its directory at 0x130000, its table at 0x131000 and its pages from
    // 0x132000 to 0x139000.
    static void LayOutRings() {
        for (int ring = 0; ring < 8; ring++) {
            const uint64_t directory = Ring(ring);
            Poke(directory, directory + 0x1000);
            for (uint64_t page = 0; page < kRingPages; page++) {
                Poke(directory + 0x1000 + 8 * page, directory + 0x2000 + 0x1000 * page);
            }
        }
    }
    static uint64_t Ring(int number) { return kRings + number * kRingSize; }
    // Page 1 of ring 3 is 0x140000 + 0x2000 + 0x1000 = 0x143000.
    static uint64_t RingPage(int number, int page) { return Ring(number) + 0x2000 + 0x1000 * page; }
    uint32_t Get(uint32_t offset) { return ZORUD_ReadRegister(device_, offset); }
    void Set(uint32_t offset, uint32_t value) { ZORUD_WriteRegister(device_, offset, value); }
    uint32_t Activate() {
        // The region must be in memory before the control register is written, since the device
        // reads it then. Its address goes in by halves.
        Poke(kRegion, region_);
        Set(ZORUD_REG_DSR_LOW, kRegion);
        Set(ZORUD_REG_DSR_HIGH, 0);
        Set(ZORUD_REG_CTL, ZORUD_CTL_ACTIVATE);
        return Get(ZORUD_REG_ERR);
    }

    // Whether the device took the command; response_ is what it answered.
    template <typename Request>
    requires std::is_class_v<Request>
    bool Run(ZORUDCommand command, Request request) {
        // Each request has a cookie of its own, so that an answer can be matched to it.
        request.header = {++cookie_, command, 0};
        // Cleared so that an answer left by an earlier command can't pass for this one's.
        Poke(kResponseSlot, ZORUDResponse{});
        Poke(kCommandSlot, request);
        // The write itself starts the command and the value doesn't matter. The answer is in its
        // slot when the write returns.
        Set(ZORUD_REG_REQUEST, 0);
        response_ = Peek<ZORUDResponse>(kResponseSlot);
        return Get(ZORUD_REG_ERR) == 0;
    }
    // For the commands that need nothing but a handle. The constraint on the template above sends
    // plain numbers here.
    bool Run(ZORUDCommand command, uint32_t handle) {
        return Run(command, ZORUDHandleRequest{.handle = handle});
    }
    // For commands that return a new object, whose handle is the first word of the answer. Unlike
    // Run, it also checks that the answer belongs to this request.
    uint32_t Create(ZORUDCommand command, const auto& request) {
        EXPECT_TRUE(Run(command, request)) << command;
        EXPECT_EQ(response_.cookie, cookie_);
        EXPECT_EQ(response_.acknowledgement, command | kZORUDAcknowledged);
        return response_.words[0];
    }
    // With a domain 0 and the completion queue 0 in ring 2.
    void CreateOwners() {
        ASSERT_EQ(Activate(), 0u);
        ASSERT_EQ(Create(ZORUD_CMD_CREATE_PD, 0u), 0u);
        ASSERT_EQ(
            Create(ZORUD_CMD_CREATE_CQ,
                   ZORUDCreateCQ{.directory = Ring(2), .numCQEs = 64, .numPages = kRingPages}),
            0u);
    }
    // A valid request for a connected queue pair in ring 3. The handles it doesn't name are 0, so
    // it belongs to domain 0 and completes in queue 0, both made by CreateOwners.
    ZORUDCreateQP QP() {
        return {.directory = Ring(3),
                .caps = {16, 16, 2, 2},
                .numPages = kRingPages,
                .numSendPages = kSendPages,
                .type = ZORUD_QP_RC};
    }
    // The mask tells which attributes count; the state is added to it here. The destination has
    // bits above the 24 of a queue pair number, and a later query expects 2, so the device has to
    // cut them off.
    bool Modify(uint32_t qp, ZORUDQPState state, uint32_t mask) {
        return Run(
            ZORUD_CMD_MODIFY_QP,
            ZORUDModifyQP{.qp = qp,
                          .mask = mask | ZORUD_QPM_STATE,
                          .attributes = {.state = state, .pathMTU = 5, .destination = 0x7000002}});
    }

    TestHost host_;
    ZORUDDevice* device_ = nullptr;
    ZORUDSharedState* shared_ = nullptr;
    ZORUDSharedRegion region_ = {};
    ZORUDResponse response_ = {};
    uint64_t cookie_ = 100;
};

TEST_F(ZORUD, ActivationChecksTheSharedRegion) {
    const struct {
        std::function<void()> change;
        bool accepted;
    } cases[] = {
        {[&] { region_.events.numPages = 1; }, false},
        {[&] { region_.completions.numPages = 0x40001; }, false},
        {[&] { region_.completions.numPages = 0x40000; }, true},
        {[&] { region_.events.directory += 8; }, false},
        {[&] { region_.commandSlot = UINT64_MAX - 0xFFF; }, false},
        {[&] { region_.responseSlot = uint64_t{1} << 45; }, false},
        {[&] { host_.group = "not a group"; }, false},
        {[&] { host_.group.reset(); }, false},
    };
    // Each row changes one thing in a good setup. The rows cover too few pages, one more than the
    // limit and the limit itself, a directory off its page boundary, slots at addresses that
    // memory doesn't reach, and a group that is malformed or absent.
    const ZORUDSharedRegion region = region_;
    const auto group = host_.group;
    for (int row = 0; const auto& [change, accepted] : cases) {
        SCOPED_TRACE(row++);
        region_ = region;
        host_.group = group;
        change();
        EXPECT_EQ(Activate(), accepted ? 0 : kZORUDError);
        EXPECT_EQ(host_.enabled, accepted);
        EXPECT_EQ(device_->backend != nullptr, accepted);
        // The read also resets the device, so that an accepted row doesn't stand in the way of the
        // next, and the host is off again.
        EXPECT_EQ(Get(ZORUD_REG_VERSION), 18u);
        EXPECT_FALSE(host_.enabled);
    }
    region_ = region;
    host_.group = group;
    EXPECT_EQ(Activate(), 0u);
    // Activation fills in the device's limits in the guest's own copy of the region.
    EXPECT_EQ(Peek<ZORUDSharedRegion>(kRegion).caps.maxWRs, 1024u);
    // A second activation is refused, yet the device stays active, as the query after it shows.
    Set(ZORUD_REG_CTL, ZORUD_CTL_ACTIVATE);
    EXPECT_EQ(Get(ZORUD_REG_ERR), kZORUDError);
    EXPECT_TRUE(Run(ZORUD_CMD_QUERY_PORT, 0));
    EXPECT_EQ(response_.words[0], 4u);
}

TEST_F(ZORUD, LinkUpRegistersEverythingAgain) {
    CreateOwners();
    for (uint32_t i = 0; i < 2; i++) {
        EXPECT_TRUE(
            Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.index = i, .gid = {1}, .gidType = 2}));
    }
    const auto linkUp = [&] {
        // Set by hand, as if the driver had taken the link down, so that only the way up is
        // tested.
        device_->state = ZORUDState::LinkDown;
        Set(ZORUD_REG_CTL, ZORUD_CTL_LINK_UP);
        return Get(ZORUD_REG_ERR);
    };
    host_.refusedGID = 1;
    // A single refused GID doesn't keep the link down. It only vanishes from the table that the
    // device reports, while the other stays.
    EXPECT_EQ(linkUp(), 0u);
    EXPECT_EQ(device_->state, ZORUDState::Active);
    EXPECT_EQ(shared_->gids[0], ZORUDGID{1});
    EXPECT_EQ(shared_->gids[1], ZORUDGID{});
    host_.acceptsPDs = false;
    // A refused domain is different, because the objects built on it would have nothing to stand
    // on.
    EXPECT_EQ(linkUp(), kZORUDError);
    host_.group.reset();
    EXPECT_EQ(linkUp(), kZORUDError);
    // After a failure the device is back where it was, with the host switched off, so that the
    // driver may try again.
    EXPECT_EQ(device_->state, ZORUDState::LinkDown);
    EXPECT_FALSE(host_.enabled);
}

TEST_F(ZORUD, InterruptsWaitForTheirMask) {
    ASSERT_EQ(Activate(), 0u);
    ZORUD_RaiseVector(device_, ZORUD_VECTOR_COMMAND);
    ZORUD_RaiseVector(device_, ZORUD_VECTOR_COMPLETION);
    // Both causes are kept while the mask blocks them, and the line stays down.
    EXPECT_EQ(LineCount(PCI_GetIntxRoute(device_->pci.function)), 0u);
    Set(ZORUD_REG_IMR, 0);
    EXPECT_EQ(LineCount(PCI_GetIntxRoute(device_->pci.function)), 1u);
    // Command is bit 0 and completion bit 2, which makes 5. The read clears the causes and lowers
    // the line.
    EXPECT_EQ(Get(ZORUD_REG_ICR), 5u);
    EXPECT_EQ(LineCount(PCI_GetIntxRoute(device_->pci.function)), 0u);
    EXPECT_EQ(Get(ZORUD_REG_ICR), 0u);

    // A masked vector doesn't take the line from another.
    Set(ZORUD_REG_IMR, ~1u);
    ZORUD_RaiseVector(device_, ZORUD_VECTOR_COMMAND);
    // Bit 0, whose cause is pending, is open before and after this write. The line must still be
    // up although bit 1 is now masked.
    Set(ZORUD_REG_IMR, 2);
    EXPECT_TRUE(LineIsUp());

    // With MSI there is one message for all vectors.
    Get(ZORUD_REG_ICR);
    // An MSI is a write to memory, which a PCI device may do only as bus master. The address and
    // the data are set before the last write turns MSI on.
    WriteConfig(PCI_REG_COMMAND, kPCICommandBusMaster);
    WriteConfig(0x88, 0xFEE00000);
    WriteConfig(0x90, 0x41);
    WriteConfig(0x84, 1 << 16);
    // Drops what came during the setup, so that the list below holds the new message alone.
    TakeVectors();
    ZORUD_RaiseVector(device_, ZORUD_VECTOR_COMPLETION);
    EXPECT_THAT(TakeVectors(), ElementsAre(0x41));
    // The cause is recorded with MSI as well, so the driver can tell what the one shared message
    // was for.
    EXPECT_EQ(Get(ZORUD_REG_ICR), 4u);
}

TEST_F(ZORUD, RefusesInvalidObjects) {
    CreateOwners();
    const ZORUDCreateMR memory = {
        .start = 0x5000, .length = 0x2000, .directory = Ring(4), .numPages = 2};
    // Starts from a request that is accepted and changes one field, so that a refusal can only be
    // due to that field.
    const auto mr = [&](auto change) {
        ZORUDCreateMR request = memory;
        change(&request);
        return Run(ZORUD_CMD_CREATE_MR, request);
    };
    EXPECT_TRUE(mr([](ZORUDCreateMR*) {}));
    EXPECT_FALSE(mr([](ZORUDCreateMR* request) { request->access = 0x10; }));
    EXPECT_FALSE(mr([](ZORUDCreateMR* request) { request->pd = 1; }));
    EXPECT_FALSE(mr([](ZORUDCreateMR* request) { request->kind = 3; }));
    EXPECT_FALSE(mr([](ZORUDCreateMR* request) { request->directory = 1; }));
    // A region for all of memory may be given local access but no remote access.
    EXPECT_FALSE(Run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.access = 3, .kind = ZORUD_MR_DMA}));
    // One page over the limit; the loop below shows that 128 are accepted.
    EXPECT_FALSE(Run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.kind = ZORUD_MR_FAST, .numPages = 129}));

    // The first region holds handle 0, so that three ranges of keys are left.
    for (uint32_t i = 1; i <= 4; i++) {
        EXPECT_EQ(Run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.kind = ZORUD_MR_FAST, .numPages = 128}),
                  i < 4);
    }
    // A fast region takes a whole range of keys. Only the handle at its start, here 256, destroys
    // it, and only once.
    EXPECT_FALSE(Run(ZORUD_CMD_DESTROY_MR, 257));
    EXPECT_TRUE(Run(ZORUD_CMD_DESTROY_MR, 256));
    EXPECT_FALSE(Run(ZORUD_CMD_DESTROY_MR, 256));

    const auto qp = [&](auto change) {
        ZORUDCreateQP request = QP();
        change(&request);
        return Run(ZORUD_CMD_CREATE_QP, request);
    };
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->type = 3; }));
    // One page is for the indices, so the send pages can't take all eight, let alone nine.
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->numSendPages = kRingPages; }));
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->numSendPages = kRingPages + 1; }));
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->caps.maxSendSGEs = 17; }));
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->sendCQ = 9; }));
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->usesSRQ = 1; }));
    // The one for management gets the fixed number 1, so there can't be a second.
    EXPECT_TRUE(qp([](ZORUDCreateQP* request) { request->type = ZORUD_QP_GSI; }));
    EXPECT_EQ(response_.words[0], 1u);
    EXPECT_FALSE(qp([](ZORUDCreateQP* request) { request->type = ZORUD_QP_GSI; }));

    EXPECT_FALSE(Run(ZORUD_CMD_DESTROY_CQ, 0));  // the queue pair uses it
    EXPECT_TRUE(Run(ZORUD_CMD_DESTROY_QP, 1));
    EXPECT_TRUE(Run(ZORUD_CMD_DESTROY_CQ, 0));
    // No command here has made user context 0, and the guest can't destroy it.
    EXPECT_FALSE(Run(ZORUD_CMD_DESTROY_UC, 0));
    EXPECT_FALSE(Run(ZORUD_CMD_RESIZE_CQ, 0));
    // 21 is one past the last command.
    EXPECT_FALSE(Run(static_cast<ZORUDCommand>(21), 0));
    EXPECT_FALSE(Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.gidType = 3}));
    EXPECT_FALSE(Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.index = 6, .gidType = 2}));
    // 5 is the last index of the GID table; the row above has tried 6.
    EXPECT_TRUE(Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.index = 5, .gidType = 2}));
}

TEST_F(ZORUD, SharedQueuesOutliveTheirUsers) {
    CreateOwners();
    ZORUDCreateSRQ srq = {.directory = Ring(5), .numPages = 6, .attributes = {16, 2}};
    // One page fewer than the request that is accepted below.
    EXPECT_FALSE(Run(ZORUD_CMD_CREATE_SRQ, srq));
    srq.numPages = 7;
    ASSERT_EQ(Create(ZORUD_CMD_CREATE_SRQ, srq), 0u);
    ZORUDCreateQP qp = QP();
    qp.usesSRQ = 1;
    // Numbers 0 and 1 belong to InfiniBand's management queue pairs, so the first ordinary one
    // gets 2.
    ASSERT_EQ(Create(ZORUD_CMD_CREATE_QP, qp), 2u);
    // A queue pair still takes its receives from it.
    EXPECT_FALSE(Run(ZORUD_CMD_DESTROY_SRQ, 0));
    // The limit may equal the 16 entries of the queue but not exceed them.
    ZORUDModifySRQ modify = {.mask = ZORUD_SRQ_LIMIT, .attributes = {.limit = 17}};
    EXPECT_FALSE(Run(ZORUD_CMD_MODIFY_SRQ, modify));
    modify.attributes.limit = 16;
    EXPECT_TRUE(Run(ZORUD_CMD_MODIFY_SRQ, modify));
    EXPECT_TRUE(Run(ZORUD_CMD_QUERY_SRQ, 0));
    EXPECT_EQ(response_.words[2], 16u);
    // The domain takes its queue pair and the shared queue with it. The completion queue belongs
    // to no domain and stays, and without the queue pair it can now be destroyed.
    EXPECT_TRUE(Run(ZORUD_CMD_DESTROY_PD, 0));
    EXPECT_FALSE(Run(ZORUD_CMD_QUERY_SRQ, 0));
    EXPECT_TRUE(Run(ZORUD_CMD_DESTROY_CQ, 0));
}

TEST_F(ZORUD, QueuePairsChangeStateAndFlush) {
    CreateOwners();
    const uint32_t qp = Create(ZORUD_CMD_CREATE_QP, QP());
    ASSERT_EQ(qp, 2u);
    EXPECT_TRUE(Modify(qp, ZORUD_QPS_RESET, 0));
    EXPECT_EQ(response_.acknowledgement, 0u);
    // The way to RTR leads through INIT, even with all the attributes given.
    EXPECT_FALSE(Modify(qp, ZORUD_QPS_RTR, 0x129180));
    EXPECT_EQ(response_.error, 0xFF);
    EXPECT_TRUE(Modify(qp, ZORUD_QPS_INIT, 0x38));
    // Lacks the bit 0x100000 of the mask that works in the next line. The refusal must leave the
    // state at INIT, or that line would fail.
    EXPECT_FALSE(Modify(qp, ZORUD_QPS_RTR, 0x29180));
    EXPECT_TRUE(Modify(qp, ZORUD_QPS_RTR, 0x129180));
    EXPECT_TRUE(Modify(qp, ZORUD_QPS_RTS, 0x12E00));
    EXPECT_TRUE(Run(ZORUD_CMD_QUERY_QP, qp));
    EXPECT_EQ(response_.words[0], ZORUD_QPS_RTS);
    EXPECT_EQ(response_.words[7], 2u);

    // Three requests to send and one to receive, then indices that lie beyond the ring.
    Poke(RingPage(3, 0), ZORUDRingIndices{3, 0});
    // The receive ring has its indices 8 bytes behind those of the send ring, with the tail before
    // the head in both.
    Poke(RingPage(3, 0) + 8, ZORUDRingIndices{1, 0});
    Poke(RingPage(3, 1), ZORUDSendWR{.id = 77, .opcode = ZORUD_WR_READ});
    // The error state ends all that is queued: three sends and one receive make four completions
    // with status 5.
    EXPECT_TRUE(Modify(qp, ZORUD_QPS_ERR, 0));
    EXPECT_THAT(host_.statuses, ElementsAre(5, 5, 5, 5));
    const auto completion = Peek<ZORUDCompletion>(RingPage(2, 1));
    // The first entry is for the first request, with its id and with the read translated into the
    // opcode for completions.
    EXPECT_EQ(completion.id, 77u);
    EXPECT_EQ(completion.opcode, 2u);
    EXPECT_EQ(Peek<ZORUDRingIndices>(RingPage(2, 0) + 8).tail, 4u);
    // The head has caught up with the tail, so the driver sees that its requests are used up.
    EXPECT_EQ(Peek<ZORUDRingIndices>(RingPage(3, 0)).head, 3u);

    host_.statuses.clear();
    // The indices of a ring with 16 entries run from 0 to 31, so 32 is invalid. The device must
    // not take it for 29 new requests.
    Poke(RingPage(3, 0), ZORUDRingIndices{32, 3});
    ZORUD_WriteDoorbell(device_, ZORUD_DOORBELL_QP, ZORUD_DOORBELL_SEND | qp);
    EXPECT_THAT(host_.statuses, IsEmpty());
}

TEST_F(ZORUD, RegionsEndWhereTheyEnd) {
    CreateOwners();
    // Starts in the middle of a page and so lies across two: bytes 0x800 to 0xFFF of the first and
    // 0 to 0x7FF of the second. It ends at 0x6800.
    ASSERT_TRUE(
        Run(ZORUD_CMD_CREATE_MR,
            ZORUDCreateMR{.start = 0x5800, .length = 0x1000, .directory = Ring(4), .numPages = 2}));
    VRDMAMR* const mr = device_->backend->mrs.Find(response_.words[0]);
    const VRDMAPD* const pd = device_->backend->pds.Find(0);
    // One byte more than the region holds, for the row that goes just past its end.
    uint8_t bytes[0x1001];
    memset(bytes, 0x5A, sizeof bytes);
    const struct {
        uint64_t address;
        size_t length;
        ZORUDStatus status;
    } cases[] = {
        {0x5800, 0x1000, ZORUD_STATUS_OK},
        {0x6800, 0, ZORUD_STATUS_OK},
        {0x5800, 0x1001, ZORUD_STATUS_BAD_RESPONSE},
        {0x6800, 1, ZORUD_STATUS_BAD_RESPONSE},
        {0x57FF, 1, ZORUD_STATUS_BAD_RESPONSE},
        {UINT64_MAX, 2, ZORUD_STATUS_BAD_RESPONSE},
        {UINT64_MAX - 0xFFF, 0x1000, ZORUD_STATUS_BAD_RESPONSE},
    };
    // An access that ends exactly at 0x6800 is valid, even an empty one that starts there. In the
    // last two rows the end wraps round to 1 and to 0, so a mere comparison of the sum with the
    // region's end would let them through.
    for (const auto& [address, length, status] : cases) {
        EXPECT_EQ(ZORUD_MRAccess(device_, mr, pd, address, {bytes, length}, ZORUDCopy::ToGuest),
                  status)
            << std::hex << address;
    }
    // Two bytes across each border, lowest first: before the region 00, at its start 5A. In the
    // next line it is the reverse, so the refused rows have written nothing outside.
    EXPECT_EQ(Peek<uint16_t>(RingPage(4, 0) + 0x7FF), 0x5A00);
    EXPECT_EQ(Peek<uint16_t>(RingPage(4, 1) + 0x7FF), 0x5A);
    // The address is right but the domain isn't the region's own.
    EXPECT_EQ(ZORUD_MRAccess(device_, mr, nullptr, 0x5800, {bytes, 1}, ZORUDCopy::FromGuest),
              ZORUD_STATUS_BIND_ERROR);
}

TEST_F(ZORUD, DatagramsReachTheQueuePairWithTheirKey) {
    constexpr uint64_t kSource = 0x108800, kTarget = 0x10A800;
    CreateOwners();
    // The GID to which the datagrams below go; the device must own it to receive them.
    ASSERT_TRUE(Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.gid = {1, 2, 3}, .gidType = 2}));
    // With this key the entries of a request give guest physical addresses, so the buffers need no
    // page tables.
    const uint32_t key =
        Create(ZORUD_CMD_CREATE_MR,
               ZORUDCreateMR{.access = ZORUD_ACCESS_LOCAL_WRITE, .kind = ZORUD_MR_DMA});
    uint32_t qps[2];
    for (int i = 0; i < 2; i++) {
        ZORUDCreateQP request = QP();
        request.type = ZORUD_QP_UD;
        request.directory = Ring(3 + i);
        // They get the numbers 2 and 3 and share the completion queue 0.
        qps[i] = Create(ZORUD_CMD_CREATE_QP, request);
        EXPECT_TRUE(Modify(qps[i], ZORUD_QPS_INIT, 0x70));
        // A datagram queue pair has no fixed partner, so it becomes ready without any path in the
        // mask.
        EXPECT_TRUE(Modify(qps[i], ZORUD_QPS_RTR, 0));
        EXPECT_TRUE(Modify(qps[i], ZORUD_QPS_RTS, 0x10000));
    }
    uint32_t tail = 0;
    // Posts one request on the first queue pair, rings, and delivers what came out. The lists are
    // cleared in between, so that the checks see the results of this call alone.
    const auto send = [&](uint32_t qkey, uint32_t length) {
        const uint64_t slot = RingPage(3, 1) + tail * 128;
        Poke(slot, ZORUDSendWR{.id = 5,
                               .numSGEs = 1,
                               .opcode = ZORUD_WR_SEND_IMMEDIATE,
                               .flags = ZORUD_SEND_SIGNALED,
                               .immediateOrKey = 0x12345678,
                               .remoteQP = qps[1],
                               .remoteQKey = qkey,
                               .gid = {1, 2, 3}});
        Poke(slot + sizeof(ZORUDSendWR), ZORUDSGE{kSource, length, key});
        // Writes only the four bytes of the tail; the head behind it belongs to the device.
        Poke(RingPage(3, 0), ++tail);
        host_.statuses.clear();
        host_.sent.clear();
        ZORUD_WriteDoorbell(device_, ZORUD_DOORBELL_QP, ZORUD_DOORBELL_SEND | qps[0]);
        for (const auto& message : host_.sent) {
            ZORUD_ReceiveMessage(device_, message);  // both ends are on this machine
        }
    };
    // Entries in the receive ring take 64 bytes here, the 16 of the header and then the place for
    // the data. The index is raised last.
    const auto receive = [&](uint32_t slot, uint32_t length) {
        Poke(RingPage(4, 1 + kSendPages) + slot * 64, ZORUDRecvWR{.id = 6, .numSGEs = 1});
        Poke(RingPage(4, 1 + kSendPages) + slot * 64 + 16, ZORUDSGE{kTarget, length, key});
        Poke(RingPage(4, 0) + 8, slot + 1);
    };
    Poke(kSource, uint64_t{0x1122334455667788});
    send(0, 8);  // nobody waits for it
    // Datagrams may get lost, so the sender succeeds although no receive was posted.
    EXPECT_THAT(host_.statuses, ElementsAre(0));
    receive(0, 100);
    // The key 9 isn't the receiver's, which is 0. The datagram is dropped without using up the
    // receive, which the next one then takes.
    send(9, 8);
    EXPECT_THAT(host_.statuses, ElementsAre(0));
    send(0, 8);
    EXPECT_THAT(host_.statuses, ElementsAre(0, 0));
    // The first 40 bytes of the buffer are kept for the global routing header, as InfiniBand has
    // it for datagrams.
    EXPECT_EQ(Peek<uint64_t>(kTarget + 40), 0x1122334455667788u);
    // The fourth entry: three sends have completed before this receive.
    const auto completion = Peek<ZORUDCompletion>(RingPage(2, 1) + 3 * sizeof(ZORUDCompletion));
    // The 40 bytes of the header and the 8 of data.
    EXPECT_EQ(completion.length, 48u);
    EXPECT_EQ(completion.immediateOrKey, 0x12345678u);
    EXPECT_EQ(completion.sourceQP, qps[0]);

    // Cut before the end of its headers.
    receive(1, 47);
    host_.statuses.clear();
    // The message has 76 bytes before its data. Each shorter piece must be dropped without
    // completing the receive that waits, since the next send still needs it.
    for (size_t length = 0; length < 76; length++) {
        ZORUD_ReceiveDatagram(
            device_, std::vector<uint8_t>(host_.sent[0].begin(), host_.sent[0].begin() + length));
    }
    EXPECT_THAT(host_.statuses, IsEmpty());
    send(0, 8);  // one byte more than there is room for
    // The sender knows nothing of the trouble and succeeds. The receiver gets a length error and
    // goes into the error state, because 48 bytes don't fit into 47.
    EXPECT_THAT(host_.statuses, ElementsAre(0, 1));
    EXPECT_EQ(device_->backend->qps.Find(qps[1])->attributes.state, ZORUD_QPS_ERR);
    send(0, 5000);  // stays in the queue
    EXPECT_THAT(host_.statuses, IsEmpty());
    EXPECT_TRUE(Modify(qps[0], ZORUD_QPS_ERR, 0));
    // A single flushed request: the one with 5000 bytes that was too long to be sent.
    EXPECT_THAT(host_.statuses, ElementsAre(5));
}

TEST_F(ZORUD, ConfigurationSpacePlacesTheWindows) {
    constexpr uint32_t kRegisters = 0xF0002000, kDoorbells = 0xF0100000;
    // Writing all ones shows which bits the guest can change. A BAR answers with its size:
    // 0xFFFFE000 means 8 KB, and 0xFFF00004 means 1 MB in a 64-bit BAR.
    const std::pair<uint32_t, uint32_t> afterAllOnes[] = {
        {0x00, 0x0820C9B1}, {0x04, 0x00100006}, {0x08, 0x02070001}, {0x0C, 0x0080F000},
        {0x10, 0xFFFFE000}, {0x14, 0xFFFFE000}, {0x18, 0xFFF00004}, {0x2C, 0x0820C9B1},
        {0x3C, 0xFF0601FF}, {0x40, 0xC8034801}, {0x9C, 0xC0020011}, {0xA0, 0},
        {0xA4, 0x1000},     {0xA8, 0}};
    for (const auto& [offset, value] : afterAllOnes) {
        WriteConfig(offset, UINT32_MAX);
        EXPECT_EQ(ReadConfig(offset), value) << std::hex << offset;
    }
    // The writes above have also set the enable bit of MSI-X.
    EXPECT_EQ(shared_->intrMode, ZORUD_INTR_MSIX);
    WriteConfig(PCI_REG_BAR0, 0xF0000000);
    WriteConfig(PCI_REG_BAR1, kRegisters);
    WriteConfig(PCI_REG_BAR2, kDoorbells);
    // The upper half of the 64-bit address in BAR2.
    WriteConfig(PCI_REG_BAR3, 0);
    device_->mac = {2, 3, 4, 5, 6, 7};
    // The bytes 2, 3, 4, 5 with the first one lowest; the last two are in the next register.
    EXPECT_EQ(Read(kRegisters + ZORUD_REG_MAC_LOW, 4), 0x05040302u);
    EXPECT_EQ(Read(kRegisters + ZORUD_REG_MAC_HIGH, 4), 0x0706u);
    // The registers answer only to accesses of four bytes.
    EXPECT_EQ(Read(kRegisters + ZORUD_REG_MAC_HIGH, 2), 0u);

    CreateOwners();
    // The doorbells repeat in each page of the window. In page 3, offset 4 is still the one for
    // completion queues, and the low bits of the value name queue 0.
    Write(kDoorbells + 0x3004, 4, ZORUD_DOORBELL_SOLICITED);
    EXPECT_EQ(device_->backend->cqs.Find(0)->armed, ZORUD_ARM_SOLICITED);
    // Clears the low half, which is the command register, so the device no longer answers in
    // memory. It has to give up its active state as well.
    WriteConfig(PCI_REG_COMMAND, 0xFFFF0000);
    EXPECT_EQ(device_->state, ZORUDState::Inactive);
}

// A host with the real transport in place of the recorded one. It is in the same group as
// TestHost, since machines find each other only within a group.
struct LinkedHost : ZORUDLinkedHost {
    std::optional<std::string> GetUUID() override { return TestHost().group; }
    SSL_CTX* NewContext() override { return authority.Context("a"); }
    std::optional<std::array<uint8_t, 16>> GetAddress() override {
        return std::array<uint8_t, 16>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127, 0, 0, 1};
    }
    TestAuthority authority;
};

TEST_F(ZORUD, DiscoveryTravelsInTheGuestsNetwork) {
    SSL_Init(nullptr, nullptr, nullptr);
    LinkedHost host;
    host.authority.Sign("a", "/CN=a", "");
    // Replaces the device from SetUp, whose host has no transport.
    Create(&host);
    Connect(true);
    ASSERT_EQ(Activate(), 0u);
    ASSERT_TRUE(Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.gid = {1}, .gidType = 2}));

    std::vector<Frame> frames;
    const ZORUDGID gids[] = {{2}};
    // The second machine is only its half of the discovery. Nothing listens on its port, as no
    // link is opened here.
    const auto other = ZORUDDiscovery::Create(
        *UUID_ParseSpaced(*host.GetUUID()),
        {.mac = kTestPeerMAC,
         .endpoint = {.port = 4000},
         .gidTypes = ZORUD_GID_ROUTABLE,
         .gids = gids},
        [&](std::span<const uint8_t> frame) { frames.emplace_back(frame.begin(), frame.end()); });
    other->Request({.remoteGID = {1}, .localGID = {2}, .remoteMAC = kTestGuestMAC});
    // An unrelated frame in front must not keep the device from the request behind it.
    frames.insert(frames.begin(), Frame(100, 1));  // somebody else's
    Deliver(frames);
    EXPECT_TRUE(wire.waiting.empty());
    const std::vector<Frame> answers = TakeSent();
    // One answer, to the request; the other frame gets none.
    ASSERT_EQ(answers.size(), 1u);
    EXPECT_TRUE(other->Receive(answers[0]));
    ASSERT_EQ(other->Peers().size(), 1u);
    // The answer carries the thumbprint of the certificate, by which the other side can check the
    // link that it opens later.
    EXPECT_EQ(other->Peers()[0].fingerprint, host.authority.Thumbprint("a", "sha1"));
    // The request itself has told the device of the other machine, so both now know each other.
    EXPECT_EQ(host.transport->Peers().size(), 1u);
    Get(ZORUD_REG_VERSION);
    // The device still refers to host, which ends with this function, so it has to be replaced
    // first.
    Create(&host_);
}

TEST_F(ZORUD, CheckpointsRestoreObjectsUnderTheirHandles) {
    CreateOwners();
    ZORUDCreateQP request = QP();
    const uint32_t connected = Create(ZORUD_CMD_CREATE_QP, request);
    request.type = ZORUD_QP_UD;
    request.directory = Ring(4);
    const uint32_t datagrams = Create(ZORUD_CMD_CREATE_QP, request);
    Create(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.kind = ZORUD_MR_FAST, .numPages = 3});
    Create(ZORUD_CMD_CREATE_SRQ,
           ZORUDCreateSRQ{.directory = Ring(5), .numPages = 7, .attributes = {16, 2}});
    EXPECT_TRUE(Modify(connected, ZORUD_QPS_INIT, 0x38));
    EXPECT_TRUE(Modify(datagrams, ZORUD_QPS_INIT, 0x70));
    // A request that the device hasn't yet taken. It shows below whether the restored queue pair
    // is flushed.
    Poke(RingPage(3, 0), ZORUDRingIndices{1, 0});
    // Set by hand, since values that differ from the defaults prove that the fields are really
    // saved.
    device_->backend->srqs.Find(0)->stagingIndex = 5;
    device_->backend->qps.Find(connected)->connection.isEstablished = true;
    host_.peers = {{.key = {.vlan = 7}}, {.key = {.vlan = 8}}};

    TestCheckpoint checkpoint;
    // Takes a copy, so that the same checkpoint can be restored several times. The reset makes
    // sure that nothing is left over from before.
    const auto restore = [&](TestCheckpoint saved) {
        Get(ZORUD_REG_VERSION);
        return saved.Restore(kGroup) == CHECKPOINT_DONE;
    };
    ASSERT_EQ(checkpoint.Save(kGroup), CHECKPOINT_DONE);
    // Only a machine that moves keeps its connections to others, and looks for them.
    for (const int type : {MIGRATION_NONE, MIGRATION_SKELP}) {
        SCOPED_TRACE(type);
        const bool moves = type == MIGRATION_SKELP;
        migrationType = type;
        host_.numPDs = 0;
        host_.statuses.clear();
        host_.connected.clear();
        // The peers can't be reached at first, so the device has to try again by timer.
        host_.path = ZORUDPath::Pending;
        ASSERT_TRUE(restore(checkpoint));
        const ZORUDBackend& backend = *device_->backend;
        EXPECT_EQ(backend.userContexts.Count(), 1u);
        // The other end of a connection has gone on without a machine that merely returns to an
        // old state, so its connection fails. A datagram queue pair has no such partner and keeps
        // its state in both cases.
        EXPECT_EQ(backend.qps.Find(connected)->attributes.state,
                  moves ? ZORUD_QPS_INIT : ZORUD_QPS_ERR);
        EXPECT_EQ(backend.qps.Find(datagrams)->attributes.state, ZORUD_QPS_INIT);
        // The fast region is found by the last key of its range too, not just by its handle.
        EXPECT_EQ(backend.mrs.Find(255)->handle, 0u);
        ASSERT_NE(backend.srqs.Find(0), nullptr);
        EXPECT_EQ(backend.srqs.Find(0)->stagingIndex, 5u);
        EXPECT_TRUE(backend.qps.Find(connected)->connection.isEstablished);
        // Restoring only rebuilds the device's own objects. The host hears of them in the
        // synchronization that follows, where the domain is registered and the waiting request
        // flushed.
        EXPECT_EQ(host_.numPDs, 0);
        EXPECT_EQ(checkpoint.Sync(kGroup, CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
        EXPECT_EQ(host_.numPDs, 1);
        EXPECT_EQ(host_.statuses.size(), moves ? 0u : 1u);
        EXPECT_EQ(host_.connected.size(), moves ? 2u : 0u);
    }
    // The peers of the last round, the one that moves.
    EXPECT_THAT(host_.connected, ElementsAre(7, 8));
    // Still Pending, so the attempt sets a new timer. In the next run the path is Ready, and after
    // that no timer is left.
    EXPECT_THAT(RunTimers(), ElementsAre(2'000'000));
    host_.path = ZORUDPath::Ready;
    EXPECT_THAT(RunTimers(), ElementsAre(2'000'000));
    EXPECT_THAT(RunTimers(), IsEmpty());
    EXPECT_TRUE(Run(ZORUD_CMD_QUERY_QP, datagrams));
    migrationType = MIGRATION_NONE;

    // One field of a good checkpoint at a time gets a value that can't be right. The low 16 bits
    // of 0x10008 are the valid count 8, so a check after a cast to 16 bits would miss it.
    const std::pair<const char*, uint32_t> damages[] = {
        {"PD.ucHandle", 7},         {"CQ.numPages", 1},          {"MR.flags", 9},
        {"QP.handle", 0x1000},      {"QP.sq.numPages", 8},       {"QP.totalPages", 0x10008},
        {"QP.caps.maxSendSge", 17}, {"SRQ.attr.maxSge", 1 << 30}};
    for (const auto& [name, value] : damages) {
        TestCheckpoint damaged = checkpoint;
        damaged.Set({name, 0}, value);
        EXPECT_FALSE(restore(damaged)) << name;
        // A refused checkpoint must not leave objects half restored.
        EXPECT_EQ(device_->backend, nullptr);
    }
    // The count is checked before memory is taken for so many peers. This is the last use of the
    // checkpoint, so it needs no copy.
    checkpoint.Set({"TCP.peer.peerCount"}, uint32_t{1} << 30);
    EXPECT_FALSE(restore(checkpoint));
}

// The guest does whatever it likes. It often has queue pairs that are connected to each other;
// their messages come changed, and checkpoints happen in between.
TEST_F(ZORUD, SurvivesHostileGuests) {
    constexpr uint32_t kQPs = 4;  // from handle 2 on, in pairs; their rings from 3 on
    std::mt19937 random(1);
    // Favours small numbers, which are often valid handles, counts or indices, but now and then
    // gives any 32 bits.
    const auto value = [&] {
        const uint32_t masks[] = {0, 1, 3, 0xF, 0xFF, 0xFFF, UINT32_MAX};
        return static_cast<uint32_t>(random()) & masks[random() % std::size(masks)];
    };
    // The answer is ignored, since a refusal is as welcome as a success.
    const auto run = [&](ZORUDCommand command, auto request) {
        request.header.command = command;
        Poke(kCommandSlot, request);
        Set(ZORUD_REG_REQUEST, 0);
    };
    const auto connect = [&] {
        const uint32_t masks[] = {1, 0x39, 0x129181, 0x12E01};  // to RESET, INIT, RTR and RTS
        // All four queue pairs take one step before any takes the next. Flipping the lowest bit of
        // the number pairs 2 with 3 and 4 with 5.
        for (uint32_t i = 0; i < kQPs * std::size(masks); i++) {
            const uint32_t state = i / kQPs;
            run(ZORUD_CMD_MODIFY_QP, ZORUDModifyQP{.qp = 2 + i % kQPs,
                                                   .mask = masks[state],
                                                   .attributes = {.state = state,
                                                                  .pathMTU = 1,
                                                                  .destination = (2 + i % kQPs) ^ 1,
                                                                  .access = 6,
                                                                  .maxReads = 2,
                                                                  .maxResponderReads = 2,
                                                                  .address = {.gid = {1}}}});
        }
    };
    // A fresh start, for when the damage has gone so far that little works any more. The page
    // tables are written again, because damage may have changed them.
    const auto begin = [&] {
        Get(ZORUD_REG_VERSION);
        LayOutRings();
        CreateOwners();
        run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.gid = {1}, .gidType = 2});
        run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.access = 1, .kind = ZORUD_MR_DMA});
        // The second region, with key 1, to which the remote requests below refer. It covers
        // 0x1000 to 0x2FFF.
        run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.start = 0x1000,
                                               .length = 0x2000,
                                               .directory = Ring(7),
                                               .access = 7,
                                               .numPages = 2});
        for (uint32_t i = 0; i < kQPs; i++) {
            ZORUDCreateQP qp = QP();
            qp.directory = Ring(3 + i);
            run(ZORUD_CMD_CREATE_QP, qp);
        }
        connect();
    };
    // Posts one send and one receive on the same queue pair, mostly valid ones.
    const auto post = [&] {
        const uint32_t qp = random() % kQPs;
        for (const bool sends : {true, false}) {
            const uint64_t indices = RingPage(3 + qp, 0) + (sends ? 0 : sizeof(ZORUDRingIndices));
            const auto tail = Peek<uint32_t>(indices);
            const uint64_t place = sends ? RingPage(3 + qp, 1) + tail % 16 * 128
                                         : RingPage(3 + qp, 1 + kSendPages) + tail % 16 * 64;
            // The address is at most 0x1FFF and the length below at most 0xFFF, so the access ends
            // inside the region.
            ZORUDRemoteWR wr = {.address = 0x1000 + value() % 0x1000, .key = 1};
            // One time in sixteen it claims a second entry, for which whatever lies in the ring is
            // taken. The opcode, too, is now and then beyond the usual five.
            const ZORUDSendWR common = {.numSGEs = 1u + (random() % 16 == 0),
                                        .opcode = value() % (random() % 16 == 0 ? 12 : 5),
                                        .flags = value() % 8,
                                        .immediateOrKey = value()};
            memcpy(wr.common, &common, sizeof wr.common);
            Poke(place, wr);
            // Has to come after the request, because in a receive slot it overwrites part of it.
            Poke(place + (sends ? sizeof(ZORUDSendWR) : sizeof(ZORUDRecvWR)),
                 ZORUDSGE{0x108000 + value() % 0x1000, 1 + value() % 0xFFF, random() % 16 == 0});
            // Counts to 32 for 16 entries, so that a full ring and an empty one have different
            // indices.
            Poke(indices, (tail + 1) % 32);
        }
        ZORUD_WriteDoorbell(device_, ZORUD_DOORBELL_QP, ZORUD_DOORBELL_SEND | (2 + qp));
    };
    const auto deliver = [&] {
        // The list is taken out first, because receiving a message can send another, which would
        // grow the list during the loop.
        for (std::vector<uint8_t>& message : std::exchange(host_.sent, {})) {
            if (random() % 32 == 0) {
                message[random() % message.size()] = static_cast<uint8_t>(value());
                message.resize(message.size() - random() % 8);
            }
            ZORUD_ReceiveMessage(device_, message);
        }
    };
    const auto command = [&] {
        std::array<uint32_t, kZORUDRequestSize / 4> request;
        std::generate(request.begin(), request.end(), value);
        // The third word, after the cookie of eight bytes. 21 is the one that doesn't exist.
        request[2] = random() % 22;
        const uint64_t ring = Ring(random() % 8);  // the directory of most requests
        // With random bytes as the directory nearly every request would fail early; a real one
        // lets the other fields be tried.
        memcpy(&request[request[2] == ZORUD_CMD_CREATE_MR ? 8 : 4], &ring, sizeof ring);
        Poke(kCommandSlot, request);
        Set(ZORUD_REG_REQUEST, 0);
        ZORUD_WriteDoorbell(device_, random() % 2 * 4, value() << 29 | random() % 8);
    };
    const auto damage = [&] {
        // One of the four indices in the first page of a ring.
        Poke(RingPage(random() % 8, 0) + random() % 4 * 4, value());
        if (random() % 32 == 0) {
            // Points a page of the ring anywhere. The value is widened before the shift, so that
            // its upper bits are kept.
            Poke(Ring(random() % 8) + 0x1000 + random() % 4 * 8, uint64_t{value()} << 12);
            Set(random() % 12 * 4, value());
        }
    };
    // Whatever the guest has done, the device must be able to stop, and its own checkpoint must
    // pass the checks that refuse damaged ones.
    const auto checkpoint = [&] {
        TestCheckpoint saved;
        EXPECT_EQ(saved.Sync(kGroup, CHECKPOINT_MODE_STUNNING), CHECKPOINT_DONE);
        // Half of the time the machine goes on after the stop, which has to work as well as a
        // restore.
        if (random() % 2 == 0) {
            EXPECT_EQ(saved.Sync(kGroup, CHECKPOINT_MODE_CONTINUE_SYNC), CHECKPOINT_DONE);
            return;
        }
        migrationType = random() % 2 == 0 ? MIGRATION_NONE : MIGRATION_SKELP;
        EXPECT_EQ(saved.Save(kGroup), CHECKPOINT_DONE);
        EXPECT_EQ(saved.Restore(kGroup), CHECKPOINT_DONE);
        EXPECT_EQ(saved.Sync(kGroup, CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
        migrationType = MIGRATION_NONE;
    };
    const std::pair<int, std::function<void()>> steps[] = {
        // of a hundred
        {35, post},  {30, deliver},   {20, connect}, {8, command},
        {5, damage}, {1, checkpoint}, {1, begin}};
    begin();
    for (int i = 0; i < 20000; i++) {
        // Walks down the shares. With 70, post takes off 35 and deliver 30, and the remaining 5 is
        // below the 20 of connect. After that the chance is negative, so no second step runs.
        int chance = random() % 100;
        for (const auto& [share, step] : steps) {
            if (chance >= 0 && chance < share) {
                step();
            }
            chance -= share;
        }
    }
    // The statuses are kept over the whole run. Without this, a run in which every request failed
    // at once would pass.
    EXPECT_GT(std::ranges::count(host_.statuses, 0u), 100);  // enough of it has worked
}

}  // namespace

// Takes the place of the program's own function, so that a test decides what kind of move the
// device sees.
int Migrate_GetMigrationType() { return migrationType; }
