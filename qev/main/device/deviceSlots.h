// The PCI slots of the machine's adapters: which there are, and who sits in which.
//
// A slot number is the bus times 32 plus the device on it, up to 8191. Bus 0 has a few free slots;
// every PCI bridge N opens bus N + 1 with conventional slots, and every PCI Express root port N one
// slot on bus N + 1, N + 33 and so on, as many as it has functions. The numbers are in the
// configuration, so that an adapter keeps its slot; machines older than that get theirs anew in
// each power-on, and these calls then accept everything.
//
// Main thread.
#pragma once

#include <string>
#include <vector>

#include "lib/adapterTable/adapterTable.h"
#include "lib/dict/dictionary.h"

// An adapter as the configuration describes it.
struct AdapterInstance {
    const AdapterClass* row;
    int number;
    std::string name;
    const AdapterType* type;  // null: the class has none, or not the configured one
    uint32_t flags;           // AdapterSlotFlags of the class and the type

    bool NeedsSlot() const { return (flags & (ADAPTER_SLOT_PCI | ADAPTER_SLOT_PCIE)) != 0; }
};

// Forgets every slot. Without `persistent` there is nothing to keep track of.
void DeviceSlots_Init(bool persistent, bool hotPlugChipset);

// `settings` are those of an adapter that is to be added to the running machine, whose primary bus
// takes none; null at power-on. A failure has been reported to the user or is explained by the
// caller.

// Takes the slot that the configuration gives to the adapter, and opens the bus of a bridge. A slot
// that the adapter can't have is removed from the configuration; one that the settings ask for
// fails.
[[nodiscard]] bool DeviceSlots_Validate(const AdapterInstance& adapter, Dictionary* settings,
                                        bool hotAdd);
// At power-on: gives the machine root ports, in its configuration, for PCI Express adapters that
// have none. True when it has more adapters now.
bool DeviceSlots_AddRootPorts(const std::vector<AdapterInstance>& adapters);
// Finds a slot for an adapter without one.
[[nodiscard]] bool DeviceSlots_Assign(const AdapterInstance& adapter, Dictionary* settings,
                                      bool hotAdd);
// Removes the adapter's slot from the configuration.
void DeviceSlots_Unset(const AdapterInstance& adapter);

// Whether slots in the configuration have changed since the last call.
bool DeviceSlots_TakeChanged();
