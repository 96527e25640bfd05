// Management clients: nobody listens. Guest variables are settings of this run.
#include "qev/calls/automation.h"
#include "qev/calls/diskWipe.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"

#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "lib/user/msgList.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/policyQEV.h"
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
PENDING void ToolsDiskWipe_Initiate(ToolsDiskWipeDoneFn started, void* data,
                                    ToolsDiskWipeProgressFn, void*, int) {
    LOG_PENDING_ONCE();
    Msg_AppendFormatted(
        "@&!*@*@(msg.disk.zorad.wipe.toolsNotRunning)Zorvan Tools is not running in the guest.\n");
    started(data, false, "Zorvan Tools is not running in the Guest OS");
}
PENDING void ToolsDiskWipe_Cancel(ToolsDiskWipeDoneFn done, void* data) {
    if (done != nullptr) {
        done(data, false, "Could not send disk wipe cancel RPC");
    }
}
