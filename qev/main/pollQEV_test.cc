// Both poll implementations behave alike (the first suite); what the VM process adds (the second).
#include "qev/main/pollQEV.h"

#include <gmock/gmock.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <random>
#include <thread>

#include "lib/lock/userLock.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/pollDefault/pollDefault.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"

using testing::ElementsAre;

namespace {
// In nanoseconds; 0 lets the real clock run. Atomic because loops on other threads read the clock
// too.
std::atomic<uint64_t> frozenClockNs = 0;
}

// The process's clock, which a test may stop and set.
uint64_t Hostinfo_MonotonicTimeNS() {
    if (const uint64_t frozen = frozenClockNs) {
        return frozen;
    }
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
}

namespace {

constexpr uint32_t kSecondUs = 1'000'000;

// One pass that doesn't wait: the timeout is 0, so it handles what is ready or due now and
// returns.
void Pass(int pollClass = PollClassMain) { Poll_LoopTimeout(false, nullptr, pollClass, 0); }

// A callback that does what the test says and counts.
struct Probe {
    explicit Probe(std::function<void()> act = {}) : action(std::move(act)) {}
    static void Run(void* self) {
        auto* const probe = static_cast<Probe*>(self);
        // Counted before the action, so an action that runs a nested loop or ends the outer one
        // finds its own run included. The counter is atomic because some tests watch it from
        // another thread.
        probe->runs++;
        if (probe->action) {
            probe->action();
        }
    }
    std::function<void()> action;
    std::atomic<int> runs = 0;
};

struct SocketPair {
    // Non-blocking, so that Read on an empty socket returns -1 instead of hanging the test.
    SocketPair() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0); }
    ~SocketPair() {
        Close(0);
        Close(1);
    }
    void Close(int end) {
        if (ends[end] >= 0) {
            close(ends[end]);
            // Marks the end as closed. The destructor then doesn't close the number again, which
            // may belong to another descriptor by that time.
            ends[end] = -1;
        }
    }
    void Write(int end) { EXPECT_EQ(write(ends[end], "x", 1), 1); }
    int Read(int end) {
        char buffer[64];
        return static_cast<int>(read(ends[end], buffer, sizeof buffer));
    }
    int ends[2];
};

[[nodiscard]] PollStatus Watch(Probe* probe, int fd, uint32_t flags,
                               PollClassMask mask = PollMaskMain) {
    // For PollDevice the argument after the type is the descriptor; for timers it is the delay in
    // microseconds.
    return Poll_Callback(mask, flags, Probe::Run, probe, PollDevice, fd, nullptr);
}

struct Implementation {
    const char* name;
    void (*install)();
};

class Poll : public testing::TestWithParam<Implementation> {
  protected:
    void SetUp() override { GetParam().install(); }
    void TearDown() override {
        frozenClockNs = 0;
        // The loop goes before the VM lock, to which it still has a pointer when locking is on.
        Poll_Exit();
        if (theCurrentVM != nullptr) {
            MXUser_DestroyRecLock(theCurrentVM->vmLock);
            theCurrentVM = nullptr;
        }
    }
};

// As while a machine is powered on.
void InstallLocking() {
    static VM vm;
    // A new lock for each test, destroyed in TearDown, while the VM itself is static and outlives
    // the function. theCurrentVM is set before the module powers on, since SetLocking asks for the
    // VM's lock at that moment.
    vm.vmLock = MXUser_CreateRecLock("userlevelLock", 1000);
    theCurrentVM = &vm;
    PollQEV_Install();
    PowerOnModule("PollLocking");
}

constexpr Implementation kDefault = {"Default", PollDefault_Init};
constexpr Implementation kQEV = {"QEV", PollQEV_Install};
constexpr Implementation kQEVLocking = {"QEVLocking", InstallLocking};
constexpr auto kName = [](const auto& info) { return info.param.name; };

INSTANTIATE_TEST_SUITE_P(Implementations, Poll, testing::Values(kDefault, kQEV, kQEVLocking),
                         kName);

// Where callbacks run under their own locks.
class PollWithLocks : public Poll {};
// The VM process's loop without locking is left out: there Call ignores a callback's own lock, on
// which the test below depends.
INSTANTIATE_TEST_SUITE_P(Implementations, PollWithLocks, testing::Values(kDefault, kQEVLocking),
                         kName);

TEST_P(Poll, RunsTimersEarliestFirstAndTheNewestOfEquals) {
    frozenClockNs = 5'000'000'000;
    std::vector<int> order;
    Probe probes[4];
    // Timers 1 and 2 are due at the same moment, so their order shows how equals are treated: the
    // one registered last comes first.
    const int64_t delaysUs[] = {20, 10, 10, 5000};
    for (int i = 0; i < 4; i++) {
        probes[i].action = [&, i] { order.push_back(i); };
        Poll_CallbackRTime(Probe::Run, &probes[i], delaysUs[i], false, nullptr);
    }
    Pass();
    EXPECT_THAT(order, ElementsAre());
    // 100,000 ns are 100 microseconds: past the delays of 10 and 20, but far from 5000. The second
    // pass shows that the three one-shots don't run again.
    frozenClockNs += 100'000;
    Pass();
    Pass();
    EXPECT_THAT(order, ElementsAre(2, 1, 0));
}

TEST_P(Poll, RunsPeriodicTimersUpToTwoMillisecondsEarlyAndOnceAPass) {
    frozenClockNs = 5'000'000'000;
    Probe once, soon, often;
    // The clock stands still, so both timers of 1500 microseconds lie ahead. The periodic one is
    // within the two milliseconds and runs in each pass; the one-shot has to wait for its time.
    Poll_CallbackRTime(Probe::Run, &once, 1500, false, nullptr);
    Poll_CallbackRTime(Probe::Run, &soon, 1500, true, nullptr);
    // Even with a period of 0, which makes it due again at once, it may run no more than once in a
    // pass.
    Poll_CallbackRTime(Probe::Run, &often, 0, true, nullptr);
    Pass();
    Pass();
    EXPECT_EQ(once.runs, 0);
    EXPECT_EQ(soon.runs, 2);
    EXPECT_EQ(often.runs, 2);
    Poll_CallbackRemoveRTime(Probe::Run, &often, true);
    Poll_CallbackRemoveRTime(Probe::Run, &soon, true);
    Pass();
    EXPECT_EQ(soon.runs, 2);
}

TEST_P(Poll, RunsAOneShotOfSeveralClassesOnce) {
    Probe timer, pass, device;
    // The event is never read, so the descriptor stays ready throughout. A single run of `device`
    // thus comes from the registration being used up, not from the event being gone.
    const int ready = eventfd(1, 0);
    const PollClassMask both = PollMaskMain | PollMaskPaused;
    EXPECT_EQ(Poll_Callback(both, 0, Probe::Run, &timer, PollRTime, 0, nullptr), PollSuccess);
    EXPECT_EQ(Poll_Callback(both, 0, Probe::Run, &pass, PollLoopPass, 0, nullptr), PollSuccess);
    EXPECT_EQ(Watch(&device, ready, PollFlagRead, both), PollSuccess);
    // The pump class isn't in the mask, so nothing may run here.
    Pass(PollClassPump);
    EXPECT_EQ(timer.runs + pass.runs + device.runs, 0);
    // The paused class comes first and runs all three. The passes after it, in the other class and
    // then in the same one again, must find nothing left.
    for (int pollClass : {PollClassPaused, PollClassMain, PollClassPaused}) {
        Pass(pollClass);
        EXPECT_EQ(timer.runs, 1);
        EXPECT_EQ(pass.runs, 1);
        EXPECT_EQ(device.runs, 1);
    }
    close(ready);
}

TEST_P(Poll, RemovesWhatAgreesInEveryValue) {
    Probe one, two;
    const uint32_t flags = PollFlagPeriodic | PollFlagRemoveAtPowerOff;
    for (Probe* probe : {&one, &two}) {
        // Mask 3 covers two classes, the bits 1 and 2, which lets the removals below try a
        // disjoint mask, an overlapping one and the equal one.
        EXPECT_EQ(Poll_Callback(3, flags, Probe::Run, probe, PollLoopPass, 0, nullptr),
                  PollSuccess);
    }
    const auto remove = [&](PollClassMask mask, uint32_t f, Probe* probe, PollCallbackType type) {
        return Poll_CallbackRemove(mask, f, Probe::Run, probe, type);
    };
    // Each of these five differs in one value: mask, periodic flag, an additional flag, type,
    // client data. Mask 4 shares no bit with 3, so it fails in both implementations.
    EXPECT_FALSE(remove(4, flags, &one, PollLoopPass));
    EXPECT_FALSE(remove(3, PollFlagRemoveAtPowerOff, &one, PollLoopPass));
    EXPECT_FALSE(remove(3, flags | 0x10, &one, PollLoopPass));
    EXPECT_FALSE(remove(3, flags, &one, PollRTime));
    EXPECT_FALSE(remove(3, flags, nullptr, PollLoopPass));
    const bool overlapSuffices = GetParam().name != kDefault.name;
    // Mask 2 shares one bit with 3. That is enough for the VM process's loop, which removes the
    // callback here; the default one wants equal masks and removes it with the next call. After
    // that it is gone in both.
    EXPECT_EQ(remove(2, flags, &one, PollLoopPass), overlapSuffices);
    EXPECT_NE(remove(3, flags, &one, PollLoopPass), overlapSuffices);
    EXPECT_FALSE(remove(3, flags, &one, PollLoopPass));
    void* clientData = nullptr;
    // `one` has been removed by now, so the search by function can find just `two`, and reports it
    // through clientData.
    EXPECT_TRUE(Poll_CallbackRemoveByFunction(3, flags, Probe::Run, PollLoopPass, &clientData));
    EXPECT_EQ(clientData, &two);
    EXPECT_FALSE(Poll_CallbackRemoveByFunction(3, flags, Probe::Run, PollLoopPass, &clientData));
    // A search without a result sets the pointer to null and doesn't leave the old value.
    EXPECT_EQ(clientData, nullptr);
}

TEST_P(Poll, RunsReaderThenWriterOnAHangUp) {
    SocketPair pair;
    std::vector<char> order;
    Probe reader([&] { order.push_back('r'); }), writer([&] { order.push_back('w'); });
    // The writer is registered first, so the expected order can't come from the order of
    // registration.
    EXPECT_EQ(Watch(&writer, pair.ends[0], PollFlagWrite), PollSuccess);
    EXPECT_EQ(Watch(&reader, pair.ends[0], PollFlagRead), PollSuccess);
    // With its peer closed the socket reports both readiness to read and to write. The second pass
    // checks that neither one-shot runs twice, though the condition lasts.
    pair.Close(1);
    Pass();
    Pass();
    EXPECT_THAT(order, ElementsAre('r', 'w'));
}

TEST_P(Poll, RunsOneCallbackForReadingAndWriting) {
    SocketPair pair;
    Probe both;
    EXPECT_EQ(Watch(&both, pair.ends[0], PollFlagPeriodic | PollFlagRead | PollFlagWrite),
              PollSuccess);
    // An empty socket can be written to at once, so the first pass already has a reason to run the
    // callback.
    Pass();
    EXPECT_EQ(both.runs, 1) << "writable";
    pair.Write(1);
    // Now both events are reported for the same registration, which must still lead to one call
    // and not two.
    Pass();
    EXPECT_EQ(both.runs, 2) << "readable and writable";
}

TEST_P(Poll, ObeysChangesMadeInsideCallbacks) {
    SocketPair pair;
    Probe late, writer;
    Probe reader([&] {
        // Both events are ready in the same pass, and the reader has its turn first. The loop
        // therefore has to look again before it calls the writer.
        EXPECT_TRUE(Poll_CallbackRemove(1, PollFlagWrite, Probe::Run, &writer, PollDevice));
        Poll_CallbackRTime(Probe::Run, &late, 0, false, nullptr);
    });
    EXPECT_EQ(Watch(&writer, pair.ends[0], PollFlagWrite), PollSuccess);
    EXPECT_EQ(Watch(&reader, pair.ends[0], PollFlagRead), PollSuccess);
    pair.Write(1);
    Pass();
    EXPECT_EQ(writer.runs, 0) << "was removed before its turn";
    EXPECT_EQ(late.runs, 0) << "was registered during the pass";
    Pass();
    EXPECT_EQ(late.runs, 1);
}

// A nested loop handles what the outer one found ready as well: nobody is called for nothing.
TEST_P(Poll, DoesNotRepeatWhatANestedLoopHasHandled) {
    SocketPair pairs[2];
    Probe timer;
    int empty = 0;
    Probe readers[2];
    for (int i = 0; i < 2; i++) {
        readers[i].action = [&, i] {
            // Counts reads that didn't find exactly one byte, which is what a reader called a
            // second time for the same event would get.
            empty += pairs[i].Read(0) != 1;
            // The nested pass runs the other reader and uses up its event. The outer pass, which
            // found both ready, must then skip that reader when it gets back to it.
            Pass();
        };
        EXPECT_EQ(Watch(&readers[i], pairs[i].ends[0], PollFlagPeriodic | PollFlagRead),
                  PollSuccess);
        pairs[i].Write(1);
    }
    Poll_CallbackRTime(Probe::Run, &timer, 0, false, nullptr);
    Pass();
    EXPECT_EQ(timer.runs, 1);
    EXPECT_EQ(readers[0].runs, 1);
    EXPECT_EQ(readers[1].runs, 1);
    EXPECT_EQ(empty, 0);
}

TEST_P(Poll, DropsAClosedDescriptorAndGoesOn) {
    Probe closed, open;
    SocketPair pair;
    // A second number for the same socket: closing it leaves pair.ends[0] open, so `closed` and
    // `open` differ only in the state of their descriptors.
    const int fd = dup(pair.ends[0]);
    const uint32_t flags = PollFlagPeriodic | PollFlagRead;
    EXPECT_EQ(Watch(&closed, fd, flags), PollSuccess);
    EXPECT_EQ(Watch(&open, pair.ends[0], flags), PollSuccess);
    // Closed while still registered, which is the case under test: poll then reports the number as
    // invalid.
    close(fd);
    pair.Write(1);
    Pass();
    EXPECT_EQ(open.runs, 1);
    // Empties the socket, so that the wait below has nothing to end it early.
    EXPECT_EQ(pair.Read(0), 1);
    // A loop that still polled the closed descriptor would return at once.
    const auto start = std::chrono::steady_clock::now();
    Poll_LoopTimeout(false, nullptr, PollClassMain, 20'000);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
    EXPECT_EQ(closed.runs, 0);
    // The number may name a new descriptor.
    ASSERT_EQ(dup2(pair.ends[0], fd), fd);
    Probe reused;
    EXPECT_EQ(Watch(&reused, fd, flags), PollSuccess);
    // Takes the stale registration away after the new one was added for the same number. The byte
    // written next must still reach `reused`.
    Poll_CallbackRemove(PollMaskMain, flags, Probe::Run, &closed, PollDevice);
    pair.Write(1);
    Pass();
    EXPECT_EQ(reused.runs, 1);
    close(fd);
}

// Whatever another thread changes reaches a loop that waits for a minute.
TEST_P(Poll, SeesWhatOtherThreadsChange) {
    SocketPair pair;
    // One byte that is never read keeps the descriptor ready, so in its rounds the device callback
    // runs as soon as the loop knows of it.
    pair.Write(1);
    PollExitFlag stop = false;
    Probe end([&] { stop = true; });
    const std::function<void()> changes[] = {
        [&] { Poll_CallbackRTime(Probe::Run, &end, 0, false, nullptr); },
        [&] { EXPECT_EQ(Watch(&end, pair.ends[0], PollFlagRead), PollSuccess); },
        [&] {
            // The flag is set before the notification. In the other order the loop could wake,
            // find it still false and go back to sleep.
            stop = true;
            Poll_NotifyChange(PollMaskMain);
        },
    };
    // 100 rounds for each kind of change. The thread starts just before the loop, so the change
    // comes sometimes before the wait and sometimes during it. A missed one would show as a wait
    // of a minute.
    for (int round = 0; round < 300; round++) {
        stop = false;
        std::thread other(changes[round % 3]);
        Poll_LoopTimeout(true, &stop, PollClassMain, 60 * kSecondUs);
        // `end` and `stop` are used again in the next round, so the thread must have finished with
        // them.
        other.join();
    }
}

TEST_P(Poll, ANotificationBetweenPassesEndsTheNextWait) {
    const auto waitMs = [](uint32_t timeoutUs) {
        const auto start = std::chrono::steady_clock::now();
        Poll_LoopTimeout(false, nullptr, PollClassMain, timeoutUs);
        return (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
    };
    Pass();
    // Both classes are notified, but only the paused one has a pass next. It must not use up what
    // is meant for the main class.
    Poll_NotifyChange(PollMaskMain | PollMaskPaused);
    Pass(PollClassPaused);
    // The main class's wait of 10 seconds has to end early because of the older notification. The
    // wait after it must last its full 20 ms, which shows that the notification counts once.
    EXPECT_LT(waitMs(10 * kSecondUs), 9000);
    EXPECT_GE(waitMs(20'000), 20) << "but only that one";
}

// Several threads register callbacks on descriptors whose numbers come and go, and free what the
// callbacks use as soon as they have removed them with their lock held.
TEST_P(PollWithLocks, RemovedCallbacksNeverRunAgain) {
    struct Owner {
        // Rank 1200 comes after the VM lock's 1000, so Call acquires it second, which is also the
        // order in which a callback expects them.
        std::unique_ptr<MXUserRecLock> lock{MXUser_CreateRecLock("owner", 1200)};
        int fd = eventfd(1, EFD_NONBLOCK);
        // Not atomic: the callback and the removing thread both use it with the owner's lock held.
        int runs = 0;
        ~Owner() {
            close(fd);
            // A callback that came after the destructor would likely find this value and fail the
            // check in Run.
            runs = -1;
        }
        static void Run(void* self) {
            auto* const owner = static_cast<Owner*>(self);
            EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(owner->lock.get()));
            EXPECT_GE(owner->runs++, 0);
        }
    };
    std::atomic<int> ran = 0;
    const auto own = [&](unsigned seed) {
        std::minstd_rand random(seed);
        for (int round = 0; round < 1000; round++) {
            auto owner = std::make_unique<Owner>();
            // A mask from 1 to 31, that is some combination of the five lowest classes. Some of
            // them have no loop here, and such a callback simply stays until it is removed.
            const PollClassMask mask = 1 + random() % 0x1f;
            const uint32_t flags = random() % 2 | (random() % 2 ? PollFlagRead : PollFlagWrite) |
                                   (random() % 2 ? uint32_t{PollFlagNoVMLock} : 0);
            // One of three types with consecutive values. Their argument differs: the descriptor
            // for a device, a delay of 50 microseconds for a timer, otherwise 0.
            const auto type = static_cast<PollCallbackType>(PollRTime + random() % 3);
            const int64_t info = type == PollDevice ? owner->fd : type == PollRTime ? 50 : 0;
            EXPECT_EQ(
                Poll_Callback(mask, flags, Owner::Run, owner.get(), type, info, owner->lock.get()),
                PollSuccess);
            // From 0 to 99 microseconds, around the timer's delay of 50, so that removals come
            // before, during and after the callback's turn.
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 100));
            // With this lock held the callback can't be in the middle of a run. It has either
            // finished or, once removed, won't start, so the owner may be freed at the end of the
            // round.
            RecLockScope hold(owner->lock.get());
            const bool removed = Poll_CallbackRemove(mask, flags, Owner::Run, owner.get(), type);
            // A periodic callback is there until it is removed. A one-shot can be removed only if
            // it hasn't run: with runs at 1 the removal must return false, with 0 true.
            EXPECT_EQ(removed, (flags & PollFlagPeriodic) || owner->runs == 0);
            ran += owner->runs;
            hold.Release();
        }
    };
    PollExitFlag stop = false;
    std::thread loops[] = {
        std::thread([&] { Poll_Loop(true, &stop, PollClassMain); }),
        std::thread([&] { Poll_Loop(true, &stop, PollClassPump); }),
        std::thread([&] { Poll_Loop(true, &stop, PollClassMks); }),
    };
    std::thread owners[] = {std::thread(own, 1), std::thread(own, 2), std::thread(own, 3)};
    for (std::thread& thread : owners) {
        thread.join();
    }
    // The owners are done, so no further registration would wake the loops. Setting the flag needs
    // a notification to end their waits.
    stop = true;
    Poll_NotifyChange(PollMaskMainThread | PollMaskMks);
    for (std::thread& loop : loops) {
        loop.join();
    }
    // Without a single run the checks above would have proved nothing.
    EXPECT_GT(ran, 0);
}

// Timers and descriptor events from several threads, with loops of several classes: each runs
// exactly once. QEV_POLL_EVENTS sets the number for longer runs.
TEST_P(Poll, LosesNothingUnderLoad) {
    constexpr int kThreads = 4;
    constexpr int kPipes = 8;
    const char* const wanted = getenv("QEV_POLL_EVENTS");
    // Each step of a thread makes two events, a timer and a byte. The default of 40,000 thus means
    // 5000 steps for each of the 4 threads.
    const int perThread = (wanted != nullptr ? atoi(wanted) : 40'000) / kThreads / 2;

    struct Channel {
        SocketPair pair;
        int received = 0;
        std::atomic<int>* total;
    };
    struct Timer {
        std::atomic<int> runs = 0;
        std::atomic<int>* total;
    };
    std::atomic<int> bytes = 0, fired = 0, removed = 0;
    Channel channels[kThreads][kPipes];
    for (auto& row : channels) {
        for (Channel& channel : row) {
            channel.total = &bytes;
            EXPECT_EQ(Poll_Callback(
                          PollMaskMain, PollFlagPeriodic | PollFlagRead,
                          [](void* data) {
                              // One call may read several bytes that have piled up, so bytes are
                              // counted and not calls. A call that finds none fails, as the loop
                              // then ran it for nothing.
                              auto* const c = static_cast<Channel*>(data);
                              const int count = c->pair.Read(0);
                              EXPECT_GT(count, 0);
                              c->received += count;
                              *c->total += count;
                          },
                          &channel, PollDevice, channel.pair.ends[0], nullptr),
                      PollSuccess);
        }
    }
    PollExitFlag stop = false;
    std::thread loops[] = {
        std::thread([&] { Poll_Loop(true, &stop, PollClassMain); }),
        std::thread([&] { Poll_Loop(true, &stop, PollClassMks); }),
    };
    std::vector<std::thread> threads;
    std::vector<std::vector<Timer>> timers(kThreads);
    for (int t = 0; t < kThreads; t++) {
        // Made in full size before the thread starts, because the addresses of the elements serve
        // as client data and must not change.
        timers[t] = std::vector<Timer>(perThread);
        threads.emplace_back([&, t] {
            const auto fire = [](void* data) {
                auto* const timer = static_cast<Timer*>(data);
                // The timer's own count goes up before the total. Once the totals are complete,
                // the counts checked at the end are complete too.
                timer->runs++;
                ++*timer->total;
            };
            for (int i = 0; i < perThread; i++) {
                Timer& timer = timers[t][i];
                timer.total = &fired;
                // Every third timer belongs to both loops, which then compete for the same
                // one-shot. The delays go from 0 to 499 microseconds, so timers fall due while
                // others are being added.
                const PollClassMask mask = i % 3 == 0 ? PollMaskMain | PollMaskMks : PollMaskMain;
                EXPECT_EQ(Poll_Callback(mask, 0, fire, &timer, PollRTime, i % 500, nullptr),
                          PollSuccess);
                // Every seventh timer is removed right away, in competition with the loops. A
                // successful removal stands for its run, so the final count is 1 whichever side
                // wins.
                if (i % 7 == 0 && Poll_CallbackRemove(mask, 0, fire, &timer, PollRTime)) {
                    timer.runs++;
                    removed++;
                }
                const char byte = 0;
                // The socket is non-blocking and may be full. The thread then tries again until
                // the main loop has read some of it, so that no byte goes missing from the total.
                while (write(channels[t][i % kPipes].pair.ends[1], &byte, 1) != 1) {
                    std::this_thread::yield();
                }
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    const int all = kThreads * perThread;
    // With the default number `all` is 20,000: that many bytes, and as many timers that were
    // either fired or removed. If a callback got lost, the test would hang here.
    while (bytes != all || fired + removed != all) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    stop = true;
    Poll_NotifyChange(PollMaskMain | PollMaskMks);
    for (std::thread& loop : loops) {
        loop.join();
    }
    for (const auto& row : timers) {
        for (const Timer& timer : row) {
            // The totals alone could hide one timer that ran twice and another that didn't run;
            // the separate counts can't.
            ASSERT_EQ(timer.runs, 1);
        }
    }
}

// ---- The VM process --------------------------------------------------------------------------

std::atomic<int64_t> virtualNowUs;
// What the watcher was told, in order. A plain vector will do, as the watcher's calls don't
// overlap.
std::vector<int64_t> deadlines;

class PollQEVTest : public testing::Test {
  protected:
    void SetUp() override {
        PollQEV_Install();
        virtualNowUs = 1000;
        deadlines.clear();
    }
    void TearDown() override {
        // Turns locking off while the VM is still set, also in tests that never turned it on.
        PowerOffModule("PollLocking");
        theCurrentVM = nullptr;
        frozenClockNs = 0;
        Poll_Exit();
    }
    void LockingOn() {
        vm_.vmLock = vmLock_.get();
        // Must come before the module powers on, when the loop asks for the VM's lock.
        theCurrentVM = &vm_;
        EXPECT_TRUE(PowerOnModule("PollLocking"));
    }
    static void StartVirtualTime() {
        // `extra` points to a number that serves both ways: remainingUs reads it as the virtual
        // time left, and update overwrites it with the negative virtual time. A test can tell from
        // it whether and when the update came.
        EXPECT_TRUE(PollQEV_SetVirtualTimeHooks(
            {.readUs = [] { return virtualNowUs.load(); },
             .remainingUs = [](void* extra, int64_t) { return *static_cast<int64_t*>(extra); },
             .update = [](void* extra, int64_t,
                          int64_t nowUs) { *static_cast<int64_t*>(extra) = -nowUs; }}));
        // The watcher is told the current deadline at once, so `deadlines` starts with a 0 if no
        // timer is waiting.
        PollQEV_SetVirtualTimeWatcher([](int64_t dueUs) { deadlines.push_back(dueUs); });
    }

    std::unique_ptr<MXUserRecLock> vmLock_{MXUser_CreateRecLock("userlevelLock", 1000)};
    VM vm_;
};

TEST_F(PollQEVTest, RefusesIncompleteVirtualTimeHooks) {
    const auto read = [] { return int64_t{0}; };
    const auto remaining = [](void*, int64_t) { return int64_t{0}; };
    // Refused for want of a clock, the next set because one of the two stretching hooks is
    // missing. The clock alone is accepted.
    EXPECT_FALSE(PollQEV_SetVirtualTimeHooks({}));
    EXPECT_FALSE(PollQEV_SetVirtualTimeHooks({.readUs = read, .remainingUs = remaining}));
    EXPECT_TRUE(PollQEV_SetVirtualTimeHooks({.readUs = read}));
}

TEST_F(PollQEVTest, FollowsVirtualTimeAndTellsItsDeadline) {
    StartVirtualTime();
    Probe early, late;
    // Virtual time starts at 1000, so this one is due at 1500 and the next at 1200. The later one
    // is added first, so that both change the earliest deadline.
    PollQEV_AddVTimeTimer(Probe::Run, &late, 500, nullptr);
    PollQEV_AddVTimeTimer(Probe::Run, &early, 200, nullptr);
    Pass();
    EXPECT_EQ(early.runs, 0);
    virtualNowUs = 1200;
    // Time is up, but a pass of the paused class leaves virtual timers alone; the main class's
    // pass after it runs the timer.
    Pass(PollClassPaused);
    EXPECT_EQ(early.runs, 0);
    Pass();
    EXPECT_EQ(early.runs, 1);
    EXPECT_EQ(late.runs, 0);
    EXPECT_TRUE(PollQEV_RemoveVTimeTimer(Probe::Run, &late));
    EXPECT_FALSE(PollQEV_RemoveVTimeTimer(Probe::Run, &early));
    // 0 when the watcher was set, 1500 for `late`, 1200 for `early`, 1500 again once `early` had
    // run, and 0 after `late` was removed.
    EXPECT_THAT(deadlines, ElementsAre(0, 1500, 1200, 1500, 0));
}

// The watcher, which knows this deadline already, isn't told again: nobody would wake the loop.
TEST_F(PollQEVTest, RunsAVirtualTimerThatIsDueAtTheDeadlineThatHasJustPassed) {
    StartVirtualTime();
    PollExitFlag done = false;
    Probe second([&] { done = true; }), tooLate([&] {
        ADD_FAILURE() << "the loop waited";
        done = true;
    });
    // `second` gets a delay of 0 at virtual time 1200, the same deadline as that of `first`, which
    // the watcher was told before. AddVirtual has to mark a change in the main class itself, or
    // the loop would sleep on.
    Probe first([&] { PollQEV_AddVTimeTimer(Probe::Run, &second, 0, nullptr); });
    PollQEV_AddVTimeTimer(Probe::Run, &first, 200, nullptr);
    Pass();
    virtualNowUs = 1200;
    // Ends the test after five seconds of real time if the loop does sleep, well before the limit
    // of a minute.
    Poll_CallbackRTime(Probe::Run, &tooLate, 5 * kSecondUs, false, nullptr);
    Poll_LoopTimeout(true, &done, PollClassMain, 60 * kSecondUs);
}

TEST_F(PollQEVTest, ForgetsTheClockOfATimerThatIsRemovedInItsTurn) {
    LockingOn();
    StartVirtualTime();
    std::unique_ptr<MXUserRecLock> own(MXUser_CreateRecLock("own", 1200));
    Probe removed;
    // One microsecond left is enough for the first pass to move the timer to virtual time 1001,
    // which the clock reaches two lines further on.
    int64_t clock = 1;
    PollQEV_AddVirtualRealTimeTimer(Probe::Run, &removed, 0, own.get(), &clock);
    Pass();  // moves it to virtual time
    virtualNowUs += 1;
    // Makes the other thread stop inside Call, after it has taken the timer and before Start, so
    // that the removal below comes in between.
    RecLockScope hold(own.get());
    std::thread loop([] { Pass(); });
    // Time to begin to wait for the lock. The result doesn't depend on it.
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(PollQEV_RemoveVirtualRealTimeTimer(Probe::Run, &removed));
    hold.Release();
    loop.join();
    EXPECT_EQ(removed.runs, 0);
    // An update would have written -1001. It must not happen, because the timer was never started
    // and its owner may have freed `extra` after the removal.
    EXPECT_EQ(clock, 1) << "the update hook got a clock that may be gone";
}

TEST_F(PollQEVTest, StretchesRealTimeTimersInVirtualTime) {
    StartVirtualTime();
    frozenClockNs = 5'000'000'000;
    Probe stretched, due;
    // When their 10 microseconds of real time are over, the first timer still has 300 to wait in
    // virtual time, while the second has none left and runs at once.
    int64_t leftUs = 300, noneUs = 0;
    PollQEV_AddVirtualRealTimeTimer(Probe::Run, &stretched, 10, nullptr, &leftUs);
    PollQEV_AddVirtualRealTimeTimer(Probe::Run, &due, 10, nullptr, &noneUs);
    frozenClockNs += 10'000;
    Pass();
    EXPECT_EQ(due.runs, 1);
    EXPECT_EQ(stretched.runs, 0);
    // 0 from setting the watcher, then 1000 + 300 = 1300 when the timer moves. While it waited in
    // real time the watcher heard nothing of it.
    EXPECT_THAT(deadlines, ElementsAre(0, 1300));
    virtualNowUs = 1300;
    Pass();
    EXPECT_EQ(stretched.runs, 1);
    EXPECT_EQ(leftUs, -1300) << "the update hook got the time";
    // A stretched timer is a one-shot as well: after its run there is nothing to remove.
    EXPECT_FALSE(PollQEV_RemoveVirtualRealTimeTimer(Probe::Run, &stretched));
}

TEST_F(PollQEVTest, PowerOffDropsTheMachinesCallbacks) {
    StartVirtualTime();
    Probe machine[3], process;
    const int ready = eventfd(1, 0);
    Poll_CallbackRTime(Probe::Run, &machine[0], 0, true, nullptr);
    EXPECT_EQ(Poll_CallbackDevice(Probe::Run, &machine[1], ready, true), PollSuccess);
    PollQEV_AddVTimeTimer(Probe::Run, &machine[2], 0, nullptr);
    // Registered without PollFlagRemoveAtPowerOff, so it has to survive and run in both passes
    // below.
    EXPECT_EQ(Poll_Callback(1, PollFlagPeriodic, Probe::Run, &process, PollRTime, 0, nullptr),
              PollSuccess);
    // Forgets what adding the virtual timer reported, so the list shows what PowerOff alone
    // causes. That must be nothing, as the watcher is dropped before the timers.
    deadlines.clear();
    PollQEV_PowerOff();
    Pass();
    Pass();
    EXPECT_EQ(machine[0].runs + machine[1].runs + machine[2].runs, 0);
    EXPECT_EQ(process.runs, 2);
    EXPECT_THAT(deadlines, ElementsAre());
    close(ready);
}

TEST_F(PollQEVTest, TakesTheLocksThatACallbackAsksFor) {
    std::unique_ptr<MXUserRecLock> own(MXUser_CreateRecLock("own", 1200));
    const auto held = [&] {
        // First the VM lock, then the callback's own, as seen by the current thread.
        return std::pair(MXUser_IsCurThreadHoldingRecLock(vmLock_.get()),
                         MXUser_IsCurThreadHoldingRecLock(own.get()));
    };
    std::pair<bool, bool> seen;
    Probe probe([&] { seen = held(); });
    const auto run = [&](uint32_t flags) {
        EXPECT_EQ(Poll_Callback(1, flags, Probe::Run, &probe, PollRTime, 0, own.get()),
                  PollSuccess);
        Pass();
        // After the pass neither lock may be left with the thread.
        EXPECT_EQ(held(), std::pair(false, false));
        return seen;
    };
    EXPECT_FALSE(Poll_LockingEnabled());
    // Before LockingOn the loop acquires no lock, not even the one given with the callback.
    // Afterwards it takes both, or with PollFlagNoVMLock just the callback's own.
    EXPECT_EQ(run(0), std::pair(false, false));
    LockingOn();
    EXPECT_TRUE(Poll_LockingEnabled());
    EXPECT_EQ(run(0), std::pair(true, true));
    EXPECT_EQ(run(PollFlagNoVMLock), std::pair(false, true));
    EXPECT_EQ(probe.runs, 3);
}

// The main thread holds the VM lock and waits for a callback that the other loop has taken and
// can't run without that lock.
TEST_F(PollQEVTest, ANestedWaitRunsWhatAnotherThreadCannot) {
    LockingOn();
    for (int round = 0; round < 20; round++) {
        PollExitFlag done = false, stop = false;
        Probe awaited([&] { done = true; }), before;
        // Stands for a callback that waits in a nested loop. With this lock held here, the other
        // thread can take `awaited` but not run it.
        RecLockScope held(vmLock_.get());
        EXPECT_EQ(Poll_Callback(PollMaskMks | PollMaskPump, 0, Probe::Run, &awaited, PollRTime, 0,
                                nullptr),
                  PollSuccess);
        // Due a millisecond in the past, so it comes before `awaited`, and it needs no VM lock.
        // Its run shows that the other loop has reached its timers.
        EXPECT_EQ(Poll_Callback(PollMaskMks, PollFlagNoVMLock, Probe::Run, &before, PollRTime,
                                -1000, nullptr),
                  PollSuccess);
        std::thread other([&] { Poll_Loop(true, &stop, PollClassMks); });
        while (before.runs == 0) {
            std::this_thread::yield();
        }
        // Time to take the awaited one, too. The result doesn't depend on it.
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        // The nested loop has to run `awaited` itself, whether or not the other thread has taken
        // it already. Otherwise it would wait out the minute.
        Poll_LoopTimeout(true, &done, PollClassPump, 60 * kSecondUs);
        // The other thread may still be waiting for this lock inside Call, so joining it first
        // would deadlock.
        held.Release();
        stop = true;
        Poll_NotifyChange(PollMaskMks);
        other.join();
        // The thread that got the lock too late must notice that the callback has had its run.
        EXPECT_EQ(awaited.runs, 1);
    }
}

// The same, but the other thread takes the callback while the main one is busy with another.
TEST_F(PollQEVTest, ANestedWaitSeesWhatWasTakenDuringAPass) {
    LockingOn();
    PollExitFlag done = false, stop = false;
    std::thread other;
    Probe awaited([&] { done = true; }), before;
    // Runs within a pump pass, so `awaited` is taken when BeginPass is already over. Only the
    // notification that Run sends to the pump class makes the loop start another pass and find it.
    Probe busy([&] {
        EXPECT_EQ(Poll_Callback(PollMaskMks | PollMaskPump, 0, Probe::Run, &awaited, PollRTime, 0,
                                nullptr),
                  PollSuccess);
        EXPECT_EQ(Poll_Callback(PollMaskMks, PollFlagNoVMLock, Probe::Run, &before, PollRTime,
                                -1000, nullptr),
                  PollSuccess);
        other = std::thread([&] { Poll_Loop(true, &stop, PollClassMks); });
        while (before.runs == 0) {
            std::this_thread::yield();
        }
        // Time to take the awaited one, too. The result doesn't depend on it.
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    });
    RecLockScope held(vmLock_.get());
    EXPECT_EQ(Poll_Callback(PollMaskPump, 0, Probe::Run, &busy, PollRTime, 0, nullptr),
              PollSuccess);
    const auto start = std::chrono::steady_clock::now();
    Poll_LoopTimeout(true, &done, PollClassPump, 10 * kSecondUs);
    // Without that notification the loop would sleep until its limit of ten seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
    held.Release();
    stop = true;
    Poll_NotifyChange(PollMaskMks);
    other.join();
    EXPECT_EQ(awaited.runs, 1);
}

// The other thread holds a device lock, which comes before the VM lock, and waits for the latter.
TEST_F(PollQEVTest, ANestedWaitGivesTheVMLockUpForADeviceLock) {
    LockingOn();
    // Rank 301 lies before the VM lock's 1000, so Call wants this lock first, although the thread
    // already holds the VM lock.
    std::unique_ptr<MXUserRecLock> device(MXUser_CreateRecLock("device", 301));
    PollExitFlag done = false;
    std::atomic<bool> deviceHeld = false;
    Probe probe([&] {
        EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(device.get()));
        EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(vmLock_.get()));
        done = true;
    });
    MXUser_AcquireRecLock(vmLock_.get());
    // Acquired twice on purpose: the lock is recursive, and to let the other thread through, both
    // holds have to be given up for a while.
    MXUser_AcquireRecLock(vmLock_.get());
    std::thread other([&] {
        RecLockScope first(device.get());
        deviceHeld = true;
        RecLockScope second(vmLock_.get());
    });
    // The loop mustn't start before the other thread has the device lock, or the conflict might
    // not arise.
    while (!deviceHeld) {
        std::this_thread::yield();
    }
    Poll_CallbackRTime(Probe::Run, &probe, 0, false, device.get());
    // Needs the device lock, whose holder waits for the VM lock. It can finish only if the VM lock
    // is given up meanwhile and taken back before the callback, which checks that both are held.
    Poll_Loop(true, &done, PollClassMain);
    other.join();
    // Two releases must match the two acquisitions: after the first the lock is still held, after
    // the second it isn't. So the loop gave back exactly as many holds as it had taken away.
    MXUser_ReleaseRecLock(vmLock_.get());
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(vmLock_.get()));
    MXUser_ReleaseRecLock(vmLock_.get());
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(vmLock_.get()));
}

}  // namespace
