// The MAC layer with its settings and hooks, and its back-end against the host's real network
// stack, in a namespace of this program's own.
#include "devices/net/mac.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <poll.h>
#include <sys/resource.h>

#include <climits>
#include <filesystem>
#include <thread>

#include "devices/net/macAddress.h"
#include "devices/net/macFilter.h"
#include "devices/net/macInjection.h"
#include "devices/net/macVNet.h"
#include "devices/net/netPkt.h"
#include "devices/net/testing/adapterGuest.h"
#include "devices/net/testing/privateNetwork.h"
#include "devices/net/vnetDevice.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/netdetect/netlink.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/pollQEV.h"

using adapterGuest::wire;
using machineTest::timers;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

namespace {
// Tests adapters from the guest's side: what goes in through MAC_Transmit or comes out through
// MAC_Receive is compared with what the far end got or sent. MACLayer uses a back-end in memory,
// the `wire`; HostNetwork registers the real one, with sockets as the far end, and TapNetwork adds
// devices made with the ip command. The clock and the link's timers are replaced here, so nowNs
// moves only in Pass and a link timer fires only in ExpireLinkTimer. Tests that need an adapter
// call Start first; TearDown destroys it and expects no link timer to be left.
std::vector<machineTest::Timer> linkTimers;
uint64_t nowNs = 0;
bool restarts = false;
// This runs before main, and so before a test can open a socket in the host's own network.
const bool hasPrivateNetwork = PrivateNetwork_Enter();
}  // namespace

// Generated addresses take bytes from here: 6a and 7b return in the 06:c9:b1:6a:7b:12 that
// ChoosesAddresses expects.
std::optional<UUID> UUIDQEV_GetBiosUUID() {
    return UUID_ParseSpaced("00 11 22 33 44 55 66 77-88 99 aa bb cc 6a 7b fe");
}
uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }
bool PowerCycle_IsResuming() { return restarts; }
PollStatus PollQEV_AddVTimeTimer(PollCallbackFn callback, void* data, int64_t delayUs,
                                 MXUserRecLock*) {
    linkTimers.push_back({callback, data, delayUs});
    return PollSuccess;
}
bool PollQEV_RemoveVTimeTimer(PollCallbackFn, void*) {
    // All timers go at once, whichever callback is named. That will do while the link has one at a
    // time, which ExpireLinkTimer checks.
    return !std::exchange(linkTimers, {}).empty();
}

namespace {

using Settings = std::vector<std::pair<const char*, const char*>>;

class MACLayer : public guestMemoryTest::GuestMemory {
  protected:
    void SetUp() override {
        GuestMemory::SetUp();
        wire = {};
        MAC_RegisterBackend(&adapterGuest::kWireOps);
        ConfigDB_SetInt32(0, "ethernet.perfMonInterval");
    }
    void TearDown() override {
        // The adapter goes first, so that a link timer it forgot to remove is found on the next
        // line.
        mac_.reset();
        EXPECT_THAT(linkTimers, IsEmpty());
        GuestMemory::TearDown();
    }

    static void Set(const Settings& settings, int index = 0) {
        // The adapter's old settings go first. The dot in the prefix keeps ethernet10 apart from
        // ethernet1 and spares ethernet.perfMonInterval.
        ConfigDB_UnsetByPrefix("ethernet%d.", index);
        for (const auto& [key, value] : settings) {
            ConfigDB_SetText(value, "ethernet%d.%s", index, key);
        }
    }
    // The first of the pending messages, which are gone then.
    static std::string TakeReason() {
        const MsgList list = Msg_TakeList();
        return list.messages.empty() ? "" : list.messages.front().id;
    }

    MACAdapterPtr Create(int index, Settings settings) {
        settings.emplace_back("address", "02:00:00:01:02:03");
        Set(settings, index);
        // Stands for a guest that takes frames while it has buffers. The count is checked before
        // Receive, so without buffers a frame stays where it is. It reads through mac_, whichever
        // adapter calls.
        const auto receiveAll = [](void* data) {
            auto* const test = static_cast<MACLayer*>(data);
            for (Frame frame; test->buffers_ > 0 && !(frame = test->Receive()).empty();) {
                test->received_.push_back(frame);
                test->buffers_--;
            }
        };
        return MAC_Init(index, {.receiveReady = receiveAll,
                                .clientData = this,
                                .lock = lock_.get(),
                                .kind = MACAdapterKind::E1000});
    }
    void Start(const Settings& settings) {
        // The old adapter must be gone before Create makes the next with the same index. The
        // assignment alone would destroy it only afterwards.
        mac_.reset();
        mac_ = Create(0, settings);
        Connect();
    }
    void Connect() {
        ASSERT_TRUE(MAC_Connect(mac_.get(), nullptr)) << Msg_TakeText();
        MAC_SetAddress(mac_.get(), kTestGuestMAC);
        MAC_SetIFFlags(mac_.get(), MAC_IF_UP | MAC_IF_BROADCAST);
    }

    MACStatus Send(const Frame& frame) { return MAC_Transmit(mac_.get(), MACSGList(frame)); }
    Frame Receive() {
        Frame buffer(kMACBufferSize);
        // No frame and a negative status both give an empty result, so tests that care for the
        // status call MAC_Receive themselves.
        const bool ask = MAC_HasFramesToReceive(mac_.get());
        buffer.resize(std::max(ask ? MAC_Receive(mac_.get(), MACSGList(buffer)) : 0, 0));
        return buffer;
    }

    // Runs every timer and descriptor callback once, that much later.
    static void Pass(uint64_t ms) {
        nowNs += ms * 1'000'000;
        // This walks a copy, since callbacks may add and remove timers. Each runs whatever its
        // delay, so nothing but nowNs tells a callback that it came early.
        for (const machineTest::Timer& timer : std::vector(timers)) {
            timer.callback(timer.data);
        }
    }

    const std::unique_ptr<MXUserRecLock> lock_{MXUser_CreateRecLock("adapter", 601)};
    MACAdapterPtr mac_;
    std::vector<Frame> received_;
    int buffers_ = INT_MAX;
};

// ---- Settings ----------------------------------------------------------------------------------

TEST_F(MACLayer, ChoosesAddresses) {
    const auto stored = [](const char* address, const char* offset) {
        return Settings{{"generatedAddress", address}, {"generatedAddressOffset", offset}};
    };
    const auto jyp = [](const char* address) {
        return Settings{{"addressType", "jyp"}, {"generatedAddress", address}};
    };
    // Each case expects an address or the message that explains its absence. The first stored one
    // is kept: it has the UUID's 6a and 7b, and 0xFE plus the offset 1 is 0xFF. Other bytes there,
    // or the prefix 02, make a new one take its place, while 04:00:00 is refused outright.
    const std::pair<Settings, std::string> cases[] = {
        {{}, "06:c9:b1:6a:7b:12"},
        {stored("06:c9:b1:6a:7b:ff", "1"), "06:c9:b1:6a:7b:ff"},
        {stored("06:c9:b1:00:00:01", "1"), "06:c9:b1:6a:7b:12"},  // of another machine
        {stored("02:c9:b1:6a:7b:ff", "1"), "06:c9:b1:6a:7b:12"},
        {stored("04:00:00:6a:7b:ff", "1"), "msg.mac.badAddressOUI"},
        {{{"addressType", "STATIC"}, {"address", "2:0:0:0:0:1"}}, "02:00:00:00:00:01"},
        {{{"addressType", "static"}, {"address", ""}}, "msg.mac.noStaticAddress"},
        {{{"address", "12:34:56:78:9a:1bc"}}, "msg.mac.failedConvertingAddress"},
        {{{"addressType", "random"}}, "msg.mac.invalidAddressType"},
        {jyp("02:c9:b1:80:00:01"), "02:c9:b1:80:00:01"},
        {jyp("02:c9:b1:40:00:01"), "msg.mac.badJypAddress"},
        {jyp("06:c9:b1:00:00:01"), "msg.mac.badJypAddressOUI"},
    };
    for (const auto& [settings, expected] : cases) {
        Set(settings, 2);
        const std::optional<MACAddress> address = MAC_GetConfiguredAddress(2);
        // TakeReason also empties the list, so that a message isn't taken for the next case's.
        EXPECT_EQ(address ? MAC_FormatAddress(*address) : TakeReason(), expected);
    }
    Set({}, 2);
    ASSERT_TRUE(MAC_GetConfiguredAddress(2));
    EXPECT_THAT(SavedConfig(), testing::HasSubstr("generatedAddress = \"06:c9:b1:6a:7b:12\""));
}

TEST_F(MACLayer, FindsTheNetwork) {
    // A network name counts for more than the connection type: hostonly wins over nat. An unknown
    // name such as Office leads to the NAT network. The number in the result is the device's type.
    const std::pair<Settings, std::string> cases[] = {
        {{}, "/dev/vmnet0 2"},
        {{{"connectionType", "NAT"}}, "/dev/vmnet8 8"},
        {{{"connectionType", "nat"}, {"networkName", "hostonly"}}, "/dev/vmnet1 4"},
        {{{"networkName", "VMnet3"}}, "VMnet3 16"},
        {{{"networkName", "Office"}}, "/dev/vmnet8 8"},
        {{{"connectionType", "Custom"}, {"vnet", "vmnet1"}}, "vmnet1 16"},
        {{{"connectionType", "pvn"}}, "msg.mac.noPVN"},
        {{{"connectionType", "pvn"}, {"pvnID", "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00"}},
         "msg.mac.badPVN"},
        {{{"connectionType", "monitor_dev"}}, "msg.mac.noDevName"},
        {{{"connectionType", "wireless"}}, "msg.ethernet.badType"},
        {{{"dvs.switchId", "1"}}, "msg.mac.noDVS"},
    };
    for (const auto& [settings, expected] : cases) {
        Set(settings);
        const std::optional<VNetDevice> device = VNet_GetNetworkDevice(0);
        EXPECT_EQ(device ? device->name + " " + std::to_string(static_cast<int>(device->type))
                         : TakeReason(),
                  expected);
    }
    // The port builds a device's name from this number alone. Case and a suffix such as .5 don't
    // matter, but letters behind the digits or another path must give no number.
    EXPECT_EQ(MACVNet_GetVNetNumber("vmNET12.5"), 12u);
    for (const char* name : {"/dev/vmnet3x", "/dev/vmnet", "/dev/vmnet-1", "/etc/shadow"}) {
        EXPECT_EQ(MACVNet_GetVNetNumber(name), std::nullopt) << name;
    }
}

TEST_F(MACLayer, PolicyLimitsTheInterfaceFlags) {
    Start({{"noPromisc", "TRUE"}, {"downWhenAddrMismatch", "TRUE"}});
    // What the guest asked for is remembered: promiscuous mode is taken out, a foreign address
    // takes the adapter down, and its own brings it up again without another MAC_SetIFFlags.
    MAC_SetIFFlags(mac_.get(), MAC_IF_UP | MAC_IF_PROMISCUOUS);
    EXPECT_EQ(wire.flags, MAC_IF_UP);
    MAC_SetAddress(mac_.get(), kTestPeerMAC);
    EXPECT_EQ(wire.flags, 0u);
    MAC_SetAddress(mac_.get(), kTestGuestMAC);
    EXPECT_EQ(wire.flags, MAC_IF_UP);
}

// ---- Hooks -------------------------------------------------------------------------------------

TEST_F(MACLayer, ShapesBothDirections) {
    // 12,800 bytes in a tick, and a frame may overdraw them.
    Start({{"txbw.limit", "1000"}, {"rxbw.limit", "1000"}});
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 996);
    for (int i = 0; i < 60; i++) {
        // A queued frame counts as sent for the guest, even one that the full queue drops: of
        // these 60 only 50 get out.
        EXPECT_EQ(Send(frame), 996);
        wire.waiting.push_back(frame);
    }
    MAC_ReceiveReady(mac_.get());
    EXPECT_EQ(wire.sent.size() + received_.size(), 0u);
    // 12 frames of 996 bytes take 11,952 of the 12,800, so a 13th may still start, and overdraws
    // them by 148.
    Pass(100);
    EXPECT_EQ(wire.sent.size(), 13u);
    EXPECT_EQ(received_.size(), 13u);
    // One and a half ticks bring 19,200 bytes, less the 148 owed. 19 frames take 18,924 of those
    // 19,052, so a 20th still goes: 13 + 20 = 33.
    Pass(150);  // late, which is made up for
    EXPECT_EQ(wire.sent.size(), 33u);

    EXPECT_FALSE(MACBW_SetTxLimit(0, -2));
    EXPECT_FALSE(MACBW_SetTxLimit(1, 1));
    EXPECT_TRUE(MACBW_SetTxLimit(0, kMACInjectionOff));
    EXPECT_EQ(wire.sent.size(), 50u);  // what the queue had room for
    EXPECT_TRUE(MACBW_SetRxLimit(0, kMACInjectionOff));
    Pass(100);
    MAC_ReceiveReady(mac_.get());
    EXPECT_EQ(received_.size(), 60u);
    EXPECT_THAT(timers, IsEmpty());
}

TEST_F(MACLayer, DropsItsShareInBursts) {
    Start({{"txfi.droprate", "100"}, {"txfi.dropsize", "4"}});
    ASSERT_TRUE(MACFI_SetRxPacketDropRate(0, 1500, 0));
    wire.waiting.assign(3, TestFrame_Plain(kTestGuestMAC, 60));
    EXPECT_THAT(Receive(), IsEmpty());
    EXPECT_EQ(wire.waiting.size(), 2u);
    size_t lostInARow = 0;
    for (int i = 0; i < 10000; i++) {
        const size_t before = wire.sent.size();
        ASSERT_EQ(Send(Frame(60)), 60);
        if (wire.sent.size() == before) {
            lostInARow++;
        } else {
            // Two bursts may meet, so a run of losses is a multiple of 4 rather than 4 itself.
            ASSERT_EQ(std::exchange(lostInARow, 0) % 4, 0u);
        }
    }
    // The number fits a rate in thousandths that is spread over bursts: a frame starts one with a
    // chance of 100 / 1000 / 4 = 0.025, and 0.975 / (0.975 + 4 * 0.025) = 0.907 of the frames
    // pass.
    EXPECT_NEAR(wire.sent.size(), 9070, 200);
}

TEST_F(MACLayer, DelaysFramesAndDropsThemWithTheBackend) {
    Start({{"txlatency.latency", "3"}, {"rxlatency.latency", "100"}});  // 3 stands for 20
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 100);
    Send(frame);
    wire.waiting = {frame};
    EXPECT_THAT(Receive(), IsEmpty());
    // This is one short of the 20 ms. The next step leads to 99: the sent frame is through then,
    // and the received one is 1 ms short of its 100.
    Pass(19);
    EXPECT_THAT(wire.sent, IsEmpty());
    Pass(80);
    EXPECT_THAT(wire.sent, ElementsAre(frame));
    EXPECT_THAT(received_, IsEmpty());
    // The delay runs out during the stun, but a stunned machine gets no frames. This one arrives
    // only after the resume.
    MAC_CheckpointNotify(mac_.get(), CHECKPOINT_MODE_STUNNING);
    Pass(10);
    EXPECT_THAT(received_, IsEmpty());
    MAC_CheckpointNotify(mac_.get(), CHECKPOINT_MODE_CONTINUE_SYNC);
    Pass(4);
    EXPECT_THAT(received_, ElementsAre(TestFrame_AsReceived(frame)));

    Send(frame);
    // The frame that still waits for its delay goes with the connection and must not reach the
    // wire later.
    MAC_Disconnect(mac_.get(), MACDisconnectMode::Quiet);
    Pass(100);
    EXPECT_THAT(wire.sent, IsEmpty());
    EXPECT_EQ(Send(frame), kMACNoBackend);
}

// ---- The host's networks -----------------------------------------------------------------------

bool WaitReadable(int fd) {
    pollfd wanted = {fd, POLLIN, 0};
    return poll(&wanted, 1, 10'000) == 1;
}

// Runs the adapter against the host's real network stack, within the private namespace. The wire
// stays registered and takes the connections that the real back-end refuses, see
// LinkFollowsTheBridge.
class HostNetwork : public MACLayer {
  protected:
    void SetUp() override {
        MACLayer::SetUp();
        // Outside a namespace these tests would change the host's own network.
        if (!hasPrivateNetwork) {
            GTEST_SKIP() << "the host allows no network namespace";
        }
        VThread_Init("test");  // or the NAT network's thread ends the program as its last one
        ASSERT_TRUE(MACVNet_Init());
    }

    // The next frame of that type, without its check sequence; empty after ten seconds.
    Frame Await(uint16_t type) {
        // Frames of other types are thrown away on the way, so a test must await them in the order
        // in which they come.
        for (int i = 0; i < 10'000; i++) {
            Frame frame = Receive();
            if (frame.empty()) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            } else if (LoadBigEndian<uint16_t>(&frame[kEthTypeOffset]) == type) {
                frame.resize(frame.size() - kEthFCSSize);
                return frame;
            }
        }
        return {};
    }

    static Descriptor Listen(const char* address, uint16_t port) {
        Descriptor listener(socket(AF_INET, SOCK_DGRAM, 0));
        const sockaddr_in name = {AF_INET, htons(port), {inet_addr(address)}};
        EXPECT_EQ(bind(listener.Get(), reinterpret_cast<const sockaddr*>(&name), sizeof name), 0);
        return listener;
    }
    static Frame TakeDatagram(const Descriptor& listener, sockaddr_in* sender = nullptr) {
        Frame bytes(2000);
        socklen_t length = sizeof *sender;
        EXPECT_TRUE(WaitReadable(listener.Get()));
        // MSG_DONTWAIT keeps a datagram that never came from blocking the program; the result is
        // empty then. One of more than 2000 bytes would be cut.
        bytes.resize(std::max<ssize_t>(
            recvfrom(listener.Get(), bytes.data(), bytes.size(), MSG_DONTWAIT,
                     reinterpret_cast<sockaddr*>(sender), sender != nullptr ? &length : nullptr),
            0));
        return bytes;
    }

    // Lets the link's timer expire and returns its delay.
    static int64_t ExpireLinkTimer() {
        // The list is emptied before the callbacks run, so a timer that they set is left for the
        // next call. The clock doesn't move, and -1 means that none was set.
        const std::vector<machineTest::Timer> due = std::exchange(linkTimers, {});
        EXPECT_EQ(due.size(), 1u);
        for (const machineTest::Timer& timer : due) {
            timer.callback(timer.data);
        }
        return due.empty() ? -1 : due.front().delayUs;
    }
};

TEST_F(HostNetwork, NATGivesAnAddressAndReachesAllButLoopback) {
    Start({{"connectionType", "nat"}});
    // The NAT network's link follows the host's without a setting. It is down at first, Pass lets
    // the adapter read the first event, and the change waits for a timer of 100 ms.
    EXPECT_FALSE(MAC_IsLinkUp(mac_.get()));
    Pass(0);
    EXPECT_EQ(ExpireLinkTimer(), 100'000);
    EXPECT_TRUE(MAC_IsLinkUp(mac_.get()));

    Frame discover(300);
    discover[0] = discover[1] = 1;  // a request, over Ethernet
    discover[2] = sizeof(MACAddress);
    // This is a DHCP discover: the hardware address lies at byte 28 and the options at 236. They
    // begin with the cookie 99 130 83 99, then comes option 53 with the length 1 and the value 1,
    // and 255 ends them.
    std::ranges::copy(kTestGuestMAC, &discover[28]);
    std::ranges::copy(Frame{99, 130, 83, 99, 53, 1, 1, 255}, &discover[236]);
    Send(TestDatagram{.destination = kEthBroadcast,
                      .tcp = false,
                      .sourceAddress = 0,
                      .destinationAddress = UINT32_MAX,
                      .sourcePort = 68,
                      .destinationPort = 67,
                      .payload = discover}
             .Build());
    const Frame offer = Await(ETH_TYPE_IPV4);
    // Behind 14 + 20 + 8 bytes of headers the offered address is at byte 16 of the message, so at
    // 58. It must be 10.0.2.15.
    ASSERT_GT(offer.size(), 62u);
    EXPECT_EQ(LoadBigEndian<uint32_t>(&offer[58]), 0x0A00020Fu);

    // The listener takes every address, so the first datagram to arrive tells what was refused.
    const Descriptor listener = Listen("0.0.0.0", 7000);
    for (const uint32_t address : {0x7F000001u, 0x7F010203u, 0u, 0x0A000202u, 0xC0000201u}) {
        Send(TestDatagram{.tcp = false,
                          .destinationAddress = address,
                          .sourcePort = static_cast<uint16_t>(2000 + (address >> 24)),
                          .destinationPort = 7000,
                          .payload = Frame(1, address >> 24)}
                 .Build());
    }
    sockaddr_in sender;
    EXPECT_THAT(TakeDatagram(listener, &sender), ElementsAre(0xC0));
    const Frame answer = TestFrame_Pattern(1400);
    sendto(listener.Get(), answer.data(), answer.size(), 0, reinterpret_cast<sockaddr*>(&sender),
           sizeof sender);
    Frame frame;
    do {  // behind the errors for the others
        // Byte 23 is the protocol, 14 + 9. An empty frame ends the loop too, so a lost answer
        // fails the check of the size instead of hanging here.
        frame = Await(ETH_TYPE_IPV4);
    } while (!frame.empty() && frame[23] != IPPROTO_UDP);
    ASSERT_EQ(frame.size(), 42 + answer.size());
    EXPECT_EQ(Frame(frame.begin() + 42, frame.end()), answer);
}

TEST_F(HostNetwork, NATTakesFragmentsOnlyInOrder) {
    Start({{"connectionType", "nat"}});
    const Descriptor listener = Listen(kPrivateHostAddress, 7000);
    // Sends a part of a datagram as an IP fragment. `start` and `end` count from behind the IP
    // header and include the 8 bytes of the UDP header, so a payload of 1100 ends at 1108. `start`
    // must be a multiple of 8, as the header holds an eighth of it: 800 becomes 100.
    const auto sendPart = [&](const Frame& whole, size_t start, size_t end) {
        constexpr size_t kPayload = kEthHeaderSize + kIPv4HeaderSize;
        Frame part(whole.begin(), whole.begin() + kPayload);
        part.insert(part.end(), whole.begin() + kPayload + start, whole.begin() + kPayload + end);
        uint8_t* const ip = &part[kEthHeaderSize];
        const bool isLast = kPayload + end == whole.size();
        StoreBigEndian(ip + kIPv4LengthOffset, static_cast<uint16_t>(part.size() - kEthHeaderSize));
        StoreBigEndian(ip + kIPv4FragmentOffset,
                       static_cast<uint16_t>((isLast ? 0 : kIPv4MoreFragments) | start / 8));
        StoreBigEndian<uint16_t>(ip + kIPv4ChecksumOffset, 0);
        // The field was set to 0 before, since the checksum must not count itself. The sum is
        // stored as it lies in memory, without swapping bytes.
        const uint16_t checksum = ~InetCsum_Partial(ip, kIPv4HeaderSize);
        memcpy(ip + kIPv4ChecksumOffset, &checksum, sizeof checksum);
        Send(part);
    };
    const auto datagram = [](uint16_t id, size_t length) {
        return TestDatagram{
            .tcp = false, .ipId = id, .destinationPort = 7000, .payload = TestFrame_Pattern(length)}
            .Build();
    };
    // Bytes 400 to 800 never come, so this one must not be delivered. If it were, the listener
    // would take it first and the comparison below would fail.
    const Frame lost = datagram(1, 1100);
    sendPart(lost, 800, 1108);  // on which the library alone crashes
    sendPart(lost, 0, 400);
    sendPart(lost, 800, 1108);
    const Frame first = datagram(2, 1200);
    // Two datagrams may be under way at once, as long as each keeps its own order. The first is
    // complete before the second and so arrives before it.
    const Frame second = datagram(3, 1300);
    sendPart(first, 0, 400);
    sendPart(second, 0, 800);
    sendPart(first, 400, 800);
    sendPart(first, 800, 1208);
    sendPart(second, 800, 1308);
    EXPECT_EQ(TakeDatagram(listener), TestFrame_Pattern(1200));
    EXPECT_EQ(TakeDatagram(listener), TestFrame_Pattern(1300));
}

TEST_F(HostNetwork, NATLeavesDescriptorsToTheMachine) {
    rlimit old;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &old), 0);
    // The NAT network may use only a part of these 600: 1001 source ports go by, yet fewer than
    // 260 descriptors are open at the end.
    const rlimit few = {600, old.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    Start({{"connectionType", "nat"}});
    // A port that is in use all the time, among others that are used once: those make room.
    const Descriptor listener = Listen(kPrivateHostAddress, 7000);
    // Sends from a port of the guest and returns the port that the host saw for it. The same
    // result for 999 later on means that its socket was kept, not closed and opened again.
    const auto sendFrom = [&](uint16_t port) {
        Send(TestDatagram{
            .tcp = false, .sourcePort = port, .destinationPort = 7000, .payload = Frame(10)}
                 .Build());
        sockaddr_in sender = {};
        EXPECT_EQ(TakeDatagram(listener, &sender).size(), 10u) << port;
        return sender.sin_port;
    };
    const in_port_t used = sendFrom(999);
    for (uint16_t port = 1000; port < 2000; port++) {
        sendFrom(port);
        if (port % 10 == 0) {
            ASSERT_EQ(sendFrom(999), used) << port;
        }
    }
    const Descriptor server(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in name = {AF_INET, htons(7001), {inet_addr(kPrivateHostAddress)}};
    ASSERT_EQ(bind(server.Get(), reinterpret_cast<const sockaddr*>(&name), sizeof name), 0);
    ASSERT_EQ(listen(server.Get(), 1), 0);
    Send(TestDatagram{.destinationPort = 7001, .tcpFlags = kTCPFlagSYN}.Build());
    EXPECT_TRUE(WaitReadable(server.Get()));  // connections have a share of their own
    const std::filesystem::directory_iterator open("/proc/self/fd");
    EXPECT_LT(std::distance(begin(open), end(open)), 260);
    // The limit holds for the whole process and would stay for the tests that follow.
    setrlimit(RLIMIT_NOFILE, &old);
}

// Closes the process's connections to a port, as the kernel does when the process is killed. What
// the guest has ended has a second to get ready for that.
void CloseAsKilled(uint16_t port) {
    // Connections are found by the port of their far end, so the sockets that the test has
    // accepted are left alone. Descriptors that aren't connected sockets fail in getpeername and
    // are passed over.
    for (int fd = 0; fd < 1000; fd++) {
        sockaddr_in name = {};
        socklen_t size = sizeof name;
        if (getpeername(fd, reinterpret_cast<sockaddr*>(&name), &size) != 0 ||
            name.sin_port != htons(port)) {
            continue;
        }
        // A close with linger on and a time of 0 resets the connection. The loop waits until the
        // socket's owner has turned that off, at most 1000 times 1 ms, and then goes on either
        // way.
        linger resets = {.l_onoff = 1, .l_linger = 0};
        for (int i = 0; i < 1000 && resets.l_onoff != 0; i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            size = sizeof resets;
            getsockopt(fd, SOL_SOCKET, SO_LINGER, &resets, &size);
        }
        // dup2 closes the socket and puts /dev/null in its place in one step. A plain close would
        // free the number, and the owner might then use a descriptor that isn't its own.
        dup2(Descriptor(open("/dev/null", O_RDONLY)).Get(), fd);
    }
}

// Otherwise a program of the host would take the first part of an upload for all of it.
TEST_F(HostNetwork, NATEndsOnlyWhatTheGuestHasEnded) {
    const Descriptor server(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in name = {AF_INET, htons(7002), {inet_addr(kPrivateHostAddress)}};
    ASSERT_EQ(bind(server.Get(), reinterpret_cast<const sockaddr*>(&name), sizeof name), 0);
    ASSERT_EQ(listen(server.Get(), 1), 0);
    const Settings nat = {{"connectionType", "nat"}};
    const auto unplug = [this] { MAC_Disconnect(mac_.get(), MACDisconnectMode::Quiet); };
    // PowerCycle_IsResuming is true only while the old adapter is destroyed, as that is when its
    // connections are kept for the next one. `meanwhile` runs while there is no adapter.
    const auto restart = [&](const std::function<void()>& meanwhile) {
        restarts = true;
        mac_.reset();
        restarts = false;
        meanwhile();
        Start(nat);
    };
    uint8_t flags;
    TestDatagram segment = {.destinationPort = 7002};
    Descriptor peer;
    // A segment of the network's that acknowledges so much of the guest's, or with that flag.
    const auto awaitSegment = [&](uint32_t acknowledged, uint8_t flag = 0) {
        // Byte 4 of the TCP header is the sequence number, byte 8 the acknowledgement. A SYN or
        // FIN takes up a number of its own, hence the one more that the next segment acknowledges.
        const size_t tcp = segment.L4Offset();
        Frame frame;
        do {
            frame = Await(ETH_TYPE_IPV4);
        } while (!frame.empty() && (LoadBigEndian<uint32_t>(&frame[tcp + 8]) < acknowledged ||
                                    (frame[tcp + kTCPFlagsOffset] & flag) != flag));
        segment.acknowledged = frame.empty() ? 0 : LoadBigEndian<uint32_t>(&frame[tcp + 4]) + 1;
    };
    const auto end = [&] { flags |= kTCPFlagFIN; };
    const auto endAfterPeer = [&] {
        // The far side ends its direction first, and the guest must have seen that FIN before it
        // sends its own.
        shutdown(peer.Get(), SHUT_WR);
        awaitSegment(1005, kTCPFlagFIN);
        end();
    };
    // `result` is what the far side reads after `some`: `end` where the guest sent a FIN, the text
    // alone where the connection lives on. Pulling the cable or restarting keeps a connection; it
    // is reset when the adapter or its network is gone for good.
    const struct {
        const char* what;
        std::function<void()> happens;
        const char* result;
        bool isKilled = false;
    } cases[] = {
        {"the guest ends it", end, "more, end"},
        {"it does so after the other side", endAfterPeer, "more, end"},
        {"it ends it, and the process is killed", end, "more, end", true},
        {"the process is killed", [] { CloseAsKilled(7002); }, "reset"},
        {"the cable is out for a moment", [&] { unplug(), Connect(); }, "more"},
        {"the machine restarts", [&] { restart([] {}); }, "more"},
        {"it restarts without its cable", [&] { unplug(), restart([] {}); }, "more"},
        {"the adapter goes", [&] { Start(nat); }, "reset"},
        {"it goes without its cable", [&] { unplug(), Start(nat); }, "reset"},
        {"it changes its network", [&] { unplug(), MAC_ForgetNetwork(0), Connect(); }, "reset"},
        {"it isn't back", [&] { restart([] { MAC_ForgetNetwork(0); }); }, "reset"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Start(nat);
        segment.sourcePort++;
        const auto send = [&](uint32_t sequence, uint8_t tcpFlags, const std::string& text) {
            segment.sequence = sequence;
            segment.tcpFlags = tcpFlags;
            segment.payload.assign(text.begin(), text.end());
            Send(segment.Build());
        };
        // The SYN takes the number 1000, `some` 1001 to 1004, `more` 1005 to 1008 and a FIN 1009.
        // So 1001, 1005 and 1010 are the acknowledgements to wait for.
        send(1000, kTCPFlagSYN, "");
        awaitSegment(1001, kTCPFlagSYN);
        flags = 0x10;  // an acknowledgement
        send(1001, flags, "some");
        peer.Reset(accept(server.Get(), nullptr, nullptr));
        // A length of 0 is the end of the stream, -1 a reset. Ten seconds without anything give
        // `end` as well.
        const auto receive = [&]() -> std::string {
            char text[8];
            const ssize_t length = WaitReadable(peer.Get()) ? read(peer.Get(), text, 8) : 0;
            return length > 0 ? std::string(text, length) : length == 0 ? "end" : "reset";
        };
        EXPECT_EQ(receive(), "some");
        c.happens();
        send(1005, flags, "more");
        const bool ends = (flags & kTCPFlagFIN) != 0;
        if (ends) {
            // By now the network has taken the text and the FIN, but the far side has read
            // neither. It must still get both when the adapter goes or the process is killed.
            awaitSegment(1010);
            c.isKilled ? CloseAsKilled(7002) : mac_.reset();  // what wasn't read yet still comes
        }
        std::string result = receive();
        result += ends ? ", " + receive() : "";
        EXPECT_EQ(result, c.result);
    }
}

// Adds tap devices and bridges, made with the ip command. The host-only tests use vmnet1 and its
// first port vmnet1-0, the bridged one vmnet0 with up0 as a port that leads outside.
class TapNetwork : public HostNetwork {
  protected:
    void SetUp() override {
        HostNetwork::SetUp();
        if (access("/dev/net/tun", R_OK | W_OK) != 0 || system("ip link >/dev/null") != 0) {
            GTEST_SKIP() << "needs /dev/net/tun and the ip command";
        }
        // New devices would send frames of their own.
        std::ofstream("/proc/sys/net/ipv6/conf/default/disable_ipv6") << 1;
    }
    void TearDown() override {
        // The adapter lets go of its device before the links are deleted. Outside the namespace
        // the command would hit links of the host, hence the condition; `true` makes up for links
        // that a test never made.
        HostNetwork::TearDown();
        if (hasPrivateNetwork) {
            Ip("link del vmnet0 2>/dev/null; ip link del up0 2>/dev/null; true");
        }
    }

    static void Ip(const std::string& arguments) {
        ASSERT_EQ(system(("ip " + arguments).c_str()), 0) << arguments;
    }
    // Sends to the adapter on the first port of the host-only network.
    static void Inject(const Frame& frame) {
        // What the kernel sends out through a tap device is what its port reads. The index is
        // looked up each time, because a test may have made the device anew.
        const Descriptor raw(socket(AF_PACKET, SOCK_RAW, 0));
        const sockaddr_ll to = {.sll_family = AF_PACKET,
                                .sll_ifindex = static_cast<int>(if_nametoindex("vmnet1-0"))};
        ASSERT_EQ(sendto(raw.Get(), frame.data(), frame.size(), 0,
                         reinterpret_cast<const sockaddr*>(&to), sizeof to),
                  std::ssize(frame));
    }
    // The kernel tells of a carrier up to a second late.
    void AwaitLinkEvent() {
        // This drops what was logged before, so that only a new event counts.
        TakeLog();
        for (int i = 0; i < 1000 && TakeLog().find("event, up") == std::string::npos; i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            Pass(0);
        }
    }

    static auto Delay(int64_t delayUs) {
        return testing::Field(&machineTest::Timer::delayUs, delayUs);
    }

    static constexpr uint16_t kPlainType = 0x88B5;
};

TEST_F(TapNetwork, KernelAcceptsOffloadedFrames) {
    Start({{"connectionType", "hostonly"}, {"noForgedSrcAddr", "TRUE"}});
    Ip("link set vmnet1-0 address 02:00:00:09:09:09");
    ASSERT_TRUE(PrivateNetwork_SetAddress("vmnet1-0", "10.0.2.1", 24));
    const Descriptor listener = Listen("10.0.2.1", 80);
    const TestDatagram datagram = {
        .tcp = false, .destinationAddress = 0x0A000201, .payload = TestFrame_Pattern(2001)};
    // From guest memory, across a page.
    const Frame large = datagram.BuildWith(TestChecksums::ForSegmentation);
    PhysMem_Write(0x10F00, large.data(), large.size(), 0, 0);
    MACSGList list(MACSGList::GuestPhysical);
    list.Append(0x10F00, large.size());
    // The whole datagram is too long for one frame and must fail without the segmentation that
    // follows.
    EXPECT_EQ(MAC_Transmit(mac_.get(), list), kMACSendFailed);
    // 2001 bytes with an mss of 1001 make two datagrams, of 1001 and 1000 bytes.
    NetPktOffload offload = {.mss = 1001};
    ASSERT_TRUE(NetPkt_ParseTxHeaders(mac_.get(), list, &offload));
    const NetPktSegments segments = NetPkt_TxOffload(mac_.get(), list, offload);
    Frame arrived;
    for (const NetPktSegment* segment = segments.get(); segment; segment = segment->next) {
        EXPECT_EQ(MAC_Transmit(mac_.get(), MACSGList(segment->Frame())), segment->length);
        std::ranges::copy(TakeDatagram(listener), std::back_inserter(arrived));
    }
    EXPECT_EQ(arrived, datagram.payload);

    // A frame with another machine's address as its source isn't sent, yet that is no failure: the
    // status is 0.
    EXPECT_EQ(Send(TestFrame_Plain(kEthBroadcast, 60, kTestPeerMAC)), 0);
    // 60 bytes from there would run past the end of the 64-bit address space.
    list.entries[0] = {UINT64_MAX - 10, 60};
    EXPECT_EQ(MAC_Transmit(mac_.get(), list), kMACBadAddress);
    EXPECT_EQ(mac_->statistics.txPackets, 2u);
}

TEST_F(TapNetwork, ABatchKeepsItsOrderAndTellsOfEachFrame) {
    Start({{"connectionType", "hostonly"}, {"noForgedSrcAddr", "TRUE"}});
    Ip("link set vmnet1-0 address 02:00:00:09:09:09");
    ASSERT_TRUE(PrivateNetwork_SetAddress("vmnet1-0", "10.0.2.1", 24));
    const Descriptor listener = Listen("10.0.2.1", 80);
    std::vector<std::pair<uint32_t, MACStatus>> results;
    const auto note = [](void* data, const MACSGList&, MACStatus status, uint32_t tag) {
        static_cast<decltype(results)*>(data)->emplace_back(tag, status);
    };
    const Frame forged = TestFrame_Plain(kEthBroadcast, 60, kTestPeerMAC);
    const Frame tooLong = TestFrame_Plain(kEthBroadcast, kMACBufferSize + 1);
    MACSGList nowhere(MACSGList::GuestPhysical);
    nowhere.Append(UINT64_MAX - 10, 60);
    std::vector<std::pair<uint32_t, MACStatus>> expected;
    Frame numbers;
    {
        // The batch sends what it still holds when it is destroyed, so the results are complete
        // only behind this block.
        MACTxBatch batch(mac_.get(), note, &results);
        for (uint8_t i = 0; i < 40; i++) {
            Frame frame =
                TestDatagram{.tcp = false, .destinationAddress = 0x0A000201, .payload = {i}}
                    .Build();
            // Refused frames lie between good ones and still get their results in turn. Four of
            // the 40 are refused, so 36 arrive. The forged ones at 3 and 20 don't count as errors,
            // those at 7 and 9 do.
            if (i == 3 || i == 20) {
                batch.Add(MACSGList(forged), i);
                expected.emplace_back(i, 0);
            } else if (i == 7) {
                batch.Add(MACSGList(tooLong), i);
                expected.emplace_back(i, kMACSendFailed);
            } else if (i == 9) {
                batch.Add(nowhere, i);
                expected.emplace_back(i, kMACBadAddress);
            } else {
                batch.Add(MACSGList(frame), i);
                expected.emplace_back(i, frame.size());
                numbers.push_back(i);
            }
            std::ranges::fill(frame, 0xEE);  // the guest's buffers are its own again
        }
    }
    EXPECT_EQ(results, expected);
    Frame arrived;
    for (size_t i = 0; i < numbers.size(); i++) {
        std::ranges::copy(TakeDatagram(listener), std::back_inserter(arrived));
    }
    EXPECT_EQ(arrived, numbers);
    EXPECT_EQ(mac_->statistics.txPackets, numbers.size());
    EXPECT_EQ(mac_->statistics.txErrors, 2u);

    // While the device is down it refuses each frame.
    Ip("link set vmnet1-0 down");
    results.clear();
    MACTxBatch batch(mac_.get(), note, &results);
    for (uint32_t i = 0; i < 5; i++) {
        batch.Add(MACSGList(TestFrame_Plain(kEthBroadcast, 60, kTestGuestMAC)), i);
    }
    // This batch outlives the checks, so it has to be sent by hand. Its 5 errors and the 2 from
    // before make 7.
    batch.Send();
    EXPECT_THAT(results, testing::Each(testing::Field(&std::pair<uint32_t, MACStatus>::second,
                                                      kMACSendFailed)));
    EXPECT_EQ(results.size(), 5u);
    EXPECT_EQ(mac_->statistics.txErrors, 7u);
}

TEST_F(TapNetwork, PortPassesOnlyWhatTheAdapterAskedFor) {
    Start({{"connectionType", "hostonly"}});
    constexpr MACAddress kListed = {0x01, 0, 0x5E, 0, 0, 1};
    constexpr MACAddress kHashed = {0x01, 0, 0x5E, 0, 0, 2};
    constexpr MACAddress kOther = {0x01, 0, 0x5E, 0, 0, 3};
    // One address is listed, the other gets in only by its bit: shifted by 26, the inverted
    // checksum keeps its upper six bits, which choose one of 64.
    MAC_SetMulticastFilter(mac_.get(),
                           {std::span(&kListed, 1), 1ull << (~Util_Crc32(&kHashed, 6) >> 26)});
    const struct {
        uint32_t flags;
        MACAddress destination;
        bool passes;
    } cases[] = {
        {0, kTestPeerMAC, false},
        {MAC_IF_PROMISCUOUS, kTestPeerMAC, true},
        {0, kEthBroadcast, false},
        {MAC_IF_BROADCAST, kEthBroadcast, true},
        {0, kListed, false},
        {MAC_IF_MULTICAST, kListed, true},
        {MAC_IF_MULTICAST, kHashed, true},
        {MAC_IF_MULTICAST, kOther, false},
        {MAC_IF_ALL_MULTICAST, kOther, true},
    };
    // The marker follows each frame and passes in every case. If it comes first, the frame was
    // refused, and there is no need to wait for something that never comes.
    const Frame marker = TestFrame_Plain(kTestGuestMAC, 70);
    for (const auto& [flags, destination, passes] : cases) {
        MAC_SetIFFlags(mac_.get(), MAC_IF_UP | flags);
        Inject(TestFrame_Plain(destination, 80));
        Inject(marker);
        const bool passed = Await(kPlainType) != marker;
        EXPECT_EQ(passed, passes) << flags << " " << MAC_FormatAddress(destination);
        // The marker has to be taken here as well, or it would be the next case's first frame.
        EXPECT_TRUE(!passed || Await(kPlainType) == marker);
    }
}

TEST_F(TapNetwork, TheFirstRuleThatMatchesDecides) {
    using enum NetFilterDirection;
    const NetDetectHostList anywhere = NetDetect_ParseHostList("0.0.0.0/0");
    const NetFilterRuleset set = {
        .defaultAllow = false,
        .rules = {{false, Both, IPPROTO_UDP, NetDetect_ParseHostList("192.0.2.0/24")},
                  {true, Out, NetFilterRule::kAnyProtocol, anywhere, {}, {{80, 81}}},
                  {true, In, IPPROTO_TCP, anywhere, {{22, 22}}}}};
    const auto cut = [](Frame frame, size_t length) { return frame.resize(length), frame; };
    const Frame ssh = TestDatagram{.destination = kTestGuestMAC, .destinationPort = 22}.Build();
    // The TCP header ends at 14 + 20 + 20 = 54, so 53 bytes cut it short and are refused. 30 bytes
    // end within the IP header and pass, 10 aren't even an Ethernet header and don't. A later
    // fragment has no ports to match, and a VLAN tag doesn't hide port 82.
    const struct {
        Frame frame;
        bool sent, received;
    } cases[] = {
        {TestDatagram{}.Build(), true, false},
        {TestDatagram{.vlan = 5, .destinationPort = 82}.Build(), false, false},
        {TestDatagram{.tcp = false}.Build(), false, false},
        {TestDatagram{.tcp = false, .destinationAddress = 1}.Build(), true, false},
        {TestDatagram{.fragmentWord = 1}.Build(), false, false},
        {TestDatagram{.ipv6 = true, .destinationPort = 1}.Build(), true, true},
        {ssh, false, true},
        {cut(ssh, 53), false, false},
        {cut(ssh, 30), true, true},
        {cut(ssh, 10), false, false},
    };
    Start({{"connectionType", "hostonly"}});
    MACFilter_SetRules(0, set);
    // The rules are set but not enabled yet, so a frame that they refuse below still goes out.
    EXPECT_EQ(Send(ssh), std::ssize(ssh));
    MACFilter_SetEnabled(true);
    for (int i = 0; const auto& [frame, sent, received] : cases) {
        EXPECT_EQ(Send(frame) != 0, sent) << i;
        EXPECT_EQ(MACFilter_Receive(0, frame), received) << i;
        i++;
    }
    Inject(TestDatagram{.destination = kTestGuestMAC}.Build());
    Inject(ssh);
    // The frame injected before `ssh` must not arrive, so this one is the first. Short frames are
    // padded on the way, which `cut` takes off again.
    EXPECT_EQ(cut(Await(ETH_TYPE_IPV4), ssh.size()), ssh);
    MACFilter_SetEnabled(false);
}

TEST_F(TapNetwork, FramesWaitForABufferThatFits) {
    Start({{"connectionType", "hostonly"}});
    // With the usual limit the kernel would refuse to send the frame of 1601 bytes.
    Ip("link set vmnet1-0 mtu 9000");
    const Frame small = TestFrame_Plain(kTestGuestMAC, 42);
    const Frame large = TestFrame_Plain(kTestGuestMAC, 1514);
    for (const Frame& frame : {small, large, large, TestFrame_Plain(kTestGuestMAC, 1601), small}) {
        Inject(frame);
    }
    // Without buffers the port stays readable, and must not be polled all the time.
    buffers_ = 0;
    Pass(0);
    EXPECT_THAT(timers, Contains(Delay(10'000)));

    Frame buffer(kMACBufferSize, 0xEE);
    const auto receive = [&](size_t size) {
        return MAC_Receive(mac_.get(), MACSGList(std::span(buffer).first(size)));
    };
    // 42 bytes are padded to 60, and the check sequence makes 64. A refusal leaves the frame in
    // place, so the next call with enough room gets it.
    EXPECT_EQ(receive(63), kMACBufferTooSmall);
    EXPECT_EQ(receive(64), 64);
    EXPECT_EQ(Frame(buffer.begin(), buffer.begin() + 64), TestFrame_AsReceived(small));
    EXPECT_THAT(timers, Not(Contains(Delay(10'000))));
    EXPECT_EQ(receive(1517), kMACBufferTooSmall);
    EXPECT_EQ(receive(1518), 1518);
    EXPECT_EQ(receive(1517), kMACBufferTooSmall);
    EXPECT_EQ(receive(kMACBufferSize), 1518);
    EXPECT_EQ(Frame(buffer.begin(), buffer.begin() + 1518), TestFrame_AsReceived(large));
    EXPECT_EQ(receive(kMACBufferSize), 64);  // the one before it is too long for any
}

// Frames that have left the device can't wake anybody.
TEST_F(TapNetwork, FramesReadAheadAreNotForgotten) {
    Start({{"connectionType", "hostonly"}});
    std::vector<Frame> expected;
    for (size_t length = 60; length < 80; length++) {
        Inject(TestFrame_Plain(kTestGuestMAC, length));
        expected.push_back(TestFrame_AsReceived(TestFrame_Plain(kTestGuestMAC, length)));
    }
    // Lets the guest take `count` more frames and stop with others waiting. The timer of 10 ms has
    // to be there, as the descriptor doesn't become readable for frames that have left the device.
    const auto takeOnly = [&](int count, size_t total) {
        buffers_ = count;
        Pass(0);
        EXPECT_EQ(received_.size(), total);
        EXPECT_THAT(timers, Contains(Delay(10'000)));
    };
    takeOnly(2, 2);
    takeOnly(0, 2);
    EXPECT_EQ(Receive(), expected[2]);  // the guest asks by itself
    received_.push_back(expected[2]);
    EXPECT_THAT(timers, Contains(Delay(10'000)));
    // A stunned machine has no timers, but the frames read ahead stay. After the resume 3 + 7 = 10
    // have come, still in order.
    MAC_CheckpointNotify(mac_.get(), CHECKPOINT_MODE_STUNNING);
    EXPECT_THAT(timers, IsEmpty());
    MAC_CheckpointNotify(mac_.get(), CHECKPOINT_MODE_CONTINUE_SYNC);
    takeOnly(7, 10);
    buffers_ = INT_MAX;
    Pass(0);
    EXPECT_EQ(received_, expected);
    EXPECT_THAT(timers, Not(Contains(Delay(10'000))));
}

TEST_F(TapNetwork, GoesOnWhenTheAdministratorHasRestartedTheNetwork) {
    Start({{"connectionType", "hostonly"}});
    const auto masterOfTap = [] {
        const auto links = Netlink_ListLinks();
        return std::ranges::find(*links, "vmnet1-0", &NetlinkLink::name)->master;
    };
    // The network's first bridge, too, may come after the machine.
    for (const char* before : {"link show vmnet1-0 >/dev/null", "link del vmnet1"}) {
        Ip(before);
        EXPECT_EQ(masterOfTap(), 0);
        Ip("link add vmnet1 type bridge && ip link set vmnet1 up");
        Pass(0);
        EXPECT_EQ(masterOfTap(), static_cast<int>(if_nametoindex("vmnet1"))) << before;
    }

    // The port loses its device here. A timer of one second then tries to get a new one.
    Ip("link del vmnet1-0 && ip link del vmnet1");
    Pass(0);
    EXPECT_THAT(timers, Contains(Delay(1'000'000)));
    // The port mustn't be first to make its device.
    for (const char* step :
         {"link add vmnet1 type bridge", "tuntap add vmnet1-0 mode tap", "link set vmnet1 up"}) {
        Ip(step);
        Pass(1000);
        Pass(1000);
    }
    const Frame frame = TestFrame_Plain(kTestGuestMAC, 60);
    Frame received;
    for (int i = 0; i < 1000 && received.empty(); i++) {  // the kernel notes a carrier a bit late
        Inject(frame);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        received = Receive();
    }
    EXPECT_EQ(received, TestFrame_AsReceived(frame));
    EXPECT_EQ(Send(frame), 60);
    mac_.reset();
    Ip("link del vmnet1-0 && ip link del vmnet1");
}

TEST_F(TapNetwork, MachinesLeaveTheBridgeItsAddress) {
    const auto hasAddress = [](const std::string& address) {
        Ip("link show vmnet1 | grep -q " + address);
    };
    const Settings hostOnly = {{"connectionType", "hostonly"}};
    Ip("link add vmnet1 up type bridge");
    // A Linux bridge whose address nobody has set takes the lowest among its ports. fc is below
    // the fe of the adapters' ports, so up0 decides while it is there.
    Ip("link add up0 address fc:00:00:00:00:01 master vmnet1 type veth peer name far0");
    Start(hostOnly);
    hasAddress("fc:00:00:00:00:01");
    Ip("link del up0");
    const std::string ofPorts = "fe:00:b0:c9:73:82";
    hasAddress(ofPorts);
    // The second adapter joins before the first leaves, so the bridge is never without a port. Its
    // address must not depend on which of them is there.
    const MACAdapterPtr second = Create(1, hostOnly);
    ASSERT_TRUE(MAC_Connect(second.get(), nullptr));
    mac_.reset();
    hasAddress(ofPorts);
    Ip("link del vmnet1");
}

TEST_F(TapNetwork, ReportsAnAddressInUseOnce) {
    Start({{"connectionType", "hostonly"}});
    const MACAdapterPtr second = Create(1, {{"networkName", "VMnet1"}});
    ASSERT_TRUE(MAC_Connect(second.get(), nullptr));
    EXPECT_FALSE(MAC_SetAddress(second.get(), kTestGuestMAC));
    // The conflict is returned again, but its message is posted only once.
    EXPECT_FALSE(MAC_SetAddress(second.get(), kTestGuestMAC));
    EXPECT_THAT(TakePosted(), ElementsAre("msg.vnet.padrConflict"));
    EXPECT_TRUE(MAC_SetAddress(second.get(), kTestPeerMAC));
}

TEST_F(TapNetwork, LinkFollowsTheBridge) {
    // Each of these is left to the wire, the other back-end of this program.
    for (const auto& [settings, reason] :
         {std::pair<Settings, std::string>{{}, "msg.vnet.noBridge"},
          {{{"connectionType", "custom"}, {"vnet", "/dev/null"}}, "msg.vnet.connectvnet"}}) {
        // The connect succeeds through the wire, and the message tells why the real back-end
        // couldn't serve.
        Start(settings);
        EXPECT_EQ(TakeReason(), reason);
    }
    // far0 is still down, so its peer up0 has no carrier, and the bridge has none either.
    Ip("link add vmnet0 up type bridge; ip link add up0 master vmnet0 up type veth peer name far0");
    Start({});
    EXPECT_THAT(TakePosted(), ElementsAre("msg.vnet.bridgeDown"));

    Start({{"linkStatePropagation.enable", "TRUE"}, {"linkStatePropagation.upDelay", "7"}});
    Pass(0);
    EXPECT_FALSE(MAC_IsLinkUp(mac_.get()));
    Ip("link set far0 up");
    AwaitLinkEvent();
    MAC_CheckpointNotify(mac_.get(), CHECKPOINT_MODE_STUNNING);
    EXPECT_THAT(timers, IsEmpty());
    // The host's link is up, but the guest's mustn't change during a stun. The timer expires
    // without effect, and the resume makes up for it.
    EXPECT_EQ(ExpireLinkTimer(), 100'000);
    EXPECT_FALSE(MAC_IsLinkUp(mac_.get()));
    MAC_CheckpointNotify(mac_.get(), CHECKPOINT_MODE_CONTINUE_SYNC);
    EXPECT_TRUE(MAC_IsLinkUp(mac_.get()));

    // The guest's link is held up, then waits for the delay.
    Ip("link set far0 down");
    AwaitLinkEvent();
    // The guest's link keeps its up state for 5 s, and then the host's must stay down for the 7 µs
    // of upDelay. Only after both does the guest's go down.
    EXPECT_EQ(ExpireLinkTimer(), 5'000'000);
    EXPECT_TRUE(MAC_IsLinkUp(mac_.get()));
    EXPECT_EQ(ExpireLinkTimer(), 7);
    EXPECT_FALSE(MAC_IsLinkUp(mac_.get()));
}

}  // namespace
