// Which parts of a disk its links hold.
//
// A range is `count` links from `offset` on, where 0 is the top; a count of 0 reaches to the
// bottom. A chunk is a run of sectors, a power of two long, that one bit stands for.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/disklib/diskLib.h"
#include "lib/misc/containers/bitVector.h"

// The smallest grain of the range; 128 where it has none.
[[nodiscard]] DiskLibError DiskLib_GetChunkSize(DiskLibHandle* handle, uint32_t offset,
                                                uint32_t count, uint64_t* chunkSectors);

// Up to `maxChunks` chunks from `startSector` on, which begins one. The bitmap has a bit for each,
// and is null from the disk's end on.
[[nodiscard]] DiskLibError DiskLib_GetAllocatedSectorChunks(DiskLibHandle* handle, uint32_t offset,
                                                            uint32_t count, uint64_t chunkSectors,
                                                            uint64_t startSector,
                                                            uint64_t maxChunks,
                                                            std::unique_ptr<BitVector>* bitmap);
// The whole disk, in the chunks of DiskLib_GetChunkSize.
[[nodiscard]] DiskLibError DiskLib_GetAllocatedChunksAll(DiskLibHandle* handle, uint32_t offset,
                                                         uint32_t count, uint64_t* chunkSectors,
                                                         std::unique_ptr<BitVector>* bitmap);

// The bytes of the chunks that the range holds, without those that the link `except` (if it is
// given) holds too. The progress callback is asked now and then whether to go on.
[[nodiscard]] DiskLibError DiskLibCountAllocatedBytes(DiskLibHandle* handle, uint32_t offset,
                                                      uint32_t count,
                                                      std::optional<uint32_t> except,
                                                      DiskLibProgressCallback progress,
                                                      uint64_t* bytes);

// How many of a hundred grains lie out of order in their files.
[[nodiscard]] DiskLibError DiskLib_GetFragmentation(DiskLibHandle* handle, uint32_t* percent);
