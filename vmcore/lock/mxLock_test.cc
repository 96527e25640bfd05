/*
 * Runs shared locks, events and semaphores against a static buffer in place of the monitor's
 * shared area, with a processor count that a test can set. The fixture prepares the buffer and
 * sets the layer up, and its teardown closes the semaphores of locks that a test leaves behind;
 * the layer's own test does both steps by hand. Results are read from the public records and,
 * where the state is private to mxLock.cc, from the buffer at fixed offsets. Several tests have no
 * timeout: a lost wake-up shows as a hang.
 */
#include "vmcore/lock/mxLock.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/misc/host/eventfd.h"
#include "vmcore/sharedArea.h"

namespace {

// The area shared with the monitor: "mxState" alone.
constexpr size_t kAreaSize = 100'120;
// Offsets of spinCount and slotsInUse within MXState, which is local to mxLock.cc; they must
// follow its layout.
constexpr size_t kSpinCountAt = 8;
constexpr size_t kBitmapAt = 99'344;
alignas(64) unsigned char area[kAreaSize];
int processors = 4;

}  // namespace

void* SharedArea_GetPerVM(const char* name, size_t size) {
    EXPECT_STREQ(name, "mxState");
    EXPECT_EQ(size, kAreaSize);
    return area;
}

int Hostinfo_NumProcessors() { return processors; }

namespace {

class MX : public testing::Test {
  protected:
    MX() {
        // Must come before MX_Setup, which clears neither the slot bitmap nor the panic mark: bits
        // left by an earlier test would count as slots in use.
        memset(area, 0, sizeof area);
        MX_Setup();
    }
    ~MX() { MX_Teardown(); }
};

// A state of 2 means one holder and one counted waiter. The waiter may not be asleep yet, but the
// unlock's unit stays in the semaphore for it.
void WaitForState(const MXLock& lock, int state) {
    while (lock.state != state) {
        std::this_thread::yield();
    }
}

TEST_F(MX, LockIsHandedToAWaiter) {
    MXLock lock;
    MX_InitLock(&lock, 1205);
    EXPECT_EQ(lock.rank, 1205u);
    MX_Lock(&lock);
    EXPECT_EQ(lock.state, 1);
    int afterTheWait = 0;
    std::thread waiter([&] {
        MX_Lock(&lock);
        // Unlocking takes the state from 2 to 1, not to 0, so the waiter wakes as the owner and no
        // third thread can slip in.
        afterTheWait = lock.state;
        MX_Unlock(&lock);
    });
    WaitForState(lock, 2);
    MX_Unlock(&lock);
    waiter.join();
    EXPECT_EQ(afterTheWait, 1);
    EXPECT_EQ(lock.state, 0);
}

// On one processor waiters sleep at once, else they look at the lock for a while first.
TEST_F(MX, LockExcludesOthers) {
    const struct {
        int processors;
        uint32_t spinCount;
    } cases[] = {{1, 0}, {2, 3000}, {-1, 3000}};
    for (const auto& [count, spinCount] : cases) {
        processors = count;
        // The spin count is computed only at set-up, so each processor count needs another one. No
        // lock exists here, as each round destroys its own.
        MX_Setup();
        uint32_t spins;
        memcpy(&spins, area + kSpinCountAt, sizeof spins);
        EXPECT_EQ(spins, spinCount) << count;

        constexpr int kThreads = 6;
        constexpr int kRounds = 3000;
        MXLock lock;
        MX_InitLock(&lock, 0);
        int sum = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < kThreads; i++) {
            threads.emplace_back([&] {
                for (int round = 0; round < kRounds; round++) {
                    MX_Lock(&lock);
                    // A plain int on purpose: if two threads were ever inside together, increments
                    // could be lost and the sum fall short of 18,000.
                    sum++;
                    MX_Unlock(&lock);
                }
            });
        }
        for (std::thread& thread : threads) {
            thread.join();
        }
        EXPECT_EQ(sum, kThreads * kRounds);
        EXPECT_EQ(lock.state, 0);
        MX_DestroyLock(&lock);
    }
}

TEST_F(MX, RecursiveLockIsTheOneBehindItsBoundLock) {
    MXRecLock shared;
    // Initializes the record, because its address isn't among the bound locks; MX_Setup emptied
    // that set, so a stack address used by an earlier test counts as new.
    std::unique_ptr<MXUserRecLock> lock(MX_CreateBoundRecLock(&shared, 1103));
    EXPECT_EQ(MXUser_GetRecLockVmmLock(lock.get()), &shared);
    MXUser_AcquireRecLock(lock.get());
    EXPECT_TRUE(MX_TryLockRec(&shared));
    EXPECT_EQ(shared.recursionCount, 2);
    EXPECT_EQ(shared.lock.state, 1);
    std::thread([&] {
        EXPECT_FALSE(MX_TryLockRec(&shared));
        EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(lock.get()));
    }).join();
    MX_UnlockRec(&shared);
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock.get()));
    MXUser_ReleaseRecLock(lock.get());
    EXPECT_EQ(shared.lock.state, 0);
    std::thread([&] {
        EXPECT_TRUE(MX_TryLockRec(&shared));
        MX_UnlockRec(&shared);
    }).join();
}

TEST_F(MX, PoolGivesSlotsBackAndEnds) {
    MXLock first, second, third;
    MX_InitLock(&first, 0);
    MX_InitLock(&second, 0);
    EXPECT_EQ(first.semaSlot, 0u);
    EXPECT_EQ(second.semaSlot, 1u);
    MX_DestroyLock(&first);
    MX_InitLock(&third, 0);
    EXPECT_EQ(third.semaSlot, 0u);
    MX_DestroyLock(&second);
    MX_DestroyLock(&third);

    memset(area + kBitmapAt, 0xFF, kAreaSize - kBitmapAt);
    // The last bitmap word becomes 0x7FFFFFFF. Its 31 low ones leave bit 31 free, which is slot
    // 193 * 32 + 31 = 6207.
    area[kAreaSize - 1] = 0x7F;  // all in use but the last
    MX_InitLock(&first, 0);
    EXPECT_EQ(first.semaSlot, 6207u);
    EXPECT_DEATH(MX_InitLock(&second, 0), "6208");
    MX_DestroyLock(&first);
    // Teardown closes a semaphore for every set bit, and these bits were set by hand with no
    // semaphore behind them.
    memset(area + kBitmapAt, 0, kAreaSize - kBitmapAt);
}

// A device that leaves the machine and comes back finds its lock as it was.
TEST_F(MX, ARecordStaysTheLockThatItIs) {
    MXRecLock shared;
    std::unique_ptr<MXUserRecLock> before(MX_CreateBoundRecLock(&shared, 611));
    RecLockScope scope(before.get());
    // Binding again while the lock is held must leave owner and count alone, or the thread would
    // no longer appear as holder.
    const std::unique_ptr<MXUserRecLock> after(MX_CreateBoundRecLock(&shared, 611));
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(after.get()));
    MXLock other;
    MX_InitLock(&other, 0);
    // Slot 0 belongs to the shared record; getting 1 shows that the second binding claimed no
    // slot.
    EXPECT_EQ(other.semaSlot, 1u);
    scope.Release();
    before.reset();

    // Also drops the record from the bound locks, so the next binding initializes it afresh, with
    // the new rank.
    MX_DestroyLock(&shared.lock);
    const std::unique_ptr<MXUserRecLock> anew(MX_CreateBoundRecLock(&shared, 612));
    EXPECT_EQ(shared.lock.rank, 612u);
}

TEST_F(MX, EventTakesSignalsAsOne) {
    MXEvent event;
    MX_InitEvent(&event, 0);
    EXPECT_FALSE(MX_TryWaitEvent(&event));
    EXPECT_FALSE(MX_TimedWaitEvent(&event, 0));
    MX_SignalEvent(&event);
    // Finds the event signalled already and adds no unit, so only one of the next two waits
    // succeeds.
    MX_SignalEvent(&event);
    EXPECT_TRUE(MX_TryWaitEvent(&event));
    EXPECT_FALSE(MX_TryWaitEvent(&event));
    MX_SignalEvent(&event);
    EXPECT_TRUE(MX_TimedWaitEvent(&event, 1'000'000));
    MX_SignalEvent(&event);
    MX_WaitEvent(&event);
    EXPECT_FALSE(MX_TryWaitEvent(&event));
    MX_DestroyEvent(&event);
}

TEST_F(MX, EventWaitsItsWholeTimeDespiteAWakeUpWithoutASignal) {
    MXEvent event;
    MX_InitEvent(&event, 0);
    // Makes the descriptor readable while the count stays 0. The wait wakes, drains it, finds no
    // unit and must sleep again for the rest of its 30 ms.
    ASSERT_EQ(Eventfd_Write(MX_GetEventFd(&event), 1), 0);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(MX_TimedWaitEvent(&event, 30'000));
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(30));
    MX_DestroyEvent(&event);
}

TEST_F(MX, EventLosesNoSignal) {
    constexpr int kThreads = 4;
    constexpr int kRounds = 2000;
    MXEvent event;
    MX_InitEvent(&event, 0);
    std::atomic<int> work = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; i++) {
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; round++) {
                // Relaxed is enough: the exchanges on the event's flag order this work before the
                // wait that takes the signal, even a merged one.
                work.fetch_add(1, std::memory_order_relaxed);
                MX_SignalEvent(&event);
            }
        });
    }
    for (int done = 0; done < kThreads * kRounds;) {
        MX_WaitEvent(&event);
        // May add 0, when an earlier round has already taken the work that this signal announced.
        done += work.exchange(0, std::memory_order_relaxed);
    }
    // The last work may be counted before its MX_SignalEvent returns, so the threads must end
    // before the event is destroyed.
    for (std::thread& thread : threads) {
        thread.join();
    }
    MX_DestroyEvent(&event);
}

// Several threads sleep on one descriptor, and every unit wakes one of them.
TEST_F(MX, SemaphoreLosesNoUnit) {
    constexpr int kThreads = 4;
    constexpr int kUnitsEach = 2000;
    MXSemaphore semaphore;
    MX_InitSemaphore(&semaphore, 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; i++) {
        threads.emplace_back([&] {
            for (int unit = 0; unit < kUnitsEach; unit++) {
                MX_DownSemaphore(&semaphore);
            }
        });
    }
    for (int unit = 0; unit < kThreads * kUnitsEach; unit++) {
        // Wakes a sleeper only when the count was 0; otherwise a thread that takes one unit and
        // leaves others passes the wake on.
        MX_UpSemaphore(&semaphore);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(semaphore.sema.count, 0);
    MX_DestroySemaphore(&semaphore);
}

// Without the fixture, since the first calls need a layer that isn't set up.
TEST(MXLayer, ExistsFromSetupToTeardown) {
    EXPECT_FALSE(MX_InPanic());
    MX_SetInPanic();  // nowhere to keep it
    memset(area, 0, sizeof area);
    MX_Setup();
    EXPECT_FALSE(MX_InPanic());
    MX_SetInPanic();
    EXPECT_TRUE(MX_InPanic());
    EXPECT_TRUE(MXUser_IsInPanic());

    MXLock lock;
    MX_InitLock(&lock, 0);
    int semaphoreFd;
    // The pool starts at offset 16 and the lock took slot 0, so a descriptor of its semaphore lies
    // here.
    memcpy(&semaphoreFd, area + 16, sizeof semaphoreFd);
    EXPECT_NE(fcntl(semaphoreFd, F_GETFD), -1);
    MX_Teardown();
    EXPECT_EQ(fcntl(semaphoreFd, F_GETFD), -1);
    // The mark is still set in the buffer, but without a state the answer is false.
    EXPECT_FALSE(MX_InPanic());
}

}  // namespace
