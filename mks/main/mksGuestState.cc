// The guest's lights, key repetition and clipboard.
#include "mks/main/mksGuestState.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksKeyboard.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdb.h"
#include "mks/x11/mksX.h"
#include "qev/calls/screen.h"

MKSHotkeyModifiers mksHotkeyModifiers;
MKSHotkeySwitches mksHotkeySwitches;

namespace {

// ---- Lights ----------------------------------------------------------------------------------
//
// A guest may switch them as fast as it likes; the host's keyboard is slow. So each change takes a
// token, of which there are 100, and a new one comes every 10 ms.

constexpr int32_t kMaxLEDTokens = 100;
constexpr int64_t kLEDTokenUs = 10'000;

std::atomic<uint32_t> guestLEDs = 0;
std::atomic<bool> ledsScheduled = false;

// Under the MKS lock.
struct AppliedLEDs {
    bool any = false;  // have been applied since power-on
    uint32_t leds = 0;
    int32_t tokens = kMaxLEDTokens;
    int64_t refillUs = 0;
};
AppliedLEDs applied;

void UpdateLEDs();

void OnLEDTimer(void*) {
    const MKSLockScope lock;
    ledsScheduled = false;
    UpdateLEDs();
}

void ScheduleLEDs(int64_t delayUs) {
    if (!ledsScheduled.exchange(true) && !MKSThread_RunLater(OnLEDTimer, nullptr, delayUs)) {
        ledsScheduled = false;
    }
}

void RefillTokens() {
    const int64_t now = MKS_NowUs();
    const int64_t tokens = (now - applied.refillUs) / kLEDTokenUs;
    if (tokens > 0) {
        applied.refillUs = now;
        applied.tokens = static_cast<int32_t>(std::min<int64_t>(tokens, kMaxLEDTokens));
    }
}

void UpdateLEDs() {
    const uint32_t leds = guestLEDs;
    if (applied.any && leds == applied.leds) {
        return;
    }
    if (applied.tokens == 0) {
        RefillTokens();
    }
    if (applied.tokens == 0) {
        ScheduleLEDs(kLEDTokenUs);
        return;
    }
    applied.tokens--;
    applied.any = true;
    applied.leds = leds;
    if (SWBWindow_GetCount() != 0 && MKS_IsGrabbed()) {
        MKSKeyboard_SetLEDs(leds);
    }
    MKSRemoteMgr_SetLEDs(static_cast<uint8_t>(leds));
    MKSVmdb_UpdateLEDs(leds);
}

// ---- Key repetition --------------------------------------------------------------------------

// Until the guest sets its own: what a keyboard does after its reset.
std::atomic<MKSTypematic> typematic = MKSTypematic{.delayUs = 500'000, .periodUs = 91'743};

// ---- Clipboard -------------------------------------------------------------------------------

constexpr size_t kMaxSelection = 65436;

enum class Selection {
    Idle,
    FromGuest,  // the guest is sending
    ForGuest,   // the host's text waits to be taken
    Requested,  // of the host, when the guest asks for it
};
// Under the MKS lock.
Selection selectionState = Selection::Idle;
std::string selection;
size_t selectionPosition = 0;
bool isSelectionRead = false;  // the guest has asked for the length, and takes the rest now

void PublishSelection() {
    if (SWBWindow_GetCount() != 0) {
        MKSX_SetSelectionOwner();
    }
    MKSRemoteMgr_SendClipboard(selection);
}

void SetSelection(Selection state, std::string_view text) {
    selectionState = state;
    selection = text.substr(0, kMaxSelection);
    selectionPosition = 0;
    isSelectionRead = false;
}

// ---- The module --------------------------------------------------------------------------------

void PowerOn() {
    applied = {.any = false, .leds = 0, .tokens = kMaxLEDTokens, .refillUs = MKS_NowUs()};
    ledsScheduled = false;
    constexpr uint8_t kEither = MKS_MODIFIER_LEFT | MKS_MODIFIER_RIGHT_ANY | MKS_MODIFIER_EITHER;
    mksHotkeyModifiers = {.ctrl = kEither, .shift = 0, .alt = kEither, .win = 0};
    mksHotkeySwitches = {};
    SetSelection(Selection::Idle, {});
}

void PowerOff() { SetSelection(Selection::Idle, {}); }

MKS_MODULE_ROW(10, "MKSClipboard", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

uint32_t MKS_GetGuestLEDs() { return guestLEDs; }

void MKS_SetGuestLEDs(uint32_t leds) {
    guestLEDs = leds;
    UpdateLEDs();
}

void MKS_SetGuestLEDsAsync(uint8_t leds) {
    guestLEDs = leds;
    ScheduleLEDs(0);
}

void MKS_SetTypematicRates(uint32_t delayUs, uint32_t periodUs) {
    delayUs = std::max(delayUs, static_cast<uint32_t>(mks.config.minTypematicDelayUS));
    periodUs = std::max(periodUs, static_cast<uint32_t>(mks.config.minTypematicPeriodUS));
    MKS_Log(3, "MKS: Setting typematic rates: delay=%u, period=%u\n", delayUs, periodUs);
    typematic = {.delayUs = delayUs, .periodUs = periodUs};
}

MKSTypematic MKS_GetTypematicRates() { return typematic; }

uint32_t MKS_BackdoorGetSelLength() {
    if (selectionState == Selection::Requested) {
        if (SWBWindow_GetCount() != 0) {
            MKSX_RequestSelection();
        } else {
            Log("MKS Backdoor get sel length is called while in headless\n");
        }
    }
    if (selectionState != Selection::ForGuest) {
        return kMKSNoSelection;
    }
    selectionPosition = 0;
    isSelectionRead = true;
    return static_cast<uint32_t>(selection.size());
}

uint32_t MKS_BackdoorGetNextPiece() {
    if (selectionState != Selection::ForGuest) {
        return 0;
    }
    uint32_t piece = 0;
    selectionPosition +=
        selection.copy(reinterpret_cast<char*>(&piece), sizeof piece, selectionPosition);
    if (selectionPosition == selection.size()) {
        selectionState = Selection::Idle;
        isSelectionRead = false;
    }
    return piece;
}

void MKS_BackdoorSetSelLength(uint32_t length) {
    if (selectionState == Selection::ForGuest) {
        return;
    }
    SetSelection(Selection::FromGuest, {});
    selection.resize(std::min<size_t>(length, kMaxSelection));
    if (selection.empty()) {
        selectionState = Selection::Idle;
        PublishSelection();
    }
}

void MKS_BackdoorSetNextPiece(uint32_t piece) {
    if (selectionState != Selection::FromGuest) {
        return;
    }
    const size_t size = std::min(sizeof piece, selection.size() - selectionPosition);
    memcpy(selection.data() + selectionPosition, &piece, size);
    selectionPosition += size;
    if (selectionPosition == selection.size()) {
        selectionState = Selection::Idle;
        PublishSelection();
    }
}

void MKSRole_HostTextArrived(std::string_view text) {
    // A later text takes the place of one that nobody has fetched.
    if (selectionState != Selection::FromGuest && !isSelectionRead) {
        SetSelection(text.empty() ? Selection::Idle : Selection::ForGuest, text);
    }
}

void MKS_RequestHostSelection() {
    selectionState = Selection::Requested;
    isSelectionRead = false;
    MKSX_RequestSelection();
}

void MKS_SetHostSelection(std::string_view text) {
    if (SWBWindow_GetCount() == 0) {
        Warning("MKS set host selection: host GUI not available?!\n");
        return;
    }
    SetSelection(Selection::Idle, text);
    MKSX_SetSelectionOwner();
}

std::optional<std::string_view> MKS_GetGuestSelection() {
    if (selectionState == Selection::FromGuest || selection.empty()) {
        return {};
    }
    return selection;
}

std::array<uint8_t, 4> MKS_GetHotkeyCombination() {
    const MKSHotkeyModifiers& keys = mksHotkeyModifiers;
    return {keys.ctrl, keys.shift, keys.alt, keys.win};
}

std::string MKS_GetHotkeyPrefixText() {
    struct Names {
        uint8_t sides;
        const char* either;
        const char* right;
        const char* left;
    };
    const Names modifiers[] = {
        {mksHotkeyModifiers.ctrl, "@&!*@*@(msg.key.ctrl)Ctrl",
         "@&!*@*@(msg.key.rightCtrl)Right Ctrl", "@&!*@*@(msg.key.leftCtrl)Left Ctrl"},
        {mksHotkeyModifiers.shift, "@&!*@*@(msg.key.shift)Shift",
         "@&!*@*@(msg.key.rightShift)Right Shift", "@&!*@*@(msg.key.leftShift)Left Shift"},
        {mksHotkeyModifiers.alt, "@&!*@*@(msg.key.alt)Alt", "@&!*@*@(msg.key.rightAlt)Right Alt",
         "@&!*@*@(msg.key.leftAlt)Left Alt"},
        {mksHotkeyModifiers.win, "@&!*@*@(msg.key.win)Win", "@&!*@*@(msg.key.rightWin)Right Win",
         "@&!*@*@(msg.key.leftWin)Left Win"},
    };
    std::string text;
    const auto append = [&text](const char* name) { text += Msg_LocalizeString(name) + "-"; };
    for (const Names& names : modifiers) {
        const bool left = (names.sides & MKS_MODIFIER_LEFT) != 0;
        const bool right = (names.sides & MKS_MODIFIER_RIGHT) != 0;
        if ((names.sides & MKS_MODIFIER_EITHER) != 0) {
            if (left || right) {
                append(names.either);
            }
            continue;
        }
        if (right) {
            append(names.right);
        }
        if (left) {
            append(names.left);
        }
    }
    return text;
}
