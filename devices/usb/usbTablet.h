// The way of the pointer's reports from the MKS thread to the controller.
//
// The MKS thread puts them into a queue, with "mksInputLock" held, and asks itself for a callback
// with the controller's lock, which comes before that one. The callback, or the guest's next
// request, takes them out.
//
// The calls are made with the controller's lock held.
#pragma once

#include "devices/usb/usbPointer.h"

struct XHCIController;

// Null when the controller goes: no callback runs after that.
void USBTablet_SetController(XHCIController* controller);
// Whether the guest reads reports. While it doesn't, the PS/2 mouse gets all events.
void USBTablet_SetListening(bool isListening);

bool USBTablet_HasReport();
USBPointerReport USBTablet_Take();  // there must be one
// What the guest of a restored machine has last heard: its buttons go up.
void USBTablet_GoOnFrom(const USBPointerReport& last);
