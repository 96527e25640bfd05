// The guest's tools have no installer.
#include "lib/cdromlib/toolsISO.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/pending/pending.h"

PENDING bool ToolInstall_IsUsingDevice(const std::string&) { return false; }
PENDING std::optional<ToolInstallImage> ToolInstall_GetImageForDevice(const std::string&) {
    return {};
}
PENDING void ToolInstall_Cancel() {}
PENDING std::unique_ptr<ToolsISOVerifier> ToolsISO_CreateVerifier(const std::string&, uint64_t,
                                                                  ToolsISOSignature) {
    LOG_PENDING_ONCE();
    return nullptr;
}
