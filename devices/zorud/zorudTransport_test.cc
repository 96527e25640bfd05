// Two machines on one host. The guests' network between them is the test; the links are real.
#include "devices/zorud/zorudTransport.h"

#include <arpa/inet.h>
#include <ifaddrs.h>

#include <list>
#include <random>

#include "devices/zorud/zorudMessage.h"
#include "gmock/gmock.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/poll/poll.h"
#include "lib/ssl/testing/sslTest.h"

using testing::ElementsAre;

namespace {

// The time for which others wait for a machine that moves passes when the test says so.
constexpr int64_t kTravelUs = 120'000'000;
// Timers of kTravelUs that Poll_CallbackRTime at the end of this file holds back. A test lets the
// time pass by calling the function with its data, or checks that the transport has removed it.
std::vector<std::pair<PollCallbackFn, void*>> travels;

constexpr UUID kGroup = {1, 2, 3};
constexpr std::array<uint8_t, 16> kLoopback = {0, 0, 0,    0,    0,   0, 0, 0,
                                               0, 0, 0xFF, 0xFF, 127, 0, 0, 1};

// One transport together with the network it sees. A frame goes straight into the other machine's
// ReceiveFrame, so that a request and its answer are both done before Connect returns. The
// callbacks hold this, so a Machine must stay where it was made.
struct Machine {
    Machine(uint8_t machineNumber, SSL_CTX* context) : number(machineNumber) {
        // The number is the third byte, where the lost callback below reads it back; a test that
        // expects 2 in lost means machine 2.
        gids[0] = {0xFE, 0x80, number};
        transport = ZORUDTransport::Start(
            kGroup,
            {.mac = Mac(), .address = kLoopback, .gidTypes = ZORUD_GID_ROUTABLE, .gids = gids},
            context, {},
            {.sendFrame =
                 [this](std::span<const uint8_t> frame) {
                     std::vector<uint8_t> sent(frame.begin(), frame.end());
                     if (vlan != 0) {
                         // An 802.1Q tag stands between the MAC addresses and the EtherType. VLAN
                         // 5 gives the bytes 81 00 00 05; one byte is enough for the numbers used
                         // here.
                         sent.insert(sent.begin() + kEthTypeOffset, {0x81, 0, 0, vlan});
                     }
                     // Without a peer the frame is dropped, as on an unplugged network. Tests
                     // clear other before the machine behind it goes away.
                     if (other != nullptr) {
                         other->transport->ReceiveFrame(sent);
                     }
                 },
             .received =
                 [this](std::span<const uint8_t> message) {
                     // Send puts its value into the last byte, so this one byte tells which
                     // message has arrived.
                     received.push_back(message.back());
                     if (answers) {
                         Send(message.back());
                     }
                 },
             .ready = [this] { numReady++; },
             .lost =
                 [this](const ZORUDGID& gid) {
                     lost.push_back(gid[2]);
                     // The reaction is taken out before it runs, so that it runs once even if it
                     // causes another loss.
                     if (const auto react = std::exchange(whenLost, nullptr)) {
                         react();
                     }
                 },
             .isBusy = [this](const ZORUDGID&) { return isBusy; }});
    }
    MACAddress Mac() const { return {2, 0, 0, 0, 0, number}; }
    // Returns Pending until the peer is known and a link to it is up, so tests call it again and
    // again.
    ZORUDPath Connect() {
        return transport->Connect({other->gids[0], gids[0], other->Mac(), Mac(), 0, other->Mac()},
                                  true);
    }
    bool IsOpen() { return transport->IsOpen(other->gids[0]); }
    // The source is whatever gids[0] holds at the time of the call; a test changes it to send in
    // another machine's name.
    ZORUDTransmit Send(uint8_t value) {
        std::vector<uint8_t> message =
            ZORUD_BuildMessage({.source = gids[0], .target = other->gids[0]}, true, 0, 1);
        message.back() = value;
        return transport->Transmit(other->gids[0], message);
    }

    const uint8_t number;
    ZORUDGID gids[2] = {};
    uint8_t vlan = 0;
    Machine* other = nullptr;
    std::unique_ptr<ZORUDTransport> transport;
    std::vector<int> received;
    std::vector<int> lost;
    int numReady = 0;
    bool isBusy = false;
    bool answers = false;
    std::function<void()> whenLost;
};

class ZORUDTransportTest : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        for (const char* name : {"a", "b"}) {
            authority_.Sign(name, std::string("/CN=") + name, "");
        }
        a_ = std::make_unique<Machine>(1, authority_.Context("a"));
        b_ = std::make_unique<Machine>(2, authority_.Context("b"));
        ASSERT_NE(a_->transport, nullptr);
        ASSERT_NE(b_->transport, nullptr);
        // The machines are joined only when both transports exist, since a frame delivered earlier
        // would reach a null transport.
        a_->other = b_.get();
        b_->other = a_.get();
    }
    void TearDown() override {
        a_.reset();
        b_.reset();
        AsyncSocketTest::TearDown();
    }
    // Each pass gets as far as the first condition that fails, and the next one tries again from
    // the start. The zeros prove that messages pass both ways and are then forgotten, so that a
    // test finds only its own values.
    void ConnectBoth() {
        RunUntil([&] {
            return a_->Connect() == ZORUDPath::Ready && b_->Connect() == ZORUDPath::Ready &&
                   a_->IsOpen() && b_->IsOpen() && a_->Send(0) == ZORUDTransmit::Sent &&
                   b_->Send(0) == ZORUDTransmit::Sent;
        });
        RunUntil([&] { return !a_->received.empty() && !b_->received.empty(); });
        a_->received.clear();
        b_->received.clear();
    }

    TestAuthority authority_;
    std::unique_ptr<Machine> a_;
    std::unique_ptr<Machine> b_;
};

TEST(ZORUDHostAddress, PrefersIPv4OfTheRightInterfaces) {
    const std::pair<std::string, const char*> cases[] = {
        {"lo", "10.0.0.1"},      {"eth0", "::"},      {"eth0", "fe80::1"}, {"eth1", "2001:db8::1"},
        {"eth1", "2001:db8::2"}, {"em1", "10.0.0.2"}, {"em1", "10.0.0.3"}};
    const uint8_t expected[] = {0, 0, 1, 1, 1, 2, 2};  // the last byte
    // The entries point to each other and to their own addresses, so they need a container that
    // doesn't move them as it grows. A sockaddr_in6 has room for either family.
    std::list<std::pair<ifaddrs, sockaddr_in6>> interfaces;
    // Null only in the first row, which then writes null to its own ifa_next instead of linking
    // itself to a predecessor.
    ifaddrs* last = nullptr;
    for (int row = 0; const auto& [name, text] : cases) {
        auto& [each, address] = interfaces.emplace_back();
        each.ifa_name = const_cast<char*>(name.c_str());
        each.ifa_addr = reinterpret_cast<sockaddr*>(&address);
        // Dotted IPv4 text isn't valid for AF_INET6 and gives 0, which leads to the other branch.
        if (inet_pton(AF_INET6, text, &address.sin6_addr) == 1) {
            address.sin6_family = AF_INET6;
        } else {
            auto* const ipv4 = reinterpret_cast<sockaddr_in*>(&address);
            ipv4->sin_family = AF_INET;
            inet_pton(AF_INET, text, &ipv4->sin_addr);
        }
        (last != nullptr ? last->ifa_next : each.ifa_next) = last != nullptr ? &each : nullptr;
        last = &each;
        const auto chosen = ZORUD_ChooseHostAddress(&interfaces.front().first);
        EXPECT_EQ(chosen.has_value(), row >= 2) << row;
        if (chosen) {
            EXPECT_EQ((*chosen)[15], expected[row]) << row;
        }
        row++;
    }
}

TEST_F(ZORUDTransportTest, MachinesThatOpenLinksToEachOtherKeepOne) {
    EXPECT_EQ(a_->Send(1), ZORUDTransmit::Lost);
    EXPECT_EQ(a_->Connect(), ZORUDPath::Pending);  // finds the other
    EXPECT_EQ(a_->Connect(), ZORUDPath::Pending);  // opens the link
    EXPECT_EQ(b_->Connect(), ZORUDPath::Pending);
    ConnectBoth();
    // Time for the surplus link to close, so that the messages below show whether its end disturbs
    // the one that is kept.
    RunPasses(20);
    for (uint8_t value = 1; value <= 3; value++) {
        EXPECT_EQ(a_->Send(value), ZORUDTransmit::Sent);
        EXPECT_EQ(b_->Send(value), ZORUDTransmit::Sent);
    }
    // Waits for three or more; the exact lists below then catch a message that came twice or out
    // of order.
    RunUntil([&] { return a_->received.size() >= 3 && b_->received.size() >= 3; });
    EXPECT_THAT(a_->received, ElementsAre(1, 2, 3));
    EXPECT_THAT(b_->received, ElementsAre(1, 2, 3));

    // A message in another machine's name.
    const ZORUDGID own = std::exchange(a_->gids[0], {9});
    // Sending works, because the sender's side looks only at the target. The receiver has to drop
    // the 4, and the 5 that follows on the same link shows that it was dropped and isn't merely
    // late.
    EXPECT_EQ(a_->Send(4), ZORUDTransmit::Sent);
    a_->gids[0] = own;
    EXPECT_EQ(a_->Send(5), ZORUDTransmit::Sent);
    RunUntil([&] { return b_->received.size() >= 4; });
    EXPECT_THAT(b_->received, ElementsAre(1, 2, 3, 5));

    b_->transport.reset();
    RunUntil([&] { return !a_->lost.empty(); });
    EXPECT_THAT(a_->lost, ElementsAre(2));
    EXPECT_EQ(a_->Send(6), ZORUDTransmit::Lost);
    // The other machine has no transport any more, so a frame sent from here on must find nobody.
    a_->other = nullptr;
}

// The link is for the second GID of each.
TEST_F(ZORUDTransportTest, MachinesWithSeveralGIDsKeepOneLink) {
    a_->gids[1] = {0, 1};
    b_->gids[1] = {0, 2};
    // The same pair of GIDs as each side sees it, remote first. The MAC addresses and the VLAN
    // stay zero.
    const ZORUDPeerKey keys[] = {{b_->gids[1], a_->gids[1]}, {a_->gids[1], b_->gids[1]}};
    EXPECT_EQ(a_->transport->Connect(keys[0], true), ZORUDPath::Pending);  // finds the other
    EXPECT_EQ(a_->transport->Connect(keys[0], true), ZORUDPath::Pending);
    EXPECT_EQ(b_->transport->Connect(keys[1], true), ZORUDPath::Pending);
    RunUntil(
        [&] { return a_->transport->IsOpen(b_->gids[1]) && b_->transport->IsOpen(a_->gids[1]); });
}

TEST_F(ZORUDTransportTest, AMachineReachesItself) {
    a_->other = a_.get();
    // Ready at the first call, with no search and no link.
    EXPECT_EQ(a_->Connect(), ZORUDPath::Ready);
    int sent = 0;
    // Fills the queue until the transport refuses; the refusal is what makes it report later that
    // it is ready again.
    while (a_->Send(1) == ZORUDTransmit::Sent) {
        sent++;
    }
    EXPECT_TRUE(a_->received.empty());  // never before the call returns
    RunUntil([&] { return a_->numReady != 0; });
    EXPECT_EQ(a_->received.size(), static_cast<size_t>(sent));
    EXPECT_EQ(a_->Send(2), ZORUDTransmit::Sent);
    // Drain delivers what is queued before it returns, without a pass of the poll loop.
    a_->transport->Drain(false);
    EXPECT_EQ(a_->received.back(), 2);
    // From now on each delivery queues a new message, so a Drain that went on until the queue was
    // empty would not end.
    a_->answers = true;
    EXPECT_EQ(a_->Send(3), ZORUDTransmit::Sent);
    a_->transport->Drain(false);  // ends, and the last message goes with its timer
}

TEST_F(ZORUDTransportTest, LinksAreQuietOnceRequestsAreDone) {
    ConnectBoth();
    EXPECT_TRUE(a_->IsOpen());
    b_->isBusy = true;
    // Closes this side to new requests at once. The other side learns of it by message, hence the
    // wait below.
    a_->transport->Quiesce();
    EXPECT_FALSE(a_->IsOpen());
    RunUntil([&] { return !b_->IsOpen(); });
    EXPECT_EQ(b_->Send(1), ZORUDTransmit::Sent);  // what has begun
    // A closed peer refuses only new requests; messages for those under way must still pass in
    // both directions, or the requests could not finish.
    EXPECT_EQ(a_->Send(2), ZORUDTransmit::Sent);
    RunUntil([&] { return !a_->received.empty() && !b_->received.empty(); });
    // Gives a wrong announcement of quiet the time to arrive before the check that there is none.
    RunPasses(20);
    EXPECT_FALSE(a_->transport->IsQuiet());
    b_->isBusy = false;
    // The transport asks isBusy only when it has a reason to, so the end of the work has to be
    // reported.
    b_->transport->WorkEnded();
    RunUntil([&] { return a_->transport->IsQuiet(); });
    // Connecting may already have counted, and the wait below is for what Resume causes.
    a_->numReady = b_->numReady = 0;
    a_->transport->Resume();
    RunUntil([&] { return a_->numReady != 0 && b_->numReady != 0; });
    EXPECT_TRUE(a_->IsOpen() && b_->IsOpen());

    // One that doesn't answer in time isn't given up.
    b_->isBusy = true;
    a_->transport->Quiesce();
    RunUntil([&] { return !b_->IsOpen(); });
    // Comes while the other side is still busy and hasn't agreed to be quiet. Both must open again
    // without a new link.
    a_->transport->Resume();
    RunUntil([&] { return a_->IsOpen() && b_->IsOpen(); });
}

TEST_F(ZORUDTransportTest, MachinesThatMoveAreExpected) {
    // The return comes first, because it leaves both machines connected for the second round.
    for (const bool comesBack : {true, false}) {
        ConnectBoth();
        a_->transport->Quiesce();
        RunUntil([&] { return a_->transport->IsQuiet(); });
        a_->transport->Drain(true);
        // After the draining, this ends the link for a machine that moves. The other side reports
        // a loss but keeps the peer, so that Connect stays Ready while IsOpen is false.
        a_->transport->Resume();
        RunUntil([&] { return !b_->lost.empty(); });
        EXPECT_THAT(std::exchange(b_->lost, {}), ElementsAre(1));
        EXPECT_EQ(b_->Connect(), ZORUDPath::Ready);  // its requests wait
        EXPECT_FALSE(b_->IsOpen());
        ASSERT_EQ(travels.size(), 1u);
        if (comesBack) {
            // The new link must also take back the timer, or the peer would be given up later
            // although it is there.
            RunUntil([&] { return a_->Connect() == ZORUDPath::Ready && b_->IsOpen(); });
            EXPECT_TRUE(travels.empty());
        } else {
            // The time runs out. Now the loss is reported a second time and for good, and the next
            // Connect has to search from the beginning.
            travels[0].first(travels[0].second);
            EXPECT_THAT(b_->lost, ElementsAre(1));
            EXPECT_TRUE(b_->transport->Peers().empty());
            EXPECT_EQ(b_->Connect(), ZORUDPath::Pending);
            // Calling the function by hand leaves its entry in the list.
            travels.clear();
        }
    }
}

TEST_F(ZORUDTransportTest, AMachineThatRunsElsewhereReplacesItself) {
    ConnectBoth();
    authority_.Sign("c", "/CN=c", "");
    // The same number gives it the GID and the MAC address of b_, but its certificate is another
    // one.
    Machine c(2, authority_.Context("c"));
    c.other = a_.get();
    a_->other = &c;
    RunUntil([&] { return c.Connect() == ZORUDPath::Ready && a_->IsOpen(); });
    // One loss, for the old link; the new one under the same GID must not be reported as lost.
    EXPECT_THAT(a_->lost, ElementsAre(2));
    // The local c is destroyed before the fixture's machines, so nothing may be sent to it any
    // more.
    a_->other = nullptr;
}

TEST_F(ZORUDTransportTest, OthersLearnThatAGIDIsGone) {
    ConnectBoth();
    a_->transport->AnnounceAdded({9});
    a_->transport->AnnounceRemoved({9});  // nobody has used it
    a_->transport->AnnounceRemoved(a_->gids[0]);
    RunUntil([&] { return !b_->lost.empty(); });
    EXPECT_THAT(b_->lost, ElementsAre(1));
    EXPECT_TRUE(b_->transport->Peers().empty());
    EXPECT_EQ(b_->Send(1), ZORUDTransmit::Lost);
}

TEST_F(ZORUDTransportTest, ALinkMayCloseWhenAGIDIsGone) {
    ConnectBoth();
    Machine c(1, authority_.Context("a"));  // with the same GID, in another VLAN
    c.other = b_.get();
    c.vlan = 5;
    c.Connect();
    // The tag makes them two peers of b_ under one GID, with the same MAC address and certificate.
    EXPECT_EQ(b_->transport->Peers().size(), 2u);
    // Runs inside the handling of the loss and starts a connection there, so that the transport's
    // peers change while it is still at work on them.
    b_->whenLost = [&] {
        EXPECT_EQ(b_->transport->Connect({c.gids[0], b_->gids[0], {}, {}, c.vlan}, true),
                  ZORUDPath::Pending);
    };
    a_->transport->AnnounceRemoved(a_->gids[0]);
    RunUntil([&] { return !a_->lost.empty(); });
}

TEST_F(ZORUDTransportTest, SilentStrangersDontKeepOthersAway) {
    a_->Connect();
    // The peer that a_ knows is b_, so this is the port on which b_ listens.
    const uint16_t port = a_->transport->Peers()[0].endpoint.port;
    std::vector<Descriptor> strangers;
    const sockaddr_in address = {.sin_family = AF_INET,
                                 .sin_port = htons(port),
                                 .sin_addr = {htonl(INADDR_LOOPBACK)},
                                 .sin_zero = {}};
    // Plain TCP connections that never start a handshake. The passes let b_ accept each before the
    // next one comes.
    for (int i = 0; i < 130; i++) {
        strangers.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        ASSERT_EQ(connect(strangers.back().Get(), reinterpret_cast<const sockaddr*>(&address),
                          sizeof address),
                  0);
        RunPasses(2);
    }
    char byte;
    // A result of 0 means that b_ has closed this early one to make room. The newest gives -1,
    // since it is open and has nothing to read.
    RunUntil([&] { return recv(strangers[1].Get(), &byte, 1, MSG_DONTWAIT) == 0; });
    EXPECT_EQ(recv(strangers.back().Get(), &byte, 1, MSG_DONTWAIT), -1);
    ConnectBoth();
}

// A machine of the group whose process sends whatever it likes.
TEST_F(ZORUDTransportTest, SurvivesHostileMessages) {
    a_->Connect();  // so that each knows the other
    // The fixed seed makes each run send the same bytes.
    std::mt19937 random(1);
    const ZORUDPeer peer = a_->transport->Peers()[0];
    // What b_ knows is the endpoint of a_. The test thus speaks to a_ with the certificate of b_.
    const ZORUDEndpoint target = b_->transport->Peers()[0].endpoint;
    const ZORUDLinkContext context(authority_.Context("b"),
                                   [](const std::string&) { return true; });
    // A valid greeting from b_ to a_: the sender's GID in bytes 0 to 15, the receiver's in 16 to
    // 31. The damage below starts from it.
    std::vector<uint8_t> hello(92);
    std::copy(peer.key.remoteGID.begin(), peer.key.remoteGID.end(), hello.begin());
    std::copy(peer.key.localGID.begin(), peer.key.localGID.end(), hello.begin() + 16);
    hello[55] = ZORUD_GID_ROUTABLE;
    hello[67] = 1;  // one descriptor
    hello[72] = 3;
    hello[75] = 1;
    int numGreeted = 0;
    for (int round = 0; round < 60; round++) {
        bool opened = false, failed = false;
        AsyncSocket* const asock = AsyncSocket_Connect(
            "127.0.0.1", target.port, [](AsyncSocket*, void*) {}, nullptr, nullptr, nullptr);
        ASSERT_EQ(AsyncSocket_WaitForConnection(asock, -1), ASOCKERR_SUCCESS);
        std::unique_ptr<ZORUDLink> link = ZORUDLink::Open(
            asock, context, authority_.Thumbprint("a", "sha1"),
            {.opened = [&] { opened = true; },
             .received = [&](uint16_t kind, std::span<const uint8_t>) { numGreeted += kind == 2; },
             .failed = [&] { failed = true; }});
        RunUntil([&] { return opened || failed; });
        for (int i = 0; i < 20 && !failed; i++) {
            std::vector<uint8_t> body = hello;
            // In even rounds the first message is left whole, so that the rest reach a link that
            // has been greeted. In odd rounds the greeting itself is damaged.
            if (i != 0 || round % 2 != 0) {
                body[random() % body.size()] = static_cast<uint8_t>(random());
                // Hits bytes 56 to 75, where the fields after the GIDs are. Both changes need the
                // full length, so they come before the cuts.
                body[56 + random() % 20] = static_cast<uint8_t>(random());
                // Half of the bodies start with what follows the first 56 bytes, for messages that
                // carry no GIDs.
                body.erase(body.begin(), body.begin() + (random() % 2 != 0 ? 56 : 0));
                body.resize(random() % (body.size() + 1));
            }
            std::ignore = link->Send(i == 0 ? 1 : random() % 15, body);
            RunPasses(2);
        }
        link.reset();
        RunPasses(5);
    }
    // Had no greeting been answered, all the rounds would have ended at the door and tested
    // little.
    EXPECT_GT(numGreeted, 0);
}

}  // namespace

// Takes the place of the library's function for this program. Only the delay of kTravelUs is held
// back; all other timers run in real time as usual.
PollStatus Poll_CallbackRTime(PollCallbackFn fn, void* data, int64_t delayUs, bool periodic,
                              MXUserRecLock* lock) {
    if (delayUs == kTravelUs) {
        travels.emplace_back(fn, data);
        return PollSuccess;
    }
    return Poll_Callback(PollMaskMain, periodic * PollFlagPeriodic, fn, data, PollRTime, delayUs,
                         lock);
}
// Looks among the held timers first and asks the poll loop only if there was none, so the caller
// learns in either case whether a timer was pending.
bool Poll_CallbackRemoveRTime(PollCallbackFn fn, void* data, bool periodic) {
    return std::erase(travels, std::pair(fn, data)) != 0 ||
           Poll_CallbackRemove(PollMaskMain, periodic * PollFlagPeriodic, fn, data, PollRTime);
}
