/*
 * Runs the thread functions on real threads and checks what these threads saw of themselves: name,
 * id, stack, signal mask and priority. Results travel through locals of the test, whose address
 * the new thread gets as its client data; the test reads them after VThread_DestroyThread has
 * waited for the thread's end, so they need no lock. A replacement of Log collects the main
 * thread's messages for comparison. The last test ends whole processes, and does so in child
 * processes of its own.
 */
#include "lib/thread/vthread.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <string>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"

namespace {

std::string logged;  // by the main thread while a test runs

}  // namespace

// The log goes to the test.
void Log(const char* format, ...) {
    // Set by the first call, whichever thread makes it. Calls from other threads return before
    // they touch `logged`, which is why it has no lock.
    static const pthread_t mainThread = pthread_self();
    if (pthread_self() != mainThread) {
        return;
    }
    va_list args;
    va_start(args, format);
    char line[256];
    vsnprintf(line, sizeof line, format, args);
    va_end(args);
    logged += line;
}

namespace {

// Runs `body` on a new thread and returns once that has ended.
template <typename Body>
void RunOnThread(const char* name, Body body) {
    // `body` stays on the caller's stack and the thread gets only its address. That works because
    // VThread_DestroyThread doesn't return before the thread has ended. A failed start returns
    // from this helper alone; the test that called it goes on.
    VThreadID id = 0;
    ASSERT_TRUE(
        VThread_CreateThread([](void* data) { (*static_cast<Body*>(data))(); }, &body, name, &id));
    VThread_DestroyThread(id);
}

TEST(VThread, HasANameAnIdAndItsStack) {
    VThread_Init("qev");
    VThread_Init("later");
    EXPECT_EQ(VThread_BaseName(), "qev");
    EXPECT_STREQ(VThread_CurName(), "qev");
    const int64_t stackBefore = VThread_TotalStackSize();

    // The creating call writes `fromCreate` while the new thread may already be writing the other
    // fields, so the two ids have a field each.
    struct Seen {
        VThreadID fromCreate = 0;
        VThreadID id = 0;
        std::string name, kernelName;
        int64_t totalStack = 0;
        bool ownLocal = false, foreignLocal = true;
    } seen;
    ASSERT_TRUE(VThread_CreateThreadWithStackSize(
        [](void* data) {
            Seen& seen = *static_cast<Seen*>(data);
            char kernelName[16];
            prctl(PR_GET_NAME, kernelName);
            seen.kernelName = kernelName;
            seen.id = VThread_CurID();
            seen.name = VThread_CurName();
            seen.totalStack = VThread_TotalStackSize();
            seen.ownLocal = VThread_IsAddrOnStack(kernelName);
            // `data` points to `seen` on the main thread's stack, so it must count as foreign
            // here, while the local array is the thread's own.
            seen.foreignLocal = VThread_IsAddrOnStack(data);
        },
        &seen, "a name of many more than 31 characters", 1 << 20, &seen.fromCreate));
    // Until the thread is destroyed only `fromCreate` may be read, as the thread may still be
    // filling in the rest.
    const VThreadID id = seen.fromCreate;
    VThread_DumpThreads();
    EXPECT_THAT(logged,
                testing::HasSubstr("VTHREAD   name=a name of many more than 31 cha VThreadID=" +
                                   std::to_string(id) + "\n"));
    VThread_DestroyThread(id);

    EXPECT_EQ(seen.id, id);
    EXPECT_EQ(seen.name, "a name of many more than 31 cha");
    // The kernel keeps 15 characters and a null: "qev-" takes 4 of them, which leaves 11 for "a
    // name of m".
    EXPECT_EQ(seen.kernelName, "qev-a name of m");
    EXPECT_EQ(seen.totalStack, stackBefore + (1 << 20));
    EXPECT_EQ(VThread_TotalStackSize(), stackBefore);
    EXPECT_TRUE(seen.ownLocal);
    EXPECT_FALSE(seen.foreignLocal);

    // Without this the id from the first dump would still be found.
    logged.clear();
    VThread_DumpThreads();
    EXPECT_THAT(logged, testing::Not(testing::HasSubstr(std::to_string(id))));
}

TEST(VThread, WithoutANameIsCalledByItsKernelId) {
    std::string name, cleared;
    RunOnThread(nullptr, [&] {
        // The kernel's id can only be asked for on the thread itself, so it is put behind the name
        // for the comparison below.
        name = VThread_CurName() + std::string(" ") + std::to_string(gettid());
        VThread_ClearCurName();
        cleared = VThread_CurName() + std::string(" ") + std::to_string(gettid());
    });
    EXPECT_THAT(name, testing::MatchesRegex("vthread-([0-9]+) [0-9]+"));
    // "vthread-" has 8 characters. In "vthread-4711 4711" the blank is at 12, so the 4 characters
    // from 8 are compared with those from 13.
    EXPECT_EQ(name.substr(8, name.find(' ') - 8), name.substr(name.find(' ') + 1));
    EXPECT_THAT(cleared, testing::StartsWith("host-"));
}

TEST(VThread, HasTheSignalMaskOfItsCreator) {
    sigset_t mask, before, seen;
    sigemptyset(&mask);
    sigaddset(&mask, SIGPIPE);
    pthread_sigmask(SIG_SETMASK, &mask, &before);
    // The mask only has to be in force while the thread is created. A null set makes
    // pthread_sigmask report the mask without changing it.
    RunOnThread("masked", [&] { pthread_sigmask(SIG_SETMASK, nullptr, &seen); });
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    EXPECT_TRUE(sigismember(&seen, SIGPIPE));
    EXPECT_FALSE(sigismember(&seen, SIGSEGV));
}

TEST(VThread, TellsWhenItCannotStart) {
    // Not 0, so that the 0 expected below must come from the failed call.
    VThreadID id = 1;
    EXPECT_FALSE(
        VThread_CreateThreadWithStackSize([](void*) {}, nullptr, "huge", size_t{1} << 46, &id));
    EXPECT_EQ(id, 0u);
}

TEST(VThread, TakesTheDefaultForARefusedStackSize) {
    VThreadID id;
    // One byte is less than the smallest stack that POSIX threads accept.
    ASSERT_TRUE(VThread_CreateThreadWithStackSize([](void*) {}, nullptr, "tiny", 1, &id));
    VThread_DestroyThread(id);
}

TEST(VThread, MayForgetItselfAndEndAnywhere) {
    std::unique_ptr<MXUserSemaphore> ended(MXUser_CreateSemaphore("ended", 0));
    VThreadID id;
    ASSERT_TRUE(VThread_CreateThread(
        [](void* ended) {
            // Ending the thread unwinds its stack.
            struct Last {
                // The destructor is the only thing that raises the semaphore, so the wait at the
                // end of the test returns only if ending the thread really unwinds its stack.
                // Having let itself go, the thread can't be waited for in the usual way.
                void* ended;
                ~Last() { MXUser_UpSemaphore(static_cast<MXUserSemaphore*>(ended)); }
            } last{ended};
            VThread_DestroyThread(VThread_CurID());
            VThread_ExitThread(false);
        },
        ended.get(), "self", &id));
    MXUser_DownSemaphore(ended.get());
}

// Only upwards, which any user may.
TEST(VThread, ChangesItsPriorityWithinTheRange) {
    VThread_SetSchedPriorityRange(1, 5);
    RunOnThread("nice", [] {
        // Linux keeps the nice value for each thread: the process id gives the main thread's,
        // gettid the one just changed. The requests rise, as lowering the value again takes
        // privileges. From a base of 0 they give 1, 3 and 5; from 16 they give 17, 19 and 19,
        // since 19 is the end of the scale.
        const int base = getpriority(PRIO_PROCESS, getpid());
        for (const auto& [asked, expected] : {std::pair{-10, 1}, {3, 3}, {10, 5}}) {
            EXPECT_TRUE(VThread_SetSchedPriority(asked));
            EXPECT_EQ(getpriority(PRIO_PROCESS, gettid()), std::min(base + expected, 19)) << asked;
        }
    });
    // The range holds for the whole process, so the full one is put back for later tests.
    VThread_SetSchedPriorityRange(-20, 19);
}

TEST(VThread, TheLastOneEndsTheProcess) {
    // In this style the child starts the program afresh and runs only up to its own statement. No
    // thread or registration of earlier tests is left in it.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto endsWith = [](bool clean, bool inHandler) {
        VThread_Init("qev");
        VThread_SetIsInSignalHandler(inHandler);
        VThread_ExitThread(clean);
    };
    EXPECT_EXIT(endsWith(true, false), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(endsWith(false, false), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(endsWith(true, true), testing::ExitedWithCode(1), "");
    // The started thread is the only registered one, so returning from its function ends the
    // process although the main thread still waits. Should the start fail, the block is left and
    // the expectation of an exit fails.
    EXPECT_EXIT(
        {
            // Nobody registers the main thread here.
            VThreadID id;
            const bool started = VThread_CreateThread([](void*) { fputs("last words", stderr); },
                                                      nullptr, "last", &id);
            while (started) {
                pause();
            }
        },
        testing::ExitedWithCode(0), "last words");
}

}  // namespace
