#include "qev/tools/rpc/guestWork.h"

#include <cstdint>
#include <cstring>
#include <unordered_map>

#include "lib/lock/userLock.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/st.h"

namespace {

// Guarded by the default device lock.
std::unordered_map<uint64_t, std::function<void()>> posted;
uint64_t lastId = 0;

uint8_t callback = 0;  // for ST_Post; fixed when the guest runs

// Called with the VM lock.
void Run(const void* payload) {
    uint64_t id;
    memcpy(&id, payload, sizeof id);
    const RecLockScope lock(Device_GetDefaultLock());
    if (const auto work = posted.extract(id); !work.empty()) {
        work.mapped()();
    }
}

}  // namespace

void GuestWork_PowerOn() {
    callback = ST_RegisterCallback(Run);
    const RecLockScope lock(Device_GetDefaultLock());
    posted.clear();  // a virtual CPU ends without doing what has been posted
}

void GuestWork_Post(std::function<void()> work) {
    const uint64_t id = ++lastId;
    posted[id] = std::move(work);
    ST_Post(callback, &id, sizeof id, 0);
}

// Run has taken each lock once.
void GuestWork_WithoutLocks(const std::function<void()>& part) {
    MXUserRecLock* const deviceLock = Device_GetDefaultLock();
    MXUser_ReleaseRecLock(deviceLock);
    MXUser_ReleaseRecLock(VM_GetLock());
    part();
    MXUser_AcquireRecLock(VM_GetLock());
    MXUser_AcquireRecLock(deviceLock);
}
