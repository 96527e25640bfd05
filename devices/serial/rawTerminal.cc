#include "devices/serial/rawTerminal.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <mutex>
#include <utility>

#include "lib/misc/errnoGuard.h"
#include "lib/user/msg.h"
#include "qev/calls/serial.h"

namespace {

// Atomic for a panic, which takes no lock. There is a place for every serial port.
std::atomic<const RawTerminal*> terminals[32];
std::mutex terminalsLock;  // keeps those in the list alive

void ReplaceTerminal(const RawTerminal* old, const RawTerminal* replacement) {
    const std::lock_guard lock(terminalsLock);
    for (auto& place : terminals) {
        const RawTerminal* expected = old;
        if (place.compare_exchange_strong(expected, replacement)) {
            return;
        }
    }
}

// With SIGTTOU blocked a process may change its terminal from the background, too.
class SignalsBlocked {
  public:
    SignalsBlocked() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &before_);
    }
    ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

  private:
    sigset_t before_;
};

bool HasModesOf(const termios& a, const termios& b) {
    return a.c_iflag == b.c_iflag && a.c_oflag == b.c_oflag && a.c_lflag == b.c_lflag;
}

// ---- Messages on the terminal ------------------------------------------------------------------

int numLoans = 0;                 // guarded by terminalsLock
std::atomic<int> numAnswers = 0;  // that the person is about to type
MsgCallbacks console;             // what really shows the messages

template <typename Function>
void ForEachTerminal(const Function& function) {
    for (const auto& place : terminals) {
        if (const RawTerminal* const terminal = place;
            terminal != nullptr && terminal->ShowsMessages()) {
            function(*terminal);
        }
    }
}

// What was typed for the guest answers no question, and what answers one isn't for the guest, which
// may go on meanwhile.
class TerminalLoan {
  public:
    explicit TerminalLoan(bool forAnswer) : forAnswer_(forAnswer) {
        const std::lock_guard lock(terminalsLock);
        numLoans++;
        numAnswers += forAnswer ? 1 : 0;
        ForEachTerminal([&](const RawTerminal& terminal) {
            if (forAnswer) {
                terminal.DropInput();
            }
            terminal.Restore();
        });
    }
    ~TerminalLoan() {
        const std::lock_guard lock(terminalsLock);
        numAnswers -= forAnswer_ ? 1 : 0;
        if (--numLoans == 0) {
            ForEachTerminal([](const RawTerminal& terminal) { terminal.MakeRawAgain(); });
        }
    }
    TerminalLoan(const TerminalLoan&) = delete;
    TerminalLoan& operator=(const TerminalLoan&) = delete;

  private:
    const bool forAnswer_;
};

template <auto kCallback, bool kForAnswer, typename... Arguments>
auto OnTerminal(Arguments... arguments) {
    const TerminalLoan loan(kForAnswer);
    return (console.*kCallback)(arguments...);
}

template <auto kCallback, bool kForAnswer>
void Wrap(MsgCallbacks* callbacks) {
    auto& callback = callbacks->*kCallback;
    const std::remove_reference_t<decltype(callback)> wrapped = OnTerminal<kCallback, kForAnswer>;
    if (callback != nullptr && callback != wrapped) {
        console.*kCallback = std::exchange(callback, wrapped);
    }
}

void LendTerminalsToMessages() {
    MsgCallbacks callbacks = Msg_GetCallbacks();
    if (callbacks.post == nullptr) {
        return;  // management clients have taken the place of the terminal
    }
    Wrap<&MsgCallbacks::post, false>(&callbacks);
    Wrap<&MsgCallbacks::question, true>(&callbacks);
    Wrap<&MsgCallbacks::progress, false>(&callbacks);
    Wrap<&MsgCallbacks::hint, true>(&callbacks);
    Wrap<&MsgCallbacks::questionList, true>(&callbacks);
    Wrap<&MsgCallbacks::hintList, true>(&callbacks);
    Msg_SetCallbacks(callbacks);
}

void CloseAllBut(int a, int b) {
    const auto [low, high] = std::minmax({static_cast<unsigned>(a), static_cast<unsigned>(b)});
    if (low > 0) {
        close_range(0, low - 1, 0);
    }
    close_range(low + 1, high - 1, 0);  // refused when there is nothing between them
    close_range(high + 1, ~0u, 0);
}

}  // namespace

std::unique_ptr<RawTerminal> RawTerminal::Create(int fd) {
    std::unique_ptr<RawTerminal> terminal(new RawTerminal(fd));
    if (tcgetattr(fd, &terminal->saved_) != 0) {
        return nullptr;
    }
    terminal->raw_ = terminal->saved_;
    cfmakeraw(&terminal->raw_);
    if (!terminal->StartGuardian() || tcsetattr(fd, TCSANOW, &terminal->raw_) != 0) {
        return nullptr;
    }
    ReplaceTerminal(nullptr, terminal.get());
    LendTerminalsToMessages();
    return terminal;
}

RawTerminal::~RawTerminal() {
    const ErrnoGuard keepErrno;
    ReplaceTerminal(this, nullptr);
    if (guardian_ > 0) {
        GiveBack();
        kill(guardian_, SIGKILL);
        while (waitpid(guardian_, nullptr, 0) < 0 && errno == EINTR) {
        }
    }
}

// One can be open under several names, such as /dev/tty.
bool RawTerminal::IsSameAs(int fd) const {
    const auto number = [](int terminal) {
        unsigned device = 0;
        return ioctl(terminal, TIOCGDEV, &device) == 0 ? device : 0;
    };
    const unsigned mine = number(fd_);
    return mine != 0 && number(fd) == mine;
}

bool RawTerminal::ShowsMessages() const {
    return IsSameAs(STDIN_FILENO) || IsSameAs(STDOUT_FILENO) || IsSameAs(STDERR_FILENO);
}

bool RawTerminal::IsAsking() const { return numAnswers > 0 && IsSameAs(STDIN_FILENO); }

void RawTerminal::Restore() const {
    const SignalsBlocked blocked;
    termios now;
    if (tcgetattr(fd_, &now) == 0 && HasModesOf(now, raw_)) {
        tcsetattr(fd_, TCSANOW, &saved_);
    }
}

void RawTerminal::MakeRawAgain() const {
    const SignalsBlocked blocked;
    termios now;
    if (tcgetattr(fd_, &now) == 0 && HasModesOf(now, saved_)) {
        tcsetattr(fd_, TCSANOW, &raw_);
    }
}

void RawTerminal::GiveBack() const {
    termios now;
    if (tcgetattr(fd_, &now) == 0 && HasModesOf(now, raw_)) {
        DropInput();
    }
    Restore();
}

void RawTerminal::DropInput() const {
    const SignalsBlocked blocked;
    tcflush(fd_, TCIFLUSH);
}

bool RawTerminal::StartGuardian() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        return false;
    }
    const Descriptor readEnd(ends[0]);
    lifeline_.Reset(ends[1]);
    const SignalsBlocked blocked;  // for good in the guardian: it outlives signals to the whole job
    guardian_ = _Fork();
    if (guardian_ == 0) {
        Guard(readEnd.Get());
    }
    return guardian_ > 0;
}

// The copy of a process with threads: nothing here allocates or takes a lock.
void RawTerminal::Guard(int lifeline) const {
    CloseAllBut(fd_, lifeline);
    char byte;
    while (read(lifeline, &byte, 1) < 0 && errno == EINTR) {
    }
    GiveBack();
    _exit(0);
}

// The shell that waits for the process may look at the terminal before the guardian has.
void SerialPanicHook() {
    for (const auto& place : terminals) {
        if (const RawTerminal* const terminal = place) {
            terminal->GiveBack();
        }
    }
}
