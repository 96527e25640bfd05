// The management modules of the storage adapters: "SCSI", "SATA", "NVME" and "IDE". Each is a
// device of its own, which a power-on makes before the first adapter.
#pragma once

// For the claims of their classes (lib/adapterTable/adapterRows.h). True.
bool AdapterClasses_CreateNVMe();
bool AdapterClasses_CreateIDE();
