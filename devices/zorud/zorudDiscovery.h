// How the machines of an RDMA group find each other: datagrams in the guests' own network that ask
// for the machine with a certain GID, and answer with the host endpoint of its process. They are
// encrypted and authenticated with the group's key, so that no other machine learns or plants an
// endpoint. Their payload, with numbers in little-endian unless it says otherwise:
//
//     0  destination GID      48  certificate fingerprint, as text    118  1: an answer
//     16 source GID           112 IPv4 endpoint, or 0                 119  version
//     32 IPv6 endpoint, or 0  116 endpoint's port, big-endian         120  magic
//                                                                     122  mode, 123 GID types
//     124 initiator's MAC address, 130 zeros: only for routable GIDs
//
// The adapter's lock guards a ZORUDDiscovery.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "devices/net/ethernet.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/uuid/uuid.h"

using ZORUDGID = std::array<uint8_t, 16>;

// Where a process listens: the address is IPv4-mapped for IPv4.
struct ZORUDEndpoint {
    std::array<uint8_t, 16> address = {};
    uint16_t port = 0;
    bool operator==(const ZORUDEndpoint&) const = default;
};

struct ZORUDPeerKey {
    ZORUDGID remoteGID = {};
    ZORUDGID localGID = {};
    MACAddress remoteMAC = {};
    MACAddress localMAC = {};
    uint32_t vlan = 0;
    MACAddress initiatorMAC = {};
};

struct ZORUDPeer {
    ZORUDPeerKey key;
    ZORUDEndpoint endpoint;
    std::string fingerprint;  // of the certificate that its process must show
};

enum ZORUDGIDType : uint8_t { ZORUD_GID_LOCAL = 1, ZORUD_GID_ROUTABLE = 2 };

class ZORUDDiscovery {
  public:
    struct Self {
        MACAddress mac;
        ZORUDEndpoint endpoint;
        std::string fingerprint;         // at most 60 characters
        uint8_t mode;                    // only equal ones talk to each other
        uint8_t gidTypes;                // likewise; ZORUDGIDType
        std::span<const ZORUDGID> gids;  // borrowed; all zero: free
    };
    using SendFn = std::function<void(std::span<const uint8_t> frame)>;

    // Null when the host's cryptography refuses the key.
    static std::unique_ptr<ZORUDDiscovery> Create(const UUID& group, const Self& self, SendFn send);

    // Asks for the machine with the key's remote GID. Its answer adds a peer.
    void Request(const ZORUDPeerKey& key);
    // A frame without its check sequence. True when it was one of these datagrams, which the guest
    // must not see, whether or not it was valid.
    bool Receive(std::span<const uint8_t> frame);

    // By GIDs and VLAN, and for routable GIDs also by the addresses that are asked for.
    enum class Match { GIDs, Addresses, Initiator };
    const ZORUDPeer* Find(const ZORUDPeerKey& key, Match match) const;
    void DropLocal(const ZORUDGID& gid);  // the peers of an own GID that goes
    // Those of a process; with a GID, only its peers with that one. False when there were none.
    bool DropRemote(const ZORUDEndpoint& endpoint, const ZORUDGID* gid = nullptr);
    std::span<const ZORUDPeer> Peers() const { return peers_; }

  private:
    ZORUDDiscovery(const Self& self, SendFn send) : self_(self), send_(std::move(send)) {}
    bool IsRoutable() const { return (self_.gidTypes & ZORUD_GID_LOCAL) == 0; }
    void Send(const ZORUDPeerKey& key, bool isAnswer, size_t checkedBytes);
    void Process(std::span<const uint8_t> ip, std::span<const uint8_t> udp, const MACAddress& from,
                 uint32_t vlan);

    const Self self_;
    const SendFn send_;
    std::unique_ptr<CryptoKey> key_;
    std::vector<ZORUDPeer> peers_;
};
