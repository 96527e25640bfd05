#include "devices/keyboard/ps2.h"

#include <algorithm>
#include <utility>

#include "lib/keyboard/hidKeymap.h"
#include "qev/calls/screen.h"
#include "qev/checkpoint/checkpoint.h"

namespace {

// Both devices answer with these.
constexpr uint8_t kAck = 0xFA;
constexpr uint8_t kResend = 0xFE;  // the byte wasn't understood
constexpr uint8_t kSelfTestPassed = 0xAA;

enum Command : uint8_t {
    MOUSE_SCALE_1_TO_1 = 0xE6,
    MOUSE_SCALE_2_TO_1 = 0xE7,
    MOUSE_SET_RESOLUTION = 0xE8,
    MOUSE_GET_STATUS = 0xE9,
    MOUSE_STREAM_MODE = 0xEA,
    KEYBOARD_SET_LEDS = 0xED,  // the lowest of the keyboard's commands
    KEYBOARD_ECHO = 0xEE,
    KEYBOARD_SCAN_CODE_SET = 0xF0,
    IDENTIFY = 0xF2,
    SET_RATE = 0xF3,
    ENABLE = 0xF4,
    DISABLE = 0xF5,  // the keyboard also takes its defaults
    SET_DEFAULTS = 0xF6,
    KEYBOARD_LAST_KEY_TYPE = 0xFD,  // those after SET_DEFAULTS are for set 3, which isn't sent
    RESET = 0xFF,
};

constexpr uint8_t kKeyboardId = 0xAB;
constexpr uint8_t kKeyboardModel = 0x83;
constexpr uint8_t kKeyboardModelTranslated = 0x41;
constexpr uint8_t kScanCodeSetsTranslated[] = {0x43, 0x41, 0x3F};
constexpr uint8_t kLEDs = 0x07;  // scroll, number and caps lock

constexpr uint8_t kMouseScaled = 0x10;
constexpr uint8_t kMouseEnabled = 0x20;
constexpr uint8_t kHighestResolution = 3;
constexpr uint8_t kWheelMouseId = 3;
constexpr uint32_t kWheelKnock =
    200 << 16 | 100 << 8 | 80;  // rates with which a driver asks for it
constexpr uint32_t kKnockMask = 0xFFFFFF;

constexpr int32_t kMaxPending = 1 << 20;  // movement of the mouse that the guest hasn't read

constexpr int kKeyboardQueue = 0;  // in checkpoints
constexpr int kMouseQueue = 1;

}  // namespace

// ---- The keyboard ------------------------------------------------------------------------------

// Answers overtake the keys that wait.
void PS2Keyboard::Reply(std::initializer_list<uint8_t> bytes) { queue.Prepend(bytes); }

// Bits 5 and 6 give the delay, bits 0 to 4 the period as a floating-point number.
void PS2Keyboard::SetTypematic(uint8_t typematic) {
    constexpr uint32_t kDelayStepUs = 250'000;
    constexpr uint32_t kPeriodUnitUs = 4167;
    state_.typematic = typematic;
    MKS_SetTypematicRates(((typematic >> 5 & 3u) + 1) * kDelayStepUs,
                          ((8u + (typematic & 7u)) << (typematic >> 3 & 3)) * kPeriodUnitUs);
}

void PS2Keyboard::Execute(uint8_t command, bool translated) {
    if (command == KEYBOARD_SET_LEDS || command == KEYBOARD_SCAN_CODE_SET || command == SET_RATE) {
        state_.command = command;
        Reply({kAck});
    } else if (command == KEYBOARD_ECHO) {
        Reply({KEYBOARD_ECHO});
    } else if (command == IDENTIFY) {
        Reply({kAck, kKeyboardId, translated ? kKeyboardModelTranslated : kKeyboardModel});
    } else if (command >= ENABLE && command <= KEYBOARD_LAST_KEY_TYPE) {
        queue.Clear();
        if (command == DISABLE || command == SET_DEFAULTS) {
            SetTypematic(State().typematic);
        }
        if (command == ENABLE || command == DISABLE) {
            state_.scanning = command == ENABLE;
        }
        Reply({kAck});
    } else if (command == RESET) {
        Reset();
        Reply({kAck, kSelfTestPassed});
    } else {
        Reply({kResend});
    }
}

void PS2Keyboard::TakeArgument(uint8_t command, uint8_t argument, bool translated) {
    if (command == KEYBOARD_SET_LEDS) {
        state_.leds = argument & kLEDs;
        MKS_SetGuestLEDsAsync(state_.leds);
    } else if (command == SET_RATE) {
        SetTypematic(argument);
    } else if (argument == 0) {  // asks for the scan code set
        const uint8_t set = state_.scanCodeSet;
        Reply({kAck, translated ? kScanCodeSetsTranslated[set - 1] : set});
        return;
    } else if (argument <= std::size(kScanCodeSetsTranslated)) {
        state_.scanCodeSet = argument;
    } else {
        Reply({kResend});
        return;
    }
    Reply({kAck});
}

void PS2Keyboard::Receive(uint8_t byte, bool translated) {
    const uint8_t command = std::exchange(state_.command, 0);
    if (command != 0 && byte < KEYBOARD_SET_LEDS) {
        TakeArgument(command, byte, translated);
    } else {
        Execute(byte, translated);
    }
}

void PS2Keyboard::SendKey(uint16_t scancode, bool down, bool translated) {
    constexpr uint8_t kExtendedPrefix = 0xE0;
    constexpr uint8_t kBreakPrefix = 0xF0;  // in set 2
    constexpr uint8_t kBreakBit = 0x80;     // in set 1
    constexpr uint16_t kExtended = 0x100;
    if (!state_.scanning) {
        return;
    }
    uint8_t bytes[3];
    size_t count = 0;
    if ((scancode & kExtended) != 0) {
        bytes[count++] = kExtendedPrefix;
    }
    if (translated || state_.scanCodeSet == 1) {
        bytes[count++] = static_cast<uint8_t>(scancode | (down ? 0 : kBreakBit));
    } else {
        if (!down) {
            bytes[count++] = kBreakPrefix;
        }
        bytes[count++] = HIDKeymap_Set1ToSet2(scancode);
    }
    queue.Append({bytes, count});
}

void PS2Keyboard::SendPause(bool translated) {
    constexpr uint8_t kSet1[] = {0xE1, 0x1D, 0x45, 0xE1, 0x9D, 0xC5};
    constexpr uint8_t kSet2[] = {0xE1, 0x14, 0x77, 0xE1, 0xF0, 0x14, 0xF0, 0x77};
    if (!state_.scanning) {
        return;
    }
    if (translated || state_.scanCodeSet == 1) {
        queue.Append(kSet1);
    } else {
        queue.Append(kSet2);
    }
}

void PS2Keyboard::Reset() {
    queue.Clear();
    state_ = {};
    SetTypematic(state_.typematic);
    MKS_SetGuestLEDsAsync(state_.leds);
}

bool PS2Keyboard::Checkpoint(CheckpointState* state) {
    Checkpoint_Uint8(state, "keyboardCommand", &state_.command);
    Checkpoint_Bool(state, "scanning", &state_.scanning);
    Checkpoint_Uint8(state, "scanCodeSet", &state_.scanCodeSet);
    Checkpoint_Uint8(state, "typematic", &state_.typematic);
    Checkpoint_Uint8(state, "leds", &state_.leds);
    if (!Checkpoint_IsSaving()) {
        SetTypematic(state_.typematic);
        MKS_SetGuestLEDsAsync(state_.leds & kLEDs);
    }
    return state_.scanCodeSet >= 1 && state_.scanCodeSet <= std::size(kScanCodeSetsTranslated) &&
           queue.Checkpoint(state, kKeyboardQueue);
}

// ---- The mouse ---------------------------------------------------------------------------------

void PS2Mouse::Reply(std::initializer_list<uint8_t> bytes) { queue.Append(bytes); }

void PS2Mouse::Execute(uint8_t command) {
    const auto setStatus = [&](uint8_t bit, bool on) {
        state_.status = static_cast<uint8_t>(on ? state_.status | bit : state_.status & ~bit);
    };
    switch (command) {
        case MOUSE_SCALE_1_TO_1:
        case MOUSE_SCALE_2_TO_1:
            setStatus(kMouseScaled, command == MOUSE_SCALE_2_TO_1);
            break;
        case ENABLE:
        case DISABLE:
            setStatus(kMouseEnabled, command == ENABLE);
            x_ = y_ = wheel_ = 0;
            break;
        case MOUSE_SET_RESOLUTION:
        case SET_RATE:
            state_.command = command;
            break;
        case MOUSE_STREAM_MODE:  // the only one
            break;
        case SET_DEFAULTS:
            state_ = {.id = state_.id};
            break;
        case MOUSE_GET_STATUS:
            return Reply({kAck, state_.status, state_.resolution, state_.rate});
        case IDENTIFY:
            return Reply({kAck, state_.id});
        case RESET:
            Reset();
            return Reply({kAck, kSelfTestPassed, state_.id});
        default:
            return Reply({kResend});
    }
    Reply({kAck});
}

void PS2Mouse::TakeArgument(uint8_t command, uint8_t argument) {
    if (command == SET_RATE) {
        state_.rate = argument;
        state_.recentRates = (state_.recentRates << 8 | argument) & kKnockMask;
        if (state_.recentRates == kWheelKnock) {
            state_.id = kWheelMouseId;
        }
    } else if (argument <= kHighestResolution) {
        state_.resolution = argument;
    } else {
        return Reply({kResend});
    }
    Reply({kAck});
}

// Whatever the guest sends ends the reports that wait.
void PS2Mouse::Receive(uint8_t byte) {
    queue.Clear();
    const uint8_t command = std::exchange(state_.command, 0);
    if (command != 0 && byte != RESET) {
        TakeArgument(command, byte);
    } else {
        Execute(byte);
    }
}

void PS2Mouse::Move(int32_t x, int32_t y, int32_t wheel, uint8_t buttons) {
    if (buttons != buttons_) {
        while (SendReport()) {  // what has moved before
        }
    }
    // A guest that never reads must not make the sums overflow.
    const auto add = [](int32_t* sum, int32_t steps) {
        *sum = static_cast<int32_t>(
            std::clamp(int64_t{*sum} + steps, int64_t{-kMaxPending}, int64_t{kMaxPending}));
    };
    add(&x_, x);
    add(&y_, y);
    add(&wheel_, wheel);
    buttons_ = buttons;
    if (buttons != state_.buttons) {
        SendReport();
    }
    SendReports();
}

void PS2Mouse::SendReports() {
    if (queue.Count() == 0) {
        SendReport();
    }
}

//     byte 0   bit 0 left, 1 right, 2 middle button; 3 set; 4 and 5 the signs of x and y
//     byte 1   x, to the right
//     byte 2   y, upwards
//     byte 3   the wheel, towards the user; only from a mouse with a wheel
//
// False when there is nothing to report, or no room.
bool PS2Mouse::SendReport() {
    constexpr int32_t kMaxStep = 255;
    constexpr int32_t kMaxWheelStep = 7;
    const bool hasWheel = state_.id == kWheelMouseId;
    const size_t size = hasWheel ? 4 : 3;
    if (!hasWheel) {
        wheel_ = 0;
    }
    if ((state_.status & kMouseEnabled) == 0 || queue.Count() + size > KeyboardQueue::kSize ||
        (x_ == 0 && y_ == 0 && wheel_ == 0 && buttons_ == state_.buttons)) {
        return false;
    }
    const auto take = [](int32_t* sum, int32_t most) {
        const int32_t step = std::clamp(*sum, -most, most);
        *sum -= step;
        return step;
    };
    const int32_t x = take(&x_, kMaxStep);
    const int32_t y = -take(&y_, kMaxStep);
    const int32_t wheel = take(&wheel_, kMaxWheelStep);
    state_.buttons = buttons_;
    const uint8_t report[] = {
        static_cast<uint8_t>(0x08 | buttons_ | (x < 0 ? 0x10 : 0) | (y < 0 ? 0x20 : 0)),
        static_cast<uint8_t>(x), static_cast<uint8_t>(y), static_cast<uint8_t>(wheel)};
    queue.Append({report, size});
    return true;
}

void PS2Mouse::Reset() {
    queue.Clear();
    state_ = {};
    x_ = y_ = wheel_ = 0;
}

bool PS2Mouse::Checkpoint(CheckpointState* state) {
    Checkpoint_Uint8(state, "mouseCommand", &state_.command);
    Checkpoint_Uint8(state, "mouseStatus", &state_.status);
    Checkpoint_Uint8(state, "mouseResolution", &state_.resolution);
    Checkpoint_Uint8(state, "mouseRate", &state_.rate);
    Checkpoint_Uint32(state, "mouseRecentRates", &state_.recentRates);
    Checkpoint_Uint8(state, "mouseId", &state_.id);
    Checkpoint_Uint8(state, "mouseButtons", &state_.buttons);
    return queue.Checkpoint(state, kMouseQueue);
}
