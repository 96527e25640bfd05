#include "management/tools/rpc/guestWork.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/thread/vthread.h"
#include "qev/calls/sharedFolders.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/st.h"

namespace {

// Guarded by the default device lock.
std::unordered_map<uint64_t, std::function<void()>> posted;
uint64_t lastId = 0;

uint8_t callback = 0;  // for ST_Post; fixed when the guest runs

// Called with the VM lock.
void Run(const void* payload) {
    uint64_t id;
    memcpy(&id, payload, sizeof id);
    const RecLockScope lock(Device_GetDefaultLock());
    if (const auto work = posted.extract(id); !work.empty()) {
        work.mapped()();
    }
}

// ---- Parts without locks -----------------------------------------------------------------------

struct Part {
    std::function<void()> work;
    const uint64_t startNs = Hostinfo_MonotonicTimeNS();
    bool isDone = false;
};

// The threads that do them. One whose file server hangs is stuck with its part.
struct Helpers {
    MXUserExclLock* const lock = MXUser_CreateExclLock("guestWorkLock", kLeafRank);
    MXUserCondVar* const hasPart = MXUser_CreateCondVarExclLock(lock);
    MXUserCondVar* const hasDone = MXUser_CreateCondVarExclLock(lock);
    // Under the lock:
    std::deque<std::shared_ptr<Part>> parts;
    std::vector<const Part*> awaited;  // by virtual CPUs
    size_t idle = 0;                   // threads that no part is meant for
};
Helpers& TheHelpers() {
    static auto* const helpers = new Helpers;  // they outlive the machine
    return *helpers;
}

void Help(void*) {
    constexpr uint32_t kRestMs = 10'000;
    Helpers& helpers = TheHelpers();
    MXUser_AcquireExclLock(helpers.lock);
    while (true) {
        if (helpers.parts.empty()) {
            MXUser_TimedWaitCondVarExclLock(helpers.lock, helpers.hasPart, kRestMs);
        }
        if (helpers.parts.empty()) {
            break;
        }
        const std::shared_ptr<Part> part = std::move(helpers.parts.front());
        helpers.parts.pop_front();
        MXUser_ReleaseExclLock(helpers.lock);
        std::exchange(part->work, nullptr)();
        MXUser_AcquireExclLock(helpers.lock);
        part->isDone = true;
        helpers.idle++;
        MXUser_BroadcastCondVar(helpers.hasDone);
    }
    helpers.idle--;
    MXUser_ReleaseExclLock(helpers.lock);
    VThread_DestroyThread(VThread_CurID());
}

// How long the machine may wait for this virtual CPU now. Nothing while nobody needs it: a slow
// disk or a question to the user pauses the guest too, and whatever fails here is lost to the
// guest.
std::optional<uint32_t> GetPatienceMs() {
    constexpr uint32_t kBeforeEndMs = 3'000;  // the guest won't see the answer
    constexpr uint32_t kBeforeCheckpointMs = 20'000;
    if (!MonitorLoop_IsPauseRequested()) {
        return {};
    }
    if (!PowerCycle_IsRunning()) {
        return kBeforeEndMs;
    }
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_IDLE) {
        return {};
    }
    return Checkpoint_GetOperation(theCurrentVM->checkpoint) == CHECKPOINT_OPERATION_RESET
               ? kBeforeEndMs
               : kBeforeCheckpointMs;
}

// False when the machine has waited long enough for this virtual CPU. With the helpers' lock.
bool AwaitAnswer(const Part& part) {
    constexpr uint32_t kStepMs = 100;
    std::optional<uint64_t> neededSinceNs;
    while (!part.isDone) {
        MXUser_TimedWaitCondVarExclLock(TheHelpers().lock, TheHelpers().hasDone, kStepMs);
        const std::optional<uint32_t> patienceMs = GetPatienceMs();
        if (!patienceMs) {
            neededSinceNs.reset();
            continue;
        }
        const uint64_t nowNs = Hostinfo_MonotonicTimeNS();
        neededSinceNs = neededSinceNs.value_or(nowNs);
        if (!part.isDone && nowNs - *neededSinceNs >= *patienceMs * uint64_t{1'000'000}) {
            Log("The host's files don't answer. The guest's request for them fails.\n");
            return false;
        }
    }
    return true;
}

bool AwaitPart(const std::shared_ptr<Part>& part) {
    Helpers& helpers = TheHelpers();
    const ExclLockScope lock(helpers.lock);
    helpers.parts.push_back(part);
    if (helpers.idle != 0) {
        helpers.idle--;
        MXUser_SignalCondVar(helpers.hasPart);
    } else if (!VThread_CreateThread(Help, nullptr, "guestWork", nullptr)) {
        std::erase(helpers.parts, part);
        return false;
    }
    helpers.awaited.push_back(part.get());
    const bool isDone = AwaitAnswer(*part);
    std::erase(helpers.awaited, part.get());
    return isDone;
}

}  // namespace

void GuestWork_PowerOn() {
    callback = ST_RegisterCallback(Run);
    const RecLockScope lock(Device_GetDefaultLock());
    posted.clear();  // a virtual CPU ends without doing what has been posted
}

void GuestWork_Post(std::function<void()> work) {
    const uint64_t id = ++lastId;
    posted[id] = std::move(work);
    ST_Post(callback, &id, sizeof id, 0);
}

bool GuestWork_WithoutLocks(std::function<void()> part) {
    // Run has taken each lock once.
    MXUserRecLock* const deviceLock = Device_GetDefaultLock();
    MXUser_ReleaseRecLock(deviceLock);
    MXUser_ReleaseRecLock(VM_GetLock());
    const bool isDone = AwaitPart(std::make_shared<Part>(Part{std::move(part)}));
    MXUser_AcquireRecLock(VM_GetLock());
    MXUser_AcquireRecLock(deviceLock);
    return isDone;
}

bool GuestWork_IsLate() {
    constexpr uint64_t kLateNs = 1'000'000'000;
    const ExclLockScope lock(TheHelpers().lock);
    const uint64_t nowNs = Hostinfo_MonotonicTimeNS();
    return std::ranges::any_of(TheHelpers().awaited,
                               [&](const Part* part) { return nowNs - part->startNs >= kLateNs; });
}
