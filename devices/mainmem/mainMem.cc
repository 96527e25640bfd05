// The size of main memory, its power-on and its power-off.
#include "devices/mainmem/mainMem.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <string>

#include "devices/mainmem/backing.h"
#include "devices/mainmem/imageFile.h"
#include "devices/mainmem/layout.h"
#include "devices/mainmem/lazyIo.h"
#include "devices/mainmem/mainMemInt.h"
#include "devices/mainmem/memCheckpoint.h"
#include "devices/mainmem/pages.h"
#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"

namespace {

// Keeps the guest's memory size in megabytes and brings main memory up and down around it.
// MainMemEarly settles the size and has it checked, and has to run before MainMem_PowerOn, which
// hands it on, allocates memory and registers a device. In a restore both leave work to the
// checkpoint: the size is taken as already set, and no backing is allocated here. Teardown hangs
// on the registered device, while the size is cleared by the early row.
constexpr int32_t kDefaultSizeMB = 32;
constexpr int32_t kSizeStepMB = 4;
constexpr int32_t kMaxSizeMB = 0x7FC000;
// A soft limit: CheckSize asks the user about larger sizes instead of refusing them.
constexpr int32_t kMaxSupportedSizeMB = 65536;

std::atomic<uint32_t> sizeMB = 0;
uint32_t checkpointSizeMB = 0;

// --- The size ---

bool CheckSize(int32_t size) {
    // The minimum is taken unsigned, so the cast can't turn negative. A hardware limit of 0 makes
    // the later test skip it, leaving kMaxSizeMB as the bound.
    const auto limit = static_cast<int32_t>(
        std::min(HWVersionQEV_GetMaxMemoryMB(), static_cast<uint32_t>(kMaxSizeMB)));
    if (size == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.memSizeNonzero)The memory size must be non-zero.\n");
        return false;
    }
    if (size % kSizeStepMB != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mainMem.memSizeMod4)Memory size %d MB is not a multiple of 4 MB.\n", size);
        return false;
    }
    if (size > kMaxSizeMB) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.invalidMaxMemSize)Invalid memory size. The maximum memory that a "
            "virtual machine can have is %d MB.\n",
            kMaxSizeMB);
        return false;
    }
    // Negative multiples of 4, such as -4, get past the tests above and are caught here.
    if (size < 0 || (limit > 0 && size > limit)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mainMem.memSizeError)%s cannot power on this virtual machine, because the "
            "virtual machine is configured with an invalid main memory size of %d MB.\n",
            ProductState_GetName(), size);
        Msg_AppendFormatted(
            "@&!*@*@(msg.mainMem.memSizeErrorLimit)The configured main memory size must be between "
            "4 MB and %d MB.\n",
            limit);
        return false;
    }
    // 65536 passes without a question; 65540 passes unless the answer is Cancel.
    return size <= kMaxSupportedSizeMB ||
           Msg_Hint(MsgHintType::OkCancel,
                    "@&!*@*@(msg.mainMem.memSizeNoSupport)This virtual machine is configured with "
                    "an unsupported main memory size of %d MB. %s supports a maximum main memory "
                    "size of %d MB. Continuing may result in poor performance.\n",
                    size, ProductState_GetName(), kMaxSupportedSizeMB) != MsgHintAnswer::Cancel;
}

// Any other text would count as the default, with which few guests start.
bool CheckConfiguredText() {
    // strtol skips blanks before a number but not after it, so "1024 " would be refused untrimmed.
    const std::string text =
        StrUtil_TrimWhitespace(ConfigDB_GetString(nullptr, "memsize").value_or(""));
    char* end = nullptr;
    // Only the place where parsing stops matters: "1024MB" stops at the M and is refused, while
    // base 0 lets "0x400" through.
    strtol(text.c_str(), &end, 0);
    if (*end == '\0') {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.mainMem.memSizeText)The line memsize = \"%s\" of the virtual machine's file "
        "must have a number of megabytes, such as \"1024\".\n",
        text.c_str());
    return false;
}

bool MainMemEarly() {
    if (!Checkpoint_IsRestoring()) {
        if (!CheckConfiguredText()) {
            return false;
        }
        sizeMB = static_cast<uint32_t>(MainMem_GetConfigSizeMB());
    }
    // A restore must have called MainMem_SetSizeMB by now, since a size of 0 is refused. A
    // negative configured value survives the trip through unsigned and is refused too.
    return CheckSize(static_cast<int32_t>(sizeMB));
}

void MainMemEarlyPowerOff(Device*) {
    sizeMB = 0;
    checkpointSizeMB = 0;
}

// --- The device ---

void TearDown() {
    // Also runs after a failed Allocate, so each step must cope with parts that were never set up.
    // Mappings go first, because the lazy work may end only when nobody uses guest memory.
    MainMemUnmapAll();
    MainMemCptTeardown();
    MainMemHostedTeardown();
}

void MainMemPowerOff(Device* device) {
    MainMemUnlockAll();
    TearDown();
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = MainMemPowerOff,
};

bool Allocate() {
    if (!MainMemHostedInit() || !MainMemCptInit()) {
        return false;
    }
    if (Checkpoint_IsRestoring()) {
        return true;  // the checkpoint says which file it is, and where its pages belong
    }
    if (!MainMem_AllocBacking(MainMemStorage::Reserved)) {
        return false;
    }
    MainMemMapRegions();
    return true;
}

bool MainMem_PowerOn() {
    MainMemLayout_Init();
    QEVVmdb_SetMemorySize(sizeMB);
    if (!Allocate()) {
        Msg_AppendFormatted("@&!*@*@(msg.mainMem.allocFailed)Failed to allocate main memory.\n");
        // No device is registered yet, so MainMemPowerOff won't clean up for this failure.
        TearDown();
        return false;
    }
    auto* const device = new Device("memory", &kDeviceOps);
    device->checkpointOps = &kMainMemCheckpointOps;
    Device_Register(device);
    return true;
}

// The table has a row for the end of the process, at which nothing is left to do.
void MainMemExit() {}

}  // namespace

uint32_t MainMem_GetSizeMB() { return sizeMB.load(std::memory_order_relaxed); }
void MainMem_SetSizeMB(uint32_t size) { sizeMB = size; }
int32_t MainMem_GetConfigSizeMB() { return ConfigDB_GetInt32(kDefaultSizeMB, "memsize"); }
uint32_t MainMem_GetCheckpointSizeMB() { return checkpointSizeMB; }
void MainMem_SetCheckpointSizeMB(uint32_t size) { checkpointSizeMB = size; }

uint64_t MainMemNumCheckpointPages() {
    // Covers only memory that both sizes include: a 1024 MB checkpoint in a 2048 MB guest counts
    // the pages of 1024 MB.
    return std::min(checkpointSizeMB, MainMem_GetSizeMB()) * kMainMemPagesPerMB;
}

INIT_ROW(1, "MainMemExit", nullptr, MainMemExit);
POWERON_ROW(17, "MainMemEarly", MainMemEarly, MainMemEarlyPowerOff);
// Has no power-off handler because the device's own powerOff does that work.
POWERON_ROW(67, "MainMem", MainMem_PowerOn, nullptr);
