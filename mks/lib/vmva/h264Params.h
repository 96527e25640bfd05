// Builds the records that decoders take (videoBuffers.h) from what was read of a stream.
#pragma once

#include "mks/lib/vmva/h264Refs.h"
#include "mks/lib/vmva/videoBuffers.h"

// The reference frames of a picture, in the order of RefFrameList.
using H264FrameList = std::vector<VMVAH264Picture>;

// CurrPic gets the index of `refs.current`.
void VMVAH264_BuildPicParams(const VMVAH264SliceHeader& slice, const VMVAH264Refs& refs,
                             DXVA_PicParams_H264* picture, H264FrameList* frames);
void VMVAH264_BuildMatrices(const VMVAH264PPS& pps, DXVA_Qmatrix_H264* matrices);
void VMVAH264_BuildSlice(const VMVAH264SliceHeader& slice, const H264RefLists& lists,
                         const H264FrameList& frames, DXVA_Slice_H264_Long* record);
