// The telemetry file, ~/.zorvan/telemetryHOST.xml, HOST being the host's UUID:
//
//     <VMM prod="…" bld="…" hostos="…"          what ran where
//          ncpu="…" memsize="…" mhz="…" mid="…">
//      <CINST id="…" type="vm" rev="100"        one element for each update
//         uptime="…" start="…">
//       <CONFIG> <DINFO name="…" …/> … </CONFIG>
//       <DATA name="…" cnt="…"> <DINFO name="…" …/> … </DATA>      the writers'
//      </CINST>
//     </VMM>
//
// An update puts its element before the closing line. One that fails leaves the file as it was.
#include "qev/main/telemetryQEV.h"

#include <cpuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/timeUtil.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/uuid/uuid.h"
#include "qev/main/vm.h"

namespace {

// ReadBeginning cuts exactly these bytes off and AddRun puts them back, so the newline has to stay
// part of it.
constexpr std::string_view kClosing = "</VMM>\n";
constexpr size_t kMaxWriters = 16;
constexpr int32_t kMaxIntervalHours = 168;
constexpr int64_t kHourUs = 3'600'000'000;
// Shared by the calls that set and remove the timer, so that both name the same one.
constexpr uint32_t kTimerFlags = PollFlagPeriodic | PollFlagRemoveAtPowerOff | PollFlagNoVMLock;

// One power-on's, where the user has agreed.
struct Telemetry {
    std::string path;
    std::string runId;
    // Compared with the size before an update, so the file can end up larger than this by one
    // element.
    int64_t maxFileSize;
    uint64_t powerOnNs;
    TimeUtil_Date powerOnDate;
    int32_t intervalHours;  // 0: only at power-off
    // Counts down from intervalHours to 0, then starts again.
    int32_t hoursLeft;
    std::vector<TelemetryWriter> writers;
    // FormatRun begins it, the writers append to it through TelemetryQEV_WriteData, and AddRun
    // closes it on its way to the file.
    std::string update;  // the element that is being written
};
std::unique_ptr<Telemetry> telemetry;  // main thread

// ---- Text ---------------------------------------------------------------------------------------

std::string EscapeXML(std::string_view text) {
    std::string escaped;
    for (char byte : text) {
        switch (byte) {
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '"':
                escaped += "&quot;";
                break;
            default:
                escaped += byte;
        }
    }
    return escaped;
}

// Falls back to the UUID as it was delivered when it can't be converted. The result names the file
// and is also the header's "mid".
std::string GetHostId() {
    const std::string id = UUID_GetHostUUID();
    return UUID_SpacedToRFC4122(id).value_or(id);
}

std::string FormatHeader() {
    uint64_t minimumPages;
    // These two start at 0 so that the header has a defined value if a query leaves them
    // untouched.
    uint64_t pages = 0;
    uint32_t mhz = 0;
    Hostinfo_GetMemoryInfoInPages(&minimumPages, &pages, nullptr);
    Hostinfo_GetCpuMHz(0, &mhz);
    // The shift turns pages of 4 KB into megabytes, 256 pages to each: 1048576 pages give 4096.
    return Str_AsprintfOrPanic(
        "<VMM prod=\"%s\" bld=\"%u\" hostos=\"%s\"\n     ncpu=\"%d\" memsize=\"%u\" mhz=\"%u\" "
        "mid=\"%s\">\n",
        EscapeXML(ProductState_GetName()).c_str(), ProductState_GetBuildNumber(),
        EscapeXML(Hostinfo_OSFullName().value_or("Unknown OS Name")).c_str(),
        Hostinfo_NumProcessors(), static_cast<uint32_t>(pages >> 8), mhz, GetHostId().c_str());
}

// Leaves the CINST element open: the writers' DATA elements follow, and AddRun adds the closing
// tag.
std::string FormatRun(const Telemetry& run, const char* event) {
    const TimeUtil_Date& start = run.powerOnDate;
    // From the monotonic clock, so that setting the host's time during the run doesn't distort it.
    // The start comes from the local date taken at power-on.
    const uint64_t uptime = (Hostinfo_MonotonicTimeNS() - run.powerOnNs) / 1'000'000'000;
    const auto guest = ConfigDB_GetString(nullptr, "guestOS");
    const auto vmId = UUID_SpacedToRFC4122(ConfigDB_GetString("", "uuid.location").value_or(""));
    return Str_AsprintfOrPanic(
               " <CINST id=\"%s\" type=\"vm\" rev=\"100\"\n    uptime=\"%lu\" "
               "start=\"%04u-%02u-%02uT%02u:%02u:%02u\">\n",
               run.runId.c_str(), uptime, start.year, start.month, start.day, start.hour,
               start.minute, start.second) +
           Str_AsprintfOrPanic(
               "  <CONFIG>\n   <DINFO name=\"vmid\" val=\"%s\"/>\n   <DINFO name=\"osid\" "
               "tot=\"%u\"/>\n   <DINFO name=\"nvcpus\" tot=\"%u\"/>\n   <DINFO name=\"memsize\" "
               "tot=\"%u\"/>\n   <DINFO name=\"hwversion\" tot=\"%u\"/>\n   <DINFO "
               "name=\"event\" val=\"%s\"/>\n  </CONFIG>\n",
               vmId.value_or("Unknown").c_str(), GuestOS_FromName(guest ? guest->c_str() : nullptr),
               theCurrentVM->numVCPUs, ConfigDB_GetInt32(0, "memsize"),
               ConfigDB_GetInt32(1, "virtualHW.version"), event);
}

// The leading space belongs to the attribute, so results can be strung together and one that is
// left out leaves no gap.
std::string FormatNumber(const char* name, uint64_t value) {
    return value == 0 ? "" : Str_AsprintfOrPanic(" %s=\"%lu\"", name, value);
}
// Writes six decimals: 0.5 becomes "0.500000".
std::string FormatNumber(const char* name, double value) {
    return value == 0 ? "" : Str_AsprintfOrPanic(" %s=\"%lf\"", name, value);
}

// An item without a single value gives an empty string rather than a DINFO that has only a name.
std::string FormatItem(const TelemetryDataItem& item) {
    const std::string values = (item.val.empty() ? "" : " val=\"" + EscapeXML(item.val) + "\"") +
                               FormatNumber("tot", item.tot) + FormatNumber("max", item.max) +
                               FormatNumber("min", item.min) + FormatNumber("cur", item.cur) +
                               FormatNumber("avg", item.avg) + FormatNumber("med", item.med) +
                               FormatNumber("std", item.std) + FormatNumber("cnt", item.cnt);
    return values.empty() ? ""
                          : "   <DINFO name=\"" + EscapeXML(item.name) + "\"" + values + "/>\n";
}

// The module's own writer, registered at power-on ahead of all others. Each item is one leaf,
// named by leaf and subleaf, such as "0000000a-0", with the four registers as its value.
bool WriteCPUID() {
    static constexpr uint32_t kLeaves[] = {0, 1, 0xa, 0x80000000, 0x80000001, 0x80000008};
    uint32_t eax, ebx, ecx, edx;
    __cpuid(0, eax, ebx, ecx, edx);
    // Leaf 0 returns the highest basic leaf in eax. With 0 there is nothing to record, which
    // doesn't count as a failure.
    if (eax == 0) {
        return true;
    }
    TelemetryData data = {.name = "CPUID", .count = 1, .items = {}};
    for (uint32_t leaf : kLeaves) {
        // Sets ecx to 0 as well, since some leaves take a subleaf from it.
        __cpuid_count(leaf, 0, eax, ebx, ecx, edx);
        data.items.push_back(
            {.name = Str_AsprintfOrPanic("%08x-0", leaf),
             .val = Str_AsprintfOrPanic("%#010x %#010x %#010x %#010x", eax, ebx, ecx, edx)});
    }
    return TelemetryQEV_WriteData(data);
}

// ---- Updates ------------------------------------------------------------------------------------

// What stays of the file, up to its closing line; a header for a new one. Also new: a file that has
// grown too large or doesn't end as it should. False when the file can't be read.
bool ReadBeginning(const Telemetry& run, std::string* text) {
    const int64_t size = File_GetSizeByPath(run.path);
    // A file of exactly the maximum size is still extended; one byte more and it starts afresh. A
    // size of 0 or below also leads to a new header.
    if (size > 0 && size <= run.maxFileSize) {
        FileIODescriptor file;
        text->resize(static_cast<size_t>(size));
        // Failing here, instead of going on with a new header, keeps Save from replacing earlier
        // runs that merely couldn't be read.
        if (FileIO_Open(&file, run.path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS ||
            FileIO_Read(file, text->data(), text->size()) != FIO_SUCCESS) {
            return false;
        }
        // Without the closing line the text falls through to a new header, and the old contents
        // are lost with the next Save.
        if (text->ends_with(kClosing)) {
            text->resize(text->size() - kClosing.size());
            return true;
        }
    }
    *text = FormatHeader();
    return true;
}

// Writes the whole text to a replacement that only its owner can read and write, then renames it
// over the old file. Each step runs only if the one before succeeded, so the old file stays in
// place until the rename.
bool Save(const Telemetry& run, std::string_view text) {
    FileReplacement file;
    // The fsync has to come before the rename: otherwise a crash of the host could leave the new
    // name on data that never reached the disk.
    if (file.Create(run.path, S_IRUSR | S_IWUSR) >= 0 && file.Write(text) &&
        fsync(file.Fd()) == 0 && file.Close() == 0 && file.Rename(run.path) == 0) {
        return true;
    }
    Log("Encountered a File IO error %d while attempting to write the telemetry data. Aborting "
        "telemetry update.\n",
        errno);
    return false;
}

// Collects the complete element in memory before it touches the file, so a writer that fails ends
// the update with the file unchanged.
bool AddRun(Telemetry* run, const char* event) {
    run->update = FormatRun(*run, event);
    // By index, because a writer that registers another one makes the vector grow, which can
    // invalidate iterators. The new one then runs in this same update.
    for (size_t i = 0; i < run->writers.size(); i++) {
        if (!run->writers[i]()) {
            return false;
        }
    }
    std::string text;
    return ReadBeginning(*run, &text) &&
           Save(*run, text + run->update + " </CINST>\n" + std::string(kClosing));
}

void Update(const char* event) {
    // A failure is only logged, and the next update tries again from the beginning. This message
    // also appears when a writer returned false.
    if (!AddRun(telemetry.get(), event)) {
        Log("Encountered a File IO error while attempting to accessing the telemetry data file. "
            "Aborting telemetry update.\n");
    }
    telemetry->update.clear();
}

void HourHasPassed(void*) {
    // With an interval of 24, calls 1 to 23 only count; the 24th reaches 0, sets the count back to
    // 24 and writes. At interval 0 the timer isn't set, so the count never goes below 0.
    if (--telemetry->hoursLeft == 0) {
        telemetry->hoursLeft = telemetry->intervalHours;
        Update("Timer");
    }
}

// ---- Start and end ------------------------------------------------------------------------------

bool TelemetryQEV_PowerOn() {
    telemetry.reset();
    const auto directory = Util_ExpandString("~/.zorvan");
    // Returns true although nothing will be collected: missing consent or a missing directory must
    // not stop the power-on. `telemetry` stays null, which makes registration return false.
    if (!Preference_GetBool(false, "pref.dataCollectionEnabled") || !directory ||
        !File_EnsureDirExists(*directory, S_IRWXU)) {
        return true;
    }
    // 200 becomes 168, and a negative setting becomes 0, which means no timer.
    const int32_t interval =
        std::clamp(ConfigDB_GetInt32(24, "qev.telemetry.interval"), 0, kMaxIntervalHours);
    // The limit on the file's size defaults to 0x1400000 bytes, which is 20 MB. WriteCPUID takes
    // the first of the 16 places for writers and leaves 15.
    telemetry = std::make_unique<Telemetry>(Telemetry{
        .path = *directory + "/telemetry" + GetHostId() + ".xml",
        .runId = *UUID_SpacedToRFC4122(UUID_FormatSpaced(UUID_CreateRandomRFC4122V4())),
        .maxFileSize = ConfigDB_GetInt64(0x1400000, "qev.telemetry.fileSizeInBytes"),
        .powerOnNs = Hostinfo_MonotonicTimeNS(),
        .powerOnDate = TimeUtil_GetCurrentDate(TimeUtilZone::Local),
        .intervalHours = interval,
        .hoursLeft = interval,
        .writers = {WriteCPUID},
        .update = "",
    });
    // The timer fires each hour whatever the interval is; HourHasPassed does the counting. Failing
    // to set it fails the module's power-on.
    return interval == 0 || Poll_Callback(PollMaskMain, kTimerFlags, HourHasPassed, nullptr,
                                          PollRTime, kHourUs, nullptr) == PollSuccess;
}

void TelemetryQEV_PowerOff(Device*) {
    // Null when nothing was collected in this run.
    if (telemetry != nullptr) {
        Update("Power");
        // Has to precede the reset, because HourHasPassed uses `telemetry` without a check.
        Poll_CallbackRemove(PollMaskMain, kTimerFlags, HourHasPassed, nullptr, PollRTime);
        telemetry.reset();
    }
}

}  // namespace

// Takes writers only between the module's power-on and power-off. The same writer can be
// registered more than once, and then runs once for each place.
bool TelemetryQEV_RegisterCallback(TelemetryWriter writer) {
    if (telemetry == nullptr || telemetry->writers.size() == kMaxWriters) {
        return false;
    }
    telemetry->writers.push_back(writer);
    return true;
}

// Only appends text to the element in memory; the file is written after the last writer has
// returned.
bool TelemetryQEV_WriteData(const TelemetryData& data) {
    telemetry->update +=
        "  <DATA name=\"" + EscapeXML(data.name) + "\"" + FormatNumber("cnt", data.count) + ">\n";
    for (const TelemetryDataItem& item : data.items) {
        telemetry->update += FormatItem(item);
    }
    telemetry->update += "  </DATA>\n";
    return true;
}

POWERON_ROW(5, "TelemetryQEVOn", TelemetryQEV_PowerOn, nullptr);
POWERON_ROW(177, "TelemetryQEVOff", nullptr, TelemetryQEV_PowerOff);
