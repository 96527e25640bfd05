/*
 * Creates the machine's two locks over memory shared with the monitor and publishes them in the VM
 * record, then undoes this in reverse at power-off. A flag tells other threads when the locks may
 * be used.
 */
#include "vmcore/vmLocks.h"

#include <atomic>
#include <cstdint>
#include <utility>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/vm.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

namespace {

// The shared variable "miscShared".
struct MiscShared {
    uint64_t reserved;
    MXRecLock userlevelLock;  // at 8
    MXRecLock bigDeviceLock;  // at 32
};
// The monitor uses the same layout, so the offsets must not move.
static_assert(sizeof(MiscShared) == 56);

MiscShared* miscShared = nullptr;
std::atomic<bool> ready = false;

bool VMLocks_PowerOn() {
    MX_Setup();
    miscShared = SharedArea_GetPerVM<MiscShared>("miscShared");
    theCurrentVM->vmLock = MX_CreateBoundRecLock(&miscShared->userlevelLock, kVMLockRank);
    theCurrentVM->defaultDeviceLock =
        MX_CreateBoundRecLock(&miscShared->bigDeviceLock, kDefaultDeviceLockRank);
    // Set last, when both locks are in the VM record.
    ready = true;
    return true;
}

}  // namespace

bool VMLocks_Ready() { return ready; }

void VMLocks_PowerOff(Device*) {
    MXUser_DestroyRecLock(std::exchange(theCurrentVM->defaultDeviceLock, nullptr));
    // Gives up the caller's hold, as the lock is about to be destroyed.
    MX_UnlockRec(&miscShared->userlevelLock);
    // Cleared before the lock goes, so that whoever asks from now on does without.
    ready = false;
    MXUser_DestroyRecLock(std::exchange(theCurrentVM->vmLock, nullptr));
    MX_Teardown();
}

POWERON_ROW(36, "Mutex", VMLocks_PowerOn, VMLocks_PowerOff);
