// Actions and message rings of the virtual CPUs.
//
// A virtual CPU's messages go into its ring in shared memory. When that is full they wait in an
// overflow list in the process, and so do all later ones until the monitor, which asks for more
// with a user call, has taken the list's: that keeps their order. The ring's lock guards ring and
// list; the monitor holds it while it makes the calls that move messages.
//
// Nobody is left waiting: a virtual CPU that goes to sleep, or into the guest, says so first and
// looks at its actions afterwards, and whoever raises an action does it the other way round. The
// sequentially consistent order of these changes makes one of the two see the other.
#include "vmcore/monitorAction.h"

#include <algorithm>
#include <bit>
#include <deque>
#include <initializer_list>
#include <string>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/crossPage.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/sharedState.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/monitorAction"

namespace {

constexpr uint32_t kLongOverflow = 1024;  // messages
constexpr int64_t kLongestWaitUs = 1'000'000;
constexpr size_t kOnOnePage = 88;  // bytes of MonitorActionShared that the monitor maps by page
constexpr size_t kAlignment = 64;

// ---- Classes -----------------------------------------------------------------------------------
//
// The monitor treats actions and messages by class. The process knows four of the ten.

constexpr int kClasses = 10;
enum ActionClass : int {
    CLASS_KICKS = 0,               // a virtual CPU in the monitor is kicked out for it
    CLASS_RESTRICTED = 4,          // may be raised while adding is restricted
    CLASS_RESTRICTED_RESUMES = 5,  // the same
};

constexpr uint16_t Classes(std::initializer_list<int> members) {
    uint16_t mask = 0;
    for (int member : members) {
        mask = static_cast<uint16_t>(mask | 1 << member);
    }
    return mask;
}

struct ActionRow {
    uint32_t action;
    const char* handler;
    uint32_t data;
    uint16_t classes;
};
constexpr ActionRow kActions[] = {
#define CLASSES(...) Classes({__VA_ARGS__})
#define MONITOR_ACTION(number, handler, data, classes) {number, handler, data, classes},
#include "vmcore/monitorActionTable.inc"
#undef MONITOR_ACTION
#undef CLASSES
};

constexpr uint16_t kMsgClasses[kMonitorMsgKinds] = {
    Classes({0, 7}),        // 0
    Classes({0, 1, 7}),     // 1
    Classes({0, 8}),        // 2
    Classes({7, 8}),        // 3
    Classes({1, 8}),        // 4
    Classes({8}),           // 5
    Classes({7, 8}),        // 6
    Classes({1, 7, 8}),     // 7
    Classes({1, 7, 8}),     // 8
    Classes({1, 7, 8}),     // 9
    Classes({7}),           // 10
    Classes({1, 7}),        // 11
    Classes({0, 1, 7, 8}),  // 12
    Classes({7}),           // 13
    Classes({1, 7}),        // 14
    Classes({7, 8}),        // 15
    Classes({1, 7}),        // 16
    Classes({7}),           // 17
    Classes({1, 8}),        // 18
    Classes({7}),           // 19
    Classes({1, 8}),        // 20
    Classes({8}),           // 21
    Classes({8}),           // 22
    Classes({8}),           // 23
    Classes({7, 8}),        // 24
    Classes({1, 8}),        // 25
    Classes({1, 8}),        // 26
    Classes({1, 7}),        // 27
    Classes({1, 8}),        // 28
    Classes({1, 8}),        // 29
    Classes({7, 8}),        // 30
    Classes({8}),           // 31
    Classes({7}),           // 32
    Classes({7}),           // 33
    Classes({8}),           // 34
    Classes({8}),           // 35
    Classes({7, 8}),        // 36
    Classes({7}),           // 37
    Classes({7, 8}),        // 38
    Classes({7}),           // 39
    Classes({7, 8}),        // 40
    Classes({8}),           // 41
    Classes({8}),           // 42
};

// ---- Shared with the monitor -------------------------------------------------------------------

// Bit n % 64 of word n / 64 stands for action or message kind n. Actions are registered while
// others are raised.
struct NumberSet {
    std::atomic<uint64_t> words[2];

    bool Has(uint32_t number) const { return (words[number / 64] >> number % 64 & 1) != 0; }
    void Add(uint32_t number) { words[number / 64] |= uint64_t{1} << number % 64; }
};

struct ActionSets {
    NumberSet classes[kClasses];
    NumberSet unused[7];
    NumberSet registeredUnrestricted;  // all but those of CLASS_RESTRICTED_RESUMES
    NumberSet unused18;
    NumberSet registered;
};
static_assert(sizeof(ActionSets) == 320 && offsetof(ActionSets, registered) == 19 * 16);

struct MsgSets {
    NumberSet classes[kClasses];
};
static_assert(sizeof(MsgSets) == 160);

struct HandlerEntry {
    uint64_t address;
    uint32_t data;
    uint32_t data2;
};
struct HandlerTable {
    HandlerEntry entries[kMonitorActions];
};
static_assert(sizeof(HandlerTable) == 2048);

std::atomic<uint8_t>* vcpusExiting = nullptr;
std::atomic<uint8_t>* addRestricted = nullptr;
std::atomic<uint8_t>* inPoweronSuspend = nullptr;
std::atomic<int32_t>* awokenVCPU = nullptr;
std::atomic<uint32_t>* longOverflowCount = nullptr;  // virtual CPUs with kLongOverflow messages
HandlerTable* handlers = nullptr;
ActionSets* actionSets = nullptr;
MsgSets* msgSets = nullptr;

struct VCPURecord {
    MonitorActionShared* shared;
    std::atomic<uint8_t>* runningInVMM;
    std::deque<MonitorActionMsg> overflow;  // oldest first; guarded by the ring's lock
};
std::vector<VCPURecord> vcpus;  // from power-on to power-off

VCPURecord& Record(int vcpu) {
    VERIFY(static_cast<size_t>(vcpu) < vcpus.size());
    return vcpus[static_cast<size_t>(vcpu)];
}

// In ascending order.
template <typename Visitor>
void ForEachVCPU(const VCPUSet& set, const Visitor& visit) {
    int first = 0;
    for (uint64_t word : set.words) {
        for (; word != 0; word &= word - 1) {
            visit(first + std::countr_zero(word));
        }
        first += 64;
    }
}

// ---- Attention ---------------------------------------------------------------------------------

void WakeUp(int vcpu) {
    MonitorActionShared* shared = Record(vcpu).shared;
    if (shared->waiting != 0) {
        MX_SignalEvent(&shared->wakeUp);
    }
}

void GetAttention(int vcpu, uint32_t attention) {
    if ((attention & MONITOR_ATTENTION_KICK) != 0) {
        VMMon_SendIPI(vcpu);
    }
    if ((attention & MONITOR_ATTENTION_WAKE) != 0) {
        WakeUp(vcpu);
    }
}

// Gathers virtual CPUs, so that all are kicked with one request.
class AttentionList {
  public:
    void Add(int vcpu, uint32_t attention) {
        if ((attention & MONITOR_ATTENTION_KICK) != 0) {
            Insert(&kick_, vcpu);
            kickCount_++;
            lastKicked_ = vcpu;
        }
        if ((attention & MONITOR_ATTENTION_WAKE) != 0) {
            Insert(&wake_, vcpu);
        }
    }
    void Get() const {
        if (kickCount_ == 1) {
            VMMon_SendIPI(lastKicked_);
        } else if (kickCount_ > 1) {
            VMMon_SendIPISet(kick_);
        }
        ForEachVCPU(wake_, WakeUp);
    }

  private:
    static void Insert(VCPUSet* set, int vcpu) {
        set->words[vcpu / 64] |= uint64_t{1} << vcpu % 64;
    }

    VCPUSet kick_ = {};
    VCPUSet wake_ = {};
    int kickCount_ = 0;
    int lastKicked_ = 0;
};

uint32_t RaiseBit(uint32_t action, int vcpu) {
    return MonitorActionSetBit(Record(vcpu).shared, action, vcpu,
                               actionSets->classes[CLASS_KICKS].Has(action));
}

// ---- Messages ----------------------------------------------------------------------------------
//
// With the ring's lock held.

void AppendToRing(MonitorActionShared* shared, const MonitorActionMsg& msg) {
    shared->ring[(shared->head + shared->count) % kMonitorActionRingSlots] = msg;
    shared->count++;
}

void AppendToOverflow(VCPURecord* record, const MonitorActionMsg& msg) {
    record->overflow.push_back(msg);
    if (++record->shared->overflowCount == kLongOverflow) {
        ++*longOverflowCount;
    }
}

MonitorActionMsg TakeFromOverflow(VCPURecord* record) {
    const MonitorActionMsg msg = record->overflow.front();
    record->overflow.pop_front();
    if (record->shared->overflowCount-- == kLongOverflow) {
        --*longOverflowCount;
    }
    return msg;
}

// Takes the lock. Returns the attention that the message needs.
uint32_t Enqueue(const MonitorActionMsg& msg, int vcpu) {
    VCPURecord& record = Record(vcpu);
    MonitorActionShared* shared = record.shared;
    MX_Lock(&shared->ringLock);
    if (shared->count == shared->capacity || !record.overflow.empty()) {
        AppendToOverflow(&record, msg);
    } else {
        AppendToRing(shared, msg);
    }
    const uint32_t attention =
        MonitorActionSetBit(shared, MONITOR_ACTION_MESSAGES, vcpu,
                            msgSets->classes[CLASS_KICKS].Has(static_cast<uint32_t>(msg.Kind())));
    MX_Unlock(&shared->ringLock);
    return attention;
}

MonitorActionMsg BuildChannelMsg(int channel, uint16_t argument, const void* payload, size_t length,
                                 bool flagged) {
    VERIFY(length <= kChannelMsgPayload);
    ChannelMsg body = {.channel = static_cast<uint16_t>(channel), .argument = argument};
    if (length != 0) {
        memcpy(body.payload, payload, length);
    }
    return MonitorAction_BuildMsg(flagged ? MONITOR_MSG_CHANNEL_FLAGGED : MONITOR_MSG_CHANNEL,
                                  body);
}

// ---- Waiting in the process --------------------------------------------------------------------

uint64_t DeadlineAfter(uint64_t timeoutUs) {
    if (timeoutUs == 0) {
        return UINT64_MAX;
    }
    const uint64_t now = PTSC_Get();
    const uint64_t ticks = RateConv_ConvertNearest(ptscInfo.usToTicks, timeoutUs);
    return ticks < UINT64_MAX - now ? now + ticks : UINT64_MAX;
}

bool HasPendingOf(const MonitorActionShared* shared, int actionClass) {
    const NumberSet& members = actionSets->classes[actionClass];
    return (shared->pending[0] & members.words[0]) != 0 ||
           (shared->pending[1] & members.words[1]) != 0;
}

// Waits until an action of the class is pending, the monitor's timer has something to do, or the
// deadline (pseudo-TSC) has passed. While the machine is paused or checkpointed its time is
// stopped.
void WaitForAction(int vcpu, int actionClass, uint64_t deadline) {
    MonitorActionShared* shared = Record(vcpu).shared;
    while (!HasPendingOf(shared, actionClass)) {
        int64_t waitUs = kLongestWaitUs;
        if (Checkpoint_GetMode() == CHECKPOINT_MODE_IDLE && !MonitorLoop_IsPaused()) {
            VMCrossPage* crossPage = Monitor_GetCrossPage(vcpu);
            const uint64_t timer =
                crossPage != nullptr ? crossPage->timerDeadline.load() : UINT64_MAX;
            const uint64_t now = PTSC_Get();
            if (timer <= now) {
                crossPage->timerDeadline = UINT64_MAX;
                MonitorAction_Raise(MONITOR_ACTION_TIMER, vcpu);
                return;
            }
            if (deadline <= now) {
                return;
            }
            const uint64_t left = std::min(timer, deadline) - now;
            if (left <= ptscInfo.hz) {
                waitUs = static_cast<int64_t>(RateConv_ConvertNearest(ptscInfo.ticksToUs, left));
            }
        }
        static_cast<void>(MX_TimedWaitEvent(&shared->wakeUp, waitUs));
    }
}

// ---- Calls of the monitor ----------------------------------------------------------------------

// Queues a message for another virtual CPU, whose ring lock the monitor holds.
void ServeOverflowAppend(UserCallBlock* block) {
    struct Arguments {
        MonitorActionMsg msg;
        int32_t vcpu;
    };
    const auto* arguments = block->As<Arguments>();
    AppendToOverflow(&Record(arguments->vcpu), arguments->msg);
}
USER_CALL(USERCALL_APPEND_OVERFLOW, UserCallVMLock::Free, ServeOverflowAppend);

// Fills the caller's ring, whose lock the monitor holds.
void ServeRefill(UserCallBlock*) {
    VCPURecord& record = Record(MonitorAction_TargetVCPU());
    while (!record.overflow.empty() && record.shared->count < record.shared->capacity) {
        AppendToRing(record.shared, TakeFromOverflow(&record));
    }
}
USER_CALL(USERCALL_REFILL_MESSAGES, UserCallVMLock::Free, ServeRefill);

void ServeDump(UserCallBlock* block) { MonitorAction_Dump(*block->As<int32_t>()); }
USER_CALL(USERCALL_DUMP_ACTIONS, UserCallVMLock::Free, ServeDump);

void ServeAllocHandler(UserCallBlock* block) {
    struct Arguments {
        uint32_t action;   // out
        uint64_t handler;  // at 8
        uint32_t data;
        uint32_t data2;
        uint32_t classes;
    };
    auto* arguments = block->As<Arguments>();
    arguments->action = MonitorAction_AllocHandler(arguments->handler, arguments->data,
                                                   arguments->data2, arguments->classes);
}
USER_CALL(USERCALL_ALLOC_ACTION, UserCallVMLock::Held, ServeAllocHandler);

void ServeWait(UserCallBlock* block) {
    struct Arguments {
        int32_t actionClass;
        uint64_t timeoutUs;  // at 8; 0: none
    };
    const auto* arguments = block->As<Arguments>();
    VERIFY(arguments->actionClass >= 0 && arguments->actionClass < kClasses);
    const int vcpu = MonitorAction_TargetVCPU();
    const uint64_t deadline = DeadlineAfter(arguments->timeoutUs);
    std::atomic<uint8_t>& waiting = Record(vcpu).shared->waiting;
    waiting = 1;
    WaitForAction(vcpu, arguments->actionClass, deadline);
    waiting = 0;
}
USER_CALL(USERCALL_WAIT, UserCallVMLock::Free, ServeWait);

// ---- Power-on and power-off --------------------------------------------------------------------

void InitVCPU(int vcpu) {
    auto* shared = kSharedActions.Get(vcpu);
    const auto address = reinterpret_cast<uintptr_t>(shared);
    VERIFY(address % kPageSize <= kPageSize - kOnOnePage);
    VERIFY(address % kAlignment == 0);
    shared->count = 0;
    shared->head = 0;
    shared->capacity = kMonitorActionRingSlots;
    for (MonitorActionMsg& slot : shared->ring) {
        slot.kindWord = UINT32_MAX;
    }
    MX_InitLock(&shared->ringLock, kMonitorLeafRank);
    MX_InitEvent(&shared->wakeUp, 0);
    vcpus.push_back({shared, kSharedRunningInVMM.Get(vcpu), {}});
}

bool PowerOn() {
    vcpusExiting = kSharedVCPUsExiting.Get();
    addRestricted = SharedArea_GetPerVM<std::atomic<uint8_t>>("monActionAddRestricted");
    inPoweronSuspend = SharedArea_GetPerVM<std::atomic<uint8_t>>("monActionInPoweronSuspend");
    awokenVCPU = SharedArea_GetPerVM<std::atomic<int32_t>>("monActionAwokenVcpu");
    longOverflowCount = SharedArea_GetPerVM<std::atomic<uint32_t>>("monActionLongULAQCount");
    handlers = SharedArea_GetPerVM<HandlerTable>("monIdemActionCB");
    actionSets = SharedArea_GetPerVM<ActionSets>("monIdemActionSet");
    msgSets = SharedArea_GetPerVM<MsgSets>("monQueueActionSet");
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        InitVCPU(vcpu);
    }
    for (const ActionRow& row : kActions) {
        MonitorAction_RegisterHandler(row.action, SCB_GetCallback(SCB_GetHandle(row.handler)),
                                      row.data, 0, row.classes);
    }
    for (uint32_t kind = 0; kind < kMonitorMsgKinds; kind++) {
        for (int member = 0; member < kClasses; member++) {
            if ((kMsgClasses[kind] >> member & 1) != 0) {
                msgSets->classes[member].Add(kind);
            }
        }
    }
    return true;
}

void PowerOff(Device*) {
    for (const VCPURecord& record : vcpus) {
        MX_DestroyEvent(&record.shared->wakeUp);
        MX_DestroyLock(&record.shared->ringLock);
    }
    vcpus.clear();
}

}  // namespace

int MonitorAction_TargetVCPU() { return std::max(QEV_GetCurrentVCPU(), 0); }

// ---- Messages ----------------------------------------------------------------------------------

void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int vcpu) {
    GetAttention(vcpu, Enqueue(msg, vcpu));
}

void MonitorAction_PostMsgToAll(const MonitorActionMsg& msg) {
    AttentionList list;
    ForEachVCPU(vcpuSetFull, [&](int vcpu) { list.Add(vcpu, Enqueue(msg, vcpu)); });
    list.Get();
}

void MonitorAction_PostMsg(int channel, uint16_t argument, const void* payload, size_t length,
                           bool flagged) {
    MonitorAction_PostMsgToVCPU(channel, argument, payload, length, flagged,
                                MonitorAction_TargetVCPU());
}

void MonitorAction_PostMsgToVCPU(int channel, uint16_t argument, const void* payload, size_t length,
                                 bool flagged, int vcpu) {
    MonitorAction_EnqueueMsg(BuildChannelMsg(channel, argument, payload, length, flagged), vcpu);
}

void MonitorAction_PostMsgToSet(int channel, uint16_t argument, const void* payload, size_t length,
                                bool flagged, const VCPUSet& vcpuSet) {
    const MonitorActionMsg msg = BuildChannelMsg(channel, argument, payload, length, flagged);
    ForEachVCPU(vcpuSet, [&](int vcpu) { MonitorAction_EnqueueMsg(msg, vcpu); });
}

void MonitorAction_RequestReset(bool wholeVM) {
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_RESET, uint32_t{wholeVM}),
                             MonitorAction_TargetVCPU());
}

void MonitorAction_PostPluginNotice(uint32_t value, int vcpu) {
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_PCI_PLUGIN, value), vcpu);
}

// ---- Actions -----------------------------------------------------------------------------------

uint32_t MonitorActionSetBit(MonitorActionShared* shared, uint32_t action, int vcpu,
                             bool kickByClass) {
    if (*addRestricted != 0 && *vcpusExiting == 0 &&
        !actionSets->classes[CLASS_RESTRICTED].Has(action) &&
        !actionSets->classes[CLASS_RESTRICTED_RESUMES].Has(action)) {
        Log("MonitorActionSetBit: vcpu-%d id %d\n", vcpu, static_cast<int>(action));
        MonitorAction_Dump(10871);
    }
    const uint64_t bit = uint64_t{1} << action % 64;
    const bool wasPending = (shared->pending[action / 64].fetch_or(bit) & bit) != 0;
    shared->anyPending = 1;
    if (vcpu == QEV_GetCurrentVCPU()) {
        return 0;  // it looks before it goes on
    }
    if (wasPending && action != MONITOR_ACTION_MESSAGES && action != MONITOR_ACTION_FAST_IPI) {
        return 0;
    }
    uint32_t attention = 0;
    if (!wasPending) {
        attention = MONITOR_ATTENTION_WAKE;
    }
    const uint8_t mode = shared->kickMode;
    if ((mode == MONITOR_KICK_ALWAYS || (mode == MONITOR_KICK_BY_CLASS && kickByClass)) &&
        *Record(vcpu).runningInVMM != 0) {
        attention |= MONITOR_ATTENTION_KICK;
    }
    return attention;
}

void MonitorAction_Raise(uint32_t action, int vcpu) { GetAttention(vcpu, RaiseBit(action, vcpu)); }

bool MonitorAction_RaiseOnSet(uint32_t action, const VCPUSet& vcpuSet) {
    AttentionList list;
    bool someOutside = false;
    ForEachVCPU(vcpuSet, [&](int vcpu) {
        list.Add(vcpu, RaiseBit(action, vcpu));
        someOutside = someOutside || *Record(vcpu).runningInVMM == 0;
    });
    list.Get();
    return someOutside;
}

bool MonitorAction_RaiseOnAll(uint32_t action) {
    return MonitorAction_RaiseOnSet(action, vcpuSetFull);
}

void MonitorAction_RequestExit() {
    MonitorAction_Raise(MONITOR_ACTION_EXIT, MonitorAction_TargetVCPU());
}

void MonitorAction_WakeFromPoweronSuspend() {
    if (*inPoweronSuspend == 0) {
        return;
    }
    int32_t none = -1;
    awokenVCPU->compare_exchange_strong(none, MonitorAction_TargetVCPU());
    MonitorAction_Raise(MONITOR_ACTION_NOP, MonitorAction_TargetVCPU());
}

bool MonitorAction_IsAddRestricted() { return *addRestricted != 0; }
void MonitorAction_ClearAddRestricted() { *addRestricted = 0; }
bool MonitorAction_IsPending(int vcpu) { return Record(vcpu).shared->anyPending != 0; }

void MonitorAction_RegisterHandler(uint32_t action, uint64_t handler, uint32_t data, uint32_t data2,
                                   uint32_t classes) {
    VERIFY(action < kMonitorActions);
    handlers->entries[action] = {handler, data, data2};
    for (int member = 0; member < kClasses; member++) {
        if ((classes >> member & 1) != 0) {
            actionSets->classes[member].Add(action);
        }
    }
    actionSets->registered.Add(action);
    for (int word = 0; word < 2; word++) {
        actionSets->registeredUnrestricted.words[word] =
            actionSets->registered.words[word] &
            ~actionSets->classes[CLASS_RESTRICTED_RESUMES].words[word];
    }
}

uint32_t MonitorAction_AllocHandler(uint64_t handler, uint32_t data, uint32_t data2,
                                    uint32_t classes) {
    for (uint32_t action = 0; action < kMonitorActions; action++) {
        if (!actionSets->registered.Has(action)) {
            MonitorAction_RegisterHandler(action, handler, data, data2, classes);
            return action;
        }
    }
    return kMonitorActionNone;
}

void MonitorAction_Dump(int bugNr) {
    for (size_t vcpu = 0; vcpu < vcpus.size(); vcpu++) {
        MonitorActionShared* shared = vcpus[vcpu].shared;
        int32_t unlocked = 0;
        const bool locked = shared->ringLock.state.compare_exchange_strong(unlocked, 1);
        if (!locked) {
            Log("Reading/Dumping unlocked\n");
        }
        const int number = static_cast<int>(vcpu);
        std::string line = Str_AsprintfOrPanic("VCPU %d: pending actions = ", number);
        for (int word = 0; word < 2; word++) {
            line += Str_AsprintfOrPanic("word[%d]: %#lx ", word, shared->pending[word].load());
        }
        Log("%s\n", line.c_str());
        for (const MonitorActionMsg& slot : shared->ring) {
            if (shared->anyPending == 0 || slot.kindWord == UINT32_MAX) {
                continue;
            }
            line = Str_AsprintfOrPanic("VCPU %d: Q has %d, Data: ", number,
                                       static_cast<int>(slot.kindWord));
            uint32_t words[sizeof slot.body / sizeof(uint32_t)];
            memcpy(words, slot.body, sizeof words);
            for (uint32_t word : words) {
                line += Str_AsprintfOrPanic("%#x ", word);
            }
            Log("%s\n", line.c_str());
        }
        if (locked) {
            MX_Unlock(&shared->ringLock);
        }
    }
    VERIFY_BUG(bugNr, bugNr == 0);
}

POWERON_ROW(37, "MonitorAction", PowerOn, PowerOff);
