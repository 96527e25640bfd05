// Functions of the process that run later, on a virtual CPU's thread: devices use them for what
// can't be done within the access that asks for it.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr size_t kSTMaxPayload = 32;

// Runs with the VM lock held. `payload` has the bytes that were posted, followed by zeros.
using STCallback = void (*)(const void* payload);

// Returns the index for ST_Post. While the machine powers on; there is room for 7.
uint8_t ST_RegisterCallback(STCallback callback);

// Has the calling virtual CPU call the function when it is back in the monitor, and virtual CPU 0
// when the caller is none. `payload` is copied; null for none. `argument` is for the monitor. Any
// thread.
void ST_Post(uint8_t index, const void* payload, size_t length, uint16_t argument);
