// What peers may send: streams of an estimating socket that make sense and hardly any that do, and
// setup data of clients. QUARN_FUZZ_INPUTS sets how many inputs, QUARN_FUZZ_SEED which ones; run it
// with the address sanitizer.
#include <cstdlib>
#include <random>

#include "gtest/gtest.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/quarnSockets/asyncBweSocket.h"
#include "lib/quarnSockets/setupData.h"
#include "lib/quarnSockets/testing/fakeTransport.h"

namespace {

// Decimal only. A variable that is set but doesn't begin with a number gives 0, not `otherwise`,
// and with 0 inputs the loops of the tests don't run at all.
uint64_t FromEnvironment(const char* name, uint64_t otherwise) {
    const char* const value = getenv(name);
    return value != nullptr ? strtoull(value, nullptr, 10) : otherwise;
}

// Shared by all the helpers below, so an added or moved draw changes everything after it for the
// same seed. SetUp seeds it anew, which lets a test repeat its inputs when it runs alone.
std::mt19937_64 generator;
// From 0 to `limit` - 1. `limit` must not be 0, as it is a divisor.
uint32_t Random(uint32_t limit) { return static_cast<uint32_t>(generator() % limit); }
bool OneIn(uint32_t n) { return Random(n) == 0; }

class QuarnSocketsFuzzTest : public testing::Test {
  protected:
    void SetUp() override {
        generator.seed(FromEnvironment("QUARN_FUZZ_SEED", 1));
        Log_StartCustomOutput([](int, const char*) {}, LOG_LEVEL_NONE);
        PollDefault_Init();
    }
    void TearDown() override {
        Poll_Exit();
        Log_Shutdown();
    }
    const uint64_t inputs_ = FromEnvironment("QUARN_FUZZ_INPUTS", 20'000);
};

// ---- Streams ---------------------------------------------------------------------------------

// A plain decoder of the same stream.
struct Stream {
    std::string payload;
    uint64_t packets = 0;  // that want an acknowledgement, or acknowledged ones
    uint64_t probes = 0;   // likewise

    // Each packet starts with a big-endian word. With 0x8000 it is an acknowledgement without
    // payload; otherwise the low 12 bits are the payload's length and 0x1000 asks for an answer.
    // `acks` selects which side is counted: 0x3003 and three bytes count as one packet without it,
    // 0xA002 as two acknowledged packets with it.
    static Stream Decode(const std::string& bytes, bool acks) {
        Stream stream;
        for (size_t pos = 0; pos + 2 <= bytes.size();) {
            const auto word =
                LoadBigEndian<uint16_t>(reinterpret_cast<const uint8_t*>(&bytes[pos]));
            pos += 2;
            const bool isAck = (word & 0x8000) != 0;
            const size_t length = isAck ? 0 : word & 0xFFF;
            // Taken before `pos` moves on. A packet cut off by the end of the stream still gives
            // the payload that came, since substr clips, but it isn't counted as one that is owed
            // an answer.
            const bool whole = pos + length <= bytes.size();
            stream.payload += bytes.substr(pos, length);
            pos += length;
            if (isAck && acks) {
                // One acknowledgement can stand for up to 255 packets, so the number is added up.
                // Zero in the low byte answers a probe instead.
                stream.packets += word & 0xFF;
                stream.probes += (word & 0xFF) == 0;
            } else if (!isAck && !acks && (word & 0x1000) != 0 && whole) {
                stream.packets += length > 0;
                stream.probes += length == 0;
            }
        }
        return stream;
    }
};

std::string RandomPiece() {
    std::string piece;
    for (uint32_t words = Random(8); words > 0; words--) {
        uint16_t word = static_cast<uint16_t>(generator());
        if (OneIn(2)) {  // what a peer would say
            // Gives acknowledgements of 0 to 3 packets, or packets of 0 to 39 bytes that want an
            // answer. An entirely random word would seldom be a small packet, and a length of 0
            // makes a probe.
            word = static_cast<uint16_t>(OneIn(2) ? 0xA000 | Random(4) : 0x3000 | Random(40));
        }
        piece += {static_cast<char>(word >> 8), static_cast<char>(word)};
        // One packet in 20 goes without its payload. What follows is then taken as that payload,
        // by the socket and by Stream::Decode alike, so the two must still agree.
        if ((word & 0x8000) == 0 && !OneIn(20)) {
            piece += std::string(word & 0xFFF, static_cast<char>(generator()));
        }
    }
    // Cuts the piece anywhere, even inside a word, so that the next piece completes it.
    if (OneIn(10)) {
        piece.resize(Random(static_cast<uint32_t>(piece.size() + 1)));
    }
    return piece;
}

// The user of the socket. It gathers the payload and counts the sends whose callback hasn't run
// yet. It has to outlive the socket's use of `buffer` and of the pointer to itself.
struct Owner {
    std::string received;
    int buffersOut = 0;
    char buffer[3000];
    static constexpr char kData[20'000] = {};

    static void Received(void* data, int length, AsyncSocket* asock, void* owner) {
        auto self = static_cast<Owner*>(owner);
        self->received.append(static_cast<char*>(data), static_cast<size_t>(length));
        if (OneIn(4)) {  // else the same receive goes on
            // Cancelled first, so that the new receive, with another random size of 1 to 3000
            // bytes, takes the place of the old one.
            AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
            self->Receive(asock);
        }
    }
    void Receive(AsyncSocket* asock) {
        (void)AsyncSocket_RecvPartial(asock, buffer, static_cast<int>(1 + Random(sizeof buffer)),
                                      Received, this);
    }
    void Send(AsyncSocket* asock) {
        const auto sent = [](const void*, int, AsyncSocket*, void* owner) {
            static_cast<Owner*>(owner)->buffersOut--;
        };
        // Raised before the send, so that the count is right even if the callback runs within the
        // call. The data is static and stays valid however long the send is queued.
        buffersOut++;
        ASSERT_EQ(
            ASOCKERR_SUCCESS,
            AsyncSocket_Send(asock, kData, static_cast<int>(1 + Random(sizeof kData)), sent, this));
    }
};

TEST_F(QuarnSocketsFuzzTest, StreamsOfAPeer) {
    // `input` advances in the inner loop, 200 pieces to a connection, so the total is rounded up:
    // 250 inputs run as 400.
    for (uint64_t input = 0; input < inputs_;) {
        FakeTransport* const transport = FakeTransport::Create();
        AsyncSocket* const asock = AsyncBweSocket_Wrap(transport, nullptr);
        ASSERT_NE(nullptr, asock);
        Owner owner;
        AsyncSocket_SetErrorFn(
            asock, [](AsyncSocketError, AsyncSocket*, void*) { FAIL(); }, nullptr);
        owner.Receive(asock);
        std::string sent;
        for (int i = 0; i < 200; i++, input++) {
            if (OneIn(8)) {
                owner.Send(asock);
            }
            if (OneIn(20)) {
                // While the transport is full, answers and sends have to wait as further packets
                // arrive. It resumes on a later turn, unless the draw of one in 20 keeps it full.
                transport->full = true;
            } else if (transport->full) {
                transport->Resume();
            }
            const std::string piece = RandomPiece();
            ASSERT_EQ(piece.size(), piece.empty() ? 0 : transport->Receive(piece));
            sent += piece;
            if (OneIn(4)) {
                Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
            }
        }
        // Without this a transport left full could hold back answers, and the counts below would
        // be compared too early.
        transport->Resume();
        ASSERT_EQ(ASOCKERR_SUCCESS, AsyncSocket_Flush(asock, 0));
        // The same decoder reads both directions: requests in what the peer sent, acknowledgements
        // in what the socket wrote. Sums are compared and not words, because three packets may be
        // answered by one word or by three. The socket's own data packets are in `written` too,
        // and are skipped by their length.
        const Stream asked = Stream::Decode(sent, false);
        const Stream answers = Stream::Decode(transport->written, true);
        // ASSERT_TRUE keeps the payloads, which can be long, out of the message. `input` has
        // already moved past the 200 pieces of this connection.
        ASSERT_TRUE(asked.payload == owner.received) << "before input " << input;
        ASSERT_EQ(asked.packets, answers.packets) << "before input " << input;
        ASSERT_EQ(asked.probes, answers.probes) << "before input " << input;
        AsyncSocket_Close(asock);
        // Closing has to give back the buffers of all sends, also of those that were never
        // written.
        ASSERT_EQ(0, owner.buffersOut);
        AsyncSocket_Release(transport);
    }
}

// ---- Setup data ------------------------------------------------------------------------------

TEST_F(QuarnSocketsFuzzTest, SetupData) {
    for (uint64_t input = 0; input < inputs_; input++) {
        // Each block has memory of its own, so that the sanitizer sees its end.
        std::vector<uint8_t> block(Random(OneIn(10) ? 400 : 20));
        for (uint8_t& byte : block) {
            // Half of the bytes are below 8, which makes matching types and lengths that fit the
            // block likely. The others supply the 0x80 of minor elements and lengths that reach
            // too far.
            byte = static_cast<uint8_t>(OneIn(2) ? Random(8) : generator());
        }
        const auto type = static_cast<uint8_t>(Random(8));
        std::span<const uint8_t> value;
        for (const auto find : {QuarnSocketGetTLVValue, QuarnSocketGetMinorTLVValue}) {
            // A value that is found must lie wholly inside the block, and a failed search must
            // leave the span empty, though the search before it may have filled it.
            if (find(block, type, &value)) {
                ASSERT_GE(value.data(), block.data());
                ASSERT_LE(value.data() + value.size(), block.data() + block.size());
            } else {
                ASSERT_TRUE(value.empty());
            }
        }
        // The results don't matter here, only that no memory outside the block or `text` is
        // touched. `text` is short enough for many values to be clipped.
        uint32_t number;
        char text[8];
        uint8_t length;
        (void)QuarnSocketGetMinorTLVInt(block, type, &number);
        (void)QuarnSocketGetMinorTLVString(block, type, text, &length);
    }
}

}  // namespace
