// The machine's configuration in the tree database as a plain list of its keys.
//
// The list holds the keys that the tree of rwCfg.h has no node for, too. It lies below the
// context's current path, the "val" of "qev/rawCfgState" or of a client's request:
//
//     all/#N/key     the key, as the file has it
//     all/#N/value   its value as text; none for the empty text
//
// N counts the entries in hexadecimal, in the configuration's order. Passwords and keys of
// encrypted files are never in the list. Both calls leave the current path as it was and log their
// failures.
#pragma once

#include "lib/config/cfgView.h"
#include "lib/vmdb/vmdb.h"

// Replaces the list. Settings that only have their default aren't in it.
VmdbError VmdbVmCfg_CfgReadRaw(VmdbCtx* context, CfgView* view);

// Sets every key of the list, and removes none. Always sets `changed` to true. The first key that
// the configuration's rules refuse is VMDB_NO_PERMISSION; the keys before it have been set, in the
// caller's staging area.
VmdbError VmdbVmCfg_CfgWriteRaw(VmdbCtx* context, CfgView* view, bool* changed);
