// Opening a link, spreading requests over its extents, and changing its descriptor.
#include "lib/disklib/diskLink.h"

#include <algorithm>

#include "lib/disklib/diskPath.h"
#include "lib/disklib/plugin/pluginExtent.h"
#include "lib/disklib/tracking/changeTracker.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

// The test leaves contents without a recorded resume point exactly as they are, with no zero entry
// added. Used alone as the change for DiskLinkUpdate, and as one part of the larger change in
// DiskLinkUpdateContentID.
void ForgetResumePoint(DescriptorContents& contents) {
    if (contents.db.GetNumber(DDB_RESUME_CONSOLIDATE_SECTOR) != 0) {
        contents.db.SetNumber(DDB_RESUME_CONSOLIDATE_SECTOR, 0);
    }
}

// The descriptor tells of a change before any of its data is written.
DiskLibError AnnounceWrite(DiskLink* link, uint32_t routeFlags) {
    // Counted before the outcome is known, so even a write whose announcement fails makes
    // DiskLinkClose sync the extents.
    link->numWrites++;
    DiskLibError error = DISKLIB_SUCCESS;
    // One renewal is enough for an open link, but a failed one leaves the flag false and the next
    // write tries again. The renewal drops the resume point in the same descriptor write, so the
    // other branch is needed only when no renewal takes place.
    if ((routeFlags & ROUTE_RENEW_CID) && !link->contentIdRenewed) {
        error = DiskLinkUpdateContentID(link, 0);
        link->contentIdRenewed = !DiskLib_Failed(error);
    } else if (link->resumeSector != 0) {
        error = DiskLinkUpdate(link, DiskLibDBWrite::Now, ForgetResumePoint);
    }
    if (!DiskLib_Failed(error)) {
        link->resumeSector = 0;
    }
    return error;
}

DiskLibError Admit(DiskLink* link, const IOVector& request, uint32_t routeFlags) {
    if (link->openFlags & OPEN_NOIO) {
        return DISKLIB_NOIO;
    }
    if (!request.read && (link->openFlags & OPEN_RDONLY)) {
        return DISKLIB_RDONLY;
    }
    // Subtracting avoids the overflow that startSector + numSectors could have, and the first test
    // keeps the subtraction from going below zero. With a capacity of 100, a request for 20
    // sectors at 90 fails because 20 > 10. A start at the capacity itself is refused even for zero
    // sectors.
    if (request.startSector >= link->capacity ||
        request.numSectors > link->capacity - request.startSector) {
        return DISKLIB_OUTOFRANGE;
    }
    // Comes after all the checks, so a refused write changes neither the descriptor nor the write
    // count.
    return request.read ? DISKLIB_SUCCESS : AnnounceWrite(link, routeFlags);
}

// `piece` counts from the link's first sector, and lies inside the extent. False when it is
// refused, and then nothing is credited.
bool Issue(DiskExtent* extent, const DiskRoute& route, IOVector piece, DiskLibIOCounter* counter) {
    // An extent that is neither read-write nor read-only refuses reads as well, unless the route
    // or the global option lifts the check.
    const bool allowed = extent->access == ACCESS_RW ||
                         (extent->access == ACCESS_RDONLY && piece.read) ||
                         (route.flags & ROUTE_UNCHECKED) || diskLibMiscOptions.ignorePermissions;
    if (allowed) {
        // The extent counts from its own first sector: link sector 1200 becomes 200 in an extent
        // that starts at 1000. The piece is passed by value, so the caller's start sector stays as
        // it was.
        piece.startSector -= extent->startSector;
        DiskExtent_IssueIO(extent, route, piece, counter);
    }
    return allowed;
}

// The first sector after the extent, not its last one.
uint64_t EndOf(const DiskExtent& extent) { return extent.startSector + extent.numSectors; }

// What the made-up descriptor holds is changed there and offered to the plug-in as a whole; all
// else is the plug-in's own.
DiskLibError ChangePluginDB(DiskLink* link, const std::vector<DiskLinkDBChange>& changes) {
    DescriptorDB& db = link->descriptor.contents.db;
    DiskExtent* const extent = link->extents.front().get();
    DiskLibError error = DISKLIB_SUCCESS;
    bool changesOwn = false;
    for (const auto& [name, value] : changes) {
        // A removal touches only the made-up descriptor. It isn't passed to the plug-in and by
        // itself causes no geometry call.
        if (!value) {
            db.Remove(name);
        } else if (db.Get(name)) {
            db.Set(name, *value);
            changesOwn = true;
        } else {
            // The plug-in call is an argument, so it is made even when an earlier change has
            // failed; one bad entry doesn't stop the rest.
            error = DiskLib_FirstError(error, DiskLibPlugin_DBSet(extent, name, *value));
        }
    }
    return DiskLib_FirstError(
        error, changesOwn ? DiskLibPlugin_SetGeometry(extent, &db) : DISKLIB_SUCCESS);
}

// Whether it is the name that the tracking file of some disk in the same directory would have.
bool IsTrackingFileName(std::string_view name) {
    // Only the last extension is cut off: "disk-ctk.vmdk" gives "disk-ctk" and passes, "disk.vmdk"
    // doesn't. A name without a dot is tested whole, since rfind then returns npos and substr
    // keeps everything.
    return name.find('/') == name.npos && name.substr(0, name.rfind('.')).ends_with("-ctk");
}

}  // namespace

DiskLibError DiskLinkOpen(const std::string& path, uint32_t openFlags,
                          DescriptorOpenContext* context, std::unique_ptr<DiskLink>* result) {
    auto link = std::make_unique<DiskLink>();
    link->openFlags = openFlags;
    link->lock = context->lock;
    const bool isCharacterDevice = File_IsCharacterDevice(path);
    // A character device is turned down before DescriptorOpen sees it. The extent list is then
    // empty, and the loop below leaves the error alone.
    DiskLibError error = isCharacterDevice
                             ? DISKLIB_INVAL
                             : DescriptorOpen(path, openFlags, context, &link->descriptor,
                                              &link->extents, &link->dataKey);
    for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
        link->capacity += extent->numSectors;
        // An empty extent would make DiskLinkRWv split off a piece of no sectors on its way
        // across. This error replaces one that DescriptorOpen returned.
        if (extent->numSectors == 0) {
            error = DISKLIB_INVALIDDISK;
        }
    }
    const std::string logPath = DiskLibPathForLog(path);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LINK  : \"%s\" : failed to open (%s).  %s\n", logPath.c_str(),
            DiskLib_Err2String(error),
            isCharacterDevice ? " Target fileName is a character device." : "");
        // Nothing from a failed open is to be written back, and DiskLinkClose passes the
        // descriptor of a link not opened read-only to Descriptor_Write. The close still releases
        // the extents that were opened.
        link->descriptor.dirty = false;
        DiskLinkClose(std::move(link));
        return error;
    }
    // Kept in the link so that AnnounceWrite can tell from a plain number whether a write must
    // touch the descriptor.
    link->resumeSector = link->DB().GetNumber(DDB_RESUME_CONSOLIDATE_SECTOR);
    if (!(openFlags & OPEN_NOIO)) {
        Log("DISKLIB-LINK  : Opened '%s' (%#x): %s, %lu sectors / %s.\n", logPath.c_str(),
            openFlags, DiskLib_CreateTypeName(link->Contents().createType), link->capacity,
            StrUtil_FormatSize(link->capacity * DISKLIB_SECTOR_SIZE).c_str());
    }
    *result = std::move(link);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkClose(std::unique_ptr<DiskLink> link) {
    // Also tells of writes that the host accepted and then lost.
    DiskLibError result = link->numWrites != 0 ? DiskLinkSync(link.get()) : DISKLIB_SUCCESS;
    // The order matters: data is synced first, then the descriptor is written while the extents it
    // is given are still open, and only then are they closed. A failure in one step doesn't skip
    // the later ones.
    if (!(link->openFlags & OPEN_RDONLY)) {
        result = DiskLib_FirstError(result, Descriptor_Write(&link->descriptor, link->extents));
    }
    for (std::unique_ptr<DiskExtent>& extent : link->extents) {
        result = DiskLib_FirstError(DiskExtent_Close(std::move(extent)), result);
    }
    return result;
}

// The outcome is reported only through the counter. Each byte of the request has to be credited
// once, whether by an extent or by the failure paths here.
void DiskLinkRWv(DiskLink* link, DiskRoute route, const IOVector& request,
                 DiskLibIOCounter* counter) {
    const DiskLibError error = Admit(link, request, route.flags);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LINK  : %s failed : %s (%d).\n", __func__, DiskLib_Err2String(error), error);
        DiskLibIOCounter_Done(counter, request.numBytes, error);
        return;
    }
    route.link = link;
    // Finds the first extent that ends after the start sector, which needs the extents sorted and
    // end to end. With ends at 100 and 300, sector 100 belongs to the second extent, because an
    // end equal to the sector doesn't count. Admit has already ruled out a start past the last
    // extent.
    auto extent = std::ranges::upper_bound(
        link->extents, request.startSector, {},
        [](const std::unique_ptr<DiskExtent>& candidate) { return EndOf(*candidate); });

    // Splitting changes the list of entries, so only a request that needs it is copied.
    std::unique_ptr<IOVector> rest;
    const IOVector* last = &request;
    // Each round cuts off what fits in the current extent. With ends at 100 and 300, a request for
    // 30 sectors at 90 gives a piece of 10 for the first extent; the remaining 20 start at 100,
    // end at 120 and leave the loop for the second.
    for (; last->startSector + last->numSectors > EndOf(**extent); ++extent) {
        if (rest == nullptr) {
            rest = IOV_Duplicate(&request);
            last = rest.get();
        }
        const std::unique_ptr<IOVector> piece =
            IOV_Split(rest.get(), EndOf(**extent) - rest->startSector, DISKLIB_SECTOR_SIZE);
        if (!Issue(extent->get(), route, *piece, counter)) {
            // Pieces issued earlier are accounted for by their extents, so only the refused piece
            // and the untouched remainder are credited here.
            DiskLibIOCounter_Done(counter, piece->numBytes + rest->numBytes, DISKLIB_PERMISSIONS);
            return;
        }
    }
    if (!Issue(extent->get(), route, *last, counter)) {
        DiskLibIOCounter_Done(counter, last->numBytes, DISKLIB_PERMISSIONS);
    }
}

// Applies the change to the live contents and puts the old ones back if they can't be stored or
// written. Without DiskLibDBWrite::Now the descriptor is only marked dirty, and the change reaches
// the file with a later write, at the latest the one in DiskLinkClose.
DiskLibError DiskLinkUpdate(DiskLink* link, DiskLibDBWrite write,
                            const std::function<void(DescriptorContents&)>& change) {
    if (link->openFlags & OPEN_RDONLY) {
        return DISKLIB_RDONLY;
    }
    // DiskLinkDBChangeMany and DiskLinkUpdateContentID already hold this lock when they call here,
    // so the scope must allow nesting in one thread.
    const DiskChainLockScope scope(link->lock);
    DiskDescriptor& descriptor = link->descriptor;
    const DescriptorContents before = descriptor.contents;
    change(descriptor.contents);
    // Checked before the dirty mark is set, so contents that can't be stored never cause a write.
    DiskLibError error = Descriptor_CheckStorable(&descriptor);
    if (!DiskLib_Failed(error)) {
        // A failed write leaves it dirty: the file may have either state then.
        descriptor.dirty = true;
        if (write == DiskLibDBWrite::Now) {
            error = Descriptor_Write(&descriptor, link->extents);
        }
    }
    if (DiskLib_Failed(error)) {
        descriptor.contents = before;
    }
    return error;
}

DiskLibError DiskLinkDBChangeMany(DiskLink* link, const std::vector<DiskLinkDBChange>& changes,
                                  DiskLibDBWrite write) {
    if (link->openFlags & OPEN_RDONLY) {
        return DISKLIB_RDONLY;
    }
    const DiskChainLockScope scope(link->lock);
    // The write argument has no effect for a plug-in's link; its changes go to the plug-in at
    // once.
    if (link->descriptor.kind == DescriptorKind::Plugin) {
        return ChangePluginDB(link, changes);
    }
    bool differs = false;
    for (const auto& [name, value] : changes) {
        // All values are checked before anything is changed, so one unusable entry rejects the
        // whole list.
        if (value && !DescriptorIsStorableEntry(name, *value)) {
            return DISKLIB_INVAL;
        }
        // Both sides may be empty, so removing a name that isn't there counts as no difference.
        differs |= link->DB().Get(name) != value;
    }
    // A dirty descriptor goes on even without a difference, so that a call with
    // DiskLibDBWrite::Now writes out what an earlier call left pending.
    if (!differs && !link->descriptor.dirty) {
        return DISKLIB_SUCCESS;
    }
    return DiskLinkUpdate(link, write, [&](DescriptorContents& contents) {
        for (const auto& [name, value] : changes) {
            if (value) {
                contents.db.Set(name, *value);
            } else {
                contents.db.Remove(name);
            }
        }
    });
}

// A name found nowhere in an ordinary descriptor gives success with an empty value, so callers
// must test the value too. For a plug-in, the made-up descriptor's entry hides one of the same
// name in the plug-in.
DiskLibError DiskLinkDBGet(const DiskLink& link, const std::string& name,
                           std::optional<std::string>* value) {
    *value = link.DB().Get(name);
    return !*value && link.descriptor.kind == DescriptorKind::Plugin
               ? DiskLibPlugin_DBGet(link.extents.front().get(), name, value)
               : DISKLIB_SUCCESS;
}

std::vector<std::string> DiskLinkDBListNames(const DiskLink& link) {
    std::vector<std::string> names = link.DB().Names();
    if (link.descriptor.kind == DescriptorKind::Plugin) {
        std::ranges::move(DiskLibPlugin_DBListNames(link.extents.front().get()),
                          std::back_inserter(names));
    }
    return names;
}

uint32_t DiskLinkGetCID(const DiskLink& link) {
    const DiskChainLockScope scope(link.lock);
    return DiskLib_CreateTypeHas(link.Contents().createType, DISKLIB_HAS_NO_CONTENT_ID)
               ? 0
               : link.Contents().cid;
}

// A cid of 0 asks for a newly generated id. Both ids and the resume point change in a single
// update, so the descriptor isn't written with a new id beside an old resume point.
DiskLibError DiskLinkUpdateContentID(DiskLink* link, uint32_t cid) {
    const DiskChainLockScope scope(link->lock);
    const DiskLibError error =
        DiskLinkUpdate(link, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
            contents.cid = cid != 0 ? cid : DiskLibGenerateId(contents.cid);
            // Derived from the cid set just above, so the two lines can't be swapped.
            contents.db.Set(DDB_LONG_CONTENT_ID, DiskLibGenerateLongContentID(contents.cid));
            ForgetResumePoint(contents);
        });
    if (!DiskLib_Failed(error)) {
        link->resumeSector = 0;
    }
    return error;
}

// More than a test: when the parent matches the child's alternate id, the child's descriptor is
// changed. The cheap checks come first, so a pair that can't fit is turned down before that.
DiskLibError DiskLinkIsAttachPossible(const DiskLink& parent, DiskLink* child) {
    if (parent.capacity != child->capacity) {
        Log("DISKLIB-LINK  : %s: the capacity of each link is different (%lu != %lu).\n", __func__,
            parent.capacity, child->capacity);
        return DISKLIB_CAPACITY_MISMATCH;
    }
    if (!DiskLib_CreateTypeHas(parent.Contents().createType, DISKLIB_MAY_BE_PARENT)) {
        Log("DISKLIB-LINK  : %s: base disk type %d not allowed as parent.\n", __func__,
            parent.Contents().createType);
        return DISKLIB_PARENT_NOTALLOWED;
    }
    if (child->IsRoot()) {
        Log("DISKLIB-LINK  : %s: can't attach 2 root links.\n", __func__);
        return DISKLIB_ATTACH_ROOTLINK;
    }
    const uint32_t cid = DiskLinkGetCID(parent);
    const uint32_t recorded = child->Contents().parentCID;
    if (cid == recorded) {
        return DISKLIB_SUCCESS;
    }
    // The alternate id is a second accepted parent. If parentCID is 11, the alternate is 22 and
    // the parent has 22, then parentCID becomes 22 and the alternate entry is removed. The
    // presence test keeps a missing entry from being compared as a number.
    if (!child->DB().Get(DDB_ALTERNATE_PARENT_CID) ||
        child->DB().GetHex(DDB_ALTERNATE_PARENT_CID) != cid) {
        Log("DISKLIB-LINK  : %s: Content ID mismatch (parentCID %08x != %08x) %s %s.\n", __func__,
            recorded, cid, child->Path().c_str(), parent.Path().c_str());
        return DISKLIB_CID_MISMATCH;
    }
    const auto settle = [&](DescriptorContents& contents) {
        contents.parentCID = cid;
        contents.db.Remove(DDB_ALTERNATE_PARENT_CID);
    };
    if (child->openFlags & OPEN_RDONLY) {
        settle(child->descriptor.contents);  // the file keeps both ids for the next open
    } else if (const DiskLibError error = DiskLinkUpdate(child, DiskLibDBWrite::Now, settle);
               DiskLib_Failed(error)) {
        Log("DISKLIB-LINK  : %s: Failed to set child link info.\n", __func__);
        return error;
    }
    Log("DISKLIB-LINK  : %s: Content ID mismatch (parentCID %08X != %08x) butparentCID == "
        "alternateParentCID. parentCID has been set to%08x. Disk open should not fail.\n",
        __func__, recorded, cid, cid);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkSetChangeTrackPath(DiskLink* link, const std::string& path) {
    // Only the base name is stored, so the tracking file is looked up beside the descriptor
    // wherever the disk's directory is.
    const std::string name = DiskLibBaseName(path);
    if (name == link->Contents().changeTrackPath) {
        return DISKLIB_SUCCESS;
    }
    return DiskLinkUpdate(link, DiskLibDBWrite::Now,
                          [&](DescriptorContents& contents) { contents.changeTrackPath = name; });
}

std::string DiskLinkGetChangeTrackPath(const DiskLink& link) {
    const DiskChainLockScope scope(link.lock);
    const std::string& name = link.Contents().changeTrackPath;
    if (name.empty()) {
        return "";
    }
    // A stored name is used only if it has the expected form; for others, such as one with a
    // slash, the name is derived from the link's own path.
    return IsTrackingFileName(name) ? DiskLibPathBeside(link.Path(), name)
                                    : ChangeTracker_GetFileName(link.Path());
}

DiskLibError DiskLinkGetExtentInfos(const DiskLink& link, std::vector<DiskExtentInfo>* infos) {
    const DiskChainLockScope scope(link.lock);
    infos->clear();
    for (const std::unique_ptr<DiskExtent>& extent : link.extents) {
        DiskExtentInfo& info = infos->emplace_back();
        const DiskLibError error = DiskExtent_GetInfo(extent.get(), &info);
        if (DiskLib_Failed(error)) {
            return error;
        }
        info.capacity = extent->numSectors;
        info.access = extent->access;
        // An extent that reports no grain size takes the one from the descriptor's database.
        if (info.grainSize == 0) {
            info.grainSize = static_cast<uint32_t>(link.DB().GetNumber(DDB_GRAIN));
        }
    }
    const ObjLibType type = DiskLinkMainExtent(*infos).objParams.type;
    // Zero extents are left out of the comparison. If there are no others, DiskLinkMainExtent
    // returns the first entry and nothing can differ.
    if (std::ranges::any_of(*infos, [&](const DiskExtentInfo& info) {
            return info.kind != EXTENT_ZERO && info.objParams.type != type;
        })) {
        Log("DISKLIB-LINK  :Disk extents backed by different object types.\n");
        return DISKLIB_INVALIDDISK;
    }
    return DISKLIB_SUCCESS;
}

// The list must not be empty, since front() is the fallback. The reference points into the
// caller's vector and is valid only while that stays unchanged.
const DiskExtentInfo& DiskLinkMainExtent(const std::vector<DiskExtentInfo>& infos) {
    const auto found = std::ranges::find_if(
        infos, [](const DiskExtentInfo& info) { return info.kind != EXTENT_ZERO; });
    return found == infos.end() ? infos.front() : *found;
}

bool DiskLinkPoll(DiskLink* link) {
    bool progressed = false;
    for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
        // The |= operator doesn't short-circuit, so every extent is polled even after one has made
        // progress.
        progressed |= DiskExtent_Poll(extent.get());
    }
    return progressed;
}

DiskLibError DiskLinkSync(DiskLink* link) {
    DiskLibError result = DISKLIB_SUCCESS;
    if (link->IsWritable()) {
        for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
            // Every extent is synced even if an earlier one failed.
            result = DiskLib_FirstError(DiskExtent_Sync(extent.get()), result);
        }
    }
    return result;
}

DiskLibError DiskLinkSetIOMode(DiskLink* link, uint32_t mode) {
    if (link->openFlags & OPEN_NOIO) {
        return DISKLIB_SUCCESS;
    }
    for (const std::unique_ptr<DiskExtent>& extent : link->extents) {
        // Stops at the first failure; extents before it keep the new mode.
        const DiskLibError error = DiskExtent_SetIOMode(extent.get(), mode);
        if (DiskLib_Failed(error)) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}
