// What a server sends back to a request. Private to this directory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "lib/http/httpUtil.h"

// What an answer must fit, and where it goes.
struct HttpQuestion {
    uint64_t id = 0;  // for the log
    HttpMethod method = HttpMethod::Get;
    uint64_t offset = 0;  // of the range
    uint64_t count = 0;   // bytes in the range; 0 when the whole was asked for
    uint8_t* buffer = nullptr;
    uint64_t bufferSize = 0;
    uint64_t* size = nullptr;     // gets the file's size
    std::string* date = nullptr;  // gets the server's clock
};

// Reads one answer, however its bytes come in pieces. Interim answers (1xx) are skipped.
class HttpAnswer {
  public:
    enum class State { Head, Body, Complete, Corrupt };

    // Returns the bytes that belong to this answer. To be called until it is complete or corrupt.
    size_t Feed(const HttpQuestion& question, const uint8_t* data, size_t length);

    State GetState() const { return state_; }
    // Of a complete answer.
    bool IsSuccess() const { return success_; }
    uint64_t BodyLength() const { return stored_ ? length_ : 0; }
    // Of both:
    bool IsHTTP11() const { return http11_; }
    bool ClosesConnection() const { return closes_; }

  private:
    State ReadHead(const HttpQuestion& question);
    bool ReadStatus(const HttpQuestion& question);
    bool FitsQuestion(const HttpQuestion& question) const;

    State state_ = State::Head;
    std::string head_;  // status line and header lines, with the blank line
    int interims_ = 0;
    int status_ = 0;
    bool success_ = false;
    bool stored_ = false;  // the body goes to the buffer
    bool http11_ = true;
    bool closes_ = false;
    uint64_t length_ = 0;    // of the body
    uint64_t received_ = 0;  // of it
};
