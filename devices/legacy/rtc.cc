/*
 * Converts between the host's time and the calendar registers of a CMOS clock, and finds the
 * second at which its alarm goes off next. Reads and writes both start from GetDate, which adds
 * the offset to the host's time, or takes the held fields while the clock is halted. A write
 * replaces one field of that date, and SetDate turns the result into a new offset. WriteRegisterB
 * halts the clock and starts it again; in between, haltTime stands in for the host's time.
 */
#include "devices/legacy/rtc.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "lib/log/log.h"

namespace {

constexpr int kFirstCentury = 19;  // that of tm_year 0
constexpr int kDaysPerWeek = 7;
constexpr uint8_t kPM = 0x80;       // of hours in 12-hour mode
constexpr uint8_t kAnyTime = 0xC0;  // and above, in an alarm register

uint8_t ToBCD(int value) { return static_cast<uint8_t>(value / 10 % 10 << 4 | value % 10); }
int FromBCD(uint8_t value) { return (value >> 4) * 10 + (value & 0xF); }
// Not negative for a positive divisor: -1 modulo 7 gives 6, where % alone gives -1.
int Modulo(int value, int divisor) { return (value % divisor + divisor) % divisor; }

bool Has24Hours(const RTC& rtc) { return (rtc.ram[CMOS_B] & CMOS_B_24_HOURS) != 0; }

// In 12-hour mode the hours of a day run 12, 1 to 11, and again with kPM.
uint8_t EncodeHour(const RTC& rtc, int hour) {
    if (Has24Hours(rtc)) {
        return ToBCD(hour);
    }
    // Midnight gives 0x12, noon 0x92 and 13 hours 0x81.
    return ToBCD(hour % 12 == 0 ? 12 : hour % 12) | (hour >= 12 ? kPM : 0);
}
int DecodeHour(const RTC& rtc, uint8_t value) {
    constexpr uint8_t kDigits = 0x3F;
    const int hour = FromBCD(value & kDigits);
    if ((value & kPM) != 0) {
        // The remainder keeps noon at 12: 0x92 has the digits 12 and gives 0 + 12.
        return hour % 12 + 12;
    }
    return !Has24Hours(rtc) && hour == 12 ? 0 : hour;
}

int64_t HostTime(const RTC& rtc, int64_t now) { return rtc.haltTime != 0 ? rtc.haltTime : now; }

// What the registers show.
tm GetDate(const RTC& rtc, int64_t now) {
    // The held fields go out as they are, since timegm would turn a half-written date such as 31
    // February into one in March.
    if (const auto& halted = rtc.haltedDate) {
        return {.tm_sec = halted->second,
                .tm_min = halted->minute,
                .tm_hour = halted->hour,
                .tm_mday = halted->day,
                .tm_mon = halted->month,
                .tm_year = halted->year,
                .tm_wday = halted->weekday};
    }
    tm date = RTC_BreakDown(HostTime(rtc, now) + rtc.offset);
    // The byte holds how far the guest's weekday lags behind the calendar's, so the weekday moves
    // on by itself at midnight. With 2 stored, a Wednesday, 3, shows as 1, Monday.
    date.tm_wday = Modulo(date.tm_wday - rtc.ram[CMOS_WEEKDAY], kDaysPerWeek);
    return date;
}

RTCHaltedDate ToHalted(const tm& date) {
    const auto byte = [](int value) { return static_cast<uint8_t>(value); };
    return {byte(date.tm_sec),  byte(date.tm_min), byte(date.tm_hour), byte(date.tm_wday),
            byte(date.tm_mday), byte(date.tm_mon), byte(date.tm_year)};
}

void SetWeekday(RTC* rtc, int weekday, int64_t now) {
    const int actual = RTC_BreakDown(HostTime(*rtc, now) + rtc->offset).tm_wday;
    rtc->ram[CMOS_WEEKDAY] = static_cast<uint8_t>(Modulo(actual - weekday, kDaysPerWeek));
}

// Fields beyond their range carry over.
void SetDate(RTC* rtc, tm date, int64_t now) {
    rtc->offset = RTC_Limit(timegm(&date) - HostTime(*rtc, now));
}

void WriteDate(RTC* rtc, CMOSRegister reg, uint8_t value, int64_t now) {
    const int number = FromBCD(value);
    tm date = GetDate(*rtc, now);
    const int yearOfCentury = Modulo(date.tm_year, 100);
    switch (reg) {
        case CMOS_SECONDS:
            date.tm_sec = number;
            break;
        case CMOS_MINUTES:
            date.tm_min = number;
            break;
        case CMOS_HOURS:
            date.tm_hour = DecodeHour(*rtc, value);
            break;
        case CMOS_WEEKDAY:
            date.tm_wday = Modulo(number - 1, kDaysPerWeek);
            SetWeekday(rtc, date.tm_wday, now);
            break;
        case CMOS_DAY:
            date.tm_mday = number;
            break;
        case CMOS_MONTH:
            date.tm_mon = number >= 1 && number <= 12 ? number - 1 : 0;
            break;
        case CMOS_YEAR:
            // Keeps the century: in 2024 tm_year is 124, and writing 0x30 gives 124 + 30 - 24 =
            // 130, the year 2030.
            date.tm_year += number - yearOfCentury;
            break;
        default:
            date.tm_year = (number - kFirstCentury) * 100 + yearOfCentury;
    }
    // The offset can't express a date that doesn't exist, so the fields are kept beside it.
    if (rtc->haltedDate) {
        rtc->haltedDate = ToHalted(date);
    }
    SetDate(rtc, date, now);
}

void WriteRegisterB(RTC* rtc, uint8_t value, int64_t now) {
    static uint32_t complaints;
    const uint8_t changed = rtc->ram[CMOS_B] ^ value;
    if ((changed & (CMOS_B_DAYLIGHT_SAVING | CMOS_B_BINARY)) != 0) {
        WarningThrottled(&complaints, "CMOS writing to REG_B 0x%x (changing 0x%x)\n", value,
                         changed);
    }
    rtc->ram[CMOS_B] = value;
    if ((changed & CMOS_B_SET) == 0) {
        return;
    }
    // Must be read before haltedDate changes: it is the running date on halting and the held one
    // on restarting.
    const tm date = GetDate(*rtc, now);
    if ((value & CMOS_B_SET) != 0) {
        rtc->haltedDate = ToHalted(date);
        rtc->haltTime = now;
        return;
    }
    // Cleared first, so that SetDate counts from now and the clock goes on from the held date.
    // SetWeekday comes last because it needs the new offset.
    rtc->haltTime = 0;
    if (std::exchange(rtc->haltedDate, std::nullopt)) {
        SetDate(rtc, date, now);
        SetWeekday(rtc, date.tm_wday, now);
    }
}

// The values of a field among which the next alarm is, rising. A field that takes any value stays,
// moves on by one, or begins again.
std::vector<int> Candidates(uint8_t alarm, int wanted, int current, int last) {
    if (alarm < kAnyTime) {
        return {wanted};
    }
    // 0 serves when a larger field moves on, and min keeps the next value in range: hour 23 gives
    // 0, 23, 23. A duplicate only costs a repeated try.
    return {0, current, std::min(current + 1, last)};
}

}  // namespace

uint8_t RTC_Read(const RTC& rtc, CMOSRegister reg, int64_t now) {
    const tm date = GetDate(rtc, now);
    switch (reg) {
        case CMOS_SECONDS:
            return ToBCD(date.tm_sec);
        case CMOS_MINUTES:
            return ToBCD(date.tm_min);
        case CMOS_HOURS:
            return EncodeHour(rtc, date.tm_hour);
        case CMOS_WEEKDAY:
            return ToBCD(date.tm_wday + 1);
        case CMOS_DAY:
            return ToBCD(date.tm_mday);
        case CMOS_MONTH:
            return ToBCD(date.tm_mon + 1);
        case CMOS_YEAR:
            return ToBCD(Modulo(date.tm_year, 100));
        default:
            return ToBCD(std::max(date.tm_year + kFirstCentury * 100, 0) / 100);
    }
}

void RTC_Write(RTC* rtc, CMOSRegister reg, uint8_t value, int64_t now) {
    switch (reg) {
        case CMOS_ALARM_SECONDS:
        case CMOS_ALARM_MINUTES:
        case CMOS_ALARM_HOURS:
        case CMOS_D:
            rtc->ram[reg] = value;
            break;
        case CMOS_B:
            WriteRegisterB(rtc, value, now);
            break;
        default:
            WriteDate(rtc, reg, value, now);
    }
}

bool RTC_IsAlarmEnabled(const RTC& rtc) {
    return (rtc.ram[CMOS_B] & CMOS_ALARM) != 0 && rtc.haltTime == 0;
}

std::optional<int64_t> RTC_FindAlarm(const RTC& rtc, int64_t now) {
    // This and the result are on the guest's clock; taking away the offset gives the host's time.
    const int64_t earliest = now + rtc.offset + 1;
    const tm from = RTC_BreakDown(earliest);
    const uint8_t day = rtc.ram[CMOS_D] & CMOS_D_ALARM_DAY;
    const uint8_t hour = rtc.ram[CMOS_ALARM_HOURS];
    const uint8_t minute = rtc.ram[CMOS_ALARM_MINUTES];
    const uint8_t second = rtc.ram[CMOS_ALARM_SECONDS];
    // Day 0 matches any day. The 1st is for the next month, and timegm carries a day after the
    // last one over.
    const std::vector<int> days =
        day != 0 ? std::vector{FromBCD(day)} : std::vector{1, from.tm_mday, from.tm_mday + 1};
    const std::vector<int> hours = Candidates(hour, DecodeHour(rtc, hour), from.tm_hour, 23);
    const std::vector<int> minutes = Candidates(minute, FromBCD(minute), from.tm_min, 59);
    const std::vector<int> seconds = Candidates(second, FromBCD(second), from.tm_sec, 59);
    for (const int month : {from.tm_mon, from.tm_mon + 1}) {
        for (const int d : days) {
            tm midnight = {.tm_mday = d, .tm_mon = month, .tm_year = from.tm_year};
            const int64_t start = timegm(&midnight);
            for (const int h : hours) {
                for (const int m : minutes) {
                    for (const int s : seconds) {
                        // The candidates rise, so the first match is the soonest. With an alarm at
                        // 7:00:00 on any day and 8:30 on the 10th, the 1st and the 10th lie in the
                        // past, and the 11th at 7:00:00 is returned.
                        if (const int64_t time = start + (h * 60 + m) * 60 + s; time >= earliest) {
                            return time;
                        }
                    }
                }
            }
        }
    }
    return {};
}

int64_t RTC_Limit(int64_t seconds) {
    constexpr int64_t kLimit = int64_t{1} << 40;  // some 35,000 years
    return std::clamp(seconds, -kLimit, kLimit);
}

tm RTC_BreakDown(int64_t time) {
    tm date = {};
    gmtime_r(&time, &date);
    return date;
}
