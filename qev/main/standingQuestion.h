// A question to the user that holds up nobody. Management clients see it, also those that connect
// later, until one of them answers or it is withdrawn. Main thread.
//
// Questions that somebody waits for are asked with MsgQuestion (lib/user/msg.h).
#pragma once

#include <functional>

#include "lib/user/msgList.h"

class StandingQuestion {
  public:
    // `answered` gets the index of a button, and may destroy the question.
    StandingQuestion(const char* const* buttons, unsigned defaultButton, const MsgList& text,
                     std::function<void(unsigned answer)> answered);
    ~StandingQuestion();
    StandingQuestion(const StandingQuestion&) = delete;
    StandingQuestion& operator=(const StandingQuestion&) = delete;

  private:
    friend void StandingQuestion_Answer(int id, int answer);

    const int id_;
    const unsigned defaultButton_;
    std::function<void(unsigned answer)> answered_;  // null afterwards
};

// A client has answered the dialog with this number, which may be another one.
void StandingQuestion_Answer(int id, int answer);
