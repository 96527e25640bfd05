// The linker of the monitor: makes one program of the modules that a machine needs.
//
// Sections of the same name are joined and laid out in three regions, whose starts the modules
// define as absolute symbols: MONITOR_READONLY_LINKER_VA (.text, .rodata), MONITOR_DATA_VA (.data,
// .bss) and MONITOR_VA (the rest). Bytes are relocated when a section is loaded, as often as
// wanted.
//
// The modules are part of this program: whatever is wrong with them ends the process, undefined
// symbols at the first load that needs them. Memory comes from the loader's heap
// (lib/elf/loaderHeap.h). One thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "lib/elf/loader.h"

struct LinkerContext;
struct SymbolTable;

void Linker_Destroy(LinkerContext* link);  // null is fine; normally the pointer below does it
struct LinkerDestroyer {
    void operator()(LinkerContext* link) const { Linker_Destroy(link); }
};
using LinkerPtr = std::unique_ptr<LinkerContext, LinkerDestroyer>;

// ---- Building. Names are copied. ----

LinkerPtr Linker_Create();
void Linker_AddModule(LinkerContext* link, LoaderElfPtr module);  // a relocatable file
// An object with one writable section without bytes, which makes room in the output.
void Linker_AddSyntheticObject(LinkerContext* link, std::string_view object,
                               std::string_view section, uint64_t size, uint32_t alignment);
// Defines a symbol that a module refers to; nothing when none does.
void Linker_DefineAbsolute(LinkerContext* link, std::string_view name, uint64_t value);
// `value` is the place within that section of that object; both must exist.
void Linker_DefineInObject(LinkerContext* link, std::string_view object, std::string_view section,
                           std::string_view name, uint64_t value);
// Keeps the sections of that name out of the monitor's address space.
void Linker_DisableSection(LinkerContext* link, std::string_view section);
// Gives everything its address. Once, after the last object.
void Linker_Layout(LinkerContext* link);

// ---- Asking, after the layout. Sections of the output are numbered from 0. ----

int Linker_GetNumSections(const LinkerContext* link);
const char* Linker_GetSectionName(const LinkerContext* link, int section);
uint64_t Linker_GetSectionAddr(const LinkerContext* link, int section);  // 0: not placed
uint64_t Linker_GetSectionSize(const LinkerContext* link, int section);
int Linker_FindOutputSection(const LinkerContext* link, std::string_view name);  // -1: none
uint64_t Linker_GetEntry(const LinkerContext* link);
uint64_t Linker_GetInputSectionAddr(const LinkerContext* link, std::string_view object,
                                    std::string_view section);  // both must exist
const SymbolTable& Linker_GetSymbols(const LinkerContext* link);
// What the modules' sections of that name hold together, in whole pages. Also before the layout.
uint64_t Linker_SumSectionSize(const LinkerContext* link, std::string_view section);

// ---- The result ----

// Writes the section's relocated bytes to `destination`, which has room for them, and returns their
// number: fewer than the section's size when a module can't be read.
size_t Linker_LoadSection(LinkerContext* link, int section, std::span<std::byte> destination);
// An ELF executable with all sections and symbols, for debuggers.
void Linker_WriteElf(LinkerContext* link, int fd);
void Linker_DumpSymbols(const LinkerContext* link);  // to the log
