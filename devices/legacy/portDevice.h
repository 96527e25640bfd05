// What serial and parallel ports have in common as devices: a light, and that people connect them
// to something of the host, or disconnect them.
#pragma once

#include "devices/legacy/sioZorad.h"
#include "qev/main/device/device.h"
#include "qev/main/device/led.h"

struct PortDevice : Device {
    // "serialN" or "parallelN", under the default device lock. Older machines have some ports
    // whether they are configured or not; those can't be connected.
    PortDevice(SIOPortKind kind, unsigned number, const CheckpointGroupOps* checkpointOps);
    ~PortDevice() override;

    // Opens or closes the host's end, if it isn't so already, and returns whether it is open now.
    // A failure leaves a pending message. Called under the device's lock.
    virtual bool SetOpen(bool open) = 0;

    const SIOPortKind kind;
    LED* const led;
};
