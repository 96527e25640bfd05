// What a guest's driver sees of the qevnet3 adapter: its registers, and the records that the two
// share in guest memory. All fields are little-endian.
//
// The driver selects a revision, fills a Qevnet3DriverShared and a table of queues, writes the
// former's address and activates the device. From then on descriptors change hands by their
// generation bits: a ring starts with generation 1, which flips each time its index wraps.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint16_t kQevnet3DeviceId = 0x07B0;

inline constexpr uint32_t kQevnet3TxQueues = 8;
inline constexpr uint32_t kQevnet3RxQueues = 16;
inline constexpr uint32_t kQevnet3Vectors = 25;

// ---- Registers ---------------------------------------------------------------------------------
//
// All have four bytes; other accesses read 0 and write nothing. The offsets are those of the
// adapter's region: BAR 0 shows its first page, BAR 1 the second, and BAR 2 the MSI-X pages. The
// address port at the start of BAR 3 takes such an offset, and the data port accesses it.

enum Qevnet3Register : uint32_t {
    // One register for each vector or queue.
    QEVNET3_MASKS = 0x0000,         // 1 masks the vector; 0 unmasks it and delivers what is posted
    QEVNET3_TX_PRODUCERS = 0x0100,  // a write starts the queue
    QEVNET3_RX_PRODUCERS = 0x0200,
    QEVNET3_RX_PRODUCERS2 = 0x0300,

    QEVNET3_REVISIONS = 0x1000,  // reads as the supported set; writing one bit selects and resets
    QEVNET3_UPT_REVISIONS = 0x1008,
    QEVNET3_SHARED_LOW = 0x1010,  // clears the upper half
    QEVNET3_SHARED_HIGH = 0x1018,
    QEVNET3_COMMAND = 0x1020,
    QEVNET3_MAC_LOW = 0x1028,
    QEVNET3_MAC_HIGH = 0x1030,  // makes the address take effect
    QEVNET3_ICR = 0x1038,       // 1 while the line is up; reading acknowledges the unmasked vectors
    QEVNET3_ECR = 0x1040,       // Qevnet3Event; writing a bit clears it

    QEVNET3_MSIX_TABLE = 0x2000,
    QEVNET3_MSIX_PENDING = 0x3000,
    QEVNET3_REGION_SIZE = 0x4000,
};

// Reading the command register gives the answer to a question, or 0 or 1 for success or failure.
enum Qevnet3Command : uint32_t {
    QEVNET3_CMD_ACTIVATE = 0xCAFE0000,
    QEVNET3_CMD_QUIESCE,
    QEVNET3_CMD_RESET,
    QEVNET3_CMD_UPDATE_RX_MODE,
    QEVNET3_CMD_UPDATE_MULTICAST,
    QEVNET3_CMD_UPDATE_VLAN_FILTER,
    QEVNET3_CMD_UPDATE_RSS_TABLE,
    QEVNET3_CMD_UPDATE_MODERATION,
    QEVNET3_CMD_UPDATE_POWER,
    QEVNET3_CMD_UPDATE_FEATURES,

    QEVNET3_CMD_GET_QUEUE_STATUS = 0xF00D0000,
    QEVNET3_CMD_GET_STATISTICS,
    QEVNET3_CMD_GET_LINK,
    QEVNET3_CMD_GET_PERMANENT_MAC_LOW,
    QEVNET3_CMD_GET_PERMANENT_MAC_HIGH,
    QEVNET3_CMD_GET_DEVICE_ID,
    QEVNET3_CMD_GET_CONSTANT_6,  // 1
    QEVNET3_CMD_GET_CONSTANT_7,  // 0
    QEVNET3_CMD_GET_INTR_MODE,
    QEVNET3_CMD_GET_CONSTANT_9,  // 1
    QEVNET3_CMD_GET_UNSUPPORTED_A,
    QEVNET3_CMD_GET_UNSUPPORTED_C = 0xF00D000C,
};

inline constexpr uint32_t kQevnet3LinkUp = 10000 << 16 | 1;  // with the speed in Mbit/s

enum Qevnet3Event : uint32_t { QEVNET3_EVENT_TX_ERROR = 0x2, QEVNET3_EVENT_LINK = 0x4 };

// ---- The driver's configuration ----------------------------------------------------------------

inline constexpr uint32_t kQevnet3Magic = 0xBABEFEE1;
inline constexpr uint64_t kQevnet3FeatureStripVLAN = 0x4;

enum Qevnet3RxMode : uint32_t {
    QEVNET3_RX_UNICAST = 0x01,
    QEVNET3_RX_MULTICAST = 0x02,
    QEVNET3_RX_BROADCAST = 0x04,
    QEVNET3_RX_ALL_MULTICAST = 0x08,
    QEVNET3_RX_PROMISCUOUS = 0x10,
};

struct Qevnet3Misc {
    uint32_t version;
    union {
        uint32_t word;
        struct {
            uint32_t bits : 2, type : 4, version : 16, misc : 10;
        };
    } guestOS;
    uint32_t revisions;
    uint32_t uptRevisions;
    uint64_t features;
    uint64_t driverData;
    uint64_t queueTable;  // the transmit queues, then the receive queues
    uint32_t driverDataLength;
    uint32_t queueTableLength;
    uint32_t mtu;
    uint16_t maxRxPieces;
    uint8_t numTxQueues;
    uint8_t numRxQueues;
    uint32_t reserved[4];
};

struct Qevnet3IntrConfig {
    uint8_t autoMask;  // delivering a vector masks it
    uint8_t numVectors;
    uint8_t eventVector;
    uint8_t moderation[kQevnet3Vectors];
    uint32_t control;
    uint32_t reserved[2];
};

// Where a record of variable layout is. Only version 1 is known.
struct Qevnet3RecordPlace {
    uint32_t version;
    uint32_t length;
    uint64_t address;
};

struct Qevnet3VLANFilter {
    uint32_t words[128];  // a bit for each id; without any, all pass
};

struct Qevnet3DriverShared {
    uint32_t magic;
    uint32_t padding;
    Qevnet3Misc misc;
    Qevnet3IntrConfig intr;
    uint32_t rxMode;
    uint16_t multicastLength;  // in bytes
    uint16_t padding2;
    uint64_t multicastTable;
    Qevnet3VLANFilter vlanFilter;
    Qevnet3RecordPlace rss;
    Qevnet3RecordPlace power;
    Qevnet3RecordPlace unused;
    uint32_t events;  // the device's copy of QEVNET3_ECR
    uint32_t reserved[5];
};
static_assert(offsetof(Qevnet3DriverShared, intr) == 80 &&
              offsetof(Qevnet3DriverShared, rxMode) == 120 &&
              offsetof(Qevnet3DriverShared, events) == 696 && sizeof(Qevnet3DriverShared) == 720);

// The device keeps these two for checkpoints, and acts on neither.
struct Qevnet3RSSConfig {
    uint16_t hashType;
    uint16_t hashFunction;
    uint16_t keySize;
    uint16_t tableSize;
    uint8_t key[40];
    uint8_t table[128];
};
struct Qevnet3PowerConfig {
    uint16_t wakeUpEvents;
    uint8_t numFilters;
    uint8_t padding[5];
    struct Filter {
        uint8_t maskSize;
        uint8_t patternSize;
        uint8_t padding[6];
        uint8_t mask[16];
        uint8_t pattern[128];
    } filters[6];
};
static_assert(sizeof(Qevnet3RSSConfig) == 176 && sizeof(Qevnet3PowerConfig) == 920);

// ---- Queues ------------------------------------------------------------------------------------

inline constexpr uint32_t kQevnet3QueueTableAlignment = 128;
inline constexpr uint32_t kQevnet3RingSizeUnit = 32;
inline constexpr uint32_t kQevnet3MaxRingSize = 4096;  // twice that for receive completions
inline constexpr uint32_t kQevnet3ErrorNoEndOfPacket = 0x80000000;

// The second ring is a transmit queue's data ring and a receive queue's ring 2. Neither is used.
struct Qevnet3QueueConfig {
    uint64_t ring;
    uint64_t secondRing;
    uint64_t completionRing;
    uint64_t driverData;
    uint64_t rxDataRing;
    uint32_t ringSize;  // in descriptors, as are the next two
    uint32_t secondRingSize;
    uint32_t completionRingSize;
    uint32_t driverDataLength;
    uint8_t vector;
    uint8_t padding;
    uint16_t rxDataDescriptorSize;
    uint32_t reserved;
};

struct Qevnet3QueueStatus {
    bool stopped;
    uint8_t padding[3];
    uint32_t error;
};

struct Qevnet3Statistics {
    struct Traffic {
        uint64_t packets;
        uint64_t bytes;
    } segmented, unicast, multicast, broadcast;
    union {
        uint64_t txErrors;
        uint64_t rxOutOfBuffers;
    };
    union {
        uint64_t txDiscards;
        uint64_t rxErrors;
    };
};

// An entry of the queue table. The device writes the status and the statistics on command.
struct Qevnet3QueueEntry {
    uint8_t driverControl[16];
    Qevnet3QueueConfig config;
    Qevnet3QueueStatus status;
    Qevnet3Statistics statistics;
    uint8_t padding[88];
};
static_assert(offsetof(Qevnet3QueueEntry, status) == 80 && sizeof(Qevnet3QueueEntry) == 256);

// ---- Descriptors -------------------------------------------------------------------------------

enum Qevnet3Offload : uint32_t {
    QEVNET3_OFFLOAD_NONE,
    QEVNET3_OFFLOAD_NO_PARAMETERS,
    QEVNET3_OFFLOAD_CHECKSUM,
    QEVNET3_OFFLOAD_SEGMENTS,
};

inline constexpr uint32_t kQevnet3MaxTxLength = 16384;  // written as 0

// Only a packet's first descriptor says what is to be done to it.
struct Qevnet3TxDescriptor {
    uint64_t address;
    uint32_t length : 14, generation : 1, : 3;
    uint32_t mssOrChecksumOffset : 14;
    uint32_t headerLengthOrChecksumStart : 10, offload : 2, endOfPacket : 1, : 2;
    uint32_t insertTag : 1, tag : 16;
};

struct Qevnet3TxCompletion {
    uint32_t index : 12, unused0 : 20;  // of the packet's last descriptor
    uint32_t unused1[2];
    uint32_t unused3 : 24, type : 7, generation : 1;
};

struct Qevnet3RxDescriptor {
    uint64_t address;
    uint32_t length : 14, isBody : 1, : 16, generation : 1;
    uint32_t unused;
};

inline constexpr uint32_t kQevnet3RxCompletionType = 3;

struct Qevnet3RxCompletion {
    uint32_t index : 12, unused0 : 2, endOfPacket : 1, startOfPacket : 1, queue : 10, rssType : 4;
    uint32_t notChecked : 1, unused1 : 1;
    uint32_t rssHash;
    uint32_t length : 14, error : 1, tagStripped : 1, tag : 16;
    uint32_t checksum : 16, l4ChecksumOk : 1, udp : 1, tcp : 1, ipChecksumOk : 1, ipv6 : 1;
    uint32_t ipv4 : 1, fragment : 1, fcsOk : 1, type : 7, generation : 1;
};

inline constexpr uint32_t kQevnet3DescriptorSize = 16;
static_assert(sizeof(Qevnet3TxDescriptor) == kQevnet3DescriptorSize &&
              sizeof(Qevnet3TxCompletion) == kQevnet3DescriptorSize &&
              sizeof(Qevnet3RxDescriptor) == kQevnet3DescriptorSize &&
              sizeof(Qevnet3RxCompletion) == kQevnet3DescriptorSize);
