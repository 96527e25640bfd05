// What the linker's files share: the objects of a link and their sections.
//
// Lists keep their elements in place, so that pointers to them stay valid.
#pragma once

#include <elf.h>

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "lib/elf/loader.h"
#include "lib/elf/loaderHeap.h"
#include "vmcore/linker/symbolTable.h"

struct LinkerInputSection {
    std::string_view name;
    const LinkerObject* object;
    int elfSection;    // in the object's file; -1: `bytes`, or zeros
    uint64_t address;  // in the monitor, once laid out
    uint64_t size;
    uint32_t type;
    uint32_t flags;
    uint32_t alignment;
    uint32_t entrySize;
    int relocations;  // the section in the object's file that relocates this one; 0: none
    LoaderVector<std::byte> bytes;
};

struct LinkerObject {
    LoaderString name;
    LoaderElfPtr elf;                              // null for objects that the linker makes
    LoaderVector<std::byte> strings;               // the names of the symbols
    LoaderVector<const SymbolRecord*> symbols;     // as the file numbers them
    LoaderList<LinkerInputSection> sections;       // as the file numbers them
    LoaderVector<LinkerInputSection*> byElfIndex;  // of `sections`
    LoaderString sectionName;                      // of the only section of an object without file
};

struct LinkerOutputSection {
    std::string_view name;
    uint64_t address;
    uint64_t size;
    uint32_t flags;
    uint32_t alignment;
    uint32_t entrySize;
    LoaderVector<LinkerInputSection*> inputs;
};

struct LinkerContext {
    uint64_t entry = 0;
    LoaderList<LinkerObject> objects;
    LoaderVector<LinkerOutputSection> sections;
    SymbolTable symbols;
    // From the name of a section that names a source file to that file's place in the list of
    // files.
    LoaderNameMap<uint32_t> paths;
};

struct SymbolDefinition {
    std::string_view name;
    uint64_t value;
    uint64_t size;
    uint8_t info;
    const LinkerInputSection* section;
    bool defined;
};
// Enters a symbol of an object, or completes the one that others refer to. Two definitions end the
// process.
const SymbolRecord* SymbolTable_Add(SymbolTable* table, const SymbolDefinition& symbol,
                                    const LinkerObject* object);
// Defines a symbol that some object refers to; nothing when none does.
void SymbolTable_DefineIfReferenced(SymbolTable* table, std::string_view name, uint64_t value,
                                    const LinkerInputSection* section);
