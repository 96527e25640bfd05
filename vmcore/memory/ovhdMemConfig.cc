// Settings of disks and NVDIMMs as the overhead model sees them.
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "lib/dict/dictionary.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "vmcore/memory/ovhdMemInt.h"
#include "vmcore/memory/ovhdModel.h"

namespace {

// Sets in the order in which their devices came.
using Sets = std::vector<std::pair<const void*, OvhdMemSettings>>;

// All of it is guarded by the lock "OvhdMem".
bool started;
Sets disks;
Sets nvdimms;
std::map<std::string, std::string> merged;  // "#disk0.label"

// Keys carry the position of the set in the vector, not the device: the label of the second disk
// is found under "#disk1.label". When a set before it is erased, the next merge gives it the lower
// number. The caller holds the lock.
void MergeSets(const char* kind, const Sets& sets) {
    for (size_t position = 0; position < sets.size(); position++) {
        for (const auto& [key, value] : sets[position].second) {
            merged[Str_AsprintfOrPanic("#%s%zd.%s", kind, position, key.c_str())] = value;
        }
    }
}

// Starts from nothing, so that keys of a removed device, or keys that a replaced set no longer
// has, disappear. The caller holds the lock.
void Merge() {
    merged.clear();
    MergeSets("disk", disks);
    MergeSets("nvdimm", nvdimms);
}

// Does nothing before OvhdMemConfig_Start or after OvhdMemConfig_Stop.
void Add(Sets* sets, const void* device, OvhdMemSettings settings, OvhdMemEffect effect) {
    {
        const RecLockScope scope(OvhdMemLock());
        if (!started) {
            return;
        }
        auto set = sets->begin();
        while (set != sets->end() && set->first != device) {
            ++set;
        }
        // A known device keeps its position and thereby its number; its old settings are dropped
        // as a whole, not merged key by key.
        if (set != sets->end()) {
            set->second = std::move(settings);
        } else {
            sets->emplace_back(device, std::move(settings));
        }
        // The settings are stored, but lookups don't see them until another call merges, be it an
        // addition with another effect or a removal.
        if (effect == OvhdMemEffect::Later) {
            return;
        }
        Merge();
    }
    // Called after the scope above has given back its hold on the lock.
    OvhdMemPublish();
}

// Returns a copy, which stays valid when another thread rebuilds the map after the lock is
// released.
std::optional<std::string> Find(const std::string& key) {
    const RecLockScope scope(OvhdMemLock());
    const auto found = merged.find(key);
    return found == merged.end() ? std::nullopt : std::optional<std::string>(found->second);
}

}  // namespace

void OvhdMemConfig_Start() {
    const RecLockScope scope(OvhdMemLock());
    started = true;
}

// From here on the getters find nothing and give their defaults.
void OvhdMemConfig_Stop() {
    const RecLockScope scope(OvhdMemLock());
    started = false;
    disks.clear();
    nvdimms.clear();
    merged.clear();
}

void OvhdMem_AddDiskConfig(const void* device, OvhdMemSettings settings, OvhdMemEffect effect) {
    Add(&disks, device, std::move(settings), effect);
}

void OvhdMem_AddNvdimmConfig(const void* device, OvhdMemSettings settings, OvhdMemEffect effect) {
    Add(&nvdimms, device, std::move(settings), effect);
}

// An unknown device erases nothing, but the merge still runs and brings in settings that were
// added for later. The disks behind the erased one move up by one number.
void OvhdMem_RemoveDiskConfig(const void* device) {
    {
        const RecLockScope scope(OvhdMemLock());
        std::erase_if(disks, [device](const auto& set) { return set.first == device; });
        Merge();
    }
    OvhdMemPublish();
}

// In the order of the keys as text, so "#disk10.label" comes before "#disk2.label".
std::vector<std::pair<std::string, std::string>> OvhdMemGetFields() {
    const RecLockScope scope(OvhdMemLock());
    return {merged.begin(), merged.end()};
}

// A missing key gives the default silently, an unreadable value gives it with a line in the log.
int64_t OvhdMem_ConfigGetInt64(int64_t defaultValue, const std::string& key) {
    const std::optional<std::string> text = Find(key);
    int64_t value;
    if (!text) {
        return defaultValue;
    }
    if (!StrUtil_ParseInt64(&value, *text)) {
        Log("Bad int64 value: %s for key: %s\n", text->c_str(), key.c_str());
        return defaultValue;
    }
    return value;
}

int32_t OvhdMem_ConfigGetInt32(int32_t defaultValue, const std::string& key) {
    const std::optional<std::string> text = Find(key);
    int32_t value;
    if (!text) {
        return defaultValue;
    }
    if (!StrUtil_ParseInt32(&value, *text)) {
        Log("Bad int32 value: %s for key: %s\n", text->c_str(), key.c_str());
        return defaultValue;
    }
    return value;
}

// Empty only if the key is missing and the default is null; an empty default text is still a
// value.
std::optional<std::string> OvhdMem_ConfigGetString(const char* defaultValue,
                                                   const std::string& key) {
    std::optional<std::string> text = Find(key);
    if (!text && defaultValue != nullptr) {
        text = defaultValue;
    }
    return text;
}

// Text that isn't a boolean gives the default, here without a line in the log.
bool OvhdMem_ConfigGetBool(bool defaultValue, const std::string& key) {
    const std::optional<std::string> text = Find(key);
    return text ? Dictionary_StringToBool(*text).value_or(defaultValue) : defaultValue;
}

int32_t OvhdMem_ConfigGetTriState(int32_t defaultValue, const std::string& key) {
    const std::optional<std::string> text = Find(key);
    return text ? Dictionary_StringToTriState(*text).value_or(defaultValue) : defaultValue;
}

// Tells a missing key from one whose value is unreadable, which the getters answer alike with the
// default.
bool OvhdMem_ConfigNotSet(const std::string& key) { return !Find(key); }
