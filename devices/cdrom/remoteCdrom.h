// CD-ROM drives whose disc a remote client has: the guest's packets go to it, and its replies
// complete them.
#pragma once

#include <cstdint>
#include <span>

#include "lib/cdromlib/cdrom.h"

struct DiskHandle;

// As CDROM_ProcessCommand. A packet that the client doesn't answer is in the end answered as by an
// empty drive.
void RemoteCDROM_Send(DiskHandle* disk, CDROMCommand* command);
// Returns when the drive has no packet under way. The caller holds no lock that completions take.
void RemoteCDROM_Drain(DiskHandle* disk);
// The client is gone: the packets that are under way will be answered as by an empty drive.
void RemoteCDROM_Disconnect(DiskHandle* disk);
// A message of the client; with the default device lock held.
void RemoteCDROMQEV_Callback(DiskHandle* disk, std::span<const uint8_t> message);
