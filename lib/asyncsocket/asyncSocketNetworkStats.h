// What AsyncSocket_GetNetworkStats tells of a socket that measures its line.
#pragma once

#include <cstdint>

struct AsyncSocketNetworkStats {
    uint32_t bandwidthDelayBytes;  // what fits on the line: bandwidth times round trip
    uint32_t smoothedRttMs;
    uint32_t rttVarianceMs;
    uint32_t queuedBytes;  // not sent yet
    uint32_t inFlightBytes;
    double packetLossPercent;
};
