/*
 * Keeps pieces of text in a circular buffer, each as a header directly followed by its text.
 * Adding first makes room at the old end, and taking copies out before it drops. Either part may
 * wrap around the end, so headers are copied, never read in place.
 */
#include "lib/log/logRing.h"

#include <algorithm>
#include <cstring>

void LogRing::Push(const LogLineRecord& record, std::string_view text) {
    const size_t needed = sizeof(Header) + text.size();
    if (text.empty() || needed > kSize) {
        return;
    }
    while (kSize - used_ < needed) {
        // Lines go whole: the beginning of one takes its continuations with it.
        do {
            // This may empty the ring, which then has no header to look at, so the count is tested
            // first.
            DropOldest();
        } while (count_ > 0 && !Oldest().record.lineStart);
    }
    const Header header = {static_cast<uint32_t>(text.size()), record};
    CopyIn(&header, sizeof header);
    CopyIn(text.data(), text.size());
    count_++;
}

size_t LogRing::Pop(LogLineRecord* record, char* text, size_t size) {
    if (count_ == 0) {
        return 0;
    }
    const Header header = Oldest();
    *record = header.record;
    // What exceeds `size` is lost, as DropOldest goes by the stored length.
    const size_t length = std::min<size_t>(header.length, size);
    CopyOut((read_ + sizeof header) % kSize, text, length);
    DropOldest();
    return length;
}

LogRing::Header LogRing::Oldest() const {
    Header header;
    CopyOut(read_, &header, sizeof header);
    return header;
}

void LogRing::DropOldest() {
    const uint32_t length = sizeof(Header) + Oldest().length;
    read_ = (read_ + length) % kSize;
    used_ -= length;
    count_--;
}

void LogRing::CopyIn(const void* from, size_t length) {
    const uint32_t at = (read_ + used_) % kSize;
    // With 104 bytes for offset 65500, 36 go there and 68 to the start.
    const size_t first = std::min<size_t>(length, kSize - at);
    memcpy(bytes_ + at, from, first);
    memcpy(bytes_, static_cast<const char*>(from) + first, length - first);
    used_ += length;
}

void LogRing::CopyOut(uint32_t at, void* to, size_t length) const {
    const size_t first = std::min<size_t>(length, kSize - at);
    memcpy(to, bytes_ + at, first);
    memcpy(static_cast<char*>(to) + first, bytes_, length - first);
}
