#include "qev/main/vui.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/memUtil.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "lib/user/msgTerminal.h"
#include "qev/calls/automation.h"
#include "qev/calls/usb.h"
#include "qev/calls/vcpus.h"
#include "qev/calls/vmdb.h"
#include "qev/main/appState.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/operations/operations.h"
#include "qev/zorad/userMessages.h"
#include "qev/zorad/zoradTransport.h"

namespace {

constexpr size_t kMaxDialogs = 20;
constexpr size_t kMaxUnreadNews = 20;
constexpr size_t kMaxStatusMessages = 20;

// ---- Dialogs that somebody waits for ------------------------------------------------------------

struct Dialog {
    VUIDialogType type;
    bool isNews;  // there is nothing to decide
    int id;
    int answer;  // until there is one: the default
    int cancelAnswer;
    bool pending = true;
};

// Guards the dialogs and the next id; never held during a call to clients.
MXUserExclLock* VuiLock() {
    static MXUserExclLock* lock = nullptr;
    return MXUser_GetOrCreateExclLock(&lock, "vuiLock", kLeafRank);
}
std::vector<Dialog*> dialogs;  // on the stacks of those who wait
int nextDialogId = 0;
int dialogOnTerminal = 0;    // its question was printed last
std::deque<int> unreadNews;  // nobody waits for them; oldest first

int TakeDialogId() {
    const ExclLockScope lock(VuiLock());
    return nextDialogId++;
}

std::vector<Dialog> CopyPendingDialogs() {
    const ExclLockScope lock(VuiLock());
    std::vector<Dialog> copies;
    for (const Dialog* dialog : dialogs) {
        if (dialog->pending) {
            copies.push_back(*dialog);
        }
    }
    return copies;
}

bool AddDialog(Dialog* dialog) {
    const ExclLockScope lock(VuiLock());
    if (dialogs.size() == kMaxDialogs) {
        return false;
    }
    dialog->id = nextDialogId++;
    dialogs.push_back(dialog);
    return true;
}

bool IsPending(const Dialog& dialog) {
    const ExclLockScope lock(VuiLock());
    return dialog.pending;
}

// Of several questions the latest has the terminal.
bool HasTerminal(const Dialog& dialog) {
    const ExclLockScope lock(VuiLock());
    const auto latest = std::ranges::find_if(dialogs.rbegin(), dialogs.rend(),
                                             [](const Dialog* d) { return d->pending; });
    return latest != dialogs.rend() && *latest == &dialog;
}

// False when the question is there already.
bool TakeTerminal(const Dialog& dialog) {
    const ExclLockScope lock(VuiLock());
    return std::exchange(dialogOnTerminal, dialog.id) != dialog.id;
}

// True when none is left.
bool RemoveAnsweredDialogs() {
    const ExclLockScope lock(VuiLock());
    std::erase_if(dialogs, [](const Dialog* dialog) { return !dialog->pending; });
    return dialogs.empty();
}

void ShowDialog(VUIDialogType type, int detail, const MsgList& messages, const char* const* buttons,
                int id) {
    QEVVmdb_DialogQueue(type, detail, messages, buttons, id);
    Zorad_MessageQueue(type, detail, messages, buttons, id);
}

// For those who connect later. The last ones stay open: any number of them could come to a machine
// that nobody looks at.
void KeepUnread(int id) {
    std::optional<int> oldest;
    {
        const ExclLockScope lock(VuiLock());
        unreadNews.push_back(id);
        if (unreadNews.size() > kMaxUnreadNews) {
            oldest = unreadNews.front();
            unreadNews.pop_front();
        }
    }
    if (oldest) {
        VUIDialogReply(*oldest, 0, VUIReplySource::Process);
    }
}

void ShowUnread(VUIDialogType type, int detail, const MsgList& messages) {
    const int id = TakeDialogId();
    ShowDialog(type, detail, messages, nullptr, id);
    KeepUnread(id);
}

// Nobody waits for the reader any more.
void LeaveUnread(int id) {
    {
        const ExclLockScope lock(VuiLock());
        const auto found = std::ranges::find(dialogs, id, &Dialog::id);
        if (found == dialogs.end()) {
            return;
        }
        (*found)->pending = false;
    }
    KeepUnread(id);
    Poll_NotifyChange(PollMaskPump);
}

// Operations wait for the user's answer.
class OpenQuestion {
  public:
    explicit OpenQuestion(bool isNews) : isNews_(isNews) { Note(true); }
    ~OpenQuestion() { Note(false); }
    OpenQuestion(const OpenQuestion&) = delete;
    OpenQuestion& operator=(const OpenQuestion&) = delete;

  private:
    void Note(bool open) const {
        if (!isNews_) {
            Operations_NoteQuestion(open);
        }
    }

    const bool isNews_;
};

// How long dialogs wait for an answer before they take their default.
class Timeouts {
  public:
    Timeouts() {
        const bool hasClients = ZoradTransport_ServerNumClients() != 0;
        enabled_ =
            ConfigDB_NotSet("vui.timeout") ? hasClients : ConfigDB_GetBool(false, "vui.timeout");
        postUs_ = ConfigDB_GetInt64(kDefaultUs, "vui.timeoutUS.post");
        hintUs_ = ConfigDB_GetInt64(kDefaultUs, "vui.timeoutUS.hint");
        questionUs_ = hasClients ? postUs_ : ConfigDB_GetInt64(kNever, "vui.timeoutUS.question");
    }
    bool IsOver(VUIDialogType type) const {
        const int64_t timeoutUs = type == VUIDialogType::Post   ? postUs_
                                  : type == VUIDialogType::Hint ? hintUs_
                                                                : questionUs_;
        const uint64_t elapsedUs = (Hostinfo_MonotonicTimeNS() - startNs_) / 1000;
        return enabled_ && static_cast<uint64_t>(timeoutUs) < elapsedUs;
    }

  private:
    static constexpr int64_t kDefaultUs = 240'000'000;
    static constexpr int64_t kNever = -1;

    const uint64_t startNs_ = Hostinfo_MonotonicTimeNS();
    bool enabled_;
    int64_t postUs_;
    int64_t hintUs_;
    int64_t questionUs_;
};

void AnswerOverdueDialogs(const Timeouts& timeouts) {
    for (const Dialog& dialog : CopyPendingDialogs()) {
        if (timeouts.IsOver(dialog.type)) {
            Log("Timing out dialog %d\n", dialog.id);
            VUIDialogReply(dialog.id, dialog.answer, VUIReplySource::Process);
        }
    }
}

// Whether a user interface is connected. Other clients, which watch or command the machine, don't
// read news: one may even be waiting for the operation that tells them.
bool HasReader() {
    return QEVVmdb_IsPrimaryInstance() &&
           (QEVVmdb_GetNumConnections("ui") != 0 || ZoradTransport_ServerNumUIClients() != 0);
}

void CancelAbandonedDialogs() {
    const bool noClient = VUINoConnection(false);
    const bool noReader = noClient || !HasReader();
    if (noClient) {
        Log("%s: found 0 vmdb ui connections; canceling dialogs\n", "VUIDialogDequeue");
    }
    for (const Dialog& dialog : CopyPendingDialogs()) {
        if (dialog.isNews ? noReader : noClient) {
            VUIDialogReply(dialog.id, dialog.answer, VUIReplySource::Process);
        }
    }
}

int CancelAnswer(const char* const* buttons, int defaultAnswer) {
    for (int i = 0; buttons != nullptr && buttons[i] != nullptr; i++) {
        if (Msg_CompareButton(buttons, static_cast<unsigned>(i), "Cancel") == 0) {
            return i;
        }
    }
    return defaultAnswer;
}

void EndPending(VUIEnd end) {
    // A machine that restarts has to come back before it can power off.
    const bool cancels =
        end == VUIEnd::PowerOff && PowerCycle_GetState().phase != PowerPhase::Restarting;
    for (const Dialog& dialog : CopyPendingDialogs()) {
        if (dialog.isNews) {
            LeaveUnread(dialog.id);
        } else {
            Log("VUI ending dialog %d\n", dialog.id);
            VUIDialogReply(dialog.id, cancels ? dialog.cancelAnswer : dialog.answer,
                           VUIReplySource::Process);
        }
    }
}

std::atomic<int> urgentPowerOffs = 0;  // VUIUrgentRequest that live
std::atomic<int> urgentSuspends = 0;

std::atomic<int>& CountOf(VUIEnd end) {
    return end == VUIEnd::PowerOff ? urgentPowerOffs : urgentSuspends;
}

// What a question on this thread has to give way to.
std::optional<VUIEnd> GetCurrentEnd() {
    if (PowerCycle_IsPowerOffAwaited() || urgentPowerOffs > 0) {
        return VUIEnd::PowerOff;
    }
    // The virtual CPUs of a machine that restarts have to stop.
    const bool hasToStop =
        PowerCycle_GetState().phase == PowerPhase::Restarting && QEV_GetCurrentVCPU() >= 0;
    return hasToStop || urgentSuspends > 0 ? std::optional(VUIEnd::Suspend) : std::nullopt;
}

// ---- The guest meanwhile ------------------------------------------------------------------------

bool guestGoesOn = false;  // beside the next question; main thread

// The guest is paused while the user reads, unless whoever asks lets it go on.
class GuestWait {
  public:
    GuestWait()
        : isServed_(VThread_CurID() == qevThreadID && std::exchange(guestGoesOn, false)),
          isPaused_(!isServed_ && theCurrentVM != nullptr) {
        if (isPaused_) {
            MonitorLoop_Pause(true);
        }
    }
    ~GuestWait() {
        if (isPaused_) {
            MonitorLoop_Pause(false);
        }
    }
    GuestWait(const GuestWait&) = delete;
    GuestWait& operator=(const GuestWait&) = delete;

    bool IsServed() const { return isServed_; }
    // Until the time is over, or something has happened.
    static void Serve(int timeoutMs) {
        Poll_LoopTimeout(false, nullptr, PollClassGuest, static_cast<uint32_t>(timeoutMs) * 1000);
    }

  private:
    const bool isServed_;
    const bool isPaused_;
};
constexpr int kWaitMs = 50;

// ---- What a restart needn't ask -----------------------------------------------------------------

// What the user has decided, or read, while the machine powered on. A restart, as for a hot plug,
// takes it as it is. But once: a question that comes again behind its answer wants another one.
struct Settled {
    std::string text;
    int answer;
    uint32_t powerOn;  // that has asked or used it last
};
std::vector<Settled>& settled = *new std::vector<Settled>;  // guarded by the dialogs' lock

std::optional<int> TakeSettled(const std::string& text) {
    if (!PowerCycle_IsRestarting()) {
        return std::nullopt;
    }
    const ExclLockScope lock(VuiLock());
    const uint32_t powerOn = PowerCycle_CountPowerOns();
    const auto found = std::ranges::find_if(settled, [&](const Settled& earlier) {
        return earlier.powerOn != powerOn && earlier.text == text;
    });
    if (found == settled.end()) {
        return std::nullopt;
    }
    found->powerOn = powerOn;
    return found->answer;
}

void Settle(const std::string& text, int answer) {
    const PowerPhase phase = PowerCycle_GetState().phase;
    const bool restarts = PowerCycle_IsRestarting();
    if (!restarts && phase != PowerPhase::Starting && phase != PowerPhase::Launching) {
        return;
    }
    const ExclLockScope lock(VuiLock());
    const uint32_t powerOn = PowerCycle_CountPowerOns();
    if (!restarts) {  // an earlier machine's don't count
        std::erase_if(settled, [=](const Settled& other) { return other.powerOn != powerOn; });
    }
    settled.push_back({text, answer, powerOn});
}

// The answer to a question or hint: an earlier one, or that of `ask`.
template <typename Ask>
int AskUnlessSettled(const MsgList& messages, Ask ask) {
    const std::string text = Msg_ListToString(messages);
    if (const std::optional<int> answer = TakeSettled(text)) {
        Log("VUI: The answer is the earlier one, %d: %s\n", *answer, text.c_str());
        return *answer;
    }
    if (VThread_CurID() == qevThreadID) {
        // They may answer, though a machine that restarts or has powered off takes no new ones.
        ZoradTransport_ServerResumeListen();
    }
    const int answer = ask();
    Settle(text, answer);
    return answer;
}

bool IsNews(VUIDialogType type, int detail) {
    return type == VUIDialogType::Post ||
           (type == VUIDialogType::Hint && detail == static_cast<int>(MsgHintType::Ok));
}

// Shows a dialog and waits for its answer. A callback that runs meanwhile may do the same: each
// returns when no dialog is left, so that the user's answers take effect together.
int VUIDialogDequeue(VUIDialogType type, int detail, const MsgList& messages,
                     const char* const* buttons, int defaultAnswer, const GuestWait& guest) {
    const bool isNews = IsNews(type, detail);
    Dialog dialog = {.type = type,
                     .isNews = isNews,
                     .id = 0,
                     .answer = defaultAnswer,
                     .cancelAnswer = CancelAnswer(buttons, defaultAnswer)};
    if (!AddDialog(&dialog)) {
        Warning("Too many concurrent dialogs.\n");
        return defaultAnswer;
    }
    const OpenQuestion question(isNews);
    VMAutomation_OpenUIDialog(true);
    ShowDialog(type, detail, messages, buttons, dialog.id);
    const Timeouts timeouts;
    Usbg_NotifyAutoConnectEvent(USBG_DIALOG_OPENED);
    do {
        if (const std::optional<VUIEnd> end = GetCurrentEnd()) {
            EndPending(*end);
        }
        if (guest.IsServed()) {
            GuestWait::Serve(kWaitMs);
        }
        QEVVmdb_PumpPoll(!guest.IsServed());
        if (VUIClientRequest::HasClientLeft() && IsPending(dialog)) {
            Log("VUI withdrawing dialog %d: nobody needs its answer any more\n", dialog.id);
            VUIDialogReply(dialog.id, defaultAnswer, VUIReplySource::Process);
        }
        AnswerOverdueDialogs(timeouts);
        CancelAbandonedDialogs();
    } while (!RemoveAnsweredDialogs());
    Usbg_NotifyAutoConnectEvent(USBG_DIALOG_CLOSED);
    VMAutomation_CloseUIDialog(true);
    return dialog.answer;
}

// ---- Callbacks of the message layer -------------------------------------------------------------

const char* IdOf(const MsgList& messages) {
    const char* id = MsgList_GetMsgID(messages);
    return id == nullptr ? "" : id;
}

// News don't hold up a machine that runs or goes, nor those who have asked something of it. Where
// it doesn't start they are read before the process ends.
bool GoesOn() {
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
        return ShowUnread(VUIDialogType::Post, detail, messages);
    }
    const GuestWait guest;
    if (GoesOn()) {
        ShowUnread(VUIDialogType::Post, detail, messages);
    } else if (!HasReader()) {
        Warning("POST(no connection): %s\n%s\n", IdOf(messages),
                MsgList_ToString(messages).c_str());
        ShowUnread(VUIDialogType::Post, detail, messages);
    } else {
        VUIDialogDequeue(VUIDialogType::Post, detail, messages, nullptr, 0, guest);
    }
}

unsigned QuestionList(const char* const* buttons, unsigned defaultButton, const MsgList& messages) {
    const GuestWait guest;
    if (VUINoConnection(true)) {
        Warning("Question without a remote UI: %s\n", IdOf(messages));
    }
    const int defaultAnswer = static_cast<int>(defaultButton);
    return static_cast<unsigned>(AskUnlessSettled(messages, [&] {
        return VUIDialogDequeue(VUIDialogType::Question, defaultAnswer, messages, buttons,
                                defaultAnswer, guest);
    }));
}

thread_local const VUIClientRequest* clientRequest = nullptr;  // the innermost one

// Something that has to be decided. The terminal is where the user is, but a client may be quicker,
// and others aren't kept waiting.
int AskOnTerminal(VUIDialogType type, int detail, const char* const* buttons, int defaultAnswer,
                  const MsgList& messages) {
    const GuestWait guest;
    Dialog dialog = {.type = type,
                     .isNews = false,
                     .id = 0,
                     .answer = defaultAnswer,
                     .cancelAnswer = CancelAnswer(buttons, defaultAnswer)};
    if (!AddDialog(&dialog)) {
        Warning("Too many concurrent dialogs.\n");
        return defaultAnswer;
    }
    std::vector<std::string> labels;
    for (const char* const* button = buttons; *button != nullptr; ++button) {
        labels.push_back(Msg_LocalizeString(*button));
    }
    ShowDialog(type, detail, messages, type == VUIDialogType::Question ? buttons : nullptr,
               dialog.id);
    const std::string text = Msg_ListToString(messages);
    const OpenQuestion question(false);
    const Timeouts timeouts;
    while (IsPending(dialog)) {
        if (const std::optional<VUIEnd> end = GetCurrentEnd()) {
            EndPending(*end);
            break;
        }
        if (VUIClientRequest::HasClientLeft()) {
            Log("VUI withdrawing dialog %d: nobody needs its answer any more\n", dialog.id);
            if (!TakeTerminal(dialog)) {
                MsgTerminalWrite(
                    STDOUT_FILENO,
                    Msg_LocalizeString(
                        "@&!*@*@(msg.vui.withdrawn)\nNo answer is needed any more.\n"));
            }
            VUIDialogReply(dialog.id, defaultAnswer, VUIReplySource::Process);
            break;
        }
        const bool isForClient = VUIClientRequest::IsClientThere() && !timeouts.IsOver(type);
        std::optional<unsigned> answer;
        if (HasTerminal(dialog)) {
            if (TakeTerminal(dialog)) {
                MsgTerminalAsk(labels, text);
            }
            answer = MsgTerminalTakeAnswer(
                labels.size(),
                isForClient ? std::nullopt : std::optional(static_cast<unsigned>(defaultAnswer)),
                guest.IsServed() ? 0 : kWaitMs);
        } else if (!guest.IsServed()) {
            Util_SleepUsec(kWaitMs * 1000);
        }
        if (guest.IsServed() && !answer) {
            GuestWait::Serve(kWaitMs);
        }
        if (answer && IsPending(dialog)) {
            VUIDialogReply(dialog.id, static_cast<int>(*answer), VUIReplySource::Process);
        } else {
            QEVVmdb_PumpPoll(false);  // a callback may ask, too
        }
    }
    RemoveAnsweredDialogs();
    return dialog.answer;
}

unsigned TerminalQuestionList(const char* const* buttons, unsigned defaultButton,
                              const MsgList& messages) {
    const int defaultAnswer = static_cast<int>(defaultButton);
    return static_cast<unsigned>(AskUnlessSettled(messages, [&] {
        return AskOnTerminal(VUIDialogType::Question, defaultAnswer, buttons, defaultAnswer,
                             messages);
    }));
}

MsgHintAnswer TerminalHintList(MsgHintType type, const MsgList& messages) {
    const int answer = AskUnlessSettled(messages, [&] {
        if (type == MsgHintType::Ok) {  // there is nothing to decide
            Msg_GetCallbacks().post(MsgSeverity::Info, IdOf(messages), Msg_ListToString(messages));
            return static_cast<int>(MsgHintAnswer::NotShown);
        }
        return AskOnTerminal(VUIDialogType::Hint, static_cast<int>(type), Msg_OKCancelButtons, 0,
                             messages);
    });
    return static_cast<MsgHintAnswer>(answer);
}

MsgHintAnswer HintList(MsgHintType type, const MsgList& messages) {
    const GuestWait guest;
    const int detail = static_cast<int>(type);
    constexpr int kNotShown = static_cast<int>(MsgHintAnswer::NotShown);
    const int answer = AskUnlessSettled(messages, [&] {
        if (type != MsgHintType::Ok || (!GoesOn() && HasReader())) {
            return VUIDialogDequeue(VUIDialogType::Hint, detail, messages, nullptr, kNotShown,
                                    guest);
        }
        if (!GoesOn()) {
            Warning("HINT(no connection): %s\n", IdOf(messages));
        }
        ShowUnread(VUIDialogType::Hint, detail, messages);
        return kNotShown;
    });
    return answer < 0 || answer > kNotShown ? MsgHintAnswer::NotShown
                                            : static_cast<MsgHintAnswer>(answer);
}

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

void PurgeDialogs() {
    for (const Dialog& dialog : CopyPendingDialogs()) {
        Log("VUI purging dialog %d\n", dialog.id);
        VUIDialogReply(dialog.id, 0, VUIReplySource::Client);
    }
}

bool VUI_Init() {
    if (!ConfigDB_GetBool(false, "gui.shellMsg") &&
        !ConfigDB_GetBool(false, "qev.jol.processMsgPost")) {
        MsgCallbacks callbacks = Msg_GetCallbacks();
        callbacks.post = nullptr;
        callbacks.question = nullptr;
        callbacks.progress = nullptr;
        callbacks.hint = nullptr;
        callbacks.lazyProgressStart = LazyProgressStart;
        callbacks.lazyProgress = LazyProgress;
        callbacks.lazyProgressEnd = LazyProgressEnd;
        callbacks.postList = PostList;
        callbacks.questionList = QuestionList;
        callbacks.progressList = ProgressList;
        callbacks.hintList = HintList;
        callbacks.panicHook = PurgeDialogs;
        Msg_SetCallbacks(callbacks);
    } else if (ConfigDB_GetBool(false, "gui.shellMsg")) {
        MsgCallbacks callbacks = Msg_GetCallbacks();
        callbacks.question = nullptr;
        callbacks.hint = nullptr;
        callbacks.questionList = TerminalQuestionList;
        callbacks.hintList = TerminalHintList;
        Msg_SetCallbacks(callbacks);
    }
    // Clients that outlive a process tell its dialogs from those of the next one.
    constexpr uint64_t kTenthOfSecondNs = 100'000'000;
    const ExclLockScope lock(VuiLock());
    nextDialogId = static_cast<int>(Hostinfo_MonotonicTimeNS() / kTenthOfSecondNs & 0x3fffffff);
    return true;
}

// ---- Status messages ----------------------------------------------------------------------------

std::vector<int> statusMessages;  // those that can be replaced and removed; main thread
int nextStatusMessageId = 1;

}  // namespace

bool VUINoConnection(bool dialog) {
    return (dialog && !QEVVmdb_IsPrimaryInstance()) ||
           (QEVVmdb_GetNumConnections("ui") == 0 && ZoradTransport_ServerNumClients() == 0);
}

bool VUIDialogReply(int id, int answer, VUIReplySource source) {
    if (source == VUIReplySource::Process) {
        Zorad_MessageDismiss(id, answer);
    }
    QEVVmdb_DialogReply(id, answer);
    {
        const ExclLockScope lock(VuiLock());
        const auto found = std::ranges::find(dialogs, id, &Dialog::id);
        if (found == dialogs.end()) {
            return false;
        }
        (*found)->answer = answer;
        (*found)->pending = false;
    }
    Poll_NotifyChange(PollMaskPump);  // whoever waits may do so on another thread
    return true;
}

VUIClientRequest::VUIClientRequest(std::function<bool()> isThere)
    : isThere_(std::move(isThere)), outer_(std::exchange(clientRequest, this)) {}
VUIClientRequest::~VUIClientRequest() { clientRequest = outer_; }
bool VUIClientRequest::IsClientThere() {
    return clientRequest != nullptr && clientRequest->isThere_() && !VUINoConnection(false);
}
bool VUIClientRequest::HasClientLeft() {
    return clientRequest != nullptr && !clientRequest->isThere_();
}
bool VUI_HasTreeClient() { return QEVVmdb_GetNumConnections("ui") != 0; }

VUIGuestGoesOn::VUIGuestGoesOn() {
    // Until the power-on is complete, there is no guest to go on, and the locks guard what is being
    // set up.
    if (PowerCycle_GetState().phase != PowerPhase::On) {
        return;
    }
    deviceLock_.emplace(Device_GetDefaultLock());
    vmLock_.emplace(VM_GetLock());
    if (VThread_CurID() == qevThreadID) {
        guestGoesOn = true;
    }
}

VUIGuestGoesOn::~VUIGuestGoesOn() {
    if (VThread_CurID() == qevThreadID) {
        guestGoesOn = false;
    }
}

void VUI_EndQuestions(VUIEnd end) { EndPending(end); }

VUIUrgentRequest::VUIUrgentRequest(VUIEnd end) : end_(end) {
    ++CountOf(end_);
    EndPending(end_);
}
VUIUrgentRequest::~VUIUrgentRequest() { --CountOf(end_); }

bool VUI_IsEndingForPowerOff() { return GetCurrentEnd() == VUIEnd::PowerOff; }

int VUI_AddStatusMessage(const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const std::string text = Msg_VFormatLocalized(message, arguments);
    va_end(arguments);
    const int id = nextStatusMessageId++;
    if (statusMessages.size() == kMaxStatusMessages) {
        Warning("VUI: Status message list overflow.\n");
    } else {
        statusMessages.push_back(id);
    }
    QEVVmdb_AddStatusMessage(text, id);
    return id;
}

void VUI_ReplaceStatusMessage(int id, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const std::string text = Msg_VFormatLocalized(message, arguments);
    va_end(arguments);
    if (std::ranges::find(statusMessages, id) == statusMessages.end()) {
        Warning("VUI: Replacing non-existent status message %d\n", id);
    }
    QEVVmdb_AddStatusMessage(text, id);
}

void VUI_RemoveStatusMessage(int id) {
    if (std::erase(statusMessages, id) == 0) {
        Warning("VUI: Removing non-existent status message %d\n", id);
    } else {
        QEVVmdb_RemoveStatusMessage(id);
    }
}

void VUIConnectDevice(const std::string& name, bool connect) {
    if (AppState_Get(AppStateVariable::Power) == APPSTATE_POWERED_ON) {
        Device_ConnectByName(name, connect);
    } else {
        Warning("Connect/disconnect requested ignored for powered off virtual machine.\n");
    }
}

void VUIPublishConfig() { QEVVmdb_LoadConfig(); }

void QEV_PublishToolsVersionStatus(bool installable, int status) {
    if (!ConfigDB_GetBool(false, "tools.statusMsgs.disable")) {
        QEVVmdb_SetToolsVersionStatus(installable, status);
    }
}

INIT_ROW(11, "VUI", VUI_Init, nullptr);
