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
#include "vmcore/qev/main/monitorFields.h"

PENDING void ZoradControl_AppStateChanged(int, int, int) {}
PENDING void VMAutomation_ReportPowerOpFinished(int, int, bool, int) {}
PENDING void QEVVmdb_ChangeStateCallback(int, int) {}
PENDING void QEVVmdb_SetRequestReset(bool) {}
PENDING void QEVVmdb_LoadConfig() {}
PENDING bool ConfigParams_Put(const ConfigParamsFields&) { return true; }
PENDING int GuestVars_Set(const std::string& key, const std::string& value, int) {
    return ConfigDB_SetAny(value, key) ? 0 : 2;
}

PENDING bool QEVVmdb_LateInit() { return true; }
PENDING unsigned QEVVmdb_GetNumConnections(const char*) { return 0; }
PENDING std::optional<SecretText> QEVVmdb_GetKeyLocatorCache() { return {}; }
PENDING bool QEVVmdb_SetLogFileName(const std::string&) { return true; }
PENDING void Zorad_ReportExitError(int) {}
PENDING bool Zorad_SetPowerOnProgress(uint64_t, uint64_t) { return false; }
PENDING void Zorad_FailHotPlugRequest() {}
PENDING void Zorad_StopListen() {}
PENDING void ZoradTransport_ServerResumeListen() {}
PENDING bool ZoradHotPlugManager_IsBatchActive(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.noActiveBatch)Not currently processing an active "
                   "hot-plug batch.");
    return false;
}
PENDING bool Chipset_Put(const ChipsetZoradFields&) { return true; }
PENDING bool HotButton_Put(const HotButtonFields&) { return true; }
PENDING void QEVVmdb_PublishMemoryHotadd(uint32_t, uint32_t) {}
PENDING bool Serial_Put(const std::vector<SerialFields>&) { return true; }
PENDING bool Parallel_Put(const std::vector<ParallelFields>&) { return true; }
PENDING bool MiscOpts_Put(const MiscOptsFields&) { return true; }
PENDING bool Upgrade_Put(const UpgradeFields&) { return true; }
PENDING bool FeatureCompat_Put(const FeatureCompatFields&) { return true; }
PENDING bool GuestOS_Put(const GuestOSFields&) { return true; }
PENDING const ZoradClass* FeatureCompat_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* GuestOS_GetZoradClass() { return nullptr; }
PENDING void QEVVmdbGuest_SetToolsImagePath(const std::optional<std::string>&) {}
PENDING std::optional<std::string> ToolsISO_SelectImage(const std::string&, const std::string&,
                                                        const std::optional<std::string>&, bool) {
    return {};
}
PENDING bool Bios_Put(const BiosFields&) { return true; }
PENDING const ZoradClass* Bios_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* GuestIsolation_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* Serial_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* Parallel_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* Upgrade_GetZoradClass() { return nullptr; }
PENDING void VMAutomation_ReportEvent(int) {}
PENDING bool VMAutomation_HandleCLIHLTEvent() { return false; }
PENDING void VMAutomation_ReportResetPowerOn() {}

PENDING unsigned ZoradTransport_ServerNumClients() { return 0; }
PENDING bool QEVVmdb_IsInstanceZero() { return true; }
PENDING void QEVVmdb_PumpPoll(bool wait) {
    Poll_LoopTimeout(false, nullptr, PollClassPump, wait ? 1'000'000 : 0);
}
PENDING void QEVVmdb_DialogQueue(VUIDialogType, int, const MsgList&, const char* const*, int) {}
PENDING void Zorad_MessageQueue(VUIDialogType, int, const MsgList&, const char* const*, int) {}
PENDING void QEVVmdb_DialogReply(int, int) {}
PENDING void Zorad_MessageDismiss(int, int) {}
PENDING void Zorad_MsgPostHook(MsgSeverity, const MsgList&) {}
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
PENDING bool UUIDQEV_Put(const UUIDQEVFields&) { return true; }
PENDING const ZoradClass* PolicyState_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* Monitor_GetZoradClass() { return nullptr; }
