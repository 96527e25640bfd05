// From the name that a guest gives to a file of the host.
//
// The server never uses a path that it has checked before: the guest, or another one with the same
// folder, could put a link into it meanwhile. It holds a descriptor of each share, opens the
// directory of the file from there without following links, and names the file itself relative to
// that directory. A link to a directory inside the share is first replaced by the path it leads to.
// Only shares that follow links by their settings are free of this.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/lock/userLock.h"
#include "lib/misc/descriptor.h"

using HgfsDescriptor = std::shared_ptr<Descriptor>;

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
    HgfsDescriptor root;  // the share's directory
    std::string path;     // from there, without links in it; empty for the share itself
    HgfsDescriptor dir;   // the directory of the last component; see HgfsName_OpenParent
    std::string leaf;     // the last component, "." for the share itself

    bool IsShare() const { return path.empty(); }
    bool Follows() const { return (share.options & HGFS_SHARE_FOLLOW_SYMLINKS) != 0; }
    bool MayChange() const { return share.mayRead && share.mayWrite; }
};

// The directories of the shares in use.
class HgfsRoots {
  public:
    // 0 or an errno value.
    [[nodiscard]] int Open(const std::string& path, HgfsDescriptor* root);
    void KeepOnly(const std::vector<std::string>& paths);

  private:
    std::unique_ptr<MXUserExclLock> lock_{MXUser_CreateExclLock("sharedFoldersLock", 0xf0004030)};
    std::map<std::string, HgfsDescriptor> roots_;  // under lock_
};

// Fills `place` for a name with its case type. `place->share` is set as soon as the share is known,
// also when the rest fails. The last component needn't exist.
[[nodiscard]] HgfsNameResult HgfsServerGetLocalNameInfo(HgfsServerState* server,
                                                        const HgfsFileName& file, HgfsPlace* place);
// Sets `dir` and `leaf` from share, root and path.
[[nodiscard]] HgfsNameResult HgfsName_OpenParent(HgfsPlace* place);
// openat for the file of a place, whose last component is followed only where the share says so. On
// failure the descriptor is empty and errno set.
Descriptor HgfsName_OpenFile(const HgfsPlace& place, int flags, unsigned mode = 0);
// 0 when there is a file, a link included; else an errno value.
int HgfsName_Exists(const HgfsPlace& place);
// Calls `take` for each name in an open directory, in the host's order, until it returns false. 0
// or an errno value.
[[nodiscard]] int HgfsName_ReadDirectory(int directory,
                                         const std::function<bool(const char* name)>& take);
