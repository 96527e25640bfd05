// Saving a whole paused machine, and groups that go on with their part in the background.
//
// Main thread, between power-on and power-off.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/checkpointdumper/dumper.h"
#include "qev/checkpoint/checkpoint.h"

enum CheckpointSaveFlags : uint32_t {
    CHECKPOINT_SAVE_QUIET = 0x1,  // pending messages go to the log when the save ends
    CHECKPOINT_SAVE_LAZY = 0x2,   // memory may be written while the machine runs again
    CHECKPOINT_SAVE_CANCELLABLE = 0x4,
};

struct CheckpointSaveRequest {
    std::string path;
    std::optional<std::string> snapshotName;  // shown with the progress
    DumperOpenFn open = nullptr;              // null: CheckpointDefaultDumperOpen
    uint32_t flags = 0;
    CheckpointProgressFn progress = nullptr;  // may be null
    void* progressData = nullptr;
    // Gets the result of a save that has answered CHECKPOINT_LAZY, unless its caller has completed
    // it while the machine still stood. May be null.
    CheckpointDoneFn done = nullptr;
    void* doneData = nullptr;
};

// Opens a file of the machine, which is encrypted if the machine is.
void* CheckpointDefaultDumperOpen(Dumper* dumper, const std::string& path, DumperAccess access,
                                  void* userData);

// Writes the groups into a file, in mode SAVING: all of them, or those that have changed where that
// is the stun's operation. Answers a CheckpointResult, and after a failure the file's error code in
// `*ioError`, if it has one; the groups have then been aborted, and the file can't be restored.
[[nodiscard]] int32_t Checkpoint_Save(const CheckpointSaveRequest& request, uint64_t* ioError);
// Throws away what has been saved: each group undoes its part, and ends what it does in the
// background without a report.
void Checkpoint_AbortGroups();
// Cancels what a save that allows it does in the background. False when there is no such save.
bool Checkpoint_CancelLazy();
// Whether memory is being saved or restored while the machine runs.
bool Checkpoint_IsLazySaving();
bool Checkpoint_IsLazyRestoring();
// Before a migration: the first objection of a group, or CHECKPOINT_DONE.
[[nodiscard]] int32_t Checkpoint_PreCheck(MsgList* messages);

// Calls `visit` with the name of every group, in their order, until it answers false.
bool CheckpointIterateGroups(bool (*visit)(void* data, const std::string& name), void* data);

// --- For groups that work in the background ---

bool Checkpoint_IsLazySave(const CheckpointState* state);  // the save asks for that
// The file that is being written or read. Null when there is none.
Dumper* Checkpoint_GetDumper(const CheckpointState* state);
struct CheckpointBytes {
    uint64_t done;
    uint64_t total;
};
CheckpointBytes Checkpoint_GetProgress(const CheckpointState* state);
// Once for each group that has answered CHECKPOINT_LAZY, with the result of its background part.
// The machine powers off when a restore has failed.
void Checkpoint_LazySaveDone(int32_t result);
void Checkpoint_LazyRestoreDone(int32_t result);
