// A SCSI target: the queues on which the core schedules, and the commands that every kind answers.
//
// Disks and CD-ROM drives derive from it and leave to their base what they don't handle. The lock
// of the bus's adapter guards a target, and every operation is called with it and the VM lock.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "devices/scsi/scsi.h"
#include "qev/main/device/hotPlug.h"

inline constexpr size_t kSCSIInquiryLength = 36;
using SCSIInquiryData = std::array<uint8_t, kSCSIInquiryLength>;

class SCSIDevice {
  public:
    // `name` is the prefix of its settings: "scsi0:1".
    SCSIDevice(std::string name, SCSIBus* bus, uint32_t target, SCSIDeviceType type);
    virtual ~SCSIDevice() = default;  // of an idle target
    SCSIDevice(const SCSIDevice&) = delete;
    SCSIDevice& operator=(const SCSIDevice&) = delete;

    // ---- Commands ----

    // Whether the target executes the command. When not, `*invalidField` may be set to the byte of
    // the CDB that is wrong; left at 0, the operation isn't supported.
    virtual bool CheckCdb(const SCSICommand& command, uint16_t* invalidField) const;
    virtual void CommandScheduled(const SCSICommand&) {}
    // Sets the result and calls SCSIDevice_Finish, now or later.
    virtual void Execute(SCSICommand* command);
    // Whether the command's data may lie in several pieces.
    virtual bool CanSplitEntries(uint8_t) const { return false; }
    virtual SCSIDirection TransferDirection(uint8_t opcode) const;
    virtual const char* OpcodeName(uint8_t opcode) const;

    // True when such a command was waiting and has been given back.
    bool Abort(uint64_t ccbAddr);
    // Returns when no command is left. Gives the locks up meanwhile. Before a checkpoint, which can
    // be refused, writes may be left that the host has no room for.
    virtual void Flush(SCSIReset reset);
    virtual void Reset();

    // ---- Checkpoints ----

    [[nodiscard]] virtual bool Quiesce(CheckpointMode mode);
    [[nodiscard]] virtual bool Checkpoint(CheckpointState* state);
    virtual bool IsBusy() const { return true; }  // changed since it was last saved

    // ---- For firmware ----

    virtual bool IsDisk() const { return false; }
    virtual uint32_t PnPDeviceType() const;
    virtual const char* ProductName() const;
    virtual SCSIGeometry Geometry() const;

    HBAAdapter* Adapter() const { return bus->adapter; }
    bool HasLun(uint8_t lun) const { return lun < 16 && (presentLuns >> lun & 1) != 0; }

    const std::string name;
    SCSIBus* const bus;
    const uint32_t target;
    SCSIDeviceType type;  // of a passthrough target: that of the host's device
    const bool alwaysBounce;
    const bool trackSectorChecksums;
    uint16_t presentLuns = 1;  // bit n: logical unit n
    bool accepts16ByteCdbs = true;
    int64_t minVirtualTimeUs;  // that a successful command takes
    uint32_t blockSize = 0;    // of its READ and WRITE commands
    LED* led = nullptr;        // lit while commands are active
    DiskHandle* disk = nullptr;

    // The core's.
    SCSICommandQueue waiting;
    SCSICommandQueue active;
    std::vector<SCSICommandQueue> delayed;  // done too early; by virtual CPU
    bool orderedActive = false;
    uint32_t drainDepth = 0;
    uint32_t holds = 0;  // by threads that may have given the locks up within a call on it

    // What the next REQUEST SENSE returns, unless another command comes first.
    std::vector<uint8_t> pendingSense;
    // A command whose completion is withheld, to test a guest's error handling.
    SCSICommand* heldCommand = nullptr;

    // Hot removal (hbaCommon.h).
    bool beingRemoved = false;
    HotPlugDoneFn removedFn = nullptr;
    void* removedData = nullptr;

  protected:
    // Sets the result of a command that needs no I/O.
    virtual void Answer(SCSICommand* command);
    // Makes progress with the active commands, on the calling thread.
    virtual void Drain() {}
    // Writes the target's own texts into the standard data.
    virtual void Identify(SCSIInquiryData*) const {}
    // The whole page with its two-byte header; empty for one that the target doesn't have.
    virtual std::span<const uint8_t> ModePage(uint8_t page) const;

    // False, with the sense set, when a field of the CDB is wrong.
    bool CheckControlByte(SCSICommand* command) const;
    bool CheckInquiry(SCSICommand* command) const;

  private:
    void AnswerTestUnitReady(SCSICommand* command) const;
    void AnswerInquiry(SCSICommand* command) const;
    void AnswerModeSense(SCSICommand* command) const;
};

// Runs a command that the core has made active.
void SCSIDevice_Start(SCSIDevice* device, SCSICommand* command);
// The target has set the command's result. On any thread with the VM lock; takes the adapter's.
void SCSIDevice_Finish(SCSICommand* command);

// For controllers whose guest gave no room for the sense data of a failed command.
void SCSIDevice_SetPendingSense(SCSIDevice* device, std::span<const uint8_t> sense);
