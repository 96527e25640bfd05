// Probes at the exit of a function fire where it returns to. Its entry has a breakpoint that notes
// from where each call comes, and further ones are set there. So such a probe takes two, and sees
// all calls that are under way from as many places as there are breakpoints left. gdb can have
// those back.
#include "vmcore/vprobe/vprobeGuest.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/error.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/probe.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/debugStub/debugPoints.h"
#include "vmcore/memory/physMem.h"
#include "vmmon/device.h"

namespace {

// A point of the debug registers.
struct Point {
    enum class Use { None, Probe, Return };

    Use use = Use::None;
    const VpDynamicProbe* row = nullptr;  // of a probe
    uint64_t address = 0;                 // of a return; 0: none yet
    uint64_t lastUse = 0;                 // the number of a call
};

// A call of a function with a probe at its exit.
struct Call {
    const VpDynamicProbe* row;
    uint64_t returnAddress;  // linear
    uint64_t stackPointer;   // at the entry, where the return address is
};
constexpr size_t kMostCalls = 1024;  // of those that never return, the oldest are forgotten

std::mutex lock;  // guards the following; points are changed under it, too
std::array<Point, kDebugStubPoints> points;
std::vector<Call> calls;
uint64_t numCalls = 0;

constexpr DebugStubPoint NoPoint() { return {.address = 0, .kind = 0, .length = 1}; }

bool AddReturnPoint() {
    const int number = DebugPoints_Add(DebugPointUser::Probes, NoPoint());
    if (number >= 0) {
        points[static_cast<size_t>(number)] = {.use = Point::Use::Return};
    }
    return number >= 0;
}

bool IsReturnPoint(const Point& point) { return point.use == Point::Use::Return; }

// One without a call, else that of the oldest. There must be one.
auto FindOldestReturnPoint() {
    return std::ranges::min_element(points, {}, [](const Point& point) {
        return IsReturnPoint(point) ? point.lastUse : UINT64_MAX;
    });
}

// One that is there already, else a free one, else that of the oldest call.
void WatchReturn(uint64_t address) {
    const auto find = [](uint64_t wanted) {
        return std::ranges::find_if(points, [wanted](const Point& point) {
            return IsReturnPoint(point) && point.address == wanted;
        });
    };
    auto point = find(address);
    if (point == points.end()) {
        point = find(0);
        if (point == points.end() && AddReturnPoint()) {
            point = find(0);
        }
        if (point == points.end()) {
            point = FindOldestReturnPoint();
        }
        point->address = address;
        DebugPoints_Change(static_cast<int>(point - points.begin()),
                           {.address = address, .kind = DEBUGSTUB_EXECUTE, .length = 1});
    }
    point->lastUse = ++numCalls;
}

const VCPUContext& Context() {
    vcFetchSystemRegisters();
    return *vcpuContextPtrs[QEV_GetCurrentVCPU()];
}

uint64_t LinearBase(const VCPUContext& context, int segment) {
    return context.codeSize == 8 ? 0 : context.segments[segment].base;
}

void NoteCall(const VpDynamicProbe* row) {
    const VCPUContext& context = Context();
    const uint64_t stackPointer = VC_GetReg64(VCPU_RSP);
    uint64_t returnAddress = 0;
    try {
        // Reading for a probe doesn't wait for this lock, but nothing is held here.
        const RecLockScope memoryLock(physMemLock);
        VpEnvRead(VpAddress::Linear, LinearBase(context, VCPU_SS) + stackPointer, &returnAddress,
                  context.codeSize, "EXIT");
    } catch (const VpError&) {
        return;  // the call itself will fault
    }
    returnAddress += LinearBase(context, VCPU_CS);
    const std::lock_guard guard(lock);
    if (std::ranges::find(points, row, &Point::row) == points.end()) {
        return;  // the script has ended meanwhile
    }
    // One that had the same place on the stack is over, though its return wasn't seen.
    std::erase_if(calls, [&](const Call& call) {
        return call.row == row && call.stackPointer == stackPointer;
    });
    if (calls.size() == kMostCalls) {
        calls.erase(calls.begin());
    }
    calls.push_back({row, returnAddress, stackPointer});
    WatchReturn(returnAddress);
}

// The functions that have returned to the point: more than one when the last of them was called by
// a jump.
std::vector<const VpDynamicProbe*> TakeReturns(uint64_t address) {
    constexpr uint64_t kMostArguments = 0x100;  // bytes that a return takes off the stack
    const uint64_t stackPointer = VC_GetReg64(VCPU_RSP);
    uint64_t innermost = 0;
    for (const Call& call : calls) {
        if (call.returnAddress == address && call.stackPointer < stackPointer &&
            stackPointer - call.stackPointer <= kMostArguments + sizeof address) {
            innermost = std::max(innermost, call.stackPointer);
        }
    }
    std::vector<const VpDynamicProbe*> rows;
    std::erase_if(calls, [&](const Call& call) {
        const bool isOver = call.returnAddress == address && call.stackPointer == innermost;
        if (isOver) {
            rows.push_back(call.row);
        }
        return isOver;
    });
    return rows;
}

}  // namespace

bool VpEnvHasBreakpoints() { return VMMonDevice_HasBreakpoints(); }

bool VpEnvWatchGuest(const VpDynamicProbe& row) {
    const std::lock_guard guard(lock);
    // First, so that a call that is met at once finds it.
    if (row.probe.kind == VP_PROBE_EXIT && std::ranges::none_of(points, IsReturnPoint) &&
        !AddReturnPoint()) {
        return false;
    }
    const DebugStubPointKind kind = row.probe.kind != VP_PROBE_ACCESS ? DEBUGSTUB_EXECUTE
                                    : row.isRead != 0                 ? DEBUGSTUB_ACCESS
                                                                      : DEBUGSTUB_WRITE;
    const int number = DebugPoints_Add(DebugPointUser::Probes,
                                       {.address = row.address, .kind = kind, .length = 1});
    if (number < 0) {
        return false;
    }
    points[static_cast<size_t>(number)] = {.use = Point::Use::Probe, .row = &row};
    return true;
}

void VpEnvForgetGuest() {
    const std::lock_guard guard(lock);
    for (size_t i = 0; i < points.size(); i++) {
        if (points[i].use != Point::Use::None) {
            DebugPoints_Remove(static_cast<int>(i));
        }
    }
    points = {};
    calls.clear();
}

bool VProbeGuest_GivePoint() {
    const std::lock_guard guard(lock);
    if (std::ranges::count_if(points, IsReturnPoint) < 2) {
        return false;
    }
    const auto point = FindOldestReturnPoint();
    DebugPoints_Remove(static_cast<int>(point - points.begin()));
    *point = {};
    return true;
}

void VProbeGuest_Meet(uint32_t met) {
    std::vector<const VpDynamicProbe*> due;
    std::vector<const VpDynamicProbe*> entered;
    {
        const std::lock_guard guard(lock);
        for (size_t i = 0; i < points.size(); i++) {
            const Point& point = points[i];
            if ((met >> i & 1) == 0 || point.use == Point::Use::None) {
                continue;
            }
            if (point.use == Point::Use::Return) {
                const std::vector<const VpDynamicProbe*> returned = TakeReturns(point.address);
                due.insert(due.end(), returned.begin(), returned.end());
            } else {
                (point.row->probe.kind == VP_PROBE_EXIT ? entered : due).push_back(point.row);
            }
        }
    }
    std::ranges::for_each(entered, NoteCall);
    for (const VpDynamicProbe* const row : due) {
        VpFireProbes(row->probe, 0, nullptr);
    }
}
