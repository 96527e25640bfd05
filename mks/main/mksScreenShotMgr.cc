// Takes pictures of what the guest's screens present. Their alpha means nothing, so the pictures
// are opaque; only what no screen covers is transparent.
#include "mks/main/mksScreenShotMgr.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <utility>

#include "lib/image/imageUtil.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksMemMgr.h"
#include "mks/main/mksModules.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/swbScreenComp.h"

namespace {

constexpr size_t kMaxRequests = 16;
constexpr uint32_t kOpaque = 0xFF000000;

struct Request {
    MKSScreenShotOf what;
    MKSScreenShotDoneFn done;
    void* data;
};
std::vector<Request>& GetRequests() {  // under the MKS lock
    static std::vector<Request>& requests = *new std::vector<Request>;
    return requests;
}

// Copies the screen's part of a row, or paints it black while the screen has no picture.
class ScreenReader {
  public:
    explicit ScreenReader(const SWBScreenDef& screen) {
        const uint32_t surface = SWBScreenComp_GetPresentSurface(screen.id);
        if (surface != MKS_RENDER_NO_ID) {
            mksRenderOps.numMapped++;
            mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_READ, &map_.emplace());
        }
    }
    ~ScreenReader() {
        if (map_) {
            mksRenderOps.active.UnmapImage(&*map_);
            mksRenderOps.numMapped--;
        }
    }
    ScreenReader(const ScreenReader&) = delete;
    ScreenReader& operator=(const ScreenReader&) = delete;

    void Read(uint32_t y, uint32_t x, std::span<uint32_t> row) const {
        if (!map_ || y >= map_->extent.height || x + row.size() > map_->extent.width) {
            std::ranges::fill(row, kOpaque);
            return;
        }
        const auto* const source = static_cast<const uint8_t*>(map_->data) +
                                   size_t{y} * map_->rowPitch + size_t{x} * sizeof(uint32_t);
        memcpy(row.data(), source, row.size_bytes());
        for (uint32_t& pixel : row) {
            pixel |= kOpaque;
        }
    }

  private:
    std::optional<MKSRenderImageMap> map_;
};

// `getRow` answers the row of that number. Empty on failure.
std::vector<uint8_t> Encode(uint32_t width, uint32_t height,
                            const std::function<const uint32_t*(uint32_t y)>& getRow) {
    ImageUtilPngWriter writer;
    ImageUtil_PngWriterBegin32(&writer, width, height, {});
    for (uint32_t y = 0; y < height; y++) {
        if (!ImageUtil_PngWriterWriteRow(&writer, getRow(y))) {
            break;
        }
    }
    DynBuf file;
    if (!ImageUtil_PngWriterEnd(&writer, &file)) {
        Log("MKSScreenShotMgr: Failed to encode PNG\n");
        return {};
    }
    return {file.data, file.data + file.size};
}

std::vector<uint8_t> CaptureScreen(const SWBScreenDef& screen) {
    const ScreenReader reader(screen);
    std::vector<uint32_t> row(screen.width);
    return Encode(screen.width, screen.height, [&](uint32_t y) {
        reader.Read(y, 0, row);
        return row.data();
    });
}

std::vector<uint8_t> CaptureDesktop(const miBox& box) {
    const auto width = static_cast<uint32_t>(Rect_Width(box));
    const auto height = static_cast<uint32_t>(Rect_Height(box));
    const size_t numPixels = size_t{width} * height;
    const MKSMemPtr<uint32_t, MKSMemTag::Screenshot> pixels(static_cast<uint32_t*>(
        MKSMemMgrCalloc(MKSMemTag::Screenshot, numPixels, sizeof(uint32_t))));
    if (pixels == nullptr) {
        Log("MKSScreenShotMgr: Failed to allocate memory for screenshot (bytes=%zu)\n",
            numPixels * sizeof(uint32_t));
        return {};
    }
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        miBox part;
        if (!Rect_Intersect(&part, SWBScreen_GetRect(*screen), box)) {
            continue;
        }
        const ScreenReader reader(*screen);
        for (int32_t y = part.y1; y < part.y2; y++) {
            const size_t first =
                static_cast<size_t>(y - box.y1) * width + static_cast<size_t>(part.x1 - box.x1);
            reader.Read(static_cast<uint32_t>(y - screen->y),
                        static_cast<uint32_t>(part.x1 - screen->x),
                        {pixels.get() + first, static_cast<size_t>(Rect_Width(part))});
        }
    }
    return Encode(width, height, [&](uint32_t y) { return pixels.get() + size_t{y} * width; });
}

std::vector<MKSScreenShot> CaptureAsOne() {
    miBox box = SWBScreen_GetBoundingBox();
    if (SWBScreen_Count() == 0) {
        box = {0, 0, 1, 1};
    }
    const SWBScreenDef desktop = {.id = SWB_NO_SCREEN,
                                  .flags = 0,
                                  .width = static_cast<uint32_t>(Rect_Width(box)),
                                  .height = static_cast<uint32_t>(Rect_Height(box)),
                                  .x = box.x1,
                                  .y = box.y1};
    std::vector<uint8_t> png = CaptureDesktop(box);
    if (png.empty()) {
        Log("MKSScreenShotMgr: Failed to capture bounding box screenshot wh=(%d, %d)\n",
            Rect_Width(box), Rect_Height(box));
        return {};
    }
    std::vector<MKSScreenShot> shots;
    shots.push_back({desktop, std::move(png)});
    return shots;
}

// Nobody else would tell those who wait that there is no picture.
void PowerOff() {
    for (const Request& request : std::exchange(GetRequests(), {})) {
        request.done(request.data, {});
    }
}

MKS_MODULE_ROW(21, "MKSScreenShotMgr", .powerOff = PowerOff);

}  // namespace

bool MKSScreenShotMgr_Queue(MKSScreenShotOf what, MKSScreenShotDoneFn done, void* data) {
    const MKSLockScope lock;
    if (GetRequests().size() == kMaxRequests) {
        Log("MKSScreenShotMgr:  Failed to Take Screenshot, Queue FULL\n");
        return false;
    }
    GetRequests().push_back({what, done, data});
    MKSFrame_SetWatching(MKSFrameWatcher::Screenshots, true);
    MKSFrame_RequestNow();
    return true;
}

void MKSScreenShotMgr_Serve() {
    for (const Request& request : std::exchange(GetRequests(), {})) {
        std::vector<MKSScreenShot> shots;
        {
            const ExclLockScope buffers(mksLocks.mksScreenBufferLock);
            shots = MKSScreenShotMgr_Capture(request.what);
        }
        request.done(request.data, shots);
    }
    MKSFrame_SetWatching(MKSFrameWatcher::Screenshots, !GetRequests().empty());
}

std::vector<MKSScreenShot> MKSScreenShotMgr_Capture(MKSScreenShotOf what) {
    Log("MKSScreenShotMgr: Taking a screenshot\n");
    const uint32_t count = SWBScreen_Count();
    if (count == 0 || (count > 1 && what == MKSScreenShotOf::Desktop)) {
        return CaptureAsOne();
    }
    std::vector<MKSScreenShot> shots;
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        std::vector<uint8_t> png = CaptureScreen(*screen);
        if (png.empty()) {
            Log("MKSScreenShotMgr: Failed to capture screen %d\n", screen->id);
            break;
        }
        shots.push_back({*screen, std::move(png)});
    }
    return shots;
}
