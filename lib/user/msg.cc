// Pending messages, and how they and questions, hints and progress reach the user.
//
// Translations are defined in lib/msgLocale, the terminal's user interface in msgConsole.cc.
#include "lib/user/msg.h"

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/panic/panicSupport.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"
#include "lib/user/msgInt.h"

#include <strings.h>

#include <iterator>
#include <utility>

// Titles by the value of MsgSeverity. The message ID stands in parentheses before the English
// text.
const char* const Msg_Severities[5] = {
    "@&!*@*@(msg.msg.info)Information",
    "@&!*@*@(msg.msg.info)Information",
    "@&!*@*@(msg.msg.warning)Warning",
    "@&!*@*@(msg.msg.error)Error",
    "@&!*@*@(msg.msg.configEditor)Configuration editor",
};

// Each button list ends with a null pointer, at which IsAnswered and Ask stop. A button's position
// is its answer, here 0 for OK.
const char* const Msg_OKButtons[] = {"@&!*@*@(button.ok)OK", nullptr};
const char* const Msg_OKCancelButtons[] = {"@&!*@*@(button.ok)OK", "@&!*@*@(button.cancel)Cancel",
                                           nullptr};
const char* const Msg_RetryAbortButtons[] = {"@&!*@*@(button.retry)_Retry",
                                             "@&!*@*@(button.abort)Cancel", nullptr};
const char* const Msg_YesNoButtons[] = {"@&!*@*@(button.yes)_Yes", "@&!*@*@(button.no)_No",
                                        nullptr};

// Creates the lock on the first call, so there is no set-up order to keep. It guards
// processCallbacks, which the functions here copy out, so that they don't hold the lock while a
// callback runs.
MXUserRecLock* MsgLock() {
    static MXUserRecLock* lock;
    return MXUser_GetOrCreateRecLock(&lock, "msgLock", 0xfeffffff);
}

const char* MsgTitle(MsgSeverity severity) {
    // A negative value becomes a huge index, so one comparison catches it along with values past
    // the end. Both get the title of entry 0.
    const size_t index = static_cast<size_t>(severity);
    return MsgFmt_English(Msg_Severities[index < std::size(Msg_Severities) ? index : 0]);
}

namespace {

constexpr size_t MAX_BUTTONS = 9;

MsgCallbacks processCallbacks = msgConsoleCallbacks;  // guarded by msgLock

// Each thread collects its own messages and may have its own callbacks, so neither needs the lock.
struct ThreadState {
    MsgList pending;  // oldest first
    MsgCallbacks callbacks = {};
};

thread_local ThreadState threadState;

// A null replacement keeps what is there. A thread therefore can't switch off a callback of the
// process by leaving it null.
template <typename Function>
void Override(Function** slot, Function* replacement) {
    if (replacement != nullptr) {
        *slot = replacement;
    }
}

// What the calling thread's messages go to.
MsgCallbacks EffectiveCallbacks() {
    // Merged field by field: a thread that sets only `post` still asks through the process's
    // `question`. The text and list forms are separate fields, so a thread's `post` doesn't
    // displace a `postList` of the process, and both get the message. panicHook isn't merged;
    // Msg_PanicReport takes it from the process.
    MsgCallbacks callbacks = Msg_GetCallbacks();
    const MsgCallbacks& own = threadState.callbacks;
    Override(&callbacks.post, own.post);
    Override(&callbacks.question, own.question);
    Override(&callbacks.progress, own.progress);
    Override(&callbacks.hint, own.hint);
    Override(&callbacks.lazyProgressStart, own.lazyProgressStart);
    Override(&callbacks.lazyProgress, own.lazyProgress);
    Override(&callbacks.lazyProgressEnd, own.lazyProgressEnd);
    Override(&callbacks.postList, own.postList);
    Override(&callbacks.questionList, own.questionList);
    Override(&callbacks.progressList, own.progressList);
    Override(&callbacks.hintList, own.hintList);
    Override(&callbacks.lazyProgressStartList, own.lazyProgressStartList);
    Override(&callbacks.postHook, own.postHook);
    return callbacks;
}

// Moves the messages over without copying them, in the order they have in `one`, so the caller has
// to bring them oldest first.
void AppendPending(MsgList&& one) {
    std::list<MsgList_Message>& pending = threadState.pending.messages;
    pending.splice(pending.end(), one.messages);
}

void LogList(const char* label, const char* title, const MsgList& list) {
    // The space is left out without a title: "Msg_Post: Error" but "Msg_Reset:".
    Log("%s:%s%s\n", label, *title != '\0' ? " " : "", title);
    MsgList_Log(list);
    Log("----------------------------------------\n");
}

// Msg_HintMsgList needs the difference: a configured key counts as the user's reply, the default
// as a hint that wasn't shown. Post and MsgQuestion just compare with No.
enum class Answered {
    No,
    ByDefault,  // "msg.autoAnswer"
    ByKey,      // "answer.ID"
};

// The key for this one message goes before the general setting. With Msg_YesNoButtons, "answer.ID"
// set to "no" matches "_No" and gives 1; a text that matches no button is passed over, and
// msg.autoAnswer decides. `*answer` is set unless the result is No. `defaultButton` has to be the
// index of a button in the list.
Answered IsAnswered(const char* const* buttons, unsigned defaultButton, const char* id,
                    unsigned* answer) {
    if (const auto configured = ConfigDB_GetString(nullptr, "answer.%s", id)) {
        for (unsigned i = 0; buttons[i] != nullptr; i++) {
            if (Msg_CompareButton(buttons, i, configured->c_str()) == 0) {
                Log("%s: Using config default '%s' as the answer for '%s'\n", "MsgIsAnswered",
                    configured->c_str(), id);
                *answer = i;
                return Answered::ByKey;
            }
        }
    }
    if (ConfigDB_GetBool(false, "msg.autoAnswer")) {
        Log("%s: Using builtin default '%s' as the answer for '%s'\n", "MsgIsAnswered",
            Msg_LocalizeString(buttons[defaultButton]).c_str(), id);
        *answer = defaultButton;
        return Answered::ByDefault;
    }
    return Answered::No;
}

void Post(MsgSeverity severity, const std::string& id, const MsgList& list) {
    const MsgCallbacks callbacks = EffectiveCallbacks();
    LogList("Msg_Post", MsgTitle(severity), list);
    // Log and hook come before the filters below, so they also get messages that the configuration
    // keeps from the user.
    if (callbacks.postHook != nullptr) {
        callbacks.postHook(severity, list);
    }
    unsigned answer;
    // OK is the one button of a post, so the answer itself doesn't matter, just that there is one.
    if (IsAnswered(Msg_OKButtons, 0, id.c_str(), &answer) != Answered::No) {
        return;
    }
    // Errors pass this filter. Anything less goes to Warning instead of the user, or nowhere
    // beyond the log above when msg.noOKnoWarning is set as well.
    if (severity != MsgSeverity::Error && ConfigDB_GetBool(false, "msg.noOK")) {
        if (!ConfigDB_GetBool(false, "msg.noOKnoWarning")) {
            std::string text = Msg_ListToString(list);
            // The format brings its own newline, so the last character of the text is dropped.
            // That needs a text that isn't empty; Msg_Post comes here only with a message in the
            // list.
            text.pop_back();
            Warning("MSG: %s\n", text.c_str());
        }
        return;
    }
    if (callbacks.postList != nullptr) {
        callbacks.postList(severity, list);
    }
    if (callbacks.post != nullptr) {
        callbacks.post(severity, id.c_str(), Msg_ListToString(list));
    }
}

// Asks once, and once more after an invalid answer.
template <typename Ask>
unsigned AskTwice(size_t count, Ask ask) {
    unsigned reply = ask();
    // With two buttons 0 and 1 are valid, and a 2 asks again. The second reply is returned
    // unchecked, since Ask checks the result once more.
    if (reply >= count) {
        Log("%s: Invalid reply: %u (max = %u). Reposting question.\n", "MsgQuestion", reply,
            static_cast<unsigned>(count) - 1);
        reply = ask();
    }
    return reply;
}

unsigned Ask(const char* const* buttons, unsigned defaultButton, const char* id,
             const MsgList& list) {
    // Counts up to the null pointer, but no further than MAX_BUTTONS; buttons beyond that are not
    // valid replies.
    size_t count = 0;
    while (count < MAX_BUTTONS && buttons[count] != nullptr) {
        count++;
    }
    const MsgCallbacks callbacks = EffectiveCallbacks();
    // The count is at most MAX_BUTTONS, so this start value is an invalid reply for every list.
    // Without a question callback it stays, and the check at the end picks the default.
    unsigned reply = MAX_BUTTONS;
    if (callbacks.question != nullptr) {
        std::vector<std::string> labels;
        for (size_t i = 0; i < count; i++) {
            labels.push_back(Msg_LocalizeString(buttons[i]));
        }
        const std::string text = Msg_ListToString(list);
        reply =
            AskTwice(count, [&] { return callbacks.question(labels, defaultButton, id, text); });
    }
    // Comes second, so its reply replaces that of `question` when both are set.
    if (callbacks.questionList != nullptr) {
        reply =
            AskTwice(count, [&] { return callbacks.questionList(buttons, defaultButton, list); });
    }
    if (reply >= count) {
        Log("%s: Invalid reply: %u (max = %u).  Using default value.\n", "MsgQuestion", reply,
            static_cast<unsigned>(count) - 1);
        reply = defaultButton;
    }
    return reply;
}

// Returns whether the user wants to cancel. Without a message the text form gets a null ID and an
// empty text, the list form a null pointer. When both are set, the list form's answer counts.
bool ReportProgress(int percent, bool cancellable, const MsgList* message) {
    const MsgCallbacks callbacks = EffectiveCallbacks();
    bool cancel = false;
    if (callbacks.progress != nullptr) {
        cancel = message != nullptr
                     ? callbacks.progress(MsgList_GetMsgID(*message), Msg_ListToString(*message),
                                          percent, cancellable)
                     : callbacks.progress(nullptr, "", percent, cancellable);
    }
    if (callbacks.progressList != nullptr) {
        cancel = callbacks.progressList(message, percent, cancellable);
    }
    return cancel;
}

bool ReportLazyProgress(void* handle, bool cancellable, int percent, const char* id,
                        const std::string& text) {
    const MsgCallbacks callbacks = EffectiveCallbacks();
    // The handle is null when no start callback gave one. The report then does nothing and doesn't
    // ask to cancel, so callers needn't check the handle themselves.
    return handle != nullptr && callbacks.lazyProgress != nullptr &&
           callbacks.lazyProgress(handle, id, text, cancellable, percent);
}

}  // namespace

// --- Pending messages ---

void Msg_VAppend(const char* message, va_list arguments) {
    AppendPending(MsgList_VCreate(message, arguments));
}

void Msg_AppendFormatted(const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    Msg_VAppend(message, arguments);
    va_end(arguments);
}

void Msg_AppendString(std::string_view message) { AppendPending(MsgList_CreateStr(message)); }

void Msg_AppendMsgList(const MsgList& list) {
    MsgList copy = list;
    // Pending messages stand oldest first, while a list passed in is taken to have its newest
    // first. The copy is turned around for that: C, B, A is appended as A, B, C.
    copy.messages.reverse();
    AppendPending(std::move(copy));
}

bool Msg_HasPending() { return MsgList_HasMsg(threadState.pending); }

void Msg_Reset(bool log) {
    // The messages are dropped in either case; `log` just decides whether they leave a trace.
    const MsgList list = Msg_TakeList();
    if (log && MsgList_HasMsg(list)) {
        LogList("Msg_Reset", "", list);
    }
}

// Leaves the pending list empty before the caller works with the messages, so what a callback
// appends meanwhile starts a new list.
MsgList Msg_TakeList() { return std::exchange(threadState.pending, {}); }

// A reference to the calling thread's own list: later appends and a reset show through it, and it
// ends with the thread.
const MsgList& Msg_PeekList() { return threadState.pending; }

std::string Msg_PendingText() { return Msg_ListToString(threadState.pending); }

std::string Msg_TakeText() { return Msg_ListToString(Msg_TakeList()); }

void Msg_TakeAndLog() { MsgList_Log(Msg_TakeList()); }

// --- Telling and asking ---

void Msg_Post(MsgSeverity severity, const char* id) {
    // Does nothing when no message is pending. Without an ID the newest message, at the back,
    // lends its own, and "answer.ID" is looked up under that.
    const MsgList list = Msg_TakeList();
    if (MsgList_HasMsg(list)) {
        Post(severity, id != nullptr ? id : list.messages.back().id, list);
    }
}

void Msg_AppendAndPost(MsgSeverity severity, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    Msg_VAppend(message, arguments);
    va_end(arguments);
    Msg_Post(severity);
}

void Msg_PostMsgList(MsgSeverity severity, const MsgList& list) {
    // Takes the way through the pending list, so messages that were waiting already are posted
    // along, ahead of these.
    Msg_AppendMsgList(list);
    Msg_Post(severity);
}

// Messages that are pending become part of the question and stand before it, so a caller can
// append explanations first. They are used up even when the configuration answers.
unsigned MsgQuestion(const char* const* buttons, unsigned defaultButton, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    Msg_VAppend(message, arguments);
    va_end(arguments);
    const MsgList list = Msg_TakeList();
    // The question was appended last, so its ID is at the back. The pointer stays valid because
    // `list` isn't changed until the function returns.
    const char* id = list.messages.back().id.c_str();
    LogList("Msg_Question", "", list);

    unsigned reply;
    if (IsAnswered(buttons, defaultButton, id, &reply) == Answered::No) {
        reply = Ask(buttons, defaultButton, id, list);
    }
    Log("%s: %s reply=%d\n", "MsgQuestion", id, static_cast<int>(reply));
    return reply;
}

MsgHintAnswer Msg_HintMsgList(MsgHintType type, const MsgList& list) {
    const char* id = MsgList_GetMsgID(list);
    // An empty list has no ID and nothing to show. Unlike posts and questions, a hint leaves the
    // pending messages alone.
    if (id == nullptr) {
        return MsgHintAnswer::NotShown;
    }
    Log("%s: %s\n%s---------------------------------------\n", "MsgHint", id,
        MsgList_MessageToString(list.messages.front()).c_str());

    unsigned answer;
    switch (IsAnswered(type == MsgHintType::OkCancel ? Msg_OKCancelButtons : Msg_OKButtons, 0, id,
                       &answer)) {
        case Answered::ByKey:
            // The cast needs MsgHintAnswer to number its answers like the buttons: 0 for OK and 1
            // for Cancel.
            return static_cast<MsgHintAnswer>(answer);
        case Answered::ByDefault:
            // An automatic default isn't passed off as the user's OK.
            return MsgHintAnswer::NotShown;
        case Answered::No:
            break;
    }
    if (ConfigDB_GetBool(false, "msg.noOK")) {
        Log("%s: Not showing hint %s (%s).\n", "MsgHint", id, "msg.noOK");
        return MsgHintAnswer::NotShown;
    }
    const MsgCallbacks callbacks = EffectiveCallbacks();
    MsgHintAnswer result = MsgHintAnswer::NotShown;
    if (callbacks.hint != nullptr) {
        result = callbacks.hint(type, id, Msg_ListToString(list));
    }
    // Comes second, so its answer replaces that of `hint` when both are set.
    if (callbacks.hintList != nullptr) {
        result = callbacks.hintList(type, list);
    }
    return result;
}

MsgHintAnswer Msg_Hint(MsgHintType type, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const MsgList list = MsgList_VCreate(message, arguments);
    va_end(arguments);
    return Msg_HintMsgList(type, list);
}

// Returns 0 for a match, like strcasecmp. It compares with the English label, so a configured
// answer works in any language. Underscores are dropped on both sides: "yes" and "_YES" both match
// "_Yes".
int Msg_CompareButton(const char* const* buttons, unsigned index, const char* name) {
    std::string label = MsgFmt_English(buttons[index]);
    std::string wanted = name;
    std::erase(label, '_');
    std::erase(wanted, '_');
    return strcasecmp(label.c_str(), wanted.c_str());
}

// --- Progress ---

bool Msg_Progress(int percent, bool cancellable) {
    return ReportProgress(percent, cancellable, nullptr);
}

bool Msg_Progress(int percent, bool cancellable, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const MsgList list = MsgList_VCreate(message, arguments);
    va_end(arguments);
    return ReportProgress(percent, cancellable, &list);
}

bool Msg_ProgressScaled(int percent, int step, int steps, bool cancellable) {
    // Without steps there is nothing to scale, and the division below would be by zero.
    if (steps == 0) {
        return Msg_Progress(percent, cancellable);
    }
    if (percent == 101 || percent == -1) {  // a step's begin and end are not the task's
        return false;
    }
    // Steps count from 0, and the end of one is the begin of the next, so the ranges join without
    // gaps in spite of rounding. Step 1 of 3 covers 33 to 66, and 50 percent of it gives 33 + 33 *
    // 50 / 100 = 49. The last step ends at exactly 100.
    const int begin = step * 100 / steps;
    const int end = (step * 100 + 100) / steps;
    return Msg_Progress(begin + (end - begin) * percent / 100, cancellable);
}

void* Msg_LazyProgressStart(bool cancellable, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const MsgList list = MsgList_VCreate(message, arguments);
    va_end(arguments);
    const MsgCallbacks callbacks = EffectiveCallbacks();
    // Stays null without a start callback, which turns the later calls with this handle into
    // no-ops. When both forms are set, the list form's handle is the one returned.
    void* handle = nullptr;
    if (callbacks.lazyProgressStart != nullptr) {
        handle = callbacks.lazyProgressStart(MsgList_GetMsgID(list), Msg_ListToString(list),
                                             cancellable);
    }
    if (callbacks.lazyProgressStartList != nullptr) {
        handle = callbacks.lazyProgressStartList(list);
    }
    return handle;
}

bool Msg_LazyProgress(void* handle, bool cancellable, int percent) {
    return ReportLazyProgress(handle, cancellable, percent, nullptr, "");
}

bool Msg_LazyProgress(void* handle, bool cancellable, int percent, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const MsgList list = MsgList_VCreate(message, arguments);
    va_end(arguments);
    return ReportLazyProgress(handle, cancellable, percent, MsgList_GetMsgID(list),
                              Msg_ListToString(list));
}

bool Msg_LazyProgressEnd(void* handle) {
    const MsgCallbacks callbacks = EffectiveCallbacks();
    return handle != nullptr && callbacks.lazyProgressEnd != nullptr &&
           callbacks.lazyProgressEnd(handle);
}

// --- Set-up ---

void Msg_SetCallbacks(const MsgCallbacks& callbacks) {
    RecLockScope lock(MsgLock());
    processCallbacks = callbacks;
}

MsgCallbacks Msg_GetCallbacks() {
    // Returns a copy made under the lock, so the caller can use it while another thread sets new
    // callbacks.
    RecLockScope lock(MsgLock());
    return processCallbacks;
}

void Msg_SetThreadCallbacks(const MsgCallbacks& callbacks) { threadState.callbacks = callbacks; }

MsgCallbacks Msg_GetThreadCallbacks() { return threadState.callbacks; }

// Drops the thread's pending messages unlogged, along with its callbacks; it then uses those of
// the process again.
void Msg_ExitThread() { threadState = {}; }

void Msg_Exit() {
    // Clears the state of the calling thread only. Other threads keep their messages and callbacks
    // until they call Msg_ExitThread themselves or end.
    Msg_ExitThread();
    Msg_SetCallbacks(msgConsoleCallbacks);
    MsgLocale_Exit();
}

void Msg_PanicReport(const char* format, ...) {
    if (!Panic_GetMsgPostOnPanic()) {
        return;
    }
    // The text goes through a buffer of fixed size on the stack, whose size is passed along as the
    // limit.
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    Str_Vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    // The report is put together from several appended pieces that go out as one post. Messages
    // already pending stand before it, with a newline to set them apart.
    Msg_AppendFormatted("@&!*@*@(msg.log.error.unrecoverable)%s%s unrecoverable error: (%s)\n%s",
                        Msg_HasPending() ? "\n" : "", ProductState_GetName(), VThread_CurName(),
                        text);
    const std::string logFile = Log_GetFileName();
    if (!logFile.empty()) {
        Msg_AppendFormatted("@&!*@*@(msg.panic.haveLog)A log file is available in \"%s\".  ",
                            logFile.c_str());
    }
    Msg_AppendFormatted("@&!*@*@(msg.panic.requestSupport.withoutLog)You can request support.  ");
    if (ProductState_IsProduct(PRODUCT_DESKTOP)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.panic.requestSupport.moldrin.windowsOrLinux)\nTo collect data to submit "
            "to Zorvan support, choose \"Collect Support Data\" from the Help menu.\nYou can also "
            "run the \"trevask\" script in the Calvex folder directly.\n");
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.panic.requestSupport.moldrin.qev86)\nTo collect data to submit to Zorvan "
            "technical support, run \"trevask\".\n");
    }
    // Runs before the message is posted. The hook comes from the process's callbacks; one that a
    // thread has set for itself isn't looked at.
    if (const MsgCallbacks callbacks = Msg_GetCallbacks(); callbacks.panicHook != nullptr) {
        callbacks.panicHook();
    }
    // Posts all the pieces together. As an error the report isn't held back by msg.noOK, but its
    // ID is that of this last piece, so "answer.msg.panic.response" set to "OK" keeps it to the
    // log and the post hook.
    Msg_AppendAndPost(
        MsgSeverity::Error,
        "@&!*@*@(msg.panic.response)We will respond on the basis of your support entitlement.\n");
}
