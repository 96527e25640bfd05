/*
 * Checks how references are ordered, listed and dropped, with slice headers filled in by hand
 * instead of parsed. Add puts a whole picture through begin, marking and end and so changes the
 * fixture's references, while List asks on copies what the next picture would predict from. The
 * expected strings hold frame numbers, with a space after each. Within a test every step builds on
 * the pictures added before it, so the order of the steps matters.
 */
#include "mks/lib/vmva/h264Refs.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace {

// Streams of x264 have no operations and no long-term pictures; their references are compared in
// mks/renderers/video/videoDecoder_test.cc.
class H264RefsTest : public testing::Test {
  protected:
    H264RefsTest() {
        sps_.frame_mbs_only_flag = true;
        sps_.max_num_ref_frames = 4;
        // A pointer, so what a test changes in sps_ later holds for the pictures that follow.
        slice_.sps = &sps_;
        slice_.slice_type = static_cast<uint32_t>(H264SliceKind::P);
        slice_.numActive = {16, 16};
        slice_.nal_ref_idc = 1;
    }

    // Adds a picture, whose order is twice its number, and answers whether its marking worked.
    bool Add(uint32_t frameNum, std::initializer_list<H264MarkingOperation> operations = {}) {
        slice_.frame_num = frameNum;
        // Coded modulo 16: frame 15 would be at 30 and is coded as 14.
        slice_.pic_order_cnt_lsb = frameNum * 2 % 16;
        slice_.adaptive_ref_pic_marking_mode_flag = operations.size() != 0;
        slice_.numMarkingOperations = static_cast<uint32_t>(operations.size());
        std::copy(operations.begin(), operations.end(), slice_.markingOperations.begin());
        H264Marking marking;
        VMVAH264Refs_BeginPicture(&refs_, slice_);
        VMVAH264Refs_GetMarking(slice_, &marking);
        const bool isGood = VMVAH264Refs_Mark(&refs_, marking);
        VMVAH264Refs_EndPicture(&refs_);
        return isGood;
    }

    // The frame numbers of a list of the next picture.
    std::string List(uint32_t frameNum, H264SliceKind kind, size_t list, uint32_t order = 0) {
        // BeginPicture changes the references it is given; on a copy, a test can ask repeatedly
        // without moving refs_ on.
        VMVAH264Refs refs = refs_;
        VMVAH264SliceHeader slice = slice_;
        slice.slice_type = static_cast<uint32_t>(kind);
        slice.frame_num = frameNum;
        slice.pic_order_cnt_lsb = order;
        H264RefLists lists;
        VMVAH264Refs_BeginPicture(&refs, slice);
        VMVAH264Refs_BuildLists(refs, slice, &lists);
        std::ostringstream text;
        for (const VMVAH264Picture& picture : lists[list]) {
            text << picture.frame_num << ' ';
        }
        return text.str();
    }

    VMVAH264SPS sps_ = {};
    VMVAH264SliceHeader slice_ = {};
    VMVAH264Refs refs_;
};

TEST_F(H264RefsTest, OrdersPictures) {
    for (const uint32_t frameNum : {14U, 15U, 0U}) {  // numbers begin again after 15
        ASSERT_TRUE(Add(frameNum));
    }
    // Seen from 1, the numbers 14 and 15 wrap to 14 - 16 = -2 and 15 - 16 = -1, which makes them
    // older than 0.
    EXPECT_EQ(List(1, H264SliceKind::P, 0), "0 15 14 ");
    EXPECT_EQ(List(1, H264SliceKind::I, 0), "");
}

TEST_F(H264RefsTest, SplitsBetweenPastAndFuture) {
    sps_.log2_max_frame_num_minus4 = 4;
    for (const uint32_t frameNum : {0U, 1U, 4U}) {  // shown at 0, 2 and 8
        ASSERT_TRUE(Add(frameNum));
    }
    // At order 4, list 0 goes back through the past (2, 0) and then takes the future (8); list 1
    // begins with the future.
    EXPECT_EQ(List(5, H264SliceKind::B, 0, 4), "1 0 4 ");
    EXPECT_EQ(List(5, H264SliceKind::B, 1, 4), "4 1 0 ");
    // All in the past: the second list begins with the next best, even where it is cut to one.
    EXPECT_EQ(List(5, H264SliceKind::B, 0, 10), "4 1 0 ");
    EXPECT_EQ(List(5, H264SliceKind::B, 1, 10), "1 4 0 ");
    slice_.numActive = {1, 1};
    // The first two change places before the cut; cut first, the list would hold 4.
    EXPECT_EQ(List(5, H264SliceKind::B, 1, 10), "1 ");
}

TEST_F(H264RefsTest, KeepsWhatTheStreamSays) {
    for (uint32_t frameNum = 0; frameNum < 6; frameNum++) {
        ASSERT_TRUE(Add(frameNum));
    }
    EXPECT_EQ(List(6, H264SliceKind::P, 0), "5 4 3 2 ") << "the window of four";
    // The distance is coded less one: 6 - (1 + 1) = 4 and 6 - (3 + 1) = 2.
    ASSERT_TRUE(Add(6, {{.memory_management_control_operation = 1,
                         .difference_of_pic_nums_minus1 = 1},  // 4 goes
                        {.memory_management_control_operation = 3,
                         .difference_of_pic_nums_minus1 = 3,  // 2 stays for long, as 1
                         .index = 1}}));
    EXPECT_EQ(List(7, H264SliceKind::P, 0), "6 5 3 2 ");
    ASSERT_TRUE(Add(7, {{.memory_management_control_operation = 6, .index = 0}}));
    EXPECT_EQ(List(8, H264SliceKind::P, 0), "6 5 3 7 2 ") << "itself, before the other";
    // Operation 4 leaves the long-term indexes below 1: 2 goes, and 7 with index 0 stays.
    ASSERT_TRUE(Add(8, {{.memory_management_control_operation = 4, .index = 1}}));
    EXPECT_EQ(List(9, H264SliceKind::P, 0), "8 6 5 3 7 ");
    EXPECT_FALSE(
        Add(9, {{.memory_management_control_operation = 1, .difference_of_pic_nums_minus1 = 4}}))
        << "there is no 4";
    EXPECT_FALSE(Add(9, {{.memory_management_control_operation = 2, .index = 32}}));
    // Operation 5 drops all earlier references, and the picture itself counts as frame 0 from then
    // on.
    ASSERT_TRUE(Add(9, {{.memory_management_control_operation = 5}}));
    EXPECT_EQ(List(1, H264SliceKind::P, 0), "0 ") << "the stream counts anew";
    EXPECT_FALSE(Add(0)) << "twice the same number";
}

}  // namespace
