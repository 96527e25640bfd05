// The report that a panic leaves, whichever thread it happens on and whatever that was doing.
#include "lib/panic/panic.h"

#include <gmock/gmock.h>
#include <malloc.h>
#include <pthread.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/log/logRouter.h"
#include "lib/log/testing/logTest.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/panic/panicSupport.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/sig/sig.h"
#include "lib/thread/vthread.h"
#include "qev/calls/monitorDump.h"
#include "qev/calls/pci.h"
#include "qev/main/vm.h"

using testing::Contains;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// The PCIPlugin_PanicAll at the end of these tests runs this if it is set. Panic gets there after
// it has logged the backtrace and before it logs "Exiting", so a test can make something go wrong
// late in a panic. Tests set it in the child process only, and it stays null here.
void (*whenPluginsAreTold)() = nullptr;

// A panic ends its process with _exit, so each test runs the failing code in a child and then
// reads what that left behind: Lines() for the log, Stderr() for the standard error stream.
class PanicTest : public LogTest {
  protected:
    PanicTest() { HostinfoOSData(); }  // asked once here, not by the log of every process

    // Runs `fn` in a process of its own, whose log goes to the test's file. Returns its exit
    // status.
    int RunProcess(void (*fn)()) {
        return TestProcess_Run(directory_.Path("stderr"), [&] {
            StartFile();
            fn();
        });
    }
    // Puts a newline after each line, so that a test can look for text that spans lines, such as
    // "second\nPanic loop\n".
    std::string Stderr() const {
        std::string text;
        for (const std::string& line : LogTest_ReadLines(directory_.Path("stderr"))) {
            text += line + "\n";
        }
        return text;
    }
};

// Takes an unused pointer so that it can serve as a VThread function as well as a std::thread one.
[[noreturn]] void Fail(void*) { Panic("VERIFY %s:%d\n", "some/file", 7); }

// The pointer itself is volatile, so the compiler must load it and can't drop the write as one to
// a known null. The attribute below keeps the sanitizer from reporting the write before it faults.
int* volatile nowhere = nullptr;
__attribute__((no_sanitize("undefined"))) void Crash(void*) { *nowhere = 0; }

// Each call copies the 0 that Overflow starts with, so the test for 1 never ends the recursion.
// The block is read again after the inner call returns, which keeps every frame of at least 4,096
// bytes in place; a tail call would turn this into an endless loop.
int UseUpStack(volatile char* previous) {
    volatile char block[4096];
    block[0] = *previous;
    return block[0] == 1 ? 0 : UseUpStack(block) + block[0];
}
void Overflow(void*) {
    volatile char block = 0;
    UseUpStack(&block);
}

// The heap finds its last block broken, and ends the process with its lock held.
void DamageHeap() {
    char* volatile last = static_cast<char*>(malloc(100'000));
    // In glibc the size of the next block lies right behind the usable bytes. Here that is the
    // free rest of the heap, whose size becomes absurd; the next malloc checks it and aborts with
    // signal 6.
    memset(last + malloc_usable_size(last), 0xff, sizeof(size_t));
    last = static_cast<char*>(malloc(100'000));
}

void InitSignals() {
    PollDefault_Init();
    Sig_Init();
}

void RunThread(VThreadFn fn) {
    VThreadID id;
    EXPECT_TRUE(VThread_CreateThread(fn, nullptr, "worker", &id));
    VThread_DestroyThread(id);
}

// An output that fails while it is written to.
class FailingOutput : public LogOutput {
  public:
    explicit FailingOutput(void (*fail)())
        : LogOutput(Kind::Syslog, "failing", 140, -1), fail_(fail) {}
    // Fails on the line from LogInto alone. The report that follows goes through this output too,
    // and would fail again on each line if the text were not compared.
    void Write(const LogLineRecord&, std::string_view text) override {
        if (text.starts_with("trap")) {
            fail_();
        }
    }

  private:
    void (*const fail_)();
};

// The output runs `fail` on the calling thread from within Log, so the panic starts while a line
// is still being written.
void LogInto(void (*fail)()) {
    Log_RegisterOutput(std::unique_ptr<LogOutput>(new FailingOutput(fail)));
    Log("trap\n");
}

TEST_F(PanicTest, EachKindOfThreadLeavesAReport) {
    struct {
        const char* where;
        void (*fn)();
        // The end of the PANIC line, without the newline that the format may have: the log is
        // compared by whole lines.
        const char* message;
    } const cases[] = {
        {"main thread", [] { Fail(nullptr); }, "VERIFY some/file:7"},
        {"thread", [] { RunThread(Fail); }, "VERIFY some/file:7"},
        {"foreign thread", [] { std::thread(Fail, nullptr).join(); }, "VERIFY some/file:7"},
        {"signal",
         [] {
             InitSignals();
             Crash(nullptr);
         },
         "Unexpected signal: 11."},
        {"signal on a thread",
         [] {
             InitSignals();
             RunThread(Crash);
         },
         "Unexpected signal: 11."},
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
        {"signal in the heap's functions",
         [] {
             InitSignals();
             DamageHeap();
         },
         "Unexpected signal: 6."},
#endif
        {"stack used up",
         [] {
             // A handler can't run on a stack that is used up. Without an alternate one the kernel
             // would kill the process, and the status would not be 255.
             InitSignals();
             Overflow(nullptr);
         },
         "Unexpected signal: 11."},
        {"a thread's stack used up",
         [] {
             InitSignals();
             // An alternate signal stack belongs to one thread, so the main thread's does not help
             // the worker.
             RunThread(Overflow);
         },
         "Unexpected signal: 11."},
        {"inside the log", [] { LogInto([] { Fail(nullptr); }); }, "VERIFY some/file:7"},
        {"signal inside the log",
         [] {
             InitSignals();
             LogInto([] { Crash(nullptr); });
         },
         "Unexpected signal: 11."},
        {"another thread stuck in the log",
         [] {
             // Static, so that the lambdas need no capture and still convert to plain function
             // pointers.
             static std::atomic<bool> stuck = false;
             std::thread([] {
                 LogInto([] {
                     for (stuck = true;;) {
                         pause();
                     }
                 });
             }).detach();
             // Waits until the other thread is inside Write, from which it never returns, so that
             // the panic surely meets a busy log.
             while (!stuck) {
                 std::this_thread::yield();
             }
             Fail(nullptr);
         },
         "VERIFY some/file:7"},
    };
    for (const auto& [where, fn, message] : cases) {
        SCOPED_TRACE(where);
        EXPECT_EQ(RunProcess(fn), 255);
        const std::vector<std::string> lines = Lines();
        ASSERT_FALSE(lines.empty());
        EXPECT_THAT(lines, Contains(std::string("E105: PANIC: ") + message));
        EXPECT_THAT(lines, Contains("I125: Backtrace:"));
        EXPECT_THAT(lines, Contains(AllOf(StartsWith("I125: SymBacktrace["),
                                          HasSubstr("panic_test"))));  // the frames of the fault
        EXPECT_THAT(lines, Contains("I125: End printing loaded objects"));
        // This is Panic's last message before _exit, so finding it at the end shows that no step
        // before it hung or cut the report short.
        EXPECT_EQ(lines.back(), "I125: Exiting");
        EXPECT_THAT(Stderr(), HasSubstr(std::string(message) + "\n"));
    }
}

TEST_F(PanicTest, ASignalCutsItShort) {
    const int status = RunProcess([] {
        InitSignals();
        Sig_SetEndHook([] { (void)!write(STDERR_FILENO, "released\n", 9); });
        whenPluginsAreTold = [] { raise(SIGTERM); };
        RunThread(Crash);
    });
    // A negative status means death by that signal: -15 here, where a panic that ran to its end
    // would give 255.
    EXPECT_EQ(status, -SIGTERM);
    EXPECT_THAT(Stderr(), HasSubstr("released"));
}

TEST_F(PanicTest, ThreadsThatPanicTogetherLeaveOneReport) {
    EXPECT_EQ(RunProcess([] {
                  std::vector<std::thread> threads;
                  for (int i = 0; i < 8; i++) {
                      threads.emplace_back(Fail, nullptr);
                  }
                  // No thread returns from Panic, so this join holds the main thread until the
                  // first panic's _exit ends them all.
                  threads[0].join();
              }),
              255);
    const std::vector<std::string> lines = Lines();
    EXPECT_EQ(std::ranges::count(lines, "I125: Backtrace:"), 1);
    EXPECT_THAT(lines, Contains("I125: Exiting"));
}

TEST_F(PanicTest, PanicDuringAPanicEndsSoon) {
    EXPECT_EQ(RunProcess([] {
                  whenPluginsAreTold = [] { Panic("second\n"); };
                  // Of the 2,000 characters, 1,022 reach the log: Panic's buffer has 1,024 bytes,
                  // one of them for the terminating null.
                  Panic("%s", std::string(2'000, 'x').c_str());
              }),
              1);
    const std::vector<std::string> lines = Lines();
    EXPECT_THAT(lines, Contains("E105: PANIC: " + std::string(1022, 'x')));
    // The nested panic leaves through Panic_EndNested before Panic's own Log_Level, so this line
    // is logged on the shorter way, which exits with 1 instead of 255.
    EXPECT_THAT(lines, Contains("E105: PANIC: second"));
    EXPECT_THAT(lines, Contains("E105: Panic loop"));
    EXPECT_THAT(Stderr(), HasSubstr("second\nPanic loop\n"));
}

TEST_F(PanicTest, RunningMachine) {
    static VM vm;
    static const auto failWithMachine = [] {
        vm.runState = VM_RUNNING;
        vm.vmLock = MXUser_CreateRecLock("userlevelLock", 1000);
        theCurrentVM = &vm;
    };
    EXPECT_EQ(RunProcess([] {
                  failWithMachine();
                  Fail(nullptr);
              }),
              255);
    EXPECT_THAT(Lines(), Contains("I125: dumping the monitor"));
    // Comes from telling the user, which Panic does only if it got the machine's lock.
    EXPECT_THAT(Lines(), Contains(HasSubstr("unrecoverable error: (")));

    EXPECT_EQ(RunProcess([] {
                  failWithMachine();
                  // The lock is recursive, so the thread that holds it would get it again. The
                  // panic must happen on another thread for the attempt to fail.
                  MXUser_AcquireRecLock(vm.vmLock);
                  std::thread(Fail, nullptr).join();
              }),
              255);
    EXPECT_THAT(Lines(), Contains("I125: Panic: can't get userlevel lock."));
    EXPECT_THAT(Lines(), Not(Contains(HasSubstr("unrecoverable error: ("))));

    // Once it knows a key, no core file may hold that.
    EXPECT_EQ(RunProcess([] {
                  Panic_ForbidCoreDumps();
                  Fail(nullptr);
              }),
              255);
    EXPECT_THAT(Lines(), Contains(HasSubstr("There is no core file")));
    EXPECT_THAT(Lines(), Not(Contains(HasSubstr("Attempting a core dump"))));

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    // Neither the core file's name nor the message can be made any more.
    setenv("CORE_DIRECTORY", directory_.Path("").c_str(), 1);
    EXPECT_EQ(RunProcess([] {
                  failWithMachine();
                  InitSignals();
                  // The directory comes through the environment because a lambda without captures
                  // can't reach directory_.
                  EXPECT_EQ(chdir(getenv("CORE_DIRECTORY")), 0);
                  rlimit limit;
                  getrlimit(RLIMIT_CORE, &limit);
                  // A process may raise its soft limit up to the hard one without privileges; a
                  // soft limit of 0 would rule out a core file.
                  limit.rlim_cur = limit.rlim_max;
                  setrlimit(RLIMIT_CORE, &limit);
                  DamageHeap();
              }),
              255);
    EXPECT_THAT(Lines(), Contains("I125: Panic: the user can't be told."));
    EXPECT_EQ(Lines().back(), "I125: Exiting");
#endif
}

}  // namespace

// Logs a line by which RunningMachine can tell that Panic got as far as the monitor's dump.
void MonitorLoop_DumpCore(bool) { Log("dumping the monitor\n"); }

void PCIPlugin_PanicAll() {
    if (whenPluginsAreTold != nullptr) {
        whenPluginsAreTold();
    }
}
