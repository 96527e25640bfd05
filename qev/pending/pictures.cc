// Copies between formats, drawing in surfaces, and maps of changed tiles.
#include "lib/region/tileBitmap.h"
#include "lib/svga/sDraw.h"
#include "lib/svga/sFont.h"
#include "lib/svga/svga3dBlt.h"
#include "qev/pending/pending.h"

PENDING void SVGA3dBlt_ConvertImage(const Svga3dImageView&, const Svga3dImageView&,
                                    const Svga3dCopyRegion&) {
    LOG_PENDING_ONCE();
}
PENDING void SVGA3dBlt_CopyWithinImage(const Svga3dImageView&, const Svga3dCopyRegion&) {
    LOG_PENDING_ONCE();
}
PENDING void SDraw_FillBox(const Svga3dImageView&, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t,
                           const SDrawColor&) {}
PENDING void SFont_DrawChar(const Svga3dImageView&, uint32_t, uint32_t, uint32_t, const SDrawColor&,
                            char) {}
PENDING std::optional<TileBitmap> TileBitmap_CreateOnBuffer(std::span<uint8_t>, uint32_t, uint32_t,
                                                            uint32_t) {
    return std::nullopt;
}
PENDING void TileBitmap_ClearAll(TileBitmap*) {}
PENDING void TileBitmap_SetBox(TileBitmap*, const miBox&) {}
