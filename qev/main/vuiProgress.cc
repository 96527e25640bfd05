// How far lasting operations are, as clients see it.
#include <memory>
#include <string>
#include <utility>

#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/main/vui.h"
#include "qev/main/vuiInt.h"

namespace {

bool LogIfCancelled(bool cancelled) {
    if (cancelled) {
        Log("Progress operation canceled.\n");
    }
    return cancelled;
}

bool ShowProgress(const MsgList* message, int percent, bool cancellable) {
    constexpr int kBegin = -1;
    constexpr int kEnd = 101;
    std::string text = "none";
    if (message != nullptr && MsgList_HasMsg(*message)) {
        text = MsgList_MessageToString(message->messages.front());
        text.erase(text.find_last_not_of('\n') + 1);
    }
    if (percent != kBegin && percent != kEnd && VUINoConnection(false)) {
        Log("Progress (no connection) %d%% (%s)\n", percent, text.c_str());
        return false;
    }
    Log("Progress %d%% (%s)\n", percent, text.c_str());
    return LogIfCancelled(QEVVmdb_Progress(
        message == nullptr ? nullptr : MsgList_GetMsgID(*message),
        message == nullptr ? std::string() : Msg_ListToString(*message), percent, cancellable));
}

bool ProgressList(const MsgList* message, int percent, bool cancellable) {
    VMAutomation_OpenUIDialog(false);
    const bool cancelled = ShowProgress(message, percent, cancellable);
    VMAutomation_CloseUIDialog(false);
    return cancelled;
}

// The handle of a lasting operation is its path.
void* LazyProgressStart(const char* id, const std::string& text, bool cancellable) {
    auto path = QEVVmdb_LazyProgressStart(id, text, cancellable);
    return path ? new std::string(*std::move(path)) : nullptr;
}

bool LazyProgress(void* handle, const char* id, const std::string& text, bool cancellable,
                  int percent) {
    return !VUINoConnection(false) &&
           LogIfCancelled(QEVVmdb_LazyProgress(*static_cast<std::string*>(handle), id, text,
                                               cancellable, percent));
}

bool LazyProgressEnd(void* handle) {
    const std::unique_ptr<std::string> path(static_cast<std::string*>(handle));
    QEVVmdb_LazyProgressEnd(*path);
    return false;
}

}  // namespace

void VUIShowProgress(MsgCallbacks* callbacks) {
    callbacks->progress = nullptr;
    callbacks->lazyProgressStart = LazyProgressStart;
    callbacks->lazyProgress = LazyProgress;
    callbacks->lazyProgressEnd = LazyProgressEnd;
    callbacks->progressList = ProgressList;
}
