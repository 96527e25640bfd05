/*
 * Plugs the disks of a snapshot into the running machine one after another, tells the guest their
 * UUIDs, and unplugs them when the guest has finished or something has failed. The shared state is
 * `step`, which lives from WritableSnapshot_Start until End or a power-off. Adding and removing
 * are chains of callbacks: AddNext and RemoveNext start one hot plug operation and return, and
 * HaveAdded and HaveRemoved carry on from its result. A failure while adding turns the chain round
 * through Fail, so that what is already in comes out again. After a removal, PutRight reconciles
 * the snapshot's disk with the machine's own.
 */
#include "management/tools/backup/writableSnapshot.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "devices/disk/disk.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/config/configDB.h"
#include "lib/disklib/changes/blockTrack.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/snapshot/snapshot.h"
#include "lib/user/msg.h"
#include "lib/uuid/uuid.h"
#include "management/snapshot/take.h"
#include "management/tools/backup/toolsBackup.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// newNode alone tells whether the disk is plugged in. Add fills it; HaveAdded empties it on
// failure and HaveRemoved in either case. TellGuest, RemoveNext and WritableSnapshot_PowerOff pass
// over items where it is empty, such as skipped disks.
struct Item {
    std::string path;          // of the snapshot's disk
    std::string oldNode;       // where the machine has the disk that it belongs to
    std::string newNode = {};  // empty: it isn't plugged in
    std::string uuid = {};     // of the new one, in the spaced form
    uint32_t sinceEpoch = 0;   // of the snapshot's disk when the guest got it
};

// Only in Waiting does WritableSnapshot_Finish start the removal itself. In Adding a hot add is
// still under way, and its callback has to notice the flags; in Removing the chain is already
// running.
enum class Phase { Adding, Waiting, Removing };

struct Step {
    Phase phase = Phase::Adding;
    std::vector<Item> items;
    // With three disks it is 1 while the first is being added, so HaveAdded looks at position - 1.
    // RemoveNext counts down before it starts a removal, so HaveRemoved looks at position itself.
    size_t position = 0;  // of the item to add next; while removing, behind the next one to go
    // Never goes back to false within a step. It stops further adding, and disks removed after it
    // was set are not put right.
    bool failed = false;
    bool guestIsDone = false;  // or nothing is to be expected of it
};
// The callbacks test it for null first, because WritableSnapshot_PowerOff takes it away while a
// hot plug operation may still be under way.
std::unique_ptr<Step> step;  // null when none runs

// ---- Plugging in -------------------------------------------------------------------------------

void AddNext();
void RemoveNext();

// If nothing is plugged in, RemoveNext goes straight on to End, which destroys `step`. Callers
// must therefore return at once and not touch `step` or an item after it.
void Fail() {
    step->failed = true;
    step->phase = Phase::Removing;
    RemoveNext();
}

// Why the guest can do without the disk; null when it can't.
const char* GetReasonToSkip(const DiskHandle* disk, DiskMode mode) {
    // The first reason that applies is the one logged. The UUID matters because TellGuest names
    // the disks to the guest by nothing else.
    return mode != DiskMode::Persistent ? "disk is non-persistent"
           : Disk_IsIDE(disk)           ? "disk is IDE"
           : disk->uuidState != DiskUUIDState::Exposed
               ? "parent disk does not expose UUIDs to guest"
               : nullptr;
}

// For the disk device itself: a move refuses hot plug to all others, also one that waits for this
// very snapshot.
FTConfigDevice Parse(const std::string& node) {
    // VERIFY makes a name that can't be parsed fatal. The nodes passed here come from
    // WritableSnapshot_ListFreeNodes, which has them from Disk_FormatName.
    FTConfigDevice place;
    VERIFY(FTConfig_ParseDeviceName(node, &place));
    return place;
}

void HaveAdded(void*, int status, const MsgList& messages) {
    // Comes before the test for null, so that the file set in Add is withdrawn even if the machine
    // has powered off meanwhile.
    Disk_SetWritableSnapshotFile("");
    if (step == nullptr) {
        return;
    }
    // AddNext has already moved position past this item.
    Item* const item = &step->items[step->position - 1];
    if (status != HOTPLUG_DONE) {
        Log("ToolsBackup: failed to hot add node %s.\n", item->newNode.c_str());
        MsgList_Log(messages);
        ConfigDB_ForgetAtPowerOn(item->newNode + ".present");
        // An empty node makes RemoveNext pass over this disk, while those added before it are
        // still unplugged.
        item->newNode.clear();
        return Fail();
    }
    const DiskHandle* const disk = Disk_HandleLookupFromName(item->newNode);
    DiskLibChangeId id;
    // Without active change tracking sinceEpoch stays 0. Otherwise it marks where the guest's own
    // changes begin, and MergeChanges takes only the blocks changed from there on.
    if (Disk_IsOpen(disk) && DiskLib_BlockTrackIsActive(disk->diskLib) &&
        !DiskLib_Failed(DiskLib_BlockTrackGetInfo(disk->diskLib, &id))) {
        item->sinceEpoch = id.epoch;
    }
    AddNext();
}

void Add(Item* item) {
    // Listed anew for each disk, since an earlier addition may have taken a node. The first entry
    // is the lowest free target on the lowest adapter.
    const std::vector<std::string> nodes = WritableSnapshot_ListFreeNodes();
    if (nodes.empty()) {
        Log("ToolsBackup: couldn't find unused disk node, aborting.\n");
        return Fail();
    }
    item->newNode = nodes.front();
    // A fresh UUID tells this disk apart from the machine's own one, which is plugged in at the
    // same time.
    item->uuid = UUID_CreateRandom();
    const char* const node = item->newNode.c_str();
    const char* const old = item->oldNode.c_str();
    DictionaryPtr settings = Dictionary_Create();
    // Builds keys under the new node: for "scsi0:3" and "mode" the key is "scsi0:3.mode".
    const auto set = [&](const std::string& value, const char* key) {
        Dictionary_SetString(settings.get(), value.c_str(), "%s.%s", node, key);
    };
    set(item->path, "fileName");
    set(item->uuid, "uuid");
    set(ConfigDB_GetBool(false, "%s.ctkEnabled", old) ? "TRUE" : "FALSE", "ctkEnabled");
    set(*ConfigDB_GetString("persistent", "%s.mode", old), "mode");
    // The process may be killed meanwhile, and the disk be gone when the machine powers on again.
    ConfigDB_SetAtPowerOn(item->newNode + ".present", "FALSE");
    Log("ToolsBackup: hot adding disk %s to node %s (oldnode %s).\n", item->path.c_str(), node,
        old);
    // Must be set before the hot add starts. HaveAdded empties it whatever the result, so it names
    // a file only while an addition is under way.
    Disk_SetWritableSnapshotFile(item->path);
    const FTConfigDevice place = Parse(item->newNode);
    Disk_HotAdd(false, place.prefix, place.bus, place.unit, std::move(settings), true, HaveAdded,
                nullptr);
}

void TellGuest() {
    std::string message = "vmbackup.snapshotDone";
    // Skipped disks don't appear. If all were skipped, the message still goes out, with no UUIDs
    // behind it.
    for (const Item& item : step->items) {
        if (!item.newNode.empty()) {
            message += " " + *UUID_SpacedToRFC4122(item.uuid);
        }
    }
    Log("ToolsBackup: notification message is \"%s\".\n", message.c_str());
    if (!ToolsBackupSend(message)) {
        Log("ToolsBackup: failed to send notification message to guest.\n");
        return Fail();
    }
    // Set only after the message has gone out. From here nothing happens until
    // WritableSnapshot_Finish or a power-off.
    step->phase = Phase::Waiting;
    Log("ToolsBackup: successfully mounted writable snapshot in guest.\n");
}

// Runs once at the start and again after each successful addition. A skipped disk goes round the
// loop; a disk to be added leaves it through Add. Leaving the loop in any other way than by a
// return ends in Fail, so a backup that is aborted, or a guest that is done before all disks are
// in, makes the step a failed one.
void AddNext() {
    while (!step->failed && !step->guestIsDone && !ToolsBackupIsAborted()) {
        if (step->position == step->items.size()) {
            return TellGuest();
        }
        // Moves on before the checks, so that an item that fails them is also within the range
        // that RemoveNext walks back over. Its newNode is still empty, and it is only logged
        // there.
        Item* const item = &step->items[step->position++];
        const char* const path = item->path.c_str();
        const char* const node = item->oldNode.c_str();
        const DiskHandle* const disk = Disk_HandleLookupFromName(item->oldNode);
        if (disk == nullptr) {
            Log("ToolsBackup: couldn't find disk device for node %s.\n", node);
            break;
        }
        const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(item->oldNode);
        if (!backing) {
            Log("ToolsBackup: could not get parameters for disk %s (at old node %s).\n", path,
                node);
            break;
        }
        const char* const reason = GetReasonToSkip(disk, backing->mode);
        if (reason == nullptr) {
            return Add(item);
        }
        Log("ToolsBackup: skipping hot add of disk %s (at old node %s): %s.\n", path, node, reason);
    }
    Fail();
}

// ---- Putting right -----------------------------------------------------------------------------

// The guest's system gives a disk another signature when it sees two with the same one. The backup
// is to have that of the machine's own disk.
constexpr uint64_t kTableSectors = 34;  // of a GPT, with the MBR
// Stands at the start of the second sector, where the GPT header is. strlen leaves out the
// terminating zero, so eight bytes are compared.
constexpr char kGPTSignature[] = "EFI PART";

// Copies the start of the machine's own disk over that of the snapshot's disk. All 34 sectors are
// read in either case, but for an MBR only the first is written, since the sectors behind it
// aren't part of the table: they may hold data that the guest has changed.
DiskLibError RestorePartitionTable(const char* path, DiskLibHandle* own, DiskLibHandle* snapshot) {
    std::array<uint8_t, kTableSectors * DISKLIB_SECTOR_SIZE> table;
    DiskLibError error = DiskLib_Read(own, 0, kTableSectors, table.data());
    if (DiskLib_Failed(error)) {
        Log("ToolsBackup: Failed to read parent GPT table: %s (%d)\n", DiskLib_Err2String(error),
            error);
        return error;
    }
    const bool isGPT =
        memcmp(table.data() + DISKLIB_SECTOR_SIZE, kGPTSignature, strlen(kGPTSignature)) == 0;
    Log("ToolsBackup: Fixing %s partitioned writable disk '%s'.\n", isGPT ? "GPT" : "MBR", path);
    error = DiskLib_Write(snapshot, 0, isGPT ? kTableSectors : 1, table.data());
    if (DiskLib_Failed(error)) {
        Log("ToolsBackup: Failed to write '%s' : %s (%d)\n", path, DiskLib_Err2String(error),
            error);
    }
    return error;
}

// What the guest has changed on the snapshot's disk differs from the machine's own, and so belongs
// into the next incremental backup. Change ids that the snapshot's disk has given out must lie
// before those to come.
DiskLibError MergeChanges(const Item& item, DiskLibHandle* own, DiskLibHandle* snapshot) {
    const char* const path = item.path.c_str();
    // Both sides must track changes, as one is the source and the other the target of the merge.
    // Otherwise there is nothing to do, which counts as success.
    if (!DiskLib_BlockTrackIsActive(own) || !DiskLib_BlockTrackIsActive(snapshot)) {
        return DISKLIB_SUCCESS;
    }
    if (item.sinceEpoch == 0) {
        Log("ToolsBackup: No epoch on snapshot disk, merging since 1.\n");
    }
    // An epoch of 0 means that HaveAdded couldn't read one. Merging from 1 then takes in more
    // blocks rather than missing some.
    const uint32_t since = std::max(item.sinceEpoch, uint32_t{1});
    DiskLibError error = DiskLib_BlockTrackMerge(snapshot, since, own);
    if (DiskLib_Failed(error)) {
        Log("ToolsBackup: couldn't merge change tracking information from writable snapshot disk "
            "'%s': %s (%d)\n",
            path, DiskLib_Err2String(error), error);
        return error;
    }
    Log("ToolsBackup: Merged change tracking information from writable snapshot disk '%s' since "
        "epoch %u.\n",
        path, since);
    DiskLibChangeId ownId;
    DiskLibChangeId snapshotId;
    error = DiskLib_BlockTrackGetInfo(snapshot, &snapshotId);
    if (!DiskLib_Failed(error)) {
        error = DiskLib_BlockTrackGetInfo(own, &ownId);
    }
    // With own epoch 5 and snapshot epoch 7 it advances by 7 - 5 + 1 = 3, to 8; with both at 5 it
    // advances by 1. The condition also keeps the unsigned subtraction from wrapping. An own epoch
    // that is already greater stays as it is.
    if (!DiskLib_Failed(error) && ownId.epoch <= snapshotId.epoch) {
        error = DiskLib_BlockTrackAdvanceEpoch(own, snapshotId.epoch - ownId.epoch + 1);
    }
    if (DiskLib_Failed(error)) {
        Log("ToolsBackup: Cannot put the change tracking epoch behind that of writable snapshot "
            "'%s': %s (%d)\n",
            path, DiskLib_Err2String(error), error);
    }
    return error;
}

// Blocks for a few sectors, with the VM lock, which keeps the machine's own disk open.
bool PutRight(const Item& item) {
    const char* const path = item.path.c_str();
    const DiskHandle* const own = Disk_HandleLookupFromName(item.oldNode);
    if (!Disk_IsOpen(own)) {
        Log("ToolsBackup: Failed to find disk file, '%s'\n", item.oldNode.c_str());
        return false;
    }
    Log("ToolsBackup: Post-processing writable snapshot disk '%s'.\n", path);
    const std::optional<KeySafeUserRing> keys = ConfigDB_GetAllKeysRing();
    DiskLibHandle* snapshot = nullptr;
    DiskLibError error = DiskLib_Open(item.path, OPEN_LOCK | OPEN_PARENT | OPEN_OBJLIB_FLAG4,
                                      keys ? &*keys : nullptr, &snapshot);
    if (DiskLib_Failed(error)) {
        Log("ToolsBackup: Failed to open writable snapshot disk '%s' for postprocessing : %s "
            "(%d)\n",
            path, DiskLib_Err2String(error), error);
        return false;
    }
    error = RestorePartitionTable(path, own->diskLib, snapshot);
    if (!DiskLib_Failed(error)) {
        error = MergeChanges(item, own->diskLib, snapshot);
    }
    // The disk is closed whatever happened before, and an error from closing counts as well.
    return !DiskLib_Failed(DiskLib_FirstError(error, DiskLib_Close(snapshot)));
}

// ---- Unplugging --------------------------------------------------------------------------------

void End() {
    // Kept aside because `step` goes first: by the time ToolsBackupWritableEnded runs,
    // WritableSnapshot_IsActive is false and a new step could begin.
    const bool failed = step->failed;
    step.reset();
    ToolsBackupWritableEnded(failed);
}

// Goes on to the next disk whatever the result, so one disk that can't be removed doesn't keep the
// others in. When a removal fails, the setting that keeps the disk out at the next power-on stays
// in place.
void HaveRemoved(void*, int status, const MsgList& messages) {
    if (step == nullptr) {
        return;
    }
    Item* const item = &step->items[step->position];
    if (status != HOTPLUG_DONE) {
        Log("ToolsBackup: failed to hot remove node %s.\n", item->newNode.c_str());
        MsgList_Log(messages);
        step->failed = true;
    } else if (ConfigDB_ForgetAtPowerOn(item->newNode + ".present")) {
        ConfigDB_WriteConfig();
    }
    item->newNode.clear();
    if (!step->failed && !ToolsBackupIsAborted() && !PutRight(*item)) {
        Log("ToolsBackup: Failed to fix signature of writable snapshot disk '%s'\n",
            item->path.c_str());
        step->failed = true;
    }
    RemoveNext();
}

// Goes backwards, so the disk added last comes out first. It returns as soon as a removal has been
// started, and HaveRemoved calls it again; at position 0 the step ends.
void RemoveNext() {
    while (step->position > 0) {
        const Item& item = step->items[--step->position];
        const char* const path = item.path.c_str();
        if (!item.newNode.empty()) {
            Log("ToolsBackup: hot removing disk %s from node %s.\n", path, item.newNode.c_str());
            const FTConfigDevice place = Parse(item.newNode);
            return Disk_HotRemove(false, place.prefix, place.bus, place.unit, HaveRemoved, nullptr);
        }
        Log("ToolsBackup: disk %s (at old node %s) wasn't hot added, skipping hot remove.\n", path,
            item.oldNode.c_str());
    }
    End();
}

// As the disk is found in the machine's search path, or else as it is named.
std::string ResolvePath(const std::string& name) {
    std::string base;
    File_GetPathName(name, nullptr, &base);
    const std::string directory = ConfigDB_GetConfigDir().value_or(".");
    const std::string searchPath =
        File_PrependToPath(*ConfigDB_GetString(".", "fileSearchPath"),
                           ConfigDB_GetString(nullptr, "workingDir").value_or("."));
    const std::string full = File_IsFullPath(name) ? name : File_PathJoin(directory, name);
    const std::optional<std::string> found = File_FindFileInSearchPath(base, searchPath, directory);
    return found && File_IsSameFile(*found, full) ? *found : full;
}

}  // namespace

std::vector<std::string> WritableSnapshot_ListFreeNodes() {
    constexpr uint32_t kControllersTarget = 7;
    std::vector<std::string> nodes;
    for (uint32_t adapter = 0; adapter < kStorageAdaptersPerKind; ++adapter) {
        const uint32_t targets =
            HBACommon_IsAdapterPresent(StorageKind::SCSI, adapter)
                ? static_cast<uint32_t>(Disk_GetMaxTargetsOnAdapter(static_cast<int>(adapter)))
                : 0;
        for (uint32_t target = 0; target < targets; ++target) {
            std::string name = Disk_FormatName(StorageKind::SCSI, adapter, target);
            // Target 7 is the SCSI controller's own. Adapters that aren't present have 0 targets
            // and so add nothing.
            if (target != kControllersTarget &&
                !ConfigDB_GetBool(false, "%s.present", name.c_str())) {
                nodes.push_back(std::move(name));
            }
        }
    }
    return nodes;
}

// True also when a step is already running, whose disks stay as they are whatever uid is given. If
// the first disk fails at once, ToolsBackupWritableEnded is called before this returns true; after
// false it isn't called.
bool WritableSnapshot_Start(int32_t uid) {
    if (step != nullptr) {
        Log("ToolsBackup: writable snapshot operation already in progress.\n");
        return true;
    }
    std::vector<SnapshotDisk> disks;
    if (const SnapshotError error =
            Snapshot_GetDisksOfSnapshot(SnapshotQEV_GetMachine(), uid, &disks);
        error.Failed()) {
        Log("ToolsBackup: couldn't get disks belonging to snapshot uid %d (error %d).\n", uid,
            error.type);
        return false;
    }
    step = std::make_unique<Step>();
    for (const SnapshotDisk& disk : disks) {
        step->items.push_back({.path = ResolvePath(disk.fileName), .oldNode = disk.node});
    }
    AddNext();
    return true;
}

bool WritableSnapshot_IsActive() { return step != nullptr; }

// Needs a running step, as `step` is used without a test. During Adding it only leaves the flags
// for AddNext to find after the current hot add; during Removing it can still turn the result into
// a failure.
void WritableSnapshot_Finish(WritableSnapshotResult result) {
    step->failed = step->failed || result == WritableSnapshotResult::Failed;
    step->guestIsDone = true;
    if (step->phase == Phase::Waiting) {
        step->phase = Phase::Removing;
        RemoveNext();
    }
}

void WritableSnapshot_PowerOff() {
    // Moving it out makes `step` null, so a callback that arrives later returns early. No removal
    // is started, and ToolsBackupWritableEnded isn't called.
    const std::unique_ptr<Step> ended = std::move(step);
    if (ended == nullptr) {
        return;
    }
    for (const Item& item : ended->items) {
        if (!item.newNode.empty()) {
            // The dot at the end keeps "scsi0:1." from also matching the keys of "scsi0:10".
            ConfigDB_UnsetByPrefix("%s.", item.newNode.c_str());
            ConfigDB_ForgetAtPowerOn(item.newNode + ".present");
        }
    }
    ConfigDB_WriteConfig();
}
