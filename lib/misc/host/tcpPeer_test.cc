#include "lib/misc/host/tcpPeer.h"

#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <optional>
#include <string>

#include "lib/misc/descriptor.h"
#include "lib/misc/testing/userNamespace.h"

namespace {

constexpr in_addr_t kThisHost = INADDR_LOOPBACK;
constexpr in_addr_t kAlsoThisHost = INADDR_LOOPBACK + 1;

struct Connection {
    Descriptor client;
    Descriptor accepted;
};

// IPv4 addresses, for sockets of either family.
union Address {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;

    Address(int family, in_addr_t address, in_port_t port) : v6{} {
        if (family == AF_INET) {
            v4 = {.sin_family = AF_INET, .sin_port = port, .sin_addr = {htonl(address)}};
        } else {
            v6 = {.sin6_family = AF_INET6, .sin6_port = port};
            v6.sin6_addr.s6_addr32[2] = htonl(0xFFFF);
            v6.sin6_addr.s6_addr32[3] = htonl(address);
        }
    }
    socklen_t Length() const { return any.sa_family == AF_INET ? sizeof v4 : sizeof v6; }
};

Connection Connect(int serverFamily, int clientFamily, in_addr_t from = kThisHost,
                   in_addr_t to = kThisHost, const std::string& interface = "") {
    const Descriptor listener(socket(serverFamily, SOCK_STREAM | SOCK_CLOEXEC, 0));
    Address server(serverFamily, to, 0);
    socklen_t length = server.Length();
    EXPECT_EQ(bind(listener.Get(), &server.any, length), 0);
    EXPECT_EQ(listen(listener.Get(), 1), 0);
    EXPECT_EQ(getsockname(listener.Get(), &server.any, &length), 0);

    Connection connection = {.client =
                                 Descriptor(socket(clientFamily, SOCK_STREAM | SOCK_CLOEXEC, 0))};
    const Address source(clientFamily, from, 0);
    const Address target(clientFamily, to, server.v4.sin_port);  // in the same place in both
    if (!interface.empty()) {  // older kernels let only root do so
        setsockopt(connection.client.Get(), SOL_SOCKET, SO_BINDTODEVICE, interface.data(),
                   static_cast<socklen_t>(interface.size()));
    }
    EXPECT_EQ(bind(connection.client.Get(), &source.any, source.Length()), 0);
    EXPECT_EQ(connect(connection.client.Get(), &target.any, target.Length()), 0);
    connection.accepted = Descriptor(accept4(listener.Get(), nullptr, nullptr, SOCK_CLOEXEC));
    return connection;
}

TcpPeer Find(const Connection& connection) { return TcpPeer_Find(connection.accepted.Get()); }

// Root can give a socket to another user, as if he had made it.
bool GiveAway(const Connection& connection) {
    constexpr uid_t kOther = 4321;
    return fchown(connection.client.Get(), kOther, static_cast<gid_t>(-1)) == 0;
}

TEST(TcpPeer, KnowsWhoseProcessHasConnected) {
    for (const int serverFamily : {AF_INET, AF_INET6}) {
        for (const int clientFamily : {AF_INET, AF_INET6}) {
            for (const in_addr_t from : {kThisHost, kAlsoThisHost}) {
                const Connection connection = Connect(serverFamily, clientFamily, from);
                EXPECT_EQ(Find(connection), TcpPeer::Own) << serverFamily << ' ' << clientFamily;
                if (GiveAway(connection)) {
                    EXPECT_EQ(Find(connection), TcpPeer::Stranger)
                        << serverFamily << ' ' << clientFamily;
                }
            }
        }
    }
}

TEST(TcpPeer, KnowsWhoIsBoundToAnInterface) {
    for (const int family : {AF_INET, AF_INET6}) {
        const Connection connection = Connect(family, family, kThisHost, kThisHost, "lo");
        EXPECT_EQ(Find(connection), TcpPeer::Own);
        if (GiveAway(connection)) {
            EXPECT_EQ(Find(connection), TcpPeer::Stranger);
        }
    }
}

// By which the kernel tells of interfaces and of connections. A container may forbid it, as
// systemd's RestrictAddressFamilies does.
Descriptor OpenInquiries() {
    return Descriptor(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
}
constexpr char kNoNetlink[] = "this host forbids netlink sockets";

// An address of this host by which others reach it; 0 without one.
in_addr_t FindOuterAddress() {
    ifaddrs* all = nullptr;
    EXPECT_EQ(getifaddrs(&all), 0);
    in_addr_t outer = 0;
    for (const ifaddrs* it = all; it != nullptr; it = it->ifa_next) {
        if (it->ifa_addr != nullptr && it->ifa_addr->sa_family == AF_INET &&
            (it->ifa_flags & (IFF_LOOPBACK | IFF_UP)) == IFF_UP) {
            outer = ntohl(reinterpret_cast<const sockaddr_in*>(it->ifa_addr)->sin_addr.s_addr);
        }
    }
    freeifaddrs(all);
    return outer;
}

// There the router of a NAT network connects for its guests.
TEST(TcpPeer, TakesNobodyForItsUserAtAnOuterAddress) {
    if (OpenInquiries().Get() < 0) {
        GTEST_SKIP() << kNoNetlink;
    }
    const in_addr_t outer = FindOuterAddress();
    if (outer == 0) {
        GTEST_SKIP() << "this host has no network";
    }
    Connection connection = Connect(AF_INET, AF_INET, outer, outer);
    EXPECT_EQ(Find(connection), TcpPeer::Remote);
    EXPECT_EQ(Find(Connect(AF_INET, AF_INET, kThisHost, outer)), TcpPeer::Remote);
    if (GiveAway(connection)) {
        EXPECT_EQ(Find(connection), TcpPeer::Stranger);
    }
    connection.client.Reset();
    EXPECT_EQ(Find(connection), TcpPeer::Stranger);
}

TEST(TcpPeer, KnowsWhereSomebodyListens) {
    const Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    Address at(AF_INET, kThisHost, 0);
    socklen_t length = at.Length();
    ASSERT_EQ(bind(listener.Get(), &at.any, length), 0);
    ASSERT_EQ(getsockname(listener.Get(), &at.any, &length), 0);
    EXPECT_FALSE(TcpPeer_IsAwaited(at.any));
    ASSERT_EQ(listen(listener.Get(), 1), 0);
    EXPECT_TRUE(TcpPeer_IsAwaited(at.any));
    EXPECT_TRUE(TcpPeer_IsAwaited(Address(AF_INET, INADDR_ANY, at.v4.sin_port).any));
    EXPECT_FALSE(TcpPeer_IsAwaited(Address(AF_INET, kAlsoThisHost, at.v4.sin_port).any));
}

// The kernel says "root" for a socket that is closed, and its last bytes can still be read.
TEST(TcpPeer, DoesNotTrustWhoHasGone) {
    Connection connection = Connect(AF_INET, AF_INET);
    ASSERT_EQ(write(connection.client.Get(), "x", 1), 1);
    ASSERT_EQ(shutdown(connection.client.Get(), SHUT_WR), 0);
    EXPECT_EQ(Find(connection), TcpPeer::Own);  // who has only said all, and waits for an answer
    connection.client.Reset();
    EXPECT_EQ(Find(connection), TcpPeer::Stranger);
    EXPECT_EQ(TcpPeer_Find(-1), TcpPeer::Stranger);
}

TEST(TcpPeer, KnowsOnlyItsUserInANamespace) {
    const Descriptor inquiries = OpenInquiries();
    if (inquiries.Get() < 0) {
        GTEST_SKIP() << kNoNetlink;
    }
    const Connection connection = Connect(AF_INET, AF_INET);  // of root
    const Connection ofOther = Connect(AF_INET, AF_INET);
    GiveAway(ofOther);
    const std::optional<bool> isRight = UserNamespace_Run([&](uid_t) {
        const bool isOfRoot = getuid() == 0 && Find(connection) == TcpPeer::Stranger;
        if (!isOfRoot || Find(Connect(AF_INET, AF_INET)) != TcpPeer::Own) {
            return false;
        }
        // With the socket from outside it knows root, and still nobody else.
        setenv(TCP_PEER_INQUIRIES, std::to_string(inquiries.Get()).c_str(), 1);
        return Find(connection) == TcpPeer::Own && Find(ofOther) == TcpPeer::Stranger &&
               Find(Connect(AF_INET, AF_INET)) == TcpPeer::Own;
    });
    if (!isRight || geteuid() != 0) {
        GTEST_SKIP() << "needs root, and a host that permits user namespaces";
    }
    EXPECT_TRUE(*isRight);
}

}  // namespace
