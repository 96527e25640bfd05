// How the tools in a guest compare with those that the host ships for its system.
//
// Both sides describe their components in a manifest, a dictionary with entries such as
//
//     qevnet.version = "11.2.5.0"       or "11.2#2": only the first two numbers count
//     qevnet.installed = "TRUE"         the guest's only
//
// "monolithic" stands for the tools as a whole. The host's is "manifest.txt" in the image that
// toolsImageSelect.h chooses. Beside the image, NAME_avr_manifest.txt may tell for each component
// the versions that are still good:
//
//     qevnet.version = "10.0.0"          the oldest
//     qevnet.version_max = "12.0.0"      the newest
//     qevnet.version_illegal = "10.1#2, 11.0.3"
//
// Without it a component must not be older than the host's. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/toolsversion/toolsImageSelect.h"

enum class ToolsVersionStatus : uint32_t {
    TooOld = 1,
    SupportedOld = 2,
    Current = 3,
    SupportedNew = 4,
    TooNew = 5,
    Blacklisted = 6,
    NoTools = 7,
    Unmanaged = 8,  // the guest's own system takes care of them
    Unknown = 9,
};

// Of manifests as texts. `allowed` is the one beside the image, empty when there is none.
ToolsVersionStatus ToolsVersion_CompareManifests(const std::string& host,
                                                 const std::optional<std::string>& allowed,
                                                 const std::string& guest);

// A version in 32 bits: major << 10 | minor << 5 | micro.
inline constexpr uint32_t kToolsVersionNone = 0;
inline constexpr uint32_t kToolsVersionUnmanaged = 0x7FFFFFFF;

struct ToolsVersionGuest {
    std::string system;                    // "guestOS"
    std::string manifest;                  // empty: the guest has told none
    uint32_t version = kToolsVersionNone;  // as the guest has told it
    int32_t type = 0;                      // -1 to 2 are the host's tools
};
// Keeps the manifests of images in this directory, as NAME_manifest.txt, so that an image is read
// only when it is newer. Empty: they aren't kept.
void ToolsVersion_SetHostManifestCacheDir(const std::string& directory);

// Reads the image, so it takes a while. Unknown versions (0xFFFFFFFF) are the caller's to find out.
ToolsVersionStatus ToolsVersion_GetStatus(const std::string& libDir, const ToolsVersionGuest& guest,
                                          const std::optional<std::string>& hint,
                                          ToolsISOTrust need);
