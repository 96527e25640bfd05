// Links by offset, and the names of their extents.
#include "lib/disklib/upkeep/diskQueries.h"

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/log/log.h"

namespace {

// Checks the handle before reaching into its chain, then insists on a single link and hands over
// that link's extents. `caller` serves just the log message.
DiskLibError GetOnlyLink(DiskLibHandle* handle, const char* caller,
                         std::vector<DiskExtentInfo>* extents) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    if (handle->chain->links.size() != 1) {
        Log("DISKLIB-LIB_MISC   : %s: expecting 1 link; got %d\n", caller,
            static_cast<int>(handle->chain->links.size()));
        return DISKLIB_INVAL;
    }
    return DiskLinkGetExtentInfos(*handle->Top(), extents);
}

// Empties the name first, so that a failure leaves an empty text. Success proves that the chain
// has one link and the link one extent, which DiskLib_SetObjectId relies on when it renames.
DiskLibError GetOnlyExtent(DiskLibHandle* handle, const char* caller, std::string* name) {
    name->clear();
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(GetOnlyLink(handle, caller, &extents));
    if (extents.size() != 1) {
        Log("DISKLIB-LIB_MISC   : %s: expecting 1 extent; got %d\n", caller,
            static_cast<int>(extents.size()));
        return DISKLIB_INVAL;
    }
    *name = extents.front().fileName;
    return DISKLIB_SUCCESS;
}

// Updates the descriptor first and the open extent second, so that a failed update leaves the name
// in memory as it was. The link must have an extent, since front() is used without a test.
DiskLibError NameExtent(DiskLink* link, const std::string& name) {
    // A name in the link's own directory is stored without that directory: for a link at
    // /vm/a.vmdk, /vm/b.vmdk becomes b.vmdk, while /other/b.vmdk is stored whole.
    const bool beside = DiskLibPathDirectory(name) == DiskLibPathDirectory(link->Path());
    DISKLIB_TRY(DiskLinkUpdate(link, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        DescriptorReplaceExtentName(&contents.extents.front().text,
                                    beside ? DiskLibBaseName(name) : name);
    }));
    // The extent in memory gets the name as it was passed, directory included, even where the
    // descriptor has the short form.
    DiskExtent_SetInfo(link->extents.front().get(), {.fileName = name});
    return DISKLIB_SUCCESS;
}

bool HasNativeParent(const DiskLink& link) {
    return !link.DB().GetText(DDB_NATIVE_PARENT_HINT).empty();
}

}  // namespace

DiskLibError DiskLib_GetDiskPathAtOffset(DiskLibHandle* handle, uint32_t offset,
                                         std::string* path) {
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, 1, &range));
    *path = range.front()->Path();
    return DISKLIB_SUCCESS;
}

// The object is set to 0 before anything can fail, so an error doesn't leave an old handle in the
// caller's variable.
DiskLibError DiskLib_GetDiskFHIDAtOffset(DiskLibHandle* handle, uint32_t offset,
                                         ObjLibHandle* object) {
    *object = 0;
    DiskLinkRange range;
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, 1, &range));
    DISKLIB_TRY(DiskLinkGetExtentInfos(*range.front(), &extents));
    // Turns away a link without extents as well, since front() below needs one.
    if (extents.size() != 1) {
        Log("DISKLIB-LIB   : %s: Failed to get disk FHID. Number of extents(%d) exceeds the "
            "supported limit(1).\n",
            __func__, static_cast<int>(extents.size()));
        return DISKLIB_NOTSUPPORTED;
    }
    *object = extents.front().object;
    return DISKLIB_SUCCESS;
}

// A range is allowed if its first link has no native parent hint. If it has one, the range must be
// a single link that is the top or lies under a link without a hint. For offset 2 and count 1,
// with a hint in link 2, link 1 decides; with count 2 the answer is no.
DiskLibError DiskLib_IsPromoteAllowed(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                      bool* allowed) {
    *allowed = false;
    DiskLinkRange range;
    DISKLIB_TRY(DiskLibGetRange(handle, offset, count, &range));
    // Held until the return, while the hints of the link and of its neighbour above are read.
    const DiskChainLockScope scope(&handle->chain->lock);
    *allowed = !HasNativeParent(*range.front()) ||
               (count < 2 && (offset == 0 || !HasNativeParent(*handle->chain->links[offset - 1])));
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_EnumExtentsFromHandle(DiskLibHandle* handle, DiskLibExtentNames which,
                                           std::vector<std::string>* names) {
    names->clear();
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(GetOnlyLink(handle, "DiskLibEnumExtentsFromInfo", &extents));
    // The type of the main extent decides for the whole link. With FilesOnly, a link that isn't in
    // files gives success and an empty list, not an error.
    if (which == DiskLibExtentNames::All ||
        DiskLinkMainExtent(extents).objParams.type == OBJTYPE_FILE) {
        for (const DiskExtentInfo& extent : extents) {
            names->push_back(extent.fileName);
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_EnumExtents(const std::string& path, const KeySafeUserRing* ring,
                                 DiskLibExtentNames which, std::vector<std::string>* names) {
    names->clear();
    std::unique_ptr<DiskLibHandle> handle;
    // Opened read-only and without I/O, as just the names are wanted. The handle closes on return;
    // the names are copies and outlive it.
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO | OPEN_RDONLY, ring, &handle));
    return DiskLib_EnumExtentsFromHandle(handle.get(), which, names);
}

DiskLibError DiskLib_GetObjectId(DiskLibHandle* handle, std::string* id) {
    return GetOnlyExtent(handle, __func__, id);
}

// Renames in the descriptor first and in the object store second, and puts the old name back if
// the store fails. An error therefore normally means that the old name still holds.
DiskLibError DiskLib_SetObjectId(DiskLibHandle* handle, const std::string& id,
                                 DiskLibBackingObject backing) {
    std::string oldId;
    // Also checks the handle and the single extent, which Top() and NameExtent below depend on.
    DISKLIB_TRY(GetOnlyExtent(handle, __func__, &oldId));
    DiskLink* link = handle->Top();
    DISKLIB_TRY(NameExtent(link, id));
    const ObjLibError objectError =
        backing == DiskLibBackingObject::Leave
            ? OBJLIB_SUCCESS
            : ObjLib_SetObjectId({oldId, id, DiskLibPathDirectory(link->Path())});
    // A store that doesn't support IDs counts as success, and the descriptor keeps the new name.
    if (!ObjLib_Failed(objectError) || objectError == OBJLIB_UNSUPPORTED) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLib_MakeErrorFromObjLib(objectError);
    Log("DISKLIB-LIB_MISC   : %s: Failed to set ID for backing object '%s': %s (%d).\n", __func__,
        oldId.c_str(), DiskLib_Err2String(error), error);
    // A failure to undo is just logged. The caller gets the store's error, which is the cause.
    if (const DiskLibError undone = NameExtent(link, oldId); DiskLib_Failed(undone)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to revert descriptor object ID change after failure: "
            "%s (%d).\n",
            __func__, DiskLib_Err2String(undone), undone);
    }
    return error;
}

DiskLibError DiskLib_GetStorageBlockSizes(DiskLibHandle* handle, ObjLibBlockSizes* sizes) {
    *sizes = {};
    // A bad handle is reported as such, ahead of the answer that is the same for all good ones.
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    return DISKLIB_UNSUPPORTEDFEATURE;
}
