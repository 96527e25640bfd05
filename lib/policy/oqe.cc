/*
 * Decides whether a virtual machine is managed, from a setting in its configuration file.
 * OQE_UseVM stores the answer for the process's own machine in an atomic flag, which
 * OQE_IsManagedVM without a path returns without touching files; with a path, it reads the file on
 * each call. OQE_Exit clears the flag.
 */
#include "lib/policy/oqe.h"

#include <atomic>
#include <optional>

#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/policy/policy.h"

static std::atomic<bool> ownMachineManaged;

static bool OQEIsManagedVMInternal(const std::string& configPath) {
    const std::optional<std::string> path = File_FullPath(configPath);
    if (!path) {
        Log("%s: Could not get canonical path of %s\n", __func__, configPath.c_str());
        return false;
    }
    if (!Policy_HasPolicyFile(*path)) {
        return false;
    }
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), path->c_str(), nullptr)) {
        Log("%s: Could not load %s\n", __func__, path->c_str());
        return false;
    }
    static constexpr const char* kAnswers[] = {"UNKNOWN", "TRUE", "FALSE", nullptr};
    // Only FALSE says no: a machine that has a policy file but lacks this setting counts as
    // managed.
    return Dictionary_GetEnum(dict.get(), "UNKNOWN", kAnswers, "policy.vm.managedVM") != "FALSE";
}

bool OQE_UseVM(const std::string& configPath) {
    const std::optional<std::string> path = File_FullPath(configPath);
    // A path that can't be resolved clears the flag. The return value reports just that, not
    // whether the machine is managed.
    ownMachineManaged = path && OQEIsManagedVMInternal(*path);
    return path.has_value();
}

void OQE_Exit() { ownMachineManaged = false; }

bool OQE_IsManagedVM() { return ownMachineManaged; }
bool OQE_IsManagedVM(const std::string& configPath) { return OQEIsManagedVMInternal(configPath); }
