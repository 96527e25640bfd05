#include "qev/tools/rpc/guestWork.h"

#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <unordered_map>
#include <utility>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/thread/vthread.h"
#include "qev/main/device/device.h"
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
    bool isDone = false;
};

// The threads that do them. One whose file server hangs is stuck with its part.
struct Helpers {
    MXUserExclLock* const lock = MXUser_CreateExclLock("guestWorkLock", kLeafRank);
    MXUserCondVar* const hasPart = MXUser_CreateCondVarExclLock(lock);
    MXUserCondVar* const hasDone = MXUser_CreateCondVarExclLock(lock);
    // Under the lock:
    std::deque<std::shared_ptr<Part>> parts;
    size_t idle = 0;  // threads that no part is meant for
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

// False when the machine waits for this virtual CPU.
bool AwaitPart(const std::shared_ptr<Part>& part) {
    constexpr uint32_t kStepMs = 100;
    constexpr uint32_t kPatienceMs = 3'000;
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
    for (uint32_t pausedMs = 0; !part->isDone;) {
        MXUser_TimedWaitCondVarExclLock(helpers.lock, helpers.hasDone, kStepMs);
        pausedMs = MonitorLoop_IsPauseRequested() ? pausedMs + kStepMs : 0;
        if (!part->isDone && pausedMs >= kPatienceMs) {
            Log("The host's files don't answer. The guest's request for them fails.\n");
            return false;
        }
    }
    return true;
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
