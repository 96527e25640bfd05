// What the sources of input and its queues tell each other.
#pragma once

#include <functional>

#include "mks/input/mksInputSource.h"

// Adds an event to the incoming queue. Any thread.
void MKSInput_QueueIncoming(const MKSInputEvent& event);
// False when the incoming queue is half full: the rest is for what people do meanwhile.
bool MKSInput_HasRoomForText();

// Like MKSInputSource_SendPointer, with as many steps of the wheel as the report has, and the pen.
void MKSInputSource_SendReport(MKSInputSource* source, const MKSMouseReport& report,
                               uint32_t flags);

// Does what a filter can't do by itself: soon, on the MKS thread, with the MKS lock held and
// "mksInputLock" not. False, and it is dropped, while the machine is stopped. Any thread.
bool MKSInput_Defer(std::function<void()> work);

// ---- The filters' start and end, under the MKS lock and "mksInputLock" -------------------------

void MKSCursorPosition_PowerOn();
void MKSGamingMouse_PowerOn();
void MKSQuote_PowerOn();
void MKSHardUngrab_PowerOn();
void MKSRemapper_PowerOn();
void MKSKeyDelayer_PowerOn();
void MKSOneToOneMapper_PowerOn();
void MKSHostCursor_PowerOn();
void MKSHostCursor_PowerOff();
