// For tests: gives SCSI commands to a target over one of the machine's disks, with buffers of the
// test, past every controller. In the machine of storageGuest.h.
//
//     Initiator initiator("scsi0:3");
//     const Bytes data = initiator.Read({SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36);
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDisk.h"
#include "lib/lock/userLock.h"

// An adapter whose bus has a single target, in slot 0. Run submits a command, and the overrides
// below are how the bus asks for its buffer and hands back its result. Buffer and outcome are
// single members, so there is one command at a time.
class Initiator : public HBAAdapter {
  public:
    explicit Initiator(const std::string& disk)
        : HBAAdapter("initiator", &Device_DefaultOps, StorageKind::SCSI, 0) {
        lock = MXUser_CreateRecLock("initiator", 640);
        // The base class is constructed before bus_, so it gets its bus only here.
        bus = &bus_;
        bus_.targets.resize(1);
        SCSI_SetDevice(bus, 0, SCSIDisk_CreateDisk(disk, bus, 0));
        // A disk that can't be opened fails the test here. It is an EXPECT because a constructor
        // can't use gtest's ASSERT.
        EXPECT_NE(SCSI_GetDevice(bus, 0), nullptr);
    }
    ~Initiator() override {
        // The target goes while its bus and lock still exist; left to the member's own
        // destruction, it would outlive the lock.
        bus_.targets.clear();
        MXUser_DestroyRecLock(lock);
    }

    struct Outcome {
        SCSIHostStatus hostStatus;
        SCSIStatus status;
        uint32_t residual;  // of the buffer, not moved
        std::vector<uint8_t> sense;
    };
    Outcome Run(std::span<const uint8_t> cdb, SCSIDirection direction, void* data,
                uint32_t length) {
        // Set before submission, because BuildSGList and Complete read it.
        buffer_ = {data, length};
        auto* const command = NewCommand<SCSICommand>();
        std::ranges::copy(cdb, command->cdb.begin());
        command->cdbLen = static_cast<uint32_t>(cdb.size());
        command->xferType = direction;
        const HBALockScope scope(lock);
        SCSI_SubmitCommand(bus, command, 0);
        // The flush makes the call synchronous: outcome_ has to be set once it returns. The lock
        // is held until the outcome has been copied out.
        SCSI_FlushBus(bus, SCSIReset::No);
        return outcome_;
    }
    // What a command answers; empty when it fails.
    std::vector<uint8_t> Read(const std::vector<uint8_t>& cdb, uint32_t length) {
        std::vector<uint8_t> data(length);
        const Outcome outcome = Run(cdb, SCSI_DIRECTION_IN, data.data(), length);
        // Cuts the result to what was moved: 255 bytes asked for with a residual of 219 leaves 36.
        data.resize(outcome.status == SCSI_STATUS_GOOD ? length - outcome.residual : 0);
        return data;
    }

    void Complete(SCSICommand* command) override {
        // Copies all that is needed, sense data included, before the command is deleted.
        outcome_ = {command->btstat,
                    command->sdstat,
                    buffer_.second - command->BytesTransferred(),
                    {command->Sense().begin(), command->Sense().end()}};
        DeleteCommand(command);
    }
    // Failed, aborted and flushed commands end like the others, so each is deleted and leaves an
    // outcome; the host status tells them apart.
    void CompleteWithError(SCSICommand* command) override { Complete(command); }
    void Aborted(SCSICommand* command) override { Complete(command); }
    void Flushed(SCSICommand* command) override { Complete(command); }
    bool BuildSGList(SCSICommand* command) override {
        // The buffer is the test's own memory, so its address is the host's and not the guest's.
        command->sgAddrType = SCSI_ADDRESS_HOST;
        if (buffer_.second != 0) {
            HBAHosted_AddBuffer(command, reinterpret_cast<uintptr_t>(buffer_.first),
                                buffer_.second);
        }
        return true;
    }

  private:
    SCSIBus bus_ = {.adapter = this};
    std::pair<void*, uint32_t> buffer_;
    Outcome outcome_;
};
