// The SMBIOS table, which names the machine.
#pragma once

void SMBIOS_MakeTable();
