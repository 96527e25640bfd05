// From the name that a guest gives to a file of the host.
//
// The server never uses a path that it has checked before: the guest, or another one with the same
// folder, could put a link into it meanwhile. It holds a descriptor of each share, opens the
// directory of the file from there without following links, and names the file itself relative to
// that directory. A link to a directory inside the share is first replaced by the path it leads to.
// In shares that follow links by their settings, only those that the guest can't have made are
// followed: hgfsRoots.h.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <string>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsRoots.h"
#include "lib/hgfsServer/hgfsServer.h"

enum class HgfsNameResult {
    Complete,
    Invalid,
    ShareList,  // the empty name, in which the shares are
    Missing,
    AccessDenied,
    TooLong,
    NotDirectory,
};
int HgfsErrorOfName(HgfsNameResult result);

struct HgfsPlace {
    HgfsShare share;
    const HgfsRoots* roots = nullptr;
    HgfsDescriptor root;  // the share's directory
    std::string path;     // from there, without links in it; empty for the share itself
    HgfsDescriptor dir;   // the directory of the last component; see HgfsName_OpenParent
    std::string leaf;     // the last component, "." for the share itself

    bool IsShare() const { return path.empty(); }
    bool Follows() const { return (share.options & HGFS_SHARE_FOLLOW_SYMLINKS) != 0; }
    bool MayChange() const { return share.mayRead && share.mayWrite; }
};

// Fills `place` for a name with its case type. `place->share` is set as soon as the share is known,
// also when the rest fails. The last component needn't exist.
[[nodiscard]] HgfsNameResult HgfsServerGetLocalNameInfo(HgfsServerState* server,
                                                        const HgfsFileName& file, HgfsPlace* place);
// Sets `dir` and `leaf` from share, root and path.
[[nodiscard]] HgfsNameResult HgfsName_OpenParent(HgfsPlace* place);
// Where the file of a place is, so that no call needs to follow a link for it: at the place itself,
// unless that is a link and the share follows them. 0 or an errno value.
struct HgfsFile {
    HgfsDescriptor dir;
    std::string leaf;
};
[[nodiscard]] int HgfsName_FindFile(const HgfsPlace& place, HgfsFile* file);
// openat and fstatat for that file. On failure the descriptor is empty and errno set.
Descriptor HgfsName_OpenFile(const HgfsPlace& place, int flags, unsigned mode = 0);
[[nodiscard]] int HgfsName_GetStatus(const HgfsFile& file, struct stat* status);
// 0 when there is a file, a link included; else an errno value.
int HgfsName_Exists(const HgfsPlace& place);
// Calls `take` for each name in an open directory, in the host's order, until it returns false. 0
// or an errno value.
[[nodiscard]] int HgfsName_ReadDirectory(int directory,
                                         const std::function<bool(const char* name)>& take);
