// Subtrees that recur all over the tree, each declared below the cursor's path.
#pragma once

#include "lib/vmdb/vmdbSchema.h"

// `msgList`: messages that can be translated, with their arguments.
void VmdbSchema_DeclareMsgList(VmdbSchemaCursor* cursor);

// What each element of a command array has besides its `op`: the client's `cancel` and `user`, and
// the command's status and messages.
void VmdbSchema_DeclareCmdStatus(VmdbSchemaCursor* cursor);

// `event/#`: messages to the clients, who answer below `input`.
void VmdbSchema_DeclareMsgTree(VmdbSchemaCursor* cursor);
// One such message.
void VmdbSchema_DeclareMsgEvent(VmdbSchemaCursor* cursor);

// The status of a request, the answers to its questions, and the client's `cancel`.
void VmdbSchema_DeclareRequest(VmdbSchemaCursor* cursor);
// For a state node whose `val` is declared with all that is below it. A client writes the wanted
// value into `val` of an element of `req`, and then the element's path into `new`.
void VmdbSchema_DeclareReqState(VmdbSchemaCursor* cursor);

// For trees that create machines or publish statistics. The machine's own tree has none of them.
void VmdbSchema_DeclareFileCreation(VmdbSchemaCursor* cursor);
void VmdbSchema_DeclareDiskCreation(VmdbSchemaCursor* cursor);
void VmdbSchema_DeclareResourceStats(VmdbSchemaCursor* cursor);
void VmdbSchema_DeclareGuestStats(VmdbSchemaCursor* cursor);
