// The module "Sensor": clients switch the guest's sensors between disabled, manual and
// pass-through, and set what a manual one measures. The settings are kept in the machine's
// configuration ("sensor.compass", "sensor.compass.compensatedMagneticNorth"); the USB device that
// shows the sensors to the guest follows them.
#include "devices/sensor/sensor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <span>
#include <string>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/calls/usb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "zorad/modules/Sensor.h"

namespace {

using Mode = SensorFields::Mode;
using Type = SensorFields::Type;

constexpr double kInfinity = std::numeric_limits<double>::infinity();

// These texts are what the configuration holds. The table serves for reading and writing a mode
// and for checking the number that a client passes.
constexpr CfgEnumEntry kModes[] = {{"disabled", SensorFields::SENSOR_MODE_DISABLED},
                                   {"manual", SensorFields::SENSOR_MODE_MANUAL},
                                   {"pass-through", SensorFields::SENSOR_MODE_PASS_THROUGH},
                                   {nullptr, -1}};

// Both bounds belong to the range, and a value without bounds takes any finite number. The name is
// the last part of the configuration key and appears in messages.
struct Value {
    const char* name;
    double lowest = -kInfinity;
    double highest = kInfinity;
};

// A sensor's mode and values, where the fields have them.
struct State {
    // Points into the fields it was made from, so writing through it changes them, even when the
    // State is const. It must not outlive them.
    Mode* mode;
    std::vector<double*> values;
};

struct Sensor {
    const char* name;
    // The device counts differently from SensorFields::Type, which is the index into kSensors: the
    // gyrometer is entry 3 there but number 1 for the device.
    int deviceNumber;  // of UsbSensors_SetMode
    // Names, the pointers of State and the arguments of `send` are matched by position alone, so
    // the three must list the values in the same order.
    std::vector<Value> values;
    State (*in)(SensorFields* fields);
    // Reads as many numbers as `values` has entries, without checking the length. False when the
    // device refuses.
    bool (*send)(std::span<const double> values);
    // The message when values are set while the sensor is in another mode.
    const char* notManual;
    // The message when the device refuses values that passed the checks.
    const char* failed;
};

// By type.
const Sensor kSensors[] = {
    {"accelerometer",
     0,
     {{"x"}, {"y"}, {"z"}},
     [](SensorFields* f) {
         auto& s = f->accelerometer;
         return State{&s.mode, {&s.x, &s.y, &s.z}};
     },
     [](std::span<const double> v) { return UsbSensors_SetAccelerometer(v[0], v[1], v[2]); },
     "@&!*@*@(msg.sensor.notManual.accelerometer)The accelerometer is not configured for manual "
     "data entry.",
     "@&!*@*@(msg.sensor.manualFailed.accelerometer)Manual data entry for the accelerometer "
     "failed."},
    {"ambientLight",
     3,
     {{"illuminance", 0}},
     [](SensorFields* f) {
         return State{&f->ambientLight.mode, {&f->ambientLight.illuminance}};
     },
     [](std::span<const double> v) { return UsbSensors_SetAmbientLight(v[0]); },
     "@&!*@*@(msg.sensor.notManual.ambientLight)The ambient light sensor is not configured for "
     "manual data entry.",
     "@&!*@*@(msg.sensor.manualFailed.ambientLight)Manual data entry for the ambient light sensor "
     "failed."},
    {"compass",
     2,
     {{"compensatedMagneticNorth", 0, 360}},
     [](SensorFields* f) {
         return State{&f->compass.mode, {&f->compass.compensatedMagneticNorth}};
     },
     [](std::span<const double> v) { return UsbSensors_SetCompass(v[0]); },
     "@&!*@*@(msg.sensor.notManual.compass)The compass is not configured for manual data entry.",
     "@&!*@*@(msg.sensor.manualFailed.compass)Manual data entry for the compass failed."},
    {"gyrometer",
     1,
     {{"x"}, {"y"}, {"z"}},
     [](SensorFields* f) {
         auto& s = f->gyrometer;
         return State{&s.mode, {&s.x, &s.y, &s.z}};
     },
     [](std::span<const double> v) { return UsbSensors_SetGyrometer(v[0], v[1], v[2]); },
     "@&!*@*@(msg.sensor.notManual.gyrometer)The gyrometer is not configured for manual data "
     "entry.",
     "@&!*@*@(msg.sensor.manualFailed.gyrometer)Manual data entry for the gyrometer failed."},
    {"inclinometer",
     5,
     {{"x", -180, 180}, {"y", -90, 90}, {"z", 0, 360}},
     [](SensorFields* f) {
         auto& s = f->inclinometer;
         return State{&s.mode, {&s.x, &s.y, &s.z}};
     },
     [](std::span<const double> v) { return UsbSensors_SetInclinometer(v[0], v[1], v[2]); },
     "@&!*@*@(msg.sensor.notManual.inclinometer)The inclinometer is not configured for manual data "
     "entry.",
     "@&!*@*@(msg.sensor.manualFailed.inclinometer)Manual data entry for the inclinometer failed."},
    {"location",
     6,
     {{"latitude", -90, 90},
      {"longitude", -180, 180},
      {"altitude"},
      {"horizontalAccuracy", 0},
      {"verticalAccuracy", 0}},
     [](SensorFields* f) {
         auto& s = f->location;
         return State{
             &s.mode,
             {&s.latitude, &s.longitude, &s.altitude, &s.horizontalAccuracy, &s.verticalAccuracy}};
     },
     [](std::span<const double> v) { return UsbSensors_SetLocation(v[0], v[1], v[2], v[3], v[4]); },
     "@&!*@*@(msg.sensor.notManual.location)The location sensor is not configured for manual data "
     "entry.",
     "@&!*@*@(msg.sensor.manualFailed.location)Manual data entry for the location sensor failed."},
    {"orientation",
     4,
     {{"a"}, {"b"}, {"c"}, {"d"}},
     [](SensorFields* f) {
         auto& s = f->orientation;
         return State{&s.mode, {&s.a, &s.b, &s.c, &s.d}};
     },
     [](std::span<const double> v) { return UsbSensors_SetOrientation(v[0], v[1], v[2], v[3]); },
     "@&!*@*@(msg.sensor.notManual.orientation)The orientation sensor is not configured for manual "
     "data entry.",
     "@&!*@*@(msg.sensor.manualFailed.orientation)Manual data entry for the orientation sensor "
     "failed."},
};

// ---- Settings ----------------------------------------------------------------------------------

std::string KeyOf(const Sensor& sensor) { return std::string("sensor.") + sensor.name; }

// True when the configuration had some.
bool SensorClearValues(const Sensor& sensor, SensorFields* fields) {
    // The mode in the fields is left alone; callers set it themselves.
    for (double* const value : sensor.in(fields).values) {
        *value = 0;
    }
    return CfgView_UnsetPrefix(ConfigDB_GetCfgView(), KeyOf(sensor));
}

// Sets configuration and fields together so that they agree. The file is not written here: that
// takes ConfigDB_WriteConfig.
void SensorStoreMode(const Sensor& sensor, Mode mode, SensorFields* fields) {
    CfgView_SetEnum(ConfigDB_GetCfgView(), nullptr, KeyOf(sensor), kModes, mode);
    *sensor.in(fields).mode = mode;
}

std::vector<double> ValuesOf(const State& state) {
    std::vector<double> values;
    for (const double* const value : state.values) {
        values.push_back(*value);
    }
    return values;
}

// Brings the USB device into the state that the fields say.
bool Apply(const Sensor& sensor, SensorFields* fields) {
    const State state = sensor.in(fields);
    // The mode goes first, and values follow only in manual mode. A refused mode ends it, so no
    // values are sent then. A compass on manual at 90.5 leads to UsbSensors_SetMode(2, manual) and
    // then UsbSensors_SetCompass(90.5).
    return UsbSensors_SetMode(sensor.deviceNumber, *state.mode) &&
           (*state.mode != SensorFields::SENSOR_MODE_MANUAL || sensor.send(ValuesOf(state)));
}

// Fills the fields from the configuration and brings the device in line with them. A sensor that
// can't have its configured mode ends up disabled, and its settings are removed.
void SensorGetFields(Device*, SensorFields* fields) {
    CfgView* const config = ConfigDB_GetCfgView();
    const bool hasUsb = VUsb_IsEnabled();
    bool changed = false;
    for (const Sensor& sensor : kSensors) {
        const State state = sensor.in(fields);
        const std::string key = KeyOf(sensor);
        // A negative result becomes 0, which is the disabled mode.
        const int32_t mode = CfgView_GetEnum(config, key, kModes);
        *state.mode = static_cast<Mode>(std::max(mode, 0));
        // Outside manual mode the values read as 0, even if the configuration still has some.
        for (size_t i = 0; i < state.values.size(); i++) {
            *state.values[i] = *state.mode == SensorFields::SENSOR_MODE_MANUAL
                                   ? config->GetDouble(0, key + "." + sensor.values[i].name)
                                   : 0;
        }
        const bool isLocation = &sensor == &kSensors[SensorFields::SENSOR_TYPE_LOCATION];
        // The location is never passed through. It is disabled before Apply, so the device doesn't
        // see the configured mode, and the setting stays in the configuration if the device
        // agrees.
        if (isLocation && *state.mode == SensorFields::SENSOR_MODE_PASS_THROUGH) {
            *state.mode = SensorFields::SENSOR_MODE_DISABLED;
        }
        // With USB the device decides. Without it every sensor is disabled except the location,
        // which keeps its mode and manual values.
        if (hasUsb ? !Apply(sensor, fields) : !isLocation) {
            *state.mode = SensorFields::SENSOR_MODE_DISABLED;
            // Kept in a variable, and SensorClearValues stands first in the next line, so that
            // both removals happen. In a single || expression a successful first one would skip
            // the second.
            const bool wasSet = !config->NotSet(key) && config->Unset(key);
            changed |= SensorClearValues(sensor, fields) || wasSet;
        }
    }
    // Written once for all sensors, and only if a setting was removed; an ordinary reading leaves
    // the file alone.
    if (changed) {
        ConfigDB_WriteConfig();
    }
}

// ---- Operations --------------------------------------------------------------------------------

bool CheckUsb() {
    // Callers write `CheckUsb() && good` in this order so that the check runs, and adds its
    // message, even after an earlier failure.
    if (!VUsb_IsEnabled()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.sensor.usbDisabled)Sensor unavailable because USB is disabled.");
        return false;
    }
    return true;
}

bool SensorSetMode(Device* device, Type type, Mode mode) {
    return Sensor_SetMode(device, type, mode);
}

bool CheckRange(const Sensor& sensor, const Value& value, double number) {
    // Infinity needs the separate test, as it would pass where the upper bound is infinite too.
    // NaN fails it as well.
    if (std::isfinite(number) && number >= value.lowest && number <= value.highest) {
        return true;
    }
    const std::string name = std::string(sensor.name) + "." + value.name;
    // A range without an upper end is shown half open: an illuminance of -1 is reported as outside
    // [0, infinity), a compass at 400 as outside [0, 360].
    if (value.highest == kInfinity) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.sensor.tooSmall)Sensor value %s is out of range [%f, infinity): %f.",
            name.c_str(), value.lowest, number);
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.sensor.outOfRange)Sensor value %s is out of range [%f, %f]: %f.",
            name.c_str(), value.lowest, value.highest, number);
    }
    return false;
}

// One instance for each sensor with values. The table entry of `type` must list at least as many
// values as there are numbers, because they are matched by index.
template <Type type, typename... Numbers>
bool SetValues(Device* device, Numbers... numbers) {
    const Sensor& sensor = kSensors[type];
    const std::array<double, sizeof...(numbers)> values = {numbers...};
    SensorFields* const fields = Sensor_GetFields(device);
    const State state = sensor.in(fields);
    // A failure doesn't end the checks, so the client gets all the messages at once. Setting a
    // disabled compass to 400 reports both the mode and the range.
    bool good = *state.mode == SensorFields::SENSOR_MODE_MANUAL;
    if (!good) {
        Msg_AppendString(sensor.notManual);
    }
    for (size_t i = 0; i < values.size(); i++) {
        good = CheckRange(sensor, sensor.values[i], values[i]) && good;
    }
    good = CheckUsb() && good;
    // The device is asked before anything is stored, so a refusal leaves fields and configuration
    // as they were.
    if (good && !sensor.send(values)) {
        Msg_AppendString(sensor.failed);
        good = false;
    }
    if (good) {
        for (size_t i = 0; i < values.size(); i++) {
            *state.values[i] = values[i];
            // Zero is the default and is not stored; reading a missing value gives 0 again. Only
            // the configuration in memory changes here, and the file follows with the next
            // ConfigDB_WriteConfig.
            CfgView_SetDoubleIfNotDefault(ConfigDB_GetCfgView(), KeyOf(sensor).c_str(),
                                          sensor.values[i].name, 0, values[i]);
        }
        Sensor_Put(device);
    }
    return good;
}

// Changes the field only. Neither the configuration nor the USB device learns of it.
bool SensorUpdateLiveData(Device* device, bool update) {
    Sensor_GetFields(device)->updateLiveData = update;
    Sensor_Put(device);
    return true;
}

bool PowerOn() {
    auto* const device = new Device("Sensor", &Device_DefaultOps);
    // Sensor_SetMode takes this lock, so the device needs it before Device_Register lets others
    // find it.
    device->lock = Device_GetDefaultLock();
    device->zoradClass = Sensor_GetZoradClass();
    Device_Register(device);
    Sensor_Publish();
    return true;
}

}  // namespace

// The operations that set values are instances of SetValues, told apart by the type that selects
// their table entry.
const ZoradVTable_Sensor _zoradvtable_Sensor = {
    .fieldsGet = SensorGetFields,
    .SetMode = {.sync = SensorSetMode},
    .SetAccelerometer = {.sync = SetValues<SensorFields::SENSOR_TYPE_ACCELEROMETER>},
    .SetAmbientLight = {.sync = SetValues<SensorFields::SENSOR_TYPE_AMBIENT_LIGHT>},
    .SetCompass = {.sync = SetValues<SensorFields::SENSOR_TYPE_COMPASS>},
    .SetGyrometer = {.sync = SetValues<SensorFields::SENSOR_TYPE_GYROMETER>},
    .SetInclinometer = {.sync = SetValues<SensorFields::SENSOR_TYPE_INCLINOMETER>},
    .SetLocation = {.sync = SetValues<SensorFields::SENSOR_TYPE_LOCATION>},
    .SetOrientation = {.sync = SetValues<SensorFields::SENSOR_TYPE_ORIENTATION>},
    .UpdateLiveData = {.sync = SensorUpdateLiveData},
};

POWERON_ROW(107, "Sensor", PowerOn, nullptr);

// If the type is valid but the change fails, the sensor doesn't keep its former mode: it is
// disabled and its values are cleared. An invalid type leaves all sensors as they are.
bool Sensor_SetMode(Device* device, int32_t type, int32_t mode) {
    const RecLockScope lock(device->lock);
    SensorFields* const fields = Sensor_GetFields(device);
    // Null stands for an invalid type. The checks go on nevertheless, so that a wrong mode is
    // reported too.
    const Sensor* const sensor =
        type >= 0 && type < static_cast<int32_t>(std::size(kSensors)) ? &kSensors[type] : nullptr;
    bool good = true;
    if (sensor == nullptr) {
        Msg_AppendFormatted("@&!*@*@(msg.sensor.invalidType)Invalid sensor type: %d.", type);
        good = false;
    }
    if (CfgEnum_FindByValue(mode, kModes) == nullptr) {
        Msg_AppendFormatted("@&!*@*@(msg.sensor.invalidMode)Invalid sensor mode: %d.", mode);
        good = false;
    }
    good = CheckUsb() && good;
    // `good` implies that `sensor` isn't null, since an invalid type has cleared it above.
    if (good && !UsbSensors_SetMode(sensor->deviceNumber, mode)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.sensor.failedToChangeMode)Failed to change to sensor mode: %d.", mode);
        good = false;
    }
    if (sensor != nullptr) {
        // Values survive only a successful change to manual mode, for instance from manual to
        // manual.
        if (!good || mode != SensorFields::SENSOR_MODE_MANUAL) {
            SensorClearValues(*sensor, fields);
        }
        // Comes after the clearing, which uses the same key as its prefix.
        SensorStoreMode(
            *sensor, good ? static_cast<Mode>(mode) : SensorFields::SENSOR_MODE_DISABLED, fields);
    }
    // Also needed after a failure, because the sensor has then been disabled in the configuration.
    ConfigDB_WriteConfig();
    if (good) {
        Sensor_Put(device);
    }
    return good;
}
