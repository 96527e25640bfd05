// Host utilities until they are built.
#include "lib/misc/util.h"

#include "lib/misc/hostinfo.h"
#include "lib/panic/backtrace.h"
#include "qev/pending/pending.h"

// Gives empty answers for the localized error text and the system's name, while backtraces and
// line reading work. Util_Backtrace passes LogLine to Backtrace_Print as its way to the log.
PENDING std::string Locale_Errno2LocalString(int) { return {}; }

static void LogLine(void*, const char* format, ...) {
    va_list args;
    va_start(args, format);
    LogV(LOG_LEVEL_INFO, format, args);
    va_end(args);
}

PENDING void Util_Backtrace(int bugNumber) {
    BacktraceOptions options;
    options.bugNumber = bugNumber;
    Backtrace_Print(&options, LogLine, nullptr);
}
PENDING std::optional<std::string> Hostinfo_OSFullName() { return {}; }
// The newline is dropped, and a last line without one still counts: "a\nb" gives "a", "b" and then
// End. An empty line isn't End, since its c is a newline.
PENDING UtilReadLine Util_ReadLine(FILE* stream, std::string* line, size_t) {
    line->clear();
    int c;
    while ((c = fgetc(stream)) != EOF && c != '\n') {
        line->push_back(static_cast<char>(c));
    }
    return c == EOF && line->empty() ? UtilReadLine::End : UtilReadLine::Line;
}
