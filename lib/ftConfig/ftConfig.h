// Disk names in configurations ("scsi0:1"), and the configurations of a fault-tolerant pair.
//
// The primary and the backup machine have a configuration file each. A metadata file beside them,
// a dictionary, names both. What the backup has of its own (identity, scheduling, places of files)
// stays its own when its configuration is brought in line with the primary's.
//
// The calls read and write files and block. Views and dictionaries belong to the caller's thread.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/dict/dictionary.h"

class CfgView;

// --- Disk names ---

// What a disk hangs on, and what is behind it.
enum FTConfigDeviceFlags : uint32_t {
    FTCONFIG_DISK = 0x1,
    FTCONFIG_RAW_DISK = 0x2,
    FTCONFIG_PLAIN_DISK = 0x4,
    FTCONFIG_ATA_DISK = 0x8,
    FTCONFIG_SCSI_DISK = 0x10,
    FTCONFIG_RDM_PASSTHROUGH = 0x20,  // a raw device behind a disk file
    FTCONFIG_RDM = 0x40,
    FTCONFIG_ATAPI_CDROM = 0x100,
    FTCONFIG_SCSI_CDROM = 0x200,
    FTCONFIG_RAW_CDROM = 0x400,
    FTCONFIG_CDROM_IMAGE = 0x800,
    FTCONFIG_SCSI_PASSTHROUGH = 0x1000,
    FTCONFIG_OTHER = 0x2000,
    FTCONFIG_ALL_TYPES = 0x3FFF,
    FTCONFIG_DISKS = 0x7F,
    FTCONFIG_CDROMS = 0xF00,

    FTCONFIG_IDE = 0x1000000,
    FTCONFIG_SCSI = 0x2000000,
    FTCONFIG_SATA = 0x4000000,
    FTCONFIG_NVME = 0x8000000,
    FTCONFIG_ALL_ADAPTERS = 0xF000000,
};

struct FTConfigAdapter {
    const char* prefix;  // "ide", "scsi", "sata" or "nvme"
    unsigned bus;
    uint32_t flag;
};
// "scsi3"; nothing for another form or a bus that can't be.
std::optional<FTConfigAdapter> FTConfig_ParseAdapterName(std::string_view name);

struct FTConfigDevice {
    std::string name;
    const char* prefix = nullptr;
    unsigned bus = 0;
    unsigned unit = 0;
    uint32_t flags = 0;  // the adapter's; with the type's where devices are listed
};
// "scsi3:1". False, with nothing changed, when the name has another form.
[[nodiscard]] bool FTConfig_ParseDeviceName(const std::string& name, FTConfigDevice* device);

// The flag of a device type ("cdrom-image").
uint32_t FTConfig_GetDeviceTypeFlag(std::string_view deviceType);
// Whether it is one of FTCONFIG_DISKS: neither a drive nor a device that is passed through.
bool FTConfig_IsDiskType(std::string_view deviceType);

// How many units the adapter has in this configuration; -1 for an invalid name.
int FTConfig_GetMaxUnits(CfgView* config, const std::string& adapterName);
int FTConfig_GetMaxSCSITargets(CfgView* config, unsigned bus);
int FTConfig_GetMaxSCSITargetsByName(CfgView* config, const std::string& adapterName);

// The devices that are present and have both an adapter and a type of the filter, in the order of
// the configuration.
std::vector<FTConfigDevice> FTConfig_ListDevices(CfgView* config, uint32_t filter);
void FTConfig_ForEachDevice(CfgView* config, uint32_t filter,
                            const std::function<void(const FTConfigDevice&)>& function);

// --- Fault-tolerant pairs ---

enum class FTRole : int {
    None = 0,
    Primary = 1,
    Secondary = 2,
};
// What the metadata file says about the machine. The outputs, which may be null, get the file's
// path and contents when it could be read.
FTRole FT_GetRole(CfgView* config, const std::string& configPath, std::string* metadataPath,
                  DictionaryPtr* metadata);
FTRole FT_GetVMRole(CfgView* config, const std::string& configPath);
// Nothing, and logged, when the configuration doesn't name the file properly.
std::optional<std::string> FT_GetMetadataPath(CfgView* config, const std::string& configPath);

// Whether this machine may start as a backup: false while its counterpart holds the sentinel file.
// What is wrong is logged.
[[nodiscard]] bool FT_CheckSentinel(const std::string& configPath);

// Brings the backup's configuration file in line with the primary's. A relative path starts from
// the directory. 0, or -1 with the reason in the log; the backup's file is untouched then.
[[nodiscard]] int SyncCfgFiles(const std::string& directory, const std::string& primaryPath);

enum class FTDiskNames { Copied, Own };  // Own: the backup's disks keep their own files
enum class FTUniqueNames { No, Yes };    // Yes: give the backup names where both have the same

// The same for dictionaries. The backup stays encrypted as it is. The base names tell the files of
// the two apart. False on failure, which is logged; the backup's dictionary is then of no use.
[[nodiscard]] bool FT_SyncConfigDicts(FTDiskNames, FTUniqueNames, Dictionary* primary,
                                      const std::string& primaryBaseName,
                                      const std::string& primaryPath, Dictionary* backup,
                                      const std::string& backupBaseName,
                                      const std::string& backupPath);
