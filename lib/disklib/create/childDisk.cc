// Creating a child.
#include "lib/disklib/create/childDisk.h"

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/changes/digestLink.h"
#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/create/linkCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/spaceTally.h"
#include "lib/disklib/sparse/sparseFormat.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// Creates a sparse disk on top of an open parent, to take the writes that the parent no longer
// gets. PlanChild turns the parameters and the parent's state into a plan, which is either carried
// out or only measured for the space it needs, so both go by the same layout. Creation makes the
// digest first, then the change tracking file, then the links, and deletes the side files again
// when a later step fails. Existing files must be ruled out before each side file is made, or that
// clean-up could hit another disk's files.
constexpr char kZeroUUID[] = "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00";
constexpr uint64_t kTableBytesPerGrain = 8;  // an entry in each of the two tables

// The two special sparse types accept only the parents listed for them. Any other child type is
// refused just on those two, so whether a parent can have children at all is left to CheckTypes.
bool DiskLibIsChildTypeAllowed(DiskLibCreateType child, DiskLibCreateType parent) {
    switch (child) {
        case DISKLIB_TYPE_SESPARSE:
            return parent == DISKLIB_TYPE_KLFS || parent == DISKLIB_TYPE_SESPARSE ||
                   parent == DISKLIB_TYPE_KLFS_RDM;
        case DISKLIB_TYPE_ZELK_SPARSE:
            return parent == DISKLIB_TYPE_KLFS || parent == DISKLIB_TYPE_ZELK_SPARSE;
        default:
            return parent != DISKLIB_TYPE_SESPARSE && parent != DISKLIB_TYPE_ZELK_SPARSE;
    }
}

// The first rule that is broken decides the log line; the result is DISKLIB_INVAL for each. The
// legacy rule works one way: a legacy child needs a legacy parent, while a newer child on a legacy
// parent passes.
DiskLibError CheckTypes(DiskLibCreateType child, DiskLibCreateType parent) {
    if (!DiskLib_CreateTypeHas(child, DISKLIB_IS_SPARSE)) {
        Log("DISKLIB-LIB_CREATE   : Child type makes no sense (%d)\n", child);
    } else if (!DiskLibIsChildTypeAllowed(child, parent)) {
        Log("DISKLIB-LIB_CREATE   : %s cannot be a child of %s\n", DiskLib_CreateTypeName(child),
            DiskLib_CreateTypeName(parent));
    } else if (!DiskLib_CreateTypeHas(parent, DISKLIB_MAY_BE_PARENT)) {
        Log("DISKLIB-LIB_CREATE   : Parent type makes no sense (%d)\n", parent);
    } else if (DiskLib_CreateTypeHas(child, DISKLIB_IS_LEGACY) &&
               !DiskLib_CreateTypeHas(parent, DISKLIB_IS_LEGACY)) {
        Log("DISKLIB-LIB_CREATE   : Invalid child type (%d)\n", parent);
    } else {
        return DISKLIB_SUCCESS;
    }
    return DISKLIB_INVAL;
}

// Relative when the parent lies in or below the child's directory, so that both can move together.
std::string HintFor(const std::string& childPath, const std::string& parentPath) {
    std::string directory;
    File_SplitName(childPath, &directory, nullptr);
    // The comparison is one of plain text. For a child path without a directory the prefix is
    // empty, and the parent's path is returned whole.
    return parentPath.starts_with(directory) ? parentPath.substr(directory.size()) : parentPath;
}

void InheritKeys(const DiskChain& parent, DiskLibCreateCryptoParam* crypto) {
    // Collects the key of each encrypted link, not just the top one, as reading the child can lead
    // down to any of them. Plain links have no data key and are skipped.
    for (const std::unique_ptr<DiskLink>& link : parent.links) {
        if (link->dataKey != nullptr) {
            DiskLibKeyTable_Add(&crypto->keyTable, link->Contents().keyId, link->dataKey);
        }
    }
    // A cipher that the caller has chosen wins. On a plain top link it stays null here.
    if (crypto->cipher == nullptr && parent.Top()->dataKey != nullptr) {
        crypto->cipher = CryptoDataKey_GetCipher(parent.Top()->dataKey.get());
    }
}

// Decides both whether the descriptor names a digest and whether one is made. The two must agree,
// or the child would name a file that doesn't exist.
bool TakesDigest(const DiskLibHandle& parent, const DiskLibCreateParam& param) {
    return parent.digest != nullptr && !(param.flags & DISKLIB_CREATE_NO_DIGEST);
}

DiskLibError PlanChild(DiskLibHandle* parent, DiskLibCreateParam param, DiskLinkPlan* plan) {
    const DiskLink& top = *parent->Top();
    const DiskLibCreateType type = DiskLib_LayoutCreateType(param.layout);
    // The type is checked against the bottom link of the chain, whereas capacity, encoding and
    // content id come from the top link, which becomes the direct parent.
    DISKLIB_TRY(CheckTypes(type, parent->chain->Bottom()->Contents().createType));
    DISKLIB_TRY(DiskLibBlockTrackCheckCreateType(parent, type));
    // The caller's capacity and adapter type are overwritten in this function's own copy. Only a
    // legacy sparse child asks the parent for its adapter; others get IDE.
    param.capacity = top.capacity;
    param.adapterType = DISKLIB_ADAPTER_IDE;
    if (type == DISKLIB_TYPE_LEGACY_SPARSE) {
        DISKLIB_TRY(DiskLib_GetAdapterType(parent, &param.adapterType));
    }
    if (param.crypto.enabled) {
        InheritKeys(*parent->chain, &param.crypto);
    }
    DISKLIB_TRY(DiskLibStartPlan(param, plan));

    DescriptorContents& contents = plan->contents;
    contents.encoding = top.Contents().encoding;
    contents.encodingInHeader = top.Contents().encodingInHeader;
    // Until its first write the child reads just like its parent, so it starts with the same
    // content id. The parent id is what later shows whether the parent has changed underneath it.
    contents.cid = contents.parentCID = DiskLinkGetCID(top);
    contents.parentFileNameHint = HintFor(plan->param.path, top.Path());
    // The child would pass for a base disk.
    if (contents.parentCID == DISKLIB_CID_NO_PARENT) {
        return DISKLIB_INVALIDDISK;
    }
    if (param.flags & DISKLIB_CREATE_LINKED_CLONE) {
        contents.db.Set(DDB_FCD_UUID, kZeroUUID);
    }
    if (const std::optional<std::string> filters = top.DB().Get(DDB_KM_FILTERS);
        filters && !(param.flags & DISKLIB_CREATE_NO_FILTERS)) {
        contents.db.Set(DDB_KM_FILTERS, *filters);
    }
    if (TakesDigest(*parent, param)) {
        // Recorded without a directory, so the entry stays right when the child and its digest
        // move together.
        contents.db.Set(DDB_DIGEST_FILENAME, DiskLibBaseName(DiskLib_DigestFileName(param.path)));
        contents.db.Set(DDB_DIGEST_TYPE, DISKLIB_DIGEST_TYPE_FILE);
    }
    return DiskLibLayOut(plan);
}

DiskLibError DiskLibCreateChildSparse(DiskLibHandle* parent, const DiskLibCreateParam& param,
                                      DiskLibProgressCallback progress) {
    DiskLinkPlan plan;
    DISKLIB_TRY(PlanChild(parent, param, &plan));
    const DiskLibExtentCreateParam& first = plan.extents.front();
    Log("DISKLIB-LIB_CREATE   : CREATE CHILD: \"%s\" -- %s %s%sgrainSize=%lu policy='%s'\n",
        plan.param.path.c_str(), DiskLib_CreateTypeName(plan.contents.createType),
        first.compressAlgorithm != COMPRESSION_NONE ? "COMPRESSED " : "",
        param.crypto.enabled ? "ENCRYPTED " : "", first.grainSize,
        plan.param.objParams->policy.value_or("").c_str());

    // The content id that the child records must stand for these very contents: they are on the
    // disk first, and a later write draws a new one.
    DiskLink* top = parent->Top();
    DISKLIB_TRY(DiskLinkSync(top));
    // If the flag stayed set, the next write to the parent would count the id as already renewed,
    // and the child couldn't tell that its parent had changed.
    top->contentIdRenewed = false;

    // Before the tracking file is made, which would replace that of a disk of this name.
    DISKLIB_TRY(DiskLib_CheckFilesAbsent({&plan.param.path, 1}));
    std::string tracking;
    if (!(param.flags & DISKLIB_CREATE_NO_FILTERS)) {
        DISKLIB_TRY(
            DiskLibBlockTrackCloneToDisk(parent, plan.param.path, top->capacity, &tracking));
        plan.contents.changeTrackPath = DiskLibBaseName(tracking);
    }
    const DiskLibError error = DiskLibCreateLinks(&plan, progress);
    // An empty name means that no tracking file was made. The result of the deletion is dropped,
    // so that the caller gets the error that stopped the creation.
    if (DiskLib_Failed(error) && !tracking.empty()) {
        static_cast<void>(ChangeTracker_Delete(nullptr, tracking));
    }
    return error;
}

// The refusals come before any file is made, so they leave nothing to clean up. A chain that
// already has kDiskChainMostLinks links is full, because the child would add one more.
DiskLibError CreateChild(DiskLibHandle* parent, const DiskLibCreateParam& param,
                         DiskLibProgressCallback progress) {
    if (parent->chain->links.size() >= kDiskChainMostLinks) {  // nobody could open the child
        return DISKLIB_TOOMANYREDO;
    }
    bool dirty;
    DISKLIB_TRY(DiskLibIsDirty(parent, &dirty));
    if (dirty) {
        return DISKLIB_DIRTY;
    }
    if (param.flags & DISKLIB_CREATE_NATIVE) {
        Log("DISKLIB-LIB_CLONE   : Failed to native clone on non-ZUL platform.\n");
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    bool hasDigest;
    DISKLIB_TRY(DiskLib_HasDigestAndOpened(parent, &hasDigest));
    // Looks at the parent's digest alone, so DISKLIB_CREATE_NO_DIGEST doesn't get an encrypted
    // child past it.
    if (hasDigest && param.crypto.enabled) {
        Log("DISKLIB-LIB_CREATE   : %s: Cannot enable digest for an encrypted disk.\n",
            "DiskLib_CreateChild");
        return DISKLIB_NOTSUPPORTED;
    }
    if (!TakesDigest(*parent, param)) {
        return DiskLibCreateChildSparse(parent, param, progress);
    }
    DiskLibDigestProgress halves(*parent, progress);
    // DiskLibCreateChildSparse checks this too, but too late for the digest: with a disk already
    // at this path, its failure would lead to the deletion below, which would take that disk's
    // digest.
    DISKLIB_TRY(DiskLib_CheckFilesAbsent({&param.path, 1}));
    DISKLIB_TRY(DiskLibDigestCreateChild(parent, param.path, halves.ForDigest()));
    const DiskLibError error = DiskLibCreateChildSparse(parent, param, halves.ForDisk());
    if (DiskLib_Failed(error)) {
        static_cast<void>(DiskLibDigestDelete(DiskLib_DigestFileName(param.path)));
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_InitChildCreateParam(DiskLibHandle* parent, const std::string& path,
                                          DiskLibCreateParam* param) {
    *param = {.path = path};
    DISKLIB_TRY(DiskLibCheckHandle(parent));
    const DiskLibCreateType type = parent->chain->Bottom()->Contents().createType;
    const uint64_t capacity = parent->chain->Capacity();
    // A configured grain size of 0 stands for the default.
    const uint64_t grain = diskLibMiscOptions.redoGrainSize != 0 ? diskLibMiscOptions.redoGrainSize
                                                                 : DISKLIB_DEFAULT_GRAIN;
    // The size with each grain written, where a partial last grain counts as a whole one in the
    // tables. With 512-byte sectors, a capacity of 1000 and a grain of 128 give 512000 bytes of
    // data and 8 grains of 8 bytes, 512064 in all.
    const uint64_t fullyGrown =
        capacity * DISKLIB_SECTOR_SIZE + (capacity + grain - 1) / grain * kTableBytesPerGrain;
    // A legacy chain gets a legacy child, without a grain size. One file is chosen only if the
    // bottom link is a single extent too, and if the fully grown child stays below the sparse
    // limit and the file system can hold such a file. Otherwise the child is split.
    if (DiskLib_CreateTypeHas(type, DISKLIB_IS_LEGACY)) {
        param->layout = DiskLibLegacySparse{};
    } else if (DiskLib_CreateTypeHas(type, DISKLIB_IS_SINGLE_EXTENT) &&
               fullyGrown / DISKLIB_SECTOR_SIZE < SPARSE_MAX_SECTORS &&
               DiskLibFSSupportsSize(DiskLibPathDirectory(path), fullyGrown)) {
        param->layout = DiskLibMonolithicSparse{.grainSize = grain};
    } else {
        param->layout = DiskLibSplitSparse{.grainSize = grain};
    }
    return DISKLIB_SUCCESS;
}

// A handle that fails its check is returned without a log line; later failures are logged here
// once, wherever they arose.
DiskLibError DiskLib_CreateChild(DiskLibHandle* parent, const DiskLibCreateParam& param,
                                 DiskLibProgressCallback progress) {
    DISKLIB_TRY(DiskLibCheckHandle(parent));
    const DiskLibError error = CreateChild(parent, param, progress);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CREATE   : %s: failed to create child disk: %s (%d).\n", __func__,
            DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_SpaceNeededForChild(DiskLibHandle* parent, const DiskLibCreateParam& param,
                                         uint64_t* bytes) {
    *bytes = 0;
    DISKLIB_TRY(DiskLibCheckHandle(parent));
    DiskLinkPlan plan;
    DISKLIB_TRY(PlanChild(parent, param, &plan));
    DiskLibSpaceNeededList needed;
    for (const DiskLibExtentCreateParam& extent : plan.extents) {
        // The extents add to one shared list, and one that can't be placed ends the estimate with
        // *bytes still 0.
        if (!DiskExtent_SpaceNeededForCreate(extent, &needed)) {
            return DISKLIB_TOOBIGFORFS;
        }
    }
    // The margin is in sectors and counts once, not per extent or file system. A margin of 10 with
    // entries of 100 and 50 makes 160 sectors, or 81920 bytes at 512 each.
    uint64_t sectors = diskLibMiscOptions.createSpaceSafetyMargin;
    for (const DiskLibSpaceNeeded& fileSystem : needed) {
        sectors += fileSystem.sectors;
    }
    *bytes = sectors * DISKLIB_SECTOR_SIZE;
    return DISKLIB_SUCCESS;
}
