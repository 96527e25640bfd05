// What a device leaves for the one that replaces it when the machine restarts within the process
// (powerCycle.h): its connections to other programs and to the host's networks.
//
//     PowerOff:  if (PowerCycle_IsRestarting()) { Restart_Keep("serial0", std::move(stream)); }
//     PowerOn:   auto stream = Restart_Take<SerialStream>("serial0");
//
// What nobody has taken is destroyed when the guest runs again, or when the restart has failed. So
// a thing must not need its device, nor be called by anybody, while it is kept. Any thread.
#pragma once

#include <memory>
#include <string>

class RestartKept {
  public:
    virtual ~RestartKept() = default;
};

// Replaces what was kept under that name.
void Restart_Keep(const std::string& name, std::unique_ptr<RestartKept> thing);
std::unique_ptr<RestartKept> Restart_TakeAny(const std::string& name);
// Null when there is nothing. The name decides what type it is of.
template <typename T>
std::unique_ptr<T> Restart_Take(const std::string& name) {
    return std::unique_ptr<T>(static_cast<T*>(Restart_TakeAny(name).release()));
}

// By the run loop.
void Restart_DropKept();
