// Reading and writing ELF files of both classes: a whole file, a file inside a section of another,
// or one in memory. Only section headers count, program headers don't.
//
// A file has at most 382 sections. Its memory comes from the loader's heap (loaderHeap.h). A file
// belongs to one thread at a time. Failures are logged.
#pragma once

#include <sys/types.h>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

struct LoaderElf;
void Loader_CloseElf(LoaderElf* elf);  // null is fine; normally the pointer below does it
struct LoaderElfCloser {
    void operator()(LoaderElf* elf) const { Loader_CloseElf(elf); }
};
using LoaderElfPtr = std::unique_ptr<LoaderElf, LoaderElfCloser>;

// ---- Opening: null when it's no such file, or not all of its sections are there ----

LoaderElfPtr Loader_OpenElfFd(int fd);  // takes the descriptor, also when it fails
LoaderElfPtr Loader_OpenElfFilename(const std::string& path);
LoaderElfPtr Loader_OpenElfMemory(std::span<const std::byte> file);  // borrows the memory
// The file that a section holds. It doesn't need `elf` any longer, only the memory below it.
LoaderElfPtr Loader_OpenElfSection(const LoaderElf* elf, int section);

// ---- Asking. A section that the file doesn't have reads as an empty one without a name. ----

int Loader_FindSection(const LoaderElf* elf, std::string_view name);  // the first one, or -1
const char* Loader_GetSectionName(const LoaderElf* elf, int section);
uint32_t Loader_GetSectionType(const LoaderElf* elf, int section);  // SHT_…
uint32_t Loader_GetSectionFlags(const LoaderElf* elf, int section);
uint64_t Loader_GetSectionAddr(const LoaderElf* elf, int section);
uint64_t Loader_GetSectionOffset(const LoaderElf* elf, int section);  // in the file
uint64_t Loader_GetSectionSize(const LoaderElf* elf, int section);    // as stored
uint32_t Loader_GetSectionLink(const LoaderElf* elf, int section);
uint32_t Loader_GetSectionInfo(const LoaderElf* elf, int section);
uint64_t Loader_GetSectionAlign(const LoaderElf* elf, int section);
uint64_t Loader_GetSectionEntSize(const LoaderElf* elf, int section);
uint64_t Loader_GetEntry(const LoaderElf* elf);
int Loader_GetNumSections(const LoaderElf* elf);
bool Loader_Is64(const LoaderElf* elf);
const char* Loader_GetName(const LoaderElf* elf);  // the path, or what Loader_SetName said
void Loader_SetName(LoaderElf* elf, std::string_view name);
// The bytes of a section that is in memory. Empty for one in a file.
std::span<const std::byte> Loader_GetSectionData(const LoaderElf* elf, int section);

// ---- Loading: the number of bytes that `destination` got, or -1 ----

// The bytes as stored, as far as there is room.
ssize_t Loader_ReadSectionRaw(const LoaderElf* elf, int section, std::span<std::byte> destination);
// What the section stands for: zeros for one without bytes, and with `inflate` the inflated bytes,
// which need room for all of them. The null section ends the process.
ssize_t Loader_LoadSection(const LoaderElf* elf, int section, bool inflate,
                           std::span<std::byte> destination);

// ---- Writing. Whatever fails ends the process. ----

LoaderElfPtr Loader_NewElf(bool is64);  // an x86 executable without sections of its own

struct LoaderNewSection {
    std::string_view name;
    uint32_t type;
    uint64_t address;
    uint64_t size;
    uint64_t entrySize;
    uint32_t flags;
    uint32_t alignment;
    const void* data;  // `size` bytes, borrowed until the file is written; null without bytes
};
int Loader_AddSection(LoaderElf* elf, const LoaderNewSection& section);  // its index
void Loader_SetSectionLink(LoaderElf* elf, int section, uint32_t link);
void Loader_SetSectionInfo(LoaderElf* elf, int section, uint32_t info);
void Loader_SetSectionData(LoaderElf* elf, int section, std::span<const std::byte> data);  // copies
void Loader_WriteElfFd(LoaderElf* elf, int fd);  // from the descriptor's start on
void Loader_WriteElfMemory(LoaderElf* elf, std::span<std::byte> destination);
