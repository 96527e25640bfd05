/*
 * Turns settings, the guest's type and the virtual hardware version into the words of capability
 * bits. Each word starts from a fixed base, passes through a table of features and is then trimmed
 * for dependencies. SVGACaps has to come first: it stores the device words in the shared
 * registers, and the version of the 3D, the FIFO's size and the backdoor's answers are read from
 * there instead of being worked out again. The FIFO's word goes back to the caller, while the
 * backdoor reports the one kept in svgaUser.fifoCaps.
 */
#include "devices/svga/svgaCapabilities.h"

#include <span>
#include <string>

#include "devices/firmware/backdoor.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaConfig.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/cpu/vcpuRegisters.h"

namespace {

// Selects who answers for "svga.enableNAME": the plain configuration, where an absent line means
// false, or the lookup that goes by hardware version. "svga.noNAME" is read from the plain
// configuration for both kinds.
enum class EnabledBy { Setting, HardwareVersion };

// The name is the tail of both settings, so renaming an entry changes what users have to write.
// Several entries may share one mask.
struct Feature {
    const char* name;
    uint32_t mask;
    EnabledBy enabledBy = EnabledBy::Setting;
};

// Only a starting point: each of these bits has an entry in kFeatures, so its "svga.noNAME" can
// still clear it. 3D has no entry and depends on SVGAConfig_3DEnabled alone.
constexpr uint32_t kAlways = SVGA_CAP_RECT_COPY | SVGA_CAP_CURSOR | SVGA_CAP_CURSOR_BYPASS |
                             SVGA_CAP_CURSOR_BYPASS_2 | SVGA_CAP_8BIT_EMULATION |
                             SVGA_CAP_ALPHA_CURSOR | SVGA_CAP_EXTENDED_FIFO | SVGA_CAP_MULTIMON |
                             SVGA_CAP_PITCHLOCK;

// The order counts where two names share a bit. With svga.enablePitchLock and svga.noPitchLockReg
// both true, the first entry sets the bit and the second, coming later, clears it. "PitchLock" is
// also in the FIFO's table, so that one setting acts on both words.
constexpr Feature kFeatures[] = {
    {"RectCopy", SVGA_CAP_RECT_COPY},
    {"HWCursor", SVGA_CAP_CURSOR},
    {"CursorBypass", SVGA_CAP_CURSOR_BYPASS},
    {"CursorBypass2", SVGA_CAP_CURSOR_BYPASS_2},
    {"8BitEmulation", SVGA_CAP_8BIT_EMULATION},
    {"AlphaCursor", SVGA_CAP_ALPHA_CURSOR},
    {"ExtendedFIFO", SVGA_CAP_EXTENDED_FIFO},
    {"PitchLock", SVGA_CAP_PITCHLOCK},
    {"PitchLockReg", SVGA_CAP_PITCHLOCK},
    {"Multimon", SVGA_CAP_MULTIMON},
    {"GMR", SVGA_CAP_GMR, EnabledBy::HardwareVersion},
    {"TracesReg", SVGA_CAP_TRACES, EnabledBy::HardwareVersion},
    {"IRQ", SVGA_CAP_IRQ, EnabledBy::HardwareVersion},
    {"GMR2", SVGA_CAP_GMR2, EnabledBy::HardwareVersion},
    {"ScreenObject2", SVGA_CAP_SCREEN_OBJECT_2, EnabledBy::HardwareVersion},
    {"RegCommandBuffers", SVGA_CAP_COMMAND_BUFFERS, EnabledBy::HardwareVersion},
    {"GBObjects", SVGA_CAP_GBOBJECTS, EnabledBy::HardwareVersion},
    {"CmdBuffer2", SVGA_CAP_COMMAND_BUFFERS_2, EnabledBy::HardwareVersion},
    {"DX", SVGA_CAP_DX, EnabledBy::HardwareVersion},
    {"HPCmdQueue", SVGA_CAP_HP_CMD_QUEUE, EnabledBy::HardwareVersion},
    {"NoBBRestriction", SVGA_CAP_NO_BB_RESTRICTION, EnabledBy::HardwareVersion},
    {"Cap2Register", SVGA_CAP_CAP2_REGISTER, EnabledBy::HardwareVersion},
};

constexpr Feature kFeatures2[] = {
    {"GrowOTable", SVGA_CAP2_GROW_OTABLE, EnabledBy::HardwareVersion},
    {"IntraSurfaceCopy", SVGA_CAP2_INTRA_SURFACE_COPY, EnabledBy::HardwareVersion},
    {"DX2", SVGA_CAP2_DX2, EnabledBy::HardwareVersion},
};

constexpr uint32_t kFifoAlways = 0x7F;  // the first seven
constexpr Feature kFifoFeatures[] = {
    {"FIFOFence", SVGA_FIFO_CAP_FENCE},
    {"FIFOCursorBypass3", SVGA_FIFO_CAP_CURSOR_BYPASS_3},
    {"FIFOAccelFront", SVGA_FIFO_CAP_ACCEL_FRONT},
    {"PitchLock", SVGA_FIFO_CAP_PITCHLOCK},
    {"PitchLockFifoReg", SVGA_FIFO_CAP_PITCHLOCK},
    {"FIFOReserve", SVGA_FIFO_CAP_RESERVE},
    {"Overlay", SVGA_FIFO_CAP_OVERLAY},
    {"Escape", SVGA_FIFO_CAP_ESCAPE},
    {"ScreenObject", SVGA_FIFO_CAP_SCREEN_OBJECT},
    {"GMR2", SVGA_FIFO_CAP_GMR2, EnabledBy::HardwareVersion},
    {"ScreenObject2", SVGA_FIFO_CAP_SCREEN_OBJECT_2, EnabledBy::HardwareVersion},
    {"DeadCap", SVGA_FIFO_CAP_DEAD, EnabledBy::HardwareVersion},
};

// Clears before it sets within each entry, which is what lets the enabling setting win. An
// enabling setting that is false takes nothing away; the bit stays as the base or an earlier entry
// left it.
uint32_t Apply(uint32_t word, std::span<const Feature> features) {
    for (const Feature& feature : features) {
        if (ConfigDB_GetBool(false, "svga.no%s", feature.name)) {
            word &= ~feature.mask;
        }
        const std::string enable = std::string("svga.enable") + feature.name;
        if (feature.enabledBy == EnabledBy::HardwareVersion
                ? HWVersionQEV_ConfigGetBool(enable)
                : ConfigDB_GetBool(false, "%s", enable.c_str())) {
            word |= feature.mask;
        }
    }
    return word;
}

// Drivers for these guests were made for an adapter that has some features earlier than others.
bool HasOldDrivers() {
    // Either setting can switch this off, and svga.disableHWv7Cheats overrules the other. The
    // range test relies on the order of the values in GuestOSId: a new guest placed between its
    // two ends is included without further ado.
    const GuestOSId guest = GuestOS_GetId();
    return !HWVersionQEV_ConfigGetBool("svga.disableHWv7Cheats") &&
           HWVersionQEV_ConfigGetBool("svga.hwVersion7Cheats") &&
           (GuestOS_IsDarwin(guest) ||
            (guest >= GUEST_OS_LONGHORN && guest <= GUEST_OS_WIN2008R2_64));
}

// The upper half of the guest's ECX tells which word it wants.
uint32_t SVGABackdoorGetCaps(void*) {
    enum Word : uint32_t { DEVICE = 0, FIFO = 1, HW_VERSION_3D = 2, DEVICE_2 = 3 };
    const SVGAShared& svga = *svgaUser.shared;
    const uint32_t capabilities = svga.Get(SVGA_REG_CAPABILITIES);
    uint32_t value = 0;
    switch (Backdoor_GetSubcommand()) {
        case DEVICE:
            value = capabilities;
            break;
        case FIFO:
            value = svgaUser.fifoCaps;
            break;
        case HW_VERSION_3D:
            // With guest-backed objects the answer here is 0 even if the adapter has 3D.
            value = svga.Has(SVGA_CAP_GBOBJECTS) ? 0 : SVGACaps_3DHWVersion();
            break;
        case DEVICE_2:
            if (!svga.Has(SVGA_CAP_CAP2_REGISTER)) {
                return kBackdoorUnavailable;
            }
            value = svga.Get(SVGA_REG_CAP2);
            break;
        default:
            return kBackdoorUnavailable;
    }
    // Reached only for a word that exists. The refusals above return before it and leave the
    // guest's RBX as it was, so a guest can tell a word that is 0 from one that isn't offered.
    VC_SetReg32(VCPU_RBX, kBackdoorMagic);
    return value;
}

}  // namespace

void SVGACaps() {
    SVGAShared* const svga = svgaUser.shared;
    uint32_t base = kAlways | (SVGAConfig_3DEnabled() ? uint32_t{SVGA_CAP_3D} : 0);
    if (HasOldDrivers()) {
        base |= SVGA_CAP_TRACES;
    }
    uint32_t capabilities = Apply(base, kFeatures);
    uint32_t capabilities2 = Apply(0, kFeatures2);
    // Done after the settings, so that svga.enableDX can't bring DX back when the objects are off.
    if ((capabilities & SVGA_CAP_GBOBJECTS) == 0) {  // which the others need
        capabilities &= ~uint32_t{SVGA_CAP_DX};
        capabilities2 = 0;
    }
    // Has no setting of its own and follows Multimon: svga.noMultimon removes both bits.
    if ((capabilities & SVGA_CAP_MULTIMON) != 0) {
        capabilities |= SVGA_CAP_DISPLAY_TOPOLOGY;
    }
    // The default of -1 becomes 0xFFFFFFFF and keeps every bit. As the mask comes after the
    // derived bit above, it can remove the topology and leave Multimon.
    capabilities &= static_cast<uint32_t>(ConfigDB_GetInt32(-1, "svga.capabilitiesMask"));
    if (svga->vgaOnly != 0) {
        capabilities = 0;
    }
    // Tested once more because the mask or vgaOnly may just have removed the register through
    // which the guest reads the second word.
    if ((capabilities & SVGA_CAP_CAP2_REGISTER) == 0) {
        capabilities2 = 0;
    }
    // Whatever is offered here must be in the constants that a restore compares with, or this
    // build would reject its own checkpoints as foreign.
    VERIFY((capabilities & ~kSVGACapabilities) == 0 && (capabilities2 & ~kSVGACapabilities2) == 0);
    Log("SVGACaps: Device       caps : 0x%08x\n", capabilities);
    Log("SVGACaps: Device       caps2: 0x%08x\n", capabilities2);
    svga->Set(SVGA_REG_CAPABILITIES, capabilities);
    svga->Set(SVGA_REG_CAP2, capabilities2);
    svgaUser.gbObjects = (capabilities & SVGA_CAP_GBOBJECTS) != 0;
}

void SVGACaps_SetDevel() { svgaUser.shared->Set(SVGA_REG_DEVEL_CAP, kSVGADevelCapabilities); }

void SVGACaps_LogDevel() {
    if (const uint32_t word = svgaUser.shared->Get(SVGA_REG_DEVEL_CAP)) {
        Log("SVGACaps: Device devel caps : 0x%08X\n", word);
    }
}

// Worked out anew from the settings at each call, also when SVGA_NeedsCheckpointV12 asks; only the
// log line is limited to the first time.
uint32_t SVGACaps_FIFO() {
    if (svgaUser.shared->vgaOnly != 0) {
        return 0;
    }
    const uint32_t word = Apply(
        kFifoAlways | (HasOldDrivers() ? uint32_t{SVGA_FIFO_CAP_SCREEN_OBJECT} : 0), kFifoFeatures);
    VERIFY((word & ~kSVGAFifoCapabilities) == 0);
    static bool logged = false;
    if (!logged) {
        logged = true;
        Log("SVGA: FIFO capabilities 0x%08x\n", word);
    }
    return word;
}

uint32_t SVGACaps_3DHWVersion() {
    if (!svgaUser.shared->Has(SVGA_CAP_3D)) {
        return 0;
    }
    return HWVersionQEV_ConfigGetBool("svga.enableSVGA3D21") ? 0x00020001 : 0x00020000;
}

uint32_t SVGAFifo_GetMemSize() {
    constexpr uint32_t kBytes = 0x200000;
    constexpr uint32_t kBytesGuestBacked = 0x40000;
    const SVGAShared& svga = *svgaUser.shared;
    if (svga.vgaOnly != 0) {
        return 0;
    }
    // Adapters without guest-backed objects get 2 MB. With them 256 KB are enough, unless 3D is on
    // and svga.useFifoWithGB asks for the large size.
    const bool isUsed = !svga.Has(SVGA_CAP_GBOBJECTS) ||
                        (SVGAConfig_3DEnabled() && GuestOS_ConfigGetBool("svga.useFifoWithGB"));
    return isUsed ? kBytes : kBytesGuestBacked;
}

void SVGACaps_RegisterBackdoor() {
    if (HWVersionQEV_ConfigGetBool("svga.enableBackdoorCaps")) {
        Backdoor_RegisterCommand(BACKDOOR_CMD_GET_SVGA_CAPS, "getSVGACapabilitiesDisable",
                                 SVGABackdoorGetCaps, nullptr, nullptr,
                                 BACKDOOR_VM_LOCK | BACKDOOR_NESTED);
    }
}
