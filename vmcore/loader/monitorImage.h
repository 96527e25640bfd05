// The monitor that this machine runs, linked from the modules that it needs.
//
// The program carries the monitor in its section "vmmblob": an ELF file with what the layer over
// the host's virtualization takes, and the modules. The image is built when it is first asked for
// during a power-on, and released once the monitor is loaded and patched. Main thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct SymbolTable;

struct VMLoaderSection {
    std::string name;  // empty for sections that nobody loads, whose other fields are 0
    uint64_t size;
    uint64_t address;  // in the monitor
    bool writable;
    bool executable;
    bool oneCopy;  // for all virtual CPUs; the others have one each
    bool mapped;   // it is part of the monitor's address space
};

struct VMLoaderImage {
    std::vector<VMLoaderSection> sections;
    int32_t reservationOffset;  // of the reserved variables within ".shared_per_vm_qev"
    uint64_t entry;             // of virtual CPUs other than the first
    uint64_t lowest;            // of the mapped sections, in whole pages
    uint64_t highest;
};

// Null when the image can't be built; why is in the log. The loader has then asked the modules for
// their reservations (SharedArea_Reserve) and placed them.
const VMLoaderImage* VMLoader_GetImage();
// Null when the image has none of that name.
const VMLoaderSection* VMLoader_FindSection(const VMLoaderImage* image, std::string_view name);

// Copies a section to `destination`, which has room for it, and returns the bytes written: fewer
// than the section's size when it is damaged.
size_t VMLoader_LoadImageSection(const VMLoaderImage* image, size_t section, void* destination);

// Tells the monitor where a reserved variable lies, from the start of the reserved ones.
void VMLoader_AddReservation(const std::string& name, uint32_t offset);

// A section as VMLoader_LoadImageSection gives it. Empty when the image has none of that name.
struct VMLoaderBytes {
    std::string bytes;
    uint64_t address;
};
std::optional<VMLoaderBytes> VMLoader_ReadLinkedSection(std::string_view name);

// The monitor's symbols (vmcore/linker/symbolTable.h), such as "int_0". Null without an image.
const SymbolTable* VMLoader_GetSymbols();

// Pages that the mapped sections take for all virtual CPUs, without the shared variables.
enum class VMLoaderPages : int { All, CodeAndData };  // the latter: .text, .rodata, .data, .bss
uint32_t VMLoader_CountPages(VMLoaderPages which);

// The modules, reservations and sizes of the image in one line, for the log and core dumps. Of an
// image that exists.
std::string VMLoader_ModuleList();
bool VMLoader_UseUnwind();  // the monitor keeps its unwind tables

// Where ".rodata" was loaded to, which the power-on of "PatchMonitor" adapts to the host. The
// memory stays until the monitor has started.
void VMLoader_SetHostRodata(void* rodata);

// Releases the image, the symbols included, and the program's file. The next call builds it anew.
void VMLoader_Unload();
// The same, with the loader's heap.
void VMLoader_Release();

// ---- The program's section "vmmblob" as it is ----

inline constexpr char kVMLoaderBlobName[] = "vmmblob.elf";
// A section of that file, as stored. Empty when there is none.
std::optional<std::string> VMLoader_ReadBlobSection(std::string_view name);
// Its place in the file; -1: none.
int64_t VMLoader_FindBlobSection(std::string_view name);
std::optional<uint64_t> VMLoader_GetBlobEntry();

// Builds the rest of the monitor's address space as the image's loader header says, through the
// callouts of vmcore/loader/monLoader.h, and gives the image to vmmon. False on failure.
[[nodiscard]] bool Monitor_LoadBootstrap();
