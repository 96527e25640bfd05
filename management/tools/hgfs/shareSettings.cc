/*
 * Reads and changes the shared folders in the machine's configuration, where folder N is a group
 * of keys that start with "sharedFolderN." and a separate key holds the count. The functions of
 * the module take a label and those for other callers a number, but both end in the same steps:
 * write the keys, raise the count if needed, then save the file and publish. Nothing is cached, so
 * a reader sees the latest values. Numbers may have gaps, and a folder exists when its "present"
 * flag is set.
 */
#include "management/tools/hgfs/shareSettings.h"

#include <algorithm>
#include <charconv>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdbvmcfg/mapRows.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "zorad/modules/HGFS.h"

namespace {

using Info = HGFSFields::SharedFolderInfo;

constexpr char kLabel[] = "sharedFolder";
constexpr char kCount[] = "sharedFolder.maxNum";
// Folder numbers stay below this, which is also as many elements as the mapping to the database
// takes.
constexpr uint32_t kLimit = kVmdbVmCfgMaxElements;

// Which of the guest's own folders a shared one stands for, by HGFS.RedirectShellType.
constexpr const char* kTags[] = {"invalid",    "auto,desktop",   "auto,pictures", "auto,documents",
                                 "auto,music", "auto,downloads", "auto,movies",   nullptr};
constexpr const char* kExpirations[] = {"never", "session", nullptr};

// The table must end with null. Text that isn't in it gives 0, so the first entry doubles as the
// default: "auto,music" gives 4 in kTags, and an empty text gives 0.
int32_t IndexOf(const char* const* texts, std::string_view text) {
    int32_t index = 0;
    while (texts[index] != nullptr && texts[index] != text) {
        ++index;
    }
    return texts[index] == nullptr ? 0 : index;
}

// The file can hold any number. A negative count becomes 0 and a huge one the limit, which keeps
// the loops over the folders short.
uint32_t GetCount() {
    return static_cast<uint32_t>(
        std::clamp(ConfigDB_GetInt32(0, kCount), 0, static_cast<int32_t>(kLimit)));
}

bool GetFlag(uint32_t number, const char* key) {
    return ConfigDB_GetBool(false, "%s%u.%s", kLabel, number, key);
}
std::string GetText(uint32_t number, const char* key) {
    return *ConfigDB_GetString("", "%s%u.%s", kLabel, number, key);
}

// A value that equals the default isn't kept.
void PutFlag(uint32_t number, const char* key, bool value) {
    if (value) {
        ConfigDB_SetBool(true, "%s%u.%s", kLabel, number, key);
    } else {
        ConfigDB_Unset("%s%u.%s", kLabel, number, key);
    }
}
// The text in `unset` is the one that a missing key stands for. "never" is stored as no key at
// all, for instance, and comes back as an empty text that IndexOf turns into entry 0 again.
void PutText(uint32_t number, const char* key, const std::string& value, const char* unset = "") {
    if (value != unset) {
        ConfigDB_SetString(value.c_str(), "%s%u.%s", kLabel, number, key);
    } else {
        ConfigDB_Unset("%s%u.%s", kLabel, number, key);
    }
}

// Writes the file and publishes, so it belongs after the last key of a change, the count included.
// Otherwise a half-made folder would be saved and shown.
void Save() {
    ConfigDB_WriteConfig();
    HGFS_Publish();
}

// Keeps the count above the highest number in use: number 5 with a count of 3 makes it 6. It
// doesn't lower the count.
void CountIn(uint32_t number) {
    if (number >= GetCount()) {
        ConfigDB_SetInt32(static_cast<int32_t>(number) + 1, kCount);
    }
}

// ---- The module "HGFS" -------------------------------------------------------------------------

// Empty, after a message, unless the text names a folder: "sharedFolder0".
std::optional<uint32_t> ParseLabel(const std::optional<std::string>& label) {
    uint32_t number = 0;
    if (label && label->starts_with(kLabel)) {
        const char* const end = label->data() + label->size();
        // The array's size includes the ending zero, hence the 1 less. The parser stops at the
        // first character that isn't a digit, so "sharedFolder1x" is caught by comparing with the
        // end, and "sharedFolder" and "sharedFolder-1" by the error. Leading zeros pass:
        // "sharedFolder007" is folder 7.
        const auto [next, error] =
            std::from_chars(label->data() + std::size(kLabel) - 1, end, number);
        if (error == std::errc() && next == end && number < kLimit) {
            return number;
        }
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.sharedFolder.invalidShareLabel)Shared folder label (%s) is invalid.",
        label.value_or("NULL").c_str());
    return {};
}

// The common path of the module's setters. With a bad label nothing is written or saved and the
// result is false; otherwise `put` stores its keys before the count and the file follow.
template <typename Put>
bool Change(const std::optional<std::string>& label, const Put& put) {
    const std::optional<uint32_t> number = ParseLabel(label);
    if (number) {
        put(*number);
        CountIn(*number);
        Save();
    }
    return number.has_value();
}

// One function for each key, with the signature that the module's table wants. A string literal
// can't be a template argument, which is why the keys below are named constants that are passed by
// reference.
template <const char* const& Key>
bool SetFlag(Device*, const std::optional<std::string>& label, bool value) {
    return Change(label, [&](uint32_t number) { PutFlag(number, Key, value); });
}
template <const char* const& Key>
bool SetText(Device*, const std::optional<std::string>& label,
             const std::optional<std::string>& value) {
    // No value is the same as an empty one and removes the key.
    return Change(label, [&](uint32_t number) { PutText(number, Key, value.value_or("")); });
}
constexpr const char* kPresent = "present";
constexpr const char* kEnabled = "enabled";
constexpr const char* kReadAccess = "readAccess";
constexpr const char* kWriteAccess = "writeAccess";
constexpr const char* kHostPath = "hostPath";
constexpr const char* kGuestName = "guestName";
constexpr const char* kHostDefaultCase = "hostDefaultCase";
constexpr const char* kFollowSymlinks = "followSymlinks";

bool SetExpiration(Device*, const std::optional<std::string>& label,
                   HGFSFields::ExpireType expiration) {
    return Change(label, [&](uint32_t number) {
        // The value is used as an index without a check, so it must be one of the entries of
        // kExpirations before the null.
        PutText(number, "expiration", kExpirations[expiration], kExpirations[0]);
    });
}

bool SetTags(Device*, const std::optional<std::string>& label,
             const std::optional<std::string>& tags) {
    // An unknown or missing tag isn't refused. It becomes "invalid", the default, so a tag that
    // was stored before is removed and the call still succeeds.
    const char* const known = kTags[IndexOf(kTags, tags.value_or(""))];
    if (known != tags) {
        Log("%s: tag \"%s\" not found using default %s\n", "HGFS_SetTags",
            tags.value_or("").c_str(), known);
    }
    return Change(label, [&](uint32_t number) { PutText(number, "shareTags", known, kTags[0]); });
}

bool Purge(Device*, const std::optional<std::string>& label) {
    Log("%s: Purging share option: label= %s\n", "HGFS_Purge", label.value_or("NULL").c_str());
    const std::optional<uint32_t> number = ParseLabel(label);
    if (number) {
        SharedFolder_Remove(*number);
    }
    return number.has_value();
}

void GetFields(Device*, HGFSFields* fields) {
    const uint32_t count = GetCount();
    Log("%s: publishing %d shares\n", "HGFSPublish", static_cast<int>(count));
    // The list is rebuilt from scratch. Folders that aren't present are left out, so a position in
    // it isn't the folder's number; the label carries that.
    fields->perSharedFolder.clear();
    for (uint32_t i = 0; i < count; ++i) {
        if (!GetFlag(i, kPresent)) {
            continue;
        }
        const std::string expiration = GetText(i, "expiration");
        fields->perSharedFolder.push_back(
            {.present = true,
             .enabled = GetFlag(i, kEnabled),
             .readAccess = GetFlag(i, kReadAccess),
             .writeAccess = GetFlag(i, kWriteAccess),
             .hostDefaultCase = GetFlag(i, kHostDefaultCase),
             .followSymlinks = GetFlag(i, kFollowSymlinks),
             .tags = GetText(i, "shareTags"),
             .label = kLabel + std::to_string(i),
             .hostPath = GetText(i, kHostPath),
             .guestName = GetText(i, kGuestName),
             .expiration = static_cast<HGFSFields::ExpireType>(IndexOf(kExpirations, expiration)),
             .redirect = static_cast<HGFSFields::RedirectShellType>(
                 IndexOf(kTags, GetText(i, "redirect")))});
    }
    fields->mapRootShare = ConfigDB_GetBool(false, "hgfs.mapRootShare");
    fields->linkRootShare = ConfigDB_GetBool(false, "hgfs.linkRootShare");
}

}  // namespace

const ZoradVTable_HGFS _zoradvtable_HGFS = {
    .fieldsGet = GetFields,
    .Purge = {.sync = Purge},
    .SetPresent = {.sync = SetFlag<kPresent>},
    .SetEnabled = {.sync = SetFlag<kEnabled>},
    .SetReadAccess = {.sync = SetFlag<kReadAccess>},
    .SetWriteAccess = {.sync = SetFlag<kWriteAccess>},
    .SetHostPath = {.sync = SetText<kHostPath>},
    .SetGuestName = {.sync = SetText<kGuestName>},
    .SetExpiration = {.sync = SetExpiration},
    .SetTags = {.sync = SetTags},
    .SetHostDefaultCase = {.sync = SetFlag<kHostDefaultCase>},
    .SetFollowSymlinks = {.sync = SetFlag<kFollowSymlinks>},
};

// In the order of the numbers, without the gaps. With folders 0 and 2, the second element has
// number 2.
std::vector<SharedFolder> SharedFolder_List() {
    std::vector<SharedFolder> folders;
    for (uint32_t i = 0; i < GetCount(); ++i) {
        if (GetFlag(i, kPresent)) {
            folders.push_back(
                {i, GetText(i, kGuestName), GetText(i, kHostPath), GetFlag(i, kWriteAccess)});
        }
    }
    return folders;
}

std::optional<SharedFolder> SharedFolder_Find(const std::string& guestName) {
    const std::vector<SharedFolder> folders = SharedFolder_List();
    const auto found = std::ranges::find_if(folders, [&](const SharedFolder& folder) {
        // Case doesn't count here, whatever the guest is. If several names match, the lowest
        // number wins.
        return StrUtil_EqualsNoCase(folder.guestName, guestName);
    });
    return found == folders.end() ? std::nullopt : std::optional(*found);
}

bool SharedFolder_Set(const SharedFolder& folder) {
    // Checked before the first key is written, so a refused folder leaves no traces.
    if (folder.number >= kLimit) {
        return false;
    }
    // The folder becomes present, enabled and readable whatever it was before. Tags, the host's
    // case and symbolic links aren't touched, so a folder that is changed keeps them.
    PutFlag(folder.number, kPresent, true);
    PutFlag(folder.number, kEnabled, true);
    PutFlag(folder.number, kReadAccess, true);
    PutFlag(folder.number, kWriteAccess, folder.mayWrite);
    PutText(folder.number, kHostPath, folder.hostPath);
    PutText(folder.number, kGuestName, folder.guestName);
    PutText(folder.number, "expiration", kExpirations[0], kExpirations[0]);
    CountIn(folder.number);
    Save();
    return true;
}

// Takes the lowest number that isn't present, or the count when there is no gap. If the limit is
// reached, that number equals it and SharedFolder_Set refuses.
bool SharedFolder_Add(SharedFolder folder) {
    folder.number = 0;
    while (folder.number < GetCount() && GetFlag(folder.number, kPresent)) {
        ++folder.number;
    }
    return SharedFolder_Set(folder);
}

void SharedFolder_Remove(uint32_t number) {
    // The dot at the end matters: without it, removing folder 1 would take the keys of folder 10
    // along.
    ConfigDB_UnsetByPrefix("%s%u.", kLabel, number);
    // Only the last number lowers the count, and by one. Removing folder 2 of 0 and 2 leaves a
    // count of 2, with the free number 1 still below it.
    if (GetCount() == number + 1) {
        ConfigDB_SetInt32(static_cast<int32_t>(number), kCount);
    }
    Save();
}
