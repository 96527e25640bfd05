// Checking a plan and making its files.
#include "lib/disklib/create/linkCreate.h"

#include "lib/disklib/createFile.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// Turns a laid-out plan into files. DiskLibCreateLinks checks the plan, then DiskLinkCreate
// obtains the data key, makes the extents, finalizes their objects and writes the descriptor last.
// The plan is shared and changed on the way: allocation types are adjusted first, the key ID and
// the sealed keys go into its contents, and finalizing and cleanup read createdPath from its
// extents. MakesNewFile decides for creation and cleanup alike, so an extent that merely refers to
// existing data is neither made nor deleted.
bool MakesNewFile(const DiskLibExtentCreateParam& extent) {
    // Sparse extents count as new whatever `create` says. Zero and raw extents never do, and other
    // kinds only when `create` is set.
    return extent.kind == EXTENT_SPARSE ||
           (extent.create && extent.kind != EXTENT_ZERO && extent.kind != EXTENT_KLFSRAW);
}

// The layout counts only for sparse extents, so an extent of another kind can never be part of a
// legacy plan.
bool IsLegacy(const DiskLibExtentCreateParam& extent) {
    return extent.kind == EXTENT_SPARSE && extent.layout == SPARSE_LAYOUT_LEGACY;
}

// There is one descriptor, and legacy headers stand in for it.
DiskLibError ValidatePlacement(const DiskLibExtentCreateParam& extent, bool holdsDescriptor) {
    // The holder must be sparse and reserve at least two sectors for the text. With
    // embeddedDescSize 1 it passes only if it is legacy.
    if (holdsDescriptor &&
        (extent.kind != EXTENT_SPARSE || (extent.embeddedDescSize <= 1 && !IsLegacy(extent)))) {
        Log("DISKLIB-LINK  : Invalid/ambiguous descriptor specified (%d, %d)\n", extent.kind,
            extent.layout);
        return DISKLIB_INVAL;
    }
    // Also covers the first extent when the descriptor has its own file: a sparse extent that
    // reserves room then would leave two places for one descriptor.
    if (!holdsDescriptor && extent.kind == EXTENT_SPARSE && extent.embeddedDescSize != 0) {
        Log("DISKLIB-LINK  : Invalid/ambiguous descriptor specified (%d)\n", extent.kind);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkValidateCreateParam(const DiskLinkPlan& plan) {
    // Must stay first: the return at the end calls front(), which is undefined on an empty vector.
    if (plan.extents.empty()) {
        Log("DISKLIB-LINK  : Invalid # of custom extents\n");
        return DISKLIB_INVAL;
    }
    for (int i = 0; i < std::ssize(plan.extents); i++) {
        const DiskLibExtentCreateParam& extent = plan.extents[i];
        // Zero extents, and objects whose type needs no namespace file, may come without a path.
        // DiskLinkCreateExtents skips its existence check for them.
        if (extent.path.empty() && extent.kind != EXTENT_ZERO &&
            ObjLib_IsCapabilitySupported(extent.objParams.type, "namespaceFileNeeded")) {
            Log("DISKLIB-LINK  : Invalid backing file for extent %d\n", i);
            return DISKLIB_INVAL;
        }
        if (extent.access < ACCESS_RDONLY || extent.access > ACCESS_NOACCESS) {
            Log("DISKLIB-LINK  : Invalid permission for extent %d (%d)\n", i, extent.access);
            return DISKLIB_INVAL;
        }
        if (extent.length == 0) {
            Log("DISKLIB-LINK  : Invalid length for extent %d\n", i);
            return DISKLIB_INVAL;
        }
        DISKLIB_TRY(DiskExtent_CheckCreateParam(extent));
        // Only the first extent can hold the descriptor. For three extents and no separate
        // descriptor file the flag is true, false, false.
        DISKLIB_TRY(ValidatePlacement(extent, i == 0 && !plan.ownDescriptorFile));
        // Comparing each extent with the first makes a plan legacy throughout or not at all.
        // DescriptorComposeFromCreateParam depends on this, since it looks at the first extent
        // only.
        if (IsLegacy(extent) && !IsLegacy(plan.extents.front())) {
            Log("DISKLIB-LINK  : Inconsistent legacy usage\n");
            return DISKLIB_INVAL;
        }
        if (!IsLegacy(extent) && IsLegacy(plan.extents.front())) {
            Log("DISKLIB-LINK  : Inconsistent legacy usage (%d, %d)\n", extent.kind, extent.layout);
            return DISKLIB_INVAL;
        }
    }
    // Without a descriptor the key would be lost.
    return IsLegacy(plan.extents.front()) && plan.param.crypto.enabled ? DISKLIB_NOTNORMAL
                                                                       : DISKLIB_SUCCESS;
}

DiskLibError CheckAbsent(const std::string& path) {
    if (ObjLib_Exists(path)) {
        Log("DISKLIB-LINK  :'%s' already exists.\n", path.c_str());
        return DISKLIB_FILEEXISTS;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError MakeKeys(DiskLinkPlan* plan, std::shared_ptr<CryptoDataKey>* dataKey) {
    DiskLibCreateCryptoParam& crypto = plan->param.crypto;
    DiskLibError error = DiskLinkGetCreateDataKey(&crypto, dataKey);
    // The key stays null when encryption is off, and then nothing is sealed. The ID is copied only
    // now because the call above may just have chosen it. The whole key table is sealed, not this
    // key alone.
    if (*dataKey != nullptr) {
        plan->contents.keyId = crypto.keyId;
        error = DiskLibKeyTable_Seal(crypto.keyRing, crypto.keyTable,
                                     &plan->contents.dataKeySafe.emplace());
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LINK  : %s: Failed to create cipher context, %s.\n", "DiskLinkCreate",
            DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError WritePartitionTables(const DiskLinkPlan& plan, const std::string& path) {
    // Returns before the unlink below, so a file that was already there is refused and kept.
    DISKLIB_TRY(
        DiskLibCreateFile(path, nullptr, plan.param.permissionHint, DiskLibExisting::Refuse));
    FileIODescriptor file;
    FileIOResult result = FileIO_Open(&file, path, FIO_WRITE, FIO_ACT_OPEN);
    if (result == FIO_SUCCESS) {
        result = FileIO_Write(file, plan.partitionTables.data(), plan.partitionTables.size());
    }
    // The sync runs only after a successful open and write. Otherwise the earlier result is
    // converted, so the first failure is the one reported.
    const DiskLibError error =
        DiskLib_MakeErrorFromFileIO(result == FIO_SUCCESS ? FileIO_Sync(file) : result);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CREATE   : Failed to write partition table: %s (%d)\n",
            DiskLib_Err2String(error), error);
        File_Unlink(path);
    }
    return error;
}

DiskLibError FinalizeObjects(const DiskLinkPlan& plan) {
    for (const DiskLibExtentCreateParam& extent : plan.extents) {
        // An empty createdPath leaves nothing to finalize. OBJLIB_UNSUPPORTED passes too, so
        // object types without this step do not fail the creation.
        const ObjLibError error = extent.createdPath.empty()
                                      ? OBJLIB_SUCCESS
                                      : ObjLib_FinalizeCreate(extent.createdPath, extent.objParams);
        if (ObjLib_Failed(error) && error != OBJLIB_UNSUPPORTED) {
            const DiskLibError result = DiskLib_MakeErrorFromObjLib(error);
            Log("DISKLIB-LINK  :%s: Failed to finalize creation of disk: %s (%d)\n",
                "DiskLinkCreate", DiskLib_Err2String(result), result);
            return result;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorComposeFromCreateParam(const DiskLinkPlan& plan) {
    const DiskLibExtentCreateParam& first = plan.extents.front();
    if (!plan.ownDescriptorFile && IsLegacy(first)) {
        return DISKLIB_SUCCESS;
    }
    // Works on a copy, so the plan's own contents stay without extents. MakeKeys must have run, or
    // the descriptor would lack the key ID and the safe.
    DiskDescriptor descriptor = {.path = plan.param.path, .contents = plan.contents, .dirty = true};
    for (const DiskLibExtentCreateParam& extent : plan.extents) {
        descriptor.contents.extents.push_back(DescriptorComposeExtent(extent, extent.basePath));
    }
    if (plan.ownDescriptorFile) {
        return Descriptor_WriteNew(&descriptor, plan.param.permissionHint);
    }
    // Both values go from sectors to bytes. With 512-byte sectors, offset 1 and size 20 become 512
    // and 10240.
    descriptor.embeddedOffset = DiskExtent_GetDescriptorOffset(first) * DISKLIB_SECTOR_SIZE;
    descriptor.embeddedSize = first.embeddedDescSize * DISKLIB_SECTOR_SIZE;
    return Descriptor_Write(&descriptor, {});
}

DiskLibError DiskLinkCreate(DiskLinkPlan* plan, DiskLibProgressCallback callback) {
    std::shared_ptr<CryptoDataKey> dataKey;
    // Keys come before any file: the extents need the data key, and a failure here leaves nothing
    // to clean up.
    DISKLIB_TRY(MakeKeys(plan, &dataKey));
    DiskLibProgress progress(plan->param.capacity, callback);
    // Removes its own files on failure, so returning at once is enough. Failures in the later
    // steps need the removal below.
    DISKLIB_TRY(DiskLinkCreateExtents(&plan->extents, dataKey, 0, &progress));
    DiskLibError error = FinalizeObjects(*plan);
    if (!DiskLib_Failed(error)) {
        error = DescriptorComposeFromCreateParam(*plan);
    }
    if (DiskLib_Failed(error)) {
        DiskLinkRemoveCreated(plan->extents);
        return error;
    }
    // Writing a file does not by itself make its directory entry durable, so the directory is
    // synced once the disk is complete.
    File_SyncDirectoryOf(plan->param.path);
    Log("DISKLIB-DSCPTR: \"%s\" : creation successful.\n", plan->param.path.c_str());
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLinkCreateExtents(std::vector<DiskLibExtentCreateParam>* extents,
                                   const std::shared_ptr<CryptoDataKey>& dataKey,
                                   uint64_t startSector, DiskLibProgress* progress) {
    // A separate pass, so that a clash on the last extent is found before the first is created. It
    // also matters for cleanup, which deletes by path and must not meet a file that was there
    // before.
    for (const DiskLibExtentCreateParam& extent : *extents) {
        if (MakesNewFile(extent) && !extent.path.empty()) {
            DISKLIB_TRY(CheckAbsent(extent.path));
        }
    }
    for (size_t i = 0; i < extents->size(); i++) {
        DiskLibExtentCreateParam& extent = (*extents)[i];
        // A file that is only referred to holds somebody's data.
        const DiskLibError error = MakesNewFile(extent)
                                       ? DiskExtent_Create(&extent, dataKey, startSector, progress)
                                       : DISKLIB_SUCCESS;
        if (DiskLib_Failed(error)) {
            // The span ends before the extent that failed: if extent 2 fails, 0 and 1 are removed.
            DiskLinkRemoveCreated(std::span(*extents).first(i));
            return error;
        }
        // Extents that are not created advance the position too. Lengths 100, 50 and 200 from
        // sector 0 give starts 0, 100 and 150.
        startSector += extent.length;
    }
    return DISKLIB_SUCCESS;
}

void DiskLinkRemoveCreated(std::span<const DiskLibExtentCreateParam> extents) {
    for (const DiskLibExtentCreateParam& extent : extents) {
        const std::string& path = extent.createdPath.empty() ? extent.path : extent.createdPath;
        // Of file paths, only regular files are unlinked; a missing file is passed over. Other
        // object paths go straight to the unlink. A failure is logged and the loop goes on, so the
        // caller's original error stands.
        if (MakesNewFile(extent) && (!ObjLib_IsFilePath(path) || File_IsFile(path))) {
            const ObjLibError error = ObjLib_Unlink(path, 0, extent.basePath);
            if (ObjLib_Failed(error)) {
                Log("Failed to unlink '%s': (%d)\n", path.c_str(),
                    DiskLib_MakeErrorFromObjLib(error));
            }
        }
    }
}

DiskLibError DiskLibCreateLinks(DiskLinkPlan* plan, DiskLibProgressCallback progress) {
    // Runs before validation and the free space check, so that both see the final allocation type.
    for (DiskLibExtentCreateParam& extent : plan->extents) {
        // A hole in an encrypted file would read as noise.
        if (plan->param.crypto.enabled && extent.allocType == DISKLIB_ALLOC_ON_DEMAND &&
            !extent.sizeOnly) {
            extent.allocType = DISKLIB_ALLOC_SCRUBBED_PRE_ALLOCATE;
        }
    }
    DISKLIB_TRY(DiskLinkValidateCreateParam(*plan));
    DISKLIB_TRY(CheckAbsent(plan->param.path));
    if (plan->partitionTables.empty()) {
        DISKLIB_TRY(DiskLibCheckFreeSpace(plan->extents));
        return DiskLinkCreate(plan, progress);
    }
    const std::string tables = DiskLibExtentName(plan->param.path, DISKLIB_TAG_PARTITION_TABLE);
    DISKLIB_TRY(WritePartitionTables(*plan, tables));
    // Gets an empty callback, so no progress is reported for this kind of disk. DiskLinkCreate
    // knows nothing of the tables file, which is why it is unlinked here on failure.
    const DiskLibError error = DiskLinkCreate(plan, {});
    if (DiskLib_Failed(error)) {
        File_Unlink(tables);
    }
    return error;
}
