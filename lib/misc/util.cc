// Small host utilities. Path expansion stands in expandString.cc, backtraces in utilBacktrace.cc,
// the user's language in locale.cc.
#include "lib/misc/util.h"

#include <arpa/inet.h>

#include <cerrno>
#include <cstring>

#include "lib/misc/posix.h"

std::optional<std::string> Util_RealPath(const std::string& path) { return Posix_RealPath(path); }

bool Util_IsAbsolutePath(std::string_view path) { return path.starts_with('/'); }

bool Util_StringsEqual(std::string_view a, std::string_view b) { return a == b; }

bool Util_IsIPv4Literal(const std::string& text) {
    struct in_addr address;
    return inet_pton(AF_INET, text.c_str(), &address) == 1;
}

bool Util_IsIPv6Literal(const std::string& text) {
    struct in6_addr address;
    return inet_pton(AF_INET6, text.substr(0, text.find('%')).c_str(), &address) == 1;
}

bool Util_IsIPLiteral(const std::string& text) {
    return Util_IsIPv4Literal(text) || Util_IsIPv6Literal(text);
}

UtilReadLine Util_ReadLine(FILE* stream, std::string* line, size_t maximum) {
    line->clear();
    for (;;) {
        const int c = getc(stream);
        if (c == EOF) {
            if (ferror(stream)) {
                line->clear();
                return UtilReadLine::Error;
            }
            return line->empty() ? UtilReadLine::End : UtilReadLine::Line;
        }
        if (c == '\n') {
            return UtilReadLine::Line;
        }
        if (c == '\r') {
            const int next = getc(stream);
            if (next != '\n' && next != EOF) {
                ungetc(next, stream);
            }
            return UtilReadLine::Line;
        }
        line->push_back(static_cast<char>(c));
        if (maximum != 0 && line->size() >= maximum) {
            line->clear();
            errno = E2BIG;
            return UtilReadLine::Error;
        }
    }
}

bool Util_Throttle(uint32_t count) {
    const uint32_t step = count < 100         ? 1
                          : count < 10'000    ? 100
                          : count < 1'000'000 ? 10'000
                                              : 1'000'000;
    return count % step == 0;
}
