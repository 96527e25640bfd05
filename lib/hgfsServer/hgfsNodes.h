// The files that guests have open, of all sessions.
//
// A handle lives until it is closed, its descriptor only while it is among the most recently used:
// the others are closed and opened again on demand, when the same file is still at the place. So a
// guest can't use up the descriptors of the process. Those that couldn't be opened again, since
// their file has no name or no rights any more, are closed last.
//
// File servers, quotas and other file systems tell only when a descriptor closes that they couldn't
// keep what was written. The guest hears of it at its next write or when it closes the handle.
//
// A program in the guest can open files and end without a word. Where there are too many handles,
// the one goes that hasn't been used for longest, of the session that has the most: such a program
// keeps nobody else from his files.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <unordered_map>

#include "lib/hgfsServer/hgfsName.h"

inline constexpr size_t HGFS_MAX_NODES = 65'536;       // of a session
inline constexpr size_t HGFS_MAX_ALL_NODES = 131'072;  // of all sessions

// What has become of a node's descriptors, which several requests can be using.
struct HgfsClosings {
    std::atomic<int> open = 0;
    std::atomic<int> error = 0;  // of a close that the guest hasn't heard of
};

struct HgfsNode {
    const HgfsSession* session = nullptr;
    HgfsPlace place;  // without its parent's descriptor
    dev_t device = 0;
    ino_t inode = 0;
    int access = 0;  // O_RDONLY, O_WRONLY or O_RDWR
    bool append = false;
    bool sequential = false;  // its position counts
    off_t position = 0;       // while the descriptor of a sequential one is closed
    std::shared_ptr<HgfsClosings> closings = std::make_shared<HgfsClosings>();
};

enum class HgfsAppend { AsOpened, Yes };

class HgfsNodes {
  public:
    HgfsNodes(std::atomic<uint32_t>* handles, size_t maxCached)
        : handles_(handles), maxCached_(maxCached) {}

    // Nothing when all descriptors are being used at this moment.
    std::optional<uint32_t> Add(HgfsNode node, Descriptor file);
    // 0 or an errno value: EBADF for an unknown handle, ENOENT when another file is at its place.
    [[nodiscard]] int Open(const HgfsSession* session, uint32_t handle, HgfsAppend append,
                           HgfsDescriptor* file, HgfsNode* node);
    std::optional<HgfsNode> Find(const HgfsSession* session, uint32_t handle) const;
    // Waits until no request uses a file any more that could be written. 0, or the errno value of a
    // write that was lost.
    [[nodiscard]] int Close(const HgfsSession* session, uint32_t handle);
    // The function may change those that stay. The descriptors close with the result.
    std::vector<HgfsDescriptor> CloseAll(const std::function<bool(HgfsNode& node)>& isClosed);
    // After a file or directory was renamed: the files at and below its old place are at the new.
    void Move(const HgfsPlace& from, const HgfsPlace& to);

  private:
    struct Entry {
        HgfsNode node;
        HgfsDescriptor file;                  // null while closed
        std::list<uint32_t>::iterator place;  // in cached_ while open
        std::list<uint32_t>::iterator use;    // in used_
    };
    using Entries = std::unordered_map<uint32_t, Entry>;
    using Closed = std::vector<HgfsDescriptor>;

    bool MakeRoom(Closed* closed);
    void MakeRoomForHandle(const HgfsSession* session, Closed* closed);
    void Uncache(Entry* entry, Closed* closed);
    Entries::iterator Forget(Entries::iterator found, Closed* closed);

    std::unique_ptr<MXUserExclLock> lock_{MXUser_CreateExclLock("HgfsNodeArrayLock", 0xf0004070)};
    std::atomic<uint32_t>* handles_;
    size_t maxCached_;
    Entries entries_;  // under lock_
    // Under lock_, the most recently used first:
    std::list<uint32_t> cached_;                                        // open ones
    std::unordered_map<const HgfsSession*, std::list<uint32_t>> used_;  // all
};
