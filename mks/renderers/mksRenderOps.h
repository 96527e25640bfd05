// Rendering: the renderer in use, and the surfaces that exist.
//
//     mksRenderOps.active.FillRect({sid, 0, 0}, 0xFF000000, {0, 0, width, height});
//
// The registry (mks/swb/renderMain.h) puts the renderer's table here. Before that there is none,
// and no operation may be called. While a recording runs, the active table is the recorder's, which
// calls the installed one.
//
//     mksRenderTypes.h      surfaces, images and other arguments
//     mksRenderOpsTable.h   the operations
//     mksRenderGeneric.h    those that can be made of others
//     mksBasicOps.cc        the renderer that needs nothing but memory
//     testing/              one that records its calls
//
// All of this is guarded by the MKS lock.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "lib/misc/containers/bitVector.h"
#include "mks/renderers/mksRenderOpsTable.h"

// ---- Ids --------------------------------------------------------------------------------------

// Hands ids out in a circle, so that a freed one isn't used again at once.
struct MKSRenderOpsIDPool {
    uint32_t size = 0;  // ids that `used` covers
    uint32_t maxSize = 0;
    std::unique_ptr<BitVector> used;
    uint32_t next = 0;  // where the next search begins
};

// `size` grows up to `maxSize` as needed.
void MKSRenderOpsIDPool_Init(MKSRenderOpsIDPool* pool, uint32_t size, uint32_t maxSize);
// Ends the process when maxSize ids are in use.
uint32_t MKSRenderOpsIDPool_Alloc(MKSRenderOpsIDPool* pool);
void MKSRenderOpsIDPool_Free(MKSRenderOpsIDPool* pool, uint32_t id);

// ---- State ------------------------------------------------------------------------------------

inline constexpr uint32_t MKS_MAX_SURFACES = 64153;

// How far a draw has come that takes long: see "Long draws" below.
struct MKSRenderDrawProgress {
    bool isUnfinished = false;
    uint32_t range = 0;  // of a legacy draw
    uint32_t instance = 0;
    uint32_t vertex = 0;     // of the instance; an index if the draw has any
    uint32_t primitive = 0;  // of the instance
    uint32_t band = 0;       // of the targets, where a primitive alone takes long
    // Turns that made programs of its shaders and drew nothing. Not a part of the machine's state:
    // where the draw goes on after a restore, there are no programs yet.
    uint32_t numPrograms = 0;

    bool operator==(const MKSRenderDrawProgress&) const = default;
};

struct MKSRenderOps {
    MKSRenderOpsTable active = {};  // callers use this one

    MKSRenderDrawProgress* drawProgress = nullptr;  // of a caller who goes on with long draws

    struct {
        uint64_t numRetired = 0;  // since power-on
        uint32_t head = 0;
        uint32_t tail = 0;
        uint32_t numOutstanding = 0;
        std::array<uint64_t, 256> fences = {};
    } fences;

    MKSRenderOpsTable installed = {};  // of the running renderer; all null without one
    MKSRenderOpsIDPool surfaceIds;
    MKSRenderOpsIDPool softwareIds;  // of the software 3D renderer's own objects
    MKSRenderOpsIDPool videoDecoderIds;
    MKSRenderOpsIDPool videoProcessorIds;

    // By surface id; free entries have format 0.
    std::vector<MKSRenderSurface> surfaces;
    std::array<int32_t, MKS_NUM_SURFACE_CLASSES> surfacesOfClass = {};
    int32_t numMapped = 0;  // images that callers outside the renderers have mapped now

    const MKSRenderOpsTable* recorder = nullptr;  // while a recording runs
};
extern MKSRenderOps mksRenderOps;

void MKSRenderOps_PowerOn();
void MKSRenderOps_PowerOff();

// For the registry and the recorder.
void MKSRenderOps_InstallRenderer(const MKSRenderOpsTable& table);
void MKSRenderOps_UninstallRenderer();
void MKSRenderOps_SetRecording(const MKSRenderOpsTable* recorder);  // null ends it

// ---- Surfaces ---------------------------------------------------------------------------------

// Makes a surface and returns its id. Its contents are undefined. `memory` may hold them: it has
// the size of the whole surface and outlives it. More than MKS_MAX_SURFACES end the process.
//
//     uint32_t sid = MKSRenderOps_DefineSurface({.format = SVGA3D_X8R8G8B8,
//                                                .extent = {640, 480, 1},
//                                                .usageClass = MKS_SURFACE_WIN_COMP});
uint32_t MKSRenderOps_DefineSurface(const MKSRenderSurface& surface, void* memory = nullptr);
// A renderer that is being stopped isn't told: it destroys surfaces of its own by itself.
void MKSRenderOps_DestroySurface(uint32_t sid);
// Null when there is no such surface.
const MKSRenderSurface* MKSRenderOps_GetSurface(uint32_t sid);

// Copies a rectangle, and scales it if the sizes differ; smoothly when `filter` is 1.
void MKSRenderOps_BlitRect(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const miBox& srcRect, const miBox& dstRect, uint32_t filter);
// Copies an image of 32 bits a pixel into memory.
void MKSRenderOps_ReadSurfaceToBuffer(const MKSRenderImageId& image, void* pixels, uint32_t pitch);

// ---- Fences -----------------------------------------------------------------------------------
//
// A fence is passed when the renderer has finished what it was told before. Numbers count up from
// 1 at power-on.

uint64_t MKSRenderOps_InsertFence();
void MKSRenderOps_WaitFence(uint64_t fence);
struct MKSRenderFenceStatus {
    bool isPassed;
    uint64_t lastPassed;
};
MKSRenderFenceStatus MKSRenderOps_PollFences(uint64_t fence);  // never waits

// ---- Long draws -------------------------------------------------------------------------------
//
// With one command a guest can ask for more than its host draws in hours, above all a host without
// a GPU. A caller who can come back has such draws stop after a while:
//
//     MKSRenderDrawProgress progress;  // of a new draw
//     do {
//         const MKSLockScope lock;
//         const MKSRenderLongDraw scope(&progress);
//         mksRenderOps.active.DXDraw(...);  // the same each time
//     } while (progress.isUnfinished);      // others have their turn here
//
// The MKS lock is given up while the host's driver compiles the draw's shaders: others need it.
//
// For all others a draw goes on to its end.

class [[nodiscard]] MKSRenderLongDraw {
  public:
    explicit MKSRenderLongDraw(MKSRenderDrawProgress* progress) : begin_(*progress) {
        mksRenderOps.drawProgress = progress;
    }
    // Each call draws something, or makes a program. If not, there is nothing left to draw: a guest
    // may have changed what the draw needs, and not all renderers can go on with another one's
    // draw.
    ~MKSRenderLongDraw() {
        MKSRenderDrawProgress* const progress = mksRenderOps.drawProgress;
        progress->isUnfinished = progress->isUnfinished && *progress != begin_;
        mksRenderOps.drawProgress = nullptr;
    }
    MKSRenderLongDraw(const MKSRenderLongDraw&) = delete;
    MKSRenderLongDraw& operator=(const MKSRenderLongDraw&) = delete;

  private:
    const MKSRenderDrawProgress begin_;
};

// ---- The guest's surface flags ----------------------------------------------------------------
//
// A guest describes its surface by one word of flags (lib/svga/svga3dSurface.h).

uint16_t MKSRenderOps_SurfaceFlagsFromSVGA(uint64_t svgaFlags);
uint32_t MKSRenderOps_BindKindFromSVGA(uint64_t svgaFlags);
uint32_t MKSRenderOps_UsageKindFromSVGA(uint64_t svgaFlags, uint32_t format);
uint8_t MKSRenderOps_MiscFlagsFromSVGA(uint64_t svgaFlags);
// And back, each for its own part of the word.
uint64_t MKSRenderOps_SurfaceFlagsToSVGA(uint16_t flags);
uint64_t MKSRenderOps_BindKindToSVGA(uint32_t bindKind);
uint64_t MKSRenderOps_UsageKindToSVGA(uint32_t usageKind);
uint64_t MKSRenderOps_MiscFlagsToSVGA(uint8_t miscFlags);
