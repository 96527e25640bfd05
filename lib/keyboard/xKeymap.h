// From the key codes of an X server to scan codes (hidKeymap.h).
//
// Servers that number keys by their places have a fixed table. For others the way leads through
// keysyms, which tell what is printed on a key: then the keyboard's layout must be known.
//
// On the MKS thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

inline constexpr uint16_t kXKeymapNoScancode = 511;  // for key codes that can't be

// What the server says of itself and its keyboard.
struct XKeymapServer {
    bool isXOrg = false;
    bool isLocal = false;       // the display's name begins with ":"
    std::string rulesNames;     // the root window's "_XKB_RULES_NAMES", with its NULs; may be empty
    uint32_t firstKeycode = 8;  // of `keysyms`
    uint32_t keysymsPerKeycode = 0;
    std::vector<uint32_t> keysyms;
    std::string (*keysymName)(uint32_t keysym) = nullptr;  // empty for one without a name
};

// False, with the reason in the log, when nothing tells which key is which.
[[nodiscard]] bool XKeymap_PowerOn(XKeymapServer server);

uint16_t XKeymap_KeycodeToScancode(uint32_t keycode);  // 0: there is no such key
int XKeymap_ScancodeToKeycode(uint32_t scancode);      // -1: there is none, or it isn't known
