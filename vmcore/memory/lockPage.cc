// Locking pages of the process into the host's memory, with patience: other programs may give
// memory back, and the user can close some.
#include "lib/log/log.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/memUtil.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"

namespace {

// Refusals one to five cost only a sleep each. From the sixth on, the user is asked before every
// further sleep.
constexpr int kQuietAttempts = 5;
constexpr uint32_t kHelpPage = 19;

bool AskToRetry() {
    const auto url = URL_Get(kHelpPage, true);
    VERIFY(url);
    const std::string retry = Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[0]);
    VMMonMemInfo info;
    // When the query fails, `info` isn't read and the machine counts as alone. Otherwise the count
    // includes this machine, so two mean that there is another one to power off.
    const bool alone = !VMMon_GetMemInfo(&info) || info.numVMs < 2;
    const unsigned answer =
        alone
            ? MsgQuestion(Msg_RetryAbortButtons, 0,
                          "@&!*@*@(msg.monitorInit.mem.lockFailed)The virtual machine is unable to "
                          "reserve memory. If selecting %s does not work, try closing programs on "
                          "the host machine to free memory first.\nFor more information about this "
                          "error, see \"%s\".\n",
                          retry.c_str(), url->c_str())
            : MsgQuestion(Msg_RetryAbortButtons, 0,
                          "@&!*@*@(msg.monitorInit.mem.lockFailedN)The virtual machine is unable "
                          "to reserve memory. If selecting  %s does not work, try powering off or "
                          "suspending other virtual machines first.\nFor more information about "
                          "this error, see \"%s\".\n",
                          retry.c_str(), url->c_str());
    return answer == 0;
}

}  // namespace

// `refusals` counts from one. False comes only from the user's answer, and then without the sleep.
bool QEV_WaitForHostMemory(int refusals) {
    if (refusals > kQuietAttempts && !AskToRetry()) {
        return false;
    }
    Util_SleepUsec(1'000'000);
    return true;
}

int QEV_LockPage(const void* page, bool newRequest, uint64_t* machinePage) {
    for (int refusals = 1;; refusals++) {
        const int status =
            newRequest ? VMMon_LockPageNew(page, machinePage) : VMMon_LockPage(page, machinePage);
        if (status == VMMON_LOCKED) {
            return status;
        }
        // The refusals are a range that runs downwards from FIRST to LAST. Waiting is for these
        // alone: another status that isn't VMMON_LOCKED ends in a panic.
        if (status > VMMON_LOCK_REFUSED_FIRST || status < VMMON_LOCK_REFUSED_LAST) {
            Log("%s: failed addr = %p, return = %d\n", __func__, page, status);
            Panic("Failed to lock memory.\n");
        }
        // The count belongs to this call, so the next page starts again with five quiet attempts.
        if (!QEV_WaitForHostMemory(refusals)) {
            return status;
        }
    }
}
