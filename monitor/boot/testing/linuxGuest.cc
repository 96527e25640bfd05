// The Linux guest of the tests. See linuxGuest.h.
#include "monitor/boot/testing/linuxGuest.h"

#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

namespace {

constexpr char kSlots[] = R"(pciBridge0.present = TRUE
pciBridge4.present = TRUE
pciBridge4.virtualDev = pcieRootPort
pciBridge4.functions = 8
)";

// What the kernel warns of with no fault of a device's.
constexpr char kExpectedWarnings[] =
    // New kernels expect power states of the links to disks, unless the port is an external one,
    // and of AMD's processors that the firmware lists their levels of performance.
    "LPM support broken|_CPC object is not present|"
    // Flaws of processors, and what the software processor lacks.
    "Spectre|RETBleed|MDS|L1TF|MMIO Stale|SRSO|ITS:|TSA:|GDS:|TAA|SRBDS|VMSCAPE|Speculative|"
    "microcode|x86/PAT|perf:|perfctr|"
    // Clocks on a busy host.
    "APIC calibration|tsc: |TSC |clocksource|hrtimer|sched: RT throttling|"
    "Unstable clock detected|the local clock|trace_clock=local|\\] on the kernel command line$|"
    // A resume amid traffic: the link was gone while frames waited.
    "eth0: Reset adapter|"
    // Disks announce no cache; and the rests of lines that another line has cut, of which one
    // counts the processors.
    "Assuming drive cache: write through|random: |is wiping|\\] +#[0-9]+$|\\] done\\.$";

std::filesystem::path Programs() { return std::filesystem::path(QEV_BINARY).parent_path(); }
std::string SharedDisk() { return Programs().parent_path() / "guest" / LinuxGuest::kDisk; }

// The emulated host on which some tests get their KVM loses the state that XSAVE keeps.
std::string DiskCommand(const std::string& disk, const std::string& kernelArguments = "") {
    return QEV_SOURCE_DIR "/examples/linux/makeDisk --video text " + Programs().string() + " " +
           disk + " noxsave " + kernelArguments;
}

// Test programs share the disk. It is made again when the example has changed.
std::string MakeSharedDisk() {
    const std::string disk = SharedDisk();
    const std::string example = QEV_SOURCE_DIR "/examples/linux";
    std::filesystem::create_directories(std::filesystem::path(disk).parent_path());
    const TestDirectory scratch;
    const std::string command = "flock " + disk + ".lock sh -c '[ -f " + disk +
                                " ] && [ -z \"$(find " + example + " -newer " + disk +
                                ")\" ] || { rm -f " + disk + " && " + DiskCommand(disk) + "; }' >" +
                                scratch.Path("output") + " 2>&1";
    const bool made = system(command.c_str()) == 0;
    std::stringstream output;
    output << std::ifstream(scratch.Path("output")).rdbuf();
    if (!made && output.str().find("cannot download") == std::string::npos) {
        ADD_FAILURE() << output.str();
    }
    return made ? "" : "There is no Linux guest: " + output.str();
}

}  // namespace

const std::string& LinuxGuest_GetObstacle() {
    static const std::string obstacle = MakeSharedDisk();
    return obstacle;
}

LinuxGuest::LinuxGuest(const std::string& settings, const std::string& kernelArguments)
    : RealMachine(kSlots + settings +
                  (settings.find("memsize") == std::string::npos ? "\nmemsize = 512" : "")) {
    if (!kernelArguments.empty()) {
        RunOnHost(DiskCommand(Path(kDisk), kernelArguments));
    } else if (LinuxGuest_GetObstacle().empty()) {
        std::filesystem::copy_file(SharedDisk(), Path(kDisk));
    }
}

const std::string LinuxGuest::kWithTools =
    "sata0:1.present = TRUE\nsata0:1.deviceType = cdrom-image\n"
    "sata0:1.fileName = " +
    (Programs().parent_path() / "guest/tools.iso").string() + "\n";

void LinuxGuest::StartTools(const std::string& manners) {
    Run(R"(
mkdir -p /tmp/tools && mount -r -t iso9660 /dev/sr0 /tmp/tools && cp /tmp/tools/guestTools /bin
for program in toolbox toolbox-dnd; do
    guestTools serve $program )" +
        manners + R"( >/dev/null 2>&1 </dev/null &
done
until grep -q . /tmp/toolbox-dnd.log && grep -q Capabilities /tmp/toolbox.log; do sleep 0.1; done)");
}

bool LinuxGuest::Boot() { return Start() && AwaitShell(); }

bool LinuxGuest::AwaitShell() {
    if (!Expect("qev# ")) {
        return false;
    }
    // Without the terminal's echo, the shell doesn't edit lines.
    Send("stty -echo; dmesg -n 1; PS1= PS2=; echo rea''dy\n");
    return Expect("ready\n").has_value();
}

std::string LinuxGuest::Run(const std::string& command) {
    Send("(" + command + "\n) </dev/null 2>&1; echo \"<status $?>\"\n");
    const std::optional<std::string> output = Expect("<status ");
    if (output) {
        EXPECT_EQ("0", Expect(">\n").value_or("")) << command << "\n" << *output;
    }
    return output.value_or("");
}

std::string LinuxGuest::DiskOf(int megabytes) {
    return "/dev/$(until grep -lx " + std::to_string(megabytes * 2048) +
           " /sys/block/*/size; do sleep 0.1; done | cut -d/ -f4)";
}

void LinuxGuest::ExpectCleanLog() {
    const std::regex expected(kExpectedWarnings);
    std::istringstream lines(Run("dmesg -r | grep -E '^<[0-4]>|ACPI (Error|Warning|BIOS)'; true"));
    for (std::string line; getline(lines, line);) {
        EXPECT_TRUE(std::regex_search(line, expected)) << line;
    }
}

std::string LinuxGuest::StartWork() {
    return Run(R"(
mkdir /tmp/w && mount -t tmpfs tmpfs /tmp/w && cd /tmp/w && head -c 2000000 /dev/urandom >data
md5sum <data | tee sums
for cpu in 1 2; do
    (while [ ! -e stop ]; do cp data $cpu; md5sum <$cpu >>sums; done; touch done$cpu) >/dev/null &
done)");
}

void LinuxGuest::AwaitWork() {
    Run("cd /tmp/w; n=$(wc -l <sums); until [ $(wc -l <sums) -gt $((n + 3)) ]; do sleep 0.1; done");
}

std::string LinuxGuest::EndWork() {
    AwaitWork();
    return Run(
        "cd /tmp/w; touch stop; until [ -e done1 -a -e done2 ]; do sleep 0.1; done; sort -u sums");
}

void LinuxGuest::PowerOff() {
    Send("poweroff\n");
    EXPECT_EQ(0, Wait());
}
