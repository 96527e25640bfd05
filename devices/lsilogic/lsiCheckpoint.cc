// An LSI Logic adapter in a checkpoint. Its commands are finished when the machine stops, so there
// are none to save.
#include <algorithm>
#include <utility>

#include "devices/lsilogic/lsiInt.h"
#include "lib/log/log.h"
#include "qev/main/vm.h"

namespace {

constexpr uint32_t kMaxMessageDwords = 256;
constexpr uint32_t kMaxReplyWords = 512;
constexpr uint32_t kMaxWaitingReplies = 4096;

constexpr std::pair<const char*, uint32_t LSILogicShared::*> kDwords[] = {
    {"cifvalue", &LSILogicShared::commandsInFlight},
    {"diagnostic", &LSILogicShared::diagnostic},
    {"currFwByte", &LSILogicShared::currFwByte},
    {"fwVersion", &LSILogicShared::fwVersion},
    {"fwImageSize", &LSILogicShared::fwImageSize},
    {"whoInitializedUs", &LSILogicShared::whoInit},
    {"state", &LSILogicShared::state},
    {"HostMfaHighAddr", &LSILogicShared::framesHigh},
    {"SenseBufferHighAddr", &LSILogicShared::senseHigh},
    {"SIRDoorbell", &LSILogicShared::doorbell},
    {"SIRIntStatus", &LSILogicShared::interruptStatus},
    {"SIRIntMask", &LSILogicShared::interruptMask},
    {"SIRRequestFifo", &LSILogicShared::lastRequest},
    {"SIRReplyFifo", &LSILogicShared::lastReply},
    {"seq", &LSILogicShared::nextWordWaits},
    {"abortTaskContext", &LSILogicShared::abortTaskContext},
    {"abortTaskMsgContext", &LSILogicShared::abortTaskMsgContext},
};

LSIAdapter* AdapterOf(void* data) { return static_cast<LSIAdapter*>(static_cast<Device*>(data)); }

bool CheckpointQueue(CheckpointState* state, const std::string& prefix, LSIQueueIndices* queue,
                     const char* entriesItem, uint32_t* entries) {
    Checkpoint_Uint32(state, prefix + "Head", &queue->head);
    Checkpoint_Uint32(state, prefix + "Tail", &queue->tail);
    Checkpoint_Uint32(state, prefix + "Count", &queue->count);
    Checkpoint_Block(state, entriesItem, entries, kLSIQueueDepth * sizeof *entries);
    return std::max(queue->head, queue->tail) < kLSIQueueDepth && queue->count <= kLSIQueueDepth;
}

bool CheckpointRegisters(CheckpointState* state, LSIAdapter* adapter) {
    LSILogicShared* const shared = adapter->shared;
    for (const auto& [name, field] : kDwords) {
        Checkpoint_Uint32(state, name, &(shared->*field));
    }
    Checkpoint_Uint8(state, "writeSequence", &shared->writeSequence);
    Checkpoint_Uint8(state, "devNeogotiationDone", &shared->negotiated);
    Checkpoint_Uint8(state, "EventState", &shared->eventState);
    Checkpoint_Uint16(state, "ReplyFrameSize", &shared->replyFrameSize);
    return CheckpointQueue(state, "postMFA", &shared->posted, "replyPostMFA",
                           shared->postedReplies) &&
           CheckpointQueue(state, "freeMFA", &shared->free, "replyFreeMFA", shared->freeFrames) &&
           shared->commandsInFlight == 0 && shared->writeSequence < kLSIUnlockKeys;
}

bool CheckpointSettings(CheckpointState* state, LSIAdapter* adapter) {
    constexpr size_t kFirstStatusBytes = 16, kOtherStatusBytes = 239;
    Checkpoint_Uint32(state, "eventMsgContext", &adapter->eventContext);
    Checkpoint_Uint8(state, "maxBuses", &adapter->maxBuses);
    Checkpoint_Uint8(state, "maxDevices", &adapter->maxDevices);
    Checkpoint_Block(state, "opStatus", adapter->opStatus.data(), kFirstStatusBytes);
    Checkpoint_Block(state, "opStatus16To255", &adapter->opStatus[kFirstStatusBytes],
                     kOtherStatusBytes);
    Checkpoint_Uint8(state, "hbaSCSIID", &adapter->ownId);
    Checkpoint_Uint64(state, "sasWWID", &adapter->sas.wwid);
    Checkpoint_Uint32(state, "configuration", &adapter->configuration);
    Checkpoint_Uint32(state, "requestedParameters", &adapter->requestedParameters);
    uint32_t phys = adapter->sas.adapterPhys;
    if (adapter->IsSAS()) {
        Checkpoint_Uint32(state, "sasMaxPhys", &phys);
        Checkpoint_Uint32(state, "portSCSIID", &adapter->sas.portSCSIID);
    }
    return phys == adapter->sas.adapterPhys;
}

bool CheckpointHandshake(CheckpointState* state, LSIAdapter* adapter) {
    auto received = static_cast<uint32_t>(adapter->message.size());
    auto replyLength = static_cast<uint32_t>(adapter->replyWords.size());
    uint32_t& expected = adapter->expectedDwords;
    Checkpoint_Uint32(state, "sdrBufDwords", &expected);
    Checkpoint_Uint32(state, "curSdrBufOffset", &received);
    Checkpoint_Uint32(state, "doorBellReplyLength", &replyLength);
    Checkpoint_Uint32(state, "curDoorBellReplyOffset", &adapter->nextReplyWord);
    if (expected > kMaxMessageDwords || received > expected ||
        (received == expected && expected > 1) || replyLength > kMaxReplyWords ||
        adapter->nextReplyWord > replyLength) {
        return false;
    }
    if (expected != 0) {
        adapter->message.resize(expected);
        Checkpoint_Block(state, "sdrBuf", adapter->message.data(), expected * sizeof(uint32_t));
    }
    adapter->message.resize(received);
    adapter->replyWords.resize(replyLength);
    if (replyLength != 0) {
        Checkpoint_Block(state, "doorbellReplyBuf", adapter->replyWords.data(),
                         replyLength * sizeof(uint16_t));
    }
    adapter->shared->replyState = replyLength != 0 ? LSI_REPLY_WORDS
                                  : expected == 1  ? LSI_EMPTY_MESSAGE
                                                   : LSI_NO_REPLY;
    Checkpoint_Uint8(state, "delayDoorbellIntDelivery", &adapter->delayedInterruptVCPU);
    if (adapter->delayedInterruptVCPU > theCurrentVM->numVCPUs) {
        adapter->delayedInterruptVCPU = 1;
    }
    if (adapter->delayedInterruptVCPU != 0) {
        Checkpoint_Int64(state, "delayDoorbellIntStartTime", &adapter->delayedInterruptStart);
    }
    return true;
}

bool CheckpointReply(CheckpointState* state, uint32_t index, MPIMessage* reply, uint64_t* frame) {
    uint32_t length = reply->length * 4u;
    Checkpoint_Uint32(state, {"pendingReplyLength", index}, &length);
    length = std::min<uint32_t>(length, sizeof *reply);
    Checkpoint_Block(state, {"pendingReplyData", index}, reply, length);
    Checkpoint_Uint64(state, {"pendingReplyOrigMFA", index}, frame);
    reply->length = static_cast<uint8_t>(length / 4);
    return length >= sizeof(MPIHeader);
}

bool CheckpointReplies(CheckpointState* state, LSIAdapter* adapter) {
    auto numEvents = static_cast<uint32_t>(adapter->events.size());
    auto total = static_cast<uint32_t>(adapter->pendingReplies.size() + numEvents);
    Checkpoint_Int64(state, "nextEventTime", &adapter->nextEventTime);
    Checkpoint_Uint32(state, "pendingIOReplies", &total);
    if (total != 0) {
        Checkpoint_Uint32(state, "pendingNotifications", &numEvents);
    }
    if (total > kMaxWaitingReplies || numEvents > total) {
        return false;
    }
    adapter->shared->numPendingReplies = total - numEvents;
    adapter->pendingReplies.resize(total - numEvents);
    adapter->events.resize(numEvents);
    uint32_t index = 0;
    return std::ranges::all_of(adapter->pendingReplies,
                               [&](LSIPendingReply& pending) {
                                   return CheckpointReply(state, index++, &pending.reply,
                                                          &pending.requestFrame);
                               }) &&
           std::ranges::all_of(adapter->events, [&](MPIMessage& event) {
               uint64_t noFrame = 0;
               return CheckpointReply(state, index++, &event, &noFrame);
           });
}

// Older files lack the items; the registers tell the level as well.
void CheckpointInterrupt(CheckpointState* state, LSILogicShared* shared) {
    uint32_t level = shared->InterruptLevel();
    uint8_t pending = IntrSource_IsPending(&shared->interrupt);
    Checkpoint_Uint32(state, "intrLevel", &level);
    Checkpoint_Uint8(state, "intrPending", &pending);
    if (Checkpoint_IsRestoring()) {
        IntrSource_Restore(&shared->interrupt, level, pending != 0);
    }
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    LSIAdapter* const adapter = AdapterOf(data);
    if (!CheckpointRegisters(state, adapter) || !CheckpointSettings(state, adapter) ||
        !CheckpointHandshake(state, adapter) || !CheckpointReplies(state, adapter) ||
        !LSILogicPCICheckpoint(state, adapter)) {
        Log("LSI: Corrupt checkpoint: the state of %s is impossible.\n", adapter->name.c_str());
        return CHECKPOINT_FAILED;
    }
    if (!SCSI_Checkpoint(adapter->bus, state)) {
        return CHECKPOINT_FAILED;
    }
    CheckpointInterrupt(state, adapter->shared);
    if (Checkpoint_IsSaving() &&
        Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        adapter->shared->dirty = 0;
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void* data) {
    LSIAdapter* const adapter = AdapterOf(data);
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING) {
        LSILogicUnscheduleEvents(adapter);
        LSILogicUnscheduleDoorbellInterrupt(adapter);
    } else {
        LSILogicScheduleEvents(adapter);
        LSILogicScheduleDoorbellInterrupt(adapter);
    }
    return SCSI_QuiesceForCheckpoint(adapter->bus) ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

bool SaveNeeded(void* data) {
    return AdapterOf(data)->shared->dirty != 0 || SCSI_IsBusy(AdapterOf(data)->bus);
}

}  // namespace

const CheckpointGroupOps LSILogic_CheckpointOps = {
    .checkpoint = Checkpoint,
    .sync = Sync,
    .saveNeeded = SaveNeeded,
};
