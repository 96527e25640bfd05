// Semaphores, rank locks, read-write locks and events.
#include "lib/lock/userLock.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/eventfd.h>

#include <atomic>
#include <cerrno>
#include <thread>
#include <vector>

#include "lib/misc/host/eventfd.h"

namespace {

// The Event fixture sets this from its parameter. False makes the Eventfd_Create below fail, so
// that the same tests run on a pipe.
bool haveEventfd = true;
// While this is set, every Warning misuses the lock, so the test that sets it has to clear it
// again.
MXUserRankLock* misusedByTheLog = nullptr;

}  // namespace

// Takes the place of the log's own function and drops the text. MXUserDumpHeader logs through it,
// which lets a test cause a second misuse in the middle of the report of the first.
void Warning(const char*, ...) {
    if (misusedByTheLog != nullptr) {
        MXUser_ReleaseRankLock(misusedByTheLog);
    }
}

// Takes the place of the host wrapper. With ENOSYS it looks like a kernel without event
// descriptors, and callers fall back to a pipe.
int Eventfd_Create(uint32_t initialValue, int flags) {
    if (!haveEventfd) {
        errno = ENOSYS;
        return -1;
    }
    return eventfd(initialValue, flags);
}

namespace {

// ---- Semaphores ------------------------------------------------------------------------------

TEST(Semaphore, CountsItsUnits) {
    std::unique_ptr<MXUserSemaphore> semaphore(MXUser_CreateSemaphore("units", 0));
    // At zero units all three forms have to fail, the last after a real wait of 20 ms. None of the
    // failures may take a unit: three Ups later exactly three Downs succeed, one of each form, and
    // a fourth fails.
    EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore.get()));
    EXPECT_FALSE(MXUser_TimedDownSemaphore(semaphore.get(), 0));
    EXPECT_FALSE(MXUser_TimedDownSemaphore(semaphore.get(), 20));
    for (int i = 0; i < 3; i++) {
        MXUser_UpSemaphore(semaphore.get());
    }
    EXPECT_TRUE(MXUser_TimedDownSemaphore(semaphore.get(), 0));
    EXPECT_TRUE(MXUser_TryDownSemaphore(semaphore.get()));
    MXUser_DownSemaphore(semaphore.get());
    EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore.get()));
}

// What a thread wrote before Up is there for the one that comes out of any kind of Down.
TEST(Semaphore, HandsOverWhatWasWritten) {
    constexpr int kRounds = 2000;
    std::unique_ptr<MXUserSemaphore> there(MXUser_CreateSemaphore("there", 0));
    std::unique_ptr<MXUserSemaphore> back(MXUser_CreateSemaphore("back", 0));
    // A plain int on purpose: only the semaphores order the two threads. Each round adds one on
    // either side, so a missing handover can show as a sum below 4000.
    int ball = 0;
    std::thread other([&] {
        for (int i = 0; i < kRounds; i++) {
            // A timeout only means another try, so a slow machine can't fail the test. This side
            // covers the timed Down, the main thread the untimed one.
            while (!MXUser_TimedDownSemaphore(there.get(), 10'000)) {
            }
            ball++;
            MXUser_UpSemaphore(back.get());
        }
    });
    for (int i = 0; i < kRounds; i++) {
        ball++;
        MXUser_UpSemaphore(there.get());
        MXUser_DownSemaphore(back.get());
    }
    other.join();
    EXPECT_EQ(ball, 2 * kRounds);
}

// ---- Rank locks ------------------------------------------------------------------------------

TEST(RankLock, ExcludesNobody) {
    std::unique_ptr<MXUserRankLock> lock(MXUser_CreateRankLock("rank", 1258));
    // The second scope and the thread take the lock while it is held. If it excluded anybody, the
    // test would hang here or in the join.
    RankLockScope once(lock.get());
    RankLockScope twice(lock.get());
    std::thread([&] { RankLockScope scope(lock.get()); }).join();
}

TEST(RankLock, MisuseEndsTheProcess) {
    MXUserRankLock* lock = MXUser_CreateRankLock("rank", 1258);
    // EXPECT_DEATH runs its statement in a child process. The lock of this process stays as it
    // was, so the steps below can go on with it.
    EXPECT_DEATH(MXUser_ReleaseRankLock(lock),
                 "MXUser_ReleaseRankLock: Non-owner release of an unacquired rank lock");
    MXUser_AcquireRankLock(lock);
    EXPECT_DEATH(std::thread([&] { MXUser_ReleaseRankLock(lock); }).join(),
                 "Non-owner release of an acquired rank lock");
    EXPECT_DEATH(MXUser_DestroyRankLock(lock),
                 "MXUser_DestroyRankLock: Destroy on an acquired rank lock");
    MXUser_ReleaseRankLock(lock);
    MXUser_DestroyRankLock(lock);
}

TEST(Misuse, WithinItsOwnReportStillEndsTheProcess) {
    std::unique_ptr<MXUserRankLock> lock(MXUser_CreateRankLock("rank", 0));
    // The release of the unheld lock dumps it, the dump calls Warning, and Warning releases it
    // once more. By then `dumping` in MXUserDumpAndPanic is true, so the inner error skips the
    // dump and panics. Without that flag the two would call each other until the stack ran out.
    misusedByTheLog = lock.get();
    EXPECT_DEATH(MXUser_ReleaseRankLock(lock.get()), "Non-owner release");
    misusedByTheLog = nullptr;
}

// ---- Read-write locks ------------------------------------------------------------------------

bool Holds(MXUserRWLock* lock, MXUserRWQuery query) {
    return MXUser_IsCurThreadHoldingRWLock(lock, query);
}

TEST(RWLock, KnowsItsHolders) {
    std::unique_ptr<MXUserRWLock> a(MXUser_CreateRWLock("a", 0)), b(MXUser_CreateRWLock("b", 0));
    std::unique_ptr<MXUserRWLock> c(MXUser_CreateRWLock("c", 0));
    ReadLockScope readA(a.get());
    WriteLockScope writeB(b.get());
    ReadLockScope readC(c.get());

    const struct {
        MXUserRWLock* lock;
        bool read, write;
    } cases[] = {{a.get(), true, false}, {b.get(), false, true}, {c.get(), true, false}};
    for (const auto& [lock, read, write] : cases) {
        EXPECT_EQ(Holds(lock, MXUserRWQuery::Read), read);
        EXPECT_EQ(Holds(lock, MXUserRWQuery::Write), write);
        EXPECT_TRUE(Holds(lock, MXUserRWQuery::Either));
    }
    // The first two go while the third stays held, so dropping a lock from the thread's holdings
    // must not disturb the others.
    readA.Release();
    writeB.Release();
    EXPECT_FALSE(Holds(a.get(), MXUserRWQuery::Either));
    EXPECT_FALSE(Holds(b.get(), MXUserRWQuery::Either));
    EXPECT_TRUE(Holds(c.get(), MXUserRWQuery::Read));
    // Holding is a matter of the thread: the main thread still reads `c`, yet this one holds
    // nothing until it takes a share of its own. That it gets one shows that readers don't exclude
    // each other.
    std::thread([&] {
        EXPECT_FALSE(Holds(c.get(), MXUserRWQuery::Either));
        ReadLockScope besideTheFirst(c.get());
        EXPECT_TRUE(Holds(c.get(), MXUserRWQuery::Read));
    }).join();
}

TEST(RWLock, WritersExcludeEverybody) {
    std::unique_ptr<MXUserRWLock> lock(MXUser_CreateRWLock("rw", 0));
    // Plain ints, guarded by the lock alone. A reader let in between the two increments would see
    // them differ. Threads 0 and 3 write, 3000 rounds each, which makes the 6000 at the end.
    int first = 0, second = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; i++) {
        threads.emplace_back([&, writes = i % 3 == 0] {
            for (int round = 0; round < 3000; round++) {
                if (writes) {
                    WriteLockScope scope(lock.get());
                    first++;
                    second++;
                } else {
                    ReadLockScope scope(lock.get());
                    ASSERT_EQ(first, second);
                }
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(first, 6000);
}

TEST(RWLock, MisuseEndsTheProcess) {
    // `first` brings the lock into a state, null leaving it unacquired, and `second` is the misuse
    // that has to die with `message`.
    const struct {
        void (*first)(MXUserRWLock*);
        void (*second)(MXUserRWLock*);
        const char* message;
    } cases[] = {
        {nullptr, MXUser_ReleaseRWLock,
         "MXUser_ReleaseRWLock: Release of an unacquired read-write"},
        {MXUser_AcquireForRead, MXUser_AcquireForRead,
         "MXUserAcquisition: AcquireForRead after AcquireForRead"},
        {MXUser_AcquireForWrite, MXUser_AcquireForRead, "AcquireForRead after AcquireForWrite"},
        {MXUser_AcquireForRead, MXUser_AcquireForWrite, "AcquireForWrite after AcquireForRead"},
        {MXUser_AcquireForRead, MXUser_DestroyRWLock,
         "MXUser_DestroyRWLock: Destroy on an acquired read-write lock"},
    };
    for (const auto& [first, second, message] : cases) {
        MXUserRWLock* lock = MXUser_CreateRWLock("rw", 0);
        if (first != nullptr) {
            first(lock);
        }
        EXPECT_DEATH(second(lock), message);
        // The misuse happened in the child only, so here the lock is still held by `first`. It has
        // to be released, since destroying a held lock is itself fatal, as the last row checks.
        if (first != nullptr) {
            MXUser_ReleaseRWLock(lock);
        }
        MXUser_DestroyRWLock(lock);
    }
}

// ---- Events, on an event descriptor and on a pipe --------------------------------------------

class Event : public testing::TestWithParam<bool> {
  protected:
    Event() {
        // Has to come before the creation, which then sees the kind of descriptor that this run is
        // for.
        haveEventfd = GetParam();
        event.reset(MXUser_CreateEvent("event", 0));
    }
    bool IsReadable() {
        pollfd handle = {.fd = MXUser_GetEventWaitHandle(event.get()), .events = POLLIN};
        return poll(&handle, 1, 0) == 1;
    }
    std::unique_ptr<MXUserEvent> event;
};
INSTANTIATE_TEST_SUITE_P(Descriptors, Event, testing::Values(true, false));

TEST_P(Event, TakesAnyNumberOfSignalsAsOne) {
    EXPECT_FALSE(MXUser_TryWaitEvent(event.get()));
    EXPECT_FALSE(IsReadable());
    // Three signals before any wait count as one. A single TryWait takes them all and leaves the
    // handle unreadable, or a poll loop would wake again for nothing.
    for (int i = 0; i < 3; i++) {
        MXUser_SignalEvent(event.get());
    }
    EXPECT_TRUE(IsReadable());
    EXPECT_TRUE(MXUser_TryWaitEvent(event.get()));
    EXPECT_FALSE(IsReadable());
    EXPECT_FALSE(MXUser_TryWaitEvent(event.get()));
}

TEST_P(Event, LosesNoSignal) {
    constexpr int kThreads = 4;
    constexpr int kRounds = 2000;
    std::atomic<int> work = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; i++) {
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; round++) {
                // The work is counted before the signal, so whoever wakes by that signal finds it.
                work++;
                MXUser_SignalEvent(event.get());
            }
        });
    }
    for (int done = 0; done < kThreads * kRounds;) {
        MXUser_WaitEvent(event.get());
        // Takes all the work there is, since signals merge: one wake-up may bring three units, and
        // a later one none. A lost signal could leave the loop waiting forever short of 8000.
        done += work.exchange(0);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

}  // namespace
