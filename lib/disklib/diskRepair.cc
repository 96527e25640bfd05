// Checking and repairing the metadata of links.
#include "lib/disklib/diskRepair.h"

#include <unordered_set>

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/log/log.h"

// Finds damage in the extents of a disk's top link, mends it, and opens disks that need this on
// the way. A check keeps one finding for each extent; a repair opens the disk anew and applies the
// findings by position. OpenRepairing drives both: it repairs and retries on NEEDSREPAIR, and on
// OPENPARENT it treats the parent in the same way before it tries the child again. Ancestors are
// reached only by that recursion, because a check or repair deals with the top link alone.
struct DiskLibCheckDetails {
    std::vector<std::unique_ptr<DiskExtentProblems>> extents;  // null for those that are sound
};

namespace {

// For checks and repairs alike. DiskLib_Check adds OPEN_RDONLY; DiskLib_Repair doesn't, as it has
// to write.
constexpr uint32_t kCheckFlags = OPEN_NOIO | OPEN_LOCK | OPEN_HOSTED_IO;

// The result is stored only after the last extent, so a failure on the way leaves it as it was.
DiskLibError DiskLinkCheck(const DiskLink& link, DiskLibCheckResult* result) {
    DiskCheckSummary summary;
    auto details = std::make_shared<DiskLibCheckDetails>();
    for (const std::unique_ptr<DiskExtent>& extent : link.extents) {
        // The new slot is added for sound extents too, where it stays null. That keeps the index
        // of each finding equal to that of its extent.
        DISKLIB_TRY(DiskExtent_Check(extent.get(), DiskCheckDepth::Full, &summary,
                                     &details->extents.emplace_back()));
    }
    *result = {summary.needsRepair, summary.unrepairable, summary.mayLoseData, summary.lostSectors,
               std::move(details)};
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkRepair(const DiskLink& link, const DiskLibCheckDetails& details) {
    // With another number of extents the findings can't be matched by index, so this refuses
    // before anything is changed.
    if (details.extents.size() != link.extents.size()) {
        return DISKLIB_INVAL;
    }
    for (size_t i = 0; i < link.extents.size(); i++) {
        if (details.extents[i] != nullptr) {
            // Stops at the first failure; the extents before it stay repaired.
            DISKLIB_TRY(DiskExtent_Repair(link.extents[i].get(), *details.extents[i]));
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError CheckAndRepair(const std::string& path, uint32_t flags, const KeySafeUserRing* ring) {
    DiskLibCheckResult result;
    const DiskLibError error = DiskLib_Check(path, ring, &result);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Cannot check disk '%s' : %s.\n", path.c_str(),
            DiskLib_Err2String(error));
        return error;
    }
    // Tested before the flag below, so OPEN_FORCE_REPAIR can't push a repair through here.
    if (result.unrepairable) {
        Log("DISKLIB-LIB   : The disk %s has one or more internal errors that cannot be fixed. "
            "Restore from a backup copy of this disk. This is bug 1683.\n",
            path.c_str());
        return DISKLIB_NEEDSREPAIR;
    }
    if (result.mayLoseData || result.lostSectors != 0) {
        if (!(flags & OPEN_FORCE_REPAIR)) {
            Log("DISKLIB-LIB   : Disk \"%s\" needs repair. Either restore from the backup copy of "
                "the disk or pass OPEN_FORCE_REAPIR flag which might cause data loss.\n",
                path.c_str());
            return DISKLIB_NEEDSREPAIR;
        }
        Log("DISKLIB-LIB   : Attempting to repair the disk \"%s\"\n", path.c_str());
    }
    // Damage that costs no data gets here without the force flag. When nothing needs repair this
    // returns success without opening the disk.
    return DiskLib_Repair(path, ring, result);
}

DiskLibError FindParent(const std::string& path, const KeySafeUserRing* ring, std::string* parent) {
    std::unique_ptr<DiskLibHandle> child;
    // The full open has just failed because of the parent. Only the top descriptor is wanted now,
    // for its path and its parent hint. The handle closes on return, before the parent is opened.
    DiskLibError error = DiskLibOpenInt(path, OPEN_NOIO | OPEN_RDONLY, ring, &child);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Cannot open child disk '%s' : %s.\n", path.c_str(),
            DiskLib_Err2String(error));
        return error;
    }
    error = DiskLib_ResolveParentPath(child->Top()->Path(),
                                      child->Top()->Contents().parentFileNameHint, parent);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Failed to get parent full path for '%s' : '%s'.\n", path.c_str(),
            DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError OpenRepairing(const std::string& path, uint32_t flags, const KeySafeUserRing* ring,
                           std::unordered_set<std::string>* visited,
                           std::unique_ptr<DiskLibHandle>* handle) {
    // Ends a chain that leads back to itself. When /d/a names /d/b as its parent and /d/b names
    // /d/a, the third call finds /d/a in the set and fails instead of recursing for ever.
    if (!visited->insert(path).second) {
        return DISKLIB_INVALIDDISK;
    }
    DiskLibError error = DiskLibOpenInt(path, flags, ring, handle);
    if (error == DISKLIB_NEEDSREPAIR) {
        DISKLIB_TRY(CheckAndRepair(path, flags, ring));
        // One more try only: a second NEEDSREPAIR goes back to the caller. An OPENPARENT is still
        // handled below, so a link can be repaired first and its parent after it.
        error = DiskLibOpenInt(path, flags, ring, handle);
    }
    if (error != DISKLIB_OPENPARENT) {
        return error;
    }
    std::string parentPath;
    DISKLIB_TRY(FindParent(path, ring, &parentPath));
    std::unique_ptr<DiskLibHandle> parent;
    // A parent is opened read-only whatever the caller wants of the child. This doesn't hinder its
    // repair, which opens the file by itself with kCheckFlags. OPEN_FORCE_REPAIR is passed down
    // with the other flags.
    error = OpenRepairing(parentPath, (flags | OPEN_RDONLY) & ~OPEN_FIRST_PARENT_RW, ring, visited,
                          &parent);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Cannot open parent disk '%s' : %s.\n",
            DiskLibPathForLog(parentPath).c_str(), DiskLib_Err2String(error));
        return error;
    }
    // The parent was opened only to have it and its ancestors repaired. The handle is dropped
    // first, since the child's open brings up the chain by itself.
    parent.reset();
    return DiskLibOpenInt(path, flags, ring, handle);
}

}  // namespace

DiskLibError DiskLibOpenWithRepair(const std::string& path, uint32_t flags,
                                   const KeySafeUserRing* ring,
                                   std::unique_ptr<DiskLibHandle>* handle) {
    std::unordered_set<std::string> visited;
    return OpenRepairing(path, flags, ring, &visited, handle);
}

DiskLibError DiskLib_Check(const std::string& path, const KeySafeUserRing* ring,
                           DiskLibCheckResult* result) {
    *result = {};
    std::unique_ptr<DiskLibHandle> handle;
    DISKLIB_TRY(DiskLibOpenInt(path, kCheckFlags | OPEN_RDONLY, ring, &handle));
    return DiskLinkCheck(*handle->Top(), result);
}

DiskLibError DiskLib_Repair(const std::string& path, const KeySafeUserRing* ring,
                            const DiskLibCheckResult& result) {
    if (result.unrepairable) {
        Log("DISKLIB-LIB   : Can't repair unrepairable disk\n");
        return DISKLIB_INVAL;
    }
    if (!result.needsRepair || result.details == nullptr) {
        return DISKLIB_SUCCESS;
    }
    std::unique_ptr<DiskLibHandle> handle;
    DISKLIB_TRY(DiskLibOpenInt(path, kCheckFlags, ring, &handle));
    // The findings come from an earlier open that is closed by now, so they must describe the disk
    // as it still is; just the number of extents is compared.
    const DiskLibError error = DiskLinkRepair(*handle->Top(), *result.details);
    return DiskLibCloseAfter(std::move(handle), error);
}
