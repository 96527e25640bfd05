/*
 * Finds out which chunks of the disks' files hold data that the guest has given up. A request
 * stuns the machine, starts a tracking session on each hard disk, unstuns it and then fetches the
 * guest's bitmaps; Retrieve later combines a bitmap with the changes since and with the chunks
 * allocated in the file. One global request holds the state between these steps. Its id travels
 * through the callbacks as their data, so that a callback of a request that has been given up does
 * nothing to a newer one.
 */
#include "management/tools/backup/toolsAllocMap.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "devices/disk/disk.h"
#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"

namespace {

constexpr int32_t kMapVersion = 1;

// What StopTracking has to undo for one disk. The session's id is empty if none was started, and
// startedHere stays false if tracking was already active before, which must then outlive the
// request.
struct Tracking {
    DiskLibTrackSession session;
    bool startedHere = false;
};
struct Request {
    uint64_t id = 0;                // 0: there is none
    void (*done)(void*) = nullptr;  // null once it has been called
    void* data = nullptr;
    std::map<std::string, Tracking> disks;  // by name
    std::optional<GuestDiskMap> map;
};
Request request;
uint64_t lastId = 0;

// The pointer is cleared before the call, so that the map and the timeout can't both answer, and
// `done` may itself make a new request.
void Answer() {
    if (const auto done = std::exchange(request.done, nullptr)) {
        done(request.data);
    }
}

// ---- Change tracking ---------------------------------------------------------------------------

bool StartTracking(DiskHandle* disk) {
    // Other drives count as a success, since false would end Disk_ForEach and give up the maps of
    // all disks.
    if (!Disk_IsHardDisk(disk)) {
        return true;
    }
    const char* const name = disk->name.c_str();
    // The entry is made before anything can fail, so that Stunned finds it and undoes what was
    // already begun on this disk.
    Tracking* const tracking = &request.disks[disk->name];
    disk->dirty = true;
    if (!DiskLib_BlockTrackIsActive(disk->diskLib)) {
        const DiskLibError error =
            DiskLib_BlockTrackActivate(disk->diskLib, 0, DiskLibTracking::InMemory);
        if (DiskLib_Failed(error)) {
            Log("ToolsAllocMap: failed to activate block tracking on device %s: %s\n", name,
                DiskLib_Err2String(error));
            return false;
        }
        tracking->startedHere = true;
    }
    const DiskLibError error = DiskLib_BlockTrackStartSession(disk->diskLib, &tracking->session);
    if (DiskLib_Failed(error)) {
        Log("ToolsAllocMap: failed starting tracking session on device %s: %s\n", name,
            DiskLib_Err2String(error));
    }
    return !DiskLib_Failed(error);
}

void StopTracking(const std::string& name, const Tracking& tracking) {
    DiskHandle* const disk = Disk_HandleLookupFromName(name);
    if (!Disk_IsOpen(disk)) {
        return;  // closing it has ended a tracking in memory
    }
    // The session ends before the tracking that it belongs to. A failure is just logged, and the
    // tracking is still switched off.
    if (!tracking.session.id.uuid.empty()) {
        const DiskLibError error = DiskLib_BlockTrackEndSession(disk->diskLib, tracking.session);
        if (DiskLib_Failed(error)) {
            Log("ToolsAllocMap: failed to end block tracking session on device %s: %s\n",
                name.c_str(), DiskLib_Err2String(error));
        }
    }
    if (tracking.startedHere) {
        const DiskLibError error = DiskLib_BlockTrackDeactivate(disk->diskLib);
        if (DiskLib_Failed(error)) {
            Log("ToolsAllocMap: failed to deactivate block tracking on device %s: %s\n",
                name.c_str(), DiskLib_Err2String(error));
        }
    }
}

// ---- The request -------------------------------------------------------------------------------

void HaveMap(std::optional<GuestDiskMap> map) {
    if (!map) {
        Log("ToolsAllocMap: failed to retrieve bitmaps.\n");
    }
    // An empty map is stored and answered as well; ToolsAllocMap_RetrieveAll then leaves the disks
    // alone.
    request.map = std::move(map);
    Answer();
}

// The snapshot then goes on without maps, since a guest that doesn't answer must not hold it up.
constexpr int64_t kPatienceUs = 60'000'000;
void OnLate(void*) {
    if (request.done != nullptr) {
        Log("ToolsAllocMap: the guest takes too long.\n");
        Answer();
    }
}

// Id 0 stands for no request, so a callback that comes after ToolsAllocMap_Done matches nothing.
bool IsCurrent(const void* data) {
    return request.id != 0 && request.id == reinterpret_cast<uint64_t>(data);
}

void Unstunned(void* data, int result) {
    if (!IsCurrent(data)) {
        return;
    }
    if (result < CHECKPOINT_DONE) {
        Warning("ToolsAllocMap: Unstun failed after enabling change tracking.\n");
        return Answer();
    }
    // Either there is no hard disk, or Stunned has emptied the list because tracking failed. Both
    // end without maps.
    if (request.disks.empty()) {
        return Answer();
    }
    // The timer is set before the guest is asked, as the answer can come before GuestDiskMap_Fetch
    // returns. It isn't removed when the map arrives: OnLate then finds `done` cleared and does
    // nothing.
    Poll_CallbackRTime(OnLate, nullptr, kPatienceUs, false, nullptr);
    GuestDiskMap_Fetch(static_cast<uint32_t>(request.disks.size()),
                       [data](std::optional<GuestDiskMap> map) {
                           // A map that comes after OnLate has answered is dropped, since the
                           // snapshot may already be under way without it.
                           if (IsCurrent(data) && request.done != nullptr) {
                               HaveMap(std::move(map));
                           }
                       });
}

void Stunned(void* data, int result) {
    if (result < CHECKPOINT_DONE) {
        Warning("ToolsAllocMap: initial stun failed; bitmaps not requested.\n");
        Msg_Reset(true);
        return IsCurrent(data) ? Answer() : void();
    }
    if (IsCurrent(data) && !Disk_ForEach(StartTracking)) {
        Warning("ToolsAllocMap: change tracking failed; bitmaps not requested.\n");
        // Taking the list out of the request also tells Unstunned that there is nothing to ask the
        // guest for.
        for (const auto& [name, tracking] : std::exchange(request.disks, {})) {
            StopTracking(name, tracking);
        }
    }
    // Done for an outdated request too: the machine has been stopped by now and has to go on,
    // whoever still waits.
    Checkpoint_Unstun(Unstunned, data);
}

// ---- One disk's map ----------------------------------------------------------------------------

const GuestDiskBitmap* FindBitmap(const DiskHandle* disk) {
    const bool byAdapter = request.map->key == GuestDiskMap::Key::Adapter;
    const std::optional<std::string> signature =
        byAdapter ? std::nullopt : Disk_GetIdentification(disk->diskLib);
    if (!byAdapter && !signature) {
        Log("ToolsAllocMap: Unable to get signature for disk %s\n", disk->name.c_str());
        return nullptr;
    }
    // An adapter such as "scsi0:0" is compared with the disk's name regardless of case, a
    // signature exactly.
    const auto found = std::ranges::find_if(request.map->disks, [&](const GuestDiskBitmap& bitmap) {
        return byAdapter ? StrUtil_EqualsNoCase(bitmap.adapter, disk->name)
                         : bitmap.signature == signature;
    });
    if (found == request.map->disks.end()) {
        Log("ToolsAllocMap: No guest disk map available for disk %s\n", disk->name.c_str());
        return nullptr;
    }
    return &*found;
}

// Collects the areas written since the session began, at most 1024 in one call. The next call
// starts behind the sectors scanned, not behind the last area found, so stretches without changes
// are passed over too. A call that scans nothing ends the loop, which would otherwise never
// advance.
DiskLibError ListChanges(DiskHandle* disk, Tracking* tracking,
                         std::vector<ChangeTrackerArea>* changes) {
    constexpr size_t kAreasAtOnce = 1'024;
    DiskLibChangeInfo info;
    DiskLibError error = DiskLib_BlockTrackQuerySession(disk->diskLib, &tracking->session, &info);
    std::vector<ChangeTrackerArea> areas;
    uint64_t scanned = 0;
    for (uint64_t sector = 0; !DiskLib_Failed(error) && sector < info.changes.capacity;
         sector += scanned) {
        error = DiskLib_BlockTrackGetChangedAreas(info, sector, kAreasAtOnce, &areas, &scanned);
        changes->insert(changes->end(), areas.begin(), areas.end());
        if (scanned == 0) {
            break;
        }
    }
    return error;
}

void Retrieve(DiskHandle* disk, Tracking* tracking) {
    const char* const name = disk->name.c_str();
    // Cleared first, so that no map from an earlier snapshot stays with the disk when one of the
    // steps below fails.
    disk->allocationMap = {};
    const GuestDiskBitmap* const guest = FindBitmap(disk);
    if (guest == nullptr) {
        return;
    }
    Log("ToolsAllocMap: disk %s %lu size, %uKB per bit %zu bitmap size\n", name, guest->diskBytes,
        guest->blockKB, guest->used.size());
    DiskLibInfo info;
    std::vector<ChangeTrackerArea> changes;
    uint64_t chunkSectors = 0;
    std::unique_ptr<BitVector> allocated;
    DiskLibError error = DiskLib_GetInfo(disk->diskLib, &info);
    if (!DiskLib_Failed(error)) {
        error = ListChanges(disk, tracking, &changes);
    }
    // A disk whose type has no map of its own answers that it can't.
    if (!DiskLib_Failed(error)) {
        error = DiskLib_GetAllocatedChunksAll(disk->diskLib, 0, 0, &chunkSectors, &allocated);
    }
    if (DiskLib_Failed(error) || allocated == nullptr) {
        Warning("ToolsAllocMap: %s: %s. Bitmaps discarded.\n", name, DiskLib_Err2String(error));
        return;
    }
    // With sectors of 512 bytes, chunks of 128 sectors give 64 KB per bit.
    disk->allocationMap = {
        .version = kMapVersion,
        .kbPerBit = static_cast<int32_t>(chunkSectors * DISKLIB_SECTOR_SIZE / 1024),
        .bits = ToolsAllocMapCombine(*guest, changes, *allocated, chunkSectors, info.capacity),
    };
}

}  // namespace

std::vector<uint8_t> ToolsAllocMapCombine(const GuestDiskBitmap& guest,
                                          std::span<const ChangeTrackerArea> changed,
                                          const BitVector& allocated, uint64_t chunkSectors,
                                          uint64_t capacitySectors) {
    // Rounded up to whole bytes: 100 chunks take 13 bytes, and the last 4 bits stay 0.
    std::vector<uint8_t> unused((allocated.numBits + 7) / 8);
    for (uint64_t chunk = 0; chunk < allocated.numBits; ++chunk) {
        const uint64_t first = chunk * chunkSectors;
        // The last chunk can reach past the disk's end. Without the limit, IsUsed would count the
        // part behind the guest's disk as used, and the chunk would never be free.
        const uint64_t end = std::min(first + chunkSectors, capacitySectors);
        if (BitVector_IsSet(&allocated, chunk) &&
            !guest.IsUsed(first * DISKLIB_SECTOR_SIZE, end * DISKLIB_SECTOR_SIZE)) {
            unused[chunk / 8] |= static_cast<uint8_t>(1 << chunk % 8);
        }
    }
    // Changes are taken out last, since the guest's bitmap may have been made before them. With
    // chunks of 128 sectors, an area of 2 sectors from sector 1407 clears chunks 10 and 11.
    for (const ChangeTrackerArea& area : changed) {
        // Both cases would wrap around in the subtractions below.
        if (area.numSectors == 0 || area.startSector >= capacitySectors) {
            continue;
        }
        // Counted from the area's start to its last sector, so that nothing overflows: an area of
        // UINT64_MAX sectors that starts at the disk's last sector gives 0.
        const uint64_t last = std::min(area.numSectors, capacitySectors - area.startSector) - 1;
        for (uint64_t chunk = area.startSector / chunkSectors;
             chunk <= (area.startSector + last) / chunkSectors && chunk < allocated.numBits;
             ++chunk) {
            unused[chunk / 8] &= static_cast<uint8_t>(~(1 << chunk % 8));
        }
    }
    return unused;
}

void ToolsAllocMap_RequestBitmaps(void (*done)(void*), void* data) {
    // An earlier request is given up with its timer and tracking before it is overwritten;
    // afterwards nobody would know which sessions to end.
    ToolsAllocMap_Done();
    request = {.id = ++lastId, .done = done, .data = data};
    CheckpointStun(CHECKPOINT_OPERATION_QUIESCE, CHECKPOINT_STUN_RETRY, Stunned,
                   reinterpret_cast<void*>(request.id));
}

void ToolsAllocMap_RetrieveAll() {
    if (!request.map) {
        Log("ToolsAllocMap: No allocation bitmaps available.\n");
        return;
    }
    for (auto& [name, tracking] : request.disks) {
        // The disks are looked up again by name, since a handle kept from the request could have
        // been closed in the meantime.
        if (DiskHandle* const disk = Disk_HandleLookupFromName(name); Disk_IsOpen(disk)) {
            Retrieve(disk, &tracking);
        }
    }
}

void ToolsAllocMap_Done() {
    Poll_CallbackRemoveRTime(OnLate, nullptr, false);
    // The request is emptied before the tracking stops, so callbacks still under way find no
    // current request, and its `done` is dropped uncalled.
    for (const auto& [name, tracking] : std::exchange(request, {}).disks) {
        StopTracking(name, tracking);
    }
}
