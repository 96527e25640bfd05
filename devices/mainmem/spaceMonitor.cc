// The checks of free space, and the question that a shortage leads to.
#include "devices/mainmem/spaceMonitor.h"

#include <sys/stat.h>

#include <algorithm>
#include <utility>

#include "devices/mainmem/mainMemInt.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/qev.h"

namespace {

// Free space demanded beyond the paging file's holes, here 80 MB.
constexpr uint64_t kPageFileMarginBytes = uint64_t{80} << kMainMemMBShift;
constexpr uint64_t kMachineMarginBytes = uint64_t{218} << kMainMemMBShift;
// The unit of st_blocks, which isn't the block size of the file system.
constexpr uint64_t kStatBlockBytes = 512;
constexpr int32_t kDefaultDiskRateMB = 80;  // per second
// In CheckAgain this becomes 2,147,000,000 microseconds, which still fits a signed 32-bit number.
constexpr uint64_t kMaxDelaySeconds = 2147;
constexpr uint64_t kMaxHeldSeconds = 30;  // after room has been made for a guest that is paused
constexpr PollClassMask kPollClasses = PollMaskMain | PollMaskPaused;

// Each value is the index of its button in MainMemAskDiskFull, whose result is cast to this type.
enum DiskFullAnswer : unsigned { kContinue = 0, kPowerOff = 1, kSuspend = 2 };

// The user has chosen to power off, and isn't asked again.
bool checksDisabled = false;

bool IsWanted() { return ConfigDB_GetBool(true, "mainMem.freeSpaceCheck"); }

// The time in which the spare bytes could be used up.
int64_t SecondsToFill(uint64_t spareBytes) {
    // At least 1, so that a setting of 0 or less can't lead to a division by zero.
    const int32_t rate = std::max(ConfigDB_GetInt32(kDefaultDiskRateMB, "mainMem.maxDiskRate"), 1);
    // With 8000 MB to spare at 80 MB per second the next look comes after 100 seconds. Less than
    // 80 MB gives 0, which is raised to 1.
    return static_cast<int64_t>(std::clamp<uint64_t>(
        (spareBytes >> kMainMemMBShift) / static_cast<uint64_t>(rate), 1, kMaxDelaySeconds));
}

DiskFullAnswer MainMemAskDiskFull(const std::string& directory, uint64_t missingBytes,
                                  bool critical) {
    if (critical) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mainMemPosix.noSpaceCritical)The file system upon which '%s' resides is "
            "critically low on free space. Allowing this virtual machine to continue may cause it "
            "to fail unexpectedly.\n",
            directory.c_str());
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.mainMem.spaceCheckKey)The question comes again until there is room. With "
        "mainMem.freeSpaceCheck = \"FALSE\" in its file a machine runs without it, and fails if "
        "the "
        "space runs out.\n");
    // Suspending is offered only for a shortage that isn't critical. Its button stands last, so
    // leaving it out ends the list there and doesn't move the indices of the other two.
    const bool maySuspend = !critical && !ConfigDB_GetBool(false, "suspend.disabled");
    const char* const buttons[] = {
        "@&!*@*@(button.continue)Continue",
        "@&!*@*@(button.powerOff)Power Off",
        maySuspend ? "@&!*@*@(button.suspend)Suspend" : nullptr,
        nullptr,
    };
    return static_cast<DiskFullAnswer>(MsgQuestion(
        buttons, kContinue,
        "@&!*@*@(msg.mainMemPosix.noSpaceBasic)%s has paused this virtual machine because the disk "
        "on which the virtual machine is stored is almost full. To continue, free an additional %s "
        "of disk space.\n",
        ProductState_GetName(), Msg_FormatByteSize(missingBytes).c_str()));
}

}  // namespace

MainMemSpaceMonitor::MainMemSpaceMonitor(int file, uint64_t bytes, std::string directory,
                                         std::string path)
    : file_(file), bytes_(bytes), directory_(std::move(directory)), path_(std::move(path)) {
    // The flag is shared by all monitors and outlives them. Without this, an earlier answer to
    // power off would also silence the monitors of the next run.
    checksDisabled = false;
    CheckAgain(1);
}

std::unique_ptr<MainMemSpaceMonitor> MainMemSpaceMonitor::ForPageFile(int file, uint64_t bytes,
                                                                      const std::string& directory,
                                                                      const std::string& path) {
    // The constructor is private, so std::make_unique can't be used here.
    return std::unique_ptr<MainMemSpaceMonitor>(
        IsWanted() ? new MainMemSpaceMonitor(file, bytes, directory, path) : nullptr);
}

std::unique_ptr<MainMemSpaceMonitor> MainMemSpaceMonitor::ForMachine() {
    const std::optional<std::string> directory = ConfigDB_GetConfigDir();
    // The descriptor -1 is what makes Check choose the host check, and that one doesn't use the
    // path. The result is also null when the configuration has no directory.
    return std::unique_ptr<MainMemSpaceMonitor>(
        IsWanted() && directory ? new MainMemSpaceMonitor(-1, MainMemNumBytes(), *directory, "")
                                : nullptr);
}

MainMemSpaceMonitor::~MainMemSpaceMonitor() {
    // The timer holds a bare pointer to this object, so it has to go first. The arguments match
    // those of CheckAgain.
    Poll_CallbackRemove(kPollClasses, PollFlagRemoveAtPowerOff, Check, this, PollRTime);
}

// Schedules one check. Each check asks for its successor itself, and a path that returns without
// doing so ends the checks of this monitor.
void MainMemSpaceMonitor::CheckAgain(int64_t seconds) {
    static_cast<void>(Poll_Callback(kPollClasses, PollFlagRemoveAtPowerOff, Check, this, PollRTime,
                                    seconds * 1'000'000, nullptr));
}

void MainMemSpaceMonitor::HoldGuest(bool hold) {
    // Passes on changes only. A shortage that lasts over several questions stops the virtual CPUs
    // once, and one release is enough to let them run.
    if (std::exchange(holdsGuest_, hold) != hold) {
        QEV_StopVCPUs(hold, "MainMemSpaceMonitor");
    }
}

// After a critical shortage the guest is paused until there is room again. The main thread goes on
// meanwhile, so that the machine can still be powered off.
void MainMemSpaceMonitor::ReportShortage(uint64_t missingBytes, bool critical) {
    // Comes before the question, so that the guest doesn't write on while the question is open.
    HoldGuest(critical);
    switch (MainMemAskDiskFull(directory_, missingBytes, critical)) {
        case kPowerOff:
            // Silences the other monitor too, since Check looks at the same flag. No new check is
            // scheduled, and a held guest stays held until the power-off.
            checksDisabled = true;
            QEVRequestPowerOff();
            return;
        case kSuspend:
            QEVRequestSuspend(nullptr, nullptr);
            break;
        case kContinue:
            break;
    }
    // A process without a user answers by itself: at one question a second its log would use up
    // what the disk still has.
    CheckAgain(static_cast<int64_t>(repeatSeconds_));
    // The wait just used is doubled for the next question: 1, 2, 4, 8, 16 and then 30 seconds
    // while critical, otherwise on up to 2147.
    repeatSeconds_ = std::min(2 * repeatSeconds_, critical ? kMaxHeldSeconds : kMaxDelaySeconds);
}

// Ends a shortage: the next one starts again with a wait of one second, and a held guest goes on.
void MainMemSpaceMonitor::OnEnoughSpace() {
    repeatSeconds_ = 1;
    HoldGuest(false);
}

void MainMemSpaceMonitor::MainMemPageFileSpaceCheck() {
    const int64_t freeBytes = File_GetFreeSpace(directory_, FileMissing::Fail);
    struct stat status;
    if (freeBytes < 0 || fstat(file_, &status) != 0) {
        Warning("MainMem: Failed to query free space for '%s'.\n", path_.c_str());
        // No further check follows, so a guest left paused here would have nothing to release it.
        HoldGuest(false);
        return;
    }
    // What the file may still take from the volume. A file of 4096 MB with 1024 MB allocated has
    // holes of 3072 MB, and so needs 3152 MB free. The allocated size can exceed the file's
    // length, and the minimum keeps the subtraction from wrapping around.
    const uint64_t holes =
        bytes_ - std::min(static_cast<uint64_t>(status.st_blocks) * kStatBlockBytes, bytes_);
    const uint64_t needed = holes + kPageFileMarginBytes;
    const auto available = static_cast<uint64_t>(freeBytes);
    if (available < needed) {
        // Less than a whole MB is logged as 1, not as 0.
        Log("MainMem: Insufficient disk space for main memory paging file '%s'. Additional %lu MB "
            "required on this volume.\n",
            path_.c_str(), std::max<uint64_t>((needed - available) >> kMainMemMBShift, 1));
        ReportShortage(needed - available, true);
        return;
    }
    OnEnoughSpace();
    // A file without holes has all of its blocks, so writing to it takes no more space and the
    // checks can end.
    if (holes != 0) {
        CheckAgain(SecondsToFill(available - needed));
    }
}

// A shortage is critical only when the machine has started with it.
void MainMemSpaceMonitor::MainMemHostSpaceCheck() {
    const int64_t freeBytes = File_GetFreeSpace(directory_, FileMissing::Fail);
    // The whole memory size counts, since no file holds any of it yet: a machine of 4096 MB needs
    // 4314 MB free.
    const uint64_t needed = bytes_ + kMachineMarginBytes;
    // A failed query is negative and counts as no free space. Cast directly, it would look like an
    // enormous amount.
    const auto available = static_cast<uint64_t>(std::max<int64_t>(freeBytes, 0));
    if (available < needed) {
        ReportShortage(needed - available, !checkedBefore_);
        return;
    }
    // Set only once there was enough room, so a shortage present from the start stays critical
    // through all of its repeated questions.
    checkedBefore_ = true;
    OnEnoughSpace();
    CheckAgain(SecondsToFill(available - needed));
}

// The timer's callback, which picks the kind of check by the descriptor.
void MainMemSpaceMonitor::Check(void* data) {
    auto* const monitor = static_cast<MainMemSpaceMonitor*>(data);
    if (checksDisabled) {
        return;
    }
    if (AppState_Get(AppStateVariable::Power) != APPSTATE_POWERED_ON) {
        // While the machine isn't powered on, the space isn't looked at, but the timer is kept
        // going.
        monitor->CheckAgain(1);
    } else if (monitor->file_ >= 0) {
        monitor->MainMemPageFileSpaceCheck();
    } else {
        monitor->MainMemHostSpaceCheck();
    }
}
