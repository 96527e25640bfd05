// The messages between automation clients and the machine's process.
//
// A client sends requests. Each gets one response, which repeats the request's cookie, and between
// them the process sends events. A message is a header, a body that depends on the command, and in
// requests perhaps credentials for the guest and a trailer that proves who sent it, without gaps:
//
//     offset  size  every message
//          0     4  0xD00D0001
//          4     2  version: 5
//          6     4  length of the whole message
//         10     4  length of the header: 51
//         14     4  length of the body
//         18     4  length of the credentials
//         22     1  JolCommonFlags
//
//     offset  size  request                        offset  size  response and event
//         23     4  JolCommand                         23     8  the request's cookie, or 0
//         27     4  JolRequestFlags                    31     4  JolResponseFlags
//         31     4  time-out, which nobody reads       35     4  duration: not measured
//         35     8  cookie, chosen by the client       39     4  JolError, the low 32 bits
//         43     4  client handle, unused              43     4  a second error of the command
//         47     4  kind of the credentials            47     4  0
//
//     trailer: 8 bytes nonce, 4 bytes sequence number, 32 bytes HMAC-SHA-256 of all before it
//
// Numbers are little-endian. Pure functions of their arguments; any thread may call.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <source_location>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "lib/mirraneMsg/jolError.h"

enum JolCommand : int32_t {
#define JOL_COMMAND(number, name, security) name = number,
#include "lib/mirraneMsg/jolCommands.inc"
#undef JOL_COMMAND
    // A command of the guest's tools that has no number of its own.
    JOL_COMMAND_RELAY = 998,
};

// Who may give a command. The numbers are those of the clients' library.
enum class JolSecurity : int {
    Unknown = 0,  // there is no such command
    Everybody = 1,
    Privileged = 2,      // clients that the host's daemon has found to be local
    GuestVariables = 3,  // the same, but everybody for variables of the guest
};
// "Unrecognized op" and Unknown when there is no such command.
const char* JolMsg_GetCommandName(int32_t command);
JolSecurity JolMsg_GetCommandSecurityCategory(int32_t command);

enum JolCommonFlags : uint8_t {
    JOL_MSG_REQUEST = 0x1,
    JOL_MSG_EVENT = 0x2,
    JOL_MSG_GUEST_COMMAND = 0x4,  // for the guest's tools when the process doesn't know it
    // What the tools answer to it.
    JOL_MSG_TEXT_ANSWER = 0x8,
    JOL_MSG_TRUTH_ANSWER = 0x10,
    JOL_MSG_PROPERTIES_ANSWER = 0x40,
    JOL_MSG_BINARY_ANSWER = 0x80,
};
enum JolRequestFlags : uint32_t {
    JOL_REQUEST_ANY_STATE = 0x4,   // also while the machine isn't running
    JOL_REQUEST_NEEDS_USER = 0x8,  // the tools' process of the user at the guest's screen
    JOL_REQUEST_HAS_TRAILER = 0x10,
    JOL_REQUEST_NOTIFY_VMDB = 0x20,  // shows its completion in the tree database, too
};
enum JolResponseFlags : uint32_t {
    JOL_RESPONSE_SOFT_POWER_OP = 0x1,  // the guest's tools have carried it out
    JOL_RESPONSE_HANDED_OVER = 0x8,    // early: another process takes the machine over
    JOL_RESPONSE_IN_VMDB = 0x10,       // see JOL_REQUEST_NOTIFY_VMDB
};

struct [[gnu::packed]] JolHeader {
    uint32_t magic;
    uint16_t version;
    uint32_t totalLength;
    uint32_t headerLength;
    uint32_t bodyLength;
    uint32_t credentialLength;
    uint8_t flags;
};
struct [[gnu::packed]] JolRequestHeader {
    JolHeader common;
    int32_t command;
    uint32_t flags;
    uint32_t timeout;
    uint64_t cookie;
    uint32_t clientHandle;
    uint32_t credentialType;
};
struct [[gnu::packed]] JolResponseHeader {
    JolHeader common;
    uint64_t cookie;
    uint32_t flags;
    uint32_t duration;
    uint32_t error;
    uint32_t additionalError;
    uint32_t reserved;
};
inline constexpr size_t kJolHeaderSize = 51;
static_assert(sizeof(JolHeader) == 23 && sizeof(JolRequestHeader) == kJolHeaderSize &&
              sizeof(JolResponseHeader) == kJolHeaderSize);

struct [[gnu::packed]] JolTrailer {
    uint64_t nonce;
    uint32_t sequence;
    uint8_t mac[32];
};
inline constexpr size_t kJolTrailerSize = 44;
static_assert(sizeof(JolTrailer) == kJolTrailerSize);

inline constexpr size_t kJolMaxMessage = 0x1000000;
inline constexpr size_t kJolMaxRequest = 0x10000;

// ---- Making messages -------------------------------------------------------------------------

// A response to the request (null: to none), or an event when its flag is set afterwards. Empty
// when it would be too long.
std::vector<uint8_t> JolMsg_NewResponse(const JolRequestHeader* request, JolError error,
                                        uint32_t additionalError, std::span<const uint8_t> body);
// Empty when it would be too long. Without credentials.
std::vector<uint8_t> JolMsg_NewRequest(JolCommand command, uint64_t cookie, uint32_t flags,
                                       std::span<const uint8_t> body);

// Bodies, number by number.
template <typename T>
void JolMsg_Append(std::vector<uint8_t>* body, std::type_identity_t<T> value) {
    static_assert(std::is_integral_v<T>);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    body->insert(body->end(), bytes, bytes + sizeof value);
}

// ---- Checking what has come ------------------------------------------------------------------

// JOL_E_INVALID_MESSAGE_HEADER unless the bytes begin with the header of a sound message, which may
// be longer than what has come. The header is filled either way if its bytes are there.
[[nodiscard]] JolError JolMsg_CheckRequest(std::span<const uint8_t> bytes,
                                           JolRequestHeader* header);
[[nodiscard]] JolError JolMsg_CheckResponse(std::span<const uint8_t> bytes,
                                            JolResponseHeader* header);

// Reads a body from front to back. Once a read has failed, all others return nothing: check `error`
// when the last one is done.
struct JolCursor {
    std::span<const uint8_t> rest;
    JolError error = JOL_OK;
};
using JolCaller = std::source_location;  // for the log

// A cursor over the body of a whole request, which has at least `fixedSize` bytes with its header.
[[nodiscard]] JolError JolMsg_ParseRequest(std::span<const uint8_t> request, size_t fixedSize,
                                           JolCursor* body,
                                           const JolCaller& caller = JolCaller::current());

std::span<const uint8_t> JolMsg_ReadBytes(JolCursor* cursor, size_t count,
                                          const JolCaller& caller = JolCaller::current());
std::span<const uint8_t> JolMsg_ReadRest(JolCursor* cursor);
template <typename T>
T JolMsg_Read(JolCursor* cursor, const JolCaller& caller = JolCaller::current()) {
    static_assert(std::is_integral_v<T>);
    T value = 0;
    const std::span<const uint8_t> bytes = JolMsg_ReadBytes(cursor, sizeof value, caller);
    std::copy(bytes.begin(), bytes.end(), reinterpret_cast<uint8_t*>(&value));
    return value;
}
// A UTF-8 text of `length` bytes and its NUL. The other form counts the NUL; 0 is an empty text.
std::string JolMsg_ReadString(JolCursor* cursor, size_t length,
                              const JolCaller& caller = JolCaller::current());
std::string JolMsg_ReadFixedString(JolCursor* cursor, size_t size,
                                   const JolCaller& caller = JolCaller::current());
