// What owners ask and set of their sockets.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "devices/vsock/vsockSocket.h"

namespace {

// Headers count towards these bounds too, since OnDatagram adds them to what it measures against
// receiveBuffer.
constexpr uint32_t kMinDatagramBuffer = 128;
constexpr uint32_t kMaxDatagramBuffer = 131'072;

// The size must match exactly, so a caller with a 4-byte value can't ask for an 8-byte option. The
// bytes are copied because the span promises no alignment.
template <typename Value>
int Give(Value number, std::span<uint8_t> value) {
    if (value.size() != sizeof number) {
        return EINVAL;
    }
    memcpy(value.data(), &number, sizeof number);
    return 0;
}

// On a size that doesn't match, `number` stays unset, so callers must look at the error before
// they use it.
template <typename Value>
int Take(std::span<const uint8_t> value, Value* number) {
    if (value.size() != sizeof *number) {
        return EINVAL;
    }
    memcpy(number, value.data(), sizeof *number);
    return 0;
}

// Those that are only kept, or null.
uint32_t* FindNumber(VSockOptions* options, VSockLevel level, uint32_t option) {
    // Of the stream options just the timeout has 32 bits. Null for the others sends the callers on
    // to FindSize.
    if (level == VSockLevel::Stream) {
        return option == VSOCK_STREAM_CONNECT_TIMEOUT ? &options->connectTimeoutMs : nullptr;
    }
    switch (option) {
        case VSOCK_SOCKET_DEBUG:
            return &options->debug;
        case VSOCK_SOCKET_SEND_BUFFER:
            return &options->sendBuffer;
        case VSOCK_SOCKET_RECEIVE_BUFFER:
            return &options->receiveBuffer;
        case VSOCK_SOCKET_RECEIVE_TIMEOUT:
            return &options->receiveTimeout;
        case VSOCK_SOCKET_SEND_TIMEOUT:
            return &options->sendTimeout;
        default:
            return nullptr;
    }
}

// These have 64 bits, so they can't share FindNumber and its pointer type.
uint64_t* FindSize(VSockSocket* socket, uint32_t option) {
    switch (option) {
        case VSOCK_STREAM_QUEUE_SIZE:
            return &socket->queueSize;
        case VSOCK_STREAM_MIN_QUEUE_SIZE:
            return &socket->options.minQueueSize;
        case VSOCK_STREAM_MAX_QUEUE_SIZE:
            return &socket->options.maxQueueSize;
        default:
            return nullptr;
    }
}

// The queues of a connection can't change any more.
int SetSize(VSockSocket* socket, uint32_t option, std::span<const uint8_t> value) {
    uint64_t size;
    if (const int error = Take(value, &size)) {
        return error;
    }
    // Once a connection is being made, its size has gone to the peer in a packet and must stay as
    // it was told.
    const bool isEarly =
        socket->state == VSockState::Unconnected || socket->state == VSockState::Listening;
    if (size == 0 || !isEarly) {
        return EINVAL;
    }
    uint64_t& least = socket->options.minQueueSize;
    uint64_t& most = socket->options.maxQueueSize;
    *FindSize(socket, option) = size;
    // The bound or size set last wins and the others give way, so that `least` never exceeds
    // `most` here, which std::clamp requires. With bounds 128 and 262144 and a size of 65536, a
    // maximum of 4096 pulls the size down to 4096; a minimum of 524288 lifts both the maximum and
    // the size to it.
    if (option == VSOCK_STREAM_MAX_QUEUE_SIZE) {
        least = std::min(least, size);
    } else if (option == VSOCK_STREAM_MIN_QUEUE_SIZE) {
        most = std::max(most, size);
    } else {
        least = std::min(least, size);
        most = std::max(most, size);
    }
    socket->queueSize = std::clamp(socket->queueSize, least, most);
    return 0;
}

// Readable means that a read, or an accept for a listener, has something to tell at once, be it
// data or the end.
bool IsReadable(VSockSocket* socket) {
    if (socket->type == VSockType::Datagram) {
        return !socket->received.empty() || (socket->shutdown & VSOCK_SHUTDOWN_RECEIVE) != 0;
    }
    if (socket->state == VSockState::Listening) {
        return !socket->accepted.empty();
    }
    // Bytes kept from a detached queue come first; after a shutdown the stream stays readable, so
    // that the owner gets to see the end.
    if (socket->restRead < socket->rest.size() ||
        (socket->peerShutdown & VSOCK_SHUTDOWN_SEND) != 0 ||
        (socket->shutdown & VSOCK_SHUTDOWN_RECEIVE) != 0) {
        return true;
    }
    if (socket->queuePair == nullptr) {
        return false;
    }
    // Reading tells of indexes that the guest has broken.
    const bool isReady = VMCIQueuePair_ConsumeBufReady(*socket->queuePair) != 0;
    // Polling is a wait as well: without this a peer of the older way would not know that it has
    // to send WROTE.
    if (!isReady) {
        VSockNotify_WaitForData(socket);
    }
    return isReady;
}

bool IsWritable(VSockSocket* socket) {
    if ((socket->shutdown & VSOCK_SHUTDOWN_SEND) != 0) {
        return false;
    }
    if (socket->type == VSockType::Datagram) {
        return socket->state != VSockState::Closed;
    }
    if (socket->queuePair == nullptr) {
        return false;
    }
    // A negative result counts as ready too: the write is tried and no wait begins.
    const bool isReady = VMCIQueuePair_ProduceFreeSpace(*socket->queuePair) != 0;
    if (!isReady) {
        VSockNotify_WaitForRoom(socket);
    }
    return isReady;
}

}  // namespace

uint32_t VSockSocket_Poll(VSockSocket* socket, uint32_t interest) {
    uint32_t ready = 0;
    if ((interest & VSOCK_READY_READ) != 0 && IsReadable(socket)) {
        ready |= VSOCK_READY_READ;
    }
    if ((interest & VSOCK_READY_WRITE) != 0 && IsWritable(socket)) {
        ready |= VSOCK_READY_WRITE;
    }
    // The error is only shown here; reading VSOCK_SOCKET_ERROR is what clears it.
    if ((interest & VSOCK_READY_ERROR) != 0 && socket->error != 0) {
        ready |= VSOCK_READY_ERROR;
    }
    return ready;
}

int VSockSocket_GetOption(VSockSocket* socket, VSockLevel level, uint32_t option,
                          std::span<uint8_t> value) {
    if (level == VSockLevel::Stream && socket->type != VSockType::Stream) {
        return ENOPROTOOPT;
    }
    // The 32-bit options are tried first, then the sizes for the stream level, and the switch
    // below answers what is computed or has a side effect.
    if (const uint32_t* const number = FindNumber(&socket->options, level, option)) {
        return Give(*number, value);
    }
    if (level == VSockLevel::Stream) {
        const uint64_t* const size = FindSize(socket, option);
        return size == nullptr ? ENOPROTOOPT : Give(*size, value);
    }
    switch (option) {
        case VSOCK_SOCKET_TYPE:
            return Give(socket->type, value);
        case VSOCK_SOCKET_ERROR: {
            const int error = Give(socket->error, value);
            // The error is cleared only when it was delivered. A value of the wrong size gets
            // EINVAL and leaves it for the next call.
            socket->error = error == 0 ? 0 : socket->error;
            return error;
        }
        case VSOCK_SOCKET_BROADCAST:
            return Give(uint32_t{0}, value);
        default:
            return ENOPROTOOPT;
    }
}

int VSockSocket_SetOption(VSockSocket* socket, VSockLevel level, uint32_t option,
                          std::span<const uint8_t> value) {
    if (level == VSockLevel::Stream && socket->type != VSockType::Stream) {
        return ENOPROTOOPT;
    }
    uint32_t number;
    // The value's size is checked and the number then dropped: this option is accepted without
    // effect.
    if (level == VSockLevel::Socket && option == VSOCK_SOCKET_REUSE_ADDRESS) {
        return Take(value, &number);
    }
    uint32_t* const kept = FindNumber(&socket->options, level, option);
    if (kept == nullptr) {
        return level == VSockLevel::Stream && FindSize(socket, option) != nullptr
                   ? SetSize(socket, option, value)
                   : ENOPROTOOPT;
    }
    if (const int error = Take(value, &number)) {
        return error;
    }
    // Only a datagram socket measures received data against this number, so only there is it
    // bounded: 1 becomes 128 and 1000000 becomes 131072, without an error. A stream keeps the
    // number as given.
    const bool isDatagramBuffer =
        kept == &socket->options.receiveBuffer && socket->type == VSockType::Datagram;
    *kept = isDatagramBuffer ? std::clamp(number, kMinDatagramBuffer, kMaxDatagramBuffer) : number;
    return 0;
}
