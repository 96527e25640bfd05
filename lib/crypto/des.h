// DES on single blocks (FIPS 46-3), for the password authentication of VNC (RFC 6143, 7.2.2) and
// nothing else: DES protects nothing today.
//
// VNC takes the bits of each key byte from the lowest to the highest, the reverse of the standard.
//
// A machine's configuration keeps the key schedule of its VNC password, so the layout below is
// fixed. Stored, the words are little-endian, 128 bytes in all. Whoever has the schedule has the
// password.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "lib/misc/secret.h"

// Two words a round, in the order in which the rounds are applied. The 48 bits of a round's subkey
// are the 6-bit inputs of the S-boxes 1 to 8:
//
//     bits         29-24  21-16  13-8  5-0
//     first word   1      3      5     7
//     second word  2      4      6     8
struct DesKeySchedule {
    uint32_t words[32] = {};

    ~DesKeySchedule() { explicit_bzero(words, sizeof words); }
};

enum class DesMode : int { Encrypt = 0, Decrypt = 1 };

constexpr size_t DES_BLOCK_SIZE = 8;
using DesBlock = std::array<uint8_t, DES_BLOCK_SIZE>;

// The first 8 bytes of the password, filled up with zeros, are the key.
DesKeySchedule Des_SetKey(std::string_view password, DesMode mode);
// Encrypts or decrypts, as the schedule was made for.
DesBlock Des_CryptBlock(const DesKeySchedule& schedule, std::span<const uint8_t, 8> input);

// The stored form. Loading gives nothing unless the bytes are those of a schedule.
SecretBytes Des_CopyKeySchedule(const DesKeySchedule& schedule);
std::optional<DesKeySchedule> Des_UseKeySchedule(std::span<const uint8_t> stored);
