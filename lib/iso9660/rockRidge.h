// The Rock Ridge entries of a directory record, which the reader walks with a table of handlers.
//
// A System Use entry begins with:
//
//     offset  size  meaning
//     0       2     signature
//     2       1     length of the whole entry
//     3       1     version, 1
//
// Its numbers are stored twice, little-endian first; only that half is read.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "lib/iso9660/iso9660.h"

enum Iso9660RRValid : uint32_t {
    ISO9660_RR_ATTRIBUTES = 0x1,
    ISO9660_RR_DEVICE = 0x2,
    ISO9660_RR_NAME = 0x8,  // complete, or given up and empty
    ISO9660_RR_CHILD_LINK = 0x10,
    ISO9660_RR_PARENT_LINK = 0x20,  // the two are always set together
    ISO9660_RR_RELOCATED = 0x40,
    ISO9660_RR_TIMES = 0x80,
    ISO9660_RR_IS_ROCK_RIDGE = 0x200,
    ISO9660_RR_CONTINUATION = 0x400,
    ISO9660_RR_TERMINATOR = 0x1000,
};

// Fields count only while their bit is set in `valid`.
struct Iso9660RRInfo {
    uint32_t valid = 0;
    char name[4096];  // without a terminator
    int32_t nameLength = 0;
    uint32_t continuationBlock;
    uint32_t continuationOffset;
    uint32_t continuationLength = 0;
    uint32_t mode;
    uint64_t links;
    uint32_t uid;
    uint32_t gid;
    uint32_t deviceHigh;
    uint32_t deviceLow;
    uint32_t linkedDirectory;  // its first block
    uint8_t timeFlags;
    std::array<uint8_t, 7> created;  // as in Iso9660DirEntry; all 0 when there is no such stamp
};

// `entry` is as long as it says, and at least as long as its row asks.
struct Iso9660RRHandler {
    char signature[3];
    uint8_t minBytes;  // shorter entries are skipped
    void (*handle)(std::span<const uint8_t> entry, Iso9660RRInfo* info);
};

extern const std::span<const Iso9660RRHandler> Iso9660RRAttrTable;   // of a directory's entry
extern const std::span<const Iso9660RRHandler> Iso9660RRProbeTable;  // is it Rock Ridge?
extern const std::span<const Iso9660RRHandler> Iso9660RRNameTable;

// Runs the handlers on the entries of a directory record, wherever the image continues them.
Iso9660Result Iso9660RRWalk(Iso9660Reader* reader, std::span<const uint8_t> record,
                            std::span<const Iso9660RRHandler> table, Iso9660RRInfo* info);

// The part of a directory record behind its name, without the bytes that the image has the reader
// skip. For iso9660.cc, which knows them.
std::span<const uint8_t> Iso9660GetSystemUseArea(const Iso9660Reader* reader,
                                                 std::span<const uint8_t> record);
bool Iso9660ReadBlock(Iso9660Reader* reader, uint32_t block,
                      std::span<uint8_t, kIso9660BlockBytes> data);
