#include "lib/misc/timeUtil.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <ctime>

// The moment at which these tests run.
static time_t fakeNow;
time_t time(time_t* out) noexcept {
    if (out != nullptr) {
        *out = fakeNow;
    }
    return fakeNow;
}

namespace {

constexpr time_t kSummer = 1'719'835'200;  // 2024-07-01 12:00 UTC
constexpr time_t kWinter = 1'704'110'400;  // 2024-01-01 12:00 UTC

void SetZone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
}

constexpr char kBerlin[] = "CET-1CEST,M3.5.0,M10.5.0/3";

TEST(TimeUtil, ReadsDates) {
    const struct {
        const char* text;
        uint32_t year, month, day;  // 0: refused
    } cases[] = {
        {"20240229", 2024, 2, 29},   {"20000229", 2000, 2, 29},
        {"2024-02-29", 2024, 2, 29}, {"2024/12/31", 2024, 12, 31},
        {"20230229", 0, 0, 0},       {"19000229", 0, 0, 0},
        {"2024-2-29", 0, 0, 0},      {"20241301", 0, 0, 0},
        {"20240001", 0, 0, 0},       {"20240100", 0, 0, 0},
        {"20240431", 0, 0, 0},       {"00000101", 0, 0, 0},
        {"2024 101", 0, 0, 0},       {"", 0, 0, 0},
        {"+2024-0101", 0, 0, 0},
    };
    for (const auto& c : cases) {
        TimeUtil_Date date = {0, 0, 0, 11, 12, 13};
        EXPECT_EQ(TimeUtil_StringToDate(&date, c.text), c.year != 0) << c.text;
        EXPECT_EQ(date.year, c.year) << c.text;
        EXPECT_EQ(date.month, c.month) << c.text;
        EXPECT_EQ(date.day, c.day) << c.text;
        EXPECT_EQ(date.hour, 11u);
    }
}

TEST(TimeUtil, ConvertsDates) {
    SetZone(kBerlin);
    fakeNow = kSummer;
    const TimeUtil_Date local = TimeUtil_GetCurrentDate(TimeUtilZone::Local);
    const TimeUtil_Date utc = TimeUtil_GetCurrentDate(TimeUtilZone::UTC);
    EXPECT_EQ(local.hour, 14u);
    EXPECT_EQ(utc.hour, 12u);
    EXPECT_EQ(utc.year, 2024u);
    EXPECT_EQ(utc.month, 7u);
    EXPECT_EQ(utc.day, 1u);
    EXPECT_EQ(TimeUtil_DateToTime(local), kSummer);
    EXPECT_EQ(TimeUtil_DateToUTCTime(utc), kSummer);
    EXPECT_EQ(TimeUtil_DateToUTCTime({1969, 12, 31, 23, 59, 59}), -1);
    SetZone("UTC0");
    EXPECT_EQ(TimeUtil_FormatCTime(0), "Thu Jan  1 00:00:00 1970");
}

TEST(TimeUtil, ConvertsNtTimes) {
    constexpr uint64_t kEpoch = 116'444'736'000'000'000;
    int64_t seconds = 7, nanoseconds = 7;
    EXPECT_EQ(TimeUtil_UnixTimeToNtTime(0, 0), kEpoch);
    EXPECT_EQ(TimeUtil_UnixTimeToNtTime(1, 299), kEpoch + 10'000'002);
    EXPECT_EQ(TimeUtil_NtTimeToUnixTime(&seconds, &nanoseconds, kEpoch + 10'000'002), 0);
    EXPECT_EQ(seconds, 1);
    EXPECT_EQ(nanoseconds, 200);
    for (const uint64_t before : {uint64_t{0}, kEpoch - 1}) {
        seconds = nanoseconds = 7;
        EXPECT_EQ(TimeUtil_NtTimeToUnixTime(&seconds, &nanoseconds, before), -1);
        EXPECT_EQ(seconds, 0);
        EXPECT_EQ(nanoseconds, 0);
    }
}

TEST(TimeUtil, NamesWindowsTimeZones) {
    const struct {
        const char* zone;
        time_t now;
        int index;
        const char* name;
    } cases[] = {
        {kBerlin, kSummer, 110, "W. Europe Standard Time"},
        {kBerlin, kWinter, 110, "W. Europe Standard Time"},
        {"UTC0", kWinter, 85, "GMT Standard Time"},
        {"NST3:30NDT,M3.2.0,M11.1.0", kSummer, 60, "Newfoundland Standard Time"},
        {"XXX-13", kWinter, 1, "Samoa Standard Time"},
        {"XXX-0:20", kWinter, -1, ""},
    };
    for (const auto& c : cases) {
        SetZone(c.zone);
        fakeNow = c.now;
        std::string name = "old";
        EXPECT_EQ(TimeUtil_GetWindowsTimeZoneIndex(&name), c.index) << c.zone;
        EXPECT_EQ(name, c.name);
    }
}

}  // namespace
