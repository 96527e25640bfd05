// The operating system of the host: its distribution, its name among the guest systems, and the
// kernel's version.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

// The kernel

namespace {

// Numbers that the release text doesn't have stay 0.
struct KernelVersion {
    int numbers[4] = {};
    std::string text;
};

const KernelVersion& GetKernelVersion() {
    // Never destroyed: the log may ask until the process is gone.
    static const KernelVersion& version = *[] {
        auto* version = new KernelVersion;
        static const char kName[] = "HostinfoOSVersionInit";
        struct utsname system;
        if (uname(&system) != 0) {
            Warning("%s: unable to get host OS version (uname): %s\n", kName,
                    Err_LastErrnoString());
            NOT_IMPLEMENTED();
        }
        version->text = system.release;
        int* n = version->numbers;
        // As large as the whole release text, so the unbounded %s below can't overflow it.
        char rest[sizeof system.release] = "";
        // One number is enough. "6.1.0-18-amd64" gives 6, 1 and 0 and leaves "-18-amd64" in
        // `rest`; "6.1-rc2" stops after 6 and 1, and `rest` stays empty.
        if (sscanf(system.release, "%d.%d.%d%s", &n[0], &n[1], &n[2], rest) < 1) {
            Warning("%s: unable to parse host OS version string: %s\n", kName, system.release);
            NOT_IMPLEMENTED();
        }
        // Skips to the next digit, so "-18-amd64" gives 18 as the fourth number. Without a digit
        // the scan starts at the NUL and changes nothing.
        sscanf(rest + strcspn(rest, "0123456789"), "%d", &n[3]);
        return version;
    }();
    return version;
}

}  // namespace

int Hostinfo_OSVersion(unsigned index) {
    const auto& numbers = GetKernelVersion().numbers;
    // An index beyond the fourth number gives 0, the same as a number that is missing.
    return index < std::size(numbers) ? numbers[index] : 0;
}

const char* Hostinfo_OSVersionString() { return GetKernelVersion().text.c_str(); }

int Hostinfo_KernelWordSize() {
    struct utsname system;
    if (uname(&system) != 0) {
        return -1;
    }
    return strstr(system.machine, "x86_64") != nullptr ? 64 : 32;
}

// The distribution's description of itself

namespace {

// What is between the quote at `start` and the next one, else the word there.
std::string ReadValue(const std::string& text, size_t start) {
    if (start < text.size() && text[start] == '"') {
        start++;
        // Without a closing quote, find returns npos and substr takes all up to the end. The line
        // below relies on the same for a word that ends the text.
        return text.substr(start, text.find('"', start) - start);
    }
    return text.substr(start, text.find_first_of(" \t\r\n", start) - start);
}

std::optional<std::string> ReadFromLsbRelease() {
    static const char kCommand[] = "/usr/bin/lsb_release -sd 2>/dev/null";
    // Root's rights aren't the command's business.
    const uid_t effective = geteuid();
    // Only a process whose effective user is root has something to drop. The shell starts inside
    // Posix_Popen, so it gets the real user.
    if (effective == 0) {
        Id_SetRESUid(kIdNone, getuid(), kIdNone);
    }
    FILE* output = Posix_Popen(kCommand, "r");
    // Raised again at once, before the output is read: the child keeps the user it was started
    // with. This comes before the check for null so that a failed start doesn't leave the process
    // without its rights.
    if (effective == 0) {
        Id_SetRESUid(kIdNone, effective, kIdNone);
    }
    if (output == nullptr) {
        Warning("Unable to get output of command \"%s\"\n", kCommand);
        return std::nullopt;
    }
    std::string text;
    std::string line;
    UtilReadLine result;
    while ((result = Util_ReadLine(output, &line)) == UtilReadLine::Line) {
        text += line;
    }
    // Closed before the result is judged, so that the child is waited for on the failing path too.
    pclose(output);
    if (result == UtilReadLine::Error || text.empty()) {
        return std::nullopt;
    }
    // The command may put its answer in quotes, which don't belong to the name.
    return text[0] == '"' ? ReadValue(text, 0) : text;
}

// What a file without any of the wanted keys is worth: its whole text, as for the one-line release
// files, or nothing.
enum class Otherwise { WholeText, Nothing };

// The values of the keys that a release file has, a blank behind each; without any, what
// `otherwise` says.
std::optional<std::string> ReadReleaseFile(const char* path,
                                           std::initializer_list<const char*> keys,
                                           Otherwise otherwise) {
    static const char kName[] = "HostinfoReadDistroFile";
    // Files of 1024 bytes or more are refused, and the callers turn to their next source.
    constexpr off_t kLongest = 1024;
    const Descriptor file(Posix_Open(path, O_RDONLY | O_CLOEXEC));
    if (!file) {
        return std::nullopt;
    }
    struct stat status;
    if (fstat(file.Get(), &status) != 0) {
        Warning("%s: could not stat the file %s: %d\n", kName, path, errno);
        return std::nullopt;
    }
    if (status.st_size == 0) {
        Warning("%s: Cannot work with empty file.\n", kName);
        return std::nullopt;
    }
    if (status.st_size >= kLongest) {
        Warning("%s: input buffer too small\n", kName);
        return std::nullopt;
    }
    std::string text(static_cast<size_t>(status.st_size), '\0');
    // Fewer bytes than fstat told also count as a failure, so a half-read text is never searched.
    if (read(file.Get(), text.data(), text.size()) != status.st_size) {
        Warning("%s: could not read file %s: %d\n", kName, path, errno);
        return std::nullopt;
    }
    // Only one line end is taken off; it matters where the whole text is the answer.
    if (text.ends_with('\n')) {
        text.pop_back();
    }
    std::string values;
    // The values come in the order of `keys`, not of the file. With DISTRIB_ID=Ubuntu and
    // DISTRIB_RELEASE=22.04 the result is "Ubuntu 22.04 ", with the blank at its end. Keys that
    // are missing are left out, and of a repeated key the first one counts.
    for (const std::string_view key : keys) {
        if (const size_t found = text.find(key); found != std::string::npos) {
            values += ReadValue(text, found + key.size()) + " ";
        }
    }
    if (!values.empty()) {
        return values;
    }
    return otherwise == Otherwise::WholeText ? std::optional(text) : std::nullopt;
}

// What the command below prints on these distributions, which it takes much longer for.
std::optional<std::string> ReadDebianOsRelease() {
    static const char kPath[] = "/etc/os-release";
    // The line end in the key keeps VERSION_ID= and similar keys from matching. An ID on the very
    // first line isn't found, and the slower sources decide then.
    const auto id = ReadReleaseFile(kPath, {"\nID="}, Otherwise::Nothing);
    // The blanks are those that ReadReleaseFile puts behind each value. An empty result differs
    // from both texts, so a missing file ends here too.
    if (id != "debian " && id != "ubuntu ") {
        return std::nullopt;
    }
    auto text = ReadReleaseFile(kPath, {"PRETTY_NAME="}, Otherwise::Nothing);
    if (text) {
        text->pop_back();  // the blank behind the value
    }
    return text;
}

std::optional<std::string> ReadDistribution() {
    // The sources go from cheap and exact to vague: the file of the two known distributions, then
    // the command, then the release files, and last the general os-release of any other system.
    if (std::optional<std::string> text = ReadDebianOsRelease()) {
        return text;
    }
    if (std::optional<std::string> text = ReadFromLsbRelease()) {
        return text;
    }
    static const char* const kReleaseFiles[] = {
        "/etc/annvix-release",
        "/etc/arch-release",
        "/etc/arklinux-release",
        "/etc/aurox-release",
        "/etc/blackcat-release",
        "/etc/cobalt-release",
        "/etc/conectiva-release",
        "/etc/debian_release",
        "/etc/debian_version",
        "/etc/fedora-release",
        "/etc/gentoo-release",
        "/etc/immunix-release",
        "/etc/knoppix_version",
        "/etc/lfs-release",
        "/etc/linuxppc-release",
        "/etc/mandrakelinux-release",
        "/etc/mandrake-release",
        "/etc/mandriva-release",
        "/etc/mklinux-release",
        "/etc/nld-release",
        "/etc/oracle-release",
        "/etc/lsb-release",
        "/etc/pld-release",
        "/etc/redhat-release",
        "/etc/redhat_version",
        "/etc/slackware-release",
        "/etc/slackware-version",
        "/etc/e-smith-release",
        "/etc/release",
        "/etc/sun-release",
        "/etc/novell-release",
        "/etc/sles-release",
        "/etc/SuSE-release",
        "/etc/tinysofa-release",
        "/etc/turbolinux-release",
        "/etc/ultrapenguin-release",
        "/etc/UnitedLinux-release",
        "/etc/va-release",
        "/etc/yellowdog-release",
    };
    for (const char* path : kReleaseFiles) {
        // The first file that can be read and isn't empty decides, so the order of the list
        // matters. A file with none of the keys, such as one that holds "Fedora release 30
        // (Thirty)", is returned whole.
        if (std::optional<std::string> text = ReadReleaseFile(
                path,
                {"DISTRIB_ID=", "DISTRIB_RELEASE=", "DISTRIB_CODENAME=", "DISTRIB_DESCRIPTION="},
                Otherwise::WholeText)) {
            return text;
        }
    }
    Log("%s: Error: no distro file found\n", "HostinfoLsb");
    // The second path is where systemd's convention keeps the file when /etc has none.
    for (const char* path : {"/etc/os-release", "/usr/lib/os-release"}) {
        if (std::optional<std::string> text =
                ReadReleaseFile(path, {"PRETTY_NAME="}, Otherwise::Nothing)) {
            return text;
        }
    }
    return std::nullopt;
}

// Names among the guest systems

struct Names {
    // Goes into the full name, behind the kernel's name and release.
    std::string distribution;
    // The name among the guest systems, still without the "-64" that Store adds.
    std::string shortName;
};

// Where the distribution tells nothing.
Names NamesOfKernel(int major, int minor) {
    // Kernel 2.2 ends here, 2.4 at the next check and 2.6 in the switch, which sees no major
    // number below 2 and no 2.x older than 2.6.
    if (major < 2 || (major == 2 && minor < 4)) {
        return {"Other Linux", "otherlinux"};
    }
    if (major == 2 && minor < 6) {
        return {"Other Linux 2.4.x kernel", "other24xlinux"};
    }
    switch (major) {
        case 2:
            return {"Other Linux 2.6.x kernel", "other26xlinux"};
        case 3:
            return {"Other Linux 3.x kernel", "other3xlinux"};
        case 4:
            return {"Other Linux 4.x or later kernel", "other4xlinux"};
        // Newer kernels show their version in the long name but share the short name of 4.x: 6.1
        // gives "Other Linux 6.1 kernel" and "other4xlinux".
        default:
            return {Str_AsprintfOrPanic("Other Linux %d.%d kernel", major, minor), "other4xlinux"};
    }
}

// Names that carry a version. They get the description in lower case.

std::string NameRedHat(const std::string& description) {
    int version = 0;
    if (const size_t release = description.find("release"); release != std::string::npos) {
        // "red hat enterprise linux release 8.4 (ootpa)" gives 8 and so "rhel8". Without the word
        // or a number behind it the version stays 0 and the name plain.
        sscanf(description.c_str() + release, "release %d", &version);
    }
    return version > 0 ? "rhel" + std::to_string(version) : "rhel";
}

std::string NameAmazon(const std::string& description) {
    // Stays when no number follows the words directly. "amazon linux 2023" replaces it and gives
    // "amazonlinux2023".
    int version = 2;
    sscanf(description.c_str(), "amazon linux %d", &version);
    return "amazonlinux" + std::to_string(version);
}

// The first number of the description when a point follows it, as in "release 7.6", and it lies in
// the range; else 0.
int FindVersion(const std::string& description, int lowest, int highest) {
    // In "centos linux release 7.6.1810" this points at "7.6.1810"; strtol reads 7 and stops at
    // the point. In a text without digits it points at the NUL, where no point follows, and the
    // result is 0.
    const char* digits = description.c_str() + strcspn(description.c_str(), "0123456789");
    char* end;
    const long version = strtol(digits, &end, 10);
    return *end == '.' && version >= lowest && version <= highest ? static_cast<int>(version) : 0;
}

std::string NameCentos(const std::string& description) {
    // A version outside 6 to 8, or one without a point, gives the plain name.
    const int version = FindVersion(description, 6, 8);
    return version > 0 ? "centos" + std::to_string(version) : "centos";
}

std::string NameOracle(const std::string& description) {
    const int version = FindVersion(description, 6, 8);
    return version > 0 ? "oraclelinux" + std::to_string(version) : "oraclelinux";
}

// Empty for a version that has no name.
std::string NameDebian(const std::string& description) {
    // "debian gnu/linux 9.13 (stretch)" gives "debian9". "debian gnu/linux 12 (bookworm)" has no
    // point behind its number and gives an empty name, for which HostinfoOSData keeps the
    // kernel's.
    const int version = FindVersion(description, 4, 10);
    return version > 0 ? "debian" + std::to_string(version) : "";
}

struct Distribution {
    // Unused places are null and fit any description. The first must be set in a row with
    // `atStart`.
    const char* words[3];   // all of these are in the description, in lower case
    // A row needs either this or `makeName`, because FindShortName calls the function unchecked
    // when this is null.
    const char* shortName;  // null: the function below makes it
    std::string (*makeName)(const std::string& description) = nullptr;
    // For words that also occur inside the descriptions of other distributions, such as
    // "enterprise linux".
    bool atStart = false;  // the first word begins the description
};

// The first row that fits decides.
constexpr Distribution kDistributions[] = {
    {{"red hat", "enterprise"}, nullptr, NameRedHat},
    {{"red hat"}, "redhat"},
    {{"opensuse"}, "opensuse"},
    {{"suse", "enterprise", "server 15"}, "sles15"},
    {{"suse", "enterprise", "desktop 15"}, "sles15"},
    {{"suse", "enterprise", "server 12"}, "sles12"},
    {{"suse", "enterprise", "server for sap applications 12"}, "sles12"},
    {{"suse", "enterprise", "desktop 12"}, "sles12"},
    {{"suse", "enterprise", "server 11"}, "sles11"},
    {{"suse", "enterprise", "desktop 11"}, "sles11"},
    {{"suse", "enterprise", "server 10"}, "sles10"},
    {{"suse", "enterprise", "desktop 10"}, "sles10"},
    {{"suse", "enterprise"}, "sles"},
    {{"suse", "sun"}, "sjds"},
    {{"suse", "novell"}, "nld9"},
    {{"suse"}, "suse"},
    {{"mandrake"}, "mandrake"},
    {{"turbolinux"}, "turbolinux"},
    {{"sun"}, "sjds"},
    {{"amazon"}, nullptr, NameAmazon},
    {{"annvix"}, "Annvix"},
    {{"arch"}, "Arch"},
    {{"arklinux"}, "Arklinux"},
    {{"asianux server 3"}, "asianux3"},
    {{"asianux client 3"}, "asianux3"},
    {{"asianux server 4"}, "asianux4"},
    {{"asianux client 4"}, "asianux4"},
    {{"asianux server 5"}, "asianux7"},
    {{"asianux client 5"}, "asianux7"},
    {{"asianux server 7"}, "asianux7"},
    {{"asianux client 7"}, "asianux7"},
    {{"asianux server 8"}, "asianux8"},
    {{"asianux client 8"}, "asianux8"},
    {{"aurox"}, "Aurox"},
    {{"black cat"}, "BlackCat"},
    {{"cobalt"}, "Cobalt"},
    {{"centos"}, nullptr, NameCentos, true},
    {{"conectiva"}, "Conectiva"},
    {{"debian"}, nullptr, NameDebian},
    {{"enterprise linux"}, nullptr, NameOracle, true},
    {{"oracle"}, nullptr, NameOracle, true},
    {{"fedora"}, "Fedora"},
    {{"gentoo"}, "Gentoo"},
    {{"immunix"}, "Immunix"},
    {{"linux-from-scratch"}, "Linux-From-Scratch"},
    {{"linux-ppc"}, "Linux-PPC"},
    {{"mandriva"}, "mandriva"},
    {{"mklinux"}, "MkLinux"},
    {{"pld"}, "PLD"},
    {{"slackware"}, "Slackware"},
    {{"sme server"}, "SMEServer"},
    {{"tiny sofa"}, "Tiny Sofa"},
    {{"ubuntu"}, "ubuntu"},
    {{"ultra penguin"}, "UltraPenguin"},
    {{"united linux"}, "UnitedLinux"},
    {{"va linux"}, "VALinux"},
    {{"yellow dog"}, "Yellow Dog"},
    {{"zorvan glimra"}, "zorvan-glimra"},
};

// The words may stand anywhere and in any order, also as parts of longer words. A new row
// therefore has to be checked against the rows behind it, which it may hide.
bool Fits(const Distribution& row, const std::string& description) {
    return std::all_of(std::begin(row.words), std::end(row.words),
                       [&](const char* word) {
                           return word == nullptr || description.find(word) != std::string::npos;
                       }) &&
           (!row.atStart || description.starts_with(row.words[0]));
}

// Empty when no name fits.
std::string FindShortName(std::string description) {
    // Works on its own copy and changes ASCII letters only, so the locale has no say and UTF-8
    // bytes pass unchanged.
    for (char& c : description) {
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    }
    // Rows with more words come before the general ones of the same family: "suse linux enterprise
    // server 12 sp5" stops at "sles12", though the later rows for "sles" and "suse" would fit too.
    for (const Distribution& row : kDistributions) {
        if (Fits(row, description)) {
            // The search ends at this row even when its function returns an empty name; later rows
            // aren't tried.
            return row.shortName != nullptr ? row.shortName : row.makeName(description);
        }
    }
    return "";
}

}  // namespace

// Kept under fixed names, where support tools find them in a core dump. Guarded by `storeLock`
// until the flag is set, then constant.
std::atomic<bool> HostinfoOSNameCacheValid = false;
// Both sizes include the NUL. Store refuses longer names instead of cutting them.
char HostinfoCachedOSName[128];
char HostinfoCachedOSFullName[512];

namespace {

// Only writers take it. Readers look at the flag, which is set after both texts are complete.
std::mutex storeLock;

// Adds the word size to the short name and publishes both names. `function` is only for the log.
// False means that nothing was stored, so a later call starts over.
bool Store(const char* function, std::string fullName, std::string shortName) {
    // The kernel's word size counts here, not the program's: "ubuntu" becomes "ubuntu-64".
    if (Hostinfo_KernelWordSize() == 64) {
        shortName += "-64";
    }
    // Equal to the size is already too long, since strcpy below also writes the NUL. This check
    // has to stay ahead of the copying.
    if (fullName.size() >= sizeof HostinfoCachedOSFullName ||
        shortName.size() >= sizeof HostinfoCachedOSName) {
        Warning("%s: Error: buffer too small\n", function);
        return false;
    }
    if (fullName.ends_with('\n')) {
        fullName.pop_back();
    }
    std::lock_guard guard(storeLock);
    // When several threads have found the names at once, the first to get the lock stores its own.
    // The others drop theirs and still report success, because the texts mustn't change once a
    // reader may be copying them.
    if (!HostinfoOSNameCacheValid) {
        strcpy(HostinfoCachedOSFullName, fullName.c_str());
        strcpy(HostinfoCachedOSName, shortName.c_str());
        // Has to come last: whoever sees the flag set reads both arrays without the lock.
        HostinfoOSNameCacheValid = true;
    }
    return true;
}

}  // namespace

bool HostinfoOSData() {
    struct utsname system;
    if (uname(&system) != 0) {
        Warning("%s: uname failed %d\n", __func__, errno);
        return false;
    }
    const std::string_view kind = system.sysname;
    // Kernel kind and release, as "Linux 6.1.0-18-amd64"; on Linux the distribution follows it.
    const std::string name = Str_AsprintfOrPanic("%s %s", system.sysname, system.release);
    if (kind.find("Linux") != std::string_view::npos) {
        // The kernel's names are the starting point, and each is replaced only when something
        // better is found. An unknown distribution thus has its own text in the full name but a
        // short name such as "other4xlinux".
        Names names = NamesOfKernel(Hostinfo_OSVersion(0), Hostinfo_OSVersion(1));
        if (std::optional<std::string> distribution = ReadDistribution()) {
            names.distribution = *distribution;
            if (std::string shortName = FindShortName(*distribution); !shortName.empty()) {
                names.shortName = shortName;
            }
        }
        return Store("HostinfoLinux", name + " " + names.distribution, names.shortName);
    }
    if (kind.find("FreeBSD") != std::string_view::npos) {
        // The major number alone chooses the name: up to 10 the plain one, 11 its own, and
        // anything newer shares "freeBSD12".
        const int major = Hostinfo_OSVersion(0);
        return Store("HostinfoBSD", name,
                     major <= 10   ? "freeBSD"
                     : major == 11 ? "freeBSD11"
                                   : "freeBSD12");
    }
    // Room for two digits and the NUL, which is what the width in the pattern below allows. SunOS
    // "5.11" gives "11" and so "solaris11".
    char release[3];
    if (kind.find("SunOS") != std::string_view::npos &&
        sscanf(system.release, "5.%2[0-9]", release) == 1) {
        return Store("HostinfoSun", name, std::string("solaris") + release);
    }
    // Any other kind of system stores nothing, so both name functions return empty and look again
    // at their next call.
    return false;
}

std::optional<std::string> Hostinfo_OSFullName() {
    // The flag is read without the lock. Threads that find it unset may all do the work, and Store
    // keeps one result.
    if (!HostinfoOSNameCacheValid && !HostinfoOSData()) {
        return std::nullopt;
    }
    // Returns a copy, made after the flag was seen or HostinfoOSData succeeded, when the array no
    // longer changes.
    return HostinfoCachedOSFullName;
}

std::optional<std::string> Hostinfo_OSShortName() {
    if (!HostinfoOSNameCacheValid && !HostinfoOSData()) {
        return std::nullopt;
    }
    return HostinfoCachedOSName;
}
