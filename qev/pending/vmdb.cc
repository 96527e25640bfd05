// The management modules' part of the tree: clients see none.
#include "lib/vmdbschema/vmSchema.h"
#include "qev/pending/pending.h"
#include "qev/zorad/zorad.h"

PENDING void VmSchema_DeclareZorad(VmdbSchemaCursor*) {}
PENDING void Zorad_CmdCb(void*, std::span<const VmdbUpdate>) {}
