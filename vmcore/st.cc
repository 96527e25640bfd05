#include "vmcore/st.h"

#include <cstring>

#include "lib/lock/lockRanks.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

namespace {

STShared* table = nullptr;           // "scStruct", from power-on on
STCallback callbacks[kSTCallbacks];  // guarded by the table's lock; fixed when the guest runs

// The monitor zeroes its requests: one that names no function is a broken one.
void ServeNone(const void*) { Panic("Uninitialized Callback\n"); }

void ServeCallback(UserCallBlock* block) {
    const auto* request = block->As<STRequest>();
    VERIFY(request->index < table->count);
    callbacks[request->index](request->payload);
}
USER_CALL(USERCALL_ST_CALLBACK, UserCallVMLock::Held, ServeCallback);

bool PowerOn() {
    table = SharedArea_GetPerVM<STShared>("scStruct");
    table->count = 0;
    MX_InitLock(&table->lock, kLastRankBeforeVMLock);
    ST_RegisterCallback(ServeNone);
    return true;
}
POWERON_ROW(38, "ST", PowerOn, nullptr);

}  // namespace

uint8_t ST_RegisterCallback(STCallback callback) {
    const MXLockScope scope(&table->lock);
    VERIFY(table->count < kSTCallbacks);
    const auto index = static_cast<uint8_t>(table->count++);
    callbacks[index] = callback;
    table->entries[index].index = index;
    table->entries[index].inUse = 1;
    return index;
}

void ST_Post(uint8_t index, const void* payload, size_t length, uint16_t argument) {
    VERIFY(length <= kSTMaxPayload);
    ChannelMsg body = {.channel = index, .argument = argument, .payload = {}};
    if (payload != nullptr) {
        memcpy(body.payload, payload, length);
    }
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_ST_CALLBACK, body),
                             MonitorAction_TargetVCPU());
}
