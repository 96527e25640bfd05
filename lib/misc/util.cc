// Small host utilities. Path expansion is defined in expandString.cc, backtraces in
// utilBacktrace.cc, the user's language in utilLocale.cc.
#include "lib/misc/util.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/misc/random.h"

std::optional<std::string> Util_RealPath(const std::string& path) { return Posix_RealPath(path); }

bool Util_IsAbsolutePath(std::string_view path) { return path.starts_with('/'); }

std::optional<std::string> Util_DeriveFileName(const std::string& path, const char* base,
                                               const char* extension) {
    if (path.empty() || (base == nullptr && extension == nullptr)) {
        Warning("invalid use of function\n");
        return std::nullopt;
    }
    const size_t slash = path.rfind('/');
    const std::string name = path.substr(slash == std::string::npos ? 0 : slash + 1);
    // With its slash; a file of the current directory gets none.
    std::string directory = path.substr(0, path.size() - name.size());
    if (directory == "./" || (base != nullptr && Util_IsAbsolutePath(base))) {
        directory.clear();
    }
    std::string derived = directory + (base != nullptr ? base : name.substr(0, name.rfind('.')));
    if (extension != nullptr) {
        derived.append(".").append(extension);
    }
    return derived;
}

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

namespace {

using DottedVersion = std::array<int, 5>;

DottedVersion ParseDotted(const std::string& text) {
    DottedVersion n{};
    if (sscanf(text.c_str(), "%d.%d.%d.%d.%d", &n[0], &n[1], &n[2], &n[3], &n[4]) < 1) {
        return {1};
    }
    return n;
}

}  // namespace

int Util_CompareDotted(const std::string& a, const std::string& b) {
    const DottedVersion left = ParseDotted(a);
    const DottedVersion right = ParseDotted(b);
    return left < right ? -1 : left > right;
}

bool Util_HexDumpToBuffer(char* buffer, size_t size, const void* bytes, size_t length) {
    if (size == 0) {
        return false;
    }
    static const char kDigits[] = "0123456789ABCDEF";
    const size_t count = std::min(length, size / 3);
    char* next = buffer;
    for (size_t i = 0; i < count; i++) {
        const unsigned char byte = static_cast<const unsigned char*>(bytes)[i];
        *next++ = kDigits[byte >> 4];
        *next++ = kDigits[byte & 15];
        *next++ = ' ';
    }
    // The end takes the place of the last blank.
    *(count > 0 ? next - 1 : next) = '\0';
    return count == length;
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

// The process

bool Util_IsEffectiveRoot() { return geteuid() == 0; }

int32_t Util_RandomStep(int32_t state) { return Random_ParkMillerNext(state); }

void Util_ExitImmediately(int status) { _exit(status); }

void Util_Exit(int status) { exit(status); }

int Util_GetOpt(int argc, char* const* argv, const UtilOption* options, UtilGetOptMode mode,
                bool quiet) {
    std::string letters = mode == UtilGetOptMode::StopAtFirst ? "+"
                          : mode == UtilGetOptMode::InOrder   ? "-"
                                                              : "";
    if (quiet) {
        letters += ':';
    }
    std::vector<struct option> names;
    for (const UtilOption* option = options; option->name != nullptr || option->value != 0;
         option++) {
        if (option->value >= 1 && option->value <= 255) {
            letters += static_cast<char>(option->value);
            letters.append(option->argument == required_argument   ? ":"
                           : option->argument == optional_argument ? "::"
                                                                   : "");
        }
        if (option->name != nullptr) {
            names.push_back({option->name, option->argument, option->flag, option->value});
        }
    }
    names.push_back({});
    return getopt_long(argc, argv, letters.c_str(), names.data(), nullptr);
}
