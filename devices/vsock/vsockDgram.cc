// Datagram sockets. The guest sends straight to the socket's resource of the device, without
// control packets; nothing says whether a datagram has arrived.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "devices/vsock/vsockSocket.h"

namespace {

// The one resource that no service of the process has. Others may be free until their service
// starts: they are only given to who asks for them.
constexpr uint32_t kFreeResource = 12;

// The references here keep bound sockets alive, since the device holds just the raw pointer that
// VSockBindDatagrams gives it for OnDatagram.
std::list<VSockRef> bound;

// Results of zero and above all become 0, so a call that answers with a count also ends as
// success. Negative codes without a case of their own become EINVAL.
int ErrorOf(int32_t result) {
    switch (result) {
        case VMCI_ERROR_INVALID_RESOURCE:
            return EHOSTUNREACH;
        case VMCI_ERROR_NO_MEM:
            return ENOMEM;
        case VMCI_ERROR_NO_ACCESS:
            return EPERM;
        case VMCI_ERROR_INVALID_HANDLE:
        case VMCI_ERROR_NO_DEVICE:
            return ENETUNREACH;
        case VMCI_ERROR_NO_RESOURCES:
            return ENOBUFS;
        default:
            return result < 0 ? EINVAL : 0;
    }
}

// Headers count, so that empty datagrams don't add up without end.
size_t SizeOf(std::span<const uint8_t> payload) { return kVMCIDatagramHeader + payload.size(); }

// The device calls this with the raw socket pointer from VSockBindDatagrams; a refusal is the
// returned VMCI code and leaves the socket as it was.
int32_t OnDatagram(void* data, const VMCIMessage& message) {
    auto* const socket = static_cast<VSockSocket*>(data);
    if ((socket->shutdown & VSOCK_SHUTDOWN_RECEIVE) != 0) {
        return VMCI_ERROR_DST_UNREACHABLE;
    }
    // A datagram that would take the total past receiveBuffer is refused whole; one that just
    // reaches it is taken.
    if (socket->receivedBytes + SizeOf(message.payload) > socket->options.receiveBuffer) {
        return VMCI_ERROR_NO_RESOURCES;
    }
    socket->received.push_back({{message.source.context, message.source.resource},
                                {message.payload.begin(), message.payload.end()}});
    socket->receivedBytes += SizeOf(message.payload);
    if (socket->onEvent != nullptr) {
        socket->onEvent(socket->data, VSOCK_EVENT_READABLE);
    }
    return VMCI_SUCCESS;
}

}  // namespace

int VSockBindDatagrams(const VSockRef& socket, uint32_t port) {
    VMCIHandle handle;
    const int32_t result = VMCIDevice_CreateDatagramHandle(port == kVMCINoId ? kFreeResource : port,
                                                           OnDatagram, socket.get(), &handle);
    if (result == VMCI_ERROR_INVALID_ARGS) {
        return EADDRNOTAVAIL;
    }
    // A caller that left the port open named no address that could be in use, so it hears that
    // none is available.
    if (result == VMCI_ERROR_ALREADY_EXISTS) {
        return port == kVMCINoId ? EADDRNOTAVAIL : EADDRINUSE;
    }
    if (result == VMCI_SUCCESS) {
        socket->local = {handle.context, handle.resource};
        bound.push_back(socket);
    }
    return ErrorOf(result);
}

void VSockReleaseDatagrams(const VSockRef& socket) {
    // The number erased tells whether the socket had a handle, so a second release, or one of a
    // socket that was never bound, destroys nothing.
    if (std::erase(bound, socket) != 0) {
        VMCIDevice_DestroyDatagramHandle({socket->local.context, socket->local.port});
    }
    socket->state = VSockState::Closed;
    socket->received.clear();
    socket->receivedBytes = 0;
}

void VSockReleaseAllDatagrams() {
    // The loop runs over a copy, because each release erases from `bound`.
    for (const VSockRef& socket : std::list(bound)) {
        VSockReleaseDatagrams(socket);
    }
}

int VSockSocket_SendTo(const VSockRef& socket, uint32_t port, std::span<const uint8_t> payload) {
    if (socket->type != VSockType::Datagram) {
        return EOPNOTSUPP;
    }
    // kVMCINoId as port means the peer that VSockSocket_Connect stored.
    const uint32_t to = port == kVMCINoId ? socket->remote.port : port;
    if (to == kVMCINoId) {
        return ENOTCONN;
    }
    if (payload.size() > kVSockMaxDatagram) {
        return EMSGSIZE;
    }
    if (socket->state == VSockState::Closed || (socket->shutdown & VSOCK_SHUTDOWN_SEND) != 0) {
        return EPIPE;
    }
    // The datagram carries a source port, so an unbound socket gets a free one with its first send
    // and keeps it.
    if (socket->local.port == kVMCINoId) {
        if (const int error = VSockSocket_Bind(socket, kVMCINoId)) {
            return error;
        }
    }
    return ErrorOf(VMCIDevice_SendDatagram(
        {{VMCIDevice_GetContextId(), to}, {socket->local.context, socket->local.port}, payload}));
}

int64_t VSockSocket_RecvFrom(VSockSocket* socket, std::span<uint8_t> buffer, VSockTake take,
                             VSockAddress* source) {
    if (socket->type != VSockType::Datagram || socket->local.port == kVMCINoId) {
        return -EINVAL;
    }
    // What is already queued is still handed out after a shutdown of receiving; the end shows once
    // the queue is empty.
    if (socket->received.empty()) {
        const bool hasEnded =
            socket->state == VSockState::Closed || (socket->shutdown & VSOCK_SHUTDOWN_RECEIVE) != 0;
        return hasEnded ? -EPIPE : -EAGAIN;
    }
    const VSockDatagram& first = socket->received.front();
    const size_t length = first.payload.size();
    *source = first.source;
    std::copy_n(first.payload.begin(), std::min(length, buffer.size()), buffer.begin());
    if (take == VSockTake::Remove) {
        // `first` refers into the queue, so its size must be subtracted before pop_front destroys
        // it.
        socket->receivedBytes -= SizeOf(first.payload);
        socket->received.pop_front();
    }
    // With a 100-byte datagram and a 60-byte buffer, 60 bytes are copied and -EMSGSIZE returned;
    // with VSockTake::Remove the other 40 are gone.
    return length > buffer.size() ? -EMSGSIZE : static_cast<int64_t>(length);
}
