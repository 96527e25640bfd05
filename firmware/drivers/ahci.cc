// AHCI adapters, one command at a time in slot 0. A drive's `registers` are those of its port.
#include "firmware/drivers/ata.h"
#include "firmware/drivers/drivers.h"
#include "firmware/drivers/scsi.h"
#include "firmware/memory.h"

namespace {

constexpr uint32_t kClassCode = 0x010601;
constexpr int kRegisterBar = 5;

// The adapter's registers.
constexpr uint32_t GHC = 0x04;
constexpr uint32_t PI = 0x0C;
constexpr uint32_t kFirstPort = 0x100;
constexpr uint32_t kPortBytes = 0x80;
constexpr uint32_t GHC_AE = 1u << 31;

// A port's.
constexpr uint32_t PxCLB = 0x00;
constexpr uint32_t PxCLBU = 0x04;
constexpr uint32_t PxFB = 0x08;
constexpr uint32_t PxFBU = 0x0C;
constexpr uint32_t PxIS = 0x10;
constexpr uint32_t PxCMD = 0x18;
constexpr uint32_t PxTFD = 0x20;
constexpr uint32_t PxSIG = 0x24;
constexpr uint32_t PxSSTS = 0x28;
constexpr uint32_t PxSERR = 0x30;
constexpr uint32_t PxCI = 0x38;
constexpr uint32_t PxIS_TFES = 1 << 30;
constexpr uint32_t PxCMD_ST = 1 << 0;
constexpr uint32_t PxCMD_SUD = 1 << 1;
constexpr uint32_t PxCMD_POD = 1 << 2;
constexpr uint32_t PxCMD_FRE = 1 << 4;
constexpr uint32_t PxCMD_CR = 1 << 15;
constexpr uint32_t PxSSTS_DET = 0xF;
constexpr uint32_t kDeviceOnline = 3;
constexpr uint32_t kATAPISignature = 0xEB140101;

constexpr uint32_t kRunning = PxCMD_SUD | PxCMD_POD | PxCMD_FRE | PxCMD_ST;

// Of a command header.
constexpr uint16_t kFISDwords = 5;
constexpr uint16_t kHeaderATAPI = 1 << 5;
constexpr uint16_t kHeaderWrite = 1 << 6;

struct RegisterFIS {
    uint8_t type = 0x27;  // from host to device
    uint8_t isCommand = 0x80;
    uint8_t command;
    uint8_t features;
    uint8_t lbaLow[3];
    uint8_t device;
    uint8_t lbaHigh[3];
    uint8_t featuresHigh;
    uint16_t count;
    uint8_t reserved[50];
};
constexpr uint8_t kPacketByDMA = 0x01;  // a feature

// What a port reads and writes. The list has only the slot that is used.
struct PortMemory {
    struct alignas(256) {
        uint16_t flags;
        uint16_t regions;
        uint32_t bytesDone;
        uint64_t table;
    } header;
    alignas(256) uint8_t receivedFISes[256];
    struct alignas(128) {
        RegisterFIS fis;
        uint8_t cdb[64];
        uint64_t data;
        uint32_t reserved;
        uint32_t lastByte;
    } table;
};
constexpr uint32_t kListAlignment = KiB;

// Also the way out of an error, after which a port takes no commands.
bool Restart(uint32_t port) {
    Write32(port + PxCMD, kRunning & ~PxCMD_ST);
    const bool stopped = WaitUntil([port] { return !(Read32(port + PxCMD) & PxCMD_CR); });
    Write32(port + PxSERR, UINT32_MAX);
    Write32(port + PxIS, UINT32_MAX);
    Write32(port + PxCMD, kRunning);
    return stopped;
}

// `cdb` is null but for ATA_PACKET. A failure leaves the drive's error register in `*error`.
bool Issue(const Drive& drive, const RegisterFIS& fis, const uint8_t* cdb, uint32_t bytes,
           Direction direction, uint8_t* error) {
    auto* const memory = static_cast<PortMemory*>(drive.state);
    const uint32_t port = drive.registers;
    memory->table = {.fis = fis, .data = Address(transferBuffer), .lastByte = bytes - 1};
    memory->header = {.flags = kFISDwords, .regions = 1, .table = Address(&memory->table)};
    if (cdb != nullptr) {
        memcpy(memory->table.cdb, cdb, kATAPICDBBytes);
        memory->header.flags |= kHeaderATAPI;
    }
    if (direction == Direction::Write) {
        memory->header.flags |= kHeaderWrite;
    }
    Write32(port + PxIS, UINT32_MAX);
    Write32(port + PxCI, 1);
    const bool ended =
        WaitUntil([port] { return Read32(port + PxCI) == 0 || Read32(port + PxIS) & PxIS_TFES; });
    const uint32_t taskFile = Read32(port + PxTFD);
    if (ended && !(taskFile & kATAError)) {
        return true;
    }
    *error = taskFile >> 8;
    Restart(port);
    return false;
}

bool Transfer(const Drive& drive, uint64_t block, uint32_t count, Direction direction) {
    RegisterFIS fis = {
        .command = direction == Direction::Read ? ATA_READ_DMA_EXT : ATA_WRITE_DMA_EXT,
        .device = kATAUseLBA,
        .count = static_cast<uint16_t>(count)};
    memcpy(fis.lbaLow, &block, sizeof fis.lbaLow);
    memcpy(fis.lbaHigh, Pointer(Address(&block)) + sizeof fis.lbaLow, sizeof fis.lbaHigh);
    uint8_t error;
    return Issue(drive, fis, nullptr, count * kSectorBytes, direction, &error);
}

SCSIResult Execute(const Drive& drive, const SCSICommand& command) {
    uint8_t error;
    return Issue(drive, {.command = ATA_PACKET, .features = kPacketByDMA}, command.cdb,
                 command.dataBytes, command.direction, &error)
               ? SCSIResult::Good
               : SCSI_ResultOfSense(error >> kATASenseKeyShift);
}

void ProbePort(Drive drive) {
    const uint32_t port = drive.registers;
    Write32(port + PxCMD, PxCMD_SUD | PxCMD_POD);
    if ((Read32(port + PxSSTS) & PxSSTS_DET) != kDeviceOnline) {
        return;
    }
    auto* const memory =
        reinterpret_cast<PortMemory*>(Memory_Allocate(sizeof(PortMemory), kListAlignment));
    drive.state = memory;
    Write32(port + PxCLB, Address(&memory->header));
    Write32(port + PxCLBU, 0);
    Write32(port + PxFB, Address(memory->receivedFISes));
    Write32(port + PxFBU, 0);
    if (!Restart(port)) {
        return;
    }
    uint8_t error;
    if (Read32(port + PxSIG) == kATAPISignature) {
        drive.execute = Execute;
        SCSI_AddUnit(drive);
    } else if (Issue(drive, {.command = ATA_IDENTIFY}, nullptr, kSectorBytes, Direction::Read,
                     &error)) {
        drive.transfer = Transfer;
        ATA_AddDisk(drive);
    }
}

}  // namespace

void AHCI_Probe(const PCIFunction& function) {
    const uint32_t base =
        function.classCode == kClassCode ? PCI_GetBar(function.address, kRegisterBar) : 0;
    if (base == 0) {
        return;
    }
    Write32(base + GHC, GHC_AE);
    const uint32_t implemented = Read32(base + PI);
    for (uint8_t port = 0; port < 32; port++) {
        if (implemented >> port & 1) {
            ProbePort({.adapter = function.address,
                       .unit = port,
                       .registers = base + kFirstPort + port * kPortBytes});
        }
    }
}
