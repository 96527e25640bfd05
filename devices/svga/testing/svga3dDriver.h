// For tests of the adapter's 3D: a small driver with objects in guest memory, on top of one of the
// guests (svgaGuest.h, svga3dGuest.h). The machine has at least 64 MB of memory.
//
//     class Scene : public svga3dDriver::Driver<svga3dGuest::Guest> {};
//
//     TEST_F(Scene, IsDrawn) {
//         PowerOn3D("memsize = 64\n");
//         StartDriver();
//         const Surface target = DefineSurface({.format = SVGA3D_A8R8G8B8, .extent = {8, 8, 1}});
//         Put(SVGA_CMD_READBACK_GB_SURFACE, {target.sid});
//         ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
//         ... Read<uint32_t>(target.mob.address, 64) ...
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/svgaShared.h"
#include "devices/svga/testing/svgaGuest.h"
#include "lib/misc/page.h"
#include "lib/svga/svga3dSurface.h"
#include "qev/calls/graphics.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/memory/physMemHandle.h"

namespace svga3dDriver {

inline constexpr uint32_t kNone = kSVGA3dNoId;

struct Mob {
    uint32_t id = kNone;
    uint64_t address = 0;
    uint32_t size = 0;
};

struct Surface {
    uint32_t sid = kNone;
    Mob mob;
};

struct SurfaceDesc {
    uint32_t format;
    Svga3dExtent extent;
    uint32_t numMipLevels = 1;
    uint32_t arraySize = 1;
    uint64_t flags = 0;
};

template <typename Guest>
class Driver : public Guest {
  protected:
    using Words = std::vector<uint32_t>;

    // Switches commands on, and gives the adapter all object tables if it takes them.
    void StartDriver() {
        constexpr uint32_t kEntries = 8192;
        next_ = kFirstByte;
        numMobs_ = numSurfaces_ = 0;
        this->SetMode(640, 480, 32);
        svgaUser.fifo[SVGA_FIFO_MIN] = svgaUser.fifo[SVGA_FIFO_NEXT_CMD] =
            svgaUser.fifo[SVGA_FIFO_STOP] = SVGA_FIFO_REGISTERS * sizeof(uint32_t);
        svgaUser.fifo[SVGA_FIFO_MAX] = 2 * SVGA_FIFO_REGISTERS * sizeof(uint32_t);
        this->Set(SVGA_REG_CONFIG_DONE, 1);
        this->SwitchContext(true);
        if (!svgaUser.gbObjects) {
            return;
        }
        for (const SVGAOTableType type :
             {SVGA_OTABLE_MOB, SVGA_OTABLE_SURFACE, SVGA_OTABLE_CONTEXT, SVGA_OTABLE_SHADER,
              SVGA_OTABLE_SCREENTARGET, SVGA_OTABLE_DXCONTEXT}) {
            const uint32_t size = kEntries * SVGA3dOTable_EntrySize(type);
            const auto page = static_cast<uint32_t>(Allocate(size) >> kPageShift);
            Put(SVGA_CMD_SET_OTABLE_64, {type, page, 0, size, 0, SVGA_MOB_RANGE});
        }
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    }

    // The machine is saved, ends, and begins again from what was saved.
    void Suspend(const std::string& settings) {
        const auto sync = [](CheckpointMode mode) {
            const CheckpointModeScope scope(mode);
            SVGA_CheckpointSyncRequest();
            SVGA_CheckpointSyncWait();
        };
        sync(CHECKPOINT_MODE_STUNNING);
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
        const std::vector<uint8_t> memory = ReadAll();
        const auto buffers = Read<uint8_t>(svgaGuest::kHeader, kFirstByte - svgaGuest::kHeader);
        this->PowerOn(settings, Guest::Adapter::Restored);
        Write(kFirstByte, memory);
        Write(svgaGuest::kHeader, buffers);
        {
            const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
            ASSERT_EQ(checkpoint.Restore("SVGA"), CHECKPOINT_DONE);
        }
        sync(CHECKPOINT_MODE_RESTORE_SYNC);
    }

    // ---- Commands ----

    // Appends words to the next buffer, or a command of 3D.
    void PutWords(const Words& words) {
        commands_.insert(commands_.end(), words.begin(), words.end());
    }
    void Put(uint32_t id, const Words& words) {
        PutWords({id, static_cast<uint32_t>(words.size() * sizeof(uint32_t))});
        PutWords(words);
    }
    // Has the adapter run the buffer, for a DX context or for none, and waits: SVGACBStatus.
    uint32_t Flush(uint32_t dxContext = kNone) {
        Send(dxContext);
        return Await();
    }
    void Send(uint32_t dxContext = kNone) {
        SVGACBHeader header = {};
        header.length = static_cast<uint32_t>(commands_.size() * sizeof(uint32_t));
        if (dxContext != kNone) {
            header.flags = SVGA_CB_DX_CONTEXT;
            header.dxContext = dxContext;
        }
        this->Submit(header, std::exchange(commands_, {}));
    }
    uint32_t Await() {
        const SVGACBHeader result = this->WaitForBuffer();
        if (result.status != SVGA_CB_COMPLETED) {
            // Its context has been stopped.
            this->SwitchContext(true);
            errorOffset_ = result.errorOffset;
        }
        return result.status;
    }
    // Waits until the adapter has left the buffer for others at a long command, from which it is so
    // many words to the end.
    void AwaitTurn(uint32_t words) {
        SVGACBHeader header;
        do {
            std::this_thread::yield();
            header = this->template Peek<SVGACBHeader>(svgaGuest::kHeader);
        } while (header.status == 0 && header.offset + words * sizeof(uint32_t) != header.length);
        EXPECT_EQ(header.status, 0u) << "done too early";
    }
    uint32_t ErrorOffset() const { return errorOffset_; }  // of the last buffer that has failed

    // Has the adapter run commands from its FIFO, which must have room for them, and waits as older
    // drivers do.
    void RunFromFifo(const Words& words) {
        constexpr uint32_t kWord = sizeof(uint32_t);
        uint32_t next = svgaUser.fifo[SVGA_FIFO_NEXT_CMD];
        for (const uint32_t word : words) {
            svgaUser.fifo[next / kWord] = word;
            next += kWord;
            next =
                next == svgaUser.fifo[SVGA_FIFO_MAX] ? svgaUser.fifo[SVGA_FIFO_MIN].load() : next;
        }
        svgaUser.fifo[SVGA_FIFO_NEXT_CMD] = next;
        this->Set(SVGA_REG_SYNC, 1);
        while (this->Get(SVGA_REG_BUSY) != 0) {
        }
    }

    // ---- Memory ----

    // All that the driver has allocated, from the first byte on.
    static constexpr uint64_t kFirstByte = 0x200000;
    std::vector<uint8_t> ReadAll() const { return Read<uint8_t>(kFirstByte, next_ - kFirstByte); }

    uint64_t Allocate(uint32_t bytes) {
        const uint64_t address = next_;
        next_ += (bytes + kPageSize - 1) / kPageSize * kPageSize;
        return address;
    }
    template <typename Value>
    static void Write(uint64_t address, const std::vector<Value>& values) {
        PhysMem_Write(address, values.data(), values.size() * sizeof(Value), 0,
                      PHYSMEM_REQUESTER_CPU);
    }
    template <typename Value>
    static std::vector<Value> Read(uint64_t address, size_t count) {
        std::vector<Value> values(count);
        PhysMem_Read(address, values.data(), count * sizeof(Value), 0, PHYSMEM_REQUESTER_CPU);
        return values;
    }

    // ---- Objects ----

    Mob DefineMob(uint32_t size) {
        const Mob mob = {numMobs_++, Allocate(size), size};
        Put(SVGA_CMD_DEFINE_MOB_64,
            {mob.id, SVGA_MOB_RANGE, static_cast<uint32_t>(mob.address >> kPageShift), 0, size});
        return mob;
    }

    Surface DefineSurface(const SurfaceDesc& desc) {
        const Surface surface = {numSurfaces_++, DefineMob(SVGA3dSurface_GetBackingSize(
                                                     desc.format, desc.flags, desc.extent,
                                                     desc.numMipLevels, desc.arraySize, 1, 0))};
        const auto flags = static_cast<uint32_t>(desc.flags);
        const auto& [width, height, depth] = desc.extent;
        if (desc.flags == flags) {
            Put(SVGA_CMD_DEFINE_GB_SURFACE_2, {surface.sid, flags, desc.format, desc.numMipLevels,
                                               0, 0, width, height, depth, desc.arraySize, 0});
        } else {
            Put(SVGA_CMD_DEFINE_GB_SURFACE_3,
                {surface.sid, flags, static_cast<uint32_t>(desc.flags >> 32), desc.format,
                 desc.numMipLevels, 0, 0, 0, 0, width, height, depth, desc.arraySize});
        }
        Put(SVGA_CMD_BIND_GB_SURFACE, {surface.sid, surface.mob.id});
        return surface;
    }

    // A buffer with these contents.
    template <typename Value>
    Surface DefineBuffer(const std::vector<Value>& values, uint64_t flags) {
        const auto size = static_cast<uint32_t>(values.size() * sizeof(Value));
        const Surface buffer =
            DefineSurface({.format = SVGA3D_BUFFER, .extent = {size, 1, 1}, .flags = flags});
        Write(buffer.mob.address, values);
        return buffer;
    }

    // ---- DX ----

    // A context with tables that have `entries` places each. The commands have been run.
    void DefineDXContext(uint32_t cid, uint32_t entries = 64) {
        constexpr uint32_t kContextBytes = 8192;
        const Mob state = DefineMob(kContextBytes);
        contexts_[cid] = state.address;
        Put(SVGA_CMD_DX_DEFINE_CONTEXT, {cid});
        Put(SVGA_CMD_DX_BIND_CONTEXT, {cid, state.id, 0});
        for (uint32_t type = 0; type < 11; type++) {
            const Mob table = DefineMob(entries * SVGA3dCOTable_EntrySize(type));
            Put(SVGA_CMD_DX_SET_COTABLE, {cid, table.id, type, 0});
        }
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    }

    uint64_t DXContextAddress(uint32_t cid) const { return contexts_.at(cid); }  // of its image

  private:
    Words commands_;
    uint64_t next_ = 0;  // free memory
    uint32_t numMobs_ = 0;
    uint32_t numSurfaces_ = 0;
    std::map<uint32_t, uint64_t> contexts_;
    uint32_t errorOffset_ = 0;
};

}  // namespace svga3dDriver
