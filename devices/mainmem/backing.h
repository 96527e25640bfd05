// Which kind of file holds the guest's memory ("mainMem.backing"), and the one that does.
//
//     swap     memory of the host; the default where the host has enough swap space
//     named    a file in the machine's working directory, which a suspend merely renames
//     unnamed  a deleted temporary file; also what the other two fall back to
//
// Main thread.
#pragma once

#include <optional>
#include <string>

#include "devices/mainmem/pageFile.h"
#include "vmmon/codePages.h"

bool MainMem_UseSwapBacking();
bool MainMem_UseNamedBacking();

// Puts a file of zeros behind main memory. False with pending messages.
[[nodiscard]] bool MainMem_AllocBacking(MainMemStorage storage);
// Takes the memory image of the checkpoint that is being restored instead.
[[nodiscard]] bool MainMem_TakeOverImage(const std::string& path);
bool MainMem_IsImageTakenOver();

// Null while main memory has none. Any thread that may use guest memory.
MainMemPageFile* MainMem_GetPageFile();
// Whom writes to the file's pages are announced to while the guest may run; null: nobody asks.
CodePages* MainMem_GetCodePages();
// Where a named file is made. Absent for a machine without a configuration file.
std::optional<std::string> MainMemGetNamedPageFilePath();

// Destroys the file.
void MainMemHostedTeardown();
