// The frequency of the host's time-stamp counter, from whoever has an estimate: the virtualization
// layer measures it, the kernel prints the processors' current speed and knows their highest.
#include <cpuid.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/user/msg.h"
#include "qev/main/host/host.h"
#include "qev/main/host/vmmonUser.h"

namespace {

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

// The counter runs at one speed whatever the processors do.
bool IsTSCInvariant() {
    unsigned eax;
    unsigned ebx;
    unsigned ecx;
    unsigned edx;
    return __get_cpuid(0x80000007, &eax, &ebx, &ecx, &edx) != 0 && (edx & 1 << 8) != 0;
}

// The fastest processor's speed now.
uint32_t CpuinfoEstimate() {
    const File file(Posix_Fopen("/proc/cpuinfo", "r"), fclose);
    uint32_t fastest = 0;
    for (std::string line; file && Util_ReadLine(file.get(), &line) == UtilReadLine::Line;) {
        const size_t colon = line.find(": ");
        double mhz;
        if (line.starts_with("cpu MHz") && colon != std::string::npos &&
            std::from_chars(line.data() + colon + 2, line.data() + line.size(), mhz).ec ==
                std::errc()) {
            fastest = std::max(fastest, static_cast<uint32_t>(mhz * 1000 + 0.5));
        }
    }
    return fastest;
}

bool IsCPUDirectory(std::string_view name) {
    constexpr std::string_view kPrefix = "cpu";
    return name.starts_with(kPrefix) && name.size() > kPrefix.size() &&
           name.find_first_not_of("0123456789", kPrefix.size()) == std::string_view::npos;
}

// The highest speed of any processor; 0 unless all of them tell.
uint32_t CpufreqEstimate() {
    constexpr const char* kDirectory = "/sys/devices/system/cpu";
    uint32_t fastest = 0;
    const auto names = File_ListDirectory(kDirectory);
    for (size_t i = 0; names && i < names->size(); i++) {
        if (!IsCPUDirectory((*names)[i])) {
            continue;
        }
        const File file(
            Posix_Fopen(std::string(kDirectory) + "/" + (*names)[i] + "/cpufreq/cpuinfo_max_freq",
                        "r"),
            fclose);
        if (!file) {
            return 0;
        }
        uint32_t khz;
        if (fscanf(file.get(), "%u", &khz) == 1) {
            fastest = std::max(fastest, khz);
        }
    }
    return fastest;
}

uint32_t Estimate() {
    const uint32_t vmmon = VMMon_GetkHzEstimate();
    const uint32_t cpuinfo = CpuinfoEstimate();
    const uint32_t cpufreq = CpufreqEstimate();
    uint32_t result = vmmon;
    if (!IsTSCInvariant() || vmmon == 0) {
        result = std::max(vmmon, cpufreq != 0 ? cpufreq : cpuinfo);
    }
    if (result == 0) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.hostlinux.MHzEstimate)Could not get estimate of CPU speed\n");
    }
    Log("TSC kHz estimates: vmmon %u, cpuinfo %u, cpufreq %u.  Using %u kHz\n", vmmon, cpuinfo,
        cpufreq, result);
    return result;
}

}  // namespace

uint32_t Host_GetTSCkHz() {
    static uint32_t khz = 0;
    if (khz == 0) {
        khz = static_cast<uint32_t>(ConfigDB_GetInt32(0, "host.cpukHz"));
    }
    if (khz == 0) {
        khz = Estimate();
    }
    return khz;
}
