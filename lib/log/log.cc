// The calls that make log lines: formatting and the levels. Where lines go is defined in
// logRouter.cc.
#include "lib/log/log.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "lib/log/logRouter.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/util.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

constexpr LogLevel kLevels[] = {
    {LOG_LEVEL_PANIC, "panic", 'E'},        {LOG_LEVEL_ERROR, "error", 'E'},
    {LOG_LEVEL_WARNING, "warning", 'W'},    {LOG_LEVEL_AUDIT, "audit", 'A'},
    {LOG_LEVEL_NOTICE, "notice", 'I'},      {LOG_LEVEL_INFO, "info", 'I'},
    {LOG_LEVEL_VERBOSE, "verbose", 'I'},    {LOG_LEVEL_TRIVIA, "trivia", 'I'},
    {LOG_LEVEL_DEBUG, "debug", 'D'},        {LOG_LEVEL_DEBUG + 1, "debug1", 'D'},
    {LOG_LEVEL_DEBUG + 2, "debug2", 'D'},   {LOG_LEVEL_DEBUG + 3, "debug3", 'D'},
    {LOG_LEVEL_DEBUG + 4, "debug4", 'D'},   {LOG_LEVEL_DEBUG + 5, "debug5", 'D'},
    {LOG_LEVEL_DEBUG + 6, "debug6", 'D'},   {LOG_LEVEL_DEBUG + 7, "debug7", 'D'},
    {LOG_LEVEL_DEBUG + 8, "debug8", 'D'},   {LOG_LEVEL_DEBUG + 9, "debug9", 'D'},
    {LOG_LEVEL_DEBUG + 10, "debug10", 'D'},
};
// The sixth row, LOG_LEVEL_INFO. A row added above it has to move this index too.
constexpr const LogLevel& kInfo = kLevels[5];

// Leaves room for a prefix in a buffer of the log's.
constexpr int kMaxLineLength = 32683;

// The buffer of long messages where the heap can't be used. One message at a time has it.
char sharedBuffer[kLogBufferSize];
// Points to the buffer while it is free and is null while a message has it. One atomic exchange
// takes it, without a lock that a signal handler could hang on.
constinit std::atomic<char*> sharedBufferFree = sharedBuffer;

// A formatted message. Usual lines fit on the stack.
class Message {
  public:
    Message(const char* format, va_list args) {
        // The first pass uses up `args`, so a message too long for `small_` needs a second list to
        // be formatted again.
        va_list again;
        va_copy(again, args);
        length_ = Str_Vsnprintf(small_, sizeof small_, format, args);
        if (length_ < 0) {
            FormatLong(format, again);
        }
        va_end(again);
        // People read logs on terminals, and lines quote files, guests and clients.
        Unicode_HideControls({text_, static_cast<size_t>(length_)});
    }
    ~Message() {
        // `text_` alone tells where the buffer came from: the shared one is handed back, one from
        // the heap is freed, and `small_` needs nothing.
        if (text_ == sharedBuffer) {
            sharedBufferFree.store(sharedBuffer, std::memory_order_release);
        } else if (text_ != small_) {
            free(text_);
        }
    }
    Message(const Message&) = delete;
    Message& operator=(const Message&) = delete;

    std::string_view Text() const { return {text_, static_cast<size_t>(length_)}; }

  private:
    void FormatLong(const char* format, va_list args) {
        char* large = sharedBufferFree.exchange(nullptr, std::memory_order_acquire);
        // A signal may have interrupted malloc itself, so a handler doesn't call it. With the
        // shared buffer taken as well, the text stays in `small_`.
        if (large == nullptr && !VThread_IsInSignalHandler()) {
            large = static_cast<char*>(malloc(kLogBufferSize));
        }
        size_t size = sizeof small_;
        if (large != nullptr) {
            text_ = large;
            size = kLogBufferSize;
            length_ = Str_Vsnprintf(text_, size, format, args);
        }
        // Still negative in two cases: there was no large buffer, or the message didn't fit that
        // one either. Both keep the cut text, ended as a line within `size`.
        if (length_ < 0) {
            length_ = static_cast<int>(Log_EndCutLine(text_, size));
        }
    }

    char small_[320];
    char* text_ = small_;
    int length_;
};

}  // namespace

const LogLevel* Log_LookupLevel(int number) {
    const auto row = std::ranges::find(kLevels, number, &LogLevel::number);
    return row == std::end(kLevels) ? nullptr : row;
}

const LogLevel& Log_LevelOrInfo(int level) {
    const LogLevel* row = Log_LookupLevel(level);
    return row == nullptr ? kInfo : *row;
}

// Makes room for a newline at the end of a cut text. With a `size` of 8 and "abcdefg", at most 6
// characters stay, then come the newline and the terminator, and the result is 7. A text that
// already ends in a newline is left alone. `size` must be at least 2.
size_t Log_EndCutLine(char* buffer, size_t size) {
    size_t length = strnlen(buffer, size - 1);
    if (length > 0 && buffer[length - 1] == '\n') {
        return length;
    }
    length = Str_WholeLength({buffer, std::min(length, size - 2)});
    buffer[length++] = '\n';
    buffer[length] = '\0';
    return length;
}

int Log_MaxLineLength() { return kMaxLineLength; }

void LogV(int level, const char* format, va_list args) {
    ErrnoGuard keep;
    const LogLevel& row = Log_LevelOrInfo(level);
    // Asked before formatting, so an unwanted line costs only the lookup of its level. A number
    // missing from the table counts as info.
    if (Log_IsWanted(row)) {
        const Message message(format, args);
        Log_Route(row, message.Text());
    }
}

// A macro because va_start has to run in the variadic function itself, whose last named parameter
// must be called `format`. It makes several statements, so it needs braces around it.
#define LOG_AT(level)          \
    va_list args;              \
    va_start(args, format);    \
    LogV(level, format, args); \
    va_end(args)

void Log(const char* format, ...) { LOG_AT(LOG_LEVEL_INFO); }
void Warning(const char* format, ...) { LOG_AT(LOG_LEVEL_WARNING); }
void Log_Level(int level, const char* format, ...) { LOG_AT(level); }

void LogThrottled(uint32_t* counter, const char* format, ...) {
    // The counter is the caller's and may be shared by threads. The atomic step gives each call
    // its own number, the first being 1.
    if (Util_Throttle(__atomic_add_fetch(counter, 1, __ATOMIC_RELAXED))) {
        LOG_AT(LOG_LEVEL_INFO);
    }
}

void WarningThrottled(uint32_t* counter, const char* format, ...) {
    if (Util_Throttle(__atomic_add_fetch(counter, 1, __ATOMIC_RELAXED))) {
        LOG_AT(LOG_LEVEL_WARNING);
    }
}

void Log_HexDump(const char* prefix, const void* bytes, size_t length) {
    Log_HexDumpLevel(LOG_LEVEL_INFO, prefix, bytes, length);
}

void Log_HexDumpLevel(int level, const char* prefix, const void* bytes, size_t length) {
    constexpr size_t kBytesPerLine = 16;
    const auto* data = static_cast<const uint8_t*>(bytes);
    for (size_t start = 0; start < length; start += kBytesPerLine) {
        char hex[3 * kBytesPerLine + 1];
        char text[kBytesPerLine + 1] = {};
        // Starts as all blanks, so a short last line keeps its text column in place. Of 20 bytes,
        // the second line shows 4 and leaves the other 12 places empty. Each byte takes two digits
        // and a blank.
        memset(hex, ' ', sizeof hex - 1);
        hex[sizeof hex - 1] = '\0';
        for (size_t i = 0; i < std::min(kBytesPerLine, length - start); i++) {
            const uint8_t byte = data[start + i];
            hex[3 * i] = "0123456789abcdef"[byte >> 4];
            hex[3 * i + 1] = "0123456789abcdef"[byte & 15];
            text[i] = byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
        }
        Log_Level(level, "%s %03zx: %s%s\n", prefix, start, hex, text);
    }
}

void Log_Timing(uint64_t* stampUs, int count, const char* name) {
    const uint64_t now = Hostinfo_MonotonicTimeNS() / 1000;
    // The stamp moves on with every call, so each call measures from the one before. A `count` of
    // 0 only starts the clock, silently if `name` is null; 500 us with a `count` of 4 are logged
    // as 125.00us each.
    const auto elapsed = static_cast<unsigned>(now - *stampUs);
    *stampUs = now;
    if (count > 1) {
        Log("%s: elapsed time %uus / %d = %.2fus\n", name, elapsed, count,
            static_cast<double>(elapsed) / count);
    } else if (count == 1) {
        Log("%s: elapsed time %uus\n", name, elapsed);
    } else if (name != nullptr) {
        Log("%s: start timing\n", name);
    }
}

void Log_Histogram(uint32_t value, int32_t* bins, int numBins, const char* name, uint32_t* samples,
                   uint32_t samplesPerReport) {
    // A sample count of zero starts a new round, so the caller only has to zero `samples` before
    // the first call, not the bins.
    if (*samples == 0) {
        std::fill_n(bins, numBins, 0);
    }
    // Bin i counts values from 2^i up to below 2^(i+1): 5 has three bits and goes to bin 2. The `|
    // 1` puts 0 into bin 0 with 1, and the last bin also takes whatever is larger. `numBins` must
    // be from 1 to 32.
    bins[std::min<int>(std::bit_width(value | 1) - 1, numBins - 1)]++;
    if (++*samples < samplesPerReport) {
        return;
    }
    *samples = 0;
    for (int i = 0; i < numBins; i += 4) {
        const uint32_t low = 1U << i;
        const int32_t* count = bins + i;
        // Up to four bins share a line, each after its lowest value. Six bins give one line for 1,
        // 2, 4 and 8, then one for 16 and 32.
        switch (numBins - i) {
            case 1:
                Log("%s: %8u,%-5d\n", name, low, count[0]);
                break;
            case 2:
                Log("%s: %8u,%-5d %8u,%-5d\n", name, low, count[0], low << 1, count[1]);
                break;
            case 3:
                Log("%s: %8u,%-5d %8u,%-5d %8u,%-5d\n", name, low, count[0], low << 1, count[1],
                    low << 2, count[2]);
                break;
            default:
                Log("%s: %8u,%-5d %8u,%-5d %8u,%-5d %8u,%-5d\n", name, low, count[0], low << 1,
                    count[1], low << 2, count[2], low << 3, count[3]);
                break;
        }
    }
}
