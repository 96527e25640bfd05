// Debian's unmodified drivers on each network adapter, behind NAT, with their default offloads.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>

#include <chrono>
#include <future>
#include <random>
#include <thread>

#include "devices/net/testing/privateNetwork.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

using testing::HasSubstr;

constexpr size_t kTransferBytes = 16 << 20;

// The host's end of the guest's TCP connections.
class Server {
  public:
    Server() : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address = {.sin_family = AF_INET};
        inet_pton(AF_INET, kPrivateHostAddress, &address.sin_addr);
        socklen_t size = sizeof address;
        const timeval patience = {.tv_sec = RealMachine::kTimeoutS};
        setsockopt(listener_.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        setsockopt(listener_.Get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
        EXPECT_EQ(0, bind(listener_.Get(), reinterpret_cast<sockaddr*>(&address), size));
        EXPECT_EQ(0, getsockname(listener_.Get(), reinterpret_cast<sockaddr*>(&address), &size));
        EXPECT_EQ(0, listen(listener_.Get(), 1));
        port_ = ntohs(address.sin_port);
    }

    // The guest's command that connects its standard streams to this server.
    std::string Client() const {
        return std::string("nc ") + kPrivateHostAddress + " " + std::to_string(port_);
    }

    // Serves one connection: sends `data`, and returns all that the guest has sent.
    std::future<std::string> Exchange(std::string_view data) const {
        return std::async(std::launch::async, [this, data]() mutable {
            const Descriptor peer(accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
            ssize_t count;
            while (!data.empty() &&
                   (count = TEMP_FAILURE_RETRY(
                        send(peer.Get(), data.data(), data.size(), MSG_NOSIGNAL))) > 0) {
                data.remove_prefix(count);
            }
            std::string received;
            for (char buffer[1 << 16];
                 (count = TEMP_FAILURE_RETRY(read(peer.Get(), buffer, sizeof buffer))) > 0;) {
                received.append(buffer, count);
            }
            return received;
        });
    }

  private:
    const Descriptor listener_;
    uint16_t port_ = 0;
};

std::string RandomBytes(size_t size) {
    std::mt19937 random(size);
    std::string bytes(size, 0);
    std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
    return bytes;
}

// The guest fetches `size` bytes and sends them back. Says how long each direction took.
void ExpectRoundTrip(LinuxGuest& guest, const Server& server, size_t size) {
    using Clock = std::chrono::steady_clock;
    const std::string data = RandomBytes(size);
    const Clock::time_point start = Clock::now();
    std::future<std::string> received = server.Exchange(data);
    guest.Run(server.Client() + " >/tmp/data");
    EXPECT_EQ("", received.get());

    const Clock::time_point turn = Clock::now();
    received = server.Exchange("");
    guest.Run(server.Client() + " -e cat /tmp/data");
    const std::string returned = received.get();
    EXPECT_EQ(data.size(), returned.size());
    EXPECT_TRUE(data == returned);
    printf("%zu bytes: %.2f s to the guest, %.2f s from it\n", size,
           std::chrono::duration<double>(turn - start).count(),
           std::chrono::duration<double>(Clock::now() - turn).count());
}

struct Adapter {
    const char* model;
    const char* driver;
    const char* interrupt;  // as /proc/interrupts names its kind
};

class LinuxNetwork : public testing::TestWithParam<Adapter> {
  protected:
    static bool HasPrivateNetwork() {
        static const bool isPrivate = PrivateNetwork_Enter();
        return isPrivate;
    }
    static std::string Settings(const std::string& connectionType) {
        return LinuxGuest::kOnAHCI +
               "signal.suspendOnHUP = TRUE\nethernet0.present = TRUE\nethernet0.connectionType = " +
               connectionType + "\nethernet0.virtualDev = " + GetParam().model + "\n";
    }
};

TEST_P(LinuxNetwork, GetsAnAddressAndMovesDataBeforeAndAfterASuspension) {
    SKIP_WITHOUT_LINUX();
    if (!HasPrivateNetwork()) {
        GTEST_SKIP() << "The host allows no network namespace.";
    }
    const Server server;
    LinuxGuest guest(Settings("nat"));
    ASSERT_TRUE(guest.Boot());
    EXPECT_THAT(guest.Run("readlink /sys/class/net/eth0/device/driver"),
                testing::EndsWith(std::string("/") + GetParam().driver + "\n"));
    // On a busy host the answer may come when there is a shell.
    guest.Run("until ip -4 address show eth0 | grep 10.0.2.15/24; do sleep 0.1; done");
    EXPECT_THAT(guest.Run("grep eth0 /proc/interrupts"), HasSubstr(GetParam().interrupt));
    ExpectRoundTrip(guest, server, kTransferBytes);
    // TCP counts segments, IP the packets that it hands down: fewer when they are cut up below it.
    guest.Run(R"(awk '/^Ip: [0-9]/ { packets = $11 } /^Tcp: [0-9]/ { print packets, $12;
                      exit packets + 1000 > $12 }' /proc/net/snmp)");
    EXPECT_EQ("0\n", guest.Run("sort -u /sys/class/net/eth0/statistics/*_errors"));

    // In the midst of traffic. The connection ends with the process.
    std::future<std::string> flood = server.Exchange("");
    guest.Run("cat /dev/zero | " + server.Client() + " >/dev/null 2>&1 & sleep 1");
    ASSERT_EQ(0, kill(guest.Pid(), SIGHUP));
    ASSERT_EQ(0, guest.Wait());
    EXPECT_FALSE(flood.get().empty());
    ASSERT_TRUE(guest.Start());
    guest.Run("timeout 60 sh -c 'until ping -c 1 -W 1 10.0.2.2; do sleep 0.1; done'");
    ASSERT_FALSE(HasFailure());
    ExpectRoundTrip(guest, server, kTransferBytes / 16);

    // The driver resets the adapter, and finds it as it did at first.
    guest.Run(std::string("rmmod ") + GetParam().driver + " && modprobe " + GetParam().driver +
              " && ip link set eth0 up && udhcpc -n -q -i eth0 -s /etc/dhcp -T 1 -t 30");
    ExpectRoundTrip(guest, server, kTransferBytes / 16);
    guest.ExpectCleanLog();
    guest.PowerOff();
}

// A bridge's device loses nothing that TCP wouldn't send again, so connections go on.
TEST_P(LinuxNetwork, KeepsItsConnectionsOverATapDeviceThatGoesAndComes) {
    SKIP_WITHOUT_LINUX();
    if (!RealMachine::RunsAsRoot() || !HasPrivateNetwork() ||
        access("/dev/net/tun", R_OK | W_OK) != 0 || system("ip link >/dev/null") != 0) {
        GTEST_SKIP() << "needs root, a network namespace, /dev/net/tun and the ip command";
    }
    const Server server;
    LinuxGuest guest(Settings("hostonly"));
    ASSERT_TRUE(guest.Boot());
    // The machine makes the device while it starts. The guest remembers its address.
    const auto bringUp = [] {
        for (int i = 0; i < 300; i++) {
            if (PrivateNetwork_SetAddress("vmnet1-0", "10.0.9.1", 24) &&
                system("ip link set vmnet1-0 address 02:00:00:09:09:09") == 0) {
                return true;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
        return false;
    };
    ASSERT_TRUE(bringUp());
    guest.Run(
        "ip address add 10.0.9.2/24 dev eth0 && ip link set eth0 up && "
        "ip route add default via 10.0.9.1 && "
        "timeout 60 sh -c 'until ping -c 1 -W 1 10.0.9.1; do sleep 0.1; done'");
    ExpectRoundTrip(guest, server, kTransferBytes);
    EXPECT_EQ("0\n", guest.Run("sort -u /sys/class/net/eth0/statistics/*_errors"));
    // Checksums are the receiver's business: none may have been wrong.
    EXPECT_EQ("0\n", guest.Run("awk '/^Tcp: [0-9]/ { print $14 }' /proc/net/snmp"));

    // Both directions stop halfway, until the machine has gone on.
    const Server second;
    const std::string data = RandomBytes(kTransferBytes);
    std::future<std::string> toGuest = server.Exchange(data);
    std::future<std::string> fromGuest = second.Exchange("");
    guest.Run("(" + server.Client() + " | (sleep 4; cat) >/tmp/new; touch /tmp/done) & " +
              "((head -c 5000000 /tmp/data; sleep 4; tail -c +5000001 /tmp/data) | " +
              second.Client() + " >/dev/null) & sleep 1");
    ASSERT_EQ(0, system("ip link set vmnet1-0 down && sleep 1 && ip link set vmnet1-0 up"));
    ASSERT_EQ(0, kill(guest.Pid(), SIGHUP));
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    ASSERT_TRUE(bringUp());
    guest.Run("timeout 120 sh -c 'until [ -e /tmp/done ]; do sleep 0.1; done'");
    EXPECT_TRUE(data == fromGuest.get());  // it has the same bytes from the round trip
    toGuest.get();
    guest.Run("cmp /tmp/data /tmp/new");
    guest.PowerOff();
}

INSTANTIATE_TEST_SUITE_P(Adapters, LinuxNetwork,
                         testing::Values(Adapter{"e1000", "e1000", "IO-APIC"},
                                         Adapter{"e1000e", "e1000e", "MSI"},
                                         Adapter{"vlance", "pcnet32", "IO-APIC"}),
                         [](const auto& info) { return info.param.model; });

// A client plugs an adapter in, moves it about and takes it out again, under a running guest.
TEST(LinuxHotPlug, AnAdapterComesWorksAndGoes) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI);
    ASSERT_TRUE(guest.Boot());
    EXPECT_EQ("lo\n", guest.Run("ls /sys/class/net"));
    const auto operation = [](const std::string& name, const std::string& arguments) {
        return "Ethernet." + name + " deviceLabel=ethernet0 " + arguments;
    };
    const auto run = [&](const std::string& name, const std::string& arguments) {
        EXPECT_TRUE(guest.Ask(operation(name, arguments)));
    };
    const auto await = [&](const std::string& condition) {
        guest.Run("timeout 60 sh -c 'until " + condition + "; do sleep 0.2; done'");
    };
    guest.Plug({operation("SetVirtualDevice", "virtualDev=ETHERNET_EMULATION_E1000"),
                operation("SetConnectionType", "connectionType=ETHERNET_CNXTYPE_NAT"),
                operation("SetPresent", "present=true")});
    guest.Run("modprobe e1000");
    await("[ -e /sys/class/net/eth0 ]");
    guest.Run("ip link set eth0 up && udhcpc -n -q -i eth0 -s /etc/dhcp -T 1 -t 30");
    EXPECT_THAT(guest.Run("ip -4 address show eth0"), HasSubstr("10.0.2.15/24"));
    EXPECT_THAT(guest.Ask("Ethernet").value_or(""),
                testing::AllOf(HasSubstr("connectionStatus: 1\n"), HasSubstr("addressType: 2\n")));

    run("SetTransferLatency", "txlatency=300 rxlatency=-1");
    await("ping -c 1 10.0.2.2 | grep -q \"time=[3-9][0-9][0-9][.]\"");
    run("SetTransferLatency", "txlatency=-1 rxlatency=-1");

    guest.ExpectCleanLog();
    run("ConnectionControl", "connectOp=ETHERNET_DISCONNECT_OP");
    await("grep -q 0 /sys/class/net/eth0/carrier");
    run("ConnectionControl", "connectOp=ETHERNET_CONNECT_OP");
    await("ping -c 1 -W 1 10.0.2.2");
    guest.Run("dmesg -c >/dev/null");  // the driver complains of frames that had no cable

    guest.Plug({operation("SetPresent", "present=false")});
    await("[ ! -e /sys/class/net/eth0 ]");
    EXPECT_EQ("", guest.Ask("Ethernet"));
    guest.ExpectCleanLog();
    guest.PowerOff();
}

}  // namespace
