// Gives a test program a tree database of its own, with the whole schema, in place of the
// process's. Included by one source.
#pragma once

#include <memory>

#include "lib/panic/panic.h"
#include "lib/vmdb/vmdb.h"
#include "lib/vmdbschema/vmSchema.h"
#include "qev/calls/vmdb.h"

std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    static const std::unique_ptr<VmdbDb> db = [] {
        std::unique_ptr<VmdbDb> created = Vmdb_AllocDb();
        VERIFY(VmdbSchema_Run(created.get(), VmSchema_Declare) >= 0);
        return created;
    }();
    std::unique_ptr<VmdbCtx> context;
    VERIFY(Vmdb_AllocCtx(db.get(), "U:qev", &context) >= 0);
    VERIFY(Vmdb_SetCurrentPath(context.get(), QEVVmdb_GetVmPath()) >= 0);
    return context;
}

// Callbacks are called where a test has chosen a poll loop for them (lib/vmdbpoll/onPoll.h).
inline std::shared_ptr<VmdbOnPoll> ownTreePoll;
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtxWithCallbacks() {
    std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    VERIFY(Vmdb_SetCtxPoll(context.get(), ownTreePoll) >= 0);
    return context;
}
