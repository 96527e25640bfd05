/*
 * Checks the host when the process starts and when the machine powers on, and wraps a few host
 * calls for the rest of the process. The rows at the end hand the start-up and power-on functions
 * to the module tables. Start-up makes sure of the user's directory and the limit on open files
 * before it passes on the frequency of the time-stamp counter. At power-on the checks only append
 * the reason for a failure, and Host_PowerOn posts it together with its own message. The remaining
 * functions keep no state, except that Host_SetClockRate remembers whether its hint was shown.
 */
#include "qev/main/host/host.h"

#include <sys/mman.h>
#include <sys/utsname.h>

#include <cerrno>
#include <ctime>
#include <tuple>

#include "lib/log/log.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"

namespace {

constexpr const char* kUserDirectory = "~/.zorvan";

using KernelVersion = std::tuple<int, int, int>;
// Tuples compare from left to right: 2.6.32 and 3.0.0 pass, 2.6.31 doesn't.
constexpr KernelVersion kOldestKernel = {2, 6, 32};

// A missing directory isn't fatal by itself: only Cancel stops the start, so a hint that isn't
// shown lets it go on.
bool EnsureUserDirectory() {
    if (Util_EnsureDirectory(kUserDirectory, 0755)) {
        return true;
    }
    Msg_Reset(true);
    const char* const product = ProductState_GetName();
    return Msg_Hint(MsgHintType::OkCancel,
                    "@&!*@*@(msg.hostPosix.userdir)%s needs to store user preferences and other "
                    "information in the directory \"%s\". Do you want to continue although %s was "
                    "unable to create that directory?\n",
                    product, kUserDirectory, product) != MsgHintAnswer::Cancel;
}

bool RaiseFileLimit() {
    uint32_t current;
    uint32_t wanted = 0;
    if (Util_RaiseFdLimit(&current, &wanted) == 0) {
        return true;
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.hostPosix.openFileLimit)Only %u open files are allowed.  Please "
                      "raise the open file limit to at least %u, using the command \"limit "
                      "descriptors ...\" or \"ulimit -n ...\".\n",
                      current, wanted);
    return false;
}

// Stops at the first step that fails. The kHz are widened before the multiplication, since 32 bits
// hold only about 4.29 GHz in Hz: 4,300,000 kHz would already overflow.
bool Host_Init() {
    return EnsureUserDirectory() && RaiseFileLimit() &&
           PTSC_Init(uint64_t{Host_GetTSCkHz()} * 1000);
}

bool CheckKernel() {
    const KernelVersion version = {Hostinfo_OSVersion(0), Hostinfo_OSVersion(1),
                                   Hostinfo_OSVersion(2)};
    if (version >= kOldestKernel) {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.hostlinux.oldKernel)You are running Linux kernel version %d.%d.%d, which is "
        "not a supported host operating system.\nThis product is only supported on Linux kernel "
        "versions at least %d.%d.%d.",
        std::get<0>(version), std::get<1>(version), std::get<2>(version),
        std::get<0>(kOldestKernel), std::get<1>(kOldestKernel), std::get<2>(kOldestKernel));
    return false;
}

// Appends the reason without posting it; the caller has to do that.
bool CheckHost() {
    if (Hostinfo_NumProcessors() <= 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.hostPosix.numCPUsFailed)Unable to determine the number of host "
            "processors.\n");
        return false;
    }
    return CheckKernel();
}

bool Host_PowerOn() {
    if (!CheckHost()) {
        // Posts what CheckHost has appended, with this line as the last of the message.
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.hostPosix.powerOnFailed)Failed to retrieve host settings.\n");
        return false;
    }
    Log("Host: Disabling thread priority boosting to work around Linux SMP bug.\n");
    // These are nice values: 0 is the normal priority and 19 the lowest, so no thread is raised
    // above normal.
    VThread_SetSchedPriorityRange(0, 19);

    Device_Register(new Device("Host", &Device_DefaultOps));
    return true;
}

// Has no work of its own and lets power-on continue.
bool Host_PowerOnLate() { return true; }

// Tells why the guest's clock may suffer.
MsgHintAnswer ShowTimerHint(int error) {
    constexpr uint32_t kHelpPage = 34;
    const auto url = URL_Get(kHelpPage, true);
    VERIFY(url);
    const char* const reason = Err_ErrnoToString(error);
    // The errors fall into groups with different advice: no such device, a device in use, and one
    // that can't deliver interrupts. Others get a general text. The answer tells the caller
    // whether the hint was shown at all.
    switch (error) {
        case ENOENT:
        case ENXIO:
        case ENODEV:
            return Msg_Hint(
                MsgHintType::Ok,
                "@&!*@*@(msg.hostlinux.rtcopen5)The host high-resolution timer device (/dev/rtc) "
                "cannot be opened (%s).  It appears that the device is not configured into your "
                "kernel.  Without this device, the guest operating system can fail to keep time "
                "correctly. To avoid this problem, reconfigure your kernel with CONFIG_RTC "
                "included, or see %s.\n",
                reason, url->c_str());
        case EBUSY:
            return Msg_Hint(
                MsgHintType::Ok,
                "@&!*@*@(msg.hostlinux.rtcopen4)The host high-resolution timer device (/dev/rtc) "
                "cannot be opened (%s).  It appears that some other application is using the "
                "device.  Without this device, the guest operating system can fail to keep time "
                "correctly. To avoid this problem, stop the conflicting application.  If that is "
                "not possible, see %s.\n",
                reason, url->c_str());
        case EINVAL:
            return Msg_Hint(
                MsgHintType::Ok,
                "@&!*@*@(msg.hostlinux.rtcopen6)The host high-resolution timer device (/dev/rtc) "
                "cannot be set up to deliver interrupts (%s).  Certain versions of the Linux "
                "kernel do not support this feature. Without the device, the guest operating "
                "system can fail to keep time correctly. To avoid this problem, see %s.\n",
                reason, url->c_str());
        default:
            return Msg_Hint(
                MsgHintType::Ok,
                "@&!*@*@(msg.hostlinux.rtcopen7)The host high-resolution timer device (/dev/rtc) "
                "is not available (%s).  Without this device, the guest operating system can fail "
                "to keep time correctly. For more information, see %s.\n",
                reason, url->c_str());
    }
}

}  // namespace

int Host_SetClockRate(unsigned rate) {
    static bool hintShown = false;
    const int result = VMMon_SetHostClockRate(rate);
    // Saved at once, because later calls may change errno.
    const int error = errno;
    // A negative result without an error code goes back to the caller as it is, since there would
    // be nothing to explain to the user.
    if (result >= 0 || error == 0) {
        return result;
    }
    // When the hint wasn't shown, the flag stays false and the next refusal tries again.
    if (!hintShown) {
        hintShown = ShowTimerHint(error) != MsgHintAnswer::NotShown;
    }
    return 0;
}

bool Host_HasHighResClock() {
    timespec resolution;
    if (clock_getres(CLOCK_REALTIME, &resolution) != 0) {
        const int error = errno;
        Warning("Failed to get realtime clock resolution: %s\n", Err_ErrnoToString(error));
        return false;
    }
    // Linux reports 1 ns when high-resolution timers are active, else the length of a tick, such
    // as 4,000,000 ns at 250 Hz.
    return resolution.tv_sec == 0 && resolution.tv_nsec == 1;
}

void Host_LogUname() {
    utsname name;
    VERIFY(uname(&name) == 0);
    Log("HOST sysname %s, nodename %s, release %s, version %s, machine %s\n", name.sysname,
        name.nodename, name.release, name.version, name.machine);
}

bool Host_Chdir(const std::string& path) {
    // Logged before the attempt, so that a failure leaves a trace too and no log call can disturb
    // errno afterwards.
    Log("changing directory to %s\n", path.c_str());
    return Posix_Chdir(path) == 0;
}

int Host_MemProtect(void* address, size_t length, int protection) {
    const int result = mprotect(address, length, protection);
    if (result != 0) {
        // The logged end is exclusive: it is the first address after the range.
        Log("Host_MemProtect: Could not change protection of address range %p - %p: %s.\n", address,
            static_cast<char*>(address) + length, Err_LastErrnoString());
    }
    return result;
}

// The functions named in these rows are local to this file and are reached only through the
// tables.
INIT_ROW(21, "Host", Host_Init, nullptr);
POWERON_ROW(35, "Host", Host_PowerOn, nullptr);
POWERON_ROW(64, "HostLate", Host_PowerOnLate, nullptr);
