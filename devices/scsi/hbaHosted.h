// Between a command and the guest's memory.
//
// Before a command runs, the guest's list of buffers becomes the entries that the target works on.
// They point straight into guest memory, which stays mapped until the command is over; or, for a
// target that needs its data in one piece, into a bounce buffer that is copied before or after.
//
// Called with the adapter's lock, as all of the core (scsi.h).
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "devices/scsi/scsi.h"
#include "lib/lock/userLock.h"

// Reads the settings of a SCSI adapter.
void HBAHosted_Init(HBAAdapter* adapter);
// The target for a value of "NAME.deviceType". Null, with a pending message where the user can do
// something about it.
std::unique_ptr<SCSIDevice> HBAHosted_CreateDevice(SCSIBus* bus, uint32_t target,
                                                   const std::string& deviceType);

// Takes an adapter's lock on a thread that may hold the VM lock, which is given up for the wait.
void HBAHosted_LockCmd(MXUserRecLock* lock);
void HBAHosted_UnlockCmd(MXUserRecLock* lock);
using HBALockScope = MXUserScope<MXUserRecLock, HBAHosted_LockCmd, HBAHosted_UnlockCmd>;

// ---- Buffers -----------------------------------------------------------------------------------

// For HBAAdapter::BuildSGList: the next buffer of the command, at an address of its sgAddrType.
void HBAHosted_AddBuffer(SCSICommand* command, uint64_t address, uint32_t length);

// False when the guest's buffers are too small for the command, too large for us, or not in its
// memory; the caller releases them then.
[[nodiscard]] bool HBAHosted_PreIo(SCSICommand* command);
// Copies bounced data to the guest, which can still fail the command, and releases the buffers.
void HBAHosted_PostIo(SCSICommand* command);
void HBAHosted_ReleaseBuffers(SCSICommand* command);

// A zeroed buffer of iov.numBytes as the target's only entry.
[[nodiscard]] bool HBAHostedAllocBounce(SCSICommand* command);

// ---- Guest memory ------------------------------------------------------------------------------

// False, and nothing is written, when the range isn't within guest memory.
bool Hba_PhysMemWrite(uint64_t address, const void* source, uint64_t length, uint32_t requester);
// What isn't guest memory reads as all ones.
void Hba_PhysMemRead(uint64_t address, void* destination, uint64_t length, uint32_t requester);
