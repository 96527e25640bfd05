/*
 * Splits an H.264 byte stream at its start codes, blanks unwanted NAL units, and reads and writes
 * the bit fields inside units. The filter walks the stream with the zero search. The reader copies
 * a unit piece by piece into its own buffer without the escape bytes, and its methods move one
 * shared bit position through that; failures stay recorded until the next start. The writer
 * appends bits to the last byte: start code first, then fields, then the trailing bits.
 */
#include "mks/lib/vmva/h264Bits.h"

#include <emmintrin.h>

#include <algorithm>

namespace {

constexpr size_t kBlock = 64;
constexpr size_t kFillSize = 128;  // holds the header of most slices
constexpr uint32_t kTypeMask = 0x1F;

// A bit for each byte of a block that is 0.
uint64_t GetZeros(const uint8_t* block) {
    const auto get = [block](size_t i) {
        const __m128i part = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block + i));
        const int mask = _mm_movemask_epi8(_mm_cmpeq_epi8(part, _mm_setzero_si128()));
        return uint64_t{static_cast<uint32_t>(mask)} << i;
    };
    return get(0) | get(16) | get(32) | get(48);
}

}  // namespace

// ---- NAL units --------------------------------------------------------------------------------

size_t VMVAH264_FindZeros(std::span<const uint8_t> data, size_t from) {
    const uint8_t* const bytes = data.data();
    size_t at = from;
    uint64_t isLastZero = 0;  // the byte before `at`
    // The extra byte keeps bytes[place + 1] in range when the pair ends a block.
    for (; at + kBlock + 1 < data.size(); at += kBlock) {
        const uint64_t zeros = GetZeros(bytes + at);
        // Zeros that follow one.
        for (uint64_t second = zeros & (zeros << 1 | isLastZero); second != 0;
             second &= second - 1) {
            const size_t place = at + static_cast<size_t>(std::countr_zero(second));
            if (bytes[place + 1] <= 1) {
                return place - 1;
            }
        }
        // Carries the block's last byte over: with zeros at 63 and 64, the second block finds
        // place 64 and returns 63.
        isLastZero = zeros >> (kBlock - 1);
    }
    // Steps back onto a zero that ended the last block, or a pair across the border would be
    // missed.
    for (at -= isLastZero; at + 2 < data.size(); at++) {
        if (bytes[at] == 0 && bytes[at + 1] == 0 && bytes[at + 2] <= 1) {
            return at;
        }
    }
    return data.size();
}

// Keeps the units whose type has its bit set in `allowedTypes` and overwrites the others, start
// code included, with zeros, so offsets don't change. `dst` needs room for all of `src` and may be
// the same memory. Bytes before the first start code are kept.
void VMVAH264_FilterNALUnits(std::span<const uint8_t> src, uint32_t allowedTypes, uint8_t* dst) {
    const auto put = [&](size_t from, size_t to, bool isBlank) {
        if (isBlank) {
            memset(dst + from, 0, to - from);
        } else if (dst != src.data() && to > from) {
            memcpy(dst + from, &src[from], to - from);
        }
    };
    size_t done = 0;
    bool isBlank = false;
    for (size_t at = 0; (at = VMVAH264_FindZeros(src, at)) + H264_START_CODE_SIZE < src.size();) {
        // Three zeros may hide a start code one byte later, as in 00 00 00 01.
        if (src[at + 2] != 1) {
            at++;
            continue;
        }
        // The header is read before a blank unit that ends here is written.
        const bool isAllowed = (allowedTypes >> (src[at + 3] & kTypeMask) & 1) != 0;
        put(done, at, isBlank);
        done = at;
        isBlank = !isAllowed;
        at += H264_START_CODE_SIZE + 1;
    }
    put(done, src.size(), isBlank);
}

// ---- Reading ----------------------------------------------------------------------------------

void VMVABitReader::Start(std::span<const uint8_t> unit) {
    source_ = unit;
    zeros_ = 0;
    data_.clear();
    position_ = 0;
    hasFailed_ = false;
}

// Unescapes the unit at once, which HasMoreData needs: it looks for the stop bit only in `data_`.
void VMVABitReader::StartWhole(std::span<const uint8_t> unit) {
    Start(unit);
    while (!source_.empty()) {
        Fill();
    }
}

void VMVABitReader::Fill() {
    const size_t count = std::min(source_.size(), kFillSize);
    size_t size = data_.size();
    data_.resize(size + count);
    for (const uint8_t byte : source_.first(count)) {
        // Drops the escape byte: 00 00 03 01 becomes 00 00 01. `zeros_` outlives the call, so a
        // sequence split between two fills is still recognised.
        if (zeros_ >= 2 && byte == 3) {
            zeros_ = 0;
            continue;
        }
        zeros_ = byte == 0 ? zeros_ + 1 : 0;
        data_[size++] = byte;
    }
    data_.resize(size);
    source_ = source_.subspan(count);
}

// The next bits, left-aligned, with zeros past the end. The shift leaves at least 57 bits of the
// word, enough for any caller here. There must be a bit left.
uint64_t VMVABitReader::Peek() const {
    const size_t at = position_ / 8;
    uint64_t word = 0;
    memcpy(&word, &data_[at], std::min(sizeof word, data_.size() - at));
    return __builtin_bswap64(word) << position_ % 8;
}

uint32_t VMVABitReader::U(uint32_t count) {
    count = static_cast<uint32_t>(std::min<size_t>(count, GetBitsLeft()));
    // Also avoids a shift by 64 below.
    if (count == 0) {
        return 0;
    }
    const uint64_t bits = Peek() >> (64 - count);
    position_ += count;
    return static_cast<uint32_t>(bits);
}

// Exp-Golomb code: 00101 has two zeros, so the offset is 3 and the last two bits add 1, giving 4.
uint32_t VMVABitReader::Ue(uint32_t max) {
    constexpr uint32_t kMaxZeros = 32;
    const size_t left = GetBitsLeft();
    const auto zeros = left == 0 ? 64 : static_cast<uint32_t>(std::countl_zero(Peek()));
    // Zeros reaching `left` are padding from Peek, not data. The position still advances.
    if (zeros > kMaxZeros || zeros >= left) {
        position_ += std::min<size_t>(kMaxZeros + 1, left);
        hasFailed_ = true;
        return 0;
    }
    position_ += zeros + 1;
    const uint32_t offset = zeros == kMaxZeros ? UINT32_MAX : (1U << zeros) - 1;
    const uint32_t value = offset + U(zeros);
    if (value > max) {
        hasFailed_ = true;
        return 0;
    }
    return value;
}

int32_t VMVABitReader::Se(int32_t min, int32_t max) {
    const uint32_t code = Ue();
    // Codes 1, 2, 3, 4 give 1, -1, 2, -2. The largest code gives 2^31, which needs 64 bits until
    // the range check.
    const auto size = static_cast<int64_t>((static_cast<uint64_t>(code) + 1) / 2);
    const int64_t value = code % 2 != 0 ? size : -size;
    if (value < min || value > max) {
        hasFailed_ = true;
        return 0;
    }
    return static_cast<int32_t>(value);
}

bool VMVABitReader::HasMoreData() {
    // The stop bit is the last that is set. A unit may end in zeros, which belong to the next start
    // code.
    size_t size = data_.size();
    while (size > 0 && data_[size - 1] == 0) {
        size--;
    }
    if (size == 0) {
        return false;
    }
    const size_t stop = size * 8 - 1 - static_cast<size_t>(std::countr_zero(data_[size - 1]));
    return position_ < stop;
}

// ---- Writing ----------------------------------------------------------------------------------

void VMVABitWriter::U(uint32_t count, uint32_t value) {
    while (count > 0) {
        if (freeBits_ == 0) {
            bytes_.push_back(0);
            freeBits_ = 8;
        }
        const uint32_t part = std::min(count, freeBits_);
        // Bits of `value` above `count` are masked off, which Ue relies on.
        const uint32_t bits = value >> (count - part) & ((1U << part) - 1);
        bytes_.back() = static_cast<uint8_t>(bytes_.back() | bits << (freeBits_ - part));
        count -= part;
        freeBits_ -= part;
    }
}

// 4 becomes code 101, written as 00, 1, 01. The leading 1 goes separately because the code can
// have 33 bits.
void VMVABitWriter::Ue(uint32_t value) {
    const uint64_t code = static_cast<uint64_t>(value) + 1;
    const auto length = static_cast<uint32_t>(std::bit_width(code));
    U(length - 1, 0);
    U(1, 1);
    U(length - 1, static_cast<uint32_t>(code));
}

void VMVABitWriter::Se(int32_t value) {
    const auto size = static_cast<uint32_t>(value > 0 ? value : -static_cast<int64_t>(value));
    Ue(value > 0 ? size * 2 - 1 : size * 2);
}

void VMVABitWriter::StartCode() {
    bytes_.insert(bytes_.end(), {0, 0, 1});
    freeBits_ = 0;
}

void VMVABitWriter::TrailingBits() {
    U(1, 1);
    // The rest of the byte is already zero; the next write opens a new one.
    freeBits_ = 0;
}
