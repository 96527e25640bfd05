// The older paravirtual network adapter as its driver sees it. All is little-endian.
//
// The driver keeps a header and three rings in one block of its memory, the driver data, and tells
// the device the block's address and then its length, which enables the device.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint16_t kQevnetDeviceId = 0x0720;
inline constexpr uint32_t kQevnetVersion = 0xBABE864F;

// Offsets from the first port. Addresses are accessed by the byte, all else by the dword.
enum QevnetPort : uint16_t {
    QEVNET_INIT_ADDRESS = 0,
    QEVNET_INIT_LENGTH = 4,  // reads as the status's bit for "enabled"
    QEVNET_TRANSMIT = 8,     // any access sends
    QEVNET_COMMAND = 12,     // reads as the answer of the last command
    QEVNET_MAC_ADDRESS = 16,
    QEVNET_LOW_VERSION = 24,
    QEVNET_HIGH_VERSION = 28,
    QEVNET_STATUS = 32,
    QEVNET_APROM = 40,
};

enum QevnetCommand : uint32_t {
    QEVNET_CMD_UPDATE_FLAGS = 1,  // both from the header
    QEVNET_CMD_UPDATE_FILTER = 2,
    QEVNET_CMD_ACKNOWLEDGE = 3,  // lowers the line
    QEVNET_CMD_DISABLE_INTERRUPTS = 4,
    QEVNET_CMD_ENABLE_INTERRUPTS = 5,
    QEVNET_CMD_GET_RECEIVE_BUFFERS = 6,  // what the machine's configuration recommends
    QEVNET_CMD_GET_TRANSMIT_BUFFERS = 7,
    QEVNET_CMD_GET_FEATURES = 8,
};

enum QevnetStatusBits : uint32_t {
    QEVNET_STATUS_LINK = 0x1,
    QEVNET_STATUS_ENABLED = 0x2,
};

enum QevnetFilterFlags : uint32_t {
    QEVNET_PROMISCUOUS = 0x1,
    QEVNET_BROADCAST = 0x2,
    QEVNET_MULTICAST = 0x4,
};

enum QevnetRingNumber { QEVNET_RX_RING, QEVNET_RX_RING2, QEVNET_TX_RING, QEVNET_RINGS };

// The fields without a name are the driver's own. Ring lengths count descriptors.
struct QevnetDriverData {
    uint32_t driver0;
    uint32_t rxRingLength;
    uint32_t driver8;
    uint32_t rxRing2Length;
    uint32_t driver16[2];
    uint32_t filterFlags;
    uint32_t multicastHash[2];
    uint32_t dontClusterSize;  // the device's: shorter frames should be sent at once
    uint32_t txRingLength;
    uint32_t driver44[3];
    uint32_t txClusterLength;  // the device's: frames that the driver may queue before it sends
    uint32_t txDeferred;       // how many it has; the device clears it when it looks by itself
    uint32_t driver64[7];
    uint32_t nextIndexes[QEVNET_RINGS];  // the device's places, kept here while it is disabled
    uint32_t length;                     // of all driver data
    uint32_t ringOffsets[QEVNET_RINGS];
    uint32_t driver120[14];
};
static_assert(offsetof(QevnetDriverData, txClusterLength) == 56 &&
              offsetof(QevnetDriverData, nextIndexes) == 92 && sizeof(QevnetDriverData) == 176);

enum QevnetOwner : uint16_t { QEVNET_OWNER_DRIVER = 0, QEVNET_OWNER_DEVICE = 2 };

struct QevnetRxDescriptor {
    uint64_t address;  // below 4 GB
    uint32_t bufferLength;
    uint32_t frameLength;  // without the check sequence, for which the buffer must have room
    uint16_t owner;
    uint16_t driver18[3];
};
static_assert(sizeof(QevnetRxDescriptor) == 24);

enum QevnetTxFlags : uint16_t {
    QEVNET_TX_CHECKSUM = 0x04,
    QEVNET_TX_SEGMENT = 0x08,
    QEVNET_TX_MORE = 0x20,  // the frame goes on in the next descriptor
};

struct QevnetTxDescriptor {
    uint16_t flags;
    uint16_t owner;
    uint32_t driver4;
    uint32_t mss;
    uint16_t driver12;
    uint16_t numPieces;
    struct Piece {
        uint32_t addressLow;
        uint16_t addressHigh;
        uint16_t length;
    } pieces[6];
};
static_assert(sizeof(QevnetTxDescriptor) == 64);
