// Names for code addresses, as backtraces print them.
//
// Only symbols that the dynamic loader knows have names. All calls may be made on any thread.
#pragma once

#include <cstdint>
#include <string>

// What the loader knows of an address; zeros and nulls where it knows nothing. The texts are the
// loader's.
struct CoreDumpSymbolInfo {
    uintptr_t address = 0;
    const char* objectPath = nullptr;
    uintptr_t objectBase = 0;
    const char* symbolName = nullptr;
    uintptr_t symbolAddress = 0;
};

struct CoreDumpSymbolStyle;
// "function NAME in object PATH loaded at BASE"
extern CoreDumpSymbolStyle CoreDumpSymbolStyleLegacyUtil;
// "NAME", or "<PATH>+OFFSET" for an address without a name
extern CoreDumpSymbolStyle CoreDumpSymbolStyleShort;
// "[PATH base BASE] " and the short text
extern CoreDumpSymbolStyle CoreDumpSymbolStyleVerbose;

// The text for an address; a null style is the verbose one. The text lives as long as the process:
// each address is looked up once for each style.
const char* CoreDumpSymbolLookup(uintptr_t address, CoreDumpSymbolStyle* style = nullptr);

// The same anew, with what it was made from.
std::string CoreDumpSymbolize(uintptr_t address, CoreDumpSymbolInfo* info,
                              CoreDumpSymbolStyle* style = nullptr);

// The same into a buffer, cut to fit; allocates nothing. Returns `buffer`.
const char* CoreDumpSymbolFormat(uintptr_t address, CoreDumpSymbolStyle* style, char* buffer,
                                 size_t size);

// False when the loader doesn't know the address. The last two outputs may be null.
bool CoreDumpDladdr(uintptr_t address, const char** objectPath, uintptr_t* objectBase,
                    uintptr_t* symbolAddress, const char** symbolName);
