/*
 * Tests both ways from key codes to scan codes: the fixed tables and the lookup by keysyms. Each
 * test fills the integer settings, builds a server description and powers on with it, which also
 * drops the answers of the power-on before. The settings reach the code through the
 * ConfigDB_GetInt32 defined at the end.
 */
#include "lib/keyboard/xKeymap.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <map>

#include "lib/config/configDB.h"

namespace {

std::map<std::string, int32_t> settings;

using Keys = std::map<uint32_t, std::vector<uint32_t>>;  // by key code: with and without Shift

// Covers key codes 8 to 255 with two levels each. A list of more than two keysyms would run into
// the next key. Keysyms are named by their decimal numbers, so keysym 7 is found under
// "xkeymap.keysym.7".
XKeymapServer Server(const Keys& keys, const std::string& rules = {}) {
    XKeymapServer server = {.isXOrg = true,
                            .isLocal = true,
                            .rulesNames = rules,
                            .firstKeycode = 8,
                            .keysymsPerKeycode = 2,
                            .keysyms = std::vector<uint32_t>(2 * 248),
                            .keysymName = [](uint32_t keysym) { return std::to_string(keysym); }};
    for (const auto& [keycode, keysyms] : keys) {
        std::copy(keysyms.begin(), keysyms.end(), server.keysyms.begin() + (keycode - 8) * 2);
    }
    return server;
}

TEST(XKeymap, KeyCodesWithFixedPlaces) {
    using namespace std::string_literals;
    settings = {{"xkeymap.keycode.38", 30}, {"xkeymap.keysym.7", 0x2C}};
    // The s suffix keeps the NULs inside the string; a plain literal would end at the first.
    ASSERT_TRUE(XKeymap_PowerOn(Server({{39, {7}}}, "evdev\0pc105\0us\0"s)));
    const struct {
        uint32_t keycode;
        uint16_t scancode;
    } kCases[] = {{8, 0},       {9, 0x01},  {38, 30},
                  {39, 0x2C},   {91, 0x53}, {111, 0x148},
                  {108, 0x138}, {255, 0},   {256, kXKeymapNoScancode}};
    for (const auto& c : kCases) {
        EXPECT_EQ(XKeymap_KeycodeToScancode(c.keycode), c.scancode) << c.keycode;
    }
    EXPECT_EQ(XKeymap_ScancodeToKeycode(0x148), 111);
    EXPECT_EQ(XKeymap_ScancodeToKeycode(0), -1);

    // These rules don't name evdev, so the other table is used: it has 0x148 at key code 98, the
    // first one at 111.
    ASSERT_TRUE(XKeymap_PowerOn(Server({}, "xorg\0pc105\0"s)));
    EXPECT_EQ(XKeymap_KeycodeToScancode(98), 0x148);
}

TEST(XKeymap, KeysOfOtherServersByWhatIsPrintedOnThem) {
    settings = {};
    ASSERT_TRUE(XKeymap_PowerOn(Server({{20, {'`', '~'}},
                                        {21, {'a', 'A'}},
                                        {22, {'\\', '|'}},
                                        {23, {0xFFC1}},
                                        {24, {0xFFAF}},
                                        {25, {0xDF}}})));
    // Codes of the built-in US table, for key codes 20 to 26. 0xFFC1 is F4, hence 0x3B + 3. The
    // last two are 0 because 0xDF isn't in that table and key code 26 has no keysym.
    const uint16_t kScancodes[] = {0x29, 0x1E, 0x2B, 0x3E, 0x135, 0, 0};
    for (uint32_t i = 0; i < std::size(kScancodes); i++) {
        EXPECT_EQ(XKeymap_KeycodeToScancode(20 + i), kScancodes[i]) << i;
    }
    EXPECT_EQ(XKeymap_ScancodeToKeycode(0x1E), -1);
    // No layout has such keys.
    EXPECT_FALSE(XKeymap_PowerOn(Server({{20, {0x100, 0x101}}})));
}

}  // namespace

int32_t ConfigDB_GetInt32(int32_t defaultValue, const char* keyFormat, ...) {
    char key[100];
    va_list args;
    va_start(args, keyFormat);
    vsnprintf(key, sizeof key, keyFormat, args);
    va_end(args);
    const auto found = settings.find(key);
    return found == settings.end() ? defaultValue : found->second;
}
