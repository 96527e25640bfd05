// User messages: everything the process tells a person or asks one.
//
// Each thread has a list of pending messages. Code that finds an error appends a message to it and
// returns its failure; whoever can't pass the failure on posts what is pending:
//
//     Msg_AppendFormatted("@&!*@*@(msg.disk.gone)Disk \"%s\" has gone.\n", name);
//     ...
//     Msg_Post(MsgSeverity::Error);
//
// Messages are translated by the catalog of the user's locale, logged in English, answered without
// a person where the configuration says so ("answer.ID", "msg.autoAnswer", "msg.noOK"), and handed
// to the callbacks that the user interface has installed; until it has, to the console.
//
// Messages are message strings, "@&!*@*@(id)English format" (lib/user/msgFmt.h), written in the
// code. One that doesn't fit its arguments ends the process; a translation that doesn't is passed
// over.
//
// Any thread may call; "msgLock" guards what threads share and is never held during a callback.
// Posting, questions and hints block as long as the user interface takes.
#pragma once

#include "lib/user/msgList.h"

#include <cstdarg>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

enum class MsgSeverity : int {
    Info = 0,
    Notice = 1,  // shown like Info, but nobody waits until it has been read
    Warning = 2,
    Error = 3,  // shown even when "msg.noOK" silences messages
    ConfigEditor = 4,
};

enum class MsgHintType : int {
    Ok = 0,
    OkCancel = 1,
};

enum class MsgHintAnswer : int {
    Ok = 0,
    Cancel = 1,
    NotShown = 2,
};

// The titles of the severities, by number, as message strings.
extern const char* const Msg_Severities[5];

// Lists of buttons, ended by a null: message strings whose underscore marks the accelerator.
// Callers may bring their own; a question shows the first 9.
extern const char* const Msg_OKButtons[];
extern const char* const Msg_OKCancelButtons[];
extern const char* const Msg_RetryAbortButtons[];
extern const char* const Msg_YesNoButtons[];

// --- The calling thread's pending messages ---

void Msg_AppendFormatted(const char* message, ...) __attribute__((format(printf, 1, 2)));
void Msg_VAppend(const char* message, va_list arguments) __attribute__((format(printf, 1, 0)));
// Finished text, with or without an id in front.
void Msg_AppendString(std::string_view message);
// Copies a list that was built with MsgList_Append: its oldest message is appended first.
void Msg_AppendMsgList(const MsgList& list);

bool Msg_HasPending();
// Drops the pending messages, after writing them to the log when `log` is true.
void Msg_Reset(bool log);
// Takes the pending messages away. They read oldest first, unlike those of MsgList_Append.
MsgList Msg_TakeList();
const MsgList& Msg_PeekList();
// The pending messages as localised text; they stay pending.
std::string Msg_PendingText();
// The same, and they are gone afterwards: for log lines.
std::string Msg_TakeText();
void Msg_TakeAndLog();

// --- Telling and asking ---

// Shows all pending messages as one. `id` names them for "answer.ID" and the user interface; null
// takes that of the newest message. Does nothing when neither gives an id.
void Msg_Post(MsgSeverity severity, const char* id = nullptr);
void Msg_AppendAndPost(MsgSeverity severity, const char* message, ...)
    __attribute__((format(printf, 2, 3)));
// Appends a copy of the list and posts everything pending.
void Msg_PostMsgList(MsgSeverity severity, const MsgList& list);

// Asks with the pending messages and this one as text. Returns the index of the chosen button;
// the default one when nobody gives a valid answer.
unsigned MsgQuestion(const char* const* buttons, unsigned defaultButton, const char* message, ...)
    __attribute__((format(printf, 3, 4)));

MsgHintAnswer Msg_Hint(MsgHintType type, const char* message, ...)
    __attribute__((format(printf, 2, 3)));
MsgHintAnswer Msg_HintMsgList(MsgHintType type, const MsgList& list);

// --- Progress ---
//
// Percentages run from 0 to 100; -1 with a text opens an indicator, 101 ends it. The results are
// true when the user asked to cancel.

bool Msg_Progress(int percent, bool cancellable);
bool Msg_Progress(int percent, bool cancellable, const char* message, ...)
    __attribute__((format(printf, 3, 4)));
// Progress within step `step` (from 0) of `steps` equal ones, as part of the whole.
bool Msg_ProgressScaled(int percent, int step, int steps, bool cancellable);

// An indicator that the user interface shows only when the operation lasts. The handle is null
// when the user interface has none; the other two calls accept it.
void* Msg_LazyProgressStart(bool cancellable, const char* message, ...)
    __attribute__((format(printf, 2, 3)));
bool Msg_LazyProgress(void* handle, bool cancellable, int percent);
bool Msg_LazyProgress(void* handle, bool cancellable, int percent, const char* message, ...)
    __attribute__((format(printf, 4, 5)));
bool Msg_LazyProgressEnd(void* handle);

// --- Localised texts ---

// The catalog's text for the id, else the English text; nothing is formatted into it.
std::string Msg_LocalizeString(const char* message);
// The same for a message string, a copy of anything else; empty for null.
std::optional<std::string> Msg_LocalizeOrCopy(const char* text);
// Without the accelerator marks.
std::string Msg_LocalizeButtonLabel(const char* message);
std::string Msg_FormatLocalized(const char* message, ...) __attribute__((format(printf, 1, 2)));
std::string Msg_VFormatLocalized(const char* message, va_list arguments)
    __attribute__((format(printf, 1, 0)));
// Every message of the list, in its order, each ended by a newline.
std::string Msg_ListToString(const MsgList& list);
// 0 when the English label of the button is `name`, without regard to case and underscores; else
// the sign of the comparison.
int Msg_CompareButton(const char* const* buttons, unsigned index, const char* name);
// "1.5 KB"; bytes to terabytes.
std::string Msg_FormatByteSize(uint64_t bytes);

// --- Set-up ---

// Loads the catalog of a locale from DIRECTORY/messages/LOCALE/NAME.vmsg, or from the
// installation's library directory without a directory. A catalog that can't be loaded leaves the
// current one in place; a null locale goes back to English.
void Msg_SetLocaleEx(const char* locale, const std::string& name, const char* directory);
void Msg_SetLocale(const char* locale, const std::string& name);
// Adds the file's texts to the catalog, or makes it the catalog of `locale` when there is none.
bool Msg_LoadMessageFile(const char* locale, const char* path);
std::optional<std::string> Msg_GetLocale();

// The user interface. Any callback may be null. Texts are localised; lists carry the messages
// themselves for user interfaces that localise on their own side, and belong to the message layer.
// `id` is null where a progress call has no text. Callbacks run on the thread that posts or asks.
struct MsgCallbacks {
    void (*post)(MsgSeverity severity, const char* id, const std::string& text);
    // Returns the index of the chosen label. An invalid one is asked for again once.
    unsigned (*question)(std::span<const std::string> labels, unsigned defaultButton,
                         const char* id, const std::string& text);
    bool (*progress)(const char* id, const std::string& text, int percent, bool cancellable);
    MsgHintAnswer (*hint)(MsgHintType type, const char* id, const std::string& text);
    void* (*lazyProgressStart)(const char* id, const std::string& text, bool cancellable);
    bool (*lazyProgress)(void* handle, const char* id, const std::string& text, bool cancellable,
                         int percent);
    bool (*lazyProgressEnd)(void* handle);

    // Called after their text forms; a question, progress or hint takes the answer of the last.
    void (*postList)(MsgSeverity severity, const MsgList& list);
    unsigned (*questionList)(const char* const* buttons, unsigned defaultButton,
                             const MsgList& list);
    bool (*progressList)(const MsgList* message, int percent, bool cancellable);
    MsgHintAnswer (*hintList)(MsgHintType type, const MsgList& list);
    void* (*lazyProgressStartList)(const MsgList& message);

    // Before a panic is shown: ends dialogs that would stand in its way.
    void (*panicHook)();
    // Every post, also those that are answered without being shown.
    void (*postHook)(MsgSeverity severity, const MsgList& list);
};

void Msg_SetCallbacks(const MsgCallbacks& callbacks);
MsgCallbacks Msg_GetCallbacks();
// Callbacks of the calling thread that replace those of the process; null ones don't. The panic
// hook is always the process's.
void Msg_SetThreadCallbacks(const MsgCallbacks& callbacks);
MsgCallbacks Msg_GetThreadCallbacks();

// The thread is about to end: drops its pending messages and callbacks.
void Msg_ExitThread();
// Drops the catalog and the callbacks. The layer starts afresh when it is used again.
void Msg_Exit();

// Shows the user that the process is about to end. Called by Panic; does nothing when the panic
// settings keep panics from the user.
void Msg_PanicReport(const char* format, ...) __attribute__((format(printf, 1, 2)));
