// An adapter's port on a virtual network of the host.
//
// The port passes on only the frames that the adapter has asked for, by its interface flags, its
// address and its multicast filter; at first that is none. Failures are logged under the adapter's
// name. The adapter's lock guards the port.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "devices/net/host/hostPort.h"
#include "devices/net/mac.h"
#include "devices/net/vnetDevice.h"

struct MACVNetPort {
    std::string displayName;
    std::unique_ptr<VNetHostPort> host;
    Descriptor events;  // none while they aren't enabled
    bool promiscHintShown = false;

    uint32_t interfaceFlags = 0;
    MACAddress address = {};
    std::vector<MACAddress> multicastAddresses;
    uint64_t multicastHash = 0;

    // Frames are read here first, as the host cuts one that doesn't fit into the adapter's buffer,
    // and those from `next` to `end` wait until they are taken. A buffer's spare byte shows a frame
    // that is too long.
    VNetHostFrame frames[kMACMaxFrames];
    size_t next = 0, end = 0;
    uint8_t buffers[kMACMaxFrames][kMACMaxFrameSize + 1];
    size_t framesPerRead = 1;  // see MACVNetPort_ReadAhead
    bool isLost = false;       // the host has deleted its device

    uint32_t errorsLogged = 0;
};

// Null on failure, possibly with a message. `earlier` is what the adapter has left when it was last
// disconnected, or null. It serves again on a network that holds the guest's connections.
std::unique_ptr<MACVNetPort> MACVNetPort_Connect(const std::string& displayName,
                                                 const VNetDevice& device,
                                                 std::unique_ptr<VNetHostPort> earlier);

inline int MACVNetPort_GetDataFd(const MACVNetPort& port) { return port.host->GetDataFd(); }
inline int MACVNetPort_GetEventFd(const MACVNetPort& port) { return port.events.Get(); }

// Sends up to kMACMaxFrames, in their order. The status of each becomes its length or
// kMACSendFailed.
void MACVNetPort_SendPackets(MACVNetPort* port, std::span<MACTxFrame* const> frames);
// The length of the next frame, without a check sequence, for which the last kEthFCSSize bytes of
// the buffer stay free; 0 when there is none, kMACBufferTooSmall or kMACReceiveFailed. Neither call
// blocks.
MACStatus MACVNetPort_ReceivePacket(MACVNetPort* port, std::span<uint8_t> buffer);
// While this is on, several frames are read at once, until there are no more. Those that the
// adapter hasn't taken by then don't make the data descriptor readable.
void MACVNetPort_ReadAhead(MACVNetPort* port, bool on);
// Tries to get a new device for a port that has lost its own. Nobody may be polling the descriptor.
void MACVNetPort_Renew(MACVNetPort* port);
inline bool MACVNetPort_HasFrames(const MACVNetPort& port) { return port.next != port.end; }

// The first event tells the state of the link.
[[nodiscard]] bool MACVNetPort_EnableEvents(MACVNetPort* port);
std::optional<VNetLinkEvent> MACVNetPort_ReceiveEvent(MACVNetPort* port);
std::optional<VNetBridgeStatus> MACVNetPort_GetBridgeStatus(MACVNetPort* port);  // empty: errno

// Promiscuous mode is refused, with one hint, where the user couldn't have opened the port.
void MACVNetPort_SetIFFlags(MACVNetPort* port, uint32_t flags);
// False when another machine has the address and conflicts are looked for. It is used either way.
bool MACVNetPort_SetPADR(MACVNetPort* port, const MACAddress& address, bool detectConflict);
void MACVNetPort_SetMcastFilter(MACVNetPort* port, const MACMulticastFilter& filter);
