/*
 * Translates between cross-platform names and host paths. Toward the host,
 * CPNameEscapeAndConvertFrom escapes a name where needed and hands it to CPNameConvertFrom, which
 * walks it with CPName_GetComponent and gives up at the first bad component. Toward the wire, the
 * POSIX and Windows functions choose a separator, the root forms also add a prefix, and
 * CPName_FromHostPath does the splitting and unescaping. Nothing is kept between calls.
 */
#include "lib/hgfsServer/cpName.h"

#include <algorithm>
#include <cstring>

#include "lib/hgfsServer/hgfsEscape.h"
#include "lib/log/guestLog.h"

int CPName_GetComponent(const char* begin, const char* end, const char** next) {
    *next = end;
    if (begin == end) {
        return 0;
    }
    if (*begin == '\0') {
        GUEST_LOG("%s: error: first char can't be NUL\n", __func__);
        return -1;
    }
    const char* stop = std::find(begin, end, '\0');
    // "a\0\0b" gives 1 with `*next` at "b", while "a\0" gives -1. As the whole run is skipped,
    // only the start of a name can meet the NUL check above.
    if (stop != end) {
        *next = std::find_if(stop, end, [](char c) { return c != '\0'; });
        if (*next == end) {
            GUEST_LOG("%s: error: last char can't be NUL\n", __func__);
            return -1;
        }
    }
    return static_cast<int>(stop - begin);
}

std::optional<std::string> CPNameConvertFrom(std::string_view name, char separator, size_t limit) {
    std::string path;
    const char* at = name.data();
    const char* end = at + name.size();
    while (at != end) {
        const char* next;
        const int length = CPName_GetComponent(at, end, &next);
        if (length < 0) {
            GUEST_LOG("%s: error: get next component failed\n", __func__);
            return std::nullopt;
        }
        const std::string_view component(at, static_cast<size_t>(length));
        // Whole components are compared, so "..." and "a.." pass.
        if (component == "." || component == "..") {
            GUEST_LOG("%s: error: found dot/dotdot\n", __func__);
            return std::nullopt;
        }
        path += separator;
        path += component;
        at = next;
    }
    // Equality fails too, as the NUL needs a byte: with a limit of 5, "/abc" fits and "/abcd"
    // doesn't.
    if (path.size() >= limit) {
        GUEST_LOG("%s: error: not enough room\n", __func__);
        return std::nullopt;
    }
    return path;
}

std::optional<std::string> CPNameEscapeAndConvertFrom(std::string_view name, char separator,
                                                      size_t limit) {
    const int escapedSize = HgfsEscape_GetSize(name);
    if (escapedSize < 0) {
        return std::nullopt;
    }
    // Zero means that nothing needs escaping, so the name is used as it is.
    if (escapedSize == 0) {
        return CPNameConvertFrom(name, separator, limit);
    }
    const std::optional<std::string> escaped = HgfsEscape_Apply(name);
    return escaped ? CPNameConvertFrom(*escaped, separator, limit) : std::nullopt;
}

std::string CPName_FromHostPath(std::string_view path, char separator) {
    std::string name;
    for (const char c : path) {
        if (c != separator) {
            // Runs of separators become one NUL and leading ones vanish: "/a//b/" gives "a\0b\0",
            // whose single last NUL is dropped below.
            name += c;
        } else if (!name.empty() && name.back() != '\0') {
            name += '\0';
        }
    }
    if (!name.empty() && name.back() == '\0') {
        name.pop_back();
    }
    // Unescaping comes after the split, so a separator it brings back stays within its component.
    return HgfsEscape_Revert(name);
}

std::string CPName_FromPosixPath(std::string_view path) { return CPName_FromHostPath(path, '/'); }

std::string CPName_FromWindowsPath(std::string_view path) {
    return CPName_FromHostPath(path, '\\');
}

std::string CPName_FromPosixRootPath(std::string_view path) {
    return CPName_FromPosixPath("root/" + std::string(path));
}

std::string CPName_FromWindowsRootPath(std::string_view path) {
    const bool hasDrive = path.size() >= 2 && path[1] == ':';
    const bool hasMachine = path.starts_with("\\\\");
    std::string whole = hasMachine ? "root\\unc\\" : "root\\drive\\";
    if (hasDrive) {
        whole += path[0];
        path.remove_prefix(2);
    }
    return CPName_FromWindowsPath(whole + std::string(path));
}

std::string CPName_DebugString(std::string_view name) {
    constexpr size_t maxLength = 127;
    constexpr std::string_view more = "...";
    // 127 characters are shown whole; of 128 the first 124 remain, followed by the dots.
    std::string text(name.substr(0, name.size() > maxLength ? maxLength - more.size() : maxLength));
    std::replace(text.begin(), text.end(), '\0', '|');
    if (name.size() > maxLength) {
        text += more;
    }
    return text;
}
