// What the files of the overhead accounting and its model share.
#pragma once

#include "lib/lock/userLock.h"
#include "vmcore/memory/ovhdMem.h"

// "OvhdMem": recursive. Only the log and vmmon take locks of theirs after it.
MXUserRecLock* OvhdMemLock();

// Publishes the pages last reported and the devices' settings.
void OvhdMemPublish();

// "VMMEM: LABEL: 123MB (MainMem=1024MB)"
void OvhdMemLogTotals(const char* label, const OvhdMemTotals& totals);

// Devices' settings are kept from the one call to the other.
void OvhdMemConfig_Start();
void OvhdMemConfig_Stop();

// Compares the process's text, static data and heap with their reservations every 20 seconds, where
// the configuration asks for it.
void OvhdMemSizeCheckStart();
void OvhdMemSizeCheckStop();
