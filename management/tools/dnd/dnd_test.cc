// Drags, clipboards and files between a user interface, which writes its commands into the tree
// database, and a guest's tools at the other end of guest RPC.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "lib/dnd/dndClipboard.h"
#include "lib/dnd/dndRpc.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/vmdbpoll/onPoll.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/testing/modules.h"
#include "qev/main/testing/ownTree.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

struct Command {
    GuestRpcHandler handler;
    void* data;
};
// Keyed by command name. Registering a name again replaces its entry, which matters because
// unregistering does nothing here: a later test that powers on finds its own module's handlers.
std::map<std::string, Command> commands;
struct Sent {
    std::string message;
    GuestRpcDoneFn done;
    void* data;
};
std::vector<Sent> sent;
// The module's monotonic clock. It stands still until a test moves it, so timeouts can be tried
// without waiting.
uint64_t nowNs = 0;

}  // namespace

void GuestRpc_RegisterCommand(GuestRpcRow, const char*, const char* command,
                              GuestRpcHandler handler, void* data) {
    commands[command] = {handler, data};
}
void GuestRpc_UnregisterCommand(GuestRpcRow) {}
// Records the message instead of sending it. The id is the list's length after the addition, so it
// is at least 1; zero would tell the transports that sending had failed.
GuestRpcMessageId GuestRpc_SendTCLOMsg(const std::string&, std::string_view message, uint64_t,
                                       GuestRpcDoneFn done, void* data) {
    sent.push_back({std::string(message), done, data});
    return sent.size();
}
// Finished commands stay, for the test to see: it has no database of its own.
VmdbError Vmdb_LocalArrayUnset(VmdbCtx*, std::string_view, VmdbCommands) { return VMDB_SUCCESS; }
static void (*clientLost)(const std::string& client);
void QEVVmdb_OnClientLost(void (*lost)(const std::string& client)) { clientLost = lost; }
uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }
static bool isProduct = false;  // one whose users are asked before files are replaced
bool ProductState_IsProduct(uint32_t) { return isProduct; }
// The tools' module isn't there.
void Tools_SetOption(const std::string&, const std::string&) {}
bool PolicyQEV_IsDragDropAllowed() { return true; }

namespace {

namespace fs = std::filesystem;

// The guest's side of file sharing: one share called root, over a temporary directory. The guest
// name root, home, dir, joined by null characters, means home/dir in there.
class GuestFiles : public HgfsShareSource {
  public:
    std::optional<HgfsShare> Find(std::string_view name) const override {
        return name == "root" ? std::optional(HgfsShare{"root", directory.Path(), true, true, 0})
                              : std::nullopt;
    }
    std::vector<std::string> Names() const override { return {"root"}; }

    TestDirectory directory;
};

// An end of the wire: what one of the peers has of the messages.
struct Peer : DnDCPTransport {
    void SetListener(DnDCPKind kind, Listener listener) override { listeners[kind] = listener; }
    bool Transmit(DnDCPKind kind, std::span<const uint8_t> packet) override {
        transmit(kind, packet);
        return true;
    }

    std::map<DnDCPKind, Listener> listeners;
    std::function<void(DnDCPKind, std::span<const uint8_t>)> transmit;
};

class DnDModule : public testing::Test {
  protected:
    void SetUp() override {
        PollDefault_Init();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        sent.clear();
        nowNs = 0;
        ownTreePoll = VmdbOnPoll_CreateForClass(PollMaskMain);
        tree = QEVVmdb_AllocCtx();
        // The user interface sends by writing a send command with the packet as its input. Give
        // lets the module run before it returns, so the status must already be done.
        ui.transmit = [this](DnDCPKind kind, std::span<const uint8_t> packet) {
            const std::string command = Give(Array(kind, "hg"), "send", [&](const std::string& in) {
                return Vmdb_SetBinary(tree.get(), in + "data", packet);
            });
            EXPECT_EQ(Get(command + "status"), "done");
        };
        // The guest sends by calling the registered handler. That handler merely queues the packet
        // for the main thread, so without Settle the module would not have seen it when Tell
        // returns.
        guest.transmit = [](DnDCPKind kind, std::span<const uint8_t> packet) {
            const Command& command = commands.at(Name(kind));
            std::string reply;
            EXPECT_TRUE(command.handler(
                command.data, {}, {reinterpret_cast<const char*>(packet.data()), packet.size()},
                &reply));
            Settle();
        };
    }
    // Goes from the users to what they use: the ends and the tree before the module, the poll loop
    // last. The power-off must bear being repeated, since CopiesEndWithTheMachine has already done
    // it.
    void TearDown() override {
        uiEnd.clear();
        guestEnd.clear();
        tree.reset();
        PowerOffModule("DnD");
        Settle();
        ownTreePoll.reset();
        ConfigDB_Exit();
        Poll_Exit();
    }
    // Starts the module for a guest of the given version. Both ends are made for version 4
    // regardless; with an old guest the guest's ends stay unused and the test reads the raw
    // messages instead.
    void PowerOn(int32_t version = 4) {
        ASSERT_TRUE(PowerOnModule("DnD"));
        DnD_SetGuestVersion(version);
        Settle();
        // The order counts: Tell picks an end by its index, 0 for drags and 1 for the clipboard.
        for (const DnDCPKind kind : {DnDCPKind::DnD, DnDCPKind::CopyPaste}) {
            uiEnd.push_back(DnDCPRpc_Create(
                4, &ui, kind, [this](const DnDCPMessage& message) { uiHeard.push_back(message); }));
            guestEnd.push_back(DnDCPRpc_Create(
                4, &guest, kind,
                [this](const DnDCPMessage& message) { guestHeard.push_back(message); }));
        }
        if (version == 4) {
            // A ping from the guest's two ends must bring one reply per kind to both sides.
            // Reading them here also empties the queues, so a test's first expectation sees just
            // its own messages.
            Tell(guestEnd, {.command = DNDCP_CMD_PING});
            EXPECT_EQ(AtUI(), "DNDCP_CMD_PING_REPLY 0;DNDCP_CMD_PING_REPLY 0;");
            EXPECT_EQ(AtGuest(), "DNDCP_CMD_PING_REPLY 0;DNDCP_CMD_PING_REPLY 0;");
        }
    }

    static std::string Name(DnDCPKind kind) {
        return kind == DnDCPKind::DnD ? "dnd.transport" : "copypaste.transport";
    }
    // For client 1, drags and direction hg this gives qev/dnd/hg/cmd/##1_, to which Give adds a
    // number. The client is read at each call, so a test can become another one midway.
    std::string Array(DnDCPKind kind, const std::string& direction) const {
        return (kind == DnDCPKind::DnD ? "qev/dnd/" : "qev/copypaste/") + direction + "/cmd/##" +
               client + "_";
    }
    static void Settle() {
        for (int i = 0; i < 5; ++i) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    }
    // Gives a command as the user interface does, and returns its element.
    template <typename Write>
    std::string Give(const std::string& array, const std::string& name, const Write& write) {
        const std::string command = array + std::to_string(++lastCommand) + "/";
        // One transaction, so that the module sees the operation together with its arguments. The
        // write function gets a prefix such as .../op/send/in/ and adds the names.
        EXPECT_GE(Vmdb_BeginTransaction(tree.get()), 0);
        EXPECT_GE(Vmdb_Set(tree.get(), command + "op", name), 0);
        EXPECT_GE(write(command + "op/" + name + "/in/"), 0);
        EXPECT_GE(Vmdb_EndTransaction(tree.get(), VmdbEnd::Commit), 0);
        Settle();
        return command;
    }
    std::string Get(const std::string& path) {
        std::string value;
        EXPECT_GE(Vmdb_Get(tree.get(), path, &value), 0) << path;
        return value;
    }

    using Ends = std::vector<std::unique_ptr<DnDCPRpc>>;
    // Commands below 1000 go over both kinds.
    static void Tell(const Ends& ends, const DnDCPMessage& message) {
        for (size_t i = 0; i < ends.size(); ++i) {
            // The thousands of the number choose the end: 1000 to 1999 go to index 0, drags, and
            // 2000 to 2999 to index 1, the clipboard.
            if (message.command < 1000 || message.command / 1000 == i + 1) {
                EXPECT_TRUE(ends[i]->Send(message));
            }
        }
    }
    // What the peers have heard, each as command and status.
    std::string Describe(std::vector<DnDCPMessage>* heard) {
        // Taking the list empties it, so an expectation covers what has come since the previous
        // one. Nothing heard gives an empty string.
        std::string text;
        for (const DnDCPMessage& message : std::exchange(*heard, {})) {
            text +=
                DnDCP_GetCommandName(message.command) + " "s + std::to_string(message.status) + ";";
            session = message.session;
            data = message.data;
        }
        return text;
    }
    // Fetches packets with recv commands until one finds nothing, and feeds them to the end of
    // their kind, which fills uiHeard. Drag messages therefore precede clipboard messages in the
    // result, whatever their order in time.
    std::string AtUI() {
        for (const DnDCPKind kind : {DnDCPKind::DnD, DnDCPKind::CopyPaste}) {
            while (true) {
                const std::string command = Give(Array(kind, "gh"), "recv",
                                                 [](const std::string&) { return VMDB_SUCCESS; });
                if (Get(command + "status") != "done") {
                    // No packet was there, so this command would go on waiting. It is taken back;
                    // the transport notices when the next packet comes, and queues that packet for
                    // a later recv.
                    EXPECT_GE(Vmdb_Unset(tree.get(), command), 0);
                    break;
                }
                std::vector<uint8_t> packet;
                EXPECT_GE(Vmdb_GetBinary(tree.get(), command + "op/recv/out/data", &packet), 0);
                ui.listeners[kind](kDnDCPPeer, packet);
            }
        }
        return Describe(&uiHeard);
    }
    std::string AtGuest() {
        for (const Sent& message : std::exchange(sent, {})) {
            for (const DnDCPKind kind : {DnDCPKind::DnD, DnDCPKind::CopyPaste}) {
                // Undoes the transport's framing: the command name and a space come off, the rest
                // is the packet. Messages with neither prefix, such as file requests, are dropped,
                // so a test that needs them must take them first.
                const std::string prefix = Name(kind) + " ";
                if (message.message.starts_with(prefix)) {
                    guest.listeners[kind](
                        kDnDCPPeer,
                        {reinterpret_cast<const uint8_t*>(message.message.data()) + prefix.size(),
                         message.message.size() - prefix.size()});
                }
            }
        }
        return Describe(&guestHeard);
    }

    // Answers requests for the guest's files, until nobody asks any more.
    void ServeFiles(int most = 1000) {
        std::vector<uint8_t> reply(65'536);
        // The limit can also stop a copy midway: with 2, two requests are answered and the next
        // one stays in the list.
        while (!sent.empty() && most-- > 0) {
            // Copied and removed before it is answered, because the answer can bring the copy's
            // next request into the same list.
            const Sent request = sent.front();
            sent.erase(sent.begin());
            ASSERT_TRUE(request.message.starts_with("f "));
            HgfsPacket packet = {
                .request = {reinterpret_cast<const uint8_t*>(request.message.data()) + 2,
                            request.message.size() - 2},
                .reply = reply,
                .data = {}};
            const size_t size = channel->Receive(&packet);
            request.done(request.data,
                         {.flags = GUESTRPC_ANSWERED,
                          .text = {reply.begin(), reply.begin() + static_cast<ptrdiff_t>(size)}});
            Settle();
        }
    }
    // Asks the module to fetch guest files into a directory, and returns the command.
    std::string GetData(const std::string& directory, const std::vector<std::string>& names,
                        bool asks = false) {
        std::vector<uint8_t> list;
        for (const std::string& name : names) {
            // A name follows its length in 32 bits: root, home and dir with two null characters
            // between them make 13 bytes.
            HgfsWriter(&list).Put(static_cast<uint32_t>(name.size())).Text(name);
        }
        return Give(Array(DnDCPKind::DnD, "gh"), "getData", [&](const std::string& in) {
            VMDB_TRY(Vmdb_Set(tree.get(), in + "hostStagingDir", directory));
            VMDB_TRY(Vmdb_SetBinary(tree.get(), in + "remoteFiles", list));
            VMDB_TRY(Vmdb_SetBool(tree.get(), in + "useCustomizedProgress", true));
            return Vmdb_SetBool(tree.get(), in + "useCustomizedQuestion", asks);
        });
    }

    Peer ui;
    Peer guest;
    Ends uiEnd;
    Ends guestEnd;
    std::vector<DnDCPMessage> uiHeard;
    std::vector<DnDCPMessage> guestHeard;
    uint32_t session = 0;  // of the last message that a peer has heard
    std::vector<uint8_t> data;
    std::unique_ptr<VmdbCtx> tree;
    int lastCommand = 0;
    std::string client = "1";

    // The server points to the files, and the channel comes from the server. Members are destroyed
    // in reverse order, so this order keeps them from outliving what they use.
    GuestFiles files;
    HgfsServer server{&files};
    std::unique_ptr<HgfsTransport> channel = server.Connect(0, 63'488);
};

// A clipboard with one item of 30 bytes, for tests where the format matters and the content
// doesn't. DragsIntoAnOldGuest, whose guest is sent the file names, builds a proper list.
std::vector<uint8_t> Clip(uint32_t format) {
    DnDClipboard clipboard;
    const std::vector<uint8_t> text(30, 'x');
    clipboard.SetItem(format, text);
    return clipboard.Serialize();
}

// Follows one drag from entering to the end of its file transfer, then checks when a new one may
// take over. An accepted drag is answered with status 4, one that meets a running session with 3.
// A running session still holds after 5 seconds and has given way after 11.
TEST_F(DnDModule, DragsIntoTheGuest) {
    PowerOn();
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    EXPECT_EQ(AtUI(), "DND_CMD_DEST_DRAG_ENTER_REPLY 4;");
    // Kept aside, because the next AtUI overwrites session with that of the refused reply.
    const uint32_t current = session;
    nowNs += 5'000'000'000;
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    EXPECT_EQ(AtUI(), "DND_CMD_DEST_DRAG_ENTER_REPLY 3;");  // the first one may still go on
    Tell(uiEnd, {.command = DND_CMD_DEST_SEND_CLIPBOARD,
                 .session = current,
                 .data = Clip(DND_FORMAT_FILE_LIST)});
    EXPECT_EQ(AtGuest(), "DND_CMD_SRC_DRAG_BEGIN 0;");
    Tell(guestEnd, {.command = DND_CMD_SRC_DRAG_BEGIN_DONE, .session = current});
    Tell(uiEnd, {.command = DND_CMD_DEST_DROP, .session = current});
    EXPECT_EQ(AtGuest(), "DND_CMD_SRC_DROP 0;");
    Tell(guestEnd, {.command = DND_CMD_SRC_DROP_DONE, .session = current, .data = {'/'}});
    EXPECT_EQ(AtUI(), "DND_CMD_REQUEST_FILES 0;");
    Tell(uiEnd, {.command = CP_CMD_REQUEST_CLIPBOARD});  // while files travel
    EXPECT_EQ(AtUI(), "DNDCP_CMP_REPLY 3;");
    Tell(uiEnd, {.command = DND_CMD_SEND_FILES_DONE, .session = current});
    EXPECT_EQ(AtGuest(), "DND_CMD_GET_FILES_DONE 0;");

    // A session that nobody ends gives way after a while.
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    nowNs += 11'000'000'000;
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    EXPECT_EQ(AtUI(), "DND_CMD_DEST_DRAG_ENTER_REPLY 4;DND_CMD_DEST_DRAG_ENTER_REPLY 4;");
}

TEST_F(DnDModule, DragsOntoTheHost) {
    PowerOn();
    Tell(uiEnd, {.command = DND_CMD_QUERY_EXITING, .params = {0, 0, 0, 0, 10, 20}});
    EXPECT_EQ(AtGuest(), "DND_CMD_QUERY_EXITING 0;");
    const uint32_t current = session;
    Tell(guestEnd, {.command = DND_CMD_DEST_DRAG_ENTER,
                    .session = current,
                    .data = Clip(DND_FORMAT_FILE_LIST)});
    EXPECT_EQ(AtUI(), "DND_CMD_SRC_DRAG_BEGIN 0;");
    Tell(uiEnd, {.command = DND_CMD_SRC_DROP, .session = current});
    EXPECT_EQ(AtGuest(), "DND_CMD_DEST_DROP 0;");
    Tell(uiEnd, {.command = DND_CMD_REQUEST_FILES, .session = current});
    Tell(uiEnd, {.command = DND_CMD_GET_FILES_DONE, .session = current});
    // The query names no session and begins a new one, whose number AtGuest stores in session. The
    // guest's answer under that number reaches the user interface; under the old number it earns
    // the guest a cancel.
    Tell(uiEnd, {.command = DND_CMD_QUERY_EXITING});
    EXPECT_EQ(AtGuest(), "DND_CMD_QUERY_EXITING 0;");
    Tell(guestEnd, {.command = DND_CMD_DRAG_NOT_PENDING, .session = session});
    EXPECT_EQ(AtUI(), "DND_CMD_DRAG_NOT_PENDING 0;");
    // Of another session.
    Tell(guestEnd, {.command = DND_CMD_DRAG_NOT_PENDING, .session = current});
    EXPECT_EQ(AtGuest(), "DND_CMD_SRC_CANCEL 0;");
}

// A forbidden direction is refused when the drag enters, a forbidden image cancels its drag, and
// forbidden text is taken out of a clipboard that still arrives. Text in the other direction
// passes.
TEST_F(DnDModule, SettingsForbidDirectionsAndFormats) {
    for (const char* key :
         {"dnd.HG.disable", "dnd.GHImage.disable", "copyPaste.GHPlainText.disable"}) {
        ConfigDB_SetBool(true, "isolation.tools.%s", key);
    }
    PowerOn();
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    EXPECT_EQ(AtUI(), "DND_CMD_DEST_DRAG_ENTER_REPLY 1;");
    Tell(uiEnd, {.command = DND_CMD_QUERY_EXITING});
    EXPECT_EQ(AtGuest(), "DND_CMD_QUERY_EXITING 0;");
    Tell(guestEnd,
         {.command = DND_CMD_DEST_DRAG_ENTER, .session = session, .data = Clip(DND_FORMAT_IMAGE)});
    EXPECT_EQ(AtGuest() + AtUI(), "DND_CMD_SRC_CANCEL 0;");

    Tell(uiEnd, {.command = CP_CMD_SEND_CLIPBOARD, .data = Clip(DND_FORMAT_TEXT)});
    EXPECT_EQ(AtGuest(), "CP_CMD_RECV_CLIPBOARD 0;");
    Tell(uiEnd, {.command = CP_CMD_REQUEST_CLIPBOARD});
    EXPECT_EQ(AtGuest(), "CP_CMD_REQUEST_CLIPBOARD 0;");
    Tell(guestEnd,
         {.command = CP_CMD_SEND_CLIPBOARD, .session = session, .data = Clip(DND_FORMAT_TEXT)});
    EXPECT_EQ(AtUI(), "CP_CMD_RECV_CLIPBOARD 0;");
    // AtUI has just stored the message's payload in data. Its single item was forbidden, so an
    // empty clipboard is left.
    DnDClipboard clipboard;
    EXPECT_TRUE(clipboard.Unserialize(data));
    EXPECT_TRUE(clipboard.IsEmpty());
}

// An old guest exchanges text commands instead of packets, while the user interface still speaks
// version 4. The test plays the guest by hand and compares the literal messages it is sent.
TEST_F(DnDModule, DragsIntoAnOldGuest) {
    PowerOn(2);
    const auto ask = [](const std::string& command, const std::string& arguments) {
        std::string reply;
        const bool ok =
            commands.at(command).handler(commands.at(command).data, {}, arguments, &reply);
        Settle();
        return (ok ? "ok " : "failed ") + reply;
    };
    // These are outcomes of TakeReady. The last argument needs the s suffix, or the string would
    // end at the null character inside the directory.
    EXPECT_EQ(ask("dnd.ready", ""), "failed Must specify ready flag");
    EXPECT_EQ(ask("dnd.ready", "enable"), "failed Must specify guest staging directory");
    EXPECT_EQ(ask("dnd.ready", "enable x\0/tmp"s), "ok ");

    std::vector<uint8_t> list;
    // The 6 is the length of the text after it, five characters and a newline. In the messages to
    // the guest the newline has become a null character.
    HgfsWriter(&list).Zeros(8).Put<uint32_t>(6).Put<uint32_t>(0).Text("a.txt\n");
    DnDClipboard clipboard;
    clipboard.SetItem(DND_FORMAT_FILE_LIST, list);
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    EXPECT_EQ(AtUI(), "DND_CMD_DEST_DRAG_ENTER_REPLY 4;");
    Tell(uiEnd, {.command = DND_CMD_DEST_SEND_CLIPBOARD,
                 .session = session,
                 .data = clipboard.Serialize()});
    Tell(uiEnd, {.command = DND_CMD_DEST_DROP, .session = session, .params = {0, 3, 4}});
    EXPECT_EQ(AtUI(), "DND_CMD_REQUEST_FILES 0;");
    Tell(uiEnd, {.command = DND_CMD_SEND_FILES_DONE, .session = session});
    std::string texts;
    for (const Sent& message : std::exchange(sent, {})) {
        texts += message.message + ";";
    }
    EXPECT_EQ(texts,
              "dnd.data.set CF_HDROP a.txt\0;dnd.enter 1 CF_HDROP;dnd.data.set CF_HDROP a.txt\0;"
              "dnd.drop 3 4;dnd.data.finish success;"s);
}

// Files can be requested when the clipboard holds a file list. With text, the guest gets a reply
// of 7 and an end with status 1; with a list, the request goes on to the user interface, whose
// report then ends it with status 0.
TEST_F(DnDModule, PastesFilesOfTheHost) {
    PowerOn();
    Tell(uiEnd, {.command = CP_CMD_SEND_CLIPBOARD, .data = Clip(DND_FORMAT_TEXT)});
    EXPECT_EQ(AtGuest(), "CP_CMD_RECV_CLIPBOARD 0;");
    Tell(guestEnd, {.command = CP_CMD_REQUEST_FILES, .session = session});
    EXPECT_EQ(AtGuest(), "DNDCP_CMP_REPLY 7;CP_CMD_GET_FILES_DONE 1;");
    Tell(uiEnd, {.command = CP_CMD_SEND_CLIPBOARD, .data = Clip(DND_FORMAT_FILE_LIST)});
    EXPECT_EQ(AtGuest(), "CP_CMD_RECV_CLIPBOARD 0;");
    Tell(guestEnd, {.command = CP_CMD_REQUEST_FILES, .session = session, .data = {'/'}});
    EXPECT_EQ(AtUI(), "CP_CMD_REQUEST_FILES 0;");
    Tell(uiEnd, {.command = CP_CMD_SEND_FILES_DONE, .session = session});
    EXPECT_EQ(AtGuest(), "CP_CMD_GET_FILES_DONE 0;");
}

TEST_F(DnDModule, FetchesAndSendsFiles) {
    PowerOn();
    const TestDirectory host;
    fs::create_directories(files.directory.Path("home/dir"));
    std::ofstream(files.directory.Path("home/dir/file")) << "from the guest";
    fs::create_directory(host.Path("staging"));
    const std::string get = GetData(host.Path("staging/"), {"root\0home\0dir"s});
    // No request has been answered yet, so the copy stays open until ServeFiles. That is why the
    // second command meets a transfer in progress.
    EXPECT_EQ(Get(get + "status"), "inProgress");
    EXPECT_EQ(Get("qev/dnd/fileTransferring"), "1");
    const std::string second = GetData(host.Path("staging/"), {"root\0home\0dir"s});
    EXPECT_EQ(Get(second + "status"), "error");
    EXPECT_EQ(Get(second + "status/error/errMsg"), "Another file transfer is in progress.");
    ServeFiles();
    EXPECT_EQ(Get(get + "status"), "done");
    EXPECT_EQ(Get("qev/dnd/fileTransferring"), "0");
    EXPECT_TRUE(fs::exists(host.Path("staging/dir/file")));

    const std::string send =
        Give(Array(DnDCPKind::DnD, "hg"), "sendFiles", [&](const std::string& in) {
            // Written as binary because of the null characters. The root home in the share and the
            // remote name copy together put the file at home/copy.
            const std::pair<const char*, std::string> arguments[] = {
                {"localFiles", host.Path("staging/dir/file") + '\0'},
                {"remoteFiles", "copy\0"s},
                {"guestFileRoot", "root\0home"s}};
            for (const auto& [name, value] : arguments) {
                VMDB_TRY(
                    Vmdb_SetBinary(tree.get(), in + name,
                                   {reinterpret_cast<const uint8_t*>(value.data()), value.size()}));
            }
            return Vmdb_SetBool(tree.get(), in + "useCustomizedProgress", true);
        });
    ServeFiles();
    EXPECT_EQ(Get(send + "status"), "done");
    EXPECT_TRUE(fs::exists(files.directory.Path("home/copy")));
}

TEST_F(DnDModule, AsksBeforeItReplacesFiles) {
    // Shared with the other tests, hence the reset at the end.
    isProduct = true;
    PowerOn();
    const TestDirectory host;
    std::ofstream(files.directory.Path("file")) << "new";
    std::ofstream(host.Path("file")) << "old";
    const std::string command = GetData(host.Path() + "/", {"root\0file"s}, true);
    ServeFiles();
    const std::string question = command + "op/getData/overwriteQuestion/";
    EXPECT_THAT(Get(question + "in/fileName"), HasSubstr("file"));
    const auto answer = [&](const char* text) {
        EXPECT_GE(Vmdb_Set(tree.get(), question + "out/answer", text), 0);
        Settle();
        ServeFiles();
    };
    answer("unknown");
    EXPECT_EQ(Get(command + "status"), "inProgress");
    answer("overwrite-all");
    EXPECT_EQ(Get(command + "status"), "done");
    std::string text;
    std::ifstream(host.Path("file")) >> text;
    EXPECT_EQ(text, "new");
    isProduct = false;
}

// A user interface that is closed in the midst of something leaves nothing in the next one's way.
TEST_F(DnDModule, WhatAClientHasBegunEndsWithIt) {
    PowerOn();
    const TestDirectory host;
    std::ofstream(files.directory.Path("file")) << "from the guest";
    const std::string copy = GetData(host.Path(), {"root\0file"s});
    ServeFiles(2);
    // The open request is put aside, because AtGuest below would throw it away. It returns later,
    // to be answered when its copy has already ended.
    std::vector<Sent> request = std::exchange(sent, {});
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    Tell(
        uiEnd,
        {.command = DND_CMD_DEST_SEND_CLIPBOARD, .session = 1, .data = Clip(DND_FORMAT_FILE_LIST)});
    // The session is written out as 1, since the reply that names it is left unread.
    Tell(uiEnd, {.command = DND_CMD_DEST_DROP, .session = 1});
    EXPECT_EQ(AtGuest(), "DND_CMD_SRC_DRAG_BEGIN 0;DND_CMD_SRC_DROP 0;");
    Give(Array(DnDCPKind::CopyPaste, "gh"), "recv",
         [](const std::string&) { return VMDB_SUCCESS; });

    clientLost("2");  // somebody else
    EXPECT_EQ(Get(copy + "status"), "inProgress");
    clientLost(client);
    EXPECT_EQ(Get(copy + "status"), "error");
    EXPECT_EQ(AtGuest(), "DND_CMD_SRC_CANCEL 0;");
    // The late answer must neither revive the copy nor leave a file behind.
    sent = std::move(request);
    ServeFiles();
    EXPECT_FALSE(fs::exists(host.Path("file")));

    // The next client must start afresh. AtUI must not hand it the drag reply that the first
    // client left unread, and its own drag must get 4, where a leftover session would give 3.
    client = "2";
    Tell(uiEnd, {.command = CP_CMD_REQUEST_CLIPBOARD});
    EXPECT_EQ(AtGuest(), "CP_CMD_REQUEST_CLIPBOARD 0;");
    Tell(guestEnd,
         {.command = CP_CMD_SEND_CLIPBOARD, .session = session, .data = Clip(DND_FORMAT_TEXT)});
    EXPECT_EQ(AtUI(), "CP_CMD_RECV_CLIPBOARD 0;");
    Tell(uiEnd, {.command = DND_CMD_DEST_DRAG_ENTER});
    EXPECT_EQ(AtUI(), "DND_CMD_DEST_DRAG_ENTER_REPLY 4;");
}

// Powering off during a copy must finish its command with an error code and text, instead of
// leaving it in progress for good.
TEST_F(DnDModule, CopiesEndWithTheMachine) {
    PowerOn();
    const TestDirectory host;
    std::ofstream(files.directory.Path("file")) << "from the guest";
    const std::string command = GetData(host.Path(), {"root\0file"s});
    ServeFiles(2);
    PowerOffModule("DnD");
    EXPECT_EQ(Get(command + "status"), "error");
    EXPECT_EQ(Get(command + "status/error/errCode"), "1");
    EXPECT_EQ(Get(command + "status/error/errMsg"), "file transfer error");
    // Answers the request that was open at power-off. The copy is over, so no further request may
    // follow.
    ServeFiles();
    EXPECT_THAT(sent, IsEmpty());
}

}  // namespace
