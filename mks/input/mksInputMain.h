// The way of input from its sources through the filters to the guest's devices.
//
//     mksInputSource.h   where input comes from    mksFilters.h   what happens to it
//     mksInputState.h    the events                mksRoleLocal.h the devices' side
//
// Events wait in two queues: the incoming one before the filters, the outgoing one until the device
// takes them. Both are drained on the MKS thread.
#pragma once

#include <array>
#include <cstdint>

#include "mks/input/mksInputSource.h"
#include "mks/input/mksInputState.h"

// Runs the queues `delayUs` from now. Any thread.
void MKSInput_ScheduleDrain(int64_t delayUs);
// Nothing reaches the guest while paused; events wait. Any thread.
void MKSInput_SetDrainPaused(bool paused);

// ---- For the guest's devices -----------------------------------------------------------------

// Turns a pointer's event into a report and hands that on. Movement is dropped, with all that comes
// with it, unless the device takes it. A position is then one of the guest's desktop.
enum class MKSRelative { Refused, Allowed };
using MKSReportFn = void (*)(const MKSMouseReport& report);
void MKSInput_DeliverPointer(const MKSInputEvent& event, MKSReportFn report, MKSRelative relative);

// What a keyboard last heard. Calls `key` for each key that has gone up since, modifiers last, then
// for each that has gone down or repeats.
class MKSInputDeviceState {
  public:
    template <typename KeyFn>
    void Update(const MKSInputEvent& event, KeyFn key) {
        for (const Change& change : Diff(event)) {
            key(change.usage, change.down);
        }
    }

    std::vector<uint32_t> HeldUsages() const;

  private:
    struct Change {
        uint32_t usage;
        bool down;
    };
    std::vector<Change> Diff(const MKSInputEvent& event);

    MKSInputEvent held_;
};

// ---- For key bindings ------------------------------------------------------------------------

// What is asked of Control, Shift, Alt and GUI: MKSModifierSides.
using MKSModifierCombination = std::array<uint8_t, 4>;
// `modifiers` has a bit for each modifier that is down (mksKeyboard.h).
bool MKSInput_ModifiersMatch(const MKSModifierCombination& combination, uint8_t modifiers);
// The modifiers that can be down because the combination asks for them.
uint8_t MKSInput_GetAskedModifiers(const MKSModifierCombination& combination);
enum class MKSLEDCondition : int32_t { Any = 0, On = 1, Off = 2 };
struct MKSLEDConditions {
    MKSLEDCondition numLock;
    MKSLEDCondition capsLock;
    MKSLEDCondition scrollLock;
};
bool MKSInput_LEDsMatch(const MKSLEDConditions& conditions);
