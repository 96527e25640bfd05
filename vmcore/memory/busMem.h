// What lies under the guest's memory map: the pages of regions, which of them the monitor wants to
// hear about, and what guest memory and the memory scheduler share.
#pragma once

#include <atomic>
#include <cstdint>

struct PhysMemPageRef;

// The page with the list (memRelease.h) in which the monitor tells what the guest's balloon takes
// or returns. Null while the machine is off.
extern PhysMemPageRef* busmemBalloonPageList;

// A bit for each page of every region, region by region from a byte on that its shared record
// tells: the monitor wants to hear when the process writes the page. Null until all regions exist.
extern std::atomic<uint8_t*> busmemTraceBitmap;

// Makes the record and the page entries of a region, with memory of its own for
// PHYSMEM_REGION_ALLOCATE; for the calls of physMem.h that make regions. Returns its number, or
// kPhysMemNoRegion with a line in the log.
uint32_t BusMem_CreateRegion(uint64_t numPages, uint32_t flags, const char* name, int category);

// Tells the monitor that the process has changed the pages' contents. Any thread.
void BusMem_NotifyPages(uint64_t bpn, uint64_t numPages, bool flag);

// Run before the machine's memory is restored or received. Memory can't be allocated ahead: where
// the memory scheduler asks for that, they end the process. Otherwise they do nothing.
void BusMem_PreallocMainMem(uint8_t mode);
void BusMem_PreallocPMem(uint8_t mode);
void BusMem_PreallocHint(uint64_t page);
bool BusMem_PreallocDisabled();

// The guest's balloon doesn't answer: the memory scheduler leaves this machine alone.
bool BusMem_MonitorControlBit6();
void BusMem_LogBalloon();  // the state of the guest's balloon
