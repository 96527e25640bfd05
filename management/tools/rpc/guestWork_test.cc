// Requests whose files don't answer, while the machine goes on, pauses, is saved and ends.
#include "management/tools/rpc/guestWork.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <future>
#include <memory>
#include <thread>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/misc/host/hostinfo.h"
#include "qev/calls/sharedFolders.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/st.h"

namespace {

STCallback run = nullptr;
thread_local uint64_t payload[kSTMaxPayload / sizeof(uint64_t)];
std::atomic<bool> isPauseRequested = false;
std::atomic<CheckpointMode> mode = CHECKPOINT_MODE_IDLE;
std::atomic<CheckpointOperation> operation = CHECKPOINT_OPERATION_NONE;
std::atomic<uint64_t> nowNs = 1;
std::atomic<int> numLooks = 0;  // of a waiting processor at what the machine wants

constexpr uint64_t kSecondNs = 1'000'000'000;

}  // namespace

uint8_t ST_RegisterCallback(STCallback callback) {
    run = callback;
    return 1;
}
void ST_Post(uint8_t, const void* bytes, size_t length, uint16_t) {
    memcpy(payload, bytes, length);
}
bool MonitorLoop_IsPauseRequested() {
    numLooks++;
    return isPauseRequested;
}
CheckpointMode Checkpoint_GetMode() { return mode; }
CheckpointOperation Checkpoint_GetOperation(const CheckpointState*) { return operation; }
uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }

namespace {

class GuestWork : public testing::Test {
  protected:
    GuestWork() {
        vm_.vmLock = MXUser_CreateRecLock("vm", kVMLockRank);
        vm_.defaultDeviceLock = MXUser_CreateRecLock("device", kVMLockRank + 1);
        vm_.runState = VM_RUNNING;
        theCurrentVM = &vm_;
        isPauseRequested = false;
        mode = CHECKPOINT_MODE_IDLE;
        GuestWork_PowerOn();
    }
    ~GuestWork() override {
        theCurrentVM = nullptr;
        MXUser_DestroyRecLock(vm_.defaultDeviceLock);
        MXUser_DestroyRecLock(vm_.vmLock);
    }

    // As a virtual CPU: its access posts the work, which follows before it goes on.
    static void Access(std::function<void()> work) {
        {
            const RecLockScope vmLock(VM_GetLock());
            const RecLockScope lock(Device_GetDefaultLock());
            GuestWork_Post(std::move(work));
        }
        const RecLockScope vmLock(VM_GetLock());
        run(payload);
    }

    VM vm_;
};

TEST_F(GuestWork, OnlyWhoNeedsTheProcessorEndsARequest) {
    constexpr struct {
        const char* name;
        bool isPaused;
        CheckpointOperation operation;
        VMRunState state;
        uint64_t patienceS;  // 0: endless
    } kCases[] = {
        {"the guest runs", false, CHECKPOINT_OPERATION_NONE, VM_RUNNING, 0},
        {"a disk is slow", true, CHECKPOINT_OPERATION_NONE, VM_RUNNING, 0},
        {"a snapshot", true, CHECKPOINT_OPERATION_SNAPSHOT, VM_RUNNING, 20},
        {"a reset", true, CHECKPOINT_OPERATION_RESET, VM_RUNNING, 3},
        {"power-off", true, CHECKPOINT_OPERATION_NONE, VM_POWER_OFF_REQUESTED, 3},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        isPauseRequested = test.isPaused;
        operation = test.operation;
        mode = operation == CHECKPOINT_OPERATION_NONE ? CHECKPOINT_MODE_IDLE
                                                      : CHECKPOINT_MODE_STUNNING;
        vm_.runState = test.state;
        const auto server = std::make_shared<std::promise<void>>();
        std::future<bool> answer = std::async(std::launch::async, [server] {
            bool isDone = false;
            Access([&] {
                isDone = GuestWork_WithoutLocks(
                    [server, answers = server->get_future().share()] { answers.wait(); });
            });
            return isDone;
        });
        // Answers when the processor has seen what there is now, and goes on waiting or doesn't.
        const auto hasEnded = [&] {
            constexpr int kLooks = 3;  // the first may have begun before, the last isn't over
            for (const int end = numLooks + kLooks; numLooks < end;) {
                if (answer.wait_for(std::chrono::milliseconds(1)) == std::future_status::ready) {
                    return true;
                }
            }
            return false;
        };
        EXPECT_FALSE(hasEnded());
        EXPECT_FALSE(GuestWork_IsLate());
        nowNs += (test.patienceS == 0 ? 1'000 : test.patienceS - 1) * kSecondNs;
        EXPECT_FALSE(hasEnded());
        EXPECT_TRUE(GuestWork_IsLate());
        while (test.patienceS != 0 && !hasEnded()) {
            nowNs += 2 * kSecondNs;
        }
        server->set_value();
        EXPECT_EQ(answer.get(), test.patienceS == 0);
        EXPECT_FALSE(GuestWork_IsLate());
    }
}

TEST_F(GuestWork, EachProcessorGetsItsOwnAnswer) {
    std::vector<std::thread> processors;
    std::atomic<int> sum = 0;
    for (int i = 0; i < 4; ++i) {
        processors.emplace_back([&] {
            for (int k = 0; k < 2'000; ++k) {
                const auto answer = std::make_shared<int>(0);
                Access([&] {
                    EXPECT_TRUE(GuestWork_WithoutLocks([=] { *answer = k; }));
                    EXPECT_EQ(*answer, k);
                    sum++;
                });
            }
        });
    }
    for (std::thread& processor : processors) {
        processor.join();
    }
    EXPECT_EQ(sum, 8'000);
}

}  // namespace
