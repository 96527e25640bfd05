// Messages come from the threads of virtual CPUs and leave on the main thread, which alone deals
// with the connection. In between they wait in a queue.
#include "vmcore/cpu/guestIntegrity.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <memory>
#include <new>
#include <string>
#include <utility>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/vprobe/fire.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/guestIntegrityShared.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

namespace {

constexpr int kMaxPending = 128;
constexpr int kFlushTimeoutMs = 2000;
constexpr int64_t kSuspendRetryUs = 1'000'000;
constexpr int64_t kPowerOffRetryUs = 5'000'000;

struct Message {
    uint16_t length;
    uint8_t payload[sizeof GIRequest::payload];
};
using MessagePtr = std::unique_ptr<Message>;

MXUserExclLock* queueLock = nullptr;  // between power-on and power-off
std::deque<MessagePtr> queue;         // guarded by queueLock
std::atomic<int> numPending = 0;      // queued, or given to the socket and not yet sent
std::atomic<bool> flushScheduled = false;
std::atomic<bool> stopping = false;  // the monitor has asked for the machine's end

AsyncSocket* connection = nullptr;  // main thread
uint8_t ignoredInput[256];

void Schedule(PollCallbackFn callback, int64_t delayUs) {
    // Timers can't fail.
    (void)Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, callback, nullptr,
                        PollRTime, delayUs, nullptr);
}

// ---- Messages ----------------------------------------------------------------------------------

void LogDropped(const uint8_t* payload, uint32_t length, const char* reason) {
    VProbe_FireStatic(VProbeStatic::GI_DropMsg, payload, length, reason);
    const uint32_t shown = std::min(length, 8u);
    std::string bytes;
    for (uint32_t i = 0; i < shown; i++) {
        bytes += Str_AsprintfOrPanic("%02X ", payload[i]);
    }
    static uint32_t counter = 0;
    LogThrottled(&counter,
                 "GI: Error: dropping GI message: length %u reason '%s' first %u bytes %s\n",
                 length, reason, shown, bytes.c_str());
}

void CloseConnection() {
    if (AsyncSocket* asock = std::exchange(connection, nullptr)) {
        Log("GI: Close web socket connection\n");
        AsyncSocket_Close(asock);
    }
}

void MessageSent(const void*, int length, AsyncSocket*, void* data) {
    const MessagePtr message(static_cast<Message*>(data));
    if (length < message->length) {
        LogDropped(message->payload, message->length, "Incomplete GI message transmission");
    } else {
        VProbe_FireStatic(VProbeStatic::GI_SendMsg, message->payload, message->length);
    }
    numPending--;
}

MessagePtr TakeMessage() {
    ExclLockScope lock(queueLock);
    if (queue.empty()) {
        return nullptr;
    }
    MessagePtr message = std::move(queue.front());
    queue.pop_front();
    return message;
}

// A send can end the connection before it returns.
void Flush() {
    while (connection != nullptr) {
        MessagePtr message = TakeMessage();
        if (message == nullptr) {
            return;
        }
        Message* sent = message.release();
        if (AsyncSocket_Send(connection, sent->payload, sent->length, MessageSent, sent) !=
            ASOCKERR_SUCCESS) {
            {
                ExclLockScope lock(queueLock);
                queue.emplace_front(sent);  // for the next connection
            }
            CloseConnection();
        }
    }
}

void FlushScheduled(void*) {
    flushScheduled = false;
    Flush();
}

GIRequestStatus QueueMessage(const GIRequest& request) {
    if (request.length == 0) {
        return GI_REQUEST_ACCEPTED;  // connections can't send it
    }
    if (numPending >= kMaxPending) {
        LogDropped(request.payload, request.length, "The GI message queue is full");
        return GI_REQUEST_QUEUE_FULL;
    }
    MessagePtr message(new (std::nothrow) Message);
    if (message == nullptr) {
        LogDropped(request.payload, request.length, "Out of memory for GI messages");
        return GI_REQUEST_NO_MEMORY;
    }
    message->length = request.length;
    memcpy(message->payload, request.payload, request.length);
    ExclLockScope lock(queueLock);
    queue.push_back(std::move(message));
    numPending++;
    return GI_REQUEST_ACCEPTED;
}

// ---- Stopping the machine ----------------------------------------------------------------------

void PowerOff(void*) {
    if (!QEVRequestPowerOff()) {
        Schedule(PowerOff, kPowerOffRetryUs);
    }
}

void Suspend(void*);
void SuspendDone(void*, int error) {
    if (error == 0) {
        return;
    }
    Log("GI: Failed to suspend: %s.\n", Checkpoint_SuspendErrorText(error));
    if (error == SUSPEND_E_DISABLED) {
        Log("GI: Unable to suspend, power off the VM\n");
        PowerOff(nullptr);
    } else {
        Schedule(Suspend, kSuspendRetryUs);
    }
}
void Suspend(void*) { Checkpoint_Suspend(CHECKPOINT_SUSPEND_QUIET, SuspendDone, nullptr); }

// On the thread of a virtual CPU, with the VM lock held.
void GI_RPCHandler(UserCallBlock* block) {
    auto* request = block->As<GIRequest>();
    if (request->kind != 0) {
        if (!stopping.exchange(true)) {
            QEV_StopVCPUs(true, "GI_RPCHandler");
            Schedule(Suspend, 0);
        }
        return;
    }
    VERIFY(request->length <= sizeof request->payload);
    request->status = QueueMessage(*request);
    VProbe_FireStatic(VProbeStatic::GI_EnqueueMsg, request->payload, request->length,
                      request->status);
    if (request->status == GI_REQUEST_ACCEPTED && !flushScheduled.exchange(true)) {
        Schedule(FlushScheduled, 0);
    }
}

// ---- Connection --------------------------------------------------------------------------------

void ConnectionFailed(AsyncSocketError error, AsyncSocket* asock, void*) {
    Log("GI: Web socket connection error %d: %s\n", error, AsyncSocket_Err2String(error));
    if (asock == connection) {
        CloseConnection();
    } else {
        AsyncSocket_Close(asock);
    }
}

// ---- Checkpoints -------------------------------------------------------------------------------

bool CheckpointMob(CheckpointState* state, const std::string& prefix, GIMob* mob) {
    return Checkpoint_Uint64(state, prefix + "BasePPN", &mob->basePPN) &&
           Checkpoint_Uint32(state, prefix + "Size", &mob->size) &&
           Checkpoint_Uint8(state, prefix + "PtDepth", &mob->ptDepth);
}

bool CheckpointBool(CheckpointState* state, const char* name, uint8_t* value) {
    bool on = *value != 0;
    if (!Checkpoint_Bool(state, name, &on)) {
        return false;
    }
    *value = on;
    return true;
}

// The tables have the size that they had when they were saved.
bool CheckpointSizes(CheckpointState* state) {
    constexpr uint32_t kAlerts = std::size(decltype(GIShared::alertTable){});
    constexpr uint32_t kTexts = sizeof GIShared::alertTexts;
    uint32_t alerts = kAlerts;
    uint32_t texts = kTexts;
    const bool moved = Checkpoint_Uint32(state, "giNumAlerts", &alerts) &
                       Checkpoint_Uint32(state, "giMsgBlobSize", &texts);
    return (moved || Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING) && alerts == kAlerts &&
           texts == kTexts;
}

int32_t CheckpointGI(CheckpointState* state, void*) {
    auto* gi = SharedArea_GetPerVM<GIShared>("GI");
    const auto move32 = [state](const char* name, uint32_t* value) {
        return Checkpoint_Uint32(state, name, value);
    };
    const auto move64 = [state](const char* name, uint64_t* value) {
        return Checkpoint_Uint64(state, name, value);
    };
    const bool succeeded =
        CheckpointSizes(state) && CheckpointMob(state, "giRingMob", &gi->ring) &&
        move64("giRingProdIdx", &gi->ringProducer) && move64("giRingConsIdx", &gi->ringConsumer) &&
        move32("giRingMaxEvents", &gi->ringMaxEvents) &&
        CheckpointBool(state, "giRingInitialized", &gi->ringInitialized) &&
        CheckpointMob(state, "giStoreMob", &gi->store) &&
        move32("giStoreMappingsStart", &gi->storeMappingsStart) &&
        move32("giStoreMappingsSize", &gi->storeMappingsSize) &&
        move32("giStoreMappingsCount", &gi->storeMappingsCount) &&
        move32("giStorePPNsStart", &gi->storePPNsStart) &&
        move32("giStorePPNsSize", &gi->storePPNsSize) &&
        move32("giStorePPNsCount", &gi->storePPNsCount) &&
        move32("giStorePPNsMaxprobe", &gi->storePPNsMaxProbe) &&
        CheckpointBool(state, "giStoreInitialized", &gi->storeInitialized) &&
        Checkpoint_Block(state, "giAlertTable", gi->alertTable, sizeof gi->alertTable) &&
        Checkpoint_Block(state, "giAlertMsgBlob", gi->alertTexts, sizeof gi->alertTexts) &&
        CheckpointBool(state, "giAlertsInitialized", &gi->alertsInitialized) &&
        move64("giEntryPointRip", &gi->entryPointRip) &&
        CheckpointBool(state, "giEntryPointInitialized", &gi->entryPointInitialized) &&
        move64("giNonFaultingReadRip", &gi->nonFaultingReadRip) &&
        CheckpointBool(state, "giNonFaultingReadInitialized", &gi->nonFaultingReadInitialized);
    return succeeded ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

constexpr CheckpointGroupOps kGroup = {
    .checkpoint = CheckpointGI,
};
constexpr const char* kGroupName = "GuestIntegrity";

// ---- Power -------------------------------------------------------------------------------------

bool GI_PowerOn() {
    if (!GI_IsEnabled()) {
        return true;
    }
    flushScheduled = false;
    stopping = false;
    queueLock = MXUser_CreateExclLock("giQueueLock", 0xff000000);
    const bool breakpoints = ConfigDB_GetBool(false, "guestIntegrity.allowGuestBreakpoints");
    *SharedArea_GetPerVM<uint8_t>("giAllowBreakpoints") = breakpoints;
    Checkpoint_RegisterGroup(kGroupName, kGroup, nullptr, nullptr);
    Log("GI: Guest Integrity is asked for in vain: the monitor has none.\n");
    return true;
}

void GI_PowerOff(Device*) {
    CloseConnection();
    if (queueLock == nullptr) {
        return;
    }
    Checkpoint_UnregisterGroup(kGroupName);
    while (const MessagePtr message = TakeMessage()) {
        LogDropped(message->payload, message->length, "VM power off with pending GI messages");
        numPending--;
    }
    MXUser_DestroyExclLock(std::exchange(queueLock, nullptr));
}

}  // namespace

POWERON_ROW(118, "GI", GI_PowerOn, GI_PowerOff);
USER_CALL(USERCALL_GUEST_INTEGRITY, UserCallVMLock::Held, GI_RPCHandler);

bool GI_IsEnabled() {
    return HWVersionQEV_ConfigGetBool("guestIntegrity.available") &&
           ConfigDB_GetBool(false, "guestIntegrity.enable");
}

void GI_AcceptConnection(AsyncSocket* asock) {
    if (queueLock == nullptr || connection != nullptr) {
        AsyncSocket_Close(asock);
        return;
    }
    AsyncSocket_SetCloseOptions(asock, kFlushTimeoutMs, nullptr);
    AsyncSocket_SetErrorFn(asock, ConnectionFailed, nullptr);
    Log("GI: Web socket connection accepted\n");
    connection = asock;
    // The consumer has nothing to say, but only a socket that listens hears when it has gone.
    const AsyncSocketError error = AsyncSocket_RecvPartial(
        asock, ignoredInput, sizeof ignoredInput, [](void*, int, AsyncSocket*, void*) {}, nullptr);
    if (error != ASOCKERR_SUCCESS) {
        ConnectionFailed(error, asock, nullptr);
    }
    Flush();
}
