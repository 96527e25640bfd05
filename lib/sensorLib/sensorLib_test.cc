/*
 * Opens a sensor through a non-null pointer, so that finding null proves the write, and checks the
 * plain English error texts.
 */
#include "lib/sensorLib/sensorLib.h"

#include <gtest/gtest.h>

namespace {

TEST(SensorLib, HasNoSensorsAndSaysSo) {
    auto* sensor = reinterpret_cast<SensorLibSensor*>(1);
    const SensorLibError error = SensorLib_OpenSensor(&sensor, 3, nullptr);
    EXPECT_EQ(sensor, nullptr);
    EXPECT_STREQ(SensorLib_Err2String(error), "Sensor not available");
    EXPECT_STREQ(SensorLib_Err2String(static_cast<SensorLibError>(7)), "Unknown error");
}

}  // namespace
