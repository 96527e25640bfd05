#include "qev/zorad/hotPlugManager.h"

#include <algorithm>
#include <map>
#include <memory>
#include <utility>

#include "lib/config/cfgView.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolError.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/ethernet.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/device/hotPlug.h"
#include "qev/operations/operations.h"
#include "qev/zorad/zorad.h"
#include "qev/zorad/zoradInt.h"
#include "zorad/modules/HotPlugManager.h"

namespace {

constexpr uint64_t kUsPerSecond = 1'000'000;
constexpr uint64_t kRemovePollUs = 500'000;
constexpr char kModule[] = "HotPlugManager";

int64_t activeBatchId = 0;  // 0: none
ZoradRequest endRequest;    // while the batch is carried out

MXUserExclLock* ParameterLock() {
    static MXUserExclLock* lock = nullptr;
    return MXUser_GetOrCreateExclLock(&lock, "hotPlugParameterLock", kLeafRank);
}
std::map<std::string, std::unique_ptr<CfgView>> stagedConfigs;  // guarded by it

void DropStagedConfigs() {
    const ExclLockScope lock(ParameterLock());
    stagedConfigs.clear();
}

enum class Hint { Begin, End };

// The storage behind the machine hears that its devices change.
void ZoradHotPlugManagerPlatformHint(Hint hint) {
    const std::string configPath = ConfigDB_GetConfigFilePath().value_or("");
    const SnapshotError error =
        hint == Hint::Begin ? Snapshot_PlatformHintBegin(configPath, SnapshotHintKind::HotPlug)
                            : Snapshot_PlatformHintEnd(configPath, SnapshotHintKind::HotPlug);
    if (error.Failed()) {
        Warning("%s: Failed to deliver platform hint on %s batch: %s.\n", __func__,
                hint == Hint::Begin ? "begin" : "end", Snapshot_Err2String(error));
    }
}

void PublishBatch(int64_t id, bool fsrPending) {
    Device* const device = Zorad_LookupDevice(kModule);
    if (device == nullptr) {
        return;
    }
    Device_Lock(device);
    HotPlugManagerFields* const fields = HotPlugManager_GetFields(device);
    fields->batchID = id;
    fields->fsrPending = fsrPending;
    HotPlugManager_Put(device);
    Device_Unlock(device);
}

void ZoradHotPlugManagerEndBatchCB(void*, int status, const MsgList& messages) {
    activeBatchId = 0;
    const ZoradRequest request = std::exchange(endRequest, {});
    const bool ok = status >= 0 && !MsgList_HasMsg(messages);
    const bool handedOver =
        ok && AppState_Get(AppStateVariable::Checkpoint) == APPSTATE_HANDED_OVER;
    PublishBatch(0, handedOver);
    if (handedOver) {
        Zorad_ReplyWaitForShutdown(request);
    } else {
        ZoradHotPlugManager_Answer(request, status, messages);
    }
}

void OnBatchExpired(void*);
void ForgetExpiry() {
    Poll_CallbackRemove(PollMaskMain | PollMaskPaused, 0, OnBatchExpired, nullptr, PollRTime);
}

void EndBatch(bool commit) {
    ForgetExpiry();
    DropStagedConfigs();
    Devices_HotPlugCommitBatch(commit, ZoradHotPlugManagerEndBatchCB, endRequest.state.get());
    ZoradHotPlugManagerPlatformHint(Hint::End);
    Zorad_EthernetClearBatchMarks();
}

void OnBatchExpired(void*) {
    Log("HotPlugManager: A batch has reached its time limit, and is rolled back.\n");
    EndBatch(false);
}

// ---- Waiting for a removal -------------------------------------------------------------------

struct Removal {
    ZoradDeviceRequest target;
    ZoradHotPlugDoneFn done;
    uint64_t timeoutUs;
    uint64_t elapsedUs = 0;

    bool IsPresent() const { return ConfigDB_GetBool(false, "%s.present", target.name.c_str()); }
};

void ZoradHotRemovePoll(void* data) {
    std::unique_ptr<Removal> removal(static_cast<Removal*>(data));
    const char* const name = removal->target.name.c_str();
    if (!removal->IsPresent()) {
        Log_Level(LOG_LEVEL_VERBOSE, "%s: device '%s' has disappeared.\n", __func__, name);
        removal->done(removal->target, HOTPLUG_DONE, {});
    } else if (Operations_IsUnderWay(Operation::Pause)) {
        removal->done(removal->target, HOTPLUG_FAILED,
                      MsgList_Create("@&!*@*@(msg.zorad.hotRemovePaused)The virtual machine is "
                                     "paused. The guest operating system releases the device '%s' "
                                     "when it runs again.",
                                     name));
    } else if (removal->elapsedUs >= removal->timeoutUs) {
        Warning("%s: device '%s' failed to disappear.\n", __func__, name);
        removal->done(removal->target, HOTPLUG_FAILED,
                      MsgList_Create("@&!*@*@(msg.zorad.hotRemoveStillExists)The guest operating "
                                     "system did not respond to a hot-remove request for device "
                                     "'%s' in a timely manner.",
                                     name));
    } else {
        Log_Level(LOG_LEVEL_VERBOSE, "%s: waiting for device '%s' to disappear...\n", __func__,
                  name);
        Zorad_ReportProgress(removal->target.request, removal->elapsedUs, removal->timeoutUs);
        removal->elapsedUs += kRemovePollUs;
        VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, ZoradHotRemovePoll,
                             removal.release(), PollRTime, kRemovePollUs, nullptr) == PollSuccess);
    }
}

void ZoradHotRemoveCB(void* data, int status, const MsgList& messages) {
    std::unique_ptr<Removal> removal(static_cast<Removal*>(data));
    const bool ok = status >= 0 && !MsgList_HasMsg(messages);
    Log_Level(LOG_LEVEL_VERBOSE, "%s: hot remove request for '%s' %s.\n", __func__,
              removal->target.name.c_str(), ok ? "succeeded" : "failed");
    if (!ok) {
        return removal->done(removal->target, status, messages);
    }
    ZoradHotRemovePoll(removal.release());  // now: the machine may be about to power off
}

void Zorad_HotRemoveAndWait(const ZoradDeviceRequest& target, ZoradHotPlugDoneFn done) {
    constexpr int32_t kDefaultSeconds = 30;
    const int32_t seconds = ConfigDB_GetInt32(kDefaultSeconds, "qev.hotRemoveWait");
    auto removal = std::make_unique<Removal>(
        target, done,
        static_cast<uint64_t>(seconds < 0 ? kDefaultSeconds : seconds) * kUsPerSecond);
    if (removal->IsPresent()) {
        Devices_HotRemove(target.name, ZoradHotRemoveCB, removal.release());
    } else {
        done(target, HOTPLUG_DONE, {});
    }
}

}  // namespace

// ---- Batches ---------------------------------------------------------------------------------

bool ZoradHotPlugManager_IsBatchActive(MsgList* messages) {
    if (activeBatchId == 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.zorad.noActiveBatch)Not currently processing an active "
                       "hot-plug batch.");
    }
    return activeBatchId != 0;
}

bool ZoradHotPlugManager_Begin(int32_t maxSeconds) {
    // Clients of automation and of the tree database have batches, too.
    const int result =
        activeBatchId != 0 ? HOTPLUG_BUSY : Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN);
    if (result == HOTPLUG_BUSY) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.hotPlug.batchInProgress)Unable to start a new hot-plug batch because "
            "another batch is already active.");
        return false;
    }
    if (result < 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.hotPlug.startFailed)Unable to start a new hot-plug batch: %d", result);
        return false;
    }
    activeBatchId = std::max<int64_t>(static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000), 1);
    PublishBatch(activeBatchId, false);
    ZoradHotPlugManagerPlatformHint(Hint::Begin);
    if (maxSeconds > 0) {
        VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, OnBatchExpired, nullptr, PollRTime,
                             int64_t{maxSeconds} * static_cast<int64_t>(kUsPerSecond),
                             nullptr) == PollSuccess);
    }
    return true;
}

void ZoradHotPlugManager_End(const ZoradRequest& request, int64_t batchId, bool commit) {
    if (batchId == 0) {
        return Zorad_ReplyError(request,
                                MsgList_Create("@&!*@*@(msg.hotPlug.invalidBatchID)Hot-plug batch "
                                               "identifier is invalid."));
    }
    if (batchId != activeBatchId || endRequest) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.hotPlug.mismatchBatchID)Hot-plug batch identifier "
                                    "does not match the active batch."));
    }
    endRequest = request;
    ZoradRequest_OutliveRestart(request);
    EndBatch(commit);
}

void ZoradHotPlugManager_PowerOff() {
    if (!endRequest) {  // else the hot plug itself restarts the machine
        ForgetExpiry();
        activeBatchId = 0;
        DropStagedConfigs();
    }
}

void Zorad_FailHotPlugRequest() {
    if (activeBatchId == 0) {
        return;
    }
    for (const ZoradRequest& request : ZoradRequest_ListOpen()) {
        if (request.state->deviceName == kModule) {
            return Zorad_ReplyError(
                request, MsgList_Create("@&!*@*@(msg.hotPlug.fail)A hot-plug operation failed. "
                                        "Inspect the virtual machine log for clues."));
        }
    }
}

void ZoradHotPlugManager_Answer(const ZoradRequest& request, int status, const MsgList& messages) {
    if (status >= 0 && !MsgList_HasMsg(messages)) {
        return Zorad_ReplyDone(request);
    }
    Log("%s: vmdbErr = %d\n", __func__, status);
    Msg_Reset(false);
    Msg_AppendMsgList(messages);
    if (!MsgList_HasMsg(messages)) {
        Msg_AppendString(Jol_GetErrorText(Jol_TranslateVmdbError(status)));
    }
    Zorad_ReplyError(request);
    // Only now, since this returns when the user has read it: a client may wait for its answer
    // before it looks at messages.
    if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Error, messages);
    }
}

// ---- Staged configurations -------------------------------------------------------------------

CfgView* Zorad_GetDeviceParamDict(const std::string& name, bool exists, MsgList* messages) {
    if (exists) {
        return ConfigDB_GetCfgView();
    }
    return ZoradHotPlugManager_IsBatchActive(messages) ? ZoradHotPlugManager_GetStagedConfig(name)
                                                       : nullptr;
}

CfgView* Zorad_GetHotAddParamDict(const std::string& name, bool exists, MsgList* messages) {
    if (exists) {
        Zorad_ErrHotAddOnly(messages, name);
        return nullptr;
    }
    return Zorad_GetDeviceParamDict(name, false, messages);
}

CfgView* ZoradHotPlugManager_GetStagedConfig(const std::string& name) {
    const ExclLockScope lock(ParameterLock());
    std::unique_ptr<CfgView>& config = stagedConfigs[name];
    if (config == nullptr) {
        config = CfgView_NewDictionary();
    }
    return config.get();
}

void ZoradHotPlugManager_DropStagedConfig(const std::string& name) {
    const ExclLockScope lock(ParameterLock());
    stagedConfigs.erase(name);
}

DictionaryPtr ZoradHotPlugManager_TakeStagedConfig(const std::string& name) {
    const ExclLockScope lock(ParameterLock());
    const auto node = stagedConfigs.extract(name);
    if (node.empty()) {
        return nullptr;
    }
    DictionaryPtr settings = Dictionary_Create();
    node.mapped()->Iterate(
        [&](const std::string& key, const std::string& text, int) {
            Dictionary_Set(settings.get(), DictionaryValue::Text(text.c_str()), CfgSection::Current,
                           key);
            return true;
        },
        false);
    return settings;
}

// ---- Actions ---------------------------------------------------------------------------------

void ZoradHotPlugManager_QueueAction(ZoradHotPlugAction action, const ZoradDeviceRequest& target,
                                     ZoradHotPlugDoneFn done) {
    struct Action {
        ZoradDeviceRequest target;
        ZoradHotPlugDoneFn done;
    };
    const auto finish = [](void* data, int status, const MsgList& messages) {
        const std::unique_ptr<Action> finished(static_cast<Action*>(data));
        finished->done(finished->target, status, messages);
    };
    switch (action) {
        case ZoradHotPlugAction::Add:
            return Devices_HotAdd(target.name, ZoradHotPlugManager_TakeStagedConfig(target.name),
                                  true, finish, new Action{target, done});
        case ZoradHotPlugAction::Remove:
            return Devices_HotRemove(target.name, finish, new Action{target, done});
        case ZoradHotPlugAction::RemoveAndWait:
            return Zorad_HotRemoveAndWait(target, done);
    }
    Panic("%s: unknown action %d\n", __func__, static_cast<int>(action));
}
