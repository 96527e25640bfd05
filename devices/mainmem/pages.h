// Handing out the pages of main memory, and what is known about each of them.
//
// A page is known to be zero from power-on until the process maps it for writing or the monitor
// locks it. What the guest writes by itself, the monitor reports at every stun: so the marks tell
// the truth only while the machine is paused.
//
// Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <vector>

struct CheckpointState;

// A bit for each page of main memory, as checkpoints store it: bit n % 8 of byte n / 8.
class MainMemBitmap {
  public:
    explicit MainMemBitmap(uint64_t numPages) : bytes_((numPages + 7) / 8) {}
    bool Has(uint64_t page) const { return (bytes_[page / 8] >> page % 8 & 1) != 0; }
    void Add(uint64_t page) { bytes_[page / 8] |= static_cast<uint8_t>(1 << page % 8); }
    void AddRange(uint64_t firstPage, uint64_t endPage);
    bool HasAny(uint64_t firstPage, uint64_t numPages) const;
    bool IsEmpty() const;
    // Moves the number of bits and the bits as two items. False, with no bit set after a restore,
    // when one is missing or the stored bitmap is larger than this one.
    bool Checkpoint(CheckpointState* state, const char* sizeItem, const char* bitsItem);

  private:
    std::vector<uint8_t> bytes_;
};

// Creates the region. Unless the machine is being restored, all of its pages are known to be zero.
[[nodiscard]] bool MainMemHostedInit();
// Unlocks what the monitor still has locked, before the memory goes.
void MainMemUnlockAll();

// Whether all of the pages are. Any thread.
bool MainMemIsKnownZero(uint64_t firstPage, uint64_t numPages);
MainMemBitmap MainMemGetKnownZero();
void MainMemSetKnownZero(const MainMemBitmap& pages);
// The pages that the guest is known to use.
MainMemBitmap MainMemGetHot();

// For the process that takes the paging file over: moves which pages the monitor has written, and
// locks them again there. A CheckpointResult.
int32_t MainMemDirtyPages(CheckpointState* state);
