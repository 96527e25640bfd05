/*
 * Sends an encoded H.264 stream through the guest's video operations and compares what arrives in
 * the surfaces with the stream's frames. The stream is first parsed with a capturing function in
 * the decoder's place, which gives the parameters, matrices, bitstream and slices of each picture.
 * GuestBuffers packs these into one surface and lists where the parts lie, ready for
 * VideoDecodeFrame. The tests of VDPAU and XvBA stop video, set up a fake and start again, because
 * a back-end is chosen only at start.
 */
#include "mks/renderers/gl/video/glVideo.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <map>
#include <utility>
#include <vector>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/vmva/h264Context.h"
#include "mks/renderers/gl/surfaces/glSurfaceCopy.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/video/testing/fakeInterop.h"
#include "mks/renderers/video/testing/fakeXvba.h"
#include "mks/renderers/video/testing/h264Stream.h"
#include "mks/renderers/video/testing/videoStream.h"

namespace {

constexpr uint32_t kH264Profile = 2;

// What a guest would hand over of a picture.
struct GuestPicture {
    DXVA_PicParams_H264 params;
    DXVA_Qmatrix_H264 matrices;
    std::vector<uint8_t> bitstream;
    std::vector<DXVA_Slice_H264_Long> slices;
};
// Capture has no argument for a context, so the picture to fill is handed over here. It points
// into a growing vector and holds only until the next picture is added.
GuestPicture* guestPicture;

// Takes the place of a decoder while the guest's buffers are made of a stream.
bool Capture(uint32_t, const MKSRenderImageId&, std::span<const MKSRenderVideoData> data,
             uint32_t) {
    // The buffers are taken by position: parameters, matrices, bitstream, slices.
    memcpy(&guestPicture->params, data[0].data, sizeof guestPicture->params);
    memcpy(&guestPicture->matrices, data[1].data, sizeof guestPicture->matrices);
    // Guests keep the parameter sets for themselves.
    guestPicture->bitstream.resize(data[2].size);
    // The output keeps the size of the input, so whatever the filter doesn't write stays zero.
    VMVAH264_FilterNALUnits({static_cast<const uint8_t*>(data[2].data), data[2].size},
                            H264_SLICE_UNITS, guestPicture->bitstream.data());
    guestPicture->slices.resize(data[3].size / sizeof(DXVA_Slice_H264_Long));
    memcpy(guestPicture->slices.data(), data[3].data, data[3].size);
    return true;
}

// Swaps the decode operation for Capture while the stream is parsed, and puts it back before
// returning, since the tests then decode through the same table.
std::vector<GuestPicture> MakeGuestPictures(const H264Stream& stream) {
    std::vector<GuestPicture> pictures;
    const auto decode = mksRenderOps.active.VideoDecoderQuery;
    mksRenderOps.active.VideoDecoderQuery = Capture;
    VMVAH264DecodeContext* const context = VMVAH264Decode_CreateContext(0);
    for (const std::vector<uint8_t>& data : stream.pictures) {
        // Read before the picture is added, so the first gets slice 0 and each has an image of its
        // own.
        const auto slice = static_cast<uint32_t>(pictures.size());
        guestPicture = &pictures.emplace_back();
        EXPECT_TRUE(VMVAH264Decode_DecodeBuffer(context, {.sid = 0, .slice = slice}, data));
    }
    VMVAH264Decode_DestroyContext(context);
    mksRenderOps.active.VideoDecoderQuery = decode;
    return pictures;
}

// All buffers of a picture in one surface.
class GuestBuffers {
  public:
    // The parts are appended first and the surface is made last, because its size is their sum.
    // Only then is its id known and filled into the list.
    explicit GuestBuffers(const GuestPicture& picture, bool hasLongSlices) {
        Add(VIDEO_BUFFER_PICTURE, &picture.params, sizeof picture.params);
        Add(VIDEO_BUFFER_MATRICES, &picture.matrices, sizeof picture.matrices);
        Add(VIDEO_BUFFER_BITSTREAM, picture.bitstream.data(), picture.bitstream.size());
        if (hasLongSlices) {
            Add(VIDEO_BUFFER_SLICES, picture.slices.data(),
                picture.slices.size() * sizeof picture.slices[0]);
        } else {
            // The short form tells only where a slice is and how long. The decoder has to read the
            // rest from the slice's own header, so this takes another path than the long form.
            std::vector<DXVA_Slice_H264_Short> slices;
            for (const DXVA_Slice_H264_Long& slice : picture.slices) {
                slices.push_back({slice.BSNALunitDataLocation, slice.SliceBytesInBuffer, 0});
            }
            Add(VIDEO_BUFFER_SLICES, slices.data(), slices.size() * sizeof slices[0]);
        }
        sid_ = MKSRenderOps_DefineSurface({.format = SVGA3D_BUFFER,
                                           .extent = {static_cast<uint32_t>(data_.size()), 1, 1},
                                           .usageClass = MKS_SURFACE_GUEST,
                                           .usageKind = MKS_USAGE_BUFFER});
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({sid_, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
        memcpy(map.data, data_.data(), data_.size());
        mksRenderOps.active.UnmapImage(&map);
        for (MKSRenderVideoBuffer& buffer : list_) {
            buffer.surface = sid_;
        }
    }
    ~GuestBuffers() { MKSRenderOps_DestroySurface(sid_); }
    // A copy would destroy the same surface a second time.
    GuestBuffers(const GuestBuffers&) = delete;
    GuestBuffers& operator=(const GuestBuffers&) = delete;

    // The span points into this object. A temporary in the argument of a call is fine, as it lives
    // until the call has returned.
    std::span<const MKSRenderVideoBuffer> Get() const { return list_; }

  private:
    void Add(uint32_t type, const void* data, size_t size) {
        const auto* const bytes = static_cast<const uint8_t*>(data);
        // The offset is the size so far: the first part starts at 0, the second right behind it.
        list_.push_back(
            {type, 0, static_cast<uint32_t>(data_.size()), static_cast<uint32_t>(size)});
        data_.insert(data_.end(), bytes, bytes + size);
    }

    std::vector<uint8_t> data_;
    std::vector<MKSRenderVideoBuffer> list_;
    uint32_t sid_;
};

uint32_t DefineTexture(uint32_t format, const H264Stream& stream, uint32_t arraySize) {
    return MKSRenderOps_DefineSurface({.format = format,
                                       .extent = {stream.width, stream.height, 1},
                                       .arraySize = arraySize,
                                       .usageClass = MKS_SURFACE_GUEST,
                                       .miscFlags = MKS_MISC_VIDEO_DECODE});
}

// NV12 has a byte of brightness per pixel and half as many bytes of colour, so 64x32 pixels take
// 2048 + 1024 = 3072 bytes. They are read as one run without gaps between rows. Mapping for
// reading is also what brings a picture out of the decoder's surface.
std::vector<uint8_t> ReadNV12(const MKSRenderImageId& image, const H264Stream& stream) {
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage(image, MKS_MAP_READ, &map);
    std::vector<uint8_t> pixels(map.data, map.data + stream.width * stream.height * 3 / 2);
    mksRenderOps.active.UnmapImage(&map);
    return pixels;
}

class GLVideoTest : public testing::Test {
  protected:
    void SetUp() override {
        // The test drivers are asked for before GL starts and before any video library is loaded.
        if (!H264Stream_UseTestDrivers()) {
            GTEST_SKIP() << "only root's libraries are loaded";
        }
        gl_ = std::make_unique<GLTest>(GLTestHost{.name = "GLX", .egl = false});
        if (!gl_->Starts()) {
            GTEST_SKIP() << "there is no GLX here";
        }
        // Without B-frames the order of decoding is that of display, so picture i can be compared
        // with frame i. Up to three references make the decoder keep older pictures.
        stream_ = std::make_unique<H264Stream>(
            H264StreamOptions{.options = "weightp=0:ref=3:bframes=0", .count = 8});
        if (stream_->pictures.empty()) {
            GTEST_SKIP() << "there is no ffmpeg with x264 here";
        }
        // The test starts GL with the settings' defaults, in which there is no video.
        mks.config.enableHardwareVideo = true;
        mks.config.vmvaEnableParserContext = true;
        // Both calls look at enableHardwareVideo; with it unset, no library would be loaded and no
        // back-end chosen.
        GLVideo_LoadLibraries();
        GLVideo_Start();
        if (!GLVideo_IsSupported()) {
            GTEST_SKIP() << "there is no libva here";
        }
    }

    // Pointers, so that SetUp can skip before GL is started or the stream is encoded.
    std::unique_ptr<GLTest> gl_;
    std::unique_ptr<H264Stream> stream_;
};

// GL_INTEL_texture_from_handle, which no software GL has: here a handle is an address.
uint32_t numShared = 0;
void ShareMemory(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLsizei height,
                 uintptr_t handle, GLenum format, GLenum type) {
    numShared++;
    // The unpack state is global and may be left over from another upload. With GL's default
    // alignment of 4, rows of 30 bytes would be read as if they were 32 apart.
    _vmglPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    _vmglPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    _vmglTexImage2D(target, level, internalFormat, width, height, 0, format, type,
                    reinterpret_cast<const void*>(handle));
}

TEST_F(GLVideoTest, DecodesIntoTextures) {
    const auto& ops = mksRenderOps.active;
    EXPECT_TRUE(ops.QueryFeature(MKS_FEATURE_VIDEO));
    const std::vector<GuestPicture> pictures = MakeGuestPictures(*stream_);
    const uint32_t count = static_cast<uint32_t>(pictures.size());
    // Stands in for the driver's function; whether it is used depends on the flag set in each
    // round.
    _vmglTextureFromHandleINTEL = ShareMemory;
    for (const bool hasLongSlices : {true, false}) {
        SCOPED_TRACE(hasLongSlices);
        // Each round covers two things at once: long slices with shared handles, then short slices
        // without them.
        vmGL_INTEL_texture_from_handle.present = hasLongSlices;
        // With fewer targets than pictures, so that some are used again.
        const uint32_t decoder =
            ops.CreateVideoDecoder(kH264Profile, stream_->width, stream_->height, SVGA3D_NV12, 5);
        const uint32_t sid = DefineTexture(SVGA3D_NV12, *stream_, count);
        for (uint32_t i = 0; i < count; i++) {
            const GuestBuffers buffers(pictures[i], hasLongSlices);
            // The guest numbers a picture by the image that it is in.
            const MKSRenderImageId target = {sid, pictures[i].params.CurrPic, 0};
            EXPECT_TRUE(ops.VideoDecodeFrame(decoder, target, buffers.Get(),
                                             hasLongSlices ? uint32_t{MKS_VIDEO_LONG_SLICES} : 0,
                                             {}));
        }
        // Nothing is read until the last picture is decoded. With eight pictures and five targets,
        // at least three have lost their target by then and must have been saved in the texture.
        for (uint32_t i = 0; i < count; i++) {
            EXPECT_TRUE(ReadNV12({sid, pictures[i].params.CurrPic, 0}, *stream_) ==
                        stream_->frames[i])
                << "picture " << i;
        }
        ops.DestroyVideoDecoder(decoder);
        MKSRenderOps_DestroySurface(sid);
    }
    // Shows that the handles were really used. The comparison of pixels alone would also pass if
    // the pictures had been copied in another way.
    EXPECT_GE(numShared, count);
}

TEST_F(GLVideoTest, ScalesByTheDriverOrByBlits) {
    const auto& ops = mksRenderOps.active;
    const std::vector<GuestPicture> pictures = MakeGuestPictures(*stream_);
    const uint32_t decoder =
        ops.CreateVideoDecoder(kH264Profile, stream_->width, stream_->height, SVGA3D_NV12, 5);
    const uint32_t source = DefineTexture(SVGA3D_NV12, *stream_, 1);
    const GuestBuffers buffers(pictures[0], true);
    const uint32_t processor = ops.CreateVideoProcessor(0, 0, 2, SVGA3D_A8R8G8B8);
    ASSERT_TRUE(
        ops.VideoDecodeFrame(decoder, {source, 0, 0}, buffers.Get(), MKS_VIDEO_LONG_SLICES, {}));
    const uint32_t width = stream_->width, height = stream_->height;
    // The first result is drawn with the processor allowed, the second by blits alone.
    std::vector<std::vector<uint32_t>> results;
    for (const bool usesBlits : {false, true}) {
        mks.config.glUseVideoPPBlits = usesBlits;
        const uint32_t dst = DefineTexture(SVGA3D_A8R8G8B8, *stream_, 1);
        // A known colour shows afterwards which pixels were left alone.
        ops.FillRect({dst, 0, 0}, 0xFF00FF00, {0, 0, width, height});
        // The second is cut off at the border, and the third lies outside.
        const std::vector<MKSRenderVideoStream> streams = {
            VideoStream_Make({0, 0, width, height}, {0, 0, width / 2, height / 2}),
            VideoStream_Make({0, 0, 32, 32}, {width - 16, height - 16, 32, 32}),
            VideoStream_Make({0, 0, 32, 32}, {width, 0, 32, 32})};
        const std::vector<MKSRenderImageId> images(streams.size(), {source, 0, 0});
        // Succeeds although the third stream draws nothing, because an item outside is dropped on
        // its own.
        EXPECT_TRUE(ops.VideoProcessorBlt(processor, {dst, 0, 0}, streams, images));
        auto& pixels = results.emplace_back(width * height);
        MKSRenderOps_ReadSurfaceToBuffer({dst, 0, 0}, pixels.data(), width * 4);
        MKSRenderOps_DestroySurface(dst);
        // This pixel is in the top row, four to the right of the first stream's half-size picture,
        // so no stream may have touched it.
        EXPECT_EQ(pixels[width / 2 + 4], 0xFF00FF00);
    }
    // The blits filter, so only the mean is compared.
    int64_t difference = 0;
    size_t numDrawn = 0;
    for (size_t i = 0; i < results[0].size(); i++) {
        // Stops before the top byte, so alpha isn't compared.
        for (int shift = 0; shift < 24; shift += 8) {
            // Signed and 64 bits wide, because the difference can be negative and the sum runs
            // over the whole surface.
            const int64_t channel = results[0][i] >> shift & 0xFF;
            difference += std::abs(channel - (results[1][i] >> shift & 0xFF));
        }
        numDrawn += results[0][i] != 0xFF00FF00 ? 1 : 0;
    }
    // The first stream covers exactly a quarter of the surface. More than that means that the
    // visible 16x16 corner of the second was drawn too.
    EXPECT_GT(numDrawn, width * height / 4);
    // Twelve per pixel over three channels is a mean of 4 per channel. Untouched pixels add
    // nothing, so if a quarter is drawn, the mean there may be about 16.
    EXPECT_LT(difference, static_cast<int64_t>(width * height * 12));
    ops.DestroyVideoProcessor(processor);
    ops.DestroyVideoDecoder(decoder);
}

TEST_F(GLVideoTest, TakesPicturesOfVDPAU) {
    // SetUp has already chosen a back-end. The fake has to be in place before the next start,
    // where VDPAU is asked ahead of VAAPI.
    GLVideo_Stop();
    FakeInterop interop;
    interop.width = stream_->width;
    interop.height = stream_->height;
    GLVideo_Start();
    ASSERT_TRUE(GLVideo_IsSupported());
    const auto& ops = mksRenderOps.active;
    const std::vector<GuestPicture> pictures = MakeGuestPictures(*stream_);
    const uint32_t count = static_cast<uint32_t>(pictures.size());
    for (const bool canShareVideo : {true, false}) {
        interop.canShareVideo = canShareVideo;
        const uint32_t decoder =
            ops.CreateVideoDecoder(kH264Profile, stream_->width, stream_->height, SVGA3D_NV12, 5);
        const uint32_t sid = DefineTexture(SVGA3D_NV12, *stream_, count);
        for (uint32_t i = 0; i < count; i++) {
            EXPECT_TRUE(ops.VideoDecodeFrame(decoder, {sid, i, 0},
                                             GuestBuffers(pictures[i], false).Get(), 0, {}));
            if (i % 2 == 0) {  // while it serves as a reference
                // The following pictures may still refer to this one, so reading it mustn't
                // disturb the decoder's copy.
                EXPECT_TRUE(ReadNV12({sid, i, 0}, *stream_) == stream_->frames[i]) << i;
            }
        }
        // Picture 1 was skipped in the loop. Six more have since been decoded with only five
        // targets, so it has to have outlived the reuse of its target.
        EXPECT_TRUE(ReadNV12({sid, 1, 0}, *stream_) == stream_->frames[1]);
        // The decoder stays as it is when the guest goes on with another size.
        const uint32_t small = MKSRenderOps_DefineSurface(
            {.format = SVGA3D_NV12, .extent = {64, 32, 1}, .usageClass = MKS_SURFACE_GUEST});
        EXPECT_TRUE(ops.VideoDecodeFrame(decoder, {small, 0, 0},
                                         GuestBuffers(pictures[0], false).Get(), 0, {}));
        MKSRenderImageMap map;
        ops.MapImage({small, 0, 0}, MKS_MAP_READ, &map);
        // Byte 64 starts the second row of the small surface, and the stream's width starts that
        // of the frame. Equal values mean that the corner was copied without scaling and with each
        // side's own pitch.
        EXPECT_EQ(map.data[64], stream_->frames[0][stream_->width]);
        ops.UnmapImage(&map);
        MKSRenderOps_DestroySurface(small);
        ops.DestroyVideoDecoder(decoder);
        MKSRenderOps_DestroySurface(sid);
    }
    // One after the other into a surface of colours, and from there through the mixer.
    const uint32_t decoder =
        ops.CreateVideoDecoder(kH264Profile, stream_->width, stream_->height, SVGA3D_NV12, 5);
    const uint32_t sid = DefineTexture(SVGA3D_A8R8G8B8, *stream_, 1);
    const uint32_t dst = DefineTexture(SVGA3D_A8R8G8B8, *stream_, 1);
    // Every picture replaces the one before it in the same image, so the last one remains.
    for (const GuestPicture& picture : pictures) {
        EXPECT_TRUE(
            ops.VideoDecodeFrame(decoder, {sid, 0, 0}, GuestBuffers(picture, false).Get(), 0, {}));
    }
    const uint32_t processor = ops.CreateVideoProcessor(0, 0, 2, SVGA3D_A8R8G8B8);
    const uint32_t width = stream_->width, height = stream_->height;
    // Source and destination are equally large, so nothing is filtered and the results can be
    // compared exactly.
    const MKSRenderVideoStream whole =
        VideoStream_Make({0, 0, width, height}, {0, 0, width, height});
    const MKSRenderImageId source = {sid, 0, 0};
    EXPECT_TRUE(ops.VideoProcessorBlt(processor, {dst, 0, 0}, {&whole, 1}, {&source, 1}));
    std::vector<uint32_t> decoded(width * height), processed(width * height);
    MKSRenderOps_ReadSurfaceToBuffer(source, decoded.data(), width * 4);
    MKSRenderOps_ReadSurfaceToBuffer({dst, 0, 0}, processed.data(), width * 4);
    EXPECT_TRUE(decoded == processed);
    // Two black images would be equal as well. This is the first pixel of the middle row, without
    // its alpha.
    EXPECT_NE(decoded[width * height / 2] & 0xFFFFFF, 0U);
    ops.DestroyVideoProcessor(processor);
    ops.DestroyVideoDecoder(decoder);
    MKSRenderOps_DestroySurface(sid);
    MKSRenderOps_DestroySurface(dst);
    // The fake is a local variable, so video has to stop before it goes out of scope.
    GLVideo_Stop();
}

// The driver of XvBA is asked first. Its pictures are plain here.
TEST_F(GLVideoTest, TakesPicturesOfXvBA) {
    GLVideo_Stop();
    // Has to exist before the start, which is when the back-ends are asked.
    FakeXvba fake;
    GLVideo_Start();
    const auto& ops = mksRenderOps.active;
    const uint32_t decoder =
        ops.CreateVideoDecoder(kH264Profile, stream_->width, stream_->height, SVGA3D_NV12, 5);
    const uint32_t sid = DefineTexture(SVGA3D_NV12, *stream_, 1);
    const std::vector<GuestPicture> pictures = MakeGuestPictures(*stream_);
    EXPECT_TRUE(ops.VideoDecodeFrame(decoder, {sid, 0, 0}, GuestBuffers(pictures[0], true).Get(),
                                     MKS_VIDEO_LONG_SLICES, {}));
    // The fake fills the picture with the first byte of its unit. In H.264, 0x65 is 0 11 00101 in
    // binary: reference importance 3 and type 5, a slice of an IDR picture, with which a stream
    // begins.
    EXPECT_EQ(ReadNV12({sid, 0, 0}, *stream_),
              std::vector<uint8_t>(stream_->frames[0].size(), 0x65))
        << "its unit's header";
    // The driver's pictures are as large as the decoder's first image.
    H264Stream larger = *stream_;
    // Only the surface gets larger; the decoder and the guest's buffers still have the stream's
    // size.
    larger.height *= 2;
    const uint32_t largerSid = DefineTexture(SVGA3D_NV12, larger, 1);
    EXPECT_TRUE(ops.VideoDecodeFrame(decoder, {largerSid, 0, 0},
                                     GuestBuffers(pictures[0], true).Get(), MKS_VIDEO_LONG_SLICES,
                                     {}));
    // Decoding succeeds, yet nothing of the picture may arrive: it is too small for this image,
    // and a partial copy would leave some 0x65 behind.
    EXPECT_EQ(std::ranges::count(ReadNV12({largerSid, 0, 0}, larger), 0x65), 0);
    // The surfaces go before the decoder here, so its pictures have to cope with images that are
    // already gone. The first test does it the other way round.
    MKSRenderOps_DestroySurface(largerSid);
    MKSRenderOps_DestroySurface(sid);
    ops.DestroyVideoDecoder(decoder);
    // Counted after the decoder is destroyed, when the driver should hold neither surfaces nor
    // sessions.
    EXPECT_EQ(fake.numSurfaces + fake.numSessions, 0);
    GLVideo_Stop();
}

// What VDPAU gives of a picture: the rows of each field, and their colours.
TEST_F(GLVideoTest, WeavesFields) {
    const uint32_t width = stream_->width, height = stream_->height;
    const std::vector<uint8_t>& frame = stream_->frames[0];
    std::array<GLuint, 4> fields;
    _vmglGenTextures(4, fields.data());
    _vmglPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // Textures 0 and 1 are the even and odd rows of brightness, 2 and 3 those of colour.
    for (uint32_t i = 0; i < 4; i++) {
        const bool isChroma = i >= 2;
        // The colours have half as many rows as the picture, and each field half of these, hence a
        // quarter.
        const uint32_t rows = isChroma ? height / 4 : height / 2;
        std::vector<uint8_t> pixels;
        for (uint32_t y = 0; y < rows; y++) {
            // Colour starts after `height` rows of brightness. For texture 3, y = 1 gives row
            // height + 3. A row is `width` bytes in both cases, as colours are width / 2 pairs.
            const auto begin =
                frame.begin() + (isChroma ? height : 0) * width + (2 * y + i % 2) * width;
            pixels.insert(pixels.end(), begin, begin + width);
        }
        _vmglBindTexture(GL_TEXTURE_2D, fields[i]);
        _vmglTexImage2D(GL_TEXTURE_2D, 0, isChroma ? GL_RG8 : GL_R8,
                        static_cast<GLsizei>(isChroma ? width / 2 : width),
                        static_cast<GLsizei>(rows), 0, isChroma ? GL_RG : GL_RED, GL_UNSIGNED_BYTE,
                        pixels.data());
    }
    const uint32_t sid = DefineTexture(SVGA3D_NV12, *stream_, 1);
    // Weaving has to undo the split above, so the result must equal the frame byte for byte.
    GLSurfaceTexture_WeaveFields(GLSurface_GetImage({sid, 0, 0}), fields);
    EXPECT_TRUE(ReadNV12({sid, 0, 0}, *stream_) == frame);
    MKSRenderOps_DestroySurface(sid);
    _vmglDeleteTextures(4, fields.data());
}

}  // namespace
