/*
 * Keeps the reference pictures of an H.264 stream: counts each picture's output order, builds the
 * initial reference lists of slices and marks pictures as short-term or long-term references. A
 * picture goes through BeginPicture, BuildLists for its slices, Mark and then EndPicture, all on
 * one VMVAH264Refs. EndPicture has to follow Mark, because an operation may reset the numbers that
 * it saves for the next picture. Short-term pictures are kept with the latest decoded first,
 * long-term ones by rising index, and both the lists and the removal of old pictures rely on that.
 */
#include "mks/lib/vmva/h264Refs.h"

#include <algorithm>

namespace {

// ---- Order ------------------------------------------------------------------------------------

void CountOrder(VMVAH264Refs* refs, const VMVAH264SliceHeader& slice) {
    const VMVAH264SPS& sps = *slice.sps;
    VMVAH264Picture& picture = refs->current;
    if (sps.pic_order_cnt_type == 0) {
        const auto max = int64_t{1} << (sps.log2_max_pic_order_cnt_lsb_minus4 + 4);
        const int64_t lsb = slice.pic_order_cnt_lsb;
        const int64_t previous = refs->prevOrderCountLsb;
        int64_t msb = refs->prevOrderCountMsb;
        // The low bits wrapped when they jump by half their range or more. With max 16, going from
        // 14 to 2 adds 16 and gives 18; going from 2 to 14 is a step back, to -2.
        if (lsb < previous && previous - lsb >= max / 2) {
            msb += max;
        } else if (lsb > previous && lsb - previous > max / 2) {
            msb -= max;
        }
        picture.orderCount = static_cast<int32_t>(msb + lsb);
        picture.hasOrderCount = true;
        // Only reference pictures become the base for the next count.
        if (slice.nal_ref_idc != 0) {
            refs->prevOrderCountLsb = slice.pic_order_cnt_lsb;
            refs->prevOrderCountMsb = msb;
        }
    } else if (sps.pic_order_cnt_type == 2) {
        refs->frameNumOffset = refs->prevFrameNumOffset;
        // A smaller frame_num means that it wrapped: with a maximum of 16, 0 after 15 gets the
        // offset 16 and the order 32, or 31 when it isn't a reference.
        if (slice.frame_num < refs->prevFrameNum) {
            refs->frameNumOffset += sps.GetMaxFrameNum();
        }
        const int64_t order = 2 * (refs->frameNumOffset + slice.frame_num);
        picture.orderCount = static_cast<int32_t>(slice.nal_ref_idc != 0 ? order : order - 1);
        picture.hasOrderCount = true;
    }
}

// ---- Marking ----------------------------------------------------------------------------------

std::vector<VMVAH264Picture>::iterator FindShortTerm(VMVAH264Refs* refs, uint32_t frameNum) {
    return std::ranges::find(refs->shortTerm, frameNum, &VMVAH264Picture::frame_num);
}

void DropLongTerm(VMVAH264Refs* refs, uint32_t index) {
    std::erase_if(refs->longTerm, [&](const auto& entry) { return entry.index == index; });
}

// Replaces the picture that has this index, if any, and inserts in order, which upper_bound needs
// the next time.
void StoreLongTerm(VMVAH264Refs* refs, uint32_t index, const VMVAH264Picture& picture) {
    DropLongTerm(refs, index);
    const auto behind =
        std::ranges::upper_bound(refs->longTerm, index, {}, &VMVAH264Refs::LongTerm::index);
    refs->longTerm.insert(behind, {index, picture});
}

// Where Mark leaves the current picture. LongTerm means that it is stored already and mustn't join
// the short-term ones.
enum class CurrentPicture { ShortTerm, LongTerm };

// False when the operation can't be done.
bool Apply(VMVAH264Refs* refs, const H264Marking& marking, const H264MarkingOperation& operation,
           CurrentPicture* kind) {
    const uint32_t code = operation.memory_management_control_operation;
    const uint32_t index = operation.index;
    // The subtraction may go below zero; the mask brings it back, as maxFrameNum is a power of
    // two. With 16, current 2 and a coded difference of 3, it is 2 - 4, thus 14.
    const uint32_t frameNum =
        (refs->current.frame_num - (operation.difference_of_pic_nums_minus1 + 1)) &
        (marking.maxFrameNum - 1);
    if ((code == 2 || code == 3 || code == 4 || code == 6) && index >= VMVAH264Refs::kMaxLongTerm) {
        return false;
    }
    switch (code) {
        case 1:
        case 3: {
            const auto found = FindShortTerm(refs, frameNum);
            if (found == refs->shortTerm.end()) {
                return false;
            }
            const VMVAH264Picture picture = *found;
            refs->shortTerm.erase(found);
            if (code == 3) {
                StoreLongTerm(refs, index, picture);
            }
            return true;
        }
        case 2:
            DropLongTerm(refs, index);
            return true;
        case 4:
            // The index is the new maximum plus 1 here: 2 keeps the indices 0 and 1, and 0 drops
            // them all.
            std::erase_if(refs->longTerm, [&](const auto& entry) { return entry.index >= index; });
            return true;
        case 5:
            // The stream counts from this picture on as from an IDR picture.
            refs->shortTerm.clear();
            refs->longTerm.clear();
            refs->prevOrderCountMsb = 0;
            refs->prevOrderCountLsb = 0;
            refs->frameNumOffset = 0;
            // Mark stores the picture under this number, and EndPicture saves it as the previous
            // one.
            refs->current.frame_num = 0;
            refs->current.orderCount = 0;
            return true;
        case 6:
            StoreLongTerm(refs, index, refs->current);
            *kind = CurrentPicture::LongTerm;
            return true;
        default:
            return true;
    }
}

}  // namespace

// ---- Pictures ---------------------------------------------------------------------------------

void VMVAH264Refs_BeginPicture(VMVAH264Refs* refs, const VMVAH264SliceHeader& slice) {
    if (slice.isIDR) {
        // Serials go on across IDR pictures, so that a new picture never gets the serial of an
        // earlier one.
        const uint64_t serial = refs->nextSerial;
        *refs = {};
        refs->nextSerial = serial;
    }
    refs->current = {.frame_num = slice.frame_num, .serial = refs->nextSerial++};
    CountOrder(refs, slice);
    for (VMVAH264Picture& picture : refs->shortTerm) {
        // Pictures with a larger frame_num than the current one are from before the wrap. With a
        // maximum of 16 and current 1, 15 becomes -1 and sorts behind 0.
        picture.frameNumWrap = static_cast<int32_t>(picture.frame_num);
        if (picture.frame_num > slice.frame_num) {
            picture.frameNumWrap -= static_cast<int32_t>(slice.sps->GetMaxFrameNum());
        }
    }
}

void VMVAH264Refs_EndPicture(VMVAH264Refs* refs) {
    refs->prevFrameNumOffset = refs->frameNumOffset;
    refs->prevFrameNum = refs->current.frame_num;
}

void VMVAH264Refs_BuildLists(const VMVAH264Refs& refs, const VMVAH264SliceHeader& slice,
                             H264RefLists* lists) {
    lists->at(0).clear();
    lists->at(1).clear();
    if (slice.IsIntra()) {
        return;
    }
    const bool isB = slice.GetKind() == H264SliceKind::B;
    for (size_t i = 0; i < (isB ? 2 : 1); i++) {
        std::vector<VMVAH264Picture>& list = lists->at(i);
        list = refs.shortTerm;
        if (isB) {
            // Towards the past first in list 0, towards the future in list 1; the nearest first.
            const int32_t now = refs.current.orderCount;
            // With now at 4 and references at 0, 2, 6 and 8, list 0 becomes 2 0 6 8 and list 1
            // becomes 6 8 2 0.
            const auto later = std::partition(list.begin(), list.end(), [&](const auto& picture) {
                return (picture.orderCount <= now) == (i == 0);
            });
            const auto falling = std::ranges::greater();
            const auto order = &VMVAH264Picture::orderCount;
            if (i == 0) {
                std::ranges::sort(list.begin(), later, falling, order);
                std::ranges::sort(later, list.end(), {}, order);
            } else {
                std::ranges::sort(list.begin(), later, {}, order);
                std::ranges::sort(later, list.end(), falling, order);
            }
        } else {
            std::ranges::sort(list, std::ranges::greater(), &VMVAH264Picture::frameNumWrap);
        }
        for (const auto& entry : refs.longTerm) {
            list.push_back(entry.picture);
        }
    }
    // The standard compares the whole lists, before they are cut.
    if (isB && lists->at(1).size() > 1 && lists->at(0) == lists->at(1)) {
        // The lists are equal when, for example, all references are in the past; the swap gives
        // list 1 another first entry.
        std::swap(lists->at(1)[0], lists->at(1)[1]);
    }
    for (size_t i = 0; i < lists->size(); i++) {
        auto& list = lists->at(i);
        // This only cuts: a list with fewer pictures than active references stays short.
        list.resize(std::min<size_t>(list.size(), slice.numActive[i]));
    }
}

void VMVAH264Refs_GetMarking(const VMVAH264SliceHeader& slice, H264Marking* marking) {
    marking->isReference = slice.nal_ref_idc != 0;
    marking->isIDR = slice.isIDR;
    marking->long_term_reference_flag = slice.long_term_reference_flag;
    marking->adaptive_ref_pic_marking_mode_flag = slice.adaptive_ref_pic_marking_mode_flag;
    marking->maxFrameNum = slice.sps->GetMaxFrameNum();
    marking->max_num_ref_frames = slice.sps->max_num_ref_frames;
    marking->numOperations = slice.numMarkingOperations;
    std::copy_n(slice.markingOperations.begin(), slice.numMarkingOperations,
                marking->operations.begin());
}

bool VMVAH264Refs_Mark(VMVAH264Refs* refs, const H264Marking& marking) {
    if (!marking.isReference) {
        return true;
    }
    CurrentPicture kind = CurrentPicture::ShortTerm;
    if (marking.isIDR) {
        if (marking.long_term_reference_flag) {
            StoreLongTerm(refs, 0, refs->current);
            kind = CurrentPicture::LongTerm;
        }
    } else if (marking.adaptive_ref_pic_marking_mode_flag) {
        for (uint32_t i = 0; i < marking.numOperations; i++) {
            if (!Apply(refs, marking, marking.operations[i], &kind)) {
                return false;
            }
        }
    } else if (!refs->shortTerm.empty() &&
               refs->shortTerm.size() + refs->longTerm.size() >= marking.max_num_ref_frames) {
        // Without operations the window slides: the last entry is the one stored first, and it
        // makes room for the current picture. Long-term pictures count towards the limit but
        // aren't removed here.
        refs->shortTerm.pop_back();
    }
    if (kind == CurrentPicture::LongTerm) {
        return true;
    }
    // FindShortTerm identifies a picture by frame_num alone, so a second one with the same number
    // is refused.
    if (FindShortTerm(refs, refs->current.frame_num) != refs->shortTerm.end() ||
        refs->shortTerm.size() == VMVAH264Refs::kMaxShortTerm) {
        return false;
    }
    refs->shortTerm.insert(refs->shortTerm.begin(), refs->current);
    return true;
}
