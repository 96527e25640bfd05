// Dates, and the time base of Windows files.
//
// Thread-safe. "Unix time" counts seconds since 1970-01-01 00:00 UTC; "NT time" counts 100 ns
// since 1601-01-01 00:00 UTC.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct TimeUtil_Date {
    uint32_t year;   // four digits
    uint32_t month;  // 1 to 12
    uint32_t day;    // 1 to 31
    uint32_t hour;
    uint32_t minute;
    uint32_t second;
};

struct TimeUtil_TimeOfDay {
    int64_t seconds;  // Unix time
    int64_t microseconds;
};

enum class TimeUtilZone { UTC, Local };

TimeUtil_Date TimeUtil_GetCurrentDate(TimeUtilZone zone);
TimeUtil_TimeOfDay TimeUtil_GetTimeOfDay();

// Unix times of a date that is read as local time (the host decides about daylight saving time) or
// as UTC; the latter is -1 before 1970.
int64_t TimeUtil_DateToTime(const TimeUtil_Date& date);
int64_t TimeUtil_DateToUTCTime(const TimeUtil_Date& date);

// Sets year, month and day from "YYYYMMDD" or "YYYY-MM-DD" (any separators); hour, minute and
// second stay. False, with nothing changed, for other texts and days that don't exist.
[[nodiscard]] bool TimeUtil_StringToDate(TimeUtil_Date* date, std::string_view text);

// "Thu Jan  1 00:00:00 1970", in local time.
std::string TimeUtil_FormatCTime(int64_t unixTime);

uint64_t TimeUtil_UnixTimeToNtTime(int64_t seconds, int64_t nanoseconds);
// 0, or -1 with both outputs 0 for a time before 1970.
int TimeUtil_NtTimeToUnixTime(int64_t* seconds, int64_t* nanoseconds, uint64_t ntTime);

// The index that Windows gives the host's time zone, and its name; -1 and an empty name when
// Windows has none with this offset.
int TimeUtil_GetWindowsTimeZoneIndex(std::string* name);
