/*
 * Decodes H.264 streams through the guest's decode path into the host's libraries and checks what
 * comes out. A buffer goes from Decode to the H.264 context, which hands the parsed frame to
 * DecodeParsed, and from there through kCallbacks to the VideoDecoder under test. DecodeParsed
 * also notes the picture's place in display order, by which Decode sorts the pixels before it
 * compares them with the stream's frames. The fixtures for VA-API and VDPAU differ in how they
 * make a decoder, and their tests in how they read a picture. A separate test covers the check of
 * picture parameters without a driver.
 */
#include "mks/renderers/video/videoDecoder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <map>
#include <utility>

#include "lib/misc/testing/testDirectory.h"
#include "mks/lib/vmva/h264Context.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/video/testing/h264Stream.h"
#include "mks/renderers/video/videoDecoderInt.h"
#include "mks/x11/testing/xvfb.h"
#include "mks/x11/xConnection.h"

namespace {

struct Case {
    // Names the stream in a failure's trace. The options go to H264Stream as they are.
    const char* name;
    const char* options;
};
constexpr Case kStreams[] = {
    {"references", "weightp=0:ref=3:bframes=2:keyint=7"},
    {"matrices and slices", "weightp=0:ref=2:bframes=1:cqm=jvt:slices=3"},
    {"without arithmetic coding", "weightp=0:ref=4:bframes=1:cabac=0:8x8dct=0:direct=temporal"},
    {"weights", "weightp=1:ref=1:bframes=0"},
    {"one long row of B frames", "weightp=0:ref=2:bframes=6:b-adapt=0:weightb=0:rc-lookahead=8"},
};

TEST(VideoPictureTest, ReachesADriverOnlyIfItFits) {
    // Frames only, and 4:2:0, the plainest picture that passes. The cases leave out fields that
    // are then zero, and so valid, which leaves one reason for each refusal.
    constexpr uint16_t kFrames = DXVA_FRAME_MBS_ONLY | 1 << DXVA_CHROMA_FORMAT_SHIFT;
    const struct {
        const char* name;
        DXVA_PicParams_H264 picture;
        bool isDecodable;
    } cases[] = {
        {"1080 lines in 68 rows",
         {.wFrameWidthInMbsMinus1 = 119, .wFrameHeightInMbsMinus1 = 67, .wBitFields = kFrames},
         true},
        {"smaller", {.wBitFields = kFrames}, true},
        {"interlaced", {.wBitFields = DXVA_FIELD_PIC | 1 << DXVA_CHROMA_FORMAT_SHIFT}, true},
        {"too wide", {.wFrameWidthInMbsMinus1 = 120, .wBitFields = kFrames}, false},
        {"a width of 0", {.wFrameWidthInMbsMinus1 = 0xFFFF, .wBitFields = kFrames}, false},
        {"too high", {.wFrameHeightInMbsMinus1 = 68, .wBitFields = kFrames}, false},
        {"4:2:2", {.wBitFields = 2 << DXVA_CHROMA_FORMAT_SHIFT}, false},
        {"10 bits", {.wBitFields = kFrames, .bit_depth_luma_minus8 = 2}, false},
        {"17 references", {.num_ref_frames = 17, .wBitFields = kFrames}, false},
        {"a field among frames", {.wBitFields = kFrames | DXVA_FIELD_PIC}, false},
    };
    // The limits are exact: 119 begins the last column at 1904 of 1920 and fits, while 120 begins
    // it at 1920 and doesn't.
    for (const auto& c : cases) {
        EXPECT_EQ(c.isDecodable, VideoPicture_IsDecodable(c.picture, {1920, 1080})) << c.name;
    }
}

// What a renderer does, without any drawing.
struct Renderer {
    // Made after the object itself, by Decode, because the callbacks reach it through `renderer`.
    std::unique_ptr<VideoDecoder> decoder;
    VideoCacheSurface surface{0};
    // By the stream's count, which begins again with each IDR picture.
    std::pair<int, int32_t> order = {0, 0};
};
// The callbacks capture nothing and find the current decoder here. Decode sets it before the first
// frame.
Renderer* renderer;

constexpr VMVAVideoCallbacks kCallbacks = {
    .StartFrame =
        [](uint32_t, const MKSRenderImageId& target) {
            return renderer->decoder->StartFrame({&renderer->surface, target.face});
        },
    .Render =
        [](uint32_t, std::span<const MKSRenderVideoData> buffers) {
            renderer->decoder->Render(buffers);
        },
    .EndFrame = [](uint32_t) { renderer->decoder->EndFrame(); },
};

bool DecodeParsed(uint32_t decoder, const MKSRenderImageId& target,
                  std::span<const MKSRenderVideoData> data, uint32_t flags) {
    // The first buffer of a frame holds the picture parameters.
    const auto& picture = *static_cast<const DXVA_PicParams_H264*>(data[0].data);
    const int32_t order = picture.CurrFieldOrderCnt[0];
    // Counts groups, so that pictures sort across IDR pictures, where the count is 0 again. Orders
    // 0, 8, 4, 0 become (1,0), (1,8), (1,4), (2,0), which sort as 0, 4, 8 and then the next 0. It
    // must be set before the frame is decoded, as Decode reads it right after.
    renderer->order = {renderer->order.first + (order == 0 ? 1 : 0), order};
    return VMVAH264DecodeOnMKS_DecodeFrameFromPtr(kCallbacks, decoder, target, data, flags);
}

class VideoDecoderTest : public testing::Test {
  protected:
    VideoDecoderTest() : server_("640x480x24") {
        // Locks and connection serve the whole process, so later tests find them and skip this.
        if (!mksLocks.mksLock) {
            MKSLocks_Init();
            XConnection_Init();
        }
        MKSRenderOps_PowerOn();
        // Puts DecodeParsed where the parsed frames arrive, in place of a renderer.
        mksRenderOps.active.VideoDecoderQuery = DecodeParsed;
        const MKSLockScope lock;
        // Without a server the name is empty and no display is asked for. The result is kept,
        // because the destructor may release only what was referenced.
        hasDisplay_ = !server_.Name().empty() &&
                      XConnection_ReferenceRenderingDisplay(server_.Name().c_str());
    }
    // Skipping is done here because GTEST_SKIP returns from its function and can't keep a test
    // from running when it is in a constructor.
    void SetUp() override {
        if (!mayLoadDrivers_) {
            GTEST_SKIP() << "only root's libraries are loaded";
        }
    }
    ~VideoDecoderTest() override {
        if (hasDisplay_) {
            // The lock ends with this block, before the power off, just as the constructor powers
            // on before it takes the lock.
            const MKSLockScope lock;
            XConnection_UnreferenceRenderingDisplay();
        }
        MKSRenderOps_PowerOff();
    }

    // Decodes the stream, and compares what `getPixels` reads of each picture.
    template <typename GetPixels>
    void Decode(const H264Stream& stream, GetPixels getPixels) {
        Renderer current;
        renderer = &current;
        VMVAH264DecodeContext* const context = VMVAH264Decode_CreateContext(0);
        // Needs cache_, which the test must have created before it calls Decode.
        current.decoder = CreateDecoder(stream);
        // Sorted by display order, while the stream's pictures come in decoding order: with B
        // frames the two differ.
        std::map<std::pair<int, int32_t>, std::vector<uint8_t>> shown;
        for (const std::vector<uint8_t>& picture : stream.pictures) {
            EXPECT_TRUE(VMVAH264Decode_DecodeBuffer(context, {.sid = 0}, picture));
            // Read at once, since a later frame may decode into the same picture.
            shown[current.order] = getPixels();
        }
        VMVAH264Decode_DestroyContext(context);
        // The decoder goes before the caller destroys the cache, which has to outlive it.
        current.decoder = nullptr;
        // Two pictures with the same order would share an entry, and show up here as a missing
        // frame.
        ASSERT_EQ(shown.size(), stream.frames.size());
        size_t i = 0;
        for (const auto& [order, pixels] : shown) {
            // Compared with == inside EXPECT_TRUE, so that a failure names the frame instead of
            // printing its bytes.
            EXPECT_TRUE(pixels == stream.frames[i]) << "frame " << i;
            i++;
        }
    }

    virtual std::unique_ptr<VideoDecoder> CreateDecoder(const H264Stream& stream) = 0;

    const Xvfb server_;
    bool hasDisplay_ = false;
    const bool mayLoadDrivers_ = H264Stream_UseTestDrivers();
    // Created and destroyed by each decoder test, because its pictures need a display or device
    // that is started there.
    VideoCache* cache_ = nullptr;
};

// ---- VA-API ------------------------------------------------------------------------------------

VADisplay vaDisplay;
// The picture of the last finished frame, set by AfterDecode. This is how the reading functions
// learn which one to fetch, since the decoder doesn't return it.
VideoPicture* lastPicture;

class TestVAPicture final : public VAAPIPicture {
  public:
    explicit TestVAPicture(VASurfaceID surface) : VAAPIPicture(vaDisplay, surface) {}
    void AfterDecode(const VideoCacheKey&) override { lastPicture = this; }
};

std::vector<uint8_t> ReadVAPicture() {
    VAImage image;
    void* data = nullptr;
    // Decoding may still be running on the driver's side, so this waits for the surface before its
    // memory is read.
    EXPECT_EQ(vaapi_funcs.vaSyncSurface(vaDisplay, lastPicture->handle), VA_STATUS_SUCCESS);
    EXPECT_EQ(vaapi_funcs.vaDeriveImage(vaDisplay, lastPicture->handle, &image), VA_STATUS_SUCCESS);
    EXPECT_EQ(vaapi_funcs.vaMapBuffer(vaDisplay, image.buf, &data), VA_STATUS_SUCCESS);
    const auto* const bytes = static_cast<const uint8_t*>(data);
    // Copies the whole image as the driver lays it out, planes and padding included, before the
    // image is destroyed.
    std::vector<uint8_t> pixels(bytes, bytes + image.data_size);
    vaapi_funcs.vaDestroyImage(vaDisplay, image.image_id);
    return pixels;
}

class VAAPIDecoderTest : public VideoDecoderTest {
  protected:
    std::unique_ptr<VideoDecoder> CreateDecoder(const H264Stream& stream) override {
        return VAAPI_CreateDecoder(vaDisplay, {.name = "TEST",
                                               .cache = cache_,
                                               .width = stream.width,
                                               .height = stream.height,
                                               .numRenderTargets = 20});
    }
};

// The records are compared with those that libavcodec makes of the same stream.
TEST_F(VAAPIDecoderTest, GetsWhatOthersTellTheDriver) {
    if (!hasDisplay_ || !VAAPI_Load()) {
        GTEST_SKIP() << "there is no Xvfb or no libva here";
    }
    for (const Case& c : kStreams) {
        SCOPED_TRACE(c.name);
        const H264Stream stream({.options = c.options});
        if (stream.pictures.empty()) {
            GTEST_SKIP() << "there is no ffmpeg with x264 here";
        }
        const TestDirectory directory;
        // The expected log is produced first. After that the variable is pointed at a file of this
        // round's own directory, so streams don't mix.
        const std::string expected = stream.GetDriverLog(server_.Name());
        setenv("QEV_VIDEO_LOG", directory.Path("log").c_str(), 1);
        vaDisplay = vaapi_funcs.vaGetDisplay(XConnection_GetRenderingDisplay());
        ASSERT_TRUE(VAAPI_Init(vaDisplay));
        EXPECT_EQ(VAAPI_GetVideoCaps(vaDisplay, VIDEO_CAP_DECODE), VIDEO_DECODES_H264);
        cache_ =
            VideoCache_Create([](const VideoPictureSize& size) -> std::unique_ptr<VideoPicture> {
                // The factory can't capture, so it takes the display from the global, which must
                // be set before the first picture is made.
                return std::make_unique<TestVAPicture>(VAAPI_CreateSurface(vaDisplay, size));
            });
        // Compares the pixels. The log, which tells what the driver was given, is compared further
        // down.
        Decode(stream, ReadVAPicture);
        // The cache goes before the display is closed, as its pictures still have surfaces there.
        VideoCache_Destroy(cache_);
        VAAPI_Exit(vaDisplay);
        std::ifstream log(directory.Path("log"));
        const std::string text = {std::istreambuf_iterator<char>(log), {}};
        EXPECT_EQ(text, expected);
    }
    unsetenv("QEV_VIDEO_LOG");
}

// ---- VDPAU -------------------------------------------------------------------------------------

class TestVDPAUPicture final : public VDPAUPicture {
  public:
    explicit TestVDPAUPicture(VdpVideoSurface surface) : VDPAUPicture(surface) {}
    void AfterDecode(const VideoCacheKey&) override { lastPicture = this; }
};

class VDPAUDecoderTest : public VideoDecoderTest {
  protected:
    std::unique_ptr<VideoDecoder> CreateDecoder(const H264Stream& stream) override {
        return VDPAU_CreateDecoder({.name = "TEST",
                                    .cache = cache_,
                                    .width = stream.width,
                                    .height = stream.height,
                                    .numRenderTargets = 20});
    }
};

TEST_F(VDPAUDecoderTest, DecodesWithEitherKindOfSlices) {
    if (!hasDisplay_ || !VDPAU_Load()) {
        GTEST_SKIP() << "there is no Xvfb or no libvdpau here";
    }
    // This stream has custom matrices and three slices to a picture, so both kinds of slice
    // records have several to describe.
    const H264Stream stream({.options = kStreams[1].options});
    if (stream.pictures.empty()) {
        GTEST_SKIP() << "there is no ffmpeg with x264 here";
    }
    for (const bool isShort : {true, false}) {
        // Set before the decoder is made. Both rounds decode the same stream and must give the
        // same frames.
        mks.config.vmvaEnableShortSlice = isShort;
        ASSERT_TRUE(VDPAU_Start());
        EXPECT_EQ(VDPAU_GetVideoCaps(VIDEO_CAP_DECODE), VIDEO_DECODES_H264);
        cache_ =
            VideoCache_Create([](const VideoPictureSize& size) -> std::unique_ptr<VideoPicture> {
                return std::make_unique<TestVDPAUPicture>(VDPAU_CreateSurface(size));
            });
        Decode(stream, [&] {
            std::vector<uint8_t> pixels(stream.frames[0].size());
            // NV12 has the full-size luma plane first and the chroma right behind it: at 64 by 48,
            // chroma begins at byte 3072.
            void* const planes[] = {pixels.data(), &pixels[stream.width * stream.height]};
            // Both planes have the same pitch: a chroma row has half as many samples, but two
            // bytes, Cb and Cr, for each.
            const uint32_t pitches[] = {stream.width, stream.width};
            EXPECT_EQ(vdpau_funcs.videoSurfaceGetBitsYCbCr(lastPicture->handle,
                                                           VDP_YCBCR_FORMAT_NV12, planes, pitches),
                      VDP_STATUS_OK);
            return pixels;
        });
        // Video surfaces belong to the device, so the pictures are freed before it is stopped. The
        // next round starts a new device and a new cache.
        VideoCache_Destroy(cache_);
        VDPAU_Stop();
    }
}

}  // namespace
