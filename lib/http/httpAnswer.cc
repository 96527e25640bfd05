/*
 * Parses an answer as a small state machine that is fed pieces of any size. Feed() gathers the
 * head up to its blank line, ReadHead() then decides whether a body follows and whether it is
 * kept, and Feed() copies or merely counts the body's bytes. Bytes behind the answer are left to
 * the caller, who learns from the returned count where they start.
 */
#include "lib/http/httpAnswer.h"

#include <algorithm>
#include <cstring>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

constexpr size_t kMaxHead = 4095;
constexpr int kMaxInterims = 100;
constexpr std::string_view kHeadEnd = "\r\n\r\n";
// The body of an error is read so that the connection can go on; past this a new one is cheaper.
constexpr uint64_t kMaxDiscarded = 65536;

}  // namespace

size_t HttpAnswer::Feed(const HttpQuestion& question, const uint8_t* data, size_t length) {
    size_t used = 0;
    while (state_ == State::Head && used < length) {
        const size_t before = head_.size();
        // Takes at most one byte more than kMaxHead, so a head_ of 4096 bytes without a blank line
        // shows that the head is too long.
        const size_t taken = std::min(length - used, kMaxHead + 1 - before);
        head_.append(reinterpret_cast<const char*>(data) + used, taken);
        // The blank line may be split between pieces, such as "\r\n\r" and "\n", so the search
        // goes back three bytes. With 100 bytes held before, it starts at 97.
        const size_t end = head_.find(kHeadEnd, before < 3 ? 0 : before - 3);
        if (end == head_.npos) {
            used += taken;
            if (head_.size() > kMaxHead) {
                Log("HTTPIO: ScratchBuf too small to hold %zu more bytes for ioId = %lu "
                    "(scratchBufLen=%zu, scratchBufSz=%zu).\n",
                    length - used, question.id, head_.size(), kMaxHead + 1);
                state_ = State::Corrupt;
            }
            break;
        }
        head_.resize(end + kHeadEnd.size());
        // Counts only this piece's share of the head. If 100 bytes were held, 50 came and the head
        // ends at 120, 20 are used and the other 30 are left for the body or the next head.
        used += head_.size() - before;
        state_ = ReadHead(question);
    }
    if (state_ == State::Body) {
        const size_t taken = std::min<uint64_t>(length - used, length_ - received_);
        if (stored_) {
            memcpy(question.buffer + received_, data + used, taken);
        }
        received_ += taken;
        used += taken;
        if (received_ == length_) {
            state_ = State::Complete;
        }
    }
    return used;
}

// "HTTP/1.1 206 Partial Content"
bool HttpAnswer::ReadStatus(const HttpQuestion& question) {
    constexpr size_t kVersionLength = 9;
    http11_ = head_.starts_with("HTTP/1.1 ");
    const char* position = head_.c_str() + kVersionLength;
    uint32_t status = 0;
    // The prefix is checked first, so the scan starts behind nine known characters. The reason
    // phrase may be missing, but "200OK" is refused.
    if ((!http11_ && !head_.starts_with("HTTP/1.0 ")) || !StrUtil_ScanUint32(&status, &position) ||
        (*position != ' ' && *position != '\r') || status < 100 || status > 999) {
        Log("HTTPIO: Invalid http status line '%s' for ioId = %lu.\n",
            head_.substr(0, head_.find('\r')).c_str(), question.id);
        return false;
    }
    status_ = static_cast<int>(status);
    return true;
}

HttpAnswer::State HttpAnswer::ReadHead(const HttpQuestion& question) {
    if (!ReadStatus(question)) {
        return State::Corrupt;
    }
    if (status_ < 200) {
        head_.clear();
        return ++interims_ > kMaxInterims ? State::Corrupt : State::Head;
    }
    const bool changes =
        question.method == HttpMethod::Put || question.method == HttpMethod::Delete;
    success_ = changes ? status_ < 300 : HttpUtil_IsSuccess(status_);
    if (!success_) {
        Log("HTTPIO: Error HTTP status code : %d for ioId = %lu.\n", status_, question.id);
    }
    // What follows belongs to the tunnel, so no header may make Feed() take it for a body.
    if (question.method == HttpMethod::Connect) {
        return State::Complete;
    }
    if (HttpUtil_FindHeader(head_, "Transfer-Encoding")) {
        Log("HTTPIO: Received unexpected chunk encoded response from server.\n");
        return State::Corrupt;
    }
    auto connection = HttpUtil_FindHeader(head_, "Connection");
    if (!connection) {
        connection = HttpUtil_FindHeader(head_, "Proxy-Connection");
    }
    // Without either header the version decides: HTTP/1.0 closes, HTTP/1.1 stays open.
    closes_ = connection ? StrUtil_StartsWithNoCase(*connection, "close") : !http11_;

    const auto length = HttpUtil_GetHeaderInt64(head_, "Content-Length");
    if (question.method == HttpMethod::Head) {  // whose answer has the headers of a body, but none
        if (success_ && question.date != nullptr) {
            const auto date = HttpUtil_FindHeader(head_, "Date");
            if (!date) {
                return State::Corrupt;
            }
            *question.date = *date;
        }
        if (success_ && question.size != nullptr) {
            if (!length) {
                Log("HTTPIO: Missing Content-Length field for HEAD request for ioId = %lu.\n",
                    question.id);
                return State::Corrupt;
            }
            *question.size = *length;
        }
        return State::Complete;
    }
    // These have no body by definition, so they must be handled before a missing length counts as
    // an error.
    if (status_ == 204 || status_ == 304) {
        return State::Complete;
    }
    if (!length) {
        Log("HTTPIO: Missing Content-Length field for GET request for ioId = %lu.\n", question.id);
        return State::Corrupt;
    }
    length_ = *length;
    // Feed() relies on this bound when it copies. An error's body is never stored: one of 500
    // bytes is read and dropped, while one of 70000 completes the answer at once and gives up the
    // connection.
    stored_ = success_ && length_ <= question.bufferSize;
    if (success_ && !changes) {
        if (!FitsQuestion(question)) {
            return State::Corrupt;
        }
    } else if (!stored_ && length_ > kMaxDiscarded) {
        closes_ = true;
        return State::Complete;
    }
    return length_ == 0 ? State::Complete : State::Body;
}

// A server that knows no ranges sends the whole file, from its start.
bool HttpAnswer::FitsQuestion(const HttpQuestion& question) const {
    // For offset 500 and count 100, only a 206 with the range 500 to 599 fits. A whole file fits a
    // range request only if the offset is 0 and its length equals the count. For an empty file the
    // last position wraps around, which makes the range 0 bytes long and so a mismatch.
    const auto range = status_ == 206 ? HttpUtil_GetContentRange(head_, "Content-Range")
                                      : std::optional(HttpContentRange{0, length_ - 1});
    if (question.count != 0 && (!range || range->first != question.offset ||
                                range->last - range->first + 1 != question.count)) {
        Log("HTTPIO:Invalid Content-Range field for GET range request for ioId = %lu, got "
            "startOffset = %lu, endOffset = %lu, op->offset = %lu, op->count = %lu.\n",
            question.id, range ? range->first : 0, range ? range->last : 0, question.offset,
            question.count);
        return false;
    }
    if (question.count != 0 ? length_ != question.count : length_ > question.bufferSize) {
        Log("HTTPIO: Invalid Content-Length for ioId = %lu\n", question.id);
        return false;
    }
    return true;
}
