// Clients make the machine's networks worse on purpose (devices/net/macInjection.h).
//
// The request is a list of records: u32 type, u32 size with these 8 bytes, data. Records of type 1
// are for adapters, which they name by their number or by their private network:
//
//     offset  size  data of type 1, at least 109 bytes
//          0     1  0: by network
//          1     4  number of the adapter
//          5    68  id of the network, with its NUL
//         73     4  limit for sending, in kilobits a second
//         77     4  limit for receiving
//         85     4  frames of 1,000 that are lost on the way out
//         89     4  in a row
//
// A request also ends what earlier ones have done to adapters without a private network.
#include <algorithm>

#include "devices/net/macInjection.h"
#include "lib/config/configDB.h"
#include "lib/string/strUtil.h"
#include "management/automation/automationInt.h"

namespace {

constexpr int kMaxAdapters = 32;

struct Adapter {
    int index;
    std::optional<std::string> privateNetwork;
};
std::vector<Adapter> ListAdapters() {
    std::vector<Adapter> adapters;
    for (int i = 0; i < kMaxAdapters; ++i) {
        if (!ConfigDB_GetBool(false, "ethernet%d.present", i)) {
            continue;
        }
        const bool isPrivate =
            StrUtil_EqualsNoCase(*ConfigDB_GetString("", "ethernet%d.connectionType", i), "pvn");
        adapters.push_back({i, isPrivate ? ConfigDB_GetString("", "ethernet%d.pvnID", i)
                                         : std::optional<std::string>()});
    }
    return adapters;
}

JolError VMAutomationSetNICPropertiesImpl(std::span<const uint8_t> data) {
    constexpr size_t kNetworkSize = 68;
    JolCursor cursor = {.rest = data};
    const bool byIndex = JolMsg_Read<uint8_t>(&cursor) != 0;
    const auto index = JolMsg_Read<int32_t>(&cursor);
    const std::span<const uint8_t> text = JolMsg_ReadBytes(&cursor, kNetworkSize);
    const std::string network(text.begin(), std::ranges::find(text, 0));
    const auto txLimit = JolMsg_Read<int32_t>(&cursor);
    const auto rxLimit = JolMsg_Read<int32_t>(&cursor);
    JolMsg_Read<uint32_t>(&cursor);
    const auto dropRate = JolMsg_Read<uint32_t>(&cursor);
    const auto dropBurst = JolMsg_Read<int32_t>(&cursor);
    const auto apply = [&](int adapter) {
        return MACBW_SetTxLimit(adapter, txLimit) && MACBW_SetRxLimit(adapter, rxLimit) &&
               MACFI_SetTxPacketDropRate(adapter, dropRate, dropBurst);
    };
    bool ok = !byIndex || apply(index);
    for (const Adapter& adapter : byIndex ? std::vector<Adapter>() : ListAdapters()) {
        if (adapter.privateNetwork && StrUtil_EqualsNoCase(*adapter.privateNetwork, network)) {
            ok = ok && apply(adapter.index);
        }
    }
    return ok ? JOL_OK : Jol_ReportError(JOL_E_FAIL, __func__, __LINE__, __FILE__, nullptr);
}

void VMAutomationResetNonPVNNICs() {
    for (const Adapter& adapter : ListAdapters()) {
        const int index = adapter.index;
        if (!adapter.privateNetwork &&
            !(MACBW_SetTxLimit(index, kMACInjectionOff) &&
              MACBW_SetRxLimit(index, kMACInjectionOff) && MACFI_SetTxPacketDropRate(index, 0, 0) &&
              MACFI_SetRxPacketDropRate(index, 0, 0))) {
            Jol_ReportError(JOL_E_FAIL, __func__, __LINE__, __FILE__, nullptr);
        }
    }
}

JolError ApplyRecords(JolCursor* body) {
    constexpr uint32_t kHeaderSize = 8;
    constexpr uint32_t kAdapter = 1;
    constexpr size_t kMinAdapterSize = 109;
    while (!body->rest.empty()) {
        const auto type = JolMsg_Read<uint32_t>(body);
        const auto size = JolMsg_Read<uint32_t>(body);
        if (body->error == JOL_OK && size < kHeaderSize) {
            return JOL_E_INVALID_ARG;
        }
        const std::span<const uint8_t> data = JolMsg_ReadBytes(body, size - kHeaderSize);
        if (body->error != JOL_OK) {
            return body->error;
        }
        if (type != kAdapter) {
            continue;
        }
        if (data.size() < kMinAdapterSize) {
            return JOL_E_INVALID_ARG;
        }
        if (const JolError error = VMAutomationSetNICPropertiesImpl(data); error != JOL_OK) {
            return error;
        }
    }
    return JOL_OK;
}

JolError VMAutomation_ReloadVMState(VMAutomationCommand*, JolCursor* body) {
    const JolError error = ApplyRecords(body);
    if (error == JOL_OK && !VMAutomation_QEVIsShuttingDown()) {
        VMAutomationResetNonPVNNICs();
    }
    return error;
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_RELOAD_VM, kJolHeaderSize, VMAutomation_ReloadVMState,
     VMAutomationAnswer::ByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationNicHandlers = kHandlers;
