// The guest's 2D drawing: fills, and blits with an operation, a colour key or transparency.
#include <cstring>
#include <optional>

#include "lib/log/log.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"

namespace {

// Modes of the rasterizer's blits.
constexpr uint32_t kModeColorKey = 1, kModeLogicOp = 2, kModeAlphaBlend = 3;
// Each number is the operation's truth table, with the bit at 2 * source + destination as the
// result. Copy is 1 where the source is 1, which sets bits 2 and 3 and gives 12; XOR sets bits 1
// and 2 and gives 6.
constexpr uint32_t kLogicCopy = 12, kLogicAnd = 8, kLogicOr = 14, kLogicXor = 6;

// ---- Fills ----

template <typename Element>
void FillRow(Element* row, uint32_t width, Element color, Shim3DLogicOp op) {
    for (Element& element : std::span(row, width)) {
        // An operation outside this list leaves the row unchanged; svga2_color_fill turns those
        // away before it calls.
        switch (op) {
            case SHIM3D_LOGIC_COPY:
                element = color;
                break;
            case SHIM3D_LOGIC_INVERT:
                // Inverting needs no colour. For 8-bit and 16-bit elements the result is computed
                // as an int and cut back to the element's width.
                element = ~element;
                break;
            case SHIM3D_LOGIC_AND:
                element &= color;
                break;
            case SHIM3D_LOGIC_OR:
                element |= color;
                break;
            case SHIM3D_LOGIC_XOR:
                element ^= color;
                break;
            case SHIM3D_LOGIC_EQUIVALENCE:
                // Inverting one side of an XOR inverts its result, so bits become 1 where element
                // and colour agree. 1100 with 1010 gives 1001.
                element = ~element ^ color;
                break;
        }
    }
}

// ---- Blits by the rasterizer ----

std::array<int32_t, 4> Rect(uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    // Gives left, top, right and bottom, with the last two exclusive: x 10 and width 5 give 10 and
    // 15.
    return {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(x + width),
            static_cast<int32_t>(y + height)};
}
// A box's z and depth are dropped, as these blits are flat.
std::array<int32_t, 4> Rect(const MKSRenderBox& box) {
    return Rect(box.x, box.y, box.width, box.height);
}

// What operation holds depends on the mode: a logic op, a colour key or an alpha value. The three
// blits below differ in little else.
void Blit(const MKSRenderImageId& src, const MKSRenderImageId& dst,
          const std::array<int32_t, 4>& srcRect, const std::array<int32_t, 4>& dstRect,
          uint32_t mode, uint32_t operation, uint32_t flag) {
    const svga2_surface* from = svga2_lookup_subresource(src);
    const svga2_surface* to = svga2_lookup_subresource(dst);
    // A buffer has no rows and columns to blit, so it is turned away like an image that can't be
    // found.
    if (!from || !to || from->kind == MKS_USAGE_BUFFER || to->kind == MKS_USAGE_BUFFER) {
        return;
    }
    // Without a raster nothing is drawn and there is nothing to end. Begin and End must stay
    // paired around the blit.
    if (SWPRaster* raster = swPlugin->BeginLogicOp(svga2->pipe, to, from, operation, flag)) {
        swPlugin->LogicOpBlit(raster, svga2->pipe, from->resource.get(), srcRect.data(),
                              to->resource.get(), dstRect.data(), mode, operation, flag);
        swPlugin->EndLogicOp(raster);
    }
}

uint32_t TranslateLogicOp(uint16_t op) {
    switch (op) {
        case SHIM3D_LOGIC_COPY:
            return kLogicCopy;
        case SHIM3D_LOGIC_AND:
            return kLogicAnd;
        case SHIM3D_LOGIC_OR:
            return kLogicOr;
        case SHIM3D_LOGIC_XOR:
            return kLogicXor;
        // Invert and equivalence, which fills do support, end up here too and are drawn as a plain
        // copy.
        default:
            Log("MKS-SWP: %s: unhandled logic op %d\n", "translate_logicop", op);
            return kLogicCopy;
    }
}

// ---- Smoothed text ----

constexpr uint32_t kGammaRows = 16;

// A row of the gamma surface: a value's brightness, and back.
struct GammaTables {
    // The two tables must stay adjacent and in this order, because the struct is filled byte for
    // byte from a row of the surface.
    uint8_t forward[256];
    uint8_t inverse[256];
};

// The mix is done on brightness: the pixel goes through the forward table, moves towards color by
// coverage / 255, and returns through the inverse table. The color is used as it comes, so it must
// already be a brightness, while solidColor is a finished pixel value.
uint8_t BlendWithGamma(uint8_t value, uint8_t coverage, uint8_t color, uint8_t solidColor,
                       const GammaTables& gamma) {
    // The two ends skip the tables, so full coverage gives the exact solid colour and uncovered
    // pixels keep their value without a rounding loss.
    if (coverage == 0xFF) {
        return solidColor;
    }
    if (coverage == 0) {
        return value;
    }
    const int32_t from = gamma.forward[value];
    // The sum below divides by 255 with shifts. Coverage 128 from 0 towards 255 gives part 32640,
    // then 32640 + 127 + 128 = 32895, and the final shift leaves 128. The part is negative when
    // the colour is darker, hence the signed type.
    const int32_t part = coverage * (color - from);
    return gamma.inverse[(from + ((part + (part >> 8) + 128) >> 8)) & 0xFF];
}

uint8_t BlendPlain(uint8_t value, const uint8_t* alpha, uint8_t color) {
    // The weight depends on the direction, alpha[1] for darkening and alpha[2] for lightening, and
    // one pixel's pair serves all three channels. Going from 200 to 100 with weight 128 gives
    // -12800 >> 8 = -50, so 150.
    const int32_t weight = color < value ? alpha[1] : alpha[2];
    return static_cast<uint8_t>(value + (((color - value) * weight) >> 8));
}

// BlendText steps by 4 bytes and takes blue first, so a format added here must have that layout.
bool IsColor32(const svga2_surface& surface) {
    const uint32_t format = surface.resource->desc.format;
    return format == SWP_FORMAT_B8G8R8A8 || format == SWP_FORMAT_B8G8R8X8;
}

void BlendText(const MKSRenderImageMap& dst, const MKSRenderImageMap& alpha,
               const GammaTables* gamma, uint32_t color, uint32_t solidColor) {
    // The loops run over the destination's extent, so the alpha map must be at least as large.
    // Rows are reached by each map's own pitch, which can be wider than its pixels.
    for (uint32_t y = 0; y < dst.extent.height; y++) {
        uint8_t* pixel = dst.data + size_t{y} * dst.rowPitch;
        const uint8_t* coverage = alpha.data + size_t{y} * alpha.rowPitch;
        for (uint32_t x = 0; x < dst.extent.width; x++, pixel += 4, coverage += 4) {
            for (uint32_t i = 0; i < 3; i++) {  // blue, green, red
                // The cast keeps the low byte: for 0x00FF8040 the three passes give 0x40, 0x80 and
                // 0xFF. The pixel's fourth byte isn't written.
                const uint8_t value = color >> 8 * i;
                pixel[i] = gamma ? BlendWithGamma(pixel[i], coverage[i], value, solidColor >> 8 * i,
                                                  *gamma)
                                 : BlendPlain(pixel[i], coverage, value);
            }
        }
    }
}

}  // namespace

void svga2_color_fill(Shim3DView* view, uint32_t color, Shim3DLogicOp op,
                      const MKSRenderRect& rect) {
    const SWPSurface* surface = view ? static_cast<svga2_view*>(view)->surface.get() : nullptr;
    if (!surface) {
        return;
    }
    SWPPipe* const pipe = svga2->pipe;
    const SWPBox box = {static_cast<int32_t>(rect.x),      static_cast<int32_t>(rect.y),
                        surface->desc.firstLayer,          static_cast<int32_t>(rect.width),
                        static_cast<int32_t>(rect.height), 1};
    SWPTransfer* transfer = nullptr;
    // Mapped for reading as well, because every operation but copy combines with the pixels
    // already there.
    void* const data = pipe->ops->map(pipe, surface->resource, surface->desc.firstLevel,
                                      SWP_TRANSFER_READ | SWP_TRANSFER_WRITE, &box, &transfer);
    if (!data) {
        return;
    }
    const uint32_t format = surface->resource->desc.format;
    // The range test relies on copy being the first and equivalence the last of the enum's
    // operations.
    const bool isKnownOp = op >= SHIM3D_LOGIC_COPY && op <= SHIM3D_LOGIC_EQUIVALENCE;
    for (uint32_t y = 0; y < rect.height; y++) {
        uint8_t* const row = static_cast<uint8_t*>(data) + size_t{y} * transfer->stride;
        if (!isKnownOp) {
            Log("MKS-SWP: unhandled logic op %d\n", op);
            continue;
        }
        switch (format) {
            case SWP_FORMAT_B8G8R8A8:
            case SWP_FORMAT_B8G8R8X8:
            case SWP_FORMAT_B8G8R8A8_SRGB:
            case SWP_FORMAT_B8G8R8X8_SRGB:
                FillRow(reinterpret_cast<uint32_t*>(row), rect.width, color, op);
                break;
            case SWP_FORMAT_B5G6R5:
                // Keeps the top 5, 6 and 5 bits of red, green and blue. 0xFFFF8040 gives 0xF800,
                // 0x400 and 8, together 0xFC08. The operation then works on packed pixels.
                FillRow(reinterpret_cast<uint16_t*>(row), rect.width,
                        static_cast<uint16_t>((color >> 8 & 0xF800) | (color >> 5 & 0x7E0) |
                                              (color >> 3 & 0x1F)),
                        op);
                break;
            case SWP_FORMAT_A8:
                // An alpha-only surface takes the colour's top byte.
                FillRow(row, rect.width, static_cast<uint8_t>(color >> 24), op);
                break;
            case SWP_FORMAT_R8_UINT:
                FillRow(row, rect.width, static_cast<uint8_t>(color), op);
                break;
            default:
                Log("MKS-SWP: unhandled color format %d\n", format);
                // Ends the loop, so the message comes once and the unmap below still runs;
                // returning here would leave the surface mapped.
                y = rect.height;
        }
    }
    pipe->ops->unmap(pipe, transfer);
}

void svga2_bit_blit(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                    const MKSRenderCopyBox& box) {
    // Both rectangles have the same size, so this blit never scales, unlike the two below, which
    // take a box for each side.
    Blit(src, dst, Rect(box.srcX, box.srcY, box.width, box.height),
         Rect(box.x, box.y, box.width, box.height), kModeLogicOp, TranslateLogicOp(op), 0);
}

void svga2_color_key_blit(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t key,
                          uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    // Only the lowest flag bit is passed on, here and in the alpha blend.
    Blit(src, dst, Rect(srcBox), Rect(dstBox), kModeColorKey, key, flags & 1);
}

void svga2_alpha_blend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t alpha,
                       uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    Blit(src, dst, Rect(srcBox), Rect(dstBox), kModeAlphaBlend, alpha, flags & 1);
}

void svga2_clear_type_blend(const MKSRenderImageId&, const MKSRenderImageId& dst,
                            const MKSRenderImageId& gamma, const MKSRenderImageId& alpha,
                            int32_t gammaIndex, uint32_t color, uint32_t solidColor,
                            const miPoint& alphaOffset, std::span<const MKSRenderBox> boxes) {
    const svga2_surface* target = svga2_lookup_subresource(dst);
    const svga2_surface* coverage = svga2_lookup_subresource(alpha);
    if (!target || !coverage) {
        return;
    }
    if (!IsColor32(*target) || !IsColor32(*coverage)) {
        Log("MKS-SWP: unhandled color format dst %d alpha %d\n", target->resource->desc.format,
            coverage->resource->desc.format);
        return;
    }
    std::optional<GammaTables> tables;
    // The cast turns a negative index into a huge number, so -1 fails this test as 16 does.
    // Neither is an error: tables stays empty and BlendPlain is used.
    if (static_cast<uint32_t>(gammaIndex) < kGammaRows) {
        const svga2_surface* surface = svga2_lookup_subresource(gamma);
        if (!surface || surface->resource->desc.format != SWP_FORMAT_A8) {
            Log("MKS-SWP: Unhandled gamma surface format %d\n",
                surface ? surface->resource->desc.format : 0);
            return;
        }
        MKSRenderImageMap map;
        // Each row of the surface is one pair of tables, 512 bytes wide, and the index is the
        // row's y.
        svga2_map(gamma, {0, static_cast<uint32_t>(gammaIndex), 0, sizeof(GammaTables), 1, 1},
                  MKS_MAP_READ, &map);
        if (!map.data) {
            return;
        }
        // The tables are copied so that the gamma surface can be unmapped before the others are
        // mapped.
        std::memcpy(&tables.emplace(), map.data, sizeof(GammaTables));
        svga2_unmap(&map);
    }
    for (const MKSRenderBox& box : boxes) {
        MKSRenderBox alphaBox = box;
        // The offset may be negative; a box at x 10 with an offset of -4 reads coverage from x 6.
        alphaBox.x += alphaOffset.x;
        alphaBox.y += alphaOffset.y;
        MKSRenderImageMap to, from;
        svga2_map(dst, box, MKS_MAP_READ | MKS_MAP_WRITE, &to);
        svga2_map(alpha, alphaBox, MKS_MAP_READ, &from);
        // If either map failed, this box is skipped and the next one is still tried. Both unmaps
        // below run regardless, so a map that did succeed is released.
        if (to.data && from.data) {
            BlendText(to, from, tables ? &*tables : nullptr, color, solidColor);
        }
        svga2_unmap(&to);
        svga2_unmap(&from);
    }
}
