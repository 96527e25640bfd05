// Clients that the host's authentication daemon hands over: it has let them in already, and told
// them a token, which they send first. On the MKS thread, under the MKS lock.
#pragma once

// With the process, on the main thread. The daemon finds the machine from then on.
bool MKSAuthdListener_Init();
void MKSAuthdListener_Exit();
// With the machine: clients are taken.
bool MKSAuthdListener_PowerOn();
void MKSAuthdListener_PowerOff();
