// What a host without object stores answers.
#include "lib/disklib/storage/nativeLinks.h"

#include <algorithm>

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/log/log.h"

namespace {

// `complaint` takes the caller's name and the path.
DiskLibError RefuseDisk(const std::string& path, const KeySafeUserRing* ring, DiskLibError refusal,
                        const char* complaint, const char* caller) {
    // The handle lives only until the return. If the open fails, its error is returned in place of
    // `refusal` and nothing is logged, so a caller sees the refusal only for a disk that could be
    // opened.
    std::unique_ptr<DiskLibHandle> handle;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_METADATA_ONLY | OPEN_RDONLY, ring, &handle));
    // The complaint needs exactly two %s, in this order. The caller's name is passed in because
    // __func__ would give this helper's name.
    Log(complaint, caller, path.c_str());
    return refusal;
}

DiskLibError DiskLibGetAccurateDeltaBytes(DiskLibHandle* handle, DiskLibProgressCallback progress) {
    DiskLink* link = handle->Top();
    // Any value but "yes", or no entry at all, means there is no estimate to replace, and the
    // database stays as it is.
    if (link->DB().Get(DDB_NATIVE_DELTA_IS_ESTIMATE) != "yes") {
        return DISKLIB_SUCCESS;
    }
    // A parent file without a native parent marks a redo log, which is refused. A link with
    // neither kind of parent goes on and is counted from its extents alone.
    const bool hasNativeParent = !link->DB().GetText(DDB_NATIVE_PARENT_HINT).empty();
    if (!hasNativeParent && !link->Contents().parentFileNameHint.empty()) {
        Log("DISKLIB-LIB_MISC   : %s: Cannot set ddb.nativeDeltaBytesIsEstimate or "
            "ddb.nativeDeltaBytes for redo log\n",
            "DiskLibSetDeltaBytes");
        return DISKLIB_INVAL;
    }
    // The extents report some bytes as their own by themselves; the entry is what comes on top.
    uint64_t held = 0;
    uint64_t reported = 0;
    for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
        DiskExtentSizeInfo sizes;
        DISKLIB_TRY(DiskExtent_GetSizeInfo(extent.get(), &sizes));
        held += sizes.allocatedBytes;
        reported += sizes.uniqueBytes;
    }
    // `held` already has the extents' sum when it goes in, and the subtraction below must wait for
    // what comes out. An error here returns before the database is changed.
    if (hasNativeParent) {
        DISKLIB_TRY(DiskLibCountAllocatedBytes(handle, 0, 1, std::nullopt, progress, &held));
    }
    // The min keeps the unsigned subtraction from wrapping: held 100 and reported 30 give 70,
    // while held 100 and reported 130 give 0.
    const uint64_t delta = held - std::min(held, reported);
    Log("DISKLIB-LIB_MISC   : %s: Accurate delta bytes %lu\n", __func__, delta);
    // The count and the flag that describes it go in one call. The "no" makes the next refresh
    // return early at the test above.
    return DiskLinkDBChangeMany(
        link,
        {{DDB_NATIVE_DELTA_BYTES, std::to_string(delta)}, {DDB_NATIVE_DELTA_IS_ESTIMATE, "no"}},
        DiskLibDBWrite::Now);
}

}  // namespace

DiskLibError DiskLib_PrepareChildNativeSnap(DiskLibHandle* handle, DiskLibDoneFn done,
                                            void* clientData) {
    // Without a completion there is nowhere to send the result, so this is the one error that is
    // returned directly.
    if (done == nullptr) {
        return DISKLIB_INVAL;
    }
    // The completion runs before this function returns, so the caller must have `clientData` ready
    // and hold no lock that `done` takes. A bad handle's error comes before NOTSUPPORTED.
    done(clientData, DiskLib_FirstError(DiskLibCheckHandle(handle), DISKLIB_NOTSUPPORTED));
    return DISKLIB_ASYNC;
}

DiskLibError DiskLib_RevertChild(DiskLibHandle* child, DiskLibHandle* parent) {
    DISKLIB_TRY(DiskLibCheckHandle(child));
    bool dirty;
    // `dirty` starts without a value and is read only once this call has succeeded.
    DISKLIB_TRY(DiskLibIsDirty(parent, &dirty));
    if (dirty) {
        return DISKLIB_DIRTY;
    }
    // Only the child's chain must be a single link; of the parent just the top link is examined,
    // however long its chain is.
    if (child->chain->links.size() != 1) {
        Log("DISKLIB-LIB_CREATE   : %s: Revert requires a single link chains.\n", __func__);
        return DISKLIB_INVAL;
    }
    // The child comes first, so its fault is the one reported when both links are unsuitable.
    for (const DiskLink* link : {child->Top(), parent->Top()}) {
        if (link->descriptor.kind != DescriptorKind::Text) {
            Log("DISKLIB-LINK  :%s: Invalid descriptor type given\n", "DiskLinkRevert");
            return DISKLIB_INVAL;
        }
        if (link->extents.size() != 1) {
            Log("DISKLIB-LINK  :%s: Multiple extents are not supported : %d\n", "DiskLinkRevert",
                static_cast<int>(link->extents.size()));
            return DISKLIB_INVAL;
        }
    }
    // Even a pair that passes is refused; the checks above only decide which error the caller
    // sees.
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    std::optional<std::string> prepared;
    DISKLIB_TRY(
        DiskLib_DBGet(handle, DDB_NATIVE_COPY_PREPARE_ID, DiskLibDBRule::Lenient, &prepared));
    // The presence of the entry decides, not its text.
    return prepared ? DISKLIB_NOTSUPPORTED : DISKLIB_SUCCESS;
}

DiskLibError DiskLib_NotifySnapshotPrepare(DiskLibHandle* handle, DiskLibDoneFn done,
                                           void* clientData) {
    // The completion decides how the result travels: without one it is returned, with one even a
    // bad handle's error goes to `done` and the return value is ASYNC.
    if (done == nullptr) {
        return DiskLibCheckHandle(handle);
    }
    done(clientData, DiskLibCheckHandle(handle));
    return DISKLIB_ASYNC;
}

DiskLibError DiskLib_NotifySnapshotFailure(DiskLibHandle* handle) {
    return DiskLibCheckHandle(handle);
}
DiskLibError DiskLib_NotifyCollapse(DiskLibHandle* handle) { return DiskLibCheckHandle(handle); }
DiskLibError DiskLib_SkelpHintBegin(const std::string&) { return DISKLIB_SUCCESS; }
DiskLibError DiskLib_SkelpHintComplete(const std::string&) { return DISKLIB_SUCCESS; }

DiskLibError DiskLib_GetObjectIdByFilename(const std::string& path, const KeySafeUserRing* ring,
                                           std::string* id) {
    // Cleared before the open, so that no failure leaves an old id with the caller.
    id->clear();
    return RefuseDisk(path, ring, DISKLIB_INVALIDDISK,
                      "DISKLIB-LIB_MISC   : %s: disk '%s' is not native snapshot capable\n",
                      __func__);
}

DiskLibError DiskLib_ConsolidateKembDisks(const std::string&, const std::string& parentPath,
                                          const KeySafeUserRing* ring) {
    // The child's path is ignored; only the parent has to open.
    return RefuseDisk(
        parentPath, ring, DISKLIB_INVALIDDISK,
        "DISKLIB-LIB_MISC   : %s: parent disk '%s' is not Kemb/ZELK native snapshot capable\n",
        __func__);
}

DiskLibError DiskLib_ReleaseManagedObject(const std::string& path) {
    return RefuseDisk(path, nullptr, DISKLIB_INVAL,
                      "DISKLIB-LIB   : %s: Release managed object is only supported for VODA. The "
                      "descriptor file '%s' provided is not associated with a VODA object.\n",
                      __func__);
}

DiskLibError DiskLib_RefreshDeltaBytes(const std::string& path, const KeySafeUserRing* ring,
                                       DiskLibProgressCallback progress) {
    std::unique_ptr<DiskLibHandle> handle;
    // Opened without OPEN_RDONLY, unlike in RefuseDisk, because the new count is written to the
    // database.
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_LOCK, ring, &handle));
    // The error is kept rather than returned at once, so that the handle is closed through
    // DiskLibCloseAfter on failure too.
    const DiskLibError error = DiskLibGetAccurateDeltaBytes(handle.get(), progress);
    return DiskLibCloseAfter(std::move(handle), error);
}
