// What holds for every asynchronous manager: each byte arrives, each completion runs once.
#include <algorithm>
#include <numeric>
#include <random>
#include <thread>

#include "lib/aioManagers/testing/managerTest.h"

namespace {

// A manager by its registered name, and the flags that Open adds to reading and writing.
struct Kind {
    const char* manager;
    uint32_t flags;
};

class AsyncManager : public ManagerTest, public testing::WithParamInterface<Kind> {
  protected:
    void SetUp() override {
        file_ = Open(GetParam().manager, GetParam().flags);
        // Open gives null only where the failure was tolerable, so the test is skipped instead of
        // failing.
        if (file_ == nullptr) {
            GTEST_SKIP() << "no direct I/O here";
        }
    }
    // The file goes first; the base class's destructor then shuts down the managers.
    void TearDown() override { file_.reset(); }

    // Moves one sector of 512 bytes. sizeof(Sector) is 4096 because of its alignment, so the entry
    // has more room than the request uses.
    void Queue(bool write, uint64_t sector, Sector* data, uint32_t id) {
        const iovec entry = {data, sizeof(Sector)};
        EXPECT_EQ(AIOMgr_Queue(
                      file_.get(),
                      {{&entry, 1}, write, sector * 512, 512, id, Completions::Add, &completions_}),
                  AIOMGR_PENDING);
    }

    std::unique_ptr<AIOHandle> file_;
};

INSTANTIATE_TEST_SUITE_P(, AsyncManager,
                         testing::Values(Kind{"Generic", 0}, Kind{"Generic", FIO_DIRECT},
                                         Kind{"Linux", 0}),
                         [](const auto& info) {
                             // The flags in the name keep the two kinds of "Generic" apart, as
                             // test names must be unique.
                             return info.param.manager + std::to_string(info.param.flags);
                         });

// Runs of sectors in random order, from lists of any shape at any address, all at the same time.
TEST_P(AsyncManager, MovesEveryByteToItsPlace) {
    constexpr size_t kRuns = 400;  // more than the kernel takes at once
    std::minstd_rand random(1);
    std::vector<uint64_t> offsets;
    uint64_t end = 0;
    // Run i covers the bytes from offsets[i] up to offsets[i + 1], hence the extra offset after
    // the loop. Random remainders 2 and 0 give runs of 1536 and 512 bytes and the offsets 0, 1536
    // and 2048. Whole sectors keep the runs valid for direct I/O too.
    for (size_t i = 0; i < kRuns; i++) {
        offsets.push_back(end);
        end += 512 * (1 + random() % 20);
    }
    offsets.push_back(end);
    std::string disk(end, '\0');
    std::generate(disk.begin(), disk.end(), [&] { return static_cast<char>(random()); });
    std::string read(end, '\0');
    std::vector<uint32_t> order(kRuns);
    std::iota(order.begin(), order.end(), 0);

    // All writes complete before the first read is queued, since RunUntil ends each pass.
    for (const bool write : {true, false}) {
        std::shuffle(order.begin(), order.end(), random);
        completions_.rows.clear();
        for (const uint32_t i : order) {
            // Both strings are lvalues of one type, so this picks the string itself and not a
            // copy, which would be gone before the request runs.
            char* const data = (write ? disk : read).data() + offsets[i];
            const size_t size = offsets[i + 1] - offsets[i];
            std::vector<iovec> entries;
            // Pieces of 1 to 3000 bytes, the last one cut to fit: a run of 1024 bytes may become
            // 701 and 323. Neither addresses nor lengths are aligned, so direct I/O can't use this
            // memory as it is.
            for (size_t done = 0; done < size;) {
                const size_t length = std::min<size_t>(size - done, 1 + random() % 3000);
                entries.push_back({data + done, length});
                done += length;
            }
            // `entries` dies at the end of this turn while the request is still pending, so the
            // manager has to keep its own copy of the list.
            ASSERT_EQ(AIOMgr_Queue(file_.get(), {entries, write, offsets[i], size, i,
                                                 Completions::Add, &completions_}),
                      AIOMGR_PENDING);
        }
        RunUntil(kRuns);
        // Completions may come in any order. Once sorted, row i must carry id i, so a request that
        // is missing or completed twice shows up as a mismatch.
        std::sort(completions_.rows.begin(), completions_.rows.end(),
                  [](const auto& a, const auto& b) { return a.id < b.id; });
        for (uint32_t i = 0; i < kRuns; i++) {
            const Completions::Row expected = {i, offsets[i + 1] - offsets[i], AIOMGR_SUCCESS};
            EXPECT_EQ(completions_.rows[i], expected) << i;
        }
    }
    // Compared as a bool, which keeps the random bytes out of the failure message.
    EXPECT_TRUE(read == disk);
    // Nothing is pending any more, so there is nothing to wait for.
    EXPECT_FALSE(AIOMgr_Wait(file_.get()));
}

TEST_P(AsyncManager, WaitsCompleteWhatTheyWaitFor) {
    Sector data[100] = {};
    for (int round = 0; round < 20; round++) {
        completions_.rows.clear();
        for (uint32_t i = 0; i < 100; i++) {
            Queue(true, i, &data[i], i);
        }
        // Neither the first nor the last id queued, and not in queueing order. No poll loop runs
        // before the check, so the wait itself must have run both completions.
        const uint32_t ids[] = {98, 3};
        EXPECT_TRUE(AIOMgr_Wait(file_.get(), ids));
        for (const uint32_t id : ids) {
            EXPECT_TRUE(std::any_of(completions_.rows.begin(), completions_.rows.end(),
                                    [=](const auto& row) { return row.id == id; }));
        }
        RunUntil(100);  // the rest still reaches the poll loop
        // RunUntil only ensures at least 100 rows; a completion that ran twice would make more.
        EXPECT_EQ(completions_.rows.size(), 100);
    }
}

TEST_P(AsyncManager, ClosingCompletesEverything) {
    Sector data[100] = {};
    for (uint32_t i = 0; i < 100; i++) {
        Queue(true, i, &data[i], i);
    }
    // The handle is released to the close, so TearDown finds nothing left to close. The count is
    // checked without polling: the close itself has to run what is pending, while `data` still
    // exists.
    EXPECT_EQ(AIOMgr_Close(file_.release()), AIOMGR_SUCCESS);
    EXPECT_EQ(completions_.rows.size(), 100);
}

TEST_P(AsyncManager, StartedSyncsTellHowTheyWent) {
    EXPECT_EQ(AIOMgr_StartSync(file_.get(), Completions::Add, &completions_), AIOMGR_PENDING);
    RunUntil(1);
    // A sync reports id 0 and no bytes, only its result.
    EXPECT_EQ(completions_.rows, (std::vector<Completions::Row>{{0, 0, AIOMGR_SUCCESS}}));

    AIOHandle* device;  // which has nothing to sync
    ASSERT_EQ(AIOMgr_Open(&device, "/dev/null", FIO_READ | FIO_WRITE, FIO_ACT_OPEN, "Generic"),
              AIOMGR_SUCCESS);
    const std::unique_ptr<AIOHandle> owner(device);
    EXPECT_EQ(AIOMgr_StartSync(device, Completions::Add, &completions_), AIOMGR_PENDING);
    // The row of the first sync is still there, so the second makes two. fsync fails with EINVAL
    // on a device like this one.
    RunUntil(2);
    EXPECT_EQ(completions_.rows[1].result, AIOMgr_ErrorFromErrno(EINVAL));
}

TEST_P(AsyncManager, ForcedSyncModeIsDoneAtOnce) {
    Sector data = {};
    Queue(true, 0, &data, 1);
    // Turning the mode on completes the pending write before the call returns, which is why no
    // polling precedes the check.
    AIOMgr_ForceSyncMode(file_.get(), true);
    EXPECT_EQ(completions_.rows.size(), 1);
    // In this mode the completion runs inside the call, which nevertheless returns AIOMGR_PENDING
    // as Queue expects.
    Queue(false, 0, &data, 2);
    EXPECT_EQ(completions_.rows.size(), 2);
    AIOMgr_ForceSyncMode(file_.get(), false);
    // Only sector 0 was written, so the file ends at byte 512 and a read of sector 1 begins right
    // there: no bytes, and the end of the file as result.
    Queue(false, 1, &data, 3);
    RunUntil(3);
    EXPECT_EQ(completions_.rows[2], (Completions::Row{3, 0, AIOMGR_END_OF_FILE}));
}

// A completion may queue and wait, as does one that tries a failed request again.
TEST_P(AsyncManager, CompletionsMayQueueAndWait) {
    struct Chain {
        AIOHandle* file;
        Sector data = {};
        // Counts calls of Next, not requests: the first call is made by hand, so 49 requests
        // follow.
        int left = 50;

        static void Next(void* data, uint32_t id, uint64_t, AIOMgrError) {
            auto* const chain = static_cast<Chain*>(data);
            if (--chain->left <= 0) {
                return;
            }
            const iovec entry = {&chain->data, 512};
            EXPECT_EQ(AIOMgr_Queue(chain->file, {{&entry, 1}, true, 0, 512, id + 1, Next, data}),
                      AIOMGR_PENDING);
            // True for the ids 5, 15, 25, 35 and 45. The next request is already queued, so the
            // wait can run Next again inside this call.
            if (id % 10 == 5) {
                AIOMgr_Wait(chain->file);
            }
        }
    } chain = {file_.get()};
    Chain::Next(&chain, 0, 0, AIOMGR_SUCCESS);
    while (chain.left > 0) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
    }
    EXPECT_FALSE(AIOMgr_Wait(file_.get()));
}

// Threads that queue and wait while the poll loop completes too.
TEST_P(AsyncManager, ServesManyThreads) {
    std::atomic<int> completed = 0;
    std::atomic<int> running = 4;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; t++) {
        threads.emplace_back([&, t] {
            // Each thread writes its own sector from its own stack, so its last wait must see its
            // requests through before it ends.
            Sector data = {};
            const iovec entry = {&data, 512};
            const auto count = [](void* counter, uint32_t, uint64_t, AIOMgrError result) {
                EXPECT_EQ(result, AIOMGR_SUCCESS);
                // The completion may run on whichever thread waits or polls, hence the atomic
                // counter.
                ++*static_cast<std::atomic<int>*>(counter);
            };
            for (uint32_t i = 0; i < 100; i++) {
                EXPECT_EQ(AIOMgr_Queue(file_.get(),
                                       {{&entry, 1}, true, t * 512u, 512, i, count, &completed}),
                          AIOMGR_PENDING);
                // Waits for the ids 0, 8, 16 and so on up to 96. Other threads use the same ids on
                // the same handle at the same time.
                if (i % 8 == 0) {
                    AIOMgr_Wait(file_.get(), {{i}});
                }
            }
            AIOMgr_Wait(file_.get());
            running--;
        });
    }
    // A short timeout lets the loop notice soon that the last thread is done, even when no
    // completion wakes it.
    while (running > 0) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1000);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    AIOMgr_Wait(file_.get());
    // Four threads with 100 requests each.
    EXPECT_EQ(completed, 400);
}

// The poll loop must learn of every answer, though somebody who waits collects some meanwhile. Each
// round ends without him, when nothing else would wake the loop any more.
TEST_P(AsyncManager, ChainsGoOnWhileOthersWait) {
    struct Chain {
        AIOHandle* file;
        Sector data = {};
        int left = 0;

        static void Next(void* data, uint32_t id, uint64_t, AIOMgrError result) {
            EXPECT_EQ(result, AIOMGR_SUCCESS);
            auto* const chain = static_cast<Chain*>(data);
            if (--chain->left > 0) {
                const iovec entry = {&chain->data, 512};
                EXPECT_EQ(AIOMgr_Queue(chain->file, {{&entry, 1}, true, 0, 512, id, Next, data}),
                          AIOMGR_PENDING);
            }
        }
    } chain = {file_.get()};
    // A second handle on the same file. The waiter writes sector 1 through it, while the chain
    // stays in sector 0.
    const std::unique_ptr<AIOHandle> other = Open(GetParam().manager, GetParam().flags);
    for (int round = 0; round < 100; round++) {
        std::thread waiter([&] {
            Sector data = {};
            const iovec entry = {&data, 512};
            const auto ignore = [](void*, uint32_t, uint64_t, AIOMgrError) {};
            for (int i = 0; i < 3; i++) {
                EXPECT_EQ(
                    AIOMgr_Queue(other.get(), {{&entry, 1}, true, 512, 512, 1, ignore, nullptr}),
                    AIOMGR_PENDING);
                AIOMgr_Wait(other.get());
            }
        });
        // The call by hand takes one off, so 19 requests make up a round.
        chain.left = 20;
        Chain::Next(&chain, 0, 0, AIOMGR_SUCCESS);
        while (chain.left > 0) {
            // The timeout is much longer than elsewhere, so that a missed wake-up stalls the test
            // visibly instead of being covered by the next timeout.
            Poll_LoopTimeout(false, nullptr, PollClassMain, 600'000'000);
        }
        // The waiter has to end before the next round starts one of its own.
        waiter.join();
    }
}

}  // namespace
