// A combine goes through the disk in chunks, one at a time: it maps what the sources hold of the
// chunk, reads that as the topmost of them presents it, and writes it into the destination.
#include "lib/disklib/jobs/chainCombine.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/log/log.h"

// Its flags are guarded by the chain's lock; all else belongs to whoever has set `busy`.
struct DiskChainCombineState : std::enable_shared_from_this<DiskChainCombineState> {
    DiskChainCombineState(DiskChain* owner, DiskChainCombineParams params)
        : chain(owner),
          links([&] {
              std::vector<DiskLink*> range;
              std::ranges::transform(params.range, std::back_inserter(range),
                                     [](const auto& link) { return link.get(); });
              return range;
          }()),
          chunkSectors(params.chunkSectors),
          chunkReady(std::move(params.chunkReady)),
          done(std::move(params.done)),
          writesAtStart(links.front()->numWrites),
          progress(chain->Capacity(), params.progress),
          buffer(chunkSectors * DISKLIB_SECTOR_SIZE) {}

    DiskLink* Destination() const { return links.back(); }
    std::span<DiskLink* const> Sources() const { return std::span(links).first(links.size() - 1); }

    DiskChain* const chain;
    const std::vector<DiskLink*> links;
    const uint64_t chunkSectors;
    const std::function<void()> chunkReady;
    const std::function<void(DiskLibError)> done;
    const uint64_t writesAtStart;  // to the topmost source

    DiskLibProgress progress;
    DiskLibSectorBuffer buffer;
    DiskChainRun chunk = {};  // everything before it has been copied
    DiskChainMap map;
    DiskLibIOCounter counter;
    DiskLibError chunkResult = DISKLIB_SUCCESS;
    uint64_t unsavedSectors = 0;  // copied since the resume points were stored

    bool busy = false;      // from the issuing of a chunk until it has been dealt with
    bool inFlight = false;  // its I/O isn't completed
    bool issuing = false;   // the call that issues it is running, and will deal with it
    bool cancelled = false;
    bool owed = false;  // a chunk was asked for during a poll
};

namespace {

using State = DiskChainCombineState;

constexpr uint64_t kSectorsBetweenSaves = 0x200000;

// ---- Descriptors -----------------------------------------------------------------------------

// What describes a link's own files, or its place in the chain.
constexpr std::string_view kEntriesThatStay[] = {DDB_RESUME_CONSOLIDATE_SECTOR,
                                                 DDB_CONSOLIDATE_DEST_FILENAME,
                                                 DDB_ALTERNATE_PARENT_CID,
                                                 DDB_DIGEST_FILENAME,
                                                 DDB_DIGEST_TYPE,
                                                 DDB_GRAIN,
                                                 DDB_SIDECARS,
                                                 DDB_ENCODING};

DiskLibError DiskChainCombineCopyDDB(DiskLinkRange range) {
    const DiskChainLockScope scope(range.front()->lock);
    std::vector<DiskLinkDBChange> changes;  // upper links come later, and win
    for (auto link = range.rbegin() + 1; link != range.rend(); ++link) {
        for (const std::string& name : (*link)->DB().Names()) {
            if (std::ranges::find(kEntriesThatStay, name) == std::end(kEntriesThatStay)) {
                changes.push_back({name, (*link)->DB().Get(name)});
            }
        }
    }
    const DiskLibError error =
        DiskLinkDBChangeMany(range.back().get(), changes, DiskLibDBWrite::Now);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : %s: Failed to set DDB entry: %s (%d).\n", __func__,
            DiskLib_Err2String(error), error);
    }
    return error;
}

bool NeedsNewCID(const DiskLink& top, const DiskLink& destination) {
    const DescriptorKind kind = destination.descriptor.kind;
    const bool storesCID = kind == DescriptorKind::Text || kind == DescriptorKind::Encrypted ||
                           kind == DescriptorKind::LegacySparse;
    return storesCID && DiskLinkGetCID(top) != DiskLinkGetCID(destination);
}

// The child accepts both ids meanwhile, so that the chain opens whichever write is the last.
DiskLibError ChangeParentCID(DiskLink* child, DiskLink* destination, uint32_t cid) {
    constexpr char kFunction[] = "DiskChainUpdateCIDsAfterCombine";
    DiskLibError error = DiskLinkUpdate(
        child, DiskLibDBWrite::Now,
        [&](DescriptorContents& contents) { contents.db.SetHex(DDB_ALTERNATE_PARENT_CID, cid); });
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : %s: Failed to update alternateParentCID of destinations childto "
            "DDB.\n",
            kFunction);
        return error;
    }
    error = DiskLinkUpdate(destination, DiskLibDBWrite::Now,
                           [&](DescriptorContents& contents) { contents.cid = cid; });
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : %s: Failed to update cid of the destination.", kFunction);
        return error;
    }
    error = DiskLinkUpdate(child, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        contents.parentCID = cid;
        contents.db.Remove(DDB_ALTERNATE_PARENT_CID);
    });
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : %s: Failed to update parentCID of the destination's child.",
            kFunction);
    }
    return error;
}

// The destination takes the id of the contents that it has now.
DiskLibError DiskChainUpdateCIDsAfterCombine(const DiskLink& top, DiskLink* child,
                                             DiskLink* destination) {
    return NeedsNewCID(top, *destination) ? ChangeParentCID(child, destination, DiskLinkGetCID(top))
                                          : DISKLIB_SUCCESS;
}

// The links below the topmost are about to show other contents. They give up their ids first, or
// their other children would open on a mixture of old and new after an interruption. A legacy
// header has no room for a second id, so that a crash would part such a child from its parent.
DiskLibError RetireCIDs(DiskLinkRange range) {
    for (size_t i = 1; i < range.size(); i++) {
        DiskLink* child = range[i - 1].get();
        DiskLink* link = range[i].get();
        const DescriptorKind kind = child->descriptor.kind;
        if (NeedsNewCID(*range.front(), *link) && link->IsWritable() && child->IsWritable() &&
            (kind == DescriptorKind::Text || kind == DescriptorKind::Encrypted)) {
            DISKLIB_TRY(ChangeParentCID(child, link, DiskLibGenerateId(DiskLinkGetCID(*link))));
        }
    }
    return DISKLIB_SUCCESS;
}

// Where the job may begin. A resume point for another destination is dropped.
DiskLibError FindResumePoint(const State& state, uint64_t* sector) {
    *sector = state.chain->Capacity();
    for (DiskLink* link : state.Sources()) {
        if (link->resumeSector != 0 &&
            link->DB().Get(DDB_CONSOLIDATE_DEST_FILENAME) != state.Destination()->Path()) {
            const DiskLibError error = DiskLinkDBChangeMany(
                link, {{DDB_RESUME_CONSOLIDATE_SECTOR, "0"}}, DiskLibDBWrite::Now);
            if (DiskLib_Failed(error)) {
                Log("DISKLIB-LINK  : %s: DDB_RESUME_CONSOLIDATE_SECTOR set failed:%s (%d)\n",
                    "DiskLinkUpdateConsolidateInfo", DiskLib_Err2String(error), error);
                return error;
            }
            link->resumeSector = 0;
        }
        *sector = std::min(*sector, link->resumeSector);
    }
    // No combine stores its end as a resume point.
    if (*sector == state.chain->Capacity()) {
        *sector = 0;
    }
    return DISKLIB_SUCCESS;
}

// With the chain's lock held. What was copied before such a write is out of date.
bool SourceWasWritten(const State& state) {
    return state.links.front()->numWrites != state.writesAtStart;
}

// The lowest source first: a later combine of fewer links must not copy their data over that of a
// link above, which counts as done.
DiskLibError DiskChainWriteConsolidateInfo(State* state) {
    state->unsavedSectors = 0;
    DISKLIB_TRY(DiskLinkSync(state->Destination()));
    const DiskChainLockScope scope(&state->chain->lock);
    const uint64_t sector = state->chunk.start;
    if (sector == 0 || sector == state->chain->Capacity() || SourceWasWritten(*state)) {
        return DISKLIB_SUCCESS;
    }
    for (auto link = state->links.rbegin() + 1; link != state->links.rend(); ++link) {
        // Also after a failure the file may have it, so that the next write must clear it.
        (*link)->resumeSector = sector;
        const DiskLibError error =
            DiskLinkDBChangeMany(*link,
                                 {{DDB_RESUME_CONSOLIDATE_SECTOR, std::to_string(sector)},
                                  {DDB_CONSOLIDATE_DEST_FILENAME, state->Destination()->Path()}},
                                 DiskLibDBWrite::Now);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-CHAIN : %s: DDB_RESUME_CONSOLIDATE_SECTOR set failed:%s (%d)\n", __func__,
                DiskLib_Err2String(error), error);
            break;
        }
    }
    return DISKLIB_SUCCESS;
}

// ---- The job ---------------------------------------------------------------------------------

// Callers delete the sources next, so the data is on the disk before the ids say that it is.
DiskLibError Commit(State* state) {
    DISKLIB_TRY(DiskLinkSync(state->Destination()));
    const DiskChainLockScope scope(&state->chain->lock);
    if (SourceWasWritten(*state)) {
        return DISKLIB_BUSY;
    }
    // Both have this id now: a further write to either must draw a new one.
    state->links.front()->contentIdRenewed = false;
    return DiskChainUpdateCIDsAfterCombine(*state->links.front(), state->Sources().back(),
                                           state->Destination());
}

void DiskChainCombineFinish(State* state, DiskLibError result) {
    if (result == DISKLIB_CANCELLED) {
        static_cast<void>(DiskChainWriteConsolidateInfo(state));
    } else if (DiskLib_Failed(result)) {
        Log("DISKLIB-CHAIN : Combine failed due to %s (0x%x). Aborting.\n",
            DiskLib_Err2String(result), result);
    } else {
        result = Commit(state);
    }
    state->done(result);
}

// True when there is more to do; else the job has ended.
bool DealWithChunk(State* state) {
    DiskLibError result = state->chunkResult;
    bool goOn = false;
    if (!DiskLib_Failed(result)) {
        const bool wanted =
            DiskLibProgress_Update(&state->progress, state->chunk.count * DISKLIB_SECTOR_SIZE);
        state->chunk.start += state->chunk.count;
        if (state->chunk.start < state->chain->Capacity()) {
            const DiskChainLockScope scope(&state->chain->lock);
            goOn = wanted && !state->cancelled;
            result = goOn ? DISKLIB_SUCCESS : DISKLIB_CANCELLED;
        }
    }
    if (goOn && state->unsavedSectors >= kSectorsBetweenSaves) {
        // A sync that fails may have lost writes, and the next one wouldn't say so again.
        result = DiskChainWriteConsolidateInfo(state);
        goOn = !DiskLib_Failed(result);
    }
    if (!goOn) {
        DiskChainCombineFinish(state, result);
    }
    return goOn;
}

// Without the chain's lock.
void DiskChainCombineNextChunkDone(void* clientData, DiskLibError result) {
    const std::shared_ptr<State> state = static_cast<State*>(clientData)->shared_from_this();
    DiskChainLock* lock = &state->chain->lock;
    {
        const DiskChainLockScope scope(lock);
        state->chunkResult = result;
        state->inFlight = false;
        if (state->issuing) {
            return;
        }
    }
    if (DealWithChunk(state.get())) {
        {
            const DiskChainLockScope scope(lock);
            state->busy = false;
        }
        state->chunkReady();
    }
}

void EndChunk(void* clientData, DiskLibError result) {
    DiskChainLock* lock = &static_cast<State*>(clientData)->chain->lock;
    const DiskChainLockScope scope(lock);
    lock->Defer(DiskChainCombineNextChunkDone, clientData, result);
}

// The mapped runs, between the buffer and a link.
void TransferRuns(State* state, DiskLink* link, bool read, DiskLibDoneFn done) {
    uint64_t sectors = 0;
    for (const DiskChainRun& run : state->map.runs) {
        sectors += run.count;
    }
    state->unsavedSectors += read ? sectors : 0;
    // With the lock held the next chunk can't begin, and change the runs, inside this loop.
    const DiskChainLockScope scope(link->lock);
    DiskLibIOCounter_Init(&state->counter, sectors * DISKLIB_SECTOR_SIZE, done, state);
    for (const DiskChainRun& run : state->map.runs) {
        IOVector vector;
        iovec entry;
        IOV_InitSingleEntry(
            &vector, &entry, run.start, run.count, DISKLIB_SECTOR_SIZE,
            state->buffer.Data() + (run.start - state->chunk.start) * DISKLIB_SECTOR_SIZE, read);
        DiskChainRWv(link, vector, &state->counter, ROUTE_NEEDS_PARENT | ROUTE_HIDDEN);
    }
}

void DiskChainCombineReadDone(void* clientData, DiskLibError result) {
    auto* state = static_cast<State*>(clientData);
    if (DiskLib_Failed(result)) {
        EndChunk(state, result);
    } else {
        TransferRuns(state, state->Destination(), false, EndChunk);
    }
}

void MapDone(void* clientData, DiskLibError result) {
    auto* state = static_cast<State*>(clientData);
    if (DiskLib_Failed(result) || state->map.runs.empty()) {
        EndChunk(state, result);
    } else {
        DiskChainJoinRuns(&state->map.runs);
        TransferRuns(state, state->links.front(), true, DiskChainCombineReadDone);
    }
}

// True when the chunk was completed inside the call.
bool IssueChunk(State* state) {
    DiskChainLock* lock = &state->chain->lock;
    {
        const DiskChainLockScope scope(lock);
        state->issuing = state->inFlight = true;
        state->chunk.count =
            std::min(state->chunkSectors, state->chain->Capacity() - state->chunk.start);
        state->map.runs.clear();
        DiskLibIOCounter_Init(&state->counter, state->chunk.count * DISKLIB_SECTOR_SIZE, MapDone,
                              state);
        DiskChainMapRange(state->links.front(), state->chunk, &state->map, &state->counter);
    }
    const DiskChainLockScope scope(lock);
    state->issuing = false;
    return !state->inFlight;
}

}  // namespace

DiskLibError DiskChainCheckCombine(const DiskChain& chain, DiskLinkRange range) {
    const DiskChainLockScope scope(chain.Top()->lock);
    if (chain.combine != nullptr) {
        Log("DISKLIB-CHAIN : combine is already in progress.\n");
        return DISKLIB_INVAL;
    }
    if (range.size() < 2) {
        return DISKLIB_INVAL;
    }
    const DiskLink& destination = *range.back();
    if (destination.openFlags & OPEN_NOIO) {
        return DISKLIB_NOIO;
    }
    if (!destination.IsWritable() ||
        (NeedsNewCID(*range.front(), destination) && !range[range.size() - 2]->IsWritable())) {
        return DISKLIB_RDONLY;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainCombine(DiskChain* chain, DiskChainCombineParams params) {
    const DiskChainLockScope scope(&chain->lock);
    DISKLIB_TRY(DiskChainCheckCombine(*chain, params.range));
    DISKLIB_TRY(RetireCIDs(params.range));
    DISKLIB_TRY(DiskChainCombineCopyDDB(params.range));
    // The caller's completion may start the next combine, or close the disk.
    params.done = [chain, done = std::move(params.done)](DiskLibError result) {
        {
            const DiskChainLockScope ending(&chain->lock);
            chain->combine.reset();
        }
        done(result);
    };
    auto state = std::make_shared<State>(chain, std::move(params));
    state->map.floor = state->Destination();
    DISKLIB_TRY(FindResumePoint(*state, &state->chunk.start));
    state->progress.done = state->chunk.start;
    chain->combine = std::move(state);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainCombineNextChunk(DiskChain* chain, DiskChainIssue when) {
    std::shared_ptr<State> state;
    {
        const DiskChainLockScope scope(&chain->lock);
        state = chain->combine;
        if (state == nullptr || state->cancelled) {
            Log("DISKLIB-CHAIN : either combine is not set-up for asynchronous mode or hasbeen "
                "completed or aborted or cancelled.\n");
            return DISKLIB_INVAL;
        }
        if (state->busy) {
            Log("DISKLIB-CHAIN : either combine has already been completed or enough workhas been "
                "started to complete the operation.\n ");
            return DISKLIB_INVAL;
        }
        state->owed = when == DiskChainIssue::UnlessPolling && chain->pollers != 0;
        if (state->owed) {
            return DISKLIB_ASYNC;
        }
        state->busy = true;
    }
    while (IssueChunk(state.get()) && DealWithChunk(state.get())) {
    }
    return DISKLIB_ASYNC;
}

void DiskChainCombineCatchUp(DiskChain* chain) {
    {
        const DiskChainLockScope scope(&chain->lock);
        if (chain->combine == nullptr || !chain->combine->owed) {
            return;
        }
    }
    static_cast<void>(DiskChainCombineNextChunk(chain, DiskChainIssue::UnlessPolling));
}

DiskLibError DiskChainCombineCancel(DiskChain* chain) {
    std::shared_ptr<State> state;
    {
        const DiskChainLockScope scope(&chain->lock);
        state = chain->combine;
        if (state == nullptr) {
            Log("DISKLIB-CHAIN : Either combine has already completed or been aborted or is not "
                "cancellable.\n");
            return DISKLIB_INVAL;
        }
        state->cancelled = true;
    }
    for (;; std::this_thread::yield()) {
        DiskChainPoll(chain);
        const DiskChainLockScope scope(&chain->lock);
        if (chain->combine != state) {
            return DISKLIB_SUCCESS;  // its last chunk has ended it
        }
        if (!std::exchange(state->busy, true)) {
            break;
        }
    }
    DiskChainCombineFinish(state.get(), DISKLIB_CANCELLED);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainFixDescriptorAfterCombine(DiskLinkRange range) {
    DISKLIB_TRY(DiskChainCombineCopyDDB(range));
    return DiskChainUpdateCIDsAfterCombine(*range.front(), range[range.size() - 2].get(),
                                           range.back().get());
}
