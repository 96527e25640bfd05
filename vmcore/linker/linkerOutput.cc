// The linked monitor for people and debuggers: a list of its symbols, and an ELF file.
#include <elf.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <tuple>
#include <vector>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "vmcore/linker/linker.h"
#include "vmcore/linker/linkerInt.h"

namespace {

// Turns a link that has been laid out into two views for people: a sorted list of symbols in the
// log, and an ELF file that debuggers can open. The file is built in a fixed order: the output
// sections go in first, because the symbols need the file's own section numbers, then the symbol
// table and its names, then everything is written. Both views take addresses from the same
// function, so they agree. The ELF object is given pointers to local buffers, which must live
// until the write.
const char* BindingWord(unsigned binding) {
    constexpr const char* kWords[16] = {"local  ", "global ", "weak   "};
    constexpr const char* kProcessorWords[] = {"loproc ", "midproc", "hiproc "};
    return binding >= STB_LOPROC ? kProcessorWords[binding - STB_LOPROC]
           : kWords[binding]     ? kWords[binding]
                                 : "       ";
}

// `type` comes from four bits, so it is at most 15 and stays within both tables: 13 to 15 pick a
// processor word, and 5 to 12 meet a null entry and give blanks. The words are padded to seven
// characters to keep the columns straight.
const char* TypeWord(unsigned type) {
    constexpr const char* kWords[16] = {"notype ", "object ", "func   ", "section", "file   "};
    constexpr const char* kProcessorWords[] = {"loproc ", "midproc", "hiproc "};
    return type >= STT_LOPROC ? kProcessorWords[type - STT_LOPROC]
           : kWords[type]     ? kWords[type]
                              : "       ";
}

// A short count means that a module couldn't be read. The process then ends, rather than write a
// section that is only partly filled.
std::vector<std::byte> LoadWhole(LinkerContext* link, int section) {
    std::vector<std::byte> bytes(Linker_GetSectionSize(link, section));
    VERIFY(Linker_LoadSection(link, section, bytes) == bytes.size());
    return bytes;
}

struct ElfSymbols {
    std::vector<Elf64_Sym> records{1};  // the first one is none
    std::string names{'\0'};
    // Counts the empty first record too, which makes it the index of the first symbol that isn't
    // local.
    uint32_t numLocal = 1;
};

// `indexes` gives the section of the file for each section of the output.
ElfSymbols CollectSymbols(const LinkerContext& link, const std::vector<uint16_t>& indexes) {
    ElfSymbols symbols;
    // ELF wants the local symbols ahead of the others, hence two passes over the same records.
    for (const bool local : {true, false}) {
        for (const SymbolRecord& record : link.symbols.records) {
            const bool isLocal = ELF64_ST_BIND(record.info) == STB_LOCAL;
            if (isLocal != local || (isLocal && !record.defined)) {
                continue;
            }
            // The name's offset is the length of the table before the name is appended: a first
            // symbol `here` gets 1, and the next one 1 + 5 = 6, counting the closing zero.
            Elf64_Sym symbol = {
                .st_name = static_cast<uint32_t>(symbols.names.size()),
                .st_info = record.info,
                .st_shndx = record.defined ? uint16_t{SHN_ABS} : uint16_t{SHN_UNDEF},
                .st_value = SymbolTable_SymbolAddress(record),
                .st_size = record.size};
            // Input and output sections are matched by name. A symbol whose section has no output
            // of that name stays SHN_ABS, with its address as value.
            const int output = record.defined && record.section
                                   ? Linker_FindOutputSection(&link, record.section->name)
                                   : -1;
            if (output >= 0) {
                symbol.st_shndx = indexes[static_cast<size_t>(output)];
            }
            symbols.names.append(record.name).push_back('\0');
            symbols.records.push_back(symbol);
        }
        if (local) {
            symbols.numLocal = static_cast<uint32_t>(symbols.records.size());
        }
    }
    return symbols;
}

}  // namespace

void Linker_DumpSymbols(const LinkerContext* link) {
    std::vector<const SymbolRecord*> symbols;
    for (const SymbolRecord& record : link->symbols.records) {
        symbols.push_back(&record);
    }
    // Undefined and absolute symbols come first, as false sorts before true; the others are
    // grouped by section name and ordered by address. Ties keep the order in which they were
    // added.
    const auto key = [](const SymbolRecord* record) {
        return std::tuple(record->section != nullptr,
                          record->section ? record->section->name : std::string_view(),
                          SymbolTable_SymbolAddress(*record));
    };
    std::ranges::stable_sort(symbols, {}, key);
    for (const SymbolRecord* record : symbols) {
        const std::string section = !record->defined  ? "UNDEF"
                                    : record->section ? std::string(record->section->name)
                                                      : "ABS  ";
        Log("%-30s %-5s %-7s %-12s %#lx %#lx\n", std::string(record->name).c_str(),
            BindingWord(ELF64_ST_BIND(record->info)), TypeWord(ELF64_ST_TYPE(record->info)),
            section.c_str(), SymbolTable_SymbolAddress(*record), record->size);
    }
}

void Linker_WriteElf(LinkerContext* link, int fd) {
    const LoaderElfPtr elf = Loader_NewElf(true);
    std::vector<std::vector<std::byte>> contents;  // until the file is written
    std::vector<uint16_t> indexes;
    for (int section = 0; section < Linker_GetNumSections(link); section++) {
        const LinkerOutputSection& output = link->sections[static_cast<size_t>(section)];
        const uint32_t type = output.inputs.front()->type;
        contents.push_back(type == SHT_NOBITS ? std::vector<std::byte>()
                                              : LoadWhole(link, section));
        // The number in the file is kept for the symbols, as it needn't equal the number in the
        // link. When `contents` grows, its inner vectors are moved, so data pointers handed over
        // earlier stay valid.
        indexes.push_back(
            static_cast<uint16_t>(Loader_AddSection(elf.get(), {.name = output.name,
                                                                .type = type,
                                                                .address = output.address,
                                                                .size = output.size,
                                                                .entrySize = output.entrySize,
                                                                .flags = output.flags,
                                                                .alignment = output.alignment,
                                                                .data = contents.back().data()})));
    }
    const ElfSymbols symbols = CollectSymbols(*link, indexes);
    const int symbolTable =
        Loader_AddSection(elf.get(), {.name = ".symtab",
                                      .type = SHT_SYMTAB,
                                      .size = symbols.records.size() * sizeof(Elf64_Sym),
                                      .entrySize = sizeof(Elf64_Sym),
                                      .alignment = 1,
                                      .data = symbols.records.data()});
    const int names = Loader_AddSection(elf.get(), {.name = ".strtab",
                                                    .type = SHT_STRTAB,
                                                    .size = symbols.names.size(),
                                                    .alignment = 1,
                                                    .data = symbols.names.data()});
    // A symbol table's link field names its string table, whose number is known only now.
    Loader_SetSectionLink(elf.get(), symbolTable, static_cast<uint32_t>(names));
    Loader_SetSectionInfo(elf.get(), symbolTable, symbols.numLocal);
    Loader_WriteElfFd(elf.get(), fd);
}
