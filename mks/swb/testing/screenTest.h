// For tests of screens, windows and what is drawn there: the modules that these need are powered
// on, and everything is drawn by the recording renderer.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/testing/recordingRenderer.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbScreenComp.h"
#include "mks/swb/swbWinComp.h"
#include "mks/swb/swbWindow.h"
#include "qev/main/vm.h"

// The constructor powers the modules on one after another and the destructor powers them off in
// exactly the reverse order, so a module goes down before those that were up when it started. Both
// run for each test, which thus begins without the windows, screens and settings of the test
// before it.
class ScreenTest : public testing::Test {
  protected:
    ScreenTest() {
        vm_.runState = VM_STOPPED;  // nothing is put off until later
        theCurrentVM = &vm_;
        // The configuration is global and outlives a test, so it is reset as a whole first; a
        // setting that isn't named below keeps its default value.
        mks.config = {};
        mks.config.use3dRenderer = "automatic";
        mks.config.screenRegionComplexityLimit = 64;
        mks.config.windowRegionComplexityLimit = 64;
        mks.config.windowScaledRegionComplexityLimit = 64;
        mks.config.allowPalletBltFallbackMultimap = true;
        mks.config.allowApplyColorKeyFallbackMultimap = true;
        mks.config.allowCursorScaleUp = mks.config.allowCursorScaleDown = true;
        mks.config.convertANDXORCursor = true;
        mks.config.enableX11Presentation = mks.config.enableGLPresentation = true;
        for (int32_t MKSConfig::*setting :
             {&MKSConfig::runFullRendererOnlyWhenNeeded, &MKSConfig::prefer3dRenderer,
              &MKSConfig::preferVideoRenderer, &MKSConfig::allowAcceleratedRenderers,
              &MKSConfig::enableSoftwareRenderer, &MKSConfig::enableGLRenderer,
              &MKSConfig::enableGLBasicRenderer, &MKSConfig::enableDX11Renderer,
              &MKSConfig::enableDX11BasicRenderer, &MKSConfig::enableMTLRenderer,
              &MKSConfig::enableD3DRenderer, &MKSConfig::enableVABasicRenderer,
              &MKSConfig::enableVulkanRenderer}) {
            mks.config.*setting = -1;
        }
        MKSLocks_Init();
        SWB_Init();
        MKSRenderOps_PowerOn();
        EXPECT_TRUE(RenderMain_PowerOn());
        // This comes after RenderMain_PowerOn and before the composers below, so the recording
        // renderer is already in place when they power on.
        MKSRenderOps_InstallRenderer(recordingRenderOps);
        SWBWinComp_PowerOn();
        SWBCursor_PowerOn();
        SWBScreenComp_PowerOn();
        // Drops the calls recorded while powering on, so that a test which takes the calls gets
        // those that it caused itself.
        TakeRenderCalls();
    }
    ~ScreenTest() override {
        // Windows and screens go first, while the modules that compose them are still powered on.
        SWBWindow_DestroyAll();
        SWBScreen_DestroyAll();
        SWBScreenComp_PowerOff();
        SWBCursor_PowerOff();
        SWBWinComp_PowerOff();
        RenderMain_PowerOff();
        MKSRenderOps_PowerOff();
        SWB_Exit();
        MKSLocks_Exit();
        // vm_ dies with the fixture, so the global pointer to it has to be cleared here.
        theCurrentVM = nullptr;
    }

    // A surface of one colour.
    static uint32_t MakeSurface(uint32_t format, uint32_t width, uint32_t height, uint32_t color) {
        const uint32_t surface =
            MKSRenderOps_DefineSurface({.format = format,
                                        .extent = {width, height, 1},
                                        .usageClass = MKS_SURFACE_SVGA_SCREEN});
        mksRenderOps.active.FillRect({surface, 0, 0}, color, {0, 0, width, height});
        return surface;
    }

    // A screen of one colour, already shown in a frame. Returns its surface.
    static uint32_t MakeScreen(int32_t id, miPoint origin, uint32_t width, uint32_t height,
                               uint32_t color, uint32_t format = SVGA3D_X8R8G8B8) {
        SWBScreen_Define(
            {.id = id, .flags = 0, .width = width, .height = height, .x = origin.x, .y = origin.y});
        const uint32_t surface = MakeSurface(format, width, height, color);
        SWBScreenComp_SetBackingSurface(id, surface);
        return surface;
    }

    // What a frame does.
    static void RunFrame() {
        // What composing the screens returns is the input for composing the windows. The damage is
        // cleared last, because it has to be there while the frame is composed.
        SWBWinComp_Compose(SWBScreenComp_Compose());
        SWBScreenComp_ClearDamage();
    }

    // The span is only a view. The copy stays valid when the region changes or goes away, and
    // container matchers can compare it.
    static std::vector<miBox> Boxes(const miRegion& region) {
        const std::span<const miBox> boxes = miRegionBoxes(region);
        return {boxes.begin(), boxes.end()};
    }

  private:
    VM vm_;
};

// GoogleTest finds this through argument-dependent lookup and shows a box as {x1, y1, x2, y2} in a
// failure message instead of its raw bytes.
inline void PrintTo(const miBox& box, std::ostream* out) {
    *out << "{" << box.x1 << ", " << box.y1 << ", " << box.x2 << ", " << box.y2 << "}";
}
inline void PrintTo(const miPoint& point, std::ostream* out) {
    *out << "{" << point.x << ", " << point.y << "}";
}
