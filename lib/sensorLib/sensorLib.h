// The host's physical sensors (location, orientation, light and the like), as the virtual USB
// sensors read them.
//
// This host platform has none: opening a sensor always fails with NotAvailable, asking for data
// with NoData, and the virtual sensors see an empty set.
#pragma once

#include <cstdint>

struct MXUserRecLock;
struct SensorLibSensor;

enum class SensorLibError : int {
    Success = 0,
    NotAvailable = 1,
    NoData = 2,
    Internal = 3,
};

// Called with the sensor's lock held.
using SensorLibDataFn = void (*)(void* clientData, SensorLibSensor* sensor);

extern bool sensorInitialized;  // between SensorLib_Init and SensorLib_Exit

bool SensorLib_Init();
void SensorLib_Exit();

// The message string of an error, for user messages, and its English text. Never null.
const char* SensorLib_MsgError(SensorLibError error);
const char* SensorLib_Err2String(SensorLibError error);

// The new sensor has one reference, which SensorLib_CloseSensor gives back. `lock` (may be null)
// is the caller's and guards all calls for the sensor.
[[nodiscard]] SensorLibError SensorLib_OpenSensor(SensorLibSensor** sensor, int type,
                                                  MXUserRecLock* lock);
void SensorLib_CloseSensor(SensorLibSensor* sensor);  // drops what is still asked for
void SensorLib_AddRef(SensorLibSensor* sensor);
void SensorLib_Release(SensorLibSensor* sensor);

// Asks for one reading, or for every new one.
[[nodiscard]] SensorLibError SensorLib_RequestData(SensorLibSensor* sensor,
                                                   SensorLibDataFn callback, void* clientData);
[[nodiscard]] SensorLibError SensorLib_Subscribe(SensorLibSensor* sensor, SensorLibDataFn callback,
                                                 void* clientData);
void SensorLib_Unsubscribe(SensorLibSensor* sensor);
[[nodiscard]] SensorLibError SensorLib_SetReportInterval(SensorLibSensor* sensor);
