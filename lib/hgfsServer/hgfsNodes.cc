#include "lib/hgfsServer/hgfsNodes.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>

// Descriptors are closed after the lock is released, since closing can wait for a file server.

void HgfsNodes::Uncache(Entry* entry, Closed* closed) {
    if (entry->file != nullptr) {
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
    if (used->second.empty()) {
        used_.erase(used);
    }
    return entries_.erase(found);
}

// Files whose position counts go last: another thread mustn't move it meanwhile.
bool HgfsNodes::MakeRoom(Closed* closed) {
    if (cached_.size() < maxCached_) {
        return true;
    }
    for (const bool sequential : {false, true}) {
        for (auto handle = cached_.rbegin(); handle != cached_.rend(); ++handle) {
            Entry& entry = entries_.at(*handle);
            if (entry.node.sequential == sequential &&
                (!sequential || entry.file.use_count() == 1)) {
                Uncache(&entry, closed);
                return true;
            }
        }
    }
    return false;
}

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

std::optional<uint32_t> HgfsNodes::Add(HgfsNode node, HgfsDescriptor file) {
    Closed closed;
    const ExclLockScope scope(lock_.get());
    MakeRoomForHandle(node.session, &closed);
    if (!MakeRoom(&closed)) {
        return std::nullopt;
    }
    uint32_t handle = (*handles_)++;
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
        if (entry.file != nullptr && (append == HgfsAppend::AsOpened || entry.node.append)) {
            cached_.splice(cached_.begin(), cached_, entry.place);
            *file = entry.file;
            *node = entry.node;
            return 0;
        }
        entry.node.append |= append == HgfsAppend::Yes;
        Uncache(&entry, &closed);
        *node = entry.node;
    }
    closed.clear();
    HgfsPlace place = node->place;
    if (const HgfsNameResult result = HgfsName_OpenParent(&place);
        result != HgfsNameResult::Complete) {
        return HgfsErrorOfName(result);
    }
    auto opened = std::make_shared<Descriptor>(
        HgfsName_OpenFile(place, node->access | (node->append ? O_APPEND : 0)));
    if (!*opened) {
        return errno;
    }
    struct stat status;
    if (fstat(opened->Get(), &status) != 0) {
        return errno;
    }
    if (status.st_dev != node->device || status.st_ino != node->inode) {
        return ENOENT;
    }
    if (node->position != 0) {
        lseek(opened->Get(), node->position, SEEK_SET);
    }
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
    {
        const ExclLockScope scope(lock_.get());
        const auto found = entries_.find(handle);
        if (found == entries_.end() || found->second.node.session != session) {
            return EBADF;
        }
        Forget(found, &closed);
    }
    // A file server may report only here that it couldn't keep what was written.
    const bool isLast = !closed.empty() && closed.front().use_count() == 1;
    return isLast && close(closed.front()->Take()) != 0 ? EBADF : 0;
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
        const bool isBelow = (place.path + "/").starts_with(from.path + "/");
        if (isBelow && place.share.path == from.share.path) {
            place.path = to.path + place.path.substr(from.path.size());
            place.share = to.share;
            place.root = to.root;
        }
    }
}
