// Memory for enclaves, with the test in the place of the host's driver, and the registers of a
// measured launch.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/ioctl.h>

#include "devices/pci/testing/pciGuest.h"
#include "lib/cpuid/cpuidFields.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/memory/vmOvhd.h"

namespace {

int64_t enclavePages = 0;
CPUIDSet guestCPUID;
std::vector<unsigned long> driverRequests;
std::pair<uint64_t, uint64_t> section;
int hardResets = 0;
bool isBIOS = false;

}  // namespace

VMOvhdAnswer VMOvhd_Eval(const std::string&, VMOvhdMessages) {
    VMOvhdAnswer answer;
    answer.interp = Scheme_NewInterp(nullptr);
    answer.value = Scheme_MakeInt(enclavePages, answer.interp.get());
    return answer;
}
const CPUIDSet* CPUID_GetGuest() { return &guestCPUID; }
void CPUID_SetSGXEPC(uint64_t base, uint64_t size) { section = {base, size}; }
bool Firmware_IsBIOS() { return isBIOS; }
int File_OpenPrivileged(const std::string&, int flags) { return open("/dev/null", flags); }
extern "C" int ioctl(int, unsigned long request, ...) noexcept {
    driverRequests.push_back(request);
    return 0;
}
void Chipset_GuestInitiatedHardReset() { hardResets++; }

namespace {

class SGX : public pciGuest::Guest {
  protected:
    static constexpr uint64_t kRegisters = pciGuest::kExtCfg + 0x508;

    bool PowerOn(const std::string& settings, int64_t pages = 1024, uint32_t hostMode = 2) {
        Start(settings);
        PowerOnModules({"ST"});
        MapPlatform();
        enclavePages = pages;
        *SharedArea_GetPerVM<uint32_t>("hostFLCMode") = hostMode;
        return PowerOnModule("SGXEarly") && PowerOnModule("SGX");
    }
    void SetUp() override {
        guestCPUID = {};
        CPUID_SetLeaf(&guestCPUID, 7, 0, {.ebx = 1 << 2});
        isBIOS = false;
    }
};

TEST_F(SGX, WhatPowersOn) {
    const std::string kLocked = "sgx.flc.mode = 1\nsgx.flc.lePubKeyHash = ";
    const std::string kHash(63, 'a');
    const struct {
        std::string settings;
        int64_t pages;
        uint32_t hostMode;
        std::string message;  // empty: it does
    } kCases[] = {
        {"", 32768, 2, ""},
        {"", 33280, 2, "EPC size exceeds maximum allowed of 128 MB"},
        {"", 768, 2, "EPC size is not a multiple of 2 MB"},
        {"", 0, 2, "The virtual EPC cannot have zero pages."},
        {"sgx.flc.mode = 3\n", 512, 2, "msg.sgx.flc.invalidMode"},
        {"sgx.flc.mode = 0\n", 512, 1, "msg.sgx.flc.modeNotAllowed"},
        {kLocked + kHash + "\n", 512, 2, "msg.sgx.flc.noPubKeyHash"},
        {kLocked + kHash + "g\n", 512, 2, "msg.sgx.flc.noPubKeyHash"},
        {kLocked + "01" + kHash.substr(1) + "\n", 512, 2, ""},
    };
    for (const auto& row : kCases) {
        machineTest::logged.clear();
        EXPECT_EQ(PowerOn(row.settings, row.pages, row.hostMode), row.message.empty())
            << row.settings << row.pages;
        EXPECT_THAT(machineTest::logged + testing::PrintToString(TakePosted()),
                    testing::HasSubstr(row.message));
    }
    EXPECT_EQ(*static_cast<uint8_t*>(SharedArea_GetPerVM("sgxLePubKeyHash", 32)), 0x01);

    isBIOS = true;
    EXPECT_FALSE(PowerOn(""));
    guestCPUID = {};
    EXPECT_FALSE(PowerOn(""));
    EXPECT_TRUE(PowerOn("", 0));
}

TEST_F(SGX, TheFirmwarePlacesTheMemoryOnce) {
    ASSERT_TRUE(PowerOn(""));
    const auto commit = [&](uint64_t base) {
        Write(kRegisters, 8, base);
        Write(kRegisters + 24, 1, 1);
        return Read(kRegisters + 24, 1) == 1;
    };
    EXPECT_EQ(Read(kRegisters + 8, 8), 1024u * 4096);
    EXPECT_FALSE(commit(0x80100000));
    EXPECT_FALSE(commit(UINT64_MAX << 21));
    EXPECT_TRUE(commit(0x80200000));
    EXPECT_EQ(Read(kRegisters + 16, 8), 0x805FFFFFu);
    Write(kRegisters, 8, 0);
    EXPECT_EQ(Read(kRegisters, 8), 0x80200000u);

    driverRequests.clear();
    Device_Lookup("EPC")->ops->reset(nullptr);
    EXPECT_THAT(driverRequests, testing::ElementsAre(0x7801));
    EXPECT_EQ(Read(kRegisters + 24, 1), 0u);
}

// ---- TXT ---------------------------------------------------------------------------------------

constexpr uint64_t kPublic = 0xFED30000;
constexpr uint64_t kPrivate = 0xFED20000;
const std::string kSMX = "smx.available = TRUE\nsmx.enable = TRUE\n";

class TXT : public pciGuest::Guest {
  protected:
    bool PowerOn(const std::string& settings, bool hasIOMMU = true) {
        Start(settings);
        vvtdLoaded = hasIOMMU;
        const bool done = PowerOnModule("TXT");
        vvtdLoaded = false;
        TakeOverMap();
        return done;
    }
    void OpenPrivate() {
        auto* const config = static_cast<uint8_t*>(SharedArea_GetPerVM("txtConfig", 2352));
        memset(config + 40, 0, 4);
    }
};

TEST_F(TXT, NeedsItsNeighbours) {
    EXPECT_TRUE(PowerOn("", false));
    EXPECT_FALSE(PowerOn(kSMX, false));
    EXPECT_FALSE(PowerOn(kSMX));
    EXPECT_FALSE(PowerOn(kSMX + "vtpm.present = TRUE\nvpmc.enable = TRUE\n"));
    EXPECT_TRUE(PowerOn(kSMX + "vtpm.present = TRUE\n"));
}

TEST_F(TXT, PagesAndCommands) {
    ASSERT_TRUE(PowerOn(kSMX + "vtpm.present = TRUE\n"));
    EXPECT_EQ(Read(kPublic + 0x110, 4), 0xB0028086u);
    EXPECT_EQ(Read(kPrivate + 0x110, 4), 0u);
    Write(kPrivate + 0x380, 8, 1);
    OpenPrivate();
    EXPECT_EQ(Read(kPrivate + 0x110, 4), 0xB0028086u);
    Write(kPublic + 0x380, 8, 1);
    EXPECT_EQ(Read(kPublic, 8), 0u);
    Write(kPrivate + 0x380, 8, 1);
    EXPECT_EQ(Read(kPublic, 8), 0x8000u);

    Write(kPublic + 0x330, 4, 0x8000003A);
    EXPECT_EQ(TXT_GetProtectedRange(), 0x80000030u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("physMemDmaExtEnabled"), PHYSMEM_DMA_PROTECTED);
    Write(kPublic + 0x330, 4, 0x70000001);
    Write(kPublic + 0x330, 4, 0x80000030);
    EXPECT_EQ(TXT_GetProtectedRange(), 0x70000001u);

    Write(kPrivate + 0x8F4, 8, UINT64_MAX);
    EXPECT_EQ(Read(kPublic + 0x8F4, 8), 0xFFFFFFFFu);

    hardResets = 0;
    Write(kPrivate + 0x38, 1, 1);
    Write(kPrivate + 0x38, 1, 1);
    EXPECT_EQ(hardResets, 1);

    TestCheckpoint saved;
    ASSERT_EQ(saved.Save("txt"), CHECKPOINT_DONE);
    Device_Lookup("txt")->ops->reset(nullptr);
    EXPECT_EQ(TXT_GetProtectedRange(), 0u);
    EXPECT_EQ(Read(kPrivate + 0x110, 4), 0u);
    ASSERT_EQ(saved.Restore("txt"), CHECKPOINT_DONE);
    EXPECT_EQ(TXT_GetProtectedRange(), 0x70000001u);
    Write(kPrivate + 0x48, 1, 1);
    EXPECT_EQ(Read(kPrivate + 0x110, 4), 0u);
}

}  // namespace
