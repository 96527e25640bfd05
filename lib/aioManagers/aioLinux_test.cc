// The kernel's answers: errors, transfers in part, requests that it can't take now.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <linux/aio_abi.h>

#include <climits>
#include <cstring>
#include <set>

#include "lib/aioManagers/testing/managerTest.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/host/hostinfo.h"

namespace {

// Between the manager and the library.
struct Kernel {
    std::atomic<int> refusals = 0;   // so many submissions fail
    int refusal = 0;                 // with this answer
    long mostTaken = LONG_MAX;       // requests that one submission takes
    long mostSubmitted = 0;          // requests of one submission so far
    std::atomic<long> gathered = 0;  // the next collection waits for so many answers
    size_t pieceSize = 0;            // most bytes that a request moves; 0 for any number
    std::atomic<int> failures = 0;   // so many requests fail after all
    int failure = -EIO;              // in this way
    const char* missing = nullptr;   // a call that the library lacks
} kernel;

// These stay null until dlsym below is asked for the library's calls. While realSubmit is null,
// nothing stands between manager and kernel and the settings above have no effect, so
// AIOLinuxKernel skips its tests then.
int (*realSetup)(int, aio_context_t*);
int (*realSubmit)(aio_context_t, long, iocb**);
int (*realGetEvents)(aio_context_t, long, long, io_event*, timespec*);

// Spoils the mark of the memory in which the kernel answers, so that each answer takes a call.
[[maybe_unused]] int Setup(int maxEvents, aio_context_t* context) {
    // The value of the context is itself the address of that memory, hence the cast below. It
    // holds only after a successful setup, so a failed one leaves the mark alone. A reader that
    // found the mark could take answers straight from the memory, past GetEvents, and neither
    // gathered nor failures would act on them.
    constexpr size_t kMagicOffset = 16;
    const int result = realSetup(maxEvents, context);
    if (result == 0) {
        *reinterpret_cast<uint32_t*>(*context + kMagicOffset) = 0;
    }
    return result;
}

// The count is noted before a refusal, so refused submissions show in mostSubmitted too. A refusal
// is a negative errno that is returned without asking the kernel, and it uses up one of refusals.
[[maybe_unused]] int Submit(aio_context_t context, long count, iocb** controls) {
    kernel.mostSubmitted = std::max(kernel.mostSubmitted, count);
    if (kernel.refusals > 0) {
        kernel.refusals--;
        return kernel.refusal;
    }
    // Only the first request is cut, which is enough for Transfer with its one request at a time.
    // The cut is made in the caller's control block and stays there: after an answer of 1024 bytes
    // the block looks complete, so the rest must be reckoned from the size that was asked for
    // first.
    if (kernel.pieceSize != 0) {
        auto& bytes = controls[0]->aio_nbytes;
        bytes = std::min<uint64_t>(bytes, kernel.pieceSize);
    }
    // The result is the number of requests taken. Of 8 requests with mostTaken at 3, at most 3 are
    // taken, and the caller has to submit the others again.
    return realSubmit(context, std::min(count, kernel.mostTaken), controls);
}

[[maybe_unused]] int GetEvents(aio_context_t context, long min, long max, io_event* events,
                               timespec* timeout) {
    // The exchange makes this wait happen once; later collections use the caller's min and timeout
    // again. The wait has no time limit, so a test must have that many answers coming before it
    // sets gathered.
    const long gathered = kernel.gathered.exchange(0);
    const int count = gathered == 0 ? realGetEvents(context, min, max, events, timeout)
                                    : realGetEvents(context, gathered, max, events, nullptr);
    // The transfer itself is over by now and only its answer changes, so a write that is reported
    // as failed may still have altered the file. A negative count, an error of the call itself,
    // skips the loop.
    for (int i = 0; i < count && kernel.failures > 0; i++, kernel.failures--) {
        events[i].res = kernel.failure;
    }
    return count;
}

// Keeps the library's function in real and hands out the replacement. F is deduced from both
// arguments, so a replacement whose signature differs from that of its pointer doesn't compile.
template <typename F>
[[maybe_unused]] void* Replace(void* found, F** real, F* replacement) {
    *real = reinterpret_cast<F*>(found);
    return reinterpret_cast<void*>(replacement);
}

// The clock stands still unless a test adds to it, as Slow::Done does. It is atomic because
// threads other than the test's may ask for the time.
std::atomic<uint64_t> nowNs = 1;

}  // namespace

// Time is paused, so that a busy host doesn't make completions slow.
uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }

// The sanitizers look functions up before this could run.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* dlsym(void* handle, const char* name) noexcept {
    // Looking dlsym up by dlsym would lead back into this function, so the C library's own is
    // found through dlvsym. The static keeps it after the first call.
    static const auto real =
        reinterpret_cast<decltype(&dlsym)>(dlvsym(RTLD_NEXT, "dlsym", "GLIBC_2.34"));
    // The real dlsym judges RTLD_NEXT by the address it is called from. Passed on from here, it
    // would search from this program's place and not from that of the first caller. LM_ID_BASE
    // gives the C library that is already loaded, not a second copy.
    if (handle == RTLD_NEXT) {  // as seen from the caller: the C library
        static void* const libc = dlmopen(LM_ID_BASE, "libc.so.6", RTLD_LAZY);
        return real(libc, name);
    }
    const std::string_view call = name;
    // Looking up a name that doesn't exist, instead of returning null at once, also leaves an
    // error for dlerror, as a real lack would.
    if (kernel.missing != nullptr && call == kernel.missing) {
        return real(handle, "no such call");
    }
    void* const found = real(handle, name);
    return call == "io_setup"       ? Replace(found, &realSetup, Setup)
           : call == "io_submit"    ? Replace(found, &realSubmit, Submit)
           : call == "io_getevents" ? Replace(found, &realGetEvents, GetEvents)
                                    : found;
}
#endif

namespace {

class AIOLinux : public ManagerTest {
  protected:
    AIOLinux() : file_(Open("Linux")) {}
    // The settings are global and would leak into the next test. This body runs before file_ is
    // destroyed, so the file is closed with them already reset. What is left out does no harm:
    // refusal counts only while refusals is above 0, and gathered is cleared by its use.
    ~AIOLinux() override {
        kernel.refusals = kernel.failures = 0;
        kernel.failure = -EIO;
        kernel.pieceSize = 0;
        kernel.mostTaken = LONG_MAX;
        kernel.missing = nullptr;
    }
    void SetUp() override {
        if (file_ == nullptr) {
            GTEST_SKIP() << "no direct I/O here";
        }
    }
    // Completed through the kernel.
    AIOMgrError Transfer(bool write, void* data, uint64_t offset, size_t size) {
        // Works for one request at a time: the rows are emptied first, and the first row to arrive
        // is taken as the answer. A request that fails must report 0 bytes, even if a part of it
        // was moved.
        const iovec entry = {data, size};
        completions_.rows.clear();
        EXPECT_EQ(
            AIOMgr_Queue(file_.get(),
                         {{&entry, 1}, write, offset, size, 5, Completions::Add, &completions_}),
            AIOMGR_PENDING);
        RunUntil(1);
        const Completions::Row row = completions_.rows[0];
        EXPECT_EQ(row.bytes, row.result == AIOMGR_SUCCESS ? size : 0);
        return row.result;
    }

    std::unique_ptr<AIOHandle> file_;
    Sector data_[16] = {};
};

class AIOLinuxKernel : public AIOLinux {
  protected:
    void SetUp() override {
        AIOLinux::SetUp();
        // A skip in the base class leaves only the base's SetUp, so this check runs after it as
        // well. The file was opened in the constructor, so the lookup of the calls lies behind us
        // here.
        if (realSubmit == nullptr) {
            GTEST_SKIP() << "no place between manager and kernel";
        }
    }
};

TEST_F(AIOLinuxKernel, ReportsFailedRequests) {
    // Gives the reads below 4096 bytes to find; without them they would end with the file. In the
    // loop, the second transfer of each pair shows that a failure doesn't stick to the file.
    EXPECT_EQ(Transfer(true, data_, 0, 4096), AIOMGR_SUCCESS);
    for (const bool write : {false, true}) {
        kernel.failures = 1;
        EXPECT_EQ(Transfer(write, data_, 0, 4096), AIOMgr_ErrorFromErrno(EIO));
        EXPECT_EQ(Transfer(write, data_, 0, 4096), AIOMGR_SUCCESS);
    }
    // Here the submission itself is refused, not the finished request. The error must still arrive
    // through the completion, since Transfer expects the request to be pending.
    kernel.refusals = 1;
    kernel.refusal = -EBADF;
    EXPECT_EQ(Transfer(false, data_, 0, 4096), AIOMgr_ErrorFromErrno(EBADF));
    kernel.refusals = 1;
    kernel.refusal = -ENOSPC;
    EXPECT_EQ(Transfer(true, data_, 0, 4096), AIOMgr_Error(AIOMGR_KIND_FILE, FIO_DEVICE_FULL));
}

TEST_F(AIOLinuxKernel, MovesTheRestOfWhatTheKernelMovedInPart) {
    for (size_t i = 0; i < sizeof(data_); i++) {
        // i * 7 alone repeats every 256 bytes and would make all sectors alike. Adding i / 512
        // tells them apart: byte 0 is 0, byte 512 is 1, byte 1024 is 2. A piece that lands in the
        // wrong sector then shows in the comparison.
        reinterpret_cast<char*>(data_)[i] = static_cast<char>(i * 7 + i / 512);
    }
    kernel.pieceSize = 1024;
    EXPECT_EQ(Transfer(true, data_, 512, sizeof(data_)), AIOMGR_SUCCESS);
    std::string read(sizeof(data_), '\0');  // unaligned
    EXPECT_EQ(Transfer(false, read.data(), 512, read.size()), AIOMGR_SUCCESS);
    EXPECT_EQ(memcmp(read.data(), data_, sizeof(data_)), 0);
}

TEST_F(AIOLinux, ReadsEndWithTheFile) {
    // 4196 is 4096 + 100. The read of 4608 bytes gets 4196 from the kernel, and the rest can't be
    // asked for, as it would begin off a multiple of 512. The read at 8192 gets nothing. Both
    // count as the end of the file, with 0 bytes reported.
    EXPECT_EQ(AIOMgr_Truncate(file_.get(), 4196), AIOMGR_SUCCESS);
    EXPECT_EQ(Transfer(false, data_, 0, 4096), AIOMGR_SUCCESS);
    EXPECT_EQ(Transfer(false, data_, 0, 4608), AIOMGR_END_OF_FILE);
    EXPECT_EQ(Transfer(false, data_, 8192, 512), AIOMGR_END_OF_FILE);
}

TEST_F(AIOLinuxKernel, TriesAgainWhatTheKernelCannotTakeNow) {
    for (const int answer : {-EAGAIN, -EINTR}) {
        kernel.refusal = answer;
        // Three submissions are refused and the fourth goes through. That refusals ends at 0 shows
        // that the request really met all three.
        kernel.refusals = 3;
        EXPECT_EQ(Transfer(true, data_, 0, 512), AIOMGR_SUCCESS);
        EXPECT_EQ(kernel.refusals, 0);
    }
    // Now the kernel takes the request and its answer is the interruption, so the whole request
    // has to be submitted anew, twice here.
    kernel.failure = -EINTR;
    for (const bool write : {false, true}) {
        kernel.failures = 2;
        EXPECT_EQ(Transfer(write, data_, 0, 512), AIOMGR_SUCCESS);
        EXPECT_EQ(kernel.failures, 0);
    }
}

// The kernel may take some of them only. It says why not the next one when it is asked again.
TEST_F(AIOLinuxKernel, SubmitsTogetherWhatCompletionsQueue) {
    constexpr uint32_t kRequests = 8;
    struct Next {
        AIOHandle* file;
        Sector* data;
        Completions* completions;

        // Completion of a first request: it queues a second one for the sector of the same id,
        // whose completion adds the row that the test counts.
        static void Queue(void* data, uint32_t id, uint64_t, AIOMgrError result) {
            EXPECT_EQ(result, AIOMGR_SUCCESS);
            const auto& next = *static_cast<Next*>(data);
            const iovec entry = {&next.data[id], 512};
            EXPECT_EQ(AIOMgr_Queue(next.file, {{&entry, 1},
                                               true,
                                               id * uint64_t{512},
                                               512,
                                               id,
                                               Completions::Add,
                                               next.completions}),
                      AIOMGR_PENDING);
        }
    } next = {file_.get(), data_, &completions_};
    const struct {
        long mostTaken;
        int refusal;
        int failures;
    } rows[] = {{LONG_MAX, 0, 0}, {3, 0, 0}, {3, -EAGAIN, 0}, {3, -EIO, 1}};
    // Each row lets eight completions queue eight further writes. With mostTaken at 3, eight that
    // are submitted together go as 3, 3 and 2. A refusal with -EAGAIN costs nothing, while -EIO
    // fails just the request at the front and the others still go.
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        completions_.rows.clear();
        for (uint32_t i = 0; i < kRequests; i++) {
            const iovec entry = {&data_[i], 512};
            EXPECT_EQ(AIOMgr_Queue(file_.get(), {{&entry, 1}, true, 0, 512, i, Next::Queue, &next}),
                      AIOMGR_PENDING);
        }
        // Set only after the first eight are queued, so that the refusal meets a request that a
        // completion has queued. A first request that failed would break the expectation in
        // Next::Queue.
        kernel.mostSubmitted = 0;
        kernel.mostTaken = row.mostTaken;
        kernel.refusal = row.refusal;
        kernel.refusals = row.refusal != 0;
        // Has the answers collected together, so that the completions run in one go and their new
        // requests pile up for a common submission.
        kernel.gathered = kRequests;
        RunUntil(kRequests);
        // The watcher may have been collecting, and have taken some answers before the others.
        EXPECT_GT(kernel.mostSubmitted, 1);
        std::set<uint32_t> ids;
        int failures = 0;
        for (const Completions::Row& completed : completions_.rows) {
            ids.insert(completed.id);
            failures += completed.result == AIOMgr_ErrorFromErrno(EIO);
        }
        // Both sizes are needed: eight different ids show that none is lost, eight rows that none
        // completes twice.
        EXPECT_EQ(ids.size(), kRequests);
        EXPECT_EQ(completions_.rows.size(), kRequests);
        EXPECT_EQ(failures, row.failures);
    }
}

// One may take long, and one may run the poll loop, as a question to the user does.
TEST_F(AIOLinuxKernel, RequestsDoNotWaitForSlowCompletions) {
    constexpr uint32_t kRequests = 3;
    struct Slow {
        AIOHandle* file;
        Sector* data;
        bool nests;
        bool isNextDone = false;
        uint32_t numDone = 0;  // in any order: the disk chooses it

        static void Done(void* data, uint32_t, uint64_t, AIOMgrError) {
            auto* const slow = static_cast<Slow*>(data);
            const iovec entry = {slow->data, 512};
            // The place in the order of completion decides the part to play. The first queues a
            // fourth request, the second is slow or runs the poll loop, and the third checks that
            // the fourth didn't wait for it.
            const uint32_t place = slow->numDone++;
            if (place == 0) {
                kernel.mostSubmitted = 0;
                const auto setDone = [](void* isDone, uint32_t, uint64_t, AIOMgrError) {
                    *static_cast<bool*>(isDone) = true;
                };
                EXPECT_EQ(AIOMgr_Queue(slow->file,
                                       {{&entry, 1}, true, 0, 512, 9, setDone, &slow->isNextDone}),
                          AIOMGR_PENDING);
            } else if (place == 1 && !slow->nests) {
                // One millisecond on the paused clock, which is how the manager can notice a slow
                // completion.
                nowNs += 1'000'000;
            } else if (place == 1) {
                // The rounds are limited so that a request that never completes fails the
                // expectation below instead of hanging the test.
                for (int i = 0; i < 1000 && !slow->isNextDone; i++) {
                    Poll_LoopTimeout(false, nullptr, PollClassMain, 100'000);
                }
                EXPECT_TRUE(slow->isNextDone);
            } else if (!slow->nests) {
                // mostSubmitted was set to 0 just before the fourth request was queued, so 1 means
                // that it went to the kernel before this completion ran.
                EXPECT_EQ(kernel.mostSubmitted, 1);
            }
        }
    };
    for (const bool nests : {false, true}) {
        SCOPED_TRACE(nests);
        Slow slow = {file_.get(), data_, nests};
        for (uint32_t i = 0; i < kRequests; i++) {
            const iovec entry = {&data_[i], 512};
            EXPECT_EQ(
                AIOMgr_Queue(file_.get(), {{&entry, 1}, true, 512, 512, i, Slow::Done, &slow}),
                AIOMGR_PENDING);
        }
        kernel.gathered = kRequests;
        // Waits for all four requests, because slow lives on this stack frame and their
        // completions write into it.
        while (!slow.isNextDone || slow.numDone < kRequests) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
    }
}

TEST_F(AIOLinux, NothingIsMovedWithSuccess) {
    for (const bool write : {false, true}) {
        // Transfer also checks that an empty request is pending at first and completes in the poll
        // loop, not within the call.
        EXPECT_EQ(Transfer(write, data_, 0, 0), AIOMGR_SUCCESS);
    }
}

TEST_F(AIOLinux, RefusesUnalignedRequests) {
    const iovec entry = {data_, 1024};
    // The third pair has a good offset and a good size, but 1536 bytes are more than the 1024 of
    // the entry.
    for (const auto& [offset, size] : {std::pair{100, 512}, {512, 100}, {0, 1536}}) {
        EXPECT_EQ(AIOMgr_Queue(file_.get(), {{&entry, 1},
                                             true,
                                             static_cast<uint64_t>(offset),
                                             static_cast<uint64_t>(size),
                                             1,
                                             Completions::Add,
                                             &completions_}),
                  AIOMgr_ErrorFromErrno(EINVAL));
    }
    // A refusal is the return value alone; the completion isn't called as well.
    EXPECT_TRUE(completions_.rows.empty());
}

TEST_F(AIOLinux, ServesOpenFilesAfterItsEndAndStartsAgain) {
    const iovec entry = {data_, 512};
    EXPECT_EQ(
        AIOMgr_Queue(file_.get(), {{&entry, 1}, true, 0, 512, 1, Completions::Add, &completions_}),
        AIOMGR_PENDING);
    // The pending write completes within this call, as the poll loop doesn't run in between. The
    // next request has no completion and returns its result directly.
    AIOLinux_Exit();
    EXPECT_EQ(completions_.rows.size(), 1);
    EXPECT_EQ(AIOMgr_Queue(file_.get(), {{&entry, 1}, true, 512, 512}), AIOMGR_SUCCESS);
    EXPECT_EQ(AIOMgr_Close(file_.release()), AIOMGR_SUCCESS);
    EXPECT_TRUE(AIOLinux_Init());
    EXPECT_NE(Open("Linux"), nullptr);
}

// A completion queues more on a file that the end has looked at before.
TEST_F(AIOLinux, ItsEndCompletesWhatCompletionsQueue) {
    struct Next {
        AIOHandle* file;
        AIORequest request;
    };
    const iovec entry = {data_, 512};
    Next next = {file_.get(), {{&entry, 1}, true, 0, 512, 2, Completions::Add, &completions_}};
    const auto queueNext = [](void* data, uint32_t, uint64_t, AIOMgrError) {
        const Next& next = *static_cast<Next*>(data);
        EXPECT_EQ(AIOMgr_Queue(next.file, next.request), AIOMGR_PENDING);
    };
    // Opened after file_, so that the request waits on the later file and its completion queues on
    // the earlier one. One pass over the files would leave that second request behind.
    const std::unique_ptr<AIOHandle> last = Open("Linux");
    EXPECT_EQ(AIOMgr_Queue(last.get(), {{&entry, 1}, true, 0, 512, 1, queueNext, &next}),
              AIOMGR_PENDING);
    AIOLinux_Exit();
    EXPECT_EQ(completions_.rows, (std::vector<Completions::Row>{{2, 512, AIOMGR_SUCCESS}}));
}

TEST_F(AIOLinuxKernel, HostsMayLackTheLibrary) {
    file_.reset();
    AIOLinux_Exit();
    // Must be set before AIOLinux_Init, which looks the calls up. The log is emptied just before
    // as well, since the text is compared from its beginning.
    kernel.missing = "io_submit";
    capturedLog.clear();
    EXPECT_TRUE(AIOLinux_Init());
    EXPECT_THAT(capturedLog,
                testing::StartsWith("Couldn't init aioLinux: Failed to find symbol io_submit : "));
    AIOHandle* handle;
    EXPECT_EQ(AIOMgr_Open(&handle, "a", FIO_READ, FIO_ACT_OPEN, "Linux"), AIOMGR_NO_MANAGER);
}

}  // namespace
