// How many devices of each kind the configuration gives the machine: what the monitor's memory for
// them depends on.
#pragma once

#include <cstdint>

struct DeviceCensus {
    uint32_t pvscsi;  // controllers scsi0 to scsi3
    uint32_t lsiLogic;
    uint32_t pciPassthru;
    uint32_t vlance;   // adapters ethernet0 to ethernet9; "qevnet" counts here, too
    uint32_t e1000;    // and e1000e
    uint32_t vorivi3;  // and zorud
    uint32_t zorud;
    uint32_t ahci;
    uint32_t nvme;
    uint32_t qat;
};
DeviceCensus Net_GetNumAdapters();  // any thread
