// Clients take snapshots of the running machine, describe them, delete them, and have the disks
// consolidated.
#include "lib/log/log.h"

#include <algorithm>

#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/user/msg.h"
#include "management/automation/automationInt.h"
#include "management/snapshot/consolidate.h"
#include "management/snapshot/take.h"
#include "qev/operations/operations.h"

namespace {

constexpr size_t kTakeSize = 65;
constexpr size_t kTwoNumbersSize = 59;
constexpr size_t kSetInfoSize = 79;

enum TakeOptions : uint32_t {
    TAKE_QUIESCED = 0x40,
    TAKE_FORCE_NATIVE = 0x80,
    TAKE_TRY_NATIVE = 0x200,
};
enum RemoveOptions : uint32_t {
    REMOVE_CHILDREN = 0x1,
    REMOVE_WITHOUT_CONSOLIDATING = 0x2,
};

// The client gets a number; the messages behind it go to the log.
JolError Translate(SnapshotError error) {
    if (Msg_HasPending()) {
        Msg_Reset(true);
    }
    // The machine has gone before it could be done.
    if (error.type == SNAPSHOT_E_FAILED && VMAutomation_QEVIsShuttingDown()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    return error.Failed()
               ? Jol_TranslateSnapshotError(error.type, static_cast<uint32_t>(error.libraryError))
               : JOL_OK;
}

// Sending can close the connection, and with it goes the command: look for it anew afterwards.
void SendUpdate(uint64_t id) {
    if (const VMAutomationCommand* const command = VMAutomationFindCommand(id);
        command != nullptr) {
        VMAutomationSendSnapshotUpdateEvent(command->connection);
    }
}

void Answer(uint64_t id, JolError error, std::span<const uint8_t> body = {}) {
    if (VMAutomationCommand* const command = VMAutomationFindCommand(id); command != nullptr) {
        VMAutomation_SendResponse(command, error, body);
    }
}

// ---- Taking ----------------------------------------------------------------------------------

void VMAutomationCreateSnapshotCallback(void* data, SnapshotError error, int32_t uid) {
    const uint64_t id = VMAutomation_FromData(data);
    const JolError result = Translate(error);
    VMAutomationCommand* const command = VMAutomationFindCommand(id);
    if (command == nullptr) {
        Log("%s: Ignoring CreateSnapshot callback.\n", __func__);
        return;
    }
    Log("%s: Got CreateSnapshot callback, snapshotErr = %s (%d:%lX), UID = %d\n", __func__,
        Snapshot_Err2String(error), error.type, static_cast<unsigned long>(error.libraryError),
        uid);
    command->additionalError = static_cast<uint32_t>(error.type);
    SendUpdate(id);
    std::vector<uint8_t> body;
    JolMsg_Append<int32_t>(&body, uid);
    Answer(id, result, body);
}

void VMAutomationCreateSnapshotLazyCallback(void* data, int32_t uid) {
    const VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command != nullptr) {
        Log("VMAutomation: Background save started for UID %d.\n", uid);
        VMAutomation_SendStageEvent(*command, VMAutomationStage::SavingInBackground);
    }
}

JolError VMAutomation_CreateSnapshot(VMAutomationCommand* command, JolCursor* body) {
    const auto options = JolMsg_Read<uint32_t>(body);
    const auto unsupported = JolMsg_Read<uint8_t>(body);
    const bool saveMemory = JolMsg_Read<uint8_t>(body) != 0;
    const auto nameLength = JolMsg_Read<uint32_t>(body);
    const auto descriptionLength = JolMsg_Read<uint32_t>(body);
    SnapshotInfo info;
    info.displayName = JolMsg_ReadString(body, nameLength);
    info.description = JolMsg_ReadString(body, descriptionLength);
    if (body->error != JOL_OK) {
        return body->error;
    }
    if (body->rest.size() >= sizeof info.clientFlags) {  // older clients don't send them
        info.clientFlags = JolMsg_Read<int32_t>(body);
    }
    if (unsupported != 0) {
        return JOL_E_NOT_SUPPORTED;
    }
    if (saveMemory && (options & TAKE_QUIESCED) != 0) {
        return JOL_E_INVALID_ARG;
    }
    uint32_t flags = saveMemory ? SNAPSHOT_QEV_DEVICE_STATE | SNAPSHOT_QEV_LAZY : 0;
    for (const auto& [option, flag] : {std::pair{TAKE_QUIESCED, SNAPSHOT_QEV_QUIESCED},
                                       {TAKE_FORCE_NATIVE, SNAPSHOT_QEV_FORCE_NATIVE},
                                       {TAKE_TRY_NATIVE, SNAPSHOT_QEV_TRY_NATIVE}}) {
        flags |= (options & option) != 0 ? flag : uint32_t{0};
    }
    Log("VMAutomation_CreateSnapshot: clientFlags = %d, displayName = %s.\n", info.clientFlags,
        info.displayName.c_str());
    SnapshotQEV_TakeSnapshot({
        .info = std::move(info),
        .flags = flags,
        .done = VMAutomationCreateSnapshotCallback,
        .started = VMAutomationCreateSnapshotLazyCallback,
        .isWanted =
            [](void* data) {
                return VMAutomationFindCommand(VMAutomation_FromData(data)) != nullptr;
            },
        .data = VMAutomation_ToData(command->id),
        .quiesceData = {},
    });
    return JOL_OK;
}

// ---- Consolidating ---------------------------------------------------------------------------

bool VMAutomationSnapshotProgress(void* data, uint64_t done, uint64_t total) {
    const VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command != nullptr) {
        VMAutomation_SendProgressMessage(*command, total, done);
    }
    return true;
}

void VMAutomationConsolidateSnapshotCallback(void* data, SnapshotError error) {
    const uint64_t id = VMAutomation_FromData(data);
    Log("%s: snapshotErr = %s (%d:%lX)\n", __func__, Snapshot_Err2String(error), error.type,
        static_cast<unsigned long>(error.libraryError));
    const JolError result = Translate(error);
    if (VMAutomationFindCommand(id) == nullptr) {
        Log("VMAutomation: Ignoring ConsolidateSnapshot callback.\n");
        return;
    }
    SendUpdate(id);
    Answer(id, result);
}

void Consolidate(uint64_t id, void (*done)(void* data, SnapshotError error)) {
    void* const data = VMAutomation_ToData(id);
    SnapshotQEV_Consolidate({.progress = VMAutomationSnapshotProgress,
                             .progressData = data,
                             .done = done,
                             .data = data});
}

JolError VMAutomation_ConsolidateSnapshot(VMAutomationCommand* command, JolCursor*) {
    Consolidate(command->id, VMAutomationConsolidateSnapshotCallback);
    return JOL_OK;
}

// ---- Removing --------------------------------------------------------------------------------

// The snapshot has gone, also where another operation or the machine's end keeps its disks from
// being consolidated now. Only a disk's own error is told.
void RemovedAndConsolidated(void* data, SnapshotError error) {
    if (error.Failed() && (error.libraryError == 0 || VMAutomation_QEVIsShuttingDown())) {
        MsgList_Log(Msg_TakeList());
        error = {};
    }
    VMAutomationConsolidateSnapshotCallback(data, error);
}

void VMAutomationRemoveSnapshotImpl(uint64_t id, uint32_t options, std::span<const int32_t> uids,
                                    OperationTicket ticket) {
    const bool removeChildren = (options & REMOVE_CHILDREN) != 0;
    const SnapshotError error = SnapshotQEV_Delete(
        uids, removeChildren ? SnapshotChildren::Delete : SnapshotChildren::Keep);
    Log("%s: (first) ID = %d, numSnapshots = %zu, snapshotErr = %s (%d:%lX), removeChildren = %d\n",
        __func__, uids.front(), uids.size(), Snapshot_Err2String(error), error.type,
        static_cast<unsigned long>(error.libraryError), removeChildren);
    const JolError result = Translate(error);
    if (result != JOL_OK || (options & REMOVE_WITHOUT_CONSOLIDATING) != 0) {
        if (result == JOL_OK) {
            SendUpdate(id);
        }
        return ticket.Answer([&] { Answer(id, result); });
    }
    SendUpdate(id);
    Log("%s: Start SnapshotQEV_Consolidate\n", __func__);
    if (const VMAutomationCommand* const command = VMAutomationFindCommand(id);
        command != nullptr) {
        VMAutomation_SendStageEvent(*command, VMAutomationStage::Consolidating);
    }
    // It answers, and is wanted also when the client has gone.
    ticket.Answer([&] { Consolidate(id, RemovedAndConsolidated); });
}

JolError Remove(uint64_t id, uint32_t options, std::vector<int32_t> uids) {
    Operations_Request(
        {.operation = Operation::Delete,
         .begin =
             [=](OperationTicket ticket) {
                 VMAutomationRemoveSnapshotImpl(id, options, uids, std::move(ticket));
             },
         .unanswered =
             [=](OperationEnd why) { Answer(id, Translate(SnapshotQEVExplainEnd(why))); }});
    return JOL_OK;
}

JolError VMAutomation_RemoveSnapshot(VMAutomationCommand* command, JolCursor* body) {
    const auto options = JolMsg_Read<uint32_t>(body);
    const auto uid = JolMsg_Read<int32_t>(body);
    return Remove(command->id, options, {uid});
}

// Fails unless the body has them all.
std::vector<int32_t> ReadNumbers(JolCursor* body, size_t count) {
    const std::span<const uint8_t> bytes = JolMsg_ReadBytes(body, count * sizeof(int32_t));
    std::vector<int32_t> numbers(bytes.size() / sizeof(int32_t));
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(numbers.data()));
    return numbers;
}

JolError VMAutomation_RemoveBulkSnapshot(VMAutomationCommand* command, JolCursor* body) {
    constexpr int32_t kMaxCount = UINT32_MAX / sizeof(int32_t);
    const auto options = JolMsg_Read<uint32_t>(body);
    const auto count = JolMsg_Read<int32_t>(body);
    if (count < 1 || count > kMaxCount) {
        return JOL_E_INVALID_ARG;
    }
    std::vector<int32_t> uids = ReadNumbers(body, static_cast<size_t>(count));
    return body->error != JOL_OK ? body->error : Remove(command->id, options, std::move(uids));
}

// ---- Describing ------------------------------------------------------------------------------

JolError VMAutomation_SnapshotSetMRU(VMAutomationCommand*, JolCursor* body) {
    const auto uid = JolMsg_Read<int32_t>(body);
    const auto maxItems = JolMsg_Read<int32_t>(body);
    return Translate(SnapshotQEV_PushMRU(uid, maxItems));
}

JolError VMAutomation_SetSnapshotInfo(VMAutomationCommand* command, JolCursor* body) {
    SnapshotInfo info;
    const auto uid = JolMsg_Read<int32_t>(body);
    info.clientFlags = JolMsg_Read<int32_t>(body);
    const auto count = JolMsg_Read<int32_t>(body);  // below 0: the tiers stay
    const auto nameSize = JolMsg_Read<uint32_t>(body);
    const auto descriptionSize = JolMsg_Read<uint32_t>(body);
    const auto unsupported = JolMsg_Read<int32_t>(body);
    const auto tiersSize = JolMsg_Read<uint32_t>(body);
    info.displayName = JolMsg_ReadFixedString(body, nameSize);
    info.description = JolMsg_ReadFixedString(body, descriptionSize);
    if (body->error != JOL_OK) {
        return body->error;
    }
    std::optional<std::vector<int32_t>> tiers;
    if (count >= 0 || tiersSize != 0) {
        if (count < 0 || static_cast<uint32_t>(count) != tiersSize / sizeof(int32_t)) {
            return JOL_E_INVALID_MESSAGE_BODY;
        }
        tiers = ReadNumbers(body, static_cast<size_t>(count));
    }
    if (body->error != JOL_OK) {
        return body->error;
    }
    if (unsupported != 0) {
        return JOL_E_NOT_SUPPORTED;
    }
    if (const JolError error = Translate(SnapshotQEV_SetInfo(uid, info, tiers)); error != JOL_OK) {
        return error;
    }
    JolPropertyList texts;
    std::vector<uint8_t> list;
    if (!VMAutomation_AddSnapshotDictBuffersToPropList(&texts) ||
        JolPropertyList_Serialize(texts, JolProperties::All, &list) != JOL_OK) {
        Log("%s: Failed to serialized the dictionary buffers.\n", __func__);
    }
    JolMsg_Append<uint32_t>(&command->reply, static_cast<uint32_t>(list.size()));
    command->reply.insert(command->reply.end(), list.begin(), list.end());
    return JOL_OK;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_CREATE_RUNNING_VM_SNAPSHOT, kTakeSize, VMAutomation_CreateSnapshot},
    {JOL_COMMAND_REMOVE_SNAPSHOT, kTwoNumbersSize, VMAutomation_RemoveSnapshot},
    {JOL_COMMAND_REMOVE_BULK_SNAPSHOT, kTwoNumbersSize, VMAutomation_RemoveBulkSnapshot},
    {JOL_COMMAND_CONSOLIDATE_RUNNING_VM_SNAPSHOT, kJolHeaderSize, VMAutomation_ConsolidateSnapshot},
    {JOL_COMMAND_SNAPSHOT_SET_MRU, kTwoNumbersSize, VMAutomation_SnapshotSetMRU,
     VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_SET_SNAPSHOT_INFO, kSetInfoSize, VMAutomation_SetSnapshotInfo,
     VMAutomationAnswer::ByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationSnapshotHandlers = kHandlers;
