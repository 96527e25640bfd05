#include "lib/mirraneMsg/jolMsg.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "lib/log/log.h"
#include "lib/unicode/unicode.h"

namespace {

constexpr uint32_t kMagic = 0xD00D0001;
constexpr uint16_t kVersion = 5;
constexpr uint32_t kNoTime = 0xFFFFFFFF;

struct CommandInfo {
    int32_t command;
    const char* name;
    JolSecurity security;
};
constexpr CommandInfo kCommands[] = {
#define JOL_COMMAND(number, name, security) {number, #name, JolSecurity::security},
#include "lib/mirraneMsg/jolCommands.inc"
#undef JOL_COMMAND
};
static_assert(std::ranges::is_sorted(kCommands, std::ranges::less_equal(), &CommandInfo::command));

const CommandInfo* Find(int32_t command) {
    const auto* const found =
        std::ranges::lower_bound(kCommands, command, {}, &CommandInfo::command);
    return found != std::end(kCommands) && found->command == command ? found : nullptr;
}

// The lengths are the peer's, and their sum may not fit 32 bits.
uint64_t PartsLength(const JolHeader& header) {
    return uint64_t{header.headerLength} + header.bodyLength + header.credentialLength;
}

bool IsSound(const JolHeader& header) {
    return header.magic == kMagic && header.version == kVersion &&
           header.headerLength >= kJolHeaderSize && header.totalLength <= kJolMaxMessage &&
           header.totalLength >= PartsLength(header);
}

size_t TrailerSize(const JolRequestHeader& header) {
    return (header.flags & JOL_REQUEST_HAS_TRAILER) != 0 ? kJolTrailerSize : 0;
}

std::vector<uint8_t> Join(const void* header, std::span<const uint8_t> body) {
    std::vector<uint8_t> message;
    message.reserve(kJolHeaderSize + body.size());
    const auto* const bytes = static_cast<const uint8_t*>(header);
    message.assign(bytes, bytes + kJolHeaderSize);
    message.insert(message.end(), body.begin(), body.end());
    return message;
}

JolHeader MakeHeader(size_t bodySize, uint8_t flags) {
    return {.magic = kMagic,
            .version = kVersion,
            .totalLength = static_cast<uint32_t>(kJolHeaderSize + bodySize),
            .headerLength = kJolHeaderSize,
            .bodyLength = static_cast<uint32_t>(bodySize),
            .credentialLength = 0,
            .flags = flags};
}

// Where the message was read: "hotPlugRequests.cc", and the line.
const char* FileOf(const JolCaller& caller) {
    const char* const slash = strrchr(caller.file_name(), '/');
    return slash != nullptr ? slash + 1 : caller.file_name();
}
unsigned LineOf(const JolCaller& caller) { return static_cast<unsigned>(caller.line()); }

void Fail(JolCursor* cursor, JolError error) { *cursor = {.rest = {}, .error = error}; }

}  // namespace

const char* JolMsg_GetCommandName(int32_t command) {
    const CommandInfo* const info = Find(command);
    return info == nullptr ? "Unrecognized op" : info->name;
}

JolSecurity JolMsg_GetCommandSecurityCategory(int32_t command) {
    const CommandInfo* const info = Find(command);
    return info == nullptr ? JolSecurity::Unknown : info->security;
}

// ---- Making messages -------------------------------------------------------------------------

std::vector<uint8_t> JolMsg_NewResponse(const JolRequestHeader* request, JolError error,
                                        uint32_t additionalError, std::span<const uint8_t> body) {
    if (body.size() > kJolMaxMessage - kJolHeaderSize) {
        return {};
    }
    const JolResponseHeader header = {.common = MakeHeader(body.size(), 0),
                                      .cookie = request == nullptr ? 0 : request->cookie,
                                      .flags = 0,
                                      .duration = kNoTime,
                                      .error = static_cast<uint32_t>(error),
                                      .additionalError = additionalError,
                                      .reserved = 0};
    return Join(&header, body);
}

std::vector<uint8_t> JolMsg_NewRequest(JolCommand command, uint64_t cookie, uint32_t flags,
                                       std::span<const uint8_t> body) {
    if (body.size() > kJolMaxRequest - kJolHeaderSize) {
        return {};
    }
    const JolRequestHeader header = {.common = MakeHeader(body.size(), JOL_MSG_REQUEST),
                                     .command = command,
                                     .flags = flags,
                                     .timeout = kNoTime,
                                     .cookie = cookie,
                                     .clientHandle = 0,
                                     .credentialType = 0};
    return Join(&header, body);
}

// ---- Checking what has come ------------------------------------------------------------------

JolError JolMsg_CheckRequest(std::span<const uint8_t> bytes, JolRequestHeader* header) {
    *header = {};
    if (bytes.size() < sizeof *header) {
        return JOL_E_INVALID_MESSAGE_HEADER;
    }
    memcpy(header, bytes.data(), sizeof *header);
    const JolHeader& common = header->common;
    return IsSound(common) && common.totalLength <= kJolMaxRequest &&
                   (common.flags & JOL_MSG_REQUEST) != 0 &&
                   common.totalLength >= PartsLength(common) + TrailerSize(*header)
               ? JOL_OK
               : JOL_E_INVALID_MESSAGE_HEADER;
}

JolError JolMsg_CheckResponse(std::span<const uint8_t> bytes, JolResponseHeader* header) {
    *header = {};
    if (bytes.size() < sizeof *header) {
        return JOL_E_INVALID_MESSAGE_HEADER;
    }
    memcpy(header, bytes.data(), sizeof *header);
    return IsSound(header->common) && (header->common.flags & JOL_MSG_REQUEST) == 0
               ? JOL_OK
               : JOL_E_INVALID_MESSAGE_HEADER;
}

JolError JolMsg_ParseRequest(std::span<const uint8_t> request, size_t fixedSize, JolCursor* body,
                             const JolCaller& caller) {
    *body = {};
    JolRequestHeader header;
    if (const JolError error = JolMsg_CheckRequest(request, &header); error != JOL_OK) {
        return error;
    }
    const JolHeader& common = header.common;
    const char* const name = FileOf(caller);
    if (common.totalLength != request.size() ||
        common.totalLength != PartsLength(common) + TrailerSize(header)) {
        Log("%s:%u, header information mismatch.\n", name, LineOf(caller));
    } else if (uint64_t{common.headerLength} + common.bodyLength < fixedSize) {
        Log("%s:%u, %s too short.\n", name, LineOf(caller), "request");
    } else if (common.headerLength != kJolHeaderSize) {
        Log("%s(%u): %s header length %u is not supported (%zu is required).\n", name,
            LineOf(caller), "request", common.headerLength, kJolHeaderSize);
    } else {
        body->rest = request.subspan(kJolHeaderSize, common.bodyLength);
        return JOL_OK;
    }
    return JOL_E_INVALID_MESSAGE_HEADER;
}

std::span<const uint8_t> JolMsg_ReadBytes(JolCursor* cursor, size_t count,
                                          const JolCaller& caller) {
    if (cursor->error != JOL_OK) {
        return {};
    }
    if (count > cursor->rest.size()) {
        Log("%s(%u): Message has only %zu bytes available when looking for %zu bytes of data.\n",
            FileOf(caller), LineOf(caller), cursor->rest.size(), count);
        Fail(cursor, JOL_E_INVALID_MESSAGE_BODY);
        return {};
    }
    const std::span<const uint8_t> bytes = cursor->rest.first(count);
    cursor->rest = cursor->rest.subspan(count);
    return bytes;
}

std::span<const uint8_t> JolMsg_ReadRest(JolCursor* cursor) {
    return JolMsg_ReadBytes(cursor, cursor->rest.size());
}

std::string JolMsg_ReadFixedString(JolCursor* cursor, size_t size, const JolCaller& caller) {
    const std::span<const uint8_t> bytes = JolMsg_ReadBytes(cursor, size, caller);
    if (bytes.empty()) {
        return {};
    }
    const char* const name = FileOf(caller);
    const auto nul = std::ranges::find(bytes, 0);
    std::string text(bytes.begin(), nul);
    if (nul == bytes.end()) {
        Log("%s(%u): Variable string is not NUL terminated before message end.\n", name,
            LineOf(caller));
        Fail(cursor, JOL_E_INVALID_MESSAGE_BODY);
    } else if (nul != bytes.end() - 1) {
        Log("%s(%u): Retrieved fixed string with trailing garbage.\n", name, LineOf(caller));
        Fail(cursor, JOL_E_INVALID_MESSAGE_BODY);
    } else if (!Unicode_IsValidUTF8String(text)) {
        Log("%s(%u): Variable string is not an UTF8 string.\n", name, LineOf(caller));
        Fail(cursor, JOL_E_INVALID_UTF8_STRING);
    } else {
        return text;
    }
    return {};
}

std::string JolMsg_ReadString(JolCursor* cursor, size_t length, const JolCaller& caller) {
    if (length == SIZE_MAX) {
        Log("%s(%u): String is too long.\n", FileOf(caller), LineOf(caller));
        Fail(cursor, JOL_E_INVALID_ARG);
        return {};
    }
    return JolMsg_ReadFixedString(cursor, length + 1, caller);
}
