// What joins the transport of a group to an adapter, and to the guest's network.
#include <ifaddrs.h>

#include "devices/zorud/zorudInt.h"
#include "lib/ssl/ssl.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

constexpr uint32_t kHookPriority = 11;
constexpr MACStatus kLongestDiscovery = 246;  // with the check sequence

// Takes the discovery frames out of what the guest receives.
class DiscoveryHook : public MACHook {
  public:
    DiscoveryHook(MACAdapter* owner, const ZORUDDevice* device, ZORUDTransport* transport)
        : MACHook(owner, kHookPriority), device_(device), transport_(transport) {}

    MACStatus Process(const MACSGList& list, MACStatus status) override {
        if (status >= static_cast<MACStatus>(kEthFCSSize) && status <= kLongestDiscovery &&
            device_->state == ZORUDState::Active) {
            std::vector<uint8_t> frame(status - kEthFCSSize);
            MAC_Gather(adapter, list, frame);
            if (transport_->ReceiveFrame(frame)) {
                return 0;
            }
        }
        return MAC_ReceiveBehind(*this, list, status);
    }

  private:
    const ZORUDDevice* const device_;
    ZORUDTransport* const transport_;
};

}  // namespace

bool ZORUDLinkedHost::StartEndpoint(ZORUDDevice* device, const UUID& group) {
    if (transport != nullptr) {
        return true;
    }
    const auto address = GetAddress();
    SSL_CTX* const context = address ? NewContext() : nullptr;
    if (context == nullptr) {
        return false;
    }
    transport = ZORUDTransport::Start(
        group,
        {.mac = device->mac,
         .address = *address,
         .port = device->port,
         .mode = device->caps.mode,
         .gidTypes = device->caps.gidTypes,
         .extendsMRs = HWVersionQEV_ConfigGetBool("zorud.mrExt"),
         .gids = device->shared->gids},
        context, {.lock = device->lock},
        {.sendFrame = [this](std::span<const uint8_t> frame) { SendFrame(frame); },
         .received =
             [device](std::span<const uint8_t> message) { ZORUD_ReceiveMessage(device, message); },
         .ready = [device] { ZORUD_KickAll(device); },
         .lost = [device](const ZORUDGID& gid) { ZORUD_LinkLost(device, gid); },
         .isBusy = [device](const ZORUDGID& gid) { return ZORUD_IsBusy(*device, gid); }});
    ethernet = device->ethernet.get();
    if (transport != nullptr && ethernet != nullptr) {
        MAC_AddHook(MACDirection::Receive,
                    std::make_unique<DiscoveryHook>(ethernet, device, transport.get()));
    }
    return transport != nullptr;
}

void ZORUDLinkedHost::StopEndpoint() {
    if (transport != nullptr && ethernet != nullptr) {
        MAC_RemoveHook(ethernet, MACDirection::Receive, kHookPriority);
    }
    transport.reset();
}

bool ZORUDLinkedHost::AddGID(const ZORUDGID& gid, uint32_t, uint32_t, uint32_t) {
    if (transport != nullptr) {
        transport->AnnounceAdded(gid);
    }
    return true;
}

bool ZORUDLinkedHost::RemoveGID(const ZORUDGID& gid, uint32_t) {
    if (transport != nullptr) {
        transport->AnnounceRemoved(gid);
    }
    return true;
}

ZORUDPath ZORUDLinkedHost::Connect(const ZORUDPeerKey& key, bool isRetry) {
    return transport != nullptr ? transport->Connect(key, isRetry) : ZORUDPath::Failed;
}

bool ZORUDLinkedHost::IsOpen(const ZORUDGID& gid) {
    return transport != nullptr && transport->IsOpen(gid);
}

ZORUDTransmit ZORUDLinkedHost::Transmit(const ZORUDGID& gid, std::span<const uint8_t> message) {
    return transport != nullptr ? transport->Transmit(gid, message) : ZORUDTransmit::Lost;
}

bool ZORUDLinkedHost::Wait(const ZORUDGID& gid) {
    return transport != nullptr && transport->Wait(gid);
}

void ZORUDLinkedHost::WorkEnded() {
    if (transport != nullptr) {
        transport->WorkEnded();
    }
}

std::span<const ZORUDPeer> ZORUDLinkedHost::GetPeers() {
    return transport != nullptr ? transport->Peers() : std::span<const ZORUDPeer>();
}

void ZORUDLinkedHost::Drain(bool moves) {
    if (transport != nullptr) {
        transport->Drain(moves);
    }
}

void ZORUDLinkedHost::Resume() {
    if (transport != nullptr) {
        transport->Resume();
    }
}

SSL_CTX* ZORUDLinkedHost::NewContext() {
    SSL_CTX* const context = SSL_NewDefaultContext();
    if (!SSL_LoadCertAndKey(context)) {
        SSL_FreeContext(context);
        return nullptr;
    }
    return context;
}

std::optional<std::array<uint8_t, 16>> ZORUDLinkedHost::GetAddress() {
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) {
        return std::nullopt;
    }
    const auto address = ZORUD_ChooseHostAddress(interfaces);
    freeifaddrs(interfaces);
    return address;
}

void ZORUDLinkedHost::SendFrame(std::span<const uint8_t> frame) {
    if (ethernet != nullptr) {
        MAC_Transmit(ethernet, MACSGList(frame));  // a lost one is asked for again
    }
}
