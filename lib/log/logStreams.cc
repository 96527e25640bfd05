// The outputs that aren't files of their own: the system log, the standard output stream and a
// function of somebody's.
#include <errno.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <sys/un.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "lib/config/cfgView.h"
#include "lib/log/log.h"
#include "lib/log/logRouter.h"
#include "lib/log/logSettings.h"
#include "lib/misc/errnoGuard.h"
#include "lib/string/str.h"

namespace {

// ---- The system log --------------------------------------------------------------------------

constexpr size_t kMaxSyslogIdent = 48;

// Levels without a case go by number: from LOG_LEVEL_DEBUG up they become LOG_DEBUG, below it
// LOG_NOTICE, which is more urgent than the LOG_INFO of verbose lines.
int SyslogPriority(int level) {
    switch (level) {
        case LOG_LEVEL_PANIC:
            return LOG_EMERG;
        case LOG_LEVEL_ERROR:
            return LOG_ERR;
        case LOG_LEVEL_WARNING:
            return LOG_WARNING;
        case LOG_LEVEL_VERBOSE:
        case LOG_LEVEL_TRIVIA:
            return LOG_INFO;
        default:
            return level >= LOG_LEVEL_DEBUG ? LOG_DEBUG : LOG_NOTICE;
    }
}

// Speaks to the daemon itself: the host library's syslog call allocates, takes locks and reads the
// time zone, none of which may happen in a signal handler, and it drops what it can't send. Here
// the latest lines wait while the daemon is away.
class SyslogOutput : public LogOutput {
  public:
    SyslogOutput(const char* name, const LogSettings& settings, std::string ident)
        : LogOutput(Kind::Syslog, name,
                    settings.GetLevel("log.syslogLevel", "log.syslogMinLevel", LOG_LEVEL_INFO),
                    settings.GetStderrLevel()),
          ident_(std::move(ident)) {}
    ~SyslogOutput() override { Disconnect(); }

    bool Open() override;
    void Write(const LogLineRecord& record, std::string_view text) override;

  private:
    bool FormatNext();
    bool Send();
    bool Connect();
    void Disconnect();

    const std::string ident_;
    int socket_ = -1;
    bool stalled_ = false;  // the daemon has let a line wait too long
    // Lines not yet formatted. The line in `text_` has already left the ring and is older than all
    // of these.
    LogRing waiting_;
    char header_[128];  // of the line in `text_`, the next to be sent
    char text_[kLogBufferSize];
    size_t textLength_ = 0;  // 0: there is none
};

bool SyslogOutput::Open() {
    // A null must not reach %s, and the names are null until the process sets them.
    const auto orUnknown = [](const char* text) { return text == nullptr ? "unknown" : text; };
    char label[512];
    Str_Snprintf(label, sizeof label, "Log for %s version=%s build=%s option=%s\n",
                 orUnknown(logAppName), orUnknown(logAppVersion), orUnknown(logBuildNumber),
                 orUnknown(logCompilationOption));
    // The label takes the same way as other lines, so it waits if the daemon is away, and opening
    // succeeds regardless.
    Write(Log_MakeRecord(Log_LevelOrInfo(LOG_LEVEL_INFO)), label);
    return true;
}

void SyslogOutput::Write(const LogLineRecord& record, std::string_view text) {
    waiting_.Push(record, text);
    // The line left over from an earlier call goes first, then the ring in its order. FormatNext
    // overwrites `text_`, so it may run only when `textLength_` is 0. If A is stuck in `text_` and
    // B in the ring, writing C sends A, B, C. When Send fails, the length stays and the next Write
    // tries that line again.
    while ((textLength_ > 0 || FormatNext()) && Send()) {
        textLength_ = 0;
    }
}

bool SyslogOutput::FormatNext() {
    static constexpr char kMonths[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                          "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    LogLineRecord record;
    textLength_ = waiting_.Pop(&record, text_, sizeof text_);
    // "2026-12-26T06:29:00" becomes "Dec 26 06:29:00".
    const char* date = record.date;
    // For "2026-12-26" this gives 10 * 1 + 2 = 12, and (12 + 11) % 12 = 11 picks "Dec"; January
    // gives 12 % 12 = 0.
    const int month = 10 * (date[5] - '0') + date[6] - '0';
    const int day = 10 * (date[8] - '0') + date[9] - '0';
    // The number in angle brackets joins facility and priority: an error is 8 | 3, "<11>". The
    // longest header fits: 20 characters up to the ident, 48 of ident and 14 for a ten-digit
    // process ID with its brackets, colon and blank make 82 of 128.
    Str_Snprintf(header_, sizeof header_,
                 "<%d>%s %2d %.8s %s[%d]: ", LOG_USER | SyslogPriority(record.level),
                 kMonths[(month + 11) % 12], day, date + strlen("2026-12-26T"), ident_.c_str(),
                 getpid());
    return textLength_ > 0;
}

// False when the daemon isn't there or doesn't take the line in time: it stays the next one.
bool SyslogOutput::Send() {
    // Both parts leave in one datagram, so the daemon gets header and text as a single message
    // without their being copied together.
    iovec parts[] = {{header_, strlen(header_)}, {text_, textLength_}};
    const msghdr message = {.msg_iov = parts, .msg_iovlen = 2};
    // The first attempt may find a socket whose daemon has gone; the second uses a fresh
    // connection. More would only hold up the caller.
    for (int attempt = 0; attempt < 2; attempt++) {
        if (socket_ < 0 && !Connect()) {
            return false;
        }
        // MSG_NOSIGNAL turns a lost peer into an error instead of a SIGPIPE. An interrupted call
        // is simply repeated.
        while (sendmsg(socket_, &message, MSG_DONTWAIT | MSG_NOSIGNAL) < 0) {
            if (errno == EMSGSIZE) {
                return true;  // no daemon takes it; the others mustn't wait for it
            }
            if (errno == EAGAIN) {
                pollfd ready = {socket_, POLLOUT, 0};
                // The first full queue costs up to a second. After that poll only looks, with a
                // timeout of 0, so a hanging daemon doesn't delay each further line by a second.
                // Any result but a timeout clears the flag and sends again.
                stalled_ = poll(&ready, 1, stalled_ ? 0 : 1000) == 0;
                if (stalled_) {
                    return false;
                }
            } else if (errno != EINTR) {
                Disconnect();  // the daemon has been restarted: its socket is another
                break;
            }
        }
        // The loop ends with an open socket only when the line was sent; after a Disconnect it is
        // -1 and the next attempt connects anew.
        if (socket_ >= 0) {
            return true;
        }
    }
    return false;
}

// Leaves `socket_` either connected or -1, which is what Send relies on. SOCK_CLOEXEC keeps the
// descriptor out of programs that the process starts.
bool SyslogOutput::Connect() {
    const sockaddr_un address = {AF_UNIX, "/dev/log"};
    socket_ = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket_ >= 0 &&
        connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        Disconnect();
    }
    return socket_ >= 0;
}

void SyslogOutput::Disconnect() {
    if (socket_ >= 0) {
        close(socket_);
        // Makes a second call harmless, as from the destructor after a failed connection.
        socket_ = -1;
    }
}

// ---- The standard output stream --------------------------------------------------------------

class StdioOutput : public LogOutput {
  public:
    // The ".stdio" is part of these keys themselves, since the settings come without an output
    // name. Unless a level is set, the output gets LOG_LEVEL_NONE.
    explicit StdioOutput(const LogSettings& settings)
        : LogOutput(Kind::Stdio, "stdio",
                    settings.GetLevel("log.stdoutLevel", "log.stdoutMinLevel", LOG_LEVEL_NONE),
                    settings.GetStderrLevel()),
          prefix_{.timeStamps = settings.GetBool("log.useTimeStamps.stdio", false),
                  .milliseconds = settings.GetBool("log.useMilliseconds.stdio", false),
                  .threadName = settings.GetBool("log.useThreadName.stdio", false),
                  .levelDesignator = settings.GetBool("log.useLevelDesignator.stdio", false)} {}

    void Write(const LogLineRecord& record, std::string_view text) override {
        char prefix[LogPrefix::kMaxLength];
        // The text may continue a line begun by an earlier call, and a prefix must not land in its
        // middle.
        const size_t length = record.lineStart ? prefix_.Write(record, prefix) : 0;
        Log_WriteFully(STDOUT_FILENO, {prefix, length}, text);
    }

  private:
    const LogPrefix prefix_;
};

// ---- A function ------------------------------------------------------------------------------

class CustomOutput : public LogOutput {
  public:
    CustomOutput(int level, LogCustomFn write)
        : LogOutput(Kind::Custom, "custom", level, LOG_LEVEL_NONE), write_(write) {}

    void Write(const LogLineRecord& record, std::string_view text) override {
        // The function needs a NUL, and other threads use the log's buffers meanwhile.
        char* copy = static_cast<char*>(alloca(text.size() + 1));
        *std::copy(text.begin(), text.end(), copy) = '\0';
        // Once the lock is released, other threads may change what the record refers to or remove
        // this output, so everything the call needs is copied first. Nothing of the object or the
        // record may be touched after the pause begins.
        const LogCustomFn write = write_;
        const int level = record.level;
        // Lasts to the end of the scope, so the lock is back before Write returns to its caller.
        // The copy dies there too: the function must not keep the pointer.
        LogLockPause pause;
        write(level, copy);
    }

  private:
    const LogCustomFn write_;
};

// Null isn't empty: it means "not given", which the callers mostly allow, while "" is refused.
bool IsEmpty(const char* text) { return text != nullptr && *text == '\0'; }

}  // namespace

std::unique_ptr<LogOutput> Log_NewSyslogOutput(const char* appPrefix, const char* name,
                                               CfgView* dictionary, CfgView* config) {
    ErrnoGuard keep;
    if (name == nullptr || IsEmpty(name) || IsEmpty(appPrefix)) {
        return nullptr;
    }
    // "syslog" is the usual name and adds nothing to the keys; an output named "audit" reads
    // "log.syslogID.audit" instead.
    const LogSettings settings(appPrefix, strcmp(name, "syslog") == 0 ? nullptr : name, dictionary,
                               config);
    std::string ident = settings.GetString("log.syslogID");
    if (ident.empty()) {
        ident = appPrefix == nullptr ? "zorvan" : appPrefix;
    }
    // Daemons end the ident at a blank or a bracket; anything else in it would forge their lines.
    if (ident.size() > kMaxSyslogIdent ||
        !std::ranges::all_of(ident, [](unsigned char c) { return c > ' ' && c <= '~'; })) {
        return nullptr;
    }
    return std::unique_ptr<LogOutput>(new SyslogOutput(name, settings, std::move(ident)));
}

std::unique_ptr<LogOutput> Log_NewStdioOutput(const char* appPrefix, CfgView* dictionary,
                                              CfgView* config) {
    ErrnoGuard keep;
    if (IsEmpty(appPrefix)) {
        return nullptr;
    }
    // The settings live only for this expression. The output copies the values it needs while it
    // is constructed, so neither view has to outlive the call.
    return std::unique_ptr<LogOutput>(
        new StdioOutput(LogSettings(appPrefix, nullptr, dictionary, config)));
}

LogOutput* Log_StartSyslogOutput(const char* appPrefix, CfgView* dictionary, CfgView* config) {
    std::unique_ptr<LogOutput> output =
        Log_NewSyslogOutput(appPrefix, "syslog", dictionary, config);
    return Log_RegisterOutput(std::move(output));
}

LogOutput* Log_StartSyslogOutputWithID(const char* appPrefix, CfgView* config, const char* ident) {
    ErrnoGuard keep;
    if (IsEmpty(ident)) {
        return nullptr;
    }
    const std::unique_ptr<CfgView> dictionary = CfgView_NewDictionary();
    // With a null ident the dictionary stays empty, and the configuration or the application
    // prefix decides. A given ident is still only a dictionary value, which a non-empty
    // "log.syslogID" in the configuration replaces.
    if (ident != nullptr) {
        dictionary->SetString(ident, "log.syslogID");
    }
    // The dictionary may go at the return, because the output has read it by then.
    return Log_StartSyslogOutput(appPrefix, dictionary.get(), config);
}

LogOutput* Log_StartStdioOutput(const char* appPrefix, CfgView* config, const char* levelName,
                                bool prefixes) {
    ErrnoGuard keep;
    const std::unique_ptr<CfgView> dictionary = CfgView_NewDictionary();
    // The configuration's "log.stdoutLevel" takes precedence over this name.
    if (levelName != nullptr && *levelName != '\0') {
        dictionary->SetString(levelName, "log.stdoutLevel");
    }
    if (prefixes) {
        // The configuration can't switch these off again: its false equals the default and so
        // doesn't count.
        for (const char* key : {"log.useTimeStamps.stdio", "log.useMilliseconds.stdio",
                                "log.useThreadName.stdio", "log.useLevelDesignator.stdio"}) {
            dictionary->SetBool(true, key);
        }
    }
    std::unique_ptr<LogOutput> output = Log_NewStdioOutput(appPrefix, dictionary.get(), config);
    return Log_RegisterOutput(std::move(output));
}

// The level comes from the caller alone, with no settings read. It must be LOG_LEVEL_NONE or lie
// in the range that level names are searched in; a null function or another level gives null, and
// nothing is registered.
LogOutput* Log_StartCustomOutput(LogCustomFn write, int level) {
    ErrnoGuard keep;
    if (write == nullptr ||
        (level != LOG_LEVEL_NONE && (level < LOG_LEVEL_AUDIT || level > LOG_LEVEL_DEBUG + 10))) {
        return nullptr;
    }
    return Log_RegisterOutput(std::unique_ptr<LogOutput>(new CustomOutput(level, write)));
}
