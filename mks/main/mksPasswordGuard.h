// Slows down whoever guesses the password of the remote display: after wrong ones, the next
// connections from the same place are answered later and later.
//
// A VNC client has one try for each connection, so the wait comes before the server's greeting. It
// comes before right passwords as well: else a quick refusal would tell that one was wrong.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

class MKSPasswordGuard {
  public:
    // How long a new connection from there has to wait.
    int64_t DelayUs(const std::string& source, int64_t nowUs) const;
    // True for the first wrong password from there.
    bool NoteWrong(const std::string& source, int64_t nowUs);
    void NoteRight(const std::string& source) { tries_.erase(source); }

  private:
    struct Tries {
        unsigned wrong;
        int64_t lastUs;
    };
    std::map<std::string, Tries> tries_;
};
