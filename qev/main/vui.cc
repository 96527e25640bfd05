// The user interface behind the message layer: its posts, questions and hints.
#include "qev/main/vui.h"

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vuiInt.h"
#include "qev/zorad/zoradTransport.h"

namespace {

// The answer to a question or hint: an earlier one, or that of `ask`.
template <typename AskFn>
int AskUnlessSettled(const MsgList& messages, AskFn ask) {
    const std::string text = Msg_ListToString(messages);
    if (const std::optional<int> answer = VUITakeSettled(text)) {
        Log("VUI: The answer is the earlier one, %d: %s\n", *answer, text.c_str());
        return *answer;
    }
    if (VThread_CurID() == qevThreadID) {
        // They may answer, though a machine that restarts or has powered off takes no new ones.
        ZoradTransport_ServerResumeListen();
    }
    const int answer = ask();
    VUISettle(text, answer);
    return answer;
}

const char* IdOf(const MsgList& messages) {
    const char* id = MsgList_GetMsgID(messages);
    return id == nullptr ? "" : id;
}

// News don't hold up a machine that runs or goes, nor those who have asked something of it. Where
// it doesn't start, or dies, they are read before the process ends.
bool GoesOn() {
    if (MXUser_IsInPanic()) {
        return false;
    }
    const PowerState state = PowerCycle_GetState();
    switch (state.phase) {
        case PowerPhase::Off:
            return state.why != PowerReason::None;
        case PowerPhase::Starting:
            return false;
        case PowerPhase::Launching:
        case PowerPhase::On:
        case PowerPhase::Restarting:
            return true;
        case PowerPhase::Ending:
            return state.why != PowerReason::Failed && state.why != PowerReason::NoStart;
    }
    NOT_REACHED();
}

void PostList(MsgSeverity severity, const MsgList& messages) {
    const int detail = static_cast<int>(severity);
    if (severity == MsgSeverity::Notice) {
        return VUIShowUnread(VUIDialogType::Post, detail, messages);
    }
    const VUIGuestWait guest;
    if (GoesOn()) {
        VUIShowUnread(VUIDialogType::Post, detail, messages);
    } else if (!VUIHasUserInterface()) {
        Warning("POST(no connection): %s\n%s\n", IdOf(messages),
                MsgList_ToString(messages).c_str());
        VUIShowUnread(VUIDialogType::Post, detail, messages);
    } else {
        VUIAsk(VUIDialogType::Post, detail, messages, nullptr, 0, guest);
    }
}

unsigned Question(const char* const* buttons, unsigned defaultButton, const MsgList& messages) {
    const VUIGuestWait guest;
    const int defaultAnswer = static_cast<int>(defaultButton);
    return static_cast<unsigned>(AskUnlessSettled(messages, [&] {
        return VUIAsk(VUIDialogType::Question, defaultAnswer, messages, buttons, defaultAnswer,
                      guest);
    }));
}

unsigned QuestionToClients(const char* const* buttons, unsigned defaultButton,
                           const MsgList& messages) {
    if (VUINoConnection(true)) {
        Warning("Question without a remote UI: %s\n", IdOf(messages));
    }
    return Question(buttons, defaultButton, messages);
}

MsgHintAnswer HintToClients(MsgHintType type, const MsgList& messages) {
    const VUIGuestWait guest;
    const int detail = static_cast<int>(type);
    constexpr int kNotShown = static_cast<int>(MsgHintAnswer::NotShown);
    const int answer = AskUnlessSettled(messages, [&] {
        if (type != MsgHintType::Ok || (!GoesOn() && VUIHasUserInterface())) {
            return VUIAsk(VUIDialogType::Hint, detail, messages, nullptr, kNotShown, guest);
        }
        if (!GoesOn()) {
            Warning("HINT(no connection): %s\n", IdOf(messages));
        }
        VUIShowUnread(VUIDialogType::Hint, detail, messages);
        return kNotShown;
    });
    return answer < 0 || answer > kNotShown ? MsgHintAnswer::NotShown
                                            : static_cast<MsgHintAnswer>(answer);
}

MsgHintAnswer HintOnTerminal(MsgHintType type, const MsgList& messages) {
    const VUIGuestWait guest;
    const int answer = AskUnlessSettled(messages, [&] {
        if (type == MsgHintType::Ok) {  // there is nothing to decide
            Msg_GetCallbacks().post(MsgSeverity::Info, IdOf(messages), Msg_ListToString(messages));
            return static_cast<int>(MsgHintAnswer::NotShown);
        }
        return VUIAsk(VUIDialogType::Hint, static_cast<int>(type), messages, Msg_OKCancelButtons, 0,
                      guest);
    });
    return static_cast<MsgHintAnswer>(answer);
}

bool VUI_Init() {
    const bool onTerminal = ConfigDB_GetBool(false, "gui.shellMsg");
    VUIStartQuestions(onTerminal ? VUIReader::Terminal : VUIReader::Clients);
    MsgCallbacks callbacks = Msg_GetCallbacks();
    if (onTerminal) {  // which shows posts and progress as before
        callbacks.question = nullptr;
        callbacks.hint = nullptr;
        callbacks.questionList = Question;
        callbacks.hintList = HintOnTerminal;
    } else if (!ConfigDB_GetBool(false, "qev.jol.processMsgPost")) {
        callbacks.post = nullptr;
        callbacks.question = nullptr;
        callbacks.hint = nullptr;
        callbacks.postList = PostList;
        callbacks.questionList = QuestionToClients;
        callbacks.hintList = HintToClients;
        callbacks.panicHook = VUIPurgeQuestions;
        VUIShowProgress(&callbacks);
    }
    Msg_SetCallbacks(callbacks);
    return true;
}

}  // namespace

void VUIPublishConfig() { QEVVmdb_LoadConfig(); }

INIT_ROW(11, "VUI", VUI_Init, nullptr);
