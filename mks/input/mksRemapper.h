// Key combinations with a meaning of their own: they become other keys for the guest, or call back.
//
//     const uint32_t handle = MKSRemapper_AddHook(
//         {.usage = key, .modifiers = {ctrl, shift, alt, gui}}, MKSKeyToGuest::Hidden, [] { ... });
//     ...
//     MKSRemapper_Remove(handle);
//
// Only keys and buttons of the host's own devices trigger them, and not those that the user has
// quoted (mksKeyFilters.h). Of several that fit, the one that was added first counts. Any thread
// may call, without "mksInputLock".
#pragma once

#include <cstdint>
#include <functional>

#include "mks/input/mksInputMain.h"

struct MKSKeyTrigger {
    uint32_t usage = 0;  // that goes down
    MKSInputKind device = MKSInputKind::Keyboard;
    MKSModifierCombination modifiers = {};
    MKSLEDConditions leds = {};
};

// The guest sees `usage` in place of the trigger and the modifiers that this asks for, with the
// `modifiers` (mksKeyboard.h) down. A usage of 0 stands for these alone.
uint32_t MKSRemapper_AddRemap(const MKSKeyTrigger& trigger, uint8_t modifiers, uint32_t usage);

// Calls back once each time the trigger goes down, soon and on the MKS thread.
enum class MKSKeyToGuest { Hidden, Passed };
uint32_t MKSRemapper_AddHook(const MKSKeyTrigger& trigger, MKSKeyToGuest toGuest,
                             std::function<void()> callback);  // with the MKS lock held

// A callback that has been triggered already may still come. Ignores 0.
void MKSRemapper_Remove(uint32_t handle);
