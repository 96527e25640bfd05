#include "monitor/devices/halves.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "vmcore/channel.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/time/timeTracker.h"
#include "vmmon/guest.h"

namespace {

// The claims of one kind, by address in the image. They change only while no virtual CPU runs.
template <typename Function>
class Bindings {
  public:
    void Bind() {
        functions_.clear();
        for (auto* claim = MonitorClaim<Function>::First(); claim != nullptr; claim = claim->next) {
            const uint64_t callback = SCB_GetCallback(SCB_GetHandle(claim->name));
            if (!functions_.emplace(callback, claim->function).second) {
                Panic("Two functions of the monitor claim the name %s.\n", claim->name);
            }
        }
    }
    Function Find(uint64_t callback) const {
        const auto found = functions_.find(callback);
        return found == functions_.end() ? nullptr : found->second;
    }

  private:
    std::unordered_map<uint64_t, Function> functions_;
};

Bindings<MonitorPortFn> portHandlers;
Bindings<MonitorMMIOFn> mmioHandlers;
Bindings<MonitorConfigFn> configHandlers;
Bindings<MonitorPageLockerFn> pageLockers;

constinit MonitorTimer* firstTimer = nullptr;

}  // namespace

void MonitorHalves_Bind() {
    portHandlers.Bind();
    mmioHandlers.Bind();
    configHandlers.Bind();
    pageLockers.Bind();
    MonitorTimer::CancelAll();
}

void MonitorHalves_Start(MonitorVCPU* vcpu) {
    for (auto* claim = MonitorClaim<MonitorStartFn>::First(); claim != nullptr;
         claim = claim->next) {
        claim->function(vcpu);
    }
}

MonitorPortFn MonitorHalves_FindPortHandler(uint64_t callback) {
    return portHandlers.Find(callback);
}

MonitorMMIOFn MonitorHalves_FindMMIOHandler(uint64_t callback) {
    return mmioHandlers.Find(callback);
}

MonitorConfigFn MonitorHalves_FindConfigHandler(uint64_t callback) {
    return configHandlers.Find(callback);
}

MonitorPageLockerFn MonitorHalves_FindPageLocker(uint64_t callback) {
    return pageLockers.Find(callback);
}

void MonitorHalves_ServeChannel(MonitorVCPU* vcpu, const ChannelMsg& msg) {
    const std::string_view name = Channel_GetName(msg.channel);
    for (auto* claim = MonitorClaim<MonitorChannelFn>::First(); claim != nullptr;
         claim = claim->next) {
        if (name.starts_with(claim->name)) {
            claim->function(vcpu, name, msg);
            return;
        }
    }
    static uint32_t logged;
    LogThrottled(&logged, "The monitor doesn't serve the channel \"%.*s\".\n",
                 static_cast<int>(name.size()), name.data());
}

// ---- Timers ------------------------------------------------------------------------------------

MonitorTimer::MonitorTimer(void (*expire)(MonitorVCPU* vcpu))
    : expire_(expire), next_(std::exchange(firstTimer, this)) {}

bool MonitorTimer::HasPassed(uint64_t deadline) {
    return deadline != kNever && deadline <= TimeTracker_GetApparentTime();
}

void MonitorTimer::Set(uint64_t apparentTime) {
    if (deadline_.exchange(apparentTime) > apparentTime) {
        VMMonGuest_WakeClock();
    }
}

uint64_t MonitorTimer::EarliestDeadline() {
    uint64_t earliest = kNever;
    for (const MonitorTimer* timer = firstTimer; timer != nullptr; timer = timer->next_) {
        earliest = std::min(earliest, timer->deadline_.load());
    }
    return earliest;
}

bool MonitorTimer::IsAnyDue() { return HasPassed(EarliestDeadline()); }

void MonitorTimer::ExpireDue(MonitorVCPU* vcpu) {
    for (MonitorTimer* timer = firstTimer; timer != nullptr; timer = timer->next_) {
        uint64_t deadline = timer->deadline_;
        if (HasPassed(deadline) && timer->deadline_.compare_exchange_strong(deadline, kNever)) {
            timer->expire_(vcpu);
        }
    }
}

void MonitorTimer::CancelAll() {
    for (MonitorTimer* timer = firstTimer; timer != nullptr; timer = timer->next_) {
        timer->Cancel();
    }
}
