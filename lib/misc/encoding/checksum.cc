/*
 * Computes CRCs, XOR sums, a text hash and the Internet checksum over memory at any alignment.
 * CRC-32C chooses between the processor's instruction and tables on each call, by a flag that can
 * be cleared. The Internet sum chooses its register width by constants set at startup. The fast
 * loops take whole blocks, the largest first, and leave the rest to narrower ones, so every path
 * must give the same result. Words are loaded in the little-endian order of x86.
 */
#include "lib/misc/encoding/checksum.h"

#include <nmmintrin.h>
#include <zlib.h>

#include <array>
#include <bit>
#include <cstring>

uint32_t Crc32_Update(uint32_t crc, const void* data, size_t length) {
    // zlib answers a null pointer with its initial value and forgets `crc`, so empty data must not
    // reach it.
    return length == 0 ? crc
                       : static_cast<uint32_t>(
                             crc32_z(crc, static_cast<const unsigned char*>(data), length));
}

// --- CRC-32C ---
//
// Inside, the checksum is kept as its complement, the state of the shift register.

bool crc32InstructionSupported = [] {
    __builtin_cpu_init();
    return __builtin_cpu_supports("sse4.2") != 0;
}();

namespace {

template <typename Word = uint64_t>
Word LoadWord(const uint8_t* bytes) {
    // Copying avoids an unaligned access through a cast pointer.
    Word word;
    memcpy(&word, bytes, sizeof word);
    return word;
}

// Entry i of table k: the state that byte i leaves behind after k zero bytes.
constexpr std::array<std::array<uint32_t, 256>, 8> byteTables = [] {
    std::array<std::array<uint32_t, 256>, 8> tables{};
    for (uint32_t i = 0; i < 256; i++) {
        uint32_t state = i;
        for (int bit = 0; bit < 8; bit++) {
            // One step of the register, lowest bit first. The constant is Castagnoli's polynomial
            // with its bits reversed to match.
            state = state >> 1 ^ ((state & 1) != 0 ? 0x82F63B78 : 0);
        }
        tables[0][i] = state;
    }
    for (size_t k = 1; k < 8; k++) {
        for (size_t i = 0; i < 256; i++) {
            const uint32_t previous = tables[k - 1][i];
            // One more zero byte on top of table k - 1: the low byte leaves through table 0 and
            // the others move down.
            tables[k][i] = previous >> 8 ^ tables[0][previous & 0xFF];
        }
    }
    return tables;
}();

uint32_t UpdateByTables(uint32_t state, const uint8_t* bytes, size_t length) {
    for (; length >= 8; length -= 8, bytes += 8) {
        // The state is XORed into the first four bytes. Byte i of the word is followed by 7 - i
        // others, which is why it is looked up in table 7 - i.
        const uint64_t word = LoadWord(bytes) ^ state;
        state = 0;
        for (size_t i = 0; i < 8; i++) {
            state ^= byteTables[7 - i][word >> (8 * i) & 0xFF];
        }
    }
    for (; length > 0; length--, bytes++) {
        state = state >> 8 ^ byteTables[0][(state ^ *bytes) & 0xFF];
    }
    return state;
}

// What `words` zero words make of a state, by its bytes.
template <size_t words>
class ZeroWords {
  public:
    // A CRC step is linear under XOR: what zeros make of a state is the XOR of what they make of
    // each of its four bytes alone. So 4 * 256 entries cover all states. The constructor runs the
    // instruction and needs a processor that has it.
    __attribute__((target("sse4.2"))) ZeroWords() {
        for (size_t position = 0; position < 4; position++) {
            for (uint32_t i = 0; i < 256; i++) {
                uint64_t state = i << (8 * position);
                for (size_t word = 0; word < words; word++) {
                    state = _mm_crc32_u64(state, 0);
                }
                table_[position][i] = static_cast<uint32_t>(state);
            }
        }
    }
    uint64_t Advance(uint64_t state) const {
        return table_[0][state & 0xFF] ^ table_[1][state >> 8 & 0xFF] ^
               table_[2][state >> 16 & 0xFF] ^ table_[3][state >> 24 & 0xFF];
    }

  private:
    uint32_t table_[4][256];
};

// The instruction takes three cycles and can start in each: three stretches of `words` words are
// summed side by side and joined afterwards, as often as they fit.
template <size_t words>
__attribute__((target("sse4.2"))) void UpdateThreefold(uint64_t* state, const uint8_t** bytes,
                                                       size_t* length) {
    constexpr size_t stretch = words * 8;
    if (*length < 3 * stretch) {
        return;
    }
    // Built at the first input that is long enough, so short ones don't pay for it.
    static const ZeroWords<words> zeroWords;
    for (; *length >= 3 * stretch; *length -= 3 * stretch, *bytes += 3 * stretch) {
        // Only the first stretch continues the old state; the others start from 0, which linearity
        // allows. To join them, the first sum is advanced over the second stretch and XORed with
        // its sum, then the result likewise over the third.
        uint64_t first = *state;
        uint64_t second = 0;
        uint64_t third = 0;
        for (const uint8_t* word = *bytes; word < *bytes + stretch; word += 8) {
            first = _mm_crc32_u64(first, LoadWord(word));
            second = _mm_crc32_u64(second, LoadWord(word + stretch));
            third = _mm_crc32_u64(third, LoadWord(word + 2 * stretch));
        }
        *state = zeroWords.Advance(zeroWords.Advance(first) ^ second) ^ third;
    }
}

__attribute__((target("sse4.2"))) uint32_t UpdateByInstruction(uint64_t state, const uint8_t* bytes,
                                                               size_t length) {
    // The blocks are 3 * 170 * 8 = 4080 and 3 * 21 * 8 = 504 bytes, and the large ones must come
    // first to be of use. Of 5000 bytes, 4080 go in one round and 504 in another; the remaining
    // 416 are 52 single words.
    UpdateThreefold<170>(&state, &bytes, &length);
    UpdateThreefold<21>(&state, &bytes, &length);
    for (; length >= 8; length -= 8, bytes += 8) {
        state = _mm_crc32_u64(state, LoadWord(bytes));
    }
    uint32_t result = static_cast<uint32_t>(state);
    for (; length > 0; length--, bytes++) {
        result = _mm_crc32_u8(result, *bytes);
    }
    return result;
}

}  // namespace

uint32_t Crc32c_Update(uint32_t crc, const void* data, size_t length) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    // The complement is taken in 32 bits before it widens, so the upper half of the state is 0.
    // Complementing on the way in and out lets a returned checksum be passed back in to continue.
    return ~(crc32InstructionSupported ? UpdateByInstruction(~crc, bytes, length)
                                       : UpdateByTables(~crc, bytes, length));
}

// --- Sums ---

uint32_t Util_XorChecksum(const void* data, size_t length) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint64_t sum = 0;
    for (; length >= 8; length -= 8, bytes += 8) {
        sum ^= LoadWord(bytes);
    }
    uint64_t last = 0;
    // Fewer than 8 bytes are left, and the zeros around them are the padding.
    memcpy(&last, bytes, length);
    sum ^= last;
    // Each 64-bit word held two 32-bit ones, which are joined here.
    return static_cast<uint32_t>(sum ^ sum >> 32);
}

uint32_t Util_XorChecksumPieces(std::span<const std::string_view> pieces) {
    uint32_t sum = 0;
    size_t offset = 0;
    for (const std::string_view piece : pieces) {
        // A piece is summed as if it began on a word boundary. Rotating by its offset puts its
        // bytes where they belong: at offset 5 the first byte moves to the second place, 8 bits
        // up.
        sum ^= std::rotl(Util_XorChecksum(piece.data(), piece.size()),
                         static_cast<int>(8 * (offset % 4)));
        offset += piece.size();
    }
    return sum;
}

uint32_t Util_Djb2Hash(std::string_view text) {
    uint32_t hash = 5381;
    for (const char c : text) {
        // The cast fixes the sign, which plain char leaves to the platform: "\xFF" gives 5381 * 33
        // - 1 = 177572.
        hash = hash * 33 + static_cast<uint32_t>(static_cast<signed char>(c));
    }
    return hash;
}

namespace {

// 2^16 is 1 in the Internet's sum, so words of any width fold into one another. They are added as
// halves, so that nothing overflows.
uint64_t Halves(uint64_t word) { return (word & UINT32_MAX) + (word >> 32); }

using Lanes256 = uint64_t __attribute__((vector_size(32)));
using Lanes512 = uint64_t __attribute__((vector_size(64)));
// Until these are initialized they are false, and sums come out the same by the narrow loop.
const bool has256 = (__builtin_cpu_init(), __builtin_cpu_supports("avx2"));
const bool has512 = (__builtin_cpu_init(), __builtin_cpu_supports("avx512f"));

// `length` is a multiple of the size of Lanes. The source is read once: it may be changing.
template <typename Lanes, bool copies>
[[gnu::always_inline]] inline uint64_t SumLanes(uint8_t* destination, const uint8_t* source,
                                                size_t length) {
    Lanes whole = {};  // wraps around, but what it loses is among the upper halves
    Lanes upper = {};
#pragma GCC unroll 4
    for (size_t at = 0; at < length; at += sizeof(Lanes)) {
        Lanes words;
        memcpy(&words, source + at, sizeof words);
        // Makes the compiler take the value from the register from here on. Otherwise it could
        // load the source again, and the copy and the sum could differ.
        asm("" : "+v"(words));
        if constexpr (copies) {
            memcpy(destination + at, &words, sizeof words);
        }
        whole += words;
        upper += words >> 32;
    }
    // Taking the upper halves out of `whole` leaves the sum of the lower ones, right even after
    // wrapping; adding `upper` gives the sum of all halves. For the single word 0x0000000200000001
    // that is 1 + 2 = 3.
    const Lanes sums = whole - (upper << 32) + upper;
    uint64_t sum = 0;
    for (size_t i = 0; i < sizeof sums / sizeof sum; i++) {
        sum += Halves(sums[i]);
    }
    return sum;
}
template <bool copies>
__attribute__((target("avx2"))) uint64_t Sum256(uint8_t* destination, const uint8_t* source,
                                                size_t length) {
    return SumLanes<Lanes256, copies>(destination, source, length);
}
template <bool copies>
__attribute__((target("avx512f"))) uint64_t Sum512(uint8_t* destination, const uint8_t* source,
                                                   size_t length) {
    return SumLanes<Lanes512, copies>(destination, source, length);
}

// Sums and copies as much as wide registers can, and returns how much that was.
template <bool copies>
size_t SumWide(uint8_t* destination, const uint8_t* source, size_t length, uint64_t* sum) {
    size_t done = 0;
    // Of 1500 bytes this takes 1472. The 28 left are too few for the 32-byte registers, which
    // otherwise take at most one block after it, or everything when the wider ones are missing.
    if (has512 && length >= sizeof(Lanes512)) {
        done = length - length % sizeof(Lanes512);
        *sum += Sum512<copies>(destination, source, done);
    }
    if (has256 && length - done >= sizeof(Lanes256)) {
        // `destination` is null when nothing is copied, so no offset is added to it then.
        const size_t rest = (length - done) / sizeof(Lanes256) * sizeof(Lanes256);
        *sum += Sum256<copies>(destination + (copies ? done : 0), source + done, rest);
        done += rest;
    }
    return done;
}

// The bytes must begin at an even offset of the whole data, or they would land in the wrong half
// of a 16-bit word. The tail goes 4, 2, 1 for that reason, with the odd byte last.
uint16_t FinishSum(uint64_t sum, const uint8_t* bytes, size_t length) {
    for (; length >= 8; length -= 8, bytes += 8) {
        sum += Halves(LoadWord(bytes));
    }
    if ((length & 4) != 0) {
        sum += LoadWord<uint32_t>(bytes);
        bytes += 4;
    }
    if ((length & 2) != 0) {
        sum += LoadWord<uint16_t>(bytes);
        bytes += 2;
    }
    if ((length & 1) != 0) {
        sum += *bytes;
    }
    // The first two folds bring the sum within 32 bits, the next to at most 0x1FFFE, and the last
    // to 16: 0x1FFFE becomes 1 + 0xFFFE = 0xFFFF.
    sum = Halves(Halves(sum));
    sum = (sum >> 16) + (sum & 0xFFFF);
    sum = (sum >> 16) + (sum & 0xFFFF);
    return static_cast<uint16_t>(sum);
}

}  // namespace

uint16_t InetCsum_Partial(const void* data, size_t length) {
    const auto* const bytes = static_cast<const uint8_t*>(data);
    uint64_t sum = 0;
    const size_t wide = SumWide<false>(nullptr, bytes, length, &sum);
    return FinishSum(sum, bytes + wide, length - wide);
}

uint16_t InetCsum_CopyPartial(void* destination, const void* source, size_t length) {
    auto* const to = static_cast<uint8_t*>(destination);
    const auto* const from = static_cast<const uint8_t*>(source);
    uint64_t sum = 0;
    const size_t wide = SumWide<true>(to, from, length, &sum);
    // The tail is copied first and summed from the destination, so the sum is that of the bytes
    // that arrived even if the source changes meanwhile.
    memcpy(to + wide, from + wide, length - wide);
    return FinishSum(sum, to + wide, length - wide);
}
