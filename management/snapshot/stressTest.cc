// The test's steps follow each other by timer.
#include "management/snapshot/stressTest.h"

#include <algorithm>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "management/snapshot/consolidate.h"
#include "management/snapshot/take.h"
#include "qev/main/powerCycle.h"
#include "qev/operations/operations.h"

namespace {

constexpr char kName[] = "SnapshotSanityTest";

enum class Step { Take, Delete };

struct StressTest {
    Step next = Step::Take;
    std::vector<int32_t> uids;  // taken, and not deleted yet
    uint32_t iteration = 0;
    uint64_t startUs = 0;
    uint64_t percent = 0;  // as last logged
};
StressTest test;

void RunStep(void*);

void Schedule(Step next) {
    constexpr int64_t kSecondUs = 1'000'000;
    constexpr int32_t kMaxPeriodS = 2100;
    const auto maxIterations =
        static_cast<uint32_t>(ConfigDB_GetInt32(1'000'000, "snapshot.sanityTestIterations"));
    if (test.iteration >= maxIterations) {
        Log("%s: SUCCESS. Max iterations (%u) hit\n", kName, maxIterations);
        test.iteration = 0;
        return;
    }
    test.next = next;
    Log("%s: Iteration %u: registering callback\n", kName, test.iteration++);
    const int32_t periodS =
        std::clamp(ConfigDB_GetInt32(30, "snapshot.sanityTestPeriod"), 1, kMaxPeriodS);
    const PollStatus status =
        Poll_CallbackRTime(RunStep, nullptr, periodS * kSecondUs, false, nullptr);
    if (status != PollSuccess) {
        Panic("Failed to add sanity test poll callback: %d\n", status);
    }
}

// A machine that powers off or suspends ends the operation, and the test with it.
bool HasEndedWithMachine(SnapshotError error) {
    const bool hasEnded = error.Failed() && PowerCycle_HasEnded();
    if (hasEnded) {
        Msg_Reset(true);
    }
    return hasEnded;
}

void Taken(void*, SnapshotError error, int32_t uid) {
    if (HasEndedWithMachine(error)) {
        return;
    }
    if (error.Failed()) {
        Panic("%s: Snapshot_Take failed failed: %s\n", kName, Snapshot_Err2String(error));
    }
    test.uids.push_back(uid);
    const auto depth = ConfigDB_GetInt32(1, "snapshot.sanityTestDepth");
    Schedule(static_cast<int64_t>(test.uids.size()) >= depth ? Step::Delete : Step::Take);
}

void Take() {
    const std::string type =
        ConfigDB_GetString("redoLog", "snapshot.sanityTestSnapshotType").value_or("");
    if (type == "native") {
        Panic("Native snapshots not supported on this hardware version\n");
    }
    if (type != "redoLog") {
        Panic("Invalid snapshot type in snapshot.sanityTestSnapshotType\n");
    }
    Log("%s: starting %ssnapshot\n", kName, "");
    SnapshotQEV_TakeSnapshot({.info = {"SanityTestSnapshot", "foo bar baz!"}, .done = Taken});
}

bool Progress(void*, uint64_t done, uint64_t total) {
    const uint64_t percent = total == 0 ? 0 : done * 100 / total;
    if (percent >= test.percent + 10 || (percent == 100 && test.percent != 100)) {
        Log("%s %lu%% done.\n", kName, percent);
        test.percent = percent;
    }
    return true;
}

void Consolidated(void*, SnapshotError error) {
    if (HasEndedWithMachine(error)) {
        return;
    }
    if (error.Failed()) {
        Panic("%s: consolidate failed: %s\n", kName, Snapshot_Err2String(error));
    }
    Log("%s: succesfully consolidated. Took %ld us\n", kName,
        Hostinfo_MonotonicTimeNS() / 1000 - test.startUs);
    Schedule(Step::Take);
}

void DeleteAndConsolidate() {
    Log("%s: Deleting snapshots\n", kName);
    const SnapshotError error = SnapshotQEV_Delete(test.uids, SnapshotChildren::Keep);
    if (error.Failed()) {
        Panic("%s: delete failed: %s\n", kName, Snapshot_Err2String(error));
    }
    test.uids.clear();
    test.percent = 0;
    test.startUs = Hostinfo_MonotonicTimeNS() / 1000;
    Log("%s: starting online consolidate.\n", kName);
    SnapshotQEV_Consolidate({.progress = Progress, .done = Consolidated});
}

void RunStep(void*) {
    // Beside a move, which may fail, either step is refused.
    if (Operations_IsRefused(Operation::Delete)) {
        Msg_Reset(true);
        return Schedule(test.next);
    }
    test.next == Step::Take ? Take() : DeleteAndConsolidate();
}

}  // namespace

void SnapshotStressTest_PowerOn() {
    test = {};
    if (ConfigDB_GetBool(false, "snapshot.sanityTest")) {
        Schedule(Step::Take);
    }
}

void SnapshotStressTest_PowerOff() { Poll_CallbackRemoveRTime(RunStep, nullptr, false); }
