// What a client types and points at, as the guest's keyboard and mouse would say it.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "lib/vnc/vnc.h"

// Keys come with scan codes, which pass through, or as keysyms. For a keysym the guest must have
// the same modifiers held down as its own layout needs, whatever they are on the client's keyboard:
// so Shift and AltGr are pressed or released around the key.
class VNCKeyboard {
  public:
    VNCKeyboard(const VNCServerCallbacks* callbacks, void* me, std::shared_ptr<const VNCKeymap> map)
        : callbacks_(callbacks), me_(me), keymap_(std::move(map)) {}

    void Keysym(uint32_t keysym, bool isPressed);
    // The protocol's form of a scan code: 0x80 is set for those that follow 0xE0.
    void Scancode(uint32_t code, bool isPressed);
    void SetCapsLock(bool isOn) { hasCapsLock_ = isOn; }  // of the guest

  private:
    struct HeldKey {
        uint32_t keysym;
        uint16_t scancode;
    };
    // What was done to a modifier for the last key.
    enum class Fix { None, Pressed, Released };

    void Send(uint16_t scancode, bool isPressed) { callbacks_->key(me_, scancode, isPressed); }
    // Holds down what the key needs, and returns how to send its press.
    uint16_t Prepare(const VNCKey& key);
    void Press(uint32_t keysym, const VNCKey& key);
    void FixShift(Fix fix);
    void FixAltGr(Fix fix);
    void Release(std::vector<HeldKey>::iterator key);
    bool IsHeld(uint16_t scancode) const;

    const VNCServerCallbacks* callbacks_;
    void* me_;
    std::shared_ptr<const VNCKeymap> keymap_;
    std::vector<HeldKey> held_;
    Fix shiftFix_ = Fix::None;
    Fix altGrFix_ = Fix::None;
    bool hasCapsLock_ = false;
};

class VNCPointer {
  public:
    VNCPointer(const VNCServerCallbacks* callbacks, void* me,
               std::shared_ptr<VNCGuestPointer> guest)
        : callbacks_(callbacks), me_(me), guest_(std::move(guest)) {}

    void SetMode(VNCPointerMode mode) { mode_ = mode; }
    VNCPointerMode mode() const { return mode_; }
    // From now on the client may send movements in place of positions.
    void ExpectMovement() { mayMove_ = true; }
    // `buttons` is the protocol's mask. The position is in a frame buffer of that size.
    void Event(uint8_t buttons, miPoint position, int32_t width, int32_t height);

  private:
    const VNCServerCallbacks* callbacks_;
    void* me_;
    std::shared_ptr<VNCGuestPointer> guest_;
    VNCPointerMode mode_ = VNCPointerMode::Absolute;
    bool mayMove_ = false;
    uint8_t buttons_ = 0;  // of the last event
};
