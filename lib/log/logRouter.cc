// From a message to the outputs: the registry, the log lock, and the lines that have to wait.
//
// A thread formats its message first and then enters the log (LogLock). Inside, the message is
// split into lines, each line gets its record, and every output whose level admits it writes it.
// Lines of threads that can't enter wait in the ring `parked`, which has a lock of its own that is
// never held for long.
#include "lib/log/logRouter.h"

#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <string.h>
#include <sys/uio.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <optional>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/log/logTogether.h"
#include "lib/misc/errnoGuard.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"

const char* logAppName;
const char* logAppVersion;
const char* logBuildNumber;
const char* logCompilationOption;

namespace {

constexpr int kMaxOutputs = 10;
constexpr uint32_t kLogLockRank = 0xff000002;

// "logLock", made by the first line. Guards what is below it.
MXUserRecLock* logLock;
LogOutput* outputs[kMaxOutputs];
std::atomic<int> outputCount;  // read without the lock to tell whether there are any
bool partialLine;              // the last piece didn't end its line
bool replaying;                // a thread has `replayBuffer`
char replayBuffer[kLogBufferSize];

// The lock's holder has more lines to come, with which the outputs write those that they have.
constinit std::atomic<bool> together = false;
constinit std::atomic<bool> lockFree = false;  // nobody takes logLock any more
// Read without the lock, to tell early whether a line is wanted.
constinit std::atomic<int> maxLevel = LOG_LEVEL_INFO;
constinit std::atomic<int> stderrLevel = LOG_LEVEL_NONE;

bool GoesToStderr(const LogLevel& level) {
    return level.number != LOG_LEVEL_AUDIT && stderrLevel >= level.number;
}

bool GoesToOutputs(const LogLevel& level) {
    return level.number == LOG_LEVEL_AUDIT || maxLevel >= level.number;
}

// How often the thread is inside the log. Initial-exec, as signal handlers read it.
constinit thread_local int nesting __attribute__((tls_model("initial-exec"))) = 0;

// ---- Lines that wait -------------------------------------------------------------------------

constinit LogRing parked;  // under parkedBusy
constinit std::atomic<bool> parkedBusy = false;
constinit std::atomic<uint32_t> parkedCount = 0;  // read without the lock

// Holds `parked`. Signals are blocked meanwhile, so that no handler waits for the thread that it
// has interrupted. A holder neither sleeps nor waits: one that seems to was lost in a fork or a
// fault, and its hold is taken over.
class ParkedLock {
  public:
    ParkedLock() {
        sigset_t signals;
        sigfillset(&signals);
        for (int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT}) {
            sigdelset(&signals, fault);
        }
        pthread_sigmask(SIG_BLOCK, &signals, &signals_);
        for (int tries = 0; parkedBusy.exchange(true, std::memory_order_acquire); tries++) {
            if (tries == 1000) {
                break;
            }
            const timespec pause = {0, tries < 100 ? 0 : 1'000'000};
            nanosleep(&pause, nullptr);
        }
    }
    ~ParkedLock() {
        parkedCount.store(parked.Count(), std::memory_order_relaxed);
        parkedBusy.store(false, std::memory_order_release);
        pthread_sigmask(SIG_SETMASK, &signals_, nullptr);
    }
    ParkedLock(const ParkedLock&) = delete;
    ParkedLock& operator=(const ParkedLock&) = delete;

  private:
    sigset_t signals_;
};

// ---- Records ---------------------------------------------------------------------------------

char* WriteDigits(char* to, unsigned value, int digits) {
    for (int i = digits - 1; i >= 0; i--) {
        to[i] = static_cast<char>('0' + value % 10);
        value /= 10;
    }
    return to + digits;
}

// Seconds since 1970, already moved to the local time.
char* WriteDate(char* to, int64_t localSeconds) {
    using namespace std::chrono;
    const sys_seconds time{seconds{localSeconds}};
    const sys_days day = floor<days>(time);
    const year_month_day date{day};
    const hh_mm_ss clock{time - day};
    to = WriteDigits(to, static_cast<unsigned>(static_cast<int>(date.year())), 4);
    *to++ = '-';
    to = WriteDigits(to, static_cast<unsigned>(date.month()), 2);
    *to++ = '-';
    to = WriteDigits(to, static_cast<unsigned>(date.day()), 2);
    *to++ = 'T';
    to = WriteDigits(to, static_cast<unsigned>(clock.hours().count()), 2);
    *to++ = ':';
    to = WriteDigits(to, static_cast<unsigned>(clock.minutes().count()), 2);
    *to++ = ':';
    to = WriteDigits(to, static_cast<unsigned>(clock.seconds().count()), 2);
    *to = '\0';
    return to;
}

char* WriteOffset(char* to, int minutes) {
    if (minutes == 0) {
        *to++ = 'Z';
    } else {
        *to++ = minutes < 0 ? '-' : '+';
        to = WriteDigits(to, static_cast<unsigned>(std::abs(minutes)) / 60, 2);
        *to++ = ':';
        to = WriteDigits(to, static_cast<unsigned>(std::abs(minutes)) % 60, 2);
    }
    *to = '\0';
    return to;
}

// The latest second with a known distance from UTC: seconds since 1970 in the upper 48 bits, the
// distance in minutes plus 32768 below. 0: none yet.
constinit std::atomic<uint64_t> knownOffset = 0;

void WriteTime(LogLineRecord* record) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    const uint64_t known = knownOffset.load(std::memory_order_relaxed);
    const auto knownSecond = static_cast<int64_t>(known >> 16);
    int offset = static_cast<int>(known & 0xffff) - 32768;
    const auto milliseconds = static_cast<unsigned>(now.tv_nsec / 1'000'000);

    char* fraction = record->milliseconds;
    *fraction++ = '.';
    *WriteDigits(fraction, milliseconds, 3) = '\0';

    if (known != 0 && VThread_IsInSignalHandler()) {
        // The host's time zone can't be asked here: the last known local time, and what has passed
        // since.
        char* end = WriteOffset(WriteDate(record->date, knownSecond + offset * 60), offset);
        const int64_t elapsed = std::max<int64_t>(now.tv_sec - knownSecond, 0);
        Str_Snprintf(end, record->date + sizeof record->date - end, "[+%ld", elapsed);
        strcpy(record->offset, "]");
        return;
    }
    if (known == 0 || knownSecond != now.tv_sec) {
        offset = 0;
        if (!VThread_IsInSignalHandler()) {
            tm local = {};
            localtime_r(&now.tv_sec, &local);
            offset = static_cast<int>(local.tm_gmtoff / 60);
            knownOffset.store(static_cast<uint64_t>(now.tv_sec) << 16 | (offset + 32768),
                              std::memory_order_relaxed);
        }
    }
    WriteDate(record->date, now.tv_sec + offset * 60);
    WriteOffset(record->offset, offset);
}

// Calls `take` with each piece of a message: up to the end of a line, or of the text. `partial`
// tells whether the piece before ended within a line, and then whether the last one did.
template <typename Take>
void ForEachPiece(LogLineRecord record, std::string_view text, bool* partial, Take take) {
    while (!text.empty()) {
        const size_t length = std::min(text.find('\n'), text.size() - 1) + 1;
        record.lineStart = !*partial;
        *partial = text[length - 1] != '\n';
        take(record, text.substr(0, length));
        text.remove_prefix(length);
        record.continuation = true;
    }
}

void WriteToOutputs(const LogLineRecord& record, std::string_view text) {
    for (int i = 0; i < outputCount; i++) {
        if (outputs[i]->level >= record.level) {
            outputs[i]->Write(record, text);
        }
    }
}

void FlushOutputs() {
    for (int i = 0; i < outputCount && !together; i++) {
        outputs[i]->Flush();
    }
}

// Writes the lines that wait, in front of anything newer. Those that this very writing produces
// stay for the next time.
void Replay() {
    if (parkedCount.load(std::memory_order_relaxed) == 0 || outputCount == 0 || partialLine ||
        replaying) {
        return;
    }
    replaying = true;
    for (uint32_t left = parkedCount.load(std::memory_order_relaxed); left > 0; left--) {
        LogLineRecord record;
        size_t length;
        {
            ParkedLock lock;
            length = parked.Pop(&record, replayBuffer, sizeof replayBuffer - 1);
        }
        if (length == 0) {
            break;
        }
        if (replayBuffer[length - 1] != '\n') {
            replayBuffer[length++] = '\n';
        }
        WriteToOutputs(record, {replayBuffer, length});
    }
    FlushOutputs();
    replaying = false;
}

void Park(const LogLevel& level, std::string_view text) {
    const LogLineRecord record = Log_MakeRecord(level);
    bool partial = false;
    ParkedLock lock;
    ForEachPiece(record, text, &partial, [](const LogLineRecord& line, std::string_view piece) {
        parked.Push(line, piece);
    });
}

// ---- The log lock ----------------------------------------------------------------------------

// A child process has only the thread that forked, and gets the log whole: nobody else is inside at
// that moment.
struct ForkHold {
    LogLock log;
    ParkedLock parked;
};
// The calling thread's: several may be about to fork, of which the log lock admits one.
thread_local std::optional<ForkHold> forkHold;

void MakeLock() {
    if (__atomic_load_n(&logLock, __ATOMIC_ACQUIRE) == nullptr) {
        MXUser_GetOrCreateRecLock(&logLock, "logLock", kLogLockRank);
        static std::atomic<bool> registered = false;
        if (!registered.exchange(true)) {
            const auto leave = [] { forkHold.reset(); };
            pthread_atfork([] { forkHold.emplace(); }, leave, leave);
        }
    }
}

// Waits a while for whoever has the lock, who may in turn be waiting for the calling thread.
bool TryLockFor(int milliseconds) {
    for (; !MXUser_TryAcquireRecLock(logLock); milliseconds--) {
        if (milliseconds == 0) {
            return false;
        }
        const timespec pause = {0, 1'000'000};
        nanosleep(&pause, nullptr);
    }
    return true;
}

// ---- The registry, under the log lock --------------------------------------------------------

void UpdateLevels() {
    int level = outputCount == 0 ? LOG_LEVEL_INFO : LOG_LEVEL_NONE;
    for (int i = 0; i < outputCount; i++) {
        level = std::max(level, outputs[i]->level);
    }
    maxLevel = level;
    stderrLevel = outputCount == 0 ? LOG_LEVEL_NONE : outputs[0]->stderrLevel;
}

// A custom output is the only one, and there is one standard output stream.
bool MayJoin(const LogOutput& output) {
    using Kind = LogOutput::Kind;
    return outputCount < kMaxOutputs &&
           std::none_of(outputs, outputs + outputCount, [&](const LogOutput* other) {
               return other->name == output.name || other->kind == Kind::Custom ||
                      output.kind == Kind::Custom ||
                      (other->kind == Kind::Stdio && output.kind == Kind::Stdio);
           });
}

int Find(const LogOutput* output) {
    return static_cast<int>(std::find(outputs, outputs + outputCount, output) - outputs);
}

bool MayReplace(const LogOutput* old, const LogOutput* replacement, LogTakeOver takeOver) {
    if (Find(old) == outputCount) {
        return false;
    }
    if (replacement == nullptr) {
        return takeOver == LogTakeOver::No;
    }
    return replacement->kind == old->kind && replacement->name == old->name &&
           (takeOver == LogTakeOver::No ||
            (old->kind == LogOutput::Kind::File && old->FileName() != replacement->FileName()));
}

}  // namespace

LogLineRecord Log_MakeRecord(const LogLevel& level) {
    LogLineRecord record;
    record.level = static_cast<uint8_t>(level.number);
    record.lineStart = true;
    record.continuation = false;
    record.designator = level.designator;
    const char* name = VThread_CurName();
    record.threadName[0] = '\0';
    strncat(record.threadName, *name == '\0' ? "*UNKNOWN*" : name, sizeof record.threadName - 1);
    WriteTime(&record);
    return record;
}

size_t LogPrefix::Write(const LogLineRecord& record, char* buffer) const {
    char* to = buffer;
    if (timeStamps) {
        to = stpcpy(to, record.date);
        if (milliseconds) {
            to = stpcpy(to, record.milliseconds);
        }
        to = stpcpy(stpcpy(to, record.offset), "| ");
    }
    if (threadName) {
        to = stpcpy(stpcpy(to, record.threadName), "| ");
    }
    if (levelDesignator) {
        *to++ = record.designator;
        to = WriteDigits(to, record.level, 3);
        *to++ = record.continuation ? '+' : ':';
        *to++ = ' ';
    }
    return to - buffer;
}

size_t Log_WriteFully(int fd, std::string_view prefix, std::string_view text) {
    const auto rest = [](std::string_view part, size_t done) {
        return iovec{const_cast<char*>(part.data()) + done, part.size() - done};
    };
    size_t written = 0;
    while (written < prefix.size() + text.size()) {
        const size_t ofPrefix = std::min(written, prefix.size());
        const iovec parts[] = {rest(prefix, ofPrefix), rest(text, written - ofPrefix)};
        const ssize_t count = writev(fd, parts, 2);
        if (count > 0) {
            written += count;
        } else if (count < 0 && errno == EAGAIN) {
            // Somebody has made the terminal or the pipe non-blocking.
            pollfd ready = {fd, POLLOUT, 0};
            if (poll(&ready, 1, 1000) <= 0) {
                break;
            }
        } else if (count == 0 || errno != EINTR) {
            break;
        }
    }
    return written;
}

// ---- Entering --------------------------------------------------------------------------------

LogLock::LogLock() {
    if (nesting++ > 0) {
        return;
    }
    if (!lockFree) {
        MakeLock();
        if (MXUser_IsInPanic()) {
            // The panic must be told, whatever became of the thread that has the lock.
            locked_ = TryLockFor(1000);
            if (!locked_) {
                lockFree = true;
            }
        } else if (VThread_IsInSignalHandler()) {
            locked_ = TryLockFor(100);
            if (!locked_) {
                return;
            }
        } else {
            MXUser_AcquireRecLock(logLock);
            locked_ = true;
        }
    }
    entered_ = true;
    Replay();
}

LogLock::~LogLock() {
    if (entered_) {
        Replay();
    }
    const uint32_t left = parkedCount.load(std::memory_order_relaxed);
    if (locked_) {
        MXUser_ReleaseRecLock(logLock);
    }
    nesting--;
    if (entered_ && parkedCount.load(std::memory_order_relaxed) > left) {
        LogLock again;  // for the lines of a signal that came while the thread was leaving
    }
}

LogLockPause::LogLockPause() : held_(Log_IsLockHeld()) {
    if (held_) {
        MXUser_ReleaseRecLock(logLock);
    }
}

LogLockPause::~LogLockPause() {
    if (held_) {
        MXUser_AcquireRecLock(logLock);
    }
}

LogTogether::LogTogether() {
    if (lockFree || VThread_IsInSignalHandler() || MXUser_IsInPanic() || Log_IsLockHeld()) {
        return;
    }
    MXUser_AcquireRecLock(logLock);
    // A custom output is called without the lock.
    active_ = outputCount > 0 && outputs[0]->kind != LogOutput::Kind::Custom;
    if (active_) {
        together = true;
    } else {
        MXUser_ReleaseRecLock(logLock);
    }
}

LogTogether::~LogTogether() {
    if (active_) {
        ErrnoGuard keep;
        together = false;
        {
            LogLock lock;
            FlushOutputs();
        }
        MXUser_ReleaseRecLock(logLock);
    }
}

void Log_EnterPanic() {
    ErrnoGuard keep;
    while ((nesting > 0 || together) && Log_IsLockHeld()) {
        MXUser_ReleaseRecLock(logLock);
        together = false;
        replaying = false;
    }
    nesting = 0;
}

void Log_SetLockFree(bool free) {
    lockFree = free;
    nesting = 0;
}

bool Log_IsLockHeld() {
    MakeLock();
    return MXUser_IsCurThreadHoldingRecLock(logLock);
}

// ---- Messages --------------------------------------------------------------------------------

bool Log_IsWanted(const LogLevel& level) { return GoesToStderr(level) || GoesToOutputs(level); }

void Log_Route(const LogLevel& level, std::string_view text) {
    LogLock lock;
    if (GoesToStderr(level)) {
        Log_WriteFully(STDERR_FILENO, {}, text);
    }
    if (GoesToOutputs(level)) {
        if (lock.Entered() && outputCount > 0) {
            Log_Dispatch(level, text);
        } else {
            Park(level, text);
        }
    }
}

void Log_Dispatch(const LogLevel& level, std::string_view text) {
    ForEachPiece(Log_MakeRecord(level), text, &partialLine, WriteToOutputs);
    FlushOutputs();
}

bool Log_LevelIsOn(int level) {
    return Log_HasOutputs() && (level == LOG_LEVEL_AUDIT || level <= maxLevel);
}

// ---- Outputs and levels ----------------------------------------------------------------------

LogOutput* Log_RegisterOutput(std::unique_ptr<LogOutput>&& output) {
    ErrnoGuard keep;
    if (output == nullptr) {
        return nullptr;
    }
    {
        // Opening may replace an old file: not for an output that will be refused.
        LogLock lock;
        if (!MayJoin(*output)) {
            return nullptr;
        }
    }
    if (!output->Open()) {
        return nullptr;
    }
    LogLock lock;
    if (!MayJoin(*output)) {
        return nullptr;
    }
    output->registered = true;
    outputs[outputCount++] = output.get();
    UpdateLevels();
    return output.release();
}

bool Log_SwapOutput(LogOutput* old, std::unique_ptr<LogOutput>&& replacement,
                    LogTakeOver takeOver) {
    ErrnoGuard keep;
    {
        LogLock lock;
        if (!MayReplace(old, replacement.get(), takeOver)) {
            return false;
        }
    }
    if (replacement != nullptr && !replacement->Open()) {
        return false;
    }
    {
        LogLock lock;
        if (!MayReplace(old, replacement.get(), takeOver)) {
            return false;
        }
        const int slot = Find(old);
        if (replacement == nullptr) {
            outputs[slot] = outputs[--outputCount];
        } else {
            if (takeOver == LogTakeOver::Contents) {
                replacement->TakeOver(old);
            }
            replacement->registered = true;
            outputs[slot] = replacement.release();
        }
        UpdateLevels();
        old->registered = false;
    }
    Log_FreeOutput(old);
    return true;
}

bool Log_FreeOutput(LogOutput* output) {
    ErrnoGuard keep;
    if (output != nullptr && output->registered) {
        return false;
    }
    delete output;
    return true;
}

void Log_Shutdown() {
    ErrnoGuard keep;
    LogOutput* former[kMaxOutputs];
    int count;
    {
        LogLock lock;
        partialLine = false;
        Replay();
        count = outputCount.exchange(0);
        std::copy_n(outputs, count, former);
        UpdateLevels();
    }
    lockFree = false;
    for (int i = 0; i < count; i++) {
        former[i]->registered = false;
        Log_FreeOutput(former[i]);
    }
}

void Log_DisableThrottling() {
    ErrnoGuard keep;
    LogLock lock;
    for (int i = 0; lock.Entered() && i < outputCount; i++) {
        outputs[i]->DisableThrottling();
    }
}

int Log_SetOutputLevel(LogOutput* output, int level) {
    ErrnoGuard keep;
    LogLock lock;
    const int previous = std::exchange(output->level, level);
    UpdateLevels();
    return previous;
}

int Log_SetStderrLevel(int level) { return stderrLevel.exchange(level); }
int Log_GetStderrLevel() { return stderrLevel; }

bool Log_HasOutputs() { return outputCount > 0; }

std::string Log_GetOutputFileName(const LogOutput* output) { return output->FileName(); }

std::string Log_GetFileName() {
    ErrnoGuard keep;
    LogLock lock;
    const auto file = std::find_if(outputs, outputs + outputCount, [](const LogOutput* output) {
        return output->kind == LogOutput::Kind::File;
    });
    return file == outputs + outputCount ? std::string() : (*file)->FileName();
}

void Log_SetProductInfo(const char* appName, const char* version, const char* buildNumber,
                        const char* compilationOption) {
    ErrnoGuard keep;
    const auto set = [](const char** text, const char* value) {
        if (*text == nullptr && value != nullptr) {
            *text = strdup(value);
        }
    };
    set(&logAppName, appName);
    set(&logAppVersion, version);
    set(&logBuildNumber, buildNumber);
    set(&logCompilationOption, compilationOption);
}
