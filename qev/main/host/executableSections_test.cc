// Reads sections of small ELF files that the test makes, and of the test's own.
#include "qev/main/host/executableSections.h"

#include <elf.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>
#include <zlib.h>

#include <cstring>
#include <string>
#include <vector>

namespace {

// Read by QEV_OpenOwnExecutable below, so a test chooses the file that the loader sees by setting
// it.
std::string executable;  // empty: the test's own

// An entry size other than 0 makes the loader inflate the bytes and expect exactly that many.
struct TestSection {
    std::string name;
    std::string bytes;
    uint64_t entrySize = 0;
};

// Lays out the ELF header, the sections' bytes, their names and last the table of section headers.
std::string MakeExecutable(const std::vector<TestSection>& sections) {
    // Offset 0 must be the empty name. With sections "plain" and "packed" the names then start at
    // 1 and 7.
    std::string names(1, '\0');
    // Room for the header, which is copied in once the offsets it needs are known.
    std::string data(sizeof(Elf64_Ehdr), '\0');
    // ELF reserves section 0 as the null section, and the loader takes that index for not found.
    std::vector<Elf64_Shdr> headers(1);
    for (const TestSection& section : sections) {
        headers.push_back({.sh_name = static_cast<uint32_t>(names.size()),
                           .sh_type = 0x80000000,
                           .sh_offset = data.size(),
                           .sh_size = section.bytes.size(),
                           .sh_entsize = section.entrySize});
        names += section.name + '\0';
        data += section.bytes;
    }
    headers.push_back({.sh_type = SHT_STRTAB, .sh_offset = data.size(), .sh_size = names.size()});
    data += names;
    Elf64_Ehdr header = {};
    memcpy(header.e_ident, ELFMAG, SELFMAG);
    header.e_ident[EI_CLASS] = ELFCLASS64;
    header.e_ident[EI_DATA] = ELFDATA2LSB;
    header.e_shoff = data.size();
    header.e_shentsize = sizeof(Elf64_Shdr);
    header.e_shnum = static_cast<uint16_t>(headers.size());
    header.e_shstrndx = static_cast<uint16_t>(headers.size() - 1);
    memcpy(data.data(), &header, sizeof header);
    data.append(reinterpret_cast<const char*>(headers.data()), headers.size() * sizeof(Elf64_Shdr));
    return data;
}

std::string Compress(const std::string& text) {
    std::string bytes(compressBound(text.size()), '\0');
    // On entry the room in the buffer, on return the length actually used.
    uLongf length = bytes.size();
    compress(reinterpret_cast<Bytef*>(bytes.data()), &length,
             reinterpret_cast<const Bytef*>(text.data()), text.size());
    bytes.resize(length);
    return bytes;
}

}  // namespace

// Takes the place of the program's own function, so it has to stand outside the unnamed namespace
// for the loader to link to it.
int QEV_OpenOwnExecutable() {
    if (executable.empty()) {
        return open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    }
    const int fd = memfd_create("executable", MFD_CLOEXEC);
    EXPECT_EQ(write(fd, executable.data(), executable.size()),
              static_cast<ssize_t>(executable.size()));
    return fd;
}

namespace {

TEST(ExecutableSections, ReadsPlainAndCompressedOnes) {
    const std::string text(8664, 'x');
    const std::string packed = Compress(text);
    // The packed text inflates to 8664 bytes. The bad entries claim 8665 or 8663, keep only 10
    // packed bytes, or claim 2^60, which is over the loader's limit and refused before memory is
    // reserved.
    const std::vector<TestSection> sections = {{"plain", "abc"},
                                               {"packed", packed, text.size()},
                                               {"tooShort", packed, text.size() + 1},
                                               {"tooLong", packed, text.size() - 1},
                                               {"damaged", packed.substr(0, 10), text.size()},
                                               {"huge", packed, uint64_t{1} << 60}};
    executable = MakeExecutable(sections);
    EXPECT_EQ(VMLoader_LoadSection("plain"), "abc");
    EXPECT_EQ(VMLoader_LoadSection("packed"), text);
    for (const char* name : {"tooShort", "tooLong", "damaged", "huge", "missing", "plai"}) {
        EXPECT_EQ(VMLoader_LoadSection(name), std::nullopt) << name;
    }
    // Wherever the file ends, the answer is nothing or the whole section.
    const std::string whole = executable;
    // The section headers end the file, so each cut damages their table even where the section's
    // bytes are intact. Length 0 is left out because an empty string selects the test's own file.
    for (size_t length = 1; length < whole.size(); length += 7) {
        executable = whole.substr(0, length);
        EXPECT_EQ(VMLoader_LoadSection("plain"), std::nullopt) << length;
    }
    // Later tests read the test's own file again.
    executable.clear();
}

TEST(ExecutableSections, ReadsTheOverheadModel) {
    const std::optional<std::string> model = VMLoader_LoadSection("vmmovhds");
    ASSERT_TRUE(model);
    EXPECT_TRUE(model->starts_with(";; What a virtual machine costs its host"));
    EXPECT_TRUE(model->ends_with("\n#t\n"));
}

}  // namespace
