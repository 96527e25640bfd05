// A plug-in's picture on the machine's screen.
#include "devices/pcipassthru/pciPluginDisplay.h"

#include "mks/swb/testing/screenTest.h"
#include "qev/calls/graphics.h"

namespace {

// Holds the "on" argument of each callback in order. The whole list is compared at the end, so an
// extra call fails the test too.
std::vector<int> enabled;

using PluginDisplay = ScreenTest;

TEST_F(PluginDisplay, IsCopiedToAScreen) {
    auto* const device = reinterpret_cast<PCIPluginDevice*>(this);
    const auto enable = [](PCIPluginDevice*, int on, int) { enabled.push_back(on); };
    PCIPluginDisplaySetOwner(device, enable);
    PCIPluginDisplayEnable(device, true);
    // The owner is the test's own address, so null is a different device. Its call must not reach
    // the callback, as the final list has just one 1.
    PCIPluginDisplayEnable(nullptr, true);  // another one

    // Rows of two pixels, and one that isn't shown.
    uint32_t pixels[] = {0xFF0000, 0x00FF00, 1, 0x0000FF, 0xFFFFFF, 2};
    // A pitch of 12 bytes is three pixels of 4 bytes, while the width shows two. The values 1 and
    // 2 are thus padding, and the pixel at (1, 1) is pixels[3 + 1].
    PCIPluginDisplay picture = {.width = 2,
                                .height = 2,
                                .pitch = 12,
                                .bytesPerPixel = 4,
                                .format = SVGA3D_X8R8G8B8,
                                .reserved = 0,
                                .pixels = pixels};
    // Runs one frame: the plug-in's picture is taken up first, then composed. Display 1 appears as
    // screen 12, and display 2 as screen 13.
    const auto show = [] {
        PCIPlugin_PrepareFrame();
        SWBScreenComp_Compose();
        SWBScreenComp_ClearDamage();
        return SWBScreenComp_GetPresentSurface(12);
    };
    SWBScreen_Define({.id = 0, .flags = 0, .width = 720, .height = 400, .x = 0, .y = 0});
    ASSERT_EQ(PCIPluginMks_SetDisplay(1, &picture), PCI_PLUGIN_SUCCESS);
    // Screen 0 begins at x = 0, so a display two pixels wide to its left begins at -2.
    EXPECT_EQ(SWBScreen_Get(12)->x, -2);
    EXPECT_EQ(GetPixel(show(), 1, 1) & 0xFFFFFF, 0xFFFFFFu);
    pixels[4] = 0x123456;
    EXPECT_EQ(GetPixel(show(), 1, 1) & 0xFFFFFF, 0xFFFFFFu);  // it hasn't said so yet
    ASSERT_EQ(PCIPluginMks_SetDisplay(1, &picture), PCI_PLUGIN_SUCCESS);
    EXPECT_EQ(GetPixel(show(), 1, 1) & 0xFFFFFF, 0x123456u);
    // No new SetDisplay follows, yet the next frame must still show the picture.
    PCIPlugin_BeforeRendererChange();
    EXPECT_EQ(GetPixel(show(), 0, 0) & 0xFFFFFF, 0xFF0000u);

    PCIPluginDisplay bad = picture;
    // Two pixels of 4 bytes need 8 bytes a row, so 7 is one too few.
    bad.pitch = 7;
    EXPECT_EQ(PCIPluginMks_SetDisplay(1, &bad), PCI_PLUGIN_BAD_ARGUMENT);
    EXPECT_EQ(PCIPluginMks_SetDisplay(4, &picture), PCI_PLUGIN_BAD_ARGUMENT);
    picture.height = 1;
    ASSERT_EQ(PCIPluginMks_SetDisplay(1, &picture), PCI_PLUGIN_SUCCESS);
    EXPECT_EQ(SWBScreen_Get(12)->height, 1u);
    // Each change of height redefines a screen. Two displays of width 2 must keep the left edge at
    // 0 - 2 - 2 = -4, however often that happens; a screen placed anew beyond the others would
    // move it further left.
    for (const uint32_t height : {1, 2, 1, 2, 1}) {  // they stay beside each other
        picture.height = height;
        ASSERT_EQ(PCIPluginMks_SetDisplay(2, &picture), PCI_PLUGIN_SUCCESS);
        ASSERT_EQ(PCIPluginMks_SetDisplay(1, &picture), PCI_PLUGIN_SUCCESS);
        EXPECT_EQ(SWBScreen_GetBoundingBox().x1, -4);
    }
    ASSERT_EQ(PCIPluginMks_SetDisplay(1, nullptr), PCI_PLUGIN_SUCCESS);
    EXPECT_EQ(SWBScreen_Get(12), nullptr);
    PCIPluginDisplaySetOwner(device, nullptr);
    // Screen 13 was last defined in the loop and never removed by a call of its own, so its
    // absence below shows that it went with the owner.
    EXPECT_EQ(PCIPluginMks_SetDisplay(2, &picture), PCI_PLUGIN_NOT_AVAILABLE);
    EXPECT_EQ(SWBScreen_Get(13), nullptr);
    EXPECT_THAT(enabled, testing::ElementsAre(1, 0));
}

}  // namespace
