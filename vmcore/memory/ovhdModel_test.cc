// The overhead model, asked as at power-on, and the accounts that it fills.
#include "vmcore/memory/ovhdModel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>

#include "lib/config/configDB.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/host/hostMemory.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/scheme/schemeInt.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/vmOvhd.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmmon/device.h"

using testing::HasSubstr;

namespace {

// Powers on the overhead model for an empty configuration and compares its answers with page
// counts worked out by hand. The fixture sets up the dictionaries, the current VM and both modules
// for each test; tests then change settings and ask again, either with Scheme expressions through
// Ask() and Itemize() or through the public functions. The variables here feed the three functions
// at the end of the file, through which a test decides what host and processor the model finds.
CheckpointMode mode;
bool isSoftware;
// In megabytes, so 1 << 20 is 1 TiB. HostMemory_Get() shifts it by another 20 bits to get bytes.
uint64_t hostMB = 1 << 20;

class OvhdModelTest : public testing::Test {
  protected:
    OvhdModelTest() {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        theCurrentVM = &vm_;
        EXPECT_TRUE(PowerOnModule("VMOvhd"));
        EXPECT_TRUE(PowerOnModule("OvhdMem"));
    }
    ~OvhdModelTest() override {
        // The devices are powered off while the VM and the configuration still exist; both go only
        // afterwards.
        PowerOnModule("VMOvhdLate");
        DevicesPowerOffAll();
        theCurrentVM = nullptr;
        ConfigDB_Exit();
        mode = CHECKPOINT_MODE_IDLE;
    }

    // Pages of each category, as the model has them now.
    static std::map<int64_t, int64_t> Itemize() {
        std::map<int64_t, int64_t> pages;
        const VMOvhdAnswer answer =
            VMOvhd_Eval("(get-itemized-qev-overheads #f)", VMOvhdMessages::Drop);
        EXPECT_TRUE(answer.value) << capturedLog;
        // The answer is a list of lists that each begin with a category and its pages. The walk
        // ends at the first tail that isn't a pair; after a failed evaluation it doesn't start,
        // and the map stays empty.
        for (SchemeValue list = answer.value; answer.value && Scheme_IsPair(list);
             list = Scheme_GetSecond(list)) {
            const SchemeValue item = Scheme_GetFirst(list);
            pages[Scheme_GetInt(Scheme_GetFirst(item))] =
                Scheme_GetInt(Scheme_GetFirst(Scheme_GetSecond(item)));
        }
        return pages;
    }

    // For expressions that must give an integer. Anything else fails the test and yields -1, so
    // the value is read only after its type is known.
    static int64_t Ask(const char* expression) {
        const VMOvhdAnswer answer = VMOvhd_Eval(expression, VMOvhdMessages::Drop);
        EXPECT_TRUE(answer.IsInt()) << expression << capturedLog;
        return answer.IsInt() ? Scheme_GetInt(answer.value) : -1;
    }

    VM vm_;
};

// The expected kinds, written down independently of the model. The order of the tests matters: 134
// and 135 also lie between 105 and 153 and are Static only because that test comes before the one
// for Heap. What no test claims, such as 75, is ProcessLocked.
constexpr OvhdMemKind KindOf(int category) {
    constexpr int kDevice[] = {58, 59, 60, 61, 63, 64, 66, 67, 68, 69, 70, 71,  72,
                               73, 77, 78, 79, 80, 81, 82, 83, 84, 85, 93, 102, 104};
    for (int device : kDevice) {
        if (category == device) {
            return OvhdMemKind::DeviceLocked;
        }
    }
    const auto between = [category](int first, int last) {
        return category >= first && category <= last;
    };
    return between(0, 43)                         ? OvhdMemKind::Monitor
           : category == 86                       ? OvhdMemKind::GuestMemory
           : between(154, 155)                    ? OvhdMemKind::Text
           : between(134, 135) || category == 156 ? OvhdMemKind::Static
           : between(46, 50) || category == 74 || category == 101 || between(105, 153)
               ? OvhdMemKind::Heap
               : OvhdMemKind::ProcessLocked;
}

TEST_F(OvhdModelTest, AdmitsEveryCategory) {
    ConfigDB_SetInt32(4, "numVCPUs");
    ConfigDB_SetInt32(1024, "memsize");
    ASSERT_TRUE(OvhdMem_PowerOn());
    int count = 0;
    OvhdMem_ForEachCategory(UINT32_MAX, [&count](int index, const OvhdMemCategory& category) {
        EXPECT_EQ(category.kind, KindOf(index)) << category.name;
        EXPECT_EQ(category.reserved, category.maxReserved) << category.name;
        count++;
    });
    EXPECT_EQ(count, 157);
    // In pages of 4 KiB, 256 to the megabyte. The 1024 MB set above make 1024 * 256 = 262144 pages
    // for category 86, and the factor 4 in the first rows is the number of virtual CPUs.
    static const struct {
        int category;
        uint32_t pages;
    } kCases[] = {{0, 4 * 98},  {4, 1},          {5, 4 * 2},      {6, 4 * 24},  {7, 4 * 513},
                  {86, 262144}, {94, 0},         {95, 0},         {103, 0},     {134, 10240},
                  {135, 3584},  {136, 34 * 256}, {154, 28 * 256}, {155, 15360}, {156, 71 * 512}};
    for (const auto& c : kCases) {
        EXPECT_EQ(OvhdMem_GetPagesReserved(c.category), c.pages) << c.category;
    }
    OvhdMemTotals sums;
    // 0 stands for the machine's own memory size, so the sums must match the accounts just filled,
    // but for 5 * 256 = 1280 nonpaged pages, or 5 MB, that only the model's sum contains.
    ASSERT_TRUE(OvhdModel_GetOverheads(0, &sums));
    const OvhdMemTotals totals = OvhdMem_Totals(OvhdMemReservation::Current);
    EXPECT_EQ(sums.paged, totals.paged);
    EXPECT_EQ(sums.nonpaged, totals.nonpaged + 5 * 256);
    EXPECT_EQ(sums.anonymous, totals.anonymous);
}

// Compiled code takes a share of the guest's memory, as far as the processors can use it and the
// host has room, and more for each of them.
TEST_F(OvhdModelTest, ReckonsWithTheSoftwareProcessor) {
    // The expected pages are megabytes times 256, with 57 MB for each virtual CPU. The second row
    // gives 16 * 9 + 8 * 57 = 600 MB, or 153600 pages. On the host with 960 MB, the guest of 1024
    // MB gets 6 * 9 MB where the one of 512 MB gets 16 * 9, because it leaves less room.
    static const struct {
        uint64_t hostMB;
        int32_t memoryMB;
        int32_t vcpus;
        int64_t pages;
    } kCases[] = {{1 << 20, 64, 1, (12 * 9 + 57) * 256},
                  {1 << 20, 512, 8, (16 * 9 + 8 * 57) * 256},
                  {1 << 20, 65536, 2, (2 * 15 * 9 + 2 * 57) * 256},
                  {1500, 1024, 2, (2 * 15 * 9 + 2 * 57) * 256},
                  {960, 512, 2, (16 * 9 + 2 * 57) * 256},
                  {960, 1024, 2, (6 * 9 + 2 * 57) * 256},
                  {480, 256, 1, (8 * 9 + 57) * 256},
                  {480, 1024, 1, (2 * 9 + 57) * 256}};
    for (const auto& c : kCases) {
        hostMB = c.hostMB;
        // The flag is set only around the module's power-on and is false again when Itemize()
        // asks, so the model has to learn the kind of processor while it loads.
        isSoftware = true;
        ASSERT_TRUE(PowerOnModule("VMOvhd"));
        isSoftware = false;
        ConfigDB_SetInt32(c.memoryMB, "memsize");
        ConfigDB_SetInt32(c.vcpus, "numVCPUs");
        EXPECT_EQ(Itemize()[7], c.pages) << c.hostMB << " " << c.memoryMB;
    }
}

TEST_F(OvhdModelTest, AnswersForOtherMemorySizes) {
    ConfigDB_SetInt32(4096, "memsize");
    // The machine is configured with 4096 MB, but the question is put for 262144 pages, so the
    // model must see 262144 / 256 = 1024 MB as its memory size.
    const VMOvhdAnswer answer =
        VMOvhd_EvalEx("(vmconfig-getlong 32 \"MemSize\")", VMOvhdMessages::Drop, 262144);
    ASSERT_TRUE(answer.IsInt());
    EXPECT_EQ(Scheme_GetInt(answer.value), 1024);

    OvhdMemTotals small;
    OvhdMemTotals large;
    ASSERT_TRUE(OvhdModel_GetOverheads(262144, &small));
    ASSERT_TRUE(OvhdModel_GetOverheads(0, &large));
    EXPECT_LT(small.nonpaged, large.nonpaged);
    EXPECT_LT(small.anonymous, large.anonymous);

    ConfigDB_SetInt32(100, "sched.mem.qevMin");
    ASSERT_TRUE(OvhdModel_GetOverheads(0, &large));
    // 26880 pages are 105 * 256: the 100 MB of the setting and 5 MB more.
    EXPECT_EQ(large.nonpaged, 26880u);
}

TEST_F(OvhdModelTest, FollowsTheConfiguration) {
    static const struct {
        const char* key;
        const char* value;
        int category;
    } kCases[] = {
        {"ethernet0.present", "TRUE", 61},
        {"nvme1.present", "TRUE", 37},
        {"sata0.present", "TRUE", 71},
        {"scsi0.present", "TRUE", 34},
        {"pciPassthru3.present", "TRUE", 66},
        {"vhv.enable", "TRUE", 16},
        {"vprobe.enable", "TRUE", 42},
        {"firmware", "efi", 70},
        {"guestOS", "darwin13-64", 73},
        {"mks.enable3d", "TRUE", 140},
        {"vcpu.hotadd", "TRUE", 156},
        {"ftcpt.enabled", "TRUE", 100},
        {"gphys.quota.traced", "1000", 25},
        {"mks.enableHardwareVideo", "TRUE", 149},
        {"pciPassthru.use64bitMMIO", "TRUE", 26},
    };
    ConfigDB_SetInt32(16, "virtualHW.version");
    const std::map<int64_t, int64_t> plain = Itemize();
    // Three fewer than the 157 categories of the accounts: the itemized answer doesn't list them
    // all.
    EXPECT_EQ(plain.size(), 154u);
    for (const auto& c : kCases) {
        // Each key is set alone and unset again, so the growth over `plain` comes from that key.
        // The call to at() throws for a category that isn't listed, so each one here must be
        // itemized even without its device.
        EXPECT_TRUE(ConfigDB_SetAnyEx(ConfigLayer::Config, c.value, c.key));
        EXPECT_GT(Itemize()[c.category], plain.at(c.category)) << c.key;
        ConfigDB_Unset("%s", c.key);
    }
    // SCSI adapters are of one kind each.
    ConfigDB_SetBool(true, "scsi2.present");
    ConfigDB_SetString("pvscsi", "scsi2.virtualDev");
    std::map<int64_t, int64_t> pages = Itemize();
    EXPECT_GT(pages[67], 0);
    EXPECT_EQ(pages[34], 0);
    EXPECT_EQ(pages[64], 0);
}

TEST_F(OvhdModelTest, SizesVideoMemory) {
    EXPECT_EQ(Ask("(svga-get-fb-size-in-bytes #f 0 #t #f #f 268435456)"), 0x8000000);
    EXPECT_EQ(Ask("(svga-get-fb-size-in-bytes #f 20484 #t #f #f 268435456)"), 0x1000000);
    EXPECT_EQ(Ask("(svga-get-fb-size-in-bytes #f 0 #t #t #f 268435456)"), 0x400000);
    ConfigDB_SetBool(false, "svga.autodetect");
    // One byte more than 32 MB. The answer of 0x2000000 shows that an uneven size is rounded down.
    ConfigDB_SetInt32(0x2000001, "svga.vramSize");
    EXPECT_EQ(Ask("(svga-get-fb-size-in-bytes #f 0 #t #f #f 268435456)"), 0x2000000);
    ConfigDB_SetInt32(13, "virtualHW.version");
    // A driver with surfaces of its own takes nothing from the next boot loader.
    ConfigDB_SetBool(true, "svga.guestBackedPrimaryAware");
    EXPECT_EQ(Ask("(svga-get-fb-size-in-bytes #f 0 #t #f #f 268435456)"), 0x2000000);
    EXPECT_EQ(Ask("(svga-get-primary-size-in-bytes #f 0 #t #f #f 268435456)"), 0x2000000);
    // 6 MB. With #t as their first argument, both questions answer with this size instead of the
    // 32 MB that come from the settings above.
    ConfigDB_SetInt32(0x600000, "skelp.checkpointFBSize");
    EXPECT_EQ(Ask("(svga-get-fb-size-in-bytes #t 0 #t #f #f 268435456)"), 0x600000);
    EXPECT_EQ(Ask("(svga-get-primary-size-in-bytes #t 0 #t #f #f 268435456)"), 0x600000);
    EXPECT_EQ(Ask("(get-epc-size)"), 0);
}

TEST_F(OvhdModelTest, SeesDevicesSettings) {
    // Only the addresses of these are used, as the keys that tell the devices apart.
    int disks[3];
    const auto add = [&disks](int disk, const char* filters) {
        OvhdMem_AddDiskConfig(&disks[disk],
                              {{"label", "scsi0:0"},
                               {"capacityMB", "0x10"},
                               {"bad", "12abc"},
                               {"ddb.iofilters", filters}},
                              OvhdMemEffect::Now);
    };
    EXPECT_EQ(Itemize()[74], 0);
    add(0, "first, second");
    add(1, "");
    add(2, "first");
    // The setting was added as "0x10": numbers with a hexadecimal prefix are understood.
    EXPECT_EQ(OvhdMem_ConfigGetInt64(0, "#disk0.capacityMB"), 16);
    capturedLog.clear();
    // A value with trailing letters counts as bad as a whole: the caller gets its default, not 12,
    // and the log names the key.
    EXPECT_EQ(OvhdMem_ConfigGetInt32(7, "#disk0.bad"), 7);
    EXPECT_EQ(capturedLog, "Bad int32 value: 12abc for key: #disk0.bad\n");
    EXPECT_EQ(OvhdMem_ConfigGetString(nullptr, "#disk3.label"), std::nullopt);
    EXPECT_TRUE(OvhdMem_ConfigNotSet("#disk3.label"));
    // Two disks with filters
    EXPECT_EQ(Itemize()[74], (2 * 0x3a00 + 4095) / 4096);
    // Two disks need 2 * 13824 = 27648 bytes, which round up to 7 pages. Rounded one by one they
    // would make 8, so the bytes are added up first. The disk with two filters counts like the one
    // with a single filter, and the empty string counts as none.
    EXPECT_EQ(Itemize()[75], (2 * 0x3600 + 4095) / 4096);
    OvhdMem_RemoveDiskConfig(&disks[0]);
    EXPECT_EQ(Itemize()[74], (0x3a00 + 4095) / 4096);
    OvhdMem_RemoveDiskConfig(&disks[1]);
    OvhdMem_RemoveDiskConfig(&disks[2]);
    EXPECT_TRUE(OvhdMemGetFields().empty());
    EXPECT_EQ(Itemize()[74], 0);
}

// The largest machine stays far below the interpreter's limits.
TEST_F(OvhdModelTest, HasRoomForTheLargestMachine) {
    // The elements' addresses serve as device keys, so the vector must keep its size while the
    // disks are registered.
    std::vector<int> disks(200);
    for (int& disk : disks) {
        OvhdMem_AddDiskConfig(&disk, {{"label", "d"}, {"ddb.iofilters", "a,b,c"}},
                              OvhdMemEffect::Now);
    }
    ConfigDB_SetInt32(2048, "numVCPUs");
    ConfigDB_SetInt32(8372224, "memsize");
    ConfigDB_SetString("winXPPro-64", "guestOS");
    const VMOvhdAnswer answer = VMOvhd_Eval("(get-qev-overheads #f)", VMOvhdMessages::Drop);
    ASSERT_TRUE(answer.value) << capturedLog;
    // Both limits are for a single evaluation: the calls that the interpreter made and the size
    // that its arena reached.
    EXPECT_LT(answer.interp->calls, 20'000);
    EXPECT_LT(answer.interp->arena.Size(), 1'000'000u);
}

// Without the fixture neither module is powered on, and both functions have to report that instead
// of giving numbers.
TEST(OvhdModel, HasNoAnswerWithoutItsModule) {
    EXPECT_FALSE(OvhdMem_PowerOn());
    OvhdMemTotals totals;
    EXPECT_FALSE(OvhdModel_GetOverheads(1000, &totals));
}

}  // namespace

CheckpointMode Checkpoint_GetMode() { return mode; }
bool VMMonDevice_IsSoftware() { return isSoftware; }
HostMemory HostMemory_Get() { return {.ramBytes = hostMB << 20}; }
