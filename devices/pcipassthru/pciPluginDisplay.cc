#include "devices/pcipassthru/pciPluginDisplay.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "lib/log/log.h"
#include "lib/svga/svga3dCompat.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/calls/graphics.h"

namespace {

constexpr int32_t kFirstScreen = 11;  // the adapter has those below

struct Display {
    PCIPluginDisplay picture = {};  // without a width there is none
    uint32_t surface = MKS_RENDER_NO_ID;
    bool isChanged = false;
};

// Guarded by the MKS lock; surfaces come and go with the GL lock held, too.
std::array<Display, 4> displays;
PCIPluginDevice* owner = nullptr;  // likewise
PCIPluginDisplayFn ownersFunction = nullptr;

int32_t ScreenOf(const Display& display) {
    return kFirstScreen + static_cast<int32_t>(&display - displays.data());
}

bool IsValid(const PCIPluginDisplay& picture) {
    return picture.pixels != nullptr && SVGA3dFormat_IsRaster(picture.format) &&
           SVGA3dFormat_GetInfo(picture.format).pitchBytesPerBlock == picture.bytesPerPixel &&
           uint64_t{picture.width} * picture.bytesPerPixel <= picture.pitch;
}

void ReleaseSurface(Display* display) {
    if (const uint32_t surface = std::exchange(display->surface, MKS_RENDER_NO_ID);
        surface != MKS_RENDER_NO_ID) {
        SWBScreenComp_SetBackingSurface(ScreenOf(*display), MKS_RENDER_NO_ID);
        MKSRenderOps_DestroySurface(surface);
    }
}

void Remove(Display* display) {
    ReleaseSurface(display);
    if (std::exchange(display->picture, {}).width != 0) {
        SWBScreen_Destroy(ScreenOf(*display));
    }
}

// The nearest free place to the left of the adapter's screens, which grow to the right.
int32_t FindPlace(uint32_t width) {
    int32_t end = 0;
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        end = screen->id < kFirstScreen ? std::min(end, screen->x) : end;
    }
    const auto isInTheWay = [&](const Display& other) {
        const SWBScreen* const screen = SWBScreen_Get(ScreenOf(other));
        return screen != nullptr && screen->x < end &&
               screen->x + static_cast<int32_t>(screen->width + width) > end;
    };
    for (auto other = displays.begin(); other != displays.end();) {
        other = std::ranges::find_if(displays, isInTheWay);
        end = other != displays.end() ? SWBScreen_Get(ScreenOf(*other))->x : end;
    }
    return end - static_cast<int32_t>(width);
}

bool Define(Display* display, const PCIPluginDisplay& picture) {
    Remove(display);
    const bool isDefined = SWBScreen_Define({.id = ScreenOf(*display),
                                             .flags = 0,
                                             .width = picture.width,
                                             .height = picture.height,
                                             .x = FindPlace(picture.width),
                                             .y = 0}) != nullptr;
    display->picture = isDefined ? picture : PCIPluginDisplay{};
    return isDefined;
}

void CopyPicture(const Display& display) {
    const PCIPluginDisplay& picture = display.picture;
    const size_t rowBytes = size_t{picture.width} * picture.bytesPerPixel;
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({display.surface, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    for (uint32_t row = 0; row < picture.height; row++) {
        memcpy(static_cast<uint8_t*>(map.data) + size_t{row} * map.rowPitch,
               static_cast<const uint8_t*>(picture.pixels) + size_t{row} * picture.pitch, rowBytes);
    }
    mksRenderOps.active.UnmapImage(&map);
    SWBScreenComp_DamageScreen(ScreenOf(display));
}

}  // namespace

// ---- For the plug-in ---------------------------------------------------------------------------

void PCIPluginDisplayEnable(PCIPluginDevice* device, bool enable) {
    PCIPluginDisplayFn function = nullptr;
    {
        const MKSLockScope lock;
        function = device == owner ? ownersFunction : nullptr;
    }
    if (function != nullptr) {
        Log("PCI Plugin display %u enable: %s\n", 0, enable ? "true" : "false");
        function(device, enable, 0);
    }
}

void PCIPluginDisplaySetOwner(PCIPluginDevice* device, PCIPluginDisplayFn function) {
    if (function == nullptr) {
        PCIPluginDisplayEnable(device, false);
    }
    const MKSGLLockScope glLock;
    const MKSLockScope lock;
    if (function == nullptr && device != owner) {
        return;
    }
    std::ranges::for_each(displays, [](Display& display) { Remove(&display); });
    owner = function != nullptr ? device : nullptr;
    ownersFunction = function;
}

int PCIPluginMks_SetDisplay(uint32_t number, const PCIPluginDisplay* picture) {
    if (number >= displays.size()) {
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    Display& display = displays[number];
    const bool isGone = picture == nullptr || picture->width == 0 || picture->height == 0;
    if (!isGone && !IsValid(*picture)) {
        Log("PCI Plugin display %u: the picture is refused: %ux%u, format %u, %u bytes per pixel, "
            "%u per row\n",
            number, picture->width, picture->height, picture->format, picture->bytesPerPixel,
            picture->pitch);
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    if (!isGone) {
        const MKSLockScope lock;
        PCIPluginDisplay& old = display.picture;
        if (old.width == picture->width && old.height == picture->height &&
            old.format == picture->format) {
            old = *picture;
            display.isChanged = true;
            MKSFrame_Request();
            return PCI_PLUGIN_SUCCESS;
        }
    }
    const MKSGLLockScope glLock;
    const MKSLockScope lock;
    if (isGone) {
        Remove(&display);
    } else if (owner == nullptr) {  // nobody would remove it
        return PCI_PLUGIN_NOT_AVAILABLE;
    } else if (!Define(&display, *picture)) {
        return PCI_PLUGIN_OUT_OF_RANGE;
    }
    MKSFrame_Request();
    return PCI_PLUGIN_SUCCESS;
}

// ---- For who draws -----------------------------------------------------------------------------

void PCIPlugin_PrepareFrame() {
    const MKSLockScope lock;
    for (Display& display : displays) {
        if (display.picture.width == 0) {
            continue;
        }
        if (display.surface == MKS_RENDER_NO_ID) {
            display.surface = MKSRenderOps_DefineSurface(
                {.format = display.picture.format,
                 .extent = {display.picture.width, display.picture.height, 1},
                 .usageClass = MKS_SURFACE_SVGA_SCREEN});
            SWBScreenComp_SetBackingSurface(ScreenOf(display), display.surface);
            display.isChanged = true;
        }
        if (std::exchange(display.isChanged, false)) {
            CopyPicture(display);
        }
    }
}

void PCIPlugin_BeforeRendererChange() {
    const MKSLockScope lock;
    std::ranges::for_each(displays, [](Display& display) { ReleaseSurface(&display); });
}
