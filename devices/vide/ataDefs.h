// The numbers of ATA that the IDE and AHCI controllers and their register halves have in common.
#pragma once

#include <cstdint>

enum ATACommand : uint8_t {
    ATA_DATA_SET_MANAGEMENT = 0x06,
    ATA_DEVICE_RESET = 0x08,
    ATA_RECALIBRATE = 0x10,
    ATA_READ_SECTORS = 0x20,
    ATA_READ_SECTORS_NO_RETRY = 0x21,
    ATA_READ_SECTORS_EXT = 0x24,
    ATA_READ_DMA_EXT = 0x25,
    ATA_READ_NATIVE_MAX_EXT = 0x27,
    ATA_READ_MULTIPLE_EXT = 0x29,
    ATA_READ_LOG_EXT = 0x2F,
    ATA_WRITE_SECTORS = 0x30,
    ATA_WRITE_SECTORS_NO_RETRY = 0x31,
    ATA_WRITE_SECTORS_EXT = 0x34,
    ATA_WRITE_DMA_EXT = 0x35,
    ATA_WRITE_MULTIPLE_EXT = 0x39,
    ATA_READ_VERIFY = 0x40,
    ATA_READ_VERIFY_NO_RETRY = 0x41,
    ATA_READ_VERIFY_EXT = 0x42,
    ATA_READ_FPDMA_QUEUED = 0x60,
    ATA_WRITE_FPDMA_QUEUED = 0x61,
    ATA_SEEK = 0x70,
    ATA_EXECUTE_DIAGNOSTIC = 0x90,
    ATA_INITIALIZE_PARAMETERS = 0x91,
    ATA_PACKET = 0xA0,
    ATA_IDENTIFY_PACKET = 0xA1,
    ATA_READ_MULTIPLE = 0xC4,
    ATA_WRITE_MULTIPLE = 0xC5,
    ATA_SET_MULTIPLE_MODE = 0xC6,
    ATA_READ_DMA = 0xC8,
    ATA_READ_DMA_NO_RETRY = 0xC9,
    ATA_WRITE_DMA = 0xCA,
    ATA_WRITE_DMA_NO_RETRY = 0xCB,
    ATA_STANDBY_IMMEDIATE = 0xE0,
    ATA_IDLE_IMMEDIATE = 0xE1,
    ATA_STANDBY = 0xE2,
    ATA_IDLE = 0xE3,
    ATA_CHECK_POWER_MODE = 0xE5,
    ATA_FLUSH_CACHE = 0xE7,
    ATA_FLUSH_CACHE_EXT = 0xEA,
    ATA_IDENTIFY = 0xEC,
    ATA_SET_FEATURES = 0xEF,
    ATA_READ_NATIVE_MAX = 0xF8,
    ATA_NO_COMMAND = 0xFF,  // ours
};

// The status register.
inline constexpr uint8_t kATAStatusERR = 0x01;
inline constexpr uint8_t kATAStatusDRQ = 0x08;
inline constexpr uint8_t kATAStatusDSC = 0x10;  // seek complete
inline constexpr uint8_t kATAStatusDF = 0x20;   // of packet devices: ready for DMA
inline constexpr uint8_t kATAStatusDRDY = 0x40;
inline constexpr uint8_t kATAStatusBSY = 0x80;

// The error register. Packet devices keep the sense key in its upper half.
inline constexpr uint8_t kATADiagnosticPassed = 0x01;
inline constexpr uint8_t kATAErrorTK0NF = 0x02;
inline constexpr uint8_t kATAErrorABRT = 0x04;
inline constexpr uint8_t kATAErrorIDNF = 0x10;
inline constexpr uint8_t kATAErrorUNC = 0x40;
inline constexpr uint8_t kATAErrorICRC = 0x80;
inline constexpr int kATAErrorSenseKeyShift = 4;

// The device register.
inline constexpr uint8_t kATADeviceHeadMask = 0x0F;  // or bits 24 to 27 of the address
inline constexpr uint8_t kATADeviceSelect = 0x10;
inline constexpr uint8_t kATADeviceLBA = 0x40;

// The device control register.
inline constexpr uint8_t kATAControlNIEN = 0x02;
inline constexpr uint8_t kATAControlSRST = 0x04;
inline constexpr uint8_t kATAControlHOB = 0x80;

inline constexpr uint16_t kATAPISignature = 0xEB14;  // in the cylinder registers after a reset
inline constexpr uint32_t kATAMaxLBA28 = 0x0FFFFFFF;
inline constexpr uint32_t kATAIdentifyLength = 512;
inline constexpr uint32_t kIDEBufferSize = 32768;  // of a channel, for programmed I/O

enum ATAPowerMode : uint8_t {
    ATA_POWER_STANDBY = 0,
    ATA_POWER_IDLE = 0x80,
    ATA_POWER_ACTIVE = 0xFF
};

// How cylinder, head and sector become a block address. It is part of the shared records of both
// controllers, with other fields right behind it.
#pragma pack(push, 2)
struct ATAGeometry {
    uint32_t capacity;  // sectors that can be addressed this way
    uint16_t cylinders;
    uint16_t heads;
    uint16_t sectors;
};
#pragma pack(pop)

// All ones for the address before the first, which sector 0 of the first track would be.
constexpr uint64_t ATA_ChsToLba(const ATAGeometry& geometry, uint16_t cylinder, uint8_t head,
                                uint8_t sector) {
    return (uint64_t{cylinder} * geometry.heads + head) * geometry.sectors + sector - 1;
}

// The commands that move sectors.
struct ATATransferCommand {
    enum Protocol : uint8_t { kPIO, kPIOMultiple, kDMA, kQueued };

    ATACommand command;
    Protocol protocol;
    bool write;
    bool is48Bit;
};
inline constexpr ATATransferCommand kATATransferCommands[] = {
    {ATA_READ_FPDMA_QUEUED, ATATransferCommand::kQueued, false, true},
    {ATA_WRITE_FPDMA_QUEUED, ATATransferCommand::kQueued, true, true},
    {ATA_READ_DMA, ATATransferCommand::kDMA, false, false},
    {ATA_READ_DMA_NO_RETRY, ATATransferCommand::kDMA, false, false},
    {ATA_READ_DMA_EXT, ATATransferCommand::kDMA, false, true},
    {ATA_WRITE_DMA, ATATransferCommand::kDMA, true, false},
    {ATA_WRITE_DMA_NO_RETRY, ATATransferCommand::kDMA, true, false},
    {ATA_WRITE_DMA_EXT, ATATransferCommand::kDMA, true, true},
    {ATA_READ_SECTORS, ATATransferCommand::kPIO, false, false},
    {ATA_READ_SECTORS_NO_RETRY, ATATransferCommand::kPIO, false, false},
    {ATA_READ_SECTORS_EXT, ATATransferCommand::kPIO, false, true},
    {ATA_WRITE_SECTORS, ATATransferCommand::kPIO, true, false},
    {ATA_WRITE_SECTORS_NO_RETRY, ATATransferCommand::kPIO, true, false},
    {ATA_WRITE_SECTORS_EXT, ATATransferCommand::kPIO, true, true},
    {ATA_READ_MULTIPLE, ATATransferCommand::kPIOMultiple, false, false},
    {ATA_READ_MULTIPLE_EXT, ATATransferCommand::kPIOMultiple, false, true},
    {ATA_WRITE_MULTIPLE, ATATransferCommand::kPIOMultiple, true, false},
    {ATA_WRITE_MULTIPLE_EXT, ATATransferCommand::kPIOMultiple, true, true},
};

// Null for any other command.
constexpr const ATATransferCommand* ATA_FindTransferCommand(uint8_t command) {
    for (const ATATransferCommand& row : kATATransferCommands) {
        if (row.command == command) {
            return &row;
        }
    }
    return nullptr;
}

// A count register of 0 asks for the most that the command can move.
constexpr uint32_t ATA_SectorCount(uint32_t count, bool is48Bit) {
    return count != 0 ? count : is48Bit ? 0x10000 : 0x100;
}
