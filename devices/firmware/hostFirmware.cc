#include "devices/firmware/hostFirmware.h"

#include <fcntl.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "devices/firmware/oprom.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"

namespace {

// The entry point of SMBIOS 2:
//
//     offset  size  meaning
//          0     4  "_SM_"
//          5     1  its length; these bytes add up to 0
//         16     5  "_DMI_"; the 15 bytes from here add up to 0
//         22     2  the table's length
//         24     4  its address
constexpr uint64_t kSearchStart = 0xF0000;
constexpr size_t kSearchLength = 0x10000;
constexpr size_t kEntryPointSize = 31;
constexpr size_t kEntryPointLength = 5;
constexpr size_t kDMIAnchor = 16;
constexpr size_t kTableLength = 22;
constexpr size_t kTableAddress = 24;

bool IsEntryPoint(std::span<const uint8_t> bytes) {
    return memcmp(bytes.data(), "_SM_", 4) == 0 && bytes[kEntryPointLength] <= bytes.size() &&
           OPROM_Checksum(bytes.first(bytes[kEntryPointLength])) == 0 &&
           memcmp(&bytes[kDMIAnchor], "_DMI_", 5) == 0 &&
           OPROM_Checksum(bytes.subspan(kDMIAnchor, kEntryPointSize - kDMIAnchor)) == 0;
}

// The kernel has it whatever the firmware's kind and the table's version.
std::vector<uint8_t> ReadFromKernel() {
    const Descriptor fd(File_OpenPrivileged("/sys/firmware/dmi/tables/DMI", O_RDONLY | O_CLOEXEC));
    std::vector<uint8_t> table;
    uint8_t piece[kPageSize];
    ssize_t length = -1;
    while (fd && (length = read(fd.Get(), piece, sizeof piece)) > 0) {
        table.insert(table.end(), piece, piece + length);
    }
    return length == 0 ? table : std::vector<uint8_t>();
}

std::vector<uint8_t> ReadFromMemory() {
    std::vector<uint8_t> area(kSearchLength);
    if (!Host_ReadPhysMem(area, kSearchStart)) {
        return {};
    }
    for (size_t offset = 0; offset + kEntryPointSize <= area.size(); offset++) {
        const auto entry = std::span(area).subspan(offset);
        if (IsEntryPoint(entry)) {
            std::vector<uint8_t> table(LoadLittleEndian<uint16_t>(&entry[kTableLength]));
            const bool read =
                Host_ReadPhysMem(table, LoadLittleEndian<uint32_t>(&entry[kTableAddress]));
            return read ? table : std::vector<uint8_t>();
        }
    }
    Warning("Host: can't find host SMBIOS entry point\n");
    return {};
}

}  // namespace

bool Host_ReadPhysMem(std::span<uint8_t> destination, uint64_t address) {
    const Descriptor fd(File_OpenPrivileged("/dev/mem", O_RDONLY | O_CLOEXEC));
    if (!fd) {
        Warning("Host: can't open /dev/mem\n");
        return false;
    }
    const size_t offset = address % kPageSize;
    const size_t length = offset + destination.size();
    void* const memory = mmap(nullptr, length, PROT_READ, MAP_PRIVATE, fd.Get(),
                              static_cast<off_t>(address - offset));
    if (memory == MAP_FAILED) {
        Log("Host: can't mmap /dev/mem\n");
        return false;
    }
    std::copy_n(static_cast<const uint8_t*>(memory) + offset, destination.size(),
                destination.begin());
    munmap(memory, length);
    return true;
}

std::vector<uint8_t> Host_GetSMBIOSTable() {
    std::vector<uint8_t> table = ReadFromKernel();
    return table.empty() ? ReadFromMemory() : table;
}
