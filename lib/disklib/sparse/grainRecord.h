// Compressed grains. A record begins on a sector and is padded with zeros to the next one:
//
//     length
//     8        only with FLAG_MARKERS: the disk sector at which the grain begins
//     4        size: the bytes of the stream
//     size     the whole grain as one zlib stream
//
// On an encrypted disk the stream is a record of the data key (lib/crypto/cryptoDataKey.h) under
// the grain's disk sector, which authenticates the size field too; `size` stays that of the plain
// stream.
//
// Pure functions of their arguments; any thread.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <optional>
#include <span>

struct CryptoDataKey;

struct GrainRecordFormat {
    uint64_t grainSectors;
    bool markers;
    const CryptoDataKey* dataKey;  // or null
};

// No record is longer.
uint64_t GrainRecord_MaxSectors(const GrainRecordFormat& format);

// `grain` holds exactly one grain, and `record` has room for the longest record. Returns the
// record's sectors; empty when the cipher fails.
std::optional<uint64_t> GrainRecord_Build(const GrainRecordFormat& format, uint64_t diskSector,
                                          std::span<const iovec> grain, uint8_t* record);

// Fills `output` from byte `skip` of the grain on. `stored` begins with the record, and may be
// changed. `reachesEnd` says that the output ends where the grain's data does: only then can the
// stream's checksum be tested. Returns the record's sectors; empty for a record that is damaged,
// cut short, or another grain's.
std::optional<uint64_t> GrainRecord_Extract(const GrainRecordFormat& format, uint64_t diskSector,
                                            std::span<uint8_t> stored, uint64_t skip,
                                            std::span<const iovec> output, bool reachesEnd);
