// The outcome of a management command, or of an operation that one has started, on its way to the
// code that waits for it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/user/msgList.h"

struct ZoradResult {
    int32_t status = 0;  // 0: success, 1: success with values, 2: an error
    MsgList messages;
    int32_t errorCode = 0;
    std::optional<std::string> errorText;  // of status 2
    uint64_t values[2] = {};               // of status 1
    std::optional<std::string> text;       // of status 1
};

// Makes the record one of success, without anything in it. Returns it.
ZoradResult* ZoradResult_Init(ZoradResult* result);
// Drops the messages and the text that belongs to the status, and sets status 0.
void ZoradResult_Clear(ZoradResult* result);
