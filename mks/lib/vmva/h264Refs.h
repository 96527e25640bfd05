// The reference pictures of an H.264 stream: their order, the lists of a slice, and which of them
// stay (ITU-T H.264, 8.2.1, 8.2.4 and 8.2.5), for progressive frames.
//
//     VMVAH264Refs_BeginPicture(refs, slice);          of the first slice; counts the order
//     VMVAH264Refs_BuildLists(refs, slice, lists);     of any slice
//     VMVAH264Refs_Mark(refs, marking);                when the picture has been decoded
//     VMVAH264Refs_EndPicture(refs);
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "mks/lib/vmva/h264Parser.h"

struct VMVAH264Picture {
    uint32_t frame_num;
    int32_t orderCount;    // PicOrderCnt, the same for both fields
    bool hasOrderCount;    // it is known: for types 0 and 2
    uint8_t pictureIndex;  // by which the decoder knows it
    uint64_t serial;       // tells the pictures of a stream apart
    int32_t frameNumWrap;  // FrameNumWrap, relative to the current picture
    bool operator==(const VMVAH264Picture& other) const { return serial == other.serial; }
};

struct VMVAH264Refs {
    static constexpr size_t kMaxShortTerm = 32;
    static constexpr size_t kMaxLongTerm = 32;

    VMVAH264Picture current = {};
    std::vector<VMVAH264Picture> shortTerm;  // newest first
    struct LongTerm {
        uint32_t index;  // LongTermFrameIdx
        VMVAH264Picture picture;
    };
    std::vector<LongTerm> longTerm;  // by index

    // What the order of the next picture is counted from.
    int64_t prevOrderCountMsb = 0;
    uint32_t prevOrderCountLsb = 0;
    int64_t frameNumOffset = 0;
    int64_t prevFrameNumOffset = 0;
    uint32_t prevFrameNum = 0;
    uint64_t nextSerial = 0;
};

void VMVAH264Refs_BeginPicture(VMVAH264Refs* refs, const VMVAH264SliceHeader& slice);
void VMVAH264Refs_EndPicture(VMVAH264Refs* refs);

// The pictures that a slice predicts from, as many as it uses and there are.
using H264RefLists = std::array<std::vector<VMVAH264Picture>, 2>;
void VMVAH264Refs_BuildLists(const VMVAH264Refs& refs, const VMVAH264SliceHeader& slice,
                             H264RefLists* lists);

// What a picture's last slice says about its references, kept until the picture has been decoded.
struct H264Marking {
    bool isReference;
    bool isIDR;
    bool long_term_reference_flag;
    bool adaptive_ref_pic_marking_mode_flag;
    uint32_t maxFrameNum;
    uint32_t max_num_ref_frames;
    uint32_t numOperations;
    std::array<H264MarkingOperation, H264_MAX_MARKING_OPERATIONS> operations;
};
void VMVAH264Refs_GetMarking(const VMVAH264SliceHeader& slice, H264Marking* marking);
// False when the stream names pictures that aren't there; the lists stay as far as they were
// changed.
[[nodiscard]] bool VMVAH264Refs_Mark(VMVAH264Refs* refs, const H264Marking& marking);
