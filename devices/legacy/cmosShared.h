// The CMOS RAM and real-time clock, an MC146818, as the process and the monitor share it.
//
// The monitor serves the two ports, the RAM, registers A and C and the interrupts. For the date,
// the time and the alarm it calls the process, which derives them from the host's clock. The
// default device lock guards everything.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

inline constexpr uint16_t kCMOSIndexPort = 0x70;  // bit 7 masks NMIs on a real board
inline constexpr uint16_t kCMOSDataPort = 0x71;
inline constexpr uint32_t kCMOSLine = 8;
inline constexpr size_t kCMOSBankSize = 128;
inline constexpr char kCMOSAlarmChannel[] = "cmosTimer";  // a message: the alarm's time has come

// Times and dates are BCD.
enum CMOSRegister : uint8_t {
    CMOS_SECONDS = 0,
    CMOS_ALARM_SECONDS = 1,
    CMOS_MINUTES = 2,
    CMOS_ALARM_MINUTES = 3,
    CMOS_HOURS = 4,
    CMOS_ALARM_HOURS = 5,
    CMOS_WEEKDAY = 6,  // the RAM holds by how many days it is behind the calendar's
    CMOS_DAY = 7,
    CMOS_MONTH = 8,
    CMOS_YEAR = 9,
    CMOS_A = 10,
    CMOS_B = 11,
    CMOS_C = 12,
    CMOS_D = 13,
    CMOS_CENTURY = 0x32,
};

inline constexpr uint8_t CMOS_A_RATE = 0x0F;
inline constexpr uint8_t CMOS_A_DIVIDER_RESET = 0x60;  // with both bits
inline constexpr uint8_t CMOS_A_UPDATING = 0x80;

inline constexpr uint8_t CMOS_B_DAYLIGHT_SAVING = 0x01;  // not supported
inline constexpr uint8_t CMOS_B_24_HOURS = 0x02;
inline constexpr uint8_t CMOS_B_BINARY = 0x04;  // not supported
inline constexpr uint8_t CMOS_B_SET = 0x80;     // halts the clock

// Enabled in register B, and pending in register C.
inline constexpr uint8_t CMOS_UPDATE_ENDED = 0x10;
inline constexpr uint8_t CMOS_ALARM = 0x20;
inline constexpr uint8_t CMOS_PERIODIC = 0x40;
inline constexpr uint8_t CMOS_EVENTS = 0x70;
inline constexpr uint8_t CMOS_C_INTERRUPT = 0x80;

inline constexpr uint8_t CMOS_D_ALARM_DAY = 0x3F;
inline constexpr uint8_t CMOS_D_VALID = 0x80;

struct CMOSShared {
    uint32_t index;
    uint32_t indexMask;
    uint32_t reserved8;
    uint16_t portKind;
    uint8_t ram[kCMOSBankSize];
    uint8_t showsUpdates;  // in register A
    uint8_t conservativeRateSwitch;
    SharedAreaRef lock;  // an MXRecLock; 0 in a machine without the device
    uint32_t level;      // of the interrupt line
    int32_t channel;
    uint64_t lastUpdate;   // apparent time at which the second began that was last reported
    uint64_t periodStart;  // apparent time
    TimeTrackerClient periodicClient;
    TimeTrackerClient updateClient;
};
static_assert(offsetof(CMOSShared, ram) == 14 && offsetof(CMOSShared, level) == 148 &&
              offsetof(CMOSShared, lastUpdate) == 160 && sizeof(CMOSShared) == 928);
inline constexpr SharedPerVM<CMOSShared> kSharedCMOS{"cmosRTC"};

// The arguments of USERCALL_CMOS.
enum CMOSCommand : int32_t { CMOS_READ = 0, CMOS_WRITE = 1 };
struct CMOSRequest {
    CMOSCommand command;
    CMOSRegister reg;
    uint8_t data;
};
