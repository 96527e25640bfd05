// Keys by their names in the USB HID Usage Tables, and what a PS/2 keyboard sends for them.
//
// A usage is one number: the page in the low 16 bits, the usage within it in the high ones. A scan
// code is one of set 1, with 0x100 for keys that send 0xE0 first; 0 stands for none.
#pragma once

#include <cstdint>
#include <optional>

enum HIDPage : uint32_t {
    HID_PAGE_DESKTOP = 0x01,
    HID_PAGE_KEYBOARD = 0x07,
    HID_PAGE_BUTTON = 0x09,
    HID_PAGE_CONSUMER = 0x0C,
    HID_PAGE_DIGITIZER = 0x0D,
};
constexpr uint32_t HIDUsage(HIDPage page, uint32_t id) { return id << 16 | page; }
constexpr uint32_t HIDUsage_Page(uint32_t usage) { return usage & 0xFFFF; }
constexpr uint32_t HIDUsage_ID(uint32_t usage) { return usage >> 16; }

uint16_t HIDKeymap_UsageToScancode(uint32_t usage);
uint32_t HIDKeymap_ScancodeToUsage(uint32_t scancode);

// The key that types the character on a US keyboard.
struct HIDCharKey {
    uint32_t usage;
    bool shifted;
};
std::optional<HIDCharKey> HIDKeymap_CharToUsage(char character);

// The same key's code in set 2, without the 0xE0.
uint8_t HIDKeymap_Set1ToSet2(uint16_t scancode);
