/*
 * Tests the unit filter, the bit reader and the parser of H.264 streams, from single codes up to
 * whole decode contexts. Expected results come from slow code in the tests themselves, from the
 * trace of an ffmpeg stream and from hand-made units with known outcomes. MakeHeader supplies
 * parameter sets and MakeSlice units that fit them, so a change to the first can alter the bits
 * that the second must write. Callbacks count the slices handed over, which shows that a refused
 * unit doesn't stop those behind it.
 */
#include "mks/lib/vmva/h264Parser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "mks/lib/vmva/h264Context.h"
#include "mks/lib/vmva/h264Convert.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/video/testing/h264Stream.h"

namespace {

// ---- Bytes and bits ----------------------------------------------------------------------------

// Bytes that often look like start codes.
std::vector<uint8_t> MakeZeros(std::mt19937* random, size_t size) {
    constexpr uint8_t kBytes[] = {0, 0, 0, 0, 1, 1, 3, 0x65, 0x67, 0x06, 0xFF, 2};
    std::vector<uint8_t> data(size, 7);
    // And longer runs without one.
    for (size_t at = (*random)() % 100; at < size; at += (*random)() % 8 == 0 ? 70 : 1) {
        // Once in eight times the next position is 70 further on, which leaves 69 bytes of 7 in a
        // row; otherwise it is the next byte.
        data[at] = kBytes[(*random)() % std::size(kBytes)];
    }
    return data;
}

TEST(H264BitsTest, FindsAndBlanksUnits) {
    std::mt19937 random(1);
    for (int i = 0; i < 5000; i++) {
        const std::vector<uint8_t> data = MakeZeros(&random, random() % 300);
        // The same, byte by byte.
        std::vector<uint8_t> expected = data;
        bool isBlank = false;
        for (size_t at = 0; at < data.size(); at++) {
            // A start code counts only with a header byte behind it. 00 00 01 at the very end
            // therefore leaves isBlank as it was, and the unit before decides about these bytes.
            if (at + 3 < data.size() && data[at] == 0 && data[at + 1] == 0 && data[at + 2] == 1) {
                isBlank = (H264_SLICE_UNITS >> (data[at + 3] & 0x1F) & 1) == 0;
                // The header is passed together with the start code, so that a header of 0 can't
                // begin another one: 00 00 01 00 00 01 65 has a single start code, at the front.
                for (size_t j = 0; j < 4; j++, at++) {
                    expected[at] = isBlank ? 0 : data[at];
                }
                at--;
            } else if (isBlank) {
                expected[at] = 0;
            }
        }
        std::vector<uint8_t> copy(data.size()), inPlace = data;
        VMVAH264_FilterNALUnits(data, H264_SLICE_UNITS, copy.data());
        VMVAH264_FilterNALUnits(inPlace, H264_SLICE_UNITS, inPlace.data());
        ASSERT_EQ(copy, expected) << testing::PrintToString(data);
        ASSERT_EQ(inPlace, expected) << testing::PrintToString(data);
    }
}

TEST(H264BitsTest, ReadsWhatItWrites) {
    VMVABitWriter writer;
    const std::vector<uint32_t> codes = {0, 1, 2, 7, 8, 255, 65535, 0x7FFFFFFF, UINT32_MAX - 1};
    // A positive n is coded as 2n - 1 and the others as -2n. INT32_MIN + 1 thus becomes
    // 4294967294, the largest of the codes above, while INT32_MIN would need 2^32.
    const std::vector<int32_t> numbers = {0, 1, -1, 2, -128, 127, INT32_MAX, INT32_MIN + 1};
    for (const uint32_t code : codes) {
        writer.Ue(code);
        // Three known bits behind each code reveal a code whose length was misread.
        writer.U(3, 5);
    }
    for (const int32_t number : numbers) {
        writer.Se(number);
    }
    writer.U(32, 0xDEADBEEF);
    writer.TrailingBits();
    // A unit as it is sent, with a 03 behind each pair of zeros that needs one.
    std::vector<uint8_t> unit;
    for (const uint8_t byte : writer.GetBytes()) {
        // The inserted 3 ends the run of zeros, because the check looks at the unit as sent: 00 00
        // 00 00 becomes 00 00 03 00 00.
        if (byte <= 3 && unit.size() >= 2 && unit.end()[-1] == 0 && unit.end()[-2] == 0) {
            unit.push_back(3);
        }
        unit.push_back(byte);
    }
    for (const bool isWhole : {true, false}) {
        VMVABitReader reader;
        isWhole ? reader.StartWhole(unit) : reader.Start(unit);
        for (const uint32_t code : codes) {
            EXPECT_EQ(reader.Ue(), code);
            EXPECT_EQ(reader.U(3), 5U);
        }
        for (const int32_t number : numbers) {
            EXPECT_EQ(reader.Se(INT32_MIN, INT32_MAX), number);
        }
        EXPECT_EQ(reader.U(32), 0xDEADBEEF);
        EXPECT_FALSE(reader.HasFailed());
        if (isWhole) {
            EXPECT_FALSE(reader.HasMoreData());
        }
        EXPECT_EQ(reader.U(1), 1U) << "the stop bit";
        // A read past the end gives 0, and the failure can be asked for afterwards, so several
        // fields can be read before one check.
        EXPECT_EQ(reader.Ue(), 0U);
        EXPECT_TRUE(reader.HasFailed()) << "behind the end";
    }
}

// ---- Fields ------------------------------------------------------------------------------------

using Fields = std::map<std::string, int64_t>;

// The keys are the names in ffmpeg's trace, which can differ from the member's, as
// gaps_in_frame_num_allowed_flag does. A field belongs here only if the test's stream codes it: an
// inferred value has no entry in the trace and fails.
Fields GetFields(const VMVAH264SPS& s) {
    return {{"profile_idc", s.profile_idc},
            {"level_idc", s.level_idc},
            {"chroma_format_idc", s.chroma_format_idc},
            {"bit_depth_luma_minus8", s.bit_depth_luma_minus8},
            {"log2_max_frame_num_minus4", s.log2_max_frame_num_minus4},
            {"pic_order_cnt_type", s.pic_order_cnt_type},
            {"max_num_ref_frames", s.max_num_ref_frames},
            {"gaps_in_frame_num_allowed_flag", s.gaps_in_frame_num_value_allowed_flag},
            {"pic_width_in_mbs_minus1", s.pic_width_in_mbs_minus1},
            {"pic_height_in_map_units_minus1", s.pic_height_in_map_units_minus1},
            {"frame_mbs_only_flag", s.frame_mbs_only_flag},
            {"direct_8x8_inference_flag", s.direct_8x8_inference_flag},
            {"frame_cropping_flag", s.frame_cropping_flag},
            {"frame_crop_right_offset", s.frameCropOffsets[1]},
            {"frame_crop_bottom_offset", s.frameCropOffsets[3]},
            {"vui_parameters_present_flag", s.vui_parameters_present_flag}};
}

Fields GetFields(const VMVAH264PPS& p) {
    return {{"entropy_coding_mode_flag", p.entropy_coding_mode_flag},
            {"num_ref_idx_l0_default_active_minus1", p.num_ref_idx_default_active_minus1[0]},
            {"num_ref_idx_l1_default_active_minus1", p.num_ref_idx_default_active_minus1[1]},
            {"weighted_pred_flag", p.weighted_pred_flag},
            {"weighted_bipred_idc", p.weighted_bipred_idc},
            {"pic_init_qp_minus26", p.pic_init_qp_minus26},
            {"chroma_qp_index_offset", p.chroma_qp_index_offset},
            {"second_chroma_qp_index_offset", p.second_chroma_qp_index_offset},
            {"deblocking_filter_control_present_flag", p.deblocking_filter_control_present_flag},
            {"constrained_intra_pred_flag", p.constrained_intra_pred_flag},
            {"transform_8x8_mode_flag", p.transform_8x8_mode_flag}};
}

// Decoders' records are compared in mks/renderers/video/videoDecoder_test.cc; these are the others.
TEST(VMVAH264ParserTest, ReadsWhatFfmpegReads) {
    // 180 x 100 pixels aren't whole macroblocks: 12 x 7 of them cover 192 x 112, so the stream has
    // to carry cropping offsets for the right and the bottom.
    const H264Stream stream(
        {.options = "weightp=0:cqm=jvt:ref=4:chroma-qp-offset=2:fullrange=on:nal-hrd=vbr:"
                    "vbv-maxrate=900:vbv-bufsize=900",
         .width = 180,
         .height = 100,
         .count = 3});
    if (stream.pictures.empty()) {
        GTEST_SKIP() << "there is no ffmpeg with x264 here";
    }
    const Fields traced = stream.TraceHeaders();
    ASSERT_FALSE(traced.empty());
    VMVAH264Parser parser;
    const auto ignore = [](void*, const VMVAH264SliceHeader&) { return true; };
    EXPECT_TRUE(parser.ParseAnnexB(stream.pictures[0], ignore, nullptr));
    for (const Fields& fields : {GetFields(parser.GetSPS(0)), GetFields(parser.GetPPS(0))}) {
        for (const auto& [name, value] : fields) {
            const auto found = traced.find(name);
            EXPECT_TRUE(found != traced.end() && found->second == value)
                << name << " is " << value << ", not "
                << (found == traced.end() ? "there" : std::to_string(found->second));
        }
    }
}

// ---- Violations --------------------------------------------------------------------------------

// A set of parameters that the library itself writes, and an intra slice of all their pictures.
std::vector<uint8_t> MakeHeader() {
    // The pictures have 4 x 2 macroblocks, so addresses run from 0 to 7. Members left at zero
    // matter too: MakeSlice relies on four bits each for frame_num and pic_order_cnt_lsb, and on
    // slices without deblocking fields.
    DXVA_PicParams_H264 picture = {};
    picture.wFrameWidthInMbsMinus1 = 3;
    picture.wFrameHeightInMbsMinus1 = 1;
    picture.num_ref_frames = 2;
    picture.wBitFields = 1 << DXVA_CHROMA_FORMAT_SHIFT | DXVA_FRAME_MBS_ONLY | DXVA_TRANSFORM_8X8;
    const std::vector<uint8_t> matrices(sizeof(DXVA_Qmatrix_H264), 16);
    return VMVAH264_WriteStreamHeader(picture, matrices).value();
}

std::vector<uint8_t> MakeSlice(uint32_t firstMb, uint32_t type, uint32_t ppsId, uint32_t refIdc,
                               const std::function<void(VMVABitWriter*)>& writeRest) {
    VMVABitWriter writer;
    writer.StartCode();
    // Type 1 is a slice of a picture that isn't IDR, so no idr_pic_id follows frame_num. With
    // refIdc 0 the header has no marking of references either.
    writer.U(8, refIdc << 5 | 1);
    writer.Ue(firstMb);
    writer.Ue(type);
    writer.Ue(ppsId);
    writer.U(4, 0);  // frame_num
    writer.U(4, 0);  // pic_order_cnt_lsb
    writeRest(&writer);
    writer.TrailingBits();
    return writer.GetBytes();
}

TEST(VMVAH264ParserTest, RefusesWhatItCannotDecode) {
    const auto nothing = [](VMVABitWriter* writer) { writer->Se(0); };
    // In P slices the two flags are the override of the number of references and the announcement
    // of changes to list 0; {0, 1} therefore asks for reordering.
    const auto withFlags = [](std::initializer_list<uint32_t> flags) {
        return [flags = std::vector<uint32_t>(flags)](VMVABitWriter* writer) {
            for (const uint32_t flag : flags) {
                writer->U(1, flag);
            }
            writer->Se(0);
        };
    };
    // The last two members are what the unit alone must give. Macroblock 8 is the first address
    // outside the picture, slice types end at 9 and ids of picture parameter sets at 255.
    const struct {
        const char* name;
        std::vector<uint8_t> unit;
        size_t numSlices;
        bool isGood;
    } cases[] = {
        {"an intra slice", MakeSlice(0, 2, 0, 0, nothing), 1, true},
        {"a predicted one", MakeSlice(0, 0, 0, 0, withFlags({0, 0})), 1, true},
        {"a reordered list", MakeSlice(0, 0, 0, 0, withFlags({0, 1})), 0, false},
        {"a macroblock behind the last", MakeSlice(8, 2, 0, 0, nothing), 0, false},
        {"a type that doesn't exist", MakeSlice(0, 10, 0, 0, nothing), 0, false},
        {"parameters that don't exist", MakeSlice(0, 2, 256, 0, nothing), 0, false},
        // Nothing was ever stored there, which means the sequence's first set.
        {"parameters that were never sent", MakeSlice(0, 2, 40, 0, nothing), 1, true},
        {"too many references",
         MakeSlice(0, 0, 0, 0,
                   [](VMVABitWriter* writer) {
                       writer->U(1, 1);
                       // The field holds the count minus 1, so this asks for 17 references, one
                       // above H264_MAX_ACTIVE_REFERENCES.
                       writer->Ue(16);
                   }),
         0, false},
        {"operations without end",
         MakeSlice(0, 2, 0, 1,
                   [](VMVABitWriter* writer) {
                       writer->U(1, 1);
                       // Operation 5 has no operands, so each code is a whole operation. 70 of
                       // them without a closing 0 exceed the 66 that markingOperations holds.
                       for (int i = 0; i < 70; i++) {
                           writer->Ue(5);
                       }
                   }),
         0, false},
        {"an access unit delimiter", {0, 0, 1, 9, 0x10}, 0, false},
        {"bytes before the first unit", {7, 0, 0, 1, 6, 1, 2}, 0, false},
        {"an empty unit", {0, 0, 1}, 0, false},
    };
    for (const auto& c : cases) {
        VMVAH264Parser parser;
        size_t numSlices = 0;
        const auto count = [](void* context, const VMVAH264SliceHeader&) {
            ++*static_cast<size_t*>(context);
            return true;
        };
        ASSERT_TRUE(parser.ParseAnnexB(MakeHeader(), count, &numSlices));
        EXPECT_EQ(parser.ParseAnnexB(c.unit, count, &numSlices), c.isGood) << c.name;
        EXPECT_EQ(numSlices, c.numSlices) << c.name;
        // Whatever it was, the next unit is read.
        std::vector<uint8_t> both = c.unit;
        const std::vector<uint8_t> good = MakeSlice(0, 2, 0, 0, nothing);
        // The good slice's start code also ends the unit under test, even the empty one.
        both.insert(both.end(), good.begin(), good.end());
        numSlices = 0;
        EXPECT_EQ(parser.ParseAnnexB(both, count, &numSlices), c.isGood) << c.name;
        EXPECT_EQ(numSlices, c.numSlices + 1) << c.name;
    }
}

// Decoders would take the blocks for transformed ones.
TEST(VMVAH264ParserTest, RefusesLosslessStreams) {
    constexpr uint8_t kSPS = 0x67, kFlags = 0xAC, kBypassesTransform = 0x02;
    std::vector<uint8_t> stream = MakeHeader();
    const auto flags = std::ranges::find(stream, kSPS) + 4;  // behind profile and level
    // In bits, 0xAC is 1 010 1 1 0 0: set id 0, chroma format 1, two bit depths of 8, no transform
    // bypass, no scaling matrices. If the writer's layout changes, this stops the test before the
    // next step sets some other bit.
    ASSERT_EQ(*flags, kFlags);
    const std::vector<uint8_t> slice =
        MakeSlice(0, 2, 0, 0, [](VMVABitWriter* writer) { writer->Se(0); });
    *flags |= kBypassesTransform;
    // The insertion can move the vector's bytes, so the iterator flags can't be used from here on.
    stream.insert(stream.end(), slice.begin(), slice.end());
    VMVAH264Parser parser;
    size_t numSlices = 0;
    const auto count = [](void* context, const VMVAH264SliceHeader&) {
        ++*static_cast<size_t*>(context);
        return true;
    };
    EXPECT_FALSE(parser.ParseAnnexB(stream, count, &numSlices));
    EXPECT_EQ(numSlices, 0u);
}

// QEV_FUZZ_COUNT sets how many streams are broken. A sanitizer build tells whether it went well.
TEST(VMVAH264ParserTest, SurvivesBrokenStreams) {
    const char* const wanted = getenv("QEV_FUZZ_COUNT");
    const long count = wanted ? atol(wanted) : 20000;
    static long numDecoded;
    numDecoded = 0;
    mksRenderOps.active.VideoDecoderQuery = [](uint32_t, const MKSRenderImageId&,
                                               std::span<const MKSRenderVideoData>, uint32_t) {
        numDecoded++;
        return true;
    };
    // The count is also the seed: the same count repeats the same streams, another gives others.
    std::mt19937 random(static_cast<uint32_t>(count));
    VMVAH264DecodeContext* context = VMVAH264Decode_CreateContext(0);
    std::vector<uint8_t> stream;
    for (long i = 0; i < count; i++) {
        // Up to 256 streams share a context, so that slices without parameter sets in their own
        // stream can meet what earlier ones left. The first round replaces the context made above.
        if (i % 256 == 0) {
            VMVAH264Decode_DestroyContext(context);
            context = VMVAH264Decode_CreateContext(0);
        }
        // Parameter sets at times, and a few slices of bits that are more often 1 than not: codes
        // are short then, and the reader comes far.
        stream.clear();
        if (random() % 4 == 0) {
            stream = MakeHeader();
        }
        for (uint32_t units = random() % 4; units > 0; units--) {
            // Types 7 and 8 are parameter sets, 5 and 1 slices with and without IDR, 6 is SEI, and
            // 0x13 is type 19, an auxiliary slice. 0x41, 0x01 and 0x61 differ in nal_ref_idc: 2, 0
            // and 3.
            constexpr uint8_t kHeaders[] = {0x67, 0x68, 0x65, 0x41, 0x01, 0x61, 0x06, 0x13};
            stream.insert(stream.end(), {0, 0, 1, kHeaders[random() % std::size(kHeaders)]});
            for (uint32_t size = random() % 60; size > 0; size--) {
                // The OR of two random bits is 1 in three cases of four, and a single 1 is the
                // whole code for 0.
                stream.push_back(static_cast<uint8_t>(random() | random()));
            }
        }
        for (uint32_t flips = random() % 4; flips > 0 && !stream.empty(); flips--) {
            stream[random() % stream.size()] ^= static_cast<uint8_t>(1U << random() % 8);
        }
        const uint32_t slice = random() % 2 == 0 ? random() % 20 : VMVAH264Target::H264_ANY_SLICE;
        static_cast<void>(VMVAH264Decode_DecodeBuffer(context, {.sid = 0, .slice = slice}, stream));
    }
    VMVAH264Decode_DestroyContext(context);
    // With the default of 20000 streams, more than 1000 calls must reach the query; otherwise the
    // loop would mostly exercise the first checks.
    EXPECT_GT(numDecoded, count / 20) << "most are refused too early";
}

}  // namespace
