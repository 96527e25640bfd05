/*
 * Checks how pictures are decoded and how decoders and processors are handed out, against a fake
 * renderer that decodes nothing. Its callbacks write to `calls` and `rendered`, which the whole
 * file shares, and StartFrame answers with `decodeMode`, which a test sets before it decodes. The
 * fixture starts and installs the basic renderer and defines one decoder; its Decode puts byte
 * vectors into surfaces and sends them through as one picture. The tests then compare the order of
 * the callbacks and the bytes that arrived.
 */
#include "mks/lib/vmva/h264Decode.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "lib/svga/svga3dFormat.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/lib/vmva/h264Convert.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

// A renderer that writes down what it is asked for.
VMVADecodeMode decodeMode;
// A word and a space for each recorded callback, in call order, so that a whole sequence compares
// as one string.
std::string calls;
// Kept in the order in which Render got the buffers, so tests may also index it. Only Render
// empties it: after a refused picture it still holds the one rendered before.
std::vector<std::pair<uint32_t, std::vector<uint8_t>>> rendered;  // by type

// The members are plain function pointers, so the lambdas can't capture and their state has to be
// file-wide. ProcessFrame stays null: a test that processes a frame needs a callback for it first.
constexpr VMVAVideoCallbacks kRenderer = {
    .CreateDecoder = [](uint32_t, const VMVADecoderConfig&) { calls += "create "; },
    .DestroyDecoder = [](uint32_t) { calls += "destroy "; },
    .StartFrame =
        [](uint32_t, const MKSRenderImageId&) {
            calls += "start ";
            return decodeMode;
        },
    .Render =
        [](uint32_t, std::span<const MKSRenderVideoData> buffers) {
            calls += "render ";
            rendered.clear();
            for (const MKSRenderVideoData& buffer : buffers) {
                // The bytes are copied because Decode destroys the surfaces behind them before a
                // test gets to look.
                const auto* const bytes = static_cast<const uint8_t*>(buffer.data);
                rendered.push_back({buffer.type, {bytes, bytes + buffer.size}});
            }
        },
    .EndFrame = [](uint32_t) { calls += "end "; },
    .CreateProcessor = [](uint32_t) {},
    .DestroyProcessor = [](uint32_t) {},
};

// Reads the record at `index` from the buffer of the given type. The result is all zero when there
// is no such buffer or it is too short, so expect a nonzero value to prove that something arrived.
// With several buffers of one type the last that is long enough wins.
template <typename Record>
Record GetRendered(uint32_t type, size_t index = 0) {
    Record record = {};
    for (const auto& [found, data] : rendered) {
        if (found == type && data.size() >= (index + 1) * sizeof record) {
            // A byte vector promises no alignment for a Record, hence the copy instead of a cast.
            memcpy(&record, &data[index * sizeof record], sizeof record);
        }
    }
    return record;
}

template <typename Record>
std::vector<uint8_t> ToBytes(const Record& record) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&record);
    return {bytes, bytes + sizeof record};
}

class H264DecodeTest : public testing::Test {
  protected:
    H264DecodeTest() {
        MKSRenderOps_PowerOn();
        SVGA3dRendererLimits limits;
        EXPECT_TRUE(MKSRenderOpsBasic.Start(&limits));
        // Must come before Define: defining an object calls CreateContext of the installed table,
        // as SharesOneContext shows.
        MKSRenderOps_InstallRenderer(MKSRenderOpsBasic);
        decodeMode = VMVADecodeMode::ShortSlices;
        decoder_ = Define();
        // Drops the "create " that Define has just left, so tests see only their own calls.
        calls.clear();
    }
    ~H264DecodeTest() override {
        // Goes first, while the renderer that made the decoder still runs. A test may have
        // destroyed it already; a second call does no harm.
        VMVAOnMKSVideo_DestroyDecoderFallback(kRenderer, decoder_);
        MKSRenderOpsBasic.Stop();
        MKSRenderOps_UninstallRenderer();
        MKSRenderOps_PowerOff();
    }

    // Arguments that are accepted; NamesObjectsUntilTheyAreUsedUp changes the profile to 1 and is
    // refused.
    static uint32_t Define() {
        return VMVAOnMKSVideo_DefineDecoderFallback(kRenderer, 2, 64, 64, SVGA3D_NV12, 4);
    }

    // The buffers are handed over in surfaces of their own.
    bool Decode(const std::vector<std::pair<uint32_t, std::vector<uint8_t>>>& buffers,
                uint32_t flags) {
        std::vector<MKSRenderVideoBuffer> list;
        for (const auto& [type, data] : buffers) {
            const auto size = static_cast<uint32_t>(data.size());
            // Eight bytes longer than the data, which starts at offset 8. A decoder path that
            // ignored the offset would read the wrong bytes and fail the comparisons.
            const uint32_t sid = MKSRenderOps_DefineSurface({.format = SVGA3D_BUFFER,
                                                             .extent = {size + 8, 1, 1},
                                                             .usageClass = MKS_SURFACE_GUEST,
                                                             .usageKind = MKS_USAGE_BUFFER});
            MKSRenderImageMap map;
            MKSRenderOpsBasic.MapImage({sid, 0, 0}, MKS_MAP_WRITE, &map);
            memcpy(map.data + 8, data.data(), size);
            MKSRenderOpsBasic.UnmapImage(&map);
            list.push_back({type, sid, 8, size});
        }
        const bool isDone = VMVAH264DecodeOnMKS_DecodeFrame(
            MKSRenderOpsBasic, kRenderer, VMVADecodeRoad::Direct, decoder_, {0, 0, 0}, list, flags);
        for (const MKSRenderVideoBuffer& buffer : list) {
            MKSRenderOps_DestroySurface(buffer.surface);
        }
        return isDone;
    }

    uint32_t decoder_;
};

constexpr uint32_t kBitstreamSize = 100;

// Each bad case differs from a good one in one respect. The limits are tried on both sides: a
// slice at 90 of 10 bytes ends exactly at the 100 of the bitstream, one at 91 ends at 101.
// UINT32_MAX + 5 would wrap to 4 in 32 bits and look valid. A short record has 10 bytes, so 25 are
// two and a half.
TEST_F(H264DecodeTest, RefusesBrokenBuffers) {
    const std::vector<uint8_t> matrices(224), bitstream(kBitstreamSize);
    const auto slice = [](uint32_t offset, uint32_t size) {
        return ToBytes(DXVA_Slice_H264_Short{offset, size, 0});
    };
    const struct {
        const char* name;
        std::vector<std::pair<uint32_t, std::vector<uint8_t>>> buffers;
        bool isGood;
    } cases[] = {
        {"good",
         {{0, std::vector<uint8_t>(1040)}, {4, matrices}, {6, bitstream}, {5, slice(90, 10)}},
         true},
        {"more parameters",
         {{0, std::vector<uint8_t>(1300)}, {4, matrices}, {6, bitstream}, {5, slice(0, 100)}},
         true},
        {"short parameters",
         {{0, std::vector<uint8_t>(1039)}, {4, matrices}, {6, bitstream}, {5, slice(0, 100)}},
         false},
        {"half a slice",
         {{0, std::vector<uint8_t>(1040)},
          {4, matrices},
          {6, bitstream},
          {5, std::vector<uint8_t>(25)}},
         false},
        {"a slice behind the end",
         {{0, std::vector<uint8_t>(1040)}, {4, matrices}, {6, bitstream}, {5, slice(91, 10)}},
         false},
        {"an offset that overflows",
         {{0, std::vector<uint8_t>(1040)},
          {4, matrices},
          {6, bitstream},
          {5, slice(UINT32_MAX, 5)}},
         false},
        {"no matrices",
         {{0, std::vector<uint8_t>(1040)}, {6, bitstream}, {5, slice(0, 10)}},
         false},
        {"no bitstream", {{0, std::vector<uint8_t>(1040)}, {4, matrices}, {5, slice(0, 0)}}, false},
        {"another type",
         {{0, std::vector<uint8_t>(1040)},
          {4, matrices},
          {6, bitstream},
          {5, slice(0, 10)},
          {1, bitstream}},
         false},
    };
    for (const auto& c : cases) {
        calls.clear();
        EXPECT_EQ(Decode(c.buffers, 0), c.isGood) << c.name;
        // Refused buffers must not even reach StartFrame, so the expected string is empty.
        EXPECT_EQ(calls, c.isGood ? "start render end " : "") << c.name;
    }
    // A range that leaves its surface, and surfaces that aren't buffers.
    const uint32_t texture = MKSRenderOps_DefineSurface(
        {.format = SVGA3D_A8R8G8B8, .extent = {64, 64, 1}, .usageClass = MKS_SURFACE_GUEST});
    for (const uint32_t sid : {texture, 60000U, MKS_RENDER_NO_ID}) {
        // The sizes would do for a good picture, apart from the surface they name.
        const MKSRenderVideoBuffer list[] = {
            {0, sid, 0, 1040}, {4, sid, 0, 224}, {6, sid, 0, 9}, {5, sid, 0, 10}};
        EXPECT_FALSE(VMVAH264DecodeOnMKS_DecodeFrame(
            MKSRenderOpsBasic, kRenderer, VMVADecodeRoad::Direct, decoder_, {0, 0, 0}, list, 0));
    }
}

// The same long records go to decoders of each mode: cut down to short ones, passed on unchanged,
// or not at all.
TEST_F(H264DecodeTest, GivesADecoderTheSlicesThatItWants) {
    DXVA_PicParams_H264 picture = {};
    // Index 16 is the highest that gets through. The current picture is limited from 20 to 16, the
    // reference 17 becomes "no picture", and 16 stays along with its flag.
    picture.CurrPic = 20;
    picture.RefFrameList[0] = 17;
    picture.RefFrameList[1] = 16 | DXVA_PICTURE_FLAG;
    picture.RefFrameList[2] = DXVA_NO_PICTURE;
    std::vector<uint8_t> slices;
    for (uint32_t i = 0; i < 3; i++) {
        const auto slice = ToBytes(DXVA_Slice_H264_Long{
            .BSNALunitDataLocation = i * 10, .SliceBytesInBuffer = 10, .slice_type = 7});
        slices.insert(slices.end(), slice.begin(), slice.end());
    }
    const std::vector<std::pair<uint32_t, std::vector<uint8_t>>> buffers = {
        {0, ToBytes(picture)},
        {4, std::vector<uint8_t>(224)},
        {5, slices},
        {6, std::vector<uint8_t>(kBitstreamSize)}};
    EXPECT_TRUE(Decode(buffers, MKS_VIDEO_LONG_SLICES));
    // Three long records became three short ones of 10 bytes each; the last keeps its location, 2
    // * 10 = 20.
    EXPECT_EQ(rendered[2].second.size(), 30U);
    EXPECT_EQ(GetRendered<DXVA_Slice_H264_Short>(5, 2).BSNALunitDataLocation, 20U);
    const auto limited = GetRendered<DXVA_PicParams_H264>(0);
    EXPECT_EQ(limited.CurrPic, 16);
    EXPECT_EQ(limited.RefFrameList[0], DXVA_NO_PICTURE);
    EXPECT_EQ(limited.RefFrameList[1], 16 | DXVA_PICTURE_FLAG);

    decodeMode = VMVADecodeMode::LongSlices;
    EXPECT_TRUE(Decode(buffers, MKS_VIDEO_LONG_SLICES));
    EXPECT_EQ(rendered[2].second, slices);
    calls.clear();
    auto shortened = buffers;
    // Short records can't be made into long ones on the Direct road. This shows only once
    // StartFrame has told the mode, so EndFrame still has to follow, without a Render.
    shortened[2].second = ToBytes(DXVA_Slice_H264_Short{0, 10, 0});
    EXPECT_FALSE(Decode(shortened, 0)) << "the decoder needs more";
    EXPECT_EQ(calls, "start end ");
    decodeMode = VMVADecodeMode::None;
    calls.clear();
    EXPECT_FALSE(Decode(buffers, MKS_VIDEO_LONG_SLICES));
    // Without a mode no frame was begun, so there is no "end " either.
    EXPECT_EQ(calls, "start ");
}

TEST_F(H264DecodeTest, JoinsSlicesOfTheSecondLayout) {
    AltPicture picture = {};
    picture.widthInMbs = 4;
    picture.heightInMbs = 4;
    picture.index = 3;
    picture.flags = ALT_FRAME_MBS_ONLY | ALT_TRANSFORM_8X8 | ALT_WEIGHTED_PRED;
    picture.referenceFlags = 1;
    picture.chroma_format_idc = 1;
    // Left at zero, unused entries would carry index 0 instead of the mark for no picture.
    for (AltReference& reference : picture.references) {
        reference.index = ALT_NO_PICTURE;
    }
    picture.references[1] = {.index = 5,
                             .frame_num = 9,
                             .flags = ALT_LONG_TERM | ALT_TOP_FIELD | ALT_BOTTOM_FIELD,
                             .fieldOrderCounts = {6, 7}};
    picture.lists8x8[1][0] = 99;
    picture.mapSize = 3;
    std::vector<uint8_t> header = ToBytes(picture);
    // The slice group map follows the record directly, one byte per entry, and `mapSize` must
    // match what is there.
    header.insert(header.end(), {1, 2, 3});
    std::vector<uint8_t> first(50), second(50);
    // The values tell the source: below 50 from the first buffer, from 100 on from the second.
    for (uint8_t i = 0; i < 50; i++) {
        first[i] = i;
        second[i] = 100 + i;
    }
    // The first slice is whole; the second comes in three pieces, from two buffers. What names a
    // wrong buffer or range is left out.
    const AltSliceShort pieces[] = {
        {.offset = 40, .size = 10, .buffer = 1, .chopping = ALT_WHOLE},
        {.offset = 0, .size = 5, .buffer = 1, .chopping = ALT_FIRST},
        {.offset = 0, .size = 6, .buffer = 2, .chopping = ALT_MIDDLE},
        {.offset = 45, .size = 6, .buffer = 2, .chopping = ALT_WHOLE},
        {.offset = 0, .size = 6, .buffer = 3, .chopping = ALT_WHOLE},
        {.offset = 6, .size = 7, .buffer = 2, .chopping = ALT_LAST},
    };
    // A piece's `buffer` is a position in this list: 1 and 2 are the bitstreams, 3 is the slice
    // buffer and so no source. The piece at 45 with 6 bytes would end at 51 of 50. Both are
    // dropped although they stand between the middle and the last piece, and the slice around them
    // still gets joined.
    const std::vector<std::pair<uint32_t, std::vector<uint8_t>>> buffers = {
        {0, header}, {6, first}, {6, second}, {5, ToBytes(pieces)}};
    ASSERT_TRUE(Decode(buffers, MKS_VIDEO_ALTERNATE_FORMAT));
    const auto converted = GetRendered<DXVA_PicParams_H264>(0);
    EXPECT_EQ(converted.wFrameWidthInMbsMinus1, 3);
    EXPECT_EQ(converted.CurrPic, 3);
    EXPECT_EQ(converted.wBitFields, 1 << DXVA_CHROMA_FORMAT_SHIFT | DXVA_FRAME_MBS_ONLY |
                                        DXVA_TRANSFORM_8X8 | DXVA_WEIGHTED_PRED | DXVA_REFERENCE);
    EXPECT_EQ(converted.RefFrameList[0], DXVA_NO_PICTURE);
    EXPECT_EQ(converted.RefFrameList[1], 5 | DXVA_PICTURE_FLAG);
    // Two bits per reference, one for each field: entry 1 with both fields gives 3 << 2.
    EXPECT_EQ(converted.UsedForReferenceFlags, 3U << 2);
    EXPECT_EQ(converted.FieldOrderCntList[1][1], 7);
    // Two map entries share a byte, the first in the low half: 1 and 2 give 0x21, and 3 starts the
    // next byte.
    EXPECT_EQ(converted.SliceGroupMap[0], 0x21);
    EXPECT_EQ(converted.SliceGroupMap[1], 3);
    EXPECT_EQ(GetRendered<DXVA_Qmatrix_H264>(4).bScalingLists8x8[1][0], 99);
    const std::vector<uint8_t> joined = {40,  41,  42,  43,  44,  45,  46,  47,  48,  49,
                                         0,   1,   2,   3,   4,   100, 101, 102, 103, 104,
                                         105, 106, 107, 108, 109, 110, 111, 112};
    EXPECT_EQ(rendered[2].second, joined);
    ASSERT_EQ(rendered[3].second.size(), 2 * sizeof(DXVA_Slice_H264_Short));
    const auto last = GetRendered<DXVA_Slice_H264_Short>(5, 1);
    EXPECT_EQ(last.BSNALunitDataLocation, 10U);
    // 5 + 6 + 7 bytes from three pieces, placed behind the 10 of the whole slice.
    EXPECT_EQ(last.SliceBytesInBuffer, 18U);

    header.pop_back();
    EXPECT_FALSE(Decode({{0, header}, {6, first}, {6, second}, {5, ToBytes(pieces)}},
                        MKS_VIDEO_ALTERNATE_FORMAT))
        << "the map has another size";
}

TEST_F(H264DecodeTest, NamesObjectsUntilTheyAreUsedUp) {
    EXPECT_EQ(VMVAOnMKSVideo_DefineDecoderFallback(kRenderer, 1, 64, 64, SVGA3D_NV12, 4),
              MKS_RENDER_NO_ID);
    EXPECT_EQ(VMVAOnMKSVideo_DefineProcessorFallback(kRenderer, 64, 64, 3, SVGA3D_A8R8G8B8),
              MKS_RENDER_NO_ID);
    EXPECT_EQ(VMVAOnMKSVideo_DefineProcessorFallback(kRenderer, 64, 64, 2, SVGA3D_NV12),
              MKS_RENDER_NO_ID);
    std::vector<uint32_t> others;
    // Starts at 1 because the fixture's decoder holds one of the 32 places. The refused definition
    // above must not have taken another.
    for (uint32_t i = 1; i < VMVA_MAX_OBJECTS; i++) {
        others.push_back(Define());
        EXPECT_NE(others.back(), MKS_RENDER_NO_ID);
    }
    EXPECT_EQ(Define(), MKS_RENDER_NO_ID);
    for (const uint32_t id : others) {
        VMVAOnMKSVideo_DestroyDecoderFallback(kRenderer, id);
        // Destroying an id twice must be harmless.
        VMVAOnMKSVideo_DestroyDecoderFallback(kRenderer, id);
    }
}

TEST_F(H264DecodeTest, SharesOneContext) {
    // Static, so that the lambdas below reach it without a capture. It outlives the test, hence
    // the reset.
    static int numContexts;
    numContexts = 0;
    // Gives up the context made through the real table, so that the next object has to ask the
    // counting functions for one.
    VMVAOnMKSVideo_DestroyDecoderFallback(kRenderer, decoder_);
    mksRenderOps.active.CreateContext = [] {
        numContexts++;
        return 7U;
    };
    mksRenderOps.active.DestroyContext = [](uint32_t id) { numContexts -= id == 7 ? 1 : 0; };
    decoder_ = Define();
    const uint32_t processor =
        VMVAOnMKSVideo_DefineProcessorFallback(kRenderer, 64, 64, 2, SVGA3D_A8R8G8B8);
    EXPECT_EQ(numContexts, 1);
    VMVAOnMKSVideo_DestroyDecoderFallback(kRenderer, decoder_);
    // The processor still uses the context; only the last object to go takes it along.
    EXPECT_EQ(numContexts, 1);
    VMVAOnMKSVideo_DestroyProcessorFallback(kRenderer, processor);
    EXPECT_EQ(numContexts, 0);
}

}  // namespace
