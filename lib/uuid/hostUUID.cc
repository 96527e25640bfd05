// Finds the host's own UUID: in the firmware's tables, for which root reads physical memory, or
// made up of what else tells hosts apart. The locations of files are made from it.
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/digest.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/util.h"
#include "lib/string/str.h"
#include "lib/uuid/smbios.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace {

int OpenPrivileged(const char* path) {
    const int fd = File_OpenPrivileged(path, O_RDONLY | O_CLOEXEC);
    if (fd < 0) {
        Log("UUID: Unable to open %s: %s\n", path, Err_LastErrnoString());
    }
    return fd;
}

// A range of physical memory, mapped as long as this lives.
class PhysicalMemory {
  public:
    // `failure` is the format of the log line that tells why it couldn't be mapped.
    PhysicalMemory(int devMem, uint64_t address, size_t length, const char* failure)
        : offset_(address % static_cast<uint64_t>(getpagesize())), length_(length) {
        memory_ = mmap(nullptr, offset_ + length, PROT_READ, MAP_SHARED, devMem,
                       static_cast<off_t>(address - offset_));
        if (memory_ == MAP_FAILED) {
            Log(failure, Err_LastErrnoString());
            length_ = 0;
        }
    }
    ~PhysicalMemory() {
        if (memory_ != MAP_FAILED) {
            munmap(memory_, offset_ + length_);
        }
    }
    PhysicalMemory(const PhysicalMemory&) = delete;
    PhysicalMemory& operator=(const PhysicalMemory&) = delete;

    // Empty when it couldn't be mapped.
    std::span<const uint8_t> Bytes() const {
        return {static_cast<const uint8_t*>(memory_) + offset_, length_};
    }

  private:
    void* memory_;
    size_t offset_;
    size_t length_;
};

std::optional<UUID> ReadTable(int devMem, const std::optional<SmbiosTable>& table,
                              const char* failure) {
    if (!table || table->length == 0) {
        return {};
    }
    const PhysicalMemory structures(devMem, table->address, table->length, failure);
    return SmbiosFindUUID(structures.Bytes(), table->count);
}

// The physical address of EFI firmware's entry point, or 0.
uint64_t FindEFIEntryPoint() {
    const int fd = OpenPrivileged("/sys/firmware/efi/systab");
    if (fd < 0) {
        return 0;
    }
    uint64_t address = 0;
    FILE* stream = fdopen(fd, "r");
    char line[512];
    while (fgets(line, sizeof line, stream) != nullptr &&
           sscanf(line, "SMBIOS=0x%lx", &address) != 1) {
    }
    fclose(stream);
    if (address == 0) {
        Log("UUID: Unable to locate SMBIOS header offset.\n");
    }
    return address;
}

std::optional<UUID> FindFirmwareUUID() {
    const uint64_t efiEntryPoint = FindEFIEntryPoint();
    const int devMem = OpenPrivileged("/dev/mem");
    if (devMem < 0) {
        return {};
    }
    std::optional<UUID> uuid;
    if (efiEntryPoint != 0) {
        const PhysicalMemory entryPoint(
            devMem, efiEntryPoint, 31,
            "UUID: SMBIOS Structure Table Entry Point mmap failed: %s\n");
        uuid = ReadTable(devMem, SmbiosReadEntryPoint(entryPoint.Bytes()),
                         "UUID: SMBIOS table data mmap failed: %s\n");
    }
    if (!uuid) {
        const PhysicalMemory area(devMem, 0xF0000, 0x10000,
                                  "UUID: mem search area mmap failed: %s\n");
        uuid = ReadTable(devMem, SmbiosFindLegacy(area.Bytes()),
                         "UUID: SMBIOS memory mmap failed: %s\n");
    }
    close(devMem);
    return uuid;
}

// The bytes of a and then of b, hashed.
UUID Digest(std::string_view a, std::string_view b = "") {
    Sha1Digest digest;
    Sha1Digest_Init(&digest);
    Sha1Digest_Update(&digest, a.data(), a.size());
    Sha1Digest_Update(&digest, b.data(), b.size());
    UUID uuid;
    std::ranges::copy_n(Sha1Digest_Final(&digest).begin(), uuid.size(), uuid.begin());
    return uuid;
}

std::string FormatAsRandom(UUID uuid) {
    uuid[0] = 'R';
    return UUID_FormatSpaced(uuid);
}

// Made from an id that everybody may read. Empty where there is none.
std::string FindInstallationUUID() {
    const std::string id = Hostinfo_InstallationID();
    return id.empty() ? "" : FormatAsRandom(Digest(id));
}

// Made from what the network knows the host by. It changes with the host's address, card or name.
std::string MakeNetworkUUID() {
    const auto hostId = static_cast<uint32_t>(gethostid());
    // Nothing, and what hosts answer that have no id but a loopback address.
    static constexpr uint32_t invalid[] = {0, 0xFFFFFFFF, 0x7F0100, 0x7F0101};
    const bool isValid = std::ranges::count(invalid, hostId) == 0;
    Log("UUID: %s gethostid routine. Value = %X.\n", isValid ? "Valid" : "Invalid", hostId);
    if (isValid) {
        return Str_AsprintfOrPanic("%08x", hostId);
    }
    const HostinfoMachineID machine = Hostinfo_MachineID();
    const auto bytesOf = [](const auto& number) {
        return std::string_view(reinterpret_cast<const char*>(&number), sizeof number);
    };
    return FormatAsRandom(Digest(machine.hardwareAddress != 0 ? bytesOf(machine.hardwareAddress)
                                                              : bytesOf(machine.hostNameHash)));
}

UUID MakeLocation(const std::string& host, const std::string& path) {
    std::optional<std::string> canonical = Util_RealPath(path);
    if (!canonical) {
        Log("UUID: couldn't get canonical path\n");
        canonical = path;
    }
    UUID uuid = Digest(host, *canonical);
    uuid[0] = 'V';
    uuid[1] = 'M';
    return uuid;
}

}  // namespace

std::string UUID_GetHostUUID() {
    static const std::string& hostUUID = *[] {
        if (const std::optional<UUID> uuid = FindFirmwareUUID()) {
            std::string text = UUID_FormatSpaced(*uuid);
            Log("UUID: SMBIOS UUID is reported as '%s'.\n", text.c_str());
            return new std::string(std::move(text));
        }
        Log("UUID: SMBIOS UUID could not be located.\n");
        const std::string installation = FindInstallationUUID();
        return new std::string(installation.empty() ? MakeNetworkUUID() : installation);
    }();
    return hostUUID;
}

std::string UUID_CreateLocation(const std::string& path) {
    return UUID_FormatSpaced(MakeLocation(UUID_GetHostUUID(), path));
}

std::optional<UUID> UUID_RenewLocation(const UUID& stored, const std::string& path) {
    const UUID location = MakeLocation(UUID_GetHostUUID(), path);
    // Root, who sees the firmware's UUID, leaves the locations of other users to them.
    if (stored == location || stored == MakeLocation(FindInstallationUUID(), path)) {
        return stored;
    }
    return stored == MakeLocation(MakeNetworkUUID(), path) ? std::optional(location) : std::nullopt;
}
