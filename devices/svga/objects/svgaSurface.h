// The guest's surfaces: textures, render targets, buffers and screen targets, by number.
//
// The adapter keeps a record of each surface that commands have named. The renderer gets the
// surface only when something is to be drawn with it ("realizing" it), and loses it again when
// memory runs short; its contents then go back to the guest's memory. So a record may be dropped at
// any time, too, and is made again from the guest's table of surfaces.
//
//     SVGASurface* const surface = SVGASurface_GetActive(command.sid);
//     if (surface == nullptr || !SVGASurface_RealizeIfRoom(surface)) return SVGACmdStatus::Refused;
//     ... surface->hostSid ...
//
//     svgaTransfer.h    moves contents between the guest's memory and the renderer
//     svgaImageState.h  knows which of the two is newer
//     svgaDiscard.h     keeps what the renderer still works on when the guest gives it new memory
//
// On the adapter's thread with the user lock held, or while the thread is stopped. The MKS lock is
// taken here, around calls of the renderer.
#pragma once

#include <cstdint>
#include <optional>

#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svgaImageState.h"
#include "lib/svga/svga3dSurface.h"
#include "lib/svga/svgaObjectTable.h"

enum SVGASurfaceState : uint32_t {
    SVGA_SURFACE_TARGET = 0x1,       // a legacy context renders to it
    SVGA_SURFACE_ENTRY_STALE = 0x2,  // the guest's entry is to be written before it is read
};

struct SVGASurface {
    uint32_t sid = kSVGA3dNoId;
    uint32_t hostSid = kSVGA3dNoId;  // the renderer's surface; none while it isn't realized
    uint64_t flags = 0;              // SVGA3dSurfaceFlags
    uint32_t state = 0;              // SVGASurfaceState
    uint32_t format = 0;
    uint8_t autogenFilter = 0;
    uint8_t numMipLevels = 0;
    uint8_t multisampleCount = 0;  // see NumSamples
    uint8_t multisamplePattern = 0;
    uint8_t qualityLevel = 0;
    uint16_t arraySize = 0;  // faces
    Svga3dExtent extent = {};
    uint32_t backingMob = kSVGA3dNoId;
    uint32_t mobPitch = 0;   // with SVGA3D_SURFACE_MOB_PITCH
    uint32_t hostBytes = 0;  // for the renderer
    uint32_t mobBytes = 0;   // of the memory behind it
    SVGAImageStates images;

    bool Has(uint64_t anyFlag) const { return (flags & anyFlag) != 0; }
    bool IsRealized() const { return hostSid != kSVGA3dNoId; }
    uint32_t NumSamples() const { return Has(SVGA3D_SURFACE_MULTISAMPLE) ? multisampleCount : 1; }
    uint32_t NumImages() const { return uint32_t{arraySize} * numMipLevels; }
    bool HasImage(uint32_t face, uint32_t mipLevel) const {
        return face < arraySize && mipLevel < numMipLevels;
    }
};

// The kinds of bindings that a surface's flags allow.
inline constexpr uint64_t kSVGASurfaceBinds =
    SVGA3D_SURFACE_BIND_VERTEX_BUFFER | SVGA3D_SURFACE_BIND_INDEX_BUFFER |
    SVGA3D_SURFACE_BIND_CONSTANT_BUFFER | SVGA3D_SURFACE_BIND_SHADER_RESOURCE |
    SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_DEPTH_STENCIL |
    SVGA3D_SURFACE_BIND_STREAM_OUTPUT | SVGA3D_SURFACE_BIND_UAVIEW;

void SVGASurface_Init();
void SVGASurface_Exit();

// ---- Finding -----------------------------------------------------------------------------------

SVGASurface* SVGASurface_Lookup(uint32_t sid);  // null if there is no record
// The same, and makes one if the guest has defined the surface.
SVGASurface* SVGASurface_Get(uint32_t sid);
SVGASurface* SVGASurface_GetActive(uint32_t sid);  // null for an inactive surface, too
// Every surface with a record, by SVGAObjectTable_IterFirst and _IterNext.
const SVGAObjectTable<SVGASurface>& SVGASurface_GetAll();

// A picture like those of a desktop, which any renderer can show.
bool SVGASurface_IsSimple(const SVGASurface& surface);
// The same with any format: one image with one sample, which isn't for 3D alone.
bool SVGASurface_IsFlat(const SVGASurface& surface);
// Whether the renderer that runs can take the surface.
bool SVGASurface_IsRenderable(const SVGASurface& surface);

// ---- Descriptions ------------------------------------------------------------------------------

// Whether the guest may define such a surface. An active one isn't SVGA3D_SURFACE_INACTIVE.
bool SVGASurface_ValidateDesc(uint32_t sid, const SVGASurfaceEntry& desc);
bool SVGASurface_IsActiveDesc(uint32_t sid, const SVGASurfaceEntry& desc);
// The same for the commands of guests without guest-backed objects, whose surfaces share the
// adapter's memory.
bool SVGASurface_CanDefine(uint32_t sid, const SVGASurfaceEntry& desc);

// What an older define command leaves out, and follows from the rest.
enum SVGASurfaceDescPart : uint32_t {
    SVGA_DESC_BINDS = 0x1,        // how the surface is used, and its number of faces
    SVGA_DESC_VOLUME = 0x2,       // that it has a depth
    SVGA_DESC_MULTISAMPLE = 0x4,  // that it has more than one sample
};
void SVGASurface_NormalizeDesc(SVGASurfaceEntry* desc, uint32_t missing);
SVGASurfaceEntry SVGASurface_GetDesc(const SVGASurface& surface);

// What all surfaces in the renderer are to take together, and whether another one fits.
uint64_t SVGASurface_GetMemoryLimit();
bool SVGASurface_HasRoom(const SVGASurface& surface);

// ---- Life --------------------------------------------------------------------------------------

// The description is valid, and there is no surface of that number. It has no memory behind it yet.
// Null when there are too many.
SVGASurface* SVGASurface_Create(uint32_t sid, const SVGASurfaceEntry& desc);

// Makes the renderer's surface, if there is none, and uploads what the guest has changed. All
// bindings of the surface get its new hostSid. False when one command wants far more than the
// adapter's memory: less is taken back when the command is done.
[[nodiscard]] bool SVGASurface_Realize(SVGASurface* surface);
// False, with nothing done, when the surface isn't realized and there is no memory for it.
[[nodiscard]] bool SVGASurface_RealizeIfRoom(SVGASurface* surface);
// The same for commands that can wait. False when they have to: the thread then gets the renderer
// that the surface needs, or frees memory, and the command is to be retried.
[[nodiscard]] bool SVGASurface_MakeReady(SVGASurface* surface);
// Takes it out of the renderer, and reads back what the guest's memory lacks.
void SVGASurface_ReleaseHost(SVGASurface* surface);

// Bindings of a surface that is destroyed are cleared, or find the next surface of that number.
enum class SVGASurfaceUnbind { No, Yes };
void SVGASurface_Destroy(SVGASurface* surface, SVGASurfaceUnbind unbind);
// The guest destroys the surface: its contents are lost. Nothing if there is no record.
void SVGASurface_DestroyGB(uint32_t sid);
void SVGASurface_DestroyKeepBindings(uint32_t sid);
// Drops the record alone; the guest's surface stays as it is.
void SVGASurface_Evict(uint32_t sid);

// Of an inactive surface: it has neither memory nor a place in the renderer, and doesn't count
// against the adapter's memory. False when there is no room to activate it.
[[nodiscard]] bool SVGASurface_CountActive(SVGASurface* surface);
void SVGASurface_CountInactive(SVGASurface* surface);

void SVGASurface_EvictUnrealized();
void SVGASurface_EvictAll();
void SVGASurface_DestroyAll();
void SVGASurface_ReleaseAllHost();
void SVGASurface_ReadbackAllSurfaces();
bool SVGASurface_NeedsMaintenance();

uint32_t SVGASurface_CountRealized();
uint32_t SVGASurface_CountRealizedSimple();
uint64_t SVGASurface_GetDefinedBytes();  // of active surfaces that aren't guest-backed

// Bytes that the renderer holds for surfaces that svgaDiscard.cc keeps.
void SVGASurface_ForgetParked(uint64_t hostBytes, bool isSimple);

// ---- Memory behind a surface -------------------------------------------------------------------

// Gives the surface memory; kSVGA3dNoId takes it away. `pitch` is the guest's for a surface of one
// image, 0 for the smallest. What doesn't fit leaves the surface without memory, and is false.
[[nodiscard]] bool SVGASurface_BindMob(SVGASurface* surface, uint32_t mobid, uint32_t pitch);

enum SVGASurfaceRebind : uint32_t {
    SVGA_REBIND_READBACK = 0x1,  // the old memory gets the renderer's contents first
    SVGA_REBIND_UPDATE = 0x2,    // the renderer gets those of the new memory at once
};
// The same if the surface has `oldMobid` now; otherwise nothing happens, and that is true.
[[nodiscard]] bool SVGASurface_RebindMob(SVGASurface* surface, uint32_t mobid, uint32_t oldMobid,
                                         uint32_t how);
void SVGASurface_UnbindMob(SVGASurface* surface);
