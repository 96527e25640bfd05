// Checkpoint groups: the state that survives a suspend, a snapshot or a migration.
//
// Every device and module with such state registers a group under a name. One function per group
// serves both directions: it moves its fields with the item calls below, which write while the
// machine is being saved and read while it is being restored.
//
// Everything here runs on the main thread, between power-on and power-off, unless it says
// otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct MsgList;
struct CheckpointState;
struct Device;

// What a group's checkpoint function answers; any other value below 1 is a failure.
enum CheckpointResult : int32_t {
    CHECKPOINT_CANCELLED = -3,  // by the user
    CHECKPOINT_IO_ERROR = -2,
    CHECKPOINT_FAILED = 0,
    CHECKPOINT_DONE = 1,
    CHECKPOINT_LAZY = 2,  // the rest of the group's data is moved in the background
};

enum CheckpointMode : int32_t {
    CHECKPOINT_MODE_IDLE = 0,
    CHECKPOINT_MODE_STUNNING = 1,  // the virtual CPUs are being stopped
    CHECKPOINT_MODE_STUNNED = 2,   // they stand; the monitor comes to rest
    CHECKPOINT_MODE_SAVING = 3,    // item calls write
    CHECKPOINT_MODE_RESTORING = 4,
    CHECKPOINT_MODE_RESTORE_SYNC = 5,
    CHECKPOINT_MODE_CONTINUE_SYNC = 6,
};

// The operations of a group. Each slot may be null and is then not called. `data` is what the
// group was registered with.
struct CheckpointGroupOps {
    // Moves the group's state. A group without it is neither saved nor restored.
    int32_t (*checkpoint)(CheckpointState* state, void* data);
    // Called whenever the stopped machine passes a point at which devices must agree: after the
    // virtual CPUs stopped, after a restore, and before they run again. 1 is success. The group's
    // device is locked.
    int32_t (*sync)(CheckpointState* state, void* data);
    // The background part of a lazy save or restore must complete, or be cancelled, now. Answers 1.
    int32_t (*finishLazy)(CheckpointState* state, void* data, bool cancel, bool poweringOff);
    // A save or restore failed, or what was saved is thrown away: undoes what `checkpoint` began.
    // Answers 1. The group's device is locked.
    int32_t (*abort)(CheckpointState* state, void* data);
    // When only changed groups are saved: whether this one, saved before, must be saved again.
    bool (*saveNeeded)(void* data);
    // Before a migration: 1 when the device can be migrated, else the reason goes to `messages`.
    // The group's device is locked.
    int32_t (*preCheck)(CheckpointState* state, void* data, MsgList* messages);
};

// `device` may be null; its lock is held around the calls that say so. Names are unique; at most
// 2,048 groups. Groups are saved in the order of registration.
void Checkpoint_RegisterGroup(const std::string& name, const CheckpointGroupOps& ops, void* data,
                              Device* device);
void Checkpoint_UnregisterGroup(const std::string& name);

// The mode of the machine's checkpoint record; idle when no machine exists. Any thread.
CheckpointMode Checkpoint_GetMode();
// True while a group that the checkpoint file doesn't hold is asked to set its defaults.
bool Checkpoint_IsGroupMissing(const CheckpointState* state);
// True when the checkpoint being restored is a suspended state rather than a snapshot.
bool Checkpoint_IsResume(const CheckpointState* state);
// True when a fault-tolerant pair keeps its two machines in step with it.
bool Checkpoint_IsFaultTolerance(const CheckpointState* state);

// --- Suspending and stopping ---

// Why the machine is stopped, or what is being restored. Some groups behave differently.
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
CheckpointOperation Checkpoint_GetOperation(const CheckpointState* state);

// `result` is 1 on success, below 1 on failure.
using CheckpointDoneFn = void (*)(void* data, int result);
enum CheckpointStunFlags : uint32_t {
    CHECKPOINT_STUN_RETRY = 0x1,  // waits while another operation is in progress
};
// Brings the machine to a standstill between two instructions of the guest. `done` is called when
// it stands, or, possibly before this returns, when that was refused; messages tell why.
void CheckpointStun(CheckpointOperation operation, uint32_t flags, CheckpointDoneFn done,
                    void* data);
// Lets it run on. `done` (may be null) is called when it does.
void Checkpoint_Unstun(CheckpointDoneFn done, void* data);
// Lets the monitor take requests that it refuses while it stands: before a reset of the devices.
void Checkpoint_ClearRestrictedAdd();

// Suspends the machine and resumes it at once in this process. `done` gets 0 or a suspend error.
// False when that couldn't start; when it is under way already nothing more happens.
[[nodiscard]] bool Checkpoint_SuspendResume(CheckpointDoneFn done, void* data);

// Suspend errors, as far as callers treat them differently.
inline constexpr int kSuspendDisabled = 3;           // by the machine's configuration
const char* Checkpoint_SuspendErrorText(int error);  // in English

enum CheckpointSuspendFlags : uint32_t {
    CHECKPOINT_SUSPEND_QUIET = 0x1,
    CHECKPOINT_SUSPEND_FAST = 0x2,           // another process takes the machine over
    CHECKPOINT_SUSPEND_NOT_CANCELLABLE = 4,  // by the user
};
// Starts a suspend. `done` (may be null) gets 0 on success, else a suspend error.
void Checkpoint_Suspend(uint32_t flags, void (*done)(void* data, int error), void* data);
// `progress` is called while the state is saved; false cancels the suspend.
using CheckpointProgressFn = bool (*)(void* data, uint64_t doneBytes, uint64_t totalBytes);
void Checkpoint_SuspendEx(uint32_t flags, CheckpointProgressFn progress, void* progressData,
                          void (*done)(void* data, int error), void* data);

// The file of a suspended state that the machine is to resume from.
struct CheckpointSuspendedState {
    std::string path;
    bool readOnly;
};
std::optional<CheckpointSuspendedState> Checkpoint_GetSuspendedState();

// The monitor has reached the mode that was asked for.
void Checkpoint_ProcessMode(CheckpointMode mode);
// True, once, after the layer has asked for the virtual CPUs to stop: the main loop passes that on.
bool Checkpoint_TakeStunRequest();
// The virtual CPUs have stopped for good: completes what a lazy save or restore has left.
void Checkpoint_FinishLazy(bool cancel, bool poweringOff);
// A reset must power the machine off and on.
bool Checkpoint_ResetNeedsPowerCycle();

// --- Items ---

// Each call saves or restores one named variable. The name has 1 to 63 bytes; an index of -1 means
// none, and the second goes only with the first. True on success; when restoring, false means that
// the item is absent or unreadable and leaves the variable as it was.
bool Checkpoint_Bool(CheckpointState* state, const char* name, int index1, int index2, bool* value);
bool Checkpoint_Int8(CheckpointState* state, const char* name, int index1, int index2,
                     int8_t* value);
bool Checkpoint_Uint8(CheckpointState* state, const char* name, int index1, int index2,
                      uint8_t* value);
bool Checkpoint_Int16(CheckpointState* state, const char* name, int index1, int index2,
                      int16_t* value);
bool Checkpoint_Uint16(CheckpointState* state, const char* name, int index1, int index2,
                       uint16_t* value);
bool Checkpoint_Int32(CheckpointState* state, const char* name, int index1, int index2,
                      int32_t* value);
bool Checkpoint_Uint32(CheckpointState* state, const char* name, int index1, int index2,
                       uint32_t* value);
bool Checkpoint_Int64(CheckpointState* state, const char* name, int index1, int index2,
                      int64_t* value);
bool Checkpoint_Uint64(CheckpointState* state, const char* name, int index1, int index2,
                       uint64_t* value);
bool Checkpoint_Double(CheckpointState* state, const char* name, int index1, int index2,
                       double* value);
// The number of a guest page; takes 32 bits where the machine has no more of them ("mmu.pa44").
bool Checkpoint_PPN(CheckpointState* state, const char* name, int index1, int index2,
                    uint64_t* page);

// An absent string is not written and answers false; a restored one is valid UTF-8.
bool Checkpoint_String(CheckpointState* state, const char* name, int index1, int index2,
                       std::optional<std::string>* value);

// `length` bytes at `buffer`. `alignmentMask` 4095 makes the data start at a multiple of 4,096
// bytes in the file, -1 anywhere. True when every byte was moved.
bool Checkpoint_Block(CheckpointState* state, const char* name, int index1, int index2,
                      void* buffer, int64_t length, int32_t alignmentMask);
