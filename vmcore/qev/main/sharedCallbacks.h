// Functions of the monitor that the process refers to by name.
#pragma once

#include <cstdint>

// The function's place in the image's table. An unknown name ends the process. From the power-on of
// "SCBUser" to its power-off, on any thread.
uint32_t SCB_GetHandle(const char* name);
// Its address in the monitor.
uint64_t SCB_GetCallback(uint32_t handle);
