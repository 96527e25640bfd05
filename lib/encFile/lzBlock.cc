// Instructions of both levels, by the control byte's top 3 bits:
//
//     0         a run of 1 to 32 literal bytes: the low 5 bits and 1
//     1 to 6    a copy of that many bytes and 2; the distance follows
//     7         a longer copy: the bits, 2, and the next bytes (level 1: one; level 2: up to
//               and with the first that isn't 255)
//
// The distance is the control byte's low 5 bits, then one byte, and 1. In level 2 both full mean a
// far copy: two more bytes, high one first, and 8192.
#include "lib/encFile/lzBlock.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace {

constexpr size_t kHashBits = 13;
constexpr size_t kHashSize = size_t{1} << kHashBits;
using Table = std::array<const uint8_t*, kHashSize>;  // where each hash was seen last

constexpr size_t kMaxRun = 32;
// The format stores a distance less 1. The largest near value, 31 << 8 | 255 = 8191, means 8192 in
// level 1 but marks a far copy in level 2.
constexpr size_t kNear = 8191;                // level 2; level 1 reaches one byte further
// Less 1 and less 8191 this leaves 65532, which fits the two extra bytes.
constexpr size_t kFar = 73724;                // level 2
constexpr size_t kMaxNearCopy = 264;          // level 1 writes longer ones in parts
constexpr size_t kMinSearch = 12;             // bytes that must be left where a copy begins
// Two literals at the start make p[-1] readable and the first instruction a run; two at the end
// keep HashOf(p - 1) inside the input after a copy.
constexpr size_t kTail = 2;                   // bytes that no copy takes
constexpr int32_t kLevel2Length = 64 * 1024;  // from this length on

// Reads three bytes. Different bytes can share a slot, so a hit must be compared; "abc" gives
// 0x6261 ^ 0x6362 ^ 0xc4c = 0xd4f.
size_t HashOf(const uint8_t* p) {
    const uint32_t low = p[0] | p[1] << 8;
    const uint32_t high = p[1] | p[2] << 8;
    return (low ^ high ^ low >> (16 - kHashBits)) & (kHashSize - 1);
}

// Writes literals and copies.
template <int level>
class Writer {
  public:
    explicit Writer(uint8_t* output) : start_(output), out_(output) {}

    void Literals(const uint8_t* from, size_t length) {
        while (length > 0) {
            const size_t run = std::min(length, kMaxRun);
            *out_++ = static_cast<uint8_t>(run - 1);
            memcpy(out_, from, run);
            out_ += run;
            from += run;
            length -= run;
        }
    }

    void Copy(size_t length, size_t distance) {
        distance--;
        if constexpr (level == 1) {
            // Parts are 262 long, not 264, so that the rest is at least 3, the shortest copy there
            // is: 265 gives 262 and 3, where 264 would leave 1.
            while (length > kMaxNearCopy) {
                Instruction(kMaxNearCopy - 2, distance);
                length -= kMaxNearCopy - 2;
            }
            Instruction(length, distance);
        } else if (distance < kNear) {
            Instruction(length, distance);
        } else {
            // A distance of 8197 arrives here as 8196 and is written as the marker 8191 and then
            // 5, in the bytes 0 and 5.
            distance -= kNear;
            Instruction(length, kNear);
            *out_++ = static_cast<uint8_t>(distance >> 8);
            *out_++ = static_cast<uint8_t>(distance);
        }
    }

    size_t Finish() {
        // The first instruction is a run, whose top 3 bits are 0, so the level can go there; the
        // decoder masks it off again.
        if (level == 2) {
            *start_ |= 1 << 5;
        }
        return static_cast<size_t>(out_ - start_);
    }

  private:
    void Instruction(size_t length, size_t distance) {
        const size_t high = distance >> 8;
        if (length < 9) {
            *out_++ = static_cast<uint8_t>((length - 2) << 5 | high);
        } else {
            *out_++ = static_cast<uint8_t>(7 << 5 | high);
            // Level 2 writes 264 as 255 and 0: the closing byte below 255 is needed even when
            // nothing is left. In level 1 Copy has kept the rest within one byte.
            for (length -= 9; level == 2 && length >= 255; length -= 255) {
                *out_++ = 255;
            }
            *out_++ = static_cast<uint8_t>(length);
        }
        *out_++ = static_cast<uint8_t>(distance);
    }

    uint8_t* const start_;
    uint8_t* out_;
};

template <int level>
size_t CompressWith(Table* table, const uint8_t* input, size_t length, uint8_t* output) {
    Writer<level> writer(output);
    // Runs read the same at both levels, so such a block needs no mark for level 2.
    if (length < 4) {
        writer.Literals(input, length);
        return length == 0 ? 0 : length + 1;
    }
    // Every slot must point into the input, as the loop may read bytes there before it knows
    // whether that hash was seen. This also replaces whatever a workspace held.
    table->fill(input);
    const uint8_t* const end = input + length;
    const uint8_t* literals = input;
    const uint8_t* p = input + kTail;
    while (static_cast<size_t>(end - p) >= kMinSearch) {
        const uint8_t* match;
        size_t common = 3;
        // Here p[-1] to p[2] are all equal, which proves the 3 bytes at distance 1 without the
        // table.
        if (level == 2 && p[0] == p[-1] && memcmp(p - 1, p + 1, 2) == 0) {
            match = p - 1;  // one byte repeated
        } else {
            const uint8_t*& seen = (*table)[HashOf(p)];
            // The slot takes p even when no copy follows. Its old pointer lies before p, so the
            // distance is at least 1.
            match = std::exchange(seen, p);
            const size_t distance = static_cast<size_t>(p - match);
            if (distance > (level == 1 ? kNear + 1 : kFar) || memcmp(match, p, common) != 0) {
                p++;
                continue;
            }
            // A far copy takes 4 bytes, and the run after it may need a new control byte, so fewer
            // than 5 bytes could make the block grow.
            if (level == 2 && distance >= kNear) {
                // Such a copy costs two more bytes.
                common = 5;
                if (memcmp(match, p, common) != 0) {
                    p++;
                    continue;
                }
            }
        }
        const uint8_t* const from = p;
        p += common;
        // q may pass the start of the copy and read bytes that the copy itself covers; the decoder
        // has written those by the time it needs them.
        for (const uint8_t* q = match + common; p < end - kTail && *q == *p; q++) {
            p++;
        }
        // Later copies often begin where this one ends.
        (*table)[HashOf(p - 2)] = p - 2;
        (*table)[HashOf(p - 1)] = p - 1;
        writer.Literals(literals, static_cast<size_t>(from - literals));
        writer.Copy(static_cast<size_t>(p - from), static_cast<size_t>(from - match));
        literals = p;
    }
    writer.Literals(literals, static_cast<size_t>(end - literals));
    return writer.Finish();
}

size_t CompressLevel(Table* table, int level, const uint8_t* input, int32_t length,
                     uint8_t* output) {
    return level == 1 ? CompressWith<1>(table, input, static_cast<size_t>(length), output)
                      : CompressWith<2>(table, input, static_cast<size_t>(length), output);
}

int LevelFor(int32_t length) { return length < kLevel2Length ? 1 : 2; }

// Needs at least one byte of input. Each length is checked against what is left of both buffers
// before it is used. 0 can stand for failure because the first instruction is read as a run, which
// yields a byte or more.
template <int level>
size_t DecompressWith(const uint8_t* in, const uint8_t* const inEnd, uint8_t* const output,
                      size_t capacity) {
    const auto inLeft = [&] { return static_cast<size_t>(inEnd - in); };
    size_t produced = 0;
    uint32_t control = *in++ & 31;
    for (;;) {
        const size_t room = capacity - produced;
        if (control < kMaxRun) {
            const size_t run = control + 1;
            if (run > room || run > inLeft()) {
                return 0;
            }
            memcpy(output + produced, in, run);
            in += run;
            produced += run;
        } else {
            size_t length = (control >> 5) + 2;
            size_t distance = (control & 31) << 8;
            if (length == 9) {
                uint8_t more;
                // Level 1 takes one byte even if it is 255; level 2 goes on after 255, so ff 00
                // adds 255 to the 9.
                do {
                    if (inLeft() == 0) {
                        return 0;
                    }
                    more = *in++;
                    length += more;
                } while (level == 2 && more == 255);
            }
            if (inLeft() == 0) {
                return 0;
            }
            distance += *in++;
            if (level == 2 && distance == kNear) {
                if (inLeft() < 2) {
                    return 0;
                }
                distance += static_cast<size_t>(in[0]) << 8 | in[1];
                in += 2;
            }
            distance++;
            if (length > room || distance > produced) {
                return 0;
            }
            uint8_t* out = output + produced;
            const uint8_t* from = out - distance;
            produced += length;
            if (distance == 1) {
                memset(out, *from, length);
            } else if (distance >= length) {
                memcpy(out, from, length);
            } else {
                // Source and target overlap, so each byte must be written before it is read again:
                // after "abc", distance 3 and length 10 add "abcabcabca". memcpy doesn't allow
                // this.
                while (length-- > 0) {
                    *out++ = *from++;
                }
            }
        }
        // A block may end only between instructions. Once the output is full, another instruction
        // makes it fail, since each yields at least one byte.
        if (inLeft() == 0) {
            return produced;
        }
        control = *in++;
    }
}

}  // namespace

size_t LZBlock_Compress(const uint8_t* input, int32_t length, uint8_t* output) {
    return LZBlock_CompressLevel(LevelFor(length), input, length, output);
}

size_t LZBlock_CompressLevel(int level, const uint8_t* input, int32_t length, uint8_t* output) {
    Table table;
    return level < 1 || level > 2 ? 0 : CompressLevel(&table, level, input, length, output);
}

size_t LZBlock_WorkspaceSize() { return sizeof(Table); }

// The workspace needs no preparation and carries nothing from call to call, but two calls at the
// same time must not share it.
size_t LZBlock_CompressWithWorkspace(void* workspace, const uint8_t* input, int32_t length,
                                     uint8_t* output) {
    return CompressLevel(static_cast<Table*>(workspace), LevelFor(length), input, length, output);
}

size_t LZBlock_CompressLevelWithWorkspace(void* workspace, int level, const uint8_t* input,
                                          int32_t length, uint8_t* output) {
    return level < 1 ? 0
                     : CompressLevel(static_cast<Table*>(workspace), level, input, length, output);
}

size_t LZBlock_Decompress(const uint8_t* input, size_t length, uint8_t* output, size_t capacity) {
    const int level = length == 0 ? 0 : (input[0] >> 5) + 1;
    return level == 1   ? DecompressWith<1>(input, input + length, output, capacity)
           : level == 2 ? DecompressWith<2>(input, input + length, output, capacity)
                        : 0;
}
