/*
 * Queues a question with both QEVVmdb and Zorad under one number and returns without waiting for
 * the answer. The list of live questions lets StandingQuestion_Answer get from that number back to
 * the object, which stays listed until it is destroyed.
 */
#include "qev/main/standingQuestion.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "qev/calls/vmdb.h"
#include "qev/main/vui.h"
#include "qev/zorad/userMessages.h"

namespace {

// Above those of the dialogs in vui.cc.
int nextId = 0x40000000;
std::vector<StandingQuestion*> questions;

}  // namespace

StandingQuestion::StandingQuestion(const char* const* buttons, unsigned defaultButton,
                                   const MsgList& text,
                                   std::function<void(unsigned answer)> answered)
    : id_(nextId++), defaultButton_(defaultButton), answered_(std::move(answered)) {
    questions.push_back(this);
    const int detail = static_cast<int>(defaultButton);
    QEVVmdb_DialogQueue(VUIDialogType::Question, detail, text, buttons, id_);
    Zorad_MessageQueue(VUIDialogType::Question, detail, text, buttons, id_);
}

StandingQuestion::~StandingQuestion() {
    // Off the list before the reply, so that an answer reaching StandingQuestion_Answer from here
    // on finds no question.
    std::erase(questions, this);
    if (answered_ != nullptr) {
        VUIDialogReply(id_, static_cast<int>(defaultButton_), VUIReplySource::Process);
    }
}

void StandingQuestion_Answer(int id, int answer) {
    const auto found = std::ranges::find(questions, id, &StandingQuestion::id_);
    if (found != questions.end() && (*found)->answered_ != nullptr && answer >= 0) {
        // Emptied before the call, because the callback may destroy the question. A second answer
        // finds null and is ignored.
        std::exchange((*found)->answered_, nullptr)(static_cast<unsigned>(answer));
    }
}
