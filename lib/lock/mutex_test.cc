/*
 * Runs one suite of typed tests against both the recursive and the exclusive locks, then separate
 * tests for references and for recursive locks bound to a monitor lock. Two structs of constants
 * give both kinds the same member names, and the fixture makes a new lock and a condition variable
 * on it for each test. Since an owner may always acquire again, a lock is probed for being free
 * from a second thread. The clock replaced below serves the whole program, and hooks installed by
 * the last test stay installed until the process ends.
 */
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>
#include <string>
#include <thread>
#include <vector>

#include "lib/lock/userLock.h"

// The wall clock of this program is an hour ahead of the kernel's: a timed wait that followed it
// would not end.
extern "C" int clock_gettime(clockid_t clock, timespec* now) noexcept {
    // Asks the kernel directly, because a call to clock_gettime would land in this same function.
    // CLOCK_MONOTONIC passes through unshifted.
    const int result = static_cast<int>(syscall(SYS_clock_gettime, clock, now));
    now->tv_sec += clock == CLOCK_REALTIME ? 3600 : 0;
    return result;
}

namespace {

// Runs `fn` to its end on a new thread and hands back its result, which must be of a
// default-constructible type. The join orders the write of `result` before the read, so it needs
// no lock.
template <typename Fn>
auto OnOtherThread(Fn fn) {
    decltype(fn()) result{};
    std::thread([&] { result = fn(); }).join();
    return result;
}

// ---- Both kinds of mutual exclusion ----------------------------------------------------------

struct Recursive {
    using Lock = MXUserRecLock;
    static constexpr auto Create = MXUser_CreateRecLock;
    static constexpr auto GetOrCreate = MXUser_GetOrCreateRecLock;
    static constexpr auto Destroy = MXUser_DestroyRecLock;
    static constexpr auto Acquire = MXUser_AcquireRecLock;
    static constexpr auto Release = MXUser_ReleaseRecLock;
    static constexpr auto TryAcquire = MXUser_TryAcquireRecLock;
    static constexpr auto IsHeld = MXUser_IsCurThreadHoldingRecLock;
    static constexpr auto CreateCondVar = MXUser_CreateCondVarRecLock;
    static constexpr auto Wait = MXUser_WaitCondVarRecLock;
    static constexpr auto TimedWait = MXUser_TimedWaitCondVarRecLock;
    // EXPECT_DEATH uses this as a pattern on what the dying process prints.
    static constexpr const char* kDestroyHeld =
        "MXUserCondDestroyRecLock: Destroy of an acquired recursive lock";
};

// Must offer the same member names as Recursive, since the typed tests reach either kind only
// through them.
struct Exclusive {
    using Lock = MXUserExclLock;
    static constexpr auto Create = MXUser_CreateExclLock;
    static constexpr auto GetOrCreate = MXUser_GetOrCreateExclLock;
    static constexpr auto Destroy = MXUser_DestroyExclLock;
    static constexpr auto Acquire = MXUser_AcquireExclLock;
    static constexpr auto Release = MXUser_ReleaseExclLock;
    static constexpr auto TryAcquire = MXUser_TryAcquireExclLock;
    static constexpr auto IsHeld = MXUser_IsCurThreadHoldingExclLock;
    static constexpr auto CreateCondVar = MXUser_CreateCondVarExclLock;
    static constexpr auto Wait = MXUser_WaitCondVarExclLock;
    static constexpr auto TimedWait = MXUser_TimedWaitCondVarExclLock;
    static constexpr const char* kDestroyHeld =
        "MXUser_DestroyExclLock: Destroy of an acquired exclusive lock";
};

template <typename Kind>
class Mutex : public testing::Test {
  protected:
    using Lock = typename Kind::Lock;

    // Leaves the lock as it found it: a successful try is released on the same thread that made
    // it.
    bool IsFreeForOthers() {
        return OnOtherThread([this] {
            const bool free = Kind::TryAcquire(lock.get());
            if (free) {
                Kind::Release(lock.get());
            }
            return free;
        });
    }

    std::unique_ptr<Lock> lock{Kind::Create("mutex", 0xff000000)};
    // Declared after `lock` because it is created from it; members are destroyed in reverse, so
    // the condition variable goes first.
    std::unique_ptr<MXUserCondVar> changed{Kind::CreateCondVar(lock.get())};
};
using Kinds = testing::Types<Recursive, Exclusive>;
TYPED_TEST_SUITE(Mutex, Kinds);

TYPED_TEST(Mutex, IsFreeAfterAsManyReleasesAsAcquisitions) {
    // Members of the fixture need `this->` in typed tests, because the base class depends on the
    // type parameter.
    auto* lock = this->lock.get();
    TypeParam::Acquire(lock);
    TypeParam::Acquire(lock);
    // A successful try by the owner counts as an acquisition too, so three releases are due. The
    // loop sees counts 3, 2 and 1, held each time, and the last release brings 0.
    EXPECT_TRUE(TypeParam::TryAcquire(lock));
    for (int i = 0; i < 3; i++) {
        EXPECT_TRUE(TypeParam::IsHeld(lock));
        EXPECT_FALSE(this->IsFreeForOthers());
        TypeParam::Release(lock);
    }
    EXPECT_FALSE(TypeParam::IsHeld(lock));
    EXPECT_TRUE(this->IsFreeForOthers());
}

TYPED_TEST(Mutex, SurvivesOneReleaseTooMany) {
    auto* lock = this->lock.get();
    // The lock is free, so this release must change nothing; the acquire and release after it must
    // work as on a new lock.
    TypeParam::Release(lock);
    TypeParam::Acquire(lock);
    EXPECT_FALSE(this->IsFreeForOthers());
    TypeParam::Release(lock);
    EXPECT_TRUE(this->IsFreeForOthers());
}

TYPED_TEST(Mutex, IsGivenUpWhollyInAWait) {
    auto* lock = this->lock.get();
    // A plain bool will do, as both threads touch it only with the lock held.
    bool ready = false;
    TypeParam::Acquire(lock);
    // With two acquisitions, a wait that gave up just one would leave the other thread blocked in
    // Acquire and the test would hang.
    TypeParam::Acquire(lock);
    std::thread other([&] {
        TypeParam::Acquire(lock);
        ready = true;
        MXUser_SignalCondVar(this->changed.get());
        TypeParam::Release(lock);
    });
    while (!ready) {
        TypeParam::Wait(lock, this->changed.get());
    }
    other.join();

    // The wait brought back both acquisitions: this release leaves one, and only the next frees
    // the lock.
    TypeParam::Release(lock);
    EXPECT_TRUE(TypeParam::IsHeld(lock));
    TypeParam::Release(lock);
    EXPECT_TRUE(this->IsFreeForOthers());
}

TYPED_TEST(Mutex, IsHeldAgainAfterATimeOut) {
    auto* lock = this->lock.get();
    TypeParam::Acquire(lock);
    // Nobody signals here. A wait of 0 ms has its deadline already reached, and the lock must be
    // back in that case too.
    for (uint32_t waitMs : {0, 1, 30}) {
        TypeParam::TimedWait(lock, this->changed.get(), waitMs);
        EXPECT_TRUE(TypeParam::IsHeld(lock));
    }
    TypeParam::Release(lock);
}

// Threads pass a token around; every one of them wakes all others.
TYPED_TEST(Mutex, LosesNoWakeUp) {
    constexpr int kThreads = 6;
    constexpr int kRounds = 300;
    auto* lock = this->lock.get();
    int turn = 0;
    std::vector<std::thread> threads;
    for (int me = 0; me < kThreads; me++) {
        // `me` is captured by value because the loop goes on changing it while the threads run.
        threads.emplace_back([&, me] {
            for (int round = 0; round < kRounds; round++) {
                TypeParam::Acquire(lock);
                while (turn % kThreads != me) {
                    TypeParam::Wait(lock, this->changed.get());
                }
                turn++;
                // All threads wait on one condition variable, so a single signal might wake one
                // whose turn it isn't, and everybody would sleep on. A lost wake-up shows as a
                // hang, not as a failed check.
                MXUser_BroadcastCondVar(this->changed.get());
                TypeParam::Release(lock);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // 6 threads of 300 rounds make 1800 turns.
    EXPECT_EQ(turn, kThreads * kRounds);
}

TYPED_TEST(Mutex, MadeOnFirstUseIsOneForAllThreads) {
    typename TypeParam::Lock* slot = nullptr;
    std::vector<typename TypeParam::Lock*> got(8);
    std::vector<std::thread> threads;
    // The vector has its full size beforehand, so each thread's reference to its own element stays
    // valid.
    for (auto& mine : got) {
        threads.emplace_back(
            [&] { mine = TypeParam::GetOrCreate(&slot, "madeOnFirstUse", 0xff000000); });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_NE(slot, nullptr);
    EXPECT_EQ(got, std::vector(got.size(), slot));

    std::string report;
    MXUser_SetStatsFunc(
        [](void* text, const char* line) { *static_cast<std::string*>(text) += line; }, &report);
    MXUser_PerLockData();
    // `report` is a local, so the library must not keep a pointer to it.
    MXUser_SetStatsFunc(nullptr, nullptr);
    const size_t first = report.find("MXUser: n n=madeOnFirstUse l=");
    EXPECT_NE(first, std::string::npos) << report;
    // The name begins 12 characters into the match, so searching from 20 skips this occurrence. A
    // second one would mean that a thread which lost the race left its lock in the list.
    EXPECT_EQ(report.find("madeOnFirstUse", first + 20), std::string::npos) << report;
    EXPECT_NE(report.find(" r=0xff000000\n", first), std::string::npos) << report;
    TypeParam::Destroy(slot);
}

TYPED_TEST(Mutex, MisuseEndsTheProcess) {
    using Lock = typename TypeParam::Lock;
    Lock* lock = this->lock.get();
    // The statement runs in a child process, so the lock stays free in this one. The outer
    // parentheses make the comma expression a single macro argument.
    EXPECT_DEATH((TypeParam::Acquire(lock), TypeParam::Destroy(lock)), TypeParam::kDestroyHeld);

    std::unique_ptr<Lock> other(TypeParam::Create("other", 0));
    // The message names both locks: the one passed and the one that the condition variable was
    // created for.
    EXPECT_DEATH(TypeParam::Wait(other.get(), this->changed.get()),
                 "MXUserWaitCondVar: invalid use of lock other with condVar \\(0x.*; mutex\\)");
    // The waiter is started inside the statement so that it lives in the dying process; it is
    // never joined, because the process ends first.
    EXPECT_DEATH(
        {
            bool waits = false;
            std::thread waiter([&] {
                TypeParam::Acquire(lock);
                waits = true;
                TypeParam::Wait(lock, this->changed.get());
            });
            for (bool seen = false; !seen;) {
                TypeParam::Acquire(lock);
                seen = waits;  // and then the waiter gave the lock up by its wait
                TypeParam::Release(lock);
            }
            MXUser_DestroyCondVar(this->changed.get());
        },
        "MXUser_DestroyCondVar: Attempted destroy on active condVar");
}

// ---- References ------------------------------------------------------------------------------

TEST(RecLock, LivesUntilItsLastReference) {
    MXUserRecLock* lock = MXUser_CreateRecLock("shared", 7);
    MXUser_AddRefRecLock(lock);
    MXUser_AcquireRecLock(lock);
    // The count of references goes from 1 to 2 by AddRef and back to 1 here, so the lock can still
    // be used below; ReleaseRecLockRef drops the last.
    MXUser_DestroyRecLock(lock);  // held, but not the last reference
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock));
    EXPECT_EQ(MXUser_GetRecLockRank(lock), 7u);
    MXUser_ReleaseRecLock(lock);
    MXUser_ReleaseRecLockRef(lock);
}

// ---- Binding to a lock of the monitor --------------------------------------------------------

}  // namespace

// Completes the type that mxHooks.h declares, so it has to stand outside the anonymous namespace.
// A bare count is enough, as one thread does all the locking.
struct MXRecLock {
    int count = 0;
};

namespace {

bool monitorPanics = false;

// The try refuses whenever the count isn't 0, even to the holder, which tells it apart from an
// ordinary recursive lock.
constexpr MXUserMXHooks kHooks = {
    .lockRec = [](MXRecLock* lock) { lock->count++; },
    .unlockRec = [](MXRecLock* lock) { lock->count--; },
    .tryLockRec = [](MXRecLock* lock) { return lock->count == 0 && ++lock->count == 1; },
    .isLockedByCurThreadRec = [](const MXRecLock* lock) { return lock->count > 0; },
    .setInPanic = [] { monitorPanics = true; },
    .inPanic = [] { return monitorPanics; },
};
// All its hooks are null: had it replaced the first table, the next forwarded call would go
// through a null pointer.
constexpr MXUserMXHooks kLaterHooks = {};

TEST(RecLock, BoundToAMonitorLockForwardsEverything) {
    MXRecLock shared;
    // Must precede the installation, which can't be undone.
    EXPECT_EQ(MXUser_BindMXRecLock(&shared, 1000), nullptr);
    MXUser_InstallMXHooks(&kHooks);
    MXUser_InstallMXHooks(&kLaterHooks);

    std::unique_ptr<MXUserRecLock> lock(MXUser_BindMXRecLock(&shared, 1000));
    ASSERT_NE(lock, nullptr);
    EXPECT_EQ(MXUser_GetRecLockVmmLock(lock.get()), &shared);
    EXPECT_EQ(MXUser_GetRecLockRank(lock.get()), 1000u);
    {
        RecLockScope scope(lock.get());
        EXPECT_EQ(shared.count, 1);
        EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock.get()));
        EXPECT_FALSE(MXUser_TryAcquireRecLock(lock.get()));
    }
    EXPECT_EQ(shared.count, 0);
    // This acquisition is kept, so that a count of 1 after the reset proves that nothing was
    // unlocked.
    EXPECT_TRUE(MXUser_TryAcquireRecLock(lock.get()));
    lock.reset();  // leaves the shared lock alone
    EXPECT_EQ(shared.count, 1);

    EXPECT_FALSE(MXUser_IsInPanic());
    // Set past the library, so the answer below shows that it asks the hook.
    monitorPanics = true;
    EXPECT_TRUE(MXUser_IsInPanic());
}

}  // namespace
