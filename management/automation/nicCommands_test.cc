// Records that make the machine's networks worse.
#include <gmock/gmock.h>

#include "devices/net/macInjection.h"
#include "management/automation/automationInt.h"
#include "qev/main/config/configLayers.h"

static std::string calls;  // adapter and limit of each

bool MACBW_SetTxLimit(int index, int32_t limit) {
    calls += std::to_string(index) + ":" + std::to_string(limit) + " ";
    return true;
}
bool MACBW_SetRxLimit(int, int32_t) { return true; }
bool MACFI_SetTxPacketDropRate(int, uint32_t, int32_t) { return true; }
bool MACFI_SetRxPacketDropRate(int, uint32_t, int32_t) { return true; }

namespace {

std::vector<uint8_t> Record(uint32_t type, uint32_t size, const std::string& network) {
    constexpr size_t kNetwork = 8 + 5;
    constexpr size_t kLimit = 8 + 73;
    std::vector<uint8_t> record;
    JolMsg_Append<uint32_t>(&record, type);
    JolMsg_Append<uint32_t>(&record, size);
    record.resize(std::max<size_t>(size, kLimit + 4));
    std::ranges::copy(network, record.begin() + kNetwork);
    record[kLimit] = 100;
    record.resize(size);
    return record;
}

TEST(NicCommands, ApplyToPrivateNetworks) {
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    vmAutomation.qevIsInitializing = true;
    for (const int i : {0, 1, 4}) {
        ConfigDB_SetBool(true, "ethernet%d.present", i);
    }
    for (const int i : {1, 4}) {
        ConfigDB_SetString("pvn", "ethernet%d.connectionType", i);
        ConfigDB_SetString("Lab", "ethernet%d.pvnID", i);
    }
    std::vector<uint8_t> cut = Record(7, 20, "");
    cut.resize(19);
    const struct {
        std::vector<uint8_t> body;
        JolError error;
        const char* calls;
    } cases[] = {
        {{}, JOL_OK, "0:-1 "},
        {Record(7, 20, ""), JOL_OK, "0:-1 "},
        {Record(1, 117, "lab"), JOL_OK, "1:100 4:100 0:-1 "},
        {Record(1, 117, "other"), JOL_OK, "0:-1 "},
        {Record(1, 116, "lab"), JOL_E_INVALID_ARG, ""},
        {Record(7, 8, ""), JOL_OK, "0:-1 "},
        {{1, 0, 0, 0, 7, 0, 0, 0}, JOL_E_INVALID_ARG, ""},
        {cut, JOL_E_INVALID_MESSAGE_BODY, ""},
    };
    for (const auto& test : cases) {
        calls.clear();
        VMAutomationCommand command;
        JolCursor body = {.rest = test.body};
        EXPECT_EQ(vmAutomationNicHandlers[0].handler(&command, &body), test.error);
        EXPECT_EQ(calls, test.calls) << test.body.size();
    }
    ConfigDB_Exit();
}

}  // namespace
