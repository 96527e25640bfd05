// The outcome of a client's command: an element of a command array ("…/##"), which the client makes
// and whose "op" it writes last.
#pragma once

#include <string>

#include "lib/user/msgList.h"
#include "lib/vmdb/vmdb.h"

struct QEVVmdbCmdOutcome {
    VmdbError result = VMDB_SUCCESS;  // a failure when negative
    bool inProgress = false;          // more will follow
    int32_t percentDone = 0;
    std::string error;  // with a failure
    MsgList messages;   // with a failure
};

// Writes the outcome to the command element at the context's current path, and removes a command
// that is over from this database; the client keeps its own copy. Main thread.
void QEVVmdbCmdSetStatus(VmdbCtx* context, const QEVVmdbCmdOutcome& outcome);
