// Managed machines: those with a policy file beside their configuration.
#pragma once

#include <string>

// Makes this the machine that the process is for. False when the path can't be resolved.
[[nodiscard]] bool OQE_UseVM(const std::string& configPath);
void OQE_Exit();
// The process's own machine.
bool OQE_IsManagedVM();
