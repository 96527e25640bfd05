// The backdoor's commands of the MKS: pointer, clipboard and settings, for guests' tools that have
// no better way.
//
// | command | in BX                          | answers                                 |
// |      4  |                                | the pointer, x << 16 | y & 0xFFFF       |
// |      5  | the pointer, x << 16 | y       |                                         |
// |      6  |                                | the length of the host's text           |
// |      7  |                                | its next four bytes                     |
// |      8  | the length of the guest's text | 0                                       |
// |      9  | its next four bytes            | 0                                       |
// |     13  |                                | GUIOptions                              |
// |     14  | GUIOptions                     | 0                                       |
// |     15  |                                | the screen's size: unknown              |
// |     36  |                                | 1 when there may be an absolute pointer |
// |     85  | ignored                        | nothing                                 |
//
// Handlers run on the thread of the virtual CPU.
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "mks/input/mksBackdoorPtr.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksQEVInt.h"
#include "qev/calls/backdoor.h"
#include "qev/calls/tools.h"
#include "qev/main/device/device.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "zorad/modules/MKS.h"

namespace {

// The bits of commands 13 and 14. With everything on, command 13 answers 0xE13: 0xA00 that is
// always set, 0x400, 0x10, 0x02 and 0x01.
enum GUIOptions : uint32_t {
    GUI_MOTION_GRAB = 0x01,
    GUI_MOTION_UNGRAB = 0x02,
    GUI_COPY_PASTE = 0x10,
    GUI_ALWAYS_SET = 0x200 | 0x800,
    GUI_TIME_SYNC = 0x400,
};

// 0xFFFFFFFE, which tells a guest that copying is off, where a length of 0 would mean that there
// is no text.
constexpr uint32_t kClipboardClosed = static_cast<uint32_t>(-2);

// Reads the register of the virtual CPU whose thread this is, so it only makes sense within a
// handler. The upper half of RBX is ignored.
uint32_t GetArgument() { return VC_GetReg32(VCPU_RBX); }

// Only the exact text "1" counts as on; any other value is off.
bool IsOptionOn(const char* name) { return Tools_GetOption(name) == "1"; }
void SetOption(const char* name, bool on) { Tools_SetOption(name, on ? "1" : "0"); }

uint32_t GetPointer(void*) { return MKSBackdoorPtr_GuestGet(); }

uint32_t SetPointer(void*) {
    // 0x006400C8 gives x = 100 and y = 200. The value is unsigned, so both halves arrive as 0 to
    // 65535, never negative.
    const uint32_t position = GetArgument();
    MKSBackdoorPtr_GuestSet(static_cast<int32_t>(position >> 16),
                            static_cast<int32_t>(position & 0xFFFF));
    return 0;
}

// The getter is a template argument, so each command gets a handler of the plain type that the
// table needs. The option is looked up with each call, so turning it off also stops a transfer
// that is halfway through.
template <uint32_t (*get)()>
uint32_t TakeText(void*) {
    if (!IsOptionOn("copypaste")) {
        return kClipboardClosed;
    }
    const MKSLockScope lock;
    return get();
}

// With the option off the text is dropped and the answer is still 0, so the guest can't tell.
template <void (*set)(uint32_t)>
uint32_t GiveText(void*) {
    if (IsOptionOn("copypaste")) {
        const MKSLockScope lock;
        set(GetArgument());
    }
    return 0;
}

uint32_t GetGUIOptions(void*) {
    uint32_t options = GUI_ALWAYS_SET;
    const auto add = [&options](bool on, GUIOptions bit) { options |= on ? bit : 0u; };
    {
        // Only the grab preferences need the MKS lock; the tools' options are read after it is
        // released.
        const MKSLockScope lock;
        add(mks.grabPrefs.motionGrab, GUI_MOTION_GRAB);
        add(mks.grabPrefs.motionUngrab, GUI_MOTION_UNGRAB);
    }
    add(IsOptionOn("synctime"), GUI_TIME_SYNC);
    add(IsOptionOn("copypaste"), GUI_COPY_PASTE);
    return options;
}

// Takes two bits only and ignores the rest, including the motion bits that command 13 reports. A
// missing bit turns its option off: 0x410 sets both, 0x400 stops copying.
uint32_t SetGUIOptions(void*) {
    const uint32_t options = GetArgument();
    SetOption("synctime", (options & GUI_TIME_SYNC) != 0);
    SetOption("copypaste", (options & GUI_COPY_PASTE) != 0);
    return 0;
}

uint32_t AnswerUnavailable(void*) { return kBackdoorUnavailable; }

uint32_t CheckAbsoluteMouse(void*) {
    return ConfigDB_GetBool(true, "mks.reportBackdoorAbsCapable");
}

}  // namespace

void MKSQEV_RegisterBackdoorCommands() {
    const struct {
        int command;
        const char* isolation;
        BackdoorHandler handler;
        // Rows without a fourth value get this one; only command 85 differs.
        uint32_t flags = BACKDOOR_ANY_PRIVILEGE;
    } commands[] = {
        {4, "getPtrLocationDisable", GetPointer},
        {5, "setPtrLocationDisable", SetPointer},
        {6, "pasteDisable", TakeText<MKS_BackdoorGetSelLength>},
        {7, "pasteDisable", TakeText<MKS_BackdoorGetNextPiece>},
        {8, "copyDisable", GiveText<MKS_BackdoorSetSelLength>},
        {9, "copyDisable", GiveText<MKS_BackdoorSetNextPiece>},
        {13, "getGuiOptionsDisable", GetGUIOptions},
        {14, "setGuiOptionsDisable", SetGUIOptions},
        {15, "getScreenSizeDisable", AnswerUnavailable},
        {36, "absoluteMouseCheckDisable", CheckAbsoluteMouse},
        {85, "mksGuestStatsDisable", AnswerUnavailable, BACKDOOR_NESTED},
    };
    const bool guestMaySetOptions = ConfigDB_GetBool(true, "isolation.tools.setGUIOptions.enable");
    if (!guestMaySetOptions) {
        Log("MKS QEV Disabling the setting of GUI options from the toolbox\n");
    }
    for (const auto& row : commands) {
        // Compares the handler, not the number. When setting is disabled, command 14 isn't
        // registered at all, while 13 still answers.
        if (row.handler != SetGUIOptions || guestMaySetOptions) {
            Backdoor_RegisterCommand(row.command, row.isolation, row.handler, nullptr, nullptr,
                                     row.flags);
        }
    }
}
