// Links the modules of the monitor: takes them in, lays them out and relocates them. The result's
// other forms, for people and debuggers, are defined in linkerOutput.cc.
#include "vmcore/linker/linker.h"

#include <elf.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <set>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "vmcore/linker/linkerInt.h"
#include "vmcore/sharedArea.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/linker/linker"

namespace {

constexpr uint64_t kMaxSectionBytes = 64 << 20;  // what the monitor's address space has
constexpr char kPathObject[] = "<MonSrcFile>";
// Sections whose names begin so stand for the source files of assertions. Whoever refers to one
// gets the place of the file's name in the list behind the symbol __vmm_pathnames_start.
constexpr std::string_view kPathSectionPrefix = ".assert_pathname_";

uint64_t RoundUp(uint64_t value, uint64_t alignment) {
    return alignment <= 1 ? value : (value + alignment - 1) / alignment * alignment;
}

// ---- Symbols that the linker defines when it has laid out the sections ----

struct Boundary {
    const char* start;
    const char* end;
    const char* section;
};
constexpr Boundary kBoundaries[] = {
    {"_sctors", "_ectors", ".ctors"},
    {"_stext", "_etext", ".text"},
    {"_sstatvars", "_estatvars", ".statvars"},
    {"_srodata", "_erodata", ".rodata"},
    {"_sbss", "_ebss", ".bss"},
    {"_sdata", "_edata", ".data"},
    {"__shared_per_vm_qev_start", "__shared_per_vm_qev_end", ".shared_per_vm_qev"},
    {"__shared_inter_vcpu_qev_start", "__shared_inter_vcpu_qev_end", ".shared_inter_vcpu_qev"},
    {"__shared_per_vcpu_qev_start", "__shared_per_vcpu_qev_end", ".shared_per_vcpu_qev"},
    {"__shared_per_vm_start", "__shared_per_vm_end", ".shared_per_vm"},
    {"__shared_inter_vcpu_start", "__shared_inter_vcpu_end", ".shared_inter_vcpu"},
    {"__shared_per_vcpu_start", "__shared_per_vcpu_end", ".shared_per_vcpu"},
};

constexpr std::string_view kTablesOfVariables[] = {
    ".shared_per_vm_qev_meta", ".shared_inter_vcpu_qev_meta", ".shared_per_vcpu_qev_meta",
    ".shared_per_vm_meta",     ".shared_inter_vcpu_meta",     ".shared_per_vcpu_meta",
};

// What modules say about these symbols doesn't count, not even a definition.
bool IsReserved(std::string_view name) {
    if (name == "compiled_with_vmcore" || name.starts_with("__load_start_") ||
        name.starts_with("__load_stop_")) {
        return true;
    }
    if (name.starts_with("__shared_") && name.ends_with("_meta_start")) {
        name.remove_suffix(std::string_view("_meta_start").size());
        return std::ranges::any_of(kBoundaries, [&](const Boundary& row) {
            const std::string_view start = row.start;
            return start.starts_with("__shared_") &&
                   start.substr(0, start.size() - std::string_view("_start").size()) == name;
        });
    }
    return std::ranges::any_of(
        kBoundaries, [&](const Boundary& row) { return name == row.start || name == row.end; });
}

// ---- Taking modules in ----

LinkerObject* AddObject(LinkerContext* link, std::string_view name) {
    LinkerObject* object = &link->objects.emplace_back();
    object->name = name;
    return object;
}

void AddInputSections(LinkerObject* object) {
    const LoaderElf* elf = object->elf.get();
    for (int index = 0; index < Loader_GetNumSections(elf); index++) {
        const uint64_t alignment = Loader_GetSectionAlign(elf, index);
        VERIFY(alignment <= UINT32_MAX && Loader_GetSectionSize(elf, index) <= kMaxSectionBytes);
        object->sections.push_back(
            {.name = Loader_GetSectionName(elf, index),
             .object = object,
             .elfSection = index,
             .address = Loader_GetSectionAddr(elf, index),
             .size = Loader_GetSectionSize(elf, index),
             .type = Loader_GetSectionType(elf, index),
             .flags = Loader_GetSectionFlags(elf, index),
             .alignment = static_cast<uint32_t>(alignment),
             .entrySize = static_cast<uint32_t>(Loader_GetSectionEntSize(elf, index))});
        object->byElfIndex.push_back(&object->sections.back());
    }
}

LoaderVector<std::byte> LoadElfSection(const LoaderElf* elf, int section) {
    VERIFY(Loader_GetSectionType(elf, section) != SHT_NOBITS);
    LoaderVector<std::byte> bytes(Loader_GetSectionSize(elf, section));
    VERIFY(Loader_LoadSection(elf, section, false, bytes) == static_cast<ssize_t>(bytes.size()));
    return bytes;
}

int FindSymbolTable(const LinkerObject& object) {
    int symbolTable = -1;
    for (const LinkerInputSection& section : object.sections) {
        if (section.type == SHT_SYMTAB) {
            VERIFY(symbolTable < 0);
            symbolTable = section.elfSection;
        }
    }
    VERIFY(symbolTable >= 0);
    return symbolTable;
}

void AttachRelocations(LinkerObject* object, int symbolTable) {
    for (const LinkerInputSection& section : object->sections) {
        if (section.type != SHT_RELA && section.type != SHT_REL) {
            continue;
        }
        const uint32_t target = Loader_GetSectionInfo(object->elf.get(), section.elfSection);
        VERIFY(target < object->byElfIndex.size());
        VERIFY(object->byElfIndex[target]->relocations == 0);
        VERIFY(Loader_GetSectionLink(object->elf.get(), section.elfSection) ==
               static_cast<uint32_t>(symbolTable));
        object->byElfIndex[target]->relocations = section.elfSection;
    }
}

std::string_view SymbolName(const LinkerObject& object, uint32_t offset) {
    VERIFY(offset < object.strings.size());
    const char* name = reinterpret_cast<const char*>(object.strings.data()) + offset;
    return {name, strnlen(name, object.strings.size() - offset)};
}

void AddSymbol(LinkerContext* link, LinkerObject* object, const Elf64_Sym& symbol) {
    SymbolDefinition definition = {.name = SymbolName(*object, symbol.st_name),
                                   .info = symbol.st_info};
    const bool secondMonitorVA = ELF64_ST_BIND(symbol.st_info) == STB_GLOBAL &&
                                 definition.name == "MONITOR_VA" &&
                                 link->symbols.byName.contains(definition.name);
    VERIFY(symbol.st_shndx != SHN_COMMON);
    if (symbol.st_shndx != SHN_UNDEF && !secondMonitorVA && !IsReserved(definition.name)) {
        definition.defined = true;
        definition.value = symbol.st_value;
        definition.size = symbol.st_size;
        if (symbol.st_shndx != SHN_ABS) {
            VERIFY(symbol.st_shndx < object->byElfIndex.size());
            definition.section = object->byElfIndex[symbol.st_shndx];
        }
    }
    object->symbols.push_back(SymbolTable_Add(&link->symbols, definition, object));
}

// ---- Layout ----

bool IsPathSection(std::string_view name) { return name.starts_with(kPathSectionPrefix); }

LinkerOutputSection* FindOutput(LinkerContext* link, std::string_view name) {
    const int section = Linker_FindOutputSection(link, name);
    return section < 0 ? nullptr : &link->sections[static_cast<size_t>(section)];
}

// Collects the names of the source files, without what all of them begin with, behind the other
// read-only data.
void AddPaths(LinkerContext* link) {
    std::set<std::string_view> names;
    for (const LinkerObject& object : link->objects) {
        for (const LinkerInputSection& section : object.sections) {
            if (IsPathSection(section.name)) {
                names.insert(section.name);
            }
        }
    }
    LinkerObject* object = AddObject(link, kPathObject);
    object->sections.push_back({.name = ".rodata",
                                .object = object,
                                .elfSection = -1,
                                .type = SHT_PROGBITS,
                                .flags = SHF_ALLOC,
                                .alignment = 1});
    LinkerInputSection* section = &object->sections.back();
    SymbolTable_DefineIfReferenced(&link->symbols, "__vmm_pathnames_start", 0, section);
    if (names.empty()) {
        return;
    }
    // In a sorted set the first and the last name have in common what all have.
    const std::string_view first = *names.begin();
    const std::string_view last = *names.rbegin();
    const size_t prefix =
        names.size() == 1
            ? kPathSectionPrefix.size()
            : static_cast<size_t>(std::ranges::mismatch(first, last).in1 - first.begin());
    for (const std::string_view name : names) {
        link->paths.emplace(name, static_cast<uint32_t>(section->bytes.size()));
        const auto path = std::as_bytes(std::span(name.substr(prefix)));
        section->bytes.insert(section->bytes.end(), path.begin(), path.end());
        section->bytes.push_back(std::byte{0});
    }
    section->size = section->bytes.size();
    VERIFY(section->size <= UINT16_MAX);
}

// Sections that name source files have gone into the list of files.
bool IsMerged(const LinkerInputSection& section) {
    return section.size != 0 && !IsPathSection(section.name) && section.type != SHT_NULL &&
           section.type != SHT_RELA && section.type != SHT_REL && section.name != ".symtab" &&
           section.name != ".strtab" && section.name != ".shstrtab";
}

void Merge(LinkerContext* link) {
    for (LinkerObject& object : link->objects) {
        for (LinkerInputSection& section : object.sections) {
            if (!IsMerged(section)) {
                continue;
            }
            LinkerOutputSection* output = FindOutput(link, section.name);
            if (output == nullptr) {
                link->sections.push_back(
                    {.name = section.name, .flags = section.flags, .entrySize = section.entrySize});
                output = &link->sections.back();
            }
            VERIFY(((output->flags ^ section.flags) & ~uint32_t{SHF_MERGE | SHF_STRINGS}) == 0);
            VERIFY(output->entrySize == section.entrySize || output->entrySize == 0 ||
                   section.entrySize == 0);
            output->alignment = std::max(output->alignment, section.alignment);
            output->inputs.push_back(&section);
        }
    }
    // The unwind tables lie in front of the read-only data.
    const auto rodata = std::ranges::find(link->sections, ".rodata", &LinkerOutputSection::name);
    const auto unwind = std::ranges::find(link->sections, ".vmmunwind", &LinkerOutputSection::name);
    if (unwind != link->sections.end() && rodata < unwind) {
        std::rotate(rodata, unwind, unwind + 1);
    }
}

bool IsPlaced(const LinkerOutputSection& section) {
    constexpr std::string_view kNeverPlaced[] = {".vmmaddr", ".patch", ".scb", ".statinfo",
                                                 ".strings"};
    SharedAreaClass which;
    return SharedArea_ClassFromSectionName(section.name, &which) ||
           ((section.flags & SHF_ALLOC) != 0 &&
            std::ranges::find(kNeverPlaced, section.name) == std::end(kNeverPlaced) &&
            std::ranges::find(kTablesOfVariables, section.name) == std::end(kTablesOfVariables));
}

struct Region {
    const char* start;
    const char* end;  // may be null
    uint64_t next;
};

size_t RegionOf(std::string_view section) {
    return section == ".text" || section == ".rodata" ? 0
           : section == ".data" || section == ".bss"  ? 1
                                                      : 2;
}

void PlaceInputs(LinkerOutputSection* output) {
    for (LinkerInputSection* input : output->inputs) {
        // Alignments count from the start of a page.
        VERIFY(kPageSize % std::max(input->alignment, 1u) == 0);
        const bool hasCopies =
            input->name == ".shared_per_vm_qev" || input->name == ".shared_per_vm" ||
            input->name == ".shared_inter_vcpu" || input->name == ".shared_inter_vcpu_qev";
        VERIFY(!hasCopies || input->size % 64 == 0);  // no two copies share a cache line
        input->address = RoundUp(output->address + output->size, input->alignment);
        output->size = input->address + input->size - output->address;
    }
}

void Place(LinkerContext* link) {
    Region regions[] = {{"MONITOR_READONLY_LINKER_VA", nullptr, 0},
                        {"MONITOR_DATA_VA", "tcAllocStart", 0},
                        {"MONITOR_VA", "dynamicAllocStart", 0}};
    for (Region& region : regions) {
        const SymbolRecord* start = SymbolTable_Lookup(link->symbols, region.start);
        VERIFY(start != nullptr && start->defined && start->section == nullptr);
        region.next = start->value;
    }
    for (LinkerOutputSection& output : link->sections) {
        if (!IsPlaced(output)) {
            PlaceInputs(&output);
            continue;
        }
        uint64_t* next = &regions[RegionOf(output.name)].next;
        output.address = *next;
        PlaceInputs(&output);
        *next = RoundUp(output.address + output.size, kPageSize);
    }
    for (const Region& region : regions) {
        if (region.end != nullptr) {
            Linker_DefineAbsolute(link, region.end, RoundUp(region.next, kPageSize));
        }
    }
}

void DefineBoundaries(LinkerContext* link) {
    for (const Boundary& row : kBoundaries) {
        if (const LinkerOutputSection* output = FindOutput(link, row.section)) {
            const LinkerInputSection* first = output->inputs.front();
            SymbolTable_DefineIfReferenced(&link->symbols, row.start, 0, first);
            SymbolTable_DefineIfReferenced(&link->symbols, row.end, output->size, first);
        }
    }
    for (const LinkerObject& object : link->objects) {
        if (!std::string_view(object.name).ends_with("vprobe-vprobe.vmm64") &&
            !std::string_view(object.name).ends_with("vprobe-none.vmm64")) {
            continue;
        }
        for (const LinkerInputSection& section : object.sections) {
            if (section.name == ".text" && IsMerged(section)) {
                Linker_DefineAbsolute(link, "__vprobe_text_start", section.address);
                Linker_DefineAbsolute(link, "__vprobe_text_end", section.address + section.size);
            }
        }
    }
}

// How far the copies of the virtual CPUs' variables lie from the originals, and from each other.
void DefineCopies(LinkerContext* link) {
    const SymbolRecord* numVCPUs = SymbolTable_Lookup(link->symbols, "numVCPUsAsAddr");
    const uint64_t count = numVCPUs ? numVCPUs->value : 0;
    const uint64_t qevSize = Linker_SumSectionSize(link, ".shared_inter_vcpu_qev");
    const uint64_t size = Linker_SumSectionSize(link, ".shared_inter_vcpu");
    const LinkerOutputSection* perVM = FindOutput(link, ".shared_per_vm_qev");
    const LinkerOutputSection* interVCPU = FindOutput(link, ".shared_inter_vcpu_qev");
    const uint64_t distance = (interVCPU ? interVCPU->address : 0) -
                              (perVM ? perVM->address + RoundUp(perVM->size, kPageSize) : 0);
    Linker_DefineAbsolute(link, "__shared_inter_vcpu_qev_delta", count * qevSize + distance);
    Linker_DefineAbsolute(link, "__shared_inter_vcpu_qev_size", qevSize);
    Linker_DefineAbsolute(link, "__shared_inter_vcpu_delta", count * size);
    Linker_DefineAbsolute(link, "__shared_inter_vcpu_size", size);
}

// ---- Relocation ----

template <typename T>
void Store(std::span<std::byte> bytes, uint64_t offset, uint64_t value) {
    VERIFY(offset <= bytes.size() && sizeof(T) <= bytes.size() - offset);
    const T stored = static_cast<T>(value);
    memcpy(bytes.data() + offset, &stored, sizeof stored);
}

class Relocator {
  public:
    explicit Relocator(const LinkerContext& link) : link_(link) {}

    void Relocate(const LinkerInputSection& input, std::span<std::byte> bytes) {
        const LinkerObject& object = *input.object;
        const LoaderElf* elf = object.elf.get();
        VERIFY(Loader_GetSectionType(elf, input.relocations) == SHT_RELA);
        const LoaderVector<std::byte> table = LoadElfSection(elf, input.relocations);
        for (size_t offset = 0; offset + sizeof(Elf64_Rela) <= table.size();
             offset += sizeof(Elf64_Rela)) {
            Elf64_Rela entry;
            memcpy(&entry, table.data() + offset, sizeof entry);
            const uint64_t index = ELF64_R_SYM(entry.r_info);
            VERIFY(index < object.symbols.size());
            const SymbolRecord& symbol = *object.symbols[index];
            if (index != 0 && !symbol.defined && ELF64_ST_BIND(symbol.info) != STB_WEAK &&
                undefined_.insert(&symbol).second) {
                Log("Linker: Use of undefined symbol: %s\n", std::string(symbol.name).c_str());
            }
            Apply(entry, symbol, input.address, bytes);
        }
    }

    void Finish() const {
        if (!undefined_.empty()) {
            Log("There were %d undefined symbols.\n", static_cast<int>(undefined_.size()));
            NOT_IMPLEMENTED();
        }
    }

  private:
    // The low 16 bits become the file's place in the list of source files.
    int64_t WithPath(const SymbolRecord& symbol, int64_t addend, bool relative) const {
        if (symbol.section == nullptr || !IsPathSection(symbol.section->name)) {
            return addend;
        }
        const auto path = link_.paths.find(symbol.section->name);
        VERIFY(path != link_.paths.end());
        const int64_t place = relative ? 4 : 0;  // from the end of the instruction's field
        return ((addend + place) & ~int64_t{0xffff}) + path->second - place;
    }

    void Apply(const Elf64_Rela& entry, const SymbolRecord& symbol, uint64_t start,
               std::span<std::byte> bytes) const {
        const uint32_t type = ELF64_R_TYPE(entry.r_info);
        const uint64_t value =
            SymbolTable_SymbolAddress(symbol) +
            static_cast<uint64_t>(WithPath(symbol, entry.r_addend, type == R_X86_64_PC32));
        switch (type) {
            case R_X86_64_NONE:
                break;
            case R_X86_64_64:
                Store<uint64_t>(bytes, entry.r_offset, value);
                break;
            case R_X86_64_PC32:
                Store<uint32_t>(bytes, entry.r_offset, value - (start + entry.r_offset));
                break;
            case R_X86_64_32:
                VERIFY(value <= UINT32_MAX);
                Store<uint32_t>(bytes, entry.r_offset, value);
                break;
            case R_X86_64_32S:
                VERIFY(static_cast<int64_t>(value) == static_cast<int32_t>(value));
                Store<uint32_t>(bytes, entry.r_offset, value);
                break;
            case R_X86_64_16:
                VERIFY(value <= UINT16_MAX);
                Store<uint16_t>(bytes, entry.r_offset, value);
                break;
            case R_X86_64_8:
                VERIFY(value <= UINT8_MAX);
                Store<uint8_t>(bytes, entry.r_offset, value);
                break;
            default:
                NOT_IMPLEMENTED();
        }
    }

    const LinkerContext& link_;
    std::set<const SymbolRecord*> undefined_;
};

bool LoadInput(const LinkerInputSection& input, std::span<std::byte> destination) {
    if (input.elfSection >= 0) {
        return Loader_LoadSection(input.object->elf.get(), input.elfSection, false, destination) ==
               static_cast<ssize_t>(destination.size());
    }
    std::ranges::copy(input.bytes, destination.begin());
    return true;
}

// Modules number the places of their variables from 0.
void MoveVariables(LinkerContext* link, const LinkerOutputSection& output,
                   std::span<std::byte> bytes) {
    const std::string_view suffix = "_meta";
    const LinkerOutputSection* data =
        FindOutput(link, output.name.substr(0, output.name.size() - suffix.size()));
    for (const LinkerInputSection* input : output.inputs) {
        VERIFY(data != nullptr);
        const auto own =
            std::ranges::find(data->inputs, input->object, &LinkerInputSection::object);
        VERIFY(own != data->inputs.end());
        const auto start = static_cast<uint32_t>((*own)->address - data->address);
        const uint64_t begin = input->address - output.address;
        for (uint64_t place = 0; place + sizeof(SharedAreaVarDesc) <= input->size;
             place += sizeof(SharedAreaVarDesc)) {
            std::byte* offset = bytes.data() + begin + place + offsetof(SharedAreaVarDesc, offset);
            uint32_t value;
            memcpy(&value, offset, sizeof value);
            value += start;
            memcpy(offset, &value, sizeof value);
        }
    }
}

const LinkerInputSection* FindInput(const LinkerContext& link, std::string_view object,
                                    std::string_view section) {
    for (const LinkerObject& candidate : link.objects) {
        if (std::string_view(candidate.name) == object) {
            const auto found =
                std::ranges::find(candidate.sections, section, &LinkerInputSection::name);
            return found == candidate.sections.end() ? nullptr : &*found;
        }
    }
    return nullptr;
}

}  // namespace

void Linker_Destroy(LinkerContext* link) { delete link; }
LinkerPtr Linker_Create() { return LinkerPtr(new LinkerContext); }

void Linker_AddModule(LinkerContext* link, LoaderElfPtr module) {
    VERIFY(Loader_Is64(module.get()));
    LinkerObject* object = AddObject(link, Loader_GetName(module.get()));
    object->elf = std::move(module);
    AddInputSections(object);
    const int symbolTable = FindSymbolTable(*object);
    AttachRelocations(object, symbolTable);
    object->strings = LoadElfSection(
        object->elf.get(), static_cast<int>(Loader_GetSectionLink(object->elf.get(), symbolTable)));
    const LoaderVector<std::byte> symbols = LoadElfSection(object->elf.get(), symbolTable);
    object->symbols.reserve(symbols.size() / sizeof(Elf64_Sym));
    for (size_t offset = 0; offset + sizeof(Elf64_Sym) <= symbols.size();
         offset += sizeof(Elf64_Sym)) {
        Elf64_Sym symbol;
        memcpy(&symbol, symbols.data() + offset, sizeof symbol);
        AddSymbol(link, object, symbol);
    }
}

void Linker_AddSyntheticObject(LinkerContext* link, std::string_view object,
                               std::string_view section, uint64_t size, uint32_t alignment) {
    LinkerObject* added = AddObject(link, object);
    added->sectionName = section;
    added->sections.push_back({.name = added->sectionName,
                               .object = added,
                               .elfSection = -1,
                               .size = size,
                               .type = SHT_NOBITS,
                               .flags = SHF_WRITE | SHF_ALLOC,
                               .alignment = alignment});
}

void Linker_DefineAbsolute(LinkerContext* link, std::string_view name, uint64_t value) {
    SymbolTable_DefineIfReferenced(&link->symbols, name, value, nullptr);
}

void Linker_DefineInObject(LinkerContext* link, std::string_view object, std::string_view section,
                           std::string_view name, uint64_t value) {
    const LinkerInputSection* found = FindInput(*link, object, section);
    if (found == nullptr) {
        NOT_IMPLEMENTED();
    }
    SymbolTable_DefineIfReferenced(&link->symbols, name, value, found);
}

void Linker_DisableSection(LinkerContext* link, std::string_view section) {
    for (LinkerObject& object : link->objects) {
        for (LinkerInputSection& candidate : object.sections) {
            if (candidate.name == section) {
                candidate.flags &= ~uint32_t{SHF_ALLOC};
            }
        }
    }
}

void Linker_Layout(LinkerContext* link) {
    AddPaths(link);
    Merge(link);
    Place(link);
    DefineBoundaries(link);
    DefineCopies(link);
    const SymbolRecord* entry = SymbolTable_Lookup(link->symbols, "Monitor_Init");
    VERIFY(entry != nullptr && entry->defined);
    link->entry = SymbolTable_SymbolAddress(*entry);
}

int Linker_GetNumSections(const LinkerContext* link) {
    return static_cast<int>(link->sections.size());
}
const char* Linker_GetSectionName(const LinkerContext* link, int section) {
    return link->sections.at(static_cast<size_t>(section)).name.data();
}
uint64_t Linker_GetSectionAddr(const LinkerContext* link, int section) {
    return link->sections.at(static_cast<size_t>(section)).address;
}
uint64_t Linker_GetSectionSize(const LinkerContext* link, int section) {
    return link->sections.at(static_cast<size_t>(section)).size;
}
int Linker_FindOutputSection(const LinkerContext* link, std::string_view name) {
    const auto found = std::ranges::find(link->sections, name, &LinkerOutputSection::name);
    return found == link->sections.end() ? -1 : static_cast<int>(found - link->sections.begin());
}
uint64_t Linker_GetEntry(const LinkerContext* link) { return link->entry; }
const SymbolTable& Linker_GetSymbols(const LinkerContext* link) { return link->symbols; }

uint64_t Linker_GetInputSectionAddr(const LinkerContext* link, std::string_view object,
                                    std::string_view section) {
    const LinkerInputSection* found = FindInput(*link, object, section);
    VERIFY(found != nullptr);
    return found->address;
}

uint64_t Linker_SumSectionSize(const LinkerContext* link, std::string_view section) {
    uint64_t size = 0;
    for (const LinkerObject& object : link->objects) {
        for (const LinkerInputSection& candidate : object.sections) {
            size += candidate.name == section ? candidate.size : 0;
        }
    }
    return RoundUp(size, kPageSize);
}

size_t Linker_LoadSection(LinkerContext* link, int section, std::span<std::byte> destination) {
    const LinkerOutputSection& output = link->sections.at(static_cast<size_t>(section));
    VERIFY(destination.size() >= output.size);
    destination = destination.first(output.size);
    std::ranges::fill(destination, std::byte{0});
    Relocator relocator(*link);
    for (const LinkerInputSection* input : output.inputs) {
        const auto bytes = destination.subspan(input->address - output.address, input->size);
        if (!LoadInput(*input, bytes)) {
            return 0;
        }
        if (input->relocations != 0) {
            relocator.Relocate(*input, bytes);
        }
    }
    relocator.Finish();
    if (std::ranges::find(kTablesOfVariables, output.name) != std::end(kTablesOfVariables)) {
        MoveVariables(link, output, destination);
    }
    return output.size;
}
