// Slows down whoever guesses the password of the remote display: after wrong ones, the next
// connections from the same place are answered later and later.
//
// A VNC client has one try for each connection, so the wait comes before the server's greeting. It
// comes before right passwords as well: else a quick refusal would tell that one was wrong.
//
// Connections that are open at once are greeted one after the other, so that they don't share a
// wait. Whoever has the password but is at the same place as an attacker waits for two minutes at
// most, unless that one opens so many connections that all places are taken again and again. Then
// only another place helps, such as the host itself by ssh.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

class MKSPasswordGuard {
  public:
    // How long a new connection from there has to wait. `undecided` others haven't been asked for
    // the password yet, or haven't answered.
    int64_t TakeDelayUs(const std::string& source, unsigned undecided, int64_t nowUs);
    // True for the first wrong password from there.
    bool NoteWrong(const std::string& source, int64_t nowUs);
    void NoteRight(const std::string& source) { tries_.erase(source); }

  private:
    struct Tries {
        unsigned wrong = 0;
        int64_t lastUs = 0;      // of the last wrong one, or connection that had to wait
        int64_t greetingUs = 0;  // of the last one that had to wait
    };
    Tries& Remember(const std::string& source, int64_t nowUs);

    std::map<std::string, Tries> tries_;
};
