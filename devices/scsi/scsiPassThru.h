// The target that hands its commands to a SCSI device of the host.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

class SCSIDevice;
struct SCSIBus;

// Null, with a pending message, when it can't be created.
std::unique_ptr<SCSIDevice> SCSIPassThru_Create(const std::string& name, SCSIBus* bus,
                                                uint32_t target);
