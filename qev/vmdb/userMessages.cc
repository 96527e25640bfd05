// Messages, questions and progress, as connected clients see them.
//
//     msg/status/#N       lines that last as long as something does
//     msg/event/#_qevN    posts, hints and questions; the answer comes back as "input/choice"
//     qev/backgroundJob/# long work that doesn't hold up the machine
//     status/busy         the operation that does
#include <strings.h>

#include <algorithm>
#include <cinttypes>

#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbUtil.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// Answered events stay for a while, so that slow clients see how they ended.
constexpr uint64_t kKeptEvents = 20;
uint64_t newestEvent = 0;
uint64_t oldestEvent = 0;  // that may still be there

constexpr int kPumps = 20;  // for the clients to see progress, and to cancel

// Newer lines come first.
std::string StatusPath(int id) {
    constexpr uint32_t kFirst = (uint32_t{1} << 31) - 10'000;
    return Str_AsprintfOrPanic("msg/status/#%.8x", kFirst - static_cast<uint32_t>(id));
}

// ---- Events ------------------------------------------------------------------------------------

std::string EventPath(uint64_t number) {
    return Str_AsprintfOrPanic("msg/event/#_qev%" PRIx64, number);
}

// Removes the oldest ones that are answered.
VmdbError PruneEvents(VmdbCtx* context) {
    while (newestEvent - oldestEvent >= kKeptEvents) {
        const std::string event = EventPath(oldestEvent);
        const VmdbError exists = Vmdb_IsSet(context, event);
        VMDB_TRY(exists);
        if (exists == VMDB_SUCCESS) {
            const VmdbError answered = Vmdb_IsSet(context, event + "/input/choice");
            VMDB_TRY(answered);
            if (answered == VMDB_FALSE) {
                break;
            }
            VMDB_TRY(Vmdb_Unset(context, event));
        }
        oldestEvent++;
    }
    return VMDB_SUCCESS;
}

// Leaves the context at the new event.
VmdbError NewEvent(VmdbCtx* context, const std::string& text, const char* messageId, int seq) {
    VMDB_TRY(PruneEvents(context));
    VMDB_TRY(Vmdb_SetCurrentPath(context, EventPath(++newestEvent)));
    VMDB_TRY(Vmdb_Set(context, "id", messageId == nullptr ? VmdbValue() : VmdbValue(messageId)));
    VMDB_TRY(Vmdb_Set(context, "text", text));
    VMDB_TRY(Vmdb_SetInt(context, "seq", seq));
    const std::optional<std::string> request = QEVVmdb_GetBusyRequest();
    return request ? Vmdb_Set(context, "op", *request) : VMDB_SUCCESS;
}

VmdbError SetChoices(VmdbCtx* context, const char* type, const char* choiceType, int defaultChoice,
                     int cancelChoice) {
    VMDB_TRY(Vmdb_Set(context, "type", type));
    VMDB_TRY(Vmdb_Set(context, "choiceType", choiceType));
    VMDB_TRY(Vmdb_SetInt(context, "defaultChoice", defaultChoice));
    return Vmdb_SetInt(context, "cancelChoice", cancelChoice);
}

const char* PostType(MsgSeverity severity) {
    switch (severity) {
        case MsgSeverity::Error:
            return "error";
        case MsgSeverity::Warning:
        case MsgSeverity::ConfigEditor:
            return "warning";
        case MsgSeverity::Info:
        case MsgSeverity::Notice:
            return "info";
    }
    Log("%s: Unrecognized message type: %d\n", "QEVVmdbQueuePost", static_cast<int>(severity));
    return "info";
}

bool IsLabelled(const char* button, const char* label) {
    const std::string_view text = button;
    const size_t id = text.starts_with("@&!*@*@(") ? text.find(')') : std::string_view::npos;
    const std::string shown(id == std::string_view::npos ? text : text.substr(id + 1));
    return strcasecmp(shown.c_str(), label) == 0;
}

VmdbError SetCustomChoices(VmdbCtx* context, const char* const* buttons) {
    VMDB_TRY(Vmdb_Set(context, "choiceType", "custom"));
    for (int i = 0; buttons[i] != nullptr; i++) {
        if (IsLabelled(buttons[i], "Cancel")) {
            VMDB_TRY(Vmdb_SetInt(context, "cancelChoice", i));
            continue;
        }
        const std::string choice = Str_AsprintfOrPanic("choiceType/custom/choice/#%x/", i);
        VMDB_TRY(Vmdb_Set(context, choice + "msgid", buttons[i]));
        VMDB_TRY(Vmdb_Set(context, choice + "text", Msg_LocalizeString(buttons[i])));
        VMDB_TRY(Vmdb_SetInt(context, choice + "id", i));
    }
    return VMDB_SUCCESS;
}

VmdbError QueueQuestion(VmdbCtx* context, int defaultButton, const char* const* buttons) {
    constexpr struct {
        const char* first;
        const char* second;  // null: there is none
        const char* choiceType;
    } kUsual[] = {
        {"_Yes", "_No", "yesNo"},
        {"OK", nullptr, "ok"},
        {"OK", "Cancel", "okCancel"},
        {"_Retry", "Cancel", "retryCancel"},
    };
    size_t count = 0;
    while (buttons[count] != nullptr) {
        count++;
    }
    for (const auto& usual : kUsual) {
        const size_t size = usual.second == nullptr ? 1 : 2;
        if (count == size && IsLabelled(buttons[0], usual.first) &&
            (size == 1 || IsLabelled(buttons[1], usual.second))) {
            return SetChoices(context, "question", usual.choiceType, std::max(0, defaultButton),
                              static_cast<int>(size) - 1);
        }
    }
    VMDB_TRY(Vmdb_Set(context, "type", "question"));
    if (defaultButton != -1) {
        VMDB_TRY(Vmdb_SetInt(context, "defaultChoice", defaultButton));
    }
    return SetCustomChoices(context, buttons);
}

// ---- Progress ----------------------------------------------------------------------------------

struct ProgressReport {
    const char* id;
    const std::string& text;
    int percent;
    bool cancellable;
    std::string request = QEVVmdb_GetBusyRequest().value_or("");
    std::string command = QEVVmdb_GetSnapshotCommand();

    bool HasText() const { return id != nullptr || !text.empty(); }
};

VmdbError StartProgress(VmdbCtx* context, const ProgressReport& report) {
    VMDB_TRY(Vmdb_Set(context, "status", "busy"));
    VMDB_TRY(Vmdb_Set(context, "status/busy/text", report.text));
    VMDB_TRY(report.request.empty() ? Vmdb_Unset(context, "status/busy/op")
                                    : Vmdb_Set(context, "status/busy/op", report.request));
    VMDB_TRY(Vmdb_SetBool(context, "status/busy/allowCancel", report.cancellable));
    if (!report.request.empty()) {
        VMDB_TRY(Vmdb_SetBool(context, report.request + "allowCancel", report.cancellable));
        VMDB_TRY(Vmdb_Set(context, report.request + "status", "progress"));
    }
    if (!report.command.empty()) {
        VMDB_TRY(Vmdb_SetBool(context, report.command + "allowCancel", report.cancellable));
        VMDB_TRY(Vmdb_Set(context, report.command + "status", "inProgress"));
        if (report.HasText()) {
            VMDB_TRY(Vmdb_SetIfModified(context, report.command + "status/inProgress/statusMessage",
                                        report.text, nullptr));
        }
    }
    return VMDB_SUCCESS;
}

// Clients cancel at any of the places where they see the progress.
VmdbError IsCancelled(VmdbCtx* context, const ProgressReport& report, bool* cancelled) {
    bool cancellable;
    VMDB_TRY(Vmdb_GetBool(context, "status/busy/allowCancel", &cancellable));
    *cancelled = false;
    if (cancellable) {
        VMDB_TRY(Vmdb_GetBool(context, "status/busy/cancel", cancelled));
        for (const std::string& place : {report.request, report.command}) {
            if (!*cancelled && !place.empty()) {
                VMDB_TRY(Vmdb_GetBool(context, place + "cancel", cancelled));
            }
        }
    }
    return VMDB_SUCCESS;
}

VmdbError UpdateProgress(VmdbCtx* context, const ProgressReport& report) {
    const auto write = [&](const std::string& percentPath, const std::string& textPath) {
        VMDB_TRY(Vmdb_SetIntIfModified(context, percentPath, report.percent, nullptr));
        return report.HasText() ? Vmdb_SetIfModified(context, textPath, report.text, nullptr)
                                : VMDB_SUCCESS;
    };
    VMDB_TRY(write("status/busy/progress", "status/busy/text"));
    if (!report.request.empty()) {
        // A request's text is that of its error.
        VMDB_TRY(Vmdb_SetIntIfModified(context, report.request + "status/progress", report.percent,
                                       nullptr));
    }
    if (!report.command.empty()) {
        VMDB_TRY(Vmdb_SetIfModified(context, report.command + "status", "inProgress", nullptr));
        VMDB_TRY(write(report.command + "status/inProgress/percentDone",
                       report.command + "status/inProgress/statusMessage"));
    }
    return VMDB_SUCCESS;
}

}  // namespace

void QEVVmdb_AddStatusMessage(const std::string& text, int id) {
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
        return Vmdb_Set(context, StatusPath(id) + "/text", text);
    });
}

void QEVVmdb_RemoveStatusMessage(int id) {
    QEVVmdb_Publish(__func__,
                    [id](VmdbCtx* context) { return Vmdb_Unset(context, StatusPath(id)); });
}

void QEVVmdb_DialogQueue(VUIDialogType type, int detail, const MsgList& messages,
                         const char* const* buttons, int id) {
    const std::string text = Msg_ListToString(messages);
    const auto write = [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(NewEvent(context, text, MsgList_GetMsgID(messages), id));
        switch (type) {
            case VUIDialogType::Post:
                VMDB_TRY(
                    SetChoices(context, PostType(static_cast<MsgSeverity>(detail)), "ok", 0, 0));
                break;
            case VUIDialogType::Hint:
                VMDB_TRY(detail == static_cast<int>(MsgHintType::OkCancel)
                             ? SetChoices(context, "hintQuestion", "okCancel", 0, 1)
                             : SetChoices(context, "hint", "ok", 0, 0));
                break;
            case VUIDialogType::Question:
                VMDB_TRY(QueueQuestion(context, detail, buttons));
                break;
        }
        return VmdbUtil_SetMsgList(context, messages);
    };
    QEVVmdb_Publish(__func__, write);
    if (type == VUIDialogType::Post) {
        QEVVmdb_SetBusyOpError(text);
    }
}

void QEVVmdb_DialogReply(int id, int answer) {
    const auto write = [&](VmdbCtx* context) -> VmdbError {
        std::string event = "msg/event/#";
        for (;;) {
            const VmdbError next = Vmdb_GetNextSibling(context, event, &event);
            if (next != VMDB_SUCCESS) {
                return next;
            }
            int32_t seq;
            VMDB_TRY(Vmdb_GetInt(context, event + "seq", &seq));
            if (seq != id) {
                continue;
            }
            const VmdbError answered = Vmdb_IsSet(context, event + "input/choice");
            if (answered != VMDB_FALSE) {  // by a client
                return answered;
            }
            VMDB_TRY(Vmdb_SetBool(context, event + "revoked", true));
            return Vmdb_SetInt(context, event + "input/choice", answer);
        }
    };
    QEVVmdb_Publish(__func__, write);
}

// ---- Background jobs ---------------------------------------------------------------------------

std::optional<std::string> QEVVmdb_LazyProgressStart(const char* id, const std::string& text,
                                                     bool cancellable) {
    std::string job;
    const auto write = [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_NewArrayIndex(context, "qev/backgroundJob/#", &job));
        VMDB_TRY(Vmdb_Set(context, job + "id", id == nullptr ? VmdbValue() : VmdbValue(id)));
        VMDB_TRY(Vmdb_Set(context, job + "text", text));
        return Vmdb_SetBool(context, job + "allowCancel", cancellable);
    };
    return QEVVmdb_Publish(__func__, write) ? std::optional(job) : std::nullopt;
}

bool QEVVmdb_LazyProgress(const std::string& path, const char* id, const std::string& text,
                          bool cancellable, int percent) {
    bool cancelled = false;
    const auto write = [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetCurrentPath(context, path));
        if (id != nullptr) {
            VMDB_TRY(Vmdb_SetIfModified(context, "id", id, nullptr));
        }
        if (id != nullptr || !text.empty()) {
            VMDB_TRY(Vmdb_SetIfModified(context, "text", text, nullptr));
        }
        VMDB_TRY(Vmdb_SetIntIfModified(context, "progress", percent, nullptr));
        VMDB_TRY(Vmdb_SetBoolIfModified(context, "allowCancel", cancellable, nullptr));
        return cancellable ? Vmdb_GetBool(context, "cancel", &cancelled) : VMDB_SUCCESS;
    };
    return QEVVmdb_Publish(__func__, write) && cancelled;
}

void QEVVmdb_LazyProgressEnd(const std::string& path) {
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) { return Vmdb_Unset(context, path); });
}

// ---- The operation that holds up the machine ---------------------------------------------------

bool QEVVmdb_Progress(const char* id, const std::string& text, int percent, bool cancellable) {
    constexpr int kStart = -1;
    constexpr int kEnd = 101;
    const ProgressReport report = {id, text, percent, cancellable};
    bool cancelled = false;
    const auto write = [&](VmdbCtx* context) -> VmdbError {
        if (percent == kStart) {
            return StartProgress(context, report);
        }
        if (percent != kEnd) {
            VMDB_TRY(IsCancelled(context, report, &cancelled));
            if (!cancelled) {
                return UpdateProgress(context, report);
            }
            if (!report.request.empty()) {
                VMDB_TRY(Vmdb_SetBool(context, report.request + "cancel", true));
            }
        }
        return Vmdb_Set(context, "status", "running");
    };
    if (!QEVVmdb_Publish(__func__, write)) {
        return false;
    }
    if (cancelled && !report.request.empty()) {
        (void)QEVVmdbEndBusyOp(report.request, VMDB_CANCELED, false);
    }
    for (int i = 0; i < kPumps; i++) {
        QEVVmdb_PumpPoll(false);
    }
    return cancelled;
}
