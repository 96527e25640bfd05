// The back-end that connects adapters to the host's virtual networks (vnetDevice.h).
//
// Besides moving frames it lets the guest's link follow the host's, where that is configured, and
// reports addresses that another machine has. Its settings:
//
//     ethernetN.linkStatePropagation.enable   FALSE; on the NAT network it is on unless
//     vmnat.linkStatePropagation.disable      is set
//     ethernetN.linkStatePropagation.downHold, .upHold    how long the guest's link keeps a state
//     ethernetN.linkStatePropagation.downDelay, .upDelay  how long the host's must differ from it
//     ethernetN.noReceiveAfterSend, .reassignMAConResume, .ignoreMACAddressConflict
#pragma once

// Registers the back-end with the MAC layer. Always true.
bool MACVNet_Init();
