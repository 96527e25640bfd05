// Machines stay on their virtual hardware version.
#include "lib/upgradeVM/upgradeVM.h"

#include "qev/pending/pending.h"

// Both calls log once and refuse with false; they change neither the configuration nor the
// caller's message list.
PENDING bool UpgradeVM_CheckUpgrade(const std::string&, Dictionary*, uint32_t,
                                    const KeySafeUserRing*, UpgradeVMCheck, MsgList*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING bool UpgradeVM_UpgradeConfig(const std::string&, Dictionary*, uint32_t, int32_t, int32_t) {
    LOG_PENDING_ONCE();
    return false;
}
