// Messages, answers and whole subtrees in the tree database, through a context.
#pragma once

#include "lib/user/msgList.h"
#include "lib/vmdb/vmdb.h"

// Replaces "msgList" below the current path. A failure leaves no list; arguments of wide characters
// are VMDB_NOT_IMPLEMENTED.
VmdbError VmdbUtil_SetMsgList(VmdbCtx* context, const MsgList& list);
// The list is empty when none is stored, and on failure: VMDB_NO_SCHEMA when a position or an index
// is out of range or missing, VMDB_EXISTS when one comes twice.
VmdbError VmdbUtil_AllocGetMsgList(VmdbCtx* context, MsgList* list);

// The text of the button with which the question at the current path was answered; none while it
// has no valid answer. An unknown button of a custom question is "Cancel", with VMDB_FALSE.
VmdbError VmdbUtil_AllocGetChoice(VmdbCtx* context, std::optional<std::string>* text);

// Gives the nodes at and below `to` the values of those at and below `from`, defaults included. The
// contexts may be of different databases. The first call writes only what differs.
VmdbError VmdbUtil_CopyValues(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                              std::string_view to);
VmdbError VmdbUtil_ForceCopyValues(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                                   std::string_view to);
// VMDB_FALSE when one of those values differs.
VmdbError VmdbUtil_CompareValues(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                                 std::string_view to);

// In these two a path must end with "/" or be empty. The first takes a null context too.
bool VmdbUtil_MatchSchemaPath(const VmdbCtx* context, std::string_view path,
                              std::string_view schemaPath);
// True for a declared node, unless it is a cross reference without a value.
bool VmdbUtil_IsUsablePath(VmdbCtx* context, std::string_view path);
