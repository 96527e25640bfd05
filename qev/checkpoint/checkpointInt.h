// Between the sources of the checkpoint driver. Main thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/checkpointdumper/dumper.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/save.h"
#include "qev/operations/operations.h"

// --- Groups: checkpoint.cc ---

struct CheckpointGroup {
    std::string name;
    CheckpointGroupOps ops = {};
    void* data = nullptr;
    Device* device = nullptr;
    bool saved = false;    // by a save of the changed groups
    bool missing = false;  // from the file that it is being restored from
};

inline constexpr char kCheckpointHeaderGroup[] = "Checkpoint";

CheckpointGroup* Checkpoint_FindGroup(std::string_view name);
// In the order of the table, until `visit` answers false; true when it never has. Groups may come
// and go meanwhile.
bool CheckpointForEachGroup(const std::function<bool(CheckpointGroup&)>& visit);
uint32_t CheckpointNumSavedGroups();  // those with a checkpoint function
void CheckpointClearGroups();
// Calls one of the group's functions with its device locked.
int32_t CheckpointCallLocked(const CheckpointGroup& group,
                             int32_t (*function)(CheckpointState* state, void* data));

// The background part of a save or restore begins, with the first group that has one, and ends.
enum class CheckpointLazy { None, Save, Restore };
void CheckpointLazyBegan(CheckpointLazy what);
void CheckpointLazyEnded();

// --- The record ---

// Data versions. Saves write the oldest one that describes the machine.
enum CheckpointDataVersion : uint32_t {
    CHECKPOINT_VERSION_OLDEST = 7,  // that is restored without a question
    CHECKPOINT_VERSION_PLAIN = 8,
    CHECKPOINT_VERSION_CURRENT = 9,
    CHECKPOINT_VERSION_MEMORY_REGIONS = 10,
    CHECKPOINT_VERSION_EXTENDED_SVGA = 12,
    CHECKPOINT_VERSION_NEWEST = 13,
};

struct CheckpointProgress {
    enum class Kind { None, Blocking, Lazy } kind = Kind::None;
    uint64_t doneBytes = 0;
    uint64_t totalBytes = 0;
    int lastPercent = -1;
    bool cancelled = false;
    void* lazyHandle = nullptr;
};

// The mode is beside it, since other threads ask for that while machines come and go.
struct CheckpointState {
    CheckpointOperation operation = CHECKPOINT_OPERATION_NONE;
    uint32_t dataVersion = CHECKPOINT_VERSION_CURRENT;
    DumperPtr dumper;  // during a save or restore, and until its background part has ended
    CheckpointGroup* currentGroup = nullptr;
    CheckpointProgress progress;

    // The stun.
    CheckpointDoneFn stunDone = nullptr;  // the unstun replaces it
    void* stunData = nullptr;
    bool stunFailed = false;     // the machine is on its way back to running
    int spaceMessage = 0;        // shown while the disks can't be opened for lack of space
    bool hintDelivered = false;  // the storage has been told that the files don't change
    std::vector<CheckpointStunNotifierFn> stunNotifiers;

    CheckpointSaveRequest save;   // the last one
    uint32_t numSavedGroups = 0;  // that it has announced to its file

    std::optional<std::string> restorePath;  // until the file isn't needed any more
    std::string restoredFrom;                // the same, for messages after that
    bool isResume = false;                   // of a suspended state, or of a migrated machine
    bool awaitsGuest = false;                // restored, but the guest may still never run
    bool keepFile = false;                   // the suspended state is still needed

    // The background part of a save or restore.
    CheckpointLazy lazy = CheckpointLazy::None;
    uint32_t numPending = 0;  // groups
    bool lazyCancelled = false;
    bool lazyFailed = false;
    OperationTicket memory;  // while it lasts
};

// The record of the one machine. It is as new while there is none.
extern CheckpointState checkpointState;
extern std::atomic<CheckpointMode> checkpointMode;
