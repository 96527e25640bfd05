/*
 * Turns a client's keys and pointer events into what the guest gets: scan codes, and positions or
 * movements. A keysym is looked up in the keymap; Prepare then bends Shift and AltGr to what the
 * character needs, and Release takes such fixes back. held_ lists what the client holds, which
 * differs from what the guest sees while a fix is on. Keys that come as scan codes bypass all of
 * this. Pointer events start from the position in guest_, which several servers may share, and
 * leave the new one there.
 */
#include "lib/vnc/vncInput.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "lib/vnc/rfb.h"

namespace {

constexpr uint16_t kLeftShift = 0x02A;
constexpr uint16_t kRightShift = 0x036;
constexpr uint16_t kRightAlt = 0x138;
// The keysyms that stand for AltGr. Alt_R doesn't: people use it in shortcuts.
constexpr uint32_t kLevel3Shift = 0xFE03;
constexpr uint32_t kModeSwitch = 0xFF7E;

constexpr uint32_t kExtendedCode = 0x80;
constexpr uint16_t kExtendedScancode = 0x100;

// The protocol's buttons 4 to 7 are the steps of the wheels; the others in the order of VNCButton.
constexpr uint8_t kWheelUp = 0x08;
constexpr uint8_t kWheelDown = 0x10;
constexpr uint8_t kWheelLeft = 0x20;
constexpr uint8_t kWheelRight = 0x40;
constexpr uint8_t kBack = 0x80;
constexpr uint8_t kWheels = kWheelUp | kWheelDown | kWheelLeft | kWheelRight;

// How far to go from `last` to `next`. Whoever arrives at an edge goes on by the whole width, so
// that the guest's pointer is at its edge too, wherever it was.
int32_t Movement(int32_t last, int32_t next, int32_t size) {
    // With a width of 800, going from 100 to 0 gives -100 - 800 = -900, and from 700 to 799 gives
    // 99 + 800 = 899. Staying at an edge gives 0.
    const int32_t distance = next - last;
    if (distance < 0 && next == 0) {
        return distance - size;
    }
    if (distance > 0 && next >= size - 1) {
        return distance + size;
    }
    return distance;
}

// Movements are told as a place far outside any picture. So events that were on their way when the
// client heard of the other form are still understood.
std::optional<miPoint> MovementIn(miPoint position) {
    constexpr int32_t kFarthest = 0x2000;
    const miPoint movement = {position.x - RFB_NO_MOVEMENT, position.y - RFB_NO_MOVEMENT};
    const bool isOne = std::abs(movement.x) < kFarthest && std::abs(movement.y) < kFarthest;
    return isOne ? std::optional(movement) : std::nullopt;
}

}  // namespace

bool VNCKeyboard::IsHeld(uint16_t scancode) const {
    return std::ranges::find(held_, scancode, &HeldKey::scancode) != held_.end();
}

// Takes the old fix back before putting on the new one, so that they never add up. A Shift that
// Released has let go in the guest is still in held_, which is how it is found and pressed again.
void VNCKeyboard::FixShift(Fix fix) {
    if (fix == shiftFix_) {
        return;
    }
    const auto setHeld = [&](bool isPressed) {
        for (const uint16_t scancode : {kLeftShift, kRightShift}) {
            if (IsHeld(scancode)) {
                Send(scancode, isPressed);
            }
        }
    };
    if (shiftFix_ == Fix::Pressed) {
        Send(kLeftShift, false);
    } else if (shiftFix_ == Fix::Released) {
        setHeld(true);
    }
    shiftFix_ = fix;
    if (fix == Fix::Pressed) {
        Send(kLeftShift, true);
    } else if (fix == Fix::Released) {
        setHeld(false);
    }
}

// Prepare asks only for None and Released: an AltGr that is missing goes as a bit of the scan code
// instead.
void VNCKeyboard::FixAltGr(Fix fix) {
    if (fix != altGrFix_) {
        altGrFix_ = fix;
        Send(kRightAlt, fix == Fix::None);
    }
}

uint16_t VNCKeyboard::Prepare(const VNCKey& key) {
    uint16_t scancode = key.scancode;
    if ((key.flags & VNC_KEY_ANY_SHIFT) != 0) {
        FixShift(Fix::None);
        FixAltGr(Fix::None);
    } else {
        const bool hasShift = IsHeld(kLeftShift) || IsHeld(kRightShift);
        bool wantsShift = (key.flags & VNC_KEY_SHIFT) != 0;
        // Caps Lock reverses Shift for letters: while it is on, A needs Shift up and a needs it
        // down.
        if ((key.flags & VNC_KEY_LETTER) != 0 && hasCapsLock_) {
            wantsShift = !wantsShift;
        }
        FixShift(wantsShift == hasShift ? Fix::None : wantsShift ? Fix::Pressed : Fix::Released);

        const bool hasAltGr = std::ranges::any_of(held_, [](const HeldKey& held) {
            return held.keysym == kLevel3Shift || held.keysym == kModeSwitch;
        });
        const bool wantsAltGr = (key.flags & VNC_KEY_ALTGR) != 0;
        FixAltGr(hasAltGr && !wantsAltGr ? Fix::Released : Fix::None);
        if (wantsAltGr && !hasAltGr) {
            scancode |= VNC_SCANCODE_ALTGR;
        }
    }
    return scancode;
}

void VNCKeyboard::Press(uint32_t keysym, const VNCKey& key) {
    static constexpr VNCKey kSpace = {.keysym = ' ', .scancode = 0x39, .flags = 0};
    const VNCKey* last = &key;
    if ((key.flags & VNC_KEY_DEAD) != 0) {
        // An accent by itself is typed as the dead key and then a space. Only presses may carry
        // the AltGr bit, so the release has the plain code.
        Send(Prepare(key), true);
        Send(key.scancode, false);
        last = &kSpace;
    }
    const uint16_t scancode = Prepare(*last);
    // A repeating key is sent again but listed once, else its release would leave an entry behind.
    // After a dead key the entry has the space's scan code, since that is the key still down.
    if (std::ranges::find(held_, keysym, &HeldKey::keysym) == held_.end()) {
        held_.push_back({keysym, last->scancode});
    }
    Send(scancode, true);
}

void VNCKeyboard::Release(std::vector<HeldKey>::iterator key) {
    const uint16_t scancode = key->scancode;
    const bool isModifier =
        scancode == kLeftShift || scancode == kRightShift || scancode == kRightAlt;
    if (isModifier) {  // so that it is down when it goes up
        FixShift(Fix::None);
        FixAltGr(Fix::None);
    }
    // Erasing invalidates `key`, hence the copy of its scan code. Keysyms such as a and A can
    // share a key, which goes up only with the last of them.
    held_.erase(key);
    if (!IsHeld(scancode)) {
        Send(scancode, false);
    }
    // Done only now that the key is up, so that the guest doesn't see Shift or AltGr change under
    // it.
    if (!isModifier) {
        FixShift(Fix::None);
        FixAltGr(Fix::None);
    }
}

void VNCKeyboard::Keysym(uint32_t keysym, bool isPressed) {
    const VNCKey* const key = VNCKeymap_Find(*keymap_, keysym);
    if (isPressed) {
        if (key != nullptr) {
            Press(keysym, *key);
        }
        return;
    }
    auto held = std::ranges::find(held_, keysym, &HeldKey::keysym);
    if (held == held_.end() && key != nullptr) {
        // Some clients name the key by what it would type now: Shift may have changed since.
        held = std::ranges::find(held_, key->scancode, &HeldKey::scancode);
    }
    if (held != held_.end()) {
        Release(held);
    }
}

void VNCKeyboard::Scancode(uint32_t code, bool isPressed) {
    // 0x1D stays as it is, and 0x9D becomes 0x9D - 0x80 + 0x100 = 0x11D. Zero and anything from
    // 0x100 on are dropped.
    if (code > 0 && code < 2 * kExtendedCode) {
        Send(static_cast<uint16_t>(code < kExtendedCode ? code
                                                        : code - kExtendedCode + kExtendedScancode),
             isPressed);
    }
}

void VNCPointer::Event(uint8_t buttons, miPoint position, int32_t width, int32_t height) {
    // A wheel turns one step when its bit appears, not while it stays set. Opposite steps in one
    // event cancel out.
    const auto pressedNow = static_cast<uint8_t>(buttons & ~buttons_);
    const auto step = [&](uint8_t forward, uint8_t backward) {
        return static_cast<int8_t>(((pressedNow & forward) != 0) - ((pressedNow & backward) != 0));
    };
    // Guests begin with the pointer in the middle.
    const miPoint last = guest_->position.value_or(miPoint{width / 2, height / 2});
    const std::optional<miPoint> movement = mayMove_ ? MovementIn(position) : std::nullopt;
    if (movement) {
        position = {last.x + movement->x, last.y + movement->y};
    }
    // The picture has to be at least one pixel wide and high, or the limits of clamp would cross.
    const miPoint now = {std::clamp(position.x, 0, width - 1),
                         std::clamp(position.y, 0, height - 1)};
    VNCPointerEvent event = {
        .isAbsolute = mode_ == VNCPointerMode::Absolute,
        .x = now.x,
        .y = now.y,
        .buttons = static_cast<uint8_t>(buttons & ~kWheels & ~kBack),
        .wheel = step(kWheelUp, kWheelDown),
        .pan = step(kWheelRight, kWheelLeft),
    };
    // VNCButton has Back at 0x08, where the protocol has the wheel's step up, so the bit moves
    // there from 0x80.
    if ((buttons & kBack) != 0) {
        event.buttons |= VNC_BUTTON_BACK;
    }
    // A relative guest gets the client's movement in full, even where the position kept in guest_
    // stops at an edge.
    if (!event.isAbsolute && movement) {
        event.x = movement->x;
        event.y = movement->y;
    } else if (!event.isAbsolute) {
        event.x = Movement(last.x, now.x, width);
        event.y = Movement(last.y, now.y, height);
    }
    guest_->position = now;
    buttons_ = buttons;
    callbacks_->pointer(me_, event);
}
