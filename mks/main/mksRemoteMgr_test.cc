// VNC clients on real sockets, and a guest with one pretended screen.
#include "mks/main/mksRemoteMgr.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/config/configDB.h"
#include "lib/connect/cnx.h"
#include "lib/keyboard/hidKeymap.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/host/tcpPeer.h"
#include "lib/misc/testing/testPort.h"
#include "lib/ssl/testing/sslTest.h"
#include "lib/vnc/testing/rfbClient.h"
#include "mks/backends/vnc/vncBackend.h"
#include "mks/backends/vnc/vncSwb.h"
#include "mks/input/mksInputSource.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksPasswordGuard.h"
#include "mks/main/mksThread.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbCursor.h"
#include "mks/swb/swbScreenComp.h"
#include "qev/calls/screen.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/vm.h"

using testing::ElementsAre;
using testing::HasSubstr;

extern "C" const MKSModule mksModuleRow26;

namespace {

constexpr uint32_t kSurface = 7;
constexpr uint32_t kGreen = 0x108010;

// The guest.
SWBScreen screen;
std::vector<uint32_t> pixels;
miRegion damage;
bool isWatched;
std::string typed;
MKSMouseReport pointed;

void DefineScreen(uint32_t width, uint32_t height, uint32_t colour) {
    static_cast<SWBScreenDef&>(screen) = {.id = 3, .width = width, .height = height};
    screen.isDefined = true;
    pixels.assign(size_t{width} * height, colour | 0xFF000000);
    VNCSWB_ScreenChanged(screen.id, SWB_SCREEN_DEFINED | SWB_SCREEN_RESIZED);
}

std::string told;  // to the user

TcpPeer peer;   // who connects
bool restarts;  // the machine does

// The host's daemon, which hands `handedOver` over.
int daemonPipe[2] = {-1, -1};
int handedOver = -1;
bool isEncrypted;
const TestAuthority* authority;  // of the server's certificate

}  // namespace

// ---- What is around the module ----------------------------------------------------------------

bool MKSThread_RunLater(PollCallbackFn callback, void* data, int64_t delayUs) {
    return Poll_Callback(PollMaskMks, 0, callback, data, PollRTime, delayUs, nullptr) ==
           PollSuccess;
}
void MKSFrame_SetWatching(MKSFrameWatcher, bool isOn) { isWatched = isOn; }
void MKSFrame_RequestWithDelay() {}
const SWBScreen* SWBScreen_IterNext(uint32_t* cursor) {
    return (*cursor)++ == 0 && screen.isDefined ? &screen : nullptr;
}
miBox SWBScreen_GetRect(const SWBScreenDef& it) {
    return {0, 0, static_cast<int32_t>(it.width), static_cast<int32_t>(it.height)};
}
void SWBScreenComp_DamageAll() { miRegionReset(&damage, SWBScreen_GetRect(screen)); }
const miRegion& SWBScreenComp_GetDamage(int32_t) { return damage; }
uint32_t SWBScreenComp_GetPresentSurface(int32_t) { return kSurface; }
MKSInputSource* MKSInputSource_Create(MKSInputSlot) { return new MKSInputSource; }
void MKSInputSource_Destroy(MKSInputSource* source) { delete source; }
void MKSInputSource_SendKey(MKSInputSource*, uint32_t usage, bool down, MKSAddRightAlt, uint32_t) {
    typed += (down ? "" : "-") + std::to_string(HIDUsage_ID(usage)) + " ";
}
void MKSInputSource_SendPointer(MKSInputSource*, const MKSMouseReport& report, uint32_t) {
    pointed = report;
}
void MKSRole_PublishConnections() {}
void MKS_PostMsg(MsgSeverity, const char* message, ...) { told += message; }
TcpPeer TcpPeer_Find(int) { return peer; }
bool PowerCycle_IsRestarting() { return restarts; }

bool Cnx_PrepareToListen(CnxConnectParams*, CnxConnection*) { return true; }
int Cnx_GetWaitFD(CnxConnection*, bool) { return daemonPipe[0]; }
void Cnx_Accept(CnxConnection*, const CnxReceiver& receiver) {
    char byte;
    EXPECT_EQ(read(daemonPipe[0], &byte, 1), 1);
    receiver.receive(receiver.data, Cnx_NewConnection());
}
int Cnx_GetPeerFD(CnxConnection*, bool) { return std::exchange(handedOver, -1); }
bool Cnx_IsSSL(const CnxConnection*) { return isEncrypted; }
bool SSL_LoadCertAndKey(SSL_CTX* context) {
    return SSL_CTX_use_certificate_fileFn(context, authority->Path("server.crt").c_str(),
                                          SSL_FILETYPE_PEM) == 1 &&
           SSL_CTX_use_PrivateKey_fileFn(context, authority->Path("server.key").c_str(),
                                         SSL_FILETYPE_PEM) == 1;
}
std::string Cnx_GetPeerUser(const CnxConnection*) { return "anna"; }
std::string Cnx_GetPeerIP(const CnxConnection*) { return "127.0.0.1"; }
std::string Cnx_GetPeerExtraInfo(const CnxConnection*) { return "token"; }

// ---- The tests ----------------------------------------------------------------------------------

namespace {

// The poll loop of the MKS runs while the client waits.
struct PumpedSocket : RfbSocket {
    using RfbSocket::RfbSocket;
    bool Read(void* buffer, size_t length) override {
        auto* next = static_cast<char*>(buffer);
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (length > 0 && std::chrono::steady_clock::now() < end) {
            Pump();
            const ssize_t got = recv(fd(), next, length, MSG_DONTWAIT);
            if (got == 0 || (got < 0 && errno != EAGAIN)) {
                return false;
            }
            if (got > 0) {
                next += got;
                length -= static_cast<size_t>(got);
            }
        }
        return length == 0;
    }
    static void Pump() {
        Poll_LoopTimeout(false, nullptr, PollClassMks, 1000);
        if (isWatched && miRegionNotEmpty(&damage)) {
            const MKSLockScope lock;
            VNCSWB_UpdateScreen(screen.id);
            miRegionMakeEmpty(&damage);
        }
    }
};

class RemoteDisplay : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        MKSLocks_Init();
        ASSERT_EQ(pipe(daemonPipe), 0);
        theCurrentVM = new VM;
        peer = TcpPeer::Own;
        mks.config = MKS_ReadConfig();
        mksRenderOps.active.MapImage = [](const MKSRenderImageId& image, uint32_t,
                                          MKSRenderImageMap* map) {
            EXPECT_EQ(image.surfaceId, kSurface);
            map->extent = {screen.width, screen.height, 1};
            map->rowPitch = screen.width * 4;
            map->data = reinterpret_cast<uint8_t*>(pixels.data());
        };
        mksRenderOps.active.UnmapImage = [](MKSRenderImageMap*) {};
        DefineScreen(320, 200, kGreen);
        ConfigDB_SetBool(true, "RemoteDisplay.vnc.enabled");
        ConfigDB_SetInt32(port_.Number(), "RemoteDisplay.vnc.port");
        mksModuleRow26.init();
    }
    void TearDown() override {
        {
            const MKSLockScope lock;
            mksModuleRow26.powerOff();
        }
        EXPECT_FALSE(isWatched);
        mksModuleRow26.exit();
        delete std::exchange(theCurrentVM, nullptr);
        MKSLocks_Exit();
        ConfigDB_Exit();
        close(daemonPipe[0]);
        close(daemonPipe[1]);
        typed.clear();
        told.clear();
        AsyncSocketTest::TearDown();
    }
    static void PowerOn() {
        const MKSLockScope lock;
        ASSERT_TRUE(mksModuleRow26.powerOn());
    }
    static void Reload() {
        const MKSLockScope lock;
        MKSRemoteMgr_LoadConfig();
    }

    std::unique_ptr<RfbClient> Connect(const char* address = "127.0.0.1") {
        const int fd = dup(RfbSocket::Connect(address, port_.Number())->fd());
        return std::make_unique<RfbClient>(std::make_unique<PumpedSocket>(fd));
    }
    static void Settle() {
        for (int i = 0; i < 60; i++) {
            PumpedSocket::Pump();
        }
    }

    const TestPort port_;
};

TEST_F(RemoteDisplay, ShowsTheGuestAndTakesInput) {
    ConfigDB_SetString("secret", "RemoteDisplay.vnc.password");
    ConfigDB_SetString("Anna's machine", "displayName");
    mks.config = MKS_ReadConfig();
    PowerOn();
    const auto intruder = Connect();
    EXPECT_FALSE(intruder->Open("Secret"));
    EXPECT_EQ(intruder->error(), "refused: Authentication failed");

    const auto client = Connect();
    ASSERT_TRUE(client->Open("secret")) << client->error();
    EXPECT_EQ(client->name, "Anna's machine");
    // Clients that ask only once, and can't follow a new size, see the guest's picture, too.
    EXPECT_EQ(client->width, 320);
    client->RequestUpdate(false);
    ASSERT_TRUE(client->ReadUpdate()) << client->error();
    EXPECT_EQ(client->At(319, 199), kGreen);
    client->SetEncodings({RFB_ZRLE, RFB_DESKTOP_SIZE});
    ASSERT_TRUE(client->WaitFor([&] {
        return client->width == 320 && client->At(319, 199) == kGreen;
    })) << client->error();

    // Only what really differs is sent.
    pixels[50 * 320 + 100] = 0xFFFFFFFF;
    SWBScreenComp_DamageAll();
    const uint64_t before = client->bytesRead;
    ASSERT_TRUE(client->WaitFor([&] { return client->At(100, 50) == 0xFFFFFF; }));
    EXPECT_LT(client->bytesRead - before, 100U);

    DefineScreen(640, 480, 0x0000FF);
    ASSERT_TRUE(client->WaitFor([&] {
        return client->width == 640 && client->At(639, 479) == 0x0000FF;
    })) << client->error();

    client->Type("a");
    client->Pointer(1, 30, 40);
    Settle();
    EXPECT_EQ(typed, "4 -4 ");
    EXPECT_TRUE(pointed.absolute && pointed.x == 30 && pointed.y == 40 && pointed.buttons == 1);
    {
        const MKSLockScope lock;
        MKSRemoteMgr_SetPointerMode(false);
    }
    client->Pointer(0, 31, 42);
    client->Pointer(0, 33, 43);
    Settle();
    EXPECT_TRUE(!pointed.absolute && pointed.x == 2 && pointed.y == 1);
}

TEST_F(RemoteDisplay, KeepsAListOfItsClients) {
    ConfigDB_SetInt32(2, "RemoteDisplay.maxConnections");
    PowerOn();
    std::vector<std::unique_ptr<RfbClient>> clients;
    for (int i = 0; i < 2; i++) {
        clients.push_back(Connect());
        ASSERT_TRUE(clients.back()->Open()) << clients.back()->error();
    }
    EXPECT_FALSE(Connect()->Open());
    EXPECT_THAT(capturedLog, HasSubstr("Reached maximum remote connections (2)"));
    clients[1]->Key('x', true);
    Settle();
    MKSConsoleListing listing = MKSRemoteMgr_ListConsoles();
    ASSERT_EQ(listing.consoles.size(), 2U);
    EXPECT_EQ(listing.consoles[0].address, "127.0.0.1");
    EXPECT_EQ(listing.consoles[0].lastInputTimeUs, 0);
    EXPECT_GT(listing.consoles[1].lastInputTimeUs, 0);

    // One is sent away, and makes room; the other one leaves.
    {
        const MKSLockScope lock;
        MKSRemoteMgr_RequestClose(MKSRemoteMgr_FindConsoleByLabel(listing.consoles[0].label));
        EXPECT_EQ(MKSRemoteMgr_FindConsoleByLabel("12"), MKS_NO_CONSOLE);
    }
    Settle();
    EXPECT_FALSE(clients[0]->ReadMessage());
    clients[0] = Connect();
    ASSERT_TRUE(clients[0]->Open()) << clients[0]->error();
    clients.pop_back();
    Settle();
    listing = MKSRemoteMgr_ListConsoles();
    ASSERT_EQ(listing.consoles.size(), 1U);
    EXPECT_EQ(listing.consoles[0].label, "2");
    EXPECT_EQ(listing.added, 3U);
    EXPECT_EQ(listing.removed, 2U);

    // A client that comes and goes unseen is listed once.
    ASSERT_TRUE(Connect()->Open());
    Settle();
    EXPECT_EQ(MKSRemoteMgr_ListConsoles().consoles.size(), 2U);
    Settle();
    EXPECT_EQ(MKSRemoteMgr_ListConsoles().consoles.size(), 1U);
}

// As to get a device. Its screens go with it, and come back.
TEST_F(RemoteDisplay, KeepsItsClientsWhileTheMachineRestarts) {
    ConfigDB_SetString("secret", "RemoteDisplay.vnc.password");
    PowerOn();
    const auto viewer = Connect();
    ASSERT_TRUE(viewer->Open("secret")) << viewer->error();
    viewer->SetEncodings({RFB_ZRLE, RFB_DESKTOP_SIZE});
    ASSERT_TRUE(viewer->WaitFor([&] { return viewer->At(319, 199) == kGreen; }));
    const auto early = Connect();
    Settle();
    const auto notGreeted = Connect();
    PumpedSocket::Pump();
    const auto powerOff = [] {
        const MKSLockScope lock;
        restarts = true;
        screen.isDefined = false;
        VNCSWB_ScreenChanged(screen.id, SWB_SCREEN_DESTROYED);
        mksModuleRow26.powerOff();
    };
    powerOff();
    EXPECT_FALSE(isWatched);
    const auto late = Connect();
    viewer->Type("a");
    viewer->RequestUpdate(true);
    PowerOn();
    restarts = false;
    Settle();
    EXPECT_EQ(typed, "4 -4 ");
    EXPECT_EQ(MKSRemoteMgr_ListConsoles().removed, 0U);

    DefineScreen(640, 480, 0x0000FF);
    ASSERT_TRUE(viewer->WaitFor([&] {
        return viewer->width == 640 && viewer->At(639, 479) == 0x0000FF;
    })) << viewer->error();
    for (RfbClient* const client : {early.get(), notGreeted.get(), late.get()}) {
        ASSERT_TRUE(client->Open("secret")) << client->error();
        EXPECT_EQ(client->width, 640);
    }

    // It doesn't come back.
    powerOff();
    restarts = false;
    mksModuleRow26.exit();
    EXPECT_FALSE(viewer->ReadMessage());
    mksModuleRow26.init();
}

// Clients of the test's own, from any address of this host.
class Knocking : public RemoteDisplay {
  protected:
    static constexpr in_addr_t kNetwork = 0x7F000100;

    void SetUp() override {
        RemoteDisplay::SetUp();
        // Both ends of all connections are this process's, which has 1024 descriptors as a rule.
        rlimit limit;
        ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
        limit.rlim_cur = limit.rlim_max;
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
        ConfigDB_SetString("secret", "RemoteDisplay.vnc.password");
        ConfigDB_SetInt32(2, "RemoteDisplay.maxConnections");
        PowerOn();
    }
    Descriptor ConnectFrom(in_addr_t address) {
        Descriptor fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        // Its port, which the kernel keeps for a while after the end, may be the next test's.
        const int on = 1;
        EXPECT_EQ(setsockopt(fd.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on), 0);
        const auto call = [&](auto function, in_addr_t host, int port) {
            const sockaddr_in name = {.sin_family = AF_INET,
                                      .sin_port = htons(static_cast<uint16_t>(port)),
                                      .sin_addr = {htonl(host)},
                                      .sin_zero = {}};
            EXPECT_EQ(function(fd.Get(), reinterpret_cast<const sockaddr*>(&name), sizeof name), 0);
        };
        call(bind, address, 0);
        call(connect, INADDR_LOOPBACK, port_.Number());
        PumpedSocket::Pump();
        return fd;
    }
    // Somebody who is asked for the password, and takes his time.
    std::unique_ptr<PumpedSocket> TypePassword(in_addr_t address) {
        auto typing = std::make_unique<PumpedSocket>(ConnectFrom(address).Take());
        char challenge[12 + 2 + 16];
        EXPECT_TRUE(typing->Write("RFB 003.008\n\x02", 13) &&
                    typing->Read(challenge, sizeof challenge));
        return typing;
    }
    static bool IsOpen(const PumpedSocket& client) {
        char byte;
        return recv(client.fd(), &byte, 1, MSG_DONTWAIT) == -1 && errno == EAGAIN;
    }
};

TEST_F(Knocking, KeepsNobodyOut) {
    const auto first = Connect();
    ASSERT_TRUE(first->Open("secret")) << first->error();
    const auto owner = TypePassword(INADDR_LOOPBACK);
    peer = TcpPeer::Remote;
    const auto elsewhere = TypePassword(kNetwork + 0x100);
    const auto neighbour = TypePassword(kNetwork + 1);
    // One address, and then all of a network.
    std::vector<Descriptor> strangers;
    for (unsigned i = 0; i < 2 * VNC_MAX_HANDSHAKES; i++) {
        strangers.push_back(ConnectFrom(kNetwork + 2));
    }
    EXPECT_TRUE(IsOpen(*neighbour));
    for (unsigned i = 0; i < 2 * VNC_MAX_HANDSHAKES; i++) {
        strangers.push_back(ConnectFrom(kNetwork + 2 + i % 250));
    }
    Settle();
    EXPECT_TRUE(IsOpen(*owner));
    EXPECT_TRUE(IsOpen(*elsewhere));
    const auto second = std::make_unique<RfbClient>(
        std::make_unique<PumpedSocket>(ConnectFrom(kNetwork + 0x200).Take()));
    ASSERT_TRUE(second->Open("secret")) << second->error();
    first->RequestUpdate(false);
    EXPECT_TRUE(first->ReadUpdate()) << first->error();
    // Now all places are taken.
    EXPECT_FALSE(Connect()->Open("secret"));
}

// However many addresses the network has.
TEST_F(Knocking, KeepsNobodyOutWhoHasBeenIn) {
    peer = TcpPeer::Remote;
    const auto before = std::make_unique<RfbClient>(
        std::make_unique<PumpedSocket>(ConnectFrom(kNetwork + 0x200).Take()));
    ASSERT_TRUE(before->Open("secret")) << before->error();
    const auto again = TypePassword(kNetwork + 0x200);
    const auto neverBefore = TypePassword(kNetwork + 0x300);
    std::vector<std::unique_ptr<PumpedSocket>> strangers;
    for (unsigned i = 0; i < VNC_MAX_HANDSHAKES; i++) {
        strangers.push_back(TypePassword(kNetwork + 0x400 + i * 0x100));
    }
    EXPECT_FALSE(IsOpen(*neverBefore));
    EXPECT_TRUE(IsOpen(*again));
}

TEST_F(Knocking, DoesNotTakeTheOwnersPlace) {
    const auto owner = TypePassword(INADDR_LOOPBACK);
    peer = TcpPeer::Stranger;
    std::vector<std::unique_ptr<PumpedSocket>> guessing;
    for (unsigned i = 0; i < 3; i++) {
        guessing.push_back(TypePassword(kNetwork + i));
    }
    std::vector<Descriptor> strangers;
    for (unsigned i = 0; i < VNC_MAX_HANDSHAKES; i++) {
        strangers.push_back(ConnectFrom(kNetwork + i % 250));
    }
    EXPECT_TRUE(IsOpen(*owner));
    peer = TcpPeer::Own;
    const auto second = Connect();
    EXPECT_TRUE(second->Open("secret")) << second->error();
}

// Both were there before the last place was taken.
TEST_F(Knocking, OnlyAsManyGetInAsThereArePlaces) {
    ConfigDB_SetInt32(1, "RemoteDisplay.maxConnections");
    const auto late = TypePassword(INADDR_LOOPBACK);
    const auto first = Connect();
    ASSERT_TRUE(first->Open("secret")) << first->error();
    EXPECT_TRUE(IsOpen(*late));
    EXPECT_FALSE(Connect()->Open("secret"));
}

TEST_F(RemoteDisplay, IsForItsUserAloneWithoutAPassword) {
    PowerOn();
    EXPECT_TRUE(Connect()->Open());
    peer = TcpPeer::Stranger;
    const auto stranger = Connect();
    EXPECT_FALSE(stranger->Open());
    EXPECT_THAT(stranger->error(), HasSubstr("for the user who runs it"));
    // Nobody waits for connections that say nothing: there is no password for them to guess.
    peer = TcpPeer::Own;
    std::vector<std::unique_ptr<RfbClient>> silent;
    for (int i = 0; i < 12; i++) {
        silent.push_back(Connect());
        Settle();
    }
    EXPECT_TRUE(Connect()->Open());
    peer = TcpPeer::Stranger;

    ConfigDB_SetString("secret", "RemoteDisplay.vnc.password");
    Reload();
    for (int i = 0; i < 2; i++) {
        EXPECT_FALSE(Connect()->Open("Secret"));
    }
    EXPECT_TRUE(Connect()->Open("secret"));
    const std::string_view log = capturedLog;
    constexpr char kText[] = "Wrong VNC password from another user of this host";
    EXPECT_NE(log.find(kText), log.npos);
    EXPECT_EQ(log.find(kText), log.rfind(kText));
}

// The process that a moving machine leaves has its port until it ends.
TEST_F(RemoteDisplay, TakesItsPortOver) {
    const sockaddr_in address = {.sin_family = AF_INET,
                                 .sin_port = htons(port_.Number()),
                                 .sin_addr = {htonl(INADDR_LOOPBACK)}};
    TcpPortClaims claims;
    Descriptor old(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(TcpPort_Listen(old.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address,
                             &claims),
              0);
    claims.clear();
    PowerOn();
    EXPECT_THAT(told, HasSubstr("can't be opened"));
    MKSRemoteMgr_StartIfEnabled();
    old.Reset();
    EXPECT_FALSE(port_.IsFree());
    {
        const MKSLockScope lock;
        MKSRemoteMgr_Tick();
    }
    EXPECT_TRUE(Connect()->Open());

    ConfigDB_SetBool(false, "RemoteDisplay.vnc.enabled");
    Reload();
    {
        const MKSLockScope lock;
        MKSRemoteMgr_Tick();
    }
    EXPECT_TRUE(port_.IsFree());
}

// Seconds since the last step, what happened, and how long the next connection then waits.
TEST(MKSPasswordGuard, AnswersLaterAndLater) {
    enum Event { Wrong, Right, Nothing };
    constexpr struct {
        int afterS;
        Event event;
        int delayMs;
    } steps[] = {{1, Wrong, 250},   {1, Wrong, 500},       {1, Wrong, 1000},  {1, Right, 0},
                 {1, Wrong, 250},   {1, Wrong, 500},       {1, Wrong, 1000},  {1, Wrong, 2000},
                 {1, Wrong, 4000},  {1, Wrong, 8000},      {1, Wrong, 16000}, {1, Wrong, 30000},
                 {1, Wrong, 30000}, {600, Nothing, 30000}, {1, Nothing, 0},   {0, Wrong, 250}};
    MKSPasswordGuard guard;
    int64_t nowUs = 0;
    for (const auto& step : steps) {
        nowUs += step.afterS * 1'000'000LL;
        if (step.event == Wrong) {
            guard.NoteWrong("somebody", nowUs);
        } else if (step.event == Right) {
            guard.NoteRight("somebody");
        }
        MKSPasswordGuard asked = guard;
        EXPECT_EQ(asked.TakeDelayUs("somebody", 0, nowUs), step.delayMs * 1000LL) << nowUs;
        EXPECT_EQ(asked.TakeDelayUs("another", 0, nowUs), 0);
    }
}

// However many connections are opened at one moment, and closed again.
TEST(MKSPasswordGuard, GreetsParallelConnectionsOneByOne) {
    constexpr int64_t kSecondUs = 1'000'000;
    constexpr unsigned kConnections = 40;
    MKSPasswordGuard guard;
    std::vector<int64_t> delaysUs;
    for (unsigned i = 0; i < kConnections; i++) {
        delaysUs.push_back(guard.TakeDelayUs("attacker", i, 0));
    }
    EXPECT_LE(std::ranges::count_if(delaysUs, [](int64_t us) { return us < 30 * kSecondUs; }), 12);
    EXPECT_GE(std::set(delaysUs.begin(), delaysUs.end()).size(), kConnections - 10);
    for (unsigned i = 0; i < 1000; i++) {
        EXPECT_LE(guard.TakeDelayUs("attacker", kConnections, 0), 120 * kSecondUs);
    }
    EXPECT_EQ(guard.TakeDelayUs("owner", 3, 0), 0);
}

TEST_F(RemoteDisplay, FollowsItsSettings) {
    const auto key = [](const char* password) {
        const SecretBytes stored = Des_CopyKeySchedule(Des_SetKey(password, DesMode::Encrypt));
        return Base64_EasyEncode(stored.data(), stored.size());
    };
    ConfigDB_SetString(key("one").c_str(), "RemoteDisplay.vnc.key");
    PowerOn();
    const auto client = Connect();
    ASSERT_TRUE(client->Open("one")) << client->error();

    // A new password is for new clients.
    ConfigDB_SetString(key("two").c_str(), "RemoteDisplay.vnc.key");
    Reload();
    EXPECT_FALSE(Connect()->Open("one"));
    EXPECT_TRUE(Connect()->Open("two"));
    client->RequestUpdate(false);
    EXPECT_TRUE(client->ReadUpdate()) << client->error();

    // A key that is none lets nobody in, instead of everybody.
    ConfigDB_SetString("AAAA", "RemoteDisplay.vnc.key");
    Reload();
    EXPECT_FALSE(client->ReadMessage());
    EXPECT_FALSE(Connect()->Open());
    EXPECT_THAT(told, HasSubstr("RemoteDisplay.vnc.key is damaged"));

    // Without a password only this host gets in, unless an address is set.
    ConfigDB_Unset("RemoteDisplay.vnc.key");
    Reload();
    EXPECT_TRUE(Connect()->Open());
    EXPECT_FALSE(Connect("127.0.0.2")->Open());
    ConfigDB_SetString("127.0.0.2", "RemoteDisplay.vnc.ip");
    Reload();
    EXPECT_TRUE(Connect("127.0.0.2")->Open());

    // Without its layout the machine still has a screen.
    ConfigDB_SetString("/nowhere/de", "RemoteDisplay.vnc.keyMapFile");
    Reload();
    EXPECT_TRUE(Connect("127.0.0.2")->Open());
    EXPECT_THAT(told, HasSubstr("can't be read"));
    ConfigDB_SetBool(false, "RemoteDisplay.vnc.enabled");
    Reload();
    EXPECT_FALSE(Connect("127.0.0.2")->Open());
}

TEST_F(RemoteDisplay, TakesClientsOfTheDaemonWithTheirToken) {
    PowerOn();
    const struct {
        const char* token;
        bool isGood;
    } cases[] = {{"token", true}, {"tokem", false}};
    for (const auto& c : cases) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        handedOver = ends[0];
        ASSERT_EQ(write(daemonPipe[1], "x", 1), 1);
        RfbClient client(std::make_unique<PumpedSocket>(ends[1]));
        client.Send({reinterpret_cast<const uint8_t*>(c.token), 5});
        EXPECT_EQ(client.Open(), c.isGood) << client.error();
        if (c.isGood) {
            const MKSConsoleListing listing = MKSRemoteMgr_ListConsoles();
            ASSERT_EQ(listing.consoles.size(), 1U);
            EXPECT_EQ(listing.consoles[0].userName, "anna");
            EXPECT_EQ(listing.consoles[0].source, MKSConsoleSource::Daemon);
        }
    }
    EXPECT_THAT(capturedLog, HasSubstr("Failed client auth check"));
}

TEST_F(RemoteDisplay, SpeaksTLSWithClientsOfTheDaemon) {
    TestAuthority testAuthority;
    testAuthority.Sign("server", "/CN=localhost", "");
    authority = &testAuthority;
    PowerOn();
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    ASSERT_TRUE(bind(listener, any, length) == 0 && listen(listener, 1) == 0 &&
                getsockname(listener, any, &length) == 0);
    FILE* const client = popen(("(printf token; sleep 1) | timeout 100 openssl s_client -quiet "
                                "-connect 127.0.0.1:" +
                                std::to_string(ntohs(address.sin_port)) + " 2>/dev/null")
                                   .c_str(),
                               "r");
    handedOver = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    close(listener);
    isEncrypted = true;
    ASSERT_EQ(write(daemonPipe[1], "x", 1), 1);
    RunUntil([&] {
        PumpedSocket::Pump();
        return !MKSRemoteMgr_ListConsoles().consoles.empty();
    });
    Settle();
    char greeting[13] = {};
    EXPECT_EQ(fread(greeting, 1, 12, client), 12U);
    EXPECT_STREQ(greeting, "RFB 003.008\n");
    {
        const MKSLockScope lock;
        EXPECT_TRUE(MKSRemoteMgr_CloseConnection(MKSRemoteMgr_ListConnectionIds()[0]));
    }
    pclose(client);
    isEncrypted = false;
}

}  // namespace
