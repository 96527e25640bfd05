#include "devices/zorud/zorudDiscovery.h"

#include <gmock/gmock.h>

namespace {

using Frame = std::vector<uint8_t>;

constexpr UUID kGroup = {1, 2, 3};
constexpr ZORUDGID kIPv4GIDs[] = {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 10, 0, 0, 1},
                                  {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 10, 0, 0, 2}};
constexpr ZORUDGID kIPv6GIDs[] = {{0xFE, 0x80, 1}, {0xFE, 0x80, 2}};
constexpr MACAddress kMACs[] = {{2, 0, 0, 0, 0, 1}, {2, 0, 0, 0, 0, 2}};

// One of two machines, whose frames wait until the test delivers them.
struct Machine {
    Machine(int number, uint8_t gidTypes, const ZORUDGID& ownGID, const UUID& group = kGroup)
        : gid{ownGID},
          self{.mac = kMACs[number],
               .endpoint = {{0x20, 1, static_cast<uint8_t>(number)}, 4000},
               .fingerprint = std::string(59, static_cast<char>('A' + number)),
               .mode = 0,
               .gidTypes = gidTypes,
               .gids = gid},
          discovery(ZORUDDiscovery::Create(group, self, [this](std::span<const uint8_t> frame) {
              sent.emplace_back(frame.begin(), frame.end());
          })) {}

    const ZORUDGID gid[1];
    const ZORUDDiscovery::Self self;
    std::vector<Frame> sent;
    const std::unique_ptr<ZORUDDiscovery> discovery;
};

ZORUDPeerKey KeyOf(const Machine& from, const Machine& to) {
    return {to.gid[0], from.gid[0], to.self.mac, from.self.mac, 0, to.self.mac};
}

TEST(ZORUDDiscovery, MachinesOfAGroupFindEachOther) {
    const struct {
        uint8_t gidTypes;
        const ZORUDGID* gids;
        size_t frameSize;
        size_t numRequests;
    } cases[] = {{ZORUD_GID_ROUTABLE, kIPv4GIDs, 222, 1},
                 {ZORUD_GID_ROUTABLE, kIPv6GIDs, 242, 1},
                 {ZORUD_GID_LOCAL, kIPv6GIDs, 226, 2}};
    for (const auto& [gidTypes, gids, frameSize, numRequests] : cases) {
        SCOPED_TRACE(frameSize);
        Machine asker(0, gidTypes, gids[0]), asked(1, gidTypes, gids[1]);
        asker.discovery->Request(KeyOf(asker, asked));
        ASSERT_EQ(asker.sent.size(), numRequests);
        for (const Frame& request : asker.sent) {
            EXPECT_EQ(request.size(), frameSize);
            EXPECT_TRUE(asked.discovery->Receive(request));
        }
        ASSERT_EQ(asked.sent.size(), numRequests);
        asker.sent.clear();
        for (const Frame& answer : asked.sent) {
            EXPECT_TRUE(asker.discovery->Receive(answer));
        }
        EXPECT_TRUE(asker.sent.empty());
        for (const auto& [own, other] : {std::pair(&asker, &asked), std::pair(&asked, &asker)}) {
            ASSERT_EQ(own->discovery->Peers().size(), 1u);
            const ZORUDPeer* const peer =
                own->discovery->Find(KeyOf(*own, *other), ZORUDDiscovery::Match::Addresses);
            ASSERT_NE(peer, nullptr);
            EXPECT_EQ(peer->endpoint, other->self.endpoint);
            EXPECT_EQ(peer->fingerprint, other->self.fingerprint);
        }
        asked.discovery->DropLocal(gids[1]);
        EXPECT_TRUE(asked.discovery->Peers().empty());
    }
}

TEST(ZORUDDiscovery, StrangersLearnAndPlantNothing) {
    Machine asker(0, ZORUD_GID_ROUTABLE, kIPv4GIDs[0]);
    Machine asked(1, ZORUD_GID_ROUTABLE, kIPv4GIDs[1]);
    Machine stranger(1, ZORUD_GID_ROUTABLE, kIPv4GIDs[1], UUID{9});
    Machine other(1, ZORUD_GID_ROUTABLE, kIPv6GIDs[1]);
    asker.discovery->Request(KeyOf(asker, asked));
    const Frame request = asker.sent[0];
    for (Machine* machine : {&stranger, &other}) {
        EXPECT_TRUE(machine->discovery->Receive(request));
        EXPECT_TRUE(machine->sent.empty());
        EXPECT_TRUE(machine->discovery->Peers().empty());
    }
    // Frames that are cut or changed anywhere, in buffers of their exact size.
    for (size_t i = 0; i < request.size(); i++) {
        EXPECT_FALSE(asked.discovery->Receive(Frame(request.begin(), request.begin() + i)));
        Frame changed = request;
        changed[i] ^= 0x11;
        const bool taken = asked.discovery->Receive(changed);
        const bool isPayload = i >= 42;
        EXPECT_TRUE(taken || !isPayload) << i;
        EXPECT_TRUE(asked.sent.empty() || !isPayload) << i;
        asked.sent.clear();
    }
    // A machine that names no port for its links.
    ZORUDDiscovery::Self nowhere = asked.self;
    nowhere.endpoint = {};
    ZORUDDiscovery::Create(kGroup, nowhere, [&](std::span<const uint8_t> frame) {
        EXPECT_TRUE(asker.discovery->Receive(frame));
    })->Request(KeyOf(asked, asker));
    // One that claims to be the asked machine itself.
    const ZORUDPeerKey own = {asker.gid[0], asker.gid[0], asker.self.mac, asked.self.mac};
    asked.sent.clear();
    asked.discovery->Request(own);
    EXPECT_TRUE(asker.discovery->Receive(asked.sent[0]));
    EXPECT_TRUE(asker.discovery->Peers().empty());
    asked.sent.clear();

    Frame guests = request;
    guests[17] = 200;  // the length of another program's datagram
    EXPECT_FALSE(asked.discovery->Receive(guests));
}

}  // namespace
