/*
 * Plays the peer against the protocol engine: builds raw messages, feeds them to
 * MKSControl_Receive, and compares what comes back. The handlers record instead of acting,
 * outgoing bytes in `sent`, other calls as text in `told`, and windows in `lastWindow`. These
 * recorders and the engine's own state are global, so the fixture initializes and authenticates
 * before each test, and Forget drops what the handshake left in the recorders.
 */
#include "lib/mksControl/mksControl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/misc/encoding/littleEndian.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kMagic = 0xFBE23EF6;
constexpr uint32_t kOldMagic = 0xE9F833D5;
// The other 37 bytes are zero.
constexpr std::array<uint8_t, MKS_CONTROL_SECRET_SIZE> kSecret = {1, 2, 3};

std::vector<Bytes> sent;
std::vector<std::string> told;
// Forget leaves this alone, so it keeps the window of the latest defineWindow call.
MKSControlWindow lastWindow;

template <typename... Args>
void Tell(const char* what, Args... args) {
    std::string text = what;
    ((text += " " + std::to_string(args)), ...);
    told.push_back(text);
}

constexpr MKSControlHandlers kHandlers = {
    .send =
        [](std::span<const uint8_t> bytes) {
            // The span covers a vector local to the engine's sending function, so the bytes have
            // to be copied before returning.
            sent.push_back({bytes.begin(), bytes.end()});
        },
    .connected = [] { Tell("connected"); },
    .pingAnswered = [](uint32_t number) { Tell("ping", number); },
    .closeConsole = [](uint64_t id, uint32_t reason) { Tell("close", id, reason); },
    .defineWindow = [](const MKSControlWindow& window) { lastWindow = window; },
    .setGrabPref = [](MKSControlPref pref,
                      bool isOn) { Tell("pref", static_cast<int>(pref), int{isOn}); },
    .setMouseMode = [](MKSControlMouseMode mode) { Tell("mouse", static_cast<int>(mode)); },
    .setGUIKeyDelay = [](uint32_t delayMs) { Tell("delay", delayMs); },
    .grab = [](uint32_t id, bool byMotion) { Tell("grab", id, int{byMotion}); },
    .ungrab = [](bool isHard) { Tell("ungrab", int{isHard}); },
    .release = [](bool isStart) { Tell("release", int{isStart}); },
    .allowButtonDownUngrab = [](bool isAllowed) { Tell("drag", int{isAllowed}); },
    .guestRequest =
        [](uint32_t channel, uint32_t value, std::string_view name, std::span<const uint8_t> data) {
            // The name is a view into the message without a promise of a NUL at its end, hence the
            // string. That temporary lives until Tell returns, which keeps c_str() valid.
            Tell(("guest " + std::string(name)).c_str(), channel, value, data.size());
        },
    .setDisplays =
        [](uint32_t id, std::span<const MKSControlDisplay> displays, bool isResolution) {
            // Reading the first display is fine because the engine answers a count of 0 itself and
            // doesn't call this handler.
            Tell("displays", id, displays.size(), displays[0].width, int{isResolution});
        },
};

// The argument types decide the layout: 1u takes four bytes, uint8_t{1} one and uint64_t{1} eight,
// with no padding between them.
template <typename... Fields>
Bytes Pack(Fields... fields) {
    Bytes bytes;
    const auto put = [&](auto value) {
        bytes.resize(bytes.size() + sizeof value);
        // The address is taken after the resize, which may have moved the bytes.
        StoreLittleEndian(&bytes[bytes.size() - sizeof value], value);
    };
    (put(fields), ...);
    return bytes;
}
Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
Bytes Message(uint32_t type, const Bytes& body) {
    // The length field includes the 8 bytes of the header, so a ping with its 4-byte body says 12.
    return Pack(type, static_cast<uint32_t>(body.size() + 8)) + body;
}
Bytes Opening(uint32_t magic, uint32_t version) {
    return Pack(magic, version) + Bytes(kSecret.begin(), kSecret.end());
}
Bytes Displays(uint32_t id, uint32_t count, uint32_t width) {
    // A place takes 17 bytes, of which Pack writes 16 for the first one. The 528 zeros are its
    // last byte and the 31 other places of 17 bytes. All 32 places are there whatever `count`
    // says, so a count of 33 still makes a well-formed message.
    return Message(38, Pack(id, 0u, 0u, width, 480u) + Bytes(528) + Pack(count, uint8_t{0}));
}

class MKSControlTest : public testing::Test {
  protected:
    MKSControlTest() {
        MKSControl_Init(kHandlers);
        Connect();
    }
    // ASSERT_TRUE returns from the function it is in, which must be void, so it can't stand in the
    // constructor. A failure here ends Connect but not its caller.
    static void Connect() {
        MKSControl_Connected(kSecret);
        ASSERT_TRUE(MKSControl_Receive(Opening(kMagic, 16)));
        Forget();
    }
    static void Forget() {
        sent.clear();
        told.clear();
        capturedLog.clear();
    }
};

TEST_F(MKSControlTest, OnlyPeersWithTheSecretGetIn) {
    Bytes wrong = Opening(kMagic, 16);
    // Only the last byte of the secret differs, so a comparison that stopped early would let this
    // peer in.
    wrong.back() ^= 1;
    const struct {
        Bytes opening;
        const char* error;
        size_t answerSize;
    } cases[] = {
        {Opening(kMagic, 16), "", 8},     {Opening(kOldMagic, 1), "", 48},
        {Opening(0, 16), "(364)", 0},     {Opening(kOldMagic, 16), "version mismatch", 0},
        {Opening(kMagic, 1), "(376)", 0}, {wrong, "(388)", 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.error);
        // Starts a new connection, which also clears the failure that a rejected case leaves.
        MKSControl_Connected(kSecret);
        Forget();
        const Bytes first(test.opening.begin(), test.opening.begin() + 20);
        // 20 bytes are fewer than the 48 of an opening, so even a wrong magic isn't noticed until
        // the rest arrives.
        EXPECT_TRUE(MKSControl_Receive(first));
        EXPECT_EQ(MKSControl_Receive({test.opening.data() + 20, test.opening.size() - 20}),
                  test.answerSize != 0);
        EXPECT_THAT(capturedLog, HasSubstr(test.error));
        if (test.answerSize == 0) {
            EXPECT_THAT(sent, IsEmpty());
        } else {
            EXPECT_THAT(told, ElementsAre("connected"));
            EXPECT_THAT(sent, ElementsAre(testing::SizeIs(test.answerSize), Message(6, {})));
        }
    }
    // This relies on the last case being a rejected one: its failure persists until the next
    // connect or reset.
    EXPECT_FALSE(MKSControl_Receive(Message(1, Pack(1u))));  // nothing more is read
}

TEST_F(MKSControlTest, MessagesAreChecked) {
    // Sizes sit at the limits. The window body has 4 + 84 = 88 bytes, the least allowed; a ping of
    // length 11 is one short of 8 + 4; and 0x100001 is one above the maximum, refused from the
    // header alone without waiting for the body.
    const struct {
        Bytes message;
        const char* expected;  // a call, or the error
    } cases[] = {
        {Message(2, Pack(7u)), "ping 7"},
        {Message(7, Pack(uint64_t{9}, 3u, 1u)), ""},  // never heard of that console
        {Message(7, Pack(uint64_t{9}, 3u, 2u)), "(667)"},
        {Message(8, Bytes(41)), "(318)"},
        {Message(15, Pack(4096u) + Bytes(84)), "(734)"},
        {Message(16, Pack(7u, 1u)), "pref 7 1"},
        {Message(16, Pack(8u, 1u)), "(1180)"},
        {Message(16, Pack(1u, 2u)), "(1186)"},
        {Message(19, Pack(4u)), "mouse 4"},
        {Message(19, Pack(5u)), "(1224)"},
        {Message(20, Pack(80u)), "delay 80"},
        {Message(21, Pack(UINT32_MAX, uint8_t{1})), "grab 4294967295 1"},
        {Message(22, Pack(uint8_t{1})), "ungrab 1"},
        {Message(22, Pack(uint8_t{2})), "(1406)"},
        {Message(23, Pack(uint8_t{0})), "(1453)"},  // there is no release to end
        {Message(28, Pack(uint8_t{1})), "drag 1"},
        {Message(35, Pack(4u, 5u) + Bytes{'a', 'b', 0, 1, 2, 3}), "guest ab 4 5 3"},
        {Message(35, Pack(4u, 5u) + Bytes{'a', 'b'}), "(1911)"},
        {Message(35, Pack(4u, 5u) + Bytes{0, 0}), "(1911)"},
        {Displays(3, 1, 640), "displays 3 1 640 0"},
        {Pack(1u, 11u) + Bytes(3), "(1032)"},  // shorter than it must be
        {Pack(35u, 0x100001u), "(1032)"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::PrintToString(test.message));
        // An error stops a connection for good, so each case needs its own.
        Connect();
        const bool isError = test.expected[0] == '(';
        EXPECT_EQ(MKSControl_Receive(test.message), !isError);
        // Closing an unknown console is logged but accepted, and no handler hears of it, so it is
        // checked here along with the errors.
        if (isError || test.expected[0] == 0) {
            EXPECT_THAT(capturedLog, HasSubstr(test.expected));
            EXPECT_THAT(told, IsEmpty());
        } else {
            EXPECT_THAT(told, ElementsAre(test.expected));
        }
        MKSControl_Reset();
    }
}

TEST_F(MKSControlTest, MessagesComeInPieces) {
    // The fields fill 88 bytes. The third, at offset 8, is one the engine doesn't read, and 1 <<
    // 40 would be lost if the handle were cut to 32 bits.
    const Bytes window = Pack(5u, 7u, 0u, 1, 2, 3, 4, -1, 10, 20, 2u, 5, 6, 7, 8, uint64_t{1} << 40,
                              uint64_t{9}, 11u, 640, 480);
    const Bytes stream = Message(15, window) + Message(17, Pack(uint64_t{5})) +
                         Message(17, Pack(uint64_t{6})) + Message(1, Pack(42u));
    // With one byte per call, the engine has to keep an incomplete header or body between calls
    // and act only once the message is whole.
    for (const uint8_t byte : stream) {
        ASSERT_TRUE(MKSControl_Receive({&byte, 1}));
    }
    EXPECT_THAT(sent, ElementsAre(Message(18, Pack(uint64_t{5})), Message(18, Pack(uint64_t{6})),
                                  Message(2, Pack(42u))));
    EXPECT_EQ(lastWindow.sourceRect, (miBox{1, 2, 3, 4}));
    EXPECT_EQ(lastWindow.hostOrigin, (miPoint{10, 20}));
    EXPECT_EQ(lastWindow.destRect, (miBox{5, 6, 7, 8}));
    EXPECT_EQ(lastWindow.hostWindow, uint64_t{1} << 40);
    EXPECT_EQ(lastWindow.hostHeight, 480);

    sent.clear();
    // The opposite case: one call brings two messages, and both must be handled before it returns.
    EXPECT_TRUE(MKSControl_Receive(Message(1, Pack(1u)) + Message(1, Pack(2u))));
    EXPECT_THAT(sent, testing::SizeIs(2));
    // Sequence numbers must grow, and 6 was already used above.
    EXPECT_FALSE(MKSControl_Receive(Message(17, Pack(uint64_t{6}))));
}

TEST_F(MKSControlTest, ADisconnectLeavesNothingBehind) {
    for (uint32_t id = 0; id < 17; id++) {
        ASSERT_TRUE(MKSControl_Receive(Displays(id, 1, 640)));
    }
    // The handler only records, so requests 0 to 15 stay open and fill the 16 places. Request 16
    // is turned away as busy at once, without breaking the connection.
    EXPECT_THAT(sent, ElementsAre(Message(39, Pack(16u, -1))));
    ASSERT_TRUE(MKSControl_Receive(Message(23, Pack(uint8_t{1}))));
    MKSControl_Reset();
    // Reset ends a release that is still going on before it clears the state.
    EXPECT_EQ(told.back(), "release 0");

    Connect();
    MKSControl_SendDisplayResult(0, true);  // for the peer that has left
    EXPECT_THAT(sent, IsEmpty());
    // 33 displays and a width of 8193 are each one above the limit. Such requests get a failure
    // result at once but aren't protocol errors, so request 3 still reaches the handler and waits
    // for its answer.
    ASSERT_TRUE(MKSControl_Receive(Displays(1, 33, 640)));
    ASSERT_TRUE(MKSControl_Receive(Displays(2, 1, 8193)));
    ASSERT_TRUE(MKSControl_Receive(Displays(3, 1, 640)));
    MKSControl_SendDisplayResult(3, true);
    EXPECT_THAT(sent, ElementsAre(Message(39, Pack(1u, 1)), Message(39, Pack(2u, 1)),
                                  Message(39, Pack(3u, 0))));
}

// A console that comes before the peer has proved itself is news to it afterwards.
TEST_F(MKSControlTest, ConsolesAreAnnouncedOnce) {
    MKSControl_Connected(kSecret);
    // Not authenticated yet, so the id is neither sent nor remembered. Were it remembered, the
    // first call after the opening would be taken for a repeat and send nothing.
    MKSControl_SendVNCConnectionAdded(5);
    ASSERT_TRUE(MKSControl_Receive(Opening(kMagic, 16)));
    Forget();
    MKSControl_SendVNCConnectionAdded(5);
    MKSControl_SendVNCConnectionAdded(5);
    EXPECT_THAT(sent, ElementsAre(Message(4, Pack(uint64_t{5}) + Bytes(41))));
}

}  // namespace
