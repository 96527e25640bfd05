// For tests of what groups save: a checkpoint in memory. Included by one source of a test program.
//
// Values are kept with their width; restoring one with another width finds nothing.
#pragma once

#include <atomic>
#include <cstring>
#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "qev/checkpoint/checkpoint.h"

namespace fakeCheckpoint {

using Key = std::tuple<std::string, int, int>;
inline std::map<Key, std::vector<uint8_t>> items;
inline std::map<std::string, std::pair<CheckpointGroupOps, void*>> groups;
inline std::atomic<CheckpointMode> mode = CHECKPOINT_MODE_SAVING;  // virtual CPUs look at it, too
inline CheckpointOperation operation = CHECKPOINT_OPERATION_SUSPEND;

inline bool Move(const char* name, int index1, int index2, void* value, size_t size) {
    const Key key(name, index1, index2);
    auto* bytes = static_cast<uint8_t*>(value);
    if (mode == CHECKPOINT_MODE_SAVING) {
        return items.emplace(key, std::vector(bytes, bytes + size)).second;  // names are unique
    }
    const auto found = items.find(key);
    if (found == items.end() || found->second.size() != size) {
        return false;
    }
    memcpy(value, found->second.data(), size);
    return true;
}

// The value of an item; it must be there.
template <typename Value>
Value Get(const char* name, int index1 = -1, int index2 = -1) {
    Value value = {};
    const std::vector<uint8_t>& bytes = items.at({name, index1, index2});
    memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
    return value;
}
template <typename Value>
void Set(const char* name, int index1, int index2, const Value& value) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    items[{name, index1, index2}] = std::vector(bytes, bytes + sizeof value);
}

// Saves or restores a group that the module has registered.
inline int32_t Run(const char* group, CheckpointMode newMode) {
    mode = newMode;
    const auto& [ops, data] = groups.at(group);
    return ops.checkpoint(nullptr, data);
}

}  // namespace fakeCheckpoint

CheckpointMode Checkpoint_GetMode() { return fakeCheckpoint::mode; }
CheckpointOperation Checkpoint_GetOperation(const CheckpointState*) {
    return fakeCheckpoint::operation;
}
void Checkpoint_RegisterGroup(const std::string& name, const CheckpointGroupOps& ops, void* data,
                              Device*) {
    fakeCheckpoint::groups[name] = {ops, data};
}
void Checkpoint_UnregisterGroup(const std::string& name) { fakeCheckpoint::groups.erase(name); }

#define FAKE_ITEM(Kind, Type)                                                          \
    bool Checkpoint_##Kind(CheckpointState*, const char* name, int index1, int index2, \
                           Type* value) {                                              \
        return fakeCheckpoint::Move(name, index1, index2, value, sizeof *value);       \
    }
FAKE_ITEM(Bool, bool)
FAKE_ITEM(Int8, int8_t)
FAKE_ITEM(Uint8, uint8_t)
FAKE_ITEM(Int16, int16_t)
FAKE_ITEM(Uint16, uint16_t)
FAKE_ITEM(Int32, int32_t)
FAKE_ITEM(Uint32, uint32_t)
FAKE_ITEM(Int64, int64_t)
FAKE_ITEM(Uint64, uint64_t)
FAKE_ITEM(Double, double)
FAKE_ITEM(PPN, uint64_t)
#undef FAKE_ITEM

bool Checkpoint_Block(CheckpointState*, const char* name, int index1, int index2, void* buffer,
                      int64_t length, int32_t) {
    return fakeCheckpoint::Move(name, index1, index2, buffer, static_cast<size_t>(length));
}
