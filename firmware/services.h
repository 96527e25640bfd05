// The real-mode services: what entry.S hands to them, and how they answer.
#pragma once

#include "firmware/base.h"

union Register {
    uint32_t e;
    uint16_t x;
    struct {
        uint8_t l, h;
    };
};

// What lies on the caller's stack during a service, lowest address first. The caller gets back
// whatever the service leaves here.
struct [[gnu::packed]] Frame {
    uint8_t gdtr[6];
    Register di, si, bp, sp, b, d, c, a;
    uint16_t es, ds;
    uint16_t vector;
    uint16_t ip, cs, flags;

    static constexpr uint16_t kCarry = 0x001;
    static constexpr uint16_t kZero = 0x040;
    static constexpr uint16_t kInterrupts = 0x200;

    void SetFlag(uint16_t flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
    // The usual answer: a status in AH, and the carry flag unless it is 0.
    void SetStatus(uint8_t status) {
        a.h = status;
        SetFlag(kCarry, status != 0);
    }
};

template <typename T = uint8_t>
T* RealPointer(uint16_t segment, uint16_t offset) {
    return Pointer<T>(segment * 16u + offset);
}

enum class ServiceResult {
    Done,
    Wait,  // entry.S halts until an interrupt and then makes the same call again
};
inline constexpr uint32_t kTickMs = 55;  // the longest of these halts

// Sets the count of timer ticks since midnight.
void Services_SetTicksFromClock();
