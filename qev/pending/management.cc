// The guest's tools: none are there, and nobody installs them.
#include "qev/calls/tools.h"
#include "qev/pending/pending.h"

PENDING std::optional<std::string> ToolsISO_SelectImage(const std::string&, const std::string&,
                                                        const std::optional<std::string>&, bool) {
    return {};
}

PENDING void ToolInstall_Start() {}
PENDING void ToolInstall_StartWithImage(const std::string&) {}
PENDING void Tools_PushOption(const std::string&) {}
PENDING void Tools_SetSpecialGuestShellFolders() {}
PENDING void Tools_SetOption(const std::string&, const std::string&) {}
