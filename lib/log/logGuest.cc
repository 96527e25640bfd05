// Text that the guest's tools send to the log. The guest isn't trusted to be brief: its lines have
// a throttle of their own, in front of that of the outputs.
#include "lib/config/cfgView.h"
#include "lib/log/log.h"
#include "lib/log/logRouter.h"
#include "lib/log/logThrottle.h"
#include "lib/misc/errnoGuard.h"
#include "lib/string/str.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

LogThrottle throttle;  // under the log lock

}  // namespace

void GuestLog_LogV(int level, const char* format, va_list args) {
    ErrnoGuard keep;
    std::string text = Str_Vasprintf(format, args).value_or("");
    if (text.size() >= kLogBufferSize) {
        text = "*ZRVTOOLS LONG LINE TRUNCATION*\n";
    } else if (!text.ends_with('\n')) {
        text += '\n';  // the guest begins no line that the host would end
    }
    Unicode_HideControls(text);

    LogLock lock;
    const bool wasThrottled = throttle.IsThrottled();
    throttle.SetThrottled(throttle.Exceeds(text.size()));
    if (throttle.IsThrottled()) {
        if (wasThrottled) {
            return;
        }
        text = "<<< zrvTools Log Throttled >>>\n";
    }
    if (lock.Entered() && Log_LevelIsOn(Log_LevelOrInfo(level).number)) {
        Log_Dispatch(Log_LevelOrInfo(level), text);
    }
}

void GuestLog_Level(int level, const char* format, ...) {
    va_list args;
    va_start(args, format);
    GuestLog_LogV(level, format, args);
    va_end(args);
}

void GuestLog_Log(const char* format, ...) {
    va_list args;
    va_start(args, format);
    GuestLog_LogV(LOG_LEVEL_INFO, format, args);
    va_end(args);
}

void GuestLog_ReadConfig(CfgView* config) {
    ErrnoGuard keep;
    const int threshold = config->GetInt32(0, "qev.guestlog.throttleThreshold");
    const int bytesPerSec = config->GetInt32(1000, "qev.guestlog.throttleBytesPerSec");
    const bool nothingAfterThreshold = config->GetBool(false, "qev.guestlog.noLogAfterThreshold");
    LogLock lock;
    throttle.Configure(threshold, nothingAfterThreshold ? 0
                                  : bytesPerSec == 0    ? LogThrottle::kUnlimited
                                  : bytesPerSec == 1000 ? 500
                                                        : bytesPerSec);
    throttle.LimitBursts(100'000);  // few enough to leave the log file's own throttle alone
}
