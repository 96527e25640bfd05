// Cloning: making the destination, copying the sectors, and finishing its descriptor.
#include "lib/disklib/jobs/clone.h"

#include <algorithm>
#include <cstring>

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/changes/digestLink.h"
#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/create/linkCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/jobs/jobMode.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/disklib/progressPhase.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/disklib/upkeep/diskKeys.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// What the destination says about its parent until all of its data is there.
constexpr char kUnfinishedHint[] = "(this clone was not finished)";
constexpr uint32_t kUnfinishedParentCID = 0;

// ---- The sectors -----------------------------------------------------------------------------

// Works in blocks that are whole grains of the destination: a compressed one can be written only
// once, and one of zeros need not be written at all.
class Copier {
  public:
    Copier(DiskChain* source, DiskChain* destination, uint64_t blockSectors, bool writeZeros)
        : source_(source),
          destination_(destination),
          blockSectors_(blockSectors),
          chunkSectors_(std::max<uint64_t>(diskLibMiscOptions.copyChunkSectors / blockSectors, 1) *
                        blockSectors),
          writeZeros_(writeZeros),
          buffer_(chunkSectors_ * DISKLIB_SECTOR_SIZE) {}

    DiskLibError Run(DiskLibProgressCallback callback);

  private:
    DiskLibError FindHeldBlocks(DiskChainRun chunk, std::vector<DiskChainRun>* runs);
    DiskLibError CopyRun(DiskChainRun run);
    DiskLibError FillZeros(DiskChainRun run);
    // Writes zeros when `data` is null.
    static DiskLibError Transfer(DiskChain* chain, DiskChainRun run, uint8_t* data, bool read);

    DiskChain* const source_;
    DiskChain* const destination_;
    const uint64_t blockSectors_;
    const uint64_t chunkSectors_;
    const bool writeZeros_;  // the destination doesn't read as zeros by itself
    const DiskLibSectorBuffer buffer_;
};

DiskLibError Copier::Transfer(DiskChain* chain, DiskChainRun run, uint8_t* data, bool read) {
    if (run.count == 0) {
        return DISKLIB_SUCCESS;
    }
    IOVector vector;
    iovec entry;
    IOV_InitSingleEntry(&vector, &entry, run.start, run.count, DISKLIB_SECTOR_SIZE, data, read);
    if (data == nullptr) {
        entry = {IOV_ZERO_MARKER, 0};
    }
    DiskLibResultSlot slot;
    DiskLibIOCounter counter;
    DiskLibIOCounter_Init(&counter, vector.numBytes, DiskLibAsyncDone, &slot);
    DiskChainRWv(chain->Top(), vector, &counter, 0);
    return DiskChainWait(chain, slot);
}

DiskLibError Copier::FillZeros(DiskChainRun run) {
    return writeZeros_ ? Transfer(destination_, run, nullptr, false) : DISKLIB_SUCCESS;
}

DiskLibError Copier::FindHeldBlocks(DiskChainRun chunk, std::vector<DiskChainRun>* runs) {
    if (chunk.start >= source_->Capacity()) {
        return DISKLIB_SUCCESS;
    }
    const DiskChainRun range = {chunk.start,
                                std::min(chunk.count, source_->Capacity() - chunk.start)};
    DiskChainMap map;
    DiskLibResultSlot slot;
    DiskLibIOCounter counter;
    DiskLibIOCounter_Init(&counter, range.count * DISKLIB_SECTOR_SIZE, DiskLibAsyncDone, &slot);
    DiskChainMapRange(source_->Top(), range, &map, &counter);
    DISKLIB_TRY(DiskChainWait(source_, slot));
    for (const DiskChainRun& run : map.runs) {
        const uint64_t start = run.start / blockSectors_ * blockSectors_;
        const uint64_t end =
            (run.start + run.count + blockSectors_ - 1) / blockSectors_ * blockSectors_;
        runs->push_back({start, std::min(end, chunk.start + chunk.count) - start});
    }
    DiskChainJoinRuns(runs);
    return DISKLIB_SUCCESS;
}

DiskLibError Copier::CopyRun(DiskChainRun run) {
    const auto at = [&](uint64_t sector) { return buffer_.Data() + sector * DISKLIB_SECTOR_SIZE; };
    // The last block of a disk that grows may reach beyond the source.
    const uint64_t readable = std::min(run.count, source_->Capacity() - run.start);
    DISKLIB_TRY(Transfer(source_, {run.start, readable}, at(0), true));
    memset(at(readable), 0, (run.count - readable) * DISKLIB_SECTOR_SIZE);

    uint64_t pending = 0;  // the first sector that has not been dealt with
    for (uint64_t block = 0; !writeZeros_ && block < run.count; block += blockSectors_) {
        const uint64_t sectors = std::min(blockSectors_, run.count - block);
        IOVector vector;
        iovec entry;
        IOV_InitSingleEntry(&vector, &entry, 0, sectors, DISKLIB_SECTOR_SIZE, at(block), false);
        if (IOV_IsZero(&vector)) {
            DISKLIB_TRY(
                Transfer(destination_, {run.start + pending, block - pending}, at(pending), false));
            pending = block + sectors;
        }
    }
    return Transfer(destination_, {run.start + pending, run.count - pending}, at(pending), false);
}

DiskLibError Copier::Run(DiskLibProgressCallback callback) {
    const uint64_t capacity = destination_->Capacity();
    DiskLibProgress progress(capacity, callback);
    for (uint64_t start = 0; start < capacity; start += chunkSectors_) {
        const DiskChainRun chunk = {start, std::min(chunkSectors_, capacity - start)};
        std::vector<DiskChainRun> runs;
        DISKLIB_TRY(FindHeldBlocks(chunk, &runs));
        uint64_t next = start;
        for (const DiskChainRun& run : runs) {
            DISKLIB_TRY(FillZeros({next, run.start - next}));
            DISKLIB_TRY(CopyRun(run));
            next = run.start + run.count;
        }
        DISKLIB_TRY(FillZeros({next, start + chunk.count - next}));
        if (!DiskLibProgress_Update(&progress, chunk.count * DISKLIB_SECTOR_SIZE)) {
            return DISKLIB_CANCELLED;
        }
    }
    return DiskChainSync(destination_);
}

DiskLibError DiskLibCloneCopyData(DiskLibHandle* source, DiskLibHandle* destination,
                                  DiskLibProgressCallback progress) {
    DiskLink* link = destination->Top();
    if (link->capacity < source->chain->Capacity()) {
        Log("DISKLIB-LIB_CLONE   : The destination disk isn't large enough: %lu < %lu\n",
            link->capacity, source->chain->Capacity());
        return DISKLIB_RAWTOOSMALL;
    }
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(*link, &extents));
    const DiskLibCreateType type = link->Contents().createType;
    // A hole in a flat file decrypts to noise.
    const bool readsZeros =
        DiskLib_CreateTypeHas(type, DISKLIB_HAS_ALLOCATION_MAP) ||
        (DiskLib_CreateTypeHas(type, DISKLIB_OWNS_EXTENTS) && link->dataKey == nullptr);
    const uint64_t block =
        extents.front().grainSize != 0 ? extents.front().grainSize : DISKLIB_DEFAULT_GRAIN;

    const DiskLibJobMode sourceMode(source->chain.get());
    const DiskLibJobMode destinationMode(destination->chain.get());
    return Copier(source->chain.get(), destination->chain.get(), block, !readsZeros).Run(progress);
}

// ---- The descriptor --------------------------------------------------------------------------

bool TakesDigest(const DiskLibHandle& source, const DiskLibCreateParam& param) {
    return source.digest != nullptr && !(param.flags & DISKLIB_CREATE_NO_DIGEST) &&
           DiskLib_CreateTypeHas(DiskLib_LayoutCreateType(param.layout), DISKLIB_MAY_HAVE_DIGEST);
}

DiskLibError PlanClone(DiskLibHandle* source, DiskLibCreateParam param, DiskLibCloneKind kind,
                       DiskLinkPlan* plan) {
    const DiskLink& top = *source->Top();
    if (top.openFlags & OPEN_NOIO) {
        return DISKLIB_NOIO;
    }
    if (!source->chain->IsComplete()) {
        return DISKLIB_PARTIALCHAIN;
    }
    if (!DiskLib_IsValidAdapterType(param.adapterType) &&
        DiskLib_Failed(DiskLib_GetAdapterType(source, &param.adapterType))) {
        Log("DISKLIB-LIB_CLONE   : Invalid adapter type\n");
        return DISKLIB_INVAL;
    }
    if (param.capacity == 0) {
        param.capacity = top.capacity;
    }
    if (kind != DiskLibCloneKind::Copy) {
        param.dbCopyFlags =
            ~uint32_t{kind == DiskLibCloneKind::Twin ? DISKLIB_COPY_DIGEST : DiskLibDBCopyFlags{}};
        param.crypto.enabled = top.dataKey != nullptr;
        param.crypto.keyId = top.Contents().keyId;
        param.crypto.keyTable = {{{top.Contents().keyId, top.dataKey}}};
    }
    DISKLIB_TRY(DiskLibStartPlan(param, plan));
    DescriptorContents& contents = plan->contents;
    if (contents.createType == DISKLIB_TYPE_CUSTOM && plan->param.capacity != top.capacity) {
        Log("DISKLIB-LIB_CLONE   : The total capacity of your disk is different than the "
            "source.\n");
        return DISKLIB_INVAL;
    }
    DISKLIB_TRY(DiskLibBlockTrackCheckCreateType(source, contents.createType));
    plan->sizeOnly = true;
    contents.encoding = top.Contents().encoding;
    contents.encodingInHeader = top.Contents().encodingInHeader;
    if (contents.createType != DISKLIB_TYPE_LEGACY_SPARSE) {
        contents.parentFileNameHint = kUnfinishedHint;
        contents.parentCID = kUnfinishedParentCID;
    }
    return DISKLIB_SUCCESS;
}

// One write makes it a base disk with everything in place.
DiskLibError DiskLibCloneDone(DiskLibHandle* source, DiskLibHandle* destination,
                              const DiskLinkPlan& plan, DiskLibCloneKind kind) {
    const DiskLink& top = *source->Top();
    DiskLink* link = destination->Top();
    std::string tracking = top.Contents().changeTrackPath;
    if (kind != DiskLibCloneKind::Replacement) {
        DISKLIB_TRY(DiskLibBlockTrackCloneToDisk(source, link->Path(), link->capacity, &tracking));
        tracking = DiskLibBaseName(tracking);
    }
    link->descriptor.contents.changeTrackPath = tracking;  // a failure deletes it with the disk

    if (kind != DiskLibCloneKind::Copy && top.descriptor.kind == DescriptorKind::Encrypted) {
        link->descriptor.kind = DescriptorKind::Encrypted;
        link->descriptor.packageSafe = top.descriptor.packageSafe;
    } else if (kind == DiskLibCloneKind::Copy && top.dataKey != nullptr &&
               plan.param.crypto.enabled) {
        DISKLIB_TRY(DiskLibNewKeySafeFromUserRing(plan.param.crypto.keyRing,
                                                  &link->descriptor.packageSafe.emplace()));
        link->descriptor.kind = DescriptorKind::Encrypted;
    }
    DISKLIB_TRY(DiskLib_DBCopyAll(source, destination, DiskLibDBWrite::Deferred,
                                  plan.param.dbCopyFlags | DISKLIB_COPY_DIRTY_FILTERS));
    return DiskLinkUpdate(link, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        contents.cid = DiskLinkGetCID(top);
        if (kind == DiskLibCloneKind::Copy) {
            contents.db.Set(DDB_DELETABLE_FLAG, "true");
            if (TakesDigest(*source, plan.param)) {
                contents.db.Set(DDB_DIGEST_FILENAME,
                                DiskLibBaseName(DiskLib_DigestFileName(link->Path())));
                contents.db.Set(DDB_DIGEST_TYPE, DISKLIB_DIGEST_TYPE_FILE);
            }
        } else {
            contents.dataKeySafe = top.Contents().dataKeySafe;
        }
        if (plan.param.geometry.sectors != 0 && link->capacity != top.capacity) {
            contents.db.SetGeometry(DDB_GEOMETRY, plan.param.geometry);
        }
    });
}

DiskLibError FillClone(DiskLibHandle* source, const DiskLinkPlan& plan, DiskLibCloneKind kind,
                       DiskLibProgressCallback progress) {
    std::unique_ptr<DiskLibHandle> destination;
    DISKLIB_TRY(DiskLibOpenInt(plan.param.path, OPEN_LOCK | OPEN_NO_CID_UPDATE,
                               &plan.param.crypto.keyRing, &destination));
    DiskDescriptor& descriptor = destination->Top()->descriptor;
    // In memory only, until the data is there.
    descriptor.contents.parentCID = DISKLIB_CID_NO_PARENT;
    descriptor.contents.parentFileNameHint.clear();
    DiskLibError error = DiskLibCloneCopyData(source, destination.get(), progress);
    if (!DiskLib_Failed(error)) {
        error = DiskLibCloneDone(source, destination.get(), plan, kind);
    }
    descriptor.dirty = false;
    return DiskLibCloseAfter(std::move(destination), error);
}

// By the plan, since what is there may not open.
void RemoveClone(const DiskLinkPlan& plan) {
    DiskLinkRemoveCreated(plan.extents);
    File_UnlinkIfExists(plan.param.path);
    if (!plan.partitionTables.empty()) {
        File_UnlinkIfExists(DiskLibExtentName(plan.param.path, DISKLIB_TAG_PARTITION_TABLE));
    }
}

DiskLibError Clone(DiskLibHandle* source, const DiskLibCreateParam& param, DiskLibCloneKind kind,
                   DiskLibProgressCallback progress) {
    DISKLIB_TRY(DiskLibCheckHandle(source));
    DiskLinkPlan plan;
    DISKLIB_TRY(PlanClone(source, param, kind, &plan));

    // Making a flat disk may mean filling it, and counts for a tenth.
    const uint64_t whole = plan.param.capacity;
    const uint64_t creating =
        DiskLib_CreateTypeHas(plan.contents.createType, DISKLIB_IS_SPARSE) ? 0 : whole / 10;
    DiskLibPhase create = {progress, 0, creating, whole};
    DiskLibPhase copy = {progress, creating, whole - creating, whole};
    DISKLIB_TRY(DiskLibPostCreate(&plan, create.Callback()));
    const DiskLibError error = FillClone(source, plan, kind, copy.Callback());
    if (DiskLib_Failed(error) || (param.flags & DISKLIB_CREATE_DRY_RUN)) {
        RemoveClone(plan);
        if (kind != DiskLibCloneKind::Replacement && !DiskLib_BlockTrackFileName(source).empty()) {
            File_UnlinkIfExists(ChangeTracker_GetFileName(plan.param.path));
        }
    } else if (kind == DiskLibCloneKind::Copy) {
        // Both have this content id now: a further write to the source must draw a new one.
        source->Top()->contentIdRenewed = false;
    }
    return error;
}

}  // namespace

DiskLibError DiskLibCloneGrowInt(DiskLibHandle* source, DiskLibCreateParam param,
                                 DiskLibCloneKind kind, DiskLibProgressCallback progress) {
    const DiskLibError error = Clone(source, param, kind, progress);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CLONE   : Failed to clone : %s (%d).\n", DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_Clone(DiskLibHandle* source, const DiskLibCreateParam& param,
                           DiskLibProgressCallback progress) {
    DiskLibCreateParam sameSize = param;
    sameSize.capacity = 0;
    DISKLIB_TRY(DiskLibCheckHandle(source));
    if (!TakesDigest(*source, param)) {
        return DiskLibCloneGrowInt(source, sameSize, DiskLibCloneKind::Copy, progress);
    }
    if (param.crypto.enabled) {
        Log("DISKLIB-LIB_CLONE   : %s: Cannot encrypt digest disk.\n", __func__);
        return DISKLIB_NOTSUPPORTED;
    }
    DiskLibDigestProgress halves(*source, progress);
    DISKLIB_TRY(DiskLib_CheckFilesAbsent({&param.path, 1}));
    DISKLIB_TRY(DiskLibDigestClone(source, param.path, halves.ForDigest()));
    const DiskLibError error =
        DiskLibCloneGrowInt(source, sameSize, DiskLibCloneKind::Copy, halves.ForDisk());
    if (DiskLib_Failed(error) || (param.flags & DISKLIB_CREATE_DRY_RUN)) {
        static_cast<void>(DiskLibDigestDelete(DiskLib_DigestFileName(param.path)));
    }
    return error;
}

DiskLibError DiskLib_InitCloneCreateParam(DiskLibHandle* source, const std::string& path,
                                          std::optional<DiskLibCreateType> type,
                                          DiskLibCreateParam* param) {
    *param = {.path = path};
    DISKLIB_TRY(DiskLibCheckHandle(source));
    const DiskLibCreateType chosen = type.value_or(source->chain->Bottom()->Contents().createType);
    std::optional<DiskLibLayout> layout = DiskLib_LayoutOfCreateType(chosen);
    if (!layout || (DiskLib_CreateTypeHas(chosen, DISKLIB_IS_KLFS) &&
                    DiskLib_CreateTypeHas(chosen, DISKLIB_IS_LEGACY))) {
        Log("DISKLIB-LIB_CLONE   : Invalid createType for customizing clone createParam.\n");
        return DISKLIB_INVAL;
    }
    if (auto* flat = std::get_if<DiskLibMonolithicFlat>(&*layout)) {
        flat->allocType = DISKLIB_ALLOC_ON_DEMAND;
    }
    param->layout = std::move(*layout);
    param->capacity = source->chain->Capacity();
    const DiskLibError error = DiskLib_GetAdapterType(source, &param->adapterType);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CLONE   : Couldn't get adapter type of src disk while creating clone  "
            "param : %s (%d).\n",
            DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_SpaceNeededForClone(DiskLibHandle* source,
                                         std::optional<DiskLibCreateType> type, uint64_t* bytes) {
    *bytes = 0;
    DISKLIB_TRY(DiskLibCheckHandle(source));
    const uint64_t capacity = source->chain->Capacity() * DISKLIB_SECTOR_SIZE;
    const DiskLibCreateType base = source->chain->Bottom()->Contents().createType;
    if (!DiskLib_CreateTypeHas(base, DISKLIB_HAS_ALLOCATION_MAP) ||
        !DiskLib_CreateTypeHas(type.value_or(base), DISKLIB_HAS_ALLOCATION_MAP)) {
        *bytes = capacity;
    } else if (base == DISKLIB_TYPE_SESPARSE || (source->flags & OPEN_NOIO)) {
        DiskExtentSizeInfo sizes;
        DISKLIB_TRY(DiskLibGetLinkSizes(source->chain->links, &sizes));
        *bytes = std::min(sizes.allocatedBytes, capacity);
    } else {
        DISKLIB_TRY(DiskLibCountAllocatedBytes(source, 0, 0, std::nullopt, {}, bytes));
        *bytes += diskLibMiscOptions.createSpaceSafetyMargin * DISKLIB_SECTOR_SIZE;
        *bytes += *bytes / 100;  // for the tables
    }
    uint64_t forDigest;
    if (DiskLibHandle* digest = DiskLib_DigestGetDisk(source);
        digest != nullptr &&
        !DiskLib_Failed(DiskLib_SpaceNeededForClone(digest, std::nullopt, &forDigest))) {
        *bytes += forDigest;
    }
    return DISKLIB_SUCCESS;
}
