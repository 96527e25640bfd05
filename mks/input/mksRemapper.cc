// The remapper.
//
// A mapping is active from the press of its trigger until that is released. Meanwhile every event
// is rewritten: the trigger and the modifiers that the mapping asks for are hidden from the guest,
// and the keys that they stand for are added. Modifiers that are still held when a mapping ends
// stay hidden until the next press, so that the guest doesn't see them alone.
#include "mks/input/mksRemapper.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mksLocks.h"

namespace {

struct Mapping {
    uint32_t handle;
    MKSKeyTrigger trigger;
    bool isHidden;                  // the trigger and its modifiers are
    uint32_t target = 0;            // the key that it stands for
    std::vector<uint32_t> outputs;  // with its modifiers; held as long as the trigger is
    std::function<void()> callback;
};

struct ActiveMapping {
    Mapping mapping;
    uint8_t hiddenModifiers;
    bool hasFired = false;
};

// Under "mksInputLock".
struct Remapper {
    std::vector<Mapping> mappings;
    std::vector<ActiveMapping> active;
    MKSInputEvent keyboard;  // as it was last, before it was rewritten
    uint8_t modifiers = 0;   // that are held on it
    uint8_t hiddenUntilPress = 0;
    uint32_t lastHandle = 0;
};
Remapper& GetRemapper() {
    static Remapper& remapper = *new Remapper;
    return remapper;
}

bool IsHeld(const MKSInputEvent& event, uint32_t usage) {
    return std::ranges::any_of(event.Entries(), [=](const MKSInputEntry& entry) {
        return entry.usage == usage && (entry.flags & MKS_INPUT_TYPEMATIC) == 0;
    });
}

void NoteKeyboard(Remapper* remapper, const MKSInputEvent& event, const MKSInputEntry* pressed) {
    remapper->modifiers = 0;
    for (const MKSInputEntry& entry : event.Entries()) {
        if (MKSInputEntry_IsFromHostDevice(entry) && (entry.flags & MKS_INPUT_TYPEMATIC) == 0) {
            remapper->modifiers |= MKSUsage_GetModifierBit(entry.usage);
        }
    }
    const uint8_t pressedBit =
        pressed == nullptr ? uint8_t{0} : MKSUsage_GetModifierBit(pressed->usage);
    for (ActiveMapping& active : remapper->active) {
        active.hiddenModifiers &= static_cast<uint8_t>(remapper->modifiers & ~pressedBit);
    }
    remapper->keyboard = event;
}

void EndReleased(Remapper* remapper, const MKSInputEvent& event) {
    std::erase_if(remapper->active, [&](const ActiveMapping& active) {
        const MKSKeyTrigger& trigger = active.mapping.trigger;
        if (trigger.device != event.kind || IsHeld(event, trigger.usage)) {
            return false;
        }
        remapper->hiddenUntilPress |= active.hiddenModifiers;
        return true;
    });
}

bool Fits(const Remapper& remapper, const MKSKeyTrigger& trigger, MKSInputKind device,
          const MKSInputEntry& pressed) {
    return trigger.device == device && trigger.usage == pressed.usage &&
           MKSInputEntry_IsFromHostDevice(pressed) && (pressed.flags & MKS_INPUT_QUOTED) == 0 &&
           MKSInput_ModifiersMatch(trigger.modifiers, remapper.modifiers) &&
           MKSInput_LEDsMatch(trigger.leds);
}

// The modifiers that are hidden from now on.
uint8_t Activate(Remapper* remapper, MKSInputKind device, const MKSInputEntry& pressed) {
    const auto found = std::ranges::find_if(remapper->mappings, [&](const Mapping& mapping) {
        return Fits(*remapper, mapping.trigger, device, pressed);
    });
    if (found == remapper->mappings.end()) {
        return 0;
    }
    const uint8_t asked = MKSInput_GetAskedModifiers(found->trigger.modifiers);
    const uint8_t hidden =
        found->isHidden ? static_cast<uint8_t>(asked & remapper->modifiers) : uint8_t{0};
    remapper->active.push_back({.mapping = *found, .hiddenModifiers = hidden});
    return hidden;
}

void RewriteRepetition(MKSInputEvent* event, const Mapping& mapping) {
    for (MKSInputEntry& entry : event->Entries()) {
        if ((entry.flags & MKS_INPUT_TYPEMATIC) != 0 && entry.usage == mapping.trigger.usage) {
            entry.usage = mapping.target;
        }
    }
    MKSInputState_RemoveIf(event, [](const MKSInputEntry& entry) { return entry.usage == 0; });
}

// Turns what is held into what the guest is to see of it.
void Rewrite(Remapper* remapper, MKSInputEvent* event) {
    if (event->kind == MKSInputKind::Keyboard) {
        uint8_t hidden = remapper->hiddenUntilPress;
        for (const ActiveMapping& active : remapper->active) {
            hidden |= active.hiddenModifiers;
        }
        MKSInputState_RemoveIf(event, [=](const MKSInputEntry& entry) {
            return (MKSUsage_GetModifierBit(entry.usage) & hidden) != 0;
        });
    }
    for (ActiveMapping& active : remapper->active) {
        const Mapping& mapping = active.mapping;
        if (mapping.trigger.device != event->kind) {
            continue;
        }
        event->flags |= MKS_INPUT_REMAPPED;
        RewriteRepetition(event, mapping);
        if (mapping.isHidden) {
            MKSInputState_RemoveIf(event, [&](const MKSInputEntry& entry) {
                return entry.usage == mapping.trigger.usage &&
                       (entry.flags & MKS_INPUT_TYPEMATIC) == 0;
            });
        }
        const bool isFirst = !std::exchange(active.hasFired, true);
        for (const uint32_t usage : mapping.outputs) {
            const bool goesDown = isFirst && usage == mapping.target;
            MKSInputState_AddEntry(
                event, {usage, MKS_INPUT_REMAPPED | (goesDown ? MKS_INPUT_PRESSED : 0u), 1});
        }
        if (isFirst && mapping.callback != nullptr) {
            MKSInput_Defer(mapping.callback);
        }
    }
}

// The keyboard as the guest is to see it now, without a key going down.
MKSInputEvent GetKeyboardState(Remapper* remapper) {
    MKSInputEvent event = remapper->keyboard;
    MKSInputState_RemoveIf(&event, [](const MKSInputEntry& entry) {
        return (entry.flags & MKS_INPUT_TYPEMATIC) != 0;
    });
    Rewrite(remapper, &event);
    for (MKSInputEntry& entry : event.Entries()) {
        entry.flags &= ~uint32_t{MKS_INPUT_PRESSED};
    }
    event.flags = MKS_INPUT_REMAPPED;
    return event;
}

uint32_t Add(Mapping mapping) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    Remapper& remapper = GetRemapper();
    mapping.handle = ++remapper.lastHandle;
    remapper.mappings.push_back(std::move(mapping));
    return remapper.lastHandle;
}

}  // namespace

void MKSRemapper_PowerOn() { GetRemapper() = {.lastHandle = GetRemapper().lastHandle}; }

uint32_t MKSRemapper_AddRemap(const MKSKeyTrigger& trigger, uint8_t modifiers, uint32_t usage) {
    Mapping mapping = {.trigger = trigger, .isHidden = true, .target = usage};
    for (int i = 0; i < kMKSModifiers; i++) {
        if ((modifiers >> i & 1) != 0) {
            mapping.outputs.push_back(MKSUsage_Modifier(i));
        }
    }
    if (usage != 0) {
        mapping.outputs.push_back(usage);
    }
    return Add(std::move(mapping));
}

uint32_t MKSRemapper_AddHook(const MKSKeyTrigger& trigger, MKSKeyToGuest toGuest,
                             std::function<void()> callback) {
    return Add({.trigger = trigger,
                .isHidden = toGuest == MKSKeyToGuest::Hidden,
                .callback = std::move(callback)});
}

void MKSRemapper_Remove(uint32_t handle) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    std::erase_if(GetRemapper().mappings,
                  [=](const Mapping& mapping) { return mapping.handle == handle; });
}

bool MKSRemapper_Filter(MKSInputEvent* event, MKSInputFollowUps* followUps) {
    Remapper& remapper = GetRemapper();
    const MKSInputEntry* const found = MKSInputState_LastWith(*event, MKS_INPUT_PRESSED);
    const std::optional<MKSInputEntry> pressed = found ? std::optional(*found) : std::nullopt;
    const bool isKeyboard = event->kind == MKSInputKind::Keyboard;
    if (isKeyboard) {
        NoteKeyboard(&remapper, *event, found);
    }
    EndReleased(&remapper, *event);
    uint8_t changed = 0;
    if (pressed) {
        changed = std::exchange(remapper.hiddenUntilPress, uint8_t{0});
        changed |= Activate(&remapper, event->kind, *pressed);
    }
    Rewrite(&remapper, event);
    if (!isKeyboard && changed != 0) {
        // The modifiers that the guest sees change before the button does.
        followUps->push_back(*event);
        *event = GetKeyboardState(&remapper);
    }
    return true;
}
