// What the user sees of a copy.
#include <algorithm>
#include <chrono>

#include "lib/config/configDB.h"
#include "lib/hgFileCopy/hgFileCopyInt.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"

namespace {

constexpr uint64_t MIN_INTERVAL_US = 200'000;
constexpr uint32_t PRODUCT_WITH_OWN_PROGRESS = 0x40;
constexpr int STARTING = -1;
constexpr int ENDING = 101;

uint64_t NowUs() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<uint64_t>(
        std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

}  // namespace

CopyProgress::CopyProgress(const HGFileCopyCaller* caller, bool silent)
    : caller_(caller), silent_(silent) {
    if (!silent && !caller->progress) {
        isModal_ =
            ConfigDB_GetBool(!ProductState_IsProduct(PRODUCT_WITH_OWN_PROGRESS), "dnd.modalui");
    }
}

bool CopyProgress::Update(const char* message, const std::string& name) {
    if (caller_->isCancelled && caller_->isCancelled()) {
        return true;
    }
    if (silent_) {
        return false;
    }
    const int percent =
        !hasStarted_ ? STARTING
        : total_ == 0
            ? 100
            : static_cast<int>(std::min<double>(
                  100, 100.0 * static_cast<double>(copied_) / static_cast<double>(total_)));
    const uint64_t nowUs = NowUs();
    if (message == nullptr && percent == lastPercent_ && nowUs - lastUs_ < MIN_INTERVAL_US) {
        return false;
    }
    lastPercent_ = percent;
    lastUs_ = nowUs;
    const bool isFirst = !hasStarted_;
    hasStarted_ = true;
    if (caller_->progress) {
        return caller_->progress(percent, name);
    }
    constexpr bool cancellable = true;
    const char* argument = name.c_str();
    if (isModal_) {
        const bool isCancelled = message == nullptr
                                     ? Msg_Progress(percent, cancellable)
                                     : Msg_Progress(percent, cancellable, message, argument);
        if (isCancelled) {
            Log("%s: got cancel\n", "HGFileCopyUpdateProgress");
        }
        return isCancelled;
    }
    if (isFirst) {
        lazy_ =
            message == nullptr ? nullptr : Msg_LazyProgressStart(cancellable, message, argument);
        return false;
    }
    return message == nullptr ? Msg_LazyProgress(lazy_, cancellable, percent)
                              : Msg_LazyProgress(lazy_, cancellable, percent, message, argument);
}

void CopyProgress::End() {
    if (silent_ || !hasStarted_ || caller_->progress) {
        return;
    }
    if (isModal_) {
        Msg_Progress(ENDING, false);
    } else {
        Msg_LazyProgressEnd(lazy_);
    }
    hasStarted_ = false;
}
