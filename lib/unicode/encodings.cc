// Encodings by name and number.
#include <algorithm>
#include <charconv>
#include <iterator>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/unicode/codeSet.h"
#include "lib/unicode/unicode.h"

namespace {

// A row of the table that encodings.inc fills. The texts lie in static storage, so a pointer to a
// name stays good as long as the process.
struct Encoding {
    UnicodeEncoding value;
    int32_t codePage;  // -1: none
    // A row that isn't supported is still found by its names, but UnicodeIANALookup answers
    // Unknown for it.
    bool supported;
    const char* name;
    std::string_view otherNames;  // separated by blanks
};

// Searched from the front: where two rows share a name or a code page, the earlier one wins.
constexpr Encoding kEncodings[] = {
#define ENCODING(value, codePage, supported, preferredName, otherNames) \
    {UnicodeEncoding{value}, codePage, supported, preferredName, otherNames},
#include "lib/unicode/encodings.inc"
#undef ENCODING
};

// The upper bound that Unicode_EncodingInRange checks; it has to keep up with the table.
constexpr int32_t kLastValue = 323;

// Letters in lower case and digits: what the spellings of a name have in common.
std::string Reduce(std::string_view name) {
    // "ISO_8859-1" and "iso-8859-1" both become "iso88591".
    std::string reduced;
    for (char c : name) {
        if (c >= 'A' && c <= 'Z') {
            reduced += static_cast<char>(c - 'A' + 'a');
        } else if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
            reduced += c;
        }
    }
    return reduced;
}

// True when one of the encoding's names matches.
template <typename Predicate>
bool AnyName(const Encoding& encoding, Predicate matches) {
    if (matches(std::string_view(encoding.name))) {
        return true;
    }
    std::string_view names = encoding.otherNames;
    while (!names.empty()) {
        // For the last name find gives npos, which the minimum turns into the rest of the text.
        size_t length = std::min(names.find(' '), names.size());
        if (matches(names.substr(0, length))) {
            return true;
        }
        // Drops the name and its blank. No blank follows the last name, so the minimum keeps the
        // step within the view.
        names.remove_prefix(std::min(length + 1, names.size()));
    }
    return false;
}

template <typename Predicate>
const Encoding* Find(Predicate matches) {
    const Encoding* row = std::find_if(std::begin(kEncodings), std::end(kEncodings), matches);
    return row != std::end(kEncodings) ? row : nullptr;
}

// "windows-1252": the encoding of a Windows code page.
const Encoding* FindCodePage(std::string_view name) {
    if (!name.starts_with("windows-") && !name.starts_with("Windows-")) {
        return nullptr;
    }
    name.remove_prefix(name.find('-') + 1);
    uint32_t codePage;
    auto [end, error] = std::from_chars(name.begin(), name.end(), codePage);
    // The whole rest has to be a number: "windows-31j" fails here and is left to the search by
    // name.
    if (error != std::errc() || end != name.end()) {
        return nullptr;
    }
    // Compared in 64 bits, so that 4294967295 doesn't equal the -1 of rows without a code page.
    return Find([&](const Encoding& row) { return row.codePage == int64_t{codePage}; });
}

}  // namespace

UnicodeEncoding UnicodeIANALookup(const std::string& name) {
    // From the strictest match to the loosest: an exact spelling in any row goes before a reduced
    // one in an earlier row.
    const Encoding* found = FindCodePage(name);
    if (found == nullptr) {
        found = Find([&](const Encoding& row) {
            return AnyName(row, [&](std::string_view other) { return other == name; });
        });
    }
    if (found == nullptr) {
        std::string reduced = Reduce(name);
        found = Find([&](const Encoding& row) {
            return AnyName(row, [&](std::string_view other) { return Reduce(other) == reduced; });
        });
    }
    if (found == nullptr) {
        Log("%s: Did not find an IANA match for encoding \"%s\"\n", __func__, name.c_str());
        return UnicodeEncoding::Unknown;
    }
    return found->supported ? found->value : UnicodeEncoding::Unknown;
}

const char* Unicode_EncodingEnumToName(UnicodeEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    const Encoding* found = Find([&](const Encoding& row) { return row.value == encoding; });
    if (found == nullptr) {
        Log("%s: Unknown encoding %d.\n", __func__, static_cast<int>(encoding));
        NOT_REACHED();
    }
    return found->name;
}

UnicodeEncoding Unicode_GetCurrentEncoding() {
    // Looked up once and kept, so the code set has to be initialized before the first call.
    static const UnicodeEncoding current = UnicodeIANALookup(CodeSet_CurrentCodeSetName());
    return current;
}

UnicodeEncoding Unicode_ResolveEncoding(UnicodeEncoding encoding) {
    return encoding == UnicodeEncoding::Local ? Unicode_GetCurrentEncoding() : encoding;
}

bool Unicode_EncodingInRange(UnicodeEncoding encoding) {
    auto value = static_cast<int32_t>(encoding);
    // Unknown and Local are negative and thus outside.
    return value >= 0 && value <= kLastValue;
}
