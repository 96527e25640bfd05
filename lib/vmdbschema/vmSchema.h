// The schema of a machine's tree: all that its process publishes, and all that its clients may ask.
//
// The process's own machine is the element "/vm/#_QEV".
#pragma once

#include "lib/vmdb/vmdbSchema.h"

// The whole tree. The cursor is at "/".
void VmSchema_Declare(VmdbSchemaCursor* cursor);

// ---- Its subtrees, each declared below the cursor's path -------------------------------------

// The users, groups and rules of the security policy, for "/access/".
void VmSchema_DeclareAccess(VmdbSchemaCursor* cursor);

// The commands and fields of all management modules, for "/vm/#/qev/zorad/". Defined beside the
// modules' definitions.
void VmSchema_DeclareZorad(VmdbSchemaCursor* cursor);

// A machine's configuration, and one of its devices.
void VmSchema_DeclareCfgState(VmdbSchemaCursor* cursor);
void VmSchema_DeclareCfgDevice(VmdbSchemaCursor* cursor);
// `in`: a configuration to apply.
void VmSchema_DeclareSetCfgStateIn(VmdbSchemaCursor* cursor);
// `all/#`: pairs of texts.
void VmSchema_DeclareKeyValueList(VmdbSchemaCursor* cursor);
// A restricted machine's policy, and what the machine remembers about it.
void VmSchema_DeclarePolicyState(VmdbSchemaCursor* cursor);

// Elements of the command arrays.
void VmSchema_DeclareVmCmd(VmdbSchemaCursor* cursor);
void VmSchema_DeclareSnapshotCmd(VmdbSchemaCursor* cursor);
void VmSchema_DeclareUsbCmd(VmdbSchemaCursor* cursor);

void VmSchema_DeclareCaps(VmdbSchemaCursor* cursor);
void VmSchema_DeclareRemDev(VmdbSchemaCursor* cursor);
void VmSchema_DeclareDiskHeatStats(VmdbSchemaCursor* cursor);
void VmSchema_DeclareGuest(VmdbSchemaCursor* cursor);
void VmSchema_DeclareGuestTools(VmdbSchemaCursor* cursor);
// The clipboard, dragged files, and the guest's windows and applications on the host's desktop.
void VmSchema_DeclareIntegration(VmdbSchemaCursor* cursor);
