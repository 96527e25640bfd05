/*
 * Gives serial and parallel ports what they share as devices: a name, a light and, for configured
 * ports, a connect operation that leaves the work to SetOpen.
 */
#include "devices/legacy/portDevice.h"

#include "lib/config/configDB.h"

namespace {

DeviceConnectResult Connect(Device* device, bool on) {
    auto* const port = static_cast<PortDevice*>(device);
    const bool isOpen = port->SetOpen(on);
    // Compared with what was asked for, so a disconnection that leaves the host's end open fails,
    // too, and the light still shows it as open.
    const DeviceConnectResult result =
        on == isOpen ? DEVICE_CONNECT_DONE : DEVICE_CONNECT_NOT_CONNECTABLE;
    LED_SetEnabled(port->led, isOpen);
    SIOZorad_ReportConnection(port->kind, port, on, result);
    return result;
}

constexpr DeviceOps kConfiguredOps = {.powerOff = Device_DefaultPowerOff, .connect = Connect};

std::string NameOf(SIOPortKind kind, unsigned number) {
    return (kind == SIOPortKind::Serial ? "serial" : "parallel") + std::to_string(number);
}

}  // namespace

PortDevice::PortDevice(SIOPortKind kind, unsigned number, const CheckpointGroupOps* checkpointOps)
    : Device(NameOf(kind, number), &Device_DefaultOps),
      kind(kind),
      led(LED_Create(name, kind == SIOPortKind::Serial ? LED_SERIAL : LED_PARALLEL, 0)) {
    // Without this setting the default operations stay, and Connect isn't reachable through ops.
    if (ConfigDB_GetBool(false, "%s.present", name.c_str())) {
        ops = &kConfiguredOps;
    }
    lock = Device_GetDefaultLock();
    this->checkpointOps = checkpointOps;
}

PortDevice::~PortDevice() { LED_Destroy(led); }
