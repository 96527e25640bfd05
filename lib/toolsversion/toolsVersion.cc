/*
 * Judges whether the tools in a guest are older or newer than those on the host's image, and
 * whether they will still do. ToolsVersion_GetStatus picks the image, takes its manifest from the
 * cache or from the image itself, and hands it with an optional file of limits to
 * ToolsVersion_CompareManifests. There the texts are gathered in one map by component, each
 * component is judged alone, and the worst finding decides. The guest's packed version number
 * serves where its manifest gives no answer, and is also held against a minimum for its system.
 * Between calls only the cache directory's name, behind a lock, and the files in it remain.
 */
#include "lib/toolsversion/toolsVersion.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <ctime>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <utility>
#include <vector>

#include "lib/cdromlib/toolsISO.h"
#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/file/fileIO.h"
#include "lib/file/fileReplacement.h"
#include "lib/iso9660/iso9660.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/string/strUtil.h"
#include "lib/toolsversion/toolsImage.h"
#include "lib/user/msgList.h"

namespace {

using Status = ToolsVersionStatus;

// ---- Versions ----------------------------------------------------------------------------------

constexpr uint32_t kUsualCount = 3;

// Four parts can be read, but `count` says how many of them, from the left, take part when this
// version is the reference. Text without "#" gets 3, whatever number of parts it has.
struct Version {
    uint32_t count = 0;  // of the parts that are compared; 0: there is no version
    std::array<uint32_t, 4> parts = {};

    bool IsPresent() const { return count != 0; }
};

// Below 0 when `version` is older than the reference.
int Compare(const Version& version, const Version& reference) {
    // The reference alone sets how far to look: 10.3.5 against "10.3#2" is 0, as is everything
    // else that starts with 10.3. A count of 0 compares nothing and gives 0 too, which is why
    // Judge first asks whether a limit or the host's version is present.
    for (uint32_t i = 0; i < reference.count; i++) {
        if (version.parts[i] != reference.parts[i]) {
            return version.parts[i] < reference.parts[i] ? -1 : 1;
        }
    }
    return 0;
}

bool TakeNumber(std::string_view* text, uint32_t* number) {
    // Takes digits only, with no sign or space before them. A number above 32 bits fails although
    // its digits are gone from the text, so callers give up on false and don't read on.
    const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), *number);
    text->remove_prefix(static_cast<size_t>(end - text->data()));
    return error == std::errc();
}
void SkipSpace(std::string_view* text) {
    text->remove_prefix(std::min(text->find_first_not_of(" \t\r\n"), text->size()));
}

std::string Format(const Version& version) {
    std::string text;
    for (const uint32_t part : version.parts) {
        text += (text.empty() ? "" : ".") + std::to_string(part);
    }
    return version.count == kUsualCount ? text : text + "#" + std::to_string(version.count);
}
std::string FormatIfPresent(const Version& version) {
    return version.IsPresent() ? Format(version) : "";
}

// Takes a version and the white space behind it off the text.
bool TakeVersion(std::string_view* text, Version* version) {
    *version = {.count = kUsualCount};
    SkipSpace(text);
    for (size_t i = 0;; i++) {
        uint32_t number;
        if (!TakeNumber(text, &number)) {
            return false;
        }
        if (i < version->parts.size()) {
            version->parts[i] = number;
        }
        if (!text->starts_with('.')) {
            break;
        }
        text->remove_prefix(1);
    }
    if (text->starts_with('#')) {
        text->remove_prefix(1);
        if (!TakeNumber(text, &version->count)) {
            return false;
        }
        // Compare uses the count as a bound for `parts`, which has four. With "#0" the version
        // counts as absent.
        version->count = std::min<uint32_t>(version->count, version->parts.size());
    }
    SkipSpace(text);
    return true;
}

// ---- Components --------------------------------------------------------------------------------

enum class ComponentStatus {
    Blacklisted,
    TooOld,
    TooNew,
    SupportedOld,
    SupportedNew,
    Current,
    Additional,
    Missing,
    NotInstalled,
    Gone,
};

// NameOf takes the status as an index, so both lists must keep the same order.
constexpr const char* kStatusNames[] = {"blacklisted",
                                        "too old",
                                        "too new",
                                        "supported old",
                                        "supported new",
                                        "current",
                                        "additional in the guest",
                                        "missing from the guest",
                                        "not installed",
                                        "gone"};
const char* NameOf(ComponentStatus status) { return kStatusNames[static_cast<size_t>(status)]; }

// Gathers what three manifests say of one name: the host's and the guest's each give a version,
// the third gives the limits. Of the manifests, only the guest's sets isInstalled.
struct Component {
    Version guest;
    Version host;
    Version oldest;
    Version newest;
    std::vector<Version> illegal;
    bool isInstalled = false;
};

using Components = std::map<std::string, Component, ToolsNameLess>;

// The first test that fits decides, so the order is part of the result: a blacklisted version
// stays so even when it is also too old. The limits are optional, and either can be absent without
// the other.
ComponentStatus Judge(const Component& component) {
    const Version& guest = component.guest;
    if (!guest.IsPresent()) {
        return component.host.IsPresent() ? ComponentStatus::Missing : ComponentStatus::Gone;
    }
    if (!component.isInstalled) {
        return ComponentStatus::NotInstalled;
    }
    // An entry with fewer parts bars a whole series: "10.2#2" fits 10.2.0 as well as 10.2.7.
    if (std::ranges::any_of(component.illegal,
                            [&](const Version& version) { return Compare(guest, version) == 0; })) {
        return ComponentStatus::Blacklisted;
    }
    if (component.oldest.IsPresent() && Compare(guest, component.oldest) < 0) {
        return ComponentStatus::TooOld;
    }
    if (component.newest.IsPresent() && Compare(guest, component.newest) > 0) {
        return ComponentStatus::TooNew;
    }
    if (!component.host.IsPresent()) {
        return ComponentStatus::Additional;
    }
    const int order = Compare(guest, component.host);
    return order < 0   ? ComponentStatus::SupportedOld
           : order > 0 ? ComponentStatus::SupportedNew
                       : ComponentStatus::Current;
}

// What the log is to have. The host's manifest and the one beside the image ask for it, with
// "components.log" and "result.log".
struct LogWishes {
    bool components = false;
    bool result = false;
};

bool IsTrue(const std::string& value) {
    return StrUtil_EqualsNoCase(value, "TRUE") || value == "1";
}

// Allowed is the file that the log calls AVR, with the limits.
enum class Manifest { Host, Guest, Allowed };

// Null, or why the entry doesn't count.
const char* Enter(Components* components, LogWishes* wishes, Manifest manifest,
                  const std::string& name, const std::string& value) {
    // The last dot counts, so a component's name may have dots itself: "a.b.version" belongs to
    // "a.b".
    const size_t dot = name.rfind('.');
    if (dot == std::string::npos) {
        return "No '.' in the name";
    }
    const std::string suffix = name.substr(dot + 1);
    const bool isAllowed = manifest == Manifest::Allowed;
    const auto is = [&](const char* text) { return StrUtil_EqualsNoCase(suffix, text); };
    if (is("log")) {
        bool* const wish = StrUtil_EqualsNoCase(name, "components.log") ? &wishes->components
                           : StrUtil_EqualsNoCase(name, "result.log")   ? &wishes->result
                                                                        : nullptr;
        // The host's manifest is entered before Allowed, so the latter has the last word when both
        // name a wish. The guest can't switch the host's log on or off.
        if (wish != nullptr && manifest != Manifest::Guest) {
            *wish = IsTrue(value);
        }
        return wish == nullptr ? "Unknown debug entry" : nullptr;
    }
    if (is("installed")) {
        if (manifest != Manifest::Guest) {
            return "Installed flag in non-guest file";
        }
        (*components)[name.substr(0, dot)].isInstalled = IsTrue(value);
        return nullptr;
    }
    if (!is("version") && !is("version_max") && !is("version_illegal")) {
        return "Unknown entry";
    }
    if (!is("version") && !isAllowed) {
        return is("version_max") ? "Maximum version in non-AVR file"
                                 : "Illegal version in non-AVR file";
    }
    Component& component = (*components)[name.substr(0, dot)];
    std::string_view text = value;
    Version version;
    if (is("version_illegal")) {
        // TakeVersion has eaten the space behind the version, so a comma or the end must follow.
        // Versions in front of a bad one stay in force.
        while (TakeVersion(&text, &version)) {
            component.illegal.push_back(version);
            if (text.empty()) {
                return nullptr;
            }
            if (!text.starts_with(',')) {
                break;
            }
            text.remove_prefix(1);
        }
        return "Cannot parse illegal version";
    }
    Version* const slot = is("version_max")            ? &component.newest
                          : isAllowed                  ? &component.oldest
                          : manifest == Manifest::Host ? &component.host
                                                       : &component.guest;
    if (slot->IsPresent()) {
        return "Multiple identical entries";
    }
    // The slot is written only once the whole text has been read, so a bad entry leaves it absent
    // and a later good one can still fill it.
    if (!TakeVersion(&text, &version) || !text.empty()) {
        return "Cannot parse version";
    }
    *slot = version;
    return nullptr;
}

bool EnterAll(Components* components, LogWishes* wishes, Manifest manifest,
              const std::string& text) {
    const DictionaryPtr dict = Dictionary_Create();
    MsgList messages;
    // A text that can't be parsed returns before anything is entered, so the components stay as
    // they were.
    if (!Dictionary_LoadFromBufferMsgs(dict.get(), text, DictionaryKeep::Nothing, &messages)) {
        return false;
    }
    Dictionary_Iterate(
        dict.get(),
        [&](const std::string& name, const std::string& value, int) {
            const char* const reason = Enter(components, wishes, manifest, name, value);
            // A refused entry of the guest's leaves no line in the log.
            if (reason != nullptr && manifest != Manifest::Guest) {
                Log("ToolsVersion: %s: %s = %s\n", reason, name.c_str(), value.c_str());
            }
            return true;
        },
        false);
    return true;
}

// The tools as a whole, which older guests report under other names.
Component TakeWhole(Components* components) {
    // Taking the entry out of the map matters: what stays there is judged as components, and
    // ToolsVersion_CompareManifests looks at whether any are left.
    const auto take = [&](const char* name) {
        const auto node = components->extract(name);
        return node.empty() ? Component() : node.mapped();
    };
    Component whole = take("monolithic");
    const Component legacy = take("legacy");
    // Each version is filled by itself, so the guest's may be from "legacy" and the host's from
    // "monolithic". The newest and the illegal ones aren't taken over from "legacy".
    for (const auto slot : {&Component::guest, &Component::host, &Component::oldest}) {
        if (!(whole.*slot).IsPresent()) {
            whole.*slot = legacy.*slot;
        }
    }
    // The upgrader's version stands in when the guest reports neither name. It is only copied: the
    // upgrader stays in the map as a component.
    const auto upgrader = components->find("upgrader");
    if (!whole.guest.IsPresent() && upgrader != components->end()) {
        whole.guest = upgrader->second.guest;
    }
    // Without this, Judge would answer NotInstalled for a guest that gives a version but no flag.
    whole.isInstalled = true;
    return whole;
}

Status StatusOf(ComponentStatus status) {
    switch (status) {
        case ComponentStatus::Blacklisted:
            return Status::Blacklisted;
        case ComponentStatus::TooOld:
            return Status::TooOld;
        case ComponentStatus::TooNew:
            return Status::TooNew;
        case ComponentStatus::SupportedOld:
            return Status::SupportedOld;
        case ComponentStatus::SupportedNew:
            return Status::SupportedNew;
        case ComponentStatus::Current:
            return Status::Current;
        // Missing, Gone, Additional and NotInstalled have no counterpart for the tools as a whole;
        // Unknown makes ToolsVersion_GetStatus go by the version number.
        default:
            return Status::Unknown;
    }
}

// ---- The log -----------------------------------------------------------------------------------

using Holders = std::map<ComponentStatus, std::vector<std::string>>;

void LogComponents(const Component& monolithic, const Components& components) {
    const auto row = [](const char* name, const char* status, const std::string& guest,
                        char installed, const std::string& host, const std::string& oldest,
                        const std::string& newest, const std::string& illegal) {
        // The heading goes through the same format as the rows. The status is cut to 11
        // characters, so "supported old" shows as "supported o".
        Log("ToolsVersion: %-24s: %-11.11s %-16s %c %-16s %-16s %-16s %s\n", name, status,
            guest.c_str(), installed, host.c_str(), oldest.c_str(), newest.c_str(),
            illegal.c_str());
    };
    const auto component = [&](const char* name, const Component& item) {
        std::string illegal;
        for (const Version& version : item.illegal) {
            illegal += (illegal.empty() ? "" : ", ") + Format(version);
        }
        row(name, NameOf(Judge(item)), FormatIfPresent(item.guest), item.isInstalled ? 'Y' : 'N',
            FormatIfPresent(item.host), FormatIfPresent(item.oldest), FormatIfPresent(item.newest),
            illegal);
    };
    row("Component", "Status", "Guest", 'I', "Host", "AVR Min", "AVR Max", "AVR Illegal");
    component("monolithic", monolithic);
    for (const auto& [name, item] : components) {
        component(name.c_str(), item);
    }
}

// "a", "a and b", or "a, b, and c".
std::string JoinNames(const std::vector<std::string>& names) {
    std::string text = names.front();
    for (size_t i = 1; i < names.size(); i++) {
        const bool isLast = i + 1 == names.size();
        text += std::string(names.size() > 2 ? "," : "") + (isLast ? " and " : " ") + names[i];
    }
    return text;
}

// The first of many, and how many more there are.
std::string NameSome(const std::vector<std::string>& names) {
    // Three names a, b and c become "a and 2 more components".
    return names.size() <= 2
               ? JoinNames(names)
               : names.front() + " and " + std::to_string(names.size() - 1) + " more components";
}

Status Explain(ComponentStatus status, const std::vector<std::string>& names) {
    Log("ToolsVersion: Status is %s because this is status of %s.\n", NameOf(status),
        NameSome(names).c_str());
    return StatusOf(status);
}

// ---- The host's manifest -----------------------------------------------------------------------

std::optional<std::string> ReadManifest(Iso9660Reader* reader) {
    constexpr uint32_t kMaxLength = 1 << 20;
    Iso9660Handle directory;
    Iso9660DirEntry entry;
    if (Iso9660_OpenDir(reader, "/", &directory) != ISO9660_SUCCESS) {
        return {};
    }
    while (Iso9660_ReadDir(reader, &directory, &entry) == ISO9660_SUCCESS) {
        // The length comes from the image and sizes the buffer below, so it is limited to 1 MiB
        // first. An entry that is too long or can't be read doesn't end the search.
        if (!StrUtil_EqualsNoCase(entry.name, "manifest.txt") || entry.length > kMaxLength) {
            continue;
        }
        Iso9660Handle file;
        std::vector<uint8_t> text(entry.length);
        size_t length = 0;
        if (Iso9660_OpenFile(entry, &file) == ISO9660_SUCCESS &&
            Iso9660_ReadFile(reader, &file, text, &length) == ISO9660_SUCCESS) {
            return std::string(text.begin(), text.begin() + static_cast<ptrdiff_t>(length));
        }
    }
    return {};
}

std::optional<std::string> ExtractManifest(const ToolsISOImage& image, ToolsISOTrust need) {
    std::unique_ptr<Iso9660Reader> reader;
    const ToolsISOReader::Result result = ToolsISO_OpenFiles(
        image.path,
        need == ToolsISOTrust::Signed ? ToolsISOHashes::Required : ToolsISOHashes::Optional,
        image.extensions, &reader);
    if (result != ToolsISOReader::Result::Success) {
        Log(result == ToolsISOReader::Result::BadSignature
                ? "Failed to verify signature for Tools ISO image.\n"
                : "Failed to open Tools ISO image.\n");
        return {};
    }
    std::optional<std::string> manifest = ReadManifest(reader.get());
    if (!manifest) {
        Log("Failed to extract version file from Tools ISO image.\n");
    }
    return manifest;
}

std::mutex cacheLock;  // guards cacheDirectory
std::string cacheDirectory;

// An image counts as new from the moment it was put in its place: packages keep the time at which
// it was made.
bool IsFresh(const std::string& cached, const std::string& image) {
    struct stat copy;
    struct stat original;
    if (stat(cached.c_str(), &copy) != 0 || stat(image.c_str(), &original) != 0) {
        return false;
    }
    const auto time = [](const timespec& at) { return std::pair(at.tv_sec, at.tv_nsec); };
    // An image made on day 1 and installed on day 9 keeps a modification time of day 1 but has a
    // status change on day 9, so a copy from day 5 is stale. Equal times count as fresh.
    return time(copy.st_mtim) >= time(original.st_ctim);
}

void Keep(const std::string& path, const std::string& manifest) {
    constexpr mode_t kMode = 0644;
    FileReplacement file;
    // The text goes to a new file that takes the name only when complete, so a reader gets the old
    // copy or the new one, not a part. The first step that fails ends the chain; the caller still
    // has its manifest.
    if (file.Create(path, kMode) < 0 || !file.Write(manifest) || file.Close() != 0 ||
        file.Rename(path) != 0) {
        const int error = errno;
        Log("ToolsVersion: The manifest '%s' can't be kept: %s.\n", path.c_str(),
            Err_ErrnoToString(error));
    }
}

std::optional<std::string> GetHostManifest(const ToolsISOImage& image, ToolsISOTrust need) {
    std::string directory;
    {
        // Only the copy of the name is made under the lock; reading an image may take long and
        // doesn't hold up other threads.
        const std::scoped_lock lock(cacheLock);
        directory = cacheDirectory;
    }
    if (directory.empty()) {
        return ExtractManifest(image, need);
    }
    const std::string cached = directory + "/" + image.baseName + "_manifest.txt";
    std::vector<uint8_t> text;
    if (IsFresh(cached, image.path) && ToolsISO_ReadFile(cached, &text)) {
        return std::string(text.begin(), text.end());
    }
    const std::optional<std::string> manifest = ExtractManifest(image, need);
    if (manifest) {
        Keep(cached, *manifest);
    }
    return manifest;
}

// Empty when there is none that can be trusted.
std::optional<std::string> ReadAllowed(const ToolsISOImage& image, ToolsISOTrust need) {
    const std::string path = image.path.substr(0, image.path.rfind('.')) + "_avr_manifest.txt";
    const std::string signaturePath = path + ".sig";
    std::vector<uint8_t> text;
    std::vector<uint8_t> signature;
    std::string error;
    if (!File_Exists(path)) {
        return {};
    }
    if (!ToolsISO_ReadFile(path, &text)) {
        Log("ToolsVersion: Error loading the AVR manifest '%s'.\n", path.c_str());
        return {};
    }
    if (!ToolsISO_ReadFile(signaturePath, &signature)) {
        // A missing signature is let pass unless `need` is Signed, but one that can be read must
        // match in either case.
        const bool isNeeded = need == ToolsISOTrust::Signed;
        Log("ToolsVersion: Unable to read signature file '%s'%s.\n", signaturePath.c_str(),
            isNeeded ? "" : ", ignoring");
        if (isNeeded) {
            return {};
        }
    } else if (!ZlkSign_VerifyData(signature, text, {}, &error)) {
        Log("ToolsVersion: Error signature check failed for AVR manifest '%s'.\n", path.c_str());
        return {};
    }
    return std::string(text.begin(), text.end());
}

// ---- The oldest tools for a system -------------------------------------------------------------

constexpr uint32_t Pack(uint32_t major, uint32_t minor, uint32_t micro) {
    // Minor and micro have five bits each, so neither may pass 31: Pack(10, 3, 10) is 10,240 + 96
    // + 10 = 10,346. The guest's version has the same layout, so the two compare as plain numbers.
    return major << 10 | minor << 5 | micro;
}
constexpr uint32_t kNewestMinimum = Pack(10, 3, 10);

uint32_t MinimumFor(const std::string& system) {
    const GuestOSId id = GuestOS_FromName(system.c_str());
    // A null name becomes empty text, fits none of the images below and ends at kNewestMinimum.
    const std::string image =
        ToolsISO_GetGuestImageName(id) == nullptr ? "" : ToolsISO_GetGuestImageName(id);
    if (image == "windows.iso") {
        return GuestOS_IsWin9x(id) || GuestOS_IsWinNT4(id) ? Pack(7, 7, 0) : Pack(8, 6, 0);
    }
    if (image == "darwin.iso") {
        const bool isNewer =
            GuestOS_IsOneOf(id, {GuestOS_FromName("darwin15-64"), GuestOS_FromName("darwin16-64"),
                                 GuestOS_FromName("darwin17-64"), GuestOS_FromName("darwin18-64")});
        return isNewer ? kNewestMinimum : Pack(10, 0, 12);
    }
    return image == "linux.iso"     ? Pack(8, 6, 0)
           : image == "solaris.iso" ? Pack(9, 0, 0)
           : image == "netware.iso" ? Pack(8, 1, 0)
                                    : kNewestMinimum;
}

}  // namespace

// The worst finding wins: blacklisted, too old and too new come before anything milder, whether
// the whole or a component has it. Unknown means that the host's or the guest's text couldn't be
// parsed, or that the whole has no usable status and there are no components to go by.
ToolsVersionStatus ToolsVersion_CompareManifests(const std::string& host,
                                                 const std::optional<std::string>& allowed,
                                                 const std::string& guest) {
    Components components;
    LogWishes wishes;
    if (!EnterAll(&components, &wishes, Manifest::Host, host)) {
        Log("ToolsVersion: Error loading dictionary from host manifest.\n");
        return Status::Unknown;
    }
    const bool isRead = allowed && EnterAll(&components, &wishes, Manifest::Allowed, *allowed);
    if (allowed && !isRead) {
        Log("ToolsVersion: AVR file corrupted, ignoring AVR values\n");
    }
    // Without limits the host's version is the oldest allowed, so whatever is older than the
    // host's is TooOld and SupportedOld doesn't arise.
    if (!isRead) {
        for (auto& [name, component] : components) {
            component.oldest = component.host;
        }
    }
    if (!EnterAll(&components, &wishes, Manifest::Guest, guest)) {
        return Status::Unknown;
    }
    const Component monolithic = TakeWhole(&components);
    const ComponentStatus whole = Judge(monolithic);
    if (wishes.components) {
        LogComponents(monolithic, components);
    }
    if (components.empty()) {
        Log("ToolsVersion: Status is %s because this is status of monolithic version.\n",
            NameOf(whole));
        return StatusOf(whole);
    }
    Holders holders;
    for (const auto& [name, component] : components) {
        holders[Judge(component)].push_back(name);
    }
    if (wishes.result) {
        for (const auto& [status, names] : holders) {
            Log("ToolsVersion: %-24s: (%3zu) %s\n", NameOf(status), names.size(),
                JoinNames(names).c_str());
        }
    }
    for (const ComponentStatus status :
         {ComponentStatus::Blacklisted, ComponentStatus::TooOld, ComponentStatus::TooNew}) {
        // A copy, since the whole may be put in front, where NameSome is sure to mention it.
        std::vector<std::string> names = holders[status];
        if (whole == status) {
            names.insert(names.begin(), "monolithic version");
        }
        if (!names.empty()) {
            return Explain(status, names);
        }
    }
    const std::vector<std::string>& missing = holders[ComponentStatus::Missing];
    // A guest that lacks components is judged by the whole if that is merely older or newer, ahead
    // of any single component.
    if (!missing.empty() &&
        (whole == ComponentStatus::SupportedOld || whole == ComponentStatus::SupportedNew)) {
        Log("ToolsVersion: Status is %s because this is status of monolithic version, and %s %s "
            "missing from the guest.\n",
            NameOf(whole), NameSome(missing).c_str(), missing.size() == 1 ? "is" : "are");
        return StatusOf(whole);
    }
    for (const ComponentStatus status :
         {ComponentStatus::SupportedOld, ComponentStatus::SupportedNew}) {
        if (!holders[status].empty()) {
            return Explain(status, holders[status]);
        }
    }
    // Components that are missing, additional or not installed don't stand in the way of Current
    // when nothing above fits.
    return Status::Current;
}

void ToolsVersion_SetHostManifestCacheDir(const std::string& directory) {
    const std::scoped_lock lock(cacheLock);
    cacheDirectory = directory;
}

// Tries up to three sources in turn: the guest's manifest, its version number written as a
// manifest, and at last the number alone against kNewestMinimum. Unknown is the sign to go on to
// the next, so a comparison that fails for want of an image or a host manifest still ends in an
// answer.
ToolsVersionStatus ToolsVersion_GetStatus(const std::string& libDir, const ToolsVersionGuest& guest,
                                          const std::optional<std::string>& hint,
                                          ToolsISOTrust need) {
    constexpr int32_t kFirstType = -1, kLastType = 2;
    if (guest.type < kFirstType || guest.type > kLastType) {
        return Status::Unmanaged;
    }
    const auto compare = [&](const std::string& manifest) {
        const auto image = ToolsISO_Select(libDir, guest.system, hint, need);
        const auto host = image ? GetHostManifest(*image, need) : std::nullopt;
        if (!host) {
            Log("Error getting host tools manifest files.\n");
            return Status::Unknown;
        }
        return ToolsVersion_CompareManifests(*host, ReadAllowed(*image, need), manifest);
    };
    Status status = guest.manifest.empty() ? Status::Unknown : compare(guest.manifest);
    if (status == Status::Unknown) {
        // Both values are marks and not versions, so they have to be caught before the number is
        // split into parts.
        if (guest.version == kToolsVersionNone) {
            return Status::NoTools;
        }
        if (guest.version == kToolsVersionUnmanaged) {
            return Status::Unmanaged;
        }
        // 10,346 becomes "10.3.10": 10,346 >> 10 is 10, the next five bits are 3 and the last five
        // 10. The guest names no components this way, so those that the host lists count as
        // missing, and a whole that is older or newer decides.
        status = compare("monolithic.version = \"" + std::to_string(guest.version >> 10) + "." +
                         std::to_string(guest.version >> 5 & 0x1F) + "." +
                         std::to_string(guest.version & 0x1F) + "\"\n");
    }
    // The system's minimum overrules what the manifests gave, even Current.
    if (guest.version < MinimumFor(guest.system)) {
        return Status::TooOld;
    }
    if (status != Status::Unknown) {
        return status;
    }
    return guest.version >= kNewestMinimum ? Status::Current : Status::SupportedOld;
}
