// The MKS inside the VM process: its calls go to the machine's own devices and main thread.
#include "mks/role/local/mksRoleLocal.h"

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/poll/workQueue.h"
#include "mks/input/mksInputMain.h"
#include "mks/input/mksInputState.h"
#include "mks/main/mks.h"
#include "mks/main/mksControlMgr.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksModules.h"
#include "mks/main/mksQEV.h"
#include "mks/main/mksThread.h"
#include "mks/swb/swbScreen.h"
#include "qev/calls/graphics.h"
#include "qev/calls/keyboard.h"
#include "qev/calls/usb.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/main/device/led.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "vmcore/dump/crashDetector.h"

namespace {

constexpr uint32_t kLargestKeyEvent = 440;  // bytes that the keyboard may need for one event
// A bit each in the order left Ctrl, Shift, Alt, GUI, then right: 0xCC has bits 2, 3, 6 and 7, so
// Alt and GUI on the left and on the right.
constexpr uint8_t kAltAndGUI = 0xCC;        // of both sides

// Read once at power on; a change of the setting counts from the next one.
bool invertScrolling = false;
// Where the last key event went, so that a change of keyboard is noticed.
bool lastKeyboardWasUSB = false;

enum class Mouse { PS2, Tablet };
// The one that had the last event, and whether that held buttons down.
Mouse lastMouse = Mouse::PS2;
bool lastHeldButtons = false;

// ---- Work for other threads ------------------------------------------------------------------

// What a stopped machine leaves behind is dropped.
bool ScheduleOnMainThread(PollCallbackFn callback, void* data) {
    // The flag takes away callbacks that still wait at power off, and the check refuses those that
    // come after it.
    return !PowerCycle_HasStopped() &&
           Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, callback, data,
                         PollRTime, 0, nullptr) == PollSuccess;
}

bool ScheduleOnMKSThread(PollCallbackFn callback, void* data) {
    return MKSThread_RunLater(callback, data);
}

WorkQueue& MainThreadWork() {
    // Allocated and never freed, so no destructor runs at exit while another thread may still
    // post. The first call makes it, and C++ lets only one thread do so.
    static WorkQueue& queue = *new WorkQueue("mksRoleMainLock", ScheduleOnMainThread);
    return queue;
}

WorkQueue& MKSThreadWork() {
    static WorkQueue& queue = *new WorkQueue("mksRoleThreadLock", ScheduleOnMKSThread);
    return queue;
}

// Under the MKS lock.
void RunOnMKSThread(WorkQueue::Work work) {
    // The caller's lock doesn't cover work that runs later on another thread, so the work takes
    // the MKS lock itself.
    MKSThreadWork().Post([work = std::move(work)] {
        const MKSLockScope lock;
        work();
    });
}

void NotifyAutoConnect(UsbgAutoConnectEvent event) {
    // The device lock is taken on the main thread and not here, where the caller holds the MKS
    // lock and would have to wait with it.
    MKSRole_RunOnMainThread([event] {
        const RecLockScope lock(Device_GetDefaultLock());
        Usbg_NotifyAutoConnectEvent(event);
    });
}

// ---- The module --------------------------------------------------------------------------------

void PowerOn() {
    MKS_Log(1, "MKS: Powering on MKSRole\n");
    invertScrolling = GuestOS_ConfigGetBool("mouse.invertScrolling");
    lastKeyboardWasUSB = false;
    lastMouse = Mouse::PS2;
    lastHeldButtons = false;
}

// The work lies in the queues, apart from the poll callbacks that run it. Without this, work from
// before the power off could run in the machine's next session.
void PowerOff() {
    MainThreadWork().Clear();
    MKSThreadWork().Clear();
}

MKS_MODULE_ROW(13, "MKSRole", .powerOn = PowerOn, .powerOff = PowerOff);

}  // namespace

// ---- Input -------------------------------------------------------------------------------------

void MKSRole_SendKeyboardEvent(const MKSInputEvent& event) {
    SVGA_NoteInput();
    // Asked for each event, since the guest can start or stop using its USB keyboard at any time.
    const bool isUSB = VUsbKeyboard_IsActive();
    const auto send = [](bool toUSB, const MKSInputEvent& keys) {
        toUSB ? VUsbKeyboard_InsertKey(keys) : Keyboard_InsertKey(keys);
    };
    // The exchange stores the new choice and compares the old one. If a key is down on the PS/2
    // keyboard when the USB one becomes active, the empty event goes to PS/2 first and the new
    // event then to USB. Otherwise the guest would see the old key held down for good.
    if (std::exchange(lastKeyboardWasUSB, isUSB) != isUSB) {
        send(!isUSB, MKSInputEvent{});  // releases all keys there
    }
    send(isUSB, event);
}

namespace {

// No button stays down on a mouse that gets no more events.
void ChooseMouse(Mouse mouse, const MKSInputEvent& event) {
    // Both exchanges must happen before the return, or the next call would compare with stale
    // values. `heldButtons` is about the event before this one: after a press on the tablet, an
    // event for the other mouse finds it true and releases the tablet's buttons.
    const bool heldButtons = std::exchange(lastHeldButtons, event.entryCount != 0);
    if (std::exchange(lastMouse, mouse) == mouse || !heldButtons) {
        return;
    }
    if (mouse == Mouse::Tablet) {
        Keyboard_InsertMouseEvent({});
    } else {
        VUsbTablet_ReleaseButtons();
    }
}

}  // namespace

// Offers the event to the tablet, then to the USB mouse, and leaves it to the PS/2 path if neither
// takes it. The event is the caller's own and is changed here when scrolling is inverted, so it
// mustn't be sent a second time.
void MKSRole_SendPointerEvent(MKSInputEvent& event) {
    SVGA_NoteInput();
    const bool backdoorIsAbsolute = VMMouse_IsActive();
    if (invertScrolling) {
        // The minus is worked out in int, hence the cast back: 3 becomes -3, while -128 stays -128
        // because 128 doesn't fit.
        event.wheel = static_cast<int8_t>(-event.wheel);
        event.pan = static_cast<int8_t>(-event.pan);
    }
    const bool goesToTablet = event.absolute && VUsbTablet_IsActive();
    // Comes before the event is inserted, so that the old mouse lets go of its buttons before the
    // new one reports anything.
    ChooseMouse(goesToTablet ? Mouse::Tablet : Mouse::PS2, event);
    if (goesToTablet && VUsbTablet_InsertEvent(event)) {
        return;
    }
    // The second argument is true only for a relative event while VMMouse isn't active.
    if (VUsbMouse_InsertEvent(event, !event.absolute && !backdoorIsAbsolute)) {
        return;
    }
    MKSInput_DeliverPointer(event, Keyboard_InsertMouseEvent, MKSRelative::Allowed);
}

bool MKSRole_KeyboardCanAccept() {
    // Both keyboards must have room: which one gets the event is decided only when it is sent, and
    // a change between them sends something to each. Exactly 440 bytes of room are enough.
    return VUsbKeyboard_IsReady() && Keyboard_OutputRoom() >= kLargestKeyEvent;
}

uint32_t MKSRole_CountUnreadKeys() { return Keyboard_CountUnread(); }

bool MKSRole_GuestHasAbsPointer() {
    // The setting overrules the devices: without it the answer is false, whatever the guest has.
    // VMMouse counts here once it is enabled, whereas MKSRole_PointerIsAbsolute wants it active.
    return mks.config.allowAbsMouse &&
           (VUsbMouse_IsAbsolute() || VMMouse_IsEnabled() || VUsbTablet_IsActive());
}

bool MKSRole_GuestHasTablet() { return VUsbTablet_IsActive(); }
bool MKSRole_PointerIsAbsolute() { return VUsbMouse_IsAbsolute() || VMMouse_IsActive(); }

uint8_t MKSRole_DelayableModifiers() {
    const GuestOSId guest = GuestOS_GetId();
    // For other guests no bit is set, so no modifier is held back.
    return GuestOS_IsWindows(guest) || GuestOS_IsLinux(guest) ? kAltAndGUI : 0;
}

int32_t MKSRole_DnDMouseDelayTimeout() {
    return GuestOS_ConfigGetInt32("mks.dndMouseDelayTimeout");
}

int32_t MKSRole_CapsLockDebounceUS() { return GuestOS_ConfigGetInt32("mks.capsLockDebounceUS"); }

// ---- The adapter -------------------------------------------------------------------------------

bool MKSRole_SVGA3DEnabled() { return SVGAConfig_3DEnabled(); }
uint64_t MKSRole_SVGA3DMemorySize() { return SVGAConfig_3DMemorySize(); }
uint32_t MKSRole_SVGAScreenLimit() { return SVGAGFB_GetPrimaryLimit(); }
bool MKSRole_RendererActionsMayRun() {
    // While the MKS thread is stopping the answer is yes without asking the adapter, so that its
    // end doesn't hang on the adapter's state.
    return MKSThread_IsStopping() || SVGA_RendererActionsMayRun();
}
bool MKSRole_GetSVGACaps(SVGA3dCaps* caps) { return SVGA3dCaps_GetGuestRecord(caps); }

void MKSRole_PrepareFrame() {
    SVGA_PrepareFrame();
    VGA_PrepareFrame();
    PCIPlugin_PrepareFrame();
}

void MKSRole_SkipFrame() {
    SVGA_SkipFrame();
    VGA_SkipFrame();
}

// The devices are told in the reverse of the order in MKSRole_PrepareFrame, the adapter last.
void MKSRole_BeforeRendererChange() {
    PCIPlugin_BeforeRendererChange();
    VGA_BeforeRendererChange();
    SVGA_BeforeRendererChange();
}

void MKSRole_RendererChanged() {
    VGA_RendererChanged();
    SVGA_RendererChanged();
}

void MKSRole_LostRenderer() { SVGA_LostRenderer(); }

bool MKSRole_KickSVGAForActions() { return SVGA_RunMKSActions(); }
bool MKSRole_KickSVGA15() { return SVGA_CheckCompletion(); }

// ---- The main thread ---------------------------------------------------------------------------

bool MKSRole_RunOnMainThread(std::function<void()> work) {
    return MainThreadWork().Post(std::move(work));
}

// ---- Notices -----------------------------------------------------------------------------------

void MKSRole_NoteGrabStarted() { MKSRole_RunOnMainThread(Tools_NotifyPointerGrabbed); }

void MKSRole_NoteScreenSize() {
    MKSRole_RunOnMainThread([] {
        // Read when the work runs, not when it is posted, so a late notice still gives the size of
        // that moment.
        const miBox box = SWBScreen_GetBoundingBox();
        GuestInfo_SetVirtualScreen(Rect_Width(box), Rect_Height(box));
    });
}

void MKSRole_NotifyFocus(bool gained) {
    // The setting is looked at on the calling thread; only `gained` travels with the work.
    if (mks.config.notifyMainOfFocus) {
        MKSRole_RunOnMainThread([gained] { QEVSetMKSFlag(gained); });
    }
}

// The focus flag and the USB notice each depend on a setting; the notice to the tools is posted
// regardless.
void MKSRole_NotifyGrab() {
    MKSRole_NotifyFocus(true);
    if (mks.config.notifyUSBOfFocus) {
        NotifyAutoConnect(USBG_INPUT_GRABBED);
    }
    MKSRole_NoteGrabStarted();
}

void MKSRole_NotifyUngrab() {
    MKSRole_NotifyFocus(false);
    NotifyAutoConnect(USBG_INPUT_UNGRABBED);
}

void MKSRole_ReportBSOD() {
    MKSRole_RunOnMainThread([] {
        Log("WinBSOD: Windows BSOD detected.\n");
        CrashDetector_SetCrashed();
    });
}

void MKSRole_RefreshDeviceLEDs() { LED_Refresh(); }

void MKSRole_PublishConnections() { MKSQEV_PublishConnections(); }

void MKSRole_GHIRequest(uint32_t channel, uint32_t value, std::string_view name,
                        std::span<const uint8_t> data) {
    // The view and the span point to the caller's memory, which may be gone when the work runs.
    // `[=]` alone would copy just the pointers, so the closure gets a string and a vector of its
    // own.
    MKSRole_RunOnMainThread(
        [=, name = std::string(name), data = std::vector(data.begin(), data.end())] {
            Tools_GHIRequest(channel, value, name, data);
        });
}

// ---- Requests ----------------------------------------------------------------------------------

namespace {

// The tools call back once, with what was allocated for them.
void OnToolsDone(void* data, bool ok) {
    (*std::unique_ptr<MKSRoleDone>(static_cast<MKSRoleDone*>(data)))(ok);
}

// The tools carry a plain pointer, so the callback moves to the heap. OnToolsDone takes it back
// and frees it, so each result belongs to exactly one request.
void* ForTools(MKSRoleDone done) { return new MKSRoleDone(std::move(done)); }

}  // namespace

bool MKSRole_SetDisplayTopology(std::span<const MKSDisplayRect> displays, MKSRoleDone done) {
    // ForTools is called inside the work, not before it is posted: a request that is dropped from
    // the queue has allocated nothing for the tools, and its callback goes with the closure.
    return MKSRole_RunOnMainThread([=, displays = std::vector(displays.begin(), displays.end())] {
        ToolsSetDisplayTopology(displays, OnToolsDone, ForTools(done));
    });
}

bool MKSRole_SetGuestResolution(int32_t width, int32_t height, MKSRoleDone done) {
    return MKSRole_RunOnMainThread(
        [=] { Tools_SetGuestResolution(width, height, OnToolsDone, ForTools(done)); });
}

void MKSRole_SetDisplayTopologyModes(int32_t monitor, int32_t mode,
                                     std::span<const MKSDisplayRect> displays, MKSRoleDone done) {
    // Already on the main thread, so nothing is queued and `done` can be moved straight to the
    // tools.
    ToolsSetDisplayTopologyModes(monitor, mode, displays, OnToolsDone, ForTools(std::move(done)));
}

// ---- The user interface ------------------------------------------------------------------------

void MKSRole_SendControlMsg(uint32_t channel, uint32_t value, uint32_t value2,
                            std::span<const uint8_t> data) {
    // The bytes are copied because the message is sent later, when the caller's may be gone.
    RunOnMKSThread([=, data = std::vector(data.begin(), data.end())] {
        MKSControlMgr_SendMsg(channel, value, value2, data);
    });
}

void MKSRole_SendControlData(uint32_t type, std::span<const uint8_t> data) {
    RunOnMKSThread(
        [=, data = std::vector(data.begin(), data.end())] { MKSControlMgr_SendData(type, data); });
}
