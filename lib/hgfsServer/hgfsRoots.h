// The directories of the shares, and where a guest may put links.
//
// A guest can make links in a share that doesn't follow them, and they harm nobody there. Shares
// can lie in one another, though, and links of the host lead from one to another. So the server
// keeps to three rules, whatever names a file is reached by:
//
//  - A guest makes links only in a "free" directory: one in a writable share that doesn't follow
//    links, and in none that does. Nothing moves between free directories and others.
//  - Where a share follows links, those in free directories aren't followed.
//  - What leads to a share, directories and links, isn't moved or replaced by a guest. Nor is what
//    the host has mounted in a second place (hgfsMounts.h).
//
// So a directory is free or not whatever the guest does meanwhile, and a check that was right when
// a request began is right when it ends.
//
// A share can also be another machine's, whose guest would follow this one's links. So a directory
// in which any guest has put a link gets a mark, an extended attribute, and no machine follows
// links there. Where the host's file system has no such attributes, machines that share a directory
// mustn't follow links.
//
// The host's own links lead where the host wants them to. One that leads upwards would lead
// elsewhere from another directory, so a guest can't move it there.
//
// Links that a guest has made before a folder around them was shared as one that follows are taken
// for the host's.
#pragma once

#include <sys/types.h>

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lib/file/openBelow.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/lock/userLock.h"

using HgfsDescriptor = std::shared_ptr<Descriptor>;

struct HgfsFileId {
    dev_t device = 0;
    ino_t inode = 0;
    bool operator==(const HgfsFileId&) const = default;
};

class HgfsRoots {
  public:
    // Both outlive it.
    HgfsRoots(const HgfsShareSource* shares, const HgfsServerConfig* config)
        : shares_(shares), config_(config) {}

    // 0 or an errno value.
    [[nodiscard]] int Open(const std::string& path, HgfsDescriptor* root);
    void KeepOnly(const std::vector<std::string>& paths);

    // Whether the guest may make a link or delete a file: 0 or an errno value. Directories are
    // open, so that they stay the same. The other shares are looked up for it, but not on
    // another file server, which can have stopped to answer; only the first time where a link leads
    // to it.
    [[nodiscard]] int CheckNewLink(int directory, const std::string& name) const;
    // Before the guest's link is there.
    static void MarkForLink(int directory);
    [[nodiscard]] int CheckDelete(int directory, const std::string& name) const;
    // Renames if the guest may. EXDEV where it can copy instead, EACCES where that would delete
    // what the host's links lead to.
    [[nodiscard]] int Move(int fromDirectory, const std::string& from, int toDirectory,
                           const std::string& to, bool replaces) const;

    // File_WalkPath for a share that follows links: EACCES at one that the guest can have made.
    [[nodiscard]] int Follow(int directory, std::string_view path, FileWalkEnd* end) const;

  private:
    struct Lookup {
        HgfsFileId directory;
        std::string name;
        HgfsFileId found;  // nothing when it's missing
    };
    struct Root {
        bool LeadsBy(HgfsFileId parent, const std::string& name, HgfsFileId file) const;

        HgfsDescriptor directory;  // null: there is none
        HgfsFileId id;
        bool isRemote = false;
        std::vector<Lookup> way;  // from the root of the host, links included
    };
    struct Folder {
        HgfsShare share;
        std::shared_ptr<const Root> root;
    };

    static int Load(const std::string& path, Root* root);
    std::shared_ptr<const Root> Find(const std::string& path) const;
    // For a request in `directory`.
    std::vector<Folder> GetFolders(int directory) const;
    static int CheckWay(const std::vector<Folder>& folders, int directory, const std::string& name);
    static int CheckSources(int directory, const std::string& name);
    static bool DoesAnyFollow(const std::vector<Folder>& folders);
    static int FindFree(const std::vector<Folder>& folders, int directory, bool* isFree);

    const HgfsShareSource* const shares_;
    const HgfsServerConfig* const config_;
    std::unique_ptr<MXUserExclLock> lock_{MXUser_CreateExclLock("sharedFoldersLock", 0xf0004030)};
    std::map<std::string, std::shared_ptr<const Root>> roots_;  // under lock_, by path
    // Held while something is moved between directories that aren't free: another request mustn't
    // put a link into its place. That can wait for a file server, on which others wait, then.
    std::unique_ptr<MXUserExclLock> moveLock_{MXUser_CreateExclLock("HgfsMoveLock", 0xf0004020)};
};
