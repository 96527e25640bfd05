// The FastLZ coder; the stream's format is in the header.
#include "lib/checkpointdumper/fastLZ.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// Compresses by replacing repeated stretches with references to earlier bytes, and expands such
// streams again. The compressor hashes the three bytes at each position it tries, looks up the
// last position entered under that hash, and emits the pending literals followed by a match when
// the bytes agree. Level 2 reaches further back and allows longer matches than level 1; the level
// is kept in the top bits of the first byte, which the decoder reads to choose its rules. The
// compressor relies on the caller for room in the output, whereas the decoder checks each length
// and distance against its buffers.
constexpr size_t kHashEntries = 8192;
constexpr size_t kHashTableBytes = 65536;
constexpr size_t kLevel2From = 65536;  // bytes of input

constexpr int kLengthShift = 5;  // of an instruction's first byte; also of the level
constexpr uint8_t kLowBits = 0x1F;
constexpr size_t kMaxLiterals = 32;
constexpr size_t kMinMatch = 3;
constexpr size_t kLongMatch = 9;  // from here on a length byte follows
constexpr size_t kLongCode = 7;
// Level 1 has a single length byte, so a match ends at 9 + 255 = 264 bytes.
constexpr size_t kMaxLevel1Match = kLongMatch + UINT8_MAX;
constexpr size_t kFarDistance = 8191;  // as it is stored: one less than the bytes back
constexpr size_t kMinFarMatch = 5;     // shorter ones take more room than their bytes

constexpr size_t kHeadLiterals = 2;   // the stream must begin with a literal run
constexpr size_t kTailLiterals = 12;  // no match begins there, so whole words can be compared

template <typename Word>
Word Load(const uint8_t* at) {
    Word word;
    memcpy(&word, at, sizeof word);
    return word;
}

// Covers three bytes, the shortest match, so equal triples meet in the same entry. Different ones
// may too, which is why Compress compares the bytes themselves.
size_t Hash(const uint8_t* at) {
    const uint32_t first = Load<uint16_t>(at);
    return (first ^ Load<uint16_t>(at + 1) ^ first >> 3) % kHashEntries;
}

size_t CommonLength(const uint8_t* earlier, const uint8_t* at, const uint8_t* end) {
    const uint8_t* const start = at;
    for (; end - at >= 8; at += 8, earlier += 8) {
        // The lowest set bit lies in the first byte that differs: with 16 zero bits below it, two
        // bytes were equal. This relies on little-endian order.
        if (const uint64_t difference = Load<uint64_t>(earlier) ^ Load<uint64_t>(at)) {
            return static_cast<size_t>(at - start + std::countr_zero(difference) / 8);
        }
    }
    for (; at < end && *at == *earlier; at++, earlier++) {
    }
    return static_cast<size_t>(at - start);
}

// Writes nothing for an empty range, as when one match directly follows another. Because the count
// is stored less one, 32 fits in five bits and the top three stay zero, the mark of a literal run.
uint8_t* EmitLiterals(const uint8_t* from, const uint8_t* to, uint8_t* out) {
    while (from < to) {
        const size_t count = std::min(static_cast<size_t>(to - from), kMaxLiterals);
        *out++ = static_cast<uint8_t>(count - 1);
        memcpy(out, from, count);
        out += count;
        from += count;
    }
    return out;
}

// The distance is one less than the bytes back. A length of 4 at distance 1 becomes 0x40 0x01;
// from length 9 on the code stays 7 and length bytes follow.
template <int level>
uint8_t* EmitMatch(size_t length, size_t distance, uint8_t* out) {
    const size_t near = std::min(distance, kFarDistance);
    const size_t code = std::min(length - 2, kLongCode);
    *out++ = static_cast<uint8_t>(code << kLengthShift | near >> 8);
    if (code == kLongCode) {
        size_t rest = length - kLongMatch;
        // At level 2 a byte of 255 announces another, so a rest of exactly 255 is written as 255
        // and 0. At level 1 the rest is at most 255 and fits in one byte.
        for (; level == 2 && rest >= UINT8_MAX; rest -= UINT8_MAX) {
            *out++ = UINT8_MAX;
        }
        *out++ = static_cast<uint8_t>(rest);
    }
    *out++ = static_cast<uint8_t>(near);
    // A stored 8191 means that two more bytes follow. Level 1 has no such form, so its
    // kMaxDistance stops at 8190.
    if (near == kFarDistance) {
        *out++ = static_cast<uint8_t>((distance - kFarDistance) >> 8);
        *out++ = static_cast<uint8_t>(distance - kFarDistance);
    }
    return out;
}

// `Position` holds every offset in the input.
template <int level, typename Position>
size_t Compress(Position* table, std::span<const uint8_t> input, uint8_t* output) {
    constexpr size_t kMaxDistance = level == 1 ? kFarDistance - 1 : kFarDistance + UINT16_MAX - 1;
    const uint8_t* const start = input.data();
    const uint8_t* const end = start + input.size();
    const uint8_t* literals = start;
    uint8_t* out = output;
    if (input.size() > kHeadLiterals + kTailLiterals) {
        // Zero also stands for an unused entry. That does no harm, as the bytes at offset 0 are
        // compared like any other candidate's.
        std::fill_n(table, kHashEntries, Position{0});
        const uint8_t* const searchEnd = end - kTailLiterals;
        for (const uint8_t* at = start + kHeadLiterals; at < searchEnd;) {
            Position& entry = table[Hash(at)];
            const uint8_t* const earlier = start + entry;
            entry = static_cast<Position>(at - start);
            const auto distance = static_cast<size_t>(at - earlier - 1);
            // The shift drops the fourth byte in little-endian order, so just three bytes have to
            // agree.
            if (((Load<uint32_t>(earlier) ^ Load<uint32_t>(at)) << 8) != 0 ||
                distance > kMaxDistance) {
                at++;
                continue;
            }
            // Stopping before the last byte leaves at least one literal for the end of the stream.
            const uint8_t* const limit =
                level == 1 ? at + std::min(static_cast<size_t>(end - 1 - at), kMaxLevel1Match)
                           : end - 1;
            const size_t length =
                kMinMatch + CommonLength(earlier + kMinMatch, at + kMinMatch, limit);
            if (distance >= kFarDistance && length < kMinFarMatch) {
                at++;
                continue;
            }
            // The inner call runs first, so the pending literals precede the match.
            out = EmitMatch<level>(length, distance, EmitLiterals(literals, at, out));
            at += length;
            literals = at;
            if (at < searchEnd) {  // what follows often continues the match
                table[Hash(at - 2)] = static_cast<Position>(at - 2 - start);
                table[Hash(at - 1)] = static_cast<Position>(at - 1 - start);
            }
        }
    }
    out = EmitLiterals(literals, end, out);
    // Empty input yields no byte to mark. Otherwise the first byte belongs to a literal run, as
    // the search starts two bytes in, and its top bits are free for the level.
    if (out != output) {
        output[0] |= (level - 1) << kLengthShift;
    }
    return static_cast<size_t>(out - output);
}

int LevelFor(std::span<const uint8_t> input) { return input.size() < kLevel2From ? 1 : 2; }

}  // namespace

size_t FastLZ_HashTableSize() { return kHashTableBytes; }

// The table needs no clearing by the caller but must be aligned for uint32_t. Levels above 2 count
// as 2 here, while FastLZ_CompressLevel returns 0 for them.
size_t FastLZ_CompressLevelWithTable(void* table, int level, std::span<const uint8_t> input,
                                     uint8_t* output) {
    if (level < 1) {
        return 0;
    }
    if (level > 1) {
        return Compress<2>(static_cast<uint32_t*>(table), input, output);
    }
    // Clearing the table is much of the work for a page, and narrow entries halve it.
    return input.size() <= UINT16_MAX ? Compress<1>(static_cast<uint16_t*>(table), input, output)
                                      : Compress<1>(static_cast<uint32_t*>(table), input, output);
}

size_t FastLZ_CompressWithTable(void* table, std::span<const uint8_t> input, uint8_t* output) {
    return FastLZ_CompressLevelWithTable(table, LevelFor(input), input, output);
}

size_t FastLZ_CompressLevel(int level, std::span<const uint8_t> input, uint8_t* output) {
    alignas(uint32_t) std::byte table[kHashEntries * sizeof(uint32_t)];
    return level > 2 ? 0 : FastLZ_CompressLevelWithTable(table, level, input, output);
}

size_t FastLZ_Compress(std::span<const uint8_t> input, uint8_t* output) {
    return FastLZ_CompressLevel(LevelFor(input), input, output);
}

// Returns 0 for a stream it refuses; the output may already be partly written by then.
size_t FastLZ_Decompress(std::span<const uint8_t> input, std::span<uint8_t> output) {
    const int level = input.empty() ? 0 : (input[0] >> kLengthShift) + 1;
    if (level != 1 && level != 2) {
        return 0;
    }
    size_t in = 0;
    size_t out = 0;
    bool cut = false;
    // Past the end it gives 0 and sets `cut`. The zero also ends the loop over length bytes, and
    // the check before the copy then refuses the stream.
    const auto next = [&]() -> size_t {
        cut |= in == input.size();
        return cut ? 0 : input[in++];
    };
    while (in < input.size()) {
        // The first byte's top bits are the level, so it is always taken as a literal run.
        const size_t code = in == 0 ? 0 : input[in] >> kLengthShift;
        const size_t low = next() & kLowBits;
        if (code == 0) {
            const size_t count = low + 1;
            if (count > input.size() - in || count > output.size() - out) {
                return 0;
            }
            memcpy(&output[out], &input[in], count);
            in += count;
            out += count;
            continue;
        }
        size_t length = code + 2;
        for (bool more = code == kLongCode; more;) {
            const size_t extra = next();
            length += extra;
            more = level == 2 && extra == UINT8_MAX;
        }
        size_t distance = low << 8 | next();
        if (level == 2 && distance == kFarDistance) {
            distance += next() << 8;
            distance += next();
        }
        // With one byte out, only distance 0 is valid. Subtracting from the size, rather than
        // adding to `out`, avoids an overflow.
        if (cut || distance >= out || length > output.size() - out) {
            return 0;
        }
        // A match may overlap what it produces; each round doubles the stretch that can be copied.
        const size_t from = out - distance - 1;
        for (const size_t end = out + length; out < end;) {
            // After a single a, a match of 264 at distance 0 copies 1, 2, 4 and so on to 128
            // bytes, then the last 9. The count never exceeds the gap, so memcpy's ranges don't
            // overlap.
            const size_t count = std::min(out - from, end - out);
            memcpy(&output[out], &output[from], count);
            out += count;
        }
    }
    return out;
}
