#include "lib/misc/host/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <thread>

#include "lib/misc/descriptor.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

std::string ReadAll(int fd) {
    std::string text;
    char buffer[512];
    for (ssize_t length; (length = read(fd, buffer, sizeof buffer)) > 0;) {
        text.append(buffer, static_cast<size_t>(length));
    }
    return text;
}

struct Pipe {
    Pipe() {
        int ends[2];
        EXPECT_EQ(Process_PipeCloExec(ends), 0);
        readEnd.Reset(ends[0]);
        writeEnd.Reset(ends[1]);
    }
    Descriptor readEnd, writeEnd;
};

std::vector<std::string> Shell(const std::string& script) { return {"/bin/sh", "-c", script}; }

int OpenDescriptors() {
    return static_cast<int>(std::distance(std::filesystem::directory_iterator("/proc/self/fd"),
                                          std::filesystem::directory_iterator()));
}

TEST(Process, ChangesInheritance) {
    Pipe pipe;
    const int fd = pipe.readEnd.Get();
    EXPECT_EQ(fcntl(fd, F_GETFD), FD_CLOEXEC);
    EXPECT_EQ(Process_SetCloseOnExec(fd, ProcessInherit::Yes), 0);
    EXPECT_EQ(fcntl(fd, F_GETFD), 0);
    EXPECT_EQ(Process_SetCloseOnExec(fd, ProcessInherit::No), 0);
    EXPECT_EQ(fcntl(fd, F_GETFD), FD_CLOEXEC);
    EXPECT_LT(Process_SetCloseOnExec(-1, ProcessInherit::No), 0);
}

// The program gets exactly the given descriptors in the given order, wherever they were before.
TEST(Process, ArrangesDescriptors) {
    const int orders[][5] = {{0, 1, 2, 3, 4}, {4, 3, 2, 1, 0}, {1, 0, 3, 4, 2}, {2, 2, 0, 1, 0}};
    for (const auto& order : orders) {
        TestDirectory directory;
        Pipe result;
        std::vector<Descriptor> files;
        for (int i = 0; i < 5; i++) {
            files.emplace_back(
                open(directory.Path(std::to_string(i)).c_str(), O_RDWR | O_CREAT, 0600));
        }
        std::vector<int> given;
        std::string expected;
        for (const int i : order) {
            given.push_back(files[i].Get());
            expected += std::to_string(i) + " ";
        }
        given.push_back(result.writeEnd.Get());
        pid_t pid = 0;
        ASSERT_EQ(Process_Spawn(Shell("for i in 0 1 2 3 4; do f=$(readlink /proc/$$/fd/$i); "
                                      "x=\"$x${f##*/} \"; done; "
                                      "exec >&5; echo \"$x\"; ls /proc/$$/fd; true"),
                                {.descriptors = given}, &pid),
                  0);
        result.writeEnd.Reset();
        EXPECT_EQ(ReadAll(result.readEnd.Get()), expected + "\n0\n1\n2\n3\n4\n5\n");
        EXPECT_EQ(waitpid(pid, nullptr, 0), pid);
    }
}

TEST(Process, SpawnsWithItsOwnSurroundings) {
    TestDirectory directory;
    Pipe out;
    const Descriptor place(open(directory.Path().c_str(), O_RDONLY | O_DIRECTORY));
    const std::vector<std::string> environment = {"GREETING=gr\xC3\xBC\xC3\x9F"};
    const int descriptors[] = {STDIN_FILENO, out.writeEnd.Get()};
    // A blocked signal stays with the thread that blocks it.
    sigset_t term, before;
    sigemptyset(&term);
    sigaddset(&term, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &term, &before);
    pid_t pid = 0;
    const int result = Process_Spawn(
        Shell("echo $GREETING $HOME $PWD; [ $$ = $(ps -o sid= -p $$ 2>/dev/null || "
              "cut -d' ' -f6 /proc/$$/stat) ] && echo leader; kill $$; echo survived"),
        {.environment = &environment,
         .workingDirectory = place.Get(),
         .descriptors = descriptors,
         .newSession = true},
        &pid);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    ASSERT_EQ(result, 0);
    out.writeEnd.Reset();
    EXPECT_EQ(ReadAll(out.readEnd.Get()),
              environment[0].substr(9) + " " +
                  std::filesystem::canonical(directory.Path()).string() + "\nleader\n");
    int status = 0;
    ASSERT_EQ(waitpid(pid, &status, 0), pid);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(WTERMSIG(status), SIGTERM);
}

TEST(Process, DetachedProgramsAreNobodysChildren) {
    Pipe out;
    const int descriptors[] = {STDIN_FILENO, out.writeEnd.Get()};
    ASSERT_EQ(Process_Spawn(Shell("echo $PPID"), {.descriptors = descriptors}, nullptr), 0);
    out.writeEnd.Reset();
    EXPECT_NE(ReadAll(out.readEnd.Get()), std::to_string(getpid()) + "\n");
    EXPECT_EQ(waitpid(-1, nullptr, 0), -1);
    EXPECT_EQ(errno, ECHILD);
}

// A handler that logs or locks would hang in the child, and with it the parent.
TEST(Process, NoHandlerRunsInTheChild) {
    static auto* const strays = static_cast<std::atomic<int>*>(
        mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    static pid_t parent;
    const auto start = [] {
        parent = getpid();
        setpgid(0, 0);  // the signals are for this process and its children only
        struct sigaction action = {};
        action.sa_handler = [](int) { *strays += getpid() != parent; };
        action.sa_flags = SA_RESTART;
        sigaction(SIGWINCH, &action, nullptr);
        std::thread([] {
            while (true) {
                kill(0, SIGWINCH);
            }
        }).detach();
        for (int i = 0; i < 20; i++) {
            pid_t pid;
            if (Process_Spawn({"/bin/true"}, {}, &pid) != 0 || waitpid(pid, nullptr, 0) != pid ||
                Hostinfo_Execute("/bin/true", {"true"}, true, {}) != 0) {
                _exit(1);
            }
        }
        _exit(0);
    };
    EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(*strays, 0);
}

TEST(Process, ReportsWhyNothingStarted) {
    const int bad[] = {9999};
    const struct {
        const char* what;
        std::vector<std::string> arguments;
        ProcessSpawnOptions options;
        int error;
    } cases[] = {
        {"no such program", {"/no/such/program"}, {}, ENOENT},
        {"not a program", {"/etc/passwd"}, {}, EACCES},
        {"a name that isn't text", {"/bin/true", "\xFF"}, {}, EILSEQ},
        {"nothing to run", {}, {}, EILSEQ},
        {"no such descriptor", {"/bin/true"}, {.descriptors = bad}, EBADF},
        {"not a directory", {"/bin/true"}, {.workingDirectory = STDIN_FILENO}, ENOTDIR},
    };
    const int open = OpenDescriptors();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        for (pid_t pid = 0; pid_t * place : {&pid, static_cast<pid_t*>(nullptr)}) {
            errno = 0;
            EXPECT_EQ(Process_Spawn(c.arguments, c.options, place), -1);
            EXPECT_EQ(errno, c.error);
        }
    }
    EXPECT_EQ(OpenDescriptors(), open);
    EXPECT_EQ(waitpid(-1, nullptr, 0), -1);
}

}  // namespace
