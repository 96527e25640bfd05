#include "devices/firmware/backdoorInfo.h"

#include <cstring>
#include <optional>
#include <string>

#include "devices/firmware/backdoor.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/user/msg.h"
#include "qev/calls/pci.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorControl.h"
#include "vmcore/time/timeTracker.h"

namespace {

// The answer of a command that has none.
uint32_t KeepEAX() { return VC_GetReg32(VCPU_RAX); }

// ---- The product and the machine ---------------------------------------------------------------

uint32_t GetVersion(void*) {
    constexpr uint32_t kProtocolVersion = 6;
    constexpr uint32_t kBareMetalProduct = 2;
    constexpr uint32_t kHostedProduct = 4;
    VC_SetReg32(VCPU_RBX, kBackdoorMagic);
    VC_SetReg32(VCPU_RCX, ConfigDB_GetBool(false, "backdoor.productIsZUL") ? kBareMetalProduct
                                                                           : kHostedProduct);
    return kProtocolVersion;
}

// Drivers only ask whether the machine is of version 4 at least, where network adapters can morph.
uint32_t GetHWVersion(void*) { return HWVersionQEV_ConfigGetBool("ethernet.morphNICs") ? 4 : 3; }

uint32_t GetUUID(void*) {
    const UUID uuid = UUIDQEV_GetValidBiosUUID().value_or(UUID{});
    Log("BIOS-UUID is %s\n", UUID_FormatSpaced(uuid).c_str());
    const uint8_t* bytes = uuid.data();
    for (const int reg : {VCPU_RAX, VCPU_RBX, VCPU_RCX, VCPU_RDX}) {
        VC_SetReg32(reg, LoadLittleEndian<uint32_t>(bytes));
        bytes += sizeof(uint32_t);
    }
    return KeepEAX();
}

uint32_t IsACPIDisabled(void*) {
    return !GuestOS_ConfigGetBool("acpi.present") ||
           (theCurrentVM->numVCPUs > 1 && !ConfigDB_GetBool(true, "acpi.present-SMP"));
}

uint32_t IsGuestDarwin(void*) {
    return GuestOS_IsDarwin(GuestOS_GetId()) ? 1 : kBackdoorUnavailable;
}

// BX is the room at EDI. EBX gets the room that is needed, and the result is what was written.
uint32_t GetHWModel(void*) {
    const auto room = static_cast<uint16_t>(VC_GetReg32(VCPU_RBX));
    const std::optional<std::string> model = ConfigDB_GetString(nullptr, "hw.model");
    const uint32_t length =
        model && model->size() < UINT16_MAX ? static_cast<uint32_t>(model->size()) + 1 : 0;
    VC_SetReg32(VCPU_RBX, length);
    if (length == 0 || length > room) {
        return 0;
    }
    PhysMem_Write(VC_GetReg32(VCPU_RDI), model->c_str(), length, 0, PHYSMEM_REQUESTER_CPU);
    return length;
}

uint32_t GetX2APIC(void*) { return CPUID_X2APICHandoff() ? 1 : kBackdoorUnavailable; }

uint32_t GetPCIBar(void*) {
    if (!ConfigDB_GetBool(false, "pciPassthru.useActualBases")) {
        return kBackdoorUnavailable;
    }
    const std::optional<uint64_t> base = PCIPassthru_GetActualBAR(VC_GetReg32(VCPU_RBX));
    if (!base) {
        return kBackdoorUnavailable;
    }
    VC_SetReg32(VCPU_RBX, static_cast<uint32_t>(*base >> 32));
    return static_cast<uint32_t>(*base);
}

// ---- The calling processor ---------------------------------------------------------------------

uint32_t AnswerPair(uint32_t eax, uint32_t ecx) {
    VC_SetReg32(VCPU_RBX, kBackdoorMagic);
    VC_SetReg32(VCPU_RAX, eax);
    VC_SetReg32(VCPU_RCX, ecx);
    return eax;
}

uint32_t AnswerTable(const VCPUDescriptorTable* table) {
    return AnswerPair(static_cast<uint32_t>(table->base), table->limit);
}
uint32_t GetIDTR(void*) { return AnswerTable(VC_GetIDTR()); }
uint32_t GetGDTR(void*) { return AnswerTable(VC_GetGDTR()); }

uint32_t GetLDTRAndTR(void*) {
    return AnswerPair(static_cast<uint16_t>(VC_GetSegSelector(VCPU_LDTR)),
                      static_cast<uint16_t>(VC_GetSegSelector(VCPU_TR)));
}

// ---- What the guest tells the user -------------------------------------------------------------

uint32_t ReportNoOS(void*) {
    Msg_AppendAndPost(MsgSeverity::Warning,
                      "@&!*@*@(msg.Backdoor.OsNotFound)No operating system was found. If you have "
                      "an operating system installation disc, you can insert the disc into the "
                      "system's CD-ROM drive and restart the virtual machine.\n");
    if (const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx()) {
        (void)Vmdb_Set(context.get(), "qev/gosInstalledStatus", "notFound");
    }
    return KeepEAX();
}

// The guest waits for the answer, but the main thread doesn't.
bool GoesOnWithManyCores() {
    static constexpr const char* kButtons[] = {"@&!*@*@(button.continue)Continue",
                                               "@&!*@*@(button.powerOff)Power Off", nullptr};
    constexpr unsigned kPowerOff = 1;
    const VUIGuestGoesOn mainThreadGoesOn;
    return MsgQuestion(
               kButtons, kPowerOff,
               "@&!*@*@(msg.bug328986)Your Mac OS guest might run unreliably with more than one "
               "virtual core. Zorvan recommends that you power off the virtual machine and set its "
               "number of virtual cores to one before powering it on again. If you continue, your "
               "guest might panic and you might lose data.") != kPowerOff;
}

uint32_t AskAboutDarwinMulticore(void*) {
    if (GuestOS_IsDarwin(GuestOS_GetId()) && !GoesOnWithManyCores()) {
        QEVRequestPowerOff();
    }
    return kBackdoorUnavailable;
}

uint32_t PutChar(void*) {
    Warning("%c", static_cast<char>(VC_GetReg32(VCPU_RBX)));
    return KeepEAX();
}

uint32_t Put12Chars(void*) {
    const uint32_t words[] = {VC_GetReg32(VCPU_RBX), VC_GetReg32(VCPU_RSI), VC_GetReg32(VCPU_RDI)};
    char text[sizeof words + 1] = {};
    memcpy(text, words, sizeof words);
    Warning("%s", text);
    return KeepEAX();
}

constexpr uint32_t kPrivileged = BACKDOOR_VM_LOCK;
constexpr uint32_t kAnyone = BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE;

struct Command {
    BackdoorCommandNumber number;
    const char* isolation;
    BackdoorHandler handler;
    uint32_t flags;
};
constexpr Command kCommands[] = {
    {BACKDOOR_CMD_GET_VERSION, "getVersionDisable", GetVersion, kAnyone},
    {BACKDOOR_CMD_MONITOR_CONTROL, "monitorControlDisable", MonitorControl_BackdoorCallback,
     kPrivileged | BACKDOOR_NESTED},
    {BACKDOOR_CMD_GET_HW_VERSION, "getHWVersionDisable", GetHWVersion, kAnyone},
    {BACKDOOR_CMD_OS_NOT_FOUND, "osNotFoundDisable", ReportNoOS, kPrivileged},
    {BACKDOOR_CMD_GET_UUID, "getUUIdDisable", GetUUID, kAnyone},
    {BACKDOOR_CMD_GET_IDTR, "rsvd0Disable", GetIDTR, kAnyone},
    {BACKDOOR_CMD_GET_GDTR, "rsvd1Disable", GetGDTR, kAnyone},
    {BACKDOOR_CMD_GET_LDTR_TR, "rsvd2Disable", GetLDTRAndTR, kAnyone},
    {BACKDOOR_CMD_IS_ACPI_DISABLED, "ACPIDisable", IsACPIDisabled, kAnyone},
    {BACKDOOR_CMD_LAZY_TIMER_EMULATION, "lazyTimerEmulationDisable",
     TimeTracker_BackdoorEnableLazyTimerEmulation, kAnyone},
    {BACKDOOR_CMD_IS_GUEST_DARWIN, "biosIsGOSDarwin", IsGuestDarwin, kAnyone},
    {BACKDOOR_CMD_ASK_DARWIN_MULTICORE, "bug328986Disable", AskAboutDarwinMulticore, kPrivileged},
    {BACKDOOR_CMD_GET_HW_MODEL, "getHwModelDisable", GetHWModel, kPrivileged},
    {BACKDOOR_CMD_GET_X2APIC, "getX2APICDisable", GetX2APIC, kPrivileged},
    {BACKDOOR_CMD_GET_PCI_BAR, "getPCIBarDisable", GetPCIBar, kPrivileged},
};
constexpr Command kDebugCommands[] = {
    {BACKDOOR_CMD_PUT_CHAR, "dbgPutChrDisable", PutChar, kAnyone},
    {BACKDOOR_CMD_PUT_12_CHARS, "dbgPutChrDisable", Put12Chars, kAnyone},
};

void Register(std::span<const Command> commands) {
    for (const Command& command : commands) {
        Backdoor_RegisterCommand(command.number, command.isolation, command.handler, nullptr,
                                 Device_GetDefaultLock(), command.flags);
    }
}

}  // namespace

void BackdoorInfo_RegisterCommands() {
    Register(kCommands);
    if (ConfigDB_GetBool(false, "replay.enableBackdoorPutChar")) {
        Register(kDebugCommands);
    }
}
