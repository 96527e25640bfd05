// The tracker of an open disk. It is guarded by the chain's lock, under which writes are recorded.
#include "lib/disklib/changes/blockTrack.h"

#include "lib/disklib/diskHandle.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// The largest 32-bit value, 0xFFFFFFFF, is itself refused as an increment.
constexpr uint64_t kMaxEpochIncrement = 0xFFFFFFFE;

DiskLibError Wrap(ChangeTrackerError error) { return DiskLib_MakeErrorFromChangeTracker(error); }

// Write makes WithTracker turn away a handle opened read-only. Queries of a session count as Write
// too, because they move the tracker's epochs.
enum class Access { Read, Write };

// Runs `work` on the disk's tracker.
template <typename Work>
DiskLibError WithTracker(DiskLibHandle* handle, Access access, Work work) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // Tested after the handle check, which has to come before the handle's fields are read, and
    // before the lock is taken.
    if (access == Access::Write && (handle->flags & OPEN_RDONLY)) {
        return DISKLIB_RDONLY;
    }
    const DiskChainLockScope scope(&handle->chain->lock);
    // The lock is held until `work` has returned, so several tracker calls inside one `work` see
    // one state. Without a live tracker `work` isn't run and the caller gets NOTRACKING, even if
    // the descriptor names a file.
    return Wrap(handle->tracker == nullptr ? CHANGETRACK_NOTRACKING : work(handle->tracker.get()));
}

// Opens the file that the top link's descriptor names. Callers make sure first that one is named:
// by recording it, by asking for the name, or by finding the disk active without a live tracker. A
// failure is logged here, so they just wrap the code and return it.
ChangeTrackerError OpenRecorded(DiskLibHandle* handle, uint32_t openFlags,
                                std::unique_ptr<ChangeTracker>* tracker) {
    const DiskLink& top = *handle->Top();
    const std::string path = DiskLinkGetChangeTrackPath(top);
    const ChangeTrackerError error =
        ChangeTracker_Open(path, top.Path(), openFlags, top.capacity, tracker);
    if (error != CHANGETRACK_OK) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Could not open change tracker %s: %s.\n", path.c_str(),
            ChangeTracker_Err2String(error));
    }
    return error;
}

// Shared by stopping and suspending. The log calls it a warning, but the error still reaches the
// caller.
DiskLibError ReportEnd(ChangeTrackerError error, const char* verb) {
    if (error != CHANGETRACK_OK) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Warning: could not %s change tracking info: %s (%d).\n",
            verb, ChangeTracker_Err2String(error), error);
    }
    return Wrap(error);
}

// An empty path takes the name out of the descriptor. `caller` is passed in because __func__ would
// name this helper in the log.
DiskLibError RecordFile(DiskLink* link, const std::string& path, const char* caller) {
    const DiskLibError error = DiskLinkSetChangeTrackPath(link, path);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s: Failed to set change block tracking file name : %s "
            "(%d).\n",
            caller, DiskLib_Err2String(error), error);
    }
    return error;
}

bool MayTrack(DiskLibCreateType type) {
    return DiskLib_CreateTypeHas(type, DISKLIB_MAY_TRACK_CHANGES);
}

}  // namespace

bool DiskLib_BlockTrackIsActive(DiskLibHandle* handle) {
    if (handle == nullptr) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s called on invalid disk handle.\n", __func__);
        return false;
    }
    const DiskChainLockScope scope(&handle->chain->lock);
    // A file named in the descriptor is enough, as after an open without I/O, where no tracker is
    // taken up. So a true answer doesn't mean that WithTracker will find a tracker.
    return handle->tracker != nullptr || !handle->Top()->Contents().changeTrackPath.empty();
}

std::string DiskLib_BlockTrackFileName(DiskLibHandle* handle) {
    if (handle == nullptr) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s provided invalid diskHandle.\n", __func__);
        return "";
    }
    return DiskLinkGetChangeTrackPath(*handle->Top());
}

// The tracker is made first, then named in the descriptor, and given to the handle last. A failure
// at any step therefore leaves the handle without a tracker.
DiskLibError DiskLib_BlockTrackActivate(DiskLibHandle* handle, uint64_t blockSectors,
                                        DiskLibTracking tracking) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    if (handle->flags & OPEN_RDONLY) {
        return DISKLIB_RDONLY;
    }
    const DiskChainLockScope scope(&handle->chain->lock);
    // This call takes the chain's lock again while it is held here, so the lock has to allow
    // nesting on one thread. Several functions below rely on the same.
    if (DiskLib_BlockTrackIsActive(handle)) {
        return Wrap(CHANGETRACK_ALREADYTRACKING);
    }
    DiskLink* top = handle->Top();
    const DiskLibCreateType type = top->Contents().createType;
    const bool withFile = tracking == DiskLibTracking::WithFile;
    // Tracking in memory puts no demand on the descriptor, so the type's ability to name a file
    // matters just for WithFile. Passthrough RDMs are refused in both modes.
    if ((withFile && !MayTrack(type)) || type == DISKLIB_TYPE_KLFS_PASSTHROUGH_RDM) {
        return Wrap(CHANGETRACK_LEGACYDISK);
    }
    std::unique_ptr<ChangeTracker> tracker;
    // An empty disk path asks for a tracker without a file.
    DISKLIB_TRY(Wrap(
        ChangeTracker_Init(withFile ? top->Path() : "", top->capacity, blockSectors, &tracker)));
    const DiskLibError error =
        DiskLinkSetChangeTrackPath(top, ChangeTracker_GetPath(tracker.get()));
    if (DiskLib_Failed(error)) {
        // The new tracker goes away together with its file, which no descriptor names. The
        // descriptor's error is the one worth returning, so the outcome of the deletion is
        // dropped.
        static_cast<void>(ChangeTracker_Delete(std::move(tracker), ""));
        return error;
    }
    handle->tracker = std::move(tracker);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_BlockTrackDeactivate(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    // The descriptor first: as long as it names the file, writes must reach the tracker.
    const std::string path = DiskLib_BlockTrackFileName(handle);
    // The path had to be fetched before this, since the call wipes it. If the descriptor can't be
    // written, the function leaves with tracker and file untouched and tracking goes on.
    const DiskLibError error = DiskLinkSetChangeTrackPath(handle->Top(), "");
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Warning: Could not update disk descriptor.");
        return error;
    }
    // Stopping a disk that isn't tracked counts as success.
    if (handle->tracker == nullptr && path.empty()) {
        return DISKLIB_SUCCESS;
    }
    // The tracker may be null here while the path is not, when the disk was opened without taking
    // up its file. The path then tells what to delete.
    return ReportEnd(ChangeTracker_Delete(std::move(handle->tracker), path), "stop");
}

// Stops and restarts tracking under one hold of the lock, so no write is recorded between the two.
// The mode is kept, but a block size chosen at an earlier activation isn't: 0 is passed, and the
// size is picked anew.
DiskLibError DiskLib_BlockTrackReset(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    if (!DiskLib_BlockTrackIsActive(handle)) {
        return Wrap(CHANGETRACK_NOTRACKING);
    }
    // Has to be settled before deactivating, which clears the file name that tells the modes
    // apart.
    const DiskLibTracking tracking = DiskLib_BlockTrackFileName(handle).empty()
                                         ? DiskLibTracking::InMemory
                                         : DiskLibTracking::WithFile;
    DiskLibError error = DiskLib_BlockTrackDeactivate(handle);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s: Failed to deactivate change tracking: %s\n", __func__,
            DiskLib_Err2String(error));
        return error;
    }
    // The old ids are void either way, which is what callers rely on.
    error = DiskLib_BlockTrackActivate(handle, 0, tracking);
    // Logged but not returned, so success doesn't promise that the disk is tracked again.
    // DiskLib_BlockTrackIsActive tells.
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s: Failed to reactivate change tracking: %s\n", __func__,
            DiskLib_Err2String(error));
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_BlockTrackFlush(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    // An untracked disk has nothing to flush and succeeds. DiskLib_BlockTrackEndCombine depends on
    // that, as it flushes without looking for a tracker.
    const ChangeTrackerError error =
        handle->tracker == nullptr
            ? CHANGETRACK_OK
            : ChangeTracker_Flush(handle->tracker.get(), ChangeTrackerFlushing::Forced);
    if (error != CHANGETRACK_OK) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s: Failed to flush tracker change info: %s (%d).\n",
            __func__, ChangeTracker_Err2String(error), error);
    }
    return Wrap(error);
}

// Asks the live tracker first. If there is none but the descriptor names a file, the file is
// opened for just this call and the id read from it, without attaching a tracker to the handle.
DiskLibError DiskLib_BlockTrackGetInfo(DiskLibHandle* handle, DiskLibChangeId* id) {
    const DiskLibError error = WithTracker(handle, Access::Read, [&](ChangeTracker* tracker) {
        return ChangeTracker_GetChangeId(tracker, id);
    });
    // Success leaves here too, as does every error other than NOTRACKING. Only a disk with a named
    // file and no live tracker goes on.
    if (error != Wrap(CHANGETRACK_NOTRACKING) || DiskLib_BlockTrackFileName(handle).empty()) {
        return error;
    }
    // Without the disk's lock the file may be another process's, which an open for writing would
    // take for abandoned and start anew.
    std::unique_ptr<ChangeTracker> tracker;
    DISKLIB_TRY(Wrap(OpenRecorded(
        handle, handle->flags & OPEN_LOCK ? handle->flags : handle->flags | OPEN_RDONLY,
        &tracker)));
    // Read in a statement of its own because closing consumes the tracker, and C++ doesn't fix the
    // order in which arguments are evaluated. The file is closed even if reading the id failed.
    const DiskLibError idError = Wrap(ChangeTracker_GetChangeId(tracker.get(), id));
    return DiskLib_FirstError(idError, Wrap(ChangeTracker_Close(std::move(tracker))));
}

DiskLibError DiskLib_BlockTrackGetBlockSize(DiskLibHandle* handle, uint64_t* sectors) {
    return WithTracker(handle, Access::Read, [&](ChangeTracker* tracker) {
        *sectors = ChangeTracker_GetBlockSize(tracker);
        return CHANGETRACK_OK;
    });
}

DiskLibError DiskLib_BlockTrackAdvanceEpoch(DiskLibHandle* handle, uint64_t increment) {
    return WithTracker(handle, Access::Write, [&](ChangeTracker* tracker) {
        uint32_t counter;
        // Compared in 64 bits, before the cast: 0x100000001 would otherwise be cut down to 1 and
        // accepted.
        return increment > kMaxEpochIncrement
                   ? CHANGETRACK_INVALIDRANGE
                   : ChangeTracker_AdvanceEpoch(tracker, static_cast<uint32_t>(increment),
                                                &counter);
    });
}

DiskLibError DiskLib_BlockTrackQueryChanges(DiskLibHandle* handle, const DiskLibChangeId& since,
                                            DiskLibChangeInfo* info) {
    *info = {.from = since};
    return WithTracker(handle, Access::Read, [&](ChangeTracker* tracker) {
        // The id and the changes are read under the same hold of the lock, so no write can be
        // recorded between them. That lets `to` serve as the `since` of the next query.
        const ChangeTrackerError error = ChangeTracker_GetChangeId(tracker, &info->to);
        return error != CHANGETRACK_OK
                   ? error
                   : ChangeTracker_GetChanges(tracker, info->from, &info->changes);
    });
}

DiskLibError DiskLib_BlockTrackQueryAllChanges(DiskLibHandle*, DiskLibChangeInfo*) {
    return DISKLIB_UNSUPPORTEDFEATURE;
}

DiskLibError DiskLib_BlockTrackStartSession(DiskLibHandle* handle, DiskLibTrackSession* session) {
    *session = {};
    // Needs write access because it pushes an epoch onto the tracker. The session was cleared
    // beforehand, so a status left from earlier use doesn't count.
    return WithTracker(handle, Access::Write, [&](ChangeTracker* tracker) {
        return ChangeTrackerPushEpoch(tracker, &session->id);
    });
}

// Collects what was written since the session's id and moves the id on to the end of that span.
// Two queries in a row thus cover adjoining spans: the first from A to B, the second from B on.
DiskLibError DiskLib_BlockTrackQuerySession(DiskLibHandle* handle, DiskLibTrackSession* session,
                                            DiskLibChangeInfo* info) {
    *info = {.from = session->id};
    // Once a collection has failed, its error is handed back here on each later query without
    // asking the tracker. Errors that WithTracker finds by itself, such as a missing tracker,
    // aren't stored in the session.
    DISKLIB_TRY(session->status);
    return WithTracker(handle, Access::Write, [&](ChangeTracker* tracker) {
        const ChangeTrackerError error =
            ChangeTracker_CollectEpoch(tracker, info->from, &info->changes, &info->to);
        *session = {info->to, Wrap(error)};
        return error;
    });
}

DiskLibError DiskLib_BlockTrackEndSession(DiskLibHandle* handle,
                                          const DiskLibTrackSession& session) {
    // A session that has failed returns its stored error and doesn't reach the release.
    DISKLIB_TRY(session.status);
    return WithTracker(handle, Access::Write, [&](ChangeTracker* tracker) {
        return ChangeTracker_ReleaseEpoch(tracker, session.id);
    });
}

DiskLibError DiskLib_BlockTrackGetChangedAreas(const DiskLibChangeInfo& info, uint64_t startSector,
                                               size_t maxAreas,
                                               std::vector<ChangeTrackerArea>* areas,
                                               uint64_t* scannedSectors) {
    // Works on the answer alone, without handle or lock, so areas can be listed after the query
    // has returned. A null bitmap means that the answer holds no changes to scan, not that nothing
    // changed.
    if (maxAreas == 0 || info.changes.changedBlocks == nullptr) {
        return DISKLIB_INVAL;
    }
    return Wrap(
        ChangeTracker_GetChangedAreas(info.changes, startSector, maxAreas, areas, scannedSectors));
}

// The source is just read and may be open read-only, while the destination must be writable. Both
// need a live tracker, a matching uuid and the same capacity before anything is merged.
DiskLibError DiskLib_BlockTrackMerge(DiskLibHandle* source, uint32_t sinceEpoch,
                                     DiskLibHandle* destination) {
    DiskLibChangeId sourceId;
    DiskLibChangeId destinationId;
    DISKLIB_TRY(WithTracker(source, Access::Read, [&](ChangeTracker* tracker) {
        return ChangeTracker_GetChangeId(tracker, &sourceId);
    }));
    // Held while WithTracker takes the destination's lock, so the order is source first,
    // destination second. Other code that holds both locks has to keep to it.
    const DiskChainLockScope scope(&source->chain->lock);
    return WithTracker(destination, Access::Write, [&](ChangeTracker* tracker) {
        const ChangeTrackerError error = ChangeTracker_GetChangeId(tracker, &destinationId);
        if (error != CHANGETRACK_OK) {
            return error;
        }
        // Epoch numbers mean the same on both sides just within one history, which the uuid
        // identifies.
        if (sourceId.uuid != destinationId.uuid) {
            return CHANGETRACK_INVALIDUUID;
        }
        return source->chain->Capacity() != destination->chain->Capacity()
                   ? CHANGETRACK_INVALIDSIZE
                   : ChangeTracker_Merge(source->tracker.get(), sinceEpoch, tracker);
    });
}

DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // Changes the descriptor and nothing else: no file is made and no tracker opened. From then on
    // the disk counts as active, and a later resume tries to open that file.
    return RecordFile(handle->Top(), ChangeTracker_GetFileName(handle->Top()->Path()), __func__);
}

DiskLibError DiskLib_BlockTrackRdmClone(const std::string& sourceFile, DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    // A live tracker is refused before the copy, which may overwrite the disk's usual tracking
    // file.
    if (handle->tracker != nullptr) {
        return Wrap(CHANGETRACK_ALREADYTRACKING);
    }
    const std::string file = ChangeTracker_GetFileName(handle->Top()->Path());
    if (!File_Copy(sourceFile, file, FileOverwrite::Yes)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : %s: Failed to copy change tracking info from %s to %s.\n",
            __func__, sourceFile.c_str(), file.c_str());
        return DISKLIB_INVAL;
    }
    // Recorded after the copy is in place, so a failed copy leaves the descriptor as it was.
    // OpenRecorded below finds the file through this name.
    DISKLIB_TRY(RecordFile(handle->Top(), file, __func__));
    return Wrap(OpenRecorded(handle, handle->flags, &handle->tracker));
}

DiskLibError DiskLib_BlockTrackStartCombine(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                            std::unique_ptr<ChangeTracker>* target) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskLinkRange range = DiskChainRange(*handle->chain, offset, count);
    // A combine takes at least two links.
    if (range.size() < 2) {
        return DISKLIB_INVAL;
    }
    const DiskChainLockScope scope(&handle->chain->lock);
    // The last link of the range is the lowest, the one that remains to carry the history.
    DiskLink* link = range.back().get();
    const DescriptorContents& contents = link->Contents();
    DISKLIB_TRY(Wrap(ChangeTracker_StartCombine(
        handle->tracker.get(),
        {link->Path(), MayTrack(contents.createType), !contents.changeTrackPath.empty()}, target)));
    // Without a target the name is cleared, so the link doesn't go on naming a file that knows
    // nothing of the combined writes.
    return RecordFile(link, *target == nullptr ? "" : ChangeTracker_GetPath(target->get()),
                      __func__);
}

DiskLibError DiskLib_BlockTrackEndCombine(DiskLibHandle* handle, bool succeeded,
                                          std::unique_ptr<ChangeTracker> target) {
    // No target means that the start had no history to carry over, so there is nothing to finish.
    if (target == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // A failed flush returns before the target is finished.
    DISKLIB_TRY(DiskLib_BlockTrackFlush(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    // Tracking may have been turned off meanwhile.
    return Wrap(ChangeTracker_EndCombine(std::move(target), handle->tracker.get(),
                                         succeeded && handle->tracker != nullptr));
}

DiskLibError DiskLibBlockTrackResume(DiskLibHandle* handle) {
    const DiskChainLockScope scope(&handle->chain->lock);
    // All three cases are successes with nothing to do. With no live tracker, the last test comes
    // down to whether the descriptor names a file.
    if (handle->tracker != nullptr || (handle->flags & (OPEN_NOIO | OPEN_NOFILTERS)) ||
        !DiskLib_BlockTrackIsActive(handle)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_BLOCKTRACK   : Resuming change tracking.\n");
    return Wrap(OpenRecorded(handle, handle->flags, &handle->tracker));
}

// The descriptor keeps the file's name, by which DiskLibBlockTrackResume finds it again. A tracker
// without a file is lost here with its history.
DiskLibError DiskLibBlockTrackSuspend(DiskLibHandle* handle) {
    const DiskChainLockScope scope(&handle->chain->lock);
    return handle->tracker == nullptr
               ? DISKLIB_SUCCESS
               : ReportEnd(ChangeTracker_Close(std::move(handle->tracker)), "suspend");
}

DiskLibError DiskLibBlockTrackCheckCreateType(DiskLibHandle* handle, DiskLibCreateType type) {
    // An untracked disk passes with any type. One tracked in memory is held to the same rule as
    // one with a file.
    if (DiskLib_BlockTrackIsActive(handle) && !MayTrack(type)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Change tracking not supported for disk type %d\n", type);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibBlockTrackCloneToDisk(DiskLibHandle* source, const std::string& newDiskPath,
                                          uint64_t newCapacity, std::string* file) {
    // Cleared before anything can return, so that a caller sees a path after success with a copy
    // and in no other case.
    file->clear();
    const DiskChainLockScope scope(&source->chain->lock);
    const std::string sourceFile = DiskLib_BlockTrackFileName(source);
    // A tracker that lives in memory has no name either, so its history isn't copied.
    if (sourceFile.empty()) {
        return DISKLIB_SUCCESS;
    }
    const uint64_t capacity = source->chain->Capacity();
    std::unique_ptr<ChangeTracker> clone;
    const std::string path = ChangeTracker_GetFileName(newDiskPath);
    // The live tracker is preferred because it knows changes that its file may not have yet. The
    // file is read directly if the disk was opened without taking it up.
    DiskLibError error =
        Wrap(source->tracker != nullptr
                 ? ChangeTracker_Clone(source->tracker.get(), newDiskPath, &clone)
                 : ChangeTracker_CloneFile(sourceFile, capacity, newDiskPath, &clone));
    if (!DiskLib_Failed(error)) {
        error = newCapacity == capacity ? DISKLIB_SUCCESS
                                        : Wrap(ChangeTracker_Resize(clone.get(), newCapacity));
        // Closed whether or not the resize worked, with the resize's error going first.
        error = DiskLib_FirstError(error, Wrap(ChangeTracker_Close(std::move(clone))));
    }
    if (DiskLib_Failed(error)) {
        // A copy that failed at any stage is removed by its path, since no tracker for it is left
        // to pass.
        static_cast<void>(ChangeTracker_Delete(nullptr, path));
        return error;
    }
    *file = path;
    return DISKLIB_SUCCESS;
}
