/*
 * Translates keys between HID usages, PS/2 scan codes of sets 1 and 2, and the characters of a US
 * keyboard. One list of keys is the source for two tables built at compile time, one for each
 * direction between usages and set 1. Usages of the keyboard page are looked up by index, those of
 * other pages by walking the list. Nothing here changes at run time, and what has no key gives 0
 * or an empty optional.
 */
#include "lib/keyboard/hidKeymap.h"

#include <array>
#include <initializer_list>
#include <iterator>
#include <string_view>
#include <utility>

namespace {

constexpr uint32_t kScancodes = 0x200;
constexpr uint16_t kExtended = 0x100;

struct Key {
    uint32_t usage;
    uint16_t scancode;
};
constexpr Key kKeys[] = {
#define HID_KEY(page, id, scancode) {HIDUsage(HID_PAGE_##page, id), scancode},
#include "lib/keyboard/hidKeys.inc"
#undef HID_KEY
};

constexpr uint16_t kBackslash = 0x2B;

constexpr auto kUsages = [] {
    std::array<uint32_t, kScancodes> usages{};
    // A later key overwrites an earlier one with the same scan code. One of 0x200 or more doesn't
    // compile, as the index is checked in a constant expression.
    for (const Key& key : kKeys) {
        usages[key.scancode] = key.usage;
    }
    // Usages 0x31 and 0x32 share this code. Setting it here makes 0x31 win whatever the order of
    // the list.
    usages[kBackslash] = HIDUsage(HID_PAGE_KEYBOARD, 0x31);  // and not the same key of others
    return usages;
}();

constexpr auto kKeyboardScancodes = [] {
    std::array<uint16_t, 0x100> scancodes{};
    for (const Key& key : kKeys) {
        // The mask keeps ids of other pages within the array: 0x123 merely looks at slot 0x23, and
        // the page check then skips it. Here the first key with a usage wins.
        uint16_t& scancode = scancodes[HIDUsage_ID(key.usage) & 0xFF];
        if (HIDUsage_Page(key.usage) == HID_PAGE_KEYBOARD && scancode == 0) {
            scancode = key.scancode;
        }
    }
    return scancodes;
}();

// The characters of a US keyboard, by the usages of their keys from 0x1E (the digit 1) on. Keys
// without a character have a blank.
constexpr uint32_t kFirstCharKey = 0x1E;
// The place in the string gives the usage: ';' is at 21, and 0x1E + 21 is 0x33. Both strings must
// stay aligned, so a blank can't be left out.
constexpr std::string_view kPlain = "1234567890\n \b\t -=[]\\ ;'`,./";
constexpr std::string_view kShifted = "!@#$%^&*()     _+{}| :\"~<>?";
constexpr uint32_t kFirstLetter = 0x04;
constexpr uint32_t kSpace = 0x2C;

// Of set 2, by scan codes of set 1.
constexpr uint8_t kSet2[0x80] = {
    0x00, 0x76, 0x16, 0x1E, 0x26, 0x25, 0x2E, 0x36, 0x3D, 0x3E, 0x46, 0x45, 0x4E, 0x55, 0x66, 0x0D,
    0x15, 0x1D, 0x24, 0x2D, 0x2C, 0x35, 0x3C, 0x43, 0x44, 0x4D, 0x54, 0x5B, 0x5A, 0x14, 0x1C, 0x1B,
    0x23, 0x2B, 0x34, 0x33, 0x3B, 0x42, 0x4B, 0x4C, 0x52, 0x0E, 0x12, 0x5D, 0x1A, 0x22, 0x21, 0x2A,
    0x32, 0x31, 0x3A, 0x41, 0x49, 0x4A, 0x59, 0x7C, 0x11, 0x29, 0x58, 0x05, 0x06, 0x04, 0x0C, 0x03,
    0x0B, 0x83, 0x0A, 0x01, 0x09, 0x77, 0x7E, 0x6C, 0x75, 0x7D, 0x7B, 0x6B, 0x73, 0x74, 0x79, 0x69,
    0x72, 0x7A, 0x70, 0x71, 0x84, 0x60, 0x61, 0x78, 0x07, 0x0F, 0x17, 0x1F, 0x27, 0x2F, 0x37, 0x3F,
    0x47, 0x4F, 0x56, 0x5E, 0x08, 0x10, 0x18, 0x20, 0x28, 0x30, 0x38, 0x40, 0x48, 0x50, 0x57, 0x6F,
    0x13, 0x19, 0x39, 0x51, 0x53, 0x5C, 0x5F, 0x62, 0x63, 0x64, 0x65, 0x67, 0x68, 0x6A, 0x6D, 0x6E,
};

}  // namespace

uint16_t HIDKeymap_UsageToScancode(uint32_t usage) {
    if (HIDUsage_Page(usage) == HID_PAGE_KEYBOARD) {
        const uint32_t id = HIDUsage_ID(usage);
        return id < kKeyboardScancodes.size() ? kKeyboardScancodes[id] : 0;
    }
    for (const Key& key : kKeys) {
        if (key.usage == usage) {
            return key.scancode;
        }
    }
    return 0;
}

uint32_t HIDKeymap_ScancodeToUsage(uint32_t scancode) {
    return scancode < kUsages.size() ? kUsages[scancode] : 0;
}

std::optional<HIDCharKey> HIDKeymap_CharToUsage(char character) {
    const auto key = [](uint32_t id, bool shifted) {
        return HIDCharKey{.usage = HIDUsage(HID_PAGE_KEYBOARD, id), .shifted = shifted};
    };
    if (character >= 'a' && character <= 'z') {
        return key(kFirstLetter + static_cast<uint32_t>(character - 'a'), false);
    }
    if (character >= 'A' && character <= 'Z') {
        return key(kFirstLetter + static_cast<uint32_t>(character - 'A'), true);
    }
    // Must come before the search, which would find the first blank, at 11, and give 0x29 instead
    // of 0x2C.
    if (character == ' ') {
        return key(kSpace, false);
    }
    character = character == '\r' ? '\n' : character;
    for (const auto& [characters, shifted] : {std::pair(kPlain, false), {kShifted, true}}) {
        // '|' isn't in kPlain but is at 19 in kShifted, which gives 0x31 with shift.
        if (const size_t place = characters.find(character); place != characters.npos) {
            return key(kFirstCharKey + static_cast<uint32_t>(place), shifted);
        }
    }
    return {};
}

uint8_t HIDKeymap_Set1ToSet2(uint16_t scancode) {
    // Up, 0x148, becomes 0x48 and so 0x75. The caller has to send the 0xE0 itself. Codes past the
    // table come back unchanged.
    const uint16_t code = scancode & ~kExtended;
    return code < std::size(kSet2) ? kSet2[code] : static_cast<uint8_t>(code);
}
