// What the rest of the checkpoint driver needs of the stun. Main thread.
#pragma once

#include <cstdint>
#include <string>

// Times one group's part of a phase, where "checkpoint.timing" or "checkpoint.save.timing" asks for
// that.
class CheckpointGroupTimer {
  public:
    enum class Phase { Total, Stun, Quiesce, Save, Unstun };

    CheckpointGroupTimer(Phase phase, std::string what);
    ~CheckpointGroupTimer();  // logs
    CheckpointGroupTimer(const CheckpointGroupTimer&) = delete;
    CheckpointGroupTimer& operator=(const CheckpointGroupTimer&) = delete;

  private:
    const Phase phase_;
    const std::string what_;
    const int64_t startUs_;
};

// The machine powers off: the storage hears that it no longer stands, and stuns that wait for their
// turn are forgotten.
void CheckpointStun_PowerOff();
