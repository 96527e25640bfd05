// The process's own tree database. It has no clients, and so its contexts have no poll loop for
// callbacks.
#include "qev/calls/vmdb.h"

#include "lib/panic/panic.h"
#include "lib/vmdbschema/vmSchema.h"
#include "qev/pending/pending.h"

namespace {

VmdbDb* TheDb() {
    static VmdbDb* const db = [] {
        std::unique_ptr<VmdbDb> created = Vmdb_AllocDb();
        VERIFY(VmdbSchema_Run(created.get(), VmSchema_Declare) >= 0);
        return created.release();
    }();
    return db;
}

}  // namespace

PENDING void VmSchema_DeclareZorad(VmdbSchemaCursor*) {}

PENDING std::string QEVVmdb_GetVmPath() { return "/vm/#_QEV"; }
PENDING std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    std::unique_ptr<VmdbCtx> context;
    if (Vmdb_AllocCtx(TheDb(), "U:qev", &context) < 0 ||
        Vmdb_SetCurrentPath(context.get(), QEVVmdb_GetVmPath()) < 0) {
        return nullptr;
    }
    return context;
}
