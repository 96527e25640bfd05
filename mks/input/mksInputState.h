// Input on its way to the guest.
//
// An event is a state, not a change: all keys or buttons that are held now, with those marked that
// have just gone down, and the pointer's position or movement. So a lost event never leaves a key
// stuck, and several sources add up by joining what each of them holds.
//
// Keys, buttons and switches are named by usages of the USB HID Usage Tables: the page in the low
// 16 bits, the usage in the high ones.
//
// The record is copied as a block. Nothing here locks.
#pragma once

#include <cstdint>
#include <span>
#include <type_traits>
#include <vector>

#include "lib/keyboard/hidKeymap.h"

inline constexpr uint32_t kMKSKeyCapsLock = HIDUsage(HID_PAGE_KEYBOARD, 0x39);
inline constexpr uint32_t kMKSKeyPrintScreen = HIDUsage(HID_PAGE_KEYBOARD, 0x46);
inline constexpr uint32_t kMKSKeyScrollLock = HIDUsage(HID_PAGE_KEYBOARD, 0x47);
inline constexpr uint32_t kMKSKeyPause = HIDUsage(HID_PAGE_KEYBOARD, 0x48);
inline constexpr uint32_t kMKSKeyNumLock = HIDUsage(HID_PAGE_KEYBOARD, 0x53);
inline constexpr uint32_t kMKSKeyLeftGUI = HIDUsage(HID_PAGE_KEYBOARD, 0xE3);
inline constexpr uint32_t kMKSKeyRightAlt = HIDUsage(HID_PAGE_KEYBOARD, 0xE6);
inline constexpr uint32_t kMKSKeyRightGUI = HIDUsage(HID_PAGE_KEYBOARD, 0xE7);

// Left Control, Shift, Alt and GUI, then the right ones.
inline constexpr int kMKSModifiers = 8;
constexpr uint32_t MKSUsage_Modifier(int index) {
    return HIDUsage(HID_PAGE_KEYBOARD, 0xE0 + static_cast<uint32_t>(index));
}
constexpr bool MKSUsage_IsModifier(uint32_t usage) {
    return usage >= MKSUsage_Modifier(0) && usage <= MKSUsage_Modifier(kMKSModifiers - 1) &&
           HIDUsage_Page(usage) == HID_PAGE_KEYBOARD;
}
// The modifier's bit in the bytes that stand for all eight; 0 for another usage.
constexpr uint8_t MKSUsage_GetModifierBit(uint32_t usage) {
    return MKSUsage_IsModifier(usage) ? static_cast<uint8_t>(1u << (HIDUsage_ID(usage) - 0xE0))
                                      : uint8_t{0};
}

inline constexpr int kMKSButtons = 16;
constexpr uint32_t MKSUsage_Button(int index) {  // from 0
    return HIDUsage(HID_PAGE_BUTTON, static_cast<uint32_t>(index) + 1);
}
constexpr bool MKSUsage_IsButton(uint32_t usage) {
    return usage >= MKSUsage_Button(0) && usage <= MKSUsage_Button(kMKSButtons - 1) &&
           HIDUsage_Page(usage) == HID_PAGE_BUTTON;
}
inline constexpr uint32_t kMKSPenInRange = HIDUsage(HID_PAGE_DIGITIZER, 0x32);
inline constexpr uint32_t kMKSPenInvert = HIDUsage(HID_PAGE_DIGITIZER, 0x3C);

enum class MKSInputKind : uint8_t { Keyboard = 0, Pointer = 1 };

// Of events and of their entries.
enum MKSInputFlags : uint32_t {
    MKS_INPUT_DISCARDED = 0x0001,  // of entries, while an event is put in order
    MKS_INPUT_HOST_DEVICE = 0x0002,
    MKS_INPUT_HOST_DEVICE2 = 0x0004,  // treated alike
    MKS_INPUT_REMOTE = 0x0008,        // a remote console
    MKS_INPUT_AUTOMATION = 0x0010,
    MKS_INPUT_USER_INTERFACE = 0x0040,

    // Of entries.
    MKS_INPUT_REMAPPED = 0x0080,
    MKS_INPUT_QUOTED = 0x0100,     // the user has asked that no key binding sees it
    MKS_INPUT_TYPEMATIC = 0x4000,  // the repetition of a key that is held
    MKS_INPUT_PRESSED = 0x8000,    // has just gone down

    // Of events.
    MKS_INPUT_DESKTOP = 0x0200,      // the position is one of the guest's desktop
    MKS_INPUT_RELEASE_ALL = 0x0400,  // a change of the grab releases everything
    MKS_INPUT_GRAB_CLICK = 0x0800,   // the grab has put the pointer there
    MKS_INPUT_TOUCH = 0x1000,        // has contacts

    // Of contacts.
    MKS_INPUT_PRIMARY = 0x10000,
};

struct MKSInputEntry {
    uint32_t usage;
    uint32_t flags;
    int32_t value;  // 1 held, 0 up: forces up what another source holds
};

constexpr bool MKSInputEntry_IsFromHostDevice(const MKSInputEntry& entry) {
    return (entry.flags & (MKS_INPUT_HOST_DEVICE | MKS_INPUT_HOST_DEVICE2)) != 0;
}

struct MKSInputContact {
    uint32_t flags = 0;
    int32_t x = -1;
    int32_t y = -1;
    int32_t detail = 0;  // passed on as it is
    int32_t id = 0;
};

struct MKSInputEvent {
    static constexpr int kMaxEntries = 20;
    static constexpr int kMaxContacts = 8;

    MKSInputKind kind = MKSInputKind::Keyboard;
    bool absolute = false;  // x and y are a position, else a movement
    int8_t wheel = 0;
    int8_t pan = 0;
    uint8_t entryCount = 0;
    uint8_t contactCount = 0;
    uint32_t flags = 0;
    int64_t timeUs = 0;  // when to deliver it; 0: as soon as possible
    int32_t x = 0;
    int32_t y = 0;
    int32_t pressure = 0;  // of a pen
    int32_t screen = -1;   // that a position refers to; -1: none chosen yet
    MKSInputEntry entries[kMaxEntries];
    MKSInputContact contacts[kMaxContacts];

    std::span<MKSInputEntry> Entries() { return {entries, entryCount}; }
    std::span<const MKSInputEntry> Entries() const { return {entries, entryCount}; }
};
static_assert(std::is_trivially_copyable_v<MKSInputEvent>);

// Back to nothing held and no movement; kind and flags stay.
void MKSInputState_Reset(MKSInputEvent* event);
// With all places taken the entry is dropped, with a warning.
void MKSInputState_AddEntry(MKSInputEvent* event, const MKSInputEntry& entry);
template <typename Predicate>
void MKSInputState_RemoveIf(MKSInputEvent* event, Predicate remove) {
    uint8_t kept = 0;
    for (const MKSInputEntry& entry : event->Entries()) {
        if (!remove(entry)) {
            event->entries[kept++] = entry;
        }
    }
    event->entryCount = kept;
}

// Adds what `source` holds. Its flags, movement and position win, and its contacts come first.
void MKSInputState_Merge(MKSInputEvent* event, const MKSInputEvent& source);
// The event is on its way: forgets what counted for it alone (presses, repetitions, movement), so
// that what stays held remains.
void MKSInputState_Consume(MKSInputEvent* event);

// Null when there is none.
const MKSInputEntry* MKSInputState_FindEntry(const MKSInputEvent& event, uint32_t usage);
const MKSInputEntry* MKSInputState_LastWith(const MKSInputEvent& event, MKSInputFlags flag);
bool MKSInputState_IsFromHostDevice(const MKSInputEvent& event);

// Events that a filter wants to follow the one it was given.
using MKSInputFollowUps = std::vector<MKSInputEvent>;
// Puts `next` behind the event; takes its place when the event holds no entry.
void MKSInputState_AppendFollowUp(MKSInputEvent* event, MKSInputFollowUps* followUps,
                                  const MKSInputEvent& next);
