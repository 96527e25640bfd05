// The queues of input.
//
//     sources ─► incoming queue ─► filters ─► outgoing queue ─► the guest's devices
//
// One timer on the MKS thread drains both. An event that the guest's keyboard has no room for
// waits, and holds back all that follow it.
#include "mks/input/mksInputMain.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <string>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/poll/workQueue.h"
#include "lib/string/str.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksThread.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbScreen.h"

namespace {

constexpr uint32_t kDrainLockRank = 1399;
constexpr uint32_t kQueueLockRank = 2000;
constexpr size_t kMaxIncoming = 2048;  // and one more, when those are all of the other kind
constexpr size_t kMaxOutgoing = 256;
constexpr size_t kOutgoingReserve = 10;  // what one event may become in the filters

// How long to wait until the guest reads its keyboard. One without a driver never does.
constexpr int64_t kMinRetryUs = 500;
constexpr int64_t kMaxRetryUs = 50'000;

// How fast keys go to the guest: a few at once, then one event in each interval. A guest's driver
// takes them in its interrupt handler and keeps them in a small buffer for its programs. What comes
// in a burst, from a console that pastes or a network that hung, would overrun that and be lost.
constexpr int64_t kKeyIntervalUs = 2000;
constexpr int64_t kMaxKeysAtOnce = 8;

// What happens to a key on its way can be read in the log: "loglevel.mksInput" at 2 tells of each
// filter that drops or changes one, at 3 also for the pointer.
struct Filter {
    const char* name;
    bool (*call)(MKSInputEvent*, MKSInputFollowUps*);
};
constexpr Filter kFilters[] = {
    {"MKSGamingMouse_SanitizerFilter", MKSGamingMouse_SanitizerFilter},
    {"MKSCursorPosition_Filter", MKSCursorPosition_Filter},
    {"MKSGamingMouse_Filter", MKSGamingMouse_Filter},
    {"MKSQuote_Filter", MKSQuote_Filter},
    {"MKSHardUngrab_Filter", MKSHardUngrab_Filter},
    {"MKSRemapper_Filter", MKSRemapper_Filter},
    {"MKSKeyDelayer_DelayerFilter", MKSKeyDelayer_DelayerFilter},
    {"MKSOneToOneMapper_Filter", MKSOneToOneMapper_Filter},
    {"MKSKeyDelayer_EaterFilter", MKSKeyDelayer_EaterFilter},
    {"MKSHostCursor_Filter", MKSHostCursor_Filter},
    {"MKSCoordinateConverter_Filter", MKSCoordinateConverter_Filter},
    {"MKSKeyDelayer_TimeDelayerFilter", MKSKeyDelayer_TimeDelayerFilter},
};

struct Input {
    MXUserExclLock* const drainLock = MXUser_CreateExclLock("mksInputDrainLock", kDrainLockRank);
    bool isPaused = false;          // under it
    int64_t retryUs = kMinRetryUs;  // likewise
    int64_t nextKeyUs = 0;          // likewise: when the next one is due if there were no bursts
    uint32_t unreadKeys = 0;        // likewise: as the last pointer event found them
    int64_t keysReadUs = 0;         // likewise: when that number changed

    std::atomic<bool> drainScheduled = false;

    MXUserExclLock* const queueLock =
        MXUser_CreateExclLock("mksInputIncomingQueueLock", kQueueLockRank);
    std::deque<MKSInputEvent> incoming;  // under it

    // Under "mksInputLock".
    std::deque<MKSInputEvent> outgoing;
    std::vector<MKSInputEvent> chain;  // what the filters have made of an event
    std::vector<MKSInputEvent> next;
    MKSInputFollowUps followUps;
};

Input& GetInput() {
    static Input& input = *new Input;
    return input;
}

void LogInput(const char* text) { MKS_LogArea(mks.config.logLevelInput, 1, "%s", text); }

// ---- Filters ---------------------------------------------------------------------------------

enum class Phase { Typematic, Pressed, Held };

Phase PhaseOf(const MKSInputEntry& entry) {
    return (entry.flags & MKS_INPUT_TYPEMATIC) != 0 ? Phase::Typematic
           : (entry.flags & MKS_INPUT_PRESSED) != 0 ? Phase::Pressed
                                                    : Phase::Held;
}

// Brings two entries into agreement, of which `later` follows. True when `entry` counts no more.
bool Reconcile(MKSInputEntry* entry, MKSInputEntry* later) {
    if (PhaseOf(*entry) == Phase::Typematic || PhaseOf(*later) == Phase::Typematic) {
        return PhaseOf(*entry) == PhaseOf(*later);  // one key repeats: the last
    }
    if (PhaseOf(*entry) == Phase::Pressed && PhaseOf(*later) == Phase::Pressed) {
        entry->flags &= ~uint32_t{MKS_INPUT_PRESSED};  // one key goes down: the last
    }
    if (entry->usage != later->usage) {
        return false;
    }
    if (entry->value == later->value) {
        entry->flags |= later->flags & ~uint32_t{MKS_INPUT_PRESSED};
        later->flags |= MKS_INPUT_DISCARDED;
    }
    return entry->value != 0 && later->value == 0;  // forced up
}

// Leaves one entry for each key that is held, and one repetition.
void Collapse(MKSInputEvent* event) {
    const auto entries = event->Entries();
    for (size_t i = 0; i < entries.size(); i++) {
        for (size_t j = i + 1; j < entries.size(); j++) {
            if (((entries[i].flags | entries[j].flags) & MKS_INPUT_DISCARDED) == 0 &&
                Reconcile(&entries[i], &entries[j])) {
                entries[i].flags |= MKS_INPUT_DISCARDED;
            }
        }
    }
    MKSInputState_RemoveIf(event, [](const MKSInputEntry& entry) {
        return (entry.flags & MKS_INPUT_DISCARDED) != 0 || entry.value == 0;
    });
}

// "7:e1 7:4+", by page and usage: the left Shift is held, and the key A has just gone down.
std::string Describe(const MKSInputEvent& event) {
    std::string text = "[";
    for (const MKSInputEntry& entry : event.Entries()) {
        const char* const change = entry.value == 0                     ? "-"
                                   : PhaseOf(entry) == Phase::Typematic ? "*"
                                   : PhaseOf(entry) == Phase::Pressed   ? "+"
                                                                        : "";
        text += Str_AsprintfOrPanic("%s%x:%x%s", text.size() > 1 ? " " : "",
                                    HIDUsage_Page(entry.usage), HIDUsage_ID(entry.usage), change);
    }
    if (event.kind == MKSInputKind::Pointer) {
        text += Str_AsprintfOrPanic(" %s %d, %d", event.absolute ? "at" : "by", event.x, event.y);
    }
    return text + "]";
}

// What a filter has made of an event, if that is another one.
void TellChange(const Filter& filter, const std::string& before, const MKSInputEvent* kept,
                const MKSInputFollowUps& followUps) {
    std::string after = kept != nullptr ? Describe(*kept) : "";
    for (const MKSInputEvent& event : followUps) {
        after += Describe(event);
    }
    if (after.empty()) {
        Log("MKSInput: %s drops %s\n", filter.name, before.c_str());
    } else if (after != before) {
        Log("MKSInput: %s changes %s to %s\n", filter.name, before.c_str(), after.c_str());
    }
}

// The result is in `chain`.
void RunFilters(Input* input, MKSInputEvent event) {
    const bool isLogged =
        MKS_IsLogged(mks.config.logLevelInput, event.kind == MKSInputKind::Keyboard ? 2 : 3);
    Collapse(&event);
    input->chain.assign(1, event);
    for (const Filter& filter : kFilters) {
        // Most filters leave a single event a single one, which needn't be copied then.
        bool staysSingle = false;
        input->next.clear();
        for (MKSInputEvent& each : input->chain) {
            input->followUps.clear();
            const std::string before = isLogged ? Describe(each) : std::string();
            const bool isKept = filter.call(&each, &input->followUps);
            if (isLogged) {
                TellChange(filter, before, isKept ? &each : nullptr, input->followUps);
            }
            staysSingle = isKept && input->chain.size() == 1 && input->followUps.empty();
            if (isKept && !staysSingle) {
                input->next.push_back(each);
                input->next.insert(input->next.end(), input->followUps.begin(),
                                   input->followUps.end());
            }
        }
        if (!staysSingle) {
            std::swap(input->chain, input->next);
        }
        for (MKSInputEvent& each : input->chain) {
            Collapse(&each);
        }
    }
}

// ---- Draining ----------------------------------------------------------------------------------

bool TakeIncoming(Input* input, MKSInputEvent* event) {
    const ExclLockScope lock(input->queueLock);
    if (input->incoming.empty()) {
        return false;
    }
    *event = input->incoming.front();
    input->incoming.pop_front();
    return true;
}

void FilterIncoming(Input* input) {
    MKSInputEvent event;
    while (input->outgoing.size() + kOutgoingReserve < kMaxOutgoing &&
           TakeIncoming(input, &event)) {
        const int64_t now = MKS_NowUs();
        mks.inputStartTime = now;
        MKS_NoteInputTime(now);
        RunFilters(input, event);
        for (const MKSInputEvent& filtered : input->chain) {
            if (input->outgoing.size() == kMaxOutgoing) {
                LogInput("MKSInput: Outgoing queue filled, dropping event\n");
                break;
            }
            input->outgoing.push_back(filtered);
        }
    }
    mks.inputStartTime = 0;
}

// 0 when the guest may get another key now; else for how long that has to wait.
int64_t GetKeyDelay(const Input& input, int64_t now) {
    return std::max<int64_t>(0, input.nextKeyUs - now - (kMaxKeysAtOnce - 1) * kKeyIntervalUs);
}

// The guest reads its keys one by one, with pauses. A click that comes behind them must not go
// first, or what is typed ends up elsewhere.
bool MustWaitForKeys(Input* input) {
    const uint32_t unread = MKSRole_CountUnreadKeys();
    const int64_t now = unread == 0 ? 0 : MKS_NowUs();
    if (std::exchange(input->unreadKeys, unread) != unread) {
        input->keysReadUs = now;
    }
    return unread != 0 && now - input->keysReadUs < kMaxRetryUs;
}

// Answers after how long there may be more to deliver.
int64_t DeliverOutgoing(Input* input) {
    while (!input->outgoing.empty()) {
        MKSInputEvent& event = input->outgoing.front();
        const bool isKey = event.kind == MKSInputKind::Keyboard;
        const int64_t now = event.timeUs == 0 && !isKey ? 0 : MKS_NowUs();
        if (event.timeUs > now) {
            return event.timeUs - now;
        }
        if (!isKey) {
            if (MustWaitForKeys(input)) {
                return kMinRetryUs;
            }
            MKSRole_SendPointerEvent(event);
        } else if (const int64_t delayUs = GetKeyDelay(*input, now); delayUs > 0) {
            return delayUs;
        } else if (MKSRole_KeyboardCanAccept()) {
            MKSRole_SendKeyboardEvent(event);
            input->nextKeyUs = std::max(input->nextKeyUs, now) + kKeyIntervalUs;
            input->retryUs = kMinRetryUs;
        } else {
            return std::exchange(input->retryUs, std::min(input->retryUs * 2, kMaxRetryUs));
        }
        input->outgoing.pop_front();
    }
    return 0;
}

bool HasIncoming(Input* input) {
    const ExclLockScope lock(input->queueLock);
    return !input->incoming.empty();
}

void Drain(void*) {
    Input& input = GetInput();
    input.drainScheduled = false;
    const ExclLockScope drain(input.drainLock);
    if (input.isPaused) {
        return;
    }
    const ExclLockScope lock(mksLocks.mksInputLock);
    FilterIncoming(&input);
    const int64_t waitUs = DeliverOutgoing(&input);
    MKS_CheckHang();
    if (!input.outgoing.empty() || HasIncoming(&input)) {
        MKSInput_ScheduleDrain(waitUs);
    }
}

// ---- The module --------------------------------------------------------------------------------

constexpr void (*kFilterStarts[])() = {
    MKSCursorPosition_PowerOn, MKSGamingMouse_PowerOn, MKSQuote_PowerOn,
    MKSHardUngrab_PowerOn,     MKSRemapper_PowerOn,    MKSKeyDelayer_PowerOn,
    MKSOneToOneMapper_PowerOn, MKSHostCursor_PowerOn,
};

bool ScheduleDeferred(PollCallbackFn callback, void* data) {
    return MKSThread_RunLater(callback, data);
}

WorkQueue& GetDeferred() {
    static WorkQueue& queue = *new WorkQueue("mksInputWorkLock", ScheduleDeferred);
    return queue;
}

void PowerOn() {
    MKS_Log(1, "MKSInput: Powering on MKSInput\n");
    const ExclLockScope lock(mksLocks.mksInputLock);
    for (const auto start : kFilterStarts) {
        start();
    }
}

void PowerOff() {
    GetDeferred().Clear();
    Input& input = GetInput();
    const ExclLockScope drain(input.drainLock);
    const ExclLockScope lock(mksLocks.mksInputLock);
    MKSHostCursor_PowerOff();
    const ExclLockScope queue(input.queueLock);
    input.incoming.clear();
    input.outgoing.clear();
    input.isPaused = false;
    input.nextKeyUs = 0;
    input.drainScheduled = false;
}

MKS_MODULE_ROW(5, "MKSInput", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

void MKSInput_QueueIncoming(const MKSInputEvent& event) {
    Input& input = GetInput();
    {
        const ExclLockScope lock(input.queueLock);
        std::deque<MKSInputEvent>& incoming = input.incoming;
        const auto last = incoming.size() < kMaxIncoming
                              ? incoming.rend()
                              : std::find_if(incoming.rbegin(), incoming.rend(),
                                             [&](const auto& e) { return e.kind == event.kind; });
        if (last == incoming.rend()) {
            incoming.push_back(event);
        } else {
            // The newest state must arrive: what was let go would else stay down.
            LogInput("MKSInput: Incoming queue filled, dropping events\n");
            *last = event;
        }
    }
    MKSInput_ScheduleDrain(0);
}

bool MKSInput_HasRoomForText() {
    Input& input = GetInput();
    const ExclLockScope lock(input.queueLock);
    return input.incoming.size() < kMaxIncoming / 2;
}

bool MKSInput_Defer(std::function<void()> work) {
    return GetDeferred().Post([work = std::move(work)] {
        const MKSLockScope lock;
        work();
    });
}

void MKSInput_ScheduleDrain(int64_t delayUs) {
    Input& input = GetInput();
    if (!input.drainScheduled.exchange(true) && !MKSThread_RunLater(Drain, nullptr, delayUs)) {
        input.drainScheduled = false;
    }
}

void MKSInput_SetDrainPaused(bool paused) {
    Input& input = GetInput();
    {
        const ExclLockScope lock(input.drainLock);
        input.isPaused = paused;
    }
    if (!paused) {
        MKSInput_ScheduleDrain(0);
    }
}

// ---- For devices -------------------------------------------------------------------------------

void MKSInput_DeliverPointer(const MKSInputEvent& event, MKSReportFn report, MKSRelative relative) {
    if (!event.absolute && relative == MKSRelative::Refused) {
        return;
    }
    MKSMouseReport result = {.absolute = event.absolute,
                             .x = event.x,
                             .y = event.y,
                             .wheel = event.wheel,
                             .pan = event.pan,
                             .pressure = event.pressure};
    for (const MKSInputEntry& entry : event.Entries()) {
        if (MKSUsage_IsButton(entry.usage)) {
            result.buttons |= static_cast<uint16_t>(1u << (HIDUsage_ID(entry.usage) - 1));
        } else if (entry.usage == kMKSPenInRange) {
            result.inRange = entry.value != 0;
        } else if (entry.usage == kMKSPenInvert) {
            result.invert = entry.value != 0;
        }
    }
    if (event.absolute) {
        const std::optional<SWBScreenDef> screen = SWBScreen_GetInfo(event.screen);
        if (!screen) {
            return;
        }
        result.x += screen->x;
        result.y += screen->y;
    }
    report(result);
}

std::vector<MKSInputDeviceState::Change> MKSInputDeviceState::Diff(const MKSInputEvent& event) {
    const auto isHeldIn = [](const MKSInputEvent& state, const MKSInputEntry& entry) {
        return PhaseOf(entry) != Phase::Typematic &&
               std::any_of(
                   state.Entries().begin(), state.Entries().end(), [&](const MKSInputEntry& other) {
                       return other.usage == entry.usage && PhaseOf(other) != Phase::Typematic;
                   });
    };
    std::vector<Change> changes;
    for (const bool modifiers : {false, true}) {
        for (const MKSInputEntry& entry : held_.Entries()) {
            if (MKSUsage_IsModifier(entry.usage) == modifiers && !isHeldIn(event, entry) &&
                PhaseOf(entry) != Phase::Typematic) {
                changes.push_back({entry.usage, false});
            }
        }
    }
    for (const MKSInputEntry& entry : event.Entries()) {
        if (!isHeldIn(held_, entry)) {
            changes.push_back({entry.usage, true});
        }
    }
    held_ = event;
    return changes;
}

std::vector<uint32_t> MKSInputDeviceState::HeldUsages() const {
    std::vector<uint32_t> usages;
    for (const MKSInputEntry& entry : held_.Entries()) {
        if (PhaseOf(entry) != Phase::Typematic) {
            usages.push_back(entry.usage);
        }
    }
    return usages;
}

// ---- For key bindings --------------------------------------------------------------------------

bool MKSInput_ModifiersMatch(const MKSModifierCombination& combination, uint8_t modifiers) {
    for (size_t i = 0; i < combination.size(); i++) {
        const bool left = (modifiers >> i & 1) != 0;
        const bool right = (modifiers >> (i + 4) & 1) != 0;
        const auto asks = [side = combination[i]](MKSModifierSides bit) {
            return (side & bit) != 0;
        };
        const bool leftFits = asks(MKS_MODIFIER_LEFT_ANY) || left == asks(MKS_MODIFIER_LEFT);
        const bool rightFits = asks(MKS_MODIFIER_RIGHT_ANY) || right == asks(MKS_MODIFIER_RIGHT);
        const bool swapped = asks(MKS_MODIFIER_EITHER) &&
                             (asks(MKS_MODIFIER_LEFT_ANY) || right == asks(MKS_MODIFIER_LEFT)) &&
                             (asks(MKS_MODIFIER_RIGHT_ANY) || left == asks(MKS_MODIFIER_RIGHT));
        if (!(leftFits && rightFits) && !swapped) {
            return false;
        }
    }
    return true;
}

uint8_t MKSInput_GetAskedModifiers(const MKSModifierCombination& combination) {
    constexpr uint8_t kLeft = MKS_MODIFIER_LEFT | MKS_MODIFIER_LEFT_ANY;
    constexpr uint8_t kRight = MKS_MODIFIER_RIGHT | MKS_MODIFIER_RIGHT_ANY;
    uint8_t asked = 0;
    for (size_t i = 0; i < combination.size(); i++) {
        bool left = (combination[i] & kLeft) == MKS_MODIFIER_LEFT;
        bool right = (combination[i] & kRight) == MKS_MODIFIER_RIGHT;
        if ((combination[i] & MKS_MODIFIER_EITHER) != 0) {
            left = right = left || right;
        }
        asked |= static_cast<uint8_t>(left << i | right << (i + 4));
    }
    return asked;
}

bool MKSInput_LEDsMatch(const MKSLEDConditions& conditions) {
    const uint32_t leds = MKS_GetGuestLEDs();
    const auto fits = [leds](MKSLEDCondition condition, MKSLEDs led) {
        return condition == MKSLEDCondition::Any ||
               (condition == MKSLEDCondition::On) == ((leds & led) != 0);
    };
    return fits(conditions.numLock, MKS_LED_NUM_LOCK) &&
           fits(conditions.capsLock, MKS_LED_CAPS_LOCK) &&
           fits(conditions.scrollLock, MKS_LED_SCROLL_LOCK);
}
