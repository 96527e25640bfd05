// What the policy of a managed machine (lib/policy/policy.h) allows while it runs.
//
// The policy is there from the power-on row "PolicyQEV" to power-off. A managed machine whose
// policy can't be used doesn't power on, and one that violates it is suspended. Machines without a
// policy may do everything.
//
// Main thread.
#pragma once

#include <cstdint>
#include <string>

bool PolicyQEV_IsDeviceAllowed(const std::string& deviceName);
// The arguments of Policy_GetUSBDevAccess.
bool PolicyQEV_GetUSBDevAccess(uint32_t id, uint32_t families, uint32_t types);
// With the host.
bool PolicyQEV_IsCopyPasteAllowed();
bool PolicyQEV_IsDragDropAllowed();
