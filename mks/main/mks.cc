// The MKS's start and end: its modules in their order, the actions, and the tick.
#include "mks/main/mks.h"

#include <cstdarg>
#include <iterator>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mksControlMgr.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksInt.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"
#include "mks/main/mksVmdb.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/renderMain.h"
#include "mks/swb/swbWindow.h"
#include "mks/x11/mksX.h"
#include "qev/calls/graphics.h"
#include "qev/calls/screen.h"

MKSState mks;

// A row that no module claims is null.
extern "C" {
// Weak, so that the address of a row without a definition is null instead of an error at link
// time. The loops over these tables therefore test the pointer before they use a row.
#define MKS_MODULE(row, name) extern const MKSModule mksModuleRow##row __attribute__((weak));
#include "mks/main/mksModules.def"
#undef MKS_MODULE
}

namespace {

constexpr int64_t kTickUs = 1'000'000;

// The order of the rows in mksModules.def is the order of powering on.
const MKSModule* const powerOnOrder[] = {
#define MKS_MODULE(row, name) &mksModuleRow##row,
#include "mks/main/mksModules.def"
#undef MKS_MODULE
};

// What shows the guest's screens goes before the screens, and the renderer before what it draws
// with.
const MKSModule* const powerOffOrder[] = {
    &mksModuleRow26, &mksModuleRow25, &mksModuleRow24, &mksModuleRow2,  &mksModuleRow10,
    &mksModuleRow22, &mksModuleRow21, &mksModuleRow20, &mksModuleRow19, &mksModuleRow15,
    &mksModuleRow18, &mksModuleRow17, &mksModuleRow16, &mksModuleRow14, &mksModuleRow13,
    &mksModuleRow12, &mksModuleRow11, &mksModuleRow8,  &mksModuleRow9,  &mksModuleRow7,
    &mksModuleRow6,  &mksModuleRow5,  &mksModuleRow4,  &mksModuleRow3,  &mksModuleRow1,
};
// A row that is added to mksModules.def needs a place in powerOffOrder too, or this fails. Only
// the counts are compared, not which rows are there.
static_assert(std::size(powerOffOrder) == std::size(powerOnOrder));

// The order of the process's start; its end is the reverse.
const MKSModule* const initOrder[] = {
    &mksModuleRow1,  &mksModuleRow22, &mksModuleRow13, &mksModuleRow9,
    &mksModuleRow15, &mksModuleRow2,  &mksModuleRow3,  &mksModuleRow26,
};

// The renderers' registry takes the MKS lock by itself, since it waits for the adapter's thread.
bool TakesMKSLock(const MKSModule* module) { return module == &mksModuleRow16; }

// One bit for each MKSAction, at the position of its value; posting the same action twice sets the
// same bit.
std::atomic<uint32_t> pendingActions = 0;
std::atomic<bool> actionsScheduled = false;  // on the MKS thread
// The heartbeat of the MKS thread, by which FindHang judges it from other threads.
std::atomic<int64_t> lastTickTimeUs = 0;
std::atomic<int64_t> lastInputTimeUs = 0;
std::atomic<bool> hangReported = false;
// Never set back: the ungrabbing in a panic happens once in a process.
std::atomic<bool> panicUngrabDone = false;

// ---- The process's start and end ---------------------------------------------------------------

bool MKS_Init() {
    MKSLocks_Init();
    MKSMsgQueue_Init();
    // The GL lock comes before the MKS lock, here and wherever this code takes both.
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    for (const MKSModule* module : initOrder) {
        if (module != nullptr && module->init != nullptr) {
            module->init();
        }
    }
    return true;
}

void MKS_Exit() {
    // Both threads still run in a process that is told to end while its machine powers on.
    SVGAThread_Stop();
    MKSThread_PowerOff();
    {
        // The block gives both locks back before MKSLocks_Exit ends them.
        const MKSGLLockScope gl;
        const MKSLockScope lock;
        for (size_t i = std::size(initOrder); i-- > 0;) {
            if (initOrder[i] != nullptr && initOrder[i]->exit != nullptr) {
                initOrder[i]->exit();
            }
        }
    }
    MKSMsgQueue_Exit();
    MKSLocks_Exit();
}

INIT_ROW(25, "MKS", MKS_Init, MKS_Exit);

// ---- The machine's ---------------------------------------------------------------------------

bool MKS_PowerOn() {
    Log("MKS PowerOn\n");
    // Read before the thread starts, as MKS_ThreadPowerOn takes the grab preferences and log
    // levels from it.
    mks.config = MKS_ReadConfig();
    return MKSThread_PowerOn();
}

void MKS_PowerOff(Device*) { MKSThread_PowerOff(); }

POWERON_ROW(84, "MKS", MKS_PowerOn, MKS_PowerOff);

// Sets all preferences anew at each power-on, so what the user interface changed for the last
// machine doesn't carry over. Needs the MKS lock.
void ApplyGrabDefaults() {
    const MKSConfig& config = mks.config;
    mks.grabPrefs = {
        .motionUngrab = config.defaultMotionUngrab,
        .motionGrab = config.defaultMotionGrab,
        .grabOnKeyPress = config.defaultGrabOnKeyPress,
        .grabOnMouseClick = config.defaultGrabOnMouseClick,
        .hideCursorOnUngrab = config.defaultHideCursorOnUngrab,
        .ungrabIfObscured = config.defaultUngrabIfObscured,
        .allowKeyboardUngrab = config.allowKeyboardUngrab,
        .delayGUIKeyUp = config.defaultDelayGUIKeyUp,
        .hostShortcutsEnabled = config.defaultHostShortcutsAreEnabled,
    };
}

void Tick(void*) {
    const MKSLockScope lock;
    const int64_t now = MKS_NowUs();
    const int32_t idleLimitS = mks.config.screenSaverTimeout;
    // Counts whole seconds and must exceed the limit: with 300, the grab ends once 301 seconds
    // have passed without input. 0 turns this off.
    if (MKS_IsGrabbed() && idleLimitS != 0 && (now - lastInputTimeUs) / 1'000'000 > idleLimitS) {
        MKS_Ungrab(MKSUngrab::Hard);
    }
    lastTickTimeUs = now;
    MKS_CheckHang();
    MKSRemoteMgr_Tick();
    MKSX_FakeUserActivity();
}

// Expects the MKS lock to be held and leaves it held, also on failure, since the caller's scope
// will release it. A claimed row must have a powerOn, whereas init, exit and powerOff may be null.
bool PowerOn(const MKSModule* module) {
    if (!TakesMKSLock(module)) {
        return module->powerOn();
    }
    MKS_ReleaseLock();
    const bool ok = module->powerOn();
    MKS_AcquireLock();
    return ok;
}

// Stops at the first failure and undoes nothing. No record is kept of how far it came, and
// MKS_ThreadPowerOff goes through all rows regardless.
bool PowerOnModules() {
    for (const MKSModule* module : powerOnOrder) {
        if (module != nullptr && !PowerOn(module)) {
            Log("MKS: Powering on %s failed.\n", module->name);
            return false;
        }
    }
    return true;
}

// ---- Actions ---------------------------------------------------------------------------------

void RunAction(MKSAction action) {
    switch (action) {
        case MKSAction::RendererLost:
            Log("MKS-RenderMain: LostRenderer\n");
            RenderMain_LostRenderer();
            return;
        case MKSAction::Frame:
            MKSFrame_Run();
            return;
        case MKSAction::FinishWindows: {
            // Taken just for this action, because MKS_RunActions is called without the MKS lock.
            const MKSLockScope lock;
            SWBWindow_DestroyMarked();
            return;
        }
        case MKSAction::Recording:
            RenderMain_RecordingAction();
            return;
        case MKSAction::ResetRenderer:
            RenderMain_ResetRendererAction();
            return;
        case MKSAction::Unused:
            return;
    }
    NOT_REACHED();
}

void RunActionsOnMKSThread(void*) {
    // Cleared before the actions run, so that one posted meanwhile can schedule another callback.
    // Cleared afterwards, it could leave an action pending with nobody to run it.
    actionsScheduled = false;
    const MKSGLLockScope gl;
    MKS_RunActions();
}

// What is stuck, or null.
const char* FindHang() {
    // -1 turns off both checks.
    if (mks.config.pollTimeout == -1) {
        return nullptr;
    }
    const int64_t now = MKS_NowUs();
    // From milliseconds to microseconds, widened first: a 32-bit product would overflow above
    // 2,147,483 ms.
    const int64_t limitUs = int64_t{mks.config.pollTimeout} * 1000;
    // The MKS thread doesn't test its own heartbeat; if it gets here, it is running.
    if (!MKS_IsMKSThread() && now - lastTickTimeUs >= limitUs) {
        return "Poll timeout";
    }
    // Read once, since another thread may set it to 0 between the test and the subtraction.
    const int64_t inputStart = mks.inputStartTime;
    return inputStart != 0 && now - inputStart >= limitUs ? "Input stall" : nullptr;
}

void UngrabInPanic() {
    if (!panicUngrabDone.exchange(true)) {
        Warning("Panic in progress... ungrabbing\n");
        Log("MKS: Release starting (Panic)\n");
        MKS_Release(true);
        Log("MKS: Release finished (Panic)\n");
    }
}

}  // namespace

void MKS_ThreadPowerOn() {
    MKS_Log(1, "MKS: MKS ThreadPowerOn\n");
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    ApplyGrabDefaults();
    actionsScheduled = false;  // the end of the last machine has dropped the callback
    // Starts the heartbeat afresh, so that a time left from the last machine isn't taken for a
    // hang while the modules power on.
    lastTickTimeUs = MKS_NowUs();
    // After a failure poweredOn stays false and Tick isn't scheduled.
    if (!PowerOnModules()) {
        return;
    }
    // Again, because powering on may have taken long and no tick has run in that time.
    lastTickTimeUs = MKS_NowUs();
    mks.poweredOn = true;
    MKSRemoteMgr_SetPointerMode(MKSRole_GuestHasAbsPointer());
    MKSThread_RunPeriodically(Tick, nullptr, kTickUs);
    MKS_Log(1, "MKS: Finished MKS ThreadPowerOn\n");
}

void MKS_ThreadPowerOff() {
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    // Cleared before the first module stops, since it promises that all of them are on.
    mks.poweredOn = false;
    for (const MKSModule* module : powerOffOrder) {
        if (module == nullptr || module->powerOff == nullptr) {
            continue;
        }
        // As in PowerOn, the lock is given up around the one module that takes it by itself, and
        // is held again for the next.
        if (TakesMKSLock(module)) {
            MKS_ReleaseLock();
            module->powerOff();
            MKS_AcquireLock();
        } else {
            module->powerOff();
        }
    }
    Log("MKS PowerOff\n");
}

void MKS_PostAction(MKSAction action) {
    // The bit is set before a thread is called on, so whoever runs the actions finds it.
    pendingActions |= 1u << static_cast<int>(action);
    // The adapter's thread is asked first. If it doesn't take the work, the exchange lets only the
    // first of several posts schedule a callback. If that can't be scheduled, the flag is cleared
    // for a later post to try again, and the action's bit stays set.
    if (!SVGA_RunMKSActions() && !actionsScheduled.exchange(true) &&
        !MKSThread_RunLater(RunActionsOnMKSThread, nullptr)) {
        actionsScheduled = false;
    }
}

void MKS_RunActions() {
    // Takes all pending bits at once and looks again afterwards, so actions posted by an action
    // run in the same call.
    while (uint32_t actions = pendingActions.exchange(0)) {
        while (actions != 0) {
            // The lowest value goes first: with RendererLost (1) and Frame (2) pending, 0b110
            // gives 1, leaves 0b100, and then gives 2. The loop's condition keeps 0 away, for
            // which the builtin is undefined.
            const int action = __builtin_ctz(actions);
            actions &= actions - 1;
            RunAction(static_cast<MKSAction>(action));
        }
    }
}

void MKS_CheckHang() {
    // A panic goes before the hang checks and takes the stronger way out, MKS_Release instead of
    // MKS_ResetGrab.
    if (MXUser_IsInPanic()) {
        UngrabInPanic();
        return;
    }
    const char* hang = FindHang();
    if (hang == nullptr) {
        // The exchange logs the recovery once, however many threads check.
        if (hangReported.exchange(false)) {
            Log("MKS: Input processing back to normal.\n");
        }
        return;
    }
    // Warns once for a hang, and again if the input has been grabbed anew. The grab is reset in
    // every call while the hang lasts.
    if (!hangReported || MKS_IsGrabbed()) {
        Warning("%s: Something may be hung... ungrabbing\n", hang);
    }
    MKS_Log(1, "MKS: Release starting (%s)\n", hang);
    MKS_ResetGrab();
    MKS_Log(1, "MKS: Release finished (%s)\n", hang);
    hangReported = true;
}

int64_t MKS_NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }
void MKS_NoteInputTime(int64_t timeUs) { lastInputTimeUs = timeUs; }
int64_t MKS_GetLastInputTime() { return lastInputTimeUs; }

void MKS_NotifySVGALimits(const MKSScreenLimits& limits) {
    MKSControlMgr_NotifySVGALimits(limits);
    MKSVmdb_NotifySVGALimits(limits);
}

void MKS_Log(uint32_t level, const char* format, ...) {
    if (MKS_IsLogged(mks.config.logLevelMks, level)) {
        va_list args;
        va_start(args, format);
        LogV(LOG_LEVEL_INFO, format, args);
        va_end(args);
    }
}

bool MKS_IsLogged(int32_t areaLevel, uint32_t level) {
    // Either setting is enough: level 1 is logged with an area level of 0 if logLevelAll is 1. As
    // unsigned, a negative setting becomes a huge one and lets every level through.
    return level <= static_cast<uint32_t>(areaLevel) ||
           level <= static_cast<uint32_t>(mks.config.logLevelAll);
}

void MKS_LogArea(int32_t areaLevel, uint32_t level, const char* format, ...) {
    if (MKS_IsLogged(areaLevel, level)) {
        va_list args;
        va_start(args, format);
        LogV(LOG_LEVEL_INFO, format, args);
        va_end(args);
    }
}
