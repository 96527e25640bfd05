// Calls into the devices that the guest has for input, for the MKS, which is a layer below them.
// All on the MKS thread, unless said otherwise.
#pragma once

#include <cstdint>

struct MKSInputEvent;
struct MKSMouseReport;

// The PS/2 keyboard gets the difference to the keys of the event before.
void Keyboard_InsertKey(const MKSInputEvent& event);
void Keyboard_InsertMouseEvent(const MKSMouseReport& report);
// The bytes that the PS/2 keyboard can still queue for the guest. Any thread; may be out of date.
uint32_t Keyboard_OutputRoom();
uint32_t Keyboard_CountUnread();  // those that wait there, likewise

bool VUsbKeyboard_IsReady();   // keys can be delivered, to whichever keyboard
bool VUsbKeyboard_IsActive();  // the guest uses this keyboard and not the PS/2 one
void VUsbKeyboard_InsertKey(const MKSInputEvent& event);
bool VUsbMouse_IsAbsolute();
// True when the event is taken and no other mouse gets it. `relative`: whatever the event says.
bool VUsbMouse_InsertEvent(const MKSInputEvent& event, bool relative);
bool VUsbTablet_IsActive();  // the guest uses this mouse for positions. Any thread
bool VUsbTablet_InsertEvent(const MKSInputEvent& event);
void VUsbTablet_ReleaseButtons();

// The backdoor's absolute pointer. Any thread.
bool VMMouse_IsEnabled();
bool VMMouse_IsActive();
