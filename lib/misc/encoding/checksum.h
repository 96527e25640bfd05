// Checksums for data that the process writes, reads or puts on a wire. Pure functions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

// CRC-32 (zlib's) and CRC-32C (Castagnoli's) of data that continues what `crc` is the checksum of;
// a new computation starts from 0. CRC-32C runs on the processor's own instruction where it can.
uint32_t Crc32_Update(uint32_t crc, const void* data, size_t length);
uint32_t Crc32c_Update(uint32_t crc, const void* data, size_t length);

// Whether the processor has the instruction. Cleared, everything runs without it.
extern bool crc32InstructionSupported;

inline uint32_t Util_Crc32(const void* data, size_t length) {
    return Crc32_Update(0, data, length);
}

// The XOR of all 32-bit little-endian words of the data, padded with zeros.
uint32_t Util_XorChecksum(const void* data, size_t length);
// The same of pieces that follow each other.
uint32_t Util_XorChecksumPieces(std::span<const std::string_view> pieces);

// A hash of text, with bytes from 0x80 as negative numbers.
uint32_t Util_Djb2Hash(std::string_view text);

// The Internet checksum (RFC 1071) before its complement: the ones' complement sum of the 16-bit
// words as they are in memory, an odd last byte padded with zero.
uint16_t InetCsum_Partial(const void* data, size_t length);
// The same of data that is copied on the way.
uint16_t InetCsum_CopyPartial(void* destination, const void* source, size_t length);
