// The policy of a managed machine: what its administrator allows.
//
// It is stored beside the machine's configuration, under the same name with the extension "vmpl":
// a dictionary, mostly encrypted. While the machine is open the policy is in the tree database,
// where a policy server's client changes it, under the same names with "/" for ".". These calls
// read the file into the tree, write it back, and answer from the tree.
//
// Some entries of the file tell who may unlock the machine and how ("metadata.unlock."). They are
// never encrypted, since they are needed before there is a key.
//
// Main thread. Writers hold the file's lock against other processes.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "lib/misc/secret.h"

struct KeySafeUserRing;
struct VmdbCtx;

enum class [[nodiscard]] PolicyError : int{
    Success = 0,
    IO = 1,         // the tree, or reading the file
    NoVersion = 5,  // the policy server sent none
    Crypto = 9,     // no key, or a failure with one
    BadParameter = 15,
    NoPolicies = 16,
    File = 17,  // locking, loading or writing it
    Version = 37,
};

// Policies have a version: a larger or smaller one can't be carried out.
inline constexpr int32_t POLICY_MIN_VERSION = 6;
inline constexpr int32_t POLICY_MAX_VERSION = 11;

// ---- The policy in the tree ----

struct PolicyContext;
void Policy_FreeState(PolicyContext* context);
template <>
struct std::default_delete<PolicyContext> {
    void operator()(PolicyContext* context) const { Policy_FreeState(context); }
};

// `rootPath` is where the policy is in the tree. The ring opens the file; null for one in the
// clear. It is copied, as is the tree's context.
PolicyError Policy_CreateState(const VmdbCtx* vmdb, const std::string& rootPath,
                               const std::string& configPath, const KeySafeUserRing* ring,
                               std::unique_ptr<PolicyContext>* context);

// Reads the file into the tree and checks the version; `message` gets what to tell the user.
PolicyError Policy_InitPolicies(PolicyContext* context, std::string* message);
PolicyError Policy_CheckVersion(const PolicyContext* context, std::string* message);
// That of a policy that a server has sent.
PolicyError Policy_CheckServerVersion(const PolicyContext* context);
// Writes the tree back to the file. NoPolicies when the tree holds no policy that restricts the
// machine: the file stays as it is.
PolicyError Policy_SavePolicyFile(PolicyContext* context);

// A value of the policy and its path. Absent ones read as "", 0 and false.
template <typename T>
struct PolicyProperty {
    const char* path;
};
PolicyError Policy_GetProperty(const PolicyContext*, PolicyProperty<std::string>, std::string*);
PolicyError Policy_GetProperty(const PolicyContext*, PolicyProperty<int32_t>, int32_t*);
PolicyError Policy_GetProperty(const PolicyContext*, PolicyProperty<bool>, bool*);
PolicyError Policy_SetProperty(PolicyContext*, PolicyProperty<std::string>, const std::string&);
PolicyError Policy_SetProperty(PolicyContext*, PolicyProperty<int32_t>, int32_t);
PolicyError Policy_SetProperty(PolicyContext*, PolicyProperty<bool>, bool);

namespace policy {

using Text = PolicyProperty<std::string>;
using Int = PolicyProperty<int32_t>;
using Bool = PolicyProperty<bool>;

inline constexpr Text kSourceVM{"header/support/mvmtid/"};  // the machine this one was made from
inline constexpr Int kVersion{"header/support/version/"};
inline constexpr Bool kRestricted{"header/support/restrictedVM/"};

inline constexpr Text kInstance{"metadata/instanceid/"};  // this machine
inline constexpr Bool kNeedsGHIOptIn{"metadata/setup/needsGHIOptIn/"};
inline constexpr Bool kNeedsPasswordChange{"metadata/setup/needsEncryptionPasswordChange/"};
inline constexpr Text kUnlockUser{"metadata/unlock/username/"};  // who unlocked it last
inline constexpr Text kTriedInfo{"metadata/unlock/triedInfo/"};  // attempts to unlock it

inline constexpr Bool kPasswordChangeOnMove{"policySet/forceEncryptionPasswordChangeOnMove/"};
inline constexpr Bool kUseServer{"policySet/policyServer/useServer/"};
inline constexpr Text kServerAddress{"policySet/policyServer/serverAddress/"};
inline constexpr Bool kIsPolicyServer{"policySet/policyServer/isPolicyServer/"};
inline constexpr Text kRootCertificates{"policySet/policyServer/rootCertificates/"};
// Policy_HashRestrictionsPassword of the password that lifts the restrictions.
inline constexpr Text kOverrideKey{"policySet/adminOverride/key/"};
inline constexpr Text kOverrideSalt{"policySet/adminOverride/salt/"};
inline constexpr Bool kAllowCopyPaste{"policySet/ghi/allowCopyPaste/"};
inline constexpr Bool kAllowDragDrop{"policySet/ghi/allowDragDrop/"};
inline constexpr Bool kAllowFolderSharing{"policySet/ghi/allowFolderSharing/"};
inline constexpr Text kAuthentication{"policySet/authentication/type"};  // see PolicyAuthentication
inline constexpr Bool kThinPrint{"policySet/thinPrint/enabled"};

}  // namespace policy

// ---- Questions ----

// False without a context.
bool Policy_IsRestrictedVM(const PolicyContext* context);
// A restricted machine that gets its policy from a server; and from a policy server.
bool Policy_IsUsingServer(const PolicyContext* context);
bool Policy_IsUsingPolicyServer(const PolicyContext* context);

// False when the policy can't be read.
bool Policy_IsCopyPasteAllowed(const PolicyContext* context);
bool Policy_IsDragDropAllowed(const PolicyContext* context);
bool Policy_CheckFolderSharing(const PolicyContext* context);
bool Policy_IsThinPrintEnabled(const PolicyContext* context);

// Whether the device may be connected. True when the policy doesn't name it.
PolicyError Policy_GetDeviceAccess(const PolicyContext* context, const std::string& device,
                                   bool* allowed);
struct PolicyDeviceMetadata {
    bool lastConnected = false;
    bool lastAccess = true;
};
PolicyError Policy_GetDeviceMetadata(const PolicyContext* context, const std::string& device,
                                     PolicyDeviceMetadata* metadata);
PolicyError Policy_SetDeviceMetadata(PolicyContext* context, const std::string& device,
                                     const PolicyDeviceMetadata& metadata);

// `id` is the vendor in the high 16 bits and the product in the low ones; `families` and `types`
// are bit masks. Entries of the policy's list are asked in order: one for the very device decides;
// so does one that forbids a family or type that the device has. Else a family or type that is
// allowed counts, and last the entry for all devices.
PolicyError Policy_GetUSBDevAccess(const PolicyContext* context, uint32_t id, uint32_t families,
                                   uint32_t types, bool* allowed);
// Replaces the list by three entries: all devices, allowed families, forbidden families.
PolicyError Policy_SetAllUsbDevicesAccess(PolicyContext* context, bool allowAll,
                                          uint32_t allowedFamilies, uint32_t deniedFamilies);

// ---- The file alone: before the machine is unlocked ----

std::string Policy_GetFilePath(const std::string& configPath);
// Both files are there.
bool Policy_HasPolicyFile(const std::string& configPath);

enum class PolicyAuthentication : int {
    None = 0,
    ActiveDirectory = 1,
    ManagedPassword = 2,
};
struct PolicyAuthInfo {
    std::string instanceId;
    std::string serverURL;
    std::string userName;
    PolicyAuthentication type = PolicyAuthentication::None;
    std::string triedInfo;
};
PolicyError Policy_GetAuthInfo(const std::string& configPath, PolicyAuthInfo* info);
// The record of attempts; an empty one changes nothing.
PolicyError Policy_WriteUnlockInfo(const std::string& configPath, const std::string& triedInfo);
PolicyError Policy_ClearUnlockInfo(const std::string& configPath);

// What is stored for a restrictions password. An empty salt is filled with a new one.
PolicyError Policy_HashRestrictionsPassword(std::string_view password, SecretBytes* salt,
                                            SecretBytes* key);
