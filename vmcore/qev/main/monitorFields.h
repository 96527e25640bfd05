// The monitor's settings as management clients see them: the fields of the device "Monitor".
#pragma once

struct ZoradClass;

enum class MonitorAssist : int { Automatic = 0, Hardware = 1, Software = 2 };

struct MonitorFields {
    bool disableAcceleration;
    MonitorAssist virtualMMU;
    MonitorAssist virtualExecution;
    bool guestIntegrity;
    bool virtualVTd;
    bool windowsVBS;
};

MonitorFields Monitor_GetFields();  // as configured. Main thread.

// The device's management interface, whose refresh publishes the fields; null: none.
const ZoradClass* Monitor_GetZoradClass();
