/*
 * Answers the sensor calls for a host that has no sensors. The flag set by SensorLib_Init is the
 * one piece of state, and no function here reads it, so the other calls answer the same before and
 * after it. Error texts come from one switch: SensorLib_MsgError gives a string with a message ID
 * in front, and SensorLib_Err2String passes it through MsgFmt_English.
 */
#include "lib/sensorLib/sensorLib.h"

#include "lib/user/msgFmt.h"

bool sensorInitialized;

bool SensorLib_Init() { return sensorInitialized = true; }

void SensorLib_Exit() { sensorInitialized = false; }

const char* SensorLib_MsgError(SensorLibError error) {
    switch (error) {
        case SensorLibError::Success:
            return "@&!*@*@(msg.sensorlib.success)Success";
        case SensorLibError::NotAvailable:
            return "@&!*@*@(msg.sensorlib.notAvailable)Sensor not available";
        case SensorLibError::NoData:
            return "@&!*@*@(msg.sensorlib.noData)No data available";
        case SensorLibError::Internal:
            return "@&!*@*@(msg.sensorlib.internal)Internal error";
    }
    // Reached by values outside the enum, such as 7 cast to SensorLibError, so the result isn't
    // null for them either.
    return "@&!*@*@(msg.sensorlib.unknown)Unknown error";
}

const char* SensorLib_Err2String(SensorLibError error) {
    return MsgFmt_English(SensorLib_MsgError(error));
}

// No sensor is ever open, so the calls that take one have nothing to keep.

SensorLibError SensorLib_OpenSensor(SensorLibSensor** sensor, int, MXUserRecLock*) {
    *sensor = nullptr;
    return SensorLibError::NotAvailable;
}

void SensorLib_CloseSensor(SensorLibSensor*) {}

void SensorLib_AddRef(SensorLibSensor*) {}

void SensorLib_Release(SensorLibSensor*) {}

SensorLibError SensorLib_RequestData(SensorLibSensor*, SensorLibDataFn, void*) {
    return SensorLibError::NoData;
}

SensorLibError SensorLib_Subscribe(SensorLibSensor*, SensorLibDataFn, void*) {
    return SensorLibError::NotAvailable;
}

void SensorLib_Unsubscribe(SensorLibSensor*) {}

SensorLibError SensorLib_SetReportInterval(SensorLibSensor*) { return SensorLibError::Success; }
