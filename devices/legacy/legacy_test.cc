// The clock, the timers, the DMA controllers and the super I/O chip, through their ports and
// registers.
#include <sys/time.h>

#include "devices/chipset/extCfg.h"
#include "devices/chipset/testing/platformGuest.h"
#include "devices/legacy/dma.h"
#include "devices/legacy/hpet.h"
#include "devices/legacy/hpetShared.h"
#include "devices/legacy/sio.h"
#include "devices/legacy/sioZorad.h"
#include "lib/adapterTable/adapterTable.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/nvram/nvman.h"
#include "qev/zorad/testing/moduleFields.h"
#include "vmcore/time/vmTime.h"
#include "zorad/modules/Serial.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr uint64_t kMs = 1'000'000;
constexpr uint64_t kSecond = 1000 * kMs;
constexpr int64_t kStart = 1'709'219'400;  // Thursday, 29 February 2024, 15:10:00 UTC
// The host's time since kStart. It moves only when a test moves it.
uint64_t hostNs;
bool pitIsMasked;
std::string floppyPlace;

}  // namespace

// Replaces the C library's function throughout the test program. With hostNs at 1.5 s it gives
// kStart + 1 and 500000 µs.
int gettimeofday(timeval* now, void*) noexcept {
    *now = {kStart + static_cast<time_t>(hostNs / kSecond),
            static_cast<long>(hostNs % kSecond / 1000)};
    return 0;
}
int64_t VmTime_AdvanceVirtualRealClock(VmTimeVirtualRealClock* clock) { return clock->total; }
void TimeTracker_InitClient(TimeTrackerClient*, const char*, int64_t, uint64_t) {}
void MonitorPIT_SetHPETLegacy(const MonitorVCPU*, bool on) { pitIsMasked = on; }
void Floppy_EnablePorts(uint16_t base, uint32_t irq, uint32_t dma) {
    floppyPlace = (std::stringstream() << std::hex << base << " " << irq << " " << dma).str();
}
void Floppy_DisablePorts() { floppyPlace.clear(); }

extern "C" const AdapterFunctions adapterClass_ich7m;

namespace {

// ---- CMOS --------------------------------------------------------------------------------------

class CMOS : public platformGuest::Guest {
  protected:
    void SetUp() override {
        hostNs = 0;
        Guest::SetUp();
        Start();
    }
    void Start() {
        ASSERT_TRUE(PowerOnModule("CMOS"));
        StartHalves();
    }
    // The ports must be free before the module can register them again. hostNs isn't set back, so
    // time goes on across the cycle.
    void PowerCycle() {
        Device_Remove(Device_Lookup("CMOS"));
        IOSpace_UnregisterPorts(0x70, 4, kIOSpacePlatform);
        Start();
    }

    uint32_t Get(uint8_t reg) {
        Out(0x70, 1, reg | 0x80);
        return In(0x71, 1);
    }
    // One write of two bytes reaches both ports: the index goes to 0x70 and the value to 0x71.
    // Set(2, 0x30) writes 0x3002.
    void Set(uint8_t reg, uint8_t value) { Out(0x70, 2, value << 8 | reg); }
    std::string Date() {
        char text[32];
        // The registers are in BCD, so %02x shows their decimal digits. The arguments may be
        // evaluated in any order, which is harmless as time stands still.
        snprintf(text, sizeof text, "%02x%02x-%02x-%02x %02x:%02x:%02x", Get(0x32), Get(9), Get(8),
                 Get(7), Get(4), Get(2), Get(0));
        return text;
    }
    static void Pass(uint64_t ns) {
        hostNs += ns;
        PassTime(ns);
    }
};

// Each step builds on the ones before. In register 11, 0x02 selects 24 hours and 0x80 halts the
// clock. In 12-hour form 0x80 marks the afternoon: 15 reads as 0x83, noon as 0x92 and midnight as
// 0x12. The year 2025 has no 29 February, so a running clock goes to 1 March at once.
TEST_F(CMOS, GuestSetsTheClock) {
    const struct {
        std::vector<std::pair<uint8_t, uint8_t>> writes;
        const char* date;
    } kSteps[] = {
        {{}, "2024-02-29 15:10:00"},
        {{{2, 0x30}}, "2024-02-29 15:30:00"},
        {{{11, 0x00}}, "2024-02-29 83:30:00"},
        {{{4, 0x92}, {11, 0x02}}, "2024-02-29 12:30:00"},
        {{{11, 0x00}}, "2024-02-29 92:30:00"},
        {{{4, 0x12}}, "2024-02-29 12:30:00"},
        {{{11, 0x02}}, "2024-02-29 00:30:00"},
        {{{9, 0x25}}, "2025-03-01 00:30:00"},
        // A halted clock takes dates that only the later writes make valid.
        {{{11, 0x82}, {8, 0x02}, {7, 0x31}}, "2025-02-31 00:30:00"},
        {{{8, 0x12}, {9, 0x99}, {0x32, 0x19}, {11, 0x02}}, "1999-12-31 00:30:00"},
    };
    for (const auto& step : kSteps) {
        for (const auto& [reg, value] : step.writes) {
            Set(reg, value);
        }
        EXPECT_EQ(Date(), step.date);
    }
    // 31 December 1999 was a Friday, day 6 when Sunday is 1. The register must count on to 7 with
    // the date.
    Set(6, 6);
    Pass(24 * 3600 * kSecond);
    EXPECT_EQ(Date(), "2000-01-01 00:30:00");
    EXPECT_EQ(Get(6), 7u);
}

TEST_F(CMOS, OutlastsPowerCycles) {
    EXPECT_THAT((std::array{Get(10), Get(11), Get(13)}), ElementsAre(0x26, 0x02, 0x80));
    Set(0x40, 0xAB);
    // The index of the second bank is written as 0x85 here and as 5 later; both must name the same
    // byte.
    Out(0x72, 1, 0x85);
    Out(0x73, 1, 0xCD);
    Set(2, 0x30);
    Set(0, 0x10);
    EXPECT_THAT(RunTimers(), ElementsAre(0));  // one write of the offset
    PowerCycle();
    Pass(5 * kSecond);
    EXPECT_EQ(Date(), "2024-02-29 15:30:15");
    EXPECT_EQ(Get(0x40), 0xABu);
    Out(0x72, 1, 5);
    EXPECT_EQ(In(0x73, 2), 0xCDu);

    // A halted clock keeps its date through the 100 seconds and the power cycle, and goes on from
    // there once the bit is cleared.
    Set(11, 0x82);
    Pass(100 * kSecond);
    PowerCycle();
    EXPECT_EQ(Date(), "2024-02-29 15:30:15");
    Set(11, 0x02);
    Pass(kSecond);
    EXPECT_EQ(Date(), "2024-02-29 15:30:16");
    EXPECT_THAT(TakePosted(), ElementsAre());

    Configure("rtc.startTime = 0\n");
    // Four bytes, the low one first. Contents of this version must be dropped with a message, so
    // 0x40 loses its 0xAB.
    const uint8_t version3[] = {3, 0, 0, 0};
    ASSERT_TRUE(Nvman_WriteEntry("CMOS440v", version3));
    PowerCycle();
    EXPECT_EQ(Date(), "1970-01-01 00:00:00");
    EXPECT_NE(Get(0x40), 0xABu);
    EXPECT_THAT(TakePosted(), ElementsAre("msg.cmos.incompatibleVersion"));
}

// The cases follow one another from 15:10:00. Values from 0xC0 up match anything: the third case
// starts at 15:10:30, waits for minute 5 and ends at 16:05:00, 54 minutes and 30 seconds later.
// The fourth uses 12-hour form, where 0x12 is midnight. Register 13 is the day of the month, and 0
// means any day.
TEST_F(CMOS, AlarmWaitsForItsTime) {
    const struct {
        uint8_t b, day, hour, minute, second;
        int64_t seconds;
    } kCases[] = {
        {0x22, 0, 0xFF, 0xFF, 0xFF, 1},
        {0x22, 0, 0xFF, 0xFF, 0x30, 29},
        {0x22, 0, 0xFF, 0x05, 0xC0, 54 * 60 + 30},
        {0x20, 0, 0x12, 0x00, 0x00, 7 * 3600 + 55 * 60},  // midnight, in the next month
        {0x22, 0x03, 0x00, 0x00, 0x00, 2 * 24 * 3600},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        Set(13, c.day);
        Set(5, c.hour);
        Set(3, c.minute);
        Set(1, c.second);
        Set(11, c.b);
        const uint64_t due = hostNs + static_cast<uint64_t>(c.seconds) * kSecond;
        // Time moves by just the delay of the one pending timer. The alarm may need several of
        // them, but an early or late one leaves hostNs different from `due`.
        while (LineCount(8) == 0 && hostNs < due) {
            ASSERT_EQ(machineTest::timers.size(), 1u);
            Pass(static_cast<uint64_t>(machineTest::timers[0].delayUs) * 1000);
            RunTimers();
            DeliverMessages();
        }
        EXPECT_EQ(hostNs, due);
        EXPECT_EQ(Get(12) & 0xA0, 0xA0u);
        EXPECT_EQ(LineCount(8), 0u);
    }
}

// Linux takes it there when the HPET has the clock's line.
TEST_F(CMOS, AlarmIsAnEventOfThePowerManagement) {
    constexpr uint16_t kEvents = 0x1000, kEnables = 0x1002, kControl = 0x1004;
    Out(0xCF8, 4, 0x80003B40);
    Out(0xCFC, 4, kEvents);
    Out(0xCF8, 4, 0x80003B80);
    Out(0xCFC, 4, 1);
    Out(kControl, 2, 1);
    Out(kEnables, 2, 0x400);
    Set(5, 0xFF);
    Set(3, 0xFF);
    Set(1, 0xFF);
    Set(11, 0x22);
    EXPECT_EQ(LineCount(9), 0u);
    Pass(kSecond);
    RunTimers();
    DeliverMessages();
    EXPECT_EQ(LineCount(9), 1u);
    EXPECT_EQ(In(kEvents, 2), 0x400u);
    EXPECT_EQ(Get(12) & 0xA0, 0xA0u);
    Out(kEvents, 2, 0x400);
    EXPECT_EQ(LineCount(9), 0u);
}

TEST_F(CMOS, InterruptsPeriodicallyAndAtUpdates) {
    Set(10, 0x2F);  // twice a second
    Pass(700 * kMs);
    EXPECT_EQ(LineCount(8), 0u);
    EXPECT_EQ(Get(12), 0x40u);
    Set(11, 0x12);
    // At 999 ms the update is under way, as bit 0x80 of register 10 shows. Its interrupt comes
    // when it is done, at 1000 ms.
    Pass(299 * kMs);
    EXPECT_EQ(Get(10), 0xAFu);
    EXPECT_EQ(LineCount(8), 0u);
    Pass(1 * kMs);
    EXPECT_EQ(LineCount(8), 1u);
    EXPECT_EQ(Get(10), 0x2Fu);
    EXPECT_EQ(Get(12), 0xD0u);

    // A guest that is late gets all its interrupts.
    Set(10, 0x2C);  // 16 times a second
    Set(11, 0x42);
    // With 62.5 ms between ticks, 510 ms hold 8 of them.
    Pass(510 * kMs);
    int interrupts = 0;
    for (; LineCount(8) != 0; Pass(0)) {
        // The first read takes an interrupt and clears the flags, so the second must give 0; &&
        // fixes their order. Pass(0) then lets the next overdue tick through without moving time.
        interrupts += Get(12) == 0xC0 && Get(12) == 0;
    }
    EXPECT_EQ(interrupts, 8);
}

TEST_F(CMOS, SurvivesACheckpoint) {
    Set(11, 0x42);
    Pass(kMs);
    Set(11, 0xC2);
    Set(7, 0x31);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("CMOS"), CHECKPOINT_DONE);
    Set(11, 0x02);
    Set(9, 0x30);
    ASSERT_EQ(checkpoint.Restore("CMOS"), CHECKPOINT_DONE);
    EXPECT_EQ(LineCount(8), 1u);
    EXPECT_EQ(Date(), "2024-02-31 15:10:00");

    // Without the 64-bit offset the 32-bit one counts, in seconds: 15:10:00 less 3600 is 14:10:00.
    // Without the halt date, 31 February is gone too.
    checkpoint.Erase("cmosHaltDate");
    checkpoint.Erase("CMOSDiff64");
    checkpoint.Set("CMOSDiff", int32_t{-3600});
    ASSERT_EQ(checkpoint.Restore("CMOS"), CHECKPOINT_DONE);
    EXPECT_EQ(Date(), "2024-02-29 14:10:00");
}

// ---- HPET --------------------------------------------------------------------------------------

class HPET : public platformGuest::Guest {
  protected:
    static constexpr uint64_t kConfig = kHPETAddress + 0x10;
    static constexpr uint64_t kStatus = kHPETAddress + 0x20;
    static constexpr uint64_t kCounter = kHPETAddress + 0xF0;
    // Rounded down from 14318.18, so a match set in whole milliseconds falls just before the end
    // of its millisecond and not into the next one.
    static constexpr uint64_t kTicksPerMs = 14318;
    static uint64_t Timer(int n) { return kHPETAddress + 0x100 + 0x20 * n; }

    void SetUp() override {
        Guest::SetUp();
        Device* ich;
        ASSERT_TRUE(adapterClass_ich7m.create("ich7m", 0, &ich));
        // Creating ich7m has already made hpet0, so this only fetches its pointer.
        ASSERT_TRUE(HPET_Create("hpet0", &device_));
        TakeOverMap();
        StartHalves();
    }
    static uint32_t TakeEdges() {
        return SharedArea_GetInterVCPU<MonitorActionShared>(0, "monitorActionShared")
            ->lineEdges.exchange(0);
    }

    Device* device_;
};

TEST_F(HPET, IsFoundThroughTheFirmwareAndTheICH7M) {
    EXPECT_EQ(Read(kHPETAddress, 8), 0x0429B17F8086AF01u);
    EXPECT_EQ(Read(kHPETAddress + 4, 4), 0x0429B17Fu);
    EXPECT_EQ(Read(Timer(15), 8), 0x00F0000000000030u);
    EXPECT_EQ(Read(kExtCfg + 0x320, 4), 0x8086AF01u);
    EXPECT_EQ(Read(kExtCfg + 0x328, 4), kHPETAddress);
    Out(0xCF8, 4, 0x8000F800);
    EXPECT_EQ(In(0xCFC, 4), UINT32_MAX);
    Out(0xCF8, 4, 0x8000F8F0);
    EXPECT_EQ(In(0xCFC, 4), kExtCfg + 0x4001);
    // 0x4000 for the root complex and 0x3404 within it. 0x7400 is in the same window but has no
    // register, so it reads as 0 and is logged.
    EXPECT_EQ(Read(kExtCfg + 0x7404, 4), 0x80u);
    EXPECT_EQ(Read(kExtCfg + 0x7400, 4), 0u);
    EXPECT_THAT(TakeLog(), HasSubstr("unknown Root Complex offset 3400 -> 4 zero bytes."));
}

TEST_F(HPET, TicksInThePlaceOfThePIT) {
    PassTime(kSecond);
    EXPECT_EQ(Read(kCounter, 8), 0u);
    Write(kCounter, 8, 0xFFFFF000);  // the comparator's 32 bits are about to wrap
    // 0x14C is 32 bits, set value, periodic and enabled. Set value makes the next write the first
    // match, and the one after it gives the period. 2 ms are 28636 ticks, so the first match wraps
    // from 0xFFFFF000 to 0x5FDC.
    Write(Timer(0), 4, 0x14C);
    Write(Timer(0) + 8, 4, 0xFFFFF000 + 2 * kTicksPerMs);
    Write(Timer(0) + 8, 4, 4 * kTicksPerMs);
    Write(kConfig, 4, 3);
    EXPECT_TRUE(pitIsMasked);
    std::vector<int> ticks;
    for (int ms = 1; ms <= 12; ms++) {
        PassTime(kMs);
        if (TakeEdges() == 1 << 2) {
            ticks.push_back(ms);
        }
    }
    EXPECT_THAT(ticks, ElementsAre(2, 6, 10));
    // Completes one second of running. The second after the halt must add nothing.
    PassTime(988 * kMs);
    Write(kConfig, 4, 0);
    PassTime(kSecond);
    EXPECT_NEAR(Read(kCounter, 8) - 0xFFFFF000, kHPETHz, 1);
    EXPECT_FALSE(pitIsMasked);
}

TEST_F(HPET, HoldsALevelUntilItIsClearedAlsoOverACheckpoint) {
    Write(kConfig, 4, 1);
    Write(Timer(2), 4, 21 << 9 | 0x6);
    Write(Timer(2), 4, 5 << 9 | 0x6);  // not a line of its
    // 40 days are more than kHPETLongestWait, so the timer must wake on the way without firing.
    // Day 39 shows that it hasn't fired, day 41 that it has.
    Write(Timer(2) + 8, 8, 40 * 24 * 3600 * kHPETHz);
    PassTime(39 * 24 * 3600 * kSecond);
    EXPECT_EQ(Read(kStatus, 4), 0u);
    PassTime(2 * 24 * 3600 * kSecond);
    EXPECT_EQ(LineCount(21), 1u);

    TestCheckpoint own, old;
    ASSERT_EQ(own.Save("hpet0"), CHECKPOINT_DONE);
    ASSERT_EQ(old.Save("ich7m.hpet"), CHECKPOINT_DONE);
    // Tells the two groups apart: if the second restore loaded this one, the status would read 0
    // instead of 4.
    old.Set("genIntSts", uint64_t{0});
    device_->ops->reset(device_);
    EXPECT_EQ(LineCount(21), 0u);
    ASSERT_EQ(own.Restore("hpet0"), CHECKPOINT_DONE);
    ASSERT_EQ(old.Restore("ich7m.hpet"), CHECKPOINT_DONE);
    EXPECT_EQ(Read(kStatus, 4), 4u);
    EXPECT_EQ(LineCount(21), 1u);
    Write(kStatus, 4, 4);
    PassTime(kSecond);
    EXPECT_EQ(LineCount(21), 0u);
}

// ---- DMA ---------------------------------------------------------------------------------------

class ISADMA : public halvesGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        ASSERT_TRUE(PowerOnModule("DMA"));
        dma_ = theCurrentVM->dma;
    }
    void OutWord(uint16_t port, uint16_t value) {
        Out(port, 1, value);
        Out(port, 1, value >> 8);
    }
    uint32_t InWord(uint16_t port) {
        // A separate statement, as the operands of | may be evaluated in any order and the low
        // byte comes first.
        const uint32_t low = In(port, 1);
        return In(port, 1) << 8 | low;
    }
    DMA* dma_;
};

TEST_F(ISADMA, LeadsADeviceThroughItsBuffer) {
    int calls = 0;
    DMA_RegisterRequest(
        dma_, 2, [](unsigned, void* count) { ++*static_cast<int*>(count); }, &calls);
    OutWord(0x04, 0xFF00);
    Out(0x81, 1, 0x05);
    OutWord(0x05, 0x1FF);
    Out(0x0B, 1, 0x46);
    EXPECT_EQ(DMA_GetTransfer(dma_, 2).type, DMA_INVALID);
    Out(0x0A, 1, 2);
    // Opens all the channels. Channel 2 is open already, so its callback isn't called again.
    Out(0x0E, 1, 0);
    EXPECT_EQ(calls, 1);
    // 0x5FF00 + 0x180 would be 0x60080, but the page register doesn't take the carry, so the
    // address wraps to 0x50080. 0x200 - 0x180 leaves 0x80 bytes.
    DMA_Advance(dma_, 2, 0x180);

    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("DMA"), CHECKPOINT_DONE);
    Out(0x0D, 1, 0);
    OutWord(0x04, 0);
    EXPECT_TRUE(TestCheckpoint::SaveNeeded("DMA"));
    ASSERT_EQ(checkpoint.Restore("DMA"), CHECKPOINT_DONE);
    EXPECT_THAT(DMA_GetTransfer(dma_, 2),
                testing::FieldsAre(DMA_TO_MEMORY, 0x50080, 0x80, 0x5FF00, 0x200));

    // Goes past the 0x80 bytes left: the count stops at 0xFFFF, and the status reports channel 2
    // as done until it is read.
    DMA_Advance(dma_, 2, 0x1000);
    EXPECT_EQ(InWord(0x05), 0xFFFFu);
    EXPECT_EQ(In(0x08, 1), 0x04u);
    EXPECT_EQ(In(0x08, 1), 0x00u);
    EXPECT_EQ(DMA_GetTransfer(dma_, 2).bytes, 0u);
    EXPECT_EQ(In(0x0A, 2), 0xFFFFu);
    EXPECT_THAT(TakeLog(), HasSubstr("DMA port a: bad 2 byte access"));
}

TEST_F(ISADMA, StreamsWordsRoundItsBuffer) {
    // Channel 6 counts in words: 0x1000 is byte 0x2000, and page 3 loses its lowest bit and gives
    // 0x20000. A count of 999 means 1000 words, or 2000 bytes.
    OutWord(0xC8, 0x1000);
    Out(0x89, 1, 0x03);
    OutWord(0xCA, 999);
    Out(0xD6, 1, 0x5A);
    Out(0xD4, 1, 2);
    // Mode 0x5A includes auto-initialization (0x10), so after a full round the channel is back at
    // its start with the whole count.
    DMA_Advance(dma_, 6, 2000);
    EXPECT_THAT(DMA_GetTransfer(dma_, 6),
                testing::FieldsAre(DMA_FROM_MEMORY, 0x22000, 2000, 0x22000, 2000));
    VmTimeVirtualRealClock clock = {.total = 5'000'000};
    DMA_SetTimedRate(dma_, 6, 8000, &clock);
    DMA_StartTimed(dma_, 6, 200);
    // 0.3 s at 8000 bytes a second are 2400 bytes. With the 200 from the start and less one round
    // of 2000, that is 600 bytes, or 300 words.
    clock.total += 300'000;
    EXPECT_EQ(InWord(0xC8), 0x1000u + 300);
    EXPECT_EQ(InWord(0xCA), 999u - 300);
}

// ---- Super I/O ---------------------------------------------------------------------------------

class SIO : public platformGuest::Guest {
  protected:
    void Start(const std::string& settings) {
        Configure("virtualHW.version = 16\n" + settings);
        ASSERT_TRUE(PowerOnModule("SIOChip"));
        chip_ = Device_Lookup("SIO");
        chip_->ops->postPowerOn(chip_);
    }
    void Set(uint8_t index, uint8_t value, uint16_t port = 0x2E) {
        Out(port, 1, index);
        Out(port + 1, 1, value);
    }
    uint32_t Get(uint8_t index, uint16_t port = 0x2E) {
        Out(port, 1, index);
        return In(port + 1, 1);
    }
    // The line on which a UART there interrupts: -1 without a UART, 0 without a line.
    int Probe(uint16_t base) {
        if (In(base + 5, 1) != 0x60) {
            return -1;
        }
        // OUT2 lets the interrupt out to the line, and the empty transmitter raises it as soon as
        // it is enabled. The search goes down from 23 and ends at 0 if no line is up.
        Out(base + 4, 1, 0x08);
        Out(base + 1, 1, 0x02);
        int line = 23;
        while (line > 0 && LineCount(static_cast<uint32_t>(line)) == 0) {
            line--;
        }
        Out(base + 1, 1, 0x00);
        return line;
    }
    Device* chip_;
};

TEST_F(SIO, PlacesItsDevicesAsProgrammed) {
    Device_Register(new Device("Floppy", &Device_DefaultOps));
    Start("serial0.present = TRUE\n");
    const struct {
        uint8_t index, value;
        uint16_t base;
        int line;
        const char* floppy;
    } kSteps[] = {
        {0x03, 0x00, 0x3F8, -1, ""},         {0x00, 0x02, 0x3F8, 4, ""},
        {0x01, 0x4C, 0x238, 3, ""},          {0x00, 0xFF, 0x3F8, -1, "370 6 2"},
        {0x44, 0x43, 0x238, 3, "370 6 2"},   {0x45, 0x13, 0x238, 3, "370 6 2"},
        {0x1B, 0x08, 0x1108, 0, ""},         {0x1C, 0x0E, 0x1108, 0, ""},
        {0x1C, 0x05, 0x1108, 5, ""},         {0x09, 0x01, 0x1108, 0, ""},
        {0x48, 0xFC, 0x1108, 0, "3f0 ff 2"}, {0x41, 0x57, 0x1108, 0, "3f0 7 ff"},
        {0x02, 0x40, 0x1108, 0, "3f0 7 ff"}, {0x00, 0x00, 0x1108, 0, "3f0 7 ff"},
    };
    for (const auto& step : kSteps) {
        SCOPED_TRACE(&step - kSteps);
        Set(step.index, step.value);
        EXPECT_EQ(Probe(step.base), step.line);
        EXPECT_EQ(floppyPlace, step.floppy);
    }
    EXPECT_EQ(Get(0x00), 0x3Au);
    EXPECT_EQ(Get(0x28), 0xB0u);
    EXPECT_EQ(In(0x2F, 2), 0xFFB0u);
    EXPECT_EQ(Get(0x52), 0xFFu);
    EXPECT_THAT(TakeLog(), HasSubstr("SIO: Invalid IRQ 14 requested for COM1."));
    chip_->ops->reset(chip_);
    EXPECT_EQ(Probe(0x1108), -1);
    EXPECT_EQ(floppyPlace, "");
}

TEST_F(SIO, MovesItsOwnPortsUntilLocked) {
    Start("sio.optionalDevs = FALSE\n");
    Set(0x00, 0x0F);
    EXPECT_EQ(Get(0x00), 0x07u);
    Set(0x4B, 0x03);
    // The low byte makes the move to 0x370: the chip still took this write at 0x2E after the high
    // byte had changed.
    Set(0x4A, 0x70);
    EXPECT_EQ(Get(0x08), 0xFFu);
    SIO_LockIoBase();
    // Comes after the lock and must do nothing, so the restored chip answers at 0x370.
    Set(0x4A, 0x80, 0x370);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SIO"), CHECKPOINT_DONE);
    chip_->ops->reset(chip_);
    EXPECT_EQ(Get(0x08), 0xB0u);
    ASSERT_EQ(checkpoint.Restore("SIO"), CHECKPOINT_DONE);
    chip_->ops->postPowerOn(chip_);
    EXPECT_EQ(Get(0x08, 0x370), 0xB0u);
    EXPECT_EQ(Probe(0x2F8), 3);

    // Machines from before the chip keep their ports where the configuration has them.
    Configure("serial1.present = TRUE\nserial1.irq = 14\n");
    checkpoint.Erase("disabled");
    ASSERT_EQ(checkpoint.Restore("SIO"), CHECKPOINT_DONE);
    chip_->ops->reset(chip_);
    EXPECT_EQ(Get(0x08), 0x00u);
    EXPECT_EQ(Probe(0x3F8), -1);
    EXPECT_EQ(Probe(0x2F8), 14);
}

TEST_F(SIO, FurtherPortsMoveThroughTheWindows) {
    constexpr uint64_t kPnP = kExtCfg + 0x2A0;
    constexpr uint64_t kSlots = kExtCfg + 0x480;
    Start(
        "serial1.present = TRUE\nserial2.present = TRUE\nserial31.present = TRUE\n"
        "parallel2.present = TRUE\n");
    Set(0x00, 0x04);
    EXPECT_EQ(Read(kSlots, 8), 0x02F8038F'0000FF80u);
    Write(kSlots + 4, 1, 0);
    EXPECT_EQ(Get(0x00), 0u);

    EXPECT_EQ(Probe(0x3E8), 4);
    EXPECT_EQ(Read(kPnP, 8), 0x0000FFFF'00040101u);
    // A UART has eight ports, so the low three bits are dropped and 0x1237 becomes 0x1230.
    Write(kPnP + 8, 4, 0x1237);
    Write(kPnP + 2, 1, 11);
    EXPECT_EQ(Probe(0x1230), 11);
    Write(kPnP + 1, 1, 0);
    EXPECT_EQ(Probe(0x1230), -1);
    EXPECT_EQ(Read(kPnP + 96 + 8, 8), 0x00000001'00000278u);

    Write(kSlots + 31 * 4, 4, 0x2A07'14'02);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SIO"), CHECKPOINT_DONE);
    chip_->ops->reset(chip_);
    EXPECT_EQ(Read(kSlots + 31 * 4, 1), 0x8Du);
    ASSERT_EQ(checkpoint.Restore("SIO"), CHECKPOINT_DONE);
    EXPECT_EQ(Probe(0x2A00), 20);
    checkpoint.Set({"sioParallelMode", 2}, uint8_t{4});
    EXPECT_EQ(checkpoint.Restore("SIO"), CHECKPOINT_FAILED);
}

TEST_F(SIO, ClientsChangeAndConnectPorts) {
    Start("serial0.present = TRUE\nserial0.startConnected = FALSE\n");
    const struct {
        const char* label;
        SerialBackingInfo backing;
        const char* refusal;
    } kCases[] = {
        {"serial1", {SERIAL_BACKING_FILE, "f"}, "msg.zorad.invalidDeviceLabel"},
        {"serial0", {5, "f"}, "msg.zorad.invalidBackingType"},
        {"serial0", {SERIAL_BACKING_FILE}, "msg.zorad.invalidBackingPath"},
        {"serial0", {SERIAL_BACKING_DEVICE, "d", "proxy"}, "msg.zorad.invalidBackingPath"},
        {"serial0", {SERIAL_BACKING_PIPE, "p"}, "msg.serial.noPipeNull"},
        {"serial0", {SERIAL_BACKING_NETWORK, "n"}, "msg.serial.noNetNull"},
        {"serial0",
         {SERIAL_BACKING_NETWORK, "n", {}, SERIAL_PIPE_SERVER, SERIAL_NET_CLIENT},
         "msg.sio.invalidParameter"},
        {"serial0", {SERIAL_BACKING_PIPE, "p", {}, SERIAL_PIPE_CLIENT}, ""},
        {"serial0", {SERIAL_BACKING_DEVICE}, ""},
    };
    for (const auto& c : kCases) {
        MsgList messages;
        // An empty refusal means that the call must succeed and leave no message.
        EXPECT_EQ(SIOZorad_SetSerialBackingInfo(c.label, c.backing, &messages), *c.refusal == 0);
        EXPECT_EQ(messages.messages.empty() ? "" : messages.messages.front().id, c.refusal);
    }
    const auto port = [] { return ModuleFields(_zoradvtable_Serial).perDevice.at(0); };
    const SerialFields::SerialInfo fields = port();
    EXPECT_TRUE(fields.autoDetect);
    // The last case gave a device without a path, which turns detection on; the path and the end
    // point are still those of the pipe accepted before it.
    EXPECT_EQ(fields.backingPathName, "p");
    EXPECT_EQ(fields.pipeEndPoint, SerialFields::SERIAL_PIPE_CLIENT);

    const auto status = [&] { return static_cast<int>(port().connectionStatus); };
    const SerialBackingInfo sink = {SERIAL_BACKING_FILE, "/dev/null"};
    EXPECT_FALSE(SIOZorad_ConnectionControl(SIOPortKind::Serial, "serial0", kSIOConnect, nullptr));
    EXPECT_EQ(status(), SIO_NOT_CONNECTABLE);
    RunTimers();
    EXPECT_TRUE(SIOZorad_SetSerialBackingInfo("serial0", sink, nullptr));
    EXPECT_TRUE(SIOZorad_ConnectionControl(SIOPortKind::Serial, "serial0", kSIOConnect, nullptr));
    EXPECT_EQ(status(), SIO_CONNECTED);
    // The same backing was accepted above; a connected port refuses it.
    EXPECT_FALSE(SIOZorad_SetSerialBackingInfo("serial0", sink, nullptr));
    EXPECT_TRUE(SIOZorad_SetStartConnected(SIOPortKind::Serial, "serial0", true, nullptr));
    // "onnect" matches a large or small c. The FALSE from the start must leave the configuration,
    // and TRUE isn't written in its place.
    EXPECT_THAT(SavedConfig(), testing::AllOf(HasSubstr("/dev/null"), Not(HasSubstr("onnect"))));
}

}  // namespace
