// The host's mouse as a source of input.
#pragma once

#include <cstdint>

#include "mks/input/mksInputSource.h"

// The host's mouse, as the window system's side offers it. Called under "mksMouseLock".
struct MKSMouseBackendOps {
    bool (*powerOn)();
    void (*powerOff)();
    bool (*grab)(bool absolute);
    // `release`: the grab only pauses, and the mouse's state isn't restored.
    void (*ungrab)(bool release);
    bool (*useAbsoluteMode)(bool absolute);  // while grabbed; false when it can't
};
extern const MKSMouseBackendOps x11MouseBackendOps;

bool MKSMouse_Grab();
void MKSMouse_Ungrab(bool release);
void MKSMouse_UseAbsoluteMode(bool absolute);

// What the mouse reports. Any thread.
void MKSMouse_Report(const MKSMouseReport& report);
void MKSMouse_ReleaseButtons();

// A report from automation. A position is one of the guest's desktop, counted from the corner of
// the box around its screens, or from 0 to 0xFFFF across it.
enum class MKSPointerUnits { Pixels, Absolute };
void MKSInput_InjectPointer(const MKSMouseReport& report, MKSPointerUnits units);
