#include "lib/vnc/vnc.h"

#include <gtest/gtest.h>

#include <cmath>

#include "lib/crypto/des.h"
#include "lib/misc/random.h"
#include "lib/vnc/testing/rfbClient.h"
#include "lib/vnc/testing/vncOwner.h"

namespace {

constexpr uint32_t kBlue = 0x2040C0;
constexpr uint32_t kRed = 0xC02010;

// What screens show: text, a window's plain areas, a photograph, and noise. The size is none that
// tiles like.
constexpr int kWidth = 333;
constexpr int kHeight = 187;
void DrawDesktop(VNCOwner* owner) {
    RandomPCG32 random;
    Random_PCG32Seed(&random, 7, 1);
    for (int y = 0; y < kHeight; y++) {
        for (int x = 0; x < kWidth; x++) {
            uint32_t colour = kBlue;
            if (x < 100 && y < 90) {  // text
                colour = (x * 7 ^ y * 13) % 5 == 0 ? 0xAAAAAA : 0;
            } else if (x >= 200 && y < 90) {  // a photograph
                colour = static_cast<uint32_t>(128 + 100 * std::sin(x / 17.0)) << 16 |
                         static_cast<uint32_t>(y * 2) << 8 | static_cast<uint32_t>(x % 256);
            } else if (y >= 150) {
                colour = Random_PCG32Next(&random) & 0xFFFFFF;
            } else if (y >= 120) {  // a few colours in long runs
                colour = 0x101010U * static_cast<uint32_t>(x / 13 % 11 + y % 3);
            }
            owner->pixels[static_cast<size_t>(y * kWidth + x)] = colour;
        }
    }
    owner->Changed({0, 0, kWidth, kHeight});
}

int Difference(uint32_t a, uint32_t b) {
    int most = 0;
    for (unsigned shift = 0; shift < 24; shift += 8) {
        most = std::max(most, std::abs(static_cast<int>(a >> shift & 0xFF) -
                                       static_cast<int>(b >> shift & 0xFF)));
    }
    return most;
}

// The largest difference of a channel between what the client has and what the guest shows.
int WorstPixel(const RfbClient& client, const VNCOwner& owner) {
    if (client.pixels.size() != owner.pixels.size()) {
        return 256;
    }
    int worst = 0;
    for (size_t i = 0; i < client.pixels.size(); i++) {
        worst = std::max(worst, Difference(client.pixels[i], owner.pixels[i]));
    }
    return worst;
}

constexpr VNCPixelFormat kNative;
constexpr VNCPixelFormat kBigEndian = {.isBigEndian = true};
constexpr VNCPixelFormat kHighBytes = {.redShift = 24, .greenShift = 16, .blueShift = 8};
constexpr VNCPixelFormat kHighBytesBigEndian = {
    .isBigEndian = true, .redShift = 8, .greenShift = 16, .blueShift = 24};
constexpr VNCPixelFormat kDepth32 = {.depth = 32};
constexpr VNCPixelFormat k565 = {.bitsPerPixel = 16,
                                 .depth = 16,
                                 .redMax = 31,
                                 .greenMax = 63,
                                 .blueMax = 31,
                                 .redShift = 11,
                                 .greenShift = 5};
constexpr VNCPixelFormat k565BigEndian = {.bitsPerPixel = 16,
                                          .depth = 16,
                                          .isBigEndian = true,
                                          .redMax = 31,
                                          .greenMax = 63,
                                          .blueMax = 31,
                                          .redShift = 11,
                                          .greenShift = 5};

TEST(VNCServer, EveryEncodingShowsThePicture) {
    const struct {
        const char* name;
        VNCPixelFormat format;
        int worst;  // what the format can't tell
    } formats[] = {
        {"native", kNative, 0},
        {"big-endian", kBigEndian, 0},
        {"colours in the high bytes", kHighBytes, 0},
        {"the same, big-endian", kHighBytesBigEndian, 0},
        {"depth 32", kDepth32, 0},
        {"5-6-5", k565, 5},
        {"5-6-5, big-endian", k565BigEndian, 5},
        {"8 bits", VNC_INDEXED_COLOURS, 43},
        {"indexes", {.bitsPerPixel = 8, .depth = 8, .isTrueColour = false}, 43},
    };
    for (const int32_t encoding : {RFB_RAW, RFB_ZRLE, RFB_TIGHT}) {
        for (const auto& format : formats) {
            SCOPED_TRACE(std::string(format.name) + ", encoding " + std::to_string(encoding));
            VNCOwner owner;
            owner.SetScreen(kWidth, kHeight, 0);
            DrawDesktop(&owner);
            ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
            RfbClient client(owner.Transport());
            ASSERT_TRUE(client.Open()) << client.error();
            client.SetPixelFormat(format.format);
            if (!format.format.isTrueColour) {
                ASSERT_TRUE(client.ReadMessage()) << client.error();  // the colours
                client.UseFormat(VNC_INDEXED_COLOURS);
            }
            client.SetEncodings({encoding, RFB_COMPRESSION_0 + 6});
            client.RequestUpdate(false);
            ASSERT_TRUE(client.ReadUpdate()) << client.error();
            EXPECT_LE(WorstPixel(client, owner), format.worst);
            EXPECT_EQ(client.rects[0], encoding);
            // The streams go on: a second update must decode too, and hold only what has changed.
            const uint64_t before = client.bytesRead;
            owner.Fill({40, 40, 60, 50}, kRed);
            ASSERT_TRUE(client.WaitFor([&] { return WorstPixel(client, owner) <= format.worst; }))
                << client.error();
            EXPECT_LT(client.bytesRead - before, 5000U);
        }
    }
}

TEST(VNCServer, PhotographsAreJpegIfTheClientAllowsIt) {
    for (const bool isLossless : {false, true}) {
        VNCOwner owner({.isLossless = isLossless});
        owner.SetScreen(kWidth, kHeight, 0);
        DrawDesktop(&owner);
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        RfbClient client(owner.Transport());
        ASSERT_TRUE(client.Open()) << client.error();
        client.SetEncodings({RFB_TIGHT, RFB_JPEG_QUALITY_9});
        client.RequestUpdate(false);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
        EXPECT_EQ(WorstPixel(client, owner) == 0, isLossless);
        // Few colours stay sharp all the same.
        EXPECT_EQ(client.At(5, 5), owner.pixels[5 * kWidth + 5]);
        EXPECT_LT(Difference(client.At(250, 45), owner.pixels[45 * kWidth + 250]), 24);
    }
}

TEST(VNCServer, LetsNobodyInWithoutThePassword) {
    const struct {
        const char* password;
        int version;
        const char* error;  // null: the client is in
    } cases[] = {
        {"secret", 8, nullptr},
        {"secret", 7, nullptr},
        {"secret", 3, nullptr},
        {"Secret", 8, "refused: Authentication failed"},
        {"Secret", 7, "refused"},
        {"Secret", 3, "refused"},
        {"", 8, "the server asks for another way in"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.password) + " in version " + std::to_string(c.version));
        VNCOwner owner({.name = "Größe", .key = Des_SetKey("secret", DesMode::Encrypt)});
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        RfbClient client(owner.Transport());
        EXPECT_EQ(client.Open(c.password, c.version), c.error == nullptr);
        EXPECT_EQ(client.error(), c.error == nullptr ? "" : c.error);
        EXPECT_EQ(client.name, c.error == nullptr ? "Größe" : "");
    }
    // A client that takes the other way all the same.
    VNCOwner owner({.key = Des_SetKey("secret", DesMode::Encrypt)});
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    const std::string hello = "RFB 003.008\n\x01\x01";
    owner.fromClient.assign(hello.begin(), hello.end());
    owner.Settle();
    EXPECT_EQ(owner.result, VNC_BAD_SECURITY);
}

TEST(VNCServer, SurvivesWhateverAClientSends) {
    RandomPCG32 random;
    Random_PCG32Seed(&random, 2026, 1);
    for (int round = 0; round < 3000; round++) {
        VNCOwner owner;
        owner.SetScreen(100, 60, kBlue);
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        std::string bytes;
        if (round % 8 != 0) {
            bytes = "RFB 003.008\n\x01\x01";
        }
        // Messages of the right types, with anything in them.
        static constexpr uint8_t kTypes[] = {0, 2, 3, 3, 4, 5, 6, 150, 248, 251, 255};
        for (int i = 0; i < 60; i++) {
            bytes += static_cast<char>(kTypes[Random_PCG32Next(&random) % std::size(kTypes)]);
            for (uint32_t rest = Random_PCG32Next(&random) % 24; rest > 0; rest--) {
                const uint32_t value = Random_PCG32Next(&random);
                bytes += static_cast<char>((value & 0x300) != 0 ? value & 3 : value);
            }
        }
        owner.fromClient.assign(bytes.begin(), bytes.end());
        for (int step = 0; step < 500 && owner.Step(); step++) {
            if (step % 50 == 0) {
                owner.Fill({step % 90, 10, step % 90 + 10, 20}, kRed);
            }
        }
    }
}

TEST(VNCServer, AClientThatDoesNotReadCostsLittle) {
    VNCOwner owner;
    owner.SetScreen(1920, 1080, 0);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_RAW, RFB_FENCE});
    client.RequestUpdate(false);
    owner.isStalled = true;
    owner.Settle();
    const auto waiting = [&] {
        size_t bytes = 0;
        for (const auto& [buffer, length] : owner.unsent) {
            bytes += length;
        }
        return bytes;
    };
    EXPECT_GT(waiting(), 100000U);
    EXPECT_LT(waiting(), 500000U);
    // Its keys still arrive, but not a flood of questions.
    client.Key('a', true);
    owner.Settle();
    EXPECT_EQ(owner.keys.size(), 1U);
    for (int i = 0; i < 100000; i++) {
        client.Fence(RFB_FENCE_REQUEST, "0123456789012345678901234567890123456789");
    }
    owner.Settle();
    EXPECT_LT(waiting(), 2000000U);
    EXPECT_GT(owner.fromClient.size(), 1000000U);
    // All is well again when it reads.
    owner.isStalled = false;
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    client.RequestUpdate(true);
    owner.Fill({0, 0, 10, 10}, kRed);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    EXPECT_EQ(client.At(5, 5), kRed);
}

TEST(VNCServer, AnIdleScreenCostsNothing) {
    VNCOwner owner;
    owner.SetScreen(640, 480, kBlue);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.RequestUpdate(false);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    client.RequestUpdate(true);
    owner.Settle();  // which ends: nothing asks to be polled
    const unsigned before = owner.updateSteps;
    owner.Settle();
    EXPECT_EQ(owner.updateSteps, before);
    EXPECT_FALSE(owner.isPolling);
    EXPECT_TRUE(owner.toClient.empty());
}

TEST(VNCServer, SendsUpdatesAtTheWantedRate) {
    VNCOwner owner({.maxFps = 10});
    owner.SetScreen(64, 64, 0);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    const int64_t start = owner.now;
    for (uint32_t i = 0; i < 50; i++) {
        owner.Fill({0, 0, 64, 64}, i);
        client.RequestUpdate(true);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
    }
    EXPECT_NEAR(static_cast<double>(owner.now - start), 5e6, 3e5);
}

TEST(VNCServer, TellsOfANewSize) {
    const struct {
        const char* name;
        int32_t encoding;
        bool follows;
    } cases[] = {
        {"extended", RFB_EXTENDED_DESKTOP_SIZE, true},
        {"plain", RFB_DESKTOP_SIZE, true},
        {"a client that can't follow", RFB_RAW, false},
    };
    for (const auto& c : cases) {
        for (const int32_t end : {RFB_LAST_RECT, RFB_RAW}) {
            SCOPED_TRACE(c.name);
            VNCOwner owner;
            owner.SetScreen(800, 600, kBlue);
            ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
            RfbClient client(owner.Transport());
            ASSERT_TRUE(client.Open()) << client.error();
            client.SetEncodings({RFB_RAW, c.encoding, end});
            client.RequestUpdate(false);
            // In the middle of an update.
            while (owner.toClient.size() < 200000) {
                ASSERT_TRUE(owner.Step());
            }
            owner.SetScreen(720, 400, kRed);
            const int width = c.follows ? 720 : 800;
            ASSERT_TRUE(client.WaitFor([&] {
                return client.width == width && client.At(700, 390) == kRed;
            })) << client.error();
            EXPECT_EQ(client.height, c.follows ? 400 : 600);
            if (!c.follows) {  // nothing of the old picture is left beside the new one
                ASSERT_TRUE(client.WaitFor([&] { return client.At(799, 599) == 0; }));
                EXPECT_EQ(client.At(10, 450), 0U);
            }
        }
    }
}

TEST(VNCServer, ShowsSeveralScreensAsOne) {
    VNCOwner owner;
    const std::vector<uint32_t> left(100 * 50, kBlue);
    const std::vector<uint32_t> right(60 * 70, kRed);
    const VNCScreen screens[] = {{{-100, 10, 0, 60}, left.data(), 400},
                                 {{0, 0, 60, 70}, right.data(), 240}};
    ASSERT_EQ(VNCEncode_ServerSetTopology(owner.server.get(), screens), VNC_SUCCESS);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_ZRLE, RFB_EXTENDED_DESKTOP_SIZE});
    client.RequestUpdate(false);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    EXPECT_EQ(client.width, 160);
    EXPECT_EQ(client.height, 70);
    EXPECT_EQ(client.At(99, 10), kBlue);
    EXPECT_EQ(client.At(100, 10), kRed);
    EXPECT_EQ(client.At(99, 9), 0U);
    EXPECT_EQ(client.screens, (std::vector<miBox>{{0, 10, 100, 60}, {100, 0, 160, 70}}));

    client.SetDesktopSize(1024, 768);
    ASSERT_TRUE(client.WaitFor([&] { return client.sizeReason == RFB_SIZE_BY_CLIENT; }));
    EXPECT_EQ(client.sizeStatus, RFB_SIZE_FORWARDED);
    EXPECT_EQ(owner.layout, (std::vector<miBox>{{0, 0, 1024, 768}}));
    client.SetDesktopSize(0, 768);
    ASSERT_TRUE(client.WaitFor([&] { return client.sizeStatus == RFB_SIZE_INVALID; }));
}

TEST(VNCServer, ClientsDrawTheCursorIfTheyCan) {
    constexpr uint32_t kWhite = 0xFFFFFFFF;
    const VNCCursor cursor = {2, 2, 1, 0, {kWhite, kWhite, 0, 0x80800000}};
    for (const int32_t encoding : {RFB_RAW, RFB_CURSOR, RFB_CURSOR_WITH_ALPHA}) {
        SCOPED_TRACE(encoding);
        VNCOwner owner;
        owner.SetScreen(64, 64, 0x0000FF);
        VNCEncode_ServerSetCursor(owner.server.get(), cursor);
        VNCEncode_ServerSetCursorPosition(owner.server.get(), 10, 20);
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        RfbClient client(owner.Transport());
        ASSERT_TRUE(client.Open()) << client.error();
        client.SetEncodings({RFB_RAW, encoding});
        client.RequestUpdate(false);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
        if (encoding == RFB_RAW) {
            EXPECT_EQ(client.At(9, 20), 0xFFFFFFU);
            EXPECT_EQ(client.At(10, 21), 0x80007FU);  // half covered
            VNCEncode_ServerSetCursorPosition(owner.server.get(), 40, 20);
            ASSERT_TRUE(client.WaitFor([&] { return client.At(39, 20) == 0xFFFFFF; }));
            EXPECT_EQ(client.At(9, 20), 0x0000FFU);
            continue;
        }
        EXPECT_EQ(client.At(9, 20), 0x0000FFU);
        ASSERT_EQ(client.cursor.argb.size(), 4U);
        EXPECT_EQ(client.cursor.hotX, 1);
        EXPECT_EQ(client.cursor.argb[0], kWhite);
        EXPECT_EQ(client.cursor.argb[2], 0U);
        EXPECT_EQ(client.cursor.argb[3], encoding == RFB_CURSOR ? 0xFF800000 : cursor.argb[3]);
        VNCEncode_ServerSetCursor(owner.server.get(), {});
        ASSERT_TRUE(client.WaitFor([&] { return client.cursor.updates == 2; }));
        EXPECT_TRUE(client.cursor.argb.empty());
    }
}

TEST(VNCServer, UpdatesComeUnaskedWhenTheClientWantsIt) {
    VNCOwner owner;
    owner.SetScreen(64, 64, 0);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_RAW, RFB_FENCE, RFB_CONTINUOUS_UPDATES});
    client.EnableContinuousUpdates(true);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    EXPECT_TRUE(client.offersContinuousUpdates);
    for (uint32_t i = 1; i < 40; i++) {
        owner.Fill({0, 0, 9, 9}, i);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
        EXPECT_EQ(client.At(3, 3), i);
    }
    // Nobody confirms what is sent from here on, so little more comes.
    owner.Settle();
    owner.toClient.clear();
    for (uint32_t i = 0; i < 100; i++) {
        owner.Fill({0, 0, 9, 9}, i + 100);
        owner.Settle();
    }
    EXPECT_LT(owner.toClient.size(), 20U * 16 * 16 * 4);
    EXPECT_GT(owner.toClient.size(), 0U);
}

TEST(VNCServer, AnswersFencesBetweenUpdates) {
    VNCOwner owner;
    owner.SetScreen(800, 600, kBlue);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_RAW, RFB_FENCE, RFB_LED_STATE, RFB_EXTENDED_KEYS});
    client.RequestUpdate(false);
    while (owner.toClient.size() < 200000) {
        ASSERT_TRUE(owner.Step());
    }
    client.Fence(RFB_FENCE_REQUEST | RFB_FENCE_BLOCK_BEFORE, "here");
    VNCEncode_ServerSetLEDState(owner.server.get(), 5);
    ASSERT_EQ(VNCEncode_ServerSetCutText(owner.server.get(), "Tür 日"), VNC_SUCCESS);
    ASSERT_TRUE(client.WaitFor([&] { return client.leds == 5; })) << client.error();
    EXPECT_EQ(client.fences, std::vector<std::string>{"here"});
    EXPECT_EQ(client.cutText, "T\xFCr ?");
    EXPECT_TRUE(client.takesScancodes);
}

TEST(VNCServer, TakesTextFromTheClient) {
    VNCOwner owner;
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.CutText(std::string("T\xFCr\0!", 5));
    owner.Settle();
    EXPECT_EQ(owner.cutText, "Tür!");
    client.CutText(std::string(300000, 'x'));
    client.Key('a', true);  // the next message is found
    owner.Settle();
    EXPECT_EQ(owner.cutText, std::string(65536, 'x'));
    EXPECT_EQ(owner.keys.size(), 1U);
}

}  // namespace
