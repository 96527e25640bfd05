// Text from and to other encodings, and operations that count characters.
//
// The latter work on arrays of code points, where positions are indices.
#include "lib/unicode/unicode.h"

#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "lib/log/log.h"
#include "lib/misc/encoding/escape.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/unicode/codeSet.h"
#include "lib/unicode/icu.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

// Bytes in a code unit, and so in the terminator. Local would count as 1, whatever the host uses,
// so callers resolve it first.
size_t UnitSize(UnicodeEncoding encoding) {
    switch (encoding) {
        case UnicodeEncoding::Utf16le:
        case UnicodeEncoding::Utf16be:
        case UnicodeEncoding::Utf16:
            return 2;
        case UnicodeEncoding::Utf32le:
        case UnicodeEncoding::Utf32be:
        case UnicodeEncoding::Utf32:
            return 4;
        default:
            return 1;
    }
}

bool IsAscii(std::string_view bytes) {
    return std::none_of(bytes.begin(), bytes.end(), [](char c) { return (c & 0x80) != 0; });
}

// The bytes that a length of -1 or more means.
std::string_view Bytes(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding) {
    return {static_cast<const char*>(bytes),
            length < 0 ? Unicode_BufferByteLength(bytes, encoding) : static_cast<size_t>(length)};
}

// Strings that live as long as the process, as main and its kin have them.
char** MakeLasting(const std::vector<std::string>& texts) {
    // One entry more than there are texts, for the null that ends the list.
    char** list = new char*[texts.size() + 1];
    size_t count = 0;
    for (const std::string& text : texts) {
        list[count++] = strdup(text.c_str());
    }
    list[count] = nullptr;
    return list;
}

// `operation` is the name of the public function, so that the message tells which call got the
// invalid text.
std::u32string CodePoints(const char* operation, std::string_view text) {
    std::optional<std::u32string> codePoints = CodeSet_Utf8ToCodePoints(text);
    if (!codePoints) {
        Panic("%s: invalid UTF8 string @ %p\n", operation, static_cast<const void*>(text.data()));
    }
    return *std::move(codePoints);
}

// The part of the text that a range names. A start outside the text is its end.
std::u32string_view Range(const std::u32string& text, ptrdiff_t start, ptrdiff_t length) {
    // A start of -1 or 10 in a text of 4 gives 4, hence an empty range. As `from` never exceeds
    // the size, substr can't throw, and it shortens a length that is too large by itself. The
    // result points into `text`, which has to outlive it.
    size_t from = start < 0 ? text.size() : std::min<size_t>(start, text.size());
    return std::u32string_view(text).substr(from, length < 0 ? std::u32string::npos : length);
}

// `source` is the text that the code points are from.
std::string Text(const char* operation, std::string_view source, std::u32string_view codePoints) {
    std::optional<std::string> text = CodeSet_CodePointsToUtf8(codePoints);
    if (!text) {
        Panic("%s: invalid UTF8 string @ %p\n", operation, static_cast<const void*>(source.data()));
    }
    return *std::move(text);
}

enum class Occurrence { First, Last };

ptrdiff_t Find(const char* operation, Occurrence which, std::string_view text, ptrdiff_t start,
               ptrdiff_t length, std::string_view what, ptrdiff_t whatStart, ptrdiff_t whatLength) {
    std::u32string textPoints = CodePoints(operation, text);
    std::u32string whatPoints = CodePoints(operation, what);
    // Only the range is searched, so a match can't reach beyond its end.
    std::u32string_view range = Range(textPoints, start, length);
    std::u32string_view sought = Range(whatPoints, whatStart, whatLength);
    // rfind would find an empty text at the end of the range; find gives the start in both
    // directions.
    size_t found =
        which == Occurrence::First || sought.empty() ? range.find(sought) : range.rfind(sought);
    // Turns an index in the range into one in the whole text. For "b" in "abcb" from position 2,
    // the range is "cb", the index 1 and the result 2 + 1 = 3.
    return found == range.npos ? -1 : range.data() - textPoints.data() + found;
}

// As ICU folds it, but for the order of Cherokee letters: some letters have several small forms,
// but one capital.
char32_t FoldCaseWithoutICU(char32_t value) {
    constexpr char32_t kCapitalIWithDot = 0x130;
    constexpr char32_t kSmallDotlessI = 0x131;  // neither is a form of the other i
    // A locale of its own, made once and kept, so that the setting of the host doesn't change how
    // names compare. Without it, characters beyond ASCII are left as they are.
    static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    // Capital first, then small: both U+03C3 and the final sigma U+03C2 go to U+03A3 and back to
    // U+03C3. Lower case alone would leave the final sigma different.
    return locale == nullptr || value == kCapitalIWithDot || value == kSmallDotlessI
               ? value
               : towlower_l(towupper_l(value, locale), locale);
}

char32_t FoldCase(char32_t value) {
    // ASCII is handled before ICU_Get is called, so comparing plain names never loads the library.
    if (value < 0x80) {
        return value >= 'A' && value <= 'Z' ? value - 'A' + 'a' : value;
    }
    if (value > 0xFFFF) {  // only the characters of the first plane have their cases folded
        return value;
    }
    const ICUFunctions* const icu = ICU_Get();
    return icu == nullptr ? FoldCaseWithoutICU(value)
                          : icu->u_foldCase(static_cast<UChar32>(value), U_FOLD_CASE_DEFAULT);
}

}  // namespace

void Unicode_InitProcess(char*** arguments, char*** environment) {
    static std::once_flag once;
    // A second pass would take lists that are already UTF-8 for text in the host's encoding. A
    // thread that comes during the first call waits until it is done.
    std::call_once(once, [&] {
        // Has to precede Unicode_GetCurrentEncoding, which keeps the first answer it gets.
        CodeSet_Init(nullptr);
        // A host encoding that is unknown or not supported comes back as Unknown, -2, and fails
        // this test.
        if (!Unicode_EncodingInRange(Unicode_GetCurrentEncoding())) {
            Panic("Unsupported local character encoding \"%s\".\n", CodeSet_CurrentCodeSetName());
        }
        *arguments = MakeLasting(Unicode_AllocList(*arguments, UnicodeEncoding::Local));
        *environment = MakeLasting(Unicode_AllocList(*environment, UnicodeEncoding::Local));
    });
}

std::string Unicode_AllocWithLength(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding) {
    std::string_view source = Bytes(bytes, length, encoding);
    // Also resolves Local, so the converter gets the name of a real encoding.
    const char* name = Unicode_EncodingEnumToName(encoding);
    std::optional<std::string> text =
        CodeSet_Convert(name, source, "UTF-8", CodeSetErrors::Substitute);
    if (!text) {
        // The bytes are escaped, since control characters in them would otherwise go into the log
        // as they are.
        Log("%s: Couldn't convert invalid buffer [%s] from %s to Unicode.\n", __func__,
            Unicode_EscapeBuffer(bytes, length, encoding).c_str(), name);
        Panic("PANIC %s:%d\n", VERIFY_SOURCE, __LINE__);
    }
    return *std::move(text);
}

std::vector<std::string> Unicode_AllocList(const char* const* list, UnicodeEncoding encoding) {
    std::vector<std::string> texts;
    for (; *list != nullptr; list++) {
        // Each string is measured up to its zero unit. The list itself must not be null, only its
        // last entry.
        texts.push_back(Unicode_AllocWithLength(*list, -1, encoding));
    }
    return texts;
}

std::optional<std::string> Unicode_GetAllocBytes(std::string_view text, UnicodeEncoding encoding) {
    // Local isn't resolved here, so even on a UTF-8 host it takes the last branch and is checked
    // by the conversion.
    switch (encoding) {
        case UnicodeEncoding::Utf8:
            // Passed on unchecked: for Utf8 a result says nothing about whether the text is valid.
            return std::string(text);
        case UnicodeEncoding::Ascii:
            return IsAscii(text) ? std::optional(std::string(text)) : std::nullopt;
        default:
            // Also for Local, whatever it stands for: the host gets no names that aren't text.
            return CodeSet_Convert("UTF-8", text, Unicode_EncodingEnumToName(encoding),
                                   CodeSetErrors::Stop);
    }
}

bool Unicode_CanConvertTo(std::string_view text, UnicodeEncoding encoding) {
    // Does the whole conversion and drops the result. Who needs the bytes as well should call
    // Unicode_GetAllocBytes once and test that.
    return Unicode_GetAllocBytes(text, encoding).has_value();
}

bool Unicode_CopyBytes(void* destination, std::string_view text, size_t size, size_t* copied,
                       UnicodeEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    size_t unit = UnitSize(encoding);
    // With less room, `size - unit` below would wrap around to a huge number.
    VERIFY(size >= unit);
    std::optional<std::string> bytes = Unicode_GetAllocBytes(text, encoding);
    size_t length = 0;
    if (bytes) {
        // Keeps room for the zero unit and rounds down to whole units: 7 bytes for UTF-16 leave (7
        // - 2) / 2 * 2 = 4 bytes of text.
        length = std::min(bytes->size(), (size - unit) / unit * unit);
        if (length < bytes->size() && encoding == UnicodeEncoding::Utf8) {
            // The cut may have fallen inside a character; its first bytes are given up too.
            length = Str_WholeLength({bytes->data(), length});
        } else if (length < bytes->size() && encoding == UnicodeEncoding::Utf16le && length > 0 &&
                   (bytes->at(length - 1) & 0xFC) == 0xD8) {
            length -= unit;  // the first half of a character
        }
        memcpy(destination, bytes->data(), length);
    }
    // Written in every case, so the destination holds a terminated string even when the conversion
    // failed and `length` is 0.
    memset(static_cast<char*>(destination) + length, 0, unit);
    if (copied != nullptr) {
        *copied = length;
    }
    // Empty text that converts to nothing counts as fitted; text without a form doesn't.
    return bytes && length == bytes->size();
}

size_t Unicode_EstimateBytes(std::string_view text, UnicodeEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    if (encoding == UnicodeEncoding::Utf8) {
        // UTF-8 is copied as it is, so this is the exact size and not an estimate.
        return text.size() + 1;
    }
    // No character has more units than half its bytes, rounded up.
    size_t units = 0;
    // Steps over one byte for ASCII and two otherwise. "a" and U+4E2D, 1 + 3 bytes, count as 3
    // units where UTF-16 needs 2; the estimate for UTF-16 is then (3 + 10) * 2 = 26 bytes.
    for (size_t i = 0; i < text.size(); i += (text[i] & 0x80) == 0 ? 1 : 2) {
        units++;
    }
    // Ten units more leave room for marks, terminators and changes of state.
    switch (encoding) {
        case UnicodeEncoding::Ascii:
        case UnicodeEncoding::Latin1:
        case UnicodeEncoding::Windows1252:
            return units + 10;
        default:
            // UTF-16 and UTF-32 take their unit size. The other encodings may need several bytes
            // for a character and get seven for each unit counted.
            return (units + 10) * (UnitSize(encoding) > 1 ? UnitSize(encoding) : 7);
    }
}

bool Unicode_IsBufferValid(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding) {
    // No buffer at all counts as valid, whatever the length says.
    if (bytes == nullptr) {
        return true;
    }
    // Resolved first, so that Local on a UTF-8 host is checked by the validator here and not by a
    // conversion.
    encoding = Unicode_ResolveEncoding(encoding);
    std::string_view buffer = Bytes(bytes, length, encoding);
    switch (encoding) {
        case UnicodeEncoding::Utf8:
            return UTF8Validator_IsValid(buffer);
        case UnicodeEncoding::Ascii:
            return IsAscii(buffer);
        default:
            return CodeSet_IsValidBuffer(buffer, Unicode_EncodingEnumToName(encoding));
    }
}

bool Unicode_IsValidUTF8String(std::string_view text) { return UTF8Validator_IsValid(text); }

size_t Unicode_BufferByteLength(const void* bytes, UnicodeEncoding encoding) {
    const auto* start = static_cast<const char*>(bytes);
    size_t unit = UnitSize(Unicode_ResolveEncoding(encoding));
    if (unit == 1) {
        return strlen(start);
    }
    constexpr char kZero[4] = {};
    size_t length = 0;
    // Steps by whole units, as zero bytes of two neighbours don't end the text: in UTF-16LE,
    // U+0041 U+0100 is 41 00 00 01. Compared as bytes, since the buffer needn't be aligned. The
    // buffer has to contain a zero unit, or the loop runs past it.
    while (memcmp(start + length, kZero, unit) != 0) {
        length += unit;
    }
    return length;
}

std::string Unicode_EscapeBuffer(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding) {
    // Indexed by the value of the byte; true means that it is escaped. Built at compile time.
    static constexpr EscapeTable kTable = [] {
        EscapeTable table{};
        std::fill(table.begin(), table.begin() + 0x20, true);
        std::fill(table.begin() + 0x7F, table.end(), true);
        // Escaped as well, so that a backslash in the text can't be mistaken for the start of an
        // escape.
        table['\\'] = true;
        return table;
    }();
    return Escape_EncodeStr("\\x", kTable, Bytes(bytes, length, encoding));
}

ptrdiff_t Unicode_LengthInCodePoints(std::string_view text) {
    return CodeSet_CountCodePoints(text);
}

std::string Unicode_Substr(std::string_view text, ptrdiff_t start, ptrdiff_t length) {
    // The array of code points is a temporary that the range points into. It lives until the whole
    // expression is done, so this must stay one expression.
    return Text(__func__, text, Range(CodePoints(__func__, text), start, length));
}

std::string Unicode_ReplaceRange(std::string_view destination, ptrdiff_t start, ptrdiff_t length,
                                 std::string_view source, ptrdiff_t sourceStart,
                                 ptrdiff_t sourceLength) {
    std::u32string points = CodePoints(__func__, destination);
    std::u32string_view range = Range(points, start, length);
    // Position and count are taken from the range, which is already cut to the text, and before
    // the replacement makes that range stale. A start beyond the end appends, and a length of 0
    // inserts: "abcd" with 1, 2 and "XYZ" gives "aXYZd", with 1, 0 "aXYZbcd".
    size_t from = range.data() - points.data();
    size_t count = range.size();
    points.replace(from, count, Range(CodePoints(__func__, source), sourceStart, sourceLength));
    return Text(__func__, destination, points);
}

ptrdiff_t Unicode_FindSubstrInRange(std::string_view text, ptrdiff_t start, ptrdiff_t length,
                                    std::string_view what, ptrdiff_t whatStart,
                                    ptrdiff_t whatLength) {
    return Find(__func__, Occurrence::First, text, start, length, what, whatStart, whatLength);
}

ptrdiff_t Unicode_FindLastSubstrInRange(std::string_view text, ptrdiff_t start, ptrdiff_t length,
                                        std::string_view what, ptrdiff_t whatStart,
                                        ptrdiff_t whatLength) {
    return Find(__func__, Occurrence::Last, text, start, length, what, whatStart, whatLength);
}

int Unicode_CompareRange(std::string_view a, ptrdiff_t aStart, ptrdiff_t aLength,
                         std::string_view b, ptrdiff_t bStart, ptrdiff_t bLength,
                         UnicodeCase caseRule) {
    // A copy, because folding writes to it and the array behind the range is gone after this line.
    std::u32string aPoints(Range(CodePoints(__func__, a), aStart, aLength));
    std::u32string bPoints(Range(CodePoints(__func__, b), bStart, bLength));
    if (caseRule == UnicodeCase::Ignore) {
        // One code point becomes one code point, so lengths stay, and U+00DF doesn't equal "ss".
        std::transform(aPoints.begin(), aPoints.end(), aPoints.begin(), FoldCase);
        std::transform(bPoints.begin(), bPoints.end(), bPoints.begin(), FoldCase);
    }
    // Where one text is the beginning of the other, the shorter comes first.
    int order = aPoints.compare(bPoints);
    // compare promises only a sign; callers get exactly -1, 0 or 1.
    return order < 0 ? -1 : order > 0;
}
