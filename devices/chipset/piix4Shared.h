// The PIIX4 south bridge between the process and the monitor, which serves the ports for POST
// codes, port 0x92, and the power-management timer.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

// ---- Ports for POST codes and delays -----------------------------------------------------------

// A read yields (value & keptBits) | setBits. Guarded by the default device lock.
struct [[gnu::packed]] PIIX4PostPort {
    uint32_t value;  // as last written
    uint32_t keptBits;
    uint32_t setBits;
    uint16_t kind;
};
static_assert(sizeof(PIIX4PostPort) == 14);
inline constexpr SharedPerVM<PIIX4PostPort> kSharedPort80{"port80"};
inline constexpr SharedPerVM<PIIX4PostPort> kSharedPort84{"port84"};
inline constexpr SharedPerVM<PIIX4PostPort> kSharedPortED{"portED"};

// ---- Power management --------------------------------------------------------------------------

// Offsets from the base of its ports, which is a multiple of 64.
inline constexpr uint32_t kPIIX4PMPorts = 64;
inline constexpr uint32_t kPIIX4PMENOffset = 0x02;
inline constexpr uint32_t kPIIX4PMTimerOffset = 0x08;

struct PIIX4PMShared {
    TimeTrackerClient client;  // "PIIX4PMTT"
    uint64_t lastApparentTime;
    uint64_t mhzEstimate;
    uint8_t isInC3;
    uint8_t reserved393[3];
    uint16_t channel;  // "piix4PM"
    uint8_t smoothTimer;
    uint8_t reserved399;
    uint32_t sciLine;
    uint32_t reserved404;
};
static_assert(offsetof(PIIX4PMShared, lastApparentTime) == 376 &&
              offsetof(PIIX4PMShared, channel) == 396 && offsetof(PIIX4PMShared, sciLine) == 400 &&
              sizeof(PIIX4PMShared) == 408);
inline constexpr SharedPerVM<PIIX4PMShared> kSharedPIIX4PM{"piix4PMShared"};

// The arguments of messages on the channel.
enum PIIX4PMMessage : uint16_t {
    PIIX4PM_MSG_WATCH_TIMER = 0,  // report its overflows; the payload is the apparent time
    PIIX4PM_MSG_STANDBY = 1,      // run no guest code until the guest is woken
};

enum PIIX4PMRequestKind : uint32_t {
    PIIX4PM_TIMER_OVERFLOWED = 0,
    PIIX4PM_WAKE = 1,
    PIIX4PM_ACCESS_PMEN = 2,
    PIIX4PM_RTC_ALARM = 3,  // the real-time clock's alarm has gone off
};

// What has become of the timer's enable bit.
enum PIIX4PMTimerChange : uint32_t {
    PIIX4PM_TIMER_ENABLED = 0,
    PIIX4PM_TIMER_DISABLED = 2,
    PIIX4PM_TIMER_UNCHANGED = 3,
};

// USERCALL_POWER_MANAGEMENT. Only an access uses more than the kind.
struct PIIX4PMRequest {
    PIIX4PMRequestKind kind;
    uint32_t offset;  // within the register
    uint32_t size;
    uint32_t isWrite;
    uint32_t data;
    PIIX4PMTimerChange change;  // out
};
