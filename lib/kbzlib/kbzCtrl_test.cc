// What an end makes of its peer's control messages. The peer is this test, byte by byte.
#include "lib/kbzlib/kbzCtrl.h"

#include "gtest/gtest.h"
#include "lib/kbzlib/testing/kbzPeer.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/pollDefault/pollDefault.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A session over a transport whose other end is the test.
class KbzCtrl : public testing::Test {
  protected:
    void SetUp() override {
        PollDefault_Init();
        ASSERT_EQ(KBZ_SUCCESS, KBZLIB_Init({.name = "end", .poll = kPollLoopHooks}, &instance));
    }
    // Uninit comes before Poll_Exit because the instance was given the poll loop's hooks. Each
    // test closes its sessions itself before it ends.
    void TearDown() override {
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_Uninit(instance));
        Poll_Exit();
    }

    // Starts a session whose transport calls come back into this fixture. `sent` and `error` are
    // reset so that a table case sees nothing of the session before it; `peerReads` and
    // `stuckSends` are left as they are.
    void Open(uint32_t flags) {
        sent.clear();
        error = 0;
        const KbzTransport transport = {
            .clientData = this,
            .send = [](const void* buffer, uint32_t length, void* context, void* me) -> int32_t {
                // With a peer that doesn't read, the send is accepted but not completed. Its
                // context is kept so that the test can complete it later.
                if (!static_cast<KbzCtrl*>(me)->peerReads) {
                    static_cast<KbzCtrl*>(me)->stuckSends.push_back(context);
                    return 0;
                }
                const auto* const bytes = static_cast<const uint8_t*>(buffer);
                Bytes& sent = static_cast<KbzCtrl*>(me)->sent;
                // The bytes are copied before the completion below hands the buffer back. `sent`
                // is therefore one raw stream of chunks, which Sent() takes apart again.
                sent.insert(sent.end(), bytes, bytes + length);
                return KBZLIB_SessionTransportSendComplete(context, 0, buffer, length);
            },
            .recv = [](void* buffer, uint32_t, void* context, void* me) -> int32_t {
                // The receive stays pending: Receive() fills this buffer and completes the context
                // later. A null `recvContext` means that no receive is outstanding.
                static_cast<KbzCtrl*>(me)->recvBuffer = static_cast<uint8_t*>(buffer);
                static_cast<KbzCtrl*>(me)->recvContext = context;
                return 0;
            },
            .close =
                [](void* me) {
                    // A pending receive is completed with KBZ_CLOSED. The exchange clears the
                    // context first, so the same receive can't be completed twice.
                    if (void* const context =
                            std::exchange(static_cast<KbzCtrl*>(me)->recvContext, nullptr)) {
                        KBZLIB_SessionTransportRecvComplete(context, KBZ_CLOSED, nullptr, 0);
                    }
                },
            .flags = flags,
        };
        const KbzSessionEvents events = {.onError = [](KbzSession*, int32_t status, void* me) {
            static_cast<KbzCtrl*>(me)->error = status;
        }};
        ASSERT_EQ(KBZ_SUCCESS, KBZLIB_OpenSession(instance, transport, 5, events, this, &session));
        ASSERT_EQ(KBZ_SUCCESS, KBZLIB_StartSession(session));
        Run();
    }
    void Close() {
        KBZLIB_CloseSession(session, {.config = KBZ_CLOSE_AT_ONCE});
        Run();
    }
    // Turns the loop several times without waiting, as a callback may queue work that a later pass
    // has to run.
    static void Run() {
        for (int i = 0; i < 5; i++) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    }
    // A message, `times` over, or with `more` only its beginning.
    void Receive(const Bytes& message, uint32_t channelId = KBZ_CTRL_CHANNEL_ID, uint64_t more = 0,
                 int times = 1) {
        ASSERT_NE(nullptr, recvContext);
        // The header announces `more` bytes beyond those that follow. With message {1} and `more`
        // 1 it promises 2 bytes and delivers 1, so the message stays unfinished at the receiver.
        const KbzBuiltChunk chunk =
            KbzBuildChunkHeader(channelId, false, message.size() + more, message.size(), {});
        // The copies are laid end to end in the buffer that the session offered. Its length isn't
        // kept, so the caller must choose `times` and the message so that they fit.
        uint8_t* at = recvBuffer;
        for (int i = 0; i < times; i++) {
            memcpy(at, chunk.header, chunk.headerLength);
            memcpy(at + chunk.headerLength, message.data(), message.size());
            at += chunk.headerLength + message.size();
        }
        // `recvContext` is cleared before the call, not after it: the completion may ask for the
        // next receive at once, and clearing afterwards would lose that new context.
        KBZLIB_SessionTransportRecvComplete(std::exchange(recvContext, nullptr), 0, recvBuffer,
                                            static_cast<uint32_t>(at - recvBuffer));
        Run();
    }
    // Opens one more channel from this end and returns its id. The listener is made at the first
    // call and serves the later ones.
    uint32_t OpenChannel() {
        static constexpr KbzListenerEvents kListener = {};
        static constexpr KbzChannelEvents kChannel = {};
        if (listener == nullptr) {
            EXPECT_EQ(KBZ_SUCCESS,
                      KBZLIB_CreateListenerInstance(instance, 0, KBZ_ANY_SESSION, "own", &kListener,
                                                    nullptr, &listener));
        }
        uint32_t id = 0;
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_OpenChannel(listener, "own", session, &kChannel, 1, 0, 0,
                                                  nullptr, 0, nullptr, &id));
        return id;
    }
    // The control messages that the end has sent.
    std::vector<Bytes> Sent() const {
        std::vector<Bytes> messages;
        KbzChunkHeader header;
        // Takes each chunk for a whole message and steps over header and data to the next. A
        // header that doesn't parse as complete fails the test and ends the walk, since the next
        // position would be unknown.
        for (size_t at = 0; at < sent.size(); at += header.headerLength + header.dataLength) {
            if (KbzParseChunkHeader(sent.data() + at, sent.size() - at, &header) !=
                KbzHeaderStatus::Complete) {
                ADD_FAILURE();
                break;
            }
            const auto data = sent.begin() + static_cast<ptrdiff_t>(at + header.headerLength);
            messages.emplace_back(data, data + static_cast<ptrdiff_t>(header.dataLength));
        }
        return messages;
    }
    // Byte 0 of a control message is its operation. An empty result means that no such message was
    // sent, which callers use as "not answered".
    Bytes LastOf(KbzCtrlOp op) const {
        Bytes last;
        for (const Bytes& message : Sent()) {
            last = message[0] == op ? message : last;
        }
        return last;
    }

    KbzInstance* instance = nullptr;
    KbzSession* session = nullptr;
    KbzListener* listener = nullptr;
    bool peerReads = true;
    std::vector<void*> stuckSends;
    int32_t error = 0;
    Bytes sent;
    uint8_t* recvBuffer = nullptr;
    void* recvContext = nullptr;
};

// Builds an INIT by hand, so that it can be wrong. Without `area` the 4-byte length of the
// extensions is missing, whatever the version; `extensions` goes in unchecked. Bytes 8 to 11 stay
// zero from the vector's construction.
Bytes Init(uint16_t major, uint16_t minor, uint32_t caps, const Bytes& extensions, bool area) {
    Bytes data(area ? 16 : 12);
    StoreBigEndian<uint16_t>(data.data(), major);
    StoreBigEndian<uint16_t>(data.data() + 2, minor);
    StoreBigEndian<uint32_t>(data.data() + 4, caps);
    if (area) {
        StoreBigEndian<uint32_t>(data.data() + 12, static_cast<uint32_t>(extensions.size()));
    }
    data.insert(data.end(), extensions.begin(), extensions.end());
    return KbzCtrlBuildHeader(KBZ_CTRL_OP_INIT, 0, data);
}

TEST_F(KbzCtrl, NegotiatesVersionsAndCapabilities) {
    // One version extension: type 1, flags 0x8000, length 8, then version 1.0 and four zero bytes.
    // `badLength` is the same but claims 9 bytes where 8 follow.
    const Bytes v1 = {0, 1, 0x80, 0, 0, 0, 0, 8, 0, 1, 0, 0, 0, 0, 0, 0};
    const Bytes badLength = {0, 1, 0x80, 0, 0, 0, 0, 9, 0, 1, 0, 0, 0, 0, 0, 0};
    const struct {
        const char* what;
        Bytes init;
        int error;
        // The version settled on, 0 for none. The last two cases expect 3 despite their error: the
        // version is settled before the extensions are read.
        uint16_t major;
    } cases[] = {
        {"own", KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0x02000000, nullptr), 0, 3},
        {"version 1 has no extensions", Init(1, 0, 0, {}, false), 0, 1},
        {"falls back to an extension", Init(2, 5, 0, v1, true), 0, 1},
        {"nothing in common", Init(4, 0, 0, {}, true), KBZ_NO_COMMON_VERSION, 0},
        {"too short", KbzCtrlBuildHeader(KBZ_CTRL_OP_INIT, 0, Bytes(11)), KBZ_PROTOCOL_ERROR, 0},
        {"no area", Init(3, 0, 0, {}, false), KBZ_PROTOCOL_ERROR, 3},
        {"extension too long", Init(3, 0, 0, badLength, true), KBZ_PROTOCOL_ERROR, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
        Receive(c.init);
        EXPECT_EQ(c.error, error);
        EXPECT_EQ(c.error == 0, !LastOf(KBZ_CTRL_OP_INIT_ACK).empty());
        EXPECT_EQ(c.major, session->negotiatedVerMajor);
        Close();
    }
    // The agent chose what the client hadn't offered.
    Open(0);
    // 4 bytes of header, 12 of fixed fields and 4 for the length leave 40 for the extensions.
    EXPECT_EQ(60u, LastOf(KBZ_CTRL_OP_INIT).size());
    Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT_ACK, KBZ_CAP_CHANNEL_RESYNC, nullptr));
    EXPECT_EQ(KBZ_PROTOCOL_ERROR, error);
    Close();
}

TEST_F(KbzCtrl, FailsOnNonsenseAndAnswersWhatItDoesntKnow) {
    const auto open = [](uint32_t id) {
        return KbzCtrlBuildOpenChan("name", id, KbzPriorityWord(1), 0, 0, {});
    };
    Bytes longName = open(4);
    // Behind the 4-byte header, the length of the name is at offset 19: four 4-byte fields and 3
    // zero bytes precede it. It now claims 200 bytes where the name has 4.
    longName[4 + 19] = 200;
    // Ids 0 and 1 are reserved, and operation 6 is a gap in KbzCtrlOp while 12 lies past its end.
    // Answers and acknowledgements that match nothing are tolerated, as their expected error of 0
    // shows.
    const struct {
        const char* what;
        std::vector<Bytes> messages;
        int error;
    } cases[] = {
        {"an open", {open(4)}, 0},
        {"the control channel", {open(0)}, KBZ_PROTOCOL_ERROR},
        {"the probe channel", {open(1)}, KBZ_PROTOCOL_ERROR},
        {"twice the same channel", {open(4), open(4)}, KBZ_PROTOCOL_ERROR},
        {"a name beyond the message", {longName}, KBZ_PROTOCOL_ERROR},
        {"operation 6", {KbzCtrlBuildHeader(static_cast<KbzCtrlOp>(6), 0)}, KBZ_PROTOCOL_ERROR},
        {"operation 12", {KbzCtrlBuildHeader(static_cast<KbzCtrlOp>(12), 0)}, KBZ_PROTOCOL_ERROR},
        {"half a header", {{1, 0}}, KBZ_PROTOCOL_ERROR},
        {"data beyond the message", {{5, 0x80, 0, 9, 1}}, KBZ_PROTOCOL_ERROR},
        {"an answer for nobody", {KbzCtrlBuildOpenChanAck(9, KBZ_WIRE_OPEN_SUCCESS, {})}, 0},
        {"close of the control channel",
         {KbzCtrlBuildCloseChan(0, KBZ_WIRE_CLOSE_NORMAL)},
         KBZ_PROTOCOL_ERROR},
        {"bytes that were never sent", {KbzCtrlBuildHeader(KBZ_CTRL_OP_ACK, 999)}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
        Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0, nullptr));
        for (const Bytes& message : c.messages) {
            // Checked before each message, so that an error can come from the last one alone: in
            // "twice the same channel" the first open has to pass.
            ASSERT_EQ(0, error);
            Receive(message);
        }
        EXPECT_EQ(c.error, error);
        Close();
    }

    Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
    Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0, nullptr));
    // Closing an unknown channel isn't an error: the answer carries status 1 and the session goes
    // on.
    Receive(KbzCtrlBuildCloseChan(9, KBZ_WIRE_CLOSE_NORMAL));
    EXPECT_EQ(KbzCtrlBuildCloseChanAck(9, 1), LastOf(KBZ_CTRL_OP_CLOSE_CHAN_ACK));
    // An open for which nobody listens, and which nobody takes in time.
    Receive(KbzCtrlBuildOpenChan("name", 4, KbzPriorityWord(1), 1, 0, {}));
    // The open has a time-out of 1 ms. The number of passes is bounded so that a missing answer
    // fails the expectation below instead of hanging the test.
    for (int i = 0; i < 1000 && LastOf(KBZ_CTRL_OP_OPEN_CHAN_ACK).empty(); i++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
    }
    EXPECT_EQ(KbzCtrlBuildOpenChanAck(4, KBZ_WIRE_OPEN_TIMED_OUT, {}),
              LastOf(KBZ_CTRL_OP_OPEN_CHAN_ACK));
    Close();
}

// Nobody listens for "name", so the peer's request for id 3 stays unanswered and no channel exists
// for it yet. The id counts as taken all the same, and the end's own channel gets 5.
TEST_F(KbzCtrl, GivesNoChannelTheIdOfAnUnansweredRequest) {
    Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
    Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0, nullptr));
    Receive(KbzCtrlBuildOpenChan("name", 3, KbzPriorityWord(1), 0, 0, {}));
    EXPECT_EQ(5u, OpenChannel());
    Close();
}

TEST_F(KbzCtrl, BoundsWhatItHoldsForItsPeer) {
    Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
    Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0, nullptr));
    // 16 MiB per receive buffer, so that a single byte of an unfinished message is enough to hold
    // a large amount.
    session->config.channelRecvBufInitialSize = 1 << 24;

    // An unfinished message goes with its channel.
    const uint32_t closed = OpenChannel();
    Receive({1}, closed, 1);
    EXPECT_LT(1u << 24, session->heldBytes);
    Receive(KbzCtrlBuildCloseChan(closed, KBZ_WIRE_CLOSE_NORMAL));
    EXPECT_EQ(0u, session->heldBytes);

    int unfinished = 0;
    for (; error == 0 && unfinished < 100; unfinished++) {
        Receive({1}, OpenChannel(), 1);
    }
    EXPECT_EQ(KBZ_PROTOCOL_ERROR, error);
    // Each message holds slightly more than 16 MiB. 31 of them stay below 512 MiB; the 32nd goes
    // past it and fails the session.
    EXPECT_EQ(32, unfinished);  // of 16 MiB each
    Close();

    // Requests that the peer withdraws before the program has answered them.
    static std::vector<KbzOpenChan*> requests;
    constexpr KbzListenerEvents kKeepsRequests = {
        .onPeerOpen = [](const char*, KbzListener*, KbzOpenChan* request, uint32_t, int32_t,
                         const void*, uint32_t, void*) { requests.push_back(request); }};
    KbzListener* keeper;
    ASSERT_EQ(KBZ_SUCCESS, KBZLIB_CreateListenerInstance(instance, 0, KBZ_ANY_SESSION, "kept",
                                                         &kKeepsRequests, nullptr, &keeper));
    ASSERT_EQ(KBZ_SUCCESS, KBZLIB_ActivateListener(keeper));
    Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
    Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0, nullptr));
    // Counts 511 MiB as held elsewhere, which leaves 1 MiB, or 1,048,576 bytes. 17 requests with
    // 60,000 bytes of initial data make 1,020,000 and fit; an 18th would make 1,080,000.
    constexpr uint64_t kOther = 511 << 20;
    session->heldBytes += kOther;
    for (uint32_t id = 2; error == 0 && id < 200; id += 2) {
        Receive(KbzCtrlBuildOpenChan("kept", id, KbzPriorityWord(1), 0, 0, Bytes(60000)));
        if (error == 0) {
            // The withdrawal doesn't release the initial data, as the program still has the
            // request. Otherwise the total would never grow and the loop would end without an
            // error.
            Receive(KbzCtrlBuildCloseChan(id, KBZ_WIRE_CLOSE_NORMAL));
        }
    }
    EXPECT_EQ(KBZ_PROTOCOL_ERROR, error);
    EXPECT_EQ(17u, requests.size());
    // A request has to be answered even when it was withdrawn and its session has failed; after
    // that its bytes are no longer counted.
    for (KbzOpenChan* const request : requests) {
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_RejectChannel(request, 0, nullptr, 0));
    }
    Run();
    EXPECT_EQ(kOther, session->heldBytes);
    // Takes the artificial amount out again before the session closes.
    session->heldBytes -= kOther;
    Close();

    // Questions whose answers nobody reads.
    Open(KBZ_TRANSPORT_BE_AGENT_SIDE);
    Receive(KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, 0, nullptr));
    peerReads = false;
    for (int i = 0; error == 0 && i < 100; i++) {
        // 8000 questions of 4 bytes arrive in a single receive. Their answers pile up behind sends
        // that don't complete, until the session fails.
        Receive(KbzCtrlBuildHeader(KBZ_CTRL_OP_RTT, 0), KBZ_CTRL_CHANNEL_ID, 0, 8000);
    }
    EXPECT_EQ(KBZ_PROTOCOL_ERROR, error);
    // Returns the outstanding sends to the session before it is closed.
    for (void* const context : stuckSends) {
        KBZLIB_SessionTransportSendComplete(context, 0, nullptr, 0);
    }
    Close();
}

}  // namespace
