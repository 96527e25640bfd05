// Questions that are open, in this order: what they are, who has to wait for them, what answers one
// in its reader's place, and the loop that waits.
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/memUtil.h"
#include "lib/poll/poll.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "lib/user/msgTerminal.h"
#include "qev/calls/automation.h"
#include "qev/calls/monitorCore.h"
#include "qev/calls/usb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/main/vuiInt.h"
#include "qev/operations/operations.h"
#include "qev/zorad/userMessages.h"
#include "qev/zorad/zoradTransport.h"

namespace {

constexpr size_t kMaxQuestions = 20;
constexpr size_t kMaxUnreadNews = 20;
constexpr int kWaitMs = 50;

// ---- What is open -------------------------------------------------------------------------------

VUIReader reader = VUIReader::Clients;  // of all questions

// When a question doesn't wait for its reader any longer.
class TimeOut {
  public:
    explicit TimeOut(VUIDialogType type) {
        const bool hasClients = ZoradTransport_ServerNumClients() != 0;
        isEnabled_ =
            ConfigDB_NotSet("vui.timeout") ? hasClients : ConfigDB_GetBool(false, "vui.timeout");
        limitUs_ = type == VUIDialogType::Hint ? ConfigDB_GetInt64(kDefaultUs, "vui.timeoutUS.hint")
                   : type == VUIDialogType::Post || hasClients
                       ? ConfigDB_GetInt64(kDefaultUs, "vui.timeoutUS.post")
                       : ConfigDB_GetInt64(kNever, "vui.timeoutUS.question");
    }
    bool IsOver() const {
        const uint64_t elapsedUs = (Hostinfo_MonotonicTimeNS() - startNs_) / 1000;
        return isEnabled_ && static_cast<uint64_t>(limitUs_) < elapsedUs;
    }

  private:
    static constexpr int64_t kDefaultUs = 240'000'000;
    static constexpr int64_t kNever = -1;

    const uint64_t startNs_ = Hostinfo_MonotonicTimeNS();
    bool isEnabled_;
    int64_t limitUs_;
};

// What a thread asks for: set by the classes of the header while they live.
struct Occasion {
    const VUIClientRequest* request = nullptr;  // the innermost one
    bool guestGoesOn = false;
};
thread_local Occasion occasion;

// A question, a hint or a piece of news that somebody waits for.
struct Question {
    VUIDialogType type;
    bool isNews;                      // there is nothing to decide
    int answer;                       // until there is one: the default
    int cancelAnswer;                 // what it answers to a power-off
    const VUIClientRequest* request;  // that has caused it; null for the machine's own
    TimeOut timeOut{type};
    VThreadID thread = VThread_CurID();
    int id = 0;
};

// Guards the questions and the next id; never held during a call to clients.
MXUserExclLock* VuiLock() {
    static MXUserExclLock* lock = nullptr;
    return MXUser_GetOrCreateExclLock(&lock, "vuiLock", kLeafRank);
}
std::vector<Question*> questions;  // those without an answer, on the stacks of those who wait
int nextId = 0;
std::atomic<int> idOnTerminal = 0;  // of the question that was printed last
std::deque<int> unreadNews;         // nobody waits for them; oldest first

int TakeId() {
    const ExclLockScope lock(VuiLock());
    return nextId++;
}

std::vector<Question> CopyQuestions() {
    const ExclLockScope lock(VuiLock());
    std::vector<Question> copies;
    for (const Question* question : questions) {
        copies.push_back(*question);
    }
    return copies;
}

bool Open(Question* question) {
    const ExclLockScope lock(VuiLock());
    if (questions.size() == kMaxQuestions) {
        return false;
    }
    question->id = nextId++;
    questions.push_back(question);
    return true;
}

// Without an answer, it keeps the default. False when nobody waits for it.
bool Close(int id, std::optional<int> answer) {
    {
        const ExclLockScope lock(VuiLock());
        const auto found = std::ranges::find(questions, id, &Question::id);
        if (found == questions.end()) {
            return false;
        }
        (*found)->answer = answer.value_or((*found)->answer);
        questions.erase(found);
    }
    Poll_NotifyChange(PollMaskPump);  // whoever waits may do so on another thread
    return true;
}

// Whoever has asked on the terminal goes on with his answer. Clients' answers take effect together:
// a callback that runs while one waits may ask, too, and all go on when nothing is open.
bool IsOver(const Question& question) {
    const ExclLockScope lock(VuiLock());
    return reader == VUIReader::Terminal ? std::ranges::count(questions, &question) == 0
                                         : questions.empty();
}

void Show(VUIDialogType type, int detail, const MsgList& messages, const char* const* buttons,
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

// ---- Who has to wait ----------------------------------------------------------------------------

// Others wait for the user's answer.
class OthersWait {
  public:
    explicit OthersWait(const Question& question) : isNews_(question.isNews) {
        if (!isNews_) {
            Operations_NoteQuestion(true);
        }
        if (reader == VUIReader::Clients) {
            VMAutomation_OpenUIDialog(true);
            Usbg_NotifyAutoConnectEvent(USBG_DIALOG_OPENED);
        }
    }
    ~OthersWait() {
        if (reader == VUIReader::Clients) {
            Usbg_NotifyAutoConnectEvent(USBG_DIALOG_CLOSED);
            VMAutomation_CloseUIDialog(true);
        }
        if (!isNews_) {
            Operations_NoteQuestion(false);
        }
    }
    OthersWait(const OthersWait&) = delete;
    OthersWait& operator=(const OthersWait&) = delete;

  private:
    const bool isNews_;
};

// ---- What answers in the reader's place ---------------------------------------------------------

std::atomic<int> urgentRequests[2] = {};  // VUIUrgentRequest that live, by their VUIEnd

std::atomic<int>& CountOf(VUIEnd end) { return urgentRequests[static_cast<int>(end)]; }

// What a question on this thread has to give way to.
std::optional<VUIEnd> GetCurrentEnd() {
    if (PowerCycle_IsPowerOffAwaited() || CountOf(VUIEnd::PowerOff) > 0) {
        return VUIEnd::PowerOff;
    }
    // The virtual CPUs of a machine that restarts have to stop.
    const bool hasToStop =
        PowerCycle_GetState().phase == PowerPhase::Restarting && QEV_GetCurrentVCPU() >= 0;
    return hasToStop || CountOf(VUIEnd::Suspend) > 0 ? std::optional(VUIEnd::Suspend)
                                                     : std::nullopt;
}

void GiveWay(VUIEnd end) {
    // A machine that restarts has to come back before it can power off.
    const bool cancels =
        end == VUIEnd::PowerOff && PowerCycle_GetState().phase != PowerPhase::Restarting;
    for (const Question& question : CopyQuestions()) {
        if (!question.isNews) {
            Log("VUI ending dialog %d\n", question.id);
            VUIDialogReply(question.id, cancels ? question.cancelAnswer : question.answer,
                           VUIReplySource::Process);
        } else if (Close(question.id, std::nullopt)) {
            KeepUnread(question.id);
        }
    }
}

// Those of this thread whose client has left, or that nobody needs any more.
void Withdraw() {
    for (const Question& question : CopyQuestions()) {
        if (question.thread != VThread_CurID() || question.request == nullptr ||
            question.request->IsThere()) {
            continue;
        }
        Log("VUI withdrawing dialog %d: nobody needs its answer any more\n", question.id);
        VUIDialogReply(question.id, question.answer, VUIReplySource::Process);
    }
}

// Of clients that have gone, or take too long.
void AnswerForClients() {
    const bool noClient = VUINoConnection(false);
    const bool noReader = noClient || !VUIHasUserInterface();
    if (noClient) {
        Log("%s: found 0 vmdb ui connections; canceling dialogs\n", "VUIDialogDequeue");
    }
    for (const Question& question : CopyQuestions()) {
        const bool isOverdue = question.timeOut.IsOver();
        if (isOverdue) {
            Log("Timing out dialog %d\n", question.id);
        }
        if (isOverdue || (question.isNews ? noReader : noClient)) {
            VUIDialogReply(question.id, question.answer, VUIReplySource::Process);
        }
    }
}

// ---- Waiting for the answer ---------------------------------------------------------------------

// How a question looks on the terminal.
struct TerminalText {
    std::vector<std::string> labels;
    std::string text;
};

// What has been typed. Shows the question before, unless a later one has the terminal.
std::optional<unsigned> ReadTerminal(const Question& question, const TerminalText& shown,
                                     int waitMs) {
    bool isLatest, isShown;
    unsigned defaultAnswer;
    {
        const ExclLockScope lock(VuiLock());
        isLatest = !questions.empty() && questions.back() == &question;
        isShown = isLatest && idOnTerminal.exchange(question.id) == question.id;
        defaultAnswer = static_cast<unsigned>(question.answer);
    }
    if (!isLatest) {
        Util_SleepUsec(waitMs * 1000);
        return std::nullopt;
    }
    if (!isShown) {
        MsgTerminalAsk(shown.labels, shown.text);
    }
    // Where the input has ended, nobody is there but perhaps the client that has caused the
    // question.
    const bool awaitsClient = question.request != nullptr && question.request->IsThere() &&
                              !VUINoConnection(false) && !question.timeOut.IsOver();
    return MsgTerminalTakeAnswer(
        shown.labels.size(), awaitsClient ? std::nullopt : std::optional(defaultAnswer), waitMs);
}

// True when that has brought the answer.
bool WaitAtTerminal(const Question& question, const TerminalText& shown,
                    const VUIGuestWait& guest) {
    if (IsOver(question)) {  // since the loop has looked
        return false;
    }
    const auto answer = ReadTerminal(question, shown, guest.IsServed() ? 0 : kWaitMs);
    if (answer && !IsOver(question)) {
        return VUIDialogReply(question.id, static_cast<int>(*answer), VUIReplySource::Process);
    }
    if (guest.IsServed()) {
        VUIGuestWait::Serve(kWaitMs);
    }
    QEVVmdb_PumpPoll(false);
    return false;
}

void WaitForClients(const VUIGuestWait& guest) {
    if (guest.IsServed()) {
        VUIGuestWait::Serve(kWaitMs);
    }
    QEVVmdb_PumpPoll(!guest.IsServed());
    AnswerForClients();
}

int CancelAnswer(const char* const* buttons, int defaultAnswer) {
    for (int i = 0; buttons != nullptr && buttons[i] != nullptr; i++) {
        if (Msg_CompareButton(buttons, static_cast<unsigned>(i), "Cancel") == 0) {
            return i;
        }
    }
    return defaultAnswer;
}

bool IsNews(VUIDialogType type, int detail) {
    return type == VUIDialogType::Post ||
           (type == VUIDialogType::Hint && detail == static_cast<int>(MsgHintType::Ok));
}

}  // namespace

VUIGuestWait::VUIGuestWait()
    : isServed_(VThread_CurID() == qevThreadID && occasion.guestGoesOn),
      isPaused_(!isServed_ && theCurrentVM != nullptr) {
    if (isPaused_) {
        MonitorLoop_Pause(true);
    }
}
VUIGuestWait::~VUIGuestWait() {
    if (isPaused_) {
        MonitorLoop_Pause(false);
    }
}
void VUIGuestWait::Serve(int timeoutMs) {
    Poll_LoopTimeout(false, nullptr, PollClassGuest, static_cast<uint32_t>(timeoutMs) * 1000);
}

void VUIStartQuestions(VUIReader ofAll) {
    // Clients that outlive a process tell its dialogs from those of the next one.
    constexpr uint64_t kTenthOfSecondNs = 100'000'000;
    const ExclLockScope lock(VuiLock());
    reader = ofAll;
    nextId = static_cast<int>(Hostinfo_MonotonicTimeNS() / kTenthOfSecondNs & 0x3fffffff);
}

bool VUIHasUserInterface() {
    return QEVVmdb_IsPrimaryInstance() &&
           (QEVVmdb_GetNumConnections("ui") != 0 || ZoradTransport_ServerNumUIClients() != 0);
}

void VUIShowUnread(VUIDialogType type, int detail, const MsgList& messages) {
    const int id = TakeId();
    Show(type, detail, messages, nullptr, id);
    KeepUnread(id);
}

int VUIAsk(VUIDialogType type, int detail, const MsgList& messages, const char* const* buttons,
           int defaultAnswer, const VUIGuestWait& guest) {
    Question question = {.type = type,
                         .isNews = IsNews(type, detail),
                         .answer = defaultAnswer,
                         .cancelAnswer = CancelAnswer(buttons, defaultAnswer),
                         .request = occasion.request};
    if (!Open(&question)) {
        Warning("Too many concurrent dialogs.\n");
        return defaultAnswer;
    }
    const Occasion own = std::exchange(occasion, {});  // callbacks ask for something else
    const OthersWait others(question);
    Show(type, detail, messages, type == VUIDialogType::Question ? buttons : nullptr, question.id);
    TerminalText shown = {.labels = {}, .text = Msg_ListToString(messages)};
    for (const char* const* button = buttons; button != nullptr && *button != nullptr; ++button) {
        shown.labels.push_back(Msg_LocalizeString(*button));
    }
    bool isTyped = false;
    while (!IsOver(question)) {
        if (const std::optional<VUIEnd> end = GetCurrentEnd()) {
            GiveWay(*end);
        }
        Withdraw();
        if (reader == VUIReader::Terminal) {
            isTyped = WaitAtTerminal(question, shown, guest);
        } else {
            WaitForClients(guest);
        }
    }
    if (!isTyped && question.id == idOnTerminal) {
        MsgTerminalWrite(
            STDOUT_FILENO,
            Msg_LocalizeString("@&!*@*@(msg.vui.withdrawn)\nNo answer is needed any more.\n"));
    }
    occasion = own;
    return question.answer;
}

void VUIPurgeQuestions() {
    for (const Question& question : CopyQuestions()) {
        Log("VUI purging dialog %d\n", question.id);
        VUIDialogReply(question.id, 0, VUIReplySource::Client);
    }
}

bool VUINoConnection(bool dialog) {
    return (dialog && !QEVVmdb_IsPrimaryInstance()) ||
           (QEVVmdb_GetNumConnections("ui") == 0 && ZoradTransport_ServerNumClients() == 0);
}

bool VUIDialogReply(int id, int answer, VUIReplySource source) {
    if (source == VUIReplySource::Process) {
        Zorad_MessageDismiss(id, answer);
    }
    QEVVmdb_DialogReply(id, answer);
    return Close(id, answer);
}

VUIClientRequest::VUIClientRequest(std::function<bool()> isThere)
    : isThere_(std::move(isThere)), outer_(std::exchange(occasion.request, this)) {}
VUIClientRequest::~VUIClientRequest() { occasion.request = outer_; }
bool VUI_HasTreeClient() { return QEVVmdb_GetNumConnections("ui") != 0; }

VUIGuestGoesOn::VUIGuestGoesOn() {
    // Until the power-on is complete, there is no guest to go on, and the locks guard what is being
    // set up.
    if (PowerCycle_GetState().phase != PowerPhase::On) {
        return;
    }
    deviceLock_.emplace(Device_GetDefaultLock());
    vmLock_.emplace(VM_GetLock());
    occasion.guestGoesOn = true;
}
VUIGuestGoesOn::~VUIGuestGoesOn() { occasion.guestGoesOn = false; }

void VUI_EndQuestions(VUIEnd end) { GiveWay(end); }

VUIUrgentRequest::VUIUrgentRequest(VUIEnd end) : end_(end) {
    ++CountOf(end_);
    GiveWay(end_);
}
VUIUrgentRequest::~VUIUrgentRequest() { --CountOf(end_); }

bool VUI_IsEndingForPowerOff() { return GetCurrentEnd() == VUIEnd::PowerOff; }
