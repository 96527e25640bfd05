// The floppy controller, an 82077AA in PC-AT mode that only moves data by DMA, and its drives: what
// the files of this directory share.
//
//     floppyController.cc  registers, phases, and the commands that need no medium
//     floppyTransfer.cc    the commands that do
//     floppyCheckpoint.cc  save and restore
//     floppy.cc            drives, their connection, power
//
// The default device lock guards everything. The host's I/O is done within the port access that
// completes a command, so none is ever in flight; only the command's end may wait for a timer.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "devices/misc/extCfg.h"
#include "lib/floppylib/floppyLib.h"
#include "qev/main/device/device.h"
#include "qev/main/device/led.h"

inline constexpr unsigned kFloppyDrives = 4;
inline constexpr uint32_t kFloppyUnassigned = 255;  // an IRQ or a DMA channel
inline constexpr int64_t kFloppySeekUs = 1000;

// The digital output register.
inline constexpr uint8_t DOR_DRIVE = 0x03;
inline constexpr uint8_t DOR_NOT_RESET = 0x04;
inline constexpr uint8_t DOR_DMA_GATE = 0x08;  // also enables the interrupt
inline constexpr uint8_t DOR_MOTORS = 0xF0;
// The main status register.
inline constexpr uint8_t MSR_BUSY = 0x10;
inline constexpr uint8_t MSR_NON_DMA = 0x20;  // never set
inline constexpr uint8_t MSR_DIO = 0x40;      // from the controller to the guest
inline constexpr uint8_t MSR_RQM = 0x80;      // ready for a byte
// The data rate select register.
inline constexpr uint8_t DSR_RATE = 0x03;
inline constexpr uint8_t DSR_RESET = 0x80;

enum class FloppyChange { None, Changed, Empty };

struct FloppyDrive {
    FloppyLibDrive medium;
    bool present = false;
    FloppyChange change = FloppyChange::Empty;
    uint8_t type = 0;    // for the firmware
    LED* led = nullptr;  // of a drive that is present

    bool IsConnected() const { return medium.file != nullptr; }
};

// What ends the command that is being executed.
enum class FloppyEnding {
    None,
    Checked,     // interrupts, but an abnormal result stalls the controller until it is reset
    Completion,  // interrupts, whatever the result of the transfer
};

// As they are at power-on, with the controller held in reset.
struct FloppyRegisters {
    uint8_t dor = 0;
    uint8_t msr = 0;
    uint8_t dsr = FLOPPY_RATE_250K;
    bool dsrValid = true;
    uint8_t data = 0;  // the last byte that has passed through the FIFO
    bool interruptActive = false;
    uint8_t currentDrive = 0;

    const FloppyCommandInfo* command = nullptr;  // there is one while MSR_BUSY is set
    uint32_t nextByte = 0;                       // of the parameters or the results
    uint8_t resultCount = 0;

    // For SENSE INTERRUPT STATUS.
    uint32_t lastCylinder = 0;
    uint8_t interruptStatus = 0;
    int32_t pendingStatuses = 0;

    uint8_t specify[2] = {};
    uint8_t perpendicular = 0;
    uint8_t configure = 0;
    uint8_t precompensation = 0;
    bool locked = false;  // a reset keeps the last two
};

struct FloppyController : Device {
    using Device::Device;

    FloppyRegisters regs;
    FloppyRequest request;
    std::array<FloppyDrive, kFloppyDrives> drives;
    bool touched = false;  // since the last checkpoint

    FloppyEnding ending = FloppyEnding::None;
    int64_t endingDelayUs = 0;  // of virtual time; it begins anew after a stun
    int32_t minTransferUs = 0;  // some guests can't cope with a faster drive
    int32_t minReadIdUs = 0;

    std::optional<uint16_t> base;
    uint32_t irq = kFloppyUnassigned;
    uint32_t dmaChannel = kFloppyUnassigned;
    uint32_t portOwner = 0;
    ExtCfgRegionPtr driveTable;

    FloppyDrive& Drive() { return drives[regs.currentDrive]; }
};

// floppyController.cc
void Floppy_RegisterPorts(FloppyController* fdc, uint16_t base, uint32_t irq, uint32_t dmaChannel);
void Floppy_UnregisterPorts(FloppyController* fdc);
// Goes on to the result phase, or to the next command, without an interrupt.
void Floppy_EndCommand(FloppyController* fdc);
// Ends it after that much virtual time; within the call for 0.
void Floppy_EndCommandAfter(FloppyController* fdc, FloppyEnding ending, int64_t delayUs);
void Floppy_CancelEnding(FloppyController* fdc);
// The timer alone, which must not interrupt a machine that stands.
void Floppy_StartTimer(FloppyController* fdc);
void Floppy_StopTimer(FloppyController* fdc);

// floppyTransfer.cc
void Floppy_StartDataCommand(FloppyController* fdc);

// floppyCheckpoint.cc
extern const CheckpointGroupOps kFloppyCheckpointOps;

// floppy.cc
void Floppy_DisconnectAll(FloppyController* fdc);
