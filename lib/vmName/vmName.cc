#include "lib/vmName/vmName.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "lib/file/file.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msgFmt.h"

namespace {

constexpr int32_t kMaxIndex = 999999;
constexpr size_t kMaxDigits = 6;
constexpr std::string_view kSnapshot = "-Snapshot";
constexpr std::string_view kAux = "-aux.xml";
constexpr char kDiskExtension[] = "vuvu";

constexpr const char* kErrors[] = {
    "@&!*@*@(msg.vmname.success)Success",
    "@&!*@*@(msg.vmname.internal.error)Internal error while generating the virtual machine name",
    "@&!*@*@(msg.vmname.index.error)Could not find suitable index for a virtual machine file",
    "@&!*@*@(msg.vmname.missing.basedisk)Could not find the corresponding base disk",
    "@&!*@*@(msg.vmname.unsupported.type)The file type for a renaming operation is unknown or "
    "unsupported",
    "@&!*@*@(msg.vmname.invalid.parameter)Invalid parameter",
    "@&!*@*@(msg.vmname.deltadisk.mapping.error)Error in mapping delta disk to base disk",
    "@&!*@*@(msg.vmname.duplicate.disk.name)Duplicate disk names specified while configuring this "
    "virtual machine.",
    "@&!*@*@(msg.vmname.reserved.name)Internal error reserving name for a file while configuring "
    "this virtual machine.",
};

constexpr struct {
    std::string_view extension;
    VMNameFileType type;
} kTypes[] = {
    {kDiskExtension, VMNameFileType::Disk},     {"qev", VMNameFileType::Config},
    {"vmtx", VMNameFileType::Template},         {"qevf", VMNameFileType::Team},
    {"vmsd", VMNameFileType::SnapshotDatabase}, {"vmsn", VMNameFileType::SnapshotState},
    {"vmem", VMNameFileType::Memory},           {"nvram", VMNameFileType::Nvram},
    {"db", VMNameFileType::Database},
};

std::string_view ExtensionOf(VMNameFileType type) {
    return std::ranges::find(kTypes, type, [](const auto& row) { return row.type; })->extension;
}

std::string FileName(const std::string& path) {
    std::string name;
    File_GetPathName(path, nullptr, &name);
    return name;
}

// --- Numbers in old names ---

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// The last number of a text: up to 6 digits; nothing when there are more or none.
std::optional<int32_t> LastNumber(std::string_view text, size_t* digits) {
    *digits = 0;
    while (*digits < text.size() && IsDigit(text[text.size() - *digits - 1])) {
        ++*digits;
    }
    if (*digits == 0 || *digits > kMaxDigits) {
        return {};
    }
    return std::stoi(std::string(text.substr(text.size() - *digits)));
}

struct Groups {
    int count = 0;
    int32_t last = 0;
};
// The numbers at the end of a text that have a "_" or "-" in front of them: "a_7-3" has two.
Groups CountGroups(std::string_view text) {
    Groups groups;
    size_t digits;
    while (const auto number = LastNumber(text, &digits)) {
        text.remove_suffix(digits);
        if (text.empty() || (text.back() != '_' && text.back() != '-')) {
            break;
        }
        text.remove_suffix(1);
        if (groups.count++ == 0) {
            groups.last = *number;
        }
    }
    return groups;
}

std::string_view WithoutExtension(std::string_view fileName) {
    return fileName.substr(0, fileName.rfind('.'));
}

// Base disks have a number of their own when their name has more numbers than the machine's.
int32_t VMNameGetTrailingIndex(std::string_view fileName, int groupsOfMachine) {
    if (fileName.find('.') == std::string_view::npos) {
        return 0;
    }
    const Groups groups = CountGroups(WithoutExtension(fileName));
    return groups.count > groupsOfMachine ? groups.last : 0;
}

int32_t VMNameGetDeltaNumber(std::string_view fileName) {
    if (fileName.find('.') == std::string_view::npos) {
        return 0;
    }
    const std::string_view name = WithoutExtension(fileName);
    size_t digits;
    const auto number = LastNumber(name, &digits);
    const bool isDelta = number && digits < name.size() && name[name.size() - digits - 1] == '-';
    return isDelta ? *number : 0;
}

// The number of the base disk in the name of a delta disk: 3 in "a_3-000001.vuvu".
std::optional<int32_t> BaseIndexInDeltaName(std::string_view fileName) {
    std::string_view name = WithoutExtension(fileName);
    size_t digits;
    if (!LastNumber(name, &digits) || digits != kMaxDigits) {
        return {};
    }
    name.remove_suffix(digits);
    if (!name.ends_with('-')) {
        return {};
    }
    name.remove_suffix(1);
    const auto index = LastNumber(name, &digits);
    const bool isIndex = index && *index > 0 && *index < kMaxIndex && digits < name.size() &&
                         name[name.size() - digits - 1] == '_';
    return isIndex ? index : std::nullopt;
}

// --- Numbers given out ---

// Numbers of disks. Each belongs to one path, or to none after two have claimed it.
class Indexes {
  public:
    std::optional<int32_t> Find(const std::string& path) const {
        const auto found = byPath_.find(path);
        return found == byPath_.end() ? std::nullopt : std::optional(found->second);
    }

    // Returns the path that had the number and has a new one now; empty when there was none.
    std::string Assign(const std::string& path, int32_t wanted) {
        const auto [holder, isFree] = byIndex_.try_emplace(wanted, path);
        if (isFree) {
            byPath_[path] = wanted;
            KeepBelow(wanted);
            return {};
        }
        Give(path, TakeNext());
        const std::string moved = std::exchange(holder->second, {});
        if (!moved.empty()) {
            Give(moved, TakeNext());
        }
        return moved;
    }

    int32_t TakeNext() { return next_++; }
    void KeepBelow(int32_t index) { next_ = std::max(next_, index + 1); }

  private:
    void Give(const std::string& path, int32_t index) {
        byPath_[path] = index;
        byIndex_[index] = path;
    }

    std::map<int32_t, std::string> byIndex_;  // empty: held back
    std::unordered_map<std::string, int32_t> byPath_;
    int32_t next_ = 0;  // above every number given out
};

struct BaseDisk {
    std::string path;
    int32_t index;

    bool operator==(const BaseDisk&) const = default;
};

}  // namespace

struct VMNameContext {
    VMNameContext(std::string_view newBase, std::string_view sourceBase, VMNameDisks which)
        : newBaseName(newBase),
          groupsOfMachine(CountGroups(sourceBase).count),
          created(which == VMNameDisks::Created),
          lock(MXUser_CreateExclLock("VMRenameLock", kLeafRank)) {}

    void AssignDiskIndex(const std::string& path);
    VMNameError LookUpDiskIndex(const std::string& path, int32_t* index);
    VMNameError TakeCreatedDiskIndex(const std::string& path, int32_t* index);
    VMNameError Use(std::string name, std::string* newName);
    VMNameError RenameDisk(const std::string& path, VMNameDelta delta, std::string* newName);
    VMNameError RenameDeltaDisk(const std::string& path, const BaseDisk& base, VMNameDelta delta,
                                std::string* newName);
    VMNameError RenameConfig(const std::string& fileName, std::string* newName);
    VMNameError RenameSnapshotFile(const std::string& fileName, VMNameFileType type,
                                   std::string* newName);

    const std::string newBaseName;
    const int groupsOfMachine;  // in the source machine's base name
    const bool created;
    const std::unique_ptr<MXUserExclLock> lock;

    // Guarded by the lock.
    std::unordered_set<std::string> used;
    std::unordered_set<std::string> reserved;
    std::unordered_map<std::string, BaseDisk> bases;  // of delta disks, by their paths
    Indexes disks;
    std::unordered_map<std::string, Indexes> deltas;  // by the base disk's path
};

// Marks the name as handed out.
VMNameError VMNameContext::Use(std::string name, std::string* newName) {
    if (!used.insert(name).second) {
        Log("%s: Error inserting into hashtable: %s\n", "VMName_Rename", name.c_str());
        return VMNameError::Internal;
    }
    *newName = std::move(name);
    return VMNameError::Success;
}

void VMNameContext::AssignDiskIndex(const std::string& path) {
    if (disks.Find(path)) {
        return;
    }
    const std::string moved =
        disks.Assign(path, VMNameGetTrailingIndex(FileName(path), groupsOfMachine));
    for (auto& [delta, base] : bases) {
        if (!moved.empty() && base.path == moved) {
            base.index = *disks.Find(moved);
        }
    }
}

VMNameError VMNameContext::LookUpDiskIndex(const std::string& path, int32_t* index) {
    const auto found = disks.Find(path);
    if (!found) {
        Log("%s: Could not look up index for disk %s\n", "VMNameGetOrAssignDiskIndex",
            path.c_str());
        return VMNameError::Internal;
    }
    *index = *found;
    return VMNameError::Success;
}

// ReservedName: the disk keeps the name that is reserved for it.
VMNameError VMNameContext::TakeCreatedDiskIndex(const std::string& path, int32_t* index) {
    if (!created) {
        return LookUpDiskIndex(path, index);
    }
    const std::string name = FileName(path);
    if (name == ".vuvu") {
        do {
            *index = disks.TakeNext();
        } while (reserved.contains(VMName_GetDiskName(newBaseName, *index, kDiskExtension)));
        return VMNameError::Success;
    }
    if (!reserved.contains(name)) {
        Log("%s: Disk name %s was not previously reserved!\n", "VMNameGetCreatedDiskIndex",
            name.c_str());
        return VMNameError::Internal;
    }
    return VMNameError::ReservedName;
}

VMNameError VMNameContext::RenameDisk(const std::string& path, VMNameDelta delta,
                                      std::string* newName) {
    const auto base = bases.find(path);
    if (base != bases.end()) {
        return RenameDeltaDisk(path, base->second, delta, newName);
    }
    int32_t index = 0;
    const VMNameError error = TakeCreatedDiskIndex(path, &index);
    if (error == VMNameError::ReservedName) {
        return Use(FileName(path), newName);
    }
    return error == VMNameError::Success
               ? Use(VMName_GetDiskName(newBaseName, index, kDiskExtension), newName)
               : error;
}

VMNameError VMNameContext::RenameDeltaDisk(const std::string& path, const BaseDisk& base,
                                           VMNameDelta delta, std::string* newName) {
    if (delta == VMNameDelta::Collapse) {
        // It takes the place of its base disk, unless that or another delta disk has it.
        std::string name = VMName_GetDiskName(newBaseName, base.index, kDiskExtension);
        while (used.contains(name)) {
            name = VMName_GetDiskName(newBaseName, disks.TakeNext(), kDiskExtension);
        }
        return Use(std::move(name), newName);
    }
    const auto index = deltas[base.path].Find(path);
    if (!index) {
        Log("%s: Could not look up index for disk %s\n", "VMNameGetOrAssignDeltaIndex",
            path.c_str());
        return VMNameError::Internal;
    }
    for (int32_t i = *index; i <= kMaxIndex; i++) {
        std::string name = VMName_GetDeltaDiskName(newBaseName, base.index, i, kDiskExtension);
        if (!used.contains(name)) {
            return Use(std::move(name), newName);
        }
    }
    return VMNameError::NoIndex;
}

VMNameError VMNameContext::RenameConfig(const std::string& fileName, std::string* newName) {
    for (int32_t i = VMNameGetTrailingIndex(fileName, groupsOfMachine); i <= kMaxIndex; i++) {
        std::string name = VMName_GetDiskName(newBaseName, i, ExtensionOf(VMNameFileType::Config));
        if (!used.contains(name)) {
            return Use(std::move(name), newName);
        }
    }
    return VMNameError::NoIndex;
}

VMNameError VMNameContext::RenameSnapshotFile(const std::string& fileName, VMNameFileType type,
                                              std::string* newName) {
    const size_t suffix = fileName.rfind(kSnapshot);
    if (suffix != std::string::npos) {
        return Use(newBaseName + fileName.substr(suffix), newName);
    }
    if (type == VMNameFileType::Memory) {
        return Use(fileName, newName);
    }
    Log("%s: Unexpected snapshot file name format: %s\n", "VMName_Rename", fileName.c_str());
    return VMNameError::InvalidParameter;
}

namespace {

bool IsValid(const VMNameContext* context, const char* caller) {
    if (context == nullptr) {
        Log("%s: Got invalid handle\n", caller);
    }
    return context != nullptr;
}

}  // namespace

const char* VMName_GetErrorMsg(VMNameError error) {
    const auto index = static_cast<size_t>(error);
    return index < std::size(kErrors)
               ? kErrors[index]
               : "@&!*@*@(msg.vmname.unknown)Unknown virtual machine naming library error";
}

const char* VMName_GetErrorText(VMNameError error) {
    return MsgFmt_English(VMName_GetErrorMsg(error));
}

VMNameContextPtr VMName_Create(std::string_view newBaseName, std::string_view sourceBaseName,
                               VMNameDisks disks) {
    return VMNameContextPtr(new VMNameContext(newBaseName, sourceBaseName, disks));
}

void VMName_Destroy(VMNameContext* context) { delete context; }

VMNameError VMName_Rename(VMNameContext* context, const std::string& sourcePath, VMNameDelta delta,
                          std::string* newName) {
    if (!IsValid(context, __func__)) {
        return VMNameError::InvalidParameter;
    }
    if (sourcePath.empty()) {
        Log("%s: source file path is invalid\n", __func__);
        return VMNameError::Internal;
    }
    const ExclLockScope lock(context->lock.get());
    const std::string fileName = FileName(sourcePath);
    const VMNameFileType type = VMName_GetFileType(fileName);
    switch (type) {
        case VMNameFileType::Disk:
            return context->RenameDisk(sourcePath, delta, newName);
        case VMNameFileType::Config:
        case VMNameFileType::Template:
            return context->RenameConfig(fileName, newName);
        case VMNameFileType::SnapshotDatabase:
        case VMNameFileType::Nvram:
        case VMNameFileType::Database:
            return context->Use(VMName_GetDiskName(context->newBaseName, 0, ExtensionOf(type)),
                                newName);
        case VMNameFileType::SnapshotState:
        case VMNameFileType::Memory:
            return context->RenameSnapshotFile(fileName, type, newName);
        case VMNameFileType::Other:
        case VMNameFileType::Team:
        case VMNameFileType::Aux:
            break;
    }
    return VMNameError::UnsupportedType;
}

VMNameError VMName_CreateDeltaToBaseDiskMapping(VMNameContext* context,
                                                const std::string& deltaPath,
                                                const std::string& basePath) {
    if (!IsValid(context, __func__)) {
        return VMNameError::InvalidParameter;
    }
    const ExclLockScope lock(context->lock.get());
    BaseDisk base = {basePath, 0};
    const VMNameError error = context->TakeCreatedDiskIndex(basePath, &base.index);
    if (error != VMNameError::Success) {
        return error;
    }
    const auto [entry, isNew] = context->bases.try_emplace(deltaPath, base);
    const BaseDisk& known = entry->second;
    if (known != base) {
        Log("%s: Found conflicting delta to base disk mapping: expected path %s, index %d, got "
            "path %s index %d\n",
            __func__, base.path.c_str(), base.index, known.path.c_str(), known.index);
        return VMNameError::DeltaDiskMapping;
    }
    return VMNameError::Success;
}

VMNameError VMName_ReserveDiskName(VMNameContext* context, const std::string& path) {
    if (!IsValid(context, __func__)) {
        return VMNameError::InvalidParameter;
    }
    const ExclLockScope lock(context->lock.get());
    return context->reserved.insert(FileName(path)).second ? VMNameError::Success
                                                           : VMNameError::DuplicateDiskName;
}

VMNameError VMName_AssignDiskIndex(VMNameContext* context, const std::string& diskPath) {
    if (!IsValid(context, __func__)) {
        return VMNameError::InvalidParameter;
    }
    const ExclLockScope lock(context->lock.get());
    context->AssignDiskIndex(diskPath);
    return VMNameError::Success;
}

VMNameError VMName_AssignDeltaIndex(VMNameContext* context, const std::string& deltaPath) {
    if (!IsValid(context, __func__)) {
        return VMNameError::InvalidParameter;
    }
    const ExclLockScope lock(context->lock.get());
    const auto base = context->bases.find(deltaPath);
    if (base == context->bases.end()) {
        return VMNameError::MissingBaseDisk;
    }
    Indexes& deltas = context->deltas[base->second.path];
    if (!deltas.Find(deltaPath)) {
        deltas.Assign(deltaPath, VMNameGetDeltaNumber(FileName(deltaPath)));
    }
    return VMNameError::Success;
}

void VMName_AdjustMaxDiskIndex(VMNameContext* context, const std::string& path,
                               VMNameDiskKind kind) {
    if (!IsValid(context, __func__)) {
        return;
    }
    const ExclLockScope lock(context->lock.get());
    const std::string name = FileName(path);
    const auto baseIndex =
        kind == VMNameDiskKind::Delta ? BaseIndexInDeltaName(name) : std::nullopt;
    context->disks.KeepBelow(baseIndex ? *baseIndex
                                       : VMNameGetTrailingIndex(name, context->groupsOfMachine));
}

void VMName_AdjustMaxDeltaIndex(VMNameContext* context, const std::string& deltaPath) {
    if (!IsValid(context, __func__)) {
        return;
    }
    const ExclLockScope lock(context->lock.get());
    const auto base = context->bases.find(deltaPath);
    if (base != context->bases.end()) {
        context->deltas[base->second.path].KeepBelow(VMNameGetDeltaNumber(FileName(deltaPath)));
    }
}

VMNameFileType VMName_GetFileType(std::string_view fileName) {
    if (fileName.ends_with(kAux)) {
        return VMNameFileType::Aux;
    }
    const size_t dot = fileName.rfind('.');
    if (dot != std::string_view::npos) {
        for (const auto& row : kTypes) {
            if (fileName.substr(dot + 1) == row.extension) {
                return row.type;
            }
        }
    }
    return VMNameFileType::Other;
}

std::string VMName_GetDiskName(std::string_view name, int32_t index, std::string_view extension) {
    const std::string base(name);
    const std::string end(extension);
    return index > 0 ? Str_AsprintfOrPanic("%s_%d.%s", base.c_str(), index, end.c_str())
                     : Str_AsprintfOrPanic("%s.%s", base.c_str(), end.c_str());
}

std::string VMName_GetDeltaDiskName(std::string_view name, int32_t diskIndex, int32_t deltaIndex,
                                    std::string_view extension) {
    const std::string base(name);
    const std::string end(extension);
    return diskIndex > 0 ? Str_AsprintfOrPanic("%s_%d-%06d.%s", base.c_str(), diskIndex, deltaIndex,
                                               end.c_str())
                         : Str_AsprintfOrPanic("%s-%06d.%s", base.c_str(), deltaIndex, end.c_str());
}

std::string VMName_GetSnapshotStateName(std::string_view name, int32_t number) {
    return Str_AsprintfOrPanic("%s-Snapshot%d.%s", std::string(name).c_str(), number, "vmsn");
}

std::string VMName_GetAuxName(std::string_view name) { return std::string(name).append(kAux); }

VMNameError VMName_GetCompanionName(std::string_view sourceFileName, std::string_view newConfigPath,
                                    std::string* newName) {
    const size_t dot = newConfigPath.rfind('.');
    const size_t slash = newConfigPath.rfind('/');
    if (dot == std::string_view::npos || (slash != std::string_view::npos && dot < slash)) {
        return VMNameError::UnsupportedType;
    }
    const std::string_view base = newConfigPath.substr(0, dot);
    const VMNameFileType type = VMName_GetFileType(sourceFileName);
    switch (type) {
        case VMNameFileType::Team:
        case VMNameFileType::SnapshotDatabase:
        case VMNameFileType::Nvram:
        case VMNameFileType::Database:
            *newName = VMName_GetDiskName(base, 0, ExtensionOf(type));
            return VMNameError::Success;
        case VMNameFileType::Aux:
            *newName = VMName_GetAuxName(base);
            return VMNameError::Success;
        default:
            return VMNameError::UnsupportedType;
    }
}
