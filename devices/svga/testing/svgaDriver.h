// For tests of what guests draw in 3D: the machine of svgaGuest.h with the real renderers, where
// GL draws without a GPU, and a driver that gives commands from guest memory. Included by one source
// of a test program, instead of svgaGuest.h.
//
//     TEST_F(Scene, LooksRight) {
//         if (!PowerOn3D("")) {
//             GTEST_SKIP() << "there is no GL here";
//         }
//         Put(1045, 7u);
//         Flush();
#pragma once

#include <cstring>
#include <optional>
#include <span>
#include <type_traits>

#include "devices/svga/svga3d.h"
#include "devices/svga/svgaCommand.h"
#include "devices/svga/testing/svgaGuest.h"
#include "lib/misc/page.h"
#include "lib/pollDefault/pollDefault.h"
#include "qev/calls/graphics.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

namespace svgaDriver {

class Guest : public svgaGuest::Guest {
  protected:
    static constexpr uint32_t kMemoryMB = 64;

    void SetUp() override {}

    // False when the host has no 3D renderer.
    bool PowerOn3D(const std::string& settings) {
        nextPage_ = kFirstPage;
        commands_.clear();
        settings_ =
            "mks.enable3d = TRUE\nmemsize = " + std::to_string(kMemoryMB) + "\n" + settings;
        PowerOn(settings_);
        if ((Get(SVGA_REG_CAPABILITIES) & SVGA_CAP_3D) == 0) {
            return false;
        }
        SetMode(640, 480, 32);
        StartFifo();
        return true;
    }

    // Saves the machine, and goes on with it in another one.
    void Suspend() {
        Flush();
        Sync(CHECKPOINT_MODE_STUNNING);
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
        std::vector<uint8_t> memory((nextPage_ - kFirstPage) * kPageSize);
        PhysMem_Read(kFirstPage * kPageSize, memory.data(), memory.size(), 0,
                     PHYSMEM_REQUESTER_CPU);
        isRestored_ = true;
        PowerOn(settings_);
        PhysMem_Write(kFirstPage * kPageSize, memory.data(), memory.size(), 0,
                      PHYSMEM_REQUESTER_CPU);
        ASSERT_EQ(checkpoint.Restore("SVGA"), CHECKPOINT_DONE);
        isRestored_ = false;
        restoring_.reset();
        Sync(CHECKPOINT_MODE_RESTORE_SYNC);
    }

    // Switches the adapter's commands on.
    void StartFifo() {
        const uint32_t registers[] = {SVGA_FIFO_REGISTERS * 4, 0x10000, SVGA_FIFO_REGISTERS * 4,
                                      SVGA_FIFO_REGISTERS * 4};
        for (uint32_t i = 0; i < std::size(registers); i++) {
            svgaUser.fifo[i] = registers[i];
        }
        Set(SVGA_REG_CONFIG_DONE, 1);
        header_ = AllocPages(sizeof(SVGACBHeader));
        buffer_ = AllocPages(kBufferBytes);
        StartContext();
    }
    // An error stops it.
    void StartContext() {
        const uint32_t start[] = {1, 1, 0};
        Run(std::as_bytes(std::span(start)), kSVGADeviceContext);
    }

    void StartRenderer() override {
        static const bool hasPoll = (PollDefault_Init(), true);  // for timers that nobody runs
        EXPECT_TRUE(hasPoll);
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
        setenv("EGL_PLATFORM", "surfaceless", 1);
        mks.config = MKS_ReadConfig();
        mks.config.enableEGL = 1;
        mks.config.glAllowBlacklistedDrivers = true;
        ASSERT_TRUE(RenderMain_PowerOn());
        if (isRestored_) {
            restoring_.emplace(CHECKPOINT_MODE_RESTORING);  // the adapter; the memory is there
        }
    }

    // ---- Commands ----

    // A 3D command: its parts follow one another, each a record or a span of records.
    template <typename... Parts>
    void Put(uint32_t id, const Parts&... parts) {
        const size_t start = commands_.size();
        Append(id);
        Append(uint32_t{0});
        (Append(parts), ...);
        const auto size = static_cast<uint32_t>(commands_.size() - start - 2 * sizeof(uint32_t));
        memcpy(&commands_[start + sizeof id], &size, sizeof size);
        if (commands_.size() > kBufferBytes / 2) {
            Flush();
        }
    }
    // One without a size.
    template <typename... Parts>
    void Put2D(uint32_t id, const Parts&... parts) {
        Append(id);
        (Append(parts), ...);
    }

    // Until the adapter has done all of them.
    void Flush() {
        const std::vector<std::byte> commands = std::exchange(commands_, {});
        const SVGACBHeader header = Run(commands, 0);
        if (header.status != SVGA_CB_COMPLETED) {
            const uint64_t end = std::min<uint64_t>(header.errorOffset, commands.size());
            uint32_t id = 0;
            for (uint64_t at = 0; at + sizeof(uint32_t[2]) <= end;) {
                uint32_t words[2];  // the command and, of a 3D command, its size
                memcpy(words, &commands[at], sizeof words);
                id = words[0];
                at += id < kSVGACommands2D ? end : sizeof words + words[1];
            }
            StartContext();
            FAIL() << "status " << header.status << " at " << header.errorOffset
                   << ", behind command " << id;
        }
    }
    SVGACBHeader Run(std::span<const std::byte> commands, uint32_t context) {
        SVGACBHeader header = {.length = static_cast<uint32_t>(commands.size())};
        header.commands = buffer_;
        PhysMem_Write(buffer_, commands.data(), commands.size(), 0, PHYSMEM_REQUESTER_CPU);
        Poke(header_, header);
        Set(SVGA_REG_COMMAND_HIGH, 0);
        Set(SVGA_REG_COMMAND_LOW, static_cast<uint32_t>(header_) | context);
        for (int i = 0; i < 60'000 && header.status == 0; i++) {
            std::this_thread::sleep_for(std::chrono::microseconds(500));
            header = Peek<SVGACBHeader>(header_);
        }
        return header;
    }

    // ---- Memory ----

    // Pages that follow one another, with zeros.
    uint64_t AllocPages(size_t bytes) {
        const uint64_t page = nextPage_;
        nextPage_ += (bytes + kPageSize - 1) / kPageSize;
        EXPECT_LE(nextPage_, uint64_t{kMemoryMB} * 256);
        return page * kPageSize;
    }

  private:
    // What the adapter's thread does in a phase of a checkpoint.
    static void Sync(CheckpointMode mode) {
        const CheckpointModeScope scope(mode);
        SVGA_CheckpointSyncRequest();
        SVGA_CheckpointSyncWait();
    }

    static constexpr uint64_t kFirstPage = 0x200;
    static constexpr size_t kBufferBytes = 0x40000;

    template <typename Part>
    void Append(const Part& part) {
        if constexpr (requires { std::span(part); }) {
            const auto bytes = std::as_bytes(std::span(part));
            commands_.insert(commands_.end(), bytes.begin(), bytes.end());
        } else {
            static_assert(std::is_trivially_copyable_v<Part>);
            const auto* const bytes = reinterpret_cast<const std::byte*>(&part);
            commands_.insert(commands_.end(), bytes, bytes + sizeof part);
        }
    }

    std::string settings_;
    bool isRestored_ = false;
    std::optional<CheckpointModeScope> restoring_;
    std::vector<std::byte> commands_;
    uint64_t nextPage_ = kFirstPage;
    uint64_t header_ = 0;
    uint64_t buffer_ = 0;
};

}  // namespace svgaDriver

// In place of the adapter's own.
bool SVGA3d_IsBuilt() { return true; }
