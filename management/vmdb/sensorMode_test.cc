// A client of the tree database changes the setting of a sensor.
#include <gmock/gmock.h>

#include "devices/sensor/sensor.h"
#include "lib/log/logOutput.h"
#include "management/vmdb/callbacks.h"
#include "qev/calls/usb.h"
#include "qev/main/device/device.h"
#include "qev/zorad/zorad.h"

namespace {

// Sends updates of sensor settings to QEVVmdbCbSensorModeChanged and compares the pairs of type
// and mode that come out. The three functions below answer its calls to the USB, device and sensor
// code, and Sensor_SetMode appends to changes, so the expected list also fixes the order.
bool usbEnabled = true;
std::vector<std::pair<int32_t, int32_t>> changes;  // type and mode

}  // namespace

bool VUsb_IsEnabled() { return usbEnabled; }
Device* Zorad_LookupDevice(std::string_view module) {
    static Device device("Sensor", &Device_DefaultOps);
    return module == "Sensor" ? &device : nullptr;
}
bool Sensor_SetMode(Device*, int32_t type, int32_t mode) {
    changes.emplace_back(type, mode);
    return true;
}

namespace {

TEST(SensorMode, FollowsTheSetting) {
    const auto change = [](const char* sensor, const char* value, VmdbAction action) {
        const VmdbUpdate update = {
            .action = action,
            .path = std::string("/vm/#_QEV/qev/cfgState/val/") + sensor + "/",
            .value = value};
        QEVVmdbCbSensorModeChanged(nullptr, {&update, 1});
    };
    change("sensorAccelerometer", "pass-through", VmdbAction::Set);
    change("sensorLocation", "pass-through", VmdbAction::Set);  // the host has none
    change("sensorOrientation", "manual", VmdbAction::Set);
    change("sensorCompass", "disabled", VmdbAction::Set);
    // An Unset, a Set while USB is off and an empty span add no pair: of the seven calls only the
    // first four leave a trace, such as (0, 2) for the accelerometer's pass-through.
    change("sensorCompass", "manual", VmdbAction::Unset);
    usbEnabled = false;
    change("sensorCompass", "manual", VmdbAction::Set);
    QEVVmdbCbSensorModeChanged(nullptr, {});
    EXPECT_THAT(changes, testing::ElementsAre(std::pair(0, 2), std::pair(5, 0), std::pair(6, 1),
                                              std::pair(2, 0)));
}

}  // namespace
