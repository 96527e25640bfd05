// DES on single blocks. The tables are those of FIPS 46-3; bit numbers in them count from 1 for the
// highest bit.
#include "lib/crypto/des.h"

#include <algorithm>
#include <bit>

namespace {

constexpr int kNumRounds = 16;
// Each byte of a schedule word holds one 6-bit piece, so its two upper bits are zero.
constexpr uint32_t kScheduleBits = 0x3F3F3F3F;

// Bits of the key: the halves C and D of 28 bits each.
constexpr uint8_t kPermutedChoice1[56] = {
    57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
    35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
    46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4,
};
// Bits of C and D: a subkey.
constexpr uint8_t kPermutedChoice2[48] = {
    14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,  26, 8,  16, 7,  27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32,
};
// The steps add up to 28, so C and D make one full turn in the 16 rounds.
constexpr uint8_t kRotations[kNumRounds] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

constexpr uint8_t kInitialPermutation[64] = {
    58, 50, 42, 34, 26, 18, 10, 2,  60, 52, 44, 36, 28, 20, 12, 4,  62, 54, 46, 38, 30, 22,
    14, 6,  64, 56, 48, 40, 32, 24, 16, 8,  57, 49, 41, 33, 25, 17, 9,  1,  59, 51, 43, 35,
    27, 19, 11, 3,  61, 53, 45, 37, 29, 21, 13, 5,  63, 55, 47, 39, 31, 23, 15, 7,
};
constexpr uint8_t kRoundPermutation[32] = {
    16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
    2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25,
};
// Four rows of 16 each: the outer bits of the input choose the row.
constexpr uint8_t kSubstitution[8][64] = {
    {14, 4,  13, 1, 2,  15, 11, 8, 3, 10, 6, 12, 5,  9,  0,  7,  0,  15, 7,  4,  14, 2,
     13, 1,  10, 6, 12, 11, 9,  5, 3, 8,  4, 1,  14, 8,  13, 6,  2,  11, 15, 12, 9,  7,
     3,  10, 5,  0, 15, 12, 8,  2, 4, 9,  1, 7,  5,  11, 3,  14, 10, 0,  6,  13},
    {15, 1,  8,  14, 6,  11, 3,  4, 9,  7,  2, 13, 12, 0,  5,  10, 3,  13, 4,  7, 15, 2,
     8,  14, 12, 0,  1,  10, 6,  9, 11, 5,  0, 14, 7,  11, 10, 4,  13, 1,  5,  8, 12, 6,
     9,  3,  2,  15, 13, 8,  10, 1, 3,  15, 4, 2,  11, 6,  7,  12, 0,  5,  14, 9},
    {10, 0,  9,  14, 6, 3,  15, 5,  1,  13, 12, 7, 11, 4,  2,  8,  13, 7, 0,  9, 3, 4,
     6,  10, 2,  8,  5, 14, 12, 11, 15, 1,  13, 6, 4,  9,  8,  15, 3,  0, 11, 1, 2, 12,
     5,  10, 14, 7,  1, 10, 13, 0,  6,  9,  8,  7, 4,  15, 14, 3,  11, 5, 2,  12},
    {7, 13, 14, 3, 0, 6,  9, 10, 1,  2, 8,  5, 11, 12, 4,  15, 13, 8,  11, 5, 6, 15,
     0, 3,  4,  7, 2, 12, 1, 10, 14, 9, 10, 6, 9,  0,  12, 11, 7,  13, 15, 1, 3, 14,
     5, 2,  8,  4, 3, 15, 0, 6,  10, 1, 13, 8, 9,  4,  5,  11, 12, 7,  2,  14},
    {2,  12, 4, 1,  7,  10, 11, 6, 8, 5,  3, 15, 13, 0,  14, 9,  14, 11, 2,  12, 4,  7,
     13, 1,  5, 0,  15, 10, 3,  9, 8, 6,  4, 2,  1,  11, 10, 13, 7,  8,  15, 9,  12, 5,
     6,  3,  0, 14, 11, 8,  12, 7, 1, 14, 2, 13, 6,  15, 0,  9,  10, 4,  5,  3},
    {12, 1,  10, 15, 9,  2,  6, 8,  0, 13, 3,  4,  14, 7,  5, 11, 10, 15, 4, 2, 7, 12,
     9,  5,  6,  1,  13, 14, 0, 11, 3, 8,  9,  14, 15, 5,  2, 8,  12, 3,  7, 0, 4, 10,
     1,  13, 11, 6,  4,  3,  2, 12, 9, 5,  15, 10, 11, 14, 1, 7,  6,  0,  8, 13},
    {4, 11, 2,  14, 15, 0,  8,  13, 3, 12, 9,  7, 5,  10, 6,  1,  13, 0,  11, 7,  4, 9,
     1, 10, 14, 3,  5,  12, 2,  15, 8, 6,  1,  4, 11, 13, 12, 3,  7,  14, 10, 15, 6, 8,
     0, 5,  9,  2,  6,  11, 13, 8,  1, 4,  10, 7, 9,  5,  0,  15, 14, 2,  3,  12},
    {13, 2, 8,  4, 6, 15, 11, 1,  10, 9,  3, 14, 5,  0,  12, 7,  1,  15, 13, 8, 10, 3,
     7,  4, 12, 5, 6, 11, 0,  14, 9,  2,  7, 11, 4,  1,  9,  12, 14, 2,  0,  6, 10, 13,
     15, 3, 5,  8, 2, 1,  14, 7,  4,  10, 8, 13, 15, 12, 9,  0,  3,  5,  6,  11},
};

// The bits that the table names, from the highest of the result's `count` bits down.
template <size_t count>
uint64_t Permute(uint64_t value, int width, const uint8_t (&table)[count]) {
    uint64_t result = 0;
    for (uint8_t bit : table) {
        // Bit n of a table lies at shift width - n: with 64 bits, the leading 58 of the initial
        // permutation picks shift 6 and makes it the highest bit.
        result = result << 1 | (value >> (width - bit) & 1);
    }
    return result;
}

uint64_t InverseInitialPermutation(uint64_t value) {
    uint64_t result = 0;
    for (size_t i = 0; i < 64; i++) {
        // Runs the same table backwards, which saves a second one: the highest input bit goes to
        // bit 58, that is shift 64 - 58 = 6, where the initial permutation took it from.
        result |= (value >> (63 - i) & 1) << (64 - kInitialPermutation[i]);
    }
    return result;
}

// The rotation takes the place of the expansion table. For box 0 it is 5, which brings bits 32, 1,
// 2, 3, 4 and 5 to the low end; for box 7 it is 33, which std::rotl takes as 1.
uint32_t RoundFunction(uint32_t half, const uint32_t* subkey) {
    uint32_t result = 0;
    for (int box = 0; box < 8; box++) {
        // Each box sees its own 4 bits of the half and one of each neighbour.
        const uint32_t bits = std::rotl(half, 4 * box + 5) & 0x3F;
        // The boxes take turns between the two words: S-box 6 (box 5) reads the second word at
        // shift 8.
        const uint32_t key = subkey[box % 2] >> (24 - 8 * (box / 2)) & 0x3F;
        const uint32_t in = bits ^ key;
        // For an input of 101101 the outer bits give row 3 and the inner 0110 column 6, so entry
        // 54 of the box.
        const uint32_t row = (in >> 4 & 2) | (in & 1);
        result = result << 4 | kSubstitution[box][row * 16 + (in >> 1 & 0xF)];
    }
    return static_cast<uint32_t>(Permute(result, 32, kRoundPermutation));
}

}  // namespace

DesKeySchedule Des_SetKey(std::string_view password, DesMode mode) {
    uint64_t key = 0;
    for (size_t i = 0; i < 64; i++) {
        const uint64_t byte = i / 8 < password.size() ? static_cast<uint8_t>(password[i / 8]) : 0;
        // The lowest bit of the byte goes first: 's' is 0x73 and enters as 0xCE. The highest bit
        // of a password byte lands on a position that kPermutedChoice1 leaves out, so 0x61 and
        // 0xE1 give the same schedule.
        key = key << 1 | (byte >> i % 8 & 1);
    }
    uint64_t halves = Permute(key, 64, kPermutedChoice1);
    uint32_t c = static_cast<uint32_t>(halves >> 28);
    uint32_t d = static_cast<uint32_t>(halves & 0xFFFFFFF);

    DesKeySchedule schedule;
    for (int round = 0; round < kNumRounds; round++) {
        const int by = kRotations[round];
        // 28 bits in a 32-bit word: the mask removes what the shift pushes above them.
        c = (c << by | c >> (28 - by)) & 0xFFFFFFF;
        d = (d << by | d >> (28 - by)) & 0xFFFFFFF;
        const uint64_t subkey = Permute(uint64_t{c} << 28 | d, 56, kPermutedChoice2);
        // Decryption runs the same rounds with the subkeys in reverse, so only their places
        // differ: round 0 goes to words 30 and 31. Des_CryptBlock therefore needs no mode.
        uint32_t* words =
            schedule.words + 2 * (mode == DesMode::Encrypt ? round : kNumRounds - 1 - round);
        for (int box = 0; box < 8; box++) {
            // Four pieces go into each word, 8 bits apart, so that the first ends up at bits 29 to
            // 24.
            words[box % 2] = words[box % 2] << 8 | (subkey >> (42 - 6 * box) & 0x3F);
        }
    }
    return schedule;
}

DesBlock Des_CryptBlock(const DesKeySchedule& schedule, std::span<const uint8_t, 8> input) {
    uint64_t block = 0;
    for (uint8_t byte : input) {
        block = block << 8 | byte;
    }
    block = Permute(block, 64, kInitialPermutation);
    uint32_t left = static_cast<uint32_t>(block >> 32);
    uint32_t right = static_cast<uint32_t>(block);
    for (int round = 0; round < kNumRounds; round++) {
        left ^= RoundFunction(right, schedule.words + 2 * round);
        std::swap(left, right);
    }
    // The loop swaps after the last round too, which DES does not; joining the right half first
    // undoes that.
    block = InverseInitialPermutation(uint64_t{right} << 32 | left);
    DesBlock output;
    for (size_t i = 0; i < output.size(); i++) {
        output[i] = static_cast<uint8_t>(block >> (56 - 8 * i));
    }
    return output;
}

SecretBytes Des_CopyKeySchedule(const DesKeySchedule& schedule) {
    SecretBytes stored;
    stored.reserve(sizeof schedule.words);
    // Written byte by byte, so the stored form is the same on a big-endian host.
    for (uint32_t word : schedule.words) {
        for (int shift = 0; shift < 32; shift += 8) {
            stored.push_back(static_cast<uint8_t>(word >> shift));
        }
    }
    return stored;
}

std::optional<DesKeySchedule> Des_UseKeySchedule(std::span<const uint8_t> stored) {
    DesKeySchedule schedule;
    // A wrong length is refused first; with a longer input the loop below would index past the
    // words.
    if (stored.size() != sizeof schedule.words) {
        return std::nullopt;
    }
    for (size_t i = 0; i < stored.size(); i++) {
        // The bytes are or-ed in, which relies on the struct's words starting at zero.
        schedule.words[i / 4] |= uint32_t{stored[i]} << 8 * (i % 4);
    }
    // A byte of 0x40 or more can't come from Des_SetKey.
    const bool valid = std::ranges::all_of(
        schedule.words, [](uint32_t word) { return (word & ~kScheduleBits) == 0; });
    return valid ? std::optional(schedule) : std::nullopt;
}
