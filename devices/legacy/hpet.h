// The process's half of the High Precision Event Timer (hpetShared.h). A machine has one at most.
#pragma once

#include <cstdint>
#include <string>

struct Device;

inline constexpr uint64_t kHPETAddress = 0xFED00000;

// Gives the device of that name, which is made, at kHPETAddress, if it isn't there yet. False when
// the machine has no extended configuration space. Main thread, while the machine powers on.
[[nodiscard]] bool HPET_Create(const std::string& name, Device** device);

// Moves its page of registers. Takes the device's lock.
void HPET_Map(Device* device, uint64_t address);
