// The modifiers that give the input back: they are pressed and released, and nothing else between.
#include "lib/lock/userLock.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksGrab.h"
#include "mks/input/mksInputInt.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"

namespace {

// Under "mksInputLock".
struct HardUngrab {
    bool isEnabled = false;
    MKSModifierCombination combination = {};
    bool isArmed = false;  // the combination is held, and nothing else has gone down
};
HardUngrab hardUngrab;

struct Keys {
    uint8_t modifiers = 0;  // that are held
    uint32_t pressed = 0;   // goes down now
};

// Anything that goes down disarms, and so do quoted keys.
Keys Look(const MKSInputEvent& event) {
    Keys keys;
    for (const MKSInputEntry& entry : event.Entries()) {
        if (!MKSInputEntry_IsFromHostDevice(entry)) {
            continue;
        }
        if ((entry.flags & (MKS_INPUT_QUOTED | MKS_INPUT_PRESSED)) != 0) {
            hardUngrab.isArmed = false;
        }
        if ((entry.flags & MKS_INPUT_QUOTED) == 0) {
            keys.modifiers |= MKSUsage_GetModifierBit(entry.usage);
            keys.pressed = (entry.flags & MKS_INPUT_PRESSED) != 0 ? entry.usage : keys.pressed;
        }
    }
    return keys;
}

}  // namespace

void MKSHardUngrab_PowerOn() { hardUngrab = {}; }

void MKSHardUngrab_SetCombination(const MKSModifierCombination& combination) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    hardUngrab = {.isEnabled = mks.grabPrefs.allowKeyboardUngrab,
                  .combination = combination,
                  .isArmed = hardUngrab.isArmed && mks.grabPrefs.allowKeyboardUngrab};
}

bool MKSHardUngrab_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    if (!hardUngrab.isEnabled) {
        return true;
    }
    const Keys keys = Look(*event);
    if (event->kind != MKSInputKind::Keyboard) {
        return true;
    }
    if (!hardUngrab.isArmed) {
        hardUngrab.isArmed = MKSUsage_IsModifier(keys.pressed) &&
                             MKSInput_ModifiersMatch(hardUngrab.combination, keys.modifiers);
    } else if ((keys.modifiers & MKSInput_GetAskedModifiers(hardUngrab.combination)) == 0) {
        hardUngrab.isArmed = false;
        MKSInput_Defer([] { MKS_Ungrab(MKSUngrab::Hard); });
    }
    return true;
}
