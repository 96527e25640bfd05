// A terminal that passes all bytes as they are for as long as an object lives, and gets its
// settings back however the process ends. It also has them while the process shows a message or
// asks a question on the terminal.
//
// A process that is killed can't restore anything. A guardian, a child that does nothing but wait
// for the end of a pipe, does it then.
#pragma once

#include <sys/types.h>
#include <termios.h>

#include <memory>

#include "lib/misc/descriptor.h"

class RawTerminal {
  public:
    // `fd` is borrowed and outlives the object. Null, with the reason in errno, on failure.
    static std::unique_ptr<RawTerminal> Create(int fd);
    ~RawTerminal();
    RawTerminal(const RawTerminal&) = delete;
    RawTerminal& operator=(const RawTerminal&) = delete;

    // Does nothing once somebody else, such as the user's shell, has changed the settings. Safe in
    // signal handlers.
    void Restore() const;
    // Undoes that, with the same care.
    void MakeRawAgain() const;
    // Restores the settings for good: what was typed for the guest and not read yet would become a
    // command to the user's shell. Safe in signal handlers.
    void GiveBack() const;
    // Messages of the process appear on it.
    bool ShowsMessages() const;
    // The next line that is typed answers one of them, and isn't to be read by anybody else.
    bool IsAsking() const;
    // Forgets what was typed and not read yet.
    void DropInput() const;

  private:
    explicit RawTerminal(int fd) : fd_(fd) {}
    bool IsSameAs(int fd) const;
    bool StartGuardian();
    [[noreturn]] void Guard(int lifeline) const;

    const int fd_;
    termios saved_ = {};
    termios raw_ = {};
    pid_t guardian_ = -1;
    Descriptor lifeline_;
};
