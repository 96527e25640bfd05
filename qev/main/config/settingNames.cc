#include "qev/main/config/settingNames.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>
#include <string_view>
#include <vector>

#include "lib/adapterTable/adapterTable.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/panic/panic.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"

namespace {

// Lines of a text, found without regard to case. Every power-on needs this for thousands of lines,
// so it takes no memory but for their places in the text.
class LineSet {
  public:
    explicit LineSet(const char* text) : text_(text) {}

    void Insert(std::string_view line) {
        uint32_t& place = places_[Find(line)];
        if (place == 0) {
            VERIFY(++count_ < kSlots);
            place = static_cast<uint32_t>(line.data() - text_) + 1;
        }
    }
    bool Contains(std::string_view name) const { return places_[Find(name)] != 0; }

    template <typename Use>
    void ForEach(const Use& use) const {
        for (const uint32_t place : places_) {
            if (place != 0) {
                const char* const line = text_ + place - 1;
                use(std::string_view(line, strchr(line, '\n')));
            }
        }
    }

  private:
    static constexpr size_t kSlots = 1 << 15;

    // The slot that has the name, or where it would be.
    size_t Find(std::string_view name) const {
        size_t slot = SlotOf(name);
        for (; places_[slot] != 0; slot = (slot + 1) % kSlots) {
            const char* const line = text_ + places_[slot] - 1;
            if (strncasecmp(line, name.data(), name.size()) == 0 && line[name.size()] == '\n') {
                break;
            }
        }
        return slot;
    }
    // The bit that tells small letters from capitals doesn't count.
    static size_t SlotOf(std::string_view text) {
        uint32_t hash = 2166136261;  // FNV-1a
        for (const char c : text) {
            hash = (hash ^ (static_cast<uint8_t>(c) | 0x20u)) * 16777619;
        }
        return (hash ^ hash >> 16) % kSlots;
    }

    const char* const text_;
    size_t count_ = 0;
    std::vector<uint32_t> places_ = std::vector<uint32_t>(kSlots);  // from 1 on
};

// Their rest isn't a text of the sources: users, guests and messages name it, or the list of
// processor features.
constexpr std::string_view kFreePrefixes[] = {"guestinfo.", "answer.", "featMask.",
                                              "featureCompat."};

template <typename Use>
void ForEachLine(std::string_view text, const Use& use) {
    for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
        use(text.substr(0, end));
    }
}

// Whether the printf format can give the name. A string in it has no dots, but at the end.
bool Matches(std::string_view format, std::string_view name) {
    while (!format.empty() && format.front() != '%') {
        if (name.empty() || tolower(format.front()) != tolower(name.front())) {
            return false;
        }
        format.remove_prefix(1);
        name.remove_prefix(1);
    }
    if (format.empty()) {
        return name.empty();
    }
    const size_t conversion = format.find_first_of("sdiuxX", 1);
    if (conversion == format.npos) {
        return false;
    }
    const bool isText = format[conversion] == 's';
    const bool isDecimal = !isText && tolower(format[conversion]) != 'x';
    format.remove_prefix(conversion + 1);
    if (isText && format.empty()) {
        return !name.empty();
    }
    for (size_t i = 0; i < name.size(); i++) {
        if (isText ? name[i] == '.' : isDecimal ? isdigit(name[i]) == 0 : isxdigit(name[i]) == 0) {
            return false;
        }
        if (Matches(format, name.substr(i + 1))) {
            return true;
        }
    }
    return false;
}

// "sata0:0" and "serial1" become "sata" and "serial".
std::string_view WithoutNumbers(std::string_view name) {
    const size_t last = name.find_last_not_of("0123456789:");
    return name.substr(0, last == name.npos ? 0 : last + 1);
}

// Ports that aren't in the table of adapters. The firmware places no further ones.
constexpr struct {
    std::string_view name;
    int count;
} kPorts[] = {{"floppy", 2}, {"parallel", 3}, {"serial", 4}};

// Settings that turn on what the machine of this system hasn't got.
constexpr struct {
    std::string_view name;
    const char* lacking;
} kLacking[] = {
    {"guestIntegrity.enable", "guest integrity"},
    {"vvtd.enable", "virtual IOMMU"},
    {"chipset.useApmBattery", "APM"},
    {"RemoteDisplay.vnc.webSocket.port", "WebSocket for viewers"},
    {"RemoteDisplay.vnc.quarnSocket.port", "quarnSocket for viewers"},
};

// The owner of a device's settings: "ethernet0", "serial1", or "sata0:0", which is on an adapter.
struct Place {
    const AdapterClass* adapter = nullptr;  // null for a port
    int number = 0;
    int child = -1;
    int count = 1;  // how many of its kind there can be
};

std::optional<Place> ParsePlace(std::string_view owner) {
    const std::string_view kind = WithoutNumbers(owner);
    Place place;
    for (const auto& port : kPorts) {
        if (StrUtil_EqualsNoCase(kind, port.name)) {
            place.count = port.count;
        }
    }
    if (place.count == 1) {
        place.adapter = AdapterTable_FindClass(std::string(kind));
        if (place.adapter == nullptr) {
            return {};
        }
        place.count = place.adapter->maxInstances;
    }
    const size_t colon = std::min(owner.find(':'), owner.size());
    const std::string number(owner.substr(kind.size(), colon - kind.size()));
    const bool hasChild = colon < owner.size();
    if (number.empty() != (place.count == 1) ||
        (!number.empty() && !StrUtil_ParseInt32(&place.number, number)) ||
        (hasChild && !StrUtil_ParseInt32(&place.child, std::string(owner.substr(colon + 1))))) {
        return {};
    }
    return place;
}

class Names {
  public:
    Names() {
        ForEachLine(settingTexts, [this](std::string_view text) {
            if (text.starts_with("%s.") && !text.starts_with("%s.%")) {
                deviceSettings_.push_back(text.substr(3));
            } else if (text.find('%') == text.npos) {
                plain_.Insert(text);
            } else if (!text.starts_with('%') && !text.ends_with("%d.%s")) {
                formats_.push_back(text);
            }
        });
    }

    bool Know(std::string_view name) const {
        if (Holds(name) || std::ranges::any_of(kFreePrefixes, [name](std::string_view prefix) {
                return StrUtil_StartsWithNoCase(name, prefix);
            })) {
            return true;
        }
        for (size_t dot = name.find('.'); dot != name.npos; dot = name.find('.', dot + 1)) {
            if (KnowOwner(name.substr(0, dot)) && KnowRest(name, dot)) {
                return true;
            }
        }
        return false;
    }

    // The names that may have been meant; at most 3.
    std::vector<std::string> Suggest(std::string_view name) const {
        const size_t dot = std::min(name.find('.'), name.size());
        const std::string_view owner = name.substr(0, dot);
        std::vector<std::string_view> candidates;
        std::string prefix;
        if (dot < name.size() && ParsePlace(owner)) {
            prefix = std::string(owner) + ".";
            name.remove_prefix(dot + 1);
            candidates = deviceSettings_;
            for (const std::string_view format : formats_) {
                const size_t end = format.find('.');
                if (end != format.npos && StrUtil_StartsWithNoCase(format, WithoutNumbers(owner))) {
                    candidates.push_back(format.substr(end + 1));
                }
            }
        } else {
            const auto add = [&candidates](std::string_view text) { candidates.push_back(text); };
            ForEachLine(settingWords, add);
            plain_.ForEach([&add](std::string_view text) {
                if (text.find('.', 1) != text.npos && !text.starts_with("msg.")) {
                    add(text);
                }
            });
        }
        std::erase_if(candidates,
                      [](std::string_view text) { return text.find('%') != text.npos; });
        std::vector<std::string> found;
        for (const std::string_view closest : StrUtil_FindClosest(name, candidates)) {
            found.push_back(prefix + std::string(closest));
        }
        return found;
    }

  private:
    static bool Match(const std::vector<std::string_view>& formats, std::string_view name) {
        return std::ranges::any_of(
            formats, [name](std::string_view format) { return Matches(format, name); });
    }
    bool Holds(std::string_view name) const {
        return plain_.Contains(name) || Match(formats_, name);
    }
    bool KnowOwner(std::string_view owner) const {
        return Holds(owner) || Holds(WithoutNumbers(owner)) ||
               Holds(std::string(owner) + ".");  // a prefix to which the rest is added
    }
    bool KnowRest(std::string_view name, size_t dot) const {
        const std::string_view rest = name.substr(dot + 1);
        if (Match(deviceSettings_, rest) || Holds(name.substr(dot))) {
            return true;
        }
        // Disks and ports read nothing by single words. Network adapters do, and so do others.
        const std::optional<Place> place = ParsePlace(name.substr(0, dot));
        const bool hasFormats = place && (place->child >= 0 || place->adapter == nullptr);
        return !hasFormats && Holds(rest);
    }

    LineSet plain_{settingTexts};
    std::vector<std::string_view> formats_;
    std::vector<std::string_view> deviceSettings_;  // formats behind "%s."
};

bool Exists(const Place& place) {
    if (place.number >= place.count) {
        return false;
    }
    if (place.child < 0 || place.adapter == nullptr) {
        return place.child < 0;
    }
    int children = place.adapter->childCount;
    if (children < 0) {  // the most that an adapter of any type has
        children = std::max(
            16, FTConfig_GetMaxUnits(ConfigDB_GetCfgView(),
                                     AdapterTable_InstanceName(*place.adapter, place.number)));
    }
    return place.child < children;
}

// The adapter that a disk or drive lacks; empty when it has one.
std::string FindMissingAdapter(const Place& place) {
    constexpr std::string_view kDiskAdapters[] = {"scsi", "sata", "nvme"};
    if (place.child < 0 || place.adapter == nullptr ||
        std::ranges::find(kDiskAdapters, place.adapter->name) == std::end(kDiskAdapters)) {
        return {};
    }
    std::string adapter = AdapterTable_InstanceName(*place.adapter, place.number);
    return ConfigDB_GetBool(false, "%s.present", adapter.c_str()) ? std::string() : adapter;
}

// What the setting asks for in vain; null: nothing.
const char* FindLacking(std::string_view name, std::string_view value) {
    if (value.empty() || value == "0" || StrUtil_EqualsNoCase(value, "FALSE")) {
        return nullptr;
    }
    const auto row = std::ranges::find_if(
        kLacking, [name](const auto& lacking) { return StrUtil_EqualsNoCase(lacking.name, name); });
    return row != std::end(kLacking) ? row->lacking : nullptr;
}

bool IsWithoutUse(std::string_view name) {
    bool found = false;
    ForEachLine(settingsWithoutUse,
                [&](std::string_view unused) { found |= StrUtil_EqualsNoCase(unused, name); });
    return found;
}

std::string Explain(const Names& names, const std::string& name) {
    std::string reason;
    for (const std::string& suggestion : names.Suggest(name)) {
        reason += (reason.empty() ? "is unknown; did you mean \"" : "\" or \"") + suggestion;
    }
    return reason.empty() ? "is unknown" : reason + "\"?";
}

}  // namespace

std::vector<SettingComplaint> SettingNames_Check() {
    const Names names;
    std::vector<SettingComplaint> complaints;
    const auto complain = [&complaints](std::string name, std::string reason) {
        if (std::ranges::find(complaints, name, &SettingComplaint::name) == complaints.end()) {
            complaints.push_back({std::move(name), std::move(reason)});
        }
    };
    ConfigDB_IterateDictionary(
        [&](const std::string& name, const std::string& value, int) {
            const std::string owner = name.substr(0, name.find('.'));
            const std::optional<Place> place = ParsePlace(owner);
            if (place && !Exists(*place)) {
                complain(owner, "is no place for a device");
            } else if (const char* const lacking = FindLacking(name, value)) {
                complain(name, std::string("asks in vain: there is no ") + lacking);
            } else if (IsWithoutUse(name)) {
                complain(name, "isn't used");
            } else if (!names.Know(name)) {
                complain(name, Explain(names, name));
            } else if (place && StrUtil_EndsWith(name, ".present") &&
                       ConfigDB_GetBool(false, "%s", name.c_str())) {
                if (const std::string adapter = FindMissingAdapter(*place); !adapter.empty()) {
                    complain(owner, "needs " + adapter + ".present = \"TRUE\"");
                }
            }
            return true;
        },
        ConfigLayer::Config);
    return complaints;
}

void SettingNames_Warn() {
    std::string text;
    for (const SettingComplaint& complaint : SettingNames_Check()) {
        text += "\n    " + complaint.name + " " + complaint.reason;
    }
    if (!text.empty()) {
        Msg_AppendAndPost(
            MsgSeverity::Notice,
            "@&!*@*@(msg.config.noEffect)These settings of the virtual machine's file "
            "have no effect:%s\n",
            text.c_str());
    }
}
