/*
 * Runs a VNC server against a scripted client inside one process and checks what the client ends
 * up holding. Most tests follow the same path: a VNCOwner gets a screen and settings, the server
 * starts, an RfbClient connects over the owner's transport, states its encodings and asks for an
 * update, and its pixels are then compared with the owner's. The owner also carries the state that
 * tests look into directly: the queues in both directions, the clock, and the keys, text and
 * layouts that came from the client. Order matters, since messages wait in those queues until the
 * client reads or the owner is stepped or settled. One test drives VNCRough alone, against a plain
 * table of tiles. Random numbers come from fixed seeds, so a failure can be repeated.
 */
#include "lib/vnc/vnc.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <utility>

#include "lib/crypto/des.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/random.h"
#include "lib/vnc/testing/rfbClient.h"
#include "lib/vnc/testing/vncOwner.h"
#include "lib/vnc/vncRough.h"

namespace {

// Pixels are 0xRRGGBB: here red is 0x20, green 0x40 and blue 0xC0.
constexpr uint32_t kBlue = 0x2040C0;
constexpr uint32_t kRed = 0xC02010;

// What screens show: text, a window's plain areas, a photograph, and noise. The size is none that
// tiles like.
constexpr int kWidth = 333;
// Neither side divides by 8 or 16: 333 leaves 5 and 13, 187 leaves 3 and 11. So the right and
// bottom edges have partial tiles.
constexpr int kHeight = 187;
// Writes rows of kWidth pixels straight into the owner's buffer, so the owner must already have a
// screen of kWidth by kHeight. What no branch claims stays plain blue: the middle at the top and
// the band from row 90 to 119.
void DrawDesktop(VNCOwner* owner) {
    RandomPCG32 random;
    Random_PCG32Seed(&random, 7, 1);
    for (int y = 0; y < kHeight; y++) {
        for (int x = 0; x < kWidth; x++) {
            uint32_t colour = kBlue;
            if (x < 100 && y < 90) {  // text
                // Two colours only. In row 0, x = 0 gives 0 and x = 5 gives 35, both grey, while x
                // = 1 gives 7, which leaves 2 and is black.
                colour = (x * 7 ^ y * 13) % 5 == 0 ? 0xAAAAAA : 0;
            } else if (x >= 200 && y < 90) {  // a photograph
                // Each channel stays within its byte: red swings between 28 and 228, and green
                // reaches 178 in row 89. Blue wraps from 255 to 0 at x = 256, which puts one hard
                // edge into the smooth area.
                colour = static_cast<uint32_t>(128 + 100 * std::sin(x / 17.0)) << 16 |
                         static_cast<uint32_t>(y * 2) << 8 | static_cast<uint32_t>(x % 256);
            } else if (y >= 150) {
                // The mask keeps the unused top byte zero, so that pixels can also be compared
                // whole.
                colour = Random_PCG32Next(&random) & 0xFFFFFF;
            } else if (y >= 120) {  // a few colours in long runs
                // The factor is at most 10 + 2 = 12, giving 0xC0C0C0, so nothing carries from one
                // channel into the next. That makes 13 greys, in runs of 13 pixels.
                colour = 0x101010U * static_cast<uint32_t>(x / 13 % 11 + y % 3);
            }
            owner->pixels[static_cast<size_t>(y * kWidth + x)] = colour;
        }
    }
    // The loop writes behind the server's back; this call is what reports the new pixels.
    owner->Changed({0, 0, kWidth, kHeight});
}

// Takes the largest of the three channel differences and ignores the top byte. For kBlue and kRed
// they are 0xC0 - 0x10 = 176, 0x40 - 0x20 = 32 and 0xC0 - 0x20 = 160, so the result is 176.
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
        // One more than two channels can differ by, so a client of the wrong size fails every
        // tolerance, and a wait for a good picture goes on until the size is right.
        return 256;
    }
    int worst = 0;
    for (size_t i = 0; i < client.pixels.size(); i++) {
        worst = std::max(worst, Difference(client.pixels[i], owner.pixels[i]));
    }
    return worst;
}

// Everything here is the default of VNCPixelFormat; the formats below name only what departs from
// it.
constexpr VNCPixelFormat kNative;
constexpr VNCPixelFormat kBigEndian = {.isBigEndian = true};
// Red is in bits 24 to 31 and the lowest byte is unused, so code that takes the colours to be in
// the low 24 bits shows wrong ones.
constexpr VNCPixelFormat kHighBytes = {.redShift = 24, .greenShift = 16, .blueShift = 8};
// The shifts run the other way round from kHighBytes. Sent with the highest byte first, a pixel is
// blue, green, red and then the unused byte.
constexpr VNCPixelFormat kHighBytesBigEndian = {
    .isBigEndian = true, .redShift = 8, .greenShift = 16, .blueShift = 24};
constexpr VNCPixelFormat kDepth32 = {.depth = 32};
// Red has bits 11 to 15 and green bits 5 to 10. Blue has five bits too, at the default shift.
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

// Tries each encoding with each format, with a fresh server and client every time, so no
// compression stream or colour table carries over from one case to the next.
TEST(VNCServer, EveryEncodingShowsThePicture) {
    const struct {
        const char* name;
        VNCPixelFormat format;
        // The largest channel difference that passes. With 31 steps, 5-6-5 has levels about 8.2
        // apart, so the nearest one is up to about 4 away, and 5 leaves room for rounding.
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
            // Without true colour a pixel is an index, and the server must send its colour table
            // before any picture. The client reads that message first, then decodes the indexes as
            // the fixed 8-bit format they stand for.
            if (!format.format.isTrueColour) {
                ASSERT_TRUE(client.ReadMessage()) << client.error();  // the colours
                client.UseFormat(VNC_INDEXED_COLOURS);
            }
            client.SetEncodings({encoding, RFB_COMPRESSION_0 + 6});
            // False asks for the whole picture, true only for what has changed since the last
            // update.
            client.RequestUpdate(false);
            ASSERT_TRUE(client.ReadUpdate()) << client.error();
            EXPECT_LE(WorstPixel(client, owner), format.worst);
            // A right picture isn't enough: a server that fell back to another encoding would show
            // the same pixels, so the first rectangle must really use the one asked for.
            EXPECT_EQ(client.rects[0], encoding);
            // The streams go on: a second update must decode too, and hold only what has changed.
            const uint64_t before = client.bytesRead;
            owner.Fill({40, 40, 60, 50}, kRed);
            ASSERT_TRUE(client.WaitFor([&] { return WorstPixel(client, owner) <= format.worst; }))
                << client.error();
            // The whole picture would be 333 * 187 * 4 = 249084 bytes when raw. The filled box has
            // 20 by 10 pixels, and even widened to 32 by 32 it would take only 4096.
            EXPECT_LT(client.bytesRead - before, 5000U);
        }
    }
}

// The client offers JPEG in both rounds. The owner's isLossless overrules that offer, so only the
// lossy round may differ from the guest's screen.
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
        // Demands both directions: exact if lossless, and truly inexact if not, which shows that
        // JPEG was used at all. It looks at the first update, before anything is sent again to
        // sharpen it.
        EXPECT_EQ(WorstPixel(client, owner) == 0, isLossless);
        // Few colours stay sharp all the same.
        EXPECT_EQ(client.At(5, 5), owner.pixels[5 * kWidth + 5]);
        // This point lies in the photograph, which begins at x = 200 and ends above row 90.
        // Quality 9 may blur it, but by less than 24 in a channel.
        EXPECT_LT(Difference(client.At(250, 45), owner.pixels[45 * kWidth + 250]), 24);
    }
}

// A picture sent roughly at first must be sent again until it is exact, and then the server must
// fall silent.
TEST(VNCServer, AStillPictureBecomesExact) {
    VNCOwner owner;
    owner.SetScreen(kWidth, kHeight, 0);
    DrawDesktop(&owner);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_TIGHT, RFB_JPEG_QUALITY_0});
    // Leaves an incremental request open and lets the owner run until it has no more to do. The
    // server is idle if it neither answered that request nor asks to be polled again. The request
    // stays open after the call.
    const auto isIdle = [&] {
        client.RequestUpdate(true);
        owner.Settle();
        return owner.toClient.empty() && !owner.isPolling;
    };
    client.RequestUpdate(false);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    EXPECT_GT(WorstPixel(client, owner), 0);
    // A clock beside it doesn't keep it from that.
    const int64_t start = owner.now;
    // The clock is an 8 by 8 box in the plain blue band, away from the photograph and the noise.
    // Each round changes it and asks again; the limit of 1000 ends the loop if the rest never
    // sharpens.
    for (uint32_t i = 0; i < 1000 && WorstPixel(client, owner) > 0; i++) {
        owner.Fill({0, 100, 8, 108}, i);
        client.RequestUpdate(true);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
    }
    EXPECT_EQ(WorstPixel(client, owner), 0);
    // The owner's clock counts microseconds, so the whole picture has to be exact within two
    // seconds.
    EXPECT_LT(owner.now - start, 2'000'000);
    EXPECT_TRUE(isIdle());

    // What the client has got exactly isn't sent again.
    owner.Fill({0, 0, kWidth, kHeight}, kBlue);
    // No new request is needed: the one that isIdle left open is answered now. One colour arrives
    // exactly at once, so there is nothing to sharpen afterwards.
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    EXPECT_EQ(WorstPixel(client, owner), 0);
    EXPECT_TRUE(isIdle());
}

// Rough and copied tiles against a plain model of each tile.
TEST(VNCRough, KnowsWhatIsDue) {
    constexpr int32_t kSize = 24 * VNC_TILE_SIZE;
    RandomPCG32 random;
    Random_PCG32Seed(&random, 3, 1);
    const auto pick = [&](int32_t end) {
        return static_cast<int32_t>(Random_PCG32Next(&random) % static_cast<uint32_t>(end));
    };
    VNCRough rough;
    // Three pixels short of 24 tiles, 189 instead of 192, so the last row and column of tiles are
    // cut by the edge. The boxes passed to Sent still reach to 192.
    rough.Reset(kSize - 3, kSize - 3);
    std::array<std::array<bool, 24>, 24> isRough = {};
    for (int step = 0; step < 200; step++) {
        const int32_t x = pick(24);
        const int32_t y = pick(24);
        // At least one tile in each direction and never past the 24th: with x = 20, pick(4) gives
        // 0 to 3, so x2 is 21 to 24.
        const miBox tiles = {x, y, x + 1 + pick(24 - x), y + 1 + pick(24 - y)};
        const bool isExact = pick(3) == 0;
        rough.Sent({tiles.x1 * VNC_TILE_SIZE, tiles.y1 * VNC_TILE_SIZE, tiles.x2 * VNC_TILE_SIZE,
                    tiles.y2 * VNC_TILE_SIZE},
                   isExact);
        // The last send decides: an exact one clears a tile that was rough, and a rough one marks
        // a tile that was exact.
        for (int32_t row = tiles.y1; row < tiles.y2; row++) {
            std::fill_n(isRough[static_cast<size_t>(row)].begin() + tiles.x1, tiles.x2 - tiles.x1,
                        !isExact);
        }
    }
    // A copy takes its source's state with it.
    rough.Copied({0, 0, 80, 80}, {80, 80});
    for (size_t row = 0; row < 10; row++) {
        std::copy_n(isRough[row + 10].begin() + 10, 10, isRough[row].begin());
    }
    // Being rough isn't enough to be due. Nothing may be handed out before the first pass, nor
    // between it and the second a second later; only after that does the loop below find tiles.
    for (const int64_t nowUs : {1'000'000, 2'000'000}) {
        EXPECT_TRUE(rough.TakeDue({128, 64}, 1).empty());
        rough.Pass(nowUs);
    }
    while (rough.IsDue()) {
        for (const miBox& box : rough.TakeDue({128, 64}, 3)) {
            EXPECT_TRUE(Rect_Width(box) <= 128 && Rect_Height(box) <= 64);
            // These divisions count whole tiles. A box cut off at pixel 189 would give 189 / 8 =
            // 23 and miss the last tile, which the check after the loop would then find still
            // rough.
            for (int32_t y = box.y1 / VNC_TILE_SIZE; y < box.y2 / VNC_TILE_SIZE; y++) {
                for (int32_t x = box.x1 / VNC_TILE_SIZE; x < box.x2 / VNC_TILE_SIZE; x++) {
                    bool& tile = isRough[static_cast<size_t>(y)][static_cast<size_t>(x)];
                    // Clears the tile as it checks it, so this fails both for a tile that was
                    // exact and for one handed out twice.
                    EXPECT_TRUE(std::exchange(tile, false)) << x << ", " << y;
                }
            }
        }
    }
    // The other half of the check: no rough tile was left out.
    EXPECT_EQ(isRough, (decltype(isRough){}));
    // Tiles that were taken don't come back on a later pass.
    rough.Pass(3'000'000);
    EXPECT_FALSE(rough.IsAny());
}

// Covers protocol versions 3.8, 3.7 and 3.3, which differ in how the two sides agree on security
// and in how a failure is told.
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
        // The password reaches the server as a ready DES key. The name has letters outside ASCII,
        // to see that its bytes arrive unchanged.
        VNCOwner owner({.name = "Größe", .key = Des_SetKey("secret", DesMode::Encrypt)});
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        RfbClient client(owner.Transport());
        EXPECT_EQ(client.Open(c.password, c.version), c.error == nullptr);
        EXPECT_EQ(client.error(), c.error == nullptr ? "" : c.error);
        // The name belongs to the message that follows a successful login, so a refused client
        // must not have learned it.
        EXPECT_EQ(client.name, c.error == nullptr ? "Größe" : "");
    }
    // Here the server turns the client away before any authentication. At that stage each of the
    // three versions has room for a reason, so the text arrives in all of them.
    for (const int version : {8, 7, 3}) {
        VNCOwner owner({.refusal = "Not you"});
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        RfbClient client(owner.Transport());
        EXPECT_FALSE(client.Open("", version));
        EXPECT_EQ(client.error(), "refused: Not you") << version;
        EXPECT_EQ(owner.result, VNC_REFUSED);
    }
    // A client that takes the other way all the same.
    VNCOwner owner({.key = Des_SetKey("secret", DesMode::Encrypt)});
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    // The version line of 12 bytes, then security type 1, which is none, then the byte that starts
    // the session. It is put into the queue by hand because RfbClient picks from what the server
    // offers.
    const std::string hello = "RFB 003.008\n\x01\x01";
    owner.fromClient.assign(hello.begin(), hello.end());
    owner.Settle();
    EXPECT_EQ(owner.result, VNC_BAD_SECURITY);
}

// Feeds the server messages that are partly well formed and partly random, while the screen
// changes under it. No answer is checked; what counts is that it runs through and that enough
// messages are taken in.
TEST(VNCServer, SurvivesWhateverAClientSends) {
    // The length of each message, and where and in how many bytes it tells how many items of what
    // size follow.
    static constexpr struct {
        uint8_t type;
        size_t length;
        size_t countAt;
        size_t countBytes;
        size_t itemSize;
    } kMessages[] = {
        {RFB_SET_PIXEL_FORMAT, 20, 0, 0, 0}, {RFB_SET_ENCODINGS, 4, 2, 2, 4},
        {RFB_UPDATE_REQUEST, 10, 0, 0, 0},   {RFB_UPDATE_REQUEST, 10, 0, 0, 0},
        {RFB_KEY_EVENT, 8, 0, 0, 0},         {RFB_POINTER_EVENT, 6, 0, 0, 0},
        {RFB_CLIENT_CUT_TEXT, 8, 4, 4, 1},   {RFB_ENABLE_CONTINUOUS_UPDATES, 10, 0, 0, 0},
        {RFB_CLIENT_FENCE, 9, 8, 1, 1},      {RFB_SET_DESKTOP_SIZE, 8, 6, 1, 16},
        {RFB_CLIENT_EXTENDED, 12, 0, 0, 0},
    };
    static constexpr int32_t kEncodings[] = {RFB_RAW,
                                             RFB_TIGHT,
                                             RFB_ZRLE,
                                             RFB_JPEG_QUALITY_0 + 5,
                                             RFB_CURSOR,
                                             RFB_DESKTOP_SIZE,
                                             RFB_FENCE,
                                             RFB_EXTENDED_DESKTOP_SIZE,
                                             RFB_LAST_RECT,
                                             RFB_LED_STATE,
                                             RFB_COPY_RECT,
                                             RFB_POINTER_MOVEMENT,
                                             RFB_CONTINUOUS_UPDATES};
    RandomPCG32 random;
    Random_PCG32Seed(&random, 2026, 1);
    const auto pick = [&](size_t count) { return Random_PCG32Next(&random) % count; };
    unsigned messages = 0;
    for (int round = 0; round < 1000; round++) {
        VNCOwner owner;
        owner.SetScreen(100, 60, kBlue);
        for (uint32_t& pixel : owner.pixels) {  // which makes a JPEG picture
            pixel = Random_PCG32Next(&random) & 0xFFFFFF;
        }
        VNCEncode_ServerSetPointerMode(owner.server.get(), static_cast<VNCPointerMode>(pick(2)));
        ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
        // One round in eight skips the greeting, so that the random bytes meet the handshake
        // instead of the session.
        std::string hello = round % 8 == 0 ? "" : "RFB 003.008\n\x01\x01";
        owner.fromClient.assign(hello.begin(), hello.end());
        // A round ends early once the server has given up on the client, since nothing more would
        // be read. Only messages sent before that are counted.
        for (int i = 0; i < 100 && owner.result == VNC_SUCCESS; i++, messages++) {
            const auto& message = kMessages[pick(std::size(kMessages))];
            std::vector<uint8_t> bytes(message.length);
            for (uint8_t& byte : bytes) {  // small numbers get further than large ones
                byte = static_cast<uint8_t>(pick(3) == 0 ? pick(256) : pick(3));
            }
            bytes[0] = message.type;
            const size_t items = pick(4);
            // Mostly the count matches the items that follow. About once in 50 it keeps its random
            // bytes, so the server waits for data that isn't there or takes the items for new
            // messages.
            if (message.countBytes > 0 && pick(50) != 0) {
                StoreBigEndian(&bytes[message.countAt], items, message.countBytes);
            }
            // Fills the items with encodings, four bytes at a time, and cuts the last piece to
            // fit. Three items of one byte get 3 bytes; two screens of 16 bytes get eight
            // encodings. Without a count the item size is 0 and nothing is added.
            for (size_t item = 0; item < items * message.itemSize; item += sizeof(uint32_t)) {
                uint8_t encoding[sizeof(uint32_t)];
                StoreBigEndian(encoding, kEncodings[pick(std::size(kEncodings))]);
                bytes.insert(bytes.end(), encoding,
                             encoding + std::min(sizeof encoding, message.itemSize * items - item));
            }
            // Random bytes rarely make a usable format, so four in five get a real one, written
            // after the type and three bytes of padding.
            if (message.type == RFB_SET_PIXEL_FORMAT && pick(5) != 0) {
                VNCPixelFormatWrite(pick(2) == 0 ? k565 : VNC_INDEXED_COLOURS, &bytes[4]);
            }
            if (message.type == RFB_CLIENT_EXTENDED) {
                bytes[1] = RFB_EXTENDED_KEY_EVENT;
            }
            owner.fromClient.insert(owner.fromClient.end(), bytes.begin(), bytes.end());
            const auto x = static_cast<int>(pick(90));
            // x is at most 89, so the box ends by 99. That fits every screen here, as they are 100
            // to 299 wide and 60 high.
            owner.Fill({x, 10, x + 10, 20}, Random_PCG32Next(&random));
            if (pick(20) == 0) {
                owner.SetScreen(static_cast<int>(pick(200)) + 100, 60, kRed);
            }
            // Twenty steps at most, not until all is settled, so later messages and size changes
            // also arrive in the middle of an update.
            for (int step = 0; step < 20 && owner.Step(); step++) {
            }
        }
    }
    EXPECT_GT(messages, 20000U);  // else too few get past the first ones
}

// Scrolls a part of the screen by some lines, and writes new ones there.
void Scroll(VNCOwner* owner, const miBox& window, int lines, RandomPCG32* random) {
    // The source has to be a copy: when scrolling down, the rows to read from would already be
    // overwritten.
    const std::vector<uint32_t> before = owner->pixels;
    for (int y = window.y1; y < window.y2; y++) {
        const bool isNew = y + lines < window.y1 || y + lines >= window.y2;
        for (int x = window.x1; x < window.x2; x++) {
            const auto at = static_cast<size_t>(y * owner->stride + x);
            // New rows look like text: 3 blank rows in every 16, and black or grey at random in
            // the others. Random content keeps one line from passing for another when the server
            // looks for what moved.
            owner->pixels[at] = isNew
                                    ? (y % 16 < 3 ? 0 : (Random_PCG32Next(random) & 1) * 0xAAAAAA)
                                    : before[static_cast<size_t>((y + lines) * owner->stride + x)];
        }
    }
    // Like a mirror that compares, this leaves out what is the same as before.
    for (int y = 0; y < window.y2; y += VNC_TILE_SIZE) {
        for (int x = 0; x < window.x2; x += VNC_TILE_SIZE) {
            bool isSame = true;
            for (int i = 0; i < VNC_TILE_SIZE * VNC_TILE_SIZE; i++) {
                const auto at = static_cast<size_t>((y + i / 8) * owner->stride + x + i % 8);
                // The first test keeps a tile that hangs below the last row from reading past the
                // buffer. The callers' screen of 720 by 400 is 90 by 50 whole tiles.
                isSame &= at >= before.size() || owner->pixels[at] == before[at];
            }
            if (!isSame) {
                owner->Changed({x, y, x + VNC_TILE_SIZE, y + VNC_TILE_SIZE});
            }
        }
    }
}

// The owner never says that anything scrolled, only which tiles changed. The server has to find
// the movement itself, and the byte limits show whether it did.
TEST(VNCServer, ClientsCopyWhatHasScrolled) {
    VNCOwner owner({.maxFps = 60});
    owner.SetScreen(720, 400, 0);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_RAW, RFB_COPY_RECT, RFB_CURSOR});
    client.RequestUpdate(false);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    RandomPCG32 random;
    Random_PCG32Seed(&random, 5, 1);
    const struct {
        miBox window;
        int lines;
        // Raw pixels make the limits easy to work out. The whole screen is 720 * 400 * 4 = 1152000
        // bytes, 16 new lines are 46080 and 48 are 138240. In the smaller window, sending all
        // would take 520 * 300 * 4 = 624000.
        uint64_t bytes;  // at most; the window has 4 for each pixel
    } cases[] = {
        {{0, 0, 720, 400}, 400, 1200000},  // a page to begin with
        {{0, 0, 720, 400}, 16, 70000},     // a line of text
        {{0, 0, 720, 400}, 16, 70000},     {{0, 0, 720, 400}, 48, 170000},
        {{0, 0, 720, 400}, -16, 70000},     // and back
        {{100, 50, 620, 350}, 16, 200000},  // in a window, whose sides are sent
        {{100, 50, 620, 350}, -7, 200000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.lines);
        const uint64_t before = client.bytesRead;
        Scroll(&owner, c.window, c.lines, &random);
        client.RequestUpdate(true);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
        EXPECT_EQ(WorstPixel(client, owner), 0);
        EXPECT_LT(client.bytesRead - before, c.bytes);
    }
    // The picture stays right when it changes while an update is under way.
    const miBox all = {0, 0, 720, 400};
    for (int round = 0; round < 20; round++) {
        SCOPED_TRACE(round);
        Scroll(&owner, all, 400, &random);
        client.RequestUpdate(true);
        // Stops with about a quarter of the 1152000 bytes queued. What is already queued shows the
        // old picture, so a copy made later must count on what the client will have by then, not
        // on what the guest shows now.
        while (owner.toClient.size() < 300000) {
            ASSERT_TRUE(owner.Step());
        }
        for (int i = 0; i < 3; i++) {
            Scroll(&owner, all, 8 + round, &random);
            ASSERT_TRUE(client.ReadUpdate()) << client.error();
            client.RequestUpdate(true);
        }
        // Reads until the server has nothing more to send. Only then must the two pictures agree,
        // since each update in between may be behind the guest.
        for (owner.Settle(); !owner.toClient.empty(); owner.Settle()) {
            ASSERT_TRUE(client.ReadMessage()) << client.error();
        }
        EXPECT_EQ(WorstPixel(client, owner), 0);
    }
}

// Copies of what the client has only roughly are rough, too.
TEST(VNCServer, WhatHasScrolledBecomesExact) {
    VNCOwner owner;
    owner.SetScreen(720, 400, 0);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_TIGHT, RFB_JPEG_QUALITY_0, RFB_COPY_RECT, RFB_CURSOR});
    RandomPCG32 random;
    Random_PCG32Seed(&random, 9, 1);
    const auto pick = [&](int32_t end) {
        return static_cast<int32_t>(Random_PCG32Next(&random) % static_cast<uint32_t>(end));
    };
    for (int round = 0; round < 20; round++) {
        SCOPED_TRACE(round);
        for (int i = 0; i < 4; i++) {
            const int32_t x = pick(600);
            const int32_t y = pick(300);
            const miBox box = {x, y, x + 1 + pick(720 - x), y + 1 + pick(400 - y)};
            // Walks the box by flat index, from the start of its first row to the end of its last,
            // and picks out the columns by the remainder. The noise is what JPEG at quality 0
            // shows worst.
            for (int32_t at = box.y1 * 720; at < box.y2 * 720; at++) {
                if (at % 720 >= box.x1 && at % 720 < box.x2) {
                    owner.pixels[static_cast<size_t>(at)] = Random_PCG32Next(&random) & 0xFFFFFF;
                }
            }
            owner.Changed(box);
            client.RequestUpdate(true);
            ASSERT_TRUE(client.ReadUpdate()) << client.error();
            // Moves by -30 to 29 lines, mostly not a multiple of the tile size, so a copied tile
            // often takes its content from two tiles that may differ in state.
            Scroll(&owner, {0, 0, 720, 400}, pick(60) - 30, &random);
            client.RequestUpdate(true);
            ASSERT_TRUE(client.ReadUpdate()) << client.error();
        }
        ASSERT_TRUE(client.WaitFor([&] { return WorstPixel(client, owner) == 0; }))
            << client.error();
    }
}

// The screen is 1920 * 1080 * 4 = 8294400 bytes when raw. With a client that takes nothing, the
// server must hold back most of that instead of queueing it.
TEST(VNCServer, AClientThatDoesNotReadCostsLittle) {
    VNCOwner owner;
    owner.SetScreen(1920, 1080, 0);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_RAW, RFB_FENCE});
    client.RequestUpdate(false);
    // Set after the request and before the owner runs, so the update begins but none of it gets
    // away.
    owner.isStalled = true;
    owner.Settle();
    const auto waiting = [&] {
        size_t bytes = 0;
        for (const auto& [buffer, length] : owner.unsent) {
            bytes += length;
        }
        return bytes;
    };
    // The lower bound shows that the update did begin, the upper one that it stopped long before
    // the end.
    EXPECT_GT(waiting(), 100000U);
    EXPECT_LT(waiting(), 500000U);
    // Its keys still arrive, but not a flood of questions.
    client.Key('a', true);
    owner.Settle();
    EXPECT_EQ(owner.keys.size(), 1U);
    // Each fence is 9 bytes and 40 of content, so 4900000 bytes in all, and the answers would be
    // as long. The server keeps its output small by no longer reading: over a million bytes must
    // still wait on the client's side.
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

// With a request open and nothing changed, the server must neither send nor do any work.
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
    // The first Settle may still finish some work. The second must not add one update step.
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
    // 50 updates at 10 a second take 5 seconds, or 5e6 on a clock of microseconds, give or take
    // 0.3 seconds. Being too early fails as well as being too late.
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
        // With LAST_RECT the server may end an update before the number of rectangles it
        // announced. Without it, it has to deliver that number even though the screen has changed.
        // The second RFB_RAW only fills the place.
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
                // The point lies just inside the corner of the new 720 by 400 screen, so red there
                // shows that the new picture has come nearly to its end.
                return client.width == width && client.At(700, 390) == kRed;
            })) << client.error();
            EXPECT_EQ(client.height, c.follows ? 400 : 600);
            if (!c.follows) {  // nothing of the old picture is left beside the new one
                // These points lie outside 720 by 400, one in the far corner and one below the new
                // picture. Both must turn from blue to black.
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
    // The last number is the stride in bytes: 100 * 4 and 60 * 4. Together the screens span x from
    // -100 to 60 and y from 0 to 70, so the client sees 160 by 70, with everything moved right by
    // 100.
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
    // Just above the left screen, which starts at row 10. No screen covers this point, so it is
    // black.
    EXPECT_EQ(client.At(99, 9), 0U);
    EXPECT_EQ(client.screens, (std::vector<miBox>{{0, 10, 100, 60}, {100, 0, 160, 70}}));

    client.SetDesktopSize(1024, 768);
    ASSERT_TRUE(client.WaitFor([&] { return client.sizeReason == RFB_SIZE_BY_CLIENT; }));
    EXPECT_EQ(client.sizeStatus, RFB_SIZE_FORWARDED);
    // The server doesn't resize anything itself: it passes the wish to the owner as a layout of
    // one screen and tells the client that it was forwarded.
    EXPECT_EQ(owner.layout, (std::vector<miBox>{{0, 0, 1024, 768}}));
    client.SetDesktopSize(0, 768);
    // Waits for the status, as the reason is still set from the answer before. A width of 0 is
    // turned down.
    ASSERT_TRUE(client.WaitFor([&] { return client.sizeStatus == RFB_SIZE_INVALID; }));
}

TEST(VNCServer, ClientsDrawTheCursorIfTheyCan) {
    constexpr uint32_t kWhite = 0xFFFFFFFF;
    // Two by two pixels with the hot spot at (1, 0), so at position (10, 20) the corner is at (9,
    // 20). Colours are already multiplied by alpha: the last pixel is half covered, with red at
    // half.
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
            // The cursor's last pixel over blue: red 0x80 is added as it is, and blue keeps 255 *
            // (255 - 128) / 255 = 127, or 0x7F.
            EXPECT_EQ(client.At(10, 21), 0x80007FU);  // half covered
            VNCEncode_ServerSetCursorPosition(owner.server.get(), 40, 20);
            ASSERT_TRUE(client.WaitFor([&] { return client.At(39, 20) == 0xFFFFFF; }));
            // Where the cursor was, the guest's own pixel must be sent again.
            EXPECT_EQ(client.At(9, 20), 0x0000FFU);
            continue;
        }
        EXPECT_EQ(client.At(9, 20), 0x0000FFU);
        ASSERT_EQ(client.cursor.argb.size(), 4U);
        EXPECT_EQ(client.cursor.hotX, 1);
        EXPECT_EQ(client.cursor.argb[0], kWhite);
        EXPECT_EQ(client.cursor.argb[2], 0U);
        // The plain cursor has only a mask of one bit for each pixel, so half covered becomes
        // opaque. The encoding with alpha passes the pixel on unchanged.
        EXPECT_EQ(client.cursor.argb[3], encoding == RFB_CURSOR ? 0xFF800000 : cursor.argb[3]);
        VNCEncode_ServerSetCursor(owner.server.get(), {});
        // The first update was the cursor itself; the second is the empty one that hides it.
        ASSERT_TRUE(client.WaitFor([&] { return client.cursor.updates == 2; }));
        EXPECT_TRUE(client.cursor.argb.empty());
    }
}

// The desktop's corner may be anywhere, and change while the cursor rests.
TEST(VNCServer, CursorStaysWhereItIsOnTheDesktop) {
    VNCOwner owner;
    VNCEncode_ServerSetCursor(owner.server.get(), {1, 1, 0, 0, {0xFFFFFFFF}});
    // The position is set before there is any screen. Once the desktop starts at x = -30, the
    // client must see the cursor at 10 + 30 = 40.
    VNCEncode_ServerSetCursorPosition(owner.server.get(), 10, 20);
    const std::vector<uint32_t> pixels(64 * 64);
    const VNCScreen screen = {
        .rect = {-30, 0, 34, 64}, .pixels = pixels.data(), .strideBytes = 64 * sizeof(uint32_t)};
    ASSERT_EQ(VNCEncode_ServerSetTopology(owner.server.get(), {&screen, 1}), VNC_SUCCESS);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.SetEncodings({RFB_RAW});
    client.RequestUpdate(false);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    EXPECT_EQ(client.At(40, 20), 0xFFFFFFU);
}

TEST(VNCServer, TellsWhetherTheGuestTakesPositions) {
    VNCOwner owner;
    owner.SetScreen(640, 480, kBlue);
    VNCEncode_ServerSetPointerMode(owner.server.get(), VNCPointerMode::Relative);
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    client.RequestUpdate(false);
    ASSERT_TRUE(client.ReadUpdate()) << client.error();
    // -1 means that the client has been told nothing, as it hasn't said yet that it understands
    // such a message.
    EXPECT_EQ(client.isPointerAbsolute, -1);
    client.SetEncodings({RFB_RAW, RFB_POINTER_MOVEMENT});
    // Relative was already set before the client connected, so the first round checks that it is
    // told the present mode and not only changes. The second round is a change.
    for (const auto mode : {VNCPointerMode::Relative, VNCPointerMode::Absolute}) {
        VNCEncode_ServerSetPointerMode(owner.server.get(), mode);
        client.RequestUpdate(true);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
        EXPECT_EQ(client.isPointerAbsolute, mode == VNCPointerMode::Absolute);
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
        // Each update comes without a request. As the client reads, it also answers the server's
        // fences, which lets the server go on.
        owner.Fill({0, 0, 9, 9}, i);
        ASSERT_TRUE(client.ReadUpdate()) << client.error();
        EXPECT_EQ(client.At(3, 3), i);
    }
    // Nobody confirms what is sent from here on, so little more comes.
    owner.Settle();
    // From here on the queue is emptied by hand and the client reads nothing, so the server's
    // fences stay unanswered.
    owner.toClient.clear();
    for (uint32_t i = 0; i < 100; i++) {
        owner.Fill({0, 0, 9, 9}, i + 100);
        owner.Settle();
    }
    // A box of 9 by 9 pixels takes up to 16 * 16 * 4 = 1024 bytes if widened to 16 by 16. So at
    // most about 20 of the 100 changes may be sent, but not none.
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
    // Asked with an update half queued. An answer put among a rectangle's pixels would be decoded
    // as picture, so it has to wait for the gap between two updates.
    client.Fence(RFB_FENCE_REQUEST | RFB_FENCE_BLOCK_BEFORE, "here");
    VNCEncode_ServerSetLEDState(owner.server.get(), 5);
    ASSERT_EQ(VNCEncode_ServerSetCutText(owner.server.get(), "Tür 日"), VNC_SUCCESS);
    ASSERT_TRUE(client.WaitFor([&] { return client.leds == 5; })) << client.error();
    EXPECT_EQ(client.fences, std::vector<std::string>{"here"});
    // Plain cut text is Latin-1: ü becomes the single byte 0xFC, and a character that has no place
    // there becomes a question mark.
    EXPECT_EQ(client.cutText, "T\xFCr ?");
    EXPECT_TRUE(client.takesScancodes);
}

TEST(VNCServer, TakesTextFromTheClient) {
    VNCOwner owner;
    ASSERT_EQ(VNCEncode_ServerStart(owner.server.get()), VNC_SUCCESS);
    RfbClient client(owner.Transport());
    ASSERT_TRUE(client.Open()) << client.error();
    // The length is given because the text has a zero in the middle. The server drops the zero and
    // turns Latin-1 into UTF-8.
    client.CutText(std::string("T\xFCr\0!", 5));
    owner.Settle();
    EXPECT_EQ(owner.cutText, "Tür!");
    // More than the server keeps: the first 65536 characters go to the owner. The rest must still
    // be read and thrown away, or the key after it would be looked for in the middle of the text.
    client.CutText(std::string(300000, 'x'));
    client.Key('a', true);  // the next message is found
    owner.Settle();
    EXPECT_EQ(owner.cutText, std::string(65536, 'x'));
    EXPECT_EQ(owner.keys.size(), 1U);
}

}  // namespace
