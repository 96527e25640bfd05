// The commands 0 to 46: what has changed in the frame buffer, copies, the pointer, fences, screens
// that commands define, and regions of guest memory.
#include <algorithm>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/screen/svgaCursor.h"
#include "devices/svga/screen/svgaGFB.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/screen/svgaScreenCheck.h"
#include "devices/svga/screen/svgaUpdate.h"
#include "devices/svga/screen/svgaVideo.h"
#include "lib/raster/rasterConv.h"
#include "lib/svga/svga3dSize.h"

namespace {

using Words = std::span<const uint32_t>;

constexpr uint32_t kBitsPerWord = 32;
constexpr uint32_t kCopy = 3;  // the one raster operation

uint32_t CountWords(uint32_t bytes) { return SVGA3dSize_CeilDivide(bytes, sizeof(uint32_t)); }

// ---- The frame buffer --------------------------------------------------------------------------

struct Update {
    int32_t x, y, width, height;
};
SVGACmdStatus MarkChanged(const Update& c) {
    int32_t right;
    int32_t bottom;
    return SVGACmd_DoneIf(!__builtin_add_overflow(c.x, c.width, &right) &&
                          !__builtin_add_overflow(c.y, c.height, &bottom) &&
                          SVGAScreen_DirtyRect({c.x, c.y, right, bottom}));
}

struct VerboseUpdate {
    Update update;
    uint32_t reason;
};
SVGACmdStatus MarkChangedVerbose(const VerboseUpdate& c) { return MarkChanged(c.update); }

struct RectCopy {
    uint32_t sourceX, sourceY, x, y, width, height;
};
SVGACmdStatus CopyRect(const RectCopy& c) {
    return SVGACmd_DoneIf((c.sourceX == c.x && c.sourceY == c.y) ||
                          SVGAGFB_CopyRect(c.sourceX, c.sourceY, c.x, c.y, c.width, c.height));
}

struct RectRopCopy {
    RectCopy copy;
    uint32_t operation;
};
SVGACmdStatus CopyRectRop(const RectRopCopy& c) {
    return c.operation == kCopy ? CopyRect(c.copy) : SVGACmdStatus::Refused;
}

// The driver has filled the rectangle by itself, too.
struct FrontRopFill {
    uint32_t color;
    Update update;
    uint32_t operation;
};
SVGACmdStatus FillFront(const FrontRopFill& c) {
    return c.operation == kCopy ? MarkChanged(c.update) : SVGACmdStatus::Refused;
}

// ---- The pointer -------------------------------------------------------------------------------

SVGACmdStatus DefineCursor(const SVGADefineCursor& c, Words masks) {
    return SVGACmd_DoneIf(SVGACursor_DefineColor(c, masks));
}
uint32_t SVGACmd_CursorSize(Words c) {
    return SVGACursor_ColorSize({c[0], c[1], c[2], c[3], c[4], c[5], c[6]}) / sizeof(uint32_t);
}

SVGACmdStatus DefineAlphaCursor(const SVGADefineAlphaCursor& c, Words pixels) {
    return SVGACmd_DoneIf(SVGACursor_DefineAlpha(c, pixels));
}
uint32_t SVGACmd_AlphaCursorSize(Words c) {
    return SVGACursor_AlphaSize({c[0], c[1], c[2], c[3], c[4]}) / sizeof(uint32_t);
}

// ---- Fences and escapes ------------------------------------------------------------------------

struct Fence {
    uint32_t value;
};
SVGACmdStatus AddFence(const Fence& c) {
    SVGAFence_AddFifoFence(c.value);
    return SVGACmdStatus::Done;
}

struct Escape {
    uint32_t nameSpace;
    uint32_t size;  // bytes of the payload, which begins with the command
};
uint32_t SVGACmd_EscapeSize(Words c) { return CountWords(c[1]); }

SVGACmdStatus RunEscape(const Escape& c, Words payload) {
    constexpr uint32_t kVideo = 0x2;  // the upper halves of the commands
    constexpr uint32_t kHints = 0x3;
    constexpr uint32_t kFullscreenHint = 0x30001;
    constexpr uint32_t kFullscreenWords = 4;
    if (c.nameSpace != 0 || c.size < sizeof(uint32_t) || payload.size() < CountWords(c.size)) {
        return SVGACmdStatus::Refused;
    }
    const Words whole = payload.first(c.size / sizeof(uint32_t));
    switch (whole[0] >> 16) {
        case kVideo:
            SVGAVideo_Escape(whole);
            return SVGACmdStatus::Done;
        case kHints:
            if (whole[0] == kFullscreenHint && whole.size() >= kFullscreenWords && whole[1] < 2) {
                SVGAScreen_SetFullscreenHint(whole[1] != 0);
            }
            return SVGACmdStatus::Done;
        default:
            return SVGACmdStatus::Refused;
    }
}

// ---- Screens -----------------------------------------------------------------------------------

struct DefineScreen {
    uint32_t size;  // bytes, with this word
};
uint32_t SVGACmd_ScreenSize(Words c) {
    return c[0] > sizeof(uint32_t) ? CountWords(c[0] - sizeof(uint32_t)) : 0;
}

SVGACmdStatus DefineScreenObject(const DefineScreen& c, Words more) {
    constexpr uint32_t kFlagsOfSmall =
        SVGA_OBJECT_REQUIRED | SVGA_OBJECT_PRIMARY | SVGA_OBJECT_FULLSCREEN_HINT;
    if (c.size < SVGAScreenObject::kSmallSize || more.size() < SVGACmd_ScreenSize({&c.size, 1})) {
        return SVGACmdStatus::Refused;
    }
    const bool isLarge = c.size >= sizeof(SVGAScreenObject) && svgaUser.fifoExtended &&
                         (svgaUser.fifoCaps & SVGA_FIFO_CAP_SCREEN_OBJECT_2) != 0;
    SVGAScreenObject object = {};
    object.size = isLarge ? sizeof object : SVGAScreenObject::kSmallSize;
    memcpy(&object.id, more.data(), object.size - sizeof object.size);
    if (!isLarge) {
        object.flags &= kFlagsOfSmall;
    } else if (object.IsBlank()) {
        object.backing = {kSVGANoGMR, 0};
        object.pitch = 0;
    }
    if (!SVGAScreen_CheckObject(object)) {
        return SVGACmdStatus::Refused;
    }
    SVGAUpdate_FlushAll();
    SVGAScreen_ApplyObject(object);
    return SVGACmdStatus::Done;
}

const SVGAScreen* FindObject(uint32_t id) {
    const SVGAScreen* const screen = id < kSVGAScreens ? SVGAScreen_Get(id) : nullptr;
    return screen != nullptr && screen->IsObject() ? screen : nullptr;
}

struct DestroyScreen {
    uint32_t id;
};
SVGACmdStatus DestroyScreenObject(const DestroyScreen& c) {
    if (FindObject(c.id) == nullptr) {
        return SVGACmdStatus::Refused;
    }
    SVGAScreen_Destroy(c.id);
    return SVGACmdStatus::Done;
}

// Pixels that index a palette are refused: a rectangle in guest memory has none.
SVGACmdStatus DefineGMRFB(const SVGAGMRFB& c) {
    if (c.reserved != 0 || !Raster_IsModeSupported(c.colorDepth, c.bitsPerPixel, false)) {
        return SVGACmdStatus::Refused;
    }
    svgaUser.gmrFB = c;
    return SVGACmdStatus::Done;
}

struct BlitToScreen {
    int32_t sourceX, sourceY;
    miBox to;
    uint32_t screen;
};
SVGACmdStatus BlitGMRFBToScreen(const BlitToScreen& c) {
    const SVGAScreen* const screen = FindObject(c.screen);
    int32_t size;
    return SVGACmd_DoneIf(screen != nullptr && !__builtin_sub_overflow(c.to.x2, c.to.x1, &size) &&
                          !__builtin_sub_overflow(c.to.y2, c.to.y1, &size) &&
                          SVGAScreen_CopyFromGMRFB(*screen, c.sourceX, c.sourceY, c.to));
}

struct BlitFromScreen {
    int32_t x, y;
    miBox from;
    uint32_t screen;
};
SVGACmdStatus BlitScreenToGMRFB(const BlitFromScreen& c) {
    const SVGAScreen* const screen = FindObject(c.screen);
    return SVGACmd_DoneIf(screen != nullptr && SVGAScreen_CopyToGMRFB(*screen, c.from, c.x, c.y));
}

// Hints for the copies that follow, which need none.
struct AnnotateFill {
    uint32_t color;
};
SVGACmdStatus IgnoreFill(const AnnotateFill&) { return SVGACmdStatus::Done; }
struct AnnotateCopy {
    int32_t x, y;
    uint32_t screen;
};
SVGACmdStatus IgnoreCopy(const AnnotateCopy&) { return SVGACmdStatus::Done; }

// ---- Guest memory regions ----------------------------------------------------------------------

struct DefineGMR2 {
    uint32_t id;
    uint32_t numPages;
};
SVGACmdStatus DefineRegion(const DefineGMR2& c) {
    return SVGACmd_DoneIf(SVGAGMR_Define(c.id, c.numPages));
}

struct RemapGMR2 {
    uint32_t id;
    uint32_t flags;  // SVGAGMRRemapFlags
    uint32_t firstPage;
    uint32_t numPages;
};
constexpr uint32_t kGuestPtrWords = sizeof(SVGAGuestPtr) / sizeof(uint32_t);

uint32_t SVGACmd_RemapGMR2Size(Words c) {
    const uint32_t flags = c[1];
    if ((flags & SVGA_REMAP_VIA_GMR) != 0) {
        return kGuestPtrWords;
    }
    const uint32_t count = (flags & SVGA_REMAP_SINGLE_PPN) != 0 ? 1 : c[3];
    return SVGA3dSize_Multiply(count, (flags & SVGA_REMAP_PPN64) != 0 ? 2 : 1);
}
SVGACmdStatus RemapRegion(const RemapGMR2& c, Words pages) {
    const bool isElsewhere = (c.flags & SVGA_REMAP_VIA_GMR) != 0;
    if (isElsewhere && pages.size() < kGuestPtrWords) {
        return SVGACmdStatus::Refused;
    }
    const SVGAGuestPtr source = isElsewhere ? SVGAGuestPtr{pages[0], pages[1]} : SVGAGuestPtr{};
    return SVGACmd_DoneIf(SVGAGMR_Remap(c.id, c.flags, c.firstPage, c.numPages, source, pages));
}

struct Nothing {};
SVGACmdStatus DoNothing(const Nothing&) { return SVGACmdStatus::Done; }

// ---- Commands of the past ----------------------------------------------------------------------

// Nobody serves them any more, but the FIFO goes on behind them.

// Bitmaps and patterns of one bit a pixel, or of several, in rows of whole words.
uint32_t CountBitmap(Words c) {
    return SVGA3dSize_Multiply(SVGA3dSize_CeilDivide(c[1], kBitsPerWord), c[2]);
}
uint32_t CountBitmapLine(Words c) { return SVGA3dSize_CeilDivide(c[1], kBitsPerWord); }
uint32_t CountPixmapLine(Words c) {
    return SVGA3dSize_CeilDivide(SVGA3dSize_Multiply(c[1], c[3]), kBitsPerWord);
}
uint32_t CountPixmap(Words c) { return SVGA3dSize_Multiply(CountPixmapLine(c), c[2]); }
// Glyphs, whose rows are whole bytes.
uint32_t CountGlyph(Words c) {
    return CountWords(SVGA3dSize_Multiply(SVGA3dSize_CeilDivide(c[2], 8), c[3]));
}

constexpr SVGACmdRow Past(uint16_t id, uint16_t fixedWords,
                          uint32_t (*countMore)(Words) = nullptr) {
    return {.id = id,
            .needs = SVGACmdNeeds::Never,
            .fixedWords = fixedWords,
            .countMore = countMore,
            .run = nullptr};
}

constexpr SVGACmdRow kRows[] = {
    Past(0, 0),
    SVGACmd_Row<MarkChanged>(SVGA_CMD_UPDATE, SVGACmdNeeds::Nothing),
    Past(2, 5),
    SVGACmd_Row<CopyRect>(SVGA_CMD_RECT_COPY, SVGACmdNeeds::RectCopy),
    Past(4, 3, CountBitmap),
    Past(5, 4, CountBitmapLine),
    Past(6, 4, CountPixmap),
    Past(7, 5, CountPixmapLine),
    Past(8, 7),
    Past(9, 5),
    Past(10, 9),
    Past(11, 7),
    Past(12, 1),
    Past(13, 6),
    SVGACmd_Row<CopyRectRop>(SVGA_CMD_RECT_ROP_COPY, SVGACmdNeeds::RectCopy),
    Past(15, 8),
    Past(16, 6),
    Past(17, 10),
    Past(18, 8),
    SVGACmd_Row<DefineCursor>(SVGA_CMD_DEFINE_CURSOR, SVGACmdNeeds::Cursor, SVGACmd_CursorSize),
    Past(20, 2),
    Past(21, 2),
    SVGACmd_Row<DefineAlphaCursor>(SVGA_CMD_DEFINE_ALPHA_CURSOR, SVGACmdNeeds::AlphaCursor,
                                   SVGACmd_AlphaCursorSize),
    Past(23, 5, CountGlyph),
    Past(24, 10, CountGlyph),
    SVGACmd_Row<MarkChangedVerbose>(SVGA_CMD_UPDATE_VERBOSE, SVGACmdNeeds::Nothing),
    Past(26, 7),
    Past(27, 9),
    Past(28, 12),
    SVGACmd_Row<FillFront>(SVGA_CMD_FILL_FRONT, SVGACmdNeeds::AccelFront),
    SVGACmd_Row<AddFence>(SVGA_CMD_FENCE, SVGACmdNeeds::Fence),
    Past(31, 13),
    Past(32, 1),
    SVGACmd_Row<RunEscape>(SVGA_CMD_ESCAPE, SVGACmdNeeds::Escape, SVGACmd_EscapeSize),
    SVGACmd_Row<DefineScreenObject>(SVGA_CMD_DEFINE_SCREEN, SVGACmdNeeds::ScreenObject,
                                    SVGACmd_ScreenSize),
    SVGACmd_Row<DestroyScreenObject>(SVGA_CMD_DESTROY_SCREEN, SVGACmdNeeds::ScreenObject),
    SVGACmd_Row<DefineGMRFB>(SVGA_CMD_DEFINE_GMRFB, SVGACmdNeeds::ScreenObject),
    SVGACmd_Row<BlitGMRFBToScreen>(SVGA_CMD_BLIT_GMRFB_TO_SCREEN, SVGACmdNeeds::ScreenObject),
    SVGACmd_Row<BlitScreenToGMRFB>(SVGA_CMD_BLIT_SCREEN_TO_GMRFB, SVGACmdNeeds::ScreenObject),
    SVGACmd_Row<IgnoreFill>(SVGA_CMD_ANNOTATE_FILL, SVGACmdNeeds::ScreenObject),
    SVGACmd_Row<IgnoreCopy>(SVGA_CMD_ANNOTATE_COPY, SVGACmdNeeds::ScreenObject),
    SVGACmd_Row<DefineRegion>(SVGA_CMD_DEFINE_GMR2, SVGACmdNeeds::GMR2),
    SVGACmd_Row<RemapRegion>(SVGA_CMD_REMAP_GMR2, SVGACmdNeeds::GMR2, SVGACmd_RemapGMR2Size),
    Past(43, 4),
    Past(44, 2),
    SVGACmd_Row<DoNothing>(SVGA_CMD_NOP, SVGACmdNeeds::GuestBacked),
    Past(46, 0),
};
const SVGACmdRows rows(kRows);

}  // namespace
