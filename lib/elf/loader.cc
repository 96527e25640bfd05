// ELF files by their sections. Headers of 32-bit files are widened when they are read and narrowed
// when they are written.
#include "lib/elf/loader.h"

#include <elf.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/elf/loaderHeap.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/elf/loader"

namespace {

constexpr int kMaxSections = 382;

struct Section {
    Elf64_Shdr header;
    bool inFile;           // the bytes are read from the file, at the offset of the header
    const void* contents;  // otherwise
    LoaderVector<std::byte> owned;
    uint32_t writeAlignment;
};

struct Class32 {
    using Header = Elf32_Ehdr;
    using SectionHeader = Elf32_Shdr;
};
struct Class64 {
    using Header = Elf64_Ehdr;
    using SectionHeader = Elf64_Shdr;
};

// Between the two classes, whose fields have the same names.
template <typename To, typename From>
To ConvertHeader(const From& from) {
    To to;
    memcpy(to.e_ident, from.e_ident, sizeof to.e_ident);
    to.e_type = from.e_type;
    to.e_machine = from.e_machine;
    to.e_version = from.e_version;
    to.e_entry = static_cast<decltype(to.e_entry)>(from.e_entry);
    to.e_phoff = static_cast<decltype(to.e_phoff)>(from.e_phoff);
    to.e_shoff = static_cast<decltype(to.e_shoff)>(from.e_shoff);
    to.e_flags = from.e_flags;
    to.e_ehsize = from.e_ehsize;
    to.e_phentsize = from.e_phentsize;
    to.e_phnum = from.e_phnum;
    to.e_shentsize = from.e_shentsize;
    to.e_shnum = from.e_shnum;
    to.e_shstrndx = from.e_shstrndx;
    return to;
}

template <typename To, typename From>
To ConvertSection(const From& from) {
    using Word = decltype(To::sh_size);
    return {.sh_name = from.sh_name,
            .sh_type = from.sh_type,
            .sh_flags = static_cast<Word>(from.sh_flags),
            .sh_addr = static_cast<Word>(from.sh_addr),
            .sh_offset = static_cast<Word>(from.sh_offset),
            .sh_size = static_cast<Word>(from.sh_size),
            .sh_link = from.sh_link,
            .sh_info = from.sh_info,
            .sh_addralign = static_cast<Word>(from.sh_addralign),
            .sh_entsize = static_cast<Word>(from.sh_entsize)};
}

}  // namespace

struct LoaderElf {
    // A descriptor, or memory.
    Descriptor file;
    std::span<const std::byte> memory;
    uint64_t base = 0;  // where the file starts in the descriptor
    uint64_t size = 0;

    Elf64_Ehdr header = {};
    LoaderVector<Section> sections;
    LoaderString names;  // of the sections, as the file has them
    LoaderString name;

    bool Is64() const { return header.e_ident[EI_CLASS] == ELFCLASS64; }
    const Section& At(int section) const {
        static const Section none = {};
        return section >= 0 && static_cast<size_t>(section) < sections.size()
                   ? sections[static_cast<size_t>(section)]
                   : none;
    }
    const char* NameOf(const Section& section) const {
        return section.header.sh_name < names.size() ? names.c_str() + section.header.sh_name : "";
    }
};

namespace {

// As many bytes as there are from `offset` on, or -1 with errno.
ssize_t ReadAt(const LoaderElf& elf, uint64_t offset, void* buffer, uint64_t length) {
    if (offset >= elf.size || length == 0) {
        return 0;
    }
    length = std::min(length, elf.size - offset);
    if (!elf.file) {
        memcpy(buffer, elf.memory.data() + offset, length);
        return static_cast<ssize_t>(length);
    }
    uint64_t done = 0;
    while (done < length) {
        const ssize_t count = pread(elf.file.Get(), static_cast<char*>(buffer) + done,
                                    length - done, static_cast<off_t>(elf.base + offset + done));
        if (count < 0 && errno == EINTR) {
            continue;
        }
        if (count < 0) {
            return -1;
        }
        if (count == 0) {
            break;
        }
        done += static_cast<uint64_t>(count);
    }
    return static_cast<ssize_t>(done);
}

constexpr char kPrefix[] = "LoaderOpenElf";

void LogState(const LoaderElf& elf, ssize_t result, int error) {
    Warning("%s: fd=%d ptr=%p size=%zu offset=%ld return=%zd errno=%d:%s\n", kPrefix,
            elf.file.Get(), static_cast<const void*>(elf.memory.data()), elf.memory.size(),
            static_cast<long>(elf.base), result, error, Err_ErrnoToString(error));
}

template <typename Class>
bool ReadHeader(LoaderElf* elf) {
    typename Class::Header header;
    const ssize_t count = ReadAt(*elf, 0, &header, sizeof header);
    if (count != sizeof header) {
        const int error = errno;
        Warning("%s:  Bad file header.\n", kPrefix);
        LogState(*elf, count, error);
        return false;
    }
    elf->header = ConvertHeader<Elf64_Ehdr>(header);
    return true;
}

template <typename Class>
bool ReadSections(LoaderElf* elf) {
    using Header = typename Class::SectionHeader;
    if (elf->header.e_shnum > kMaxSections) {
        Warning("%s: Not enough section headers\n", kPrefix);
        LogState(*elf, 0, 0);
        return false;
    }
    if (elf->header.e_shentsize != sizeof(Header)) {
        Warning("%s: Unexpected ELF section header size.\n", kPrefix);
        LogState(*elf, 0, 0);
        return false;
    }
    LoaderVector<Header> headers(elf->header.e_shnum);
    const auto bytes = static_cast<ssize_t>(headers.size() * sizeof(Header));
    const ssize_t count =
        ReadAt(*elf, elf->header.e_shoff, headers.data(), static_cast<uint64_t>(bytes));
    if (count != bytes) {
        const int error = errno;
        Warning(count < 0 ? "%s: Could not read section headers\n"
                          : "%s: Read too few section headers\n",
                kPrefix);
        LogState(*elf, count, error);
        return false;
    }
    elf->sections.reserve(headers.size());
    for (const Header& header : headers) {
        elf->sections.push_back({.header = ConvertSection<Elf64_Shdr>(header), .inFile = true});
        const Elf64_Shdr& section = elf->sections.back().header;
        // From here on a size is one that memory can be asked for.
        if (section.sh_type != SHT_NOBITS &&
            (section.sh_offset > elf->size || section.sh_size > elf->size - section.sh_offset)) {
            Warning("%s: Section %zu ends behind the file\n", kPrefix, elf->sections.size() - 1);
            LogState(*elf, count, 0);
            return false;
        }
    }
    return true;
}

bool ReadNames(LoaderElf* elf) {
    const Elf64_Shdr& section = elf->At(elf->header.e_shstrndx).header;
    elf->names.resize(section.sh_type == SHT_NOBITS ? 0 : section.sh_size);
    const ssize_t count = ReadAt(*elf, section.sh_offset, elf->names.data(), elf->names.size());
    if (count != static_cast<ssize_t>(elf->names.size())) {
        Warning(count < 0 ? "%s: Could not reads strings\n" : "%s: Read too few strings\n",
                kPrefix);
        return false;
    }
    return true;
}

bool Parse(LoaderElf* elf) {
    unsigned char identity[EI_NIDENT] = {};
    const ssize_t count = ReadAt(*elf, 0, identity, sizeof identity);
    if (count != sizeof identity) {
        const int error = errno;
        Warning("%s:  Bad file header.\n", kPrefix);
        LogState(*elf, count, error);
        return false;
    }
    const bool is64 = identity[EI_CLASS] == ELFCLASS64;
    if (memcmp(identity, ELFMAG, SELFMAG) != 0 || (!is64 && identity[EI_CLASS] != ELFCLASS32)) {
        Warning("%s: Does not appear to be an ELF file\n", kPrefix);
        LogState(*elf, count, 0);
        return false;
    }
    return (is64 ? ReadHeader<Class64>(elf) && ReadSections<Class64>(elf)
                 : ReadHeader<Class32>(elf) && ReadSections<Class32>(elf)) &&
           ReadNames(elf);
}

LoaderElfPtr ParseOrClose(LoaderElfPtr elf) { return Parse(elf.get()) ? std::move(elf) : nullptr; }

}  // namespace

void Loader_CloseElf(LoaderElf* elf) { delete elf; }

LoaderElfPtr Loader_OpenElfFd(int fd) {
    LoaderElfPtr elf(new LoaderElf);
    elf->file.Reset(fd);
    struct stat status;
    elf->size = fstat(fd, &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
    return ParseOrClose(std::move(elf));
}

LoaderElfPtr Loader_OpenElfFilename(const std::string& path) {
    const int fd = Posix_Open(path, O_RDONLY | O_CLOEXEC);
    if (fd < 0) {
        const int error = errno;
        Warning("%s: Could not open %s (%d)\n", __func__, path.c_str(), error);
        return nullptr;
    }
    LoaderElfPtr elf = Loader_OpenElfFd(fd);
    if (elf) {
        Loader_SetName(elf.get(), path);
    }
    return elf;
}

LoaderElfPtr Loader_OpenElfMemory(std::span<const std::byte> file) {
    LoaderElfPtr elf(new LoaderElf);
    elf->memory = file;
    elf->size = file.size();
    return ParseOrClose(std::move(elf));
}

LoaderElfPtr Loader_OpenElfSection(const LoaderElf* elf, int section) {
    const Section& outer = elf->At(section);
    if (!elf->file || !outer.inFile || outer.header.sh_type == SHT_NOBITS) {
        return Loader_OpenElfMemory(Loader_GetSectionData(elf, section));
    }
    LoaderElfPtr inner(new LoaderElf);
    inner->file.Reset(fcntl(elf->file.Get(), F_DUPFD_CLOEXEC, 0));
    inner->base = elf->base + outer.header.sh_offset;
    inner->size = outer.header.sh_size;
    return inner->file ? ParseOrClose(std::move(inner)) : nullptr;
}

int Loader_FindSection(const LoaderElf* elf, std::string_view name) {
    const auto found = std::ranges::find_if(
        elf->sections, [&](const Section& section) { return elf->NameOf(section) == name; });
    return found == elf->sections.end() ? -1 : static_cast<int>(found - elf->sections.begin());
}

const char* Loader_GetSectionName(const LoaderElf* elf, int section) {
    return elf->NameOf(elf->At(section));
}
uint32_t Loader_GetSectionType(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_type;
}
uint32_t Loader_GetSectionFlags(const LoaderElf* elf, int section) {
    return static_cast<uint32_t>(elf->At(section).header.sh_flags);
}
uint64_t Loader_GetSectionAddr(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_addr;
}
uint64_t Loader_GetSectionOffset(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_offset;
}
uint64_t Loader_GetSectionSize(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_size;
}
uint32_t Loader_GetSectionLink(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_link;
}
uint32_t Loader_GetSectionInfo(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_info;
}
uint64_t Loader_GetSectionAlign(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_addralign;
}
uint64_t Loader_GetSectionEntSize(const LoaderElf* elf, int section) {
    return elf->At(section).header.sh_entsize;
}
uint64_t Loader_GetEntry(const LoaderElf* elf) { return elf->header.e_entry; }
int Loader_GetNumSections(const LoaderElf* elf) { return elf->header.e_shnum; }
bool Loader_Is64(const LoaderElf* elf) { return elf->Is64(); }
const char* Loader_GetName(const LoaderElf* elf) { return elf->name.c_str(); }
void Loader_SetName(LoaderElf* elf, std::string_view name) { elf->name = name; }

std::span<const std::byte> Loader_GetSectionData(const LoaderElf* elf, int section) {
    const Section& found = elf->At(section);
    const Elf64_Shdr& header = found.header;
    if (!found.inFile) {
        return {static_cast<const std::byte*>(found.contents), found.contents ? header.sh_size : 0};
    }
    if (elf->file || header.sh_type == SHT_NOBITS) {
        return {};
    }
    return elf->memory.subspan(header.sh_offset, header.sh_size);
}

ssize_t Loader_ReadSectionRaw(const LoaderElf* elf, int section, std::span<std::byte> destination) {
    const Section& found = elf->At(section);
    const uint64_t length = std::min<uint64_t>(found.header.sh_size, destination.size());
    if (!found.inFile) {
        if (length > 0) {
            memcpy(destination.data(), found.contents, length);
        }
        return static_cast<ssize_t>(length);
    }
    errno = 0;
    if (ReadAt(*elf, found.header.sh_offset, destination.data(), length) !=
        static_cast<ssize_t>(length)) {
        const int error = errno;
        Warning("Unexpected error loading data from %s (%s).\n", elf->NameOf(found),
                Err_ErrnoToString(error));
        return -1;
    }
    return static_cast<ssize_t>(length);
}

ssize_t Loader_LoadSection(const LoaderElf* elf, int section, bool inflate,
                           std::span<std::byte> destination) {
    const Elf64_Shdr& header = elf->At(section).header;
    VERIFY(header.sh_type != SHT_NULL);
    if (header.sh_type == SHT_NOBITS) {
        const uint64_t length = std::min<uint64_t>(header.sh_size, destination.size());
        std::fill_n(destination.begin(), length, std::byte{0});
        return static_cast<ssize_t>(length);
    }
    if (!inflate) {
        return Loader_ReadSectionRaw(elf, section, destination);
    }
    LoaderVector<std::byte> stored(header.sh_size);
    if (Loader_ReadSectionRaw(elf, section, stored) != static_cast<ssize_t>(stored.size())) {
        Warning("Could not read compressed data.\n");
        return -1;
    }
    uLongf length = destination.size();
    if (uncompress(reinterpret_cast<Bytef*>(destination.data()), &length,
                   reinterpret_cast<const Bytef*>(stored.data()), stored.size()) != Z_OK) {
        Warning("Could not uncompress.\n");
        return -1;
    }
    return static_cast<ssize_t>(length);
}

// ---- Writing -----------------------------------------------------------------------------------

namespace {

// New contents may need more room than the old ones had: they find a place behind the others.
void SetContents(Section* section, std::span<const std::byte> data) {
    section->owned.assign(data.begin(), data.end());
    section->contents = section->owned.data();
    section->header.sh_size = data.size();
    section->header.sh_offset = 0;
    section->inFile = false;
}

struct Destination {
    int fd;  // negative: memory
    std::span<std::byte> memory;

    bool Write(uint64_t offset, const void* data, uint64_t length) const {
        if (fd < 0) {
            if (offset > memory.size() || length > memory.size() - offset) {
                return false;
            }
            std::copy_n(static_cast<const std::byte*>(data), length, memory.data() + offset);
            return true;
        }
        const char* next = static_cast<const char*>(data);
        while (length > 0) {
            const ssize_t count = pwrite(fd, next, length, static_cast<off_t>(offset));
            if (count < 0 && errno == EINTR) {
                continue;
            }
            if (count <= 0) {
                return false;
            }
            next += count;
            offset += static_cast<uint64_t>(count);
            length -= static_cast<uint64_t>(count);
        }
        return true;
    }
};

bool HasBytes(const Section& section) {
    return section.header.sh_size != 0 && section.header.sh_type != SHT_NOBITS;
}

void WriteSection(const LoaderElf& elf, const Destination& destination, size_t index,
                  uint64_t* end) {
    const Section& section = elf.sections[index];
    const Elf64_Shdr& header = section.header;
    LoaderVector<std::byte> read;
    const void* data = section.contents;
    if (section.inFile) {
        read.resize(header.sh_size);
        data = read.data();
        if (Loader_ReadSectionRaw(&elf, static_cast<int>(index), read) < 0) {
            Panic("Write failed in writing section.\n");
        }
    }
    if (!destination.Write(header.sh_offset, data, header.sh_size)) {
        Panic("Write failed in writing section.\n");
    }
    *end = std::max(*end, header.sh_offset + header.sh_size);
}

template <typename Class>
void Write(LoaderElf* elf, const Destination& destination) {
    Elf64_Ehdr& header = elf->header;
    uint64_t end = sizeof(typename Class::Header);
    if (header.e_phnum > 0) {
        LoaderVector<std::byte> table(size_t{header.e_phnum} * header.e_phentsize);
        if (ReadAt(*elf, header.e_phoff, table.data(), table.size()) !=
            static_cast<ssize_t>(table.size())) {
            Panic("Read failed in reading program headers.\n");
        }
        if (!destination.Write(header.e_phoff, table.data(), table.size())) {
            Panic("Write failed in writing program headers.\n");
        }
        end = std::max(end, header.e_phoff + table.size());
    }
    // First those that have a place: the others go behind them.
    for (const bool placed : {true, false}) {
        for (size_t index = 0; index < elf->sections.size(); index++) {
            Section& section = elf->sections[index];
            if (!HasBytes(section) || (section.header.sh_offset != 0) != placed) {
                continue;
            }
            if (!placed) {
                const uint64_t alignment = std::max(section.writeAlignment, 1u);
                section.header.sh_offset = (end + alignment - 1) / alignment * alignment;
            }
            WriteSection(*elf, destination, index, &end);
        }
    }
    header.e_shoff = end;
    for (const Section& section : elf->sections) {
        const auto stored = ConvertSection<typename Class::SectionHeader>(section.header);
        if (!destination.Write(end, &stored, sizeof stored)) {
            Panic("Write failed when writing section headers.\n");
        }
        end += sizeof stored;
    }
    const auto stored = ConvertHeader<typename Class::Header>(header);
    if (!destination.Write(0, &stored, sizeof stored)) {
        Panic("Write failed when writing header.\n");
    }
}

void WriteElf(LoaderElf* elf, const Destination& destination) {
    if (elf->Is64()) {
        Write<Class64>(elf, destination);
    } else {
        Write<Class32>(elf, destination);
    }
}

void UpdateNamesSection(LoaderElf* elf) {
    SetContents(&elf->sections.at(elf->header.e_shstrndx), std::as_bytes(std::span(elf->names)));
}

}  // namespace

LoaderElfPtr Loader_NewElf(bool is64) {
    LoaderElfPtr elf(new LoaderElf);
    Elf64_Ehdr& header = elf->header;
    memcpy(header.e_ident, ELFMAG, SELFMAG);
    header.e_ident[EI_CLASS] = is64 ? ELFCLASS64 : ELFCLASS32;
    header.e_ident[EI_DATA] = ELFDATA2LSB;
    header.e_ident[EI_VERSION] = EV_CURRENT;
    header.e_type = ET_EXEC;
    header.e_machine = is64 ? EM_X86_64 : EM_386;
    header.e_version = EV_CURRENT;
    header.e_ehsize = is64 ? sizeof(Elf64_Ehdr) : sizeof(Elf32_Ehdr);
    header.e_shentsize = is64 ? sizeof(Elf64_Shdr) : sizeof(Elf32_Shdr);
    header.e_shnum = 2;
    header.e_shstrndx = 1;
    elf->names.assign("\0.shstrtab\0", 11);
    elf->sections.resize(2);
    elf->sections[1].header = {.sh_name = 1, .sh_type = SHT_STRTAB, .sh_addralign = 1};
    UpdateNamesSection(elf.get());
    return elf;
}

int Loader_AddSection(LoaderElf* elf, const LoaderNewSection& section) {
    VERIFY(elf->sections.size() < kMaxSections);
    elf->sections.push_back({.header = {.sh_name = static_cast<uint32_t>(elf->names.size()),
                                        .sh_type = section.type,
                                        .sh_flags = section.flags,
                                        .sh_addr = section.address,
                                        .sh_size = section.size,
                                        .sh_addralign = section.alignment,
                                        .sh_entsize = section.entrySize},
                             .contents = section.data,
                             .writeAlignment = section.alignment});
    elf->names.append(section.name).push_back('\0');
    UpdateNamesSection(elf);
    return elf->header.e_shnum++;
}

void Loader_SetSectionLink(LoaderElf* elf, int section, uint32_t link) {
    elf->sections.at(static_cast<size_t>(section)).header.sh_link = link;
}

void Loader_SetSectionInfo(LoaderElf* elf, int section, uint32_t info) {
    elf->sections.at(static_cast<size_t>(section)).header.sh_info = info;
}

void Loader_SetSectionData(LoaderElf* elf, int section, std::span<const std::byte> data) {
    SetContents(&elf->sections.at(static_cast<size_t>(section)), data);
}

void Loader_WriteElfFd(LoaderElf* elf, int fd) { WriteElf(elf, {.fd = fd}); }

void Loader_WriteElfMemory(LoaderElf* elf, std::span<std::byte> destination) {
    WriteElf(elf, {.fd = -1, .memory = destination});
}
