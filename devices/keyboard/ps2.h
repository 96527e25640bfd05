// The two devices behind the keyboard controller. Each takes the bytes that the guest sends it and
// queues its answers. The keyboard's lock is held.
#pragma once

#include <cstdint>

#include "devices/keyboard/keyboardQueue.h"

struct CheckpointState;

class PS2Keyboard {
  public:
    // `translated`: the controller turns what the keyboard sends into scan code set 1.
    void Receive(uint8_t byte, bool translated);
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
    void Reset();
    [[nodiscard]] bool Checkpoint(CheckpointState* state);

    KeyboardQueue queue;

  private:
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
    };
    State state_;
};
