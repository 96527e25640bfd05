// The host's side of a passthrough target: a device node of the kernel's SCSI generic driver (sg),
// which takes commands as they are.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "devices/scsi/scsiDevice.h"
#include "lib/aiomgr/aioMgr.h"

struct SCSIPassThruHost {
    std::unique_ptr<AIOHandle> device;  // null: closed
    // A tape's other node, held open so that nobody uses the drive beside the guest.
    std::unique_ptr<AIOHandle> tapeAlias;
    bool directIO = false;
    bool scatterGather = false;    // a command's data may lie in several pieces
    SCSIInquiryData inquiry = {};  // the device's

    bool IsOpen() const { return device != nullptr; }
};

// Opens and checks the node. A failure leaves a pending message and everything closed. It may block
// as long as the device does.
DeviceConnectResult Linux_ScsiPassthru(const std::string& targetName, const std::string& path,
                                       SCSIPassThruHost* host);

// Sends the command, whose buffers are mapped. `done` runs exactly once, possibly before this
// returns, when the command has its result; see lib/aiomgr/aioMgr.h for the thread.
void SCSIPassThruHostIssue(const SCSIPassThruHost& host, SCSICommand* command,
                           void (*done)(SCSICommand* command));
