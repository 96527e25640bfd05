// Dates and time bases.
#include "lib/misc/timeUtil.h"

#include <sys/time.h>

#include <algorithm>
#include <ctime>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/misc/timeutil"

TimeUtil_Date TimeUtil_GetCurrentDate(TimeUtilZone zone) {
    const time_t now = time(nullptr);
    struct tm date;
    VERIFY((zone == TimeUtilZone::Local ? localtime_r(&now, &date) : gmtime_r(&now, &date)) !=
           nullptr);
    return {
        .year = static_cast<uint32_t>(date.tm_year + 1900),
        .month = static_cast<uint32_t>(date.tm_mon + 1),
        .day = static_cast<uint32_t>(date.tm_mday),
        .hour = static_cast<uint32_t>(date.tm_hour),
        .minute = static_cast<uint32_t>(date.tm_min),
        .second = static_cast<uint32_t>(date.tm_sec),
    };
}

TimeUtil_TimeOfDay TimeUtil_GetTimeOfDay() {
    struct timeval now;
    gettimeofday(&now, nullptr);
    return {now.tv_sec, now.tv_usec};
}

namespace {

struct tm ToHostDate(const TimeUtil_Date& date) {
    struct tm host = {};
    host.tm_year = static_cast<int>(date.year) - 1900;
    host.tm_mon = static_cast<int>(date.month) - 1;
    host.tm_mday = static_cast<int>(date.day);
    host.tm_hour = static_cast<int>(date.hour);
    host.tm_min = static_cast<int>(date.minute);
    host.tm_sec = static_cast<int>(date.second);
    host.tm_isdst = -1;  // the host knows
    return host;
}

}  // namespace

int64_t TimeUtil_DateToTime(const TimeUtil_Date& date) {
    struct tm host = ToHostDate(date);
    return mktime(&host);
}

int64_t TimeUtil_DateToUTCTime(const TimeUtil_Date& date) {
    if (date.year < 1970) {
        return -1;
    }
    struct tm host = ToHostDate(date);
    return timegm(&host);
}

namespace {

uint32_t DaysOfMonth(uint32_t year, uint32_t month) {
    constexpr uint8_t kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
    return kDays[month - 1] + (month == 2 && leap);
}

}  // namespace

bool TimeUtil_StringToDate(TimeUtil_Date* date, std::string_view text) {
    std::string digits(text);
    if (digits.size() == 10) {
        digits.erase(7, 1).erase(4, 1);
    }
    if (digits.size() != 8 || digits.find_first_not_of("0123456789") != std::string::npos) {
        return false;
    }
    const auto number = static_cast<uint32_t>(std::stoul(digits));
    const uint32_t year = number / 10'000;
    const uint32_t month = number / 100 % 100;
    const uint32_t day = number % 100;
    if (year == 0 || month < 1 || month > 12 || day < 1 || day > DaysOfMonth(year, month)) {
        return false;
    }
    date->year = year;
    date->month = month;
    date->day = day;
    return true;
}

std::string TimeUtil_FormatCTime(int64_t unixTime) {
    const time_t time = unixTime;
    char buffer[64];
    const char* text = ctime_r(&time, buffer);
    std::string result = text != nullptr ? text : "";  // null for a year beyond all calendars
    if (result.ends_with('\n')) {
        result.pop_back();
    }
    return result;
}

// NT time

namespace {

constexpr uint64_t kNtPerSecond = 10'000'000;
constexpr uint64_t kNtOfUnixEpoch = 116'444'736'000'000'000;

}  // namespace

uint64_t TimeUtil_UnixTimeToNtTime(int64_t seconds, int64_t nanoseconds) {
    return static_cast<uint64_t>(seconds) * kNtPerSecond +
           static_cast<uint64_t>(nanoseconds / 100) + kNtOfUnixEpoch;
}

int TimeUtil_NtTimeToUnixTime(int64_t* seconds, int64_t* nanoseconds, uint64_t ntTime) {
    if (ntTime < kNtOfUnixEpoch) {
        *seconds = 0;
        *nanoseconds = 0;
        return -1;
    }
    const uint64_t sinceEpoch = ntTime - kNtOfUnixEpoch;
    *seconds = static_cast<int64_t>(sinceEpoch / kNtPerSecond);
    *nanoseconds = static_cast<int64_t>(sinceEpoch % kNtPerSecond * 100);
    return 0;
}

// Time zones of Windows

namespace {

// The first row of an offset is taken for all zones that have it.
constexpr struct {
    int minutesFromUtc;  // standard time
    int index;
    const char* name;
} kWindowsZones[] = {
    {-720, 0, "Dateline Standard Time"},
    {-600, 2, "Hawaiian Standard Time"},
    {-540, 3, "Alaskan Standard Time"},
    {-480, 4, "Pacific Standard Time"},
    {-420, 10, "Mountain Standard Time"},
    {-420, 13, "Mountain Standard Time (Mexico)"},
    {-420, 15, "US Mountain Standard Time"},
    {-360, 20, "Central Standard Time"},
    {-360, 25, "Canada Central Standard Time"},
    {-360, 30, "Central Standard Time (Mexico)"},
    {-360, 33, "Central America Standard Time"},
    {-300, 35, "Eastern Standard Time"},
    {-300, 40, "US Eastern Standard Time"},
    {-300, 45, "SA Pacific Standard Time"},
    {-240, 50, "Atlantic Standard Time"},
    {-240, 55, "SA Western Standard Time"},
    {-240, 56, "Pacific SA Standard Time"},
    {-210, 60, "Newfoundland Standard Time"},
    {-180, 65, "E. South America Standard Time"},
    {-180, 70, "SA Eastern Standard Time"},
    {-180, 73, "Greenland Standard Time"},
    {-120, 75, "Mid-Atlantic Standard Time"},
    {-60, 80, "Azores Standard Time"},
    {-60, 83, "Cape Verde Standard Time"},
    {0, 85, "GMT Standard Time"},
    {0, 90, "Greenwich Standard Time"},
    {60, 110, "W. Europe Standard Time"},
    {60, 95, "Central Europe Standard Time"},
    {60, 100, "Central European Standard Time"},
    {60, 105, "Romance Standard Time"},
    {60, 113, "W. Central Africa Standard Time"},
    {120, 115, "E. Europe Standard Time"},
    {120, 120, "Egypt Standard Time"},
    {120, 125, "FLE Standard Time"},
    {120, 130, "GTB Standard Time"},
    {120, 135, "Israel Standard Time"},
    {120, 140, "South Africa Standard Time"},
    {180, 150, "Arab Standard Time"},
    {180, 155, "E. Africa Standard Time"},
    {180, 158, "Arabic Standard Time"},
    {210, 160, "Iran Standard Time"},
    {240, 145, "Russian Standard Time"},
    {240, 165, "Arabian Standard Time"},
    {240, 170, "Caucasus Standard Time"},
    {270, 175, "Afghanistan Standard Time"},
    {300, 185, "West Asia Standard Time"},
    {330, 190, "India Standard Time"},
    {330, 200, "Sri Lanka Standard Time"},
    {345, 193, "Nepal Standard Time"},
    {360, 180, "Ekaterinburg Standard Time"},
    {360, 195, "Central Asia Standard Time"},
    {390, 203, "Myanmar Standard Time"},
    {420, 201, "N. Central Asia Standard Time"},
    {420, 205, "SE Asia Standard Time"},
    {480, 210, "China Standard Time"},
    {480, 207, "North Asia Standard Time"},
    {480, 215, "Singapore Standard Time"},
    {480, 220, "Taipei Standard Time"},
    {480, 225, "W. Australia Standard Time"},
    {540, 235, "Tokyo Standard Time"},
    {540, 230, "Korea Standard Time"},
    {540, 227, "North Asia East Standard Time"},
    {570, 245, "AUS Central Standard Time"},
    {570, 250, "Cen. Australia Standard Time"},
    {600, 255, "AUS Eastern Standard Time"},
    {600, 260, "E. Australia Standard Time"},
    {600, 265, "Tasmania Standard Time"},
    {600, 240, "Yakutsk Standard Time"},
    {600, 275, "West Pacific Standard Time"},
    {660, 280, "Central Pacific Standard Time"},
    {660, 270, "Vladivostok Standard Time"},
    {720, 290, "New Zealand Standard Time"},
    {720, 285, "Fiji Standard Time"},
    {780, 1, "Samoa Standard Time"},
    {780, 300, "Tonga Standard Time"},
};

}  // namespace

int TimeUtil_GetWindowsTimeZoneIndex(std::string* name) {
    const time_t now = time(nullptr);
    struct tm local = {};
    localtime_r(&now, &local);
    const long minutes = local.tm_gmtoff / 60 - (local.tm_isdst > 0 ? 60 : 0);
    const auto* zone = std::find_if(std::begin(kWindowsZones), std::end(kWindowsZones),
                                    [&](const auto& row) { return row.minutesFromUtc == minutes; });
    if (zone == std::end(kWindowsZones)) {
        name->clear();
        return -1;
    }
    *name = zone->name;
    return zone->index;
}
