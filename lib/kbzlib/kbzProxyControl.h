// What the control channel of a proxy does alike at both ends, server and forwarder.
#pragma once

#include <memory>
#include <span>
#include <utility>

#include "lib/kbzlib/kbzProxyMsg.h"
#include "lib/kbzlib/kbzSession.h"

// The callbacks of a control channel at either end. Its record has the channel in `control`, with a
// reference, and what guards that is `lock`. `find` gives the record, or null when that is gone;
// `failed` hears of a channel that couldn't be opened; `opened` runs with the lock held, which it
// releases; `receive` takes a message.
template <typename Record, std::shared_ptr<Record> (*find)(Record*), MXUserExclLock* (*lock)(),
          void (*failed)(int32_t status),
          void (*opened)(const std::shared_ptr<Record>&, ExclLockScope*),
          void (*receive)(const std::shared_ptr<Record>&, std::span<const uint8_t>)>
constexpr KbzChannelEvents KbzProxyControlEvents() {
    return {
        .onOpen =
            [](KbzChannel* channel, int32_t status, const void*, uint32_t, void* clientData) {
                const std::shared_ptr<Record> record = find(static_cast<Record*>(clientData));
                if (status != KBZ_SUCCESS) {
                    failed(status);
                    return;
                }
                if (record == nullptr) {
                    KBZLIB_CloseChannel(channel, KBZ_CHANNEL_CLOSE_ERROR);
                    return;
                }
                KBZLIB_AddRefChannel(channel);
                KbzChannel* old;
                {
                    ExclLockScope scope(lock());
                    old = std::exchange(record->control, channel);
                    opened(record, &scope);
                }
                if (old != nullptr) {
                    KBZLIB_ReleaseChannel(old);
                }
            },
        .onClose =
            [](KbzChannel* channel, uint32_t, void* clientData) {
                const std::shared_ptr<Record> record = find(static_cast<Record*>(clientData));
                if (record == nullptr) {
                    return;
                }
                ExclLockScope scope(lock());
                if (record->control == channel) {
                    record->control = nullptr;
                    scope.Release();
                    KBZLIB_ReleaseChannel(channel);
                }
            },
        .onSendComplete = KbzProxyCtrlSendComplete,
        .onDelivered = nullptr,
        .onRecv =
            [](KbzChannel* channel, uint32_t, void* buffer, uint32_t length, void* clientData) {
                const std::shared_ptr<Record> record = find(static_cast<Record*>(clientData));
                if (record != nullptr) {
                    receive(record, {static_cast<const uint8_t*>(buffer), length});
                }
                KBZLIB_RecvComplete(channel, buffer);
            },
    };
}
