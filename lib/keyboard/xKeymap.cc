/*
 * Translates X key codes to scan codes and, where it can, back again, for one keyboard at a time
 * held in a file-wide record. Powering on replaces that record and settles the way: a fixed table
 * indexed by key code, or else the keysyms of each key, looked up in a loaded layout or the
 * built-in US one. Later calls read the record, so powering on comes first. Each key code is
 * worked out when it is first asked for, with per-key settings before any table, and the answer is
 * then kept.
 */
#include "lib/keyboard/xKeymap.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/dict/dictionary.h"
#include "lib/log/log.h"

namespace {

using Keycodes = std::array<uint16_t, 256>;

// Indexed by key code. The same list is included twice, and the macro selects this server's
// variant; entries that it doesn't fill are 0, which means no key.
constexpr Keycodes kEvdev = {
#define XKEYMAP_EVDEV
#include "lib/keyboard/xKeycodes.inc"
#undef XKEYMAP_EVDEV
};
constexpr Keycodes kXkb = {
#include "lib/keyboard/xKeycodes.inc"
};

enum Keysym : uint32_t {
    XK_BACKSLASH = 0x5C,
    XK_BRL_BACKSLASH = 0x4DB,
    XK_META_L = 0xFFE7,
    XK_ALT_L = 0xFFE9,
};

// Which of the two pointers is set decides the way: `keycodes` wins, then `layout`, and with both
// null the US tables serve. In `known`, kXKeymapNoScancode marks a key code not asked for yet,
// while 0 is a real answer: no key.
struct Keymap {
    XKeymapServer server;
    const Keycodes* keycodes = nullptr;  // null: by keysyms
    DictionaryPtr layout;                // of keysyms; null for the US one
    Keycodes known;                      // answers so far
};
Keymap keymap;

// ---- What is printed on the keys
// -----------------------------------------------------------------

// The keysym of a key at one of its levels; 0 for none.
uint32_t GetKeysym(uint32_t keycode, uint32_t level) {
    const XKeymapServer& server = keymap.server;
    // Without the first test the unsigned subtraction below would wrap for small key codes. The
    // second keeps a level that the server doesn't have from reading the next key's keysyms.
    if (keycode < server.firstKeycode || level >= server.keysymsPerKeycode) {
        return 0;
    }
    // The keysyms lie key by key. With 8 as the first key code and 2 levels, key code 20 at level
    // 1 is at (20 - 8) * 2 + 1 = 25.
    const size_t place = size_t{keycode - server.firstKeycode} * server.keysymsPerKeycode + level;
    return place < server.keysyms.size() ? server.keysyms[place] : 0;
}

// Keys that have the first keysym alone and the second one with Shift; 0 stands for any.
int CountKeys(uint32_t plain, uint32_t shifted) {
    int count = 0;
    for (uint32_t keycode = 0; keycode < keymap.known.size(); keycode++) {
        // A `plain` of 0 would count the keys that have no keysym at all, so callers leave such
        // pairs out.
        count +=
            GetKeysym(keycode, 0) == plain && (shifted == 0 || GetKeysym(keycode, 1) == shifted);
    }
    return count;
}

bool HasKeysym(uint32_t keysym) {
    return std::ranges::find(keymap.server.keysyms, keysym) != keymap.server.keysyms.end();
}

// Layouts, and what is on a key that only they have, alone and with Shift. Where one key doesn't
// tell enough, `keys` of them must have one of the pairs.
struct Layout {
    const char* name;
    struct {
        uint32_t plain, shifted;
    } pairs[4];
    int keys = 1;
};
// The first match wins, so the order counts. "chfr" and "chde" share the pair 0xA7, 0xB0 and
// differ in the other one, which is why a single key isn't enough for them. Pairs that aren't
// given are zero.
constexpr Layout kLayouts[] = {
    {"be", {{0xB2, 0xB3}, {0xB5, 0xA3}}, 2},
    {"chfr", {{0xA7, 0xB0}, {0xE8, 0xFC}}, 2},
    {"chde", {{0xA7, 0xB0}, {0xFC, 0xE8}}, 2},
    {"de", {{0xDF, 0}}},
    {"dk", {{0xBD, 0xA7}}},
    {"es", {{0xA1, 0xBF}}},
    {"fr", {{0x2A, 0xB5}}},
    {"gb", {{0x60, 0xAC}}},
    {"is", {{0xFE, 0xDE}}},
    {"it", {{0xF9, 0xA7}}},
    {"jp", {{0xFF22, 0}, {0xFF23, 0}, {0xFF27, 0}, {0xFF2A, 0}}},
    {"no", {{0x7C, 0xA7}}},
    {"pt", {{0x7E, 0x5E}}},
    {"se", {{0xA7, 0xBD}}},
    {"us", {{0x60, 0x7E}}},
};

// "de104": the layout, and how many keys such a keyboard has.
std::string DetectLayout() {
    // Both keysyms must occur somewhere, on whatever key and level. This picks the larger of the
    // two key counts in the name.
    const bool hasMeta = HasKeysym(XK_ALT_L) && HasKeysym(XK_META_L);
    const auto matches = [](const Layout& layout) {
        int keys = 0;
        for (const auto& pair : layout.pairs) {
            // Sums over the pairs, so the keys may come from different pairs: for "be", one key
            // with 0xB2, 0xB3 and one with 0xB5, 0xA3 make the 2 that it needs.
            keys += pair.plain == 0 ? 0 : CountKeys(pair.plain, pair.shifted);
        }
        return keys >= layout.keys;
    };
    for (const Layout& layout : kLayouts) {
        if (!matches(layout)) {
            continue;
        }
        const std::string name = layout.name;
        if (name != "jp") {
            return name + (hasMeta ? "104" : "101");
        }
        // With a key for ` and ~ the search goes on, and "us" at the end of the table takes the
        // keyboard.
        if (CountKeys(0x60, 0x7E) == 0) {  // else a US keyboard with more keys
            return name + (hasMeta ? "109" : "106");
        }
    }
    return {};
}

// Null when loading fails; whatever was read by then goes away with the dictionary.
DictionaryPtr LoadLayout(const std::string& path) {
    DictionaryPtr layout = Dictionary_Create();
    return Dictionary_Load(layout.get(), path.c_str()) ? std::move(layout) : nullptr;
}

// Leaves the built-in US layout in place when the file isn't there.
bool ChooseLayout() {
    // A file named in the configuration comes before a language, and a language before detection.
    // With a file, neither of the others is looked at.
    if (const auto file = ConfigDB_GetString(nullptr, "xkeymap.fileName")) {
        keymap.layout = LoadLayout(*file);
        if (keymap.layout == nullptr) {
            Log("XKeymap: Keymap table : \"%s\" is invalid or incomplete.  We will use the "
                "built-in US table\n",
                file->c_str());
        }
        // True even when the file didn't load, because a null layout still leaves the US tables to
        // answer.
        return true;
    }
    std::string name = ConfigDB_GetString("", "xkeymap.language").value_or("");
    // The name becomes the last part of a path below, so a slash would lead to another directory.
    if (name.find('/') != name.npos) {
        Log("XKeymap: The xkeymap language name \"%s\" must not contain '/'.\n", name.c_str());
        return false;
    }
    if (name.empty()) {
        name = DetectLayout();
        if (name.empty()) {
            Log("XKeymap: Failed to determine language-specific keyboard mapping.\n");
            return false;
        }
        Log("XKeymap: A language-specific mapping from X keysyms to machine scancodes will be "
            "used, based on the detected keyboard type of \"%s\".\n",
            name.c_str());
    }
    const std::string directory =
        ConfigDB_GetPathName("/usr/lib/zorvan", "libdir").value_or("/usr/lib/zorvan");
    // With the default directory, a detected "de104" is read from /usr/lib/zorvan/xkeymap/de104.
    keymap.layout = LoadLayout(directory + "/xkeymap/" + name);
    if (keymap.layout == nullptr) {
        Log("XKeymap: The keymap table for \"%s\" is invalid or incomplete.  We will use the "
            "built-in US table.\n",
            name.c_str());
    }
    return true;
}

// ---- The US layout ------------------------------------------------------------------------------

struct Row {
    uint16_t scancode;  // of the first key
    std::string_view characters;
};
// Neighbouring keys have consecutive scan codes, so a character's place is added to the row's
// first code: ` is at place 11 of the third row, giving 0x1E + 11 = 0x29. Only unshifted
// characters are listed, as keys are looked up by their first level.
constexpr Row kUSRows[] = {{0x02, "1234567890-="},
                           {0x10, "qwertyuiop[]"},
                           {0x1E, "asdfghjkl;'`"},
                           {0x2B, "\\zxcvbnm,./"},
                           {0x39, " "}};

struct Key {
    uint32_t keysym;
    uint16_t scancode;
};
// Several keysyms may share a scan code, as KP_Home and KP_7 do, since the server reports one or
// the other for the same key. The arrows differ from their keypad twins by 0x100: Up is 0x148,
// KP_Up 0x48.
constexpr Key kUSKeys[] = {
    {0xFF08, 0x0E},   // BackSpace
    {0xFF09, 0x0F},   // Tab
    {0xFE20, 0x0F},   // ISO_Left_Tab
    {0xFF0D, 0x1C},   // Return
    {0xFF13, 0x100},  // Pause
    {0xFF6B, 0x100},  // Break
    {0xFF14, 0x46},   // Scroll_Lock
    {0xFF15, 0x54},   // Sys_Req
    {0xFF1B, 0x01},   // Escape
    {0xFF20, 0x11D},  // Multi_key
    {0xFF50, 0x147},  // Home
    {0xFF51, 0x14B},  // Left
    {0xFF52, 0x148},  // Up
    {0xFF53, 0x14D},  // Right
    {0xFF54, 0x150},  // Down
    {0xFF55, 0x149},  // Prior
    {0xFF56, 0x151},  // Next
    {0xFF57, 0x14F},  // End
    {0xFF61, 0x137},  // Print
    {0xFF63, 0x152},  // Insert
    {0xFF67, 0x15D},  // Menu
    {0xFF7F, 0x45},   // Num_Lock
    {0xFF8D, 0x11C},  // KP_Enter
    {0xFFAA, 0x37},   // KP_Multiply
    {0xFFAB, 0x4E},   // KP_Add
    {0xFFAD, 0x4A},   // KP_Subtract
    {0xFFAE, 0x53},   // KP_Decimal
    {0xFFAF, 0x135},  // KP_Divide
    {0xFF95, 0x47},   // KP_Home
    {0xFF96, 0x4B},   // KP_Left
    {0xFF97, 0x48},   // KP_Up
    {0xFF98, 0x4D},   // KP_Right
    {0xFF99, 0x50},   // KP_Down
    {0xFF9A, 0x49},   // KP_Prior
    {0xFF9B, 0x51},   // KP_Next
    {0xFF9C, 0x4F},   // KP_End
    {0xFF9D, 0x4C},   // KP_Begin
    {0xFF9E, 0x52},   // KP_Insert
    {0xFF9F, 0x53},   // KP_Delete
    {0xFFB0, 0x52},   // KP_0
    {0xFFB1, 0x4F},  {0xFFB2, 0x50}, {0xFFB3, 0x51}, {0xFFB4, 0x4B}, {0xFFB5, 0x4C},
    {0xFFB6, 0x4D},  {0xFFB7, 0x47}, {0xFFB8, 0x48}, {0xFFB9, 0x49}, {0xFFC8, 0x57},  // F11
    {0xFFC9, 0x58},                                                                   // F12
    {0xFFE1, 0x2A},                                                                   // Shift_L
    {0xFFE2, 0x36},                                                                   // Shift_R
    {0xFFE3, 0x1D},                                                                   // Control_L
    {0xFFE4, 0x11D},                                                                  // Control_R
    {0xFFE5, 0x3A},                                                                   // Caps_Lock
    {0xFFE7, 0x38},                                                                   // Meta_L
    {0xFFE8, 0x138},                                                                  // Meta_R
    {0xFFE9, 0x38},                                                                   // Alt_L
    {0xFFEA, 0x138},                                                                  // Alt_R
    {0xFFEB, 0x15B},                                                                  // Super_L
    {0xFFEC, 0x15C},                                                                  // Super_R
    {0xFFFF, 0x153},                                                                  // Delete
};
// F1 to F10 run in step in both numberings, so they are computed: 0xFFC1 is 3 past F1 and gives
// 0x3B + 3 = 0x3E. F11 and F12 break the run and are in the table above.
constexpr uint32_t kF1 = 0xFFBE;
constexpr uint32_t kF10 = 0xFFC7;
constexpr uint16_t kF1Scancode = 0x3B;

uint16_t FindInUSLayout(uint32_t keysym) {
    if (keysym == XK_BRL_BACKSLASH) {
        keysym = XK_BACKSLASH;
    }
    if (keysym >= kF1 && keysym <= kF10) {
        return static_cast<uint16_t>(kF1Scancode + (keysym - kF1));
    }
    // Keysyms in this range equal their ASCII codes, so the cast to a character loses nothing.
    // What no row has, a capital letter for example, goes on to the table and ends as 0.
    if (keysym != 0 && keysym < 0x80) {
        for (const Row& row : kUSRows) {
            const size_t place = row.characters.find(static_cast<char>(keysym));
            if (place != row.characters.npos) {
                return static_cast<uint16_t>(row.scancode + place);
            }
        }
    }
    const auto key = std::ranges::find(kUSKeys, keysym, &Key::keysym);
    return key == std::end(kUSKeys) ? 0 : key->scancode;
}

// ---- Key codes ----------------------------------------------------------------------------------

bool NamesRules(const std::string& rulesNames, std::string_view rules) {
    for (size_t start = 0; start < rulesNames.size();) {
        // Each view ends at the next NUL, so whole names are compared. In "evdev\0pc105\0us\0"
        // they start at 0, 6 and 12. An empty name still moves `start` on by one.
        const std::string_view name = rulesNames.c_str() + start;
        if (name == rules) {
            return true;
        }
        start += name.size() + 1;
    }
    return false;
}

// The table of the server's key codes, or null when they can't be trusted to have one.
const Keycodes* ChooseKeycodes(const XKeymapServer& server) {
    // "useKeycodeMap" is enough by itself and overrides "noKeycodeMap". Otherwise the server must
    // be X.Org, and local unless the last setting extends this to remote ones.
    const bool isTried =
        ConfigDB_GetBool(false, "xkeymap.useKeycodeMap") ||
        (!ConfigDB_GetBool(false, "xkeymap.noKeycodeMap") && server.isXOrg &&
         (server.isLocal || ConfigDB_GetBool(false, "xkeymap.useKeycodeMapIfXFree86")));
    if (!isTried) {
        return nullptr;
    }
    // Holds even when the table was asked for by setting: without the rules there is no telling
    // which of the two applies.
    if (server.rulesNames.empty()) {
        Log("%s: Cannot detect the host keyboard model.\n", "XKeymapSetKeycodeMapping");
        return nullptr;
    }
    const bool isEvdev = NamesRules(server.rulesNames, "evdev");
    Log("%s: use %s keycode mapping.\n", "XKeymap_PowerOn", isEvdev ? "evdev" : "xkb");
    return isEvdev ? &kEvdev : &kXkb;
}

uint16_t FindScancode(uint32_t keycode) {
    uint32_t keysym = GetKeysym(keycode, 0);
    if (keysym == XK_BACKSLASH && GetKeysym(keycode, 2) == XK_BRL_BACKSLASH) {
        keysym = XK_BRL_BACKSLASH;  // the key of Japanese keyboards that isn't the Yen's
    }
    const std::string name =
        keymap.server.keysymName == nullptr ? "" : keymap.server.keysymName(keysym);
    // -1 stands for "not set", so a setting of 0 counts and turns the key off. The setting for the
    // key code goes before the one for the keysym.
    int32_t scancode = ConfigDB_GetInt32(-1, "xkeymap.keycode.%u", keycode);
    if (scancode < 0 && !name.empty()) {
        scancode = ConfigDB_GetInt32(-1, "xkeymap.keysym.%s", name.c_str());
    }
    if (scancode < 0) {
        // The index is in range because the only caller has checked the key code against the 256
        // entries of `known`.
        scancode = keymap.keycodes != nullptr ? (*keymap.keycodes)[keycode]
                   : keymap.layout == nullptr ? FindInUSLayout(keysym)
                   : name.empty()             ? 0
                                  : Dictionary_GetInt32(keymap.layout.get(), 0, "%s", name.c_str());
    }
    // Anything outside 1 to 510 becomes 0. So the mark for "not asked yet" can't come back as an
    // answer and be taken for an empty entry.
    return scancode > 0 && scancode < kXKeymapNoScancode ? static_cast<uint16_t>(scancode) : 0;
}

}  // namespace

bool XKeymap_PowerOn(XKeymapServer server) {
    // Replaces the whole record, so no layout or answer of an earlier keyboard survives. It must
    // come before the layout is chosen, as detection reads the keysyms from here.
    keymap = {.server = std::move(server)};
    // The assignment above left zeros, which would read as "no such key" for every key code.
    keymap.known.fill(kXKeymapNoScancode);
    keymap.keycodes = ChooseKeycodes(keymap.server);
    return keymap.keycodes != nullptr || ChooseLayout();
}

uint16_t XKeymap_KeycodeToScancode(uint32_t keycode) {
    if (keycode >= keymap.known.size()) {
        return kXKeymapNoScancode;
    }
    // A reference, so that the answer is stored in place. Settings are therefore read once per key
    // code and power-on; later changes to them don't show.
    uint16_t& known = keymap.known[keycode];
    if (known == kXKeymapNoScancode) {
        known = FindScancode(keycode);
    }
    return known;
}

int XKeymap_ScancodeToKeycode(uint32_t scancode) {
    // Entries without a key hold 0, so a search for 0 would find one of them. Without a fixed
    // table there is nothing to search.
    if (keymap.keycodes == nullptr || scancode == 0) {
        return -1;
    }
    // Where several key codes share a scan code, the lowest is returned.
    const auto found = std::ranges::find(*keymap.keycodes, scancode);
    return found == keymap.keycodes->end() ? -1
                                           : static_cast<int>(found - keymap.keycodes->begin());
}
