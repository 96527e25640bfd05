// The machine's database, which makes the process's socket directory before all else and removes it
// last.
#include "lib/connect/cnxUnix.h"
#include "lib/moduleTable/moduleRows.h"

namespace {

void RemoveSocketDir() { CnxUnix_ExitSocketDir(); }

}  // namespace

INIT_ROW(3, "QEVVmdb", CnxUnix_InitSocketDir, RemoveSocketDir);
