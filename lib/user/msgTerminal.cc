// A thread writes, so that a terminal that has stopped holds up nobody else.
#include "lib/user/msgTerminal.h"

#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

#include "lib/sig/sig.h"
#include "lib/unicode/codeSet.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

constexpr std::chrono::milliseconds kPatience(100);
constexpr int kMostWaits = 100;  // for a thread that a busy host doesn't let run
constexpr size_t kMostWaiting = 64 << 10;

struct Piece {
    int fd;
    std::string text;
};

struct Terminal {
    std::mutex mutex;  // guards all of it
    std::condition_variable added, written;
    std::deque<Piece> pieces;  // the first is being written
    size_t waitingBytes = 0;
    bool hasThread = false;
    bool isStuck = false;  // nobody waits again until everything is out
};

thread_local bool isTerminalThread = false;

// Never freed: the thread lives as long as the process.
Terminal& GetTerminal() {
    static Terminal& terminal = *new Terminal;
    return terminal;
}

void WriteAll(const Piece& piece) {
    for (size_t done = 0; done < piece.text.size();) {
        const ssize_t length = write(piece.fd, piece.text.data() + done, piece.text.size() - done);
        if (length > 0) {
            done += static_cast<size_t>(length);
        } else if (length < 0 && errno == EAGAIN) {  // somebody else has made it non-blocking
            std::this_thread::sleep_for(kPatience);
        } else if (length == 0 || errno != EINTR) {
            return;
        }
    }
}

void Run() {
    pthread_setname_np(pthread_self(), "terminal");
    Sig_BlockThreadSignals();  // gives it a stack for its faults
    isTerminalThread = true;
    Terminal& terminal = GetTerminal();
    std::unique_lock lock(terminal.mutex);
    for (;;) {
        terminal.added.wait(lock, [&] { return !terminal.pieces.empty(); });
        const Piece& piece = terminal.pieces.front();  // stays in place while others are added
        lock.unlock();
        WriteAll(piece);
        lock.lock();
        terminal.waitingBytes -= piece.text.size();
        terminal.pieces.pop_front();
        if (terminal.pieces.empty()) {
            terminal.isStuck = false;
            terminal.written.notify_all();
        }
    }
}

bool TakesText(int fd) {
    pollfd ready = {fd, POLLOUT, 0};
    return poll(&ready, 1, 0) != 0;
}

// The process's signals are for its other threads. The thread's own faults aren't: the kernel ends
// a process that blocks them, without a report.
void StartThread() {
    sigset_t others, before;
    sigfillset(&others);
    for (const int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT}) {
        sigdelset(&others, fault);
    }
    pthread_sigmask(SIG_SETMASK, &others, &before);
    std::thread(Run).detach();
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

// In the locale's encoding, as far as it has a form there: most of a message says more than
// nothing.
std::string Encode(std::string text) {
    Unicode_HideControls(text);
    return CodeSet_Convert("UTF-8", text, CodeSet_CurrentCodeSetName(), CodeSetErrors::Substitute)
        .value_or(text);
}

void Write(int fd, std::string bytes) {
    if (isTerminalThread) {  // a fault of its own has ended its work
        return WriteAll({fd, bytes});
    }
    Terminal& terminal = GetTerminal();
    std::unique_lock lock(terminal.mutex);
    if (terminal.waitingBytes + bytes.size() > kMostWaiting && !terminal.pieces.empty()) {
        return;
    }
    if (!std::exchange(terminal.hasThread, true)) {
        StartThread();
    }
    terminal.waitingBytes += bytes.size();
    terminal.pieces.push_back({fd, std::move(bytes)});
    terminal.added.notify_one();
    // What isn't out when the process ends is lost.
    for (int waits = 1; !terminal.isStuck; waits++) {
        if (terminal.written.wait_for(lock, kPatience, [&] { return terminal.pieces.empty(); })) {
            return;
        }
        terminal.isStuck = waits == kMostWaits || !TakesText(terminal.pieces.front().fd);
    }
}

}  // namespace

void MsgTerminalWrite(int fd, const std::string& text) { Write(fd, Encode(text)); }
void MsgTerminalRewriteLine(int fd, const std::string& text) { Write(fd, "\r" + Encode(text)); }
