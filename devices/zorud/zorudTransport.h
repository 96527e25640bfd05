// The way from an adapter to the other machines of its RDMA group: it finds their processes by
// discovery (zorudDiscovery.h), keeps one link to each (zorudLink.h), and carries the messages of
// queue pairs on them. Besides those, links have control messages:
//
//     hello     0 sender's GID, 16 receiver's GID, 32 sender's and 38 receiver's MAC address,
//               44 VLAN, 48 flags, 54 mode, 55 GID types, 56 a map
//     map       0 id, 4 number of resource descriptors, 8 number of GID descriptors, 12 sequence;
//               then the descriptors, the resources' words, the GID descriptors and the GIDs
//
// All numbers are big-endian. A descriptor has 4 bytes: kind, whether they are added, and a count.
// Resources matter only to hosts with RDMA hardware; they are checked and skipped. A machine sends
// a map whenever it gets or loses a GID.
//
// A link is set up by hello, its reply, and two acknowledgements. To save the machine, its process
// asks the others to be quiet; they answer once their own requests are done, and new ones wait
// until an acknowledgement ends that. A machine that moves to another host says so before it closes
// its links. The others then wait for it, for two minutes.
//
// All calls and callbacks run with the lock of the poll parameters held.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devices/zorud/zorudDiscovery.h"
#include "devices/zorud/zorudLink.h"
#include "lib/asyncsocket/asyncSocket.h"

struct ifaddrs;

enum class ZORUDPath { Ready, Failed, Pending };
enum class ZORUDTransmit { Sent, Busy, Lost };

// The address on which the other machines' processes reach this one: of an interface "eth..." or
// "em...", and rather IPv4. Nullopt when there is none.
std::optional<std::array<uint8_t, 16>> ZORUD_ChooseHostAddress(const ifaddrs* interfaces);

class ZORUDTransport {
  public:
    struct Self {
        MACAddress mac = {};
        std::array<uint8_t, 16> address = {};  // see ZORUDEndpoint
        uint16_t port = 0;                     // 0: any
        uint8_t mode = 0;
        uint8_t gidTypes = 0;
        bool extendsMRs = false;         // for hosts with RDMA hardware
        std::span<const ZORUDGID> gids;  // borrowed; all zero: free
    };
    struct Callbacks {
        std::function<void(std::span<const uint8_t> frame)> sendFrame;  // in the guest's network
        std::function<void(std::span<const uint8_t> message)> received;
        std::function<void()> ready;  // a link takes messages again
        std::function<void(const ZORUDGID& remote)> lost;
        // Whether requests to that machine are under way.
        std::function<bool(const ZORUDGID& remote)> isBusy;
    };

    // Takes `context`. Null when the host can't listen or refuses the key.
    static std::unique_ptr<ZORUDTransport> Start(const UUID& group, const Self& self,
                                                 SSL_CTX* context,
                                                 const AsyncSocketPollParams& poll,
                                                 Callbacks callbacks);
    ~ZORUDTransport();
    ZORUDTransport(const ZORUDTransport&) = delete;
    ZORUDTransport& operator=(const ZORUDTransport&) = delete;

    // The calls of ZORUDHost that have these names.
    ZORUDPath Connect(const ZORUDPeerKey& key, bool isRetry);
    bool IsOpen(const ZORUDGID& gid);
    ZORUDTransmit Transmit(const ZORUDGID& gid, std::span<const uint8_t> message);
    bool Wait(const ZORUDGID& gid);
    void WorkEnded();

    // An own GID has come or goes.
    void AnnounceAdded(const ZORUDGID& gid) { Announce(gid, true); }
    void AnnounceRemoved(const ZORUDGID& gid);

    // A frame for the guest. True when it was for the transport.
    bool ReceiveFrame(std::span<const uint8_t> frame) { return discovery_->Receive(frame); }
    std::span<const ZORUDPeer> Peers() const { return discovery_->Peers(); }

    // Asks all machines to hold their requests back until Resume. Links are quiet once none is
    // under way.
    void Quiesce();
    bool IsQuiet() const;
    // Quiesces and waits, for some seconds at most. Who leaves for another host closes the links.
    void Drain(bool isLeaving);
    void Resume();

  private:
    struct Connection;
    struct Traveller;
    ZORUDTransport(const AsyncSocketPollParams& poll, const Self& self, Callbacks callbacks);

    bool IsOwn(const ZORUDGID& gid) const;
    static void DeliverOwn(void* transport);
    const ZORUDPeer* FindPeer(const ZORUDGID& gid) const;
    Connection* FindConnection(const ZORUDEndpoint& endpoint) const;
    Connection* FindLink(const ZORUDGID& gid) const;
    static bool IsQuiescing(const std::unique_ptr<Connection>& connection);
    bool HandleOne(Connection* connection, int timeoutMs);
    void Leave();
    ZORUDLink::Callbacks LinkCallbacks(Connection* connection);
    void Open(const ZORUDPeer& peer);
    void Close(Connection* connection, bool dropsPeers);
    bool CloseFormer(const ZORUDPeer& peer);
    void DropOldStranger();
    void Send(Connection* connection, uint16_t kind, std::span<const uint8_t> body = {});
    void Greet(Connection* connection);
    void Announce(const ZORUDGID& gid, bool isAdded);
    std::vector<ZORUDGID> OwnGIDs() const;
    std::vector<uint8_t> BuildHello(const ZORUDPeerKey& key) const;
    void Receive(Connection* connection, uint16_t kind, std::span<const uint8_t> body);
    void ReceiveHello(Connection* connection, bool isReply, std::span<const uint8_t> body);
    std::vector<ZORUDGID> DropGIDs(const ZORUDEndpoint& endpoint,
                                   std::span<const ZORUDGID> removed);
    void ReceiveData(const Connection& connection, std::span<const uint8_t> message);
    bool IsTravelling(const ZORUDGID& gid) const;
    void AwaitReturn(const ZORUDEndpoint& endpoint);
    void EndTravels(const ZORUDEndpoint* endpoint);  // null: of all machines
    static void GiveUp(void* traveller);

    const AsyncSocketPollParams poll_;
    const Self self_;
    const Callbacks callbacks_;
    std::unique_ptr<ZORUDLinkContext> context_;
    std::unique_ptr<ZORUDDiscovery> discovery_;
    AsyncSocket* listener_ = nullptr;
    bool isQuiescing_ = false;  // until Resume, also links that are opened meanwhile
    std::vector<std::unique_ptr<Connection>> connections_;
    std::vector<std::unique_ptr<Traveller>> travellers_;
    std::vector<std::vector<uint8_t>> own_;  // from this machine to itself; a timer delivers them
};
