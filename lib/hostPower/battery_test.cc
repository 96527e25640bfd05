#include "lib/hostPower/battery.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/hostPower/testing/acpidTest.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"

using testing::HasSubstr;

namespace {

std::string root;
bool enabled = true;

}  // namespace

bool Preference_GetBool(bool, const char*) { return enabled; }
std::optional<std::string> ConfigDB_GetString(const char*, const char* key, ...) {
    return std::string_view(key) == "battery.configDir" ? root : root + "/acpid";
}

namespace {

constexpr char kSupplies[] = "class/power_supply/";

class BatteryTest : public testing::Test {
  protected:
    void SetUp() override {
        root = directory_.Path();
        enabled = true;
        capturedLog.clear();
    }
    void TearDown() override { Battery_Exit(); }
    void Write(const std::string& path, const std::string& text) const {
        const std::string whole = directory_.Path(path);
        std::filesystem::create_directories(std::filesystem::path(whole).parent_path());
        std::ofstream(whole) << text;
    }
    void WriteSupply(const std::string& name, const char* type, const std::string& uevent) const {
        Write(kSupplies + name + "/type", std::string(type) + "\n");
        Write(kSupplies + name + "/uevent", uevent);
    }
    void WriteBattery(const std::string& name, const char* status, int remaining, int rate) const {
        WriteSupply(name, "Battery",
                    "POWER_SUPPLY_PRESENT=1\nPOWER_SUPPLY_ENERGY_FULL=50000000\n"
                    "POWER_SUPPLY_STATUS=" +
                        std::string(status) +
                        "\nPOWER_SUPPLY_ENERGY_NOW=" + std::to_string(remaining) +
                        "000\nPOWER_SUPPLY_POWER_NOW=" + std::to_string(rate) + "000\n");
    }
    static void Tick(int times) {
        for (int i = 0; i < times; i++) {
            Battery_Tick();
        }
    }
    static BatteryStatus Status(int battery) {
        BatteryStatus status;
        EXPECT_TRUE(Battery_GetStatus(battery, &status));
        return status;
    }

    const TestDirectory directory_;
};

TEST_F(BatteryTest, PowerSupplyClass) {
    WriteSupply("AC", "Mains", "POWER_SUPPLY_NAME=AC\nPOWER_SUPPLY_ONLINE=1\n");
    WriteSupply("BAT10", "Battery", "POWER_SUPPLY_ENERGY_NOW=1000\n");
    WriteSupply("BAT2", "Battery", "POWER_SUPPLY_ENERGY_NOW=2000\n");
    WriteSupply("BAT1", "Battery", "POWER_SUPPLY_STATUS=Full\n");
    WriteSupply("BAT0", "Battery",
                "POWER_SUPPLY_STATUS=Discharging\nPOWER_SUPPLY_PRESENT=1\n"
                "POWER_SUPPLY_TECHNOLOGY=Li-ion\nPOWER_SUPPLY_VOLTAGE_NOW=12345678\n"
                "POWER_SUPPLY_CURRENT_NOW=x\nPOWER_SUPPLY_CHARGE_FULL_DESIGN=5000000\n"
                "POWER_SUPPLY_CHARGE_FULL=4000000\nPOWER_SUPPLY_CHARGE_NOW=3000000\n"
                "POWER_SUPPLY_MODEL_NAME=A battery with a long name\n"
                "POWER_SUPPLY_MANUFACTURER=M\nPOWER_SUPPLY_SERIAL_NUMBER= 7\n");
    EXPECT_EQ(Battery_GetCount(), 2);
    EXPECT_EQ(Battery_GetACState(), BatteryACState::OnLine);
    BatteryInfo info;
    ASSERT_TRUE(Battery_GetInfo(1, &info));
    const BatteryInfo expected = {.capacityState = BatteryCapacityState::Ok,
                                  .chargingState = BatteryChargingState::Discharging,
                                  .powerUnit = BatteryPowerUnit::Milliampere,
                                  .technology = BatteryTechnology::Rechargeable,
                                  .designCapacity = 5000,
                                  .lastFullCapacity = 4000,
                                  .remainingCapacity = 3000,
                                  .presentVoltageMV = 12345,
                                  .modelNumber = "A battery with ",
                                  .serialNumber = "7",
                                  .batteryType = "Li-ion",
                                  .oemInfo = "M"};
    EXPECT_EQ(info, expected);
    EXPECT_FALSE(Battery_GetInfo(2, &info));  // tells no capacity
    EXPECT_FALSE(Battery_GetInfo(0, &info));
    EXPECT_FALSE(Battery_GetInfo(3, &info));
    EXPECT_EQ(Status(0),
              (BatteryStatus{BatteryCapacityState::Ok, BatteryChargingState::Discharging, 75, -1}));
    EXPECT_THAT(capturedLog, HasSubstr("BatteryAcpidConnect: couldn't connect to acpid at "));
}

TEST_F(BatteryTest, OlderHosts) {
    Write("acpi/ac_adapter/ACAD/state", "state:                   off-line\n");
    Write("acpi/battery/BAT0/info",
          "present:                 yes\ndesign capacity:         4400 mAh\n"
          "last full capacity:      4000 mAh\nbattery technology:      rechargeable\n"
          "design voltage:          11100 mV\ndesign capacity warning: 300 mAh\n"
          "design capacity low:     132 mAh\ncapacity granularity 1:  32 mAh\n"
          "capacity granularity 2:  33 mAh\nmodel number:            M1\n"
          "serial number:           \nbattery type:            LION\nOEM info:                O\n");
    Write("acpi/battery/BAT0/state",
          "present:                 yes\ncapacity state:          critical\n"
          "charging state:          charging\npresent rate:            1000 mA\n"
          "remaining capacity:      100 mAh\npresent voltage:         11000 mV\n");
    Write("acpi/battery/BAT1/info", "present:                 no\n");
    EXPECT_EQ(Battery_GetACState(), BatteryACState::OffLine);
    BatteryInfo info;
    ASSERT_TRUE(Battery_GetInfo(1, &info));
    const BatteryInfo expected = {.capacityState = BatteryCapacityState::Critical,
                                  .chargingState = BatteryChargingState::Charging,
                                  .powerUnit = BatteryPowerUnit::Milliampere,
                                  .technology = BatteryTechnology::Rechargeable,
                                  .designCapacity = 4400,
                                  .lastFullCapacity = 4000,
                                  .remainingCapacity = 100,
                                  .presentRate = 1000,
                                  .designCapacityWarning = 300,
                                  .designCapacityLow = 132,
                                  .capacityGranularity1 = 32,
                                  .capacityGranularity2 = 33,
                                  .designVoltageMV = 11100,
                                  .presentVoltageMV = 11000,
                                  .modelNumber = "M1",
                                  .serialNumber = "",
                                  .batteryType = "LION",
                                  .oemInfo = "O"};
    EXPECT_EQ(info, expected);
    ASSERT_TRUE(Battery_GetInfo(2, &info));
    EXPECT_EQ(info.capacityState, BatteryCapacityState::NotPresent);
    EXPECT_EQ(Status(0), (BatteryStatus{BatteryCapacityState::Critical,
                                        BatteryChargingState::Charging, 2, 360}));
}

TEST_F(BatteryTest, AllBatteriesTogether) {
    const struct {
        const char* states[2];
        int rates[2];
        BatteryChargingState state;
        int seconds;
    } cases[] = {
        {{"Discharging", "Discharging"}, {10000, 5000}, BatteryChargingState::Discharging, 9600},
        {{"Charging", "Charging"}, {10000, 5000}, BatteryChargingState::Charging, 9600},
        {{"Charging", "Discharging"}, {10000, 5000}, BatteryChargingState::Charging, 28800},
        {{"Charging", "Discharging"}, {5000, 10000}, BatteryChargingState::Discharging, 28800},
        {{"Full", "Discharging"}, {0, 10000}, BatteryChargingState::Discharging, 14400},
        {{"Discharging", "Full"}, {10000, 0}, BatteryChargingState::Discharging, 14400},
    };
    for (const auto& row : cases) {
        WriteBattery("BAT0", row.states[0], 30000, row.rates[0]);
        WriteBattery("BAT1", row.states[1], 10000, row.rates[1]);
        EXPECT_EQ(Status(0), (BatteryStatus{BatteryCapacityState::Ok, row.state, 40, row.seconds}))
            << row.states[0] << row.states[1];
        Battery_Exit();
    }
}

TEST_F(BatteryTest, ChangesWithoutTheDaemon) {
    WriteBattery("BAT0", "Discharging", 30000, 1000);
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::Information);
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::None);
    WriteBattery("BAT0", "Discharging", 29000, 1000);
    Tick(9);
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::None);
    Tick(1);
    EXPECT_EQ(Status(1).percentRemaining, 58);  // whoever reads first doesn't hide the change
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::Status);
    std::filesystem::remove_all(directory_.Path(std::string(kSupplies) + "BAT0"));
    Tick(10);
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::Information);
}

TEST_F(BatteryTest, TheDaemonTellsOfChanges) {
    AcpidDaemon daemon(directory_.Path("acpid"));
    WriteBattery("BAT0", "Discharging", 30000, 1000);
    EXPECT_EQ(Status(1).percentRemaining, 60);
    WriteBattery("BAT0", "Discharging", 20000, 1000);
    Tick(59);
    EXPECT_EQ(Status(1).percentRemaining, 60);
    const struct {
        const char* line;
        BatteryChange change;
    } cases[] = {
        {"button/power PBTN 00000080 00000001\n", BatteryChange::None},
        {"ac_adapter ACPI0003:00 00000080 00000000\n", BatteryChange::Status},
        {"battery BAT0 00000081 00000001\nbattery BAT0 00000080 1\n", BatteryChange::Information},
    };
    for (const auto& row : cases) {
        daemon.Say(row.line);
        Tick(1);
        EXPECT_EQ(Battery_GetChanges(), row.change) << row.line;
    }
    EXPECT_EQ(Status(1).percentRemaining, 40);

    daemon.End();
    Tick(1);
    Battery_GetChanges();
    WriteBattery("BAT0", "Discharging", 10000, 1000);
    Tick(60);
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::Status);
}

TEST_F(BatteryTest, NothingWithoutBatteriesOrSetting) {
    BatteryStatus status;
    EXPECT_EQ(Battery_GetCount(), 0);
    EXPECT_EQ(Battery_GetACState(), BatteryACState::Unknown);
    EXPECT_FALSE(Battery_GetStatus(0, &status));
    EXPECT_EQ(Battery_GetChanges(), BatteryChange::None);
    Battery_Exit();
    WriteBattery("BAT0", "Discharging", 30000, 1000);
    enabled = false;
    EXPECT_EQ(Battery_GetCount(), 0);
}

TEST_F(BatteryTest, ConvertsToMilliampere) {
    BatteryInfo info = {.powerUnit = BatteryPowerUnit::Milliwatt,
                        .designCapacity = 2000000,
                        .presentRate = -1,
                        .designVoltageMV = 10000};
    Battery_ConvertToMilliampere(&info);
    Battery_ConvertToMilliampere(&info);
    EXPECT_EQ(info.powerUnit, BatteryPowerUnit::Milliampere);
    EXPECT_EQ(info.designCapacity, 200000);
    EXPECT_EQ(info.presentRate, -1);
}

}  // namespace
