// The flash memory that holds the firmware. Firmware_IsBIOS (qev/calls/chipset.h) tells which.
#pragma once

#include <cstdint>
#include <span>

// Hands the image to a hash function, in pieces and without what the guest can write. Returns the
// first result other than 0. Between the power-on of "FlashRam" and power-off.
using FlashRamHashFn = int (*)(std::span<const uint8_t> bytes, void* data);
int FlashRam_HashImage(FlashRamHashFn hash, void* data);

// The version that an EFI image states for itself; 0 for any other bytes.
uint32_t FlashRam_GetImageVersion(std::span<const uint8_t> image);

// Whether the machine could start with UEFI firmware. Appends a message when it couldn't.
bool FlashRam_HasEFIImage();
