// Patch sets over processors that the test makes up.
#include "vmcore/decoder/patchDecoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/msr.h"

namespace {

CPUIDSet host;
CPUIDSet guest;

}  // namespace

const CPUIDSet* CPUID_GetHost() { return &host; }
const CPUIDSet* CPUID_GetGuest() { return &guest; }
uint64_t MSR_GetGuest(uint32_t msr) {
    return msr == kMSRVMXEPTCaps ? uint64_t{1} << 20 : uint64_t{1} << 45;
}

namespace {

constexpr uint64_t kSetAddress = 0x40;
constexpr uint64_t kTableAddress = 0xfffffffffc801000;

struct Patch {
    uint16_t condition;
    uint16_t index;
    uint32_t value;
    uint32_t mode;
};

void Append(std::string* bytes, const auto& value) {
    bytes->append(reinterpret_cast<const char*>(&value), sizeof value);
}

// A set with one record, whose patches follow it.
std::string MakeSet(uint32_t elementSize, const std::vector<Patch>& patches) {
    std::string set;
    Append(&set, kSetAddress + 8);
    Append(&set, elementSize);
    Append(&set, kTableAddress);
    Append(&set, kSetAddress + 8 + 20 + 4);
    Append(&set, uint32_t{0});
    for (const Patch& patch : patches) {
        Append(&set, patch);
    }
    Append(&set, uint16_t{0});
    return set;
}

template <typename Element>
std::vector<Element> Apply(std::vector<Element> table, std::string set,
                           PatchSetMode mode = PatchSetMode::AskProcessor) {
    PatchSet_Apply({std::as_writable_bytes(std::span(table)), kTableAddress},
                   {std::as_writable_bytes(std::span(set)), kSetAddress}, mode);
    return table;
}

TEST(PatchSet, SetsAndClearsBits) {
    host = {.leaves = {{1, 0, {.edx = 1 << 26}}}};  // SSE2, no SSE
    guest = {};
    const std::vector<Patch> patches = {{1, 0, 0x4000, 0}, {2, 1, 0x4000, 0},  {1, 2, 0xe000, 1},
                                        {2, 3, 0xe000, 1}, {53, 4, 0xe000, 1}, {2, 5, 0x1, 2}};
    const std::vector<uint16_t> table(6, 0x815c);
    using testing::ElementsAre;
    EXPECT_THAT(Apply(table, MakeSet(2, patches)),
                ElementsAre(0xc15c, 0x815c, 0x815c, 0x8000, 0x8001, 0x815d));
    EXPECT_THAT(Apply(table, MakeSet(2, patches), PatchSetMode::Force),
                ElementsAre(0xc15c, 0xc15c, 0x815c, 0x815c, 0x815c, 0x815c));
    EXPECT_THAT(Apply(std::vector<uint32_t>{0x12345678}, MakeSet(4, {{2, 0, 0xffff0000, 1}})),
                ElementsAre(0x12340000));
    EXPECT_EQ(Apply(table, MakeSet(0, patches)), table);
}

bool Holds(uint16_t condition) {
    return Apply(std::vector<uint16_t>{0}, MakeSet(2, {{condition, 0, 1, 0}}))[0] == 1;
}

TEST(PatchSet, KnowsTheProcessors) {
    const auto version = [](uint32_t family, uint32_t model, uint32_t stepping) {
        return family << 8 | (model & 0xf) << 4 | (model & 0xf0) << 12 | stepping;
    };
    const struct {
        const char* what;
        uint16_t condition;
        bool holds;
        CPUIDSet host;
        CPUIDSet guest = {};
    } kCases[] = {
        {"always", 3, true, {}},
        {"missing leaf", 1, false, {}},
        {"LZCNT of others", 16, true, {{{7, 0, {.ebx = 8}}}, CPUID_VENDOR_AMD}},
        {"LZCNT of Intel", 16, false, {{{7, 0, {.ebx = 8}}}, CPUID_VENDOR_INTEL}},
        {"PREFETCHW, early Pentium 4",
         15,
         false,
         {{{1, 0, {.eax = version(15, 6, 0)}}}, CPUID_VENDOR_INTEL}},
        {"PREFETCHW, later stepping",
         15,
         true,
         {{{1, 0, {.eax = version(15, 6, 1)}}}, CPUID_VENDOR_INTEL}},
        {"PREFETCHW, Pentium M",
         15,
         false,
         {{{1, 0, {.eax = version(6, 14, 8)}}}, CPUID_VENDOR_INTEL}},
        {"PREFETCHW, extended model",
         15,
         true,
         {{{1, 0, {.eax = version(6, 0x1e, 0)}}}, CPUID_VENDOR_INTEL}},
        {"PREFETCHW of AMD", 15, true, {{{0x80000001, 0, {.ecx = 1 << 8}}}, CPUID_VENDOR_AMD}},
        {"Intel", 25, true, {{}, CPUID_VENDOR_INTEL}},
        {"not Intel", 26, false, {{}, CPUID_VENDOR_INTEL}},
        {"AVX-512CD alone", 57, false, {{{7, 0, {.ebx = 1 << 28}}}}},
        {"AVX-512CD", 57, true, {{{7, 0, {.ebx = 1 << 28 | 1 << 16}}}}},
        {"XSAVEOPT of the guest", 35, true, {}, {{{0xd, 1, {.eax = 1}}}}},
        {"MONITOR of the host only", 12, false, {{{1, 0, {.ecx = 8}}}}},
        {"INVVPID of the guest", 22, false, {}},
        {"INVEPT of the guest", 23, true, {}},
        {"VM functions of the guest", 49, true, {}},
    };
    for (const auto& row : kCases) {
        host = row.host;
        guest = row.guest;
        EXPECT_EQ(Holds(row.condition), row.holds) << row.what;
    }
    for (uint16_t condition = 1; condition <= 78; condition++) {
        if (condition != 72) {
            Holds(condition);  // knows it
        }
    }
    EXPECT_DEATH(Holds(72), "");
    EXPECT_DEATH(Holds(79), "");
}

TEST(PatchSet, EndsOnAddressesOutside) {
    EXPECT_DEATH(Apply(std::vector<uint16_t>{0}, MakeSet(2, {{3, 1, 1, 0}})), "");
    EXPECT_DEATH(Apply(std::vector<uint16_t>{0}, MakeSet(2, {{3, 0, 1, 0}}).substr(0, 40)), "");
}

}  // namespace
