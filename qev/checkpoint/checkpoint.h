// Checkpoints as devices and modules see them: the state that survives a suspend, a snapshot or a
// migration, and bringing the machine to a standstill (a stun).
//
// Every device and module with such state registers a group under a name; Device_Register does so
// for a device with checkpointOps. One function per group serves both directions: it moves its
// fields with the item calls below, which write while the machine is being saved and read while it
// is being restored.
//
//     int32_t Move(CheckpointState* state, void* data) {
//         Checkpoint_Item(state, "control", &chip->control);
//         for (int i = 0; i < kPorts; i++) {
//             Checkpoint_Item(state, {"status", i}, &chip->status[i]);
//         }
//         return CHECKPOINT_DONE;
//     }
//
// What is restored comes from a file: a group checks sizes, counts and positions before it uses
// them. Tests save and restore a group with qev/checkpoint/testing/testCheckpoint.h. Those who save
// a whole machine include qev/checkpoint/save.h and qev/checkpoint/suspend.h.
//
// Everything here runs on the main thread, between power-on and power-off, unless it says
// otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

struct MsgList;
struct CheckpointState;
struct Device;

// --- Groups ---

// What a group's functions answer; any other value below 1 is a failure.
enum CheckpointResult : int32_t {
    CHECKPOINT_CANCELLED = -3,  // by the user
    CHECKPOINT_IO_ERROR = -2,   // the user is told that the failure can be corrected
    CHECKPOINT_CORRUPT = -1,    // a suspended state is discarded without a question
    CHECKPOINT_FAILED = 0,
    CHECKPOINT_DONE = 1,
    // The rest of the group's data is moved in the background, and the checkpoint doesn't end
    // before the group reports that it has been (qev/checkpoint/save.h). Only main memory does so.
    CHECKPOINT_LAZY = 2,
};

// A stun passes through 1, 2, 3 and 6; a power-on from a checkpoint through 4 and 5.
enum CheckpointMode : int32_t {
    CHECKPOINT_MODE_IDLE = 0,
    CHECKPOINT_MODE_STUNNING = 1,  // the virtual CPUs are being stopped
    CHECKPOINT_MODE_STUNNED = 2,   // they are paused; the monitor comes to rest
    CHECKPOINT_MODE_SAVING = 3,    // the machine is paused; item calls write
    CHECKPOINT_MODE_RESTORING = 4,
    CHECKPOINT_MODE_RESTORE_SYNC = 5,
    CHECKPOINT_MODE_CONTINUE_SYNC = 6,
};

// Why the machine is stopped, or what is being restored. Some groups behave differently. The
// numbers are stored in checkpoints.
enum CheckpointOperation : int32_t {
    CHECKPOINT_OPERATION_NONE = 0,
    CHECKPOINT_OPERATION_SUSPEND = 1,
    CHECKPOINT_OPERATION_SNAPSHOT = 2,
    CHECKPOINT_OPERATION_MIGRATION = 3,
    CHECKPOINT_OPERATION_CONSOLIDATION = 12,
    CHECKPOINT_OPERATION_QUIESCE = 13,         // nothing is saved
    CHECKPOINT_OPERATION_CHANGED_GROUPS = 14,  // only groups that have changed are saved
    CHECKPOINT_OPERATION_RESET = 15,           // the devices are reset
};

// The operations of a group. Each slot may be null and is then not called. `data` is what the
// group was registered with.
struct CheckpointGroupOps {
    // Saves or restores the group's state. A group without it is neither saved nor restored. The
    // group's device is locked while it is restored, but not while it is saved.
    int32_t (*checkpoint)(CheckpointState* state, void* data);
    // Called whenever the stopped machine passes a point at which devices must agree; the mode says
    // which. STUNNING: the virtual CPUs have stopped, and the device completes what it has in
    // flight (it may still raise interrupts). RESTORE_SYNC and CONTINUE_SYNC: they are about to
    // run; the latter also follows a stun that a group has made fail. The group's device is locked.
    int32_t (*sync)(CheckpointState* state, void* data);
    // The background part of a lazy save or restore must complete, or be cancelled, now. Answers 1.
    int32_t (*finishLazy)(CheckpointState* state, void* data, bool cancel, bool poweringOff);
    // A save or restore failed, or what was saved is thrown away: undoes what `checkpoint` began,
    // which may not have been called. Answers 1. The group's device is locked.
    int32_t (*abort)(CheckpointState* state, void* data);
    // When only changed groups are saved: whether this one, saved before, must be saved again.
    bool (*saveNeeded)(void* data);
    // Before a migration: 1 when the device can be migrated, else the reason goes to `messages`.
    // The group's device is locked.
    int32_t (*preCheck)(CheckpointState* state, void* data, MsgList* messages);
};
// A saveNeeded for groups that never change.
bool Checkpoint_SaveNotNeeded(void* data);

// `device` may be null; its lock is held around the calls that say so. At most 2,048 groups. They
// are saved, restored and synchronised in the order of registration, in which a new group takes the
// first place that another has left, or that of the group with its name.
void Checkpoint_RegisterGroup(const std::string& name, const CheckpointGroupOps& ops, void* data,
                              Device* device);
// Does nothing for a name that isn't registered.
void Checkpoint_UnregisterGroup(const std::string& name);

// --- What a group may ask ---

// Idle when no machine exists. Any thread.
CheckpointMode Checkpoint_GetMode();
inline bool Checkpoint_IsSaving() { return Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING; }
// True from the beginning of a power-on from a checkpoint until all groups have been read.
inline bool Checkpoint_IsRestoring() { return Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING; }

// Outside a group's functions `state` is theCurrentVM->checkpoint.

CheckpointOperation Checkpoint_GetOperation(const CheckpointState* state);
// True while a group that the checkpoint file doesn't hold is asked to set its defaults.
bool Checkpoint_IsGroupMissing(const CheckpointState* state);
// True when the checkpoint being restored is a suspended state rather than a snapshot.
bool Checkpoint_IsResume(const CheckpointState* state);
// True when a fault-tolerant pair keeps its two machines in step with it.
bool Checkpoint_IsFaultTolerance(const CheckpointState* state);
// The data version of the checkpoint, by which groups recognise older layouts: saves write 8, 10 or
// 12.
uint32_t Checkpoint_GetFileVersion(const CheckpointState* state);
// The group that is being saved or restored.
std::string Checkpoint_GetCurrentGroupName(const CheckpointState* state);
// The full paths of the file that is written or read, and of its companion with the guest's memory.
// Empty when there is none.
std::string Checkpoint_GetFilePath(const CheckpointState* state);
std::string Checkpoint_GetMemFilePath(const CheckpointState* state);
// Whether a block that hasn't changed may be left out: never.
bool Checkpoint_CanSkipBlock(const CheckpointState* state);

// Counts bytes that a group has moved towards the progress that the user sees. CHECKPOINT_DONE, or
// CHECKPOINT_CANCELLED from the moment at which the operation has been cancelled.
int32_t Checkpoint_Progress(CheckpointState* state, uint64_t bytes);

// --- Items ---

// What an item is called within its group: "name", {"name", index} or {"name", index1, index2}. The
// name has 1 to 63 bytes and is borrowed; an index of -1 is none.
struct CheckpointItem {
    CheckpointItem(const char* text) : name(text) {}
    CheckpointItem(const std::string& text) : name(text) {}
    template <typename First, typename Second = int32_t>  // any integer or enum
    CheckpointItem(std::string_view text, First first, Second second = -1)
        : name(text), index1(static_cast<int32_t>(first)), index2(static_cast<int32_t>(second)) {}

    std::string_view name;
    int32_t index1 = -1;
    int32_t index2 = -1;
};

// Each call saves or restores one variable; items are restored in any order, but each only once.
// True on success. When restoring, false means that the item is absent or unreadable and leaves the
// variable as it was. A value that was stored with another width is taken if it fits and its top
// bit is clear. A failure of the file fails the whole checkpoint, whatever the group answers.
bool Checkpoint_Bool(CheckpointState* state, CheckpointItem item, bool* value);
bool Checkpoint_Int8(CheckpointState* state, CheckpointItem item, int8_t* value);
bool Checkpoint_Uint8(CheckpointState* state, CheckpointItem item, uint8_t* value);
bool Checkpoint_Int16(CheckpointState* state, CheckpointItem item, int16_t* value);
bool Checkpoint_Uint16(CheckpointState* state, CheckpointItem item, uint16_t* value);
bool Checkpoint_Int32(CheckpointState* state, CheckpointItem item, int32_t* value);
bool Checkpoint_Uint32(CheckpointState* state, CheckpointItem item, uint32_t* value);
bool Checkpoint_Int64(CheckpointState* state, CheckpointItem item, int64_t* value);
bool Checkpoint_Uint64(CheckpointState* state, CheckpointItem item, uint64_t* value);
bool Checkpoint_Double(CheckpointState* state, CheckpointItem item, double* value);
// The call for the type of the variable: an integer, a bool, or an enum as its underlying type.
template <typename Value>
bool Checkpoint_Item(CheckpointState* state, CheckpointItem item, Value* value) {
    if constexpr (std::is_enum_v<Value>) {
        auto number = static_cast<std::underlying_type_t<Value>>(*value);
        const bool done = Checkpoint_Item(state, item, &number);
        *value = static_cast<Value>(number);
        return done;
    } else if constexpr (std::is_same_v<Value, bool>) {
        return Checkpoint_Bool(state, item, value);
    } else if constexpr (std::is_same_v<Value, int8_t>) {
        return Checkpoint_Int8(state, item, value);
    } else if constexpr (std::is_same_v<Value, uint8_t>) {
        return Checkpoint_Uint8(state, item, value);
    } else if constexpr (std::is_same_v<Value, int16_t>) {
        return Checkpoint_Int16(state, item, value);
    } else if constexpr (std::is_same_v<Value, uint16_t>) {
        return Checkpoint_Uint16(state, item, value);
    } else if constexpr (std::is_same_v<Value, int32_t>) {
        return Checkpoint_Int32(state, item, value);
    } else if constexpr (std::is_same_v<Value, uint32_t>) {
        return Checkpoint_Uint32(state, item, value);
    } else if constexpr (std::is_same_v<Value, int64_t>) {
        return Checkpoint_Int64(state, item, value);
    } else if constexpr (std::is_same_v<Value, uint64_t>) {
        return Checkpoint_Uint64(state, item, value);
    } else {
        static_assert(std::is_same_v<Value, double>, "use the call for blocks, strings or pages");
        return Checkpoint_Double(state, item, value);
    }
}

// Moves items under common indices.
//
//     const CheckpointItems item(state, queue);
//     item("head", &ring.head);                // {"head", queue}
//     item.Each("address", ring.addresses);    // {"address", queue, 0}, {"address", queue, 1} …
class CheckpointItems {
  public:
    explicit CheckpointItems(CheckpointState* state, int index1 = -1, int index2 = -1)
        : state_(state), index1_(index1), index2_(index2) {}

    template <typename Value>
    bool operator()(std::string_view name, Value* value) const {
        return Checkpoint_Item(state_, CheckpointItem(name, index1_, index2_), value);
    }

    // An item for each element, under the next free index. False at the first that is missing.
    template <typename Elements>
    bool Each(std::string_view name, Elements&& elements) const {
        for (int i = 0; auto& element : elements) {
            const CheckpointItems item =
                index1_ < 0 ? CheckpointItems(state_, i++) : CheckpointItems(state_, index1_, i++);
            if (!item(name, &element)) {
                return false;
            }
        }
        return true;
    }

  private:
    CheckpointState* const state_;
    const int index1_;
    const int index2_;
};

// Narrow variables that are stored with 32 bits.
bool Checkpoint_Uint8As32(CheckpointState* state, CheckpointItem item, uint8_t* value);
bool Checkpoint_Uint16As32(CheckpointState* state, CheckpointItem item, uint16_t* value);

// Page numbers are stored with 32 bits, unless the machine has more of them ("mmu.pa44").
extern bool cptUse32;
// A number or a count of pages, the number of a guest-physical page, and several of either.
bool Checkpoint_PageNum(CheckpointState* state, CheckpointItem item, uint64_t* page);
bool Checkpoint_PPN(CheckpointState* state, CheckpointItem item, uint64_t* page);
bool Checkpoint_PageNumArray(CheckpointState* state, CheckpointItem item,
                             std::span<uint64_t> pages);

// An absent string is not written and answers false. A restored one is valid UTF-8; the variable is
// absent when the call fails.
bool Checkpoint_String(CheckpointState* state, CheckpointItem item,
                       std::optional<std::string>* value);

// Where the data of a block starts in the file; the values are masks.
enum class CheckpointAlignment : uint32_t { None = 0, Page = 0xFFF, Memory = 0xFFFF };

// `length` bytes at `buffer`. When a block of another length was stored, the smaller number of
// bytes is restored.
bool Checkpoint_Block(CheckpointState* state, CheckpointItem item, void* buffer, uint64_t length,
                      CheckpointAlignment alignment = CheckpointAlignment::None);
// The same, but false without moving anything when only changed groups are saved.
bool Checkpoint_OptionalBlock(CheckpointState* state, CheckpointItem item, void* buffer,
                              uint64_t length,
                              CheckpointAlignment alignment = CheckpointAlignment::None);
// For large blocks, which count towards the progress: a CheckpointResult.
int32_t Checkpoint_BlockWithProgress(CheckpointState* state, CheckpointItem item, void* buffer,
                                     uint64_t length,
                                     CheckpointAlignment alignment = CheckpointAlignment::None);
// Leaves room for a block that is filled in later. Does nothing when restoring.
bool Checkpoint_ReserveBlock(CheckpointState* state, CheckpointItem item, uint64_t length,
                             CheckpointAlignment alignment = CheckpointAlignment::None);

// Whether the group that is being restored holds the item, which can still be read afterwards.
bool Checkpoint_HasItem(CheckpointState* state, CheckpointItem item);

// --- Stunning ---

// `result` is 1 on success, below 1 on failure.
using CheckpointDoneFn = void (*)(void* data, int result);
enum CheckpointStunFlags : uint32_t {
    CHECKPOINT_STUN_RETRY = 0x1,  // waits while another operation is in progress
};
// Brings the machine to a standstill between two instructions of the guest. `done` is called when
// it stands, or with a failure, possibly before this returns, when it runs on; messages tell why.
// It isn't called when the machine powers off first.
void CheckpointStun(CheckpointOperation operation, uint32_t flags, CheckpointDoneFn done,
                    void* data);
// Lets it run on. `done` (may be null) is called when it does, or when it must power off instead.
void Checkpoint_Unstun(CheckpointDoneFn done, void* data);

// Asked before every stun until the machine powers off, in the order in which they were added.
// False, with a pending message, refuses the stun.
using CheckpointStunNotifierFn = bool (*)(CheckpointOperation operation);
void Checkpoint_AddStunNotifier(CheckpointStunNotifierFn notifier);

// Lets the monitor take requests that it refuses while it is paused: before a reset of the devices.
void Checkpoint_ClearRestrictedAdd();
bool Checkpoint_RestrictedAddIsClear();

// Runs `operation` while the machine is paused and all I/O is complete. `done` is called when the
// machine runs again; `stunned` is false, after a message to the user, when that wasn't possible.
using CheckpointDiskOpDoneFn = void (*)(void* data, bool stunned);
void Checkpoint_StunForDiskOp(void (*operation)(void* data), CheckpointDiskOpDoneFn done,
                              void* data);

// --- Suspending ---

enum SuspendError : int {
    SUSPEND_E_SUCCESS = 0,
    SUSPEND_E_UNKNOWN = 1,
    SUSPEND_E_VERSION = 2,
    SUSPEND_E_DISABLED = 3,  // by the machine's configuration
    SUSPEND_E_STATE = 4,
    SUSPEND_E_INVAL = 5,
    SUSPEND_E_CONFIG = 6,
    SUSPEND_E_NOSPACE = 7,
    SUSPEND_E_NOPERM = 8,
    SUSPEND_E_LARGEFILES = 9,
    SUSPEND_E_CHECKPOINT = 10,
    SUSPEND_E_CANCELLED = 11,
};
const char* Checkpoint_SuspendErrorText(int error);  // in English

enum CheckpointSuspendFlags : uint32_t {
    CHECKPOINT_SUSPEND_QUIET = 0x1,            // a failure is logged, but not shown
    CHECKPOINT_SUSPEND_FAST = 0x2,             // another process takes the machine over
    CHECKPOINT_SUSPEND_NOT_CANCELLABLE = 0x4,  // by the user
};
// `error` is a SuspendError.
using CheckpointSuspendDoneFn = void (*)(void* data, int error);
// Saves the machine into its suspend file, records that in the configuration and powers off; after
// a failure the machine runs on. `done` may be null.
void Checkpoint_Suspend(uint32_t flags, CheckpointSuspendDoneFn done, void* data);
// `progress` is called while the state is saved; false cancels the suspend.
using CheckpointProgressFn = bool (*)(void* data, uint64_t doneBytes, uint64_t totalBytes);
void Checkpoint_SuspendEx(uint32_t flags, CheckpointProgressFn progress, void* progressData,
                          CheckpointSuspendDoneFn done, void* data);

// Suspends the machine and resumes it at once in this process. False when that couldn't start; when
// it is under way already nothing more happens, and `done` isn't called.
[[nodiscard]] bool Checkpoint_SuspendResume(CheckpointSuspendDoneFn done, void* data);
// The power-on of such a resume has failed: has the next one try again. False when there is no
// saved state any more.
[[nodiscard]] bool Checkpoint_ResumeAgain();
// Such a suspend is under way: a reset must power the machine off and on.
bool Checkpoint_IsSuspendResumeActive();

// The saved state that the configuration names for the next power-on. Also without a machine.
struct CheckpointStateFile {
    std::string path;  // as configured, when the file isn't found
    bool readOnly;     // of a snapshot; a suspended state is used up by its resume
};
std::optional<CheckpointStateFile> Checkpoint_FindVMStateFile();

// --- For the main loop and the monitor interface ---

// True, once, after a stun has asked for the virtual CPUs to stop: the main loop passes that on.
bool Checkpoint_TakeStunRequest();
// The monitor has reached the mode that was asked for.
void Checkpoint_ProcessMode(CheckpointMode mode);
// Completes, or cancels, what a lazy save or restore has left to do.
void Checkpoint_FinishLazy(bool cancel, bool poweringOff);
