#include "devices/chipset/chipsetManagement.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdlib>
#include <string_view>

#include "devices/chipset/memoryHotplug.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/user/msg.h"
#include "lib/user/msgList.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "qev/zorad/zoradRequest.h"
#include "vmcore/intr/intr.h"
#include "vmmon/requests.h"
#include "zorad/modules/Chipset.h"

namespace {

constexpr int32_t kMaxGrowth = 1000;
constexpr int32_t kMinGranuleMB = 4;
constexpr int32_t kMaxGranuleMB = 4096;

struct ChipsetDevice : Device {
    explicit ChipsetDevice(const DeviceOps* deviceOps) : Device("Chipset", deviceOps) {}

    // As the configuration had them at power-on, sizes in MB. Guarded by the device's lock.
    ChipsetFields fields;
};
ChipsetDevice* chipset = nullptr;

void AppendInvalidCount(MsgList* messages, int32_t count) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.pAndM.invalidNumVcpus)Number of virtual CPUs (%d) is invalid.",
                   count);
}

// Other characters only group the 32 of the bits.
bool IsMaskString(std::string_view text) {
    constexpr std::string_view kBitCharacters = "-01FHRTXfhrtx";
    return std::ranges::count_if(text, [&](char c) {
               return kBitCharacters.find(c) != std::string_view::npos;
           }) == 32;
}

bool IsHexNumber(const std::string& text) {
    char* end = nullptr;
    errno = 0;
    strtoul(text.c_str(), &end, 16);
    return errno == 0 && *end == '\0';
}

// The masks or values that the configuration gives the registers of one CPUID leaf.
ChipsetFields::RegisterInfo ReadLeaf(const char* leaf, MsgList* messages) {
    constexpr const char* kRegisters[] = {"eax", "ebx", "ecx", "edx"};
    ChipsetFields::RegisterInfo info;
    std::optional<std::string>* const fields[] = {&info.eax,     &info.ebx,     &info.ecx,
                                                  &info.edx,     &info.eax_amd, &info.ebx_amd,
                                                  &info.ecx_amd, &info.edx_amd};
    for (size_t i = 0; i < std::size(fields); i++) {
        const bool isAMD = i >= std::size(kRegisters);
        const std::string text = *ConfigDB_GetString(
            "", "cpuid.%s.%s%s", leaf, kRegisters[i % std::size(kRegisters)], isAMD ? ".amd" : "");
        if (text.empty()) {
            continue;
        }
        if (!IsMaskString(text) && (isAMD || !IsHexNumber(text))) {
            MsgList_Append(
                messages,
                "@&!*@*@(msg.pAndM.invalidRegisterValue)CPUID register value (%s) is invalid.",
                text.c_str());
        }
        *fields[i] = text;
    }
    return info;
}

ChipsetFields ReadFields(MsgList* messages) {
    return {.ich7mPresent = ConfigDB_GetBool(false, "ich7m.present"),
            .smcPresent = ConfigDB_GetBool(false, "smc.present"),
            .vcpuCount = ConfigDB_GetInt32(1, "numvcpus"),
            .vcpuCoresPerSocket = ConfigDB_GetInt32(1, "cpuid.coresPerSocket"),
            .vcpuAutoCoresPerSocket = ConfigDB_GetBool(false, "cpuid.coresPerSocket.auto"),
            .vcpuHotAdd = ConfigDB_GetBool(false, "vcpu.hotadd"),
            .vcpuHotRemove = ConfigDB_GetBool(false, "vcpu.hotremove"),
            .virtualizedPMC = ConfigDB_GetBool(false, "vpmc.enable"),
            .virtualizedHV = ConfigDB_GetBool(false, "vhv.enable"),
            .onlineStandby = ConfigDB_GetBool(false, "chipset.onlineStandby"),
            .memorySize = ConfigDB_GetInt32(32, "memSize"),
            .memoryHotAdd = ConfigDB_GetBool(false, "mem.hotadd"),
            .memoryHotRemove = ConfigDB_GetBool(false, "mem.hotremove"),
            .memoryMaxSize = ConfigDB_GetInt32(0, "memory.maxsize"),
            .memoryMaxGrowMultiplier = ConfigDB_GetInt32(16, "memory.maxgrow"),
            .memoryGranuleSize = ConfigDB_GetInt32(0, "memory.gransize"),
            .epcSize = ConfigDB_GetInt32(0, "sgx.epcSize"),
            .flcMode = ConfigDB_GetInt32(0, "sgx.flc.Mode"),
            .lePubKeyHash = ConfigDB_GetString(nullptr, "sgx.flc.lePubKeyHash"),
            .cpuID0 = ReadLeaf("0", messages),
            .cpuID1 = ReadLeaf("1", messages),
            .cpuID80 = ReadLeaf("80000000", messages),
            .cpuID81 = ReadLeaf("80000001", messages),
            .cpuID88 = ReadLeaf("80000008", messages)};
}

void CheckFields(const ChipsetFields& fields, MsgList* messages) {
    if (fields.vcpuCount > kVMMonMaxVCPUs) {
        AppendInvalidCount(messages, fields.vcpuCount);
    }
    if (const int32_t growth = fields.memoryMaxGrowMultiplier; growth < 1 || growth > kMaxGrowth) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.pAndM.invalidMemGrowMultiplier)Maximum memory growth multiplier "
            "(%d) is invalid.",
            growth);
    }
    if (const int32_t size = fields.memoryGranuleSize;
        size != 0 && (size < kMinGranuleMB || size > kMaxGranuleMB ||
                      !std::has_single_bit(static_cast<uint32_t>(size)))) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.pAndM.invalidMemGranuleSize)Memory granule size (%d) is invalid.", size);
    }
}

void PowerOff(Device* device) {
    chipset = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};

// Answers the request when the change has finished.
template <auto change>
void Request(Device*, const ZoradRequest& request, int32_t value) {
    const auto done = [](void* data, int status, const MsgList& messages) {
        const std::unique_ptr<ZoradRequest> answered(static_cast<ZoradRequest*>(data));
        if (status < 0) {
            Zorad_ReplyError(*answered, messages);
        } else {
            Zorad_ReplyDone(*answered);
        }
    };
    change(value, done, new ZoradRequest(request));
}

}  // namespace

const ZoradVTable_Chipset _zoradvtable_Chipset = {
    .fieldsGet =
        [](Device* device, ChipsetFields* fields) {
            *fields = static_cast<const ChipsetDevice*>(device)->fields;
        },
    .SetVCpuCount = {.async = Request<ChipsetSetVCpuCount>},
    .SetMemSize = {.async = Request<ChipsetSetMemSize>},
    .SendNMI = {.sync = [](Device*, int32_t vcpu) { return ChipsetSendNMI(vcpu); }},
};

void ChipsetManagement_PowerOn() {
    chipset = new ChipsetDevice(&kDeviceOps);
    chipset->lock = Device_GetDefaultLock();
    chipset->zoradClass = Chipset_GetZoradClass();
    Device_Register(chipset);
    MsgList messages;
    chipset->fields = ReadFields(&messages);
    CheckFields(chipset->fields, &messages);
    Msg_AppendMsgList(messages);
    Chipset_Publish();
}

void Chipset_SetMemoryLimits(uint32_t granuleMB, uint32_t maxMB) {
    const RecLockScope scope(chipset->lock);
    chipset->fields.memoryGranuleSize = static_cast<int32_t>(granuleMB);
    chipset->fields.memoryMaxSize = static_cast<int32_t>(maxMB);
    Chipset_Publish();
}

void ChipsetSetVCpuCount(int32_t count, HotPlugDoneFn done, void* data) {
    const ChipsetFields& fields = chipset->fields;
    MsgList messages;
    if (count <= 0 || count > kVMMonMaxVCPUs) {
        AppendInvalidCount(&messages, count);
    } else if (count < fields.vcpuCount && !fields.vcpuHotRemove) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.pAndM.mayNotHotRemoveCPU)Hot-remove of CPUs is disabled for "
                       "this virtual machine.");
    } else if (count > fields.vcpuCount && !fields.vcpuHotAdd) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.pAndM.mayNotHotAddCPU)Hot-add of CPUs is disabled for this "
                       "virtual machine.");
    }
    if (MsgList_HasMsg(messages)) {
        done(data, HOTPLUG_INVALID, messages);
    } else {
        VCPUHotPlug_Request(count, done, data);
    }
}

void ChipsetSetMemSize(int32_t sizeMB, HotPlugDoneFn done, void* data) {
    const ChipsetFields& fields = chipset->fields;
    MsgList messages;
    if (sizeMB <= 0 || sizeMB % 4 != 0) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.pAndM.invalidMemSize)Memory (RAM) size (%d) is invalid.",
                       sizeMB);
    } else if (sizeMB < fields.memorySize && !fields.memoryHotRemove) {
        MsgList_Append(
            &messages,
            "@&!*@*@(msg.pAndM.mayNotHotRemoveMem)Hot-remove of RAM is disabled for this "
            "virtual machine.");
    } else if (sizeMB > fields.memorySize && !fields.memoryHotAdd) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.pAndM.mayNotHotAddMem)Hot-add of RAM is disabled for this "
                       "virtual machine.");
    }
    if (MsgList_HasMsg(messages)) {
        done(data, HOTPLUG_INVALID, messages);
    } else {
        MemoryHotplug_Request(sizeMB, done, data);
    }
}

bool ChipsetSendNMI(int32_t vcpu) {
    MsgList messages;
    if (ConfigDB_GetBool(false, "vcpu.disableSendNMI")) {
        MsgList_Append(
            &messages,
            "@&!*@*@(msg.pAndM.invalidNMIAction)Sending a non-maskable interrupt (NMI) to "
            "the virtual machine is not allowed.");
    }
    if (vcpu < 0 || vcpu >= theCurrentVM->numVCPUs) {
        MsgList_Append(
            &messages,
            "@&!*@*@(msg.pAndM.invalidVcpuID)The requested virtual CPU ID (%d) is invalid.", vcpu);
    }
    if (MsgList_HasMsg(messages)) {
        Msg_AppendMsgList(messages);
        return false;
    }
    Intr_SendNMI(vcpu);
    return true;
}
