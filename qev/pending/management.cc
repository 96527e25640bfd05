// Management clients: nobody listens. Guest variables are settings of this run.
#include "qev/calls/automation.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"

#include "lib/poll/poll.h"
#include "lib/user/msgList.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/policyQEV.h"
#include "qev/pending/pending.h"

PENDING void VMAutomation_ReportPowerOpFinished(int, int, bool, int) {}
PENDING void QEVVmdb_ChangeStateCallback(int, int) {}
PENDING void QEVVmdb_SetRequestReset(bool) {}
PENDING void QEVVmdb_LoadConfig() {}
PENDING int GuestVars_Set(const std::string& key, const std::string& value, int) {
    return ConfigDB_SetAny(value, key) ? 0 : 2;
}

PENDING bool QEVVmdb_LateInit() { return true; }
PENDING unsigned QEVVmdb_GetNumConnections(const char*) { return 0; }
PENDING std::optional<SecretText> QEVVmdb_GetKeyLocatorCache() { return {}; }
PENDING bool QEVVmdb_SetLogFileName(const std::string&) { return true; }
PENDING void QEVVmdb_PublishMemoryHotadd(uint32_t, uint32_t) {}
PENDING void QEVVmdbGuest_SetToolsImagePath(const std::optional<std::string>&) {}
PENDING std::optional<std::string> ToolsISO_SelectImage(const std::string&, const std::string&,
                                                        const std::optional<std::string>&, bool) {
    return {};
}
PENDING void VMAutomation_ReportEvent(int) {}
PENDING void VMAutomation_ReportResetPowerOn() {}

PENDING bool QEVVmdb_IsInstanceZero() { return true; }
PENDING void QEVVmdb_PumpPoll(bool wait) {
    Poll_LoopTimeout(false, nullptr, PollClassPump, wait ? 1'000'000 : 0);
}
PENDING void QEVVmdb_DialogQueue(VUIDialogType, int, const MsgList&, const char* const*, int) {}
PENDING void QEVVmdb_DialogReply(int, int) {}
PENDING void VMAutomation_OpenUIDialog(bool) {}
PENDING void VMAutomation_CloseUIDialog(bool) {}
PENDING bool QEVVmdb_Progress(const char*, const std::string&, int, bool) { return false; }
PENDING std::optional<std::string> QEVVmdb_LazyProgressStart(const char*, const std::string&,
                                                             bool) {
    return {};
}
PENDING bool QEVVmdb_LazyProgress(const std::string&, const char*, const std::string&, bool, int) {
    return false;
}
PENDING void QEVVmdb_LazyProgressEnd(const std::string&) {}
PENDING void QEVVmdb_AddStatusMessage(const std::string&, int) {}
PENDING void QEVVmdb_RemoveStatusMessage(int) {}
PENDING void QEVVmdb_SetToolsVersionStatus(bool, int) {}
PENDING bool QEVVmdb_UpdateMStat(const std::string&, const std::string&, const std::string&) {
    return true;
}
PENDING bool QEVVmdb_SetUUIDLocation(const std::string&) { return true; }
PENDING bool QEVVmdb_SetUUIDBios(const std::string&) { return true; }
