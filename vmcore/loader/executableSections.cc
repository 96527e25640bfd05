// A reader for the sections of the running 64-bit ELF file.
#include "vmcore/loader/executableSections.h"

#include <elf.h>
#include <unistd.h>
#include <zlib.h>

#include <cstdint>
#include <cstring>
#include <vector>

#include "lib/misc/descriptor.h"
#include "qev/main/qev.h"

namespace {

// No section of ours comes near it; a damaged file doesn't make the process ask for more.
constexpr uint64_t kMaxSectionBytes = 256 << 20;

bool ReadAt(int fd, uint64_t offset, void* buffer, size_t length) {
    char* next = static_cast<char*>(buffer);
    while (length > 0) {
        const ssize_t count = pread(fd, next, length, static_cast<off_t>(offset));
        if (count <= 0) {
            return false;
        }
        next += count;
        offset += static_cast<uint64_t>(count);
        length -= static_cast<size_t>(count);
    }
    return true;
}

std::optional<std::string> ReadSection(int fd, const Elf64_Shdr& section) {
    if (section.sh_type == SHT_NOBITS || section.sh_size > kMaxSectionBytes) {
        return {};
    }
    std::string bytes(section.sh_size, '\0');
    if (!ReadAt(fd, section.sh_offset, bytes.data(), bytes.size())) {
        return {};
    }
    return bytes;
}

std::vector<Elf64_Shdr> ReadSectionHeaders(int fd, uint16_t* namesIndex) {
    Elf64_Ehdr header;
    if (!ReadAt(fd, 0, &header, sizeof header) || memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 ||
        header.e_ident[EI_CLASS] != ELFCLASS64 || header.e_ident[EI_DATA] != ELFDATA2LSB ||
        header.e_shentsize != sizeof(Elf64_Shdr)) {
        return {};
    }
    std::vector<Elf64_Shdr> sections(header.e_shnum);
    if (!ReadAt(fd, header.e_shoff, sections.data(), sections.size() * sizeof(Elf64_Shdr)) ||
        header.e_shstrndx >= sections.size()) {
        return {};
    }
    *namesIndex = header.e_shstrndx;
    return sections;
}

std::optional<std::string> Inflate(const std::string& stored, uint64_t size) {
    if (size > kMaxSectionBytes) {
        return {};
    }
    std::string bytes(size, '\0');
    uLongf length = size;
    if (uncompress(reinterpret_cast<Bytef*>(bytes.data()), &length,
                   reinterpret_cast<const Bytef*>(stored.data()), stored.size()) != Z_OK ||
        length != size) {
        return {};
    }
    return bytes;
}

}  // namespace

std::optional<std::string> VMLoader_LoadSection(const std::string& name) {
    const Descriptor file(QEV_OpenOwnExecutable());
    uint16_t namesIndex = 0;
    const std::vector<Elf64_Shdr> sections = ReadSectionHeaders(file.Get(), &namesIndex);
    if (sections.empty()) {
        return {};
    }
    const std::optional<std::string> names = ReadSection(file.Get(), sections[namesIndex]);
    if (!names) {
        return {};
    }
    for (const Elf64_Shdr& section : sections) {
        if (section.sh_name >= names->size() || names->c_str() + section.sh_name != name) {
            continue;
        }
        std::optional<std::string> bytes = ReadSection(file.Get(), section);
        return bytes && section.sh_entsize != 0 ? Inflate(*bytes, section.sh_entsize)
                                                : std::move(bytes);
    }
    return {};
}
