// The drivers. Each looks for its drives and gives them to Drives_Add. Those of PCI adapters are
// offered every function, and pass over what isn't theirs.
#pragma once

#include "firmware/drives.h"

void Floppy_Probe();
void IDE_Probe(const PCIFunction& function);
void LSILogic_Probe(const PCIFunction& function);
void AHCI_Probe(const PCIFunction& function);
void NVMe_Probe(const PCIFunction& function);
void PVSCSI_Probe(const PCIFunction& function);
