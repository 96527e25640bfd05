// What the log's outputs and its router know of each other. Inside lib/log only.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "lib/log/logOutput.h"
#include "lib/log/logRing.h"

// An output as the router sees it. Everything but Open is called under the log lock; an output
// that logs itself sees its lines later, after the one it is writing.
class LogOutput {
  public:
    enum class Kind { File, Stdio, Syslog, Custom };

    LogOutput(Kind kind, std::string name, int level, int stderrLevel)
        : kind(kind), name(std::move(name)), level(level), stderrLevel(stderrLevel) {}
    virtual ~LogOutput() = default;

    // Prepares for writing; false refuses. Called again on an open output it does nothing.
    virtual bool Open() { return true; }
    // A line, or a part of one. Never throws, never fails: an output counts what it loses. It may
    // keep the text until Flush, which follows before the log is left.
    virtual void Write(const LogLineRecord& record, std::string_view text) = 0;
    virtual void Flush() {}
    // Writes what is held back, and everything from now on.
    virtual void DisableThrottling() {}
    // Takes over the lines of an output of the same kind whose place this one gets.
    virtual void TakeOver(LogOutput*) {}
    virtual std::string FileName() const { return {}; }

    const Kind kind;
    const std::string name;
    int level;              // changed under the log lock
    const int stderrLevel;  // what this output asks for
    bool registered = false;
};

// Which parts of a line's prefix an output writes.
struct LogPrefix {
    // "2026-12-26T06:29:00.123Z| qev| I125: "
    static constexpr size_t kMaxLength = 128;

    bool timeStamps = false;
    bool milliseconds = false;
    bool threadName = false;
    bool levelDesignator = false;

    // Writes the prefix, without a NUL, and returns its length.
    size_t Write(const LogLineRecord& record, char* buffer) const;
};

// The level's row, or that of "info".
const LogLevel& Log_LevelOrInfo(int level);

// The record of a line that begins now on the calling thread.
LogLineRecord Log_MakeRecord(const LogLevel& level);

// The calling thread's way to the outputs, for a scope.
//
// A thread that comes back while it is inside (an output logs, a signal interrupts it) isn't let in
// again, and neither is a signal handler when another thread keeps the lock: such lines wait in
// memory. They are written when a thread enters and before it leaves, so that none stays behind.
class LogLock {
  public:
    LogLock();
    ~LogLock();
    LogLock(const LogLock&) = delete;
    LogLock& operator=(const LogLock&) = delete;

    bool Entered() const { return entered_; }

  private:
    bool entered_ = false;
    bool locked_ = false;
};

// Lets other threads log while the holder of the log lock calls somebody else's code.
class LogLockPause {
  public:
    LogLockPause();
    ~LogLockPause();
    LogLockPause(const LogLockPause&) = delete;
    LogLockPause& operator=(const LogLockPause&) = delete;

  private:
    const bool held_;
};

// Whether a message of this level goes anywhere: asked before it is formatted.
bool Log_IsWanted(const LogLevel& level);
// Hands a message to everything that takes its level, or keeps it for later.
void Log_Route(const LogLevel& level, std::string_view text);
// Hands a message to the outputs; the caller has entered the log, and there are outputs.
void Log_Dispatch(const LogLevel& level, std::string_view text);

// Writes both texts as one, whatever kind of file it is. Returns the bytes written, less on an
// error.
size_t Log_WriteFully(int fd, std::string_view prefix, std::string_view text);

// Room for the longest message.
inline constexpr size_t kLogBufferSize = 32768;

// Ends text that was cut to fit a buffer of `size` bytes with a newline, after a whole character.
// Returns its length.
size_t Log_EndCutLine(char* buffer, size_t size);

// The process, as the first lines of a log name it; null until set.
extern const char* logAppName;
extern const char* logAppVersion;
extern const char* logBuildNumber;
extern const char* logCompilationOption;
