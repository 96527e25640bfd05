#include "vmcore/debugStub/debugPoints.h"

#include <bit>
#include <cstring>
#include <mutex>

#include "lib/log/log.h"
#include "vmcore/monitorAction.h"
#include "vmmon/device.h"

namespace {

std::mutex pointsLock;  // guards changes of the shared record's points

// The monitor sets a register for a point in use, so that isn't while the point changes.
void Set(int number, const DebugStubPoint& point) {
    DebugStubShared* const shared = kSharedDebugStub.Get();
    shared->used &= ~(1u << number);
    shared->points[number] = point;
    shared->used |= 1u << number;
}

void TellMonitor(DebugStubMsg what, const DebugStubPoint& point) {
    ChannelMsg msg = {.channel = static_cast<uint16_t>(kSharedDebugStub.Get()->channel),
                      .argument = what,
                      .payload = {}};
    memcpy(msg.payload, &point, sizeof point);
    MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_CHANNEL, msg));
}

}  // namespace

int DebugPoints_Add(DebugPointUser user, const DebugStubPoint& point) {
    DebugStubShared* const shared = kSharedDebugStub.Get();
    if (!VMMonDevice_HasBreakpoints()) {
        Log("Breakpoints and watchpoints are refused: guests of this host's KVM run past them.\n");
        return -1;
    }
    int number = -1;
    {
        const std::lock_guard lock(pointsLock);
        number = std::countr_one(shared->used.load());
        if (number >= static_cast<int>(kDebugStubPoints)) {
            return -1;
        }
        const auto bit = static_cast<uint8_t>(1 << number);
        if (user == DebugPointUser::Probes) {
            shared->ofProbes |= bit;
        } else {
            shared->ofProbes &= static_cast<uint8_t>(~bit);
        }
        Set(number, point);
    }
    TellMonitor(DEBUGSTUB_MSG_ADD, point);
    return number;
}

void DebugPoints_Change(int number, const DebugStubPoint& point) {
    {
        const std::lock_guard lock(pointsLock);
        Set(number, point);
    }
    TellMonitor(DEBUGSTUB_MSG_ADD, point);
}

// The owner stays noted: a virtual CPU may just have met the point.
void DebugPoints_Remove(int number) {
    DebugStubShared* const shared = kSharedDebugStub.Get();
    shared->used &= ~(1u << number);
    TellMonitor(DEBUGSTUB_MSG_REMOVE, shared->points[number]);
}

int DebugPoints_Find(DebugPointUser user, const DebugStubPoint& point) {
    const DebugStubShared& shared = *kSharedDebugStub.Get();
    const uint32_t own =
        user == DebugPointUser::Probes ? shared.ofProbes.load() : ~shared.ofProbes.load();
    for (size_t i = 0; i < kDebugStubPoints; i++) {
        const DebugStubPoint& other = shared.points[i];
        if ((shared.used & own & 1u << i) != 0 && other.address == point.address &&
            other.kind == point.kind && other.length == point.length) {
            return static_cast<int>(i);
        }
    }
    return -1;
}
