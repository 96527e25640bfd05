// Reads DMG disk images: the sectors of a disc, stored in pieces of which most are compressed.
//
// All numbers are big-endian. The last 512 bytes of the file:
//
//     offset  size  meaning
//     0       4     "koly"
//     24      16    offset and length of the data
//     216     16    offset and length of an XML property list, whose "resource-fork" has an array
//                   "blkx" of dictionaries, each with a table as its "Data"
//
// A table:
//
//     0       4     "mish"
//     8       8     first sector, of 512 bytes, that it describes
//     24      8     where its pieces begin in the data
//     200     4     number of pieces, which follow in 40 bytes each
//
// A piece:
//
//     0       4     kind (DMGExtentKind)
//     8       16    first sector, counted from the table's, and number of sectors
//     24      16    offset, counted from the table's, and length
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "lib/aiomgr/aioMgr.h"

struct DMGImage;

enum DMGStatus : int {
    DMG_OK = 0,
    DMG_OUT_OF_RANGE = 1,
    DMG_FAILED = 2,  // the file can't be read, or a piece isn't what it should be
};
using DMGDoneFn = void (*)(void* data, DMGStatus status);

// Null, with the reason in the log, for anything else than an unencrypted DMG. Blocks. The file is
// borrowed until the image is closed; its completions and the calls below must not run at the same
// time.
std::unique_ptr<DMGImage> DMG_Open(AIOHandle* file);
void DMG_Close(DMGImage* image);  // drained first. Null is allowed.

template <>
struct std::default_delete<DMGImage> {
    void operator()(DMGImage* image) const { DMG_Close(image); }
};

uint64_t DMG_GetSize(const DMGImage* image);  // bytes of the disc

// `done` runs exactly once, in the call or later in the way of the file's completions; the buffer
// must live until then. It may read again.
void DMG_Read(DMGImage* image, std::span<uint8_t> buffer, uint64_t offset, DMGDoneFn done,
              void* data);
void DMG_Drain(DMGImage* image);  // until nothing is being read
