// One group's checkpoint for tests. Items are taken out of the file by a reader of its own, so that
// the tests of devices also check what the library writes.
#include "qev/checkpoint/testing/testCheckpoint.h"

#include <ostream>
#include <utility>

#include "lib/checkpointdumper/testing/memoryFile.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpointInt.h"

namespace {

constexpr char kGroupInFile[] = "test";
constexpr uint32_t kFormatVersion = 8;
constexpr size_t kFirstItemOffset = 12 + 80;
constexpr size_t kEndTagsBytes = 4;  // of the group, and of the file
constexpr uint64_t kBlockType = 63;

CheckpointGroup& GroupNamed(const std::string& name) {
    CheckpointGroup* const group = Checkpoint_FindGroup(name);
    if (group == nullptr) {
        Panic("No checkpoint group \"%s\" is registered.\n", name.c_str());
    }
    return *group;
}

using GroupFn = int32_t (*)(CheckpointState* state, void* data);

int32_t CallLocked(const CheckpointGroup& group, GroupFn function) {
    return function == nullptr ? CHECKPOINT_DONE : CheckpointCallLocked(group, function);
}

// Runs `move` as the function of a group, on the file that the record holds.
int32_t RunAs(CheckpointGroup group, uint32_t fileVersion, const TestCheckpoint::MoveFn& move) {
    checkpointState.currentGroup = &group;
    const uint32_t oldVersion = std::exchange(checkpointState.dataVersion, fileVersion);
    const int32_t result = move(&checkpointState);
    checkpointState.dataVersion = oldVersion;
    checkpointState.currentGroup = nullptr;
    return result;
}

}  // namespace

CheckpointModeScope::CheckpointModeScope(CheckpointMode mode, CheckpointOperation operation)
    : oldMode_(checkpointMode.exchange(mode)),
      oldOperation_(std::exchange(checkpointState.operation, operation)),
      wasResume_(std::exchange(
          checkpointState.isResume,
          (mode == CHECKPOINT_MODE_RESTORING || mode == CHECKPOINT_MODE_RESTORE_SYNC) &&
              operation != CHECKPOINT_OPERATION_SNAPSHOT)) {}

CheckpointModeScope::~CheckpointModeScope() {
    checkpointMode = oldMode_;
    checkpointState.operation = oldOperation_;
    checkpointState.isResume = wasResume_;
}

int32_t TestCheckpoint::Save(const std::string& name, const MoveFn& move) {
    const CheckpointModeScope saving(CHECKPOINT_MODE_SAVING, operation);
    DumperMemoryFile file = {.failingCall = goodWrites_};
    checkpointState.dumper = file.CreateDumper();
    Dumper* const dumper = checkpointState.dumper.get();
    VERIFY(Dumper_BeginSave(dumper, 1, name, kFormatVersion) &&
           Dumper_BeginWriteGroup(dumper, kGroupInFile));
    const int32_t result = RunAs({.name = name}, fileVersion, move);
    Dumper_EndWriteGroup(dumper);
    const bool whole = Dumper_EndSave(dumper, 1);
    checkpointState.dumper.reset();
    items_.clear();
    if (whole) {
        Parse(file.bytes);
    }
    return result;
}

int32_t TestCheckpoint::Restore(const std::string& name, const MoveFn& move) {
    const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING, operation);
    // As a stream, so that the group meets the end of a file that is cut.
    DumperMemoryFile file = {.bytes = Encode(), .isStream = true};
    if (cutBytes_ != 0) {
        const size_t itemBytes = file.bytes.size() - kFirstItemOffset - kEndTagsBytes;
        file.bytes.resize(kFirstItemOffset + itemBytes - std::min(cutBytes_, itemBytes));
    }
    checkpointState.dumper = file.CreateDumper();
    Dumper* const dumper = checkpointState.dumper.get();
    VERIFY(Dumper_BeginRestore(dumper, name) == DUMPER_ERROR_SUCCESS &&
           Dumper_BeginReadGroup(dumper, kGroupInFile));
    const int32_t result = RunAs({.name = name, .missing = items_.empty()}, fileVersion, move);
    Dumper_EndReadGroup(dumper);
    const bool whole = Dumper_EndRestore(dumper);
    checkpointState.dumper.reset();
    return whole ? result : CHECKPOINT_IO_ERROR;
}

int32_t TestCheckpoint::Save(const MoveFn& move) { return Save(kGroupInFile, move); }
int32_t TestCheckpoint::Restore(const MoveFn& move) { return Restore(kGroupInFile, move); }

int32_t TestCheckpoint::Save(const std::string& name) {
    const CheckpointGroup& group = GroupNamed(name);
    return Save(name,
                [&](CheckpointState* state) { return group.ops.checkpoint(state, group.data); });
}

int32_t TestCheckpoint::Restore(const std::string& name) {
    const CheckpointGroup& group = GroupNamed(name);
    return Restore(name, [&](CheckpointState*) { return CallLocked(group, group.ops.checkpoint); });
}

int32_t TestCheckpoint::Sync(const std::string& name, CheckpointMode mode) const {
    const CheckpointModeScope scope(mode, operation);
    return CallLocked(GroupNamed(name), GroupNamed(name).ops.sync);
}

int32_t TestCheckpoint::Abort(const std::string& name, CheckpointMode mode) const {
    const CheckpointModeScope scope(mode, operation);
    return CallLocked(GroupNamed(name), GroupNamed(name).ops.abort);
}

bool TestCheckpoint::SaveNeeded(const std::string& name) {
    const CheckpointGroup& group = GroupNamed(name);
    return group.ops.saveNeeded == nullptr || group.ops.saveNeeded(group.data);
}

bool TestCheckpoint::IsRegistered(const std::string& name) {
    return Checkpoint_FindGroup(name) != nullptr;
}

std::vector<uint8_t>& TestCheckpoint::Bytes(CheckpointItem item) {
    const auto found = items_.find(KeyOf(item));
    if (found == items_.end()) {
        Panic("The checkpoint has no item \"%s\" [%d, %d].\n", std::string(item.name).c_str(),
              item.index1, item.index2);
    }
    return found->second.bytes;
}

void TestCheckpoint::Store(CheckpointItem item, const void* data, size_t length, bool isBlock) {
    Item& stored = items_[KeyOf(item)];
    const auto* const bytes = static_cast<const uint8_t*>(data);
    stored = {{bytes, bytes + length}, stored.isBlock || isBlock};
}

void TestCheckpoint::Parse(const std::vector<uint8_t>& file) {
    const uint8_t* at = &file[kFirstItemOffset];
    const auto take = [&](size_t size) {
        uint64_t number = 0;
        memcpy(&number, std::exchange(at, at + size), size);
        return number;
    };
    while (const uint64_t tag = take(2)) {
        const std::string name(at, at + (tag >> 8));
        at += name.size();
        int32_t indices[2] = {-1, -1};
        for (uint64_t i = 0; i < (tag >> 6 & 3); i++) {
            indices[i] = static_cast<int32_t>(take(4));
        }
        uint64_t length = tag & 0x3F;
        const bool isBlock = length == kBlockType;
        if (isBlock) {
            length = take(8);
            VERIFY(take(8) == length);
            const uint64_t padding = take(2);
            at += padding;
        }
        // A name may come twice. Restoring reads the values in turn.
        Key key(name, indices[0], indices[1], 0);
        while (items_.contains(key)) {
            std::get<3>(key)++;
        }
        items_.emplace(key, Item{{at, at + length}, isBlock});
        at += length;
    }
}

std::vector<uint8_t> TestCheckpoint::Encode() const {
    DumperMemoryFile file;
    const DumperPtr dumper = file.CreateDumper();
    VERIFY(Dumper_BeginSave(dumper.get(), 1, "", kFormatVersion) &&
           Dumper_BeginWriteGroup(dumper.get(), kGroupInFile));
    for (const auto& [key, item] : items_) {
        const auto& [name, index1, index2, occurrence] = key;
        const DumperKey dumperKey = {name, index1, index2};
        if (!item.isBlock) {
            Dumper_WriteItem(dumper.get(), dumperKey, item.bytes.data(), item.bytes.size());
            continue;
        }
        VERIFY(Dumper_BeginWriteBlock(dumper.get(), dumperKey, item.bytes.size(), 0));
        Dumper_WriteBlockData(dumper.get(), item.bytes.data(), item.bytes.size());
        VERIFY(Dumper_EndWriteBlock(dumper.get()));
    }
    Dumper_EndWriteGroup(dumper.get());
    VERIFY(Dumper_EndSave(dumper.get(), 1));
    return std::move(file.bytes);
}

void PrintTo(const TestCheckpoint& checkpoint, std::ostream* out) {
    constexpr size_t kShownBytes = 256;
    constexpr char kDigits[] = "0123456789abcdef";
    for (const auto& [key, item] : checkpoint.items_) {
        const auto& [name, index1, index2, occurrence] = key;
        *out << '\n' << name << " [" << index1 << ", " << index2 << "] ";
        for (size_t i = 0; i < std::min(item.bytes.size(), kShownBytes); i++) {
            *out << kDigits[item.bytes[i] >> 4] << kDigits[item.bytes[i] & 0xF];
        }
    }
}
