// The floppy controller, an 82077AA in PC-AT mode that only moves data by DMA, and its drives: what
// the files of this directory share.
//
//     floppyController.cc  registers, phases, and the commands that need no medium
//     floppyTransfer.cc    the commands that do
//     remoteFloppy.cc      media that a remote client has
//     floppyCheckpoint.cc  save and restore
//     floppy.cc            drives, their connection, power
//     floppyClass.cc       what management clients see and change
//
// The default device lock guards everything. A command that needs a medium is carried out by a
// coroutine, or by the remote client that has the medium. Until that is done the request and the
// medium are theirs, and the guest's accesses to most registers wait. Then the data moves to the
// guest, and only the command's end may still wait for a timer.
//
// The coroutine goes on in the poll loop, or on the thread that waits for the medium's file: both
// hold the VM lock, as all do who use the controller, and either can ask the user what to do about
// a file that can't be written.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "devices/chipset/extCfg.h"
#include "devices/legacy/dma.h"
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

struct FloppyDrive {
    FloppyLibDrive medium;
    bool present = false;
    FloppyChange change = FloppyChange::Empty;
    uint8_t type = 0;    // for the firmware
    LED* led = nullptr;  // of a drive that is present
    Device* device = nullptr;
    bool remote = false;  // a client has the medium

    bool IsConnected() const { return remote || medium.ops != nullptr; }
};

// The command that is being carried out on a medium.
struct FloppyTransfer {
    bool active = false;
    FloppyDrive* drive = nullptr;  // the guest may select another one meanwhile
    FloppyOperation operation = FloppyOperation::Invalid;
    DMATransfer dma = {};
    int64_t startUs = 0;  // in virtual time
    bool isDone = false;  // `outcome` is set
    FloppyOutcome outcome = FloppyOutcome::Refused;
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

    FloppyTransfer transfer;
    bool synchronous = false;  // transfers are done when the port access returns
    int64_t timeoutUs = 0;     // after which the guest is paused for a slow transfer
    bool realTimeout = true;   // that long in real time, else in the machine's
    bool timeoutArmed = false;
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
// The timer alone, which must not interrupt a machine that is paused.
void Floppy_StartTimer(FloppyController* fdc);
void Floppy_StopTimer(FloppyController* fdc);

// floppyTransfer.cc
void Floppy_StartDataCommand(FloppyController* fdc);
// Return when no transfer is active, whose command then goes on, or ends without a result.
void Floppy_WaitForTransfer(FloppyController* fdc);
void Floppy_CancelTransfer(FloppyController* fdc);
// What is left to do when the medium has answered; with `outcome` set.
void Floppy_FinishTransfer(FloppyController* fdc);

// remoteFloppy.cc
extern uint32_t remoteFloppyNextId;
// Has the client carry out the controller's transfer.
void RemoteFloppy_Send(FloppyController* fdc);
// Waits for the client's answer to that; one that doesn't come is a failure.
void RemoteFloppy_WaitDrive(FloppyController* fdc);
void RemoteFloppy_AbortDrive(FloppyController* fdc);
// Questions, with the controller idle. They block.
FloppyChange RemoteFloppy_CheckMedia(FloppyController* fdc);
uint8_t RemoteFloppy_ReadStatus(FloppyController* fdc);  // ST3
int RemoteFloppy_Receive(FloppyController* fdc, FloppyDrive* drive,
                         std::span<const uint8_t> message);

// floppyCheckpoint.cc
extern const CheckpointGroupOps kFloppyCheckpointOps;

// floppy.cc
void Floppy_DisconnectAll(FloppyController* fdc);
