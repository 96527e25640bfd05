// Between the sources of the user interface:
//
//     vui.cc           what the message layer calls: posts, questions and hints
//     vuiQuestions.cc  open questions: who answers them, and who waits for that
//     vuiSettled.cc    answers that hold for a restart, too
//     vuiProgress.cc   how far lasting operations are
#pragma once

#include <optional>
#include <string>

struct MsgCallbacks;
struct MsgList;
enum class VUIDialogType : int;

// ---- Questions ---------------------------------------------------------------------------------

// Who is asked. Clients see all questions, and may answer also those on the terminal.
enum class VUIReader { Clients, Terminal };
void VUIStartQuestions(VUIReader reader);  // of all that follow

// While one lives, the guest is paused, unless whoever asks lets it go on (VUIGuestGoesOn).
class VUIGuestWait {
  public:
    VUIGuestWait();
    ~VUIGuestWait();
    VUIGuestWait(const VUIGuestWait&) = delete;
    VUIGuestWait& operator=(const VUIGuestWait&) = delete;

    // Whoever waits has to serve the guest meanwhile: until the time is over, or something has
    // happened.
    bool IsServed() const { return isServed_; }
    static void Serve(int timeoutMs);

  private:
    const bool isServed_;
    const bool isPaused_;
};

// Shows a dialog (qev/calls/vmdb.h tells of its details), and waits for its answer. On the
// terminal, all of them need buttons.
int VUIAsk(VUIDialogType type, int detail, const MsgList& messages, const char* const* buttons,
           int defaultAnswer, const VUIGuestWait& guest);
// Shows news that nobody waits for.
void VUIShowUnread(VUIDialogType type, int detail, const MsgList& messages);
// Whether one is connected. Other clients, which watch or command the machine, don't read news: one
// may even be waiting for the operation that tells them.
bool VUIHasUserInterface();
void VUIPurgeQuestions();

// What the user has decided, or read, while the machine powered on. A restart, as for a hot plug,
// takes it as it is. But once: a question that comes again behind its answer wants another one.
std::optional<int> VUITakeSettled(const std::string& question);
void VUISettle(const std::string& question, int answer);

// ---- Progress ----------------------------------------------------------------------------------

void VUIShowProgress(MsgCallbacks* callbacks);
