// Links modules that the assembler makes, and compares with what the system's linker makes of them.
#include "vmcore/linker/linker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"
#include "vmcore/linker/symbolTable.h"
#include "vmcore/sharedArea.h"

namespace {

using testing::HasSubstr;

// Standard output and errors.
std::string RunTool(const std::string& command) {
    // Errors are merged into the output so that callers can search for warnings too. A failing
    // command marks the test as failed, but the test goes on with whatever was printed.
    const TestShellResult result = TestShell_Run(command + " 2>&1");
    EXPECT_EQ(result.status, 0) << command << "\n" << result.output;
    return result.output;
}

// Goes into the first module of each test only: these symbols are global, and a second definition
// would end the process. The addresses lie in the topmost 2 GB, so a sign-extended 32-bit operand
// can hold them: 0xfffffffffca00000 is stored as 0xfca00000.
constexpr char kRegions[] = R"(
        .globl  MONITOR_READONLY_LINKER_VA, MONITOR_DATA_VA, MONITOR_VA
        .set    MONITOR_READONLY_LINKER_VA, 0xfffffffffc800000
        .set    MONITOR_DATA_VA, 0xfffffffffca00000
        .set    MONITOR_VA, 0xfffffffffd400000
)";
// The entry point, a single byte of code. Tests that add no other code therefore expect a .text of
// size 1.
constexpr char kInit[] = R"(
        .text
        .globl  Monitor_Init
Monitor_Init:
        ret
)";

class Linker : public testing::Test {
  protected:
    // The captured log outlives a test, so text of an earlier one has to go.
    void SetUp() override { capturedLog.clear(); }

    // Assembles the source and hands the module to the link, which owns it from then on. A module
    // that can't be opened ends only this function, not the calling test.
    void Add(const std::string& source) {
        const std::string name = "module" + std::to_string(objects_.size());
        const std::string object = directory_.Path(name + ".o");
        // The stream is a temporary, closed at the end of this statement, so the assembler finds
        // the complete file.
        std::ofstream(directory_.Path(name + ".s")) << source;
        RunTool("as -o " + object + " " + directory_.Path(name + ".s"));
        LoaderElfPtr elf = Loader_OpenElfFilename(object);
        ASSERT_TRUE(elf);
        Linker_AddModule(link_.get(), std::move(elf));
        // The path is kept for the system's linker, and the length of the list numbers the next
        // module.
        objects_.push_back(object);
    }

    std::string Load(const char* section) {
        const int index = Linker_FindOutputSection(link_.get(), section);
        // Filled with '?' rather than zeros, so that a byte the linker fails to write shows in
        // comparisons.
        std::string bytes(index < 0 ? 0 : Linker_GetSectionSize(link_.get(), index), '?');
        EXPECT_EQ(Linker_LoadSection(link_.get(), index, std::as_writable_bytes(std::span(bytes))),
                  bytes.size());
        return bytes;
    }
    uint64_t Address(const char* name) {
        const SymbolRecord* symbol = SymbolTable_Find(Linker_GetSymbols(link_.get()), name);
        EXPECT_NE(symbol, nullptr) << name;
        return symbol ? SymbolTable_SymbolAddress(*symbol) : 0;
    }

    TestDirectory directory_;
    // Declared after the directory and so destroyed before it: the link goes first, then the place
    // its modules came from.
    LinkerPtr link_ = Linker_Create();
    std::vector<std::string> objects_;
};

TEST_F(Linker, AgreesWithTheSystemsLinkerAndItsTools) {
    // Covers relocations of several widths, absolute and relative to the place. The relative
    // operands subtract 4 because the processor counts from the end of the four-byte field.
    // `small` is 0x7f and so fits even the single byte, and `weak` is defined nowhere and must
    // become 0.
    Add(std::string(kRegions) + kInit + R"(
        .byte   0xe8  # call
        .long   function - . - 4
        mov     $table, %rax
        movabs  $table + 8, %rax
        mov     counter(%rip), %eax
        mov     counter, %eax
        lea     local(%rip), %rax
        .byte   0xe9  # jmp
        .long   _etext - . - 4
        .balign 32
local:  mov     $small, %eax
        .byte   small
        .short  small
        .data
        .balign 64
        .quad   function, local, weak
        .weak   weak
        .section .other, "aw"
        .long   function - .
)");
    // In the cmpl, one byte of immediate follows the displacement, so the processor counts from
    // five bytes past the displacement's start: the addend for `bytes + 4` is 4 - 5 = -1.
    Add(R"(
        .text
        .balign 64
        .globl  function, table, counter, small
        .set    small, 0x7f
        .type   function, @function
function:
        mov     $counter, %rdi
        cmpl    $0, bytes + 4(%rip)
        ret
        .size   function, . - function
        .section .rodata
        .balign 16
table:  .quad   function, counter, table
        .data
counter: .long  7
        .bss
bytes:  .skip   5000
)");
    Linker_Layout(link_.get());

    const std::string linked = directory_.Path("linked");
    FILE* file = fopen(linked.c_str(), "w+");
    Linker_WriteElf(link_.get(), fileno(file));
    fclose(file);

    // The script pins each section to the address that our layout chose, so that differences in
    // the bytes come from relocation, or from placement within a section. It also defines _etext,
    // which the first module jumps to and neither module defines. `=0` makes ld fill the gaps
    // between inputs with zeros; in code it would otherwise use no-ops.
    std::ofstream script(directory_.Path("script"));
    script << "SECTIONS {\n";
    for (const char* name : {".text", ".rodata", ".data", ".bss", ".other"}) {
        const int index = Linker_FindOutputSection(link_.get(), name);
        char line[200];
        snprintf(line, sizeof line, "%s 0x%lx : { %s*(%s)%s } =0\n", name,
                 Linker_GetSectionAddr(link_.get(), index), index == 0 ? "_stext = .;" : "", name,
                 index == 0 ? "_etext = .;" : "");
        script << line;
    }
    script << "}\n";
    // `script` stays in scope, so it must be closed by hand before ld reads it.
    script.close();
    const std::string expected = directory_.Path("expected");
    // The objects go in the order in which they were added, which decides their places within a
    // section. --no-relax stops ld from rewriting instructions.
    RunTool("ld -static -nostdlib --no-relax --no-warn-rwx-segments -e Monitor_Init -T " +
            directory_.Path("script") + " -o " + expected + " " + objects_[0] + " " + objects_[1]);
    // .bss is left out because it has no bytes in the file to compare.
    for (const char* name : {".text", ".rodata", ".data", ".other"}) {
        const int index = Linker_FindOutputSection(link_.get(), name);
        const LoaderElfPtr elf = Loader_OpenElfFilename(expected);
        ASSERT_TRUE(elf);
        const int section = Loader_FindSection(elf.get(), name);
        EXPECT_EQ(Loader_GetSectionAddr(elf.get(), section),
                  Linker_GetSectionAddr(link_.get(), index));
        std::string bytes(Loader_GetSectionSize(elf.get(), section), '\0');
        EXPECT_EQ(
            Loader_LoadSection(elf.get(), section, false, std::as_writable_bytes(std::span(bytes))),
            static_cast<ssize_t>(bytes.size()));
        EXPECT_EQ(Load(name), bytes) << name;
    }

    // Drops what was logged before, so that the matches below can only come from the dump.
    capturedLog.clear();
    Linker_DumpSymbols(link_.get());
    EXPECT_THAT(capturedLog,
                HasSubstr("MONITOR_VA                     global  notype  ABS          "
                          "0xfffffffffd400000 0\n"));
    EXPECT_THAT(capturedLog,
                HasSubstr("weak                           weak    notype  UNDEF        "
                          "0 0\n"));

    const std::string headers = RunTool("readelf -SsW " + linked);
    // Matches both "Warning" and "warning"; readelf prints these when it finds the file malformed.
    EXPECT_THAT(headers, testing::Not(HasSubstr("arning")));
    EXPECT_THAT(headers, HasSubstr("FUNC    GLOBAL DEFAULT"));
    EXPECT_THAT(RunTool("objdump -d " + linked), HasSubstr("<function>:"));
    char answer[100];
    snprintf(answer, sizeof answer, "\"function\" is at 0x%lx", Address("function"));
    EXPECT_THAT(RunTool("gdb -nx -batch -ex 'info address function' " + linked), HasSubstr(answer));
}

TEST_F(Linker, PlacesSectionsAndDefinesWhatModulesAskFor) {
    Add(std::string(kRegions) + kInit + R"(
        .section .rodata
        .quad   _srodata, _erodata, tcAllocStart, dynamicAllocStart, here, numVCPUsAsAddr
        .quad   __shared_inter_vcpu_qev_size
        .section .vmmunwind, "a"
        .quad   1
        .data
        .quad   2
        .section .scb, "a"
        .quad   Monitor_Init
        .section .shared_per_vm_qev, "aw", @nobits
        .skip   64
        .section .shared_inter_vcpu_qev, "aw", @nobits
        .skip   128
)");
    // The module's 64 bytes come first, then this object at the next multiple of 4096, so the
    // joined section takes 4096 + 4224 bytes. `here`, at 16 within the object, lands at
    // 0xfffffffffd401000 + 0x1000 + 0x10 = 0xfffffffffd402010.
    Linker_AddSyntheticObject(link_.get(), "{Room}", ".shared_per_vm_qev", 4224, 4096);
    Linker_DefineInObject(link_.get(), "{Room}", ".shared_per_vm_qev", "here", 16);
    Linker_DefineAbsolute(link_.get(), "numVCPUsAsAddr", 3);
    Linker_DefineAbsolute(link_.get(), "nobodyAsks", 3);
    Linker_Layout(link_.get());

    // Rows are in the order of the output's numbering. Each section of a region starts on a new
    // page here: .shared_per_vm_qev ends at 0xfffffffffd403080, so the next one starts at
    // 0xfffffffffd404000. .scb gets no address.
    const struct {
        const char* name;
        uint64_t address;
        uint64_t size;
    } kSections[] = {{".text", 0xfffffffffc800000, 1},
                     {".data", 0xfffffffffca00000, 8},
                     {".vmmunwind", 0xfffffffffd400000, 8},
                     {".rodata", 0xfffffffffc801000, 56},
                     {".scb", 0, 8},
                     {".shared_per_vm_qev", 0xfffffffffd401000, 4096 + 4224},
                     {".shared_inter_vcpu_qev", 0xfffffffffd404000, 128}};
    ASSERT_EQ(Linker_GetNumSections(link_.get()), static_cast<int>(std::size(kSections)));
    for (int index = 0; const auto& row : kSections) {
        EXPECT_STREQ(Linker_GetSectionName(link_.get(), index), row.name);
        EXPECT_EQ(Linker_GetSectionAddr(link_.get(), index), row.address) << row.name;
        EXPECT_EQ(Linker_GetSectionSize(link_.get(), index), row.size) << row.name;
        index++;
    }
    EXPECT_EQ(Linker_GetEntry(link_.get()), 0xfffffffffc800000);
    const std::string rodata = Load(".rodata");
    uint64_t words[7];
    memcpy(words, rodata.data(), sizeof words);
    // _erodata is the exact end, 56 = 0x38 bytes after the start, while the two AllocStart symbols
    // are rounded up to a page. The size of 128 bytes is likewise given as a whole page, 4096.
    EXPECT_THAT(words,
                testing::ElementsAre(0xfffffffffc801000, 0xfffffffffc801038, 0xfffffffffca01000,
                                     0xfffffffffd405000, 0xfffffffffd402010, 3, 4096));
    EXPECT_EQ(SymbolTable_Find(Linker_GetSymbols(link_.get()), "nobodyAsks"), nullptr);
}

TEST_F(Linker, ListsSourceFilesAndMovesSharedVariables) {
    // Makes a module with one path section, one reference to it with 7 in the upper half, and one
    // variable at offset 8 of its own 64 bytes. The .org pads the name to 40 bytes.
    const auto module = [](const std::string& path, const std::string& variable) {
        return R"(
        .section ".assert_pathname_vmm/)" +
               path + R"(", "a"
path:   .byte   0
        .section .assert_info, "a"
        .long   path + (7 << 16)
        .section .shared_per_vm, "aw", @nobits
        .skip   64
        .section .shared_per_vm_meta, "a"
start:  .ascii  ")" +
               variable + R"("
        .org    start + 40
        .long   8, 4
)";
    };
    Add(std::string(kRegions) + kInit + module("main/b.c", "first") + R"(
        .section .rodata
        .quad   __vmm_pathnames_start
)");
    Add(module("main/a.c", "second"));
    Add(module("x.c", "third") + "        .section .assert_info\n        .long path\n");
    Linker_Layout(link_.get());

    // The first 8 bytes are the module's own .quad. The list is sorted by path, although main/b.c
    // was added first; its length is given because it contains zeros.
    EXPECT_EQ(Load(".rodata").substr(8), std::string("main/a.c\0main/b.c\0x.c\0", 22));
    EXPECT_EQ(Linker_FindOutputSection(link_.get(), ".assert_pathname_vmm/x.c"), -1);
    const std::string info = Load(".assert_info");
    uint32_t words[4];
    memcpy(words, info.data(), sizeof words);
    // A reference to a path section becomes the path's offset in the list, 0, 9 or 18, as
    // "main/a.c" and "main/b.c" take 9 bytes each with their zeros. The addend's upper half is
    // preserved.
    EXPECT_THAT(words, testing::ElementsAre(7 << 16 | 9, 7 << 16 | 0, 7 << 16 | 18, 18));

    const std::string variables = Load(".shared_per_vm_meta");
    SharedAreaVarDesc table[3];
    ASSERT_EQ(variables.size(), sizeof table);
    memcpy(table, variables.data(), sizeof table);
    // Each module's offset of 8 moves by the bytes that earlier modules put into the joined
    // section: 8 + 0, 8 + 64, 8 + 128.
    EXPECT_THAT(std::vector({table[0].offset, table[1].offset, table[2].offset}),
                testing::ElementsAre(8, 72, 136));
    EXPECT_STREQ(table[2].name, "third");
}

TEST_F(Linker, ChoosesAmongWeakAndGlobalSymbols) {
    Add(std::string(kRegions) + kInit + R"(
        .weak   first, second, absent
        .data
first:  .quad   first, second, absent, third
second: .quad   0
)");
    Add(R"(
        .globl  second, third
        .data
second: .quad   0
        .weak   third
third:  .quad   0
)");
    Linker_Layout(link_.get());
    const std::string data = Load(".data");
    uint64_t words[4];
    memcpy(words, data.data(), sizeof words);
    const uint64_t start = 0xfffffffffca00000;
    // `first` keeps its lone weak definition. `second` moves from the weak one at 32 to the global
    // one at 40, right after the first module's 40 bytes. `absent` is only a weak reference and
    // gives 0, and the weak `third` satisfies a strong reference.
    EXPECT_THAT(words, testing::ElementsAre(start, start + 40, 0, start + 48));
}

using LinkerDeathTest = Linker;

TEST_F(LinkerDeathTest, EndsOnBrokenModules) {
    const struct {
        const char* what;
        const char* first;
        const char* second;
        const char* message;
    } kCases[] = {
        {"two definitions", ".globl twice\ntwice: .byte 0", ".globl twice\ntwice: .byte 0",
         "NOT_IMPLEMENTED vmcore/linker/symbolTable"},
        {"undefined symbol", ".quad nowhere", "", "NOT_IMPLEMENTED vmcore/linker/linker"},
        {"a weak reference beside a strong one", ".quad nowhere", ".weak nowhere\n.quad nowhere",
         "NOT_IMPLEMENTED vmcore/linker/linker"},
        {"32 bits unsigned", ".long Monitor_Init + 0x7fffffff", ".long Monitor_Init",
         "VERIFY vmcore/linker/linker"},
        {"common symbol", ".comm shared, 8", "", "VERIFY vmcore/linker/linker"},
        {"more than the monitor has room for",
         ".section .x, \"aw\", @nobits\n.skip 0xffffffff\n.skip 0xffffffff", "",
         "VERIFY vmcore/linker/linker"},
        {"other flags", ".section .x, \"a\"\n.byte 0", ".section .x, \"aw\"\n.byte 0",
         "VERIFY vmcore/linker/linker"},
    };
    for (const auto& row : kCases) {
        // The statement runs in a child process, so the fixture's link stays empty here and each
        // row starts afresh. The message tells which source ended the process.
        EXPECT_DEATH(
            {
                Add(std::string(kRegions) + kInit + ".data\n" + row.first + "\n");
                Add(std::string("variant:\n.data\n") + row.second + "\n");
                Linker_Layout(link_.get());
                Load(".data");
            },
            row.message)
            << row.what;
    }
}

}  // namespace
