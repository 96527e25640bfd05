// For tests of devices that have a half in the monitor: the machine of fakeGuest.h, whose accesses
// take the monitor's own way to either half. No processor runs. Included by one source of a test
// program, in the place of fakeGuest.h.
//
//     class Timer : public halvesGuest::Guest {};
//
//     TEST_F(Timer, Counts) {
//         ASSERT_TRUE(PowerOnModule("ExtCfgDevice"));
//         StartHalves();  // only for halves with a start handler
//         Write(0xFED00010, 4, 1);
//         PassTime(1000);
#pragma once

#include <functional>
#include <utility>

#include "monitor/devices/access.h"
#include "monitor/devices/halves.h"
#include "vmcore/testing/fakeGuest.h"
#include "vmcore/time/timeTracker.h"

namespace halvesGuest {

inline constexpr uint64_t kApparentHz = 1'000'000'000;
inline UserCallBlock callBlock;
inline int runningVCPU = 0;  // the virtual CPU that the guest's accesses come from
// What other virtual CPUs do before the process has served a call.
inline std::function<void()> duringCalls = [] {};

class Guest : public fakeGuest::Guest {
  protected:
    void SetUp() override {
        fakeGuest::Guest::SetUp();
        ttpriv = SharedArea_GetPerVM<TimeTrackerShared>("ttpriv");
        ttApparentHz = SharedArea_GetPerVM<uint64_t>("ttApparentHz");
        *ttApparentHz = kApparentHz;
        ASSERT_TRUE(PowerOnModule("Channel"));
        MonitorHalves_Bind();
    }
    void TearDown() override {
        fakeGuest::Guest::TearDown();
        ttpriv = nullptr;
        ttApparentHz = nullptr;
    }

    // What the monitor does before guest code first runs. Every half that is linked starts.
    static void StartHalves() {
        OnVCPU([] { MonitorHalves_Start(nullptr); });
    }

    void Out(uint16_t port, uint32_t size, uint32_t value) { Port(port, size, true, value); }
    uint32_t In(uint16_t port, uint32_t size) { return Port(port, size, false, 0); }

    // Registers at their guest-physical address; sizes up to 8.
    void Write(uint64_t address, uint32_t size, uint64_t value) {
        Register(address, size, true, value);
    }
    uint64_t Read(uint64_t address, uint32_t size) { return Register(address, size, false, 0); }

    // Hands the halves the channel messages that have been posted. Accesses do so, too.
    static void DeliverMessages() {
        for (;;) {
            std::unique_lock lock(guestMemoryTest::messagesLock);
            auto& messages = guestMemoryTest::messages;
            const auto next = std::ranges::find_if(messages, [](const MonitorActionMsg& msg) {
                return msg.Kind() == MONITOR_MSG_CHANNEL ||
                       msg.Kind() == MONITOR_MSG_CHANNEL_FLAGGED;
            });
            if (next == messages.end()) {
                return;
            }
            const auto msg = next->As<ChannelMsg>();
            messages.erase(next);
            lock.unlock();
            OnVCPU([&] { MonitorHalves_ServeChannel(nullptr, msg); });
        }
    }

    // Advances the guest's time in one step, and lets timers expire.
    static void PassTime(uint64_t ns) {
        DeliverMessages();
        ttpriv->apparentTime += ns;
        OnVCPU([] { MonitorTimer::ExpireDue(nullptr); });
    }

  private:
    static void OnVCPU(const std::function<void()>& function) {
        QEV_SetCurrentVCPU(runningVCPU);
        function();
        QEV_SetCurrentVCPU(-1);
    }
    static uint64_t Narrow(uint64_t value, uint32_t size) {
        return size == 8 ? value : value & ((uint64_t{1} << 8 * size) - 1);
    }

    uint32_t Port(uint16_t port, uint32_t size, bool isWrite, uint32_t value) {
        DeliverMessages();
        IOSpaceLookups lookups;
        OnVCPU([&] {
            value = MonitorHalves_AccessPort(nullptr, &lookups, port, size, isWrite,
                                             static_cast<uint32_t>(Narrow(value, size)));
        });
        DeliverMessages();
        return static_cast<uint32_t>(Narrow(value, size));
    }

    uint64_t Register(uint64_t address, uint32_t size, bool isWrite, uint64_t value) {
        DeliverMessages();
        const uint64_t bpn =
            PhysMem_GPPNToBPN(address >> kPageShift, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
        MonitorMMIOAccess access = {
            .region = static_cast<uint32_t>(bpn >> 32),
            .offset = (bpn & UINT32_MAX) << kPageShift | address % kPageSize,
            .size = size,
            .isWrite = isWrite,
            .value = Narrow(value, size)};
        OnVCPU([&] { MonitorHalves_AccessRegion(nullptr, &access); });
        DeliverMessages();
        return Narrow(access.value, size);
    }
};

}  // namespace halvesGuest

// Halves never look into their virtual CPU, which is null here.
UserCallBlock* Monitor_GetCallBlock(MonitorVCPU*) { return &halvesGuest::callBlock; }
void Monitor_Call(MonitorVCPU*, int number) {
    halvesGuest::duringCalls();
    MonitorLoop_DispatchUserCall(&halvesGuest::callBlock, number);
}
