// Copies of files between the host and the guest, through the file server of the tools.
#include "lib/hgFileCopy/hgFileCopy.h"
#include "management/tools/toolsInt.h"
#include "qev/main/config/guestOSSettings.h"

uint32_t ToolsGetCopyFlags(uint32_t flags) {
    return flags | (GuestOS_IsWindows(GuestOS_GetId()) ? uint32_t{HGFILECOPY_WINDOWS_GUEST} : 0);
}
