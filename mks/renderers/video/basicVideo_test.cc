// Video on the renderers without 3D: decoded by the test drivers, and drawn scaled.
#include "mks/renderers/video/basicVideo.h"

#include <gtest/gtest.h>

#include <stdlib.h>

#include <cstring>
#include <optional>
#include <vector>

#include "lib/svga/svga3dBlt.h"
#include "mks/lib/vmva/h264Context.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/glBasic/glBasicVideo.h"
#include "mks/renderers/video/testing/fakeInterop.h"
#include "mks/renderers/video/testing/fakeXvba.h"
#include "mks/renderers/video/testing/h264Stream.h"
#include "mks/renderers/video/testing/videoStream.h"

namespace {

constexpr uint32_t kH264Profile = 2;

// How pictures reach the renderer's surfaces.
enum class Way { VAAPI, VAAPIByGLX, VDPAU, VDPAUByGL };

struct Case {
    const char* name;
    const MKSRenderOpsTable* ops;
    Way way;
};

class BasicVideoTest : public testing::TestWithParam<Case> {};
// Each renderer is run with the ways that it has. The names become part of the test's name, so a
// failure tells which combination it was.
INSTANTIATE_TEST_SUITE_P(
    , BasicVideoTest,
    testing::Values(Case{"GLBasicByVAAPI", &mksRenderOpsGLBasic, Way::VAAPI},
                    Case{"GLBasicByGLX", &mksRenderOpsGLBasic, Way::VAAPIByGLX},
                    Case{"GLBasicByVDPAU", &mksRenderOpsGLBasic, Way::VDPAU},
                    Case{"GLBasicByInterop", &mksRenderOpsGLBasic, Way::VDPAUByGL},
                    Case{"VABasicByVAAPI", &MKSRenderOpsVABasic, Way::VAAPI},
                    Case{"VABasicByVDPAU", &MKSRenderOpsVABasic, Way::VDPAU}),
    [](const auto& info) { return info.param.name; });

// The surface starts out in opaque green, so that pixels which nothing has drawn don't pass for a
// decoded picture.
uint32_t Define(uint32_t width, uint32_t height) {
    const uint32_t sid = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_X8R8G8B8, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_GUEST});
    mksRenderOps.active.FillRect({sid, 0, 0}, 0xFF00FF00, {0, 0, width, height});
    return sid;
}

// Rows are packed without padding, so the pixel at x, y is found at y * width + x.
std::vector<uint32_t> Read(uint32_t sid) {
    const Svga3dExtent extent = MKSRenderOps_GetSurface(sid)->extent;
    std::vector<uint32_t> pixels(extent.width * extent.height);
    MKSRenderOps_ReadSurfaceToBuffer({sid, 0, 0}, pixels.data(), extent.width * 4);
    return pixels;
}

// A frame of the stream as this program shows it.
std::vector<uint32_t> Convert(const H264Stream& stream, size_t frame) {
    // A copy, because the view below wants a pointer to data that isn't const.
    std::vector<uint8_t> nv12 = stream.frames[frame];
    std::vector<uint32_t> pixels(stream.width * stream.height);
    const Svga3dExtent extent = {stream.width, stream.height, 1};
    // NV12 has one byte per pixel in its first plane, so its pitch is the width, against width * 4
    // for the 32-bit pixels.
    const Svga3dImageView from = {SVGA3D_NV12, extent, stream.width, 0, nv12.data()};
    const Svga3dImageView to = {SVGA3D_X8R8G8B8, extent, stream.width * 4, 0,
                                reinterpret_cast<uint8_t*>(pixels.data())};
    SVGA3dBlt_ConvertImage(from, to, {0, 0, 0, stream.width, stream.height, 1, 0, 0, 0});
    return pixels;
}

// Compares the three low bytes of each pixel and leaves out the top one, which X8R8G8B8 doesn't
// use. For 0xFF102030 and 0x00102433 the differences are 3, 4 and 0, so the result is 4. `b` must
// be at least as long as `a`.
int GetGreatestDifference(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) {
    int greatest = 0;
    for (size_t i = 0; i < a.size(); i++) {
        for (int shift = 0; shift < 24; shift += 8) {
            greatest = std::max(greatest, std::abs(static_cast<int>(a[i] >> shift & 0xFF) -
                                                   static_cast<int>(b[i] >> shift & 0xFF)));
        }
    }
    return greatest;
}

TEST_P(BasicVideoTest, ShowsWhatWasDecoded) {
    if (!H264Stream_UseTestDrivers()) {
        GTEST_SKIP() << "only root's libraries are loaded";
    }
    const Way way = GetParam().way;
    if (way == Way::VDPAU || way == Way::VDPAUByGL) {
        // No VA-API driver has this name, so that back-end fails to start and the next one, VDPAU,
        // is taken. It has to be set before the renderer starts, which is when the choice is made.
        setenv("LIBVA_DRIVER_NAME", "none", 1);
    }
    GLTest renderer({.name = "GLX", .egl = false, .video = true, .ops = GetParam().ops});
    if (!renderer.Starts()) {
        GTEST_SKIP() << "there is no Xvfb or no GLX here";
    }
    const H264Stream stream({.options = "weightp=0:ref=2:bframes=0", .count = 4});
    if (stream.pictures.empty()) {
        GTEST_SKIP() << "there is no ffmpeg with x264 here";
    }
    // Can only turn the extension off: it stays present for the GLX case if the server has it, and
    // is hidden from the others.
    vmGLX_EXT_texture_from_pixmap.present &= way == Way::VAAPIByGLX;
    if (way == Way::VAAPIByGLX) {
        setenv("QEV_VIDEO_NO_IMAGES", "1", 1);
    } else {
        // The environment outlasts a test, so a value set by the GLX case has to be removed for
        // those after it.
        unsetenv("QEV_VIDEO_NO_IMAGES");
    }
    std::optional<FakeInterop> interop;
    if (way == Way::VDPAUByGL) {
        // Video has already started with the renderer. It is stopped and started again around the
        // fake, so that the new start finds the fake in place, with the stream's size set.
        GLBasicVideo_Stop();
        interop.emplace();
        interop->width = stream.width;
        interop->height = stream.height;
        GLBasicVideo_Start();
    }
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t width = stream.width, height = stream.height;
    const uint32_t decoder = ops.CreateVideoDecoder(kH264Profile, width, height, SVGA3D_NV12, 5);
    const uint32_t processor = ops.CreateVideoProcessor(0, 0, 2, SVGA3D_A8R8G8B8);
    VMVAH264DecodeContext* const context = VMVAH264Decode_CreateContext(decoder);
    const uint32_t source = Define(width, height);
    const uint32_t screen = Define(width, height);
    // The parser numbers pictures by the image that they are for.
    std::vector<MKSRenderImageId> images = {{source, 0, 0}};
    // Captures `images` by reference, so changing the face below selects another picture for the
    // next call.
    const auto process = [&](const MKSRenderRect& src, const MKSRenderRect& dst) {
        const std::vector<MKSRenderVideoStream> streams = {VideoStream_Make(src, dst)};
        return ops.VideoProcessorBlt(processor, {screen, 0, 0}, streams, images);
    };
    const MKSRenderRect all = {0, 0, width, height};
    for (uint32_t i = 0; i < stream.pictures.size(); i++) {
        // Each picture goes to a face of its own in the one source surface, and the slice passed
        // to the decoder is the same number. Earlier pictures thus remain available as references
        // for later ones.
        images[0].face = i;
        ASSERT_TRUE(
            VMVAH264Decode_DecodeBuffer(context, {.sid = source, .slice = i}, stream.pictures[i]));
        ASSERT_TRUE(process(all, all));
        // Driver and program convert the colours with different rounding, so each channel may be
        // off by up to 4.
        EXPECT_LE(GetGreatestDifference(Read(screen), Convert(stream, i)), 4) << "picture " << i;
    }
    // Cut off at the border, and then nothing that isn't inside the picture.
    const std::vector<uint32_t> before = Read(screen);
    // The target begins 8 pixels before the right and the bottom border, so only 8 x 8 of the 16 x
    // 16 pixels are visible. The rows above height - 8 must be unchanged.
    process({0, 0, 16, 16}, {width - 8, height - 8, 16, 16});
    const std::vector<uint32_t> after = Read(screen);
    EXPECT_TRUE(std::equal(after.begin(), after.begin() + width * (height - 8), before.begin()));
    std::vector<uint32_t> corner, shown;
    for (uint32_t i = 0; i < 8 * 8; i++) {
        const uint32_t x = i % 8, y = i / 8;
        // The screen still showed the last picture in full size, so its top left 8 x 8 pixels are
        // what the bottom right corner must show now.
        corner.push_back(before[y * width + x]);
        shown.push_back(after[(height - 8 + y) * width + width - 8 + x]);
    }
    EXPECT_LE(GetGreatestDifference(shown, corner), 4);  // not squeezed into what is visible
    // This source rectangle begins just right of the picture, so the item is dropped and the
    // screen stays as it was.
    process({width, 0, 16, 16}, {0, 0, 16, 16});
    EXPECT_TRUE(Read(screen) == after);
    // The X server may go at any moment.
    renderer.KillServer();
    // The result isn't checked: whether anything can still be drawn is left open, but the call has
    // to return. What is on the screen afterwards is the reference for the next step.
    process(all, all);
    const std::vector<uint32_t> last = Read(screen);
    // A picture goes with its surface.
    MKSRenderOps_DestroySurface(source);
    process(all, all);
    EXPECT_TRUE(Read(screen) == last);
    // The context was created for the decoder, so it goes before it.
    VMVAH264Decode_DestroyContext(context);
    ops.DestroyVideoProcessor(processor);
    ops.DestroyVideoDecoder(decoder);
    if (interop) {
        // Shows that pictures really took the way through the interop and didn't get there by
        // memory alone. Video is stopped while the fake still exists, since the fake is destroyed
        // before the renderer.
        EXPECT_GT(interop->numMapped, 0);
        GLBasicVideo_Stop();
    }
}

// The driver copies into the texture itself. A picture can't be shown any more once its decoder has
// taken it back.
TEST(BasicVideoXvBATest, CopiesWhatTheDecoderHas) {
    if (!H264Stream_UseTestDrivers()) {
        GTEST_SKIP() << "only root's libraries are loaded";
    }
    setenv("LIBVA_DRIVER_NAME", "none", 1);
    // Declared before the renderer, so it is there when video starts and is destroyed only after
    // the renderer.
    FakeXvba fake;
    GLTest renderer({.name = "GLX", .egl = false, .video = true, .ops = &mksRenderOpsGLBasic});
    if (!renderer.Starts()) {
        GTEST_SKIP() << "there is no Xvfb or no GLX here";
    }
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t decoder = ops.CreateVideoDecoder(kH264Profile, 64, 64, SVGA3D_NV12, 2);
    const uint32_t processor = ops.CreateVideoProcessor(0, 0, 2, SVGA3D_A8R8G8B8);
    const uint32_t source = Define(64, 64), screen = Define(64, 64);
    // The sizes count macroblocks of 16 pixels, less one: (3 + 1) * 16 = 64, as the decoder was
    // created with.
    const DXVA_PicParams_H264 picture = {.wFrameWidthInMbsMinus1 = 3, .wFrameHeightInMbsMinus1 = 3};
    const DXVA_Qmatrix_H264 matrices = {};
    // The slice spans all 40 bytes of the bitstream below.
    const DXVA_Slice_H264_Long slice = {.SliceBytesInBuffer = 40};
    const std::vector<uint8_t> bitstream(40);
    const std::vector<MKSRenderVideoData> buffers = {
        {VIDEO_BUFFER_PICTURE, &picture, sizeof picture, 0},
        {VIDEO_BUFFER_MATRICES, &matrices, sizeof matrices, 0},
        {VIDEO_BUFFER_BITSTREAM, bitstream.data(), static_cast<uint32_t>(bitstream.size()), 0},
        {VIDEO_BUFFER_SLICES, &slice, sizeof slice, 0}};
    const MKSRenderRect all = {0, 0, 64, 64};
    const std::vector<MKSRenderVideoStream> streams = {VideoStream_Make(all, all)};
    const std::vector<MKSRenderImageId> images = {{source, 0, 0}};
    // Returns the number of copies since the fake was made, not those of this call alone, so an
    // unchanged number means that nothing was copied.
    const auto process = [&] {
        ops.VideoProcessorBlt(processor, {screen, 0, 0}, streams, images);
        return fake.numCopied;
    };
    // Nothing has been decoded for the source yet, so the item is skipped.
    EXPECT_EQ(process(), 0u);
    EXPECT_TRUE(ops.VideoDecoderQuery(decoder, {source, 0, 0}, buffers, MKS_VIDEO_LONG_SLICES));
    EXPECT_EQ(process(), 1u);
    ops.DestroyVideoDecoder(decoder);
    // The source surface still exists, but its picture went with the decoder, so the count stays
    // at 1.
    EXPECT_EQ(process(), 1u);
    // The decoder must have given back all of its surfaces, too, even though the processor that
    // drew from them is still there.
    EXPECT_EQ(fake.numSurfaces, 0);
    ops.DestroyVideoProcessor(processor);
}

}  // namespace
