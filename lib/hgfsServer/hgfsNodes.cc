#include "lib/hgfsServer/hgfsNodes.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <atomic>

// Descriptors are closed after the lock is released, since closing can wait for a file server.

void HgfsNodes::Uncache(Entry* entry, std::vector<HgfsDescriptor>* closed) {
    if (entry->file != nullptr) {
        cached_.erase(entry->place);
        closed->push_back(std::move(entry->file));
        entry->file = nullptr;
    }
}

bool HgfsNodes::MakeRoom(std::vector<HgfsDescriptor>* closed) {
    if (cached_.size() < maxCached_) {
        return true;
    }
    for (auto handle = cached_.rbegin(); handle != cached_.rend(); ++handle) {
        Entry& entry = entries_.at(*handle);
        if (!entry.node.sequential) {
            Uncache(&entry, closed);
            return true;
        }
    }
    return false;
}

std::optional<uint32_t> HgfsNodes::Add(HgfsNode node, HgfsDescriptor file) {
    std::vector<HgfsDescriptor> closed;
    const ExclLockScope scope(lock_.get());
    if (entries_.size() >= HGFS_MAX_NODES || !MakeRoom(&closed)) {
        return std::nullopt;
    }
    uint32_t handle = (*handles_)++;
    while (entries_.contains(handle)) {
        handle = (*handles_)++;
    }
    node.place.dir = nullptr;
    cached_.push_front(handle);
    entries_[handle] = {std::move(node), std::move(file), cached_.begin()};
    return handle;
}

int HgfsNodes::Open(const HgfsSession* session, uint32_t handle, HgfsAppend append,
                    HgfsDescriptor* file, HgfsNode* node) {
    std::vector<HgfsDescriptor> closed;
    {
        const ExclLockScope scope(lock_.get());
        const auto found = entries_.find(handle);
        if (found == entries_.end() || found->second.node.session != session) {
            return EBADF;
        }
        Entry& entry = found->second;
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
    std::vector<HgfsDescriptor> closed;
    {
        const ExclLockScope scope(lock_.get());
        const auto found = entries_.find(handle);
        if (found == entries_.end() || found->second.node.session != session) {
            return EBADF;
        }
        Uncache(&found->second, &closed);
        entries_.erase(found);
    }
    // A file server may report only here that it couldn't keep what was written.
    const bool isLast = !closed.empty() && closed.front().use_count() == 1;
    return isLast && close(closed.front()->Take()) != 0 ? EBADF : 0;
}

std::vector<HgfsDescriptor> HgfsNodes::CloseAll(
    const std::function<bool(HgfsNode& node)>& isClosed) {
    std::vector<HgfsDescriptor> closed;
    const ExclLockScope scope(lock_.get());
    for (auto entry = entries_.begin(); entry != entries_.end();) {
        if (isClosed(entry->second.node)) {
            Uncache(&entry->second, &closed);
            entry = entries_.erase(entry);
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
