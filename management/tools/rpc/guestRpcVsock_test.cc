// Guest RPC over stream sockets, of which the test holds the guest's ends.
#include <sys/socket.h>

#include <map>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/dict/dataMap.h"
#include "lib/misc/descriptor.h"
#include "management/tools/rpc/guestMsg.h"
#include "management/tools/rpc/guestRpc.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "management/tools/tools.h"
#include "qev/calls/vsock.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/vm.h"

namespace {

struct Listener {
    AsyncSocketConnectFn accept;
    void* data;
};
std::map<uint32_t, Listener> listeners;  // by port
uint32_t guestPort;
std::vector<std::string> statuses;

}  // namespace

AsyncSocket* AsyncSocketQEV_Listen(uint32_t port, AsyncSocketConnectFn accept, void* data,
                                   const AsyncSocketPollParams*, int*) {
    listeners[port] = {accept, data};
    return nullptr;
}
AsyncSocketError AsyncSocket_GetRemoteVsockAddr(AsyncSocket*, uint32_t*, uint32_t* port) {
    *port = guestPort;
    return ASOCKERR_SUCCESS;
}
int64_t VmTime_ReadVirtualTime() { return 0; }
void Backdoor_SetRpcChannelFlag(bool, unsigned) {}
void Tools_AppChannelReady(const std::string&) {}
void ToolsRunningStatus_NoteActivity() {}
void ToolsSetAppRunningStatusVMDB(const std::string& application, int status, int, uint32_t) {
    statuses.push_back(application + " " + std::to_string(status));
}

namespace {

class GuestRpcVsock : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        ConfigDB_SetBool(true, "guest_rpc.tclo.usevsocket");
        theCurrentVM = new VM;
        theCurrentVM->runState = VM_RUNNING;
        statuses.clear();
        GuestRpcTclo_PowerOn();
        GuestRpcVsock_Start();
        GuestRpc_RegisterCommandEx(
            GUESTRPC_LOG, "", "who",
            [](void*, const GuestRpcChannelInfo& channel, std::string_view, std::string* reply) {
                *reply = channel.isPrivileged ? "root" : "user";
                return true;
            },
            nullptr, {.privilegedOnly = true});
    }
    void TearDown() override {
        GuestRpcVsock_Stop();
        GuestRpcTclo_PowerOff();
        GuestRpcTclo_FlushCompletions();
        delete std::exchange(theCurrentVM, nullptr);
        ConfigDB_Exit();
        AsyncSocketTest::TearDown();
    }

    // A program in the guest connects, from a port of its own.
    static Descriptor Connect(uint32_t port, uint32_t from) {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        guestPort = from;
        AsyncSocketError error;
        const AsyncSocketPollParams poll;
        AsyncSocket* const socket = AsyncSocket_AttachToFd(ends[0], &poll, &error);
        listeners.at(port).accept(socket, listeners.at(port).data);
        return Descriptor(ends[1]);
    }
    static void Send(const Descriptor& socket, const std::string& text, int64_t kind = 1) {
        DataMap packet;
        std::vector<uint8_t> bytes;
        EXPECT_EQ(DataMap_SetInt64(&packet, 1, kind, DataMapReplace::Yes), DataMapResult::Success);
        if (!text.empty()) {
            EXPECT_EQ(DataMap_SetString(&packet, 2, text, DataMapReplace::Yes),
                      DataMapResult::Success);
        }
        EXPECT_EQ(DataMap_Serialize(packet, &bytes), DataMapResult::Success);
        EXPECT_EQ(write(socket.Get(), bytes.data(), bytes.size()),
                  static_cast<ssize_t>(bytes.size()));
    }
    // The next packet's text; empty when the connection is closed.
    static std::string Receive(const Descriptor& socket) {
        std::vector<uint8_t> bytes(1'000);
        ssize_t size = -1;
        RunUntil([&] {
            size = recv(socket.Get(), bytes.data(), bytes.size(), MSG_DONTWAIT);
            return size >= 0;
        });
        DataMap packet;
        const std::string* text = nullptr;
        return DataMap_Deserialize(std::span(bytes).first(static_cast<size_t>(size)), &packet) ==
                           DataMapResult::Success &&
                       DataMap_GetString(packet, 2, &text) == DataMapResult::Success
                   ? *text
                   : "";
    }
};

TEST_F(GuestRpcVsock, KnowsTheAdministratorByThePort) {
    const Descriptor user = Connect(976, 1'024);
    Send(user, "who");
    EXPECT_EQ(Receive(user), "0 Permission denied");
    const Descriptor root = Connect(976, 1'023);
    Send(root, "", 2);  // only says that it lives
    Send(root, "who");
    EXPECT_EQ(Receive(root), "1 root");
    Send(root, "who");
    EXPECT_EQ(Receive(root), "1 root");

    // Packets that can't be any close the connection.
    EXPECT_EQ(write(user.Get(), "\0\1\0\1", 4), 4);
    EXPECT_EQ(Receive(user), "");
    Send(root, "", 1);
    EXPECT_EQ(Receive(root), "");
}

TEST_F(GuestRpcVsock, GivesMessagesWithoutBeingAsked) {
    Descriptor program = Connect(975, 5'000);
    EXPECT_EQ(Receive(program), "reset");
    Send(program, "OK ATR toolbox");
    RunUntil([] { return !statuses.empty(); });
    static std::string answer;
    const auto done = [](void*, const GuestRpcAnswer& given) { answer = given.text; };
    EXPECT_NE(GuestRpc_SendTCLOMsg("toolbox", "work", 0, done, nullptr), 0u);
    EXPECT_EQ(Receive(program), "work");
    Send(program, "OK done");
    RunUntil([] { return !answer.empty(); });
    EXPECT_EQ(answer, "done");
    program.Reset();
    RunUntil([] { return statuses.size() == 2; });
    EXPECT_EQ(statuses.back(), "toolbox 0");

    // A snapshot forgets the program, which must notice that and register again.
    program = Connect(975, 5'000);
    EXPECT_EQ(Receive(program), "reset");
    Send(program, "OK ATR toolbox");
    RunUntil([] { return statuses.size() == 3; });
    GuestRpcTclo_Save();
    GuestRpcTclo_Continue();
    EXPECT_EQ(Receive(program), "");
}

}  // namespace
