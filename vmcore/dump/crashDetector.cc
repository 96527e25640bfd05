// The crashed flag lives with the device of the management interface.
#include "vmcore/dump/crashDetector.h"

#include <atomic>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "qev/main/device/device.h"
#include "vmcore/userCalls.h"
#include "zorad/modules/CrashDetector.h"

namespace {

// True between power-on and power-off. Crashes reported outside that time are only logged and
// don't reach the device.
std::atomic<bool> registered;

std::atomic<bool> crashed;

// The flag is stored before the announcement, so that whoever reads the fields in response finds
// the new value.
void SetCrashed(bool on) {
    crashed = on;
    CrashDetector_Publish();
}

const DeviceOps kOps = {
    .powerOff =
        [](Device* device) {
            // Cleared before the device is taken down, so that later reports don't announce a
            // change on it.
            registered = false;
            Device_DefaultPowerOff(device);
        },
    .reset = [](Device*) { SetCrashed(false); },
};

bool PowerOn() {
    Device* device = new Device("CrashDetector", &kOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = CrashDetector_GetZoradClass();
    Device_Register(device);
    // Only after the device is registered, as SetCrashed announces a change. The call also clears
    // what an earlier run of the machine left in the flag.
    registered = true;
    SetCrashed(false);
    return true;
}

void ReportSyntheticMSR(UserCallBlock* block) {
    struct Arguments {
        uint32_t msr;
        uint64_t value;  // at 8
    };
    const auto* const arguments = block->As<Arguments>();
    CrashDetector_ReportSyntheticMSR(arguments->msr, arguments->value);
}
USER_CALL(USERCALL_CRASH_MSR, UserCallVMLock::Free, ReportSyntheticMSR);

}  // namespace

const ZoradVTable_CrashDetector _zoradvtable_CrashDetector = {
    .fieldsGet = [](Device*, CrashDetectorFields* fields) { fields->crashDetected = crashed; },
};

void CrashDetector_SetCrashed() {
    if (registered) {
        SetCrashed(true);
    } else {
        Log("VM powering off. Crash detected, but ignored.\n");
    }
}

// The text passes through "%s", so percent signs in it are printed as they are.
void CrashDetector_LogWarning(const std::string& text) { Warning("%s\n", text.c_str()); }

void CrashDetector_ReportSyntheticMSR(uint32_t msr, uint64_t value) {
    // The longest line, with eight and sixteen hex digits, has 54 characters and fits.
    char text[80];
    Str_Snprintf(text, sizeof text, "WinBSOD: Synthetic MSR[%#x] 0x%lx\n", msr, value);
    Warning("%s", text);
}

POWERON_ROW(176, "CrashDetector", PowerOn, nullptr);
