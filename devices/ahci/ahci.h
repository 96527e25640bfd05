// The AHCI adapters "sata0" to "sata3": SATA disks and ATAPI drives on up to 30 ports each.
//
// They come to life through the adapter table. This is what other modules may ask of them.
#pragma once

#include <cstdint>

// The disk on a port has grown to `capacity` sectors. While the machine is paused, with the VM
// lock.
void AHCIUpdateIdentifyCapacity(uint32_t adapterNumber, uint32_t port, uint64_t capacity);
