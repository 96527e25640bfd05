// Modifiers that wait until it is clear that they are meant for the guest, and the release of Caps
// Lock, which some guests miss when it follows the press too soon.
#include <algorithm>
#include <utility>

#include "lib/lock/userLock.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksInputInt.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/role/local/mksRoleLocal.h"

namespace {

// What happens to a modifier that goes up again without another key.
enum class Alone { Sent, Eaten };

// Under "mksInputLock".
struct KeyHolder {
    explicit KeyHolder(Alone whenAlone) : alone(whenAlone) {}

    Alone alone;
    uint8_t mask = 0;    // the modifiers that may wait
    MKSInputEvent held;  // the event that waits; without entries: none
    bool isRemapping = false;
    uint8_t seen = 0;  // the modifiers that the guest knows about
};
KeyHolder delayer{Alone::Sent};
KeyHolder eater{Alone::Eaten};

struct CapsLock {
    int64_t pressTimeUs = 0;  // 0: it isn't held
    int64_t minimumUs = 0;
};
CapsLock capsLock;

uint8_t GetHostModifiers(const MKSInputEvent& event) {
    uint8_t modifiers = 0;
    for (const MKSInputEntry& entry : event.Entries()) {
        if (MKSInputEntry_IsFromHostDevice(entry) && (entry.flags & MKS_INPUT_QUOTED) == 0) {
            modifiers |= MKSUsage_GetModifierBit(entry.usage);
        }
    }
    return modifiers;
}

void Forget(KeyHolder* holder) { holder->held.entryCount = 0; }

// Lets what waits go first.
void Flush(KeyHolder* holder, MKSInputEvent* event, MKSInputFollowUps* followUps) {
    if (holder->held.entryCount != 0) {
        followUps->push_back(std::exchange(*event, holder->held));
        MKSInputState_RemoveIf(event, [](const MKSInputEntry& entry) {
            return (entry.flags & MKS_INPUT_TYPEMATIC) != 0;
        });
        Forget(holder);
    }
}

bool HasReleased(const MKSInputEvent& held, const MKSInputEvent& event) {
    return std::ranges::any_of(held.Entries(), [&](const MKSInputEntry& entry) {
        return MKSInputState_FindEntry(event, entry.usage) == nullptr;
    });
}

// Whether the event tells that the user means the guest.
bool IsForGuest(const KeyHolder& holder, const MKSInputEvent& event, const MKSInputEntry* pressed) {
    if (event.kind == MKSInputKind::Pointer) {
        return pressed != nullptr;
    }
    const MKSInputEntry* const key =
        pressed != nullptr ? pressed : MKSInputState_LastWith(event, MKS_INPUT_TYPEMATIC);
    return (key != nullptr && !MKSUsage_IsModifier(key->usage)) ||
           (holder.alone == Alone::Sent && HasReleased(holder.held, event));
}

bool Filter(KeyHolder* holder, MKSInputEvent* event, MKSInputFollowUps* followUps) {
    const MKSInputEntry* const pressed = MKSInputState_LastWith(*event, MKS_INPUT_PRESSED);
    holder->isRemapping =
        (holder->isRemapping && pressed == nullptr) || (event->flags & MKS_INPUT_REMAPPED) != 0;
    if (holder->isRemapping || (event->flags & MKS_INPUT_RELEASE_ALL) != 0) {
        Forget(holder);
    }
    const bool isKeyboard = event->kind == MKSInputKind::Keyboard;
    uint8_t modifiers = isKeyboard ? GetHostModifiers(*event) : holder->seen;
    if (IsForGuest(*holder, *event, pressed)) {
        modifiers |= isKeyboard ? uint8_t{0} : GetHostModifiers(holder->held);
        Flush(holder, event, followUps);
    } else if (isKeyboard) {
        const bool mustWait = (modifiers & ~holder->seen & holder->mask) != 0 ||
                              (holder->alone == Alone::Sent && holder->held.entryCount != 0);
        if (mustWait) {
            holder->held = *event;
            return false;
        }
        Forget(holder);
    }
    holder->seen = modifiers;
    return true;
}

void SetMask(KeyHolder* holder, uint8_t mask) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    holder->mask = mask;
}

}  // namespace

void MKSKeyDelayer_PowerOn() {
    delayer = KeyHolder(Alone::Sent);
    eater = KeyHolder(Alone::Eaten);
    capsLock = {.minimumUs = MKSRole_CapsLockDebounceUS()};
}

void MKSKeyDelayer_SetDelayMask(uint8_t modifiers) { SetMask(&delayer, modifiers); }
void MKSKeyDelayer_SetEatMask(uint8_t modifiers) { SetMask(&eater, modifiers); }

void MKSKeyDelayer_Forget() {
    const ExclLockScope lock(mksLocks.mksInputLock);
    Forget(&delayer);
}

bool MKSKeyDelayer_DelayerFilter(MKSInputEvent* event, MKSInputFollowUps* followUps) {
    return Filter(&delayer, event, followUps);
}

bool MKSKeyDelayer_EaterFilter(MKSInputEvent* event, MKSInputFollowUps* followUps) {
    return Filter(&eater, event, followUps);
}

bool MKSKeyDelayer_TimeDelayerFilter(MKSInputEvent* event, MKSInputFollowUps*) {
    if (event->kind != MKSInputKind::Keyboard) {
        return true;
    }
    const MKSInputEntry* const pressed = MKSInputState_LastWith(*event, MKS_INPUT_PRESSED);
    if (pressed != nullptr && pressed->usage == kMKSKeyCapsLock) {
        capsLock.pressTimeUs = MKS_NowUs();
    } else if (capsLock.pressTimeUs != 0 &&
               MKSInputState_FindEntry(*event, kMKSKeyCapsLock) == nullptr) {
        event->timeUs = std::max(event->timeUs, capsLock.pressTimeUs + capsLock.minimumUs);
        capsLock.pressTimeUs = 0;
    }
    return true;
}
