// Connected WebSockets: frames out and in, pings, and the close frames of both sides.
//
// A frame (RFC 6455, section 5.2), numbers big-endian:
//
//     offset  size     meaning
//          0     1     0x80 last of its message, 0x70 reserved, 0x0F opcode
//          1     1     0x80 masked, 0x7F payload length; 126 and 127: the length follows
//          2  0/2/8    payload length
//             0/4      masking key: byte i of the payload is XORed with byte i mod 4 of the key
//                      payload
#include "lib/asyncsocket/asyncWebSocket.h"

#include <string.h>

#include <algorithm>
#include <climits>
#include <memory>
#include <utility>

#include "lib/asyncsocket/asyncWebSocketInt.h"
#include "lib/log/log.h"
#include "lib/misc/random.h"

namespace {

// Text frames (opcode 1) have no name here, and TakeHeader refuses them along with the other
// opcodes not listed. Values from 8 up are control frames, which IsControl tells by bit 0x8.
enum Opcode : uint8_t { Continuation = 0, Binary = 2, CloseFrame = 8, Ping = 9, Pong = 10 };

constexpr uint8_t kFinal = 0x80;
constexpr uint8_t kReserved = 0x70;
constexpr uint8_t kMasked = 0x80;
constexpr size_t kMaxHeader = 14;
constexpr size_t kMaxControl = 125;  // bytes of payload that a ping, pong or close may have

enum CloseStatus : uint16_t {
    CloseNormal = 1000,
    CloseProtocolError = 1002,
    CloseNoStatus = 1005,  // these three are never sent
    CloseAbnormal = 1006,
    CloseTLS = 1015,
};

bool IsControl(uint8_t opcode) { return (opcode & 0x8) != 0; }

// Copies payload from or to its form on the wire. The first byte has the place `pos` in the key.
void ApplyMask(uint8_t* to, const uint8_t* from, size_t length, const std::array<uint8_t, 4>& key,
               unsigned pos) {
    // The key repeats every 4 bytes, so 8 of them, turned to start at `pos`, serve as a mask for
    // whole words. With `pos` 3 they are k3 k0 k1 k2 k3 k0 k1 k2. Payload and mask are loaded into
    // words the same way, so the machine's byte order doesn't matter.
    uint8_t rotated[8];
    for (unsigned i = 0; i < sizeof rotated; i++) {
        rotated[i] = key[(pos + i) % 4];
    }
    uint64_t mask, word;
    memcpy(&mask, rotated, sizeof mask);
    size_t i = 0;
    for (; i + sizeof word <= length; i += sizeof word) {
        memcpy(&word, from + i, sizeof word);
        word ^= mask;
        memcpy(to + i, &word, sizeof word);
    }
    for (; i < length; i++) {
        to[i] = from[i] ^ rotated[i % 8];
    }
}

void PutBigEndian(uint8_t* to, uint64_t value, int bytes) {
    for (int i = 0; i < bytes; i++) {
        to[i] = static_cast<uint8_t>(value >> 8 * (bytes - 1 - i));
    }
}

uint64_t GetBigEndian(const uint8_t* from, int bytes) {
    uint64_t value = 0;
    for (int i = 0; i < bytes; i++) {
        value = value << 8 | from[i];
    }
    return value;
}

// ---- Sending ---------------------------------------------------------------------------------

// A frame on its way, and whom to tell.
struct Frame {
    AsyncWebSocket* ws;
    AsyncSocketSendFn sendFn;
    void* clientData;
    const void* buffer;
    int length;
    int headerLength;
    std::unique_ptr<uint8_t[]> bytes;
};

// Runs when the inner socket is done with a frame, and frees it by way of the unique_ptr. `sent`
// counts the header too, but the owner is told of payload: 11 bytes of a masked 5-byte payload
// give 11 - 6 = 5. A send that stopped within the header gives 0.
void FrameSent(const void*, int sent, AsyncSocket*, void* clientData) {
    const std::unique_ptr<Frame> frame(static_cast<Frame*>(clientData));
    if (frame->sendFn != nullptr) {
        frame->sendFn(frame->buffer, std::max(sent - frame->headerLength, 0), frame->ws,
                      frame->clientData);
    }
}

// Takes a new 4-byte key out of a pool of random bytes, which is refilled when it is used up. The
// position moves in steps of 4 and is compared with ==, so the pool's size has to be a multiple of
// 4. After a failed refill the next frame tries again.
bool DrawMask(AsyncWebSocket* ws, std::array<uint8_t, 4>* key) {
    if (ws->maskPoolPos == ws->maskPool.size()) {
        if (!Random_Crypto(ws->maskPool.size(), ws->maskPool.data())) {
            return false;
        }
        ws->maskPoolPos = 0;
    }
    memcpy(key->data(), &ws->maskPool[ws->maskPoolPos], key->size());
    ws->maskPoolPos += key->size();
    return true;
}

// Builds header and payload in one block, masked if this side is the client, and gives it to the
// inner socket. The payload is copied before this returns, so a caller may pass a buffer on its
// stack; `buffer` is kept just to be handed back to `sendFn`.
AsyncSocketError SendFrame(AsyncWebSocket* ws, uint8_t opcode, const void* buffer, int length,
                           AsyncSocketSendFn sendFn, void* clientData) {
    const auto size = static_cast<size_t>(length);
    auto frame = std::make_unique<Frame>(Frame{ws, sendFn, clientData, buffer, length, 0, {}});
    frame->bytes = std::make_unique_for_overwrite<uint8_t[]>(kMaxHeader + size);
    uint8_t* const bytes = frame->bytes.get();
    // Up to 125 bytes the length is in the second byte, up to 65,535 in 2 more bytes, above that
    // in 8. For 300 bytes the second byte is 126, and 0x01 0x2C follow.
    const int lengthBytes = size <= 125 ? 0 : size < 65536 ? 2 : 8;
    bytes[0] = kFinal | opcode;
    bytes[1] = static_cast<uint8_t>(lengthBytes == 0 ? size : lengthBytes == 2 ? 126 : 127);
    PutBigEndian(bytes + 2, size, lengthBytes);
    uint8_t* payload = bytes + 2 + lengthBytes;
    if (ws->isClient) {
        std::array<uint8_t, 4> key;
        if (!DrawMask(ws, &key)) {
            return ASOCKERR_GENERIC;
        }
        bytes[1] |= kMasked;
        memcpy(payload, key.data(), key.size());
        payload += key.size();
        ApplyMask(payload, static_cast<const uint8_t*>(buffer), size, key, 0);
    } else if (size > 0) {
        memcpy(payload, buffer, size);
    }
    frame->headerLength = static_cast<int>(payload - bytes);
    const AsyncSocketError result =
        AsyncSocket_Send(ws->inner, bytes, frame->headerLength + length, FrameSent, frame.get());
    // Once the send is accepted the frame may be freed already, so nothing here may look into it.
    // After a failure it is still owned here and goes with the unique_ptr.
    if (result == ASOCKERR_SUCCESS) {
        (void)frame.release();  // FrameSent's, which may have run already
    }
    return result;
}

AsyncSocketError Send(AsyncSocket* asock, const void* buffer, int length, AsyncSocketSendFn sendFn,
                      void* clientData) {
    if (asock->state != AsyncSocketConnected) {
        return ASOCKERR_CLOSED;
    }
    // The limit leaves room for the longest header, so that header plus payload in SendFrame still
    // fit an int.
    if (buffer == nullptr || length <= 0 || length > INT_MAX - static_cast<int>(kMaxHeader)) {
        return ASOCKERR_INVALID;
    }
    return SendFrame(WS(asock), Binary, buffer, length, sendFn, clientData);
}

// Sends this side's close frame, at most once: `closeSent` is set before the attempt, so a failing
// one isn't repeated, and a second call counts as success. From then on SendPong stays silent.
AsyncSocketError SendCloseFrame(AsyncWebSocket* ws, uint16_t status) {
    if (ws->state != AsyncSocketConnected) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO, "Websocket not connected, ignoring close-frame\n");
        return ASOCKERR_NOTCONNECTED;
    }
    if (ws->closeSent) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO,
                       "Websocket close frame was sent earlier, ignoring resend\n");
        return ASOCKERR_SUCCESS;
    }
    AsyncSocketLog(ws, LOG_LEVEL_INFO, "Sending websocket close frame, status code = %hd\n",
                   static_cast<short>(status));
    ws->closeSent = true;
    uint8_t payload[2];
    PutBigEndian(payload, status, sizeof payload);
    return SendFrame(ws, CloseFrame, payload, sizeof payload, nullptr, nullptr);
}

// ---- Receiving -------------------------------------------------------------------------------

// What came and isn't used yet: where, and how much.
uint8_t* Unused(AsyncWebSocket* ws) { return ws->encodedBuf.data() + ws->encodedPos; }
size_t Held(const AsyncWebSocket* ws) { return ws->encodedLen - ws->encodedPos; }

// Reports an error after which the stream of frames makes no sense.
void FailReceive(AsyncWebSocket* ws, AsyncSocketError error) {
    // Set before the owner is told: its handler may call back in, and Recv then answers with this
    // error, while WebSocketDecode and ReceiveMore stop.
    ws->recvError = error;
    WebSocketReportError(ws, error);
}

// Takes the header of the next frame. False when it hasn't come whole, or is refused.
bool TakeHeader(AsyncWebSocket* ws) {
    // Nothing is consumed until the whole header is there, so after a return for lack of bytes the
    // next call reads the same ones again. Bad frames are refused from the first two bytes,
    // without waiting for the rest.
    const uint8_t* const header = Unused(ws);
    if (Held(ws) < 2) {
        return false;
    }
    const uint8_t opcode = header[0] & 0x0F;
    const bool masked = (header[1] & kMasked) != 0;
    const uint8_t shortLength = header[1] & 0x7F;
    const int lengthBytes = shortLength < 126 ? 0 : shortLength == 126 ? 2 : 8;
    const size_t size = 2 + static_cast<size_t>(lengthBytes) + (masked ? 4 : 0);
    const bool known = opcode == Continuation || opcode == Binary || opcode == CloseFrame ||
                       opcode == Ping || opcode == Pong;
    if (!known || (header[0] & kReserved) != 0) {
        AsyncSocketLog(ws, LOG_LEVEL_WARNING, "Received non-binary frame, opcode 0x%x\n", opcode);
        FailReceive(ws, ASOCKERR_INVALID);
        return false;
    }
    // A server refuses plain frames, except a close frame with no more than a status code; a
    // client takes both kinds. For control frames a length of 126 or 127 is over the limit, which
    // also keeps them within the `payload` of TakeControlFrame.
    const bool mayBePlain = ws->isClient || (opcode == CloseFrame && shortLength <= 2);
    if ((!masked && !mayBePlain) || (IsControl(opcode) && shortLength > kMaxControl)) {
        FailReceive(ws, ASOCKERR_INVALID);
        return false;
    }
    if (Held(ws) < size) {
        return false;
    }
    // From here on WebSocketDecode goes to the payload, and `frameRemaining` counts down what is
    // still to come of it.
    ws->inFrame = true;
    ws->opcode = opcode;
    ws->frameRemaining = lengthBytes == 0 ? shortLength : GetBigEndian(header + 2, lengthBytes);
    ws->maskKey = {};
    ws->maskPos = 0;
    if (masked) {
        memcpy(ws->maskKey.data(), header + 2 + lengthBytes, ws->maskKey.size());
    }
    ws->encodedPos += size;
    return true;
}

// Unmasks `length` bytes and uses them up. The caller keeps `length` within what is held and what
// remains of the frame, else the counters wrap. A payload may be taken in pieces, so `maskPos`
// remembers the place in the key: after a first piece of 10 bytes the next starts at key byte 2.
void TakePayload(AsyncWebSocket* ws, void* to, size_t length) {
    ApplyMask(static_cast<uint8_t*>(to), Unused(ws), length, ws->maskKey, ws->maskPos);
    ws->encodedPos += length;
    ws->frameRemaining -= length;
    ws->maskPos = (ws->maskPos + length) % 4;
}

// Answers the latest ping. One answer is on its way at a time, so that a peer that only asks can't
// fill the memory.
void SendPong(AsyncWebSocket* ws) {
    // A ping that comes while an answer is on its way replaces `pong` and sets `pongDue`; `sent`
    // then calls this again, which answers the latest and skips those between.
    if (!ws->pongDue || ws->pongSending || ws->closeSent || ws->state != AsyncSocketConnected) {
        return;
    }
    const auto sent = [](const void*, int, AsyncSocket* asock, void*) {
        WS(asock)->pongSending = false;
        SendPong(WS(asock));
    };
    ws->pongDue = false;
    // Set after the send, the flag could undo what `sent` did, and no later ping would be
    // answered.
    ws->pongSending = true;  // `sent` may run at once
    if (SendFrame(ws, Pong, ws->pong.data(), static_cast<int>(ws->pong.size()), sent, nullptr) !=
        ASOCKERR_SUCCESS) {
        ws->pongSending = false;
    }
}

// Keeps the peer's status for the owner, answers unless this side has sent a close frame, and ends
// receiving. The status is in the first two bytes, 0x03 0xE8 for 1000; text behind it is ignored.
// The reply repeats it, but 1006 and 1015 are answered with 1002, and 1005 or an absent status
// with 1000.
void ReceiveClose(AsyncWebSocket* ws, const uint8_t* payload, size_t length) {
    uint16_t reply = CloseNormal;
    if (length < 2) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO,
                       "Received websocket close frame with empty status code\n");
        ws->closeStatus = CloseNoStatus;
    } else {
        ws->closeStatus = static_cast<uint16_t>(GetBigEndian(payload, 2));
        AsyncSocketLog(ws, LOG_LEVEL_INFO, "Received websocket close frame, status code = %hd\n",
                       static_cast<short>(ws->closeStatus));
        if (ws->closeStatus == CloseAbnormal || ws->closeStatus == CloseTLS) {
            reply = CloseProtocolError;
        } else if (ws->closeStatus != CloseNoStatus) {
            reply = ws->closeStatus;
        }
    }
    ws->recvError = ASOCKERR_REMOTE_DISCONNECT;  // so that a failing reply isn't reported as well
    const AsyncSocketError result = SendCloseFrame(ws, reply);
    if (result != ASOCKERR_SUCCESS) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO, "Could not send websocket close frame reply: %s\n",
                       AsyncSocket_Err2String(result));
    }
    FailReceive(ws, ASOCKERR_REMOTE_DISCONNECT);
}

// A frame that isn't data, once it is there whole. False when it isn't.
bool TakeControlFrame(AsyncWebSocket* ws) {
    const auto length = static_cast<size_t>(ws->frameRemaining);
    if (Held(ws) < length) {
        return false;
    }
    uint8_t payload[kMaxControl];
    TakePayload(ws, payload, length);
    // The frame is finished before it is acted on, as the owner's handlers may run from here. A
    // pong needs no action.
    ws->inFrame = false;
    if (ws->opcode == CloseFrame) {
        ReceiveClose(ws, payload, length);
    } else if (ws->opcode == Ping) {
        ws->pong.assign(payload, payload + length);
        ws->pongDue = true;
        SendPong(ws);
    }
    return true;
}

// Hands data to the posted receive. False when there is none of either.
bool DeliverData(AsyncWebSocket* ws) {
    if (ws->frameRemaining == 0) {
        ws->inFrame = false;
        return true;
    }
    if (ws->recvBuf == nullptr || Held(ws) == 0) {
        return false;
    }
    const uint64_t wanted = static_cast<uint64_t>(ws->recvLen - ws->recvPos);
    // The smallest of the room in the owner's buffer, the rest of the frame and the bytes held.
    // With room for 60, 1,000 to come and 50 held it is 50.
    const auto length = static_cast<size_t>(
        std::min({wanted, ws->frameRemaining, static_cast<uint64_t>(Held(ws))}));
    TakePayload(ws, static_cast<uint8_t*>(ws->recvBuf) + ws->recvPos, length);
    ws->recvPos += static_cast<int>(length);
    AsyncSocketError ignored;  // the state tells
    (void)AsyncSocketDispatchRecv(ws, &ignored);
    return true;
}

void InnerReceived(void*, int length, AsyncSocket*, void* webSocket) {
    auto ws = static_cast<AsyncWebSocket*>(webSocket);
    ws->encodedLen += static_cast<size_t>(length);
    WebSocketDecode(ws);
}

// Has the inner socket fill the buffer, unless data in it still waits for the owner: the end of the
// stream, and errors, must not overtake that.
void ReceiveMore(AsyncWebSocket* ws) {
    const bool dataWaits = ws->inFrame && !IsControl(ws->opcode) && Held(ws) > 0;
    if (dataWaits || ws->recvStopped || ws->recvError != ASOCKERR_SUCCESS) {
        AsyncSocket_CancelRecvEx(ws->inner, nullptr, nullptr, nullptr, true);
        return;
    }
    // What is left is part of a header or of a control frame's payload, under 125 bytes, since
    // waiting data has returned above. Moved to the front, it leaves the rest of the buffer for
    // the inner socket.
    memmove(ws->encodedBuf.data(), Unused(ws), Held(ws));
    ws->encodedLen = Held(ws);
    ws->encodedPos = 0;
    const AsyncSocketError result = AsyncSocket_RecvPartial(
        ws->inner, &ws->encodedBuf[ws->encodedLen],
        static_cast<int>(ws->encodedBuf.size() - ws->encodedLen), InnerReceived, ws);
    if (result != ASOCKERR_SUCCESS) {
        FailReceive(ws, result);
    }
}

// Posts the owner's buffer, then decodes at once, as bytes held from before may fill it. Called
// from within a receive callback, WebSocketDecode returns immediately, and the loop already
// running takes up the new buffer.
AsyncSocketError Recv(AsyncSocket* asock, void* buffer, int length, bool fireOnPartial,
                      AsyncSocketRecvFn recvFn, void* clientData) {
    AsyncWebSocket* ws = WS(asock);
    if (ws->state != AsyncSocketConnected) {
        return ASOCKERR_CLOSED;
    }
    if (ws->recvError != ASOCKERR_SUCCESS) {
        return ws->recvError;
    }
    const AsyncSocketError result =
        AsyncSocketSetRecvBuf(ws, buffer, length, fireOnPartial, recvFn, clientData);
    if (result == ASOCKERR_SUCCESS) {
        ws->recvStopped = false;
        WebSocketDecode(ws);
    }
    return result;
}

// Takes the owner's buffer back and stops the inner receive too. Until the next Recv clears
// `recvStopped` no more is read, so pings and a close frame of the peer wait as well.
AsyncSocketError CancelRecv(AsyncSocket* asock, int* received, void** buffer,
                            AsyncSocketRecvFn* recvFn, bool) {
    AsyncWebSocket* ws = WS(asock);
    AsyncSocketCancelRecvState(ws, received, buffer, recvFn);
    ws->recvStopped = true;
    AsyncSocket_CancelRecvEx(ws->inner, nullptr, nullptr, nullptr, true);
    return ASOCKERR_SUCCESS;
}

// ---- Closing ---------------------------------------------------------------------------------

AsyncSocketError Close(AsyncSocket* asock) {
    AsyncWebSocket* ws = WS(asock);
    if (ws->state == AsyncSocketClosed) {
        return ASOCKERR_CLOSED;
    }
    // The owner hears of no failure any more.
    AsyncSocket_SetErrorFn(
        ws->inner, [](AsyncSocketError, AsyncSocket*, void*) {}, nullptr);
    // A status of 0 stands for no close frame from the peer. If one came, ReceiveClose has
    // answered it already.
    if (ws->closeStatus == 0 && ws->state == AsyncSocketConnected) {
        const AsyncSocketError result = SendCloseFrame(ws, CloseNormal);
        if (result != ASOCKERR_SUCCESS) {
            AsyncSocketLog(ws, LOG_LEVEL_WARNING, "%s: failed to send close frame (%d)\n",
                           "WebSocketClose", result);
        }
    }
    const bool sayGoodbye = ws->closeSent && ws->state == AsyncSocketConnected;
    ws->state = AsyncSocketClosed;
    if (ws->listener != nullptr) {
        std::exchange(ws->listener, nullptr)->halfOpen.erase(ws);
    }
    // The set is emptied before the loop, and each child forgets its listener, so closing a child
    // can't erase from the set that is being walked.
    for (AsyncWebSocket* child : std::exchange(ws->halfOpen, {})) {
        child->listener = nullptr;
        AsyncSocket_Close(child);
    }
    AsyncSocketError result = ASOCKERR_SUCCESS;
    if (ws->inner != nullptr) {
        if (sayGoodbye) {
            (void)AsyncSocket_Flush(ws->inner, 0);  // what the kernel takes without waiting
        }
        result = AsyncSocket_Close(std::exchange(ws->inner, nullptr));
    }
    AsyncSocketTeardown(ws);
    return result;
}

// Stops the callbacks ahead of a close. The state leaves Connected, so Send and Recv refuse,
// WebSocketDecode halts and no pong goes out; Close then sends no close frame either.
AsyncSocketError CancelCbForClose(AsyncSocket* asock) {
    if (asock->state == AsyncSocketConnected) {
        asock->state = AsyncSocketCBCancelled;
    }
    AsyncSocketCancelRecvState(asock, nullptr, nullptr, nullptr);
    return AsyncSocket_CancelCbForClose(WS(asock)->inner);
}

// ---- The table -------------------------------------------------------------------------------

AsyncSocketError SetOption(AsyncSocket* asock, int layer, int option, const void* value,
                           uint32_t length) {
    AsyncSocket* inner = WS(asock)->inner;
    return inner == nullptr ? ASOCKERR_CLOSED
                            : AsyncSocket_SetOption(inner, layer, option, value, length);
}

AsyncSocketError GetOption(AsyncSocket* asock, int layer, int option, void* value,
                           uint32_t* length) {
    AsyncSocket* inner = WS(asock)->inner;
    return inner == nullptr ? ASOCKERR_CLOSED
                            : AsyncSocket_GetOption(inner, layer, option, value, length);
}

// The same call on the inner socket, which may be gone.
template <auto function, typename Result, typename... Arguments>
Result Forward(AsyncSocket* asock, Arguments... arguments) {
    // The table below names the function; `Result` and `Arguments` follow from the type of the
    // entry that it is assigned to.
    return function(WS(asock)->inner, arguments...);
}

constexpr AsyncSocketVTable kWebSocketOps = {
    .getState = AsyncSocketGetStateImpl,
    .setOption = SetOption,
    .getOption = GetOption,
    .getOSError = Forward<AsyncSocket_GetOSError>,
    .getFd = Forward<AsyncSocket_GetFd>,
    .getRemoteIPStr = Forward<AsyncSocket_GetRemoteIPStr>,
    .getINETIPStr = Forward<AsyncSocket_GetINETIPStr>,
    .getPort = Forward<AsyncSocket_GetPort>,
    .setCloseOptions =
        [](AsyncSocket* asock, int flushTimeoutMs, AsyncSocketCloseFn) {
            return AsyncSocket_SetCloseOptions(WS(asock)->inner, flushTimeoutMs, nullptr);
        },
    .flush = Forward<AsyncSocket_Flush>,
    .recv = Recv,
    .send = Send,
    .isSendBufferFull = Forward<AsyncSocket_IsSendBufferFull>,
    .getNetworkStats = Forward<AsyncSocket_GetNetworkStats>,
    .close = Close,
    .cancelRecv = CancelRecv,
    .cancelCbForClose = CancelCbForClose,
    .getWebSocketError = [](AsyncSocket* asock) { return WS(asock)->httpStatus; },
    .getWebSocketURI = [](AsyncSocket* asock) { return WS(asock)->uri; },
    .getWebSocketCookie = [](AsyncSocket* asock) { return WS(asock)->cookie; },
    .getWebSocketCloseStatus = [](AsyncSocket* asock) { return WS(asock)->closeStatus; },
    .getWebSocketProtocol = [](AsyncSocket* asock) { return WS(asock)->protocol; },
    .setWebSocketCookie = WebSocketSetCookie,
    .destroy = [](AsyncSocket* asock) { delete WS(asock); },
};

}  // namespace

AsyncWebSocket* WebSocketCreate(const AsyncSocketPollParams* poll, AsyncSocketState state) {
    auto ws = new AsyncWebSocket;
    AsyncSocketInitSocket(ws, poll, &kWebSocketOps);
    ws->state = state;
    return ws;
}

void WebSocketReportError(AsyncWebSocket* ws, AsyncSocketError error) {
    if (ws->state == AsyncSocketClosed) {
        AsyncSocketLog(ws, LOG_LEVEL_INFO,
                       "Not invoking asock errorCb because the socket is already closed.\n");
        return;
    }
    if (ws->listener != nullptr) {  // from now on the owner knows it, and closes it
        std::exchange(ws->listener, nullptr)->halfOpen.erase(ws);
    }
    AsyncSocketHandleError(ws, error);
}

// Takes the inner socket's errors for clients, listeners and accepted sockets. An accepted socket
// whose handshake isn't done is closed without a word to the owner, who doesn't know it yet.
// `keep` holds the object meanwhile.
void WebSocketInnerErrorFn(AsyncSocketError error, AsyncSocket*, void* webSocket) {
    auto ws = static_cast<AsyncWebSocket*>(webSocket);
    AsyncSocketReference keep(ws);
    if (!ws->isClient && ws->state == AsyncSocketConnecting) {
        AsyncSocket_Close(ws);
    } else if (ws->recvError == ASOCKERR_SUCCESS) {  // else the owner knows that it is over
        WebSocketReportError(ws, error);
    }
}

void WebSocketDecode(AsyncWebSocket* ws) {
    // The owner's callbacks run from the loop below and may call Recv, which leads back here. The
    // outer loop goes on with the new buffer, so calls don't pile up on the stack.
    if (ws->decoding) {
        return;
    }
    AsyncSocketReference keep(ws);
    ws->decoding = true;
    bool progress = true;
    // Each round takes a header, a control frame or a stretch of data. State and `recvError` are
    // looked at anew, as a callback may have closed the socket. The loop also ends when more bytes
    // or a buffer of the owner are needed.
    while (progress && ws->state == AsyncSocketConnected && ws->recvError == ASOCKERR_SUCCESS) {
        progress = !ws->inFrame            ? TakeHeader(ws)
                   : IsControl(ws->opcode) ? TakeControlFrame(ws)
                                           : DeliverData(ws);
    }
    ws->decoding = false;
    if (ws->state == AsyncSocketConnected) {
        ReceiveMore(ws);
    }
}
