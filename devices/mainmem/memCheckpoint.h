// The checkpoint group "memory". Its items:
//
//     align_mask, regionsCount, region*          the layout (layout.h)
//     hotSetSize, hotSet                         pages to bring back first; optional
//     MainMemDirtyPagesMappingSize, -PageMapping only for a process that takes the paging file over
//     MainMemPageZeroStateSize, MainMemKnownZero pages that needn't be read; optional
//     Memory                                     the contents, unless they have a file of their own
//
// That file (imageFile.h) is the paging file itself, renamed, where a suspend can keep it; else it
// is written at once, or for a snapshot in the background (lazyIo.h).
#pragma once

#include "qev/checkpoint/checkpoint.h"

// Their data is the device "memory".
extern const CheckpointGroupOps kMainMemCheckpointOps;
