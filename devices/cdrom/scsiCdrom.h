// The targets that present a CD-ROM drive: on a SCSI adapter, and as an ATAPI device.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

class SCSIDevice;
struct SCSIBus;

// Null when the machine has no CD-ROM drive of that name.
std::unique_ptr<SCSIDevice> SCSICdrom_CreateCdrom(const std::string& name, SCSIBus* bus,
                                                  uint32_t target);
std::unique_ptr<SCSIDevice> ATAPICdrom_Create(const std::string& name, SCSIBus* bus,
                                              uint32_t target);
