// What the files of the device "MKSQEV" share.
#pragma once

void MKSQEV_RegisterBackdoorCommands();
