// Making the converted copy of a link, and putting it in the link's place.
#include "lib/disklib/convert/diskConvert.h"

#include <algorithm>
#include <cctype>
#include <cerrno>

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/jobs/jobMode.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

// What DiskLib_Convert hands on to DiskLib_ConvertCommit or DiskLib_ConvertAbort. The old ring
// opens the link as it was, the new one the copy, which lies beside it under the path with
// kCopySuffix.
struct DiskLibConversion {
    std::string path;  // a full one
    KeySafeUserRing oldRing;
    KeySafeUserRing newRing;
    // CheckReplaceable compares it with the link's id at the time of the commit. A difference
    // means that somebody has written since the copy was made.
    uint32_t contentId = 0;                  // of what was copied
    // Filled after a check that no such files exist, so an abort can't remove files that were
    // there before.
    std::vector<std::string> customExtents;  // of the copy, which doesn't own them
    bool copyExists = false;
};

namespace {

// For a link "disk", the copy is "disk-converttmp" until the commit, and the old link is
// "disk-convertold" while the commit runs. These names are all that recovery after a crash has to
// go by.
constexpr char kCopySuffix[] = "-converttmp";
constexpr char kAsideSuffix[] = "-convertold";
constexpr char kLockSuffix[] = "-convert";
constexpr char kDescriptorSuffix[] = "-migratetmp";
constexpr char kCustomTag[] = "c";
constexpr uint32_t kInspect = OPEN_NOIO | OPEN_RDONLY;
constexpr uint32_t kRead = OPEN_RDONLY | OPEN_LOCK | OPEN_PARENT;
// The unit in which a child is mapped and copied, and in which progress is reported and a
// cancellation noticed.
constexpr uint64_t kChunkSectors = 2048;

DiskLibError Inspect(const std::string& path, const KeySafeUserRing* ring, DiskLibInfo* info) {
    std::unique_ptr<DiskLibHandle> disk;
    DISKLIB_TRY(DiskLibOpenInt(path, kInspect, ring, &disk));
    return DiskLib_GetInfo(disk.get(), info);
}

// The extents of a custom disk keep their names.
DiskLibError Move(const std::string& from, const std::string& to, const KeySafeUserRing* ring) {
    DiskLibInfo info;
    DISKLIB_TRY(Inspect(from, ring, &info));
    if (info.createType != DISKLIB_TYPE_CUSTOM) {
        return DiskLib_Rename(from, to, ring);
    }
    // Only the descriptor changes its name here, and an existing file at the target makes the move
    // fail. The directory is synced so that the new name outlasts a power cut.
    const int error = File_RenameNoReplace(from, to);
    File_SyncDirectoryOf(to);
    return DiskLib_MakeErrorFromErrno(error);
}

// The tags of the files that are named as extents of that disk, whether it exists or not.
std::vector<std::string> ListExtentTags(const std::string& path) {
    // No file name can contain a slash, so it marks the tag's place in the pattern. If the pattern
    // were "disk-/.img", the file "disk-s001.img" would have the tag "s001", while
    // "disk-old-s001.img" would give "old-s001", which is dropped below.
    const std::string pattern = DiskLibExtentName(DiskLibBaseName(path), "/");
    const std::string_view before = std::string_view(pattern).substr(0, pattern.find('/'));
    const std::string_view after = std::string_view(pattern).substr(before.size() + 1);
    std::vector<std::string> tags;
    // A directory that can't be listed gives no tags, and so nothing is removed on its account.
    for (const std::string& name :
         File_ListDirectory(DiskLibPathDirectory(path)).value_or(std::vector<std::string>())) {
        // The slash in the pattern stands for one character, so this length asks for a tag that
        // isn't empty and keeps the two ends from overlapping.
        if (name.size() >= pattern.size() && name.starts_with(before) && name.ends_with(after)) {
            tags.push_back(name.substr(before.size(), name.size() - before.size() - after.size()));
        }
    }
    // These belong to a disk whose name begins with this one's.
    std::erase_if(tags, [](const std::string& tag) { return tag.find_first_of("-.") != tag.npos; });
    return tags;
}

bool HasTemporaryName(const std::string& file) {
    // A directory on the way to the file may have such a name without making the file temporary.
    const std::string name = DiskLibBaseName(file);
    return name.find(kCopySuffix) != name.npos || name.find(kAsideSuffix) != name.npos;
}

bool AreHardLinks(const std::string& a, const std::string& b) {
    // Taking away one of two real names leaves the data under the other. With a symbolic link,
    // removing the name that it points to would lose the data, so links don't count.
    return !File_IsSymbolicLink(a) && !File_IsSymbolicLink(b) && File_IsSameFile(a, b);
}

// A move gives each extent a second name before it takes the first away. One that is cut short
// leaves such names at `vacated`, where they would make every later move fail.
void RemoveSecondNames(const std::string& vacated, const std::string& owner) {
    // If there is a disk at `vacated`, the extents there may be its own. Without an owner there is
    // nothing to show that a name is a second one.
    if (File_Exists(vacated) || !File_Exists(owner)) {
        return;
    }
    for (const std::string& tag : ListExtentTags(vacated)) {
        const std::string name = DiskLibExtentName(vacated, tag);
        // Both names have the same tag and lead to one file, so the owner keeps its extent when
        // this name goes.
        if (AreHardLinks(name, DiskLibExtentName(owner, tag))) {
            File_Unlink(name);
        }
    }
}

// What a crash has left of a copy that had no descriptor yet. The extents of a custom disk keep
// such names for good.
void RemoveUnfinishedExtents(const std::string& copy) {
    for (const std::string& tag : ListExtentTags(copy)) {
        // Keeps tags that begin with "c" and end in a digit: "c3" stays, "s3" goes. The tags come
        // from ListExtentTags, which gives no empty ones, so back() is valid.
        if (!tag.starts_with(kCustomTag) || !isdigit(tag.back())) {
            File_Unlink(DiskLibExtentName(copy, tag));
        }
    }
}

// A commit that is under way looks like one that was cut short, and must not be undone.
DiskLibError LockCommit(const std::string& path, FileIODescriptor* lock) {
    // The lock has a name of its own, because the disk's name passes from one disk to another
    // during the commit. With locking switched off this succeeds without a lock.
    lock->fileName = path + kLockSuffix;
    return diskLibMiscOptions.locking
               ? DiskLib_MakeErrorFromFileIO(FileIO_Lock(lock, FIO_READ | FIO_WRITE | FIO_LOCKFILE))
               : DISKLIB_SUCCESS;
}

// The copy's new descriptor is made first and filled afterwards.
bool IsSetAside(const std::string& path) {
    // If there is a file with contents at the path, the copy has its place, and the disk set aside
    // is a mere leftover that must not come back.
    return File_Exists(path + kAsideSuffix) &&
           (!File_Exists(path) || File_GetSizeByPath(path) == 0);
}

// Undoes a commit that has stopped before the copy had its place. Needs the commit's lock.
DiskLibError BringBack(const std::string& path, const KeySafeUserRing* ring) {
    // Tested under the lock, since another process may have finished or undone the commit while
    // this one waited or before it asked.
    if (!IsSetAside(path)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-MIGRATE   : \"%s\" : undoing a conversion that was cut short.\n", path.c_str());
    const std::string aside = path + kAsideSuffix;
    // IsSetAside has shown that this is missing or empty, so no disk is lost.
    File_Unlink(path);
    // Either move may have been cut short: that of the old link away from the path, or that of the
    // copy towards it. Their second names must go first, or the move back would fail on them.
    RemoveSecondNames(path, aside);
    RemoveSecondNames(path, path + kCopySuffix);
    return Move(aside, path, ring);
}

// Only while the disk itself is known to be there.
DiskLibError RemoveLeftover(const std::string& path, const DiskLibConversion& conversion) {
    if (!File_Exists(path)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-MIGRATE   : Convert: temporary target disk '%s' already exists. Removing.\n",
        path.c_str());
    // A leftover copy opens with the new ring, an old link that was set aside with the old one.
    // Which of them lies here isn't known, so both are tried.
    DiskLibError error = DiskLib_Unlink(path, &conversion.newRing);
    if (DiskLib_Failed(error)) {
        error = DiskLib_Unlink(path, &conversion.oldRing);
    }
    // A crash may have left a file that is no disk yet.
    return error == DISKLIB_INVALIDDISK || (DiskLib_Failed(error) && !DiskLib_CanOpenAsDisk(path))
               ? DiskLib_MakeErrorFromErrno(File_Unlink(path) == 0 ? 0 : errno)
               : error;
}

bool IsTargetType(DiskLibCreateType type) {
    // Convert refuses all other types before it touches the disk.
    constexpr DiskLibCreateType kTypes[] = {
        DISKLIB_TYPE_CUSTOM,          DISKLIB_TYPE_MONOLITHIC_SPARSE, DISKLIB_TYPE_MONOLITHIC_FLAT,
        DISKLIB_TYPE_LEGACY_SPARSE,   DISKLIB_TYPE_SPLIT_SPARSE,      DISKLIB_TYPE_SPLIT_FLAT,
        DISKLIB_TYPE_STREAM_OPTIMIZED};
    return std::ranges::count(kTypes, type) != 0;
}

// ---- Children -----------------------------------------------------------------------------------

// What the top link holds of a chunk, widened to whole grains of the copy.
DiskLibError FindOwnGrains(DiskChain* source, DiskChainRun chunk, uint64_t grain,
                           std::vector<DiskChainRun>* runs) {
    // With the parent as the floor, the map covers the top link alone, and what lies underneath
    // isn't listed.
    DiskChainMap map = {.floor = source->Top()->parent};
    DiskLibResultSlot slot;
    DiskLibIOCounter counter;
    DiskLibIOCounter_Init(&counter, chunk.count * DISKLIB_SECTOR_SIZE, DiskLibAsyncDone, &slot);
    DiskChainMapRange(source->Top(), chunk, &map, &counter);
    // The map, the slot and the counter are on this stack, so the function must not return before
    // the request has ended.
    DISKLIB_TRY(DiskChainWait(source, slot));
    for (const DiskChainRun& run : map.runs) {
        // With a grain of 128, a run of 50 sectors from 100 on becomes 0 to 256. The end is cut at
        // that of the chunk, since the disk may end in the middle of a grain.
        const uint64_t start = run.start / grain * grain;
        const uint64_t end = (run.start + run.count + grain - 1) / grain * grain;
        runs->push_back({start, std::min(end, chunk.start + chunk.count) - start});
    }
    // Widened runs can overlap: with a grain of 128, the runs 100 to 110 and 120 to 140 become 0
    // to 128 and 0 to 256. They are joined so that nothing is copied twice.
    DiskChainJoinRuns(runs);
    return DISKLIB_SUCCESS;
}

// The sectors are read through the whole chain: a grain of the copy may be larger than one of the
// source, and then takes in some of the parent's. Zeros are written too, since they hide those.
DiskLibError CopyOwnSectors(DiskLibHandle* source, DiskLibHandle* copy,
                            DiskLibProgressCallback callback) {
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(*copy->Top(), &extents));
    // A grain size of 0 becomes 1, since FindOwnGrains divides by it.
    const uint64_t grain = std::max<uint64_t>(extents.front().grainSize, 1);
    // At least one grain, so that a grain isn't split between chunks. The buffer has this size
    // too, and no run is longer than its chunk.
    const uint64_t chunkSectors = std::max(kChunkSectors, grain);
    const uint64_t capacity = source->chain->Capacity();
    const DiskLibSectorBuffer buffer(chunkSectors * DISKLIB_SECTOR_SIZE);
    const DiskLibJobMode mode(copy->chain.get());
    DiskLibProgress progress(capacity, callback);
    for (uint64_t start = 0; start < capacity; start += chunkSectors) {
        const DiskChainRun chunk = {start, std::min(chunkSectors, capacity - start)};
        std::vector<DiskChainRun> runs;
        DISKLIB_TRY(FindOwnGrains(source->chain.get(), chunk, grain, &runs));
        for (const DiskChainRun& run : runs) {
            DISKLIB_TRY(DiskLib_Read(source, run.start, run.count, buffer.Data()));
            DISKLIB_TRY(DiskLib_Write(copy, run.start, run.count, buffer.Data()));
        }
        // The whole chunk counts, even if the link holds nothing of it, so the sum reaches the
        // capacity at the end.
        if (!DiskLibProgress_Update(&progress, chunk.count * DISKLIB_SECTOR_SIZE)) {
            return DISKLIB_CANCELLED;
        }
    }
    // The data is synced before FillChild gives the copy the link's content id.
    return DiskLib_Sync(copy);
}

DiskLibError FillChild(DiskLibHandle* source, DiskLibHandle* copy, const DiskLibCreateParam& param,
                       DiskLibProgressCallback progress) {
    const DiskLink& top = *source->Top();
    DISKLIB_TRY(CopyOwnSectors(source, copy, progress));
    // Deferred, because the update at the end writes the descriptor anyway.
    DISKLIB_TRY(DiskLib_DBCopyAll(source, copy, DiskLibDBWrite::Deferred,
                                  param.dbCopyFlags | DISKLIB_COPY_DIRTY_FILTERS));
    DiskDescriptor& descriptor = copy->Top()->descriptor;
    // Where the source has a data key and the copy is to be encrypted, the descriptor gets a key
    // safe of its own, made from the new ring.
    if (top.dataKey != nullptr && param.crypto.enabled) {
        DISKLIB_TRY(
            DiskLibNewKeySafeFromUserRing(param.crypto.keyRing, &descriptor.packageSafe.emplace()));
        descriptor.kind = DescriptorKind::Encrypted;
    }
    std::string tracking;
    DISKLIB_TRY(DiskLibBlockTrackCloneToDisk(source, param.path, top.capacity, &tracking));
    // The last step, so that an unfinished copy doesn't carry the link's content id. The id is
    // taken over because the link's own children remember it, and would take a new one for a
    // changed parent.
    return DiskLinkUpdate(copy->Top(), DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        contents.cid = DiskLinkGetCID(top);
        contents.parentFileNameHint = top.Contents().parentFileNameHint;
        contents.changeTrackPath = DiskLibBaseName(tracking);
    });
}

// The copy is a second child of the same parent, which is only read.
DiskLibError CopyChild(DiskLibHandle* source, DiskLibCreateParam param,
                       DiskLibProgressCallback progress, DiskLibConversion* conversion) {
    std::unique_ptr<DiskLibHandle> parent;
    // A handle of its own for the parent, since the source's chain stays in use for reading while
    // this one is attached to the copy.
    DISKLIB_TRY(DiskLibOpenInt(source->Top()->parent->Path(), kRead | OPEN_NOFILTERS,
                               &conversion->oldRing, &parent));
    param.flags |= DISKLIB_CREATE_NO_DIGEST | DISKLIB_CREATE_NO_FILTERS;
    DISKLIB_TRY(DiskLib_CreateChild(parent.get(), param));
    // Set as soon as the files exist: whatever fails from here on, an abort removes them.
    conversion->copyExists = true;

    std::unique_ptr<DiskLibHandle> copy;
    // The writes of the copying must not draw a new content id, as FillChild sets the final one
    // itself.
    DISKLIB_TRY(DiskLibOpenInt(param.path, OPEN_LOCK | OPEN_NO_CID_UPDATE | OPEN_NOFILTERS,
                               &conversion->newRing, &copy));
    // The handle is released into the call, so this function no longer closes the parent.
    DISKLIB_TRY(DiskLib_Attach(parent.release(), copy.get()));
    const DiskLibError error = FillChild(source, copy.get(), param, progress);
    return DiskLibCloseAfter(std::move(copy), error);
}

// ---- The steps ----------------------------------------------------------------------------------

// `step` names the one that has failed.
DiskLibError Convert(DiskLibCreateParam param, DiskLibProgressCallback progress,
                     DiskLibConversion* conversion, const char** step) {
    // `param` is this function's own copy. The path and the capacity that the caller put there are
    // replaced by those that follow from the source.
    const DiskLibCreateType type = DiskLib_LayoutCreateType(param.layout);
    *step = "Couldn't open file and parents";
    if (!IsTargetType(type)) {
        return DISKLIB_NOTSUPPORTED;
    }
    // A commit that was cut short may have left no disk at the path, so it is undone before the
    // source is opened.
    DISKLIB_TRY(DiskLib_ConvertRecover(conversion->path, &conversion->oldRing));
    std::unique_ptr<DiskLibHandle> source;
    DISKLIB_TRY(DiskLibOpenInt(conversion->path, kRead, &conversion->oldRing, &source));
    // All temporary names are made from the path under which the link was opened, and the commit
    // must find the same ones.
    conversion->path = source->Top()->Path();
    conversion->contentId = DiskLinkGetCID(*source->Top());
    param.path = conversion->path + kCopySuffix;
    param.capacity = source->chain->Capacity();
    param.dbCopyFlags |= DISKLIB_COPY_IDENTITY;
    DISKLIB_TRY(RemoveLeftover(param.path, *conversion));
    // Only now that the source is open is it known that the disk set aside isn't the last one with
    // the data.
    DISKLIB_TRY(RemoveLeftover(conversion->path + kAsideSuffix, *conversion));
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(*source->Top(), &extents));
    // Somebody may have put a descriptor in its place by hand, and its extents kept their names.
    if (std::ranges::none_of(extents, HasTemporaryName, &DiskExtentInfo::fileName)) {
        RemoveUnfinishedExtents(param.path);
        RemoveSecondNames(conversion->path + kAsideSuffix, conversion->path);
    }

    *step = "Couldn't get disk space used info";
    uint64_t bytes = param.capacity * DISKLIB_SECTOR_SIZE;
    // A flat copy takes up the full capacity from the start. For other types the space that the
    // link uses now is the estimate.
    if (!DiskLib_CreateTypeHas(type, DISKLIB_IS_HOSTED_FLAT)) {
        DISKLIB_TRY(DiskLib_BottomLinkSpaceUsed(source.get(), &bytes));
    }
    *step = "Not enough disk space for conversion";
    DISKLIB_TRY(DiskLibCheckFreeSectors(param.path, bytes / DISKLIB_SECTOR_SIZE));

    *step = "Clone failed";
    std::vector<std::string> customExtents;
    if (auto* custom = std::get_if<DiskLibCustomLayout>(&param.layout)) {
        for (uint32_t i = 0; i < custom->extents.size(); i++) {
            // The extents are named after the temporary copy and keep these names after the
            // commit, because Move renames just the descriptor of a custom disk.
            customExtents.push_back(DiskLibExtentName(param.path, kCustomTag, i));
            custom->extents[i].path = customExtents.back();
        }
        DISKLIB_TRY(DiskLib_CheckFilesAbsent(customExtents));
    }
    // Recorded before anything is created, so an abort also removes extents from a copying that
    // stopped halfway.
    conversion->customExtents = std::move(customExtents);
    // A link with a parent has to stay a child, so what it holds itself is copied beneath the same
    // parent. A root is cloned as a whole.
    if (!source->Top()->IsRoot()) {
        return CopyChild(source.get(), param, progress, conversion);
    }
    DISKLIB_TRY(DiskLib_Clone(source.get(), param, progress));
    conversion->copyExists = true;
    return DISKLIB_SUCCESS;
}

DiskLibError CheckReplaceable(const std::string& path, const DiskLibConversion& conversion) {
    DiskLibInfo info;
    DISKLIB_TRY(Inspect(path, &conversion.oldRing, &info));
    // A changed id is reported ahead of the mark against deletion. A content id changes with the
    // first write of an open, so an equal one means that the copy is still up to date.
    return info.contentID != conversion.contentId ? DISKLIB_CID_MISMATCH
           : info.deletable                       ? DISKLIB_SUCCESS
                                                  : DISKLIB_MARKEDASNODELETE;
}

DiskLibError DiskLibMigrateLegacyPlain(const std::string& path) {
    std::unique_ptr<DiskLibHandle> disk;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_LOCK, nullptr, &disk));
    const DiskLink& link = *disk->Top();
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(link, &extents));
    // Tested before anything is written, so a refused disk stays as it was.
    if (std::ranges::any_of(extents, HostDisk_IsBlockDevice, &DiskExtentInfo::fileName)) {
        Log("DISKLIB-MIGRATE   : \"%s\" : failed to migrateLegacyPlain (%d) %s.\n", path.c_str(),
            DISKLIB_INVAL, "Partition based extent migration not Implemented");
        return DISKLIB_INVAL;
    }
    // Just the descriptor is replaced, and the extents stay where they are. One extent makes the
    // disk monolithic flat, several make it split flat.
    DiskDescriptor descriptor = {.path = link.Path() + kDescriptorSuffix,
                                 .contents = link.Contents()};
    descriptor.contents.version = 1;
    descriptor.contents.createType =
        extents.size() == 1 ? DISKLIB_TYPE_MONOLITHIC_FLAT : DISKLIB_TYPE_SPLIT_FLAT;
    if (File_Exists(descriptor.path)) {
        Log("DISKLIB-MIGRATE   : %s: destination file '%s' already exists. Removing.\n", __func__,
            descriptor.path.c_str());
        File_Unlink(descriptor.path);
    }
    DISKLIB_TRY(Descriptor_WriteNew(&descriptor, link.Path()));
    // The new descriptor is complete before it takes the old one's name, so the path has a whole
    // descriptor at any time. If the rename fails, the old one is still there and the new one is
    // removed.
    const int error = File_Rename(descriptor.path, link.Path());
    if (error != 0) {
        File_Unlink(descriptor.path);
    }
    File_SyncDirectoryOf(link.Path());
    return DiskLib_MakeErrorFromErrno(error);
}

DiskLibError MigrateLegacySparse(const std::string& path, const KeySafeUserRing* ring,
                                 DiskLibMigrateTo target, DiskLibProgressCallback progress) {
    // Split files are the default, and a single file comes on request. The work is a conversion
    // with its commit right behind it.
    DiskLibCreateParam param = {.layout = DiskLibSplitSparse{},
                                .adapterType = DISKLIB_ADAPTER_UNKNOWN};
    if (target == DiskLibMigrateTo::OneFile) {
        param.layout = DiskLibMonolithicSparse{};
    }
    std::unique_ptr<DiskLibConversion> conversion;
    DISKLIB_TRY(DiskLib_Convert(path, ring, param, progress, &conversion));
    return DiskLib_ConvertCommit(std::move(conversion));
}

uint32_t CompressionOf(const DiskLibLayout& layout) {
    if (const auto* sparse = std::get_if<DiskLibMonolithicSparse>(&layout)) {
        return sparse->compressAlgorithm;
    }
    if (const auto* split = std::get_if<DiskLibSplitSparse>(&layout)) {
        return split->compressAlgorithm;
    }
    // The stream-optimized layout is taken as deflate without looking at a field of its own. The
    // remaining layouts count as uncompressed.
    return std::holds_alternative<DiskLibStreamOptimized>(layout) ? COMPRESSION_DEFLATE
                                                                  : COMPRESSION_NONE;
}

DiskLibLayout LayoutLike(const DiskLibInfo& info, const DiskLibLayout* wanted) {
    // Without a wanted layout the disk keeps its own type and compression. Either way the result
    // is one of four: in one file or split, flat or sparse.
    const DiskLibCreateType type =
        wanted != nullptr ? DiskLib_LayoutCreateType(*wanted) : info.createType;
    const uint32_t compression =
        wanted != nullptr ? CompressionOf(*wanted) : info.compressAlgorithm;
    // A child can't be flat, as it must leave out what its parent holds. A split flat layout that
    // is wanted for a child thus becomes split sparse.
    const bool flat = info.parentContentID == DISKLIB_CID_NO_PARENT &&
                      DiskLib_CreateTypeHas(type, DISKLIB_IS_HOSTED_FLAT);
    if (DiskLib_CreateTypeHas(type, DISKLIB_IS_SINGLE_EXTENT)) {
        return flat ? DiskLibLayout(DiskLibMonolithicFlat{DISKLIB_ALLOC_ON_DEMAND})
                    : DiskLibMonolithicSparse{.compressAlgorithm = compression};
    }
    return flat ? DiskLibLayout(DiskLibSplitFlat{})
                : DiskLibSplitSparse{.compressAlgorithm = compression};
}

}  // namespace

DiskLibError DiskLib_Convert(const std::string& path, const KeySafeUserRing* ring,
                             DiskLibCreateParam param, DiskLibProgressCallback progress,
                             std::unique_ptr<DiskLibConversion>* result) {
    result->reset();
    std::unique_ptr<DiskLibConversion> conversion(
        new DiskLibConversion{.path = path,
                              .oldRing = ring != nullptr ? *ring : KeySafeUserRing{},
                              .newRing = param.crypto.keyRing});
    // Convert sets this before its first return, so the message below has a step for every
    // failure.
    const char* step;
    const DiskLibError error = Convert(std::move(param), progress, conversion.get(), &step);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-MIGRATE   : \"%s\" : failed to convert (%d) %s.\n",
            DiskLibPathForLog(path).c_str(), error, step);
        return error;
    }
    *result = std::move(conversion);
    return DISKLIB_SUCCESS;
}

// For "disk", the old link moves to "disk-convertold", "disk-converttmp" moves to "disk", and the
// old link is deleted. A crash before the copy has its place leaves "disk" missing or empty, which
// DiskLib_ConvertRecover notices and undoes. After that point the new disk stays, and the next
// conversion removes the old one.
DiskLibError DiskLib_ConvertCommit(std::unique_ptr<DiskLibConversion> conversion) {
    if (conversion == nullptr) {
        return DISKLIB_INVAL;
    }
    const std::string& path = conversion->path;
    const std::string aside = path + kAsideSuffix;
    FileIODescriptor lock;
    // Taken before the first move, so that a recovery started by somebody else waits or fails
    // instead of undoing this commit.
    DISKLIB_TRY(LockCommit(path, &lock));
    DISKLIB_TRY(Move(path, aside, &conversion->oldRing));
    // Asked only now, when nobody can open the disk and write any more.
    DiskLibError error = CheckReplaceable(aside, *conversion);
    if (!DiskLib_Failed(error)) {
        error = Move(path + kCopySuffix, path, &conversion->newRing);
    }
    if (DiskLib_Failed(error)) {
        Log("%s: Failed to rename temp file\n", __func__);
        // BringBack also succeeds when it finds nothing to undo, so the file is looked for as
        // well. If the old disk is still aside, the log tells where it is.
        if (DiskLib_Failed(BringBack(path, &conversion->oldRing)) || File_Exists(aside)) {
            Warning("DISKLIB-MIGRATE   : The disk \"%s\" is now at \"%s\".\n", path.c_str(),
                    aside.c_str());
        }
        // The caller gets the error that stopped the commit, not one from bringing the disk back.
        return error;
    }
    // The copy and its custom extents are the disk from now on, so the conversion must forget
    // them. An abort would otherwise delete live data.
    conversion->copyExists = false;
    conversion->customExtents.clear();
    // The caller has to learn that the disk is the new one now, whatever becomes of the old.
    if (DiskLib_Failed(DiskLib_Unlink(aside, &conversion->oldRing))) {
        Warning("%s: Failed to unlink\n", __func__);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_ConvertRecover(const std::string& path, const KeySafeUserRing* ring) {
    // A first look without the lock, so that the usual case creates no lock file. BringBack looks
    // again once it has the lock.
    if (!IsSetAside(path)) {
        return DISKLIB_SUCCESS;
    }
    FileIODescriptor lock;
    DISKLIB_TRY(LockCommit(path, &lock));
    return BringBack(path, ring);
}

void DiskLib_ConvertAbort(DiskLibConversion* conversion) {
    if (conversion == nullptr) {
        return;
    }
    if (conversion->copyExists) {
        static_cast<void>(
            DiskLib_Unlink(conversion->path + kCopySuffix, &conversion->newRing));  // it logs
    }
    // Unlinking the copy leaves these, as it doesn't own them. Some may not have been created yet,
    // which is no error here.
    for (const std::string& extent : conversion->customExtents) {
        File_UnlinkIfExists(extent);
    }
    // The conversion is freed here, so the caller must not use the pointer again.
    delete conversion;
}

DiskLibError DiskLib_ReencryptStart(const std::string& path, const KeySafeUserRing* ring,
                                    const DiskLibCreateCryptoParam& crypto,
                                    const DiskLibLayout* layout, DiskLibProgressCallback progress,
                                    std::unique_ptr<DiskLibConversion>* conversion) {
    conversion->reset();
    DiskLibInfo info;
    const char* step = "Couldn't open disk and get info";
    // Comes before Inspect, which couldn't open a disk that is still set aside.
    DiskLibError error = DiskLib_ConvertRecover(path, ring);
    if (!DiskLib_Failed(error)) {
        error = Inspect(path, ring, &info);
    }
    if (!DiskLib_Failed(error)) {
        step = "Could not convert";
        DiskLibCreateParam param = {.layout = LayoutLike(info, layout),
                                    .adapterType = DISKLIB_ADAPTER_UNKNOWN,
                                    .crypto = crypto};
        // This makes the copy and leaves the link in place. The new keys take effect when the
        // caller commits the conversion.
        error = DiskLib_Convert(path, ring, std::move(param), progress, conversion);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-MIGRATE   : %s failed %s (%d) %s.\n", __func__,
            DiskLibPathForLog(path).c_str(), error, step);
    }
    return error;
}

DiskLibError DiskLib_Migrate(const std::string& path, const KeySafeUserRing* ring,
                             DiskLibMigrateTo target, DiskLibProgressCallback progress) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path.empty()) {
        return DISKLIB_INVAL;
    }
    // Returns the error that it was given, so each way out can log and return in one statement.
    // With DISKLIB_SUCCESS it merely notes that there was nothing to do.
    const auto notMigrated = [&](DiskLibError error, const char* reason) {
        Log("DISKLIB-MIGRATE   : \"%s\" : failed to migrate (%d) %s.\n",
            DiskLibPathForLog(path).c_str(), error, reason);
        return error;
    };
    DiskLibInfo info;
    DiskLibError error = DiskLib_ConvertRecover(path, ring);
    // Inspect runs only if the recovery has succeeded, and `error` holds the result of whichever
    // ran last.
    if (DiskLib_Failed(error) || DiskLib_Failed(error = Inspect(path, ring, &info))) {
        return notMigrated(error, "Couldn't open disk and get info");
    }
    switch (info.createType) {
        case DISKLIB_TYPE_LEGACY_SPARSE:
            if (DiskLib_Failed(error = MigrateLegacySparse(path, ring, target, progress))) {
                return notMigrated(error, "Couldn't MigrateLegacySparse");
            }
            break;
        case DISKLIB_TYPE_LEGACY_PLAIN:
            if (DiskLib_Failed(error = DiskLibMigrateLegacyPlain(path))) {
                return notMigrated(error, "Couldn't MigrateLegacyPlain");
            }
            break;
        // From here to the default are old types that can't be migrated; they are refused before
        // anything is changed.
        case DISKLIB_TYPE_LEGACY_SAFE_RAW:
            return notMigrated(DISKLIB_INVAL, "Not Implemented yet...");
        case DISKLIB_TYPE_KLFS_LEGACY:
        case DISKLIB_TYPE_KLFS_LEGACY_SPARSE:
        case DISKLIB_TYPE_KLFS_LEGACY_RDM:
            return notMigrated(DISKLIB_NOTSUPPORTED, "Couldn't MigrateLegacyKlfs");
        // A type that isn't a legacy one needs no work, so the call succeeds and leaves the disk
        // alone.
        default:
            return notMigrated(DISKLIB_SUCCESS, "No need to Migrate");
    }
    Log("DISKLIB-MIGRATE   : \"%s\" : migrated successfully.\n", path.c_str());
    return DISKLIB_SUCCESS;
}
