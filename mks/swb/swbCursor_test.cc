/*
 * Drives the pointer's record through its public calls and reads it back: which sizes are taken,
 * how planes and palettes turn into pixels, and when the pointer shows. The tests of conversion
 * and scaling build their images directly and leave the record alone.
 */
#include "mks/swb/swbCursor.h"

#include "mks/swb/testing/screenTest.h"

using testing::ElementsAre;

namespace {

class SWBCursorTest : public ScreenTest {};

// Only a view, so the vector must outlive the call that reads it. The numbers below count on the
// low byte coming first: 0x0101 is the bytes 1, 1, 0, 0.
std::span<const uint8_t> Bytes(const std::vector<uint32_t>& pixels) {
    return {reinterpret_cast<const uint8_t*>(pixels.data()), pixels.size() * sizeof(uint32_t)};
}

TEST_F(SWBCursorTest, ImagesFitIntoTheirMemory) {
    struct Case {
        uint32_t width;
        uint32_t height;
        size_t numPixels;
        bool isAccepted;
    };
    // 181 x 181 takes 131044 of the 131072 bytes, while 256 x 256 takes 262144. 1023 pixels are
    // one too few for 32 x 32, and 0x10000 x 0x10000 would need 2^34 bytes, more than 32 bits can
    // count. The third case follows an accepted one, so it also shows that the former image goes.
    const Case cases[] = {
        {32, 32, 1024, true}, {181, 181, 181 * 181, true}, {256, 256, 65536, false},
        {0, 32, 1024, false}, {32, 32, 1023, false},       {0x10000, 0x10000, 1024, false},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::Message() << row.width << "x" << row.height);
        const std::vector<uint32_t> pixels(row.numPixels, 0xFF000000);
        SWBCursor_Define({.type = RasterCursorType::Alpha,
                          .hotX = 40,
                          .hotY = -1,
                          .width = row.width,
                          .height = row.height,
                          .pixels = Bytes(pixels)});
        ASSERT_EQ(SWBCursor_IsDefined(), row.isAccepted);
        if (row.isAccepted) {
            // 40 lies inside 181 columns but becomes 31 in 32; -1 becomes the last row.
            EXPECT_EQ(SWBCursor_GetDefinition()->hotSpotX, std::min(40u, row.width - 1));
            EXPECT_EQ(SWBCursor_GetDefinition()->hotSpotY, row.height - 1);
        }
    }
}

TEST_F(SWBCursorTest, MasksOfAnyDepthBecomePixels) {
    const std::vector<uint32_t> bits = {0x80, 0x80};  // the leftmost pixel of two rows
    // Each row is index 1 twice, then two bytes of padding.
    const std::vector<uint32_t> indexes = {0x0101, 0x0101};
    const std::vector<uint32_t> palette = {0, 0x123456};
    SWBCursor_SetPalette(palette);
    SWBCursor_Define({.type = RasterCursorType::Masks,
                      .hotX = 0,
                      .hotY = 0,
                      .width = 2,
                      .height = 2,
                      .andDepth = 1,
                      .xorDepth = 8,
                      .andPlane = Bytes(bits),
                      .xorPlane = Bytes(indexes)});
    ASSERT_TRUE(SWBCursor_IsDefined());
    EXPECT_THAT(SWBCursor_GetDefinition()->andPlane, ElementsAre(0xFFFFFFFF, 0, 0xFFFFFFFF, 0));
    EXPECT_EQ(SWBCursor_GetDefinition()->xorPlane[3] & 0xFFFFFF, 0x123456u);

    // No new definition is made: the kept XOR plane is converted again with the new colours.
    SWBCursor_SetPalette(std::vector<uint32_t>{0, 0x654321});
    EXPECT_EQ(SWBCursor_GetDefinition()->xorPlane[3] & 0xFFFFFF, 0x654321u);
    // An AND mask of 8 bits has no colours.
    const std::vector<uint32_t> ends = {0x00FF, 0xFF00};
    // The AND rows begin with the bytes FF 00 and 00 FF, so the set pixels lie on a diagonal and
    // come out as all ones, whatever the palette holds.
    SWBCursor_Define({.type = RasterCursorType::Masks,
                      .hotX = 0,
                      .hotY = 0,
                      .width = 2,
                      .height = 2,
                      .andDepth = 8,
                      .xorDepth = 8,
                      .andPlane = Bytes(ends),
                      .xorPlane = Bytes(indexes)});
    EXPECT_THAT(SWBCursor_GetDefinition()->andPlane, ElementsAre(0xFFFFFFFF, 0, 0, 0xFFFFFFFF));
    SWBCursor_SetPalette({});  // without one, 8 bits mean nothing
    EXPECT_FALSE(SWBCursor_IsDefined());
}

TEST_F(SWBCursorTest, MasksBecomeAlphaWhereTheyCan) {
    constexpr uint32_t kWhite = 0xFFFFFF;
    struct Case {
        uint32_t andPixel;
        uint32_t xorPixel;
        std::optional<uint32_t> refused;  // nothing when the image can't be converted
        std::optional<uint32_t> allowed;
    };
    // In the third case black shows white and white shows black, so a channel is (0xFF + 0 + 1) /
    // 2 = 0x80. In the last, red is 0x20 on both and stays, green is 0 on both, and blue goes from
    // 0 to 0xFF, giving 0x80.
    const Case cases[] = {
        {0, 0x123456, 0xFF123456, 0xFF123456},
        {kWhite, 0, 0u, 0u},
        {kWhite, kWhite, std::nullopt, 0xFF808080},
        {kWhite, 0x00FF00, std::nullopt, 0xFF808080},
        {0x0000FF, 0x200000, std::nullopt, 0xFF200080},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << row.andPixel << " " << row.xorPixel);
        const RasterCursor cursor = {.type = RasterCursorType::Masks,
                                     .width = 1,
                                     .height = 1,
                                     .andPlane = {row.andPixel},
                                     .xorPlane = {row.xorPixel}};
        // A transparent pixel is an optional holding 0, which differs from the empty one of a
        // refused image.
        const auto pixel = [&](SWBInvert invert) -> std::optional<uint32_t> {
            const auto image = SWBCursorImage_ToAlpha(cursor, invert);
            return image ? std::optional(image->pixels[0]) : std::nullopt;
        };
        EXPECT_EQ(pixel(SWBInvert::Refuse), row.refused);
        EXPECT_EQ(pixel(SWBInvert::AllowInvert), row.allowed);
    }
}

TEST_F(SWBCursorTest, ScalingObeysTheSettings) {
    const RasterCursor cursor = {.type = RasterCursorType::Alpha,
                                 .width = 4,
                                 .height = 4,
                                 .pixels = std::vector<uint32_t>(16, 0xFF000000)};
    EXPECT_EQ(SWBCursorImage_Scale(cursor, {1, 1}), nullptr);
    EXPECT_EQ(SWBCursorImage_Scale(cursor, {0, 2}), nullptr);
    // A guest's screen of a few pixels fills the window, and a large one is shown in one pixel.
    EXPECT_EQ(SWBCursorImage_Scale(cursor, {1e6, 2}), nullptr);
    // One axis is enough to refuse: 4 rows would become 400.
    EXPECT_EQ(SWBCursorImage_Scale(cursor, {2, 100}), nullptr);
    EXPECT_EQ(SWBCursorImage_Scale(cursor, {1.0 / 8192, 1.0 / 8192}), nullptr);
    const auto doubled = SWBCursorImage_Scale(cursor, {2, 2});
    ASSERT_TRUE(doubled);
    // At least twice 4; the result may be wider than that.
    EXPECT_GE(doubled->width, 8u);
    // The settings are independent: without enlarging, shrinking still works.
    mks.config.allowCursorScaleUp = false;
    EXPECT_EQ(SWBCursorImage_Scale(cursor, {2, 2}), nullptr);
    EXPECT_NE(SWBCursorImage_Scale(cursor, {0.5, 0.5}), nullptr);
}

TEST_F(SWBCursorTest, IsVisibleOnAScreenThatExists) {
    const std::vector<uint32_t> pixels(1);
    // The conditions are met one after another: first the position alone, then an image, and the
    // pointer shows once screen 1 exists.
    SWBCursor_SetPosition({.isVisible = true, .screenId = 1});
    EXPECT_FALSE(SWBCursor_IsVisible());
    SWBCursor_Define({.type = RasterCursorType::Alpha,
                      .hotX = 0,
                      .hotY = 0,
                      .width = 1,
                      .height = 1,
                      .pixels = Bytes(pixels)});
    EXPECT_FALSE(SWBCursor_IsVisible());
    MakeScreen(1, {0, 0}, 9, 9, 0);
    EXPECT_TRUE(SWBCursor_IsVisible());
    // Hidden by the guest, though image and screen are still there.
    SWBCursor_SetPosition({.isVisible = false, .screenId = 1});
    EXPECT_FALSE(SWBCursor_IsVisible());
}

}  // namespace
