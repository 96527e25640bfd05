// Names for the files of a virtual machine that gets a new base name.
//
// A clone or a renamed machine keeps the pattern of its files' names, the numbers that tie delta
// disks to their base disk, and never gets two files of one name:
//
//     BASE.EXT  BASE_2.EXT                disks and configurations, the first without a number
//     BASE-000003.vuvu  BASE_2-000003.vuvu    their delta disks, numbered up to 999999
//     BASE-Snapshot4.vmsn  BASE-aux.xml
//
// A context hands out the names of one machine. Tell it all disks first (each delta disk's base,
// numbers and names that are taken), then ask for the new name of one file after the other. Paths
// are the files' old ones, spelled the same way in each call; names are without a directory. Any
// thread may call; "VMRenameLock", a leaf lock, is held meanwhile. No file is touched.
//
// For programs that clone or rename machines. This program doesn't link it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

enum class [[nodiscard]] VMNameError : int32_t{
    Success = 0,          Internal = 1,          NoIndex = 2,
    MissingBaseDisk = 3,  UnsupportedType = 4,   InvalidParameter = 5,
    DeltaDiskMapping = 6, DuplicateDiskName = 7, ReservedName = 8,
};

const char* VMName_GetErrorMsg(VMNameError error);   // the message string, with its id
const char* VMName_GetErrorText(VMNameError error);  // the English text

// --- A machine's new names ---

struct VMNameContext;
void VMName_Destroy(VMNameContext* context);  // null is accepted
struct VMNameContextDeleter {
    void operator()(VMNameContext* context) const { VMName_Destroy(context); }
};
using VMNameContextPtr = std::unique_ptr<VMNameContext, VMNameContextDeleter>;

enum class VMNameDisks {
    Renamed,  // the disks are those of the source machine
    Created,  // the disks are new: their names are reserved, or ".vuvu" asks for any free one
};
VMNameContextPtr VMName_Create(std::string_view newBaseName, std::string_view sourceBaseName,
                               VMNameDisks disks);

enum class VMNameDelta { Keep, Collapse };  // Collapse: a delta disk becomes a base disk
// The new name of a file, which no other file gets afterwards. A base disk must have its number
// before (VMName_AssignDiskIndex, VMName_CreateDeltaToBaseDiskMapping).
VMNameError VMName_Rename(VMNameContext* context, const std::string& sourcePath, VMNameDelta delta,
                          std::string* newName);

// Says which base disk a delta disk belongs to. DeltaDiskMapping when another one was said before.
VMNameError VMName_CreateDeltaToBaseDiskMapping(VMNameContext* context,
                                                const std::string& deltaPath,
                                                const std::string& basePath);
// Keeps the file name for a disk that is created in the new machine. DuplicateDiskName when it is
// reserved already.
VMNameError VMName_ReserveDiskName(VMNameContext* context, const std::string& path);

// Give a disk the number of its old name. When two claim one number, both get new ones.
VMNameError VMName_AssignDiskIndex(VMNameContext* context, const std::string& diskPath);
VMNameError VMName_AssignDeltaIndex(VMNameContext* context, const std::string& deltaPath);

// Keep new numbers above that of an existing file.
enum class VMNameDiskKind { Base, Delta };
void VMName_AdjustMaxDiskIndex(VMNameContext* context, const std::string& path,
                               VMNameDiskKind kind);
void VMName_AdjustMaxDeltaIndex(VMNameContext* context, const std::string& deltaPath);

// --- Single names ---

enum class VMNameFileType : int32_t {
    Other = 0,
    Disk = 2,              // .vuvu
    Config = 3,            // .qev
    Template = 4,          // .vmtx
    Team = 5,              // .qevf
    SnapshotDatabase = 6,  // .vmsd
    SnapshotState = 7,     // .vmsn
    Memory = 8,            // .vmem
    Nvram = 9,             // .nvram
    Database = 10,         // .db
    Aux = 11,              // -aux.xml
};
VMNameFileType VMName_GetFileType(std::string_view fileName);

// `index` 0 or less is the disk without a number.
std::string VMName_GetDiskName(std::string_view name, int32_t index, std::string_view extension);
std::string VMName_GetDeltaDiskName(std::string_view name, int32_t diskIndex, int32_t deltaIndex,
                                    std::string_view extension);
std::string VMName_GetSnapshotStateName(std::string_view name, int32_t number);
std::string VMName_GetAuxName(std::string_view name);

// The path that belongs to a new configuration file for the team, snapshot database, NVRAM,
// database or aux file that `sourceFileName` is; UnsupportedType for other files, and when the
// configuration path has no extension.
VMNameError VMName_GetCompanionName(std::string_view sourceFileName, std::string_view newConfigPath,
                                    std::string* newName);
