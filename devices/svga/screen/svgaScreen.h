// The guest's screens: up to ten, which all are of one type. A driver either sets a display mode by
// registers and draws into the frame buffer, or defines screens by commands. The screen that is
// defined in another way destroys all others.
//
// Each screen has a surface of the renderer's, which the broker (mks/swb/swbScreenComp.h) shows as
// its screen id + 1; 0 is the VGA's.
//
// With the user lock held, on the adapter's thread or with the GL lock. What calls the renderer or
// the broker takes the MKS lock itself.
#pragma once

#include <cstdint>
#include <vector>

#include "devices/svga/svgaShared.h"
#include "lib/region/rect.h"
#include "lib/svga/svga3dSurface.h"
#include "qev/checkpoint/checkpoint.h"

inline constexpr uint32_t kSVGAScreens = 10;

enum class SVGAScreenType : uint32_t {
    None = 0,
    RegisterMode = 1,  // one, as large as WIDTH and HEIGHT say
    TopologyMode = 2,  // parts of the frame buffer, by the registers from 34 on
    ScreenObject = 3,  // by commands
    ScreenTarget = 4,  // shows a surface of the guest's
};

enum SVGAScreenFlags : uint32_t {
    SVGA_SCREEN_PRIMARY = 0x1,
    SVGA_SCREEN_HIDDEN = 0x2,
    SVGA_SCREEN_FULLSCREEN_HINT = 0x4,  // the guest shows a film or a game
};

enum SVGAScreenObjectFlags : uint32_t {
    SVGA_OBJECT_REQUIRED = 0x1,
    SVGA_OBJECT_PRIMARY = 0x2,
    SVGA_OBJECT_FULLSCREEN_HINT = 0x4,
    SVGA_OBJECT_NO_BACKING = 0x8,
    SVGA_OBJECT_BLANKED = 0x10,
};
// A screen object as the guest defines it. Older drivers' records end before `backing`.
struct SVGAScreenObject {
    static constexpr uint32_t kSmallSize = 28;

    uint32_t size;
    uint32_t id;
    uint32_t flags;  // SVGAScreenObjectFlags
    uint32_t width;
    uint32_t height;
    int32_t x;
    int32_t y;
    SVGAGuestPtr backing = {kSVGANoGMR, 0};
    uint32_t pitch = 0;
    uint32_t cloneCount = 0;

    bool HasBacking() const { return backing.gmrId != kSVGANoGMR; }
    bool IsBlank() const { return (flags & SVGA_OBJECT_NO_BACKING) != 0; }
};
static_assert(sizeof(SVGAScreenObject) == 44);

// An entry of the guest's table of screen targets.
struct SVGAScreenTarget {
    Svga3dImageId image = {kSVGA3dNoId, 0, 0};
    uint32_t width = 0;  // 0: the entry isn't used
    uint32_t height = 0;
    int32_t x = 0;
    int32_t y = 0;
    uint32_t flags = 0;
    uint32_t dpi = 0;
    uint32_t reserved[7] = {};
};
static_assert(sizeof(SVGAScreenTarget) == 64);

struct SVGAScreen {
    uint32_t id = 0;
    SVGAScreenType type = SVGAScreenType::None;
    uint32_t width = 0;
    uint32_t height = 0;
    int32_t x = 0;  // in the guest's desktop; in register modes also in the frame buffer
    int32_t y = 0;
    uint32_t flags = 0;              // SVGAScreenFlags
    uint32_t surface = kSVGA3dNoId;  // of the renderer; what the screen shows
    bool ownsSurface = false;        // else it belongs to one of the guest's

    // What the guest has got of the picture (cmd/svgaCmdScreenDMA.cc), and where it has changed
    // since.
    uint32_t presentSurface = kSVGA3dNoId;
    int32_t presentTracker = -1;

    // Of a screen object. The backing store, if there is one, is where the guest keeps the picture.
    SVGAScreenObject object = {};
    int32_t tracker = -1;         // what of the picture the backing store lacks
    std::vector<uint32_t> saved;  // the picture while the renderer changes

    SVGAScreenTarget target;  // of a screen target

    // Its picture is in the frame buffer.
    bool IsLegacy() const {
        return type == SVGAScreenType::RegisterMode || type == SVGAScreenType::TopologyMode;
    }
    bool IsObject() const { return type == SVGAScreenType::ScreenObject; }
    miBox GetLocalRect() const {
        return {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
    }
    miBox GetRect() const { return Rect_Offset(GetLocalRect(), {x, y}); }
};

void SVGAScreen_Reset();     // at power-on: none is defined
void SVGAScreen_PowerOff();  // with the GL lock, too

SVGAScreen* SVGAScreen_Get(uint32_t id);  // null when it isn't defined
SVGAScreenType SVGAScreen_CurrentType();  // None without screens
std::vector<SVGAScreen*> SVGAScreen_GetAll();

// ---- Definition --------------------------------------------------------------------------------
//
// The definitions of commands have passed their check (svgaScreenCheck.h).

// Makes the screens that the registers describe, in place of all others. None while the adapter is
// off or hidden.
void SVGAScreen_RebuildLegacy();

void SVGAScreen_ApplyObject(const SVGAScreenObject& definition);

void SVGAScreen_DefineTarget(uint32_t id, const SVGAScreenTarget& definition);
void SVGAScreen_BindTargetImage(uint32_t id, const Svga3dImageId& image);
// The renderer's surface behind the image that it shows is another one, or kSVGA3dNoId.
void SVGAScreen_SetTargetSurface(uint32_t id, uint32_t surface);
// The guest has given a table of screen targets, or has taken it back.
void SVGAScreen_TargetTableChanged();

void SVGAScreen_Destroy(uint32_t id);  // nothing when it isn't defined
void SVGAScreen_DestroyAll();

// 256 pixels: the colours of surfaces with indexes. With the MKS lock held.
uint32_t SVGAScreen_GetPaletteSurface();

// Of the screens in the frame buffer.
void SVGAScreen_SetFullscreenHint(bool on);
bool SVGAScreen_HasFullscreenHint();

// ---- Changes -----------------------------------------------------------------------------------

// The guest has drawn into the frame buffer. False when the screens don't show it.
bool SVGAScreen_DirtyRect(const miBox& box);
// Something has been drawn on the screen's surface, at `box` in the screen's own coordinates.
void SVGAScreen_ReportRect(const SVGAScreen& screen, const miBox& box);
void SVGAScreen_AddDamage(const SVGAScreen& screen, const miBox& box);  // asks for no frame
void SVGAScreen_RequestFullFrame(const SVGAScreen& screen);

// Requests to the thread.
void SVGAScreen_RefreshTargets();  // SVGA_REQUEST_RENDERER
void SVGAScreen_RefreshPalette();  // SVGA_REQUEST_PALETTE
void SVGAScreen_TakeTraces();      // SVGA_REQUEST_TRACES

// ---- Pictures ----------------------------------------------------------------------------------

// From surfaces of screen objects to their backing stores, as far as these lack something.
void SVGAScreen_WriteBackingAll();
void SVGAScreen_LoadFromBacking(SVGAScreen* screen);

// Copy between a screen object, whose part is `box`, and the rectangle in guest memory that the
// guest has named (svgaUser.gmrFB), whose part begins at (x, y). False when a part can't be.
bool SVGAScreen_CopyFromGMRFB(const SVGAScreen& screen, int32_t x, int32_t y, const miBox& box);
bool SVGAScreen_CopyToGMRFB(const SVGAScreen& screen, const miBox& box, int32_t x, int32_t y);

// Copies part of a renderer's surface to all screens that lie under `to`, on the guest's desktop.
// False when a box can't be.
bool SVGAScreen_BlitSurfaceToScreens(const Svga3dImageId& source, const miBox& from,
                                     const miBox& to);

// ---- Renderers and checkpoints -----------------------------------------------------------------

void SVGAScreen_ForgetPictures();         // of a renderer that is lost
void SVGAScreen_SaveForRendererChange();  // and releases all surfaces
void SVGAScreen_BackendSwitch();          // makes them anew

// A stun waits until the last picture has been shown. False: not yet, ask again.
bool SVGAScreen_CheckpointWait(CheckpointMode mode);
void SVGAScreen_CheckpointPhase(CheckpointMode mode);
CheckpointResult SVGAScreen_Checkpoint(CheckpointState* state);
