/*
 * Checks the guest tables and the family tests in two ways: with fixed cases for the borders, and
 * with walks over guestOSList for rules that each row must keep. The walks also cover rows added
 * to guestOS.def later.
 */
#include "lib/hwversion/guestOS.h"

#include <gtest/gtest.h>

#include <array>
#include <cctype>
#include <set>

TEST(GuestOS, FindsNames) {
    const struct {
        const char* name;
        GuestOSId id;
        const char* displayName;
    } kCases[] = {
        {"winXPPro", GUEST_OS_WINXP, "Windows XP"},
        {"WINXPPRO", GUEST_OS_WINXP, "Windows XP"},
        {"ubuntu", GUEST_OS_UBUNTU, "Ubuntu"},
        {"ubuntu-64", GUEST_OS_LINUX26_64, "Linux 2.6.x 64-bit"},
        {"windows9srv-64", GUEST_OS_WIN10_SERVER_64, "Windows Server 2016"},
        {"linux", GUEST_OS_OTHER_LINUX, "Unknown"},
        {"winxp", GUEST_OS_UNKNOWN, "Unknown"},
        {"", GUEST_OS_UNKNOWN, "Unknown"},
        {nullptr, GUEST_OS_NOT_SET, "Unknown"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.name == nullptr ? "null" : row.name);
        EXPECT_EQ(GuestOS_FromName(row.name), row.id);
        // The expected texts are the English ones, so this holds only where Msg_LocalizeString
        // doesn't translate.
        EXPECT_EQ(GuestOS_GetDisplayName(row.id), row.displayName);
    }
}

TEST(GuestOS, EveryNameStandsOnce) {
    std::set<std::string> names;
    for (const GuestOSName& row : guestOSList) {
        // Lower case, because GuestOS_FromName ignores case: of two names that differ only in
        // case, the second could never be found.
        std::string lower;
        for (const char* c = row.name; *c != '\0'; c++) {
            lower += static_cast<char>(tolower(*c));
        }
        EXPECT_TRUE(names.insert(lower).second) << row.name;
    }
}

TEST(GuestOS, TellsFamilies) {
    using Test = bool (*)(GuestOSId);
    const struct {
        const char* what;
        Test test;
        GuestOSId id;
        bool expected;
    } kCases[] = {
        {"Hyper-V follows Vista", GuestOS_IsVistaOrHigher, GUEST_OS_HYPERV, true},
        {"but not Windows 7", GuestOS_IsWin7OrHigher, GUEST_OS_HYPERV, false},
        {"ZUL kernel 4 is a Linux", GuestOS_IsLinux, GUEST_OS_ZULKERNEL4, true},
        {"ZUL kernel 5 isn't", GuestOS_IsLinux, GUEST_OS_ZULKERNEL5, false},
        {"both have 64 bits", GuestOS_Is64Bit, GUEST_OS_ZULKERNEL4, true},
        {"both have 64 bits", GuestOS_Is64Bit, GUEST_OS_ZULKERNEL5, true},
        {"\"linux\"", GuestOS_IsLinux, GUEST_OS_OTHER_LINUX, true},
        {"Windows 3.1 is DOS", GuestOS_IsWindows, GUEST_OS_WIN31, false},
        {"unknown", GuestOS_IsWindows64, GUEST_OS_UNKNOWN, false},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(row.test(row.id), row.expected) << row.what;
    }
    // A name with "64" in it must lead to a 64-bit system and any other name must not, apart from
    // ZUL kernels and Hyper-V, whose names needn't show it. A new 64-bit system named without "64"
    // fails here.
    for (const GuestOSName& row : guestOSList) {
        const bool has64 = std::string(row.name).find("64") != std::string::npos;
        const bool isZUL = GuestOS_IsZULkernel(row.id);
        const bool isSpecial = isZUL || row.id == GUEST_OS_HYPERV;
        EXPECT_EQ(GuestOS_Is64Bit(row.id), has64 || isSpecial) << row.name;
    }
}

TEST(GuestOS, SearchesLists) {
    EXPECT_FALSE(GuestOS_IsOneOf(GUEST_OS_DOS, {}));
    EXPECT_TRUE(GuestOS_IsOneOf(GUEST_OS_DOS, {GUEST_OS_WIN31, GUEST_OS_DOS}));
    EXPECT_TRUE(GuestOS_IsOneOf(GUEST_OS_UNKNOWN, {GUEST_OS_WIN31, GUEST_OS_ANY}));

    // One entry more than GuestOS_InList reads: the match at index 64 is out of reach, the one at
    // 63 is the last that counts.
    std::array<GuestOSId, 65> list;
    list.fill(GUEST_OS_WIN31);
    list[64] = GUEST_OS_DOS;
    EXPECT_FALSE(GuestOS_InList(GUEST_OS_DOS, list));
    list[63] = GUEST_OS_ANY;
    EXPECT_TRUE(GuestOS_InList(GUEST_OS_UNKNOWN, list));
    // A 0 at index 1 ends the list, so GUEST_OS_ANY at index 63 no longer matches.
    list[1] = GuestOSId{};
    EXPECT_FALSE(GuestOS_InList(GUEST_OS_UNKNOWN, list));
}
