// 3D commands that copy a screen into guest memory, for guests that send their screens on: all of
// it, or only what has changed since the last time, with a report of where that is.
//
// The report has a header of one page, followed by the changes themselves:
//
// | offset | bytes | field |
// |---|---|---|
// | 0 | 4 | format (MKSChangeFormat): the guest's wish, and then what it gets |
// | 4 | 4 | bytes of changes: room for them, and then how many there are |
// | 4096 | | the changes |
#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/memory/svgaGMR.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/svgaShared.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/raster/rasterops.h"
#include "lib/svga/svga3dSize.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbScreenComp.h"

namespace {

// The colour bits are zero and the top byte is full.
constexpr uint32_t kBlack = 0xFF000000;
// Bounds the picture together with the report's first page, so the picture's size also fits in 32
// bits.
constexpr uint32_t kMaxBytes = 0x7FFFFFFE;
constexpr uint32_t kBytesPerPixel = 4;
constexpr uint32_t kMaxTrackedBoxes = 64;
constexpr uint32_t kFeaturePresentCopy = 5;  // the renderer compares with an earlier picture

// Copied as it stands from the start of the report and back again, so the order and size of its
// fields are fixed by the guest.
struct ReportHeader {
    int32_t format;
    uint32_t sizeInBytes;
};

// A place in a guest memory region or in a memory object.
struct GuestPlace {
    enum class Kind { Region, Mob } kind;
    SVGAGuestPtr ptr;  // or a memory object's number, and the offset there
};

// Calls `use` with the memory; false if it can't be reached.
template <typename Use>
bool WithMemory(const GuestPlace& place, uint32_t offset, uint32_t length, SVGAMobAccess access,
                Use use) {
    // `offset` counts from where the place begins: CopyScreen asks for 0 to get the header and for
    // one page to get the changes.
    const uint32_t start = SVGA3dSize_Add(place.ptr.offset, offset);
    if (place.kind == GuestPlace::Kind::Mob) {
        // The mapping lives until the end of this block, so the memory stays mapped while `use`
        // runs. `use` must not keep the pointer.
        const SVGAMobMapping mob = SVGAMob_MapRange(place.ptr.gmrId, access, start, length);
        if (mob) {
            use(mob.Data());
        }
        return static_cast<bool>(mob);
    }
    uint8_t* const bytes = SVGAGMR_Map({place.ptr.gmrId, start}, length, access);
    // Unmapped only if mapping worked. SVGAGMR_Unmap isn't told which mapping it ends, so `use`
    // shouldn't map another region.
    if (bytes != nullptr) {
        use(bytes);
        SVGAGMR_Unmap();
    }
    return bytes != nullptr;
}

bool IsBlack(const SVGAScreen& screen) {
    static bool logged = false;
    // The exchange is reached only when the setting is off, so the message is logged at most once,
    // however many copies follow.
    if (!svgaConfig.enableScreenDMA && !std::exchange(logged, true)) {
        Log("SVGA: ScreenDMA is disabled by config: output will be black\n");
    }
    // Black without a surface too, so whoever gets false here may read from screen.surface.
    return !svgaConfig.enableScreenDMA || screen.surface == kSVGA3dNoId ||
           (screen.IsObject() && screen.object.IsBlank());
}

// How much room the guest must offer for a format. With less, CopyScreen sends the whole picture
// instead of refusing.
uint32_t GetNeededBytes(int32_t format, const SVGAScreen& screen) {
    constexpr uint32_t kTile = 8;
    switch (format) {
        case MKS_CHANGES_RECTS:
            return kPageSize;
        case MKS_CHANGES_TILES:
            // One bit for each tile of 8 by 8 pixels, with every row of tiles beginning on a new
            // byte. 1920 by 1080 has 135 rows of 240 tiles, at 30 bytes a row: 4050 bytes. A width
            // of 1366 has 171 tiles, which take 22 bytes.
            return SVGA3dSize_CeilDivide(screen.height, kTile) *
                   SVGA3dSize_CeilDivide(SVGA3dSize_CeilDivide(screen.width, kTile), 8);
        default:
            return 0;
    }
}

// From now on the guest has the screen's picture. With the MKS lock held.
void NotePresented(SVGAScreen* screen) {
    // CopyScreen must use the same number, the screen's id plus 1, when it asks for the tracker's
    // region.
    const auto brokerId = static_cast<int32_t>(screen->id + 1);
    // -1 until the first picture has been copied. While it is -1, CopyScreen can't tell what has
    // changed and copies everything.
    if (screen->presentTracker == -1) {
        screen->presentTracker =
            SWBScreenComp_AddTracker(brokerId, SWBDamageAlign::To8Pixels, kMaxTrackedBoxes);
    } else {
        SWBScreenComp_ClearTracker(brokerId, screen->presentTracker);
    }
}

// Keeps a copy of the picture for renderers that compare the next one with it.
void KeepPicture(SVGAScreen* screen) {
    if (!mksRenderOps.active.QueryFeature(kFeaturePresentCopy)) {
        return;
    }
    // Made when first needed, with the format and size of the screen, and used again for later
    // pictures.
    if (screen->presentSurface == kSVGA3dNoId) {
        screen->presentSurface =
            MKSRenderOps_DefineSurface({.format = MKSRenderOps_GetSurface(screen->surface)->format,
                                        .extent = {screen->width, screen->height, 1},
                                        .usageClass = MKS_SURFACE_PRESENT});
    }
    mksRenderOps.active.SurfaceCopy({screen->surface, 0, 0}, {screen->presentSurface, 0, 0},
                                    {0, 0, 0, screen->width, screen->height, 1, 0, 0, 0});
}

// Sends the full picture. A black one is filled in directly, without the renderer or the MKS lock,
// and has to be dealt with first because the screen may have no surface to read.
void CopyWhole(SVGAScreen* screen, bool isBlack, uint8_t* pixels, uint32_t pitch) {
    if (isBlack) {
        Raster_FillRect(pixels, pitch, kBytesPerPixel, kBlack, 0, 0, screen->width, screen->height);
        return;
    }
    // Held over all three steps. If the screen could change between the reading and the clearing
    // of the tracker, that change would be forgotten without having been copied.
    const MKSLockScope lock;
    MKSRenderOps_ReadSurfaceToBuffer({screen->surface, 0, 0}, pixels, pitch);
    KeepPicture(screen);
    NotePresented(screen);
}

// Reads the guest's wish from the report, copies the picture or its changes into `pixels`, and
// then writes the report. What is wrong with the pitch, the size or the wish is found before
// anything is written.
SVGACmdStatus CopyScreen(SVGAScreen* screen, const GuestPlace& pixels, uint32_t pitch,
                         const GuestPlace& report) {
    // In 64 bits, as a pitch of 65536 and a height of 65536 would give 0 in 32.
    const uint64_t bytes = uint64_t{pitch} * screen->height;
    ReportHeader header;
    const auto readHeader = [&](const uint8_t* page) { memcpy(&header, page, sizeof header); };
    // The header's fields may be tested only after WithMemory has filled them, so the order of
    // these tests matters. The limit on sizeInBytes keeps the sum with the page before it within
    // 32 bits.
    if (pitch < screen->width * kBytesPerPixel || bytes + kPageSize > kMaxBytes ||
        !WithMemory(report, 0, kPageSize, SVGA_MOB_READ, readHeader) ||
        header.sizeInBytes > UINT32_MAX - kPageSize || header.format < MKS_CHANGES_NONE ||
        header.format > MKS_CHANGES_TILES) {
        return SVGACmdStatus::Refused;
    }
    const bool isBlack = IsBlack(*screen);
    const uint32_t needed = GetNeededBytes(header.format, *screen);
    // None of these is an error. The guest gets the whole picture and learns of it from the format
    // in the report. With room for 4000 bytes where tiles need 4050, that is what happens.
    if (isBlack || screen->presentTracker == -1 || header.sizeInBytes < needed) {
        header.format = MKS_CHANGES_NONE;
    }
    // Sized by what the screen needs and not by the number the guest gave. The changes wait here
    // until the picture has been copied and the report is mapped.
    std::vector<uint8_t> changes(needed);
    uint32_t numBytes = 0;
    const auto copy = [&](uint8_t* memory) {
        // The renderer can set the format to MKS_CHANGES_NONE as well. That is why the next test
        // is not an else: the whole picture is then copied after all. The lock's scope has ended
        // by then, and CopyWhole takes the lock itself.
        if (header.format != MKS_CHANGES_NONE) {
            const MKSLockScope lock;
            mksRenderOps.active.ScreenRegionRead(
                {screen->presentSurface, 0, 0}, {screen->surface, 0, 0},
                SWBScreenComp_GetTrackerRegion(static_cast<int32_t>(screen->id + 1),
                                               screen->presentTracker),
                &header.format, changes, &numBytes, memory, pitch);
            NotePresented(screen);
        }
        if (header.format == MKS_CHANGES_NONE) {
            CopyWhole(screen, isBlack, memory, pitch);
        }
    };
    // The cast loses nothing, since `bytes` has been held below kMaxBytes.
    if (!WithMemory(pixels, 0, static_cast<uint32_t>(bytes), SVGA_MOB_WRITE, copy)) {
        return SVGACmdStatus::Refused;
    }
    header.sizeInBytes = header.format == MKS_CHANGES_NONE ? 0 : numBytes;
    const auto writeHeader = [&](uint8_t* page) { memcpy(page, &header, sizeof header); };
    const auto writeChanges = [&](uint8_t* memory) {
        memcpy(memory, changes.data(), header.sizeInBytes);
    };
    // The changes go before the header, so the header never announces changes that couldn't be
    // written. Without changes their memory isn't touched. Only the header's eight bytes are
    // written back, not the whole page.
    if ((header.sizeInBytes != 0 &&
         !WithMemory(report, kPageSize, header.sizeInBytes, SVGA_MOB_WRITE, writeChanges)) ||
        !WithMemory(report, 0, sizeof header, SVGA_MOB_WRITE, writeHeader)) {
        return SVGACmdStatus::Refused;
    }
    return SVGACmdStatus::Done;
}

struct ObjectDMA {
    uint32_t screenId;
    uint32_t unused[3];
    SVGAGuestPtr pixels;
    uint32_t pitch;
    SVGAGuestPtr report;
    uint32_t unused2;
};
SVGACmdStatus CopyObject(const ObjectDMA& c) {
    if (!svgaUser.fifoExtended || (svgaUser.fifoCaps & SVGA_FIFO_CAP_SCREEN_OBJECT_2) == 0) {
        return SVGACmdStatus::Refused;
    }
    SVGAScreen* const screen = SVGAScreen_Get(c.screenId);
    // A screen that doesn't exist is no error, but nothing is copied and the report stays as it
    // was.
    if (screen == nullptr) {
        return SVGACmdStatus::Done;
    }
    return screen->IsObject() ? CopyScreen(screen, {GuestPlace::Kind::Region, c.pixels}, c.pitch,
                                           {GuestPlace::Kind::Region, c.report})
                              : SVGACmdStatus::Refused;
}

struct TargetDMA {
    uint32_t screenId;
    uint32_t unused;
    uint32_t pixelsMob;
    uint32_t pitch;
    uint32_t reportMob;
};
// As CopyObject, but for screen targets, with both places at the start of a memory object.
SVGACmdStatus CopyTarget(const TargetDMA& c) {
    SVGAScreen* const screen = SVGAScreen_Get(c.screenId);
    if (screen == nullptr) {
        return SVGACmdStatus::Done;
    }
    if (screen->type != SVGAScreenType::ScreenTarget) {
        return SVGACmdStatus::Refused;
    }
    if (SVGASurface* const surface = SVGASurface_GetActive(screen->target.image.surfaceId)) {
        // CopyScreen reckons with four bytes per pixel for the pitch and for black, so other
        // formats can't be copied.
        if (SVGA3dFormat_GetInfo(surface->format).bytesPerBlock != kBytesPerPixel) {
            return SVGACmdStatus::Refused;
        }
        // Nothing has been copied yet, so the command can be run again from its beginning.
        if (!SVGASurface_MakeReady(surface)) {
            return SVGACmdStatus::Retry;
        }
    }
    return CopyScreen(screen, {GuestPlace::Kind::Mob, {c.pixelsMob, 0}}, c.pitch,
                      {GuestPlace::Kind::Mob, {c.reportMob, 0}});
}

// The first needs nothing here because CopyObject looks at the guest's FIFO capabilities by
// itself.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<CopyObject>(SVGA_CMD_SCREEN_DMA, SVGACmdNeeds::Nothing),
    SVGACmd_ExactRow<CopyTarget>(SVGA_CMD_COPY_SCREEN_TARGET, SVGACmdNeeds::GuestBacked),
};
const SVGACmdRows rows(kRows);

}  // namespace
