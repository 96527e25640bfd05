// Message lists: how a call that fails explains itself to the user.
//
// A call that may explain its failure takes a `MsgList*`, which may be null when its caller wants
// no explanation. Library code appends what it knows, each caller adds its own context, and
// whoever owns the list shows it (lib/user/msg.h), logs it or turns it into text:
//
//     if (fd < 0) {
//         MsgList_Append(messages, "@&!*@*@(msg.disk.open)Cannot open \"%s\": %s.\n", path.c_str(),
//                        Err_ErrnoToString(error));
//         return false;
//     }
//
// A list is a value that owns its messages: copy it, move it, let it go. It belongs to one thread
// at a time.
#pragma once

#include "lib/user/msgFmt.h"

#include <cstdarg>
#include <list>
#include <string>
#include <string_view>

struct MsgList_Message {
    std::string id;      // name in catalogs, such as "msg.disk.open"
    std::string format;  // English, printf-style
    MsgFmt_Args args;
};

struct MsgList {
    // In reading order. Appended messages are in front: the newest message, which has the widest
    // view of what failed, is read first.
    std::list<MsgList_Message> messages;
};

// Adds a message. `format` is a message string ("@&!*@*@(id)English format") written in the code;
// one that doesn't fit its arguments ends the process. Text without an id is added as it stands,
// with nothing formatted into it. Does nothing when `list` is null.
void MsgList_Append(MsgList* list, const char* format, ...) __attribute__((format(printf, 2, 3)));
void MsgList_VAppend(MsgList* list, const char* format, va_list arguments)
    __attribute__((format(printf, 2, 0)));

// Adds finished text, with or without an id in front: "%" has no meaning in it.
void MsgList_AppendStr(MsgList* list, std::string_view message);

// Moves all messages of `newer` in front of those of `list`; drops them when `list` is null.
void MsgList_AppendList(MsgList* list, MsgList&& newer);

// A new list of one message.
MsgList MsgList_Create(const char* format, ...) __attribute__((format(printf, 1, 2)));
MsgList MsgList_VCreate(const char* format, va_list arguments)
    __attribute__((format(printf, 1, 0)));
MsgList MsgList_CreateStr(std::string_view message);

bool MsgList_HasMsg(const MsgList& list);

// The id of the last message, which names the cause; null for an empty list. Valid while the
// message is in the list.
const char* MsgList_GetMsgID(const MsgList& list);

// The English text, every message on a line of its own; "" for an empty list.
std::string MsgList_ToString(const MsgList& list);

// Every message as a log line with its id.
void MsgList_Log(const MsgList& list);

// The English text of one message, ended by a newline.
std::string MsgList_MessageToString(const MsgList_Message& message);
