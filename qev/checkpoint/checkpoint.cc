// The table of groups, the machine's record, and what groups ask of it.
#include "qev/checkpoint/checkpoint.h"

#include <algorithm>
#include <memory>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/main/device/device.h"

// Keeps the table of checkpoint groups and the single record that the save and restore code
// shares. Modules register groups by name, and passes over the table visit them in place order and
// call their functions, with the device locked where CheckpointCallLocked is used. The question
// functions ignore their argument and read the shared record, so their answers change as an
// operation moves on.
CheckpointState checkpointState;
std::atomic<CheckpointMode> checkpointMode = CHECKPOINT_MODE_IDLE;
bool cptUse32 = false;

namespace {

constexpr size_t kMaxGroups = 2048;

// A free place has no name. Records are never freed, so a pass can hold on to one while it runs the
// poll loop, in which the group may be unregistered.
std::vector<std::unique_ptr<CheckpointGroup>> groups;

// A linear search for the first match. The empty name matches a free place, which registration
// relies on, so other callers must rule it out first.
CheckpointGroup* FindPlace(std::string_view name) {
    const auto found =
        std::ranges::find_if(groups, [name](const auto& group) { return group->name == name; });
    return found == groups.end() ? nullptr : found->get();
}

}  // namespace

// --- Groups ---

void Checkpoint_RegisterGroup(const std::string& name, const CheckpointGroupOps& ops, void* data,
                              Device* device) {
    VERIFY(!name.empty());
    // The name is looked up before a free place, or a group registered twice could end up in two
    // places. With A, B, C in the table, removing B and adding D gives A, D, C.
    CheckpointGroup* place = FindPlace(name);
    if (place == nullptr) {
        place = FindPlace("");
    }
    if (place == nullptr) {
        // Only growth is limited: reusing a place works even when the table is full.
        VERIFY(groups.size() < kMaxGroups);
        place = groups.emplace_back(std::make_unique<CheckpointGroup>()).get();
    }
    *place = {.name = name, .ops = ops, .data = data, .device = device};
}

void Checkpoint_UnregisterGroup(const std::string& name) {
    // The lookup refuses an empty name, so that can't pick a free place here.
    if (CheckpointGroup* const group = Checkpoint_FindGroup(name)) {
        *group = {};
    }
}

CheckpointGroup* Checkpoint_FindGroup(std::string_view name) {
    return name.empty() ? nullptr : FindPlace(name);
}

bool CheckpointForEachGroup(const std::function<bool(CheckpointGroup&)>& visit) {
    // An index and a fresh size each round, since `visit` may register a group and make the vector
    // reallocate. A group appended meanwhile is still visited.
    for (size_t i = 0; i < groups.size(); i++) {
        if (!groups[i]->name.empty() && !visit(*groups[i])) {
            return false;
        }
    }
    return true;
}

bool CheckpointIterateGroups(bool (*visit)(void* data, const std::string& name), void* data) {
    return CheckpointForEachGroup([=](const CheckpointGroup& group) {
        const bool ok = visit(data, group.name);
        if (!ok) {
            Log("CPT: %s: Callback failed on %s\n", "CheckpointIterateGroups", group.name.c_str());
        }
        return ok;
    });
}

uint32_t CheckpointNumSavedGroups() {
    // Free places needn't be skipped, as clearing one also nulls its functions.
    return static_cast<uint32_t>(std::ranges::count_if(
        groups, [](const auto& group) { return group->ops.checkpoint != nullptr; }));
}

void CheckpointClearGroups() {
    for (const auto& group : groups) {
        *group = {};
    }
}

int32_t CheckpointCallLocked(const CheckpointGroup& group,
                             int32_t (*function)(CheckpointState* state, void* data)) {
    // Copied first: the function may unregister its own group, which empties `group.device`, and
    // the unlock must get the device that was locked.
    Device* const device = group.device;
    Device_Lock(device);
    const int32_t result = function(&checkpointState, group.data);
    Device_Unlock(device);
    return result;
}

bool Checkpoint_SaveNotNeeded(void*) { return false; }

// --- Questions ---
//
// There is one record, so these answer for it also where a module has no machine to take it from.

CheckpointMode Checkpoint_GetMode() { return checkpointMode; }

CheckpointOperation Checkpoint_GetOperation(const CheckpointState*) {
    return checkpointState.operation;
}

bool Checkpoint_IsGroupMissing(const CheckpointState*) {
    // Between groups there is no current one, and the answer is false.
    return checkpointState.currentGroup != nullptr && checkpointState.currentGroup->missing;
}

bool Checkpoint_IsResume(const CheckpointState*) { return checkpointState.isResume; }

bool Checkpoint_IsFaultTolerance(const CheckpointState*) {
    return checkpointState.operation == CHECKPOINT_OPERATION_CHANGED_GROUPS;
}

uint32_t Checkpoint_GetFileVersion(const CheckpointState*) { return checkpointState.dataVersion; }

std::string Checkpoint_GetCurrentGroupName(const CheckpointState*) {
    return checkpointState.currentGroup == nullptr ? "" : checkpointState.currentGroup->name;
}

bool Checkpoint_CanSkipBlock(const CheckpointState*) { return false; }

bool Checkpoint_IsLazySave(const CheckpointState*) {
    return (checkpointState.save.flags & CHECKPOINT_SAVE_LAZY) != 0;
}

Dumper* Checkpoint_GetDumper(const CheckpointState*) { return checkpointState.dumper.get(); }

CheckpointBytes Checkpoint_GetProgress(const CheckpointState*) {
    return {checkpointState.progress.doneBytes, checkpointState.progress.totalBytes};
}
