// The messages of guestMessages.x against the encoding of XDR in a few lines of Python.
#include <gtest/gtest.h>

#include <span>
#include <string>

#include "lib/misc/testing/testShell.h"
#include "management/tools/guestFileInfo.h"
#include "management/tools/rpc/xdrBuf.h"

namespace {

// What lines of Python pack with `i` for integers, `o` for bytes of any length, `s` for texts and
// `c` for arrays of characters.
std::string Pack(const std::string& lines) {
    const std::string command = R"(/usr/bin/python3 -c 'import struct, sys
put = sys.stdout.buffer.write
i = lambda number: put(struct.pack(">i", number))
o = lambda data: put(struct.pack(">I", len(data)) + data + bytes(-len(data) % 4))
s = lambda text: o(text.encode())
c = lambda text, length: [i(byte) for byte in text.encode().ljust(length, b"\0")]
)" + lines + "'";
    const TestShellResult packed = TestShell_Run(command);
    EXPECT_EQ(packed.status, 0);
    return packed.output;
}

TEST(GuestMessages, AreReadAsPythonPacksThem) {
    XdrMessage<GuestNicProto> nics;
    ASSERT_TRUE(nics.Read(Pack("i(2); i(1); i(1); c(\"00:0c\", 18)\n"
                               "i(1); i(0); i(1); c(\"10.0.0.5\", 64); c(\"255.0.0.0\", 64)"),
                          xdr_GuestNicProto));
    const GuestNic& nic = *nics->GuestNicProto_u.v2->nics.nics_val;
    EXPECT_STREQ(nic.macAddress, "00:0c");
    EXPECT_STREQ(nic.addresses.addresses_val->address, "10.0.0.5");
    EXPECT_FALSE(nics.Read(Pack("i(1); i(1); i(0)"), xdr_GuestNicProto));

    // The optional parts of the newer list.
    ASSERT_TRUE(nics.Read(Pack("i(3); i(1); i(1); s(\"00:0c\"); i(1)\n"
                               "i(1); o(bytes([10, 0, 0, 5])); i(24); i(1); i(4); i(0)\n"
                               "i(0); i(0); i(0); i(0)\n"
                               "i(0); i(1); i(1); s(\"host\"); i(0); i(0); i(0); i(0); i(0); i(0)"),
                          xdr_GuestNicProto));
    const NicInfoV3& info = *nics->GuestNicProto_u.v3;
    EXPECT_EQ(*info.nics.nics_val->addresses.addresses_val->origin, ORIGIN_DHCP);
    EXPECT_STREQ(*info.dns->hostName, "host");

    XdrMessage<UnityWindowContentsChunk> chunk;
    const std::string pack = "i(1); i(1); i(7); i(0); o(bytes(";
    EXPECT_TRUE(chunk.Read(Pack(pack + "49152))"), xdr_UnityWindowContentsChunk));
    EXPECT_FALSE(chunk.Read(Pack(pack + "49153))"), xdr_UnityWindowContentsChunk));
}

TEST(GuestMessages, AreWrittenAsPythonPacksThem) {
    char action[] = "open";
    char target[] = "file";
    char first[] = "a";
    char second[] = "bcdef";
    char* locations[] = {first, second};
    GHIShellActionV1 record = {
        .actionURI = action, .targetURI = target, .locations = {2, locations}};
    GHIShellAction message = {.ver = GUEST_MESSAGE_V1, .GHIShellAction_u = {.v1 = &record}};
    std::string bytes = "command ";
    ASSERT_TRUE(Xdr_Append(&bytes, xdr_GHIShellAction, &message));
    EXPECT_EQ(bytes, "command " + Pack("i(1); i(1); s(\"open\"); s(\"file\"); i(2); s(\"a\"); "
                                       "s(\"bcdef\")"));
    std::vector<char*> many(33, first);
    record.locations = {33, many.data()};
    EXPECT_FALSE(Xdr_Append(&bytes, xdr_GHIShellAction, &message));
}

TEST(GuestMessages, FileInfoIsChecked) {
    using namespace std::string_literals;
    const struct {
        std::string answer;
        int icons;  // -1: refused
    } kCases[] = {
        {"name\0"s
         "0\0"s,
         0},
        {"name\0"s
         "1\0"s
         "1\0"s
         "2\0"s
         "8\0"s
         "01234567\0"s,
         1},
        {"name\0"s
         "1\0"s
         "1\0"s
         "2\0"s
         "7\0"s
         "0123456\0"s,
         -1},
        {"name\0"s
         "1\0"s
         "1\0"s
         "2\0"s
         "8\0"s
         "0123456\0"s,
         -1},
        {"name\0"s
         "1\0"s
         "65536\0"s
         "65536\0"s
         "0\0"s
         "\0"s,
         -1},
        {"name\0"s
         "21\0"s,
         -1},
        {"name\0"s
         "+0\0"s,
         -1},
        {"name\0"s
         "0\0"s
         "x"s,
         -1},
        {"\0"s
         "0\0"s,
         -1},
        {"name"s, -1},
        {""s, -1},
    };
    for (const auto& test : kCases) {
        const std::optional<GuestFileInfo> info = GuestFileInfo_ParseReply(test.answer);
        EXPECT_EQ(info ? static_cast<int>(info->icons.size()) : -1, test.icons) << test.answer;
    }
}

}  // namespace
