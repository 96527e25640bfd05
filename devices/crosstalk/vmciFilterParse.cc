// The text form of VMCI filters. See vmciFilterParse.h.
#include "devices/crosstalk/vmciFilterParse.h"

#include <algorithm>
#include <ranges>

#include "lib/string/strUtil.h"

namespace {

using Record = VMCIFilterRecord;
using Fault = std::optional<std::string>;  // empty: none

constexpr uint32_t kFirstFreeResource = 12;
// A key, the equals sign and a value take at least three characters.
constexpr size_t kShortestItem = 3;

// The keys whose value is one of some characters, and then the port's.
enum Key { ACTION, PROTOCOL, DIRECTION, PORT, NUM_KEYS };
// In the order of Key, since the position found here is used as the key.
constexpr std::string_view kKeys[] = {"action", "protocol", "direction", "dstport"};
// The position of a character is the value of its enumerator in VMCIFilterRecord, so both must
// change together: "d" is at 1 in the first string and becomes DENY.
constexpr std::string_view kCharacters[] = {"ad", "hqnds*", "gh*"};

// Removes spaces only. In a text of nothing but spaces the prefix takes everything, and the second
// search's npos + 1 wraps to 0, which gives an empty string.
std::string Trim(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return std::string(text.substr(0, text.find_last_not_of(' ') + 1));
}

// An empty text has one part.
std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (const auto part : std::views::split(text, separator)) {
        parts.emplace_back(part.begin(), part.end());
    }
    // Splitting an empty view yields no parts at all. The one added here makes the empty filter in
    // "a;;b" fail as too short instead of passing unseen.
    parts.resize(std::max<size_t>(parts.size(), 1));
    return parts;
}

// Accepts "*", "5", "5-", "-9" and "5-9". A missing begin means 0 and a missing end the highest
// port, while "5" alone gives the range 5 to 5.
Fault ParsePorts(const std::string& text, Record* record) {
    record->firstPort = 0;
    record->lastPort = Record::kHighestPort;
    if (text == "*") {
        return {};
    }
    if (text.empty() || text == "-") {
        return text.empty() ? "invalid port/rid value" : "empty range";
    }
    const size_t dash = text.find('-');
    if (dash != 0 && (!StrUtil_ParseUint32(&record->firstPort, text.substr(0, dash)) ||
                      record->firstPort > Record::kHighestPort)) {
        return "invalid port/rid begin value";
    }
    // Signed and wider than a port, so that the end in "5--3" is seen as -3 and reported as
    // negative instead of wrapping to a large port.
    int64_t last = dash == text.npos ? record->firstPort : Record::kHighestPort;
    if (dash != text.npos && dash + 1 != text.size() &&
        (!StrUtil_ParseInt64(&last, text.substr(dash + 1)) || last > Record::kHighestPort)) {
        return "invalid port/rid end value";
    }
    if (last < record->firstPort) {
        return last < 0 ? "negative port/rid end value" : "invalid range specification";
    }
    record->lastPort = static_cast<uint32_t>(last);
    return {};
}

// False when nothing of the range is left.
bool SpareReservedResources(Record* record) {
    // A hypervisor range of 0 to 20 becomes 12 to 20, while 3 to 11 becomes 12 to 11, which is
    // empty. Records for any protocol are not cut here.
    if (record->protocol == Record::HYPERVISOR) {
        record->firstPort = std::max(record->firstPort, kFirstFreeResource);
    }
    return record->firstPort <= record->lastPort;
}

Fault ParseFilter(std::string_view filter, Record* record) {
    // An entry stays empty until its key is seen, which is how both duplicate and missing keys are
    // found.
    std::optional<size_t> values[NUM_KEYS];
    for (const std::string_view item : Split(filter, ',')) {
        const size_t equals = item.find('=');
        if (item.size() < kShortestItem || equals == item.npos) {
            return item.size() < kShortestItem ? "too short" : "missing =";
        }
        const std::string name = Trim(item.substr(0, equals));
        const std::string value = Trim(item.substr(equals + 1));
        const auto key = std::ranges::find(kKeys, name) - kKeys;
        if (key == NUM_KEYS) {
            return name;
        }
        if (values[key]) {
            return "duplicate " + name + " value";
        }
        if (key == PORT) {
            // Only marks the key as seen; the ports go straight into the record.
            values[key] = 0;
            if (const Fault fault = ParsePorts(value, record)) {
                return fault;
            }
        } else if (values[key] = kCharacters[key].find(value);
                   value.size() != 1 || values[key] == value.npos) {
            // The length matters because a search also finds an empty value, or "ad" as a whole,
            // at position 0, and would take either for the first character.
            return "invalid " + name + " value";
        }
    }
    if (const auto missing = std::ranges::find(values, std::optional<size_t>());
        missing != std::end(values)) {
        return "missing " + std::string(kKeys[missing - values]) + " keyword";
    }
    record->action = static_cast<Record::Action>(*values[ACTION]);
    record->protocol = static_cast<Record::Protocol>(*values[PROTOCOL]);
    // Hypervisor and queue pair rules apply only towards the host, whatever direction the text
    // gives. The keyword is still required.
    record->direction = record->protocol <= Record::QUEUE_PAIR
                            ? Record::HOST
                            : static_cast<Record::Direction>(*values[DIRECTION]);
    return SpareReservedResources(record) ? Fault{} : "cannot block reserved hypervisor range";
}

// The reverse of ParsePorts: 0 to 9 gives "-9", 5 to the highest port "5-", 5 to 5 just "5".
std::string FormatPorts(const Record& record) {
    const bool openEnd = record.lastPort == Record::kHighestPort;
    const std::string last = std::to_string(record.lastPort);
    if (record.firstPort == 0) {
        return openEnd ? "*" : "-" + last;
    }
    return std::to_string(record.firstPort) + (openEnd                               ? "-"
                                               : record.firstPort == record.lastPort ? ""
                                                                                     : "-" + last);
}

}  // namespace

std::optional<std::vector<Record>> FilterRules_Parse(std::string_view text, std::string* error) {
    const std::string trimmed = Trim(text);
    std::vector<Record> records;
    // An empty text is valid and gives an empty list, unlike a fault, which gives no list.
    if (trimmed.empty()) {
        return records;
    }
    for (const std::string_view filter : Split(trimmed, ';')) {
        // The record is added before it is parsed, so on a fault the size of the list is the
        // number of the faulty filter, counted from 1.
        if (const Fault fault = ParseFilter(filter, &records.emplace_back())) {
            if (error != nullptr) {
                *error = "error: " + *fault + " in filter " + std::to_string(records.size()) +
                         " when parsing filters.";
            }
            return {};
        }
    }
    return records;
}

std::optional<std::string> FilterRules_Format(std::span<const Record> records) {
    std::string text;
    // Works on a copy, as sparing the reserved resources may change the range: a hypervisor record
    // of 0 to 20 is written as 12-20. A record with nothing left makes the whole call fail.
    for (Record record : records) {
        if (record.lastPort > Record::kHighestPort || !SpareReservedResources(&record)) {
            return {};
        }
        text += text.empty() ? "" : ";";
        const size_t values[] = {record.action, record.protocol, record.direction};
        for (const Key key : {ACTION, PROTOCOL, DIRECTION}) {
            // The enumerators serve as positions in kCharacters, so a value outside the string
            // must be caught before the lookup.
            if (values[key] >= kCharacters[key].size()) {
                return {};
            }
            text += std::string(kKeys[key]) + "=" + kCharacters[key][values[key]] + ",";
        }
        text += std::string(kKeys[PORT]) + "=" + FormatPorts(record);
    }
    return text;
}
