// Clients change the hardware of the running machine. What devices they can add is in
// hotPlugCommands.cc.
#include <algorithm>

#include "devices/chipset/memoryHotplug.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/user/msg.h"
#include "management/automation/automationInt.h"
#include "management/automation/hotPlugCommands.h"
#include "qev/checkpoint/hotExtend.h"
#include "qev/main/appState.h"
#include "qev/main/device/device.h"

namespace {

constexpr size_t kNumberSize = 55;

// Who has begun the batch that is open; null when nobody has.
VMAutomationConnectionPtr batchOwner;

// Clients get no text, and the status doesn't tell such a refusal from a failure.
bool IsForLackOfDevice(const MsgList& messages) {
    return std::ranges::any_of(messages.messages, [](const MsgList_Message& message) {
        return message.id == "msg.devicePowerOn.hotAddAdapter.notBuilt";
    });
}

void VMAutomationHotPlugCompletion(void* data, int status, const MsgList& messages) {
    const uint64_t id = VMAutomation_FromData(data);
    const VMAutomationCommand* command = VMAutomationFindCommand(id);
    if (command == nullptr) {
        Jol_Debug("VMAutomation: Ignoring hot plug callback.\n");
        return;
    }
    const JolError error = status >= 0                   ? JOL_OK
                           : IsForLackOfDevice(messages) ? JOL_E_NOT_SUPPORTED
                                                         : Jol_TranslateVmdbError(status);
    Log("VMAutomation: Hot plug completed. err=%ld, vmdbErr=%d, OpCode=%d\n",
        static_cast<long>(error), status, command->request.command);
    if (error == JOL_OK && command->request.command == JOL_COMMAND_HOT_PLUG_COMMIT_BATCH &&
        AppState_Get(AppStateVariable::Checkpoint) == APPSTATE_HANDED_OVER) {
        return;  // answered when the connection moves to the new process
    }
    if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Error, messages);  // clients may go meanwhile
    }
    if (VMAutomationCommand* const open = VMAutomationFindCommand(id); open != nullptr) {
        const std::vector<uint8_t> slot = std::move(open->reply);
        VMAutomation_SendResponse(open, error, error == JOL_OK ? slot : std::vector<uint8_t>());
    }
}

// ---- Devices ---------------------------------------------------------------------------------

// Only who has begun the batch adds to it.
std::optional<HotPlugOutsideBatch> StayOutOfBatch(const VMAutomationCommand& command) {
    return command.connection == batchOwner ? std::nullopt
                                            : std::optional<HotPlugOutsideBatch>(std::in_place);
}

JolError VMAutomation_HotAddDevice(VMAutomationCommand* command, JolCursor* body) {
    const auto type = JolMsg_Read<int32_t>(body);
    const auto deviceSize = JolMsg_Read<uint32_t>(body);
    const auto backingType = JolMsg_Read<int32_t>(body);
    const auto backingSize = JolMsg_Read<uint32_t>(body);
    JolPropertyList device;
    JolPropertyList backing;
    JolError error = JolPropertyList_Deserialize(&device, JolMsg_ReadBytes(body, deviceSize));
    if (error == JOL_OK) {
        error = JolPropertyList_Deserialize(&backing, JolMsg_ReadBytes(body, backingSize));
    }
    if (error != JOL_OK || body->error != JOL_OK) {
        return error != JOL_OK ? error : body->error;
    }
    // The completion may come at once, and needs the place of the device.
    struct Adding {
        uint64_t id;
        VMAutomationSlot slot;
    };
    auto adding = std::make_unique<Adding>(command->id);
    const auto done = [](void* data, int status, const MsgList& messages) {
        const std::unique_ptr<Adding> added(static_cast<Adding*>(data));
        if (VMAutomationCommand* const open = VMAutomationFindCommand(added->id); open != nullptr) {
            JolMsg_Append<int32_t>(&open->reply, added->slot.bus);
            JolMsg_Append<int32_t>(&open->reply, added->slot.unit);
        }
        VMAutomationHotPlugCompletion(VMAutomation_ToData(added->id), status, messages);
    };
    const auto outside = StayOutOfBatch(*command);
    Adding* const data = adding.release();
    error =
        VMAutomationHotAddDeviceImpl(type, device, backingType, backing, done, data, &data->slot);
    if (error != JOL_OK) {
        delete data;
    }
    return error;
}

JolError VMAutomation_HotRemoveDevice(VMAutomationCommand* command, JolCursor* body) {
    const auto type = JolMsg_Read<int32_t>(body);
    const auto size = JolMsg_Read<uint32_t>(body);
    JolPropertyList device;
    const JolError error = JolPropertyList_Deserialize(&device, JolMsg_ReadBytes(body, size));
    if (error != JOL_OK || body->error != JOL_OK) {
        return error != JOL_OK ? error : body->error;
    }
    return VMAutomationHotRemoveDeviceImpl(type, device, VMAutomationHotPlugCompletion,
                                           VMAutomation_ToData(command->id));
}

JolError VMAutomation_HotPlugCPU(VMAutomationCommand* command, JolCursor* body) {
    const auto count = JolMsg_Read<int32_t>(body);
    Log("%s. newNumCPU = %d\n", __func__, count);
    const auto outside = StayOutOfBatch(*command);
    VCPUHotPlug_Request(count, VMAutomationHotPlugCompletion, VMAutomation_ToData(command->id));
    return JOL_OK;
}

JolError VMAutomation_HotPlugMemory(VMAutomationCommand* command, JolCursor* body) {
    const auto sizeMB = JolMsg_Read<int32_t>(body);
    Log("%s. newSizeMb = %d\n", __func__, sizeMB);
    const auto outside = StayOutOfBatch(*command);
    MemoryHotplug_Request(sizeMB, VMAutomationHotPlugCompletion, VMAutomation_ToData(command->id));
    return JOL_OK;
}

JolError VMAutomation_HotChangeMonitorType(VMAutomationCommand* command, JolCursor* body) {
    constexpr int32_t kMaxType = 2;
    const auto type = JolMsg_Read<int32_t>(body);
    if (type < 0 || type > kMaxType) {
        return JOL_E_INVALID_ARG;
    }
    VMAutomationHotPlugCompletion(
        VMAutomation_ToData(command->id), HOTPLUG_NOT_IN_THIS_BATCH,
        MsgList_Create("@&!*@*@(msg.buildType.server)Changing level of debugging information is "
                       "supported on ZUL only.\n"));
    return JOL_OK;
}

// ---- Batches ---------------------------------------------------------------------------------

JolError VMAutomation_HotPlugBeginBatch(VMAutomationCommand* command, JolCursor* body) {
    if (JolMsg_Read<int32_t>(body) != 0) {
        return JOL_E_INVALID_ARG;
    }
    const int status = Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN);
    if (status < 0) {
        return Jol_TranslateVmdbError(status);
    }
    batchOwner = command->connection;
    return JOL_OK;
}

JolError VMAutomation_HotPlugCommitBatch(VMAutomationCommand* command, JolCursor* body) {
    if (command->connection != batchOwner) {
        return Jol_ReportError(JOL_E_FAIL, __func__, __LINE__, __FILE__,
                               "Another connection, or none, has started the batch.");
    }
    const auto commit = JolMsg_Read<int32_t>(body);
    if (commit != 0 && commit != 1) {
        VMAutomation_AbortHotPlugBatch(command->connection);
        return JOL_E_INVALID_ARG;
    }
    batchOwner.reset();
    Devices_HotPlugCommitBatch(commit == 1, VMAutomationHotPlugCompletion,
                               VMAutomation_ToData(command->id));
    return JOL_OK;
}

// ---- Disks and connections -------------------------------------------------------------------

void VMAutomationHotExtendCompletion(void* data, CheckpointHotExtendResult result) {
    JolError error = Jol_TranslateDiskLibError(result.error);
    if (error == JOL_OK && !result.stunned) {
        error = JOL_E_FAIL;
    }
    Log("%s. %s: %s.\n", __func__, Jol_GetErrorName(error), Jol_GetErrorText(error));
    if (VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
        command != nullptr) {
        VMAutomation_SendResponse(command, error);
    }
}

JolError VMAutomation_HotExtendDisk(VMAutomationCommand* command, JolCursor* body) {
    JolMsg_Read<uint32_t>(body);
    const auto prefixLength = JolMsg_Read<uint32_t>(body);
    const auto bus = JolMsg_Read<int32_t>(body);
    const auto unit = JolMsg_Read<int32_t>(body);
    const auto sectors = JolMsg_Read<int64_t>(body);
    const std::string prefix = JolMsg_ReadString(body, prefixLength);
    if (body->error != JOL_OK) {
        return body->error;
    }
    if (bus < 0 || unit < 0 || sectors <= 0) {
        return JOL_E_INVALID_ARG;
    }
    Checkpoint_HotExtendDisk(prefix, bus, unit, static_cast<uint64_t>(sectors), {},
                             VMAutomationHotExtendCompletion, VMAutomation_ToData(command->id));
    return JOL_OK;
}

JolError VMAutomation_ConnectDevice(VMAutomationCommand*, JolCursor* body) {
    JolMsg_Read<uint32_t>(body);
    const bool connect = JolMsg_Read<uint8_t>(body) != 0;
    const auto length = JolMsg_Read<uint32_t>(body);
    const std::string name = JolMsg_ReadString(body, length);
    if (body->error != JOL_OK) {
        return body->error;
    }
    Log("%s. deviceName = %s\n", __func__, name.c_str());
    if (Device_Lookup(name) == nullptr) {
        return kDeviceNotFound;
    }
    Device_ConnectByName(name, connect);  // which tells the user of a failure
    return JOL_OK;
}

JolError VMAutomation_IsDeviceConnected(VMAutomationCommand* command, JolCursor* body) {
    JolMsg_Read<uint32_t>(body);
    const auto length = JolMsg_Read<uint32_t>(body);
    const std::string name = JolMsg_ReadString(body, length);
    if (body->error != JOL_OK) {
        return body->error;
    }
    const Device* const device = Device_Lookup(name);
    JolMsg_Append<uint8_t>(&command->reply, device != nullptr && Device_IsConnected(device));
    JolMsg_Append<int32_t>(&command->reply, 0);
    return device == nullptr ? kDeviceNotFound : JOL_OK;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_CONNECT_DEVICE, 60, VMAutomation_ConnectDevice, VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_IS_DEVICE_CONNECTED, 59, VMAutomation_IsDeviceConnected,
     VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_HOT_EXTEND_DISK, 75, VMAutomation_HotExtendDisk},
    {JOL_COMMAND_HOT_PLUG_CPU, kNumberSize, VMAutomation_HotPlugCPU},
    {JOL_COMMAND_HOT_PLUG_MEMORY, kNumberSize, VMAutomation_HotPlugMemory},
    {JOL_COMMAND_HOT_ADD_DEVICE, 67, VMAutomation_HotAddDevice},
    {JOL_COMMAND_HOT_REMOVE_DEVICE, 59, VMAutomation_HotRemoveDevice},
    {JOL_COMMAND_HOT_PLUG_BEGIN_BATCH, kNumberSize, VMAutomation_HotPlugBeginBatch,
     VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_HOT_PLUG_COMMIT_BATCH, kNumberSize, VMAutomation_HotPlugCommitBatch},
    {JOL_COMMAND_HOT_CHANGE_MONITOR_TYPE, kNumberSize, VMAutomation_HotChangeMonitorType},
};

}  // namespace

const VMAutomationHandlers vmAutomationHotPlugHandlers = kHandlers;

void VMAutomation_AbortHotPlugBatch(const VMAutomationConnectionPtr& connection) {
    if (batchOwner == nullptr || batchOwner != connection) {
        return;
    }
    Log("%s: Aborting HotPlug Batch from this connection.\n", __func__);
    batchOwner.reset();
    Devices_HotPlugCommitBatch(
        false, [](void*, int, const MsgList&) {}, nullptr);
}
