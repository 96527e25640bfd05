/*
 * Drives the library with real threads and a real poll loop, the test thread playing the loop.
 * Work and completions are local closures passed by address through Call, so a test has to see its
 * items finish before it returns. Pass gives completions their turn; the Worker_Wait functions run
 * them on the waiting thread instead. Each group is freed before the fixture's Worker_Exit, which
 * would otherwise end the process.
 */
#include "lib/workerLib/workerLib.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/pollDefault/pollDefault.h"

using testing::ElementsAre;

namespace {

using Function = std::function<void()>;
// Adapts a closure to WorkerFn. Only the address is queued, so the closure must outlive the item,
// and several items may share one.
void Call(void* function) { (*static_cast<Function*>(function))(); }

void Pass(uint32_t timeoutUs = 0) { Poll_LoopTimeout(false, nullptr, PollClassMain, timeoutUs); }

// The poll loop starts before the library and ends after it, because Worker_Init and Worker_Exit
// add and remove a poll callback. The completion lock is the fixture's own, which lets tests hold
// it or ask who does; as a member it outlives the library.
class Worker : public testing::Test {
  protected:
    static void SetUpTestSuite() { VThread_Init("test"); }
    void SetUp() override {
        PollDefault_Init();
        ASSERT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, lock_.get()));
    }
    void TearDown() override {
        Worker_Exit();
        Poll_Exit();
    }
    std::unique_ptr<MXUserRecLock> lock_{MXUser_CreateRecLock("completion", 1000)};
};

TEST_F(Worker, RunsAsManyItemsAtOnceAsTheQuotaAllows) {
    for (const int quota : {1, 3}) {
        std::atomic<int> now = 0, most = 0, done = 0;
        Function work = [&] {
            const int running = ++now;
            // Raises `most` to `running` unless another thread has stored more; a failed exchange
            // reloads `seen`.
            for (int seen = most; seen < running && !most.compare_exchange_weak(seen, running);) {
            }
            // All that may run together meet here.
            while (most < quota) {
                // With quota 3, no item leaves until three have been inside at once. Too few
                // threads would hang here, too many would push `most` past the quota.
                std::this_thread::yield();
            }
            now--;
        };
        Function count = [&] { done++; };
        WorkerGroup* const group = Worker_CreateGroup(quota, 0, __func__);
        for (int i = 0; i < 3 * quota; i++) {
            Worker_Dispatch(group, 0, Call, &work, Call, &count);
        }
        while (done < 3 * quota) {
            Pass(1'000'000);
        }
        EXPECT_EQ(most, quota);
        // All 3 * quota completions have run, and a worker lowers the group's running count before
        // it queues a completion, so Worker_FreeGroup finds it at 0.
        Worker_FreeGroup(group);
    }
}

TEST_F(Worker, GroupsDontWaitForEachOther) {
    for (int round = 0; round < 100; round++) {
        std::atomic<bool> second = false;
        // Blocks its worker until the other group's item runs, so a single shared thread would
        // never get further. The second dispatch creates another thread if needed: with one
        // thread, the budget is at least 2 and, with the first item running, 1 startable item
        // exceeds 1 - 1 = 0 free threads.
        Function waits = [&] { second.wait(false); };
        Function ends = [&] {
            second = true;
            second.notify_all();
        };
        WorkerGroup* const groups[] = {Worker_CreateGroup(1, 0, "first"),
                                       Worker_CreateGroup(1, 0, "second")};
        std::atomic<bool> done = false;
        Function finished = [&] { done = true; };
        Worker_Dispatch(groups[0], 0, Call, &waits, Call, &finished);
        Worker_Dispatch(groups[1], 0, Call, &ends, nullptr, nullptr);
        while (!done) {
            Pass(1'000'000);
        }
        // This item has no completion to tell of its end, and its worker may still count as
        // running after `second` is set. Freeing the group then would fail the VERIFY in
        // Worker_FreeGroup.
        Worker_WaitGroup(groups[1]);
        Worker_FreeGroup(groups[0]);
        Worker_FreeGroup(groups[1]);
    }
}

TEST_F(Worker, CompletionsRunInTheLoopUnderTheirLock) {
    WorkerGroup* const group = Worker_CreateGroup(1, 0, __func__);
    const auto loopThread = std::this_thread::get_id();
    // Needs no lock of its own: only the loop thread touches it.
    std::vector<int> order;
    Function work = [&] {
        EXPECT_NE(std::this_thread::get_id(), loopThread);
        EXPECT_TRUE(Worker_IsWorkerThread(VThread_CurID()));
    };
    std::vector<Function> completions;
    for (int i = 0; i < 4; i++) {
        completions.push_back([&, i] {
            EXPECT_EQ(std::this_thread::get_id(), loopThread);
            EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock_.get()));
            order.push_back(i);
        });
    }
    for (Function& completion : completions) {
        Worker_Dispatch(group, 0, Call, &work, Call, &completion);
    }
    while (order.size() < completions.size()) {
        Pass(1'000'000);
    }
    // A quota of 1 makes the work finish in dispatch order, and completions keep the order of
    // finishing.
    EXPECT_THAT(order, ElementsAre(0, 1, 2, 3));
    EXPECT_FALSE(Worker_IsWorkerThread(VThread_CurID()));
    // Nothing is pending, active or completed any more, so the wait reports that it had nothing to
    // do.
    EXPECT_FALSE(Worker_WaitGroup(group));
    Worker_FreeGroup(group);
}

TEST_F(Worker, WaitsRunWhatHasNotStarted) {
    struct Dispatched {
        WorkerGroup* group;
        uint64_t tag;
        WorkItem* item;
    };
    const struct {
        const char* name;
        uint32_t flags;
        bool (*wait)(const Dispatched&);
        int items;  // of two
        int completions;
    } cases[] = {
        {"group", 0, [](const Dispatched& d) { return Worker_WaitGroup(d.group); }, 2, 2},
        {"work only", WorkerGroupNoCompletionInWait,
         [](const Dispatched& d) { return Worker_WaitGroup(d.group); }, 2, 0},
        {"tag", 0, [](const Dispatched& d) { return Worker_WaitTag(d.tag); }, 1, 1},
        {"item", 0, [](const Dispatched& d) { return Worker_WaitItem(d.item); }, 1, 1},
    };
    for (const auto& c : cases) {
        // Plain ints are enough, as work and completions all run on this thread.
        int items = 0, completions = 0;
        Function work = [&] { items++; };
        Function done = [&] { completions++; };
        // No quota: workers leave the group alone.
        WorkerGroup* const group = Worker_CreateGroup(0, c.flags, c.name);
        const uint64_t tag = Worker_NewTag();
        // Gets a tag of its own, so that the tag and item waits must pass over this older item and
        // run only the second.
        Worker_Dispatch(group, Worker_NewTag(), Call, &work, Call, &done);
        WorkItem* const item = Worker_Dispatch(group, tag, Call, &work, Call, &done);
        Pass();
        EXPECT_EQ(items, 0) << c.name;
        EXPECT_TRUE(c.wait({group, tag, item})) << c.name;
        EXPECT_EQ(items, c.items) << c.name;
        EXPECT_EQ(completions, c.completions) << c.name;
        // Runs what the narrower waits left. With WorkerGroupNoCompletionInWait the two
        // completions still remain after it, and the Pass below runs them.
        Worker_WaitGroup(group);
        Pass();
        EXPECT_EQ(items, 2) << c.name;
        EXPECT_EQ(completions, 2) << c.name;
        Worker_FreeGroup(group);
    }
}

// Whoever waits may free what the completion uses.
TEST_F(Worker, WaitsForACompletionThatHasBegun) {
    for (int round = 0; round < 100; round++) {
        WorkerGroup* const group = Worker_CreateGroup(1, 0, __func__);
        std::atomic<bool> begun = false, ended = false;
        Function work = [] {};
        Function done = [&] {
            begun = true;
            begun.notify_all();
            // Gives the waiter a chance to enter Worker_WaitGroup between `begun` and `ended`.
            std::this_thread::yield();
            ended = true;
        };
        Worker_Dispatch(group, 0, Call, &work, Call, &done);
        std::thread waiter([&] {
            begun.wait(false);
            // The item has already left the library's queues, so no search finds it. The wait
            // holds only because it takes the completion lock, which the loop thread keeps until
            // the completion returns.
            Worker_WaitGroup(group);
            EXPECT_TRUE(ended);
        });
        while (!ended) {
            Pass(1'000'000);
        }
        waiter.join();
        Worker_FreeGroup(group);
    }
}

// The work ends only when another thread gets the lock, in the one case of an item that runs and in
// the other of one that the waiting thread runs itself.
TEST_F(Worker, PatientWaitsLetOthersHaveTheCompletionLock) {
    // With quota 1 a worker runs the item while the waiter sleeps; with quota 0 the waiter has to
    // run it, after giving up the lock.
    for (const uint32_t quota : {1, 0}) {
        std::atomic<bool> answered = false, completed = false;
        Function work = [&] { answered.wait(false); };
        Function done = [&] { completed = true; };
        WorkerGroup* const group = Worker_CreateGroup(quota, 0, __func__);
        const uint64_t tag = Worker_NewTag();
        // Held twice, so the wait must give up both holds before `host` can get in.
        RecLockScope outer(lock_.get()), inner(lock_.get());
        Worker_Dispatch(group, tag, Call, &work, Call, &done);
        std::thread host([&] {
            const RecLockScope scope(lock_.get());
            answered = true;
            answered.notify_all();
        });
        {
            const WorkerPatientWaits patientWaits;
            EXPECT_TRUE(Worker_WaitTag(tag));
        }
        EXPECT_TRUE(completed);
        inner.Release();
        // Still held after one release, which shows that the wait took both holds back.
        EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock_.get()));
        outer.Release();
        host.join();
        Worker_FreeGroup(group);
    }
}

TEST_F(Worker, LosesNothingUnderLoad) {
    constexpr int kItems = 5000;
    std::atomic<int> worked = 0;
    int completed = 0;
    Function work = [&] { worked++; };
    Function done = [&] { completed++; };
    std::vector<std::thread> threads;
    for (int t = 0; t < 3; t++) {
        threads.emplace_back([&, t] {
            // Quotas of 1, 2 and 3, so up to six items run in parallel.
            WorkerGroup* const group = Worker_CreateGroup(t + 1, 0, __func__);
            for (int i = 0; i < kItems; i++) {
                Worker_Dispatch(group, i % 7, Call, &work, Call, &done);
                if (i % 500 == 0) {
                    // The tags 0 to 6 are shared by the three groups, so this also waits for, and
                    // runs, items of the other threads.
                    Worker_WaitTag(i % 7);
                }
            }
            Worker_WaitGroup(group);
            Worker_FreeGroup(group);
        });
    }
    while (true) {
        Pass(1000);
        // `completed` is a plain int that completions change under this lock, on whichever thread
        // runs them. The scope ends with the loop body, so the lock is free again before the
        // joins; the threads need it to finish their waits.
        RecLockScope hold(lock_.get());
        if (completed == 3 * kItems) {
            break;
        }
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(worked, 3 * kItems);
}

TEST_F(Worker, ExitWithAGroupLeftEndsTheProcess) {
    // The child process runs the test afresh instead of forking a process that already has worker
    // threads. The group exists only there, so the parent's TearDown can still exit normally.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_DEATH(
        {
            Worker_CreateGroup(1, 0, __func__);
            Worker_Exit();
        },
        "WorkerGroup circular list is not empty during Worker_Exit");
}

// Without the fixture, whose SetUp would already have started the library.
TEST(WorkerInit, FailsWithoutAThreadAndLeavesNothing) {
    PollDefault_Init();
    const auto refuse = [](WorkerFn, void*, VThreadID*) { return false; };
    EXPECT_FALSE(Worker_Init(refuse, VThread_DestroyThread, nullptr));
    // A callback left behind in the poll loop could run here, after the library is deleted. The
    // second Worker_Init also verifies that no library remains.
    Pass();
    ASSERT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
    Worker_Exit();
    Poll_Exit();
}

}  // namespace
