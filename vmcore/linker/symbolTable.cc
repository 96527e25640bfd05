// The symbols of a link, and the rules by which several objects share one.
#include "vmcore/linker/symbolTable.h"

#include <elf.h>

#include <algorithm>
#include <string>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "vmcore/linker/linkerInt.h"

#undef VERIFY_SOURCE
// Keeps one record for each global or weak name and a separate one for each local symbol. As
// objects are added, a shared record is completed or replaced in place, so pointers to it, from
// objects and from the name map, see the final definition. The linker's own symbols go through the
// same records, but only under names that are already there. Lookups then go by hash for shared
// names and by scan for local ones.
#define VERIFY_SOURCE "vmcore/linker/symbolTable"

namespace {

// Leaves the name alone, as the name map's key is a view of the same characters.
void Define(SymbolRecord* record, const SymbolDefinition& symbol, const LinkerObject* object) {
    record->value = symbol.value;
    record->size = symbol.size;
    record->info = symbol.info;
    record->section = symbol.section;
    record->object = object;
    record->defined = symbol.defined;
}

bool IsWeak(uint8_t info) { return ELF64_ST_BIND(info) == STB_WEAK; }

}  // namespace

const SymbolRecord* SymbolTable_Add(SymbolTable* table, const SymbolDefinition& symbol,
                                    const LinkerObject* object) {
    const unsigned binding = ELF64_ST_BIND(symbol.info);
    // Admits local, global and weak, which are 0 to 2; other bindings end the process.
    VERIFY(binding <= STB_WEAK);
    if (binding != STB_LOCAL) {
        if (const auto found = table->byName.find(symbol.name); found != table->byName.end()) {
            SymbolRecord* record = found->second;
            if (!record->defined) {
                // One reference that needs the symbol is enough to need it.
                if (symbol.defined || IsWeak(record->info)) {
                    // A strong reference replaces a weak one, but not the reverse, so an undefined
                    // symbol counts as optional only if each reference to it is weak.
                    Define(record, symbol, object);
                }
            } else if (symbol.defined) {
                if (!IsWeak(record->info)) {
                    Log("duplicate definitions found for %s in %s and %s\n",
                        std::string(symbol.name).c_str(),
                        record->object ? record->object->name.c_str() : "the linker",
                        object->name.c_str());
                    NOT_IMPLEMENTED();
                }
                // An earlier weak definition gives way to the new one. A mere reference to a
                // defined symbol changes nothing.
                Define(record, symbol, object);
            }
            return record;
        }
    }
    // The list never moves its elements, which lets the name map hold pointers to them.
    SymbolRecord* record = &table->records.emplace_back();
    record->name = symbol.name;
    Define(record, symbol, object);
    if (binding != STB_LOCAL) {
        table->byName.emplace(record->name, record);
    }
    return record;
}

void SymbolTable_DefineIfReferenced(SymbolTable* table, std::string_view name, uint64_t value,
                                    const LinkerInputSection* section) {
    if (const auto found = table->byName.find(name); found != table->byName.end()) {
        // Read before Define overwrites the record. The type that the reference gave is kept,
        // while the binding becomes global, even for a weak reference.
        const uint8_t info = ELF64_ST_INFO(STB_GLOBAL, ELF64_ST_TYPE(found->second->info));
        Define(found->second, {.value = value, .info = info, .section = section, .defined = true},
               section ? section->object : nullptr);
    }
}

const SymbolRecord* SymbolTable_Lookup(const SymbolTable& table, std::string_view name) {
    const auto found = table.byName.find(name);
    return found == table.byName.end() ? nullptr : found->second;
}

const SymbolRecord* SymbolTable_LookupLocal(const SymbolTable& table, std::string_view name) {
    const auto found = std::ranges::find_if(table.records, [&](const SymbolRecord& record) {
        return ELF64_ST_BIND(record.info) == STB_LOCAL && record.name == name;
    });
    return found == table.records.end() ? nullptr : &*found;
}

const SymbolRecord* SymbolTable_Find(const SymbolTable& table, std::string_view name) {
    const SymbolRecord* found = SymbolTable_Lookup(table, name);
    // A global or weak symbol hides local ones of the same name.
    return found ? found : SymbolTable_LookupLocal(table, name);
}

uint64_t SymbolTable_SymbolAddress(const SymbolRecord& symbol) {
    // Section addresses are set by the layout, so results for symbols in sections count only after
    // it. A value of 16 in a section at 0xfffffffffd402000 gives 0xfffffffffd402010.
    return symbol.defined && symbol.section ? symbol.section->address + symbol.value : symbol.value;
}
