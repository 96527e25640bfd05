// Throttling over time, with a clock that only the test moves.
#include <gmock/gmock.h>

#include "lib/log/log.h"
#include "lib/log/testing/logTest.h"
#include "lib/misc/host/hostinfo.h"

using testing::ElementsAre;

namespace {

uint64_t nowSeconds = 1'000'000;

class LogThrottleTest : public LogTest {
  protected:
    // Lines of about 100 bytes, named after their second.
    static void WriteFor(int seconds, int linesPerSecond) {
        for (int i = 0; i < seconds; i++) {
            for (int line = 0; line < linesPerSecond; line++) {
                Log("%ld.%d %90s\n", nowSeconds - 1'000'000, line, "");
            }
            nowSeconds++;
        }
    }
    // The lines without what fills them.
    std::vector<std::string> Words() const {
        std::vector<std::string> lines = Lines();
        for (std::string& line : lines) {
            line.resize(line.find_last_not_of(' ') + 1);
        }
        return lines;
    }
};

TEST_F(LogThrottleTest, HoldsLinesBackWhileTheRateIsHigh) {
    ASSERT_NE(StartFile({{"log.throttleThreshold", "1000"}}), nullptr);
    WriteFor(20, 20);  // 2,000 bytes a second: twice the limit
    std::vector<std::string> lines = Words();
    EXPECT_EQ(lines.back(), "A100: <<< file Throttled >>>");
    const size_t whenThrottled = lines.size();
    EXPECT_LT(whenThrottled, 200U);

    WriteFor(50, 0);
    EXPECT_EQ(Words().size(), whenThrottled);

    // More than a minute after it began, the rate is low: all is there, in order.
    WriteFor(1, 1);
    lines = Words();
    EXPECT_EQ(lines.size(), 20U * 20 + 1 + 1);
    EXPECT_EQ(lines.back(), "I125: 70.0");
    EXPECT_EQ(lines[lines.size() - 2], "I125: 19.19");
    EXPECT_EQ(lines[whenThrottled], "I125: 6.0");
}

TEST_F(LogThrottleTest, GuestLinesHaveALimitOfTheirOwn) {
    ASSERT_NE(StartFile({{"log.throttleBytesPerSec", "0"}}), nullptr);
    GuestLog_ReadConfig(LogTest_Dictionary({{"qev.guestlog.throttleThreshold", "100"},
                                            {"qev.guestlog.noLogAfterThreshold", "TRUE"}})
                            .get());
    GuestLog_Log("Guest: two\nlines");
    Log("host\n");
    GuestLog_Level(LOG_LEVEL_WARNING, "%100s\n", "too much");
    GuestLog_Log("more\n");
    Log("host\n");
    GuestLog_ReadConfig(LogTest_Dictionary({}).get());
    GuestLog_Log("%s\n", std::string(40'000, 'x').c_str());
    EXPECT_THAT(Lines(), ElementsAre("I125: Guest: two", "I125+ lines", "I125: host",
                                     "W115: <<< zrvTools Log Throttled >>>", "I125: host",
                                     "I125: *ZRVTOOLS LONG LINE TRUNCATION*"));
}

TEST_F(LogThrottleTest, AGuestCannotFillTheLogBetweenTwoMeasurements) {
    ASSERT_NE(StartFile(), nullptr);
    GuestLog_ReadConfig(LogTest_Dictionary({}).get());
    for (int i = 0; i < 100'000; i++) {
        GuestLog_Log("%99s\n", "");
    }
    Log("host\n");
    const std::vector<std::string> lines = Words();
    EXPECT_LT(lines.size(), 1'010U);
    EXPECT_EQ(lines[lines.size() - 2], "I125: <<< zrvTools Log Throttled >>>");
    EXPECT_EQ(lines.back(), "I125: host");
}

}  // namespace

uint64_t Hostinfo_MonotonicTimeNS() { return nowSeconds * 1'000'000'000; }
