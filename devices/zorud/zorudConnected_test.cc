// Connected queue pairs of two adapters, whose messages wait until the test delivers them.
#include <gmock/gmock.h>

#include <random>

#include "devices/zorud/zorudInt.h"
#include "devices/zorud/zorudMessage.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/testing/fakeGuest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Each adapter gets 0x80000 bytes of guest memory, which Ring() divides into steps of 0x10000: 0
// is the completion queue, 1 the queue pair, 2 the remote region, 3 is left for single tests and 4
// is the data buffer. Adapter 1 thus starts at 0x180000.
constexpr uint64_t kMemory = 0x100000;  // kMemorySize for each adapter
constexpr uint64_t kMemorySize = 0x80000;
constexpr uint64_t kRingSize = 0x10000;
// The eight pages of a queue pair are one page of producer indexes, three pages of send slots and
// then the receive slots, which therefore begin at page 1 + kSendPages = 4.
constexpr uint32_t kRingPages = 8, kSendPages = 3;
// It lies 0x800 into a page on purpose, so the 0x4000 bytes of the region touch five pages and an
// address has to be translated with its offset.
constexpr uint64_t kRegionStart = 0x7000800;  // in the address space of the driver
constexpr uint32_t kRegionLength = 0x4000;
constexpr uint32_t kRemote = ZORUD_ACCESS_REMOTE_WRITE | ZORUD_ACCESS_REMOTE_READ;

constexpr ZORUDDeviceCaps kCaps = {.maxMRSize = uint64_t{1} << 40,
                                   .maxQPs = 64,
                                   .maxCQs = 64,
                                   .maxCQEs = 1024,
                                   .maxMRs = 2048,
                                   .maxPDs = 64,
                                   .maxUserContexts = 16,
                                   .gidTypes = 2};

// The type of the argument decides how many bytes are written: a page address must be passed as
// uint64_t to fill its 8-byte entry, while a producer index is a uint32_t and fills 4.
template <typename Value>
void Poke(uint64_t address, const Value& value) {
    PhysMem_Write(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
}
std::vector<uint8_t> Bytes(uint64_t address, size_t length) {
    std::vector<uint8_t> bytes(length);
    PhysMem_Read(address, bytes.data(), length, 0, PHYSMEM_REQUESTER_CPU);
    return bytes;
}

// Plays both sides around one device. As the driver it fills rings in guest memory and writes
// doorbells; as the ZORUDHost it records completions and events and keeps outgoing messages in a
// queue, from which Deliver() hands them to the peer.
struct Adapter : ZORUDHost {
    explicit Adapter(uint8_t adapterNumber)
        : number(adapterNumber),
          device("Ethernet" + std::to_string(number), 18, kCaps, &shared, this) {
        shared.activeMTU = 4096;
        shared.gids[0] = {number, 1};
        // Builds a two-level page directory for each ring: the page at Ring(ring) points to a
        // table at + 0x1000, whose eight entries point to the pages from + 0x2000 on. The data
        // pages are contiguous, so tests can read across them with a single address.
        for (int ring = 0; ring < 4; ring++) {
            Poke(Ring(ring), Ring(ring) + 0x1000);
            for (uint64_t page = 0; page < kRingPages; page++) {
                Poke(Ring(ring) + 0x1000 + 8 * page, RingPage(ring, page));
            }
        }
        // The backend has to run first, because the protection domain below takes user context 0
        // from it.
        EXPECT_TRUE(ZORUD_StartBackend(&device));
        device.state = ZORUDState::Active;
        pd = ZORUD_PDCreate(&device, device.backend->userContexts.Find(0));
        // The queue pair uses this one queue for sends and receives, so completions of both kinds
        // end up in the same list of the adapter, in the order they were posted.
        VRDMACQ* const cq = ZORUD_CQCreate(
            &device,
            {.userContext = pd->userContext, .numCQEs = 64, .ring = {kRingPages, Ring(0)}});
        // This region has no page list. Its lkey goes with guest physical addresses, which is why
        // Send() and Receive() can put Buffer() into a scatter-gather entry as it is.
        dma = ZORUD_MRCreate(&device,
                             {.pd = pd, .access = ZORUD_ACCESS_LOCAL_WRITE, .kind = ZORUD_MR_DMA});
        region = ZORUD_MRCreate(&device, {.pd = pd,
                                          .access = kRemote,
                                          .start = kRegionStart,
                                          .length = kRegionLength,
                                          .pages = {kRingPages, Ring(2)}});
        qp = ZORUD_QPCreate(&device, {.directory = Ring(1),
                                      .pd = pd->handle,
                                      .sendCQ = cq->handle,
                                      .recvCQ = cq->handle,
                                      .caps = {8, 8, 2, 2},
                                      .numPages = kRingPages,
                                      .numSendPages = kSendPages,
                                      .type = ZORUD_QP_RC});
    }
    // Both adapters must exist before either is connected, since the handle of the other queue
    // pair is read here. The states are passed one after the other because a queue pair cannot
    // jump from reset to ready to send. The sequence numbers stay 0 on both sides, so they agree
    // from the start.
    void Connect(const Adapter& other) {
        ZORUDQPAttributes attributes = {.pathMTU = 5,
                                        .destination = other.qp->handle,
                                        .access = kRemote,
                                        .maxReads = 2,
                                        .maxResponderReads = 2};
        attributes.address.gid[0] = other.number;
        attributes.address.gid[1] = 1;
        for (const ZORUDQPState state : {ZORUD_QPS_INIT, ZORUD_QPS_RTR, ZORUD_QPS_RTS}) {
            EXPECT_TRUE(ZORUD_QPModify(&device, qp, state, ZORUD_QPM_ALL, attributes));
        }
    }

    uint64_t Ring(int ring) const { return kMemory + number * kMemorySize + ring * kRingSize; }
    uint64_t RingPage(int ring, uint64_t page) const { return Ring(ring) + 0x2000 + 0x1000 * page; }
    uint64_t Buffer() const { return Ring(4); }
    // Physical address of the byte the peer names as kRegionStart: page 0 of ring 2 plus the
    // offset 0x800.
    uint64_t Region() const { return RingPage(2, 0) + kRegionStart % 0x1000; }

    // Posts a signaled request with one buffer, so that each success shows up as a completion. The
    // address and key are filled in for all opcodes, also for those that don't use them. The
    // default key has to match the one the peer's region received when it was created.
    void Send(ZORUDSendWR wr, uint32_t length, uint64_t remoteAddress = kRegionStart,
              uint32_t remoteKey = 1) {
        wr.id = 100 + sent;
        wr.numSGEs = 1;
        wr.flags |= ZORUD_SEND_SIGNALED;
        // The cast needs both structures to have the same size; the remote fields then overlay the
        // tail of the general request without disturbing its header.
        auto remote = std::bit_cast<ZORUDRemoteWR>(wr);
        remote.address = remoteAddress;
        remote.key = remoteKey;
        Post(remote, length);
    }
    // The slot and its scatter-gather entry are written before the index that publishes them, and
    // the doorbell comes last, as the device may process the request within that call.
    void Post(const auto& wr, uint32_t length) {
        const uint64_t slot = RingPage(1, 1) + sent % 8 * qp->send.slotSize;
        Poke(slot, wr);
        Poke(slot + sizeof(ZORUDSendWR), ZORUDSGE{Buffer(), length, dma->lkey});
        // There are 8 slots, but the index runs modulo 16. A full queue (8 apart) can thus be told
        // from an empty one (0 apart). The ninth request, with sent = 8, uses slot 0 again and
        // publishes index 9.
        Poke(RingPage(1, 0), ++sent % 16);
        ZORUD_WriteDoorbell(&device, ZORUD_DOORBELL_QP, ZORUD_DOORBELL_SEND | qp->handle);
    }
    // Mirrors Post() for the receive half: its index lies 8 bytes behind that of the send queue.
    // No doorbell is written, so the device finds the buffer when a message needs it.
    void Receive(uint32_t length) {
        const uint64_t slot = RingPage(1, 1 + kSendPages) + received % 8 * qp->recv.slotSize;
        Poke(slot, ZORUDRecvWR{.id = 200 + received, .numSGEs = 1});
        Poke(slot + sizeof(ZORUDRecvWR), ZORUDSGE{Buffer(), length, dma->lkey});
        Poke(RingPage(1, 0) + 8, ++received % 16);
    }

    std::optional<std::string> GetUUID() override {
        return "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    }
    void PostEvent(ZORUDEvent event, uint32_t) override { events.push_back(event); }
    bool PostCompletion(VRDMACQ*, const ZORUDCompletion& completion, bool isSolicited) override {
        solicited.push_back(isSolicited);
        completions.push_back(completion);
        return true;
    }
    bool KeyValid(const VRDMAMR&) override { return true; }
    ZORUDPath Connect(const ZORUDPeerKey&, bool) override {
        // The callback is taken out before it runs, so it fires once even if it leads back into
        // this method. It runs while the device is still waiting for the result of its connection
        // attempt.
        if (const auto react = std::exchange(whenConnecting, nullptr)) {
            react();
        }
        return path;
    }
    // Accepts as many messages as there is room for and then reports Busy, which lets a test stop
    // a request between two of its messages. The bytes are copied because the span doesn't own
    // them.
    ZORUDTransmit Transmit(const ZORUDGID&, std::span<const uint8_t> message) override {
        if (room == 0) {
            return ZORUDTransmit::Busy;
        }
        room--;
        messages.emplace_back(message.begin(), message.end());
        return ZORUDTransmit::Sent;
    }
    // Without a callback the answer is false, that is, nothing arrived while waiting.
    bool Wait(const ZORUDGID&) override { return wait && wait(); }
    // Empties the list as it reads it, so each call reports what completed since the last one.
    // Some tests call it just to discard completions. The solicited flags are kept.
    std::vector<uint32_t> Statuses() {
        std::vector<uint32_t> statuses;
        for (const ZORUDCompletion& completion : std::exchange(completions, {})) {
            statuses.push_back(completion.status);
        }
        return statuses;
    }

    const uint8_t number;
    // Must be declared before the device, which is given its address: members are constructed in
    // this order and destroyed in reverse.
    ZORUDSharedState shared = {};
    ZORUDDevice device;
    VRDMAPD* pd = nullptr;
    VRDMAMR* dma = nullptr;
    VRDMAMR* region = nullptr;
    VRDMAQP* qp = nullptr;
    uint32_t sent = 0;
    uint32_t received = 0;
    ZORUDPath path = ZORUDPath::Ready;
    uint32_t room = UINT32_MAX;
    std::function<bool()> wait;
    std::function<void()> whenConnecting;
    std::vector<uint32_t> events;
    std::vector<ZORUDCompletion> completions;
    std::vector<bool> solicited;
    std::deque<std::vector<uint8_t>> messages;
};

class ZORUDConnected : public fakeGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        Start();
    }
    // The adapters are destroyed before the check, which thereby proves that no timer outlives its
    // device.
    void TearDown() override {
        a_.reset();
        b_.reset();
        EXPECT_THAT(machineTest::timers, IsEmpty());
        Guest::TearDown();
    }
    void Start() {
        // Both old adapters go before new ones are made, because the new ones use the same guest
        // memory. Assigning alone would construct the new adapter while the old one still exists.
        a_.reset();
        b_.reset();
        a_ = std::make_unique<Adapter>(0);
        b_ = std::make_unique<Adapter>(1);
        a_->Connect(*b_);
        b_->Connect(*a_);
        for (uint32_t i = 0; i < kRingSize / 4; i++) {
            // The product repeats every 256 bytes and the quotient shifts each such block by one:
            // offsets 0, 256 and 4096 hold 0, 1 and 16. A piece that lands in the wrong place is
            // therefore noticed.
            pattern_.push_back(static_cast<uint8_t>(i * 7 + i / 256));
        }
        // A second Start() has appended the same bytes again; this cuts the pattern back to
        // 0x4000.
        pattern_.resize(kRingSize / 4);
        PhysMem_Write(a_->Buffer(), pattern_.data(), pattern_.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
    // The opcodes of what went from the first to the second adapter.
    std::vector<int> Deliver() {
        std::vector<int> opcodes;
        while (!a_->messages.empty() || !b_->messages.empty()) {
            for (const auto& [from, to] : {std::pair(a_.get(), b_.get()), {b_.get(), a_.get()}}) {
                if (!from->messages.empty()) {
                    // The message is removed before it is processed, since processing can append
                    // to the queues.
                    const std::vector<uint8_t> message = std::move(from->messages.front());
                    from->messages.pop_front();
                    if (from == a_.get()) {
                        opcodes.push_back(message[48]);
                    }
                    ZORUD_ReceiveMessage(&to->device, message);
                }
            }
        }
        return opcodes;
    }
    // The length may not exceed the 0x4000 bytes of the pattern.
    std::vector<uint8_t> Pattern(size_t length) const {
        return {pattern_.begin(), pattern_.begin() + length};
    }

    std::unique_ptr<Adapter> a_;
    std::unique_ptr<Adapter> b_;
    std::vector<uint8_t> pattern_;
};

TEST_F(ZORUDConnected, RequestsReachTheOtherMachine) {
    // A message carries up to 4096 bytes. So 4096 fit into a single message, 5000 take two, and
    // 12289 = 3 * 4096 + 1 take a first, two middle and a last one. Each message uses up one
    // sequence number.
    const struct {
        ZORUDOpcode opcode;
        uint32_t length;
        std::vector<int> opcodes;
        uint32_t psns;
        std::vector<uint32_t> received;  // opcode, length and immediate data of the completion
    } cases[] = {
        {ZORUD_WR_SEND, 1, {3}, 1, {128, 1, 0}},
        {ZORUD_WR_SEND, 4096, {3}, 1, {128, 4096, 0}},
        {ZORUD_WR_SEND_IMMEDIATE, 5000, {0, 2}, 2, {128, 5000, 77}},
        {ZORUD_WR_WRITE, 12289, {4, 5, 5, 6}, 4, {}},
        {ZORUD_WR_WRITE_IMMEDIATE, 10, {7}, 1, {129, 10, 77}},
        {ZORUD_WR_WRITE_IMMEDIATE, 8192, {4, 6}, 2, {129, 8192, 77}},
    };
    uint32_t psn = 0;
    for (const auto& [opcode, length, opcodes, psns, received] : cases) {
        SCOPED_TRACE(testing::Message() << opcode << " of " << length);
        // Relies on the two write opcodes having the lowest values.
        const bool isWrite = opcode <= ZORUD_WR_WRITE_IMMEDIATE;
        const uint64_t target = isWrite ? b_->Region() : b_->Buffer();
        // Clears one byte more than the request transfers. Old data can't pass for a result, and
        // the zero expected at the end shows that nothing was written past the length.
        PhysMem_Write(target, std::vector<uint8_t>(length + 1).data(), length + 1, 0,
                      PHYSMEM_REQUESTER_CPU);
        // A plain write takes no receive from the peer. A write with immediate data does take one,
        // though its data still goes to the region and not to the receive buffer.
        if (!received.empty()) {
            b_->Receive(0x3000);
        }
        a_->Send({.opcode = opcode, .immediateOrKey = 77}, length);
        EXPECT_EQ(Deliver(), opcodes);
        EXPECT_THAT(a_->Statuses(), ElementsAre(0));
        std::vector<uint32_t> completion;
        for (const ZORUDCompletion& each : std::exchange(b_->completions, {})) {
            EXPECT_EQ(each.status, 0u);
            completion = {each.opcode, each.length, each.immediateOrKey};
        }
        EXPECT_EQ(completion, received);
        std::vector<uint8_t> expected = Pattern(length);
        expected.push_back(0);
        EXPECT_EQ(Bytes(target, length + 1), expected);
        psn += psns;
        EXPECT_EQ(a_->qp->attributes.sqPSN, psn);
        EXPECT_EQ(b_->qp->attributes.rqPSN, psn);
    }
}

TEST_F(ZORUDConnected, ReadsWaitForTheirTurn) {
    PhysMem_Write(b_->Region(), pattern_.data(), kRegionLength, 0, PHYSMEM_REQUESTER_CPU);
    // The reads put their data where the pattern was, so it has to be wiped for the comparison at
    // the end to mean anything.
    PhysMem_Write(a_->Buffer(), std::vector<uint8_t>(0x4000).data(), 0x4000, 0,
                  PHYSMEM_REQUESTER_CPU);
    for (int i = 0; i < 3; i++) {
        a_->Send({.opcode = ZORUD_WR_READ}, 9000);
    }
    b_->Receive(100);
    a_->Send({.opcode = ZORUD_WR_SEND, .flags = ZORUD_SEND_FENCED}, 5);
    // Connect() allows two reads at a time. The third read waits for one of them, and the fenced
    // send waits for all three.
    EXPECT_EQ(a_->messages.size(), 2u);  // more may not be under way
    // One message can't hold the 9000 bytes of an answer, so with room for one the first read
    // remains incomplete and nothing can move up.
    b_->room = 1;
    EXPECT_THAT(Deliver(), ElementsAre(8, 8));
    EXPECT_THAT(a_->Statuses(), IsEmpty());
    b_->room = UINT32_MAX;
    // Making room doesn't wake the queue pair; the kick resumes the interrupted answer. The
    // finished reads then let out the third read (8) and after it the send (3).
    VRDMAQP_Kick(b_->qp);
    EXPECT_THAT(Deliver(), ElementsAre(8, 3));
    EXPECT_THAT(a_->Statuses(), ElementsAre(0, 0, 0, 0));
    EXPECT_EQ(Bytes(a_->Buffer(), 9000), Pattern(9000));
    EXPECT_THAT(b_->Statuses(), ElementsAre(0));
}

TEST_F(ZORUDConnected, RefusedRequestsEndTheConnection) {
    const struct {
        const char* name;
        ZORUDOpcode opcode;
        uint32_t length;
        // Runs after Start(). The lambdas reach b_ through the fixture, so they change the adapter
        // of the current round and not the one that existed when the table was built.
        std::function<void()> change;
        uint32_t status;
        bool survives;  // the responder does
    } cases[] = {
        {"no receive", ZORUD_WR_SEND, 10, [] {}, 13, true},
        {"short receive", ZORUD_WR_SEND, 10, [&] { b_->Receive(9); }, 9, false},
        {"region", ZORUD_WR_WRITE, 10, [&] { b_->region->access = 1; }, 10, false},
        {"queue pair", ZORUD_WR_WRITE, 10, [&] { b_->qp->attributes.access = 4; }, 10, false},
        {"other domain", ZORUD_WR_WRITE, 10, [&] { b_->region->pd = nullptr; }, 10, false},
        {"stale key", ZORUD_WR_READ, 10, [&] { b_->region->rkey = 9; }, 10, false},
        {"range", ZORUD_WR_READ, kRegionLength + 1, [] {}, 10, false},
        {"no reads", ZORUD_WR_READ, 1, [&] { b_->qp->attributes.maxResponderReads = 0; }, 9, true},
        {"order", ZORUD_WR_WRITE, 1, [&] { b_->qp->attributes.rqPSN = 5; }, 12, true},
    };
    for (const auto& [name, opcode, length, change, status, survives] : cases) {
        SCOPED_TRACE(name);
        Start();
        change();
        a_->Send({.opcode = opcode}, length);
        Deliver();
        EXPECT_THAT(a_->Statuses(), ElementsAre(status));
        EXPECT_EQ(a_->qp->attributes.state, ZORUD_QPS_ERR);
        EXPECT_EQ(b_->qp->attributes.state, survives ? ZORUD_QPS_RTS : ZORUD_QPS_ERR);
        // Gives back the domain that one row takes away, before the next Start() or TearDown()
        // destroys the device. For the other rows this changes nothing.
        b_->region->pd = b_->pd;
    }
}

TEST_F(ZORUDConnected, LocalRequestsKeepTheOrder) {
    const VRDMAMR* const fast = ZORUD_MRCreate(
        &b_->device, {.pd = b_->pd, .kind = ZORUD_MR_FAST, .pages = {.numPages = 4}});
    ASSERT_NE(fast, nullptr);
    const uint32_t key = fast->handle + 3;
    // Maps one page at 0x5000 to the first page of ring 3, whose directory the constructor has
    // already filled. A write to 0x5000 with the new key must then appear at RingPage(3, 0).
    ZORUDFastRegisterWR wr = {.start = 0x5000,
                              .directory = b_->Ring(3),
                              .numPages = 1,
                              .length = 0x1000,
                              .access = kRemote,
                              .key = key};
    const ZORUDSendWR common = {.id = 9, .opcode = ZORUD_WR_FAST_REGISTER, .flags = 2};
    memcpy(wr.common, &common, sizeof wr.common);
    a_->Receive(10);
    b_->Send({.opcode = ZORUD_WR_SEND}, 1);
    b_->Post(wr, 0);
    // The registration needs no peer, yet it may not complete ahead of the send before it, whose
    // acknowledgement is still undelivered.
    EXPECT_THAT(b_->completions, IsEmpty());
    Deliver();
    EXPECT_THAT(b_->Statuses(), ElementsAre(0, 0));
    // Discards the completion of the receive, so the next check sees just the write.
    a_->Statuses();
    a_->Send({.opcode = ZORUD_WR_WRITE}, 0x1000, 0x5000, key);
    Deliver();
    EXPECT_THAT(a_->Statuses(), ElementsAre(0));
    EXPECT_EQ(Bytes(b_->RingPage(3, 0), 0x1000), Pattern(0x1000));

    // A program must not turn a region of another kind into pages of its choice.
    wr.key = b_->region->rkey;
    // Nothing is outstanding before this request, so it fails at once and without Deliver().
    b_->Post(wr, 0);
    EXPECT_THAT(b_->Statuses(), ElementsAre(4));
    EXPECT_EQ(b_->qp->attributes.state, ZORUD_QPS_ERR);
}

TEST_F(ZORUDConnected, QueuePairsAreUsedAgain) {
    const auto send = [&] {
        b_->Receive(10);
        a_->Send({.opcode = ZORUD_WR_SEND, .flags = ZORUD_SEND_SOLICITED}, 10);
        Deliver();
        b_->Statuses();
        return a_->Statuses();
    };
    EXPECT_THAT(send(), ElementsAre(0));
    EXPECT_THAT(b_->solicited, ElementsAre(true));
    EXPECT_THAT(a_->solicited, ElementsAre(false));

    // Over another link.
    ZORUD_LinkLost(&a_->device, b_->shared.gids[0]);
    ZORUD_LinkLost(&b_->device, a_->shared.gids[0]);
    EXPECT_THAT(send(), ElementsAre(0));

    // With a new queue pair.
    EXPECT_TRUE(ZORUD_QPModify(&a_->device, a_->qp, ZORUD_QPS_RESET, 0, {}));
    // The reset queue begins again at slot 0, and the test's own count has to follow it.
    a_->sent = 0;
    b_.reset();
    b_ = std::make_unique<Adapter>(1);
    a_->Connect(*b_);
    b_->Connect(*a_);
    EXPECT_THAT(send(), ElementsAre(0));

    // The link is lost in the midst of a request.
    b_->Receive(0x2000);
    // The 5000 bytes need two messages and only the first gets out. The sender is left with an
    // unfinished request and the receiver with a half-filled buffer, and each must complete with
    // an error when the link goes.
    a_->room = 1;
    a_->Send({.opcode = ZORUD_WR_SEND}, 5000);
    EXPECT_THAT(Deliver(), ElementsAre(0));
    ZORUD_LinkLost(&a_->device, b_->shared.gids[0]);
    ZORUD_LinkLost(&b_->device, a_->shared.gids[0]);
    EXPECT_THAT(a_->Statuses(), ElementsAre(21));
    EXPECT_THAT(b_->Statuses(), ElementsAre(5));
}

TEST_F(ZORUDConnected, DrainedQueuesGoOn) {
    // In this state new requests are accepted but held back; returning to ready to send must start
    // them without another doorbell.
    EXPECT_TRUE(ZORUD_QPModify(&a_->device, a_->qp, ZORUD_QPS_SQD, 0, {}));
    a_->Send({.opcode = ZORUD_WR_WRITE}, 10);
    EXPECT_THAT(Deliver(), IsEmpty());
    EXPECT_TRUE(ZORUD_QPModify(&a_->device, a_->qp, ZORUD_QPS_RTS, 0, {}));
    EXPECT_THAT(Deliver(), ElementsAre(7));
    EXPECT_THAT(a_->Statuses(), ElementsAre(0));
}

TEST_F(ZORUDConnected, NoRequestIsUnderWayInACheckpoint) {
    for (const bool answers : {true, false}) {
        Start();
        int numWaits = 0;
        // Stands for the host waiting on the peer during the checkpoint. It reports progress if a
        // message of the first adapter was delivered; without answers it delivers nothing.
        a_->wait = [&] {
            numWaits++;
            return answers && !Deliver().empty();
        };
        if (!answers) {  // another queue pair for the same machine
            const VRDMAQP& qp = *a_->qp;
            VRDMAQP* const second = ZORUD_QPCreate(&a_->device, {.directory = a_->Ring(3),
                                                                 .pd = a_->pd->handle,
                                                                 .sendCQ = qp.sendCQ->handle,
                                                                 .recvCQ = qp.recvCQ->handle,
                                                                 .caps = qp.attributes.caps,
                                                                 .numPages = kRingPages,
                                                                 .numSendPages = kSendPages,
                                                                 .type = ZORUD_QP_RC});
            ASSERT_NE(second, nullptr);
            // The copied attributes give it the same peer and state without going through the
            // transitions, and the empty entry makes it look busy.
            second->attributes = qp.attributes;
            second->connection.outstanding.emplace_back();
        }
        a_->room = 1;
        a_->Send({.opcode = ZORUD_WR_WRITE}, 5000);
        a_->room = UINT32_MAX;
        for (int i = 0; i < 2; i++) {  // which has to wait for the first
            a_->Send({.opcode = ZORUD_WR_READ, .flags = ZORUD_SEND_FENCED}, 1);
        }
        EXPECT_TRUE(ZORUD_CheckpointMode(&a_->device, CHECKPOINT_MODE_STUNNING));
        if (!answers) {
            // Two queue pairs are busy with the same peer, but after one wait in vain the second
            // must not cost another. The four errors are the write, the two reads and the entry
            // added by hand.
            EXPECT_EQ(numWaits, 1);
            EXPECT_THAT(a_->Statuses(), ElementsAre(5, 5, 5, 5));
            EXPECT_EQ(a_->qp->attributes.state, ZORUD_QPS_ERR);
            continue;
        }
        EXPECT_FALSE(a_->qp->connection.IsBusy());
        const size_t numDone = a_->Statuses().size();
        // What had begun is completed, but not everything that was queued: the rest starts after
        // the checkpoint, and together they make three.
        EXPECT_LT(numDone, 3u);
        EXPECT_TRUE(ZORUD_CheckpointMode(&a_->device, CHECKPOINT_MODE_CONTINUE_SYNC));
        Deliver();
        EXPECT_EQ(a_->Statuses().size(), 3 - numDone);
        EXPECT_EQ(a_->qp->attributes.state, ZORUD_QPS_RTS);
    }
}

TEST_F(ZORUDConnected, UnreachablePeersTimeOut) {
    a_->path = ZORUDPath::Pending;
    a_->Send({.opcode = ZORUD_WR_SEND}, 1);
    a_->Send({.opcode = ZORUD_WR_SEND}, 1);
    // Both requests share one timer. Nothing completes before the seventh run, which gives up: the
    // first request gets the timeout and the second is flushed with it.
    for (int i = 0; i < 7; i++) {
        EXPECT_THAT(a_->completions, IsEmpty());
        EXPECT_THAT(RunTimers(), ElementsAre(2'000'000));
    }
    EXPECT_THAT(a_->Statuses(), ElementsAre(20, 5));
    EXPECT_THAT(machineTest::timers, IsEmpty());

    Start();  // a queue pair that goes takes its timer along
    a_->path = ZORUDPath::Pending;
    a_->Send({.opcode = ZORUD_WR_SEND}, 1);
    // The next Start() destroys this queue pair with its timer pending. If the timer stayed, the
    // checks in the loop below would count two.
    EXPECT_EQ(machineTest::timers.size(), 1u);

    // Also when a former link of the peer is closed meanwhile.
    for (const bool isRetry : {false, true}) {
        Start();
        a_->path = ZORUDPath::Pending;
        const auto closeFormer = [&] { ZORUD_LinkLost(&a_->device, b_->shared.gids[0]); };
        // The link is closed inside the connection attempt, either the first one, made by Send(),
        // or the one made by the timer. In both cases exactly one timer must remain: none would
        // strand the request, two would retry it twice.
        a_->whenConnecting = isRetry ? std::function<void()>() : closeFormer;
        a_->Send({.opcode = ZORUD_WR_SEND}, 1);
        if (isRetry) {
            a_->whenConnecting = closeFormer;
            RunTimers();
        }
        EXPECT_EQ(machineTest::timers.size(), 1u);
    }
}

TEST_F(ZORUDConnected, PeersThatTakeNoAnswersAreGivenUp) {
    b_->qp->attributes.rqPSN = 5;
    b_->room = 0;
    a_->Send({.opcode = ZORUD_WR_WRITE}, 1);
    // The same message, still at the front of the queue, arrives again and again with a number
    // other than the expected 5. Each copy calls for an answer that can't leave, so the backlog
    // must have a limit, at which the queue pair fails.
    for (int i = 0; i < 5000; i++) {
        ZORUD_ReceiveMessage(&b_->device, a_->messages.front());
    }
    EXPECT_LT(b_->qp->connection.answers.size(), 5000u);
    EXPECT_EQ(b_->qp->attributes.state, ZORUD_QPS_ERR);
}

// The peer's process sends whatever it likes. It may change what the region holds, and the receive
// buffers, but no other memory.
TEST_F(ZORUDConnected, SurvivesHostileMessages) {
    // The fixed seed lets a failing round be repeated with the same build.
    std::mt19937 random(1);
    // The pages of ring 3 belong to no region or buffer in this test. They lie between the region
    // and the data buffer, where a write outside either could land.
    const std::vector<uint8_t> before = Bytes(b_->RingPage(3, 0), 0x8000);
    for (int round = 0; round < 3000; round++) {
        // Refused messages can put the queue pairs into the error state, in which later rounds
        // would test little, so new ones are made every ten rounds.
        if (round % 10 == 0) {
            Start();
            PhysMem_Write(b_->RingPage(3, 0), before.data(), before.size(), 0,
                          PHYSMEM_REQUESTER_CPU);
        }
        b_->Receive(random() % 0x3000);
        const ZORUDOpcode opcodes[] = {ZORUD_WR_SEND, ZORUD_WR_WRITE_IMMEDIATE, ZORUD_WR_READ,
                                       ZORUD_WR_SEND_INVALIDATE};
        a_->Send({.opcode = opcodes[random() % 4], .immediateOrKey = 1}, random() % 9000 + 1);
        b_->Send({.opcode = opcodes[random() % 4], .immediateOrKey = 1}, random() % 9000 + 1);
        for (auto& message : a_->messages) {
            if (random() % 2 == 0) {
                // Changes one byte among the first 36 from offset 48 on, where the opcode is. This
                // comes before the cut below, as the size minus 48 is a divisor and may not be 0.
                message[48 + random() % 36 % (message.size() - 48)] = random();
            }
            if (random() % 8 == 0) {
                // The new length is less than the old one and may be 0. Giving up the spare
                // capacity lets a memory checker notice reads past the end.
                message.resize(random() % message.size());
                message.shrink_to_fit();
            }
            // The cut may have removed the opcode, hence the check of the size. The values 0 to 13
            // go beyond the opcodes that the other tests expect.
            if (random() % 8 == 0 && message.size() > 48) {
                message[48] = random() % 14;
            }
            ZORUD_ReceiveMessage(&b_->device, message);
        }
        a_->messages.clear();
        // These arrive unchanged. What the first adapter sends in reply stays in its queue and is
        // damaged in the next round, unless Start() replaces the adapter.
        for (const auto& message : std::exchange(b_->messages, {})) {
            ZORUD_ReceiveMessage(&a_->device, message);
        }
        ASSERT_EQ(Bytes(b_->RingPage(3, 0), before.size()), before);
    }
}

}  // namespace
