// Opening an adapter's port, and filtering what arrives there.
#include "devices/net/macVNetPortLinux.h"

#include <algorithm>
#include <cerrno>

#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/err.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "lib/uuid/uuid.h"

namespace {

constexpr uint32_t kPromiscuousHelpPage = 161;
// A flood of frames for others mustn't keep the caller here.
constexpr int kMaxReadsPerReceive = 256;
constexpr size_t kReadSize = sizeof(MACVNetPort::frame);

// Only numbers and UUIDs from the configuration reach the host, which may act on them as root.
std::unique_ptr<VNetHostPort> MACVNetPortOpenDevice(const std::string& displayName,
                                                    const VNetDevice& device) {
    if (device.type == VNetConnectionType::Private) {
        // The name of an interface has no room for the whole UUID.
        const UUID uuid = UUID_ParseSpaced(device.name).value_or(UUID{});
        return VNetHostPort_OpenTap(
            Str_AsprintfOrPanic("pvn%08x", Util_Crc32(uuid.data(), uuid.size())));
    }
    const std::optional<uint32_t> number = MACVNet_GetVNetNumber(device.name);
    if (!number) {
        Log("VNET: MACVNetPortOpenDevice: %s: can't open vmnet device (%s)\n", displayName.c_str(),
            Err_ErrnoToString(ENODEV));
        return nullptr;
    }
    return *number == kVNetNATNumber ? VNetHostPort_OpenNAT()
                                     : VNetHostPort_OpenTap("vmnet" + std::to_string(*number));
}

[[gnu::hot]] bool IsWanted(const MACVNetPort& port, std::span<const uint8_t> frame) {
    const auto has = [&port](uint32_t flag) { return (port.interfaceFlags & flag) != 0; };
    if (!has(MAC_IF_UP) || frame.size() < kEthHeaderSize) {
        return false;
    }
    const MACAddress destination = Eth_LoadAddress(frame.data());
    if (has(MAC_IF_PROMISCUOUS) || destination == port.address) {
        return true;
    }
    if (!Eth_IsGroupAddress(destination)) {
        return false;
    }
    if (destination == kEthBroadcast && has(MAC_IF_BROADCAST)) {
        return true;
    }
    const uint32_t bit = MAC_MulticastHashBit(destination);
    return has(MAC_IF_ALL_MULTICAST) ||
           (has(MAC_IF_MULTICAST) &&
            ((port.multicastHash >> bit & 1) != 0 ||
             std::ranges::count(port.multicastAddresses, destination) != 0));
}

// Returns the length of the next wanted frame, or 0 or an error. `frame` has room for kReadSize
// bytes.
[[gnu::hot]] MACStatus ReadWantedFrame(MACVNetPort* port, uint8_t* frame) {
    for (int i = 0; i < kMaxReadsPerReceive; i++) {
        const ssize_t length = read(port->host->GetDataFd(), frame, kReadSize);
        if (length < 0 && errno == EINTR) {
            continue;
        }
        if (length < 0 && errno != EAGAIN) {
            LogThrottled(&port->errorsLogged,
                         "VNET: MACVNetPort_ReceivePacket: %s: can't receive packet (%s)\n",
                         port->displayName.c_str(), Err_LastErrnoString());
            return kMACReceiveFailed;
        }
        if (length <= 0) {
            break;
        }
        if (IsWanted(*port, std::span(frame, length))) {
            // No buffer of an adapter would ever take one that is too long.
            return static_cast<size_t>(length) > kMACMaxFrameSize ? kMACReceiveFailed
                                                                  : static_cast<MACStatus>(length);
        }
    }
    return 0;
}

}  // namespace

std::unique_ptr<MACVNetPort> MACVNetPort_Connect(const std::string& displayName,
                                                 const VNetDevice& device) {
    auto port = std::make_unique<MACVNetPort>();
    port->displayName = displayName;
    port->host = MACVNetPortOpenDevice(displayName, device);
    if (port->host == nullptr) {
        Log("VNET: MACVNetPort_Connect: %s: can't open data fd\n", displayName.c_str());
        return nullptr;
    }
    return port;
}

[[gnu::hot]] MACStatus MACVNetPort_SendPacket(MACVNetPort* port, std::span<const uint8_t> frame) {
    const ssize_t sent = port->host->Send(frame);
    if (sent < 0) {
        LogThrottled(&port->errorsLogged,
                     "VNET: MACVNetPort_SendPacket: %s: can't send packet (%s)\n",
                     port->displayName.c_str(), Err_LastErrnoString());
        return kMACSendFailed;
    }
    if (static_cast<size_t>(sent) != frame.size()) {
        LogThrottled(&port->errorsLogged,
                     "VNET: MACVNetPort_SendPacket: %s: can't send packet (bufLen:%zu,res:%d)\n",
                     port->displayName.c_str(), frame.size(), static_cast<int>(sent));
        return kMACSendFailed;
    }
    return static_cast<MACStatus>(sent);
}

[[gnu::hot]] MACStatus MACVNetPort_ReceivePacket(MACVNetPort* port, std::span<uint8_t> buffer) {
    if (port->frameLength == 0) {
        const bool holdsAnyFrame = buffer.size() >= kReadSize;
        const MACStatus status = ReadWantedFrame(port, holdsAnyFrame ? buffer.data() : port->frame);
        if (holdsAnyFrame || status <= 0) {
            return status;
        }
        port->frameLength = status;
    }
    if (port->frameLength + kEthFCSSize > buffer.size()) {
        return kMACBufferTooSmall;
    }
    std::copy_n(port->frame, port->frameLength, buffer.data());
    return static_cast<MACStatus>(std::exchange(port->frameLength, 0));
}

bool MACVNetPort_EnableEvents(MACVNetPort* port) {
    port->events = port->host->OpenEvents();
    if (!port->events) {
        Log("VNET: MACVNetPort_EnableEvents: %s: can't open event fd\n", port->displayName.c_str());
    }
    return static_cast<bool>(port->events);
}

std::optional<VNetLinkEvent> MACVNetPort_ReceiveEvent(MACVNetPort* port) {
    return port->host->TakeEvent(port->events.Get());
}

std::optional<VNetBridgeStatus> MACVNetPort_GetBridgeStatus(MACVNetPort* port) {
    const std::optional<VNetBridgeStatus> status = port->host->GetBridgeStatus();
    if (!status) {
        Log("VNET: MACVNetPort_GetBridgeStatus: %s: can't get bridge status (%s)\n",
            port->displayName.c_str(), Err_LastErrnoString());
    }
    return status;
}

void MACVNetPort_SetIFFlags(MACVNetPort* port, uint32_t flags) {
    const bool refused = (flags & MAC_IF_PROMISCUOUS) != 0 && !port->host->IsOpenedAsUser();
    port->interfaceFlags = refused ? flags & ~MAC_IF_PROMISCUOUS : flags;
    if (refused && !std::exchange(port->promiscHintShown, true)) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.vnet.promiscNotAllowed)The virtual machine's operating system has "
                 "attempted to enable promiscuous mode on adapter '%s'. This is not allowed for "
                 "security reasons.\nPlease go to the Web page \"%s\" for help enabling "
                 "promiscuous mode in the virtual machine.\n",
                 port->displayName.c_str(),
                 URL_Get(kPromiscuousHelpPage, false).value_or("").c_str());
    }
}

bool MACVNetPort_SetPADR(MACVNetPort* port, const MACAddress& address, bool detectConflict) {
    port->address = address;
    return port->host->ClaimAddress(address) || !detectConflict;
}

void MACVNetPort_SetMcastFilter(MACVNetPort* port, const MACMulticastFilter& filter) {
    port->multicastAddresses.assign(filter.addresses.begin(), filter.addresses.end());
    port->multicastHash = filter.hash;
}
