// Conversion between encodings by name.
//
// The Unicode forms are converted by lib/unicode/unicodeConvert.h; ICU or iconv serve the rest. The
// host's iconv can only stop at a character that it can't convert. Where the caller wants to go on,
// the text therefore takes two steps, to UTF-8 and from there to the target: in the first only
// bytes can be invalid, in the second only characters can lack a form, and both can be told apart
// from what follows them.
#include "lib/unicode/codeSet.h"

#include <iconv.h>
#include <langinfo.h>
#include <locale.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/unicode/icu.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

constexpr char kDataDirectory[] = "/etc/zorvan/icu";
constexpr char kDataFile[] = "icudt44l.dat";
constexpr std::string_view kReplacement = "\xEF\xBF\xBD";  // U+FFFD

// Read on each call to choose between ICU and iconv, and written by CodeSet_Init alone. It becomes
// false only after ICU_Get() has returned non-null, which the ICU functions below rely on when
// they dereference it.
std::atomic<bool> icuUnavailable = true;

// Both spellings count, in either case. UTF-8 is checked and repaired by the process's own code,
// so a UTF-8 source with a UTF-8 target never reaches iconv.
bool IsUtf8(const char* name) {
    return strcasecmp(name, "UTF-8") == 0 || strcasecmp(name, "UTF8") == 0;
}

// ICU

struct IcuClose {
    // std::unique_ptr doesn't call this for null, so it needs no check of its own.
    void operator()(UConverter* converter) const { ICU_Get()->ucnv_close(converter); }
};
using IcuConverter = std::unique_ptr<UConverter, IcuClose>;

// Null when ICU can't open the encoding. U_SUCCESS also accepts ICU's warnings, which are negative
// codes, so a name that is merely ambiguous still opens.
IcuConverter OpenIcu(const char* name) {
    UErrorCode status = U_ZERO_ERROR;
    UConverter* converter = ICU_Get()->ucnv_open(name, &status);
    return IcuConverter(U_SUCCESS(status) ? converter : nullptr);
}

// Goes through UTF-16: the source converter decodes into a pivot buffer and the target converter
// encodes from it. Invalid bytes are therefore the business of the source's callback, and
// characters without a form that of the target's.
std::optional<std::string> ConvertWithIcu(const char* sourceName, std::string_view bytes,
                                          const char* targetName, CodeSetErrors errors) {
    IcuConverter source = OpenIcu(sourceName);
    IcuConverter target = OpenIcu(targetName);
    if (!source || !target) {
        return std::nullopt;
    }
    const ICUFunctions& icu = *ICU_Get();
    UConverterToUCallback onInvalid = icu.UCNV_TO_U_CALLBACK_STOP;
    UConverterFromUCallback onUnmappable = icu.UCNV_FROM_U_CALLBACK_STOP;
    if (errors == CodeSetErrors::Substitute) {
        onInvalid = icu.UCNV_TO_U_CALLBACK_SUBSTITUTE;
        onUnmappable = icu.UCNV_FROM_U_CALLBACK_SUBSTITUTE;
    } else if (errors == CodeSetErrors::Skip) {
        onInvalid = icu.UCNV_TO_U_CALLBACK_SKIP;
        onUnmappable = icu.UCNV_FROM_U_CALLBACK_SKIP;
    }
    // ICU functions do nothing when the status they get is already a failure, so one check after
    // both calls covers both.
    UErrorCode status = U_ZERO_ERROR;
    icu.ucnv_setToUCallBack(source.get(), onInvalid, nullptr, nullptr, nullptr, &status);
    icu.ucnv_setFromUCallBack(target.get(), onUnmappable, nullptr, nullptr, nullptr, &status);
    if (U_FAILURE(status)) {
        return std::nullopt;
    }

    std::string converted;
    const char* next = bytes.data();
    UChar pivot[1024];
    // These two mark the decoded text that is still to be encoded. They live outside the loop
    // because such text can be left over when a chunk is full; starting them afresh in each round
    // would lose it.
    UChar* pivotSource = pivot;
    UChar* pivotTarget = pivot;
    do {
        char chunk[4096];
        char* end = chunk;
        // An overflow counts as a failure, so without this reset the next round would return at
        // once without converting.
        status = U_ZERO_ERROR;
        // The converters are new, so they need no reset (false); a reset in each round would drop
        // their state. The flush (true) says that no more input follows, which turns a character
        // cut off at the end into an error for the callback and lets stateful encodings finish.
        icu.ucnv_convertEx(target.get(), source.get(), &end, chunk + sizeof chunk, &next,
                           bytes.data() + bytes.size(), pivot, &pivotSource, &pivotTarget,
                           pivot + std::size(pivot), false, true, &status);
        // Comes before the status is looked at, because an overflowing round has filled the chunk
        // with good output.
        converted.append(chunk, end - chunk);
    } while (status == U_BUFFER_OVERFLOW_ERROR);
    if (U_FAILURE(status)) {
        return std::nullopt;
    }
    return converted;
}

// The host's iconv

// Encodings that it has under another name than ICU, or with fewer characters under the same one.
const char* HostName(const char* name) {
    static constexpr std::pair<const char*, const char*> kNames[] = {
        {"ISO_646.irv:1983", "US-ASCII"}, {"KS_C_5601-1987", "UHC"},
        {"Shift_JIS", "CP932"},           {"TIS-620", "CP874"},
        {"windows-949-2000", "UHC"},      {"ibm-1363_P11B-1998", "UHC"},
        {"ibm-943_P130-1999", "IBM943"},  {"ibm-1386", "GBK"},
        {"ibm-1373_P100-2002", "CP950"},  {"ibm-874", "IBM874"},
        {"IBM00858", "IBM858"},           {"Windows-737", "CP737"},
        {"ISO-8859-6-E", "ISO-8859-6"},   {"ISO-8859-6-I", "ISO-8859-6"},
        {"ISO-8859-8-E", "ISO-8859-8"},   {"ISO-8859-8-I", "ISO-8859-8"},
        {"ISO-10646-UCS-2", "UCS-2BE"},   {"ISO-10646-UCS-4", "UCS-4BE"},
    };
    // Case is ignored and a name not listed passes through: "shift_jis" becomes "CP932", while
    // "UTF-8" stays.
    for (const auto& [icuName, hostName] : kNames) {
        if (strcasecmp(name, icuName) == 0) {
            return hostName;
        }
    }
    return name;
}

// Owns one iconv handle, which may have failed to open: test the object before converting with it.
// The handle keeps the shift state between calls, so Convert may be called repeatedly for pieces
// of one text, with Finish after the last.
class Iconv {
  public:
    // Names as the host has them.
    Iconv(const char* sourceName, const char* targetName)
        : handle_(iconv_open(targetName, sourceName)) {}
    ~Iconv() {
        if (*this) {
            iconv_close(handle_);
        }
    }
    // A copy would close the same handle a second time.
    Iconv(const Iconv&) = delete;
    Iconv& operator=(const Iconv&) = delete;

    // iconv_open reports failure as -1, not as null.
    explicit operator bool() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

    // Appends the converted bytes and leaves in `bytes` what stopped the conversion. 0, or EILSEQ
    // or EINVAL as iconv has them.
    int Convert(std::string_view* bytes, std::string* converted) {
        // iconv wants a pointer to non-const but only reads the input.
        char* next = const_cast<char*>(bytes->data());
        size_t left = bytes->size();
        int error = Run(&next, &left, converted);
        // What iconv left over begins with the trouble. For US-ASCII "a\xFCz", two bytes are left,
        // so one is removed and the view starts at \xFC.
        bytes->remove_prefix(bytes->size() - left);
        return error;
    }

    // Ends the text, for encodings that must return to their first state.
    int Finish(std::string* converted) { return Run(nullptr, nullptr, converted); }

  private:
    // Repeats while iconv reports E2BIG, which only means that the chunk is full: `next` and
    // `left` have moved on, and the following round continues from there. With null for both,
    // iconv writes the sequence that returns to the first state.
    int Run(char** next, size_t* left, std::string* converted) {
        while (true) {
            char chunk[4096];
            char* end = chunk;
            size_t room = sizeof chunk;
            size_t result = iconv(handle_, next, left, &end, &room);
            // errno is taken before the append, which may allocate memory and change it.
            int error = result == static_cast<size_t>(-1) ? errno : 0;
            converted->append(chunk, end - chunk);
            if (error != E2BIG) {
                return error;
            }
        }
    }

    const iconv_t handle_;
};

// Bytes in a unit of the encoding: what to step over when one is invalid.
size_t UnitSize(const char* name) {
    // Only the beginning is compared, so that "UTF-16LE" and "UCS-2BE" match too. Stepping by one
    // byte in these would pair the halves of all later units wrongly.
    if (strncasecmp(name, "UTF-16", 6) == 0 || strncasecmp(name, "UCS-2", 5) == 0) {
        return 2;
    }
    return strncasecmp(name, "UTF-32", 6) == 0 || strncasecmp(name, "UCS-4", 5) == 0 ? 4 : 1;
}

// Copies the legal characters and puts one replacement, possibly empty, for each invalid sequence.
// The result is valid if the replacement is.
std::string RepairUtf8(std::string_view bytes, std::string_view replacement) {
    std::string text;
    const char* end = bytes.data() + bytes.size();
    for (const char* p = bytes.data(); p != end;) {
        // Decoding alone isn't enough: it accepts the surrogate "\xED\xA0\x80", so
        // UnicodeIsLegalUTF8 has to agree before anything is copied.
        size_t length = CodeSet_DecodeUtf8Char(p, end, nullptr);
        if (length > 0 && UnicodeIsLegalUTF8(p, length)) {
            text.append(p, length);
            p += length;
            continue;
        }
        // One replacement stands for the first byte and those that can only belong to it.
        text += replacement;
        p++;
        // In "name\xE2\x82.img" this passes over \x82 and stops at the dot, which is kept. The
        // step before the loop makes sure that a stray byte can't hold up the outer loop.
        while (p != end && (*p & 0xC0) == 0x80) {
            p++;
        }
    }
    return text;
}

// The first of the two steps, where only bytes can be at fault. Empty when the host doesn't know
// the encoding.
std::optional<std::string> RepairToUtf8(const char* sourceName, std::string_view bytes,
                                        std::string_view replacement) {
    if (IsUtf8(sourceName)) {
        return UTF8Validator_IsValid(bytes) ? std::string(bytes) : RepairUtf8(bytes, replacement);
    }
    Iconv converter(sourceName, "UTF-8");
    if (!converter) {
        return std::nullopt;
    }
    std::string text;
    while (int error = converter.Convert(&bytes, &text)) {
        text += replacement;
        // EINVAL means that the input ends inside a character, so nothing after it can be saved
        // and one replacement stands for the rest. After EILSEQ one unit is dropped; the minimum
        // guards against a last unit that is cut short, since removing more than the view holds is
        // undefined.
        bytes.remove_prefix(error == EINVAL ? bytes.size()
                                            : std::min(UnitSize(sourceName), bytes.size()));
    }
    return text;
}

// `text` is valid.
std::optional<std::string> RepairFromUtf8(std::string_view text, const char* targetName,
                                          bool substitute) {
    // The host may know a similar spelling. It knows one for everything, if only "?", so this is
    // nothing for leaving characters out.
    std::string similar = Str_AsprintfOrPanic("%s//TRANSLIT", targetName);
    // std::optional because an Iconv can't be assigned: a second attempt has to be built in place.
    std::optional<Iconv> converter(std::in_place, "UTF-8",
                                   substitute ? similar.c_str() : targetName);
    if (!*converter) {
        // An iconv that doesn't accept the suffix can still convert to the plain encoding.
        converter.emplace("UTF-8", targetName);
    }
    if (!*converter) {
        return std::nullopt;
    }
    std::string bytes;
    while (converter->Convert(&text, &bytes) != 0) {
        // The text is valid, so what stopped the conversion is a whole character without a form in
        // the target. For "a\xE6\x97\xA5z" to ISO-8859-1, three bytes go and "z" is next. With
        // invalid text the length could be 0, and the loop would not end.
        text.remove_prefix(CodeSet_DecodeUtf8Char(text.begin(), text.end(), nullptr));
        if (substitute) {
            // U+FFFD is tried first, for targets that have it, such as UTF-16; the others get a
            // question mark. Both go through the same converter, so the shift state of the output
            // stays right.
            std::string_view replacement = kReplacement;
            std::string_view question = "?";
            if (converter->Convert(&replacement, &bytes) != 0) {
                (void)converter->Convert(&question, &bytes);
            }
        }
    }
    // ISO-2022-JP, for example, must end in ASCII: this appends the last three bytes of
    // "\x1B$BF|\x1B(B".
    converter->Finish(&bytes);
    return bytes;
}

std::optional<std::string> ConvertWithIconv(const char* sourceName, std::string_view bytes,
                                            const char* targetName, CodeSetErrors errors) {
    // Mapped before anything else, since UnitSize relies on the host's names: it gives 2 for
    // "UCS-2BE" but would give 1 for "ISO-10646-UCS-2".
    sourceName = HostName(sourceName);
    targetName = HostName(targetName);
    if (errors != CodeSetErrors::Stop) {
        bool substitute = errors == CodeSetErrors::Substitute;
        std::optional<std::string> text =
            RepairToUtf8(sourceName, bytes, substitute ? kReplacement : "");
        // Text that is to be UTF-8 is ready after the first step. A failed first step is passed on
        // as it is.
        return text && !IsUtf8(targetName) ? RepairFromUtf8(*text, targetName, substitute) : text;
    }
    if (IsUtf8(sourceName) && IsUtf8(targetName)) {
        return UTF8Validator_IsValid(bytes) ? std::optional(std::string(bytes)) : std::nullopt;
    }
    Iconv converter(sourceName, targetName);
    std::string converted;
    // Finish runs only when all bytes were converted. On failure the part converted so far is
    // thrown away, also when the input just ends too early.
    if (!converter || converter.Convert(&bytes, &converted) != 0 ||
        converter.Finish(&converted) != 0) {
        return std::nullopt;
    }
    return converted;
}

// Asks a locale object built from the environment, so it neither depends on the process having
// called setlocale nor changes the locale of any thread.
std::string LocaleCodeSetName() {
    locale_t locale = newlocale(LC_CTYPE_MASK, "", nullptr);
    // The environment may name a locale that isn't installed; "C" takes its place.
    if (locale == nullptr) {
        locale = newlocale(LC_CTYPE_MASK, "C", nullptr);
    }
    // Copied before freelocale, as the string may belong to the locale.
    std::string name = nl_langinfo_l(CODESET, locale);
    freelocale(locale);
    return name;
}

std::string FindCurrentCodeSetName() {
    const char* names = getenv("G_FILENAME_ENCODING");
    // An empty list counts as none.
    if (names != nullptr && *names != '\0') {
        // strcspn gives the length up to the comma, or the whole length without one: 11 for
        // "ISO-8859-15,UTF-8".
        std::string first(names, strcspn(names, ","));
        return first == "@locale" ? LocaleCodeSetName() : first;
    }
    // Being set is enough here, even to an empty value.
    return getenv("G_BROKEN_FILENAMES") != nullptr ? LocaleCodeSetName() : "UTF-8";
}

}  // namespace

void CodeSet_Init(const char* dataDirectory) {
    std::string path = Str_AsprintfOrPanic(
        "%s/%s", dataDirectory != nullptr ? dataDirectory : kDataDirectory, kDataFile);
    struct stat status;
    // A directory of that name doesn't count as data. ICU_Get() comes last, so it isn't called
    // when the file is missing.
    if (stat(path.c_str(), &status) != 0 || S_ISDIR(status.st_mode) || ICU_Get() == nullptr) {
        // Set again rather than left alone, so that a later call with another directory can go
        // back to iconv.
        icuUnavailable = true;
        return;
    }
    // Done before the flag is cleared: a thread that sees ICU as available must find its data
    // directory set.
    ICU_Get()->u_setDataDirectory(path.c_str());
    icuUnavailable = false;
}

// The pointer stays valid until the process ends, and threads that call this first at the same
// time still get one initialisation.
const char* CodeSet_CurrentCodeSetName() {
    // Never destroyed: threads may still convert while the process exits.
    static const std::string* name = new std::string(FindCurrentCodeSetName());
    return name->c_str();
}

std::optional<std::string> CodeSet_Convert(const char* sourceName, std::string_view bytes,
                                           const char* targetName, CodeSetErrors errors) {
    if (errors != CodeSetErrors::Stop && errors != CodeSetErrors::Substitute &&
        errors != CodeSetErrors::Skip) {
        NOT_IMPLEMENTED();
    }
    // Comes before the names are looked at, so empty input succeeds even with an unknown encoding.
    if (bytes.empty()) {
        return std::string();
    }
    return icuUnavailable ? ConvertWithIconv(sourceName, bytes, targetName, errors)
                          : ConvertWithIcu(sourceName, bytes, targetName, errors);
}

std::optional<std::string> CodeSet_Utf8ToLocal(std::string_view text) {
    // With Stop, text that the local encoding can't hold gives nothing instead of a file name that
    // differs from the one asked for.
    return CodeSet_Convert("UTF-8", text, CodeSet_CurrentCodeSetName(), CodeSetErrors::Stop);
}

std::optional<std::string> CodeSet_Utf16leToUtf8(const void* bytes, size_t length) {
    if (length % 2 != 0) {
        return std::nullopt;
    }
    std::u16string units(length / 2, u'\0');
    // The copy gives the units their alignment. It keeps the byte order, so the units are right on
    // a little-endian host.
    memcpy(units.data(), bytes, length);
    // Three bytes for each unit are enough: a single unit needs at most three, and a surrogate
    // pair needs four for its two. "A" and U+1F600 are three units, which reserve nine bytes and
    // use five.
    std::string text(units.size() * 3, '\0');
    const char16_t* source = units.data();
    char* target = text.data();
    if (UnicodeConvert_UTF16ToUTF8(&source, source + units.size(), &target, target + text.size(),
                                   UnicodeConvertMode::Strict) != UnicodeConvertResult::Done) {
        return std::nullopt;
    }
    text.resize(target - text.data());
    return text;
}

std::optional<std::u16string> CodeSet_Utf8ToUtf16le(std::string_view text) {
    // One unit for each byte is enough, since one to three bytes become one unit and four become
    // two.
    std::u16string units(text.size(), u'\0');
    const char* source = text.data();
    char16_t* target = units.data();
    if (UnicodeConvert_UTF8ToUTF16(&source, source + text.size(), &target, target + units.size(),
                                   UnicodeConvertMode::Strict) != UnicodeConvertResult::Done) {
        return std::nullopt;
    }
    units.resize(target - units.data());
    return units;
}

bool CodeSet_IsValidBuffer(std::string_view bytes, const char* name) {
    // ICU takes the length as an int32_t, but the limit holds with iconv too.
    VERIFY(bytes.size() <= INT32_MAX);
    if (bytes.empty()) {
        return true;
    }
    if (icuUnavailable) {
        // Converts everything just to see whether it works. Here an unknown encoding gives false,
        // unlike the VERIFY below.
        return ConvertWithIconv(name, bytes, "UTF-8", CodeSetErrors::Stop).has_value();
    }
    const ICUFunctions& icu = *ICU_Get();
    IcuConverter converter = OpenIcu(name);
    VERIFY(converter != nullptr);
    UErrorCode status = U_ZERO_ERROR;
    // By default ICU puts a substitute for invalid bytes, and any input would then pass.
    icu.ucnv_setToUCallBack(converter.get(), icu.UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr,
                            &status);
    VERIFY(U_SUCCESS(status));
    // Without room for the result, valid text ends in an overflow.
    icu.ucnv_toUChars(converter.get(), nullptr, 0, bytes.data(), static_cast<int32_t>(bytes.size()),
                      &status);
    return U_SUCCESS(status) || status == U_BUFFER_OVERFLOW_ERROR;
}

// Works out the length from the first byte, then checks the rest. Failure is always 0, so a caller
// that steps by the result must test it or stand still.
size_t CodeSet_DecodeUtf8Char(const char* position, const char* end, char32_t* codePoint) {
    if (position >= end) {
        return 0;
    }
    auto lead = static_cast<uint8_t>(*position);
    // 0x80 to 0xBF can't begin a character, 0xC0 and 0xC1 would only begin overlong forms, and
    // nothing from 0xF5 up is accepted.
    size_t length = lead < 0x80                    ? 1
                    : lead >= 0xC2 && lead <= 0xDF ? 2
                    : lead >= 0xE0 && lead <= 0xEF ? 3
                    : lead >= 0xF0 && lead <= 0xF4 ? 4
                                                   : 0;
    // Checked before the loop below, which reads `length` bytes.
    if (length == 0 || static_cast<size_t>(end - position) < length) {
        return 0;
    }
    // The shift keeps just the value bits of the first byte. For "\xE2\x82\xAC" the mask is 0x0F
    // and leaves 2; the next bytes make it 0x82 and then 0x20AC.
    char32_t value = length == 1 ? lead : lead & (0x7F >> length);
    for (size_t i = 1; i < length; i++) {
        if ((position[i] & 0xC0) != 0x80) {
            return 0;
        }
        value = value << 6 | (position[i] & 0x3F);
    }
    // Refuses overlong forms, such as "\xE0\x80\x80" for 0. Two bytes need no check, because 0xC2
    // already starts at 0x80.
    if ((length == 3 && value < 0x800) || (length == 4 && value < 0x10000)) {
        return 0;
    }
    if (codePoint != nullptr) {
        *codePoint = value;
    }
    return length;
}

ptrdiff_t CodeSet_CountCodePoints(std::string_view text) {
    ptrdiff_t count = 0;
    while (!text.empty()) {
        size_t length = CodeSet_DecodeUtf8Char(text.begin(), text.end(), nullptr);
        if (length == 0) {
            return -1;
        }
        text.remove_prefix(length);
        count++;
    }
    return count;
}

// An offset equal to the number of characters gives the end of the text: for "a\xC3\xA9" and "b",
// 2 gives 3, 3 gives 4, and 4 gives -1. Only the characters stepped over are decoded, so invalid
// bytes behind them go unnoticed.
ptrdiff_t CodeSet_CharOffsetToByteOffset(std::string_view text, size_t characterOffset) {
    const char* p = text.begin();
    for (; characterOffset > 0; characterOffset--) {
        size_t length = CodeSet_DecodeUtf8Char(p, text.end(), nullptr);
        if (length == 0) {
            return -1;
        }
        p += length;
    }
    return p - text.begin();
}

std::optional<std::u32string> CodeSet_Utf8ToCodePoints(std::string_view text) {
    std::u32string codePoints;
    // A character has at least one byte, so this is never too small.
    codePoints.reserve(text.size());
    while (!text.empty()) {
        char32_t value;
        size_t length = CodeSet_DecodeUtf8Char(text.begin(), text.end(), &value);
        if (length == 0) {
            return std::nullopt;
        }
        text.remove_prefix(length);
        codePoints += value;
    }
    return codePoints;
}

std::optional<std::string> CodeSet_CodePointsToUtf8(std::u32string_view codePoints) {
    // No value that UTF-8 can hold here takes more than four bytes; the unused rest is cut off at
    // the end.
    std::string text(codePoints.size() * 4, '\0');
    const char32_t* source = codePoints.data();
    char* target = text.data();
    // Lenient lets surrogates through, so those that CodeSet_Utf8ToCodePoints accepts can be
    // turned back. Values from U+110000 to U+13FFFF, which it accepts as well, fail here.
    if (UnicodeConvert_UTF32ToUTF8(&source, source + codePoints.size(), &target,
                                   target + text.size(),
                                   UnicodeConvertMode::Lenient) != UnicodeConvertResult::Done) {
        return std::nullopt;
    }
    text.resize(target - text.data());
    return text;
}
