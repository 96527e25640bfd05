// Messages for the user as protobuf records, for the answers and the fields that carry some.
#pragma once

#include <memory_resource>
#include <span>

#include "lib/user/msgList.h"
#include "zorad/modules/ZoradTransportStatus.pb-c.h"

// The messages, oldest first. The records are in `memory`, and refer to the texts of the list.
std::span<ZoradTransportStatus__MsgList*> VTServerProtobufSetMsgList(
    const MsgList& list, std::pmr::memory_resource* memory);
