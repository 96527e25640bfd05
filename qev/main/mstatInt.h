// What the sources of the statistics share.
#pragma once

// Creates the statistics that every machine has.
void MStatCommon_Init();
