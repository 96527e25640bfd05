#include "mks/main/mksScreenShotMgr.h"

#include "lib/image/imageUtil.h"
#include "mks/swb/testing/screenTest.h"

namespace {

uint32_t GetPixelOf(const MKSScreenShot& shot, uint32_t x, uint32_t y) {
    ImageInfo image;
    EXPECT_TRUE(ImageUtil_ReadPNGBuffer(&image, shot.png, IMAGE_READ_KEEP_ALPHA));
    EXPECT_EQ(image.width, shot.screen.width);
    EXPECT_EQ(image.height, shot.screen.height);
    uint32_t pixel = 0;
    memcpy(&pixel, image.data.get() + size_t{y} * image.stride + x * sizeof pixel, sizeof pixel);
    return pixel;
}

class MKSScreenShotTest : public ScreenTest {};

TEST_F(MKSScreenShotTest, ShowsWhatTheScreensPresent) {
    const MKSLockScope lock;
    std::vector<MKSScreenShot> shots = MKSScreenShotMgr_Capture(MKSScreenShotOf::EachScreen);
    ASSERT_EQ(shots.size(), 1u);
    EXPECT_EQ(GetPixelOf(shots[0], 0, 0), 0u);

    // A gap of 4 pixels, and a screen without a picture below.
    MakeScreen(0, {0, 0}, 8, 8, 0x112233);
    MakeScreen(1, {12, 0}, 8, 8, 0x445566);
    SWBScreen_Define({.id = 2, .flags = 0, .width = 8, .height = 8, .x = -8, .y = 8});
    RunFrame();
    shots = MKSScreenShotMgr_Capture(MKSScreenShotOf::Desktop);
    ASSERT_EQ(shots.size(), 1u);
    EXPECT_EQ(shots[0].screen.id, SWB_NO_SCREEN);
    const struct {
        uint32_t x, y, pixel;
    } kPixels[] = {{8, 0, 0xFF112233},  {15, 7, 0xFF112233}, {16, 0, 0}, {20, 0, 0xFF445566},
                   {27, 7, 0xFF445566}, {0, 8, 0xFF000000},  {0, 0, 0},  {8, 8, 0}};
    for (const auto& [x, y, pixel] : kPixels) {
        EXPECT_EQ(GetPixelOf(shots[0], x, y), pixel) << x << ", " << y;
    }

    shots = MKSScreenShotMgr_Capture(MKSScreenShotOf::EachScreen);
    ASSERT_EQ(shots.size(), 3u);
    EXPECT_EQ(GetPixelOf(shots[1], 0, 0), 0xFF445566);
    EXPECT_EQ(GetPixelOf(shots[2], 0, 0), 0xFF000000);
}

TEST_F(MKSScreenShotTest, ServesAllThatWait) {
    int served = 0;
    const auto count = [](void* data, const std::vector<MKSScreenShot>& shots) {
        *static_cast<int*>(data) += static_cast<int>(shots.size());
    };
    for (int i = 0; i < 16; i++) {
        EXPECT_TRUE(MKSScreenShotMgr_Queue(MKSScreenShotOf::Desktop, count, &served));
    }
    EXPECT_FALSE(MKSScreenShotMgr_Queue(MKSScreenShotOf::Desktop, count, &served));
    const MKSLockScope lock;
    MKSScreenShotMgr_Serve();
    EXPECT_EQ(served, 16);
}

}  // namespace
