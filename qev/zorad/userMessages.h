// The messages and questions of the user, as clients see them: a list in the fields of the module
// "Bootstrap". A client answers them through the module's MessageReply.
//
// Any thread may call. Calls of other threads than main take effect when main's poll loop runs.
#pragma once

#include <cstdint>

struct Device;
struct MsgList;
enum class VUIDialogType : int;

// Shows a dialog (qev/calls/vmdb.h tells of its details) under a number of its own.
void Zorad_MessageQueue(VUIDialogType type, int detail, const MsgList& messages,
                        const char* const* buttons, int id);
// The dialog has been answered: by somebody else, or by a client of the tree database.
void Zorad_MessageDismiss(int id, int answer);
void Zorad_MessageRevoke(int id);

// A client answers. False with a pending message when it can't. Main thread.
bool ZoradBootstrapMessageReply(Device* device, int32_t id, int32_t answer);
