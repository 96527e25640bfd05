// Telling the user about locks (fileLock.h) that other hosts hold, or have left when they died.
#pragma once

#include <span>
#include <string>

#include "lib/file/fileLock.h"

struct FileLockWish {
    std::string path;
    FileLockMode mode;
};

// Like FileLock_ExplainOtherHost, for all of these locks at once.
bool FileLock_ExplainOtherHosts(std::span<const FileLockWish> wishes, MsgList* messages);
