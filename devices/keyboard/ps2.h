// The two devices behind the keyboard controller. Each takes the bytes that the guest sends it and
// queues its answers. The keyboard's lock is held.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "devices/keyboard/keyboardQueue.h"

struct CheckpointState;

class PS2Keyboard {
  public:
    // `translated`: the controller turns what the keyboard sends into scan code set 1.
    void Receive(uint8_t byte, bool translated);
    // A key goes down, is repeated, or goes up. The scan code is one of lib/keyboard/hidKeymap.h.
    void SendKey(uint16_t scancode, bool down, bool translated);
    void SendPause(bool translated);  // the key that has no release
    void Reset();
    [[nodiscard]] bool Checkpoint(CheckpointState* state);

    KeyboardQueue queue;

  private:
    void Execute(uint8_t command, bool translated);
    void TakeArgument(uint8_t command, uint8_t argument, bool translated);
    void Reply(std::initializer_list<uint8_t> bytes);
    void SetTypematic(uint8_t typematic);

    struct State {
        uint8_t command = 0;  // that waits for its argument
        bool scanning = true;
        uint8_t scanCodeSet = 2;
        uint8_t typematic = 0x2B;  // after 500 ms, 10.9 times a second
        uint8_t leds = 0;
    };
    State state_;
};

class PS2Mouse {
  public:
    void Receive(uint8_t byte);
    // A movement right, down and of the wheel towards the user, and the buttons that are held: bit
    // 0 left, 1 right, 2 middle. While reports wait for the guest, movement adds up.
    void Move(int32_t x, int32_t y, int32_t wheel, uint8_t buttons);
    void SendReports();  // what has added up, when the guest has read the reports before
    void Reset();
    [[nodiscard]] bool Checkpoint(CheckpointState* state);

    KeyboardQueue queue;

  private:
    bool SendReport();
    void Execute(uint8_t command);
    void TakeArgument(uint8_t command, uint8_t argument);
    void Reply(std::initializer_list<uint8_t> bytes);

    struct State {
        uint8_t command = 0;  // that waits for its argument
        uint8_t status = 0;   // the first byte of the answer to the request for it
        uint8_t resolution = 2;
        uint8_t rate = 100;        // of reports, in a second
        uint32_t recentRates = 0;  // a byte each, the last one lowest
        uint8_t id = 0;
        uint8_t buttons = 0;  // as last reported
    };
    State state_;

    // Not reported yet.
    int32_t x_ = 0;
    int32_t y_ = 0;
    int32_t wheel_ = 0;
    uint8_t buttons_ = 0;
};
