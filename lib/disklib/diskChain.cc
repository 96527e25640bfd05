// Opening the links of a disk, and serving the pieces that a link doesn't hold.
#include "lib/disklib/diskChain.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <unordered_set>

#include "lib/disklib/diskPath.h"
#include "lib/log/log.h"

namespace {

// ---- Opening ---------------------------------------------------------------------------------

uint32_t FlagsOfLink(uint32_t openFlags, size_t index) {
    // Index 0 is the top. With OPEN_FIRST_PARENT_RW, links 0 and 1 keep the caller's flags and
    // links from 2 on become read-only.
    const bool asCaller = index == 0 || (openFlags & OPEN_NO_RDONLY_PARENTS) ||
                          (index == 1 && (openFlags & OPEN_FIRST_PARENT_RW));
    return asCaller ? openFlags : openFlags | OPEN_RDONLY;
}

// `path` ends up naming the link that failed.
DiskLibError OpenLinks(DiskChain* chain, uint32_t openFlags, const KeySafeUserRing* ring,
                       std::string* path) {
    // OPEN_FIRST_PARENT_RW makes one exception to read-only parents. It contradicts a read-only
    // open, and has no meaning where no parent is made read-only.
    if ((openFlags & OPEN_FIRST_PARENT_RW) &&
        (openFlags & (OPEN_RDONLY | OPEN_NO_RDONLY_PARENTS))) {
        return DISKLIB_INVAL;
    }
    // One context serves all links, so they share the lock inside the chain. The chain must
    // therefore stay at its address while its links are in use.
    DescriptorOpenContext context = {.ring = ring, .lock = &chain->lock};
    std::unordered_set<std::string> visited;
    // A path seen before ends the loop, so links that name each other as A, B, A stop before A is
    // opened a second time. Only the strings are compared. A cycle whose paths keep changing is
    // ended by the limit on links.
    while (visited.insert(*path).second) {
        if (chain->links.size() == kDiskChainMostLinks) {
            Log("DISKLIB-CHAIN :\"%s\": More than %zu links.\n",
                DiskLibPathForLog(chain->Top()->Path()).c_str(), kDiskChainMostLinks);
            return DISKLIB_TOOMANYREDO;
        }
        DiskLink* child = chain->links.empty() ? nullptr : chain->Bottom();
        std::unique_ptr<DiskLink> opened;
        DiskLibError error =
            DiskLinkOpen(*path, FlagsOfLink(openFlags, chain->links.size()), &context, &opened);
        if (DiskLib_Failed(error)) {
            // Errors of the top link are returned as they are. For a parent, only those the caller
            // can act on pass through, and the rest become OPENPARENT after the real cause is
            // logged.
            if (child == nullptr || error == DISKLIB_NOSPACE || error == DISKLIB_NEEDKEY ||
                error == DISKLIB_TOOMANYOPENFILES) {
                return error;
            }
            Log("DISKLIB-CHAIN :\"%s\": Failed to open parent \"%s\": %s.\n",
                DiskLibPathForLog(chain->Top()->Path()).c_str(), DiskLibPathForLog(*path).c_str(),
                DiskLib_Err2String(error));
            return DISKLIB_OPENPARENT;
        }
        // The chain owns the link before the attach check, so a link that is refused is still
        // closed along with the others. `child` stays valid when the vector grows, because it
        // points to the link and not to the vector's element.
        DiskLink* link = chain->links.emplace_back(std::move(opened)).get();
        if (child != nullptr) {
            error = DiskLinkIsAttachPossible(*link, child);
            child->parent = link;
        }
        const std::string& hint = link->Contents().parentFileNameHint;
        if (DiskLib_Failed(error) || !(openFlags & OPEN_PARENT)) {
            return error;
        }
        if (hint.empty()) {
            // Zeros would be read in place of all that the nameless parent holds.
            const bool hasHoles =
                !link->IsRoot() &&
                DiskLib_CreateTypeHas(link->Contents().createType, DISKLIB_HAS_ALLOCATION_MAP);
            // A link with an allocation map can tell that a piece is absent, and would have to ask
            // the parent for it. With OPEN_NOIO nothing is read, so the incomplete chain is
            // accepted.
            return hasHoles && !(openFlags & OPEN_NOIO) ? DISKLIB_PARTIALCHAIN : DISKLIB_SUCCESS;
        }
        error = DiskLib_ResolveParentPath(link->Path(), hint, path);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-CHAIN : %s: Failed to get full path for '%s'.\n", "DiskChainOpen",
                hint.c_str());
            return error;
        }
        // This only logs. The next try to insert the path fails and ends the loop.
        if (*path == link->Path()) {
            Log("DISKLIB-CHAIN : Disk '%s' points to itself as parent\n", path->c_str());
        }
    }
    return DISKLIB_INVALIDDISK;
}

// ---- Requests --------------------------------------------------------------------------------

IOVector InLinkSectors(const DiskExtent& extent, IOVector piece) {
    // Pieces count sectors from the start of their extent, but a link counts from its own start.
    // Sector 10 of an extent that starts at 2048 is sector 2058 of the link, and the parent is
    // asked for that one.
    piece.startSector += extent.startSector;
    return piece;
}

// Entries that all name the buffer of zeros let a sparse extent store the write as a mark.
void WriteZeros(DiskExtent* extent, const DiskRoute& route, IOVector piece,
                DiskLibIOCounter* counter) {
    std::vector<iovec> entries(
        (piece.numBytes + DISKLIB_ZERO_BUFFER_SIZE - 1) / DISKLIB_ZERO_BUFFER_SIZE,
        {DiskLibZeroBuffer(), DISKLIB_ZERO_BUFFER_SIZE});
    // The first entry takes the remainder, and the others are full. If the buffer had 4096 bytes,
    // 10240 bytes would give three entries of 2048, 4096 and 4096. Taking 1 off and adding it
    // again keeps an exact multiple at a full entry instead of an empty one. The piece must have
    // at least one byte.
    entries.front().iov_len = (piece.numBytes - 1) % DISKLIB_ZERO_BUFFER_SIZE + 1;
    piece.entries = entries.data();
    piece.numEntries = static_cast<uint32_t>(entries.size());
    piece.allocEntries = nullptr;
    DiskExtent_RWv(extent, route, piece, counter);
}

// Decides what happens to one piece of a request, given where the extent says its content comes
// from. `route.link` is the link that is being served, and a root has no parent to show through.
// Each branch either hands the counter on or credits the piece's bytes itself. A branch that did
// neither would leave the request without an outcome, and one that did both would credit it twice.
void DiskChainParentIO(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
                       DiskLibIOCounter* counter, DiskPieceSource source) {
    const auto* link = static_cast<const DiskLink*>(route.link);
    const bool isOwn = source == DiskPieceSource::Extent;
    const bool parentShows = source == DiskPieceSource::Parent && !link->IsRoot();
    if (!piece.read) {
        // Data goes to the extent as it is if the extent already holds the piece, without a scan
        // for zeros. Elsewhere, zeros need storing only if a parent would show through. Where the
        // piece already reads as zeros, the write is credited and nothing is stored.
        if (!IOV_IsZeroMarker(&piece) && (isOwn || !IOV_IsZero(&piece))) {
            DiskExtent_RWv(extent, route, piece, counter);
        } else if (isOwn || parentShows) {
            WriteZeros(extent, route, piece, counter);
        } else {
            DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
        }
    } else if (isOwn) {
        DiskExtent_RWv(extent, route, piece, counter);
    } else if (parentShows && link->parent != nullptr) {
        DiskLinkRWv(link->parent, route, InLinkSectors(*extent, piece), counter);
    } else if (parentShows && (route.flags & ROUTE_NEEDS_PARENT)) {
        // The parent's content is unknown here, so a route that needs it gets an error instead of
        // the zeros below.
        DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_PARTIALCHAIN);
    } else {
        IOV_Zero(&piece);
        DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
    }
}

// DiskRoute::findData.
void FindData(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
              DiskLibIOCounter* counter, DiskPieceSource source) {
    // The hook is a flag that is only ever raised, so one piece with data is enough for the whole
    // request. A piece that belongs to an absent parent counts as data, since nobody can tell that
    // it is empty.
    auto* const hasData = static_cast<bool*>(route.hook);
    const auto* link = static_cast<const DiskLink*>(route.link);
    if (source == DiskPieceSource::Parent && !link->IsRoot() && link->parent != nullptr) {
        DiskLinkRWv(link->parent, route, InLinkSectors(*extent, piece), counter);
        return;
    }
    *hasData |=
        source == DiskPieceSource::Extent || (source == DiskPieceSource::Parent && !link->IsRoot());
    DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
}

// Records a piece at the first link that decides its content, and otherwise asks the next one
// down. The walk ends without a run at the floor or where there is no parent. Sectors are noted
// relative to the link, so runs from different links can be compared and joined.
void NotePiece(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
               DiskLibIOCounter* counter, DiskPieceSource source) {
    auto* map = static_cast<DiskChainMap*>(route.hook);
    DiskLink* parent = static_cast<const DiskLink*>(route.link)->parent;
    if (source != DiskPieceSource::Parent) {
        map->runs.push_back({extent->startSector + piece.startSector, piece.numSectors});
    } else if (parent != nullptr && parent != map->floor) {
        DiskLinkRWv(parent, route, InLinkSectors(*extent, piece), counter);
        return;
    }
    DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
}

// ---- The database ----------------------------------------------------------------------------

// Names that a link never inherits.
constexpr std::string_view kPerLinkNames[] = {DDB_RESUME_CONSOLIDATE_SECTOR,
                                              DDB_CONSOLIDATE_DEST_FILENAME,
                                              DDB_KM_FILTERS,
                                              DDB_SIDECARS,
                                              DDB_IOFILTERS,
                                              DDB_IOFILTERS_DIRTY,
                                              DDB_IOFILTERS_COPY,
                                              DDB_NATIVE_LINKED_CLONE_FLAG};
// What a chain without its base may write, and what it may report as missing. Names of managed
// disks count among both.
constexpr std::string_view kPartialWritableNames[] = {DDB_DELETABLE_FLAG,
                                                      DDB_LONG_CONTENT_ID,
                                                      DDB_GRAIN,
                                                      DDB_LOGICAL_SECTOR_SIZE,
                                                      DDB_PHYSICAL_SECTOR_SIZE,
                                                      DDB_DIGEST_FILENAME,
                                                      DDB_DIGEST_TYPE,
                                                      DDB_IS_DIGEST,
                                                      DDB_OBJECT_PARENT_URI,
                                                      DDB_KM_FILTERS,
                                                      DDB_SIDECARS,
                                                      DDB_NATIVE_PARENT_HINT,
                                                      DDB_IOFILTERS,
                                                      DDB_IOFILTERS_DIRTY,
                                                      DDB_IOFILTERS_COPY,
                                                      DDB_ABANDONED_PARENT_URI};
constexpr std::string_view kPartialOptionalNames[] = {DDB_DELETABLE_FLAG, DDB_LONG_CONTENT_ID,
                                                      DDB_IS_DIGEST};

// A name matches either exactly or by belonging to the family that shares the prefix.
bool IsListed(std::string_view name, std::span<const std::string_view> names,
              std::string_view prefix) {
    return name.starts_with(prefix) || std::ranges::find(names, name) != names.end();
}

}  // namespace

// Sets `result` only on success. OpenLinks moves `current` along the chain, so the log names the
// link that failed and not the one the caller asked for.
DiskLibError DiskChainOpen(const std::string& path, uint32_t openFlags, const KeySafeUserRing* ring,
                           std::unique_ptr<DiskChain>* result) {
    auto chain = std::make_unique<DiskChain>();
    std::string current = path;
    const DiskLibError error = OpenLinks(chain.get(), openFlags, ring, &current);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : \"%s\" : failed to open (%s).\n", DiskLibPathForLog(current).c_str(),
            DiskLib_Err2String(error));
        for (const std::unique_ptr<DiskLink>& link : chain->links) {
            link->descriptor.dirty = false;  // a disk that is refused is left as it is
        }
        // What closing returns is dropped, because the caller needs the reason why opening failed.
        DiskChainClose(std::move(chain));
        return error;
    }
    *result = std::move(chain);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainClose(std::unique_ptr<DiskChain> chain) {
    DiskChainPoll(chain.get());
    DiskLibError result = DISKLIB_SUCCESS;
    for (std::unique_ptr<DiskLink>& link : chain->links) {
        // Each link is moved out and leaves a null pointer behind, so nothing may walk the links
        // from here on.
        result = DiskLib_FirstError(DiskLinkClose(std::move(link)), result);
    }
    return result;
}

DiskLibError DiskChainAttach(DiskChain* parent, DiskChain* child) {
    const DiskChainLockScope scope(&child->lock);
    // The child's lock is taken first. Other code that holds both has to keep this order, or two
    // threads could wait for each other.
    const DiskChainLockScope parentScope(&parent->lock);
    // The check comes before any change, so a refusal leaves both chains as they were.
    const DiskLibError error = DiskLinkIsAttachPossible(*parent->Top(), child->Bottom());
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : %s: Failed to attach: %s (%s, 0x%x)\n", __func__, "",
            DiskLib_Err2String(error), error);
        return error;
    }
    child->Bottom()->parent = parent->Top();
    for (std::unique_ptr<DiskLink>& link : parent->links) {
        // Links and extents point to the lock of the chain they came from. Left alone, they would
        // no longer exclude requests that hold the child's lock, and would dangle once the parent
        // chain is destroyed.
        link->lock = &child->lock;
        for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
            extent->lock = &child->lock;
        }
        child->links.push_back(std::move(link));
    }
    // Moving left null pointers here. The parent chain is now empty, so its Top() and Bottom()
    // must not be called any more.
    parent->links.clear();
    return DISKLIB_SUCCESS;
}

DiskLinkRange DiskChainRange(const DiskChain& chain, uint32_t offset, uint32_t count) {
    // The sum is formed in 64 bits. In 32 bits, an offset of 4294967295 and a count of 2 would
    // wrap to 1 and pass.
    if (uint64_t{offset} + count > chain.links.size()) {
        return {};
    }
    return DiskLinkRange(chain.links).subspan(offset, count);
}

void DiskChainRWv(DiskLink* link, const IOVector& request, DiskLibIOCounter* counter,
                  uint32_t flags) {
    const DiskChainLockScope scope(link->lock);
    DiskLinkRWv(link,
                {.forward = DiskChainParentIO,
                 .flags = flags,
                 .findData = (flags & ROUTE_HIDDEN) != 0 ? nullptr : FindData},
                request, counter);
}

void DiskChainMapRange(DiskLink* top, DiskChainRun range, DiskChainMap* map,
                       DiskLibIOCounter* counter) {
    // The request carries a marker in place of a buffer, because NotePiece looks only at sectors.
    // The byte count is still that of the whole range, as it is what the pieces credit to the
    // counter.
    iovec marker = {IOV_ZERO_MARKER, 0};
    const IOVector request = {range.start, range.count, range.count * DISKLIB_SECTOR_SIZE, 1, true,
                              &marker,     nullptr};
    const DiskChainLockScope scope(top->lock);
    DiskLinkRWv(top, {.forward = NotePiece, .hook = map}, request, counter);
}

void DiskChainJoinRuns(std::vector<DiskChainRun>* runs) {
    std::ranges::sort(*runs, {}, &DiskChainRun::start);
    std::vector<DiskChainRun> joined;
    for (const DiskChainRun& run : *runs) {
        // Runs that only touch are joined too. From {0,8}, {4,2}, {8,8} and {20,4} come {0,16} and
        // {20,4}.
        if (joined.empty() || run.start > joined.back().start + joined.back().count) {
            joined.push_back(run);
        } else {
            // The larger count wins, since a run inside the previous one must not shorten it:
            // {4,2} after {0,8} leaves 8.
            joined.back().count =
                std::max(joined.back().count, run.start + run.count - joined.back().start);
        }
    }
    *runs = std::move(joined);
}

void DiskChainPoll(DiskChain* chain) {
    // The walk below takes no lock of its own, so the links must not be moved or removed while
    // this count is above zero.
    chain->pollers++;
    // A completion in one link may issue requests to another.
    for (bool progressed = true; progressed;) {
        progressed = false;
        for (const std::unique_ptr<DiskLink>& link : chain->links) {
            // The |= polls every link even after one has progressed. Only a full pass without
            // progress ends the loop.
            progressed |= DiskLinkPoll(link.get());
        }
    }
    chain->pollers--;
}

void DiskLibAsyncDone(void* clientData, DiskLibError result) {
    auto* slot = static_cast<DiskLibResultSlot*>(clientData);
    // The result has to be stored before the flag, whose release pairs with the acquire in
    // DiskChainWait. Once the flag is set the waiter may return and drop the slot, so nothing may
    // touch it afterwards.
    slot->result = result;
    slot->done.store(true, std::memory_order_release);
}

DiskLibError DiskChainWait(DiskChain* chain, const DiskLibResultSlot& slot) {
    // When another thread is completing it may issue more, which only polling would finish. So
    // this can't sleep until it is woken.
    constexpr std::chrono::microseconds kPause{50};
    while (!slot.done.load(std::memory_order_acquire)) {
        DiskChainPoll(chain);
        // Checked again so that a completion found by this very poll returns without the pause.
        if (!slot.done.load(std::memory_order_acquire)) {
            std::this_thread::sleep_for(kPause);
        }
    }
    return slot.result;
}

DiskLibError DiskChainSync(DiskChain* chain) {
    DiskLibError result = DISKLIB_SUCCESS;
    for (const std::unique_ptr<DiskLink>& link : chain->links) {
        // A failure doesn't stop the loop, so the remaining links are still synced.
        result = DiskLib_FirstError(DiskLinkSync(link.get()), result);
    }
    return result;
}

DiskLibError DiskChainSetIOMode(DiskChain* chain, uint32_t mode) {
    for (const std::unique_ptr<DiskLink>& link : chain->links) {
        const DiskLibError error = DiskLinkSetIOMode(link.get(), mode);
        // Unlike a sync, this stops at the first failure. The links above the failing one keep the
        // new mode.
        if (DiskLib_Failed(error)) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

void DiskChainRestoreIOMode(DiskChain* chain) {
    const DiskChainLockScope scope(&chain->lock);
    for (const std::unique_ptr<DiskLink>& link : chain->links) {
        for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
            DiskExtent_RestoreIOMode(extent.get());
        }
    }
}

DiskLibError DiskChainDBGet(const DiskChain& chain, const std::string& name, DiskLibDBRule rule,
                            std::optional<std::string>* value) {
    // The chain is const here, so its lock is reached through the top link, which points to the
    // same one.
    const DiskChainLockScope scope(chain.Top()->lock);
    for (const std::unique_ptr<DiskLink>& link : chain.links) {
        const DiskLibError error = DiskLinkDBGet(*link, name, value);
        // The value nearest the top wins. A per-link name is answered by the top link alone, even
        // when it has no value there and a parent does.
        if (DiskLib_Failed(error) || *value ||
            IsListed(name, kPerLinkNames, DDB_FCD_SNAPSHOT_PREFIX)) {
            return error;
        }
    }
    // No link has the name, but an absent parent might. The strict rule reports that as an error,
    // except for names whose absence is acceptable.
    const bool unknown = rule == DiskLibDBRule::Strict && !chain.IsComplete() &&
                         !IsListed(name, kPartialOptionalNames, DDB_FCD_PREFIX);
    return unknown ? DISKLIB_PARTIALCHAIN : DISKLIB_SUCCESS;
}

DiskLibError DiskChainDBChangeMany(DiskChain* chain, const std::vector<DiskLinkDBChange>& changes,
                                   DiskLibDBRule rule, DiskLibDBWrite write) {
    const DiskChainLockScope scope(&chain->lock);
    if (rule == DiskLibDBRule::Strict && !chain->IsComplete()) {
        // All names are checked before the first change, so a refused batch writes nothing.
        for (const DiskLinkDBChange& change : changes) {
            if (!IsListed(change.name, kPartialWritableNames, DDB_FCD_PREFIX)) {
                return DISKLIB_PARTIALCHAIN;
            }
        }
    }
    // Only the top link is changed. DiskChainDBGet asks it first, so a value set here hides an
    // inherited one.
    return DiskLinkDBChangeMany(chain->Top(), changes, write);
}
