// The quote key: marks the key that follows it, so that no key binding sees that.
#include "lib/lock/userLock.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksInputInt.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/main/mksLocks.h"

namespace {

// Under "mksInputLock".
struct Quote {
    bool isEnabled = false;
    MKSModifierCombination combination = {};
    uint32_t usage = 0;
    bool isQuoting = false;
    bool hasSeenKey = false;  // since quoting began
    uint8_t modifiers = 0;    // that are held on the host's keyboard
};
Quote quote;

void Set(const Quote& wanted) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    if (quote.isEnabled != wanted.isEnabled) {
        quote = wanted;
    } else if (wanted.isEnabled) {
        quote.combination = wanted.combination;
        quote.usage = wanted.usage;
    }
}

// The key or button that goes down, or 0. Marks what is quoted.
uint32_t Look(MKSInputEvent* event) {
    uint32_t pressed = 0;
    if (event->kind == MKSInputKind::Keyboard) {
        quote.modifiers = 0;
    }
    for (MKSInputEntry& entry : event->Entries()) {
        if (!MKSInputEntry_IsFromHostDevice(entry)) {
            continue;
        }
        if (quote.isQuoting) {
            entry.flags |= MKS_INPUT_QUOTED;
        }
        if ((entry.flags & MKS_INPUT_PRESSED) != 0) {
            pressed = entry.usage;
        }
        quote.modifiers |= MKSUsage_GetModifierBit(entry.usage);
    }
    return pressed;
}

void Continue(uint32_t pressed) {
    if (pressed != 0 && !MKSUsage_IsModifier(pressed)) {
        quote.isQuoting = false;
    }
    quote.hasSeenKey = quote.hasSeenKey || pressed != 0;
    if (quote.hasSeenKey && quote.modifiers == 0) {
        quote.isQuoting = false;
    }
}

// The guest never sees the quote key itself.
void Begin(MKSInputEvent* event) {
    quote.isQuoting = true;
    quote.hasSeenKey = false;
    MKSInputState_RemoveIf(event, [](const MKSInputEntry& entry) {
        return MKSInputEntry_IsFromHostDevice(entry) && (entry.flags & MKS_INPUT_PRESSED) != 0;
    });
    for (MKSInputEntry& entry : event->Entries()) {
        if (MKSInputEntry_IsFromHostDevice(entry)) {
            entry.flags |= MKS_INPUT_QUOTED;
        }
    }
}

}  // namespace

void MKSQuote_PowerOn() { quote = {}; }

void MKSQuote_Enable(const MKSModifierCombination& combination, uint32_t usage) {
    Set({.isEnabled = true, .combination = combination, .usage = usage});
}

void MKSQuote_Disable() { Set({}); }

bool MKSQuote_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    if (!quote.isEnabled) {
        return true;
    }
    const uint32_t pressed = Look(event);
    if (quote.isQuoting) {
        Continue(pressed);
    } else if (pressed != 0 && pressed == quote.usage &&
               MKSInput_ModifiersMatch(quote.combination, quote.modifiers)) {
        Begin(event);
    }
    return true;
}
