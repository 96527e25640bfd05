// The settings of the filters that look at keys: the keys that give the input back, the quote key,
// modifiers that are held back, and keys that are renamed.
//
// Masks have a bit for each modifier (mksKeyboard.h). Call without "mksInputLock".
#pragma once

#include <cstdint>

#include "mks/input/mksInputMain.h"

// Pressing and releasing these modifiers alone gives the input back, if the user allows that
// (MKSGrabPrefs). Under the MKS lock.
void MKSHardUngrab_SetCombination(const MKSModifierCombination& combination);

// After the quote key the next one goes to the guest, whatever it means on the host.
void MKSQuote_Enable(const MKSModifierCombination& combination, uint32_t usage);
void MKSQuote_Disable();

// These modifiers wait until another key tells that they are meant for the guest, or until they go
// up. A key that is eaten and goes up alone never reaches it.
void MKSKeyDelayer_SetDelayMask(uint8_t modifiers);
void MKSKeyDelayer_SetEatMask(uint8_t modifiers);
void MKSKeyDelayer_Forget();  // what waits

// The guest sees `to` in place of `from`; 0 for nothing, `from` itself to end that.
void MKSOneToOneMapper_Set(MKSInputKind device, uint32_t from, uint32_t to);
