// A link: one level of a disk, that is one descriptor and the extents that it lists. Inside the
// library only.
//
// Its state is guarded by the chain's lock, which these calls take by themselves.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "lib/disklib/descriptor/descriptor.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/extent.h"

struct DiskLink {
    const DescriptorContents& Contents() const { return descriptor.contents; }
    const DescriptorDB& DB() const { return descriptor.contents.db; }
    const std::string& Path() const { return descriptor.path; }
    bool IsRoot() const { return Contents().parentCID == DISKLIB_CID_NO_PARENT; }
    bool IsWritable() const { return !(openFlags & (OPEN_NOIO | OPEN_RDONLY)); }

    DiskDescriptor descriptor;  // before the extents: its lock file outlasts them
    DiskExtentList extents;     // at least one, in the order of their sectors
    uint64_t capacity = 0;
    uint32_t openFlags = 0;
    std::shared_ptr<CryptoDataKey> dataKey;
    DiskChainLock* lock = nullptr;
    DiskLink* parent = nullptr;  // null also when it isn't open

    bool contentIdRenewed = false;  // by a write of this open
    // Everything before this sector has been combined into an ancestor; a write makes it 0.
    uint64_t resumeSector = 0;
    uint64_t numWrites = 0;
};

[[nodiscard]] DiskLibError DiskLinkOpen(const std::string& path, uint32_t openFlags,
                                        DescriptorOpenContext* context,
                                        std::unique_ptr<DiskLink>* link);
// Waits, so the chain's lock must not be held. Goes on after a failure.
DiskLibError DiskLinkClose(std::unique_ptr<DiskLink> link);

// ---- Requests --------------------------------------------------------------------------------

enum DiskRouteFlags : uint32_t {
    ROUTE_RENEW_CID = 0x1,     // the link's first write gives it new content ids
    ROUTE_NEEDS_PARENT = 0x2,  // zeros must not stand in for a parent that isn't open
    ROUTE_UNCHECKED = 0x4,     // the extents' access rights don't count
    ROUTE_HIDDEN = 0x8,        // other links hide what is written until it has been synced
};

// Splits the request over the extents, which hand their pieces to `route`. The outcome, a refusal
// too, is credited to the counter. The caller holds the chain's lock.
void DiskLinkRWv(DiskLink* link, DiskRoute route, const IOVector& request,
                 DiskLibIOCounter* counter);

// ---- The descriptor --------------------------------------------------------------------------

// The one way to change a descriptor. When the result can't be stored the change is taken back.
// RDONLY for a link that is open read-only.
[[nodiscard]] DiskLibError DiskLinkUpdate(DiskLink* link, DiskLibDBWrite write,
                                          const std::function<void(DescriptorContents&)>& change);

// Sets the entries that have a value and removes the others. Writes nothing when all are so
// already and nothing else is waiting.
struct DiskLinkDBChange {
    std::string name;
    std::optional<std::string> value;
};
[[nodiscard]] DiskLibError DiskLinkDBChangeMany(DiskLink* link,
                                                const std::vector<DiskLinkDBChange>& changes,
                                                DiskLibDBWrite write);

// With the entries that a plug-in keeps for its disk. The caller holds the chain's lock.
[[nodiscard]] DiskLibError DiskLinkDBGet(const DiskLink& link, const std::string& name,
                                         std::optional<std::string>* value);
std::vector<std::string> DiskLinkDBListNames(const DiskLink& link);

uint32_t DiskLinkGetCID(const DiskLink& link);
// New content ids, of which the short one is `cid`, or a random one for 0.
[[nodiscard]] DiskLibError DiskLinkUpdateContentID(DiskLink* link, uint32_t cid);

// Whether `child` was made on `parent` as it is now. A child that an interrupted combine has left
// with two content ids for its parent keeps the right one.
[[nodiscard]] DiskLibError DiskLinkIsAttachPossible(const DiskLink& parent, DiskLink* child);

// A full path, or empty for none. Only the file's name is stored.
[[nodiscard]] DiskLibError DiskLinkSetChangeTrackPath(DiskLink* link, const std::string& path);
// The file is replaced when its contents are wrong, and deleted with the disk. So a stored name
// that no tracking file would have counts as the link's standard one.
std::string DiskLinkGetChangeTrackPath(const DiskLink& link);

// ---- The extents -----------------------------------------------------------------------------

// One for each extent. INVALIDDISK when they lie in different kinds of storage.
[[nodiscard]] DiskLibError DiskLinkGetExtentInfos(const DiskLink& link,
                                                  std::vector<DiskExtentInfo>* infos);
// The first one that has storage, or the first of all.
const DiskExtentInfo& DiskLinkMainExtent(const std::vector<DiskExtentInfo>& infos);

// These three wait. The first is true when there were requests to wait for.
bool DiskLinkPoll(DiskLink* link);
[[nodiscard]] DiskLibError DiskLinkSync(DiskLink* link);  // asks all; the last failure
[[nodiscard]] DiskLibError DiskLinkSetIOMode(DiskLink* link, uint32_t mode);
