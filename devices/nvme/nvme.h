// NVMe controllers, "nvme0" to "nvme3", each with up to 15 disks as its namespaces. They come to
// life through the adapter table; NVMe_GetNamespaceId is declared in qev/calls/disk.h.
#pragma once

#include <cstdint>

// The unit's disk, which must be a namespace, has grown to that many sectors. With the VM lock.
void NVMe_UpdateNamespaceSize(uint32_t controller, uint32_t unit, uint64_t capacity);
