// Tokens and messages in the buffers of a pipe.
#include "lib/vmdb/pipeBuf.h"

#include <algorithm>
#include <charconv>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbPath.h"

namespace {

constexpr int kLengthBase = 16;
constexpr size_t kKeptCapacity = 64 << 10;  // a buffer that has grown beyond this shrinks again

}  // namespace

VmdbError VmdbPipeBuf::WriteStr(std::string_view text) {
    if (text.size() > kVmdbMaxMessageBytes - std::min(bytes_.size(), kVmdbMaxMessageBytes)) {
        return VMDB_NO_MEMORY;
    }
    bytes_ += VmdbUtil_FormatIndex(text.size());
    bytes_ += ' ';
    bytes_ += text;
    return VMDB_SUCCESS;
}

void VmdbPipeBuf::Consume(size_t count) {
    position_ += count;
    if (position_ == bytes_.size()) {
        Drop(position_);
    }
}

VmdbError VmdbPipeBuf::AddReceived(std::string_view bytes) {
    if (!IsReadable()) {
        if (const size_t end = bytes.find('\0'); end != bytes.npos) {
            messageEnd_ = bytes_.size() + end;
        } else if (bytes_.size() + bytes.size() > kVmdbMaxMessageBytes) {
            return VMDB_NO_MEMORY;
        }
    }
    bytes_ += bytes;
    return VMDB_SUCCESS;
}

VmdbError VmdbPipeBuf::ReadStr(std::string* text, size_t maxLength) {
    text->clear();
    if (!IsReadable()) {
        return VMDB_PIPE_WOULD_BLOCK;
    }
    const char* const end = bytes_.data() + messageEnd_;
    size_t length;
    const auto [blank, error] =
        std::from_chars(bytes_.data() + position_, end, length, kLengthBase);
    if (error != std::errc() || blank == end || *blank != ' ' ||
        length > static_cast<size_t>(end - blank - 1)) {
        Warning("VmdbPipeBuf_ReadStr: Couldn't parse the string\n");
        return VMDB_PIPE_READ_FAILED;
    }
    if (length > maxLength) {
        return VMDB_BUFFER_TOO_SMALL;
    }
    text->assign(blank + 1, length);
    position_ = blank + 1 + length - bytes_.data();
    if (position_ == messageEnd_) {
        Drop(messageEnd_ + 1);
        messageEnd_ = bytes_.find('\0');
    }
    return IsReadable() ? VMDB_SUCCESS : VMDB_FALSE;
}

void VmdbPipeBuf::Drop(size_t count) {
    bytes_.erase(0, count);
    position_ = 0;
    if (bytes_.capacity() > kKeptCapacity && bytes_.size() <= kKeptCapacity) {
        bytes_.shrink_to_fit();
    }
}
