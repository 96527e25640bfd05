// Files that the module wrote itself, damaged ones, and what readelf thinks of them.
#include "lib/elf/loader.h"

#include <elf.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>
#include <zlib.h>

#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

using testing::HasSubstr;

// The span borrows the string, so a file opened through it must not outlive that string. A
// temporary will do only where the callee copies, as Loader_SetSectionData does.
std::span<const std::byte> Bytes(const std::string& text) { return std::as_bytes(std::span(text)); }

// Turns the outcome into one string, so that a single comparison checks both length and bytes:
// "failed" for -1, otherwise as many bytes as Loader_LoadSection counted. The '?' filling shows up
// in the result if it counts more than it stored.
std::string Load(const LoaderElf* elf, const char* section, bool inflate, size_t room) {
    std::string bytes(room, '?');
    const ssize_t length = Loader_LoadSection(elf, Loader_FindSection(elf, section), inflate,
                                              std::as_writable_bytes(std::span(bytes)));
    return length < 0 ? "failed" : bytes.substr(0, static_cast<size_t>(length));
}

struct File {
    std::vector<std::pair<std::string, std::string>> sections;
    bool is64 = true;

    std::string Write() const {
        const LoaderElfPtr elf = Loader_NewElf(is64);
        // The entries are bound by reference because Loader_AddSection borrows the data until the
        // file is written; copies made per round would be gone by then.
        for (const auto& [name, bytes] : sections) {
            Loader_AddSection(elf.get(), {.name = name,
                                          .type = SHT_PROGBITS,
                                          .address = 0x1000,
                                          .size = bytes.size(),
                                          .flags = SHF_ALLOC,
                                          .alignment = 16,
                                          .data = bytes.data()});
        }
        Loader_AddSection(elf.get(), {.name = "none", .type = SHT_NOBITS, .size = 100});
        // The result keeps its 64 KiB, with zeros behind what the loader wrote.
        std::string file(1 << 16, '\0');
        Loader_WriteElfMemory(elf.get(), std::as_writable_bytes(std::span(file)));
        return file;
    }
};

TEST(Loader, ReadsWhatItWrites) {
    for (const bool is64 : {true, false}) {
        const std::string text(5000, 'x');
        std::string packed(compressBound(text.size()), '\0');
        uLongf length = packed.size();
        compress(reinterpret_cast<Bytef*>(packed.data()), &length,
                 reinterpret_cast<const Bytef*>(text.data()), text.size());
        packed.resize(length);
        // Uncut, the inner file would fill the whole 64 KiB that Write offers the outer one. Its
        // first 4096 bytes hold all that is needed to open it.
        const std::string inner = File{{{"inner", "deep"}}, is64}.Write();
        const File file = {{{"first", "abc"},
                            {"packed", packed},
                            {"first", "other"},
                            {"file", inner.substr(0, 4096)}},
                           is64};
        const std::string bytes = file.Write();

        const TestDirectory directory;
        const std::string path = directory.Path("file");
        std::ofstream(path) << bytes;
        // readelf judges the file independently of the module's own reader, which could share a
        // mistake with the writer.
        const std::string command = "readelf -hSW " + path + " >" + directory.Path("out") + " 2>&1";
        EXPECT_EQ(system(command.c_str()), 0);
        std::string said;
        // With '\0' as the delimiter getline takes the whole output, not just its first line.
        std::getline(std::ifstream(directory.Path("out")), said, '\0');
        // Leaving out the first letter catches "Warning" as well as "warning".
        EXPECT_THAT(said, testing::Not(HasSubstr("arning")));
        EXPECT_THAT(said, HasSubstr(is64 ? "X86-64" : "Intel 80386"));

        for (const bool inMemory : {true, false}) {
            LoaderElfPtr elf =
                inMemory ? Loader_OpenElfMemory(Bytes(bytes)) : Loader_OpenElfFilename(path);
            ASSERT_TRUE(elf);
            EXPECT_EQ(Loader_Is64(elf.get()), is64);
            // The four listed sections and "none" come on top of the two that a new file starts
            // with: 4 + 1 + 2.
            EXPECT_EQ(Loader_GetNumSections(elf.get()), 7);
            EXPECT_EQ(Load(elf.get(), "first", false, 100), "abc");
            EXPECT_EQ(Load(elf.get(), "first", false, 2), "ab");
            EXPECT_EQ(Load(elf.get(), "packed", true, text.size()), text);
            // Inflating is all or nothing: 4999 bytes of room for 5000 fail, whereas loading "abc"
            // without inflating was simply cut to the room of two.
            EXPECT_EQ(Load(elf.get(), "packed", true, text.size() - 1), "failed");
            EXPECT_EQ(Load(elf.get(), "first", true, 100), "failed");
            // The section claims 100 bytes but stores none, so the room of seven decides how many
            // zeros come back.
            EXPECT_EQ(Load(elf.get(), "none", false, 7), std::string(7, '\0'));
            EXPECT_EQ(Loader_FindSection(elf.get(), "fir"), -1);
            EXPECT_STREQ(Loader_GetSectionName(elf.get(), 99), "");
            EXPECT_EQ(Loader_GetSectionSize(elf.get(), -1), 0u);
            // The outer file may be closed.
            LoaderElfPtr nested =
                Loader_OpenElfSection(elf.get(), Loader_FindSection(elf.get(), "file"));
            elf.reset();
            ASSERT_TRUE(nested);
            EXPECT_EQ(Load(nested.get(), "inner", false, 100), "deep");
        }
    }
}

TEST(Loader, RefusesDamagedFiles) {
    const std::string whole = File{{{"first", "abc"}}}.Write();
    // Each row overwrites a good file at `offset`; a null message means that it must still open.
    // The bytes 7f 01 are 0x017f in little-endian, 383 and so one above the limit. 0x28 is 40, the
    // size of a 32-bit section header, in a 64-bit file. The 1 in byte 4 of e_shoff moves the
    // headers by 4 GiB.
    const struct {
        const char* what;
        size_t offset;
        std::string bytes;
        const char* message;
    } kCases[] = {
        {"class", EI_CLASS, "\3", "LoaderOpenElf: Does not appear to be an ELF file\n"},
        {"magic", 0, "x", "LoaderOpenElf: Does not appear to be an ELF file\n"},
        {"383 sections", offsetof(Elf64_Ehdr, e_shnum), "\x7f\x01", "Not enough section headers\n"},
        {"header size", offsetof(Elf64_Ehdr, e_shentsize), "\x28", "Unexpected ELF section header"},
        {"place of the headers", offsetof(Elf64_Ehdr, e_shoff) + 4, "\1",
         "too few section headers"},
        {"big-endian is read as the other", EI_DATA, "\2", nullptr},
    };
    for (const auto& row : kCases) {
        std::string file = whole;
        file.replace(row.offset, row.bytes.size(), row.bytes);
        capturedLog.clear();
        EXPECT_EQ(Loader_OpenElfMemory(Bytes(file)) == nullptr, row.message != nullptr) << row.what;
        EXPECT_THAT(capturedLog, HasSubstr(row.message ? row.message : "")) << row.what;
    }
    std::string file = whole;
    uint64_t headers;
    memcpy(&headers, &file[offsetof(Elf64_Ehdr, e_shoff)], sizeof headers);
    // Header 2 is that of "first", the first section added. Byte 7 is the highest of the
    // little-endian sh_size, so the size grows by 2^56.
    file[headers + 2 * sizeof(Elf64_Shdr) + offsetof(Elf64_Shdr, sh_size) + 7] = 1;
    capturedLog.clear();
    EXPECT_EQ(Loader_OpenElfMemory(Bytes(file)), nullptr);
    EXPECT_THAT(capturedLog, HasSubstr("LoaderOpenElf: Section 2 ends behind the file\n"));
    EXPECT_EQ(Loader_OpenElfFd(-1), nullptr);
    // Wherever the file ends, its sections are whole or missing.
    for (size_t length = 0; length < 600; length++) {
        const LoaderElfPtr elf = Loader_OpenElfMemory(Bytes(whole).first(length));
        // Null is a fine answer for a cut file. Opening it and then giving less than "abc" isn't.
        if (elf) {
            EXPECT_EQ(Load(elf.get(), "first", false, 3), "abc") << length;
        }
    }
    capturedLog.clear();
    EXPECT_EQ(Loader_OpenElfFilename("/nonexistent/file"), nullptr);
    EXPECT_EQ(capturedLog, "Loader_OpenElfFilename: Could not open /nonexistent/file (2)\n");
}

TEST(Loader, MakesRoomForNewContents) {
    const std::string file = File{{{"first", "abc"}, {"second", "def"}}}.Write();
    const LoaderElfPtr elf = Loader_OpenElfMemory(Bytes(file));
    ASSERT_TRUE(elf);
    // 100 bytes take the place of 3, so the writer has to find new room without damaging "second"
    // behind it.
    Loader_SetSectionData(elf.get(), Loader_FindSection(elf.get(), "first"),
                          Bytes(std::string(100, 'x')));
    std::string written(1 << 16, '\0');
    Loader_WriteElfMemory(elf.get(), std::as_writable_bytes(std::span(written)));
    const LoaderElfPtr read = Loader_OpenElfMemory(Bytes(written));
    ASSERT_TRUE(read);
    EXPECT_EQ(Load(read.get(), "first", false, 200), std::string(100, 'x'));
    EXPECT_EQ(Load(read.get(), "second", false, 200), "def");
}

TEST(Loader, HasAtMost382Sections) {
    const LoaderElfPtr elf = Loader_NewElf(true);
    // The indexes 2 to 381 are 380 additions, which together with the two existing sections reach
    // the limit exactly.
    for (int section = 2; section < 382; section++) {
        EXPECT_EQ(Loader_AddSection(elf.get(), {.name = "x", .type = SHT_NOBITS}), section);
    }
    std::string file(1 << 16, '\0');
    Loader_WriteElfMemory(elf.get(), std::as_writable_bytes(std::span(file)));
    const LoaderElfPtr read = Loader_OpenElfMemory(Bytes(file));
    ASSERT_TRUE(read);
    EXPECT_EQ(Loader_GetNumSections(read.get()), 382);
    // The death test runs the call in a child process, so the end of that process doesn't end the
    // test.
    EXPECT_DEATH(Loader_AddSection(elf.get(), {.name = "x"}), "");
}

}  // namespace
