#include "lib/user/msgList.h"

#include "lib/log/log.h"
#include "lib/panic/panic.h"

#include <utility>

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/misc/msgList"

void MsgList_VAppend(MsgList* list, const char* format, va_list arguments) {
    if (list == nullptr) {
        return;
    }
    const std::optional<MsgFmt_IdString> split = MsgFmt_SplitId(format);
    if (!split) {
        MsgList_Append(list, "@&!*@*@(msg.literal)%s", format);
        return;
    }
    MsgList_Message message{std::string(split->id), split->english, {}};
    std::string error;
    if (!MsgFmt_GetArgs(split->english, arguments, &message.args, &error)) {
        Log("%s error: %s\nformat <%s>\n", "MsgList_VAppend", error.c_str(), split->english);
        Panic("PANIC %s:%d\n", VERIFY_SOURCE, __LINE__);
    }
    list->messages.push_front(std::move(message));
}

void MsgList_Append(MsgList* list, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    MsgList_VAppend(list, format, arguments);
    va_end(arguments);
}

void MsgList_AppendStr(MsgList* list, std::string_view message) {
    if (list == nullptr) {
        return;
    }
    const std::string text(message);
    const std::optional<MsgFmt_IdString> split = MsgFmt_SplitId(text.c_str());
    if (!split) {
        MsgList_Append(list, "@&!*@*@(msg.literal)%s", text.c_str());
        return;
    }
    // Whoever formats the message, here or at a peer, gets the text back as it was.
    std::string format;
    for (const char* c = split->english; *c != '\0'; c++) {
        format.append(*c == '%' ? 2 : 1, *c);
    }
    list->messages.push_front({std::string(split->id), std::move(format), {}});
}

void MsgList_AppendList(MsgList* list, MsgList&& newer) {
    MsgList taken = std::move(newer);
    if (list != nullptr) {
        list->messages.splice(list->messages.begin(), taken.messages);
    }
}

MsgList MsgList_VCreate(const char* format, va_list arguments) {
    MsgList list;
    MsgList_VAppend(&list, format, arguments);
    return list;
}

MsgList MsgList_Create(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    MsgList list = MsgList_VCreate(format, arguments);
    va_end(arguments);
    return list;
}

MsgList MsgList_CreateStr(std::string_view message) {
    MsgList list;
    MsgList_AppendStr(&list, message);
    return list;
}

bool MsgList_HasMsg(const MsgList& list) { return !list.messages.empty(); }

const char* MsgList_GetMsgID(const MsgList& list) {
    return list.messages.empty() ? nullptr : list.messages.back().id.c_str();
}

std::string MsgList_MessageToString(const MsgList_Message& message) {
    // A format from elsewhere that doesn't fit its arguments still tells more than nothing.
    std::string text =
        MsgFmt_Asprintf(message.format.c_str(), message.args).value_or(message.format);
    if (!text.ends_with('\n')) {
        text += '\n';
    }
    return text;
}

std::string MsgList_ToString(const MsgList& list) {
    std::string text;
    for (const MsgList_Message& message : list.messages) {
        text += MsgList_MessageToString(message);
    }
    return text;
}

void MsgList_Log(const MsgList& list) {
    for (const MsgList_Message& message : list.messages) {
        Log("[%s] %s", message.id.c_str(), MsgList_MessageToString(message).c_str());
    }
}
