/*
 * Finds on the GPU where two images of a screen differ, and reads back only the blocks that hold a
 * difference. Both images are drawn into a half-size texture of differences, which is reduced to a
 * bitmap of tiles; that bitmap goes to the caller and also steers the reads. Where no comparison
 * can be made, the region itself is reported and read whole. Last, the region is copied into the
 * previous image, which the next call compares with. The textures of both steps are kept by
 * picture size in a list that calls share until GLChangeMap_Exit.
 */
#include "mks/renderers/gl/surfaces/glChangeMap.h"

#include <algorithm>
#include <list>
#include <memory>

#include "lib/region/rect.h"
#include "lib/region/tileBitmap.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/mksRenderOpsTable.h"

namespace {

constexpr uint32_t kTile = 8;
// Equal to the 8 tiles of kTile pixels that one byte of the bitmap covers, so a block is one byte
// wide. IsBlockChanged relies on this.
constexpr int32_t kBlock = 64;  // pixels that are read or left out together
constexpr size_t kMaxMaps = 16;

// Rounds up, so that a tile cut by the edge of the picture still counts: DivideUp(1080, 8) is 135,
// and DivideUp(1921, 64) is 31.
uint32_t DivideUp(uint32_t value, uint32_t by) { return (value + by - 1) / by; }

// The steps for pictures of one size.
struct Map {
    Svga3dExtent extent;
    std::unique_ptr<GLSurface> pairs;  // a texel for each 2 by 2 pixels that differ
    std::unique_ptr<GLSurface> tiles;  // a bit for each tile

    // A texel of tiles is one byte with the bits of eight tiles. A picture of 1920 by 1080 has 30
    // bytes in a row and 135 rows, so 4050 bytes in all.
    uint32_t RowBytes() const { return tiles->extent.width; }
    uint32_t Size() const { return tiles->extent.width * tiles->extent.height; }
};
std::list<Map> maps;  // the newest first

std::unique_ptr<GLSurface> MakeBytes(uint32_t width, uint32_t height) {
    return GLSurface_Create({.format = SVGA3D_LUMINANCE8,
                             .extent = {width, height, 1},
                             .usageClass = MKS_SURFACE_RENDERER},
                            nullptr);
}

// Returns null when a texture can't be made. The pointer stays good until the map is dropped from
// the list, as list nodes don't move.
Map* GetMap(const Svga3dExtent& extent) {
    const auto found =
        std::ranges::find_if(maps, [&](const Map& map) { return map.extent == extent; });
    if (found != maps.end()) {
        // Keeps the list in order of use, so that the one dropped at the back is the least
        // recently used.
        maps.splice(maps.begin(), maps, found);
        return &maps.front();
    }
    Map map = {extent, MakeBytes(DivideUp(extent.width, 2), DivideUp(extent.height, 2)),
               MakeBytes(DivideUp(extent.width, kTile * 8), DivideUp(extent.height, kTile))};
    // Half a map is never listed, so the next call tries to make both again.
    if (!map.pairs || !map.tiles) {
        return nullptr;
    }
    maps.push_front(std::move(map));
    if (maps.size() > kMaxMaps) {
        maps.pop_back();
    }
    return &maps.front();
}

// Draws all of a step's texture from the bound sources.
bool DrawStep(GLSurface* target, GLProgram program) {
    if (!GLPrograms_Use(program)) {
        return false;
    }
    const uint32_t width = target->extent.width, height = target->extent.height;
    GLManagerUtil_DrawQuad({0, 0, 1, 1}, 1, 1,
                           {0, 0, static_cast<float>(width), static_cast<float>(height)}, width,
                           height, 0);
    return true;
}

// False when the report doesn't fit, or GL can't make it.
bool Compare(const GLSurfaceImage& previous, const GLSurfaceImage& image,
             std::span<uint8_t> changes, uint32_t* size) {
    const Svga3dExtent extent = image.Extent();
    // The steps match pixels one to one, which needs equal sizes and plain 2D textures. Otherwise
    // the caller falls back to reporting the region.
    if (previous.Extent() != extent || GLSurface_GetTarget(*image.surface) != GL_TEXTURE_2D ||
        GLSurface_GetTarget(*previous.surface) != GL_TEXTURE_2D) {
        return false;
    }
    Map* const map = GetMap(extent);
    // Checked before anything is drawn, as glReadPixels is told no length and would write past a
    // span that is too short.
    if (!map || changes.size() < map->Size()) {
        return false;
    }
    GLSurfaceImage_Sync(previous);
    GLSurfaceImage_Sync(image);
    {
        // The braces end both source bindings before the second step, which samples the texture
        // that this one draws to.
        if (!GLFBO_BindImage({map->pairs.get(), 0, 0}, 0, GL_DRAW_FRAMEBUFFER)) {
            return false;
        }
        const GLSourceBinding first(previous, 0, false, false);
        const GLSourceBinding second(image, 1, false, false);
        if (!DrawStep(map->pairs.get(), GLProgram::ChangeCompare)) {
            return false;
        }
    }
    if (!GLFBO_BindImage({map->tiles.get(), 0, 0}, 0, GL_DRAW_FRAMEBUFFER)) {
        return false;
    }
    {
        const GLSourceBinding pairs({map->pairs.get(), 0, 0}, 0, false, false);
        if (!DrawStep(map->tiles.get(), GLProgram::ChangeReduce)) {
            return false;
        }
    }
    if (!GLFBO_BindImage({map->tiles.get(), 0, 0}, 0, GL_READ_FRAMEBUFFER)) {
        return false;
    }
    // The bitmap was drawn just now, and software GL may still be at work on it.
    GLFBO_FinishDrawing(*map->tiles);
    // Zero makes GL take the width that is read as the row length, not the pitch of a screen.
    GLState_SetPackRowLength(0);
    _vmglReadPixels(0, 0, static_cast<GLsizei>(map->tiles->extent.width),
                    static_cast<GLsizei>(map->tiles->extent.height), GL_RED, GL_UNSIGNED_BYTE,
                    changes.data());
    *size = map->Size();
    return true;
}

// A block is one byte across and eight rows down: pixel (130, 70) lies in column 2, rows 8 to 15.
// One set bit in these bytes is enough.
bool IsBlockChanged(std::span<const uint8_t> changes, uint32_t rowBytes, int32_t x, int32_t y) {
    const size_t column = static_cast<size_t>(x / kBlock);
    const size_t firstRow = static_cast<size_t>(y / kBlock) * (kBlock / kTile);
    // The last block may be cut by the bottom of the picture: with 135 rows, the block at y = 1024
    // starts at row 128 and must stop before row 135, not 136.
    const size_t rows = rowBytes == 0 ? 0 : changes.size() / rowBytes;
    for (size_t row = firstRow; row < std::min(firstRow + kBlock / kTile, rows); row++) {
        if (changes[row * rowBytes + column] != 0) {
            return true;
        }
    }
    return false;
}

// Reads from the bound framebuffer to the same place in memory.
void ReadBox(const miBox& box, uint8_t* pixels, uint32_t pitch) {
    // The pack row length must already be the pitch in pixels. The offset is worked out in size_t,
    // so a large pitch times y doesn't wrap at 32 bits.
    _vmglReadPixels(box.x1, box.y1, Rect_Width(box), Rect_Height(box), GL_BGRA,
                    GL_UNSIGNED_INT_8_8_8_8_REV,
                    pixels + size_t{pitch} * static_cast<size_t>(box.y1) +
                        size_t{4} * static_cast<size_t>(box.x1));
}

// Only the changed blocks of the box, those side by side at once.
void ReadChangedBlocks(const miBox& box, std::span<const uint8_t> changes, uint32_t rowBytes,
                       uint8_t* pixels, uint32_t pitch) {
    // Starts at the block that holds the corner, as the bitmap is asked by whole blocks: a box
    // from x = 100 starts at 64.
    for (int32_t y = box.y1 / kBlock * kBlock; y < box.y2; y += kBlock) {
        int32_t x = box.x1 / kBlock * kBlock;
        while (x < box.x2) {
            int32_t end = x;
            // Joins changed neighbours into one read. If the blocks at 64 and 128 have changed and
            // the one at 192 hasn't, the run is 64 to 192.
            while (end < box.x2 && IsBlockChanged(changes, rowBytes, end, y)) {
                end += kBlock;
            }
            if (end > x) {
                miBox part;
                // Blocks may stick out of the box, and memory outside the box must stay as it is.
                if (Rect_Intersect(&part, box, {x, y, end, y + kBlock})) {
                    ReadBox(part, pixels, pitch);
                }
            }
            // For an unchanged block end still equals x, so without the second term the loop would
            // stand still.
            x = std::max(end, x + kBlock);
        }
    }
}

}  // namespace

// The order matters: the comparison must come before the copy into the previous image, which wipes
// out the differences. The format is both asked and answered, and pixels are read even when no
// report could be made.
void GLChangeMap_ScreenRegionRead(const MKSRenderImageId& previousId,
                                  const MKSRenderImageId& imageId, const miRegion& region,
                                  int32_t* format, std::span<uint8_t> changes,
                                  uint32_t* changesSize, void* pixels, uint32_t pitch) {
    const GLSurfaceImage previous = GLSurface_GetImage(previousId);
    const GLSurfaceImage image = GLSurface_GetImage(imageId);
    *changesSize = 0;
    if (!image.surface || image.surface->IsBuffer()) {
        *format = MKS_CHANGES_NONE;
        return;
    }
    const bool isCompared = *format == MKS_CHANGES_TILES && previous.surface &&
                            Compare(previous, image, changes, changesSize);
    if (!isCompared) {
        const std::optional<uint32_t> size =
            MKSRenderOps_ReportRegion(*format, image.Extent(), miRegionBoxes(region), changes);
        *changesSize = size.value_or(0);
        *format = size ? *format : MKS_CHANGES_NONE;
    }
    GLSurfaceImage_Sync(image);
    GLContextMux_Deactivate();
    if (GLFBO_BindImage(image, image.face, GL_READ_FRAMEBUFFER)) {
        GLFBO_FinishDrawing(*image.surface);
        auto* const memory = static_cast<uint8_t*>(pixels);
        // GL counts the row length in pixels of 4 bytes, so a pitch of 7680 becomes 1920.
        GLState_SetPackRowLength(static_cast<GLint>(pitch / 4));
        for (const miBox& box : miRegionBoxes(region)) {
            if (isCompared) {
                // Only the bytes that were written are passed on, as the number of rows is worked
                // out from the length of the span.
                ReadChangedBlocks(box, changes.first(*changesSize),
                                  DivideUp(image.Extent().width, kTile * 8), memory, pitch);
            } else {
                ReadBox(box, memory, pitch);
            }
        }
        GLState_SetPackRowLength(0);
    }
    // Pixels outside the region keep their old contents here, so their differences still show in a
    // later comparison.
    if (previous.surface) {
        for (const miBox& box : miRegionBoxes(region)) {
            const auto x = static_cast<uint32_t>(box.x1), y = static_cast<uint32_t>(box.y1);
            GLSurface_Blit(image, previous,
                           {x, y, 0, static_cast<uint32_t>(Rect_Width(box)),
                            static_cast<uint32_t>(Rect_Height(box)), 1, x, y, 0});
        }
    }
}

void GLChangeMap_Exit() { maps.clear(); }
