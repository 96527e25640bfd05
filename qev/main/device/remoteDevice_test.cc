// Remote clients on real sockets, with pretended devices.
#include "qev/main/device/remoteDevice.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstring>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/connect/cnx.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/host/tcpPeer.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/device/remoteDeviceInt.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<std::string> events;
std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }
DeviceConnectResult connectResult;

constexpr DeviceOps kRemoteOps = {
    .powerOff = Device_DefaultPowerOff,
    .connect = [](Device*, bool) { return DEVICE_CONNECT_DONE; },
    .connectAux =
        [](Device* device, bool on) {
            events.push_back(device->name + (on ? " on" : " off"));
            return connectResult;
        },
    .remoteData =
        [](Device* device, uint32_t argument, std::span<const uint8_t> data) {
            events.push_back(std::to_string(argument) + " " +
                             std::string(data.begin(), data.end()));
            if (events.back() == "1 hang up") {
                Device_Connect(device, false);
            }
            return events.back() == "1 wrong" ? 42 : 0;
        },
};
constexpr DeviceOps kLocalOps = {.powerOff = Device_DefaultPowerOff};

std::string Encode(uint32_t type, uint32_t argument, const std::string& payload,
                   uint32_t magic = 0xFEEDF00D, uint16_t version = 1) {
    std::string message(20, '\0');
    const uint32_t length = static_cast<uint32_t>(payload.size());
    memcpy(&message[0], &magic, 4);
    memcpy(&message[4], &version, 2);
    memcpy(&message[8], &type, 4);
    memcpy(&message[12], &argument, 4);
    memcpy(&message[16], &length, 4);
    return message + payload;
}

class RemoteClients : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        MsgCallbacks callbacks = {};
        callbacks.post = [](MsgSeverity, const char* id, const std::string&) {
            events.emplace_back(id);
        };
        Msg_SetCallbacks(callbacks);
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        theCurrentVM = new VM;
        connectResult = DEVICE_CONNECT_DONE;
        floppy_ = new Device("floppy0", &kRemoteOps);
        Device_Register(floppy_);
        Device_Register(new Device("ethernet0", &kLocalOps));
    }
    void TearDown() override {
        PowerOffModule("RemoteDevice");
        DevicesPowerOffAll();
        delete std::exchange(theCurrentVM, nullptr);
        ConfigDB_Exit();
        Msg_Exit();
        TakeEvents();
        AsyncSocketTest::TearDown();
    }

    // A client that the daemon has let in; the test speaks for it.
    Descriptor Arrive(const std::string& token = "", bool tls = false) {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
        RemoteDevice_TakeClient(ends[0], tls, token);
        return Descriptor(ends[1]);
    }
    static void Tell(const Descriptor& client, const std::string& message) {
        ASSERT_EQ(write(client.Get(), message.data(), message.size()),
                  static_cast<ssize_t>(message.size()));
        RunPasses();
    }
    // What has come for the client; "closed" at the end.
    static std::string Hear(const Descriptor& client) {
        RunPasses();
        char buffer[1000];
        const ssize_t length = read(client.Get(), buffer, sizeof buffer);
        return length > 0                       ? std::string(buffer, static_cast<size_t>(length))
               : length == 0 || errno != EAGAIN ? "closed"
                                                : "";
    }
    static std::string Connect(const char* name) { return Encode(0, 0, std::string(name) + '\0'); }

    Device* floppy_;
};

// The daemon: a byte in the pipe for each client that it hands over.
int daemonPipe[2];
int handedOver = -1;

TcpPeer peer;  // of the port's clients

}  // namespace

TcpPeer TcpPeer_Find(int) { return peer; }

bool Cnx_PrepareToListen(CnxConnectParams*, CnxConnection*) { return true; }
int Cnx_GetWaitFD(CnxConnection*, bool) { return daemonPipe[0]; }
void Cnx_Accept(CnxConnection*, const CnxReceiver& receiver) {
    char byte;
    EXPECT_EQ(read(daemonPipe[0], &byte, 1), 1);
    receiver.receive(receiver.data, Cnx_NewConnection());
    if (handedOver != -1) {
        close(handedOver);
    }
}
int Cnx_GetPeerFD(CnxConnection*, bool) { return std::exchange(handedOver, -1); }
std::string Cnx_GetPeerExtraInfo(const CnxConnection*) { return "token"; }

TEST_F(RemoteClients, BackADevice) {
    const Descriptor client = Arrive();
    Tell(client, Connect("Floppy0"));
    EXPECT_TRUE(Device_IsConnected(floppy_));
    Tell(client, Encode(3, 7, "data") + Encode(3, 8, ""));
    EXPECT_THAT(TakeEvents(), ElementsAre("floppy0 on", "7 data", "8 "));
    const uint8_t request[] = {'a', 'b'};
    RemoteDevice_SendData(floppy_, 5, request);
    EXPECT_EQ(Hear(client), Encode(3, 5, "ab"));

    // A device waits for its answer without the poll loop.
    const std::string answer = Encode(3, 9, "");
    ASSERT_EQ(write(client.Get(), answer.data(), answer.size()), 20);
    EXPECT_TRUE(RemoteDevice_Wait(floppy_, 1000));
    EXPECT_THAT(TakeEvents(), ElementsAre("9 "));
    EXPECT_FALSE(RemoteDevice_Wait(floppy_, 0));

    const Descriptor second = Arrive();
    Tell(second, Connect("floppy0"));
    EXPECT_EQ(Hear(second), Encode(2, 6, ""));
    EXPECT_EQ(Hear(second), "closed");

    Tell(client, Encode(1, 0, ""));
    EXPECT_EQ(Hear(client), "closed");
    EXPECT_FALSE(Device_IsConnected(floppy_));
    EXPECT_THAT(TakeEvents(), ElementsAre("floppy0 off"));
    EXPECT_FALSE(RemoteDevice_Wait(floppy_, 0));
}

TEST_F(RemoteClients, HearWhatIsWrong) {
    const struct {
        std::string message;
        int error;
    } cases[] = {
        {Encode(0, 0, "x", 0xFEEDF00C), 3},
        {Encode(0, 0, "x", 0xFEEDF00D, 2), 4},
        {Encode(6, 0, ""), 8},
        {Encode(0, 0, ""), 5},
        {Connect("nobody"), 5},
        {Connect("ethernet0"), 5},
        {Encode(0, 0, std::string(255, 'x')), 7},
        {Encode(1, 0, ""), 8},
        {Encode(1, 0, "x"), 7},
        {Encode(2, 0, ""), 8},
        {Encode(3, 0, "x"), 8},
        {Encode(3, 0, "").replace(16, 4, {0, 0, 0, 1}), 8},  // before 16 MiB have come
        {Encode(3, 0, "").replace(16, 4, "\xFF\xFF\xFF\xFF"), 7},
        {Encode(5, 0, std::string(285, 'x')), 7},
        {Connect("floppy0") + Connect("floppy0"), 8},
        {Connect("floppy0") + Encode(3, 1, "wrong"), 42},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::PrintToString(row.message.substr(0, 60)));
        const Descriptor client = Arrive();
        Tell(client, row.message + "more");
        EXPECT_EQ(Hear(client), Encode(2, static_cast<uint32_t>(row.error), ""));
        EXPECT_EQ(Hear(client), "closed");
        EXPECT_FALSE(Device_IsConnected(floppy_));
    }
    TakeEvents();
    Tell(Arrive(), Connect("a\nb"));
    EXPECT_THAT(capturedLog, testing::HasSubstr("Device 'a?b' does not exist.\n"));
    connectResult = DEVICE_CONNECT_NOT_CONNECTABLE;
    const Descriptor client = Arrive();
    Tell(client, Connect("floppy0"));
    EXPECT_EQ(Hear(client), Encode(2, 9, ""));
    EXPECT_THAT(TakeEvents(), ElementsAre("floppy0 on", "msg.device.badconnectremote"));
}

TEST_F(RemoteClients, ComeAndGo) {
    {
        const Descriptor client = Arrive();
        Tell(client, Connect("floppy0"));
    }
    RunPasses();
    EXPECT_THAT(TakeEvents(),
                ElementsAre("floppy0 on", "msg.remote.connectionerror", "floppy0 off"));

    // The device waits for the client meanwhile.
    Descriptor client = Arrive();
    Tell(client, Connect("floppy0"));
    client.Reset();
    EXPECT_FALSE(RemoteDevice_Wait(floppy_, 1000));
    RunPasses();
    EXPECT_FALSE(Device_IsConnected(floppy_));
    EXPECT_THAT(TakeEvents(),
                ElementsAre("floppy0 on", "msg.remote.connectionerror", "floppy0 off"));

    // The device lets go while it handles a message.
    client = Arrive();
    Tell(client, Connect("floppy0") + Encode(3, 1, "hang up") + Encode(3, 2, "more"));
    EXPECT_EQ(Hear(client), "closed");
    EXPECT_THAT(TakeEvents(), ElementsAre("floppy0 on", "1 hang up", "floppy0 off"));

    // It doesn't want to.
    client = Arrive();
    Tell(client, Connect("floppy0"));
    connectResult = DEVICE_CONNECT_LATER;
    EXPECT_EQ(Device_Connect(floppy_, false), DEVICE_CONNECT_LATER);
    EXPECT_EQ(Hear(client), "");
    EXPECT_TRUE(Device_IsConnected(floppy_));

    // It leaves the machine.
    Device_Remove(floppy_);
    EXPECT_EQ(Hear(client), "closed");
}

TEST_F(RemoteClients, ProveThatTheDaemonKnowsThem) {
    const Descriptor client = Arrive("secret");
    Tell(client, "secret" + Connect("floppy0"));
    EXPECT_TRUE(Device_IsConnected(floppy_));
    const Descriptor other = Arrive("secret");
    Tell(other, "Secret" + Connect("floppy0"));
    EXPECT_EQ(Hear(other), "closed");
    EXPECT_EQ(Hear(Arrive("secret", true)), "closed") << "the server has no certificate";
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "remoteDevice.secureHandoff=TRUE",
                           ConfigReplace::Yes);
    EXPECT_EQ(Hear(Arrive("", true)), "closed");
}

TEST_F(RemoteClients, ComeThroughTheDaemonOrThePort) {
    ASSERT_EQ(pipe(daemonPipe), 0);
    const Descriptor ends[] = {Descriptor(daemonPipe[0]), Descriptor(daemonPipe[1])};
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "remoteDevice.listener.enabled=TRUE",
                           ConfigReplace::Yes);
    AsyncSocketError error;
    std::string port;
    do {
        // One that was free a moment ago; others may be quicker.
        AsyncSocket* probe = AsyncSocket_ListenLoopback(
            0, [](AsyncSocket*, void*) {}, nullptr, nullptr, &error);
        ASSERT_NE(probe, nullptr);
        port = std::to_string(AsyncSocket_GetPort(probe));
        AsyncSocket_Close(probe);
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, "remoteDevice.listener.port=" + port,
                               ConfigReplace::Yes);
        ASSERT_TRUE(PowerOnModule("RemoteDevice"));
    } while (!TakeEvents().empty());

    const auto handOver = [] {
        int sockets[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, sockets), 0);
        handedOver = sockets[0];
        EXPECT_EQ(write(daemonPipe[1], "", 1), 1);
        return Descriptor(sockets[1]);
    };
    qevState.poweredOn = false;
    EXPECT_EQ(Hear(handOver()), "closed");
    qevState.poweredOn = true;
    const Descriptor client = handOver();
    Tell(client, "token" + Connect("floppy0") + Encode(1, 0, ""));
    EXPECT_THAT(TakeEvents(), testing::Contains("floppy0 off"));

    // Other users of this host are refused.
    const sockaddr_in address = {.sin_family = AF_INET,
                                 .sin_port = htons(static_cast<uint16_t>(std::stoi(port))),
                                 .sin_addr = {htonl(INADDR_LOOPBACK)},
                                 .sin_zero = {}};
    for (const TcpPeer user : {TcpPeer::Stranger, TcpPeer::Own}) {
        peer = user;
        const Descriptor visitor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        ASSERT_EQ(
            connect(visitor.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        Tell(visitor, Connect("floppy0"));
        if (user == TcpPeer::Stranger) {
            EXPECT_EQ(Hear(visitor), "closed");
        }
        EXPECT_EQ(Device_IsConnected(floppy_), user == TcpPeer::Own);
    }
}
