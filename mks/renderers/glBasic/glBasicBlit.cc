/*
 * Carries out each 2D operation by picking, from the formats of the two surfaces, among GL's
 * framebuffer blit, a draw with one of the programs, and a round trip through mapped memory. A
 * draw has a fixed order: the program is put in use, then its uniforms are set, as these go to the
 * program in use, and then Draw binds target and source and draws the rectangle. An incomplete
 * surface is skipped at the last moment, in Draw, Move or the fill. Scissor, blending and the
 * logic operation are switched on for one operation and off again at its end, since the next one
 * counts on finding them off.
 */
#include "mks/renderers/glBasic/glBasicBlit.h"

#include <algorithm>
#include <array>
#include <utility>

#include "lib/log/log.h"
#include "lib/svga/svga3dCompat.h"
#include "mks/renderers/glBasic/glBasic.h"
#include "mks/renderers/glBasic/glBasicShader.h"
#include "mks/renderers/mksRenderGeneric.h"

namespace {

// Takes the id as a plain index, so it must lie within the table. The other members of the image
// id play no part.
const GLBasicSurface& Get(const MKSRenderImageId& image) {
    return glBasic.surfaces[image.surfaceId];
}

// ---- Formats ----------------------------------------------------------------------------------

bool HasFlag(const GLBasicSurface& surface, uint32_t flag) {
    return (SVGA3dFormat_GetInfo(surface.format).flags & flag) != 0;
}

bool IsVideo(const GLBasicSurface& surface) { return HasFlag(surface, SVGA3D_FMT_YUV); }

// 32 bits, and so the same to GL whatever their order in memory.
bool IsTrueColor(const GLBasicSurface& surface) {
    return !IsVideo(surface) && SVGA3dFormat_GetRasterDepth(surface.format) == 32;
}

// A value that is written into a format without alpha must read as opaque in one with it.
bool NeedsAlpha(const GLBasicSurface& src, const GLBasicSurface& dst) {
    return !HasFlag(src, SVGA3D_FMT_ALPHA) && HasFlag(dst, SVGA3D_FMT_ALPHA);
}

// The highest value of a channel.
float LevelsOf(const Svga3dFormatInfo& info, SVGA3dChannel channel) {
    // Five bits give 31 and six give 63. A depth of 0 gives 0, so whoever divides by this must
    // first know that the format has the channel.
    return static_cast<float>((1U << info.bitDepth[channel]) - 1);
}

// A pixel of that format as red, green, blue and alpha of 0 to 1. An index is in red.
std::array<float, 4> ToColor(uint32_t format, uint32_t pixel) {
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
    // The index is scaled by 255 because PaletteBlit multiplies the red it reads by 255 to get the
    // index back: 51 becomes 0.2, and 51 again.
    if (format == SVGA3D_P8) {
        return {static_cast<float>(pixel & 0xFF) / 255, 0, 0, 1};
    }
    // What the format lacks keeps these values: no colour, and opaque.
    std::array<float, 4> color = {0, 0, 0, 1};
    constexpr std::array<SVGA3dChannel, 4> kOrder = {SVGA3D_RED, SVGA3D_GREEN, SVGA3D_BLUE,
                                                     SVGA3D_ALPHA};
    for (size_t i = 0; i < kOrder.size(); i++) {
        // A channel's number is also the place of its bit in the flags.
        if (info.flags & (1U << kOrder[i])) {
            // With a depth of 6 at offset 5, the pixel 0x07E0 gives 63, which divided by 63 levels
            // is 1.
            const uint32_t value =
                (pixel >> info.bitOffset[kOrder[i]]) & ((1U << info.bitDepth[kOrder[i]]) - 1);
            color[i] = static_cast<float>(value) / LevelsOf(info, kOrder[i]);
        }
    }
    // A fill with 0x80000000 thus has an alpha of 128/255 and not the 1 that was set above.
    if (!(info.flags & SVGA3D_FMT_ALPHA) && info.bytesPerBlock == 4) {
        color[3] = static_cast<float>(pixel >> 24) / 255;  // nobody's, but it is kept
    }
    return color;
}

// ---- Drawing ----------------------------------------------------------------------------------

GLBasicRect ToRect(const MKSRenderBox& box, const GLBasicSurface& surface) {
    // The whole is the size of the texture and not the extent of the surface: a planar image has
    // its chroma in further rows below the picture, and coordinates must be divided by the height
    // of both.
    return {.x = static_cast<float>(box.x),
            .y = static_cast<float>(box.y),
            .width = static_cast<float>(box.width),
            .height = static_cast<float>(box.height),
            .wholeWidth = static_cast<float>(surface.width),
            .wholeHeight = static_cast<float>(surface.height)};
}

MKSRenderBox DestinationOf(const MKSRenderCopyBox& box) {
    return SVGA3dCopyRegion_Destination(box);
}
MKSRenderBox SourceOf(const MKSRenderCopyBox& box) { return SVGA3dCopyRegion_Source(box); }

// The program must be in use already, because the size goes to it as a uniform.
void BindSecond(const GLBasicSurface& surface) {
    _vmglActiveTexture(GL_TEXTURE1);
    _vmglBindTexture(GL_TEXTURE_2D, surface.texture);
    // Unit 0 has to be the active one again: Draw binds the source to whichever unit is active,
    // and would otherwise replace the texture that was just bound here.
    _vmglActiveTexture(GL_TEXTURE0);
    GLBasicSetUniform(GLBasicUniform::SecondSize, static_cast<float>(surface.width),
                      static_cast<float>(surface.height));
}

// With the program in use.
void Draw(const GLBasicSurface& src, const GLBasicSurface& dst, const MKSRenderBox& srcBox,
          const MKSRenderBox& dstBox) {
    // One incomplete surface is enough to skip the draw; the target then keeps what it had.
    if (src.isComplete && dst.isComplete) {
        _vmglBindFramebuffer(GL_FRAMEBUFFER, dst.framebuffer);
        _vmglBindTexture(GL_TEXTURE_2D, src.texture);
        GLBasicDrawQuad(ToRect(srcBox, src), ToRect(dstBox, dst));
    }
}

void DrawSmoothly(const GLBasicSurface& src, const GLBasicSurface& dst, const MKSRenderBox& srcBox,
                  const MKSRenderBox& dstBox) {
    // The filter is a property of the texture and not of the draw. It is therefore set before and
    // put back after, or a later stretch that asks for the nearest texel would come out blurred.
    const auto setFilter = [&](GLint filter) {
        _vmglBindTexture(GL_TEXTURE_2D, src.texture);
        _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
        _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
    };
    setFilter(GL_LINEAR);
    Draw(src, dst, srcBox, dstBox);
    setFilter(GL_NEAREST);
}

// GL's own copy, channel by channel.
void Move(const GLBasicSurface& src, const GLBasicSurface& dst, const MKSRenderBox& srcBox,
          const MKSRenderBox& dstBox, GLenum filter) {
    // GL's blit takes two edges instead of a start and a size: x 10 with a width of 20 is passed
    // as 10 and 30, the second edge being outside the box. Boxes of different sizes make GL
    // stretch.
    const auto end = [](uint32_t start, uint32_t length) {
        return static_cast<GLint>(start + length);
    };
    if (src.isComplete && dst.isComplete) {
        // The two targets are bound apart here. Binding GL_FRAMEBUFFER, as Draw and the fill do,
        // sets both again, so neither has to be put back.
        _vmglBindFramebuffer(GL_READ_FRAMEBUFFER, src.framebuffer);
        _vmglBindFramebuffer(GL_DRAW_FRAMEBUFFER, dst.framebuffer);
        _vmglBlitFramebuffer(end(srcBox.x, 0), end(srcBox.y, 0), end(srcBox.x, srcBox.width),
                             end(srcBox.y, srcBox.height), end(dstBox.x, 0), end(dstBox.y, 0),
                             end(dstBox.x, dstBox.width), end(dstBox.y, dstBox.height),
                             GL_COLOR_BUFFER_BIT, filter);
    }
}

// Goes through the renderer's own table of operations. The source stays mapped until the write is
// done, since the write reads from that mapping.
void CopyThroughMemory(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderCopyBox& box) {
    MKSRenderImageMap map;
    mksRenderOpsGLBasic.MapImage(src, MKS_MAP_READ, &map);
    MKSRenderOps_WriteSurfaceBox(mksRenderOpsGLBasic, map, dst, 0, box);
    mksRenderOpsGLBasic.UnmapImage(&map);
}

// The program that makes 32-bit pixels of that surface's, with all that it needs.
bool UseConversion(const GLBasicSurface& src, const GLBasicSurface& dst) {
    // The program is chosen and put in use first, and then gets all the uniforms that any of the
    // conversions reads, whether it has them or not. When this returns false, no uniform has been
    // set and the caller must not draw.
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(src.format);
    GLBasicProgram program = NeedsAlpha(src, dst) ? GLBasicProgram::BlitXRGB : GLBasicProgram::Blit;
    if (IsVideo(src)) {
        program =
            HasFlag(src, SVGA3D_FMT_PLANAR) ? GLBasicProgram::YV12Blit : GLBasicProgram::YUVBlit;
    } else if (SVGA3dFormat_Is16Bit(src.format)) {
        // Widen repeats a channel's first bits after its last, as the processor does. A five-bit
        // 19 is 10011: 19 * 256 / 32 is 152, and 19 * 256 / 1024 rounds down to 4, which makes
        // 156, or 10011100.
        program = GLBasicProgram::Widen;
    }
    if (!GLBasicUseProgram(program)) {
        return false;
    }
    GLBasicSetUniform(GLBasicUniform::SourceSize, static_cast<float>(src.width),
                      static_cast<float>(src.height));
    // In rows of the picture, from which YV12Blit finds the chroma. For 480 rows, V begins in row
    // 480 of the texture and U in row 600, as each texture row holds two rows of chroma.
    GLBasicSetUniform(GLBasicUniform::ImageHeight, static_cast<float>(src.extent.height));
    GLBasicSetUniform(GLBasicUniform::IsUYVY, src.format == SVGA3D_UYVY ? 1 : 0);
    // These are the source's levels, 31, 63 and 31 for a 5-6-5 format, because the program has to
    // recover the whole numbers that GL turned into fractions.
    GLBasicSetUniform(GLBasicUniform::Levels, LevelsOf(info, SVGA3D_RED),
                      LevelsOf(info, SVGA3D_GREEN), LevelsOf(info, SVGA3D_BLUE));
    return true;
}

}  // namespace

// ---- Filling ----------------------------------------------------------------------------------

void GLBasicColorFill(const MKSRenderImageId& dst, uint32_t color, const MKSRenderRect& rect) {
    const GLBasicSurface& surface = Get(dst);
    const std::array<float, 4> value = ToColor(surface.format, color);
    if (!surface.isComplete) {
        return;
    }
    _vmglBindFramebuffer(GL_FRAMEBUFFER, surface.framebuffer);
    // Draws a rectangle of one colour in place of a clear.
    if (glBasic.drawsClears) {
        static bool isLogged = false;
        // The exchange returns the old value, so the message is logged at the first such fill and
        // not again.
        if (!std::exchange(isLogged, true)) {
            Log("GLBasic: Use draw for clearing framebuffer\n");
        }
        if (GLBasicUseProgram(GLBasicProgram::Clear)) {
            GLBasicSetUniform(GLBasicUniform::Color, value[0], value[1], value[2], value[3]);
            const GLBasicRect target =
                ToRect({rect.x, rect.y, 0, rect.width, rect.height, 1}, surface);
            // Clear reads no texture, so the source rectangle has no effect, and the target serves
            // for both.
            GLBasicDrawQuad(target, target);
        }
        return;
    }
    _vmglClearColor(value[0], value[1], value[2], value[3]);
    // A clear ignores the viewport but heeds the scissor, which is what limits it to the
    // rectangle. Left on, the scissor would also cut off later draws and blits.
    _vmglEnable(GL_SCISSOR_TEST);
    _vmglScissor(static_cast<GLint>(rect.x), static_cast<GLint>(rect.y),
                 static_cast<GLsizei>(rect.width), static_cast<GLsizei>(rect.height));
    _vmglClear(GL_COLOR_BUFFER_BIT);
    _vmglDisable(GL_SCISSOR_TEST);
}

// Fills by the size of the texture, so that the chroma rows of a planar image are covered too.
void GLBasicClearSurface(uint32_t sid) {
    const GLBasicSurface& surface = glBasic.surfaces[sid];
    GLBasicColorFill(
        {sid, 0, 0}, 0,
        {0, 0, static_cast<uint32_t>(surface.width), static_cast<uint32_t>(surface.height)});
}

// ---- Copying ----------------------------------------------------------------------------------

void GLBasicSurfaceCopy(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                        const MKSRenderCopyBox& box) {
    const GLBasicSurface& from = Get(src);
    const GLBasicSurface& to = Get(dst);
    // This test comes first because the boxes may overlap: GL leaves the result undefined when a
    // blit overlaps itself, and also when a draw samples the texture it draws to.
    if (src.surfaceId == dst.surfaceId) {
        MKSRenderOps_CopyWithinSurface(mksRenderOpsGLBasic, dst, box);
    } else if ((from.format == to.format && !IsVideo(from)) ||
               (IsTrueColor(from) && IsTrueColor(to) && !NeedsAlpha(from, to))) {
        // Both boxes have the size of the copy, so the nearest texel is the exact one. A 32-bit
        // source without alpha doesn't come here when the target has alpha, since its unused byte
        // would arrive as transparency.
        Move(from, to, SourceOf(box), DestinationOf(box), GL_NEAREST);
    } else if (!IsTrueColor(to) || SVGA3dFormat_GetRasterDepth(from.format) == 8) {
        // Takes targets that aren't 32-bit colour, video among them, and sources of 8 bits. Two
        // surfaces of the same video format end up here as well, as they were kept from the move
        // above.
        CopyThroughMemory(src, dst, box);
    } else if (UseConversion(from, to)) {
        // What is left has a 32-bit target: video, 16-bit sources, and 32-bit ones that need an
        // opaque alpha.
        Draw(from, to, SourceOf(box), DestinationOf(box));
    }
}

void GLBasicStretchBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox, uint32_t filter) {
    // A filter of 0 takes the nearest texel, and any other value blends. Unlike
    // GLBasicSurfaceCopy, this neither decodes video nor widens 16-bit colours itself: the texels
    // are used as GL reads them.
    const GLBasicSurface& from = Get(src);
    const GLBasicSurface& to = Get(dst);
    if (!NeedsAlpha(from, to)) {
        Move(from, to, srcBox, dstBox, filter != 0 ? GL_LINEAR : GL_NEAREST);
    } else if (GLBasicUseProgram(GLBasicProgram::BlitXRGB)) {
        (filter != 0 ? DrawSmoothly : Draw)(from, to, srcBox, dstBox);
    }
}

void GLBasicWindowScaleBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst,
                           const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                           const miBox& clip) {
    const GLBasicSurface& from = Get(src);
    const GLBasicSurface& to = Get(dst);
    // Leaves before the scissor is switched on, so there is nothing to undo.
    if (Rect_IsEmpty(clip)) {
        return;
    }
    // Stays on through either path below, as GL applies it to blits as well as to draws. Nothing
    // called in between may switch it off, which GLBasicColorFill would do.
    _vmglEnable(GL_SCISSOR_TEST);
    _vmglScissor(clip.x1, clip.y1, Rect_Width(clip), Rect_Height(clip));
    // Both directions must shrink. If only one does, or the program is missing, the smooth stretch
    // is used instead.
    const bool shrinks = srcBox.width > dstBox.width && srcBox.height > dstBox.height;
    if (shrinks && GLBasicUseProgram(GLBasicProgram::WindowScale)) {
        // The span of source that one target pixel covers, as a fraction of the texture. From 1600
        // texels to 800 pixels it is 2 texels, and in a texture 1600 wide 2 / 1600, over which the
        // program spreads its eight samples.
        GLBasicSetUniform(GLBasicUniform::FilterSize,
                          static_cast<float>(srcBox.width) / static_cast<float>(dstBox.width) /
                              static_cast<float>(from.width),
                          static_cast<float>(srcBox.height) / static_cast<float>(dstBox.height) /
                              static_cast<float>(from.height));
        Draw(from, to, srcBox, dstBox);
    } else {
        GLBasicStretchBlt(src, dst, srcBox, dstBox, 1);
    }
    _vmglDisable(GL_SCISSOR_TEST);
}

void GLBasicPaletteBlit(const MKSRenderImageId& src, const MKSRenderImageId& palette,
                        const MKSRenderImageId& dst, const MKSRenderCopyRect& rect) {
    // Here a missing program doesn't lose the picture: the generic operation does the lookup
    // instead.
    if (!GLBasicUseProgram(GLBasicProgram::PaletteBlit)) {
        MKSRenderOps_PaletteBlit(mksRenderOpsGLBasic, src, palette, dst, rect);
        return;
    }
    BindSecond(Get(palette));
    Draw(Get(src), Get(dst), {rect.srcX, rect.srcY, 0, rect.width, rect.height, 1},
         {rect.x, rect.y, 0, rect.width, rect.height, 1});
}

// Keeps the target where the key image differs from the key, and elsewhere writes the source. The
// key image and the target are addressed with the same box, whose corner must not be negative, as
// it is cast to unsigned.
void GLBasicApplyColorKey(const MKSRenderImageId& dst, const MKSRenderImageId& keyImage,
                          const MKSRenderImageId& src, uint32_t key, const miPoint& srcPoint,
                          const miBox& rect) {
    const GLBasicSurface& keys = Get(keyImage);
    if (Rect_IsEmpty(rect) || !GLBasicUseProgram(GLBasicProgram::ColorKey)) {
        return;
    }
    // Less than a step of the finest channel; a driver may keep 16 bits in more than that, and then
    // its values are a little beside ours.
    const bool is16Bit = SVGA3dFormat_Is16Bit(keys.format);
    // The program adds up the differences of the three channels and discards at the tolerance or
    // above. With 8 bits, one step in one channel is 1/255, twice the tolerance, and so no match.
    GLBasicSetUniform(GLBasicUniform::Tolerance, 0.5F / (is16Bit ? 63 : 255));
    const std::array<float, 4> color = ToColor(keys.format, key);
    // Alpha is left out, so the top byte of a 32-bit key has no influence on the match.
    GLBasicSetUniform(GLBasicUniform::Color, color[0], color[1], color[2]);
    GLBasicSetUniform(GLBasicUniform::SourceSize, static_cast<float>(keys.width),
                      static_cast<float>(keys.height));
    // Subtracted from a place in the key image, this gives the place in the source. With x1 at 100
    // and srcPoint.x at 10 it is 90, so pixel 100 reads texel 10. It may well be negative.
    GLBasicSetUniform(GLBasicUniform::OverlayStart, static_cast<float>(rect.x1 - srcPoint.x),
                      static_cast<float>(rect.y1 - srcPoint.y));
    BindSecond(Get(src));
    const MKSRenderBox box = {
        static_cast<uint32_t>(rect.x1),          static_cast<uint32_t>(rect.y1),           0,
        static_cast<uint32_t>(Rect_Width(rect)), static_cast<uint32_t>(Rect_Height(rect)), 1};
    Draw(keys, Get(dst), box, box);
}

// ---- Combining --------------------------------------------------------------------------------

void GLBasicBitBlt(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint16_t op,
                   const MKSRenderCopyBox& box) {
    if (!GLBasicUseProgram(GLBasicProgram::Blit)) {
        return;
    }
    // Any other operation is logged, at a limited rate, and leaves the target as it was.
    if (op != MKS_BITBLT_AND && op != MKS_BITBLT_XOR) {
        static uint32_t counter = 0;
        LogThrottled(&counter, "GLBasic: %s: Unsupported BitBlt OP = %d\n", "GLBasicBasicBitBlt",
                     op);
        return;
    }
    // GL combines the drawn value with the stored one bit by bit: 0xF0 drawn on 0x3C leaves 0x30
    // with AND, and 0xCC with XOR. The plain Blit program is used so that the source's bits get
    // there unchanged.
    _vmglEnable(GL_COLOR_LOGIC_OP);
    _vmglLogicOp(op == MKS_BITBLT_AND ? GL_AND : GL_XOR);
    Draw(Get(src), Get(dst), SourceOf(box), DestinationOf(box));
    _vmglDisable(GL_COLOR_LOGIC_OP);
}

void GLBasicAlphaBlend(const MKSRenderImageId& src, const MKSRenderImageId& dst, uint32_t flags,
                       const MKSRenderBox& srcBox, const MKSRenderBox& dstBox) {
    constexpr uint32_t kOwnAlpha = 1;  // the source's colours are multiplied with it already
    if (!GLBasicUseProgram(GLBasicProgram::Blit)) {
        return;
    }
    // Without this flag there is no blending, and the source simply replaces the target.
    if (flags & kOwnAlpha) {
        _vmglEnable(GL_BLEND);
        // The source is added as it is, and only the target is scaled. A premultiplied 0.5 with an
        // alpha of 0.5, over 0.4, gives 0.5 + 0.4 * 0.5 = 0.7.
        _vmglBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    }
    Draw(Get(src), Get(dst), srcBox, dstBox);
    // Does no harm when blending was never switched on.
    _vmglDisable(GL_BLEND);
}
