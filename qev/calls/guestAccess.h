// Calls to the owners of the guest's ports and memory regions (vmcore/ports/ioSpace.h,
// memory/physMem.h), for the layers below, which can't include the owners' own headers.
//
// Both are made on the main thread while the virtual CPUs are stunned, before what the callbacks
// and handlers work on goes.
#pragma once

struct MXUserRecLock;

// Has the callbacks of all regions with that lock do nothing from now on: reads give ones.
void PhysMem_SilenceUserMMIO(const MXUserRecLock* lock);
// Has the process's handlers of all ports with that lock do nothing until they are unregistered:
// reads give ones.
void IOSpace_SilencePorts(MXUserRecLock* lock);
