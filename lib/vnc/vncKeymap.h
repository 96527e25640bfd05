// Keyboard maps for VNC clients that send keysyms, the X Window System's numbers for what is
// printed on a key: they tell which key of the guest's keyboard types it. The guest then makes a
// character of the key again, by its own layout, which the map must match.
//
// A map is a dictionary file (lib/dict/dictionary.h) with a line for each keysym. The value is the
// scan code of set 1, with 0x100 for keys that send 0xE0 first, and what else must be held down:
//
//     keysym.0x0041 = "0x1e shift letter"
//     keysym.0x0040 = "0x10 altgr"
//
// "letter" marks keys on which Caps Lock acts like Shift, "dead" those that type the character only
// with a space after them. The keys that are the same everywhere (function keys, arrows, keypad)
// needn't be in a map. tools/vncKeymap makes one for any layout that the host knows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

enum VNCKeyFlag : uint8_t {
    VNC_KEY_SHIFT = 0x01,
    VNC_KEY_ALTGR = 0x02,
    VNC_KEY_LETTER = 0x04,
    // The key does the same with and without Shift, which stays as the client has it.
    VNC_KEY_ANY_SHIFT = 0x08,
    VNC_KEY_DEAD = 0x10,  // a space has to follow
};

struct VNCKey {
    uint32_t keysym;
    uint16_t scancode;
    uint8_t flags;  // VNCKeyFlag
};

// Constant once made, so any thread may use it.
struct VNCKeymap;

// Null when the file can't be read or holds no key.
std::shared_ptr<const VNCKeymap> VNCKeymap_LoadFile(const std::string& path);
// The layout "us".
std::shared_ptr<const VNCKeymap> VNCKeymap_NewDefault();

// Null when no key types it.
const VNCKey* VNCKeymap_Find(const VNCKeymap& keymap, uint32_t keysym);
