// Managed machines: those with a policy file beside their configuration (lib/policy/policy.h).
//
// "policy.vm.managedVM" = "FALSE" in the configuration says that a machine isn't managed all the
// same. Main thread; the question about the process's own machine may come from any thread.
#pragma once

#include <string>

// Makes this the machine that the process is for. False when the path can't be resolved.
[[nodiscard]] bool OQE_UseVM(const std::string& configPath);
void OQE_Exit();
// The process's own machine, as it was then.
bool OQE_IsManagedVM();
// Any machine: reads its files.
bool OQE_IsManagedVM(const std::string& configPath);
