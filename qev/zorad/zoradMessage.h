// Arguments and fields of management modules as protobuf messages, for clients of the socket.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "lib/user/msgList.h"
#include "zorad/definition.h"

// The arguments in an operation's packed message; none when the bytes don't decode. No bytes at
// all stand for unset texts, empty bytes and zeros. What the handler can't take is told in
// `messages`, all of it.
std::optional<std::vector<ZoradArgument>> ZoradMessage_UnpackArguments(
    const ZoradOperation& operation, std::span<const uint8_t> payload, MsgList* messages);

// The module's fields as its packed message, without the hidden ones.
std::vector<uint8_t> ZoradMessage_PackFields(const ZoradModule& module, const void* fields);
