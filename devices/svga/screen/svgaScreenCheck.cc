/*
 * Answers whether a proposed screen definition can be accepted. The checks for objects and targets
 * test what is peculiar to their type, and both go through SVGAScreen_CheckGeometry, which
 * measures the new screen together with the present ones of the same type. A present screen with
 * the same id is left out of these comparisons, because the definition would take its place. Only
 * SVGAScreen_CheckTargets changes anything: it unbinds images that no longer fit.
 */
#include "devices/svga/screen/svgaScreenCheck.h"

#include <algorithm>
#include <cstdlib>

#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/svgaConfig.h"
#include "lib/misc/page.h"

namespace {

constexpr int32_t kDesktopEdge = 81920;  // from the origin in each direction
constexpr uint32_t kMaxPitch = 0x7FFFFFFE;
constexpr uint32_t kBytesPerPixel = 4;
constexpr uint32_t kSmallObjectFlags = 0x7;

// 64 bits hold every sum and product of sizes that the desktop's edge allows.
uint64_t BytesOf(uint64_t width, uint64_t height) { return width * height * kBytesPerPixel; }

bool IsOnDesktop(int32_t x, int32_t y) {
    // Widened before std::abs, since the magnitude of INT32_MIN doesn't fit into 32 bits. The edge
    // itself counts as inside: 81920 passes, 81921 doesn't.
    return std::abs(int64_t{x}) <= kDesktopEdge && std::abs(int64_t{y}) <= kDesktopEdge;
}

bool Overlaps(const SVGAScreenObject& a, const SVGAScreenObject& b) {
    // The ranges are half open, so stores that merely touch are fine: 0x1000 bytes at offset 0
    // don't overlap a store at 0x1000.
    return a.backing.offset < b.backing.offset + uint64_t{SVGAScreen_BackingSize(b)} &&
           b.backing.offset < a.backing.offset + uint64_t{SVGAScreen_BackingSize(a)};
}

bool CheckBacking(const SVGAScreenObject& definition, bool isLarge) {
    if (!definition.HasBacking()) {
        // Without a store, offset and pitch must be zero, and a large definition must also say so
        // by its flag. A small one needs no flag.
        return definition.backing.offset == 0 && definition.pitch == 0 &&
               (!isLarge || (definition.flags & SVGA_OBJECT_NO_BACKING) != 0);
    }
    // Comes back as 0 when the end of the store would pass 32 bits; the test for `bytes == 0`
    // below turns that into a refusal.
    const uint32_t bytes = SVGAScreen_BackingSize(definition);
    if ((definition.flags & SVGA_OBJECT_NO_BACKING) != 0 ||
        definition.backing.gmrId != kSVGAGMRFrameBuffer ||
        definition.backing.offset % kPageSize != 0 ||
        definition.pitch < uint64_t{definition.width} * kBytesPerPixel ||
        definition.pitch > kMaxPitch || bytes == 0 ||
        uint64_t{definition.backing.offset} + bytes > svgaUser.shared->Get(SVGA_REG_VRAM_SIZE)) {
        return false;
    }
    // A screen may be defined again over its own old store, so only other ids can collide.
    return std::ranges::none_of(SVGAScreen_GetAll(), [&](const SVGAScreen* screen) {
        return screen->id != definition.id && screen->IsObject() && screen->object.HasBacking() &&
               Overlaps(screen->object, definition);
    });
}

}  // namespace

bool SVGAScreen_CheckGeometry(uint32_t id, uint32_t width, uint32_t height, int32_t x, int32_t y,
                              SVGAScreenType type) {
    const SVGAShared& svga = *svgaUser.shared;
    if (id >= kSVGAScreens || width == 0 || width > kSVGAMaxScreenSize || height == 0 ||
        height > kSVGAMaxScreenSize || (svga.Get(SVGA_REG_ENABLE) & SVGA_ENABLE_ON) == 0 ||
        !IsOnDesktop(x, y)) {
        return false;
    }
    // The corner was bounded by IsOnDesktop above, before the sizes are added to it.
    miBox bounds = {x, y, x + static_cast<int32_t>(width), y + static_cast<int32_t>(height)};
    // Counts the pixels of the screens themselves, whereas the last test counts their bounding
    // box. Two screens of 1920x1080 take 16588800 bytes wherever they are, but placed corner to
    // corner their box is 3840x2160 and takes 33177600.
    uint64_t bytes = BytesOf(width, height);
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->id != id && screen->type == type) {
            bytes += BytesOf(screen->width, screen->height);
            Rect_Union(&bounds, screen->GetRect());
        }
    }
    const int32_t boundsWidth = Rect_Width(bounds);
    const int32_t boundsHeight = Rect_Height(bounds);
    // Corners within the edge aren't enough: a box from -81920 to 81920 passes IsOnDesktop at both
    // ends but is 163840 wide, and so is refused.
    if (bytes > svgaUser.maxPrimaryBytes || !IsOnDesktop(bounds.x1, bounds.y1) ||
        !IsOnDesktop(bounds.x2, bounds.y2) || boundsWidth > kDesktopEdge ||
        boundsHeight > kDesktopEdge) {
        return false;
    }
    return (type == SVGAScreenType::ScreenTarget && svga.Has(SVGA_CAP_NO_BB_RESTRICTION)) ||
           BytesOf(static_cast<uint64_t>(boundsWidth), static_cast<uint64_t>(boundsHeight)) <=
               svgaUser.maxPrimaryBytes;
}

bool SVGAScreen_CheckObject(const SVGAScreenObject& definition) {
    // The size field tells which of the two layouts the definition has; any other size is refused.
    const bool isLarge = definition.size == sizeof definition;
    if (!isLarge && definition.size != SVGAScreenObject::kSmallSize) {
        return false;
    }
    const uint32_t needed = isLarge ? SVGA_FIFO_CAP_SCREEN_OBJECT_2 : SVGA_FIFO_CAP_SCREEN_OBJECT;
    const uint32_t enable = svgaUser.shared->Get(SVGA_REG_ENABLE);
    // Each layout depends on a FIFO capability of its own, and the small one may only use the
    // lowest three flags. No screen object is accepted while a table of screen targets exists.
    if ((svgaUser.fifoCaps & needed) == 0 || (definition.flags & SVGA_OBJECT_REQUIRED) == 0 ||
        (!isLarge && definition.flags > kSmallObjectFlags) || (enable & SVGA_ENABLE_HIDE) != 0 ||
        SVGA3d_HasScreenTargetTable()) {
        return false;
    }
    // All screen objects must use the same layout. To change it, the screen being defined must be
    // the only object.
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        if (screen->IsObject() && screen->id != definition.id &&
            screen->object.size != definition.size) {
            return false;
        }
    }
    return SVGAScreen_CheckGeometry(definition.id, definition.width, definition.height,
                                    definition.x, definition.y, SVGAScreenType::ScreenObject) &&
           CheckBacking(definition, isLarge);
}

bool SVGAScreen_CheckTarget(uint32_t id, const SVGAScreenTarget& definition) {
    const SVGAShared& svga = *svgaUser.shared;
    // The second flag is valid only with the command queue capability: flags of 0x2 pass with it
    // and fail without.
    const uint32_t flags = svga.Has(SVGA_CAP_HP_CMD_QUEUE) ? 0x3 : 0x1;
    if (!SVGAScreen_CheckGeometry(id, definition.width, definition.height, definition.x,
                                  definition.y, SVGAScreenType::ScreenTarget) ||
        definition.width > svga.Get(SVGA_REG_SCREENTARGET_MAX_WIDTH) ||
        definition.height > svga.Get(SVGA_REG_SCREENTARGET_MAX_HEIGHT) ||
        (definition.flags & ~flags) != 0 || (svga.Get(SVGA_REG_ENABLE) & SVGA_ENABLE_HIDE) != 0) {
        return false;
    }
    const Svga3dImageId& image = definition.image;
    // A target may be defined without a surface. If it names one, the image must be the first face
    // and mip level.
    return image.surfaceId == kSVGA3dNoId ||
           (image.face == 0 && image.mipLevel == 0 &&
            SVGA3d_IsScreenTarget(image.surfaceId, definition.width, definition.height));
}

bool SVGAScreen_CheckTargets() {
    bool isGood = true;
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        const uint32_t sid = screen->type == SVGAScreenType::ScreenTarget
                                 ? screen->target.image.surfaceId
                                 : kSVGA3dNoId;
        // The loop goes on after a mismatch, so that every unfit target is unbound in one call. An
        // id that the lookup doesn't find is left alone.
        if (SVGASurface_Lookup(sid) != nullptr &&
            !SVGA3d_IsScreenTarget(sid, screen->width, screen->height)) {
            SVGAScreen_BindTargetImage(screen->id, {kSVGA3dNoId, 0, 0});
            isGood = false;
        }
    }
    return isGood;
}

uint32_t SVGAScreen_BackingSize(const SVGAScreenObject& definition) {
    // Rounds up to whole pages, for which the page size must be a power of two. With pages of 4096
    // bytes, a pitch of 5464 and 768 rows make 4196352 bytes, or 1024.5 pages, and the result is
    // 4198400. The product is taken in 64 bits, so the comparison below sees the true size.
    const uint64_t bytes =
        (uint64_t{definition.pitch} * definition.height + kPageSize - 1) & -uint64_t{kPageSize};
    return bytes + definition.backing.offset <= UINT32_MAX ? static_cast<uint32_t>(bytes) : 0;
}

uint64_t SVGAScreen_PrimaryBytes() {
    uint64_t bytes = 0;
    for (const SVGAScreen* screen : SVGAScreen_GetAll()) {
        // The sum is 0 while the adapter is disabled, even if screen objects are still defined.
        if (svgaUser.shared->IsEnabled() && screen->IsObject()) {
            bytes += BytesOf(screen->width, screen->height);
        }
    }
    return bytes;
}
