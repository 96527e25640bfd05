/*
 * Runs the telemetry module through simulated power-ons and power-offs and checks the file it
 * leaves in a temporary home directory. The fixture redirects HOME, and two flags decide whether
 * the user has agreed and whether the test's writer fails. Timers fire only when a test calls
 * them, so weeks of hourly updates pass at once. The tests cover the file's contents and its
 * replacement, the intervals, and the registration of writers.
 */
#include "qev/main/telemetryQEV.h"

#include <stdlib.h>
#include <sys/stat.h>

#include <filesystem>

#include "lib/config/preference.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

namespace {

bool agreed = true;
bool writerFails = false;

// Supplies one item with every value set and one with none, which must not appear in the file. The
// flag is looked at after the data was written, so a failing run has already added text that must
// be thrown away.
bool Write() {
    // Taking a lock ranked just above kVMLockRank checks that writers are called in a state where
    // the machine's locks may be taken.
    static MXUserExclLock* machineLock = MXUser_CreateExclLock("machine", kVMLockRank + 1);
    const ExclLockScope lock(machineLock);
    const TelemetryData data = {.name = "a&b",
                                .count = 2,
                                .items = {{.name = "all",
                                           .val = "\"v\"",
                                           .tot = 1,
                                           .max = 2,
                                           .min = 3,
                                           .cur = 4,
                                           .avg = 0.5,
                                           .med = 1.5,
                                           .std = 2.5,
                                           .cnt = 5},
                                          {.name = "nothing", .val = ""}}};
    return TelemetryQEV_WriteData(data) && !writerFails;
}

}  // namespace

// Stands in for the preference library's function and ignores which preference is asked for. It
// needs external linkage, hence its place outside the unnamed namespaces.
bool Preference_GetBool(bool, const char*) { return agreed; }

namespace {

class TelemetryTest : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        agreed = true;
        writerFails = false;
        // The module expands "~/.zorvan", so this has to be set before the power-on.
        setenv("HOME", home_.Path().c_str(), 1);
    }
    // The file's name contains the host's UUID, so this takes whatever entry comes first and
    // relies on there being one at most. The directory itself must exist, or the iterator throws.
    std::string FindFile() const {
        for (const auto& entry : std::filesystem::directory_iterator(home_.Path(".zorvan"))) {
            return entry.path();
        }
        return "";
    }
    // Gives an empty string when there is no file yet.
    std::string Read() const {
        std::ostringstream text;
        text << std::ifstream(FindFile()).rdbuf();
        return text.str();
    }
    static size_t Count(const std::string& text, const std::string& part) {
        size_t count = 0;
        for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) {
            count++;
        }
        return count;
    }
    // The writer has to be registered anew in each cycle, since power-off drops them all.
    static void PowerCycle() {
        ASSERT_TRUE(PowerOnModule("TelemetryQEVOn"));
        TelemetryQEV_RegisterCallback(Write);
        PowerOffModule("TelemetryQEVOff");
    }

    const TestDirectory home_;
};

TEST_F(TelemetryTest, WritesARecordForEachRun) {
    Configure(
        "guestOS = \"dos\"\nmemsize = 512\nuuid.location = "
        "\"56 4d 00 11 22 33 44 55-66 77 88 99 aa bb cc dd\"\n");
    PowerCycle();
    const std::string first = Read();
    EXPECT_THAT(first, MatchesRegex("<VMM prod=\"[^\"]+\" bld=\"[0-9]+\" hostos=\"[^\"]+\"\n"
                                    "     ncpu=\"[0-9]+\" memsize=\"[0-9]+\" mhz=\"[0-9]+\" "
                                    "mid=\"[^\"]+\">\n <CINST (.|\n)* </CINST>\n</VMM>\n"));
    // The machine is a bare VM object, hence 0 CPUs. The hardware version isn't configured, so its
    // default of 1 appears.
    EXPECT_THAT(first, HasSubstr("  <CONFIG>\n"
                                 "   <DINFO name=\"vmid\" "
                                 "val=\"564d0011-2233-4455-6677-8899aabbccdd\"/>\n"
                                 "   <DINFO name=\"osid\" tot=\"20481\"/>\n"
                                 "   <DINFO name=\"nvcpus\" tot=\"0\"/>\n"
                                 "   <DINFO name=\"memsize\" tot=\"512\"/>\n"
                                 "   <DINFO name=\"hwversion\" tot=\"1\"/>\n"
                                 "   <DINFO name=\"event\" val=\"Power\"/>\n"
                                 "  </CONFIG>\n"
                                 "  <DATA name=\"CPUID\" cnt=\"1\">\n"
                                 "   <DINFO name=\"00000000-0\" val=\"0x"));
    EXPECT_THAT(first,
                HasSubstr("  <DATA name=\"a&amp;b\" cnt=\"2\">\n"
                          "   <DINFO name=\"all\" val=\"&quot;v&quot;\" tot=\"1\" max=\"2\" "
                          "min=\"3\" cur=\"4\" avg=\"0.500000\" med=\"1.500000\" std=\"2.500000\" "
                          "cnt=\"5\"/>\n"
                          "  </DATA>\n </CINST>\n</VMM>\n"));
    struct stat status = {};
    stat(FindFile().c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    PowerCycle();
    const std::string second = Read();
    // The closing line has 7 characters with its newline. Everything before it must survive the
    // second run unchanged.
    EXPECT_TRUE(second.starts_with(first.substr(0, first.size() - 7)));
    EXPECT_EQ(Count(second, "<CINST "), 2u);
    // One in the opening tag and one in the closing line: the second run adds no header.
    EXPECT_EQ(Count(second, "VMM"), 2u);

    // A failed update changes nothing.
    writerFails = true;
    PowerCycle();
    EXPECT_EQ(Read(), second);
    EXPECT_THAT(TakeLog(), HasSubstr("Aborting telemetry update.\n"));

    // Too large, or cut: starts afresh.
    writerFails = false;
    // One byte below the present size, so the file is just too large to be extended.
    Configure("qev.telemetry.fileSizeInBytes = " + std::to_string(second.size() - 1) + "\n");
    PowerCycle();
    EXPECT_EQ(Count(Read(), "<CINST "), 1u);
    // The cut takes off the closing line, so the remains can't be extended and a new header is
    // written.
    std::filesystem::resize_file(FindFile(), 100);
    PowerCycle();
    EXPECT_EQ(Count(Read(), "<CINST "), 1u);
    EXPECT_EQ(Count(Read(), "<VMM "), 1u);
}

TEST_F(TelemetryTest, WritesAtIntervals) {
    const struct {
        const char* settings;
        int hours;
    } cases[] = {{"", 24}, {"qev.telemetry.interval = 200\n", 168}};
    for (const auto& row : cases) {
        Configure(row.settings);
        ASSERT_TRUE(PowerOnModule("TelemetryQEVOn"));
        ASSERT_EQ(machineTest::timers.size(), 1u);
        // A copy, because power-off removes the entry from the list.
        const machineTest::Timer timer = machineTest::timers[0];
        EXPECT_EQ(timer.delayUs, 3'600'000'000);
        // Runs through two intervals. The integer division gives the updates expected so far: with
        // 24 hours, 0 at hour 23, 1 at hour 24 and 2 at hour 48.
        for (int hour = 1; hour <= 2 * row.hours; hour++) {
            timer.callback(timer.data);
            EXPECT_EQ(Count(Read(), "val=\"Timer\""), static_cast<size_t>(hour / row.hours));
        }
        PowerOffModule("TelemetryQEVOff");
        EXPECT_THAT(machineTest::timers, IsEmpty());
        // The next case counts updates from 0 again, so it needs an empty directory.
        std::filesystem::remove(FindFile());
    }
    Configure("qev.telemetry.interval = 0\n");
    ASSERT_TRUE(PowerOnModule("TelemetryQEVOn"));
    EXPECT_THAT(machineTest::timers, IsEmpty());
    PowerOffModule("TelemetryQEVOff");
    // Without a timer, the update at power-off is still written.
    EXPECT_EQ(Count(Read(), "val=\"Power\""), 1u);
}

TEST_F(TelemetryTest, Registration) {
    ASSERT_TRUE(PowerOnModule("TelemetryQEVOn"));
    // 15 rounds fill the places that WriteCPUID leaves, so the next registration must fail.
    for (int i = 1; i < 16; i++) {  // the first is the module's own
        EXPECT_TRUE(TelemetryQEV_RegisterCallback(Write));
    }
    EXPECT_FALSE(TelemetryQEV_RegisterCallback(Write));
    PowerOffModule("TelemetryQEVOff");

    // Removes the first run's file, so that one found at the end could only come from the run
    // without consent. The directory stays, and FindFile needs it.
    std::filesystem::remove(FindFile());
    agreed = false;
    ASSERT_TRUE(PowerOnModule("TelemetryQEVOn"));
    EXPECT_FALSE(TelemetryQEV_RegisterCallback(Write));
    PowerOffModule("TelemetryQEVOff");
    EXPECT_EQ(FindFile(), "");
}

}  // namespace
