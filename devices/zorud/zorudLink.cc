/*
 * Carries length-prefixed messages over a TLS socket by chaining asynchronous receives. The
 * handshake's end requests the first header, a header with a length requests its body, and a body
 * requests the next header before its message is delivered. Sending runs beside this: each message
 * is a heap object that the socket's completion callback frees, while a count of queued bytes sets
 * and clears the busy state. Errors from the socket and from the receive chain meet in Fail, which
 * reports once. Callbacks may destroy the link, so handlers touch no member after them.
 */
#include "devices/zorud/zorudLink.h"

#include <algorithm>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"

namespace {

constexpr int kContextData = 0;  // the index that the library leaves to applications
constexpr size_t kKindOffset = 2;
constexpr size_t kLengthOffset = 4;

// Judges the certificate of who connects. Its fingerprint alone counts, not who has signed it.
int VerifyClient(int, X509_STORE_CTX* store) {
    // Depth 0 is the certificate of the peer itself. Those above it pass unjudged, and the result
    // at depth 0 replaces the library's own verdict, so a self-signed certificate is accepted if
    // its fingerprint is known.
    if (X509_STORE_CTX_get_error_depthFn(store) != 0) {
        return 1;
    }
    const auto* const session = static_cast<const SSL*>(
        X509_STORE_CTX_get_ex_dataFn(store, SSL_get_ex_data_X509_STORE_CTX_idxFn()));
    const auto* const context = static_cast<const ZORUDLinkContext*>(
        SSL_CTX_get_ex_dataFn(SSL_get_SSL_CTXFn(session), kContextData));
    const auto fingerprint = SSL_GetCertThumbprint(X509_STORE_CTX_get_current_certFn(store));
    return fingerprint && context->IsKnown(*fingerprint);
}

// The gap between the two marks keeps the link from flipping between busy and drained: it becomes
// busy at 1 MiB and stays so until 256 KiB or less is left.
constexpr size_t kBusyBytes = 1 << 20, kDrainedBytes = kBusyBytes / 4;
// Only answers to control messages get here: from a peer that sends them, but doesn't receive.
constexpr size_t kMostBytes = 4 * kBusyBytes;

}  // namespace

ZORUDLinkContext::ZORUDLinkContext(SSL_CTX* context, IsKnownFn isKnown)
    : context_(context), isKnown_(std::move(isKnown)) {
    // VerifyClient finds this object through the stored pointer, so it must stay at its address
    // and outlive the handshakes that use the context.
    SSL_CTX_set_ex_dataFn(context, kContextData, this);
    // Without the second flag a client that shows no certificate would complete the handshake, and
    // VerifyClient would never run.
    SSL_CTX_set_verifyFn(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, VerifyClient);
}

ZORUDLinkContext::~ZORUDLinkContext() { SSL_FreeContext(context_); }

std::string ZORUDLinkContext::Fingerprint() const {
    return SSL_GetContextCertThumbprint(context_, SSLThumbprintType::SHA1).value_or("");
}

ZORUDLink::ZORUDLink(AsyncSocket* asock, Callbacks callbacks)
    : asock_(asock), callbacks_(std::move(callbacks)) {
    AsyncSocket_SetErrorFn(
        asock,
        [](AsyncSocketError, AsyncSocket*, void* link) { static_cast<ZORUDLink*>(link)->Fail(); },
        this);
    AsyncSocket_UseNodelay(asock, true);
}

ZORUDLink::~ZORUDLink() {
    // A MessageSent that runs during the close then only frees its message, and doesn't call
    // drained on a link that is being destroyed.
    isBusy_ = false;
    AsyncSocket_Close(asock_);
}

std::unique_ptr<ZORUDLink> ZORUDLink::Open(AsyncSocket* asock, const ZORUDLinkContext& context,
                                           const std::string& fingerprint, Callbacks callbacks) {
    std::unique_ptr<ZORUDLink> link(new ZORUDLink(asock, std::move(callbacks)));
    link->verify_.thumbprint = fingerprint;
    link->verify_.verifyMode = SSLVerifyMode::ThumbprintOnly;
    // An empty fingerprint names no peer, so it is refused before the handshake. Returning null
    // destroys the link, which closes the socket.
    if (fingerprint.empty() ||
        AsyncSocket_StartSslConnect(asock, &link->verify_, context.Get(), HandshakeDone,
                                    link.get()) != ASOCKERR_SUCCESS) {
        return nullptr;
    }
    return link->hasFailed_ ? nullptr : std::move(link);  // it may be over already
}

std::unique_ptr<ZORUDLink> ZORUDLink::Accept(AsyncSocket* asock, const ZORUDLinkContext& context,
                                             Callbacks callbacks) {
    std::unique_ptr<ZORUDLink> link(new ZORUDLink(asock, std::move(callbacks)));
    if (AsyncSocket_StartSslAccept(asock, context.Get(), HandshakeDone, link.get()) !=
        ASOCKERR_SUCCESS) {
        return nullptr;
    }
    return link->hasFailed_ ? nullptr : std::move(link);  // it may be over already
}

void ZORUDLink::Fail() {
    isOpen_ = false;
    // The flag is set before the call, so a second error, even one raised inside the callback,
    // isn't reported again.
    if (!std::exchange(hasFailed_, true)) {
        callbacks_.failed();
    }
}

void ZORUDLink::HandshakeDone(bool ok, AsyncSocket* asock, void* link) {
    auto* const self = static_cast<ZORUDLink*>(link);
    if (!ok || AsyncSocket_Recv(asock, self->header_, kHeaderSize, HeaderReceived, self) !=
                   ASOCKERR_SUCCESS) {
        self->Fail();
        return;
    }
    // Set before the callback, so that opened can already send.
    self->isOpen_ = true;
    self->callbacks_.opened();
}

void ZORUDLink::HeaderReceived(void*, int, AsyncSocket* asock, void* link) {
    auto* const self = static_cast<ZORUDLink*>(link);
    const auto length = LoadBigEndian<uint16_t>(self->header_ + kLengthOffset);
    if (length == 0) {
        // The socket goes on with the next header by itself.
        self->callbacks_.received(LoadBigEndian<uint16_t>(self->header_ + kKindOffset), {});
        return;
    }
    self->body_.resize(length);
    if (AsyncSocket_Recv(asock, self->body_.data(), length, BodyReceived, self) !=
        ASOCKERR_SUCCESS) {
        self->Fail();
    }
}

void ZORUDLink::BodyReceived(void*, int, AsyncSocket* asock, void* link) {
    auto* const self = static_cast<ZORUDLink*>(link);
    // Read before header_ is handed to the socket again for the next message.
    const auto kind = LoadBigEndian<uint16_t>(self->header_ + kKindOffset);
    if (AsyncSocket_Recv(asock, self->header_, kHeaderSize, HeaderReceived, self) !=
        ASOCKERR_SUCCESS) {
        self->Fail();
        return;
    }
    self->callbacks_.received(kind, self->body_);  // last, as the link may be gone afterwards
}

bool ZORUDLink::Send(uint16_t kind, std::span<const uint8_t> body) {
    // The limit is checked before this message is added, so the queue can pass it by one message:
    // at exactly 4,194,304 bytes, one of up to 65,543 is still taken.
    if (!isOpen_ || body.size() > UINT16_MAX || queuedBytes_ > kMostBytes) {
        return false;
    }
    // The vector starts zeroed, so header bytes not set below go out as 0. Kind 5 with a body of 3
    // bytes gives 11 bytes, beginning 0 0 0 5 0 3 0 0.
    auto message = std::make_unique<Message>(this, std::vector<uint8_t>(kHeaderSize + body.size()));
    std::vector<uint8_t>& bytes = message->bytes;
    StoreBigEndian(&bytes[kKindOffset], kind);
    StoreBigEndian(&bytes[kLengthOffset], static_cast<uint16_t>(body.size()));
    std::copy(body.begin(), body.end(), bytes.begin() + kHeaderSize);
    // Counted before the send, since MessageSent subtracts the same size and would wrap the
    // unsigned count if it ran first.
    queuedBytes_ += bytes.size();
    isBusy_ = isBusy_ || queuedBytes_ >= kBusyBytes;
    if (AsyncSocket_Send(asock_, bytes.data(), static_cast<int>(bytes.size()), MessageSent,
                         message.get()) != ASOCKERR_SUCCESS) {
        queuedBytes_ -= bytes.size();
        return false;
    }
    message.release();  // MessageSent has it
    return true;
}

void ZORUDLink::MessageSent(const void*, int, AsyncSocket*, void* data) {
    const std::unique_ptr<Message> message(static_cast<Message*>(data));
    ZORUDLink* const link = message->link;
    link->queuedBytes_ -= message->bytes.size();
    if (link->isBusy_ && link->queuedBytes_ <= kDrainedBytes) {
        // Cleared before the callback, so that drained can send and make the link busy again.
        link->isBusy_ = false;
        if (link->callbacks_.drained) {
            link->callbacks_.drained();
        }
    }
}

void ZORUDLink::Flush(int timeoutMs) {
    if (isOpen_) {
        // What couldn't be sent is lost with the link.
        std::ignore = AsyncSocket_Flush(asock_, timeoutMs);
    }
}

bool ZORUDLink::HandleOne(int timeoutMs) {
    const AsyncSocketError error = AsyncSocket_DoOneMsg(asock_, AsyncSocketSide::Read, timeoutMs);
    // A callback that has destroyed the link has closed the socket.
    if (error != ASOCKERR_SUCCESS && error != ASOCKERR_TIMEOUT && error != ASOCKERR_CLOSED) {
        Fail();
    }
    // Uses only the local result, as the link may no longer exist.
    return error == ASOCKERR_SUCCESS;
}
