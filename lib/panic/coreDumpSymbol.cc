/*
 * Turns code addresses into text in one of three styles. The dynamic linker supplies the object
 * and the symbol, and the style's function formats them into a buffer. Two of the ways in do this
 * afresh on each call; the third keeps its texts in a table of the style, and so needs the heap.
 */
#include "lib/panic/coreDumpSymbol.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>

#include "lib/misc/containers/hashTable.h"
#include "lib/string/str.h"

// The cache belongs to the style, as the same address gives a different text in another one.
struct CoreDumpSymbolStyle {
    void (*format)(const CoreDumpSymbolInfo& info, char* buffer, size_t size);
    HashTable* cache = nullptr;  // texts by address, never removed; made on first use
};

namespace {

constexpr size_t kMaxText = 2048;
constexpr uint32_t kCacheBuckets = 2048;

void FormatLegacy(const CoreDumpSymbolInfo& info, char* buffer, size_t size) {
    const auto orNull = [](const char* text) { return text == nullptr ? "(null)" : text; };
    Str_Snprintf(buffer, size, "function %s in object %s loaded at %0*lx", orNull(info.symbolName),
                 orNull(info.objectPath), 16, info.objectBase);
}

void FormatShort(const CoreDumpSymbolInfo& info, char* buffer, size_t size) {
    if (info.symbolName != nullptr) {
        Str_Snprintf(buffer, size, "%s", info.symbolName);
    } else if (info.objectPath != nullptr) {
        // Address 0x401234 in an object loaded at 0x400000 ends in +0x1234.
        Str_Snprintf(buffer, size, "<%s>+%#lx", info.objectPath, info.address - info.objectBase);
    } else {
        Str_Snprintf(buffer, size, "???");
    }
}

void FormatVerbose(const CoreDumpSymbolInfo& info, char* buffer, size_t size) {
    char module[kMaxText] = "[no module data]";
    char symbol[kMaxText];
    if (info.objectPath != nullptr) {
        // The width of 18 takes in the 0x, which leaves 16 digits.
        Str_Snprintf(module, sizeof module, "[%s base %#0*lx]", info.objectPath, 18,
                     info.objectBase);
    }
    FormatShort(info, symbol, sizeof symbol);
    Str_Snprintf(buffer, size, "%s %s", module, symbol);
}

CoreDumpSymbolInfo LookUp(uintptr_t address) {
    CoreDumpSymbolInfo info;
    info.address = address;
    // The result isn't needed: after a failure the fields keep their initial values, and the
    // formats have a text for null names.
    CoreDumpDladdr(address, &info.objectPath, &info.objectBase, &info.symbolAddress,
                   &info.symbolName);
    return info;
}

CoreDumpSymbolStyle* OrDefault(CoreDumpSymbolStyle* style) {
    return style == nullptr ? &CoreDumpSymbolStyleVerbose : style;
}

}  // namespace

// Constant initialization makes the styles usable before any constructor of a global has run.
constinit CoreDumpSymbolStyle CoreDumpSymbolStyleLegacyUtil = {FormatLegacy};
constinit CoreDumpSymbolStyle CoreDumpSymbolStyleShort = {FormatShort};
constinit CoreDumpSymbolStyle CoreDumpSymbolStyleVerbose = {FormatVerbose};

bool CoreDumpDladdr(uintptr_t address, const char** objectPath, uintptr_t* objectBase,
                    uintptr_t* symbolAddress, const char** symbolName) {
    Dl_info found;
    // On failure no output is written. Only the two symbol outputs may be null pointers. Even on
    // success the symbol's name can be null, when no symbol matches the address.
    if (dladdr(reinterpret_cast<void*>(address), &found) == 0) {
        return false;
    }
    *objectPath = found.dli_fname;
    *objectBase = reinterpret_cast<uintptr_t>(found.dli_fbase);
    if (symbolAddress != nullptr) {
        *symbolAddress = reinterpret_cast<uintptr_t>(found.dli_saddr);
    }
    if (symbolName != nullptr) {
        *symbolName = found.dli_sname;
    }
    return true;
}

const char* CoreDumpSymbolFormat(uintptr_t address, CoreDumpSymbolStyle* style, char* buffer,
                                 size_t size) {
    OrDefault(style)->format(LookUp(address), buffer, size);
    return buffer;
}

std::string CoreDumpSymbolize(uintptr_t address, CoreDumpSymbolInfo* info,
                              CoreDumpSymbolStyle* style) {
    char text[kMaxText];
    *info = LookUp(address);
    OrDefault(style)->format(*info, text, sizeof text);
    return text;
}

const char* CoreDumpSymbolLookup(uintptr_t address, CoreDumpSymbolStyle* style) {
    HashTable* cache = HashTable_GetOrAlloc(&OrDefault(style)->cache, kCacheBuckets,
                                            HASH_INT_KEY | HASH_FLAG_ATOMIC);
    char* known;
    if (HashTable_Lookup(cache, address, &known)) {
        return known;
    }
    char text[kMaxText];
    char* made = strdup(CoreDumpSymbolFormat(address, style, text, sizeof text));
    // If another thread has stored a text since the lookup above, that one comes back. Callers
    // share the kept text and must not free it.
    auto* kept = static_cast<char*>(HashTable_LookupOrInsert(cache, address, made));
    if (kept != made) {
        free(made);  // another thread was first
    }
    return kept;
}
