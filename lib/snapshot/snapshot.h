// The snapshots of a machine: a tree of states to which it can go back.
//
// A snapshot keeps the files of the machine's disks as they are: the machine runs on with new
// children of them. Its state file (".vmsn") has the machine's configuration and NVRAM, and with
// device state also the running guest. The tree is in the database, a dictionary beside the
// machine's configuration (".vmsd"; lib/snapshot/snapshotInt.h has its keys).
//
// Disks that are independent of snapshots stay as they are throughout.
//
// Every operation may be killed at any moment: the machine then starts with what it had before, or
// with the result. For that they all write in one order: new disk files, the configuration, the
// database, deletions.
//
// Calls read all files anew, and block. Outputs are empty unless a call succeeds. Main thread, with
// the machine's disks closed wherever a call changes them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/checkpointdumper/dumper.h"
#include "lib/dict/dictionary.h"
#include "lib/misc/descriptor.h"
#include "lib/snapshot/snapshotError.h"

class CfgView;
struct KeyLocatorState;
struct KeySafeUserRing;
struct MsgList;

// A machine is named by the path of its configuration. The locator state and the ring, which may be
// null, open an encrypted one.
struct SnapshotMachine {
    std::string configPath;
    KeyLocatorState* keyLocator = nullptr;
    const KeySafeUserRing* ring = nullptr;
};

// ---- The process -------------------------------------------------------------------------------

// A process that runs a machine has the configuration in memory, which would undo edits of the
// file: the library then reads and changes it through these. All are set.
struct SnapshotConfigStore {
    std::string (*path)();     // of the configuration; empty without one
    DictionaryPtr (*clone)();  // unlocked
    // Sets strings, by name, and writes the file. After a failure nothing has changed.
    struct Setting {
        std::string name;
        std::string value;
    };
    bool (*change)(std::span<const Setting> settings);
    bool (*replace)(Dictionary* config);  // as a whole, in the file and in memory
};

// Starts the disk library. Null: no machine runs in this process. Counted, as DiskLib_Init is.
[[nodiscard]] bool Snapshot_Init(const SnapshotConfigStore* store);
void Snapshot_Exit();

// ---- The tree ----------------------------------------------------------------------------------

enum class SnapshotType : int32_t { PoweredOff = 0, PoweredOn = 1, Suspended = 2 };

struct SnapshotTree {
    static constexpr int kNone = -1;  // of indices

    struct Node {
        int32_t uid = 0;
        std::string displayName;
        std::string description;
        std::string backupManifest;
        std::vector<std::string> clones;
        SnapshotType type = SnapshotType::PoweredOff;
        int32_t clientFlags = 0;
        std::vector<int32_t> tiers;  // the rolling tiers that hold it
        int64_t createTime = 0;      // Unix time
        std::vector<std::string> diskFiles;
        int parent = kNone;
        int nextSibling = kNone;
        int firstChild = kNone;
    };
    std::vector<Node> nodes;  // the oldest first
    int current = kNone;      // what the machine's disks build on
    int32_t helperUid = 0;
    std::vector<int32_t> mru;  // the snapshots used last
    bool needConsolidate = false;
    bool hasIndependentDisks = false;
};
SnapshotError Snapshot_GetTree(const SnapshotMachine& machine, SnapshotTree* tree);
// Of the file that lists the snapshots; a machine without any may lack it.
std::string Snapshot_GetDatabasePath(const SnapshotMachine& machine);

// The snapshot that a process was taking when it died, or 0: the next power-on deletes it.
SnapshotError Snapshot_GetHelperUID(const SnapshotMachine& machine, int32_t* uid);

struct SnapshotInfo {
    std::string displayName;
    std::string description;
    int32_t clientFlags = 0;
};
// Without `tiers` the snapshot stays in those that it is in.
SnapshotError Snapshot_SetInfo(const SnapshotMachine& machine, int32_t uid,
                               const SnapshotInfo& info,
                               const std::optional<std::vector<int32_t>>& tiers = {});
// Puts the snapshot first in the list of those used last, which keeps at most `maxItems`.
SnapshotError Snapshot_PushMRU(const SnapshotMachine& machine, int32_t uid, int32_t maxItems);
SnapshotError Snapshot_SetBackupManifest(const SnapshotMachine& machine, int32_t uid,
                                         const std::string& fileName);

// ---- Taking ------------------------------------------------------------------------------------

enum SnapshotTakeFlags : uint32_t {
    // The guest still writes to the snapshot's disks: each gets a second child, which belongs to
    // the snapshot. Until it is committed there is no other take or revert.
    SNAPSHOT_TAKE_UNCOMMITTED = 0x1,
};

// Without device state. `messages` may be null.
SnapshotError Snapshot_Take(const SnapshotMachine& machine, const SnapshotInfo& info,
                            uint32_t flags, int32_t* uid, MsgList* messages);

// With device state, in two steps. The caller writes the state file in between.
struct SnapshotTake {
    int32_t uid = 0;
    std::string stateFile;  // its full path
};
SnapshotError Snapshot_TakeBegin(const SnapshotMachine& machine, const SnapshotInfo& info,
                                 SnapshotTake* take);
// StillWritten: memory goes on being saved. Snapshot_CommitSnapshot tells when it has been, and a
// process that dies before leaves no snapshot. After a failure the take is still to be aborted.
enum class SnapshotStateFile { Complete, StillWritten };
SnapshotError Snapshot_TakeEnd(const SnapshotMachine& machine, const SnapshotTake& take,
                               SnapshotStateFile state, MsgList* messages);
// Removes what there is of it.
void Snapshot_TakeAbort(const SnapshotMachine& machine, const SnapshotTake& take);

SnapshotError Snapshot_CommitSnapshot(const SnapshotMachine& machine, int32_t uid);
// INVAL when nothing is uncommitted.
SnapshotError Snapshot_RollbackSnapshot(const SnapshotMachine& machine, int32_t uid);

// Writes the configuration and the NVRAM into the group that is open in a state file.
SnapshotError Snapshot_SaveConfigToCheckpoint(const SnapshotMachine& machine, Dumper* dumper);
inline constexpr char kSnapshotCheckpointGroup[] = "Snapshot";

// ---- Deleting and reverting --------------------------------------------------------------------

enum class SnapshotChildren { Keep, Delete };
// Children that are kept move up. Disk files on which something builds stay for the consolidation.
SnapshotError Snapshot_Delete(const SnapshotMachine& machine, std::span<const int32_t> uids,
                              SnapshotChildren children);

// The machine is powered off. It goes on from the snapshot at its next power-on; what its disks
// hold that no snapshot has is lost.
SnapshotError Snapshot_Revert(const SnapshotMachine& machine, int32_t uid);
// The same for a machine that may be running, and would be powered off for it. `room` gets what the
// revert needs of the host's disks: others can't use it until it is destroyed, just before the
// revert. It may be null, as `messages`.
using SnapshotRoom = std::vector<Descriptor>;
SnapshotError Snapshot_IsRevertAllowed(const SnapshotMachine& machine, int32_t uid,
                                       MsgList* messages, SnapshotRoom* room = nullptr);

// ---- Files -------------------------------------------------------------------------------------

// The full paths of files that exist: those of a suspended state, of NVRAM and database, of the
// machine's own disks, and of one snapshot.
SnapshotError Snapshot_GetSuspendFiles(const SnapshotMachine& machine,
                                       std::vector<std::string>* paths);
SnapshotError Snapshot_GetConfigFiles(const SnapshotMachine& machine,
                                      std::vector<std::string>* paths);
SnapshotError Snapshot_GetBaseDisks(const SnapshotMachine& machine,
                                    std::vector<std::string>* paths);
SnapshotError Snapshot_GetFilesForSnapshot(const SnapshotMachine& machine, int32_t uid,
                                           std::vector<std::string>* paths);

struct SnapshotDisk {
    std::string node;      // "scsi0:0"
    std::string fileName;  // as configured
};
SnapshotError Snapshot_GetDisks(const SnapshotMachine& machine, std::vector<SnapshotDisk>* disks);
SnapshotError Snapshot_GetDisksOfSnapshot(const SnapshotMachine& machine, int32_t uid,
                                          std::vector<SnapshotDisk>* disks);
// Whether snapshots leave out a disk of the configuration.
bool Snapshot_HasIndependentDisks(CfgView* config);

// The full paths of disk files that the machine mustn't write to: a snapshot has them, or the
// newest file of a disk that was unplugged builds on them. The second is that file's path, or
// empty.
SnapshotError Snapshot_GetNeededDisks(const SnapshotMachine& machine,
                                      std::map<std::string, std::string>* needed);

// A free path for a new child of the disk, in its directory or with `notWithParent` in the working
// directory; empty when there is none.
std::optional<std::string> Snapshot_MakeChildDiskName(const std::string& diskPath,
                                                      const std::string& searchPath,
                                                      const std::string& workingDir,
                                                      bool notWithParent);

// Where an encrypted machine keeps a setting, by how its name begins.
CfgSection Snapshot_GetConfigKeySection(std::string_view key);
