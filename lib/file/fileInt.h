// What the sources of the file layer share.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <string>

#include "lib/file/fileIO.h"

// Calls `move(done)`, a transfer system call for what is left after `done` bytes, until `length`
// bytes are moved. `atZero` is the result when the host moves nothing.
template <typename Move>
FileIOResult FileTransferAll(Move move, size_t length, FileIOResult atZero, size_t* moved) {
    size_t done = 0;
    FileIOResult result = FIO_SUCCESS;
    while (done < length && result == FIO_SUCCESS) {
        const ssize_t count = move(done);
        if (count > 0) {
            done += static_cast<size_t>(count);
        } else if (count == 0) {
            result = atZero;
        } else if (errno == EINVAL && done > 0 && atZero == FIO_EOF) {
            result = FIO_EOF;  // direct I/O: the file ended within a block
        } else if (errno != EINTR) {
            result = FileIO_ResultFromErrno(errno);
        }
    }
    if (moved != nullptr) {
        *moved = done;
    }
    return result;
}

// Gives an open file the mode, group and owner of another, as far as the user may.
[[nodiscard]] bool FileInherit(int fd, const struct stat& other);

// The sizes in what a call of the stat family returned; either output may be null.
FileIOResult FileSizesOfStat(int result, const struct stat& status, int64_t* logicalSize,
                             int64_t* allocatedSize);

// The path itself or the closest directory above it that exists; "/" or "." when none does.
std::string FileNearestExistingAncestor(const std::string& path);

// Numbers for names and waiting times; different in each process. Thread-safe.
uint32_t FileRandom32();
