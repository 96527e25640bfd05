// Tokens, strict numbers, sizes for people, and other small services over text.
#include "lib/string/strUtil.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "lib/misc/containers/dynBuf.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

// strtol and strtoul do the range check for the 64-bit parsers below, so long must have 64 bits.
static_assert(sizeof(long) == sizeof(int64_t));

// The six characters that isspace accepts in the C locale, listed here so that trimming doesn't
// follow the current locale.
constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

// True when `convert`, one of the strtol family, reads the whole text.
template <typename Number>
bool Parse(Number (*convert)(const char*, char**, int), const std::string& text, Number* number) {
    char* end;
    // An overflow shows only in errno, which the strtol family never clears: an old error left
    // there would make a good number fail.
    errno = 0;
    *number = convert(text.c_str(), &end, 0);
    // The end is compared with the string's size and not with its first NUL, so the three bytes
    // "12\0" are refused: reading stops at 2. An empty text needs its own test, because there the
    // start is already the end.
    return errno == 0 && !text.empty() && end == text.data() + text.size();
}

// How many letters must be inserted, removed or replaced to make one text the other.
size_t CountDifferences(std::string_view a, std::string_view b) {
    // The table of edit distances is kept as a single row: row[j] is the cost of turning the
    // letters of `a` read so far into the first j letters of `b`. With none read yet, that is j
    // insertions.
    std::vector<size_t> row(b.size() + 1);  // for the beginning of `a`, and each of `b`
    std::iota(row.begin(), row.end(), size_t{0});
    for (size_t i = 0; i < a.size(); i++) {
        // The first column is the cost of removing all letters read so far. Its old value is saved
        // as the first diagonal before it is overwritten.
        size_t diagonal = std::exchange(row[0], i + 1);
        for (size_t j = 0; j < b.size(); j++) {
            const size_t replaced = diagonal + (tolower(a[i]) == tolower(b[j]) ? 0 : 1);
            diagonal = row[j + 1];
            // Here row[j] already belongs to the current letter of `a`, while `diagonal` holds
            // what row[j + 1] was for the letter before. The three candidates are to keep or
            // replace a letter, to insert b[j], and to remove a[i].
            row[j + 1] = std::min({replaced, row[j] + 1, diagonal + 1});
        }
    }
    return row.back();
}

}  // namespace

std::optional<std::string> StrUtil_NextToken(size_t* index, std::string_view text,
                                             std::string_view delimiters) {
    // Both searches give npos when they find nothing, also for an index past the end; the minimum
    // turns that into the end of the text. In ",,a,; 12" the delimiters "," and ";" give start 2
    // and end 3.
    size_t start = std::min(text.find_first_not_of(delimiters, *index), text.size());
    size_t end = std::min(text.find_first_of(delimiters, start), text.size());
    *index = end;
    // Leading delimiters were skipped, so a token can't be empty: the two are equal only at the
    // end of the text.
    if (start == end) {
        return std::nullopt;
    }
    return std::string(text.substr(start, end - start));
}

bool StrUtil_NextTokenInt32(int32_t* value, size_t* index, std::string_view text,
                            std::string_view delimiters) {
    std::optional<std::string> token = StrUtil_NextToken(index, text, delimiters);
    // The index has moved behind the token even if it isn't a number, so the next call goes on
    // with the next token. Without a token *value isn't written.
    return token && StrUtil_ParseInt32(value, *token);
}

bool StrUtil_NextTokenUint32(uint32_t* value, size_t* index, std::string_view text,
                             std::string_view delimiters) {
    std::optional<std::string> token = StrUtil_NextToken(index, text, delimiters);
    return token && StrUtil_ParseUint32(value, *token);
}

bool StrUtil_ParseInt32(int32_t* value, const std::string& text) {
    int64_t number;
    bool whole = StrUtil_ParseInt64(&number, text);
    *value = static_cast<int32_t>(number);
    // The cut number must equal the full one: 2147483648 becomes -2147483648 and is refused.
    return whole && *value == number;
}

bool StrUtil_ParseUint32(uint32_t* value, const std::string& text) {
    uint64_t number;
    bool whole = StrUtil_ParseUint64(&number, text);
    *value = static_cast<uint32_t>(number);
    // "-1" arrives here as 2^64 - 1 and is cut to 4294967295; the comparison in 64 bits refuses
    // it.
    return whole && *value == number;
}

bool StrUtil_ParseInt64(int64_t* value, const std::string& text) {
    return Parse(strtol, text, value);
}

bool StrUtil_ParseUint64(uint64_t* value, const std::string& text) {
    return Parse(strtoul, text, value);
}

bool StrUtil_ScanUint32(uint32_t* value, const char** text) {
    char* end;
    errno = 0;
    // The base is fixed at 10, unlike in Parse: "010" is ten, and "0x10" reads as 0 and stops
    // before the x.
    unsigned long number = strtoul(*text, &end, 10);
    // All checks come before the two writes, which is what leaves the caller's value and position
    // alone on failure.
    if (end == *text || errno != 0 || number > UINT32_MAX) {
        return false;
    }
    *value = static_cast<uint32_t>(number);
    *text = end;
    return true;
}

std::string StrUtil_FormatSize(uint64_t bytes) {
    static constexpr struct {
        uint64_t unit;
        const char* pattern;
    } kUnits[] = {
        {uint64_t{1} << 40, "%s TB"},
        {uint64_t{1} << 30, "%s GB"},
        {uint64_t{1} << 20, "%s MB"},
        {uint64_t{1} << 10, "%s KB"},
    };
    // The largest unit comes first, and the first one that the size reaches is taken. This happens
    // before rounding, so 1048575 bytes print as "1024 KB".
    for (const auto& row : kUnits) {
        if (bytes >= row.unit) {
            double scaled = static_cast<double>(bytes) / static_cast<double>(row.unit);
            double whole = std::round(scaled);
            // Within a hundredth of a whole number the decimal is dropped: 1025 bytes are 1.001 KB
            // and print "1 KB", while 1100 are 1.074 and print "1.1 KB".
            bool isWhole = std::fabs(whole - scaled) <= 0.01;
            std::string number =
                Str_AsprintfOrPanic("%.*f", isWhole ? 0 : 1, isWhole ? whole : scaled);
            return Str_AsprintfOrPanic(row.pattern, number.c_str());
        }
    }
    return Str_AsprintfOrPanic(bytes == 1 ? "%lu byte" : "%lu bytes", bytes);
}

size_t StrUtil_GetLongestLineLength(std::string_view text) {
    size_t longest = 0;
    while (!text.empty()) {
        size_t newline = text.find('\n');
        // At least one character is taken off in each round, so the loop ends; a last line without
        // a newline counts just its own characters.
        size_t length = newline == text.npos ? text.size() : newline + 1;
        longest = std::max(longest, length);
        text.remove_prefix(length);
    }
    return longest;
}

bool StrUtil_StartsWith(std::string_view text, std::string_view prefix) {
    return text.starts_with(prefix);
}

bool StrUtil_EqualsNoCase(std::string_view a, std::string_view b) {
    // With equal sizes, the prefix comparison covers both texts completely.
    return a.size() == b.size() && StrUtil_StartsWithNoCase(a, b);
}

bool StrUtil_StartsWithNoCase(std::string_view text, std::string_view prefix) {
    // The size test must come first: a view needn't end in a NUL, and strncasecmp could read past
    // a shorter text.
    return text.size() >= prefix.size() &&
           strncasecmp(text.data(), prefix.data(), prefix.size()) == 0;
}

bool StrUtil_EndsWith(std::string_view text, std::string_view suffix) {
    return text.ends_with(suffix);
}

std::vector<std::string_view> StrUtil_FindClosest(std::string_view misspelt,
                                                  std::span<const std::string_view> names) {
    constexpr size_t kMost = 3;
    // Starts one above the permitted number, so that the first name within the limit lowers it.
    // Five letters permit 1, and the start is 2.
    size_t fewest = misspelt.size() / 3 + 1;
    std::vector<std::string_view> closest;
    for (const std::string_view name : names) {
        const size_t lengths = std::max(name.size(), misspelt.size());
        // The difference in length is a lower bound for the differences, so such a name can't win
        // and its table is spared.
        if (lengths - std::min(name.size(), misspelt.size()) > fewest) {
            continue;
        }
        const size_t differences = CountDifferences(misspelt, name);
        // A strictly better name discards those collected before it; equally good ones are added
        // below, in the order of `names`.
        if (differences < fewest) {
            fewest = differences;
            closest.clear();
        }
        // The limit is tested again because a name may equal the starting value, which is one too
        // many: "othre" and "other" differ in 2, but only 1 is permitted.
        if (differences == fewest && differences <= misspelt.size() / 3 && closest.size() < kMost &&
            std::ranges::none_of(closest, [name](std::string_view other) {
                return StrUtil_EqualsNoCase(name, other);
            })) {
            closest.push_back(name);
        }
    }
    return closest;
}

std::string StrUtil_TrimWhitespace(std::string_view text) {
    size_t start = std::min(text.find_first_not_of(kWhiteSpace), text.size());
    // For a text without other characters npos + 1 wraps to 0; `end` is then not above `start`,
    // and the result is empty.
    size_t end = text.find_last_not_of(kWhiteSpace) + 1;
    return std::string(text.substr(start, end > start ? end - start : 0));
}

bool StrUtil_DynBufVPrintf(DynBuf* buffer, const char* format, va_list args) {
    constexpr size_t kStep = 128;
    if (buffer->allocated < kStep && !DynBuf_Enlarge(buffer, kStep)) {
        return false;
    }
    while (true) {
        size_t room = buffer->allocated - buffer->size;
        va_list copy;
        // Printing uses up a va_list, and the text may be printed more than once, so each attempt
        // gets a copy.
        va_copy(copy, args);
        int length = bsd_vsnprintf(buffer->data + buffer->size, room, format, copy);
        va_end(copy);
        if (length < 0) {
            return false;
        }
        // The length leaves out the NUL, so it must be strictly less than the room. The size grows
        // only here: whatever a failed attempt wrote lies behind the contents and doesn't count.
        if (static_cast<size_t>(length) < room) {
            buffer->size += length;
            return true;
        }
        // The size doesn't change in this loop and so neither does the requested minimum; the loop
        // relies on DynBuf_Enlarge to grow the buffer at each call.
        while (buffer->allocated - buffer->size <= static_cast<size_t>(length)) {
            if (!DynBuf_Enlarge(buffer, buffer->size + kStep)) {
                return false;
            }
        }
    }
}

bool StrUtil_DynBufPrintf(DynBuf* buffer, const char* format, ...) {
    va_list args;
    va_start(args, format);
    bool done = StrUtil_DynBufVPrintf(buffer, format, args);
    va_end(args);
    return done;
}

void StrUtil_DynBufPrintfOrPanic(DynBuf* buffer, const char* format, ...) {
    va_list args;
    va_start(args, format);
    bool done = StrUtil_DynBufVPrintf(buffer, format, args);
    va_end(args);
    VERIFY(done);
}
