// What the files of the MKS's core share.
#pragma once

// On the MKS thread: power the modules on (mks.poweredOn tells whether it worked) and off.
void MKS_ThreadPowerOn();
void MKS_ThreadPowerOff();
