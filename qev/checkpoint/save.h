// Saving a whole machine that stands, and groups that go on with their part in the background.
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
    // Gets the result of a save that has answered CHECKPOINT_LAZY, unless a later stun has had to
    // complete it first. May be null.
    CheckpointDoneFn done = nullptr;
    void* doneData = nullptr;
};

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
