// The registers of the PIIX4's SMBus controller. On its bus are the EEPROMs of eight memory
// modules, all alike. A command is complete as soon as it is started, and never interrupts.
#pragma once

#include <cstdint>

struct CheckpointState;

class PIIX4SMBus {
  public:
    static constexpr uint32_t kPorts = 7;

    uint8_t Read(uint32_t offset) const;
    void Write(uint32_t offset, uint8_t value);
    bool WantsSMI() const;
    void Checkpoint(CheckpointState* state);

  private:
    void RunCommand();

    uint8_t registers_[kPorts] = {};
};
