// What the generated headers of the management modules are made of. README.md tells how a module's
// owner uses them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct Device;
struct MsgList;
struct ZoradClass;
struct ZoradRequest;

// The slot of an operation: one handler of the two, or none when it isn't supported. `async`
// answers the request itself, now or later; `sync` returns whether it succeeded, and explains a
// failure in the thread's pending messages. Main thread, with the device's lock held.
template <typename... Arguments>
struct ZoradHandler {
    void (*async)(Device* device, const ZoradRequest& request, Arguments...) = nullptr;
    bool (*sync)(Device* device, Arguments...) = nullptr;
};

// The slot of an operation that always takes time.
template <typename... Arguments>
struct ZoradAsyncHandler {
    void (*async)(Device* device, const ZoradRequest& request, Arguments...) = nullptr;
};

// The slot of an operation that fills the fields: its functions are called in order, as far as
// there are any, until one returns false with a message. With the device's lock held.
template <typename Fields>
using ZoradQueries = std::array<bool (*)(Device* device, Fields* fields, MsgList* messages), 7>;
