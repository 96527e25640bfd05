// The user interface on the terminal. A standard input that has ended answers with the default.
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <utility>

#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msgInt.h"
#include "lib/user/msgTerminal.h"

namespace {

constexpr size_t kLongestLine = 1024;

thread_local std::string typedSoFar;  // of the answer to this thread's question

void Print(const std::string& text) { MsgTerminalWrite(STDOUT_FILENO, text); }

void PrintPrompt(size_t count) {
    Print(Msg_FormatLocalized("@&!*@*@(msg.msg.chooseNumber)Select a number from 0-%d: ",
                              static_cast<int>(count) - 1));
}

unsigned ChooseNumber(size_t count, unsigned defaultChoice) {
    PrintPrompt(count);
    std::optional<unsigned> answer;
    while (!answer) {
        answer = MsgTerminalTakeAnswer(count, defaultChoice, -1);
    }
    return *answer;
}

enum class Input { Line, NoneYet, Ended };

// Byte by byte, so that what follows the line stays for the next question.
Input ReadLine(std::string* line, int timeoutMs) {
    for (;;) {
        pollfd ready = {STDIN_FILENO, POLLIN, 0};
        if (poll(&ready, 1, timeoutMs) <= 0) {
            return Input::NoneYet;
        }
        char next;
        const ssize_t length = read(STDIN_FILENO, &next, 1);
        if (length < 0 && (errno == EINTR || errno == EAGAIN)) {
            return Input::NoneYet;
        }
        if (length <= 0) {
            return line->empty() ? Input::Ended : Input::Line;
        }
        // On a terminal that the guest has for its console, Enter is a carriage return.
        if (next == '\n' || next == '\r') {
            if (line->empty()) {
                continue;
            }
            return Input::Line;
        }
        if (line->size() < kLongestLine) {
            *line += next;
        }
    }
}

void PrintTitled(const char* title, const std::string& text) {
    Print(Str_AsprintfOrPanic("\n\n%s %s:\n%s\n", ProductState_GetName(),
                              Msg_LocalizeString(title).c_str(), text.c_str()));
}

void Post(MsgSeverity severity, const char*, const std::string& text) {
    MsgTerminalWrite(STDERR_FILENO, Str_AsprintfOrPanic("\n%s %s:\n%s\n", ProductState_GetName(),
                                                        MsgTitle(severity), text.c_str()));
}

void PrintQuestion(std::span<const std::string> labels, const std::string& text) {
    PrintTitled("@&!*@*@(msg.msg.question)Question", text);
    for (size_t i = 0; i < labels.size(); i++) {
        Print(Str_AsprintfOrPanic("%d) %s\n", static_cast<int>(i),
                                  Msg_LocalizeButtonLabel(labels[i].c_str()).c_str()));
    }
}

unsigned Question(std::span<const std::string> labels, unsigned defaultButton, const char*,
                  const std::string& text) {
    PrintQuestion(labels, text);
    return ChooseNumber(labels.size(), defaultButton);
}

// One less than the terminal is wide: a line that reaches its edge may go on below, where the next
// one can't be written over it.
int ProgressColumns() {
    constexpr int kMostColumns = 79;
    winsize size = {};
    return ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 0
               ? std::min(size.ws_col - 1, kMostColumns)
               : kMostColumns;
}

// A line that is written over and over, below what the guest may have on the terminal. A file or
// the host's journal, where nothing can be written over, gets one that tells only what has begun.
bool Progress(const char*, const std::string& text, int percent, bool) {
    static thread_local std::string title;
    if (percent < 0) {
        title = Str_AsprintfOrPanic("%.79s", text.c_str());
        title.resize(title.find_last_not_of('\n') + 1);
        Print("\n");
    }
    if (isatty(STDOUT_FILENO) == 0) {
        if (percent < 0) {
            Print(title + "\n");
        }
        return false;
    }
    const int columns = ProgressColumns();
    const int titleColumns = std::clamp(columns - static_cast<int>(strlen(" (100%)")), 0, 64);
    const std::string line = Str_AsprintfOrPanic("%.*s (%d%%)", titleColumns, title.c_str(),
                                                 std::clamp(percent, 0, 100));
    MsgTerminalRewriteLine(
        STDOUT_FILENO,
        Str_AsprintfOrPanic("%-*.*s%s", columns, columns, line.c_str(), percent > 100 ? "\n" : ""));
    return false;
}

MsgHintAnswer Hint(MsgHintType type, const char*, const std::string& text) {
    PrintTitled("@&!*@*@(msg.msg.hint)Hint", text);
    const char* const* buttons =
        type == MsgHintType::OkCancel ? Msg_OKCancelButtons : Msg_OKButtons;
    int count = 0;
    for (; buttons[count] != nullptr; count++) {
        Print(Str_AsprintfOrPanic("%d) %s\n", count,
                                  Msg_LocalizeButtonLabel(buttons[count]).c_str()));
    }
    return static_cast<MsgHintAnswer>(ChooseNumber(static_cast<size_t>(count), 0));
}

}  // namespace

void MsgTerminalAsk(std::span<const std::string> labels, const std::string& text) {
    typedSoFar.clear();
    PrintQuestion(labels, text);
    PrintPrompt(labels.size());
}

std::optional<unsigned> MsgTerminalTakeAnswer(size_t count, std::optional<unsigned> whenEnded,
                                              int timeoutMs) {
    const Input input = ReadLine(&typedSoFar, timeoutMs);
    if (input == Input::NoneYet) {
        return {};
    }
    if (input == Input::Ended) {
        if (whenEnded) {
            Print(std::to_string(*whenEnded) + "\n\n");  // a file shows what was chosen
        } else {
            poll(nullptr, 0, timeoutMs);
        }
        return whenEnded;
    }
    const std::string typed = std::exchange(typedSoFar, {});
    const char* end = typed.c_str();
    uint32_t number;
    if (StrUtil_ScanUint32(&number, &end) && end[strspn(end, " \t")] == '\0' && number < count) {
        return number;
    }
    PrintPrompt(count);
    return {};
}

const MsgCallbacks msgConsoleCallbacks = {
    .post = Post,
    .question = Question,
    .progress = Progress,
    .hint = Hint,
};
