// The walks over the init table and the power-on table.
#include "qev/main/moduleTable.h"

#include <iterator>
#include <string>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/user/msg.h"
#include "lib/workerLib/workerLib.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "qev/zorad/zoradBootstrap.h"

// A row that no module claims fails the link. While modules are being written, a build without
// QEV_ALL_ROWS refers to the rows weakly: then such a row is null.
#ifdef QEV_ALL_ROWS
#define ROW_REFERENCE
#else
#define ROW_REFERENCE __attribute__((weak))
#endif

extern "C" {
#define INIT_MODULE(index, name, starts, stops) \
    extern const ModuleInitEntry initRow##index ROW_REFERENCE;
#define INIT_ABSENT(index, name)
#include "lib/moduleTable/initTable.def"
#undef INIT_ABSENT
#undef INIT_MODULE
#define POWERON_MODULE(index, name, starts, stops) \
    extern const ModulePowerOnEntry powerOnRow##index ROW_REFERENCE;
#define POWERON_ABSENT(index, name)
#include "lib/moduleTable/powerOnTable.def"
#undef POWERON_ABSENT
#undef POWERON_MODULE
}

namespace {

const ModuleInitEntry* const initTable[] = {
#define INIT_MODULE(index, name, starts, stops) &initRow##index,
#define INIT_ABSENT(index, name) nullptr,
#include "lib/moduleTable/initTable.def"
#undef INIT_ABSENT
#undef INIT_MODULE
};

const ModulePowerOnEntry* const powerOnTable[] = {
#define POWERON_MODULE(index, name, starts, stops) &powerOnRow##index,
#define POWERON_ABSENT(index, name) nullptr,
#include "lib/moduleTable/powerOnTable.def"
#undef POWERON_ABSENT
#undef POWERON_MODULE
};

bool initDone[std::size(initTable)];

template <typename Entry, size_t N>
void LogRowsWithoutClaimant(const char* table, const Entry* const (&entries)[N],
                            const moduleRows::Row (&rows)[N]) {
    std::string names;
    for (size_t row = 0; row < N; row++) {
        if (entries[row] == nullptr && (rows[row].starts || rows[row].stops)) {
            names.append(names.empty() ? "" : ", ").append(rows[row].name);
        }
    }
    if (!names.empty()) {
        Log("%s modules that aren't built yet: %s.\n", table, names.c_str());
    }
}

// What powers a module off with the machine's devices.
struct ModuleDevice : Device {
    explicit ModuleDevice(const ModulePowerOnEntry* row)
        : Device(row->name, &kOps), modulePowerOff(row->powerOff) {}

    static const DeviceOps kOps;
    const ModulePowerOffFn modulePowerOff;
};

const DeviceOps ModuleDevice::kOps = {
    .powerOff =
        [](Device* device) {
            static_cast<ModuleDevice*>(device)->modulePowerOff(device);
            Device_DefaultPowerOff(device);
        },
    .postPowerOn = nullptr,
    .reset = nullptr,
    .hotRemoveEarly = nullptr,
    .connect = nullptr,
};

bool WorkerLibPowerOn() {
    return Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, theCurrentVM->vmLock);
}

void WorkerLibPowerOff(Device*) { Worker_Exit(); }

}  // namespace

bool ModuleTable_Init() {
    LogRowsWithoutClaimant("Init", initTable, moduleRows::kInit);
    for (size_t row = 0; row < std::size(initTable); row++) {
        const ModuleInitEntry* entry = initTable[row];
        if (entry == nullptr) {
            continue;
        }
        if (entry->init != nullptr && !entry->init()) {
            if (Msg_HasPending()) {
                Msg_AppendAndPost(
                    MsgSeverity::Error,
                    "@&!*@*@(msg.moduletable.nomsg)Module '%s' initialization failed.\n",
                    entry->name);
            } else {
                Log("Module '%s' initialization failed.\n", entry->name);
            }
            ModuleTable_Exit();
            return false;
        }
        initDone[row] = true;
    }
    return true;
}

void ModuleTable_Exit() {
    for (size_t row = std::size(initTable); row-- > 0;) {
        // Cleared first: an exit function that ends in another exit doesn't run again.
        if (std::exchange(initDone[row], false) && initTable[row]->exit != nullptr) {
            initTable[row]->exit();
        }
    }
}

bool ModuleTable_PowerOn() {
    const bool timing = ConfigDB_GetBool(false, "poweron.timing");
    constexpr size_t kRows = std::size(powerOnTable);
    LogRowsWithoutClaimant("Power-on", powerOnTable, moduleRows::kPowerOn);
    for (size_t row = 0; row < kRows; row++) {
        const uint64_t startNs = timing ? Hostinfo_MonotonicTimeNS() : 0;
        const ModulePowerOnEntry* entry = powerOnTable[row];
        const char* name = moduleRows::kPowerOn[row].name.data();
        if (entry != nullptr) {
            if (entry->powerOn != nullptr && !entry->powerOn()) {
                Log("Module '%s' power on failed.\n", name);
                // Also where the module gives no reason: the user must not be left without any.
                Msg_AppendFormatted(
                    "@&!*@*@(msg.moduletable.powerOnFailed)Module '%s' power on failed.\n", name);
                return false;
            }
            if (entry->powerOff != nullptr) {
                Device_Register(new ModuleDevice(entry));
            }
        }
        if (timing) {
            Warning("PowerOn: %s took %ld us\n", name,
                    static_cast<long>((Hostinfo_MonotonicTimeNS() - startNs) / 1000));
        }
        if (Zorad_SetPowerOnProgress(row, kRows + 1)) {
            Warning("PowerOn: Canceling power-on loop.\n");
            return false;
        }
    }
    return true;
}

std::span<const ModuleInitEntry* const> ModuleTable_InitRows() { return initTable; }
std::span<const ModulePowerOnEntry* const> ModuleTable_PowerOnRows() { return powerOnTable; }

POWERON_ROW(44, "WorkerLib", WorkerLibPowerOn, WorkerLibPowerOff);
// Keeps a place in the order of the table; there is nothing to do.
static bool AH_PowerOn() { return true; }
POWERON_ROW(102, "AH", AH_PowerOn, nullptr);
