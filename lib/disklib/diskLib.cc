// The library's start and end, opening and closing disks, and what an open disk tells.
#include "lib/disklib/diskLib.h"

#include <algorithm>

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/changes/digestLink.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskRepair.h"
#include "lib/disklib/host/devicePartitions.h"
#include "lib/disklib/jobs/chainCombine.h"
#include "lib/disklib/plugin/diskPlugin.h"
#include "lib/disklib/sectorFormat.h"
#include "lib/disklib/storage/filters.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/string/strUtil.h"

namespace {

// Counts the users of the library, opens disks into handles, and reports or changes what their
// descriptors say. An open settles the flags, resolves the path, opens the chain and lists the
// handle; partitions and filters follow if the disk is opened for I/O, and the digest comes last.
// DiskLib_Close takes these parts down before the chain itself, and the last DiskLib_Exit does so
// for the handles that are still listed. The library's lock covers the user count and the list,
// while the chain's lock covers the links during the information calls. DiskLib_Init has to
// succeed before a disk can be opened.
constexpr uint32_t kLibraryLockRank = 0xf0005001;
constexpr std::string_view kFullPathScheme = "fullpath://";

// Created at first use. It has to be recursive, because DiskLib_Exit holds it while DiskLib_Close
// takes it again.
MXUserRecLock* LibraryLock() {
    static MXUserRecLock* lock;
    return MXUser_GetOrCreateRecLock(&lock, "diskLibLock", kLibraryLockRank);
}

// Both change under the library's lock.
std::atomic<uint32_t> initCount;
// In the order of opening, which DiskLib_Exit relies on. The pointers don't own the handles.
std::vector<DiskLibHandle*> openHandles;

DiskLibError NormalizeFlags(uint32_t* flags) {
    // Must come before the obsolete flags are stripped, since the conflict couldn't be seen once
    // OPEN_BUFFERED is gone.
    if ((*flags & OPEN_DIRECT) && (*flags & OPEN_BUFFERED)) {
        Log("DISKLIB-LIB   : OPEN_DIRECT and OPEN_BUFFERED are mutually exclusive.\n");
        return DISKLIB_INVAL;
    }
    if (*flags & OPEN_WRONLY) {
        Warning("DISKLIB-LIB   : Removing obsolete flag OPEN_WRONLY.\n");
    }
    if (*flags & OPEN_BUFFERED) {
        Warning("DISKLIB-LIB   : Removing obsolete flag OPEN_BUFFERED.\n");
    }
    *flags &= ~(OPEN_WRONLY | OPEN_BUFFERED);
    // This flag and the next imply others that the final test looks at, so both have to be
    // expanded before it. OPEN_METADATA_ONLY alone then passes because it brings OPEN_NOIO, and
    // OPEN_SESSION_LOCK alone because it brings OPEN_LOCK.
    if (*flags & OPEN_METADATA_ONLY) {
        *flags |= OPEN_NOIO | OPEN_SKIP_PARTITIONS;
    }
    if (*flags & OPEN_SESSION_LOCK) {
        *flags |= OPEN_LOCK;
    }
    // Without I/O a direct mode has no meaning and is dropped silently. With I/O the caller must
    // hold a lock on the disk.
    if (*flags & OPEN_NOIO) {
        *flags &= ~OPEN_DIRECT;
    } else if (!(*flags & OPEN_LOCK)) {
        Log("DISKLIB-LIB   : OPEN_LOCK required unless OPEN_NOIO!\n");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError ResolvePath(const std::string& path, std::string* resolved) {
    if (path.empty()) {
        return DISKLIB_INVAL;
    }
    if (DiskLibIsURI(path)) {
        *resolved = path.starts_with(kFullPathScheme) ? path.substr(kFullPathScheme.size()) : path;
        return DISKLIB_SUCCESS;
    }
    const std::optional<std::string> full = File_FullPath(path);
    if (!full) {
        Log("DISKLIB-LIB   : %s: Failed to get full path for '%s'.\n", "DiskLibOpenInt",
            path.c_str());
        return DISKLIB_INVALIDDISK;
    }
    *resolved = *full;
    return DISKLIB_SUCCESS;
}

DiskLibError LoadFilters(DiskLibHandle* handle) {
    // DiskLib_ForceLoadFilters has to clear OPEN_NOFILTERS before it calls here, or this test
    // would turn the load into an empty success.
    if (handle->flags & (OPEN_NOIO | OPEN_NOFILTERS)) {
        return DISKLIB_SUCCESS;
    }
    // Block tracking resumes only after the filters are attached; if attaching fails it isn't
    // tried.
    DISKLIB_TRY(DiskLib_VDFMFilterAttachAll(handle));
    return DiskLibBlockTrackResume(handle);
}

DiskLibError OpenHandle(const std::string& path, uint32_t* flags, const KeySafeUserRing* ring,
                        std::unique_ptr<DiskLibHandle>* result) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    std::string resolved;
    std::unique_ptr<DiskChain> chain;
    // The flags are changed in place, and the chain below is opened with the settled ones. The
    // handle keeps the same set, so later tests of `handle->flags` see the implied flags too.
    DISKLIB_TRY(NormalizeFlags(flags));
    DISKLIB_TRY(ResolvePath(path, &resolved));
    DISKLIB_TRY(DiskChainOpen(resolved, *flags, ring, &chain));

    std::unique_ptr<DiskLibHandle> handle(
        new DiskLibHandle{.chain = std::move(chain), .flags = *flags});
    {
        const RecLockScope scope(LibraryLock());
        openHandles.push_back(handle.get());
    }
    DiskLibInfo info;
    // Runs even without I/O, since it also checks that the capacity and the sector sizes fit
    // together. A disk where they don't fails to open here.
    DISKLIB_TRY(DiskLib_GetInfo(handle.get(), &info));
    if (!(*flags & OPEN_NOIO)) {
        DISKLIB_TRY(DevCreat_CheckPartitions(handle.get()));
        DISKLIB_TRY(LoadFilters(handle.get()));
        Log("DISKLIB-LIB   : Opened \"%s\" (flags %#x, type %s).\n",
            DiskLibPathForLog(resolved).c_str(), *flags, DiskLib_CreateTypeName(info.createType));
    }
    // Its outcome isn't looked at, so a disk opens with or without its digest.
    DiskLibDigestOpen(handle.get());
    *result = std::move(handle);
    return DISKLIB_SUCCESS;
}

DiskLibError GetTopLinkInfo(const DiskLink& top, DiskLibInfo* info) {
    std::vector<DiskExtentInfo> extents;
    // At least one extent is expected, as the first one is read below without a test.
    DISKLIB_TRY(DiskLinkGetExtentInfos(top, &extents));
    const DescriptorContents& contents = top.Contents();
    const DescriptorDB& db = contents.db;
    info->capacity = top.capacity;
    info->topCreateType = contents.createType;
    info->contentID = DiskLinkGetCID(top);
    // True if the link still has the content ID of its parent, has that of a new disk, or matches
    // its native parent. The native entry must be present before its number is compared, so that a
    // missing one can't match by accident.
    info->childUntouched =
        info->contentID == contents.parentCID || info->contentID == DISKLIB_CID_NEW_DISK ||
        (db.Get(DDB_NATIVE_PARENT_CID) && info->contentID == db.GetHex(DDB_NATIVE_PARENT_CID));
    // A missing entry means deletable. Text other than "true" gives false without an error,
    // whereas DiskLib_IsDeletable answers INVALIDDISK for a value such as "no".
    info->deletable = StrUtil_EqualsNoCase(db.Get(DDB_DELETABLE_FLAG).value_or("true"), "true");
    info->encodingInHeader = contents.encodingInHeader;
    info->encoding = contents.encoding;
    info->compressAlgorithm = extents.front().compressAlgorithm;
    info->objParams = std::make_shared<ObjLibExtParams>(DiskLinkMainExtent(extents).objParams);
    info->encryptedDescriptor = top.descriptor.kind == DescriptorKind::Encrypted;
    info->hasDataKeys = contents.dataKeySafe.has_value();
    info->keyID = contents.keyId;
    // Null tells that the link has no data key loaded; `hasDataKeys` above speaks of the
    // descriptor instead, so the two can differ.
    info->dataKeyCipher =
        top.dataKey == nullptr ? nullptr : CryptoDataKey_GetCipher(top.dataKey.get());
    info->digestFileName = db.GetText(DDB_DIGEST_FILENAME);
    info->digestType = db.GetText(DDB_DIGEST_TYPE);
    info->ioFilters = DiskLibDBSplitList(db.GetText(DDB_IOFILTERS), ',');
    info->isNativeLinkedClone =
        StrUtil_EqualsNoCase(db.GetText(DDB_NATIVE_LINKED_CLONE_FLAG), "true");
    return DISKLIB_SUCCESS;
}

// The bottom link is where the open chain ends, so its parent fields name what lies beneath the
// links that were opened. With the base opened too, they are those of the base.
DiskLibError GetBottomLinkInfo(const DiskLink& bottom, DiskLibInfo* info) {
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(bottom, &extents));
    const DescriptorContents& contents = bottom.Contents();
    info->createType = contents.createType;
    info->parentFileNameHint = contents.parentFileNameHint;
    info->parentContentID = contents.parentCID;
    info->nativeParentHint = contents.db.GetText(DDB_NATIVE_PARENT_HINT);
    info->nativeParentContentID = contents.db.GetHex(DDB_NATIVE_PARENT_CID);
    info->immutableLength = contents.db.GetNumber(DDB_IMMUTABLE_LENGTH);
    // For these types the first extent names the device itself. A partitioned device gets its name
    // from the partition list in GatherInfo.
    if (info->createType == DISKLIB_TYPE_LEGACY_SAFE_RAW ||
        info->createType == DISKLIB_TYPE_FULL_DEVICE || info->createType == DISKLIB_TYPE_KLFS_RAW) {
        info->deviceName = extents.front().fileName;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError GetSectorSizes(DiskLibHandle* handle, DiskLibInfo* info) {
    // The results are ignored on purpose: a missing or malformed entry leaves the default that
    // DiskLibInfo started with.
    DiskLib_DBGetUint(handle, DDB_LOGICAL_SECTOR_SIZE, &info->logicalSectorSize);
    DiskLib_DBGetUint(handle, DDB_PHYSICAL_SECTOR_SIZE, &info->physicalSectorSize);
    // The capacity is counted in sectors and must have been filled in by GetTopLinkInfo before
    // this runs.
    const uint64_t bytes = info->capacity * DISKLIB_SECTOR_SIZE;
    if (!SectorFormat_IsValid(bytes, info->logicalSectorSize, info->physicalSectorSize)) {
        Log("DISKLIB-LIB   : Invalid combination of capacity (%lu bytes) and sector sizes (%u "
            "logical, %u physical).\n",
            bytes, info->logicalSectorSize, info->physicalSectorSize);
        Log("DISKLIB-LIB   : Failed to get sector size information.\n");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError GatherInfo(DiskLibHandle* handle, DiskLibInfo* info) {
    const DiskChain& chain = *handle->chain;
    // Held to the end, so that the counters, the link names and the fields of both links describe
    // the same state of the chain.
    const DiskChainLockScope scope(&handle->chain->lock);
    info->openFlags = handle->flags;
    info->numIOs = handle->numIOs;
    info->numLinks = static_cast<uint32_t>(chain.links.size());
    for (const std::unique_ptr<DiskLink>& link : chain.links) {
        info->linkFileNames.push_back(link->Path());
    }
    DISKLIB_TRY(GetTopLinkInfo(*chain.Top(), info));
    DISKLIB_TRY(GetBottomLinkInfo(*chain.Bottom(), info));
    // Relies on GetBottomLinkInfo having set the type. OPEN_METADATA_ONLY implies
    // OPEN_SKIP_PARTITIONS, so such an open doesn't read the partition list.
    if (info->createType == DISKLIB_TYPE_PARTITIONED_DEVICE &&
        !(handle->flags & OPEN_SKIP_PARTITIONS)) {
        auto partitions = std::make_shared<DevCreatPartitionList>();
        const DiskLibError error =
            DevCreat_GetSelectedPartitions(*chain.Bottom(), partitions.get());
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-LIB   : Failed to get partition list\n");
            return error;
        }
        info->deviceName = partitions->devicePath;
        info->partitions = std::move(partitions);
    }
    return GetSectorSizes(handle, info);
}

// Writes a descriptor only if one of its fields differs. The content ID and key ID go to the top
// link, the type and parent fields to the bottom one; other members of `info` are ignored. The
// caller holds the chain's lock.
DiskLibError StoreInfo(const DiskChain& chain, const DiskLibInfo& info) {
    const auto setBottom = [&](DescriptorContents& contents) {
        contents.createType = info.createType;
        contents.parentFileNameHint = info.parentFileNameHint;
        contents.parentCID = info.parentContentID;
        // An empty hint, like a content ID of 0 below, leaves the stored entry alone and doesn't
        // remove it.
        if (!info.nativeParentHint.empty()) {
            contents.db.Set(DDB_NATIVE_PARENT_HINT, info.nativeParentHint);
        }
        if (info.nativeParentContentID != 0) {
            contents.db.SetHex(DDB_NATIVE_PARENT_CID, info.nativeParentContentID);
        }
    };
    DiskLibInfo now;
    DISKLIB_TRY(GetBottomLinkInfo(*chain.Bottom(), &now));
    const bool bottomDiffers = now.createType != info.createType ||
                               now.parentFileNameHint != info.parentFileNameHint ||
                               now.parentContentID != info.parentContentID ||
                               now.nativeParentHint != info.nativeParentHint ||
                               now.nativeParentContentID != info.nativeParentContentID;
    // With a single link the top is also the bottom, so its bottom fields wait for the update at
    // the end and the descriptor is written once. With more links the bottom is written first, and
    // that change stays if the top then fails.
    const bool oneLink = chain.links.size() == 1;
    if (bottomDiffers && !oneLink) {
        DISKLIB_TRY(DiskLinkUpdate(chain.Bottom(), DiskLibDBWrite::Now, setBottom));
    }
    // The top is left alone if its two IDs already match, unless it is a single link whose bottom
    // fields are still to be written.
    if (!(bottomDiffers && oneLink) && DiskLinkGetCID(*chain.Top()) == info.contentID &&
        chain.Top()->Contents().keyId == info.keyID) {
        return DISKLIB_SUCCESS;
    }
    return DiskLinkUpdate(chain.Top(), DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        if (oneLink) {
            setBottom(contents);
        }
        contents.cid = info.contentID;
        contents.keyId = info.keyID;
    });
}

}  // namespace

// ---- Start and end ---------------------------------------------------------------------------

bool DiskLibIsInitialized() { return initCount.load(std::memory_order_relaxed) != 0; }

bool DiskLib_Init() {
    const RecLockScope scope(LibraryLock());
    // Only the first user resets the options and starts ObjLib. If that fails the count stays 0,
    // so a later call tries again. Each successful call needs its own DiskLib_Exit.
    if (initCount == 0) {
        diskLibMiscOptions = defaultDiskLibMiscOptions;
        if (!ObjLib_Init()) {
            return false;
        }
    }
    initCount++;
    return true;
}

void DiskLib_Exit() {
    const RecLockScope scope(LibraryLock());
    if (initCount == 0) {
        Warning("DiskLib_Exit called on uninitialized DiskLib\n");
        return;
    }
    // The cleanup runs while the count is still 1. At 0 DiskLib_Close would answer NOINIT without
    // taking the handle off the list, and the loop below would not end.
    if (initCount == 1) {
        // Oldest first: a disk closes those that it has opened for itself.
        while (!openHandles.empty()) {
            // The front is fetched anew each round, as one close may remove several handles.
            // DiskLib_Close unlists a handle before the steps that can fail, so the loop moves on
            // after an error too.
            const DiskLibError error = DiskLib_Close(openHandles.front());
            if (DiskLib_Failed(error)) {
                Log("DISKLIB-LIB   : Failed to close a disk: %s (%d).\n", DiskLib_Err2String(error),
                    error);
            }
        }
        DiskLibPlugin_Exit();
        static_cast<void>(ObjLib_Exit());
        DiskLib_SetLastFailedDescriptor("");
    }
    initCount--;
}

void DiskLib_RestoreIOModeAll() {
    const RecLockScope scope(LibraryLock());
    // By index, since a completion that runs meanwhile may close a disk.
    for (size_t i = 0; i < openHandles.size(); i++) {
        DiskChain* chain = openHandles[i]->chain.get();
        DiskChainRestoreIOMode(chain);
        // The call above may have closed this disk, so the index is tested again and the chain is
        // fetched afresh; `chain` may be gone by now.
        if (i < openHandles.size()) {
            DiskChainCombineCatchUp(openHandles[i]->chain.get());
        }
    }
}

// ---- Opening and closing ---------------------------------------------------------------------

DiskLibError DiskLibOpenInt(const std::string& path, uint32_t flags, const KeySafeUserRing* ring,
                            std::unique_ptr<DiskLibHandle>* handle) {
    // OpenHandle works on the local copy of the flags, so the message below shows them as far as
    // they were settled, which may differ from what the caller passed.
    const DiskLibError error = OpenHandle(path, &flags, ring, handle);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Failed to open '%s' with flags %#x %s (%d).\n",
            DiskLibPathForLog(path).c_str(), flags, DiskLib_Err2String(error), error);
    }
    return error;
}

// `*result` is null on failure. On success the caller owns the handle and has to end it with
// DiskLib_Close.
DiskLibError DiskLib_OpenWithInfo(const std::string& path, uint32_t flags,
                                  const KeySafeUserRing* ring, DiskLibHandle** result,
                                  DiskLibInfo* info) {
    *result = nullptr;
    // These flags are refused at this entrance only; DiskLibOpenInt doesn't test for them, so the
    // library's own jobs can pass them.
    if (flags & OPEN_INTERNAL_FLAGS) {
        Log("DISKLIB-LIB   : Special flags overlap (0x%x)?\n", flags);
        return DISKLIB_INVAL;
    }
    std::unique_ptr<DiskLibHandle> handle;
    // Either repair flag picks the repairing open. Both functions take the same arguments, so the
    // choice is made on the function itself.
    DISKLIB_TRY((flags & (OPEN_REPAIR | OPEN_FORCE_REPAIR)
                     ? DiskLibOpenWithRepair
                     : DiskLibOpenInt)(path, flags, ring, &handle));
    if (info != nullptr) {
        DISKLIB_TRY(DiskLib_GetInfo(handle.get(), info));
    }
    *result = handle.release();
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_Open(const std::string& path, uint32_t flags, const KeySafeUserRing* ring,
                          DiskLibHandle** handle) {
    return DiskLib_OpenWithInfo(path, flags, ring, handle, nullptr);
}

DiskLibError DiskLib_Close(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    {
        const RecLockScope scope(LibraryLock());
        // The handle must be listed exactly once; closing it a second time trips this check.
        VERIFY(std::erase(openHandles, handle) == 1);
    }
    // A running combine works on the chain, so it is cancelled before the chain is closed. The
    // result of the cancel doesn't count as a failure of the close.
    if (handle->chain->combine != nullptr) {
        Log("DISKLIB-CHAIN : Closing handle while combine in progress. Aborting combine.\n");
        static_cast<void>(DiskChainCombineCancel(handle->chain.get()));
    }
    DiskChainPoll(handle->chain.get());
    DiskLibBlockTrackSuspend(handle);  // on failure the history is lost, and no data
    // Closed while the chain still exists, since the next statement gives the chain away. If both
    // fail, the chain's error is the one returned.
    const DiskLibError digestError = DiskLibDigestClose(handle);
    const DiskLibError error =
        DiskLib_FirstError(DiskChainClose(std::move(handle->chain)), digestError);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Failed to close handle \"%p\".\n", handle);
    }
    // The handle is gone even when an error is returned, so a failed close can't be repeated.
    delete handle;
    return error;
}

DiskLibError DiskLibCloseAfter(std::unique_ptr<DiskLibHandle> handle, DiskLibError result) {
    // Null is allowed for a job that failed before it had a disk. The handle is released because
    // DiskLib_Close deletes it, and the unique pointer would otherwise do so again.
    return handle == nullptr ? result : DiskLib_FirstError(result, DiskLib_Close(handle.release()));
}

DiskLibError DiskLib_ForceLoadFilters(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    if (!(handle->flags & OPEN_NOFILTERS)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB   : %s: Disk was opened with OPEN_NOFILTERS. Forcing a delayed load of all "
        "filters.\n",
        __func__);
    // Cleared first because LoadFilters does nothing while it is set. After a failure it is set
    // again, so that a later call makes another attempt and doesn't take the filters for loaded.
    handle->flags &= ~OPEN_NOFILTERS;
    const DiskLibError error = LoadFilters(handle);
    if (DiskLib_Failed(error)) {
        handle->flags |= OPEN_NOFILTERS;
    } else {
        DiskLibDigestOpen(handle);
    }
    return error;
}

DiskLibError DiskLib_ReopenDescriptors(DiskLibHandle* handle, const KeySafeUserRing* ring) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    for (const std::unique_ptr<DiskLink>& link : handle->chain->links) {
        // Links without this flag keep the descriptor they have. A failure ends the loop, and the
        // links before it stay reread.
        if (link->openFlags & OPEN_NO_RDONLY_PARENTS) {
            DISKLIB_TRY(DescriptorReread(&link->descriptor, ring));
        }
    }
    return DISKLIB_SUCCESS;
}

// ---- Information -----------------------------------------------------------------------------

DiskLibError DiskLibGetRange(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                             DiskLinkRange* range) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // A count of 0 is turned into the rest of the chain: with 5 links and offset 2 it becomes 3.
    // Offset 5 leaves 0 links, and a larger one wraps around in unsigned arithmetic, so bad
    // arguments are recognised by the empty range and not by the count.
    const auto numLinks = static_cast<uint32_t>(handle->chain->links.size());
    *range = DiskChainRange(*handle->chain, offset, count != 0 ? count : numLinks - offset);
    if (range->empty()) {
        Log("DISKLIB-LIB_CHAINMODIFY   : bogus numLinks, linkOffset or their sum:%d %d, chainLen = "
            "%d\n",
            count, offset, numLinks);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetInfo(DiskLibHandle* handle, DiskLibInfo* info) {
    *info = {};
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskLibError error = GatherInfo(handle, info);
    // Cleared again, because GatherInfo fills the fields step by step and would leave a
    // half-filled result behind.
    if (DiskLib_Failed(error)) {
        *info = {};
        Log("DISKLIB-LIB   : Failed to get info : %s (%d).\n", DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_SetInfo(DiskLibHandle* handle, const DiskLibInfo& info) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // Spans both the comparison and the writes in StoreInfo, so the descriptors can't change
    // between them under this lock.
    const DiskChainLockScope scope(&handle->chain->lock);
    const DiskLibError error = StoreInfo(*handle->chain, info);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Failed to set info : %s (%d).\n", DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_GetCID(DiskLibHandle* handle, uint32_t* cid) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    *cid = DiskLinkGetCID(*handle->Top());
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_UpdateContentIDEx(DiskLibHandle* handle, uint32_t cid) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // A disk opened with this flag keeps its content ID, and the caller is told of success, not of
    // a refusal.
    if (handle->flags & OPEN_NO_CID_UPDATE) {
        return DISKLIB_SUCCESS;
    }
    DiskLink* top = handle->Top();
    const DiskChainLockScope scope(top->lock);
    // Read under the lock and before the update, since the message below needs the value that is
    // about to be replaced.
    const uint32_t old = top->Contents().cid;
    const DiskLibError error = DiskLinkUpdateContentID(top, cid);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-CHAIN : %s: failed: %s (%d)\n", "DiskChainUpdateContentID",
            DiskLib_Err2String(error), error);
    } else {
        // The new ID is read back from the descriptor and not taken from `cid`, which is 0 when
        // the call comes from DiskLib_UpdateContentID.
        Log("DISKLIB-CHAIN : %s: old=0x%x, new=0x%x (%s)\n", "DiskChainUpdateContentID", old,
            top->Contents().cid, top->DB().GetText(DDB_LONG_CONTENT_ID).c_str());
    }
    return error;
}

DiskLibError DiskLib_UpdateContentID(DiskLibHandle* handle) {
    return DiskLib_UpdateContentIDEx(handle, 0);
}
