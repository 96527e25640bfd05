// The memory file of a checkpoint, a flat image with page n at offset n * 4096, and the settings
// with which it is read and written.
#pragma once

#include <cstdint>
#include <string>

#include "lib/misc/page.h"
#include "lib/objlib/objLib.h"

struct MainMemCptConfig {
    bool partialLazyRestore;
    bool partialLazySave;
    bool bufferedSave;    // the guest's writes wait for a copy in memory instead of the disk
    bool writeZeros;      // instead of leaving holes
    bool inFile;          // saves put the memory into the checkpoint file itself
    int32_t prefetchMB;   // that a resume without a hot set reads first; below 0: all
    uint32_t ioWaitMs;    // at most, between two batches in the background
    uint64_t blockPages;  // memory is moved in blocks, which divide it
    uint32_t batchBlocks;
    uint32_t numWorkers;

    uint64_t BlockBytes() const { return blockPages * kPageSize; }
};
// Written at power-on, read by any thread.
extern MainMemCptConfig mmCptCfg;
// False, with a line in the log, for settings that can't be used.
[[nodiscard]] bool MainMemCptInit();

// Both are for the main thread. An image that exists is emptied; that of an encrypted machine is
// encrypted, and has to be read and written from its start on.
ObjLibError MainMemImage_Create(const std::string& path, OwnedObject* image);
ObjLibError MainMemImage_Open(const std::string& path, OwnedObject* image);
// Closes an image that has been written, when all of it is on the disk.
ObjLibError MainMemImage_Commit(OwnedObject* image);
// Closes and deletes an image that can't be completed. What has filled the disk must go before
// anything else: cleaning up the rest of the checkpoint needs room.
void MainMemImage_Discard(const std::string& path, OwnedObject* image);

// Has the host start writing a range to the disk, so that it works while more is produced and less
// is left for the end. Any thread.
void MainMemImage_StartWriteback(const OwnedObject& image, uint64_t offset, uint64_t bytes);
