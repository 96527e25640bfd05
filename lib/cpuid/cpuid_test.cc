#include <gmock/gmock.h>

#include <cstring>

#include "lib/cpuid/cpuidArray.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidMask.h"
#include "lib/cpuid/cpuidNames.h"
#include "qev/main/testing/machineTest.h"

namespace {

constexpr CPUIDRegs kIntel = {0xD, 0x756E6547, 0x6C65746E, 0x49656E69};
constexpr CPUIDRegs kAMD = {0xD, 0x68747541, 0x444D4163, 0x69746E65};

class CPUID : public machineTest::Machine {};

TEST_F(CPUID, SetsKeepTheirLeavesInOrder) {
    CPUIDSet set = {};
    for (const auto& [leaf, subleaf] :
         {std::pair(0x80000000u, 0u), {7, 1}, {0xD, 2}, {1, 0}, {0xD, 0}}) {
        EXPECT_TRUE(CPUID_AddLeaf(&set, leaf, subleaf, {leaf, subleaf}));
    }
    EXPECT_FALSE(CPUID_AddLeaf(&set, 1, 5, {}));
    CPUID_SetLeaf(&set, 0, 0, kAMD);
    EXPECT_EQ(set.vendor, CPUID_VENDOR_AMD);
    EXPECT_EQ(CPUID_GetRegs(&set, 1, 5).eax, 1u);
    EXPECT_EQ(CPUID_FindLeaf(&set, 7, 0), nullptr);
    EXPECT_EQ(CPUID_GetRegs(&set, 0xD, 2).ebx, 2u);
    EXPECT_EQ(CPUID_LastLeafBelow(&set, CPUID_LEAF_HYPERVISOR), 0xDu);
    CPUID_ClearField(&set, CPUID_LM);
    CPUID_RemoveLeafRange(&set, 2, 0xD);
    EXPECT_EQ(set.leaves.size(), 3u);

    CPUIDArray array;
    memset(&array, 0xFF, sizeof array);
    CPUID_ArrayFill(&array, &set);
    EXPECT_EQ(CPUID_ArrayToSet(array), set);
    EXPECT_THAT((std::array{CPUID_ArrayIndex(7, 1), CPUID_ArrayIndex(4, 6), CPUID_ArrayIndex(4, 7),
                            CPUID_ArrayIndex(0x80000001, 3), CPUID_ArrayIndex(3, 0)}),
                testing::ElementsAre(71, 9, 71, 51, 71));
}

TEST_F(CPUID, LogsWhatDiffers) {
    CPUIDSet host = {};
    CPUID_SetLeaf(&host, 0, 0, kIntel);
    CPUID_SetLeaf(&host, 1, 0, {0x906EB});
    CPUID_SetLeaf(&host, CPUID_LEAF_BRAND, 0, {0x41202020, 0x42});
    CPUIDSet other = host;
    CPUID_SetLeaf(&other, 1, 0, {0x906E9});
    CPUID_SetLeaf(&other, 0xD, 2, {});
    CPUID_SetLeaf(&other, 0xD, 3, {1});
    CPUID_SetLeaf(&other, 0xD, 4, {});
    TakeLog();
    CPUID_Log("P", &other, CPUIDIdentity::With, &host);
    EXPECT_EQ(TakeLog(),
              "P family: 0x6 model: 0x9e stepping: 0x9\n"
              "P codename: Kabylake-S/H QS\n"
              "P level 00000001, 0: 0x000906e9 0x00000000 0x00000000 0x00000000\n"
              "P level 0000000d, 2: 0x00000000 0x00000000 0x00000000 0x00000000\n"
              "P level 0000000d, 3: 0x00000001 0x00000000 0x00000000 0x00000000\n");
    CPUID_LogCompare("P", &host, &other);
    EXPECT_THAT(TakeLog(), testing::StartsWith("P guest vendor: GenuineIntel\n"
                                               "P guest family: 0x6 model: 0x9e stepping: 0xb\n"
                                               "P *host family: 0x6 model: 0x9e stepping: 0x9\n"
                                               "P guest codename: Coffeelake-S/H\n"
                                               "P *host codename: Kabylake-S/H QS\n"
                                               "P guest name: AB\nP       level eaxIn, ecxIn:"));
}

TEST_F(CPUID, MasksFoldOnlyWhenWhole) {
    const struct {
        std::string mask;
        const char* characters;
        uint32_t bits;
    } kCases[] = {
        {"----:----:----:0011:----:----:1010:1001", "1", 0x800300A9},
        {"----:----:----:0011:----:----:1010:1001", "01R", 0x800F00FF},
        {"hxrt f" + std::string(27, '0'), "HRF", 0xA8000000},
        {std::string(31, '0'), "0", 0x80000002},
        {std::string(33, '0'), "0", 0x80000002},
    };
    for (const auto& c : kCases) {
        uint32_t bits = 0x80000002;
        CPUID_ParseMask(c.mask, c.characters, &bits);
        EXPECT_EQ(bits, c.bits) << c.mask;
    }
}

TEST_F(CPUID, DefaultsFollowGuestVendorAndHardware) {
    const struct {
        CPUIDField bit;
        GuestOSId guest;
        CPUIDVendor vendor;
        uint32_t hwVersion;
        char character;
    } kCases[] = {
        {CPUID_VMX, GUEST_OS_DOS, CPUID_VENDOR_INTEL, 7, '0'},
        {CPUID_VMX, GUEST_OS_DOS, CPUID_VENDOR_INTEL, 8, 'H'},
        {CPUID_BMI1, GUEST_OS_DOS, CPUID_VENDOR_AMD, 7, '0'},
        {CPUID_BMI1, GUEST_OS_DOS, CPUID_VENDOR_HYGON, 8, 'R'},
        {CPUID_BMI1, GUEST_OS_DOS, CPUID_VENDOR_AMD, 9, 'H'},
        {CPUID_BMI1, GUEST_OS_DOS, CPUID_VENDOR_INTEL, 9, '0'},
        {CPUID_MWAIT, GUEST_OS_DARWIN9, CPUID_VENDOR_INTEL, 7, 'H'},
        {CPUID_MWAIT, GUEST_OS_DARWIN9, CPUID_VENDOR_INTEL, 6, '0'},
        {CPUID_MWAIT, GUEST_OS_WIN10, CPUID_VENDOR_INTEL, 16, '0'},
        {CPUID_LM, GUEST_OS_WIN10, CPUID_VENDOR_INTEL, 16, 'X'},
        {CPUID_LM, GUEST_OS_WIN10_64, CPUID_VENDOR_INTEL, 16, 'T'},
        {CPUID_LEAF81_MCA, GUEST_OS_SOLARIS9, CPUID_VENDOR_AMD, 16, '0'},
        {CPUID_CACHE_TYPE, GUEST_OS_DOS, CPUID_VENDOR_INTEL, 16, 'X'},
    };
    for (const auto& c : kCases) {
        std::string mask =
            CPUID_DefaultMask(c.guest, c.bit.leaf, c.bit.subleaf, c.bit.reg, c.vendor, c.hwVersion);
        std::erase(mask, ':');
        EXPECT_EQ(mask.at(31u - c.bit.shift), c.character) << &c - kCases;
    }
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (uint32_t i = 0; i < 4 * fixed.subleaves; i++) {
            EXPECT_TRUE(CPUID_IsValidMask(CPUID_DefaultMask(
                GUEST_OS_DOS, fixed.leaf, i / 4, kCPUIDRegs[i % 4], CPUID_VENDOR_AMD, 4)));
        }
    }
    int count = 0;
    for (uint32_t id = GUEST_OS_ANY; id < GUEST_OS_ANY + 0x100; id++) {
        count += GuestOS_Is64Bit(static_cast<GuestOSId>(id));
    }
    EXPECT_EQ(count, 49);
}

TEST_F(CPUID, MasksForAMDGoFirstWhenValid) {
    const std::string zeros(32, '0');
    Configure("cpuid.1.ecx = a\ncpuid.1.ecx.amd = " + zeros +
              "\ncpuid.1.edx = b\ncpuid.1.edx.amd = 1\n"
              "cpuid.d.eax = c\ncpuid.d.0.eax = d\n");
    EXPECT_EQ(CPUID_GetConfigMask(1, 0, CPUID_ECX, CPUID_VENDOR_AMD), zeros);
    EXPECT_EQ(CPUID_GetConfigMask(1, 0, CPUID_ECX, CPUID_VENDOR_INTEL), "a");
    EXPECT_EQ(CPUID_GetConfigMask(1, 0, CPUID_EDX, CPUID_VENDOR_HYGON), "b");
    EXPECT_EQ(CPUID_GetConfigMask(0xD, 0, CPUID_EAX, CPUID_VENDOR_AMD), "d");
    EXPECT_EQ(CPUID_GetConfigMask(0xD, 1, CPUID_EAX, CPUID_VENDOR_AMD), std::nullopt);
}

}  // namespace
