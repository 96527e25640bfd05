// The power management, in these sections:
//
//     Registers and state
//     SCI and SMI
//     Sleep states
//     Traps on ports of other devices
//     Accesses to the ports
//     Configuration accesses
//     What the chipset calls
#include "devices/chipset/piix4PM.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "devices/chipset/acpiGpe.h"
#include "devices/chipset/chipset.h"
#include "devices/chipset/piix4SMBus.h"
#include "devices/chipset/piix4Shared.h"
#include "devices/hotplug/hotButton.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/calls/screen.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "vmcore/channel.h"
#include "vmcore/intr/intr.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/userCalls.h"

namespace {

// ---- Registers and state -----------------------------------------------------------------------

enum ConfigRegister : uint32_t {
    // Offsets in the function's configuration space. WriteConfig and ReadConfig compare them with
    // dword offsets, so a field in a higher byte of its dword, such as SMB_HST_EN, is given as a
    // bit of the whole dword.
    PMBA = 0x40,
    DEVRESD = 0x50,
    DEVACTB = 0x58,
    DEVRESA = 0x5C,
    DEVRESB = 0x60,
    DEVRESC = 0x64,
    DEVRESE = 0x68,
    DEVRESF = 0x6C,
    DEVRESG = 0x70,
    DEVRESH = 0x74,
    DEVRESI = 0x78,
    DEVRESJ = 0x7C,
    PMREGMISC = 0x80,
    SMBBA = 0x90,
    SMBHSTCFG = 0xD0,  // in its third byte
};
constexpr uint32_t SMB_HST_EN = 1u << 16;  // SMBHSTCFG
constexpr uint32_t APMC_EN = 1u << 25;     // DEVACTB
constexpr uint8_t PMIOSE = 0x1;            // PMREGMISC
constexpr uint32_t kSMBusBaseMask = 0xFFF0;

// The registers that only hold what is written, with their checkpoint items.
constexpr struct {
    // Must lie between DEVRESD and DEVRESJ, because Resource() turns the offset into an array
    // index without checking it.
    ConfigRegister offset;
    const char* item;
} kResources[] = {
    {DEVRESD, "pci.devResD"}, {DEVACTB, "pci.apmEnable"}, {DEVRESA, "pci.devResA"},
    {DEVRESB, "pci.devResB"}, {DEVRESC, "pci.devResC"},   {DEVRESE, "pci.devResE"},
    {DEVRESF, "pci.devResF"}, {DEVRESG, "pci.devResG"},   {DEVRESH, "pci.devResH"},
    {DEVRESI, "pci.devResI"}, {DEVRESJ, "pci.devResJ"},
};

// Offsets from the I/O base that PMBA sets. PMEN and PMTMR take theirs from shared constants,
// because handlers registered by name serve those two.
enum PortRegister : uint32_t {
    PMSTS = 0x00,
    PMEN = kPIIX4PMENOffset,
    PMCNTRL = 0x04,
    PMTMR = kPIIX4PMTimerOffset,
    GPSTS = 0x0C,
    GPEN = 0x0E,
    PCNTRL = 0x10,
    PLVL2 = 0x14,
    PLVL3 = 0x15,
    GLBSTS = 0x18,
    DEVSTS = 0x1C,
    GLBEN = 0x20,
    GLBCTL = 0x28,
    DEVCTL = 0x2C,
    GPIREG = 0x30,
    GPOREG = 0x34,
};
// The ports of one register. Bytes that no range covers are never registered, so accesses to them
// don't come to AccessPort.
struct PortRange {
    PortRegister offset;
    uint32_t size;
};
// Must stay sorted by offset and begin with offset 0: Access() searches it with upper_bound and
// steps back one entry, which needs an entry at or below every offset.
constexpr PortRange kPortRanges[] = {
    {PMSTS, 2},  {PMEN, 2},   {PMCNTRL, 2}, {PMTMR, 4},  {GPSTS, 2},  {GPEN, 2},
    {PCNTRL, 4}, {PLVL2, 1},  {PLVL3, 1},   {GLBSTS, 2}, {DEVSTS, 4}, {GLBEN, 2},
    {GLBCTL, 4}, {DEVCTL, 4}, {GPIREG, 3},  {GPOREG, 4},
};

// PMSTS, and the same bits of PMEN.
constexpr uint16_t TMROF = 1 << 0;
constexpr uint16_t BM_STS = 1 << 4;
constexpr uint16_t GBL = 1 << 5;
constexpr uint16_t PWRBTN = 1 << 8;
constexpr uint16_t RTCALARM = 1 << 10;
constexpr uint16_t RSM_STS = 1 << 15;
// Bits 0, 4, 5, 8, 10, 11 and 15. PM1_STS stays set in GLBSTS as long as one of them is set in
// PMSTS.
constexpr uint16_t kPMEvents = 0x8D31;  // all that exist

// PMCNTRL
constexpr uint16_t SCI_EN = 1 << 0;
constexpr uint16_t GBL_RLS = 1 << 2;
// The type takes bits 10 to 12, in the same byte as SUS_EN, so a single byte write can choose a
// sleep state and enter it.
constexpr uint32_t kSuspendTypeShift = 10;
constexpr uint32_t kSuspendTypeMask = 7;
constexpr uint16_t SUS_EN = 1 << 13;
enum SuspendType : uint32_t { SUSPEND_S5 = 0, SUSPEND_S4 = 1, SUSPEND_S2 = 3, SUSPEND_S1 = 4 };

// GLBSTS
constexpr uint16_t BIOS_STS = 1 << 0;
constexpr uint16_t LEGACY_USB_STS = 1 << 1;
constexpr uint16_t DEV_STS = 1 << 4;
constexpr uint16_t APM_STS = 1 << 5;
constexpr uint16_t PM1_STS = 1 << 6;
constexpr uint16_t GP_STS = 1 << 7;
constexpr uint16_t EXTSMI_STS = 1 << 10;
// Each follows something else, such as the bits of PMSTS or DEVSTS, so the guest can't clear it by
// writing to GLBSTS. It goes when its cause does.
constexpr uint16_t kGlobalSummaries = LEGACY_USB_STS | DEV_STS | PM1_STS | GP_STS;  // read-only
// Bits 0, 1, 2, 4, 5, 8 and 10. PM1_STS and GP_STS are left out: WantsSMI looks at the events
// behind them, since those count only outside ACPI mode.
constexpr uint16_t kGlobalSMISources = 0x537;

// GLBEN
constexpr uint16_t LEGACY_USB_EN = 1 << 0;
constexpr uint16_t BIOS_EN = 1 << 1;
constexpr uint16_t EXTSMI_EN = 1 << 10;

// GLBCTL
constexpr uint32_t SMI_EN = 1u << 0;
constexpr uint32_t BIOS_RLS = 1u << 1;
constexpr uint32_t EOS = 1u << 16;

// The low 28 bits. The top four keep their old value whatever is written.
constexpr uint32_t kDEVCTLWritable = 0x0FFFFFFF;
constexpr uint32_t kDEVCTLBusMasterReload = 3u << 26;
// Device n reports its trap in bit 16 + n of DEVSTS, so device 12 uses bit 28.
constexpr uint32_t kDEVSTSTrapShift = 16;

// A device whose ports can be trapped. Its resource register has their base and mask.
struct TrapDevice {
    uint32_t number;
    uint32_t enable;  // of DEVCTL
    ConfigRegister resource;
    uint32_t decodeEnable;    // of the resource
    // An offset like that of resource, for a second register that describes a memory range. Zero
    // has to be tested before Resource() is called with it.
    uint32_t memoryResource;  // 0: none
};
constexpr TrapDevice kTrapDevices[] = {
    {9, 1u << 19, DEVRESB, 1u << 21, 0},
    {10, 1u << 21, DEVRESC, 1u << 21, 0},
    {12, 1u << 24, DEVRESE, 1u << 20, DEVRESF},
    {13, 1u << 25, DEVRESG, 1u << 20, DEVRESH},
};
constexpr uint32_t kMemoryMonitorEnable = 0x80;

constexpr uint32_t kSCILine = 9;
constexpr uint32_t kSharedGPE = 9;  // of Chipset_SetGPESource
constexpr struct {
    uint32_t number;
    AcpiGPEWake wake;
} kEvents[] = {
    {0, AcpiGPEWake::Yes},          {7, AcpiGPEWake::No},   {8, AcpiGPEWake::No},
    {kSharedGPE, AcpiGPEWake::Yes}, {10, AcpiGPEWake::Yes}, {11, AcpiGPEWake::Yes},
};

// Can't equal a real base, which has 16 bits, so comparing with it needs no separate flag.
constexpr uint32_t kNoPorts = UINT32_MAX;

// Ports that are registered.
struct Ports {
    uint32_t first = kNoPorts;
    uint32_t count = 0;
};

// The only instance is pm. Port handlers, configuration accesses and callbacks all reach it
// through that pointer rather than through their data argument, so it must exist before any of
// them is registered.
struct PowerManagement {
    MXUserRecLock* const lock;  // the chipset's; guards the rest
    PIIX4PMShared* const shared = kSharedPIIX4PM.Get();
    const uint32_t portOwner = IOSpace_NewOwnerId();

    PCIConfigHeader header = {.vendorId = kPCIVendorIntel,
                              .deviceId = 0x7113,
                              .status = kPCIStatusDevselMedium | kPCIStatusFastBackToBack,
                              .classRevision = 0x06800008,
                              .headerType = kPCIHeaderTypeMultiFunction};
    uint32_t base = 0;
    // One slot for each dword from DEVRESD to DEVRESJ: (0x7C - 0x50) / 4 + 1 = 12. The slot of
    // 0x54 exists only to keep the index simple, as kResources has no such register.
    uint32_t resources[(DEVRESJ - DEVRESD) / 4 + 1] = {};
    // Only PMIOSE is ever set by the guest, and a configuration write can't clear it again.
    uint8_t misc = 0;
    uint32_t smBusBase = 0;

    uint16_t status = 0;
    uint16_t enable = 0;
    uint16_t control = 0;
    uint16_t globalStatus = 0;
    uint32_t deviceStatus = 0;
    uint16_t globalEnable = 0;
    uint32_t globalControl = 0;
    uint32_t deviceControl = 0;
    PIIX4SMBus smBus;

    // Set when an SMI is sent and cleared once no source wants one. WriteGlobalControl uses it to
    // tell a source left unserved from one that came later.
    uint8_t smiPending = 0;
    uint32_t sciLevel = 0;
    // One bit for each caller's source. They share a single general purpose event, which stays
    // asserted while any bit is set.
    uint32_t gpeSources = 0;
    bool onlineStandby = false;
    bool locked = false;   // the ports can't be moved
    bool changed = false;  // since the last checkpoint

    // Where the ports are registered now. It differs from base while PMIOSE is still clear, and
    // MapPorts needs the old value to unregister them.
    uint32_t mappedBase = kNoPorts;
    Ports smBusPorts;
    Ports traps[std::size(kTrapDevices)];
};
std::unique_ptr<PowerManagement> pm;

// Valid only for offsets from DEVRESD to DEVRESJ. A smaller one would wrap around in the unsigned
// subtraction and index far outside the array.
uint32_t& Resource(uint32_t offset) { return pm->resources[(offset - DEVRESD) / 4]; }

bool InACPIMode() { return (pm->control & SCI_EN) != 0; }

uint32_t CurrentSuspendType() { return pm->control >> kSuspendTypeShift & kSuspendTypeMask; }

// The cast is needed because arithmetic on a 16-bit register is done in a wider type, which would
// otherwise be narrowed implicitly.
template <typename Register>
void Clear(Register* reg, uint32_t bits) {
    *reg = static_cast<Register>(*reg & ~bits);
}

// Names the chipset's lock for the I/O space, which is why the port handlers have no RecLockScope
// of their own. RegisterRange removes it again for the timer.
IOSpacePort DescribePort(uint32_t port, const char* name) {
    return {.port = static_cast<uint16_t>(port),
            .name = name,
            .owner = pm->portOwner,
            .flags = IOSPACE_VM_LOCK,
            .lock = pm->lock};
}

// Brings the registration in line with the wanted range and does nothing if it already is. Callers
// can therefore work out the range from the registers after any change, without knowing what was
// mapped before.
void MovePorts(Ports* ports, Ports to, const char* name, IOSpaceHandler handler, const void* data) {
    if (ports->first == to.first && ports->count == to.count) {
        return;
    }
    // The old ports go first, since the new range may overlap them.
    if (ports->count != 0) {
        IOSpace_UnregisterPorts(static_cast<uint16_t>(ports->first), ports->count, pm->portOwner);
    }
    *ports = to;
    for (uint32_t i = 0; i < to.count; i++) {
        IOSpace_RegisterPort(DescribePort(to.first + i, name), handler, const_cast<void*>(data));
    }
}

// ---- SCI and SMI -------------------------------------------------------------------------------

void UpdateSCI() {
    // The level is worked out afresh each time, so this must run after every change to PMSTS,
    // PMEN, SCI_EN or the general purpose events. Timer overflow and GBL raise the line in either
    // mode. A power button event with status and enable both 0x0100 raises it only if SCI_EN is
    // set.
    const uint16_t events = pm->status & pm->enable;
    Intr_SetLevel(
        kSCILine, &pm->sciLevel,
        (events & (TMROF | GBL)) != 0 ||
            (InACPIMode() && ((events & (PWRBTN | RTCALARM)) != 0 || AcpiGPE_SCIPending())));
}

// Latches the event even if PMEN masks it, so the guest can still find it by polling. It raises no
// SMI: callers that need one call RaiseSMI themselves.
void SignalEvent(uint16_t event) {
    pm->changed = true;
    pm->status |= event;
    pm->globalStatus |= PM1_STS;
    UpdateSCI();
}

// Outside ACPI mode, events that would raise the SCI raise an SMI.
bool WantsSMI() {
    if ((pm->globalControl & SMI_EN) == 0) {
        return false;
    }
    // The power button counts here without regard to PMEN, unlike in UpdateSCI. The other sources
    // count in either mode.
    return (pm->globalStatus & kGlobalSMISources) != 0 || (pm->status & BM_STS) != 0 ||
           pm->smBus.WantsSMI() ||
           (!InACPIMode() && ((pm->status & PWRBTN) != 0 || AcpiGPE_WakePending()));
}

// No further SMI comes until the firmware sets EOS.
void RaiseSMI() {
    pm->changed = true;
    // With either bit clear nothing is sent, but the source stays latched in its status register,
    // and WriteGlobalControl looks at it again when EOS is set.
    if ((pm->globalControl & (SMI_EN | EOS)) == (SMI_EN | EOS)) {
        Clear(&pm->globalControl, EOS);
        pm->smiPending = 1;
        Intr_SendSMI(vcpuSetFull);
    }
}

// Only forgets a served SMI and never sends one, so it can follow any write that clears status
// bits.
void UpdateSMI() {
    if (!WantsSMI()) {
        pm->smiPending = 0;
    }
}

void FollowGPEs(void*) {
    const RecLockScope scope(pm->lock);
    pm->changed = true;
    // GP_STS is a summary, so it is rebuilt from the event block on each change instead of being
    // set and cleared by single events.
    Clear(&pm->globalStatus, GP_STS);
    if (AcpiGPE_AnyStatus()) {
        pm->globalStatus |= GP_STS;
    }
    if (WantsSMI()) {
        RaiseSMI();
    } else {
        UpdateSMI();
    }
    UpdateSCI();
}

// ---- Sleep states ------------------------------------------------------------------------------

int SleepStateOf(uint32_t type) { return 5 - static_cast<int>(type); }

// The alarm of the clock is an event already.
bool IsAlarmPending() { return (pm->status & pm->enable & RTCALARM) != 0; }

void WakeFromStandby() {
    // In ACPI mode the guest needs an event that can raise the SCI, and the power button serves as
    // one. If the alarm is pending it already does that, and a button press as well would tell the
    // guest of something that didn't happen.
    SignalEvent(InACPIMode() && !IsAlarmPending() ? RSM_STS | PWRBTN : RSM_STS);
    if (InACPIMode()) {
        // The status bit is latched all the same, but UpdateSCI leaves the line low for an event
        // that PMEN masks.
        if ((pm->enable & PWRBTN) == 0) {
            Log("PIIX4: PM PWRBTN Being ignored!\n");
        }
    } else if ((pm->globalEnable & EXTSMI_EN) != 0) {
        // Outside ACPI mode the firmware is told through an external SMI, whose status must be set
        // first so that its handler finds the cause.
        pm->globalStatus |= EXTSMI_STS;
        RaiseSMI();
    } else {
        Log("PIIX4 PM: Cannot notify guest that resume occurred (0x%04x)\n", pm->globalEnable);
    }
}

void Wake() {
    // The type is still in PMCNTRL from the write that started the sleep. Only SUS_EN is cleared
    // below, so the type bits stay readable.
    const uint32_t type = CurrentSuspendType();
    Log("PIIX4: PM Resuming... (from S%d (0x%x))\n", SleepStateOf(type), type);
    pm->changed = true;
    // PIIX4PM_Resume takes SUS_EN as the sign of an unfinished sleep, so clearing it keeps a later
    // resume from waking the guest a second time.
    Clear(&pm->control, SUS_EN);
    if (type == SUSPEND_S4 || type == SUSPEND_S2) {
        MonitorAction_RequestReset(true);  // the guest comes back through its firmware
    } else if (type == SUSPEND_S1) {
        WakeFromStandby();
    } else {
        Warning("PIIX4: PM Don't how to resume from 0x%x\n", type);
    }
    HotButton_SetSleepState(0);
}

// The guest waits in a loop until the machine is paused. If that is refused, it wakes at once.
void SuspendMachine() {
    QEVRequestSuspend(
        [](void*, int error) {
            // The answer may come after PIIX4PM_Destroy, so pm is tested first. On success nothing
            // is done here: SUS_EN or isInC3 stays set and tells PIIX4PM_Resume what to finish.
            if (error != 0 && pm != nullptr) {
                if (Msg_HasPending()) {
                    Msg_Post(MsgSeverity::Error);
                }
                PIIX4PM_Resume();
            }
        },
        nullptr);
}

// On the main thread: the hint may wait for the user.
void TellOfStandby(void*) {
    MKS_ResetGrab();
    Msg_Hint(MsgHintType::Ok,
             "@&!*@*@(msg.piix4pm.guestInS1)Your guest has entered a standby sleep state. Use the "
             "keyboard or mouse while grabbed to wake it.\n");
}

void EnterStandby() {
    // Removes a hint still waiting from an earlier standby, so that quick repeated sleeps don't
    // queue several.
    Poll_CallbackRemoveRTime(TellOfStandby, nullptr, false);
    Poll_CallbackRTime(TellOfStandby, nullptr, 0, false, nullptr);
    // On this path the machine isn't suspended. The monitor is told of the standby, and a
    // PIIX4PM_WAKE request to ServeMonitor ends it through Wake().
    MonitorAction_PostMsg(pm->shared->channel, PIIX4PM_MSG_STANDBY, nullptr, 0, false);
    HotButton_SetSleepState(1);
}

// Expects PMCNTRL to hold the new value already, since the type is read from there. Except for a
// type it doesn't know, it leaves SUS_EN set until the wake.
void Sleep() {
    const uint32_t type = CurrentSuspendType();
    if (type == SUSPEND_S1) {
        Log("PIIX4: PMAccessPM got ACPI S1 request\n");
    }
    if (type == SUSPEND_S5) {
        Log("PIIX4: PM Soft Off.  Good-bye.\n");
        Chipset_GuestInitiatedPowerOff();
    } else if (type == SUSPEND_S1 && pm->onlineStandby) {
        EnterStandby();
    } else if (type == SUSPEND_S1 || type == SUSPEND_S2 || type == SUSPEND_S4) {
        // The state is 5 minus the type: type 3 is logged as S2, type 1 as S4.
        Log("PIIX4: PM Suspending... (to S%d (0x%x))\n", SleepStateOf(type), type);
        SuspendMachine();
    } else {
        static bool logged = false;
        if (!std::exchange(logged, true)) {
            Log("PIIX4: PM ignoring unimplemented suspend type 0x%x!\n", type);
        }
        // No sleep begins, so no wake would come to clear the bit, and a later PIIX4PM_Resume
        // would take it for an unfinished sleep.
        Clear(&pm->control, SUS_EN);
    }
}

void EnterC3() {
    // The guest may read PLVL3 again while it waits for the suspend. The exchange lets only the
    // first read ask for it, until PIIX4PM_Resume clears the flag.
    if (std::exchange(pm->shared->isInC3, 1) == 0) {
        Log("PIIX4: PM Suspending to processor level 3 (C3)...\n");
        pm->changed = true;
        SuspendMachine();
    }
}

// ---- Traps on ports of other devices -----------------------------------------------------------

uint32_t AccessTrappedPort(void* data, uint16_t, uint32_t count, uint32_t, uint32_t, void*) {
    // For device 9 this sets bit 25. The buffer is left untouched, and returning count takes a
    // repeated access as a whole, where AccessPort does one item at a time.
    pm->deviceStatus |= 1u << (kDEVSTSTrapShift + static_cast<const TrapDevice*>(data)->number);
    pm->globalStatus |= DEV_STS;
    RaiseSMI();
    return count;
}

void LogUselessTrap(size_t index, bool ofMemory) {
    // One flag for each device and kind of trap, so a guest that toggles a trap over and over logs
    // it once.
    static bool logged[std::size(kTrapDevices)][2];
    const TrapDevice& device = kTrapDevices[index];
    if (!std::exchange(logged[index][ofMemory], true)) {
        Log("PIIX4: PM Device %u Trap enabled with %s disabled!\n", device.number,
            ofMemory                     ? "Mem monitor"
            : device.memoryResource != 0 ? "I/O monitor"
                                         : "decode");
    }
}

// Memory isn't trapped.
void ReportMemoryTrap(size_t index) {
    // The caller must have checked that the device has a memory resource.
    const uint32_t resource = Resource(kTrapDevices[index].memoryResource);
    if ((resource & kMemoryMonitorEnable) == 0) {
        LogUselessTrap(index, true);
        return;
    }
    static uint32_t logged;
    // The base is in units of 32 KB from bit 15 up and the mask is in the low seven bits:
    // 0x000A0080 is logged as base 0x0014, mask 0x0.
    LogThrottled(&logged, "PIIX4: PM Device Mem Resource base 0x%04x, mask 0x%01x, %s.\n",
                 resource >> 15, resource & 0x7F,
                 (pm->deviceControl & kTrapDevices[index].enable) != 0 ? "enabled" : "disabled");
}

// Works out the device's range from DEVCTL and its resource register together, so it has to run
// after a change to either. If the trap or the decoding is off, the range is empty and MovePorts
// removes the ports.
void ApplyTrap(size_t index) {
    const TrapDevice& device = kTrapDevices[index];
    const uint32_t resource = Resource(device.resource);
    const uint32_t mask = resource >> 16 & 0xF;
    Ports ports;
    if ((pm->deviceControl & device.enable) != 0) {
        if ((resource & device.decodeEnable) != 0) {
            // The mask gives the low address bits to ignore: 0x00230064 has mask 3 and traps the
            // four ports 0x64 to 0x67.
            ports = {.first = resource & UINT16_MAX & ~mask, .count = mask + 1};
        } else {
            LogUselessTrap(index, false);
        }
    }
    MovePorts(&pm->traps[index], ports, "PIIX4 Magic SMI Port", AccessTrappedPort, &device);
}

void WriteDeviceControl(uint32_t value) {
    // The exclusive or finds the bits that differ, so that only devices whose enable bit flips are
    // looked at. Applying it with another exclusive or leaves the unwritable bits as they were.
    const uint32_t changes = (pm->deviceControl ^ value) & kDEVCTLWritable;
    pm->deviceControl ^= changes;
    for (size_t i = 0; i < std::size(kTrapDevices); i++) {
        if ((changes & kTrapDevices[i].enable) != 0) {
            // Needs the new deviceControl, which is why that is stored before the loop.
            ApplyTrap(i);
            if (kTrapDevices[i].memoryResource != 0) {
                ReportMemoryTrap(i);
            }
        }
    }
    static bool logged = false;
    if ((changes & kDEVCTLBusMasterReload) != 0 && !std::exchange(logged, true)) {
        Log("PIIX4: PM ignoring access to Device 8 BM or Device 3 Reload\n");
    }
}

// ---- Accesses to the ports ---------------------------------------------------------------------

// Bytes of one register, in their places within it.
struct Written {
    // Covers just the bytes that the guest wrote. A byte 0x20 written to PMCNTRL + 1 gives mask
    // 0xFF00 and bits 0x2000, which is SUS_EN.
    uint32_t mask;
    uint32_t bits;

    // For registers that store what is written. Those where a one clears a bit use bits directly:
    // it is zero outside the mask, so unwritten bytes clear nothing.
    template <typename Register>
    Register Over(Register old) const {
        return static_cast<Register>((old & ~mask) | bits);
    }
};

void WriteControl(Written written) {
    // Stored before Sleep() is called, because that reads the suspend type from the register.
    pm->control = written.Over(pm->control);
    // GBL_RLS is a command, not a state: it acts once, through written.bits below, and reads as
    // zero.
    Clear(&pm->control, GBL_RLS);
    // Tests the written bits rather than the register, where SUS_EN stays set during a sleep.
    // Otherwise a write to the low byte alone would start another one.
    if ((written.bits & SUS_EN) != 0) {
        Sleep();
    }
    if ((written.bits & GBL_RLS) != 0 && (pm->globalEnable & BIOS_EN) != 0) {
        pm->globalStatus |= BIOS_STS;
        RaiseSMI();
    }
    // SCI_EN may have changed, and with it which events count.
    UpdateSCI();
}

void WriteGlobalControl(Written written) {
    // Must be worked out before the store, since it asks whether EOS goes from 0 to 1. Writing
    // 0x10001 over 0x00001 ends the SMI; writing it again does not.
    const bool endsSMI = (written.bits & ~pm->globalControl & EOS) != 0;
    pm->globalControl = written.Over(pm->globalControl) & ~BIOS_RLS;
    // The firmware's call to the system, the counterpart of GBL_RLS in WriteControl. Without GBL
    // in PMEN it is dropped and not latched.
    if ((written.bits & BIOS_RLS) != 0 && (pm->enable & GBL) != 0) {
        SignalEvent(GBL);
    }
    if (endsSMI && WantsSMI()) {
        if (pm->smiPending != 0) {
            Clear(&pm->globalControl, EOS);  // the firmware has left a source unserved
        } else {
            // Every earlier source had been cleared, so this one came while EOS was 0 and couldn't
            // be sent then. RaiseSMI uses up the EOS just written.
            RaiseSMI();
        }
    }
}

void WriteRegister(PortRegister reg, Written written) {
    pm->changed = true;
    switch (reg) {
        case PMSTS:
            // Writing a one clears the bit. The summary, the SCI and the pending SMI depend on
            // PMSTS, so they follow in that order.
            Clear(&pm->status, written.bits);
            if ((pm->status & kPMEvents) == 0) {
                Clear(&pm->globalStatus, PM1_STS);
            }
            UpdateSCI();
            UpdateSMI();
            break;
        case PMEN:
            pm->enable = written.Over(pm->enable);
            UpdateSCI();
            break;
        case PMCNTRL:
            WriteControl(written);
            break;
        case GPSTS:
            AcpiGPE_WriteStatus(0, written.bits);
            break;
        case GPEN:
            // The event block gets the whole 16-bit value, so a byte write is first merged with
            // what it holds.
            AcpiGPE_WriteEnable(0, written.Over(AcpiGPE_ReadEnable(0)), sizeof(uint16_t));
            break;
        case GLBSTS:
            Clear(&pm->globalStatus, written.bits & ~kGlobalSummaries);
            UpdateSMI();
            break;
        case DEVSTS:
            Clear(&pm->deviceStatus, written.bits);
            // The summary stays until the last device's bit is gone, so clearing one of two
            // trapped devices leaves DEV_STS set.
            if (pm->deviceStatus == 0) {
                Clear(&pm->globalStatus, DEV_STS);
            }
            UpdateSMI();
            break;
        case GLBEN:
            pm->globalEnable = written.Over(pm->globalEnable);
            break;
        case GLBCTL:
            WriteGlobalControl(written);
            break;
        case DEVCTL:
            // Passes the merged value without storing it: WriteDeviceControl needs the old one to
            // find the changes.
            WriteDeviceControl(written.Over(pm->deviceControl));
            break;
        // Writes to the remaining registers, such as PLVL2 or GPOREG, are ignored.
        default:
            break;
    }
}

uint32_t ReadRegister(PortRegister reg) {
    switch (reg) {
        case PMSTS:
            return pm->status;
        case PMEN:
            return pm->enable;
        case PMCNTRL:
            return pm->control;
        case GPSTS:
            return AcpiGPE_ReadStatus(0);
        case GPEN:
            return AcpiGPE_ReadEnable(0);
        case PLVL3:
            // This read has a side effect: it puts the processor to sleep, here by asking for a
            // suspend.
            EnterC3();
            return 0;
        case GLBSTS:
            return pm->globalStatus;
        case DEVSTS:
            return pm->deviceStatus;
        case GLBEN:
            return pm->globalEnable;
        case GLBCTL:
            return pm->globalControl;
        case DEVCTL:
            return pm->deviceControl;
        default:
            return 0;
    }
}

// An access reaches only the register of its first byte. Returns what a read yields.
uint32_t Access(uint32_t offset, uint32_t size, bool isWrite, uint32_t value) {
    // Finds the last range that begins at or below the offset: offset 5 gives PMCNTRL, at 4, with
    // a shift of 8.
    const PortRange& range =
        *(std::ranges::upper_bound(kPortRanges, offset, {},
                                   [](const PortRange& other) { return uint32_t{other.offset}; }) -
          1);
    const uint32_t shift = 8 * (offset - range.offset);
    // In 64 bits, so that a count of 4 gives 0xFFFFFFFF rather than a shift by the full width of
    // the type.
    const auto bytes = [](uint32_t count) { return (uint64_t{1} << 8 * count) - 1; };
    // Cuts off bytes beyond the register: two bytes at offset 5 give 0xFFFF00, of which 0xFF00
    // remains within PMCNTRL's two bytes.
    const auto mask = static_cast<uint32_t>(bytes(size) << shift & bytes(range.size));
    if (!isWrite) {
        return (ReadRegister(range.offset) & mask) >> shift;
    }
    WriteRegister(range.offset, {.mask = mask, .bits = value << shift & mask});
    return value;
}

uint32_t AccessPort(void*, uint16_t port, uint32_t, uint32_t size, uint32_t direction,
                    void* buffer) {
    // Starts at zero because a short access fills only its own low bytes.
    uint32_t value = 0;
    memcpy(&value, buffer, size);
    // The base is a multiple of kPIIX4PMPorts, so the remainder is the offset. A write returns its
    // own value, so copying it back changes nothing.
    value = Access(port % kPIIX4PMPorts, size, direction == IOSPACE_OUT, value);
    memcpy(buffer, &value, size);
    return 1;
}

uint32_t AccessSMBusPort(void*, uint16_t port, uint32_t, uint32_t, uint32_t direction,
                         void* buffer) {
    auto* const byte = static_cast<uint8_t*>(buffer);
    const uint32_t offset = port & ~kSMBusBaseMask;
    if (direction == IOSPACE_OUT) {
        pm->changed = true;
        pm->smBus.Write(offset, *byte);
        // A write may have ended the controller's wish for an SMI.
        UpdateSMI();
    } else {
        *byte = pm->smBus.Read(offset);
    }
    return 1;
}

// Carries out what the monitor can't finish by itself. The request is answered in place, through
// data and change.
void ServeMonitor(UserCallBlock* block) {
    auto* const request = block->As<PIIX4PMRequest>();
    const RecLockScope scope(pm->lock);
    // Taken before the request is served, to be compared afterwards. The monitor watches for the
    // timer's overflow and has to learn when the guest turns that event on or off.
    const uint16_t before = pm->enable & TMROF;
    if (request->kind == PIIX4PM_TIMER_OVERFLOWED) {
        SignalEvent(TMROF);
    } else if (request->kind == PIIX4PM_WAKE) {
        Wake();
    } else if (request->kind == PIIX4PM_RTC_ALARM) {
        SignalEvent(RTCALARM);
        // An alarm that PMEN masks is latched but doesn't wake the machine.
        if (IsAlarmPending()) {
            MonitorAction_WakeFromPoweronSuspend();
        }
    } else {
        // Accesses to PMEN arrive here, with an offset counted from it, because its ports aren't
        // registered with AccessPort.
        request->data =
            Access(PMEN + request->offset, request->size, request->isWrite != 0, request->data);
    }
    // If TMROF was clear before and the guest wrote 0x0001 to PMEN, the answer is
    // PIIX4PM_TIMER_ENABLED.
    request->change = (pm->enable & TMROF) == before ? PIIX4PM_TIMER_UNCHANGED
                      : before == 0                  ? PIIX4PM_TIMER_ENABLED
                                                     : PIIX4PM_TIMER_DISABLED;
}
USER_CALL(USERCALL_POWER_MANAGEMENT, UserCallVMLock::Held, ServeMonitor);

// ---- Configuration accesses --------------------------------------------------------------------

void RegisterRange(const PortRange& range) {
    IOSpacePort port = DescribePort(pm->mappedBase + range.offset, "PIIX4 Power Management");
    if (range.offset == PMEN) {
        IOSpace_RegisterPortRangeSCB(port, range.size, SCB_GetHandle("PIIX4PMTimerPMDEHandler"),
                                     nullptr);
    } else if (range.offset == PMTMR) {
        // Guests read it all the time, and it has no state to guard.
        port.name = "PIIX4 PM Timer";
        port.flags = IOSPACE_NO_VM_LOCK;
        port.lock = nullptr;
        IOSpace_RegisterPortRangeSCB(port, range.size, SCB_GetHandle("PIIX4PMTimerAccess"),
                                     nullptr);
    } else {
        // One port at a time, so that an access may begin at any byte of the register. The loop
        // counts up in the local description.
        for (uint32_t i = 0; i < range.size; i++, port.port++) {
            IOSpace_RegisterPort(port, AccessPort, nullptr);
        }
    }
}

void MapPorts() {
    // Only the low 16 bits address ports, and the range is aligned to its size, which AccessPort
    // relies on.
    const uint32_t base = pm->base & UINT16_MAX & ~(kPIIX4PMPorts - 1);
    // Nothing happens before the guest sets PMIOSE, so PMBA and PMREGMISC can be written in either
    // order.
    if ((pm->misc & PMIOSE) == 0 || base == pm->mappedBase) {
        return;
    }
    if (pm->mappedBase != kNoPorts) {
        // Goes range by range, as at registration, because the gaps between them were never
        // registered.
        for (const PortRange& range : kPortRanges) {
            IOSpace_UnregisterPorts(static_cast<uint16_t>(pm->mappedBase + range.offset),
                                    range.size, pm->portOwner);
        }
    }
    pm->mappedBase = base;
    std::ranges::for_each(kPortRanges, RegisterRange);
}

void MapSMBusPorts() {
    const uint32_t base = pm->smBusBase & kSMBusBaseMask;
    // A base of zero means that the guest hasn't placed the controller yet, so enabling I/O alone
    // maps nothing.
    const bool on = (pm->header.command & kPCICommandIO) != 0 && base != 0;
    MovePorts(&pm->smBusPorts, on ? Ports{base, PIIX4SMBus::kPorts} : Ports{},
              "PIIX4 System Management Bus", AccessSMBusPort, nullptr);
}

bool IsResource(uint32_t offset) {
    // A search of the table rather than a range check, since 0x54 lies within the range without
    // being one of these registers.
    return std::ranges::any_of(kResources, [=](const auto& row) { return row.offset == offset; });
}

void WriteConfig(uint32_t offset, uint32_t value) {
    pm->changed = true;
    if (offset == PCI_REG_COMMAND) {
        // The I/O bit is the only one that can be changed, so the others read as zero.
        pm->header.command = value & kPCICommandIO;
        MapSMBusPorts();
    } else if (offset == SMBBA) {
        pm->smBusBase = value & kSMBusBaseMask;
        MapSMBusPorts();
    } else if (offset == PMBA && !pm->locked) {
        pm->base = value & ~(kPIIX4PMPorts - 1);
        MapPorts();
    } else if (offset == PMREGMISC && !pm->locked) {
        // The bit can be set but not cleared, so the ports stay once they are mapped.
        pm->misc |= value & PMIOSE;
        MapPorts();
    } else if (IsResource(offset)) {
        // Stored first, because ApplyTrap reads it back. The memory resources and DEVACTB match no
        // row below and are just kept.
        Resource(offset) = value;
        for (size_t i = 0; i < std::size(kTrapDevices); i++) {
            if (kTrapDevices[i].resource == offset) {
                ApplyTrap(i);
            }
        }
    }
}

uint32_t ReadConfig(uint32_t offset) {
    switch (offset) {
        case PMBA:
            // The lowest bit marks the address as one of I/O space. It isn't kept in base, so it
            // is added on each read.
            return pm->base | kPCIBarIO;
        case PMREGMISC:
            return pm->misc;
        case SMBBA:
            return pm->smBusBase | kPCIBarIO;
        case SMBHSTCFG:  // systems leave the controller alone unless it says that it is on
            return pm->smBusBase != 0 ? SMB_HST_EN : 0;
        default:
            return IsResource(offset) ? Resource(offset) : PCI_ReadImage(pm->header, offset);
    }
}

void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void*) {
    if (PCI_IsWrite(flags)) {
        WriteConfig(PCI_DwordOffset(address), *value);
    } else {
        *value = ReadConfig(PCI_DwordOffset(address));
    }
}

// Puts into force what a checkpoint has left in the registers.
void ApplyRestored() {
    // Starts from whatever is mapped now: ports at the old addresses are moved, and those already
    // in place are left alone.
    MapPorts();
    MapSMBusPorts();
    for (size_t i = 0; i < std::size(kTrapDevices); i++) {
        ApplyTrap(i);
    }
    // The enable bit came from the checkpoint and not through a write that ServeMonitor could
    // report, so the monitor must be told to watch the timer.
    if ((pm->enable & TMROF) != 0) {
        const uint64_t now = TimeTracker_GetApparentTime();
        MonitorAction_PostMsg(pm->shared->channel, PIIX4PM_MSG_WATCH_TIMER, &now, sizeof now,
                              false);
    }
}

}  // namespace

// ---- What the chipset calls --------------------------------------------------------------------

void PIIX4PM_Create(Device* chipset, PCISlot* slot) {
    // Comes first, as the callbacks and functions registered below all use pm.
    pm.reset(new PowerManagement{.lock = chipset->lock});
    Chipset_SetSubsystemIds(&pm->header);
    // Lets writes to the APM control port cause an SMI, as far as PMIOSE is set too.
    Resource(DEVACTB) = APMC_EN;
    // A machine that can't be suspended has no other way to let its guest sleep.
    pm->onlineStandby = ConfigDB_GetBool(false, "chipset.onlineStandby") ||
                        ConfigDB_GetBool(false, "suspend.disabled") ||
                        ConfigDB_GetInt32(0, "sgx.epcSize") > 0;
    // FollowGPEs uses pm without a test, so the callback is set only after pm exists and is
    // removed before it goes.
    AcpiGPE_SetSCICallback(FollowGPEs, nullptr);
    for (const auto& event : kEvents) {
        AcpiGPE_RegisterEvent(event.number, event.wake);
    }
    const int channel = Channel_Register("piix4PM", sizeof(uint32_t));
    // The shared state holds the channel in 16 bits, and a negative result would turn into a wrong
    // number there.
    VERIFY(channel >= 0);
    pm->shared->channel = static_cast<uint16_t>(channel);
    pm->shared->mhzEstimate = ttApparentMHz;
    pm->shared->smoothTimer = GuestOS_ConfigGetBool("piix4PM.smooth_acpi_timer");
    pm->shared->sciLine = kSCILine;
    TimeTracker_InitClient(&pm->shared->client, "PIIX4PMTT", 0, 0);
    PCI_RegisterFunction(slot, CHIPSET_FUNCTION_PM, AccessConfig, nullptr, chipset,
                         PCIHandle::None());
}

void PIIX4PM_Destroy() {
    // Before the reset, so that no event can call FollowGPEs without its state.
    AcpiGPE_SetSCICallback(nullptr, nullptr);
    pm.reset();
}

// Runs after a resume and also when a suspend was refused. SUS_EN and isInC3 say which sleep to
// end; with neither set, only the sleep state of the buttons goes back to 0.
void PIIX4PM_Resume() {
    const RecLockScope scope(pm->lock);
    Log("PIIX4: PM Resuming from suspend type 0x%x, chipset.onlineStandby %u\n",
        CurrentSuspendType(), pm->onlineStandby);
    HotButton_SetSleepState(0);
    if ((pm->control & SUS_EN) != 0) {
        Wake();
    }
    // Clearing the flag also lets the next read of PLVL3 suspend the machine again.
    if (std::exchange(pm->shared->isInC3, 0) != 0) {
        SignalEvent(RSM_STS);
        pm->globalStatus |= EXTSMI_STS;
        if ((pm->globalEnable & EXTSMI_EN) != 0) {
            Warning("PIIX4: PM EXTSMI Could generate an SMI\n");
        }
    }
}

void PIIX4PM_Lock() {
    const RecLockScope scope(pm->lock);
    // From here on the base and PMIOSE stay fixed until PIIX4PM_ResetLock.
    pm->locked = pm->changed = true;
}

void PIIX4PM_ResetLock() {
    const RecLockScope scope(pm->lock);
    pm->locked = false;
    pm->changed = true;
    MonitorAction_WakeFromPoweronSuspend();
}

// Serves for saving and restoring: the same calls write or fill the fields, so the item names must
// stay as they are for existing checkpoints to load.
void PIIX4PM_Checkpoint(CheckpointState* state) {
    const RecLockScope scope(pm->lock);
    pm->changed = false;
    // Set before its item, so that a save stores the present time. A restore replaces it.
    pm->shared->lastApparentTime = TimeTracker_GetApparentTime();
    Checkpoint_Uint8(state, "SMI", &pm->smiPending);
    Checkpoint_Uint16(state, "cmdReg", &pm->header.command);
    // The I/O bit has an item of its own besides the command register. After a restore the
    // separate item decides, and other command bits are dropped.
    uint8_t smBusEnabled = pm->header.command & kPCICommandIO;
    Checkpoint_Uint8(state, "pci.smBusIoEnable", &smBusEnabled);
    pm->header.command = smBusEnabled & kPCICommandIO;
    Checkpoint_Uint32(state, "pci.pmBase", &pm->base);
    for (const auto& row : kResources) {
        Checkpoint_Uint32(state, row.item, &Resource(row.offset));
    }
    Checkpoint_Uint8(state, "pci.pmIoEnable", &pm->misc);
    Checkpoint_Uint32(state, "pci.smBusBase", &pm->smBusBase);
    Intr_CheckpointLine(state, kSCILine, "levelState", &pm->sciLevel);
    Checkpoint_Uint8(state, "pm.inPLVL3", &pm->shared->isInC3);
    Checkpoint_Uint16(state, "pm.sts", &pm->status);
    Checkpoint_Uint16(state, "pm.en", &pm->enable);
    Checkpoint_Uint16(state, "pm.ctl", &pm->control);
    Checkpoint_Uint16(state, "pm.globSts", &pm->globalStatus);
    Checkpoint_Uint32(state, "pm.devSts", &pm->deviceStatus);
    Checkpoint_Uint16(state, "pm.globEn", &pm->globalEnable);
    Checkpoint_Uint32(state, "pm.globCtl", &pm->globalControl);
    Checkpoint_Uint32(state, "pm.devCtl", &pm->deviceControl);
    Checkpoint_Uint64(state, "piix4PMLastApparentTime", &pm->shared->lastApparentTime);
    Checkpoint_Uint64(state, "piix4PMmhzEstimate", &pm->shared->mhzEstimate);
    AcpiGPE_Checkpoint(state);
    pm->smBus.Checkpoint(state);
    Checkpoint_Bool(state, "piix4PMLocked", &pm->locked);
    // Restored registers have no effect by themselves, so ports, traps and the timer watch are set
    // up once all of them are in.
    if (!Checkpoint_IsSaving()) {
        ApplyRestored();
    }
}

bool PIIX4PM_SaveNeeded() {
    const RecLockScope scope(pm->lock);
    // The event block keeps its own mark, because its registers can change without passing through
    // here.
    return pm->changed || AcpiGPE_IsModified();
}

void PIIX4PM_APMControlWritten() {
    const RecLockScope scope(pm->lock);
    // Both the SMI for APM writes and the power management ports must be on. Without the ports the
    // firmware couldn't clear APM_STS or set EOS.
    if ((Resource(DEVACTB) & APMC_EN) != 0 && (pm->misc & PMIOSE) != 0) {
        pm->globalStatus |= APM_STS;
        RaiseSMI();
    }
}

void PIIX4PM_SetGlobalSMISource(bool raise) {
    const RecLockScope scope(pm->lock);
    pm->changed = true;
    if (!raise) {
        Clear(&pm->globalStatus, LEGACY_USB_STS);
        // The guest can't clear this status, so lowering the source is what lets a pending SMI
        // count as served.
        UpdateSMI();
    } else if ((pm->globalStatus & LEGACY_USB_STS) == 0) {
        pm->globalStatus |= LEGACY_USB_STS;
        if ((pm->globalEnable & LEGACY_USB_EN) != 0) {
            RaiseSMI();
        }
    }
}

void PIIX4PM_SetGPESource(uint32_t source, bool asserted) {
    // A shift by 32 or more is undefined for a 32-bit value.
    VERIFY(source < 32);
    const RecLockScope scope(pm->lock);
    // With sources 1 and 3 asserted the value is 0xA. Dropping source 1 leaves 0x8, so the shared
    // event stays asserted until source 3 drops too.
    pm->gpeSources = (pm->gpeSources & ~(1u << source)) | uint32_t{asserted} << source;
    if (pm->gpeSources != 0) {
        AcpiGPE_Assert(kSharedGPE);
    } else {
        AcpiGPE_Deassert(kSharedGPE);
        // The status is latched and would outlast the source, so it is cleared as a guest's write
        // to GPSTS would do it.
        AcpiGPE_WriteStatus(0, 1u << kSharedGPE);
    }
}

// Returns whether the guest was told. Outside ACPI mode nothing is latched, and the caller has to
// deal with the button in another way.
bool PIIX4PM_PressButton() {
    const RecLockScope scope(pm->lock);
    if (InACPIMode()) {
        SignalEvent(PWRBTN);
    }
    return InACPIMode();
}

// Needs no lock, since the value is set in PIIX4PM_Create and doesn't change afterwards.
bool PIIX4PM_IsOnlineStandby() { return pm->onlineStandby; }
