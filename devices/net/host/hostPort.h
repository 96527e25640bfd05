// A connection to one of the host's networks, over which whole frames pass.
//
// There are two kinds. The NAT network needs no rights and nothing set up on the host. Every other
// network is a bridge of the host, which a port joins with a TAP device.
//
// A port hands over every frame that it gets; macVNetPortLinux.h filters them. It belongs to one
// thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "devices/net/ethernet.h"
#include "lib/misc/descriptor.h"

enum class VNetBridgeStatus : int32_t {
    NotRunning = 0,     // the host has no such bridge
    InterfaceDown = 1,  // nothing connects it to a real network
    Up = 2,
    SomeDown = 3,  // some of its real interfaces have no carrier
};

struct VNetLinkEvent {
    bool up;
    uint32_t hostAdapter;  // the interface that has gained the carrier, or lost it
};

struct VNetHostFrame {
    std::span<uint8_t> bytes;
    ssize_t result;  // what read or write returns, but a negated errno for an error
};

class VNetHostPort {
  public:
    virtual ~VNetHostPort() = default;

    // Readable while frames wait.
    virtual int GetDataFd() const = 0;
    // Reads a frame into each buffer, without a check sequence. Where none waits the result is
    // -EAGAIN; one that comes just then may be in a later buffer.
    virtual void Receive(std::span<VNetHostFrame> buffers) = 0;
    // Sends the frames in their order, and sets each one's result.
    virtual void Send(std::span<VNetHostFrame> frames) = 0;
    // Where the host has deleted the port's device (the results are -EBADFD), takes the one that
    // has come in its place. GetDataFd may change, so nobody may be polling it. False when there is
    // none yet.
    virtual bool Renew() { return false; }
    // False when it took the program's own rights: the user may then not see the traffic of others.
    virtual bool IsOpenedAsUser() const = 0;
    // True where the guest's connections pass through the port, and end with it.
    virtual bool HoldsConnections() const { return false; }

    // A descriptor that becomes readable when the link may have changed, and is so at first; none
    // on failure, with errno. TakeEvent reads it, and is empty when the link is as it was. It also
    // joins the network's bridge if that has been made anew.
    virtual Descriptor OpenEvents() = 0;
    virtual std::optional<VNetLinkEvent> TakeEvent(int eventFd) = 0;
    virtual std::optional<VNetBridgeStatus> GetBridgeStatus() = 0;  // empty on failure, with errno

    // Gives up the address claimed before. False when another machine on the network has this one.
    virtual bool ClaimAddress(const MACAddress& address) = 0;
};

// Both return null on failure, with a message that tells the user what to do.

// A network of its own for this port, behind address translation:
//
//     10.0.2.2   the gateway, which also serves DHCP
//     10.0.2.3   the name server, which asks the host's
//     10.0.2.15  the first address that DHCP gives out
//
// The guest reaches by IPv4 what a program of the user reaches, but for the host's loopback
// addresses.
std::unique_ptr<VNetHostPort> VNetHostPort_OpenNAT();

// The first of the TAP devices "NETWORK-0" to "NETWORK-63" that is free, joined to the bridge
// "NETWORK" if the host has one. A device that doesn't exist is made for as long as the port lives,
// which takes privileges; those that the administrator has given to the user take none.
std::unique_ptr<VNetHostPort> VNetHostPort_OpenTap(const std::string& network);
