// The management module "Ethernet" with a real adapter on a wire of the test's own.
#include "devices/net/zoradEthernet.h"

#include <gmock/gmock.h>

#include "devices/net/testing/adapterGuest.h"
#include "qev/calls/ethernet.h"
#include "qev/main/pollQEV.h"
#include "qev/zorad/testing/moduleFields.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradTransport.h"
#include "zorad/modules/Ethernet.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {
std::vector<machineTest::Timer> delayed;
std::vector<std::string> answers;
}  // namespace

PollStatus PollQEV_AddVTimeTimer(PollCallbackFn callback, void* data, int64_t delayUs,
                                 MXUserRecLock*) {
    delayed.push_back({callback, data, delayUs});
    return PollSuccess;
}
bool PollQEV_RemoveVTimeTimer(PollCallbackFn callback, void* data) {
    return std::erase_if(delayed, [&](const machineTest::Timer& timer) {
               return timer.callback == callback && timer.data == data;
           }) != 0;
}
bool ZoradTransport_ServerSendResponse(const std::shared_ptr<ZoradTransportClient>&,
                                       const ZoradReply& reply) {
    const bool failed = reply.messages != nullptr && !reply.messages->messages.empty();
    answers.push_back(failed ? reply.messages->messages.front().id : "done");
    return true;
}

namespace {

using Fields = EthernetFields;
constexpr const ZoradVTable_Ethernet& kModule = _zoradvtable_Ethernet;
constexpr char kAdapter[] = "ethernet0";

class EthernetClass : public adapterGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        ConfigDB_SetBool(true, "ethernet0.present");
        ASSERT_TRUE(AdapterTable_FindClass("ethernet")->functions->init());
        Plug("e1000");
        delayed.clear();
    }
    void TearDown() override {
        Guest::TearDown();
        EXPECT_THAT(delayed, IsEmpty());
    }

    static Fields::EthernetInfo Look() { return ModuleFields(kModule).perDevice.at(0); }
    static std::string TakeReason() {
        const MsgList list = Msg_TakeList();
        return list.messages.empty() ? "" : list.messages.front().id;
    }
    // The client's answer; empty while there is none.
    static std::string Control(Fields::ConnectOp operation, const char* label = kAdapter) {
        auto state = std::make_unique<ZoradRequestState>();
        state->deviceName = "Ethernet";
        state->client = {std::make_shared<int>(), reinterpret_cast<ZoradTransportClient*>(&state)};
        Device* const device = Device_Lookup("EthernetClass");
        const RecLockScope lock(device->lock);
        kModule.ConnectionControl.async(device, ZoradRequest_Open(std::move(state)), label,
                                        operation);
        return TakeAnswer();
    }
    static std::string TakeAnswer() {
        const std::vector<std::string> all = std::exchange(answers, {});
        return all.empty() ? "" : all.front();
    }
};

TEST_F(EthernetClass, RefusesWhatCantChange) {
    const auto refused = [](bool done) { return done ? "" : TakeReason(); };
    EXPECT_EQ(Look().connectionStatus, Fields::ETHERNET_IS_CONNECTED);
    for (const char* label : {"ethernet10", "ethernet0x", "ethernet", "scsi0"}) {
        EXPECT_EQ(refused(kModule.SetIsolation.sync(nullptr, label, true)),
                  "msg.zorad.invalidDeviceLabel")
            << label;
    }
    // Without a batch there is no other adapter.
    EXPECT_EQ(refused(kModule.SetIsolation.sync(nullptr, "ethernet1", true)),
              "msg.zorad.noActiveBatch");
    EXPECT_EQ(refused(kModule.SetIsolation.sync(nullptr, kAdapter, true)),
              "msg.ethernet.deviceConnected");
    EXPECT_EQ(refused(kModule.SetPciSlotNumber.sync(nullptr, kAdapter, 32)),
              "msg.zorad.hotAddOnly");
    EXPECT_EQ(refused(kModule.SetVirtualDevice.sync(nullptr, kAdapter,
                                                    Fields::ETHERNET_EMULATION_E1000E)),
              "msg.zorad.hotAddOnly");
    EXPECT_EQ(refused(kModule.SetNiocTypeBacking.sync(nullptr, kAdapter, 0, {}, 0)),
              "msg.zorad.notOnThisPlatform");

    const struct {
        int32_t tx, rx;
        const char* refusal;
    } kLatencies[] = {{2001, 0, "msg.ethernet.invalidTxLatency"},
                      {0, -2, "msg.ethernet.invalidRxLatency"},
                      {2000, -1, ""}};
    for (const auto& c : kLatencies) {
        EXPECT_EQ(refused(kModule.SetTransferLatency.sync(nullptr, kAdapter, c.tx, c.rx)),
                  c.refusal);
    }
    EXPECT_EQ(Look().txlatency, 2000);
    const auto rate = [&](int32_t dropRate, int32_t txLimit) {
        return refused(
            kModule.SetTransferRate.sync(nullptr, kAdapter, dropRate, 0, 1, 0, txLimit, -1));
    };
    EXPECT_EQ(rate(7, 10485760), "");
    EXPECT_EQ(rate(1001, -1), "msg.ethernet.invalidTxfiDroprate");
    EXPECT_EQ(rate(1, 10485761), "msg.ethernet.invalidTxbwLimit");
    EXPECT_EQ(Look().txfiDroprate, 7);
    EXPECT_EQ(Look().txbwLimit, 10485760);
    EXPECT_EQ(rate(0, -1), "");
    EXPECT_TRUE(ConfigDB_NotSet("ethernet0.txbw.limit"));

    EXPECT_EQ(refused(kModule.SetStartConnected.sync(nullptr, kAdapter, false)), "");
    EXPECT_FALSE(ConfigDB_GetBool(true, "ethernet0.startConnected"));
    EXPECT_EQ(refused(kModule.SetStartConnected.sync(nullptr, kAdapter, true)), "");
    EXPECT_TRUE(ConfigDB_NotSet("ethernet0.startConnected"));
}

TEST_F(EthernetClass, ConnectsLaterAfterAChangeOfTheNetwork) {
    EXPECT_EQ(Control(Fields::ETHERNET_DISCONNECT_OP, "ethernet1"), "msg.zorad.doesNotExist");
    EXPECT_EQ(Control(Fields::ETHERNET_DISCONNECT_OP), "done");
    EXPECT_EQ(Look().connectionStatus, Fields::ETHERNET_IS_NOT_CONNECTED);
    // With such an address the machine couldn't go on after a hot plug.
    EXPECT_FALSE(
        kModule.SetAddressType.sync(nullptr, kAdapter, Fields::ETHERNET_ADDRTYPE_STATIC, "abc"));
    EXPECT_EQ(TakeReason(), "msg.mac.failedConvertingAddress");
    EXPECT_EQ(Control(Fields::ETHERNET_CONNECT_OP), "done");
    EXPECT_EQ(Look().connectionStatus, Fields::ETHERNET_IS_CONNECTED);

    const auto moveTo = [](Fields::ConnectionType type) {
        EXPECT_EQ(Control(Fields::ETHERNET_DISCONNECT_OP), "done");
        EXPECT_TRUE(kModule.SetConnectionType.sync(nullptr, kAdapter, type));
        EXPECT_EQ(Control(Fields::ETHERNET_CONNECT_OP), "done");
    };
    moveTo(Fields::ETHERNET_CNXTYPE_NAT);
    EXPECT_EQ(Look().connectionStatus, Fields::ETHERNET_IS_NOT_CONNECTED);
    ASSERT_EQ(delayed.size(), 1u);
    EXPECT_EQ(delayed[0].delayUs, 7'000'000);
    const machineTest::Timer timer = delayed[0];
    delayed.clear();
    timer.callback(timer.data);
    EXPECT_EQ(Look().connectionStatus, Fields::ETHERNET_IS_CONNECTED);

    // A disconnection ends the wait, and a checkpoint doesn't wait.
    ConfigDB_SetInt32(30, "vnet.connectionTypeChange.delay");
    moveTo(Fields::ETHERNET_CNXTYPE_HOSTONLY);
    ASSERT_EQ(delayed.size(), 1u);
    EXPECT_EQ(delayed[0].delayUs, 14'000'000);
    EXPECT_EQ(Control(Fields::ETHERNET_DISCONNECT_OP), "done");
    EXPECT_THAT(delayed, IsEmpty());
    Zorad_EthernetScheduleReconnect(1);
    Zorad_EthernetScheduleReconnect(1);
    EXPECT_EQ(delayed.size(), 1u);
    Zorad_EthernetReconnectNow();
    EXPECT_THAT(delayed, IsEmpty());
    EXPECT_EQ(Look().connectionStatus, Fields::ETHERNET_IS_CONNECTED);
    Zorad_EthernetScheduleReconnect(1);  // which the power-off ends
}

}  // namespace
