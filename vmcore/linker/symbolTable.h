// The symbols of a linked monitor.
//
// Pointers stay valid as long as the link. Global and weak symbols are found by hash; of local ones
// of the same name, the first added is found, and slowly. Any thread, once the link is laid out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "lib/elf/loaderHeap.h"

struct LinkerInputSection;
struct LinkerObject;

struct SymbolRecord {
    std::string_view name;
    uint64_t value;                     // within its section, or absolute
    uint64_t size;                      // 0 when undefined
    const LinkerInputSection* section;  // null: absolute or undefined
    const LinkerObject* object;         // that defines it; null for the linker's own absolute ones
    uint8_t info;                       // binding and type, as ELF has them
    bool defined;
};

struct SymbolTable {
    LoaderList<SymbolRecord> records;  // in the order in which they were added
    LoaderNameMap<SymbolRecord*> byName;
};

// Null when there is none.
const SymbolRecord* SymbolTable_Lookup(const SymbolTable& table, std::string_view name);
const SymbolRecord* SymbolTable_LookupLocal(const SymbolTable& table, std::string_view name);
const SymbolRecord* SymbolTable_Find(const SymbolTable& table, std::string_view name);  // either

// In the monitor; the value when the symbol is undefined.
uint64_t SymbolTable_SymbolAddress(const SymbolRecord& symbol);
