// The schema of a restricted machine's policy and of what the machine remembers about it.
#pragma once

#include "lib/vmdb/vmdbSchema.h"

// Declares the nodes below the cursor's path, with the flags in force.
void VmSchema_DeclarePolicyState(VmdbSchemaCursor* cursor);
