// Whether anything is between devices and guest memory. Any thread.
#pragma once

#include <atomic>
#include <cstdint>

extern std::atomic<uint8_t>* physMemDmaExtEnabled;  // the shared variable: PhysMemDMAExtensions

// While it is false, devices see guest memory by the guest's own addresses: a mapping of
// PhysMem_MapGuestPages that was kept needs neither PhysMem_RevalidateGuestPages then nor, after
// the access, PhysMemHandle_EndDMA.
inline bool PhysMem_IsDMATranslated() { return *physMemDmaExtEnabled != 0; }
