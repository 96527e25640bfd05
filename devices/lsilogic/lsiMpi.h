// The messages of LSI Logic's Message Passing Interface (MPI), as far as the adapters serve them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

enum MPIFunction : uint8_t {
    MPI_SCSI_IO = 0x00,
    MPI_TASK_MANAGEMENT = 0x01,
    MPI_IOC_INIT = 0x02,
    MPI_IOC_FACTS = 0x03,
    MPI_CONFIG = 0x04,
    MPI_PORT_FACTS = 0x05,
    MPI_PORT_ENABLE = 0x06,
    MPI_EVENT_NOTIFICATION = 0x07,
    MPI_FIRMWARE_UPLOAD = 0x12,
    MPI_TOOLBOX = 0x17,
    MPI_SMP_PASSTHROUGH = 0x1A,
    MPI_SATA_PASSTHROUGH = 0x1C,
    MPI_REMOVE_TARGET = 0x8F,  // ours
};

enum MPIStatus : uint16_t {
    MPI_SUCCESS = 0x0000,
    MPI_INVALID_FUNCTION = 0x0001,
    MPI_INVALID_SGL = 0x0003,
    MPI_INTERNAL_ERROR = 0x0004,
    MPI_INSUFFICIENT_RESOURCES = 0x0006,
    MPI_INVALID_FIELD = 0x0007,
    MPI_INVALID_ACTION = 0x0020,
    MPI_INVALID_TYPE = 0x0021,
    MPI_INVALID_PAGE = 0x0022,
    MPI_INVALID_TARGET = 0x0042,
    MPI_DEVICE_NOT_THERE = 0x0043,
    MPI_DATA_OVERRUN = 0x0044,
    MPI_DATA_UNDERRUN = 0x0045,
    MPI_PROTOCOL_ERROR = 0x0047,
    MPI_IOC_TERMINATED = 0x004B,
    MPI_SMP_FAILED = 0x0090,
};

// What every message has. The bytes without a name differ between the functions.
struct MPIHeader {
    uint8_t byte0;
    uint8_t byte1;
    uint8_t length;  // of a reply, in dwords
    uint8_t function;
    uint8_t byte4;
    uint8_t byte5;
    uint8_t byte6;
    uint8_t flags;
    uint32_t context;
    uint16_t word12;
    MPIStatus status;  // of a reply
    uint32_t logInfo;
};
static_assert(sizeof(MPIHeader) == 20);

// A request or reply of any function, with zeros behind it.
struct MPIMessage : MPIHeader {
    static constexpr size_t kMaxLength = 256;

    uint8_t body[kMaxLength - sizeof(MPIHeader)];

    // The start of a reply of that many bytes.
    static MPIMessage ReplyTo(const MPIHeader& request, size_t bytes) {
        return {{.length = static_cast<uint8_t>(bytes / 4),
                 .function = request.function,
                 .context = request.context},
                {}};
    }
    // Records that begin with an MPIHeader, or fields at their offsets.
    template <typename Value>
    Value Get(size_t offset = 0) const {
        Value value;
        memcpy(&value, reinterpret_cast<const uint8_t*>(this) + offset, sizeof value);
        return value;
    }
    template <typename Value>
    void Put(size_t offset, const Value& value) {
        memcpy(reinterpret_cast<uint8_t*>(this) + offset, &value, sizeof value);
    }
};
static_assert(sizeof(MPIMessage) == MPIMessage::kMaxLength);

// An element of a scatter-gather list.
struct MPIElement {
    static constexpr uint32_t kEndsAll = 0xC1000000;  // the segment, the buffer and the list
    static constexpr uint32_t kTypeMask = 0x30000000;
    static constexpr uint32_t kSimple = 0x10000000;
    static constexpr uint32_t kChain = 0x30000000;
    static constexpr uint32_t kToAdapter = 0x04000000;
    static constexpr uint32_t k64Bit = 0x02000000;

    uint32_t flagsLength;
    uint32_t addressLow;
    uint32_t addressHigh;  // only with k64Bit

    uint32_t Size() const { return (flagsLength & k64Bit) != 0 ? 12 : 8; }
    uint32_t Length() const { return flagsLength & 0xFFFFFF; }
    uint64_t Address() const {
        return addressLow | ((flagsLength & k64Bit) != 0 ? uint64_t{addressHigh} << 32 : 0);
    }
};

struct MPIIORequest {
    uint8_t target;
    uint8_t bus;
    uint8_t chainOffset;
    uint8_t function;
    uint8_t cdbLength;
    uint8_t senseLength;
    uint8_t reserved;
    uint8_t flags;
    uint32_t context;
    uint8_t lun[8];
    uint32_t control;
    uint8_t cdb[16];
    uint32_t dataLength;
    uint32_t senseAddress;
    MPIElement firstElement;
};
static_assert(sizeof(MPIIORequest) == 60);
