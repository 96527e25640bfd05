// Names, escapes and packets, from guests that keep to the protocol and from others.
#include "lib/hgfsServer/hgfsPack.h"

#include <errno.h>
#include <gtest/gtest.h>

#include "lib/hgfsServer/cpName.h"
#include "lib/hgfsServer/hgfsEscape.h"

namespace {

using namespace std::string_literals;

// Components are split at NUL, so a slash inside one is data and comes out as "!%". That keeps
// "../../x" a single component, "..!%..!%x", which can't climb, while a component that is exactly
// "." or ".." is refused. An empty component is dropped in the middle but refused at either end.
TEST(CPName, NamesBecomePathsBelowTheirTop) {
    const struct {
        std::string name;
        // No value means the name is refused; the empty name succeeds with an empty path. The 100
        // x's fail because the slash before them already makes 101 characters for a limit of 100.
        std::optional<std::string> path;
    } cases[] = {
        {"dir\0file"s, "/dir/file"},
        {"dir\0\0file"s, "/dir/file"},
        {"", ""},
        {"a/b", "/a!%b"},
        {"../../x", "/..!%..!%x"},
        {"a\0..\0b"s, std::nullopt},
        {".", std::nullopt},
        {"a\0"s, std::nullopt},
        {"\0a"s, std::nullopt},
        {std::string(100, 'x'), std::nullopt},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(CPNameEscapeAndConvertFrom(each.name, '/', 100), each.path)
            << CPName_DebugString(each.name);
    }
}

// The way back undoes the escape, so "!%" becomes a slash within its component. Repeated and
// trailing slashes leave no empty components, and a drive letter loses its colon.
TEST(CPName, PathsBecomeNames) {
    EXPECT_EQ(CPName_FromPosixPath("//a///b/"), "a\0b"s);
    EXPECT_EQ(CPName_FromPosixPath("/x!%y"), "x/y");
    EXPECT_EQ(CPName_FromPosixRootPath("/etc/hosts"), "root\0etc\0hosts"s);
    EXPECT_EQ(CPName_FromWindowsRootPath("D:\\dir\\f"), "root\0drive\0D\0dir\0f"s);
    EXPECT_EQ(CPName_FromWindowsRootPath("\\\\srv\\share\\x"), "root\0unc\0srv\0share\0x"s);
}

// A slash becomes "!%", so a "!%" already in the name gets a "]" in between, and "!]%" gets one
// more; Revert can then tell them apart. Sequences don't reach across a NUL: "!\0%" stays as it
// is.
TEST(HgfsEscape, RevertGivesTheNameBack) {
    const struct {
        std::string name;
        std::string escaped;
    } cases[] = {
        {"a/b", "a!%b"},
        {"x!%y", "x!]%y"},
        {"x!]%y", "x!]]%y"},
        {"50%", "50%"},
        {"]]%", "]]]%"},
        {"/%", "!%%"},
        {"!/", "!!%"},
        {"/]%", "!%]%"},
        {"!\0%"s, "!\0%"s},
        {"%", "%"},
        {"a/b\0c!%"s, "a!%b\0c!]%"s},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(HgfsEscape_Apply(each.name), each.escaped);
        EXPECT_EQ(HgfsEscape_Revert(each.escaped), each.name);
        // A size of 0 says that nothing needs escaping: "50%" gives 0, "a/b" gives 4.
        const size_t size = each.name == each.escaped ? 0 : each.escaped.size();
        EXPECT_EQ(HgfsEscape_GetSize(each.name), static_cast<int>(size));
    }
}

// The vector has 56 bytes whatever `packetSize` claims: the 52 of the header and 4 of payload.
// Version is put as a u32 to cover its 3 reserved bytes too.
std::vector<uint8_t> HeaderV4(uint8_t version, uint32_t packetSize, uint32_t headerSize,
                              uint32_t flags) {
    std::vector<uint8_t> packet;
    HgfsWriter writer(&packet);
    writer.Put<uint32_t>(version).Put(HGFS_V4_MARKER).Put(packetSize).Put(headerSize);
    writer.Put<uint32_t>(7).Put<uint32_t>(HGFS_OP_READ_V3).Put<uint32_t>(0).Put(flags);
    writer.Put<uint32_t>(0).Put<uint64_t>(99).Zeros(8 + 4);
    return packet;
}

// The claimed packet size bounds the payload: 52 leaves none of the 4 bytes, 57 goes beyond the
// packet and 50 is less than the header. Flags of 4 pass in version 1 but not in version 2.
TEST(HgfsPack, HeadersAreCheckedBeforeTheirPayload) {
    const struct {
        std::vector<uint8_t> packet;
        int error;
        size_t payload;
    } cases[] = {
        {{1, 0, 0, 0, 25, 0, 0}, HGFS_INTERNAL_ERROR, 0},
        {{1, 0, 0, 0, 25, 0, 0, 0}, 0, 0},
        {{1, 0, 0, 0, 3, 0, 0, 0, 9}, 0, 9},
        {{1, 0, 0, 0, 41, 0, 0, 0}, HGFS_INTERNAL_ERROR, 0},
        {{1, 0, 0, 0, 255, 0, 0, 0}, EPROTO, 0},
        {HeaderV4(2, 56, 52, 1), 0, 4},
        {HeaderV4(2, 52, 52, 0), 0, 0},
        {HeaderV4(1, 56, 52, 4), 0, 4},
        {HeaderV4(2, 56, 52, 4), EPROTO, 0},
        {HeaderV4(0, 56, 52, 1), EPROTO, 0},
        {HeaderV4(2, 57, 52, 1), EPROTO, 0},
        {HeaderV4(2, 50, 52, 1), EPROTO, 0},
    };
    for (size_t i = 0; i < std::size(cases); i++) {
        HgfsHeader header;
        EXPECT_EQ(HgfsUnpackHeaderV4(cases[i].packet, &header), cases[i].error) << "case " << i;
        if (cases[i].error == 0) {
            EXPECT_EQ(header.payload.size(), cases[i].payload) << "case " << i;
        }
    }
}

// Every form of a request that ends in a name is refused when the name's length goes beyond it.
TEST(HgfsPack, NamesLieInsideTheirPacket) {
    const auto isTaken = [](uint32_t operation, size_t headSize, uint32_t length) {
        std::vector<uint8_t> payload(headSize);
        // From V3 on, 12 bytes of flags, case type and handle follow the length; as zeros they
        // select the form with a name.
        HgfsWriter(&payload).Put(length).Zeros(operation >= HGFS_OP_OPEN_V3 ? 12 : 0);
        HgfsWriter(&payload).Text("file").Zeros(1);
        const HgfsHeader header = {.operation = operation, .payload = payload};
        switch (operation) {
            case HGFS_OP_GETATTR:
            case HGFS_OP_GETATTR_V3:
                return HgfsUnpackGetAttr(header).has_value();
            case HGFS_OP_SETATTR:
            case HGFS_OP_SETATTR_V3:
                return HgfsUnpackSetAttr(header).has_value();
            case HGFS_OP_DELETE_FILE_V3:
                return HgfsUnpackDelete(header).has_value();
            case HGFS_OP_SEARCH_OPEN_V3:
                return HgfsUnpackSearchOpen(header).has_value();
            default:
                return HgfsUnpackQueryVolume(header).has_value();
        }
    };
    const struct {
        uint32_t operation;
        // Bytes before the name's length. For operations below 24 they include the old 8-byte
        // header.
        size_t headSize;
    } cases[] = {
        {HGFS_OP_GETATTR, 8},           {HGFS_OP_GETATTR_V3, 16},
        {HGFS_OP_SETATTR, 54},          {HGFS_OP_SETATTR_V3, 120},
        {HGFS_OP_DELETE_FILE_V3, 16},   {HGFS_OP_SEARCH_OPEN_V3, 8},
        {HGFS_OP_QUERY_VOLUME_INFO, 8}, {HGFS_OP_QUERY_VOLUME_INFO_V3, 8},
    };
    for (const auto& each : cases) {
        EXPECT_TRUE(isTaken(each.operation, each.headSize, 4)) << each.operation;
        // Five bytes follow, "file" and its NUL, so 6 is too long even where no NUL is required.
        // With ~0u, adding 1 for the NUL would wrap to 0 in 32 bits.
        EXPECT_FALSE(isTaken(each.operation, each.headSize, 6)) << each.operation;
        EXPECT_FALSE(isTaken(each.operation, each.headSize, ~0u)) << each.operation;
    }
}

TEST(HgfsPack, TimesGoBothWays) {
    // The nanoseconds are a multiple of 100, the wire's unit; a finer value wouldn't come back
    // equal.
    const timespec time = {1'700'000'000, 123'456'700};
    const std::optional<timespec> back = HgfsTimeFromWire(HgfsTimeToWire(time));
    ASSERT_TRUE(back);
    EXPECT_EQ(back->tv_sec, time.tv_sec);
    EXPECT_EQ(back->tv_nsec, time.tv_nsec);
    EXPECT_EQ(HgfsTimeToWire({0, 0}), 116'444'736'000'000'000u);
    EXPECT_FALSE(HgfsTimeFromWire(116'444'735'999'999'999u));
}

}  // namespace
