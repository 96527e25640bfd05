// For tests of code that reads and writes guest memory: a machine of 4 MB with the real memory map,
// and the test in the monitor's place. Included by one source of a test program.
#pragma once

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/thread/vthread.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"

namespace guestMemoryTest {

inline constexpr uint64_t kMemoryPages = 1024;
inline constexpr int kVCPUs = 2;

inline std::atomic<bool> vcpusRun;
inline std::vector<MonitorActionMsg> messages;  // posted to virtual CPUs, by any thread
inline std::mutex messagesLock;
inline void Post(const MonitorActionMsg& msg) {
    std::lock_guard guard(messagesLock);
    messages.push_back(msg);
}

class GuestMemory : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        Configure(settings_);
        PowerOn();
    }
    void TearDown() override {
        if (physMemLock != nullptr) {
            PowerOffMemory();
        }
        Machine::TearDown();
        memschedInfo = nullptr;
        fakeSharedArea::PowerOff();
    }

    void PowerOn() {
        StartMachine();
        ASSERT_TRUE(PowerOnModule("PhysMem"));
        ASSERT_TRUE(PowerOnModule("MainMem"));
        messages.clear();
    }
    // What comes before "PhysMem".
    void StartMachine() {
        vcpusRun = false;
        qevThreadID = VThread_CurID();
        fakeSharedArea::PowerOn(kVCPUs);
        memschedInfo = kSharedMemSchedInfo.Get();
        theCurrentVM->numVCPUs = kVCPUs;
        MX_Setup();
        theCurrentVM->vmLock = MX_CreateBoundRecLock(&vmLock_, 1000);
        ASSERT_TRUE(PowerOnModule("Mem"));
        // Unless the test says otherwise: no files, and no timers beside those of its devices.
        for (const char* setting : {"mainMem.backing=swap", "mainMem.freeSpaceCheck=FALSE"}) {
            ConfigDB_SetFromString(ConfigLayer::User, setting, ConfigReplace::Yes);
        }
        ASSERT_TRUE(PowerOnModule("MainMemEarly"));
        ASSERT_TRUE(PowerOnModule("BusMem"));
    }
    void PowerOffMemory() {
        vcpusRun = false;
        if (Device* const memory = Device_Lookup("memory")) {
            Device_Remove(memory);
        }
        PowerOffModule("PhysMem");
        StopMachine();
    }
    void StopMachine() {
        PowerOffModule("BusMem");
        DevicesPowerOffAll();  // some have locks of the layer below
        MXUser_ReleaseRecLock(theCurrentVM->vmLock);
        MXUser_DestroyRecLock(std::exchange(theCurrentVM->vmLock, nullptr));
        MX_Teardown();
    }

    // Memory and devices' registers, as the processors reach them.
    static std::vector<uint8_t> Peek(uint64_t address, size_t length) {
        std::vector<uint8_t> bytes(length);
        PhysMem_Read(address, bytes.data(), length, 0, PHYSMEM_REQUESTER_CPU);
        return bytes;
    }
    template <typename Value>
    static Value Peek(uint64_t address) {
        Value value;
        PhysMem_Read(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
        return value;
    }
    static void Poke(uint64_t address, const std::vector<uint8_t>& bytes) {
        PhysMem_Write(address, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
    template <typename Value>
    static void Poke(uint64_t address, const Value& value) {
        PhysMem_Write(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
    }

    // The monitor's request, whose record stays until the next.
    PhysMemRequest& Request(PhysMemRequestType type, const PhysMemRequest& arguments = {}) {
        auto* request = block_.As<PhysMemRequest>();
        *request = arguments;
        request->type = type;
        UserCall_GetEntry(USERCALL_PHYS_MEM)->handler(&block_);
        return *request;
    }
    // What the monitor does after MONITOR_MSG_MEMORY_MAP.
    void TakeOverMap() {
        Request(PHYSMEM_REQUEST_ACQUIRE_LOCKS);
        Request(PHYSMEM_REQUEST_REBUILD);
        Request(PHYSMEM_REQUEST_RELEASE_LOCKS);
    }

    std::string settings_ = "memsize = 4\n";  // the configuration that SetUp begins with
    UserCallBlock block_ = {};

  private:
    MXRecLock vmLock_ = {};
};

}  // namespace guestMemoryTest

bool MonitorLoop_VCPUsRunning() { return guestMemoryTest::vcpusRun; }
void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) { guestMemoryTest::Post(msg); }
void MonitorAction_PostMsgToAll(const MonitorActionMsg& msg) { guestMemoryTest::Post(msg); }
