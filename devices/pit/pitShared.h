// The programmable interval timer and the speaker's port as the process and the monitor share them.
//
// The monitor does all counting. The process reads the state to make the speaker's sound, and
// saves and restores it, while the virtual CPUs are paused.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

// Of PITShared::Counter::status, as the guest reads it.
inline constexpr uint8_t kPITBCD = 0x01;
inline constexpr int kPITModeShift = 1;    // 3 bits
inline constexpr int kPITAccessShift = 4;  // 2 bits: 1 low byte, 2 high byte, 3 both

// The variable "pit".
struct PITShared {
    MXRecLock lock;     // "timer", rank 300
    uint8_t masked;     // counter 0 gives no interrupts
    uint8_t stopCount;  // of "timer.stopCount"
    uint8_t reserved26[14];
    TimeTrackerClient client;  // "timer0"
    struct Counter {
        uint64_t startedAt;  // apparent time
        int32_t number;
        uint16_t input;  // as programmed; 0 stands for the largest count
        uint16_t count;
        uint8_t status;
        uint8_t gate;
        uint8_t flipFlop;  // the next access is for the high byte
        uint8_t outputLatched;
        uint16_t outputLatch;
        uint8_t statusLatched;
        uint8_t statusLatch;
        uint8_t out;
        uint8_t counts;
        uint8_t strobeDone;
        uint8_t bcd;
        uint8_t awaitsCount;
        uint8_t reserved29[11];
    } counters[3];
};
static_assert(offsetof(PITShared, masked) == 24 && offsetof(PITShared, client) == 40 &&
              offsetof(PITShared, counters) == 416 && sizeof(PITShared) == 536);
static_assert(offsetof(PITShared::Counter, status) == 16 &&
              offsetof(PITShared::Counter, awaitsCount) == 28 && sizeof(PITShared::Counter) == 40);

inline constexpr int kSpeakerCounter = 2;

// SpeakerShared::data, as the guest writes it to port 0x61.
inline constexpr uint8_t kSpeakerGate = 0x1;  // of the counter
inline constexpr uint8_t kSpeakerOn = 0x2;    // lets its output through

// The variable "speaker".
struct SpeakerShared {
    uint8_t data;
    uint8_t beepOn;
};
static_assert(sizeof(SpeakerShared) == 2);

inline constexpr SharedPerVM<PITShared> kSharedPIT{"pit"};
inline constexpr SharedPerVM<SpeakerShared> kSharedSpeaker{"speaker"};

// The answer to USERCALL_SPEAKER, with which the monitor has the process look at both variables.
struct SpeakerRequest {
    bool isAudible;  // false: the process needn't be told again
};
