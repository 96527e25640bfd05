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

// Opens the host device behind an adapter's port and decides which of its frames the adapter gets
// to see. Reading goes through the port's own buffers: ReadFrames fills them from the host, and
// MACVNetPort_ReceivePacket hands out what lies between `next` and `end`, drops what IsWanted
// refuses and turns host errors into statuses. Flags, address and multicast filter apply from the
// next frame taken, even if it was read before they changed. Sending goes straight to the host and
// gives each frame its own status.
constexpr uint32_t kPromiscuousHelpPage = 161;
// A flood of frames for others mustn't keep the caller here.
constexpr int kMaxFramesPerReceive = 256;

// Only numbers and UUIDs from the configuration reach the host, which may act on them as root.
std::unique_ptr<VNetHostPort> MACVNetPortOpenDevice(const std::string& displayName,
                                                    const VNetDevice& device,
                                                    std::unique_ptr<VNetHostPort> earlier) {
    if (device.type == VNetConnectionType::Private) {
        // The name of an interface has no room for the whole UUID.
        const UUID uuid = UUID_ParseSpaced(device.name).value_or(UUID{});
        // The name comes from a checksum, so the same UUID leads to the same device on each
        // connect. `pvn` and eight hex digits are 11 characters, and Linux takes 15 at most.
        return VNetHostPort_OpenTap(
            Str_AsprintfOrPanic("pvn%08x", Util_Crc32(uuid.data(), uuid.size())));
    }
    const std::optional<uint32_t> number = MACVNet_GetVNetNumber(device.name);
    if (!number) {
        Log("VNET: MACVNetPortOpenDevice: %s: can't open vmnet device (%s)\n", displayName.c_str(),
            Err_ErrnoToString(ENODEV));
        return nullptr;
    }
    // Only the NAT network takes up `earlier`. On the other paths it is destroyed on return, with
    // whatever it still held.
    if (*number != kVNetNATNumber) {
        return VNetHostPort_OpenTap("vmnet" + std::to_string(*number));
    }
    return earlier != nullptr ? std::move(earlier) : VNetHostPort_OpenNAT();
}

[[gnu::hot]] bool IsWanted(const MACVNetPort& port, std::span<const uint8_t> frame) {
    const auto has = [&port](uint32_t flag) { return (port.interfaceFlags & flag) != 0; };
    // The size is checked before the destination is read from the header. An empty frame, from a
    // read that brought nothing, ends here too.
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
    // Broadcast comes here as well when its own flag is off, and then passes like any group
    // address. The hash may also let through an address that nobody listed, since many share one
    // of its 64 bits.
    const uint32_t bit = MAC_MulticastHashBit(destination);
    return has(MAC_IF_ALL_MULTICAST) ||
           (has(MAC_IF_MULTICAST) &&
            ((port.multicastHash >> bit & 1) != 0 ||
             std::ranges::count(port.multicastAddresses, destination) != 0));
}

// False when none waits.
[[gnu::hot]] bool ReadFrames(MACVNetPort* port) {
    const std::span<VNetHostFrame> wanted(port->frames, port->framesPerRead);
    port->next = port->end = 0;
    // After a short batch the number is 0, see below. That ends the reading until
    // MACVNetPort_ReadAhead sets it again.
    if (wanted.empty()) {
        return false;
    }
    for (size_t i = 0; i < wanted.size(); i++) {
        wanted[i].bytes = port->buffers[i];
    }
    port->host->Receive(wanted);
    // `end` goes behind the last entry that holds a frame or an error to report. Results of 60,
    // -EAGAIN, 70, -EAGAIN give 3, and the gap in the middle is skipped when it is taken.
    for (size_t i = 0; i < wanted.size(); i++) {
        if (wanted[i].result != -EAGAIN && wanted[i].result != 0) {
            port->end = i + 1;
        }
    }
    // A full batch doubles the next one, from 4 to 8 and so on up to kMACMaxFrames; 3 out of 4 set
    // the number to 0. Single reads leave it at 1.
    if (wanted.size() > 1) {
        port->framesPerRead =
            port->end == wanted.size() ? std::min(wanted.size() * 2, kMACMaxFrames) : 0;
    }
    return MACVNetPort_HasFrames(*port);
}

[[gnu::hot]] MACStatus StatusOf(MACVNetPort* port, const VNetHostFrame& frame) {
    if (frame.result < 0) {
        LogThrottled(&port->errorsLogged,
                     "VNET: MACVNetPort_SendPacket: %s: can't send packet (%s)\n",
                     port->displayName.c_str(), Err_ErrnoToString(static_cast<int>(-frame.result)));
        return kMACSendFailed;
    }
    if (static_cast<size_t>(frame.result) != frame.bytes.size()) {
        LogThrottled(&port->errorsLogged,
                     "VNET: MACVNetPort_SendPacket: %s: can't send packet (bufLen:%zu,res:%d)\n",
                     port->displayName.c_str(), frame.bytes.size(), static_cast<int>(frame.result));
        return kMACSendFailed;
    }
    return static_cast<MACStatus>(frame.result);
}

}  // namespace

std::unique_ptr<MACVNetPort> MACVNetPort_Connect(const std::string& displayName,
                                                 const VNetDevice& device,
                                                 std::unique_ptr<VNetHostPort> earlier) {
    auto port = std::make_unique<MACVNetPort>();
    port->displayName = displayName;
    port->host = MACVNetPortOpenDevice(displayName, device, std::move(earlier));
    if (port->host == nullptr) {
        Log("VNET: MACVNetPort_Connect: %s: can't open data fd\n", displayName.c_str());
        return nullptr;
    }
    return port;
}

[[gnu::hot]] void MACVNetPort_SendPackets(MACVNetPort* port, std::span<MACTxFrame* const> frames) {
    // There is room for kMACMaxFrames, so callers must split what is more. Entry i belongs to
    // frame i throughout.
    VNetHostFrame sent[kMACMaxFrames];
    for (size_t i = 0; i < frames.size(); i++) {
        sent[i].bytes = frames[i]->bytes;
    }
    port->host->Send({sent, frames.size()});
    for (size_t i = 0; i < frames.size(); i++) {
        frames[i]->status = StatusOf(port, sent[i]);
    }
}

[[gnu::hot]] MACStatus MACVNetPort_ReceivePacket(MACVNetPort* port, std::span<uint8_t> buffer) {
    for (int i = 0; i < kMaxFramesPerReceive; i++) {
        if (!MACVNetPort_HasFrames(*port) && !ReadFrames(port)) {
            break;
        }
        const VNetHostFrame& frame = port->frames[port->next++];
        // -EAGAIN and -EINTR aren't failures. They become an empty frame below, which IsWanted
        // refuses.
        if (frame.result < 0 && frame.result != -EAGAIN && frame.result != -EINTR) {
            LogThrottled(&port->errorsLogged,
                         "VNET: MACVNetPort_ReceivePacket: %s: can't receive packet (%s)\n",
                         port->displayName.c_str(),
                         Err_ErrnoToString(static_cast<int>(-frame.result)));
            port->isLost = frame.result == -EBADFD;
            return kMACReceiveFailed;
        }
        const auto bytes = frame.bytes.first(std::max<ssize_t>(frame.result, 0));
        // A frame that no buffer of an adapter would ever take mustn't hold up the others: after a
        // failure the port rests.
        if (!IsWanted(*port, bytes) || bytes.size() > kMACMaxFrameSize) {
            continue;
        }
        if (bytes.size() + kEthFCSSize > buffer.size()) {
            // The frame goes back, and the next call finds it again. One of 1514 bytes needs a
            // buffer of 1518.
            port->next--;
            return kMACBufferTooSmall;
        }
        std::ranges::copy(bytes, buffer.data());
        return static_cast<MACStatus>(bytes.size());
    }
    // This also follows kMaxFramesPerReceive skipped frames, so more may still wait.
    return 0;
}

// It begins with a few: often there is only one.
void MACVNetPort_ReadAhead(MACVNetPort* port, bool on) { port->framesPerRead = on ? 4 : 1; }

void MACVNetPort_Renew(MACVNetPort* port) {
    // Without a new device the port stays lost.
    if (port->host->Renew()) {
        Log("VNET: %s: %s has a new device\n", __func__, port->displayName.c_str());
        port->isLost = false;
        port->next = port->end = 0;  // errors of the old one
    }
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
    // The exchange is reached only on a refusal, so the hint comes once for each port, with the
    // first one.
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
    // The claim stands on the left so that it is made even when nobody asks about conflicts.
    return port->host->ClaimAddress(address) || !detectConflict;
}

void MACVNetPort_SetMcastFilter(MACVNetPort* port, const MACMulticastFilter& filter) {
    // The addresses are copied, as IsWanted needs them long after this call.
    port->multicastAddresses.assign(filter.addresses.begin(), filter.addresses.end());
    port->multicastHash = filter.hash;
}
