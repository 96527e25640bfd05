// Streams of a peer that has gone mad: messages that make sense and hardly any that do, cut into
// chunks, with bytes changed, lost and repeated. The library must neither crash nor leak, and every
// buffer must come back. KBZ_FUZZ_INPUTS sets how many streams, KBZ_FUZZ_SEED which ones; run it
// with the address sanitizer.
#include <algorithm>
#include <random>

#include "gtest/gtest.h"
#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzCtrl.h"
#include "lib/kbzlib/kbzProxyMsg.h"

// The settings' defaults: a session reads forty of them, which would take longer than its stream.
bool ConfigDB_GetBool(bool defaultValue, const char*, ...) { return defaultValue; }
int32_t ConfigDB_GetInt32(int32_t defaultValue, const char*, ...) { return defaultValue; }
double ConfigDB_GetDouble(double defaultValue, const char*, ...) { return defaultValue; }

namespace {

// The fallback counts just for an unset variable. Text that isn't a number gives 0, which for
// KBZ_FUZZ_INPUTS means no streams at all.
uint64_t FromEnvironment(const char* name, uint64_t otherwise) {
    const char* const value = getenv(name);
    return value != nullptr ? strtoull(value, nullptr, 10) : otherwise;
}

// The one source of chance for the whole run, so the seed settles all the streams. One draw more
// or less in any helper changes everything after it, and a seed noted before such a change no
// longer gives the same stream.
std::mt19937_64 generator;
// From 0 to limit - 1. A limit of 0 would divide by zero.
uint32_t Random(uint32_t limit) { return static_cast<uint32_t>(generator() % limit); }
bool OneIn(uint32_t n) { return Random(n) == 0; }

// ---- A poll loop without time ----------------------------------------------------------------

struct Timer {
    KbzPollFn fn;
    void* clientData;
    // UINT64_MAX for a periodic timer, which the limits passed to RunTimers here don't reach: such
    // a timer can be removed but doesn't fire.
    uint64_t delayUs;
};
// Holds what the library has asked of the poll loop. The test demands that it is empty again after
// each stream.
std::vector<Timer> timers;

constexpr KbzPollHooks kHooks = {
    .callback = [](KbzPollFn fn, void* clientData, bool periodic, uint64_t delayUs) -> int {
        timers.push_back({fn, clientData, periodic ? UINT64_MAX : delayUs});
        return 0;
    },
    .remove = [](KbzPollFn fn, void* clientData, bool) -> int {
        // The comparison gives 0, for success, if a timer was erased, and 1 if there was none.
        return std::erase_if(timers, [&](const Timer& timer) {
                   return timer.fn == fn && timer.clientData == clientData;
               }) == 0;
    },
};

// Runs the timers with a delay up to the limit, in the order in which they were added and not by
// delay. No time passes: a timer of 10 ms runs at once with a limit of 20'000 and stays with a
// limit of 0. The 1000 turns put an end to timers that keep starting themselves again.
void RunTimers(uint64_t upToUs) {
    for (int turns = 0; turns < 1000; turns++) {
        const auto it = std::ranges::find_if(
            timers, [&](const Timer& timer) { return timer.delayUs <= upToUs; });
        if (it == timers.end()) {
            return;
        }
        // Copied and erased before the call, since the callback may add or remove timers and so
        // move the vector's elements.
        const Timer due = *it;
        timers.erase(it);
        due.fn(due.clientData);
    }
}

// ---- The program -----------------------------------------------------------------------------

int buffersOut = 0;  // given to the library

// The program's side of a channel. What it does with a message depends on the bytes of the message
// alone, so the same stream gets the same answers.
constexpr KbzChannelEvents kEvents = {
    .onOpen = [](KbzChannel*, int32_t, const void*, uint32_t, void*) {},
    .onClose = [](KbzChannel*, uint32_t, void*) {},
    .onSendComplete =
        [](KbzChannel*, int32_t, void* buffer, uint32_t, void*, void*, uint64_t) {
            delete[] static_cast<char*>(buffer);
            buffersOut--;
        },
    .onDelivered = [](KbzChannel*, uint64_t, void*) {},
    .onRecv =
        [](KbzChannel* channel, uint32_t, void* buffer, uint32_t length, void*) {
            // Reading each byte lets the sanitizer see a buffer that is too short or already
            // freed. This must come before KBZLIB_RecvComplete, which gives the buffer back.
            uint8_t sum = 0;
            for (uint32_t i = 0; i < length; i++) {
                sum ^= static_cast<uint8_t*>(buffer)[i];
            }
            KBZLIB_RecvComplete(channel, buffer);
            // An empty message has the sum 0 and so gets an answer too, of 1 byte, since the
            // answer is one byte longer than the message.
            if (sum % 4 == 0) {
                auto* const answer = new char[length + 1]();
                buffersOut++;
                // After a successful send the buffer comes back through onSendComplete, which
                // frees it. After a failed one it still belongs to the program and is freed here.
                if (KBZLIB_Send(channel, 0, 0, answer, length + 1, nullptr, nullptr) !=
                    KBZ_SUCCESS) {
                    delete[] answer;
                    buffersOut--;
                }
            } else if (sum % 64 == 1) {
                KBZLIB_CloseChannel(channel, sum / 64 % 2);
            }
        },
};

// On a connection it opens a channel of its own, so the peer's acknowledgements have something to
// meet. For a peer's request the length decides: 3 rejects, 2 or 6 accepts paused, and 0, 1, 4 or
// 5 accepts plainly.
constexpr KbzListenerEvents kListener = {
    .onConnect =
        [](const char*, KbzListener* listener, void* connection, uint32_t, int32_t, void*) {
            uint32_t id;
            KBZLIB_OpenChannel(listener, "own", connection, &kEvents, 3, 0, 0, nullptr, 0, nullptr,
                               &id);
        },
    .onPeerOpen =
        [](const char*, KbzListener*, KbzOpenChan* request, uint32_t, int32_t, const void*,
           uint32_t length, void*) {
            uint32_t id;
            if (length % 4 == 3) {
                KBZLIB_RejectChannel(request, 0, nullptr, 0);
            } else {
                KBZLIB_AcceptChannel(request, length % 4 == 2 ? KBZ_ACCEPT_PAUSED : 0u, &kEvents,
                                     nullptr, 0, nullptr, &id);
            }
        },
};

// A transport that takes everything, and whose receives the fuzzer completes.
struct Receive {
    uint8_t* buffer = nullptr;
    uint32_t length = 0;
    void* context = nullptr;
} receive;

KbzTransport Transport(uint32_t flags) {
    return {.send = [](const void* buffer, uint32_t length, void* context, void*) -> int32_t {
                // The send is completed before it returns, so the library must bear its completion
                // inside its own call.
                return KBZLIB_SessionTransportSendComplete(context, 0, buffer, length);
            },
            .recv = [](void* buffer, uint32_t length, void* context, void*) -> int32_t {
                receive = {static_cast<uint8_t*>(buffer), length, context};
                return 0;
            },
            .close =
                [](void*) {
                    // A receive still waiting is completed as closed, with no data. Without this
                    // its context would still be set at the end of the stream, and the test would
                    // fail.
                    if (void* const context = std::exchange(receive.context, nullptr)) {
                        KBZLIB_SessionTransportRecvComplete(context, KBZ_CLOSED, nullptr, 0);
                    }
                },
            .flags = flags};
}

// ---- Streams ---------------------------------------------------------------------------------

uint32_t ChannelId() {
    // Mostly small numbers, so that messages often meet a channel that is open. 0 is where the
    // control messages go, 255 and 256 lie on either side of what one byte holds, and 70000 is
    // beyond 16 bits.
    static constexpr uint32_t kIds[] = {0, 1, 2, 3, 4, 5, 6, 7, 255, 256, 70000};
    return kIds[Random(std::size(kIds))];
}

std::vector<uint8_t> Bytes(uint32_t longest) {
    // From 0 to `longest` bytes, both included.
    std::vector<uint8_t> bytes(Random(longest + 1));
    for (size_t i = 0; i < bytes.size(); i += 8) {
        const uint64_t word = generator();
        // The last word is cut to fit: 13 bytes take 8 and then 5.
        memcpy(bytes.data() + i, &word, std::min<size_t>(8, bytes.size() - i));
    }
    return bytes;
}

std::vector<uint8_t> ControlMessage() {
    const auto open = [](uint32_t id) {
        return KbzCtrlBuildOpenChan(OneIn(3) ? "own" : "other", id, KbzPriorityWord(Random(9)),
                                    Random(2) * 10, 0, Bytes(6));
    };
    // Cases 0 to 7 come up once in 12 each and the opening of a channel four times in 12, as the
    // other messages do little without channels.
    switch (Random(12)) {
        case 0:
            // The mask leaves bits 25 to 30 of the random word.
            return KbzCtrlBuildInit(OneIn(2) ? KBZ_CTRL_OP_INIT : KBZ_CTRL_OP_INIT_ACK,
                                    static_cast<uint32_t>(generator()) & 0x7E000000, nullptr);
        case 1:
            return KbzCtrlBuildOpenChanAck(ChannelId(), static_cast<KbzWireOpenStatus>(Random(5)),
                                           Bytes(20));
        case 2:
            return KbzCtrlBuildCloseChan(ChannelId(), static_cast<KbzWireCloseReason>(Random(4)));
        case 3:
            return KbzCtrlBuildCloseChanAck(ChannelId(), 0);
        case 4:
            // A close of the session comes once in 48 messages, since what follows it in the
            // stream is hardly tested. Otherwise an operation number from 0 to 12 gets a random
            // word and a random body that needn't fit it.
            return OneIn(4) ? KbzCtrlBuildCloseSession(Random(5))
                            : KbzCtrlBuildHeader(static_cast<KbzCtrlOp>(Random(13)),
                                                 static_cast<uint16_t>(generator()), Bytes(30));
        case 5:
            return KbzCtrlBuildHeader(KBZ_CTRL_OP_RTT, 0);
        case 6:
            return KbzCtrlBuildHeader(KBZ_CTRL_OP_RTT_ACK, static_cast<uint16_t>(Random(100)));
        case 7:
            return KbzCtrlBuildHeader(KBZ_CTRL_OP_ACK, static_cast<uint16_t>(Random(2000)));
        default:
            // Mostly ids from 2 to 7, all of which ChannelId draws too, so that later messages
            // find these channels.
            return open(OneIn(8) ? ChannelId() : 2 + Random(6));
    }
}

// Collects the bytes that the peer sends: Add appends well-formed chunks, apart from a few wrong
// fields, and Damage then spoils the bytes regardless of where chunks begin.
class Stream {
  public:
    explicit Stream(bool resync) : resync_(resync) {}

    void Add(uint32_t channelId, const std::vector<uint8_t>& message, bool plain) {
        uint64_t left = message.size();
        // Whether the chunks carry the extra fields follows `resync_`, but once in 200 it is the
        // opposite, so a session also meets fields that it doesn't expect or misses those that it
        // does.
        const bool mpt = !plain && (resync_ != OneIn(200));
        uint16_t& next = seq_[channelId];
        // One number in 10 may be off by up to 2 either way. The sum wraps in 16 bits: 0 with an
        // offset of -2 gives 65534.
        const KbzMptFields fields = {static_cast<uint16_t>(next + (OneIn(10) ? Random(5) - 2 : 0)),
                                     static_cast<uint16_t>(OneIn(20) ? generator() : Random(4))};
        // Counts on from the right number, not from the one sent, so a wrong number is an isolated
        // slip. Messages without the fields don't count.
        next += mpt;
        // Two times in three the limit is 100000, above the longest message of 70000 bytes;
        // otherwise it is 1 to 50, which cuts most messages into several chunks.
        const uint64_t chunk = OneIn(3) ? 1 + Random(50) : 100000;
        // The loop runs at least once, so an empty message still gets its header.
        do {
            const KbzBuiltChunk built = KbzBuildChunkHeader(
                channelId, OneIn(50), left, chunk, mpt ? std::optional(fields) : std::nullopt);
            bytes.insert(bytes.end(), built.header, built.header + built.headerLength);
            // `left` counts the bytes not yet sent, so the next chunk begins that far before the
            // end.
            const auto from = message.end() - static_cast<ptrdiff_t>(left);
            bytes.insert(bytes.end(), from, from + built.dataLength);
            left = built.remaining;
        } while (left > 0);
    }

    void Damage() {
        // Half of the calls change nothing; the others make 1 to 4 changes, and stop early if the
        // bytes run out.
        for (uint32_t times = OneIn(2) ? 0 : 1 + Random(4); times > 0 && !bytes.empty(); times--) {
            const size_t at = Random(static_cast<uint32_t>(bytes.size()));
            const auto place = bytes.begin() + static_cast<ptrdiff_t>(at);
            // From 1 up to the end of the bytes: at place 90 of 100 the length is 1 to 10, so
            // erasing or copying that range stays inside.
            const size_t length = Random(static_cast<uint32_t>(bytes.size() - at)) + 1;
            switch (Random(5)) {
                case 0:
                    // At most 9 bytes are lost at a time, so that much of the stream remains.
                    bytes.erase(place, place + static_cast<ptrdiff_t>(std::min<size_t>(length, 9)));
                    break;
                case 1: {
                    // Copied first, since a vector can't insert a range of its own elements.
                    const std::vector<uint8_t> again(place, place + static_cast<ptrdiff_t>(length));
                    bytes.insert(place, again.begin(), again.end());
                    break;
                }
                case 2:
                    *place = OneIn(2) ? 0xFF : 0;
                    break;
                default:
                    *place ^= static_cast<uint8_t>(1 << Random(8));
                    break;
            }
        }
    }

    std::vector<uint8_t> bytes;

  private:
    const bool resync_;
    // The next sequence number of each channel, starting at 0.
    std::map<uint32_t, uint16_t> seq_;
};

// Hands the stream over in pieces through whatever receive the library has posted. It ends early
// when none is waiting, as after the session has closed the transport; the rest of the stream is
// then dropped.
void Feed(const std::vector<uint8_t>& bytes) {
    size_t at = 0;
    while (at < bytes.size() && receive.context != nullptr) {
        const size_t most = std::min<size_t>(bytes.size() - at, receive.length);
        // Once in three a piece is cut short, from 1 byte up, so that headers and data are also
        // split between receives.
        const size_t part = OneIn(3) ? 1 + Random(static_cast<uint32_t>(most)) : most;
        memcpy(receive.buffer, bytes.data() + at, part);
        at += part;
        // The context is cleared before the call, because the library may post its next receive
        // inside it; clearing afterwards would lose that one. The arguments are read before the
        // call, so the new receive doesn't disturb them.
        KBZLIB_SessionTransportRecvComplete(std::exchange(receive.context, nullptr), 0,
                                            receive.buffer, static_cast<uint32_t>(part));
        // Lets timers of up to 20 ms fire between pieces now and then, otherwise just the work
        // posted without delay.
        RunTimers(OneIn(4) ? 20'000 : 0);
    }
}

void RunSession(KbzInstance* instance) {
    const bool agent = OneIn(2);
    const bool resync = OneIn(2);
    const uint32_t flags = (agent ? KBZ_TRANSPORT_BE_AGENT_SIDE : 0u) |
                           (resync ? KBZ_TRANSPORT_BE_CHANNEL_RESYNC : 0u);
    KbzSession* session;
    ASSERT_EQ(KBZ_SUCCESS,
              KBZLIB_OpenSession(instance, Transport(flags), 5, {}, nullptr, &session));
    // A session that fails closes itself.
    const KbzRef<KbzSession> ref(session, KbzRefTag::External);
    ASSERT_EQ(KBZ_SUCCESS, KBZLIB_StartSession(session));
    // Runs what the start has posted without delay before the first bytes are fed.
    RunTimers(0);

    Stream stream(resync);
    const uint32_t caps = KBZ_CAP_CLOSE_SEQ | (resync ? KBZ_CAP_CHANNEL_RESYNC : 0u);
    // The peer takes the other role: it sends the init to a session on the agent side and the
    // acknowledgement to one on the other side. It goes without the extra fields, whatever
    // `resync` says.
    stream.Add(0, KbzCtrlBuildInit(agent ? KBZ_CTRL_OP_INIT : KBZ_CTRL_OP_INIT_ACK, caps, nullptr),
               true);
    // Seldom, because a session that fails on its first message doesn't get to the rest of the
    // stream.
    if (OneIn(8)) {
        stream.Damage();
    }
    for (uint32_t messages = 1 + Random(12); messages > 0; messages--) {
        if (OneIn(2)) {
            stream.Add(0, ControlMessage(), false);
        } else {
            stream.Add(ChannelId(), Bytes(OneIn(200) ? 70000 : 100), false);
        }
    }
    if (OneIn(2)) {
        std::vector<uint8_t> opening(stream.bytes.begin(), stream.bytes.begin() + 64);
        stream.Damage();
        // Damage has fallen on the whole stream, and the first 64 bytes are put back over it, so
        // that the init gets through more often. Fewer are copied if the losses left a shorter
        // stream.
        std::copy_n(opening.begin(), std::min<size_t>(64, stream.bytes.size()),
                    stream.bytes.begin());
    }
    Feed(stream.bytes);
    // The session may have failed and closed already; `ref` keeps the pointer valid for this call.
    KBZLIB_CloseSession(session, {.config = KBZ_CLOSE_AT_ONCE});
    // The close may leave work for the poll loop. It must run before the test counts buffers and
    // timers.
    RunTimers(0);
}

// Spoils one payload of the proxy's messages and gives it to all the parsers, including those
// meant for another kind, since a parser must cope with whatever bytes arrive.
void RunProxyMessages() {
    // The group is either 0 or, from 0 - 1ull, the largest 64-bit number.
    const KbzMsgSendRequest request = {
        .sessionId = 5, .group = Random(2) - 1ull, .desc = {.word = 1, .name = "a"}, .length = 3};
    const std::vector<uint8_t> payloads[] = {
        KbzProxyBuildName("listener"),
        KbzProxyBuildNames("channel", "feature"),
        KbzProxyBuildChannelRef({.fields = {.channelRef = 1, .open = 1},
                                 .listenerName = "listener",
                                 .channelName = "channel"}),
        KbzProxyBuildBody(static_cast<KbzProxyMsgChannelKind>(Random(6)), &request, sizeof request,
                          std::vector<uint8_t>(3)),
    };
    // Used just for its Damage; no chunks are built, so the flag has no effect.
    Stream stream(false);
    stream.bytes = payloads[Random(std::size(payloads))];
    stream.Damage();
    // On the heap in its exact size, so that the sanitizer sees a byte too many.
    const std::vector<uint8_t> payload(stream.bytes.begin(), stream.bytes.end());
    size_t read = 0;
    if (const auto name = KbzProxyParseName(payload)) {
        // The copy into a string reads each byte of the view, which the sanitizer then checks.
        read += std::string(*name).size();
    }
    if (const auto names = KbzProxyParseNames(payload)) {
        read += std::string(names->first).size() + std::string(names->second).size();
    }
    if (const auto ref = KbzProxyParseChannelRef(payload)) {
        read += std::string(ref->listenerName).size() + std::string(ref->channelName).size();
    }
    // Each of the three parsers may return names of no more than the payload's size in total, so
    // all three together stay within 3 times that.
    ASSERT_LE(read, 3 * payload.size());
    (void)KbzProxyParseMsg(payload);
    (void)KbzProxyParseRef(payload);
    KbzProxyServerOnMsgChannel(nullptr, 5, payload);
}

// One instance serves all the sessions, so whatever one stream leaves behind also shows in those
// after it, and at the latest in KBZLIB_Uninit.
TEST(KbzFuzz, SurvivesAnyPeer) {
    const uint64_t inputs = FromEnvironment("KBZ_FUZZ_INPUTS", 20000);
    generator.seed(FromEnvironment("KBZ_FUZZ_SEED", 1));
    KbzInstance* instance;
    ASSERT_EQ(KBZ_SUCCESS,
              KBZLIB_Init({.flags = KBZ_INIT_MAIN, .name = "fuzz", .poll = kHooks}, &instance));
    KbzListener* listener;
    // Both names that the streams use, "own" and "other", match this pattern.
    ASSERT_EQ(KBZ_SUCCESS, KBZLIB_CreateListenerInstance(instance, 0, KBZ_ANY_SESSION, "o*",
                                                         &kListener, nullptr, &listener));
    ASSERT_EQ(KBZ_SUCCESS, KBZLIB_ActivateListener(listener));
    for (uint64_t i = 0; i < inputs; i++) {
        // Every 500th stream runs with full logging, so that the code that writes log lines is
        // tested too. As 500 is a multiple of 4, these are all sessions: 40 of the default 20000.
        gCurLogLevel = i % 500 == 0 ? KBZ_LOG_ALL : KBZ_LOG_FATAL;
        // One stream in four goes to the proxy's parsers: 5000 of 20000.
        if (i % 4 == 3) {
            RunProxyMessages();
        } else {
            RunSession(instance);
        }
        // Checked after each stream, so that a failure names the one that caused it: each buffer
        // returned, no timer left and no receive outstanding.
        ASSERT_EQ(0, buffersOut) << "stream " << i;
        // The message is put together just when the check fails, so timers[0] isn't read from an
        // empty vector.
        ASSERT_TRUE(timers.empty()) << "stream " << i << ", delay " << timers[0].delayUs;
        ASSERT_EQ(nullptr, receive.context) << "stream " << i;
    }
    EXPECT_EQ(KBZ_SUCCESS, KBZLIB_Uninit(instance));
}

}  // namespace
