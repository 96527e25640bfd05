// The schema of what a machine publishes about its mouse, keyboard and screens.
#pragma once

#include "lib/vmdb/vmdbSchema.h"

// All of these declare below the cursor's path.
void MksSchema_DeclareTree(VmdbSchemaCursor* cursor);
void MksSchema_DeclareVnc(VmdbSchemaCursor* cursor);
