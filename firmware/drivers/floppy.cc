// The floppy controller, a sector at a time by ISA DMA.
#include "firmware/drivers/drivers.h"
#include "firmware/platform.h"

namespace {

constexpr uint16_t DOR = 0x3F2;
constexpr uint16_t MSR = 0x3F4;
constexpr uint16_t FIFO = 0x3F5;
constexpr uint16_t DIR = 0x3F7;  // read
constexpr uint16_t CCR = 0x3F7;  // written
constexpr uint8_t DOR_RUN_WITH_DMA = 0x0C;
constexpr uint8_t DOR_MOTOR0 = 0x10;
constexpr uint8_t MSR_DIO = 0x40;
constexpr uint8_t MSR_RQM = 0x80;
constexpr uint8_t DIR_CHANGED = 0x80;
constexpr uint8_t ST0_SEEK_END = 0x20;
constexpr uint8_t ST0_CODE = 0xC0;
constexpr uint8_t ST0_INVALID = 0x80;

enum Rate : uint8_t { RATE_500K = 0, RATE_250K = 2, RATE_1M = 3 };

enum Command : uint8_t {
    RECALIBRATE = 0x07,
    SENSE_INTERRUPT = 0x08,
    SEEK = 0x0F,
    WRITE_DATA = 0x45,
    READ_DATA = 0x46,
};
constexpr uint8_t kSizeCode512 = 2;
constexpr uint8_t kGap = 0x1B;
constexpr int kResultBytes = 7;

// The DMA controller's registers for channel 2.
constexpr uint8_t kChannel = 2;
constexpr uint16_t kDMAAddress = 0x04;
constexpr uint16_t kDMACount = 0x05;
constexpr uint16_t kDMAMask = 0x0A;
constexpr uint16_t kDMAMode = 0x0B;
constexpr uint16_t kDMAFlipFlop = 0x0C;
constexpr uint16_t kDMAPage = 0x81;
constexpr uint8_t kDMAMasked = 0x04;
constexpr uint8_t kDMASingleToMemory = 0x44;
constexpr uint8_t kDMASingleFromMemory = 0x48;

constexpr uint8_t kDrives = 2;
constexpr Geometry kUsualGeometry = {80, 2, 18};

// The transfer buffer lies too high for ISA DMA.
uint8_t sector[kSectorBytes];

template <typename... Bytes>
bool Send(Bytes... bytes) {
    const auto send = [](uint8_t byte) {
        const bool ready = WaitUntil([] { return (In8(MSR) & (MSR_RQM | MSR_DIO)) == MSR_RQM; });
        Out8(FIFO, byte);
        return ready;
    };
    return (send(bytes) && ...);
}

// -1 when the controller says nothing.
int Receive() {
    return WaitUntil([] { return (In8(MSR) & (MSR_RQM | MSR_DIO)) == (MSR_RQM | MSR_DIO); })
               ? In8(FIFO)
               : -1;
}

// ST0; ST0_INVALID when nothing has happened.
int SenseInterrupt() {
    const int st0 = Send(SENSE_INTERRUPT) ? Receive() : ST0_INVALID;
    if (st0 != ST0_INVALID) {
        Receive();  // the cylinder
    }
    return st0;
}

bool AwaitSeek() {
    return WaitUntil([] { return SenseInterrupt() & ST0_SEEK_END; });
}

void Reset() {
    Out8(DOR, 0);
    Out8(DOR, DOR_RUN_WITH_DMA);
    for (int drive = 0; drive < 4; drive++) {
        SenseInterrupt();
    }
}

// False when the drive is empty, which must be known first: a read there would never end.
bool Prepare(const Drive& drive) {
    const uint8_t sectors = drive.geometry.sectors;
    Out8(DOR, DOR_RUN_WITH_DMA | DOR_MOTOR0 << drive.unit | drive.unit);
    Out8(CCR, sectors < 15 ? RATE_250K : sectors < 30 ? RATE_500K : RATE_1M);
    return Send(RECALIBRATE, drive.unit) && AwaitSeek() && !(In8(DIR) & DIR_CHANGED);
}

void StartDMA(Direction direction) {
    Out8(kDMAMask, kDMAMasked | kChannel);
    Out8(kDMAMode,
         (direction == Direction::Read ? kDMASingleToMemory : kDMASingleFromMemory) | kChannel);
    Out8(kDMAFlipFlop, 0);
    Out8(kDMAAddress, Address(sector));
    Out8(kDMAAddress, Address(sector) >> 8);
    Out8(kDMAPage, Address(sector) >> 16);
    Out8(kDMACount, (kSectorBytes - 1) & 0xFF);
    Out8(kDMACount, (kSectorBytes - 1) >> 8);
    Out8(kDMAMask, kChannel);
}

bool MoveSector(const Drive& drive, uint32_t block, Direction direction) {
    const Geometry& geometry = drive.geometry;
    const uint32_t track = block / geometry.sectors;
    const uint8_t cylinder = track / geometry.heads;
    const uint8_t head = track % geometry.heads;
    const uint8_t selection = head << 2 | drive.unit;
    if (!Send(SEEK, selection, cylinder) || !AwaitSeek()) {
        return false;
    }
    StartDMA(direction);
    if (!Send(direction == Direction::Read ? READ_DATA : WRITE_DATA, selection, cylinder, head,
              block % geometry.sectors + 1, kSizeCode512, geometry.sectors, kGap, 0xFF)) {
        return false;
    }
    const int st0 = Receive();
    for (int i = 1; i < kResultBytes && st0 >= 0; i++) {
        Receive();
    }
    return (st0 & ST0_CODE) == 0;
}

bool Transfer(const Drive& drive, uint64_t block, uint32_t count, Direction direction) {
    bool good = Prepare(drive);
    for (uint32_t i = 0; i < count && good; i++) {
        uint8_t* const data = transferBuffer + i * kSectorBytes;
        memcpy(sector, data, kSectorBytes);
        good = MoveSector(drive, block + i, direction);
        memcpy(data, sector, kSectorBytes);
    }
    if (!good) {
        Reset();
    }
    Out8(DOR, DOR_RUN_WITH_DMA);  // motor off
    return good;
}

// The process describes each drive in 8 bytes: status, type, heads, sectors, cylinders. Where it
// doesn't, there is one usual drive.
bool FindDrive(uint8_t unit, Geometry* geometry) {
    constexpr uint8_t kPresent = 0x8F;
    const uint32_t entry = EXTCFG_FLOPPY_DRIVES + 8 * unit;
    const uint8_t status = ExtCfg_Read8(entry);
    *geometry = {ExtCfg_Read8(entry + 4), ExtCfg_Read8(entry + 2), ExtCfg_Read8(entry + 3)};
    if (geometry->cylinders == 0 || geometry->heads == 0 || geometry->sectors == 0) {
        *geometry = kUsualGeometry;
    }
    return platform.hasFloppyController && (status == 0 ? unit == 0 : status == kPresent);
}

// Systems learn there which drives exist.
void WriteCMOS(uint8_t types) {
    constexpr uint8_t kTypes = 0x10, kChecksum = 0x2E;
    CMOS_Write(kTypes, types);
    uint16_t sum = 0;
    for (uint8_t index = kTypes; index < kChecksum; index++) {
        sum += CMOS_Read(index);
    }
    CMOS_Write(kChecksum, sum >> 8);
    CMOS_Write(kChecksum + 1, sum);
}

}  // namespace

void Floppy_Probe() {
    constexpr uint8_t kType1440KiB = 4;
    uint8_t types = 0;
    for (uint8_t unit = 0; unit < kDrives; unit++) {
        if (Geometry geometry; FindDrive(unit, &geometry)) {
            types |= kType1440KiB << (unit == 0 ? 4 : 0);
            Drives_Add({.kind = DriveKind::Floppy,
                        .unit = unit,
                        .blockBytes = kSectorBytes,
                        .blocks = uint32_t{geometry.cylinders} * geometry.heads * geometry.sectors,
                        .geometry = geometry,
                        .transfer = Transfer});
        }
    }
    WriteCMOS(types);
    if (types != 0) {
        Reset();
    }
}
