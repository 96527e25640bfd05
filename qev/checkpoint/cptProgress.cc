// Progress indicators of saves and restores.
#include "qev/checkpoint/cptProgress.h"

#include <algorithm>
#include <utility>

#include "lib/log/log.h"
#include "lib/policy/oqe.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/zorad/zoradBootstrap.h"

namespace {

using Kind = CheckpointProgress::Kind;

// Both lie outside 0 to 100, so no real percentage can open or close the indicator.
constexpr int kOpenIndicator = -1;  // percentages with a meaning
constexpr int kCloseIndicator = 101;
constexpr int kUnitShift = 12;  // counting in pages keeps the products small
constexpr int kGiBShift = 30;

CheckpointProgress& progress = checkpointState.progress;

// A lazy save counts as one even when the mode is no longer saving.
bool IsSaving() { return Checkpoint_IsSaving() || checkpointState.lazy == CheckpointLazy::Save; }

// A restore can be cancelled in any case, a save when its request has the flag.
bool IsCancellable() {
    return (checkpointState.save.flags & CHECKPOINT_SAVE_CANCELLABLE) != 0 ||
           Checkpoint_IsRestoring();
}

bool IsShown() { return checkpointState.operation != CHECKPOINT_OPERATION_CHANGED_GROUPS; }

void OpenIndicator() {
    // Set even when nothing is shown; CloseIndicator asks IsShown again before it closes anything.
    progress.kind = Kind::Blocking;
    if (!IsShown()) {
        return;
    }
    const std::optional<std::string>& name = checkpointState.save.snapshotName;
    if (!IsSaving()) {
        Msg_Progress(kOpenIndicator, IsCancellable(),
                     "@&!*@*@(msg.checkpoint.restoreStatus)Restoring virtual machine state...");
    } else if (name && !OQE_IsManagedVM()) {
        Msg_Progress(kOpenIndicator, IsCancellable(),
                     "@&!*@*@(msg.checkpoint.saveStatusWithName)Saving virtual machine state to "
                     "snapshot \"%s\"...",
                     name->c_str());
    } else {
        Msg_Progress(kOpenIndicator, IsCancellable(),
                     "@&!*@*@(msg.checkpoint.saveStatus)Saving virtual machine state...");
    }
}

void CloseIndicator() {
    // The kind is cleared first, so a second call does nothing and the lazy handle is ended once.
    const Kind kind = std::exchange(progress.kind, Kind::None);
    if (kind == Kind::Lazy) {
        Msg_LazyProgressEnd(std::exchange(progress.lazyHandle, nullptr));
    } else if (kind == Kind::Blocking && IsShown()) {
        Msg_Progress(kCloseIndicator, IsCancellable());
    }
}

// Whoever has asked for the operation hears of every step. True when they cancel it.
bool TellRequester(uint64_t doneBytes) {
    if (Checkpoint_IsRestoring()) {
        // Both figures are whole GiB, rounded down: 1.5 of 3.5 GiB is told as 1 of 3.
        return Zorad_SetRestoreProgress(doneBytes >> kGiBShift, progress.totalBytes >> kGiBShift);
    }
    const CheckpointSaveRequest& save = checkpointState.save;
    // The callback answers true to go on, hence the negation. Without a callback there is no
    // cancel from this side.
    return IsSaving() && save.progress != nullptr &&
           !save.progress(save.progressData, doneBytes, progress.totalBytes);
}

// True when the user cancels.
bool TellUser(uint64_t doneBytes) {
    const uint64_t units = progress.totalBytes >> kUnitShift;
    // For 1 of 10 MiB this is 256 * 100 / 2560 = 10. A total below 4096 bytes has 0 units and
    // stays at 0 percent, which avoids a division by zero.
    const int percent = units == 0 ? 0 : static_cast<int>((doneBytes >> kUnitShift) * 100 / units);
    // Calls without a higher percentage don't reach the user interface, so a cancel is noticed at
    // the next rise.
    if (percent <= progress.lastPercent) {
        return false;
    }
    progress.lastPercent = percent;
    return progress.kind == Kind::Lazy
               ? Msg_LazyProgress(progress.lazyHandle, IsCancellable(), percent)
               : Msg_Progress(percent, IsCancellable());
}

}  // namespace

void CheckpointProgress_Start(uint64_t totalBytes) {
    // Replaces the whole state, so counts and a cancel from an earlier operation don't carry over.
    progress = {.totalBytes = totalBytes};
    OpenIndicator();
}

void CheckpointProgress_StartLazy() {
    // The counts are kept, so the percentage goes on from where it was.
    progress.kind = Kind::Lazy;
    progress.lazyHandle =
        IsSaving()
            ? Msg_LazyProgressStart(IsCancellable(),
                                    "@&!*@*@(msg.checkpoint.snapshotStatusShort)Saving state")
            : Msg_LazyProgressStart(IsCancellable(),
                                    "@&!*@*@(msg.checkpoint.restoreStatusShort)Restoring state");
}

void CheckpointProgress_Block() {
    CloseIndicator();
    OpenIndicator();
}

bool CheckpointProgress_End() {
    // Adds nothing, but gives both listeners a last chance to cancel. It has to come before
    // CloseIndicator, after which Checkpoint_Progress returns early.
    Checkpoint_Progress(&checkpointState, 0);
    CloseIndicator();
    return !progress.cancelled;
}

int32_t Checkpoint_Progress(CheckpointState*, uint64_t bytes) {
    if (!IsShown()) {
        return CHECKPOINT_DONE;
    }
    // Counted before the check for an open indicator, so that bytes moved without one aren't lost
    // from the sum.
    progress.doneBytes += bytes;
    if (progress.totalBytes == 0 || progress.kind == Kind::None) {
        return CHECKPOINT_DONE;
    }
    // Static, so the log gets one line in the life of the process and not one for each operation.
    static bool overflowLogged = false;
    if (progress.doneBytes > progress.totalBytes && !std::exchange(overflowLogged, true)) {
        Log("CPT: Progress overflow detected.\n");
    }
    // Limits the percentage to 100; 101 would close the indicator.
    const uint64_t doneBytes = std::min(progress.doneBytes, progress.totalBytes);
    // Both are told, even if the first cancels. Once set, `cancelled` stays so, and later calls
    // keep returning CHECKPOINT_CANCELLED.
    progress.cancelled |= TellRequester(doneBytes);
    progress.cancelled |= TellUser(doneBytes);
    return progress.cancelled ? CHECKPOINT_CANCELLED : CHECKPOINT_DONE;
}
