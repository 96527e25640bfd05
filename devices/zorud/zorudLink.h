// The connection between the processes of two machines of an RDMA group: TLS, on which messages go
// both ways. A message is 8 bytes, with its kind at 2 and the length of its body at 4 (big-endian),
// and the body.
//
// Both processes show their certificates, and each accepts only one whose fingerprint it has from
// discovery (zorudDiscovery.h): who can reach the port but isn't in the group gets nowhere.
//
// All calls and callbacks run on the poll loop's thread with the lock of the poll parameters held.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/ssl/sslVerify.h"

// What the links of a process share.
class ZORUDLinkContext {
  public:
    using IsKnownFn = std::function<bool(const std::string& fingerprint)>;

    // Takes `context`, which has the certificate of this process. `isKnown` decides about those who
    // connect to it.
    ZORUDLinkContext(SSL_CTX* context, IsKnownFn isKnown);
    ~ZORUDLinkContext();
    ZORUDLinkContext(const ZORUDLinkContext&) = delete;
    ZORUDLinkContext& operator=(const ZORUDLinkContext&) = delete;

    SSL_CTX* Get() const { return context_; }
    std::string Fingerprint() const;  // of the own certificate, for discovery
    bool IsKnown(const std::string& fingerprint) const { return isKnown_(fingerprint); }

  private:
    SSL_CTX* const context_;
    const IsKnownFn isKnown_;
};

class ZORUDLink {
  public:
    struct Callbacks {
        std::function<void()> opened;  // the handshake is over; even before Open or Accept return
        // The body is valid during the call. May destroy the link.
        std::function<void(uint16_t kind, std::span<const uint8_t> body)> received;
        std::function<void()> failed;   // once; may destroy the link
        std::function<void()> drained;  // after IsBusy was true; may be empty
    };

    // Takes a connected socket. The side that has connected names the fingerprint of the other.
    // Null when the handshake can't begin, with the socket closed.
    static std::unique_ptr<ZORUDLink> Open(AsyncSocket* asock, const ZORUDLinkContext& context,
                                           const std::string& fingerprint, Callbacks callbacks);
    static std::unique_ptr<ZORUDLink> Accept(AsyncSocket* asock, const ZORUDLinkContext& context,
                                             Callbacks callbacks);
    ~ZORUDLink();  // what was sent may be lost
    ZORUDLink(const ZORUDLink&) = delete;
    ZORUDLink& operator=(const ZORUDLink&) = delete;

    // Once the link is open. False for a body above 65,535 bytes, when the link has failed, and
    // when far more waits to be sent than makes it busy.
    [[nodiscard]] bool Send(uint16_t kind, std::span<const uint8_t> body);
    bool IsOpen() const { return isOpen_; }
    // Whether so much waits to be sent that more should wait elsewhere.
    bool IsBusy() const { return isBusy_; }
    void Flush(int timeoutMs);  // waits until all is sent
    // Waits for data; false when none has come. Calls back, and so may destroy the link.
    bool HandleOne(int timeoutMs);

  private:
    static constexpr int kHeaderSize = 8;
    struct Message {
        ZORUDLink* link;
        std::vector<uint8_t> bytes;
    };

    ZORUDLink(AsyncSocket* asock, Callbacks callbacks);
    void Fail();
    static void MessageSent(const void* buffer, int length, AsyncSocket* asock, void* message);
    static void HandshakeDone(bool ok, AsyncSocket* asock, void* link);
    static void HeaderReceived(void* buffer, int length, AsyncSocket* asock, void* link);
    static void BodyReceived(void* buffer, int length, AsyncSocket* asock, void* link);

    AsyncSocket* const asock_;
    const Callbacks callbacks_;
    SSLVerifyParam verify_;
    bool isOpen_ = false;
    bool hasFailed_ = false;
    bool isBusy_ = false;
    size_t queuedBytes_ = 0;
    uint8_t header_[kHeaderSize];
    std::vector<uint8_t> body_;
};
