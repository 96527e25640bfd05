// What the guest writes while the host has no room for it.
//
// An error would cost the guest its data: file systems give such a write up, or the whole disk. So
// the request waits here and is made again from time to time. The guest is paused meanwhile, since
// its driver would lose patience. The main thread isn't: it serves clients, and can cut the power.
// What needs an idle disk, such as a suspend, is refused until there is room.
//
// Guarded by the VM lock.
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "devices/disk/diskInt.h"
#include "devices/disk/qevAioMgr.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/standingQuestion.h"
#include "qev/main/statusMessages.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"

namespace {

constexpr int64_t kFirstRetryUs = 1'000'000;
constexpr int64_t kLongestRetryUs = 8'000'000;
constexpr uint64_t kNewsIntervalNs = 300'000'000'000;  // a host that is nearly full changes often

struct Waiting {
    DiskHandle* disk;
    DiskRetryFn retry;
    void* data;
};
std::vector<Waiting> waiting;  // oldest first
// Requests that have waited; some of them may be on their way again. Read without the lock, too.
std::atomic<uint32_t> numUnfinished = 0;
int64_t retryUs = kFirstRetryUs;
bool holdsGuest = false;

// Main thread.
int statusMessage = 0;
uint64_t lastNewsNs = 0;
std::unique_ptr<StandingQuestion> question;
bool isAsking = false;  // on the terminal
uint64_t nextQuestionNs = 0;

std::vector<Waiting> TakeAllOf(const DiskHandle* disk) {
    const auto others = std::stable_partition(waiting.begin(), waiting.end(),
                                              [=](const Waiting& w) { return w.disk != disk; });
    std::vector<Waiting> taken(others, waiting.end());
    waiting.erase(others, waiting.end());
    return taken;
}

void Run(const std::vector<Waiting>& requests, DiskRetry retry) {
    for (const Waiting& request : requests) {
        request.retry(request.data, retry);
    }
}

void LookForRoom(void*);

// Also while a question waits for the user.
void LookAfter(int64_t delayUs) {
    constexpr PollClassMask kClasses = PollMaskMainThread | PollMaskGuest;
    Poll_CallbackRemove(kClasses, PollFlagRemoveAtPowerOff, LookForRoom, nullptr, PollRTime);
    VERIFY(Poll_Callback(kClasses, PollFlagRemoveAtPowerOff, LookForRoom, nullptr, PollRTime,
                         delayUs, nullptr) == PollSuccess);
}

// ---- The user ----------------------------------------------------------------------------------

enum Answer : unsigned { kRetry, kCancel };

void TakeAnswer(unsigned answer) {
    question.reset();
    if (answer == kCancel) {
        QEVRequestPowerOff();
    } else {
        LookAfter(0);
    }
}

const char* ErrorText() { return DiskLib_Err2String(DISKLIB_NOSPACE); }

// Whoever sits at the terminal is asked as long as there is no client, whose requests would have to
// wait for his answer. The writes are made again meanwhile, and the question goes when they
// succeed.
void AskOnTerminal(const std::string& path) {
    constexpr uint64_t kFastestAnswerNs = 50'000'000;  // of a person
    constexpr int64_t kEnoughBytes = 1 << 20;          // usually, for the attempt that is under way
    const auto isNeeded = [] { return VUINoConnection(false) && numUnfinished != 0; };
    const uint64_t startNs = Hostinfo_MonotonicTimeNS();
    if (isAsking || startNs < nextQuestionNs || isatty(STDIN_FILENO) == 0 ||
        !ConfigDB_GetBool(false, "gui.shellMsg") || !isNeeded() ||
        File_GetFreeSpace(path, FileMissing::UseParent) >= kEnoughBytes) {
        return;
    }
    isAsking = true;
    unsigned answer;
    {
        const VUIClientRequest whileNeeded(isNeeded);
        const VUIGuestGoesOn disksGoOn;
        answer = MsgQuestion(Msg_RetryAbortButtons, kRetry, kHostIsFullQuestion, path.c_str(),
                             ErrorText(), path.c_str(),
                             Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[kRetry]).c_str(),
                             Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[kCancel]).c_str());
    }
    isAsking = false;
    const uint64_t endNs = Hostinfo_MonotonicTimeNS();
    if (endNs - startNs < kFastestAnswerNs && isNeeded()) {
        nextQuestionNs = endNs + kNewsIntervalNs;
    }
    if (answer == kCancel && !VUI_IsEndingForPowerOff()) {
        QEVRequestPowerOff();
    }
}

void AskClients(const std::string& path) {
    if (question == nullptr && numUnfinished != 0) {
        Msg_AppendFormatted(kHostIsFullQuestion, path.c_str(), ErrorText(), path.c_str(),
                            Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[kRetry]).c_str(),
                            Msg_LocalizeButtonLabel(Msg_RetryAbortButtons[kCancel]).c_str());
        question = std::make_unique<StandingQuestion>(Msg_RetryAbortButtons, kRetry, Msg_TakeList(),
                                                      TakeAnswer);
    }
}

void TellUser(const std::string& path) {
    if (statusMessage == 0) {
        Warning("DISK: The guest is paused: the host has no room for what it writes to '%s'.\n",
                path.c_str());
        statusMessage = VUI_AddStatusMessage(
            "@&!*@*@(msg.checkpoint.awaitsSpace)The virtual machine is paused until there is free "
            "space for it on the host's disk.");
    }
    const uint64_t nowNs = Hostinfo_MonotonicTimeNS();
    if (lastNewsNs == 0 || nowNs - lastNewsNs > kNewsIntervalNs) {
        lastNewsNs = nowNs;
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.disk.awaitsRoom)The virtual machine is paused, since the "
                          "host has no free space for its disk \"%s\". It goes on by itself when "
                          "there is some.\n",
                          path.c_str());
    }
    AskOnTerminal(path);
    AskClients(path);
}

// ---- Trying again ------------------------------------------------------------------------------

void ForgetUser() {
    question.reset();
    if (const int message = std::exchange(statusMessage, 0)) {
        Log("DISK: The host has room again.\n");
        VUI_RemoveStatusMessage(message);
    }
}

void LetGuestGoOn() {
    if (std::exchange(holdsGuest, false)) {
        QEV_StopVCPUs(false, "DiskRoom");
    }
    ForgetUser();
    retryUs = kFirstRetryUs;
}

// The oldest request of each disk finds out for the others.
std::vector<Waiting> TakeScouts() {
    std::vector<Waiting> scouts;
    std::erase_if(waiting, [&](const Waiting& request) {
        const bool isFirst =
            std::ranges::find(scouts, request.disk, &Waiting::disk) == scouts.end();
        if (isFirst) {
            scouts.push_back(request);
        }
        return isFirst;
    });
    return scouts;
}

void LookForRoom(void*) {
    if (numUnfinished == 0) {
        return LetGuestGoOn();
    }
    if (!waiting.empty()) {
        const std::string path = waiting.front().disk->fileName;
        retryUs = std::min(2 * retryUs, kLongestRetryUs);
        Run(TakeScouts(), DiskRetry::Yes);
        if (numUnfinished != 0) {
            TellUser(path);
        }
    }
}

}  // namespace

// A guest that ends or is reset needs none of the writes that it hasn't heard of.
bool DiskMayAwaitRoom() {
    return PowerCycle_IsRunning() &&
           (theCurrentVM->checkpoint == nullptr ||
            Checkpoint_GetOperation(theCurrentVM->checkpoint) != CHECKPOINT_OPERATION_RESET);
}

bool DiskAwaitRoom(DiskHandle* disk, DiskRetryFn retry, void* data, bool* hasWaited) {
    if (!DiskMayAwaitRoom()) {
        return false;
    }
    if (!std::exchange(*hasWaited, true)) {
        numUnfinished++;
    }
    waiting.push_back({disk, retry, data});
    if (!std::exchange(holdsGuest, true)) {
        QEV_StopVCPUs(true, "DiskRoom");
    }
    LookAfter(retryUs);
    return true;
}

void DiskEndWait(DiskHandle* disk) {
    if (--numUnfinished == 0) {
        LookAfter(0);
    }
    Run(TakeAllOf(disk), DiskRetry::Yes);
}

bool Disk_AwaitsRoom(const DiskHandle* disk) {
    return std::ranges::find(waiting, disk, &Waiting::disk) != waiting.end();
}

void DiskFailWaiting(DiskHandle* disk) { Run(TakeAllOf(disk), DiskRetry::No); }

// The user may have made some a moment ago.
bool DiskTryForRoomOf(DiskHandle* disk) {
    if (numUnfinished == 0) {  // the guest runs, and may write all the time
        return true;
    }
    Run(TakeAllOf(disk), DiskRetry::Yes);
    DiskDrainForNow(disk);
    if (Disk_AwaitsRoom(disk)) {
        DiskAppendNoRoom(*disk);
        return false;
    }
    return true;
}

// Requests that are on their way again count, too: the host may still have no room for them.
bool DiskTryForRoom() {
    return numUnfinished == 0 || Disk_ForEach([](DiskHandle* disk) {
               return !Disk_IsOpen(disk) || DiskTryForRoomOf(disk);
           });
}

void DiskAppendNoRoom(const DiskHandle& disk) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.disk.noRoom)The host has no free space for the disk \"%s\", and the guest "
        "waits for some to go on writing.\n",
        disk.fileName.c_str());
}

void DiskForgetRoom() {
    VERIFY(numUnfinished == 0);
    holdsGuest = false;  // with the virtual CPUs
    ForgetUser();
    retryUs = kFirstRetryUs;
}
