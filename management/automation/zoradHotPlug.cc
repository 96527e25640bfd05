// The module "HotPlugManager": a client changes the hardware of the running machine in batches
// (qev/zorad/hotPlugManager.h).
#include <memory>

#include "devices/chipset/memoryHotplug.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/user/msg.h"
#include "management/automation/hotPlugCommands.h"
#include "management/automation/zoradModules.h"
#include "qev/checkpoint/hotExtend.h"
#include "qev/main/device/device.h"
#include "qev/zorad/hotPlugManager.h"
#include "qev/zorad/zorad.h"
#include "zorad/modules/HotPlugManager.h"

namespace {

using ExtendResult = CheckpointHotExtendResult;

bool ZoradHotPlugManager_BeginBatch(Device*, int32_t maxDurationSeconds) {
    return ZoradHotPlugManager_Begin(maxDurationSeconds);
}

void ZoradHotPlugManager_EndBatch(Device*, const ZoradRequest& request, int64_t id, bool commit) {
    ZoradHotPlugManager_End(request, id, commit);
}

void ZoradHotPlugManagerExtendDiskCommandCallback(void* data, ExtendResult result) {
    const std::unique_ptr<ZoradRequest> request(static_cast<ZoradRequest*>(data));
    const JolError error = Jol_TranslateDiskLibError(result.error);
    if (error == JOL_OK && result.stunned) {
        return Zorad_ReplyDone(*request);
    }
    Log("%s. %s: %s.\n", __func__, Jol_GetErrorName(error), Jol_GetErrorText(error));
    Zorad_ReplyError(*request,
                     MsgList_CreateStr(Jol_GetErrorText(error == JOL_OK ? JOL_E_FAIL : error)));
}

void ZoradHotPlugManager_ExtendDisk(Device*, const ZoradRequest& request,
                                    const std::optional<std::string>& type, int32_t adapter,
                                    int32_t target, int64_t sectors) {
    if (!type || adapter < 0 || target < 0 || sectors <= 0) {
        return Zorad_ReplyError(request, MsgList_CreateStr(Jol_GetErrorText(JOL_E_INVALID_ARG)));
    }
    Checkpoint_HotExtendDisk(*type, adapter, target, static_cast<uint64_t>(sectors), {},
                             ZoradHotPlugManagerExtendDiskCommandCallback,
                             new ZoradRequest(request));
}

void ZoradHotPlugManagerCompletionCallback(void* data, int status, const MsgList& messages) {
    const std::unique_ptr<ZoradRequest> request(static_cast<ZoradRequest*>(data));
    ZoradHotPlugManager_Answer(*request, status, messages);
}

// `change` changes an amount within the open batch.
void InBatch(const ZoradRequest& request, int32_t amount,
             void (*change)(int32_t, HotPlugDoneFn, void*)) {
    MsgList messages;
    if (!ZoradHotPlugManager_IsBatchActive(&messages)) {
        return Zorad_ReplyError(request, messages);
    }
    change(amount, ZoradHotPlugManagerCompletionCallback, new ZoradRequest(request));
}

void ZoradHotPlugManager_UpdateNumVCPUs(Device*, const ZoradRequest& request, int32_t count) {
    Log("%s: newNumCPUs = %d\n", __func__, count);
    InBatch(request, count, VCPUHotPlug_Request);
}

void ZoradHotPlugManager_ResizeMemory(Device*, const ZoradRequest& request, int32_t sizeMB) {
    Log("%s: newSizeMb = %d\n", __func__, sizeMB);
    InBatch(request, sizeMB, MemoryHotplug_Request);
}

// ---- Devices ---------------------------------------------------------------------------------

void ReplyError(const ZoradRequest& request, JolError error) {
    Zorad_ReplyError(request, MsgList_CreateStr(Jol_GetErrorText(error)));
}

// A device that is being added, and where.
struct Addition {
    ZoradRequest request;
    VMAutomationSlot slot;
};

void ZoradHotPlugManagerAddDeviceCompletion(void* data, int status, const MsgList& messages) {
    const std::unique_ptr<Addition> addition(static_cast<Addition*>(data));
    Device* const device = Zorad_LookupDevice("HotPlugManager");
    if (status >= 0 && device != nullptr) {
        Device_Lock(device);
        HotPlugManagerFields* const fields = HotPlugManager_GetFields(device);
        fields->newDeviceAdapterNum = addition->slot.bus;
        fields->newDeviceTargetNum = addition->slot.unit;
        HotPlugManager_Put(device);
        Device_Unlock(device);
    }
    ZoradHotPlugManager_Answer(addition->request, status, messages);
}

void ZoradHotPlugManager_AddDevice(Device*, const ZoradRequest& request, int32_t deviceType,
                                   const std::vector<uint8_t>& deviceBlob, int32_t backingType,
                                   const std::vector<uint8_t>& backingBlob) {
    MsgList messages;
    if (!ZoradHotPlugManager_IsBatchActive(&messages)) {
        return Zorad_ReplyError(request, messages);
    }
    JolPropertyList device;
    JolPropertyList backing;
    JolError error = JolPropertyList_Deserialize(&device, deviceBlob);
    if (error == JOL_OK) {
        error = JolPropertyList_Deserialize(&backing, backingBlob);
    }
    if (error != JOL_OK) {
        return ReplyError(request, error);
    }
    auto* const addition = new Addition{request, {}};
    error = VMAutomationHotAddDeviceImpl(deviceType, device, backingType, backing,
                                         ZoradHotPlugManagerAddDeviceCompletion, addition,
                                         &addition->slot);
    if (error != JOL_OK) {
        delete addition;
        ReplyError(request, error);
    }
}

void ZoradHotPlugManager_RemoveDevice(Device*, const ZoradRequest& request, int32_t deviceType,
                                      const std::vector<uint8_t>& deviceBlob) {
    MsgList messages;
    if (!ZoradHotPlugManager_IsBatchActive(&messages)) {
        return Zorad_ReplyError(request, messages);
    }
    JolPropertyList device;
    JolError error = JolPropertyList_Deserialize(&device, deviceBlob);
    if (error != JOL_OK) {
        return ReplyError(request, error);
    }
    auto* const kept = new ZoradRequest(request);
    error = VMAutomationHotRemoveDeviceImpl(deviceType, device,
                                            ZoradHotPlugManagerCompletionCallback, kept);
    if (error != JOL_OK) {
        delete kept;
        ReplyError(request, error);
    }
}

constexpr DeviceOps kOps = {.powerOff = [](Device* device) {
    ZoradHotPlugManager_PowerOff();
    Device_DefaultPowerOff(device);
}};

}  // namespace

const ZoradVTable_HotPlugManager _zoradvtable_HotPlugManager = {
    .BeginBatch = {.sync = ZoradHotPlugManager_BeginBatch},
    .EndBatch = {.async = ZoradHotPlugManager_EndBatch},
    .ExtendDisk = {.async = ZoradHotPlugManager_ExtendDisk},
    .UpdateNumVCPUs = {.async = ZoradHotPlugManager_UpdateNumVCPUs},
    .ResizeMemory = {.async = ZoradHotPlugManager_ResizeMemory},
    .AddDevice = {.async = ZoradHotPlugManager_AddDevice},
    .RemoveDevice = {.async = ZoradHotPlugManager_RemoveDevice},
};

void ZoradHotPlugManager_Register() {
    auto* const device = new Device("HotPlugManager", &kOps);
    device->zoradClass = HotPlugManager_GetZoradClass();
    Device_Register(device);
    *HotPlugManager_GetFields(device) = {.newDeviceAdapterNum = -1, .newDeviceTargetNum = -1};
    HotPlugManager_Put(device);
}
