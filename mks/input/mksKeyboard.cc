// The host's keyboard: its keys, their repetition, and what types by itself.
#include "mks/input/mksKeyboard.h"

#include <algorithm>
#include <deque>
#include <string>
#include <utility>

#include "lib/keyboard/hidKeymap.h"
#include "lib/lock/userLock.h"
#include "lib/unicode/codeSet.h"
#include "mks/input/mksInputInt.h"
#include "mks/input/mksMouse.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksThread.h"
#include "mks/x11/mksX.h"

namespace {

constexpr uint32_t kBackendLockRank = 1992;
constexpr uint32_t kSourceLockRank = 1998;
constexpr uint8_t kLeftShift = 0x02;

// A text that is being typed.
struct Typing {
    std::string text;
    MKSTypedFn done;
    size_t typed = 0;  // characters
};

struct Keyboard {
    MXUserExclLock* const backendLock = MXUser_CreateExclLock("mksKeyboardLock", kBackendLockRank);
    bool isGrabbed = false;  // under it

    MXUserExclLock* const sourceLock =
        MXUser_CreateExclLock("mksKeyboardSourceLock", kSourceLockRank);
    // Under it.
    MKSInputSource* source = nullptr;  // null while powered off
    uint32_t repeatingKey = 0;         // the key pressed last, while it is held
    bool hasRepeated = false;
    int64_t nextRepeatUs = 0;
    uint32_t delayedRelease = 0;  // of a GUI key

    // Under the MKS lock.
    MKSInputSource* automation = nullptr;
    std::deque<Typing> texts;  // one after the other
    uint32_t refusals = 0;     // since the guest has last taken a character
};

Keyboard& GetKeyboard() {
    static Keyboard& keyboard = *new Keyboard;
    return keyboard;
}

void LogKeyboard(uint32_t level, const char* text) {
    MKS_LogArea(mks.config.logLevelKeyboard, level, "%s", text);
}

// ---- Repetition. Under the source's lock -------------------------------------------------------

void OnRepeatTimer(void*);

void ArmRepeat(Keyboard* keyboard, int64_t now) {
    MKSThread_Cancel(OnRepeatTimer, nullptr);
    if (keyboard->repeatingKey != 0) {
        MKSThread_RunLater(OnRepeatTimer, nullptr,
                           std::max<int64_t>(0, keyboard->nextRepeatUs - now));
    }
}

void UpdateRepeat(Keyboard* keyboard, uint32_t usage, bool down) {
    if (mks.config.disableTypematic) {
        return;
    }
    if (down && usage != keyboard->repeatingKey) {
        keyboard->repeatingKey = usage;
        keyboard->hasRepeated = false;
    } else if (!down && usage == keyboard->repeatingKey) {
        keyboard->repeatingKey = 0;
    }
    const MKSTypematic rates = MKS_GetTypematicRates();
    const int64_t now = MKS_NowUs();
    keyboard->nextRepeatUs = now + (keyboard->hasRepeated ? rates.periodUs : rates.delayUs);
    ArmRepeat(keyboard, now);
}

bool IsRepeatDue(const Keyboard& keyboard) {
    return keyboard.source != nullptr && keyboard.repeatingKey != 0 &&
           MKS_NowUs() >= keyboard.nextRepeatUs;
}

void Send(Keyboard* keyboard, uint32_t usage, bool down) {
    MKSInputSource_SendKey(keyboard->source, usage, down, MKSAddRightAlt::No,
                           MKS_INPUT_HOST_DEVICE);
}

void OnRepeatTimer(void*) {
    Keyboard& keyboard = GetKeyboard();
    const auto isFirst = [&] {
        const ExclLockScope lock(keyboard.sourceLock);
        return IsRepeatDue(keyboard) && !keyboard.hasRepeated;
    };
    if (isFirst()) {
        // The host may have queued the key's release already.
        const ExclLockScope events(mksLocks.mksHostEventsLock);
        const MKSLockScope lock;
        MKSX_ProcessEvents();
    }
    const ExclLockScope lock(keyboard.sourceLock);
    if (IsRepeatDue(keyboard)) {
        const int64_t now = MKS_NowUs();
        keyboard.hasRepeated = true;
        keyboard.nextRepeatUs = now + MKS_GetTypematicRates().periodUs;
        ArmRepeat(&keyboard, now);
        Send(&keyboard, keyboard.repeatingKey, true);
    }
}

// ---- Keys. Under the source's lock -------------------------------------------------------------

void OnDelayedRelease(void*);

// The key whose release was put off, or 0.
uint32_t TakeDelayedRelease(Keyboard* keyboard) {
    const uint32_t usage = std::exchange(keyboard->delayedRelease, 0);
    if (usage != 0) {
        MKSThread_Cancel(OnDelayedRelease, nullptr);
    }
    return usage;
}

void FinishDelayedRelease(Keyboard* keyboard) {
    if (const uint32_t usage = TakeDelayedRelease(keyboard); usage != 0) {
        Send(keyboard, usage, false);
    }
}

void OnDelayedRelease(void*) {
    Keyboard& keyboard = GetKeyboard();
    const ExclLockScope lock(keyboard.sourceLock);
    if (keyboard.source != nullptr) {
        FinishDelayedRelease(&keyboard);
    }
}

void HandleKey(Keyboard* keyboard, uint32_t usage, bool down) {
    FinishDelayedRelease(keyboard);
    const int32_t delayMs = mks.grabPrefs.delayGUIKeyUp;
    if (delayMs > 0 && !down && (usage == kMKSKeyLeftGUI || usage == kMKSKeyRightGUI) &&
        MKSThread_RunLater(OnDelayedRelease, nullptr, int64_t{delayMs} * 1000)) {
        keyboard->delayedRelease = usage;
    } else {
        Send(keyboard, usage, down);
    }
    UpdateRepeat(keyboard, usage, down);
}

// ---- The module --------------------------------------------------------------------------------

bool PowerOn() {
    MKS_Log(1, "MKS Keyboard: Powering on MKSKeyboard\n");
    Keyboard& keyboard = GetKeyboard();
    keyboard.automation = MKSInputSource_Create(MKSInputSlot::AutomationKeyboard);
    {
        const ExclLockScope lock(keyboard.sourceLock);
        keyboard.source = MKSInputSource_Create(MKSInputSlot::HostKeyboard);
    }
    const ExclLockScope lock(keyboard.backendLock);
    return x11KeyboardBackendOps.powerOn == nullptr || x11KeyboardBackendOps.powerOn();
}

void PowerOff() {
    LogKeyboard(1, "MKSKeyboard_PowerOff\n");
    Keyboard& keyboard = GetKeyboard();
    {
        const ExclLockScope lock(keyboard.backendLock);
        if (keyboard.source != nullptr && x11KeyboardBackendOps.powerOff != nullptr) {
            x11KeyboardBackendOps.powerOff();
        }
        keyboard.isGrabbed = false;
    }
    const ExclLockScope lock(keyboard.sourceLock);
    keyboard.repeatingKey = keyboard.delayedRelease = 0;
    MKSInputSource_Destroy(std::exchange(keyboard.source, nullptr));
    MKSInputSource_Destroy(std::exchange(keyboard.automation, nullptr));
    keyboard.texts.clear();
}

MKS_MODULE_ROW(9, "MKSKeyboard", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

bool MKSKeyboard_Grab() {
    Keyboard& keyboard = GetKeyboard();
    const ExclLockScope lock(keyboard.backendLock);
    LogKeyboard(2, "MKSKeyboard_Grab\n");
    keyboard.isGrabbed = x11KeyboardBackendOps.grab != nullptr && x11KeyboardBackendOps.grab();
    return keyboard.isGrabbed;
}

void MKSKeyboard_Ungrab(bool release) {
    Keyboard& keyboard = GetKeyboard();
    const ExclLockScope lock(keyboard.backendLock);
    if (std::exchange(keyboard.isGrabbed, false)) {
        LogKeyboard(2, release ? "MKSKeyboard_Ungrab release\n" : "MKSKeyboard_Ungrab\n");
        x11KeyboardBackendOps.ungrab(release);
    }
}

void MKSKeyboard_SetLEDs(uint32_t leds) {
    LogKeyboard(3, "MKSKeyboard_SetLEDs\n");
    const ExclLockScope lock(GetKeyboard().backendLock);
    if (mks.config.keyboardForceHostNumlockLEDOn) {
        leds |= MKS_LED_NUM_LOCK;
    } else if (mks.config.keyboardForceHostNumlockLEDOff) {
        leds &= ~uint32_t{MKS_LED_NUM_LOCK};
    }
    if (x11KeyboardBackendOps.setLEDs != nullptr) {
        x11KeyboardBackendOps.setLEDs(leds);
    }
}

void MKSKeyboard_KeyScancode(uint32_t scancode, bool down) {
    MKSKeyboard_KeyUsage(HIDKeymap_ScancodeToUsage(scancode), down);
}

void MKSKeyboard_KeyUsage(uint32_t usage, bool down) {
    Keyboard& keyboard = GetKeyboard();
    {
        const ExclLockScope lock(keyboard.sourceLock);
        if (usage != 0 && keyboard.source != nullptr) {
            HandleKey(&keyboard, usage, down);
        }
    }
    MKS_CheckHang();
}

void MKSKeyboard_UIKey(uint32_t usage, bool down) {
    Keyboard& keyboard = GetKeyboard();
    const ExclLockScope lock(keyboard.sourceLock);
    if (usage != 0 && keyboard.source != nullptr && !(down && usage == keyboard.repeatingKey)) {
        HandleKey(&keyboard, usage, down);
    }
}

void MKSKeyboard_ReleaseAll(uint32_t flags) {
    Keyboard& keyboard = GetKeyboard();
    const ExclLockScope lock(keyboard.sourceLock);
    if (keyboard.source != nullptr) {
        TakeDelayedRelease(&keyboard);
        UpdateRepeat(&keyboard, keyboard.repeatingKey, false);
        MKSInputState_Reset(&keyboard.source->pending);
        keyboard.source->pending.flags = flags;
        MKSInputSource_Commit(keyboard.source);
    }
}

void MKSKeyboard_SyncLocksAtGrab(uint32_t hostLEDs) {
    const MKSConfig& config = mks.config;
    const uint32_t different = hostLEDs ^ MKS_GetGuestLEDs();
    const struct {
        bool isSynced;
        MKSLEDs led;
        uint32_t usage;
    } locks[] = {
        {config.keyboardSyncNumLockAtGrab, MKS_LED_NUM_LOCK, kMKSKeyNumLock},
        {config.keyboardSyncCapsLockAtGrab, MKS_LED_CAPS_LOCK, kMKSKeyCapsLock},
        {config.keyboardSyncScrollLockAtGrab, MKS_LED_SCROLL_LOCK, kMKSKeyScrollLock},
    };
    for (const auto& row : locks) {
        if (row.isSynced && (different & row.led) != 0) {
            MKSKeyboard_KeyUsage(row.usage, true);
            MKSKeyboard_KeyUsage(row.usage, false);
        }
    }
}

// ---- Typing ------------------------------------------------------------------------------------

void MKSInput_SendModifiedKey(uint32_t usage, uint8_t modifiers, uint32_t flags) {
    MKSInputSource* const source = MKSInputSource_Create(MKSInputSlot::SingleKey);
    source->pending.flags = flags;
    for (int i = 0; i < kMKSModifiers; i++) {
        MKSInputState_AddEntry(&source->pending, {MKSUsage_Modifier(i), flags, modifiers >> i & 1});
    }
    MKSInputState_AddEntry(&source->pending, {usage, flags | MKS_INPUT_PRESSED, 1});
    MKSInputSource_Commit(source);
    MKSInputSource_Destroy(source);
}

namespace {

void GiveUpTyping() {
    for (const Typing& text : std::exchange(GetKeyboard().texts, {})) {
        text.done(false);
    }
}

// One character after the other. The guest's driver keeps some five to ten of them for a program
// that is busy, and drops what comes then: this leaves the program a tenth of a second.
void TypeMore(void*) {
    constexpr int64_t kIntervalUs = 20'000;
    constexpr uint32_t kMostRefusals = 60'000'000 / kIntervalUs;
    const MKSLockScope lock;
    Keyboard& keyboard = GetKeyboard();
    if (keyboard.texts.empty()) {
        return;
    }
    keyboard.refusals = MKSInput_HasRoomForText() ? 0 : keyboard.refusals + 1;
    if (keyboard.refusals == 0) {
        Typing& text = keyboard.texts.front();
        const HIDCharKey key = *HIDKeymap_CharToUsage(text.text[text.typed++]);
        MKSInput_SendModifiedKey(key.usage, key.shifted ? kLeftShift : 0, MKS_INPUT_AUTOMATION);
        if (text.typed == text.text.size()) {
            text.done(true);
            keyboard.texts.pop_front();
        }
    }
    if (!keyboard.texts.empty() && (keyboard.refusals == kMostRefusals ||
                                    !MKSThread_RunLater(TypeMore, nullptr, kIntervalUs))) {
        GiveUpTyping();
    }
}

}  // namespace

std::string_view MKSInput_FindUntypable(std::string_view text) {
    const auto first =
        std::ranges::find_if(text, [](char c) { return !HIDKeymap_CharToUsage(c).has_value(); });
    const char* const end = text.data() + text.size();
    const char* const begin = text.data() + (first - text.begin());
    const size_t length = begin == end ? 0 : CodeSet_DecodeUtf8Char(begin, end, nullptr);
    return {begin, begin == end ? 0 : std::max<size_t>(length, 1)};
}

bool MKSInput_TypeString(std::string_view text, MKSTypedFn done) {
    if (!MKSInput_FindUntypable(text).empty()) {
        return false;
    }
    if (text.empty()) {
        done(true);
        return true;
    }
    std::deque<Typing>& texts = GetKeyboard().texts;
    texts.push_back({.text = std::string(text), .done = std::move(done)});
    if (texts.size() == 1) {
        GetKeyboard().refusals = 0;
        TypeMore(nullptr);
    }
    return true;
}

void MKSInput_InjectKey(uint32_t scancode, bool down, uint32_t flags) {
    MKSInputSource* const source = GetKeyboard().automation;
    const uint32_t usage = HIDKeymap_ScancodeToUsage(scancode);
    if (source != nullptr && usage != 0) {
        MKSInputSource_SendKey(source, usage, down, MKSAddRightAlt::No, flags);
    }
}

void MKSInput_ReleaseInjected() {
    if (MKSInputSource* const source = GetKeyboard().automation) {
        MKSInputState_Reset(&source->pending);
        MKSInputSource_Commit(source);
    }
    MKSInput_InjectPointer({}, MKSPointerUnits::Pixels);
}
