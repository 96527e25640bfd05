/*
 * Moves the messages of RDMA queue pairs between machines, over links to peers that discovery has
 * found. Connect looks up a GID and opens a link; hellos and acknowledgements bring it to
 * State::Open, and from then on IsOpen lets requests begin. Transmit sends, and Receive hands
 * arriving data to the callbacks while the other kinds drive the state of the link. Messages to
 * the machine's own GIDs use no link but wait in own_ for a poll callback. Before a move, Drain
 * stops requests and Leave closes the links; Resume lets requests start again.
 */
#include "devices/zorud/zorudTransport.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netinet/in.h>

#include <algorithm>
#include <chrono>
#include <string_view>
#include <utility>

#include "devices/zorud/zorudMessage.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/poll/poll.h"

namespace {

// These values travel as the kind of each link message, so both ends must agree on them. The
// numbers 8 to 11 have no name here; Receive ignores them once the hello is done.
enum Kind : uint16_t {
    kData,
    kHello,
    kHelloReply,
    kQuiesce,
    kAcknowledge,
    kMapRequest,
    kMap,
    kLeaving,
    kMapAcknowledge = 12,
    kReject,
};

// The hello begins with the sender's GID at 0 and the receiver's at 16. Two MAC addresses of 6
// bytes follow at 32 and 38, in the same order, which leads to the VLAN at 44. A map starts at 56
// and takes the rest.
constexpr size_t kHelloMACOffset = 32, kHelloVLANOffset = 44, kHelloFlagsOffset = 48;
constexpr size_t kHelloModeOffset = 54, kHelloGIDTypesOffset = 55, kHelloMapOffset = 56;
constexpr uint32_t kHelloExtendsMRs = 0x8;
// Bytes 0 to 3 of a map belong to a request: the answer to kMapRequest returns them unchanged.
constexpr size_t kMapResourcesOffset = 4, kMapGIDsOffset = 8, kMapSequenceOffset = 12;
constexpr size_t kMapHeaderSize = 16, kDescriptorSize = 4;
constexpr uint8_t kGIDsRemoved = 2, kGIDsAdded = 3;

// Counts links in every state, opened and accepted. At the limit, Connect answers Failed and the
// listener closes what it has just accepted.
constexpr size_t kMaxConnections = 1024;
constexpr ptrdiff_t kMaxStrangers = 128;  // who have connected, but sent no valid hello
// Transmit answers Busy at this number, and DeliverOwn calls ready only after a batch that reached
// it. Both must use the same limit, or a sender would wait for a call that doesn't come.
constexpr size_t kMaxOwnMessages = 256;
constexpr int kFlushMs = 5000;
constexpr int kTurnMs = 50, kTurnMessages = 256;  // of a link that is drained
constexpr std::chrono::seconds kDrainTime{15};
// In microseconds: two minutes, after which GiveUp reports the GID as lost.
constexpr int64_t kTravelUs = 120'000'000;

// IPv4 addresses are kept in 16 bytes, as IPv6 addresses with this prefix, so that endpoints
// compare alike for both families.
constexpr std::array<uint8_t, 12> kMappedPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

std::string AddressText(const std::array<uint8_t, 16>& address) {
    char text[INET6_ADDRSTRLEN] = "";
    // A mapped address is printed in its IPv4 form, from the four bytes behind the prefix, so the
    // socket functions get plain IPv4 text for it.
    const bool isIPv4 = std::equal(kMappedPrefix.begin(), kMappedPrefix.end(), address.begin());
    inet_ntop(isIPv4 ? AF_INET : AF_INET6, address.data() + (isIPv4 ? kMappedPrefix.size() : 0),
              text, sizeof text);
    return text;
}

// Higher is better; below 0 is unusable.
int RankIPv6(const in6_addr& address) {
    return IN6_IS_ADDR_UNSPECIFIED(&address) ? -1
           : IN6_IS_ADDR_LOOPBACK(&address)  ? 0
           : IN6_IS_ADDR_LINKLOCAL(&address) ? 1
           : IN6_IS_ADDR_V4MAPPED(&address)  ? 2
           : IN6_IS_ADDR_V4COMPAT(&address)  ? 3
           : IN6_IS_ADDR_SITELOCAL(&address) ? 4
                                             : 5;
}
// Above the best IPv6 rank of 5, so an IPv4 address wins wherever it stands in the list.
constexpr int kRankIPv4 = 10;

// One descriptor covers all GIDs, and the sequence number stays 0, for which Receive sends no
// acknowledgement. Two GIDs give 16 + 4 + 32 = 52 bytes.
std::vector<uint8_t> BuildMap(uint8_t kind, std::span<const ZORUDGID> gids) {
    std::vector<uint8_t> map(kMapHeaderSize);
    if (!gids.empty()) {
        StoreBigEndian(&map[kMapGIDsOffset], uint32_t{1});
        // The count is a big-endian 16-bit field whose high byte is written as 0, so a map can
        // hold at most 255 GIDs.
        map.insert(map.end(), {kind, 0, 0, static_cast<uint8_t>(gids.size())});
        for (const ZORUDGID& gid : gids) {
            map.insert(map.end(), gid.begin(), gid.end());
        }
    }
    return map;
}

// Holds the GIDs of all descriptors of a map, in the order of the message. ReceiveHello relies on
// that order when it compares the first added one.
struct Map {
    std::vector<ZORUDGID> added;
    std::vector<ZORUDGID> removed;
};

// Nullopt when it is malformed.
std::optional<Map> ParseMap(std::span<const uint8_t> map) {
    if (map.size() < kMapHeaderSize) {
        return std::nullopt;
    }
    Map parsed;
    // The body is read in this order: resource descriptors, resources, GID descriptors, GIDs. The
    // resources are only measured and skipped, to find where the GIDs start.
    const auto numResources = LoadBigEndian<uint32_t>(&map[kMapResourcesOffset]);
    const auto numGIDs = LoadBigEndian<uint32_t>(&map[kMapGIDsOffset]);
    std::span<const uint8_t> rest = map.subspan(kMapHeaderSize);
    // Cuts off the next bytes, or fewer when the message ends early. It never fails by itself, so
    // the callers compare the size they get with the size they asked for.
    const auto take = [&rest](uint64_t size) {
        const auto taken = rest.first(std::min<uint64_t>(size, rest.size()));
        rest = rest.subspan(taken.size());
        return taken;
    };
    const auto countOf = [](std::span<const uint8_t> descriptor) {
        return LoadBigEndian<uint16_t>(&descriptor[2]);
    };
    // Added in 64 bits, since two large 32-bit counts could wrap around to a small sum. The
    // division bounds both counts by the bytes that are there before anything is read by them.
    if (uint64_t{numResources} + numGIDs > rest.size() / kDescriptorSize) {
        return std::nullopt;
    }
    const auto resources = take(uint64_t{numResources} * kDescriptorSize);
    uint64_t resourcesSize = 0;
    for (size_t i = 0; i < resources.size(); i += kDescriptorSize) {
        const auto descriptor = resources.subspan(i, kDescriptorSize);
        // An entry takes 4 bytes, or 8 when the second byte of its descriptor isn't 0. A count of
        // 3 with that byte set skips 3 * 4 * 2 = 24 bytes.
        resourcesSize +=
            uint64_t{countOf(descriptor)} * sizeof(uint32_t) * (1 + (descriptor[1] != 0));
    }
    if (take(resourcesSize).size() != resourcesSize) {
        return std::nullopt;
    }
    const auto descriptors = take(uint64_t{numGIDs} * kDescriptorSize);
    // Has to be checked again: the first test covered the descriptors alone, and the resources
    // between them may have used up the bytes.
    if (descriptors.size() != uint64_t{numGIDs} * kDescriptorSize) {
        return std::nullopt;
    }
    for (size_t i = 0; i < descriptors.size(); i += kDescriptorSize) {
        const auto descriptor = descriptors.subspan(i, kDescriptorSize);
        // The count comes from the peer and can be as high as 65535, but nothing is reserved for
        // it: the loop ends at the first GID that isn't there in full.
        for (uint32_t count = countOf(descriptor); count != 0; count--) {
            const auto bytes = take(sizeof(ZORUDGID));
            if (bytes.size() != sizeof(ZORUDGID)) {
                return std::nullopt;
            }
            ZORUDGID gid;
            std::copy(bytes.begin(), bytes.end(), gid.begin());
            // GIDs under another kind are consumed but not kept, so that the next descriptor still
            // finds its own.
            if (descriptor[0] == kGIDsAdded) {
                parsed.added.push_back(gid);
            } else if (descriptor[0] == kGIDsRemoved) {
                parsed.removed.push_back(gid);
            }
        }
    }
    return parsed;
}

}  // namespace

// Looks only at interfaces whose names start with "eth" or "em", and keeps the address of the
// highest rank. The result is empty when none of them has a usable address.
std::optional<std::array<uint8_t, 16>> ZORUD_ChooseHostAddress(const ifaddrs* interfaces) {
    std::optional<std::array<uint8_t, 16>> best;
    int bestRank = -1;
    for (const ifaddrs* each = interfaces; each != nullptr; each = each->ifa_next) {
        const std::string_view name = each->ifa_name;
        // getifaddrs may list an interface without an address, so the pointer is tested before its
        // family is read.
        if ((!name.starts_with("eth") && !name.starts_with("em")) || each->ifa_addr == nullptr) {
            continue;
        }
        std::array<uint8_t, 16> address;
        int rank = -1;
        if (each->ifa_addr->sa_family == AF_INET) {
            const auto* const ipv4 = reinterpret_cast<const sockaddr_in*>(each->ifa_addr);
            const auto* const bytes = reinterpret_cast<const uint8_t*>(&ipv4->sin_addr);
            // The inner copy writes the 12 bytes of the prefix and returns the position behind
            // them, where the outer one puts the 4 bytes of the address.
            std::copy_n(bytes, sizeof ipv4->sin_addr,
                        std::copy(kMappedPrefix.begin(), kMappedPrefix.end(), address.begin()));
            rank = kRankIPv4;
        } else if (each->ifa_addr->sa_family == AF_INET6) {
            const auto* const ipv6 = reinterpret_cast<const sockaddr_in6*>(each->ifa_addr);
            std::copy_n(ipv6->sin6_addr.s6_addr, address.size(), address.begin());
            rank = RankIPv6(ipv6->sin6_addr);
        }
        // Strictly greater, so the first of equals stays. Other families and the unspecified
        // address keep rank -1 and can't win, which is also why address may be left unset for
        // them.
        if (rank > bestRank) {
            best = address;
            bestRank = rank;
        }
    }
    return best;
}

// A new link goes from Opened to Greeted at the side that accepts it and to Acknowledged at the
// opener. Each becomes Open on the other's kAcknowledge. A drain takes the asking side from Open
// through Quiescing to Greeted, and its peer from Open to Quiet; Resume then repeats the exchange
// of acknowledgements. Only Open lets new requests begin, while data still passes in every state
// after Opened.
enum class State {
    Opened,        // before the hello
    Open,          // takes requests
    Quiescing,     // this side has asked for it
    Quiet,         // the peer has
    Greeted,       // or both have
    Acknowledged,  // by this side, which waits for the peer
};

// Lives on the heap because callbacks of the socket and the link keep its address while
// connections_ grows and shrinks. Once the state is past Opened, link is set; before that it may
// still be null.
struct ZORUDTransport::Connection {
    ZORUDTransport* transport = nullptr;
    ZORUDEndpoint endpoint;        // of an accepted one: since the hello
    std::string fingerprint;       // likewise
    ZORUDPeerKey key;              // whom the hello is for
    AsyncSocket* asock = nullptr;  // until the link has it
    std::unique_ptr<ZORUDLink> link;
    State state = State::Opened;
    // Decides who speaks first: the opener sends the hello, and accepts only a reply to it.
    bool isOpener = false;
    bool owesQuiet = false;      // the peer waits until the requests to it are done
    std::vector<ZORUDGID> gids;  // of the peer, as far as queue pairs use them
};

// A machine that moves to another host, or fails to and comes back.
struct ZORUDTransport::Traveller {
    // The timer passes GiveUp nothing but the address of this record, so the record has to lead
    // back to the transport.
    ZORUDTransport* transport;
    ZORUDGID gid;
};

// ---- Start and end -----------------------------------------------------------------------------

ZORUDTransport::ZORUDTransport(const AsyncSocketPollParams& poll, const Self& self,
                               Callbacks callbacks)
    : poll_(poll), self_(self), callbacks_(std::move(callbacks)) {}

// Returns null when the port can't be listened on or discovery can't be created. The half-built
// object is then destroyed, so the destructor has to cope with a missing listener.
std::unique_ptr<ZORUDTransport> ZORUDTransport::Start(const UUID& group, const Self& self,
                                                      SSL_CTX* context,
                                                      const AsyncSocketPollParams& poll,
                                                      Callbacks callbacks) {
    std::unique_ptr<ZORUDTransport> transport(new ZORUDTransport(poll, self, std::move(callbacks)));
    ZORUDTransport* const that = transport.get();
    that->context_ =
        std::make_unique<ZORUDLinkContext>(context, [that](const std::string& fingerprint) {
            // The list is read anew for each handshake, so a peer that discovery learns of later
            // is accepted without changing the context.
            const auto peers = that->Peers();
            return std::any_of(peers.begin(), peers.end(), [&](const ZORUDPeer& peer) {
                return peer.fingerprint == fingerprint;
            });
        });
    that->listener_ = AsyncSocket_Listen(
        AddressText(self.address).c_str(), self.port,
        [](AsyncSocket* asock, void* data) {
            auto* const owner = static_cast<ZORUDTransport*>(data);
            // Comes before the test of the limit, since it may free a place for this connection.
            owner->DropOldStranger();
            if (owner->connections_.size() >= kMaxConnections) {
                AsyncSocket_Close(asock);
                return;
            }
            auto connection = std::make_unique<Connection>();
            connection->transport = owner;
            connection->link =
                ZORUDLink::Accept(asock, *owner->context_, owner->LinkCallbacks(connection.get()));
            // Without a link, the connection was never in the list and simply goes out of scope.
            if (connection->link != nullptr) {
                owner->connections_.push_back(std::move(connection));
            }
        },
        that, &that->poll_, nullptr);
    if (that->listener_ == nullptr) {
        return nullptr;
    }
    // Discovery tells others the port that the listener really has, so the listener must exist
    // first.
    const auto port = static_cast<uint16_t>(AsyncSocket_GetPort(that->listener_));
    that->discovery_ = ZORUDDiscovery::Create(group,
                                              {.mac = self.mac,
                                               .endpoint = {self.address, port},
                                               .fingerprint = that->context_->Fingerprint(),
                                               .mode = self.mode,
                                               .gidTypes = self.gidTypes,
                                               .gids = self.gids},
                                              that->callbacks_.sendFrame);
    return that->discovery_ != nullptr ? std::move(transport) : nullptr;
}

// Timers and sockets hold pointers to this object and its connections, so they are removed here.
// The connections are cleared without Close, and so without calls of lost.
ZORUDTransport::~ZORUDTransport() {
    if (!own_.empty()) {
        Poll_CallbackRemoveRTime(DeliverOwn, this, false);
    }
    EndTravels(nullptr);
    for (const auto& connection : connections_) {
        if (connection->asock != nullptr) {
            AsyncSocket_Close(connection->asock);
        }
    }
    connections_.clear();
    if (listener_ != nullptr) {
        AsyncSocket_Close(listener_);
    }
}

// ---- Queue pairs of the same machine -----------------------------------------------------------

bool ZORUDTransport::IsOwn(const ZORUDGID& gid) const {
    // An all-zero GID marks an empty entry of the table, and must not make the machine its own
    // peer.
    return gid != ZORUDGID{} &&
           std::find(self_.gids.begin(), self_.gids.end(), gid) != self_.gids.end();
}

// Runs from the poll loop, or directly from Wait and Drain, which remove the scheduled call first.
// A call is scheduled exactly while own_ holds something.
void ZORUDTransport::DeliverOwn(void* transport) {
    auto* const self = static_cast<ZORUDTransport*>(transport);
    // The batch is taken out before the first callback. What a callback transmits lands in an
    // empty own_, schedules a new call and isn't added to the vector being walked.
    const auto messages = std::exchange(self->own_, {});
    for (const std::vector<uint8_t>& message : messages) {
        self->callbacks_.received(message);
    }
    // A batch this large means that Transmit may have answered Busy, so the senders are told to
    // try again.
    if (messages.size() >= kMaxOwnMessages) {
        self->callbacks_.ready();
    }
}

// ---- Links -------------------------------------------------------------------------------------

const ZORUDPeer* ZORUDTransport::FindPeer(const ZORUDGID& gid) const {
    const auto peers = Peers();
    const auto found = std::find_if(peers.begin(), peers.end(), [&](const ZORUDPeer& peer) {
        return peer.key.remoteGID == gid;
    });
    // Points into discovery's list, so it is valid only until that list changes. Callers that go
    // on to close links or drop peers copy what they need first.
    return found == peers.end() ? nullptr : &*found;
}

// An accepted connection has an empty endpoint until its hello, and so isn't found under the
// address of a real peer.
ZORUDTransport::Connection* ZORUDTransport::FindConnection(const ZORUDEndpoint& endpoint) const {
    const auto found =
        std::find_if(connections_.begin(), connections_.end(),
                     [&](const auto& connection) { return connection->endpoint == endpoint; });
    return found == connections_.end() ? nullptr : found->get();
}

// The link to the machine with that GID, after the hello.
ZORUDTransport::Connection* ZORUDTransport::FindLink(const ZORUDGID& gid) const {
    const ZORUDPeer* const peer = FindPeer(gid);
    Connection* const connection = peer != nullptr ? FindConnection(peer->endpoint) : nullptr;
    if (connection == nullptr || connection->state == State::Opened) {
        return nullptr;
    }
    // Records the GID as used over this link, although the method is const. Close reports the
    // recorded GIDs as lost, and WorkEnded asks whether they are busy. A GID missing here would
    // get no notice when its link closes.
    if (std::find(connection->gids.begin(), connection->gids.end(), gid) ==
        connection->gids.end()) {
        connection->gids.push_back(gid);
    }
    return connection;
}

ZORUDLink::Callbacks ZORUDTransport::LinkCallbacks(Connection* connection) {
    return {.opened =
                [this, connection] {
                    // The handshake can end while ZORUDLink::Open is still running, before link is
                    // set. The callback in Open then sends the hello instead, so it goes out once.
                    if (connection->isOpener && connection->link != nullptr) {
                        Greet(connection);
                    }
                },
            .received = [this, connection](
                            uint16_t kind,
                            std::span<const uint8_t> body) { Receive(connection, kind, body); },
            .failed =
                [this, connection] {
                    if (connection->link != nullptr) {  // else its creation fails
                        // A failure before the hello also drops the peers at that endpoint from
                        // discovery, so the next Connect has to ask for them again. After a hello
                        // the entry has proved right and stays.
                        Close(connection, connection->state == State::Opened);
                    }
                },
            .drained = [this] { callbacks_.ready(); }};
}

// Takes its place in connections_ before connecting, because each way of failing goes through
// Close, which looks for it there.
void ZORUDTransport::Open(const ZORUDPeer& peer) {
    auto owned = std::make_unique<Connection>();
    Connection* const connection = owned.get();
    connection->transport = this;
    connection->endpoint = peer.endpoint;
    connection->fingerprint = peer.fingerprint;
    connection->key = peer.key;
    connection->isOpener = true;
    connections_.push_back(std::move(owned));
    connection->asock = AsyncSocket_Connect(
        AddressText(peer.endpoint.address).c_str(), peer.endpoint.port,
        [](AsyncSocket* asock, void* data) {
            auto* const self = static_cast<Connection*>(data);
            // The link takes over the socket. Left here, it would be closed by Close as well.
            self->asock = nullptr;
            self->link = ZORUDLink::Open(asock, *self->transport->context_, self->fingerprint,
                                         self->transport->LinkCallbacks(self));
            if (self->link == nullptr) {
                self->transport->Close(self, true);
            } else if (self->link->IsOpen()) {
                self->transport->Greet(self);  // the handshake is over already
            }
        },
        connection, &poll_, nullptr);
    if (connection->asock == nullptr) {
        Close(connection, true);
        return;
    }
    // Covers the time until the socket is connected. A failure there is treated like a failed
    // handshake.
    AsyncSocket_SetErrorFn(
        connection->asock,
        [](AsyncSocketError, AsyncSocket*, void* data) {
            auto* const self = static_cast<Connection*>(data);
            self->transport->Close(self, true);
        },
        connection);
}

// May be called twice for the same connection, as the second call finds nothing. It destroys the
// connection and its link, so callers must not touch either afterwards.
void ZORUDTransport::Close(Connection* connection, bool dropsPeers) {
    const auto found = std::find_if(connections_.begin(), connections_.end(),
                                    [&](const auto& each) { return each.get() == connection; });
    if (found == connections_.end()) {
        return;  // a callback was faster
    }
    // Out of the list before any callback runs: lost may call Connect, which must not find the
    // dying link. The local pointer keeps the GIDs alive until the last callback has returned.
    const std::unique_ptr<Connection> closed = std::move(*found);
    connections_.erase(found);
    if (closed->asock != nullptr) {
        AsyncSocket_Close(closed->asock);
    }
    // Connections without a hello have no endpoint, and so no peers to drop.
    if (dropsPeers && closed->endpoint != ZORUDEndpoint{}) {
        discovery_->DropRemote(closed->endpoint);
    }
    std::for_each(closed->gids.begin(), closed->gids.end(), callbacks_.lost);
}

// Anybody can connect and then be silent. Such connections must not take the place of others.
void ZORUDTransport::DropOldStranger() {
    const auto isStranger = [](const auto& connection) {
        return !connection->isOpener && connection->endpoint == ZORUDEndpoint{};
    };
    // New connections are appended, so the first stranger found is the oldest. With 128 of them
    // waiting, it makes room for the next.
    if (std::count_if(connections_.begin(), connections_.end(), isStranger) >= kMaxStrangers) {
        Close(std::find_if(connections_.begin(), connections_.end(), isStranger)->get(), false);
    }
}

// Closes a link to the same machine at another endpoint. It can outlast the process there: when its
// host has failed, for example.
bool ZORUDTransport::CloseFormer(const ZORUDPeer& peer) {
    // Recognizes the machine by a GID that was used over the link, at an endpoint other than the
    // one discovery names now.
    const auto found =
        std::find_if(connections_.begin(), connections_.end(), [&](const auto& connection) {
            const auto& gids = connection->gids;
            return connection->endpoint != peer.endpoint &&
                   std::find(gids.begin(), gids.end(), peer.key.remoteGID) != gids.end();
        });
    if (found == connections_.end()) {
        return false;
    }
    Close(found->get(), false);
    return true;
}

// Ready means that the path is known, not that requests may start, which IsOpen tells. Pending
// means that discovery or a handshake is under way and the caller has to ask again. A retry
// searches by Match::GIDs, as ReceiveHello does.
ZORUDPath ZORUDTransport::Connect(const ZORUDPeerKey& key, bool isRetry) {
    using Match = ZORUDDiscovery::Match;
    if (IsOwn(key.remoteGID)) {
        return ZORUDPath::Ready;
    }
    const ZORUDPeer* const peer = discovery_->Find(key, isRetry ? Match::GIDs : Match::Addresses);
    if (peer == nullptr) {
        discovery_->Request(key);
        return ZORUDPath::Pending;
    }
    if (IsTravelling(key.remoteGID)) {
        return ZORUDPath::Ready;  // it opens the link, and isn't open before
    }
    if (CloseFormer(*peer)) {
        // Starts over because peer may point to an entry that is gone. One old link has been
        // closed each time.
        return Connect(key, isRetry);  // callbacks may have changed anything
    }
    const Connection* const connection = FindConnection(peer->endpoint);
    if (connection == nullptr) {
        if (connections_.size() >= kMaxConnections) {
            return ZORUDPath::Failed;
        }
        // Passes a copy: when connecting fails at once, Open drops the peer from the very list
        // this pointer leads into.
        Open(ZORUDPeer(*peer));
        return ZORUDPath::Pending;
    }
    return connection->state == State::Opened ? ZORUDPath::Pending : ZORUDPath::Ready;
}

// To be asked before a new request begins. Transmit doesn't ask, as it also has to carry what
// belongs to older ones.
bool ZORUDTransport::IsOpen(const ZORUDGID& gid) {
    const Connection* const connection = IsOwn(gid) ? nullptr : FindLink(gid);
    return IsOwn(gid) || (connection != nullptr && connection->state == State::Open);
}

// Busy means that the message wasn't taken and that ready will follow. Lost means that there is no
// link past its hello, or that it refused the message.
ZORUDTransmit ZORUDTransport::Transmit(const ZORUDGID& gid, std::span<const uint8_t> message) {
    if (IsOwn(gid)) {
        if (own_.size() >= kMaxOwnMessages) {
            return ZORUDTransmit::Busy;
        }
        // Delivered from the poll loop, so received never runs inside the sender's call. Only the
        // first message schedules the call, which then takes all that have gathered.
        if (own_.empty()) {
            Poll_CallbackRTime(DeliverOwn, this, 0, false, poll_.lock);
        }
        own_.emplace_back(message.begin(), message.end());
        return ZORUDTransmit::Sent;
    }
    // Also on a quiet link: answers, and the rest of requests that had begun.
    Connection* const connection = FindLink(gid);
    if (connection != nullptr && connection->link->IsBusy()) {
        return ZORUDTransmit::Busy;
    }
    return connection != nullptr && connection->link->Send(kData, message) ? ZORUDTransmit::Sent
                                                                           : ZORUDTransmit::Lost;
}

// ---- Control messages --------------------------------------------------------------------------

void ZORUDTransport::Send(Connection* connection, uint16_t kind, std::span<const uint8_t> body) {
    // A link that has failed says so by itself.
    std::ignore = connection->link->Send(kind, body);
}

// Called once the handshake is over. The link stays in State::Opened until the reply, and any
// other kind that arrives before it closes the link.
void ZORUDTransport::Greet(Connection* connection) {
    Send(connection, kHello, BuildHello(connection->key));
}

// Keeps the order of the table, because the first GID decides between two links that cross.
std::vector<ZORUDGID> ZORUDTransport::OwnGIDs() const {
    std::vector<ZORUDGID> gids;
    std::copy_if(self_.gids.begin(), self_.gids.end(), std::back_inserter(gids),
                 [](const ZORUDGID& gid) { return gid != ZORUDGID{}; });
    return gids;
}

// Written from the sender's point of view. For two GIDs it has 56 + 52 = 108 bytes.
std::vector<uint8_t> ZORUDTransport::BuildHello(const ZORUDPeerKey& key) const {
    std::vector<uint8_t> hello(kHelloMapOffset);
    std::copy(key.localGID.begin(), key.localGID.end(), hello.begin());
    std::copy(key.remoteGID.begin(), key.remoteGID.end(), hello.begin() + sizeof(ZORUDGID));
    std::copy(key.remoteMAC.begin(), key.remoteMAC.end(),
              std::copy(key.localMAC.begin(), key.localMAC.end(), &hello[kHelloMACOffset]));
    StoreBigEndian(&hello[kHelloVLANOffset], key.vlan);
    StoreBigEndian(&hello[kHelloFlagsOffset], self_.extendsMRs ? kHelloExtendsMRs : 0);
    hello[kHelloModeOffset] = self_.mode;
    hello[kHelloGIDTypesOffset] = self_.gidTypes;
    const std::vector<uint8_t> map = BuildMap(kGIDsAdded, OwnGIDs());
    hello.insert(hello.end(), map.begin(), map.end());
    return hello;
}

void ZORUDTransport::Announce(const ZORUDGID& gid, bool isAdded) {
    const std::vector<uint8_t> map = BuildMap(isAdded ? kGIDsAdded : kGIDsRemoved, {&gid, 1});
    // Links before their hello are left out: a peer there would take a map for a refusal, and link
    // may be null. They get the current list with their hello.
    for (const auto& connection : connections_) {
        if (connection->state != State::Opened) {
            Send(connection.get(), kMap, map);
        }
    }
}

void ZORUDTransport::AnnounceRemoved(const ZORUDGID& gid) {
    Announce(gid, false);
    discovery_->DropLocal(gid);
}

void ZORUDTransport::Receive(Connection* connection, uint16_t kind, std::span<const uint8_t> body) {
    if (connection->state == State::Opened && kind != kHello && kind != kHelloReply) {
        // It has refused the hello, or is another link's loser.
        Close(connection, kind == kReject);
        return;
    }
    switch (kind) {
        case kData:
            ReceiveData(*connection, body);
            break;
        case kHello:
        case kHelloReply:
            ReceiveHello(connection, kind == kHelloReply, body);
            break;
        case kQuiesce:
            // The peer's own requests are done.
            if (connection->state == State::Quiescing) {
                connection->state = State::Greeted;
            } else if (connection->state == State::Open) {
                connection->state = State::Quiet;
                connection->owesQuiet = true;
                // Answers at once if none of the peer's GIDs is busy; otherwise ReceiveData tries
                // again after each message.
                WorkEnded();
            }
            break;
        case kAcknowledge:
            if (connection->state != State::Acknowledged && connection->state != State::Quiet &&
                connection->state != State::Greeted) {
                Close(connection, false);
                break;
            }
            // A side that was Acknowledged has sent its own already, so it doesn't answer.
            // Otherwise the two would acknowledge each other without end.
            if (std::exchange(connection->state, State::Open) != State::Acknowledged) {
                // The peer has resumed without waiting for the answer, which would now be out of
                // place.
                connection->owesQuiet = false;
                Send(connection, kAcknowledge);
            }
            // The link has become open during a drain of this side, so it has to be quiesced like
            // the others.
            if (isQuiescing_) {
                Quiesce();
            } else {
                callbacks_.ready();
            }
            break;
        case kMapRequest:
            if (body.size() >= sizeof(uint32_t)) {
                // Answers with an empty map: no resources and no GIDs, just the first four bytes
                // of the request.
                std::array<uint8_t, kMapHeaderSize> map = {};
                std::copy_n(body.begin(), sizeof(uint32_t), map.begin());
                Send(connection, kMap, map);
            }
            break;
        case kMap: {
            const auto map = ParseMap(body);
            if (!map) {
                Close(connection, false);
                break;
            }
            const auto lost = DropGIDs(connection->endpoint, map->removed);
            const auto sequence = body.subspan(kMapSequenceOffset, sizeof(uint32_t));
            // Reading at offset 12 is within bounds because ParseMap has refused anything shorter
            // than the header. The acknowledgement returns the four bytes as they came.
            if (LoadBigEndian<uint32_t>(sequence.data()) != 0) {
                Send(connection, kMapAcknowledge, sequence);
            }
            std::for_each(lost.begin(), lost.end(), callbacks_.lost);  // may close the link
            break;
        }
        case kLeaving:
            // Before Close, whose callbacks may call Connect at once. The GIDs must count as
            // travelling by then, or Connect would open a link to the host that the machine is
            // leaving.
            AwaitReturn(connection->endpoint);
            Close(connection, false);
            break;
        case kReject:
            Close(connection, true);
            break;
        default:
            break;  // for hosts with RDMA hardware
    }
}

void ZORUDTransport::ReceiveHello(Connection* connection, bool isReply,
                                  std::span<const uint8_t> body) {
    // Both ends must run the same mode and GID types, and the body needs at least 56 + 16 = 72
    // bytes. A second hello on a link that has had one also closes it.
    if (connection->state != State::Opened || isReply != connection->isOpener ||
        body.size() < kHelloMapOffset + kMapHeaderSize || body[kHelloModeOffset] != self_.mode ||
        body[kHelloGIDTypesOffset] != self_.gidTypes) {
        Close(connection, false);
        return;
    }
    const auto map = ParseMap(body.subspan(kHelloMapOffset));
    if (!map) {
        Close(connection, false);
        return;
    }
    ZORUDPeerKey key = {.vlan = LoadBigEndian<uint32_t>(&body[kHelloVLANOffset])};
    // The sender's local side is the remote side here, so GIDs and MAC addresses change places.
    std::copy_n(body.begin(), sizeof(ZORUDGID), key.remoteGID.begin());
    std::copy_n(body.begin() + sizeof(ZORUDGID), sizeof(ZORUDGID), key.localGID.begin());
    key.remoteMAC = Eth_LoadAddress(&body[kHelloMACOffset]);
    key.localMAC = Eth_LoadAddress(&body[kHelloMACOffset + sizeof(MACAddress)]);
    if (!isReply) {
        const ZORUDPeer* const found = discovery_->Find(key, ZORUDDiscovery::Match::GIDs);
        if (found == nullptr) {
            Send(connection, kReject);  // upon which it closes the link
            return;
        }
        const ZORUDPeer peer = *found;  // closing links may change the list
        // When both have opened a link, that of the larger first GID stays. The link may be for
        // another GID, which would let both machines decide the same.
        Connection* const other = FindConnection(peer.endpoint);
        const ZORUDGID& first = map->added.empty() ? key.remoteGID : map->added[0];
        const std::vector<ZORUDGID> own = OwnGIDs();
        // With first GIDs A < B and crossing links, B refuses the one from A, and A accepts the
        // one from B and closes its own. Both sides compare the same two values, so exactly one
        // link stays.
        if (other != nullptr && !own.empty() && own[0] >= first) {
            Send(connection, kLeaving);
            return;
        }
        // Set before the other link is closed. Callbacks that call Connect then find this
        // connection and get Pending, instead of opening one more.
        connection->endpoint = peer.endpoint;
        connection->key = peer.key;
        if (other != nullptr) {
            Close(other, false);
        }
        CloseFormer(peer);
    }
    const auto lost = DropGIDs(connection->endpoint, map->removed);
    // The machine is back, at this endpoint, so its timers must no longer report it as lost.
    EndTravels(&connection->endpoint);
    if (isReply) {
        connection->state = State::Acknowledged;
        Send(connection, kAcknowledge);
    } else {
        connection->state = State::Greeted;
        Send(connection, kHelloReply, BuildHello(connection->key));
    }
    std::for_each(lost.begin(), lost.end(), callbacks_.lost);  // may close the link
}

// The GIDs through which the peer can no longer be reached.
std::vector<ZORUDGID> ZORUDTransport::DropGIDs(const ZORUDEndpoint& endpoint,
                                               std::span<const ZORUDGID> removed) {
    std::vector<ZORUDGID> lost;
    // Keeps only the GIDs for which discovery had something to drop at this endpoint. A peer
    // therefore can't have the GIDs of others reported as lost.
    std::copy_if(removed.begin(), removed.end(), std::back_inserter(lost),
                 [&](const auto& gid) { return discovery_->DropRemote(endpoint, &gid); });
    return lost;
}

void ZORUDTransport::ReceiveData(const Connection& connection, std::span<const uint8_t> message) {
    if (message.size() < kZORUDMessageHeader) {
        return;
    }
    // No machine speaks for another one's GID.
    if (FindLink(ZORUD_ParseMessage(message.first<kZORUDMessageHeader>()).source) == &connection) {
        callbacks_.received(message);
        // The message may have finished the last request that a draining peer waits for.
        WorkEnded();
    }
}

// ---- Machines that move ------------------------------------------------------------------------

bool ZORUDTransport::IsTravelling(const ZORUDGID& gid) const {
    return std::any_of(travellers_.begin(), travellers_.end(),
                       [&](const auto& traveller) { return traveller->gid == gid; });
}

// Travellers are kept by GID and not by endpoint, since the machine may come back at another one.
// A GID that already travels keeps its first timer.
void ZORUDTransport::AwaitReturn(const ZORUDEndpoint& endpoint) {
    for (const ZORUDPeer& peer : Peers()) {
        if (peer.endpoint == endpoint && !IsTravelling(peer.key.remoteGID)) {
            travellers_.emplace_back(new Traveller{this, peer.key.remoteGID});
            Poll_CallbackRTime(GiveUp, travellers_.back().get(), kTravelUs, false, poll_.lock);
        }
    }
}

// Null ends all travels. Otherwise only those end whose GID discovery now places at this endpoint.
void ZORUDTransport::EndTravels(const ZORUDEndpoint* endpoint) {
    std::erase_if(travellers_, [&](const auto& traveller) {
        const ZORUDPeer* const peer = FindPeer(traveller->gid);
        // The timer is removed last, after the other tests have matched, and the record is erased
        // only if that succeeds. No timer is left with a pointer to a freed record.
        return (endpoint == nullptr || (peer != nullptr && peer->endpoint == *endpoint)) &&
               Poll_CallbackRemoveRTime(GiveUp, traveller.get(), false);
    });
}

void ZORUDTransport::GiveUp(void* traveller) {
    // Copied, because the next line destroys the record.
    const auto [self, gid] = *static_cast<Traveller*>(traveller);
    std::erase_if(self->travellers_, [&](const auto& each) { return each.get() == traveller; });
    while (const ZORUDPeer* const peer = self->FindPeer(gid)) {
        // Discovery may know the GID at several endpoints, so the loop goes on until none is left.
        // The endpoint is copied since dropping the entry would invalidate a reference into it.
        self->discovery_->DropRemote(ZORUDEndpoint(peer->endpoint), &gid);
    }
    self->callbacks_.lost(gid);
}

// ---- Drain -------------------------------------------------------------------------------------

void ZORUDTransport::Quiesce() {
    isQuiescing_ = true;
    for (const auto& connection : connections_) {
        // Links in other states need nothing yet. One that is Acknowledged gets here again from
        // Receive, through isQuiescing_, when it opens.
        if (connection->state == State::Open) {
            connection->state = State::Quiescing;
            Send(connection.get(), kQuiesce);
        }
    }
}

// The peer of a link that is being set up may send requests already.
bool ZORUDTransport::IsQuiescing(const std::unique_ptr<Connection>& connection) {
    return connection->state == State::Quiescing || connection->state == State::Acknowledged;
}

bool ZORUDTransport::IsQuiet() const {
    return std::none_of(connections_.begin(), connections_.end(), IsQuiescing);
}

void ZORUDTransport::WorkEnded() {
    for (const auto& connection : connections_) {
        // A link with no recorded GIDs has no work, and is answered at once.
        if (connection->owesQuiet &&
            std::none_of(connection->gids.begin(), connection->gids.end(), callbacks_.isBusy)) {
            connection->owesQuiet = false;
            Send(connection.get(), kQuiesce);
        }
    }
}

// Waits for data on a link. False when none has come, or when the link is gone.
bool ZORUDTransport::HandleOne(Connection* connection, int timeoutMs) {
    connection->link->Flush(timeoutMs);
    // Flushing can fail and close the link, so the pointer is only compared with those in the list
    // until it has proved to be there.
    const bool isThere = std::any_of(connections_.begin(), connections_.end(),
                                     [&](const auto& each) { return each.get() == connection; });
    return isThere && connection->link->HandleOne(timeoutMs);
}

// Waits up to 5 seconds each for sending and for receiving. False tells the caller that waiting
// longer on this GID is pointless for now.
bool ZORUDTransport::Wait(const ZORUDGID& gid) {
    if (!IsOwn(gid)) {
        Connection* const connection = FindLink(gid);
        return connection != nullptr && HandleOne(connection, kFlushMs);
    }
    if (own_.empty()) {
        return false;
    }
    // Removed first, since DeliverOwn empties own_ and a call left over would break the pairing of
    // the two.
    Poll_CallbackRemoveRTime(DeliverOwn, this, false);
    DeliverOwn(this);
    return true;
}

void ZORUDTransport::Drain(bool isLeaving) {
    // Once: no request of this machine is under way any more. Answers to those that have failed may
    // go on for very long.
    if (!own_.empty()) {
        Poll_CallbackRemoveRTime(DeliverOwn, this, false);
        DeliverOwn(this);
    }
    Quiesce();
    // Peers that haven't answered by then are left in Quiescing, and Resume covers them.
    const auto end = std::chrono::steady_clock::now() + kDrainTime;
    // In turn: a peer that is silent, or sends without end, must not keep the others' requests
    // here.
    size_t turn = 0;
    int left = kTurnMessages;
    while (!IsQuiet() && std::chrono::steady_clock::now() < end) {
        // The list can't be empty here, as an empty one counts as quiet. The modulus keeps the
        // index valid when links close between turns.
        const auto& next = connections_[turn % connections_.size()];
        // Stays with a link for up to 256 messages. The turn passes on when the link is quiet,
        // when its share is used up, or when nothing comes within the short wait.
        if (!IsQuiescing(next) || left-- == 0 || !HandleOne(next.get(), kTurnMs)) {
            turn++;
            left = kTurnMessages;
        }
    }
    if (isLeaving) {
        Leave();
    }
}

void ZORUDTransport::Leave() {
    EndTravels(nullptr);  // it looks for the others itself when it arrives, or stays
    // The farewell goes to all links before the first flush, so a slow peer doesn't delay what is
    // queued for the others.
    for (const auto& connection : connections_) {
        if (connection->state != State::Opened) {
            Send(connection.get(), kLeaving);
        }
    }
    // Some peers may take no more data: the time is for all of them together.
    using std::chrono::steady_clock;
    const auto end = steady_clock::now() + std::chrono::milliseconds(kFlushMs);
    while (!connections_.empty()) {
        Connection* const connection = connections_.back().get();
        if (connection->state != State::Opened) {
            // Rounded up, so that a remaining 0.4 ms becomes 1 and not 0. Past the deadline it is
            // 0, and the remaining links are closed without waiting.
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(
                std::max(end - steady_clock::now(), steady_clock::duration::zero()));
            connection->link->Flush(static_cast<int>(left.count()));
        }
        // Flush may have closed the link already, in which case this finds nothing.
        Close(connection, false);
    }
}

// Links that are Quiet stay so, since there it is the peer's turn to resume. The others become
// Open, and ready is called, when the peer's kAcknowledge arrives.
void ZORUDTransport::Resume() {
    isQuiescing_ = false;
    for (const auto& connection : connections_) {
        // Some peers may not have answered in time.
        if (connection->state == State::Greeted || connection->state == State::Quiescing) {
            connection->state = State::Acknowledged;
            Send(connection.get(), kAcknowledge);
        }
    }
}
