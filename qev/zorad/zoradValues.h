// Arguments and fields of management modules in the tree database.
//
// Names and numbers are their texts there, and bytes are base64. A double is the decimal text of
// its 64-bit pattern taken as a signed integer: 1.5 is "4609434218613702656".
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/user/msgList.h"
#include "lib/vmdb/vmdb.h"
#include "zorad/definition.h"

// Reads the arguments, each below `path`. What a client got wrong is appended to the thread's
// pending messages. Unset numbers have the value that the schema gives them; unset texts are none,
// and unset enumerations fail.
VmdbError Zorad_VmdbGetArguments(VmdbCtx* context, std::string_view path,
                                 std::span<const ZoradMember> members,
                                 std::vector<ZoradArgument>* arguments);

// Writes the members of the record below the context's current path, where they differ, and unsets
// the elements that lists have no more. Hidden members are written as empty ones.
VmdbError Zorad_VmdbSetFields(VmdbCtx* context, std::span<const ZoradMember> members,
                              const void* record);

// Whether the argument is one that a handler may get; if not, a message tells the client. Texts
// must be UTF-8, and none is valid; an enumeration has the values 0 to numValues - 1.
bool Zorad_CheckStringInput(MsgList* messages, const char* name,
                            const std::optional<std::string>& text);
bool Zorad_CheckEnumInput(MsgList* messages, const char* name, int32_t numValues, int32_t value);
