// Whom the guest may exchange datagrams, doorbells and connections with. The first rule that covers
// a port or resource decides; without one it is allowed.
//
// With the default device lock held.
#pragma once

#include <string>

#include "devices/crosstalk/vmci.h"

// Puts the rules of a text (vmciFilterParse.h) in the place of those before. False, with a line in
// the log, for a text with a fault, which changes nothing.
[[nodiscard]] bool VMCIFilter_Install(const std::string& text);
void VMCIFilter_Uninstall();

// Whether the message may pass.
[[nodiscard]] bool VMCIFilter_CheckToHost(const VMCIMessage& message);
[[nodiscard]] bool VMCIFilter_CheckToGuest(const VMCIMessage& message);
[[nodiscard]] bool VMCIFilter_CheckDoorbell(VMCIHandle handle);
