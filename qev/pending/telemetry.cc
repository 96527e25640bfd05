// The telemetry file: nothing is collected.
#include "qev/main/telemetryQEV.h"

#include "qev/pending/pending.h"

PENDING bool TelemetryQEV_RegisterCallback(TelemetryWriter) { return false; }
PENDING bool TelemetryQEV_WriteData(const TelemetryData&) { return false; }
