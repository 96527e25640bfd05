#include "devices/zorud/zorudDiscovery.h"

#include <algorithm>
#include <cstring>

#include "lib/crypto/cryptoCipher.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr uint16_t kPort = 28249;
constexpr uint8_t kUDP = 17;
constexpr uint8_t kHopLimit = 255;
constexpr uint16_t kMagic = 0x31D4;
constexpr uint8_t kLocalVersion = 2, kRoutableVersion = 3;
constexpr size_t kMaxPeers = 4096;  // an authenticated machine can't fill the process's memory

constexpr size_t kLocalPayload = 124, kRoutablePayload = 132;
constexpr size_t kLocalSealed = 164, kRoutableSealed = 180;
// How much of a datagram its checksum covers: older machines stop early.
constexpr size_t kOlderChecked = 124;

struct Payload {
    ZORUDGID destination;
    ZORUDGID source;
    std::array<uint8_t, 16> ipv6;
    char fingerprint[64];
    std::array<uint8_t, 4> ipv4;
    uint8_t port[2];
    uint8_t isAnswer;
    uint8_t version;
    uint16_t magic;
    uint8_t mode;
    uint8_t gidTypes;
    MACAddress initiator;
    uint8_t reserved[2];
};
static_assert(sizeof(Payload) == kRoutablePayload && offsetof(Payload, ipv4) == 112 &&
              offsetof(Payload, initiator) == kLocalPayload);
constexpr size_t kFingerprintSize = 61;

uint16_t Load(std::span<const uint8_t> bytes, size_t offset) {
    return LoadBigEndian<uint16_t>(&bytes[offset]);
}
void Store(uint8_t* to, size_t value) { StoreBigEndian(to, static_cast<uint16_t>(value)); }

uint32_t Sum(std::span<const uint8_t> bytes) {  // of an even number
    uint32_t sum = 0;
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
        sum += Load(bytes, i);
    }
    return sum;
}
uint16_t Fold(uint32_t sum) {
    while (sum > UINT16_MAX) {
        sum = (sum & UINT16_MAX) + (sum >> 16);
    }
    return ~sum;
}

// With the checksum's own field left out. `addresses` are those of the IP header.
uint16_t Checksum(std::span<const uint8_t> addresses, std::span<const uint8_t> udp,
                  size_t checkedBytes) {
    return Fold(Sum(addresses) + kUDP + Load(udp, kUDPLengthOffset) +
                Sum(udp.first(kUDPChecksumOffset)) +
                Sum(udp.subspan(kUDPHeaderSize, checkedBytes)));
}

constexpr std::array<uint8_t, 12> kMappedPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
bool IsIPv4(const std::array<uint8_t, 16>& address) {
    return std::equal(kMappedPrefix.begin(), kMappedPrefix.end(), address.begin());
}

}  // namespace

std::unique_ptr<ZORUDDiscovery> ZORUDDiscovery::Create(const UUID& group, const Self& self,
                                                       SendFn send) {
    std::unique_ptr<ZORUDDiscovery> discovery(new ZORUDDiscovery(self, std::move(send)));
    const CryptoCipher* cipher = nullptr;
    CryptoError error = CryptoCipher_FromString("AES-128", &cipher);
    if (error != CryptoError::Success) {
        Warning("ZORUD: TCP: Failed to get crypto cipher: %s\n", CryptoError_ToString(error));
        return nullptr;
    }
    error = CryptoKey_Create(cipher, group, &discovery->key_);
    if (error != CryptoError::Success) {
        Warning("ZORUD: TCP: Failed to create cypto cipher: %s\n", CryptoError_ToString(error));
        return nullptr;
    }
    return discovery;
}

void ZORUDDiscovery::Request(const ZORUDPeerKey& key) {
    if (IsRoutable()) {
        Send(key, false, kRoutableSealed);
    } else {
        Send(key, false, kLocalSealed);
        Send(key, false, kOlderChecked);
    }
}

void ZORUDDiscovery::Send(const ZORUDPeerKey& key, bool isAnswer, size_t checkedBytes) {
    Payload payload = {.destination = key.remoteGID,
                       .source = key.localGID,
                       .isAnswer = isAnswer,
                       .version = IsRoutable() ? kRoutableVersion : kLocalVersion,
                       .magic = kMagic,
                       .mode = self_.mode,
                       .gidTypes = self_.gidTypes};
    if (IsRoutable()) {
        payload.initiator = key.remoteMAC;
    }
    const auto& address = self_.endpoint.address;
    if (IsIPv4(address)) {
        std::copy(address.begin() + kMappedPrefix.size(), address.end(), payload.ipv4.begin());
    } else {
        payload.ipv6 = address;
    }
    Store(payload.port, self_.endpoint.port);
    self_.fingerprint.copy(payload.fingerprint, kFingerprintSize - 1);

    SecretBytes sealed;
    const std::span bytes(reinterpret_cast<const uint8_t*>(&payload),
                          IsRoutable() ? kRoutablePayload : kLocalPayload);
    if (CryptoKey_EncryptWithMAC(key_.get(), CryptoKeyedHash_HMAC_SHA_1, bytes, &sealed) !=
        CryptoError::Success) {
        return;
    }

    const bool isIPv4 = IsRoutable() && IsIPv4(key.localGID);
    const size_t ipSize = isIPv4 ? kIPv4HeaderSize : kIPv6HeaderSize;
    const size_t udpSize = kUDPHeaderSize + sealed.size();
    std::vector<uint8_t> frame(kEthHeaderSize + ipSize + udpSize);
    std::copy(key.remoteMAC.begin(), key.remoteMAC.end(), frame.begin());
    std::copy(self_.mac.begin(), self_.mac.end(), frame.begin() + kEthSourceOffset);
    Store(&frame[kEthTypeOffset], isIPv4 ? ETH_TYPE_IPV4 : ETH_TYPE_IPV6);

    uint8_t* const ip = &frame[kEthHeaderSize];
    uint8_t* const udp = ip + ipSize;
    std::span<const uint8_t> addresses;
    if (isIPv4) {
        ip[0] = 0x45;
        Store(ip + kIPv4LengthOffset, ipSize + udpSize);
        ip[8] = kHopLimit;
        ip[kIPv4ProtocolOffset] = kUDP;
        std::copy(key.localGID.end() - 4, key.localGID.end(), ip + kIPv4SourceOffset);
        std::copy(key.remoteGID.end() - 4, key.remoteGID.end(), ip + kIPv4DestinationOffset);
        Store(ip + kIPv4ChecksumOffset, Fold(Sum({ip, ipSize})));
        addresses = {ip + kIPv4SourceOffset, 8};
    } else {
        ip[0] = 0x60;
        Store(ip + kIPv6LengthOffset, udpSize);
        ip[kIPv6NextHeaderOffset] = kUDP;
        ip[7] = IsRoutable() ? kHopLimit : 1;
        std::copy(key.localGID.begin(), key.localGID.end(), ip + kIPv6SourceOffset);
        std::copy(key.remoteGID.begin(), key.remoteGID.end(), ip + kIPv6SourceOffset + 16);
        addresses = {ip + kIPv6SourceOffset, 32};
    }
    Store(udp, kPort);
    Store(udp + 2, kPort);
    Store(udp + kUDPLengthOffset, udpSize);
    std::copy(sealed.begin(), sealed.end(), udp + kUDPHeaderSize);
    Store(udp + kUDPChecksumOffset, Checksum(addresses, {udp, udpSize}, checkedBytes));
    send_(frame);
}

bool ZORUDDiscovery::Receive(std::span<const uint8_t> frame) {
    constexpr uint16_t kVLANMask = 0xFFF;
    constexpr uint8_t kSNAP[] = {0xAA, 0xAA, 0x03, 0, 0, 0};
    size_t typeOffset = kEthTypeOffset;
    uint32_t vlan = 0;
    if (frame.size() < kEthHeaderSize + kIPv6HeaderSize + kUDPHeaderSize) {
        return false;
    }
    if (Load(frame, typeOffset) == ETH_TYPE_VLAN) {
        vlan = Load(frame, typeOffset + 2) & kVLANMask;
        typeOffset += kEthVLANTagSize;
    }
    if (Load(frame, typeOffset) < ETH_TYPE_FIRST &&
        std::equal(std::begin(kSNAP), std::end(kSNAP), frame.begin() + typeOffset + 2)) {
        typeOffset += 2 + sizeof kSNAP;
    }
    const uint16_t type = Load(frame, typeOffset);
    const std::span ip = frame.subspan(typeOffset + 2);
    const size_t udpSize = kUDPHeaderSize + kRoutableSealed;
    const size_t localUDPSize = kUDPHeaderSize + kLocalSealed;
    size_t ipSize = 0;
    size_t length = 0;
    if (type == ETH_TYPE_IPV4 && ip[0] == 0x45 && ip[kIPv4ProtocolOffset] == kUDP) {
        ipSize = kIPv4HeaderSize;
        length = Load(ip, kIPv4LengthOffset) - ipSize;
    } else if (type == ETH_TYPE_IPV6 && ip[kIPv6NextHeaderOffset] == kUDP) {
        ipSize = kIPv6HeaderSize;
        length = Load(ip, kIPv6LengthOffset);
    }
    if ((length != udpSize && length != localUDPSize) || ip.size() < ipSize + length ||
        Load(ip, ipSize + 2) != kPort) {
        return false;
    }
    const std::span udp = ip.subspan(ipSize, length);
    if (Load(udp, kUDPLengthOffset) == length &&
        length == (IsRoutable() ? udpSize : localUDPSize)) {
        const std::span addresses = ipSize == kIPv4HeaderSize ? ip.subspan(kIPv4SourceOffset, 8)
                                                              : ip.subspan(kIPv6SourceOffset, 32);
        Process(addresses, udp, Eth_LoadAddress(&frame[kEthSourceOffset]), vlan);
    }
    return true;
}

void ZORUDDiscovery::Process(std::span<const uint8_t> addresses, std::span<const uint8_t> udp,
                             const MACAddress& from, uint32_t vlan) {
    const uint16_t sent = Load(udp, kUDPChecksumOffset);
    size_t checkedBytes = udp.size() - kUDPHeaderSize;
    if (!IsRoutable() && sent == Checksum(addresses, udp, kOlderChecked)) {
        checkedBytes = kOlderChecked;
    } else if (sent != Checksum(addresses, udp, checkedBytes)) {
        return;
    }
    SecretBytes opened;
    Payload payload = {};
    if (CryptoKey_DecryptWithMAC(key_.get(), CryptoKeyedHash_HMAC_SHA_1,
                                 udp.subspan(kUDPHeaderSize), &opened) != CryptoError::Success ||
        opened.size() != (IsRoutable() ? kRoutablePayload : kLocalPayload)) {
        return;
    }
    memcpy(&payload, opened.data(), opened.size());
    if ((payload.version >= kRoutableVersion) != IsRoutable() || payload.magic != kMagic ||
        payload.mode != self_.mode || payload.gidTypes != self_.gidTypes ||
        payload.destination == ZORUDGID{} ||
        std::find(self_.gids.begin(), self_.gids.end(), payload.destination) == self_.gids.end()) {
        return;
    }

    ZORUDPeer peer = {
        .key = {payload.source, payload.destination, from, self_.mac, vlan, payload.initiator},
        .endpoint = {payload.ipv6, Load(payload.port, 0)},
        .fingerprint = {payload.fingerprint, strnlen(payload.fingerprint, kFingerprintSize)}};
    if (payload.ipv4 != std::array<uint8_t, 4>{}) {
        auto& address = peer.endpoint.address;
        std::copy(payload.ipv4.begin(), payload.ipv4.end(),
                  std::copy(kMappedPrefix.begin(), kMappedPrefix.end(), address.begin()));
    }
    // Nobody listens there, or it claims to be this machine.
    if (peer.endpoint.port == 0 ||
        std::find(self_.gids.begin(), self_.gids.end(), payload.source) != self_.gids.end()) {
        return;
    }
    for (ZORUDPeer& known : peers_) {
        if (known.key.remoteGID == peer.key.remoteGID && known.key.vlan == vlan) {
            // A machine that has moved has another certificate, too. Its links are found by its
            // GID, whichever own one they were for.
            known.endpoint = peer.endpoint;
            known.fingerprint = peer.fingerprint;
        }
    }
    if (Find(peer.key, Match::Initiator) == nullptr && peers_.size() < kMaxPeers) {
        peers_.push_back(peer);
    }
    if (payload.isAnswer == 0) {
        Send(peer.key, true, checkedBytes);
    }
}

const ZORUDPeer* ZORUDDiscovery::Find(const ZORUDPeerKey& key, Match match) const {
    const auto isMatch = [&](const ZORUDPeer& peer) {
        const ZORUDPeerKey& own = peer.key;
        return own.remoteGID == key.remoteGID && own.localGID == key.localGID &&
               own.vlan == key.vlan &&
               (!IsRoutable() || match == Match::GIDs ||
                (own.remoteMAC == key.remoteMAC && own.localMAC == key.localMAC &&
                 (match == Match::Addresses || own.initiatorMAC == key.initiatorMAC)));
    };
    const auto found = std::find_if(peers_.begin(), peers_.end(), isMatch);
    return found == peers_.end() ? nullptr : &*found;
}

void ZORUDDiscovery::DropLocal(const ZORUDGID& gid) {
    std::erase_if(peers_, [&](const ZORUDPeer& peer) { return peer.key.localGID == gid; });
}

bool ZORUDDiscovery::DropRemote(const ZORUDEndpoint& endpoint, const ZORUDGID* gid) {
    return std::erase_if(peers_, [&](const ZORUDPeer& peer) {
               return peer.endpoint == endpoint && (gid == nullptr || peer.key.remoteGID == *gid);
           }) != 0;
}
