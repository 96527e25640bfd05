// A user interface, played by a client of the tree database, shares its clipboard and files with
// the user of a Linux guest.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "lib/dnd/dndClipboard.h"
#include "lib/dnd/dndRpc.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/vmdbpoll/onPoll.h"
#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/vmdbClient.h"

namespace {

using namespace std::string_literals;
using Bytes = std::vector<uint8_t>;

// The user interface's end of the clipboard.
class Desktop : public DnDCPTransport {
  public:
    explicit Desktop(VmdbClient* client) : client_(client) {}

    void SetListener(DnDCPKind, Listener listener) override { listener_ = listener; }
    bool Transmit(DnDCPKind, std::span<const uint8_t> packet) override {
        return Give("qev/copypaste/hg/cmd/##", "send",
                    {{"data", {packet.begin(), packet.end()}}}) == "done";
    }
    // Waits for a packet.
    void Receive() {
        std::string element;
        EXPECT_EQ(Give("qev/copypaste/gh/cmd/##", "recv", {}, &element), "done");
        Bytes packet;
        EXPECT_GE(Vmdb_GetBinary(client_->Ctx(), element + "op/recv/out/data", &packet), 0);
        listener_(kDnDCPPeer, packet);
    }

    // Carries out a command, and returns how it has ended.
    std::string Give(const std::string& array, const std::string& name,
                     const std::vector<std::pair<std::string, Bytes>>& arguments,
                     std::string* element = nullptr) {
        VmdbCtx* const context = client_->Ctx();
        std::string command;
        EXPECT_GE(Vmdb_NewArrayIndex(context, array, &command), 0);
        EXPECT_EQ(Vmdb_BeginTransaction(context), 0);
        EXPECT_GE(Vmdb_Set(context, command + "op", name), 0);
        for (const auto& [argument, value] : arguments) {
            const std::string path = command + "op/" + name + "/in/" + argument;
            EXPECT_GE(argument == "hostStagingDir"
                          ? Vmdb_Set(context, path, std::string(value.begin(), value.end()))
                          : Vmdb_SetBinary(context, path, value),
                      0)
                << argument;
        }
        EXPECT_EQ(Vmdb_EndTransaction(context, VmdbEnd::Commit), 0);
        if (element != nullptr) {
            *element = command;
        }
        for (int turn = 0; turn < 100; ++turn) {
            const std::string status = client_->Get(command + "status");
            if (status == "done" || status == "error") {
                return status;
            }
            int32_t waitMs = 100;
            VmdbOnPoll_LoopFor(&waitMs);
        }
        return "nothing";
    }

  private:
    VmdbClient* const client_;
    Listener listener_;
};

Bytes ToBytes(const std::string& text) { return {text.begin(), text.end()}; }

TEST(LinuxDesktop, SharesClipboardAndFiles) {
    SKIP_WITHOUT_LINUX();
    SKIP_WITHOUT_CLIENT_DIRECTORY();
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools);
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}) && guest.AwaitShell());
    guest.StartTools();
    VmdbClient client;
    ASSERT_TRUE(client.Connect(guest.Path("vm.qev")));
    Desktop desktop(&client);
    std::vector<DnDCPMessage> heard;
    const auto rpc =
        DnDCPRpc_Create(4, &desktop, DnDCPKind::CopyPaste,
                        [&](const DnDCPMessage& message) { heard.push_back(message); });
    EXPECT_EQ(guest.Run("guestTools clipboard"), "1 \n1 \n1 4\n1 \n");
    desktop.Receive();
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(heard[0].command, DNDCP_CMD_PING_REPLY);

    DnDClipboard clipboard;
    clipboard.SetItem(DND_FORMAT_TEXT, ToBytes("from the host"));
    EXPECT_TRUE(rpc->Send({.command = CP_CMD_SEND_CLIPBOARD, .data = clipboard.Serialize()}));
    EXPECT_EQ(guest.Run("until [ -e /tmp/clipboard ]; do sleep 0.1; done; cat /tmp/clipboard"),
              "from the host");
    guest.Run("echo -n 'from the guest' >/tmp/clipboard");
    EXPECT_TRUE(rpc->Send({.command = CP_CMD_REQUEST_CLIPBOARD}));
    desktop.Receive();
    ASSERT_EQ(heard.size(), 2u);
    EXPECT_EQ(heard[1].command, CP_CMD_RECV_CLIPBOARD);
    ASSERT_TRUE(clipboard.Unserialize(heard[1].data));
    EXPECT_EQ(*clipboard.GetItem(DND_FORMAT_TEXT), ToBytes("from the guest"));

    guest.Run("mkdir -p /tmp/out/dir /tmp/in && head -c 300000 /dev/urandom >/tmp/out/dir/file");
    const TestDirectory staging;
    const std::string name = "root\0tmp\0out\0dir"s;
    Bytes names;
    HgfsWriter(&names).Put(static_cast<uint32_t>(name.size())).Text(name);
    EXPECT_EQ(
        desktop.Give("qev/dnd/gh/cmd/##", "getData",
                     {{"hostStagingDir", ToBytes(staging.Path() + "/")}, {"remoteFiles", names}}),
        "done");
    EXPECT_EQ(desktop.Give("qev/dnd/hg/cmd/##", "sendFiles",
                           {{"localFiles", ToBytes(staging.Path("dir") + '\0')},
                            {"remoteFiles", ToBytes("copy\0"s)},
                            {"guestFileRoot", ToBytes("root\0tmp\0in"s)}}),
              "done");
    EXPECT_EQ(guest.Run("cmp /tmp/out/dir/file /tmp/in/copy/file"), "");
    guest.PowerOff();
}

}  // namespace
