// For tests: a machine as users run it, in a process of its own with the BIOS, and the test at the
// other end of its first serial port.
//
// Calls that fail report it to GoogleTest, with the end of the console and of the machine's log.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"

// What a command of the host's shell prints; empty, with a failure, when its status isn't 0.
std::optional<std::string> RunOnHost(const std::string& command);

// For tests that connect to a machine themselves.
#define SKIP_WITHOUT_CLIENT_DIRECTORY() \
    if (!RealMachine::RunsAsRoot())     \
    GTEST_SKIP() << "only root's machines have a directory for clients"

// For tests that call Preload, and Ask or Plug.
#define SKIP_WITHOUT_CLIENT_AND_PRELOAD()                                         \
    if (const std::string obstacle =                                              \
            RealMachine::GetClientObstacle() + RealMachine::GetPreloadObstacle(); \
        !obstacle.empty())                                                        \
    GTEST_SKIP() << obstacle

class RealMachine {
  public:
    // Generous, since tests share the host with others. The variable QEV_TEST_PATIENCE overrides
    // it.
    static constexpr int kTimeoutS = 400;

    // `settings` are lines of the machine's file. The machine has no floppy unless they say so.
    explicit RealMachine(const std::string& settings);
    ~RealMachine();  // kills the process

    // Of a file beside the machine's own.
    std::string Path(const std::string& name) const { return directory_.Path(name); }
    // Makes a sparse disk there, from a raw image if one is named.
    [[nodiscard]] bool MakeDisk(const std::string& name, int sizeMB, const std::string& image = {});

    // Starts the process, which powers the machine on or resumes it. Also after Wait.
    [[nodiscard]] bool Start(const std::vector<std::string>& options = {});
    // Awaits the serial port's connection, which each process makes that takes the machine over.
    [[nodiscard]] bool Reconnect();
    // Leaves it to a client to power the machine on and to answer its questions.
    [[nodiscard]] bool StartProcess(const std::vector<std::string>& options = {});
    // False also for a user who has entered a namespace: he is root there, but not of the host's
    // directories and networks.
    static bool RunsAsRoot();
    // What stands before the program in a command: an ordinary user's machine is started as by
    // ./run, with its sockets in that directory. The terminal's signals reach it, also where the
    // test itself is to ignore them, as behind "nohup".
    static std::vector<std::string> GetLauncher(const std::string& sockets);
    pid_t Pid() const { return pid_; }
    // Loads functions of the test's own, written in C, into each process that starts from now on.
    // They take the place of the C library's.
    [[nodiscard]] bool Preload(const std::string& source);
    static std::string GetPreloadObstacle();  // why that can't be; empty when it can
    // The process's exit status, or its signal below 0.
    int Wait();
    std::string Log() const;
    // Waits until the process has logged a text behind `from`, and returns its place. Fails the
    // test when it doesn't come.
    std::optional<size_t> AwaitLog(const std::string& text, size_t from = 0) const;

    // Has the example's client carry out an operation ("Serial.SetStartConnected ..."), or print
    // the fields of a module. Returns what it prints.
    std::optional<std::string> Ask(const std::string& request) const;
    // Asks until the answer has the text. Fails the test when it doesn't come.
    [[nodiscard]] bool AskUntil(const std::string& request, const std::string& text) const;
    // Has it carry out operations in a hot-plug batch.
    void Plug(const std::vector<std::string>& operations) const;
    static std::string GetClientObstacle();  // why there is no client; empty when there is one

    void Send(std::string_view text);
    // Reads the console through `text`, and returns what came before it, without carriage returns.
    std::optional<std::string> Expect(std::string_view text);

  private:
    // Hot plug suspends and resumes the machine within its process, which connects the port anew.
    void AcceptConsole();
    bool Receive(int timeoutMs);
    void Fail(const std::string& what) const;

    const TestDirectory directory_;
    Descriptor listener_;
    Descriptor console_;
    pid_t pid_ = -1;
    std::string preloaded_;
    std::string received_;
    size_t consumed_ = 0;
};
