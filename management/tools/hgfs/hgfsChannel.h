// The channels on which a guest's requests reach the file server.
//
// A channel exists while the server is on. The guest's first request connects it, which its reset
// and errors of the channel undo. Requests come on the virtual CPUs' threads with the default
// device lock, which guards the channels. They wait there for the host's files, but without the
// lock (management/tools/rpc/guestWork.h), so a channel can be disconnected, and its server gone,
// when a request comes back. Each is copied before the server reads it: the guest can change its
// memory at any time.
#pragma once

#include <memory>

#include "lib/hgfsServer/hgfsServer.h"

class HgfsChannel {
  public:
    virtual ~HgfsChannel() = default;
    HgfsChannel(const HgfsChannel&) = delete;
    HgfsChannel& operator=(const HgfsChannel&) = delete;

    // Ends the guest's sessions. With the default device lock.
    void Disconnect();

  protected:
    HgfsChannel(HgfsServer* server, uint32_t flags, uint32_t maxPacket)
        : server_(server), flags_(flags), maxPacket_(maxPacket) {}
    std::shared_ptr<HgfsTransport> GetTransport();  // connects if need be
    virtual void LogConnected() const = 0;
    virtual void LogDisconnected() const = 0;

  private:
    HgfsServer* const server_;
    const uint32_t flags_;
    const uint32_t maxPacket_;
    std::shared_ptr<HgfsTransport> transport_;  // null until a request comes
};

// Closes them on a thread of their own: the machine doesn't wait for a file server that hangs,
// which is why a user may have ended them.
void HgfsChannel_Close(HgfsEndedFiles files);

// Null when the machine doesn't have what the channel needs. `server` outlives the channel.

// A request is the argument of the guest RPC command "f", and the reply its answer.
std::unique_ptr<HgfsChannel> HgfsBackdoor_Create(HgfsServer* server);
// A request is a VMCI datagram that says where in guest memory the packet is: channelVmci.cc.
std::unique_ptr<HgfsChannel> HgfsVmci_Create(HgfsServer* server);
