// Calls into the disk layer and the storage controllers, for the layers below, which can't include
// the owner's own headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <optional>

#include "lib/dict/dictionary.h"
#include "lib/user/msgList.h"
#include "qev/main/device/hotPlug.h"

// False, with messages (may be null), when the host couldn't save what the guest has written. The
// guest learns of that by its next flush.
bool Disk_CloseAll(MsgList* messages = nullptr);
// Opens the hard disks that are closed. True when the host has no space for that, as their locks
// are files: then call it again later. A disk that fails for another reason stays closed, too, and
// tells its reason when the machine goes on. While the machine is stunned.
bool Disk_AwaitsSpace();
// `adapter` is its index among all storage adapters, of which scsi0 to scsi3 are the first.
int Disk_GetMaxTargetsOnAdapter(int adapter);

enum DiskAdapterType : int {
    DISK_ADAPTER_IDE = 1,
    DISK_ADAPTER_BUSLOGIC = 2,
    DISK_ADAPTER_LSILOGIC = 3,
    DISK_ADAPTER_PVSCSI = 4,
    DISK_ADAPTER_SATA = 5,
    DISK_ADAPTER_NVME = 6,
    DISK_ADAPTER_UNKNOWN = 9999,
};
// As configured, whether the adapter is present or not. Any thread.
DiskAdapterType Disk_GetAdapterTypeOfIndex(unsigned adapter);
DiskAdapterType Disk_GetSATAAdapterType(unsigned number);

// Hot-plug of what hangs on an adapter. Both call `done` (may be null) once and take the settings.
void Disk_HotAdd(bool ide, const char* prefix, unsigned bus, unsigned unit, DictionaryPtr settings,
                 bool clean, HotPlugDoneFn done, void* data);
void Disk_HotRemove(bool ide, const char* prefix, unsigned bus, unsigned unit, HotPlugDoneFn done,
                    void* data);

// Disks that the guest has let go leave the machine and its settings now, and not from the poll
// loop. Before the guest's state is saved, which lacks them. No other operation may be working on
// disks.
void HBACommon_FinishRemovals();

void Disk_PostPowerOn();       // the guest runs; with the VM lock held
bool Disk_LastIOWasMBR();      // the last access of any disk was to its boot record. Any thread.
bool Disk_AttachDEZAFilter();  // the host's cache of disk contents; true also where there is none

// The firmware starts: the guest that had locked the doors of CD-ROM drives is gone. For a macOS
// guest an installation of the tools is cancelled, too. Virtual CPU's thread, VM lock held.
void CDROMDevice_ReleaseGuestLocks();

// The namespace that a unit of the controller "nvmeN" is; empty for one that it lacks. Any thread.
std::optional<uint32_t> NVMe_GetNamespaceId(uint32_t controller, uint32_t unit);

// For the super I/O chip, if the machine has a device "Floppy", with the default device lock held.
// An IRQ or a DMA channel of 255 is none.
void Floppy_EnablePorts(uint16_t base, uint32_t irq, uint32_t dmaChannel);
void Floppy_DisablePorts();

// The guest has executed nonsense. If it has just read a boot record, tells the user, powers off
// and answers true. On a virtual CPU's thread, with the VM lock held.
bool Disk_CheckMBR();
