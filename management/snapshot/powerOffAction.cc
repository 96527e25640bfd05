// What happens to the machine's disks when it powers off: nothing, a revert, or a snapshot.
#include <strings.h>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/timeUtil.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "management/snapshot/take.h"
#include "qev/checkpoint/snapshotQEV.h"

namespace {

constexpr char kKeep[] = "keep";
constexpr char kRevert[] = "autoRevert";
constexpr char kTake[] = "autoCommit";
constexpr char kPrompt[] = "prompt";

bool enabled = false;

bool Equals(const std::string& action, const char* name) {
    return strcasecmp(action.c_str(), name) == 0;
}

// The last snapshot that the user has taken, rather than a tier; 0 for none.
int32_t GetRevertTarget(const SnapshotTree& tree) {
    int index = tree.current;
    if (!ConfigDB_GetBool(false, "snapshot.powerOffRevertToLast")) {
        while (index != SnapshotTree::kNone && !tree.nodes[index].tiers.empty()) {
            index = tree.nodes[index].parent;
        }
    }
    return index == SnapshotTree::kNone ? 0 : tree.nodes[index].uid;
}

std::string Ask(bool canTake, bool canRevert) {
    std::vector<const char*> buttons = {
        "@&!*@*@(button.promptOnPoweredOff.poweroff)_Just Power off"};
    std::vector<const char*> actions = {kKeep};
    if (canTake) {
        buttons.push_back("@&!*@*@(button.promptOnPoweredOff.snapshot)_Take a Snapshot");
        actions.push_back(kTake);
    }
    if (canRevert) {
        buttons.push_back("@&!*@*@(button.promptOnPoweredOff.revert)_Revert to Snapshot");
        actions.push_back(kRevert);
    }
    if (actions.size() == 1) {
        return kKeep;
    }
    buttons.push_back(nullptr);
    return actions[MsgQuestion(buttons.data(), 0,
                               "@&!*@*@(msg.snapshot.powerOff.prompt)You have just powered off the "
                               "virtual machine. What would you like to do?\n")];
}

void Take() {
    std::string name = TimeUtil_FormatCTime(TimeUtil_GetTimeOfDay().seconds);
    while (name.ends_with('\n')) {
        name.pop_back();
    }
    if (name.empty()) {
        name = Msg_LocalizeString("@&!*@*@(msg.snapshot.powerOffSnapshotName)Automatic snapshot");
    }
    int32_t uid;
    const SnapshotError error = Snapshot_Take(
        SnapshotQEV_GetMachine(),
        {name, Msg_LocalizeString("@&!*@*@(msg.snapshot.powerOffSnapshotDescription)Automatic "
                                  "snapshot created when powering off")},
        0, &uid, nullptr);
    SnapshotQEVReportChanged();
    if (error.Failed()) {
        Log("%s: Couldn't take snapshot at power off: %s.\n", "SnapshotQEVTakeOnPowerOff",
            Snapshot_Err2String(error));
    }
}

}  // namespace

void SnapshotQEV_SetPowerOffActionEnabled(bool on) { enabled = on; }
bool SnapshotQEV_IsPowerOffActionEnabled() { return enabled; }

void SnapshotQEVTakeOnPowerOff(const std::string& configured) {
    constexpr uint32_t kProductWithoutSnapshots = 4;
    if (Equals(configured, kKeep)) {
        return;
    }
    SnapshotTree tree;
    const SnapshotError error = Snapshot_GetTree(SnapshotQEV_GetMachine(), &tree);
    if (error.Failed()) {
        Log("%s: Couldn't read the snapshots: %s.\n", __func__, Snapshot_Err2String(error));
        return;
    }
    const bool canTake = !ProductState_IsProduct(kProductWithoutSnapshots);
    const int32_t target = GetRevertTarget(tree);
    const std::string action = Equals(configured, kPrompt) ? Ask(canTake, target != 0) : configured;
    if (Equals(action, kTake) && canTake) {
        Take();
    } else if (strncasecmp(action.c_str(), kRevert, sizeof kRevert - 1) == 0 && target != 0) {
        // The revert itself logs its failure.
        static_cast<void>(SnapshotQEVRevertToSnapshot(target));
    }
}
