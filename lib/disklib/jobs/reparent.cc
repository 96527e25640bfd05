// The parent hints of descriptors.
#include "lib/disklib/jobs/reparent.h"

#include <unordered_set>

#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/log/log.h"

namespace {

// An empty result is used throughout as the sign that a link has no native parent.
std::string NativeHint(const DiskLink& link) { return link.DB().GetText(DDB_NATIVE_PARENT_HINT); }

// The link's own bytes and those of its native ancestors above `stopPath`, or of all of them.
DiskLibError DiskLibGetEstimateDeltaBytes(const DiskLink& link, const std::string& stopPath,
                                          const KeySafeUserRing* ring, uint64_t* bytes) {
    *bytes = link.DB().GetNumber(DDB_NATIVE_DELTA_BYTES);
    // Guards against a chain that loops. The starting link isn't entered, so if A's parent is B
    // and B's is A, the walk enters B, then A, and fails when it meets B again.
    std::unordered_set<std::string> visited;
    std::unique_ptr<DiskLibHandle> ancestor;
    for (const DiskLink* current = &link; !NativeHint(*current).empty();
         current = ancestor->Top()) {
        std::string path;
        DISKLIB_TRY(DiskLib_ResolveParentPath(current->Path(), NativeHint(*current), &path));
        // The stop disk's own bytes aren't counted. With 10 bytes in the link, 20 in its parent
        // and the stop disk above that, the result is 30.
        if (!stopPath.empty() && File_IsSameFile(path, stopPath)) {
            return DISKLIB_SUCCESS;
        }
        if (!visited.insert(path).second) {
            return DISKLIB_INVALIDDISK;
        }
        // Replaces the handle that `current` points into from the second round on, so `current`
        // mustn't be used again until the loop has set it anew.
        DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO | OPEN_RDONLY, ring, &ancestor));
        *bytes += ancestor->Top()->DB().GetNumber(DDB_NATIVE_DELTA_BYTES);
    }
    // The loop ran out of hints. With a stop path given, that means the stop disk isn't among the
    // ancestors; without one, the whole chain has been added up.
    if (!stopPath.empty()) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: Cannot find '%s' in disk chain\n", __func__,
            stopPath.c_str());
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

// A failed estimate leaves the old figure.
void AddEstimate(const DiskLink& link, const std::string& stopPath, const KeySafeUserRing* ring,
                 std::vector<DiskLinkDBChange>* changes) {
    uint64_t bytes;
    const DiskLibError error = DiskLibGetEstimateDeltaBytes(link, stopPath, ring, &bytes);
    // After a failure `bytes` may hold a partial sum or nothing at all, so it is used only on
    // success.
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: Failed to estimate delta bytes '%s': %s (%d)\n",
            "DiskLibGetEstimateDeltaBytes", link.Path().c_str(), DiskLib_Err2String(error), error);
    } else {
        changes->push_back({DDB_NATIVE_DELTA_BYTES, std::to_string(bytes)});
    }
    // Set in both cases, so a figure kept from before is marked as an estimate too.
    changes->push_back({DDB_NATIVE_DELTA_IS_ESTIMATE, "yes"});
}

// The choices of one reparenting, handed down unchanged from the public functions. The key ring is
// borrowed.
struct Reparenting {
    const KeySafeUserRing* ring;
    DiskLibDelta delta;
    DiskLibLinkedClone linkedClone;
};

// Changes the hint and the parent CID together, with the size estimate and clone marks where asked
// for. The parent is opened read-only and isn't changed.
DiskLibError ReparentNative(DiskLink* child, const std::string& parentPath, const std::string& hint,
                            const Reparenting& how) {
    std::unique_ptr<DiskLibHandle> parent;
    DISKLIB_TRY(DiskLibOpenInt(parentPath, OPEN_NOIO | OPEN_RDONLY, how.ring, &parent));
    std::vector<DiskLinkDBChange> changes = {{DDB_NATIVE_PARENT_HINT, hint}};
    if (how.delta == DiskLibDelta::Estimate) {
        // Has to run while the child still has its old hint, because the estimate follows the old
        // chain up to the new parent. If the new parent isn't in that chain, the old figure stays.
        AddEstimate(*child, parentPath, how.ring, &changes);
    }
    if (how.linkedClone == DiskLibLinkedClone::Mark) {
        std::vector<DiskExtentInfo> extents;
        DISKLIB_TRY(DiskLinkGetExtentInfos(*parent->Top(), &extents));
        changes.push_back({DDB_NATIVE_LINKED_CLONE_FLAG, "true"});
        // The URI is the file name of the parent's last extent.
        changes.push_back({DDB_OBJECT_PARENT_URI, extents.back().fileName});
    }
    // Deferred, so that these entries are written by the update that follows, along with the
    // parent's CID. Written separately, a crash between the two could leave the new hint beside
    // the old CID.
    DISKLIB_TRY(DiskLinkDBChangeMany(child, changes, DiskLibDBWrite::Deferred));
    return DiskLinkUpdate(child, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        contents.db.SetHex(DDB_NATIVE_PARENT_CID, DiskLinkGetCID(*parent->Top()));
    });
}

// Chooses between the two kinds of parent: a native one, recorded in the disk database, and an
// ordinary one, recorded in the descriptor's parent hint. The native hint is looked at first.
DiskLibError ReparentLink(DiskLink* child, const std::string& parentPath, const Reparenting& how) {
    std::string hint;
    DISKLIB_TRY(DiskLib_ParentHintForChild(child->Path(), parentPath, &hint));
    if (!NativeHint(*child).empty()) {
        // A native hint whose CID says there is no parent ends in the error below; the ordinary
        // hint isn't tried then.
        if (child->DB().GetHex(DDB_NATIVE_PARENT_CID) != DISKLIB_CID_NO_PARENT) {
            return ReparentNative(child, parentPath, hint, how);
        }
    } else if (!child->Contents().parentFileNameHint.empty() && !child->IsRoot()) {
        // The header of another program's image isn't written.
        if (child->descriptor.kind > DescriptorKind::LegacySparse) {
            return DISKLIB_NOTSUPPORTED;
        }
        // Only the hint changes. The parent isn't opened on this path, and its CID in the child
        // stays as it was.
        return DiskLinkUpdate(child, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
            contents.parentFileNameHint = hint;
        });
    }
    Log("DISKLIB-LIB_CHAINMODIFY   : Cannot reparent '%s' - no parent detected: %s (%d).\n",
        child->Path().c_str(), DiskLib_Err2String(DISKLIB_INVAL), DISKLIB_INVAL);
    return DISKLIB_INVAL;
}

// Runs `change` on the link and then on its digest, if it has one.
template <typename Change>
DiskLibError ChangeWithDigest(const std::string& path, const KeySafeUserRing* ring, Change change) {
    std::unique_ptr<DiskLibHandle> disk;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO, ring, &disk));
    DiskLibError error = change(disk->Top(), false);
    // The digest is changed only after the disk itself succeeded. If the digest then fails, its
    // error is returned but the disk's change isn't taken back.
    if (DiskLibHandle* digest = DiskLib_DigestGetDisk(disk.get());
        digest != nullptr && !DiskLib_Failed(error)) {
        error = change(digest->Top(), true);
    }
    return DiskLibCloseAfter(std::move(disk), error);
}

// Refuses an empty parent path before the child is opened. The child's digest gets the parent's
// digest as its parent, under the name derived from the parent's path.
DiskLibError DiskLibReparentInt(const std::string& childPath, const std::string& parentPath,
                                const Reparenting& how) {
    const DiskLibError error =
        parentPath.empty()
            ? DISKLIB_INVAL
            : ChangeWithDigest(childPath, how.ring, [&](DiskLink* link, bool isDigest) {
                  return ReparentLink(
                      link,
                      isDigest ? DiskLibExtentName(parentPath, DISKLIB_TAG_DIGEST) : parentPath,
                      how);
              });
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Failed to reparent '%s' : %s (%d).\n", childPath.c_str(),
            DiskLib_Err2String(error), error);
    }
    return error;
}

// `next` gets the parent's path.
DiskLibError ChangePrefixes(const std::string& path, const KeySafeUserRing* ring,
                            std::span<const FilePathPrefix> prefixes, std::string* next) {
    // Each hint is rewritten on its own. A hint that no prefix fits gives nullopt and keeps its
    // value, and if neither fits the descriptor isn't written.
    return ChangeWithDigest(path, ring, [&](DiskLink* link, bool isDigest) {
        const std::optional<std::string> hint =
            File_ReplacePathPrefix(link->Contents().parentFileNameHint, prefixes);
        const std::optional<std::string> native =
            File_ReplacePathPrefix(NativeHint(*link), prefixes);
        if (hint || native) {
            DISKLIB_TRY(
                DiskLinkUpdate(link, DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
                    contents.parentFileNameHint = hint.value_or(contents.parentFileNameHint);
                    if (native) {
                        contents.db.Set(DDB_NATIVE_PARENT_HINT, *native);
                    }
                }));
        }
        // Read after the update, so the path that is resolved is the parent's new one.
        const std::string& parent = link->Contents().parentFileNameHint;
        // The digest's run leaves `next` alone, so it holds the disk's parent. For a disk without
        // a parent hint it stays empty, which ends the walk in DiskLib_PathPrefixChange.
        return isDigest || parent.empty() ? DISKLIB_SUCCESS
                                          : DiskLib_ResolveParentPath(link->Path(), parent, next);
    });
}

}  // namespace

DiskLibError DiskLib_Reparent(const std::string& childPath, const std::string& parentPath,
                              const KeySafeUserRing* ring, DiskLibLinkedClone linkedClone) {
    return DiskLibReparentInt(childPath, parentPath, {ring, DiskLibDelta::Estimate, linkedClone});
}

// Leaves both the delta figure and its estimate mark as they are.
DiskLibError DiskLib_ReparentNoDelta(const std::string& childPath, const std::string& parentPath,
                                     const KeySafeUserRing* ring) {
    return DiskLibReparentInt(childPath, parentPath,
                              {ring, DiskLibDelta::Keep, DiskLibLinkedClone::No});
}

DiskLibError DiskLib_RemoveNativeParent(const std::string& path, const KeySafeUserRing* ring,
                                        DiskLibDelta delta) {
    return ChangeWithDigest(path, ring, [&](DiskLink* link, bool isDigest) {
        // A disk without a native parent is an error, but a digest without one is passed over,
        // since the disk's own change has already been made.
        if (NativeHint(*link).empty() || link->DB().GetHex(DDB_NATIVE_PARENT_CID) == 0) {
            if (!isDigest) {
                Log("DISKLIB-LIB_CHAINMODIFY   : %s: '%s' is not a native snapshot child disk\n",
                    "DiskLib_RemoveNativeParent", path.c_str());
            }
            return isDigest ? DISKLIB_SUCCESS : DISKLIB_INVAL;
        }
        // An entry with nullopt removes the key instead of setting it.
        std::vector<DiskLinkDBChange> changes = {{DDB_NATIVE_PARENT_CID, std::nullopt},
                                                 {DDB_NATIVE_PARENT_HINT, std::nullopt}};
        if (delta == DiskLibDelta::Estimate) {
            // The empty stop path adds up the link and all its native ancestors, whose data it no
            // longer shares by reference. It must come before the hint is removed, as the walk
            // starts from it.
            AddEstimate(*link, "", ring, &changes);
        }
        return DiskLinkDBChangeMany(link, changes, DiskLibDBWrite::Now);
    });
}

// Rewrites the hints of the disk and, with Follow, of each ancestor in turn, going by the hints
// already rewritten. A failure stops the walk; disks handled before it keep their new hints.
DiskLibError DiskLib_PathPrefixChange(const std::string& path, const KeySafeUserRing* ring,
                                      std::span<const FilePathPrefix> prefixes,
                                      DiskLibAncestors ancestors, std::string* failedPath) {
    std::unordered_set<std::string> visited;
    std::string current = path;
    do {
        std::string next;
        // Meeting a path for the second time means the chain loops, and would otherwise never end.
        const DiskLibError error = visited.insert(current).second
                                       ? ChangePrefixes(current, ring, prefixes, &next)
                                       : DISKLIB_INVALIDDISK;
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-LIB_CHAINMODIFY   : %s failed on file '%s': %s (%d).\n", __func__,
                current.c_str(), DiskLib_Err2String(error), error);
            // The caller may pass null when it doesn't need to know which disk failed.
            if (failedPath != nullptr) {
                *failedPath = current;
            }
            return error;
        }
        current = next;
    } while (ancestors == DiskLibAncestors::Follow && !current.empty());
    return DISKLIB_SUCCESS;
}
