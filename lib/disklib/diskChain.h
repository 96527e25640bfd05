// A chain: the open links of a disk, and the way of a request through them. Inside the library
// only.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/diskLink.h"

struct DiskChainCombineState;

// Each link is a file that stays open, and a repair opens the chain anew for each. Users are warned
// long before (disk.maxNumLinks).
inline constexpr size_t kDiskChainMostLinks = 500;

struct DiskChain {
    DiskLink* Top() const { return links.front().get(); }
    DiskLink* Bottom() const { return links.back().get(); }
    uint64_t Capacity() const { return Top()->capacity; }
    // A chain that isn't complete lacks the parents of its bottom link.
    bool IsComplete() const { return Bottom()->IsRoot(); }

    DiskChainLock lock;
    std::vector<std::unique_ptr<DiskLink>> links;    // top first
    std::shared_ptr<DiskChainCombineState> combine;  // while one runs; under `lock`
    std::atomic<uint32_t> pollers = 0;               // threads inside DiskChainPoll
};

// `path` is a full one, or an address. A parent that can't be opened gives OPENPARENT, unless the
// cause is one that the caller can act on: NOSPACE, NEEDKEY, TOOMANYOPENFILES. One that is
// needed for reading but isn't named gives PARTIALCHAIN.
[[nodiscard]] DiskLibError DiskChainOpen(const std::string& path, uint32_t openFlags,
                                         const KeySafeUserRing* ring,
                                         std::unique_ptr<DiskChain>* chain);
// Closes all links, whatever fails.
DiskLibError DiskChainClose(std::unique_ptr<DiskChain> chain);

// Moves the links of `parent` below those of `child`. Neither has requests running.
[[nodiscard]] DiskLibError DiskChainAttach(DiskChain* parent, DiskChain* child);

// `count` links from `offset` on, where 0 is the top. Empty when that is not inside the chain.
using DiskLinkRange = std::span<const std::unique_ptr<DiskLink>>;
DiskLinkRange DiskChainRange(const DiskChain& chain, uint32_t offset, uint32_t count);

// ---- Requests --------------------------------------------------------------------------------
//
// The outcome is credited to the counter. Both take the chain's lock.

// Reads the disk as `link` and the links below it present it, or writes to `link`. A write may be
// one without data (IOV_ZERO_MARKER), which writes zeros. `flags` are DiskRouteFlags.
void DiskChainRWv(DiskLink* link, const IOVector& request, DiskLibIOCounter* counter,
                  uint32_t flags);

// Finds what the links from `top` down to `floor`, which is left out and may be null, have of a
// range: as data, or as zeros that hide what lies below. The runs come in any order.
struct DiskChainRun {
    uint64_t start;
    uint64_t count;
};
struct DiskChainMap {
    const DiskLink* floor = nullptr;
    std::vector<DiskChainRun> runs;
};
void DiskChainMapRange(DiskLink* top, DiskChainRun range, DiskChainMap* map,
                       DiskLibIOCounter* counter);

// Sorts them, and joins those that touch or overlap.
void DiskChainJoinRuns(std::vector<DiskChainRun>* runs);

// ---- Waiting: never with the chain's lock held -----------------------------------------------

void DiskChainPoll(DiskChain* chain);

// The completion of whoever waits. Its client data is a DiskLibResultSlot.
struct DiskLibResultSlot {
    std::atomic<bool> done = false;
    DiskLibError result = DISKLIB_SUCCESS;
};
void DiskLibAsyncDone(void* slot, DiskLibError result);
// Drives the chain's I/O until the slot is filled, also by another thread.
DiskLibError DiskChainWait(DiskChain* chain, const DiskLibResultSlot& slot);

[[nodiscard]] DiskLibError DiskChainSync(DiskChain* chain);
[[nodiscard]] DiskLibError DiskChainSetIOMode(DiskChain* chain, uint32_t mode);

// Writes the metadata that a periodic policy has held back. It does not wait.
void DiskChainRestoreIOMode(DiskChain* chain);

// ---- The database ----------------------------------------------------------------------------

[[nodiscard]] DiskLibError DiskChainDBGet(const DiskChain& chain, const std::string& name,
                                          DiskLibDBRule rule, std::optional<std::string>* value);
[[nodiscard]] DiskLibError DiskChainDBChangeMany(DiskChain* chain,
                                                 const std::vector<DiskLinkDBChange>& changes,
                                                 DiskLibDBRule rule, DiskLibDBWrite write);
