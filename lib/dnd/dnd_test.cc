// Clipboards, and messages in the three ways in which guests put them.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "lib/dnd/dndClipboard.h"
#include "lib/dnd/dndRpc.h"
#include "lib/dnd/fileBlock.h"
#include "lib/dnd/uriList.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"

// Checks the clipboard store, the three protocol versions, the reader of URI lists and the file
// blocking. The clock is defined here, so time stands still until a test moves nowNs. For the
// protocols, Wire stands in for the transport: it only records what is sent, and a test hands
// packets on by calling the listener. Messages that come out of an object made by Create gather in
// heard until Hear or the test empties it.
static uint64_t nowNs = 0;
uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// Takes a std::string so that zero bytes survive, provided that the literal has the suffix s;
// without it the text ends at the first zero.
Bytes B(const std::string& text) { return {text.begin(), text.end()}; }
std::string S(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }

// ---- Clipboards --------------------------------------------------------------------------------

TEST(DnDClipboard, MakesRoomForWhatIsNew) {
    DnDClipboard clipboard;
    EXPECT_TRUE(clipboard.SetItem(DND_FORMAT_IMAGE, Bytes(3 << 20)));
    // 3 MiB and 2 MiB don't fit together, so the older image has to go.
    EXPECT_TRUE(clipboard.SetItem(DND_FORMAT_TEXT, Bytes(2 << 20, 'x')));
    EXPECT_FALSE(clipboard.ItemExists(DND_FORMAT_IMAGE));
    EXPECT_TRUE(clipboard.ItemExists(DND_FORMAT_TEXT));
    // A lone 0xFF is not valid UTF-8, which matters for text but not for RTF.
    EXPECT_FALSE(clipboard.SetItem(DND_FORMAT_TEXT, B("\xFF")));
    EXPECT_TRUE(clipboard.SetItem(DND_FORMAT_RTF, B("\xFF")));
    EXPECT_FALSE(clipboard.SetItem(DND_FORMAT_RTF, Bytes(kDnDClipboardMaxSize)));
    // Formats run from 1 to 10. The second call is made only if the first is refused, so both must
    // be refused to pass.
    EXPECT_FALSE(clipboard.SetItem(11, {}) || clipboard.SetItem(0, {}));
    // A refused item leaves no older one behind: the 2 MiB of text and the one byte of RTF are
    // gone too.
    EXPECT_TRUE(clipboard.IsEmpty());
}

TEST(DnDClipboard, IsReadFromBytes) {
    DnDClipboard clipboard;
    clipboard.SetItem(DND_FORMAT_TEXT, B("text"));
    clipboard.SetItem(DND_FORMAT_RTF, B("rtf"));
    clipboard.isChanged = false;
    const Bytes whole = clipboard.Serialize();
    // The count, ten records of five bytes whether filled or not, the seven bytes of "text" and
    // "rtf", and one byte at the end.
    EXPECT_EQ(whole.size(), 4u + 10 * 5 + 7 + 1);
    Bytes many = whole;
    // Only the low byte of the count is changed. 20 must not lead past the ten formats there are,
    // and 1 means that no item follows.
    many[0] = 20;
    Bytes none = whole;
    none[0] = 1;
    const struct {
        const char* what;
        Bytes bytes;
        bool ok;
        size_t size;
    } cases[] = {
        {"as written", whole, true, 7},
        {"more formats than there are", many, true, 7},
        {"no formats", none, true, 0},
        {"cut off in the last item",
         {whole.begin(), whole.begin() + 4 + 5 + 4 + 5 + 5 + 2},
         false,
         0},
        {"nothing", {}, false, 0},
    };
    for (const auto& test : cases) {
        DnDClipboard read;
        // The old image must vanish in each case, even when reading fails: a size of 7 rather than
        // 10 shows it, and 0 rather than 3.
        read.SetItem(DND_FORMAT_IMAGE, B("old"));
        EXPECT_EQ(read.Unserialize(test.bytes), test.ok) << test.what;
        EXPECT_EQ(read.TotalSize(), test.size) << test.what;
    }
}

TEST(DnDClipboard, LosesWhatIsNotAllowed) {
    DnDClipboard clipboard;
    // One byte for each format makes TotalSize the number of formats that are left.
    for (uint32_t format = 1; format <= 7; ++format) {
        clipboard.SetItem(format, B("x"));
    }
    EXPECT_FALSE(clipboard.FilterByCaps(DND_CAP_CP_TEXT));
    EXPECT_EQ(clipboard.TotalSize(), 2u);  // the text, and a format that nobody judges
    EXPECT_TRUE(clipboard.ItemExists(DND_FORMAT_TEXT));
}

// ---- Messages ----------------------------------------------------------------------------------

struct Wire : DnDCPTransport {
    // There is one listener whatever the kind, so a second object on the same Wire would take the
    // place of the first.
    void SetListener(DnDCPKind, Listener newListener) override { listener = newListener; }
    bool Transmit(DnDCPKind, std::span<const uint8_t> packet) override {
        sent.emplace_back(packet.begin(), packet.end());
        return true;
    }
    // Expects exactly one packet. If there is none, the test fails but gets 100 zero bytes, so
    // that its reads at fixed places stay in range.
    Bytes Take() {
        EXPECT_EQ(sent.size(), 1u);
        const Bytes packet = sent.empty() ? Bytes(100) : sent[0];
        sent.clear();
        return packet;
    }
    std::string TakeTexts() {
        std::string texts;
        for (const Bytes& packet : std::exchange(sent, {})) {
            texts += S(packet) + ";";
        }
        return texts;
    }

    Listener listener;
    std::vector<Bytes> sent;
};

class DnDRpc : public testing::Test {
  protected:
    // The callback holds this fixture, and the object holds the wire, so both must outlive what is
    // returned. Objects local to a test, declared after their Wire, do that.
    std::unique_ptr<DnDCPRpc> Create(int version, Wire* wire, DnDCPKind kind = DnDCPKind::DnD) {
        return DnDCPRpc_Create(version, wire, kind,
                               [this](const DnDCPMessage& message) { heard.push_back(message); });
    }
    // The index counts u32 words, not bytes: in version 4, word 4 is the status and word 11 the
    // size of all data.
    uint32_t Word(const Bytes& packet, size_t index) {
        return HgfsReader(std::span(packet).subspan(index * 4)).Take<uint32_t>();
    }
    // What was heard last, as its command, session and data.
    std::string Hear() {
        // Tells all messages since the last call, not just one, and empties the list.
        std::string text;
        for (const DnDCPMessage& message : std::exchange(heard, {})) {
            text += DnDCP_GetCommandName(message.command) + " "s + std::to_string(message.session) +
                    " " + S(message.data) + ";";
        }
        return text;
    }

    Wire wire;
    std::vector<DnDCPMessage> heard;
};

TEST_F(DnDRpc, CarryLargeDataInPieces) {
    for (const int version : {3, 4}) {
        // For version 3 these are the packet's header, the message's own 13 bytes and the length
        // of its one argument. That leaves 65,399 bytes of data for a full packet, and 65,380 in
        // version 4.
        const size_t header = version == 3 ? 20 + 13 + 4 : 56;
        const size_t most = 65'436 - header;
        Wire far;
        const auto sender = Create(version, &wire);
        const auto receiver = Create(version, &far);
        const auto send = [&](size_t size) {
            // Version 3 has other numbers for the guest's messages, so only the way is compared.
            return sender->Send({.command = DND_CMD_SRC_DRAG_BEGIN, .data = Bytes(size, 'x')});
        };
        EXPECT_TRUE(send(most));
        EXPECT_EQ(wire.Take().size(), 65'436u) << version;
        EXPECT_TRUE(send(most * 2 + 100));
        int pieces = 0;
        // Each round carries one piece over and the request for the next one back, which makes the
        // sender put another piece on the wire. The last piece brings no request, and the loop
        // ends.
        for (; !wire.sent.empty(); ++pieces) {
            far.listener(kDnDCPPeer, wire.Take());
            if (!far.sent.empty()) {
                wire.listener(kDnDCPPeer, far.Take());
            }
        }
        EXPECT_EQ(pieces, 3) << version;
        if (version == 4) {
            ASSERT_EQ(heard.size(), 1u);
            EXPECT_EQ(heard[0].data, Bytes(most * 2 + 100, 'x'));
            // Version 4 writes its own number into param 1 of this command.
            EXPECT_EQ(heard[0].params[1], 4u);
        }
    }
}

TEST_F(DnDRpc, LargeMessagesOfVersion3WaitForEachOther) {
    const auto rpc = Create(3, &wire);
    const DnDCPMessage large = {.command = DND_CMD_SRC_DRAG_BEGIN, .data = Bytes(100'000)};
    EXPECT_TRUE(rpc->Send(large));
    // Nobody asks for the second piece, so the first message stays unfinished. It blocks another
    // at two seconds but no longer at exactly three, and the refused attempt doesn't start the
    // time anew.
    nowNs += 2'000'000'000;
    EXPECT_FALSE(rpc->Send(large));
    nowNs += 1'000'000'000;
    EXPECT_TRUE(rpc->Send(large));
}

TEST_F(DnDRpc, Version4RefusesWhatIsMalformed) {
    const auto rpc = Create(4, &wire);
    // Unchanged, this would be a valid message without data, so each case below is judged by its
    // one change alone.
    Bytes good(56);
    good[0] = 0xF0;
    const auto with = [&](size_t word, uint32_t value) {
        Bytes packet = good;
        for (size_t i = 0; i < 4; ++i) {
            packet[word * 4 + i] = static_cast<uint8_t>(value >> (8 * i));
        }
        return packet;
    };
    // In order: a header cut short, a byte that no size accounts for, too much data in all, an
    // offset past the end, data that are missing, a huge offset, a large message begun, and
    // nothing at all.
    for (const Bytes& packet :
         {Bytes(55), Bytes(57), with(11, (4 << 20) + 1), with(12, 1), with(13, 1),
          with(12, 0xFFFFFFFF), with(11, 70'000 | 0u), Bytes()}) {
        wire.listener(kDnDCPPeer, packet);
        // The last but one begins a large message without data, which is asked for.
        const Bytes answer = wire.Take();
        if (packet.size() == 56 && Word(packet, 11) == 70'000) {
            EXPECT_EQ(Word(answer, 0), DNDCP_CMD_REQUEST_NEXT);
        } else {
            EXPECT_EQ(Word(answer, 0), DNDCP_CMP_REPLY);
            EXPECT_EQ(Word(answer, 4), DNDCP_STATUS_MALFORMED);
        }
    }
    EXPECT_TRUE(heard.empty());
}

TEST_F(DnDRpc, Version3KnowsNumbers) {
    const auto rpc = Create(3, &wire);
    // The list holds one argument whatever count says, which lets a test state a wrong count.
    const auto receive = [&](uint32_t number, uint32_t count, const std::string& argument) {
        Bytes list;
        HgfsWriter(&list).Put(static_cast<uint32_t>(argument.size())).Text(argument);
        Bytes message = {3};
        HgfsWriter(&message).Put(number).Put(count).Put(static_cast<uint32_t>(list.size()));
        message.insert(message.end(), list.begin(), list.end());
        const auto size = static_cast<uint32_t>(message.size());
        Bytes packet;
        HgfsWriter(&packet).Put<uint32_t>(1).Put<uint32_t>(1).Put(size).Put(size).Zeros(4);
        packet.insert(packet.end(), message.begin(), message.end());
        wire.listener(kDnDCPPeer, packet);
        return Hear();
    };
    // Params are counted from 1, so the position is 3, 4 and the leading 0 is unused. Session 7 is
    // not among the bytes sent, yet comes back with the next message heard.
    EXPECT_TRUE(rpc->Send({.command = DND_CMD_MOVE_MOUSE, .session = 7, .params = {0, 3, 4}}));
    const Bytes move = wire.Take();
    EXPECT_EQ(Bytes(move.begin() + 20, move.end()),
              (Bytes{3, 20, 0, 0, 0, 2, 0, 0, 0, 16, 0, 0, 0, 4, 0,
                     0, 0,  3, 0, 0, 0, 4, 0, 0, 0,  4, 0, 0, 0}));
    EXPECT_EQ(receive(15, 1, "root"), "DND_CMD_SRC_DROP_DONE 7 root;");
    EXPECT_EQ(receive(12, 1, ""), "");
    // Byte 21 follows the packet's 20 bytes and the version: the low byte of the reply's number.
    EXPECT_EQ(wire.Take()[21], 8);  // answered
    // Too many arguments, a number below the range, one above it, and a second argument that isn't
    // there.
    EXPECT_EQ(receive(15, 64, "root") + receive(0, 1, "") + receive(27, 1, "") + receive(15, 2, ""),
              "");
}

TEST_F(DnDRpc, Version2KnowsTexts) {
    const auto rpc = Create(2, &wire);
    // In version 2 the listener's first argument tells what kind of packet the text is.
    const auto receive = [&](DnDCPV2Packet packet, const std::string& text) {
        wire.listener(packet, B(text));
    };
    // Into the guest.
    Bytes list;
    HgfsWriter(&list).Zeros(8).Put<uint32_t>(6).Put<uint32_t>(0).Text("a.txt\n");
    DnDClipboard clipboard;
    clipboard.SetItem(DND_FORMAT_FILE_LIST, list);
    EXPECT_TRUE(rpc->Send(
        {.command = DND_CMD_SRC_DRAG_BEGIN, .session = 5, .data = clipboard.Serialize()}));
    EXPECT_EQ(wire.TakeTexts(), "dnd.data.set CF_HDROP a.txt\0;dnd.enter 1 CF_HDROP;"s);
    // The answer is heard although the guest has sent nothing yet.
    EXPECT_EQ(Hear(), "DND_CMD_SRC_DRAG_BEGIN_DONE 5 ;");
    const DnDCPMessage drop = {.command = DND_CMD_SRC_DROP, .session = 5, .params = {0, 1, 2}};
    // A drop fails until the guest has told its file root, which is then reported as the place of
    // the drop.
    EXPECT_FALSE(rpc->Send(drop));  // where to?
    receive(DNDCP_V2_FILE_ROOT, "enable\0/tmp"s);
    wire.sent.clear();
    EXPECT_TRUE(rpc->Send(drop));
    EXPECT_EQ(wire.TakeTexts(), "dnd.data.set CF_HDROP a.txt\0;dnd.drop 1 2;"s);
    EXPECT_EQ(Hear(), "DND_CMD_SRC_DROP_DONE 5 /tmp;");

    // Onto the host, a name at a time.
    receive(DNDCP_V2_SET_DATA, "CF_HDROP names");
    receive(DNDCP_V2_ENTER, "1");
    receive(DNDCP_V2_NEXT_FILE, "b\0/home/b"s);
    // The second request is the one that "|end|" answers; only then is the drag reported.
    EXPECT_EQ(wire.TakeTexts(), "dnd.data.get.file;dnd.data.get.file;");
    receive(DNDCP_V2_NEXT_FILE, "|end|\0"s);
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(heard[0].command, DND_CMD_DEST_DRAG_ENTER);
    ASSERT_TRUE(clipboard.Unserialize(heard[0].data));
    // After eight zero bytes come the sizes of both lists, 6 for "names" with its zero and 11 for
    // the paths: a length of 7 in four bytes, then "/home/b".
    EXPECT_EQ(S(*clipboard.GetItem(DND_FORMAT_FILE_LIST)),
              "\0\0\0\0\0\0\0\0\6\0\0\0\013\0\0\0names\0\7\0\0\0/home/b"s);
}

TEST_F(DnDRpc, ChangedPacketsDoNoHarm) {
    // The fixed seed gives the same numbers on each run, so a failure can be repeated.
    std::minstd_rand random(1);
    DnDClipboard clipboard;
    clipboard.SetItem(DND_FORMAT_TEXT, B("text"));
    for (const int version : {2, 3, 4}) {
        Wire far;
        const auto sender = Create(version, &far);
        const auto receiver = Create(version, &wire);
        for (int i = 0; i < 20'000; ++i) {
            far.sent.clear();
            const uint32_t command = random() % 2 == 0 ? 1000 + random() % 22 : 2000 + random() % 6;
            (void)sender->Send({.command = command, .data = clipboard.Serialize()});
            Bytes packet = far.sent.empty() ? Bytes(random() % 100) : far.sent[0];
            // Up to four bytes change. Two thirds of the new values are below 8, so that many
            // packets stay plausible enough to get past the first checks.
            for (uint32_t changes = random() % 5; changes > 0 && !packet.empty(); --changes) {
                packet[random() % packet.size()] =
                    static_cast<uint8_t>(random() % 3 == 0 ? random() : random() % 8);
            }
            // One packet in eight is cut by a random length, possibly down to nothing.
            packet.resize(packet.size() - (random() % 8 == 0 ? random() % (packet.size() + 1) : 0));
            wire.listener(version == 2 ? random() % 30 : kDnDCPPeer, packet);
            wire.sent.clear();
            for (const DnDCPMessage& message : std::exchange(heard, {})) {
                // The clipboard read here is also what the next message carries, so damage builds
                // up over the rounds.
                clipboard.Unserialize(message.data);
                EXPECT_LT(clipboard.TotalSize(), kDnDClipboardMaxSize);
            }
        }
    }
}

// ---- What desktops give ------------------------------------------------------------------------

TEST(DnDUriList, IsReadAsPythonWritesIt) {
    // Needs python3. The escapes are left to Python, as the C++ string is raw, and lines end both
    // with and without a carriage return.
    const std::string command = R"(python3 -c '
from urllib.parse import quote
for name in ["/tmp/a b", "/tmp/Stra\u00dfe 100%", "/tmp/#?&+;", "/tmp/\n"]:
    print("file://" + quote(name), end="\r\n")
print("file:/tmp/short\nsmb://host/share\nhttp://no")')";
    const std::string list = TestShell_Run(command).output;
    std::vector<std::string> files;
    size_t index = 0;
    while (const std::optional<std::string> file = DnD_UriListGetNextFile(list, &index)) {
        files.push_back(*file);
    }
    EXPECT_THAT(files, ElementsAre("/tmp/a b", "/tmp/Stra\u00DFe 100%", "/tmp/#?&+;", "/tmp/\n",
                                   "/tmp/short", "smb://host/share"));
    // The unknown scheme stops the reading, and the index stays at its start.
    EXPECT_EQ(list.substr(index), "http://no\n");
}

TEST(DnDFileBlock, WritesRequestsToItsDevice) {
    const TestDirectory directory;
    const std::string device = directory.Path("dev");
    // An ordinary file plays the device; this text is what setup takes for the FUSE one.
    std::ofstream(device) << "I am VMBLOCK-FUSE" << '\0';
    DnDBlockControl control;
    // Before setup there is nothing to unblock, which counts as success.
    EXPECT_TRUE(DnD_RemoveBlock(control, "/tmp/x"));
    DnD_SetupBlockingFromFd(Descriptor(open(device.c_str(), O_RDWR)), &control);
    EXPECT_TRUE(control.isFuse);
    EXPECT_TRUE(DnD_AddBlock(control, "/tmp/x"));
    EXPECT_FALSE(DnD_AddBlock(control, std::string(4096, 'x')));
    EXPECT_EQ(errno, ENAMETOOLONG);
    std::string written;
    std::getline(std::ifstream(device), written, '\0');
    // Only the beginning is compared, since bytes of the old text may follow it.
    EXPECT_EQ(written.substr(0, 7), "a/tmp/x");
    EXPECT_TRUE(DnD_RemoveBlock(control, std::string(4095, 'x')));
    // The letter and 4,095 bytes of path make 4,096, so the request was written from the start of
    // the file again, and without a closing zero.
    EXPECT_EQ(std::filesystem::file_size(device), 4096u);
    EXPECT_TRUE(DnD_UninitializeBlocking(&control));
}

}  // namespace
