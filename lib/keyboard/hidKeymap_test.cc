/*
 * Checks the key tables against known keys, in both directions and into set 2, and then the
 * characters of a US keyboard. The rows favour odd cases: keys with the 0xE0 flag, two usages for
 * one key, pages other than the keyboard's, and input that has no key.
 */
#include "lib/keyboard/hidKeymap.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t Key(uint32_t id) { return HIDUsage(HID_PAGE_KEYBOARD, id); }

TEST(HIDKeymap, ScanCodesAndBack) {
    const struct {
        uint32_t usage;
        uint16_t scancode;
        // 0 leaves the way back unchecked for that row.
        uint32_t back;
        uint8_t set2;
    } kCases[] = {
        {Key(0x04), 0x1E, Key(0x04), 0x1C},                   // A
        {Key(0x32), 0x2B, Key(0x31), 0x5D},                   // one key, two names
        {Key(0x52), 0x148, Key(0x52), 0x75},                  // Up
        {Key(0x72), 0x6E, Key(0x72), 0x57},                   // F23
        {Key(0xE7), 0x15C, Key(0xE7), 0x27},                  // right GUI
        {HIDUsage(HID_PAGE_CONSUMER, 0xE9), 0x130, 0, 0x32},  // Volume Up
        {HIDUsage(HID_PAGE_DESKTOP, 0x82), 0x15F, 0, 0x3F},   // Sleep
        {Key(0x03), 0, 0, 0x00},                              // no key
        {HIDUsage(HID_PAGE_BUTTON, 1), 0, 0, 0x00},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(HIDKeymap_UsageToScancode(c.usage), c.scancode) << c.usage;
        // Takes the scan code from the row and not from the call above, so each table is tested by
        // itself.
        EXPECT_EQ(HIDKeymap_Set1ToSet2(c.scancode), c.set2) << c.usage;
        if (c.back != 0) {
            EXPECT_EQ(HIDKeymap_ScancodeToUsage(c.scancode), c.back) << c.usage;
        }
    }
    // The first code past the end of the table.
    EXPECT_EQ(HIDKeymap_ScancodeToUsage(0x200), 0u);
}

TEST(HIDKeymap, CharactersOfAUSKeyboard) {
    const struct {
        char character;
        uint32_t id;
        bool shifted;
    } kCases[] = {{'z', 0x1D, false},  {'Z', 0x1D, true},   {'0', 0x27, false}, {')', 0x27, true},
                  {'\r', 0x28, false}, {'\t', 0x2B, false}, {' ', 0x2C, false}, {'|', 0x31, true},
                  {';', 0x33, false},  {'"', 0x34, true},   {'/', 0x38, false}, {'?', 0x38, true}};
    for (const auto& c : kCases) {
        const std::optional<HIDCharKey> key = HIDKeymap_CharToUsage(c.character);
        // Stops before the empty optional would be dereferenced.
        ASSERT_TRUE(key) << c.character;
        EXPECT_EQ(key->usage, Key(c.id)) << c.character;
        EXPECT_EQ(key->shifted, c.shifted) << c.character;
    }
    // '\0' must not match the end of a character string, and '\xE4' is negative where char is
    // signed.
    for (const char character : {'\0', '\x1B', '\x7F', '\xE4'}) {
        EXPECT_FALSE(HIDKeymap_CharToUsage(character));
    }
}

}  // namespace
