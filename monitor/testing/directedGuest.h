// For whole-machine tests: a guest (directedGuestCode.h) that makes the accesses that the test
// tells it to, one by one. The test writes DirectedGuest_GetROM as the machine's firmware, and
// attaches its director from a row of the power-on table that it has claimed.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "monitor/testing/directedGuestCode.h"
#include "vmcore/memory/physMemHandle.h"

struct DirectedStep {
    uint32_t operation;
    uint32_t place = 0;  // a port or an address
    uint32_t value = 0;
    uint32_t ebx = 0;
    uint32_t ecx = 0;
    std::function<void(uint32_t result)> then;  // when it has been made; may be empty
};

inline constexpr uint32_t kDirectedStrings = 0x200000;  // where string operations read and write
inline constexpr uint32_t kDirectedPriority = 255;  // of the guest's own pages: nothing covers them

// Called on the virtual CPU's thread, with the VM lock held.
class Director {
  public:
    virtual ~Director() = default;
    virtual void Started(int /*vcpu*/) {}
    virtual DirectedStep Next(int vcpu) = 0;
};

std::string_view DirectedGuest_GetROM();
void DirectedGuest_Attach(Director* director);  // which outlasts the machine

// The guest's memory, as its processors see it.
template <typename Value>
Value Peek(uint64_t address) {
    Value value;
    PhysMem_Read(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
    return value;
}
template <typename Value>
void Poke(uint64_t address, const Value& value) {
    PhysMem_Write(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
}
