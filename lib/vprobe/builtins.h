// The builtins of the probe language that emitted code calls, and the texts that they make.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "lib/vprobe/stackText.h"

// For the callout table. They run on the thread of a probe and throw VpErrors. The first argument
// is a VpBuiltinId, a VpRuntimeCode, and the string variable to write.
uint64_t VProbeExec_Builtin(int count, uint64_t* args);
uint64_t VProbeExec_Runtime(int count, uint64_t* args);
uint64_t VProbeExec_Sprintf(int count, uint64_t* args);

// The printf of the language. Values are integers or, for %s, string variables. Writes what fits
// into `size` bytes with a NUL, and returns how long the whole text is.
//
//     %[#-+0][width][.precision]conversion     a width or precision of * is the next value
//
// d prints a sign, u, n and r don't, o is octal, x and p are hexadecimal, z too, c is a character.
// + makes n, r and z signed, # puts 0 or 0x in front. Values that are missing print as 0, "(null)"
// or nothing. A precision only cuts strings.
size_t VpFormat(char* buffer, size_t size, std::string_view format,
                std::span<const uint64_t> values);

// "1970-01-01T00:00:00.000Z". Microseconds since then.
std::string VpTimeText(uint64_t timeUs);
