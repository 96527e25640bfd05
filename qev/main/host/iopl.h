// The hypervisor that the host itself runs in, as found when the process started. Any thread.
#pragma once

bool IOPL_InHypervisor();
bool IOPL_IsOwnHypervisor();    // this machine runs inside one of our own
bool IOPL_HasOwnBackdoor();     // our own hypervisor answers to the process
bool IOPL_SupportsNestedVMs();  // and lets machines run inside its machines
