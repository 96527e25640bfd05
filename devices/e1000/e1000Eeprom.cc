// The EEPROM's image, the settings in it, and the Microwire and SPI protocols.
#include "devices/e1000/e1000Eeprom.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <utility>

#include "devices/e1000/e1000Regs.h"
#include "devices/pci/pciRegs.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"

namespace {

using Wire = E1000EepromWire;

// ---- The image ---------------------------------------------------------------------------------

constexpr size_t kChecksumWord = 0x3F;
// UpdateChecksum picks the last word so that words 0 to 0x3F add up to this, modulo 0x10000.
constexpr uint16_t kSumOfWords = 0xBABA;
constexpr size_t kMicrowireWords = 256;
constexpr uint16_t kErased = 0xFFFF;

// clang-format off
constexpr uint16_t k82545Image[kChecksumWord + 1] = {
    0x0000, 0x0000, 0x0000, 0x0420, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0x0000, 0x0000, 0x4603, 0x0750, kPCIVendorSystem, 0x100F, kPCIVendorIntel, 0x0168,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0xDFDE, 0x7861, 0x280C, 0x0000, 0x00C8, 0xFFFF, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0x0602,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0x0000,
};
// The device and subsystem ids are zero here because E1000eEepromCreate fills them in. The
// vendor's word stays erased: E1000EepromQuery answers for it without looking here. The last word
// is set by UpdateChecksum.
constexpr uint16_t k82574Image[kChecksumWord + 1] = {
    0x0000, 0x0000, 0x0000, 0x0420, 0xF746, 0x1080, 0xFFFF, 0xFFFF,
    0x0000, 0x0000, 0x0263, 0x0000, 0x0000, 0x0000, 0xFFFF, 0x0058,
    0x0000, 0x2001, 0x7E94, 0xFFFF, 0x1000, 0x0048, 0x0000, 0x2704,
    0x6CC9, 0x3150, 0x070E, 0x460B, 0x2D84, 0x0140, 0xF000, 0x0706,
    0x6000, 0x0100, 0x1408, 0xFFFF, 0x4801, 0x0000, 0x0000, 0x0000,
    0x0004, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0x0000, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0x0000,
};
// clang-format on

struct Place {
    uint8_t word;
    // The bits must form one unbroken run, since Store shifts a value by the number of zeros below
    // the lowest of them.
    uint16_t bits;  // 0: the model has no such setting
};
constexpr Place kNone = {};

// Of the 82574 only.
constexpr Place kFlashPresent = {0x0F, 0x1000};
constexpr Place kROMWindowCode = {0x21, 0x7000};
constexpr Place kNoROMWindow = {0x21, 0x0080};

// The model's numeric value picks the column: first the 82545, then the 82574. A new setting needs
// a row here before it can be passed to PlaceOf, which uses the row it finds without a test for
// the end of the table.
constexpr struct {
    E1000Setting setting;
    Place places[2];  // by model
} kSettings[] = {
    {E1000Setting::PowerManagement, {{0x0A, 0x0008}, {0x0A, 0x0008}}},
    {E1000Setting::APMEnable, {{0x24, 0x0400}, {0x24, 0x0400}}},
    {E1000Setting::APMAssertsPME, {{0x0F, 0x8000}, {0x0F, 0x8000}}},
    {E1000Setting::FullDuplex, {{0x0A, 0x0400}, {0x0A, 0x0400}}},
    {E1000Setting::ForceSpeed, {{0x0A, 0x0800}, {0x0A, 0x0800}}},
    {E1000Setting::AutoSpeedDetect, {{0x0F, 0x4000}, kNone}},
    {E1000Setting::LoadDeviceId, {{0x0A, 0x0001}, {0x0A, 0x0001}}},
    {E1000Setting::LoadSubsystemIds, {{0x0A, 0x0002}, {0x0A, 0x0002}}},
    {E1000Setting::VendorId, {{0x0E, 0xFFFF}, kNone}},
    {E1000Setting::DeviceId, {{0x0D, 0xFFFF}, {0x0D, 0xFFFF}}},
    {E1000Setting::SubsystemVendorId, {{0x0C, 0xFFFF}, {0x0C, 0xFFFF}}},
    {E1000Setting::SubsystemId, {{0x0B, 0xFFFF}, {0x0B, 0xFFFF}}},
    {E1000Setting::PowerInD0, {{0x22, 0xFF00}, {0x22, 0xFF00}}},
    {E1000Setting::PowerInD3, {{0x22, 0x00FF}, {0x22, 0x000F}}},
    {E1000Setting::NoFlash, {{0x24, 0x0800}, {0x21, 0x8000}}},
    {E1000Setting::FlashSizeCode, {{0x0F, 0x0600}, {0x0F, 0x0F00}}},
    {E1000Setting::ControlPinDirections, {{0x20, 0x0300}, kNone}},
    {E1000Setting::ExtendedPinDirections, {{0x20, 0xC000}, kNone}},
    {E1000Setting::ExtendedPinValues, {{0x20, 0x00C0}, kNone}},
    {E1000Setting::IPv4AddressValid, {{0x23, 0x0040}, kNone}},
    {E1000Setting::IPv6AddressValid, {{0x23, 0x0080}, kNone}},
    {E1000Setting::LinkReset, {{0x0A, 0x0200}, kNone}},
    {E1000Setting::PMEClock, {{0x0A, 0x0004}, kNone}},
    {E1000Setting::MSIDisable, {{0x0F, 0x0080}, kNone}},
    {E1000Setting::Bus64Bit, {{0x0F, 0x0008}, kNone}},
    {E1000Setting::Bus133MHz, {{0x0F, 0x0040}, kNone}},
    {E1000Setting::LargeReads, {{0x0F, 0x0010}, kNone}},
    {E1000Setting::CumulativeReads, {{0x0F, 0x0020}, kNone}},
    {E1000Setting::CommonPower, {{0x12, 0x00FF}, kNone}},
    {E1000Setting::LEDControl, {{0x2F, 0xFFFF}, kNone}},
    {E1000Setting::MaxPayloadSize, {kNone, {0x1A, 0x0100}}},
    {E1000Setting::L0sLatency, {kNone, {0x18, 0x01C0}}},
    {E1000Setting::L1Latency, {kNone, {0x18, 0x0E00}}},
    {E1000Setting::Revision, {kNone, {0x1E, 0x00FF}}},
    {E1000Setting::MultipleRequests, {kNone, {0x24, 0x4000}}},
    {E1000Setting::LED1Control, {kNone, {0x1C, 0x00FF}}},
    {E1000Setting::LED0And2Control, {kNone, {0x1F, 0xFFFF}}},
};

Place PlaceOf(const E1000Eeprom& eeprom, E1000Setting setting) {
    const auto row = std::ranges::find(kSettings, setting, [](auto& r) { return r.setting; });
    const Place place = row->places[static_cast<int>(eeprom.model)];
    // A setting that the model lacks stops here. Otherwise Store would change nothing without a
    // sign, and a query would read word 0, which holds part of the MAC address.
    VERIFY(place.bits != 0);
    return place;
}

// Replaces the bits of one place and keeps the rest of the word. A value too large for the place
// loses its upper bits. With bits 0x0600 and value 2, the word 0x0168 becomes 0x0568. The checksum
// is stale afterwards, so callers end a run of stores with UpdateChecksum.
void Store(E1000Eeprom* eeprom, Place place, uint32_t value) {
    uint16_t& word = eeprom->words[place.word];
    word = (word & ~place.bits) | (value << std::countr_zero(place.bits) & place.bits);
}
void Store(E1000Eeprom* eeprom, E1000Setting setting, uint32_t value) {
    Store(eeprom, PlaceOf(*eeprom, setting), value);
}

void UpdateChecksum(E1000Eeprom* eeprom) {
    const auto first = eeprom->words.begin();
    // The sum is an int, which 63 words can't overflow, and the store keeps the low 16 bits of the
    // difference. For a sum of 0x1BABB the word becomes 0xFFFF; together they give 0x2BABA, whose
    // low half is 0xBABA.
    eeprom->words[kChecksumWord] = kSumOfWords - std::accumulate(first, first + kChecksumWord, 0);
}

// The flash has 1 << (code + shift) bytes.
constexpr uint32_t k82545FlashShift = 16;
// For 0x20000 bytes, which is 1 << 17, the 82574's code is 10 while the 82545's is 1.
constexpr uint32_t k82574FlashShift = 7;
// The 82545's code has two bits, so its largest value, 3, gives 1 << 19, which is this size.
constexpr uint32_t kMaxFlashSize = 0x80000;

// ---- The protocols -----------------------------------------------------------------------------

constexpr uint32_t kBusySteps = 4;
constexpr uint16_t kWordBits = 16;
constexpr uint16_t kByteBits = 8;

// Two bits of opcode above eight of address; opcode 0 takes two more from the address.
constexpr uint16_t kMicrowireCommandBits = 10;
constexpr uint32_t kMicrowireOpcode = 0x300;
// Covers the opcode and the two address bits below it. DecodeMicrowire applies it when the opcode
// is 0, so the result is one of the four commands from 0x000 to 0x0C0.
constexpr uint32_t kMicrowireLongOpcode = 0x3C0;
constexpr uint32_t kMicrowireAddress = 0xFF;
// Microwire writes below this word are logged and dropped, which keeps the MAC address and the ids
// as the host set them. Words from here up to the checksum are stored.
constexpr uint32_t kFirstWriteableWord = 0x30;
// The values are the command's ten bits with the address masked off, so that DecodeMicrowire can
// cast what it has masked. The seven values are all that it can yield.
enum MicrowireCommand : uint32_t {
    MICROWIRE_EWDS = 0x000,
    MICROWIRE_WRAL = 0x040,
    MICROWIRE_ERAL = 0x080,
    MICROWIRE_EWEN = 0x0C0,
    MICROWIRE_WRITE = 0x100,
    MICROWIRE_READ = 0x200,
    MICROWIRE_ERASE = 0x300,
};

constexpr uint16_t kSPIAddressBits = 24;
constexpr uint32_t kJEDECId = 0xEF3011;
constexpr uint32_t kSPIDeviceId = 0xEF10;
enum SPIOpcode : uint8_t {
    SPI_PROGRAM = 0x02,
    SPI_READ = 0x03,
    SPI_WRDI = 0x04,
    SPI_WREN = 0x06,
    SPI_CHIP_ERASE = 0x60,
    SPI_READ_ID = 0x90,
    SPI_READ_JEDEC_ID = 0x9F,
};

uint32_t complaints = 0;  // a guest can repeat each of them without end

// Ends the report of an earlier write, so that the output pin carries data again. It also cuts
// short a busy time that still runs. The address and opcode registers were cleared when the chip
// was selected.
void BeginCommand(Wire* wire) {
    wire->reportBusyStatus = wire->dataOut = false;
    wire->busy = 0;
    wire->state = Wire::OPCODE;
}

// From here on E1000EepromClock drives the output pin from the busy count: low while it runs, high
// once it is 0. The call that starts it takes the first step, so the count of 4 stands at 3 when
// that call returns, and three more calls end it.
void BeginBusy(Wire* wire) {
    wire->state = Wire::BUSY;
    wire->busy = kBusySteps;
    wire->reportBusyStatus = true;
}

// For SEND the data must be lined up with the bit that SendBit takes first: bit 15 for Microwire,
// bit 31 for SPI. For RECEIVE it starts at 0 and fills from the right.
void BeginData(Wire* wire, Wire::State state, uint32_t data, uint16_t bits) {
    wire->state = state;
    wire->dataReg = data;
    wire->dataBits = bits;
}

void SendBit(Wire* wire) {
    // Once all bits are out, further clocks leave the last one on the pin.
    if (wire->dataBits != 0) {
        wire->dataOut = (wire->dataReg >> (wire->spi ? 31 : 15) & 1) != 0;
        wire->dataReg <<= 1;
        wire->dataBits--;
    }
}

// True when that was the last bit.
bool ReceiveBit(Wire* wire, bool bit) {
    // Keeps the count from wrapping below 0. FinishMicrowireWrite can leave the state at RECEIVE
    // with no bits due, and clocks that follow must not finish the write again.
    if (wire->dataBits == 0) {
        return false;
    }
    wire->dataReg = wire->dataReg << 1 | bit;
    return --wire->dataBits == 0;
}

// The short commands have a nonzero opcode, and what follows it is address: 0x2A5 gives 0x200,
// READ, for address 0xA5. With opcode 0 the next two bits tell the command: 0x0C5 gives 0x0C0,
// EWEN.
MicrowireCommand DecodeMicrowire(const Wire& wire) {
    const uint32_t opcode = wire.addrReg & kMicrowireOpcode;
    return static_cast<MicrowireCommand>(opcode != 0 ? opcode
                                                     : wire.addrReg & kMicrowireLongOpcode);
}

void StartMicrowireCommand(Wire* wire) {
    // The mask keeps the address within 256 words, the size E1000EepromCreate gives the memory,
    // even if the register was loaded from a checkpoint.
    const uint32_t address = wire->addrReg & kMicrowireAddress;
    const MicrowireCommand command = DecodeMicrowire(*wire);
    switch (command) {
        case MICROWIRE_READ:
            BeginData(wire, Wire::SEND, LoadLittleEndian<uint16_t>(&wire->data[2 * address]),
                      kWordBits);
            // The pin is low after the last address bit, which is Microwire's dummy bit. The next
            // rising clock puts bit 15 of the word there.
            wire->dataOut = false;
            break;
        case MICROWIRE_WRITE:
        case MICROWIRE_WRAL:
            // A write to all words takes its 16 bits too, although it is dropped in the end.
            // addrReg keeps the command meanwhile, and FinishMicrowireWrite decodes it again.
            BeginData(wire, Wire::RECEIVE, 0, kWordBits);
            break;
        case MICROWIRE_ERASE:
            WarningThrottled(&complaints, "E1000EEPROM: EEPROM: got erase for addr: 0x%08x\n",
                             address);
            WarningThrottled(&complaints, "E1000EEPROM: ignoring erase\n");
            // The erase changes nothing, but a driver waits for the pin to go high after it, so
            // the busy time must run all the same.
            BeginBusy(wire);
            break;
        case MICROWIRE_ERAL:
            LogThrottled(&complaints, "E1000EEPROM: ignoring erase all\n");
            BeginBusy(wire);
            break;
        case MICROWIRE_EWEN:
        case MICROWIRE_EWDS:
            // The enable outlasts the command: selecting the chip again doesn't clear it, so one
            // EWEN serves for several writes until EWDS.
            wire->writeEnabled = command == MICROWIRE_EWEN;
            wire->state = Wire::DONE;
            break;
    }
}

void LogWriteNotAllowed() { LogThrottled(&complaints, "E1000EEPROM: write while not allowed\n"); }

void FinishMicrowireWrite(Wire* wire) {
    const uint32_t address = wire->addrReg & kMicrowireAddress;
    const auto value = static_cast<uint16_t>(wire->dataReg);
    if (DecodeMicrowire(*wire) == MICROWIRE_WRAL) {
        LogThrottled(&complaints, "E1000EEPROM: got write all: 0x%04x\n", value);
        if (wire->writeEnabled) {
            LogThrottled(&complaints, "E1000EEPROM: ignoring write all of 0x%04x\n", value);
        } else {
            LogThrottled(&complaints, "E1000EEPROM: write all while not allowed\n");
        }
    } else if (address > kChecksumWord) {
        // Addresses past the checksum word get no busy time: the pin stays low, and the state
        // stays at RECEIVE until the chip is selected anew.
        return;
    } else if (!wire->writeEnabled) {
        LogWriteNotAllowed();
    } else if (address < kFirstWriteableWord) {
        LogThrottled(&complaints, "E1000EEPROM: ignoring write of 0x%04x to addr 0x%02x\n", value,
                     address);
    } else {
        LogThrottled(&complaints, "E1000EEPROM: EEPROM write of 0x%04x to addr 0x%02x\n", value,
                     address);
        // The data is a view of the image's own words, so E1000EepromRead and the settings show
        // the new value at once. The checksum isn't adjusted; a guest that changes a word has to
        // write word 0x3F as well.
        StoreLittleEndian(&wire->data[2 * address], value);
    }
    // Refused and ignored writes come here too, so that a driver's wait for the ready signal ends.
    BeginBusy(wire);
}

void ClockMicrowire(Wire* wire, bool bit) {
    switch (wire->state) {
        case Wire::IDLE:
            // A command begins with a 1 bit, which isn't part of the ten that follow. Zeros
            // clocked in before it are skipped.
            if (bit) {
                BeginCommand(wire);
            }
            break;
        case Wire::OPCODE:
            wire->addrReg = wire->addrReg << 1 | bit;
            if (++wire->addrBits == kMicrowireCommandBits) {
                StartMicrowireCommand(wire);
            }
            break;
        case Wire::RECEIVE:
            if (ReceiveBit(wire, bit)) {
                FinishMicrowireWrite(wire);
            }
            break;
        case Wire::SEND:
            SendBit(wire);
            break;
    }
}

// The first bit is on the pin before the next clock.
void SendSPI(Wire* wire, uint32_t value, uint16_t bits) {
    // Moves the value's top bit to bit 31, where SendBit looks for SPI: 0xEF10 with 16 bits
    // becomes 0xEF100000. The count must be from 1 to 32, since a shift by 32 is undefined.
    BeginData(wire, Wire::SEND, value << (32 - bits), bits);
    SendBit(wire);
}

void StartSPICommand(Wire* wire) {
    switch (wire->opcodeReg) {
        case SPI_READ:
        case SPI_PROGRAM:
        case SPI_READ_ID:
            wire->state = Wire::ADDRESS;
            break;
        case SPI_WRDI:
        case SPI_WREN:
            // Where the memory isn't writeable, WREN leaves the enable off, so that a later
            // program or erase is refused.
            wire->writeEnabled = wire->opcodeReg == SPI_WREN && wire->dataWriteable;
            wire->state = Wire::DONE;
            break;
        case SPI_CHIP_ERASE:
            // The erase uses up the enable, so another one needs its own WREN. Without the enable
            // the data stays and no busy time is reported.
            if (std::exchange(wire->writeEnabled, false)) {
                std::ranges::fill(wire->data, static_cast<uint8_t>(kErased));
                BeginBusy(wire);
            }
            break;
        case SPI_READ_JEDEC_ID:
            SendSPI(wire, kJEDECId, 3 * kByteBits);
            break;
        default:
            LogThrottled(&complaints, "E1000EEPROM: unrecognized opcode: 0x%08x\n",
                         wire->opcodeReg);
    }
}

void FinishSPIAddress(Wire* wire) {
    // An address has 24 bits and can lie past the memory, or the memory may have no data at all.
    // Reads there give 0, and a program goes to DONE, where its data bits are ignored.
    const bool within = wire->addrReg < wire->data.size();
    if (wire->opcodeReg == SPI_READ) {
        SendSPI(wire, within ? wire->data[wire->addrReg] : 0, kByteBits);
    } else if (wire->opcodeReg == SPI_READ_ID) {
        SendSPI(wire, kSPIDeviceId, kWordBits);
    } else {
        BeginData(wire, within ? Wire::RECEIVE : Wire::DONE, 0, kByteBits);
    }
}

void ClockSPI(Wire* wire, bool bit) {
    switch (wire->state) {
        case Wire::IDLE:
            // Unlike Microwire, SPI has no start bit: the first bit after the select is already
            // the opcode's top bit, so it must fall through to be taken.
            BeginCommand(wire);
            [[fallthrough]];
        case Wire::OPCODE:
            wire->opcodeReg = wire->opcodeReg << 1 | bit;
            if (++wire->opcodeBits == kByteBits) {
                StartSPICommand(wire);
            }
            break;
        case Wire::ADDRESS:
            wire->addrReg = wire->addrReg << 1 | bit;
            if (++wire->addrBits == kSPIAddressBits) {
                FinishSPIAddress(wire);
            }
            break;
        case Wire::RECEIVE:
            if (!ReceiveBit(wire, bit)) {
                break;
            }
            // The address may come from a checkpoint.
            if (wire->writeEnabled && wire->addrReg < wire->data.size()) {
                // The new byte replaces the old one whole, so a program here can also turn 0 bits
                // into 1 without an erase before it.
                wire->data[wire->addrReg] = static_cast<uint8_t>(wire->dataReg);
            } else {
                LogWriteNotAllowed();
            }
            BeginBusy(wire);
            break;
        case Wire::SEND:
            SendBit(wire);
            break;
    }
}

// Microwire's registers are saved with 16 bits.
void CheckpointWireRegister(CheckpointState* state, const Wire& wire, const char* name,
                            uint32_t* value) {
    auto narrow = static_cast<uint16_t>(*value);
    if (wire.spi) {
        Checkpoint_Uint32(state, name, value);
    } else if (Checkpoint_Uint16(state, name, &narrow)) {
        *value = narrow;
    }
}

}  // namespace

// Takes the levels of the three input pins and returns that of the output pin, which reads low
// while the chip isn't selected. Edges are found against the levels of the last call. The select
// is handled before the clock, so a call that raises both resets the command and then takes its
// first bit.
bool E1000EepromClock(Wire* wire, bool chipSelect, bool clock, bool dataIn) {
    if (chipSelect && !wire->lastCS) {
        // Drops a data bit left from the last command, but keeps the ready level if a write is
        // being reported.
        wire->dataOut &= wire->reportBusyStatus;
        wire->opcodeReg = wire->opcodeBits = 0;
        wire->addrReg = wire->addrBits = 0;
        // The busy count isn't reset here, so a driver can select the chip again and watch the pin
        // for the end of its write.
        BeginData(wire, Wire::IDLE, 0, 0);
    }
    if (chipSelect && clock && !wire->lastSK) {
        (wire->spi ? ClockSPI : ClockMicrowire)(wire, dataIn);
    }
    // The levels are kept even while the chip isn't selected. Otherwise a clock that was already
    // high at the select would count as a rising edge.
    wire->lastCS = chipSelect;
    wire->lastSK = clock;
    wire->lastDI = dataIn;
    // Drivers select the memory anew before they wait for it, so the count goes on in any state.
    if (wire->busy != 0 && --wire->busy == 0 && wire->state == Wire::BUSY) {
        // Only a state still at BUSY moves on. If the chip has been selected anew, the state is
        // that of the next command, and DONE would make it ignore the bits to come.
        wire->state = Wire::DONE;
    }
    if (wire->reportBusyStatus) {
        wire->dataOut = wire->busy == 0;
    }
    return chipSelect && wire->dataOut;
}

// True if the caller got the lock, false if it was held already. It is a mere flag:
// E1000EepromClock doesn't look at it.
bool E1000EepromLock(Wire* wire) { return !std::exchange(wire->locked, true); }
void E1000EepromUnlock(Wire* wire) { wire->locked = false; }

E1000Eeprom E1000EepromCreate(const E1000EepromSettings& settings) {
    E1000Eeprom eeprom = {E1000Model::E1000, {std::begin(k82545Image), std::end(k82545Image)}};
    // Must come before the view of the words is taken below, since growing the vector can move its
    // storage.
    eeprom.words.resize(kMicrowireWords, kErased);
    const uint32_t size =
        std::bit_ceil(std::clamp(settings.optionROMSize, 1u << k82545FlashShift, kMaxFlashSize));
    // The size is rounded up to a power of two: an option ROM of 0x18000 bytes gets 0x20000, code
    // 1. Without a ROM the clamp gives code 0, and NoFlash says that there is no flash.
    Store(&eeprom, E1000Setting::FlashSizeCode, std::countr_zero(size) - k82545FlashShift);
    Store(&eeprom, E1000Setting::NoFlash, settings.optionROMSize == 0);
    Store(&eeprom, E1000Setting::PowerManagement, settings.wakeOnPacket);
    Store(&eeprom, E1000Setting::MSIDisable, settings.msiDisabled);
    UpdateChecksum(&eeprom);
    // The view points into the vector's storage. Moving the struct keeps it valid, but resizing
    // the words would not, and a copy would still view the words of the first.
    eeprom.wire.data = {reinterpret_cast<uint8_t*>(eeprom.words.data()), 2 * kMicrowireWords};
    eeprom.wire.dataWriteable = true;
    return eeprom;
}

E1000Eeprom E1000eEepromCreate(const E1000EepromSettings& settings) {
    constexpr uint32_t kMinFlashSize = 0x20000;
    constexpr uint32_t kROMWindowCodeOffset = 3;  // gives a window as large as the flash
    E1000Eeprom eeprom = {E1000Model::E1000e, {std::begin(k82574Image), std::end(k82574Image)}};
    // The size is rounded down here, not up as for the 82545: 0x30000 bytes give 0x20000. The
    // clamp comes first, so a ROM of 0 must be told apart beforehand.
    const bool hasFlash = settings.optionROMSize != 0;
    const uint32_t size =
        std::bit_floor(std::clamp(settings.optionROMSize, kMinFlashSize, kMaxFlashSize));
    const uint32_t code = hasFlash ? std::countr_zero(size) - k82574FlashShift : 0;
    Store(&eeprom, E1000Setting::FlashSizeCode, code);
    // The place holds three bits, and Store cuts the sum to fit: code 10 gives 13, stored as 5,
    // and code 12 gives 15, stored as 7.
    Store(&eeprom, kROMWindowCode, code + kROMWindowCodeOffset);
    // This and the next two places state the same fact, the last two in the negative, and must
    // agree.
    Store(&eeprom, kFlashPresent, hasFlash);
    Store(&eeprom, kNoROMWindow, !hasFlash);
    Store(&eeprom, E1000Setting::NoFlash, !hasFlash);
    Store(&eeprom, E1000Setting::PowerManagement, settings.wakeOnPacket);
    Store(&eeprom, E1000Setting::APMEnable, settings.wakeOnPacket);
    Store(&eeprom, E1000Setting::DeviceId, settings.deviceId);
    Store(&eeprom, E1000Setting::SubsystemVendorId, settings.subsystemVendorId);
    Store(&eeprom, E1000Setting::SubsystemId, settings.subsystemId);
    UpdateChecksum(&eeprom);
    // The wire has no data yet. While that is so, E1000EepromCheckpoint leaves out the wire's
    // registers.
    eeprom.wire.spi = true;
    return eeprom;
}

void E1000EepromSetMac(E1000Eeprom* eeprom, const MACAddress& address) {
    // The address fills words 0 to 2 in byte order, so on a little-endian host its first byte is
    // the low half of word 0: an address that begins 00:0C gives 0x0C00.
    memcpy(eeprom->words.data(), address.data(), address.size());
    UpdateChecksum(eeprom);
}

MACAddress E1000EepromGetMac(const E1000Eeprom& eeprom) {
    return Eth_LoadAddress(reinterpret_cast<const uint8_t*>(eeprom.words.data()));
}

uint16_t E1000EepromRead(const E1000Eeprom& eeprom, uint32_t address) {
    return address < eeprom.words.size() ? eeprom.words[address] : 0;
}

// Stores the word as it is: it doesn't adjust the checksum, and it knows no protected words as the
// Microwire path does.
bool E1000EepromWrite(E1000Eeprom* eeprom, uint32_t address, uint16_t value) {
    if (address >= eeprom->words.size()) {
        return false;
    }
    eeprom->words[address] = value;
    return true;
}

uint16_t E1000EepromQuery(const E1000Eeprom& eeprom, E1000Setting setting) {
    // The 82574 has these two wired.
    if (eeprom.model == E1000Model::E1000e && setting == E1000Setting::VendorId) {
        return kPCIVendorIntel;
    }
    if (eeprom.model == E1000Model::E1000e && setting == E1000Setting::AutoSpeedDetect) {
        return 0;
    }
    const Place place = PlaceOf(eeprom, setting);
    return static_cast<uint16_t>(E1000_Field(eeprom.words[place.word], place.bits));
}

uint32_t E1000EepromGetFlashSize(const E1000Eeprom& eeprom) {
    // Has to be asked first, since a size code of 0 is a valid size: without this test an 82545
    // with no flash would report 0x10000 bytes.
    if (E1000EepromQuery(eeprom, E1000Setting::NoFlash) != 0) {
        return 0;
    }
    // Code 1 on the 82545 and code 10 on the 82574 both give 1 << 17, or 0x20000 bytes.
    return 1u << (E1000EepromQuery(eeprom, E1000Setting::FlashSizeCode) +
                  (eeprom.model == E1000Model::E1000 ? k82545FlashShift : k82574FlashShift));
}

void E1000EepromCheckpoint(CheckpointState* state, E1000Eeprom* eeprom, E1000TableFormat format) {
    std::vector<uint16_t>& words = eeprom->words;
    // Both formats use the same name but differ in layout, so the caller must ask for the one the
    // checkpoint was written in. The number of words isn't saved; the image must have been created
    // first.
    if (format == E1000TableFormat::Blocks) {
        Checkpoint_Block(state, "eeprom.data", words.data(), std::span(words).size_bytes());
    } else {
        for (size_t i = 0; i < words.size(); i++) {
            Checkpoint_Uint16(state, {"eeprom.data", i}, &words[i]);
        }
    }
    Wire& wire = eeprom->wire;
    // With no memory on the wire its registers mean nothing. Where there is one, only its
    // registers are saved below; data that lies outside the words is not.
    if (wire.data.empty()) {
        return;
    }
    Checkpoint_Uint32(state, "eeprom.runtime.busy", &wire.busy);
    Checkpoint_Bool(state, "eeprom.runtime.lastCS", &wire.lastCS);
    Checkpoint_Bool(state, "eeprom.runtime.lastSK", &wire.lastSK);
    Checkpoint_Bool(state, "eeprom.runtime.lastDI", &wire.lastDI);
    Checkpoint_Bool(state, "eeprom.runtime.DO", &wire.dataOut);
    Checkpoint_Bool(state, "eeprom.runtime.writeEnabled", &wire.writeEnabled);
    Checkpoint_Bool(state, "eeprom.runtime.reportBusyStatus", &wire.reportBusyStatus);
    // Microwire keeps its opcode in the address register, so these two fields are left out for it.
    if (wire.spi) {
        Checkpoint_Uint8(state, "eeprom.runtime.opcodeReg", &wire.opcodeReg);
        Checkpoint_Uint8(state, "eeprom.runtime.opcodeBits", &wire.opcodeBits);
    }
    CheckpointWireRegister(state, wire, "eeprom.runtime.addrReg", &wire.addrReg);
    Checkpoint_Uint16(state, "eeprom.runtime.addrBits", &wire.addrBits);
    CheckpointWireRegister(state, wire, "eeprom.runtime.dataReg", &wire.dataReg);
    Checkpoint_Uint16(state, "eeprom.runtime.dataBits", &wire.dataBits);
    // A loaded state isn't checked. The clock functions do nothing in a state that they don't
    // list, and the next select sets it to IDLE.
    Checkpoint_Uint16(state, "eeprom.runtime.stateMachine", &wire.state);
    Checkpoint_Bool(state, "eeprom.runtime.eepromLocked", &wire.locked);
}
