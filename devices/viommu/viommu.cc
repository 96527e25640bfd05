// The virtual IOMMU: Intel's, AMD's or none.
#include "devices/viommu/viommuInt.h"

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/loader/monitorModules.h"

// Chooses one IOMMU model for the virtual machine, creates it at power-on and completes it in a
// later step. VIOMMU_SelectModule sets the two flags that VIOMMU_PowerOn reads, so the chooser has
// to run first. The created model fills viommuOps, and the late row calls the hooks it finds
// there, treating an absent one as success.
bool vvtdLoaded = false;
bool amdIommuLoaded = false;  // nothing in this product sets it

namespace {

constexpr VIOMMUOps kNoIOMMU = {
    .isRemappableMSI = [](uint64_t) { return false; },
    .allowsCompatibilityMSI = [](uint32_t) { return true; },
};

const char* VIOMMU_SelectModule() {
    const bool isIntel = CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL;
    vvtdLoaded = false;
    if (ConfigDB_GetBool(false, "vvtd.enable") && HWVersionQEV_ConfigGetBool("vvtd.supportsDMAR")) {
        vvtdLoaded = isIntel;
        if (!isIntel) {
            Log("VVTD is only supported on Intel CPUs.  Disabling VVTD.\n");
        }
    }
    amdIommuLoaded = amdIommuLoaded && isIntel;
    viommuOps = kNoIOMMU;
    return vvtdLoaded ? "viommu-vvtd" : amdIommuLoaded ? "viommu-amd" : "viommu-none";
}

bool VIOMMU_PowerOn() {
    return vvtdLoaded ? VVTD_Create() : amdIommuLoaded ? AMDIommu_Create() : true;
}

bool PowerOnLate() { return viommuOps.powerOnLate == nullptr || viommuOps.powerOnLate(); }

void PowerOffLate(Device*) {
    if (viommuOps.powerOff != nullptr) {
        viommuOps.powerOff();
    }
    // Without this the table would keep hooks into a model that is gone; the defaults answer
    // without any device.
    viommuOps = kNoIOMMU;
}

}  // namespace

MONITOR_MODULE_CHOOSER(viommu, VIOMMU_SelectModule);
POWERON_ROW(46, "VIOMMU", VIOMMU_PowerOn, nullptr);
POWERON_ROW(101, "VIOMMULate", PowerOnLate, PowerOffLate);
