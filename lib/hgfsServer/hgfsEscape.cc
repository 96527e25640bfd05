/*
 * Turns a guest's name into one the host can store, and back, one component at a time.
 * HgfsEscape_Apply cuts the name at its NULs and hands the pieces to AppendEscaped, while
 * HgfsEscape_Revert walks the whole name once and corrects its own output as it meets escapes.
 * Both let EndsWithPrefix judge a "%" by what precedes it in its component, so a change there has
 * to suit the two directions.
 */
#include "lib/hgfsServer/hgfsEscape.h"

#include "lib/hgfsServer/cpName.h"
#include "lib/log/guestLog.h"

namespace {

constexpr char ESCAPE = '%';
constexpr char ESCAPED_ESCAPE = ']';

bool IsSubstitute(char c) { return HGFS_SUBSTITUTE_CHARS.find(c) != std::string_view::npos; }

// Whether a "%" after `before` would be read as the end of an escape.
bool EndsWithPrefix(std::string_view before) {
    if (before.empty()) {
        return false;
    }
    if (IsSubstitute(before.back())) {
        return true;
    }
    return before.back() == ESCAPED_ESCAPE && before.size() >= 2 &&
           (before[before.size() - 2] == ESCAPED_ESCAPE || IsSubstitute(before[before.size() - 2]));
}

void AppendEscaped(std::string_view component, std::string* out) {
    for (size_t i = 0; i < component.size(); i++) {
        const size_t illegal = HGFS_ILLEGAL_CHARS.find(component[i]);
        if (illegal != std::string_view::npos) {
            *out += HGFS_SUBSTITUTE_CHARS[illegal];
            *out += ESCAPE;
            continue;
        }
        // The test looks at the guest's own text, not at `out`, where a slash is already "!%". In
        // "/%" the "%" follows a slash and stays as it is, giving "!%%".
        if (component[i] == ESCAPE && EndsWithPrefix(component.substr(0, i))) {
            *out += ESCAPED_ESCAPE;
        }
        *out += component[i];
    }
}

}  // namespace

std::optional<std::string> HgfsEscape_Apply(std::string_view name) {
    if (!name.empty() && name.back() == '\0') {
        name.remove_suffix(1);
    }
    std::string escaped;
    const char* at = name.data();
    const char* end = at + name.size();
    while (at != end && *at == '\0') {
        escaped += *at++;
    }
    while (at != end) {
        const char* next;
        const int length = CPName_GetComponent(at, end, &next);
        if (length < 0) {
            return std::nullopt;
        }
        AppendEscaped(std::string_view(at, static_cast<size_t>(length)), &escaped);
        if (next != end) {
            escaped += '\0';
        }
        at = next;
    }
    return escaped;
}

int HgfsEscape_GetSize(std::string_view name) {
    if (name.find_first_of(HGFS_ILLEGAL_CHARS) == std::string_view::npos &&
        name.find(ESCAPE) == std::string_view::npos) {
        return 0;
    }
    const std::optional<std::string> escaped = HgfsEscape_Apply(name);
    if (!escaped) {
        GUEST_LOG("%s: failed to calculate escaped name size - name is invalid\n", __func__);
        return -1;
    }
    // A NUL at the end doesn't count as a change, as HgfsEscape_Apply drops it: "a%" and a NUL
    // give 0, while "a/b" becomes "a!%b" and gives 4.
    const bool changed = name.substr(0, escaped->size()) != *escaped;
    return changed ? static_cast<int>(escaped->size()) : 0;
}

std::string HgfsEscape_Revert(std::string_view name) {
    std::string plain;
    size_t start = 0;  // of the component, in `plain`
    for (const char c : name) {
        if (c == ESCAPE && EndsWithPrefix(std::string_view(plain).substr(start))) {
            const size_t substitute = HGFS_SUBSTITUTE_CHARS.find(plain.back());
            // The last character is overwritten and the "%" dropped: "!" becomes a slash, and in
            // "!]" the "]" becomes "%".
            plain.back() =
                substitute == std::string_view::npos ? ESCAPE : HGFS_ILLEGAL_CHARS[substitute];
            continue;
        }
        plain += c;
        if (c == '\0') {
            start = plain.size();
        }
    }
    return plain;
}
