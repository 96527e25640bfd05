// Requests that the guest's tools carry out, and those that wait for the tools.
//
// Main thread. A call that returns JOL_OK has answered the command, or will; any other error is the
// caller's to answer.
#pragma once

#include <string_view>
#include <vector>

#include "management/automation/automationInt.h"

// Passes the request on with `guestCredential`; the second call takes that from the request first.
JolError VMAutomation_ForwardCommandToGuest(VMAutomationCommand* command);
JolError VMAutomation_ForwardWithLogin(VMAutomationCommand* command);
// Has the guest mount the shared folders.
JolError VMAutomation_MountHGFSInGuest(VMAutomationCommand* command);

// The machine runs on after a checkpoint, which has cut off what was on its way to the guest.
void VMAutomationResendQueuedCommands();
void VMAutomation_RegisterGuestCommands();  // those that the guest gives

// How long the guest has for an answer.
uint64_t VMAutomation_GetRPCTimeoutInUSecs();

// What clients get for a result of the tools' installation.
JolError VMAutomation_TranslateToolInstallError(int result);

// ---- toolsProperties.cc ------------------------------------------------------------------------

// What the tools tell about the guest, in Base64, with what the process knows. Without a payload
// the tools have told nothing.
JolError VMAutomationBuildToolsPropertyReply(std::string_view payload, std::vector<uint8_t>* body);
int32_t VMAutomation_GetToolsState();  // as clients know it

// ---- userWaits.cc ------------------------------------------------------------------------------

// The tools run. Answers the command when they have told what they can do, or when its time is up.
void VMAutomation_AwaitCapabilities(VMAutomationCommand* command);
void VMAutomation_CompleteCapabilityWaits();
// Answers the commands that wait for a user at the guest's screen.
void VMAutomationCompleteUserActionWaits(JolError error);

// ---- consoleCommands.cc ------------------------------------------------------------------------

// Answers the command with a picture of the screen.
void VMAutomation_CaptureScreen(VMAutomationCommand* command);
