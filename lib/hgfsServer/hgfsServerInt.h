// What the operations of the shared-folder server have in common.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "lib/hgfsServer/hgfsName.h"
#include "lib/hgfsServer/hgfsNodes.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsServer.h"

// The names that a search has read, in one piece of memory: they can be many.
class HgfsNames {
  public:
    void Add(std::string_view name) {
        starts_.push_back(static_cast<uint32_t>(text_.size()));
        text_.append(name).push_back('\0');
    }
    void Finish() {
        text_.shrink_to_fit();
        starts_.shrink_to_fit();
    }

    size_t Count() const { return starts_.size(); }
    const char* At(size_t index) const { return &text_[starts_[index]]; }
    size_t Bytes() const { return text_.size() + starts_.size() * sizeof starts_[0]; }

  private:
    std::string text_;  // each with a NUL behind it
    std::vector<uint32_t> starts_;
};

// Of all searches together, since a guest can fill a directory with files and list it many times. A
// search counts for at least the minimum, for its descriptor.
inline constexpr size_t HGFS_MAX_SEARCH_BYTES = 256 << 20;
inline constexpr size_t HGFS_MIN_SEARCH_BYTES = 1 << 20;

struct HgfsSearch {
    const HgfsSession* session = nullptr;
    HgfsPlace place;  // of the directory; `dir` is the directory itself. Empty for the share list
    bool isShareList = false;
    bool isTop = false;    // the directory is a share's own
    bool isStale = false;  // the shares are listed again when reading starts over
    std::shared_ptr<const HgfsNames> names;
    uint64_t lastUse = 0;
};

// The directory searches of all sessions. A program in the guest can begin some and end without a
// word. Where they become too many, the one goes that hasn't been used for longest, of the session
// that has the most.
class HgfsSearches {
  public:
    explicit HgfsSearches(std::atomic<uint32_t>* handles) : handles_(handles) {}

    uint32_t Add(HgfsSearch search);
    std::optional<HgfsSearch> Find(const HgfsSession* session, uint32_t handle);
    void Update(uint32_t handle, const HgfsSearch& search);
    bool Close(const HgfsSession* session, uint32_t handle);
    void CloseAll(const std::function<bool(const HgfsSearch&)>& isClosed);

  private:
    std::unique_ptr<MXUserExclLock> lock_{MXUser_CreateExclLock("HgfsSearchArrayLock", 0xf0004060)};
    std::atomic<uint32_t>* handles_;
    std::unordered_map<uint32_t, HgfsSearch> searches_;  // under lock_
    uint64_t lastUse_ = 0;                               // under lock_
};

struct HgfsServerState {
    HgfsServerState(std::shared_ptr<const HgfsShareSource> source, const HgfsServerConfig& settings)
        : shares(std::move(source)), config(settings) {}

    const std::shared_ptr<const HgfsShareSource> shares;
    const HgfsServerConfig config;
    std::atomic<uint32_t> handles = 0;  // one counter, so that a handle isn't used again soon
    HgfsRoots roots{shares.get(), &config};
    HgfsNodes nodes{&handles, config.maxCachedNodes};
    HgfsSearches searches{&handles};

    // Closes what no share allows any more. A request that runs while the shares change does it
    // again, for what it may have opened by the old ones.
    HgfsEndedFiles CloseForbidden();
    std::atomic<uint64_t> changes = 0;  // of the shares
};

struct HgfsRequest {
    HgfsServerState* server;
    const HgfsSession* session;
    const HgfsHeader& header;
    HgfsPacket* packet;
    // What follows the reply's header. V1 and V2 begin it with 8 bytes for the header.
    std::vector<uint8_t> reply;
    // Reads put their payload into the packet's reply buffer themselves and give its size here.
    size_t sizeInPlace = 0;

    // The start of a reply: V1 and V2 have the header in their payload.
    HgfsWriter Reply() {
        reply.clear();
        HgfsWriter writer(&reply);
        writer.Zeros(IsOld() ? HGFS_OLD_HEADER_SIZE : 0);
        return writer;
    }
    // For operations that only succeed.
    int Done() {
        reply.assign(HGFS_OLD_HEADER_SIZE, 0);
        return 0;
    }
    bool IsOld() const { return header.operation < HGFS_OP_OPEN_V3; }
};

// The operations. Each returns 0 or an errno value or HGFS_INTERNAL_ERROR; the reply's payload
// counts only on success.
int HgfsServerOpen(HgfsRequest* request);
int HgfsServerRead(HgfsRequest* request);
int HgfsServerWrite(HgfsRequest* request);
int HgfsServerClose(HgfsRequest* request);
int HgfsServerSearchOpen(HgfsRequest* request);
int HgfsServerSearchRead(HgfsRequest* request);
int HgfsServerSearchClose(HgfsRequest* request);
int HgfsServerGetattr(HgfsRequest* request);
int HgfsServerSetattr(HgfsRequest* request);
int HgfsServerCreateDir(HgfsRequest* request);
int HgfsServerDeleteFile(HgfsRequest* request);
int HgfsServerDeleteDir(HgfsRequest* request);
int HgfsServerRename(HgfsRequest* request);
int HgfsServerCreateSymlink(HgfsRequest* request);
int HgfsServerQueryVolume(HgfsRequest* request);

// Attributes of the share list and its "." and "..".
HgfsAttr HgfsAttrOfShareList();

enum class HgfsAccessBits { No, Yes };  // whether to ask what this process may do with the file
[[nodiscard]] int HgfsAttrOfPlace(const HgfsPlace& place, HgfsAccessBits access, HgfsAttr* attr);

// Permission bits of a new file from a request. Classes it doesn't give are the owner's. Never
// set-user-id or set-group-id: a guest must not leave programs that run as their owner.
unsigned HgfsModeOfPerms(const std::array<uint8_t, 4>& perms, uint64_t mask, uint64_t specialBit,
                         unsigned defaultOwner);
