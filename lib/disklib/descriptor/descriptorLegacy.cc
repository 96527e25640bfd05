// Reading the plain and the device form, and rewriting their version lines.
#include "lib/disklib/descriptor/descriptorLegacy.h"

#include <algorithm>
#include <cstdio>
#include <iomanip>
#include <sstream>

#include "lib/disklib/diskLibOptions.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

// A DRIVETYPE or DEVICE line further down than this does not count when the form is determined.
constexpr size_t kLinesWithMarks = 22;
// Applies to the plain form: the 10000th extent is accepted, the next one refused. The device form
// has no such check.
constexpr size_t kMaxPlainExtents = 10000;
constexpr size_t kMaxDevicePath = 64;

struct NumberLine {
    const char* keyword;
    const char* entry;
};
// Used in both directions: ReadLine stores these lines as entries, and DescriptorComposeLegacy
// drops the old ones and writes new ones in this order.
constexpr NumberLine kVersionLines[] = {{"#vm|VERSION", DDB_HW_VERSION},
                                        {"#vm|TOOLSVERSION", DDB_TOOLS_VERSION}};
// Read in the plain form only. The device form takes its geometry from the device.
constexpr NumberLine kGeometryLines[] = {{"CYLINDERS", DDB_GEOMETRY.cylinders},
                                         {"HEADS", DDB_GEOMETRY.heads},
                                         {"SECTORS", DDB_GEOMETRY.sectors}};

enum class Form { None, Plain, Device };

// Exactly one of the two marks must be present. With DEVICE and DRIVETYPE both found, or neither,
// the text is of no legacy form.
Form FormOf(std::string_view text) {
    std::vector<std::string_view> lines = DescriptorSplitLines(text);
    // The min keeps resize from lengthening a short text with empty lines.
    lines.resize(std::min(lines.size(), kLinesWithMarks));
    const auto has = [&](std::string_view mark) {
        return std::ranges::any_of(lines,
                                   [&](std::string_view line) { return line.starts_with(mark); });
    };
    const bool device = has("DEVICE");
    return device == has("DRIVETYPE") ? Form::None : device ? Form::Device : Form::Plain;
}

// The keyword is matched as a prefix and the text after the number is ignored, so "HEADS 16 x"
// gives 16. A keyword without a number gives no value, and the line is then tried as something
// else. sscanf needs a terminated string, hence the copy of the view.
std::optional<int> NumberAfter(std::string_view line, std::string_view keyword) {
    int number;
    if (!line.starts_with(keyword) ||
        sscanf(std::string(line.substr(keyword.size())).c_str(), "%d", &number) != 1) {
        return std::nullopt;
    }
    return number;
}

// Starts behind the keyword and skips blanks: "DRIVETYPE ide" gives "ide".
std::optional<std::string> WordAfter(std::string_view line, std::string_view keyword) {
    size_t index = keyword.size();
    return line.starts_with(keyword) ? StrUtil_NextToken(&index, line, " \t") : std::nullopt;
}

// True when the line was one of the known ones and its number has been stored.
bool ReadNumberLine(std::string_view line, std::span<const NumberLine> known, DescriptorDB* db) {
    for (const NumberLine& candidate : known) {
        if (const std::optional<int> number = NumberAfter(line, candidate.keyword)) {
            db->Set(candidate.entry, std::to_string(*number));
            return true;
        }
    }
    return false;
}

// Its steps return the reason for a refusal, or null.
struct Reader {
    // Called once for each line in order, then Finish once. After a refusal the reader is not used
    // again.
    const char* ReadLine(std::string_view line);
    const char* Finish();

    const Form form;
    DescriptorContents* const contents;
    // What DescriptorReadLegacy returns on a refusal. ReadDevice replaces it when the device
    // itself gave the error.
    DiskLibError error = DISKLIB_INVALIDDISK;
    uint64_t end = 0;  // of the extents so far
    std::string device;
    uint64_t deviceSectors = 0;

  private:
    const char* ReadDevice(const std::string& path);
    const char* ReadExtent(std::string_view line);
    void AddWindow(DescriptorAccess access, uint64_t upTo);
};

// The device is remembered only after its facts have been read, so a non-empty `device` tells
// ReadExtent that extent lines may follow.
const char* Reader::ReadDevice(const std::string& path) {
    if (path.size() > kMaxDevicePath) {
        return "Extent name too long.";
    }
    BlockDeviceFacts facts;
    const ObjLibError factsError = BlockDevice_GetFacts(path, &facts);
    if (ObjLib_Failed(factsError)) {
        error = DiskLib_MakeErrorFromObjLib(factsError);
        return "Couldn't get Device Facts";
    }
    device = path;
    // The division rounds down, so a partial sector at the end is not counted.
    deviceSectors = facts.capacityBytes / DISKLIB_SECTOR_SIZE;
    contents->db.SetGeometry(DDB_GEOMETRY, facts.physicalGeometry);
    contents->db.SetGeometry(DDB_BIOS_GEOMETRY, facts.biosGeometry);
    contents->db.Set(
        DDB_ADAPTER_TYPE,
        DiskLib_AdapterTypeName(facts.isIDE ? DISKLIB_ADAPTER_IDE : DISKLIB_ADAPTER_BUSLOGIC));
    return nullptr;
}

// Adds the sectors from `end` up to but not including `upTo`, and moves `end` there. Nothing is
// added when that range is empty, which lets callers ask for a gap without checking whether there
// is one.
void Reader::AddWindow(DescriptorAccess access, uint64_t upTo) {
    if (upTo > end) {
        contents->extents.push_back({EXTENT_FLAT, access, upTo - end,
                                     Str_AsprintfOrPanic("\"%s\" %lu ", device.c_str(), end)});
        end = upTo;
    }
}

const char* Reader::ReadExtent(std::string_view line) {
    std::istringstream fields{std::string(line)};
    std::string permission;
    std::string file;
    int64_t first = -1;
    int64_t second = -1;
    fields >> permission;
    if (form == Form::Plain) {
        // The escape character is set to zero so that backslashes in a file name are kept as they
        // are. By default std::quoted would swallow them.
        fields >> std::quoted(file, '"', '\0');
    }
    if (!(fields >> first >> second) || first < 0 || second < 0 || !UTF8Validator_IsValid(file)) {
        Log("DISKLIB-DSCPTR: Failed to parse descriptor line in legacy %s:%s\n",
            std::string(line).c_str(),
            permission.empty()                    ? "Perm Line Error"
            : form == Form::Plain && file.empty() ? "FileName error"
                                                  : "FirstSecond error");
        return "Wrong format in descriptor line.";
    }
    DescriptorAccess access;
    if (StrUtil_EqualsNoCase(permission, "RDONLY")) {
        access = ACCESS_RDONLY;
    } else if (StrUtil_EqualsNoCase(permission, "ACCESS")) {
        access = ACCESS_RW;
    } else if (form == Form::Device && StrUtil_StartsWithNoCase(permission, "NO_ACCESS")) {
        // Matched by its beginning, unlike the other two, and not accepted in the plain form.
        access = ACCESS_NOACCESS;
    } else {
        return "Unknown permStr.";
    }

    const auto start = static_cast<uint64_t>(first);
    if (form == Form::Device) {
        if (device.empty()) {
            return "Device not found.";
        }
        // Ranges must come in ascending order without overlap. The last sector is inclusive, so it
        // may equal the first.
        if (start < end || second < first) {
            return "Bad offset in descriptor line.";
        }
        // Sectors that no line mentions become an extent without access, so the extents cover the
        // device without holes. After "RDONLY 0 62" the line "ACCESS 63 20159" finds no gap, as
        // `end` is 63, and adds 20160 - 63 = 20097 sectors.
        AddWindow(ACCESS_NOACCESS, start);
        AddWindow(access, static_cast<uint64_t>(second) + 1);
        return nullptr;
    }
    // Here the second number is a length, and each extent must start where the one before ended:
    // after "0 20160" the next start has to be 20160.
    if (start != end || second == 0) {
        return "Bad format in descriptor line.";
    }
    if (contents->extents.size() == kMaxPlainExtents) {
        return "Too many extents.";
    }
    contents->extents.push_back(
        {EXTENT_FLAT, access, static_cast<uint64_t>(second), "\"" + file + "\" 0 "});
    end += second;
    return nullptr;
}

// The version lines must be tried first, because they begin with # and would be skipped as remarks
// below. ReadExtent comes last, since it refuses whatever it can't parse.
const char* Reader::ReadLine(std::string_view line) {
    if (ReadNumberLine(line, kVersionLines, &contents->db)) {
        return nullptr;
    }
    if (form == Form::Device) {
        if (const std::optional<std::string> path = WordAfter(line, "DEVICE")) {
            return ReadDevice(*path);
        }
    } else {
        // The capacity is just checked for zero. The size of the disk follows from the extents.
        for (const char* keyword : {"#vm|CAPACITY", "CAPACITY"}) {
            if (const std::optional<int> capacity = NumberAfter(line, keyword)) {
                return *capacity == 0 ? "Capacity of 0 sectors." : nullptr;
            }
        }
        if (ReadNumberLine(line, kGeometryLines, &contents->db)) {
            return nullptr;
        }
        if (const std::optional<std::string> drive = WordAfter(line, "DRIVETYPE")) {
            contents->db.Set(DDB_ADAPTER_TYPE,
                             DiskLib_AdapterTypeName(StrUtil_EqualsNoCase(*drive, "scsi")
                                                         ? DISKLIB_ADAPTER_BUSLOGIC
                                                         : DISKLIB_ADAPTER_IDE));
            return nullptr;
        }
    }
    return line.empty() || line.starts_with('#') ? nullptr : ReadExtent(line);
}

const char* Reader::Finish() {
    // The adapter entry comes from the DRIVETYPE line, which the plain form requires.
    if (form == Form::Plain && !contents->db.Get(DDB_ADAPTER_TYPE)) {
        return "No driveType.";
    }
    if (form == Form::Device) {
        // Covers the rest of the device behind the last line: with 20480 sectors and `end` at
        // 20160, that is 320 sectors without access.
        AddWindow(ACCESS_NOACCESS, deviceSectors);
    }
    contents->createType =
        form == Form::Plain ? DISKLIB_TYPE_LEGACY_PLAIN : DISKLIB_TYPE_LEGACY_SAFE_RAW;
    return contents->extents.empty() ? "No extent." : nullptr;
}

}  // namespace

bool DescriptorIsLegacyText(std::string_view text) { return FormOf(text) != Form::None; }

// Expects a text that DescriptorIsLegacyText accepts. Old contents are discarded, and after a
// failure the new ones may be partly filled.
DiskLibError DescriptorReadLegacy(std::string_view text, DescriptorContents* contents) {
    *contents = {};
    Reader reader = {FormOf(text), contents};
    const char* reason = nullptr;
    for (const std::string_view line : DescriptorSplitLines(text)) {
        reason = reader.ReadLine(line);
        if (reason != nullptr) {
            break;
        }
    }
    if (reason == nullptr) {
        reason = reader.Finish();
    }
    if (reason != nullptr) {
        Log("DISKLIB-DSCPTR: Failed to parse in legacy mode : %s\n", reason);
        return reader.error;
    }
    return DISKLIB_SUCCESS;
}

// Keeps the other lines in their order and puts the version lines at the end. A version that has
// no entry in the contents disappears from the text.
std::string DescriptorComposeLegacy(std::string_view oldText, const DescriptorContents& contents) {
    std::string text;
    for (const std::string_view line : DescriptorSplitLines(oldText)) {
        // A line that has the keyword but no number does not count as a version line and is kept.
        if (std::ranges::none_of(kVersionLines, [&](const NumberLine& version) {
                return NumberAfter(line, version.keyword).has_value();
            })) {
            text.append(line).push_back('\n');
        }
    }
    for (const NumberLine& version : kVersionLines) {
        if (const std::optional<std::string> value = contents.db.Get(version.entry)) {
            text += Str_AsprintfOrPanic("%s %s\n", version.keyword, value->c_str());
        }
    }
    return text;
}
