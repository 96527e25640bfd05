// Memory for enclaves (SGX): pages that the host's driver reserves for the guest.
//
// The firmware chooses where the guest sees them, through a few registers in the extended
// configuration space, and commits its choice once. A host without such a driver, or a guest whose
// CPUID hides SGX, has none of this.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <array>
#include <charconv>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include "devices/chipset/extCfg.h"
#include "lib/config/configDB.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/vmOvhd.h"
#include "vmcore/sharedArea.h"
#include "vmcore/st.h"

namespace {

// ---- The host's driver -------------------------------------------------------------------------

constexpr const char* kDriver = "/dev/zrvsgx";
enum DriverRequest : unsigned long {
    DRIVER_RESERVE_PAGES = 0x80087802,  // the argument: how many
    DRIVER_GET_PAGE = 0xC0087800,       // u64 out: its physical address
    DRIVER_INVALIDATE = 0x7801,
};

// ---- Registers ---------------------------------------------------------------------------------

constexpr uint32_t kRegistersOffset = 0x508;  // in the extended configuration space

// The guest reads this record byte by byte at these offsets, so its layout is an interface: base
// at 0, size at 8, limit at 16, locked at 24. Only base and locked react to writes.
struct [[gnu::packed]] EPCRegisters {
    uint64_t base;
    uint64_t size;
    uint64_t limit;  // 0 until the firmware has committed the base
    uint8_t locked;  // a write commits it
};
constexpr uint32_t kLocked = offsetof(EPCRegisters, locked);
static_assert(kLocked == 24 && sizeof(EPCRegisters) == 25);

// Both the base and the size must be multiples of this; with 4 KB pages it is 512 pages.
constexpr uint64_t kGranule = 2 << 20;
constexpr uint32_t kMaxMB = 128;
constexpr uint32_t kMaxPages = (kMaxMB << 20) / kPageSize;
constexpr uint32_t kMapPriority = PHYSMEM_PRIORITY_DEVICE;

// Set by SGXEarly, read when the device powers on and at each reset, and cleared by
// SGXEarly_PowerOff.
uint32_t numPages;  // of the machine; 0: it has no such memory

struct EPC : Device {
    explicit EPC(const DeviceOps* deviceOps) : Device("EPC", deviceOps) {}
    ~EPC() override {
        // Also serves a power-on that fails halfway: the unique_ptr in SGX_PowerOn destroys the
        // device and so closes the driver.
        if (driver != -1) {
            close(driver);
        }
    }

    EPCRegisters registers = {};
    // Kept apart from registers.base, which the firmware may still be changing. CPUID gets this
    // one, 0 until the commit.
    uint64_t committedBase = 0;
    uint32_t region = kPhysMemNoRegion;
    // 0 while the guest doesn't see the memory.
    uint32_t mapping = 0;
    uint8_t updateCPUID = 0;  // index of SGX_UpdateCPUID
    int driver = -1;
    ExtCfgRegionPtr window;
};
// Set once SGX_PowerOn has succeeded and null again from power-off on. The callbacks reach the
// device through it.
EPC* epc = nullptr;

// The guest's CPUID tells where the memory is.
void SGX_UpdateCPUID(const void*) {
    // The update is posted, not called directly, so it has to cope with a device that is gone.
    if (epc != nullptr) {
        CPUID_SetSGXEPC(epc->committedBase, epc->registers.size);
    }
}

uint32_t SGX_RegRead(void*, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(epc->registers, offset, length, buffer);
}

// Maps the memory where the firmware asked and closes the registers. A base is accepted only if it
// is aligned to 2 MB, lies in a valid range, and comes from VCPU 0 in ring 0 with nothing mapped
// yet.
void Commit() {
    EPCRegisters& registers = epc->registers;
    if (registers.base % kGranule != 0 || QEV_GetCurrentVCPU() != 0 || !VC_IsCPL0() ||
        epc->mapping != 0 || !PhysMem_IsValidRange(registers.base, registers.size)) {
        return;  // the firmware may try another base
    }
    epc->mapping = PhysMem_MapRegion(epc->region, registers.base >> kPageShift, kMapPriority);
    epc->committedBase = registers.base;
    // The last byte, not the one after it: 32 MB at 0x80000000 give the limit 0x81FFFFFF.
    registers.limit = registers.base + registers.size - 1;
    registers.locked = 1;
    // Comes after the fields are set, since the callback reads them from epc.
    ST_Post(epc->updateCPUID, nullptr, 0, 0);
}

uint32_t SGX_RegWrite(void*, uint32_t offset, uint32_t length, void* buffer) {
    EPCRegisters& registers = epc->registers;
    // After the commit every write is dropped until a reset. The full length is returned all the
    // same, so the guest learns the outcome only by reading the registers.
    if (registers.locked != 0) {
        return length;
    }
    // A write must lie wholly within the base. Four bytes at offset 4 set its upper half; four at
    // offset 6 would reach into size and are ignored.
    if (offset + length <= sizeof registers.base) {
        memcpy(reinterpret_cast<uint8_t*>(&registers) + offset, buffer, length);
    } else if (offset == kLocked && length == 1) {
        // The value written doesn't matter; any one-byte write here asks for the commit.
        Commit();
    }
    return length;
}

// ---- The device --------------------------------------------------------------------------------

void Unmap() {
    if (epc->mapping != 0) {
        // The handle is cleared in the same step, so a second call does nothing and Commit may map
        // again.
        PhysMem_UnmapRegion(std::exchange(epc->mapping, 0));
    }
}

void SGX_Reset(Device*) {
    // The guest must lose sight of the pages before the driver invalidates them.
    Unmap();
    // The restarted guest needs pages that no earlier enclave still occupies, so there is no going
    // on without this.
    if (ioctl(epc->driver, DRIVER_INVALIDATE) < 0) {
        Panic("Failed to invalidate virtual EPC on VM reset");
    }
    // Base, limit and locked become zero, which lets the firmware commit anew; the size stays that
    // of the machine.
    epc->registers = {.size = uint64_t{numPages} << kPageShift};
    epc->committedBase = 0;
    ST_Post(epc->updateCPUID, nullptr, 0, 0);
}

void SGX_PowerOff(Device* device) {
    // Unmap works through epc, so it must come before the pointer is cleared.
    Unmap();
    epc = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = SGX_PowerOff, .reset = SGX_Reset};

// What enclaves hold can't be read, so it can't be saved either.
bool SGX_CheckpointPrecheck(CheckpointOperation operation) {
    // This setting lifts the refusal for every operation below.
    if (ConfigDB_GetBool(false, "sgx.allowSuspend")) {
        return true;
    }
    switch (operation) {
        case CHECKPOINT_OPERATION_SUSPEND:
            Msg_AppendFormatted(
                "@&!*@*@(msg.sgx.noSuspend)A virtual machine with SGX enabled cannot be "
                "suspended.");
            return false;
        case CHECKPOINT_OPERATION_SNAPSHOT:
            Msg_AppendFormatted(
                "@&!*@*@(msg.sgx.noSnapshot)A snapshot of this virtual machine cannot be taken "
                "because SGX is enabled.");
            return false;
        case CHECKPOINT_OPERATION_MIGRATION:
            Msg_AppendFormatted(
                "@&!*@*@(msg.sgx.noMigration)Skelp, Storage Skelp and Fault Tolerance cannot be "
                "used for a virtual machine with SGX enabled.");
            return false;
        default:  // nothing is saved
            return true;
    }
}

// The process can't touch the pages; only their addresses are known.
uint8_t* SGX_EPCAccess(const PhysMemMapRecord&, void*) {
    // Any access by the process itself gets the error address instead of memory.
    return PhysMem_ErrorAddress(PHYSMEM_ERROR_MMIO);
}

int32_t SGX_GetEPCPage(bool unlock, uint64_t, uint32_t, uint64_t* mpn, void*) {
    uint64_t address = 0;
    // Unlocking has nothing to undo, as the pages stay reserved with the driver. The page asked
    // for isn't passed on: the driver answers with an address of its own choice.
    if (!unlock) {
        if (ioctl(epc->driver, DRIVER_GET_PAGE, &address) < 0) {
            return kPhysMemPageNoMemory;
        }
        *mpn = address >> kPageShift;
    }
    return kPhysMemPageDone;
}

// ---- Launch control: whose enclaves may start others -------------------------------------------

enum LaunchControl : uint32_t { LAUNCH_NONE = 0, LAUNCH_LOCKED = 1, LAUNCH_UNLOCKED = 2 };

using KeyHash = std::array<uint64_t, 4>;
// Of Intel's own launch enclave: what the processor begins with.
constexpr KeyHash kIntelKeyHash = {0xA6053E051270B7AC, 0x6CFBE8BA8B3B413D, 0xC4916D99F2B3735D,
                                   0xD4F8C05909F9BB3B};

// 64 hexadecimal digits give the 32 bytes in their order.
bool ParseKeyHash(const std::string& text, KeyHash* hash) {
    constexpr size_t kDigits = 16;
    // Exactly 64 characters, with no prefix or spaces. On failure part of the hash may already be
    // overwritten, so the caller must not use it.
    if (text.size() != kDigits * hash->size()) {
        return false;
    }
    // Each 16 digits are read as one number and then byte-swapped: "0123456789abcdef" becomes
    // 0xefcdab8967452301, which lies in memory as the bytes 01, 23, 45 and so on.
    for (size_t i = 0; i < hash->size(); i++) {
        const char* const digits = &text[i * kDigits];
        uint64_t word = 0;
        // from_chars stops at the first character that isn't a hexadecimal digit, so it must have
        // reached the end of the 16.
        if (std::from_chars(digits, digits + kDigits, word, 16).ptr != digits + kDigits) {
            return false;
        }
        (*hash)[i] = __builtin_bswap64(word);
    }
    return true;
}

// Settles the guest's mode and key hash in the shared area. False stops the power-on, after a
// message has been posted.
bool ConfigureLaunchControl() {
    constexpr const char* kMode = "sgx.flc.mode";
    auto* const guestMode = SharedArea_GetPerVM<uint32_t>("guestFLCMode");
    auto* const keyHash = SharedArea_GetPerVM<KeyHash>("sgxLePubKeyHash");
    const uint32_t hostMode = *SharedArea_GetPerVM<uint32_t>("hostFLCMode");
    *guestMode = static_cast<uint32_t>(ConfigDB_GetInt32(LAUNCH_NONE, kMode));
    // The cast to unsigned lets one comparison catch negative values too: -1 becomes 4294967295.
    if (*guestMode > LAUNCH_UNLOCKED) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.sgx.flc.invalidMode)The provided mode for SGX Launch "
                          "Control Configuration is invalid. The virtual machine will now power "
                          "off.");
        return false;
    }
    // Only an unlocked host leaves a choice. Otherwise the guest takes the host's mode, and
    // setting one at all is an error, even if it is the same.
    if (hostMode != LAUNCH_UNLOCKED) {
        if (!ConfigDB_NotSet(kMode)) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.sgx.flc.modeNotAllowed)SGX Launch Control "
                              "Configuration mode is not configurable for this virtual machine "
                              "when SGX Launch Control Configuration is locked or disabled for "
                              "the host.");
            return false;
        }
        *guestMode = hostMode;
        return true;
    }
    *keyHash = kIntelKeyHash;
    // A locked guest can't change the hash itself, so the configuration must supply a complete
    // one. In the other modes Intel's stays as the starting value.
    if (*guestMode == LAUNCH_LOCKED &&
        !ParseKeyHash(ConfigDB_GetString("", "sgx.flc.lePubKeyHash").value_or(""), keyHash)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.sgx.flc.noPubKeyHash)The provided mode for SGX Launch "
                          "Control Configuration is Locked but public key hash in config file is "
                          "missing or incomplete. The virtual machine will now power off.");
        return false;
    }
    return true;
}

// ---- Power-on ----------------------------------------------------------------------------------

bool SGXEarly() {
    const VMOvhdAnswer answer = VMOvhd_Eval("(get-epc-size)", VMOvhdMessages::Drop);
    // An answer that isn't an integer counts as no memory.
    const int64_t pages = answer.IsInt() ? Scheme_GetInt(answer.value) : 0;
    if (pages > kMaxPages) {
        Log("EPC size exceeds maximum allowed of %u MB\n", kMaxMB);
        return false;
    }
    // With 4 KB pages, 1024 pages pass as 4 MB, while 1000 are refused.
    if (pages % (kGranule / kPageSize) != 0) {
        Log("EPC size is not a multiple of 2 MB\n");
        return false;
    }
    numPages = static_cast<uint32_t>(pages);
    // Having no memory is not an error. The warning appears only if the configuration asked for
    // SGX, and the power-on goes on.
    if (numPages == 0 &&
        (ConfigDB_GetBool(false, "sgx.enabled") || ConfigDB_GetInt32(0, "sgx.epcSize") > 0)) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.sgx.leftOut)The virtual machine runs without SGX. That needs "
            "a host whose processor and kernel have it, and the size of the protected "
            "memory in MB in \"sgx.epcSize\".\n");
    }
    return true;
}

void SGXEarly_PowerOff(Device*) { numPages = 0; }

// Leaves an opened driver in the device on failure; the device's destructor closes it.
bool ReservePages(EPC* device) {
    device->driver = File_OpenPrivileged(kDriver, O_RDWR | O_CLOEXEC);
    if (device->driver == -1) {
        Log("Failed to open %s\n", kDriver);
        return false;
    }
    // The count itself is the argument, not a pointer to it.
    if (ioctl(device->driver, DRIVER_RESERVE_PAGES, static_cast<unsigned long>(numPages)) < 0) {
        Log("Could not reserve %u EPC pages: not enough memory\n", numPages);
        return false;
    }
    // Reached when the guest's CPUID shows SGX but SGXEarly found no memory for it.
    if (numPages == 0) {
        Log("The virtual EPC cannot have zero pages.\n");
        return false;
    }
    return true;
}

bool SGX_PowerOn() {
    if (!CPUID_Has(CPUID_GetGuest(), CPUID_SGX)) {
        // Without SGX in its CPUID the guest gets no device. That is fine only if no memory was
        // set aside either; otherwise the power-on fails.
        return numPages == 0;
    }
    // The base is chosen by firmware through the registers above, and this device relies on EFI
    // for that.
    if (Firmware_IsBIOS()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.sgx.requiresEFI)SGX is enabled for this virtual machine but "
                          "EFI firmware is not in use. Enable EFI to use SGX. The virtual machine "
                          "will now power off.");
        return false;
    }
    if (Checkpoint_IsRestoring()) {
        Log("ERROR: Cannot restore a VM that has SGX enabled.\n");
        return false;
    }
    // Held by the unique_ptr until every step that can fail is done, so each early return frees
    // it.
    auto device = std::make_unique<EPC>(&kDeviceOps);
    if (!ReservePages(device.get()) || !ConfigureLaunchControl()) {
        return false;
    }
    device->lock = Device_GetDefaultLock();
    device->registers.size = uint64_t{numPages} << kPageShift;
    // The region has no memory of the process behind it: one callback refuses access and the other
    // asks the driver for pages.
    device->region = PhysMem_CreateCustomRegion(
        numPages, PHYSMEM_REGION_EPC | PHYSMEM_REGION_NO_VM_LOCK, "EPC",
        {.map = SGX_EPCAccess, .lockPage = SGX_GetEPCPage}, nullptr, OvhdUser_EPC);
    device->window.reset(ExtCfgDevice_RegisterRegion("EPC", kRegistersOffset, sizeof(EPCRegisters),
                                                     SGX_RegRead, SGX_RegWrite, nullptr));
    if (device->region == kPhysMemNoRegion || device->window == nullptr) {
        return false;
    }
    device->updateCPUID = ST_RegisterCallback(SGX_UpdateCPUID);
    Checkpoint_AddStunNotifier(SGX_CheckpointPrecheck);
    // Ownership passes from the unique_ptr to the registered device. The register handlers and the
    // page callback use epc, so it must be set before the guest runs.
    epc = device.release();
    Device_Register(epc);
    *SharedArea_GetPerVM<uint8_t>("isSGXEnabled") = 1;
    return true;
}

}  // namespace

// Has to run before the row below, which relies on numPages.
POWERON_ROW(27, "SGXEarly", SGXEarly, SGXEarly_PowerOff);
// Needs no power-off of its own, since the device's powerOff operation does that work.
POWERON_ROW(156, "SGX", SGX_PowerOn, nullptr);
