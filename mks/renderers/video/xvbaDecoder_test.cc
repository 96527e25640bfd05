/*
 * Runs the XvBA decoder against a fake library and checks what it reports, in which order, and
 * that it gives everything back. A helper takes one frame through StartFrame, Render and EndFrame,
 * while the renderer's two callbacks append words to a shared string that the tests compare. One
 * test follows how pictures are reused and replaced, the other makes one library function fail at
 * a time.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "mks/renderers/video/testing/fakeXvba.h"
#include "mks/renderers/video/xvbaLib.h"

namespace {

std::string events;
constexpr XVBARenderer kRenderer = {
    .OnDecoded = [](const VideoCacheKey& key,
                    const XVBAPicture&) { events += "decoded" + std::to_string(key.slice) + " "; },
    .OnDestroy = [](const VideoCacheKey& key,
                    const XVBAPicture&) { events += "gone" + std::to_string(key.slice) + " "; },
};
constexpr VideoDecoderConfig kConfig = {
    .name = "TEST", .cache = nullptr, .width = 64, .height = 64, .numRenderTargets = 2};

// A frame whose slice begins at `offset` of 40 bytes.
std::string Decode(VideoDecoder* decoder, uint32_t slice, uint32_t offset = 0) {
    // Cleared only here, so what the decoder's destructor appends after a frame can still be read
    // from `events`.
    events.clear();
    const DXVA_PicParams_H264 picture = {};
    const DXVA_Qmatrix_H264 matrices = {};
    const DXVA_Slice_H264_Long record = {.BSNALunitDataLocation = offset};
    const std::array<uint8_t, 40> bitstream = {};
    const std::vector<MKSRenderVideoData> buffers = {
        {VIDEO_BUFFER_PICTURE, &picture, sizeof picture, 0},
        {VIDEO_BUFFER_MATRICES, &matrices, sizeof matrices, 0},
        {VIDEO_BUFFER_SLICES, &record, sizeof record, 0},
        {VIDEO_BUFFER_BITSTREAM, bitstream.data(), bitstream.size(), 0},
        {VIDEO_BUFFER_BITSTREAM, nullptr, 0, 0},  // empty ones are passed over
        {VIDEO_BUFFER_SLICES, nullptr, 0, 0}};
    VideoCacheSurface* const surface = nullptr;  // is never looked into
    if (decoder->StartFrame({surface, slice}) == VMVADecodeMode::None) {
        return events + "refused";
    }
    decoder->Render(buffers);
    decoder->EndFrame();
    return events;
}

TEST(XVBADecoderTest, KeepsAsManyPicturesAsTheGuest) {
    FakeXvba fake;
    EXPECT_EQ(XVBA_GetVideoCaps(VIDEO_CAP_DECODE), VIDEO_DECODES_H264);
    auto decoder = XVBA_CreateDecoder(kConfig, kRenderer);
    fake.numPending = 3;
    EXPECT_EQ(Decode(decoder.get(), 0), "decoded0 ");
    EXPECT_EQ(fake.numPending, 0U);
    EXPECT_EQ(fake.dataSize, 40U) << "with the start code, which isn't copied";
    EXPECT_EQ(Decode(decoder.get(), 1), "decoded1 ");
    EXPECT_EQ(Decode(decoder.get(), 0), "decoded0 ");
    // Two render targets are taken by slices 0 and 1. Slice 0 was decoded again after 1, so 1 is
    // the older one and makes room.
    EXPECT_EQ(Decode(decoder.get(), 2), "gone1 decoded2 ");
    // Offset 39 of 40 leaves one byte, and UINT32_MAX lies far past the end. Neither frame is
    // reported, and slice 2 keeps its picture.
    EXPECT_EQ(Decode(decoder.get(), 2, 39), "") << "a slice without data";
    EXPECT_EQ(Decode(decoder.get(), 2, UINT32_MAX), "");
    EXPECT_EQ(fake.numSurfaces, 2);
    decoder = nullptr;
    EXPECT_EQ(events, "gone2 gone0 ");
    EXPECT_EQ(fake.numSurfaces + fake.numBuffers + fake.numSessions + fake.numContexts, 0);
}

TEST(XVBADecoderTest, LeavesNothingBehindFailures) {
    // A failure up to StartDecodePicture has the frame refused; a later one shows only in the
    // missing "decoded0 ".
    const struct {
        const char* function;
        const char* result;
    } cases[] = {
        {"CreateContext", "refused"}, {"CreateDecode", "refused"},
        {"CreateSurface", "refused"}, {"StartDecodePicture", "gone0 refused"},
        {"CreateDecodeBuffers", ""},  {"DecodePicture", ""},
        {"EndDecodePicture", ""},     {"SyncSurface", ""},
    };
    for (const auto& c : cases) {
        FakeXvba fake;
        fake.failing = c.function;
        // The temporary decoder dies at the end of this statement, after Decode has copied
        // `events`: a "gone0 " in the result comes from StartFrame, not from the destructor.
        EXPECT_EQ(Decode(XVBA_CreateDecoder(kConfig, kRenderer).get(), 0).substr(0, 20), c.result)
            << c.function;
        EXPECT_EQ(fake.numSurfaces + fake.numBuffers + fake.numSessions + fake.numContexts, 0)
            << c.function;
    }
}

}  // namespace
