// For tests and benchmarks: a process that runs a machine, with all modules that are built.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "lib/aiomgr/aioMgr.h"
#include "lib/disklib/diskLib.h"
#include "lib/thread/vthread.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"

// What WholeMachine_Run sets "monitor.virtual_exec" to.
inline std::string wholeMachineEngine = "automatic";
// Where the programs are that the machine starts, unless it is empty.
inline std::string wholeMachineLibDir;

// Writes firmware that ends with `image`. Of its last 64 KiB the flash chip takes the offsets
// 0xA000 to 0xBFFF for itself.
inline void WholeMachine_WriteROM(const std::string& path, std::string_view image) {
    constexpr size_t kROMSize = 512 << 10;
    std::ofstream(path, std::ios::binary) << std::string(kROMSize - image.size(), '\xFF') << image;
}

// The least that a machine needs whose guest is all firmware. It ends when the guest halts for
// good.
inline void WholeMachine_WriteConfig(const std::string& path, const std::string& firmware,
                                     int numVCPUs, int memoryMB = 16) {
    std::ofstream(path) << ".encoding = \"UTF-8\"\n"
                           "config.version = \"8\"\n"
                           "virtualHW.version = \"16\"\n"
                           "guestOS = \"other\"\n"
                           "gui.exitOnCLIHLT = \"TRUE\"\n"
                           "qev.allowNested = \"TRUE\"\n"
                        << "memsize = \"" << memoryMB << "\"\n"
                        << "numvcpus = \"" << numVCPUs << "\"\n"
                        << "bios440.filename = \"" << firmware << "\"\n";
}

// Runs the machine of a configuration file until it has ended: once in a process of its own
// (lib/misc/testing/testProcess.h), which has started its log.
inline void WholeMachine_Run(const std::string& path) {
    std::filesystem::current_path(std::filesystem::path(path).parent_path());
    VThread_Init("qev");
    ConfigDB_InitDictionaries(ConfigManagedVM::No);
    for (const char* setting : {"gui.shellMsg=TRUE", "gui.silentRebootOnOsCrash=TRUE"}) {
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, setting, ConfigReplace::No);
    }
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "monitor.virtual_exec=" + wholeMachineEngine,
                           ConfigReplace::No);
    if (!wholeMachineLibDir.empty()) {
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, "libdir=" + wholeMachineLibDir,
                               ConfigReplace::No);
    }
    PollQEV_Install();
    AIOMgr_Init();
    DiskLib_Init();
    if (!ModuleTable_Init() || !ConfigDB_Load(path)) {
        _exit(98);
    }
    QEVRequestPowerOn();
    QEV_Run();
}
