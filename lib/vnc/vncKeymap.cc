#include "lib/vnc/vncKeymap.h"

#include <algorithm>
#include <charconv>
#include <string_view>
#include <vector>

#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

struct VNCKeymap {
    std::vector<VNCKey> keys;  // sorted by keysym, each one once
};

namespace {

constexpr std::string_view kPrefix = "keysym.";
constexpr uint16_t kMaxScancode = 0x1FF;
constexpr uint32_t kUnicodeKeysyms = 0x01000000;  // plus the character

constexpr VNCKey kUSKeys[] = {
#include "lib/vnc/usKeys.inc"
};

// What every keyboard has in the same place. The keypad's digits and its arrows are the same keys;
// the guest's Num Lock decides.
constexpr struct {
    uint32_t keysym;
    uint16_t scancode;
} kCommonKeys[] = {
    {0xFF08, 0x00E},  // BackSpace
    {0xFF09, 0x00F},  // Tab
    {0xFE20, 0x00F},  // ISO_Left_Tab, which is Tab with Shift
    {0xFF0D, 0x01C},  // Return
    {0xFF13, 0x146},  // Pause
    {0xFF6B, 0x146},  // Break
    {0xFF14, 0x046},  // Scroll_Lock
    {0xFF15, 0x054},  // Sys_Req
    {0xFF61, 0x137},  // Print
    {0xFF1B, 0x001},  // Escape
    {0xFF50, 0x147},  // Home
    {0xFF51, 0x14B},  // Left
    {0xFF52, 0x148},  // Up
    {0xFF53, 0x14D},  // Right
    {0xFF54, 0x150},  // Down
    {0xFF55, 0x149},  // Page_Up
    {0xFF56, 0x151},  // Page_Down
    {0xFF57, 0x14F},  // End
    {0xFF63, 0x152},  // Insert
    {0xFFFF, 0x153},  // Delete
    {0xFF67, 0x15D},  // Menu
    {0xFF7F, 0x045},  // Num_Lock
    {0xFF8D, 0x11C},  // KP_Enter
    {0xFF95, 0x047},  // KP_Home
    {0xFF96, 0x04B},  // KP_Left
    {0xFF97, 0x048},  // KP_Up
    {0xFF98, 0x04D},  // KP_Right
    {0xFF99, 0x050},  // KP_Down
    {0xFF9A, 0x049},  // KP_Page_Up
    {0xFF9B, 0x051},  // KP_Page_Down
    {0xFF9C, 0x04F},  // KP_End
    {0xFF9D, 0x04C},  // KP_Begin
    {0xFF9E, 0x052},  // KP_Insert
    {0xFF9F, 0x053},  // KP_Delete
    {0xFFAA, 0x037},  // KP_Multiply
    {0xFFAB, 0x04E},  // KP_Add
    {0xFFAC, 0x053},  // KP_Separator
    {0xFFAD, 0x04A},  // KP_Subtract
    {0xFFAE, 0x053},  // KP_Decimal
    {0xFFAF, 0x135},  // KP_Divide
    {0xFFB0, 0x052},  // KP_0
    {0xFFB1, 0x04F},  // KP_1
    {0xFFB2, 0x050},  // KP_2
    {0xFFB3, 0x051},  // KP_3
    {0xFFB4, 0x04B},  // KP_4
    {0xFFB5, 0x04C},  // KP_5
    {0xFFB6, 0x04D},  // KP_6
    {0xFFB7, 0x047},  // KP_7
    {0xFFB8, 0x048},  // KP_8
    {0xFFB9, 0x049},  // KP_9
    {0xFFBE, 0x03B},  // F1
    {0xFFBF, 0x03C},  // F2
    {0xFFC0, 0x03D},  // F3
    {0xFFC1, 0x03E},  // F4
    {0xFFC2, 0x03F},  // F5
    {0xFFC3, 0x040},  // F6
    {0xFFC4, 0x041},  // F7
    {0xFFC5, 0x042},  // F8
    {0xFFC6, 0x043},  // F9
    {0xFFC7, 0x044},  // F10
    {0xFFC8, 0x057},  // F11
    {0xFFC9, 0x058},  // F12
    {0xFFE1, 0x02A},  // Shift_L
    {0xFFE2, 0x036},  // Shift_R
    {0xFFE3, 0x01D},  // Control_L
    {0xFFE4, 0x11D},  // Control_R
    {0xFFE5, 0x03A},  // Caps_Lock
    {0xFFE7, 0x038},  // Meta_L
    {0xFFE8, 0x138},  // Meta_R
    {0xFFE9, 0x038},  // Alt_L
    {0xFFEA, 0x138},  // Alt_R
    {0xFE03, 0x138},  // ISO_Level3_Shift, which is AltGr
    {0xFF7E, 0x138},  // Mode_switch
    {0xFFEB, 0x15B},  // Super_L
    {0xFFEC, 0x15C},  // Super_R
};

std::shared_ptr<const VNCKeymap> Make(std::vector<VNCKey> keys) {
    for (const auto& key : kCommonKeys) {
        keys.push_back({key.keysym, key.scancode, VNC_KEY_ANY_SHIFT});
    }
    // A map may describe a common key in its own way, which comes first.
    std::ranges::stable_sort(keys, {}, &VNCKey::keysym);
    const auto rest = std::ranges::unique(keys, {}, &VNCKey::keysym);
    keys.erase(rest.begin(), rest.end());
    auto keymap = std::make_shared<VNCKeymap>();
    keymap->keys = std::move(keys);
    return keymap;
}

bool ParseHex(std::string_view text, uint32_t* value) {
    if (!text.starts_with("0x")) {
        return false;
    }
    text.remove_prefix(2);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *value, 16);
    return error == std::errc() && end == text.data() + text.size();
}

bool ParseKey(std::string_view name, std::string_view value, VNCKey* key) {
    uint32_t scancode = 0;
    bool isFirst = true;
    if (!ParseHex(name, &key->keysym)) {
        return false;
    }
    while (!value.empty()) {
        const std::string_view word = value.substr(0, value.find(' '));
        value.remove_prefix(std::min(word.size() + 1, value.size()));
        if (isFirst) {
            if (!ParseHex(word, &scancode) || scancode == 0 || scancode > kMaxScancode) {
                return false;
            }
            isFirst = false;
        } else if (word == "shift") {
            key->flags |= VNC_KEY_SHIFT;
        } else if (word == "altgr") {
            key->flags |= VNC_KEY_ALTGR;
        } else if (word == "letter") {
            key->flags |= VNC_KEY_LETTER;
        } else if (word == "dead") {
            key->flags |= VNC_KEY_DEAD;
        } else if (!word.empty()) {
            return false;
        }
    }
    key->scancode = static_cast<uint16_t>(scancode);
    return !isFirst;
}

}  // namespace

std::shared_ptr<const VNCKeymap> VNCKeymap_LoadFile(const std::string& path) {
    const DictionaryPtr dictionary = Dictionary_Create();
    // A device may never have anything to read, or never end.
    if (!File_IsFile(path) || !Dictionary_LoadMsgs(dictionary.get(), path.c_str(), nullptr)) {
        return nullptr;
    }
    std::vector<VNCKey> keys;
    Dictionary_Iterate(
        dictionary.get(),
        [&](const std::string& name, const std::string& text, int) {
            VNCKey key = {};
            if (name.starts_with(kPrefix) &&
                ParseKey(std::string_view(name).substr(kPrefix.size()), text, &key)) {
                keys.push_back(key);
            } else {
                Log("VNC: keymap \"%s\": \"%s\" isn't a key.\n", path.c_str(), name.c_str());
            }
            return true;
        },
        false);
    return keys.empty() ? nullptr : Make(std::move(keys));
}

std::shared_ptr<const VNCKeymap> VNCKeymap_NewDefault() {
    return Make({std::begin(kUSKeys), std::end(kUSKeys)});
}

const VNCKey* VNCKeymap_Find(const VNCKeymap& keymap, uint32_t keysym) {
    // Latin-1 characters have two numbers.
    if (keysym >= kUnicodeKeysyms && keysym < kUnicodeKeysyms + 0x100) {
        keysym -= kUnicodeKeysyms;
    }
    const auto found = std::ranges::lower_bound(keymap.keys, keysym, {}, &VNCKey::keysym);
    return found != keymap.keys.end() && found->keysym == keysym ? &*found : nullptr;
}
