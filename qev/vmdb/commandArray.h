// Carrying out the commands of a command array (qev/vmdb/cmdStatus.h).
#pragma once

#include <memory>
#include <span>
#include <string>

#include "lib/vmdb/vmdbPath.h"
#include "qev/vmdb/cmdStatus.h"
#include "qev/vmdb/qevVmdb.h"

// A command that was written: its "op" node, with a final "/", and the name there.
struct QEVVmdbCommand {
    std::string op;
    std::string name;

    std::string Argument(const char* argument) const { return op + name + "/in/" + argument; }
    std::string Element() const { return std::string(VmdbUtil_ParentPath(op)); }
};

// Calls `run` for each command of the commit, with a context at its element. A failure becomes the
// command's outcome.
template <typename Run>
void QEVVmdb_ForEachCommand(std::span<const VmdbUpdate> updates, const Run& run) {
    for (const VmdbUpdate& update : updates) {
        if (update.action != VmdbAction::Set) {
            continue;
        }
        const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
        if (context == nullptr ||
            Vmdb_SetCurrentPath(context.get(), VmdbUtil_ParentPath(update.path)) < 0) {
            continue;
        }
        const VmdbError error =
            run(context.get(), QEVVmdbCommand{update.path, update.value.value_or("")});
        if (error < 0) {
            QEVVmdbCmdSetStatus(context.get(),
                                {.result = error, .error = Vmdb_GetErrorText(error)});
        }
    }
}
