// Listing directories, and the shares themselves.
#include <errno.h>
#include <fcntl.h>

#include <algorithm>

#include "lib/hgfsServer/hgfsEscape.h"
#include "lib/hgfsServer/hgfsServerInt.h"
#include "lib/log/guestLog.h"

namespace {

constexpr size_t MAX_SHARE_NAME = 255;
constexpr size_t V3_HEAD_SIZE = 16;  // u64 entries, u64 reserved
constexpr size_t V3_TAIL_SIZE = 4;   // zeros that guests count to the entry
// Attributes that a V4 request can ask for; one that wants only names spares the host's status.
constexpr uint32_t V4_ATTRS = 0x4 | 0x8 | 0x20 | 0x40 | 0x80 | 0x200;

// Makes a new list each time and hands it out as const, so copies of a search can share one. A
// name that is too long is left out and takes no index.
std::shared_ptr<const HgfsNames> ListShares(const HgfsServerState& server) {
    auto names = std::make_shared<HgfsNames>();
    names->Add(".");
    names->Add("..");
    for (const std::string& name : server.shares->Names()) {
        if (name.size() > MAX_SHARE_NAME) {
            GUEST_LOG("%s: Error: Name \"%s\" is too long.\n", "HgfsPlatformScanvdir",
                      name.c_str());
            continue;
        }
        names->Add(name);
    }
    return names;
}

// Reads all names at once, so that an index means the same entry in later requests, whatever
// happens in the directory meanwhile. The list of shares is made without a check of rights, while
// a directory needs mayRead.
int OpenSearch(HgfsRequest* request, const HgfsFileName& file, HgfsSearch* search) {
    HgfsPlace place;
    const HgfsNameResult result = HgfsServerGetLocalNameInfo(request->server, file, &place);
    if (result == HgfsNameResult::ShareList) {
        search->isShareList = true;
        search->names = ListShares(*request->server);
        return 0;
    }
    if (result != HgfsNameResult::Complete) {
        return HgfsErrorOfName(result);
    }
    if (!place.share.mayRead) {
        return EACCES;
    }
    auto directory = std::make_shared<Descriptor>(HgfsName_OpenFile(place, O_RDONLY | O_DIRECTORY));
    if (!*directory) {
        return errno;
    }
    auto names = std::make_shared<HgfsNames>();
    // Reading stops once the names reach the limit, so a huge directory can't use up the memory.
    // The search then fails as a whole, because a shortened list would look complete to the guest.
    const int error = HgfsName_ReadDirectory(directory->Get(), [&](const char* name) {
        names->Add(name);
        return names->Bytes() < HGFS_MAX_SEARCH_BYTES;
    });
    if (names->Bytes() >= HGFS_MAX_SEARCH_BYTES) {
        return EMFILE;
    }
    names->Finish();
    place.dir = directory;
    // Has to be asked before `place` is moved away on the next line.
    search->isTop = place.IsShare();
    search->place = std::move(place);
    search->names = std::move(names);
    return error;
}

// The attributes of an entry in the list of shares. A share that the guest may not read, or whose
// directory is gone, is a directory without any: it mustn't hide the others.
HgfsAttr AttrOfShare(HgfsServerState* server, const std::string& name) {
    if (name == "." || name == "..") {
        return HgfsAttrOfShareList();
    }
    const std::optional<HgfsShare> share = server->shares->Find(name);
    if (share && share->mayRead) {
        HgfsPlace place;
        place.share = *share;
        // "." makes the share's own directory the entry that is examined.
        place.leaf = ".";
        const std::string& path = share->path.empty() ? "/" : share->path;
        // Open also keeps what it finds, so listing the shares with attributes makes their
        // directories known to later checks.
        if (server->roots.Open(path, &place.root) == 0) {
            place.dir = place.root;
            HgfsAttr attr;
            if (HgfsAttrOfPlace(place, HgfsAccessBits::No, &attr) == 0) {
                return attr;
            }
        }
    }
    return {.mask = HGFS_ATTR_TYPE, .type = HGFS_TYPE_DIRECTORY};
}

void FillEntry(HgfsRequest* request, HgfsSearch* search, const std::string& name, bool wantsAttr,
               HgfsEntry* entry) {
    entry->attr = {};
    if (search->isShareList) {
        // Names of shares go out as they are, while names from the host's directories are turned
        // back from their escaped form. For lookups the host's spelling stays in use.
        entry->name = name;
        if (wantsAttr) {
            entry->attr = AttrOfShare(request->server, name);
        }
        return;
    }
    entry->name = HgfsEscape_Revert(name);
    if (wantsAttr) {
        // Only the records of V2 and V3 tell what this process may do.
        const bool hasAccess = request->header.operation == HGFS_OP_SEARCH_READ_V2 ||
                               request->header.operation == HGFS_OP_SEARCH_READ_V3;
        // What is above the share is none of the guest's business.
        search->place.leaf = search->isTop && name == ".." ? "." : name;
        search->place.path = name;
        // An entry can be gone since the names were read. It stays in the list with hardly any
        // attributes, so that the indexes of the others don't shift.
        if (HgfsAttrOfPlace(search->place, hasAccess ? HgfsAccessBits::Yes : HgfsAccessBits::No,
                            &entry->attr) != 0) {
            entry->attr = {.mask = HGFS_ATTR_TYPE};
        }
    }
}

// What one read request has collected. `count` leaves out the empty entry that stands for the end.
struct Listing {
    std::vector<uint8_t> records;
    uint32_t count = 0;
    uint32_t next = 0;  // index of the entry that wasn't read any more
    bool isAtEnd = false;
};

// Packs entries from the wanted index on: one for the older operations, or as many as fit for V4.
// With three names and a start at 1, entries 1 and 2 are packed, then an empty one with index 3,
// which gives a count of 2, next 3 and isAtEnd. An index beyond the end gives the end at once, not
// an error.
int ReadEntries(HgfsRequest* request, const HgfsSearchReadRequest& wanted, size_t space,
                HgfsSearch* search, Listing* listing) {
    const uint32_t operation = request->header.operation;
    const bool isV4 = operation == HGFS_OP_SEARCH_READ_V4;
    const bool wantsOne = !isV4 || (wanted.flags & HGFS_SEARCH_ONE_ENTRY) != 0;
    const bool wantsAttr = !isV4 || (wanted.mask & V4_ATTRS) != 0;
    std::optional<size_t> previous;
    HgfsEntry entry;
    listing->next = wanted.index;
    do {
        listing->isAtEnd = listing->next >= search->names->Count();
        // Starts from a fresh entry each time, so the one for the end has no name or attributes
        // left from the entry before.
        entry = {.index = listing->next};
        if (!listing->isAtEnd) {
            FillEntry(request, search, search->names->At(listing->next), wantsAttr, &entry);
        }
        if (!HgfsPackSearchReadReplyRecord(operation, entry, space, &previous, &listing->records)) {
            // If even the end didn't fit, the guest has to ask again from `next`, so it mustn't be
            // told that it is finished. When nothing at all fits, asking again wouldn't help,
            // hence the error.
            listing->isAtEnd = false;
            return listing->count == 0 ? HGFS_INTERNAL_ERROR : 0;
        }
        if (!listing->isAtEnd) {
            listing->next++;
            listing->count++;
        }
    } while (!wantsOne && !listing->isAtEnd);
    return 0;
}

}  // namespace

uint32_t HgfsSearches::Add(HgfsSearch search) {
    std::vector<HgfsSearch> closed;  // their descriptors are closed after the lock is released
    // Declared after `closed`, so it is destroyed first and the lock is free when the descriptors
    // are closed.
    const ExclLockScope scope(lock_.get());
    uint32_t handle = (*handles_)++;
    // The counter can come round to a handle that is still in use.
    while (searches_.contains(handle)) {
        handle = (*handles_)++;
    }
    search.lastUse = ++lastUse_;
    searches_[handle] = std::move(search);
    // The new search isn't closed itself, so with only one left there is nothing to choose from,
    // and bySession would be empty.
    while (searches_.size() > 1) {
        size_t all = 0;
        std::unordered_map<const HgfsSession*, size_t> bySession;
        for (const auto& [number, each] : searches_) {
            // Each search counts for a minimum, so that many searches of tiny directories, each
            // with its descriptor, reach the limit too.
            const size_t bytes = std::max(each.names->Bytes(), HGFS_MIN_SEARCH_BYTES);
            all += bytes;
            if (number != handle) {
                bySession[each.session] += bytes;
            }
        }
        if (all <= HGFS_MAX_SEARCH_BYTES) {
            break;
        }
        // The session that holds most gives way, not the one that asks. With a limit of 10,
        // session A holding 3 and 3, B holding 2 and a new one of 4 for B, the sum is 12. A loses
        // its older search, and 9 is left.
        const HgfsSession* const session =
            std::ranges::max_element(bySession, {}, [](const auto& each) {
                return each.second;
            })->first;
        const auto oldest = std::ranges::min_element(searches_, {}, [&](const auto& each) {
            const bool canGo = each.second.session == session && each.first != handle;
            // Searches that have to stay get the highest value. The chosen session has at least
            // one other search, so the minimum is one that can go.
            return canGo ? each.second.lastUse : UINT64_MAX;
        });
        closed.push_back(std::move(oldest->second));
        searches_.erase(oldest);
    }
    return handle;
}

// Returns a copy, which shares the names and the descriptor, so the request can go on if the
// search is closed meanwhile. A handle of another session is treated like a missing one. The new
// lastUse keeps the search from being the next that Add closes.
std::optional<HgfsSearch> HgfsSearches::Find(const HgfsSession* session, uint32_t handle) {
    const ExclLockScope scope(lock_.get());
    const auto found = searches_.find(handle);
    if (found == searches_.end() || found->second.session != session) {
        return std::nullopt;
    }
    found->second.lastUse = ++lastUse_;
    return found->second;
}

void HgfsSearches::Update(uint32_t handle, const HgfsSearch& search) {
    const ExclLockScope scope(lock_.get());
    // A search closed since Find isn't brought back.
    if (const auto found = searches_.find(handle); found != searches_.end()) {
        found->second = search;
    }
}

bool HgfsSearches::Close(const HgfsSession* session, uint32_t handle) {
    HgfsSearch closed;  // its descriptor is closed after the lock is released
    const ExclLockScope scope(lock_.get());
    const auto found = searches_.find(handle);
    if (found == searches_.end() || found->second.session != session) {
        return false;
    }
    // Moved out first, because erasing it in place would close the descriptor under the lock.
    closed = std::move(found->second);
    searches_.erase(found);
    return true;
}

// `isClosed` runs while the lock is held, so it mustn't call back into this object.
void HgfsSearches::CloseAll(const std::function<bool(const HgfsSearch&)>& isClosed) {
    const ExclLockScope scope(lock_.get());
    std::erase_if(searches_, [&](const auto& each) { return isClosed(each.second); });
}

int HgfsServerSearchOpen(HgfsRequest* request) {
    const std::optional<HgfsNameRequest> wanted = HgfsUnpackSearchOpen(request->header);
    if (!wanted) {
        return EPROTO;
    }
    HgfsSearch search;
    // Add counts memory by session and Find compares it, so it has to be set before the search is
    // added.
    search.session = request->session;
    if (const int error = OpenSearch(request, wanted->file, &search); error != 0) {
        return error;
    }
    const uint32_t handle = request->server->searches.Add(std::move(search));
    request->Reply().Put(handle).Zeros(request->IsOld() ? 0 : sizeof(uint64_t));
    return 0;
}

int HgfsServerSearchRead(HgfsRequest* request) {
    const std::optional<HgfsSearchReadRequest> wanted = HgfsUnpackSearchRead(request->header);
    if (!wanted) {
        return EPROTO;
    }
    const uint32_t operation = request->header.operation;
    const bool isV4 = operation == HGFS_OP_SEARCH_READ_V4;
    const std::span<uint8_t> data = request->packet->data;
    // V4 returns its records in the packet's data and can't answer without room there.
    if (isV4 && (data.empty() || (wanted->flags & HGFS_SEARCH_UNSUPPORTED) != 0)) {
        return data.empty() ? EPROTO : EOPNOTSUPP;
    }
    std::optional<HgfsSearch> search =
        request->server->searches.Find(request->session, wanted->handle);
    if (!search) {
        return EBADF;
    }
    // A guest that starts again at index 0 gets the shares of today. At any other index the old
    // list stays, or entries would be skipped or repeated in the middle of a listing. Find
    // returned a copy, so the change has to be written back.
    if (search->isStale && wanted->index == 0) {
        search->names = ListShares(*request->server);
        search->isStale = false;
        request->server->searches.Update(wanted->handle, *search);
    }
    size_t space = HGFS_MAX_PATH - HGFS_OLD_HEADER_SIZE;
    if (isV4) {
        // The guest's own limit can be larger than its buffer. The smaller of the two holds, so
        // the records fit when they are copied into `data` below.
        space = std::min<size_t>(wanted->maxSize, data.size());
    } else if (operation == HGFS_OP_SEARCH_READ_V3) {
        space = HGFS_MAX_PATH - V3_HEAD_SIZE;
    }
    Listing listing;
    // FillEntry changes the place in `search`, which is this request's copy, so requests with the
    // same handle don't disturb one another.
    if (const int error = ReadEntries(request, *wanted, space, &*search, &listing); error != 0) {
        return error;
    }
    // The list is only marked here and made anew when the guest rewinds, so a guest that doesn't
    // come back costs nothing.
    if (listing.isAtEnd && search->isShareList) {
        search->isStale = true;
        request->server->searches.Update(wanted->handle, *search);
    }
    HgfsWriter writer = request->Reply();
    if (isV4) {
        writer.Put(listing.count).Put(listing.next).Put(listing.isAtEnd ? HGFS_SEARCH_END : 0u);
        writer.Zeros(sizeof(uint64_t));
        std::copy(listing.records.begin(), listing.records.end(), data.begin());
        request->packet->dataSize = listing.records.size();
        return 0;
    }
    if (operation == HGFS_OP_SEARCH_READ_V3) {
        writer.Put<uint64_t>(1).Zeros(sizeof(uint64_t));  // the end of the directory counts too
        listing.records.resize(listing.records.size() + V3_TAIL_SIZE);
    }
    // The older operations carry the record in the reply itself, after the head that V3 has just
    // written, so this has to come last.
    request->reply.insert(request->reply.end(), listing.records.begin(), listing.records.end());
    return 0;
}

int HgfsServerSearchClose(HgfsRequest* request) {
    const std::optional<uint32_t> handle = HgfsUnpackClose(request->header);
    if (!handle) {
        return HGFS_INTERNAL_ERROR;
    }
    // EBADF also meets a second close, and a handle whose search Add has closed to make room.
    return request->server->searches.Close(request->session, *handle) ? request->Done() : EBADF;
}
