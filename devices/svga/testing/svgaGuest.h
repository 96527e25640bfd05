// For tests of the graphics adapter: the machine of pciGuest.h with its adapter and with screens,
// which are drawn by the recording renderer. Included by one source of a test program.
//
//     TEST_F(SVGA, ShowsAPixel) {
//         SetMode(640, 480, 32);
//         Draw(0, 0x123456, 1);
//         PassTime(kTraceIntervalNs);
//         RunFrame();
//         EXPECT_EQ(PixelOf(0, 0, 0), 0x123456u);
#pragma once

#include <chrono>
#include <optional>
#include <thread>

#include "devices/pci/testing/pciGuest.h"
#include "devices/svga/screen/svgaUpdate.h"
#include "devices/svga/svga.h"
#include "lib/thread/vthread.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/testing/recordingRenderer.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/host/ptsc.h"

namespace svgaGuest {

// What the guest has written to the frame buffer, as its engine would tell.
inline MonitorPageRange written;

inline constexpr uint16_t kBdf = PCI_BDF(0, 15, 0);
inline constexpr uint16_t kPorts = 0x2010;
inline constexpr uint64_t kFrameBuffer = 0xF0000000;
inline constexpr uint64_t kFifo = 0xEF800000;
inline constexpr uint64_t kTraceIntervalNs = 10'000'000;
// Of command buffers, in guest memory: a header every kHeaderStep bytes.
inline constexpr uint64_t kHeader = 0x10000;
inline constexpr uint64_t kHeaderStep = 64;
inline constexpr uint64_t kCommands = 0x20000;

using Words = std::vector<uint32_t>;

class Guest : public pciGuest::Guest {
  protected:
    void SetUp() override { PowerOn(); }
    void TearDown() override {
        if (svgaUser.shared == nullptr) {
            return;
        }
        pciGuest::Guest::TearDown();
        SWBScreenComp_PowerOff();
        SWBCursor_PowerOff();
        RenderMain_PowerOff();
        MKSRenderOps_PowerOff();
        SWB_Exit();
        MKSLocks_Exit();
    }

    // With Restored, the adapter alone begins as for a checkpoint, which the caller restores then.
    // Under a CheckpointModeScope the machine has no memory.
    enum class Adapter { New, Restored };
    void PowerOn(const std::string& settings = "", Adapter adapter = Adapter::New) {
        TearDown();
        ptscInfo.hz = 1'000'000'000;
        ptscInfo.msToTicks = {.multiplier = 1'000'000, .shift = 0};
        VThread_Init("test");  // the process ends with its last thread
        mks.config = {};
        mks.config.use3dRenderer = "automatic";
        mks.config.screenRegionComplexityLimit = 64;
        mks.config.allowFrameWatchingChecks = false;
        MKSLocks_Init();
        SWB_Init();
        MKSRenderOps_PowerOn();
        StartRenderer();
        SWBCursor_PowerOn();
        SWBScreenComp_PowerOn();
        Start("svga.present = TRUE\n" + settings);
        {
            std::optional<CheckpointModeScope> restoring;
            if (adapter == Adapter::Restored) {
                restoring.emplace(CHECKPOINT_MODE_RESTORING);
            }
            PowerOnModules({"DevicePowerOn", "SVGALate"});
        }
        StartHalves();
        Place();
    }
    // Gives the adapter its addresses, as the BIOS does.
    void Place() {
        WriteConfig(kBdf, PCI_REG_BAR0, kPorts);
        WriteConfig(kBdf, PCI_REG_BAR1, kFrameBuffer);
        WriteConfig(kBdf, PCI_REG_BAR2, kFifo);
        WriteConfig(kBdf, PCI_REG_COMMAND, kPCICommandIO | kPCICommandMemory);
    }

    virtual void StartRenderer() {
        ASSERT_TRUE(RenderMain_PowerOn());
        MKSRenderOps_InstallRenderer(recordingRenderOps);
    }

    void Set(uint32_t number, uint32_t value) {
        Out(kPorts + SVGA_PORT_INDEX, 4, number);
        Out(kPorts + SVGA_PORT_VALUE, 4, value);
    }
    uint32_t Get(uint32_t number) {
        Out(kPorts + SVGA_PORT_INDEX, 4, number);
        return In(kPorts + SVGA_PORT_VALUE, 4);
    }
    void SetMode(uint32_t width, uint32_t height, uint32_t bitsPerPixel) {
        Set(SVGA_REG_WIDTH, width);
        Set(SVGA_REG_HEIGHT, height);
        Set(SVGA_REG_BITS_PER_PIXEL, bitsPerPixel);
        Set(SVGA_REG_ENABLE, 1);
    }

    // Until the adapter's thread has done what was asked for, and then a frame.
    static void RunFrame() {
        constexpr int kPatience = 100'000;  // a minute or two, for a busy host
        for (int i = 0;
             i < kPatience && (svgaUser.shared->requests != 0 || svgaUser.shared->threadBusy);
             i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        const MKSGLLockScope glLock;
        MKSFrame_Run();
    }

    // What the guest draws, and what the monitor's timer finds of it.
    void Draw(uint32_t offset, uint32_t value, uint32_t count) {
        const uint64_t end = offset + uint64_t{count} * 4;
        for (uint32_t i = 0; i < count; i++) {
            memcpy(svgaUser.frameBuffer + offset + i * 4, &value, sizeof value);
        }
        written = {offset / kPageSize, (end + kPageSize - 1) / kPageSize};
    }

    // ---- Command buffers ----

    void SwitchContext(bool on) { RunDeviceCommand({1, on, 0}); }
    void RunDeviceCommand(const Words& words) {
        Submit({.length = static_cast<uint32_t>(words.size() * 4)}, words, kSVGADeviceContext);
    }
    void Submit(SVGACBHeader header, const Words& words, uint32_t context = 0, uint32_t slot = 0) {
        header.commands = header.commands != 0 ? header.commands : kCommands + slot * 0x1000;
        PhysMem_Write(header.commands, words.data(), words.size() * 4, 0, PHYSMEM_REQUESTER_CPU);
        Poke(kHeader + slot * kHeaderStep, header);
        Set(SVGA_REG_COMMAND_HIGH, 0);
        Set(SVGA_REG_COMMAND_LOW, static_cast<uint32_t>(kHeader + slot * kHeaderStep) | context);
    }
    static SVGACBHeader WaitForBuffer(uint32_t slot = 0) {
        SVGACBHeader header = {};
        constexpr int kPatience = 1'000'000;  // minutes, for long draws on a busy host
        for (int i = 0; i < kPatience && header.status == 0; i++) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            header = Peek<SVGACBHeader>(kHeader + slot * kHeaderStep);
        }
        return header;
    }

    static uint32_t PixelOf(uint32_t screen, uint32_t x, uint32_t y) {
        const MKSLockScope lock;
        const uint32_t surface = SWBScreenComp_GetPresentSurface(static_cast<int32_t>(screen + 1));
        EXPECT_NE(surface, MKS_RENDER_NO_ID);
        return surface == MKS_RENDER_NO_ID ? 0 : GetPixel(surface, x, y) & 0xFFFFFF;
    }
};

}  // namespace svgaGuest

MonitorPageRange MonitorMemory_TakeWritten(MonitorVCPU*, uint32_t) {
    return std::exchange(svgaGuest::written, {});
}
