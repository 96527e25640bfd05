/*
 * Draws the guest's 2D operations as textured or plain quads, and wraps GL sync objects as fences.
 * Most blits go through one helper, which brings the source up to date, binds the destination for
 * drawing and binds the source as texture 0. The order is the same in those functions: build the
 * helper, test it, select a program, set its uniforms, then draw. Further inputs, such as a
 * palette or a gamma table, are bound beside the source as textures 1 and 2. An operation whose
 * images can't be bound is dropped without an error. Logic operations are switched on for one quad
 * and off again after it.
 */
#include "mks/renderers/gl/surfaces/glLogicOps.h"

#include <memory>
#include <optional>

#include "lib/log/guestLog.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

// The numbers are the guest's. A fill takes all six, but a blit between images has no case for
// kInvert and kEquiv.
enum GuestLogicOp : uint16_t { kCopy = 1, kInvert = 2, kAnd = 3, kOr = 4, kXor = 5, kEquiv = 6 };

GLRect ToRect(const MKSRenderBox& box) {
    return {static_cast<float>(box.x), static_cast<float>(box.y), static_cast<float>(box.width),
            static_cast<float>(box.height)};
}

// Splits 0xAARRGGBB into red, green, blue, alpha from 0 to 1: 0x80FF0000 becomes {1, 0, 0, 0.502}.
std::array<float, 4> ToColor(uint32_t argb) {
    const auto channel = [&](uint32_t shift) {
        return static_cast<float>(argb >> shift & 0xFF) / 255.0F;
    };
    return {channel(16), channel(8), channel(0), channel(24)};
}

// The source's part of an image, which is a copy of it where the same image is drawn to: GL can't
// read what it writes.
class Source {
  public:
    // A copy is made when surface, mip and face are all the same; another level or face of the
    // same surface is read in place. The copy is as large as the box, so the box then starts at 0,
    // 0. If it can't be created, the image has a null surface, which callers must test for.
    Source(const GLSurfaceImage& image, const GLSurfaceImage& dst, const MKSRenderBox& box)
        : image_(image), box_(box) {
        const bool isSame = image.surface && image.surface == dst.surface && image.mip == dst.mip &&
                            image.face == dst.face;
        if (!isSame || image.surface->IsBuffer()) {
            return;
        }
        copy_ = GLSurface_Create({.format = image.surface->format,
                                  .extent = {box.width, box.height, 1},
                                  .usageClass = MKS_SURFACE_RENDERER},
                                 nullptr);
        image_ = {copy_.get(), 0, 0};
        box_ = {0, 0, 0, box.width, box.height, 1};
        if (copy_) {
            GLSurface_Blit(image, image_, {0, 0, 0, box.width, box.height, 1, box.x, box.y, 0});
        }
    }
    const GLSurfaceImage& Image() const { return image_; }
    const MKSRenderBox& Box() const { return box_; }

  private:
    GLSurfaceImage image_;
    MKSRenderBox box_;
    std::unique_ptr<GLSurface> copy_;
};

// A source that is up to date and bound, and a destination that is drawn to.
class Blit {
  public:
    // The binding is made last, once both images exist, neither is a buffer and the framebuffer is
    // bound, so its presence tells whether drawing can go ahead.
    Blit(const MKSRenderImageId& src, const MKSRenderImageId& dst, const MKSRenderBox& srcBox)
        : dst_(GLSurface_GetImage(dst)), src_(GLSurface_GetImage(src), dst_, srcBox) {
        const GLSurfaceImage& image = src_.Image();
        if (!image.surface || !dst_.surface || image.surface->IsBuffer() ||
            dst_.surface->IsBuffer()) {
            return;
        }
        GLSurfaceImage_Sync(image);
        if (GLFBO_BindImage(dst_, dst_.face, GL_DRAW_FRAMEBUFFER)) {
            binding_.emplace(image, 0, false, false);
        }
    }
    explicit operator bool() const { return binding_.has_value(); }

    // Takes the source rectangle from the held source and not from the caller, since a copied
    // source has moved to the corner. Source and destination boxes may differ in size, and then
    // the quad scales.
    void Draw(const MKSRenderBox& dstBox, uint32_t flags) const {
        const Svga3dExtent from = src_.Image().Extent(), to = dst_.Extent();
        GLManagerUtil_DrawQuad(ToRect(src_.Box()), from.width, from.height, ToRect(dstBox),
                               to.width, to.height, flags);
    }
    // For callers that need the format, size or box of what is really sampled, which may be the
    // copy.
    const Source& GetSource() const { return src_; }

  private:
    // Must stay declared before src_: members are initialized in this order, and the source's
    // constructor compares its image with this one.
    const GLSurfaceImage dst_;
    const Source src_;
    std::optional<GLSourceBinding> binding_;
};

// Callers have to switch LogicOp off after their quad. GL doesn't blend colours while it is on, so
// later blended drawing would go wrong.
void SetLogicOp(GLenum op) {
    GLState_SetLogicOp(op);
    GLState_Set(GLSwitch::LogicOp, true);
}

}  // namespace

// Source and destination have one size here, so nothing is scaled. An operation without a case is
// logged and drawn as a plain copy. With kXor, a source byte 0x0F over 0xFF leaves 0xF0.
void GLLogicOps_BitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                       const MKSRenderCopyBox& box) {
    const Blit blit(src, dst, SVGA3dCopyRegion_Source(box));
    if (!blit || !GLPrograms_Use(GLProgram::Copy2D)) {
        return;
    }
    GLenum logicOp = GL_COPY;
    switch (op) {
        case kCopy:
            break;
        case kAnd:
            logicOp = GL_AND;
            break;
        case kOr:
            logicOp = GL_OR;
            break;
        case kXor:
            logicOp = GL_XOR;
            break;
        default:
            GUEST_LOG("%s: Unsupported BitBlt OP = %d\n", "GLLogicOps_BitBlt", op);
            break;
    }
    SetLogicOp(logicOp);
    blit.Draw(SVGA3dCopyRegion_Destination(box), GL_QUAD_LOGIC_OP);
    GLState_Set(GLSwitch::LogicOp, false);
}

// The key goes to the program as four fractions from an ARGB colour, whatever the source's format
// is. Bit 0 of the flags becomes a float, 1 or 0, for the program's honorAlpha.
void GLLogicOps_TransBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t color,
                         uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    constexpr uint32_t kHonorAlpha = 1;
    const Blit blit(src, dst, srcBox);
    if (blit && GLPrograms_Use(GLProgram::ColorKey)) {
        GLPrograms_Set("transColor", ToColor(color));
        GLPrograms_Set("honorAlpha", flags & kHonorAlpha ? 1.0F : 0.0F);
        blit.Draw(dstBox, 0);
    }
}

void GLLogicOps_StretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t,
                           uint16_t, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    const GLSurfaceImage from = GLSurface_GetImage(src), to = GLSurface_GetImage(dst);
    const Source source(from, to, srcBox);
    // The source's surface is also null when its copy couldn't be made, so this covers that
    // failure, too.
    if (source.Image().surface && to.surface) {
        GLSurface_StretchBlit(source.Image(), to, source.Box(), dstBox, GL_BLIT_SMOOTH);
    }
}

// The output of the program is added in full, and the blend factor decides how much of the
// destination stays. Without bit 0 of the flags that is one minus the constant alpha: for an alpha
// of 128, scale is 0.502 and 0.498 of the destination is kept. With the bit, the alpha that the
// program puts out for the pixel takes the constant's place.
void GLLogicOps_AlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t alpha,
                           uint32_t flags, const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    constexpr uint32_t kPixelAlpha = 1;
    const Blit blit(src, dst, srcBox);
    if (!blit || !GLPrograms_Use(GLProgram::Scaled)) {
        return;
    }
    const float scale = static_cast<float>(alpha) / 255.0F;
    GLPrograms_Set("scale", scale);
    // GL_ONE_MINUS_CONSTANT_ALPHA reads the alpha of this colour; the three zeros aren't used by
    // either blend function.
    _vmglBlendColor(0, 0, 0, scale);
    _vmglBlendEquation(GL_FUNC_ADD);
    _vmglBlendFunc(GL_ONE,
                   flags & kPixelAlpha ? GL_ONE_MINUS_SRC_ALPHA : GL_ONE_MINUS_CONSTANT_ALPHA);
    blit.Draw(dstBox, GL_QUAD_BLEND);
}

void GLLogicOps_BasicAlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                                uint32_t alpha, const MKSRenderBox& srcBox,
                                const MKSRenderBox& dstBox) {
    GLLogicOps_AlphaBlend(src, dst, 255, alpha, srcBox, dstBox);
}

// Blends text in the program instead of with GL's blending, so the destination is first copied to
// tmp and sampled from there. A negative gammaIndex selects the program without a gamma table, and
// then the gamma image may be missing.
void GLLogicOps_ClearTypeBlend(const MKSRenderImageId& tmp, const MKSRenderImageId& dst,
                               const MKSRenderImageId& gamma, const MKSRenderImageId& alpha,
                               int32_t gammaIndex, uint32_t color, uint32_t flags,
                               const miPoint& alphaOffset, std::span<const MKSRenderBox> boxes) {
    constexpr float kGammaRows = 16;
    const GLSurfaceImage background = GLSurface_GetImage(tmp);
    const GLSurfaceImage target = GLSurface_GetImage(dst);
    const GLSurfaceImage coverage = GLSurface_GetImage(alpha);
    const GLSurfaceImage gammas = GLSurface_GetImage(gamma);
    const bool hasGamma = gammaIndex >= 0;
    if (!background.surface || !target.surface || !coverage.surface ||
        (hasGamma && !gammas.surface)) {
        return;
    }
    // All boxes use the same corner of tmp, so copying and drawing must alternate. A box that
    // overlaps an earlier one reads the text already drawn there.
    for (const MKSRenderBox& box : boxes) {
        // What is drawn over has to be read, too.
        GLSurface_Blit(target, background, {0, 0, 0, box.width, box.height, 1, box.x, box.y, 0});
        GLSurfaceImage_Sync(coverage);
        const Blit blit(tmp, dst, {0, 0, 0, box.width, box.height, 1});
        const GLSourceBinding covers(coverage, 1, false, false);
        std::optional<GLSourceBinding> table;
        if (hasGamma) {
            GLSurfaceImage_Sync(gammas);
            table.emplace(gammas, 2, false, false);
        }
        // Leaves the boxes drawn so far as they are; the rest are dropped.
        if (!blit || !GLPrograms_Use(hasGamma ? GLProgram::TextGammaBlend : GLProgram::TextBlend)) {
            return;
        }
        const Svga3dExtent from = background.Extent(), cover = coverage.Extent();
        const auto coverWidth = static_cast<float>(cover.width);
        const auto coverHeight = static_cast<float>(cover.height);
        GLPrograms_Set("color", ToColor(color));
        // Coordinates are fractions of the background's size, and the ratio turns them into
        // fractions of the coverage's. With a background 256 wide and a coverage 512 wide, texel
        // 64 is 0.25 in the first and 0.125 in the second.
        GLPrograms_Set("alphaTexCoordScale", static_cast<float>(from.width) / coverWidth,
                       static_cast<float>(from.height) / coverHeight);
        // The background holds the box at its corner, so the box's own position has to be added
        // again to find its part of the coverage.
        GLPrograms_Set(
            "alphaTexCoordOffset",
            (static_cast<float>(alphaOffset.x) + static_cast<float>(box.x)) / coverWidth,
            (static_cast<float>(alphaOffset.y) + static_cast<float>(box.y)) / coverHeight);
        if (hasGamma) {
            GLPrograms_Set("color2", ToColor(flags));
            // Half a row is added to sample the middle of the row and not its edge: index 3 gives
            // 3.5 / 16 = 0.21875.
            GLPrograms_Set("gammaTexCoordY", (static_cast<float>(gammaIndex) + 0.5F) / kGammaRows);
        }
        blit.Draw(box, 0);
    }
}

void GLLogicOps_FillRect(const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect) {
    const GLSurfaceImage image = GLSurface_GetImage(dst);
    if (image.surface && !image.surface->IsBuffer()) {
        // The fill may cover just a part of the image, so the rest has to be current before it is
        // drawn to.
        GLSurfaceImage_Sync(image);
        GLLogicOps_ColorFill(GLTextureView_GetInternal(SHIM3D_VIEW_RENDER_TARGET, image.surface,
                                                       image.mip, image.face, GLSlices::One),
                             color, SHIM3D_LOGIC_COPY, rect);
    }
}

// The cast keeps a null view null, so the test after it covers both. The operation is compared by
// its number with the guest's values, and one without a case is logged and filled as a copy.
void GLLogicOps_ColorFill(Shim3DView* renderTarget, uint32_t color, Shim3DLogicOp op,
                          const MKSRenderRect& rect) {
    auto* const view = static_cast<GLTextureView*>(renderTarget);
    if (!view || !GLFBO_BindView(view, GL_DRAW_FRAMEBUFFER) || !GLPrograms_Use(GLProgram::Fill)) {
        return;
    }
    GLenum logicOp = GL_COPY;
    switch (static_cast<uint16_t>(op)) {
        case kCopy:
            break;
        case kInvert:
            logicOp = GL_INVERT;
            break;
        case kAnd:
            logicOp = GL_AND;
            break;
        case kOr:
            logicOp = GL_OR;
            break;
        case kXor:
            logicOp = GL_XOR;
            break;
        case kEquiv:
            logicOp = GL_EQUIV;
            break;
        default:
            GUEST_LOG("%s: Unsupported ColorFill OP = %d\n", "GLLogicOps_ColorFill", op);
            break;
    }
    std::array<float, 4> value = ToColor(color);
    // A palette index goes out in red, unscaled by any colour layout: index 18 becomes 18 / 255,
    // which an eight-bit channel stores as 18 again.
    if (view->format == SVGA3D_P8) {
        value = {static_cast<float>(color & 0xFF) / 255.0F, 0, 0, 0};
    }
    GLPrograms_Set("color", value);
    SetLogicOp(logicOp);
    const Svga3dExtent extent = GLTextureView_GetExtent(*view);
    // The source rectangle is a stand-alone unit square, because a fill has no source image to
    // address.
    GLManagerUtil_DrawQuad({0, 0, 1, 1}, 1, 1,
                           {static_cast<float>(rect.x), static_cast<float>(rect.y),
                            static_cast<float>(rect.width), static_cast<float>(rect.height)},
                           extent.width, extent.height, GL_QUAD_LOGIC_OP);
    GLState_Set(GLSwitch::LogicOp, false);
}

// The indices are texture 0 and the palette is texture 1. The box has the same size on both sides,
// so indices aren't stretched.
void GLManagerUtil_PaletteBlt(const MKSRenderImageId& src, const MKSRenderImageId& palette,
                              const MKSRenderImageId& dst, const MKSRenderCopyRect& rect) {
    const GLSurfaceImage colors = GLSurface_GetImage(palette);
    const Blit blit(src, dst, {rect.srcX, rect.srcY, 0, rect.width, rect.height, 1});
    if (!blit || !colors.surface) {
        return;
    }
    GLSurfaceImage_Sync(colors);
    const GLSourceBinding table(colors, 1, false, false);
    if (GLPrograms_Use(GLProgram::Palette)) {
        blit.Draw({rect.x, rect.y, 0, rect.width, rect.height, 1}, 0);
    }
}

void GLManagerUtil_ColorKeyOverlay(const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
                                   const MKSRenderImageId& src, uint32_t key,
                                   const miPoint& srcPoint, const miBox& rect) {
    const GLSurfaceImage overlay = GLSurface_GetImage(src);
    // Empty and inverted rectangles must be gone before the sizes are cast to unsigned, where -1
    // would become a huge width.
    if (!overlay.surface || Rect_Width(rect) <= 0 || Rect_Height(rect) <= 0) {
        return;
    }
    const MKSRenderBox box = {
        static_cast<uint32_t>(rect.x1),          static_cast<uint32_t>(rect.y1),           0,
        static_cast<uint32_t>(Rect_Width(rect)), static_cast<uint32_t>(Rect_Height(rect)), 1};
    const Blit blit(keyImage, dst, box);
    if (!blit) {
        return;
    }
    GLSurfaceImage_Sync(overlay);
    const GLSourceBinding binding(overlay, 1, false, false);
    if (!GLPrograms_Use(GLProgram::Overlay)) {
        return;
    }
    // Takes a field of the key and divides it by the field's largest value: for R5G6B5, the key
    // 0xF800 has 31 in the top five bits, and 31 / 31 gives full red.
    const auto field = [&](uint32_t shift, uint32_t bits) {
        const uint32_t most = (1U << bits) - 1;
        return static_cast<float>(key >> shift & most) / static_cast<float>(most);
    };
    std::array<float, 4> color = ToColor(key);
    // The key is written in the key image's own format, so that decides how it is split. Other
    // formats keep the ARGB reading from above.
    switch (blit.GetSource().Image().surface->format) {
        case SVGA3D_P8:
            color = {field(0, 8), 0, 0, 1};
            break;
        case SVGA3D_R5G6B5:
            color = {field(11, 5), field(5, 6), field(0, 5), 1};
            break;
        case SVGA3D_X1R5G5B5:
        case SVGA3D_A1R5G5B5:
            color = {field(10, 5), field(5, 5), field(0, 5), 1};
            break;
        default:
            break;
    }
    const Svga3dExtent back = blit.GetSource().Image().Extent(), front = overlay.Extent();
    const auto ratio = [](auto a, auto b) { return static_cast<float>(a) / static_cast<float>(b); };
    GLPrograms_Set("colorKey", color);
    const MKSRenderBox& from = blit.GetSource().Box();
    // The subtraction is signed, as the overlay's point may lie further right or down than the
    // box: 10 - 30 over a width of 200 is -0.1. The box comes from the held source, so a copied
    // key image counts from 0.
    GLPrograms_Set("ovlyOffset", ratio(static_cast<int32_t>(from.x) - srcPoint.x, back.width),
                   ratio(static_cast<int32_t>(from.y) - srcPoint.y, back.height));
    GLPrograms_Set("ovlyScale", ratio(back.width, front.width), ratio(back.height, front.height));
    blit.Draw(box, 0);
}

// ---- Fences -----------------------------------------------------------------------------------

uint64_t GLManagerUtil_FenceCreate() {
    const GLsync sync = _vmglFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    _vmglFlush();
    return reinterpret_cast<uintptr_t>(sync);
}

// Waits in steps of one millisecond for as long as GL reports a timeout. A failed wait ends the
// loop as well, so an invalid sync can't hang it. The fence is gone afterwards.
void GLManagerUtil_FenceWait(uint64_t fence) {
    constexpr GLuint64 kWaitNs = 1'000'000;
    const auto sync = reinterpret_cast<GLsync>(fence);
    while (_vmglClientWaitSync(sync, GL_SYNC_FLUSH_COMMANDS_BIT, kWaitNs) == GL_TIMEOUT_EXPIRED) {
    }
    _vmglDeleteSync(sync);
}

bool GLManagerUtil_FenceQuery(uint64_t fence) {
    const auto sync = reinterpret_cast<GLsync>(fence);
    // GL leaves this value alone when the query fails, so an invalid fence counts as finished.
    GLint status = GL_SIGNALED;  // also when the driver has lost it
    _vmglGetSynciv(sync, GL_SYNC_STATUS, 1, nullptr, &status);
    if (status == GL_SIGNALED) {
        _vmglDeleteSync(sync);
        return true;
    }
    return false;
}
