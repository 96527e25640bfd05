// Management clients: nobody listens. Guest variables are settings of this run.
#include "qev/main/managementHooks.h"

#include "qev/main/configDB.h"
#include "qev/pending/pending.h"

PENDING void ZoradControl_AppStateChanged(int, int, int) {}
PENDING void VMAutomation_ReportPowerOpFinished(int, int, bool, int) {}
PENDING void QEVVmdb_ChangeStateCallback(int, int) {}
PENDING void QEVVmdb_SetRequestReset(bool) {}
PENDING void QEVVmdb_LoadConfig() {}
PENDING bool ConfigParams_Put(const ConfigParamsFields&) { return true; }
PENDING int GuestVars_Set(const std::string& key, const std::string& value, int) {
    return ConfigDB_SetAny(value, key) ? 0 : 2;
}
