// Which image in the installation's directory "isoimages" has the tools for a guest system.
//
// A file beside the images, "isoimages_manifest.txt", names one for each system, as "guestOS" calls
// them; its signature is in "isoimages_manifest.txt.sig". Without that file a built-in table does.
// Any thread.
#pragma once

#include <optional>
#include <string>

#include "lib/hwversion/guestOS.h"
#include "lib/toolsversion/codeSign.h"

struct ToolsISOImage {
    std::string path;
    std::string baseName;  // without directory and ".iso"
    uint32_t extensions;   // Iso9660Extensions, with which to read its names
};

enum class ToolsISOTrust { SignedIfPossible, Signed };
// Empty, with a line in the log, when there is none. `hint` names an image that the machine wants
// in the place of its system's: one that the list has.
std::optional<ToolsISOImage> ToolsISO_Select(const std::string& libDir, const std::string& guestOS,
                                             const std::optional<std::string>& hint,
                                             ToolsISOTrust need, const ZlkSignTrust& trust = {});
// The path alone, for callers that know no more (qev/calls/tools.h).
std::optional<std::string> ToolsISO_SelectImage(const std::string& libDir,
                                                const std::string& guestOS,
                                                const std::optional<std::string>& hint,
                                                bool validate);

// What the image is called when it is copied into the guest; null for systems without one.
const char* ToolsISO_GetGuestImageName(GuestOSId guest);

// Letters, digits, "-", "." and "_", up to ".iso".
bool ToolsISO_IsValidImageName(const std::string& name);
