// The module "GuestOS": refuses a machine without a known guest system, and tells management
// clients what the machine is called. What follows from the system is in
// qev/main/config/guestOSSettings.h.
//
// Main thread.
#pragma once

#include <optional>
#include <string>

// Both write the configuration, and publish it. The default name is that of the machine's file.
void GuestOS_SetDisplayName(const std::string& name);
void GuestOS_SetAnnotation(const std::string& annotation);

// The path of the image with the tools for the guest system; empty, with a log line, without one.
std::optional<std::string> GuestOS_GetToolsImageName();
