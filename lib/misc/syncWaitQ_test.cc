#include "lib/misc/syncWaitQ.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <new>
#include <thread>
#include <utility>
#include <vector>

#include "lib/misc/host/eventfd.h"
#include "lib/misc/posix.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

bool haveEventfd = true;
int pipeError = 0;
// Run once.
std::function<void()> beforeMkfifo;
thread_local std::function<void()> beforeOpen;

}  // namespace

int Eventfd_Create(uint32_t initialValue, int flags) {
    if (!haveEventfd) {
        errno = ENOSYS;
        return -1;
    }
    return eventfd(initialValue, flags);
}

int Posix_Open(const std::string& path, int flags, mode_t mode) {
    if (const auto hook = std::exchange(beforeOpen, nullptr)) {
        hook();
    }
    return open(path.c_str(), flags, mode);
}

extern "C" int pipe(int ends[2]) noexcept {
    if (pipeError != 0) {
        errno = pipeError;
        return -1;
    }
    return pipe2(ends, 0);
}

extern "C" int mkfifo(const char* path, mode_t mode) noexcept {
    if (const auto hook = std::exchange(beforeMkfifo, nullptr)) {
        hook();
    }
    return mknod(path, S_IFIFO | mode, 0);
}

namespace {

bool IsReadable(int fd, int timeoutMs = 0) {
    pollfd handle = {.fd = fd, .events = POLLIN};
    return poll(&handle, 1, timeoutMs) == 1 && (handle.revents & POLLIN) != 0;
}

enum class Kind { kEventfd, kPipe, kNamed };

class SyncWaitQTest : public testing::TestWithParam<Kind> {
  protected:
    SyncWaitQTest() {
        haveEventfd = GetParam() != Kind::kPipe;
        EXPECT_TRUE(SyncWaitQ_Init(&queue_, GetParam() == Kind::kNamed ? path_ : ""));
    }
    ~SyncWaitQTest() override {
        SyncWaitQ_Destroy(&queue_);
        EXPECT_TRUE(std::filesystem::is_empty(directory_.Path()));
        haveEventfd = true;
        pipeError = 0;
    }

    const TestDirectory directory_;
    const std::string path_ = directory_.Path("queue");
    SyncWaitQ queue_;
};
INSTANTIATE_TEST_SUITE_P(Kinds, SyncWaitQTest,
                         testing::Values(Kind::kEventfd, Kind::kPipe, Kind::kNamed));

TEST_P(SyncWaitQTest, WakesThoseWhoWaitAndNobodyElse) {
    EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_));
    std::vector<int> waiters;
    for (size_t round = 0; round < 3; round++) {
        waiters.push_back(SyncWaitQ_Add(&queue_));
        waiters.push_back(SyncWaitQ_Add(&queue_));
        for (size_t i = 0; i < waiters.size(); i++) {
            EXPECT_EQ(IsReadable(waiters[i]), i < 2 * round) << i << " in round " << round;
        }
        EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_));
        EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_));
        for (int fd : waiters) {
            EXPECT_TRUE(IsReadable(fd));
        }
    }
    for (int fd : waiters) {
        EXPECT_TRUE(SyncWaitQ_Remove(&queue_, fd));
    }
    EXPECT_FALSE(SyncWaitQ_Remove(&queue_, waiters[0]));
}

// Waiters add themselves again while the wake-up before is still under way. No later wake-up makes
// up for a lost one, since the next comes only when all have seen the last.
TEST_P(SyncWaitQTest, LosesNoWakeUpBesideAdds) {
    constexpr int kWaiters = 3;
    constexpr int kRounds = 3000;
    std::atomic<int> work = 0;
    std::atomic<int> seen = 0;
    std::atomic<bool> lost = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < kWaiters; i++) {
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds && !lost;) {
                const int fd = SyncWaitQ_Add(&queue_);
                if (work == round && !IsReadable(fd, 20'000)) {
                    lost = true;
                }
                if (work != round) {
                    round++;
                    seen++;
                }
                SyncWaitQ_Remove(&queue_, fd);
            }
        });
    }
    for (int round = 1; round <= kRounds && !lost; round++) {
        work = round;
        EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_));
        while (seen != round * kWaiters && !lost) {
            std::this_thread::yield();
        }
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_FALSE(lost);
}

TEST_P(SyncWaitQTest, EndsTheProcessWithoutDescriptors) {
    const auto addWithoutDescriptors = [&] {
        const rlimit allTaken = {.rlim_cur = 3, .rlim_max = 3};
        setrlimit(RLIMIT_NOFILE, &allTaken);
        static_cast<void>(SyncWaitQ_Add(&queue_));
    };
    EXPECT_DEATH(addWithoutDescriptors(),
                 "SyncWaitQPanicOnFdLimit: Too many file descriptors are in use by the process");
    std::filesystem::remove(path_ + ".0");  // which the process that ended has left
}

class SyncWaitQOnPipe : public SyncWaitQTest {};
INSTANTIATE_TEST_SUITE_P(Kinds, SyncWaitQOnPipe, testing::Values(Kind::kPipe));

TEST_P(SyncWaitQOnPipe, WakesAfterAFailure) {
    const int fd = SyncWaitQ_Add(&queue_);
    const auto wakeUpWithoutDescriptors = [&] {
        pipeError = ENFILE;
        static_cast<void>(SyncWaitQ_WakeUp(&queue_));
    };
    EXPECT_DEATH(wakeUpWithoutDescriptors(), "The system limit on the total number of open files");
    pipeError = ENOMEM;
    EXPECT_FALSE(SyncWaitQ_WakeUp(&queue_));
    EXPECT_FALSE(IsReadable(fd));
    pipeError = 0;
    EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_));
    EXPECT_TRUE(IsReadable(fd));
    SyncWaitQ_Remove(&queue_, fd);
}

class SyncWaitQNamed : public SyncWaitQTest {};
INSTANTIATE_TEST_SUITE_P(Kinds, SyncWaitQNamed, testing::Values(Kind::kNamed));

TEST_P(SyncWaitQNamed, AddSeesAWakeUpThatOvertakesIt) {
    const int early = SyncWaitQ_Add(&queue_);
    beforeMkfifo = [&] { EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_)); };
    const int overtaken = SyncWaitQ_Add(&queue_);
    EXPECT_TRUE(IsReadable(early));
    EXPECT_TRUE(IsReadable(overtaken));
    EXPECT_TRUE(std::filesystem::is_empty(directory_.Path()));
    SyncWaitQ_Remove(&queue_, early);
    SyncWaitQ_Remove(&queue_, overtaken);
}

// The Add finds the sequence changed and removes the FIFO before the wake-up has opened it.
TEST_P(SyncWaitQNamed, AddThatOvertakesAWakeUpForgetsNobody) {
    const int early = SyncWaitQ_Add(&queue_);
    std::atomic<bool> atOpen = false;
    std::atomic<bool> added = false;
    std::thread waker;
    beforeMkfifo = [&] {
        waker = std::thread([&] {
            beforeOpen = [&] {
                atOpen = true;
                atOpen.notify_one();
                added.wait(false);
            };
            EXPECT_TRUE(SyncWaitQ_WakeUp(&queue_));
        });
        atOpen.wait(false);
    };
    const int late = SyncWaitQ_Add(&queue_);
    added = true;
    added.notify_one();
    waker.join();
    EXPECT_TRUE(IsReadable(early));
    EXPECT_TRUE(IsReadable(late));
    SyncWaitQ_Remove(&queue_, early);
    SyncWaitQ_Remove(&queue_, late);
}

TEST_P(SyncWaitQNamed, WakesOtherProcesses) {
    void* const memory =
        mmap(nullptr, sizeof(SyncWaitQ), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    SyncWaitQ* const shared = new (memory) SyncWaitQ;
    ASSERT_TRUE(SyncWaitQ_Init(shared, path_));
    const pid_t child = fork();
    if (child == 0) {
        _exit(IsReadable(SyncWaitQ_Add(shared), 20'000) ? 0 : 1);
    }
    while (!std::filesystem::exists(path_ + ".0") && waitpid(child, nullptr, WNOHANG) == 0) {
        std::this_thread::yield();
    }
    EXPECT_TRUE(SyncWaitQ_WakeUp(shared));
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    shared->~SyncWaitQ();
    munmap(memory, sizeof(SyncWaitQ));
}

TEST_P(SyncWaitQNamed, LeavesOtherFilesAlone) {
    const std::string other = directory_.Path("other");
    std::ofstream(other) << "text";
    const std::string fifo = path_ + ".0";
    for (const bool link : {false, true}) {
        link ? std::filesystem::create_symlink(other, fifo)
             : std::filesystem::create_hard_link(other, fifo);
        SyncWaitQ queue;
        ASSERT_TRUE(SyncWaitQ_Init(&queue, path_));
        EXPECT_EQ(SyncWaitQ_Add(&queue), -1);
        EXPECT_FALSE(SyncWaitQ_WakeUp(&queue));
        std::ifstream file(other);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "text");
        EXPECT_TRUE(std::filesystem::remove(fifo));
    }
    std::filesystem::remove(other);
}

}  // namespace
