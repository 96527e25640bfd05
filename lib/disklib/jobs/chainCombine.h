// The copying of a combine, and what it does to the descriptors. Inside the library only.
//
// The sources are never changed, and the destination only where they hide it. So the chain shows
// the same contents at every moment, and the destination does too once the job has succeeded.
#pragma once

#include <functional>

#include "lib/disklib/diskChain.h"

struct DiskChainCombineParams {
    DiskLinkRange range;  // at least two links; the last is the destination
    uint64_t chunkSectors;
    DiskLibProgressCallback progress;
    // Neither is called with the chain's lock held. The first asks for the next chunk to be issued,
    // and the second runs once, at the end.
    std::function<void()> chunkReady;
    std::function<void(DiskLibError)> done;
};

// What would stop a combine of the range before it has changed anything.
[[nodiscard]] DiskLibError DiskChainCheckCombine(const DiskChain& chain, DiskLinkRange range);
// Sets the job up, for DiskChainCombineNextChunk. After a failure `done` doesn't run.
[[nodiscard]] DiskLibError DiskChainCombine(DiskChain* chain, DiskChainCombineParams params);
// Goes on until a chunk has to wait for its I/O. While the chain is being polled the call is only
// noted, or the poll would last as long as the job; DiskChainCombineCatchUp makes up for it.
enum class DiskChainIssue { Now, UnlessPolling };
[[nodiscard]] DiskLibError DiskChainCombineNextChunk(DiskChain* chain, DiskChainIssue when);
void DiskChainCombineCatchUp(DiskChain* chain);
// Waits for the chunk that is under way. `done` has been called afterwards.
[[nodiscard]] DiskLibError DiskChainCombineCancel(DiskChain* chain);

// The descriptors' part alone, for data that has been copied by other means.
[[nodiscard]] DiskLibError DiskChainFixDescriptorAfterCombine(DiskLinkRange range);
