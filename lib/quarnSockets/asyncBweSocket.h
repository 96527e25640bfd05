// A socket that measures its line while it carries the owner's bytes.
//
// It is laid over a connected stream socket (TCP, TLS, WebSocket), and is used like any other
// AsyncSocket from then on. Underneath it cuts what is sent into packets, paces them by what the
// line bears, and has the peer acknowledge them; so the peer must have wrapped its end too.
//
//     AsyncSocket* asock = AsyncBweSocket_Wrap(transport, nullptr);
//     AsyncSocket_SetErrorFn(asock, Failed, me);
//     AsyncSocket_UseNodelay(asock, true);
//     AsyncSocket_RecvPartial(asock, buffer, length, Received, me);
//     AsyncSocket_GetNetworkStats(asock, &stats);  // lib/asyncsocket/asyncSocketNetworkStats.h
//
// It measures as long as its owner has a receive posted. An owner that never receives sends as fast
// as the transport takes it, and learns nothing.
//
// Without AsyncSocket_UseNodelay the kernel holds acknowledgements back, and the measured round
// trips grow by that.
//
// The files behind this header: asyncBweSocket.cc (the socket: sending, receiving, pacing),
// asyncBweSocketPacket.cc (the bytes on the wire, and what became of each packet),
// asyncBweSocketCC.cc (from samples to a rate and a window), asyncBweSocketInt.h (their record).
//
// For remote displays over virtual channels (lib/kbzlib). This program doesn't link it.
#pragma once

#include <cstdint>

#include "lib/asyncsocket/asyncSocket.h"

struct AsyncBweSocketOptions {
    // A line that was idle for so long is measured again, which also keeps it open. 0, or at least
    // 20.
    double keepAliveInterval = 20.0;  // seconds
    // When nothing came for so long, the error handler gets ASOCKERR_TIMEOUT. 0, or at least twice
    // the interval. The peer must have keep-alives on.
    double keepAliveTimeout = 0;     // seconds
    double statsLogInterval = 10.0;  // seconds between statistics in the log; 0, or at least 1
    uint32_t pktSize = 1210;         // bytes of payload in a packet, 1 to 4095
};

void AsyncBweSocket_DefaultOptions(AsyncBweSocketOptions* options);

// The new socket, connected and without an error handler; the transport and its error handler
// belong to it, and go when it is closed. Both share the transport's poll parameters and lock.
// Null, with the transport left alone, when it isn't connected, has a receive posted, or an option
// is out of range; the log tells which. Null options are the defaults.
[[nodiscard]] AsyncSocket* AsyncBweSocket_Wrap(AsyncSocket* transport,
                                               const AsyncBweSocketOptions* options);
