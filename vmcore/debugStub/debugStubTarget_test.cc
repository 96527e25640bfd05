// Breakpoints that are written into guest memory ("debugStub.hideBreakpoints" is off), and what the
// guest does to that memory meanwhile.
#include <gtest/gtest.h>

#include <functional>

#include "vmcore/debugStub/debugStubInt.h"
#include "vmcore/testing/guestMemoryTest.h"

namespace {

constexpr uint8_t kINT3 = 0xCC;
constexpr uint8_t kCode = 0x55;
constexpr uint8_t kOther = 0x77;
constexpr uint64_t kPlace = 0x5000;

class WrittenBreakpoints : public guestMemoryTest::GuestMemory {
  protected:
    void SetUp() override {
        GuestMemory::SetUp();
        target_.Init(GdbSession::Width::Code32, false);
    }
    void TearDown() override {
        target_.RemoveAllBreakpoints();
        GuestMemory::TearDown();
    }
    static void LoadOtherCode() { Poke(kPlace, kOther); }
    bool Add() { return target_.AddBreakpoint(1, GdbBreakpoint::Execute, kPlace, 1); }
    bool Remove() { return target_.RemoveBreakpoint(GdbBreakpoint::Execute, kPlace, 1); }
    uint8_t Shown(int thread = 1) {
        uint8_t byte = 0;
        EXPECT_EQ(target_.ReadMemory(thread, kPlace, {&byte, 1}), 1);
        return byte;
    }

    DebugStubTarget target_;
};

TEST_F(WrittenBreakpoints, LeaveAloneWhatTheGuestHasPutThere) {
    const auto save = [] {
        DebugStubTakeOutINT3s();
        DebugStubPutBackINT3s();
    };
    const struct {
        const char* name;
        std::function<void()> happens;
        uint8_t there;     // afterwards
        uint8_t leftover;  // when the breakpoint has gone
    } rows[] = {
        {"nothing", [] {}, kINT3, kCode},
        {"a snapshot", save, kINT3, kCode},
        {"other code", LoadOtherCode, kOther, kOther},
        {"other code, then snapshots",
         [&] {
             LoadOtherCode();
             save();
             save();
         },
         kOther, kOther},
        {"a disk's data that comes while the machine stops for a snapshot",
         [] {
             DebugStubTakeOutINT3s();
             LoadOtherCode();
             DebugStubPutBackINT3s();
         },
         kOther, kOther},
        {"a reset",
         [] {
             DebugStubTakeOutINT3s();
             DebugStubLoseINT3s();
             DebugStubPutBackINT3s();
         },
         kCode, kCode},
        {"a restart for a reset",
         [] {
             DebugStubKeepBreakpoints();
             LoadOtherCode();
             DebugStubRestoreBreakpoints();
         },
         kOther, kOther},
        {"gdb writes there",
         [&] {
             EXPECT_EQ(target_.WriteMemory(1, kPlace, {&kOther, 1}), 1);
             save();
         },
         kINT3, kOther},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        Poke(kPlace, kCode);
        ASSERT_TRUE(Add());
        EXPECT_EQ(Peek<uint8_t>(kPlace), kINT3);
        row.happens();
        EXPECT_EQ(Peek<uint8_t>(kPlace), row.there);
        EXPECT_EQ(Shown(), row.leftover);
        EXPECT_TRUE(Remove());
        EXPECT_EQ(Peek<uint8_t>(kPlace), row.leftover);
        EXPECT_FALSE(Remove());
    }
}

TEST_F(WrittenBreakpoints, ComeBackWhenGdbSetsThemAnew) {
    ASSERT_TRUE(Add());
    LoadOtherCode();
    ASSERT_TRUE(Add());
    EXPECT_EQ(Peek<uint8_t>(kPlace), kINT3);
    EXPECT_TRUE(Remove());
    EXPECT_EQ(Peek<uint8_t>(kPlace), kOther);
}

// Each processor runs a process of its own, which has other memory at the same address.
TEST_F(WrittenBreakpoints, AreInOneProcess) {
    constexpr uint64_t kOthersPlace = 0x6000;
    constexpr uint64_t kTables[] = {0x10000, 0x20000};
    constexpr uint32_t kPresent = 1;
    for (int vcpu = 0; vcpu < 2; vcpu++) {
        Poke<uint32_t>(kTables[vcpu], (kTables[vcpu] + 0x1000) | kPresent);
        Poke<uint32_t>(kTables[vcpu] + 0x1000 + kPlace / 0x1000 * 4,
                       (vcpu == 0 ? kPlace : kOthersPlace) | kPresent);
        vcpuContextPtrs[vcpu]->cr0 = 0x80000001;
        vcpuContextPtrs[vcpu]->cr3 = kTables[vcpu];
    }
    Poke(kPlace, kCode);
    Poke(kOthersPlace, kINT3);  // its own
    ASSERT_TRUE(Add());
    EXPECT_EQ(Shown(1), kCode);
    EXPECT_EQ(Shown(2), kINT3);
    EXPECT_EQ(target_.WriteMemory(2, kPlace, {&kOther, 1}), 1);
    EXPECT_EQ(Peek<uint8_t>(kOthersPlace), kOther);
    EXPECT_TRUE(Remove());
    EXPECT_EQ(Peek<uint8_t>(kPlace), kCode);
}

}  // namespace
