// For tests of what a device saves: a real checkpoint file with one group, held in memory.
//
//     TestCheckpoint checkpoint;
//     ASSERT_EQ(checkpoint.Save("Timer"), CHECKPOINT_DONE);
//     EXPECT_EQ(checkpoint.Get<uint16_t>({"counter", 2}), 1234);
//     ... power the device off and on
//     EXPECT_EQ(checkpoint.Restore("Timer"), CHECKPOINT_DONE);
//
//     TestCheckpoint damaged = checkpoint;
//     damaged.Set("numtimers", uint32_t{9999});
//     EXPECT_EQ(damaged.Restore("Timer"), CHECKPOINT_FAILED);
//
// The group table, the item calls and the file format are the real ones; no machine is stunned.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <functional>
#include <iosfwd>
#include <map>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include "qev/checkpoint/checkpoint.h"

// While it exists, modules find a checkpoint in that mode: to power a device on as for a resume,
// for example.
class CheckpointModeScope {
  public:
    explicit CheckpointModeScope(CheckpointMode mode,
                                 CheckpointOperation operation = CHECKPOINT_OPERATION_SUSPEND);
    ~CheckpointModeScope();
    CheckpointModeScope(const CheckpointModeScope&) = delete;
    CheckpointModeScope& operator=(const CheckpointModeScope&) = delete;

  private:
    const CheckpointMode oldMode_;
    const CheckpointOperation oldOperation_;
    const bool wasResume_;
};

class TestCheckpoint {
  public:
    CheckpointOperation operation = CHECKPOINT_OPERATION_SUSPEND;
    uint32_t fileVersion = 8;

    // Both answer what the registered group does; restoring CHECKPOINT_IO_ERROR where the file has
    // failed. Saving replaces all items. Restoring a checkpoint without items tells the group that
    // it is missing.
    int32_t Save(const std::string& group);
    int32_t Restore(const std::string& group);
    // The same for a function that moves part of a group, and answers a bool or a result.
    using MoveFn = std::function<int32_t(CheckpointState* state)>;
    int32_t Save(const MoveFn& move);
    int32_t Restore(const MoveFn& move);

    // The other functions of a registered group, with its device locked as in a machine.
    int32_t Sync(const std::string& group, CheckpointMode mode) const;
    int32_t Abort(const std::string& group, CheckpointMode mode) const;
    static bool SaveNeeded(const std::string& group);
    static bool IsRegistered(const std::string& group);

    // --- The items ---

    size_t Count() const { return items_.size(); }
    bool Has(CheckpointItem item) const { return items_.contains(KeyOf(item)); }
    // The stored bytes, which the test may change. The item must be there.
    std::vector<uint8_t>& Bytes(CheckpointItem item);
    template <typename Value>
    Value Get(CheckpointItem item) {
        Value value = {};
        const std::vector<uint8_t>& bytes = Bytes(item);
        memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
        return value;
    }
    // Stores a number with the width of its type; anything else, and what was a block, as a block.
    template <typename Value>
    void Set(CheckpointItem item, const Value& value) {
        Store(item, &value, sizeof value, !std::is_scalar_v<Value>);
    }
    void SetBlock(CheckpointItem item, const void* data, size_t length) {
        Store(item, data, length, true);
    }
    void Erase(CheckpointItem item) { items_.erase(KeyOf(item)); }
    void Clear() { items_.clear(); }

    // From now on the file ends `bytes` before the end of the group's items when it is restored.
    void Cut(size_t bytes) { cutBytes_ = bytes; }
    // From now on the file takes only so many writes. Saving then answers what the group does.
    void FailAfter(size_t writes) { goodWrites_ = writes; }

    // Same items, same values: a restored device saves what it was restored from.
    bool operator==(const TestCheckpoint& other) const { return items_ == other.items_; }
    // A line for each item; GoogleTest prints it when two differ.
    friend void PrintTo(const TestCheckpoint& checkpoint, std::ostream* out);

  private:
    // The last number tells items of the same name and indices apart; calls mean the first.
    using Key = std::tuple<std::string, int32_t, int32_t, int>;
    struct Item {
        std::vector<uint8_t> bytes;
        bool isBlock;
        bool operator==(const Item&) const = default;
    };
    static Key KeyOf(CheckpointItem item) {
        return {std::string(item.name), item.index1, item.index2, 0};
    }
    void Store(CheckpointItem item, const void* data, size_t length, bool isBlock);
    void Parse(const std::vector<uint8_t>& file);
    std::vector<uint8_t> Encode() const;
    int32_t Save(const std::string& group, const MoveFn& move);
    int32_t Restore(const std::string& group, const MoveFn& move);

    std::map<Key, Item> items_;
    size_t cutBytes_ = 0;
    size_t goodWrites_ = SIZE_MAX;
};
