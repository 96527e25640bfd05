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

    // The host cuts a frame that doesn't fit. Where the buffer may be too small for the next one,
    // the frame is read here first, and waits until it is taken. The spare byte shows one that is
    // too long.
    uint8_t frame[kMACMaxFrameSize + 1];
    size_t frameLength = 0;  // 0: none waits

    uint32_t errorsLogged = 0;
};

// Null on failure, possibly with a message.
std::unique_ptr<MACVNetPort> MACVNetPort_Connect(const std::string& displayName,
                                                 const VNetDevice& device);

inline int MACVNetPort_GetDataFd(const MACVNetPort& port) { return port.host->GetDataFd(); }
inline int MACVNetPort_GetEventFd(const MACVNetPort& port) { return port.events.Get(); }

// The frame's length, or kMACSendFailed.
MACStatus MACVNetPort_SendPacket(MACVNetPort* port, std::span<const uint8_t> frame);
// The length of the next frame, without a check sequence, for which the last kEthFCSSize bytes of
// the buffer stay free; 0 when there is none, kMACBufferTooSmall or kMACReceiveFailed. Whatever is
// returned, the buffer may hold bytes of frames that aren't the adapter's. Neither call blocks.
MACStatus MACVNetPort_ReceivePacket(MACVNetPort* port, std::span<uint8_t> buffer);

// The first event tells the state of the link.
[[nodiscard]] bool MACVNetPort_EnableEvents(MACVNetPort* port);
std::optional<VNetLinkEvent> MACVNetPort_ReceiveEvent(MACVNetPort* port);
std::optional<VNetBridgeStatus> MACVNetPort_GetBridgeStatus(MACVNetPort* port);  // empty: errno

// Promiscuous mode is refused, with one hint, where the user couldn't have opened the port.
void MACVNetPort_SetIFFlags(MACVNetPort* port, uint32_t flags);
// False when another machine has the address and conflicts are looked for. It is used either way.
bool MACVNetPort_SetPADR(MACVNetPort* port, const MACAddress& address, bool detectConflict);
void MACVNetPort_SetMcastFilter(MACVNetPort* port, const MACMulticastFilter& filter);
