// What guest devices and the guest's tools keep with the MKS: the lights of the keyboard, how fast
// a key repeats, and the clipboard of tools that know no better way than the backdoor.
//
// The devices store lights and rates through qev/calls/screen.h; the MKS thread then tells the
// host's keyboard, the remote consoles and the user interface.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

enum MKSLEDs : uint32_t {
    MKS_LED_SCROLL_LOCK = 1,
    MKS_LED_NUM_LOCK = 2,
    MKS_LED_CAPS_LOCK = 4,
};

uint32_t MKS_GetGuestLEDs();  // any thread
// For devices that hold the MKS lock: passes them on at once.
void MKS_SetGuestLEDs(uint32_t leds);

struct MKSTypematic {
    uint32_t delayUs;
    uint32_t periodUs;
};
// What the guest has programmed, but not below what the configuration allows. Any thread.
MKSTypematic MKS_GetTypematicRates();

// ---- Clipboard: text of at most 65,436 bytes, with the MKS lock held -------------------------

inline constexpr uint32_t kMKSNoSelection = UINT32_MAX;

// The guest takes the host's text: its length, or kMKSNoSelection, then four bytes at a time.
uint32_t MKS_BackdoorGetSelLength();
uint32_t MKS_BackdoorGetNextPiece();
// The guest sends its own.
void MKS_BackdoorSetSelLength(uint32_t length);
void MKS_BackdoorSetNextPiece(uint32_t piece);

// The host's text has arrived, for the guest to take; ignored while the guest sends its own, or
// takes another one.
void MKSRole_HostTextArrived(std::string_view text);
// A grab has begun: the host's text is asked for when the guest wants it.
void MKS_RequestHostSelection();
// Offers the text as the host's selection.
void MKS_SetHostSelection(std::string_view text);
// What is offered there: the guest's text, or none while the guest still sends it.
std::optional<std::string_view> MKS_GetGuestSelection();

// ---- The keys that give the input back -------------------------------------------------------

// Which of a modifier's two keys must be down.
enum MKSModifierSides : uint8_t {
    MKS_MODIFIER_LEFT = 0x01,
    MKS_MODIFIER_LEFT_ANY = 0x02,  // the left one doesn't matter
    MKS_MODIFIER_RIGHT = 0x04,
    MKS_MODIFIER_RIGHT_ANY = 0x08,
    MKS_MODIFIER_EITHER = 0x10,  // each may stand in for the other
};
// Under the MKS lock.
struct MKSHotkeyModifiers {
    uint8_t ctrl, shift, alt, win;
};
extern MKSHotkeyModifiers mksHotkeyModifiers;
// Which keys mean nothing together with them.
struct MKSHotkeySwitches {
    bool disableDelete = false;
    bool disableInsert = false;
    bool disableEscape = false;
};
extern MKSHotkeySwitches mksHotkeySwitches;

std::array<uint8_t, 4> MKS_GetHotkeyCombination();  // an MKSModifierCombination
std::string MKS_GetHotkeyPrefixText();              // "Ctrl-Alt-", in the user's language
