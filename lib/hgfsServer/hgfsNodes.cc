/*
 * Keeps the table of open handles and a bounded set of descriptors for them. Add enters a file
 * that is already open, Open hands out its descriptor or opens the file again from the stored
 * place, and Close and CloseAll take handles out. One lock guards the entries and both lists: a
 * handle is in cached_ just while its entry has a file, and in the used_ list of its session for
 * as long as it exists. Descriptors that leave the table are collected in a Closed vector, which
 * must be declared before the lock's scope so that it is destroyed after it.
 */
#include "lib/hgfsServer/hgfsNodes.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "lib/log/guestLog.h"
#include "lib/misc/err.h"

// Descriptors are closed after the lock is released, since closing can wait for a file server.

namespace {

// A descriptor that tells its node's closings how it has closed.
HgfsDescriptor MakeShared(Descriptor file, const std::shared_ptr<HgfsClosings>& closings) {
    // Counted before the descriptor can be shared, so that Close doesn't see 0 while one is still
    // open. The deleter runs on whichever thread drops the last reference.
    ++closings->open;
    return {new Descriptor(std::move(file)), [closings](Descriptor* own) {
                if (close(own->Take()) != 0) {
                    const int error = errno;
                    GUEST_WARNING("%s: the host has lost what a guest wrote to a file: %s\n",
                                  "HgfsCloseFile", Err_ErrnoToString(error));
                    // Stored before `open` goes down: a Close that wakes at 0 must find the error
                    // already there.
                    closings->error = error;
                }
                delete own;
                --closings->open;
                closings->open.notify_all();
            }};
}

// Neither deleted nor without any rights. Asks nobody but the kernel.
bool CanOpenAgain(int file, int access) {
    struct statx status;
    if (statx(file, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, STATX_NLINK | STATX_MODE, &status) !=
        0) {
        return true;
    }
    constexpr unsigned mayRead = S_IRUSR | S_IRGRP | S_IROTH;
    constexpr unsigned mayWrite = S_IWUSR | S_IWGRP | S_IWOTH;
    // Example: a file with mode 0444 passes for O_RDONLY, but not for O_RDWR, since no class may
    // write it. A right of any class is enough.
    return status.stx_nlink != 0 && (access == O_WRONLY || (status.stx_mode & mayRead) != 0) &&
           (access == O_RDONLY || (status.stx_mode & mayWrite) != 0);
}

bool AppendsFromNowOn(int file) {
    const int flags = fcntl(file, F_GETFL);
    return flags >= 0 && fcntl(file, F_SETFL, flags | O_APPEND) == 0;
}

}  // namespace

void HgfsNodes::Uncache(Entry* entry, Closed* closed) {
    if (entry->file != nullptr) {
        // The position is lost with the descriptor, so it is read first. A file that can't seek
        // gives -1, which becomes 0.
        const off_t position =
            entry->node.sequential ? lseek(entry->file->Get(), 0, SEEK_CUR) : off_t{0};
        entry->node.position = std::max<off_t>(position, 0);
        cached_.erase(entry->place);
        closed->push_back(std::move(entry->file));
        entry->file = nullptr;
    }
}

HgfsNodes::Entries::iterator HgfsNodes::Forget(Entries::iterator found, Closed* closed) {
    Uncache(&found->second, closed);
    const auto used = used_.find(found->second.node.session);
    used->second.erase(found->second.use);
    // No empty list may stay behind, since MakeRoomForHandle takes back() of the lists it finds.
    if (used->second.empty()) {
        used_.erase(used);
    }
    return entries_.erase(found);
}

// Goes from the least recently used handle forward and closes the first one without a position
// that can be opened again, even if a request still holds its descriptor. Failing that, it takes
// the oldest sequential one, then the oldest that can't be opened again. False means that no
// descriptor could be given up.
bool HgfsNodes::MakeRoom(Closed* closed) {
    if (cached_.size() < maxCached_) {
        return true;
    }
    // Files whose position counts go late: another thread mustn't move it meanwhile.
    Entry* sequential = nullptr;
    Entry* last = nullptr;
    for (auto handle = cached_.rbegin(); handle != cached_.rend(); ++handle) {
        Entry& entry = entries_.at(*handle);
        // A count of 1 is the entry's own reference. It can't grow meanwhile, since Open copies
        // the pointer under the same lock.
        if (entry.node.sequential && entry.file.use_count() != 1) {
            continue;
        }
        if (!CanOpenAgain(entry.file->Get(), entry.node.access)) {
            last = last == nullptr ? &entry : last;
        } else if (entry.node.sequential) {
            sequential = sequential == nullptr ? &entry : sequential;
        } else {
            Uncache(&entry, closed);
            return true;
        }
    }
    Entry* const closes = sequential != nullptr ? sequential : last;
    if (closes != nullptr) {
        Uncache(closes, closed);
    }
    return closes != nullptr;
}

// A session at its own limit loses its oldest handle. Otherwise the limit of all counts: with
// 60,000, 50,000 and 21,072 handles, the sum is 131,072, and the session with 60,000 loses one,
// whoever is adding.
void HgfsNodes::MakeRoomForHandle(const HgfsSession* session, Closed* closed) {
    const auto own = used_.find(session);
    if (own != used_.end() && own->second.size() >= HGFS_MAX_NODES) {
        Forget(entries_.find(own->second.back()), closed);
    } else if (entries_.size() >= HGFS_MAX_ALL_NODES) {
        const auto most = std::ranges::max_element(
            used_, {}, [](const auto& session) { return session.second.size(); });
        Forget(entries_.find(most->second.back()), closed);
    }
}

std::optional<uint32_t> HgfsNodes::Add(HgfsNode node, Descriptor opened) {
    HgfsDescriptor file = MakeShared(std::move(opened), node.closings);
    Closed closed;
    const ExclLockScope scope(lock_.get());
    MakeRoomForHandle(node.session, &closed);
    if (!MakeRoom(&closed)) {
        return std::nullopt;
    }
    uint32_t handle = (*handles_)++;
    // The counter starts again at 0 after 2^32 handles, and old ones can still be in use.
    while (entries_.contains(handle)) {
        handle = (*handles_)++;
    }
    node.place.dir = nullptr;
    cached_.push_front(handle);
    std::list<uint32_t>& used = used_[node.session];
    used.push_front(handle);
    entries_[handle] = {std::move(node), std::move(file), cached_.begin(), used.begin()};
    return handle;
}

// Works in two steps, since opening a file can take long: under the lock it looks for a cached
// descriptor, without it the file is opened, and under it again the result is entered. Between
// them the handle may have been closed, so it is looked up anew.
int HgfsNodes::Open(const HgfsSession* session, uint32_t handle, HgfsAppend append,
                    HgfsDescriptor* file, HgfsNode* node) {
    Closed closed;
    {
        const ExclLockScope scope(lock_.get());
        const auto found = entries_.find(handle);
        if (found == entries_.end() || found->second.node.session != session) {
            return EBADF;
        }
        Entry& entry = found->second;
        std::list<uint32_t>& used = used_.at(session);
        used.splice(used.begin(), used, entry.use);
        const bool turns = append == HgfsAppend::Yes && !entry.node.append;
        entry.node.append |= turns;
        // Once a handle appends, it stays so. If O_APPEND can't be set on the open descriptor, the
        // file is closed and opened again with it.
        if (entry.file != nullptr && (!turns || AppendsFromNowOn(entry.file->Get()))) {
            cached_.splice(cached_.begin(), cached_, entry.place);
            *file = entry.file;
            *node = entry.node;
            return 0;
        }
        Uncache(&entry, &closed);
        *node = entry.node;
    }
    closed.clear();
    HgfsPlace place = node->place;
    if (const HgfsNameResult result = HgfsName_OpenParent(&place);
        result != HgfsNameResult::Complete) {
        return HgfsErrorOfName(result);
    }
    Descriptor descriptor = HgfsName_OpenFile(place, node->access | (node->append ? O_APPEND : 0));
    if (!descriptor) {
        return errno;
    }
    struct stat status;
    if (fstat(descriptor.Get(), &status) != 0) {
        return errno;
    }
    if (status.st_dev != node->device || status.st_ino != node->inode) {
        return ENOENT;
    }
    if (node->position != 0) {
        lseek(descriptor.Get(), node->position, SEEK_SET);
    }
    const HgfsDescriptor opened = MakeShared(std::move(descriptor), node->closings);
    const ExclLockScope scope(lock_.get());
    const auto found = entries_.find(handle);
    if (found == entries_.end()) {
        return EBADF;
    }
    Uncache(&found->second, &closed);  // another thread may have opened it meanwhile
    if (!MakeRoom(&closed)) {
        return EMFILE;
    }
    cached_.push_front(handle);
    found->second.file = opened;
    found->second.place = cached_.begin();
    *file = opened;
    return 0;
}

std::optional<HgfsNode> HgfsNodes::Find(const HgfsSession* session, uint32_t handle) const {
    const ExclLockScope scope(lock_.get());
    const auto found = entries_.find(handle);
    return found == entries_.end() || found->second.node.session != session
               ? std::nullopt
               : std::optional(found->second.node);
}

int HgfsNodes::Close(const HgfsSession* session, uint32_t handle) {
    Closed closed;
    std::shared_ptr<HgfsClosings> closings;
    int access;
    {
        const ExclLockScope scope(lock_.get());
        const auto found = entries_.find(handle);
        if (found == entries_.end() || found->second.node.session != session) {
            return EBADF;
        }
        closings = found->second.node.closings;
        access = found->second.node.access;
        Forget(found, &closed);
    }
    closed.clear();
    if (access == O_RDONLY) {
        return 0;  // a read that a file server never answers may go on
    }
    // wait() returns when the count differs from `open`, which needn't be 0: from 2 it may go to 1
    // first, so the loop waits again.
    for (int open = closings->open; open != 0; open = closings->open) {
        closings->open.wait(open);
    }
    return closings->error;
}

std::vector<HgfsDescriptor> HgfsNodes::CloseAll(
    const std::function<bool(HgfsNode& node)>& isClosed) {
    Closed closed;
    const ExclLockScope scope(lock_.get());
    for (auto entry = entries_.begin(); entry != entries_.end();) {
        if (isClosed(entry->second.node)) {
            entry = Forget(entry, &closed);
        } else {
            ++entry;
        }
    }
    return closed;
}

void HgfsNodes::Move(const HgfsPlace& from, const HgfsPlace& to) {
    const ExclLockScope scope(lock_.get());
    for (auto& [handle, entry] : entries_) {
        HgfsPlace& place = entry.node.place;
        // The added slashes compare whole components: `a/b` covers `a/b` and `a/b/c`, but not
        // `a/bc`. Renamed to `x`, `a/b/c` becomes `x` plus `/c`.
        const bool isBelow = (place.path + "/").starts_with(from.path + "/");
        if (isBelow && place.share.path == from.share.path) {
            place.path = to.path + place.path.substr(from.path.size());
            place.share = to.share;
            place.root = to.root;
        }
    }
}
