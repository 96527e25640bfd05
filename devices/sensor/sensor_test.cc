/*
 * Puts recording functions in the place of the USB device and drives the sensor module through its
 * configuration, Sensor_SetMode and the operations in its table. Start sets the answers of the
 * device, loads the settings and powers the module on, so it comes first in each test. The tests
 * then compare the module's fields with the modes and values that reached the device, the pending
 * messages and the saved configuration. The recorded state is global and outlives a single test.
 */
#include "devices/sensor/sensor.h"

#include "qev/calls/usb.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/main/testing/ownTree.h"
#include "zorad/modules/Sensor.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// The USB device.
bool usbEnabled;
// Makes the functions that set modes and values return false. They still record what they were
// given.
bool refuses;
// Indexed by the device's own sensor numbers, not by SensorFields::Type.
std::array<int, 7> modes;
// The values of the latest call, whichever sensor it was for. Start doesn't empty it.
std::vector<double> sent;

bool Take(std::vector<double> values) {
    sent = std::move(values);
    return !refuses;
}

}  // namespace

bool VUsb_IsEnabled() { return usbEnabled; }
bool UsbSensors_SetMode(int sensor, int mode) {
    modes[sensor] = mode;
    return !refuses;
}
bool UsbSensors_SetAccelerometer(double x, double y, double z) { return Take({x, y, z}); }
bool UsbSensors_SetGyrometer(double x, double y, double z) { return Take({x, y, z}); }
bool UsbSensors_SetCompass(double north) { return Take({north}); }
bool UsbSensors_SetAmbientLight(double light) { return Take({light}); }
bool UsbSensors_SetOrientation(double a, double b, double c, double d) {
    return Take({a, b, c, d});
}
bool UsbSensors_SetInclinometer(double x, double y, double z) { return Take({x, y, z}); }
bool UsbSensors_SetLocation(double a, double b, double c, double d, double e) {
    return Take({a, b, c, d, e});
}

namespace {

class Sensors : public machineTest::Machine {
  protected:
    void Start(bool hasUsb, const std::string& settings) {
        // The device's answers are set before power-on, since the module asks for them when it
        // reads its configuration.
        usbEnabled = hasUsb;
        refuses = false;
        modes = {};
        Configure(settings);
        ASSERT_TRUE(PowerOnModule("Sensor"));
        device_ = Device_Lookup("Sensor");
    }
    const SensorFields& Fields() const { return *Sensor_GetFields(device_); }
    bool SetMode(int32_t type, int32_t mode) { return Sensor_SetMode(device_, type, mode); }

    Device* device_ = nullptr;
};

TEST_F(Sensors, FollowTheConfiguration) {
    Start(true,
          "sensor.compass = manual\nsensor.compass.compensatedMagneticNorth = 90.5\n"
          "sensor.gyrometer = pass-through\nsensor.location = pass-through\n");
    EXPECT_EQ(Fields().compass.compensatedMagneticNorth, 90.5);
    // The location can't be passed through, so it reads as disabled.
    EXPECT_EQ(Fields().location.mode, SensorFields::SENSOR_MODE_DISABLED);
    // In the device's order, the gyrometer is number 1 and passed through (2), the compass is
    // number 2 and manual (1). The location, number 6, was given 0.
    EXPECT_THAT(modes, testing::ElementsAre(0, 2, 1, 0, 0, 0, 0));
    EXPECT_THAT(sent, testing::ElementsAre(90.5));

    // Leaving manual mode must remove the value from the configuration and from the fields.
    EXPECT_TRUE(SetMode(SensorFields::SENSOR_TYPE_COMPASS, 2));
    EXPECT_THAT(SavedConfig(), AllOf(HasSubstr("sensor.compass = \"pass-through\""),
                                     Not(HasSubstr("compensatedMagneticNorth"))));
    EXPECT_EQ(Fields().compass.compensatedMagneticNorth, 0);
    refuses = true;
    EXPECT_FALSE(SetMode(SensorFields::SENSOR_TYPE_COMPASS, 1));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("Failed to change to sensor mode: 1"));
    // After a refusal the compass is disabled; it doesn't return to pass-through.
    EXPECT_EQ(Fields().compass.mode, SensorFields::SENSOR_MODE_DISABLED);
}

TEST_F(Sensors, NeedUsb) {
    Start(false,
          "sensor.compass = manual\nsensor.compass.compensatedMagneticNorth = 90.5\n"
          "sensor.location = manual\nsensor.location.altitude = 100.0\n");
    EXPECT_EQ(Fields().compass.mode, SensorFields::SENSOR_MODE_DISABLED);
    // The location works without USB, so its mode and altitude stay, while the compass loses its
    // settings.
    EXPECT_EQ(Fields().location.mode, SensorFields::SENSOR_MODE_MANUAL);
    EXPECT_EQ(Fields().location.altitude, 100);
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("sensor.compass")));
    EXPECT_FALSE(SetMode(0, 1));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("USB is disabled"));
}

TEST_F(Sensors, RefuseWhatIsntThere) {
    Start(true, "sensor.compass = manual\nsensor.compass.compensatedMagneticNorth = 90.5\n");
    // The types run from 0 to 6, so 7 is the first number past the table.
    EXPECT_FALSE(SetMode(7, 0));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("Invalid sensor type: 7"));
    // With both numbers wrong, both are reported, and the compass stays manual because no sensor
    // was selected.
    EXPECT_FALSE(SetMode(-1, 3));
    EXPECT_THAT(Msg_TakeText(), AllOf(HasSubstr("type: -1"), HasSubstr("mode: 3")));
    EXPECT_EQ(Fields().compass.mode, SensorFields::SENSOR_MODE_MANUAL);
    // Here the sensor is valid and only the mode is wrong, which disables it.
    EXPECT_FALSE(SetMode(SensorFields::SENSOR_TYPE_COMPASS, 3));
    EXPECT_EQ(Fields().compass.mode, SensorFields::SENSOR_MODE_DISABLED);
    // Drops the message about mode 3, so that the next check sees only what SetCompass reports.
    Msg_Reset(false);
    EXPECT_FALSE(_zoradvtable_Sensor.SetCompass.sync(device_, 400));
    EXPECT_THAT(Msg_TakeText(),
                AllOf(HasSubstr("not configured for manual"),
                      HasSubstr("compass.compensatedMagneticNorth is out of range")));
}

TEST_F(Sensors, TakeManualValues) {
    Start(true, "");
    // Every sensor must be manual, or the cases below would be refused for their mode and not for
    // their values.
    for (int type = 0; type < 7; type++) {
        ASSERT_TRUE(SetMode(type, 1));
    }
    const ZoradVTable_Sensor& table = _zoradvtable_Sensor;
    // A case is a call and a part of the message it should leave. The first one puts all three
    // angles exactly on a bound, which is allowed.
    const struct {
        std::function<bool()> set;
        const char* message;  // null: accepted
    } kCases[] = {
        {[&] { return table.SetInclinometer.sync(device_, -180, 90, 360); }, nullptr},
        {[&] { return table.SetInclinometer.sync(device_, 0, 91, 0); }, "inclinometer.y"},
        {[&] { return table.SetAmbientLight.sync(device_, -1); }, "infinity"},
        {[&] { return table.SetAccelerometer.sync(device_, NAN, 0, 0); }, "accelerometer.x"},
        {[&] { return table.SetAccelerometer.sync(device_, 0, INFINITY, 0); }, "accelerometer.y"},
        {[&] { return table.SetAccelerometer.sync(device_, -1e9, 0, 0); }, nullptr},
        {[&] { return table.SetLocation.sync(device_, 91, 0, 0, 0, 0); }, "latitude"},
        {[&] { return table.SetLocation.sync(device_, 48.1, 11.6, 520, 5, 0); }, nullptr},
        {[&] { return table.SetOrientation.sync(device_, 1, 2, 3, 4); }, nullptr},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(c.set(), c.message == nullptr);
        EXPECT_THAT(Msg_TakeText(), HasSubstr(c.message == nullptr ? "" : c.message));
    }
    // The orientation was the last case, so its four numbers are the latest that reached the
    // device.
    EXPECT_THAT(sent, testing::ElementsAre(1, 2, 3, 4));
    EXPECT_EQ(Fields().location.longitude, 11.6);
    // Setting values changes the configuration in memory only, so it has to be written before the
    // file is checked.
    ConfigDB_WriteConfig();
    // The latitude is compared without a closing quote, so more digits may follow. The vertical
    // accuracy was set to 0, the default, and is therefore not stored.
    EXPECT_THAT(SavedConfig(), AllOf(HasSubstr("sensor.location.latitude = \"48.1"),
                                     Not(HasSubstr("verticalAccuracy"))));
    EXPECT_TRUE(table.UpdateLiveData.sync(device_, true));
    EXPECT_TRUE(Fields().updateLiveData);
}

}  // namespace
