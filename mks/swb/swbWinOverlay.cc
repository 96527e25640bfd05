// The pictures that user interfaces lay over windows. Windows that show the same one share it.
#include <unordered_map>

#include "mks/main/swbvmdb.h"
#include "mks/swb/swbInt.h"

namespace {

// Shown for a picture that can't be read.
SWBOverlayBitmap DefaultBitmap() {
    constexpr uint32_t kSize = 4;
    constexpr uint32_t kPixel = 0xABABABAB;
    return {.width = kSize,
            .height = kSize,
            .pixels = std::vector<uint32_t>(size_t{kSize} * kSize, kPixel)};
}

std::shared_ptr<const SWBOverlayBitmap> GetBitmap(uint32_t id) {
    static std::unordered_map<uint32_t, std::weak_ptr<const SWBOverlayBitmap>> cache;
    std::erase_if(cache, [](const auto& entry) { return entry.second.expired(); });
    if (const auto entry = cache.find(id); entry != cache.end()) {
        return entry->second.lock();
    }
    auto bitmap = std::make_shared<const SWBOverlayBitmap>(
        SWBVmdb_ReadWindowOverlayBitmap(id).value_or(DefaultBitmap()));
    cache[id] = bitmap;
    return bitmap;
}

}  // namespace

void SWBWinOverlay_Update(SWBWindow* window) {
    for (uint32_t i = 0; i < SWB_NUM_OVERLAYS; i++) {
        const uint32_t id = window->overlays[i].bitmapId;
        window->overlayBitmaps[i] = id != SWB_NO_BITMAP ? GetBitmap(id) : nullptr;
    }
}
