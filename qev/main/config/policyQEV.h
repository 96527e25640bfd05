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

struct Dictionary;
struct ZoradClass;

bool PolicyQEV_IsDeviceAllowed(const std::string& deviceName);
// The arguments of Policy_GetUSBDevAccess.
bool PolicyQEV_GetUSBDevAccess(uint32_t id, uint32_t families, uint32_t types);
// With the host.
bool PolicyQEV_IsCopyPasteAllowed();
bool PolicyQEV_IsDragDropAllowed();

// The fields of the PolicyState module.
struct PolicyStateFields {
    std::string sourceVM;
    int32_t headerVersion = 0;
    int32_t headerMinorVersion = 0;
    bool restrictedVM = false;
    bool needsGHIOptIn = false;
    bool needsEncryptionPasswordChange = false;

    int32_t version = 0;  // from here on: the policy set
    int32_t minorVersion = 0;
    bool useServer = false;
    std::string serverAddress;
    std::string overrideKey;
    std::string overrideSalt;
    bool forceEncryptionPasswordChangeOnMove = false;
};
// Those of the machine's policy file. False when it can't be read.
[[nodiscard]] bool PolicyState_Load(PolicyStateFields* fields);
// Replaces the policy set's fields by those of a dictionary that holds nothing else.
void PolicyState_ReadPolicySet(Dictionary* dict, PolicyStateFields* fields);
// The module's management interface, which publishes the fields; null: none.
const ZoradClass* PolicyState_GetZoradClass();
