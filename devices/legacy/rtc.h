// The calendar of the real-time clock: the host's clock plus an offset, which the guest moves by
// writing the date and the time. Times are seconds since 1970.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <span>

#include "devices/legacy/cmosShared.h"

// What the registers of a halted clock hold. The guest writes them one by one, so they need not be
// a date. Stored as it is in the NVRAM and in checkpoints.
struct RTCHaltedDate {
    uint8_t second;
    uint8_t minute;
    uint8_t hour;
    uint8_t weekday;  // from Sunday, 0
    uint8_t day;
    uint8_t month;  // from 0
    uint8_t year;   // from 1900
};
static_assert(sizeof(RTCHaltedDate) == 7);

struct RTC {
    std::span<uint8_t, kCMOSBankSize> ram;
    int64_t offset = 0;    // the guest's clock minus the host's
    int64_t haltTime = 0;  // the host's time when the clock was halted; 0 while it runs
    std::optional<RTCHaltedDate> haltedDate;
};

// `now` is the host's time. The registers are those of the date and the time; those of the alarm
// and registers B and D may be written, too.
uint8_t RTC_Read(const RTC& rtc, CMOSRegister reg, int64_t now);
void RTC_Write(RTC* rtc, CMOSRegister reg, uint8_t value, int64_t now);

bool RTC_IsAlarmEnabled(const RTC& rtc);
// The first second after `now` that the alarm's registers match, on the guest's clock. Empty when
// there is none in this month or the next.
std::optional<int64_t> RTC_FindAlarm(const RTC& rtc, int64_t now);

// Times and offsets that come from files are brought into a range in which no sum overflows.
int64_t RTC_Limit(int64_t seconds);
tm RTC_BreakDown(int64_t time);
