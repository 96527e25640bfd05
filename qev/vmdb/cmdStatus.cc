#include "qev/vmdb/cmdStatus.h"

#include "lib/vmdb/vmdbUtil.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

VmdbError WriteStatus(VmdbCtx* context, const QEVVmdbCmdOutcome& outcome) {
    if (outcome.result < 0) {
        VMDB_TRY(Vmdb_Set(context, "status", "error"));
        VMDB_TRY(Vmdb_SetInt(context, "status/error/errCode", outcome.result));
        VMDB_TRY(Vmdb_Set(context, "status/error/errMsg", outcome.error));
        return VmdbUtil_SetMsgList(context, outcome.messages);
    }
    if (outcome.inProgress) {
        VMDB_TRY(Vmdb_Set(context, "status", "inProgress"));
        return Vmdb_SetInt(context, "status/inProgress/percentDone", outcome.percentDone);
    }
    return Vmdb_Set(context, "status", "done");
}

}  // namespace

void QEVVmdbCmdSetStatus(VmdbCtx* context, const QEVVmdbCmdOutcome& outcome) {
    const std::string element = Vmdb_GetCurrentPath(context);
    VmdbError error = Vmdb_BeginTransaction(context);
    if (error >= 0) {
        error = WriteStatus(context, outcome);
        const VmdbError ended =
            Vmdb_EndTransaction(context, error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
        error = error < 0 ? error : ended;
    }
    // The client may have gone and taken its command along.
    if (error < 0) {
        QEVVmdb_LogFailure(__func__, error);
    }
    if (!outcome.inProgress) {
        (void)Vmdb_LocalArrayUnset(context, element, VmdbCommands::All);
    }
}
