// The leaves that the system knows, and the image of a set in which the monitor finds them.
#pragma once

#include <cstdint>

#include "lib/cpuid/cpuidSet.h"

struct CPUIDFixedLeaf {
    uint32_t leaf;
    uint32_t subleaves;    // how many of them are kept
    uint32_t slot;         // of the first in a CPUIDArray
    bool checked;          // against the masks, at power-on and when a checkpoint is restored
    const char* name;      // in checkpoints
    uint32_t savedFromHW;  // the first virtual hardware version whose checkpoints hold it
};

// clang-format off
inline constexpr CPUIDFixedLeaf CPUIDFixedLeaves[] = {
    {0x0,         1,  0, true,  "0",    0},
    {0x1,         1,  1, true,  "1",    0},
    {0x2,         1,  2, false, "2",    0},
    {0x4,         7,  3, false, "4",    0},
    {0x5,         1, 10, false, "5",    0},
    {0x6,         1, 11, true,  "6",    0},
    {0x7,         1, 12, true,  "7",    0},
    {0xA,         1, 13, false, "A",    0},
    {0xB,         2, 14, false, "B",    0},
    {0xD,        10, 16, true,  "D",    0},
    {0xF,         2, 26, true,  "F",   13},
    {0x10,        2, 28, true,  "10",  13},
    {0x12,        4, 30, true,  "12",  13},
    {0x14,        2, 34, true,  "14",  13},
    {0x15,        1, 36, true,  "15",  13},
    {0x16,        1, 37, true,  "16",  13},
    {0x17,        4, 38, true,  "17",  14},
    {0x40000000,  1, 42, false, "400",  0},
    {0x40000001,  1, 43, false, "401",  0},
    {0x40000002,  1, 44, false, "402",  0},
    {0x40000003,  1, 45, false, "403",  0},
    {0x40000004,  1, 46, false, "404",  0},
    {0x40000005,  1, 47, false, "405",  0},
    {0x40000006,  1, 48, false, "406",  0},
    {0x40000010,  1, 49, false, "410",  0},
    {0x80000000,  1, 50, false, "80",   0},
    {0x80000001,  1, 51, true,  "81",   0},
    {0x80000002,  1, 52, false, "82",   0},
    {0x80000003,  1, 53, false, "83",   0},
    {0x80000004,  1, 54, false, "84",   0},
    {0x80000005,  1, 55, false, "85",   0},
    {0x80000006,  1, 56, false, "86",   0},
    {0x80000007,  1, 57, false, "87",   0},
    {0x80000008,  1, 58, true,  "88",   0},
    {0x8000000A,  1, 59, true,  "8A",   0},
    {0x80000019,  1, 60, false, "819",  0},
    {0x8000001A,  1, 61, false, "81A",  0},
    {0x8000001B,  1, 62, false, "81B",  0},
    {0x8000001C,  1, 63, false, "81C",  0},
    {0x8000001D,  5, 64, false, "81D",  0},
    {0x8000001E,  1, 69, false, "81E",  0},
    {0x8000001F,  1, 70, true,  "81F", 14},
};
// clang-format on

inline constexpr uint32_t kCPUIDArraySlots = 71;

// The shared variables "hostCPUID" and "guestCPUID".
struct CPUIDArray {
    CPUIDRegs slots[kCPUIDArraySlots];
    CPUIDVendor vendor;
};
static_assert(sizeof(CPUIDArray) == 1140);

// kCPUIDArraySlots for a leaf without a slot.
uint32_t CPUID_ArrayIndex(uint32_t leaf, uint32_t subleaf);
// Does nothing for a leaf without a slot.
void CPUID_ArraySet(CPUIDArray* array, uint32_t leaf, uint32_t subleaf, const CPUIDRegs& regs);
// Writes every slot.
void CPUID_ArrayFill(CPUIDArray* array, const CPUIDSet* set);
// The leaves of the slots that aren't all zeros.
CPUIDSet CPUID_ArrayToSet(const CPUIDArray& array);
