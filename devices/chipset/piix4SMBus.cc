/*
 * Holds the controller's byte-wide registers and acts on what the guest writes to them. Ones
 * written to a status register clear those bits, and a control write with the start bit runs the
 * command within Write itself. So the guest has to set the address and the command byte before the
 * control register, and finds status and data ready at its next read. Offsets index the registers
 * directly, so callers must keep them below kPorts.
 */
#include "devices/chipset/piix4SMBus.h"

#include <iterator>

#include "qev/checkpoint/checkpoint.h"

namespace {

enum Register : uint32_t {
    SMBHSTSTS,
    SMBSLVSTS,
    SMBHSTCNT,
    SMBHSTCMD,
    SMBHSTADD,
    SMBHSTDAT0,
    SMBHSTDAT1,
};

constexpr uint8_t kHostDone = 0x02;
constexpr uint8_t kHostDeviceError = 0x04;
constexpr uint8_t kHostEvents = 0x1E;
constexpr uint8_t kSlaveEvents = 0x3C;

constexpr uint8_t kControlKept = 0x1F;
constexpr uint8_t kControlProtocol = 0x1C;
constexpr uint8_t kControlStart = 0x40;
constexpr uint8_t kProtocolByteData = 0x08;
constexpr uint8_t kProtocolWordData = 0x0C;  // the last of those that the EEPROMs answer

constexpr uint8_t kAddressRead = 0x01;
constexpr uint8_t kAddressKindMask = 0xF0;
constexpr uint8_t kAddressEEPROM = 0xA0;

// The serial presence data of an SDRAM module. Further bytes are 0.
constexpr uint8_t kSPD[] = {0,    0, 4, 12,   9,    2,    0, 0, 0,    0,    0,    0,
                            0x80, 8, 0, 0,    0,    4,    6, 0, 0,    0x15, 0,    0xA0,
                            0x60, 0, 0, 0x14, 0x0F, 0x14, 0, 0, 0x20, 0x10, 0x20, 0x10};

uint8_t SPDByte(uint32_t offset) { return offset < std::size(kSPD) ? kSPD[offset] : 0; }

}  // namespace

uint8_t PIIX4SMBus::Read(uint32_t offset) const { return registers_[offset]; }

void PIIX4SMBus::Write(uint32_t offset, uint8_t value) {
    uint8_t& reg = registers_[offset];
    if (offset == SMBHSTSTS) {
        // A one clears its bit and a zero leaves it: with 0x06 pending, writing 0x02 leaves 0x04.
        reg &= static_cast<uint8_t>(~(value & kHostEvents));
    } else if (offset == SMBSLVSTS) {
        reg &= static_cast<uint8_t>(~(value & kSlaveEvents));
    } else if (offset == SMBHSTCNT) {
        // Stored before the command runs, since RunCommand takes the protocol from here. The start
        // bit is dropped: 0x48 is kept as 0x08.
        reg = value & kControlKept;
        if ((value & kControlStart) != 0) {
            RunCommand();
        }
    } else {
        reg = value;
    }
}

void PIIX4SMBus::RunCommand() {
    const uint8_t protocol = registers_[SMBHSTCNT] & kControlProtocol;
    const uint8_t address = registers_[SMBHSTADD];
    // The low four bits of the address aren't compared, so 0xA0 to 0xAF all find a module.
    if (protocol > kProtocolWordData || (address & kAddressKindMask) != kAddressEEPROM) {
        registers_[SMBHSTSTS] |= kHostDeviceError;
        return;
    }
    registers_[SMBHSTSTS] |= kHostDone;
    if ((address & kAddressRead) != 0 && protocol >= kProtocolByteData) {
        registers_[SMBHSTDAT0] = SPDByte(registers_[SMBHSTCMD]);
        if (protocol == kProtocolWordData) {
            // The sum is wider than a byte: command 0xFF reads offset 256, past the table, and
            // yields 0 instead of wrapping to the first byte.
            registers_[SMBHSTDAT1] = SPDByte(registers_[SMBHSTCMD] + 1u);
        }
    }
}

bool PIIX4SMBus::WantsSMI() const { return (registers_[SMBSLVSTS] & kSlaveEvents) != 0; }

void PIIX4SMBus::Checkpoint(CheckpointState* state) {
    Checkpoint_Uint8As32(state, "smBus.sts", &registers_[SMBHSTSTS]);
    Checkpoint_Uint8As32(state, "smBus.slaveSts", &registers_[SMBSLVSTS]);
    Checkpoint_Uint8As32(state, "smBus.ctl", &registers_[SMBHSTCNT]);
    Checkpoint_Uint8As32(state, "smBus.cmd", &registers_[SMBHSTCMD]);
    Checkpoint_Uint8As32(state, "smBus.addr", &registers_[SMBHSTADD]);
    Checkpoint_Uint8(state, "smBus.dat0", &registers_[SMBHSTDAT0]);
    Checkpoint_Uint8(state, "smBus.dat1", &registers_[SMBHSTDAT1]);
}
