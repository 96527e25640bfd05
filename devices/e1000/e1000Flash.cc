// The flash of an e1000 adapter with its boot ROM, and the registers that reach it and the EEPROM.
#include <algorithm>
#include <bit>
#include <cstring>

#include "devices/e1000/e1000Int.h"
#include "devices/firmware/oprom.h"
#include "lib/log/log.h"

namespace {

// Programming can only clear bits, so an erased byte is all ones. The same value answers ROM reads
// beyond the end of the flash.
constexpr uint8_t kErased = 0xFF;

// The 82574 keeps its configuration in the flash, in front of the ROM.
constexpr uint32_t k82574ROMOffset = 0x2000;
constexpr size_t kSecondBankSignature = 0x1025;  // 0: the first bank counts

uint32_t ROMOffset(const E1000Adapter& adapter) {
    return adapter.IsExpress() ? k82574ROMOffset : 0;
}

// Copies the configuration words to the start of the flash, where the 82574's serial wire finds
// them; EERD and EEWR go on using the words themselves. The flash must hold the whole image and
// reach past kSecondBankSignature.
void MirrorEeprom(E1000Adapter* adapter) {
    const std::span words(adapter->eeprom.words);
    memcpy(adapter->flash.data.data(), words.data(), words.size_bytes());
    adapter->flash.data[kSecondBankSignature] = 0;
}

// ---- The 82545EM's parallel flash --------------------------------------------------------------

constexpr uint32_t kFirstCommandAddress = 0x5555;
constexpr uint32_t kSecondCommandAddress = 0x2AAA;
constexpr uint32_t kSmallestFlash = 0x10000;

enum FlashCommand : uint8_t {
    FLASH_CHIP_ERASE = 0x10,
    FLASH_SECTOR_ERASE = 0x30,
    FLASH_LOCK_BOOT_BLOCK = 0x40,
    FLASH_UNLOCK_2 = 0x55,
    FLASH_ERASE_SETUP = 0x80,
    FLASH_IDENTIFY = 0x90,
    FLASH_PROGRAM = 0xA0,
    FLASH_UNLOCK_1 = 0xAA,
    FLASH_READ_ARRAY = 0xF0,
};

using F = E1000Flash;
// A write that matches no row leaves the state alone. Programming takes 0xAA at 0x5555, 0x55 at
// 0x2AAA, 0xA0 at 0x5555, then the byte at its own address; an erase needs the unlocking pair both
// before and after 0x80. The final write of either has no row, because Execute carries it out.
constexpr struct {
    F::State from;
    FlashCommand command;
    uint32_t address;
    F::State to;
} kTransitions[] = {
    {F::READ_ARRAY, FLASH_UNLOCK_1, kFirstCommandAddress, F::UNLOCKED_ONCE},
    {F::UNLOCKED_ONCE, FLASH_UNLOCK_2, kSecondCommandAddress, F::UNLOCKED},
    {F::UNLOCKED, FLASH_READ_ARRAY, kFirstCommandAddress, F::READ_ARRAY},
    {F::UNLOCKED, FLASH_PROGRAM, kFirstCommandAddress, F::PROGRAM},
    {F::UNLOCKED, FLASH_IDENTIFY, kFirstCommandAddress, F::IDENTIFY},
    {F::UNLOCKED, FLASH_ERASE_SETUP, kFirstCommandAddress, F::ERASE_SETUP},
    {F::IDENTIFY, FLASH_UNLOCK_1, kFirstCommandAddress, F::UNLOCKED_ONCE},
    {F::ERASE_SETUP, FLASH_UNLOCK_1, kFirstCommandAddress, F::ERASE_UNLOCKED_ONCE},
    {F::ERASE_UNLOCKED_ONCE, FLASH_UNLOCK_2, kSecondCommandAddress, F::ERASE_UNLOCKED},
    {F::ERASE_UNLOCKED, FLASH_LOCK_BOOT_BLOCK, kFirstCommandAddress, F::READ_ARRAY},
};

// A boot block of 16 KB, two sectors of 8 KB and one of 32 KB; from there on 64 KB each.
uint32_t SectorSizeAt(uint32_t address) {
    return address < 0x4000    ? 0x4000
           : address < 0x8000  ? 0x2000
           : address < 0x10000 ? 0x8000
                               : 0x10000;
}

// True when the byte has completed a command.
bool Execute(E1000Flash* flash, uint32_t address, uint8_t byte) {
    const bool erases = flash->state == F::ERASE_UNLOCKED;
    // In this state whatever byte comes is data, even one that equals a command. That is why
    // WriteParallel calls Execute before it looks at the table. Bits only go from 1 to 0: 0x3C
    // written over 0xF0 leaves 0x30.
    if (flash->state == F::PROGRAM) {
        flash->data[address] &= byte;
    } else if (erases && byte == FLASH_CHIP_ERASE && address == kFirstCommandAddress) {
        std::ranges::fill(flash->data, kErased);
    } else if (erases && byte == FLASH_SECTOR_ERASE && flash->data.size() != kSmallestFlash) {
        const uint32_t size = SectorSizeAt(address);
        // Each region begins at a multiple of its sector size, so rounding down finds the sector:
        // for 0x6123 the size is 0x2000, 0x6123 / 0x2000 is 3, and 0x6000 to 0x7FFF is erased.
        std::fill_n(&flash->data[address / size * size], size, kErased);
    } else {
        return flash->state == F::IDENTIFY && byte == FLASH_READ_ARRAY;
    }
    return true;
}

void WriteParallel(E1000Flash* flash, uint32_t address, uint8_t byte) {
    if (Execute(flash, address, byte)) {
        flash->state = F::READ_ARRAY;
        return;
    }
    for (const auto& transition : kTransitions) {
        if (transition.from == flash->state && transition.command == byte &&
            transition.address == address) {
            flash->state = transition.to;
            return;
        }
    }
}

uint8_t ReadIdentity(const E1000Flash& flash, uint32_t address) {
    constexpr uint8_t kManufacturer = 0x1F;
    constexpr uint8_t kDeviceCodes[] = {0x03, 0x05, 0x07, 0x13};  // 64 to 512 KB
    constexpr uint8_t kAdditionalCode = 0x0F;
    // Relies on a flash of 64, 128, 256 or 512 KB, which give 0 to 3: 128 KB is twice the
    // smallest, so the index is 1 and the device code 0x05.
    const int sizeCode = std::countr_zero(flash.data.size() / kSmallestFlash);
    const uint8_t identity[] = {kManufacturer, kDeviceCodes[sizeCode], 0,
                                sizeCode == 0 ? uint8_t{0} : kAdditionalCode};
    return address < std::size(identity) ? identity[address] : 0;
}

// ---- Serial interfaces -------------------------------------------------------------------------

constexpr uint32_t kSerialInputs = E1000_SERIAL_SK | E1000_SERIAL_CS | E1000_SERIAL_DI;

// Both ports drive the one wire with the same pin bits; they differ in register, handshake bits
// and the polarity of chip select.
struct SerialPort {
    E1000Register offset;
    uint32_t request;
    uint32_t grant;
    bool selectsWhenLow;
};
constexpr SerialPort kEepromPort = {E1000_EECD, E1000_EECD_REQ, E1000_EECD_GNT, false};
constexpr SerialPort kFlashPort = {E1000_FLA, E1000_FLA_REQ, E1000_FLA_GNT, true};

bool Clock(E1000Adapter* adapter, const SerialPort& port) {
    const auto pin = [&](uint32_t bit) { return adapter->Has(port.offset, bit); };
    // FLA's chip select is active low: with the bit clear, false != true selects the memory, while
    // EECD needs the bit set.
    return E1000EepromClock(&adapter->eeprom.wire, pin(E1000_SERIAL_CS) != port.selectsWhenLow,
                            pin(E1000_SERIAL_SK), pin(E1000_SERIAL_DI));
}

// EECD and FLA compete for the wire's lock. When it is taken, the request bit stays set without a
// grant and a later ReadSerial tries again, so a driver that polls for the grant gets it once the
// other port lets go.
void TryToGrant(E1000Adapter* adapter, const SerialPort& port) {
    if (E1000EepromLock(&adapter->eeprom.wire)) {
        adapter->Reg(port.offset) |= port.grant;
    }
}

// A read is a step without a change of the pins: time passes for a memory that is busy.
uint32_t ReadSerial(E1000Adapter* adapter, const SerialPort& port) {
    if (adapter->Has(port.offset, port.grant)) {
        return adapter->Reg(port.offset) | Clock(adapter, port) * E1000_SERIAL_DO;
    }
    if (adapter->Has(port.offset, port.request)) {
        TryToGrant(adapter, port);
    }
    return adapter->Reg(port.offset);
}

void WriteSerial(E1000Adapter* adapter, const SerialPort& port, uint32_t value) {
    uint32_t& bits = adapter->Reg(port.offset);
    const bool granted = (bits & port.grant) != 0;
    // A write that changes the request bit does only that: pins set in the same write are ignored
    // and have to be written again. Pins written without a grant are kept but don't clock the
    // memory.
    if (((bits ^ value) & port.request) == 0) {
        bits = (bits & ~kSerialInputs) | (value & kSerialInputs);
        if (granted) {
            Clock(adapter, port);
        }
    } else if ((value & port.request) != 0) {
        bits |= port.request;
        TryToGrant(adapter, port);
    } else {
        bits &= ~(port.request | port.grant);
        // Without a grant the lock may belong to the other port, and unlocking would take it away
        // in the middle of a transfer.
        if (granted) {
            E1000EepromUnlock(&adapter->eeprom.wire);
        }
    }
}

// EERD and EEWR: the data are in the upper half.
constexpr uint32_t kStart = 0x1;
constexpr struct {
    uint32_t done;
    uint32_t address;
} kWordAccess[] = {{0x10, 0xFF00}, {0x02, 0xFFFC}};  // by model

}  // namespace

// The vector must keep its size from here on, as the 82574's wire points into it. A ROM that fails
// to load is logged, and the adapter goes on without it.
void E1000CreateFlash(E1000Adapter* adapter, bool writeable) {
    E1000Flash& flash = adapter->flash;
    flash.data.assign(E1000EepromGetFlashSize(adapter->eeprom), kErased);
    if (flash.data.empty()) {
        return;
    }
    flash.writeable = writeable;
    if (!ROMImage_Load(adapter->IsExpress() ? "e1000ebios" : "e1000bios",
                       std::span(flash.data).subspan(ROMOffset(*adapter)))) {
        Log("E1000: Cannot load OPROM image.\n");
    }
    if (adapter->IsExpress()) {
        adapter->eeprom.wire.data = flash.data;
        adapter->eeprom.wire.dataWriteable = writeable;
        MirrorEeprom(adapter);
    }
}

void E1000AccessFlash(E1000Adapter* adapter, uint32_t offset, bool isWrite,
                      std::span<uint8_t> bytes) {
    E1000Flash& flash = adapter->flash;
    // An access that isn't wholly inside the flash is dropped, and a read then leaves the caller's
    // bytes as they were.
    if (offset + bytes.size() > flash.data.size()) {
        return;
    }
    if (!isWrite && !adapter->IsExpress() && flash.state == F::IDENTIFY) {
        std::ranges::fill(bytes, 0);
        // The identity is in the first byte only: four bytes read at 0 give 0x1F, 0, 0, 0.
        bytes[0] = ReadIdentity(flash, offset);
    } else if (!isWrite) {
        std::copy_n(&flash.data[offset], bytes.size(), bytes.data());
    } else if ((adapter->Reg(E1000_EECD) & E1000_EECD_FWE) != E1000_EECD_FWE_ENABLED) {
        ADAPTER_ONCE(Log("E1000: attempt to write to flash when not allowed\n"));
    } else if (adapter->IsExpress()) {
        std::ranges::copy(bytes, &flash.data[offset]);
    } else {
        for (const uint8_t byte : bytes) {
            WriteParallel(&flash, offset++, byte);
        }
    }
}

void E1000AccessOptionROM(E1000Adapter* adapter, uint32_t offset, bool isWrite,
                          std::span<uint8_t> bytes) {
    if (isWrite) {
        ADAPTER_ONCE(Log("E1000: attempt to write to expansion rom when not allowed\n"));
        return;
    }
    const std::vector<uint8_t>& data = adapter->flash.data;
    // Offset 0 here is 0x2000 in the 82574's flash, which keeps the configuration words out of the
    // ROM's window.
    offset += ROMOffset(*adapter);
    for (uint8_t& byte : bytes) {
        byte = offset < data.size() ? data[offset++] : kErased;
    }
}

uint32_t E1000ReadEECD(E1000Adapter* adapter, uint32_t offset) {
    return adapter->IsExpress() ? adapter->Reg(offset) : ReadSerial(adapter, kEepromPort);
}

void E1000WriteEECD(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    if (!adapter->IsExpress()) {
        WriteSerial(adapter, kEepromPort, value);
    }
    // These bits are taken from the guest's value as they are; pins and request go through
    // WriteSerial, and the rest is dropped. When the flash isn't writeable, FWE keeps its value
    // and the guest can't enable writes.
    const uint32_t stored =
        adapter->IsExpress() * E1000_EECD_AUPDEN | adapter->flash.writeable * E1000_EECD_FWE;
    adapter->Reg(offset) = (adapter->Reg(offset) & ~stored) | (value & stored);
}

uint32_t E1000ReadFLA(E1000Adapter* adapter, uint32_t offset) {
    return adapter->flash.data.empty() ? adapter->Reg(offset) : ReadSerial(adapter, kFlashPort);
}

void E1000WriteFLA(E1000Adapter* adapter, uint32_t, uint32_t value) {
    if (adapter->flash.data.empty()) {
        ADAPTER_ONCE(Log("E1000: write to FLA while flash is not present\n"));
        return;
    }
    if ((value & E1000_FLA_ERASE) != 0) {
        // Erasing is refused while FWE is set, whereas E1000AccessFlash writes only when it equals
        // E1000_EECD_FWE_ENABLED.
        if (adapter->Has(E1000_EECD, E1000_EECD_FWE)) {
            ADAPTER_ONCE(Log("E1000: attempt to erase to flash when not allowed\n"));
        } else {
            std::ranges::fill(adapter->flash.data, kErased);
        }
    }
    WriteSerial(adapter, kFlashPort, value);
}

// The word is fetched within the write, so the done bit is set at once. On the 82545EM 0x301 asks
// for word 3; if that holds 0x1234, the register becomes 0x12340310. On the 82574 the same request
// is 0xD and the result 0x1234000E.
void E1000WriteEERD(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const auto& format = kWordAccess[adapter->IsExpress()];
    if ((value & kStart) != 0) {
        const uint32_t word = E1000EepromRead(adapter->eeprom, E1000_Field(value, format.address));
        value = (value & ~kStart) | format.done | word << 16;
    }
    adapter->Reg(offset) = value;
}

void E1000WriteEEWR(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const auto& format = kWordAccess[adapter->IsExpress()];
    if ((value & kStart) != 0) {
        E1000EepromWrite(&adapter->eeprom, E1000_Field(value, format.address), value >> 16);
        value = (value & ~kStart) | format.done;
        // Without the mirror the flash would keep the old word. E1000WriteEECD takes AUPDEN from
        // the guest only on the 82574, whose flash has room for the image in front of the ROM.
        if (adapter->Has(E1000_EECD, E1000_EECD_AUPDEN) && !adapter->flash.data.empty()) {
            MirrorEeprom(adapter);
        }
    }
    adapter->Reg(offset) = value;
}
