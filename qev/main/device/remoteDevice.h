// Devices whose backing lives on a remote client's machine: CD-ROMs, floppies, USB devices.
//
// The client's connection comes in through the host's authentication daemon or, where the
// configuration enables it, on a TCP port. It names a device of the machine, which it then backs
// until either side disconnects; messages go both ways.
//
// Main thread; device functions are called under the device's lock.
#pragma once

#include <cstdint>
#include <span>

struct Device;

// Sends data to the client that backs the device. Does nothing without one. A failing connection
// disconnects the device from the poll loop.
void RemoteDevice_SendData(Device* device, uint32_t argument, std::span<const uint8_t> payload);

// Sends what is queued and takes in one message, or part of one, within the time-out; -1 waits
// without end. False when either failed, and when the device has no client, also after a message
// that ended the connection.
[[nodiscard]] bool RemoteDevice_Wait(Device* device, int timeoutMs);
