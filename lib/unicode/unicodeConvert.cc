// The three Unicode encoding forms, converted one character at a time.
//
// Each form has a reader and a writer; a converter joins the two and decides about the values that
// aren't characters: surrogates, and numbers above U+10FFFF.
#include "lib/unicode/unicodeConvert.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr char32_t kLastCharacter = 0x10FFFF;

bool IsHighSurrogate(char32_t value) { return value >= 0xD800 && value <= 0xDBFF; }
bool IsLowSurrogate(char32_t value) { return value >= 0xDC00 && value <= 0xDFFF; }
bool IsSurrogate(char32_t value) { return value >= 0xD800 && value <= 0xDFFF; }
bool IsContinuation(uint8_t byte) { return (byte & 0xC0) == 0x80; }

// Length of the well-formed character at `p`, or 0.
size_t WellFormedLength(const uint8_t* p, size_t available) {
    // Reads the first byte unasked: callers make sure that there is one.
    uint8_t lead = p[0];
    if (lead < 0x80) {
        return 1;
    }
    if (lead < 0xE0) {
        // Below 0xC2 are continuation bytes, which can't come first, and 0xC0 and 0xC1, which
        // could only spell values below 0x80 in two bytes.
        return lead >= 0xC2 && available >= 2 && IsContinuation(p[1]) ? 2 : 0;
    }
    if (lead < 0xF0) {
        // The length is tested first, so nothing behind the available bytes is read.
        if (available < 3 || !IsContinuation(p[1]) || !IsContinuation(p[2])) {
            return 0;
        }
        // E0 9F BF would be U+07FF, which fits in two bytes.
        bool overlong = lead == 0xE0 && p[1] < 0xA0;
        // ED A0 80 would be U+D800, the first surrogate.
        bool surrogate = lead == 0xED && p[1] > 0x9F;
        return overlong || surrogate ? 0 : 3;
    }
    if (lead > 0xF4 || available < 4 || !IsContinuation(p[1]) || !IsContinuation(p[2]) ||
        !IsContinuation(p[3])) {
        return 0;
    }
    // F0 8F BF BF would be U+FFFF, which fits in three bytes.
    bool overlong = lead == 0xF0 && p[1] < 0x90;
    // F4 90 80 80 would be 0x110000, one above the last character.
    bool tooLarge = lead == 0xF4 && p[1] > 0x8F;
    return overlong || tooLarge ? 0 : 4;
}

// The bytes that a first byte announces, itself included. 5 and 6 are never legal.
size_t AnnouncedLength(uint8_t lead) {
    // Looks at the first byte only. A continuation byte gives 1 like ASCII, so Read has to tell
    // the two apart.
    return lead < 0xC0   ? 1
           : lead < 0xE0 ? 2
           : lead < 0xF0 ? 3
           : lead < 0xF8 ? 4
           : lead < 0xFC ? 5
                         : 6;
}

// Reading. `length` is what the character takes of the source.

struct Character {
    // Only with Done do the other two fields mean anything.
    UnicodeConvertResult result;
    char32_t value = 0;
    size_t length = 0;
};

// Takes an end that it doesn't need, so that Convert can call the three readers alike. Convert
// never calls a reader on an empty source.
Character Read(const char32_t* source, const char32_t*) {
    return {UnicodeConvertResult::Done, *source, 1};
}

// A surrogate without its other half is given as its own value.
Character Read(const char16_t* source, const char16_t* end) {
    char32_t unit = *source;
    if (!IsHighSurrogate(unit)) {
        return {UnicodeConvertResult::Done, unit, 1};
    }
    // The other half may come with the next piece of text, so this isn't an error yet.
    if (end - source < 2) {
        return {UnicodeConvertResult::SourceExhausted};
    }
    char32_t low = source[1];
    if (!IsLowSurrogate(low)) {
        return {UnicodeConvertResult::Done, unit, 1};
    }
    // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
    return {UnicodeConvertResult::Done, 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00), 2};
}

// Encoded surrogates and numbers up to 0x1FFFFF are read too.
Character Read(const char* source, const char* end) {
    const auto* p = reinterpret_cast<const uint8_t*>(source);
    size_t length = AnnouncedLength(p[0]);
    // Comes before any look at the bytes that follow: a character cut off at the end of the source
    // is reported as exhausted, even when the bytes present are already wrong.
    if (static_cast<size_t>(end - source) < length) {
        return {UnicodeConvertResult::SourceExhausted};
    }
    if (p[0] < 0x80) {
        return {UnicodeConvertResult::Done, p[0], 1};
    }
    // A length of 1 here is a continuation byte without a first byte.
    if (length < 2 || length > 4) {
        return {UnicodeConvertResult::SourceIllegal};
    }
    // The mask leaves the bits of the first byte that belong to the value: 0x1F for two bytes,
    // 0x0F for three, 0x07 for four. C3 A9 gives 3 << 6 | 0x29 = 0xE9.
    char32_t value = p[0] & (0x7F >> length);
    for (size_t i = 1; i < length; i++) {
        if (!IsContinuation(p[i])) {
            return {UnicodeConvertResult::SourceIllegal};
        }
        value = value << 6 | (p[i] & 0x3F);
    }
    // The smallest value that needs each length, indexed by it. C0 80 decodes to 0, less than
    // 0x80, and is refused.
    constexpr char32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};
    if (value < kLeast[length]) {
        return {UnicodeConvertResult::SourceIllegal};
    }
    return {UnicodeConvertResult::Done, value, length};
}

// Writing. False, with nothing written, when the whole character doesn't fit.

bool Write(char32_t value, char32_t** target, const char32_t* end) {
    if (*target >= end) {
        return false;
    }
    *(*target)++ = value;
    return true;
}

bool Write(char32_t value, char16_t** target, const char16_t* end) {
    // Room for both halves is checked before the first is written, so a pair is never split
    // between two targets.
    if (end - *target < (value > 0xFFFF ? 2 : 1)) {
        return false;
    }
    // 0x1F600 becomes 0xD800 + (0xF600 >> 10) = D83D and 0xDC00 + 0x200 = DE00. Holds for values
    // up to U+10FFFF; Convert lets no larger one through.
    if (value > 0xFFFF) {
        *(*target)++ = static_cast<char16_t>(0xD800 + ((value - 0x10000) >> 10));
        *(*target)++ = static_cast<char16_t>(0xDC00 + (value & 0x3FF));
    } else {
        *(*target)++ = static_cast<char16_t>(value);
    }
    return true;
}

bool Write(char32_t value, char** target, const char* end) {
    int length = value < 0x80 ? 1 : value < 0x800 ? 2 : value < 0x10000 ? 3 : 4;
    if (end - *target < length) {
        return false;
    }
    char* p = *target;
    if (length == 1) {
        p[0] = static_cast<char>(value);
    } else {
        // From the last byte to the second, six bits each; what remains in `value` belongs to the
        // first byte.
        for (int i = length - 1; i > 0; i--) {
            p[i] = static_cast<char>(0x80 | (value & 0x3F));
            value >>= 6;
        }
        // The shift makes the mark of the length: 0xC0 for two bytes, 0xE0 for three, 0xF0 for
        // four.
        p[0] = static_cast<char>((0xF00 >> length & 0xFF) | value);
    }
    *target += length;
    return true;
}

// What a converter does with a value above U+10FFFF.
enum class TooLarge {
    Stop,              // SourceIllegal
    Skip,              // left out; SourceIllegal at the end
    Replace,           // U+FFFD
    ReplaceAndReport,  // U+FFFD; SourceIllegal at the end
};

// Where the converters differ. Surrogates need no rule for the strict mode, as they end it in
// every converter.
struct Rules {
    bool keepsSurrogates;  // in the lenient mode; replaced by U+FFFD otherwise
    TooLarge strict;
    TooLarge lenient;
};

// The types of the pointers choose the reader and the writer. `*source` moves on only after its
// character has been written or skipped, so after an early return both pointers stand where the
// next call can go on.
template <typename Source, typename Target>
UnicodeConvertResult Convert(const Source** source, const Source* sourceEnd, Target** target,
                             Target* targetEnd, UnicodeConvertMode mode, const Rules& rules) {
    bool strict = mode == UnicodeConvertMode::Strict;
    // What is returned once the source is used up. It turns into SourceIllegal when a value was
    // skipped or has to be reported, while the text behind it is still converted.
    auto atEnd = UnicodeConvertResult::Done;
    while (*source < sourceEnd) {
        Character character = Read(*source, sourceEnd);
        if (character.result != UnicodeConvertResult::Done) {
            return character.result;
        }
        // The UTF-16 reader has already joined proper pairs, so from there this is a half without
        // its partner.
        if (IsSurrogate(character.value)) {
            if (strict) {
                return UnicodeConvertResult::SourceIllegal;
            }
            if (!rules.keepsSurrogates) {
                character.value = kReplacement;
            }
        } else if (character.value > kLastCharacter) {
            TooLarge action = strict ? rules.strict : rules.lenient;
            if (action == TooLarge::Stop) {
                return UnicodeConvertResult::SourceIllegal;
            }
            if (action != TooLarge::Replace) {
                atEnd = UnicodeConvertResult::SourceIllegal;
            }
            // Nothing is written, and `continue` passes over the step at the end of the loop, so
            // the source moves on here.
            if (action == TooLarge::Skip) {
                *source += character.length;
                continue;
            }
            character.value = kReplacement;
        }
        if (!Write(character.value, target, targetEnd)) {
            return UnicodeConvertResult::TargetExhausted;
        }
        *source += character.length;
    }
    return atEnd;
}

}  // namespace

bool UTF8Validator_IsValid(std::string_view text) {
    return UTF8Validator_IsValidLen(text.data(), text.size());
}

// Alternates between skipping ASCII by words and checking character by character. Each round of
// the outer loop gets on by at least a byte or returns.
bool UTF8Validator_IsValidLen(const void* bytes, size_t length) {
    const auto* p = static_cast<const uint8_t*>(bytes);
    const uint8_t* end = p + length;
    while (p != end) {
        // Most text is ASCII: whole words of it at a time, up to the first byte with its top bit
        // set.
        constexpr uint64_t kTopBits = 0x8080808080808080;
        while (end - p >= 32) {
            uint64_t words[4];
            memcpy(words, p, sizeof words);
            // Four words are tested at once. When one has a top bit set, the loop below finds out
            // where.
            if (((words[0] | words[1] | words[2] | words[3]) & kTopBits) != 0) {
                break;
            }
            p += sizeof words;
        }
        while (end - p >= 8) {
            uint64_t word;
            // Copied, since `p` may have any alignment.
            memcpy(&word, p, sizeof word);
            if ((word & kTopBits) != 0) {
                // Goes to the first byte beyond ASCII. On a little-endian machine the first byte
                // in memory is the lowest: if the third one is C3, the lowest bit set is 23, and
                // 23 / 8 = 2 bytes are skipped.
                p += std::countr_zero(word & kTopBits) / 8;
                break;
            }
            p += sizeof word;
        }
        // The character there, those of its kind behind it, and the last bytes of the text.
        while (p != end && (*p >= 0x80 || end - p < 8)) {
            size_t step = WellFormedLength(p, end - p);
            if (step == 0) {
                return false;
            }
            p += step;
        }
    }
    return true;
}

bool UnicodeIsLegalUTF8(const char* bytes, size_t length) {
    // The bytes have to be exactly one character: "ab" is refused, though both letters are legal.
    return length >= 1 &&
           WellFormedLength(reinterpret_cast<const uint8_t*>(bytes), length) == length;
}

bool UnicodeIsLegalUTF8Sequence(const char* bytes, const char* end) {
    // Only the first character counts; what follows it isn't looked at.
    return bytes < end &&
           WellFormedLength(reinterpret_cast<const uint8_t*>(bytes), end - bytes) > 0;
}

void Unicode_HideControls(std::span<char> text) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(text.data());
    // The second block of control characters, U+0080 to U+009F: in UTF-8 C2 80 to C2 9F, or a
    // single byte in malformed text.
    const auto isHigh = [](uint8_t byte) { return byte >= 0x80 && byte < 0xA0; };
    for (size_t i = 0; i < text.size();) {
        const uint8_t first = bytes[i];
        const size_t length = first < 0x80 ? 1 : WellFormedLength(bytes + i, text.size() - i);
        // Newline and tab stay. Of the bytes that form no character only 0x80 to 0x9F are hidden,
        // so a stray 9B goes and a stray E9 stays. The last case is for DEL: no longer character
        // begins with 0x7F.
        const bool isControl = first < ' '   ? first != '\n' && first != '\t'
                               : length == 0 ? isHigh(first)
                               : length == 2 ? first == 0xC2 && isHigh(bytes[i + 1])
                                             : first == 0x7F;
        // A malformed byte has length 0 and is passed alone; without the minimum of 1 the loop
        // would stand still.
        const size_t step = std::max<size_t>(length, 1);
        if (isControl) {
            memset(&text[i], '?', step);
        }
        i += step;
    }
}

UnicodeConvertResult UnicodeConvert_UTF32ToUTF16(const char32_t** source, const char32_t* sourceEnd,
                                                 char16_t** target, char16_t* targetEnd,
                                                 UnicodeConvertMode mode) {
    // 0x110000 is left out in the strict mode, which then ends with SourceIllegal, and becomes
    // U+FFFD in the lenient one, which ends with Done.
    return Convert(source, sourceEnd, target, targetEnd, mode,
                   {false, TooLarge::Skip, TooLarge::Replace});
}

UnicodeConvertResult UnicodeConvert_UTF32ToUTF8(const char32_t** source, const char32_t* sourceEnd,
                                                char** target, char* targetEnd,
                                                UnicodeConvertMode mode) {
    // In the lenient mode U+D800 is written as ED A0 80, which UTF8Validator_IsValid refuses.
    return Convert(source, sourceEnd, target, targetEnd, mode,
                   {true, TooLarge::ReplaceAndReport, TooLarge::ReplaceAndReport});
}

// UTF-16 holds no value above U+10FFFF.
UnicodeConvertResult UnicodeConvert_UTF16ToUTF32(const char16_t** source, const char16_t* sourceEnd,
                                                 char32_t** target, char32_t* targetEnd,
                                                 UnicodeConvertMode mode) {
    // A single surrogate keeps its value in the lenient mode, so the result may hold numbers that
    // aren't characters.
    return Convert(source, sourceEnd, target, targetEnd, mode,
                   {true, TooLarge::Stop, TooLarge::Stop});
}

UnicodeConvertResult UnicodeConvert_UTF16ToUTF8(const char16_t** source, const char16_t* sourceEnd,
                                                char** target, char* targetEnd,
                                                UnicodeConvertMode mode) {
    return Convert(source, sourceEnd, target, targetEnd, mode,
                   {true, TooLarge::Stop, TooLarge::Stop});
}

UnicodeConvertResult UnicodeConvert_UTF8ToUTF16(const char** source, const char* sourceEnd,
                                                char16_t** target, char16_t* targetEnd,
                                                UnicodeConvertMode mode) {
    // F4 90 80 80 ends the strict mode and becomes one U+FFFD in the lenient. Malformed bytes end
    // both, as the reader refuses them.
    return Convert(source, sourceEnd, target, targetEnd, mode,
                   {false, TooLarge::Stop, TooLarge::Replace});
}

UnicodeConvertResult UnicodeConvert_UTF8ToUTF32(const char** source, const char* sourceEnd,
                                                char32_t** target, char32_t* targetEnd,
                                                UnicodeConvertMode mode) {
    // Unlike the conversion to UTF-16, a value that is too large doesn't stop the strict mode, and
    // the lenient mode reports it too.
    return Convert(source, sourceEnd, target, targetEnd, mode,
                   {false, TooLarge::ReplaceAndReport, TooLarge::ReplaceAndReport});
}
