/*
 * A table of operations that mostly adds a line of text to a list and then passes the same
 * arguments on to the basic renderer. Other entries come from the generic implementations,
 * instantiated on this table rather than the basic one, so whatever they call through it is noted
 * as well. The list and the count of maps are shared by the whole process; tests take them, which
 * also empties them.
 */
#include "mks/renderers/testing/recordingRenderer.h"

#include <cstring>
#include <utility>

#include "lib/string/str.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// Outlives a single test: lines that nobody takes turn up in the next test that asks.
std::vector<std::string> calls;
// Counts both kinds of map, whole images and boxes, but not the unmaps.
int numMaps = 0;

const MKSRenderOpsTable& basic = MKSRenderOpsBasic;

// The arguments go to a printf-like format, so strings must come as c_str(). Temporaries are fine,
// since the text is built before the call ends.
template <typename... Args>
void Note(const char* format, Args... args) {
    calls.push_back(Str_AsprintfOrPanic(format, args...));
}

// Leaves out z and depth.
std::string Text(const MKSRenderBox& box) {
    return Str_AsprintfOrPanic("(%u,%u %ux%u)", box.x, box.y, box.width, box.height);
}
// Turns corners into a size: {10, 10, 50, 40} gives "(10,10 40x30)".
std::string Text(const miBox& box) {
    return Str_AsprintfOrPanic("(%d,%d %dx%d)", box.x1, box.y1, Rect_Width(box), Rect_Height(box));
}

// A template because copy boxes and copy rectangles both have these members. The source needs just
// its corner, as the size is the same on both sides: "SurfaceCopy 1 (10,11) to 2 (3,4 30x20)".
template <typename Copy>
void NoteCopy(const char* name, const MKSRenderImageId& src, const MKSRenderImageId& dst,
              const Copy& box) {
    Note("%s %u (%u,%u) to %u %s", name, src.surfaceId, box.srcX, box.srcY, dst.surfaceId,
         Text(MKSRenderBox{box.x, box.y, 0, box.width, box.height, 1}).c_str());
}

// Writes both sizes, since these operations may scale: "SurfaceStretchBlt 3 (0,0 32x24) to 2 (0,0
// 64x48)".
void NoteBoxes(const char* name, const MKSRenderImageId& src, const MKSRenderImageId& dst,
               const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    Note("%s %u %s to %u %s", name, src.surfaceId, Text(srcBox).c_str(), dst.surfaceId,
         Text(dstBox).c_str());
}

using Generic = MKSRenderGeneric<recordingRenderOps>;

}  // namespace

// The header declares this table extern, which is what lets Generic name it as a template argument
// before its definition here.
const MKSRenderOpsTable recordingRenderOps = {
    .Start = [](SVGA3dRendererLimits* limits) { return basic.Start(limits); },
    .Stop = [] { basic.Stop(); },
    .DefineSurface =
        [](uint32_t sid, const MKSRenderSurface& surface, void* memory) {
            // The format isn't in the text, so a test can't tell from it which one was asked for.
            Note("DefineSurface %u %ux%u", sid, surface.extent.width, surface.extent.height);
            basic.DefineSurface(sid, surface, memory);
        },
    .DestroySurface =
        [](uint32_t sid) {
            Note("DestroySurface %u", sid);
            basic.DestroySurface(sid);
        },
    .ClearSurface = Generic::ClearSurface,
    .SurfaceCopy =
        [](const MKSRenderImageId& src, const MKSRenderImageId& dst, const MKSRenderCopyBox& box) {
            NoteCopy("SurfaceCopy", src, dst, box);
            basic.SurfaceCopy(src, dst, box);
        },
    .CopyWithinSurface = Generic::CopyWithinSurface,
    .PaletteBlit =
        [](const MKSRenderImageId& src, const MKSRenderImageId& palette,
           const MKSRenderImageId& dst, const MKSRenderCopyRect& rect) {
            // The palette's id is left out of the line.
            NoteCopy("PaletteBlit", src, dst, rect);
            basic.PaletteBlit(src, palette, dst, rect);
        },
    .ZeroSurface = Generic::ZeroSurface,
    .SurfaceStretchBlt =
        [](const MKSRenderImageId& src, const MKSRenderImageId& dst, const MKSRenderBox& srcBox,
           const MKSRenderBox& dstBox, uint32_t filter) {
            // The filter is passed on but not written down, so smooth and plain stretches read
            // alike.
            NoteBoxes("SurfaceStretchBlt", src, dst, srcBox, dstBox);
            basic.SurfaceStretchBlt(src, dst, srcBox, dstBox, filter);
        },
    .ScaledBlit =
        [](const MKSRenderImageId& src, const MKSRenderImageId& dst, const MKSRenderBox& srcBox,
           const MKSRenderBox& dstBox, const miBox& clip) {
            NoteBoxes("ScaledBlit", src, dst, srcBox, dstBox);
            // Extends the line that NoteBoxes has just added, so nothing may be noted between the
            // two.
            calls.back() += " clip " + Text(clip);
            basic.ScaledBlit(src, dst, srcBox, dstBox, clip);
        },
    .ColorKeyBlit =
        [](const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
           const MKSRenderImageId& src, uint32_t key, const miPoint& srcPoint, const miBox& rect) {
            // The text starts with the source, though the destination is the first argument. The
            // key has no leading zeros: 0xFF as the key in surface 5 ends the line with "key #ff
            // of 5".
            Note("ColorKeyBlit %u (%d,%d) to %u %s key #%x of %u", src.surfaceId, srcPoint.x,
                 srcPoint.y, dst.surfaceId, Text(rect).c_str(), key, keyImage.surfaceId);
            basic.ColorKeyBlit(dst, keyImage, src, key, srcPoint, rect);
        },
    .ScreenRegionRead = Generic::ScreenRegionRead,
    .WriteSurfaceBox = Generic::WriteSurfaceBox,
    .ReadSurfaceBox = Generic::ReadSurfaceBox,
    .MapImage =
        [](const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
            // Counted instead of noted, so that lists of expected calls don't depend on how often
            // memory is mapped.
            numMaps++;
            basic.MapImage(image, mode, map);
        },
    .UnmapImage = [](MKSRenderImageMap* map) { basic.UnmapImage(map); },
    .MapImageBox =
        [](const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
           MKSRenderImageMap* map) {
            numMaps++;
            basic.MapImageBox(image, box, mode, map);
        },
    .UnmapImageBox = [](MKSRenderImageMap* map) { basic.UnmapImageBox(map); },
    .QueryFeature = [](uint32_t feature) { return basic.QueryFeature(feature); },
    .CreateFence = [] { return basic.CreateFence(); },
    .DestroyFence = [](uint64_t fence) { Note("DestroyFence %u", static_cast<unsigned>(fence)); },
    .IsFenceSignalled = [](uint64_t fence) { return basic.IsFenceSignalled(fence); },
    .BasicBitBlt =
        [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
           const MKSRenderCopyBox& box) {
            // Any operation other than AND is written as Xor.
            NoteCopy(op == MKS_BITBLT_AND ? "And" : "Xor", src, dst, box);
            basic.BasicBitBlt(src, dst, op, box);
        },
    .FillRect =
        [](const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect) {
            // The colour has eight digits, alpha first: "FillRect 0 #80112233 (5,6 20x10)".
            Note("FillRect %u #%08x %s", dst.surfaceId, color,
                 Text(MKSRenderBox{rect.x, rect.y, 0, rect.width, rect.height, 1}).c_str());
            basic.FillRect(dst, color, rect);
        },
    .BasicAlphaBlend =
        [](const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t alpha,
           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
            // Alpha reaches the basic renderer but not the text.
            NoteBoxes("BasicAlphaBlend", src, dst, srcBox, dstBox);
            basic.BasicAlphaBlend(src, dst, alpha, srcBox, dstBox);
        },
    .DebugMarker = [](const char* text) { Note("DebugMarker %s", text); },
    .FillSurfaceOnes = Generic::FillSurfaceOnes,
};

// Hands over the list and leaves an empty one, so each call is seen once. The count of maps is
// untouched and has to be taken separately.
std::vector<std::string> TakeRenderCalls() { return std::exchange(calls, {}); }

int TakeNumRenderMaps() { return std::exchange(numMaps, 0); }

uint32_t GetPixel(uint32_t surface, uint32_t x, uint32_t y) {
    MKSRenderImageMap map;
    // Goes straight to the basic renderer, so looking at a pixel doesn't add to the count of maps.
    MKSRenderOpsBasic.MapImageBox({surface, 0, 0}, {x, y, 0, 1, 1, 1}, MKS_MAP_READ, &map);
    uint32_t pixel;
    // The box is one pixel, so the data starts with it. It must be copied before the unmap, after
    // which the pointer can't be relied on.
    memcpy(&pixel, map.data, sizeof pixel);
    MKSRenderOpsBasic.UnmapImageBox(&map);
    return pixel;
}
