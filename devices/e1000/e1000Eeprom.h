// The configuration EEPROM of an e1000 adapter, and the serial interface over which drivers reach
// it or the flash. Guarded by the adapter's lock.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "devices/net/ethernet.h"

struct CheckpointState;

enum class E1000Model : uint8_t {
    E1000 = 0,   // 82545EM, conventional PCI
    E1000e = 1,  // 82574, PCI Express
};

// ---- The serial interface ----------------------------------------------------------------------

// The 82545EM has a Microwire EEPROM of 16-bit words on its pins, the 82574 an SPI flash.
struct E1000EepromWire {
    enum State : uint16_t {
        IDLE = 30,
        OPCODE = 31,  // with Microwire, the address too
        RECEIVE = 32,
        SEND = 33,
        BUSY = 34,
        DONE = 35,
        ADDRESS = 36,
    };

    std::span<uint8_t> data;  // the EEPROM's or the flash's; empty when there is no memory
    bool spi = false;
    bool dataWriteable = false;

    uint32_t busy = 0;  // steps until a write has completed
    bool lastCS = false;
    bool lastSK = false;
    bool lastDI = false;
    bool dataOut = false;
    bool writeEnabled = false;
    bool reportBusyStatus = false;
    uint8_t opcodeReg = 0;
    uint8_t opcodeBits = 0;
    uint32_t addrReg = 0;
    uint16_t addrBits = 0;
    uint32_t dataReg = 0;
    uint16_t dataBits = 0;  // still to be moved
    uint16_t state = IDLE;
    bool locked = false;
};

// One step with these levels of the pins; returns the level of the memory's output.
bool E1000EepromClock(E1000EepromWire* wire, bool chipSelect, bool clock, bool dataIn);
bool E1000EepromLock(E1000EepromWire* wire);  // false when it was locked
void E1000EepromUnlock(E1000EepromWire* wire);

// ---- The image ---------------------------------------------------------------------------------

struct E1000Eeprom {
    E1000Model model;
    std::vector<uint16_t> words;  // never resized: the wire may point into it
    E1000EepromWire wire;
};

struct E1000EepromSettings {
    bool wakeOnPacket;
    uint32_t optionROMSize;  // 0: no flash
    bool msiDisabled;        // 82545EM
    uint16_t deviceId;       // these three: 82574
    uint16_t subsystemVendorId;
    uint16_t subsystemId;
};

// The 82574's wire has no memory until its flash is attached.
E1000Eeprom E1000EepromCreate(const E1000EepromSettings& settings);
E1000Eeprom E1000eEepromCreate(const E1000EepromSettings& settings);

void E1000EepromSetMac(E1000Eeprom* eeprom, const MACAddress& address);  // and the checksum
MACAddress E1000EepromGetMac(const E1000Eeprom& eeprom);

// Words beyond the image read as 0 and aren't written.
uint16_t E1000EepromRead(const E1000Eeprom& eeprom, uint32_t address);
bool E1000EepromWrite(E1000Eeprom* eeprom, uint32_t address, uint16_t value);

// Settings that the chip takes from the image. Asking for one of the other model ends the process.
enum class E1000Setting {
    // Both models
    PowerManagement,
    APMEnable,
    APMAssertsPME,
    FullDuplex,
    ForceSpeed,
    AutoSpeedDetect,
    LoadDeviceId,
    LoadSubsystemIds,
    VendorId,
    DeviceId,
    SubsystemVendorId,
    SubsystemId,
    PowerInD0,
    PowerInD3,
    NoFlash,
    FlashSizeCode,
    // 82545EM
    ControlPinDirections,
    ExtendedPinDirections,
    ExtendedPinValues,
    IPv4AddressValid,
    IPv6AddressValid,
    LinkReset,
    PMEClock,
    MSIDisable,
    Bus64Bit,
    Bus133MHz,
    LargeReads,
    CumulativeReads,
    CommonPower,
    LEDControl,
    // 82574
    MaxPayloadSize,
    L0sLatency,
    L1Latency,
    Revision,
    MultipleRequests,
    LED1Control,
    LED0And2Control,
};
uint16_t E1000EepromQuery(const E1000Eeprom& eeprom, E1000Setting setting);

// Where the 82545EM's addresses for waking up begin.
inline constexpr uint32_t kE1000EepromIPv4Word = 0x25;
inline constexpr uint32_t kE1000EepromIPv6Word = 0x27;

// In bytes; 0 without a flash.
uint32_t E1000EepromGetFlashSize(const E1000Eeprom& eeprom);

enum class E1000TableFormat : bool { Items, Blocks };
void E1000EepromCheckpoint(CheckpointState* state, E1000Eeprom* eeprom, E1000TableFormat format);
