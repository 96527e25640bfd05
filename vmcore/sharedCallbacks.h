// Functions of the monitor that the process refers to by name.
//
// From the power-on of "SCBUser" to its power-off, on any thread.
#pragma once

#include <cstdint>

// The function's place in the image's table. An unknown name ends the process.
uint32_t SCB_GetHandle(const char* name);
// Its address in the monitor. `handle` comes from SCB_GetHandle.
uint64_t SCB_GetCallback(uint32_t handle);
