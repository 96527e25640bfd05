// The ACPI tables. dsdt.asl describes what every machine has, ssdt.cc what this one has.
#pragma once

#include "firmware/base.h"

class AMLWriter;

// What the machine's file says about the tables.
enum ACPISetting : uint32_t {
    ACPI_SETTING_OSC_CONTROLS = 3,
    ACPI_SETTING_PHYSICAL_APIC = 4,
    ACPI_SETTING_SLEEP_STATES = 6,
    ACPI_SETTING_RESET_REGISTER = 7,
    ACPI_SETTING_MOUSE_ID = 8,
    ACPI_SETTING_SMBIOS_VERSION = 9,
};
uint32_t ACPI_GetSetting(ACPISetting setting, uint32_t fallback);

// When processors, PCI and drives are known.
void ACPI_MakeTables();
void ACPI_WriteSSDT(AMLWriter& aml);
